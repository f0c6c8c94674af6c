// Read-write locks, and what each thread holds of them.
#include "platform/log.h"
#include "thread/mxUserInt.h"

// Keeps a record per thread of what it holds of a lock, and builds read-write locks from such
// records and a native pthread lock. Acquiring looks at the calling thread's entry, takes the
// native lock and then writes down what was taken; releasing clears the entry and then unlocks.
// Queries read the caller's own entry, while dumping and destroying count the entries of all
// threads.
MXUserHolders::~MXUserHolders() {
    for (Holder* holder : mHeads) {
        while (holder != nullptr) {
            // std::exchange moves on to the next node before the delete, so a freed node is not
            // read again.
            delete std::exchange(holder, holder->next);
        }
    }
}

// Nobody else adds this thread.
std::atomic<uint32_t>& MXUserHolders::Add(std::atomic<Holder*>* head, const void* thread) {
    auto* holder = new Holder{thread, head->load()};
    // A failed exchange writes the current head into holder->next, so the empty loop simply tries
    // again in front of whatever other threads have pushed meanwhile.
    while (!head->compare_exchange_weak(holder->next, holder)) {
    }
    return holder->number;
}

uint32_t MXUserHolders::Count() const {
    uint32_t count = 0;
    for (const Holder* holder : mHeads) {
        for (; holder != nullptr; holder = holder->next) {
            // Adds 1 for a thread that holds something, whatever its number: entries of 1, 0 and 2
            // give 2.
            count += holder->number != 0;
        }
    }
    return count;
}

struct MXUserRWLock : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;
    pthread_rwlock_t native = PTHREAD_RWLOCK_INITIALIZER;
    // Mutable so that code with a const lock, such as MXUser_IsCurThreadHoldingRWLock, can also
    // ask for the calling thread's entry.
    mutable MXUserHolders holders;
};

namespace {

// What a thread holds.
enum Holds : uint32_t { holdsNothing = 0, holdsRead = 1, holdsWrite = 2 };

void DumpRWLock(const MXUserLockHeader* header) {
    // The cast holds because this function is only given to headers that MXUser_CreateRWLock
    // makes.
    const auto* lock = static_cast<const MXUserRWLock*>(header);
    lock->DumpCommon("MXUserDumpRWLock", "Read-write lock");
    Warning("\taddress of native lock 0x%p\n", static_cast<const void*>(&lock->native));
    Warning("\tholderCount %d\n", lock->holders.Count());
}

void Acquire(MXUserRWLock* lock, Holds wanted) {
    auto name = [](uint32_t holds) { return holds == holdsRead ? "Read" : "Write"; };
    std::atomic<uint32_t>& mine = lock->holders.Mine();
    // A second acquisition by the same thread is refused, even read after read, before the native
    // call could block the thread on itself. A reader that wants to write gets "AcquireForWrite
    // after AcquireForRead".
    if (mine != holdsNothing) [[unlikely]] {
        MXUserDumpAndPanic(lock, "%s: AcquireFor%s after AcquireFor%s\n", "MXUserAcquisition",
                           name(wanted), name(mine));
    }
    const int error = wanted == holdsRead ? pthread_rwlock_rdlock(&lock->native)
                                          : pthread_rwlock_wrlock(&lock->native);
    if (error != 0) [[unlikely]] {
        MXUserDumpAndPanic(lock, "%s: Error %d\n", "MXUserAcquisition", error);
    }
    // Written only once the native lock is held, so a thread that still waits doesn't count as a
    // holder.
    mine.store(wanted, std::memory_order_relaxed);
}

}  // namespace

MXUserRWLock* MXUser_CreateRWLock(const char* name, MX_Rank rank) {
    auto* lock = new MXUserRWLock(name, "RW", __builtin_return_address(0), MXUserKind::readWrite,
                                  rank, DumpRWLock);
    MXUserAddToList(lock);
    return lock;
}

void MXUser_DestroyRWLock(MXUserRWLock* lock) {
    if (lock == nullptr) {
        return;
    }
    if (lock->holders.Count() != 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy on an acquired read-write lock\n",
                           "MXUser_DestroyRWLock");
    }
    if (const int error = pthread_rwlock_destroy(&lock->native)) {
        MXUserDumpAndPanic(lock, "%s: Internal error (%d)\n", "MXUser_DestroyRWLock", error);
    }
    // Off the list before the memory goes, so the list keeps no pointer to a deleted lock.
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
    std::atomic<uint32_t>& mine = lock->holders.Mine();
    if (mine == holdsNothing) [[unlikely]] {
        MXUserDumpAndPanic(lock, "%s: Release of an unacquired read-write lock\n",
                           "MXUser_ReleaseRWLock");
    }
    // Cleared before the unlock: afterwards another thread may take, release and destroy the lock,
    // and would then count this entry as a holder or free it.
    mine.store(holdsNothing, std::memory_order_relaxed);
    if (const int error = pthread_rwlock_unlock(&lock->native)) {
        MXUserDumpAndPanic(lock, "%s: Internal error (%d)\n", "MXUser_ReleaseRWLock", error);
    }
}

bool MXUser_IsCurThreadHoldingRWLock(const MXUserRWLock* lock, MXUserRWQuery query) {
    // Only the caller's own entry counts: while just another thread reads, RW_LOCKED answers FALSE
    // here.
    const uint32_t mine = lock->holders.Mine();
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
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateRWLock(name, rank); }, MXUser_DestroyRWLock);
}
