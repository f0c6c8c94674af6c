// None of it exists yet.
#include "disk/changeTrackingInt.h"
#include "disk/diskLibBlockTrack.h"

void DiskLibMarkChanged(DiskLibHandle, uint64_t, uint64_t) {}

DiskLibError DiskLibBlockTrackResume(DiskLibHandle, const char*, DiskLibOpenFlags,
                                     const ChainInfo*) {
    return DISKLIB_SUCCESS;
}

void DiskLibBlockTrackShutdown(DiskLibHandle, uint32_t) {}

DiskLibError DiskLibBlockTrackPreChild(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibBlockTrackClone(DiskLibHandle, DiskLibHandle, const char*) {
    return DISKLIB_SUCCESS;
}

// Succeeds with NULL as the tracking, so a combine goes ahead untracked;
// DiskLibBlockTrackEndCombine ignores whatever it is handed back.
DiskLibError DiskLibBlockTrackStartCombine(DiskLibHandle, uint32_t,
                                           DiskLibCombineTracking** tracking) {
    *tracking = nullptr;
    return DISKLIB_SUCCESS;
}

void DiskLibBlockTrackEndCombine(DiskLibHandle, DiskLibCombineTracking*, bool) {}

// NULL instead of a name means that there is no tracking file, so the result has to be tested
// before it is used as a string.
char* DiskLib_BlockTrackFileName(DiskLibHandle) {
    return nullptr;
}

char* DiskLib_BlockTrackMakeFileName(const char*) {
    return nullptr;
}

// Refuses, because success would tell the caller that a name was set when nothing is stored.
DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_BlockTrackRdmClone(const char*, DiskLibHandle) {
    return DISKLIB_NOTSUPPORTED;
}
