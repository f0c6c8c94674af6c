// First-class disks as a host keeps them: their data, their records and their files agree at every
// step.
#include "hrb/disk.h"

#include <sys/wait.h>
#include <unistd.h>

#include "base/owned.h"
#include "catalog/diskInventory.h"
#include "companion/diskLibBlockTrack.h"
#include "firstClassDisks.h"
#include "support/brelStore.h"
#include "support/garnFixture.h"
#include "support/ownVolume.h"

namespace {

// Leads one disk through snapshots, renaming, copying, reverting, growing and registering again.
// Each step starts from what the last one left, so the order matters: the expected lists and
// counts hold only in this sequence.
TEST_F(FirstClassDiskTest, LivesAWholeLife) {
    std::shared_ptr<DiskInfo> info = Create("first");
    ASSERT_NE(info, nullptr);
    const auto uuid = info->uuid;
    EXPECT_EQ(info->name->Value(), "first");
    EXPECT_EQ(info->capacityBytes, capacity * DISKLIB_SECTOR_SIZE);
    EXPECT_TRUE(info->changeTracking);
    EXPECT_FALSE(info->tentative);
    DiskModel model(capacity, 1);
    Write(uuid, model);

    // Three snapshots, each with data of its own.
    const auto first = Snap(uuid, "one");
    ASSERT_NE(first, nullptr);
    // A copy of the model from before the next Write, which changes both the disk and the model.
    // It says what the first snapshot has to hold.
    DiskModel atFirst = model;
    Write(uuid, model);
    const auto second = Snap(uuid, "two\nlines");
    Write(uuid, model);
    // Taken before the third snapshot for the same reason, and needed when the disk is reverted to
    // it.
    DiskModel atThird = model;
    const auto third = Snap(uuid, "three");
    Write(uuid, model);
    // The newest comes first, each with a semicolon after it, and the line break in the second
    // description has become a space.
    EXPECT_EQ(Descriptions(uuid), "three;two lines;one;");
    // Three snapshots and the running point.
    EXPECT_EQ(NumDescriptors(), 4);
    Check(uuid, model);

    EXPECT_EQ(mDisks.Rename(mDatastore, uuid, NameOf("renamed")), ECode::Success) << Reason();
    EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kAll, info), ECode::Success) << Reason();
    EXPECT_EQ(info->name->Value(), "renamed");
    EXPECT_EQ(info->uuid->AsString(), uuid->AsString());
    // The running point is a link on top of the snapshots, so it has a parent.
    EXPECT_NE(info->parentPath, nullptr);

    // A copy of a snapshot is a disk of its own.
    std::shared_ptr<DiskUuid> copy;
    // The first snapshot is the oldest, with two more and the running point above it. The copy
    // must show none of what was written later, and it brings no snapshots along.
    ASSERT_EQ(mDisks.CreateDiskFromSnapshot(mDatastore, uuid, first, NameOf("copy"), false, "",
                                            "thin", {}, nullptr, copy, mPts, nullptr, nullptr),
              ECode::Success)
        << Reason();
    Check(copy, atFirst);
    EXPECT_EQ(Descriptions(copy), "");

    // This one lies between two others. What was written between it and the third is still needed
    // by the links above, so the running point is compared afterwards.
    EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, second, mPts), ECode::Success) << Reason();
    EXPECT_EQ(Descriptions(uuid), "three;one;");
    Check(uuid, model);
    EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, second, mPts), ECode::NotFound);

    // The write that followed the third snapshot is dropped, so the disk matches the model from
    // that moment again.
    EXPECT_EQ(mDisks.RevertToSnapshot(mDatastore, uuid, third), ECode::Success) << Reason();
    Check(uuid, atThird);
    // This changes atThird as well. From here on it describes the running point and no longer the
    // snapshot, which is what the check after the deletion needs.
    Write(uuid, atThird);
    EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, third, mPts), ECode::Success) << Reason();
    Check(uuid, atThird);
    EXPECT_EQ(Descriptions(uuid), "one;");
    // Drops all that came after the first snapshot, including the write just made.
    EXPECT_EQ(mDisks.RevertToSnapshot(mDatastore, uuid, first), ECode::Success) << Reason();
    Check(uuid, atFirst);
    EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, first, mPts), ECode::Success) << Reason();
    Check(uuid, atFirst);
    EXPECT_EQ(Descriptions(uuid), "");
    // The disk and its copy, with one file each.
    EXPECT_EQ(NumDescriptors(), 2);

    // The new size is given in bytes: 8 << 20 is 8388608. By now the disk has no snapshots left.
    EXPECT_EQ(mDisks.Extend(mDatastore, uuid, 8 << 20, nullptr, nullptr), ECode::Success)
        << Reason();
    EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kCapacity, info), ECode::Success);
    EXPECT_EQ(info->capacityBytes, 8 << 20);

    // It keeps its identity when the catalog forgets it for a while.
    const std::string path = PathOf(uuid);
    std::shared_ptr<DiskPath> disk;
    ASSERT_EQ(DiskPath::Create(path, disk), ECode::Success);
    // A disk that the catalog knows can't be registered a second time.
    EXPECT_EQ(mDisks.Register(mDatastore, disk, NameOf("again"), info, mPts, true), ECode::Exists);
    // Only the catalog forgets the disk. The file stays, and Register below finds it at the same
    // path.
    EXPECT_EQ(mDisks.Unregister(mDatastore, uuid), ECode::Success) << Reason();
    EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kPath, info), ECode::NotFound);
    EXPECT_EQ(mDisks.Register(mDatastore, disk, NameOf("again"), info, mPts, true), ECode::Success)
        << Reason();
    EXPECT_EQ(info->uuid->AsString(), uuid->AsString());
    // The name in the file wins: "again" is passed to Register, but the disk is still called
    // "renamed".
    EXPECT_EQ(info->name->Value(), "renamed");

    for (const auto& known : {uuid, copy}) {
        EXPECT_EQ(mDisks.Delete(mDatastore, known, mPts), ECode::Success) << Reason();
        // The second call finds nothing, so a repeated deletion is reported and not taken for a
        // success.
        EXPECT_EQ(mDisks.Delete(mDatastore, known, mPts), ECode::NotFound);
    }
    EXPECT_EQ(NumDescriptors(), 0);
}

