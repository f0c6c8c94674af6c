/*
 * Checks the random number sources against known sequences or, for the system's generator, against
 * what can be observed from outside. The seeded generators keep their state in the caller's hands,
 * so a test can copy it or run two side by side.
 */
#include "base/random.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/owned.h"
#include "support/logCapture.h"

namespace {

TEST(Random, CryptoFillsTheBufferAndReportsFailure) {
    std::vector<uint8_t> first(64);
    std::vector<uint8_t> second(64);
    EXPECT_TRUE(Random_Crypto(64, first.data()));
    EXPECT_TRUE(Random_Crypto(64, second.data()));
    EXPECT_NE(first, second);
    // Nothing is written for a length of 0, so null will do here, whereas 64 bytes to null make
    // the system's read fail.
    EXPECT_TRUE(Random_Crypto(0, nullptr));

    const LogCapture log;
    EXPECT_FALSE(Random_Crypto(64, nullptr));
    EXPECT_TRUE(
        log.has("RandomBytesPosix: 64 byte read failed while reading from /dev/urandom: "
                "Bad address\n"));
}

// Makes all 25 words at once, the way the generator was published.
TEST(Random, QuickIsTT800) {
    const Owned<RandomQuickState> state(Random_QuickSeed(7));
    // The copy has to be taken before the first draw changes the state.
    uint32_t words[25];
    std::copy_n(state->words, 25, words);
    for (int i = 0; i < 100; i++) {
        if (i % 25 == 0) {
            for (int k = 0; k < 25; k++) {
                // From k = 18 on, the index wraps to words already renewed in this pass, so the
                // order of the loop matters.
                words[k] = words[(k + 7) % 25] ^ (words[k] >> 1) ^ (words[k] % 2 * 0x8ebfd028);
            }
        }
        uint32_t y = words[i % 25];
        y ^= (y << 7) & 0x2b5b2500;
        y ^= (y << 15) & 0xdb8b0000;
        ASSERT_EQ(Random_Quick(state.get()), y ^ (y >> 16)) << i;
    }
}

TEST(Random, FastStreamGivesThePublishedSequence) {
    RandomFastStream stream;
    Random_FastStreamSeed(&stream, 42, 54);
    EXPECT_EQ(Random_FastStream(&stream), 0xa15c02b7);
    // Two 32-bit draws, the earlier one in the upper half.
    EXPECT_EQ(Random_FastStream64(&stream), 0x7b47f409ba1d3330);
    uint64_t states[2] = {1, 1};
    Random_Fast(&states[0]);
    Random_Fast(&states[1]);
    // Both states had the same start and the same calls, so the difference must come from
    // something other than the stored value.
    EXPECT_NE(Random_Fast64(&states[0]), Random_Fast64(&states[1]));
}

TEST(Random, SimpleFollowsTheMinimalStandard) {
    EXPECT_EQ(Random_Simple(1), 16807);
    // The rule is x * 16807 modulo 2147483647. This input is one below the modulus, so the result
    // is 2147483647 - 16807.
    EXPECT_EQ(Random_Simple(2147483646), 2147466840);
    // Zero would otherwise stay zero for good.
    EXPECT_EQ(Random_Simple(0), 1);
    int32_t value = 1;
    for (int i = 0; i < 10000; i++) {
        value = Random_Simple(value);
    }
    EXPECT_EQ(value, 1043618065);  // published for the ten thousandth number
}

}  // namespace
