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
    const DiskLibError error = DiskLibDigestClose(handle);
    DiskLibBlockTrackShutdown(handle, TrackingEnd::Suspend);
    DiskLibFiltLibExit(handle);
    DiskLibSidecarExit(handle);
    DiskLibVDFMShutdown(handle);
    return error;
}

DiskLibError DiskLibNotifyDelete(DiskLibHandle handle, bool, std::vector<std::string>* files) {
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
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
        if (!DiskLibOk(error)) {
            DiskLibBlockTrackRename(handle, source);
        }
    }
    return error;
}

DiskLibError DiskLibPrepareGrow(DiskLibHandle, uint64_t, DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibFinishGrow(DiskLibHandle handle, uint64_t capacity) {
    DiskLibBlockTrackResize(handle, capacity);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibNotifyCollapse(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                   DiskLibProgressFunc progress, void* progressData) {
    return DiskLibSidecarCollapse(handle, firstLink, firstLink + numLinks - 1, progress,
                                  progressData);
}
