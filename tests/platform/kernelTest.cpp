#include "platform/kernel.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdio.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "base/hostType.h"
#include "support/hypervisorHost.h"
#include "support/tempDir.h"

namespace {

TEST(Kernel, IsAbsentOnLinux) {
    TempDir folder;
    WriteFile(folder / "disk", "abc");
    EXPECT_FALSE(HostType_OSIsMlb());

    // 39 would be getpid() and 0x400000 a part of O_TMPFILE if either reached Linux.
    EXPECT_EQ(Kernel_Syscall(39), 0xBAD0020u);
    const int descriptor = Kernel_Open((folder / "disk").c_str(), O_RDWR, 0x400000, 0);
    ASSERT_GE(descriptor, 0);
    uint64_t size = 0;
    EXPECT_EQ(Kernel_Ioctl(descriptor, IOCTLCMD_GARN_GET_MAX_FILE_SIZE, &size), -1);
    EXPECT_EQ(errno, ENOTTY);

    int readable = 0;
    EXPECT_EQ(Kernel_Ioctl(descriptor, FIONREAD, &readable), 0);
    EXPECT_EQ(readable, 3);
    close(descriptor);
}

TEST(Kernel, AnInstalledTableAnswers) {
    const KernelInterface simulated = {
        .Syscall =
            [](uint32_t number, const uint64_t arguments[6], int32_t* errorNumber) {
                *errorNumber = -EBUSY;
                *reinterpret_cast<uint64_t*>(arguments[1]) = arguments[0];
                return number;
            },
        .Ioctl = [](int, uint32_t command, void*) { return static_cast<int>(command); },
        .Open = [](const char*, int, uint32_t lock, mode_t) { return static_cast<int>(lock); },
    };
    {
        HypervisorHost host(&simulated);
        EXPECT_TRUE(HostType_OSIsMlb());
        uint64_t seen = 0;
        errno = 0;
        EXPECT_EQ(Kernel_Syscall(1200, int32_t{-2}, &seen), 1200u);
        EXPECT_EQ(errno, EBUSY);
        EXPECT_EQ(seen, static_cast<uint64_t>(-2));
        EXPECT_EQ(Kernel_Ioctl(-1, IOCTLCMD_GARN_PLOX, nullptr), IOCTLCMD_GARN_PLOX);
        EXPECT_EQ(Kernel_Open("", 0, 0x10000000, 0), 0x10000000);
    }
    EXPECT_FALSE(HostType_OSIsMlb());
    EXPECT_EQ(Kernel_Syscall(1200), 0xBAD0020u);
}

}  // namespace
