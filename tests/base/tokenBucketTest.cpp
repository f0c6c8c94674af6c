/*
 * Checks a limiter that answers a request with 0 if it was granted and otherwise with the
 * milliseconds to wait. Tests move `refilled` back to let time pass without sleeping.
 */
#include "base/tokenBucket.h"

#include <gtest/gtest.h>

#include <cstdint>

namespace {

TEST(TokenBucket, AnswersWithTheTimeToWait) {
    constexpr uint32_t hour = 3600 * 1000;
    TokenBucket bucket;
    TokenBucket_Init(&bucket, 5000, hour);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 4998), 0);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 3), hour);
    // The refusal before took nothing, so 2 tokens are left and 4999 are missing. That many hours
    // exceed 32 bits.
    EXPECT_EQ(TokenBucket_Consume(&bucket, 5001), uint64_t{4999} * hour);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 2), 0);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 0), 0);
}

TEST(TokenBucket, FillsUpWithTime) {
    TokenBucket bucket;
    TokenBucket_Init(&bucket, 4, 1000);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 4), 0);
    // 2100 ms bring two tokens; the 100 ms left over stay in `refilled`.
    const uint64_t before = bucket.refilled -= 2100;
    EXPECT_EQ(TokenBucket_Consume(&bucket, 3), 1000);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 2), 0);
    EXPECT_EQ(bucket.refilled, before + 2000);  // the rest still counts
    bucket.refilled -= 4000;
    EXPECT_EQ(TokenBucket_Consume(&bucket, 5), 1000);
    EXPECT_EQ(TokenBucket_Consume(&bucket, 4), 0);
}

}  // namespace
