#include "disk/diskLibPending.h"

DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle, DiskLibCreateFlags, void*, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_DigestGetInfo(DiskLibHandle, DiskLibInfo**, DiskLibDigestInfo**) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_DigestDiskAttach(const char*, const char*, KeySafeUserRing*, uint32_t,
                                      DiskLibProgressFunc, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle, uint32_t, uint64_t, BitVector*,
                                           uint8_t*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_CreateDigestObjExtParams(const char*, DiskLibCreateType, uint32_t, const char*,
                                              DDB*, ObjExtParams**) {
    return DISKLIB_NOTSUPPORTED;
}

char* DiskLib_BlockTrackFileName(DiskLibHandle) {
    return nullptr;
}

char* DiskLib_BlockTrackMakeFileName(const char*) {
    return nullptr;
}

DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_BlockTrackRdmClone(const char*, DiskLibHandle) {
    return DISKLIB_NOTSUPPORTED;
}

char* DiskLib_SidecarMakeFileName(const char*, const char*) {
    return nullptr;
}

DiskLibError DiskLib_SidecarUpdateDDB(DiskLibHandle) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_SidecarEnum(DiskLibHandle, DiskLibSidecarCB, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_MatchFilterConfig(const char*, const char*, const char*, char**, MsgList**,
                                       bool*) {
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
