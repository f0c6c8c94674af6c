#include <strings.h>

#include <cstdio>
#include <cstring>

#include "filter/vdfmLibInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "platform/kernelCalls.h"
#include "platform/kernelFiltersInt.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/mlbStatus.h"

#define VDFM_LOG(format, ...) \
    Log("VDFMLIB:   %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

namespace {

constexpr char driver[] = "vdfm";
constexpr char folder[] = "/garn/devices/vdfm/";

// What the kernel has.
struct Definition {
    const char* name;
    bool legacy;
};
constexpr Definition definitions[] = {
    {"RMWfilter", false},  {"FiltMod", false},  {"TestShiftIO", false},
    {"TestEncDec", false}, {"TestNoOp", false}, {"TestAbortIO", false},
};

const Definition* Find(const char* name) {
    for (const Definition& definition : definitions) {
        if (strcasecmp(definition.name, name) == 0) {
            return &definition;
        }
    }
    return nullptr;
}

ObjLibError Ioctl(ObjHandle node, KernelIoctlCommand command, void* data) {
    const ObjIoctlRequest request = {.command = command, .data = data};
    return ObjLib_Ioctl(node, &request);
}

template <typename Payload>
ObjLibError Request(const VDFMlibContext* context, KernelFilterRequestType type, Payload* payload) {
    if (!context->filtering) {
        return OBJLIB_INVALID;
    }
    KernelFilterRequest request = {type, payload, sizeof *payload};
    const ObjLibError error = Ioctl(context->node, IOCTLCMD_GARN_FILTERS, &request);
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFM IOCTL type 0x%x failed: %s (0x%lx).", type, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError Notify(const VDFMlibContext* context, uint32_t handle, uint64_t value,
                   KernelFilterEvent event) {
    KernelFilterNotify payload = {handle, value, event};
    return Request(context, KERNEL_FILTER_NOTIFY, &payload);
}

ObjLibError RemoveNode(const std::string& path) {
    const int error = File_UnlinkIfExists(path.c_str());
    if (error == 0) {
        return OBJLIB_SUCCESS;
    }
    VDFM_LOG("File_Unlink failed on %s: %s (0x%x).", path.c_str(), Err_Errno2String(error), error);
    return ObjLib_MakeError(OBJLIB_ERRNO, static_cast<uint64_t>(error));
}

// The result is the first failure.
ObjLibError CloseNode(VDFMlibContext* context) {
    const ObjLibError closeError = ObjLib_Close(&context->node);
    if (closeError != OBJLIB_SUCCESS) {
        VDFM_LOG("ObjLib_Close failed for VDFM FDS node %s: %s: (0x%lx).",
                 context->nodePath.c_str(), ObjLib_Err2String(closeError), closeError);
    }
    const ObjLibError removeError = RemoveNode(context->nodePath);
    context->filtering = false;
    context->node = 0;
    context->nodePath.clear();
    context->attached.clear();
    return closeError != OBJLIB_SUCCESS ? closeError : removeError;
}

ObjLibError MakeNode(const std::string& path, uint64_t fileID) {
    const char* name = path.c_str() + strlen(folder);
    const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_MAKE_NODE, driver, name, fileID);
    if (status == MLB_OK) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_MakeError(
        OBJLIB_ERRNO,
        static_cast<uint64_t>(static_cast<uint32_t>(MLB_ReturnStatusToErrno(status))));
    VDFM_LOG("Failed to create the node %s: %s (0x%x), %s (0x%lx).", path.c_str(),
             MLB_ReturnStatusToString(status), status, ObjLib_Err2String(error), error);
    return error;
}

}  // namespace

VDFMlibContext* VDFMlib_CreateContext() {
    return new VDFMlibContext();
}

