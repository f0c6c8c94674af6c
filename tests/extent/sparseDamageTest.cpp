// Damaged sparse disks: what can be mended is mended, and nothing else is made worse.
#include <cstring>
#include <filesystem>
#include <functional>

#include "extent/sparseUtil.h"
#include "support/diskFixture.h"
#include "support/logCapture.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t grainSize = 8;
constexpr uint64_t capacity = 9000;

// The bytes of a sparse file.
class RawExtent {
public:
    // The header is a copy, so changes to it reach the bytes only through Store. The file must be
    // at least as long as a header.
    explicit RawExtent(const std::string& path) : mPath(path), bytes(ReadFile(path)) {
        memcpy(&header, bytes.data(), sizeof header);
    }

    // Writes the header over the start of the bytes, so a change made there directly would be
    // lost.
    void Store() {
        memcpy(bytes.data(), &header, sizeof header);
        WriteFile(mPath, bytes);
    }

    // Follows the offset in the copied header. The pointer leads into bytes and is no longer valid
    // once something is appended to them.
    uint32_t* Directory(bool redundant) {
        return At<uint32_t>(redundant ? header.rgdOffset : header.gdOffset);
    }
    // The entry of a grain in one copy of the tables.
    uint32_t& Entry(uint64_t grain, bool redundant = false) {
        // The directory entry gives the sector of the table, and the remainder picks the place in
        // it. With 512 entries per table, grain 562 would be entry 50 of the second table. Neither
        // step checks that it stays inside the file, so this needs a directory and tables that are
        // still sound.
        return At<uint32_t>(
            Directory(redundant)[grain / header.numGTEsPerGT])[grain % header.numGTEsPerGT];
    }
    void SetBoth(uint64_t grain, uint32_t value) {
        Entry(grain) = Entry(grain, true) = value;
    }

private:
    template <typename T>
    T* At(uint64_t sector) {
        return reinterpret_cast<T*>(bytes.data() + sector * sectorSize);
    }

    std::string mPath;

public:
    std::string bytes;
    SparseHeader header;
};

class SparseDamageTest : public DiskTest {
protected:
    // Writes 45 pieces of 100 sectors in ascending order, filled with the bytes 1 to 45, to the
    // model and the disk alike. No byte is zero, so a lost grain can be told from one that was
    // kept. The 4500 sectors end in the middle of grain 562, and the other half of the disk stays
    // empty. The path is the same for each kind, so one disk has to go before the next is made.
    std::string Make(DiskLibCreateType type, DiskModel* model) {
        const std::string path = folder / "disk.qld";
        DiskLibCreateParam param = Param(type, path, capacity);
        param.grainSize = grainSize;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path);
        for (uint64_t start = 0; start < capacity / 2; start += 100) {
            uint8_t* data = model->data.data() + start * sectorSize;
            memset(data, static_cast<int>(1 + start / 100), 100 * sectorSize);
            EXPECT_DISK_OK(DiskLib_Write(disk, start, 100, data, nullptr, nullptr));
        }
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return path;
    }
};

struct Damage {
    const char* name;
    // Gets the sound extent as it was loaded. The test stores it afterwards, header included.
    std::function<void(RawExtent* extent)> apply;
    bool dataLoss;      // the check fears it
    bool unrepairable;  // nothing can be done
    int64_t lostGrain;  // reads as zeros afterwards, or -1
};

// Grains 0 to 562 are held, each where it was first written.
const Damage damages[] = {
    {"a crash that left nothing behind",
     [](RawExtent* extent) { extent->header.uncleanShutdown = 1; }, false, false, -1},
    {"a piece of a grain at the end", [](RawExtent* extent) { extent->bytes.append(100, 'x'); },
     false, false, -1},
    {"a crash before the first table was written",
     [](RawExtent* extent) {
         // The second table still names grain 5. Together with the mark of an unclean shutdown,
         // this counts as an interrupted update and not as a loss.
         extent->header.uncleanShutdown = 1;
         extent->Entry(5) = 0;
     },
     false, false, -1},
    {"a crash before either table was written",
     [](RawExtent* extent) {
         // The new grain is in neither table. As the shutdown is marked unclean, the check expects
         // no loss, unlike for grain 9 below, where the mark is missing.
         extent->header.uncleanShutdown = 1;
         extent->bytes.append(grainSize * sectorSize, 'x');
     },
     false, false, -1},
    {"a stray entry in the first table", [](RawExtent* extent) { extent->Entry(7) = 3; }, true,
     false, -1},
    {"an entry beyond the end in the second table",
     [](RawExtent* extent) { extent->Entry(7, true) = 0xFFFFFF00; }, true, false, -1},
    {"a lost directory",
     [](RawExtent* extent) { memset(extent->Directory(false), 0x55, sectorSize); }, true, false,
     -1},
    {"a grain that no table names", [](RawExtent* extent) { extent->SetBoth(9, 0); }, true, false,
     9},
    {"two owners, one of them doubtful",
     [](RawExtent* extent) {
         // Both tables name the place for grain 12, but only the first does so for grain 11. Grain
         // 12 therefore keeps it, and grain 11 reads as zeros.
         extent->Entry(11) = extent->Entry(12);
         extent->Entry(11, true) = 0;
     },
     true, false, 11},
    {"two owners that are equally good",
     [](RawExtent* extent) { extent->SetBoth(11, extent->Entry(12)); }, true, true, -1},
    {"two copies that name different grains",
     [](RawExtent* extent) {
         // The entry is set before the append for two reasons: the old size is where the new grain
         // will start, and the append may move the bytes that the reference leads into.
         extent->Entry(11) = static_cast<uint32_t>(extent->bytes.size() / sectorSize);
         extent->bytes.append(grainSize * sectorSize, 'x');
     },
     true, true, -1},
    {"an entry that is stray in both tables", [](RawExtent* extent) { extent->SetBoth(11, 3); },
     true, true, -1},
    {"line ends changed as in a text", [](RawExtent* extent) { extent->header.lineEnds[2] = '\n'; },
     false, true, -1},
};

