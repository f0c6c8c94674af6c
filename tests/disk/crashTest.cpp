// What is left of a disk when its process is killed, or the power fails, while it is written to.
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>

#include "support/diskFixture.h"
#include "support/storageLog.h"
#include "support/testAIOMgr.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
// Not a multiple of the grain of 128 sectors: 46 grains make 5888, and the last one has just 112.
constexpr uint64_t capacity = 6000;

// By hand CRASH_TEST_RUNS gives more runs than the suite needs, and CRASH_TEST_SEED one that
// failed.
int Runs() {
    const char* runs = getenv("CRASH_TEST_RUNS");
    return runs != nullptr ? atoi(runs) : 3;
}

uint64_t Seed() {
    const char* seed = getenv("CRASH_TEST_SEED");
    // A random seed appears in the trace of a failure. One from the environment is used again by
    // each run of the loop.
    return seed != nullptr ? strtoull(seed, nullptr, 10) : std::random_device()();
}

// Writes that can be told from each other in every sector. The same seed gives the same ones.
class Writes {
public:
    // The generator's state is copied with the object. Two copies therefore plan the same writes
    // from there on, which is how the killed process's writes are worked out again.
    Writes(uint64_t seed, bool inOrder) : mSeed(seed), mRandom(seed), mInOrder(inOrder) {}

    // The next writes, which are then known to have begun. False when no room is left for more.
    bool Perform(DiskLibHandle disk) {
        // Planning records the write before it is issued, so one that is cut off counts as begun.
        // The generator is used in Plan alone, since drawing from it here would make a replay with
        // Plan go another way.
        if (!Plan()) {
            return false;
        }
        const Write& write = mWrites.back();
        std::vector<uint64_t> data(write.count * sectorSize / sizeof(uint64_t));
        for (uint64_t i = 0; i < write.count; i++) {
            Fill(mWrites.size(), write.start + i, &data[i * sectorSize / sizeof(uint64_t)]);
        }
        EXPECT_DISK_OK(
            DiskLib_Write(disk, write.start, write.count, data.data(), nullptr, nullptr));
        return !testing::Test::HasFailure();
    }

    bool Plan() {
        // A quarter of the writes have up to 300 sectors and reach over several grains, the others
        // up to 20.
        Write write = {.start = 0, .count = 1 + mRandom() % (mRandom() % 4 == 0 ? 300 : 20)};
        if (mInOrder) {
            // Never before the end of the last write, as a stream can't be written twice. Some
            // writes leave a gap of up to 299 sectors.
            write.start = mEnd + (mRandom() % 4 == 0 ? mRandom() % 300 : 0);
            mEnd = write.start + write.count;
        } else {
            write.start = mRandom() % (capacity - write.count);
        }
        write.zeros = mRandom() % 8 == 0;
        // Happens only in order: with the end at 5990, 20 more sectors would reach 6010. The end
        // has moved already, so later calls fail as well.
        if (write.start + write.count > capacity) {
            return false;
        }
        mWrites.push_back(write);
        return true;
    }

    size_t Count() const {
        return mWrites.size();
    }

    // Every sector holds its last write of the first `synced`, or a later one. A compressed grain
    // that was never synced with anything but zeros may be damaged.
    void ExpectKept(DiskLibHandle disk, size_t synced) const {
        // For each sector the number of the last synced write that covers it. If write 1 covers
        // sectors 0 to 9 and write 2 covers 5 to 14, sector 3 gets 1 and sector 7 gets 2. 0 means
        // none.
        std::vector<size_t> oldest(capacity, 0);
        for (size_t i = 0; i < synced; i++) {
            std::fill_n(oldest.begin() + mWrites[i].start, mWrites[i].count, i + 1);
        }
        std::vector<uint64_t> data(capacity * sectorSize / sizeof(uint64_t));
        constexpr uint64_t grain = 128;
        for (uint64_t sector = 0; sector < capacity; sector++) {
            // Reads grain by grain, so that one damaged grain doesn't hide the state of the
            // others.
            if (sector % grain == 0) {
                const uint64_t count = std::min(grain, capacity - sector);
                if (!DiskLibOk(DiskLib_Read(disk, sector, count,
                                            &data[sector * sectorSize / sizeof(uint64_t)], nullptr,
                                            nullptr))) {
                    ASSERT_TRUE(mInOrder);
                    ASSERT_TRUE(std::all_of(
                        &oldest[sector], &oldest[sector] + count,
                        [this](size_t write) { return write == 0 || mWrites[write - 1].zeros; }))
                        << "sector " << sector;
                    // The loop adds one more and arrives at the next grain: 128 + 127 + 1 = 256.
                    sector += count - 1;
                    continue;
                }
            }
            const uint64_t* held = &data[sector * sectorSize / sizeof(uint64_t)];
            bool known = Holds(held, oldest[sector], sector);
            // Write i + 1 is at index i, so this starts with the first write after the synced one.
            // Content older than that is a loss and is not accepted.
            for (size_t i = oldest[sector]; !known && i < mWrites.size(); i++) {
                // The start is compared first, because the difference of unsigned numbers would
                // wrap for a sector before it.
                known = sector >= mWrites[i].start &&
                        sector - mWrites[i].start < mWrites[i].count && Holds(held, i + 1, sector);
            }
            ASSERT_TRUE(known) << "sector " << sector << " of write " << oldest[sector] << " of "
                               << synced << " synced ones begins with " << std::hex << held[0];
        }
    }

private:
    struct Write {
        uint64_t start;
        uint64_t count;
        bool zeros;
    };

