#include "system/utilSleep.h"

#include <errno.h>
#include <time.h>

void Util_Usleep(int64_t microseconds) {
    if (microseconds < 0) {
        return;
    }
    constexpr int64_t second = 1000000;
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    const int64_t fraction = deadline.tv_nsec + microseconds % second * 1000;
    deadline.tv_sec += microseconds / second + fraction / 1000000000;
    deadline.tv_nsec = fraction % 1000000000;
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) == EINTR) {
    }
}

void Util_Sleep(uint32_t seconds) {
    Util_Usleep(int64_t{seconds} * 1000000);
}
