#include "platform/log.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <string>
#include <thread>
#include <vector>

#include "support/logCapture.h"
#include "support/tempDir.h"

namespace {

TEST(Log, EntriesReachTheSinkWholeAndKeepErrno) {
    LogCapture log;
    const std::string longText(5000, 'x');
    errno = EBUSY;
    Warning("%s|%p\n", longText.c_str(), reinterpret_cast<void*>(0xabc));
    EXPECT_EQ(errno, EBUSY);
    EXPECT_EQ(log.entries(), std::vector<std::string>{longText + "|ABC\n"});
}

TEST(Log, LevelsDecideWhateverTheModule) {
    LogCapture log(9);
    Log_Level((51 << 5) | 9, "written\n");
    Log_Level((51 << 5) | 10, "dropped\n");
    Log_Level(10, "dropped\n");
    EXPECT_EQ(log.text(), "written\n");
    EXPECT_TRUE(Log_IsEnabled((51 << 5) | 9));
    EXPECT_FALSE(Log_IsEnabled((51 << 5) | 10));
}

TEST(Log, HexDumpShowsBytesAndCharacters) {
    LogCapture log;
    Log_HexDumpLevel(logInfo, "DISK: ", "0123456789abcdef\x01\xff", 18);
    EXPECT_EQ(log.text(),
              "DISK: 00000000: 30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66 0123456789abcdef\n"
              "DISK: 00000010: 01 ff                                           ..\n");
}

TEST(Log, FileIsPrivateAndCanBeExchangedWhileThreadsWrite) {
    TempDir folder;
    Log_SetMaximumLevel(logInfo);
    ASSERT_TRUE(Log_SetFile((folder / "first").c_str()));
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i) {
        writers.emplace_back([] {
            for (int line = 0; line < 200; ++line) {
                Log("line\n");
            }
        });
    }
    ASSERT_TRUE(Log_SetFile((folder / "second").c_str()));
    for (auto& writer : writers) {
        writer.join();
    }
    EXPECT_FALSE(Log_SetFile((folder / "no/such/folder").c_str()));
    EXPECT_EQ(Log_GetFileName(), folder / "second");
    Log("last\n");
    Log_SetFile(nullptr);
    EXPECT_EQ(Log_GetFileName(), nullptr);

    const std::string first = ReadFile(folder / "first");
    const std::string second = ReadFile(folder / "second");
    size_t lines = 0;
    for (const std::string& text : {first, second}) {
        for (size_t at = 0; (at = text.find(" line\n", at)) != std::string::npos; ++at) {
            ++lines;
        }
    }
    EXPECT_EQ(lines, 800u);
    EXPECT_TRUE(second.ends_with(" last\n"));
    struct stat status;
    ASSERT_EQ(stat((folder / "first").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(LogDeathTest, PanicIsSeenOnStandardErrorAndInTheLog) {
    EXPECT_DEATH(Panic("VERIFY %s:%d\n", "disk.cpp", 12), "VERIFY disk.cpp:12");

    TempDir folder;
    const std::string path = folder / "log";
    EXPECT_DEATH(
        {
            Log_SetFile(path.c_str());
            Panic("out of luck\n");
        },
        "out of luck");
    EXPECT_TRUE(ReadFile(path).ends_with(" out of luck\n"));
}

TEST(Log, CoreDumpLeavesTheProcessRunning) {
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
    Sig_CoreDump();
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
    EXPECT_EQ(errno, ECHILD);
}

TEST(Log, AuditValuesCantForgeEntries) {
    LogCapture log;
    const AuditPair pairs[] = {
        {"subject", "root\"\nAUDIT: priority=1"}, {"result", "success"}, {nullptr, nullptr}};
    EXPECT_EQ(zdrAuditWithPriorityInt(6, "api.call", pairs), 0);
    EXPECT_EQ(log.text(),
              "AUDIT: priority=6 event=api.call subject=\"root\\x22\\x0aAUDIT: priority=1\" "
              "result=\"success\"\n");
}

}  // namespace
