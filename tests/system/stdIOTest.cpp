#include "system/stdIO.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "base/owned.h"
#include "support/tempDir.h"

namespace {

using Lines = std::vector<std::string>;

// All lines of a file with this content, and how the reading ended.
Lines ReadLines(const std::string& content, size_t maximum = 0) {
    const TempDir dir;
    WriteFile(dir / "text", content);
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(fopen((dir / "text").c_str(), "r"), fclose);
    Lines lines;
    for (;;) {
        char* line;
        size_t length = 0;
        const StdIOStatus status = StdIO_ReadNextLine(stream.get(), &line, maximum, &length);
        const Owned<char> owned(line);
        if (status != StdIO_Success) {
            lines.push_back(status == StdIO_EOF ? "(end)" : "(" + std::to_string(errno) + ")");
            return lines;
        }
        EXPECT_EQ(line[length], '\0');
        lines.emplace_back(line, length);
    }
}

TEST(StdIO, EveryLineEndCounts) {
    EXPECT_EQ(ReadLines("a\r\nb\rc"), (Lines{"a", "b", "c", "(end)"}));
    EXPECT_EQ(ReadLines("\n\r\r\n\n"), (Lines{"", "", "", "", "(end)"}));
    EXPECT_EQ(ReadLines("c\r"), (Lines{"c", "(end)"}));
    EXPECT_EQ(ReadLines(""), (Lines{"(end)"}));
    EXPECT_EQ(ReadLines(std::string("a\0b\n", 4)), (Lines{std::string("a\0b", 3), "(end)"}));
}

TEST(StdIO, LongLines) {
    for (const size_t length : {127, 128, 129, 5000}) {
        const std::string line(length, 'x');
        EXPECT_EQ(ReadLines(line + "\r\n" + line), (Lines{line, line, "(end)"})) << length;
    }
    const std::string tooLong = "(" + std::to_string(E2BIG) + ")";
    EXPECT_EQ(ReadLines("abcd\nabcde\n", 5), (Lines{"abcd", tooLong}));
    EXPECT_EQ(ReadLines(std::string(8191, 'x') + "\n" + std::string(8192, 'x'), 8192),
              (Lines{std::string(8191, 'x'), tooLong}));
}

TEST(StdIO, AFailedReadIsNoEnd) {
    const std::unique_ptr<FILE, int (*)(FILE*)> folder(fopen("/", "r"), fclose);
    char* line;
    EXPECT_EQ(StdIO_ReadNextLine(folder.get(), &line, 0, nullptr), StdIO_Error);
    EXPECT_EQ(errno, EISDIR);
    EXPECT_EQ(line, nullptr);
}

}  // namespace
