// Sidecars: files that belong to a disk and go where it goes. This is what the disk
// needs of it.
#pragma once

#include "disk/diskChainInt.h"

extern "C" {

DiskLibError DiskLibSidecarInit(DiskLibHandle handle, bool force);
void DiskLibSidecarExit(DiskLibHandle handle);
DiskLibError DiskLibSidecarReInit(DiskLibHandle handle);
DiskLibError DiskLibSidecarClone(DiskLibHandle source, DiskLibHandle destination,
                                 DiskLibProgressFunc progress, void* progressData);
}
