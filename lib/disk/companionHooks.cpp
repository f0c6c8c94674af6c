#include "disk/companionHooks.h"

DiskLibError DiskLibDigestOpen(DiskLibHandle, const DiskLibOpenParam*, const DiskLibInfo*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibDigestClose(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibVDFMInit(DiskLibHandle, const ChainInfo*, const char*) {
    return DISKLIB_SUCCESS;
}

void DiskLibVDFMShutdown(DiskLibHandle) {}

DiskLibError DiskLibSidecarInit(DiskLibHandle, bool) {
    return DISKLIB_SUCCESS;
}

void DiskLibSidecarExit(DiskLibHandle) {}

DiskLibError DiskLibFiltLibInit(DiskLibHandle, const DiskLibInfo*, bool) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibFiltLibExit(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

bool DiskLibNotifyDiskLocked(const DiskLibOpenParam*) {
    return false;
}

void DiskLibMarkChanged(DiskLibHandle, uint64_t, uint64_t) {}

DiskLibError DiskLibBlockTrackResume(DiskLibHandle, const char*, DiskLibOpenFlags,
                                     const ChainInfo*) {
    return DISKLIB_SUCCESS;
}

void DiskLibBlockTrackShutdown(DiskLibHandle, uint32_t) {}

DiskLibError ChainQlxOpenSubChain(DiskChain*, DiskLibOpenFlags, ChainInfo* info) {
    DiskChainFreeInfo(info);
    return DISKLIB_SUCCESS;
}

DiskLibError ChainQlxCloseSubChain(DiskChain*, bool) {
    return DISKLIB_SUCCESS;
}
