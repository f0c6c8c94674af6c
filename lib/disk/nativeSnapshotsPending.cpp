// None of it exists yet.
#include "disk/diskLibNative.h"
#include "disk/nativeSnapshotsInt.h"

DiskLibError ChainQlxOpenSubChain(DiskChain*, DiskLibOpenFlags, ChainInfo* info) {
    DiskChainFreeInfo(info);
    return DISKLIB_SUCCESS;
}

DiskLibError ChainQlxCloseSubChain(DiskChain*, bool) {
    return DISKLIB_SUCCESS;
}

DiskLibError ChainQlxOpenCOWNodeAtOffset(DiskChain*, uint32_t, uint64_t, void*, uint32_t*,
                                         uint64_t*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLibCreateChildNative(DiskLibHandle, DiskLibCreateParam*, DiskLibProgressFunc,
                                      void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLibCloneNative(DiskLibHandle, DiskLibCreateParam*) {
    return DISKLIB_UNSUPPORTEDFEATURE;
}

DiskLibError DiskLibOffloadCopy(DiskLibHandle, DiskLibHandle, const DiskLibCopyRange*, uint32_t,
                                bool, uint32_t, DiskLibProgressFunc, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle, DiskLibCreateFlags, void*, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_EnableRero(const char*, char**) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_DisableRero(const char*, uint8_t, const char*, DiskLibProgressFunc, void*,
                                 char**) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_GlidoraHintBegin(const char*, uint32_t, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_GlidoraHintComplete(const char*) {
    return DISKLIB_NOTSUPPORTED;
}
