/*
 * Takes the whole part of the base-2 logarithm from the position of the highest bit and the rest
 * from a table built at compile time, interpolating for larger values. Both bases share this
 * numerator and differ in the denominator: 8 gives 196608, which is 3 over 65536 and about 0.903
 * over 217705.
 */
#include "base/logFixed.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

// 65536 times the base-2 logarithm of 1 + i/256.
constexpr auto logarithms = [] {
    std::array<uint16_t, 256> table = {};
    for (int i = 0; i < 256; i++) {
        table[i] = static_cast<uint16_t>(65536 * __builtin_log2(1 + i / 256.0));
    }
    return table;
}();

uint32_t Numerator(uint64_t value) {
    if (value == 0) {
        return 0xFFFF0000;
    }
    const int exponent = std::bit_width(value) - 1;
    // Two shifts, because a value of 1 would need a single one by 64, which is undefined.
    const uint64_t mantissa = value << (63 - exponent) << 1;  // without the highest bit
    const uint32_t index = mantissa >> 56;
    uint32_t numerator = (exponent << 16) + logarithms[index];
    // Up to exponent 8 the index holds all the bits, and entry 255 has no successor. For 601 = 512
    // + 89 the index is 44 and the one bit left is 1, so half the step to entry 45 is added.
    if (exponent > 8 && index != 255) {
        const int bits = std::min(exponent - 8, 16);
        const uint32_t fraction = mantissa << 8 >> (64 - bits);
        numerator += (fraction * (logarithms[index + 1] - logarithms[index])) >> bits;
    }
    return numerator;
}

}  // namespace

void LogFixed_Base2(uint64_t value, uint32_t* numerator, uint32_t* denominator) {
    *numerator = Numerator(value);
    *denominator = 65536;
}

// log10(v) = log2(v) / log2(10).
void LogFixed_Base10(uint64_t value, uint32_t* numerator, uint32_t* denominator) {
    *numerator = Numerator(value);
    *denominator = 217705;
}
