// What is used of a disk, or has changed, as its filters show it.
#include <algorithm>
#include <cstdio>
#include <new>

#include "base/bitVector.h"
#include "filter/diskServicesInt.h"
#include "thread/mxUser.h"

// A window of what the chain says is kept: most questions follow each other.
struct FiltLibDiskScan {
    FiltLibDiskFilter* filter;
    Heap* heap;  // NULL: the record is the caller's
    // Bit 0 stands for firstChunk. The scan owns the vector: Fetch frees the old one before it
    // asks for the next.
    BitVector* chunks;
    MXUserRecLock* lock;  // around the window
    uint64_t firstChunk;
    uint32_t chunkSize;  // in bytes
    // 0 while no window is held, as at the start and after a failed Fetch, so that FindExtent asks
    // again.
    uint32_t numChunks;
    uint32_t nextChunks;  // that are asked for next
    uint32_t maxChunks;
    uint32_t firstLink;
    uint32_t numLinks;
};
static_assert(sizeof(FiltLibDiskScan) == 64);

namespace {

constexpr uint32_t askTheChain = 0x2;  // and not the filters once more
constexpr uint32_t largestWindow = 0x100000;

// Makes the window one that begins with the chunk. It grows while a scan goes on through the disk,
// as each question looks at the whole chain.
DulseStatus Fetch(FiltLibDiskScan* scan, uint64_t chunk, uint32_t firstLink, uint32_t numLinks,
                  uint32_t flags) {
    // Only a chunk right behind the window counts as going on: after chunks 0 to 8191, a question
    // for chunk 8192 doubles 8192 to 16384, and seven such steps in all reach largestWindow. A
    // jump leaves the size as it is.
    if (scan->numChunks != 0 && chunk == scan->firstChunk + scan->numChunks) {
        scan->nextChunks = std::min(2 * scan->nextChunks, scan->maxChunks);
    }
    // The old window goes before the question is asked, so a failure leaves none behind that
    // FindExtent could still answer from.
    BitVector_Free(scan->chunks);
    scan->chunks = nullptr;
    scan->numChunks = 0;
    const uint64_t chunkSectors = scan->chunkSize / DISKLIB_SECTOR_SIZE;
    uint64_t count = scan->nextChunks;
    const DiskLibError error = DiskLib_GetAllocatedChunks(
        scan->filter->context->disk, firstLink, numLinks, chunkSectors, chunk * chunkSectors,
        flags | askTheChain, nullptr, nullptr, &count, &scan->chunks);
    if (!DiskLibOk(error)) {
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    scan->firstChunk = chunk;
    scan->numChunks = static_cast<uint32_t>(count);
    scan->firstLink = firstLink;
    scan->numLinks = numLinks;
    // Success with a count of 0 leaves an empty window that can't answer anything, so the caller
    // hears that the offset is out of range.
    return count != 0 ? DULSE_SUCCESS : DULSE_OUT_OF_RANGE;
}

// Rounds the offset down to its chunk and searches the window from there for the next run of set
// bits. The lock is held over Fetch too, as that replaces the vector that another thread may be
// searching.
DulseStatus FindExtent(FiltLibDiskScan* scan, uint32_t firstLink, uint32_t numLinks, uint32_t flags,
                       DULSE_DiskExtentQuery* query) {
    const MXUserRecGuard guard(scan->lock);
    const uint64_t chunk = query->queryOffset / scan->chunkSize;
    const bool isHeld = chunk >= scan->firstChunk && chunk - scan->firstChunk < scan->numChunks &&
                        scan->firstLink == firstLink && scan->numLinks == numLinks;
    const DulseStatus status =
        isHeld ? DULSE_SUCCESS : Fetch(scan, chunk, firstLink, numLinks, flags);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    uint64_t first = 0;
    uint64_t count = 0;
    // No bit is set from this chunk to the window's end: the answer is an empty extent at that
    // end, so the next question from there begins a new window. A window of chunks 0 to 8191 gives
    // the start of chunk 8192.
    if (!BitVector_NextExtent64(scan->chunks, chunk - scan->firstChunk, true, &first, &count)) {
        query->offset = (scan->firstChunk + scan->numChunks) * scan->chunkSize;
        query->length = 0;
        return DULSE_SUCCESS;
    }
    const uint64_t start = (scan->firstChunk + first) * scan->chunkSize;
    // A run starts on a chunk's edge, but the answer never before the question. With chunks of
    // 4096 bytes and a run of chunks 1 and 2, a question at 5000 gives offset 5000 and length 4096
    // + 8192 - 5000 = 7288.
    query->offset = std::max(start, query->queryOffset);
    query->length = start + count * scan->chunkSize - query->offset;
    return DULSE_SUCCESS;
}

}  // namespace

// With a heap the record is allocated there; without one, *scan must already point to memory for
// it. A scan that has begun needs FiltLibDiskScanEnd, which frees the lock and the window.
DulseStatus FiltLibDulseDiskScanBeginEx(FiltLibDiskFilter* filter, Heap* heap, uint32_t chunkSize,
                                        uint32_t maxChunks, FiltLibDiskScan** scan) {
    // Without a limit from the caller the window starts at this size and may grow to
    // largestWindow. A given limit is used in full from the first question on.
    constexpr uint32_t firstChunks = 8192;
    const uint32_t sectorSize = filter->context->logicalSectorSize;
    if (chunkSize == 0) {
        chunkSize = sectorSize;
    }
    // Fetch counts in sectors of the disk library, so a chunk smaller than one of them would
    // become 0 sectors.
    if (chunkSize % sectorSize != 0 || chunkSize < DISKLIB_SECTOR_SIZE) {
        return DULSE_BAD_PARAM;
    }
    void* record = heap != nullptr ? FiltLibAllocate(heap, sizeof(FiltLibDiskScan), 0) : *scan;
    if (record == nullptr) {
        return DULSE_NO_MEMORY;
    }
    char name[64];
    snprintf(name, sizeof name, "filtlibAllocBitmapLock-%lx", reinterpret_cast<uintptr_t>(record));
    constexpr MX_Rank rank = 0xF0004431;
    *scan = new (record) FiltLibDiskScan{.filter = filter,
                                         .heap = heap,
                                         .lock = MXUser_CreateRecLock(name, rank),
                                         .chunkSize = chunkSize,
                                         .nextChunks = maxChunks != 0 ? maxChunks : firstChunks,
                                         .maxChunks = maxChunks != 0 ? maxChunks : largestWindow};
    const DiskLibError error = DiskLib_GetAllocatedChunksBeginHint(filter->context->disk, 0);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  DiskLib_GetAllocatedChunksBeginHint failed, disk scan will continue but "
            "without optimizations. Error: %s\n",
            DiskLib_Err2String(error));
    }
    return DULSE_SUCCESS;
}

