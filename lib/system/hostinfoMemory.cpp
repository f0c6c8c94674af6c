// Memory, load and uptime.
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>

#include "base/hostType.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/hostinfo.h"
#include "system/hostinfoInt.h"
#include "system/mlbStatus.h"
#include "system/mlbSyscall.h"

namespace {

constexpr uint32_t smallestMemory = 128;

// Machines with more pages than fit have as many as fit.
uint32_t Pages(uint64_t bytes) {
    return static_cast<uint32_t>(std::min<uint64_t>(bytes / 4096, UINT32_MAX));
}

uint64_t Unit(const struct sysinfo& info) {
    return info.mem_unit == 0 ? 1 : info.mem_unit;
}

// The file that all threads read the uptime from, or -1. Once open it stays so.
int UptimeFile() {
    static std::atomic<int> shared = -1;
    int known = shared;
    if (known != -1) {
        return known;
    }
    const int opened = open("/proc/uptime", O_RDONLY | O_CLOEXEC);
    if (opened == -1) {
        Warning("HOSTINFO: Failed to open /proc/uptime: %s\n", Err_Errno2String(errno));
        return -1;
    }
    if (shared.compare_exchange_strong(known, opened)) {
        return opened;
    }
    close(opened);
    return known;
}

// For a process whose shared descriptor somebody closed.
ssize_t ReadUptimeAnew(char* buffer, size_t size) {
    static std::atomic<bool> warned;
    if (!warned.exchange(true)) {
        Warning("HOSTINFO: Failed to pread /proc/uptime: %s\n", Err_Errno2String(errno));
    }
    const int descriptor = open("/proc/uptime", O_RDONLY | O_CLOEXEC);
    if (descriptor == -1) {
        Warning("HOSTINFO: Failed to retry open /proc/uptime: %s\n", Err_Errno2String(errno));
        return -1;
    }
    const ssize_t length = read(descriptor, buffer, size);
    if (length == -1) {
        Warning("HOSTINFO: Failed to read /proc/uptime: %s\n", Err_Errno2String(errno));
    }
    close(descriptor);
    return length;
}

}  // namespace

std::optional<std::string> ReadSystemFile(const char* path) {
    FILE* file = fopen(path, "re");
    if (file == nullptr) {
        return std::nullopt;
    }
    std::string text;
    char buffer[4096];
    while (const size_t length = fread(buffer, 1, sizeof buffer, file)) {
        text.append(buffer, length);
    }
    fclose(file);
    return text;
}

uint64_t FindCachedKilobytes(const std::string& meminfo) {
    constexpr char name[] = "Cached:";
    const size_t start = meminfo.find(name);
    if (start == std::string::npos) {
        return 0;
    }
    const char* text = meminfo.c_str() + start + strlen(name);
    text += strspn(text, " \t");
    uint64_t kilobytes = 0;
    std::from_chars(text, text + strlen(text), kilobytes);
    return kilobytes;
}

std::optional<int64_t> ParseUptime(std::string_view text) {
    constexpr double longest = 9e12;  // what fits as microseconds
    double seconds;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), seconds);
    if (parsed.ec != std::errc() || !(seconds >= 0 && seconds < longest)) {
        return std::nullopt;
    }
    return static_cast<int64_t>(seconds * 1000 * 1000);
}

uint64_t RoundUpMemory(uint64_t bytes) {
    constexpr uint64_t megabyte = 1024 * 1024;
    const uint64_t step = (bytes < 128 * megabyte ? 8 : 32) * megabyte;
    return (bytes + step - 1) / step * step;
}

bool HostinfoGetLinuxMemoryInfoInPages(uint32_t* minSize, uint32_t* maxSize,
                                       uint32_t* currentSize) {
    struct sysinfo info;
    if (sysinfo(&info) != 0) {
        return false;
    }
    *minSize = smallestMemory;
    *maxSize = Pages(RoundUpMemory(info.totalram * Unit(info)));
    if (currentSize != nullptr) {
        const auto meminfo = ReadSystemFile("/proc/meminfo");
        if (!meminfo) {
            Warning("HOSTINFO: %s: Unable to open /proc/meminfo\n", "HostinfoGetMemInfo");
        }
        // What the cache holds is given up for programs.
        const uint64_t cached = FindCachedKilobytes(meminfo.value_or(""));
        *currentSize = Pages(info.freeram * Unit(info) + cached * 1024);
    }
    return true;
}

bool Hostinfo_GetMemoryInfoInPages(uint32_t* minSize, uint32_t* maxSize, uint32_t* currentSize) {
    char error[128];
    uint64_t bytes[2] = {};
    if (!MlbSyscall_Init(false, error, sizeof error) ||
        Kernel_Syscall(SYSCALL_GET_MEMORY_SIZES, bytes) != MLB_OK) {
        return false;
    }
    *minSize = smallestMemory;
    *maxSize = Pages(bytes[0]);
    if (currentSize != nullptr) {
        *currentSize = Pages(bytes[1]);
    }
    return true;
}

bool Hostinfo_GetSwapInfoInPages(uint32_t* total, uint32_t* free) {
    struct sysinfo info;
    if (sysinfo(&info) != 0) {
        return false;
    }
    if (total != nullptr) {
        *total = Pages(info.totalswap * Unit(info));
    }
    if (free != nullptr) {
        *free = Pages(info.freeswap * Unit(info));
    }
    return true;
}

bool Hostinfo_GetLoadAverage(uint32_t* load) {
    double averages[3];
    if (getloadavg(averages, 3) < 3) {
        return false;
    }
    *load = static_cast<uint32_t>(static_cast<float>(averages[0]) * 100);
    return true;
}

void Hostinfo_LogLoadAverage() {
    double averages[3];
    if (getloadavg(averages, 3) == 3) {
        Log("LOADAVG: %.2f %.2f %.2f\n", averages[0], averages[1], averages[2]);
    }
}

void Hostinfo_LogMemUsage() {
    const auto statm = ReadSystemFile("/proc/self/statm");
    if (!statm || statm->empty()) {
        return;
    }
    long pages[7] = {};
    const char* text = statm->c_str();
    for (long& value : pages) {
        char* end;
        value = strtol(text, &end, 10);
        text = end;
    }
    Log("RUSAGE size=%ld resident=%ld share=%ld trs=%ld lrs=%ld drs=%ld dt=%ld\n", pages[0],
        pages[1], pages[2], pages[3], pages[4], pages[5], pages[6]);
}

int64_t Hostinfo_SystemUpTime() {
    if (HostType_OSIsMlb()) {
        int64_t microseconds = 0;
        if (Kernel_Syscall(SYSCALL_GET_UPTIME, &microseconds) != MLB_OK) {
            Log("%s: failure!\n", __func__);
            return 0;
        }
        return microseconds;
    }
    const int file = UptimeFile();
    if (file == -1) {
        return 0;
    }
    char buffer[255];
    ssize_t length = pread(file, buffer, sizeof buffer, 0);
    if (length == -1) {
        length = ReadUptimeAnew(buffer, sizeof buffer);
    }
    if (length == -1) {
        return 0;
    }
    const auto uptime = ParseUptime({buffer, static_cast<size_t>(length)});
    if (!uptime) {
        Warning("HOSTINFO: Failed to parse /proc/uptime\n");
    }
    return uptime.value_or(0);
}
