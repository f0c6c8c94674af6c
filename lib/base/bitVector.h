// Bit sets of a fixed size.
//
// Searching, counting and combining need a vector of at least one bit. Positions aren't checked:
// callers keep them within the vector. One thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

extern "C" {

// Bit n is bit n % 64 of word n / 64, and so bit n % 8 of byte n / 8. Callers may read and write
// the words themselves; some store them as they are.
struct BitVector {
    uint64_t numBits;
    uint32_t numWords;  // 32-bit words in use
    uint32_t reserved;  // 0
    uint64_t words[];   // at least one; what lies beyond `numBits` doesn't count
};
static_assert(offsetof(BitVector, words) == 16);

uint64_t BitVector_MaxSize();
// All clear. NULL for more than BitVector_MaxSize() bits and when memory runs out; the Safe forms
// end the process instead.
BitVector* BitVector_Alloc(uint64_t numBits);
BitVector* BitVector_SafeAlloc(uint64_t numBits);
BitVector* BitVector_Duplicate(const BitVector* bits);
BitVector* BitVector_SafeDuplicate(const BitVector* bits);
// Added bits are clear. FALSE, with the vector as it was, where BitVector_Alloc gives NULL.
bool BitVector_Resize(BitVector** bits, uint64_t numBits);
void BitVector_Free(BitVector* bits);

inline bool BitVector_GetBit(const BitVector* bits, uint64_t position) {
    return (bits->words[position / 64] >> (position % 64) & 1) != 0;
}

inline void BitVector_SetBit(BitVector* bits, uint64_t position, bool value) {
    const uint64_t bit = uint64_t{1} << (position % 64);
    uint64_t& word = bits->words[position / 64];
    word = value ? word | bit : word & ~bit;
}

uint64_t BitVector_NumBitsSet(const BitVector* bits);
bool BitVector_IsZero(const BitVector* bits);
bool BitVector_IsOne(const BitVector* bits);
void BitVector_Not(BitVector* bits);

// The first bit of this value at or after `start`, and the last one before `start`. FALSE, with the
// position `numBits`, when there is none.
bool BitVector_NextBit64(const BitVector* bits, uint64_t start, bool value, uint64_t* position);
bool BitVector_NextBit(const BitVector* bits, uint32_t start, bool value, uint32_t* position);
bool BitVector_PrevBit64(const BitVector* bits, uint64_t start, bool value, uint64_t* position);
bool BitVector_PrevBit(const BitVector* bits, uint32_t start, bool value, uint32_t* position);

// The next run of bits of this value at or after `start`. FALSE, with length 0, when there is none.
bool BitVector_NextExtent64(const BitVector* bits, uint64_t start, bool value, uint64_t* first,
                            uint64_t* length);
bool BitVector_NextExtent(const BitVector* bits, uint32_t start, bool value, uint32_t* first,
                          uint32_t* length);
// The bit at a position and for how long it stays the same from there.
void BitVector_GetExtent(const BitVector* bits, uint32_t position, bool* value, uint32_t* length);

// The change in the number of set bits.
int64_t BitVector_SetExtent(BitVector* bits, uint64_t start, uint64_t count, bool value);
// Sets the bits.
void BitVector_SetExtentFast(BitVector* bits, uint64_t start, uint64_t count);

// These change the bits that both vectors have; BitVector_And also clears the others of the
// destination. BitVector_Merge returns how many it set that were clear.
uint64_t BitVector_Merge(const BitVector* source, BitVector* destination);
void BitVector_Or(const BitVector* source, BitVector* destination);
void BitVector_And(const BitVector* source, BitVector* destination);
// Sets bit `offset` + i for every set bit i of the source; bits that fall beyond the destination's
// end are dropped. `offset` must lie within the destination.
void BitVector_MergeAtOffset(const BitVector* source, BitVector* destination, uint64_t offset);
}

struct BitVectorDeleter {
    void operator()(BitVector* bits) const {
        BitVector_Free(bits);
    }
};
using OwnedBitVector = std::unique_ptr<BitVector, BitVectorDeleter>;
