#include "extent/gCache.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "base/hashTable.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

struct Entry {
    uint32_t key;
    uint32_t refCount;
    void* data;
    Entry* newer;  // the newest leads to the oldest
    Entry* older;
};

const void* KeyOf(uint32_t key) {
    return reinterpret_cast<const void*>(uintptr_t{key});
}

void FreeEntry(void* value) {
    auto* entry = static_cast<Entry*>(value);
    free(entry->data);
    free(entry);
}

constexpr uint64_t largestAlignment = 4096;

// About half as many as there are entries, a power of two like every size of a hash table.
uint32_t NumBuckets(uint32_t maxEntries) {
    constexpr uint32_t minimum = 64;
    return std::max(minimum, std::bit_ceil(maxEntries / 2 + maxEntries % 2));
}

}  // namespace

struct GCache {
    uint32_t maxEntries;
    uint64_t entrySize;
    uint32_t numEvictions;
    HashTable* entries;
    Entry* oldest;
    uint32_t numEntries;
    GCacheOwner owner;
    void* spare;  // a block that was dropped last

    Entry* Find(uint32_t key) const {
        void* entry = nullptr;
        HashTable_Lookup(entries, KeyOf(key), &entry);
        return static_cast<Entry*>(entry);
    }

    Entry* Get(uint32_t key) const {
        Entry* entry = Find(key);
        VERIFY(entry != nullptr);
        return entry;
    }

    void Link(Entry* entry) {
        if (oldest == nullptr) {
            entry->newer = entry->older = entry;
            oldest = entry;
            return;
        }
        Entry* newest = oldest->older;
        entry->older = newest;
        entry->newer = oldest;
        newest->newer = entry;
        oldest->older = entry;
    }

    void Unlink(Entry* entry) {
        entry->older->newer = entry->newer;
        entry->newer->older = entry->older;
        if (entry == oldest) {
            oldest = entry->newer == entry ? nullptr : entry->newer;
        }
    }

    void Touch(Entry* entry) {
        if (entry == oldest) {
            oldest = entry->newer;  // it stands between the newest and the oldest already
        } else if (entry != oldest->older) {
            Unlink(entry);
            Link(entry);
        }
    }

    void Drop(Entry* entry) {
        if (owner.dropping != nullptr) {
            owner.dropping(owner.data, entry->key);
        }
        Unlink(entry);
        numEntries--;
        if (spare == nullptr) {
            std::swap(spare, entry->data);
        }
        HashTable_Delete(entries, KeyOf(entry->key));
    }

    void Trim() {
        uint32_t chances = numEntries;  // for blocks that were used past the cache
        while (numEntries > maxEntries) {
            Log_Level(logEverything,
                      "DISKLIB-GCACHE : GCache 0x%p: lruLen is %u, which is > maxCacheEntries %u. "
                      "Attempting to evict head.\n",
                      this, numEntries, maxEntries);
            if (oldest->refCount > 0) {
                Log_Level(logEverything,
                          "DISKLIB-GCACHE : GCache 0x%p: NOT evicting cache entry 0x%p (0x%p), key "
                          "%u, because refCount is still positive (%u).\n",
                          this, oldest, oldest->data, oldest->key, oldest->refCount);
                return;
            }
            if (chances > 0 && owner.wasUsed != nullptr && owner.wasUsed(owner.data, oldest->key)) {
                chances--;
                Touch(oldest);
                continue;
            }
            Log_Level(logEverything,
                      "DISKLIB-GCACHE : GCache 0x%p: Evicting unreffed cache entry 0x%p (0x%p), "
                      "key %u.\n",
                      this, oldest, oldest->data, oldest->key);
            Drop(oldest);
            numEvictions++;
        }
    }
};

GCache* GCache_Init(const GCacheConfig* config) {
    auto* cache = static_cast<GCache*>(UtilSafeCalloc0(1, sizeof(GCache)));
    cache->maxEntries = config->maxEntries;
    cache->entrySize = config->entrySize;
    cache->entries = HashTable_Alloc(NumBuckets(config->maxEntries), HASH_INT_KEY, FreeEntry);
    Log_Level(logDetail, "DISKLIB-GCACHE : GCache 0x%p: Init.\n", cache);
    return cache;
}

void GCache_Exit(GCache* cache) {
    Log_Level(logDetail, "DISKLIB-GCACHE : GCache 0x%p: Exit. Number of evictions was %u\n", cache,
              cache->numEvictions);
    HashTable_Free(cache->entries);
    free(cache->spare);
    free(cache);
}

void GCache_SetOwner(GCache* cache, const GCacheOwner* owner) {
    cache->owner = *owner;
}

void* GCache_AddEntry(GCache* cache, uint32_t key) {
    auto* entry = static_cast<Entry*>(UtilSafeCalloc0(1, sizeof(Entry)));
    entry->key = key;
    entry->refCount = 1;
    std::swap(entry->data, cache->spare);
    if (entry->data == nullptr) {
        const uint64_t alignment =
            std::min(std::bit_ceil(std::max(cache->entrySize, sizeof(void*))), largestAlignment);
        VERIFY(posix_memalign(&entry->data, alignment, cache->entrySize) == 0);
    }
    memset(entry->data, 0, cache->entrySize);
    VERIFY(HashTable_Insert(cache->entries, KeyOf(key), entry));
    cache->Link(entry);
    cache->numEntries++;
    Log_Level(logEverything,
              "DISKLIB-GCACHE : GCache 0x%p: Added entry 0x%p (0x%p), key %u, LRU list size is now "
              "at %u.\n",
              cache, entry, entry->data, key, cache->numEntries);
    cache->Trim();
    return entry->data;
}

void GCache_RemoveEntry(GCache* cache, uint32_t key) {
    if (Entry* entry = cache->Find(key)) {
        cache->Drop(entry);
    }
}

void* GCache_FindEntry(GCache* cache, uint32_t key) {
    Entry* entry = cache->Find(key);
    if (entry == nullptr) {
        return nullptr;
    }
    cache->Touch(entry);
    return entry->data;
}

void* GCache_GetPtrToEntry(GCache* cache, uint32_t key) {
    Entry* entry = cache->Get(key);
    cache->Touch(entry);
    Log_Level(logEverything,
              "DISKLIB-GCACHE : GCache 0x%p: Retrieved entry 0x%p (0x%p), using key %u. Moved it "
              "to the tail of the LRU list.\n",
              cache, entry, entry->data, key);
    return entry->data;
}

bool GCache_IsEntryCached(const GCache* cache, uint32_t key) {
    return cache->Find(key) != nullptr;
}

uint32_t GCache_Ref(GCache* cache, uint32_t key) {
    Entry* entry = cache->Get(key);
    entry->refCount++;
    Log_Level(logEverything,
              "DISKLIB-GCACHE : GCache 0x%p: Reffed entry 0x%p (0x%p), using key %u. New refcount "
              "is %u.\n",
              cache, entry, entry->data, key, entry->refCount);
    return entry->refCount;
}

void GCache_Unref(GCache* cache, uint32_t key) {
    Entry* entry = cache->Get(key);
    VERIFY(entry->refCount > 0);
    entry->refCount--;
    Log_Level(
        logEverything,
        "DISKLIB-GCACHE : GCache 0x%p: Unreffed entry 0x%p (0x%p), using key %u. New refcount "
        "is %u.\n",
        cache, entry, entry->data, key, entry->refCount);
    if (entry->refCount == 0) {
        cache->Trim();
    }
}

bool GCache_IsReffed(const GCache* cache, uint32_t key) {
    return cache->Get(key)->refCount != 0;
}
