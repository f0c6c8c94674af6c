// A poll loop on a thread of its own, a lock for its callbacks, and a way to wait for them.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <thread>

#include "net/asyncSocket.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

class PollThread {
public:
    PollThread() : mLock(MXUser_CreateRecLock("test", 0)) {
        Poll_InitDefault();
        mThread = std::thread([this] { Poll_Loop(true, &mStop, 0); });
    }
    ~PollThread() {
        __atomic_store_n(&mStop, true, __ATOMIC_RELEASE);
        Poll_NotifyChange(1);
        mThread.join();
        Poll_Exit();
        MXUser_DestroyRecLock(mLock);
    }
    PollThread(const PollThread&) = delete;
    PollThread& operator=(const PollThread&) = delete;

    MXUserRecLock* lock() const {
        return mLock;
    }
    AsyncSocketPollParams params() const {
        return {.lock = mLock};
    }

    // Looks at the condition under the lock until it holds, for half a minute at most.
    bool WaitFor(const std::function<bool()>& condition) const {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (std::chrono::steady_clock::now() < end) {
            {
                const MXUserRecGuard locked(mLock);
                if (condition()) {
                    return true;
                }
            }
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
        return false;
    }

private:
    MXUserRecLock* mLock;
    bool mStop = false;
    std::thread mThread;
};
