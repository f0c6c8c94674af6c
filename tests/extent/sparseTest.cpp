/*
 * Checks that sparse disks give back what was written to them when threads share them, when a
 * parent lies beneath, when requests fail and when space or table entries run out. Most tests make
 * a disk, change it along with a model in memory and compare the two, often once more after
 * reopening, so that the file is tested and not just what the open disk remembers. Streams get
 * tests of their own, because they grow from front to back and may carry a second header at the
 * end. Options and the switch for failing requests are shared state, so the order in which a test
 * sets them matters.
 */
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <thread>

#include "extent/sparseUtil.h"
#include "support/diskFixture.h"
#include "support/killedProcess.h"
#include "support/ownVolume.h"
#include "support/testAIOMgr.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

class SparseTest : public DiskTest {
protected:
    // A disk whose tables are small, so that many are needed.
    std::string Make(const std::string& name, uint64_t capacity, uint64_t grainSize,
                     DiskLibCreateType type = DISKLIB_CREATE_TWOGB_SPARSE, bool encrypted = false) {
        const std::string path = folder / name + ".qld";
        DiskLibCreateParam param = Param(type, path, capacity);
        param.grainSize = grainSize;
        if (encrypted) {
            Encrypt(&param);
        }
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return path;
    }

    // Opens through the named I/O manager, so the tests can choose between the plain one and the
    // one that can fail requests. The latter is named only while a TestAIOMgr exists. If the open
    // fails, the test is marked as failed but goes on with a null handle, which is why most
    // callers check for it.
    DiskLibHandle OpenWith(const std::string& path, const char* manager) {
        const DiskLibOpenParam param = {.fileName = path.c_str(),
                                        .flags = OPEN_LOCK | OPEN_NO_LOCK_RETRY | OPEN_PARENT,
                                        .linkFlags = 0,
                                        .cryptoParams = ring,
                                        .aioMgrName = manager,
                                        .reserved = nullptr,
                                        .msgList = nullptr};
        DiskLibHandle disk = nullptr;
        EXPECT_DISK_OK(DiskLib_OpenEx(&param, &disk));
        return disk;
    }
};

