/*
 * Checks the conversion of counts from one rate to another by a 32-bit multiplier, a right shift
 * and an addend. The ratio is tested alone first, then together with the addend that maps one base
 * value onto another.
 */
#include "base/rateConv.h"

#include <gtest/gtest.h>

#include <cstdint>

namespace {

uint64_t Convert(const RateConvParams& params, uint64_t value) {
    // A 64-bit value times a 32-bit multiplier needs up to 96 bits.
    const auto product = static_cast<unsigned __int128>(value) * params.multiplier;
    return static_cast<uint64_t>(product >> params.shift) + params.addend;
}

TEST(RateConv, ConvertsBetweenRates) {
    // The top bit of the multiplier is set wherever a ratio exists, for the most precision. That
    // leaves shifts from 0 to 63: a factor of 2^31 takes shift 0 and 2^-32 takes 63, so one more
    // doubling either way is refused.
    const struct {
        uint64_t sourceRate;
        uint64_t targetRate;
        bool possible;
        uint32_t multiplier;
        uint32_t shift;
    } cases[] = {
        {1000, 1000, true, 1U << 31, 31},
        {1, 3, true, 3U << 30, 30},
        {1ULL << 40, (1ULL << 40) - 1, true, 1U << 31, 31},  // all but equal
        {1, 1ULL << 31, true, 1U << 31, 0},
        {1, 1ULL << 32, false, 0, 0},
        {1ULL << 32, 1, true, 1U << 31, 63},
        {1ULL << 33, 1, false, 0, 0},
        {0, 1000, false, 0, 0},
        {1000, 0, false, 0, 0},
    };
    for (const auto& c : cases) {
        RateConvRatio ratio = {};
        EXPECT_EQ(RateConv_ComputeRatio(c.sourceRate, c.targetRate, &ratio), c.possible);
        EXPECT_EQ(ratio.multiplier, c.multiplier) << c.sourceRate << " " << c.targetRate;
        EXPECT_EQ(ratio.shift, c.shift) << c.sourceRate << " " << c.targetRate;
    }
}

TEST(RateConv, MapsOneBaseToTheOther) {
    RateConvParams params;
    const uint64_t sourceBase = 1ULL << 60;
    ASSERT_TRUE(RateConv_ComputeParams(2'600'000'000, sourceBase, 1'000'000'000, 77, &params));
    // The scaled base is about 4.4e17, so the addend reaches 77 by wrapping around 2^64.
    EXPECT_NEAR(Convert(params, sourceBase), 77, 1);
    EXPECT_NEAR(Convert(params, sourceBase + 2'600'000'000), 1'000'000'077, 1);
}

}  // namespace
