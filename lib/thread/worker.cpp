/*
 * Runs queued work on a pool of threads, then the done functions under the completion lock.
 * Worker_Queue appends an item to `pending`; RunItems moves it to `active`, runs its work without
 * the pool's lock and posts it to `arrived`, from where Collect brings it to `completed` for
 * Deliver. DeliverAll delivers from the poll loop, while a waiter in WaitFor delivers what it
 * waits for and also runs such items itself if nobody has begun them. Worker_Init must come first,
 * and Worker_Exit last, after the groups are freed.
 */
#include "thread/workerInt.h"

#include <algorithm>
#include <atomic>
#include <list>

#include "base/poolCtx.h"
#include "base/str.h"
#include "base/verify.h"
#include "thread/inboxInt.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

struct WorkerGroup {
    char creator[32];
    uint32_t maxThreads;
    uint32_t flags;
    uint32_t running = 0;  // items that threads of the pool run
    // Items of this group on the pool's pending list, which neither a pool thread nor a waiter has
    // taken yet.
    uint32_t pending = 0;
};

namespace {

// Carries an id along with an item: `get` is asked on the thread that queues it, `begin` and `end`
// enclose its functions on whichever thread runs them.
struct OpIdHooks {
    std::atomic<const char* (*)(void)> get;
    std::atomic<void (*)(const char* id)> begin;
    std::atomic<void (*)(void)> end;
};
OpIdHooks opIdHooks;

void RunFor(const WorkerItem* item, WorkerFn function, void* data) {
    // Both hooks are read before the function runs, so registering others in the meantime doesn't
    // change which `end` follows this `begin`.
    const auto begin = opIdHooks.begin.load(std::memory_order_relaxed);
    const auto end = opIdHooks.end.load(std::memory_order_relaxed);
    const bool hasId = item->opId[0] != '\0';
    if (hasId && begin != nullptr) {
        begin(item->opId);
    }
    function(data);
    if (hasId && end != nullptr) {
        end();
    }
}

// Items in the order in which they came.
class ItemList {
public:
    // Overwrites both links, so an item can be on one list at a time, and whoever walks a chain
    // while appending must read `next` first.
    void Append(WorkerItem* item) {
        item->previous = mLast;
        item->next = nullptr;
        (mLast != nullptr ? mLast->next : mFirst) = item;
        mLast = item;
        mMaximum = std::max(mMaximum, ++mCount);
    }
    // The item must be on this very list. Its own links stay as they were until the next Append
    // sets them.
    void Remove(WorkerItem* item) {
        (item->previous != nullptr ? item->previous->next : mFirst) = item->next;
        (item->next != nullptr ? item->next->previous : mLast) = item->previous;
        mCount--;
    }
    // Searches from the front, so the oldest match wins; NULL when there is none.
    template <typename Matches>
    WorkerItem* Find(const Matches& matches) const {
        WorkerItem* item = mFirst;
        while (item != nullptr && !matches(item)) {
            item = item->next;
        }
        return item;
    }
    uint32_t count() const {
        return mCount;
    }
    uint32_t maximum() const {
        return mMaximum;
    }

private:
    WorkerItem* mFirst = nullptr;
    WorkerItem* mLast = nullptr;
    uint32_t mCount = 0;
    uint32_t mMaximum = 0;
};

// Worker_GetClass counts up from 0 and so stays clear of this value in practice.
constexpr uint64_t anyClass = ~uint64_t{0};

// Which items somebody waits for; all of them unless one member says otherwise.
struct Selector {
    WorkerGroup* group = nullptr;
    uint64_t itemClass = anyClass;
    WorkerItem* tag = nullptr;
    uint64_t end = ~uint64_t{0};  // the number of the first one that came too late

    bool operator()(const WorkerItem* item) const {
        return (group == nullptr || item->group == group) &&
               (itemClass == anyClass || item->itemClass == itemClass) &&
               (tag == nullptr || item == tag) && item->number < end;
    }
};

struct Pool {
    MXUserExclLock* lock;  // guards all that follows
    MXUserCondVar* workAvailable;
    MXUserCondVar* workDone;  // or a thread of the pool has returned
    WorkerCreateThreadFn createThread;
    WorkerDestroyThreadFn destroyThread;
    int32_t threadLimit = 4;
    int32_t threadAllowance = 0;   // what the groups ask for, within the limit
    // A list, because each thread gets a pointer to its own element, which must not move when
    // others are added.
    std::list<VThreadID> threads;  // 0 until it is known
    size_t threadsReturned = 0;
    // A list for the same reason: callers and items hold pointers to the groups.
    std::list<WorkerGroup> groups;
    ItemList pending;
    ItemList active;
    uint32_t activeInPool = 0;  // run by threads of the pool, not by waiters
    bool exiting = false;

