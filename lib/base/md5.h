// MD5 (RFC 1321). Broken as protection against forgery: for checksums that others prescribe.
#pragma once

#include <cstdint>

struct MD5Context {
    uint32_t state[4];
    uint32_t bits[2];  // length of the message so far, low word first
    uint8_t block[64];
};

extern "C" {
void MD5Init(MD5Context* context);
void MD5Update(MD5Context* context, const void* data, uint32_t length);
// Writes the digest and wipes the context.
void MD5Final(uint8_t digest[16], MD5Context* context);
}
