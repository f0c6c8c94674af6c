#include "system/uuid.h"

#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <string>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/sha1.h"
#include "base/str.h"
#include "base/util.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "system/hostinfo.h"
#include "system/mlbStatus.h"

namespace {

std::string HostID() {
    constexpr uint32_t getFirmwareUUID = 1209;
    if (HostType_OSIsMlb()) {
        uint8_t id[16] = {};
        const uint32_t status = Kernel_Syscall(getFirmwareUUID, id);
        if (status == MLB_OK) {
            return Owned<char>(UUID_ConvertToText(id)).get();
        }
        Log("UUID: Molbane_GetDMIUUID failed (%#x)\n", status);
    }
    // The last two are what the loopback address gives.
    constexpr uint32_t invalid[] = {0, UINT32_MAX, 0x007F0100, 0x007F0101};
    const auto id = static_cast<uint32_t>(gethostid());
    const bool valid = std::find(std::begin(invalid), std::end(invalid), id) == std::end(invalid);
    Log("UUID: %s gethostid routine. Value = %X.\n", valid ? "Valid" : "Invalid", id);
    return Owned<char>(valid ? Str_SafeAsprintf(nullptr, "%08x", id) : UUID_ProperHostUUID()).get();
}

}  // namespace

char* UUID_ConvertToText(const uint8_t id[16]) {
    std::string text;
    for (int i = 0; i < 16; i++) {
        char digits[4];
        Str_Sprintf(digits, sizeof digits, "%02x%c", id[i], i == 7 ? '-' : ' ');
        text += digits;
    }
    text.pop_back();
    return UtilSafeStrdup0(text.c_str());
}

char* UUID_GetHostUUID() {
    static const std::string& text = *new std::string(HostID());
    return UtilSafeStrdup0(text.c_str());
}

char* UUID_ProperHostUUID() {
    uint32_t nameHash;
    uint64_t hardwareID;
    Hostinfo_MachineID(&nameHash, &hardwareID);
    SHA1Context context;
    ZDR_SHA1Init(&context);
    if (hardwareID != 0) {
        ZDR_SHA1Update(&context, &hardwareID, sizeof hardwareID);
    } else {
        ZDR_SHA1Update(&context, &nameHash, sizeof nameHash);
    }
    uint8_t digest[20];
    ZDR_SHA1Final(digest, &context);
    digest[0] = 'R';
    return UUID_ConvertToText(digest);
}
