/*
 * Compresses the message in blocks of 64 bytes into five 32-bit words. HashBlock does that for one
 * block and is handed to the shared digest code, which calls for it as data arrives and at the
 * end. A context goes through Init, any number of updates and Final, and needs Init again after
 * that.
 */
#include "base/sha1.h"

#include <string.h>

#include <bit>

#include "base/digestInt.h"

namespace {

void HashBlock(uint32_t state[5], const uint8_t* block) {
    uint32_t words[80];
    // Copied first, as the block may lie at any address. The words are big-endian in the message,
    // hence the swap.
    memcpy(words, block, 64);
    for (int i = 0; i < 16; i++) {
        words[i] = __builtin_bswap32(words[i]);
    }
    for (int i = 16; i < 80; i++) {
        words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
    }
    uint32_t a = state[0];
    uint32_t b = state[1];
    uint32_t c = state[2];
    uint32_t d = state[3];
    uint32_t e = state[4];
    // The argument `mixed` is worked out from b, c and d before the call moves them along.
    const auto step = [&](uint32_t mixed, uint32_t word) {
        const uint32_t sum = std::rotl(a, 5) + mixed + e + word;
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = sum;
    };
    for (int i = 0; i < 20; i++) {
        step(((b & c) | (~b & d)) + 0x5a827999, words[i]);
    }
    for (int i = 20; i < 40; i++) {
        step((b ^ c ^ d) + 0x6ed9eba1, words[i]);
    }
    for (int i = 40; i < 60; i++) {
        step(((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc, words[i]);
    }
    for (int i = 60; i < 80; i++) {
        step((b ^ c ^ d) + 0xca62c1d6, words[i]);
    }
    // Adding to the old state chains each block to those before it.
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
}

}  // namespace

void ZDR_SHA1Init(SHA1Context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}};
}

void ZDR_SHA1Update(SHA1Context* context, const void* data, uint64_t length) {
    DigestUpdate(context, data, length, HashBlock);
}

void ZDR_SHA1Final(uint8_t digest[20], SHA1Context* context) {
    DigestFinal<std::endian::big>(digest, context, HashBlock);
}
