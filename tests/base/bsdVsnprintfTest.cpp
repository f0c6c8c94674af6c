/*
 * Compares bsd_vsnprintf with the platform's vasprintf where both follow the standard, and with
 * fixed texts where they differ. Small variadic helpers wrap the calls: Format lets the function
 * allocate its result, FormatInto hands it a buffer, and FormatGrouped sets separators and group
 * sizes directly. The later tests cover cutting at character limits, numbered arguments, grouping,
 * the count of a cut text and lengths that an int can't hold.
 */
#include "base/bsdVsnprintf.h"

#include <gtest/gtest.h>

#include <bit>
#include <cfloat>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

#include "base/owned.h"

namespace {

// Formats are not checked here: half of what is tested isn't known to the compiler.
std::string Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    // A null text pointer with size 0 asks for a new block, which the caller must free.
    const int length = bsd_vsnprintf(&text, 0, format, arguments);
    va_end(arguments);
    const Owned<char> owned(text);
    // The string is built from the length, so a zero character inside the text survives. It is
    // complete before owned frees the block.
    return length < 0 ? "(failed)" : std::string(text, length);
}

std::string FormatGrouped(const char* grouping, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    // The full stop separates the groups here and the comma is the decimal point, so neither can
    // be mistaken for a default.
    bsd_vsnprintf_core(&text, grouping, '.', ",", 0, format, arguments);
    va_end(arguments);
    return Owned<char>(text).get();
}

int FormatInto(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = bsd_vsnprintf(&buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

std::string Platform(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    EXPECT_GE(vasprintf(&text, format, arguments), 0);
    va_end(arguments);
    return Owned<char>(text).get();
}

// Every flag with a range of widths and precisions, for the conversions that follow the standard.
template <typename Value>
void ExpectAsPlatform(const char* conversion, std::initializer_list<Value> values) {
    // The five bits of flags select from five flag characters, so 32 rounds cover every
    // combination. For example, 9 has bits 0 and 3 set and gives "-#".
    for (int flags = 0; flags < 32; flags++) {
        std::string start = "<%";
        for (int i = 0; i < 5; i++) {
            start += (flags >> i & 1) != 0 ? std::string(1, "-+ #0"[i]) : "";
        }
        for (const char* field : {"", "1", "12", ".0", ".1", ".5", "9.3", "30.16"}) {
            const std::string format = start + field + conversion + ">";
            for (const Value value : values) {
                // A mismatch leaves only this helper, so the caller goes on with its next
                // conversion.
                ASSERT_EQ(Format(format.c_str(), value), Platform(format.c_str(), value)) << format;
            }
        }
    }
}

TEST(BsdVsnprintf, NumbersLookAsThePlatformWritesThem) {
    for (const char* conversion : {"d", "i", "u", "o", "x", "X", "hhd", "hu", "hhx"}) {
        // Values too wide for the short types show that they are cut: 300 as hhd becomes 44.
        ExpectAsPlatform<int>(conversion, {0, 1, -1, 42, 300, 99999, INT_MAX, INT_MIN});
    }
    for (const char* conversion : {"ld", "llu", "jo", "zx", "tX"}) {
        // One type serves the ll, j, z and t lengths, which holds only where long has 64 bits.
        ExpectAsPlatform<long>(conversion, {0, 7, -7, LONG_MAX, LONG_MIN});
    }
    for (const char* conversion : {"e", "E", "f", "F", "g", "G"}) {
        ExpectAsPlatform<double>(
            conversion, {0.0, -0.0, 1.0, -1.5, 0.125, 9.995, 0.0001, 0.00001234, 123456.0, 999999.4,
                         1e15, 1e23, -2.5e-7, 5e-324, INFINITY, -INFINITY, NAN});
    }
    // The integer part has 309 digits and must be exact throughout; the limit on digits concerns
    // the precision.
    EXPECT_EQ(Format("%.17f", -DBL_MAX), Platform("%.17f", -DBL_MAX));
}

// Seventeen digits name a double exactly; settings rely on reading back what was written.
TEST(BsdVsnprintf, DoublesSurviveTheirText) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; i++) {
        // Random bits reach exponents of every size. NaN and the infinities are left out, since
        // NaN never equals itself.
        const double value = std::bit_cast<double>(random());
        if (std::isfinite(value)) {
            ASSERT_EQ(strtod(Format("%.17g", value).c_str(), nullptr), value);
        }
    }
}

