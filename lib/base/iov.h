// I/O vectors: a sector range of a disk together with the buffers that hold, or receive, its bytes.
//
// Buffers always belong to the caller; a vector owns at most its array of entries. A vector serves
// one request at a time and is not locked.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

struct IOVector {
    uint64_t startSector;
    uint64_t numSectors;
    uint64_t numBytes;  // of all entries together
    uint32_t numEntries;
    bool read;  // else a write
    // The first entry that counts. It lies in the vector's own block, in storage of the caller or
    // in `ownedEntries`, and moves on as IOV_Split takes entries away.
    struct iovec* entries;
    struct iovec* ownedEntries;  // a separate block, or NULL
};

// A vector may name a sector range without any data: its only entry then has this address and
// length 0, while `numBytes` still counts the bytes of the range. Such a vector can be split,
// duplicated, logged, tested for zeros and freed, but not copied from or to, nor zeroed.
constexpr uintptr_t iovNoData = 0xF0F0;
inline bool IOV_HasData(const IOVector* vector) {
    return vector->entries[0].iov_len != 0 ||
           reinterpret_cast<uintptr_t>(vector->entries[0].iov_base) != iovNoData;
}

extern "C" {

// A new vector with room for its entries. The caller fills in all but `numEntries` and the entry
// pointers, and frees it with IOV_Free.
IOVector* IOV_Allocate(uint32_t numEntries);

// Fills a vector of one buffer, both in storage of the caller. It is never passed to IOV_Free.
void IOV_MakeSingleIOV(IOVector* vector, struct iovec* entry, uint64_t startSector,
                       uint64_t numSectors, uint32_t sectorSize, void* buffer, bool read);

// A copy with entries of its own over the same buffers, for IOV_Free.
IOVector* IOV_Duplicate(const IOVector* vector);

// The same into storage of the caller, which has room for `capacity` entries. A vector with more of
// them gets a new array: the caller frees `destination->ownedEntries` with free(), and never passes
// the destination to IOV_Free.
void IOV_DuplicateStatic(const IOVector* vector, uint32_t capacity, struct iovec* storage,
                         IOVector* destination);

// Takes the first sectors off the vector: returns them as a new vector, for IOV_Free, and moves the
// given one past them, whose array of entries is changed in place. `numSectors` is at most that of
// the vector.
IOVector* IOV_Split(IOVector* vector, uint64_t numSectors, uint32_t sectorSize);

void IOV_Free(IOVector* vector);

// Writes zeros over the first `numBytes` bytes. Entries that hold less end the process.
void IOV_Zero(IOVector* vector);
// Whether the entries hold nothing but zeros; TRUE without any data.
bool IOV_IsZero(const IOVector* vector);
// Logs the vector, which may be NULL.
void IOV_Log(const IOVector* vector);

// Copies what both vectors cover from the buffers of the first to those of the second. The number
// of bytes copied; 0, with a log line, when the two have no sector in common. A sector has
// 2^sectorShift bytes.
int64_t IOV_WriteIovToIov(const IOVector* source, IOVector* destination, uint32_t sectorShift);

// Copies between entries and a flat buffer, as much as both have room for.
void IOV_WriteIovToBuf(const struct iovec* entries, int32_t count, void* buffer, size_t size);
void IOV_WriteBufToIov(const void* buffer, size_t size, const struct iovec* entries, int32_t count);

// The same from or to the byte `offset` of the entries on. The number of bytes copied; 0, with a
// log line, when the entries end before the offset.
size_t IOV_WriteIovToBufPlus(const struct iovec* entries, int32_t count, void* buffer, size_t size,
                             size_t offset);
size_t IOV_WriteBufToIovPlus(const void* buffer, size_t size, const struct iovec* entries,
                             int32_t count, size_t offset);
}
