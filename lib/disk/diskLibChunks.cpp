// Which parts of a disk hold data.
#include <algorithm>
#include <memory>
#include <set>

#include "base/bitVector.h"
#include "disk/changeTrackingInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/ioFiltersInt.h"
#include "object/objLib.h"

namespace {

constexpr uint32_t skipNativeParent = 0x1;
constexpr uint32_t skipFilters = 0x2;
constexpr uint64_t flatChunk = 8;
constexpr uint32_t thinGrain = 128;

DiskLibError GetChainInfo(const char* operation, DiskLibHandle handle, OwnedChainInfo* info) {
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB_MISC   : %s: Invalid handle.\n", operation);
        return DISKLIB_INVAL;
    }
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
    info->reset(record);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to get disk info: %s\n", operation,
            DiskLib_Err2String(error));
    }
    return error;
}

bool IsPowerOfTwo(uint64_t value) {
    return value != 0 && (value & (value - 1)) == 0;
}

// The range's last link; a count of 0 means to the base.
DiskLibError LastLink(const ChainInfo* info, uint32_t first, uint32_t count, uint32_t* last) {
    const auto links = static_cast<uint32_t>(info->links.size());
    if (first >= links || count > links - first) {
        Log("DISKLIB-LIB_MISC   : Link number out of range.\n");
        return DISKLIB_INVAL;
    }
    *last = count != 0 ? first + count - 1 : links - 1;
    return DISKLIB_SUCCESS;
}

// The natural chunk of a range of links: the smallest grain of the sparse ones. 0: none is known.
uint32_t SmallestGrain(DiskLibHandle handle, const ChainInfo* info, uint32_t first, uint32_t last) {
    const DiskLinkInfo* lowest = info->links[last];
    if (lowest->createType == DISKLIB_CREATE_GARN && DiskLibIsLinkThinlyAllocated(lowest)) {
        if (last == 0) {
            return thinGrain;
        }
        last = std::max(last - 1, first);
    }
    uint32_t smallest = 0;
    for (uint32_t i = first; i <= last; i++) {
        for (const ExtentInfo* extent : info->links[i]->extents) {
            if (extent->grainSize != 0 && (smallest == 0 || extent->grainSize < smallest)) {
                smallest = extent->grainSize;
            }
        }
    }
    if (smallest != 0) {
        return smallest;
    }
    uint32_t grain = 0;
    const bool known = DiskLib_DBGetUint32(handle, "grain", &grain);
    switch (info->links[last]->createType) {
        case DISKLIB_CREATE_SE_SPARSE:
            return known ? grain : 8;
        case DISKLIB_CREATE_GARN_SPARSE:
        case DISKLIB_CREATE_BREL_SPARSE:
            return known && grain == thinGrain ? thinGrain : 1;
        default:
            return 0;
    }
}

uint32_t GrainOfRange(DiskLibHandle handle, const ChainInfo* info, uint32_t first, uint32_t last) {
    if (DiskLib_IsSparse(info->links[last]->createType)) {
        return SmallestGrain(handle, info, first, last);
    }
    return last > first ? SmallestGrain(handle, info, first, last - 1) : 0;
}

// The marked chunks in units of another size. A larger unit is marked only when everything of it
// that lies on the disk is.
OwnedBitVector Rescale(const BitVector* chunks, uint64_t chunkSize, uint64_t unit,
                       uint64_t capacity) {
    const uint64_t units = (capacity + unit - 1) / unit;
    OwnedBitVector result(BitVector_SafeAlloc(units));
    const uint64_t marked = chunks->numBits;
    if (unit < chunkSize) {
        const uint64_t factor = chunkSize / unit;
        uint64_t first = 0;
        uint64_t length = 0;
        for (uint64_t next = 0; BitVector_NextExtent64(chunks, next, true, &first, &length);
             next = first + length) {
            const uint64_t start = std::min(first * factor, units);
            BitVector_SetExtent(result.get(), start, std::min(length * factor, units - start),
                                true);
        }
        return result;
    }
    const uint64_t factor = unit / chunkSize;
    const uint64_t lastChunk = (capacity + chunkSize - 1) / chunkSize;
    for (uint64_t i = 0; i < units; i++) {
        bool whole = true;
        for (uint64_t j = i * factor; j < std::min((i + 1) * factor, lastChunk) && whole; j++) {
            whole = j < marked && BitVector_GetBit(chunks, j);
        }
        BitVector_SetBit(result.get(), i, whole);
    }
    return result;
}

