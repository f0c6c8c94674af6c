// The turns of the default poll loop: main-loop callbacks, timers, descriptors.
#include <errno.h>
#include <fcntl.h>
#include <poll.h>

#include <algorithm>
#include <span>

#include "base/hostType.h"
#include "base/verify.h"
#include "thread/pollInt.h"

namespace {

// Times are in microseconds.
constexpr int64_t earlyPeriodic = 2000;  // periodic timers may run this much before they are due

int64_t Now() {
    return static_cast<int64_t>(Hostinfo_SystemTimerNS() / 1000);
}

// Entries that a loop means to run. It holds a reference on each, because the state's lock is
// released between them.
class Collected {
public:
    explicit Collected(PollDefaultState* state) : mState(state) {}

    void Add(PollEntry* entry) {
        // What finds no room is still ready at the next turn.
        if (mCount < pollEntryLimit) {
            entry->references++;
            mEntries[mCount++] = entry;
        }
    }
    // TRUE when none of them could run, because others have held their locks for a while.
    bool Run();

private:
    PollDefaultState* const mState;
    size_t mCount = 0;
    PollEntry* mEntries[pollEntryLimit];
};

// FALSE while others hold the entry's lock.
bool TakeLock(PollEntry* entry) {
    if (entry->lock != nullptr) {
        if (!MXUser_TryAcquireRecLock(entry->lock)) {
            entry->lockMisses++;
            return false;
        }
        MXUser_IncRefRecLock(entry->lock);  // the callback may drop the last one
    }
    entry->lockMisses = 0;
    return true;
}

// Calls the callback of an entry whose lock was taken. The entry may be gone afterwards.
void Call(PollDefaultState* state, const PollEntry* entry) {
    const PollEntry call = *entry;
    MXUser_ReleaseExclLock(state->lock);
    if (state->options.wrapper != nullptr) {
        state->options.wrapper(call.callback, call.clientData, state->options.wrapperData);
    } else {
        call.callback(call.clientData);
    }
    if (call.lock != nullptr) {
        MXUser_ReleaseRecLock(call.lock);
        MXUser_DecRefRecLock(call.lock);
    }
    MXUser_AcquireExclLock(state->lock);
}

bool Collected::Run() {
    constexpr uint32_t patience = 10;
    bool areStuck = mCount != 0;
    for (PollEntry* entry : std::span(mEntries, mCount)) {
        if (entry->queued && TakeLock(entry)) {
            if (!entry->isPeriodic()) {
                mState->Dequeue(entry);
            }
            Call(mState, entry);
            areStuck = false;
        }
        areStuck &= entry->lockMisses > patience;
        mState->DropReference(entry);
    }
    return areStuck;
}

void RunMainLoopCallbacks(PollDefaultState* state, uint32_t pollClass) {
    Collected callbacks(state);
    for (PollEntry* entry = state->QueueOf(PollEventMainLoop); entry; entry = entry->next) {
        if (entry->isIn(pollClass)) {
            callbacks.Add(entry);
        }
    }
    callbacks.Run();
}

void Repeat(PollDefaultState* state, PollEntry* entry, int64_t position) {
    entry->references++;
    state->Dequeue(entry);
    entry->position = position;
    state->Enqueue(entry);
    state->DropReference(entry);
}

void RunTimers(PollDefaultState* state, uint32_t pollClass) {
    const int64_t now = Now();
    const uint64_t walk = ++state->timerWalks;
    PollEntry* entry = state->QueueOf(PollEventTimer);
    while (entry != nullptr && entry->position <= now + earlyPeriodic) {
        // However short its period, a timer runs once in a walk.
        const bool due = entry->isPeriodic() ? entry->lastWalk < walk : entry->position <= now;
        if (!entry->isIn(pollClass) || !due) {
            entry = entry->next;
        } else if (TakeLock(entry)) {
            if (entry->isPeriodic()) {
                entry->lastWalk = walk;
                entry->backOff = 0;
                Repeat(state, entry, now + entry->info);
            } else {
                state->Dequeue(entry);
            }
            Call(state, entry);
            entry = state->QueueOf(PollEventTimer);  // the callback may have changed everything
        } else if (now - entry->position > 1000000 && entry->lockMisses > 10) {
            entry = entry->next;  // no longer keeps the others waiting
        } else {
            return;
        }
    }
}

// How long to wait when the first timer is late because others hold its lock: now and then a
// millisecond, once it has been tried often enough.
int64_t BackOff(PollEntry* timer, int64_t now) {
    constexpr int64_t pause = 1000;
    constexpr int64_t shortest = 300;
    if (timer->lockMisses % 10 == 0 && timer->backOff + shortest < now) {
        timer->backOff = now + pause;
        return pause;
    }
    return timer->backOff >= now + shortest ? timer->backOff - now : 0;
}

int64_t TimeToWait(PollDefaultState* state, uint32_t pollClass, int64_t timeout) {
    PollEntry* timer = state->QueueOf(PollEventTimer);
    while (timer != nullptr && !timer->isIn(pollClass)) {
        timer = timer->next;
    }
    if (timeout == 0 || timer == nullptr) {
        return timeout;
    }
    const int64_t now = Now();
    const bool isStuck = now - timer->position > 1000 && timer->lockMisses > 100;
    return std::min(timeout,
                    isStuck ? BackOff(timer, now) : std::max<int64_t>(timer->position - now, 0));
}

void LogDescriptors(PollDefaultState* state, uint32_t pollClass) {
    for (const PollSlot& slot : state->tables[pollClass].slots) {
        Log("POLL fds %d: %c%c\n", slot.fd, slot.reader ? 'r' : '-', slot.writer ? 'w' : '-');
    }
    Log("POLL class %d\n", pollClass);
    for (PollEntry* entry = state->QueueOf(PollEventDevice); entry; entry = entry->next) {
        Log("POLL func %p(%p) flags %#x count %d onQueue %d handle %ld %s\n",
            reinterpret_cast<void*>(entry->callback), entry->clientData, entry->flags,
            entry->references, entry->queued, entry->info,
            fcntl(static_cast<int>(entry->info), F_GETFD) == -1 ? "bad" : "good");
    }
}

void* CallbackOf(const PollEntry* entry) {
    return entry == nullptr ? nullptr : reinterpret_cast<void*>(entry->callback);
}

void RemoveInvalid(PollDefaultState* state, const PollSlot& slot, const pollfd& polled) {
    const PollEntry* speaker = slot.reader != nullptr ? slot.reader : slot.writer;
    if ((speaker->flags & PollFlagQuietInvalidFd) == 0) {
        Log("POLL invalid fd %d events %#x revents %#x reader cbFn %p writer cbFn %p\n", polled.fd,
            polled.events, polled.revents, CallbackOf(slot.reader), CallbackOf(slot.writer));
    }
    for (PollEntry* entry : {slot.reader, slot.writer}) {
        if (entry != nullptr && entry->queued) {
            Log("POLL: deleting entry %p for invalid fd %d\n", static_cast<void*>(entry),
                polled.fd);
            state->Dequeue(entry);
        }
    }
}

// Lets others have the processor for a moment, or until somebody wakes the loop.
void Pause(PollDefaultState* state, uint32_t pollClass) {
    PollWake& wake = state->WakeOf(pollClass);
    pollfd polled = {wake.fd(), POLLIN, 0};
    const uint64_t entered = wake.Enter();
    MXUser_ReleaseExclLock(state->lock);
    poll(&polled, 1, 1);
    MXUser_AcquireExclLock(state->lock);
    wake.Leave(entered);
}

// Waits until a descriptor of the class is ready, at most for the given time, and runs the
// callbacks of those that are.
void PollDescriptors(PollDefaultState* state, uint32_t pollClass, int64_t timeToWait) {
    PollTable& table = state->tables[pollClass];
    const size_t count = table.slots.size();
    if (timeToWait == 0 && count == 0) {
        return;
    }
    pollfd polled[pollEntryLimit + 1];
    for (size_t i = 0; i < count; i++) {
        const PollSlot& slot = table.slots[i];
        const int events = (slot.reader ? POLLIN : 0) | (slot.writer ? POLLOUT : 0);
        polled[i] = {slot.fd, static_cast<short>(events), 0};
    }
    PollWake& wake = state->WakeOf(pollClass);
    polled[count] = {wake.fd(), POLLIN, 0};

    const uint64_t generation = table.generation;
    const uint64_t entered = wake.Enter();
    MXUser_ReleaseExclLock(state->lock);
    int ready = poll(polled, count + 1, static_cast<int>((timeToWait + 999) / 1000));
    const int error = errno;
    MXUser_AcquireExclLock(state->lock);
    wake.Leave(entered);
    if (ready == -1 && error == EBADF) {
        LogDescriptors(state, pollClass);
        VERIFY(error != EBADF);
    }
    if (ready <= 0 || table.generation != generation) {
        return;  // the next turn asks about the new descriptors
    }

    ready -= polled[count].revents != 0;
    Collected callbacks(state);
    size_t end = 0;
    for (; ready > 0; end++) {
        const PollSlot& slot = table.slots[end];
        const short events = polled[end].revents;
        ready -= events != 0;
        const bool read = slot.reader != nullptr && events & (POLLIN | POLLERR | POLLHUP);
        const bool write = slot.writer != nullptr && events & (POLLOUT | POLLERR | POLLHUP);
        if (read) {
            callbacks.Add(slot.reader);
        }
        if (write && !(read && slot.writer == slot.reader)) {
            callbacks.Add(slot.writer);
        }
    }
    // From the end, because a removal fills its slot with the last one.
    while (end-- > 0) {
        if (polled[end].revents & POLLNVAL) {
            RemoveInvalid(state, PollSlot(table.slots[end]), polled[end]);
        }
    }
    if (callbacks.Run()) {
        Pause(state, pollClass);  // their descriptors stay ready, and no wait would wait
    }
}

bool IsSet(const bool* exitFlag) {
    return exitFlag != nullptr && __atomic_load_n(exitFlag, __ATOMIC_ACQUIRE);
}

}  // namespace

void PollDefaultLoopTimeout(bool loop, bool* exitFlag, uint32_t pollClass, int32_t timeoutUs) {
    if (IsSet(exitFlag)) {
        Log("Poll: Asked to return before even starting!\n");
        return;
    }
    VERIFY(pollClass < pollClassCount);
    PollDefaultState* state = pollDefaultState;
    const MXUserExclGuard locked(state->lock);
    do {
        RunMainLoopCallbacks(state, pollClass);
        if (IsSet(exitFlag)) {
            return;
        }
        MXUser_ReleaseExclLock(state->lock);  // whoever waits to register something gets in
        MXUser_AcquireExclLock(state->lock);
        RunTimers(state, pollClass);
        if (IsSet(exitFlag)) {
            return;
        }
        PollDescriptors(state, pollClass, TimeToWait(state, pollClass, timeoutUs));
    } while (loop && !IsSet(exitFlag));
}
