// Grain tables in memory: a bounded cache of the tables of one extent, with the callers that wait
// for one to be read.
//
// A table that is cached is valid once its contents are there; until then it is being read. The
// owner's lock is held around every call.
#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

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
};

// How many there are room for follows from the library's options.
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
