/*
 * Turns the text forms of volume and container ids into 16 bytes and back, tells names from ids,
 * and defines the strings used for metadata keys, volume types and container states. Both parsers
 * hand their own table of forms to one template, which looks for the form that fits the whole text
 * and then collects the digits. Normalizing goes from text to bytes to text, so each accepted
 * spelling of a container ends as the same UUID. The functions keep no state between calls.
 */
#include "plox/ploxLibIds.h"

#include <string.h>
#include <strings.h>

#include <string_view>

#include "base/hexDigit.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "io/file.h"
#include "plox/ploxLibLogInt.h"

namespace {

// 'x' stands for a hexadecimal digit.
#define EIGHT "xxxxxxxx"
#define UUID EIGHT "-xxxx-xxxx-xxxx-xxxx" EIGHT
// The forms are 44, 36, 20 and 32 characters long, so at most one can fit a text and their order
// doesn't matter. The longest one with its end gives the 45 of PLOXLIB_VOLUME_ID_SIZE.
constexpr std::string_view volumeForms[] = {"rfc4122." UUID, "naa." EIGHT EIGHT EIGHT EIGHT,
                                            "naa." EIGHT EIGHT, EIGHT EIGHT EIGHT EIGHT};
// Again all lengths differ: 36, 33 and 32. A form can't have 'x' as a literal character, since
// HasForm and Parse take each 'x' for a digit.
constexpr std::string_view containerForms[] = {UUID, EIGHT EIGHT "-" EIGHT EIGHT,
                                               EIGHT EIGHT EIGHT EIGHT};
#undef UUID
#undef EIGHT

bool HasForm(std::string_view text, std::string_view form) {
    if (text.size() != form.size()) {
        return false;
    }
    for (size_t i = 0; i < text.size(); i++) {
        // Literal characters must match in case, too: "NAA." doesn't fit "naa.".
        if (form[i] == 'x' ? HexDigit(text[i]) < 0 : text[i] != form[i]) {
            return false;
        }
    }
    return true;
}

// Whether the text has one of the forms; its digits then go to the 16 bytes.
template <size_t count>
bool Parse(const char* text, const std::string_view (&forms)[count], uint8_t* bytes) {
    for (const std::string_view form : forms) {
        if (!HasForm(text, form)) {
            continue;
        }
        if (bytes != nullptr) {
            // Matters for the form with 16 digits, which fills bytes 0 to 7 and leaves 8 to 15 at
            // zero. The other forms overwrite all 16.
            memset(bytes, 0, 16);
            for (size_t i = form.find('x'), digits = 0; i < form.size(); i++) {
                if (form[i] == 'x') {
                    // Two digits make a byte, the high one first: 'a' and '7' take it from 0 to
                    // 0x0a and then to 0xa7. A dash leaves the count of digits as it is.
                    bytes[digits / 2] =
                        static_cast<uint8_t>(bytes[digits / 2] << 4 | HexDigit(text[i]));
                    digits++;
                }
            }
        }
        return true;
    }
    // The caller's bytes are untouched when no form fits.
    return false;
}

}  // namespace

bool PloxLib_ConvertUUIDStrToBin(const char* text, uint8_t* bytes) {
    return text != nullptr && Parse(text, volumeForms, bytes);
}

bool PloxLib_GetContainerIdFromString(const char* text, uint8_t* bytes) {
    constexpr std::string_view scheme = "plox:";
    if (text != nullptr) {
        const char* found = Str_Strnstr(text, scheme.data(), scheme.size() + 1);
        // The id must reach to the end of the text, with or without the scheme: a path behind it
        // makes the size differ from each form.
        if (Parse(found == nullptr ? text : found + scheme.size(), containerForms, bytes)) {
            return true;
        }
    }
    PLOX_REPORT("Bad Plox Container format : %s", text);
    return false;
}

bool PloxLib_GetStringFromContainerId(const uint8_t* bytes, char* text) {
    char* next = text;
    for (int i = 0; i < 16; i++) {
        // Dashes go in front of bytes 4, 6, 8 and 10, which gives groups of 8, 4, 4, 4 and 12
        // digits.
        if (i == 4 || i == 6 || i == 8 || i == 10) {
            *next++ = '-';
        }
        *next++ = "0123456789abcdef"[bytes[i] >> 4];
        *next++ = "0123456789abcdef"[bytes[i] & 0xF];
    }
    *next++ = '\0';
    // 32 digits, 4 dashes and the end are 37 characters, so this holds for any 16 bytes.
    return next == text + PLOXLIB_CONTAINER_ID_SIZE;
}

bool PloxLib_NormalizeContainerIdString(const char* text, char* normalized) {
    uint8_t bytes[16];
    // The text is read completely before the result is written, and a text that doesn't parse
    // leaves the result buffer alone.
    if (!PloxLib_GetContainerIdFromString(text, bytes) ||
        !PloxLib_GetStringFromContainerId(bytes, normalized)) {
        PLOX_REPORT("%s failed for %s", __func__, text);
        return false;
    }
    return true;
}

