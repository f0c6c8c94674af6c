// The kernel filters of open disks. Every disk that is open for I/O has the means to get some, and
// is filtered from the first one on until it is closed.
#include "filter/diskLibVDFM.h"

#include <mutex>
#include <string>
#include <vector>

#include "base/hashTable.h"
#include "base/hostType.h"
#include "base/owned.h"
#include "companion/changeTrackerQlx.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "extent/garnInt.h"
#include "filter/filtLib.h"
#include "filter/vdfmLibInt.h"

#define VDFM_LOG(format, ...) DISKLIB_LOG(logInfo, "LIB_VDFM   ", format __VA_OPT__(, ) __VA_ARGS__)
#define VDFM_WARNING(format, ...) \
    DISKLIB_LOG(logWarning, "LIB_VDFM   ", format __VA_OPT__(, ) __VA_ARGS__)

struct VDFMContext {
    OwnedVDFMlibContext filters;
    DiskLibCreateType createType;
    std::string aioMgrName;
    std::atomic<bool> lacksFilters = false;  // they didn't come back: the disk can't be used
    std::mutex wakeLock;                     // around the next
    bool isChanging = false;
};

namespace {

constexpr char databaseKey[] = "KMFilters";

const char* Duration(bool permanent) {
    return permanent ? "permanently" : "temporarily";
}

bool IsFiltering(DiskLibHandle handle) {
    return handle->vdfm != nullptr && handle->vdfm->filters->filtering;
}

DiskLibError Check(DiskLibHandle handle) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    return DiskLibHandleIsValid(handle) && handle->vdfm != nullptr ? DISKLIB_SUCCESS
                                                                   : DISKLIB_INVAL;
}

VDFMAttachment* FindAttached(DiskLibHandle handle, const char* name) {
    VDFMAttachment* filter = nullptr;
    return VDFMlib_FilterFindAttached(handle->vdfm->filters.get(), name, &filter) ? filter
                                                                                  : nullptr;
}

std::vector<std::string> SplitNames(const char* list) {
    HashTable* items = DiskLibDelimitedStringToHashTable(list, ',', false);
    const void** keys = nullptr;
    size_t count = 0;
    HashTable_KeyArray(items, &keys, &count);
    std::vector<std::string> names;
    for (size_t i = 0; i < count; i++) {
        names.emplace_back(static_cast<const char*>(keys[i]));
    }
    free(keys);
    HashTable_Free(items);
    return names;
}

// --- Attaching

DiskLibError CheckFilterable(DiskLibHandle handle) {
    if (!HostType_OSIsMlb()) {
        VDFM_LOG("Failing attempt to attach VDFM filters on a non-QLX host.");
        return DISKLIB_NOTSUPPORTED;
    }
    if ((handle->openFlags & OPEN_HOSTEDIO) != 0) {
        VDFM_LOG("Failing attempt to attach VDFM filters on a disk opened with OPEN_HOSTED_IO.");
        return DISKLIB_NOTSUPPORTED;
    }
    const DiskLibCreateType type = handle->vdfm->createType;
    if (!DiskLib_CanFilter(type)) {
        VDFM_LOG(
            "Failing attempt to attach VDFM filters on a disk with incompatible create type %s.",
            DiskLib_CreateTypeStr(type));
        return DISKLIB_NOTSUPPORTED;
    }
    uint32_t sectorSize = DISKLIB_SECTOR_SIZE;
    DiskLibDBGetUint32(handle, "logicalSectorSize", false, &sectorSize);
    if (sectorSize == 1) {
        VDFM_LOG("IO filters are not supported on persistent memory disks.");
        return DISKLIB_NOTSUPPORTED;
    }
    return DISKLIB_SUCCESS;
}

