#include "plox/ploxLibTimeInt.h"

#include <errno.h>
#include <sys/time.h>
#include <time.h>

#include <algorithm>

#include "base/util.h"
#include "plox/ploxLibLogInt.h"
#include "system/err.h"

namespace {

constexpr char timeFormat[] = "%Y-%m-%dT%H:%M:%S";

int64_t WallClockUS() {
    timeval now;
    if (gettimeofday(&now, nullptr) == 0) {
        return now.tv_sec * int64_t{1000000} + now.tv_usec;
    }
    const time_t seconds = time(nullptr);
    return seconds == -1 ? -1 : seconds * int64_t{1000000};
}

bool ParseTime(const char* text, time_t* seconds) {
    tm parts = {};
    if (text == nullptr || strptime(text, timeFormat, &parts) == nullptr) {
        return false;
    }
    *seconds = timegm(&parts);
    return true;
}

}  // namespace

int64_t PloxLibGetCurrentRawNS() {
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC_RAW, &now) == 0) {
        return now.tv_sec * int64_t{1000000000} + now.tv_nsec;
    }
    PLOX_WARN("%s: syscall failed, using backup time.", __func__);
    const int64_t backup = WallClockUS();
    return backup == -1 ? -1 : backup * 1000;
}

int64_t PloxLibGetCurrentMS() {
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC, &now) == 0) {
        return now.tv_sec * int64_t{1000} + now.tv_nsec / 1000000;
    }
    PLOX_WARN("%s: syscall failed, using backup time.", __func__);
    const int64_t backup = WallClockUS();
    return backup == -1 ? -1 : backup / 1000;
}

int32_t PloxLibGetCurrentSeconds() {
    const int64_t now = PloxLibGetCurrentRawNS();
    return now == -1 ? -1 : static_cast<int32_t>(now / 1000000000);
}

int32_t PloxLibSecondsSince(int32_t start) {
    const int32_t now = PloxLibGetCurrentSeconds();
    return now == -1 || start == -1 ? -1 : std::max(now - start, 0);
}

int64_t PloxLib_GetCurrentRawUS(void) {
    const int64_t now = PloxLibGetCurrentRawNS();
    return now == -1 ? -1 : now / 1000;
}

int64_t PloxLib_GetCurrentRawMS(void) {
    const int64_t now = PloxLibGetCurrentRawNS();
    return now == -1 ? -1 : now / 1000000;
}

void PloxLib_GetUtcTimeString(char** text) {
    *text = nullptr;
    const time_t now = time(nullptr);
    tm parts;
    if (now == -1 || gmtime_r(&now, &parts) == nullptr) {
        PLOX_WARN("Unable to get UTC time - %s", Err_ErrString());
        return;
    }
    char formatted[20];
    if (strftime(formatted, sizeof formatted, timeFormat, &parts) == 0) {
        PLOX_WARN("Unable to format UTC time - %s", Err_ErrString());
        return;
    }
    *text = UtilSafeStrdup0(formatted);
}

int32_t PloxLib_DiffUtcTimeString(const char* a, const char* b, double* seconds) {
    time_t first;
    time_t second;
    if (!ParseTime(a, &first) || !ParseTime(b, &second)) {
        return 1;
    }
    *seconds = difftime(first, second);
    return 0;
}
