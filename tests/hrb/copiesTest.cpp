// First-class disks that are cloned, moved and deleted: what belongs to another disk stays.
#include "firstClassDisks.h"

namespace {

// The tests share a list of expected contents, oldest first: one entry for each snapshot, and the
// running point last. Comparing a disk against it shows whether an operation touched data it
// should have left alone.
class CopiesTest : public FirstClassDiskTest {
protected:
    static DiskCloneParam CloneTo(const std::shared_ptr<DatastorePath>& datastore) {
        DiskCloneParam param;
        param.datastore = datastore;
        param.diskType = DiskType::kThin;
        param.name = NameOf("clone");
        return param;
    }
    // Writes before each snapshot and once more after the second, storing a copy of the model each
    // time. The result is three states and a chain of three links, which is where the descriptor
    // counts in the tests come from.
    std::shared_ptr<DiskUuid> CreateWithSnapshots(std::vector<DiskModel>& states) {
        const std::shared_ptr<DiskUuid> uuid = Create("source")->uuid;
        DiskModel model(capacity, 1);
        for (const char* description : {"one", "two"}) {
            Write(uuid, model);
            states.push_back(model);
            Snap(uuid, description);
        }
        Write(uuid, model);
        states.push_back(model);
        return uuid;
    }
    void ExpectSnapshots(const std::shared_ptr<DiskUuid>& uuid,
                         const std::shared_ptr<DatastorePath>& datastore,
                         std::vector<DiskModel>& states) {
        std::vector<std::shared_ptr<DiskSnapshot>> snapshots;
        ASSERT_EQ(mDisks.GetSnapshotInfo(datastore, uuid, true, snapshots), ECode::Success);
        ASSERT_EQ(snapshots.size() + 1, states.size());
        for (size_t i = 0; i < snapshots.size(); i++) {
            const DiskLibHandle disk =
                Open(snapshots[i]->path, OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK);
            // Snapshots are listed newest first, the states oldest first with the running point at
            // the end. With three states, snapshot 0 is compared with states[1] and snapshot 1
            // with states[0].
            states[states.size() - 2 - i].ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
        Check(uuid, states.back(), datastore);
    }
};

TEST_F(CopiesTest, ClonesAreDisksOfTheirOwn) {
    std::vector<DiskModel> states;
    const auto uuid = CreateWithSnapshots(states);
    // Cloning next to the source and onto another volume has to give the same result.
    for (const auto& datastore : {mDatastore, mOther}) {
        std::shared_ptr<DiskInfo> clone;
        ASSERT_EQ(mDisks.Clone(mDatastore, uuid, CloneTo(datastore), clone, mPts), ECode::Success)
            << Reason();
        EXPECT_EQ(clone->name->Value(), "clone");
        EXPECT_FALSE(clone->changeTracking);
        EXPECT_EQ(Descriptions(clone->uuid, datastore), "ClonedHrbSnapshot;ClonedHrbSnapshot;");
        ExpectSnapshots(clone->uuid, datastore, states);
        std::string machineUuids[2];
        EXPECT_EQ(mDisks.QueryDiskDDBUuid(PathOf(uuid), machineUuids[0]), ECode::Success);
        EXPECT_EQ(mDisks.QueryDiskDDBUuid(clone->path->Value(), machineUuids[1]), ECode::Success);
        // A clone needs a machine UUID of its own; a disk that is moved keeps its UUID, as the
        // next test checks.
        EXPECT_NE(machineUuids[0], machineUuids[1]);
        // Removes the clone in each round, so the counts after the loop show whether a link was
        // left behind or one of the source's was taken along.
        EXPECT_EQ(mDisks.Delete(datastore, clone->uuid, mPts), ECode::Success) << Reason();
    }
    ExpectSnapshots(uuid, mDatastore, states);
    EXPECT_EQ(Descriptions(uuid), "two;one;");
    EXPECT_EQ(NumDescriptors(), 3);
    EXPECT_EQ(NumDescriptors(otherVolume), 0);

    // Without the running point, and in one piece.
    DiskCloneParam param = CloneTo(mOther);
    std::shared_ptr<DiskInfo> clone;
    param.skipTopLink = true;
    ASSERT_EQ(mDisks.Clone(mDatastore, uuid, param, clone, mPts), ECode::Success) << Reason();
    EXPECT_EQ(Descriptions(clone->uuid, mOther), "ClonedHrbSnapshot;");
    // The newest snapshot's contents have become the clone's running point, so the last state no
    // longer applies and one snapshot remains.
    states.pop_back();
    ExpectSnapshots(clone->uuid, mOther, states);
    // skipTopLink is still set, and the combination of the two is refused. It is switched off
    // again below so that the missing disk type is what the next call fails on.
    param.consolidate = true;
    EXPECT_EQ(mDisks.Clone(mDatastore, uuid, param, clone, mPts), ECode::NotSupported);
    param.diskType = DiskType::kNone;
    param.consolidate = false;
    EXPECT_EQ(mDisks.Clone(mDatastore, uuid, param, clone, mPts), ECode::InvalidArgument);
    // The two links of the one clone that succeeded; the refused calls have added nothing.
    EXPECT_EQ(NumDescriptors(otherVolume), 2);
}

TEST_F(CopiesTest, DisksMoveWithTheirIdentity) {
    std::vector<DiskModel> states;
    const auto uuid = CreateWithSnapshots(states);
    std::shared_ptr<DiskInfo> info;
    std::string machineUuids[2];
    EXPECT_EQ(mDisks.QueryDiskDDBUuid(PathOf(uuid), machineUuids[0]), ECode::Success);
    // The parameters carry the name "clone", but a move ignores it: the disk is still called
    // "source" afterwards.
    DiskRelocateParam param = CloneTo(mOther);
    ASSERT_EQ(mDisks.Relocate(mDatastore, uuid, param, info), ECode::Success) << Reason();
    EXPECT_EQ(info->uuid->AsString(), uuid->AsString());
    EXPECT_EQ(info->name->Value(), "source");
    EXPECT_EQ(mDisks.QueryDiskDDBUuid(info->path->Value(), machineUuids[1]), ECode::Success);
    EXPECT_EQ(machineUuids[0], machineUuids[1]);
    EXPECT_EQ(Descriptions(uuid, mOther), "two;one;");
    ExpectSnapshots(uuid, mOther, states);
    EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kPath, info), ECode::NotFound);
    EXPECT_EQ(NumDescriptors(), 0);

