#include "base/bitVector.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <bit>

#include "base/verify.h"

namespace {

constexpr uint64_t maximumBits = 0x7FFFFFFF;
constexpr uint64_t wordBits = 64;
constexpr uint64_t allOnes = ~uint64_t{0};

constexpr uint64_t WordsFor(uint64_t numBits) {
    return (numBits + wordBits - 1) / wordBits;
}

size_t BytesFor(uint64_t numBits) {
    return sizeof(BitVector) + std::max(WordsFor(numBits), uint64_t{1}) * sizeof(uint64_t);
}

void SetSize(BitVector* bits, uint64_t numBits) {
    bits->numBits = numBits;
    bits->numWords = static_cast<uint32_t>((numBits + 31) / 32);
}

// Which bits of a word belong to a vector of this size.
uint64_t MaskOf(uint64_t numBits, uint64_t word) {
    const uint64_t rest = numBits - word * wordBits;
    return rest >= wordBits ? allOnes : (uint64_t{1} << rest) - 1;
}

// A word without the bits beyond the vector's end, which may hold anything.
uint64_t Word(const BitVector* bits, uint64_t word) {
    return bits->words[word] & MaskOf(bits->numBits, word);
}

void ClearSpare(BitVector* bits) {
    const uint64_t last = std::max(WordsFor(bits->numBits), uint64_t{1}) - 1;
    bits->words[last] = Word(bits, last);
}

// Whether all bits have this value.
bool IsUniform(const BitVector* bits, bool value) {
    for (uint64_t i = 0; i < WordsFor(bits->numBits); i++) {
        if (Word(bits, i) != (value ? MaskOf(bits->numBits, i) : 0)) {
            return false;
        }
    }
    return true;
}

// Calls `change` with each word that holds some of the bits and a mask of them.
template <typename Change>
void ForEachWord(BitVector* bits, uint64_t start, uint64_t count, const Change& change) {
    while (count != 0) {
        const uint64_t shift = start % wordBits;
        const uint64_t length = std::min(count, wordBits - shift);
        change(bits->words[start / wordBits], allOnes >> (wordBits - length) << shift);
        start += length;
        count -= length;
    }
}

// Calls `combine` with each word that both have and the source's bits for it.
template <typename Combine>
void ForEachPair(const BitVector* source, BitVector* destination, const Combine& combine) {
    ClearSpare(destination);
    const uint64_t numBits = std::min(source->numBits, destination->numBits);
    for (uint64_t i = 0; i < WordsFor(numBits); i++) {
        combine(destination->words[i], source->words[i] & MaskOf(numBits, i));
    }
}

}  // namespace

uint64_t BitVector_MaxSize() {
    return maximumBits;
}

BitVector* BitVector_Alloc(uint64_t numBits) {
    if (numBits > maximumBits) {
        return nullptr;
    }
    auto* bits = static_cast<BitVector*>(calloc(1, BytesFor(numBits)));
    if (bits != nullptr) {
        SetSize(bits, numBits);
    }
    return bits;
}

BitVector* BitVector_SafeAlloc(uint64_t numBits) {
    BitVector* bits = BitVector_Alloc(numBits);
    VERIFY(bits != nullptr);
    return bits;
}

BitVector* BitVector_Duplicate(const BitVector* bits) {
    const size_t size = BytesFor(bits->numBits);
    void* copy = malloc(size);
    return copy == nullptr ? nullptr : static_cast<BitVector*>(memcpy(copy, bits, size));
}

BitVector* BitVector_SafeDuplicate(const BitVector* bits) {
    BitVector* copy = BitVector_Duplicate(bits);
    VERIFY(copy != nullptr);
    return copy;
}

bool BitVector_Resize(BitVector** bits, uint64_t numBits) {
    if (numBits > maximumBits) {
        return false;
    }
    ClearSpare(*bits);
    const size_t oldSize = BytesFor((*bits)->numBits);
    const size_t newSize = BytesFor(numBits);
    if (newSize != oldSize) {
        void* block = realloc(*bits, newSize);
        if (block == nullptr) {
            return false;
        }
        *bits = static_cast<BitVector*>(block);
        if (newSize > oldSize) {
            memset(static_cast<char*>(block) + oldSize, 0, newSize - oldSize);
        }
    }
    SetSize(*bits, numBits);
    return true;
}

void BitVector_Free(BitVector* bits) {
    free(bits);
}

uint64_t BitVector_NumBitsSet(const BitVector* bits) {
    uint64_t count = 0;
    for (uint64_t i = 0; i < WordsFor(bits->numBits); i++) {
        count += std::popcount(Word(bits, i));
    }
    return count;
}

bool BitVector_IsZero(const BitVector* bits) {
    return IsUniform(bits, false);
}

bool BitVector_IsOne(const BitVector* bits) {
    return IsUniform(bits, true);
}

void BitVector_Not(BitVector* bits) {
    for (uint64_t i = 0; i < WordsFor(bits->numBits); i++) {
        bits->words[i] = ~bits->words[i];
    }
}

