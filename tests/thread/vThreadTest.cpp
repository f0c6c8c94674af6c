/*
 * Starts threads and checks what they learn about themselves, what the log lists and how threads
 * end. Find runs on the new thread and fills a Findings owned by the starter, which reads it after
 * VThread_DestroyThread. Other tests cover a start that fails, a thread that drops its own entry,
 * and a starter that makes no VThread_Init call. Ending the last thread ends the process, so that
 * is tried in child processes.
 */
#include "thread/vThread.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <string.h>
#include <sys/prctl.h>

#include <atomic>
#include <string>

#include "support/logCapture.h"
#include "system/msg.h"
#include "thread/mxUser.h"

namespace {

// What a new thread finds out about itself.
struct Findings {
    VThreadID id;
    std::string name;
    std::string visibleName;
    bool ownsItsStack;
    bool ownsStarter;
    bool blocksSignal;
    size_t totalStackSize;
};

void* Find(void* data) {
    auto* findings = static_cast<Findings*>(data);
    // The kernel hands out at most 16 bytes including the terminator. This array also serves below
    // as an address known to be on the thread's own stack, while findings points into the
    // starter's.
    char visibleName[17] = {};
    prctl(PR_GET_NAME, visibleName);
    sigset_t blocked;
    // With no new set given, the call changes nothing and only reads the current mask.
    pthread_sigmask(SIG_SETMASK, nullptr, &blocked);
    findings->id = VThreadBase_CurID();
    findings->name = VThreadBase_CurName();
    findings->visibleName = visibleName;
    findings->ownsItsStack = VThread_IsStackAddr(visibleName);
    findings->ownsStarter = VThread_IsStackAddr(findings);
    findings->blocksSignal = sigismember(&blocked, SIGUSR1) == 1;
    findings->totalStackSize = VThread_GetTotalStackSize();
    return nullptr;
}

TEST(VThread, ANewThreadIsNamedAndKnown) {
    const LogCapture log;
    VThread_Init("host");
    // A second call must not rename the thread, as the next check shows.
    VThread_Init("again");
    EXPECT_STREQ(VThreadBase_CurName(), "host");
    const size_t before = VThread_GetTotalStackSize();
    static std::atomic<int> hooked;
    VThread_SetChildHook([] { hooked++; });

    Findings findings = {};
    VThreadID id = 0;
    // The 40-character name is cut to 31 characters. The name visible to the system has room for
    // 15, so "host-" leaves ten of them: "host-0123456789".
    ASSERT_TRUE(VThread_CreateThreadWithStack(
        Find, &findings, "0123456789012345678901234567890123456789", size_t{3} << 20, &id));
    VThread_LogActiveThreads();
    EXPECT_TRUE(log.has(
        "VTHREAD   name=0123456789012345678901234567890 VThreadID=" + std::to_string(id) + "\n"));
    // Has to precede the checks: the thread writes findings without a lock, so they may be read
    // only once it has finished.
    VThread_DestroyThread(id);
    EXPECT_EQ(findings.id, id);
    EXPECT_EQ(findings.name, "0123456789012345678901234567890");
    EXPECT_EQ(findings.visibleName, "host-0123456789");
    EXPECT_TRUE(findings.ownsItsStack);
    EXPECT_FALSE(findings.ownsStarter);
    EXPECT_FALSE(findings.blocksSignal);
    // The total grows by the requested 3 MiB, give or take 64 KiB, and falls back to its old value
    // once the thread is destroyed.
    EXPECT_NEAR(findings.totalStackSize - before, 3 << 20, 1 << 16);
    EXPECT_EQ(VThread_GetTotalStackSize(), before);

    ASSERT_TRUE(VThread_CreateThreadDefault(Find, &findings, &id));
    VThread_DestroyThread(id);
    EXPECT_EQ(findings.name.rfind("vthread-", 0), 0u) << findings.name;
    EXPECT_EQ(hooked, 2);
}

TEST(VThread, AFailedStartLeavesAMessage) {
    // Starts at a non-zero value to show that a failed start resets it to 0. A stack of 2^60 bytes
    // cannot be had, which forces the failure.
    VThreadID id = 7;
    EXPECT_FALSE(VThread_CreateThreadWithStack(Find, nullptr, "big", size_t{1} << 60, &id));
    EXPECT_EQ(id, 0u);
    EXPECT_EQ(std::string(Msg_GetMessagesAndReset()).rfind("Cannot start thread: ", 0), 0u);
}

TEST(VThread, AThreadMayForgetItself) {
    VThread_Init("host");
    MXUserSemaphore* forgotten = MXUser_CreateSemaphore("forgotten", 0);
    ASSERT_TRUE(VThread_CreateThread(
        [](void* semaphore) -> void* {
            // The semaphore is raised only after the thread has dropped its own entry, so the log
            // is not examined too early.
            VThread_DestroyThread(VThreadBase_CurID());
            MXUser_UpSemaphore(static_cast<MXUserSemaphore*>(semaphore));
            return nullptr;
        },
        forgotten, "brief", nullptr));
    MXUser_DownSemaphore(forgotten);
    MXUser_DestroySemaphore(forgotten);
    const LogCapture log;
    VThread_LogActiveThreads();
    EXPECT_FALSE(log.has("name=brief"));
}

TEST(VThread, AHostThatIsNotKnownOutlivesThreads) {
    for (int i = 0; i < 3; i++) {
        // Both locals end with each pass, so the thread must be done with them when
        // VThread_DestroyThread returns.
        Findings findings;
        VThreadID id;
        ASSERT_TRUE(VThread_CreateThread(Find, &findings, "worker", &id));
        VThread_DestroyThread(id);
    }
}

TEST(VThreadDeathTest, TheLastThreadEndsTheProcess) {
    // The exit code is 0 only for a clean exit outside a signal; being in a signal turns even a
    // clean one into 1.
    const auto end = [](bool clean, bool inSignal) {
        VThread_Init("host");
        VThreadBase_SetIsInSignal(inSignal);
        VThread_ExitThread(clean);
    };
    EXPECT_EXIT(end(true, false), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(end(false, false), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(end(true, true), testing::ExitedWithCode(1), "");
}

}  // namespace
