/*
 * Checks that names and kernel IDs belong to the calling thread or process, using a fresh thread
 * and a forked child, and that a sleep is not cut short while an interval timer keeps interrupting
 * it.
 */
#include "system/vThreadBase.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <thread>

#include "base/hostType.h"
#include "system/utilSleep.h"

namespace {

TEST(VThreadBase, EveryThreadHasAName) {
    std::thread([] {
        const std::string id = std::to_string(VThreadBase_GetKernelID());
        EXPECT_EQ(VThreadBase_CurName(), "host-" + id);
        // Of these 40 characters 31 come back, so a long name is cut, not refused.
        VThreadBase_SetName("0123456789012345678901234567890123456789");
        EXPECT_STREQ(VThreadBase_CurName(), "0123456789012345678901234567890");
        VThreadBase_ForgetSelf();
        EXPECT_EQ(VThreadBase_CurName(), "host-" + id);
    }).join();
}

TEST(VThreadBase, AForkedChildHasItsOwnKernelID) {
    EXPECT_EQ(VThreadBase_GetKernelID(), getpid());
    const pid_t child = fork();
    if (child == 0) {
        // The child reports through its exit status, and _exit keeps it from running the exit
        // handlers inherited from the test program.
        _exit(VThreadBase_GetKernelID() == getpid() ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST(Util, SleepOutlastsSignals) {
    signal(SIGALRM, [](int) {});
    const itimerval every5ms = {{0, 5000}, {0, 5000}};
    // The signal comes about ten times during the 50 ms sleep.
    setitimer(ITIMER_REAL, &every5ms, nullptr);
    const uint64_t begin = Hostinfo_SystemTimerNS();
    Util_Usleep(50000);
    const uint64_t end = Hostinfo_SystemTimerNS();
    Util_Usleep(-1000);
    const itimerval never = {};
    setitimer(ITIMER_REAL, &never, nullptr);
    EXPECT_GE(end - begin, 50000000u);
    EXPECT_LT(Hostinfo_SystemTimerNS() - end, 50000000u);
}

}  // namespace
