// Disks for tests, and a plain copy of what they should hold.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "disk/diskLib.h"
#include "object/keySafeUserRing.h"
#include "support/tempDir.h"

// The kinds of disk that live in files.
struct DiskKind {
    const char* name;
    DiskLibCreateType type;
    DiskLibAllocateType allocType;
    uint64_t splitSize;
    uint64_t grainSize;

    void Adjust(DiskLibCreateParam* param) const;
};
constexpr DiskKind diskKinds[] = {
    {"monolithicSparse", DISKLIB_CREATE_MONOLITHIC_SPARSE, 0, 0, 0},
    {"twoGbMaxExtentSparse", DISKLIB_CREATE_TWOGB_SPARSE, 0, 5000, 16},
    {"streamOptimized", DISKLIB_CREATE_STREAM_OPTIMIZED, 0, 0, 0},
    {"monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT, 0, 0, 0},
    {"thin monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT, DISKLIB_ALLOCATE_ON_DEMAND, 0, 0},
    {"twoGbMaxExtentFlat", DISKLIB_CREATE_TWOGB_FLAT, 0, 5000, 0},
};

// A started library and a folder.
class DiskTest : public testing::Test {
protected:
    DiskTest();
    ~DiskTest() override;

    // A disk of the given type and size, which the test may still change.
    DiskLibCreateParam Param(DiskLibCreateType type, const std::string& path, uint64_t capacity);
    // Lets the parameter create an encrypted disk. The ring belongs to the fixture.
    void Encrypt(DiskLibCreateParam* param);
    DiskLibHandle Open(const std::string& path, DiskLibOpenFlags flags = OPEN_LOCK,
                       KeySafeUserRing* keys = nullptr);

    TempDir folder;
    KeySafeUserRing* ring = nullptr;

private:
    std::vector<std::string> names;
    std::vector<DiskLibCryptoCreateParam*> cryptos;
};

#define EXPECT_DISK_OK(expression) EXPECT_EQ((expression), DISKLIB_SUCCESS) << "see the log above"
#define ASSERT_DISK_OK(expression) ASSERT_EQ((expression), DISKLIB_SUCCESS) << "see the log above"

// The disk's own word on its state: nothing is left to repair.
void ExpectSound(const std::string& path, KeySafeUserRing* keys = nullptr);

// What a disk should hold, written together with it.
class DiskModel {
public:
    DiskModel(uint64_t sectors, uint32_t seed);

    // Writes random data of random length at random places, some of it zeros.
    void WriteRandomly(DiskLibHandle disk, int count, uint64_t longest = 300);
    // The same from the start to the end, with gaps: all that compressed disks take.
    void WriteInOrder(DiskLibHandle disk, uint64_t longest = 300);
    // Compares the whole disk, in pieces of odd sizes.
    void ExpectEqual(DiskLibHandle disk);

    std::vector<uint8_t> data;

private:
    void Write(DiskLibHandle disk, uint64_t start, uint64_t length);

    std::mt19937_64 random;
};
