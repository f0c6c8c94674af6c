// What doesn't exist yet.
#include "disk/diskLibNative.h"
#include "disk/nativeSnapshotsInt.h"

DiskLibError DiskLibCreateChildNative(DiskLibHandle, DiskLibCreateParam*, DiskLibProgressFunc,
                                      void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLibCloneNative(DiskLibHandle, DiskLibCreateParam*) {
    return DISKLIB_UNSUPPORTEDFEATURE;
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