    // Items with a done function go from here, when they leave the active ones, to `completed`.
    alignas(64) Inbox<WorkerItem> arrived;

    // Also the number of the next item, which makes it the limit for Worker_WaitForQueued.
    std::atomic<uint64_t> queuedInTotal = 0;

    // Held while done functions run; taken before the other lock.
    alignas(64) MXUserRecLock* completionLock;
    bool ownsCompletionLock;
    ItemList completed;  // under that lock
    std::atomic<uint64_t> nextClass = 0;
    PoolCtx items;
};

Pool* pool;

// Under the lock. Only threads of the pool respect the maximum of a group.
WorkerItem* NextFor(const Selector* waiter) {
    if (waiter != nullptr) {
        return pool->pending.Find(*waiter);
    }
    // Passes over groups that are at their maximum: with maxThreads 2 and running 2, an old item
    // stays where it is and a younger one of another group goes first.
    return pool->pending.Find([](const WorkerItem* item) {
        VERIFY(item->group->running <= item->group->maxThreads);
        return item->group->running < item->group->maxThreads;
    });
}

// Runs items until none is left for the waiter or, when that is NULL, for a thread of the pool.
// Entered and left with the lock held. Returns whether there were any.
bool RunItems(const Selector* waiter) {
    // A waiter adds 0 to the counts: it lends its own thread, which takes up no place in the
    // group. Its item is on the active list all the same, where other waiters see it.
    const uint32_t inPool = waiter == nullptr ? 1 : 0;
    bool any = false;
    // Looked up anew each round, since the lists and counts may have changed while the lock was
    // released.
    while (WorkerItem* item = NextFor(waiter)) {
        any = true;
        pool->pending.Remove(item);
        pool->active.Append(item);
        item->group->pending--;
        item->group->running += inPool;
        pool->activeInPool += inPool;

        // Released during the work, which may take long and may queue items or wait for others.
        MXUser_ReleaseExclLock(pool->lock);
        RunFor(item, item->work, item->workData);
        MXUser_AcquireExclLock(pool->lock);

        pool->active.Remove(item);
        item->group->running -= inPool;
        pool->activeInPool -= inPool;
        if (item->done != nullptr) {
            // The last use of the item, which may be delivered and released as soon as it is
            // posted. It has to leave the active list first, and the lock is still held, so that
            // nobody who holds it finds the item in neither place.
            pool->arrived.Post(item);
        } else {
            PoolCtx_Release(item);
        }
        // Wakes everybody, because waiters look for different items and Worker_Exit may sleep on
        // the same condition.
        MXUser_BroadcastCondVar(pool->workDone);
    }
    return any;
}

// With the completion lock held.
void Collect() {
    for (WorkerItem* item = pool->arrived.Take(); item != nullptr;) {
        // Read first, because Append clears it.
        WorkerItem* const next = item->next;
        pool->completed.Append(item);
        item = next;
    }
}

// Runs the done functions of the items selected, with the completion lock held. Returns whether
// there were any.
bool Deliver(const Selector& selector) {
    Collect();
    bool any = false;
    // Starts from the front each time: the completion lock is recursive, so a done function may
    // itself wait and take items off this list. For the same reason the item is removed before its
    // function runs, or a nested wait would run it again.
    while (WorkerItem* item = pool->completed.Find(selector)) {
        any = true;
        pool->completed.Remove(item);
        const bool isPooled = item->isPooled;  // another one may be gone afterwards
        RunFor(item, item->done, item->doneData);
        if (isPooled) {
            PoolCtx_Release(item);
        }
    }
    return any;
}

void DeliverAll(void*) {
    const MXUserRecGuard completing(pool->completionLock);
    // The empty Selector accepts items of any group, class and tag.
    pool->arrived.Serve([] { return Deliver({}); });
}

void* WorkerMain(void* data) {
    VThreadBase_SetNamePrefix("worker");
    const MXUserExclGuard locked(pool->lock);
    auto* id = static_cast<VThreadID*>(data);
    // StartThread's caller holds the lock until createThread has returned, so an id that it stores
    // is visible by now; otherwise the thread fills in its own.
    if (*id == 0) {
        *id = VThreadBase_CurID();
    }
    // From the last fruitless search through the test of `exiting` to the wait the lock isn't
    // released, so no wake-up gets lost. After `exiting` is set, a thread still runs what it can
    // take before it leaves.
    for (RunItems(nullptr); !pool->exiting; RunItems(nullptr)) {
        MXUser_WaitCondVarExclLock(pool->lock, pool->workAvailable);
    }
    pool->threadsReturned++;
    MXUser_BroadcastCondVar(pool->workDone);
    return nullptr;
}

// Under the lock.
bool StartThread() {
    // The element must exist before the thread, which gets its address as data; createThread gets
    // it a second time as the place for the id.
    VThreadID* id = &pool->threads.emplace_back(0);
    const bool started = pool->createThread(WorkerMain, id, id);
    if (!started) {
        // Still this call's element, since the lock keeps others from adding one.
        pool->threads.pop_back();
    }
    return started;
}

// The registration and its two removals share these values, so that they name the same callback.
constexpr PollClassSet completionClasses = 0x3;
constexpr uint32_t completionFlags = PollFlagPeriodic | PollFlagRead;

// Nobody may use the pool any more: its threads have returned or never started, and the poll
// callback is gone or was never registered. A completion lock that came from the caller is left
// alone.
void FreePool() {
    PoolCtx_FreeAll(&pool->items);
    MXUser_DestroyEvent(pool->arrived.event());
    MXUser_DestroyCondVar(pool->workAvailable);
    MXUser_DestroyCondVar(pool->workDone);
    MXUser_DestroyExclLock(pool->lock);
    if (pool->ownsCompletionLock) {
        MXUser_DestroyRecLock(pool->completionLock);
    }
    delete pool;
    pool = nullptr;
}

// Fills in what both ways of queueing share. It touches no list, so it runs without the pool's
// lock, and so does the hook that it calls.
void Prepare(WorkerItem* item, WorkerGroup* group, uint64_t itemClass, WorkerFn done,
             void* doneData) {
    VERIFY(group != nullptr);
    item->group = group;
    item->itemClass = itemClass;
    item->number = pool->queuedInTotal++;
    item->done = done;
    item->doneData = doneData;
    const auto getOpId = opIdHooks.get.load(std::memory_order_relaxed);
    const char* opId = getOpId == nullptr ? nullptr : getOpId();
    // Copied, as the item is run later and often on another thread. An empty id makes RunFor skip
    // both hooks.
    Str_Strcpy(item->opId, opId == nullptr ? "" : opId, sizeof item->opId);
}

// With the completion lock held.
bool HasItems(const Selector& selector) {
    {
        const MXUserExclGuard locked(pool->lock);
        if (pool->pending.Find(selector) != nullptr || pool->active.Find(selector) != nullptr) {
            return true;
        }
    }
    Collect();
    return pool->completed.Find(selector) != nullptr;
}

// One round of a wait: runs what nobody has begun, waits for what others run, and delivers.
bool WaitOnce(const Selector& selector) {
    bool any;
    {
        const MXUserExclGuard locked(pool->lock);
        // Runs the selected items even when their group is at its maximum.
        any = RunItems(&selector);
        // An item stays active until its work function returns, so a work function must not wait
        // for a selection that includes its own item.
        while (pool->active.Find(selector) != nullptr) {
            any = true;
            MXUser_WaitCondVarExclLock(pool->lock, pool->workDone);
        }
    }
    // Such a group has its done functions left to the poll loop, so waiting for the group covers
    // just the work. A selector by class or tag has no group and delivers below.
    if (selector.group != nullptr && selector.group->flags & WORKER_GROUP_COMPLETE_ON_POLL) {
        return any;
    }
    const MXUserRecGuard completing(pool->completionLock);
    any |= Deliver(selector);
    // Until this thread got the completion lock, another may have run a done function that queued
    // more.
    return any || HasItems(selector);
}

// Goes on until a round finds nothing, because work and done functions may queue further items
// that match. False means that there was nothing to wait for from the start.
bool WaitFor(const Selector& selector) {
    bool any = false;
    while (WaitOnce(selector)) {
        any = true;
    }
    return any;
}

}  // namespace

