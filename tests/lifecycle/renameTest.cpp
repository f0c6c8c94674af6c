/*
 * Renames, moves and deletes virtual disks of several formats, plain and encrypted, and checks
 * that a disk's files go together and stay readable. A disk is created in folder a and filled
 * through a DiskModel that keeps the expected contents; later the disk is opened by its current
 * path and compared with the model. Counting directory entries shows whether a file was left
 * behind. Where an operation has to fail, a picture of the folder tree is compared with one from
 * before. One table lists the formats, another the things that stand in the way of a rename.
 */
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

#include "support/diskFixture.h"

namespace {

namespace fs = std::filesystem;

constexpr uint64_t capacity = 20480;

struct Kind {
    const char* name;
    DiskLibCreateType type;
    // Directory entries that the disk takes up, its descriptor included. With a splitSize of 5120
    // the 20480 sectors make 4 data files, and the descriptor is the fifth.
    size_t files;
    void (*adjust)(DiskLibCreateParam* param);
};

void Nothing(DiskLibCreateParam*) {}

// Some tests pick entries by position: kinds[1] for a disk with several data files and kinds[3]
// for the base of a chain. A new kind belongs at the end, or those indexes have to follow.
constexpr Kind kinds[] = {
    {"monolithicSparse", DISKLIB_CREATE_MONOLITHIC_SPARSE, 2, Nothing},
    {"twoGbMaxExtentSparse", DISKLIB_CREATE_TWOGB_SPARSE, 5,
     [](DiskLibCreateParam* param) { param->splitSize = 5120; }},
    {"streamOptimized", DISKLIB_CREATE_STREAM_OPTIMIZED, 1, Nothing},
    {"monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT, 2, Nothing},
    {"twoGbMaxExtentFlat", DISKLIB_CREATE_TWOGB_FLAT, 5,
     [](DiskLibCreateParam* param) { param->splitSize = 5120; }},
    {"legacySparse", DISKLIB_CREATE_LEGACY_SPARSE, 1,
     [](DiskLibCreateParam* param) { param->adapterType = DISKLIB_ADAPTER_BUSLOGIC; }},
};

class RenameTest : public DiskTest {
protected:
    RenameTest() {
        for (const char* name : {"a", "b"}) {
            fs::create_directory(folder / name);
        }
    }

    std::string Path(const std::string& name) {
        return folder / name + ".qld";
    }

    // Opens the disk again to fill it, so that the data has gone through a close before the test
    // goes on. A failed ASSERT leaves this helper but not the calling test.
    void Create(const Kind& kind, const std::string& path, bool encrypted, DiskModel* model) {
        DiskLibCreateParam param = Param(kind.type, path, model->data.size() / DISKLIB_SECTOR_SIZE);
        kind.adjust(&param);
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path, OPEN_LOCK, Keys(encrypted));
        ASSERT_NE(disk, nullptr);
        // This format is written from front to back, so random places are no choice for it.
        if (kind.type == DISKLIB_CREATE_STREAM_OPTIMIZED) {
            model->WriteInOrder(disk);
        } else {
            model->WriteRandomly(disk, 30);
        }
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    void ExpectHolds(const std::string& path, DiskModel* model, KeySafeUserRing* keys,
                     DiskLibOpenFlags flags = 0) {
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_RDONLY | flags, keys);
        ASSERT_NE(disk, nullptr);
        model->ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    KeySafeUserRing* Keys(bool encrypted) {
        return encrypted ? ring : nullptr;
    }

    // Every file, small ones with their contents.
    std::map<std::string, std::string> Everything() {
        std::map<std::string, std::string> result;
        for (const auto& entry : fs::recursive_directory_iterator(folder.path())) {
            // The lookup already makes the entry, so folders, big files and dangling links count
            // by their names, although their text stays empty.
            std::string& text = result[entry.path()];
            // The first test is false for a link that leads nowhere, so its size isn't asked for,
            // which would throw.
            if (entry.is_regular_file() && entry.file_size() < 10000) {
                std::ifstream file(entry.path());
                // Reads up to the first zero byte: a text comes in whole, a small binary file just
                // to there.
                std::getline(file, text, '\0');
            }
        }
        return result;
    }

    // A new folder on another file system, or nothing.
    std::string MakeFolderElsewhere() const {
        std::string path = "/dev/shm/quellixer-XXXXXX";
        struct stat here;
        struct stat there;
        if (mkdtemp(path.data()) == nullptr) {
            return "";
        }
        // The test's own folder may lie on the same file system, where a move would be a plain
        // rename. Different device numbers rule that out.
        if (stat(folder.path().c_str(), &here) == 0 && stat(path.c_str(), &there) == 0 &&
            here.st_dev != there.st_dev) {
            return path;
        }
        fs::remove(path);
        return "";
    }

    static size_t FilesIn(const std::string& path) {
        return std::distance(fs::directory_iterator(path), fs::directory_iterator());
    }
};

TEST_F(RenameTest, EveryKindTakesAllItsFilesAlong) {
    for (const Kind& kind : kinds) {
        for (const bool encrypted : {false, true}) {
            if (encrypted && kind.type == DISKLIB_CREATE_LEGACY_SPARSE) {
                continue;
            }
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            DiskModel model(capacity, 1);
            Create(kind, Path("a/disk"), encrypted, &model);
            std::string path = Path("a/disk");
            // First a new name in the same folder, then another folder, then back to the first
            // name, which is free again if the earlier renames left nothing there.
            for (const char* next : {"a/other name", "b/disk", "a/disk"}) {
                SCOPED_TRACE(next);
                ASSERT_DISK_OK(DiskLib_Rename(path.c_str(), Path(next).c_str(), Keys(encrypted)));
                path = Path(next);
                ExpectHolds(path, &model, Keys(encrypted));
                EXPECT_EQ(FilesIn(fs::path(path).parent_path()), kind.files);
                EXPECT_EQ(FilesIn(folder / "a") + FilesIn(folder / "b"), kind.files);
            }
            EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), Keys(encrypted)));
            EXPECT_EQ(FilesIn(folder / "a"), 0U);
        }
    }
}

