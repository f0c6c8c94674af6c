/*
 * Checks parsing, formatting, searching and list editing on C strings. Parsers return whether they
 * succeeded and hand the value out through a pointer, and several tests make sure that a failure
 * leaves that target alone. Functions that build new text return memory the caller must free,
 * which `Take` does here. The item functions instead edit the caller's buffer in place, so those
 * tests pass writable arrays.
 */
#include "base/strUtil.h"

#include <gtest/gtest.h>
#include <locale.h>

#include <cmath>
#include <cstdint>
#include <string>

#include "base/dynBuf.h"
#include "base/owned.h"

namespace {

// Turns an allocated text into a std::string and frees it. The returned string is built before
// `owned` is destroyed, so reading `text` is still valid then.
std::string Take(char* text) {
    const Owned<char> owned(text);
    return text == nullptr ? "(null)" : text;
}

TEST(StrUtil, TokensSkipRunsOfDelimiters) {
    uint32_t index = 0;
    EXPECT_EQ(Take(StrUtil_GetNextToken(&index, ",;a,,b", ",;")), "a");
    // The index stops on the delimiter after "a"; the next call skips it along with any that
    // follow.
    EXPECT_EQ(index, 3);
    EXPECT_EQ(Take(StrUtil_GetNextToken(&index, ",;a,,b", ",;")), "b");
    EXPECT_EQ(StrUtil_GetNextToken(&index, ",;a,,b", ",;"), nullptr);

    int32_t number = 0;
    int64_t large = 0;
    index = 0;
    EXPECT_TRUE(StrUtil_GetNextIntToken(&number, &index, "-7 x", " "));
    EXPECT_EQ(number, -7);
    // What follows -7 is "x", a token but no number.
    EXPECT_FALSE(StrUtil_GetNextInt64Token(&large, &index, "-7 x", " "));
    EXPECT_FALSE(StrUtil_GetNextInt64Token(&large, &index, "-7 x", " "));
}

TEST(StrUtil, WholeNumbers) {
    // The prefix selects the base, so "010" is 8. The 32-bit parsers take anything that fits
    // either signed or unsigned: 2147483648 is accepted and becomes INT32_MIN, while -2147483649
    // fits neither. The signed 64-bit parser is strict and refuses 2^63. Trailing characters, even
    // a space, make a text invalid.
    const struct {
        const char* text;
        bool fits32;
        int32_t value32;
        bool fits64;
    } cases[] = {
        {"12", true, 12, true},
        {"0x10", true, 16, true},
        {"010", true, 8, true},
        {"-1", true, -1, true},
        {"0xFFFFFFFF", true, -1, true},
        {"2147483648", true, INT32_MIN, true},
        {"4294967296", false, 0, true},
        {"-2147483649", false, 0, true},
        {"9223372036854775808", false, 0, false},
        {"12abc", false, 0, false},
        {"12 ", false, 0, false},
        {"", false, 0, false},
    };
    for (const auto& c : cases) {
        int32_t number;
        uint32_t positive;
        int64_t large;
        EXPECT_EQ(StrUtil_StrToInt(&number, c.text), c.fits32) << c.text;
        EXPECT_EQ(StrUtil_StrToUint(&positive, c.text), c.fits32) << c.text;
        EXPECT_EQ(StrUtil_StrToInt64(&large, c.text), c.fits64) << c.text;
        // The numbers have no initial value, so they may be read only after success.
        if (c.fits32) {
            EXPECT_EQ(number, c.value32) << c.text;
            EXPECT_EQ(positive, static_cast<uint32_t>(c.value32)) << c.text;
        }
    }
    uint64_t largest;
    EXPECT_TRUE(StrUtil_StrToUint64(&largest, "18446744073709551615"));
    EXPECT_EQ(largest, UINT64_MAX);
    EXPECT_FALSE(StrUtil_StrToSizet(&largest, "18446744073709551616"));
}

TEST(StrUtil, DecimalNumberMovesThePositionOnlyWhenItFits) {
    // Unlike the parsers above, this one ignores the octal prefix and reads 010 as 10. It stops at
    // the first non-digit, which lets a caller walk through a text.
    const char* position = "010/4294967296";
    uint32_t value = 0;
    EXPECT_TRUE(StrUtil_DecimalStrToUint(&value, &position));
    EXPECT_EQ(value, 10);
    EXPECT_STREQ(position, "/4294967296");
    EXPECT_FALSE(StrUtil_DecimalStrToUint(&value, &position));
    position++;
    // 4294967296 is 2^32, one too many for the result; position and value both stay.
    EXPECT_FALSE(StrUtil_DecimalStrToUint(&value, &position));
    EXPECT_STREQ(position, "4294967296");
    EXPECT_EQ(value, 10);
}

TEST(StrUtil, Capacities) {
    // Marks cases that must fail; no valid case has this result.
    constexpr uint64_t untouched = 99;
    // The unit defaults to the multiplier passed below, here 1 << 20, so "10" means 10 MB. An "s"
    // stands for 512-byte sectors. 16777215T is 2^64 - 2^40 and just fits, while one more T is
    // exactly 2^64.
    const struct {
        const char* text;
        uint64_t bytes;
    } cases[] = {
        {"1.5 GB", 1610612736},   {"2s", 1024},          {"10", 10485760},
        {"0x10 b", 16},           {"1 t", 1ULL << 40},   {"16777215T", 16777215ULL << 40},
        {"16777216T", untouched}, {"10 KiB", untouched}, {"10 BB", untouched},
        {"-1K", untouched},       {"nan", untouched},    {"inf", untouched},
        {"1e999", untouched},     {"GB", untouched},     {"", untouched},
    };
    for (const auto& c : cases) {
        uint64_t bytes = untouched;
        EXPECT_EQ(StrUtil_CapacityToBytes(&bytes, c.text, 1 << 20), c.bytes != untouched) << c.text;
        EXPECT_EQ(bytes, c.bytes) << c.text;
    }
    uint64_t sectors = 0;
    // Bytes are rounded to the nearest sector: 1023 / 512 is nearly 2, and 255 / 512 is just below
    // a half.
    EXPECT_TRUE(StrUtil_CapacityToSectorType(&sectors, "1023B", 1));
    EXPECT_EQ(sectors, 2);
    EXPECT_TRUE(StrUtil_CapacityToSectorType(&sectors, "255B", 1));
    EXPECT_EQ(sectors, 0);
    // This is 2^64 - 2048, the largest double below 2^64, so it survives floating-point parsing
    // exactly; 2048 / 512 gives the 4.
    EXPECT_TRUE(StrUtil_CapacityToSectorType(&sectors, "18446744073709549568", 1));
    EXPECT_EQ(sectors, (1ULL << 55) - 4);
}

TEST(StrUtil, SizesAsText) {
    // The unit is chosen before rounding. 1048575 is still below 1 MB, so it is shown in KB and
    // rounds up to "1024 KB".
    const struct {
        uint64_t bytes;
        const char* text;
    } cases[] = {
        {0, "0 bytes"},         {1, "1 byte"},
        {1023, "1023 bytes"},   {1024, "1 KB"},
        {1536, "1.5 KB"},       {1048575, "1024 KB"},
        {1 << 20, "1 MB"},      {(1ULL << 40) - 1, "1024 GB"},
        {5ULL << 39, "2.5 TB"}, {UINT64_MAX, "16777216 TB"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Take(StrUtil_FormatSizeInBytesUnlocalized(c.bytes)), c.text);
    }
}

TEST(StrUtil, StartsEndsAndPositions) {
    EXPECT_TRUE(StrUtil_StartsWith("nfs://x", "nfs:"));
    EXPECT_TRUE(StrUtil_StartsWith("x", ""));
    EXPECT_FALSE(StrUtil_StartsWith("nf", "nfs:"));
    EXPECT_FALSE(StrUtil_StartsWith("NFS://x", "nfs:"));
    EXPECT_TRUE(StrUtil_CaselessStartsWith("NFS://x", "nfs:"));
    EXPECT_TRUE(StrUtil_EndsWith("disk.vmx", ".vmx"));
    EXPECT_FALSE(StrUtil_EndsWith("vmx", ".vmx"));
    EXPECT_TRUE(StrUtil_CaselessEndsWith("disk.VMX", ".vmx"));
    EXPECT_FALSE(StrUtil_CaselessEndsWith("vmx", ".vmx"));

    const char* const text = "Some Text";
    EXPECT_EQ(StrUtil_CaselessStrstr(text, "tEXt"), text + 5);
    EXPECT_EQ(StrUtil_CaselessStrstr(text, nullptr), text);
    EXPECT_EQ(StrUtil_CaselessStrstr("", "x"), nullptr);
    EXPECT_EQ(StrUtil_CaselessStrstr(nullptr, "x"), nullptr);
    EXPECT_TRUE(StrUtil_IsASCII("~\x7f"));
    EXPECT_FALSE(StrUtil_IsASCII("é"));

    // A line's newline counts towards its length: "abcd" gives 5. The last line here has none, so
    // "abcdef" gives 6.
    EXPECT_EQ(StrUtil_GetLongestLineLength("ab\nabcd\nabc", 11), 5);
    EXPECT_EQ(StrUtil_GetLongestLineLength("ab\nabcd\nabcdef", 14), 6);
    EXPECT_EQ(StrUtil_GetLongestLineLength("", 0), 0);
}

TEST(StrUtil, BuildsNewTexts) {
    // Appending to a null string starts a new one, and each call may replace the pointer.
    char* text = nullptr;
    StrUtil_SafeStrcat(&text, "a");
    StrUtil_SafeStrcatF(&text, "%d%s", 12, "b");
    EXPECT_EQ(Take(text), "a12b");
    EXPECT_EQ(Take(StrUtil_TrimWhitespace(" \t a b\v\r\n")), "a b");
    EXPECT_EQ(Take(StrUtil_TrimWhitespace(" \n")), "");
    // Matches are taken from the left without overlap: "aa" becomes "x" and "aba" remains.
    EXPECT_EQ(Take(StrUtil_ReplaceAll("aaaba", "aa", "x")), "xaba");
    // Replacements aren't searched again, or this would never end.
    EXPECT_EQ(Take(StrUtil_ReplaceAll("a%a", "a", "aa")), "aa%aa");
}

TEST(StrUtil, PrintsToABufferOfAnyLength) {
    const std::string word(1000, 'w');
    DynBuf buffer;
    DynBuf_Init(&buffer);
    EXPECT_TRUE(StrUtil_DynBufPrintf(&buffer, "%d-", 5));
    EXPECT_TRUE(StrUtil_DynBufPrintf(&buffer, "%s%s", word.c_str(), word.c_str()));
    StrUtil_SafeDynBufPrintf(&buffer, "%c", '!');
    // A character that has no bytes in this locale: never a reason to ask for more memory.
    EXPECT_FALSE(StrUtil_DynBufPrintf(&buffer, "new %lc", static_cast<wint_t>(0x20AC)));
    // The buffer's text is bounded by `size`; the failed print has added nothing to it.
    EXPECT_EQ(std::string(buffer.data, buffer.size), "5-" + word + word + "!");
    EXPECT_DEATH(StrUtil_SafeDynBufPrintf(&buffer, "%lc", static_cast<wint_t>(0x20AC)),
                 "VERIFY strUtil.cpp");
    DynBuf_Destroy(&buffer);
}

TEST(StrUtil, ItemsLeaveTheListFromEitherEnd) {
    // Each call cuts an item off and moves or shortens `list`: after "a" it is ",b,c", after "c"
    // it is ",b", and after the empty item "b". Taking the last item sets the pointer to null,
    // which tells an exhausted list from one with an empty item.
    char text[] = "a,,b,c";
    char* list = text;
    EXPECT_STREQ(StrUtil_GetNextItem(&list, ','), "a");
    EXPECT_STREQ(StrUtil_GetLastItem(&list, ','), "c");
    EXPECT_STREQ(StrUtil_GetNextItem(&list, ','), "");
    EXPECT_STREQ(StrUtil_GetLastItem(&list, ','), "b");
    EXPECT_EQ(list, nullptr);
    EXPECT_EQ(StrUtil_GetNextItem(&list, ','), nullptr);
    EXPECT_EQ(StrUtil_GetLastItem(&list, ','), nullptr);
}

TEST(StrUtil, ListsFindAppendAndRemoveWholeItems) {
    EXPECT_TRUE(StrUtil_HasListItem("ab,b", ',', "b"));
    // Only whole items count, so neither "ab" nor "bc" matches "b".
    EXPECT_FALSE(StrUtil_HasListItem("ab,bc", ',', "b"));
    EXPECT_FALSE(StrUtil_HasListItem("ab,B", ',', "b"));
    EXPECT_TRUE(StrUtil_HasListItemCase("ab,B", ',', "b"));
    EXPECT_FALSE(StrUtil_HasListItem(nullptr, ',', "b"));
    EXPECT_EQ(Take(StrUtil_AppendListItem(nullptr, ',', "a")), "a");
    EXPECT_EQ(Take(StrUtil_AppendListItem("a", ',', "b")), "a,b");

    // Removal takes one separator along with the item, from whichever side has one. Of two equal
    // items only one goes.
    const struct {
        const char* list;
        const char* item;
        const char* left;
    } cases[] = {
        {"a,b,c", "a", "b,c"}, {"a,b,c", "b", "a,c"},   {"a,b,c", "c", "a,b"},
        {"a", "a", ""},        {"ab,b,b", "b", "ab,b"}, {"ab,B", "b", "ab,B"},
    };
    for (const auto& c : cases) {
        // A copy, since the removal writes into the text.
        std::string list = c.list;
        StrUtil_RemoveListItem(list.data(), ',', c.item);
        EXPECT_STREQ(list.c_str(), c.left) << c.list << " without " << c.item;
    }
    char list[] = "ab,B";
    StrUtil_RemoveListItemCase(list, ',', "b");
    EXPECT_STREQ(list, "ab");
}

}  // namespace
