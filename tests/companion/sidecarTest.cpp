/*
 * Checks that the small files kept beside a disk, its sidecars, follow the disk through child
 * creation, cloning, combining, renaming, growing and power failures. The disk's descriptor lists
 * them in its value "sidecars" as pairs of a key and a file name. Tests store text with Put and
 * read it back with Get, which open and close the sidecar by its key, while Files shows what the
 * list says and NumFiles what really lies in the folder. Disks are closed before they are renamed,
 * unlinked or grown, and opened again to see what was stored.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "base/owned.h"
#include "companion/diskLibSidecar.h"
#include "disk/sidecarsInt.h"
#include "support/chainFixture.h"
#include "support/storageLog.h"

namespace {

// Size, alignment and transfer length of what Put writes. Texts have to be shorter than this,
// since Get needs a zero byte behind them.
constexpr size_t block = 4096;

class SidecarTest : public ChainTest {
protected:
    // One block for each sidecar.
    void Put(DiskLibHandle disk, const std::string& key, const std::string& text) {
        ObjHandle object = 0;
        ASSERT_DISK_OK(DiskLib_SidecarCreate(disk, key.c_str(), block, SIDECAR_CREATE, &object));
        const Owned<char> data(static_cast<char*>(aligned_alloc(block, block)));
        // The copy below leaves out the terminator of the text, so the zeros supply it and also
        // fill the rest of the block.
        memset(data.get(), 0, block);
        memcpy(data.get(), text.data(), text.size());
        EXPECT_EQ(ObjLib_Pwrite(object, data.get(), block, 0), OBJLIB_SUCCESS);
        EXPECT_DISK_OK(DiskLib_SidecarClose(disk, key.c_str(), &object));
    }

    // Any failure to open gives "(none)", so a key that isn't listed and a listed file that is
    // gone look the same here. Files tells them apart.
    std::string Get(DiskLibHandle disk, const std::string& key) {
        ObjHandle object = 0;
        if (!DiskLibOk(DiskLib_SidecarOpen(disk, key.c_str(), SIDECAR_OPEN, &object))) {
            return "(none)";
        }
        uint64_t size = 0;
        EXPECT_DISK_OK(DiskLib_SidecarGetSize(disk, key.c_str(), &size));
        const Owned<char> data(static_cast<char*>(aligned_alloc(block, block)));
        memset(data.get(), 0, block);
        const ObjLibError error = ObjLib_Pread(object, data.get(), block, 0);
        // A sidecar of a full block is read whole. A shorter one, such as an empty file that was
        // made again, ends early and must say so.
        EXPECT_TRUE(size == block ? error == OBJLIB_SUCCESS : error == OBJLIB_READ_EOF);
        EXPECT_DISK_OK(DiskLib_SidecarClose(disk, key.c_str(), &object));
        // The string ends at the first zero byte, which drops the padding that Put wrote.
        return data.get();
    }

    std::map<std::string, std::string> Files(DiskLibHandle disk) {
        std::map<std::string, std::string> files;
        // The lambda captures nothing, because it has to become a plain function pointer. The map
        // travels through the data argument instead.
        const auto add = [](void* data, const char* key, const char* path, uint32_t, uint32_t) {
            (*static_cast<decltype(files)*>(data))[key] = path;
        };
        EXPECT_DISK_OK(DiskLib_SidecarEnum(disk, add, &files));
        return files;
    }

    // Counts the files of all disks in the folder, so one that was left behind or removed by
    // mistake shows up whichever disk it belonged to.
    size_t NumFiles() {
        size_t count = 0;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            count += entry.path().extension() == ".vmfd" ? 1 : 0;
        }
        return count;
    }

    void ExpectBoth(DiskLibHandle disk) {
        // The keys are spelled otherwise than in Put, "FilterA" for "filterA": they are compared
        // without regard to case.
        EXPECT_EQ(Get(disk, "FilterA"), "data of a");
        EXPECT_EQ(Get(disk, "filterb"), "data of b");
    }
};

TEST_F(SidecarTest, GoWhereTheirDiskGoes) {
    for (const bool encrypted : {false, true}) {
        SCOPED_TRACE(encrypted);
        CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE, encrypted);
        DiskLibHandle disk = OpenChain("disk");
        Put(disk, "filterA", "data of a");
        Put(disk, "filterB", "data of b");
        EXPECT_EQ(Files(disk).size(), 2u);
        // Reads the file past the library. The text must be visible in it for a plain disk and
        // must not be for an encrypted one. The map is indexed with the exact spelling, as it does
        // tell upper from lower case.
        std::ifstream file(Files(disk)["filterA"]);
        const std::string stored(std::istreambuf_iterator<char>(file), {});
        EXPECT_EQ(stored.find("data of a") != std::string::npos, !encrypted);
        // With CREATE_NO_FILTERS cleared the child gets sidecars of its own, copied from its
        // parent.
        ASSERT_DISK_OK(CreateChild(
            disk, "child", [](DiskLibCreateParam* child) { child->flags &= ~CREATE_NO_FILTERS; }));
        EXPECT_DISK_OK(DiskLib_Close(disk));

        disk = OpenChain("child");
        ExpectBoth(disk);
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, Path("copy"), 0);
        if (encrypted) {
            Encrypt(&param);
            param.flags |= CREATE_CHANGE_CONFIG;
        }
        ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_SidecarDelete(disk, "filterA"));
        EXPECT_EQ(Get(disk, "filterA"), "(none)");
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Two files each for the disk, the child and the copy, less the one just deleted from the
        // child: 2 + 2 + 2 - 1 = 5. The parent's filterA must not go with the child's.
        EXPECT_EQ(NumFiles(), 5u);
        disk = OpenChain("child", OPEN_LOCK | OPEN_MULTIWRITER);
        Put(disk, "filterA", "newer");
        // Merges the child into its parent, and the child's newer filterA has to replace the
        // parent's.
        EXPECT_DISK_OK(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        EXPECT_DISK_OK(DiskLib_Unlink(Path("child").c_str(), ring));
        // The child took its own two files with it, which leaves two of the disk and two of the
        // copy.
        EXPECT_EQ(NumFiles(), 4u);
        disk = OpenChain("disk");
        EXPECT_EQ(Get(disk, "filterA"), "newer");
        EXPECT_EQ(Get(disk, "filterB"), "data of b");
        EXPECT_DISK_OK(DiskLib_Close(disk));

        ASSERT_DISK_OK(DiskLib_Rename(Path("copy").c_str(), Path("moved").c_str(), ring));
        disk = OpenChain("moved");
        ExpectBoth(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        EXPECT_DISK_OK(DiskLib_Unlink(Path("moved").c_str(), ring));

        ASSERT_DISK_OK(
            DiskLib_Grow(Path("disk").c_str(), ring, capacity + 1280, false, nullptr, nullptr));
        disk = OpenChain("disk");
        EXPECT_EQ(Get(disk, "filterA"), "newer");
        // Growing kept both sidecars and left no extra file. Those of the moved copy went when it
        // was unlinked.
        EXPECT_EQ(NumFiles(), 2u);
        EXPECT_DISK_OK(DiskLib_SidecarDeleteAll(disk));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        EXPECT_EQ(NumFiles(), 0u);
        EXPECT_DISK_OK(DiskLib_Unlink(Path("disk").c_str(), ring));
    }
}

// Disks whose names differ only in what a sidecar's name leaves out.
TEST_F(SidecarTest, NobodyTakesTheFilesOfOthers) {
    // The name is made of the disk's path without its extension, 16 hexadecimal digits in place of
    // the key, and the sidecar extension.
    EXPECT_STREQ(Owned<char>(DiskLib_SidecarMakeFileName("/ds/vm/disk.kelp", "abc")).get(),
                 "/ds/vm/disk-bcd00cc3ef982ab0.vmfd");
    // All three would ask for the same sidecar name: the last two become a_b without their
    // extensions, and a comma can't stand in the list, where it separates key and file.
    const std::string names[] = {folder / "a,b.qld", folder / "a_b.qld", folder / "a_b.old"};
    for (const std::string& name : names) {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, name, capacity);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(name);
        // Each sidecar holds the name of its own disk, so a mix-up shows in the text.
        Put(disk, "key", name);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    EXPECT_EQ(NumFiles(), 3u);
    // The new name again differs just in its extension, so the sidecar must avoid the files of the
    // others while it moves.
    const std::string renamed = folder / "a_b.new";
    ASSERT_DISK_OK(DiskLib_Rename(names[1].c_str(), renamed.c_str(), nullptr));
    ASSERT_DISK_OK(DiskLib_Unlink(names[2].c_str(), nullptr));
    DiskLibHandle disk = Open(names[0]);
    EXPECT_EQ(Get(disk, "key"), names[0]);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(renamed);
    // The text was written before the rename and still holds the old name.
    EXPECT_EQ(Get(disk, "key"), names[1]);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(NumFiles(), 2u);
}

TEST_F(SidecarTest, ReadsTheListAsItIsWritten) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    struct Case {
        const char* value;
        std::map<std::string, std::string> files;  // none: refused
    };
    // Blanks around names and empty entries are ignored, and a folder in a file name is dropped:
    // ../../x.vmfd means x.vmfd beside the disk. Refused are keys that differ only in case, an
    // entry without a file, and the files of the disk itself.
    const Case cases[] = {
        {"a,x.vmfd; b , y.vmfd;;", {{"a", folder / "x.vmfd"}, {"b", folder / "y.vmfd"}}},
        {"a,../../x.vmfd", {{"a", folder / "x.vmfd"}}},
        {"a,x.vmfd;A,y.vmfd", {}},
        {"a,x.vmfd;b", {}},
        {"a,disk.qld", {}},
        {"a,disk-flat.qld", {}},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.value);
        // A refused list must not keep the disk from opening, since the next case opens it to
        // replace the value.
        DiskLibHandle disk = Open(Path("disk"), OPEN_NOIO);
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "sidecars", one.value));
        if (one.files.empty()) {
            EXPECT_EQ(DiskLib_SidecarInit(disk), DISKLIB_INVAL);
            ObjHandle object = 0;
            // The list is bad as well, but a handle opened without I/O has to be told that first.
            EXPECT_EQ(DiskLib_SidecarCreate(disk, "new", 0, SIDECAR_CREATE, &object), DISKLIB_NOIO);
        } else {
            // None of these files exists, so listing must report names without opening them.
            EXPECT_EQ(Files(disk), one.files);
        }
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(SidecarTest, RefusesWhatDoesNotFit) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("disk");
    Put(disk, "key", "data");
    ObjHandle object = 0;
    // These keys would not come back from the list as they went in: blanks at the ends are
    // trimmed, and commas and semicolons separate.
    for (const char* key : {"", " key", "key ", "x,disk-flat.qld", "a;b"}) {
        EXPECT_EQ(DiskLib_SidecarCreate(disk, key, 0, SIDECAR_CREATE, &object), DISKLIB_INVAL);
    }
    EXPECT_EQ(DiskLib_SidecarCreate(disk, "KEY", 0, SIDECAR_CREATE, &object), DISKLIB_FILEEXISTS);
    EXPECT_EQ(DiskLib_SidecarCreate(disk, "new", 0, SIDECAR_OPEN, &object), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_SidecarOpen(disk, "new", SIDECAR_OPEN, &object), DISKLIB_FILENOTFOUND);
    EXPECT_EQ(DiskLib_SidecarExists(disk, "new", nullptr), DISKLIB_FILENOTFOUND);

    // A file that is missing can be made again, one that can't be opened is left alone.
    const std::string path = Files(disk)["key"];
    // Removes the file behind the library's back, so its entry stays in the list.
    ASSERT_EQ(unlink(path.c_str()), 0);
    EXPECT_EQ(Get(disk, "key"), "(none)");
    ASSERT_DISK_OK(DiskLib_SidecarOpen(disk, "key", SIDECAR_OPEN_OR_RECREATE, &object));
    // A handle that doesn't belong to the key is refused, and the sidecar stays open for the right
    // one to close below.
    ObjHandle other = object + 1;
    EXPECT_EQ(DiskLib_SidecarClose(disk, "key", &other), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_SidecarClose(disk, "key", &object));
    // 5000 is no multiple of a block, and the size must be kept to the byte.
    ASSERT_DISK_OK(DiskLib_SidecarCreate(disk, "zeroed", 5000, SIDECAR_CREATE_ZEROED, &object));
    uint64_t size = 0;
    EXPECT_DISK_OK(DiskLib_SidecarGetSize(disk, "zeroed", &size));
    EXPECT_EQ(size, 5000u);
    EXPECT_DISK_OK(DiskLib_SidecarTruncate(disk, "zeroed", 100));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = OpenChain("disk", OPEN_LOCK | OPEN_RDONLY);
    EXPECT_EQ(DiskLib_SidecarCreate(disk, "new", 0, SIDECAR_CREATE, &object), DISKLIB_RDONLY);
    // The key exists, so the refusal comes from the read-only handle and not from a missing entry.
    EXPECT_EQ(DiskLib_SidecarDelete(disk, "key"), DISKLIB_RDONLY);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// A disk that names a missing sidecar could have no children.
TEST_F(SidecarTest, PowerFailuresLeaveNoDiskWithoutItsSidecars) {
    std::mt19937_64 random(1);
    for (const bool deletes : {false, true}) {
        CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
        DiskLibHandle disk = OpenChain("disk");
        Put(disk, "key", "data");
        // Started after Put, so that the points of failure below all lie in the deletion or the
        // rename and the close.
        StorageLog log(folder.path());
        if (deletes) {
            ASSERT_DISK_OK(DiskLib_SidecarDelete(disk, "key"));
        }
        ASSERT_DISK_OK(DiskLib_Close(disk));
        if (!deletes) {
            ASSERT_DISK_OK(DiskLib_Rename(Path("disk").c_str(), Path("new").c_str(), nullptr));
        }
        for (int i = 0; i < 40; i++) {
            // From 0 up to and including the number of events, so the states before the first and
            // after the last are tried too.
            const size_t events = random() % (log.Count() + 1);
            SCOPED_TRACE(testing::Message() << deletes << ", " << events);
            const TempDir after;
            log.Restore(events, random, after.path());
            // A rename may be cut off with the disk under either name. Whichever one opens has to
            // bring its sidecar.
            for (const char* name : {"disk.qld", "new.qld"}) {
                disk = nullptr;
                if (DiskLibOk(DiskLib_Open((after / name).c_str(), OPEN_LOCK, nullptr, &disk))) {
                    const std::string text = Get(disk, "key");
                    // An interrupted deletion may leave the sidecar whole or the list empty. An
                    // entry whose file is gone reads as "(none)" with a list that isn't empty, and
                    // fails.
                    EXPECT_TRUE(text == "data" || (deletes && Files(disk).empty())) << text;
                    ASSERT_DISK_OK(DiskLib_Close(disk));
                }
            }
        }
        ASSERT_DISK_OK(DiskLib_Unlink(Path(deletes ? "disk" : "new").c_str(), nullptr));
    }
}

TEST_F(SidecarTest, CopiesAreWholeOrNotThere) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    CreateBase("other", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("disk");
    DiskLibHandle other = OpenChain("other");
    Put(disk, "hrbmdsidecar1", "about the disk");
    Put(disk, "key", "data");
    Put(other, "key", "its own");
    // Goes on until the last report, where done equals all, and cancels there: the latest moment
    // at which the target must still be unchanged.
    const auto cancel = [](void*, uint64_t done, uint64_t all) { return done < all; };
    EXPECT_EQ(DiskLib_SidecarCloneWithDstHandle(disk, other, cancel, nullptr), DISKLIB_CANCELLED);
    EXPECT_EQ(NumFiles(), 3u);
    EXPECT_EQ(Get(other, "key"), "its own");
    // Copies hrbmdsidecar1 but passes over key, which the full copy further down then replaces.
    EXPECT_DISK_OK(DiskLibSidecarClone(disk, other, nullptr, nullptr, SidecarCopy::Metadata));
    EXPECT_EQ(Get(other, "key"), "its own");
    EXPECT_EQ(Get(other, "hrbmdsidecar1"), "about the disk");
    EXPECT_DISK_OK(DiskLib_SidecarCloneWithDstHandle(disk, other, nullptr, nullptr));
    EXPECT_EQ(Get(other, "key"), "data");
    // Two for each disk. The file that held "its own" is gone.
    EXPECT_EQ(NumFiles(), 4u);

    // A disk whose descriptor was copied names the other's files.
    char* value = nullptr;
    EXPECT_DISK_OK(DiskLib_DBGet(disk, "sidecars", &value));
    EXPECT_DISK_OK(DiskLib_Close(other));
    other = Open(Path("other"), OPEN_NOIO);
    // Both disks are in one folder, so the same names in the list now lead to the files of the
    // first disk.
    EXPECT_DISK_OK(DiskLib_DBSet(other, "sidecars", Owned<char>(value).get()));
    EXPECT_DISK_OK(DiskLib_Close(other));
    EXPECT_DISK_OK(DiskLib_SidecarClone(disk, Path("other").c_str(), nullptr, nullptr, nullptr));
    // Replacing the target's entries must not delete the files they name, as those are the
    // source's.
    EXPECT_EQ(Get(disk, "key"), "data");

    DiskLibSidecarRecryptOutInfo info;
    CreateBase("secret", DISKLIB_CREATE_MONOLITHIC_SPARSE, true);
    EXPECT_DISK_OK(
        DiskLibSidecarRecrypt(disk, Path("disk").c_str(), ring, nullptr, nullptr, &info));
    EXPECT_EQ(info.newPaths.size(), 2u);
    std::ifstream file(info.newPaths[1]);
    const std::string stored(std::istreambuf_iterator<char>(file), {});
    EXPECT_EQ(stored.find("data"), std::string::npos);
    // A file that is empty or can't be read would pass the check above, so this one makes sure
    // that something encrypted was stored.
    EXPECT_TRUE(stored.starts_with("ENCOBJBE"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
