/*
 * Changes disks in place and checks that they still hold the same data: conversion between kinds,
 * encryption and its removal, migration of old formats, and repair of parent links. A conversion
 * has two steps: Start prepares the new disk and hands out a context, which then goes to Commit to
 * put it in place or to Cancel to drop it. Some tests step in between, by writing to the disk,
 * killing the process or stopping Start, and then look at contents and file names. One DiskModel
 * follows a whole chain, as seen from its topmost child.
 */
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "base/owned.h"
#include "support/diskFixture.h"
#include "support/killedProcess.h"

namespace {

constexpr uint64_t capacity = 12000;

class MigrateTest : public DiskTest {
protected:
    void Make(const std::string& path, DiskModel* model, bool encrypted = false) {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, capacity);
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path, OPEN_LOCK, encrypted ? ring : nullptr);
        ASSERT_NE(disk, nullptr);
        model->WriteRandomly(disk, 20);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
    // Writes to the child through the model that already holds the parent's contents. Afterwards
    // the model describes the chain as seen from the child, and no longer the parent alone.
    void MakeChild(const std::string& parent, const std::string& path, DiskModel* model) {
        DiskLibHandle disk = Open(parent, OPEN_LOCK);
        ASSERT_NE(disk, nullptr);
        DiskLibCreateParam param = {};
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
        ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        disk = Open(path, OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model->WriteRandomly(disk, 20);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
    // OPEN_PARENT brings in the whole chain, without which a child's unwritten sectors could not
    // be read; disks without a parent take the flag too.
    void ExpectHolds(const std::string& path, DiskModel* model, KeySafeUserRing* keys = nullptr) {
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_PARENT, keys);
        ASSERT_NE(disk, nullptr);
        model->ExpectEqual(disk);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
    // Uses EXPECT and not ASSERT: a fatal assertion returns without a value, so it compiles only
    // in void functions. If no text came back, the result is an empty string.
    std::string Uuid(const std::string& path, KeySafeUserRing* keys = nullptr) {
        DiskLibHandle disk = Open(path, OPEN_NOIO, keys);
        char* text = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, "uuid", &text));
        const Owned<char> uuid(text);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return uuid != nullptr ? uuid.get() : "";
    }
    std::set<std::string> Files() {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            names.insert(entry.path().filename());
        }
        return names;
    }
};

TEST_F(MigrateTest, AConvertedDiskIsTheSameDisk) {
    DiskModel model(capacity, 1);
    const std::string path = folder / "disk.qld";
    Make(path, &model);
    const std::string uuid = Uuid(path);
    for (const DiskKind& kind : diskKinds) {
        SCOPED_TRACE(kind.name);
        // Carries the new kind but no path, since the disk is replaced under its own name. Each
        // round converts what the round before left, so the data passes through the kinds one
        // after another.
        DiskLibCreateParam param = {};
        param.createType = kind.type;
        kind.Adjust(&param);
        DiskLibConvertContext* context = nullptr;
        ASSERT_DISK_OK(
            DiskLib_ConvertStart(path.c_str(), nullptr, &param, nullptr, nullptr, &context));
        ASSERT_DISK_OK(DiskLib_ConvertCommit(context));
        ExpectHolds(path, &model);
        EXPECT_EQ(Uuid(path), uuid);
        for (const std::string& name : Files()) {
            EXPECT_EQ(name.find("-convert"), std::string::npos) << name;
        }
    }
}

