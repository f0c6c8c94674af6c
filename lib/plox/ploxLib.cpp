#include "plox/ploxLib.h"

#include <map>
#include <utility>

#include "io/aioMgr.h"
#include "plox/ploxLibAsyncInt.h"
#include "plox/ploxLibIpcInt.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibMetaCache.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

namespace {

std::atomic<MXUserRecLock*> lockStorage;
// Under the lock.
uint32_t initCount;
WorkerGroup* group;                 // NULL while tasks can't run on the pool
std::map<void*, WorkerFn> delayed;  // what waits for a timer, by its data

MXUserRecLock* Lock() {
    return MXUser_CreateSingletonRecLockInt(&lockStorage, "ploxLibLock", 0xF0005090);
}

void QueueNow(WorkerFn work, void* data) {
    Worker_Queue(group, WORKER_NO_CLASS, work, data, nullptr, nullptr);
}

// A timer that was too late to be removed finds nothing here, and touches no data.
void TimerFired(void* data) {
    const MXUserRecGuard locked(Lock());
    const auto entry = delayed.find(data);
    if (entry != delayed.end()) {
        const WorkerFn work = entry->second;
        delayed.erase(entry);
        QueueNow(work, data);
    }
}

}  // namespace

bool PloxLib_Init(PloxLibLogFn log, PloxLibLogFn warn) {
    if (log != nullptr) {
        ploxLibLog = log;
    }
    if (warn != nullptr) {
        ploxLibWarn = warn;
    }
    const MXUserRecGuard locked(Lock());
    if (initCount == 0) {
        PloxLib_SetLogLevel(5);
        PloxLibMetaCache_InitMemCache();
        if (!AIOMgr_Init()) {
            PLOX_REPORT("Unable to init aioMgr, initialization failed");
            return false;
        }
        PloxLib_IpcInit();
    }
    initCount++;
    return true;
}

void PloxLib_Exit(void) {
    {
        const MXUserRecGuard locked(Lock());
        if (initCount == 0) {
            PLOX_WARN("PloxLib_Exit called on uninitialized libState");
            return;
        }
        if (--initCount > 0) {
            return;
        }
    }
    ploxLibLog = nullptr;
    ploxLibWarn = nullptr;
    AIOMgr_Cleanup();
}

bool PloxLib_InitAsync(void) {
    const MXUserRecGuard locked(Lock());
    if (initCount == 0) {
        PLOX_WARN("PloxLib_InitAsync called on uninitialized PloxLibState");
        return false;
    }
    if (group == nullptr) {
        group = Worker_AllocateGroupExImpl(2, 0, __func__);
    }
    return true;
}

bool PloxLib_ExitAsync(void) {
    WorkerGroup* ending;
    {
        const MXUserRecGuard locked(Lock());
        if (group == nullptr) {
            PLOX_WARN("PloxLib_ExitAsync called on non-async state");
            return true;
        }
        for (const auto& [data, work] : delayed) {
            Poll_CB_RTimeRemove(TimerFired, data, false);
            QueueNow(work, data);
        }
        delayed.clear();
        ending = std::exchange(group, nullptr);
    }
    Worker_WaitForGroup(ending);
    Worker_FreeGroup(ending);
    return true;
}

PloxAsync PloxLibQueue(WorkerFn work, void* data) {
    const MXUserRecGuard locked(Lock());
    if (group == nullptr) {
        return PloxAsync::Off;
    }
    QueueNow(work, data);
    return PloxAsync::Queued;
}

PloxAsync PloxLibQueueAfter(uint32_t milliseconds, WorkerFn work, void* data) {
    const MXUserRecGuard locked(Lock());
    if (group == nullptr) {
        return PloxAsync::Off;
    }
    if (Poll_CB_RTime(TimerFired, data, int64_t{milliseconds} * 1000, false, nullptr) !=
        POLL_REGISTERED) {
        return PloxAsync::Failed;
    }
    delayed[data] = work;
    return PloxAsync::Queued;
}

bool PloxLibIsAsync() {
    const MXUserRecGuard locked(Lock());
    return group != nullptr;
}
