/*
 * Exercises the locks, condition variables, semaphores, events and barriers of MXUser, together
 * with their reports. Most tests create an object, use it from one or several threads and destroy
 * it again, and InThreads joins its threads before the results are compared. Misuse ends the
 * process, so those cases run as death tests in a child process and match the message. Hooks, the
 * statistics function and the lock tree are state of the whole process, which matters for the
 * order of the tests that touch them.
 */
#include "thread/mxUser.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <stdlib.h>

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/str.h"
#include "support/refuseEventFds.h"
#include "support/tempDir.h"

namespace {

// Runs `work` in several threads at once, each with its number.
void InThreads(int count, const std::function<void(int)>& work) {
    // Each thread gets its own copy of `work`, but what that captured by reference is shared.
    // Joining before the return keeps those variables alive long enough.
    std::vector<std::thread> threads;
    for (int i = 0; i < count; i++) {
        threads.emplace_back(work, i);
    }
    for (auto& thread : threads) {
        thread.join();
    }
}

TEST(MXUser, ExclusiveAndRecursiveLocksAreReentrant) {
    MXUserExclLock* lock = MXUser_CreateExclLock("test", RANK_LEAF);
    // The attempt has to come from another thread, because the lock is reentrant and would let its
    // holder in again.
    auto othersGetIt = [&] {
        bool got = false;
        std::thread([&] {
            got = MXUser_TryAcquireExclLock(lock);
            if (got) {
                MXUser_ReleaseExclLock(lock);
            }
        }).join();
        return got;
    };
    MXUser_AcquireExclLock(lock);
    MXUser_AcquireExclLock(lock);
    MXUser_ReleaseExclLock(lock);
    // Two acquisitions need two releases, so after the first release the lock is still held and
    // others are kept out.
    EXPECT_TRUE(MXUser_IsCurThreadHoldingExclLock(lock));
    EXPECT_FALSE(othersGetIt());
    MXUser_ReleaseExclLock(lock);
    EXPECT_TRUE(othersGetIt());
    MXUser_DestroyExclLock(lock);
}

TEST(MXUser, ReferencesKeepARecursiveLock) {
    MXUserRecLock* lock = MXUser_CreateRecLock(nullptr, 0);
    MXUser_IncRefRecLock(lock);
    // Destroying gives up one reference, not the lock itself. The one added above keeps it usable
    // until MXUser_DecRefRecLock.
    MXUser_DestroyRecLock(lock);
    MXUser_AcquireRecLock(lock);
    MXUser_ReleaseRecLock(lock);
    MXUser_DecRefRecLock(lock);
    // Binding gives null as long as no host hooks are installed. ABoundLockIsTheHostsMutex
    // installs some and does not take them away, so this has to run before it.
    EXPECT_EQ(MXUser_BindMXMutexRec(&lock, 0), nullptr);
}

TEST(MXUserDeathTest, MisuseIsReported) {
    MXUserExclLock* exclusive = MXUser_CreateExclLock("taken", 7);
    MXUser_AcquireExclLock(exclusive);
    // The statement dies in a child process. Here the lock stays held, which is why it is released
    // and destroyed normally afterwards.
    EXPECT_DEATH(MXUser_DestroyExclLock(exclusive),
                 "name taken(.|\n)*MXUser_DestroyExclLock: Destroy of an acquired exclusive lock");
    MXUser_ReleaseExclLock(exclusive);
    MXUser_DestroyExclLock(exclusive);

    MXUserRWLock* lock = MXUser_CreateRWLock(nullptr, 7);
    MXUser_AcquireForRead(lock);
    // Unlike the exclusive lock, a read-write lock refuses a second acquisition by the same
    // thread, even if both are for reading.
    EXPECT_DEATH(MXUser_AcquireForRead(lock), "AcquireForRead after AcquireForRead");
    EXPECT_DEATH(MXUser_DestroyRWLock(lock), "Destroy on an acquired read-write lock");
    MXUser_ReleaseRWLock(lock);
    EXPECT_DEATH(MXUser_ReleaseRWLock(lock), "Release of an unacquired read-write lock");
    MXUser_DestroyRWLock(lock);
}

TEST(MXUser, WritersAreAloneInAReadWriteLock) {
    MXUserRWLock* lock = MXUser_CreateRWLock("rw", 0);
    int value = 0;
    InThreads(4, [&](int) {
        for (int n = 0; n < 2000; n++) {
            MXUser_AcquireForWrite(lock);
            // A plain int, so two writers at once could lose an increment and miss the total of 4
            // * 2000 = 8000.
            value++;
            MXUser_ReleaseRWLock(lock);
            MXUser_AcquireForRead(lock);
            ASSERT_TRUE(MXUser_IsCurThreadHoldingRWLock(lock, RW_LOCKED_FOR_READ));
            ASSERT_GT(value, 0);
            MXUser_ReleaseRWLock(lock);
        }
    });
    EXPECT_EQ(value, 8000);
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRWLock(lock, RW_LOCKED));
    MXUser_DestroyRWLock(lock);
}

