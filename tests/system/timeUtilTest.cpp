#include "system/timeUtil.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cstdint>
#include <string>

#include "base/owned.h"

namespace {

std::string Text(const TimeUtilDate& date) {
    return std::to_string(date.year) + "-" + std::to_string(date.month) + "-" +
           std::to_string(date.day);
}

TimeUtilDate Date(const char* text) {
    TimeUtilDate date = {};
    EXPECT_TRUE(TimeUtil_StringToDate(&date, text)) << text;
    return date;
}

void SetTimeZone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
}

TEST(TimeUtil, DatesFromText) {
    const struct {
        const char* text;
        const char* date;  // NULL: refused
    } cases[] = {
        {"20240229", "2024-2-29"}, {"2024-02-29", "2024-2-29"}, {"2024/02/29", "2024-2-29"},
        {"20230229", nullptr},     {"19000229", nullptr},       {"2024/02-29", nullptr},
        {"202402291", nullptr},    {"2024 229", nullptr},       {"20241301", nullptr},
        {"20240100", nullptr},     {"00000101", nullptr},       {"", nullptr}};
    for (const auto& c : cases) {
        TimeUtilDate date = {1, 1, 1, 7, 0, 0};
        EXPECT_EQ(TimeUtil_StringToDate(&date, c.text), c.date != nullptr) << c.text;
        EXPECT_EQ(Text(date), c.date == nullptr ? "1-1-1" : c.date) << c.text;
        EXPECT_EQ(date.hour, 7U);
    }
}

TEST(TimeUtil, ValidDatesAllowForLeapSeconds) {
    TimeUtilDate date = {2016, 12, 31, 23, 59, 60};
    EXPECT_TRUE(TimeUtil_IsValidDate(&date));
    date.second = 61;
    EXPECT_FALSE(TimeUtil_IsValidDate(&date));
    date = {2016, 12 + 256, 31, 0, 0, 0};
    EXPECT_FALSE(TimeUtil_IsValidDate(&date));
}

TEST(TimeUtil, AddingAndSubtractingDaysUndoEachOther) {
    const struct {
        const char* from;
        uint32_t days;
        const char* to;
    } cases[] = {{"20231231", 1, "2024-1-1"},   {"20240228", 1, "2024-2-29"},
                 {"20230302", 365, "2024-3-1"}, {"20240301", 0, "2024-3-1"},
                 {"00010101", 1, "1-1-2"},      {"16000229", 146097, "2000-2-29"},
                 {"99991231", 367, "10001-1-1"}};
    for (const auto& c : cases) {
        const TimeUtilDate from = Date(c.from);
        TimeUtilDate date = from;
        TimeUtil_DaysAdd(&date, c.days);
        EXPECT_EQ(Text(date), c.to);
        EXPECT_EQ(TimeUtil_DeltaDays(&from, &date), static_cast<int32_t>(c.days));
        EXPECT_TRUE(TimeUtil_DaysSubtract(&date, c.days));
        EXPECT_EQ(Text(date), Text(from));
    }
    TimeUtilDate date = Date("00010110");
    EXPECT_FALSE(TimeUtil_DaysSubtract(&date, 10));
    EXPECT_EQ(Text(date), "1-1-10");
}

TEST(TimeUtil, DaysBetweenIgnoreTheTimeOfDay) {
    const TimeUtilDate morning = {2024, 3, 1, 1, 0, 0};
    const TimeUtilDate evening = {2024, 3, 1, 23, 0, 0};
    const TimeUtilDate before = {2024, 2, 28, 5, 0, 0};
    EXPECT_EQ(TimeUtil_DeltaDays(&morning, &evening), 0);
    EXPECT_EQ(TimeUtil_DeltaDays(&morning, &before), -2);
    EXPECT_TRUE(TimeUtil_DateLowerThan(&morning, &evening));
    EXPECT_FALSE(TimeUtil_DateLowerThan(&morning, &before));
}

TEST(TimeUtil, DaysLeftStopAtBothEnds) {
    TimeUtilDate date;
    TimeUtil_PopulateWithCurrent(true, &date);
    EXPECT_EQ(TimeUtil_DaysLeft(&date), 0U);
    TimeUtil_DaysAdd(&date, 100);
    EXPECT_NEAR(TimeUtil_DaysLeft(&date), 100, 1);  // midnight may pass meanwhile
    TimeUtil_DaysAdd(&date, 5000);
    EXPECT_EQ(TimeUtil_DaysLeft(&date), 4097U);
    date = Date("20200101");
    EXPECT_EQ(TimeUtil_DaysLeft(&date), 0U);
}

TEST(TimeUtil, LocalTimeAndUtc) {
    SetTimeZone("XST-1XDT,M3.5.0,M10.5.0/3");
    const TimeUtilDate summer = {2024, 7, 1, 12, 0, 0};
    EXPECT_EQ(TimeUtil_SecondsSinceEpoch(&summer), 1719835200);
    EXPECT_EQ(TimeUtil_MakeTime(&summer), 1719835200 - 7200);
    EXPECT_STREQ(Owned<char>(TimeUtil_GetTimeFormat(1719835200, true, true)).get(),
                 "Mon Jul  1 14:00:00 2024");
    EXPECT_EQ(TimeUtil_GetTimeFormat(INT64_MAX, true, true), nullptr);
    const TimeUtilDate early = {1969, 12, 31, 23, 59, 59};
    EXPECT_EQ(TimeUtil_SecondsSinceEpoch(&early), -1);
}

TEST(TimeUtil, NtTimes) {
    struct timespec time = {5, 5};
    EXPECT_EQ(TimeUtil_NtTimeToUnixTime(&time, 116444736000000000), 0);
    EXPECT_EQ(time.tv_sec, 0);
    EXPECT_EQ(TimeUtil_NtTimeToUnixTime(&time, 116444736000000000 + 12345678), 0);
    EXPECT_EQ(time.tv_sec, 1);
    EXPECT_EQ(time.tv_nsec, 234567800);
    EXPECT_EQ(TimeUtil_UnixTimeToNtTime(1, 234567899), 116444736000000000 + 12345678);
    EXPECT_EQ(TimeUtil_NtTimeToUnixTime(&time, 116444736000000000 - 1), -1);
    EXPECT_EQ(time.tv_sec, 0);
    EXPECT_EQ(time.tv_nsec, 0);
    EXPECT_EQ(TimeUtil_UnixTimeToNtTime(INT64_MAX, 0), INT64_MAX);
}

TEST(TimeUtil, TimeZonesCountFromStandardTime) {
    const struct {
        const char* zone;
        int index;
        const char* name;
    } cases[] = {{"XST-1", 110, "W. Europe Standard Time"},
                 {"XST-1XDT,0/0,365/23", 110, "W. Europe Standard Time"},  // summer all year
                 {"XST3:30", 60, "Newfoundland Standard Time"},
                 {"XST-5:45", 193, "Nepal Standard Time"},
                 {"XST-0:20", -1, nullptr}};
    for (const auto& c : cases) {
        SetTimeZone(c.zone);
        char* name;
        EXPECT_EQ(TimeUtil_GetLocalWindowsTimeZoneIndexAndName(&name), c.index) << c.zone;
        EXPECT_STREQ(Owned<char>(name).get(), c.name);
    }
}

}  // namespace