TEST_F(MigrateTest, AChildIsConvertedAlone) {
    DiskModel model(capacity, 2);
    const std::string base = folder / "base.qld";
    const std::string child = folder / "child.qld";
    Make(base, &model);
    MakeChild(base, child, &model);
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    DiskLibConvertContext* context = nullptr;
    ASSERT_DISK_OK(
        DiskLib_ConvertStart(child.c_str(), nullptr, &param, nullptr, nullptr, &context));
    ASSERT_DISK_OK(DiskLib_ConvertCommit(context));
    ExpectHolds(child, &model);
    DiskLibHandle disk = Open(child, OPEN_PARENT | OPEN_NOIO);
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    // Two links mean that the child still rests on its base; a conversion that copied the parent's
    // sectors into it could pass the data check but would give one.
    EXPECT_EQ(info->numLinks, 2);
    DiskLib_FreeInfo(info);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(MigrateTest, EncryptionComesAndGoes) {
    DiskModel model(capacity, 3);
    const std::string path = folder / "disk.qld";
    Make(path, &model);
    DiskLibCreateParam holder = {};
    Encrypt(&holder);
    DiskLibConvertContext* context = nullptr;
    ASSERT_DISK_OK(DiskLib_ReencryptStart(path.c_str(), nullptr, holder.crypto, nullptr, nullptr,
                                          nullptr, &context));
    ASSERT_DISK_OK(DiskLib_ReencryptCommit(context));
    DiskLibHandle disk = nullptr;
    EXPECT_NE(DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk), DISKLIB_SUCCESS);
    ExpectHolds(path, &model, ring);
    // The other way round: the ring opens the disk as it is, and null crypto asks for plain data.
    ASSERT_DISK_OK(
        DiskLib_ReencryptStart(path.c_str(), ring, nullptr, nullptr, nullptr, nullptr, &context));
    ASSERT_DISK_OK(DiskLib_ReencryptCommit(context));
    ExpectHolds(path, &model);
}

TEST_F(MigrateTest, ADiskThatChangedMeanwhileStays) {
    DiskModel model(capacity, 4);
    const std::string path = folder / "disk.qld";
    Make(path, &model);
    const std::set<std::string> before = Files();
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    DiskLibConvertContext* context = nullptr;
    ASSERT_DISK_OK(DiskLib_ConvertStart(path.c_str(), nullptr, &param, nullptr, nullptr, &context));
    DiskLibHandle disk = Open(path);
    // Writing changes the disk's content ID, so Commit can tell that the converted copy is stale
    // and refuses; otherwise these writes would be lost.
    model.WriteRandomly(disk, 3);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(DiskLib_ConvertCommit(context), DISKLIB_CID_MISMATCH);
    ExpectHolds(path, &model);
    EXPECT_EQ(Files(), before);
}

// A conversion that brings no encryption keeps the disk's own.
TEST_F(MigrateTest, AnEncryptedDiskStaysEncrypted) {
    DiskModel model(capacity, 8);
    const std::string path = folder / "disk.qld";
    Make(path, &model, true);
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    DiskLibConvertContext* context = nullptr;
    ASSERT_DISK_OK(DiskLib_ConvertStart(path.c_str(), ring, &param, nullptr, nullptr, &context));
    ASSERT_DISK_OK(DiskLib_ConvertCommit(context));
    DiskLibHandle disk = nullptr;
    // Opening without keys has to fail, because reading with the ring alone would not prove that
    // the disk is still encrypted.
    EXPECT_NE(DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk), DISKLIB_SUCCESS);
    ExpectHolds(path, &model, ring);
}

// Whatever a killed conversion leaves, the next one starts from the whole disk and ends well.
TEST_F(MigrateTest, AKilledConversionIsDoneAgain) {
    DiskModel model(capacity, 9);
    const std::string path = folder / "disk.qld";
    // Has to match the name under which the library sets the old disk aside, or the states built
    // below would mean nothing to it.
    const std::string aside = path + "-convertold";
    Make(path, &model);
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_TWOGB_SPARSE;
    const auto convert = [&] {
        DiskLibConvertContext* context = nullptr;
        ASSERT_DISK_OK(
            DiskLib_ConvertStart(path.c_str(), nullptr, &param, nullptr, nullptr, &context));
        ASSERT_DISK_OK(DiskLib_ConvertCommit(context));
        ExpectHolds(path, &model);
        EXPECT_FALSE(std::filesystem::exists(aside));
    };
    // Between the two renames.
    ASSERT_DISK_OK(DiskLib_Rename(path.c_str(), aside.c_str(), nullptr));
    // Nothing exists at path now, so Start has to recover the disk from its name aside before
    // converting.
    convert();
    // Before the old disk was deleted.
    DiskModel old(capacity, 10);
    // Now both names exist, and the one at path counts. The disk aside gets different contents, so
    // that taking it by mistake fails the comparison with model.
    Make(aside, &old);
    convert();
}