// From here on the disk's requests go to the kernel's node, behind that of its change tracking: so
// they still do when the tracking ends.
DiskLibError StartFiltering(DiskLibHandle handle) {
    const DiskLibError refusal = CheckFilterable(handle);
    if (!DiskLibOk(refusal)) {
        return refusal;
    }
    KernelTarget file = {};
    if (!ChangeTrackerQlx_GetTarget(handle, &file)) {
        VDFM_LOG("The disk doesn't lie on a volume of the kernel.");
        return DISKLIB_NOTSUPPORTED;
    }
    const VDFMContext* vdfm = handle->vdfm;
    KernelTarget node = {};
    const ObjLibError error = VDFMlib_StartFiltering(
        vdfm->filters.get(), file.handle, file.fileID, GarnFlatGetObjOpenFlags(handle->openFlags),
        vdfm->aioMgrName.empty() ? nullptr : vdfm->aioMgrName.c_str(), &node.handle, &node.fileID);
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFMlib_StartFiltering failed: %s (0x%lx).", ObjLib_Err2String(error), error);
        return DiskLib_MakeErrorFromObj(error);
    }
    const DiskLibError targetError = ChangeTrackerQlx_SetTarget(handle, &node);
    handle->filtered = DiskLibOk(targetError);
    if (!handle->filtered) {
        VDFM_LOG("ChangeTrackerQLX_UpdateHandle failed: %s (0x%x).",
                 DiskLib_Err2String(targetError), targetError);
        VDFMlib_StopFiltering(vdfm->filters.get(), nullptr, nullptr);
    }
    return targetError;
}

DiskLibError Attach(DiskLibHandle handle, const char* name, bool permanent) {
    if (!VDFMlib_IsFilterValid(name, nullptr)) {
        VDFM_LOG("Filter name %s is invalid.", name);
        return DISKLIB_INVAL;
    }
    if (!IsFiltering(handle)) {
        const DiskLibError error = StartFiltering(handle);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    if (FindAttached(handle, name) != nullptr) {
        VDFM_LOG("Filter %s is already attached.", name);
        return DISKLIB_INVAL;
    }
    VDFMlibContext* filters = handle->vdfm->filters.get();
    VDFMAttachment* filter = nullptr;
    const ObjLibError objError = VDFMlib_FilterAttach(filters, name, 0, &filter);
    if (objError != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFMlib_FilterAttach failed for filter name %s: %s (0x%lx).", name,
                 ObjLib_Err2String(objError), objError);
        return DiskLib_MakeErrorFromObj(objError);
    }
    if (!permanent) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLib_DBSetDelimited(handle, true, databaseKey, ',', name);
    if (!DiskLibOk(error)) {
        VDFM_LOG("DiskLib_DBSetDelimited failed: %s (0x%x).", DiskLib_Err2String(error), error);
        VDFMlib_FilterDetach(filters, filter);
    }
    return error;
}

