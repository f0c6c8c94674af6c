// Services that let filters work in their own time: on the host's poll loop, by descriptor or by
// timer, and on its worker pool. Whatever runs has the filter that asked for it as the current one.
//
// The poll lock is held while callbacks run, and guards the table of callbacks. So a callback that
// was removed doesn't run any more, unless it is itself what removes it.
#include <atomic>
#include <bit>
#include <memory>
#include <vector>

#include "filter/filtLibInt.h"
#include "thread/mxUser.h"
#include "thread/worker.h"

namespace {

constexpr uint32_t commonFlags = PollFlagPeriodic | 0x20;  // the last for other poll loops

std::atomic<PollClassSet> pollClasses;  // 0: not set
std::atomic<MXUserRecLock*> pollLockStorage;

// --- The table of callbacks

struct Callback {
    uint32_t generation = 1;  // counts the uses of the place
    PollClassSet classes = 1;
    uint32_t flags = 0;
    void (*function)(void* data) = nullptr;
    void* data = nullptr;
    FiltLibDiskFilter* filter = nullptr;         // NULL when it is gone
    const FiltLibPluginEntry* plugin = nullptr;  // whose code the function is
};
// The poll loop may still run while the process ends.
std::vector<Callback>& callbacks = *new std::vector<Callback>;
std::vector<uint32_t>& freePlaces = *new std::vector<uint32_t>;  // the last is taken first

// The place in the lower half, its generation in the upper one.
DULSE_PollHandle HandleOf(uint32_t place) {
    return uint64_t{callbacks[place].generation} << 32 | place;
}

Callback* Find(DULSE_PollHandle handle) {
    const auto place = static_cast<uint32_t>(handle);
    return place < callbacks.size() && HandleOf(place) == handle ? &callbacks[place] : nullptr;
}

DULSE_PollHandle Allocate(uint32_t flags, void (*function)(void*), void* data) {
    if (freePlaces.empty()) {
        const size_t count = callbacks.size();
        callbacks.resize(count == 0 ? 4 : 2 * count);
        for (size_t place = count; place < callbacks.size(); place++) {
            freePlaces.push_back(static_cast<uint32_t>(place));
        }
    }
    const uint32_t place = freePlaces.back();
    freePlaces.pop_back();
    FiltLibDiskFilter* filter = FiltLibTraceGetCurrentFilter();
    callbacks[place] = {
        .generation = callbacks[place].generation,
        .classes = FiltLib_GetPollClassSet(),
        .flags = flags,
        .function = function,
        .data = data,
        .filter = filter,
        .plugin = filter != nullptr ? filter->entry : nullptr,
    };
    return HandleOf(place);
}

void Free(DULSE_PollHandle handle) {
    const auto place = static_cast<uint32_t>(handle);
    callbacks[place].plugin = nullptr;
    callbacks[place].generation++;
    if (HandleOf(place) == 0) {  // which stands for none
        callbacks[place].generation = 1;
    }
    freePlaces.push_back(place);
}

void Dispatch(void* data) {
    const Callback* found = Find(std::bit_cast<DULSE_PollHandle>(data));
    if (found == nullptr) {
        return;  // removed when the loop was on its way here
    }
    const Callback callback = *found;  // the table may grow meanwhile
    const FiltLibCurrentFilter running(callback.filter);
    callback.function(callback.data);
}

DulseStatus Add(uint32_t flags, PollEventType type, int64_t info, void (*function)(void*),
                void* data, DULSE_PollHandle* handle) {
    const MXUserRecGuard guard(FiltLibPollGetLock());
    *handle = Allocate(flags, function, data);
    const uint32_t status =
        Poll_Callback(Find(*handle)->classes, flags, Dispatch, std::bit_cast<void*>(*handle), type,
                      info, FiltLibPollGetLock());
    if (status != POLL_REGISTERED) {
        Free(*handle);
        *handle = 0;
    }
    return FiltLibZandorStatusToDULSEStatus(status);
}

DulseStatus Remove(DULSE_PollHandle handle, PollEventType type) {
    const MXUserRecGuard guard(FiltLibPollGetLock());
    const Callback* callback = Find(handle);
    if (callback == nullptr ||
        (Poll_IsInitialized() && !Poll_CallbackRemove(callback->classes, callback->flags, Dispatch,
                                                      std::bit_cast<void*>(handle), type))) {
        return DULSE_NOT_FOUND;
    }
    Free(handle);
    return DULSE_SUCCESS;
}

DulseStatus FiltLibAddTimer(uint64_t microseconds, void (*function)(void*), void* data,
                            DULSE_PollHandle* handle) {
    if (microseconds > INT32_MAX) {
        Log("FiltLib: Delay value too large: %lu.\n", microseconds);
        return DULSE_BAD_PARAM;
    }
    return Add(commonFlags, PollEventTimer, static_cast<int64_t>(microseconds), function, data,
               handle);
}

DulseStatus FiltLibRemoveTimer(DULSE_PollHandle handle) {
    return Remove(handle, PollEventTimer);
}

// --- Work

struct Work {
    void (*function)(void* data);
    void* data;
    FiltLibDiskFilter* filter;
};

void RunWork(void* data) {
    const std::unique_ptr<Work> work(static_cast<Work*>(data));
    const FiltLibCurrentFilter running(work->filter);
    work->function(work->data);
}

WorkerGroup* FiltLibAllocateWorkGroup(uint32_t maxThreads) {
    return Worker_AllocateGroupExImpl(maxThreads, WORKER_GROUP_COMPLETE_ON_POLL,
                                      "FiltLibAllocateWorkGroup");
}

void FiltLibFreeWorkGroup(WorkerGroup* group) {
    if (group != nullptr) {
        Worker_WaitForGroup(group);
        Worker_FreeGroup(group);
    }
}

DulseStatus FiltLibQueueWork(WorkerGroup* group, void (*function)(void*), void* data) {
    Worker_Queue(group, WORKER_NO_CLASS, RunWork,
                 new Work{function, data, FiltLibTraceGetCurrentFilter()}, nullptr, nullptr);
    return DULSE_SUCCESS;
}

// --- Queues

struct QueueElement {
    QueueElement* next;
};

MXUserExclLock* QueueLock() {
    static std::atomic<MXUserExclLock*> storage;
    return MXUser_CreateSingletonExclLockInt(&storage, "filtlibQueueLock", RANK_LEAF);
}

}  // namespace

