#include "platform/kernelCalls.h"
#include "system/hostinfo.h"

#include <gtest/gtest.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "base/owned.h"
#include "support/hypervisorHost.h"
#include "support/logCapture.h"
#include "system/hostinfoInt.h"

namespace {

std::string Text(char* text) {
    const Owned<char> owned(text);
    return text == nullptr ? "(null)" : text;
}

TEST(Hostinfo, ReadsWhatTheSystemSaysOfItsCpus) {
    constexpr char cpuinfo[] =
        "processor\t: 0\nmodel name\t: odd: cpu\ncpu MHz\t\t: 2394.4545 \n\n"
        "processor\t: 1\ncpu MHz\t\t: 2394.5\n no processor";
    EXPECT_EQ(CountCpus(cpuinfo), 2);
    EXPECT_EQ(FindCpuMhz(cpuinfo, 0), 2394u);
    EXPECT_EQ(FindCpuMhz(cpuinfo, 1), 2395u);
    EXPECT_EQ(FindCpuMhz(cpuinfo, 5), 2395u);
    for (const char* odd : {"", "cpu MHz", "cpu MHz :", "cpu MHz : fast", "cpu MHz : -3",
                            "cpu MHz : nan", "cpu MHz : 1e99"}) {
        EXPECT_EQ(FindCpuMhz(odd, 0), std::nullopt) << odd;
    }
}

TEST(Hostinfo, ReadsMemoryAndUptime) {
    EXPECT_EQ(FindCachedKilobytes("Buffers: 7 kB\nCached: \t 1234 kB\nSwapCached: 5 kB"), 1234u);
    for (const char* odd : {"", "Cached:", "Cached: x1", "Cached: 99999999999999999999 kB"}) {
        EXPECT_EQ(FindCachedKilobytes(odd), 0u) << odd;
    }
    constexpr uint64_t megabyte = 1024 * 1024;
    EXPECT_EQ(RoundUpMemory(100 * megabyte), 104 * megabyte);
    EXPECT_EQ(RoundUpMemory(128 * megabyte), 128 * megabyte);
    EXPECT_EQ(RoundUpMemory(1000 * megabyte), 1024 * megabyte);

    EXPECT_EQ(ParseUptime("12.5 300.25\n"), 12500000);
    for (const char* odd : {"", "soon", "-1", "inf", "1e30"}) {
        EXPECT_EQ(ParseUptime(odd), std::nullopt) << odd;
    }
}

TEST(Hostinfo, KnowsThisMachine) {
    const LogCapture log;
    uint32_t smallest = 0;
    uint32_t largest = 0;
    uint32_t current = 0;
    ASSERT_TRUE(HostinfoGetLinuxMemoryInfoInPages(&smallest, &largest, &current));
    EXPECT_LT(smallest, current);
    EXPECT_LE(current, largest);
    EXPECT_FALSE(Hostinfo_GetMemoryInfoInPages(&smallest, &largest, &current));

    HostinfoCpuIdInfo cpu;
    ASSERT_TRUE(Hostinfo_GetCpuid(&cpu));
    char start[32];
    snprintf(start, sizeof start, "-00000001:%08X", cpu.version);
    EXPECT_NE(Text(Hostinfo_GetCpuidStr()).find(start), std::string::npos);
    EXPECT_GE(Hostinfo_NumCPUs(), 1);

    const int64_t uptime = Hostinfo_SystemUpTime();
    EXPECT_GT(uptime, 0);
    EXPECT_GE(Hostinfo_SystemUpTime(), uptime);

    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_EQ(Text(Hostinfo_GetModulePath(HOSTINFO_AS_CALLER)), program);
    EXPECT_EQ(Text(Hostinfo_GetModulePath(HOSTINFO_AS_SUPER_USER)), program);
    EXPECT_EQ(Hostinfo_GetModulePath(static_cast<HostinfoPrivilege>(2)), nullptr);
    EXPECT_TRUE(log.has("Hostinfo_GetModulePath: invalid privilege parameter\n"));
    EXPECT_NE(Text(Hostinfo_GetLibraryPath(reinterpret_cast<void*>(&Text))), "(null)");
    EXPECT_EQ(Hostinfo_GetLibraryPath(&uptime), nullptr);

    Hostinfo_LogMemUsage();
    EXPECT_TRUE(log.has("RUSAGE size="));
}

TEST(Hostinfo, DetailedDataSurvivesWhatTheHostPutsIn) {
    HostinfoDetailedDataField& pretty = detailedDataFields[9];
    strcpy(pretty.value, "Bob's \\ system \n");
    const std::string text = Text(Hostinfo_GetOSDetailedData());
    EXPECT_TRUE(text.starts_with("architecture='X86' bitness='64' distroName='Linux' "));
    EXPECT_TRUE(text.ends_with(" prettyName='Bob\\'s \\\\ system'")) << text;

    const LogCapture log;
    memset(pretty.value, '\'', sizeof pretty.value - 1);
    hostinfoCacheValid = 0;
    EXPECT_EQ(Text(Hostinfo_GetOSDetailedData()), "");
    EXPECT_TRUE(log.has("detailed data field too large"));
    EXPECT_EQ(Text(Hostinfo_GetOSName()), std::string("Zandor Qlxi ") + Hostinfo_OSVersionString());
    EXPECT_EQ(Hostinfo_OSVersion(0), atoi(Hostinfo_OSVersionString()));
    EXPECT_EQ(Hostinfo_OSVersion(4), 0);
}

TEST(Hostinfo, TellsLivingProcessesFromDeadOnes) {
    const pid_t child = fork();
    if (child == 0) {
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    HostinfoProcessSnapshot* snapshot = Hostinfo_AcquireProcessSnapshot();
    EXPECT_EQ(Hostinfo_QueryProcessSnapshot(snapshot, child), HOSTINFO_PROCESS_GONE);
    EXPECT_EQ(Hostinfo_QueryProcessSnapshot(snapshot, 1), HOSTINFO_PROCESS_EXISTS);
    Hostinfo_ReleaseProcessSnapshot(snapshot);
    Hostinfo_ReleaseProcessSnapshot(nullptr);
    EXPECT_EQ(Hostinfo_QueryProcessReaped(1), HOSTINFO_PROCESS_UNKNOWN);
}

// A kernel with 12 CPUs, of which only the first can be described.
uint32_t AnswerFacts(uint32_t number, const uint64_t arguments[6], int32_t*) {
    constexpr uint32_t refused = 0xBAD0001;
    switch (number) {
        case SYSCALL_GET_API_CHECKSUM:
            *reinterpret_cast<uint32_t*>(arguments[0]) = kernelApiChecksum;
            return 0;
        case SYSCALL_GET_MEMORY_SIZES:
            reinterpret_cast<uint64_t*>(arguments[0])[0] = uint64_t{1} << 60;
            reinterpret_cast<uint64_t*>(arguments[0])[1] = 8192;
            return 0;
        case SYSCALL_GET_CPU_COUNT:
            *reinterpret_cast<int32_t*>(arguments[0]) = 12;
            return 0;
        case SYSCALL_GET_CPU_SPEED:
            *reinterpret_cast<uint32_t*>(arguments[1]) = 2400999;
            return arguments[0] == 0 ? 0 : refused;
        case SYSCALL_GET_CPU_DESCRIPTION:
            memset(reinterpret_cast<char*>(arguments[1]), 'x', arguments[2]);
            return arguments[0] == 0 ? 0 : refused;
        case SYSCALL_GET_UPTIME:
            *reinterpret_cast<int64_t*>(arguments[0]) = 77;
            return 0;
        default:
            return refused;
    }
}

TEST(Hostinfo, AsksTheHypervisorKernel) {
    const KernelInterface kernel = {.Syscall = AnswerFacts, .Ioctl = nullptr, .Open = nullptr};
    const HypervisorHost host(&kernel);
    uint32_t mhz = 0;
    EXPECT_EQ(Hostinfo_NumCPUs(), 12);
    EXPECT_TRUE(Hostinfo_GetRatedCpuMhz(0, &mhz));
    EXPECT_EQ(mhz, 2400u);
    EXPECT_FALSE(Hostinfo_GetRatedCpuMhz(1, &mhz));
    EXPECT_EQ(Text(Hostinfo_GetCpuDescription(0)), std::string(63, 'x'));
    EXPECT_EQ(Hostinfo_GetCpuDescription(1), nullptr);
    EXPECT_EQ(Hostinfo_SystemUpTime(), 77);

    uint32_t smallest = 0;
    uint32_t largest = 0;
    uint32_t current = 0;
    EXPECT_TRUE(Hostinfo_GetMemoryInfoInPages(&smallest, &largest, &current));
    EXPECT_EQ(smallest, 128u);
    EXPECT_EQ(largest, UINT32_MAX);
    EXPECT_EQ(current, 2u);
    EXPECT_EQ(Hostinfo_GetModulePath(HOSTINFO_AS_CALLER), nullptr);
}

}  // namespace
