#include "base/crc32.h"

#include <nmmintrin.h>
#include <string.h>
#include <zlib.h>

#include <array>

#include "base/crc32Int.h"

namespace {

// Entry i of table k is what the byte i does to the state k bytes later, so that eight lookups take
// eight bytes at once.
using SlicingTable = std::array<std::array<uint32_t, 256>, 8>;

// The remainder of a state that moves on by one bit, eight times over.
constexpr uint32_t AdvanceByte(uint32_t state, uint32_t polynomial) {
    for (int bit = 0; bit < 8; bit++) {
        state = (state >> 1) ^ ((state & 1) != 0 ? polynomial : 0);
    }
    return state;
}

constexpr SlicingTable castagnoli = [] {
    SlicingTable table = {};
    for (uint32_t i = 0; i < 256; i++) {
        table[0][i] = AdvanceByte(i, 0x82F63B78);
    }
    for (int k = 1; k < 8; k++) {
        for (int i = 0; i < 256; i++) {
            const uint32_t before = table[k - 1][i];
            table[k][i] = (before >> 8) ^ table[0][before & 0xFF];
        }
    }
    return table;
}();

// Moves a state over a fixed number of zero bytes: entry i of table k is where the state i << 8k
// ends up. Moving is linear, so the four parts of a state move on their own.
using AdvanceTable = std::array<std::array<uint32_t, 256>, 4>;

constexpr AdvanceTable MakeAdvanceTable(int zeros) {
    AdvanceTable table = {};
    for (int bit = 0; bit < 32; bit++) {
        uint32_t state = uint32_t{1} << bit;
        for (int i = 0; i < zeros; i++) {
            state = (state >> 8) ^ castagnoli[0][state & 0xFF];
        }
        table[bit / 8][1 << bit % 8] = state;
    }
    for (auto& part : table) {
        for (int i = 1; i < 256; i++) {
            part[i] = part[i & (i - 1)] ^ part[i & -i];
        }
    }
    return table;
}

// The instruction delivers its result three cycles after it starts, but can start in every cycle:
// three thirds of the data at once keep it busy. Long thirds cost the fewest joints.
constexpr uint64_t longThird = 1360;
constexpr uint64_t shortThird = 168;
constexpr AdvanceTable overLongThird = MakeAdvanceTable(longThird);
constexpr AdvanceTable overShortThird = MakeAdvanceTable(shortThird);

uint32_t Advance(const AdvanceTable& table, uint64_t state) {
    return table[0][state & 0xFF] ^ table[1][(state >> 8) & 0xFF] ^ table[2][(state >> 16) & 0xFF] ^
           table[3][state >> 24];
}

uint64_t Load(const uint8_t* data) {
    uint64_t word;
    memcpy(&word, data, sizeof word);
    return word;
}

template <uint64_t third>
__attribute__((target("sse4.2"))) uint64_t ThreeThirds(uint64_t state, const uint8_t* data,
                                                       const AdvanceTable& overThird) {
    uint64_t second = 0;
    uint64_t last = 0;
    for (uint64_t i = 0; i < third; i += 8) {
        state = _mm_crc32_u64(state, Load(data + i));
        second = _mm_crc32_u64(second, Load(data + third + i));
        last = _mm_crc32_u64(last, Load(data + 2 * third + i));
    }
    return Advance(overThird, Advance(overThird, state) ^ second) ^ last;
}

const bool hasInstruction = __builtin_cpu_supports("sse4.2");

}  // namespace

bool Crc32HasInstruction() {
    return hasInstruction;
}

uint32_t Crc32cByTable(uint32_t state, const uint8_t* data, uint64_t length) {
    for (; length >= 8; data += 8, length -= 8) {
        const uint64_t word = Load(data) ^ state;
        state = 0;
        for (int k = 0; k < 8; k++) {
            state ^= castagnoli[7 - k][(word >> (8 * k)) & 0xFF];
        }
    }
    for (; length != 0; data++, length--) {
        state = (state >> 8) ^ castagnoli[0][(state ^ *data) & 0xFF];
    }
    return state;
}

__attribute__((target("sse4.2"))) uint32_t Crc32cByInstruction(uint32_t state, const uint8_t* data,
                                                               uint64_t length) {
    uint64_t wide = state;
    for (; length >= 3 * longThird; data += 3 * longThird, length -= 3 * longThird) {
        wide = ThreeThirds<longThird>(wide, data, overLongThird);
    }
    for (; length >= 3 * shortThird; data += 3 * shortThird, length -= 3 * shortThird) {
        wide = ThreeThirds<shortThird>(wide, data, overShortThird);
    }
    for (; length >= 8; data += 8, length -= 8) {
        wide = _mm_crc32_u64(wide, Load(data));
    }
    state = static_cast<uint32_t>(wide);
    for (; length != 0; data++, length--) {
        state = _mm_crc32_u8(state, *data);
    }
    return state;
}

// The tables are part of the program and the processor was asked when it started, so no thread can
// ever meet half of them.
void Crc32_Init() {}
void Crc32_InitStd() {}

uint32_t Crc32_Compute(uint32_t previous, const void* data, uint64_t length) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    return ~(hasInstruction ? Crc32cByInstruction(~previous, bytes, length)
                            : Crc32cByTable(~previous, bytes, length));
}

uint32_t Crc32_ComputeStd(uint32_t previous, const void* data, uint64_t length) {
    return data == nullptr ? previous
                           : crc32_z(previous, static_cast<const uint8_t*>(data), length);
}

uint32_t crc6_update(uint32_t previous, const void* data, uint64_t length) {
    static constexpr auto table = [] {
        std::array<uint8_t, 256> entries = {};
        for (uint32_t i = 0; i < 256; i++) {
            entries[i] = AdvanceByte(i, 0x30);
        }
        return entries;
    }();
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint32_t crc = previous;
    for (uint64_t i = 0; i < length; i++) {
        crc = table[(crc ^ bytes[i]) & 0xFF];
    }
    return crc & 0x3F;
}
