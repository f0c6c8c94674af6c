#include <algorithm>
#include <atomic>
#include <charconv>
#include <iterator>
#include <string>
#include <string_view>

#include "base/hostType.h"
#include "base/str.h"
#include "base/util.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"
#include "system/hostinfo.h"
#include "system/hostinfoInt.h"
#include "system/mlbStatus.h"

namespace {

std::string_view Trim(std::string_view text) {
    constexpr std::string_view blank = " \t\n\v\f\r";
    const size_t start = text.find_first_not_of(blank);
    if (start == std::string_view::npos) {
        return {};
    }
    return text.substr(start, text.find_last_not_of(blank) + 1 - start);
}

// Takes the next line off the text, which must not be empty.
std::string_view NextLine(std::string_view* text) {
    const std::string_view line = text->substr(0, text->find('\n'));
    text->remove_prefix(std::min(line.size() + 1, text->size()));
    return line;
}

HostinfoCpuVendor Vendor(const Cpuid& leaf) {
    const uint32_t words[] = {leaf.ebx, leaf.edx, leaf.ecx};
    const std::string_view name(reinterpret_cast<const char*>(words), sizeof words);
    return name == "GenuineIntel"   ? HOSTINFO_CPU_INTEL
           : name == "AuthenticAMD" ? HOSTINFO_CPU_AMD
           : name == "HygonGenuine" ? HOSTINFO_CPU_HYGON
                                    : HOSTINFO_CPU_OTHER;
}

void AppendLeaf(std::string* text, uint32_t leaf, const Cpuid& answer) {
    char piece[48];
    Str_Sprintf(piece, sizeof piece, "%08X:%08X%08X%08X%08X-", leaf, answer.eax, answer.ebx,
                answer.ecx, answer.edx);
    text->append(piece);
}

}  // namespace

int32_t CountCpus(std::string_view cpuinfo) {
    int32_t count = 0;
    while (!cpuinfo.empty()) {
        count += NextLine(&cpuinfo).starts_with("processor");
    }
    return count;
}

std::optional<uint32_t> FindCpuMhz(std::string_view cpuinfo, int32_t cpu) {
    std::string_view found;
    for (int32_t next = 0; next <= cpu && !cpuinfo.empty();) {
        const std::string_view line = NextLine(&cpuinfo);
        const size_t colon = line.find(':');
        if (colon != std::string_view::npos && line.find("cpu MHz") != std::string_view::npos) {
            found = Trim(line.substr(colon + 1));
            next++;
        }
    }
    double rate = 0;
    const auto parsed = std::from_chars(found.data(), found.data() + found.size(), rate);
    if (parsed.ec != std::errc() || !(rate >= 0 && rate < UINT32_MAX)) {
        return std::nullopt;
    }
    return static_cast<uint32_t>(rate + 0.5);
}

bool Hostinfo_GetCpuid(HostinfoCpuIdInfo* info) {
    const Cpuid first = ReadCpuid(0);
    if (first.eax == 0) {
        Warning("HOSTINFO: No CPUID information available.\n");
        return false;
    }
    const Cpuid features = ReadCpuid(1);
    const uint32_t version = features.eax;
    *info = {
        .vendor = Vendor(first),
        .version = version,
        .family = static_cast<uint8_t>(version >> 8 & 0xF),
        .model = static_cast<uint8_t>(version >> 4 & 0xF),
        .stepping = static_cast<uint8_t>(version & 0xF),
        .type = static_cast<uint8_t>(version >> 12 & 0x3),
        .featuresEdx = features.edx,
        .featuresEcx = features.ecx,
    };
    return true;
}

char* Hostinfo_GetCpuidStr() {
    constexpr uint32_t leaves[][3] = {{0, 1, 0xA}, {0x80000000, 0x80000001, 0x80000008}};
    std::string text;
    for (const auto& [base, second, third] : leaves) {
        const Cpuid answer = ReadCpuid(base);
        if (answer.eax < base) {
            Warning("HOSTINFO: No CPUID information available. Based = %08X.\n", base);
            continue;
        }
        AppendLeaf(&text, base, answer);
        for (const uint32_t leaf : {second, third}) {
            if (leaf <= answer.eax) {
                AppendLeaf(&text, leaf, ReadCpuid(leaf));
            }
        }
    }
    if (!text.empty()) {
        text.pop_back();
    }
    return UtilSafeStrdup0(text.c_str());
}

int32_t Hostinfo_NumCPUs() {
    static std::atomic<int32_t> known;
    if (const int32_t count = known; count > 0) {
        return count;
    }
    int32_t count = 0;
    if (HostType_OSIsMlb()) {
        if (Kernel_Syscall(SYSCALL_GET_CPU_COUNT, &count) != MLB_OK) {
            return -1;
        }
    } else {
        count = CountCpus(ReadSystemFile("/proc/cpuinfo").value_or(""));
    }
    if (count <= 0) {
        return -1;
    }
    known = count;
    return count;
}

bool Hostinfo_GetRatedCpuMhz(int32_t cpu, uint32_t* mhz) {
    if (HostType_OSIsMlb()) {
        uint32_t kilohertz = 0;
        const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_GET_CPU_SPEED, cpu, &kilohertz);
        *mhz = kilohertz / 1000;
        return status == MLB_OK;
    }
    if (cpu < 0) {
        return false;
    }
    const auto cpuinfo = ReadSystemFile("/proc/cpuinfo");
    if (!cpuinfo) {
        Warning("HOSTINFO: %s: Unable to open /proc/cpuinfo\n", "HostinfoGetCpuInfo");
        return false;
    }
    const auto found = FindCpuMhz(*cpuinfo, cpu);
    if (found) {
        *mhz = *found;
    }
    return found.has_value();
}

char* Hostinfo_GetCpuDescription(uint32_t cpu) {
    char description[64] = "";
    if (Kernel_Syscall(SYSCALL_GET_CPU_DESCRIPTION, cpu, description, sizeof description) !=
        MLB_OK) {
        return nullptr;
    }
    description[sizeof description - 1] = '\0';
    return UtilSafeStrdup0(description);
}
