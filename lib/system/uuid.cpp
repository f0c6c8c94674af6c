#include "system/uuid.h"

#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <string>

#include "base/owned.h"
#include "base/random.h"
#include "base/sha1.h"
#include "base/str.h"
#include "base/util.h"
#include "base/verify.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"
#include "system/hostinfo.h"
#include "system/mlbStatus.h"
#include "system/mlbSyscall.h"
#include "system/utilPath.h"

namespace {

constexpr uint8_t locationMark[] = {0x56, 0x4D};

UUID FromDigest(const void* first, size_t firstLength, const void* second, size_t secondLength) {
    SHA1Context context;
    uint8_t digest[20];
    ZDR_SHA1Init(&context);
    ZDR_SHA1Update(&context, first, firstLength);
    ZDR_SHA1Update(&context, second, secondLength);
    ZDR_SHA1Final(digest, &context);
    UUID uuid;
    memcpy(uuid.bytes, digest, sizeof uuid.bytes);
    return uuid;
}

// The fields of four, two and two bytes at the front change between text and firmware order.
void SwapFields(UUID* uuid) {
    std::reverse(uuid->bytes, uuid->bytes + 4);
    std::reverse(uuid->bytes + 4, uuid->bytes + 6);
    std::reverse(uuid->bytes + 6, uuid->bytes + 8);
}

int HexDigit(char digit) {
    if (digit >= '0' && digit <= '9') {
        return digit - '0';
    }
    const char lower = static_cast<char>(digit | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

bool ReadPacked(UUID* uuid, const char* text) {
    for (int i = 0; i < 16; i++) {
        if ((i == 4 || i == 6 || i == 8 || i == 10) && *text++ != '-') {
            return false;
        }
        const int high = HexDigit(text[0]);
        const int low = high < 0 ? -1 : HexDigit(text[1]);
        if (low < 0) {
            return false;
        }
        uuid->bytes[i] = static_cast<uint8_t>(high << 4 | low);
        text += 2;
    }
    return true;
}

// Values that gethostid makes of a loopback address tell nothing about the host.
bool IsUsableHostID(uint32_t id) {
    return id != 0 && id != UINT32_MAX && id != 0x007F0100 && id != 0x007F0101;
}

std::string HostIDText() {
    static std::atomic<bool> called;
    const bool first = !called.exchange(true);
    char error[128];
    if (MlbSyscall_Init(false, error, sizeof error)) {
        UUID firmware = {};
        const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_GET_FIRMWARE_UUID, &firmware);
        if (status == MLB_OK) {
            return Owned<char>(UUID_ConvertToText(&firmware)).get();
        }
        if (first) {
            Log("UUID: Molbane_GetDMIUUID failed (%#x)\n", status);
        }
    } else if (first) {
        Log("UUID: MlbSyscall_Init failed.\n");
    }
    static const uint32_t hostID = [] {
        // gethostid() itself would ask the name server, and wait for it.
        uint32_t id = 0;
        if (std::FILE* file = std::fopen("/etc/hostid", "re")) {
            if (std::fread(&id, sizeof id, 1, file) != 1) {
                id = 0;
            }
            std::fclose(file);
        }
        return id;
    }();
    const Owned<char> text(IsUsableHostID(hostID) ? Str_SafeAsprintf(nullptr, "%08x", hostID)
                                                  : UUID_ProperHostUUID());
    return text.get();
}

}  // namespace

char* UUID_ConvertToText(const UUID* uuid) {
    const uint8_t* b = uuid->bytes;
    return Str_SafeAsprintf(
        nullptr, "%02x %02x %02x %02x %02x %02x %02x %02x-%02x %02x %02x %02x %02x %02x %02x %02x",
        b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10], b[11], b[12], b[13],
        b[14], b[15]);
}

bool UUID_ConvertToBin(UUID* uuid, const char* text) {
    if (text == nullptr) {
        return false;
    }
    const auto isBlank = [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); };
    for (int i = 0; i < 16; i++) {
        if (i == 8 && *text++ != '-') {
            return false;
        }
        const char* start = text;
        while (isBlank(*text)) {
            text++;
        }
        if (text == start && i != 0 && i != 8) {
            return false;
        }
        unsigned value = 0;
        int digits = 0;
        for (int digit; (digit = HexDigit(*text)) >= 0; text++, digits++) {
            value = value << 4 | static_cast<unsigned>(digit);
            if (value > UINT8_MAX) {
                return false;
            }
        }
        if (digits == 0) {
            return false;
        }
        uuid->bytes[i] = static_cast<uint8_t>(value);
    }
    while (isBlank(*text)) {
        text++;
    }
    return *text == '\0';
}

