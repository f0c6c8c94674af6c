// Copying data from one open disk to another.
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/bitVector.h"
#include "base/isZeroInt.h"
#include "base/verify.h"
#include "disk/diskChainInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "lifecycle/diskLibCloneInt.h"

namespace {

constexpr uint64_t bufferAlignment = 4096;
constexpr uint64_t smallestZeroRun = 128;  // sectors that are worth leaving out
constexpr uint64_t chunksPerWindow = 0x2000000;
constexpr uint64_t writeBehindSectors = (8 << 20) / DISKLIB_SECTOR_SIZE;
constexpr uint64_t smallChunk = 33;  // smaller ones are copied together with gaps between them
constexpr uint64_t largestGap = 4;   // chunks

struct FreeMemory {
    void operator()(uint8_t* memory) const {
        free(memory);
    }
};

class Copier {
public:
    Copier(DiskLibHandle from, DiskLibHandle to, bool withoutZeros)
        : source(from), destination(to), skipZeros(withoutZeros) {
        uint64_t grain = 0;
        if (DiskLibOk(DiskLib_GetSectorChunkSize(destination, 0, 1, &grain))) {
            destinationChunk = std::max(grain, smallestZeroRun);
        }
        // Whole grains, so that each is written once: a compressed one can't be written again.
        pieceSectors = static_cast<uint64_t>(std::max(diskLibMiscOptions.copyChunkSectors, 1));
        pieceSectors = (pieceSectors + destinationChunk - 1) / destinationChunk * destinationChunk;
        const uint64_t bytes = (pieceSectors * DISKLIB_SECTOR_SIZE + bufferAlignment - 1) /
                               bufferAlignment * bufferAlignment;
        buffer.reset(static_cast<uint8_t*>(aligned_alloc(bufferAlignment, bytes)));
        VERIFY(buffer != nullptr);
        DiskLib_SetPerformanceHint(source, DISKLIB_HINT_SYNCHRONOUS);
        DiskLib_SetPerformanceHint(destination, DISKLIB_HINT_SYNCHRONOUS);
    }
    ~Copier() {
        DiskLib_SetPerformanceHint(destination, DISKLIB_HINT_ASYNCHRONOUS);
        DiskLib_SetPerformanceHint(source, DISKLIB_HINT_ASYNCHRONOUS);
    }
    Copier(const Copier&) = delete;
    Copier& operator=(const Copier&) = delete;

    // Calls `report` with the sectors of the range that are done; false ends the copy.
    template <typename Report>
    DiskLibError Copy(const DiskLibCopyRange& range, Report report) {
        for (uint64_t done = 0; done < range.numSectors;) {
            const uint64_t count = std::min(range.numSectors - done, pieceSectors);
            DiskLibError error = DiskLib_Read(source, range.sourceStart + done, count, buffer.get(),
                                              nullptr, nullptr);
            if (DiskLibOk(error)) {
                error = Write(range.destinationStart + done, count);
            }
            if (!DiskLibOk(error)) {
                Log("DISKLIB-LIB_CLONE   : Copying %lu sectors at %lu failed: %s\n", count,
                    range.sourceStart + done, DiskLib_Err2String(error));
                return error;
            }
            done += count;
            mWritten += count;
            if (mWritten >= writeBehindSectors) {
                DiskLinkWriteBehind(destination->chain->links,
                                    range.destinationStart + done - mWritten, mWritten);
                mWritten = 0;
            }
            if (!report(done)) {
                return DISKLIB_CANCELLED;
            }
        }
        return DISKLIB_SUCCESS;
    }

private:
    DiskLibError WriteRun(uint64_t start, uint64_t first, uint64_t count) {
        return count == 0
                   ? DISKLIB_SUCCESS
                   : DiskLib_Write(destination, start + first, count,
                                   buffer.get() + first * DISKLIB_SECTOR_SIZE, nullptr, nullptr);
    }

    DiskLibError Write(uint64_t start, uint64_t count) {
        if (!skipZeros) {
            return WriteRun(start, 0, count);
        }
        uint64_t run = 0;  // where data began that isn't written yet
        for (uint64_t position = 0; position < count;) {
            const uint64_t unitEnd = std::min(
                ((start + position) / destinationChunk + 1) * destinationChunk - start, count);
            const uint8_t* data = buffer.get() + position * DISKLIB_SECTOR_SIZE;
            if (IsZero(data, (unitEnd - position) * DISKLIB_SECTOR_SIZE)) {
                const DiskLibError error = WriteRun(start, run, position - run);
                if (!DiskLibOk(error)) {
                    return error;
                }
                run = unitEnd;
            }
            position = unitEnd;
        }
        return WriteRun(start, run, count - run);
    }

