// What the parts of the code-set layer share.
#pragma once

#include <unicode/utf8.h>

#include <algorithm>
#include <cstdint>

#include "base/codeSet.h"
#include "base/dynBuf.h"
#include "base/owned.h"

constexpr uint32_t lastCodePoint = 0x10FFFF;
constexpr uint32_t replacementCharacter = 0xFFFD;

// Writes the one to four bytes of a code point and returns the position behind them.
inline char* PutUtf8(char* to, uint32_t codePoint) {
    int32_t length = 0;
    U8_APPEND_UNSAFE(to, length, codePoint);
    return to + length;
}

// The number of code points in text that is known to be UTF-8.
inline int64_t CountLeadBytes(const char* first, const char* last) {
    return std::count_if(first, last, [](char byte) { return (byte & 0xC0) != 0x80; });
}

// Makes room behind what the buffer holds. One whose data was detached is empty, whatever its size
// says.
inline bool Reserve(DynBuf* buffer, size_t room) {
    if (buffer->data == nullptr) {
        buffer->size = 0;
    }
    return buffer->allocated - buffer->size >= room || DynBuf_Enlarge(buffer, buffer->size + room);
}

// A conversion into a DynBuf as one into a new buffer, with the terminator that those have.
template <typename Convert>
bool ConvertToNewBuffer(char** out, size_t* outSize, Convert convert) {
    DynBuf buffer;
    DynBuf_Init(&buffer);
    const bool converted =
        convert(&buffer) && DynBuf_Append(&buffer, "\0\0\0", 4) && DynBuf_Trim(&buffer);
    if (!converted) {
        DynBuf_Destroy(&buffer);
    }
    *out = buffer.data;
    *outSize = converted ? buffer.size - 4 : 0;
    return converted;
}
