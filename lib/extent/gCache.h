// A cache of blocks of one size, found by number. Blocks that are in use are pinned; beyond its
// limit the cache drops the one that was used longest ago, unless that one is pinned.
//
// Callers serialise their calls. Blocks start at multiples of their size, or of 4096.
#pragma once

#include <cstdint>

struct GCache;

struct GCacheConfig {
    uint32_t maxEntries;
    uint64_t entrySize;  // in bytes
};

// What the cache tells its owner.
struct GCacheOwner {
    // Before a block is used for something else or freed.
    void (*dropping)(void* data, uint32_t key);
    // Whether a block was used, past the cache, since the last such question.
    bool (*wasUsed)(void* data, uint32_t key);
    void* data;
};

extern "C" {

GCache* GCache_Init(const GCacheConfig* config);
void GCache_Exit(GCache* cache);  // frees every block
void GCache_SetOwner(GCache* cache, const GCacheOwner* owner);

// A new block of zeros, pinned once. The key must not be in the cache.
void* GCache_AddEntry(GCache* cache, uint32_t key);
// Drops a block, pinned or not; without effect for an unknown key.
void GCache_RemoveEntry(GCache* cache, uint32_t key);
// The block counts as just used. The key must be in the cache, or for the second form NULL results.
void* GCache_GetPtrToEntry(GCache* cache, uint32_t key);
void* GCache_FindEntry(GCache* cache, uint32_t key);
bool GCache_IsEntryCached(const GCache* cache, uint32_t key);

// Pins count; Ref returns the new count.
uint32_t GCache_Ref(GCache* cache, uint32_t key);
void GCache_Unref(GCache* cache, uint32_t key);
bool GCache_IsReffed(const GCache* cache, uint32_t key);
}
