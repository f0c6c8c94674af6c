/*
 * Loads a grain directory into an aligned buffer and accepts it only if each entry could be the
 * start of a table. GDCacheInit checks entry by entry and sets the caller's pointer on success
 * alone; otherwise it releases everything through GDCacheExit. The accepted directory then serves
 * to find the second copies of tables.
 */
#include <stdlib.h>
#include <string.h>

#include "base/verify.h"
#include "extent/sparseInt.h"

namespace {

// A table may lie anywhere but in what the file needs to find it: a write to it must not hit the
// header, the descriptor or a directory.
bool IsTablePlaceValid(const SparseExtent* extent, uint64_t sector) {
    const SparseLayout& layout = extent->layout;
    const uint64_t end = sector + layout.gtSectors;
    // Subtracts instead of adding start and count, whose sum could overflow. With tables of 4
    // sectors and a directory of 1 sector at 21, a table at 17 or at 22 is apart, one at 18 is
    // not.
    const auto Apart = [=](uint64_t start, uint64_t count) {
        return end <= start || (sector >= start && sector - start >= count);
    };
    if (end > extent->endOfFile || !Apart(layout.gdOffset, layout.gdSectors)) {
        return false;
    }
    if (extent->header == nullptr) {
        return sector >= SparseUtil_LegacyHdrNumSectors();
    }
    return sector >= SparseUtil_HdrNumSectors() &&
           (layout.rgdOffset == 0 || Apart(layout.rgdOffset, layout.gdSectors)) &&
           Apart(extent->header->descriptorOffset, extent->header->descriptorSize);
}

}  // namespace

DiskLibError GDCacheInit(SparseExtent* extent, GDCache** cache) {
    const size_t bytes = size_t{extent->layout.gdSectors} * DISKLIB_SECTOR_SIZE;
    void* entries = nullptr;
    VERIFY(posix_memalign(&entries, 4096, bytes) == 0);
    auto* directory = new GDCache{extent->layout.numGDEs, static_cast<uint32_t*>(entries)};
    const bool mayLackTables = extent->legacy != nullptr || extent->HasFlag(SPARSE_FLAG_MARKERS);
    DiskLibError error = SparseUtil_RWGD(extent, false, false, directory->entries);
    for (uint32_t i = 0; DiskLibOk(error) && i < directory->numEntries; i++) {
        const uint32_t sector = GDCacheGetGDE(directory, i);
        // Zero stands for no table, which only legacy extents and those with markers may have.
        const bool valid = sector == 0 ? mayLackTables : IsTablePlaceValid(extent, sector);
        if (!valid) {
            Log("DISKLIB-SPARSE: \"%s\" : GDE #%u points to sector %u, where no table can be.\n",
                extent->path.c_str(), i, sector);
            error = DISKLIB_NEEDSREPAIR;
        }
    }
    if (!DiskLibOk(error)) {
        GDCacheExit(directory);
        return error;
    }
    *cache = directory;
    return DISKLIB_SUCCESS;
}

void GDCacheExit(GDCache* cache) {
    free(cache->entries);
    delete cache;
}

// A copy lies as far from its directory as the table from the first one: with directories at 21
// and 1021, the table at 30 has its copy at 1030. The entry must not be zero.
uint64_t GDCacheGetRGDE(const SparseExtent* extent, uint32_t index) {
    return GDCacheGetGDE(extent->gd, index) - extent->layout.gdOffset + extent->layout.rgdOffset;
}