PollClassSet FiltLib_GetPollClassSet(void) {
    const PollClassSet classes = pollClasses;
    return classes == 0 ? 1 : classes;
}

void FiltLib_SetPollClassSet(PollClassSet set) {
    pollClasses = set;
}

void FiltLib_ClearPollClassSet(void) {
    pollClasses = 0;
}

MXUserRecLock* FiltLibPollGetLock() {
    return MXUser_CreateSingletonRecLockInt(&pollLockStorage, "filtlibPollLock", 0xF0004430);
}

DulseStatus FiltLibAddPollCallback(int32_t descriptor, uint32_t event, void (*function)(void*),
                                   void* data, DULSE_PollHandle* handle) {
    const uint32_t wanted = event & (DULSE_POLL_READ | DULSE_POLL_WRITE);
    if (!std::has_single_bit(wanted)) {
        Log("FiltLib: Invalid DULSE_PollEvent combination specified: %d.\n", event);
        return DULSE_BAD_PARAM;
    }
    return Add(commonFlags | (wanted == DULSE_POLL_READ ? PollFlagRead : PollFlagWrite),
               PollEventDevice, descriptor, function, data, handle);
}

DulseStatus FiltLibRemovePollCallback(DULSE_PollHandle handle) {
    return Remove(handle, PollEventDevice);
}

void FiltLibForgetCallbacks(const FiltLibDiskFilter* filter, bool isPluginUnused) {
    for (uint32_t place = 0; place < callbacks.size(); place++) {
        Callback& callback = callbacks[place];
        if (callback.filter == filter) {
            callback.filter = nullptr;
        }
        if (isPluginUnused && callback.plugin == filter->entry) {
            callback.plugin = nullptr;
            const bool isTimer = (callback.flags & (PollFlagRead | PollFlagWrite)) == 0;
            Remove(HandleOf(place), isTimer ? PollEventTimer : PollEventDevice);
        }
    }
}

void FiltLibQueueInit(FiltLibQueue* queue) {
    *queue = {.head = nullptr, .lock = QueueLock()};
}

void FiltLibQueueEnqueue(FiltLibQueue* queue, void* element) {
    const MXUserExclGuard guard(queue->lock);
    static_cast<QueueElement*>(element)->next = static_cast<QueueElement*>(queue->head);
    queue->head = element;
}

void* FiltLibQueueDequeue(FiltLibQueue* queue) {
    const MXUserExclGuard guard(queue->lock);
    void* element = queue->head;
    if (element != nullptr) {
        queue->head = static_cast<QueueElement*>(element)->next;
    }
    return element;
}

const DULSE_PollApiV1 dulsePollApiV1 = {
    .Add = FiltLibAddPollCallback,
    .Remove = FiltLibRemovePollCallback,
};

const DULSE_TimerApiV1 dulseTimerApiV1 = {
    .Add = FiltLibAddTimer,
    .Remove = FiltLibRemoveTimer,
};

const DULSE_WorkApiV1 dulseWorkApiV1 = {
    .AllocateGroup = FiltLibAllocateWorkGroup,
    .FreeGroup = FiltLibFreeWorkGroup,
    .WaitForGroup = Worker_WaitForGroup,
    .Queue = FiltLibQueueWork,
};
