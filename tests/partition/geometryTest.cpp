/*
 * Checks how a disk's capacity in sectors becomes cylinders, heads and sectors, and how a geometry
 * is worked back from a partition table. The capacity tests run through literal cases and compare
 * geometries as text. For the guessing tests, Sector builds a partition table whose addresses
 * follow a chosen geometry, and the guess must recover it or report failure. Random tables then
 * check that the result stays within range.
 */
#include "partition/geometry.h"

#include <gtest/gtest.h>
#include <string.h>

#include <random>
#include <string>

#include "partition/geometryGuess.h"

namespace {

std::string Text(const Geometry& geometry) {
    return std::to_string(geometry.cylinders) + "/" + std::to_string(geometry.heads) + "/" +
           std::to_string(geometry.sectors);
}

TEST(Geometry, FollowsFromTheCapacity) {
    // With adapter type 1, 1000 sectors give 15 heads: 15 * 63 = 945 fits once, 16 * 63 = 1008
    // doesn't. One sector past 1024 * 1008 = 1032192 the two results part, the BIOS one doubling
    // the heads to 32 and halving the cylinders to 512. Capacity 0 is a failure that still fills
    // in 0/1/1.
    const struct {
        uint32_t adapterType;
        uint64_t capacity;
        const char* geometry;
        const char* bios;
    } cases[] = {
        {1, 0, "0/1/1", "0/1/1"},
        {1, 62, "1/1/62", "1/1/62"},
        {1, 1000, "1/15/63", "1/15/63"},
        {1, 1008, "1/16/63", "1/16/63"},
        {1, 1032192, "1024/16/63", "1024/16/63"},
        {1, 1032193, "1024/16/63", "512/32/63"},
        {1, 2064385, "2048/16/63", "512/64/63"},
        {1, 8257537, "8192/16/63", "514/255/63"},
        {1, 20971520, "16383/16/63", "1024/255/63"},
        {2, 31, "1/1/31", "1/1/31"},
        {2, 2047, "1/63/32", "1/63/32"},
        {2, 2097151, "1023/64/32", "1023/64/32"},
        {2, 2097152, "512/128/32", "512/128/32"},
        {4, 20971520, "1305/255/63", "1305/255/63"},
        {2, UINT64_MAX, "2147483647/255/63", "2147483647/255/63"},
    };
    for (const auto& c : cases) {
        Geometry geometry;
        EXPECT_EQ(Geometry_Capacity2CHS(c.adapterType, c.capacity, false, &geometry),
                  c.capacity != 0);
        EXPECT_EQ(Text(geometry), c.geometry) << c.capacity;
        Geometry_ComputeBIOSGeo(c.adapterType, c.capacity, &geometry);
        EXPECT_EQ(Text(geometry), c.bios) << c.capacity;
    }
    Geometry geometry;
    // With the flag set a track has 56 sectors, a multiple of 8, instead of 63: 20971520 / (255 *
    // 56) gives 1468 whole cylinders.
    EXPECT_TRUE(Geometry_Capacity2CHS(2, 20971520, true, &geometry));
    EXPECT_EQ(Text(geometry), "1468/255/56");
}

TEST(Geometry, LegacyDisksEndOnACylinder) {
    // The capped value is the capacity cut to whole cylinders: 16514063 sectors hold 16382
    // cylinders of 1008. Once the count reaches its ceiling of 16383 nothing is cut, so 0x10000000
    // comes back whole. Less than one cylinder fails with 0.
    const struct {
        uint32_t adapterType;
        uint64_t capacity;
        const char* geometry;
        uint32_t capped;
    } cases[] = {
        {1, 1007, "0/16/63", 0},
        {1, 16514063, "16382/16/63", 16382 * 1008},
        {1, 16514064, "16383/16/63", 16514064},
        {1, 0x10000000, "16383/16/63", 0x10000000},
        {2, 2097151, "1023/64/32", 1023 * 2048},
        {2, 2097152, "512/128/32", 2097152},
        {2, 4194304, "261/255/63", 4192965},
    };
    for (const auto& c : cases) {
        Geometry geometry;
        uint32_t capped;
        EXPECT_EQ(Geometry_LegacyCapacity2CapCHS(c.adapterType, c.capacity, &capped, &geometry),
                  c.capped != 0);
        EXPECT_EQ(Text(geometry), c.geometry) << c.capacity;
        EXPECT_EQ(capped, c.capped) << c.capacity;
    }
}

TEST(Geometry, SectorSizesMustFitEachOtherAndTheCapacity) {
    // The capacity is in bytes and must be a multiple of the logical size, but not of the physical
    // one, as the last row shows. Physical over logical must be a power of two up to 2^15; 1536 /
    // 512 = 3 isn't one.
    const struct {
        uint64_t capacity;
        uint32_t logical;
        uint32_t physical;
        bool isValid;
    } cases[] = {
        {4096000, 512, 4096, true},    {4096000, 4096, 4096, true}, {4096000, 512, 1536, false},
        {0, 512, 4096, false},         {512, 512, 0, false},        {4096000, 4096, 512, false},
        {4096, 0, 0, false},           {4096, 256, 512, false},     {513, 512, 512, false},
        {512, 512, 512U << 16, false}, {512, 512, 512U << 15, true}};
    for (const auto& c : cases) {
        EXPECT_EQ(Geometry_ValidateSectorSizes(c.capacity, c.logical, c.physical), c.isValid)
            << c.capacity << " " << c.logical << " " << c.physical;
    }
}

// An MBR whose addresses were written for one geometry.
class Sector {
public:
    explicit Sector(const Geometry& geometry) : mGeometry(geometry) {
        bytes[510] = 0x55;
        bytes[511] = 0xAA;
    }

