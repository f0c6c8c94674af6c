/*
 * Tests the poll loop: timers, main loop callbacks and descriptors, their locks and classes, and
 * its use by several threads. The fixture sets Poll up and tears it down around each test. Mark
 * makes callbacks that add a letter to `trace`, tests register them with Act, and TraceOf runs one
 * turn and returns the letters, so a string shows both what ran and in which order. Class sets are
 * bit masks, while a turn takes a class number: set 1 is class 0, set 2 is class 1 and set 3 is
 * both.
 */
#include "thread/poll.h"

#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "support/action.h"
#include "support/logCapture.h"
#include "thread/mxUser.h"

namespace {

// Without PollFlagPeriodic a registration is gone after its callback has run.
constexpr uint32_t once = 0;

class PollTest : public testing::Test {
protected:
    PollTest() {
        Poll_InitDefault();
    }
    ~PollTest() override {
        Poll_Exit();
    }

    // Runs a single turn, which by default does not wait for anything to become due.
    static void Turn(uint32_t pollClass = 0, int32_t timeoutUs = 0) {
        Poll_LoopTimeout(false, nullptr, pollClass, timeoutUs);
    }
    // A callback that adds a letter to the trace.
    void* Mark(char letter) {
        // Registrations keep the raw pointer and removals compare it. Each action is therefore
        // allocated on its own, so that its address survives the growth of the vector.
        actions.push_back(std::make_unique<Action>([this, letter] { trace += letter; }));
        return actions.back().get();
    }
    std::string TraceOf(uint32_t pollClass = 0) {
        trace.clear();
        Turn(pollClass);
        return trace;
    }

    std::string trace;
    std::vector<std::unique_ptr<Action>> actions;
};

TEST_F(PollTest, TimersRunWhenTheyAreDue) {
    void* early = Mark('e');
    void* removed = Mark('r');
    void* periodic = Mark('p');
    Poll_Callback(1, once, Act, Mark('l'), PollEventTimer, 1000, nullptr);
    Poll_CB_RTime(Act, early, 0, false, nullptr);
    Poll_CB_RTime(Act, removed, 0, false, nullptr);
    // Set 2 is class 1, which the turns below do not serve, so this timer stays pending until
    // TraceOf(1) although it is due at once.
    Poll_Callback(2, once, Act, Mark('o'), PollEventTimer, 0, nullptr);
    EXPECT_FALSE(Poll_CB_RTimeRemove(Act, removed, true));  // registered with other flags
    EXPECT_TRUE(Poll_CB_RTimeRemove(Act, removed, false));
    EXPECT_FALSE(Poll_CB_RTimeRemove(Act, removed, false));
    // Its period is shorter than what periodic timers may be early.
    EXPECT_EQ(Poll_CB_RTime(Act, periodic, 1, true, nullptr), POLL_REGISTERED);

    // The blank written before each turn separates the turns in the trace, so "pp" could only come
    // from a timer that ran twice in one turn.
    while (trace.find('l') == std::string::npos) {
        trace += ' ';
        Turn(0, 10000);
    }
    EXPECT_EQ(std::count(trace.begin(), trace.end(), 'e'), 1);
    EXPECT_EQ(trace.find("pp"), std::string::npos) << trace;  // once a turn
    EXPECT_EQ(trace.find_first_of("ro"), std::string::npos);

    void* data = nullptr;
    // The data is not given but returned. The one-time timers of class 0 have run or been removed
    // by now, so the periodic one is found.
    EXPECT_TRUE(Poll_CallbackRemoveOneByCB(1, PollFlagPeriodic | 0x2, Act, PollEventTimer, &data));
    EXPECT_EQ(data, periodic);
    EXPECT_EQ(TraceOf(1), "o");
}

TEST_F(PollTest, MainLoopCallbacksRunInTheirOrder) {
    // The periodic callbacks run by their number, 0 before 5, and the one-time callback follows
    // them although its number is 1.
    Poll_Callback(1, PollFlagPeriodic, Act, Mark('b'), PollEventMainLoop, 5, nullptr);
    Poll_Callback(1, once, Act, Mark('c'), PollEventMainLoop, 1, nullptr);
    Poll_Callback(3, PollFlagPeriodic, Act, Mark('a'), PollEventMainLoop, 0, nullptr);
    EXPECT_EQ(TraceOf(), "abc");
    EXPECT_EQ(TraceOf(), "ab");
    // Set 3 put "a" into class 1 as well, while "b" is in class 0 alone.
    EXPECT_EQ(TraceOf(1), "a");
    // Starts at 2 because "a" and "b" are still registered. The 4093 added here fill the class to
    // 4095, and the next one is refused.
    for (int i = 2; i < 4095; i++) {
        ASSERT_EQ(Poll_Callback(1, once, Act, nullptr, PollEventMainLoop, 0, nullptr),
                  POLL_REGISTERED);
    }
    EXPECT_EQ(Poll_Callback(1, once, Act, nullptr, PollEventMainLoop, 0, nullptr),
              POLL_LIMIT_REACHED);
}

TEST_F(PollTest, DescriptorsHaveOneReaderAndOneWriter) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    void* reader = Mark('r');
    void* writer = Mark('w');
    constexpr uint32_t read = PollFlagPeriodic | PollFlagRead;
    constexpr uint32_t write = PollFlagPeriodic | PollFlagWrite;
    // A class above the last one is kept for the removal and means nothing else.
    Poll_Callback(0x41, read, Act, reader, PollEventDevice, ends[0], nullptr);
    Poll_Callback(1, write, Act, writer, PollEventDevice, ends[0], nullptr);
    EXPECT_EQ(TraceOf(), "w");
    // Closing the other end makes this one readable, since end of file counts as readable, so the
    // reader now runs beside the writer.
    close(ends[1]);
    EXPECT_EQ(TraceOf(), "rw");
    EXPECT_TRUE(Poll_CallbackRemove(0x41, read, Act, reader, PollEventDevice));
    EXPECT_EQ(TraceOf(), "w");