void VDFMlib_DestroyContext(VDFMlibContext* context) {
    if (context == nullptr) {
        return;
    }
    if (context->filtering) {
        const ObjLibError error = VDFMlib_StopFiltering(context, nullptr, nullptr);
        if (error != OBJLIB_SUCCESS) {
            Warning("VDFMLIB:   %s: VDFMlib_StopFiltering failed: %s (0x%lx).\n", __func__,
                    ObjLib_Err2String(error), error);
        }
        if (context->filtering) {
            CloseNode(context);
        }
    }
    delete context;
}

bool VDFMlib_IsFilterValid(const char* name, bool* legacy) {
    const Definition* definition = Find(name);
    if (definition != nullptr && legacy != nullptr) {
        *legacy = definition->legacy;
    }
    return definition != nullptr;
}

bool VDFMlib_FilterFindAttached(VDFMlibContext* context, const char* name,
                                VDFMAttachment** attachment) {
    for (VDFMAttachment& filter : context->attached) {
        if (strcasecmp(filter.name, name) == 0) {
            *attachment = &filter;
            return true;
        }
    }
    return false;
}

ObjLibError VDFMlib_StartFiltering(VDFMlibContext* context, ObjHandle file, uint64_t fileID,
                                   uint32_t openFlags, const char* aioMgrName, ObjHandle* node,
                                   uint64_t* nodeID) {
    if (context->filtering) {
        return OBJLIB_INVALID;
    }
    char name[32];
    snprintf(name, sizeof name, "%lx-%s", fileID, driver);
    const std::string path = std::string(folder) + name;
    ObjLibError error = MakeNode(path, fileID);
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    const ObjOpenParams params = {
        .objectID = path.c_str(),
        .openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
        .ioManager = aioMgrName,
        .objClass = OBJ_CLASS_VDISK,
    };
    error = ObjLib_Open(&params, &context->node);
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("ObjLib_Open failed for %s: %s (0x%lx).", path.c_str(), ObjLib_Err2String(error),
                 error);
        RemoveNode(path);
        return error;
    }
    context->nodePath = path;
    error = Ioctl(context->node, IOCTLCMD_GARN_GET_FILE_HANDLE, &context->nodeID);
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("IOCTLCMD_GARN_GET_FILE_HANDLE failed: %s (0x%lx).", ObjLib_Err2String(error),
                 error);
        CloseNode(context);
        return error;
    }
    VDFM_LOG("Successfully attached VDFM legacy FDS filter as filterFid %ld on fileFid %ld.",
             context->nodeID, fileID);
    context->unfiltered = file;
    context->unfilteredID = fileID;
    context->openFlags = openFlags;
    context->filtering = true;
    *node = context->node;
    *nodeID = context->nodeID;
    return OBJLIB_SUCCESS;
}

ObjLibError VDFMlib_StopFiltering(VDFMlibContext* context, ObjHandle* file, uint64_t* fileID) {
    if (!context->filtering) {
        return OBJLIB_INVALID;
    }
    ObjLibError error = VDFMlib_FilterDetachAll(context);
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFMlibCoreDetachAll failed: %s (0x%lx).", ObjLib_Err2String(error), error);
        return error;
    }
    if (file != nullptr) {
        *file = context->unfiltered;
        *fileID = context->unfilteredID;
    }
    error = CloseNode(context);
    VDFM_LOG("Tried, and perhaps succeeded, in detaching VDFM legacy FDS filter at filterFid %ld.",
             context->nodeID);
    return error;
}

ObjLibError VDFMlib_FilterAttach(VDFMlibContext* context, const char* name, uint64_t argument,
                                 VDFMAttachment** attachment) {
    if (VDFMlib_FilterFindAttached(context, name, attachment)) {
        VDFM_LOG("VDFM filter %s is already attached.", name);
        return OBJLIB_SUCCESS;
    }
    const Definition* definition = Find(name);
    if (definition == nullptr) {
        VDFM_LOG("Definition for filter %s not found.", name);
        return OBJLIB_INVALID;
    }
    KernelFilterAttach payload = {.argument = argument};
    strncpy(payload.name, definition->name, sizeof payload.name - 1);
    if ((context->openFlags & FILEIO_OPEN_ACCESS_WRITE) == 0) {
        payload.flags |= KERNEL_FILTER_READ_ONLY;
    }
    if ((context->openFlags & FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK) != 0) {
        payload.flags |= KERNEL_FILTER_SHARED;
    }
    const ObjLibError error = Request(context, KERNEL_FILTER_ATTACH, &payload);
    if (error == OBJLIB_SUCCESS) {
        context->attached.push_back({payload.handle, argument, definition->name});
        *attachment = &context->attached.back();
    }
    return error;
}

