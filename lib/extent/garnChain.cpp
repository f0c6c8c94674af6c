// Nodes of the hypervisor's kernel. It reads a chain of disks on its volumes as a whole: the
// library asks for a device that shows the chain, and lets the extents of all links send their
// requests there.
#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <string>

#include "base/hostType.h"
#include "base/owned.h"
#include "disk/descriptorInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "extent/garnInt.h"
#include "extent/seSparseInt.h"
#include "io/file.h"
#include "system/mlbStatus.h"
#include "system/preference.h"

#define CHAIN_LOG(format, ...) Log("DISKLIB-CHAINQLX : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace {

enum LinkKind : uint32_t { LINK_COW = 0, LINK_SPACE_EFFICIENT = 1, LINK_OTHER = 2 };

struct KernelNode {
    std::string path;
    ObjHandle handle = 0;  // 0: it was only left for others
};

KernelNode* NodeOf(const DiskChain* chain) {
    return static_cast<KernelNode*>(chain->kernelNode);
}

bool IsDelta(DiskLibCreateType type) {
    return type == DISKLIB_CREATE_MONOLITHIC_SPARSE || type == DISKLIB_CREATE_TWOGB_SPARSE ||
           type == DISKLIB_CREATE_GARN_SPARSE || type == DISKLIB_CREATE_SE_SPARSE;
}

LinkKind KindOf(DiskLibCreateType type) {
    if (type == DISKLIB_CREATE_SE_SPARSE) {
        return LINK_SPACE_EFFICIENT;
    }
    return IsDelta(type) || type == DISKLIB_CREATE_GARN_LEGACY_SPARSE ? LINK_COW : LINK_OTHER;
}

// NULL for links that don't lie on the hypervisor's volumes.
GarnExtent* ExtentOf(const DiskLink* link) {
    Extent* extent = link->extents;
    return extent->interface->DoRWv == GarnExtentCommonDoRWv ? GarnOf(extent) : nullptr;
}

const char* DriverOf(const GarnExtent* extent) {
    return extent->type == EXTENT_BREL_SPARSE ? "brelsparse" : "deltadisks";
}

uint32_t UnlinkWait() {
    return static_cast<uint32_t>(std::max(Preference_GetLong(2000, "file.WaitMilliSec"), 0));
}

void RemoveNode(const std::string& path) {
    const int error = File_UnlinkRetry(path.c_str(), UnlinkWait());
    if (error != 0) {
        CHAIN_LOG("failed to unlink '%s' : error %d", path.c_str(), error);
    }
}

// Makes a node and opens it.
DiskLibError OpenNode(const GarnExtent* extent, DiskLibOpenFlags flags, KernelNodeRequest* request,
                      KernelNode* node) {
    char* text = nullptr;
    File_GetPathName(extent->fileName.c_str(), nullptr, &text);
    const Owned<char> base(text);
    const char* driver = DriverOf(extent);
    const int length = snprintf(request->name, sizeof request->name, "%lx-%s",
                                extent->volume.handleID, base.get());
    if (length >= static_cast<int>(sizeof request->name)) {
        CHAIN_LOG("filename is too long %s", base.get());
        return DISKLIB_NAMETOOLONG;
    }
    node->path = std::string("/garn/devices/") + driver + '/' + request->name;
    if (File_Exists(node->path.c_str())) {
        CHAIN_LOG("collision detected '%s'", node->path.c_str());
        return DISKLIB_FILEEXISTS;
    }
    CHAIN_LOG("make %s node %s", driver, request->name);
    const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_MAKE_NODE, driver, request);
    if (status != MLB_OK) {
        const DiskLibError error =
            DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(MLB_ReturnStatusToErrno(status)));
        CHAIN_LOG("can't create %s node %s failed with error %s (0x%x, %s)", driver, request->name,
                  DiskLib_Err2String(error), status, MLB_ReturnStatusToString(status));
        return error;
    }
    const char* manager = extent->params.ioMgrName;
    if (manager == nullptr && (flags & OPEN_DIRECT) != 0) {
        manager = diskLibMiscOptions.aioMgrDirectName;
    }
    ObjOpenParams open = {};
    open.objectID = node->path.c_str();
    open.openFlags = GarnFlatGetObjOpenFlags(flags);
    open.ioManager = manager != nullptr ? manager : diskLibMiscOptions.aioMgrName;
    open.objClass = OBJ_CLASS_VDISK;
    const ObjLibError error = ObjLib_Open(&open, &node->handle);
    if (error != OBJLIB_SUCCESS) {
        CHAIN_LOG("can't open %s node %s: %s", driver, node->path.c_str(),
                  ObjLib_Err2String(error));
        RemoveNode(node->path);
    }
    return DiskLib_MakeErrorFromObj(error);
}

