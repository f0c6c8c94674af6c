// The grain directory of an open sparse extent, which is held in memory as a whole. The extent's
// lock is held around every call but the first two.
#pragma once

#include <cstdint>

#include "disk/diskLibError.h"

struct SparseExtent;

struct GDCache {
    uint32_t numEntries;
    uint32_t* entries;
};

// Reads the directory that the extent's layout describes and checks where its entries point.
DiskLibError GDCacheInit(SparseExtent* extent, GDCache** cache);
void GDCacheExit(GDCache* cache);

// Indexes stay below the number of entries.
inline uint32_t GDCacheGetGDE(const GDCache* cache, uint32_t index) {
    return cache->entries[index];
}
inline void GDCacheSetGDE(GDCache* cache, uint32_t index, uint32_t value) {
    cache->entries[index] = value;
}
inline bool GDCacheGTExists(const GDCache* cache, uint32_t index) {
    return cache->entries[index] != 0;
}
// Where the second copy of a table lies.
uint64_t GDCacheGetRGDE(const SparseExtent* extent, uint32_t index);
