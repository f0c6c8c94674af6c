/*
 * Runs conversions between encodings through CodeSet, which can use ICU, and through CodeSetOld,
 * which does without, and expects equal results. Further tests cover appending to a DynBuf,
 * terminators, UTF-8 validity, offsets in code points and JSON escapes. Whether ICU is in use is
 * state of the whole process, which CodeSet_Init and CodeSet_DontUseIcu change. The tests expect
 * different starting states, so each needs a process of its own.
 */
#include "base/codeSet.h"

#include <gtest/gtest.h>

#include <string>

#include "base/codeSetOld.h"
#include "base/dynBuf.h"
#include "base/owned.h"
#include "support/tempDir.h"

namespace {

using namespace std::string_literals;

// What is left of a conversion: its text, or "failed".
std::string Result(bool converted, char* out, size_t size) {
    // The block is owned even after a failure, so a failing function must still leave a pointer in
    // out that can be freed.
    const Owned<char> owner(out);
    return converted ? std::string(out, size) : "failed";
}

// Both families share one signature, so the same cases can be run through either.
std::string Convert(decltype(CodeSet_GenericToGeneric)* function, const std::string& from,
                    const std::string& text, const std::string& to, uint32_t mode) {
    char* out;
    size_t size;
    const bool converted =
        function(from.c_str(), text.data(), text.size(), to.c_str(), mode, &out, &size);
    return Result(converted, out, size);
}

// The texts are std::string because UTF-16 contains zero bytes, which would end a plain C string.
struct ConversionCase {
    const char* from;
    std::string text;
    const char* to;
    uint32_t mode;
    std::string expected;
};

// With CODESET_STOP one bad spot fails the whole conversion. That includes half a UTF-16 unit, a
// lone surrogate in either encoding and a byte outside ASCII. When substituting, a lone UTF-16
// surrogate gives one U+FFFD, but a surrogate written in UTF-8 gives one for each of its three
// bytes.
const ConversionCase bothWays[] = {
    {"UTF-8", "\u20ac\U0001f600"s, "UTF-16LE", CODESET_STOP, "\xAC\x20\x3D\xD8\x00\xDE"s},
    {"UTF-16LE", "\xAC\x20\x3D\xD8\x00\xDE"s, "UTF-8", CODESET_STOP, "\u20ac\U0001f600"},
    {"UTF-16BE", "\x20\xAC\xD8\x3D\xDE\x00"s, "UTF-8", CODESET_STOP, "\u20ac\U0001f600"},
    {"UTF-16LE", "a\0\0"s, "UTF-8", CODESET_STOP, "failed"},
    {"UTF-16LE", "\x00\xDC"s, "UTF-8", CODESET_STOP, "failed"},
    {"UTF-16LE", "\x00\xD8"s, "UTF-8", CODESET_STOP, "failed"},
    {"UTF-16LE", "\x00\xD8x\0"s, "UTF-8", CODESET_SUBSTITUTE, "\uFFFDx"},
    {"UTF-8", "\xED\xA0\x80", "UTF-16LE", CODESET_STOP, "failed"},
    {"ISO-8859-1", "\xE9", "UTF-8", CODESET_STOP, "\u00e9"},
    {"US-ASCII", "a\xE9z", "UTF-8", CODESET_STOP, "failed"},
    {"US-ASCII", "a\xE9z", "UTF-8", CODESET_SUBSTITUTE, "a\uFFFDz"},
    {"US-ASCII", "a\xE9z", "UTF-8", CODESET_SKIP, "az"},
    // A name on disk need not be UTF-8, and must not stop the process that reads it.
    {"UTF-8", "a\xFFz", "UTF-8", CODESET_STOP, "failed"},
    {"UTF-8", "a\xFFz", "UTF-8", CODESET_SUBSTITUTE, "a\uFFFDz"},
    {"UTF-8", "a\xED\xA0\x80z", "UTF-8", CODESET_SUBSTITUTE, "a\uFFFD\uFFFD\uFFFDz"},
    {"UTF-8", "a\xF4\x90\x80\x80z", "UTF-8", CODESET_SKIP, "az"},
};

TEST(CodeSet, ConvertsAlikeWithIcuAndWithout) {
    CodeSet_Init(nullptr);
    // ISO-8859-5 is known only through ICU, so this makes sure that the loop compares two
    // different converters.
    ASSERT_TRUE(CodeSet_IsEncodingSupported("ISO-8859-5"));
    for (const auto& c : bothWays) {
        EXPECT_EQ(Convert(CodeSet_GenericToGeneric, c.from, c.text, c.to, c.mode), c.expected)
            << c.from << " " << c.text;
        EXPECT_EQ(Convert(CodeSetOld_GenericToGeneric, c.from, c.text, c.to, c.mode), c.expected)
            << c.from << " " << c.text;
    }
}

TEST(CodeSet, IcuServesOnceSetUpUnlessUnwanted) {
    const auto toCyrillic = [] {
        return Convert(CodeSet_GenericToGeneric, "UTF-8", "\u0416", "ISO-8859-5", CODESET_STOP);
    };
    // This holds only while nothing in the process has called CodeSet_Init.
    EXPECT_EQ(toCyrillic(), "failed");
    // A file that isn't ICU's data must not take the place of the data that ICU brings along.
    const TempDir directory;
    WriteFile(directory / "icudt72l.dat", "not data");
    EXPECT_TRUE(CodeSet_Init(directory.path().c_str()));
    EXPECT_EQ(toCyrillic(), "\xB6");
    EXPECT_TRUE(CodeSet_Validate("\xB6", 1, "ISO-8859-5"));
    // In Shift_JIS 0x81 opens a pair of bytes, so alone it is incomplete.
    EXPECT_FALSE(CodeSet_Validate("\x81", 1, "Shift_JIS"));
    // An unknown mode ends the process instead of returning a failure.
    EXPECT_DEATH(Convert(CodeSet_GenericToGeneric, "UTF-8", "a", "UTF-16LE", 3), "NOT_IMPLEMENTED");

    // The refusal lasts: the CodeSet_Init that follows doesn't bring ICU back.
    CodeSet_DontUseIcu();
    CodeSet_Init(nullptr);
    EXPECT_EQ(toCyrillic(), "failed");
    EXPECT_TRUE(CodeSet_Validate("a\0", 2, "UTF-16LE"));
    EXPECT_FALSE(CodeSet_Validate("a", 1, "UTF-16LE"));
    EXPECT_EQ(Convert(CodeSet_GenericToGeneric, "no such set", "a", "nor this", 0), "failed");
}

TEST(CodeSet, AppendsToWhatABufferHolds) {
    CodeSet_Init(nullptr);
    // Long enough to need more room in the middle of a conversion.
    const std::string text(5000, '\xB6');
    std::string expected = "kept";
    for (size_t i = 0; i < text.size(); ++i) {
        expected += "\u0416";
    }
    DynBuf out;
    DynBuf_Init(&out);
    DynBuf_Append(&out, "kept", 4);
    // The conversion fails only at its third byte, yet the buffer must stay as it was. The
    // comparison at the end would show any remains of this call or the next.
    EXPECT_FALSE(CodeSet_GenericToGenericDb("UTF-8", "ab\xFF", 3, "UTF-16BE", CODESET_STOP, &out));
    EXPECT_FALSE(CodeSet_Utf16leToUtf8Db("a\0b", 3, &out));
    EXPECT_TRUE(CodeSet_GenericToGenericDb("ISO-8859-5", text.data(), text.size(), "UTF-8",
                                           CODESET_STOP, &out));
    EXPECT_EQ(std::string(out.data, out.size), expected);
    DynBuf_Destroy(&out);
}

TEST(CodeSet, NewBuffersEndWithATerminatorForAnyEncoding) {
    char* out;
    size_t size;
    ASSERT_TRUE(CodeSet_Utf8ToUtf16le("\u20ac", 3, &out, &size));
    // Four zero bytes follow the text and aren't counted in size, enough to end a string even in
    // UTF-32. An empty input also gets a block with them.
    EXPECT_EQ(std::string(out, size + 4), "\xAC\x20\0\0\0\0"s);
    free(out);
    ASSERT_TRUE(CodeSet_Utf16leToUtf8(nullptr, 0, &out, &size));
    EXPECT_EQ(std::string(out, size + 4), "\0\0\0\0"s);
    free(out);
}

TEST(CodeSet, WritesAscii) {
    char* out;
    size_t size;
    const std::string text = "a\u00e9\xFFz";
    // The two bytes of é give one substitute, as does the stray 0xFF.
    for (const auto& [mode, expected] : {std::pair{CODESET_STOP, "failed"},
                                         {CODESET_SUBSTITUTE, "a\x1A\x1Az"},
                                         {CODESET_SKIP, "az"}}) {
        const bool converted = CodeSetOld_Utf8ToAscii(text.data(), text.size(), mode, &out, &size);
        EXPECT_EQ(Result(converted, out, size), expected);
    }
}

TEST(CodeSet, TellsWellFormedUtf8) {
    const struct {
        const char* text;
        bool isValid;
        // CodeSet_GetUtf8 is less strict than the validity checks: it gives a length for
        // surrogates and for values above U+10FFFF. For overlong, cut or stray bytes it returns 0.
        int length;  // as CodeSet_GetUtf8 sees it
    } cases[] = {
        {"a", true, 1},
        {"\xC2\x80", true, 2},
        {"\xC0\x80", false, 0},
        {"\xC3", false, 0},
        {"\xE0\x9F\xBF", false, 0},
        {"\xE0\xA0\x80", true, 3},
        {"\xED\x9F\xBF", true, 3},
        {"\xED\xA0\x80", false, 3},
        {"\xEF\xBF\xBF", true, 3},
        {"\xF0\x8F\xBF\xBF", false, 0},
        {"\xF0\x90\x80\x80", true, 4},
        {"\xF3\xBF\xBF", false, 0},
        {"\xF4\x8F\xBF\xBF", true, 4},
        {"\xF4\x90\x80\x80", false, 4},
        {"\xF5\x80\x80\x80", false, 0},
        {"\x80", false, 0},
    };
    for (const auto& c : cases) {
        const std::string text = c.text;
        EXPECT_EQ(CodeSet_GetUtf8(text.data(), text.data() + text.size(), nullptr), c.length);
        // Wherever it stands in a longer text.
        for (size_t before = 0; before < 70; ++before) {
            const std::string longer = std::string(before, 'x') + text + std::string(40, 'y');
            ASSERT_EQ(CodeSet_IsStringValidUTF8(longer.c_str()), c.isValid) << before << longer;
            // The length ends right behind the text, so a sequence cut short there must not be
            // completed from what follows.
            ASSERT_EQ(CodeSet_IsValidUTF8(longer.data(), before + text.size()), c.isValid);
        }
    }
    // A zero byte is valid in counted UTF-8, but not where the bytes are to be a string.
    EXPECT_TRUE(CodeSet_IsValidUTF8("a\0b", 3));
    EXPECT_FALSE(CodeSet_IsValidUTF8String("a\0b", 3));
}

TEST(CodeSet, CountsCodePoints) {
    EXPECT_EQ(CodeSet_LengthInCodePoints("a\u00e9\U0001f600"), 3);
    EXPECT_EQ(CodeSet_LengthInCodePoints("a\xC3"), -1);
    const struct {
        int64_t codePoints;
        int64_t bytes;
    } cases[] = {{0, 0}, {1, 2}, {2, 4}, {3, -1}, {-1, -1}};
    // The offset just behind the last character is allowed, so 2 gives 4 bytes. Beyond it, and for
    // negative offsets, the result is -1.
    for (const auto& c : cases) {
        EXPECT_EQ(CodeSet_CodePointOffsetToByteOffset("\u00e9\u00e9", c.codePoints), c.bytes);
    }
}

TEST(CodeSet, CodePointsThereAndBack) {
    uint32_t* codePoints;
    char* text;
    ASSERT_TRUE(CodeSet_UTF8ToUTF32("a\u20ac\U0001f600", &codePoints));
    // Four elements are compared, so that the terminating zero is checked too.
    EXPECT_EQ(std::u32string(codePoints, codePoints + 4), U"a\u20ac\U0001f600\0"s);
    ASSERT_TRUE(CodeSet_UTF32ToUTF8(codePoints, &text));
    EXPECT_STREQ(text, "a\u20ac\U0001f600");
    free(text);
    free(codePoints);
    EXPECT_FALSE(CodeSet_UTF8ToUTF32("a\xFF", &codePoints));
    const uint32_t tooLarge[] = {'a', 0x110000, 0};
    EXPECT_FALSE(CodeSet_UTF32ToUTF8(tooLarge, &text));
    EXPECT_EQ(text, nullptr);
}

TEST(CodeSet, JsonEscapes) {
    const std::string plain = "\"\\/\b\f\n\r\t\x01\x7F\u00e9\U0001f600";
    const Owned<char> escaped(CodeSet_JsonEscape(plain.c_str()));
    EXPECT_STREQ(escaped.get(), "\\\"\\\\/\\b\\f\\n\\r\\t\\u0001\x7F\u00e9\U0001f600");
    EXPECT_EQ(Owned<char>(CodeSet_JsonUnescape(escaped.get())).get(), plain);
    EXPECT_EQ(CodeSet_JsonEscape("\xFF"), nullptr);

    // The surrogates D83D and DE00 join to U+1F600. Hexadecimal digits may be in either case, and
    // an escaped slash is accepted.
    EXPECT_STREQ(Owned<char>(CodeSet_JsonUnescape("\\ud83D\\ude00\\/\\u00E9")).get(),
                 "\U0001f600/\u00e9");
    for (const char* bad : {"\\u0000", "\\ud83d", "\\ud83dx", "\\ud83d\\u0041", "\\ude00", "\\u12",
                            "\\u12g4", "\\x", "\\", "\xFF"}) {
        EXPECT_EQ(CodeSet_JsonUnescape(bad), nullptr) << bad;
    }
}

}  // namespace
