// Letting storage and I/O filters know of snapshots that are about to be taken.
#include "disk/diskChainInt.h"
#include "disk/diskLibNative.h"
#include "disk/ioFiltersInt.h"
#include "filter/diskLibVDFM.h"
#include "filter/filtLib.h"
#include "object/objLibVec.h"

namespace {

// A hint: whoever can't use it goes on without.
void HintStorage(DiskLibHandle handle, bool hasFailed) {
    // Only the first extent of the first link is looked at.
    const DiskLink* link = handle->chain->links;
    const Extent* extent = link->extents;
    const ObjHandle object = ExtentGetObjHandle(extent);
    ObjType type = OBJ_TYPE_NONE;
    // The order matters: the type is asked for only when there is an object handle and the extent
    // is of the one kind that gets hints. Otherwise the function leaves silently.
    if (object == 0 || extent->params.type != EXTENT_BREL_SPARSE ||
        ObjLib_GetObjTypeFromHandle(object, &type) != OBJLIB_SUCCESS) {
        return;
    }
    const ObjLibError error = ObjLib_SnapshotHint(type, object, hasFailed);
    if (error != OBJLIB_SUCCESS) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Cannot notify ObjLib ('%s') : %s",
                    DiskLinkFileName(link), ObjLib_Err2String(error));
    }
}

}  // namespace

// The result reaches the caller in one of two ways. With filters loaded, `done` is handed to them
// and their status is returned. Without filters, or with an invalid handle, `done` is called
// before this function returns, and the return value is DISKLIB_ASYNC even if `done` was given an
// error. Without a `done`, the error itself is returned.
DiskLibError DiskLib_NotifySnapshotPrepare(DiskLibHandle handle, DiskLibMessageCB done,
                                           void* doneData, DiskLibProgressFunc progress,
                                           void* progressData) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (!DiskLibHandleIsValid(handle)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Invalid disk handle.");
        error = DISKLIB_INVAL;
    } else {
        HintStorage(handle, false);
        if (handle->filtLib != nullptr) {
            DiskLib_VDFMNotifyUnstun(handle);
            // The filters call back themselves.
            error = DiskLib_MakeErrorFromFiltLib(FiltLib_NotifySnapshotPrepare(
                handle->filtLib, done, doneData, progress, progressData));
            // DISKLIB_ASYNC isn't a failure here, so it is passed on without a log entry.
            if (!DiskLibOk(error) && error != DISKLIB_ASYNC) {
                DISKLIB_LOG(logError, "LIB_CREATE   ",
                            "FiltLib failed to notify snapshot prepare: %s",
                            DiskLib_Err2String(error));
            }
            return error;
        }
    }
    if (done == nullptr) {
        return error;
    }
    done(doneData, nullptr, error);
    return DISKLIB_ASYNC;
}

// Unlike the prepare call, this one loads the filters if the handle has none yet, and it reports
// only through its return value.
DiskLibError DiskLib_NotifySnapshotFailure(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Invalid disk handle.");
        return DISKLIB_INVAL;
    }
    HintStorage(handle, true);
    if (handle->filtLib == nullptr) {
        const DiskLibError error = DiskLibFilterAndSidecarReInit(handle, nullptr, true);
        // Loading can succeed without producing any filters. Then nobody is left to tell, and
        // `error` is success.
        if (!DiskLibOk(error) || handle->filtLib == nullptr) {
            return error;
        }
    }
    const DulseStatus status = FiltLib_NotifySnapshotFailure(handle->filtLib);
    const DiskLibError error = DiskLib_MakeErrorFromFiltLib(status);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to send snapshot failure notification: %s",
                    DiskLib_Err2String(error));
    }
    return error;
}