TEST_F(RenameTest, DeletingTakesTheDisksOwnFilesOnly) {
    DiskModel model(capacity, 6);
    Create(kinds[1], Path("a/disk"), false, &model);
    const std::string stranger = folder / "b/file";
    WriteFile(stranger, "x");
    DiskLibHandle disk = Open(Path("a/disk"));
    ASSERT_NE(disk, nullptr);
    // These keys name a file that isn't part of the disk. Unlink must not follow them, which the
    // check of that file's contents shows later.
    for (const char* key : {"nativeCopyPrepareID", "objectParentUri", "consolidateAbandonedFile"}) {
        EXPECT_DISK_OK(DiskLib_DBSet(disk, key, stranger.c_str()));
    }
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "deletable", "false"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    const auto before = Everything();
    EXPECT_EQ(DiskLib_Unlink(Path("a/disk").c_str(), nullptr), DISKLIB_MARKEDASNODELETE);
    EXPECT_EQ(Everything(), before);

    disk = Open(Path("a/disk"));
    ASSERT_NE(disk, nullptr);
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "deletable", "true"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_TRUE(fs::remove(folder / "a/disk-s002.qld"));
    // Of a shrink and a grow that were killed.
    for (const char* name : {"a/disk-s001.qld", "a/disk.qld"}) {
        WriteFile(folder / name + diskLibMiscOptions.tmpSuffix, "left");
    }
    EXPECT_DISK_OK(DiskLib_Unlink(Path("a/disk").c_str(), nullptr));
    EXPECT_EQ(FilesIn(folder / "a"), 0U);
    EXPECT_EQ(ReadFile(stranger), "x");

    // 240 letters and .qld make 244 characters, and -s001 in a data file's name brings it to 249.
    // Linux allows 255, so just 6 are left for a suffix like that of the temporary files, and the
    // delete has to cope with that.
    const std::string longName = Path("a/" + std::string(240, 'n'));
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, longName, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Unlink(longName.c_str(), nullptr));
    EXPECT_EQ(FilesIn(folder / "a"), 0U);
}