    // Write 0 is what a new disk holds.
    void Fill(size_t write, uint64_t sector, uint64_t* data) const {
        const bool zeros = write == 0 || mWrites[write - 1].zeros;
        // The content depends on the seed, the write and the sector alone, so it can be computed
        // again instead of being stored. Sectors stay below the capacity, which keeps the sums
        // apart: write 2, sector 5 adds 12005.
        std::minstd_rand random(static_cast<uint32_t>(mSeed * 7919 + write * capacity + sector));
        for (uint64_t i = 0; i < sectorSize / sizeof(uint64_t); i++) {
            // The lower half of each word is the number of the write, which makes the failure
            // message in ExpectKept readable.
            data[i] = zeros ? 0 : uint64_t{random()} << 32 | write;
        }
    }

    // Compares the whole sector, so one that is half old and half new belongs to no write.
    bool Holds(const uint64_t* held, size_t write, uint64_t sector) const {
        uint64_t expected[sectorSize / sizeof(uint64_t)];
        Fill(write, sector, expected);
        return memcmp(held, expected, sectorSize) == 0;
    }

    uint64_t mSeed;
    std::mt19937_64 mRandom;
    bool mInOrder;
    uint64_t mEnd = 0;
    // Counted from 1 elsewhere: write n is at index n - 1.
    std::vector<Write> mWrites;
};

struct CrashKind : DiskKind {
    bool child;  // of a disk of that kind
};

void PrintTo(const CrashKind& kind, std::ostream* out) {
    *out << kind.name << (kind.child ? ", a child" : "");
}

