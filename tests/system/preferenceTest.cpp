#include "system/preference.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "base/owned.h"
#include "support/logCapture.h"
#include "support/tempDir.h"
#include "system/config.h"
#include "system/msg.h"

namespace {

using namespace std::string_literals;

std::string Text(char* text) {
    const Owned<char> owned(text);
    return text == nullptr ? "none" : text;
}

TEST(Preference, ValuesSetAtRunTimeAndDefaults) {
    const LogCapture log;
    EXPECT_EQ(Config_GetLong(5, "filePosix.%s.count", "coalesce"), 5);
    EXPECT_TRUE(log.has("PREF early PreferenceGet(filePosix.coalesce.count), using default\n"));
    Preference_Init();
    Preference_SetFromString("a=1", false);
    Preference_SetFromString("a=2", false);
    EXPECT_EQ(Config_GetLong(0, "a"), 1);
    Preference_SetFromString("a=2", true);
    EXPECT_EQ(Config_GetLong(0, "a"), 2);
    EXPECT_EQ(Config_GetLong(3, "missing"), 3);
    EXPECT_EQ(Config_GetLong(4, "missing"), 3);
    EXPECT_TRUE(Config_NotSet("missing"));
    EXPECT_FALSE(Config_NotSet("a"));
    Preference_Exit();
}

// Gives the process an /etc of its own, with a configuration file that names a library folder.
class PreferenceFiles : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::create_directories(mFolder / "etc/zandor");
        std::filesystem::create_directories(mFolder / "lib/messages/xx");
        if (unshare(CLONE_NEWNS | (geteuid() == 0 ? 0 : CLONE_NEWUSER)) != 0 ||
            mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount((mFolder / "etc").c_str(), "/etc", nullptr, MS_BIND, nullptr) != 0) {
            GTEST_SKIP() << "no mounts of its own";
        }
        mMounted = true;
    }
    void TearDown() override {
        Preference_Exit();
        if (mMounted) {
            umount2("/etc", MNT_DETACH);
        }
    }

    void Load(const std::string& config, const std::string& settings) {
        WriteFile("/etc/zandor/config", "libdir = \"" + (mFolder / "lib") + "\"\n" + config);
        WriteFile(mFolder / "lib/settings", settings);
        Preference_Exit();
        Preference_Init();
    }

    TempDir mFolder;

private:
    bool mMounted = false;
};

TEST_F(PreferenceFiles, AreReadByTheTypedGetters) {
    Load(
        "# of this machine\n"
        "both = \"machine\"\n"
        "disk.blocks = 0x10\n"
        "disk.size = \"8589934592\"\n"
        "disk.ratio = \"0.25\"\n"
        "disk.cache = \"auto\"\n"
        "odd = \"12abc\"\n"
        "secret.key = \"hidden\"\n",
        "both = \"library\"\n"
        "disk.sync = \"yes\"\n"
        "disk.folder = \"$DISKS/new\"\n");
    setenv("DISKS", "/disks", 1);
    Preference_SetFromString("both=run time", true);
    Preference_SetFromString("disk.blocks=17", true);

    EXPECT_EQ(Text(Config_GetString(nullptr, "both")), "library");
    EXPECT_EQ(Config_GetLong(1, "disk.%s", "blocks"), 17);
    EXPECT_EQ(Config_GetInt64(1, "disk.size"), int64_t{8} << 30);
    EXPECT_EQ(Config_GetDouble(1, "disk.ratio"), 0.25);
    EXPECT_EQ(Config_GetTriState(0, "disk.cache"), -1);
    EXPECT_TRUE(Config_GetBool(false, "disk.sync"));
    EXPECT_EQ(Text(Config_GetPathName(nullptr, "disk.folder")), "/disks/new");
    EXPECT_EQ(Config_GetLong(3, "odd"), 3);
    EXPECT_FALSE(Config_NotSet("odd"));

    const LogCapture log;
    Preference_Log();
    EXPECT_TRUE(log.has("DICT --- GLOBAL SETTINGS " + (mFolder / "lib/settings\n")));
    EXPECT_TRUE(log.has("both = \"machine\"\n"));
    EXPECT_FALSE(log.has("hidden"));
}

TEST_F(PreferenceFiles, MayBeDamagedOrMissing) {
    Load("a = \"1\"\nno definition\nb = \"2\"\n", "c = \"\xFF\"\nd = 4\n\0"s);
    EXPECT_EQ(Config_GetLong(0, "a"), 1);
    EXPECT_EQ(Config_GetLong(0, "b"), 0);
    EXPECT_EQ(Config_GetLong(0, "d"), 4);
    EXPECT_NE(Text(Config_GetPathName(nullptr, "c")), "none");
    Preference_Log();

    // A folder whose name can't be read.
    Load("libdir = \"\xFF\"\n", "a = 1\n");
    EXPECT_EQ(Config_GetLong(0, "a"), 1);
    WriteFile("/etc/zandor/config", "libdir = \"\xFF\"\na = 2\n");
    Preference_Exit();
    Preference_Init();
    EXPECT_EQ(Config_GetLong(0, "a"), 2);
    Msg_SetLocale("xx", "disk");

    std::filesystem::remove_all("/etc/zandor");
    Preference_Exit();
    Preference_Init();
    EXPECT_EQ(Text(Config_GetString(nullptr, "libdir")), "/usr/lib/zandor");
    EXPECT_EQ(Config_GetLong(5, "a"), 5);
}

TEST_F(PreferenceFiles, NameTheFolderOfTheCatalogues) {
    Load("", "");
    WriteFile(mFolder / "lib/messages/xx/disk.vmsg",
              "msg.open = \"%3$d: %2$s <- %1$s\"\n"
              "msg.name = \"le disque\"\n");
    Msg_SetLocale("xx", "disk");
    EXPECT_EQ(Text(Msg_GetLocale()), "xx");
    Msg_Append("@&!*@*@(msg.open)Cannot open %s: %s (%d)", "@&!*@*@(msg.name)the disk", "no", 7);
    Msg_Append("@&!*@*@(msg.other)Nothing was changed.");
    EXPECT_STREQ(Msg_GetMessages(), "7: no <- le disque\nNothing was changed.\n");
    Msg_SetLocale(nullptr, nullptr);
    EXPECT_STREQ(Msg_GetMessagesAndReset(), "Cannot open the disk: no (7)\nNothing was changed.\n");
    Msg_Exit();
}

}  // namespace
