// Whether other hosts may write to a disk that is open.
#include "companion/diskLibSidecar.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "extent/garnInt.h"

namespace {

// Picks the first reason against the change, so the order of the tests decides which error a
// caller sees. Only a read-only and a no-I/O disk have errors of their own, the rest is
// DISKLIB_INVAL. A disk opened with OPEN_LOCK passes with OPEN_LOCK | OPEN_MULTIWRITER, as the two
// differ in just that bit.
DiskLibError Check(DiskLibHandle handle, DiskLibOpenFlags flags) {
    const char* reason = nullptr;
    DiskLibError error = DISKLIB_INVAL;
    if (!DiskLibHandleIsValid(handle)) {
        reason = "Called with invalid parameters.";
    } else if ((handle->openFlags & OPEN_RDONLY) != 0) {
        reason = "Cannot apply to read-only disk.";
        error = DISKLIB_RDONLY;
    } else if ((handle->openFlags & OPEN_NOIO) != 0) {
        reason = "Cannot apply to no-I/O disk.";
        error = DISKLIB_NOIO;
    } else if ((flags & OPEN_LOCK) == 0) {
        reason = "OPEN_LOCK required.";
    } else if (flags == handle->openFlags) {
        reason = "No change in open flags!";
    } else if ((flags ^ handle->openFlags) != OPEN_MULTIWRITER) {
        reason = "Detected changes other than OPEN_MULTIWRITER";
    }
    if (reason == nullptr) {
        return DISKLIB_SUCCESS;
    }
    MISC_LOG(logError, "%s", reason);
    return error;
}

DiskLibError Failed(const char* what, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    }
    return error;
}

// Goes by the first extent of the first link alone. If that has no object there is nothing to set
// flags on, and the whole change fails.
DiskLibError SetObjectFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set) {
    const ObjHandle object = ExtentGetObjHandle(handle->chain->links->extents);
    return object != 0 ? DiskLib_MakeErrorFromObj(
                             ObjLib_SetOpenFlags(object, GarnFlatGetObjOpenFlags(flags), set))
                       : DISKLIB_UNSUPPORTEDFEATURE;
}

}  // namespace

// Takes three steps, for the digest, the sidecars and the disk's own object, and undoes the
// finished ones in reverse when a later one fails.
DiskLibError DiskLib_SetOpenFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set) {
    DiskLibError error = Check(handle, flags);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLibOpenFlags before = handle->openFlags;
    error = Failed("set digest open flags", DiskLibDigestSetOpenFlags(handle, flags, set));
    if (!DiskLibOk(error)) {
        return error;
    }
    error = Failed("set sidecar open flags", DiskLib_SidecarSetOpenFlags(handle, flags, set));
    if (DiskLibOk(error)) {
        error = Failed("set open flags", SetObjectFlags(handle, flags, set));
        if (DiskLibOk(error)) {
            // Last, because DiskLib_SidecarSetOpenFlags compares with the handle's flags and falls
            // back on them while it works.
            handle->openFlags = flags;
            return error;
        }
        Failed("restore sidecar open flags", DiskLib_SidecarSetOpenFlags(handle, before, set));
    }
    // A failure of either later step ends here. The caller gets that error, not one of the
    // restoring.
    Failed("restore digest open flags", DiskLibDigestSetOpenFlags(handle, before, set));
    return error;
}
