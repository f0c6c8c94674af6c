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
        error = DiskLibBlockTrackResume(handle, request->fileName, request->flags, chainInfo);
    }
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB   ", "Failed to attach what belongs to the disk: %s (0x%x).",
                    DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLibStopCompanions(DiskLibHandle handle) {
    const DiskLibError error = DiskLibDigestClose(handle);
    DiskLibBlockTrackShutdown(handle, 1);
    DiskLibFiltLibExit(handle);
    DiskLibSidecarExit(handle);
    DiskLibVDFMShutdown(handle);
    return error;
}

DiskLibError DiskLibNotifyDelete(DiskLibHandle, bool, std::vector<std::string>*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibRenameCompanions(DiskLibHandle, const char*, const char*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibPrepareGrow(DiskLibHandle, uint64_t, DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibFinishGrow(DiskLibHandle, uint64_t) {
    return DISKLIB_SUCCESS;
}