// Stops at the first that fails; those before it stay.
DiskLibError AttachMultiple(DiskLibHandle handle, const std::vector<std::string>& names,
                            bool permanent) {
    for (const std::string& name : names) {
        const DiskLibError error = Attach(handle, name.c_str(), permanent);
        if (!DiskLibOk(error)) {
            VDFM_LOG("DiskLibVDFMFilterAttach failed for filter %s: %s (0x%x).", name.c_str(),
                     DiskLib_Err2String(error), error);
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// Those that are missing.
DiskLibError AttachFromDatabase(DiskLibHandle handle) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(handle, databaseKey, &text);
    const Owned<char> list(text);
    if (!DiskLibOk(error) || list == nullptr) {
        return error;
    }
    std::vector<std::string> names = SplitNames(list.get());
    std::erase_if(names, [=](const std::string& name) {
        return FindAttached(handle, name.c_str()) != nullptr;
    });
    return AttachMultiple(handle, names, false);
}

// --- Detaching

DiskLibError Detach(DiskLibHandle handle, const char* name, bool permanent) {
    VDFMAttachment* filter = FindAttached(handle, name);
    if (filter == nullptr) {
        VDFM_LOG("Filter %s is not attached.", name);
        return DISKLIB_INVAL;
    }
    const ObjLibError objError = VDFMlib_FilterDetach(handle->vdfm->filters.get(), filter);
    if (objError != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFMlib_FilterDetach failed for filter %s: %s (0x%lx).", name,
                 ObjLib_Err2String(objError), objError);
        return DiskLib_MakeErrorFromObj(objError);
    }
    if (!permanent) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLib_DBSetDelimited(handle, false, databaseKey, ',', name);
    if (!DiskLibOk(error)) {
        VDFM_LOG("DiskLlib_DBSetDelimited for filter %s failed: %s (0x%x).", name,
                 DiskLib_Err2String(error), error);
    }
    return error;
}

// Tells the kernel something about the disk, if it filters it.
DiskLibError Notify(DiskLibHandle handle, ObjLibError (*notify)(VDFMlibContext* context),
                    const char* operation) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    if (!IsFiltering(handle)) {
        return DISKLIB_SUCCESS;
    }
    const ObjLibError error = notify(handle->vdfm->filters.get());
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("%s failed: %s (0x%lx).", operation, ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

// --- For the disk

DiskLibError DiskLibVDFMInit(DiskLibHandle handle, const ChainInfo* info, const char* aioMgrName) {
    if ((handle->openFlags & OPEN_NOIO) != 0) {
        return DISKLIB_SUCCESS;
    }
    OwnedChainInfo own;
    if (info == nullptr) {
        ChainInfo* record = nullptr;
        const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
        own.reset(record);
        if (!DiskLibOk(error)) {
            VDFM_LOG("CHAIN_IF()->GetInfo failed: %s (0x%x).", DiskLib_Err2String(error), error);
            return error;
        }
        info = own.get();
    }
    if (aioMgrName == nullptr && (handle->openFlags & OPEN_DIRECT) != 0) {
        aioMgrName = diskLibMiscOptions.aioMgrDirectName;
    }
    if (aioMgrName == nullptr) {
        aioMgrName = diskLibMiscOptions.aioMgrName;
    }
    handle->vdfm = new VDFMContext{.filters = OwnedVDFMlibContext(VDFMlib_CreateContext()),
                                   .createType = info->links.front()->createType,
                                   .aioMgrName = aioMgrName != nullptr ? aioMgrName : ""};
    const DiskLibError error =
        (handle->openFlags & OPEN_NOFILTERS) != 0 ? DISKLIB_SUCCESS : AttachFromDatabase(handle);
    if (!DiskLibOk(error)) {
        DiskLibVDFMShutdown(handle);
    }
    return error;
}

void DiskLibVDFMShutdown(DiskLibHandle handle) {
    const std::unique_ptr<VDFMContext> vdfm(handle->vdfm);
    if (vdfm == nullptr) {
        return;
    }
    KernelTarget file = {};
    if (VDFMlib_GetUnfilteredHandles(vdfm->filters.get(), &file.handle, &file.fileID) ==
        OBJLIB_SUCCESS) {
        DiskLibWaitForRequests(handle);
        const ObjLibError error = VDFMlib_StopFiltering(vdfm->filters.get(), nullptr, nullptr);
        if (error != OBJLIB_SUCCESS) {
            VDFM_WARNING("VDFMlib_StopFiltering failed: %s (0x%lx).", ObjLib_Err2String(error),
                         error);
        }
        ChangeTrackerQlx_SetTarget(handle, &file);
        handle->filtered = false;
    }
    handle->vdfm = nullptr;
}

DiskLibError DiskLibVDFMDetachFilters(DiskLibHandle handle, bool* detached) {
    *detached = false;
    if (!DiskLib_VDFMIsFiltering(handle)) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLib_VDFMFilterDetachAll(handle, false);
    *detached = DiskLibOk(error);
    if (!*detached) {
        DiskLibVDFMAttachFilters(handle);  // some may have gone
    }
    return error;
}

DiskLibError DiskLibVDFMAttachFilters(DiskLibHandle handle) {
    const DiskLibError error = DiskLib_VDFMFilterAttachAll(handle, nullptr);
    DiskLibVDFMSetLacking(handle, !DiskLibOk(error));
    return error;
}

void DiskLibVDFMSetLacking(DiskLibHandle handle, bool lacksFilters) {
    if (handle->vdfm != nullptr) {
        handle->vdfm->lacksFilters = lacksFilters;
    }
}

DiskLibError DiskLibVDFMWake(DiskLibHandle handle) {
    if (handle->vdfm->lacksFilters) {
        return DISKLIB_NOTSUPPORTED;
    }
    if (!FiltLib_FiltersStunned(handle->filtLib)) {
        return DISKLIB_SUCCESS;
    }
    const std::lock_guard guard(handle->vdfm->wakeLock);
    return handle->vdfm->isChanging ? DISKLIB_SUCCESS : DiskLib_VDFMNotifyUnstun(handle);
}

void DiskLibVDFMBeginChange(DiskLibHandle handle) {
    const std::lock_guard guard(handle->vdfm->wakeLock);
    handle->vdfm->isChanging = true;
}

void DiskLibVDFMEndChange(DiskLibHandle handle) {
    const std::lock_guard guard(handle->vdfm->wakeLock);
    handle->vdfm->isChanging = false;
    DiskLib_VDFMNotifyUnstun(handle);
}

DiskLibError DiskLibVDFMSetNewMetaHandles(DiskLibHandle handle, ObjHandle object, uint64_t fileID) {
    const DiskLibError error = Check(handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    VDFM_LOG("Setting newMetaOH %u and newMetaFid %ld...", object, fileID);
    return DiskLib_MakeErrorFromObj(
        VDFMlib_SetUnfilteredHandles(handle->vdfm->filters.get(), object, fileID));
}

bool DiskLibVDFMGetMetaHandles(DiskLibHandle handle, ObjHandle* object, uint64_t* fileID) {
    return handle->vdfm != nullptr &&
           VDFMlib_GetUnfilteredHandles(handle->vdfm->filters.get(), object, fileID) ==
               OBJLIB_SUCCESS;
}

DiskLibError DiskLibVDFMUpdateFileSize(DiskLibHandle handle, uint64_t size) {
    const DiskLibError error = Check(handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    VDFM_LOG("Setting newFileSize %ld...", size);
    return DiskLib_MakeErrorFromObj(VDFMlib_UpdateFileSize(handle->vdfm->filters.get(), size));
}

// --- For hosts and the other filters

DiskLibError DiskLib_VDFMFilterAttach(DiskLibHandle disk, const char* filters, bool permanent) {
    DiskLibError error = Check(disk);
    if (!DiskLibOk(error)) {
        return error;
    }
    VDFM_LOG("Attaching all filters in specified string %s, %s.", filters, Duration(permanent));
    error = AttachMultiple(disk, SplitNames(filters), permanent);
    if (!DiskLibOk(error)) {
        VDFM_LOG("DiskLibVDFMAttachMultiple failed for some filter in string %s: %s (0x%x).",
                 filters, DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_VDFMFilterAttachAll(DiskLibHandle disk, const DiskLibInfo* info) {
    DiskLibError error = Check(disk);
    if (!DiskLibOk(error)) {
        return error;
    }
    VDFM_LOG("Reloading all filters from DDB.");
    error = AttachFromDatabase(disk);
    if (!DiskLibOk(error)) {
        VDFM_LOG("DiskLibVDFMAttachAllFromDDB failed : %s (0x%x).", DiskLib_Err2String(error),
                 error);
        return error;
    }
    error = DiskLibFiltLibInit(disk, info, false);
    if (!DiskLibOk(error)) {
        VDFM_LOG("DiskLibFiltLibInit failed: %s (0x%x).", DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_VDFMFilterDetach(DiskLibHandle disk, const char* filters, bool permanent) {
    const DiskLibError refusal = Check(disk);
    if (!DiskLibOk(refusal)) {
        return refusal;
    }
    VDFM_LOG("Detaching all filters in specified string %s, %s.", filters, Duration(permanent));
    DiskLibError result = DISKLIB_SUCCESS;
    for (const std::string& name : SplitNames(filters)) {
        const DiskLibError error = Detach(disk, name.c_str(), permanent);
        if (!DiskLibOk(error)) {
            VDFM_WARNING("DiskLibVDFMFilterDetach failed for filter %s: %s (0x%x).", name.c_str(),
                         DiskLib_Err2String(error), error);
            result = DiskLibOk(result) ? error : result;
        }
    }
    if (!DiskLibOk(result)) {
        VDFM_LOG("DiskLibVDFMFilterDetachMultiple failed for filters %s: %s (0x%x).", filters,
                 DiskLib_Err2String(result), result);
    }
    return result;
}

DiskLibError DiskLib_VDFMFilterDetachAll(DiskLibHandle disk, bool permanent) {
    DiskLibError error = Check(disk);
    if (!DiskLibOk(error)) {
        return error;
    }
    VDFM_LOG("Detaching all filters %s.", Duration(permanent));
    error = DiskLibFiltLibExit(disk);  // whose requests come through one of them
    if (!DiskLibOk(error)) {
        return error;
    }
    const ObjLibError objError = VDFMlib_FilterDetachAll(disk->vdfm->filters.get());
    if (objError != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFMlib_FilterDetachAll failed for some filter: %s (0x%lx).",
                 ObjLib_Err2String(objError), objError);
    }
    error = DiskLib_MakeErrorFromObj(objError);
    DiskLibVDFMSetLacking(disk, !DiskLibOk(error));
    if (!permanent) {
        return error;
    }
    const DiskLibError removeError = DiskLib_DBRemove(disk, databaseKey);
    if (!DiskLibOk(removeError)) {
        VDFM_LOG("DiskLibDBRemove on %s failed: %s (0x%x).", databaseKey,
                 DiskLib_Err2String(removeError), removeError);
    }
    return DiskLibOk(error) ? removeError : error;
}

DiskLibError DiskLib_VDFMFilterControl(DiskLibHandle disk, const char* filter, void* data,
                                       uint32_t size) {
    const DiskLibError refusal = Check(disk);
    if (!DiskLibOk(refusal)) {
        return refusal;
    }
    const VDFMAttachment* attached = FindAttached(disk, filter);
    if (attached == nullptr) {
        VDFM_LOG("Filter %s not found.", filter);
        return DISKLIB_INVAL;
    }
    const ObjLibError error =
        VDFMlib_FilterControl(disk->vdfm->filters.get(), attached, data, size);
    if (error != OBJLIB_SUCCESS) {
        VDFM_LOG("VDFMlib_FilterControl failed for filter %s: %s (0x%lx).", filter,
                 ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError DiskLib_VDFMNotifyStun(DiskLibHandle disk) {
    return Notify(disk, VDFMlib_NotifyStun, "VDFMlib_NotifyStun");
}

DiskLibError DiskLib_VDFMNotifyUnstun(DiskLibHandle disk) {
    return Notify(disk, VDFMlib_NotifyUnstun, "VDFMlib_NotifyUnstun");
}

DiskLibError DiskLib_VDFMEnumFilters(DiskLibHandle disk, DiskLibVDFMEnumFunc callback, void* data) {
    const DiskLibError error = Check(disk);
    if (!DiskLibOk(error) || !IsFiltering(disk)) {
        return error;
    }
    struct Caller {
        DiskLibVDFMEnumFunc callback;
        void* data;
    } caller = {callback, data};
    return DiskLib_MakeErrorFromObj(VDFMlib_EnumAttachedFilters(
        disk->vdfm->filters.get(),
        [](void* clientData, VDFMAttachment*, const char* name, uint32_t position, uint32_t count) {
            const auto* to = static_cast<const Caller*>(clientData);
            to->callback(to->data, name, count, position);
        },
        &caller));
}

bool DiskLib_VDFMIsFiltering(DiskLibHandle disk) {
    return DiskLibIsInitialized() && DiskLibHandleIsValid(disk) && IsFiltering(disk);
}

bool DiskLib_VDFMIsFilterAttached(DiskLibHandle disk, const char* filter) {
    return DiskLib_VDFMIsFiltering(disk) && FindAttached(disk, filter) != nullptr;
}

bool DiskLib_VDFMIsAnyFilterAttached(DiskLibHandle disk) {
    return DiskLib_VDFMIsFiltering(disk) && !disk->vdfm->filters->attached.empty();
}