// Precision beyond seventeen digits is filled with zeros. For %f the seventeen are decimals; for
// %e one of them stands before the point, so sixteen decimals remain. The exact value of 0.1 would
// go on with 0.1000000000000000055.
TEST(BsdVsnprintf, DigitsBeyondTheSeventeenthAreZeros) {
    EXPECT_EQ(Format("%.20f", 0.1), "0.10000000000000001000");
    EXPECT_EQ(Format("%.18e", 0.1), "1.000000000000000100e-01");
    EXPECT_EQ(Format("%.20Lf", 0.1L), "0.10000000000000001000");
    EXPECT_EQ(Format("%.400f", 1.0).size(), 402);
}

TEST(BsdVsnprintf, WhereItPartsFromThePlatform) {
    const auto pointer = reinterpret_cast<void*>(0x7f00aa);
    // Pointers are upper-case hexadecimal without a prefix, even with #. An unknown conversion
    // writes its own letter, and an unfinished one at the end writes nothing. The 0 flag pads
    // texts and characters too. A negative width from an argument aligns to the left, and a
    // negative precision counts as none, so that 0 still prints as "0".
    const struct {
        std::string text;
        std::string expected;
    } cases[] = {
        {Format("%p|%#12p|%p", pointer, pointer, nullptr), "7F00AA|      7F00AA|0"},
        {Format("%5%|%-3%|%03%|%y|%a%A"), "    %|%  |00%|y|aA"},
        {Format("%I64d %I32d %Iu %qd", INT64_MIN, -1, SIZE_MAX, 5LL),
         "-9223372036854775808 -1 18446744073709551615 5"},
        {Format("%D %U %O", -1L, ULONG_MAX, 8L), "-1 18446744073709551615 10"},
        {Format("%05s|%-5s|%05c", "ab", "ab", 'c'), "000ab|ab   |0000c"},
        {Format("%s %.3s %ls %S", nullptr, nullptr, nullptr, nullptr), "(null) (nu (null) (null)"},
        {Format("%*d|%-*d|%*d|%.*d", 4, 1, 4, 2, -4, 3, -1, 0), "   1|2   |3   |0"},
        {Format("%c", 0), std::string(1, '\0')},
        {Format("ends %"), "ends "},
        {Format("ends %-08"), "ends "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.text, c.expected);
    }
}

TEST(BsdVsnprintf, PrecisionNeverSplitsACharacter) {
    // Precision counts bytes. In "abcé" the last character takes bytes 4 and 5, so a precision of
    // 4 falls back to "abc". A character cut short by the end of the text is dropped as well.
    const struct {
        int precision;
        const char* text;
        const char* kept;
    } cases[] = {
        {4, "abcé", "abc"},  {5, "abcé!", "abcé"}, {3, "€", "€"},       {2, "€", ""},
        {0, "abc", ""},      {5, "", ""},          {1, "\x80", "\x80"}, {2, "\x80\x80", ""},
        {9, "ab\xC3", "ab"}, {4, "😀!", "😀"},
    };
    for (const auto& c : cases) {
        // The text stands alone in its block, so that a step before or behind it is noticed.
        const Owned<char> text(strdup(c.text));
        EXPECT_EQ(Format("%.*s", c.precision, text.get()), c.kept) << c.precision << c.text;
    }
    // With a precision, the text needs no terminator as long as that many bytes can be read.
    const char unterminated[] = {'a', 'b', 'c'};
    EXPECT_EQ(Format("%.3s", unterminated), "abc");
}

TEST(BsdVsnprintf, WideTextsBecomeUTF8) {
    EXPECT_EQ(Format("%ls|%.5ls|%S", L"a\u20ac", L"\u20ac\u20ac", L"é"), "a€|€|é");
    // A value above the last code point becomes U+FFFD, while a lone surrogate is written as its
    // three bytes.
    const wchar_t odd[] = {0x110000, 'x', 0xD800, 0};
    EXPECT_EQ(Format("%ls", odd), "\uFFFDx\xED\xA0\x80");
}