TEST(MXUser, ASemaphoreCounts) {
    MXUserSemaphore* semaphore = MXUser_CreateSemaphore("sema", 0);
    EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore));
    EXPECT_FALSE(MXUser_TimedDownSemaphore(semaphore, 10));
    // A semaphore has no owner: one thread may raise it and another take it. After the join the
    // count is 1, so even a timeout of 0 succeeds.
    std::thread([&] { MXUser_UpSemaphore(semaphore); }).join();
    EXPECT_TRUE(MXUser_TimedDownSemaphore(semaphore, 0));
    MXUser_UpSemaphore(semaphore);
    MXUser_DownSemaphore(semaphore);
    MXUser_DestroySemaphore(semaphore);
}

TEST(MXUser, AllThreadsGetOneSingleton) {
    static std::atomic<MXUserExclLock*> storage;
    std::vector<MXUserExclLock*> seen(8);
    // All eight threads race for the empty storage. Each writes its own element of `seen`, so the
    // vector needs no lock, and those that lose the race must return the winner's lock.
    InThreads(8, [&](int i) { seen[i] = MXUser_CreateSingletonExclLockInt(&storage, "one", 0); });
    for (const auto* lock : seen) {
        EXPECT_EQ(lock, seen[0]);
    }
    MXUser_DestroyExclLock(storage);
}

TEST(MXUser, ABoundLockIsTheHostsMutex) {
    struct Mutex {
        int holds;
        const char* name;
    };
    // The hooks get the mutex as a void pointer and count holds in the struct above. The lambdas
    // capture nothing because they are passed as plain function pointers.
    const auto install = [](const char* (*name)(const void*)) {
        MXUserInstallMxHooks(
            nullptr, nullptr, [](void* mutex) { static_cast<Mutex*>(mutex)->holds++; },
            [](void* mutex) { static_cast<Mutex*>(mutex)->holds--; }, [](void*) { return false; },
            [](const void* mutex) { return static_cast<const Mutex*>(mutex)->holds > 0; }, name,
            nullptr, nullptr);
    };
    install([](const void* mutex) { return static_cast<const Mutex*>(mutex)->name; });
    // Installing again, this time without a name hook, must leave binding and locking working.
    install(nullptr);
    Mutex mutex = {0, "outside"};
    MXUserRecLock* lock = MXUser_BindMXMutexRec(&mutex, 3);
    ASSERT_NE(lock, nullptr);
    EXPECT_EQ(MXUser_GetRecLockVmm(lock), &mutex);
    MXUser_AcquireRecLock(lock);
    EXPECT_EQ(mutex.holds, 1);
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock));
    // The try hook refuses each attempt. A lock that handled recursion itself would succeed here,
    // so the refusal shows that the host's answer is passed on.
    EXPECT_FALSE(MXUser_TryAcquireRecLock(lock));
    MXUser_ReleaseRecLock(lock);
    EXPECT_EQ(mutex.holds, 0);
    MXUser_DestroyRecLock(lock);
}

TEST(MXUser, AWaitGivesUpEveryHoldAndTakesItBack) {
    MXUserRecLock* lock = MXUser_CreateRecLock("rec", 0);
    MXUserCondVar* condVar = MXUser_CreateCondVarRecLock(lock);
    bool ready = false;
    MXUser_AcquireRecLock(lock);
    MXUser_AcquireRecLock(lock);
    // Nobody can signal yet, so this wait ends by its timeout and must give both holds back, as
    // the counting at the end expects.
    MXUser_TimedWaitCondVarRecLock(lock, condVar, 1);
    // The thread gets the lock only if the wait below gives up both holds. If one were kept, the
    // two threads would block each other.
    std::thread other([&] {
        const MXUserRecGuard guard(lock);
        ready = true;
        MXUser_SignalCondVar(condVar);
    });
    // The loop covers wake-ups without a signal. `ready` can be a plain bool because both threads
    // touch it with the lock held.
    while (!ready) {
        MXUser_WaitCondVarRecLock(lock, condVar);
    }
    other.join();
    // Both holds are back after the wait: the first release leaves the lock held and the second
    // frees it.
    MXUser_ReleaseRecLock(lock);
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock));
    MXUser_ReleaseRecLock(lock);
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(lock));
    MXUser_DestroyCondVar(condVar);
    MXUser_DestroyRecLock(lock);
}

