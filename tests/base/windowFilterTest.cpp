#include "base/windowFilter.h"

#include <gtest/gtest.h>

namespace {

TEST(WindowFilter, ForgetsTheBestAfterTheWindow) {
    const struct {
        double time;
        double value;
        double minimum;
        double maximum;
    } steps[] = {
        {1, 5, 5, 10}, {2, 7, 5, 10}, {4, 6, 5, 10},    {9, 8, 5, 10},
        {11, 9, 5, 9}, {12, 9, 6, 9}, {30, 20, 20, 20},
    };
    WindowFilter minimum = {10, {{10, 0}, {10, 0}, {10, 0}}};
    WindowFilter maximum = minimum;
    for (const auto& step : steps) {
        MinFilter_Update(&minimum, step.value, step.time);
        MaxFilter_Update(&maximum, step.value, step.time);
        EXPECT_EQ(minimum.samples[0].value, step.minimum) << step.time;
        EXPECT_EQ(maximum.samples[0].value, step.maximum) << step.time;
    }
}

}  // namespace
