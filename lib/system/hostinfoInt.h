// What the host facts share: the processor's answers, and readers for the texts under "/proc",
// which take whatever stands there.
#pragma once

#include <cpuid.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct Cpuid {
    uint32_t eax;
    uint32_t ebx;
    uint32_t ecx;
    uint32_t edx;
};

inline Cpuid ReadCpuid(uint32_t leaf) {
    Cpuid answer;
    __cpuid_count(leaf, 0, answer.eax, answer.ebx, answer.ecx, answer.edx);
    return answer;
}

// Nothing when the file can't be opened.
std::optional<std::string> ReadSystemFile(const char* path);

int32_t CountCpus(std::string_view cpuinfo);
// The rate of the CPU with this index, or of the last one before it.
std::optional<uint32_t> FindCpuMhz(std::string_view cpuinfo, int32_t cpu);
// The kilobytes of the page cache, or 0.
uint64_t FindCachedKilobytes(const std::string& meminfo);
std::optional<int64_t> ParseUptime(std::string_view text);

// Machines have less memory than was built in, because the firmware keeps some.
uint64_t RoundUpMemory(uint64_t bytes);