    // A disk in use stays where it is, and so does one that may not move.
    param.datastore = mDatastore;
    // Holds a lock on the disk for as long as it is open, which is enough to stop the move. It is
    // closed before the next attempt so that the refusal there has a different cause.
    const DiskLibHandle reader = Open(PathOf(uuid, mOther), OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK);
    EXPECT_EQ(mDisks.Relocate(mOther, uuid, param, info), ECode::Disk);
    EXPECT_DISK_OK(DiskLib_Close(reader));
    std::shared_ptr<DiskPath> path;
    ASSERT_EQ(DiskPath::Create(PathOf(uuid, mOther), path), ECode::Success);
    OfflineDiskDDBHandle keys(path);
    EXPECT_EQ(mDisks.UpdateDiskControlFlags(keys, path, 2, false, true), ECode::Success);
    EXPECT_EQ(mDisks.Relocate(mOther, uuid, param, info), ECode::BadState);
    // The disk still may not move, yet the answer is InvalidArgument rather than BadState: a move
    // to the datastore it is already on is rejected first.
    EXPECT_EQ(mDisks.Relocate(mOther, uuid, CloneTo(mOther), info), ECode::InvalidArgument);
    EXPECT_EQ(NumDescriptors(), 0);
    EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kPath, info), ECode::NotFound);
    ExpectSnapshots(uuid, mOther, states);
    EXPECT_EQ(mDisks.GetInfo(mOther, uuid, DiskInfo::kAll, info), ECode::Success) << Reason();
    // A refused move must leave the record as settled as before, not marked as under way.
    EXPECT_FALSE(info->tentative);
}

// What others made of a disk's snapshot stands on its links.
TEST_F(CopiesTest, DeletingALinkedCloneSparesTheDiskBelow) {
    std::vector<DiskModel> states;
    const auto uuid = CreateWithSnapshots(states);
    const auto provider = DiskSnapshotProviderFactory::GetProvider();
    std::vector<std::shared_ptr<DiskSnapshot>> snapshots;
    ASSERT_EQ(mDisks.GetSnapshotInfo(mDatastore, uuid, true, snapshots), ECode::Success);
    std::shared_ptr<DiskPath> disk, clone;
    ASSERT_EQ(DiskPath::Create(PathOf(uuid), disk), ECode::Success);
    ASSERT_EQ(DiskPath::Create(std::string(volume) + "/clone.kelp", clone), ECode::Success);
    // Makes a disk on top of the newest snapshot. It shares the source's lower links, so deleting
    // it may remove no more than what was added above them.
    ASSERT_EQ(provider->ResurfaceSnapshot(disk, snapshots[0]->id->AsString(), clone, true, "", "",
                                          {}, nullptr, nullptr),
              ECode::Success)
        << Reason();
    std::shared_ptr<DiskInfo> info;
    // The new disk can't be registered as it stands; it first needs the identity it gets further
    // down.
    EXPECT_EQ(mDisks.Register(mDatastore, clone, NameOf("clone"), info, mPts, true),
              ECode::BadState);

    // A record that names somebody else's disk doesn't delete it.
    EXPECT_EQ(mDisks.UpdatePath(mDatastore, uuid, clone, mPts), ECode::Success);
    EXPECT_EQ(mDisks.Delete(mDatastore, uuid, mPts), ECode::ForeignDisk);
    EXPECT_TRUE(fs::exists(clone->Value()));
    EXPECT_EQ(mDisks.UpdatePath(mDatastore, uuid, disk, mPts), ECode::Success);

    // With an identity that its host gave it.
    std::shared_ptr<DiskUuid> own;
    ASSERT_EQ(DiskUuid::GenerateRandom(own), ECode::Success);
    OfflineDiskDDBHandle keys(clone);
    // With its own UUID written to the descriptor, the clone can be registered and addressed like
    // other disks.
    ASSERT_EQ(keys.Set({{"hrb.uuid", own->AsString()}}, false, false), ECode::Success);
    ASSERT_EQ(mDisks.Reregister(mDatastore, clone, mPts), ECode::Success) << Reason();
    std::shared_ptr<SnapshotUuid> snapshot = Snap(own, "of the clone");
    ASSERT_NE(snapshot, nullptr);
    // The snapshots below belong to the source, so the clone can neither delete them nor go back
    // to them, although its chain runs through them.
    EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, own, snapshots[0]->id, mPts), ECode::NotFound);
    EXPECT_EQ(mDisks.RevertToSnapshot(mDatastore, own, snapshots[1]->id), ECode::InvalidArgument);
    EXPECT_EQ(mDisks.Delete(mDatastore, own, mPts), ECode::Success) << Reason();
    EXPECT_FALSE(fs::exists(clone->Value()));
    // The clone had gained a link with its snapshot. Its links are gone, and the source's three
    // are still there with their contents.
    EXPECT_EQ(NumDescriptors(), 3);
    ExpectSnapshots(uuid, mDatastore, states);
}

}  // namespace