ObjLibError VDFMlib_FilterDetach(VDFMlibContext* context, VDFMAttachment* attachment) {
    uint32_t handle = attachment->handle;
    const ObjLibError error = Request(context, KERNEL_FILTER_DETACH, &handle);
    if (error == OBJLIB_SUCCESS) {
        context->attached.remove_if(
            [=](const VDFMAttachment& filter) { return &filter == attachment; });
    }
    return error;
}

ObjLibError VDFMlib_FilterDetachAll(VDFMlibContext* context) {
    ObjLibError result = OBJLIB_SUCCESS;
    for (auto next = context->attached.begin(); next != context->attached.end();) {
        const ObjLibError error = VDFMlib_FilterDetach(context, &*next++);
        result = result == OBJLIB_SUCCESS ? error : result;
    }
    return result;
}

ObjLibError VDFMlib_FilterControl(VDFMlibContext* context, const VDFMAttachment* attachment,
                                  void* data, uint32_t size) {
    if (size > KERNEL_FILTER_MAX_CONTROL) {
        VDFM_LOG("A request of %u bytes is too large.", size);
        return OBJLIB_INVALID;
    }
    KernelFilterControl payload = {attachment->handle, data, size};
    return Request(context, KERNEL_FILTER_CONTROL, &payload);
}

ObjLibError VDFMlib_EnumAttachedFilters(VDFMlibContext* context, VDFMlibEnumFunc callback,
                                        void* data) {
    const auto count = static_cast<uint32_t>(context->attached.size());
    uint32_t position = 0;
    for (VDFMAttachment& filter : context->attached) {
        callback(data, &filter, filter.name, ++position, count);
    }
    return OBJLIB_SUCCESS;
}

ObjLibError VDFMlib_NotifyStun(VDFMlibContext* context) {
    return Notify(context, 0, 0, KERNEL_FILTER_STUN);
}

ObjLibError VDFMlib_NotifyUnstun(VDFMlibContext* context) {
    return Notify(context, 0, 0, KERNEL_FILTER_UNSTUN);
}

ObjLibError VDFMlib_NotifyUpdateSidecarHandle(VDFMlibContext* context,
                                              const VDFMAttachment* attachment, uint64_t handle) {
    return Notify(context, attachment->handle, handle, KERNEL_FILTER_SIDECAR);
}

ObjLibError VDFMlib_UpdateFileSize(VDFMlibContext* context, uint64_t size) {
    return Request(context, KERNEL_FILTER_SET_SIZE, &size);
}

ObjLibError VDFMlib_SetUnfilteredHandles(VDFMlibContext* context, ObjHandle file, uint64_t fileID) {
    const ObjLibError error = Request(context, KERNEL_FILTER_SET_FILE, &fileID);
    if (error == OBJLIB_SUCCESS) {
        VDFM_LOG("Assigned new unfiltered fileOH %u and fileFid %ld.", file, fileID);
        context->unfiltered = file;
        context->unfilteredID = fileID;
    }
    return error;
}

ObjLibError VDFMlib_GetUnfilteredHandles(const VDFMlibContext* context, ObjHandle* file,
                                         uint64_t* fileID) {
    if (!context->filtering) {
        return OBJLIB_INVALID;
    }
    *file = context->unfiltered;
    *fileID = context->unfilteredID;
    return OBJLIB_SUCCESS;
}
