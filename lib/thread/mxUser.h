// The locks of the library: named, ranked and listed, so that a hang can be read from a dump.
//
// Ranks are recorded and printed, never compared. Misuse that is noticed (destroying a lock that is
// held, taking a read-write lock twice) writes the lock's fields to the host's log and ends the
// process. A lock without a name is named after the code that created it.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>

typedef uint32_t MX_Rank;
constexpr MX_Rank RANK_LEAF = 0xFF000000;

struct MXUserExclLock;
struct MXUserRecLock;
struct MXUserRWLock;
struct MXUserSemaphore;
struct MXUserCondVar;
struct MXUserEvent;
struct MXUserBarrier;
struct MXUserBinSemaphore;
struct MXUserRankLock;
struct MXUserLockTreeNode;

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

// Condition variables of an exclusive or recursive lock, destroyed before it. The caller of a wait
// holds the lock, however often: the wait gives it up and takes it back. A wait may end for no
// reason, so check the condition again. A time-out of MXUSER_WAIT_INFINITE is none.
constexpr uint32_t MXUSER_WAIT_INFINITE = 0xFFFFFFFF;
MXUserCondVar* MXUser_CreateCondVarExclLock(MXUserExclLock* lock);
MXUserCondVar* MXUser_CreateCondVarRecLock(MXUserRecLock* lock);
void MXUser_DestroyCondVar(MXUserCondVar* condVar);
void MXUser_WaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar);
void MXUser_WaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar);
void MXUser_TimedWaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar,
                                     uint32_t milliseconds);
void MXUser_TimedWaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar,
                                    uint32_t milliseconds);
void MXUser_SignalCondVar(MXUserCondVar* condVar);
void MXUser_BroadcastCondVar(MXUserCondVar* condVar);

// Events. A signal lasts until one wait has consumed it; further signals until then are the same.
MXUserEvent* MXUser_CreateEvent(const char* name, MX_Rank rank);
void MXUser_DestroyEvent(MXUserEvent* event);
void MXUser_SignalEvent(MXUserEvent* event);
bool MXUser_TryWaitEvent(MXUserEvent* event);  // TRUE when it consumed a signal
void MXUser_WaitEvent(MXUserEvent* event);
// A descriptor that polls readable while the event is signalled. It belongs to the event, and may
// be readable without a signal: ask MXUser_TryWaitEvent.
int MXUser_GetHandleForEvent(const MXUserEvent* event);

// Barriers let threads go in groups of `count`.
MXUserBarrier* MXUser_CreateBarrier(const char* name, MX_Rank rank, uint32_t count);
void MXUser_DestroyBarrier(MXUserBarrier* barrier);
void MXUser_EnterBarrier(MXUserBarrier* barrier);

// Semaphores that count no further than 1.
MXUserBinSemaphore* MXUser_CreateBinSemaphore(const char* name, MX_Rank rank);
void MXUser_DestroyBinSemaphore(MXUserBinSemaphore* semaphore);
void MXUser_DownBinSemaphore(MXUserBinSemaphore* semaphore);
bool MXUser_TimedDownBinSemaphore(MXUserBinSemaphore* semaphore, uint32_t milliseconds);
bool MXUser_TimedDownBinSemaphoreNS(MXUserBinSemaphore* semaphore, uint64_t nanoseconds);
bool MXUser_TryDownBinSemaphore(MXUserBinSemaphore* semaphore);
void MXUser_UpBinSemaphore(MXUserBinSemaphore* semaphore);

// Rank locks only record who is in a place; taking one never waits.
MXUserRankLock* MXUser_CreateRankLock(const char* name, MX_Rank rank);
void MXUser_DestroyRankLock(MXUserRankLock* lock);
void MXUser_AcquireRankLock(MXUserRankLock* lock);
void MXUser_ReleaseRankLock(MXUserRankLock* lock);

// The lock in the storage, created by the first of all callers. Module locks live there for good.
MXUserExclLock* MXUser_CreateSingletonExclLockInt(std::atomic<MXUserExclLock*>* storage,
                                                  const char* name, MX_Rank rank);
MXUserRecLock* MXUser_CreateSingletonRecLockInt(std::atomic<MXUserRecLock*>* storage,
                                                const char* name, MX_Rank rank);
MXUserRWLock* MXUser_CreateSingletonRWLockInt(std::atomic<MXUserRWLock*>* storage, const char* name,
                                              MX_Rank rank);
MXUserSemaphore* MXUser_CreateSingletonSemaphore(std::atomic<MXUserSemaphore*>* storage,
                                                 const char* name, MX_Rank rank);
MXUserEvent* MXUser_CreateSingletonEvent(std::atomic<MXUserEvent*>* storage, const char* name,
                                         MX_Rank rank);
MXUserBarrier* MXUser_CreateSingletonBarrier(std::atomic<MXUserBarrier*>* storage, const char* name,
                                             MX_Rank rank, uint32_t count);

// The order in which locks were taken, as a tree that only the host fills: a node is a lock taken
// while the locks above it were held. Nodes are used between MXUserLockTreeAcquire and -Release,
// which nest, and belong to the tree.
void MXUserLockTreeAcquire(void);
void MXUserLockTreeRelease(void);
// The parent's child of that name and number, added when missing. A NULL parent is the root.
MXUserLockTreeNode* MXUserLockTreeAdd(MXUserLockTreeNode* parent, const char* name,
                                      uint64_t serialNumber, MX_Rank rank);
void MXUser_EmptyLockTree(void);
// Writes the tree as a graph in the dot language.
void MXUser_DumpLockTree(const char* path, const char* timeStamp);
bool MXUser_IsLockingTreeAvailable(void);  // FALSE: the library itself records no order
void MXUser_LockingTreeCollection(void);

// Reports each lock once, to `output`, which is called without any lock of this module held.
typedef void (*MXUserStatsFunc)(void* context, const char* format, va_list arguments);
void MXUser_SetStatsFunc(void* context, uint32_t maxLineLength, bool unused,
                         MXUserStatsFunc output);
void MXUser_PerLockData(void);

// Statistics are not kept: these do nothing, and return FALSE if anything.
void MXUser_StatisticsControl(double contentionRatioFloor, uint64_t minAccessCount,
                              uint64_t contentionDurationFloor);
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
