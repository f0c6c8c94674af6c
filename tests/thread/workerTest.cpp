/*
 * Exercises a pool of worker threads whose items consist of work and an optional completion. Work
 * runs on a pool thread or on a thread that waits for it; completions run on the waiter or when
 * the poll loop is turned. The fixture starts the poll loop before the pool and stops them in
 * reverse order. The tests cover waiting by group, class and item, thread limits, operation ids,
 * start and end of the pool, and chains in which completions queue more work.
 */
#include "thread/worker.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "platform/hostRuntime.h"
#include "support/action.h"
#include "support/logCapture.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

namespace {

// Sleeps 1 ms between tries, so it gives up after roughly ten seconds or a little more. A failed
// assertion leaves only this function: the failure is recorded and the caller carries on.
void WaitUntil(const std::function<bool()>& condition) {
    for (int i = 0; i < 10000 && !condition(); i++) {
        usleep(1000);
    }
    ASSERT_TRUE(condition());
}

// A pool whose completions run when the test turns the poll loop.
class WorkerTest : public testing::Test {
protected:
    WorkerTest() {
        Poll_InitDefault();
        // An ASSERT macro cannot be used in a constructor, because it returns from the function on
        // failure.
        EXPECT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
    }
    ~WorkerTest() override {
        Worker_Exit();
        Poll_Exit();
    }
};

TEST_F(WorkerTest, WorkRunsInThePoolAndCompletesOnThePollLoop) {
    WorkerGroup* group = Worker_AllocateGroupExImpl(1, 0, "test");
    // Atomic because a pool thread writes it while this thread goes on; completer is written by
    // the thread that turns the loop, which is this one.
    std::atomic<VThreadID> worker = 0;
    VThreadID completer = 0;
    Action work = [&] { worker = VThreadBase_CurID(); };
    Action done = [&] { completer = VThreadBase_CurID(); };
    Worker_Queue(group, WORKER_NO_CLASS, Act, &work, Act, &done);
    for (int i = 0; i < 100 && completer == 0; i++) {
        Poll_LoopTimeout(false, nullptr, 0, 100000);
    }
    EXPECT_TRUE(Worker_IsWorker(worker));
    EXPECT_FALSE(Worker_IsWorker(completer));
    EXPECT_EQ(completer, VThreadBase_CurID());
    EXPECT_FALSE(Worker_WaitForGroup(group));
    Worker_FreeGroup(group);
}

TEST_F(WorkerTest, AWaiterTakesItsOwnWorkWhenTheGroupIsBusy) {
    WorkerGroup* group = Worker_AllocateGroupExImpl(1, 0, "test");
    std::atomic<int> running = 0;
    std::atomic<bool> release = false;
    Action block = [&] {
        running++;
        WaitUntil([&] { return release.load(); });
    };
    Worker_Queue(group, WORKER_NO_CLASS, Act, &block, nullptr, nullptr);
    // The block must already hold the group's single slot. Otherwise a pool thread could take the
    // items queued below, and the trace would no longer be written by this thread alone.
    WaitUntil([&] { return running == 1; });

    const uint64_t itemClass = Worker_GetClass();
    // Nothing is queued in the class yet, and a wait that finds nothing returns false.
    EXPECT_FALSE(Worker_WaitForClass(itemClass));
    std::string trace;
    Action work = [&] { trace += 'w'; };
    Action done = [&] { trace += 'd'; };
    Worker_Queue(group, itemClass, Act, &work, Act, &done);
    Worker_Queue(group, itemClass, Act, &work, Act, &done);
    EXPECT_TRUE(Worker_WaitForClass(itemClass));
    // The waiter runs the work of both items before either completion, hence "wwdd" and not
    // "wdwd". Waiting for a single item then adds "wd".
    EXPECT_EQ(trace, "wwdd");
    WorkerItem* item = Worker_Queue(group, itemClass, Act, &work, Act, &done);
    EXPECT_TRUE(Worker_WaitForTag(item));
    EXPECT_EQ(trace, "wwddwd");

    // Must come before the wait for the group, which includes the blocking item.
    release = true;
    EXPECT_TRUE(Worker_WaitForGroup(group));
    Worker_FreeGroup(group);
}

TEST_F(WorkerTest, ThreadsStayWithinTheLimitAndTheMaximum) {
    Worker_SetThreadLimit(6);
    WorkerGroup* wide = Worker_AllocateGroupExImpl(16, 0, "wide");
    WorkerGroup* narrow = Worker_AllocateGroupExImpl(2, 0, "narrow");
    std::atomic<int> running = 0;
    std::atomic<bool> release = false;
    Action work = [&] {
        running++;
        WaitUntil([&] { return release.load(); });
        running--;
    };
    for (int i = 0; i < 10; i++) {
        Worker_Queue(narrow, 0, Act, &work, nullptr, nullptr);
    }
    // The narrow group has to fill its two slots first. The wide one then gets the remaining four
    // of the limit of 6, though its own maximum is 16.
    WaitUntil([&] { return running == 2; });
    for (int i = 0; i < 10; i++) {
        Worker_Queue(wide, 0, Act, &work, nullptr, nullptr);
    }
    WaitUntil([&] { return running == 6; });
    // WaitUntil returns as soon as six are running; the pause gives a surplus seventh time to show
    // up.
    usleep(20000);
    EXPECT_EQ(running, 6);
    release = true;
    Worker_WaitForGroup(narrow);
    Worker_WaitForGroup(wide);
    Worker_FreeGroup(narrow);
    Worker_FreeGroup(wide);
}

TEST_F(WorkerTest, SomeGroupsLeaveCompletionsToThePollLoop) {
    WorkerGroup* group = Worker_AllocateGroupExImpl(1, WORKER_GROUP_COMPLETE_ON_POLL, "test");
    int completed = 0;
    Action work = [] {};
    Action done = [&] { completed++; };
    Worker_Queue(group, 0, Act, &work, Act, &done);
    // The wait runs or awaits the work but leaves the completion queued, so the count stays 0
    // until the loop is turned.
    Worker_WaitForGroup(group);
    EXPECT_EQ(completed, 0);
    Poll_LoopTimeout(false, nullptr, 1, 1000000);
    EXPECT_EQ(completed, 1);
    Worker_FreeGroup(group);
}

// As the host's operation ids are used: work carries the id of the thread that queued it.
TEST_F(WorkerTest, WorkCarriesTheOperationOfItsCaller) {
    // Static, because the functions registered below are plain function pointers and their lambdas
    // cannot capture.
    static std::string current;
    static std::string seen;
    seen.clear();
    Worker_RegisterOpIDFunctions([]() -> const char* { return "op-7"; },
                                 [](const char* id) { current = id; }, [] { current.clear(); });
    WorkerGroup* group = Worker_AllocateGroupExImpl(0, 0, "test");  // only waiters run its work
    Action note = [] { seen += current + ";"; };
    Worker_Queue(group, 0, Act, &note, Act, &note);
    // The getter is taken away before any work has run. The first item still shows "op-7", so the
    // id is fetched when work is queued and not when it runs.
    Worker_RegisterOpIDFunctions(
        nullptr, [](const char* id) { current = id; }, [] { current.clear(); });
    Worker_Queue(group, 0, Act, &note, nullptr, nullptr);
    Worker_WaitForGroup(group);
    // In order: the first work with its id, the second work without one, then the first item's
    // completion, which carries the id as well. The empty middle entry also shows that the id is
    // cleared after use.
    EXPECT_EQ(seen, "op-7;;op-7;");
    Worker_FreeGroup(group);
}

// At namespace scope because createLate is passed as a function pointer and so cannot capture it.
std::vector<std::thread> lateThreads;

TEST(Worker, TheEndWaitsForThreadsThatHaveNotBegun) {
    Poll_InitDefault();
    const auto createLate = [](VThreadStartFn main, void* thread, VThreadID*) {
        // Reports success at once, while main starts only 50 ms later, so Worker_Exit is called
        // before the thread has entered the pool's code. Copies are captured because the
        // parameters are gone by then.
        lateThreads.emplace_back([=] {
            usleep(50000);
            main(thread);
        });
        return true;
    };
    ASSERT_TRUE(Worker_Init(createLate, nullptr, nullptr));
    Worker_Exit();
    lateThreads[0].join();
    lateThreads.clear();

    const LogCapture log;
    // A creator that fails at once makes the start fail as a whole, so no Worker_Exit follows.
    EXPECT_FALSE(
        Worker_Init([](VThreadStartFn, void*, VThreadID*) { return false; }, nullptr, nullptr));
    EXPECT_TRUE(log.has("could not create the first worker thread"));
    Poll_Exit();
}

// Chains of work, each step queued by the completion of the one before it, as when a disk has to
// load a table first. Whoever waits for such a chain must see its end, also when the steps complete
// on the poll loop.
TEST(Worker, AWaitSeesWhatCompletionsQueue) {
    ASSERT_TRUE(HostRuntime_Start());
    WorkerGroup* group = Worker_AllocateGroupExImpl(3, 0, "test");
    std::vector<std::thread> callers;
    for (int t = 0; t < 4; t++) {
        callers.emplace_back([group] {
            for (int round = 0; round < 300; round++) {
                const uint64_t itemClass = Worker_GetClass();
                int stepsLeft = 4;
                // Both actions and the counter live on this round's stack and are used by
                // reference. If the wait returned before the chain ended, later steps would touch
                // dead variables.
                Action work = [] {};
                Action done = [&] {
                    // The counter goes 4, 3, 2, 1, 0 and the first three completions queue another
                    // item, so four items run per round. The class may look empty between two
                    // steps, but the wait must not end there.
                    if (--stepsLeft > 0) {
                        Worker_Queue(group, itemClass, Act, &work, Act, &done);
                    }
                };
                Worker_Queue(group, itemClass, Act, &work, Act, &done);
                Worker_WaitForClass(itemClass);
                ASSERT_EQ(stepsLeft, 0);
            }
        });
    }
    for (auto& caller : callers) {
        caller.join();
    }
    // All callers have been joined, so nobody can queue to the group any more, and the pool is
    // still running.
    Worker_FreeGroup(group);
    HostRuntime_Stop();
}

}  // namespace
