#include "system/posix.h"

#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <mntent.h>
#include <pwd.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "base/owned.h"
#include "support/tempDir.h"

// Takes the place of the system's function, because the machine may have no group with members.
// Lays its texts as that does: the list of members behind them.
extern "C" int getgrnam_r(const char* name, struct group* entry, char* buffer, size_t size,
                          struct group** result) {
    const std::string texts = std::string(name) + std::string("\0x\0first\0second", 15);
    const size_t listStart = (texts.size() + 1 + 7) / 8 * 8;
    *result = nullptr;
    if (size < listStart + 3 * sizeof(char*)) {
        return ERANGE;
    }
    memcpy(buffer, texts.c_str(), texts.size() + 1);
    char* password = buffer + strlen(name) + 1;
    char* const members[] = {password + 2, password + 8, nullptr};
    *entry = {buffer, password, 77, reinterpret_cast<char**>(buffer + listStart)};
    memcpy(entry->gr_mem, members, sizeof members);
    *result = entry;
    return 0;
}

namespace {

const char* const notText = "bad\xff name";

std::string Text(char* text) {
    const Owned<char> owned(text);
    return text == nullptr ? "(null)" : text;
}

TEST(Posix, ErrnoIsThatOfTheSystemsCall) {
    const TempDir dir;
    const std::string missing = dir / "missing";
    errno = 0;
    EXPECT_EQ(Posix_Open(missing.c_str(), O_RDONLY), -1);
    EXPECT_EQ(errno, ENOENT);
    errno = EDOM;
    const int file = Posix_Open(missing.c_str(), O_CREAT | O_RDWR, 0600);
    EXPECT_GE(file, 0);
    EXPECT_EQ(errno, EDOM);
    close(file);
    struct stat status;
    EXPECT_EQ(Posix_Stat(missing.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, S_IFREG | 0600U);
    EXPECT_EQ(Posix_Rename(missing.c_str(), (dir / "näme").c_str()), 0);
    EXPECT_EQ(Posix_Access((dir / "näme").c_str(), F_OK), 0);
}

TEST(Posix, NullIsTheSystemsToRefuse) {
    struct stat status;
    struct passwd entry;
    struct passwd* result;
    char buffer[64];
    errno = 0;
    EXPECT_EQ(Posix_Stat(nullptr, &status), -1);
    EXPECT_EQ(errno, EFAULT);
    errno = 0;
    EXPECT_EQ(Posix_OpenDir(nullptr), nullptr);
    EXPECT_EQ(errno, EFAULT);
    EXPECT_EQ(Posix_ReadLink(nullptr), nullptr);
    EXPECT_EQ(Posix_RealPath(nullptr), nullptr);
    EXPECT_EQ(Posix_MkTemp(nullptr), nullptr);
    EXPECT_EQ(Posix_Getenv(nullptr), nullptr);
    EXPECT_EQ(Posix_Setenv("NAME", nullptr, 1), -1);
    EXPECT_EQ(Posix_Getpwnam(nullptr), nullptr);
    EXPECT_EQ(Posix_Getpwnam_r(nullptr, &entry, buffer, sizeof buffer, &result), EFAULT);
    EXPECT_EQ(Posix_Execvp(nullptr, nullptr), -1);
}

TEST(Posix, LinkTargetsOfAnyLength) {
    const TempDir dir;
    const std::string path = dir / "link";
    for (const size_t length : {1, 2047, 2048, 3072, 4095}) {
        const std::string target(length, 'x');
        ASSERT_EQ(Posix_Symlink(target.c_str(), path.c_str()), 0);
        EXPECT_EQ(Text(Posix_ReadLink(path.c_str())), target);
        EXPECT_EQ(Posix_Unlink(path.c_str()), 0);
    }
}

TEST(Posix, ResultsThatAreNoTextFail) {
    const TempDir dir;
    const std::string folder = dir / notText;
    ASSERT_EQ(mkdir(folder.c_str(), 0700), 0);
    ASSERT_EQ(symlink(notText, (dir / "link").c_str()), 0);
    errno = 0;
    EXPECT_EQ(Posix_ReadLink((dir / "link").c_str()), nullptr);
    EXPECT_EQ(errno, ENOMEM);
    errno = 0;
    EXPECT_EQ(Posix_RealPath((dir / "link").c_str()), nullptr);
    EXPECT_EQ(errno, ENOMEM);
    setenv("POSIX_TEST", notText, 1);
    EXPECT_EQ(Posix_Getenv("POSIX_TEST"), nullptr);
}

TEST(Posix, ATemporaryNameIsFree) {
    const TempDir dir;
    const std::string pathTemplate = dir / "name-XXXXXX";
    const std::string name = Text(Posix_MkTemp(pathTemplate.c_str()));
    EXPECT_EQ(name.size(), pathTemplate.size());
    EXPECT_NE(name, pathTemplate);
    EXPECT_NE(access(name.c_str(), F_OK), 0);
}

TEST(Posix, VariablesOutliveOneChange) {
    EXPECT_EQ(Posix_Getenv("POSIX_TEST"), nullptr);
    Posix_Setenv("POSIX_TEST", "one", 1);
    const char* one = Posix_Getenv("POSIX_TEST");
    EXPECT_EQ(Posix_Getenv("POSIX_TEST"), one);
    Posix_Setenv("POSIX_TEST", "two", 1);
    EXPECT_STREQ(Posix_Getenv("POSIX_TEST"), "two");
    EXPECT_STREQ(one, "one");
    Posix_Unsetenv("POSIX_TEST");
    EXPECT_EQ(Posix_Getenv("POSIX_TEST"), nullptr);
    EXPECT_STREQ(one, "one");
}

TEST(Posix, ExecWithAList) {
    const pid_t child = fork();
    if (child == 0) {
        Posix_Execlp("sh", "sh", "-c", "test $0 = four && exit 4", "four", nullptr);
        _exit(1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 4);
    errno = 0;
    EXPECT_EQ(Posix_Execl("/no/such", "no", nullptr), -1);
    EXPECT_EQ(errno, ENOENT);
}

TEST(Posix, PrintsOutsideTextAsItIs) {
    const TempDir dir;
    FILE* file = Posix_Fopen((dir / "out").c_str(), "w");
    EXPECT_EQ(Posix_Fprintf(file, "%s|%d", "100%n", 7), 7);
    fclose(file);
    EXPECT_EQ(ReadFile(dir / "out"), "100%n|7");
}

TEST(Posix, MountsIntoTheCallersBuffer) {
    const TempDir dir;
    WriteFile(dir / "table",
              "/dev/a /mnt/a\\040b ext4 rw,noatime 1 2\n"
              "/dev/b /mnt/\xff ext4 rw 0 0\n"
              "/dev/c /mnt/c xfs ro 0 0\n");
    FILE* table = Posix_Setmntent((dir / "table").c_str(), "r");
    struct mntent entry;
    char buffer[256];
    ASSERT_EQ(Posix_Getmntent_r(table, &entry, buffer, sizeof buffer), &entry);
    EXPECT_EQ(entry.mnt_fsname, buffer);
    EXPECT_STREQ(entry.mnt_dir, "/mnt/a b");
    EXPECT_STREQ(entry.mnt_opts, "rw,noatime");
    errno = 0;
    EXPECT_EQ(Posix_Getmntent_r(table, &entry, buffer, sizeof buffer), nullptr);
    EXPECT_EQ(errno, ENOMEM);
    rewind(table);
    // The record of the process survives an entry that can't be shown.
    EXPECT_EQ(Posix_Getmntent(table)->mnt_passno, 2);
    EXPECT_EQ(Posix_Getmntent(table), nullptr);
    EXPECT_STREQ(Posix_Getmntent(table)->mnt_type, "xfs");
    EXPECT_EQ(Posix_Getmntent(table), nullptr);
    endmntent(table);
}

TEST(Posix, Accounts) {
    EXPECT_STREQ(Posix_Getpwuid(0)->pw_name, "root");
    EXPECT_STREQ(Posix_Getpwnam("root")->pw_dir, "/root");
    EXPECT_EQ(Posix_Getpwnam("no such user"), nullptr);

    struct passwd entry;
    struct passwd* result;
    char buffer[1024];
    ASSERT_EQ(Posix_Getpwnam_r("root", &entry, buffer, sizeof buffer, &result), 0);
    ASSERT_EQ(result, &entry);
    EXPECT_EQ(entry.pw_name, buffer);
    EXPECT_STREQ(entry.pw_name, "root");
    EXPECT_STREQ(entry.pw_dir, "/root");
    EXPECT_EQ(Posix_Getpwnam_r("no such user", &entry, buffer, sizeof buffer, &result), 0);
    EXPECT_EQ(result, nullptr);
    EXPECT_EQ(Posix_Getpwuid_r(0, &entry, buffer, 4, &result), ERANGE);
    EXPECT_EQ(result, nullptr);
}

TEST(Posix, GroupsKeepTheirMembers) {
    EXPECT_EQ(Posix_Getgrnam("root")->gr_gid, 0U);
    EXPECT_EQ(Posix_Getgrnam("no such group"), nullptr);
    gid_t groups[64];
    int count = 64;
    ASSERT_GE(Posix_GetGroupList("root", 77, groups, &count), 1);
    EXPECT_EQ(groups[0], 77U);

    struct group entry;
    struct group* result;
    size_t size = 0;
    std::vector<char> buffer;
    do {
        buffer.resize(++size);
    } while (Posix_Getgrnam_r("staff", &entry, buffer.data(), size, &result) == ERANGE);
    ASSERT_EQ(result, &entry);
    EXPECT_EQ(size, 48U) << "more room asked for than the system needs";
    EXPECT_STREQ(entry.gr_name, "staff");
    EXPECT_STREQ(entry.gr_passwd, "x");
    EXPECT_STREQ(entry.gr_mem[0], "first");
    EXPECT_STREQ(entry.gr_mem[1], "second");
    EXPECT_EQ(entry.gr_mem[2], nullptr);
}

}  // namespace
