// Folding links of a chain into the lowest of them, and the room that it takes.
#include <algorithm>
#include <atomic>
#include <memory>

#include "base/bitVector.h"
#include "base/hostType.h"
#include "companion/diskLibBlockTrack.h"
#include "disk/digestsInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibFilters.h"
#include "io/fileIO.h"
#include "lifecycle/diskLibChildInt.h"
#include "object/objLib.h"

namespace {

// Folds a run of links into the last of the run and works out the free space that this needs.
// DiskLib_Combine handles the digest disk first and then the disk itself, each through CombineInt,
// which checks the space, starts change tracking and runs the combine at once or asynchronously.
// Either way FinishCollapse must close the tracking that was started. For the space,
// DiskLib_IsCombinePossible compares the free bytes with DiskLib_SpaceNeededForCombine, which adds
// up RoughSpace or PreciseSpace for the disk and the same for its digest.
constexpr uint64_t windowChunks = 0x2000000;  // looked at together
constexpr uint32_t spaceUnit = 0x10000;       // bytes, of the need that an error tells

DiskLibError Check(const char* operation, DiskLibHandle handle) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: Invalid handle.\n", operation);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Fail(DiskLibError error) {
    Log("DISKLIB-LIB_CHAINMODIFY   : Failed to combine : %s (%d).\n", DiskLib_Err2String(error),
        error);
    return error;
}

// What a combine does beside the chain: change tracking of the lowest link, and the I/O filters.
struct Collapse {
    DiskLibHandle handle;
    uint32_t firstLink;
    uint32_t numLinks;
    // Null until CombineInt starts the tracking; FinishCollapse hands it back to end it.
    ChangeTracker* tracking;
    DiskLibProgressFunc progress;
    void* progressData;
    DiskLibCompletionCB completion;  // of an asynchronous combine
    void* completionData;
};

// Tracking is ended on failure as well, and is told which it was. The filters hear only of a
// success, and their answer then becomes the outcome of the combine.
DiskLibError FinishCollapse(const Collapse& collapse, DiskLibError error) {
    DiskLib_BlockTrackEndCombine(collapse.handle, DiskLibOk(error), collapse.tracking);
    return DiskLibOk(error)
               ? DiskLib_NotifyCollapse(collapse.handle, collapse.firstLink, collapse.numLinks,
                                        nullptr, collapse.progress, collapse.progressData)
               : error;
}

// Puts the performance hints back even after a failed combine. If the first hint is refused the
// combine does not run at all. The combine's own error wins over one from restoring the hints.
DiskLibError RunSync(const Collapse& collapse) {
    DiskLibHandle handle = collapse.handle;
    DiskLibError error = DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_LONG_OPERATION);
    if (DiskLibOk(error)) {
        DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_SYNCHRONOUS);
        error = DiskChainCombine(handle->chain, collapse.firstLink, collapse.numLinks,
                                 collapse.progress, collapse.progressData);
    }
    const DiskLibError restoreError = DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_NORMAL);
    DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_ASYNCHRONOUS);
    return FinishCollapse(collapse, DiskLibOk(error) ? restoreError : error);
}

// Leaves the record alive, because AsyncDone still needs it and is the one to free it.
DiskLibError AsyncFinish(void* data, DiskLibError error) {
    return FinishCollapse(*static_cast<Collapse*>(data), error);
}

void AsyncDone(void* data, DiskLibError error) {
    const std::unique_ptr<Collapse> collapse(static_cast<Collapse*>(data));
    if (!DiskLibOk(error)) {
        Fail(error);
    }
    // The completion function is not null here, since CombineInt goes asynchronous only when there
    // is one. The record is freed after it returns.
    collapse->completion(collapse->completionData, error);
}

// The caller's Collapse lives on the stack of DiskLib_Combine and is gone by the time the
// callbacks run, so they get a copy on the heap.
DiskLibError StartAsync(const Collapse& collapse, DiskLibCompletionCB chunkDone, void* chunkData) {
    auto own = std::make_unique<Collapse>(collapse);
    const DiskLibError error = DiskChainCombineStart(
        collapse.handle->chain, collapse.firstLink, collapse.numLinks, collapse.progress,
        collapse.progressData, AsyncFinish, AsyncDone, own.get(), chunkDone, chunkData);
    // Any result but DISKLIB_ASYNC means that the callbacks are not counted on: the tracking is
    // ended here and own frees the copy. Otherwise the release below leaves the copy to AsyncDone.
    if (error != DISKLIB_ASYNC) {
        return FinishCollapse(collapse, error);
    }
    own.release();
    return error;
}

