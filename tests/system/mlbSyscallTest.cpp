#include "system/mlbSyscall.h"

#include <errno.h>
#include <gtest/gtest.h>

#include "support/syscallHost.h"
#include "system/mlbStatus.h"

namespace {

TEST(MlbSyscall, IsNotForLinux) {
    char text[80] = "old";
    EXPECT_FALSE(MlbSyscall_Init(true, text, sizeof text));
    EXPECT_STREQ(text, "");
}

TEST(MlbSyscall, TellsWhyAKernelDoesNotFit) {
    uint32_t status = MLB_OK;
    uint32_t checksum = 1;
    const SyscallHost host([&](uint32_t number, const uint64_t* arguments) {
        EXPECT_EQ(number, 1024u);
        *ArgumentAt<uint32_t>(arguments[0]) = checksum;
        return status;
    });
    char text[100];
    EXPECT_FALSE(MlbSyscall_Init(false, text, sizeof text));
    EXPECT_STREQ(
        text, "The system call API checksum does not match (0x1 [kernel] != 0x5158a0c3 [user]).");
    status = MLB_FAILURE;
    EXPECT_FALSE(MlbSyscall_Init(false, text, sizeof text));
    EXPECT_STREQ(text, "Failed to get molbane version: 0xbad0001");
    EXPECT_EXIT(MlbSyscall_Init(true, nullptr, 0), testing::ExitedWithCode(255),
                "Error during version check: Failed to get molbane version: 0xbad0001");
    SyscallHost::errorNumber = -EPERM;
    EXPECT_FALSE(MlbSyscall_Init(false, text, sizeof text));
    EXPECT_STREQ(text,
                 "Failed to get molbane version: Operation not permitted (running as non-root?)");

    // Once is enough.
    status = MLB_OK;
    checksum = kernelApiChecksum;
    EXPECT_TRUE(MlbSyscall_Init(false, text, sizeof text));
    checksum = 1;
    EXPECT_TRUE(MlbSyscall_Init(true, nullptr, 0));
}

}  // namespace
