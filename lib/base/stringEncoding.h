// Text encodings by number.
#pragma once

#include <cstdint>

// Each encoding that the library knows by name has a number from 0 up; the others than these come
// from Unicode_EncodingNameToEnum. Stored nowhere, but fixed: hosts and callers may hold them.
enum StringEncoding : int32_t {
    STRING_ENCODING_UNKNOWN = -2,
    STRING_ENCODING_DEFAULT = -1,  // the process's current encoding, which is UTF-8
    STRING_ENCODING_UTF8 = 0,
    STRING_ENCODING_UTF16_LE = 1,
    STRING_ENCODING_UTF16_BE = 2,
    STRING_ENCODING_UTF16 = 3,
    STRING_ENCODING_UTF32_LE = 4,
    STRING_ENCODING_UTF32_BE = 5,
    STRING_ENCODING_UTF32 = 6,
    STRING_ENCODING_US_ASCII = 7,
    STRING_ENCODING_ISO_8859_1 = 8,
    STRING_ENCODING_WINDOWS_1252 = 35,
};
