/*
 * Checks that dictionary lines are split into name and value, and written so that they read back
 * the same. One set of lines goes through both the stream reader and the buffer reader, which must
 * agree. The writer's output is read back through the buffer reader or compared as text.
 */
#include "platform/dictLL.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/dynBuf.h"
#include "base/owned.h"

namespace {

// One line as the codec gives it: the raw line, and name and value or "-".
struct Line {
    std::string raw, name, value;

    bool operator==(const Line&) const = default;
};

// Used by gtest when a comparison fails; the brackets make empty parts and trailing blanks
// visible.
std::ostream& operator<<(std::ostream& stream, const Line& line) {
    return stream << "[" << line.raw << "] [" << line.name << "] [" << line.value << "]";
}

// Takes ownership of the three strings, which are freed once the result has been built. Only line
// must not be null.
Line Take(char* line, char* name, char* value) {
    const Owned<char> lineOwner(line), nameOwner(name), valueOwner(value);
    return {line, name == nullptr ? "-" : name, value == nullptr ? "-" : value};
}

// The text is a copy because fmemopen wants a writable buffer, and it outlives the stream. The
// mark must be looked for before the first line is read.
std::vector<Line> ReadStream(std::string text, bool* mark = nullptr) {
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(fmemopen(text.data(), text.size(), "r"),
                                                       fclose);
    const bool found = DictLL_ReadUTF8BOM(stream.get());
    if (mark != nullptr) {
        *mark = found;
    }
    std::vector<Line> lines;
    char *line, *name, *value;
    int result;
    // 2 means a line was read, 1 the end of the input and 0 an error.
    while ((result = DictLL_ReadLine(stream.get(), &line, &name, &value)) == 2) {
        lines.push_back(Take(line, name, value));
    }
    EXPECT_EQ(result, 1);
    return lines;
}

std::vector<Line> ReadBuffer(const std::string& text) {
    std::vector<Line> lines;
    const char* at = text.data();
    char *line, *name, *value;
    // Each call returns where the next line starts, and null ends the loop.
    while (const char* next =
               DictLL_UnmarshalLine(at, text.data() + text.size() - at, &line, &name, &value)) {
        lines.push_back(Take(line, name, value));
        at = next;
    }
    return lines;
}

TEST(DictLL, ReadsLinesOfEveryShape) {
    // Comments and malformed lines still come back raw, without name or value. In path, |22 and
    // |7c are decoded, while |zz and the last bar stay because no hex digits follow. An unquoted #
    // starts a note only after a blank, so a#b is kept whole.
    const std::vector<Line> expected = {
        {"a = \"b\"", "a", "b"},
        {"\t a.b=\"c d\"  # note", "a.b", "c d"},
        {"plain = two words ", "plain", "two words"},
        {"plain = a#b # note", "plain", "a#b"},
        {"path = \"C:\\x %20 |22|7c|zz|\"", "path", "C:\\x %20 \"||zz|"},
        {"empty =", "empty", ""},
        {"# a = \"b\"", "-", "-"},
        {"", "-", "-"},
        {"open = \"x", "-", "-"},
        {"tail = \"x\" y", "-", "-"},
        {"two words = \"x\"", "-", "-"},
        {"= \"x\"", "-", "-"},
        {"cut = \"a|00b\"", "-", "-"},
        {"last = 1", "last", "1"},
    };
    std::string text;
    for (const auto& line : expected) {
        text += line.raw + "\r\n";
    }
    // Drops the last line break, so the final line ends with the input.
    text.resize(text.size() - 2);
    EXPECT_EQ(ReadStream(text), expected);
    EXPECT_EQ(ReadBuffer(text), expected);
}

TEST(DictLL, ByteOrderMarkIsSkippedOnlyWhenWhole) {
    bool mark;
    EXPECT_EQ(ReadStream("\xef\xbb\xbf"
                         "a=1",
                         &mark),
              (std::vector<Line>{{"a=1", "a", "1"}}));
    EXPECT_TRUE(mark);
    // Two of the three bytes are no mark, so they must stay in the input and become part of the
    // name.
    EXPECT_EQ(ReadStream("\xef\xbb"
                         "a=1",
                         &mark),
              (std::vector<Line>{{"\xef\xbb"
                                  "a=1",
                                  "\xef\xbb"
                                  "a",
                                  "1"}}));
    EXPECT_FALSE(mark);
}

TEST(DictLL, EveryValueIsReadBack) {
    std::string all;
    // Starts at 1 because a zero byte would end the C string.
    for (int c = 1; c < 256; ++c) {
        all += static_cast<char>(c);
    }
    for (const std::string& value : {all, std::string(), std::string(" # |22 \\ ")}) {
        DynBuf buffer;
        DynBuf_Init(&buffer);
        ASSERT_TRUE(DictLL_MarshalLine(&buffer, ".name", value.c_str()));
        const auto lines = ReadBuffer(std::string(buffer.data, buffer.size));
        DynBuf_Destroy(&buffer);
        // The value with all bytes contains line breaks, so a single line shows that they were
        // escaped.
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_EQ(lines[0].name, ".name");
        EXPECT_EQ(lines[0].value, value);
    }
}

TEST(DictLL, WritesNothingThatWouldReadDifferently) {
    DynBuf buffer;
    DynBuf_Init(&buffer);
    // Each of these would be read back as another name or as no entry.
    for (const char* name : {"", "a b", "a=b", "#a", "a\"", "a\nb"}) {
        EXPECT_FALSE(DictLL_MarshalLine(&buffer, name, "x")) << name;
    }
    // Without a name the text is written as it stands, so a line break in it would make two lines.
    EXPECT_FALSE(DictLL_MarshalLine(&buffer, nullptr, "# a\nb = c"));
    EXPECT_TRUE(DictLL_MarshalLine(&buffer, nullptr, "# a"));
    EXPECT_TRUE(DictLL_MarshalLine(&buffer, "path", "C:\\disk|1 \"x\""));
    // The refused calls must have left nothing behind. The bar becomes |7C and the quotes |22,
    // while the backslash stays. Detaching passes the memory to Owned.
    EXPECT_STREQ(Owned<char>(DynBuf_DetachString(&buffer)).get(),
                 "# a\npath = \"C:\\disk|7C1 |22x|22\"\n");
}

TEST(DictLL, BinaryFileIsAReadError) {
    char text[] = "a = 1\0\0\0\n";
    // Leaves out the literal's own closing NUL, so only the three inside the line are read.
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(fmemopen(text, sizeof text - 1, "r"),
                                                       fclose);
    char *line, *name, *value;
    EXPECT_EQ(DictLL_ReadLine(stream.get(), &line, &name, &value), 0);
    EXPECT_EQ(errno, EILSEQ);
    // A failed read hands out no line, so there is nothing to free.
    EXPECT_EQ(line, nullptr);
}

}  // namespace
