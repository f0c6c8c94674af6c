/*
 * Checks copying, moving, replacing, rotating and finding files and whole folder trees against a
 * real file system. Each test builds its files in a TempDir, makes the call and compares names,
 * contents and permissions. Failures are also judged by errno and by the pending message list.
 * That list is shared by the process and is emptied by PendingID, so an id can stem from an
 * earlier call in the same test. OtherDir offers a second file system, where a move can't be a
 * plain rename.
 */
#include "io/fileCopy.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>
#include <string>
#include <vector>

#include "base/owned.h"
#include "support/tempDir.h"
#include "system/msg.h"

namespace {

namespace fs = std::filesystem;

// The id of the oldest pending message, which are all forgotten then.
std::string PendingID() {
    MsgList* list = Msg_GetMsgListAndReset();
    const char* id = MsgList_GetMsgID(list);
    // Copies the id before the list that it came from is freed. Without a pending message the
    // result is empty.
    const std::string text = id == nullptr ? "" : id;
    MsgList_Free(list);
    return text;
}

// The bare names of a folder's direct members, with links and subfolders among them. A set makes
// the comparison independent of the order in which the system lists them.
std::set<std::string> Names(const std::string& folder) {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder)) {
        names.insert(entry.path().filename());
    }
    return names;
}

// A folder on another file system than TempDir's, where there is one.
class OtherDir {
public:
    // Cleans up after a failed test too. A path that doesn't exist is no error for remove_all.
    ~OtherDir() {
        fs::remove_all(path);
    }
    // The process id keeps test runs at the same time apart. The folder isn't created here, since
    // moving a tree needs the name to be free, while moving a file needs the folder.
    const std::string path = "/dev/shm/quellixer-" + std::to_string(getpid());
};

// Tells whether a rename between the two can work. A path that can't be examined gives false, so
// the tests ask once both exist.
bool OnOneDevice(const std::string& a, const std::string& b) {
    struct stat statusA;
    struct stat statusB;
    return stat(a.c_str(), &statusA) == 0 && stat(b.c_str(), &statusB) == 0 &&
           statusA.st_dev == statusB.st_dev;
}

TEST(FileCopy, FilesAreCopiedWhole) {
    const TempDir dir;
    // An odd length, so the last piece is a partial one for a copy buffer of any even size.
    std::string data(200001, '\0');
    for (size_t i = 0; i < data.size(); i++) {
        data[i] = static_cast<char>(i * 7 >> 3);
    }
    WriteFile(dir / "from", data);
    EXPECT_TRUE(File_Copy((dir / "from").c_str(), (dir / "to").c_str(), false));
    EXPECT_EQ(ReadFile(dir / "to"), data);
    EXPECT_EQ(fs::status(dir / "to").permissions(), fs::perms(0600));

    WriteFile(dir / "to", "old");
    EXPECT_FALSE(File_Copy((dir / "from").c_str(), (dir / "to").c_str(), false));
    // Looked at before other calls have a chance to change errno.
    EXPECT_EQ(errno, EEXIST);
    EXPECT_EQ(PendingID(), "msg.File.CopyFromFdToName.create.failure");
    EXPECT_EQ(ReadFile(dir / "to"), "old");
    // With the last argument true the existing file is replaced, and none of its old contents
    // remain.
    EXPECT_TRUE(File_Copy((dir / "from").c_str(), (dir / "to").c_str(), true));
    EXPECT_EQ(ReadFile(dir / "to"), data);
    EXPECT_FALSE(File_Copy((dir / "missing").c_str(), (dir / "to").c_str(), true));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(PendingID(), "msg.File.Copy.open.failure");
}

TEST(FileCopy, NothingIsLostWhenSourceAndDestinationDoNotFit) {
    const TempDir dir;
    WriteFile(dir / "file", "data");
    // All three names lead to the same data. Opening the destination for overwriting would empty
    // the source before anything was read, so the copy has to notice that and refuse.
    fs::create_hard_link(dir / "file", dir / "hard");
    fs::create_symlink("file", dir / "soft");
    for (const char* name : {"file", "hard", "soft"}) {
        EXPECT_FALSE(File_Copy((dir / "file").c_str(), (dir / name).c_str(), true)) << name;
    }
    EXPECT_FALSE(File_Copy(dir.path().c_str(), (dir / "file").c_str(), true));
    EXPECT_FALSE(File_Move(dir.path().c_str(), (dir / "file").c_str(), nullptr));
    EXPECT_EQ(ReadFile(dir / "file"), "data");
    // Nothing has emptied the list since the first refused copy, so this is the oldest message and
    // not that of the move.
    EXPECT_EQ(PendingID(), "msg.File.CopyFromFdToName.create.failure");
}

