// Base64 in the standard alphabet with '=' padding and no line breaks (RFC 4648).
//
// Decoding passes over white space, needs no padding, and ends at a NUL or '='. Functions that
// return a boolean give FALSE and a length of 0 (and NULL for a new block) when a text holds any
// other byte, or when a destination is too small.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// `length` may be NULL, and doesn't count the NUL.
bool Base64_Encode(const uint8_t* source, size_t size, char* destination, size_t destinationSize,
                   size_t* length);
// What the destination must hold, NUL included.
size_t Base64_EncodedLength(const uint8_t* source, size_t size);
// The new text goes to the caller.
bool Base64_EasyEncode(const uint8_t* source, size_t size, char** text);

bool Base64_Decode(const char* text, uint8_t* destination, size_t destinationSize, size_t* length);
// The same for at most `size` characters of the text.
bool Base64_ChunkDecode(const char* text, size_t size, uint8_t* destination, size_t destinationSize,
                        size_t* length);
// What the destination must hold for a text with padding and without white space.
size_t Base64_DecodedLength(const char* text, size_t size);
// The new bytes go to the caller.
bool Base64_EasyDecode(const char* text, uint8_t** data, size_t* length);
bool Base64_DecodeFixed(const char* text, uint8_t* destination, size_t destinationSize);

// Whether all of it is of the alphabet or '='; here white space isn't.
bool Base64_ValidEncoding(const char* text, size_t size);
}