char* PloxLib_GetContainerIDByPath(const char* path) {
    constexpr std::string_view root = "/garn/volumes/plox:";
    const Owned<char> full(File_FullPath(path));
    const char* found = full == nullptr ? nullptr : strstr(full.get(), root.data());
    if (found == nullptr) {
        return nullptr;
    }
    found += root.size();
    // The match lies inside the full path, which is freed on return, hence the copy. It runs to
    // the next slash or the end: "/garn/volumes/plox:abc/vm1" gives "abc". Whether that has the
    // form of a container id isn't checked.
    return UtilSafeStrndup0(found, strcspn(found, "/"));
}

// The two prefixes are refused in any case and whatever follows them; the conversion then catches
// 32 bare digits. A UUID without a prefix passes, since it is a form of containers and not of
// volumes.
bool PloxLib_FriendlyNameIsValid(const char* name) {
    return name != nullptr && strncasecmp(name, "rfc4122.", 8) != 0 &&
           strncasecmp(name, "naa.", 4) != 0 && !PloxLib_ConvertUUIDStrToBin(name, nullptr);
}

const char* PLOX_KV_VALUE_TYPE_META = "Config";
const char* PLOX_KV_VALUE_TYPE_DATA = "Data";
const char* PLOX_KV_VALUE_TYPE_SWAP = "Swap";
const char* PLOX_KV_VALUE_TYPE_MEMORY = "Memory";
const char* PLOX_KV_VALUE_TYPE_OTHER = "Other";

const char* PLOX_KV_KEY_NAME = "ZDR_PloxName";
const char* PLOX_KV_KEY_TYPE = "ZDR_PloxType";
const char* PLOX_KV_KEY_VMID = "ZDR_VmID";
// Begins with the whole of PLOX_KV_KEY_VMID, so a comparison by that prefix would match both.
const char* PLOX_KV_KEY_VMID_BASE = "ZDR_VmID_";
const char* PLOX_KV_KEY_CONFIG_TYPE = "ZDR_ConfigType";
const char* PLOX_KV_KEY_GOS_TYPE = "ZDR_GosType";
const char* PLOX_KV_KEY_FDM = "ZDR_FdmProtected";
const char* PLOX_KV_KEY_CREATE_TIME = "ZDR_CreateTime";
const char* PLOX_KV_KEY_CREATE_FINALIZE_TIME = "ZDR_CreateFinalizeTime";
const char* PLOX_KV_TYPE_CID = "ZDR_ContainerId";
const char* PLOX_KV_KEY_PARENT = "ZDR_PloxParentUUID";
const char* PLOX_KV_KEY_PARENT_CONTAINER = "ZDR_PloxParentContainer";
const char* PLOX_KV_KEY_TYPE_HINT = "ZDR_PloxTypeHint";
const char* PLOX_KV_KEY_ACCLOC_TYPE = "ZDR_PloxAllocationType";
const char* PLOX_KV_KEY_UNREFED_OBJ = "ZDR_UnreferencedObj";
const char* PLOX_KV_KEY_DESCRIPTOR = "ZDR_PloxDescriptor";
const char* PLOX_KV_TYPE_PROFILE = "ZDR_PloxProfile";
const char* PLOX_KV_KEY_NAMESPACE = "ZDR_PloxNamespace";
const char* PLOX_KV_KEY_LAST_FAILOVER_INFO = "ZDR_LastFailoverInfo";
const char* PLOX_KV_KEY_FLAGS = "ZDR_Flags";
const char* PLOX_KV_KEY_HRB_UUID = "ZDR_HrbUuid";
const char* PLOX_KV_KEY_HRB_DESCRIPTION = "ZDR_HrbDescription";
const char* PLOX_KV_KEY_HRB_CREATE_TIME = "ZDR_HrbCreateTime";
const char* PLOX_KV_KEY_LOG_SECTOR_SIZE = "ZDR_PloxLogicalSectorSize";
const char* PLOX_KV_KEY_PHY_SECTOR_SIZE = "ZDR_PloxPhyicalSectorSize";
// These four lack the "ZDR_" that the keys above begin with.
const char* PLOX_KEY_SIZE_LOGICAL_MB = "Size_LogicalMB";
const char* PLOX_KEY_SIZE_COMMITTED_MB = "Size_CommittedMB";
const char* PLOX_KEY_SIZE_INCONSISTENT = "Inconsistent_Size";
const char* PLOX_KEY_SIZE_COMMITTED_LAST_UPDATE_TIME = "Size_CommittedLastUpdateTime";

const char* PLOXLIB_CONTAINER_ACCESSIBLE = "Accessible";
const char* PLOXLIB_CONTAINER_DEGRADED = "Degraded";
const char* PLOXLIB_CONTAINER_UNACCESSIBLE = "Unaccessible";
const char* PLOXLIB_CONTAINER_ACCESSIBILITY_UNINITIALIZED = "Uninitialized";
const char* PLOXLIB_CONTAINER_ACCESSIBILITY_INVALID = "Invalid";
// The five strings from here on are reasons, the five above are states.
const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_NONE = "None";
const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_APD_START = "APD_Start";
const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_APD_TIMEOUT = "APD_Timeout";
const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_PDL = "PDL";
const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_NOTSET = "NotSet";
