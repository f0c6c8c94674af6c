// What threads hand to a callback of the poll loop without a lock.
#pragma once

#include <sched.h>

#include <atomic>

#include "thread/mxUser.h"

// Records on their way. Any thread may post them, one at a time takes them.
template <typename Record>  // with a member `next`
class Inbox {
public:
    // The event polls readable as long as there is something to take. It stays the caller's.
    explicit Inbox(MXUserEvent* event) : mEvent(event) {}

    MXUserEvent* event() const {
        return mEvent;
    }

    void Post(Record* record) {
        record->next = mNewest.load(std::memory_order_relaxed);
        while (!mNewest.compare_exchange_weak(record->next, record)) {
        }
        Signal();
    }

    // All that have come, the oldest first and linked by `next`.
    Record* Take() {
        Record* oldest = nullptr;
        Record* record = mNewest.load() != nullptr ? mNewest.exchange(nullptr) : nullptr;
        while (record != nullptr) {
            Record* const older = record->next;
            record->next = oldest;
            oldest = record;
            record = older;
        }
        return oldest;
    }

    // The poll loop's callback for the event. `deliver` serves what is there, and returns whether
    // there was anything.
    template <typename Deliver>
    void Serve(const Deliver& deliver) {
        // Where one record comes, the next is near: to look for it a little longer takes less than
        // to be woken for it. But others wait for the poll loop, too.
        constexpr int maxLooks = 8;
        constexpr int maxRounds = 512;
        int looks = 0;
        for (int round = 0; round < maxRounds && looks < maxLooks; round++) {
            looks = deliver() ? 0 : looks + 1;
            sched_yield();
        }
        MXUser_TryWaitEvent(mEvent);
        mSignalled = false;
        if (mNewest.load() != nullptr) {  // posted while the event counted as signalled
            Signal();
        }
    }

private:
    void Signal() {
        if (!mSignalled.load() && !mSignalled.exchange(true)) {
            MXUser_SignalEvent(mEvent);
        }
    }

    MXUserEvent* const mEvent;
    std::atomic<bool> mSignalled = false;
    std::atomic<Record*> mNewest = nullptr;
};
