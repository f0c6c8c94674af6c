#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <string>

#include "base/owned.h"
#include "support/logCapture.h"
#include "support/tempDir.h"
#include "system/utilPath.h"

namespace {

std::string Expanded(const std::string& path) {
    const Owned<char> expanded(Util_ExpandString(path.c_str()));
    return expanded == nullptr ? "(null)" : expanded.get();
}

TEST(UtilExpand, Variables) {
    setenv("EXPAND_A", "alpha", 1);
    setenv("EXPAND_EMPTY", "", 1);
    const std::string pid = std::to_string(getpid());
    const LogCapture log;
    EXPECT_EQ(Expanded("/plain/~path"), "/plain/~path");
    EXPECT_EQ(Expanded("$EXPAND_A/x$EXPAND_EMPTY$EXPAND_A"), "alpha/xalpha");
    EXPECT_EQ(Expanded("a$-b$"), "a$-b$");
    EXPECT_EQ(Expanded("$pid.$PID"), pid + "." + pid);
    EXPECT_EQ(log.text(), "");
    EXPECT_EQ(Expanded("a$NOPE_X/b"), "a/b");
    EXPECT_EQ(log.text(), "Environment variable 'NOPE_X' not defined in 'a$NOPE_X/b'.\n");
    setenv("PID", "mine", 1);
    EXPECT_EQ(Expanded("$PID"), "mine");
    unsetenv("USER");
    EXPECT_EQ(Expanded("$USER"), getuid() == 0 ? "root" : Expanded("$user"));
}

TEST(UtilExpand, HomeFolders) {
    setenv("HOME", "/home/me", 1);
    const LogCapture log;
    EXPECT_EQ(Expanded("~/a~"), "/home/me/a~");
    EXPECT_EQ(Expanded("~root/a"), "/root/a");
    EXPECT_EQ(Expanded("~no$such/a"), "~no$such/a");
    EXPECT_TRUE(log.has("Could not get passwd for user 'no$such'.\n"));
    unsetenv("HOME");
    EXPECT_EQ(Expanded("~"), "~");
    Util_OverrideHomeDir("/over");
    EXPECT_EQ(Expanded("~bob/a"), "/over/a");
    EXPECT_EQ(Expanded("~"), "/over");
}

TEST(UtilExpand, AHundredPiecesAreTheMost) {
    setenv("P", "x", 1);
    std::string path;
    for (int i = 0; i < 50; i++) {
        path += "/$P";
    }
    const LogCapture log;
    EXPECT_EQ(Expanded(path).size(), 100U);
    EXPECT_EQ(Expanded(path + "/"), "(null)");
    EXPECT_TRUE(log.has("has too many chunks.\n"));
}

TEST(UtilPath, CanonicalPaths) {
    const TempDir dir;
    symlink(dir.path().c_str(), (dir / "link").c_str());
    EXPECT_TRUE(Util_CanonicalPathsIdentical((dir / "link/.").c_str(), dir.path().c_str()));
    EXPECT_FALSE(Util_CanonicalPathsIdentical(dir.path().c_str(), "/"));
    EXPECT_FALSE(Util_CanonicalPathsIdentical((dir / "none").c_str(), (dir / "none").c_str()));
}

}  // namespace
