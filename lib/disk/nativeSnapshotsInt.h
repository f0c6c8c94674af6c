// What storage and the hypervisor's kernel do for a disk by themselves. This is what the disk
// needs of it.
#pragma once

#include "disk/diskChainInt.h"

extern "C" {

// On its volumes the hypervisor's kernel reads a chain as a whole: the disk gets a node there, to
// which the requests of all its links go. Other chains are left as they are. Takes the chain's
// information, which may be NULL.
DiskLibError ChainQlxOpenSubChain(DiskChain* chain, DiskLibOpenFlags flags, ChainInfo* info);
// Unless the disk is being closed, the node stays for whoever else has it open.
DiskLibError ChainQlxCloseSubChain(DiskChain* chain, bool closing);
// A node that shows the chain from one link on. `record` gets its path in a buffer of 256 bytes;
// the handle is the caller's.
DiskLibError ChainQlxOpenCOWNodeAtOffset(DiskChain* chain, uint32_t offset, uint64_t argument,
                                         void* record, uint32_t* node, uint64_t* handleID);
// For a chain with a node: the kernel combines links in place, as nobody else can write to a parent
// there. It is asked now and then whether to go on.
DiskLibError GarnSparseExtentCombine(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                                     DiskLibProgressRecord* progress, bool (*goesOn)(void* data),
                                     void* data);
DiskLibError DiskLibCreateChildNative(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData);
// A copy that the storage makes; for a dry run only the answer whether it can.
DiskLibError DiskLibCloneNative(DiskLibHandle source, DiskLibCreateParam* param);
// The hypervisor's data mover copies the ranges for a world.
DiskLibError DiskLibOffloadCopy(DiskLibHandle source, DiskLibHandle destination,
                                const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                                uint32_t worldID, DiskLibProgressFunc progress, void* progressData);
}