    // A descriptor has one place for a writer, and this registration takes it over from "w". As it
    // runs once, the turn after it finds no writer at all.
    Poll_Callback(1, once | PollFlagWrite, Act, Mark('n'), PollEventDevice, ends[0], nullptr);
    EXPECT_EQ(TraceOf(), "n");
    EXPECT_EQ(TraceOf(), "");  // the earlier one had lost its place
    // The writer that lost its place still counts as registered, so its removal succeeds.
    EXPECT_TRUE(Poll_CallbackRemove(1, write, Act, writer, PollEventDevice));
    close(ends[0]);
}

TEST_F(PollTest, AnInvalidDescriptorGoesWithoutHarmToOthers) {
    // Nobody reads the counter, so the descriptor and its duplicates stay readable in each turn.
    const int signalled = eventfd(1, 0);
    const int closed = dup(signalled);
    const int alsoClosed = dup(signalled);
    const LogCapture log;
    Poll_CB_Device(Act, Mark('x'), closed, true);
    Poll_CB_Device(Act, Mark('a'), signalled, true);
    Poll_CB_Device(Act, Mark('x'), alsoClosed, true);
    const int last = dup(signalled);
    Poll_CB_Device(Act, Mark('b'), last, true);
    // Closed after the registration, so it is the turn that discovers the invalid descriptors. The
    // valid ones between and after them must still run in that same turn.
    close(closed);
    close(alsoClosed);
    EXPECT_EQ(TraceOf(), "ab");
    EXPECT_TRUE(log.has("invalid fd " + std::to_string(closed)));
    EXPECT_EQ(log.entries().size(), 4U);
    std::string second = TraceOf();  // the last slot has taken the place of the first
    std::sort(second.begin(), second.end());
    EXPECT_EQ(second, "ab");
    close(signalled);
    close(last);
}

TEST_F(PollTest, AFullClassTakesNoPartOfARegistration) {
    const int signalled = eventfd(1, 0);
    // Descriptors have a single reader, so filling class 1 takes a different number for each
    // registration. They need not be open, because no turn of class 1 follows.
    for (int i = 0; i < 4095; i++) {
        ASSERT_EQ(
            Poll_Callback(2, PollFlagRead, Act, nullptr, PollEventDevice, 100000 + i, nullptr),
            POLL_REGISTERED);
    }
    const LogCapture log;
    EXPECT_EQ(Poll_Callback(3, PollFlagRead, Act, Mark('x'), PollEventDevice, signalled, nullptr),
              POLL_LIMIT_REACHED);
    EXPECT_EQ(log.text(), "POLL: reached limit of 4095 events in class 1\n");
    // The refused set also named class 0, which had room. The descriptor is readable, so an "x"
    // here would mean that half of the registration was kept.
    EXPECT_EQ(TraceOf(), "");
    close(signalled);
}

TEST_F(PollTest, ACallbackWaitsForItsLockAndMayDestroyIt) {
    MXUserRecLock* lock = MXUser_CreateRecLock("test", 0);
    // Runs with the lock held for it and destroys that very lock, so the lock has to last until
    // Poll has let go of it.
    Action destroy = [&] {
        EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock));
        MXUser_DestroyRecLock(lock);
        trace += 'd';
    };
    const int signalled = eventfd(1, 0);
    Poll_Callback(1, PollFlagRead, Act, Mark('r'), PollEventDevice, signalled, lock);
    Poll_Callback(1, once, Act, Mark('m'), PollEventMainLoop, 0, lock);
    Poll_CB_RTime(Act, Mark('t'), 0, false, lock);
    std::atomic<bool> held = false;
    std::atomic<bool> release = false;
    std::thread holder([&] {
        const MXUserRecGuard guard(lock);
        held = true;
        while (!release) {
            usleep(1000);
        }
    });
    while (!held) {
        usleep(1000);
    }
    // While another thread holds the lock, a turn must return without running or blocking. The
    // callbacks are put off, not dropped: after the release all three run, in the order main loop,
    // timer, descriptor.
    for (int i = 0; i < 200; i++) {
        EXPECT_EQ(TraceOf(), "");
    }
    release = true;
    holder.join();
    EXPECT_EQ(TraceOf(), "mtr");
    Poll_CB_RTime(Act, &destroy, 0, false, lock);
    EXPECT_EQ(TraceOf(), "d");
    close(signalled);
}

