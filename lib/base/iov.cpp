#include "base/iov.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "base/isZeroInt.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

// Where a byte offset falls: entry `index`, `offset` bytes into it.
struct Place {
    int32_t index;
    size_t offset;
};

// An offset behind the last byte gives the entry count as index.
Place Locate(const struct iovec* entries, int32_t count, size_t offset) {
    size_t start = 0;
    int32_t i = 0;
    for (; i < count; i++) {
        if (offset - start < entries[i].iov_len) {
            return {i, offset - start};
        }
        start += entries[i].iov_len;
    }
    Log("IOV: %s:%d i %d (of %d), offsets: entry %zu, iov %zu invalid iov offset\n", __FILE_NAME__,
        __LINE__, i, count, start, offset);
    return {i, 0};
}

// Calls move(address, length, bytes before) for each stretch of the entries from the place on,
// until `size` bytes are done or a call moves nothing. The number of bytes moved.
template <typename Move>
size_t ForEachStretch(const struct iovec* entries, int32_t count, Place place, size_t size,
                      Move move) {
    size_t done = 0;
    for (; place.index < count && done < size; place = {place.index + 1, 0}) {
        const struct iovec& entry = entries[place.index];
        const size_t length = std::min(entry.iov_len - place.offset, size - done);
        if (length == 0) {
            continue;
        }
        const size_t moved = move(static_cast<char*>(entry.iov_base) + place.offset, length, done);
        if (moved == 0) {
            break;
        }
        done += moved;
    }
    return done;
}

size_t Gather(const struct iovec* entries, int32_t count, Place place, void* buffer, size_t size) {
    return ForEachStretch(entries, count, place, size,
                          [&](const char* stretch, size_t length, size_t done) {
                              memcpy(static_cast<char*>(buffer) + done, stretch, length);
                              return length;
                          });
}

size_t Scatter(const void* buffer, size_t size, const struct iovec* entries, int32_t count,
               Place place) {
    VERIFY(buffer != nullptr);
    return ForEachStretch(entries, count, place, size,
                          [&](char* stretch, size_t length, size_t done) {
                              VERIFY(stretch != nullptr);
                              memcpy(stretch, static_cast<const char*>(buffer) + done, length);
                              return length;
                          });
}

bool HasNoData(const IOVector* vector) {
    return vector->numEntries != 0 && vector->entries[0].iov_len == 0 &&
           reinterpret_cast<uintptr_t>(vector->entries[0].iov_base) == iovNoData;
}

// A new vector with the header and the first entries of the given one.
IOVector* CopyFront(const IOVector* vector, uint32_t numEntries) {
    IOVector* copy = IOV_Allocate(numEntries);
    struct iovec* const entries = copy->entries;
    std::copy_n(vector->entries, numEntries, entries);
    *copy = *vector;
    copy->numEntries = numEntries;
    copy->entries = entries;
    copy->ownedEntries = nullptr;
    return copy;
}

}  // namespace

IOVector* IOV_Allocate(uint32_t numEntries) {
    const size_t size = sizeof(IOVector) + numEntries * sizeof(struct iovec);
    auto* vector = static_cast<IOVector*>(UtilSafeMalloc0(size));
    vector->numEntries = numEntries;
    vector->entries = reinterpret_cast<struct iovec*>(vector + 1);
    vector->ownedEntries = nullptr;
    return vector;
}

[[gnu::hot]] void IOV_MakeSingleIOV(IOVector* vector, struct iovec* entry, uint64_t startSector,
                                    uint64_t numSectors, uint32_t sectorSize, void* buffer,
                                    bool read) {
    const uint64_t numBytes = numSectors * sectorSize;
    *entry = {buffer, numBytes};
    *vector = {
        .startSector = startSector,
        .numSectors = numSectors,
        .numBytes = numBytes,
        .numEntries = 1,
        .read = read,
        .entries = entry,
        .ownedEntries = nullptr,
    };
}

IOVector* IOV_Duplicate(const IOVector* vector) {
    return CopyFront(vector, vector->numEntries);
}

void IOV_DuplicateStatic(const IOVector* vector, uint32_t capacity, struct iovec* storage,
                         IOVector* destination) {
    *destination = *vector;
    destination->ownedEntries = nullptr;
    if (vector->numEntries > capacity) {
        storage =
            static_cast<struct iovec*>(UtilSafeMalloc0(vector->numEntries * sizeof(struct iovec)));
        destination->ownedEntries = storage;
    }
    destination->entries = storage;
    std::copy_n(vector->entries, vector->numEntries, storage);
}

