#include "system/timeUtil.h"

#include <sys/time.h>

#include <algorithm>
#include <chrono>
#include <compare>
#include <cstring>
#include <limits>
#include <string>
#include <tuple>

#include "base/util.h"
#include "base/verify.h"

namespace {

constexpr int64_t ntTimeOf1970 = 116444736000000000;
constexpr int64_t ntPerSecond = 10000000;

struct TimeZone {
    int offset;  // of its standard time from UTC, in minutes
    int index;
    const char* name;
};

constexpr TimeZone timeZones[] = {
    {-720, 0, "Dateline Standard Time"},
    {-600, 2, "Hawaiian Standard Time"},
    {-540, 3, "Alaskan Standard Time"},
    {-480, 4, "Pacific Standard Time"},
    {-420, 10, "Mountain Standard Time"},
    {-360, 20, "Central Standard Time"},
    {-300, 35, "Eastern Standard Time"},
    {-240, 50, "Atlantic Standard Time"},
    {-210, 60, "Newfoundland Standard Time"},
    {-180, 65, "E. South America Standard Time"},
    {-120, 75, "Mid-Atlantic Standard Time"},
    {-60, 80, "Azores Standard Time"},
    {0, 85, "GMT Standard Time"},
    {60, 110, "W. Europe Standard Time"},
    {120, 115, "E. Europe Standard Time"},
    {180, 150, "Arab Standard Time"},
    {210, 160, "Iran Standard Time"},
    {240, 145, "Russian Standard Time"},
    {270, 175, "Afghanistan Standard Time"},
    {300, 185, "West Asia Standard Time"},
    {330, 190, "India Standard Time"},
    {345, 193, "Nepal Standard Time"},
    {360, 180, "Ekaterinburg Standard Time"},
    {390, 203, "Myanmar Standard Time"},
    {420, 201, "N. Central Asia Standard Time"},
    {480, 210, "China Standard Time"},
    {540, 235, "Tokyo Standard Time"},
    {570, 245, "AUS Central Standard Time"},
    {600, 255, "AUS Eastern Standard Time"},
    {660, 280, "Central Pacific Standard Time"},
    {720, 290, "New Zealand Standard Time"},
    {780, 1, "Samoa Standard Time"},
};

// The calendar repeats itself after 400 years, which keeps the years within what std::chrono holds.
constexpr uint32_t cycleYears = 400;
constexpr int64_t cycleDays = 146097;

std::chrono::year_month_day InCycle(const TimeUtilDate& date) {
    return std::chrono::year(static_cast<int>(date.year % cycleYears)) /
           std::chrono::month(date.month) / std::chrono::day(date.day);
}

constexpr int64_t firstDayOfCycle =
    std::chrono::sys_days(std::chrono::year(0) / 1 / 1).time_since_epoch().count();

// Counts days from the first of January of the year 0 on.
int64_t DayNumber(const TimeUtilDate& date) {
    return date.year / cycleYears * cycleDays - firstDayOfCycle +
           std::chrono::sys_days(InCycle(date)).time_since_epoch().count();
}

void SetDay(TimeUtilDate* date, int64_t number) {
    const std::chrono::days inCycle(firstDayOfCycle + number % cycleDays);
    const std::chrono::year_month_day day{std::chrono::sys_days(inCycle)};
    date->year =
        static_cast<uint32_t>(number / cycleDays * cycleYears + static_cast<int>(day.year()));
    date->month = static_cast<unsigned>(day.month());
    date->day = static_cast<unsigned>(day.day());
}

bool IsValidDay(const TimeUtilDate& date) {
    return date.year != 0 && date.month <= 12 && date.day <= 31 && InCycle(date).ok();
}

struct tm BrokenDown(const TimeUtilDate& date) {
    struct tm result = {};
    result.tm_year = static_cast<int>(date.year - 1900);
    result.tm_mon = static_cast<int>(date.month - 1);
    result.tm_mday = static_cast<int>(date.day);
    result.tm_hour = static_cast<int>(date.hour);
    result.tm_min = static_cast<int>(date.minute);
    result.tm_sec = static_cast<int>(date.second);
    result.tm_isdst = -1;
    return result;
}

}  // namespace

bool TimeUtil_IsValidDate(const TimeUtilDate* date) {
    return IsValidDay(*date) && date->hour <= 23 && date->minute <= 59 && date->second <= 60;
}