// Such a text can't be changed, so that it has to stay where its names lead to the data.
TEST_F(RenameTest, AnOldTextStaysBesideItsData) {
    DiskModel model(capacity, 5);
    WriteFile(folder / "a/data.img", std::string(model.data.size(), '\0'));
    const std::string text =
        "DRIVETYPE scsi\nCYLINDERS 10\nHEADS 64\nSECTORS 32\nACCESS \"data.img\" 0 20480\n";
    WriteFile(Path("a/disk"), text);
    DiskLibHandle disk = Open(Path("a/disk"));
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 10);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // In folder b the relative name data.img would lead nowhere, so the rename is refused. Within
    // folder a it stays true, and that rename works.
    EXPECT_EQ(DiskLib_Rename(Path("a/disk").c_str(), Path("b/disk").c_str(), nullptr),
              DISKLIB_NOTSUPPORTED);
    ExpectHolds(Path("a/disk"), &model, nullptr);
    ASSERT_DISK_OK(DiskLib_Rename(Path("a/disk").c_str(), Path("a/other").c_str(), nullptr));
    ExpectHolds(Path("a/other"), &model, nullptr);
    EXPECT_EQ(FilesIn(folder / "a"), 2U);
}

// Moving to another file system takes a copy.
TEST_F(RenameTest, EveryKindMovesToAnotherFileSystem) {
    const std::string elsewhere = MakeFolderElsewhere();
    if (elsewhere.empty()) {
        GTEST_SKIP() << "no other file system";
    }
    for (const Kind& kind : kinds) {
        for (const bool encrypted : {false, true}) {
            if (kind.type == DISKLIB_CREATE_LEGACY_SPARSE) {
                continue;
            }
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            DiskModel model(capacity, 3);
            Create(kind, Path("a/disk"), encrypted, &model);
            const std::string path = elsewhere + "/disk.qld";
            EXPECT_EQ(DiskLib_Rename(Path("a/disk").c_str(), path.c_str(), Keys(encrypted)),
                      DISKLIB_X_FS);
            // The progress callback returns false, which cancels. The begun copy must be gone from
            // the target, and the source must still hold everything.
            EXPECT_EQ(DiskLib_Move(
                          Path("a/disk").c_str(), path.c_str(), Keys(encrypted),
                          [](void*, uint64_t, uint64_t) { return false; }, nullptr),
                      DISKLIB_CANCELLED);
            EXPECT_EQ(FilesIn(elsewhere), 0U);
            ExpectHolds(Path("a/disk"), &model, Keys(encrypted));
            ASSERT_DISK_OK(DiskLib_Move(Path("a/disk").c_str(), path.c_str(), Keys(encrypted),
                                        nullptr, nullptr));
            EXPECT_EQ(FilesIn(folder / "a"), 0U);
            ExpectHolds(path, &model, Keys(encrypted));
            EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), Keys(encrypted)));
        }
    }
    // fs::remove takes a folder only if it's empty and throws otherwise, so a forgotten file fails
    // the test here.
    EXPECT_TRUE(fs::remove(elsewhere)) << "something was left";
}

TEST_F(RenameTest, AChainMovesLinkByLink) {
    const std::string elsewhere = MakeFolderElsewhere();
    for (const bool encrypted : {false, true}) {
        SCOPED_TRACE(encrypted ? "encrypted" : "plain");
        DiskModel model(capacity, 4);
        Create(kinds[3], Path("a/base"), encrypted, &model);
        DiskLibHandle base = Open(Path("a/base"), OPEN_LOCK, Keys(encrypted));
        ASSERT_NE(base, nullptr);
        const std::string childPath = Path("a/child");
        DiskLibCreateParam param = {};
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(base, childPath.c_str(), &param));
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_CreateChild(base, &param, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(base));
        DiskLibHandle child = Open(childPath, OPEN_LOCK | OPEN_PARENT, Keys(encrypted));
        ASSERT_NE(child, nullptr);
        model.WriteRandomly(child, 10);
        EXPECT_DISK_OK(DiskLib_Close(child));

        std::string at = folder / "a";
        for (const std::string& to : {std::string(folder / "b"), elsewhere}) {
            // The child goes first, so for a while it lies in another folder than its parent. Both
            // moves have to leave the link between them right; the chain is opened once both have
            // arrived.
            for (const char* name : {"/child.qld", "/base.qld"}) {
                ASSERT_DISK_OK(DiskLib_Move((at + name).c_str(), (to + name).c_str(),
                                            Keys(encrypted), nullptr, nullptr));
            }
            at = to;
            ExpectHolds(at + "/child.qld", &model, Keys(encrypted), OPEN_PARENT);
            if (elsewhere.empty()) {
                break;
            }
        }
        EXPECT_DISK_OK(DiskLib_Unlink((at + "/child.qld").c_str(), Keys(encrypted)));
        EXPECT_DISK_OK(DiskLib_Unlink((at + "/base.qld").c_str(), Keys(encrypted)));
    }
    EXPECT_TRUE(elsewhere.empty() || fs::remove(elsewhere)) << "something was left";
}

