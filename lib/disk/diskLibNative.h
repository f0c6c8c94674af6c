// What storage and the hypervisor's kernel do for a disk by themselves.
#pragma once

#include "disk/diskLib.h"

extern "C" {

DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle handle, DiskLibCreateFlags flags,
                                         void* function, void* data);
DiskLibError DiskLib_EnableRero(const char* path, char** archiveURI);
DiskLibError DiskLib_DisableRero(const char* path, uint8_t flag, const char* snapshotURI,
                                 DiskLibProgressFunc progress, void* progressData, char** baseURI);
DiskLibError DiskLib_GlidoraHintBegin(const char* path, uint32_t hostID, void* context);
DiskLibError DiskLib_GlidoraHintComplete(const char* path);
}
