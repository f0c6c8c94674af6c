// Results of key safes and user key rings.
#pragma once

#include <cstdint>

enum KeySafeError : uint32_t {
    KEYSAFE_ERROR_SUCCESS = 0,
    KEYSAFE_ERROR_NO_MEMORY = 1,
    KEYSAFE_ERROR_CRYPTO = 2,
    KEYSAFE_ERROR_NEED_KEY = 3,
    KEYSAFE_ERROR_BAD_FORMAT = 4,
    KEYSAFE_ERROR_UNKNOWN = 5,
    KEYSAFE_ERROR_LOCKED = 6,
    KEYSAFE_ERROR_EMPTY = 7,
    KEYSAFE_ERROR_IO = 8,
    KEYSAFE_ERROR_LOCATOR = 9,
    KEYSAFE_ERROR_BAD_PARAMETER = 10,
};

extern "C" {
// Constant texts for any code: as a message-id text (system/msgId.h), and in English alone.
const char* KeySafeError_ToMsgString(uint32_t error);
const char* KeySafeError_ToString(uint32_t error);
}
