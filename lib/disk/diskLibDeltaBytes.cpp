// What a disk holds itself: its database says how many bytes these are, as far as it is known.
#include <strings.h>

#include <algorithm>
#include <string>

#include "base/bitVector.h"
#include "base/owned.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibObjectsInt.h"

namespace {

// Keeps two entries in a disk's database: the number of bytes the disk holds itself, and whether
// that number is an estimate. A refresh opens the disk under a lock and does nothing unless the
// flag says "yes". Otherwise it works out the exact number, by counting allocated chunks for a
// disk with a native parent or from the allocated size for others, and stores it with the flag set
// to "no", so the next refresh has nothing to do.
constexpr char bytesKey[] = "nativeDeltaBytes";
constexpr char estimateKey[] = "nativeDeltaBytesIsEstimate";
// Limits what one question covers, and with it the gap between progress calls. With chunks of 128
// sectors it is 0x100000 * 128 = 134217728 sectors.
constexpr uint64_t chunksPerQuestion = 0x100000;

// Hands the error back unchanged, so a call can be wrapped in it where its result is used.
DiskLibError Failed(const char* what, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    }
    return error;
}

// A snapshot that the storage took shares what it didn't change with its parent.
DiskLibError CountOwnBytes(DiskLibHandle handle, uint64_t capacity, DiskLibProgressFunc progress,
                           void* progressData, uint64_t* bytes) {
    uint64_t chunk = 0;
    DiskLibError error = Failed("get chunk size", DiskLib_GetSectorChunkSize(handle, 0, 1, &chunk));
    // A chunk size of 0 would keep start from moving, and the loop below would not end.
    if (DiskLibOk(error) && chunk == 0) {
        error = DISKLIB_INVAL;
    }
    uint64_t count = 0;
    for (uint64_t start = 0; start < capacity && DiskLibOk(error);) {
        uint64_t numChunks = chunksPerQuestion;
        BitVector* chunks = nullptr;
        error = DiskLib_GetAllocatedChunks(handle, 0, 1, chunk, start, 0, nullptr, nullptr,
                                           &numChunks, &chunks);
        if (!DiskLibOk(error)) {
            return Failed("get allocated sectors", error);
        }
        // Each set bit stands for one allocated chunk: 3 bits with chunks of 128 sectors make 384
        // sectors.
        count += BitVector_NumBitsSet(chunks);
        BitVector_Free(chunks);
        // Moves on by the number of chunks that the call left in numChunks, which needn't be the
        // number asked for.
        start += numChunks * chunk;
        // The last question can reach past the end of the disk, so the position is capped to keep
        // progress from exceeding the total. The bit vector is already freed when a cancel returns
        // from here.
        if (progress != nullptr && !progress(progressData, std::min(start, capacity), capacity)) {
            return DISKLIB_CANCELLED;
        }
    }
    *bytes = count * chunk * DISKLIB_SECTOR_SIZE;
    return error;
}

DiskLibError Refresh(DiskLibHandle handle, DiskLibProgressFunc progress, void* progressData) {
    char* text = nullptr;
    const DiskLibError readError = DiskLib_DBGet(handle, estimateKey, &text);
    const Owned<char> estimate(text);
    // An unreadable or absent flag is treated like "no": the refresh succeeds without changing
    // anything.
    if (!DiskLibOk(readError) || estimate == nullptr || strcasecmp(estimate.get(), "yes") != 0) {
        return DISKLIB_SUCCESS;
    }
    DiskLibInfo* record = nullptr;
    DiskLibError error = Failed("get file info", DiskLib_GetInfo(handle, &record));
    const OwnedDiskLibInfo info(record);
    uint64_t bytes = 0;
    // The allocated size would also count what such a disk shares with its parent, so its own
    // chunks are counted instead.
    if (DiskLibOk(error) && info->nativeParentHint != nullptr) {
        error = Failed("get unique blocks",
                       CountOwnBytes(handle, info->capacity, progress, progressData, &bytes));
    } else if (DiskLibOk(error)) {
        DiskLibSizeInfo size = {};
        error = Failed("get size", DiskLib_GetSize(handle, 0, 1, &size));
        bytes = size.sizes[DISKLIB_SIZE_ALLOCATED];
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    MISC_LOG(logInfo, "Accurate delta bytes %lu", bytes);
    return Failed("set delta bytes",
                  DiskLibSetDeltaBytes(handle, static_cast<int64_t>(bytes), false));
}

}  // namespace

DiskLibError DiskLibSetDeltaBytes(DiskLibHandle handle, int64_t bytes, bool isEstimate) {
    DiskLibInfo* record = nullptr;
    DiskLibError error = Failed("get disk info", DiskLib_GetInfo(handle, &record));
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A disk with a parent file but no native parent is refused before either entry is written.
    if (info->parentFileNameHint != nullptr && info->nativeParentHint == nullptr) {
        MISC_LOG(logError, "Cannot apply to redo log.");
        return DISKLIB_INVAL;
    }
    // Passing -1 keeps the stored number and changes the flag alone.
    if (bytes != -1) {
        error = Failed("set DDB",
                       DiskLibDBSet(handle, bytesKey, std::to_string(bytes).c_str(), true, true));
    }
    // The number above was set as delayed and this set isn't, so both go out together. Swapping
    // the two would leave the number waiting for some later change.
    return DiskLibOk(error) ? Failed("set DDB estimate flag",
                                     DiskLib_DBSet(handle, estimateKey, isEstimate ? "yes" : "no"))
                            : error;
}

DiskLibError DiskLib_RefreshDeltaBytes(const char* path, const char* ioMgrName,
                                       DiskLibProgressFunc progress, void* progressData) {
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_LOCK;
    request.aioMgrName = ioMgrName;
    DiskLibHandle handle = nullptr;
    DiskLibError error = Failed("open file", DiskLib_OpenEx(&request, &handle));
    if (!DiskLibOk(error)) {
        return error;
    }
    // The disk is closed whether or not this succeeds, and its error is preferred to one from the
    // close.
    error = Refresh(handle, progress, progressData);
    const DiskLibError closeError = Failed("close", DiskLib_Close(handle));
    return DiskLibOk(error) ? closeError : error;
}