// The outcome, or DISKLIB_ASYNC when the completion function will get it.
DiskLibError CombineInt(Collapse* collapse, DiskLibCompletionCB chunkDone, void* chunkData) {
    DiskLibError error = DiskLib_IsCombinePossible(collapse->handle, collapse->firstLink,
                                                   collapse->numLinks, nullptr, nullptr);
    if (DiskLibOk(error)) {
        error = DiskLib_BlockTrackStartCombine(collapse->handle, collapse->firstLink,
                                               collapse->numLinks, &collapse->tracking);
    }
    // A failure up to here returns without FinishCollapse, as no tracking has been started.
    if (!DiskLibOk(error)) {
        return error;
    }
    // An asynchronous run needs both callbacks. With a completion function alone the combine runs
    // synchronously, and DiskLib_Combine calls that function itself.
    return collapse->completion != nullptr && chunkDone != nullptr
               ? StartAsync(*collapse, chunkDone, chunkData)
               : RunSync(*collapse);
}

// --- Space

struct BitVectorDeleter {
    void operator()(BitVector* bits) const {
        BitVector_Free(bits);
    }
};
using OwnedBitVector = std::unique_ptr<BitVector, BitVectorDeleter>;

// Memory that the host is told about.
class OverheadMemory {
public:
    explicit OverheadMemory(int64_t size) : bytes(size) {
        DiskLibAdjOvhdMem(bytes);
    }
    ~OverheadMemory() {
        DiskLibAdjOvhdMem(-bytes);
    }
    // A copy would take the same bytes back a second time in its destructor.
    OverheadMemory(const OverheadMemory&) = delete;
    OverheadMemory& operator=(const OverheadMemory&) = delete;

private:
    int64_t bytes;
};

struct LinkRange {
    DiskLibHandle handle;
    uint32_t first;
    uint32_t count;
    uint64_t capacity;

    // The last link of the range takes in the others: first 2 and count 3 give 4, with links 2 and
    // 3 as sources.
    uint32_t Destination() const {
        return first + count - 1;
    }
};

DiskLibError RoughSpace(const LinkRange& range, uint64_t* bytes) {
    DiskLibSizeInfo sources = {};
    DiskLibSizeInfo destination = {};
    DiskLibError error = DiskLib_GetSize(range.handle, range.first, range.count - 1, &sources);
    if (DiskLibOk(error)) {
        error = DiskLib_GetSize(range.handle, range.Destination(), 1, &destination);
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Failed to get the size of disks to be combined, %s.\n",
            DiskLib_Err2String(error));
        return error;
    }
    const uint64_t full = range.capacity * DISKLIB_SECTOR_SIZE;
    // The need is bounded by what the sources hold and by what the destination can still grow.
    // With a capacity of 100 MB, 70 MB in the sources and 40 MB in the destination, room is 60 MB
    // and so is the result. The inner min keeps the unsigned subtraction from wrapping when the
    // allocated size exceeds the capacity.
    const uint64_t room = full - std::min(full, destination.sizes[DISKLIB_SIZE_ALLOCATED]);
    *bytes = std::min(sources.sizes[DISKLIB_SIZE_ALLOCATED], room);
    return DISKLIB_SUCCESS;
}

// Counts the chunks that only the upper links hold.
DiskLibError PreciseSpace(const LinkRange& range, DiskLibProgressFunc progress, void* progressData,
                          uint64_t* bytes) {
    uint64_t chunk = 0;
    DiskLibError error = DiskLib_GetSectorChunkSize(range.handle, range.first, range.count, &chunk);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Zero would divide by zero below and keep the loop from advancing.
    chunk = std::max<uint64_t>(chunk, 1);
    // Accounts for the two bitmaps of a full window, 2 * (4194304 + 16) = 8388640 bytes, and takes
    // them back on every return.
    const OverheadMemory memory(2 * (windowChunks / 8 + 16));
    uint64_t count = 0;
    const uint64_t window = chunk * windowChunks;
    for (uint64_t start = 0; start < range.capacity; start += window) {
        const uint64_t length = std::min(window, range.capacity - start);
        // Rounds up so that a partial last chunk has a bit too: 1000 sectors in chunks of 128 give
        // 1127 / 128 = 8.
        const uint64_t bits = (length + chunk - 1) / chunk;
        const OwnedBitVector sources(BitVector_SafeAlloc(bits));
        const OwnedBitVector destination(BitVector_SafeAlloc(bits));
        DiskChain* chain = range.handle->chain;
        error = DiskChainGetAllocatedSectorChunks(chain, range.first, range.count - 1, chunk, start,
                                                  length, 0, nullptr, nullptr, sources.get());
        if (DiskLibOk(error)) {
            error =
                DiskChainGetAllocatedSectorChunks(chain, range.Destination(), 1, chunk, start,
                                                  length, 0, nullptr, nullptr, destination.get());
        }
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LIB_CHAINMODIFY   : Failed to get allocated chunks for source disk(s).\n");
            return error;
        }
        // Leaves in destination the chunks that the sources have and it lacks. With sources 1101
        // and destination 0100, the inversion gives 1011 and the AND 1001, so two chunks are
        // counted.
        BitVector_Not(destination.get());
        BitVector_And(sources.get(), destination.get());
        count += BitVector_NumBitsSet(destination.get());
        // The call serves to let the caller cancel between windows; the figures it passes stay at
        // 0 of 100.
        if (progress != nullptr && !progress(progressData, 0, 100)) {
            Log("DISKLIB-LIB_CHAINMODIFY   : Cancelling space needed for combine calculation\n");
            return DISKLIB_CANCELLED;
        }
    }
    *bytes = (count * chunk + diskLibMiscOptions.spaceReserveSectors) * DISKLIB_SECTOR_SIZE;
    return DISKLIB_SUCCESS;
}