// Start makes a disk, OpenForWriting and Writes change it, the test breaks it off, and
// ExpectRecovered opens what is left. The seed decides what is written and whether the disk is
// encrypted, so a failed run can be repeated from it.
class CrashTest : public DiskTest, public testing::WithParamInterface<CrashKind> {
protected:
    // Chooses what the next run does, and creates its disk. Returns what was written to its parent.
    Writes Start(const std::string& path) {
        seed = Seed();
        Writes writes(seed, inOrder);
        // For a child the first writes go to a parent beside it, and the path itself becomes the
        // child.
        const std::string base = GetParam().child ? path + ".base" : path;
        DiskLibCreateParam param = Param(GetParam().type, base, capacity);
        GetParam().Adjust(&param);
        const bool encrypted = seed % 2 == 0;
        if (encrypted) {
            Encrypt(&param);
        }
        keys = encrypted ? ring : nullptr;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        if (GetParam().child) {
            DiskLibHandle parent = Open(base, OPEN_LOCK, keys);
            // At most 20 writes. The parent is closed afterwards, so the tests count them as
            // synced from the start.
            while (writes.Count() < 20 && writes.Perform(parent)) {
            }
            DiskLibCreateParam child = {};
            EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(parent, path.c_str(), &child));
            if (encrypted) {
                Encrypt(&child);
            }
            EXPECT_DISK_OK(DiskLib_CreateChild(parent, &child, nullptr, nullptr));
            EXPECT_DISK_OK(DiskLib_Close(parent));
        }
        // The child goes on with the same history, since it shows its parent's sectors until they
        // are written again.
        return writes;
    }

    DiskLibHandle OpenForWriting(const std::string& path, const char* manager = nullptr) {
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = OPEN_LOCK | OPEN_PARENT | OPEN_NO_LOCK_RETRY;
        request.cryptoParams = keys;
        request.aioMgrName = manager;
        DiskLibHandle disk = nullptr;
        EXPECT_DISK_OK(DiskLib_OpenEx(&request, &disk));
        if (disk != nullptr && seed % 3 == 0) {  // the tables are written later
            EXPECT_DISK_OK(DiskLib_SetPerformanceHint(disk, 1));
        }
        return disk;
    }

    // Opens a disk after a crash, repairs it if need be, and goes on using it.
    void ExpectRecovered(const std::string& path, const Writes& writes, size_t synced) {
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_PARENT | OPEN_CHECK_REPAIR, keys);
        ASSERT_NE(disk, nullptr);
        // Checked before anything else is written, as the writes below would cover up a loss.
        writes.ExpectKept(disk, synced);
        if (!inOrder) {
            DiskModel model(capacity, 1);
            // Which of the unsynced writes survived isn't known, so the model starts from what the
            // disk holds now. Streams skip this part because they can't be written at random
            // places.
            ASSERT_DISK_OK(DiskLib_Read(disk, 0, capacity, model.data.data(), nullptr, nullptr));
            model.WriteRandomly(disk, 10);
            model.ExpectEqual(disk);
        }
        ASSERT_DISK_OK(DiskLib_Close(disk));
        ExpectSound(path, keys);
    }

    // Writes is passed by value: the writing process uses up its own copy, and the caller's stays
    // as it was at the fork.
    void WriteForEver(const std::string& path, Writes writes, struct Shared* shared);

    const bool inOrder = GetParam().type == DISKLIB_CREATE_STREAM_OPTIMIZED;
    uint64_t seed = 0;
    KeySafeUserRing* keys = nullptr;
};

// The process that writes tells how far it is through memory that both share.
struct Shared {
    std::atomic<uint32_t> begun;
    std::atomic<uint32_t> synced;
};