TEST(BsdVsnprintf, Positions) {
    EXPECT_EQ(Format("%2$s %1$s", "a", "b"), "b a");
    // A conversion without a position takes the argument after the one used last, whether or not
    // that one was numbered.
    EXPECT_EQ(Format("%1$d %d", 1, 2), "1 2");
    EXPECT_EQ(Format("%d %1$d %d", 1, 2), "1 1 2");
    // Width 7 and precision 2 come from arguments 1 and 2, and argument 1 is then read again as a
    // number.
    EXPECT_EQ(Format("%3$*1$.*2$f|%1$d", 7, 2, 1.5), "   1.50|7");
    // Position 2 isn't named; each of the others travels in its own way.
    EXPECT_EQ(Format("%9$s %8$ld %7$Lg %6$g %5$c %4$hhd %3$s %1$u", 1, 2, "three", 4, '5', 6.5,
                     7.5L, 8L, "nine"),
              "nine 8 7.5 6.5 5 4 three 1");
}

TEST(BsdVsnprintf, Grouping) {
    // Only conversions with the ' flag are grouped, and even then neither decimals nor hexadecimal
    // digits are.
    EXPECT_EQ(FormatGrouped("\3", "%'d %d %'.2f %'u %.1f %'x", 1234567, 1234567, -1234567.891, 999U,
                            1234.5, 0xABCDE),
              "1.234.567 1234567 -1.234.567,89 999 1234,5 abcde");
    EXPECT_EQ(FormatGrouped("\3\2", "%'d %'g", 123456789, 1e5), "12.34.56.789 1.00.000");
    EXPECT_EQ(FormatGrouped("\3\177", "%'d", 123456789), "123456.789");
    // DBL_MAX has 309 digits, and groups of one put 308 separators between them.
    EXPECT_EQ(FormatGrouped("\1", "%'.0f", DBL_MAX).size(), 309 + 308);
    EXPECT_EQ(FormatGrouped(nullptr, "%'d", 1234567), "1234567");
    EXPECT_EQ(Format("%'d", 1234567), "1234567");
}

TEST(BsdVsnprintf, BufferTakesWhatFits) {
    char buffer[8] = "-------";
    // The result is the length of the whole text, "ab001234". Four characters and the terminator
    // fill the five bytes, and those behind them stay as they were.
    EXPECT_EQ(FormatInto(buffer, 5, "%s%06d", "ab", 1234), 8);
    EXPECT_EQ(std::string(buffer, sizeof buffer), std::string("ab00\0--\0", 8));
    // With a buffer at hand, size 0 means that nothing is written, not even a terminator.
    EXPECT_EQ(FormatInto(buffer, 0, "text"), 4);
    EXPECT_STREQ(buffer, "ab00");
}

TEST(BsdVsnprintf, CountsWhatCameBefore) {
    int plain = 0;
    long wide = 0;
    signed char small[2] = {0, 99};
    // Each %n stores the length so far: 2 after "ab", and 7 after the five columns of %5d. The hh
    // form must write one byte only, which the 99 beside it shows.
    EXPECT_EQ(Format("ab%n%5d%ln%hhn", &plain, 1, &wide, small), "ab    1");
    EXPECT_EQ(plain, 2);
    EXPECT_EQ(wide, 7);
    EXPECT_EQ(small[0], 7);
    EXPECT_EQ(small[1], 99);
}

TEST(BsdVsnprintf, LengthsBeyondAnIntFail) {
    char buffer[8];
    // Three characters and a width of INT_MAX add up to more than an int holds. What was written
    // before the failure stays, with its terminator.
    EXPECT_EQ(FormatInto(buffer, sizeof buffer, "abc%2147483647d", 1), -1);
    EXPECT_STREQ(buffer, "abc");
    EXPECT_EQ(FormatInto(buffer, sizeof buffer, "%.99999999999d", -1), -1);
    // INT_MIN as a width asks for left alignment, but its positive counterpart doesn't fit an int.
    EXPECT_EQ(FormatInto(buffer, sizeof buffer, "%.*f%*d", INT_MAX, 1.0, INT_MIN, 1), -1);
}

}  // namespace
