// What every kind of lock is made of: its header, the native mutex with its owner, the list of all
// locks and the report of a misuse.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <string>
#include <utility>

#include "io/mxUser.h"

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

// New locks go directly behind the head, so that the way along the previous links is the order of
// their creation.
void MXUserAddToList(MXUserLockHeader* lock);
void MXUserRemoveFromList(MXUserLockHeader* lock);

// Writes the lock's fields and ends the process. The first argument of the format is the reporting
// function's name.
[[noreturn]] void MXUserDumpAndPanic(const MXUserLockHeader* lock, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// A mutex that knows its owner, who may take it again.
class MXUserOwnedMutex {
public:
    MXUserOwnedMutex() = default;
    MXUserOwnedMutex(const MXUserOwnedMutex&) = delete;
    MXUserOwnedMutex& operator=(const MXUserOwnedMutex&) = delete;

    void Acquire() {
        if (!isHeld()) {
            pthread_mutex_lock(&mMutex);
            mOwner.store(pthread_self(), std::memory_order_relaxed);
        }
        mCount++;
    }
    bool TryAcquire() {
        if (!isHeld()) {
            if (pthread_mutex_trylock(&mMutex) != 0) {
                return false;
            }
            mOwner.store(pthread_self(), std::memory_order_relaxed);
        }
        mCount++;
        return true;
    }
    void Release() {
        if (--mCount == 0) {
            mOwner.store(nobody, std::memory_order_relaxed);
            pthread_mutex_unlock(&mMutex);
        }
    }

    // Only the owner finds its own id here, so that no one else's changes matter.
    bool isHeld() const {
        return mOwner.load(std::memory_order_relaxed) == pthread_self();
    }
    // Exact for the owner; others may read it late.
    bool isFree() const {
        return mOwner.load(std::memory_order_relaxed) == nobody;
    }
    int32_t count() const {
        return mCount;
    }
    pthread_mutex_t* native() {
        return &mMutex;
    }
    const void* ownerData() const {
        return &mOwner;
    }

    // For a condition variable, whose wait gives the native mutex away and takes it back.
    int32_t Suspend() {
        mOwner.store(nobody, std::memory_order_relaxed);
        return std::exchange(mCount, 0);
    }
    void Resume(int32_t count) {
        mOwner.store(pthread_self(), std::memory_order_relaxed);
        mCount = count;
    }

private:
    static constexpr pthread_t nobody = ~pthread_t{0};

    pthread_mutex_t mMutex = PTHREAD_MUTEX_INITIALIZER;
    int32_t mCount = 0;
    std::atomic<pthread_t> mOwner = nobody;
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