void CrashTest::WriteForEver(const std::string& path, Writes writes, Shared* shared) {
    // Separate from the generator in Writes, so that the choice of when to sync or close doesn't
    // change what is written.
    std::mt19937_64 random(seed);
    for (;;) {
        DiskLibHandle disk = OpenForWriting(path);
        do {
            // Raised before the write. A kill in between makes the other process expect one write
            // too many, which does no harm, while the other order could leave data on the disk
            // that it doesn't know.
            shared->begun++;
            if (HasFailure() || !writes.Perform(disk)) {
                // With no room left, or after a failure, waits to be killed. Returning would let
                // this process run on into the rest of the test.
                pause();
            }
            if (random() % 8 == 0) {
                EXPECT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
                // Set only once the sync has returned, so a kill in between can only report too
                // little.
                shared->synced = static_cast<uint32_t>(writes.Count());
            }
        } while (random() % 32 != 0);
        // Closes and opens again after 32 writes on average, so that the kill can also hit these.
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_P(CrashTest, AKilledProcessLosesNothingThatWasSynced) {
    auto* shared = static_cast<Shared*>(
        mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(shared, MAP_FAILED);
    const std::string path = folder / "disk.qld";
    for (int run = 0; run < Runs(); run++) {
        Writes writes = Start(path);
        SCOPED_TRACE("seed " + std::to_string(seed));
        const auto numBefore = static_cast<uint32_t>(writes.Count());
        // Both counters start at the writes that are already in the parent disk.
        new (shared) Shared{numBefore, numBefore};
        const pid_t child = fork();
        if (child == 0) {
            WriteForEver(path, writes, shared);
        }
        ASSERT_GT(child, 0);
        std::mt19937_64 random(seed);
        // Between 1 and 40 writes more for a stream, which runs out of room sooner, and up to 100
        // for the others.
        const uint32_t enough = numBefore + 1 + random() % (inOrder ? 40 : 100);
        // Gives up waiting after 10000 turns, as a writer without room no longer raises the
        // counter.
        for (int i = 0; i < 10000 && shared->begun < enough; i++) {
            usleep(100);
        }
        // Up to two milliseconds more, so that the kill falls at different points within a write.
        usleep(random() % 2000);
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        // The writer never ends by itself, so an ordinary exit is an error.
        EXPECT_TRUE(WIFSIGNALED(status));

        // Plans the writes of the dead process again from the same state. It stops early where
        // that process found no room, having counted a write that it could not plan.
        while (writes.Count() < shared->begun && writes.Plan()) {
        }
        ExpectRecovered(path, writes, shared->synced);
        ASSERT_FALSE(HasFailure());
        // Also removes what the killed process left behind, so the next run can use the same
        // names.
        for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
            std::filesystem::remove_all(file.path());
        }
    }
    munmap(shared, sizeof(Shared));
}

TEST_P(CrashTest, APowerFailureLosesNothingThatWasSynced) {
    constexpr int numFailures = 8;
    const TestAIOMgr asynchronous;
    for (int run = 0; run < Runs(); run++) {
        const TempDir before;
        const std::string path = before / "disk.qld";
        StorageLog log(before.path());
        Writes writes = Start(path);
        // The log holds the creation of the disk too. Failures are chosen from here on, when there
        // is a whole disk to recover.
        const size_t made = log.Count();
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937_64 random(seed);
        const size_t numBefore = writes.Count();
        // New grains that are written at the same time may reach the file in another order, and
        // then only a sync makes sure of what they took over.
        const bool allocates = DiskLib_IsSparse(GetParam().type) && !inOrder;
        const char* manager = allocates || random() % 2 == 0 ? nullptr : TestAIOMgr::name;
        std::vector<std::pair<size_t, size_t>> syncs;  // events, writes
        for (int session = 0; session < 3; session++) {
            DiskLibHandle disk = OpenForWriting(path, manager);
            ASSERT_NE(disk, nullptr);
            for (int i = 0; i < 15 && writes.Perform(disk); i++) {
                if (random() % 8 == 0) {
                    ASSERT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
                    // Taken after the sync has returned, so a failure at this event or later must
                    // keep all writes counted so far.
                    syncs.emplace_back(log.Count(), writes.Count());
                }
                // Its description changes, too. Inside a stream that isn't safe from half a write.
                if (!inOrder && random() % 8 == 0) {
                    ASSERT_DISK_OK(
                        DiskLib_DBSet(disk, "key", std::string(random() % 600, 'v').c_str()));
                }
            }
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
        for (int i = 0; i < numFailures; i++) {
            // Both ends are included: with 30 events made and 50 in the log, this gives 30 to 50.
            const size_t events = made + random() % (log.Count() - made + 1);
            SCOPED_TRACE("after event " + std::to_string(events));
            size_t synced = numBefore;
            for (const auto& [event, count] : syncs) {
                // The syncs are in order, so the last one that fits wins. With syncs at events 40
                // and 60 and a failure after 50, the writes of the first count.
                synced = event <= events ? count : synced;
            }
            const TempDir after;
            const TempDir again;
            log.Restore(events, random, after.path());
            const bool twice = random() % 2 == 0;
            if (twice) {  // also while it is repaired
                StorageLog repair(after.path());
                DiskLibHandle disk =
                    Open(after / "disk.qld", OPEN_LOCK | OPEN_PARENT | OPEN_CHECK_REPAIR, keys);
                ASSERT_NE(disk, nullptr);
                ASSERT_DISK_OK(DiskLib_Close(disk));
                // Any point of the repair may be the second failure, even before its first event.
                // What was synced before the first failure still has to be there.
                repair.Restore(random() % (repair.Count() + 1), random, again.path());
            }
            ExpectRecovered((twice ? again : after) / "disk.qld", writes, synced);
            ASSERT_FALSE(HasFailure());
        }
    }
}

std::vector<CrashKind> CrashKinds() {
    std::vector<CrashKind> kinds;
    for (const DiskKind& kind : diskKinds) {
        kinds.push_back({kind, false});
    }
    // One child is enough to try a chain, with a disk of the first kind as its parent.
    kinds.push_back({diskKinds[0], true});
    return kinds;
}

INSTANTIATE_TEST_SUITE_P(Kinds, CrashTest, testing::ValuesIn(CrashKinds()), [](const auto& info) {
    std::string name = info.param.child ? "child" : info.param.name;
    // The names of tests may not contain blanks, which those of the kinds can.
    std::erase(name, ' ');
    return name;
});

}  // namespace
