// Read-write locks.
#include <stdlib.h>

#include "base/hashTable.h"
#include "base/util.h"
#include "io/mxUserInt.h"
#include "platform/log.h"

namespace {

// holdsNothing must stay 0: Mine() makes the record of a new thread with calloc and relies on that
// to mean that it holds nothing.
enum Holds : uint32_t { holdsNothing = 0, holdsRead = 1, holdsWrite = 2 };

}  // namespace

// The native lock does the excluding; the table records what each thread holds, which the native
// lock cannot tell. The destructor frees only the table, so MXUser_DestroyRWLock destroys the
// native lock first.
struct MXUserRWLock : MXUserLockHeader {
    MXUserRWLock(const char* givenName, const void* creator, MX_Rank lockRank);
    ~MXUserRWLock() {
        HashTable_FreeUnsafe(holders);
    }

    // What the calling thread holds. Its place in the table stays for its next visit.
    uint32_t& Mine() {
        const void* thread = reinterpret_cast<const void*>(pthread_self());
        void* holder;
        if (!HashTable_Lookup(holders, thread, &holder)) {
            auto* fresh = static_cast<uint32_t*>(UtilSafeCalloc0(1, sizeof(uint32_t)));
            // The table decides which record counts. If it returns another one, the fresh one is
            // surplus and freed here; otherwise it belongs to the table.
            holder = HashTable_LookupOrInsert(holders, thread, fresh);
            if (holder != fresh) {
                free(fresh);
            }
        }
        return *static_cast<uint32_t*>(holder);
    }

    pthread_rwlock_t native;
    // Counts readers and the writer alike: three readers make 3, a writer makes 1. Atomic, because
    // several readers can come and go at once.
    std::atomic<uint32_t> holderCount = 0;
    // Threads look themselves up before they have the native lock, so the table itself must bear
    // simultaneous use.
    HashTable* holders = HashTable_Alloc(256, HASH_INT_KEY | HASH_FLAG_ATOMIC, free);
};

namespace {

void DumpRWLock(const MXUserLockHeader* header) {
    const auto* lock = static_cast<const MXUserRWLock*>(header);
    lock->DumpCommon("MXUserDumpRWLock", "Read-write lock");
    Warning("\taddress of native lock 0x%p\n", static_cast<const void*>(&lock->native));
    Warning("\tholderCount %d\n", lock->holderCount.load());
}

// The thread's record is checked before the native lock is touched, since a reader that asks to
// write would wait for itself; it ends the process with "AcquireForWrite after AcquireForRead"
// instead.
void Acquire(MXUserRWLock* lock, Holds wanted) {
    auto name = [](uint32_t holds) { return holds == holdsRead ? "Read" : "Write"; };
    uint32_t& mine = lock->Mine();
    if (mine != holdsNothing) {
        MXUserDumpAndPanic(lock, "%s: AcquireFor%s after AcquireFor%s\n", "MXUserAcquisition",
                           name(wanted), name(mine));
    }
    const int error = wanted == holdsRead ? pthread_rwlock_rdlock(&lock->native)
                                          : pthread_rwlock_wrlock(&lock->native);
    if (error != 0) {
        MXUserDumpAndPanic(lock, "%s: Error %d\n", "MXUserAcquisition", error);
    }
    lock->holderCount++;
    mine = wanted;
}

}  // namespace

MXUserRWLock::MXUserRWLock(const char* givenName, const void* creator, MX_Rank lockRank)
    : MXUserLockHeader(givenName, "RW", creator, MXUserKind::readWrite, lockRank, DumpRWLock) {
    if (pthread_rwlock_init(&native, nullptr) != 0) {
        Panic("%s: native lock initialization routine failed\n", "MXUser_CreateRWLock");
    }
}

MXUserRWLock* MXUser_CreateRWLock(const char* name, MX_Rank rank) {
    auto* lock = new MXUserRWLock(name, __builtin_return_address(0), rank);
    MXUserAddToList(lock);
    return lock;
}

void MXUser_DestroyRWLock(MXUserRWLock* lock) {
    if (lock == nullptr) {
        return;
    }
    if (lock->holderCount != 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy on an acquired read-write lock\n",
                           "MXUser_DestroyRWLock");
    }
    if (const int error = pthread_rwlock_destroy(&lock->native)) {
        MXUserDumpAndPanic(lock, "%s: Internal error (%d)\n", "MXUser_DestroyRWLock", error);
    }
    // The links of the list run through the lock itself, so it must leave the list before its
    // memory goes.
    MXUserRemoveFromList(lock);
    delete lock;
}

void MXUser_AcquireForRead(MXUserRWLock* lock) {
    Acquire(lock, holdsRead);
}

void MXUser_AcquireForWrite(MXUserRWLock* lock) {
    Acquire(lock, holdsWrite);
}

void MXUser_ReleaseRWLock(MXUserRWLock* lock) {
    uint32_t& mine = lock->Mine();
    if (mine == holdsNothing) {
        MXUserDumpAndPanic(lock, "%s: Release of an unacquired read-write lock\n",
                           "MXUser_ReleaseRWLock");
    }
    // Record and count are cleared while the native lock is still held, so that the next writer to
    // get in does not find this holder counted.
    mine = holdsNothing;
    lock->holderCount--;
    if (const int error = pthread_rwlock_unlock(&lock->native)) {
        MXUserDumpAndPanic(lock, "%s: Internal error (%d)\n", "MXUser_ReleaseRWLock", error);
    }
}

bool MXUser_IsCurThreadHoldingRWLock(const MXUserRWLock* lock, MXUserRWQuery query) {
    // Even a query makes a record for a thread that has none, hence the cast.
    const uint32_t mine = const_cast<MXUserRWLock*>(lock)->Mine();
    switch (query) {
        case RW_LOCKED_FOR_READ:
            return mine == holdsRead;
        case RW_LOCKED_FOR_WRITE:
            return mine == holdsWrite;
        case RW_LOCKED:
            return mine != holdsNothing;
    }
    Panic("%s: unknown query type %d\n", "MXUser_IsCurThreadHoldingRWLock", query);
}

MXUserRWLock* MXUser_CreateSingletonRWLockInt(std::atomic<MXUserRWLock*>* storage, const char* name,
                                              MX_Rank rank) {
    // Threads that race here may each create a lock. One is stored; a loser's is destroyed, which
    // passes the checks because nobody has held it.
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateRWLock(name, rank); }, MXUser_DestroyRWLock);
}