IOVector* IOV_Split(IOVector* vector, uint64_t numSectors, uint32_t sectorSize) {
    uint64_t bytes = numSectors * sectorSize;
    const bool noData = HasNoData(vector);
    const bool all = numSectors == vector->numSectors;
    uint32_t count = vector->numEntries;
    uint64_t rest = 0;  // what of the last entry stays behind
    if (all && !noData) {
        bytes = vector->numBytes;
    } else if (!noData) {
        uint64_t sum = 0;
        for (count = 0; sum < bytes && count < vector->numEntries; count++) {
            sum += vector->entries[count].iov_len;
        }
        rest = sum > bytes ? sum - bytes : 0;
        bytes = sum - rest;
    }

    IOVector* taken = CopyFront(vector, count);
    taken->numSectors = numSectors;
    taken->numBytes = bytes;
    vector->startSector += numSectors;
    vector->numSectors -= numSectors;
    vector->numBytes -= bytes;
    if (noData) {
        return taken;
    }
    if (rest != 0) {
        count--;
        struct iovec& cut = vector->entries[count];
        VERIFY(rest < cut.iov_len);
        const size_t kept = cut.iov_len - rest;
        taken->entries[count].iov_len = kept;
        cut = {static_cast<char*>(cut.iov_base) + kept, rest};
    }
    vector->numEntries -= count;
    if (!all) {
        vector->entries += count;
    }
    return taken;
}

void IOV_Free(IOVector* vector) {
    free(vector->ownedEntries);
    free(vector);
}

void IOV_Zero(IOVector* vector) {
    uint64_t left = vector->numBytes;
    for (uint32_t i = 0; i < vector->numEntries && left != 0; i++) {
        const struct iovec& entry = vector->entries[i];
        const size_t length = std::min<uint64_t>(entry.iov_len, left);
        if (length != 0) {
            memset(entry.iov_base, 0, length);
        }
        left -= length;
    }
    VERIFY(left == 0);
}

bool IOV_IsZero(const IOVector* vector) {
    return std::all_of(
        vector->entries, vector->entries + vector->numEntries,
        [](const struct iovec& entry) { return IsZero(entry.iov_base, entry.iov_len); });
}

void IOV_Log(const IOVector* vector) {
    if (vector == nullptr) {
        Log("###### iov is NULL!! ######\n");
        return;
    }
    Log("###### dumping content of iov ######\n");
    Log("%s\n", vector->read ? "READ" : "WRITE");
    Log("startSector = %ld\n", vector->startSector);
    Log("numSectors = %ld\n", vector->numSectors);
    Log("numBytes = %ld\n", vector->numBytes);
    Log("numEntries = %d\n", vector->numEntries);
    for (uint32_t i = 0; i < vector->numEntries; i++) {
        Log("  entries[%d] = %p / %zu\n", i, vector->entries[i].iov_base,
            vector->entries[i].iov_len);
    }
}

int64_t IOV_WriteIovToIov(const IOVector* source, IOVector* destination, uint32_t sectorShift) {
    const uint64_t sourceStart = source->startSector << sectorShift;
    const uint64_t destinationStart = destination->startSector << sectorShift;
    const uint64_t start = std::max(sourceStart, destinationStart);
    const uint64_t end =
        std::min(sourceStart + source->numBytes, destinationStart + destination->numBytes);
    if (end <= start) {
        Log("IOV: %s:%d iov [%lu:%lu] and [%lu:%lu] - no overlap!\n", __FILE_NAME__, __LINE__,
            source->startSector, source->numSectors, destination->startSector,
            destination->numSectors);
        return 0;
    }
    const Place place = Locate(source->entries, source->numEntries, start - sourceStart);
    return ForEachStretch(source->entries, source->numEntries, place, end - start,
                          [&](const char* stretch, size_t length, size_t done) {
                              return IOV_WriteBufToIovPlus(stretch, length, destination->entries,
                                                           destination->numEntries,
                                                           start - destinationStart + done);
                          });
}

void IOV_WriteIovToBuf(const struct iovec* entries, int32_t count, void* buffer, size_t size) {
    Gather(entries, count, {0, 0}, buffer, size);
}

void IOV_WriteBufToIov(const void* buffer, size_t size, const struct iovec* entries,
                       int32_t count) {
    Scatter(buffer, size, entries, count, {0, 0});
}

size_t IOV_WriteIovToBufPlus(const struct iovec* entries, int32_t count, void* buffer, size_t size,
                             size_t offset) {
    VERIFY(buffer != nullptr);
    return Gather(entries, count, Locate(entries, count, offset), buffer, size);
}

size_t IOV_WriteBufToIovPlus(const void* buffer, size_t size, const struct iovec* entries,
                             int32_t count, size_t offset) {
    return Scatter(buffer, size, entries, count, Locate(entries, count, offset));
}
