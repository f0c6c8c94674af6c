// What the grain tables of a hosted sparse extent tell about its data.
#include <algorithm>

#include "extent/sparseInt.h"

namespace {

// Answers three questions from the grain tables: which chunks of a range hold data, how many
// neighbouring grains lie apart in the file, and how many sectors a job has to go through. The
// public functions open a SparseVisit before they touch the extent and keep it until they return.
// Entries are reached through ForEachEntry, either directly or by way of Count, whose totals serve
// both the fragmentation figures and the work of compressed extents. For other extents the work is
// taken from the size of the file.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

bool IsHeld(uint32_t entry) {
    return entry != SPARSE_GTE_ABSENT && entry != SPARSE_GTE_ZERO;
}

// Lets a lambda take the entries.
template <typename Function>
DiskLibError ForEachEntry(SparseExtent* extent, bool useCache, uint64_t start, uint64_t count,
                          Function function) {
    // The callback gets the address of a parameter of this function, so it must not be kept beyond
    // the call.
    return SparseUtil_IterateOverGTEs(
        extent, useCache, start, count,
        [](SparseExtent*, uint32_t gdIndex, uint32_t gtIndex, const uint32_t* table, void* data) {
            (*static_cast<Function*>(data))(gdIndex, gtIndex, table);
        },
        &function);
}

struct Counts {
    uint64_t allocated;
    uint64_t fragmented;
};

DiskLibError Count(SparseExtent* extent, Counts* counts) {
    *counts = {};
    const SparseLayout& layout = extent->layout;
    return ForEachEntry(extent, true, 0, 0, [&](uint32_t, uint32_t gtIndex, const uint32_t* table) {
        if (!IsHeld(table[gtIndex])) {
            return;
        }
        counts->allocated++;
        // Only neighbours within one table are compared, so a break between two tables isn't
        // counted. With grains of 128 sectors, the entries 1000, 1128 and 2000 give one break:
        // 1000 + 128 is 1128, but 1128 + 128 isn't 2000.
        if (gtIndex + 1 < layout.numGTEsPerGT && IsHeld(table[gtIndex + 1]) &&
            table[gtIndex + 1] != table[gtIndex] + layout.grainSize) {
            counts->fragmented++;
        }
    });
}

}  // namespace

DiskLibError SparseExtentGetAllocatedSectorChunks(Extent* base, uint64_t chunkSize, uint64_t start,
                                                  uint64_t count, uint32_t, void*,
                                                  BitVector* chunks) {
    // Count passes 0 and 0 to walk the whole extent, so an empty range must not get as far as the
    // iteration.
    if (count == 0) {
        return DISKLIB_SUCCESS;
    }
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    const SparseLayout& layout = extent->layout;
    const uint64_t end = start + count;
    // Such a grain hides what the parent has.
    const bool countsZeros = extent->link != nullptr && DiskLinkHasParent(extent->link);
    return ForEachEntry(
        extent, false, start, count,
        [&](uint32_t gdIndex, uint32_t gtIndex, const uint32_t* table) {
            const uint32_t entry = table[gtIndex];
            if (entry == SPARSE_GTE_ABSENT || (entry == SPARSE_GTE_ZERO && !countsZeros)) {
                return;
            }
            // Widened before the shift, which could overflow 32 bits. With a shift of 9, entry 5
            // of table 2 is grain 1029.
            const uint64_t grain = (uint64_t{gdIndex} << layout.tableShift) + gtIndex;
            const uint64_t from = std::max(grain << layout.grainShift, start);
            const uint64_t to = std::min((grain + 1) << layout.grainShift, end);
            if (from >= to) {
                return;
            }
            // Bits count from the start of the range, and a chunk that is only touched is set as a
            // whole. For a start of 200, chunks of 16 and a grain that ends at 256, the bits are 0
            // to 55 / 16 = 3.
            const uint64_t firstBit = (from - start) / chunkSize;
            const uint64_t lastBit = (to - 1 - start) / chunkSize;
            BitVector_SetExtentFast(chunks, firstBit, lastBit - firstBit + 1);
        });
}

DiskLibError SparseExtentGetFragmentation(Extent* base, uint32_t* fragmented, uint32_t* allocated) {
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    Counts counts;
    const DiskLibError error = Count(extent, &counts);
    if (!DiskLibOk(error)) {
        *fragmented = *allocated = 0;
        return error;
    }
    Log("DISKLIB-SPARSE: FRAGMENTATION=%lu%% ngt=%u ngf=%lu nga=%lu\n",
        counts.allocated == 0 ? 0 : counts.fragmented * 100 / counts.allocated,
        extent->layout.numGDEs, counts.fragmented, counts.allocated);
    // Compressed grains lie as close as they can.
    *fragmented = extent->compressor == nullptr ? static_cast<uint32_t>(counts.fragmented) : 0;
    *allocated = static_cast<uint32_t>(counts.allocated);
    return DISKLIB_SUCCESS;
}

bool SparseExtentGetWorkNeeded(ExtentWork, Extent* base, uint64_t, uint64_t, uint64_t* sectors) {
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    const SparseLayout& layout = extent->layout;
    // The room that compressed grains take says nothing about how much they unpack to, so each
    // held one counts with its full size.
    if (extent->compressor != nullptr) {
        Counts counts;
        const bool known = DiskLibOk(Count(extent, &counts));
        *sectors = counts.allocated * layout.grainSize;
        return known;
    }
    uint64_t bytes;
    if (ObjLib_GetSize(extent->handle, &bytes) != OBJLIB_SUCCESS) {
        return false;
    }
    uint64_t metadata = layout.overHead;
    if (extent->legacy != nullptr) {  // its tables lie among the grains
        const std::lock_guard lock(extent->lock);
        if (extent->gd == nullptr) {
            return false;
        }
        // A directory entry of 0 stands for a table that doesn't exist. Of 10 entries with 4
        // zeros, 6 tables are taken off.
        metadata +=
            layout.gtSectors *
            (layout.numGDEs - static_cast<uint64_t>(std::count(
                                  extent->gd->entries, extent->gd->entries + layout.numGDEs, 0U)));
    }
    *sectors = bytes / sectorSize - std::min(bytes / sectorSize, metadata);
    return true;
}
