// Points in time to wait for, by the monotonic clock: setting the time of day must neither cut a
// wait short nor prolong it.
#pragma once

#include <time.h>

#include <cstdint>

// `count` units from now, of which a second has `perSecond`.
inline timespec DeadlineAfter(uint64_t count, uint64_t perSecond) {
    constexpr uint64_t nanoseconds = 1000000000;
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    const uint64_t fraction =
        static_cast<uint64_t>(deadline.tv_nsec) + count % perSecond * (nanoseconds / perSecond);
    deadline.tv_sec += static_cast<time_t>(count / perSecond + fraction / nanoseconds);
    deadline.tv_nsec = static_cast<long>(fraction % nanoseconds);
    return deadline;
}