// Something that keeps a disk from getting another name, or from being deleted.
struct Obstacle {
    const char* name;
    void (*put)(const fs::path& folder);
    void (*remove)(const fs::path& folder);
    // False if the obstacle stops a delete as well. Such an obstacle also needs root, and the test
    // skips it otherwise.
    bool deletable;
};

constexpr uid_t nobody = 65534;

// Makes writes past the given size fail. The signal is ignored because its default action would
// end the process. Only the soft limit changes, so a later call with RLIM_INFINITY can raise it
// again, as far as the hard limit.
void LimitFiles(rlim_t bytes) {
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = std::min(bytes, limit.rlim_max);
    setrlimit(RLIMIT_FSIZE, &limit);
}

// Lets another user work in folders where everybody may only remove what is his own.
void BecomeNobody(const fs::path& folder) {
    for (const fs::path& path : {folder, folder / "a", folder / "b"}) {
        ASSERT_EQ(chmod(path.c_str(), 01777), 0);
    }
    for (const auto& entry : fs::directory_iterator(folder / "a")) {
        ASSERT_EQ(chmod(entry.path().c_str(), 0666), 0);
        // One data file stays with root. The others belong to the new user, so a rename or delete
        // could begin with them and then get stuck in the middle.
        if (entry.path().filename() != "disk-s003.qld") {
            ASSERT_EQ(chown(entry.path().c_str(), nobody, nobody), 0);
        }
    }
    // Changes just the effective user; the real one stays root, which allows the seteuid(0) that
    // ends this obstacle.
    ASSERT_EQ(seteuid(nobody), 0);
}

// A blocked second or third data file makes a rename fail where others could have been moved
// already, so it has to look first or take its steps back. The last entry must stay last: its
// chmod and chown aren't undone, just the change of the user is.
constexpr Obstacle obstacles[] = {
    {"a file with the new name", [](const fs::path& f) { std::ofstream(f / "b/disk.qld") << "x"; },
     [](const fs::path& f) { fs::remove(f / "b/disk.qld"); }, true},
    {"a file with the name of a data file",
     [](const fs::path& f) { std::ofstream(f / "b/disk-s002.qld") << "x"; },
     [](const fs::path& f) { fs::remove(f / "b/disk-s002.qld"); }, true},
    {"a link that leads nowhere",
     [](const fs::path& f) { fs::create_symlink("nowhere", f / "b/disk-s003.qld"); },
     [](const fs::path& f) { fs::remove(f / "b/disk-s003.qld"); }, true},
    {"no folder", [](const fs::path& f) { fs::remove(f / "b"); },
     [](const fs::path& f) { fs::create_directory(f / "b"); }, true},
    {"no room for a descriptor", [](const fs::path&) { LimitFiles(300); },
     [](const fs::path&) { LimitFiles(RLIM_INFINITY); }, true},
    {"a data file that is somebody else's", BecomeNobody,
     [](const fs::path&) { ASSERT_EQ(seteuid(0), 0); }, false},
};

TEST_F(RenameTest, WhatFailsLeavesTheDiskAsItWas) {
    DiskModel model(capacity, 2);
    Create(kinds[1], Path("a/disk"), false, &model);
    for (const Obstacle& obstacle : obstacles) {
        if (!obstacle.deletable && geteuid() != 0) {
            continue;
        }
        SCOPED_TRACE(obstacle.name);
        obstacle.put(folder.path());
        const auto before = Everything();
        EXPECT_FALSE(
            DiskLibOk(DiskLib_Rename(Path("a/disk").c_str(), Path("b/disk").c_str(), nullptr)));
        if (!obstacle.deletable) {
            EXPECT_FALSE(DiskLibOk(DiskLib_Unlink(Path("a/disk").c_str(), nullptr)));
        }
        // Read before the obstacle goes, since removing it changes the tree. The disk is opened
        // again only after the size limit and the user are back to normal.
        const auto after = Everything();
        obstacle.remove(folder.path());
        EXPECT_EQ(after, before);
        ExpectHolds(Path("a/disk"), &model, nullptr);
    }
    EXPECT_DISK_OK(DiskLib_Rename(Path("a/disk").c_str(), Path("b/disk").c_str(), nullptr));
    ExpectHolds(Path("b/disk"), &model, nullptr);
}

}  // namespace