// Whether the kernel reads the chain. An error for one that it ought to, but can't.
DiskLibError WantsNode(const DiskChain* chain, DiskLibOpenFlags flags, bool* wants) {
    *wants = false;
    if ((flags & (OPEN_NOIO | OPEN_HOSTEDIO)) != 0 || !HostType_OSIsMlb()) {
        return DISKLIB_SUCCESS;
    }
    uint32_t numLinks = 0;
    uint32_t grainSize = 0;
    bool isSplit = false;
    for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        const GarnExtent* extent = ExtentOf(link);
        if (++numLinks > std::size(KernelNodeRequest().links)) {
            return DISKLIB_TOOMANYREDO;
        }
        if (extent == nullptr) {
            return DISKLIB_SUCCESS;
        }
        const bool isFlatBase =
            link->parent == nullptr && KindOf(link->descriptor->createType) == LINK_OTHER;
        if (grainSize != 0 && extent->grainSize != grainSize && !isFlatBase) {
            CHAIN_LOG("invalid mix of grain sizes.");
            return DISKLIB_INVAL;
        }
        grainSize = extent->grainSize;
        isSplit |= extent->next != nullptr;
    }
    *wants = numLinks > 1 || IsDelta(chain->links->descriptor->createType);
    if (*wants && isSplit) {
        CHAIN_LOG("the kernel takes one file of each link.");
        *wants = false;
        return DISKLIB_NOTSUPPORTED;
    }
    return DISKLIB_SUCCESS;
}

void FillLinks(const DiskChain* chain, const ChainInfo* info, KernelNodeRequest* request) {
    const LinkKind baseKind = KindOf(info->links.back()->createType);
    for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        request->numLinks++;
    }
    uint32_t i = request->numLinks;
    for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        const DiskLinkInfo* linkInfo = info->links[request->numLinks - i];
        request->links[--i] = {
            .fileID = ExtentOf(link)->volume.handleID,
            .offset = 0,
            .kind = baseKind != LINK_OTHER ? baseKind : KindOf(linkInfo->createType),
            .immutableLength = linkInfo->immutableLength};
    }
}

void Detach(GarnExtent* extent) {
    extent->handle = 0;
    extent->plain = nullptr;
    extent->ioFileID = GARN_NO_FILE_ID;
    extent->isInNode = false;
}

// From here on the kernel alone uses the file of the link.
DiskLibError Attach(GarnExtent* extent, const KernelNode* node, bool disconnects) {
    DiskLibError result = DISKLIB_SUCCESS;
    if (disconnects && extent->objHandle != 0) {
        uint8_t argument = 0;
        const ObjLibError error =
            GarnIoctl(extent->objHandle, IOCTLCMD_GARN_DISCONNECT_FH, &argument);
        if (error != OBJLIB_SUCCESS) {
            CHAIN_LOG("failed to disconnect \"%s\": %s", extent->fileName.c_str(),
                      ObjLib_Err2String(error));
            result = DiskLib_MakeErrorFromObj(error);
        }
    }
    extent->isInNode = true;
    extent->handle = node->handle;
    extent->Opened();
    const DiskLibError error = GarnFlatGetFileHandle(node->handle, &extent->ioFileID);
    return DiskLibOk(result) ? error : result;
}

DiskLibError MakeNode(DiskChain* chain, DiskLibOpenFlags flags, const ChainInfo* info) {
    // One that was left for others has the name that is needed now.
    if (chain->kernelNode != nullptr) {
        RemoveNode(NodeOf(chain)->path);
        delete NodeOf(chain);
        chain->kernelNode = nullptr;
    }
    auto request = std::make_unique<KernelNodeRequest>();
    FillLinks(chain, info, request.get());
    request->capacity = chain->links->capacity * DISKLIB_SECTOR_SIZE;
    request->readOnly = (flags & OPEN_RDONLY) != 0;
    auto node = std::make_unique<KernelNode>();
    DiskLibError error = OpenNode(ExtentOf(chain->links), flags, request.get(), node.get());
    if (!DiskLibOk(error)) {
        return error;
    }
    const bool disconnects = IsDelta(chain->links->descriptor->createType);
    for (const DiskLink* link = chain->links; link != nullptr && DiskLibOk(error);
         link = link->parent) {
        error = Attach(ExtentOf(link), node.get(), disconnects);
    }
    if (!DiskLibOk(error)) {
        for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
            Detach(ExtentOf(link));
        }
        ObjLib_Close(&node->handle);
        RemoveNode(node->path);
        return error;
    }
    CHAIN_LOG("successfully opened deltadisk node %s flags %u", node->path.c_str(), flags);
    chain->kernelNode = node.release();
    return DISKLIB_SUCCESS;
}