bool Worker_Init(WorkerCreateThreadFn createThread, WorkerDestroyThreadFn destroyThread,
                 MXUserRecLock* completionLock) {
    MXUserExclLock* lock = MXUser_CreateExclLock("workerLibLock", 0xF0007060);
    pool = new Pool{
        .lock = lock,
        .workAvailable = MXUser_CreateCondVarExclLock(lock),
        .workDone = MXUser_CreateCondVarExclLock(lock),
        .createThread = createThread,
        .destroyThread = destroyThread,
        .arrived = Inbox<WorkerItem>(MXUser_CreateEvent("CompletedOpsAvailable", RANK_LEAF)),
        .completionLock = completionLock != nullptr
                              ? completionLock
                              : MXUser_CreateRecLock("workerLibCmplLock", 0xF0004433),
        .ownsCompletionLock = completionLock == nullptr,
    };
    PoolCtx_Init(&pool->items, sizeof(WorkerItem));
    // Registered before the first thread starts, so that a failure here leaves no thread to stop.
    const uint32_t status =
        Poll_Callback(completionClasses, completionFlags, DeliverAll, nullptr, PollEventDevice,
                      MXUser_GetHandleForEvent(pool->arrived.event()), nullptr);
    if (status != POLL_REGISTERED) {
        Log("WORKER: Poll_Callback failed: %d\n", status);
        FreePool();
        return false;
    }
    MXUser_AcquireExclLock(lock);
    // Started whatever the allowance, which is 0 until there is a group. Worker_Queue can
    // therefore count on at least one thread.
    const bool started = StartThread();
    MXUser_ReleaseExclLock(lock);
    if (!started) {
        Warning("WORKER: Init failed: could not create the first worker thread.\n");
        Poll_CallbackRemove(completionClasses, completionFlags, DeliverAll, nullptr,
                            PollEventDevice);
        FreePool();
    }
    return started;
}

