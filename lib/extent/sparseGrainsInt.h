// What the two halves of writing grains share: sparseGrains.cpp finds them and uses those that have
// a place, sparseNewGrains.cpp gives places to new ones.
#pragma once

#include "extent/sparseInt.h"

constexpr uint64_t sparseSectorSize = DISKLIB_SECTOR_SIZE;

// Consecutive sectors of one kind, from the start of a piece on.
struct SparseRun {
    ExtentRun kind;
    uint32_t entry;  // of the first grain
    uint64_t numSectors;
    uint32_t numGrains;
    bool split;  // the next grain is held too, but elsewhere
};

inline uint64_t SparseGrainStart(const SparseExtent* extent, uint64_t sector) {
    return sector & ~(extent->layout.grainSize - 1);
}

// Ends a piece and frees it.
void SparseFinishPiece(const DiskRequest& request, IOVector* piece, DiskLibError error);
// Serves a piece run by run and frees it.
void SparsePerform(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                   IOVector* piece);

// Makes a table, under the lock.
DiskLibError SparseCreateTable(SparseExtent* extent, uint32_t gdIndex);
// Starts writing a run to new grains. Releases the lock.
void SparseWriteNew(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                    IOVector* piece, const SparseRun& run, uint32_t gdIndex,
                    std::unique_lock<std::mutex>& lock);
// The same piece with entries that hold its zeros.
IOVector* SparseAddZeros(IOVector* piece);
// Reads some of a compressed grain: `bytes` from `sector` on.
void SparseReadCompressed(const SparseExtent* extent, uint64_t place, uint64_t endOfFile,
                          uint64_t sector, const struct iovec* entries, uint32_t count,
                          size_t bytes, uint64_t* storedSectors, bool awaited,
                          ObjCompletionFn completion, void* clientData);