TEST_F(MigrateTest, AConversionCanBeKilledAnywhere) {
    constexpr DiskLibCreateType targets[] = {DISKLIB_CREATE_MONOLITHIC_SPARSE,
                                             DISKLIB_CREATE_TWOGB_FLAT,
                                             DISKLIB_CREATE_STREAM_OPTIMIZED};
    std::mt19937 random(std::random_device{}());
    for (int i = 0; i < 6; i++) {
        SCOPED_TRACE(i);
        DiskModel model(capacity, i);
        const std::string path = folder / ("disk" + std::to_string(i) + ".qld");
        Make(path, &model);
        DiskLibCreateParam param = {};
        param.createType = targets[i % std::size(targets)];
        DiskLibConvertContext* context = nullptr;
        KillAfter(std::chrono::microseconds(random() % 30000), [&](const Action& begin) {
            // Start runs before begin(), so that the kill is aimed at Commit, where the files
            // change names.
            DiskLib_ConvertStart(path.c_str(), nullptr, &param, nullptr, nullptr, &context);
            begin();
            DiskLib_ConvertCommit(context);
        });
        for (const std::string& name : Files()) {
            if (name.ends_with(".lck")) {  // a half-made lock is waited for
                std::filesystem::remove_all(folder / name);
            }
        }
        // A kind that is not among the targets, so there is real work to do wherever the first
        // conversion stopped.
        param.createType = DISKLIB_CREATE_MONOLITHIC_FLAT;
        ASSERT_DISK_OK(
            DiskLib_ConvertStart(path.c_str(), nullptr, &param, nullptr, nullptr, &context));
        ASSERT_DISK_OK(DiskLib_ConvertCommit(context));
        ExpectHolds(path, &model);
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }
}

TEST_F(MigrateTest, AStoppedConversionLeavesTheDisk) {
    DiskModel model(capacity, 12);
    const std::string base = folder / "base.qld";
    const std::string child = folder / "child.qld";
    Make(base, &model);
    MakeChild(base, child, &model);
    const std::set<std::string> before = Files();
    for (const std::string& path : {base, child}) {
        for (const DiskKind& kind : diskKinds) {
            SCOPED_TRACE(path + " to " + kind.name);
            DiskLibCreateParam param = {};
            param.createType = kind.type;
            kind.Adjust(&param);
            DiskLibConvertContext* context = nullptr;
            DiskLibError error = DISKLIB_CANCELLED;
            // Lets Start get one progress report further each time, until it is no longer
            // cancelled. With calls at 2, the callback sees 2 and 1 and answers true, then sees 0
            // and answers false, so the third report stops it. This tries each report as a
            // stopping point.
            for (int calls = 0; error == DISKLIB_CANCELLED; calls++) {
                int left = calls;
                error = DiskLib_ConvertStart(
                    path.c_str(), nullptr, &param,
                    [](void* data, uint64_t, uint64_t) { return (*static_cast<int*>(data))-- > 0; },
                    &left, &context);
                if (error != DISKLIB_SUCCESS) {
                    EXPECT_EQ(context, nullptr);
                    ASSERT_EQ(Files(), before) << calls;
                }
            }
            // A child cannot become flat: a flat file has no way to say that a sector is to be
            // read from the parent. Such a try ends the loop with DISKLIB_INVAL instead.
            const bool possible = path == base || !DiskLib_IsFlat(kind.type);
            EXPECT_EQ(error, possible ? DISKLIB_SUCCESS : DISKLIB_INVAL);
            if (error == DISKLIB_SUCCESS) {
                DiskLib_ConvertCancel(context);
            }
            EXPECT_EQ(Files(), before);
        }
    }
    ExpectHolds(child, &model);
}

TEST_F(MigrateTest, AnOldSparseDiskBecomesACurrentOne) {
    constexpr uint64_t sectors = 12 * 16 * 63;  // whole cylinders
    for (const bool monolithic : {false, true}) {
        const std::string path = folder / "old.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_LEGACY_SPARSE, path, sectors);
        param.adapterType = DISKLIB_ADAPTER_IDE;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskModel model(sectors, 13);
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 20);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        ASSERT_DISK_OK(DiskLib_MigrateLegacy(path.c_str(), monolithic, nullptr, nullptr, nullptr));
        ExpectHolds(path, &model);
        ASSERT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
        EXPECT_EQ(Files(), std::set<std::string>{});
    }
}