// A file that was copied carries the identity of the original.
TEST_F(FirstClassDiskTest, ACopiedFileIsAnotherDisk) {
    const std::shared_ptr<DiskInfo> info = Create("original");
    const std::string path = PathOf(info->uuid);
    const std::string twin = fs::path(path).parent_path() / "twin.kelp";
    // The copy has the same uuid inside, so registering it would give one identity to two files.
    fs::copy_file(path, twin);
    std::shared_ptr<DiskPath> disk;
    ASSERT_EQ(DiskPath::Create(twin, disk), ECode::Success);
    std::shared_ptr<DiskInfo> other;
    EXPECT_EQ(mDisks.Register(mDatastore, disk, NameOf("twin"), other, mPts, true), ECode::Exists);
    // The refused file must not take the place of the original in the catalog.
    EXPECT_EQ(PathOf(info->uuid), path);
    // The catalog never took the twin in, so the test removes it itself.
    fs::remove(twin);
}

// Makes calls fail for different reasons and then looks at the disk, its list of snapshots and the
// number of files. Where the obstacle goes away, the same call is made again and has to succeed.
TEST_F(FirstClassDiskTest, WhatFailsLeavesNothingBehind) {
    const std::shared_ptr<DiskInfo> info = Create("disk");
    DiskModel model(capacity, 2);
    Write(info->uuid, model);
    std::shared_ptr<SnapshotUuid> snapshot;
    // A description of 10000 characters is refused, and the count below shows that no link was
    // made for it.
    EXPECT_EQ(
        mDisks.CreateSnapshot(mDatastore, info->uuid, std::string(10000, 'x'), snapshot, mPts),
        ECode::InvalidArgument);
    EXPECT_EQ(NumDescriptors(), 1);

    // A link in use keeps the disk from being deleted as a whole.
    Snap(info->uuid, "one");
    // The path from when the disk was created, before the snapshot. Nothing is written after the
    // snapshot, so one model is enough for the checks below.
    const std::string base = info->path->Value();
    const DiskLibHandle reader = Open(base, OPEN_LOCK);
    ASSERT_NE(reader, nullptr);
    EXPECT_NE(mDisks.Delete(mDatastore, info->uuid, mPts), ECode::Success);
    EXPECT_DISK_OK(DiskLib_Close(reader));
    EXPECT_EQ(PathOf(info->uuid), base);
    Check(info->uuid, model);
    // The same call succeeds once the reader is gone, so the failed one left a disk that can still
    // be deleted.
    EXPECT_EQ(mDisks.Delete(mDatastore, info->uuid, mPts), ECode::Success) << Reason();
    EXPECT_EQ(NumDescriptors(), 0);

    // A newer snapshot in use keeps it from being reverted.
    const auto other = Create("other")->uuid;
    // The model is replaced within the call, so from here on it belongs to the second disk.
    Write(other, model = DiskModel(capacity, 3));
    const auto older = Snap(other, "older");
    // Asked for between the two snapshots: the link that is the running point now is the one that
    // the next snapshot keeps.
    const std::string newer = PathOf(other);
    Snap(other, "newer");
    const DiskLibHandle backup = Open(newer, OPEN_LOCK | OPEN_RDONLY);
    // Going back to the older snapshot means dropping the newer one, which the backup has locked.
    // Both have to stay, and so does the running point.
    EXPECT_EQ(mDisks.RevertToSnapshot(mDatastore, other, older), ECode::Disk);
    EXPECT_DISK_OK(DiskLib_Close(backup));
    EXPECT_EQ(Descriptions(other), "newer;older;");
    Check(other, model);
    EXPECT_EQ(mDisks.RevertToSnapshot(mDatastore, other, older), ECode::Success) << Reason();
    EXPECT_EQ(mDisks.Delete(mDatastore, other, mPts), ECode::Success) << Reason();

    DiskCreateParam request;
    request.datastore = mDatastore;
    request.capacityBytes = 1 << 20;
    std::shared_ptr<DiskInfo> nameless;
    // The request has no name yet, and that alone is enough to refuse it.
    EXPECT_EQ(mDisks.Create(request, nameless, mPts, nullptr, nullptr), ECode::InvalidArgument);
    request.name = NameOf("small");
    // This leaves 1048575 bytes, one less than the size with which FoldersForDisksComeAndGo
    // creates a disk.
    request.capacityBytes--;
    EXPECT_EQ(mDisks.Create(request, nameless, mPts, nullptr, nullptr), ECode::InvalidArgument);
    EXPECT_EQ(NumDescriptors(), 0);
}

