#include "platform/kernelCalls.h"
#include "system/spawnProc.h"

#include <gtest/gtest.h>
#include <string.h>

#include "support/hypervisorHost.h"

namespace {

TEST(SpawnProc, TheKernelStoresTheNewProcess) {
    const KernelInterface kernel = {
        .Syscall = [](uint32_t number, const uint64_t arguments[6], int32_t*) -> uint32_t {
            const auto* path = reinterpret_cast<const char*>(arguments[0]);
            if (number != SYSCALL_START_PROGRAM || strcmp(path, "/bin/tool") != 0 ||
                arguments[2] == 0 || static_cast<int64_t>(arguments[3]) != -1) {
                return 1;
            }
            const auto* more = reinterpret_cast<const char*>(arguments[5]);
            int32_t* pid;
            memcpy(&pid, more + 13, sizeof pid);
            *pid = 100 + more[8] + more[12];
            return 0;
        },
        .Ioctl = nullptr,
        .Open = nullptr,
    };
    const HypervisorHost host(&kernel);
    char path[] = "/bin/tool";
    char* const arguments[] = {path, nullptr};
    int32_t pid = 0;
    EXPECT_EQ(SpawnProc_Spawn(arguments, nullptr, -1, nullptr, 5, 6, 7, 8, &pid), 0u);
    EXPECT_EQ(pid, 107);
    EXPECT_EQ(SpawnProc_Spawn(arguments, nullptr, -1, nullptr, 5, 6, 7, 8, nullptr), 0u);
}

}  // namespace
