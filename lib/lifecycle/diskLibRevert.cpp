// Going back to a snapshot of the storage.
#include "companion/diskLibBlockTrack.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNative.h"
#include "disk/diskLinkNativeInt.h"
#include "disk/ioFiltersInt.h"
#include "filter/filtLib.h"
#include "lifecycle/diskLibChildInt.h"

namespace {

// This bit of the caller's `flags` decides here only which number DiskLibCloneFiltersInt gets at
// the end of Revert. The flags also go unchanged to DiskChainCheckRevert and DiskChainRevert.
constexpr uint32_t keepDescriptor = 0x2;
constexpr uint32_t notifyReverted = 7;
constexpr uint32_t notifyKept = 5;

// Gives the error back unchanged, so that callers can log and return in one statement.
DiskLibError Failed(DiskLibError error, const char* what) {
    Log("DISKLIB-LIB_CREATE   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    return error;
}

// `info` takes over the record even if the call fails. A second call with the same `info` replaces
// the first record, so pointers into that one must not be kept.
DiskLibError GetInfo(DiskLibHandle handle, OwnedDiskLibInfo* info) {
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(handle, &record);
    info->reset(record);
    return DiskLibOk(error) ? error : Failed(error, "get disk info");
}

DiskLibError CheckDirty(DiskLibHandle source) {
    bool dirty = false;
    const DiskLibError error = DiskLibIsDirty(source, &dirty);
    if (!DiskLibOk(error)) {
        return Failed(error, "retrieve dirty state");
    }
    return dirty ? DiskLibRefuse(DISKLIB_DIRTY, "DISKLIB-LIB_CREATE   : Parent is dirty.\n")
                 : DISKLIB_SUCCESS;
}

// What belongs to the contents that are going to be replaced.
DiskLibError DropCompanions(DiskLibHandle child) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (DiskLib_BlockTrackIsActive(child)) {
        error = DiskLib_BlockTrackDeactivate(child);
        if (!DiskLibOk(error)) {
            return Failed(error, "deactivate block tracking");
        }
    }
    OwnedDiskLibInfo info;
    error = GetInfo(child, &info);
    // This exit serves two cases: a failure, and a child with neither recorded nor loaded filters,
    // for which `error` is success.
    if (!DiskLibOk(error) || (info->numIOFilters == 0 && child->filtLib == nullptr)) {
        return error;
    }
    // The filters have to be loaded before they can be told of the deletion. Loading may succeed
    // and still leave `filtLib` null, hence the second test below.
    if (child->filtLib == nullptr) {
        error = DiskLibFilterAndSidecarReInit(child, info.get(), true);
        if (!DiskLibOk(error)) {
            return Failed(error, "load filters");
        }
    }
    if (child->filtLib != nullptr) {
        error = DiskLib_MakeErrorFromFiltLib(FiltLib_NotifyDiskDelete(child->filtLib));
        if (!DiskLibOk(error)) {
            return Failed(error, "notify IO filters");
        }
    }
    error = DiskLibDBRemove(child, "iofilters", false);
    if (!DiskLibOk(error)) {
        return Failed(error, "remove IO filters DDB");
    }
    // The first record was read before the "iofilters" entry was removed. The filter state has to
    // be rebuilt from a fresh one.
    error = GetInfo(child, &info);
    if (DiskLibOk(error)) {
        error = DiskLibFilterAndSidecarReInit(child, info.get(), true);
    }
    return DiskLibOk(error) ? error : Failed(error, "reinitialize filter state");
}

// The source is checked for dirtiness before the child loses anything. Once DropCompanions has
// run, a failure no longer leaves the child as it was.
DiskLibError Revert(DiskLibHandle child, DiskLibHandle source, DiskLibProgressFunc progress,
                    void* progressData, uint32_t flags) {
    DiskLibError error = CheckDirty(source);
    if (DiskLibOk(error)) {
        error = DropCompanions(child);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    error = DiskChainRevert(child->chain, source->chain, progress, progressData, flags);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(
            error, "DISKLIB-LIB_CREATE   : Revert child failed; anticipate recovery: %s\n",
            DiskLib_Err2String(error));
    }
    // Read only now, because the file name passed on below has to be that of the reverted chain.
    OwnedDiskLibInfo info;
    error = GetInfo(child, &info);
    if (DiskLibOk(error)) {
        error = DiskLibCloneFiltersInt(info->linkFileNames[0], source, child, info.get(), progress,
                                       progressData,
                                       (flags & keepDescriptor) != 0 ? notifyKept : notifyReverted);
    }
    return DiskLibOk(error) ? error : Failed(error, "clone filters");
}

}  // namespace

DiskLibError DiskLib_RevertChild(DiskLibHandle child, DiskLibHandle source,
                                 DiskLibProgressFunc progress, void* progressData, uint32_t flags) {
    if (!DiskLibHandleIsValid(child) || !DiskLibHandleIsValid(source)) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid handle.\n");
    }
    // Checked before the source's filters are detached, so a revert that is refused here changes
    // nothing.
    DiskLibError error = DiskChainCheckRevert(child->chain, source->chain, flags);
    bool detached = false;
    if (DiskLibOk(error)) {
        error = DiskLibVDFMDetachFilters(source, &detached);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    error = Revert(child, source, progress, progressData, flags);
    // Filters that were detached go back on whether or not the revert worked. A failure to attach
    // them is only logged, and the caller gets the result of the revert.
    if (detached) {
        const DiskLibError attachError = DiskLibVDFMAttachFilters(source);
        if (!DiskLibOk(attachError)) {
            Failed(attachError, "attach filters");
        }
    }
    return error;
}