    DiskLibHandle source;
    DiskLibHandle destination;
    bool skipZeros;
    uint64_t destinationChunk = smallestZeroRun;  // zeros are left out in such units
    uint64_t pieceSectors;
    uint64_t mWritten = 0;  // sectors since the last look at the cache
    std::unique_ptr<uint8_t, FreeMemory> buffer;
};

bool Overlap(std::vector<std::pair<uint64_t, uint64_t>> ranges) {  // starts and lengths
    std::ranges::sort(ranges);
    for (size_t i = 1; i < ranges.size(); i++) {
        if (ranges[i].first - ranges[i - 1].first < ranges[i - 1].second) {
            return true;
        }
    }
    return false;
}

DiskLibError CheckRanges(DiskLibHandle source, DiskLibHandle destination,
                         const DiskLibCopyRange* ranges, uint32_t count, uint64_t* total) {
    const uint64_t sourceEnd = source->chain->capacity;
    const uint64_t destinationEnd = destination->chain->capacity;
    std::vector<std::pair<uint64_t, uint64_t>> read;
    std::vector<std::pair<uint64_t, uint64_t>> written;
    *total = 0;
    for (uint32_t i = 0; i < count; i++) {
        const DiskLibCopyRange& range = ranges[i];
        if (range.sourceStart > sourceEnd || range.numSectors > sourceEnd - range.sourceStart ||
            range.destinationStart > destinationEnd ||
            range.numSectors > destinationEnd - range.destinationStart) {
            DISKLIB_LOG(logError, "LIB_CLONE   ",
                        "end of copied region beyond source or destination size.");
            return DISKLIB_INVAL;
        }
        *total += range.numSectors;
        if (range.numSectors != 0) {
            read.emplace_back(range.sourceStart, range.numSectors);
            written.emplace_back(range.destinationStart, range.numSectors);
        }
    }
    if (Overlap(std::move(read)) || Overlap(std::move(written))) {
        DISKLIB_LOG(logError, "LIB_CLONE   ", "Overlapping area in chunk descriptor.");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

// The unit in which to ask what is allocated: nothing that either disk treats as one may be split.
DiskLibError ChunkSize(DiskLibHandle source, DiskLibHandle destination, bool wholeChain,
                       uint64_t* chunk) {
    *chunk = 1;
    for (DiskLibHandle handle : {source, destination}) {
        uint64_t size = 0;
        const DiskLibError error = DiskLib_GetSectorChunkSize(handle, 0, wholeChain ? 0 : 1, &size);
        if (!DiskLibOk(error)) {
            return error;
        }
        *chunk = std::max(*chunk, size);
    }
    return DISKLIB_SUCCESS;
}

// The next run of marked chunks, with short gaps in it if the chunks are small.
bool NextRun(const BitVector* bits, uint64_t numBits, uint64_t from, bool bridge, uint64_t* first,
             uint64_t* count) {
    if (from >= numBits || !BitVector_NextExtent64(bits, from, true, first, count)) {
        return false;
    }
    uint64_t next = 0;
    uint64_t length = 0;
    while (bridge && *first + *count < numBits &&
           BitVector_NextExtent64(bits, *first + *count, true, &next, &length) &&
           next - (*first + *count) <= largestGap) {
        *count = next + length - *first;
    }
    return true;
}

}  // namespace

DiskLibError DiskLibCopyAllocated(DiskLibHandle source, DiskLibHandle destination, bool wholeChain,
                                  bool freshDestination, DiskLibProgressFunc progress,
                                  void* progressData) {
    const uint64_t capacity = source->chain->capacity;
    const auto report = [&](uint64_t position) {
        return progress == nullptr || progress(progressData, position, capacity);
    };
    Copier copier(source, destination, wholeChain && freshDestination);
    uint64_t chunk = 0;
    // Into a copy over another disk goes what the link holds, zeros too.
    DiskLibError error = wholeChain && !freshDestination
                             ? DISKLIB_NOTSUPPORTED
                             : ChunkSize(source, destination, wholeChain, &chunk);
    if (!DiskLibOk(error)) {
        return copier.Copy({0, capacity, 0}, report);
    }
    for (uint64_t window = 0; window < capacity && DiskLibOk(error);
         window += chunk * chunksPerWindow) {
        uint64_t numBits = chunksPerWindow;
        BitVector* record = nullptr;
        error = DiskLib_GetAllocatedChunks(source, 0, wholeChain ? 0 : 1, chunk, window, 0, nullptr,
                                           nullptr, &numBits, &record);
        const OwnedBitVector bits(record);
        if (!DiskLibOk(error)) {  // not known: all of the rest may be
            return copier.Copy({window, capacity - window, window},
                               [&](uint64_t done) { return report(window + done); });
        }
        uint64_t first = 0;
        uint64_t count = 0;
        for (uint64_t next = 0;
             DiskLibOk(error) &&
             NextRun(bits.get(), numBits, next, wholeChain && chunk < smallChunk, &first, &count);
             next = first + count) {
            const uint64_t start = window + first * chunk;
            const uint64_t length = std::min(count * chunk, capacity - start);
            error = copier.Copy({start, length, start},
                                [&](uint64_t done) { return report(start + done); });
        }
    }
    return DiskLibOk(error) && !report(capacity) ? DISKLIB_CANCELLED : error;
}

DiskLibError DiskLib_CopyData(DiskLibHandle source, DiskLibHandle destination,
                              const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                              uint32_t worldID, DiskLibProgressFunc progress, void* progressData) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (count == 0) {
        return DISKLIB_SUCCESS;
    }
    if (!DiskLibHandleIsValid(source) || !DiskLibHandleIsValid(destination) || ranges == nullptr) {
        return DISKLIB_INVAL;
    }
    uint64_t total = 0;
    DiskLibError error = CheckRanges(source, destination, ranges, count, &total);
    if (!DiskLibOk(error)) {
        return error;
    }
    error = DiskLibOffloadCopy(source, destination, ranges, count, skipZeros, worldID, progress,
                               progressData);
    if (DiskLibOk(error) || worldID != 0) {  // a world's data is copied by the hypervisor or not
        return error;
    }
    Copier copier(source, destination, skipZeros);
    uint64_t before = 0;
    error = DISKLIB_SUCCESS;
    for (uint32_t i = 0; i < count && DiskLibOk(error); i++) {
        error = copier.Copy(ranges[i], [&](uint64_t done) {
            return progress == nullptr || progress(progressData, before + done, total);
        });
        before += ranges[i].numSectors;
    }
    return error;
}
