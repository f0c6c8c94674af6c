/*
 * Puts legacy sparse disk files through the disk library's public calls: data must survive closing
 * and reopening, and damaged metadata must be noticed and repaired. Expected contents come from a
 * model, or a plain copy of the data, that goes through the same writes as the disk. Damage is
 * made while the disk is closed, by reading the whole file into a string, changing bytes there and
 * writing it back. Then the order is check, repair with the results of that check, free the
 * results, open again and compare.
 */
#include <cstring>
#include <functional>

#include "extent/sparseUtil.h"
#include "support/diskFixture.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t capacity = 81920;  // a whole number of cylinders
constexpr uint64_t grainSize = 128;

class LegacySparseTest : public DiskTest {
protected:
    // The file name is the same on each call, so a test that makes a second disk unlinks the first
    // one before.
    std::string Make(bool dynamicTables) {
        const std::string path = folder / "disk.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_LEGACY_SPARSE, path, capacity);
        param.adapterType = DISKLIB_ADAPTER_BUSLOGIC;
        param.dynamicAllocGT = dynamicTables;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return path;
    }
};

TEST_F(LegacySparseTest, KeepsWhatWasWritten) {
    for (const bool dynamicTables : {false, true}) {
        SCOPED_TRACE(dynamicTables);
        const std::string path = Make(dynamicTables);
        DiskModel model(capacity, 1);
        for (int round = 0; round < 2; round++) {
            DiskLibHandle disk = Open(path);
            ASSERT_NE(disk, nullptr);
            // In the first round this compares a new disk with a new model. In the second it shows
            // that the data outlived the close.
            model.ExpectEqual(disk);
            model.WriteRandomly(disk, 100);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
        ExpectSound(path);
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }
}

TEST_F(LegacySparseTest, EntriesThatPointNowhereAreCleared) {
    const std::string path = Make(false);
    DiskLibHandle disk = Open(path);
    // Eight full grains put real entries into the first eight places of the first table, so
    // entries 3 and 4 both point at stored data.
    std::vector<uint8_t> data(8 * grainSize * sectorSize, 7);
    EXPECT_DISK_OK(DiskLib_Write(disk, 0, 8 * grainSize, data.data(), nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    const std::string sound = ReadFile(path);

    struct Case {
        const char* name;
        // Gets the whole file and a copy of its first grain table. The copy is written back
        // afterwards, over whatever was done to those bytes in the file.
        std::function<void(std::string* file, uint32_t* table)> apply;
        uint64_t lost;  // sectors
        bool unrepairable;
    };
    // A bad entry 3 costs its grain, 128 sectors. Two entries on one grain lose nothing, yet can't
    // be repaired. Garbage counts as 128 + 3 = 131 lost sectors although no entry changed.
    const Case cases[] = {
        {"beyond the end", [](std::string*, uint32_t* table) { table[3] = 0xFFFFFFFE; }, grainSize,
         false},
        {"in the header", [](std::string*, uint32_t* table) { table[3] = 2; }, grainSize, false},
        {"twice the same grain", [](std::string*, uint32_t* table) { table[3] = table[4]; }, 0,
         true},
        {"garbage at the end",
         [](std::string* file, uint32_t*) { file->append(3 * sectorSize, 'x'); }, grainSize + 3,
         false},
    };
    for (const Case& damage : cases) {
        SCOPED_TRACE(damage.name);
        std::string damaged = sound;
        SparseLegacyHeader header;
        memcpy(&header, damaged.data(), sizeof header);
        uint32_t firstTable;
        // Places in the metadata count sectors. The first entry of the root holds the sector where
        // the first table begins.
        memcpy(&firstTable, damaged.data() + header.rootOffset * sectorSize, sizeof firstTable);
        std::vector<uint32_t> table(512);
        const uint64_t place = firstTable * sectorSize;
        memcpy(table.data(), damaged.data() + place, 2048);
        damage.apply(&damaged, table.data());
        // Appending may have moved the string's buffer, so data() is asked for anew.
        memcpy(damaged.data() + place, table.data(), 2048);
        WriteFile(path, damaged);

        DiskLibHandle refused = nullptr;
        EXPECT_EQ(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &refused),
                  DISKLIB_NEEDSREPAIR);
        DiskLibCheckResults* results = nullptr;
        ASSERT_DISK_OK(DiskLib_Check(path.c_str(), nullptr, &results));
        EXPECT_TRUE(results->needsRepair);
        EXPECT_EQ(results->unrepairable, damage.unrepairable);
        EXPECT_EQ(results->sectorsLost, static_cast<int64_t>(damage.lost));
        const DiskLibError repaired = DiskLib_Repair(path.c_str(), nullptr, results);
        DiskLib_CheckResultsFree(results);
        EXPECT_EQ(repaired == DISKLIB_SUCCESS, !damage.unrepairable);
        if (damage.unrepairable) {
            // The file stays damaged; the next case starts from the sound copy again.
            continue;
        }
        disk = Open(path);
        ASSERT_NE(disk, nullptr);
        std::vector<uint8_t> back(data.size());
        EXPECT_DISK_OK(DiskLib_Read(disk, 0, 8 * grainSize, back.data(), nullptr, nullptr));
        std::vector<uint8_t> expected = data;
        // With its entry cleared, grain 3 reads as zeros. A loss of 131 doesn't match 128, so
        // after garbage at the end all data must come back.
        if (damage.lost == grainSize) {
            std::fill_n(expected.begin() + 3 * grainSize * sectorSize, grainSize * sectorSize, 0);
        }
        EXPECT_TRUE(back == expected);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// The form that the hypervisor's volumes hold, opened elsewhere.
TEST_F(LegacySparseTest, TheHypervisorsFormIsServedToo) {
    constexpr uint64_t sectors = 20000;
    SparseLegacyHeader header = {};
    header.magicNumber = SPARSE_LEGACY_MAGIC;
    header.version = 2;
    header.flags = SPARSE_LEGACY_ROOT;
    header.numSectors = sectors;
    header.grainSize = 1;
    header.rootOffset = 4;
    // Rounded up: 24095 / 4096 gives 5 entries, which cover 20480 sectors. At 4 bytes each they
    // fit in sector 4, so sector 5 is the first free one.
    header.numRootEntries = (sectors + 4095) / 4096;
    header.freeSector = 5;
    const std::string extent = folder / "disk-delta.qld";
    std::string file(5 * sectorSize, '\0');
    memcpy(file.data(), &header, sizeof header);
    WriteFile(extent, file);
    const std::string path = folder / "disk.qld";
    WriteFile(path,
              "# Disk DescriptorFile\nversion=1\nCID=12345678\nparentCID=ffffffff\n"
              "createType=\"garnSparse\"\n\n# Extent description\nRW " +
                  std::to_string(sectors) + " GARNSPARSE \"disk-delta.qld\"\n");
    DiskModel model(sectors, 1);
    for (int round = 0; round < 3; round++) {
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        model.WriteRandomly(disk, 30, 100);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    file = ReadFile(extent);
    memcpy(&header, file.data(), sizeof header);
    EXPECT_LT(header.freeSector * sectorSize, file.size()) << "room ahead of need";

    // After a crash the header may call room free that is in use.
    header.freeSector -= 100;
    memcpy(file.data(), &header, sizeof header);
    WriteFile(extent, file);
    DiskLibCheckResults* results = nullptr;
    ASSERT_DISK_OK(DiskLib_Check(path.c_str(), nullptr, &results));
    EXPECT_TRUE(results->needsRepair);
    EXPECT_DISK_OK(DiskLib_Repair(path.c_str(), nullptr, results));
    DiskLib_CheckResultsFree(results);
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    // New grains go where the header says room is free. Were that still 100 sectors too low, these
    // writes would land on grains in use and the comparison would fail.
    model.WriteRandomly(disk, 30, 100);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
