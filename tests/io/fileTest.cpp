#include "io/file.h"

#include <errno.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "base/owned.h"
#include "io/fileInt.h"
#include "support/logCapture.h"
#include "support/tempDir.h"

namespace {

namespace fs = std::filesystem;

// The text of a result that is the caller's, which goes with it.
std::string Text(char* text) {
    return text == nullptr ? "(none)" : Owned<char>(text).get();
}

// Whether the check holds in a process of an ordinary user.
bool HoldsForUser(uid_t user, gid_t group, bool (*check)(const char*), const std::string& path) {
    const pid_t child = fork();
    if (child == 0) {
        const bool dropped = setgroups(1, &group) == 0 && setresgid(group, group, group) == 0 &&
                             setresuid(user, user, user) == 0;
        _exit(!dropped ? 2 : check(path.c_str()) ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) < 2) << status;
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

TEST(File, UnlinkingALinkRemovesWhatItNames) {
    const TempDir dir;
    fs::create_directory(dir / "below");
    const std::string link = dir / "below/link";
    // The same name elsewhere must stay, wherever the process stands.
    WriteFile(dir / "data", "");
    fs::current_path(dir.path());
    const struct {
        const char* text;
        const char* removed;
        bool linkStays;
    } cases[] = {{"data", "below/data", true}, {"../other", "other", true}, {"gone", "", false}};
    for (const auto& c : cases) {
        if (*c.removed != '\0') {
            WriteFile(dir / c.removed, "");
        }
        fs::create_symlink(c.text, link);
        EXPECT_EQ(File_Unlink(link.c_str()), 0) << c.text;
        EXPECT_EQ(File_IsSymLink(link.c_str()), c.linkStays) << c.text;
        EXPECT_TRUE(*c.removed == '\0' || !fs::exists(dir / c.removed)) << c.text;
        fs::remove(link);
    }
    EXPECT_TRUE(fs::exists(dir / "data"));

    fs::create_symlink("../data", link);
    EXPECT_EQ(File_UnlinkNoFollow(link.c_str()), 0);
    EXPECT_TRUE(fs::exists(dir / "data"));
    EXPECT_EQ(File_Unlink(link.c_str()), ENOENT);
    EXPECT_EQ(File_UnlinkIfExists(link.c_str()), 0);
    EXPECT_EQ(errno, 0);
    EXPECT_EQ(File_UnlinkRetry(dir.path().c_str(), 1000), EISDIR);
    fs::current_path("/");
}

TEST(File, HierarchiesAreCreatedAsFarAsTheyAreMissing) {
    const TempDir dir;
    fs::create_directory(dir / "a");
    WriteFile(dir / "file", "");
    char* topmost;
    EXPECT_TRUE(File_CreateDirectoryHierarchyEx((dir / "a/b//c/").c_str(), 0700, &topmost));
    EXPECT_EQ(Text(topmost), dir / "a/b");
    EXPECT_TRUE(fs::is_directory(dir / "a/b/c"));
    EXPECT_TRUE(File_CreateDirectoryHierarchy((dir / "a/b").c_str(), &topmost));
    EXPECT_EQ(topmost, nullptr);

    const LogCapture log;
    EXPECT_FALSE(File_CreateDirectoryHierarchy((dir / "file/b").c_str(), nullptr));
    EXPECT_EQ(errno, ENOTDIR);
    EXPECT_TRUE(log.has("Failure on '" + (dir / "file") + "'"));
    EXPECT_FALSE(File_EnsureDirectory((dir / "file").c_str()));
    EXPECT_EQ(errno, ENOTDIR);
    EXPECT_TRUE(File_EnsureDirectory((dir / "a").c_str()));
}

TEST(File, DeletingATreeLeavesWhatItsLinksLeadTo) {
    const TempDir dir;
    const std::string tree = dir / "tree";
    fs::create_directories(tree + "/a/b");
    WriteFile(tree + "/a/b/f", "");
    fs::create_directory(dir / "other");
    WriteFile(dir / "other/f", "");
    fs::create_directory_symlink("../other", tree + "/link");
    EXPECT_TRUE(File_DeleteDirectoryContent(tree.c_str()));
    EXPECT_TRUE(File_IsEmptyDirectory(tree.c_str()));
    fs::create_directories(tree + "/a/b");
    EXPECT_TRUE(File_DeleteDirectoryTree(tree.c_str()));
    EXPECT_FALSE(fs::exists(tree));
    EXPECT_TRUE(fs::exists(dir / "other/f"));
    EXPECT_TRUE(File_DeleteDirectoryTree(tree.c_str()));
    EXPECT_FALSE(File_DeleteDirectoryContent((dir / "other/f").c_str()));
}

TEST(File, NamesInAFolder) {
    const TempDir dir;
    char** names = nullptr;
    EXPECT_EQ(File_ListDirectory(dir.path().c_str(), &names), 0);
    EXPECT_EQ(names, nullptr);
    EXPECT_TRUE(File_IsVelmVolumeEmpty(dir.path().c_str()));
    WriteFile(dir / "a.sf", "");
    EXPECT_TRUE(File_IsVelmVolumeEmpty(dir.path().c_str()));

    // What isn't text can't be named: all of it appears as one.
    WriteFile(dir / "\xFF", "");
    WriteFile(dir / "\xFE", "");
    const LogCapture log;
    const int count = File_ListDirectory(dir.path().c_str(), &names);
    ASSERT_EQ(count, 2);
    std::set<std::string> found;
    std::for_each(names, names + count, [&](char* name) { found.insert(Text(name)); });
    free(names);
    EXPECT_EQ(found, (std::set<std::string>{"a.sf", "\uFFFD\uFFFD\uFFFD"}));
    EXPECT_TRUE(log.has("file '\\xFE' in directory"));
    EXPECT_FALSE(File_IsVelmVolumeEmpty(dir.path().c_str()));
    EXPECT_EQ(File_ListDirectory((dir / "a.sf").c_str(), nullptr), -1);
    EXPECT_EQ(errno, ENOTDIR);
}

TEST(File, TheSizeOfAFolderCountsNothingForEver) {
    const TempDir dir;
    fs::create_directory(dir / "a");
    WriteFile(dir / "ten", std::string(10, 'x'));
    WriteFile(dir / "a/twenty", std::string(20, 'x'));
    fs::create_directory_symlink("..", dir / "a/up");
    fs::create_directory_symlink("../a", dir / "a/self");
    ASSERT_EQ(mkfifo((dir / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(File_GetSizeEx(dir.path().c_str()), 30);
    EXPECT_EQ(File_GetSizeEx((dir / "ten").c_str()), 10);
    EXPECT_EQ(File_GetSizeEx((dir / "gone").c_str()), -1);
}

TEST(File, FullPaths) {
    const TempDir dir;
    const std::string root = fs::canonical(dir.path());
    fs::create_directory(dir / "a");
    fs::create_directory_symlink("a", dir / "link");
    fs::current_path(dir / "a");
    const struct {
        std::string path;
        std::string full;
    } cases[] = {
        {"", root + "/a"},
        {"..", root},
        {"f", root + "/a/f"},
        {dir / "link", root + "/a"},
        {dir / "link//b///c", root + "/a/b///c"},
        {"/gone", "/gone"},
        {"/", "/"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Text(File_FullPath(c.path.c_str())), c.full) << c.path;
    }
    fs::remove(dir / "a");
    const LogCapture log;
    EXPECT_EQ(File_FullPath("f"), nullptr);
    EXPECT_TRUE(log.has("FILE: File_Cwd: getcwd() failed: No such file or directory\n"));
    fs::current_path("/");
}

TEST(File, Parents) {
    const struct {
        const char* path;
        const char* parent;
    } cases[] = {{"/a/b", "/a"}, {"/a/b/", "/a"}, {"/a", "/"},
                 {"/", "/"},     {"a", "/"},      {"a/b", "a"}};
    for (const auto& c : cases) {
        char* path = strdup(c.path);
        EXPECT_TRUE(File_GetParent(&path));
        EXPECT_EQ(Text(path), c.parent) << c.path;
    }
}

TEST(File, TheSameFileUnderTwoNames) {
    const TempDir dir;
    WriteFile(dir / "f", "");
    WriteFile(dir / "copy", "");
    fs::create_hard_link(dir / "f", dir / "hard");
    fs::create_symlink("f", dir / "soft");
    EXPECT_TRUE(File_IsSameFile((dir / "f").c_str(), (dir / "hard").c_str()));
    EXPECT_TRUE(File_IsSameFile((dir / "f").c_str(), (dir / "soft").c_str()));
    EXPECT_FALSE(File_IsSameFile((dir / "f").c_str(), (dir / "copy").c_str()));
    EXPECT_FALSE(File_IsSameFile((dir / "f").c_str(), (dir / "gone").c_str()));
}

TEST(File, TimesThatAreGivenAreSet) {
    const TempDir dir;
    const std::string path = dir / "f";
    WriteFile(path, "");
    int64_t created;
    int64_t accessed;
    int64_t written;
    int64_t changed;
    ASSERT_TRUE(File_GetTimes(path.c_str(), &created, &accessed, &written, &changed));
    EXPECT_EQ(created, -1);
    const int64_t before = accessed;
    const int64_t wanted = 130000000000000000 + 1234567;  // in 2012
    EXPECT_TRUE(File_SetTimes(path.c_str(), 0, 0, wanted, 0));
    ASSERT_TRUE(File_GetTimes(path.c_str(), &created, &accessed, &written, &changed));
    EXPECT_EQ(written, wanted);
    EXPECT_EQ(accessed, before);
    EXPECT_EQ(File_GetModTime(path.c_str()), (wanted - 116444736000000000) / 10000000);
}

TEST(File, SpaceOfAVolume) {
    const TempDir dir;
    const fs::space_info space = fs::space(dir.path());
    const std::string missing = dir / "gone/f";
    EXPECT_EQ(File_GetCapacity(missing.c_str()), space.capacity);
    EXPECT_LE(File_GetFreeSpace(missing.c_str(), false), space.capacity);
    const LogCapture log;
    EXPECT_EQ(File_GetFreeSpace(missing.c_str(), true), UINT64_MAX);
    EXPECT_TRUE(log.has("File_GetFreeSpace: Couldn't statfs " + missing));
}

TEST(File, WhoMayWriteIntoAFolder) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root can become somebody else";
    }
    const TempDir dir;
    const std::string folder = dir / "folder";
    fs::create_directory(folder);
    constexpr uid_t owner = 1001;
    constexpr gid_t group = 2001;
    ASSERT_EQ(chmod(dir.path().c_str(), 0755), 0);
    ASSERT_EQ(chown(folder.c_str(), owner, group), 0);
    const struct {
        mode_t mode;
        uid_t user;
        gid_t group;
        bool writable;
    } cases[] = {
        {0700, owner, 9, true}, {0500, owner, group, false}, {0775, 1002, group, true},
        {0775, 1002, 9, false}, {0777, 1002, 9, true},       {0772, 1002, 9, false},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(chmod(folder.c_str(), c.mode), 0);
        EXPECT_EQ(HoldsForUser(c.user, c.group, FileIsWritableDir, folder), c.writable)
            << std::oct << c.mode << " " << c.user << " " << c.group;
    }
    EXPECT_TRUE(FileIsWritableDir(folder.c_str()));
    EXPECT_FALSE(FileIsWritableDir("/dev/null"));
}

// --- Temporary files and folders

TEST(File, TemporaryNamesAreNeverSharedOrReused) {
    const TempDir dir;
    setenv("TMPDIR", dir.path().c_str(), 1);
    const std::string base = Text(File_GetSafeTmpDir(false));
    std::set<std::string> folders;
    for (int i = 0; i < 300; i++) {
        const std::string path = Text(File_MakeSafeTempDir(nullptr));
        EXPECT_EQ(path.rfind(base + "/safeDir", 0), 0U) << path;
        EXPECT_EQ((path.back() - '0') % 2, 0) << path;
        folders.insert(path);
    }
    EXPECT_EQ(folders.size(), 300U);

    char* path;
    const int descriptor = File_MakeSafeTemp((dir / "tag").c_str(), &path);
    ASSERT_NE(descriptor, -1);
    close(descriptor);
    const std::string file = Text(path);
    EXPECT_EQ(file.rfind(dir / "tag", 0), 0U) << file;
    EXPECT_EQ((file.back() - '0') % 2, 1) << file;
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));

    const LogCapture log;
    EXPECT_EQ(File_MakeTempEx((dir / "gone").c_str(), "f", &path), -1);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(path, nullptr);
    EXPECT_EQ(File_MakeTempEx(nullptr, "f", &path), -1);
    EXPECT_EQ(errno, EFAULT);
}

TEST(File, AFolderThatOthersCanEnterIsNotSafe) {
    const TempDir dir;
    setenv("TMPDIR", dir.path().c_str(), 1);
    const std::string plain = Text(File_GetSafeTmpDir(false));
    EXPECT_EQ(plain.rfind(fs::canonical(dir.path()).string() + "/zandor-", 0), 0U) << plain;
    EXPECT_EQ(Text(File_GetSafeTmpDir(false)), plain);

    ASSERT_EQ(chmod(plain.c_str(), 0755), 0);
    const std::string numbered = Text(File_GetSafeTmpDir(false));
    EXPECT_EQ(numbered.rfind(plain + "-", 0), 0U) << numbered;
    EXPECT_EQ(fs::status(numbered).permissions(), fs::perms(0700));
    EXPECT_EQ(File_MakeSafeTempSubdir(plain.c_str(), "sub"), nullptr);
    EXPECT_EQ(Text(File_MakeSafeTempSubdir(numbered.c_str(), "sub")), numbered + "/sub");
    EXPECT_EQ(Text(File_MakeSafeTempSubdir(numbered.c_str(), "sub")), numbered + "/sub");

    setenv("TMPDIR", (dir / "gone").c_str(), 1);
    const std::string elsewhere = Text(File_GetSafeRandomTmpDir(false));
    EXPECT_EQ(elsewhere.rfind("/tmp/zandor-", 0), 0U) << elsewhere;
    fs::remove(elsewhere);
}

}  // namespace