// Lets the kernel keep the node although nobody has it open.
DiskLibError PreserveNode(const GarnExtent* extent, const std::string& path) {
    const std::string control = std::string("/garn/devices/") + DriverOf(extent) + "/control";
    ObjOpenParams open = {};
    open.objectID = control.c_str();
    open.openFlags = GarnFlatGetObjOpenFlags(0);
    open.ioManager = "simple";
    open.objClass = OBJ_CLASS_VDISK;
    ObjHandle handle = 0;
    ObjLibError error = ObjLib_Open(&open, &handle);
    if (error != OBJLIB_SUCCESS) {
        CHAIN_LOG("can't open deltadisk control node %s: %s (%lu)", control.c_str(),
                  ObjLib_Err2String(error), error);
        return DiskLib_MakeErrorFromObj(error);
    }
    CHAIN_LOG("preserve extent deltadisk node %s", path.c_str());
    KernelDeltaDiskRequest request = {KERNEL_DELTA_PRESERVE, {}};
    const std::string name = path.substr(path.find_last_of('/') + 1);
    name.copy(request.name, sizeof request.name - 1);
    error = GarnIoctl(handle, IOCTLCMD_GARN_DELTADISKS, &request);
    if (error != OBJLIB_SUCCESS) {
        CHAIN_LOG("GARN_DELTADISKS failed %s (%lx)", ObjLib_Err2String(error), error);
    }
    ObjLib_Close(&handle);
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

bool ChainQlxGetTarget(const DiskChain* chain, KernelTarget* target) {
    const GarnExtent* extent = ExtentOf(chain->links);
    if (extent == nullptr || !extent->HasIO()) {
        return false;
    }
    *target = {extent->handle, extent->ioFileID};
    return true;
}

void ChainQlxSetTarget(DiskChain* chain, const KernelTarget* target) {
    KernelTarget before = {};
    ChainQlxGetTarget(chain, &before);
    for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        GarnExtent* extent = ExtentOf(link);
        if (extent != nullptr && extent->handle == before.handle) {
            extent->handle = target->handle;
            extent->ioFileID = target->fileID;
            extent->Opened();
        }
    }
}

DiskLibError ChainQlxOpenSubChain(DiskChain* chain, DiskLibOpenFlags flags, ChainInfo* text) {
    OwnedChainInfo info(text);
    bool wants = false;
    DiskLibError error = WantsNode(chain, flags, &wants);
    if (!wants) {
        return error;
    }
    if (info == nullptr) {
        error = DiskChainGetInfo(chain, &text);
        info.reset(text);
    }
    return DiskLibOk(error) ? MakeNode(chain, flags, info.get()) : error;
}

DiskLibError ChainQlxCloseSubChain(DiskChain* chain, bool closing) {
    KernelNode* node = NodeOf(chain);
    if (node == nullptr) {
        return DISKLIB_SUCCESS;
    }
    DiskLibError result = DISKLIB_SUCCESS;
    if (chain->links != nullptr && ExtentOf(chain->links)->type == EXTENT_SE_SPARSE) {
        SESparseStopShrink(chain->links->extents);
    }
    if (node->handle != 0) {
        const ObjLibError error = ObjLib_Close(&node->handle);
        node->handle = 0;
        if (error != OBJLIB_SUCCESS && error != ObjLib_MakeError(OBJLIB_ERRNO, EBADF)) {
            CHAIN_LOG("Failed to close node %s: %s", node->path.c_str(), ObjLib_Err2String(error));
            result = DiskLib_MakeErrorFromObj(error);
        }
    }
    if (chain->links != nullptr) {
        if (!closing) {
            const DiskLibError error = PreserveNode(ExtentOf(chain->links), node->path);
            result = DiskLibOk(result) ? error : result;
        }
        for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
            if (GarnExtent* extent = ExtentOf(link)) {
                Detach(extent);
            }
        }
    }
    if (closing) {
        RemoveNode(node->path);
        delete node;
        chain->kernelNode = nullptr;
    }
    return result;
}

DiskLibError ChainQlxOpenCOWNodeAtOffset(DiskChain* chain, uint32_t offset, uint64_t argument,
                                         void* record, uint32_t* result, uint64_t* handleID) {
    constexpr size_t recordSize = 256;
    const DiskLink* link = DiskChainGetLink(chain, offset);
    if (link == nullptr) {
        return DISKLIB_INVAL;
    }
    const GarnExtent* extent = ExtentOf(link);
    if (extent == nullptr || !HostType_OSIsMlb()) {
        return DISKLIB_NOTSUPPORTED;
    }
    auto request = std::make_unique<KernelNodeRequest>();
    request->argument = argument;
    request->linkOffset = offset;
    request->isFromLink = 1;
    KernelNode node;
    DiskLibError error = OpenNode(extent, chain->openFlags, request.get(), &node);
    if (!DiskLibOk(error)) {
        CHAIN_LOG("Failed to open pseudo COW node with flags %#x: %s (%d).", chain->openFlags,
                  DiskLib_Err2String(error), error);
        return error;
    }
    error = GarnFlatGetFileHandle(node.handle, handleID);
    if (!DiskLibOk(error)) {
        ObjLib_Close(&node.handle);
        RemoveNode(node.path);
        return error;
    }
    if (record != nullptr) {
        snprintf(static_cast<char*>(record), recordSize, "%s", node.path.c_str());
    }
    *result = node.handle;
    return DISKLIB_SUCCESS;
}
