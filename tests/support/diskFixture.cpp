/*
 * Starts the disk library for each test, builds creation parameters, and keeps a model in memory
 * of what a disk should hold. DiskModel draws every length, place and value from one seeded
 * generator, puts the data in its own copy first and writes it to the disk from there; ExpectEqual
 * later compares the disk with that copy. The same calls in the same order with the same seed
 * repeat the run.
 */
#include "support/diskFixture.h"

#include <algorithm>
#include <cstring>

#include "platform/cryptoKey.h"

void DiskKind::Adjust(DiskLibCreateParam* param) const {
    param->allocType = allocType;
    param->splitSize = splitSize;
    param->grainSize = grainSize;
}

DiskTest::DiskTest() {
    EXPECT_TRUE(DiskLib_Init());
}

DiskTest::~DiskTest() {
    for (DiskLibCryptoCreateParam* crypto : cryptos) {
        DiskLibCryptoCreateParam_Destroy(crypto);
    }
    KeySafeUserRing_Destroy(ring);
    DiskLib_Exit();
}

DiskLibCreateParam DiskTest::Param(DiskLibCreateType type, const std::string& path,
                                   uint64_t capacity) {
    names.push_back(path);
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = type;
    param.fileName = names.back().data();
    param.capacity = capacity;
    return param;
}

void DiskTest::Encrypt(DiskLibCreateParam* param) {
    // Only the first call makes a ring, with one new key. Later disks share it, so a parent and
    // its child open with the same ring.
    if (ring == nullptr) {
        const CryptoCipher* cipher = nullptr;
        CryptoKey* key = nullptr;
        ASSERT_EQ(CryptoCipher_FromString("AES-256", &cipher), CRYPTO_ERROR_SUCCESS);
        ASSERT_EQ(CryptoKey_Generate(cipher, &key), CRYPTO_ERROR_SUCCESS);
        ASSERT_EQ(KeySafeUserRing_Create(&ring), KEYSAFE_ERROR_SUCCESS);
        ASSERT_EQ(KeySafeUserRing_AddKey(ring, key), KEYSAFE_ERROR_SUCCESS);
        CryptoKey_Free(key);
    }
    param->crypto = DiskLibCryptoCreateParam_Create(1);
    DiskLibCryptoCreateParam_SetUserRing(param->crypto, ring);
    param->flags |= CREATE_NO_FILTERS;
    cryptos.push_back(param->crypto);
}

DiskLibHandle DiskTest::Open(const std::string& path, DiskLibOpenFlags flags,
                             KeySafeUserRing* keys) {
    DiskLibHandle disk = nullptr;
    EXPECT_DISK_OK(DiskLib_Open(path.c_str(), flags | OPEN_NO_LOCK_RETRY, keys, &disk));
    return disk;
}

void ExpectSound(const std::string& path, KeySafeUserRing* keys) {
    DiskLibCheckResults* results = nullptr;
    ASSERT_DISK_OK(DiskLib_Check(path.c_str(), keys, &results));
    EXPECT_FALSE(results->needsRepair);
    EXPECT_FALSE(results->unrepairable);
    DiskLib_CheckResultsFree(results);
}

DiskModel::DiskModel(uint64_t sectors, uint32_t seed)
    : data(sectors * DISKLIB_SECTOR_SIZE), random(seed) {}

void DiskModel::Write(DiskLibHandle disk, uint64_t start, uint64_t length) {
    uint8_t* piece = data.data() + start * DISKLIB_SECTOR_SIZE;
    const bool zeros = random() % 8 == 0;
    // Steps by whole words, so a sector's size must be a multiple of eight, or the last copy would
    // run past the piece.
    for (uint64_t i = 0; i < length * DISKLIB_SECTOR_SIZE; i += sizeof(uint64_t)) {
        const uint64_t word = zeros ? 0 : random();
        memcpy(piece + i, &word, sizeof word);
    }
    ASSERT_DISK_OK(DiskLib_Write(disk, start, length, piece, nullptr, nullptr));
}

void DiskModel::WriteRandomly(DiskLibHandle disk, int count, uint64_t longest) {
    const uint64_t sectors = data.size() / DISKLIB_SECTOR_SIZE;
    // An ASSERT in Write leaves only Write, so the loop has to look for the failure itself.
    for (int i = 0; i < count && !testing::Test::HasFatalFailure(); i++) {
        const uint64_t length = 1 + random() % std::min(longest, sectors);
        // The last start that fits is sectors - length: of 20000 sectors, a length of 300 allows 0
        // to 19700.
        Write(disk, random() % (sectors - length + 1), length);
    }
}

void DiskModel::WriteInOrder(DiskLibHandle disk, uint64_t longest) {
    const uint64_t sectors = data.size() / DISKLIB_SECTOR_SIZE;
    uint64_t start = 0;
    while (start < sectors && !testing::Test::HasFatalFailure()) {
        const uint64_t length = std::min(1 + random() % longest, sectors - start);
        Write(disk, start, length);
        // About one write in four is followed by a gap of 0 to longest - 1 sectors. The start
        // never goes back.
        start += length + (random() % 4 == 0 ? random() % longest : 0);
    }
}

void DiskModel::ExpectEqual(DiskLibHandle disk) {
    const uint64_t sectors = data.size() / DISKLIB_SECTOR_SIZE;
    std::vector<uint8_t> buffer;
    for (uint64_t start = 0; start < sectors;) {
        const uint64_t length = std::min<uint64_t>(1 + random() % 777, sectors - start);
        // A filling that isn't zero shows sectors that the read left untouched, even where zeros
        // are expected.
        buffer.assign(length * DISKLIB_SECTOR_SIZE, 0xAA);
        ASSERT_DISK_OK(DiskLib_Read(disk, start, length, buffer.data(), nullptr, nullptr));
        ASSERT_EQ(memcmp(buffer.data(), data.data() + start * DISKLIB_SECTOR_SIZE, buffer.size()),
                  0)
            << "sectors " << start << " to " << start + length;
        start += length;
    }
}
