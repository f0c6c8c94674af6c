/*
 * Checks formatting, copying, searching and case changes on C strings. Two ways of handling a lack
 * of room are covered: the formatting calls that report it shorten the text and return -1, while
 * the other calls end the process. New strings belong to the caller, hence the `Owned` wrappers.
 */
#include "base/str.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <cstdint>
#include <string>

#include "base/owned.h"

namespace {

TEST(Str, TextThatDoesNotFitEndsAtACharacter) {
    // `size` includes the terminator. "é€" takes 2 + 3 bytes, so size 5 leaves room for 4, which
    // would cut the second character; the text ends after the first instead.
    const struct {
        const char* text;
        size_t size;
        const char* kept;
        int result;
    } cases[] = {
        {"0123456789", 5, "0123", -1},
        {"é€", 5, "é", -1},
        {"é€", 6, "é€", 5},
        {"é€x", 6, "é€", -1},
        {"€", 3, "", -1},
        {"anything", 1, "", -1},
        // Stray continuation bytes: a single one passes for a character, more of them don't.
        {"\x80zz", 2, "\x80", -1},
        {"\x80\x80zz", 3, "", -1},
    };
    for (const auto& c : cases) {
        char buffer[16] = "stale stale!";
        EXPECT_EQ(Str_Snprintf(buffer, c.size, "%s", c.text), c.result) << c.text << c.size;
        EXPECT_STREQ(buffer, c.kept) << c.text << c.size;
    }
    // With size 0 there is no room even for a terminator, so nothing may be written.
    char untouched[] = "untouched";
    EXPECT_EQ(Str_Snprintf(untouched, 0, "text"), -1);
    EXPECT_EQ(Str_Snprintf(nullptr, 0, "text"), -1);
    EXPECT_STREQ(untouched, "untouched");
}

TEST(Str, TextThatCanNotBeFormattedLeavesNothingStale) {
    char buffer[] = "stale stale stale";
    // The tests run in the "C" locale, which has no bytes for U+20AC, so formatting fails midway.
    EXPECT_EQ(Str_Snprintf(buffer, sizeof buffer, "new %lc", static_cast<wint_t>(0x20AC)), -1);
    EXPECT_STREQ(buffer, "new ");
    size_t length = 77;
    EXPECT_EQ(Str_Asprintf(&length, "new %lc", static_cast<wint_t>(0x20AC)), nullptr);
    // The length is set on success only.
    EXPECT_EQ(length, 77);
}

TEST(Str, NewTextsGrow) {
    const std::string word(1000, 'w');
    size_t length = 0;
    const Owned<char> text(Str_SafeAsprintf(&length, "%s-%s", word.c_str(), word.c_str()));
    EXPECT_EQ(text.get(), word + "-" + word);
    EXPECT_EQ(length, 2001);
    EXPECT_STREQ(Owned<char>(Str_Asprintf(nullptr, "%s", "")).get(), "");
}

TEST(StrDeathTest, WhatDoesNotFitEndsTheProcess) {
    char buffer[8] = "abc";
    const char* tooSmall = "str.cpp:[0-9]+ Buffer too small\n";
    // Each death test runs in a child process, so `buffer` still holds "abc" for the next.
    // "12345678" lacks one byte for the terminator, and "abc" with "12345" does too.
    EXPECT_DEATH(Str_Sprintf(buffer, sizeof buffer, "%s", "12345678"), tooSmall);
    EXPECT_DEATH(Str_Sprintf_C_Locale(buffer, 3, "%.1f", 1.5), tooSmall);
    EXPECT_DEATH(Str_Strcpy(buffer, "12345678", sizeof buffer), tooSmall);
    EXPECT_DEATH(Str_Strncpy(buffer, 4, "12345678", 4), tooSmall);
    EXPECT_DEATH(Str_Strcat(buffer, "12345", sizeof buffer), tooSmall);
    EXPECT_DEATH(Str_Strncat(buffer, sizeof buffer, "12345", 5), tooSmall);
    // The count is only an upper limit; the text's own length decides, and adding the limit to the
    // used length must not wrap.
    EXPECT_DEATH(Str_Strncat(buffer, sizeof buffer, "12345", SIZE_MAX), tooSmall);
    EXPECT_DEATH(Str_SafeAsprintf(nullptr, "%lc", static_cast<wint_t>(0x20AC)),
                 "VERIFY str.cpp:[0-9]+\n");
}

TEST(Str, CopiesAndAppendsFillTheBufferToTheLastByte) {
    char buffer[8];
    EXPECT_STREQ(Str_Strcpy(buffer, "1234567", sizeof buffer), "1234567");
    EXPECT_STREQ(Str_Strncpy(buffer, sizeof buffer, "abcdef", 3), "abc");
    EXPECT_STREQ(Str_Strncat(buffer, sizeof buffer, "defghijk", 4), "abcdefg");
    Str_Strcpy(buffer, "abc", sizeof buffer);
    // Copying stops at the end of the text although the count allows 5.
    EXPECT_STREQ(Str_Strncat(buffer, sizeof buffer, "de", 5), "abcde");
    EXPECT_STREQ(Str_Strcat(buffer, "fg", sizeof buffer), "abcdefg");
}

TEST(Str, SearchStaysWithinItsBounds) {
    const char text[] = "one two\0three";
    // "two" occupies bytes 4 to 6, so a bound of 7 just includes it and 6 doesn't. The third
    // search must stop at the embedded terminator, even though the bound reaches past it.
    EXPECT_EQ(Str_Strnstr(text, "two", 7), text + 4);
    EXPECT_EQ(Str_Strnstr(text, "two", 6), nullptr);
    EXPECT_EQ(Str_Strnstr(text, "three", sizeof text), nullptr);
    EXPECT_EQ(Str_Strnstr(text, "", 0), text);
}

TEST(Str, CaseChangesLeaveOtherBytesAlone) {
    // The signs are the direct neighbours of the letter ranges in ASCII, where a comparison that
    // is off by one would show.
    char text[] = "aZ[`{@é";
    EXPECT_STREQ(Str_ToUpper(text), "AZ[`{@é");
    EXPECT_STREQ(Str_ToLower(text), "az[`{@é");
}

}  // namespace