TEST(FileCopy, APartialCopyIsRemoved) {
    const TempDir dir;
    WriteFile(dir / "from", std::string(100000, 'a'));
    // The limit is set in a child because it holds for the whole process, and its lowered hard
    // value can't be raised again without privileges.
    const pid_t child = fork();
    if (child == 0) {
        // Going over the size limit sends SIGXFSZ, which ends the process by default. Ignored, it
        // lets the write fail with EFBIG instead.
        signal(SIGXFSZ, SIG_IGN);
        // 70000 of the 100000 bytes fit, so the copy fails after part of it has been written.
        const rlimit limit = {.rlim_cur = 70000, .rlim_max = 70000};
        setrlimit(RLIMIT_FSIZE, &limit);
        const bool copied = File_Copy((dir / "from").c_str(), (dir / "to").c_str(), true);
        // _exit leaves at once, so the child neither goes on with the test nor runs the destructor
        // of its TempDir, which would take the folder from the parent.
        _exit(!copied && errno == EFBIG ? 0 : 1);
    }
    // Stays -1 if there is no child to wait for, which fails the test as well.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Names(dir.path()), std::set<std::string>{"from"});
}

TEST(FileCopy, MovesCrossFileSystems) {
    const TempDir dir;
    const OtherDir other;
    fs::create_directory(other.path);
    WriteFile(dir / "file", "data");
    bool renamed;
    EXPECT_TRUE(File_Move((dir / "file").c_str(), (dir / "file2").c_str(), &renamed));
    EXPECT_TRUE(renamed);
    EXPECT_TRUE(File_Move((dir / "file2").c_str(), (other.path + "/file").c_str(), &renamed));
    // The flag tells a rename from a copy with removal of the source. Which one is right depends
    // on whether /dev/shm is a file system of its own here.
    EXPECT_EQ(renamed, OnOneDevice(dir.path(), other.path));
    EXPECT_EQ(ReadFile(other.path + "/file"), "data");
    EXPECT_TRUE(Names(dir.path()).empty());
}

// --- Trees

// a/file, a/below/file and a link to each.
void MakeTree(const std::string& root) {
    fs::create_directories(root + "/below");
    WriteFile(root + "/file", "1");
    WriteFile(root + "/below/file", "2");
    // The targets are relative, so in a copied or moved tree the links lead to the new members and
    // not back to the old ones.
    fs::create_symlink("file", root + "/link");
    fs::create_directory_symlink("below", root + "/folderLink");
}

TEST(FileCopy, TreesKeepOrFollowTheirLinks) {
    const TempDir dir;
    MakeTree(dir / "from");
    const std::set<std::string> all = {"below", "file", "folderLink", "link"};
    for (const bool follow : {false, true}) {
        const std::string to = dir / (follow ? "followed" : "kept");
        fs::create_directory(to);
        EXPECT_TRUE(File_CopyTree((dir / "from").c_str(), to.c_str(), false, follow));
        EXPECT_EQ(Names(to), all);
        // When links are followed, the copy holds a real file and a real folder in their place.
        // Reading through folderLink gives the same text both ways.
        EXPECT_EQ(fs::is_symlink(to + "/link"), !follow);
        EXPECT_EQ(fs::is_symlink(to + "/folderLink"), !follow);
        EXPECT_EQ(ReadFile(to + "/folderLink/file"), "2");
    }
    // A way round never ends, and neither does a pipe.
    fs::create_directory(dir / "to");
    // "up" leads from "below" back to "from", so following it would go through
    // from/below/up/below/up without end.
    fs::create_directory_symlink("..", dir / "from/below/up");
    EXPECT_FALSE(File_CopyTree((dir / "from").c_str(), (dir / "to").c_str(), true, true));
    EXPECT_FALSE(fs::exists(dir / "to/below/up"));
    fs::remove(dir / "from/below/up");
    // Opening or reading a pipe that nobody writes to would block, so the copy must fail instead
    // of trying.
    ASSERT_EQ(mkfifo((dir / "from/pipe").c_str(), 0600), 0);
    EXPECT_FALSE(File_CopyTree((dir / "from").c_str(), (dir / "to").c_str(), true, true));
    // Fetching the id here also empties the list, so that the next one belongs to the call with a
    // file as its source.
    EXPECT_EQ(PendingID(), "msg.File.CopyTree.copy.failure");
    EXPECT_FALSE(File_CopyTree((dir / "from/file").c_str(), (dir / "to").c_str(), true, true));
    EXPECT_EQ(PendingID(), "msg.File.CopyTree.source.notDirectory");
}

