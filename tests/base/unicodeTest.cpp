/*
 * Checks encoding names, conversion between encodings, and string operations that count in code
 * points rather than bytes. Strings are UTF-8 inside, and other encodings appear only at the
 * conversion calls. New strings belong to the caller and are held by `Text`, except those from
 * Unicode_GetStatic, which stay with the library. Tests that convert call Unicode_Init first.
 * Invalid input shows up as a null result, a false return or the end of the process, depending on
 * the function.
 */
#include "base/unicode.h"

#include <gtest/gtest.h>

#include <string>

#include "base/owned.h"
#include "support/logCapture.h"

namespace {

using namespace std::string_literals;

using Text = Owned<char>;

// Lets the tests name encodings by number, including numbers outside the valid range.
constexpr StringEncoding Encoding(int number) {
    return static_cast<StringEncoding>(number);
}

TEST(UnicodeEncoding, NamesToNumbers) {
    const LogCapture log;
    const struct {
        const char* name;
        int number;
    } cases[] = {
        {"utf8", 0},
        {"latin1", 8},
        {"ascii", 7},
        {"windows-1252", 35},
        {"Windows-28591", 8},
        {"windows-708", 13},
        {"ISO-2022-JP", 29},  // two encodings have this
                              // name, and the next but
                              // for case
        {"iso-8859-8-i", 107},
        {"EUC-JP", -2},
    };
    // Asking twice must give the same answers, and neither round may log anything.
    for (int round = 0; round < 2; ++round) {
        for (const auto& c : cases) {
            EXPECT_EQ(Unicode_EncodingNameToEnum(c.name), c.number) << c.name;
        }
    }
    EXPECT_EQ(log.text(), "");
    // These probe how the number after "windows-" is parsed: trailing letters, no digits, and a
    // value that would turn into -1 if narrowed to int. The five lookups account for the five log
    // entries below.
    for (const char* unknown : {"windows-12x", "windows-4294967295", "windows-", "-", ""}) {
        EXPECT_EQ(Unicode_EncodingNameToEnum(unknown), STRING_ENCODING_UNKNOWN) << unknown;
    }
    EXPECT_EQ(log.entries().size(), 5);
    Unicode_Shutdown();
    // Lookup works again after the shutdown.
    EXPECT_EQ(Unicode_EncodingNameToEnum("UTF-8"), STRING_ENCODING_UTF8);
}

TEST(UnicodeEncoding, NumbersToNames) {
    Log_SetMaximumLevel(logInfo);
    EXPECT_STREQ(Unicode_EncodingEnumToName(STRING_ENCODING_DEFAULT), "UTF-8");
    EXPECT_STREQ(Unicode_EncodingEnumToName(Encoding(7)), "ASCII");
    EXPECT_STREQ(Unicode_EncodingEnumToName(Encoding(323)), "ibm-874");
    EXPECT_FALSE(Unicode_IsEncodingValid(Encoding(324)));
    // The default has a name of its own but isn't itself a number in the table.
    EXPECT_FALSE(Unicode_IsEncodingValid(STRING_ENCODING_DEFAULT));
    EXPECT_DEATH(Unicode_EncodingEnumToName(Encoding(324)), "Unknown encoding 324");

    // Every encoding that can be had by name is found again, and ICU can convert it.
    Unicode_Init();
    int supported = 0;
    for (int number = 0; Unicode_IsEncodingValid(Encoding(number)); ++number) {
        const char* const name = Unicode_EncodingEnumToName(Encoding(number));
        // Where encodings share a name, the name leads to just one of them, so the others aren't
        // counted.
        if (Unicode_EncodingNameToEnum(name) == number) {
            ++supported;
            EXPECT_NE(Text(Unicode_AllocWithLength("a", 1, Encoding(number))), nullptr) << name;
        }
    }
    EXPECT_EQ(supported, 76);
}

TEST(Unicode, OtherEncodingsThereAndBack) {
    Unicode_Init();
    const char* const text = "a\u20ac";
    // The `s` suffix keeps the zero bytes, at which a plain literal would end. U+20AC is AC 20 in
    // little-endian UTF-16 and the single byte 0x80 in windows-1252.
    const struct {
        StringEncoding encoding;
        std::string bytes;
    } cases[] = {
        {STRING_ENCODING_DEFAULT, "a\u20ac"},
        {STRING_ENCODING_UTF16_LE, "a\0\xAC\x20"s},
        {STRING_ENCODING_UTF32_BE, "\0\0\0a\0\0\x20\xAC"s},
        {STRING_ENCODING_WINDOWS_1252, "a\x80"},
    };
    for (const auto& c : cases) {
        const Text bytes(Unicode_GetAllocBytes(text, c.encoding));
        ASSERT_NE(bytes, nullptr);
        // The length leaves out the terminator, which BytesRequired below has to make room for. A
        // length of -1 means that the text runs up to its terminator.
        EXPECT_EQ(Unicode_LengthInBytes(bytes.get(), c.encoding), c.bytes.size());
        EXPECT_EQ(std::string(bytes.get(), c.bytes.size()), c.bytes);
        EXPECT_TRUE(Unicode_IsBufferValid(bytes.get(), -1, c.encoding));
        EXPECT_STREQ(Text(Unicode_AllocWithLength(bytes.get(), -1, c.encoding)).get(), text);
        EXPECT_GT(Unicode_BytesRequired(text, c.encoding), c.bytes.size());
    }
    EXPECT_FALSE(Unicode_CanGetBytesWithEncoding(text, STRING_ENCODING_US_ASCII));
    EXPECT_FALSE(Unicode_CanGetBytesWithEncoding(text, STRING_ENCODING_ISO_8859_1));
    EXPECT_FALSE(Unicode_IsBufferValid(text, -1, STRING_ENCODING_US_ASCII));
    // A byte that can't be part of UTF-8 becomes the replacement character instead of failing the
    // conversion.
    EXPECT_STREQ(Text(Unicode_AllocWithLength("a\xFF", -1, STRING_ENCODING_DEFAULT)).get(),
                 "a\uFFFD");
    // The last character takes an odd number of bytes.
    EXPECT_EQ(Unicode_BytesRequired("\u20ac", STRING_ENCODING_US_ASCII), 12);
}

TEST(Unicode, Lists) {
    const char* const texts[] = {"a", "\u00e9", nullptr};
    // With -1 the list ends at its null entry, which the copy gets too. The list and every string
    // in it are separate allocations.
    char** const copies = Unicode_AllocList(texts, -1, STRING_ENCODING_UTF8);
    EXPECT_STREQ(copies[1], "\u00e9");
    EXPECT_EQ(copies[2], nullptr);
    free(copies[0]);
    free(copies[1]);
    free(copies);
    // One string that can't be converted fails the whole list, although "a" alone would work.
    EXPECT_EQ(Unicode_GetAllocList(texts, 2, STRING_ENCODING_US_ASCII), nullptr);
}

TEST(Unicode, CopyBytesCutsBetweenCharacters) {
    // `size` includes the terminator, which takes 2 bytes in UTF-16. The second case has 3 bytes
    // for text, too few for "a" and all of U+20AC, so only "a" is kept. In the fourth, a surrogate
    // pair isn't split either. A character that the encoding lacks leaves nothing at all, however
    // large the buffer.
    const struct {
        const char* text;
        StringEncoding encoding;
        size_t size;
        bool isWhole;
        std::string bytes;
    } cases[] = {
        {"a\u20ac", STRING_ENCODING_UTF8, 5, true, "a\u20ac"},
        {"a\u20ac", STRING_ENCODING_UTF8, 4, false, "a"},
        {"a\U0001f600", STRING_ENCODING_UTF16_LE, 8, true, "a\0\x3D\xD8\x00\xDE"s},
        {"a\U0001f600", STRING_ENCODING_UTF16_LE, 7, false, "a\0"s},
        {"a", STRING_ENCODING_UTF16_LE, 3, false, ""},
        {"", STRING_ENCODING_UTF16_LE, 2, true, ""},
        {"abc", STRING_ENCODING_US_ASCII, 3, false, "ab"},
        {"a\u00e9", STRING_ENCODING_US_ASCII, 9, false, ""},
        {"a\u00e9", STRING_ENCODING_ISO_8859_1, 3, true, "a\xE9"},
    };
    Unicode_Init();
    for (const auto& c : cases) {
        // Guard bytes on both sides show what is written beyond the buffer.
        std::string memory(c.size + 4, '#');
        size_t length;
        EXPECT_EQ(Unicode_CopyBytes(&memory[2], c.text, c.size, &length, c.encoding), c.isWhole);
        const std::string terminator(c.encoding == STRING_ENCODING_UTF16_LE ? 2 : 1, '\0');
        EXPECT_EQ(memory.substr(0, 2 + c.bytes.size() + terminator.size()),
                  "##" + c.bytes + terminator)
            << c.text;
        // The last two guard bytes begin right after the buffer.
        EXPECT_EQ(memory.substr(2 + c.size), "##");
        EXPECT_EQ(length, c.bytes.size());
    }
}

TEST(Unicode, StaticStringsAreMadeOnce) {
    const char* const literal = "\\u00e9\\U0001F600\\ud83d\\ude00\\\\\\q\\";
    const char* const string = Unicode_GetStatic(literal, true);
    EXPECT_STREQ(string, "\u00e9\U0001f600\U0001f600\\q");
    // The same pointer comes back, so callers must not free it. The unescaped form of the same
    // literal is kept apart.
    EXPECT_EQ(Unicode_GetStatic(literal, true), string);
    EXPECT_STREQ(Unicode_GetStatic(literal, false), literal);
    EXPECT_DEATH(Unicode_GetStatic("\\u00g9", true), "NOT_IMPLEMENTED");
    // One past 10FFFF, the last code point.
    EXPECT_DEATH(Unicode_GetStatic("\\U00110000", true), "VERIFY");
}

TEST(Unicode, Substrings) {
    const char* const text = "\u00e9b\u20acd";
    // Start and length count code points. A length of -1 reaches to the end, and a start of -1 or
    // past the end gives an empty string.
    const struct {
        ssize_t start;
        ssize_t length;
        const char* expected;
    } cases[] = {
        {2, 10, "\u20acd"}, {0, 2, "\u00e9b"}, {1, -1, "b\u20acd"}, {-1, -1, ""}, {9, 1, ""}};
    for (const auto& c : cases) {
        EXPECT_STREQ(Text(Unicode_Substr(text, c.start, c.length)).get(), c.expected);
    }
    EXPECT_DEATH(Unicode_Substr("\xFF", 0, 1), "Unicode_Substr: invalid UTF8 string @ ");
}

TEST(Unicode, FindsRangesByCodePoint) {
    const char* const text = "\u00e9ab\u00e9ab";
    EXPECT_EQ(Unicode_FindSubstrInRange(text, 0, -1, "ab", 0, -1), 1);
    EXPECT_EQ(Unicode_FindSubstrInRange(text, 2, -1, "ab", 0, -1), 4);
    // The range covers code points 2 to 4, so the "ab" at 4 sticks out by one and isn't found.
    EXPECT_EQ(Unicode_FindSubstrInRange(text, 2, 3, "ab", 0, -1), -1);
    // Only "a" is searched for, the one code point at index 1 of "xab". Results count from the
    // start of the text, not of the range.
    EXPECT_EQ(Unicode_FindSubstrInRange(text, 2, 3, "xab", 1, 1), 4);
    EXPECT_EQ(Unicode_FindSubstrInRange(text, 2, -1, "", 0, 0), 2);
    EXPECT_EQ(Unicode_FindLastSubstrInRange(text, 0, -1, "ab", 0, -1), 4);
    EXPECT_EQ(Unicode_FindLastSubstrInRange(text, 0, 5, "ab", 0, -1), 1);
}

TEST(Unicode, ReplacesRanges) {
    // The text put in is "XY", two code points from index 1 of "wXYz". A start of -1 appends, and
    // a length of -1 replaces all the rest.
    const struct {
        ssize_t start;
        ssize_t length;
        const char* expected;
    } cases[] = {
        {-1, 0, "a\u00e9cdXY"}, {1, 2, "aXYd"}, {2, -1, "a\u00e9XY"}, {0, 0, "XYa\u00e9cd"}};
    for (const auto& c : cases) {
        EXPECT_STREQ(Text(Unicode_ReplaceRange("a\u00e9cd", c.start, c.length, "wXYz", 1, 2)).get(),
                     c.expected);
    }
}

TEST(Unicode, ComparesByCodePoint) {
    // "A" is 0x41 and sorts before "_" at 0x5F, but its folded form "a" is 0x61 and sorts after
    // it. U+FFFD comes before U+10000, which a comparison of UTF-16 units would reverse because
    // surrogates are smaller than FFFD.
    const struct {
        const char* a;
        const char* b;
        int order;
        int orderIgnoringCase;
    } cases[] = {
        {"a", "a", 0, 0},      {"ab", "a", 1, 1},           {"A", "a", -1, 0},
        {"A", "_", -1, 1},  // by the folded letters, or sorting would go in circles
        {"\u0130", "i", 1, 1}, {"\u03a3", "\u03c2", -1, 0}, {"\uFFFD", "\U00010000", -1, -1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Unicode_CompareRange(c.a, 0, -1, c.b, 0, -1, false), c.order) << c.a << c.b;
        // Swapping the sides must exactly negate the result.
        EXPECT_EQ(Unicode_CompareRange(c.b, 0, -1, c.a, 0, -1, false), -c.order) << c.a << c.b;
        EXPECT_EQ(Unicode_CompareRange(c.a, 0, -1, c.b, 0, -1, true), c.orderIgnoringCase)
            << c.a << c.b;
    }
    EXPECT_EQ(Unicode_CompareRange("disk.SO", 4, 3, ".so", 0, -1, true), 0);
}

TEST(Unicode, FoldsCase) {
    EXPECT_STREQ(Text(Unicode_FoldCase("A\u00c9\u0100\u0101\u0130\u0391\u0370\U00010400")).get(),
                 "a\u00e9\u0101\u0101\u0130\u03b1\u0370\U00010400");
    int foldings = 0;
    // An int, as a 16-bit counter could never exceed 0xFFFF and end the loop.
    for (int unit = 0; unit <= 0xFFFF; ++unit) {
        const uint16_t folded = UnicodeSimpleCaseFold(static_cast<uint16_t>(unit));
        foldings += folded != unit;
        // Folding twice must change nothing more, or equal strings could compare as different.
        EXPECT_EQ(UnicodeSimpleCaseFold(folded), folded) << unit;
    }
    // Pins the number of units that change, so a lost or added table entry is noticed.
    EXPECT_EQ(foldings, 894);
}

TEST(Unicode, TrimsWhiteSpace) {
    // The no-break space, the ideographic space and U+180E count as white space here, but the zero
    // width space U+200B doesn't and so stops the trimming.
    const char* const text = "\u3000\u00a0a \u200b\u180e\n";
    EXPECT_STREQ(Text(Unicode_Trim(text)).get(), "a \u200b");
    EXPECT_STREQ(Text(Unicode_TrimLeft(text)).get(), "a \u200b\u180e\n");
    EXPECT_STREQ(Text(Unicode_TrimRight(text)).get(), "\u3000\u00a0a \u200b");
    for (const auto trim : {Unicode_Trim, Unicode_TrimLeft, Unicode_TrimRight}) {
        EXPECT_STREQ(Text(trim(" \t")).get(), "");
    }
}

TEST(Unicode, BuildsStrings) {
    // Null ends the argument list, while an empty string is just another part. The "%s" is plain
    // text to Join.
    EXPECT_STREQ(Text(Unicode_Join("a", "", "b%s", nullptr)).get(), "ab%s");
    EXPECT_STREQ(Text(Unicode_Format("%s-%d", "a", 1)).get(), "a-1");
    // The backslash is escaped too, so that it can't be confused with the start of an escape. 0xC3
    // alone is an incomplete UTF-8 sequence and is written as a byte.
    EXPECT_STREQ(Text(Unicode_EscapeBuffer("A\n\\\xC3", -1, STRING_ENCODING_UTF8)).get(),
                 "A\\x0A\\x5C\\xC3");
    const uint16_t units[] = {'a', 0x100, 0, 'b'};
    // The zero unit ends the string, so 'b' isn't counted.
    EXPECT_EQ(Unicode_UTF16Strlen(Owned<uint16_t>(Unicode_UTF16Strdup(units)).get()), 2);
}

}  // namespace
