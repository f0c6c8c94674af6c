/*
 * Tests a queue whose waiters each get a descriptor that turns readable on a wake. One sequence of
 * numbered steps runs without a path, with a path, and in a child process after event descriptors
 * are refused. A second test lets three threads wait while the main thread publishes and wakes, to
 * show that no wake is lost between adding and sleeping.
 */
#include "thread/syncWaitQ.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <stdlib.h>

#include <atomic>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "support/refuseEventFds.h"
#include "support/tempDir.h"

namespace {

// With the default timeout of 0 this only looks and never blocks. Nothing is read from the
// descriptor, so a readable one stays so for later checks.
bool Readable(int descriptor, int milliseconds = 0) {
    pollfd handle = {descriptor, POLLIN, 0};
    return poll(&handle, 1, milliseconds) == 1;
}

// The number of the first step that goes wrong, or 0.
int WakesThoseAdded(const char* pathName) {
    SyncWaitQ queue;
    if (!SyncWaitQ_Init(&queue, pathName) || !SyncWaitQ_WakeUp(&queue)) {
        return 1;
    }
    const int first = SyncWaitQ_Add(&queue);
    const int second = SyncWaitQ_Add(&queue);
    if (first == -1 || second == -1 || Readable(first)) {
        return 2;
    }
    if (!SyncWaitQ_WakeUp(&queue) || !Readable(first) || !Readable(second)) {
        return 3;
    }
    // A waiter added after a wake must not see that earlier wake.
    const int late = SyncWaitQ_Add(&queue);
    if (late == -1 || Readable(late)) {
        return 4;
    }
    if (!SyncWaitQ_Remove(&queue, first) || !SyncWaitQ_Remove(&queue, second) ||
        !SyncWaitQ_Remove(&queue, late)) {
        return 5;
    }
    if (!SyncWaitQ_WakeUp(&queue)) {  // with nobody left to read it
        return 6;
    }
    // Leaves a waiter in place so that the queue is destroyed while not empty; removing from it
    // afterwards has to fail.
    SyncWaitQ_Add(&queue);
    SyncWaitQ_Destroy(&queue);
    return SyncWaitQ_Remove(&queue, 0) ? 7 : 0;
}

TEST(SyncWaitQ, WakesThoseAdded) {
    const TempDir folder;
    EXPECT_EQ(WakesThoseAdded(nullptr), 0);
    EXPECT_EQ(WakesThoseAdded((folder / "queue").c_str()), 0);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    // The refusal stays confined to the child process. Its exit code is the number of the failed
    // step, or 8 if RefuseEventFds returns false.
    EXPECT_EXIT(exit(RefuseEventFds() ? WakesThoseAdded(nullptr) : 8), testing::ExitedWithCode(0),
                "");
}

TEST(SyncWaitQ, NobodySleepsThroughAWake) {
    SyncWaitQ queue;
    ASSERT_TRUE(SyncWaitQ_Init(&queue, nullptr));
    constexpr int rounds = 2000;
    std::atomic<int> published = 0;
    std::atomic<int> seen[3] = {};
    std::vector<std::thread> waiters;
    for (auto& mine : seen) {
        waiters.emplace_back([&] {
            while (mine < rounds) {
                // Adding comes before the comparison. If published goes from 5 to 6 before the
                // add, the comparison with 5 skips the sleep; if it does so later, the wake
                // reaches the descriptor. In the reverse order a wake could fall in between and be
                // missed.
                const int descriptor = SyncWaitQ_Add(&queue);
                if (published == mine) {
                    ASSERT_TRUE(Readable(descriptor, 20000));
                }
                mine = published.load();
                SyncWaitQ_Remove(&queue, descriptor);
            }
        });
    }
    for (int i = 0; i < rounds; i++) {
        // Counting before waking matters: a waiter woken first could still read the old count, and
        // after the last round no further wake would come.
        published++;
        ASSERT_TRUE(SyncWaitQ_WakeUp(&queue));
    }
    for (auto& waiter : waiters) {
        waiter.join();
    }
    SyncWaitQ_Destroy(&queue);
}

}  // namespace
