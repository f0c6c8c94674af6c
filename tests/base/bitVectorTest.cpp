/*
 * Tests a bit vector against strings of '0' and '1', on which each operation is repeated with
 * plain string functions. FromText and ToText convert between the two, with bit 0 as the first
 * character. Sizes lie at and around word ends, and the random generators have fixed seeds, so a
 * failure can be repeated.
 */
#include "base/bitVector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

struct FreeBits {
    void operator()(BitVector* bits) const {
        BitVector_Free(bits);
    }
};
using Bits = std::unique_ptr<BitVector, FreeBits>;

// From a text such as "0110", bit 0 first.
Bits FromText(const std::string& text) {
    Bits bits(BitVector_SafeAlloc(text.size()));
    for (size_t i = 0; i < text.size(); i++) {
        BitVector_SetBit(bits.get(), i, text[i] == '1');
    }
    return bits;
}

std::string ToText(const Bits& bits) {
    std::string text;
    for (uint64_t i = 0; i < bits->numBits; i++) {
        text += BitVector_GetBit(bits.get(), i) ? '1' : '0';
    }
    return text;
}

// Builds runs of 1 to 70 equal bits, so that some fill whole words, which single random bits would
// hardly ever do.
std::string Random(size_t size, std::mt19937& random) {
    std::string text;
    while (text.size() < size) {
        text.append(1 + random() % 70, random() % 2 == 0 ? '0' : '1');
    }
    return text.substr(0, size);
}

// Sizes at and around the words' ends, against the same on texts.
TEST(BitVector, AgreesWithATextOfBits) {
    std::mt19937 random(1);
    for (const size_t size : {1, 31, 32, 33, 40, 63, 64, 65, 128, 200}) {
        std::string text = Random(size, random);
        const Bits bits = FromText(text);
        for (int round = 0; round < 50; round++) {
            const size_t start = random() % (size + 1);
            const char value = random() % 2 == 0 ? '0' : '1';
            uint64_t position;
            const size_t next = text.find(value, start);
            EXPECT_EQ(BitVector_NextBit64(bits.get(), start, value == '1', &position),
                      next != std::string::npos);
            // npos is the largest size_t, so min turns it into the size, which is the position
            // expected when nothing is found.
            EXPECT_EQ(position, std::min(next, size));
            // The search backwards begins below start, not at it.
            const size_t previous = start == 0 ? std::string::npos : text.rfind(value, start - 1);
            EXPECT_EQ(BitVector_PrevBit64(bits.get(), start, value == '1', &position),
                      previous != std::string::npos);
            EXPECT_EQ(position, std::min(previous, size));

            uint32_t first;
            uint32_t length;
            const bool found =
                BitVector_NextExtent(bits.get(), start, value == '1', &first, &length);
            const size_t end = std::min(text.find_first_not_of(value, next), size);
            EXPECT_EQ(found, next != std::string::npos);
            EXPECT_EQ(length, found ? end - next : 0);

            const size_t count = random() % (size - start + 1);
            // Counts the bits that really flip: setting "0110" to ones changes 4 - 2 = 2, and
            // clearing it is expected to return -2.
            const auto changed = static_cast<int64_t>(
                count - std::count(text.begin() + start, text.begin() + start + count, value));
            EXPECT_EQ(BitVector_SetExtent(bits.get(), start, count, value == '1'),
                      value == '1' ? changed : -changed);
            text.replace(start, count, count, value);
            EXPECT_EQ(ToText(bits), text);
        }
        EXPECT_EQ(BitVector_NumBitsSet(bits.get()), std::count(text.begin(), text.end(), '1'));
    }
}

TEST(BitVector, SpareBitsDontCount) {
    Bits bits(BitVector_Alloc(40));
    EXPECT_TRUE(BitVector_IsZero(bits.get()));
    EXPECT_EQ(bits->numWords, 2U);
    BitVector_Not(bits.get());
    EXPECT_EQ(BitVector_NumBitsSet(bits.get()), 40U);
    EXPECT_TRUE(BitVector_IsOne(bits.get()));

    // The owner lets go first, because Resize may store another address in raw; reset then takes
    // whichever it is.
    BitVector* raw = bits.release();
    ASSERT_TRUE(BitVector_Resize(&raw, 33));
    bits.reset(raw);
    uint64_t first;
    uint64_t length;
    // From bit 5 to the new size is 33 - 5 = 28, so the ones cut off by shrinking must not
    // lengthen the run.
    EXPECT_TRUE(BitVector_NextExtent64(bits.get(), 5, true, &first, &length));
    EXPECT_EQ(length, 28U);
    bool value;
    uint32_t rest;
    BitVector_GetExtent(bits.get(), 32, &value, &rest);
    EXPECT_TRUE(value);
    EXPECT_EQ(rest, 1U);

    for (const uint64_t size : {40, 400, 20, 64}) {
        raw = bits.release();
        ASSERT_TRUE(BitVector_Resize(&raw, size));
        bits.reset(raw);
        // Growing adds zeros, so 40 and 400 keep the 33 ones. 20 cuts them to 20, and the 64 after
        // it must not bring the others back.
        EXPECT_EQ(BitVector_NumBitsSet(bits.get()), std::min(size, size == 64 ? 20 : uint64_t{33}));
    }
}

TEST(BitVector, Combines) {
    std::mt19937 random(2);
    for (const size_t sourceSize : {5, 64, 100, 170}) {
        for (const size_t size : {7, 64, 130}) {
            const std::string text = Random(size, random);
            const std::string other = Random(sourceSize, random);
            const Bits source = FromText(other);
            // Sets the bits from the size up to a multiple of 64: -5 % 64 is 59 in size_t, and a
            // size of 64 gives 0. The results below are still worked out as if those bits were
            // zero.
            BitVector_SetExtentFast(source.get(), sourceSize, -sourceSize % 64);  // spare bits
            std::string both = text;
            std::string either = text;
            std::string moved = text;
            const size_t offset = random() % size;
            for (size_t i = 0; i < size; i++) {
                // Past the source's end its bits count as 0, so And has to clear the target there.
                // As '0' is less than '1', min acts as an and, max as an or.
                const char bit = i < sourceSize ? other[i] : '0';
                both[i] = std::min(text[i], bit);
                either[i] = std::max(text[i], bit);
                if (i >= offset && i - offset < sourceSize) {
                    moved[i] = std::max(text[i], other[i - offset]);
                }
            }
            Bits bits = FromText(text);
            EXPECT_EQ(BitVector_Merge(source.get(), bits.get()),
                      std::count(either.begin(), either.end(), '1') -
                          std::count(text.begin(), text.end(), '1'));
            EXPECT_EQ(ToText(bits), either);
            bits = FromText(text);
            BitVector_And(source.get(), bits.get());
            EXPECT_EQ(ToText(bits), both);
            bits = FromText(text);
            BitVector_MergeAtOffset(source.get(), bits.get(), offset);
            EXPECT_EQ(ToText(bits), moved) << sourceSize << " " << size << " " << offset;
        }
    }
}

TEST(BitVector, RefusesMoreThanTheLimit) {
    EXPECT_EQ(BitVector_Alloc(BitVector_MaxSize() + 1), nullptr);
    const Bits bits(BitVector_Alloc(0));
    // A refused resize is expected to leave the vector as it was, so bits goes on owning it and
    // frees it.
    BitVector* raw = bits.get();
    EXPECT_FALSE(BitVector_Resize(&raw, BitVector_MaxSize() + 1));
}

}  // namespace
