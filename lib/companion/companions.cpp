/*
 * Carries a disk's digest, change tracking, sidecars and filters through its opening, closing,
 * deletion, renaming and growth. Starting goes from the digest over VDFM, sidecars and filters to
 * the tracking, and a failure skips the steps after it unless it is the digest's. Stopping closes
 * the digest, then takes down the other four in reverse. Growth takes two calls:
 * DiskLibPrepareGrow pauses the tracking and DiskLibFinishGrow continues it. Nothing is kept here,
 * as all state hangs on the handle.
 */
#include "disk/companionsInt.h"

#include "disk/changeTrackingInt.h"
#include "disk/digestsInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/sidecarsInt.h"

// In the order in which they build on each other.
DiskLibError DiskLibStartCompanions(DiskLibHandle handle, const DiskLibOpenParam* request,
                                    const DiskLibInfo* info, const ChainInfo* chainInfo) {
    if (info->digestFilename != nullptr) {
        const DiskLibError error = DiskLibDigestOpen(handle, request, info);
        if (!DiskLibOk(error)) {  // the disk is as good without
            DISKLIB_LOG(logError, "LIB   ", "could not open digest disk: %s (%d).",
                        DiskLib_Err2String(error), error);
        }
    }
    DiskLibError error = DiskLibVDFMInit(handle, chainInfo, request->aioMgrName);
    if (DiskLibOk(error)) {
        error = DiskLibSidecarInit(handle, false);
    }
    if (DiskLibOk(error)) {
        error = DiskLibFiltLibInit(handle, info, false);
    }
    if (DiskLibOk(error)) {
        error = DiskLibBlockTrackResume(handle, chainInfo);
    }
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB   ", "Failed to attach what belongs to the disk: %s (0x%x).",
                    DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLibStopCompanions(DiskLibHandle handle) {
    // The other four are taken down whatever comes of this, and only this error is returned.
    const DiskLibError error = DiskLibDigestClose(handle);
    DiskLibBlockTrackShutdown(handle, TrackingEnd::Suspend);
    DiskLibFiltLibExit(handle);
    DiskLibSidecarExit(handle);
    DiskLibVDFMShutdown(handle);
    return error;
}

DiskLibError DiskLibNotifyDelete(DiskLibHandle handle, bool marked,
                                 std::vector<std::string>* files) {
    DiskLibError error = DiskLibNotifyFiltersOfDelete(handle, marked);
    if (!DiskLibOk(error)) {
        return error;
    }
    ChainInfo* record = nullptr;
    error = DiskChainGetInfo(handle->chain, &record);
    // Takes the record before the error is looked at, so that it is freed on both ways out.
    const OwnedChainInfo info(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    files->push_back(DiskLibTrackingFile(info->links.front()));
    return DiskLibSidecarFiles(handle, files);
}

DiskLibError DiskLibRenameCompanions(DiskLibHandle handle, const char* source,
                                     const char* destination) {
    DiskLibError error = DiskLibBlockTrackRename(handle, destination);
    if (DiskLibOk(error)) {
        error = DiskLibSidecarRename(handle, destination);
        // Renames are undone newest first. The caller gets the error that stopped them, while
        // errors of the undoing are dropped.
        if (!DiskLibOk(error)) {
            DiskLibBlockTrackRename(handle, source);
        }
    }
    if (DiskLibOk(error)) {
        error = DiskLibDigestRename(handle, source, destination);
        if (!DiskLibOk(error)) {
            DiskLibSidecarRename(handle, source);
            DiskLibBlockTrackRename(handle, source);
        }
    }
    return error;
}

DiskLibError DiskLibPrepareGrow(DiskLibHandle handle, uint64_t capacity,
                                DiskLibProgressFunc progress, void* progressData) {
    DiskLibError error = DiskLibNotifyGrow(handle, capacity, progress, progressData);
    if (DiskLibOk(error)) {
        error = DiskLibDigestPrepareGrow(handle, capacity);
    }
    // The tracking pauses only once filters and digest have agreed, so a refusal leaves it
    // running.
    return DiskLibOk(error) ? DiskLibBlockTrackShutdown(handle, TrackingEnd::Pause) : error;
}

DiskLibError DiskLibFinishGrow(DiskLibHandle handle, uint64_t capacity) {
    // The tracking gets its new size while it is still paused, before it takes up work again.
    DiskLibBlockTrackResize(handle, capacity);
    DiskLibBlockTrackContinue(handle);
    return DiskLibDigestFinishGrow(handle, capacity);
}
