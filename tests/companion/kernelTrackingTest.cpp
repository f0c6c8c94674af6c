// What the hypervisor's kernel writes to a disk counts as changed, too.
#include <cerrno>
#include <filesystem>
#include <set>

#include "companion/changeTrackerQlx.h"
#include "companion/diskLibBlockTrack.h"
#include "support/garnFixture.h"
#include "thread/poll.h"

namespace {

// These tests drive the block tracking of one on-demand GARN disk and check which 128-sector
// blocks it reports as changed. Blocks come from two sides: Write goes through the disk library,
// while volumes->written plays the kernel's part. Mark flushes and takes a new epoch, and Changed
// asks for what came after it, so a test must Mark again to start from an empty answer. The tests
// take that history through reopening, growing, sessions, refused kernel commands and snapshots.
constexpr uint64_t capacity = 20000;
constexpr uint64_t blockSize = 128;

class KernelTrackingTest : public GarnDiskTest {
protected:
    void SetUp() override {
        GarnDiskTest::SetUp();
        if (IsSkipped()) {
            // A skip in the base class only returns from its own SetUp, so this one has to stop by
            // itself.
            return;
        }
        path = volume + "/disk.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        disk = Open(path);
        ASSERT_DISK_OK(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL));
        Mark();
    }
    // From here on.
    void Mark() {
        ASSERT_DISK_OK(DiskLib_BlockTrackFlush(disk));
        ASSERT_DISK_OK(DiskLib_BlockTrackGetEpoch(disk, &epoch));
    }
    void Reopen() {
        ASSERT_DISK_OK(DiskLib_Close(disk));
        disk = Open(path);
        ASSERT_NE(disk, nullptr);
    }
    // One sector is enough to make its whole block count as changed.
    void Write(uint64_t sector) {
        const std::vector<uint8_t> data(DISKLIB_SECTOR_SIZE, 'x');
        ASSERT_DISK_OK(DiskLib_Write(disk, sector, 1, data.data(), nullptr, nullptr));
    }
    // Takes the handle as a parameter so that a clone can be asked with the epoch of its source.
    static std::set<uint64_t> Blocks(DiskLibHandle handle, const BlockTrackEpoch& since) {
        BlockTrackChangeInfo* changes = nullptr;
        std::set<uint64_t> blocks;
        if (!DiskLibOk(DiskLib_BlockTrackComputeChanges(handle, &since, &changes))) {
            // Stands for a refused query. No real block has this number, so a failure can't pass
            // for an empty answer.
            return {UINT64_MAX};
        }
        BlockTrackExtent extents[100];
        uint32_t count = 0;
        uint64_t covered = 0;
        EXPECT_DISK_OK(DiskLib_BlockTrackGetChanges(changes, 0, 100, extents, &count, &covered));
        for (uint32_t i = 0; i < count; i++) {
            // Extents are in sectors and are taken to start on a block boundary: offset 128 with
            // length 256 gives blocks 1 and 2. A short last extent still counts, as offset 19968
            // with length 32 gives block 156.
            for (uint64_t at = 0; at < extents[i].length; at += blockSize) {
                blocks.insert((extents[i].offset + at) / blockSize);
            }
        }
        DiskLib_BlockTrackFreeChangeInfo(changes);
        return blocks;
    }
    std::set<uint64_t> Changed() const {
        return Blocks(disk, epoch);
    }

    std::string path;
    DiskLibHandle disk = nullptr;
    BlockTrackEpoch epoch = {};
};

TEST_F(KernelTrackingTest, ItsWritesAreInEveryAnswer) {
    EXPECT_EQ(volumes->NumTrackingNodes(), 1);
    Write(5 * blockSize);
    // Block 156 is the last one and only partly there: it starts at sector 19968 and the disk ends
    // after 32 more.
    volumes->written = {1, 156};
    EXPECT_EQ(Changed(), (std::set<uint64_t>{1, 5, 156}));
    volumes->written = {2};  // before the disk is closed
    Reopen();
    // The assignment above replaced 1 and 156, so they can only come from the history that the
    // earlier query left behind.
    EXPECT_EQ(Changed(), (std::set<uint64_t>{1, 2, 5, 156}));
    Mark();
    EXPECT_EQ(Changed(), std::set<uint64_t>());
    volumes->written = {3};
    ASSERT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(volumes->NumTrackingNodes(), 0);
    // The tracking node went away with the closing, which had to fetch block 3 first. A read-only
    // open makes no new node, so 4 stays out of the answer.
    volumes->written = {4};  // which nobody asks for
    disk = Open(path, OPEN_RDONLY | OPEN_LOCK);
    EXPECT_EQ(volumes->NumTrackingNodes(), 0);
    EXPECT_EQ(Changed(), std::set<uint64_t>{3});
    ASSERT_DISK_OK(DiskLib_Close(disk));
    volumes->written.clear();
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, 2 * capacity, false, nullptr, nullptr));
    disk = Open(path);
    // The last sector after growing is 39999, in block 312. Block 3 must still be there, as
    // growing keeps the history.
    Write(2 * capacity - 1);
    EXPECT_EQ(Changed(), (std::set<uint64_t>{3, (2 * capacity - 1) / blockSize}));
    BlockTrackSession* session = nullptr;
    ASSERT_DISK_OK(DiskLib_BlockTrackStartSession(disk, &session));
    volumes->written = {9};
    BlockTrackChangeInfo* changes = nullptr;
    ASSERT_DISK_OK(DiskLib_BlockTrackQuerySession(disk, session, &changes));
    // A session counts from its own start: just block 9, without 3 and 312 from before.
    EXPECT_EQ(changes->changedSectors, blockSize);
    EXPECT_EQ(changes->kernelValues[0], 7);
    EXPECT_EQ(changes->kernelValues[1], 8);
    DiskLib_BlockTrackFreeChangeInfo(changes);
    EXPECT_DISK_OK(DiskLib_BlockTrackEndSession(disk, session));
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

