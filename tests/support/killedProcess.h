// Work that is cut off in the middle.
#pragma once

#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <functional>
#include <thread>

#include "support/action.h"

// Runs the work in a process of its own, and kills that so long after the work has called `begin`.
inline void KillAfter(std::chrono::microseconds time,
                      const std::function<void(const Action& begin)>& work) {
    int begun[2];
    ASSERT_EQ(pipe(begun), 0);
    const pid_t child = fork();
    if (child == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        work([&] { ASSERT_EQ(write(begun[1], "", 1), 1); });
        for (;;) {
            pause();
        }
    }
    ASSERT_GT(child, 0);
    close(begun[1]);
    char byte = 0;
    EXPECT_EQ(read(begun[0], &byte, 1), 1);
    close(begun[0]);
    std::this_thread::sleep_for(time);
    kill(child, SIGKILL);
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFSIGNALED(status)) << "exit " << WEXITSTATUS(status);
}