bool TimeUtil_StringToDate(TimeUtilDate* date, const char* text) {
    std::string digits = text;
    if (digits.size() == 10 && (digits[4] == '/' || digits[4] == '-') && digits[7] == digits[4]) {
        digits.erase(7, 1).erase(4, 1);
    }
    if (digits.size() != 8 || digits.find_first_not_of("0123456789") != std::string::npos) {
        return false;
    }
    TimeUtilDate parsed = *date;
    parsed.year = static_cast<uint32_t>(std::stoul(digits.substr(0, 4)));
    parsed.month = static_cast<uint32_t>(std::stoul(digits.substr(4, 2)));
    parsed.day = static_cast<uint32_t>(std::stoul(digits.substr(6, 2)));
    if (!IsValidDay(parsed)) {
        return false;
    }
    *date = parsed;
    return true;
}

void TimeUtil_PopulateWithCurrent(bool local, TimeUtilDate* date) {
    const time_t now = time(nullptr);
    struct tm current;
    VERIFY((local ? localtime_r(&now, &current) : gmtime_r(&now, &current)) != nullptr);
    date->year = static_cast<uint32_t>(current.tm_year + 1900);
    date->month = static_cast<uint32_t>(current.tm_mon + 1);
    date->day = static_cast<uint32_t>(current.tm_mday);
    date->hour = static_cast<uint32_t>(current.tm_hour);
    date->minute = static_cast<uint32_t>(current.tm_min);
    date->second = static_cast<uint32_t>(current.tm_sec);
}

int64_t TimeUtil_MakeTime(const TimeUtilDate* date) {
    struct tm local = BrokenDown(*date);
    return mktime(&local);
}

int64_t TimeUtil_SecondsSinceEpoch(const TimeUtilDate* date) {
    struct tm utc = BrokenDown(*date);
    return date->year < 1970 ? -1 : timegm(&utc);
}

void TimeUtil_GetTimeOfDay(TimeUtilTimeOfDay* now) {
    struct timeval current;
    gettimeofday(&current, nullptr);
    *now = {current.tv_sec, current.tv_usec};
}

bool TimeUtil_DateLowerThan(const TimeUtilDate* a, const TimeUtilDate* b) {
    return std::tie(a->year, a->month, a->day, a->hour, a->minute, a->second) <
           std::tie(b->year, b->month, b->day, b->hour, b->minute, b->second);
}

void TimeUtil_DaysAdd(TimeUtilDate* date, uint32_t days) {
    SetDay(date, DayNumber(*date) + days);
}

bool TimeUtil_DaysSubtract(TimeUtilDate* date, uint32_t days) {
    const TimeUtilDate first = {.year = 1, .month = 1, .day = 1};
    const int64_t number = DayNumber(*date) - days;
    if (number < DayNumber(first)) {
        return false;
    }
    SetDay(date, number);
    return true;
}

int32_t TimeUtil_DeltaDays(const TimeUtilDate* a, const TimeUtilDate* b) {
    return static_cast<int32_t>(DayNumber(*b) - DayNumber(*a));
}

uint32_t TimeUtil_DaysLeft(const TimeUtilDate* date) {
    TimeUtilDate today;
    TimeUtil_PopulateWithCurrent(true, &today);
    return static_cast<uint32_t>(std::clamp<int64_t>(DayNumber(*date) - DayNumber(today), 0, 4097));
}

char* TimeUtil_GetTimeFormat(int64_t unixTime, bool, bool) {
    char text[26];
    if (ctime_r(&unixTime, text) == nullptr) {
        return nullptr;
    }
    return UtilSafeStrndup0(text, strcspn(text, "\n"));
}

int TimeUtil_NtTimeToUnixTime(struct timespec* unixTime, int64_t ntTime) {
    if (ntTime < ntTimeOf1970) {
        *unixTime = {};
        return -1;
    }
    const int64_t since1970 = ntTime - ntTimeOf1970;
    *unixTime = {since1970 / ntPerSecond, since1970 % ntPerSecond * 100};
    return 0;
}

// Some file systems keep times that are too far off; they come out as the last one that fits.
int64_t TimeUtil_UnixTimeToNtTime(int64_t seconds, int64_t nanoseconds) {
    using Limits = std::numeric_limits<int64_t>;
    const __int128 ntTime =
        static_cast<__int128>(seconds) * ntPerSecond + nanoseconds / 100 + ntTimeOf1970;
    return static_cast<int64_t>(std::clamp<__int128>(ntTime, Limits::min(), Limits::max()));
}

int TimeUtil_GetLocalWindowsTimeZoneIndexAndName(char** name) {
    *name = nullptr;
    const time_t now = time(nullptr);
    struct tm local;
    if (localtime_r(&now, &local) == nullptr) {
        return -1;
    }
    const long offset = local.tm_gmtoff / 60 - (local.tm_isdst > 0 ? 60 : 0);
    const auto* zone =
        std::ranges::find(timeZones, offset, [](const TimeZone& row) { return long{row.offset}; });
    if (zone == std::end(timeZones)) {
        return -1;
    }
    *name = UtilSafeStrdup0(zone->name);
    return zone->index;
}
