// Mirrors: nodes of the hypervisor's kernel that write to a disk's file and to another place.
#include "companion/changeTrackerQlx.h"
#include "disk/diskLibFilters.h"
#include "disk/diskLibIOInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "extent/garnInt.h"
#include "filter/diskLibVDFM.h"

namespace {

// Puts a mirror node in the place where a disk's requests end, and puts a former target back. A
// target is a pair of object handle and file ID. For metadata it is held by the kernel's filters
// if the disk has them and by change tracking otherwise; for data it is held by the chain.
// Installing reads the old target, opens the node and then switches, and the caller keeps the old
// pair for detaching.
DiskLibError Failed(const char* what, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError OpenNode(DiskLibHandle handle, const char* path, uint32_t flags, KernelTarget* node) {
    const char* manager = diskLibMiscOptions.aioMgrName;
    // The direct manager needs both the flag on the handle and a configured name; otherwise the
    // general one is used.
    if ((handle->openFlags & OPEN_DIRECT) != 0 && diskLibMiscOptions.aioMgrDirectName != nullptr) {
        manager = diskLibMiscOptions.aioMgrDirectName;
    }
    Log("DISKLIB-LIB_MISC   : Opening mirror node '%s'\n", path);
    const ObjOpenParams open = {
        .objectID = path, .openFlags = flags, .ioManager = manager, .objClass = OBJ_CLASS_VDISK};
    DiskLibError error =
        Failed("open mirror node", DiskLib_MakeErrorFromObj(ObjLib_Open(&open, &node->handle)));
    if (!DiskLibOk(error)) {
        return error;
    }
    error = Failed("get file handle", GarnFlatGetFileHandle(node->handle, &node->fileID));
    if (!DiskLibOk(error)) {
        // After a failure nothing is left open, so the caller closes the node only if a later step
        // fails.
        ObjLib_Close(&node->handle);
    }
    return error;
}

// Where requests end: behind the kernel's filters or its change tracking, if `metadata`.
bool GetTarget(DiskLibHandle handle, bool metadata, KernelTarget* target) {
    // The same choice as in SetTarget, which must stay in step so that the target read is the one
    // replaced.
    if (metadata && DiskLib_VDFMIsFiltering(handle)) {
        return DiskLibVDFMGetMetaHandles(handle, &target->handle, &target->fileID);
    }
    return metadata ? ChangeTrackerQlx_GetTarget(handle, target)
                    : ChainQlxGetTarget(handle->chain, target);
}

DiskLibError SetTarget(DiskLibHandle handle, bool metadata, const KernelTarget& target) {
    if (metadata && DiskLib_VDFMIsFiltering(handle)) {
        return Failed("set VDFM meta handles",
                      DiskLibVDFMSetNewMetaHandles(handle, target.handle, target.fileID));
    }
    if (metadata) {
        return Failed("update CBT handle", ChangeTrackerQlx_SetTarget(handle, &target));
    }
    // Requests under way still use the old target, so they must end before the chain gets the new
    // one.
    DiskLibWaitForRequests(handle);
    ChainQlxSetTarget(handle->chain, &target);
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_InstallMirrorDriver(DiskLibHandle handle, const char* path, bool metadata,
                                         uint32_t* oldObject, uint64_t* oldFile,
                                         uint32_t* newObject, uint64_t* newFile,
                                         uint32_t* openFlags) {
    if (!DiskLibHandleIsValid(handle) || path == nullptr) {
        return DISKLIB_INVAL;
    }
    KernelTarget old = {};
    // Has to come before the switch, after which the node itself would be the answer.
    if (!GetTarget(handle, metadata, &old)) {
        Log("DISKLIB-LIB_MISC   : The disk doesn't lie on a volume of the kernel.\n");
        return DISKLIB_NOTSUPPORTED;
    }
    const uint32_t flags = GarnFlatGetObjOpenFlags(handle->openFlags);
    if (openFlags != nullptr) {
        *openFlags = flags;
    }
    KernelTarget node = {};
    DiskLibError error = OpenNode(handle, path, flags, &node);
    if (DiskLibOk(error)) {
        error = SetTarget(handle, metadata, node);
        // The node didn't become the target, so nobody else would close it.
        if (!DiskLibOk(error)) {
            ObjLib_Close(&node.handle);
        }
    }
    // The four values are set only on success. The old object isn't closed here, since
    // DiskLib_DetachMirrorDriver needs it to go back.
    if (DiskLibOk(error)) {
        *oldObject = old.handle;
        *oldFile = old.fileID;
        *newObject = node.handle;
        *newFile = node.fileID;
    }
    return error;
}

// Takes the old pair from the installation, with the same `metadata`, or another target would be
// replaced. The node isn't closed here.
DiskLibError DiskLib_DetachMirrorDriver(DiskLibHandle handle, uint32_t object, uint64_t file,
                                        bool metadata) {
    return DiskLibHandleIsValid(handle) ? SetTarget(handle, metadata, {object, file})
                                        : DISKLIB_INVAL;
}