// False leaves the need at zero in DiskLib_SpaceNeededForCombine. Objects of OBJ_TYPE_RERO are
// exempted before their create type is considered.
bool GrowsByCombine(const DiskLinkInfo* destination) {
    if (destination->objParams != nullptr && destination->objParams->objType == OBJ_TYPE_RERO) {
        return false;
    }
    return DiskLib_IsSparse(destination->createType) ||
           (destination->createType == DISKLIB_CREATE_GARN &&
            DiskLibIsLinkThinlyAllocated(destination));
}

DiskLibError GetFreeSpace(const char* path, uint64_t* bytes) {
    const int64_t space = ObjLib_GetFreeSpace(path);
    // Must be tested while still signed; after the cast a negative value would look like a huge
    // amount of free space.
    if (space < 0) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Could not get free space on disk using %s.\n", path);
        return DiskLib_MakeErrorFromFileIO(FILEIO_ERROR);
    }
    *bytes = static_cast<uint64_t>(space);
    return DISKLIB_SUCCESS;
}

}  // namespace

// Without a completion function the outcome is returned. With one, the return value is
// DISKLIB_ASYNC even for a bad handle, and the outcome goes to that function, which may therefore
// run before this call returns.
DiskLibError DiskLib_Combine(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                             DiskLibProgressFunc progress, void* progressData,
                             DiskLibCompletionCB completion, void* completionData,
                             DiskLibCompletionCB chunkDone, void* chunkData) {
    Collapse collapse = {handle,   firstLink,    numLinks,   nullptr,
                         progress, progressData, completion, completionData};
    DiskLibDigestProgressRecord bothProgress = {progress, progressData, false};
    DiskLibError error = Check(__func__, handle);
    if (DiskLibOk(error) && DiskLibDigestDisk(handle) != nullptr) {
        if (completion != nullptr) {
            Log("DISKLIB-LIB_CHAINMODIFY   : async mode is not supported with digest disks.\n");
            error = DISKLIB_NOTSUPPORTED;
        } else {
            // The digest disk is folded first and synchronously, and if that fails the disk itself
            // is left alone. Both passes report to bothProgress, where isSecond tells them apart.
            // The record can live on the stack because no asynchronous run gets this far.
            Collapse digest = collapse;
            digest.handle = DiskLibDigestDisk(handle);
            digest.progress = collapse.progress = DiskLibDigestProgress;
            digest.progressData = collapse.progressData = &bothProgress;
            error = CombineInt(&digest, nullptr, nullptr);
            bothProgress.isSecond = true;
        }
    }
    if (DiskLibOk(error)) {
        error = CombineInt(&collapse, chunkDone, chunkData);
    }
    // AsyncDone will call the completion function, so calling it here as well would report twice.
    if (error == DISKLIB_ASYNC) {
        return error;
    }
    if (!DiskLibOk(error)) {
        Fail(error);
    }
    if (completion == nullptr) {
        return error;
    }
    completion(completionData, error);
    return DISKLIB_ASYNC;
}

DiskLibError DiskLib_SyncCombine(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                 DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_Combine(handle, firstLink, numLinks, progress, progressData, nullptr, nullptr,
                           nullptr, nullptr);
}

DiskLibError DiskLib_CombineNextChunk(DiskLibHandle handle) {
    const DiskLibError error = Check(__func__, handle);
    return DiskLibOk(error) ? DiskChainCombineNextChunk(handle->chain) : error;
}

DiskLibError DiskLib_CombineCancel(DiskLibHandle handle) {
    DiskLibError error = Check(__func__, handle);
    if (DiskLibOk(error)) {
        error = DiskChainCombineCancel(handle->chain);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LIB_CHAINMODIFY   : There is no combine to cancel.\n");
        }
    }
    return error;
}

