/*
 * Checks the text that two histograms write to the log: Hist with buckets of equal width, and
 * HistLog with buckets that grow by a factor. Each test fills a histogram first and starts the
 * capture only then, so that just the printed lines are examined.
 */
#include "base/hist.h"

#include <gtest/gtest.h>

#include "support/logCapture.h"

namespace {

TEST(Hist, SmallBucketsArePrintedWithTheirNeighbour) {
    const struct {
        bool merge;
        size_t lines;
    } cases[] = {{false, 4}, {true, 2}};
    for (const auto& c : cases) {
        Hist* histogram = Hist_Init("io", 0, 39, 4, c.merge, 10);
        const int counts[] = {50, 3, 2, 40};
        for (int bucket = 0; bucket < 4; bucket++) {
            // The values 5, 15, 25 and 35 fall in the middle of the four buckets, which are 10
            // wide.
            for (int i = 0; i < counts[bucket]; i++) {
                Hist_AddEntry(bucket * 10 + 5, histogram);
            }
        }
        // A value above the range counts in the last bucket: 40 + 1 = 41 of 96 in total. When
        // merging, the counts 50, 3 and 2 share one line and this bucket keeps its own.
        Hist_AddEntry(1000, histogram);
        const LogCapture log;
        Hist_Log(histogram, 7);
        EXPECT_EQ(log.entries().size(), c.lines);
        EXPECT_TRUE(log.has("io 7    96 [   30 -    40+) count:   41"));
        Hist_Cleanup(histogram);
    }
}

TEST(HistLog, EachBucketSpansOneFactorOfTheBase) {
    Hist* histogram = HistLog_Init("size", 1, 10, 3, false, 0);
    // Zero belongs to no power of the base and is counted in the last bucket together with 500.
    for (const uint64_t value : {5, 50, 500, 0}) {
        HistLog_AddEntry(value, histogram);
    }
    const LogCapture log;
    HistLog_Log(histogram, 1);
    EXPECT_TRUE(log.has("[      1 -      10 ) count:    1"));
    EXPECT_TRUE(log.has("[     10 -     100 ) count:    1"));
    EXPECT_TRUE(log.has("[    100 -    1000+) count:    2"));
    HistLog_Cleanup(histogram);

    // Fewer values than buckets.
    histogram = HistLog_Init("one", 1, 1, 4, false, 0);
    HistLog_AddEntry(1, histogram);
    HistLog_Cleanup(histogram);
}

}  // namespace
