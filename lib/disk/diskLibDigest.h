// Digests: a disk beside the disk that holds a hash of each of its blocks.
#pragma once

#include "disk/diskLib.h"

// Only pointers to these two types pass through here, so forward declarations are enough; code
// that looks inside them needs their full definitions.
struct BitVector;
struct DiskLibDigestInfo;

extern "C" {

DiskLibError DiskLib_DigestGetInfo(DiskLibHandle handle, DiskLibInfo** info,
                                   DiskLibDigestInfo** digest);
DiskLibError DiskLib_DigestDiskAttach(const char* path, const char* digestPath,
                                      KeySafeUserRing* ring, uint32_t options,
                                      DiskLibProgressFunc progress, void* progressData);
// `count` comes before `first`. Swapped arguments still compile, and a block number that needs
// more than 32 bits would be cut short without an error.
DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle handle, uint32_t count, uint64_t first,
                                           BitVector* valid, uint8_t* hashes);
DiskLibError DiskLib_CreateDigestObjExtParams(const char* path, DiskLibCreateType type,
                                              uint32_t objType, const char* policy, DDB* keys,
                                              ObjExtParams** params);
}
