// The state of the default poll implementation, which registration and dispatch share.
//
// "pollDefaultLock" guards all of it, and is released only while a callback runs or a thread waits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "thread/mxUser.h"
#include "thread/poll.h"
#include "thread/wakeFdInt.h"

constexpr uint32_t pollClassCount = 6;
constexpr size_t pollEntryLimit = 4095;  // descriptors in a class, and main-loop callbacks

// One registration.
struct PollEntry {
    PollEntry* next;      // in its queue, or among the free ones
    uint32_t references;  // one of the queue, one of each loop that means to run it
    bool queued;          // an entry that isn't never runs
    PollEventType type;
    PollClassSet classes;
    uint32_t flags;
    PollerFunction callback;
    void* clientData;
    MXUserRecLock* lock;
    int64_t position;     // in its queue; of a timer the time in microseconds when it is due
    int64_t info;         // a timer's period, or a descriptor
    uint32_t lockMisses;  // how often in a row others held its lock
    int64_t backOff;      // of a timer that misses its lock: when to look again
    uint64_t lastWalk;    // of a timer: the latest pass over the timers that ran it

    bool isPeriodic() const {
        return (flags & PollFlagPeriodic) != 0;
    }
    bool isIn(uint32_t pollClass) const {
        return (classes >> pollClass & 1) != 0;
    }
};

// A descriptor of a class, with at least one of the two.
struct PollSlot {
    int fd;
    PollEntry* reader;
    PollEntry* writer;
};

struct PollTable {
    std::vector<PollSlot> slots;
    uint64_t generation = 0;  // changes with the slots
};

// Gets threads out of their wait. The descriptor stays readable until all have left that were in
// there at the latest call; who came later knows what it was about.
class PollWake {
public:
    bool Open() {
        return mFd.Open();
    }
    void Close() {
        mFd.Close();
    }
    int fd() const {
        return mFd.wait;
    }
    bool isAwaited() const {
        return mInside > 0;
    }

    void Wake() {
        mCalls++;
        mLeaving = mInside;
        if (!mPending) {
            mPending = mFd.Signal();
        }
    }
    // Round a wait; the result of the first goes to the second.
    uint64_t Enter() {
        mInside++;
        return mCalls;
    }
    void Leave(uint64_t entered) {
        mInside--;
        if (entered != mCalls) {
            mLeaving--;
        }
        if (mPending && mLeaving == 0) {
            mPending = !mFd.Take();
        }
    }

private:
    WakeFd mFd;
    uint32_t mInside = 0;
    uint32_t mLeaving = 0;
    uint64_t mCalls = 0;
    bool mPending = false;
};

struct PollDefaultState {
    MXUserExclLock* lock;
    PollOptions options;
    PollEntry* queues[3] = {};  // one for each type, by position; among equals the newest first
    PollTable tables[pollClassCount];
    PollWake commonWake;  // serves the classes 0 to 4, but only registrations in class 0 use it
    PollWake lastClassWake;
    int64_t mainLoopKey = 0;
    size_t mainLoopCount = 0;
    uint64_t timerWalks = 0;
    std::vector<std::unique_ptr<PollEntry>> entries;
    PollEntry* freeEntries = nullptr;

    PollEntry*& QueueOf(PollEventType type) {
        return queues[type - 1];
    }
    PollWake& WakeOf(uint32_t pollClass) {
        return pollClass == pollClassCount - 1 ? lastClassWake : commonWake;
    }

    // Puts the entry into its queue, at its position.
    void Enqueue(PollEntry* entry);
    // Takes it out again, as a removal does.
    void Dequeue(PollEntry* entry);
    void DropReference(PollEntry* entry);
};

extern PollDefaultState* pollDefaultState;
extern const PollImpl gPollDefaultImpl;

void PollDefaultSetOptions(const PollOptions& options);  // for the next Init
void PollDefaultLoopTimeout(bool loop, bool* exitFlag, uint32_t pollClass, int32_t timeoutUs);
