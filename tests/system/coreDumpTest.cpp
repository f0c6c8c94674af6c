/*
 * Tests stack captures, logged backtraces, descriptions of addresses, the coded context text and
 * the list of loaded modules. The addresses of two functions serve as code in two libraries, and
 * ModuleOf finds the file that an address belongs to. Context decodes the text so that tests can
 * compare single bytes, and LogCapture collects what the logging functions write.
 */
#include "system/coreDump.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "base/base64.h"
#include "base/owned.h"
#include "base/util.h"
#include "platform/log.h"
#include "support/logCapture.h"
#include "system/preference.h"

namespace {

const auto libraryCode = reinterpret_cast<uintptr_t>(&Util_Init);
const auto hostCode = reinterpret_cast<uintptr_t>(&Log_SetMaximumLevel);  // of a smaller library

std::string ModuleOf(const void* address) {
    Dl_info info;
    return dladdr(address, &info) == 0 ? "" : info.dli_fname;
}

TEST(CoreDump, CapturesTheCallersOfAFunction) {
    const std::string program = ModuleOf(reinterpret_cast<void*>(&ModuleOf));
    void* frames[200];
    uint32_t all = 0;
    CoreDump_CaptureFastBacktrace(0, 200, frames, &all);
    ASSERT_GT(all, 6u);
    EXPECT_EQ(frames[all], nullptr);
    // The test's own frame differs between the two calls, as each returns to another place. The
    // frames of its callers stay the same, so skipping six must give this one first.
    void* const sixth = frames[6];

    uint32_t count = 0;
    CoreDump_CaptureFastBacktrace(6, 1, frames, &count);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(frames[0], sixth);
    // Skipping all frames or more leaves an empty list that still ends with a null. In 32 bits
    // UINT32_MAX + 10 would wrap to 9, which the largest skip would show.
    for (const uint32_t skip : {all, 99u, 100u, 101u, UINT32_MAX}) {
        CoreDump_CaptureFastBacktrace(skip, 10, frames, &count);
        EXPECT_EQ(count, 0u) << skip;
        EXPECT_EQ(frames[0], nullptr);
    }

    ASSERT_GT(CoreDump_CaptureFullBacktrace(0, 200, frames, nullptr), 2u);
    EXPECT_EQ(ModuleOf(frames[0]), program);
    EXPECT_EQ(CoreDump_CaptureFullBacktrace(0, 2, frames, &count), 2u);
    EXPECT_EQ(count, 2u);
}

TEST(CoreDump, WritesBacktraces) {
    LogCapture log;
    const CoreDumpFullBacktraceParams full = {
        .maxFrames = 2, .bugNumber = 7, .prefix = "> ", .suffix = "<\n"};
    CoreDump_LogFullBacktrace(&full);
    const auto lines = log.entries();
    // One heading, then two lines of addresses and two of symbols for the two frames.
    ASSERT_EQ(lines.size(), 5u);
    EXPECT_EQ(lines[0], "> Backtrace for bugNr=7<\n");
    EXPECT_TRUE(lines[1].starts_with("> Backtrace[0] 0"));
    EXPECT_TRUE(lines[4].starts_with("> SymBacktrace[1] 0"));
    EXPECT_NE(lines[3].find("systemTest loaded at "), std::string::npos) << lines[3];

    log.clear();
    // The null at index 1 ends the list, so one line is expected although three frames are passed.
    void* const frames[] = {reinterpret_cast<void*>(libraryCode), nullptr, nullptr};
    const CoreDumpFastBacktraceParams fast = {.style = CoreDumpSymbolStyleSimple};
    CoreDump_LogFastBacktrace(3, frames, &fast);
    char expected[80];
    snprintf(expected, sizeof expected, "backtrace[00] IP 0x%016lx Util_Init\n", libraryCode);
    EXPECT_EQ(log.text(), expected);

    log.clear();
    Util_Backtrace(0);
    EXPECT_TRUE(log.has("Backtrace:\nBacktrace[0] 0"));
    EXPECT_TRUE(log.has("\nSymBacktrace[0] 0"));
}

TEST(CoreDump, DescribesAddresses) {
    const char* const cached = CoreDump_CachedAddressString(libraryCode, nullptr);
    // Compares pointers, not text: the second call must return the same cached string.
    EXPECT_EQ(cached, CoreDump_CachedAddressString(libraryCode, nullptr));
    const std::string text = cached;
    EXPECT_TRUE(text.starts_with("[/") && text.ends_with("] Util_Init")) << text;
    EXPECT_STREQ(CoreDump_CachedAddressString(1, nullptr), "[no module data] ???");

    const Owned<char> legacy(CoreDump_AddressString(libraryCode, CoreDumpSymbolStyleLegacyUtil));
    EXPECT_TRUE(std::string(legacy.get()).starts_with("function Util_Init in object /"));
}

// The bytes between the marks of a context text.
std::string Context(const std::vector<uintptr_t>& frames, const char* label) {
    char text[1024];
    EXPECT_TRUE(CoreDump_Base64BacktraceFormat(static_cast<uint32_t>(frames.size()),
                                               reinterpret_cast<void* const*>(frames.data()), text,
                                               sizeof text, label));
    std::string coded = text;
    EXPECT_TRUE(coded.starts_with("[context]") && coded.ends_with("[/context]"));
    // The marks are 9 and 10 characters long, 19 together.
    coded = coded.substr(9, coded.size() - 19);
    uint8_t* data = nullptr;
    size_t length = 0;
    EXPECT_TRUE(Base64_EasyDecode(coded.c_str(), &data, &length));
    const Owned<uint8_t> owned(data);
    return {reinterpret_cast<char*>(data), length};
}

TEST(CoreDump, ContextNamesEachObjectOnce) {
    char small[1024] = "untouched";
    // With one byte less than the 1024 that Context passes, the call refuses and leaves the buffer
    // alone.
    EXPECT_FALSE(CoreDump_Base64BacktraceFormat(0, nullptr, small, 1023, ""));
    EXPECT_STREQ(small, "untouched");

    const std::string empty = Context({}, "");
    EXPECT_EQ(empty.size(), 16u);
    EXPECT_EQ(empty.substr(0, 6), "\xCC\xAA\xBB\x01\x52\x02");

    const std::string two = Context({hostCode, hostCode + 1}, "why");
    EXPECT_EQ(two.substr(14, 5), std::string("\2why\0", 5));
    const std::string name = ModuleOf(reinterpret_cast<void*>(hostCode));
    const std::string shortName = name.substr(name.rfind('/') + 1);
    // The first frame takes 4 bytes, followed by the name and its zero; the second lies in the
    // same object and takes 4 bytes without a name.
    EXPECT_EQ(two.size(), 19 + 4 + shortName.size() + 1 + 4);
    EXPECT_EQ(two.substr(23, shortName.size() + 2), shortName + std::string(2, '\0'));

    // Nothing is loaded there, so these are offsets from 0.
    EXPECT_EQ(Context({0xFFFFFF, 0x1000000}, "").substr(16),
              std::string("\0\xFF\xFF\xFF\0\x80\0\0\0\1", 10));
}

TEST(CoreDump, ContextIsCutToItsSize) {
    const std::string label(2000, 'x');
    // 15 bytes before the label, 624 of its characters and a zero make 640, so no room is left for
    // the frame.
    EXPECT_EQ(Context({libraryCode}, label.c_str()).substr(15), label.substr(0, 624) + '\0');
    // The label ends after 516 bytes, which leaves 124; a hundred frames of at least 4 bytes would
    // need 400.
    EXPECT_LE(
        Context(std::vector<uintptr_t>(100, libraryCode), label.substr(0, 500).c_str()).size(),
        640u);
}

TEST(CoreDump, ListsWhatIsLoaded) {
    const LogCapture log;
    CoreDump_LogModules(false);
    EXPECT_EQ(log.entries().size(), 1u);
    EXPECT_TRUE(log.has("systemTest\n"));
    CoreDump_LogModules(true);
    EXPECT_TRUE(log.has("Printing loaded objects\n"));
    EXPECT_TRUE(log.has("libquellixer.so"));
}

TEST(CoreDump, ReservesNoMoreThanItsLimit) {
    const LogCapture log;
    Preference_Init();
    Preference_SetFromString("panic.addrSpaceReservedKB=-1", true);
    CoreDump_PreloadDebugSupport();
    // A preference of -1 must come out as 20480 KB, which is 20 MB.
    EXPECT_TRUE(log.has("size:20480KB)"));
    Preference_Exit();
}

}  // namespace
