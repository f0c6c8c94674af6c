// What storage and the hypervisor's kernel do for a disk by themselves. This is what the disk
// needs of it.
#pragma once

#include "disk/diskChainInt.h"

// An open file of the hypervisor's kernel, with the kernel's number of it.
struct KernelTarget {
    ObjHandle handle;
    uint64_t fileID;
};

extern "C" {

// Where the requests for a disk go. FALSE for disks that the kernel doesn't know.
bool ChainQlxGetTarget(const DiskChain* chain, KernelTarget* target);
// Sends them elsewhere, to a file that shows the same. None may be on its way.
void ChainQlxSetTarget(DiskChain* chain, const KernelTarget* target);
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
// A copy of a file that its server makes. The flags are those of a native clone.
DiskLibError DiskLibNasPluginClone(const char* source, const char* destination, uint32_t flags,
                                   DiskLibProgressRecord* progress);
// The hypervisor's data mover copies the ranges for a world.
DiskLibError DiskLibOffloadCopy(DiskLibHandle source, DiskLibHandle destination,
                                const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                                uint32_t worldID, DiskLibProgressFunc progress, void* progressData);
}
