// None of it exists yet.
#include "disk/diskLibFilters.h"
#include "disk/ioFiltersInt.h"

DiskLibError DiskLibVDFMInit(DiskLibHandle, const ChainInfo*, const char*) {
    return DISKLIB_SUCCESS;
}

void DiskLibVDFMShutdown(DiskLibHandle) {}

DiskLibError DiskLibVDFMDetachFilters(DiskLibHandle, bool* detached) {
    *detached = false;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibVDFMAttachFilters(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

// Without its filters a disk would be read and written in a form that they don't know.
DiskLibError DiskLibFiltLibInit(DiskLibHandle handle, const DiskLibInfo* info, bool) {
    constexpr DiskLibOpenFlags without = OPEN_NOIO | OPEN_INFO_ONLY | OPEN_NOFILTERS;
    const bool needed = (handle->openFlags & without) == 0 && info != nullptr;
    return needed && info->numIOFilters > 0 ? DISKLIB_NOTSUPPORTED : DISKLIB_SUCCESS;
}

DiskLibError DiskLibFiltLibExit(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

bool DiskLibNotifyDiskLocked(const DiskLibOpenParam*) {
    return false;
}

DiskLibError DiskLibGetFilterConfig(const char*, const char*, FiltLibContext*,
                                    char** normalisedPolicy, FiltLibConfig** config) {
    *normalisedPolicy = nullptr;
    *config = nullptr;
    return DISKLIB_SUCCESS;
}

void DiskLibFilterConfigFree(FiltLibConfig*) {}

bool DiskLibFilterConfigEncrypts(const FiltLibConfig*) {
    return false;
}

DiskLibError DiskLibFilterAndSidecarReInit(DiskLibHandle, const DiskLibInfo*, bool) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibNotifyDiskCreate(DiskLibHandle, const FiltLibConfig*, const DiskLibInfo*,
                                     DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibNotifySnapshot(DiskLibHandle, const char*, const DiskLibInfo*, uint32_t) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_MatchFilterConfig(const char*, const char*, const char*, char**, MsgList**,
                                       bool*) {
    return DISKLIB_NOTSUPPORTED;
}