// A second process writes to a disk and ends without closing it. This process then has to be able
// to lock and open the disk.
TEST_F(FirstClassDiskTest, HostsMayEndWithoutAWord) {
    const auto uuid = Create("disk")->uuid;
    Snap(uuid, "one");  // the running point is sparse now
    const std::string path = PathOf(uuid);
    DiskModel model(capacity, 1);
    EXPECT_TRUE(CppJptLib_Init());
    const pid_t host = fork();
    if (host == 0) {
        // It would delete the temporary folders of this process.
        const OwnVolume others(fs::temp_directory_path(), "1m");
        // Failed expectations in this process wouldn't reach the parent, so only the handle is
        // looked at and its state becomes the exit status.
        DiskLibHandle disk = nullptr;
        DiskLib_Open(path.c_str(), OPEN_PARENT | OPEN_LOCK, nullptr, &disk);
        model.WriteRandomly(disk, 5);
        DiskLib_Exit();  // what the fixture has started
        // The disk was never closed with DiskLib_Close, and exit doesn't destroy the locals of
        // this function either.
        exit(disk != nullptr ? 0 : 1);
    }
    int status = -1;
    // Waits until the process is really gone, so that the open below meets what it left and not a
    // host at work.
    EXPECT_EQ(waitpid(host, &status, 0), host);
    EXPECT_EQ(status, 0);
    const DiskLibHandle disk = Open(path, OPEN_PARENT | OPEN_LOCK);  // without a repair
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// Each works on disks of its own, while another one looks after the catalog.
TEST_F(FirstClassDiskTest, HostsShareADatastore) {
    constexpr int numHosts = 4;
    constexpr int numDisks = 6;  // of each, half of which stay
    std::vector<pid_t> hosts(numHosts);
    // The parent only starts the hosts here. A child goes on to the work below and leaves by
    // _exit, so it never starts hosts of its own.
    for (pid_t& host : hosts) {
        host = fork();
        if (host != 0) {
            continue;
        }
        for (int i = 0; i < numDisks; i++) {
            const auto uuid = Create("disk", DiskType::kThin, 2048)->uuid;
            const auto snapshot = Snap(uuid, "one");
            Snap(uuid, "two");
            // The older snapshot goes, so each disk that stays has "two" as its only one.
            EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, snapshot, mPts), ECode::Success)
                << Reason();
            // Deletes the disks 0, 2 and 4 and keeps 1, 3 and 5.
            if (i % 2 == 0) {
                EXPECT_EQ(mDisks.Delete(mDatastore, uuid, mPts), ECode::Success) << Reason();
            }
        }
        // _exit doesn't flush the output, so messages about failures would be lost without this.
        // It also skips the cleanup of the fixture, which belongs to the parent while other hosts
        // still work there. The status tells the parent about failures.
        fflush(stdout);
        _exit(HasFailure() ? 1 : 0);
    }
    DatastoreReconcileParam param;
    param.datastore = mDatastore;
    for (const pid_t host : hosts) {
        int status = -1;
        // With WNOHANG the result is 0 as long as the host runs. So the catalog is reconciled and
        // tidied over and over while disks come and go, and neither may fail or lose a disk.
        while (waitpid(host, &status, WNOHANG) == 0) {
            EXPECT_EQ(gCatalog->ReconcileInventory(param), ECode::Success) << Reason();
            EXPECT_EQ(gCatalog->TidyInventory(mDatastore), ECode::Success) << Reason();
        }
        EXPECT_EQ(status, 0);
    }
    // Once more, now that no host changes anything.
    EXPECT_EQ(gCatalog->ReconcileInventory(param), ECode::Success) << Reason();
    std::vector<std::shared_ptr<DiskUuid>> disks;
    EXPECT_EQ(DiskInventoryImpl(&mDisks).List(mDatastore, disks), ECode::Success) << Reason();
    // 4 hosts with 6 disks each make 24, and half of them stay: 12.
    EXPECT_EQ(disks.size(), numHosts * numDisks / 2);
    for (const auto& uuid : disks) {
        EXPECT_EQ(Descriptions(uuid), "two;");
    }
    // A snapshot and a running point for each disk, 24 files for 12 disks.
    EXPECT_EQ(NumDescriptors(), 2 * disks.size());
}

