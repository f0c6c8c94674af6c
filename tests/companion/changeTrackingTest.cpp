/*
 * Tests that a disk can tell which blocks were written since an epoch, and that it refuses to
 * answer once its history doesn't cover that epoch. ChangeTrackingTest has the shared steps:
 * create a disk with tracking on, write, flush and take the epoch, then read the changes as a
 * vector of blocks. RandomTrackingTest adds a model that counts the writes to a block and compares
 * it with the disk across snapshots, combines, renames, clones, growth and kills. Sessions have to
 * end before their disk handle is closed, and an epoch is taken after a flush if the writes so far
 * should lie before it.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/owned.h"
#include "companion/diskLibBlockTrack.h"
#include "support/chainFixture.h"
#include "support/storageLog.h"

namespace {

constexpr uint64_t blockSize = 128;

// The tracker's error goes above the low byte, which is left to DiskLib's own code, so one
// comparison covers both.
constexpr DiskLibError Tracking(ChangeTrackerError error) {
    return DISKLIB_CHANGETRACK | error << 8;
}

using Blocks = std::vector<bool>;

class ChangeTrackingTest : public ChainTest {
protected:
    DiskLibHandle CreateTracked(const std::string& name,
                                DiskLibCreateType type = DISKLIB_CREATE_MONOLITHIC_SPARSE) {
        CreateBase(name, type);
        DiskLibHandle disk = OpenChain(name);
        EXPECT_DISK_OK(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL));
        return disk;
    }

    static void Write(DiskLibHandle disk, uint64_t sector, uint64_t count = 1) {
        const std::string data(count * DISKLIB_SECTOR_SIZE, 'w');
        EXPECT_DISK_OK(DiskLib_Write(disk, sector, count, data.data(), nullptr, nullptr));
    }

    // Flushing first closes the epoch that took the writes so far, so a later question with the
    // returned value leaves them out. Without writes since the last flush the number stays as it
    // is.
    static BlockTrackEpoch FlushedEpoch(DiskLibHandle disk) {
        BlockTrackEpoch epoch = {};
        EXPECT_DISK_OK(DiskLib_BlockTrackFlush(disk));
        EXPECT_DISK_OK(DiskLib_BlockTrackGetEpoch(disk, &epoch));
        return epoch;
    }

    // The changed blocks, asked for a few extents at a time. Frees the record.
    static Blocks Read(BlockTrackChangeInfo* changes) {
        // Entry n stands for block n. The vector grows no further than the last changed block, so
        // it never ends in false and can be compared directly with Difference or a literal.
        Blocks blocks;
        // With three extents a call, longer answers take several calls, and the next one goes on
        // at start + covered. The first call that fails ends the loop.
        constexpr uint32_t most = 3;
        BlockTrackExtent extents[most];
        uint32_t count = 0;
        uint64_t covered = 0;
        for (uint64_t start = 0; DiskLibOk(
                 DiskLib_BlockTrackGetChanges(changes, start, most, extents, &count, &covered));
             start += covered) {
            for (uint32_t i = 0; i < count; i++) {
                const uint64_t end = extents[i].offset + extents[i].length;
                for (uint64_t block = extents[i].offset / blockSize; block * blockSize < end;
                     block++) {
                    blocks.resize(std::max<size_t>(blocks.size(), block + 1));
                    blocks[block] = true;
                }
            }
        }
        DiskLib_BlockTrackFreeChangeInfo(changes);
        return blocks;
    }

    // There is a record to free only after success, and Read does that. After an error blocks is
    // empty, so nothing from an earlier question stays in it.
    static DiskLibError Changes(DiskLibHandle disk, const BlockTrackEpoch& since, Blocks* blocks) {
        BlockTrackChangeInfo* changes = nullptr;
        const DiskLibError error = DiskLib_BlockTrackComputeChanges(disk, &since, &changes);
        *blocks = DiskLibOk(error) ? Read(changes) : Blocks();
        return error;
    }

    std::string TrackingFile(const std::string& name) {
        return folder / name + "-ctk.qld";
    }
};

// A disk whose blocks have versions, and what its clients have to hear of.
struct TrackedDisk {
    // What a client would keep with a backup: the epoch and the versions the blocks had then.
    // While exact is true the answer must match the model. Once it's false, blocks may be reported
    // that weren't written, but none may be missing.
    struct Point {
        BlockTrackEpoch epoch;
        std::vector<uint32_t> versions;
        bool exact;
    };
    // The versions are those of the last query, or of the start if there was none, since a query
    // moves the session's starting point on.
    struct Session {
        BlockTrackSession* session;
        std::vector<uint32_t> versions;
    };

    static Blocks Difference(const std::vector<uint32_t>& before,
                             const std::vector<uint32_t>& after) {
        Blocks blocks;
        for (size_t i = 0; i < after.size(); i++) {
            // A block past the end of before came with growth and counts from version 0, so it's
            // changed once it has been written. For {1, 0} and {1, 2, 0, 1} the answer is {false,
            // true, false, true}.
            if (i >= before.size() ? after[i] != 0 : after[i] != before[i]) {
                blocks.resize(i + 1);
                blocks[i] = true;
            }
        }
        return blocks;
    }

    std::vector<uint32_t> versions;
    std::vector<Point> points;
    std::vector<Session> sessions;
};

class RandomTrackingTest : public ChangeTrackingTest {
protected:
    static uint64_t BlocksOf(uint64_t sectors) {
        // Rounds up so that a partial last block counts: 129 sectors are 2 blocks.
        return (sectors + blockSize - 1) / blockSize;
    }

    void WriteSome() {
        const uint64_t size = model.versions.size() * blockSize;
        const uint64_t start = random() % (size - 1);
        // The last block may be partial, so start can lie past the end of the disk, and count is
        // then 0. A disk of 1000 sectors has 8 blocks and a size of 1024 here: a start of 1010
        // writes nothing, and one of 900 writes at most 100 sectors.
        const uint64_t count =
            std::min<uint64_t>(1 + random() % 300, sectors - std::min(start, sectors));
        if (count == 0) {
            return;
        }
        Write(disk, start, count);
        // Goes by the last sector written, not the one after it: sectors 100 to 159 raise the
        // versions of blocks 0 and 1.
        for (uint64_t block = start / blockSize; block <= (start + count - 1) / blockSize;
             block++) {
            model.versions[block]++;
        }
    }

    // Each in a part of its own, while others flush and ask.
    void WriteFromThreads() {
        std::vector<std::thread> writers;
        // With four separate parts no two threads touch the same entry of model.versions, so it
        // needs no lock. The shared generator has none either, which is why the seeds are drawn in
        // this thread and the writers use generators of their own.
        const uint64_t share = model.versions.size() / 4;
        for (uint64_t part = 0; part < 4; part++) {
            writers.emplace_back([this, part, share, seed = random()] {
                std::mt19937 own(seed);
                for (int i = 0; i < 20; i++) {
                    const uint64_t block = part * share + own() % share;
                    Write(disk, block * blockSize + own() % 16);
                    model.versions[block]++;
                }
            });
        }
        for (int i = 0; i < 5; i++) {
            EXPECT_DISK_OK(DiskLib_BlockTrackFlush(disk));
        }
        for (std::thread& writer : writers) {
            writer.join();
        }
    }

    void Ask(size_t index) {
        const TrackedDisk::Point& point = model.points[index];
        Blocks changed;
        ASSERT_DISK_OK(Changes(disk, point.epoch, &changed));
        const Blocks expected = TrackedDisk::Difference(point.versions, model.versions);
        // A block the model knows as changed must be reported even if the point isn't exact. The
        // answer may be shorter than expected, hence the check of its size.
        for (size_t i = 0; i < expected.size(); i++) {
            ASSERT_TRUE(!expected[i] || (i < changed.size() && changed[i])) << "block " << i;
        }
        if (point.exact) {
            ASSERT_EQ(changed, expected);
        }
    }

    void AskSession(TrackedDisk::Session* session) {
        BlockTrackChangeInfo* changes = nullptr;
        ASSERT_DISK_OK(DiskLib_BlockTrackQuerySession(disk, session->session, &changes));
        // This can always ask for an exact match, because the steps that make answers coarser,
        // combining and growing, end the sessions first.
        ASSERT_EQ(Read(changes), TrackedDisk::Difference(session->versions, model.versions));
        session->versions = model.versions;
    }

    void EndSessions() {
        for (const TrackedDisk::Session& session : model.sessions) {
            EXPECT_DISK_OK(DiskLib_BlockTrackEndSession(disk, session.session));
        }
        model.sessions.clear();
    }

    void Reopen(const std::string& next) {
        EndSessions();
        EXPECT_DISK_OK(DiskLib_Close(disk));
        name = next;
        disk = OpenChain(name);
    }

    std::string NewName() {
        return "disk" + std::to_string(++names);
    }

    void Snapshot() {
        const std::string child = NewName();
        EXPECT_DISK_OK(CreateChild(disk, child));
        // The disk opened so far becomes a link below the child. Its name has to be kept before
        // Reopen replaces it.
        links.push_back(name);
        Reopen(child);
    }

    void Combine() {
        EndSessions();
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain(name, OPEN_LOCK | OPEN_MULTIWRITER);
        // The + 1 is for the disk itself, on top of the links below it. The data ends up in the
        // base: with disk1 and disk2 below disk3, the loop unlinks disk3, then disk2, and the test
        // goes on with disk1.
        ASSERT_DISK_OK(DiskLib_SyncCombine(disk, 0, links.size() + 1, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        for (links.push_back(name); links.size() > 1; links.pop_back()) {
            EXPECT_DISK_OK(DiskLib_Unlink(Path(links.back()).c_str(), nullptr));
            EXPECT_FALSE(std::filesystem::exists(TrackingFile(links.back())));
        }
        name = links.front();
        links.clear();
        disk = OpenChain(name);
        BlursAnswers();
    }

    // What is known of whole blocks may have become coarser.
    void BlursAnswers() {
        for (TrackedDisk::Point& point : model.points) {
            point.exact = false;
        }
    }

    void Travel() {
        // A disk with links below it is combined instead, so renaming, cloning and growing are
        // done to a disk without a parent.
        if (!links.empty()) {
            return Combine();
        }
        const std::string next = NewName();
        switch (random() % 3) {
            case 0:
                EndSessions();
                EXPECT_DISK_OK(DiskLib_Close(disk));
                EXPECT_DISK_OK(DiskLib_Rename(Path(name).c_str(), Path(next).c_str(), nullptr));
                EXPECT_FALSE(std::filesystem::exists(TrackingFile(name)));
                name = next;
                disk = OpenChain(name);
                break;
            case 1: {
                // The clone has to take the history along: the test goes on with the copy, and the
                // points keep their epochs and stay exact.
                DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, Path(next), 0);
                EXPECT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
                Reopen(next);
                break;
            }
            default: {
                EndSessions();
                sectors += 128 * (1 + random() % 40);
                DiskLibHandle grown = nullptr;
                bool closed = false;
                ASSERT_DISK_OK(DiskLib_GrowWithHandle(disk, nullptr, sectors, false, nullptr,
                                                      nullptr, &grown, &closed));
                disk = closed ? grown : disk;
                Reopen(name);
                model.versions.resize(BlocksOf(sectors));
                BlursAnswers();
            }
        }
    }

    // The disk as another process finds it after this one was killed.
    void Kill() {
        // Nothing is done while there are links below, since the files are picked by the name of a
        // single disk. The disk itself stays open and goes on as before, so its points remain
        // valid in the model.
        const std::string victim = links.empty() ? name : "";
        if (victim.empty()) {
            return;
        }
        const std::string copy = folder / "killed";
        std::filesystem::create_directory(copy);
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            if (entry.is_regular_file() && entry.path().filename().string().starts_with(victim)) {
                std::filesystem::copy_file(entry.path(), copy / entry.path().filename());
            }
        }
        DiskLibHandle after =
            Open(copy + "/" + victim + ".qld", OPEN_LOCK | OPEN_PARENT | OPEN_CHECK_REPAIR);
        Blocks changed;
        // The files were copied while the disk was open, so the latest writes may be missing from
        // the tracking file. The copy therefore has to begin a new history and refuse the old
        // epochs, while an epoch taken from it now works.
        for (const TrackedDisk::Point& point : model.points) {
            EXPECT_EQ(Changes(after, point.epoch, &changed), Tracking(CHANGETRACKER_INVALIDUUID));
        }
        BlockTrackEpoch start = {};
        EXPECT_DISK_OK(DiskLib_BlockTrackGetEpoch(after, &start));
        EXPECT_DISK_OK(Changes(after, start, &changed));
        EXPECT_DISK_OK(DiskLib_Close(after));
        std::filesystem::remove_all(copy);
    }

    std::mt19937 random;
    uint64_t sectors = capacity;
    // Isn't set back between runs, so a new disk never meets the files of an earlier one.
    int names = 0;
    std::string name;
    DiskLibHandle disk = nullptr;
    std::vector<std::string> links;  // below the disk, the base first
    TrackedDisk model;
};

TEST_F(RandomTrackingTest, NoChangeIsEverMissing) {
    for (int run = 0; run < 12; run++) {
        SCOPED_TRACE(run);
        // The number of the run is the seed, so a run that fails draws the same choices again.
        random.seed(run);
        sectors = capacity;
        name = NewName();
        model = {};
        model.versions.resize(BlocksOf(sectors));
        disk = CreateTracked(
            name, run % 2 == 0 ? DISKLIB_CREATE_MONOLITHIC_SPARSE : DISKLIB_CREATE_TWOGB_FLAT);
        for (int step = 0; step < 120 && !HasFailure(); step++) {
            // A case whose second condition fails leaves its draw to a later one: a 60 without any
            // point starts a session, an 85 without sessions reopens the disk, and a 92 with three
            // links goes to Travel, which combines them.
            const uint32_t choice = random() % 100;
            if (choice < 40) {
                WriteSome();
            } else if (choice < 45) {
                WriteFromThreads();
            } else if (choice < 60) {
                model.points.push_back({FlushedEpoch(disk), model.versions, true});
            } else if (choice < 75 && !model.points.empty()) {
                Ask(random() % model.points.size());
            } else if (choice < 80) {
                BlockTrackSession* session = nullptr;
                EXPECT_DISK_OK(DiskLib_BlockTrackStartSession(disk, &session));
                model.sessions.push_back({session, model.versions});
            } else if (choice < 88 && !model.sessions.empty()) {
                AskSession(&model.sessions[random() % model.sessions.size()]);
            } else if (choice < 90) {
                Reopen(name);
            } else if (choice < 94 && links.size() < 3) {
                Snapshot();
            } else if (choice < 98) {
                Travel();
            } else {
                Kill();
            }
        }
        EndSessions();
        EXPECT_DISK_OK(DiskLib_Close(disk));
        links.clear();
    }
}

TEST_F(ChangeTrackingTest, EpochsAndFilesAreAsDescribed) {
    DiskLibHandle disk = CreateTracked("disk");
    uint64_t size = 0;
    EXPECT_DISK_OK(DiskLib_BlockTrackGetBlockSize(disk, &size));
    EXPECT_EQ(size, blockSize);
    BlockTrackEpoch epoch = {};
    EXPECT_DISK_OK(DiskLib_BlockTrackGetEpoch(disk, &epoch));
    EXPECT_EQ(epoch.epoch, 0u);
    EXPECT_EQ(DiskLib_BlockTrackActivate(disk, 0, true, 0),
              Tracking(CHANGETRACKER_ALREADYTRACKING));

    // Sector 300 lies in block 300 / 128 = 2, the one expected below.
    Write(disk, 300);
    const BlockTrackEpoch first = FlushedEpoch(disk);
    EXPECT_EQ(first.epoch, 1u);
    EXPECT_EQ(FlushedEpoch(disk).epoch, 1u);  // nothing changed
    Blocks blocks;
    EXPECT_DISK_OK(Changes(disk, epoch, &blocks));  // all that the disk held
    EXPECT_EQ(blocks, Blocks({false, false, true}));
    EXPECT_DISK_OK(Changes(disk, first, &blocks));
    EXPECT_EQ(blocks, Blocks());

    // An epoch must lie within the history and carry its uuid. Epoch 2 is beyond the current 1,
    // and a single changed bit in the uuid makes it belong to another history.
    BlockTrackEpoch other = first;
    other.epoch = 2;
    EXPECT_EQ(Changes(disk, other, &blocks), Tracking(CHANGETRACKER_INVALIDRANGE));
    other = first;
    other.uuid[3] ^= 1;
    EXPECT_EQ(Changes(disk, other, &blocks), Tracking(CHANGETRACKER_INVALIDUUID));
    EXPECT_EQ(DiskLib_BlockTrackIncrementEpoch(disk, 0xFFFFFFFE),
              Tracking(CHANGETRACKER_INVALIDRANGE));

    // Before the epochs run out a new history begins.
    EXPECT_DISK_OK(DiskLib_BlockTrackIncrementEpoch(disk, 0xFFFFFFF0));
    Write(disk, 0);
    const BlockTrackEpoch fresh = FlushedEpoch(disk);
    EXPECT_EQ(Changes(disk, first, &blocks), Tracking(CHANGETRACKER_INVALIDUUID));
    EXPECT_LT(fresh.epoch, 10u);
    other = fresh;
    other.epoch = 0;
    EXPECT_DISK_OK(Changes(disk, other, &blocks));
    EXPECT_EQ(blocks, Blocks({true, false, true}));

    BlockTrackChangeInfo* all = nullptr;
    EXPECT_DISK_OK(DiskLib_BlockTrackMapAllChanges(disk, &all));
    EXPECT_EQ(Read(all), Blocks({true, false, true}));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = Open(Path("disk"), OPEN_NOIO);  // answers from the file
    EXPECT_TRUE(DiskLib_BlockTrackIsActive(disk));
    EXPECT_DISK_OK(DiskLib_BlockTrackGetEpoch(disk, &epoch));
    EXPECT_EQ(Changes(disk, epoch, &blocks), Tracking(CHANGETRACKER_NOTRACKING));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // Closing and opening keeps the history, so fresh still works here. Reading the changes needs
    // no write access, unlike turning tracking off.
    disk = OpenChain("disk", OPEN_LOCK | OPEN_RDONLY);
    EXPECT_EQ(DiskLib_BlockTrackDeactivate(disk), DISKLIB_RDONLY);
    EXPECT_DISK_OK(Changes(disk, fresh, &blocks));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = OpenChain("disk");
    struct stat open, named;
    ASSERT_EQ(fstat(static_cast<int>(DiskLib_BlockTrackGetFD(disk)), &open), 0);
    ASSERT_EQ(stat(TrackingFile("disk").c_str(), &named), 0);
    EXPECT_EQ(open.st_ino, named.st_ino);
    EXPECT_DISK_OK(DiskLib_BlockTrackReset(disk));
    EXPECT_EQ(Changes(disk, fresh, &blocks), Tracking(CHANGETRACKER_INVALIDUUID));
    EXPECT_DISK_OK(DiskLib_BlockTrackDeactivate(disk));
    EXPECT_FALSE(DiskLib_BlockTrackIsActive(disk));
    EXPECT_FALSE(DiskLib_BlockTrackSetFD(disk, 0));
    EXPECT_FALSE(std::filesystem::exists(TrackingFile("disk")));
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(ChangeTrackingTest, WritesWithoutTrackingEndTheHistory) {
    DiskLibHandle disk = CreateTracked("disk");
    const BlockTrackEpoch epoch = FlushedEpoch(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Opening without filters costs nothing as long as nothing is written: the epoch still works
    // afterwards.
    disk = OpenChain("disk", OPEN_LOCK | OPEN_NOFILTERS);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    Blocks blocks;
    disk = OpenChain("disk");
    EXPECT_DISK_OK(Changes(disk, epoch, &blocks));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("disk", OPEN_LOCK | OPEN_NOFILTERS);
    Write(disk, 0);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // A read-only disk notices the untracked write but can't begin a new history, so it reports
    // NEEDREINIT. The writable open below does begin one, and the old epoch then has the wrong
    // uuid.
    disk = OpenChain("disk", OPEN_LOCK | OPEN_RDONLY);
    EXPECT_EQ(Changes(disk, epoch, &blocks), Tracking(CHANGETRACKER_NEEDREINIT));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("disk");
    EXPECT_EQ(Changes(disk, epoch, &blocks), Tracking(CHANGETRACKER_INVALIDUUID));
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// A backup of a snapshot takes the snapshot's epoch, and the next one asks the disk what changed
// since.
TEST_F(ChangeTrackingTest, SnapshotsHaveTheirPlaceInTheHistory) {
    DiskLibHandle disk = CreateTracked("one");
    const auto snapshot = [&](const char* next, uint64_t block) {
        EXPECT_DISK_OK(CreateChild(disk, next));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain(next);
        Write(disk, block * blockSize);
    };
    const auto changedSince = [&](const char* name) {
        DiskLibHandle link = OpenChain(name, OPEN_NOIO);
        BlockTrackEpoch epoch = {};
        EXPECT_DISK_OK(DiskLib_BlockTrackGetEpoch(link, &epoch));
        EXPECT_DISK_OK(DiskLib_Close(link));
        Blocks blocks;
        EXPECT_DISK_OK(Changes(disk, epoch, &blocks));
        return blocks;
    };
    Write(disk, 0);
    // Blocks 0, 1 and 2 are written to "one", "two" and "three" in turn, so the changes since
    // "one" are blocks 1 and 2, and since "two" it's block 2 alone.
    snapshot("two", 1);
    snapshot("three", 2);
    EXPECT_DISK_OK(DiskLib_BlockTrackFlush(disk));
    EXPECT_EQ(changedSince("one"), Blocks({false, true, true}));
    EXPECT_EQ(changedSince("two"), Blocks({false, false, true}));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Opening and closing the lowest link by itself must not cut "three" off from its epoch.
    for (int i = 0; i < 3; i++) {  // as to write its keys
        EXPECT_DISK_OK(DiskLib_Close(OpenChain("one")));
    }
    disk = OpenChain("three");
    EXPECT_EQ(changedSince("one"), Blocks({false, true, true}));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = OpenChain("three", OPEN_LOCK | OPEN_MULTIWRITER);
    Write(disk, 3 * blockSize);
    // Joins "one" and "two" and leaves "three" on top. Block 1 now belongs to what "one" holds, so
    // the changes since its epoch are block 2 and the newly written block 3.
    EXPECT_DISK_OK(DiskLib_SyncCombine(disk, 1, 2, nullptr, nullptr));
    EXPECT_EQ(changedSince("one"), Blocks({false, false, true, true}));  // which is "two" now
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// What a disk held before it went back to a snapshot isn't in the history that goes on from there.
TEST_F(ChangeTrackingTest, GivenUpChildrenTakeTheirEpochsAlong) {
    DiskLibHandle disk = CreateTracked("base");
    Write(disk, 0);
    const BlockTrackEpoch before = FlushedEpoch(disk);
    std::vector<BlockTrackEpoch> lost;
    const auto useChild = [&](const char* name) {
        EXPECT_DISK_OK(CreateChild(disk, name));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain(name);
        Write(disk, blockSize);
        lost.emplace_back();
        // A client could hold the child's epoch from before the flush or from after it, so both
        // are kept.
        EXPECT_DISK_OK(DiskLib_BlockTrackGetEpoch(disk, &lost.back()));
        lost.push_back(FlushedEpoch(disk));
    };
    const auto expectLost = [&] {
        Blocks blocks;
        for (const BlockTrackEpoch& epoch : lost) {
            // The tracker's reason may differ from epoch to epoch, so it's left out of the
            // comparison.
            EXPECT_EQ(DiskLibErrorCode(Changes(disk, epoch, &blocks)), DISKLIB_CHANGETRACK);
        }
    };
    useChild("first");
    Blocks blocks;
    EXPECT_DISK_OK(Changes(disk, before, &blocks));
    EXPECT_EQ(blocks, Blocks({false, true}));
    for (const char* next : {"second", "third"}) {
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain("base");
        expectLost();
        std::vector<BlockTrackEpoch> earlier = lost;
        useChild(next);
        // The new child has added its own two epochs to lost, and those it may answer. The swap
        // checks it against the earlier ones alone, and the second swap puts the full list back
        // for the next round.
        std::swap(lost, earlier);
        expectLost();
        std::swap(lost, earlier);
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("base");
    // A higher number must not bring lost epochs back. One that was too high for the base can now
    // lie within its range, so the refusal can't rest on the number alone.
    EXPECT_DISK_OK(DiskLib_BlockTrackIncrementEpoch(disk, 10));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("base");
    for (int i = 0; i < 5; i++) {
        expectLost();
        Write(disk, 2 * blockSize);
        FlushedEpoch(disk);
        expectLost();
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// What a client copied may not have reached the storage. The disk must tell, or be unable to.
TEST_F(ChangeTrackingTest, PowerFailuresTakeNoDataBackUnnoticed) {
    DiskLibHandle disk = CreateTracked("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    StorageLog log(folder.path());
    disk = OpenChain("disk");
    Write(disk, 0, 4 * blockSize);
    const BlockTrackEpoch epoch = FlushedEpoch(disk);
    // From here on a client may hold the epoch and a copy of the data, so states from before this
    // aren't tried.
    const size_t copied = log.Count();
    EXPECT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    std::mt19937_64 random(1);
    int lost = 0;
    for (size_t events = copied; events <= log.Count(); events++) {
        const TempDir after;
        log.Restore(events, random, after.path());
        for (const std::string name : {"/disk.qld", "/child.qld"}) {
            DiskLibHandle restored = nullptr;
            const std::string path = after.path() + name;
            if (!DiskLibOk(
                    DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &restored))) {
                continue;  // it isn't whole yet
            }
            std::string data(4 * blockSize * DISKLIB_SECTOR_SIZE, '\0');
            EXPECT_DISK_OK(DiskLib_Read(restored, 0, 4 * blockSize, data.data(), nullptr, nullptr));
            Blocks blocks;
            // Write filled the blocks with 'w', so any other byte means that data is gone. The
            // disk may then not answer for this epoch, or a client would take its copy to be
            // current. With the data in place a refusal is accepted too.
            const bool isAnswered = DiskLibOk(Changes(restored, epoch, &blocks));
            const bool isThere = data.find_first_not_of('w') == std::string::npos;
            EXPECT_TRUE(isThere || !isAnswered) << name << " after " << events;
            lost += isThere ? 0 : 1;
            EXPECT_DISK_OK(DiskLib_Close(restored));
        }
    }
    // At least one restored disk must have lost data, or the check above was never put to use.
    EXPECT_GT(lost, 0);
}

TEST_F(ChangeTrackingTest, BeginsAgainWhileOthersWrite) {
    DiskLibHandle disk = CreateTracked("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    std::atomic<bool> done = false;
    std::vector<std::thread> writers;
    for (uint64_t i = 1; i < 4; i++) {
        writers.emplace_back([&, i] {
            while (!done) {
                Write(disk, i * blockSize);
            }
        });
    }
    for (int i = 0; i < 50; i++) {
        EXPECT_DISK_OK(DiskLib_BlockTrackReset(disk));
    }
    // Taken while the writers still run, so their blocks may or may not count as changed. Block 0
    // is written after they have ended, and it's the one that must be reported.
    const BlockTrackEpoch epoch = FlushedEpoch(disk);
    done = true;
    for (std::thread& writer : writers) {
        writer.join();
    }
    Write(disk, 0);
    Blocks blocks;
    EXPECT_DISK_OK(Changes(disk, epoch, &blocks));
    EXPECT_TRUE(!blocks.empty() && blocks[0]);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// A damaged tracking file costs its history, not the disk.
TEST_F(ChangeTrackingTest, DamagedFilesStartOver) {
    DiskLibHandle disk = CreateTracked("disk");
    const BlockTrackEpoch epoch = FlushedEpoch(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    const std::string file = TrackingFile("disk");
    const std::string sound = folder / "sound";
    // Copied after the close, so it holds the finished state. It's put back after each kind of
    // damage, which keeps the cases apart.
    std::filesystem::copy_file(file, sound);
    struct Damage {
        const char* what;
        off_t offset;
        uint32_t value;
    };
    constexpr Damage damages[] = {
        {"magic", 0, 1},
        {"header size", 12, 0},
        {"capacity", 16, 5},
        {"current epoch", 24, 0xFFFFFFFF},
        {"flags", 32, 3},
        {"block size", 36, 0},
        {"number of blocks", 40, 1 << 30},
    };
    const auto expectNewHistory = [&](const char* what) {
        SCOPED_TRACE(what);
        Blocks blocks;
        disk = OpenChain("disk");
        EXPECT_EQ(Changes(disk, epoch, &blocks), Tracking(CHANGETRACKER_INVALIDUUID));
        Write(disk, 200);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        std::filesystem::copy_file(sound, file, std::filesystem::copy_options::overwrite_existing);
    };
    for (const Damage& damage : damages) {
        const int descriptor = open(file.c_str(), O_WRONLY | O_CLOEXEC);
        ASSERT_EQ(pwrite(descriptor, &damage.value, 4, damage.offset), 4);
        close(descriptor);
        expectNewHistory(damage.what);
    }
    for (const off_t length : {0, 100, 512, 700}) {
        ASSERT_EQ(truncate(file.c_str(), length), 0);
        expectNewHistory("length");
    }
    std::filesystem::remove(file);
    expectNewHistory("missing");
    // With the sound copy in place the old epoch works again, so the refusals above came from the
    // damage and not from the copying.
    Blocks blocks;
    disk = OpenChain("disk");
    EXPECT_DISK_OK(Changes(disk, epoch, &blocks));
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// Only a tracking file beside the disk is ever replaced or deleted.
TEST_F(ChangeTrackingTest, OtherFilesStayAsTheyAre) {
    const auto write = [](const std::string& path) { std::ofstream(path) << "somebody's own"; };
    const auto expectThere = [](const std::string& path) {
        std::string text;
        std::getline(std::ifstream(path), text);
        EXPECT_EQ(text, "somebody's own");
    };
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    // Another file already has the name that tracking would use. Activating must fail, and neither
    // that nor closing the disk may touch it.
    write(TrackingFile("disk"));
    DiskLibHandle disk = OpenChain("disk");
    EXPECT_EQ(DiskLib_BlockTrackActivate(disk, 0, true, 0), Tracking(CHANGETRACKER_FILEEXISTS));
    EXPECT_FALSE(DiskLib_BlockTrackIsActive(disk));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    expectThere(TrackingFile("disk"));

    std::filesystem::create_directory(folder / "below");
    write(folder / "theirs");
    // The names point to a file outside the disk's folder, to one beside the disk that isn't a
    // tracking file, and to files of the disk itself. In each case the disk has to open and take
    // writes without tracking, and deleting it must leave both foreign files alone.
    for (const char* name : {"../theirs", "theirs", "below.qld", "below-flat.qld"}) {
        SCOPED_TRACE(name);
        const std::string path = folder / "below/below.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 1000);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        write(folder / "below/theirs");
        std::ofstream(path, std::ios::app) << "changeTrackPath=\"" << name << "\"\n";
        disk = Open(path);
        EXPECT_FALSE(DiskLib_BlockTrackIsActive(disk));
        Write(disk, 0);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
        expectThere(folder / "theirs");
        expectThere(folder / "below/theirs");
    }
}

TEST_F(ChangeTrackingTest, BlockSizesFollowTheCapacity) {
    struct Case {
        uint64_t capacity;
        uint64_t blockSize;
        uint32_t type;
        uint64_t expected;  // 0: refused
    };
    // The capacity at which type 0 goes from 128 to 256 sectors a block, while one sector less
    // still gets 128. Type 1 keeps 128 here and gets 256 one sector past 0x800000 blocks of 128.
    constexpr uint64_t step = 0x40001 * 1024;
    constexpr Case cases[] = {
        {1048576, 0, 0, 128},
        {step - 1, 0, 0, 128},
        {step, 0, 0, 256},
        {step, 0, 1, 128},
        {step, 64, 1, 128},
        {step, 64, 0, 0},
        {0x800000 * 128 + 1, 0, 1, 256},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.capacity);
        ChangeTracker* tracker = nullptr;
        const ChangeTrackerError error =
            ChangeTracker_Init(nullptr, one.capacity, one.blockSize, one.type, &tracker);
        EXPECT_EQ(error, one.expected != 0 ? CHANGETRACKER_OK : CHANGETRACKER_MAPTOOBIG);
        if (tracker == nullptr) {
            continue;
        }
        char uuid[CHANGETRACKER_UUID_SIZE];
        uint32_t epoch = 0;
        EXPECT_EQ(ChangeTracker_AddChangeMap(tracker, nullptr, uuid, &epoch), CHANGETRACKER_OK);
        // Updates the length of one block, ending at the capacity. If the capacity isn't a
        // multiple of the block size, this crosses a boundary and touches 2 blocks: 0x800000 * 128
        // + 1 leaves 1 sector over with blocks of 256.
        EXPECT_EQ(ChangeTracker_UpdateData(tracker, one.capacity - one.expected, one.expected),
                  one.capacity % one.expected == 0 ? 1u : 2u);
        ChangeTracker_Done(tracker);
    }
}

TEST_F(ChangeTrackingTest, ExtentsCountAsBlocks) {
    DiskLibHandle disk = CreateTracked("disk");
    const BlockTrackEpoch epoch = FlushedEpoch(disk);
    struct Case {
        BlockTrackExtent extent;
        bool exact;
        Blocks expected;
    };
    const uint64_t tail = capacity / blockSize * blockSize;  // of the partial last block
    Blocks last(capacity / blockSize + 1);
    last.back() = true;
    // Without exact a block counts if its first sector is in the extent: 0 to 191 holds sectors 0
    // and 128, so both blocks count, while 1 to 127 holds neither. With exact a block counts even
    // if it's touched in part. An extent that starts at the capacity adds nothing, and tail plus
    // UINT64_MAX must not wrap around to an end before tail.
    const Case cases[] = {
        {{0, 192}, false, {true, true}},  {{1, 127}, false, {}},
        {{1, 127}, true, {true}},         {{tail, capacity - tail}, false, last},
        {{tail + 1, 5}, false, {}},       {{capacity, 1}, true, {}},
        {{tail, UINT64_MAX}, true, last},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.extent.offset);
        BlockTrackChangeInfo* changes = nullptr;
        ASSERT_DISK_OK(DiskLib_BlockTrackComputeChanges(disk, &epoch, &changes));
        EXPECT_DISK_OK(DiskLib_BlockTrackSetChanges(changes, &one.extent, 1, one.exact));
        EXPECT_EQ(Read(changes), one.expected);
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