TEST_F(PollTest, ANewRegistrationWakesALoop) {
    using Clock = std::chrono::steady_clock;
    for (const uint32_t pollClass : {0, 5}) {
        bool stop = false;
        Clock::time_point ranAt;
        Action action = [&] {
            ranAt = Clock::now();
            // Poll_LoopTimeout takes a plain bool, so the store is made atomic here.
            __atomic_store_n(&stop, true, __ATOMIC_RELEASE);
        };
        // The loop may sleep for 60 seconds. A callback that runs within 10 therefore shows that
        // the registration woke it.
        std::thread loop([&] { Poll_LoopTimeout(true, &stop, pollClass, 60000000); });
        // Gives the loop time to fall asleep before the registration is made.
        usleep(20000);
        const auto start = Clock::now();
        Poll_Callback(1 << pollClass, once, Act, &action, PollEventTimer, 0, nullptr);
        usleep(20000);
        Poll_NotifyChange(1 << pollClass);
        loop.join();
        EXPECT_LT(ranAt - start, std::chrono::seconds(10));
    }
}

// The wrapper is a plain function pointer without captures, so it leaves what it saw in these
// globals.
PollerFunction wrapped;
void* wrappedFor;

TEST(Poll, TheHostMayWrapCallbacks) {
    // This test uses no fixture, so Poll is not initialised yet, and the Poll_Exit that follows
    // must cope with that.
    EXPECT_FALSE(Poll_IsInitialized());
    Poll_Exit();
    PollOptions options = {};
    options.wrapper = [](PollerFunction callback, void*, void* data) {
        wrapped = callback;
        wrappedFor = data;
    };
    options.wrapperData = &options;
    Poll_InitDefaultEx(&options);
    EXPECT_TRUE(Poll_LockingEnabled());
    Poll_CB_RTime(Act, nullptr, 0, false, nullptr);
    Poll_LoopTimeout(false, nullptr, 0, 0);
    // The wrapper replaces the call and does not make it, so Act is not run with its null data.
    // Its last argument is wrapperData, not the data of the callback.
    EXPECT_EQ(wrapped, Act);
    EXPECT_EQ(wrappedFor, &options);
    Poll_Exit();
}

// Callbacks that run once are registered, removed and fired by many threads at a time: each of them
// must either run or be removed.
TEST_F(PollTest, EveryCallbackRunsOrIsRemovedUnderLoad) {
    static constexpr int rounds = 1000;
    bool stop = false;
    std::vector<std::thread> loops;
    // Two threads serve class 0, so turns of one class also run against each other.
    for (const uint32_t pollClass : {0, 0, 1, 5}) {
        loops.emplace_back([&stop, pollClass] { Poll_LoopTimeout(true, &stop, pollClass, 50000); });
    }
    std::vector<std::thread> registrars;
    for (int t = 0; t < 4; t++) {
        registrars.emplace_back([] {
            const PollerFunction count = [](void* data) {
                ++*static_cast<std::atomic<int>*>(data);
            };
            std::atomic<int> fired = 0;
            int removed = 0;
            const int signalled = eventfd(1, 0);
            MXUserRecLock* lock = MXUser_CreateRecLock("test", 0);
            for (int i = 0; i < rounds; i++) {
                // Multiples of 5 go to class 5 and other odd numbers to classes 0 and 1 together:
                // i = 5 gives 0x20, 7 gives 3 and 8 gives 1. A one-time callback in two classes
                // must still run once in total.
                const PollClassSet classes = i % 5 == 0 ? 0x20 : 1 + 2 * (i % 2);
                const auto type = static_cast<PollEventType>(1 + i % 3);
                const uint32_t flags = type == PollEventDevice ? PollFlagRead : 0;
                const int64_t info = type == PollEventDevice ? signalled : 0;
                Poll_Callback(classes, flags, count, &fired, type, info, lock);
                // The next reader of the descriptor would take the place of this one.
                if (i % 2 != 0 || type == PollEventDevice) {
                    removed += Poll_CallbackRemove(classes, flags, count, &fired, type);
                }
            }
            // Waits up to about 20 seconds for the rest to run. `fired` and the lock belong to
            // this thread, so it must not leave while callbacks still use them.
            for (int i = 0; i < 20000 && fired + removed < rounds; i++) {
                usleep(1000);
            }
            // A callback that both ran and was removed would push the sum above 1000, and a lost
            // one would leave it below.
            EXPECT_EQ(fired + removed, rounds);
            MXUser_DestroyRecLock(lock);
            close(signalled);
        });
    }
    for (auto& registrar : registrars) {
        registrar.join();
    }
    // The loops are stopped after the registrars are done, since those wait for callbacks that the
    // loops have to run.
    __atomic_store_n(&stop, true, __ATOMIC_RELEASE);
    Poll_NotifyChange(1);
    Poll_NotifyChange(0x20);
    for (auto& loop : loops) {
        loop.join();
    }
}

}  // namespace