TEST_F(FirstClassDiskTest, KeepsNotesOfItsHost) {
    const std::shared_ptr<DiskInfo> info = Create("noted");
    DiskMetadata notes;
    EXPECT_EQ(mDisks.GetDiskMetadata(mDatastore, info->uuid, nullptr, notes), ECode::Success)
        << Reason();
    EXPECT_TRUE(notes.empty());
    // The second argument lists the keys to remove and the third the entries to set.
    EXPECT_EQ(mDisks.SetDiskMetadata(info->path, {}, {{"a", "1"}, {"b", "2"}}), ECode::Success)
        << Reason();
    // The notes are a=1 and b=2. This sets b=3 and c=4 and removes a and c, so only b=3 is left: a
    // key that is in both lists ends up removed.
    EXPECT_EQ(mDisks.SetDiskMetadata(info->path, {"a", "c"}, {{"b", "3"}, {"c", "4"}}),
              ECode::Success)
        << Reason();
    EXPECT_EQ(mDisks.GetDiskMetadata(mDatastore, info->uuid, nullptr, notes), ECode::Success)
        << Reason();
    EXPECT_EQ(notes, (DiskMetadata{{"b", "3"}}));
    EXPECT_EQ(mDisks.SetDiskMetadata(info->path, {}, {{"", "1"}}), ECode::InvalidArgument);
    DiskMetadata large;
    // 17 values of 4096 characters make 69632, not counting the keys. All of it is refused at
    // once, and the notes from before have to be unchanged.
    for (int i = 0; i < 17; i++) {
        large[std::to_string(i)] = std::string(4096, 'x');
    }
    EXPECT_EQ(mDisks.SetDiskMetadata(info->path, {}, large), ECode::MetadataTooLarge);
    // Emptied so that the comparison sees only what the next call reads.
    notes.clear();
    EXPECT_EQ(mDisks.GetDiskMetadata(mDatastore, info->uuid, nullptr, notes), ECode::Success);
    EXPECT_EQ(notes, (DiskMetadata{{"b", "3"}}));
}

