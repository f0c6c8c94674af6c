/*
 * Tests how a histogram sorts values into buckets and keeps its count, total, minimum, maximum and
 * mean. One test gives explicit limits, another uses powers of two, and the last inserts from
 * several threads at once. Apart from the first, the tests lay the histogram over a local buffer
 * instead of a heap.
 */
#include "filter/histogram.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

#include "filter/heap.h"
#include "support/logCapture.h"

namespace {

// Three limits make four buckets, as the last one takes whatever is above 100000.
constexpr int64_t limits[] = {1000, 10000, 100000};

TEST(Histogram, CountsValuesBetweenLimits) {
    Heap* heap = Heap_Create("histograms", 0, 1 << 16, nullptr, nullptr);
    Histogram* histogram = Histogram_NewWithRA(heap, 4, limits, 0);
    EXPECT_EQ(Histogram_NeededHeapSpace(4), 96U);
    // An empty histogram has a mean of 0 instead of dividing by its count.
    EXPECT_EQ(Histogram_Mean(histogram), 0);
    Histogram_InsertN(histogram, 5, 3);
    EXPECT_EQ(Histogram_Mean(histogram), 5);
    Histogram_Reset(histogram);

    for (const int64_t value : {-7, 1000, 1001, 10001, 100001}) {
        Histogram_Insert(histogram, value);
    }
    // A limit belongs to the bucket that it closes: 1000 is counted with -7 in the first, and 1001
    // starts the second.
    const uint64_t counts[] = {2, 1, 1, 1};
    for (uint32_t i = 0; i < Histogram_NumBuckets(histogram); i++) {
        EXPECT_EQ(Histogram_BucketCount(histogram, i), counts[i]);
        EXPECT_EQ(Histogram_BucketLimit(histogram, i), i < 3 ? limits[i] : INT64_MAX);
    }
    EXPECT_EQ(Histogram_Min(histogram), -7);
    EXPECT_EQ(Histogram_Max(histogram), 100001);
    EXPECT_EQ(Histogram_Count(histogram), 5U);
    EXPECT_EQ(Histogram_Total(histogram), 111996);

    {
        const LogCapture log;
        // 65536 buckets with counts of 8 bytes need at least 512 KiB, while the heap may have 64.
        // The failure must leave nothing allocated, or the heap wouldn't be empty below.
        EXPECT_EQ(Histogram_NewWithRA(heap, 1 << 16, limits, 0), nullptr);
    }
    Histogram_Delete(heap, histogram);
    EXPECT_TRUE(Heap_IsEmpty(heap));
    Heap_Destroy(heap);
    // Null is accepted, so the result of a failed allocation may be passed on.
    Histogram_Init(nullptr, 4, limits);
}

TEST(Histogram, CountsValuesBetweenPowersOfTwo) {
    alignas(8) char memory[sizeof(Histogram) + 4 * 8];
    auto* histogram = reinterpret_cast<Histogram*>(memory);
    Histogram_Init(histogram, 4, nullptr);
    histogram->kind = HISTOGRAM_POWERS_OF_TWO;
    const uint32_t exponent = 3;
    // This kind keeps a single 32-bit exponent where the limits would be. With 3 the first bucket
    // ends before 2^3 = 8, and each of the next begins at the double: 8 to 15, 16 to 31, and
    // everything from 32.
    memcpy(histogram->limits, &exponent, sizeof exponent);
    for (const int64_t value : {INT64_MIN, int64_t{0}, int64_t{7}, int64_t{8}, int64_t{15},
                                int64_t{16}, int64_t{32}, INT64_MAX}) {
        Histogram_Insert(histogram, value);
    }
    const std::pair<uint64_t, int64_t> expected[] = {{3, 7}, {2, 15}, {1, 31}, {2, INT64_MAX}};
    for (uint32_t i = 0; i < 4; i++) {
        EXPECT_EQ(Histogram_BucketCount(histogram, i), expected[i].first);
        EXPECT_EQ(Histogram_BucketLimit(histogram, i), expected[i].second);
    }
}

TEST(Histogram, LosesNothingThatThreadsInsertAtomically) {
    alignas(8) char memory[sizeof(Histogram) + 4 * 8];
    auto* histogram = reinterpret_cast<Histogram*>(memory);
    Histogram_Init(histogram, 4, limits);
    std::vector<std::thread> threads;
    for (int64_t first = 0; first < 4; first++) {
        threads.emplace_back([=] {
            // The four threads take every fourth number from a different start, so each value from
            // 0 to 199999 is inserted exactly once. Their sum is 199999 * 200000 / 2, and a lost
            // update would change it.
            for (int64_t value = first; value < 200000; value += 4) {
                Histogram_InsertAtomic(histogram, value);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(Histogram_Count(histogram), 200000U);
    EXPECT_EQ(Histogram_Total(histogram), int64_t{199999} * 100000);
    EXPECT_EQ(Histogram_Min(histogram), 0);
    EXPECT_EQ(Histogram_Max(histogram), 199999);
    // 0 to 1000 are 1001 values, and 100001 to 199999 are 99999.
    EXPECT_EQ(Histogram_BucketCount(histogram, 0), 1001U);
    EXPECT_EQ(Histogram_BucketCount(histogram, 3), 99999U);
}

}  // namespace
