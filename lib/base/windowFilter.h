// The smallest or largest value of a series over a sliding window of time, from three samples.
#pragma once

struct WindowFilterSample {
    double value;
    double time;
};

// Set up by the caller: the length of the window, and the first sample three times.
struct WindowFilter {
    double window;
    // The best, the second best and the third best; the first is the filter's answer.
    WindowFilterSample samples[3];
};

extern "C" {
void MinFilter_Update(WindowFilter* filter, double value, double time);
void MaxFilter_Update(WindowFilter* filter, double value, double time);
}
