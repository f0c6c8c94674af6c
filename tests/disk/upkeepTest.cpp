// What open disks tell about their data, and what gives room back.
#include <algorithm>
#include <filesystem>

#include "base/bitVector.h"
#include "support/diskFixture.h"

namespace {

constexpr uint64_t capacity = 20000;

class UpkeepTest : public DiskTest {
protected:
    std::string Path(const std::string& name) {
        return folder / name + ".qld";
    }
};

// Writes to random places, and says which grains that has touched.
std::vector<bool> Scatter(DiskLibHandle disk, uint64_t grain, int count) {
    std::vector<bool> touched((capacity + grain - 1) / grain);
    std::mt19937_64 random(7);
    const std::vector<uint8_t> data(100 * DISKLIB_SECTOR_SIZE, 0x5A);
    for (int i = 0; i < count; i++) {
        const uint64_t length = 1 + random() % 100;
        const uint64_t start = random() % (capacity - length);
        EXPECT_DISK_OK(DiskLib_Write(disk, start, length, data.data(), nullptr, nullptr));
        for (uint64_t sector = start; sector < start + length; sector++) {
            touched[sector / grain] = true;
        }
    }
    return touched;
}

TEST_F(UpkeepTest, AllocatedChunksAreWhatWasWritten) {
    const struct {
        DiskLibCreateType type;
        uint64_t grain;
        uint64_t splitSize;
    } kinds[] = {
        {DISKLIB_CREATE_MONOLITHIC_SPARSE, 128, 0},
        {DISKLIB_CREATE_MONOLITHIC_SPARSE, 8, 0},
        {DISKLIB_CREATE_TWOGB_SPARSE, 16, 4096},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.grain);
        const std::string path = Path("disk" + std::to_string(kind.grain));
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        param.grainSize = kind.grain;
        param.splitSize = kind.splitSize;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path);
        const std::vector<bool> touched = Scatter(disk, kind.grain, 30);
        for (const uint64_t chunk : {1, 8, 64, 128, 256, 4096}) {
            for (const uint64_t from : {0, 3, 77}) {
                const uint64_t start = from * chunk;
                if (start >= capacity) {
                    continue;
                }
                SCOPED_TRACE(std::to_string(chunk) + " from " + std::to_string(start));
                uint64_t count = UINT64_MAX;
                BitVector* chunks = nullptr;
                ASSERT_DISK_OK(DiskLib_GetAllocatedChunks(disk, 0, 1, chunk, start, 0, nullptr,
                                                          nullptr, &count, &chunks));
                ASSERT_EQ(count, (capacity - start + chunk - 1) / chunk);
                for (uint64_t i = 0; i < count; i++) {
                    const uint64_t first = start + i * chunk;
                    const uint64_t end = std::min(first + chunk, capacity);
                    bool expected = false;
                    for (uint64_t g = first / kind.grain; g * kind.grain < end; g++) {
                        expected |= touched[g];
                    }
                    ASSERT_EQ(BitVector_GetBit(chunks, i), expected) << "chunk " << i;
                }
                BitVector_Free(chunks);
            }
        }
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// What can be done to a disk without changing what it holds.
struct Upkeep {
    const char* name;
    DiskLibError (*run)(DiskLibHandle disk, DiskLibProgressFunc progress, void* data);
    bool dropsZeros;
};

template <uint32_t mode>
DiskLibError Shrink(DiskLibHandle disk, DiskLibProgressFunc progress, void* data) {
    return DiskLib_Shrink(disk, progress, data, nullptr, nullptr, mode, nullptr);
}

constexpr Upkeep upkeeps[] = {
    {"defragment",
     [](DiskLibHandle disk, DiskLibProgressFunc progress, void* data) {
         return DiskLib_Defragment(disk, progress, data, nullptr);
     },
     false},
    {"shrink", Shrink<0>, true},
    {"shrink in place", Shrink<1>, true},
};

// Leaves old data and zeros in many places.
void Use(DiskLibHandle disk, DiskModel* model) {
    model->WriteRandomly(disk, 60);
    std::mt19937_64 random(3);
    for (int i = 0; i < 6; i++) {
        const uint64_t length = 300 + random() % 900;
        const uint64_t start = random() % (capacity - length);
        uint8_t* piece = model->data.data() + start * DISKLIB_SECTOR_SIZE;
        std::fill_n(piece, length * DISKLIB_SECTOR_SIZE, 0);
        ASSERT_DISK_OK(DiskLib_Write(disk, start, length, piece, nullptr, nullptr));
    }
}

uint64_t FileSizes(const std::filesystem::path& folder) {
    uint64_t sum = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        sum += file.is_regular_file() ? file.file_size() : 0;
    }
    return sum;
}

