// Results of the HTTP client and their texts.
#pragma once

#include <cstdint>

enum HttpError : uint32_t {
    HTTP_SUCCESS = 0,
    HTTP_NOT_INITED = 1,
    HTTP_CONNECT = 2,
    HTTP_FILE_NOT_FOUND = 3,
    HTTP_INVAL = 4,
    HTTP_IO = 5,  // after all attempts
    HTTP_ASOCK = 6,
    HTTP_CORRUPT_DATA = 7,
    HTTP_ERROR_RESPONSE = 8,
    HTTP_IO_TIMEOUT = 9,
    HTTP_DISCONNECTED = 10,
    HTTP_GENERIC = 11,
};

extern "C" {
// Constant texts for any code: as a message-id text (system/msgId.h), and in English alone.
const char* Http_Err2MsgString(uint32_t code);
const char* Http_Err2String(uint32_t code);
}