TEST_F(FirstClassDiskTest, ControlFlagsSwitchItsTracking) {
    const std::shared_ptr<DiskInfo> info = Create("tracked");
    OfflineDiskDDBHandle keys(info->path);
    std::shared_ptr<DiskInfo> now;
    // Asks for the three fields that the checks below look at.
    constexpr DiskInfo::Flags asked =
        DiskInfo::kControlFlags | DiskInfo::kRelocationDisabled | DiskInfo::kTrackingActive;
    EXPECT_EQ(mDisks.UpdateDiskControlFlags(keys, info->path, 1, true, true), ECode::Success)
        << Reason();
    // Flags add up: 1 from the call before and 2 from this one make 3. This call passes false for
    // the fourth argument, and tracking stays active.
    EXPECT_EQ(mDisks.UpdateDiskControlFlags(keys, info->path, 2, false, true), ECode::Success)
        << Reason();
    ASSERT_EQ(mDisks.GetInfo(info->path, asked, now), ECode::Success) << Reason();
    EXPECT_EQ(now->controlFlags, 3);
    EXPECT_TRUE(now->relocationDisabled);
    EXPECT_TRUE(now->changeTrackingActive);
    // With false at the end the flag is taken away, which leaves 2 of 3, and tracking is no longer
    // active.
    EXPECT_EQ(mDisks.UpdateDiskControlFlags(keys, info->path, 1, true, false), ECode::Success)
        << Reason();
    ASSERT_EQ(mDisks.GetInfo(info->path, asked, now), ECode::Success) << Reason();
    EXPECT_EQ(now->controlFlags, 2);
    EXPECT_FALSE(now->changeTrackingActive);
}

// Makes a folder for disks, puts a disk there and removes both. The order is the point, since a
// folder can't go before its disks.
TEST_F(FirstClassDiskTest, FoldersForDisksComeAndGo) {
    std::string path;
    ASSERT_EQ(mDisks.CreateLoadBalancedDatastorePath(mDatastore, path), ECode::Success) << Reason();
    EXPECT_TRUE(fs::is_directory(path));
    std::shared_ptr<DatastorePath> folder;
    ASSERT_EQ(DatastorePath::Create(std::string(volume) + "/mine/disks", folder), ECode::Success);
    ASSERT_EQ(mDisks.CreateLoadBalancedDatastorePath(folder, path), ECode::Success) << Reason();
    DiskCreateParam request;
    request.datastore = folder;
    request.name = NameOf("there");
    request.capacityBytes = 1 << 20;
    std::shared_ptr<DiskInfo> info;
    ASSERT_EQ(mDisks.Create(request, info, mPts, nullptr, nullptr), ECode::Success) << Reason();
    EXPECT_TRUE(info->path->Value().starts_with(folder->Value()));
    // The disk still lies in the folder, so the folder is kept and the disk with it.
    EXPECT_EQ(mDisks.DeleteDatastorePath(folder), ECode::Busy);
    // The disk was created with the folder as its datastore, yet it is found by its uuid through
    // mDatastore.
    EXPECT_EQ(mDisks.Delete(mDatastore, info->uuid, mPts), ECode::Success) << Reason();
    EXPECT_EQ(mDisks.DeleteDatastorePath(folder), ECode::Success) << Reason();
    EXPECT_FALSE(fs::exists(folder->Value()));
}

// Where the kernel reads the chains.
class HypervisorDiskTest : public GarnDiskTest {
protected:
    void SetUp() override {
        GarnDiskTest::SetUp();
        // ASSERT and skip macros leave only the function they stand in, so the skip of the base
        // has to be asked for here.
        if (IsSkipped()) {
            return;
        }
        const std::string path = volume + "/disk.kelp";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, capacity);
        // The disk starts out thin, which the test that inflates it relies on.
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        ASSERT_EQ(DiskPath::Create(path, mDisk), ECode::Success);
    }
    ~HypervisorDiskTest() override {
        tse::IgnoreError();
    }
    // Without an error gErr is null, and the message is empty.
    static std::string Reason() {
        return tse::gErr != nullptr ? tse::gErr->message.str() : "";
    }
    // Writes to the disk and the model alike, then compares the whole disk. With 0 writes it only
    // compares, which shows that a step before it has changed no data.
    void Use(const std::shared_ptr<DiskPath>& path, DiskModel& model, int writes) {
        const DiskLibHandle disk = Open(path->Value(), OPEN_PARENT | OPEN_LOCK);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, writes);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        volumes->Settle();
    }

    // HypervisorDiskTest keeps this at the first file and follows the chain on its own. In
    // ObjectDiskTest, Snap moves it on to the running point.
    std::shared_ptr<DiskPath> mDisk;
};

