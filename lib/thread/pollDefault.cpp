// Registration and removal of callbacks in the default poll implementation.
#include <algorithm>
#include <bit>

#include "base/hostType.h"
#include "base/verify.h"
#include "thread/pollInt.h"

// Keeps the registered callbacks in one state object, under one lock. An entry goes into the queue
// of its type, sorted by position, and a device entry also into the descriptor table of each of
// its classes. Registering takes an entry from the free list, fills it, enters it and wakes a
// waiting loop if needed; removal searches the queue and undoes this. Entries are counted by
// reference and return to the free list when the last one goes. The state exists only between Init
// and Exit.
PollDefaultState* pollDefaultState;

namespace {

// Kept outside the state because options are set before it exists; DefaultInit copies them.
PollOptions nextOptions;

PollSlot* FindSlot(PollTable& table, int fd) {
    const auto slot = std::find_if(table.slots.begin(), table.slots.end(),
                                   [fd](const PollSlot& each) { return each.fd == fd; });
    return slot == table.slots.end() ? nullptr : &*slot;
}

// Makes the entry the reader or writer, or both, of its descriptor in all its classes. FALSE, with
// nothing changed, when one of them is full.
bool AddToTables(PollDefaultState* state, PollEntry* entry) {
    const int fd = static_cast<int>(entry->info);
    for (uint32_t c = 0; c < pollClassCount; c++) {
        PollTable& table = state->tables[c];
        // All classes are checked before any table changes, so a full class 1 can't leave the
        // entry in class 0 alone. A descriptor that already has a slot needs no new one and passes
        // even when the table is full.
        if (entry->isIn(c) && table.slots.size() >= pollEntryLimit &&
            FindSlot(table, fd) == nullptr) {
            Warning("POLL: reached limit of %d events in class %d\n", int{pollEntryLimit}, c);
            return false;
        }
    }
    if ((entry->flags & (PollFlagRead | PollFlagWrite)) == 0) {
        return true;
    }
    for (uint32_t c = 0; c < pollClassCount; c++) {
        if (!entry->isIn(c)) {
            continue;
        }
        PollTable& table = state->tables[c];
        PollSlot* slot = FindSlot(table, fd);
        if (slot == nullptr) {
            slot = &table.slots.emplace_back(PollSlot{.fd = fd});
        }
        if (entry->flags & PollFlagRead) {
            // An earlier reader is only displaced: its entry stays in the queue until it is
            // removed, and RemoveFromTables then finds that the slot no longer names it.
            slot->reader = entry;
        }
        if (entry->flags & PollFlagWrite) {
            slot->writer = entry;
        }
        table.generation++;
    }
    return true;
}

void RemoveFromTables(PollDefaultState* state, const PollEntry* entry) {
    for (uint32_t c = 0; c < pollClassCount; c++) {
        PollTable& table = state->tables[c];
        PollSlot* slot = entry->isIn(c) ? FindSlot(table, static_cast<int>(entry->info)) : nullptr;
        if (slot == nullptr || (slot->reader != entry && slot->writer != entry)) {
            continue;  // a later registration took its place
        }
        slot->reader = slot->reader == entry ? nullptr : slot->reader;
        slot->writer = slot->writer == entry ? nullptr : slot->writer;
        if (slot->reader == nullptr && slot->writer == nullptr) {
            *slot = table.slots.back();
            // The last slot has filled the gap, so the order of slots changes with removals.
            // FindSlot searches them all and doesn't depend on it.
            table.slots.pop_back();
        }
        table.generation++;
    }
}

PollEntry* NewEntry(PollDefaultState* state) {
    PollEntry* entry = state->freeEntries;
    if (entry == nullptr) {
        // Each entry is an allocation of its own, owned by `entries` until the state is deleted,
        // so its address stays valid as more are added. A reused one still has its old contents,
        // which the caller overwrites.
        return state->entries.emplace_back(std::make_unique<PollEntry>()).get();
    }
    state->freeEntries = entry->next;
    return entry;
}

uint32_t LowestClass(PollClassSet classes) {
    // The number of the lowest set bit: 0b101000 gives 3. An empty set gives 32, which is no
    // class; DefaultCallback stops on it and DefaultNotifyChange does nothing.
    return static_cast<uint32_t>(std::countr_zero(classes));
}

// Only these two have somebody to wake.
bool CanWake(uint32_t pollClass) {
    return pollClass == 0 || pollClass == pollClassCount - 1;
}

void WakeWaiting(PollDefaultState* state, uint32_t pollClass) {
    if (CanWake(pollClass) && state->WakeOf(pollClass).isAwaited()) {
        state->WakeOf(pollClass).Wake();
    }
}

// The entry must be in the queue already, or the walk would run off the end. The queue is sorted
// by time, so the first entry of the class is the next one due. With a timer at 500, a new one at
// 300 is first, but one at 800 is not and needs no wake, as the wait ends before it anyway.
bool IsFirstTimerOf(const PollDefaultState* state, const PollEntry* entry, uint32_t pollClass) {
    const PollEntry* first = state->queues[PollEventTimer - 1];
    while (first != entry && !first->isIn(pollClass)) {
        first = first->next;
    }
    return first == entry;
}

void DefaultInit(void) {
    auto* state = new PollDefaultState{.lock = MXUser_CreateExclLock("pollDefaultLock", 0xF0007050),
                                       .options = nextOptions};
    if (!state->commonWake.Open() || !state->lastClassWake.Open()) {
        NOT_IMPLEMENTED();
    }
    // Published last, when both wakes are open.
    pollDefaultState = state;
}

void DefaultExit(void) {
    PollDefaultState* state = pollDefaultState;
    pollDefaultState = nullptr;
    state->commonWake.Close();
    state->lastClassWake.Close();
    MXUser_DestroyExclLock(state->lock);
    // Frees all entries, also those still registered, without calling them. No loop or other call
    // may still be using the state.
    delete state;
}

uint32_t DefaultCallback(PollClassSet classes, uint32_t flags, PollerFunction callback,
                         void* clientData, PollEventType type, int64_t info, MXUserRecLock* lock) {
    // The type picks the queue, so it must be in range before anything is looked up.
    VERIFY(type >= PollEventTimer && type <= PollEventMainLoop);
    const uint32_t lowestClass = LowestClass(classes);
    VERIFY(lowestClass < pollClassCount);
    PollDefaultState* state = pollDefaultState;
    const MXUserExclGuard locked(state->lock);
    // Checked before an entry is taken, so there is nothing to give back.
    if (type == PollEventMainLoop && state->mainLoopCount == pollEntryLimit) {
        return POLL_LIMIT_REACHED;
    }
    PollEntry* entry = NewEntry(state);
    *entry = {.type = type,
              .classes = classes,
              .flags = flags,
              .callback = callback,
              .clientData = clientData,
              .lock = lock,
              .info = info};
    bool wake = false;
    switch (type) {
        case PollEventTimer:
            entry->info = std::min(info, INT64_MAX / 2);  // a sum of two times must fit
            // Position is the due time in microseconds: at 7000000000 ns a delay of 250000 gives
            // 7250000.
            entry->position = static_cast<int64_t>(Hostinfo_SystemTimerNS() / 1000) + entry->info;
            break;
        case PollEventMainLoop:
            // A running sum places later registrations behind earlier ones: infos of 10 and then 5
            // give 10 and 15. An info of 0 gives position 0, ahead of both.
            entry->position = info == 0 ? 0 : state->mainLoopKey += info;
            state->mainLoopCount++;
            break;
        case PollEventDevice:
            if (!AddToTables(state, entry)) {
                // Put back by hand, since Enqueue has not counted a reference yet and
                // DropReference would have none to drop.
                entry->next = state->freeEntries;
                state->freeEntries = entry;
                return POLL_LIMIT_REACHED;
            }
            wake = true;
            break;
    }
    state->Enqueue(entry);
    // A new descriptor wakes the loop whatever is queued, a timer only if it is now the next one
    // due; a main loop entry wakes nobody. Only the lowest class of the set is considered.
    if (wake || (type == PollEventTimer && IsFirstTimerOf(state, entry, lowestClass))) {
        WakeWaiting(state, lowestClass);
    }
    return POLL_REGISTERED;
}

// Removes the entry nearest the front of the queue that `matches` accepts. The predicate runs
// under the state's lock and is not called again once it has accepted, so it may pass out what it
// found.
template <typename Matches>
bool RemoveFirst(PollEventType type, const Matches& matches) {
    VERIFY(type >= PollEventTimer && type <= PollEventMainLoop);
    PollDefaultState* state = pollDefaultState;
    const MXUserExclGuard locked(state->lock);
    PollEntry* entry = state->QueueOf(type);
    while (entry != nullptr && !matches(entry)) {
        entry = entry->next;
    }
    if (entry == nullptr) {
        return false;
    }
    // Read first, because Dequeue may hand the entry to the free list.
    const uint32_t lowestClass = LowestClass(entry->classes);
    state->Dequeue(entry);
    if (type == PollEventDevice) {
        // A loop that waits for the descriptor would keep open what the caller is about to close.
        WakeWaiting(state, lowestClass);
    }
    return true;
}

bool DefaultCallbackRemove(PollClassSet classes, uint32_t flags, PollerFunction callback,
                           void* clientData, PollEventType type) {
    return RemoveFirst(type, [=](const PollEntry* entry) {
        return entry->callback == callback && entry->classes == classes && entry->flags == flags &&
               entry->clientData == clientData;
    });
}

bool DefaultCallbackRemoveOneByCB(PollClassSet classes, uint32_t flags, PollerFunction callback,
                                  PollEventType type, void** clientData) {
    return RemoveFirst(type, [=](const PollEntry* entry) {
        const bool found =
            entry->callback == callback && entry->classes == classes && entry->flags == flags;
        // Without a match the caller's variable keeps its value.
        if (found) {
            *clientData = entry->clientData;
        }
        return found;
    });
}

bool DefaultLockingEnabled(void) {
    return true;
}

void DefaultNotifyChange(PollClassSet classes) {
    PollDefaultState* state = pollDefaultState;
    const uint32_t lowestClass = LowestClass(classes);
    if (CanWake(lowestClass)) {
        const MXUserExclGuard locked(state->lock);
        // Unlike WakeWaiting, this doesn't ask whether a loop is waiting.
        state->WakeOf(lowestClass).Wake();
    }
}

}  // namespace

