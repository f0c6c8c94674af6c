#include "base/util.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

#include "base/owned.h"

namespace {

TEST(Util, BoundedDuplicateStopsAtTheLimitAndAtTheEnd) {
    EXPECT_STREQ(Owned<char>(UtilSafeStrndup0("abcdef", 3)).get(), "abc");
    EXPECT_STREQ(Owned<char>(UtilSafeStrndup0("ab", 10)).get(), "ab");
    EXPECT_EQ(UtilSafeStrndup0(nullptr, 3), nullptr);
}

TEST(UtilDeathTest, ExhaustionNamesTheCaller) {
    EXPECT_DEATH(UtilSafeMalloc0(SIZE_MAX / 2), "Unrecoverable memory allocation failure\n");
    EXPECT_DEATH(UtilSafeCalloc1(SIZE_MAX / 2, 1, 7, "disk.cpp", 12),
                 "failure at disk.cpp:12.  Bug number: 7");
    EXPECT_DEATH(UtilSafeRealloc1(nullptr, SIZE_MAX / 2, -1, "disk.cpp", 12),
                 "failure at disk.cpp:12\n");
}

TEST(Util, TextsOfUnequalLengthDifferOnceWhicheverIsLonger) {
    const struct {
        const char* a;
        const char* b;
        size_t differences;
    } cases[] = {{"abc", "abcd", 1}, {"abcd", "abc", 1}, {"", "", 0}, {"axc", "abc", 1}};
    for (const auto& c : cases) {
        size_t count = 99;
        EXPECT_EQ(UtilConstTimeStrDiff(c.a, c.b, &count), c.differences != 0) << c.a << " " << c.b;
        EXPECT_EQ(count, c.differences) << c.a << " " << c.b;
    }
}

TEST(Util, AddressTexts) {
    const struct {
        const char* text;
        bool valid;
    } cases[] = {{"10.0.0.1", true}, {"10.0.1", false}, {"fe80::1%eth0", true}, {"::1", true},
                 {"%eth0", false},   {"", false},       {"1.2.3.4.5", false}};
    for (const auto& c : cases) {
        EXPECT_EQ(Util_IPAddrValid(c.text), c.valid) << c.text;
    }
}

}  // namespace