TEST_F(HypervisorDiskTest, ThinDisksGetAllTheirSpace) {
    DiskModel model(capacity, 3);
    Use(mDisk, model, 5);
    EXPECT_EQ(Util::InflateDisk(mDisk, nullptr, nullptr), ECode::Success) << Reason();
    Use(mDisk, model, 0);
    std::shared_ptr<DiskInfo> info;
    EXPECT_EQ(Util::GetDiskInfo(mDisk, DiskInfo::kDiskType | DiskInfo::kAllocated, info),
              ECode::Success)
        << Reason();
    EXPECT_EQ(info->diskType, DiskType::kEagerZeroedThick);
    // At least the full capacity has to be allocated now, though only a few places were written.
    EXPECT_GE(info->allocatedBytes, capacity * DISKLIB_SECTOR_SIZE);
    // The disk is no longer thin, so there is nothing to inflate.
    EXPECT_EQ(Util::InflateDisk(mDisk, nullptr, nullptr), ECode::NotSupported);
}

// Builds a chain of three snapshots with data in every link, then deletes them out of order until
// the first file is the whole disk again.
TEST_F(HypervisorDiskTest, SnapshotsComeAndGo) {
    const auto provider = DiskSnapshotProviderFactory::GetProvider();
    DiskModel model(capacity, 4);
    const DiskLibHandle disk = Open(mDisk->Value());
    EXPECT_DISK_OK(DiskLib_BlockTrackActivate(disk, 0, true, 0));
    // The name is asked for while the disk is open, as the call needs its handle. Owned frees the
    // string.
    const Owned<char> trackingFile(DiskLib_BlockTrackFileName(disk));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    Use(mDisk, model, 10);
    std::shared_ptr<DiskPath> top = mDisk;
    std::vector<std::shared_ptr<SnapshotUuid>> snapshots(3);
    for (auto& snapshot : snapshots) {
        std::shared_ptr<DiskPath> child;
        ASSERT_EQ(SnapshotUuid::GenerateRandom(snapshot), ECode::Success);
        ASSERT_EQ(provider->CreateSnapshot(
                      top, snapshot, {{DiskSnapshot::HRB_SNAPID, snapshot->AsString()}}, child),
                  ECode::Success)
            << Reason();
        top = child;
        Use(top, model, 10);
    }
    // True only if there was a file to remove, so this also shows that tracking had made one.
    EXPECT_TRUE(fs::remove(trackingFile.get()));  // the disk is as good without
    // DeleteSnapshot reports through this where the running point lies afterwards. Without it, top
    // could name a file that has been merged away.
    const auto moved = [&](const std::shared_ptr<DiskPath>& path) {
        top = path;
        return ECode::Success;
    };
    // The middle one first, then the newest, then the oldest, so that links are removed at
    // different places in the chain.
    for (const size_t i : {1, 2, 0}) {
        SCOPED_TRACE(i);
        ASSERT_EQ(provider->DeleteSnapshot(top, snapshots[i]->AsString(), moved), ECode::Success)
            << Reason();
        Use(top, model, 3);
    }
    // All data has come back to the file that the chain began with.
    EXPECT_EQ(top->Value(), mDisk->Value());
}

