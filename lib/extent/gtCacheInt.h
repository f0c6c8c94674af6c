// Grain tables in memory: a bounded cache of the tables of one extent, with the callers that wait
// for one to be read.
//
// A table that is cached is valid once its contents are there; until then it is being read. The
// owner's lock is held around every call; GTCacheReader alone does without.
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

    // For readers without the owner's lock. A table is taken away from them before it changes its
    // place or loses its contents: once it isn't here any more, and each slot was free after that,
    // nobody looks at it.
    struct Published {
        std::atomic<uint32_t*> table;  // NULL unless it is cached and valid
        std::atomic<bool> wasUsed;
    };
    struct ReaderSlot {
        std::atomic<bool> taken;

        void Take() {
            while (taken.exchange(true, std::memory_order_acquire)) {
            }
        }
        void Leave() {
            taken.store(false, std::memory_order_release);
        }
    };
    std::unique_ptr<Published[]> published;
    ThreadSlots<ReaderSlot> readers;
};

// A look at a valid table, for a moment: its entries may change meanwhile, but stay what they are.
class GTCacheReader {
public:
    GTCacheReader(GTCache* cache, uint32_t gdIndex);
    ~GTCacheReader();
    GTCacheReader(const GTCacheReader&) = delete;
    GTCacheReader& operator=(const GTCacheReader&) = delete;

    uint32_t* table() const {  // NULL: it isn't at hand
        return mTable;
    }

private:
    GTCache::ReaderSlot& mSlot;
    uint32_t* mTable;
};

inline uint32_t GTCacheEntry(uint32_t* table, uint32_t gtIndex) {
    return std::atomic_ref(table[gtIndex]).load(std::memory_order_relaxed);
}

// How many there are room for follows from the library's options and from the size of the disk.
DiskLibError GTCacheInit(uint64_t numTables, uint32_t tableBytes, GTCache** cache);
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
