/*
 * Keeps grain tables in a bounded cache and lets threads read valid ones without the owner's lock.
 * A reader gets a slot with GTCacheAllocateSlot, fills it and ends with GTCacheLoaded, which
 * publishes the table's pointer for GTCacheLook and calls those who wait. Before a table is
 * evicted or made invalid, the pointer is withdrawn and all looks under way are waited for.
 */
#include <algorithm>
#include <thread>

#include "base/bitVector.h"
#include "disk/diskLibTypes.h"
#include "extent/gCache.h"
#include "extent/gtCacheInt.h"

namespace {

// Takes the pointer away first and then waits until each slot has been seen without looks. A look
// that was counted before it loaded the pointer is thus either waited for or finds NULL. A slot
// with two looks and three calls holds 2 * 2^32 + 3 and keeps this waiting; three calls alone do
// not. The calling thread must not count as looking itself, or this never ends.
void Withdraw(GTCache* cache, uint32_t gdIndex) {
    if (cache->published[gdIndex].table.exchange(nullptr) != nullptr) {
        for (const GTCacheVisitors& slot : *cache->visitors) {
            while (slot.counts >= GTCacheVisitors::looks) {
                std::this_thread::yield();
            }
        }
    }
}

// The option is for disks of up to so many tables, 16 GiB as a rule; larger ones get more.
uint32_t MaxEntries(uint64_t numTables, uint32_t tableBytes) {
    constexpr uint64_t minimum = 4;
    constexpr uint64_t usualTables = 512;
    constexpr uint64_t largestFactor = 16;
    const uint64_t usual = uint64_t{diskLibMiscOptions.gtCacheSizeKB} * 1024 / tableBytes;
    // The factor is the number of tables divided by 512, kept within 1 to 16. With an option of
    // 1024 KB and tables of 2048 bytes, the usual count is 512; a disk of 4096 tables gets 8 times
    // that, 4096 entries. At least 4 are kept even if the option is 0.
    const uint64_t factor = std::clamp<uint64_t>(numTables / usualTables, 1, largestFactor);
    return static_cast<uint32_t>(std::max(minimum, usual * factor));
}

}  // namespace

[[gnu::hot]] uint32_t* GTCacheLook(GTCache* cache, uint32_t gdIndex) {
    GTCache::Published& published = cache->published[gdIndex];
    // Stores only when the flag is clear, so that frequent looks at one table don't keep writing
    // to memory that the threads share.
    if (!published.wasUsed.load(std::memory_order_relaxed)) {
        published.wasUsed.store(true, std::memory_order_relaxed);
    }
    return published.table;
}

DiskLibError GTCacheInit(uint64_t numTables, uint32_t tableBytes,
                         ThreadSlots<GTCacheVisitors>* visitors, GTCache** cache) {
    const GCacheConfig config = {
        .maxEntries = MaxEntries(numTables, tableBytes),
        .entrySize = tableBytes,
    };
    *cache = new GTCache{
        .tables = GCache_Init(&config),
        .numTables = numTables,
        .valid = BitVector_SafeAlloc(numTables),
        .requests = {},
        .published = std::make_unique<GTCache::Published[]>(numTables),
        .visitors = visitors,
    };
    const GCacheOwner owner = {
        .dropping = [](void* data,
                       uint32_t gdIndex) { Withdraw(static_cast<GTCache*>(data), gdIndex); },
        .wasUsed =
            [](void* data, uint32_t gdIndex) {
                // Reading also clears the flag, so the next answer covers only looks made since
                // this one.
                return static_cast<GTCache*>(data)->published[gdIndex].wasUsed.exchange(false);
            },
        .data = *cache,
    };
    GCache_SetOwner((*cache)->tables, &owner);
    return DISKLIB_SUCCESS;
}

void GTCacheExit(GTCache* cache) {
    // The callbacks given to the tables point at the cache, so it has to outlive them.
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

// Neither check is enough alone: a table still being read is cached but not valid, and an evicted
// one can still have its valid bit.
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

// The table must be cached and filled by now. The release store makes its contents visible to
// whoever sees the pointer.
void GTCacheSetValid(GTCache* cache, uint32_t gdIndex) {
    BitVector_SetBit(cache->valid, gdIndex, true);
    cache->published[gdIndex].table.store(GTCacheGetPtrToGT(cache, gdIndex),
                                          std::memory_order_release);
}

void GTCacheSetInvalid(GTCache* cache, uint32_t gdIndex) {
    BitVector_SetBit(cache->valid, gdIndex, false);
    Withdraw(cache, gdIndex);
}

// Atomic because GTCacheEntry may read the same entry without the lock; a published table can be
// changed this way without withdrawing it.
void GTCacheSetGTE(GTCache* cache, uint32_t gdIndex, uint32_t gtIndex, uint32_t value) {
    std::atomic_ref(GTCacheGetPtrToGT(cache, gdIndex)[gtIndex])
        .store(value, std::memory_order_relaxed);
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
    // The requests are taken out while the lock is held, since others may change the list during
    // the callbacks.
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
    // The reader's pin lasts until the callbacks have returned. After an error the slot is already
    // gone, and there is nothing to unpin.
    if (DiskLibOk(error)) {
        GTCacheGTUnpin(cache, gdIndex);
    }
}