    void Add(int slot, uint32_t first, uint32_t size) {
        uint8_t* entry = bytes + 446 + slot * 16;
        entry[4] = 7;
        PutAddress(entry + 1, first);
        PutAddress(entry + 5, first + size - 1);
        memcpy(entry + 8, &first, 4);
        memcpy(entry + 12, &size, 4);
    }

    uint8_t bytes[512] = {};

private:
    // Sectors count from 1, and the top two of the cylinder's ten bits share the sector's byte.
    // With 255 heads and 63 sectors, LBA 2048 is track 32: cylinder 0, head 32, sector 33. A
    // cylinder past 1023 doesn't fit, so the address then names the last sector of cylinder 1023.
    void PutAddress(uint8_t* address, uint32_t lba) const {
        const uint32_t track = lba / mGeometry.sectors;
        uint32_t cylinder = track / mGeometry.heads;
        address[0] = static_cast<uint8_t>(track % mGeometry.heads);
        uint32_t sector = lba % mGeometry.sectors + 1;
        if (cylinder > 1023) {
            cylinder = 1023;
            address[0] = static_cast<uint8_t>(mGeometry.heads - 1);
            sector = mGeometry.sectors;
        }
        address[1] = static_cast<uint8_t>(sector | cylinder >> 8 << 6);
        address[2] = static_cast<uint8_t>(cylinder);
    }

    Geometry mGeometry;
};

TEST(GeometryGuess, FindsWhatTheTableWasWrittenFor) {
    constexpr uint64_t capacity = 40000000;
    Geometry geometry;
    const Geometry written[] = {{0, 255, 63}, {0, 16, 63}, {0, 64, 32}, {0, 240, 63}};
    for (const Geometry& expected : written) {
        const uint32_t cylinder = expected.heads * expected.sectors;
        Sector whole(expected);
        whole.Add(0, expected.sectors, 50 * cylinder - expected.sectors);
        // This one ends in cylinder 2049, so its end address is a clamped one that the guess has
        // to accept.
        whole.Add(2, 50 * cylinder, 2000 * cylinder);
        EXPECT_EQ(GeometryGuess_Partition(whole.bytes, capacity, &geometry), 0U);
        EXPECT_EQ(Text(geometry), Text({static_cast<uint32_t>(capacity / cylinder), expected.heads,
                                        expected.sectors}));
    }

    // No address names the last head or sector.
    Sector partial({0, 255, 63});
    // Sector 2048 is at head 32, sector 33, so 32 * s + 32 = 2048 gives 63 sectors per track. The
    // last sector, 1002047, is at cylinder 62, head 95, which then gives 255 heads.
    partial.Add(1, 2048, 1000000);
    EXPECT_EQ(GeometryGuess_Partition(partial.bytes, capacity, &geometry), 0U);
    EXPECT_EQ(Text(geometry), "2489/255/63");

    // The start becomes 2049 while its address stays, and no whole number of sectors per track
    // fits both.
    partial.bytes[446 + 16 + 8]++;
    EXPECT_EQ(GeometryGuess_Partition(partial.bytes, capacity, &geometry), GEOMETRY_GUESS_FAILED);
    EXPECT_EQ(GeometryGuess_Partition(Sector({0, 1, 1}).bytes, capacity, &geometry),
              GEOMETRY_GUESS_FAILED);
    partial.bytes[511] = 0;
    EXPECT_EQ(GeometryGuess_Partition(partial.bytes, capacity, &geometry), GEOMETRY_GUESS_FAILED);
}

TEST(GeometryGuess, SurvivesAnySector) {
    std::minstd_rand random(1);
    for (int i = 0; i < 2000; i++) {
        Sector sector({0, 255, 63});
        for (int j = 446; j < 510; j++) {
            // Small numbers agree more often.
            sector.bytes[j] = static_cast<uint8_t>(random() % (i % 2 == 0 ? 3 : 256));
        }
        // Begins with values in range because the guess may fail, and its result is ignored here.
        Geometry geometry = {0, 1, 1};
        GeometryGuess_Partition(sector.bytes, 1000, &geometry);
        EXPECT_TRUE(geometry.heads >= 1 && geometry.heads <= 255 && geometry.sectors >= 1 &&
                    geometry.sectors <= 63);
    }
}

}  // namespace