DiskLibError DiskLib_FixDescriptorAfterCombine(DiskLibHandle handle, uint32_t firstLink,
                                               uint32_t numLinks) {
    DiskLibError error = Check(__func__, handle);
    if (DiskLibOk(error)) {
        error = DiskChainFixDescriptorAfterCombine(handle->chain, firstLink, numLinks);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LIB   : Failed to update descriptor after combine: %s (%d).\n",
                DiskLib_Err2String(error), error);
        }
    }
    return error;
}

DiskLibError DiskLib_SpaceNeededForCombine(DiskLibHandle handle, uint32_t firstLink,
                                           uint32_t numLinks, bool precise,
                                           DiskLibProgressFunc progress, void* progressData,
                                           uint64_t* bytes) {
    DiskLibError error = bytes != nullptr ? Check(__func__, handle) : DISKLIB_INVAL;
    if (!DiskLibOk(error)) {
        return error;
    }
    *bytes = 0;
    ChainInfo* record = nullptr;
    error = DiskChainGetInfo(handle->chain, &record);
    const OwnedChainInfo info(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    const auto length = static_cast<uint32_t>(info->links.size());
    // Zero stands for the whole chain, and then the check below lets only firstLink 0 through.
    if (numLinks == 0) {
        numLinks = length;
    }
    // Testing numLinks first keeps length - numLinks from wrapping. In a chain of 5, three links
    // may start at 2 at the latest.
    if (numLinks > length || firstLink > length - numLinks) {
        Log("DISKLIB-LIB_CHAINMODIFY   : bogus numLinks, linkOffset or their sum:%u %u, chainLen = "
            "%u\n",
            numLinks, firstLink, length);
        return DISKLIB_INVAL;
    }
    const LinkRange range = {handle, firstLink, numLinks, info->links.front()->capacity};
    const DiskLinkInfo* destination = info->links[range.Destination()];
    if (GrowsByCombine(destination)) {
        // A request for the precise figure can still get the rough one: when the disk was opened
        // with OPEN_NOIO, or for hosted sparse destinations on a host where HostType_OSIsMlb
        // holds.
        const bool rough =
            !precise || (handle->openFlags & OPEN_NOIO) != 0 ||
            (HostType_OSIsMlb() && DiskLib_HostedSparseOnly(destination->createType));
        error =
            rough ? RoughSpace(range, bytes) : PreciseSpace(range, progress, progressData, bytes);
    }
    uint64_t digestBytes = 0;
    // A digest that cannot be measured adds nothing and leaves error as it is.
    if (DiskLibOk(error) && DiskLibDigestDisk(handle) != nullptr &&
        DiskLibOk(DiskLib_SpaceNeededForCombine(DiskLibDigestDisk(handle), firstLink, numLinks,
                                                precise, progress, progressData, &digestBytes))) {
        *bytes += digestBytes;
    }
    return error;
}

DiskLibError DiskLib_IsCombinePossible(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                       DiskLibProgressFunc progress, void* progressData) {
    DiskLibError error = Check(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A combine needs at least two links, and the bound on firstLink keeps the sum from wrapping
    // around to a low link number.
    const DiskLink* destination = numLinks >= 2 && firstLink <= UINT32_MAX - numLinks
                                      ? DiskChainGetLink(handle->chain, firstLink + numLinks - 1)
                                      : nullptr;
    if (destination == nullptr) {
        Log("DISKLIB-LIB   : Invalid numLinks, linkOffset or their sum:%u %u\n", numLinks,
            firstLink);
        return DISKLIB_INVAL;
    }
    uint64_t available = 0;
    uint64_t needed = 0;
    // The precise figure is worked out only if the rough one does not fit. The rough one counts
    // overlapping data in full: 60 MB in the sources and 40 MB in a destination of 100 MB need 60
    // MB, but if 40 MB of it overlap the precise need is 20 MB plus the reserve.
    for (const bool precise : {false, true}) {
        error = DiskLib_SpaceNeededForCombine(handle, firstLink, numLinks, precise, progress,
                                              progressData, &needed);
        if (DiskLibOk(error)) {
            error = GetFreeSpace(DiskLinkFileName(destination), &available);
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        if (needed <= available) {
            Log("DISKLIB-LIB   : Combine %u links at %u. Need %lu MB of free space (%lu MB "
                "available)\n",
                numLinks, firstLink, needed >> 20, available >> 20);
            return DISKLIB_SUCCESS;
        }
    }
    Log("DISKLIB-LIB   : Insufficient space for combine. Have %lu bytes, need %lu bytes.\n",
        available, needed);
    // The error carries the need in units of 64 KiB, rounded up, so 100000 bytes are told as 2.
    return DiskLib_MakeError(DISKLIB_NOSPACE, (needed + spaceUnit - 1) / spaceUnit);
}
