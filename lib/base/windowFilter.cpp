#include "base/windowFilter.h"

#include <algorithm>
#include <functional>

namespace {

// `notWorse` tells whether a value is at least as good as another.
template <typename NotWorse>
void Update(WindowFilter* filter, double value, double time, NotWorse notWorse) {
    WindowFilterSample* const samples = filter->samples;
    const WindowFilterSample sample = {value, std::max(time, samples[2].time)};
    for (int i = 0; i < 3; i++) {
        if (notWorse(value, samples[i].value)) {
            std::fill(samples + i, samples + 3, sample);
            break;
        }
    }

    const auto olderThan = [&](double age) { return time - samples[0].time > age; };
    if (olderThan(filter->window)) {
        for (int i = 0; i < 3 && olderThan(filter->window); i++) {
            samples[0] = samples[1];
            samples[1] = samples[2];
            samples[2] = sample;
        }
    } else if (samples[1].time == samples[0].time && olderThan(filter->window / 4)) {
        // Keep the others apart from the best, or all three would leave the window at once.
        samples[1] = samples[2] = sample;
    } else if (samples[2].time == samples[1].time && olderThan(filter->window / 2)) {
        samples[2] = sample;
    }
}

}  // namespace

void MinFilter_Update(WindowFilter* filter, double value, double time) {
    Update(filter, value, time, std::less_equal<>());
}

void MaxFilter_Update(WindowFilter* filter, double value, double time) {
    Update(filter, value, time, std::greater_equal<>());
}
