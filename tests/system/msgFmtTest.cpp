#include "system/msgFmt.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "system/err.h"

namespace {

// Arguments collected by one format and shown by another, as a translation does.
struct Collected {
    MsgFmt_Arg* args = nullptr;
    int count = 0;
    Owned<char> error;

    explicit Collected(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        char* text = nullptr;
        if (!MsgFmt_GetArgs(format, arguments, &args, &count, &text)) {
            args = nullptr;
        }
        error.reset(text);
        va_end(arguments);
    }
    ~Collected() {
        MsgFmt_FreeArgs(args, count);
    }

    std::string Show(const char* format) const {
        Owned<char> text(MsgFmt_Asprintf(nullptr, format, args, count));
        return text == nullptr ? "<failed>" : text.get();
    }
};

TEST(MsgFmt, ArgumentsAreShownInAnotherOrder) {
    const Collected collected("%d of %s, %5.2f at %p", 5, "x", 2.5, reinterpret_cast<void*>(0xAB));
    EXPECT_EQ(collected.Show("%2$s: %1$d (%3$5.2f, %4$p)"), "x: 5 ( 2.50, AB)");
}

TEST(MsgFmt, AFormatThatNeedsOtherArgumentsFails) {
    const Collected collected("%d %s", 5, "x");
    for (const char* format : {"%s %s", "%d %s %d", "%3$d", "%n", "%1$ld %2$ls", "%lld", "%*s",
                               "%4294967297$d", "%2147483648$s"}) {
        if (std::string(format) == "%*s") {
            EXPECT_EQ(collected.Show(format), "    x");  // a width may come from an integer
        } else {
            EXPECT_EQ(collected.Show(format), "<failed>") << format;
        }
    }
}

TEST(MsgFmt, BadFormatsAreRefusedWithAReason) {
    const struct {
        const char* format;
        const char* reason;
    } cases[] = {
        {"%1$s %s", "error in format string"},
        {"100%", "error in format string"},
        {"%*d", "error in format string"},
        {"%2$d", "gap in arguments at position 1"},
        {"%2147483647$d", "gap in arguments at position 1"},
        {"%2147483649$d", "bad specifier"},
        {"%n", "%n not supported"},
        {"%Lf", "%Lf not supported"},
        {"%1$s %1$d", "incompatible specifiers for argument 1, old type 6, new type 1"},
    };
    for (const auto& c : cases) {
        const Collected collected(c.format, "x", "y");
        ASSERT_NE(collected.error, nullptr) << c.format;
        EXPECT_NE(strstr(collected.error.get(), c.reason), nullptr)
            << c.format << ": " << collected.error.get();
    }
}

TEST(MsgFmt, TheLongestPrecisionOfAnArgumentDecidesWhatIsKept) {
    const Collected cut("%.2s", "abcdef");
    EXPECT_EQ(cut.Show("%s"), "ab");
    const Collected both("%1$s %1$.3s", "abcdef");
    EXPECT_EQ(both.Show("%1$s %1$.3s"), "abcdef abc");
}

TEST(MsgFmt, StringsKnowTheirKind) {
    const Collected collected("%s %s %s", Err_Errno2String(ENOENT),
                              "@&!*@*@(msg.disk.full)The disk is full", nullptr);
    EXPECT_EQ(collected.args[0].type, MSGFMT_ARG_ERRNO);
    EXPECT_EQ(collected.args[0].errorCode, ENOENT);
    EXPECT_EQ(collected.Show("%2$s. %3$s"), "The disk is full. (null)");
}

TEST(MsgFmt, WindowsFormats) {
    std::string seen;
    auto literal = [](void* data, const char* text, int length) {
        *static_cast<std::string*>(data) += "[" + std::string(text, length) + "]";
        return 0;
    };
    auto spec = [](void* data, const char* position, int positionLength, const char* text,
                   int length) {
        *static_cast<std::string*>(data) +=
            "<" + std::string(position, positionLength) + ":" + std::string(text, length) + ">";
        return 0;
    };
    EXPECT_EQ(MsgFmt_ParseWin32(literal, spec, &seen, "%1!d! of %2, 100%%"), 0);
    EXPECT_EQ(seen, "<1:d>[ of ]<2:s>[, 100][%]");
    EXPECT_EQ(MsgFmt_ParseWin32(literal, spec, &seen, "%1!d"), MSGFMT_ERROR_FORMAT);
}

TEST(MsgFmt, ArraysMoveInOneBuffer) {
    auto collect = [](char* buffer, size_t* size, MsgFmt_Arg** args, int* count, ...) {
        va_list arguments;
        va_start(arguments, count);
        char* error = nullptr;
        const bool collected =
            MsgFmt_GetArgsWithBuf("%d %s %ls", arguments, args, count, &error, buffer, size);
        va_end(arguments);
        return collected;
    };
    alignas(8) char buffer[256];
    size_t size = sizeof buffer;
    MsgFmt_Arg* args;
    int count;
    ASSERT_TRUE(collect(buffer, &size, &args, &count, 7, "text", L"wide"));
    MsgFmt_SwizzleArgs(args, count);

    alignas(8) char moved[256];
    memcpy(moved, buffer, size);
    auto* movedArgs = reinterpret_cast<MsgFmt_Arg*>(moved);
    EXPECT_EQ(MsgFmt_UnswizzleArgs(movedArgs, count, moved + size), 0);
    char text[32];
    EXPECT_EQ(MsgFmt_Snprintf(text, sizeof text, "%3$ls %2$s %1$d", movedArgs, count), 11);
    EXPECT_STREQ(text, "wide text 7");

    // Offsets from outside: into the array, behind the end, and to a text without an end.
    const char* string;
    auto* sent = reinterpret_cast<MsgFmt_Arg*>(buffer);
    EXPECT_EQ(MsgFmt_GetSwizzledString(sent, count, 3, buffer + size, &string), -1);
    for (const uint32_t offset : {uint32_t{8}, static_cast<uint32_t>(size), UINT32_MAX}) {
        sent[1].value.offset = offset;
        EXPECT_EQ(MsgFmt_GetSwizzledString(sent, count, 1, buffer + size, &string), -1) << offset;
    }
    EXPECT_EQ(MsgFmt_GetSwizzledString(sent, count, 2, buffer + size - 8, &string), -1);

    size = 3 * sizeof(MsgFmt_Arg) + 4;
    EXPECT_FALSE(collect(buffer, &size, &args, &count, 7, "text", L"wide"));
}

}  // namespace
