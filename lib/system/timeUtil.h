// Dates, the time in its various countings, and the names of time zones.
#pragma once

#include <cstdint>
#include <ctime>

// A date with its time of day. Which time zone it means is up to whoever uses it.
struct TimeUtilDate {
    uint32_t year;
    uint32_t month;   // 1 to 12
    uint32_t day;     // 1 to 31
    uint32_t hour;    // 0 to 23
    uint32_t minute;  // 0 to 59
    uint32_t second;  // 0 to 60
};

struct TimeUtilTimeOfDay {
    int64_t seconds;
    int64_t microseconds;
};

extern "C" {

bool TimeUtil_IsValidDate(const TimeUtilDate* date);
// Reads "20240229", "2024/02/29" and "2024-02-29". Leaves the time of day alone, and the whole date
// when the text isn't one.
bool TimeUtil_StringToDate(TimeUtilDate* date, const char* text);
void TimeUtil_PopulateWithCurrent(bool local, TimeUtilDate* date);

// Unix times, of a local date and of one in UTC. The second gives -1 before 1970.
int64_t TimeUtil_MakeTime(const TimeUtilDate* date);
int64_t TimeUtil_SecondsSinceEpoch(const TimeUtilDate* date);
void TimeUtil_GetTimeOfDay(TimeUtilTimeOfDay* now);

bool TimeUtil_DateLowerThan(const TimeUtilDate* a, const TimeUtilDate* b);
void TimeUtil_DaysAdd(TimeUtilDate* date, uint32_t days);
// FALSE, and the date unchanged, when that would lie before year 1.
bool TimeUtil_DaysSubtract(TimeUtilDate* date, uint32_t days);
// The days from `a` to `b`, whatever the time of day.
int32_t TimeUtil_DeltaDays(const TimeUtilDate* a, const TimeUtilDate* b);
// The days from today on; 0 for a date that has come, and never more than 4097.
uint32_t TimeUtil_DaysLeft(const TimeUtilDate* date);

// Date and time as in "Thu Feb 29 12:00:00 2024", a new text; NULL for a time too far off. Both
// flags are ignored.
char* TimeUtil_GetTimeFormat(int64_t unixTime, bool showDate, bool showTime);

// NT times count 100 ns from 1601 on. A time before 1970 gives -1 and zeros, any other 0.
int TimeUtil_NtTimeToUnixTime(struct timespec* unixTime, int64_t ntTime);
int64_t TimeUtil_UnixTimeToNtTime(int64_t seconds, int64_t nanoseconds);

// The host's time zone by its number and, as a new text, its name on Windows. -1 and NULL when no
// zone has its offset.
int TimeUtil_GetLocalWindowsTimeZoneIndexAndName(char** name);
}