bool BitVector_NextBit64(const BitVector* bits, uint64_t start, bool value, uint64_t* position) {
    *position = bits->numBits;
    if (start >= bits->numBits) {
        return false;
    }
    const uint64_t flip = value ? 0 : allOnes;
    uint64_t wanted = allOnes << (start % wordBits);
    for (uint64_t i = start / wordBits; i < WordsFor(bits->numBits); i++) {
        wanted &= bits->words[i] ^ flip;
        if (wanted != 0) {
            *position = std::min(i * wordBits + std::countr_zero(wanted), bits->numBits);
            return *position < bits->numBits;
        }
        wanted = allOnes;
    }
    return false;
}

bool BitVector_NextBit(const BitVector* bits, uint32_t start, bool value, uint32_t* position) {
    uint64_t found;
    const bool result = BitVector_NextBit64(bits, start, value, &found);
    *position = static_cast<uint32_t>(found);
    return result;
}

bool BitVector_PrevBit64(const BitVector* bits, uint64_t start, bool value, uint64_t* position) {
    *position = bits->numBits;
    if (start > bits->numBits) {
        return false;
    }
    const uint64_t flip = value ? 0 : allOnes;
    uint64_t wanted = MaskOf(start, WordsFor(start) - 1);
    for (uint64_t i = WordsFor(start); i-- > 0;) {
        wanted &= bits->words[i] ^ flip;
        if (wanted != 0) {
            *position = i * wordBits + std::bit_width(wanted) - 1;
            return true;
        }
        wanted = allOnes;
    }
    return false;
}

bool BitVector_PrevBit(const BitVector* bits, uint32_t start, bool value, uint32_t* position) {
    uint64_t found;
    const bool result = BitVector_PrevBit64(bits, start, value, &found);
    *position = static_cast<uint32_t>(found);
    return result;
}

bool BitVector_NextExtent64(const BitVector* bits, uint64_t start, bool value, uint64_t* first,
                            uint64_t* length) {
    *length = 0;
    if (!BitVector_NextBit64(bits, start, value, first)) {
        return false;
    }
    uint64_t end;
    BitVector_NextBit64(bits, *first, !value, &end);
    *length = end - *first;
    return true;
}

bool BitVector_NextExtent(const BitVector* bits, uint32_t start, bool value, uint32_t* first,
                          uint32_t* length) {
    uint64_t foundFirst;
    uint64_t foundLength;
    const bool result = BitVector_NextExtent64(bits, start, value, &foundFirst, &foundLength);
    *first = static_cast<uint32_t>(foundFirst);
    *length = static_cast<uint32_t>(foundLength);
    return result;
}

void BitVector_GetExtent(const BitVector* bits, uint32_t position, bool* value, uint32_t* length) {
    *value = BitVector_GetBit(bits, position);
    uint32_t first;
    BitVector_NextExtent(bits, position, *value, &first, length);
}

int64_t BitVector_SetExtent(BitVector* bits, uint64_t start, uint64_t count, bool value) {
    int64_t change = 0;
    ForEachWord(bits, start, count, [&](uint64_t& word, uint64_t mask) {
        const uint64_t changed = value ? mask & ~word : mask & word;
        word ^= changed;
        change += std::popcount(changed);
    });
    return value ? change : -change;
}

void BitVector_SetExtentFast(BitVector* bits, uint64_t start, uint64_t count) {
    ForEachWord(bits, start, count, [](uint64_t& word, uint64_t mask) { word |= mask; });
}

uint64_t BitVector_Merge(const BitVector* source, BitVector* destination) {
    uint64_t added = 0;
    ForEachPair(source, destination, [&](uint64_t& word, uint64_t other) {
        added += std::popcount(other & ~word);
        word |= other;
    });
    return added;
}

void BitVector_Or(const BitVector* source, BitVector* destination) {
    ForEachPair(source, destination, [](uint64_t& word, uint64_t other) { word |= other; });
}

void BitVector_And(const BitVector* source, BitVector* destination) {
    ForEachPair(source, destination, [](uint64_t& word, uint64_t other) { word &= other; });
    const uint64_t both = WordsFor(std::min(source->numBits, destination->numBits));
    std::fill(destination->words + both, destination->words + WordsFor(destination->numBits), 0);
}

void BitVector_MergeAtOffset(const BitVector* source, BitVector* destination, uint64_t offset) {
    const uint64_t shift = offset % wordBits;
    const uint64_t end = WordsFor(destination->numBits);
    uint64_t to = offset / wordBits;
    for (uint64_t i = 0; i < WordsFor(source->numBits) && to < end; i++, to++) {
        const uint64_t word = Word(source, i);
        destination->words[to] |= word << shift;
        if (shift != 0 && to + 1 < end) {
            destination->words[to + 1] |= word >> (wordBits - shift);
        }
    }
    ClearSpare(destination);
}
