// Names and versions of the operating system.
#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <sys/utsname.h>

#include <mutex>
#include <string>

#include "base/str.h"
#include "base/util.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/hostinfo.h"

std::atomic<uint8_t> hostinfoCacheValid;
char hostinfoCachedOSName[128];
char hostinfoCachedOSFullName[512];
char hostinfoCachedDetailedData[10240];

HostinfoDetailedDataField detailedDataFields[11] = {
    {"architecture", "X86"},   {"bitness", ""},    {"buildNumber", ""},   {"cpeString", ""},
    {"distroAddlVersion", ""}, {"distroName", ""}, {"distroVersion", ""}, {"familyName", ""},
    {"kernelVersion", ""},     {"prettyName", ""}, {nullptr, ""},
};

namespace {

struct Version {
    int32_t numbers[4];  // major, minor, patch, and the first number behind them
    char release[sizeof(utsname::release)];
};

// Zeros for what the system doesn't say.
Version ReadVersion() {
    Version version = {};
    utsname system;
    if (uname(&system) != 0) {
        Warning("%s: unable to get host OS version (uname): %s\n", "HostinfoOSVersionInit",
                Err_Errno2String(errno));
        return version;
    }
    memcpy(version.release, system.release, sizeof version.release);
    char rest[sizeof version.release] = "";
    auto& [major, minor, patch, extra] = version.numbers;
    if (sscanf(version.release, "%d.%d.%d%64s", &major, &minor, &patch, rest) < 1) {
        Warning("%s: unable to parse host OS version string: %s\n", "HostinfoOSVersionInit",
                version.release);
    }
    sscanf(rest + strcspn(rest, "0123456789"), "%d", &extra);
    return version;
}

const Version& KernelVersion() {
    static const Version version = ReadVersion();
    return version;
}

void SetField(std::string_view name, const char* value) {
    for (HostinfoDetailedDataField& field : detailedDataFields) {
        if (field.name != nullptr && field.name == name) {
            Str_Snprintf(field.value, sizeof field.value, "%s", value);
        }
    }
}

// Empty when a field is too large, as the host may have filled them.
std::string DetailedData() {
    constexpr size_t longestPiece = 1024;
    std::string text;
    for (const auto* field = detailedDataFields; field->name != nullptr; field++) {
        std::string_view value = field->value;
        value = value.substr(0, value.find_last_not_of(" \t\n\v\f\r") + 1);
        if (value.empty()) {
            continue;
        }
        std::string piece = std::string(field->name) + "='";
        for (const char c : value) {
            if (c == '\'' || c == '\\') {
                piece += '\\';
            }
            piece += c;
        }
        piece += '\'';
        text += text.empty() ? "" : " ";
        text += piece;
        if (piece.size() > longestPiece || text.size() >= sizeof hostinfoCachedDetailedData) {
            Warning("%s: Error: detailed data field too large\n", "HostinfoOSDetailedData");
            return "";
        }
    }
    return text;
}

std::string ShortName() {
    const auto& [major, minor, patch, extra] = KernelVersion().numbers;
    std::string name = "molbane";
    if (major >= 5) {
        name += std::to_string(major);
        name += minor == 0 ? "" : std::to_string(minor);
    }
    return name;
}

bool FillCaches() {
    static std::mutex lock;
    const std::lock_guard guard(lock);
    if (hostinfoCacheValid) {
        return true;
    }
    utsname system;
    if (uname(&system) != 0) {
        Warning("%s: uname failed %d\n", "HostinfoOSData", errno);
        return false;
    }
    SetField("familyName", system.sysname);
    SetField("distroName", system.sysname);
    SetField("kernelVersion", system.release);
    SetField("bitness", "64");
    Str_Strcpy(hostinfoCachedDetailedData, DetailedData().c_str(),
               sizeof hostinfoCachedDetailedData);
    Str_Strcpy(hostinfoCachedOSName, ShortName().c_str(), sizeof hostinfoCachedOSName);
    Str_Sprintf(hostinfoCachedOSFullName, sizeof hostinfoCachedOSFullName, "Zandor Qlxi %s",
                system.release);
    hostinfoCacheValid = 1;
    return true;
}

}  // namespace

char* Hostinfo_GetOSName() {
    return FillCaches() ? UtilSafeStrdup0(hostinfoCachedOSFullName) : nullptr;
}

char* Hostinfo_GetOSGuestString() {
    return FillCaches() ? UtilSafeStrdup0(hostinfoCachedOSName) : nullptr;
}

char* Hostinfo_GetOSDetailedData() {
    return FillCaches() ? UtilSafeStrdup0(hostinfoCachedDetailedData) : nullptr;
}

int32_t Hostinfo_OSVersion(uint32_t index) {
    return index < 4 ? KernelVersion().numbers[index] : 0;
}

const char* Hostinfo_OSVersionString() {
    return KernelVersion().release;
}

int32_t Hostinfo_GetSystemBitness() {
    utsname system;
    if (uname(&system) != 0) {
        return -1;
    }
    const std::string_view machine = system.machine;
    return machine.find("x86_64") != std::string_view::npos ||
                   machine.find("aarch64") != std::string_view::npos
               ? 64
               : 32;
}
