// Sidecars: files that belong to a disk and go where it goes.
#pragma once

#include "disk/diskLib.h"

typedef void (*DiskLibSidecarCB)(void* data, const char* key, const char* fileName, uint32_t count,
                                 uint32_t index);

extern "C" {

char* DiskLib_SidecarMakeFileName(const char* path, const char* key);
DiskLibError DiskLib_SidecarUpdateDDB(DiskLibHandle handle);
DiskLibError DiskLib_SidecarEnum(DiskLibHandle handle, DiskLibSidecarCB callback, void* data);
}
