// None of it exists yet.
#include "disk/diskLibSidecar.h"
#include "disk/sidecarsInt.h"

DiskLibError DiskLibSidecarInit(DiskLibHandle, bool) {
    return DISKLIB_SUCCESS;
}

void DiskLibSidecarExit(DiskLibHandle) {}

DiskLibError DiskLibSidecarReInit(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibSidecarClone(DiskLibHandle, DiskLibHandle, DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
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
