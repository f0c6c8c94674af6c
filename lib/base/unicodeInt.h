// What the parts of the Unicode layer share.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/codeSet.h"
#include "base/unicode.h"

inline bool IsAscii(const char* text, size_t length) {
    return std::all_of(text, text + length, [](uint8_t byte) { return byte < 0x80; });
}

// The library's strings are valid UTF-8; operations that rely on it end the process otherwise. The
// function is the operation.
inline void RequireUtf8(const char* function, const char* string) {
    if (CodeSet_LengthInCodePoints(string) < 0) {
        Panic("%s: invalid UTF8 string @ %p\n", function, string);
    }
}

inline uint32_t FoldCodePoint(uint32_t codePoint) {
    return codePoint > 0xFFFF ? codePoint : UnicodeSimpleCaseFold(static_cast<uint16_t>(codePoint));
}
