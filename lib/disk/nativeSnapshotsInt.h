// What storage and the hypervisor's kernel do for a disk by themselves. This is what the disk
// needs of it.
#pragma once

#include "disk/diskChainInt.h"

extern "C" {

// Takes the chain's information.
DiskLibError ChainQlxOpenSubChain(DiskChain* chain, DiskLibOpenFlags flags, ChainInfo* info);
DiskLibError ChainQlxCloseSubChain(DiskChain* chain, bool closing);
DiskLibError ChainQlxOpenCOWNodeAtOffset(DiskChain* chain, uint32_t offset, uint64_t argument,
                                         void* record, uint32_t* node, uint64_t* handleID);
DiskLibError DiskLibCreateChildNative(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData);
// A copy that the storage makes; for a dry run only the answer whether it can.
DiskLibError DiskLibCloneNative(DiskLibHandle source, DiskLibCreateParam* param);
// The hypervisor's data mover copies the ranges for a world.
DiskLibError DiskLibOffloadCopy(DiskLibHandle source, DiskLibHandle destination,
                                const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                                uint32_t worldID, DiskLibProgressFunc progress, void* progressData);
}