// Several threads write and read parts of one disk that share grains and tables.
void WriteFromThreads(DiskLibHandle disk, DiskModel* model, uint32_t seed) {
    constexpr int numThreads = 4;
    const uint64_t sectors = model->data.size() / sectorSize;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < numThreads; thread++) {
        // Captures by value, since the loop variable changes while the threads run. The model is
        // captured as a pointer, so they all write to the same one. That needs no lock, as their
        // stretches don't overlap.
        threads.emplace_back([=] {
            std::mt19937 random(seed + thread);
            std::vector<uint8_t> back;
            for (int i = 0; i < 150; i++) {
                // Each thread has every fourth stretch of 3 sectors to itself.
                const uint64_t start = (random() % (sectors / 12) * 4 + thread) * 3;
                // With draw 2, thread 1 gets (2 * 4 + 1) * 3 = 27 and writes the sectors 27 to 29.
                // In a grain of 8 sectors, 24 to 31, it meets threads 0 and 2, so updates of the
                // same grain and table collide although the data doesn't.
                uint8_t* data = model->data.data() + start * sectorSize;
                std::generate_n(data, 3 * sectorSize, [&] { return random(); });
                ASSERT_DISK_OK(DiskLib_Write(disk, start, 3, data, nullptr, nullptr));
                // Cleared first, so that a read which leaves the buffer alone can't pass with the
                // data of the last round.
                back.assign(3 * sectorSize, 0);
                ASSERT_DISK_OK(DiskLib_Read(disk, start, 3, back.data(), nullptr, nullptr));
                ASSERT_EQ(memcmp(back.data(), data, back.size()), 0);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST_F(SparseTest, ThreadsShareADisk) {
    constexpr uint64_t capacity = 60000;
    // Set before the disk is made. A table then covers 128 * 8 = 1024 sectors, and the disk needs
    // 59 of them. With room for four, the cache has to drop and reload tables while other threads
    // use them.
    diskLibMiscOptions.numGTEsPerGT = 128;
    diskLibMiscOptions.gtCacheSizeKB = 2;  // four tables
    const TestAIOMgr manager;
    for (const char* name : {"Simple", TestAIOMgr::name}) {
        for (const uint32_t hint : {0, 1}) {
            SCOPED_TRACE(std::string(name) + ", hint " + std::to_string(hint));
            const std::string path = Make(name + std::to_string(hint), capacity, 8);
            DiskModel model(capacity, 1);
            DiskLibHandle disk = OpenWith(path, name);
            ASSERT_NE(disk, nullptr);
            EXPECT_DISK_OK(DiskLib_SetPerformanceHint(disk, hint));
            WriteFromThreads(disk, &model, 1);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            // Run after the close, when the tables should be complete on storage. The comparison
            // that follows reads through a fresh handle.
            ExpectSound(path);
            disk = Open(path);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
    }
}

// What a disk records about itself in a text of its own.
std::string ValueIn(const std::string& descriptor, const std::string& key) {
    const std::string text = ReadFile(descriptor);
    // The line break in front keeps "CID" from matching inside "parentCID". The 2 skips that break
    // and the equals sign. The key must be in the text and not on its first line, as a failed
    // search isn't noticed here.
    const size_t start = text.find("\n" + key + "=") + key.size() + 2;
    return text.substr(start, text.find('\n', start) - start);
}

TEST_F(SparseTest, AChildKeepsWhatItDoesNotWriteFromItsParent) {
    // No multiple of either grain size, so the last grain is cut off after 42 sectors in both
    // disks. A grain of the parent also spans two of the child.
    constexpr uint64_t capacity = 20010;
    const std::string basePath = Make("base", capacity, 128);
    DiskModel model(capacity, 1);
    DiskLibHandle disk = Open(basePath);
    model.WriteRandomly(disk, 60, 2000);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Kept apart, because the model goes on to follow the child.
    const std::vector<uint8_t> baseData = model.data;

    const std::string path = Make("child", capacity, 64);
    std::string text = ReadFile(path);
    // The child was made as a disk without a parent, and its text is edited to link it. The 18
    // characters are the whole entry. The CID is read only now, after the base was written and
    // closed, so that it is the one the base has at the end.
    text.replace(text.find("parentCID=ffffffff"), 18,
                 "parentCID=" + ValueIn(basePath, "CID") + "\nparentFileNameHint=\"base.qld\"");
    WriteFile(path, text);
    const TestAIOMgr manager;
    for (const char* name : {"Simple", TestAIOMgr::name}) {
        disk = OpenWith(path, name);
        ASSERT_NE(disk, nullptr);
        // In the first pass nothing has been written to the child yet, so all of this comes from
        // the parent. The second pass goes on with what the first one wrote.
        model.ExpectEqual(disk);
        model.WriteRandomly(disk, 200, 150);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    // Writing to the child must have left the base as it was.
    disk = Open(basePath);
    std::vector<uint8_t> back(baseData.size());
    EXPECT_DISK_OK(DiskLib_Read(disk, 0, capacity, back.data(), nullptr, nullptr));
    EXPECT_EQ(back, baseData);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// Fails every seventh request while it is switched on.
struct Failures {
    // The atomics can't be copied, so this has to be passed with std::ref. The tests then switch
    // the very object that the manager asks. It is declared before the manager and so outlives it.
    std::atomic<bool> on = false;
    std::atomic<uint32_t> count = 0;

    AIOMgrError operator()(const TestRequest&) {
        // The count moves on only while failures are on, because && stops before it otherwise.
        // Then the requests 7, 14 and so on get EIO.
        return on && ++count % 7 == 0 ? AIOMgr_MakeError(AIOMGR_ERRNO, EIO) : AIOMGR_SUCCESS;
    }
};

// Repeats the whole write as long as it returns EIO. Another error ends the loop and fails the
// test, and so does a fiftieth try without success. The limit keeps a write that can never work
// from looping forever.
void WriteUntilItWorks(DiskLibHandle disk, uint64_t start, uint64_t count, const uint8_t* data) {
    DiskLibError error;
    int tries = 0;
    do {
        ASSERT_LT(tries++, 50);
        error = DiskLib_Write(disk, start, count, data, nullptr, nullptr);
    } while (error == DiskLib_MakeErrorFromSystem(EIO));
    ASSERT_DISK_OK(error);
}

TEST_F(SparseTest, AStreamIsWrittenFromFrontToBack) {
    constexpr uint64_t capacity = 5000;
    constexpr uint64_t grainSize = 128;
    Failures failures;
    const TestAIOMgr manager(std::ref(failures));
    for (const bool encrypted : {false, true}) {
        const std::string path = Make(encrypted ? "encrypted" : "plain", capacity, grainSize,
                                      DISKLIB_CREATE_STREAM_OPTIMIZED, encrypted);
        DiskModel model(capacity, 1);
        std::mt19937 random(1);
        uint64_t start = 0;
        // The stream is opened three times and continued each time, with failing requests in the
        // middle. Each part has 1666 sectors, so they end at 1666, 3332 and 4998.
        for (const bool failing : {false, true, false}) {
            DiskLibHandle disk = OpenWith(path, failing ? TestAIOMgr::name : "Simple");
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            failures.on = failing;
            // Most pieces end inside a grain, which the next one then goes on with.
            for (const uint64_t end = start + capacity / 3; start < end;) {
                // A piece that may be retried stays within one grain, since a stream doesn't take
                // sectors again that lie too far back, as the write to sector 3 below shows. At
                // start 1666, which is 2 sectors into its grain, at most 126 are written.
                const uint64_t longest = failing ? grainSize - start % grainSize : 200;
                const uint64_t count = std::min(1 + random() % longest, end - start);
                uint8_t* data = model.data.data() + start * sectorSize;
                // Five different byte values compress well, which the limit on the file size at
                // the end relies on.
                std::generate_n(data, count * sectorSize, [&] { return random() % 5; });
                WriteUntilItWorks(disk, start, count, data);
                start += count;
            }
            // Switched off before the comparison and the close, which aren't retried.
            failures.on = false;
            model.ExpectEqual(disk);
            // Sector 3 lies in a grain that was finished long ago, so the write is refused even
            // though it would change nothing.
            EXPECT_EQ(DiskLib_Write(disk, 3, 1, model.data.data(), nullptr, nullptr),
                      DISKLIB_RDONLY);
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
        DiskLibHandle disk = OpenWith(path, "Simple");
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        EXPECT_LT(std::filesystem::file_size(path), capacity * sectorSize / 2);
    }
}

// The mark behind the last grain needs room that there may not be.
TEST_F(SparseTest, AStreamMayFillItsVolume) {
    const OwnVolume volume(folder.path(), "8m");
    if (!volume.IsThere()) {
        GTEST_SKIP() << "may not mount";
    }
    // Different lengths put the end of the data at different places relative to the blocks of the
    // volume.
    for (uint64_t grains = 1; grains <= 8; grains++) {
        SCOPED_TRACE(grains);
        const std::string path = Make("stream", 5000, 128, DISKLIB_CREATE_STREAM_OPTIMIZED);
        DiskModel model(5000, 1);
        std::mt19937 random(1);
        // Random bytes hardly compress, so the file really grows with the number of grains.
        std::generate_n(model.data.begin(), grains * 128 * sectorSize, std::ref(random));
        DiskLibHandle disk = OpenWith(path, "Simple");
        EXPECT_DISK_OK(DiskLib_Write(disk, 0, grains * 128, model.data.data(), nullptr, nullptr));
        // The volume is filled between the last write and the close, so the close has to manage
        // with the room that the stream already has.
        volume.Fill("rest");
        EXPECT_DISK_OK(DiskLib_Close(disk));
        std::filesystem::remove(folder / "rest");
        disk = OpenWith(path, "Simple");
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Frees both the name and the room for the next pass.
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }
}

// Tables have 32 bits for the place of a grain.
TEST_F(SparseTest, NoGrainGoesWhereNoTableReaches) {
    constexpr uint64_t grainSize = 8;
    const std::string path = Make("disk", 10000, grainSize);
    const std::string extent = folder / "disk-s001.qld";
    // The file is stretched to 2^32 - 16 sectors, so new grains go to 2^32 - 16 and 2^32 - 8. The
    // third would start at 2^32, which no longer fits into 32 bits, and so must get
    // DISKLIB_NOSPACE.
    std::filesystem::resize_file(extent, ((uint64_t{1} << 32) - 2 * grainSize) * sectorSize);
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    std::vector<uint8_t> data(3 * grainSize * sectorSize, 7);
    uint64_t start = 0;
    for (const DiskLibError expected : {DISKLIB_SUCCESS, DISKLIB_SUCCESS, DISKLIB_NOSPACE}) {
        EXPECT_EQ(DiskLib_Write(disk, start, grainSize, data.data(), nullptr, nullptr), expected);
        start += grainSize;
    }
    std::vector<uint8_t> back(data.size());
    EXPECT_DISK_OK(DiskLib_Read(disk, 0, 3 * grainSize, back.data(), nullptr, nullptr));
    // The refused grain must read as zeros, and the two before it must be unharmed.
    std::fill(data.begin() + 2 * grainSize * sectorSize, data.end(), 0);
    EXPECT_TRUE(back == data);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // Nor does the file get there, which a repair wouldn't undo.
    const std::string other = Make("other", 10000, grainSize);
    std::filesystem::resize_file(folder / "other-s001.qld",
                                 ((uint64_t{1} << 32) - 2 * grainSize) * sectorSize);
    // Here begin() comes after the write, so the write has returned by then. The disk is never
    // closed, and the open below finds it as a crash would leave it.
    KillAfter({}, [&](const Action& begin) {
        DiskLib_Write(Open(other), 0, 1, data.data(), nullptr, nullptr);
        begin();
    });
    disk = Open(other, OPEN_LOCK | OPEN_CHECK_REPAIR);
    ASSERT_NE(disk, nullptr);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    ExpectSound(other);
}

// Others write the place of the directory behind the data, when they know it.
TEST_F(SparseTest, AStreamMayHaveItsHeaderAtTheEnd) {
    constexpr uint64_t capacity = 3000;
    const std::string path = Make("disk", capacity, 128, DISKLIB_CREATE_STREAM_OPTIMIZED);
    DiskModel model(capacity, 1);
    std::fill_n(model.data.begin(), 1000 * sectorSize, 7);
    DiskLibHandle disk = Open(path);
    EXPECT_DISK_OK(DiskLib_Write(disk, 0, 1000, model.data.data(), nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    std::string file = ReadFile(path);
    // Puts a copy of the header in front of the last sector, where it becomes the second to last.
    // The directory offset is then spoilt in the first header alone, so it can only be found
    // through the copy.
    file.insert(file.size() - sectorSize, file.substr(0, sectorSize));
    memset(file.data() + offsetof(SparseHeader, gdOffset), 0xFF, sizeof(SparseHeader::gdOffset));
    WriteFile(path, file);
    disk = Open(path, OPEN_LOCK | OPEN_RDONLY);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = Open(path);
    ASSERT_NE(disk, nullptr);
    // Leaves a gap from sector 1000 to 1999, which a stream may do. It must read as zeros
    // afterwards.
    std::fill_n(model.data.begin() + 2000 * sectorSize, 500 * sectorSize, 8);
    EXPECT_DISK_OK(
        DiskLib_Write(disk, 2000, 500, model.data.data() + 2000 * sectorSize, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(path);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // A last header that has no directory either is no use.
    const size_t last = file.size() - 2 * sectorSize;
    // The string still has the bytes from before the write above, so the copied header starts two
    // sectors before its end. An offset of all ones there makes the disk invalid, while zero makes
    // it one that needs a repair.
    for (const char byte : {'\xFF', '\0'}) {
        memset(file.data() + last + offsetof(SparseHeader, gdOffset), byte, 8);
        WriteFile(path, file);
        EXPECT_EQ(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk),
                  byte == 0 ? DISKLIB_NEEDSREPAIR : DISKLIB_INVALIDDISK);
    }
}

// Whatever fails once works when it is tried again, and nothing else suffers.
TEST_F(SparseTest, FailedRequestsHarmNothingElse) {
    constexpr uint64_t capacity = 20000;
    // The disk needs 20 tables and the cache holds four, so loading and storing tables is hit by
    // the failures as well as the data.
    diskLibMiscOptions.numGTEsPerGT = 128;
    diskLibMiscOptions.gtCacheSizeKB = 2;
    Failures failures;
    const TestAIOMgr manager(std::ref(failures));
    const std::string path = Make("disk", capacity, 8);
    DiskModel model(capacity, 1);
    DiskLibHandle disk = OpenWith(path, TestAIOMgr::name);
    ASSERT_NE(disk, nullptr);
    std::mt19937 random(1);
    failures.on = true;
    for (int i = 0; i < 500; i++) {
        const uint64_t length = 1 + random() % 50;
        const uint64_t start = random() % (capacity - length);
        uint8_t* data = model.data.data() + start * sectorSize;
        std::generate_n(data, length * sectorSize, [&] { return random(); });
        // The model already has the new data. It stays true because the write is repeated until it
        // succeeds.
        WriteUntilItWorks(disk, start, length, data);
    }
    failures.on = false;
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Opened again without failures, so that tables which were stored only after a retry are read
    // back from the file.
    disk = Open(path);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
