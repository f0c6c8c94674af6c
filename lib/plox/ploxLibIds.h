// The names of virtual volumes and their containers, and the keys of a volume's metadata.
#pragma once

#include <cstdint>

constexpr uint32_t PLOXLIB_CONTAINER_ID_SIZE = 37;  // of the text with its end
constexpr uint32_t PLOXLIB_VOLUME_ID_SIZE = 45;

extern "C" {

// --- Ids
//
// A volume is "rfc4122." and a UUID, "naa." and 16 or 32 hexadecimal digits, or 32 digits alone. A
// container is a UUID, also with "plox:" in front, or with one dash or none.

// FALSE for any other text. The 16 bytes go to `bytes`, which may be NULL.
bool PloxLib_ConvertUUIDStrToBin(const char* text, uint8_t* bytes);
bool PloxLib_GetContainerIdFromString(const char* text, uint8_t* bytes);
// The buffers have PLOXLIB_CONTAINER_ID_SIZE bytes and get a UUID in lower case.
bool PloxLib_GetStringFromContainerId(const uint8_t* bytes, char* text);
bool PloxLib_NormalizeContainerIdString(const char* text, char* normalized);
// The container of a datastore that the path lies in, as a new text, or NULL.
char* PloxLib_GetContainerIDByPath(const char* path);

// What a user calls a volume; it can't be taken for an id.
bool PloxLib_FriendlyNameIsValid(const char* name);

// --- Types of volumes

extern const char* PLOX_KV_VALUE_TYPE_META;
extern const char* PLOX_KV_VALUE_TYPE_DATA;
extern const char* PLOX_KV_VALUE_TYPE_SWAP;
extern const char* PLOX_KV_VALUE_TYPE_MEMORY;
extern const char* PLOX_KV_VALUE_TYPE_OTHER;

// --- Keys of the metadata

extern const char* PLOX_KV_KEY_NAME;
extern const char* PLOX_KV_KEY_TYPE;
extern const char* PLOX_KV_KEY_VMID;
extern const char* PLOX_KV_KEY_VMID_BASE;
extern const char* PLOX_KV_KEY_CONFIG_TYPE;
extern const char* PLOX_KV_KEY_GOS_TYPE;
extern const char* PLOX_KV_KEY_FDM;
extern const char* PLOX_KV_KEY_CREATE_TIME;
extern const char* PLOX_KV_KEY_CREATE_FINALIZE_TIME;
extern const char* PLOX_KV_TYPE_CID;
extern const char* PLOX_KV_KEY_PARENT;
extern const char* PLOX_KV_KEY_PARENT_CONTAINER;
extern const char* PLOX_KV_KEY_TYPE_HINT;
extern const char* PLOX_KV_KEY_ACCLOC_TYPE;
extern const char* PLOX_KV_KEY_UNREFED_OBJ;
extern const char* PLOX_KV_KEY_DESCRIPTOR;
extern const char* PLOX_KV_TYPE_PROFILE;
extern const char* PLOX_KV_KEY_NAMESPACE;
extern const char* PLOX_KV_KEY_LAST_FAILOVER_INFO;
extern const char* PLOX_KV_KEY_FLAGS;
extern const char* PLOX_KV_KEY_HRB_UUID;
extern const char* PLOX_KV_KEY_HRB_DESCRIPTION;
extern const char* PLOX_KV_KEY_HRB_CREATE_TIME;
extern const char* PLOX_KV_KEY_LOG_SECTOR_SIZE;
extern const char* PLOX_KV_KEY_PHY_SECTOR_SIZE;
// Kept only in the cache.
extern const char* PLOX_KEY_SIZE_LOGICAL_MB;
extern const char* PLOX_KEY_SIZE_COMMITTED_MB;
extern const char* PLOX_KEY_SIZE_INCONSISTENT;
extern const char* PLOX_KEY_SIZE_COMMITTED_LAST_UPDATE_TIME;

// --- How a container can be reached, and why not

extern const char* PLOXLIB_CONTAINER_ACCESSIBLE;
extern const char* PLOXLIB_CONTAINER_DEGRADED;
extern const char* PLOXLIB_CONTAINER_UNACCESSIBLE;
extern const char* PLOXLIB_CONTAINER_ACCESSIBILITY_UNINITIALIZED;
extern const char* PLOXLIB_CONTAINER_ACCESSIBILITY_INVALID;
extern const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_NONE;
extern const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_APD_START;
extern const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_APD_TIMEOUT;
extern const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_PDL;
extern const char* PLOXLIB_CONTAINER_INACCESSIBLE_REASON_NOTSET;
}
