// Disks whose data lies in objects of the storage, and which change those.
#include <algorithm>
#include <filesystem>

#include "base/ddb.h"
#include "base/owned.h"
#include "disk/diskLibNative.h"
#include "disk/diskLibObjectsInt.h"
#include "support/brelStore.h"
#include "support/chainFixture.h"

namespace {

class StorageObjectsTest : public ChainTest {
protected:
    // A disk over a new object with these contents, which takes no other descriptor lines than its
    // own. `keys` go to its database.
    std::string Make(const std::string& name, char contents, const std::string& keys = "",
                     const std::string& contentID = "0000000a") {
        const std::string data(sectors * DISKLIB_SECTOR_SIZE, contents);
        // A parentCID of ffffffff says in this format that there is no parent. The keys are
        // appended unchanged, so a caller passes complete lines with their ddb. prefix and line
        // end.
        WriteFile(Path(name),
                  "version=1\nCID=" + contentID + "\nparentCID=ffffffff\ncreateType=\"garn\"\nRW " +
                      std::to_string(sectors) + " GARN \"" + store.Add(data) + "\"\n" + keys);
        return Path(name);
    }
    std::string ObjectOf(const std::string& path) {
        char* text = nullptr;
        EXPECT_DISK_OK(DiskLib_GetObjectIdByFilename(path.c_str(), nullptr, &text));
        return Take(text);
    }
    // Takes over a text that the library allocated and frees it. Null becomes (none), so that a
    // key that isn't there can be compared like any value.
    static std::string Take(char* text) {
        const Owned<char> owned(text);
        return owned != nullptr ? owned.get() : "(none)";
    }
    std::string Get(const std::string& path, const char* key) {
        DiskLibHandle disk = Open(path, OPEN_INFO_ONLY);
        char* text = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, key, &text));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return Take(text);
    }
    void WriteTo(const std::string& path, uint64_t sector, char value) {
        DiskLibHandle disk = Open(path);
        const std::string data(DISKLIB_SECTOR_SIZE, value);
        EXPECT_DISK_OK(DiskLib_Write(disk, sector, 1, data.data(), nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    char ReadFrom(const std::string& path, uint64_t sector) {
        DiskLibHandle disk = Open(path);
        // Filled with blanks first, so that a read which delivers nothing can't pass for one of
        // the letters that the tests write.
        std::string data(DISKLIB_SECTOR_SIZE, ' ');
        EXPECT_DISK_OK(DiskLib_Read(disk, sector, 1, data.data(), nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return data[0];
    }
    void FailAt(const std::string& operation, ObjLibError error = OBJLIB_INVALID) {
        // The hook goes on failing the named operation until a test sets it back to nullptr. It
        // copies both arguments, because it outlives this call.
        store.interfere = [=](const std::string& name) {
            return name == operation ? error : OBJLIB_SUCCESS;
        };
    }
    size_t NumObjects() const {
        // This id needs no object behind it; it serves to find the folder of the store's files,
        // whose entries are then counted.
        const std::filesystem::path any(store.FileOf("brel://x"));
        return std::distance(std::filesystem::directory_iterator(any.parent_path()), {});
    }

    static constexpr uint64_t sectors = 16;
    BrelStore store;
};

TEST_F(StorageObjectsTest, ADiskTellsAndChangesItsObject) {
    const std::string path = Make("disk", 'a');
    const std::string first = ObjectOf(path);
    const std::string other = store.Add(std::string(sectors * DISKLIB_SECTOR_SIZE, 'b'));
    DiskLibHandle disk = Open(path, OPEN_NOIO);
    // With false the descriptor just points to the other object, whose b is then read. The calls
    // with true give the object itself a new id, under which its contents stay the same.
    EXPECT_DISK_OK(DiskLib_SetObjectId(disk, other.c_str(), false));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(ObjectOf(path), other);
    EXPECT_EQ(ReadFrom(path, 0), 'b');

    // The object gets another id, or the disk keeps the old one.
    disk = Open(path, OPEN_NOIO);
    FailAt("SetObjectId");
    // When the store refuses, the descriptor must not change either: the open handle still tells
    // the old id, and the same call works once the hook is gone.
    EXPECT_EQ(DiskLib_SetObjectId(disk, "brel://new", true), DISKLIB_INVAL);
    char* text = nullptr;
    EXPECT_DISK_OK(DiskLib_GetObjectId(disk, &text));
    EXPECT_EQ(Take(text), other);
    store.interfere = nullptr;
    EXPECT_DISK_OK(DiskLib_SetObjectId(disk, "brel://new", true));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(ReadFrom(path, 0), 'b');

    EXPECT_DISK_OK(DiskLib_DemoteWritableSnapshot(path.c_str()));
    EXPECT_EQ(store.demoted, std::vector<std::string>{"brel://new"});
}

TEST_F(StorageObjectsTest, ExtentsAreListedAndFilesToldApart) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_FLAT, Path("split"), 100);
    // 100 sectors in parts of 40 make extents of 40, 40 and 20, so the callback comes three times,
    // with count 3 and with index 0, 1 and 2.
    param.splitSize = 40;
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    const std::string split = Path("split");
    const std::string object = Make("object", 'a');
    std::vector<uint32_t> seen;
    const auto note = [](void* data, const char*, uint32_t count, uint32_t index) {
        EXPECT_EQ(index, static_cast<std::vector<uint32_t>*>(data)->size());
        static_cast<std::vector<uint32_t>*>(data)->push_back(count);
    };
    EXPECT_DISK_OK(DiskLib_EnumExtentsFilesOnly(split.c_str(), nullptr, note, &seen));
    EXPECT_EQ(seen, (std::vector<uint32_t>{3, 3, 3}));
    // A disk over an object has no extent files, so neither this call nor the one with a handle
    // adds to the three entries.
    EXPECT_DISK_OK(DiskLib_EnumExtentsFilesOnly(object.c_str(), nullptr, note, &seen));
    EXPECT_EQ(seen.size(), 3);
    DiskLibHandle disk = Open(object);
    EXPECT_DISK_OK(DiskLib_EnumExtentsFromHandle(disk, true, note, &seen));
    EXPECT_EQ(seen.size(), 3);

    char* text = nullptr;
    EXPECT_EQ(DiskLib_GetObjectIdByFilename(split.c_str(), nullptr, &text), DISKLIB_INVALIDDISK);
    EXPECT_EQ(text, nullptr);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(split);
    EXPECT_EQ(DiskLib_GetObjectId(disk, &text), DISKLIB_INVAL);  // three of them
    ASSERT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("child");
    EXPECT_EQ(DiskLib_GetObjectId(disk, &text), DISKLIB_INVAL);  // two disks
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(Path("child"), OPEN_NOIO);
    EXPECT_EQ(DiskLibSetDeltaBytes(disk, 1, false), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(StorageObjectsTest, EstimatesAreReplacedByWhatIsCounted) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, Path("disk"), capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    const std::string path = Path("disk");
    WriteTo(path, 0, 'a');
    // Sector 1000 lies in grain 7 (1000 / 128), sector 0 in grain 0. Two grains are thus in use,
    // and the last count is 2 * 128 sectors in bytes.
    WriteTo(path, 1000, 'b');
    const auto estimate = [&](const char* parentHint) {
        DiskLibHandle disk = Open(path, OPEN_NOIO);
        if (parentHint != nullptr) {
            EXPECT_DISK_OK(DiskLib_DBSet(disk, "nativeParentHint", parentHint));
        }
        EXPECT_DISK_OK(DiskLibSetDeltaBytes(disk, 7, true));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    };
    // Cancels at a report where done already equals total. Even then the counted value must not be
    // stored, so the estimate of 7 is still there afterwards.
    const auto stop = [](void*, uint64_t done, uint64_t total) {
        EXPECT_EQ(done, total);
        return false;
    };
    estimate(nullptr);
    EXPECT_DISK_OK(DiskLib_RefreshDeltaBytes(path.c_str(), nullptr, nullptr, nullptr));
    EXPECT_NE(Get(path, "nativeDeltaBytes"), "7");
    EXPECT_EQ(Get(path, "nativeDeltaBytesIsEstimate"), "no");
    CreateBase("parent", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    estimate("parent.qld");  // of which the disk has two grains of its own
    EXPECT_EQ(DiskLib_RefreshDeltaBytes(path.c_str(), nullptr, stop, nullptr), DISKLIB_CANCELLED);
    EXPECT_EQ(Get(path, "nativeDeltaBytes"), "7");
    EXPECT_DISK_OK(DiskLib_RefreshDeltaBytes(path.c_str(), nullptr, nullptr, nullptr));
    EXPECT_EQ(Get(path, "nativeDeltaBytes"), std::to_string(2 * 128 * DISKLIB_SECTOR_SIZE));
}

TEST_F(StorageObjectsTest, OnlySharingChangesWhileADiskIsOpen) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = Open(Path("disk"));
    const auto flagsOf = [](DiskLibHandle handle) {
        DiskLibInfo* info = nullptr;
        EXPECT_DISK_OK(DiskLib_GetInfo(handle, &info));
        const DiskLibOpenFlags flags = info->openFlags;
        DiskLib_FreeInfo(info);
        return flags;
    };
    const DiskLibOpenFlags flags = flagsOf(disk);
    // The first call changes nothing, the second leaves out the flags that were set, and the third
    // adds read-only. They're refused, as the change has to be in OPEN_MULTIWRITER alone.
    EXPECT_EQ(DiskLib_SetOpenFlags(disk, flags, true), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_SetOpenFlags(disk, OPEN_MULTIWRITER, true), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_SetOpenFlags(disk, flags | OPEN_MULTIWRITER | OPEN_RDONLY, true),
              DISKLIB_INVAL);
    // Plain files can't; the disk is as it was.
    EXPECT_EQ(DiskLib_SetOpenFlags(disk, flags | OPEN_MULTIWRITER, true),
              DISKLIB_UNSUPPORTEDFEATURE);
    EXPECT_EQ(flagsOf(disk), flags);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(Path("disk"), OPEN_LOCK | OPEN_RDONLY);
    EXPECT_EQ(DiskLib_SetOpenFlags(disk, flagsOf(disk) | OPEN_MULTIWRITER, true), DISKLIB_RDONLY);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// --- Consolidation

TEST_F(StorageObjectsTest, AParentTakesOverTheObjectOfItsChild) {
    const std::string parent = Make("parent", 'a');
    const std::string child =
        Make("child", 'b',
             "ddb.nativeParentHint=\"parent.qld\"\nddb.longContentID=\"long\"\n"
             "ddb.objectParentUri=\"brel://older\"\n",
             "0000000b");
    const std::string abandoned = ObjectOf(parent);
    const std::string object = ObjectOf(child);
    // The parent gets the child's object together with its content ID and the keys checked below.
    // The child notes the parent's former object as abandoned, and the parent's new content ID,
    // 0000000b.
    ASSERT_DISK_OK(DiskLib_ConsolidatePloxDisks(child.c_str(), parent.c_str(), nullptr));
    EXPECT_EQ(ObjectOf(parent), object);
    EXPECT_EQ(Get(parent, "longContentID"), "long");
    EXPECT_EQ(Get(parent, "objectParentUri"), "brel://older");
    EXPECT_EQ(Get(child, "abandonedNativeParentUri"), abandoned);
    EXPECT_EQ(Get(child, "nativeParentCID"), "0000000b");
    DiskLibHandle disk = Open(parent);
    uint32_t contentID = 0;
    EXPECT_DISK_OK(DiskLib_GetContentID(disk, &contentID));
    EXPECT_EQ(contentID, 0xB);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(ReadFrom(parent, 0), 'b');
    // It is nobody else's, even if a snapshot of the parent should get it.
    disk = Open(parent, OPEN_NOIO);
    // An empty object will do. With it the parent lets go of the one it took over, and deleting
    // the child must still spare that one and remove just the abandoned object.
    const std::string other = store.Add("");
    EXPECT_DISK_OK(DiskLib_SetObjectId(disk, other.c_str(), false));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_DISK_OK(DiskLib_Unlink(child.c_str(), nullptr));
    EXPECT_FALSE(std::filesystem::exists(store.FileOf(abandoned)));
    EXPECT_TRUE(std::filesystem::exists(store.FileOf(object)));

    CreateBase("plain", DISKLIB_CREATE_MONOLITHIC_FLAT);
    // A disk of plain files can't take over an object.
    EXPECT_EQ(DiskLib_ConsolidatePloxDisks(parent.c_str(), Path("plain").c_str(), nullptr),
              DISKLIB_INVALIDDISK);
}

// --- Archives

TEST_F(StorageObjectsTest, AnArchiveTakesAnObjectsPlaceAndGivesItBack) {
    const std::string path = Make("disk", 'a');
    const std::string object = ObjectOf(path);
    char* text = nullptr;
    ASSERT_DISK_OK(DiskLib_EnableRero(path.c_str(), &text));
    const std::string archive = Take(text);
    EXPECT_TRUE(archive.starts_with("rero://"));
    WriteTo(path, 1, 'b');
    // The object held nothing but a, so a single b in its file would mean that the write had gone
    // past the archive.
    EXPECT_EQ(ReadFile(store.FileOf(object)).find('b'), std::string::npos);
    // A second archive is refused, yet the id of the one in use is still returned.
    EXPECT_FALSE(DiskLibOk(DiskLib_EnableRero(path.c_str(), &text)));
    EXPECT_EQ(Take(text), archive);

    // Merges object and archive into a disk without an archive: sector 0 comes from the former,
    // sector 1 from the latter. The archive is deleted, and both keys leave the database.
    ASSERT_DISK_OK(DiskLib_DisableRero(path.c_str(), 0, nullptr, nullptr, nullptr, &text));
    EXPECT_EQ(ObjectOf(path), Take(text));
    EXPECT_EQ(ReadFrom(path, 0), 'a');
    EXPECT_EQ(ReadFrom(path, 1), 'b');
    EXPECT_FALSE(std::filesystem::exists(store.FileOf(archive)));
    EXPECT_EQ(Get(path, "Rero_Basedisk") + Get(path, "Rero_Archive"), "(none)(none)");
    EXPECT_FALSE(DiskLibOk(DiskLib_DisableRero(path.c_str(), 0, nullptr, nullptr, nullptr, &text)));

    CreateBase("plain", DISKLIB_CREATE_MONOLITHIC_FLAT);
    EXPECT_EQ(DiskLib_EnableRero(Path("plain").c_str(), nullptr), DISKLIB_NOTSUPPORTED);
}

// Each step fails once; the next call goes on, and no write is lost.
TEST_F(StorageObjectsTest, AnInterruptedReturnGoesOn) {
    const std::string path = Make("disk", 'a');
    const size_t before = NumObjects();
    FailAt("Create");
    EXPECT_FALSE(DiskLibOk(DiskLib_EnableRero(path.c_str(), nullptr)));
    // The failed creation must leave no object behind.
    EXPECT_EQ(NumObjects(), before);
    store.interfere = nullptr;
    ASSERT_DISK_OK(DiskLib_EnableRero(path.c_str(), nullptr));
    WriteTo(path, 1, 'b');
    for (const char* operation : {"Ioctl", "Unlink"}) {
        SCOPED_TRACE(operation);
        FailAt(operation);
        EXPECT_FALSE(
            DiskLibOk(DiskLib_DisableRero(path.c_str(), 0, nullptr, nullptr, nullptr, nullptr)));
        store.interfere = nullptr;
        // A write follows each failed attempt, to sector 2 after Ioctl and to sector 3 after
        // Unlink. What the attempt had already merged may then be out of date, so the next one has
        // to take the new write along.
        WriteTo(path, operation[0] == 'I' ? 2 : 3, 'c');
    }
    ASSERT_DISK_OK(DiskLib_DisableRero(path.c_str(), 0, nullptr, nullptr, nullptr, nullptr));
    for (const auto& [sector, value] : {std::pair(0, 'a'), {1, 'b'}, {2, 'c'}, {3, 'c'}}) {
        EXPECT_EQ(ReadFrom(path, sector), value);
    }
    EXPECT_EQ(NumObjects(), before + 1);  // the one that the archive was made over
}

// What an older version of the steps leaves: the archive was committed, and is still in use or
// gone.
TEST_F(StorageObjectsTest, ACommittedArchiveIsCommittedAgainAfterWrites) {
    for (const bool gone : {false, true}) {
        SCOPED_TRACE(gone);
        const std::string path = Make(gone ? "gone" : "disk", 'a');
        const std::string old = store.Add(std::string(sectors * DISKLIB_SECTOR_SIZE, 'o'));
        char* text = nullptr;
        ASSERT_DISK_OK(DiskLib_EnableRero(path.c_str(), &text));
        const std::string archive = Take(text);
        DiskLibHandle disk = Open(path, OPEN_NOIO);
        // Brings about by hand the state after a commit: the disk still uses the archive, while
        // the database already names old as the finished object.
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "Rero_Basedisk", old.c_str()));
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "Rero_BasediskCID", "10"));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        if (gone) {
            std::filesystem::remove(store.FileOf(archive));
        } else {
            WriteTo(path, 1, 'b');
        }
        ASSERT_DISK_OK(DiskLib_DisableRero(path.c_str(), 0, nullptr, nullptr, nullptr, nullptr));
        // If the archive is gone, the committed object with its o is all there is. If it's still
        // there and was written to, that object would lack the b, so the commit has to be done
        // again.
        EXPECT_EQ(ReadFrom(path, 1), gone ? 'o' : 'b');
        EXPECT_EQ(Get(path, "Rero_Basedisk"), "(none)");
    }
}

}  // namespace