// How much a disk takes whose file was written once, from the start to the end.
uint64_t SmallestSize(const DiskModel& model, uint64_t grain) {
    const uint64_t grainBytes = grain * DISKLIB_SECTOR_SIZE;
    uint64_t size = 0;
    for (uint64_t start = 0; start < model.data.size(); start += grainBytes) {
        const auto first = model.data.begin() + static_cast<ptrdiff_t>(start);
        const auto last = model.data.begin() +
                          static_cast<ptrdiff_t>(std::min(start + grainBytes, model.data.size()));
        size += std::any_of(first, last, [](uint8_t byte) { return byte != 0; }) ? grainBytes : 0;
    }
    return size;
}

void ExpectSound(const std::string& path, KeySafeUserRing* keys) {
    DiskLibCheckResults* results = nullptr;
    ASSERT_DISK_OK(DiskLib_Check(path.c_str(), keys, &results));
    EXPECT_FALSE(results->needsRepair);
    DiskLib_CheckResultsFree(results);
}

TEST_F(UpkeepTest, KeepsEveryByteAndGivesRoomBack) {
    const struct {
        const char* name;
        DiskLibCreateType type;
        uint64_t grain;
        uint64_t splitSize;
        bool encrypted;
    } kinds[] = {
        {"mono", DISKLIB_CREATE_MONOLITHIC_SPARSE, 128, 0, false},
        {"monoEncrypted", DISKLIB_CREATE_MONOLITHIC_SPARSE, 16, 0, true},
        {"split", DISKLIB_CREATE_TWOGB_SPARSE, 8, 5000, false},
        {"splitEncrypted", DISKLIB_CREATE_TWOGB_SPARSE, 64, 5120, true},
    };
    for (const auto& kind : kinds) {
        for (const Upkeep& upkeep : upkeeps) {
            SCOPED_TRACE(std::string(kind.name) + ", " + upkeep.name);
            const std::string path = Path(kind.name);
            DiskLibCreateParam param = Param(kind.type, path, capacity);
            param.grainSize = kind.grain;
            param.splitSize = kind.splitSize;
            if (kind.encrypted) {
                Encrypt(&param);
            }
            ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
            KeySafeUserRing* keys = kind.encrypted ? ring : nullptr;
            const uint64_t emptySize = FileSizes(folder.path());
            DiskLibHandle disk = Open(path, OPEN_LOCK, keys);
            DiskModel model(capacity, 5);
            Use(disk, &model);
            const uint64_t usedSize = FileSizes(folder.path());

            ASSERT_DISK_OK(upkeep.run(disk, nullptr, nullptr));
            model.ExpectEqual(disk);
            if (upkeep.dropsZeros) {
                EXPECT_LT(FileSizes(folder.path()), usedSize);
                EXPECT_NEAR(FileSizes(folder.path()), emptySize + SmallestSize(model, kind.grain),
                            1024);
            } else {
                uint32_t fragmentation = 100;
                EXPECT_DISK_OK(DiskLib_GetFragmentation(disk, &fragmentation));
                EXPECT_EQ(fragmentation, 0U);
                EXPECT_EQ(FileSizes(folder.path()), usedSize);
            }
            // The disk goes on as if nothing had been.
            EXPECT_DISK_OK(DiskLib_DBSet(disk, "after", upkeep.name));
            model.WriteRandomly(disk, 30);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            ExpectSound(path, keys);
            disk = Open(path, OPEN_LOCK, keys);
            model.ExpectEqual(disk);
            char* value = nullptr;
            EXPECT_DISK_OK(DiskLib_DBGet(disk, "after", &value));
            EXPECT_STREQ(value, upkeep.name);
            free(value);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), keys));
            EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
        }
    }
}

}  // namespace
