// Processes that are killed while they write to sparse disks.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "support/diskFixture.h"
#include "support/killedProcess.h"
#include "support/logCapture.h"
#include "support/storageLog.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t capacity = 8000;

// What the writer tells the test. Each write has a number, which fills its sectors.
struct Progress {
    // Zero means that the sector was never written, since the numbers begin at 1000000. The copy
    // here is made before the write and the one below after a sync, so what a sector holds must
    // lie between the two.
    uint64_t begun[capacity];   // the last write to each sector
    uint64_t synced[capacity];  // the last one that was on storage for certain
};

struct Kind {
    const char* name;
    DiskLibCreateType type;
    uint32_t hint;
};
constexpr Kind kinds[] = {
    {"sparse", DISKLIB_CREATE_TWOGB_SPARSE, 0},
    {"sparse with deferred tables", DISKLIB_CREATE_TWOGB_SPARSE, 1},
    {"stream", DISKLIB_CREATE_STREAM_OPTIMIZED, 0},
};

// Runs in the process that gets killed and doesn't return: it ends by the kill, or by _exit with
// 1, 2 or 3 when opening, writing or syncing fails. The number also seeds the random choices, so
// each round writes a different but repeatable sequence.
[[noreturn]] void WriteUntilKilled(const std::string& path, const Kind& kind, uint64_t number,
                                   Progress* progress) {
    const LogCapture quiet;
    DiskLibHandle disk = nullptr;
    if (DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk) !=
        DISKLIB_SUCCESS) {
        _exit(1);
    }
    DiskLib_SetPerformanceHint(disk, kind.hint);
    std::mt19937_64 random(number);
    // A stream goes on where it ended.
    const bool stream = kind.type == DISKLIB_CREATE_STREAM_OPTIMIZED;
    // Walks back over sectors that nothing was written to. The test has set begun to what it found
    // after the last kill, so a stream resumes behind what survived: if sectors 0 to 99 hold
    // numbers and the rest zeros, next becomes 100.
    uint64_t next = capacity;
    while (next > 0 && progress->begun[next - 1] == 0) {
        next--;
    }
    std::vector<uint64_t> data;
    for (;; number++) {
        const uint64_t count = 1 + random() % 40;
        // Without a stream, start + count is at most capacity - 1, so the last sector stays
        // unwritten there.
        const uint64_t start = stream ? next : random() % (capacity - count);
        // Only a stream gets here, when its next piece no longer fits. It waits for the kill,
        // because exiting would end the round in another way.
        if (start + count > capacity) {
            pause();
        }
        next = start + count;
        data.assign(count * sectorSize / sizeof number, number);
        // Noted before the write starts. If the kill comes in the middle of it, some sectors have
        // the new number already, and the upper bound must allow for that.
        std::fill_n(progress->begun + start, count, number);
        if (DiskLib_Write(disk, start, count, data.data(), nullptr, nullptr) != DISKLIB_SUCCESS) {
            _exit(2);
        }
        if (random() % 4 == 0) {
            if (DiskLib_Sync(disk, nullptr, nullptr) != DISKLIB_SUCCESS) {
                _exit(3);
            }
            // Copied only after the sync has succeeded. A kill before or during the copy leaves
            // older numbers in synced, which are a weaker bound but still a true one.
            std::copy_n(progress->begun, capacity, progress->synced);
        }
    }
}

using SparseCrashTest = DiskTest;

