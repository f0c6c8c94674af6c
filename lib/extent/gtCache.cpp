#include <algorithm>

#include "base/bitVector.h"
#include "disk/diskLibTypes.h"
#include "extent/gCache.h"
#include "extent/gtCacheInt.h"

DiskLibError GTCacheInit(uint64_t numTables, uint32_t tableBytes, GTCache** cache) {
    constexpr uint32_t minimum = 4;
    const uint64_t cacheBytes = uint64_t{diskLibMiscOptions.gtCacheSizeKB} * 1024;
    const GCacheConfig config = {
        .maxEntries = std::max(minimum, static_cast<uint32_t>(cacheBytes / tableBytes)),
        .entrySize = tableBytes,
    };
    *cache = new GTCache{
        .tables = GCache_Init(&config),
        .numTables = numTables,
        .valid = BitVector_SafeAlloc(numTables),
        .requests = {},
    };
    return DISKLIB_SUCCESS;
}

void GTCacheExit(GTCache* cache) {
    GCache_Exit(cache->tables);
    BitVector_Free(cache->valid);
    delete cache;
}

uint32_t* GTCacheAllocateSlot(GTCache* cache, uint32_t gdIndex) {
    GTCacheSetInvalid(cache, gdIndex);  // the bit outlives an eviction
    return static_cast<uint32_t*>(GCache_AddEntry(cache->tables, gdIndex));
}

void GTCacheRemoveSlot(GTCache* cache, uint32_t gdIndex) {
    GCache_RemoveEntry(cache->tables, gdIndex);
}

bool GTCacheGTIsCached(const GTCache* cache, uint32_t gdIndex) {
    return GCache_IsEntryCached(cache->tables, gdIndex);
}

uint32_t* GTCacheGetPtrToGT(GTCache* cache, uint32_t gdIndex) {
    return static_cast<uint32_t*>(GCache_GetPtrToEntry(cache->tables, gdIndex));
}

uint32_t* GTCacheFindGT(GTCache* cache, uint32_t gdIndex) {
    return GTCacheIsValid(cache, gdIndex)
               ? static_cast<uint32_t*>(GCache_FindEntry(cache->tables, gdIndex))
               : nullptr;
}

void GTCacheGTPin(GTCache* cache, uint32_t gdIndex) {
    GCache_Ref(cache->tables, gdIndex);
}

void GTCacheGTUnpin(GTCache* cache, uint32_t gdIndex) {
    GCache_Unref(cache->tables, gdIndex);
}

bool GTCacheIsValid(const GTCache* cache, uint32_t gdIndex) {
    return BitVector_GetBit(cache->valid, gdIndex);
}

void GTCacheSetValid(GTCache* cache, uint32_t gdIndex) {
    BitVector_SetBit(cache->valid, gdIndex, true);
}

void GTCacheSetInvalid(GTCache* cache, uint32_t gdIndex) {
    BitVector_SetBit(cache->valid, gdIndex, false);
}

void GTCacheSetGTE(GTCache* cache, uint32_t gdIndex, uint32_t gtIndex, uint32_t value) {
    GTCacheGetPtrToGT(cache, gdIndex)[gtIndex] = value;
}

void GTCacheNotifyRequest(GTCache* cache, uint32_t gdIndex, GTCacheNotifyFn callback,
                          void* clientData) {
    cache->requests.push_back({gdIndex, callback, clientData});
}

void GTCacheLoaded(GTCache* cache, uint32_t gdIndex, DiskLibError error,
                   std::unique_lock<std::mutex>& lock) {
    // Nobody can begin to wait for a table that is valid or gone.
    if (DiskLibOk(error)) {
        GTCacheSetValid(cache, gdIndex);
    } else {
        GTCacheRemoveSlot(cache, gdIndex);
    }
    std::vector<GTCache::Request> ready;
    std::erase_if(cache->requests, [&](const GTCache::Request& request) {
        if (request.gdIndex != gdIndex) {
            return false;
        }
        ready.push_back(request);
        return true;
    });
    lock.unlock();
    for (const GTCache::Request& request : ready) {
        request.callback(request.clientData, gdIndex, error);
    }
    lock.lock();
    if (DiskLibOk(error)) {
        GTCacheGTUnpin(cache, gdIndex);
    }
}
