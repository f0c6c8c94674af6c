// What every kind of lock is made of: its header, the native mutex with its owner, the list of all
// locks and the report of a misuse.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <iterator>
#include <string>
#include <utility>

#include "platform/log.h"
#include "thread/mxUser.h"

// The top 4 bits of a signature.
enum class MXUserKind : uint32_t {
    readWrite = 1,
    recursive = 2,
    rank = 3,
    exclusive = 4,
    semaphore = 5,
    condVar = 6,
    barrier = 7,
    event = 8,
};

struct MXUserLockHeader {
    std::string name;
    uint32_t signature;
    MX_Rank rank;
    void (*dump)(const MXUserLockHeader* lock);  // writes the lock's fields
    MXUserLockHeader* next = nullptr;            // in the list of locks
    MXUserLockHeader* previous = nullptr;
    bool reported = false;  // by MXUser_PerLockData; guarded by the list's mutex
    uint64_t serialNumber;

    // A NULL name is made from the prefix and the address of the code that creates the lock.
    MXUserLockHeader(const char* givenName, const char* prefix, const void* creator,
                     MXUserKind kind, MX_Rank lockRank,
                     void (*dumpFunction)(const MXUserLockHeader* lock));
    MXUserLockHeader(const MXUserLockHeader&) = delete;
    MXUserLockHeader& operator=(const MXUserLockHeader&) = delete;

    // The lines that every dump begins with.
    void DumpCommon(const char* function, const char* kind) const;
};

// The list of all locks, which their report walks and a debugger can follow.
void MXUserAddToList(MXUserLockHeader* lock);
void MXUserRemoveFromList(MXUserLockHeader* lock);

// Writes the lock's fields and ends the process. The first argument of the format is the reporting
// function's name.
[[noreturn]] void MXUserDumpAndPanic(const MXUserLockHeader* lock, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// The calling thread: the value of pthread_self() without the call.
inline const void* MXUserSelf() {
    return __builtin_thread_pointer();
}

// A mutex that knows its owner, who may take it again. Every lock of the library is taken through
// this one, so the usual way in and out does nothing beside the native calls but note the owner.
class MXUserOwnedMutex {
public:
    MXUserOwnedMutex() = default;
    ~MXUserOwnedMutex() {
        pthread_mutex_destroy(&mMutex);
    }
    MXUserOwnedMutex(const MXUserOwnedMutex&) = delete;
    MXUserOwnedMutex& operator=(const MXUserOwnedMutex&) = delete;

    void Acquire() {
        if (isHeld()) [[unlikely]] {
            mMore++;
            return;
        }
        pthread_mutex_lock(&mMutex);
        mOwner.store(MXUserSelf(), std::memory_order_relaxed);
    }
    bool TryAcquire() {
        if (isHeld()) [[unlikely]] {
            mMore++;
            return true;
        }
        if (pthread_mutex_trylock(&mMutex) != 0) {
            return false;
        }
        mOwner.store(MXUserSelf(), std::memory_order_relaxed);
        return true;
    }
    void Release() {
        if (mMore != 0) [[unlikely]] {
            mMore--;
            return;
        }
        mOwner.store(nullptr, std::memory_order_relaxed);
        pthread_mutex_unlock(&mMutex);
    }

    // Only the owner finds itself here, so that no one else's changes matter.
    bool isHeld() const {
        return mOwner.load(std::memory_order_relaxed) == MXUserSelf();
    }
    // Exact for the owner; others may read it late.
    bool isFree() const {
        return mOwner.load(std::memory_order_relaxed) == nullptr;
    }
    int32_t count() const {
        return isFree() ? 0 : mMore + 1;
    }
    const void* ownerData() const {
        return &mOwner;
    }

    // `wait` gives the native mutex away and takes it back. The owner's holds, however many, are
    // gone meanwhile.
    template <typename Wait>
    int Suspend(const Wait& wait) {
        const int32_t more = std::exchange(mMore, 0);
        mOwner.store(nullptr, std::memory_order_relaxed);
        const int result = wait(&mMutex);
        mOwner.store(MXUserSelf(), std::memory_order_relaxed);
        mMore = more;
        return result;
    }

private:
    pthread_mutex_t mMutex = PTHREAD_MUTEX_INITIALIZER;
    std::atomic<const void*> mOwner = nullptr;
    int32_t mMore = 0;  // holds beyond the first, changed by the owner alone
};

struct MXUserExclLock : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;
    MXUserOwnedMutex mutex;
};

struct MXUserRecLock : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;
    MXUserOwnedMutex mutex;
    std::atomic<uint32_t> references = 1;
    void* outsideMutex = nullptr;
};

// What each thread holds of a lock that several may hold at once. Taking such a lock looks twice in
// here, too often for a general table.
class MXUserHolders {
public:
    MXUserHolders() = default;
    ~MXUserHolders();
    MXUserHolders(const MXUserHolders&) = delete;
    MXUserHolders& operator=(const MXUserHolders&) = delete;

    // The calling thread's number, 0 at first, which no other thread changes.
    std::atomic<uint32_t>& Mine() {
        const void* self = MXUserSelf();
        const uint64_t hash = reinterpret_cast<uint64_t>(self) * 0x9E3779B97F4A7C15;
        std::atomic<Holder*>& head = mHeads[hash / (UINT64_MAX / std::size(mHeads) + 1)];
        for (Holder* holder = head.load(std::memory_order_acquire); holder != nullptr;
             holder = holder->next) {
            if (holder->thread == self) {
                return holder->number;
            }
        }
        return Add(&head, self);
    }
    // How many threads have a number other than 0. Exact while none of them changes.
    uint32_t Count() const;

private:
    // Stays for the thread's next visit, and for that of a later thread with the same id.
    struct Holder {
        const void* thread;
        Holder* next;
        std::atomic<uint32_t> number = 0;
    };
    static std::atomic<uint32_t>& Add(std::atomic<Holder*>* head, const void* thread);

    std::atomic<Holder*> mHeads[64] = {};
};

// The lock in the storage; a new one that comes too late goes again.
template <typename Lock, typename Create, typename Destroy>
Lock* MXUserSingleton(std::atomic<Lock*>* storage, const Create& create, const Destroy& destroy) {
    Lock* installed = storage->load(std::memory_order_acquire);
    if (installed == nullptr) {
        Lock* lock = create();
        if (storage->compare_exchange_strong(installed, lock)) {
            return lock;
        }
        destroy(lock);
    }
    return installed;
}