TEST(MXUserDeathTest, ACondVarBelongsToItsLock) {
    MXUserExclLock* lock = MXUser_CreateExclLock("own", 0);
    MXUserExclLock* other = MXUser_CreateExclLock("other", 0);
    MXUserCondVar* condVar = MXUser_CreateCondVarExclLock(lock);
    // The message names the lock that was passed and, in brackets, the one the condition variable
    // was made for.
    EXPECT_DEATH(
        MXUser_WaitCondVarExclLock(other, condVar),
        "MXUserWaitCondVar: invalid use of lock other with condVar \\(0x[0-9A-F]+; own\\)");
    MXUser_DestroyCondVar(condVar);
    MXUser_DestroyExclLock(other);
    MXUser_DestroyExclLock(lock);
}

// TRUE when signals of an event add up to one, and its handle shows it.
bool EventKeepsOneSignal() {
    MXUserEvent* event = MXUser_CreateEvent(nullptr, 0);
    const auto readable = [&] {
        pollfd handle = {MXUser_GetHandleForEvent(event), POLLIN, 0};
        // With a timeout of 0 poll looks at the handle and does not block.
        return poll(&handle, 1, 0) == 1;
    };
    bool right = !readable() && !MXUser_TryWaitEvent(event);
    MXUser_SignalEvent(event);
    MXUser_SignalEvent(event);
    // Two signals went in, and this one successful wait uses up both, so the next line must find
    // the event empty and its handle unreadable.
    right = right && readable() && MXUser_TryWaitEvent(event);
    right = right && !readable() && !MXUser_TryWaitEvent(event);
    MXUser_DestroyEvent(event);
    return right;
}

TEST(MXUser, AnEventKeepsOneSignal) {
    EXPECT_TRUE(EventKeepsOneSignal());
    // The second run happens in a child process, so whatever RefuseEventFds changes there does not
    // reach the other tests. The exit code is 0 only if it succeeded and the event still behaved
    // the same.
    EXPECT_EXIT(exit(RefuseEventFds() && EventKeepsOneSignal() ? 0 : 1), testing::ExitedWithCode(0),
                "");
}

TEST(MXUser, AnEventMayGoWithItsLastSignal) {
    for (int i = 0; i < 2000; i++) {
        MXUserEvent* event = MXUser_CreateEvent("brief", 0);
        std::thread signaller([event] { MXUser_SignalEvent(event); });
        MXUser_WaitEvent(event);
        // The wait may return while the signaller is still inside MXUser_SignalEvent, so the event
        // must be destroyable at that moment. The window is small, hence the 2000 rounds.
        MXUser_DestroyEvent(event);
        // Takes the number of the event's descriptor, which nobody must write to any more.
        MXUserEvent* next = MXUser_CreateEvent("next", 0);
        // Joining first makes sure that a late write would already have reached `next` when it is
        // looked at.
        signaller.join();
        ASSERT_FALSE(MXUser_TryWaitEvent(next));
        MXUser_DestroyEvent(next);
    }
}

TEST(MXUser, ABarrierLetsFullGroupsGo) {
    MXUserBarrier* barrier = MXUser_CreateBarrier("barrier", 0, 3);
    std::atomic<int> arrived = 0;
    InThreads(3, [&](int) {
        for (int round = 1; round <= 500; round++) {
            arrived++;
            MXUser_EnterBarrier(barrier);
            // Nobody may leave a round before its three arrivals, so after round 2 the count is at
            // least 6. It can be higher, because a faster thread may have arrived for the next
            // round already.
            ASSERT_GE(arrived, 3 * round);
        }
    });
    // With more threads than a group has, nobody may miss the end of their round.
    for (int i = 0; i < 100; i++) {
        // Nine threads make three full groups of three. If one missed its release, the join in
        // InThreads would not return.
        InThreads(9, [&](int) { MXUser_EnterBarrier(barrier); });
    }
    MXUser_DestroyBarrier(barrier);
}

TEST(MXUser, ABinarySemaphoreCountsToOne) {
    MXUserBinSemaphore* semaphore = MXUser_CreateBinSemaphore("binary", 0);
    // The second pass shows that the surplus signal of the first was dropped, not saved up.
    for (int i = 0; i < 2; i++) {
        MXUser_UpBinSemaphore(semaphore);
        MXUser_UpBinSemaphore(semaphore);
        EXPECT_TRUE(MXUser_TimedDownBinSemaphore(semaphore, 0));
        EXPECT_FALSE(MXUser_TryDownBinSemaphore(semaphore));
    }
    MXUser_DestroyBinSemaphore(semaphore);
}

