// The metadata cache in memory.
#include <atomic>

#include "base/hashTable.h"
#include "base/util.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibMetaCache.h"
#include "thread/mxUser.h"

namespace {

std::atomic<MXUserRWLock*> lockStorage;
// Under the lock.
HashTable* table;  // of holders, by volume
bool enabled;
// Counted by several readers at once.
std::atomic<uint64_t> hits;
std::atomic<uint64_t> misses;

class Locked {
public:
    explicit Locked(void (*acquire)(MXUserRWLock*))
        : mLock(MXUser_CreateSingletonRWLockInt(&lockStorage, "ploxLibMetaCacheLock", RANK_LEAF)) {
        acquire(mLock);
    }
    ~Locked() {
        MXUser_ReleaseRWLock(mLock);
    }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    MXUserRWLock* mLock;
};

void PloxLibMetaCacheFreeMemCache(void* value) {
    auto* holder = static_cast<PloxLibMetaCacheHolder*>(value);
    DDBDestroy(holder->metadata);
    free(holder);
}

// Under the lock. The cache's own set, or NULL.
DDB* Find(const char* ploxId) {
    void* value;
    return enabled && HashTable_Lookup(table, ploxId, &value)
               ? static_cast<PloxLibMetaCacheHolder*>(value)->metadata
               : nullptr;
}

}  // namespace

void PloxLibMetaCache_InitMemCache(void) {
    const Locked locked(MXUser_AcquireForWrite);
    if (table == nullptr) {
        table =
            HashTable_Alloc(256, HASH_STRING_KEY | HASH_FLAG_COPYKEY, PloxLibMetaCacheFreeMemCache);
    }
}

bool PloxLibMetaCache_BuildMemCache(const char* const* ploxIds, PloxLibMetaCacheHolder** holders,
                                    uint32_t count) {
    PloxLibMetaCache_InitMemCache();
    const Locked locked(MXUser_AcquireForWrite);
    if (!enabled) {
        PLOX_LOG_AT(12, "Enabling memcache %d\n", enabled);
        for (uint32_t i = 0; ploxIds != nullptr && holders != nullptr && i < count; i++) {
            HashTable_ReplaceOrInsert(table, ploxIds[i], holders[i]);
        }
        enabled = true;
        hits = 0;
        misses = 0;
    }
    return true;
}

bool PloxLibMetaCache_TearDownMemCache(void) {
    const Locked locked(MXUser_AcquireForWrite);
    if (enabled) {
        enabled = false;
        HashTable_Clear(table);
        PLOX_LOG_AT(10, "%s: In Mem Cache Stats: hits: %lu, misses: %lu \n", __func__, hits.load(),
                    misses.load());
    }
    return true;
}

bool PloxLibMetaCache_MemInsertDDB(const char* ploxId, const DDB* metadata) {
    const Locked locked(MXUser_AcquireForWrite);
    if (!enabled) {
        return false;
    }
    if (DDB* present = Find(ploxId)) {
        PloxLibMetaCache_CopyDDB(metadata, present);
        return true;
    }
    auto* holder =
        static_cast<PloxLibMetaCacheHolder*>(UtilSafeMalloc0(sizeof(PloxLibMetaCacheHolder)));
    holder->metadata = PloxLibMetaCache_DuplicatedDDB(metadata);
    HashTable_ReplaceOrInsert(table, ploxId, holder);
    return false;
}

bool PloxLibMetaCache_MemGetDDB(const char* ploxId, DDB** metadata) {
    const Locked locked(MXUser_AcquireForRead);
    if (!enabled) {
        return false;
    }
    const DDB* present = Find(ploxId);
    (present == nullptr ? misses : hits)++;
    if (present != nullptr) {
        *metadata = PloxLibMetaCache_DuplicatedDDB(present);
    }
    return present != nullptr;
}

bool PloxLibMetaCache_MemIsCached(const char* ploxId) {
    const Locked locked(MXUser_AcquireForRead);
    return Find(ploxId) != nullptr;
}

void PloxLibMetaCache_PurgeCache(const char* ploxId) {
    const Locked locked(MXUser_AcquireForWrite);
    if (enabled) {
        HashTable_Delete(table, ploxId);
    }
}
