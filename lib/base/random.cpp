/*
 * Offers one source that reads the system's random device and several generators that compute each
 * number from a small state. The device is opened, read and closed anew for each request. The
 * other generators advance a state that the caller holds, and the 64-bit variants draw twice, with
 * the first number as the high half.
 */
#include "base/random.h"

#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <unistd.h>

#include <bit>

#include "base/util.h"
#include "platform/log.h"

namespace {

constexpr char device[] = "/dev/urandom";
constexpr char reader[] = "RandomBytesPosix";  // how the log names this code

// The published initial state of TT800.
constexpr uint32_t quickWords[25] = {0x95f24dab, 0x0b685215, 0xe76ccae7, 0xaf3ec239, 0x715fad23,
                                     0x24a590ad, 0x69e4b5ef, 0xbf456141, 0x96bc1b7b, 0xa7bdf825,
                                     0xc1de75b7, 0x8858a9c9, 0x2da87693, 0xb657f9dd, 0xffdc8a9f,
                                     0x8121da71, 0x8b823ecb, 0x885d05f5, 0x4e20cd47, 0x5a9ad5d9,
                                     0x512c0c03, 0xea857ccd, 0x4cc1d30f, 0x8891a8a1, 0xa6b7aadb};

// One step of PCG32 (XSH RR).
uint32_t FastStep(uint64_t* state, uint64_t increment) {
    // The output comes from the state before the step. Its top five bits give the rotation, 0 to
    // 31.
    const uint64_t old = *state;
    *state = old * 0x5851F42D4C957F2D + increment;
    return std::rotr(static_cast<uint32_t>(((old >> 18) ^ old) >> 27), static_cast<int>(old >> 59));
}

bool ReadAll(int descriptor, size_t size, char* buffer) {
    // A read may deliver less than asked for, so the rest is requested until nothing is left.
    while (size != 0) {
        const ssize_t count = read(descriptor, buffer, size);
        // A count of 0 means end of file; trying again could go on for ever.
        if (count == 0) {
            Log("%s: zero length read while reading from %s\n", reader, device);
            return false;
        }
        if (count > 0) {
            buffer += count;
            size -= count;
        } else if (errno != EINTR) {
            char text[128];
            Log("%s: %zu byte read failed while reading from %s: %s\n", reader, size, device,
                strerror_r(errno, text, sizeof text));
            return false;
        }
    }
    return true;
}

}  // namespace

bool Random_Crypto(size_t size, void* buffer) {
    char text[128];
    const int descriptor = open(device, O_RDONLY | O_CLOEXEC);
    if (descriptor == -1) {
        Log("%s: failed to open %s: %s\n", reader, device, strerror_r(errno, text, sizeof text));
        return false;
    }
    const bool filled = ReadAll(descriptor, size, static_cast<char*>(buffer));
    // A failure here is only logged, since the buffer has been filled or not by then.
    if (close(descriptor) == -1) {
        Log("%s: failed to close %s: %s\n", reader, device, strerror_r(errno, text, sizeof text));
    }
    return filled;
}

void Random_CryptoFail() {}

RandomQuickState* Random_QuickSeed(uint32_t seed) {
    auto* state = static_cast<RandomQuickState*>(UtilSafeMalloc0(sizeof(RandomQuickState)));
    for (int i = 0; i < 25; i++) {
        state->words[i] = quickWords[i] ^ seed;
    }
    // The first draw wraps `i` to 0 and takes `j` to 7, and the two stay 7 apart modulo 25.
    state->i = 24;
    state->j = 6;
    return state;
}

uint32_t Random_Quick(RandomQuickState* state) {
    state->i = state->i == 24 ? 0 : state->i + 1;
    state->j = state->j == 24 ? 0 : state->j + 1;
    const uint32_t word = state->words[state->i];
    uint32_t y = state->words[state->j] ^ (word >> 1) ^ ((word & 1) != 0 ? 0x8EBFD028 : 0);
    // The new word replaces the oldest one in place. The shifts and masks below change only what
    // is returned, not the state.
    state->words[state->i] = y;
    y ^= (y << 7) & 0x2B5B2500;
    y ^= (y << 15) & 0xDB8B0000;
    return y ^ (y >> 16);
}

uint32_t Random_Fast(uint64_t* state) {
    // The increment has to be odd for the state to run through all 2^64 values.
    return FastStep(state, reinterpret_cast<uintptr_t>(state) | 1);
}

uint64_t Random_Fast64(uint64_t* state) {
    const uint64_t high = Random_Fast(state);
    return high << 32 | Random_Fast(state);
}

uint32_t Random_FastStreamSeed(RandomFastStream* stream, uint64_t state, uint64_t sequence) {
    *stream = {.state = 0, .increment = sequence * 2 + 1};
    // From state 0 this step just makes the state equal to the increment; the caller's value is
    // added to that before the first number is drawn.
    Random_FastStream(stream);
    stream->state += state;
    return Random_FastStream(stream);
}

uint32_t Random_FastStream(RandomFastStream* stream) {
    return FastStep(&stream->state, stream->increment);
}

uint64_t Random_FastStream64(RandomFastStream* stream) {
    const uint64_t high = Random_FastStream(stream);
    return high << 32 | Random_FastStream(stream);
}

// Multiplies by 2 * 16807 so that the high half counts the multiples of 2^31.
int32_t Random_Simple(int32_t previous) {
    // The high half is the quotient by 2^31 and the low half, shifted right by one, the remainder.
    // As 2^31 is 1 modulo 2^31 - 1, their sum is congruent to the product: 282475249 gives 2210 +
    // 1622647863 = 1622650073.
    const uint64_t product = static_cast<uint64_t>(int64_t{previous} * 33614);
    const uint32_t sum =
        static_cast<uint32_t>(product >> 32) + (static_cast<uint32_t>(product) >> 1);
    // A sum that reached 2^31 has 2^31 - 1 taken off by clearing the top bit and adding 1. A
    // previous value of 0 gives 1.
    return static_cast<int32_t>(static_cast<int32_t>(sum) > 0 ? sum : (sum & 0x7FFFFFFF) + 1);
}
