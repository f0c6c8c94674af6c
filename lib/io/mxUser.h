// The locks of the library: named, ranked and listed, so that a hang can be read from a dump.
//
// Ranks are recorded and printed, never compared. Misuse that is noticed (destroying a lock that is
// held, taking a read-write lock twice) writes the lock's fields to the host's log and ends the
// process. A lock without a name is named after the code that created it.
#pragma once

#include <atomic>
#include <cstdint>

typedef uint32_t MX_Rank;
constexpr MX_Rank RANK_LEAF = 0xFF000000;

struct MXUserExclLock;
struct MXUserRecLock;
struct MXUserRWLock;
struct MXUserSemaphore;

// What MXUser_IsCurThreadHoldingRWLock is asked.
enum MXUserRWQuery : uint32_t {
    RW_LOCKED_FOR_READ = 0,
    RW_LOCKED_FOR_WRITE = 1,
    RW_LOCKED = 2,
};

extern "C" {

// Exclusive locks. They may be taken again by the thread that holds them.
MXUserExclLock* MXUser_CreateExclLock(const char* name, MX_Rank rank);
void MXUser_DestroyExclLock(MXUserExclLock* lock);
void MXUser_AcquireExclLock(MXUserExclLock* lock);
void MXUser_ReleaseExclLock(MXUserExclLock* lock);
bool MXUser_TryAcquireExclLock(MXUserExclLock* lock);
bool MXUser_IsCurThreadHoldingExclLock(const MXUserExclLock* lock);

// Recursive locks, which count references: destroying drops one, and the last one frees the lock.
MXUserRecLock* MXUser_CreateRecLock(const char* name, MX_Rank rank);
void MXUser_DestroyRecLock(MXUserRecLock* lock);
void MXUser_AcquireRecLock(MXUserRecLock* lock);
void MXUser_ReleaseRecLock(MXUserRecLock* lock);
bool MXUser_TryAcquireRecLock(MXUserRecLock* lock);
bool MXUser_IsCurThreadHoldingRecLock(const MXUserRecLock* lock);
void MXUser_IncRefRecLock(MXUserRecLock* lock);
void MXUser_DecRefRecLock(MXUserRecLock* lock);
MX_Rank MXUser_GetRecLockRank(const MXUserRecLock* lock);
void MXUser_DumpRecLock(const MXUserRecLock* lock);

// A recursive lock over a mutex of the host's, reached through the hooks below; NULL without them.
MXUserRecLock* MXUser_BindMXMutexRec(void* mutex, MX_Rank rank);
void* MXUser_GetRecLockVmm(const MXUserRecLock* lock);  // that mutex, or NULL

// Read-write locks. A thread takes one at most once at a time.
MXUserRWLock* MXUser_CreateRWLock(const char* name, MX_Rank rank);
void MXUser_DestroyRWLock(MXUserRWLock* lock);
void MXUser_AcquireForRead(MXUserRWLock* lock);
void MXUser_AcquireForWrite(MXUserRWLock* lock);
void MXUser_ReleaseRWLock(MXUserRWLock* lock);
bool MXUser_IsCurThreadHoldingRWLock(const MXUserRWLock* lock, MXUserRWQuery query);

// Counting semaphores, 0 at first. The timed forms give FALSE when the time is over.
MXUserSemaphore* MXUser_CreateSemaphore(const char* name, MX_Rank rank);
void MXUser_DestroySemaphore(MXUserSemaphore* semaphore);
void MXUser_DownSemaphore(MXUserSemaphore* semaphore);
bool MXUser_TimedDownSemaphore(MXUserSemaphore* semaphore, uint32_t milliseconds);
bool MXUser_TimedDownSemaphoreNS(MXUserSemaphore* semaphore, uint64_t nanoseconds);
bool MXUser_TryDownSemaphore(MXUserSemaphore* semaphore);
void MXUser_UpSemaphore(MXUserSemaphore* semaphore);

// The lock in the storage, created by the first of all callers. Module locks live there for good.
MXUserExclLock* MXUser_CreateSingletonExclLockInt(std::atomic<MXUserExclLock*>* storage,
                                                  const char* name, MX_Rank rank);
MXUserRecLock* MXUser_CreateSingletonRecLockInt(std::atomic<MXUserRecLock*>* storage,
                                                const char* name, MX_Rank rank);
MXUserRWLock* MXUser_CreateSingletonRWLockInt(std::atomic<MXUserRWLock*>* storage, const char* name,
                                              MX_Rank rank);
MXUserSemaphore* MXUser_CreateSingletonSemaphore(std::atomic<MXUserSemaphore*>* storage,
                                                 const char* name, MX_Rank rank);

// Statistics are not kept: these do nothing and return FALSE.
bool MXUser_EnableStatsExclLock(MXUserExclLock* lock, bool acquisition, bool held);
bool MXUser_DisableStatsExclLock(MXUserExclLock* lock);
bool MXUser_SetContentionRatioFloorExclLock(MXUserExclLock* lock, double ratio);
bool MXUser_SetContentionCountFloorExclLock(MXUserExclLock* lock, uint64_t count);
bool MXUser_SetContentionDurationFloorExclLock(MXUserExclLock* lock, uint64_t duration);
bool MXUser_EnableStatsRecLock(MXUserRecLock* lock, bool acquisition, bool held);
bool MXUser_DisableStatsRecLock(MXUserRecLock* lock);
bool MXUser_SetContentionRatioFloorRecLock(MXUserRecLock* lock, double ratio);
bool MXUser_SetContentionCountFloorRecLock(MXUserRecLock* lock, uint64_t count);
bool MXUser_SetContentionDurationFloorRecLock(MXUserRecLock* lock, uint64_t duration);

// The host's own mutexes and panic state. Only the first call has an effect; the first two pointers
// are kept and never used.
extern void (*MXUserMX_LockRec)(void* mutex);
extern void (*MXUserMX_UnlockRec)(void* mutex);
extern bool (*MXUserMX_TryLockRec)(void* mutex);
extern bool (*MXUserMX_IsLockedByCurThreadRec)(const void* mutex);
extern const char* (*MXUserMX_NameRec)(const void* mutex);
void MXUserInstallMxHooks(void* unused1, void* unused2, void (*lock)(void*), void (*unlock)(void*),
                          bool (*tryLock)(void*), bool (*isLockedByCurThread)(const void*),
                          const char* (*name)(const void*), void (*setInPanic)(void),
                          bool (*inPanic)(void));
void MXUser_SetInPanic(void);
bool MXUser_InPanic(void);
}

// Hold a lock as long as they live.
class MXUserExclGuard {
public:
    explicit MXUserExclGuard(MXUserExclLock* lock) : mLock(lock) {
        MXUser_AcquireExclLock(mLock);
    }
    ~MXUserExclGuard() {
        MXUser_ReleaseExclLock(mLock);
    }
    MXUserExclGuard(const MXUserExclGuard&) = delete;
    MXUserExclGuard& operator=(const MXUserExclGuard&) = delete;

private:
    MXUserExclLock* mLock;
};

class MXUserRecGuard {
public:
    explicit MXUserRecGuard(MXUserRecLock* lock) : mLock(lock) {
        MXUser_AcquireRecLock(mLock);
    }
    ~MXUserRecGuard() {
        MXUser_ReleaseRecLock(mLock);
    }
    MXUserRecGuard(const MXUserRecGuard&) = delete;
    MXUserRecGuard& operator=(const MXUserRecGuard&) = delete;

private:
    MXUserRecLock* mLock;
};
