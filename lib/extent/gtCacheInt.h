// Grain tables in memory: a bounded cache of the tables of one extent, with the callers that wait
// for one to be read.
//
// A table that is cached is valid once its contents are there; until then it is being read. The
// owner's lock is held around every call; GTCacheLook alone does without.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "base/threadSlots.h"
#include "disk/diskLibError.h"

struct BitVector;
struct GCache;

// What threads are doing in the extent: calls that have come in, and looks at tables. A slot counts
// both in one number, so that coming in takes no longer with a look than without.
struct GTCacheVisitors {
    static constexpr uint64_t calls = 1;
    static constexpr uint64_t looks = uint64_t{1} << 32;

    std::atomic<uint64_t> counts;
};

// Called without the lock, with the error when the table could not be read.
typedef void (*GTCacheNotifyFn)(void* clientData, uint32_t gdIndex, DiskLibError error);

struct GTCache {
    struct Request {
        uint32_t gdIndex;
        GTCacheNotifyFn callback;
        void* clientData;
    };

    GCache* tables;
    uint64_t numTables;
    BitVector* valid;
    std::vector<Request> requests;  // the oldest first

    // For those who look at tables without the owner's lock. A table is taken away from them before
    // it changes its place or loses its contents: when it isn't here any more, and each slot has
    // been without looks after that, nobody sees it.
    struct Published {
        std::atomic<uint32_t*> table;  // NULL unless it is cached and valid
        std::atomic<bool> wasUsed;
    };
    std::unique_ptr<Published[]> published;
    ThreadSlots<GTCacheVisitors>* visitors;  // the owner's
};

// A valid table, for a thread that counts as looking; NULL when it isn't at hand. Its entries may
// change meanwhile.
uint32_t* GTCacheLook(GTCache* cache, uint32_t gdIndex);
inline uint32_t GTCacheEntry(uint32_t* table, uint32_t gtIndex) {
    return std::atomic_ref(table[gtIndex]).load(std::memory_order_relaxed);
}

// How many there are room for follows from the library's options and from the size of the disk.
DiskLibError GTCacheInit(uint64_t numTables, uint32_t tableBytes,
                         ThreadSlots<GTCacheVisitors>* visitors, GTCache** cache);
void GTCacheExit(GTCache* cache);  // calls nobody

// Room for a table that isn't cached: zeros, pinned once and not valid.
uint32_t* GTCacheAllocateSlot(GTCache* cache, uint32_t gdIndex);
void GTCacheRemoveSlot(GTCache* cache, uint32_t gdIndex);
bool GTCacheGTIsCached(const GTCache* cache, uint32_t gdIndex);
uint32_t* GTCacheGetPtrToGT(GTCache* cache, uint32_t gdIndex);  // of a cached table
// The table when it is cached and valid, else NULL.
uint32_t* GTCacheFindGT(GTCache* cache, uint32_t gdIndex);
void GTCacheGTPin(GTCache* cache, uint32_t gdIndex);
void GTCacheGTUnpin(GTCache* cache, uint32_t gdIndex);

bool GTCacheIsValid(const GTCache* cache, uint32_t gdIndex);
void GTCacheSetValid(GTCache* cache, uint32_t gdIndex);
void GTCacheSetInvalid(GTCache* cache, uint32_t gdIndex);
void GTCacheSetGTE(GTCache* cache, uint32_t gdIndex, uint32_t gtIndex, uint32_t value);

void GTCacheNotifyRequest(GTCache* cache, uint32_t gdIndex, GTCacheNotifyFn callback,
                          void* clientData);
// Ends the reading of a table, which its reader has pinned: makes it valid, or after an error drops
// it, and calls those who wait for it in the order in which they asked. `lock` is held before and
// after.
void GTCacheLoaded(GTCache* cache, uint32_t gdIndex, DiskLibError error,
                   std::unique_lock<std::mutex>& lock);