// The pre hooks may change the query on its way to the disk, and the post hooks see the answer in
// the reverse order. *offset and *length change only on success.
DulseStatus FiltLibDiskScanGetExtent(FiltLibDiskScan* scan, uint32_t firstLink, uint32_t numLinks,
                                     uint32_t flags, uint64_t* offset, uint64_t* length) {
    const auto& filters = scan->filter->context->filters;
    DULSE_DiskExtentQuery query = {.queryOffset = *offset, .topLink = firstLink == 0};
    DulseStatus status = DULSE_SUCCESS;
    for (uint32_t i = scan->filter->filterClass; i < filters.size(); i++) {
        if (filters[i] != nullptr && filters[i]->ops.extentGetPre != nullptr) {
            status = filters[i]->ops.extentGetPre(filters[i], &query);
        }
        if (status != DULSE_SUCCESS) {
            // A pre hook that fails ends the question at once: neither the disk nor a post hook is
            // asked.
            return status;
        }
    }
    status = FindExtent(scan, firstLink, numLinks, flags, &query);
    for (uint32_t i = filters.size() - 1;
         status == DULSE_SUCCESS && i >= scan->filter->filterClass && i > 0; i--) {
        if (filters[i] != nullptr && filters[i]->ops.extentGetPost != nullptr) {
            status = filters[i]->ops.extentGetPost(filters[i], &query);
        }
    }
    if (status == DULSE_SUCCESS) {
        *offset = query.offset;
        *length = query.length;
    }
    return status;
}

void FiltLibDiskScanEnd(FiltLibDiskScan* scan) {
    const DiskLibError error = DiskLib_GetAllocatedChunksEndHint(scan->filter->context->disk);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  DiskLib_GetAllocatedChunksEndHint failed (ignoring). Error: %s\n",
            DiskLib_Err2String(error));
    }
    BitVector_Free(scan->chunks);
    MXUser_DestroyRecLock(scan->lock);
    if (scan->heap != nullptr) {
        FiltLibFree(scan->heap, scan);
    }
}