char* UUID_PackText(const char* text, char* buffer, size_t size) {
    UUID uuid;
    if (!UUID_ConvertToBin(&uuid, text)) {
        return nullptr;
    }
    const uint8_t* b = uuid.bytes;
    Str_Snprintf(buffer, size,
                 "%02x%02x%02x%02x-%02x%02x-%02x%02x-%02x%02x-%02x%02x%02x%02x%02x%02x", b[0], b[1],
                 b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10], b[11], b[12], b[13], b[14],
                 b[15]);
    return buffer;
}

bool UUID_ConvertPackedToBin(UUID* uuid, const char* text) {
    if (!UUID_ConvertPackedToUUIDRFC4122(uuid, text)) {
        return false;
    }
    SwapFields(uuid);
    return true;
}

bool UUID_ConvertPackedToUUIDRFC4122(UUID* uuid, const char* text) {
    return text != nullptr && ReadPacked(uuid, text);
}

UUIDStyle UUID_GetStyle(const UUID* uuid) {
    if (memcmp(uuid->bytes, locationMark, sizeof locationMark) == 0) {
        return UUID_STYLE_LOCATION;
    }
    switch (uuid->bytes[0]) {
        case 'R':
            return UUID_STYLE_RANDOM;
        case 'B':
            return UUID_STYLE_SERVER_B;
        case 'P':
            return UUID_STYLE_SERVER_P;
        default:
            return UUID_STYLE_OTHER;
    }
}

bool UUID_IsUUIDGeneratedByThatWpqd(const UUID* uuid, uint32_t serverID) {
    const UUIDStyle style = UUID_GetStyle(uuid);
    return (style == UUID_STYLE_SERVER_B || style == UUID_STYLE_SERVER_P) &&
           uuid->bytes[1] == static_cast<uint8_t>(serverID);
}

char* UUID_CreateRandom() {
    return UUID_CreateRandomWpqStyle(0, UUID_STYLE_RANDOM);
}

char* UUID_CreateRandomWpqStyle(uint32_t serverID, UUIDStyle style) {
    UUID uuid;
    if (!Random_Crypto(sizeof uuid, &uuid)) {
        return nullptr;
    }
    switch (style) {
        case UUID_STYLE_LOCATION:
            memcpy(uuid.bytes, locationMark, sizeof locationMark);
            break;
        case UUID_STYLE_RANDOM:
            uuid.bytes[0] = 'R';
            break;
        case UUID_STYLE_SERVER_B:
        case UUID_STYLE_SERVER_P:
            uuid.bytes[0] = style == UUID_STYLE_SERVER_B ? 'B' : 'P';
            uuid.bytes[1] = static_cast<uint8_t>(serverID);
            break;
        default:
            NOT_REACHED();
    }
    return UUID_ConvertToText(&uuid);
}

bool UUID_CreateRandomRFC4122V4(UUID* uuid) {
    if (!Random_Crypto(sizeof *uuid, uuid)) {
        return false;
    }
    uuid->bytes[6] = (uuid->bytes[6] & 0x0F) | 0x40;
    uuid->bytes[8] = (uuid->bytes[8] & 0x3F) | 0x80;
    return true;
}

bool UUID_CreateRandomEFI(UUID* uuid) {
    if (!UUID_CreateRandomRFC4122V4(uuid)) {
        return false;
    }
    SwapFields(uuid);
    return true;
}

char* UUID_CreateLocation(const char* path, int32_t scheme) {
    if (scheme > 2) {
        Warning("%s: Unknown scheme control value %d\n", __func__, scheme);
        return nullptr;
    }
    const std::string host = scheme == 0 || scheme == 1 ? HostIDText() : std::string();
    const Owned<char> canonical(Util_GetCanonicalPath(path));
    if (canonical == nullptr) {
        Log("UUID: couldn't get canonical path\n");
    }
    const char* place = canonical != nullptr ? canonical.get() : path;
    UUID uuid = FromDigest(host.data(), host.size(), place, strlen(place));
    memcpy(uuid.bytes, locationMark, sizeof locationMark);
    return UUID_ConvertToText(&uuid);
}

char* UUID_GetHostUUID() {
    return UtilSafeStrdup0(HostIDText().c_str());
}

char* UUID_GetRealHostUUID() {
    return UUID_GetHostUUID();
}

char* UUID_ProperHostUUID() {
    uint64_t hardwareID = 0;
    Hostinfo_MachineID(nullptr, &hardwareID);
    UUID uuid = {};
    if (hardwareID != 0) {
        uuid = FromDigest(&hardwareID, sizeof hardwareID, nullptr, 0);
    } else {
        uint32_t nameHash = 0;
        Hostinfo_MachineID(&nameHash, nullptr);
        uuid = FromDigest(&nameHash, sizeof nameHash, nullptr, 0);
    }
    uuid.bytes[0] = 'R';
    return UUID_ConvertToText(&uuid);
}