void PollDefaultState::Enqueue(PollEntry* entry) {
    PollEntry** place = &QueueOf(entry->type);
    // Stops at the first entry that isn't earlier, so among equal positions the newest comes
    // first: 20 added to 10 and 20 lands between them. Walking over the links themselves makes the
    // head no special case.
    while (*place != nullptr && (*place)->position < entry->position) {
        place = &(*place)->next;
    }
    entry->next = *place;
    *place = entry;
    entry->queued = true;
    entry->references++;
}

void PollDefaultState::Dequeue(PollEntry* entry) {
    PollEntry** place = &QueueOf(entry->type);
    // The entry must be queued; the loop has no other end.
    while (*place != entry) {
        place = &(*place)->next;
    }
    *place = entry->next;
    entry->queued = false;
    if (entry->type == PollEventDevice) {
        RemoveFromTables(this, entry);
    } else if (entry->type == PollEventMainLoop) {
        mainLoopCount--;
    }
    // Last, as the steps above still read the entry. If a reference is left elsewhere, the entry
    // stays intact with `queued` FALSE until that one is dropped too.
    DropReference(entry);
}

void PollDefaultState::DropReference(PollEntry* entry) {
    if (--entry->references == 0) {
        entry->next = freeEntries;
        freeEntries = entry;
    }
}

void PollDefaultSetOptions(const PollOptions& options) {
    nextOptions = options;
}

// A constant with static lifetime, so it meets the rule that the table stays until Poll_Exit.
const PollImpl gPollDefaultImpl = {
    .Init = DefaultInit,
    .Exit = DefaultExit,
    .LoopTimeout = PollDefaultLoopTimeout,
    .Callback = DefaultCallback,
    .CallbackRemove = DefaultCallbackRemove,
    .CallbackRemoveOneByCB = DefaultCallbackRemoveOneByCB,
    .LockingEnabled = DefaultLockingEnabled,
    .NotifyChange = DefaultNotifyChange,
};
