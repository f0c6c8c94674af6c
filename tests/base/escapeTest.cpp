/*
 * Tests the functions that add and remove escapes: hexadecimal ones, shell and regular expression
 * quoting, literal escape bytes and C string escapes. Most cases compare a whole result text, and
 * Undo carries the length along because a decoded text may contain NUL bytes.
 */
#include "base/escape.h"

#include <gtest/gtest.h>

#include <string>

#include "base/owned.h"

namespace {

using namespace std::string_literals;

std::string Undo(const std::string& text) {
    size_t length;
    const Owned<char> undone(Escape_Undo('%', text.data(), text.size(), &length));
    return {undone.get(), length};
}

TEST(Escape, HexadecimalThereAndBack) {
    int32_t table[256] = {};
    // A nonzero entry marks a byte to escape. The escape byte itself has to be marked, or a
    // literal "%" followed by two hexadecimal digits would not survive the way back.
    table[' '] = table['%'] = table[0xFF] = table[0] = 1;
    const std::string text = "a b%c\xFF\0"s;
    const Owned<char> escaped(Escape_Do('%', table, text.data(), text.size(), nullptr));
    EXPECT_STREQ(escaped.get(), "a%20b%25c%FF%00");
    EXPECT_EQ(Undo(escaped.get()), text);
}

TEST(Escape, WhatIsNoEscapeStays) {
    // The byte that breaks off an escape counts as plain text, even if it is another "%". So
    // "%4%41" stays whole, while in "%4g%41" the "g" ends the first attempt and "%41" still
    // becomes "A".
    const struct {
        const char* text;
        const char* undone;
    } cases[] = {{"%4", "%4"},       {"%", "%"},       {"%%41", "%%41"},   {"%4%41", "%4%41"},
                 {"%4g%41", "%4gA"}, {"%x%41", "%xA"}, {"x%4a%4B", "xJK"}, {"", ""}};
    for (const auto& c : cases) {
        EXPECT_EQ(Undo(c.text), c.undone) << c.text;
    }
}

TEST(Escape, UndoIntoABufferNeedsRoomForTheNul) {
    char buffer[4] = "old";
    // The result "abA" takes 3 bytes and a NUL, so a size of 3 is refused before the buffer is
    // touched.
    EXPECT_FALSE(Escape_UndoFixed('%', "ab%41", 5, buffer, 3));
    EXPECT_STREQ(buffer, "old");
    EXPECT_TRUE(Escape_UndoFixed('%', "ab%41", 5, buffer, 4));
    EXPECT_STREQ(buffer, "abA");
}

TEST(Escape, Quoting) {
    // A single quote cannot be escaped inside single quotes, so the quoting closes, adds the quote
    // within double quotes and opens again.
    EXPECT_STREQ(Owned<char>(Escape_Sh("it's", 4, nullptr)).get(), "'it'\"'\"'s'");
    EXPECT_STREQ(Owned<char>(Escape_BRE("a.b*c", 5, nullptr)).get(), "a\\.b\\*c");
    EXPECT_STREQ(Owned<char>(Escape_Comma("a,b\\c")).get(), "a\\,b\\\\c");
    // Only a "\r" directly before "\n" goes away; the others stay.
    EXPECT_STREQ(Owned<char>(Escape_AnsiToUnix("\r\r\na\rb\r\n", 8, nullptr)).get(), "\r\na\rb\n");
}

TEST(Escape, LiteralBytes) {
    const char* text = "a|,b,c";
    EXPECT_EQ(Escape_Strchr('|', text, ','), text + 4);
    // The escape byte at the very end has nothing to protect and is dropped.
    EXPECT_STREQ(Owned<char>(Escape_Unescape('|', "a|,b||c|")).get(), "a,b|c");
    // The search ends with the text, although an escape byte comes last.
    const std::string last = "a|"s + '\0' + ",";
    EXPECT_EQ(Escape_Strchr('|', last.c_str(), ','), nullptr);
}

TEST(Escape, CString) {
    const struct {
        const char* text;
        std::string plain;
    } cases[] = {{"\\101\\n\\\\\\t", "A\n\\\\t"}, {"\\1018", "A8"}, {"\\0", "\0"s}, {"a\\", "a\\"}};
    for (const auto& c : cases) {
        std::string text = c.text;
        // The text is decoded in place and may shrink or hold a NUL, so only the returned length
        // tells where it ends. "\0" becomes one NUL byte, and "\t" does not become a tab.
        text.resize(Escape_UnescapeCString(text.data()));
        EXPECT_EQ(text, c.plain) << c.text;
    }
}

}  // namespace