TEST_F(MigrateTest, AnOldListOfFilesBecomesADescriptor) {
    const std::string path = folder / "old.qld";
    // The numbers agree: 1 * 2 * 15 is the capacity of 30, and the entries cover sectors 0 to 9
    // and 10 to 29 without a gap. The quotes let a name hold a space. Each temporary stream
    // closes, and so flushes, at the end of its statement, before the migration reads the file.
    std::ofstream(path) << "#vm|VERSION 3\nDRIVETYPE scsi\nCAPACITY 30\nCYLINDERS 1\nHEADS 2\n"
                           "SECTORS 15\nACCESS \"a b.img\" 0 10\nACCESS c.img 10 20\n";
    std::ofstream(folder / "a b.img") << std::string(10 * 512, 'a');
    std::ofstream(folder / "c.img") << std::string(20 * 512, 'c');
    ASSERT_DISK_OK(DiskLib_MigrateLegacy(path.c_str(), false, nullptr, nullptr, nullptr));
    EXPECT_EQ(Files(), (std::set<std::string>{"a b.img", "c.img", "old.qld"}));
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    // Filled with a byte that neither file contains, so sectors that Read leaves out show up.
    std::string data(30 * 512, '-');
    EXPECT_DISK_OK(DiskLib_Read(disk, 0, 30, data.data(), nullptr, nullptr));
    EXPECT_EQ(data, std::string(10 * 512, 'a') + std::string(20 * 512, 'c'));
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    EXPECT_EQ(info->createType, DISKLIB_CREATE_TWOGB_FLAT);
    DiskLib_FreeInfo(info);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// --- Parents

TEST_F(MigrateTest, AChainOpenedInTwoPiecesBecomesOne) {
    DiskModel model(capacity, 5);
    const std::string base = folder / "base.qld";
    const std::string child = folder / "child.qld";
    Make(base, &model);
    MakeChild(base, child, &model);
    DiskModel other(capacity, 6);
    const std::string stranger = folder / "stranger.qld";
    Make(stranger, &other);

    DiskLibHandle top = Open(child);
    ASSERT_NE(top, nullptr);
    // The child records its parent's content ID, and the stranger has another. The refusal must
    // leave top usable, as the next line attaches the right parent.
    EXPECT_EQ(DiskLib_Attach(Open(stranger), top), DISKLIB_CID_MISMATCH);
    ASSERT_DISK_OK(DiskLib_Attach(Open(base), top));
    model.ExpectEqual(top);
    model.WriteRandomly(top, 5);
    model.ExpectEqual(top);
    // The only close for the chain: base joined it when it was attached, and the test keeps no
    // other handle to it.
    EXPECT_DISK_OK(DiskLib_Close(top));
    ExpectHolds(child, &model);
}

TEST_F(MigrateTest, ChildrenFollowAMovedParent) {
    DiskModel model(capacity, 7);
    std::filesystem::create_directory(folder / "a");
    std::filesystem::create_directory(folder / "c");
    const std::string child = folder / "c/child.qld";
    const std::string second = folder / "c/second.qld";
    Make(folder / "a/base.qld", &model);
    MakeChild(folder / "a/base.qld", child, &model);
    MakeChild(child, second, &model);
    std::filesystem::rename(folder / "a", folder / "b");

    const std::string oldPrefix = folder / "a";
    const std::string newPrefix = folder / "b";
    const char* oldPrefixes[] = {oldPrefix.c_str()};
    const char* newPrefixes[] = {newPrefix.c_str()};
    // The stale path is in child, one step below second, so the change has to work its way down
    // the chain. Prefixes pair up by index, and 1 is their number.
    ASSERT_DISK_OK(DiskLib_PathPrefixChange(second.c_str(), nullptr, oldPrefixes, newPrefixes, 1,
                                            true, nullptr));
    ExpectHolds(second, &model);

    std::filesystem::rename(folder / "b", folder / "d");
    const std::string moved = folder / "d/base.qld";
    // Only child names the base directly, so second needs no change of its own.
    ASSERT_DISK_OK(DiskLib_Reparent(child.c_str(), moved.c_str(), nullptr, false));
    ExpectHolds(second, &model);
    // The base is already an ancestor of child, so this link would close a loop.
    EXPECT_EQ(DiskLib_Reparent(moved.c_str(), child.c_str(), nullptr, false), DISKLIB_INVAL);
}

}  // namespace
