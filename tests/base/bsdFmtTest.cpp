/*
 * Checks the building blocks of number and text formatting one at a time: integers, exponents, the
 * digits of doubles, the joining of pieces and wide text. Several of them return text without a
 * terminator, so the tests build strings from the returned end or length. Texts that come from the
 * heap are released with freedtoa or through Owned.
 */
#include "base/bsdFmt.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "base/owned.h"

namespace {

TEST(BsdFmt, IntegersAreWrittenBackwards) {
    // Each byte of grouping is the size of a group, counted from the right, and the last one
    // repeats: "\3\2" cuts 1234567 into 567, 34 and 12. A size of 127 ends the grouping.
    const struct {
        uint64_t value;
        int base;
        const char* grouping;
        const char* expected;
    } cases[] = {
        {1234567, 10, "\3", "1,234,567"},
        {1234567, 10, "\3\2", "12,34,567"},
        {1234567, 10, "\177", "1234567"},
        {123, 10, "\3", "123"},
        {UINT64_MAX, 10, "\3", "18,446,744,073,709,551,615"},
        {UINT64_MAX, 10, nullptr, "18446744073709551615"},
        {8, 8, nullptr, "010"},
        {0, 8, nullptr, "0"},
        {0xABC, 16, nullptr, "ABC"},
    };
    for (const auto& c : cases) {
        char area[100];
        char* const end = area + sizeof area;
        // The digits are laid down from end towards the front, and the result points at the first.
        // Octal numbers get a leading 0 here, except for zero itself.
        char* first = BSDFmt_UJToA(c.value, end, c.base, true, xdigs_upper, true, ',', c.grouping);
        EXPECT_EQ(std::string(first, end), c.expected);
    }
}

TEST(BsdFmt, Exponents) {
    const struct {
        int exponent;
        const char* expected;
    } cases[] = {{5, "e+05"}, {-99, "e-99"}, {-123, "e-123"}, {0, "e+00"}};
    for (const auto& c : cases) {
        char buffer[12];
        EXPECT_EQ(std::string(buffer, BSDFmt_Exponent(buffer, c.exponent, 'e')), c.expected);
    }
}

TEST(BsdFmt, DigitsOfADouble) {
    // In mode 2 digits counts significant digits, in mode 3 those after the point. The value reads
    // as 0.DIGITS times ten to the position: 99.96 with one decimal rounds to 100.0, which is "1"
    // at 3. Minus infinity carries its sign in the text, not in the flag.
    const struct {
        double value;
        int mode;
        int digits;
        const char* expected;  // up to the last digit that isn't 0
        int position;
        int negative;
    } cases[] = {
        {1234.5, 2, 7, "12345", 4, 0},   {-0.00123, 2, 2, "12", -2, 1},
        {1234.5, 3, 2, "12345", 4, 0},   {0.00123, 3, 4, "12", -2, 0},
        {0.0001, 3, 2, "", -2, 0},       {99.96, 3, 1, "1", 3, 0},
        {0.0, 3, 4, "", 1, 0},           {-0.0, 2, 4, "", 1, 1},
        {-INFINITY, 3, 6, "-inf", 0, 0},
    };
    for (const auto& c : cases) {
        int position;
        int negative;
        char* end;
        char* digits = dtoa(c.value, c.mode, c.digits, &position, &negative, &end);
        EXPECT_EQ(std::string(digits, end), c.expected) << c.value;
        EXPECT_EQ(position, c.position) << c.value;
        EXPECT_EQ(negative, c.negative) << c.value;
        freedtoa(digits);
    }
}

TEST(BsdFmt, PiecesFillABufferOrMakeItGrow) {
    BSDFmt_IOV pieces[] = {{"0123456789", 10}, {"abcdef", 6}};
    BSDFmt_UIO pending = {pieces, 2, 16};

    char buffer[] = "-----";
    BSDFmt_StrBuf bounded = {.buf = buffer, .size = 4};
    // A bounded buffer takes at most size - 1 characters, and cutting the text still counts as
    // success. No terminator is written, so the fourth dash stays.
    EXPECT_EQ(BSDFmt_SFVWrite(&bounded, &pending), 0);
    EXPECT_EQ(bounded.index, 3);
    EXPECT_STREQ(buffer, "012--");
    BSDFmt_StrBuf empty = {};
    EXPECT_EQ(BSDFmt_SFVWrite(&empty, &pending), 0);

    BSDFmt_StrBuf growing = {.alloc = true, .buf = static_cast<char*>(malloc(5)), .size = 5};
    EXPECT_EQ(BSDFmt_SPrint(&growing, &pending), 0);
    // Growing may move the block, so ownership is taken only after the call.
    const Owned<char> text(growing.buf);
    EXPECT_EQ(std::string(growing.buf, growing.index), "0123456789abcdef");
    EXPECT_EQ(growing.size, 20);
    // BSDFmt_SPrint empties the list of pieces, while BSDFmt_SFVWrite left it whole for the next
    // call.
    EXPECT_EQ(pending.count, 0);
    EXPECT_EQ(pending.pending, 0);
}

TEST(BsdFmt, WideTextsStopAtAWholeCharacter) {
    // The maximum counts bytes, of which each euro sign takes three, so 5 leaves room for one. A
    // negative maximum sets no limit.
    const struct {
        int maximum;
        const char* expected;
    } cases[] = {{-1, "€€"}, {6, "€€"}, {5, "€"}, {2, ""}, {0, ""}};
    for (const auto& c : cases) {
        EXPECT_STREQ(Owned<char>(BSDFmt_WCharToUTF8(L"€€", c.maximum)).get(), c.expected);
    }
}

}  // namespace
