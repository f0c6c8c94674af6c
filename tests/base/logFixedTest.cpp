/*
 * Compares fixed-point logarithms, returned as a numerator and a denominator, with those of the
 * standard library. For 3 the numerator is 103872, and 103872 / 65536 is about 1.58496.
 */
#include "base/logFixed.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>

namespace {

TEST(LogFixed, FollowsTheLogarithm) {
    uint32_t numerator;
    uint32_t denominator;
    LogFixed_Base2(3, &numerator, &denominator);
    EXPECT_EQ(numerator, 103872);
    LogFixed_Base2(0, &numerator, &denominator);
    EXPECT_EQ(numerator, 0xFFFF0000);
    // Grows about 7/3 per step; the bound keeps the next value within 64 bits.
    for (uint64_t value = 1; value < UINT64_MAX / 3; value = value * 2 + value / 3 + 1) {
        LogFixed_Base2(value, &numerator, &denominator);
        EXPECT_NEAR(numerator / 65536.0, std::log2(value), 0.006) << value;
        EXPECT_EQ(denominator, 65536);
        LogFixed_Base10(value, &numerator, &denominator);
        EXPECT_NEAR(static_cast<double>(numerator) / denominator, std::log10(value), 0.002)
            << value;
    }
}

}  // namespace