TEST(FileCopy, ATreeIsNeverMovedIntoItself) {
    const TempDir dir;
    MakeTree(dir / "tree");
    fs::create_directory(dir / "tree2");
    // Covers a destination that doesn't exist yet, one whose parent is missing too, an existing
    // subfolder, and a link that leads to one.
    for (const char* to : {"tree/new", "tree/new/deep", "tree/below", "tree/folderLink"}) {
        EXPECT_FALSE(File_MoveTree((dir / "tree").c_str(), (dir / to).c_str(), true, nullptr))
            << to;
        EXPECT_FALSE(File_CopyTree((dir / "tree").c_str(), (dir / to).c_str(), true, false)) << to;
    }
    // A refused call must not have created "new" on its way.
    EXPECT_EQ(Names(dir / "tree"), (std::set<std::string>{"below", "file", "folderLink", "link"}));
    EXPECT_EQ(Names(dir / "tree/below"), std::set<std::string>{"file"});
    // A longer name is another folder.
    EXPECT_TRUE(File_CopyTree((dir / "tree").c_str(), (dir / "tree2").c_str(), true, false));
}

TEST(FileCopy, TreesMoveByNameOrByCopy) {
    const TempDir dir;
    const OtherDir other;
    MakeTree(dir / "a");
    bool moved;
    EXPECT_TRUE(File_MoveTree((dir / "a").c_str(), (dir / "b").c_str(), false, &moved));
    EXPECT_TRUE(moved);
    EXPECT_TRUE(File_MoveTree((dir / "b").c_str(), other.path.c_str(), false, &moved));
    EXPECT_EQ(moved, OnOneDevice(dir.path(), other.path));
    EXPECT_EQ(ReadFile(other.path + "/folderLink/file"), "2");
    EXPECT_TRUE(Names(dir.path()).empty());
    // Into a folder that isn't empty.
    fs::create_directory(dir / "c");
    WriteFile(dir / "c/kept", "");
    EXPECT_TRUE(File_MoveTree(other.path.c_str(), (dir / "c").c_str(), false, &moved));
    // A folder with members can't be the target of a rename, so the tree is copied in beside them
    // even on the same file system.
    EXPECT_FALSE(moved);
    // "kept" and the four members of the tree.
    EXPECT_EQ(Names(dir / "c").size(), 5u);
    EXPECT_FALSE(fs::exists(other.path));
    EXPECT_FALSE(File_MoveTree((dir / "c").c_str(), (dir / "c/kept").c_str(), false, &moved));
}

TEST(FileCopy, AReplacedFileKeepsItsPermissions) {
    const TempDir dir;
    WriteFile(dir / "old", "old");
    WriteFile(dir / "new", "new");
    fs::permissions(dir / "old", fs::perms(0640));
    // The new contents take over the place and the mode of the old file, and the name of the new
    // one is gone afterwards.
    EXPECT_TRUE(File_Replace((dir / "old").c_str(), (dir / "new").c_str()));
    EXPECT_EQ(ReadFile(dir / "old"), "new");
    EXPECT_EQ(fs::status(dir / "old").permissions(), fs::perms(0640));
    EXPECT_FALSE(fs::exists(dir / "new"));
    EXPECT_FALSE(File_Replace((dir / "old").c_str(), (dir / "new").c_str()));
    EXPECT_EQ(errno, ENOENT);
    // With the new file missing, the first step to fail is giving it the old file's permissions,
    // hence the id.
    EXPECT_EQ(PendingID(), "msg.filePosix.replaceChmodFailed");
}

// --- Old versions