uint64_t FiltLibDiskScanSize() {
    return FiltLibAllocationSize(sizeof(FiltLibDiskScan), 0);
}

// --- For the disk

namespace {

// Gathers extents into one bit per chunk, with bit 0 at start and not at the disk's beginning.
// These chunks are of the caller's size, which may differ from the scan's.
struct ChangedOrUsed {
    uint64_t start;  // these three in bytes
    uint64_t end;
    uint64_t chunkSize;
    DiskLibProgressFunc progress;
    void* progressData;
    BitVector* chunks;

    // Cuts the extent to the range and marks a chunk when any byte of it is touched. From start 0
    // with chunks of 65536 bytes, offset 4096 and length 65536 end at 69632, so first is 0, last
    // is 2, and bits 0 and 1 are set.
    void Mark(uint64_t offset, uint64_t length) const {
        const uint64_t from = std::max(offset, start);
        const uint64_t to = std::min(offset + length, end);
        if (from < to) {
            const uint64_t first = (from - start) / chunkSize;
            const uint64_t last =
                std::min((to - start + chunkSize - 1) / chunkSize, chunks->numBits);
            if (first < last) {
                BitVector_SetExtent(chunks, first, last - first, true);
            }
        }
    }
    // FALSE means that the caller wants to stop. The last extent may reach behind the range, so
    // the position is cut to keep it within the total.
    bool Report(uint64_t offset) const {
        return progress == nullptr ||
               progress(progressData, (std::min(offset, end) - start) / DISKLIB_SECTOR_SIZE,
                        (end - start) / DISKLIB_SECTOR_SIZE);
    }
};

DulseStatus ScanAll(FiltLibDiskScan* scan, uint32_t firstLink, uint32_t numLinks, uint32_t flags,
                    const ChangedOrUsed& result) {
    constexpr const char* caller = "FiltLib_DiskExtentGetChangedOrUsed";
    uint64_t offset = result.start;
    while (offset < result.end) {
        uint64_t next = offset;
        uint64_t length = 0;
        DulseStatus status =
            FiltLibDiskScanGetExtent(scan, firstLink, numLinks, flags, &next, &length);
        if (status == DULSE_SUCCESS && next + length <= offset) {
            status = DULSE_FILTER_FAILURE;  // or this would never end
        }
        if (status != DULSE_SUCCESS) {
            Log("FiltLib:  %s: Failed to get allocated sectors from filters (%d).\n", caller,
                status);
            return status;
        }
        result.Mark(next, length);
        offset = next + length;
        if (!result.Report(offset)) {
            Log("FiltLib:  %s: Operation was cancelled.\n", caller);
            return DULSE_CANCELLED;
        }
    }
    return DULSE_SUCCESS;
}

}  // namespace

// Bits are only set here, not cleared, so what the vector held before stays, and after a failure
// or a cancel it may hold part of the answer. chunkSectors must not be 0, as Mark divides by it.
DulseStatus FiltLib_DiskExtentGetChangedOrUsed(FiltLibContext* context, uint32_t firstLink,
                                               uint32_t numLinks, uint64_t chunkSectors,
                                               uint64_t startSector, uint64_t numSectors,
                                               uint32_t flags, DiskLibProgressFunc progress,
                                               void* progressData, BitVector* chunks) {
    if (!FiltLib_HasFilters(context)) {
        Log("FiltLib:  %s: Failed to get extents: empty context.\n", __func__);
        return DULSE_BAD_PARAM;
    }
    // The result is used without a test for the end, which relies on the check above. Beginning
    // with the first class in use lets the filters of all later classes take part.
    FiltLibDiskFilter* lowest =
        *std::find_if(context->filters.begin(), context->filters.end(),
                      [](const FiltLibDiskFilter* filter) { return filter != nullptr; });
    FiltLibDiskScan record;
    FiltLibDiskScan* scan = &record;
    DulseStatus status = FiltLibDulseDiskScanBeginEx(lowest, nullptr, 0, largestWindow, &scan);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    status = ScanAll(scan, firstLink, numLinks, flags,
                     {.start = startSector * DISKLIB_SECTOR_SIZE,
                      .end = (startSector + numSectors) * DISKLIB_SECTOR_SIZE,
                      .chunkSize = chunkSectors * DISKLIB_SECTOR_SIZE,
                      .progress = progress,
                      .progressData = progressData,
                      .chunks = chunks});
    FiltLibDiskScanEnd(scan);
    return status;
}