void Worker_Exit(void) {
    for (const WorkerGroup& group : pool->groups) {
        Log("WORKER:Error, WorkerGroup remains. Its creator is: %s\n", group.creator);
    }
    if (!pool->groups.empty()) {
        Panic("WorkerGroup circular list is not empty during Worker_Exit().\n");
    }
    {
        // This scope ends before destroyThread is called and before FreePool destroys the lock.
        const MXUserExclGuard locked(pool->lock);
        pool->exiting = true;
        MXUser_BroadcastCondVar(pool->workAvailable);
        // Also for one that hasn't begun and has no id yet.
        while (pool->threadsReturned < pool->threads.size()) {
            MXUser_WaitCondVarExclLock(pool->lock, pool->workDone);
        }
    }
    if (pool->destroyThread != nullptr) {
        for (const VThreadID id : pool->threads) {
            pool->destroyThread(id);
        }
    }
    // Removed before FreePool destroys the event whose handle it polls.
    Poll_CallbackRemove(completionClasses, completionFlags, DeliverAll, nullptr, PollEventDevice);
    Log("WORKER: asyncOps=%lu maxActiveOps=%d maxPending=%d maxCompleted=%d\n",
        pool->queuedInTotal.load(), pool->active.maximum(), pool->pending.maximum(),
        pool->completed.maximum());
    FreePool();
}

void Worker_SetThreadLimit(int32_t limit) {
    const MXUserExclGuard locked(pool->lock);
    // The allowance was capped with the old limit as groups were made, so the limit may change
    // only while there are none. It can't go below the threads that exist, as none of them ends
    // before Worker_Exit.
    VERIFY(pool->groups.empty());
    VERIFY(limit >= static_cast<int32_t>(pool->threads.size()));
    Log("WORKER: setting thread limit to %d (was %d)\n", limit, pool->threadLimit);
    pool->threadLimit = limit;
    pool->threadAllowance = std::min(pool->threadAllowance, limit);
}