// Whatever it refuses, no history goes on in which its writes may be missing.
TEST_F(KernelTrackingTest, LostAnswersEndTheHistory) {
    for (const uint32_t refused : {1212U, uint32_t{IOCTLCMD_GARN_CHANGE_TRACKING}}) {
        SCOPED_TRACE(refused);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // Set while the disk is closed, so that the refusal already meets the next open. That open
        // still has to succeed.
        volumes->interfere = [=](uint32_t command) { return command == refused ? EIO : 0; };
        disk = Open(path);
        ASSERT_NE(disk, nullptr);
        Write(0);
        // The disk's own write of block 0 is known, but an answer that may lack the kernel's
        // blocks has to fail as a whole.
        EXPECT_EQ(Changed(), std::set<uint64_t>{UINT64_MAX});
        ASSERT_DISK_OK(DiskLib_Close(disk));
        volumes->interfere = nullptr;
        disk = Open(path);
        // A kernel that works again doesn't bring the old epoch back. Only the new one from Mark
        // can be asked about.
        EXPECT_EQ(Changed(), std::set<uint64_t>{UINT64_MAX});
        Mark();
        EXPECT_EQ(Changed(), std::set<uint64_t>());
    }
    // The closing in Reopen has to get over this and still bring block 6 into the history.
    volumes->busyDisconnects = 1;
    volumes->written = {6};
    Reopen();
    EXPECT_EQ(Changed(), std::set<uint64_t>{6});
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(KernelTrackingTest, SnapshotsTakeTheMirrorOfTheHistory) {
    struct Outcome {
        int calls = 0;
        // Starts as a value that neither success nor cancelling gives, so a callback that never
        // ran shows.
        DiskLibError error = DISKLIB_ASYNC;
        int reports = 0;
        int stop = 0;
    };
    const auto done = [](void* data, uint32_t, DiskLibError error) {
        static_cast<Outcome*>(data)->calls++;
        static_cast<Outcome*>(data)->error = error;
    };
    const auto report = [](void* data, uint64_t copied, uint64_t total) {
        EXPECT_LT(copied, total);
        // Returning false cancels. With stop at 1 the first report does so; with stop at 0 none
        // does, since the count is at least 1 here.
        return ++static_cast<Outcome*>(data)->reports != static_cast<Outcome*>(data)->stop;
    };
    const std::string mirror = volume + "/disk-ctk-mirror.qld";
    Poll_InitDefault();
    const auto prepare = [&](Outcome* outcome) {
        EXPECT_EQ(DiskLib_BlockTrackSnapshotPrepare(disk, done, outcome, report, outcome),
                  DISKLIB_ASYNC);
        // The preparation ends in a callback, which needs the poll loop to turn. This waits until
        // the callback has run, however long that takes.
        while (outcome->calls == 0) {
            Poll_LoopTimeout(false, nullptr, 0, 1000000);
        }
    };
    Write(0);
    Outcome cancelled;
    cancelled.stop = 1;
    prepare(&cancelled);
    EXPECT_EQ(cancelled.error, DISKLIB_CANCELLED);
    EXPECT_FALSE(std::filesystem::exists(mirror));

    Outcome outcome;
    prepare(&outcome);
    EXPECT_DISK_OK(outcome.error);
    EXPECT_TRUE(std::filesystem::exists(mirror));
    Write(2 * blockSize);  // goes to both files
    const std::string copy = volume + "/copy.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, copy, capacity);
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    EXPECT_FALSE(std::filesystem::exists(mirror));
    DiskLibHandle clone = Open(copy);
    // Block 0 was written before the mirror was made and block 2 while it was kept, so the clone
    // needs both the copied history and the later writes. The source's epoch holds for it too.
    EXPECT_EQ(Blocks(clone, epoch), (std::set<uint64_t>{0, 2}));
    ASSERT_DISK_OK(DiskLib_Close(clone));

    Outcome again;  // and then nothing comes of the snapshot
    prepare(&again);
    EXPECT_DISK_OK(DiskLib_BlockTrackSnapshotFailed(disk));
    EXPECT_FALSE(std::filesystem::exists(mirror));
    // The reset matters: with calls still at 1 the wait in prepare would end before this
    // preparation is done. This time closing the disk has to remove the mirror.
    prepare(&(again = Outcome()));
    Reopen();
    EXPECT_FALSE(std::filesystem::exists(mirror));
    EXPECT_EQ(Changed(), (std::set<uint64_t>{0, 2}));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    Poll_Exit();
}

}  // namespace