TEST_F(SparseDamageTest, WhatCanBeMendedIsMended) {
    const std::string extentPath = folder / "disk-s001.qld";
    DiskModel model(capacity, 1);
    const std::string path = Make(DISKLIB_CREATE_TWOGB_SPARSE, &model);
    const std::string sound = ReadFile(extentPath);
    for (const Damage& damage : damages) {
        SCOPED_TRACE(damage.name);
        // Each damage starts from the same sound bytes, since the repair and the writes of the row
        // before have changed the file.
        WriteFile(extentPath, sound);
        RawExtent extent(extentPath);
        damage.apply(&extent);
        extent.Store();
        DiskLibCheckResults* results = nullptr;
        ASSERT_DISK_OK(DiskLib_Check(path.c_str(), nullptr, &results));
        EXPECT_TRUE(results->needsRepair);
        EXPECT_EQ(results->dataLoss, damage.dataLoss);
        EXPECT_EQ(results->unrepairable, damage.unrepairable);
        // Read after the check, so that the comparison below covers the repair alone.
        const std::string damaged = ReadFile(extentPath);
        const DiskLibError repaired = DiskLib_Repair(path.c_str(), nullptr, results);
        DiskLib_CheckResultsFree(results);
        // A repair that can't succeed must say so and leave each byte of the extent as it was.
        if (damage.unrepairable) {
            EXPECT_NE(repaired, DISKLIB_SUCCESS);
            EXPECT_TRUE(ReadFile(extentPath) == damaged);
            continue;
        }
        ASSERT_DISK_OK(repaired);
        // A second check has to find nothing more to do, so one repair must be enough.
        ASSERT_DISK_OK(DiskLib_Check(path.c_str(), nullptr, &results));
        EXPECT_FALSE(results->needsRepair);
        DiskLib_CheckResultsFree(results);

        // A copy, so that the lost grain and the random writes don't carry over into the next row.
        DiskModel expected = model;
        // Grain 9, for example, covers the sectors 72 to 79.
        if (damage.lostGrain >= 0) {
            memset(expected.data.data() + damage.lostGrain * grainSize * sectorSize, 0,
                   grainSize * sectorSize);
        }
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        expected.ExpectEqual(disk);
        // Reading alone wouldn't show whether the mended tables can still be added to without harm
        // to grains that are held.
        expected.WriteRandomly(disk, 20);
        expected.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// Each kind with the file that holds its extent.
constexpr std::pair<DiskLibCreateType, const char*> kinds[] = {
    {DISKLIB_CREATE_TWOGB_SPARSE, "disk-s001.qld"},
    {DISKLIB_CREATE_STREAM_OPTIMIZED, "disk.qld"},
};

// Goes through all that a host may do with a disk that it was given. Errors are fine.
void UseAll(const std::string& path) {
    // The results are there to be freed only if the check succeeded. Whether the repair worked
    // doesn't matter, as the disk is opened in either case.
    DiskLibCheckResults* results = nullptr;
    if (DiskLib_Check(path.c_str(), nullptr, &results) == DISKLIB_SUCCESS) {
        DiskLib_Repair(path.c_str(), nullptr, results);
        DiskLib_CheckResultsFree(results);
    }
    std::vector<uint8_t> buffer(capacity * sectorSize);
    // Read-only comes first, so that the damage is read once before a writable open can change the
    // file.
    for (const DiskLibOpenFlags flags : {OPEN_LOCK | OPEN_RDONLY, OPEN_LOCK}) {
        DiskLibHandle disk = nullptr;
        if (DiskLib_Open(path.c_str(), flags | OPEN_NO_LOCK_RETRY, nullptr, &disk) !=
            DISKLIB_SUCCESS) {
            continue;
        }
        DiskLib_Read(disk, 0, capacity, buffer.data(), nullptr, nullptr);
        DiskLib_Write(disk, 10, 20, buffer.data(), nullptr, nullptr);
        // The first write falls into grains that Make has filled, and this one into the empty
        // half, where a grain has to be allocated.
        DiskLib_Write(disk, capacity - 20, 20, buffer.data(), nullptr, nullptr);
        DiskLibInfo* info = nullptr;
        if (DiskLib_GetInfo(disk, &info) == DISKLIB_SUCCESS) {
            DiskLib_FreeInfo(info);
        }
        DiskLib_Close(disk);
    }
}

TEST_F(SparseDamageTest, NoHeaderLeadsOutsideTheDisk) {
    struct Field {
        const char* name;
        size_t offset;
        size_t width;
    };
    constexpr Field fields[] = {
        {"version", offsetof(SparseHeader, version), 4},
        {"flags", offsetof(SparseHeader, flags), 4},
        {"capacity", offsetof(SparseHeader, capacity), 8},
        {"grainSize", offsetof(SparseHeader, grainSize), 8},
        {"descriptorOffset", offsetof(SparseHeader, descriptorOffset), 8},
        {"descriptorSize", offsetof(SparseHeader, descriptorSize), 8},
        {"numGTEsPerGT", offsetof(SparseHeader, numGTEsPerGT), 4},
        {"rgdOffset", offsetof(SparseHeader, rgdOffset), 8},
        {"gdOffset", offsetof(SparseHeader, gdOffset), 8},
        {"overHead", offsetof(SparseHeader, overHead), 8},
        {"uncleanShutdown", offsetof(SparseHeader, uncleanShutdown), 1},
        {"compressAlgorithm", offsetof(SparseHeader, compressAlgorithm), 2},
    };
    diskLibMiscOptions.objLockOnOpenLock = false;  // locks would take most of the time
    // The values are meant to break sums and products as well as plain limits. With sectors of 512
    // bytes, 1ULL << 55 of them make 2^64 bytes, which wraps to 0, and UINT64_MAX - 7 is still a
    // multiple of 8.
    constexpr uint64_t values[] = {0,        1,          8,          0x20001,        0x30007,
                                   1U << 31, UINT32_MAX, 1ULL << 55, UINT64_MAX - 7, UINT64_MAX};
    for (const auto& [type, name] : kinds) {
        DiskModel model(capacity, 1);
        const std::string path = Make(type, &model);
        const std::string extent = folder / name;
        const std::string sound = ReadFile(extent);
        for (const Field& field : fields) {
            for (const uint64_t value : values) {
                SCOPED_TRACE(std::string(field.name) + " = " + std::to_string(value));
                std::string damaged = sound;
                // Copies just the first bytes of the value. On a little-endian machine these are
                // the low ones, so a field of two bytes gets 7 from 0x30007.
                memcpy(damaged.data() + field.offset, &value, field.width);
                WriteFile(extent, damaged);
                const LogCapture quiet;
                UseAll(path);
                // A wrong offset could make a write land far out and blow up the file. Twice the
                // sound size and 32 MiB leave room for honest growth.
                ASSERT_LT(std::filesystem::file_size(extent), 2 * sound.size() + (32 << 20));
            }
        }
        // The next kind uses the same path. For a stream both names are the same file, and the
        // second call then finds nothing to remove, which is no error.
        std::filesystem::remove(path);
        std::filesystem::remove(extent);
    }
}

TEST_F(SparseDamageTest, NoTableLeadsOutsideTheDisk) {
    diskLibMiscOptions.objLockOnOpenLock = false;
    std::mt19937 random(1);
    for (const auto& [type, name] : kinds) {
        DiskModel model(capacity, 1);
        const std::string path = Make(type, &model);
        const std::string extent = folder / name;
        const std::string sound = ReadFile(extent);
        // Damage is confined to the sectors that the header counts as overhead, which include the
        // header itself.
        const uint64_t metadata = RawExtent(extent).header.overHead * sectorSize;
        for (int round = 0; round < 50; round++) {
            SCOPED_TRACE("round " + std::to_string(round));
            std::string damaged = sound;
            // The limit is drawn anew for each pass. The first always runs and a fifth never does,
            // so one to four values are changed.
            for (uint32_t i = 0; i <= random() % 4; i++) {
                // The random shift makes small values as likely as large ones. Without it, nearly
                // all would lie far beyond the end of the file.
                const uint32_t value = random() >> random() % 32;
                // Offsets are multiples of 4, so a whole table entry is replaced and not parts of
                // two.
                memcpy(damaged.data() + random() % (metadata / 4) * 4, &value, sizeof value);
            }
            WriteFile(extent, damaged);
            const LogCapture quiet;
            UseAll(path);
            ASSERT_LT(std::filesystem::file_size(extent), 2 * sound.size() + (32 << 20));
        }
        std::filesystem::remove(path);
        std::filesystem::remove(extent);
    }
}

}  // namespace