TEST_F(SparseCrashTest, WhatWasSyncedSurvives) {
    // The mapping is shared, so that what the writer notes is seen here and outlives it.
    auto* progress = static_cast<Progress*>(
        mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(progress, MAP_FAILED);
    std::mt19937 random(1);
    for (const Kind& kind : kinds) {
        SCOPED_TRACE(kind.name);
        memset(progress, 0, sizeof *progress);
        const std::string path = folder / kind.name + ".qld";
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        // Writes of up to 40 sectors touch as many as three grains of 32: one that starts at
        // sector 31 ends at sector 70.
        param.grainSize = 32;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        for (int round = 1; round <= 8; round++) {
            // The delay is between 20 and 80 milliseconds, so that the kill hits different moments
            // of the writing.
            KillAfter(std::chrono::microseconds(20000 + random() % 60000),
                      [&](const Action& begin) {
                          begin();
                          // Each round starts a million higher than the one before, so later
                          // writes have greater numbers than anything already on the disk.
                          WriteUntilKilled(path, kind, round * 1000000, progress);
                      });
            ASSERT_FALSE(HasFailure());

            const LogCapture quiet;
            DiskLibCheckResults* results = nullptr;
            ASSERT_DISK_OK(DiskLib_Check(path.c_str(), nullptr, &results));
            EXPECT_FALSE(results->unrepairable) << quiet.text();
            ASSERT_DISK_OK(DiskLib_Repair(path.c_str(), nullptr, results));
            DiskLib_CheckResultsFree(results);
            DiskLibHandle disk = Open(path);
            ASSERT_NE(disk, nullptr) << quiet.text();
            std::vector<uint64_t> data(capacity * sectorSize / sizeof(uint64_t));
            ASSERT_DISK_OK(DiskLib_Read(disk, 0, capacity, data.data(), nullptr, nullptr));
            EXPECT_DISK_OK(DiskLib_Close(disk));
            for (uint64_t sector = 0; sector < capacity; sector++) {
                const uint64_t found = data[sector * sectorSize / sizeof(uint64_t)];
                // Numbers rise with each write, so a newer write than the synced one is fine, but
                // an older one means that synced data was lost. With 2000003 synced and 2000007
                // begun, 2000005 would pass and 1000009 would not.
                ASSERT_GE(found, progress->synced[sector]) << "sector " << sector;
                ASSERT_LE(found, progress->begun[sector]) << "sector " << sector;
                // What is there now stays.
                progress->begun[sector] = progress->synced[sector] = found;
            }
        }
    }
    munmap(progress, sizeof *progress);
}

// A child's new grains take over what the parent has. Their tables may be on storage before them.
TEST_F(SparseCrashTest, TheParentsDataSurvivesAPowerFailure) {
    constexpr uint64_t grain = 128;
    const std::string base = folder / "base.qld";
    const std::string path = folder / "child.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, base, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle disk = Open(base);
    // The child is later written with the same bytes as its parent. However much of that gets
    // lost, the disk must read as 'p' throughout, and another byte shows a grain that was named
    // before its content was there.
    const std::string old(capacity * sectorSize, 'p');
    ASSERT_DISK_OK(DiskLib_Write(disk, 0, capacity, old.data(), nullptr, nullptr));
    DiskLibCreateParam child = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &child));
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &child, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(disk));

    StorageLog log(folder.path());
    disk = Open(path, OPEN_LOCK | OPEN_PARENT);
    // The last grain goes on behind the end of the disk.
    const uint64_t last = capacity / grain * grain;
    // 8000 / 128 is 62, so this grain starts at sector 7936 and has 64 of its 128 sectors inside
    // the disk.
    ASSERT_DISK_OK(DiskLib_Write(disk, last, capacity - last, old.data(), nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
    for (uint64_t sector = 0; sector < 20 * grain; sector += grain) {
        // One sector of each of the first 20 grains is written, so the other 127 have to come from
        // the parent. No sync follows.
        ASSERT_DISK_OK(DiskLib_Write(disk, sector, 1, old.data(), nullptr, nullptr));
    }
    // Counted before the close, so that what the close does isn't among the events that are
    // restored.
    const size_t events = log.Count();
    ASSERT_DISK_OK(DiskLib_Close(disk));
    std::mt19937_64 random(1);
    for (int i = 0; i < 8; i++) {
        const TempDir after;
        log.Restore(events, random, after.path());
        disk = Open(after / "child.qld", OPEN_LOCK | OPEN_PARENT | OPEN_CHECK_REPAIR);
        ASSERT_NE(disk, nullptr);
        std::string data(old.size(), '\0');
        EXPECT_DISK_OK(DiskLib_Read(disk, 0, capacity, data.data(), nullptr, nullptr));
        // When the comparison fails, this prints the first sector that differs.
        EXPECT_TRUE(data == old) << data.find_first_not_of('p') / sectorSize;
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

}  // namespace
