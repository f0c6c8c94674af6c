/*
 * Converts between bytes and Base64 text, into buffers of the caller or newly allocated ones.
 * Encoding turns three bytes into four characters; decoding looks each character up in one table
 * and gathers six bits at a time until a byte is full. The Easy functions work out the size,
 * allocate and call the plain ones, and what they return belongs to the caller.
 */
#include "base/base64.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <array>

#include "base/owned.h"

namespace {

constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// What a character stands for: its six bits or one of these.
constexpr uint8_t invalid = 0xFF;
// These marks lie above 63, so they can't be mistaken for six bits.
constexpr uint8_t skipped = 0xFE;
constexpr uint8_t end = 0xFD;

constexpr std::array<uint8_t, 256> meanings = [] {
    std::array<uint8_t, 256> table;
    table.fill(invalid);
    for (uint8_t i = 0; i < 64; ++i) {
        table[static_cast<uint8_t>(alphabet[i])] = i;
    }
    for (const char c : {'\t', '\n', '\v', '\f', '\r', ' '}) {
        table[static_cast<uint8_t>(c)] = skipped;
    }
    table['\0'] = table['='] = end;
    return table;
}();

void Store(size_t* length, size_t value) {
    if (length != nullptr) {
        *length = value;
    }
}

}  // namespace

// Counts a started group as a whole one and adds the terminator: 4 bytes need (1 + 1) * 4 + 1 = 9.
size_t Base64_EncodedLength(const uint8_t*, size_t size) {
    return (size / 3 + (size % 3 != 0)) * 4 + 1;
}

bool Base64_Encode(const uint8_t* source, size_t size, char* destination, size_t destinationSize,
                   size_t* length) {
    Store(length, 0);
    if (destinationSize < Base64_EncodedLength(source, size)) {
        return false;
    }
    char* out = destination;
    for (; size >= 3; size -= 3, source += 3) {
        // The bytes 77, 97, 110 make 0x4D616E, which splits into 19, 22, 5, 46: "TWFu".
        const uint32_t group = source[0] << 16 | source[1] << 8 | source[2];
        *out++ = alphabet[group >> 18];
        *out++ = alphabet[group >> 12 & 63];
        *out++ = alphabet[group >> 6 & 63];
        *out++ = alphabet[group & 63];
    }
    // One or two bytes are left, and zero bits fill the group: a single 77 gives 19 and 16, so
    // "TQ==".
    if (size > 0) {
        const uint32_t group = source[0] << 16 | (size == 2 ? source[1] << 8 : 0);
        *out++ = alphabet[group >> 18];
        *out++ = alphabet[group >> 12 & 63];
        *out++ = size == 2 ? alphabet[group >> 6 & 63] : '=';
        *out++ = '=';
    }
    *out = '\0';
    Store(length, static_cast<size_t>(out - destination));
    return true;
}

bool Base64_EasyEncode(const uint8_t* source, size_t size, char** text) {
    const size_t length = Base64_EncodedLength(source, size);
    *text = static_cast<char*>(malloc(length));
    return *text != nullptr && Base64_Encode(source, size, *text, length, nullptr);
}

// Padding isn't required, and text after the first '=' or zero byte is ignored. On failure the
// length stays 0, though some bytes may already be written.
bool Base64_ChunkDecode(const char* text, size_t size, uint8_t* destination, size_t destinationSize,
                        size_t* length) {
    Store(length, 0);
    uint32_t bits = 0;
    int bitCount = 0;
    size_t stored = 0;
    for (size_t i = 0; i < size; ++i) {
        const uint8_t meaning = meanings[static_cast<uint8_t>(text[i])];
        if (meaning == end) {
            break;
        }
        if (meaning == skipped) {
            continue;
        }
        // Comes after the checks for blanks and the end, so those may still follow when the
        // destination is full.
        if (meaning == invalid || stored == destinationSize) {
            return false;
        }
        bits = bits << 6 | meaning;
        bitCount += 6;
        if (bitCount >= 8) {
            bitCount -= 8;
            // The cast drops bits stored earlier: 19 and 22 make 1238, and 1238 >> 4 is 77, with
            // four bits left for the next byte.
            destination[stored++] = static_cast<uint8_t>(bits >> bitCount);
        }
    }
    Store(length, stored);
    return true;
}

bool Base64_Decode(const char* text, uint8_t* destination, size_t destinationSize, size_t* length) {
    return Base64_ChunkDecode(text, strlen(text), destination, destinationSize, length);
}

// Goes by the size and the last two characters alone: "TQ==" gives 3 - 2 = 1. Blanks count as
// characters, and an incomplete last group doesn't count.
size_t Base64_DecodedLength(const char* text, size_t size) {
    if (size < 4) {
        return 0;
    }
    return size / 4 * 3 - (text[size - 1] == '=') - (text[size - 2] == '=');
}

bool Base64_EasyDecode(const char* text, uint8_t** data, size_t* length) {
    const size_t room = Base64_DecodedLength(text, strlen(text));
    Owned<uint8_t> decoded(static_cast<uint8_t*>(malloc(room)));
    *data = nullptr;
    *length = 0;
    if (!decoded || !Base64_Decode(text, decoded.get(), room, length)) {
        return false;
    }
    *data = decoded.release();
    return true;
}

// Decodes into a buffer of its own first, so a failure leaves the destination untouched. Shorter
// data is accepted and the rest of the destination keeps its content.
bool Base64_DecodeFixed(const char* text, uint8_t* destination, size_t destinationSize) {
    uint8_t* data;
    size_t length;
    if (!Base64_EasyDecode(text, &data, &length)) {
        return false;
    }
    const Owned<uint8_t> owner(data);
    if (length > destinationSize) {
        return false;
    }
    std::copy_n(data, length, destination);
    return true;
}

// Stricter than decoding about blanks, which it refuses, but it takes '=' at any place and doesn't
// check the length.
bool Base64_ValidEncoding(const char* text, size_t size) {
    return std::all_of(text, text + size,
                       [](char c) { return c == '=' || meanings[static_cast<uint8_t>(c)] < 64; });
}