// Where the storage takes the snapshots.
class ObjectDiskTest : public HypervisorDiskTest {
protected:
    // Calls the SetUp of GarnDiskTest and passes over that of HypervisorDiskTest, since the disk
    // has to lie on the volume that is added here.
    void SetUp() override {
        GarnDiskTest::SetUp();
        if (IsSkipped()) {
            return;
        }
        mStore = std::make_unique<BrelStore>();
        const std::string folder =
            kernel->AddVolume("brel:0123456789abcdef-0123456789abcdef", "brel") +
            "/00112233-4455-6677-8899-aabbccddeeff";
        fs::create_directory(folder);
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, folder + "/disk.kelp", capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        ASSERT_EQ(DiskPath::Create(folder + "/disk.kelp", mDisk), ECode::Success);
    }
    void TearDown() override {
        mStore.reset();
    }
    // Takes a snapshot and moves mDisk to the new running point. A function that returns a value
    // can't use ASSERT, so if no child came back the old path is kept.
    std::shared_ptr<SnapshotUuid> Snap() {
        std::shared_ptr<SnapshotUuid> snapshot;
        std::shared_ptr<DiskPath> child;
        EXPECT_EQ(SnapshotUuid::GenerateRandom(snapshot), ECode::Success);
        EXPECT_EQ(mProvider->CreateSnapshot(
                      mDisk, snapshot, {{DiskSnapshot::HRB_SNAPID, snapshot->AsString()}}, child),
                  ECode::Success)
            << Reason();
        mDisk = child != nullptr ? child : mDisk;
        // Makes sure that the storage itself took the snapshot, as the tests of this class are
        // about that case.
        bool isNative = false;
        EXPECT_EQ(Util::IsNativeChild(mDisk, isNative), ECode::Success);
        EXPECT_TRUE(isNative);
        return snapshot;
    }

    const std::shared_ptr<IDiskSnapshotProvider> mProvider =
        DiskSnapshotProviderFactory::GetProvider();
    std::unique_ptr<BrelStore> mStore;
};

TEST_F(ObjectDiskTest, SnapshotsComeAndGo) {
    std::shared_ptr<DiskUuid> uuid;
    std::shared_ptr<ObjectName> name;
    ASSERT_EQ(DiskUuid::GenerateRandom(uuid), ECode::Success);
    ASSERT_EQ(ObjectName::Create("disk", name), ECode::Success);
    // Labelled before the first snapshot, so that the end of the test can tell whether uuid and
    // name came through all the changes.
    ASSERT_EQ(Util::LabelWholeDisk(mDisk, uuid, name, 1, 0), ECode::Success) << Reason();
    DiskModel model(capacity, 5);
    Use(mDisk, model, 5);
    const auto first = Snap();
    Use(mDisk, model, 5);
    // What the second snapshot has to hold, copied before the model moves on.
    DiskModel atSecond = model;
    const auto second = Snap();
    Use(mDisk, model, 5);
    const auto third = Snap();
    Use(mDisk, model, 5);

    // Refuses this one operation and lets all others pass, so the revert fails in the storage and
    // nowhere before.
    mStore->interfere = [](const std::string& operation) {
        return operation == "RevertSnapshot" ? OBJLIB_NO_PERMISSION : OBJLIB_SUCCESS;
    };
    EXPECT_EQ(mProvider->RevertToSnapshot(mDisk, second->AsString()), ECode::Disk);
    mStore->interfere = nullptr;
    // The refused revert must have changed neither the data nor the list of three snapshots.
    Use(mDisk, model, 0);
    std::vector<std::shared_ptr<DiskSnapshot>> snapshots;
    EXPECT_EQ(mProvider->GetSnapshotInfo(mDisk, snapshots), ECode::Success) << Reason();
    EXPECT_EQ(snapshots.size(), 3);

    ASSERT_EQ(mProvider->RevertToSnapshot(mDisk, second->AsString()), ECode::Success) << Reason();
    // The model goes on with these writes, so it stands for the running point in the loop below.
    Use(mDisk, atSecond, 5);
    for (const auto& snapshot : {first, second}) {
        ASSERT_EQ(mProvider->DeleteSnapshot(mDisk, snapshot->AsString(), nullptr), ECode::Success)
            << Reason();
        Use(mDisk, atSecond, 5);
    }
    // The third was newer than the snapshot reverted to, and went with the revert.
    EXPECT_EQ(mProvider->DeleteSnapshot(mDisk, third->AsString(), nullptr), ECode::NotFound);
    std::shared_ptr<DiskInfo> info;
    EXPECT_EQ(Util::GetDiskInfo(mDisk, DiskInfo::kUuid | DiskInfo::kName, info), ECode::Success)
        << Reason();
    EXPECT_EQ(info->uuid->AsString(), uuid->AsString());
    size_t numDescriptors = 0;
    for (const auto& file : fs::directory_iterator(fs::path(mDisk->Value()).parent_path())) {
        // Adds 1 for each descriptor. At the end only that of the disk itself may be left.
        numDescriptors += file.path().extension() == ".kelp";
    }
    EXPECT_EQ(numDescriptors, 1);
}

}  // namespace
