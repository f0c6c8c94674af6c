// What open disks tell about their data, and what gives room back.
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

}  // namespace
