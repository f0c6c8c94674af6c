// The objects of disks, for the library's own use.
#pragma once

#include "disk/diskLib.h"

extern "C" {

// Says in the log, and in the list if there is one, who has a file of the hypervisor's volumes.
DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages);
// Whether a descriptor in that folder may name the path as the data of an extent: it lies beside
// the descriptor, or is a raw disk for the type that maps one.
bool DiskLibIsExtentPathSecure(const char* directory, const char* path, uint32_t extentType);
}