WorkerGroup* Worker_AllocateGroupExImpl(uint32_t maxThreads, uint32_t flags, const char* creator) {
    const MXUserExclGuard locked(pool->lock);
    WorkerGroup& group =
        pool->groups.emplace_back(WorkerGroup{.maxThreads = maxThreads, .flags = flags});
    Str_Snprintf(group.creator, sizeof group.creator, "%s", creator);
    // Added in 64 bits, so that a huge maxThreads can't overflow. With limit 4 and allowance 3, a
    // group of 2 gives min(4, 5) = 4.
    pool->threadAllowance = static_cast<int32_t>(
        std::min<int64_t>(pool->threadLimit, int64_t{pool->threadAllowance} + maxThreads));
    Log("WORKER: Creating new group with maxThreads=%d (%d)\n", maxThreads, pool->threadAllowance);
    return &group;
}

void Worker_FreeGroup(WorkerGroup* group) {
    if (group == nullptr) {
        return;
    }
    const MXUserExclGuard locked(pool->lock);
    // The group must have nothing queued or running in the pool, since items point to it. NULL is
    // ignored.
    VERIFY(group->running == 0 && group->pending == 0);
    pool->groups.remove_if([group](const WorkerGroup& each) { return &each == group; });
}

uint64_t Worker_GetClass(void) {
    return pool->nextClass++;
}

WorkerItem* Worker_Queue(WorkerGroup* group, uint64_t itemClass, WorkerFn work, void* workData,
                         WorkerFn done, void* doneData) {
    auto* item = static_cast<WorkerItem*>(PoolCtx_Get(&pool->items));
    Prepare(item, group, itemClass, done, doneData);
    item->isPooled = true;
    item->work = work;
    item->workData = workData;
    const MXUserExclGuard locked(pool->lock);
    pool->pending.Append(item);
    group->pending++;
    const auto threads = static_cast<uint32_t>(pool->threads.size());
    // Starts a thread when there are more items than threads and the group may use another. With 1
    // thread that is busy, allowance 4 and a group of 2, the new item gives 1 + 1 > 1 and 1 + 1 <=
    // 2, so one is started; with the thread idle, 0 + 1 > 1 fails. A failure is just logged, as
    // the existing threads get to the item.
    if (static_cast<int32_t>(threads) < pool->threadAllowance &&
        pool->activeInPool + pool->pending.count() > threads &&
        group->pending + group->running <= group->maxThreads && !StartThread()) {
        Warning("WORKER: Failed to create thread. Currently %d threads.\n", threads);
    }
    // One is enough for one item, and a thread just started searches the list before it first
    // sleeps.
    MXUser_SignalCondVar(pool->workAvailable);
    // The item may be finished and released before the caller uses this pointer, which therefore
    // serves as a tag to compare, not to look into.
    return item;
}

// For an item without a work part: it goes straight to the inbox and doesn't count in its group.
// The caller owns its memory and must keep it until the done function runs, which may free it.
void WorkerQueueDone(WorkerItem* item, WorkerGroup* group, uint64_t itemClass, WorkerFn done,
                     void* doneData) {
    Prepare(item, group, itemClass, done, doneData);
    item->isPooled = false;
    pool->arrived.Post(item);
}

bool Worker_WaitForClass(uint64_t itemClass) {
    return WaitFor({.itemClass = itemClass});
}

bool Worker_WaitForQueued(uint64_t itemClass) {
    // The limit is read once, at the call: after 5 items it is 5, which selects numbers 0 to 4.
    // Items queued later can't prolong the wait.
    return WaitFor({.itemClass = itemClass, .end = pool->queuedInTotal});
}

bool Worker_WaitForGroup(WorkerGroup* group) {
    return WaitFor({.group = group});
}

bool Worker_WaitForTag(WorkerItem* tag) {
    return WaitFor({.tag = tag});
}

bool Worker_IsWorker(VThreadID id) {
    const MXUserExclGuard locked(pool->lock);
    return std::find(pool->threads.begin(), pool->threads.end(), id) != pool->threads.end();
}

void Worker_RegisterOpIDFunctions(const char* (*getOpId)(void), void (*beginOpId)(const char* id),
                                  void (*endOpId)(void)) {
    opIdHooks.get = getOpId;
    opIdHooks.begin = beginOpId;
    opIdHooks.end = endOpId;
}