DiskLibError TrackAllocation(const char* operation, DiskLibHandle handle,
                             ObjLibError (*track)(ObjHandle handle, uint64_t offset),
                             uint64_t offset) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    const ObjHandle object = ExtentGetObjHandle(handle->chain->links->extents);
    const ObjLibError error = object != 0 ? track(object, offset) : OBJLIB_UNSUPPORTED;
    if (error == OBJLIB_SUCCESS || ObjLib_GetErrorType(error) == OBJLIB_UNSUPPORTED) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_MISC   : %s failed: %s\n", operation, ObjLib_Err2String(error));
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

DiskLibError DiskLib_GetAllocatedChunks(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                        uint64_t chunkSize, uint64_t start, uint32_t flags,
                                        DiskLibProgressFunc progress, void* progressData,
                                        uint64_t* numChunks, BitVector** chunks) {
    *chunks = nullptr;
    OwnedChainInfo info;
    const DiskLibError infoError = GetChainInfo(__func__, handle, &info);
    if (!DiskLibOk(infoError)) {
        return infoError;
    }
    if (!IsPowerOfTwo(chunkSize) || start % chunkSize != 0) {
        MISC_LOG(logError, "Invalid chunk size %lu at offset %lu", chunkSize, start);
        return DISKLIB_INVAL;
    }
    const uint64_t capacity = info->links[0]->capacity;
    if (start >= capacity) {
        *numChunks = 0;
        return DISKLIB_SUCCESS;
    }
    if (numLinks == 0) {
        if (firstLink == 0 && info->links[0]->nativeParentHint != nullptr &&
            (handle->openFlags & OPEN_PARENT) != 0) {
            flags |= skipNativeParent;
        }
        numLinks = static_cast<uint32_t>(info->links.size());
    }
    const uint64_t bits = std::min((capacity - start + chunkSize - 1) / chunkSize, *numChunks);
    const uint64_t length = std::min(bits * chunkSize, capacity - start);
    OwnedBitVector result(BitVector_Alloc(bits));
    if (result == nullptr) {
        MISC_LOG(logError, "Failed to allocate bit vector of %lu bits", bits);
        return DISKLIB_INVAL;
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if ((flags & skipFilters) != 0 || handle->filtLib == nullptr ||
        !DiskLibGetChunksOfFilters(handle, firstLink, numLinks, chunkSize, start, length, flags,
                                   progress, progressData, result.get(), &error)) {
        error =
            DiskChainGetAllocatedSectorChunks(handle->chain, firstLink, numLinks, chunkSize, start,
                                              length, flags, progress, progressData, result.get());
    }
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "failed to get allocated sector bitmap: %s", DiskLib_Err2String(error));
        return error;
    }
    *numChunks = bits;
    *chunks = result.release();
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetSectorChunkSize(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                        uint64_t* chunkSize) {
    OwnedChainInfo info;
    DiskLibError error = GetChainInfo(__func__, handle, &info);
    uint32_t last = 0;
    if (DiskLibOk(error)) {
        error = LastLink(info.get(), firstLink, numLinks, &last);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkInfo* lowest = info->links[last];
    if (last == firstLink && !DiskLib_IsSparse(lowest->createType)) {
        const bool rero =
            lowest->objParams != nullptr && lowest->objParams->objType == OBJ_TYPE_RERO;
        *chunkSize = rero ? 1 : flatChunk;
    } else {
        *chunkSize = GrainOfRange(handle, info.get(), firstLink, last);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetAllocatedChunksAll(DiskLibHandle handle, uint32_t firstLink,
                                           uint32_t numLinks, uint64_t* chunkSize,
                                           BitVector** chunks) {
    uint64_t size = 0;
    DiskLibError error = DiskLib_GetSectorChunkSize(handle, firstLink, numLinks, &size);
    if (!DiskLibOk(error) || size == 0) {
        return DiskLibOk(error) ? DISKLIB_INVAL : error;
    }
    const uint64_t capacity = handle->chain->capacity;
    if (capacity / size > BitVector_MaxSize()) {
        MISC_LOG(logError,
                 "Disk capacity [%lu] is too big. Cannot return the bitmap for the full disk.",
                 capacity);
        return DISKLIB_INVAL;
    }
    uint64_t count = UINT64_MAX;
    error = DiskLib_GetAllocatedChunks(handle, firstLink, numLinks, size, 0, 0, nullptr, nullptr,
                                       &count, chunks);
    if (DiskLibOk(error)) {
        *chunkSize = size;
    }
    return error;
}

DiskLibError DiskLib_InvalidateSectorChunks(DiskLibHandle handle, uint32_t firstLink,
                                            uint32_t numLinks, DiskLibProgressFunc progress,
                                            void* progressData, uint64_t chunkSize,
                                            const BitVector* chunks) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    OwnedChainInfo info;
    DiskLibError error = GetChainInfo(__func__, handle, &info);
    if (DiskLibOk(error) && !IsPowerOfTwo(chunkSize)) {
        MISC_LOG(logError, "Chunk size not power-of-2.");
        error = DISKLIB_INVAL;
    }
    uint32_t last = 0;
    if (DiskLibOk(error)) {
        error = LastLink(info.get(), firstLink, numLinks, &last);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    if (DiskLinkIsWritable(handle->chain->links)) {
        DiskLibForgetChanges(handle);
        error =
            DiskLinkPrepareWrite(handle->chain->links, (handle->openFlags & OPEN_KEEP_CID) == 0);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    const uint32_t grain = GrainOfRange(handle, info.get(), firstLink, last);
    OwnedBitVector rescaled;
    if (grain != 0 && grain != chunkSize) {
        rescaled = Rescale(chunks, chunkSize, grain, info->links[0]->capacity);
        chunks = rescaled.get();
        chunkSize = grain;
    }
    error = DiskChainInvalidateSectorChunks(handle->chain, firstLink, last - firstLink + 1,
                                            chunkSize, progress, progressData, chunks);
    uint64_t first = 0;
    uint64_t length = 0;
    for (uint64_t next = 0; BitVector_NextExtent64(chunks, next, true, &first, &length);
         next = first + length) {
        DiskLibMarkChanged(handle, first * chunkSize, length * chunkSize);
    }
    return error;
}

DiskLibError DiskLib_GetAllocatedChunksBeginHint(DiskLibHandle handle, uint64_t startSector) {
    return TrackAllocation(
        "ObjLib_StartBlockAllocTracking", handle,
        [](ObjHandle object, uint64_t offset) {
            return ObjLib_StartBlockAllocTracking(object, offset);
        },
        startSector * DISKLIB_SECTOR_SIZE);
}

DiskLibError DiskLib_GetAllocatedChunksEndHint(DiskLibHandle handle) {
    return TrackAllocation(
        "ObjLib_EndBlockAllocTracking", handle,
        [](ObjHandle object, uint64_t) { return ObjLib_EndBlockAllocTracking(object); }, 0);
}

DiskLibError DiskLib_GetSparseDiskInfo(DiskLibHandle handle, bool* sparse, DiskLibCreateType* type,
                                       uint32_t* grain) {
    if (sparse == nullptr || type == nullptr || grain == nullptr) {
        MISC_LOG(logError, "invalid parameters.");
        return DISKLIB_INVAL;
    }
    OwnedChainInfo info;
    const DiskLibError error = GetChainInfo(__func__, handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    *sparse = false;
    *type = 0;
    *grain = 0;
    for (const DiskLinkInfo* link : info->links) {
        if (DiskLib_IsSparse(link->createType) && !link->extents.empty()) {
            *sparse = true;
            *type = link->createType;
            *grain = link->extents[0]->grainSize;
            break;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_HasSectorGrainSparseLink(DiskLibHandle handle, bool* found) {
    if (found == nullptr) {
        MISC_LOG(logError, "Output parameter required.");
        return DISKLIB_INVAL;
    }
    bool sparse = false;
    DiskLibCreateType type = 0;
    uint32_t grain = 0;
    const DiskLibError error = DiskLib_GetSparseDiskInfo(handle, &sparse, &type, &grain);
    if (DiskLibOk(error)) {
        *found = sparse && grain == 1;
    }
    return error;
}