TEST(MXUserDeathTest, ARankLockIsReleasedByItsHolder) {
    MXUserRankLock* lock = MXUser_CreateRankLock("place", 0);
    EXPECT_DEATH(MXUser_ReleaseRankLock(lock), "Non-owner release of an unacquired rank lock");
    // The thread ends with one of its two holds left. The main thread then meets a lock that is
    // acquired, but not by itself, which gives other messages than the free lock above.
    std::thread([&] {
        MXUser_AcquireRankLock(lock);
        MXUser_AcquireRankLock(lock);
        MXUser_ReleaseRankLock(lock);
    }).join();
    EXPECT_DEATH(MXUser_ReleaseRankLock(lock), "Non-owner release of an acquired rank lock");
    EXPECT_DEATH(MXUser_DestroyRankLock(lock), "Destroy on an acquired rank lock");
}

TEST(MXUser, EachLockIsReportedOnce) {
    std::string report;
    // The function cannot capture anything, so the report string travels as the context pointer
    // and each call appends one formatted piece.
    MXUser_SetStatsFunc(&report, 200, false, [](void* context, const char* format, va_list args) {
        char line[200];
        Str_Vsnprintf(line, sizeof line, format, args);
        *static_cast<std::string*>(context) += line;
    });
    MXUserExclLock* first = MXUser_CreateExclLock("first", 0xAB);
    MXUserRWLock* second = MXUser_CreateRWLock("second", 0);
    MXUser_PerLockData();
    const size_t at = report.find("MXUser: n n=first l=");
    ASSERT_NE(at, std::string::npos) << report;
    EXPECT_GT(report.find("n=second"), at);
    // The second argument of the creation comes out as r= in lowercase hexadecimal at the end of
    // the line.
    EXPECT_NE(report.find(" r=0xab\n", at), std::string::npos);

    report.clear();
    MXUserSemaphore* third = MXUser_CreateSemaphore("third", 0);
    MXUser_PerLockData();
    // Locks announced by the earlier call are not announced again. The text starts with the new
    // semaphore, and its one newline is the last character, so there is a single line.
    EXPECT_EQ(report.rfind("MXUser: n n=third l=", 0), 0u) << report;
    EXPECT_EQ(report.find('\n'), report.size() - 1);
    // The context points to a local string, so reporting has to be switched off before the test
    // returns.
    MXUser_SetStatsFunc(nullptr, 0, false, nullptr);
    MXUser_DestroyExclLock(first);
    MXUser_DestroyRWLock(second);
    MXUser_DestroySemaphore(third);
}

TEST(MXUser, TheLockTreeIsWrittenAsAGraph) {
    const TempDir folder;
    const std::string path = folder / "locks.dot";
    const auto edges = [&] {
        MXUser_DumpLockTree(path.c_str(), "now");
        const std::string text = ReadFile(path);
        // Drops whatever precedes the graph, so that dumps can be compared whole.
        return text.substr(text.find("digraph"));
    };
    EXPECT_EQ(edges(), "digraph locks {\n}\n");
    const std::string longName(200, 'x');
    // The nodes are added directly here, so the test takes the tree's lock around the calls
    // itself.
    MXUserLockTreeAcquire();
    MXUserLockTreeNode* outer = MXUserLockTreeAdd(nullptr, "outer", 1, 0);
    // Adding the same entry under the same parent returns the existing node and makes no second
    // one.
    EXPECT_EQ(MXUserLockTreeAdd(nullptr, "outer", 1, 0), outer);
    MXUserLockTreeAdd(outer, longName.c_str(), 2, 0);
    // Differs from the node before in its number alone. Both are drawn with the same name, so the
    // graph must show their edge once.
    MXUserLockTreeAdd(outer, longName.c_str(), 3, 0);
    MXUserLockTreeRelease();
    const std::string graph = edges();
    // Writing the graph must not change the tree, so a second dump has the same size.
    EXPECT_EQ(graph.size(), edges().size());
    EXPECT_NE(graph.find("\"No locks held\" -> \"outer\";\n"), std::string::npos) << graph;
    const size_t inner = graph.find("\"outer\" -> \"" + longName + "\";\n");
    EXPECT_NE(inner, std::string::npos) << graph;
    // The edge found takes 12 + 200 + 3 = 215 characters. Searching from 220 on skips its name but
    // would still meet that of a repeated edge.
    EXPECT_EQ(graph.find(longName, inner + 220), std::string::npos) << graph;
    MXUser_EmptyLockTree();
    EXPECT_EQ(edges(), "digraph locks {\n}\n");
}

}  // namespace