TEST(FileRotate, KeepsTheYoungestVersions) {
    using Files = std::set<std::string>;
    // Each case lists the numbered files before the call and all files after it. The current file
    // is added to the former by the loop.
    const struct {
        const char* file;
        // A negative count leaves everything untouched. Zero deletes the file when renumber is
        // false; when it is true, the file still gets its new name and the older versions go.
        int keep;
        // False makes the newest version number 0 and shifts the others up: with 3 to keep, 0 and
        // 1 become 1 and 2, and the old 2 is dropped. True gives the newest the highest number
        // plus one: after 1 and 3 comes 4, and with 2 to keep, 1 goes.
        bool renumber;
        // Names with a leading zero, with letters behind the number or with a number beyond 32
        // bits aren't versions and stay. When 4294967295 is taken there is no higher number, so
        // the versions are numbered afresh: 7 and 4294967295 plus the new file end as 2 and 3.
        Files before;
        Files after;
        const char* newName;
    } cases[] = {
        {"app.log",
         3,
         false,
         {"app-0.log", "app-1.log", "app-2.log"},
         {"app-0.log", "app-1.log", "app-2.log"},
         "app-0.log"},
        {"app.log", 1, false, {"app-1.log"}, {"app-0.log", "app-1.log"}, "app-0.log"},
        {"app.log", 0, false, {}, {}, ""},
        {"app.log", -1, false, {}, {"app.log"}, ""},
        {"app", 2, false, {}, {"app-0"}, "app-0"},
        {"app.log", 2, true, {"app-1.log", "app-3.log"}, {"app-3.log", "app-4.log"}, "app-4.log"},
        {"app.log",
         5,
         true,
         {"app-01.log", "app-2x.log", "app-4294967296.log", "app-0.log"},
         {"app-01.log", "app-2x.log", "app-4294967296.log", "app-0.log", "app-1.log"},
         "app-1.log"},
        {"app.log",
         2,
         true,
         {"app-7.log", "app-4294967295.log"},
         {"app-2.log", "app-3.log"},
         "app-3.log"},
        {"app.log", 0, true, {"app-7.log"}, {"app-8.log"}, "app-8.log"},
        {"app.log", -3, true, {"app-7.log"}, {"app-7.log", "app.log"}, ""},
        {"app", 2, true, {"app-7", "app-8.log"}, {"app-7", "app-8", "app-8.log"}, "app-8"},
    };
    for (const auto& c : cases) {
        const TempDir dir;
        // The only "." that counts is in the file's own name.
        const std::string folder = fs::canonical(dir.path()) / "log.d";
        fs::create_directory(folder);
        for (const std::string& name : c.before) {
            WriteFile(folder + "/" + name, name);
        }
        WriteFile(folder + "/" + c.file, "current");
        char* newName;
        File_Rotate((folder + "/" + c.file).c_str(), c.keep, c.renumber, &newName);
        // The caller owns the returned name and must free it. It is null when the file was deleted
        // or left in place.
        const Owned<char> owned(newName);
        EXPECT_EQ(Names(folder), c.after) << c.file << c.keep << c.renumber;
        EXPECT_EQ(newName == nullptr ? "" : std::string(newName),
                  *c.newName == '\0' ? "" : folder + "/" + c.newName);
        if (newName != nullptr) {
            EXPECT_EQ(ReadFile(newName), "current");
        }
    }
}

// --- Finding

TEST(FileSearch, FoldersAreTriedInTurn) {
    const TempDir dir;
    // The results are compared as texts, so links in the path of the temporary folder are resolved
    // beforehand.
    const std::string root = fs::canonical(dir.path());
    for (const char* folder : {"/cwd/lib", "/opt"}) {
        fs::create_directories(root + folder);
    }
    // Relative folders count from cwd, so "lib" means cwd/lib.
    const std::string searchPath = root + "/opt;.;lib";
    const std::string cwd = root + "/cwd";
    // Each one found hides those before it.
    for (const char* where : {"/cwd/lib/tool", "/opt/tool", "/cwd/tool"}) {
        WriteFile(root + where, "");
        char* found;
        EXPECT_TRUE(File_FindFileInSearchPath("tool", searchPath.c_str(), cwd.c_str(), &found));
        EXPECT_EQ(Owned<char>(found).get(), root + where);
    }
    // The last argument may be null when the place found doesn't matter.
    EXPECT_TRUE(File_FindFileInSearchPath("lib/tool", "", cwd.c_str(), nullptr));
    EXPECT_FALSE(File_FindFileInSearchPath("./lib", cwd.c_str(), root.c_str(), nullptr));
    EXPECT_TRUE(File_FindFileInSearchPath((cwd + "/tool").c_str(), "", "", nullptr));

    setenv("WHERE", cwd.c_str(), 1);
    // The variable is expanded and the slash at the end dropped.
    EXPECT_EQ(Owned<char>(File_ExpandAndCheckDir("$WHERE/lib/")).get(), cwd + "/lib");
    // The path exists but is a file, which gives null just like a missing folder.
    EXPECT_EQ(File_ExpandAndCheckDir("$WHERE/tool"), nullptr);
}

TEST(FileSearch, PathsAreComparedAsTexts) {
    const TempDir dir;
    const std::string root = fs::canonical(dir.path());
    fs::create_directory(root + "/a");
    fs::create_directory_symlink("a", root + "/link");
    // A link in the middle is found although nothing exists behind it.
    EXPECT_TRUE(File_ContainSymLink((root + "/link/b/c").c_str()));
    EXPECT_TRUE(File_ContainSymLink((root + "/link").c_str()));
    EXPECT_FALSE(File_ContainSymLink((root + "/a/b").c_str()));
    // Links are resolved before the comparison: link/b becomes a/b, which starts with a.
    EXPECT_TRUE(File_IsSubPathOf((root + "/a").c_str(), (root + "/link/b").c_str()));
    EXPECT_TRUE(File_IsSubPathOf((root + "/a").c_str(), (root + "/ab").c_str()));
    EXPECT_FALSE(File_IsSubPathOf((root + "/a/b").c_str(), (root + "/a").c_str()));
}

}  // namespace
