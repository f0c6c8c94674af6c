// Converters between UTF-8, UTF-16 and UTF-32, from one buffer to another.
//
// Each call converts as many whole characters as fit and moves both positions behind what it read
// and wrote, so that a caller can see the trouble spot, make room and go on. UTF-16 and UTF-32 are
// in host byte order. Nothing is added at the end: no NUL, no byte order mark.
#pragma once

#include <cstdint>

extern "C" {

enum ConvertUTFResult : int32_t {
    CONVERT_UTF_OK = 0,
    CONVERT_UTF_SOURCE_EXHAUSTED = 1,  // the source ends within a character
    CONVERT_UTF_TARGET_EXHAUSTED = 2,  // no room for the next character
    CONVERT_UTF_SOURCE_ILLEGAL = 3,
};

// What becomes of surrogates that stand alone. Ill-formed UTF-8 is refused either way.
enum ConvertUTFFlags : int32_t {
    CONVERT_UTF_STRICT = 0,   // refuse them
    CONVERT_UTF_LENIENT = 1,  // to UTF-16: U+FFFD; else as if they were characters
};

// Code points above 0x10FFFF never stop a conversion. To UTF-8 they become U+FFFD and the result is
// SOURCE_ILLEGAL; to UTF-16 the same happens when strict, except that they are left out, while
// lenient writes U+FFFD and is content.
ConvertUTFResult ConvertUTF32toUTF16(const uint32_t** source, const uint32_t* sourceEnd,
                                     uint16_t** target, uint16_t* targetEnd, ConvertUTFFlags flags);
ConvertUTFResult ConvertUTF32toUTF8(const uint32_t** source, const uint32_t* sourceEnd,
                                    uint8_t** target, uint8_t* targetEnd, ConvertUTFFlags flags);
ConvertUTFResult ConvertUTF16toUTF32(const uint16_t** source, const uint16_t* sourceEnd,
                                     uint32_t** target, uint32_t* targetEnd, ConvertUTFFlags flags);
ConvertUTFResult ConvertUTF16toUTF8(const uint16_t** source, const uint16_t* sourceEnd,
                                    uint8_t** target, uint8_t* targetEnd, ConvertUTFFlags flags);
ConvertUTFResult ConvertUTF8toUTF16(const uint8_t** source, const uint8_t* sourceEnd,
                                    uint16_t** target, uint16_t* targetEnd, ConvertUTFFlags flags);
ConvertUTFResult ConvertUTF8toUTF32(const uint8_t** source, const uint8_t* sourceEnd,
                                    uint32_t** target, uint32_t* targetEnd, ConvertUTFFlags flags);

// Whether the character at `source` is well-formed and ends before `sourceEnd`.
bool isLegalUTF8Sequence(const uint8_t* source, const uint8_t* sourceEnd);
}
