// The objects of disks, for the library's own use.
#pragma once

#include "disk/diskLib.h"

extern "C" {

// Says in the log, and in the list if there is one, who has a file of the hypervisor's volumes.
DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages);
// Whether a descriptor in that folder may name the path as the data of an extent: it lies beside
// the descriptor, or is a raw disk for the type that maps one.
bool DiskLibIsExtentPathSecure(const char* directory, const char* path, uint32_t extentType);
// The object of the disk that a native child names as its parent. Without a hint there is none, and
// the result NULL.
DiskLibError DiskLibGetParentObjectUri(const char* path, const char* nativeParentHint,
                                       KeySafeUserRing* cryptoParams, char** objectID);
// Records how many bytes a disk holds itself, not its parents. -1 leaves the number as it is.
DiskLibError DiskLibSetDeltaBytes(DiskLibHandle handle, int64_t bytes, bool isEstimate);
}
