#include "system/utilSleep.h"

#include <errno.h>

#include "base/deadlineInt.h"

void Util_Usleep(int64_t microseconds) {
    if (microseconds < 0) {
        return;
    }
    const timespec deadline = DeadlineAfter(static_cast<uint64_t>(microseconds), 1000000);
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) == EINTR) {
    }
}

void Util_Sleep(uint32_t seconds) {
    Util_Usleep(int64_t{seconds} * 1000000);
}
