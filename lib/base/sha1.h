// SHA-1 (FIPS 180), for identifiers and handshakes that prescribe it. What has to withstand forgery
// goes through the cryptography of the host.
#pragma once

#include <cstdint>

struct SHA1Context {
    uint32_t state[5];
    uint32_t bits[2];  // length of the message so far, low word first
    uint8_t block[64];
};

extern "C" {
void ZDR_SHA1Init(SHA1Context* context);
void ZDR_SHA1Update(SHA1Context* context, const void* data, uint64_t length);
// Writes the digest and wipes the context.
void ZDR_SHA1Final(uint8_t digest[20], SHA1Context* context);
}
