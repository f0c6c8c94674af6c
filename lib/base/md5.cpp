/*
 * Supplies the MD5 block function and starting state, and leaves buffering and padding to the
 * shared digest helpers, which get HashBlock as a parameter. A message takes MD5Init, any number
 * of MD5Update calls and one MD5Final; as that wipes the context, the next message needs MD5Init
 * again.
 */
#include "base/md5.h"

#include <string.h>

#include <bit>

#include "base/digestInt.h"

namespace {

constexpr uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

// A row for each round of 16 steps, whose four shifts repeat: step 17 uses shifts[1][1], which is
// 9.
constexpr int shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void HashBlock(uint32_t state[4], const uint8_t* block) {
    uint32_t words[16];
    // The copy lets the block lie at any address. The words come out in the machine's byte order,
    // which has to be little-endian for MD5.
    memcpy(words, block, sizeof words);
    uint32_t a = state[0];
    uint32_t b = state[1];
    uint32_t c = state[2];
    uint32_t d = state[3];
    // The sum is taken before the variables trade places, and `b` is passed on to `c` before it
    // grows. The word number is reduced here: step 17 asks for 5 * 17 + 1 = 86, which is word 6.
    const auto step = [&](uint32_t mixed, int i, int word) {
        const uint32_t sum = a + mixed + sines[i] + words[word % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, shifts[i / 16][i % 4]);
    };
    for (int i = 0; i < 16; i++) {
        step((b & c) | (~b & d), i, i);
    }
    for (int i = 16; i < 32; i++) {
        step((b & d) | (c & ~d), i, 5 * i + 1);
    }
    for (int i = 32; i < 48; i++) {
        step(b ^ c ^ d, i, 3 * i + 5);
    }
    for (int i = 48; i < 64; i++) {
        step(c ^ (b | ~d), i, 7 * i);
    }
    // Adding to the state from before the block chains the blocks, so each digest depends on all
    // of them in order.
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

}  // namespace

void MD5Init(MD5Context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}};
}

void MD5Update(MD5Context* context, const void* data, uint32_t length) {
    DigestUpdate(context, data, length, HashBlock);
}

void MD5Final(uint8_t digest[16], MD5Context* context) {
    DigestFinal<std::endian::little>(digest, context, HashBlock);
}
