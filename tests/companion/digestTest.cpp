// Digests, compared with what OpenSSL says of the same bytes.
#include <openssl/sha.h>
#include <sys/mount.h>

#include <cstring>
#include <filesystem>
#include <memory>
#include <set>

#include "base/bitVector.h"
#include "base/owned.h"
#include "companion/digestInt.h"
#include "companion/diskLibBlockTrack.h"
#include "companion/diskLibDigest.h"
#include "companion/diskLibSidecar.h"
#include "disk/digestsInt.h"
#include "quellix/quellix.h"
#include "support/brelStore.h"
#include "support/digestOptions.h"
#include "support/garnFixture.h"
#include "support/storageLog.h"

namespace fs = std::filesystem;

namespace {

// In this file 1 MiB is the size of a chunk when smallChunks is used. One chunk then has 256
// blocks and its SHA-1 hashes take 256 * 20 = 5120 bytes, which is exactly ten sectors.
constexpr uint64_t mebibyte = 1 << 20;
// That is 6144 + 5 = 6149 sectors: 768 whole blocks and one of only 5 sectors, so 769 blocks. With
// chunks of 1 MiB there are four, the last of which holds that single short block.
constexpr uint64_t capacity = 3 * mebibyte / DISKLIB_SECTOR_SIZE + 5;  // ends within a block
constexpr uint32_t block = 4096;
constexpr DigestConfigOptions smallChunks = {mebibyte, block, DIGEST_SHA1, 0, 0, 0};

// Both hashes are computed side by side, SHA-1 in bytes 0 to 19 and SHA-256 in bytes 20 to 51, and
// the size of an entry alone picks one. An entrySize of 32 starts at byte 20, while 20 starts at
// byte 0, so callers need not know the algorithm of the digest.
std::string Hash(const std::string& data, uint32_t entrySize) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
    unsigned char hashes[SHA_DIGEST_LENGTH + SHA256_DIGEST_LENGTH];
    SHA1(bytes, data.size(), hashes);
    SHA256(bytes, data.size(), hashes + SHA_DIGEST_LENGTH);
    const auto* first = reinterpret_cast<const char*>(hashes);
    return {first + (entrySize == SHA256_DIGEST_LENGTH ? SHA_DIGEST_LENGTH : 0), entrySize};
}

// How many blocks have a valid hash, each of which must be that of the model's data.
uint64_t CountHashes(DiskLibHandle disk, const DiskModel& model) {
    // The result stays null for a disk that has no digest to tell of, and then there is nothing to
    // compare. That is why the null check below is separate from the check of the error.
    DiskLibDigestInfo* info = nullptr;
    EXPECT_DISK_OK(DiskLib_DigestGetInfo(disk, nullptr, &info));
    if (info == nullptr) {
        return 0;
    }
    // What is needed later is copied out first, since info is freed before the hashes are read.
    const uint32_t size = info->entrySize;
    const uint64_t blockSize = info->blockSize;
    const uint64_t count = info->numBlocks;
    const uint64_t expected = info->validHashes;
    DiskLib_DigestFreeInfo(info);
    std::vector<uint64_t> sectors;
    // The offsets are asked for from the last block down to the first, yet entry i of the answer
    // is compared with block i below. The test thus demands answers in ascending order of offset,
    // whatever the order of the request.
    for (uint64_t i = count; i > 0; i--) {
        sectors.push_back((i - 1) * blockSize / DISKLIB_SECTOR_SIZE);
    }
    const OwnedBitVector valid(BitVector_SafeAlloc(count));
    std::vector<uint8_t> hashes(count * size);
    EXPECT_DISK_OK(
        DiskLib_DigestGetHashByOffset(disk, count, sectors.data(), valid.get(), hashes.data()));
    for (uint64_t i = 0; i < count; i++) {
        // The model is read just for blocks whose bit is set. Hence a model may be shorter than
        // its disk, as after growing, as long as no block beyond the model's end claims a valid
        // hash.
        if (BitVector_GetBit(valid.get(), i)) {
            // The last block can end beyond the disk, and its hash covers zeros there. With 6149
            // sectors, block 768 takes 2560 bytes from the model and keeps 1536 zeros.
            std::string data(blockSize, '\0');
            const uint64_t start = i * blockSize;
            memcpy(data.data(), &model.data[start],
                   std::min<uint64_t>(blockSize, model.data.size() - start));
            EXPECT_EQ(memcmp(&hashes[i * size], Hash(data, size).data(), size), 0) << "block " << i;
        }
    }
    // The digest's own count must agree with the bits it hands out. Callers compare the returned
    // number with what they expect, while wrong hashes are reported here already, so a call whose
    // result is dropped still checks something.
    EXPECT_EQ(BitVector_NumBitsSet(valid.get()), expected);
    return expected;
}

// Each test makes disks in the fixture's folder and keeps a DiskModel next to each that matters,
// with the bytes the disk should have. Writes go to both, and Count then opens the disk anew and
// holds each valid hash against the model. DigestOptions objects are scoped: as long as one lives,
// digests can be made and opened.
class DigestTest : public GarnDiskTest {
protected:
    void SetUp() override {}  // most disks are plain files

    // Returns the path, so the checks are EXPECT ones: the ASSERT macros return without a value
    // and work in void functions only.
    std::string Make(const std::string& name, uint64_t sectors = capacity) {
        const std::string path = folder / name;
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, sectors);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return path;
    }
    // Opens, writes and closes, so that whatever happens to the digest on closing has happened
    // when this returns. The model takes the same random writes as the disk.
    void Write(const std::string& path, DiskModel* model, int count = 20) {
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model->WriteRandomly(disk, count);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
    // Opening anew makes this see what is stored and not what an earlier handle remembered. The
    // flags are added to the usual ones, so OPEN_RDONLY looks without being able to change the
    // digest.
    uint64_t Count(const std::string& path, const DiskModel& model, DiskLibOpenFlags flags = 0) {
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_PARENT | flags);
        EXPECT_NE(disk, nullptr);
        const uint64_t count = CountHashes(disk, model);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return count;
    }
    // Rounds up, since a short last block has a hash as well. The 3148288 bytes of the usual disk
    // give 769 blocks of 4096 bytes, and 49 of 65536.
    static uint64_t Blocks(const DiskModel& model, uint64_t size = block) {
        return (model.data.size() + size - 1) / size;
    }
    // A set, because directory iteration has no fixed order and the tests compare the whole
    // listing.
    std::set<std::string> Files() const {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder.path())) {
            names.insert(entry.path().filename());
        }
        return names;
    }
};

TEST_F(DigestTest, HashesAreThoseOfTheData) {
    // The three numbers go to DigestOptions, and pages also sets the size of the expected blocks.
    // One page gives 769 of them, four give 193 and sixteen give 49.
    const struct {
        uint64_t algorithm, collision, pages;
    } kernels[] = {{1, 0, 1}, {2, 0, 1}, {1, 1, 1}, {2, 1, 4}, {2, 0, 16}};
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 1);
    Write(path, &model);
    for (const auto& kernel : kernels) {
        SCOPED_TRACE(testing::Message() << kernel.algorithm << kernel.collision << kernel.pages);
        // Declared in the loop, so each round has its own options and those of the round before
        // are gone.
        const DigestOptions options(kernel.algorithm, kernel.collision, kernel.pages);
        // From the second round on the disk already has a digest. Enabling must make one with the
        // new options all the same, or the count below would still be that of the old block size.
        ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
        for (const DiskLibOpenFlags flags : {DiskLibOpenFlags{0}, OPEN_RDONLY}) {
            EXPECT_EQ(Count(path, model, flags), Blocks(model, kernel.pages * block));
        }
        // Starts at 1, so that the check has to store the 0 that is expected.
        uint32_t count = 1;
        DigestDiskError* errors = nullptr;
        EXPECT_DISK_OK(
            DiskLib_DigestCheck(path.c_str(), nullptr, false, nullptr, nullptr, &count, &errors));
        EXPECT_EQ(count, 0);
    }
}

TEST_F(DigestTest, HashesOfOtherDataAreNeverValid) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 2);
    Write(path, &model);
    ASSERT_DISK_OK(
        DiskLib_DigestEnableWithParam(path.c_str(), nullptr, nullptr, nullptr, &smallChunks));
    // The second round writes through a handle that keeps the content ID. It starts from the sound
    // digest that the recompute at the end of the first round has left.
    for (const DiskLibOpenFlags flags : {DiskLibOpenFlags{0}, OPEN_KEEP_CID}) {
        SCOPED_TRACE(flags);
        DiskLibHandle disk = Open(path, OPEN_LOCK | flags);
        // With OPEN_KEEP_CID no hash counts as valid even before the first write, while the plain
        // handle still sees all 769.
        EXPECT_EQ(CountHashes(disk, model), flags == 0 ? Blocks(model) : 0);
        model.WriteRandomly(disk, 1);
        // One write through this handle takes the validity of all hashes, not just of the chunk
        // that was hit.
        EXPECT_EQ(CountHashes(disk, model), 0);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // Read only comes first, to see what closing has left before an open that may write could
        // change it. The second open must not bring the hashes back either.
        EXPECT_EQ(Count(path, model, OPEN_RDONLY), 0);
        EXPECT_EQ(Count(path, model), 0);
        // Asked before and after the recompute, so the answer has to change with the state of the
        // digest and can't be a constant.
        bool isNeeded = false;
        EXPECT_DISK_OK(DiskLib_DigestNeedRecompute(path.c_str(), nullptr, &isNeeded));
        EXPECT_TRUE(isNeeded);
        ASSERT_DISK_OK(DiskLib_DigestRecompute(path.c_str(), nullptr, nullptr, nullptr, false));
        EXPECT_DISK_OK(DiskLib_DigestNeedRecompute(path.c_str(), nullptr, &isNeeded));
        EXPECT_FALSE(isNeeded);
        EXPECT_EQ(Count(path, model), Blocks(model));
    }
}

// What the kernel has written while it had the disk.
TEST_F(DigestTest, TheJournalEndsTheValidityOfItsChunks) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 3);
    Write(path, &model);
    ASSERT_DISK_OK(
        DiskLib_DigestEnableWithParam(path.c_str(), nullptr, nullptr, nullptr, &smallChunks));
    // The digest is itself a disk, so the test opens it by its own name and writes the journal
    // directly, without the disk it belongs to.
    DiskLibHandle digest = Open(folder / "disk-digest.qld", OPEN_LOCK | OPEN_KEEP_CID);
    std::vector<uint8_t> journal(DISKLIB_SECTOR_SIZE);
    // Bit n stands for chunk n. Bit 1 is the second mebibyte, bit 3 the last chunk with its single
    // short block, and bit 6 has no chunk, as the disk has just chunks 0 to 3; it must do no harm.
    journal[0] = 1 << 1 | 1 << 3 | 1 << 6;  // one of them beyond the disk
    ASSERT_DISK_OK(
        DiskLib_Write(digest, DIGEST_HEADER_SECTORS, 1, journal.data(), nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(digest));
    // Chunks 0 and 2 remain, with 256 blocks each: 769 - 256 - 1 = 512.
    const uint64_t rest = 2 * mebibyte / block;
    // Three opens have to agree: one that can't write, one that may store what the journal says,
    // and one that finds what the second has left.
    EXPECT_EQ(Count(path, model, OPEN_RDONLY), rest);
    EXPECT_EQ(Count(path, model), rest);
    EXPECT_EQ(Count(path, model), rest);
    ASSERT_DISK_OK(DiskLib_DigestRecompute(path.c_str(), nullptr, nullptr, nullptr, false));
    EXPECT_EQ(Count(path, model), Blocks(model));
}

TEST_F(DigestTest, ChecksFindDamage) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 4);
    Write(path, &model);
    ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    // The data is changed in the extent file, around the library, so that nothing tells the digest
    // about it. Its hashes stay valid by its own account and just a check that reads the data can
    // find the difference.
    const std::string data = folder / "disk-flat.qld";
    std::string bytes = ReadFile(data);
    // Flipping a bit surely changes the byte, whatever random data is there, which storing a fixed
    // value would not.
    bytes[70 * block + 5] ^= 1;
    // The last byte lies in the short block 768, so the check has to treat the end of the disk
    // just as it was treated when it was hashed.
    bytes.back() ^= 1;
    WriteFile(data, bytes);
    uint32_t count = 0;
    DigestDiskError* errors = nullptr;
    ASSERT_DISK_OK(
        DiskLib_DigestCheck(path.c_str(), nullptr, false, nullptr, nullptr, &count, &errors));
    ASSERT_EQ(count, 2);
    // Errors are expected in order of offset and name the first sector of the block, not the
    // damaged one: 70 * 4096 / 512 = 560.
    EXPECT_EQ(errors[0].sector, 70 * block / DISKLIB_SECTOR_SIZE);
    // Hashes are given as text with two digits for each byte and one character between bytes: 20 *
    // 2 + 19 = 59.
    EXPECT_EQ(strlen(errors[0].stored), 3 * SHA_DIGEST_LENGTH - 1);
    EXPECT_STRNE(errors[0].stored, errors[0].computed);
    // Integer division rounds down to the start of the block: 6149 / 8 * 8 = 6144.
    EXPECT_EQ(errors[1].sector, capacity / 8 * 8);
    // The count goes along with the array, so it must still be the one that the check has stored.
    DiskLib_DigestFreeDiskError(count, errors);
}

// The hash area moves when the bitmap before it gets too large, here at 1.9 GB.
TEST_F(DigestTest, HashesStayWhenTheDiskGrows) {
    const DigestOptions options;
    // The first size is that of the new disk, so the first round grows it by nothing. 3899392 and
    // 3901440 sectors are 1904 and 1905 MiB: at one bit for each 4096-byte block these need 60928
    // bytes, exactly 119 sectors, and 60960 bytes, which begin a 120th.
    const uint64_t sizes[] = {40000, 50001, 3899392, 3901440, 5000000};
    const std::string path = Make("disk.qld", sizes[0]);
    DiskModel model(sizes[0], 5);
    Write(path, &model);
    ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    // Taken once, since growing adds blocks without hashing them. 40000 sectors are 5000 whole
    // blocks, so growing doesn't change the content of the last hashed one, and the count must
    // stay 5000.
    const uint64_t hashed = Blocks(model);
    EXPECT_EQ(Count(path, model), hashed);
    for (const uint64_t size : sizes) {
        SCOPED_TRACE(size);
        ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, size, false, nullptr, nullptr));
        EXPECT_EQ(Count(path, model), hashed);
    }
    // One sector more than a digest can serve is refused with an error of the digest's own kind,
    // even though the disk alone might grow further.
    EXPECT_EQ(DiskLib_Grow(path.c_str(), nullptr, DIGEST_MAX_CAPACITY + 1, false, nullptr, nullptr),
              DiskLib_MakeError(DISKLIB_DIGEST, DIGESTLIB_TOOLARGE));
}

// At any moment, whatever storage has kept of what wasn't synced.
TEST_F(DigestTest, PowerFailuresLeaveNoWrongHash) {
    const DigestOptions options;
    // The seed is fixed, so a failure comes back with the same operations and the same moments on
    // the next run.
    std::mt19937_64 random(6);
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 6);
    Write(path, &model);
    ASSERT_DISK_OK(
        DiskLib_DigestEnableWithParam(path.c_str(), nullptr, nullptr, nullptr, &smallChunks));
    const auto recompute = [&] {
        return DiskLib_DigestRecompute(path.c_str(), nullptr, nullptr, nullptr, false);
    };
    // The first round writes and recomputes. The second also grows the disk to 9149 sectors, so
    // that power can fail in the midst of growing.
    for (const uint64_t later : {capacity, capacity + 3000}) {
        SCOPED_TRACE(later);
        // Recording begins after the digest was made, and ends with the round. Everything up to
        // the reading of the count belongs to the history that is cut below.
        StorageLog log(folder.path());
        Write(path, &model, 3);
        ASSERT_DISK_OK(recompute());
        if (later > capacity) {
            ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, later, false, nullptr, nullptr));
        }
        const size_t count = log.Count();
        for (int i = 0; i < 40; i++) {
            const TempDir after;
            // The remainder can be anything from 0 to count inclusive, so both the state before
            // the first logged operation and that after the last can come up.
            log.Restore(random() % (count + 1), random, after.path());
            DiskLibHandle disk = nullptr;
            ASSERT_DISK_OK(DiskLib_Open((after / "disk.qld").c_str(), OPEN_LOCK, nullptr, &disk));
            // What counts as right is the data that has survived, not what the test meant to
            // write. The model therefore takes its bytes from the restored extent, and a valid
            // hash has to match those.
            const std::string stored = ReadFile(after / "disk-flat.qld");
            DiskModel grown = model;
            grown.data.assign(stored.begin(), stored.end());
            DiskLibInfo* info = nullptr;
            ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
            // The extent and the capacity may be from different moments of growing. The model is
            // cut or filled with zeros to the capacity that the opened disk reports.
            grown.data.resize(info->capacity * DISKLIB_SECTOR_SIZE);
            DiskLib_FreeInfo(info);
            // The number doesn't matter, as any of the hashes may have been lost. What matters is
            // that those called valid match, which CountHashes checks itself.
            CountHashes(disk, grown);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            const std::string copy = after / "disk.qld";
            // Whatever was lost, one recompute has to bring the digest back to a hash for every
            // block.
            ASSERT_DISK_OK(DiskLib_DigestRecompute(copy.c_str(), nullptr, nullptr, nullptr, false));
            EXPECT_EQ(Count(copy, grown), Blocks(grown));
        }
        model.data.resize(later * DISKLIB_SECTOR_SIZE);
    }
}

TEST_F(DigestTest, CancelledPassesAreMadeGood) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 7);
    Write(path, &model);
    struct Progress {
        uint64_t calls;
        uint64_t last;
        uint64_t stop;
    };
    // Captures nothing, so that it converts to a plain function pointer; its state comes in
    // through data. It demands strictly rising progress that never passes the total.
    const auto report = [](void* data, uint64_t done, uint64_t total) {
        auto* progress = static_cast<Progress*>(data);
        EXPECT_GT(done, progress->last);
        EXPECT_LE(done, total);
        progress->last = done;
        // Returns false, which cancels, on the call whose number is stop. With stop at 0 that
        // never comes, as calls is at least 1 when compared.
        return ++progress->calls != progress->stop;
    };
    ASSERT_DISK_OK(
        DiskLib_DigestEnableWithParam(path.c_str(), nullptr, nullptr, nullptr, &smallChunks));
    // The disk has four chunks, and each value from 1 to 4 must cancel. Even a pass that is
    // stopped on the report of its last chunk counts as cancelled.
    for (uint64_t stop = 1; stop < 5; stop++) {
        SCOPED_TRACE(stop);
        // Makes the hashes invalid again, so that each pass has work to do and its reports come.
        Write(path, &model, 3);
        Progress progress = {0, 0, stop};
        EXPECT_EQ(DiskLib_DigestRecompute(path.c_str(), nullptr, report, &progress, false),
                  DiskLib_MakeError(DISKLIB_DIGEST, DIGESTLIB_CANCELLED));
        // Hashes that a pass has already stored aren't valid before the whole pass is done.
        EXPECT_EQ(Count(path, model), 0);
        // Zeroes all three fields, with which the callback never stops the pass.
        progress = {};
        ASSERT_DISK_OK(DiskLib_DigestRecompute(path.c_str(), nullptr, report, &progress, false));
        // Progress is counted in chunks here. As it starts above 0 and rises with each call, the
        // final value also shows that the last chunk was reported.
        EXPECT_EQ(progress.last, 4);
        EXPECT_EQ(Count(path, model), Blocks(model));
    }
}

// A header may say anything.
TEST_F(DigestTest, DamagedHeadersGiveNoWrongHash) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    const std::string digest = folder / "disk-digest-flat.qld";
    DiskModel model(capacity, 8);
    Write(path, &model);
    ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    const std::string sound = ReadFile(digest);
    constexpr size_t known = 108;  // bytes that mean something
    for (size_t at = 0; at < known; at++) {
        // Zero, one, the top bit alone and all bits: values that turn sizes, counts and offsets
        // into nothing, something tiny or something huge.
        for (const int value : {0, 1, 0x80, 0xFF}) {
            // Without the cast a signed char of 0xFF would be compared as -1 and never equal 255,
            // and a round would run with a header that isn't damaged.
            if (static_cast<uint8_t>(sound[at]) == value) {
                continue;
            }
            SCOPED_TRACE(testing::Message() << "byte " << at << " = " << value);
            std::string damaged = sound;
            damaged[at] = static_cast<char>(value);
            // Written anew from the sound copy each time, because an open that can write may have
            // changed the digest in the round before.
            WriteFile(digest, damaged);
            // Even offsets are tried read only and odd ones writable. The disk must open in both
            // cases, however little its digest is worth.
            DiskLibHandle disk = Open(path, OPEN_LOCK | (at % 2 == 0 ? OPEN_RDONLY : 0));
            ASSERT_NE(disk, nullptr);
            DiskLibDigestInfo* info = nullptr;
            // Three outcomes are fine: an error, no digest, or a digest whose valid hashes are all
            // right. Just the last needs a closer look.
            if (DiskLibOk(DiskLib_DigestGetInfo(disk, nullptr, &info)) && info != nullptr) {
                CountHashes(disk, model);
            }
            DiskLib_DigestFreeInfo(info);
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
    }
}

TEST_F(DigestTest, DigestsFollowTheirDisk) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 9);
    Write(path, &model);
    ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    const std::string renamed = folder / "other.qld";
    // One call on the disk has to move all four files, the digest's descriptor and extent
    // included, and to leave the link between them working.
    ASSERT_DISK_OK(DiskLib_Rename(path.c_str(), renamed.c_str(), nullptr));
    EXPECT_EQ(Count(renamed, model), Blocks(model));
    EXPECT_EQ(Files(), (std::set<std::string>{"other.qld", "other-flat.qld", "other-digest.qld",
                                              "other-digest-flat.qld"}));

    // A foreign file in the way, and everything has its old name.
    Make("disk-digest.qld");
    // The digest's new name is taken, so the rename fails as a whole. That the count under the
    // current name is still complete shows that nothing was left half moved.
    EXPECT_FALSE(DiskLibOk(DiskLib_Rename(renamed.c_str(), path.c_str(), nullptr)));
    EXPECT_EQ(Count(renamed, model), Blocks(model));
    ASSERT_DISK_OK(DiskLib_Unlink((folder / "disk-digest.qld").c_str(), nullptr));

    DiskLibHandle disk = Open(renamed, OPEN_LOCK | OPEN_PARENT);
    uint64_t withDigest = 0;
    // Just has to succeed for a disk with a digest; the amount isn't compared.
    EXPECT_DISK_OK(DiskLib_SpaceNeededForClone(disk, nullptr, &withDigest));
    // A flat copy gets a digest and a sparse one doesn't, although both come from the same handle.
    // The copy is unlinked after each round, so its name is free for the next.
    for (const DiskLibCreateType type :
         {DISKLIB_CREATE_MONOLITHIC_FLAT, DISKLIB_CREATE_MONOLITHIC_SPARSE}) {
        SCOPED_TRACE(type);
        const std::string copy = folder / "copy.qld";
        DiskLibCreateParam param = Param(type, copy, capacity);
        ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
        const bool hasDigest = type == DISKLIB_CREATE_MONOLITHIC_FLAT;
        DiskLibHandle clone = Open(copy);
        EXPECT_EQ(DiskLib_HasDigestDisk(clone), hasDigest);
        if (hasDigest) {
            // The copy's hashes are complete at once, with no recompute in between.
            EXPECT_EQ(CountHashes(clone, model), Blocks(model));
        }
        ASSERT_DISK_OK(DiskLib_Close(clone));
        ASSERT_DISK_OK(DiskLib_Unlink(copy.c_str(), nullptr));
    }
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Disabling deletes the digest's files and leaves the disk's two. The digest is then made once
    // more, so that the unlink below has one to take along.
    ASSERT_DISK_OK(DiskLib_DigestDisable(renamed.c_str(), nullptr, false));
    EXPECT_EQ(Files(), (std::set<std::string>{"other.qld", "other-flat.qld"}));
    ASSERT_DISK_OK(DiskLib_DigestEnable(renamed.c_str(), nullptr, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Unlink(renamed.c_str(), nullptr));
    EXPECT_TRUE(Files().empty());
}

// Whatever names and keys say, only digests are deleted.
TEST_F(DigestTest, DisksOfOthersStay) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    // An ordinary disk under exactly the name that the digest of disk.qld would get.
    const std::string other = Make("disk-digest.qld");
    DiskModel model(capacity, 10);
    Write(other, &model);
    // Compares the content too, since a disk that was overwritten in place would still exist and
    // open.
    const auto expectOther = [&] {
        DiskLibHandle disk = Open(other);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    };
    const char* disk = path.c_str();
    EXPECT_EQ(DiskLib_DigestEnable(disk, nullptr, nullptr, nullptr), DISKLIB_FILEEXISTS);
    EXPECT_EQ(DiskLib_DigestRecover(disk, nullptr, nullptr, nullptr), DISKLIB_FILEEXISTS);
    // Each set of flags is tried with the default name and with the name spelled out; both lead to
    // the same foreign disk, and not even DIGEST_ATTACH_REPLACE may touch it.
    for (const uint32_t flags : {DIGEST_ATTACH_CREATE, DIGEST_ATTACH_CREATE | DIGEST_ATTACH_REPLACE,
                                 DIGEST_ATTACH_REPLACE, DIGEST_ATTACH_IF_NONE}) {
        // The cast gives both elements of the list the same type; a bare nullptr beside a const
        // char* would leave the type of the list undecided and not compile.
        for (const char* given : {static_cast<const char*>(nullptr), other.c_str()}) {
            EXPECT_FALSE(
                DiskLibOk(DiskLib_DigestDiskAttach(disk, given, nullptr, flags, nullptr, nullptr)))
                << flags;
        }
    }
    expectOther();
    DiskLibHandle handle = Open(path, OPEN_NOIO);
    // Now the disk's own database claims the foreign disk as its digest. Enabling has to look at
    // the file itself and refuse it all the same.
    ASSERT_DISK_OK(DiskLib_DBSet(handle, "digestFilename", "disk-digest.qld"));
    ASSERT_DISK_OK(DiskLib_Close(handle));
    EXPECT_EQ(DiskLib_DigestEnable(disk, nullptr, nullptr, nullptr), DISKLIB_FILEEXISTS);
    handle = Open(path, OPEN_NOIO);
    // Set again, so that the unlink surely meets the false claim, whatever the failed call has
    // done to the key. Deleting a disk takes its digest along, and here that must not take the
    // other disk.
    ASSERT_DISK_OK(DiskLib_DBSet(handle, "digestFilename", "disk-digest.qld"));
    ASSERT_DISK_OK(DiskLib_Close(handle));
    ASSERT_DISK_OK(DiskLib_Unlink(disk, nullptr));
    expectOther();
}

TEST_F(DigestTest, WhatAnInterruptedCallLeftGoes) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    const std::string zeros(2 * mebibyte, '\0');
    // The magic number as it lies in memory, so the leftover begins just like a header whose rest
    // is of no use.
    const std::string header(reinterpret_cast<const char*>(&DIGEST_MAGIC), sizeof DIGEST_MAGIC);
    // An empty descriptor, as a creation that broke off can leave. It is written once: disabling
    // deletes it at the end of the first round, so the later extents lie there alone.
    WriteFile(folder / "disk-digest.qld", "");
    // An extent of zeros or one that starts with the magic is taken for a leftover and replaced.
    // Four bytes of anything else after the zeros make it somebody's data, and the call fails.
    for (const auto& [data, error] :
         {std::pair(zeros, DISKLIB_SUCCESS), std::pair(header + "...", DISKLIB_SUCCESS),
          std::pair(zeros + "data", DISKLIB_FILEEXISTS)}) {
        WriteFile(folder / "disk-digest-flat.qld", data);
        EXPECT_EQ(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr), error);
        if (DiskLibOk(error)) {
            ASSERT_DISK_OK(DiskLib_DigestDisable(path.c_str(), nullptr, false));
        } else {
            // A refusal isn't enough, as the file could have been emptied before the error came.
            EXPECT_EQ(ReadFile(folder / "disk-digest-flat.qld"), data);
        }
    }
}

// Nor does a new disk whose name is taken cost the old one its digest.
TEST_F(DigestTest, DigestsOfOtherDisksStay) {
    const DigestOptions options;
    const std::string paths[] = {Make("disk.qld"), Make("other.qld")};
    // No write goes to it or to the disks, so model and disks both read as zeros.
    const DiskModel model(capacity, 0);
    for (const std::string& path : paths) {
        ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    }
    DiskLibHandle disk = Open(paths[0]);
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, paths[1], capacity);
    // Both calls fail because the name is taken. Cleaning up after such a failure must not remove
    // the digest that belongs to the disk already there, which the last line of the test checks.
    EXPECT_FALSE(DiskLibOk(DiskLib_Clone(disk, &param, nullptr, nullptr)));
    DiskLibCreateParam child = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, paths[1].c_str(), &child));
    EXPECT_FALSE(DiskLibOk(DiskLib_CreateChild(disk, &child, nullptr, nullptr)));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(Count(paths[1], model), Blocks(model));
}

TEST_F(DigestTest, ExistingDigestsAreAttached) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    DiskModel model(capacity, 11);
    Write(path, &model);
    const char* disk = path.c_str();
    ASSERT_DISK_OK(DiskLib_DigestEnable(disk, nullptr, nullptr, nullptr));
    const std::string usual = folder / "disk-digest.qld";
    const std::string other = folder / "kept.qld";
    // Removes just the key in the disk's database. The digest's files stay where they are, as
    // something that can be attached again.
    const auto detach = [&] {
        DiskLibHandle handle = Open(path, OPEN_NOIO);
        EXPECT_DISK_OK(DiskLib_DBRemove(handle, "digestFilename"));
        EXPECT_DISK_OK(DiskLib_Close(handle));
    };
    const auto attach = [&](const std::string& digest, uint32_t flags) {
        return DiskLib_DigestDiskAttach(disk, digest.c_str(), nullptr, flags, nullptr, nullptr);
    };
    // The disk already has this digest, so DIGEST_ATTACH_IF_NONE refuses.
    EXPECT_EQ(attach(usual, DIGEST_ATTACH_IF_NONE), DISKLIB_INVAL);
    // The same file under another spelling. Replacing the old digest must not delete it here, as
    // it is also the new one; a comparison of the bare names would miss that.
    EXPECT_DISK_OK(attach(folder / "./disk-digest.qld", DIGEST_ATTACH_REPLACE));
    EXPECT_EQ(Count(path, model), Blocks(model));
    detach();
    ASSERT_DISK_OK(DiskLib_Rename(usual.c_str(), other.c_str(), nullptr));
    // Attaching also moves the digest to its usual name beside the disk, which is why the next
    // rename finds it at usual again.
    ASSERT_DISK_OK(attach(other, DIGEST_ATTACH_IF_NONE));
    EXPECT_EQ(Count(path, model), Blocks(model));
    detach();
    ASSERT_DISK_OK(DiskLib_Rename(usual.c_str(), other.c_str(), nullptr));
    // Makes a second digest at the usual name, so that the next call has one to replace while the
    // kept one moves into its place.
    ASSERT_DISK_OK(DiskLib_DigestEnable(disk, nullptr, nullptr, nullptr));
    ASSERT_DISK_OK(attach(other, DIGEST_ATTACH_REPLACE));
    EXPECT_FALSE(fs::exists(other));
    EXPECT_EQ(Count(path, model), Blocks(model));
    // With no name and DIGEST_ATTACH_CREATE the disk gets a fresh digest that has no hashes yet.
    // The count is 0 until a recompute fills it.
    ASSERT_DISK_OK(
        DiskLib_DigestDiskAttach(disk, nullptr, nullptr, DIGEST_ATTACH_CREATE, nullptr, nullptr));
    EXPECT_EQ(Count(path, model), 0);
    ASSERT_DISK_OK(DiskLib_DigestRecompute(disk, nullptr, nullptr, nullptr, false));
    EXPECT_EQ(Count(path, model), Blocks(model));
}

TEST_F(DigestTest, WhatCannotHaveADigestIsRefused) {
    const DigestOptions options;
    const std::string sparse = folder / "sparse.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, sparse, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    EXPECT_EQ(DiskLib_DigestEnable(sparse.c_str(), nullptr, nullptr, nullptr), DISKLIB_INVAL);
    const std::string secret = folder / "secret.qld";
    param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, secret, capacity);
    Encrypt(&param);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    // The key ring is given, so the refusal is about the encrypted disk and not about a missing
    // key.
    EXPECT_EQ(DiskLib_DigestEnable(secret.c_str(), ring, nullptr, nullptr), DISKLIB_NOTSUPPORTED);
    const std::string path = Make("disk.qld");
    ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    const DigestConfigOptions wrong[] = {
        {3 * mebibyte, block, DIGEST_SHA1, 0, 0, 0},
        {mebibyte, 3 * block, DIGEST_SHA1, 0, 0, 0},
        {mebibyte, block, 3, 0, 0, 0},
        {mebibyte, 64 * block, DIGEST_SHA256, 0, 0, 0},  // a chunk's hashes don't fill a sector
        {0, 0, DIGEST_SHA1, 0, 0, 0},
    };
    for (const DigestConfigOptions& one : wrong) {
        EXPECT_EQ(DiskLib_DigestEnableWithParam(path.c_str(), nullptr, nullptr, nullptr, &one),
                  DISKLIB_INVAL);
    }
    // The digest made before the refused calls is still complete: (6149 + 7) / 8 = 769.
    EXPECT_EQ(Count(path, DiskModel(capacity, 0)), (capacity + 7) / 8);
}

// On hosts that know no digests the disk works, but nothing leaves its digest behind.
TEST_F(DigestTest, WithoutTheKernelsOptionsNoDigestOpens) {
    const std::string path = Make("disk.qld");
    const char* disk = path.c_str();
    EXPECT_FALSE(DiskLibOk(DiskLib_DigestEnable(disk, nullptr, nullptr, nullptr)));
    // The failed call has left no file of its own, just the disk's descriptor and extent.
    EXPECT_EQ(Files().size(), 2);
    DiskModel model(capacity, 12);
    {
        // Lives just to the end of this block. From there on the disk has a digest that can't be
        // opened.
        const DigestOptions options;
        ASSERT_DISK_OK(DiskLib_DigestEnable(disk, nullptr, nullptr, nullptr));
    }
    // The disk itself still opens and takes writes. They pass the digest by, which is why its
    // hashes must not count at the end.
    Write(path, &model);
    const std::string other = folder / "other.qld";
    // Growing, renaming and making a child would each have to carry the digest along, and are
    // refused as that can't be done.
    EXPECT_EQ(DiskLib_Grow(disk, nullptr, 2 * capacity, false, nullptr, nullptr), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_Rename(disk, other.c_str(), nullptr), DISKLIB_INVAL);
    DiskLibHandle handle = Open(path);
    DiskLibCreateParam child = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(handle, other.c_str(), &child));
    EXPECT_EQ(DiskLib_CreateChild(handle, &child, nullptr, nullptr), DISKLIB_INVAL);
    // With this flag the caller gives up the digest of the child, and the same parameters that
    // were just refused work.
    child.flags |= CREATE_NO_DIGEST;
    EXPECT_DISK_OK(DiskLib_CreateChild(handle, &child, nullptr, nullptr));
    model.ExpectEqual(handle);
    ASSERT_DISK_OK(DiskLib_Close(handle));
    const DigestOptions options;
    // The digest opens again, but the data was written without it, so none of its old hashes may
    // be called valid.
    EXPECT_EQ(Count(path, model), 0);
}

TEST_F(DigestTest, TheWrapperZeroesWhatIsNotValid) {
    const DigestOptions options;
    const std::string path = Make("disk.qld");
    ASSERT_DISK_OK(DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr));
    DiskLibHandle disk = Open(path);
    // In descending order, which is allowed. Both blocks are zeros and have the same hash, so the
    // comparison below doesn't depend on the order of the answer.
    uint64_t sectors[] = {64, 8};
    for (const bool valid : {true, false}) {
        uint32_t size = 0;
        uint8_t* hashes = nullptr;
        // The wrapper allocates the hashes and stores the size of one; the caller frees them. It
        // has no bit vector to say which are valid.
        ASSERT_DISK_OK(Quellix_DigestGetHashByOffset(disk, 2, sectors, &size, &hashes));
        EXPECT_EQ(size, SHA_DIGEST_LENGTH);
        // In the first round the hashes are those of a block of zeros. After the invalidation each
        // is 20 zero bytes instead, so stale ones can't be taken for good.
        const std::string expected =
            valid ? Hash(std::string(block, '\0'), size) : std::string(size, '\0');
        EXPECT_EQ(std::string(hashes, hashes + 2 * size), expected + expected);
        free(hashes);
        EXPECT_DISK_OK(DiskLib_InvalidateDigestHashes(disk));
    }
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

// --- Chains, whose digests are delta disks that only the hypervisor makes

class DigestChainTest : public DigestTest {
protected:
    // 2048 + 77 = 2125 sectors, or 266 blocks: 256 in the first chunk and 10 in the second, the
    // last of them short.
    static constexpr uint64_t chainCapacity = mebibyte / DISKLIB_SECTOR_SIZE + 77;  // two chunks

    void SetUp() override {
        // Calls the setup of GarnDiskTest directly, past the empty one in between. A skip in there
        // ends just that function, so it must be asked about before going on.
        GarnDiskTest::SetUp();
        if (IsSkipped()) {
            return;
        }
        // Made here and not as a plain member, because it has to come after the setup of the
        // fixture.
        options = std::make_unique<DigestOptions>();
        paths = {volume + "/base.qld"};
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, paths.back(), chainCapacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        Write(Top(), &model, 3);
    }
    const std::string& Top() const {
        return paths.back();
    }
    void Snapshot(bool whileOpen = false) {
        // Named after the number of links, so a name comes back once a link was popped. That needs
        // the old child's files and its digest to be gone by then.
        const std::string child = volume + "/child" + std::to_string(paths.size()) + ".qld";
        DiskLibHandle disk = Open(Top(), OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        if (whileOpen) {
            // Writes through the very handle that makes the child, so the parent becomes a parent
            // while its hashes are not valid.
            model.WriteRandomly(disk, 2);
        }
        DiskLibCreateParam param = {};
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
        ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // Can move the strings in paths, so pointers from Top().c_str() are not to be kept across
        // a call.
        paths.push_back(child);
    }
    uint64_t CountTop(DiskLibOpenFlags flags = 0) {
        return Count(Top(), model, flags);
    }
    void Recompute() {
        ASSERT_DISK_OK(DiskLib_DigestRecompute(Top().c_str(), nullptr, nullptr, nullptr, false));
        EXPECT_EQ(CountTop(), Blocks(model));
    }

    std::unique_ptr<DigestOptions> options;
    std::vector<std::string> paths;
    DiskModel model{chainCapacity, 20};
};

TEST_F(DigestChainTest, ChainsAreHashedLinkByLink) {
    for (int i = 0; i < 2; i++) {
        Snapshot();
        Write(Top(), &model, 2);
    }
    // Taken after the last snapshot, since growing the vector could leave the pointer dangling.
    const char* top = Top().c_str();
    // Called for the top alone, but every link gets a digest.
    ASSERT_DISK_OK(DiskLib_DigestEnableWithParam(top, nullptr, nullptr, nullptr, &smallChunks));
    EXPECT_EQ(CountTop(), Blocks(model));
    // Without the last argument set, the call succeeds and leaves the hashes as they are. Just the
    // next call, with true, removes the digests of all links.
    EXPECT_DISK_OK(DiskLib_DigestDisable(top, nullptr, false));  // does nothing to a chain
    EXPECT_EQ(CountTop(), Blocks(model));
    ASSERT_DISK_OK(DiskLib_DigestDisable(top, nullptr, true));
    for (const std::string& path : paths) {
        EXPECT_FALSE(fs::exists(Owned<char>(DiskLib_GenerateDigestFileName(path.c_str())).get()));
    }
    // Every link gets an empty digest again, so the count is 0 before the recompute.
    ASSERT_DISK_OK(
        DiskLib_DigestDiskAttach(top, nullptr, nullptr, DIGEST_ATTACH_CREATE, nullptr, nullptr));
    EXPECT_EQ(CountTop(), 0);
    Recompute();
}

TEST_F(DigestChainTest, HashesGoThroughSnapshotsAndCombines) {
    ASSERT_DISK_OK(
        DiskLib_DigestEnableWithParam(Top().c_str(), nullptr, nullptr, nullptr, &smallChunks));
    Snapshot();
    EXPECT_EQ(CountTop(), Blocks(model));  // those of the parent
    const std::vector<uint8_t> data(DISKLIB_SECTOR_SIZE, 'x');
    DiskLibHandle disk = Open(Top(), OPEN_LOCK | OPEN_PARENT);
    // Sector 2100 lies in the second chunk, as 2100 / 2048 = 1. Here the place has to be known, so
    // the model is changed by hand instead of with a random write.
    ASSERT_DISK_OK(DiskLib_Write(disk, 2100, 1, data.data(), nullptr, nullptr));
    memcpy(&model.data[2100 * data.size()], data.data(), data.size());
    EXPECT_EQ(CountHashes(disk, model), 0);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // As long as the handle was open nothing was valid. After closing, the 256 blocks of the first
    // chunk are valid again through the parent, and the 10 of the second are not.
    EXPECT_EQ(CountTop(), mebibyte / block);  // all but the chunk
    Recompute();
    // The parent was written to just before the child was made, so the child has no valid hashes
    // to go back to.
    Snapshot(true);
    EXPECT_EQ(CountTop(), 0);
    Recompute();
    Snapshot();
    EXPECT_EQ(CountTop(), Blocks(model));
    // Four links by now. Each round combines the upper two, deletes the top, whose data and hashes
    // the link below then has, and goes on with that one.
    while (paths.size() > 1) {
        SCOPED_TRACE(paths.size());
        disk = Open(Top(), OPEN_LOCK | OPEN_PARENT | OPEN_LOCKFORNS);
        ASSERT_DISK_OK(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        ASSERT_DISK_OK(DiskLib_Unlink(Top().c_str(), nullptr));
        paths.pop_back();
        EXPECT_EQ(CountTop(), Blocks(model));
    }
    ASSERT_DISK_OK(DiskLib_Unlink(Top().c_str(), nullptr));
    // The unlinks have taken the digests along; one that stayed would show up here.
    EXPECT_TRUE(fs::is_empty(volume));
}

// Digests that were lost, alone or below others.
TEST_F(DigestChainTest, LostDigestsAreMadeAnew) {
    Snapshot();
    Write(Top(), &model, 2);
    Snapshot();
    Write(Top(), &model, 2);
    const char* top = Top().c_str();
    // Digests are deleted from link number lost up to the top: all three for 0, just that of the
    // top for 2, none for 3. The last case checks that recovering a sound chain does no harm.
    for (size_t lost = 0; lost <= paths.size(); lost++) {
        SCOPED_TRACE(lost);
        ASSERT_DISK_OK(DiskLib_DigestEnableWithParam(top, nullptr, nullptr, nullptr, &smallChunks));
        EXPECT_EQ(CountTop(), Blocks(model));
        for (size_t i = lost; i < paths.size(); i++) {
            const Owned<char> digest(DiskLib_GenerateDigestFileName(paths[i].c_str()));
            ASSERT_DISK_OK(DiskLib_Unlink(digest.get(), nullptr));
        }
        ASSERT_DISK_OK(DiskLib_DigestRecover(top, nullptr, nullptr, nullptr));
        // How many hashes survive is left open, but none of them may be wrong.
        CountTop();
        // Recovering what was just recovered has to succeed as well.
        ASSERT_DISK_OK(DiskLib_DigestRecover(top, nullptr, nullptr, nullptr));
        Recompute();
        // Removes all digests, so that the next round starts from new ones.
        ASSERT_DISK_OK(DiskLib_DigestDisable(top, nullptr, true));
    }
}

// Nobody reads a hash that a digest below has lost.
TEST_F(DigestChainTest, RandomHistoriesLeaveNoWrongHash) {
    std::mt19937_64 random(21);
    ASSERT_DISK_OK(
        DiskLib_DigestEnableWithParam(Top().c_str(), nullptr, nullptr, nullptr, &smallChunks));
    // Ends on the first failure, since later steps would just report the consequences of the same
    // damage.
    for (int step = 0; step < 25 && !HasFailure(); step++) {
        // Actions 6 and 7 have no case of their own and write, so a quarter of the steps are
        // writes.
        const uint64_t action = random() % 8;
        SCOPED_TRACE(testing::Message() << "step " << step << ", action " << action);
        const size_t place = random() % paths.size();
        switch (action) {
            case 0:
                // At most five links, which keeps the steps short.
                if (paths.size() < 5) {
                    Snapshot(random() % 2 == 0);
                }
                break;
            case 1:
                if (paths.size() > 1) {
                    DiskLibHandle disk = Open(Top(), OPEN_LOCK | OPEN_PARENT | OPEN_LOCKFORNS);
                    ASSERT_DISK_OK(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr));
                    ASSERT_DISK_OK(DiskLib_Close(disk));
                    ASSERT_DISK_OK(DiskLib_Unlink(Top().c_str(), nullptr));
                    paths.pop_back();
                }
                break;
            case 2: {  // a pass over any link is stopped
                // Returns false on the first report. The result isn't checked, as a digest that is
                // up to date may leave nothing to stop.
                const auto stop = [](void*, uint64_t, uint64_t) { return false; };
                DiskLib_DigestRecompute(paths[place].c_str(), nullptr, stop, nullptr, false);
                DiskLibHandle disk = Open(paths[place], OPEN_LOCK | OPEN_PARENT);
                ASSERT_DISK_OK(DiskLib_Close(disk));
                break;
            }
            case 3:
                DiskLib_DigestRecompute(paths[place].c_str(), nullptr, nullptr, nullptr, false);
                break;
            case 4: {
                // Such a handle sees one link of the chain, and closing it must not leave a digest
                // claiming more than it knows.
                DiskLibHandle disk = Open(paths[place], OPEN_LOCK);  // without its parents
                ASSERT_DISK_OK(DiskLib_Close(disk));
                break;
            }
            case 5:
                ASSERT_DISK_OK(DiskLib_DigestRecover(Top().c_str(), nullptr, nullptr, nullptr));
                Recompute();
                break;
            default:
                Write(Top(), &model, 1);
                break;
        }
        DiskLibHandle disk = Open(Top(), OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        // Asked first, as an earlier step may have left the top without a digest. The number is
        // dropped, because the mixed history leaves open how many are valid.
        if (DiskLib_HasDigestDisk(disk)) {
            CountHashes(disk, model);
        }
        ASSERT_DISK_OK(DiskLib_Close(disk));
        if (!HasFailure()) {
            // Done after each step, so that the next one starts with a digest at every link again.
            ASSERT_DISK_OK(DiskLib_DigestRecover(Top().c_str(), nullptr, nullptr, nullptr));
        }
    }
}

// --- Snapshots that the storage takes

class DigestSnapshotTest : public DigestTest {
protected:
    void SetUp() override {
        GarnDiskTest::SetUp();
        if (IsSkipped()) {
            return;
        }
        store = std::make_unique<BrelStore>();
        options = std::make_unique<DigestOptions>();
        home = kernel->AddVolume("datastore", "brel");
    }
    void TearDown() override {
        // The store goes here, ahead of the other members. After a skipped setup it is null, and
        // the reset does nothing.
        store.reset();
    }
    std::string Path(const std::string& name) const {
        return home + "/" + name + ".qld";
    }
    DiskModel MakeHashed(const std::string& name) {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, Path(name), capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskModel model(capacity, 30);
        // Writes before the digest exists, so enabling has to hash data that is already there.
        Write(Path(name), &model, 3);
        Enable(name);
        return model;
    }
    void Enable(const std::string& name) {
        ASSERT_DISK_OK(DiskLib_DigestEnableWithParam(Path(name).c_str(), nullptr, nullptr, nullptr,
                                                     &smallChunks));
    }
    DiskLibError Snapshot(const std::string& parent, const std::string& name,
                          DiskLibCreateFlags flags = 0) {
        const std::string path = Path(name);
        DiskLibHandle disk = Open(Path(parent));
        DiskLibCreateParam param = {};
        EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
        // Replaces the flags that the library has put into the parameters instead of adding to
        // them.
        param.flags = CREATE_NATIVE_SNAPSHOT | flags;
        requests = 0;
        // Set after the disk was opened and removed before it is closed, so just the requests of
        // DiskLib_CreateChild are counted and can fail. Afterwards requests tells how many there
        // were.
        store->interfere = [this](const std::string&) {
            // Compares before counting, so numbers start at 0. With failing at -1 nothing is ever
            // hit.
            return requests++ == failing ? OBJLIB_NO_PERMISSION : OBJLIB_SUCCESS;
        };
        const DiskLibError error = DiskLib_CreateChild(disk, &param, nullptr, nullptr);
        store->interfere = nullptr;
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return error;
    }

    std::unique_ptr<BrelStore> store;
    std::unique_ptr<DigestOptions> options;
    std::string home;
    int failing = -1;  // which request to storage fails
    int requests = 0;
};

TEST_F(DigestSnapshotTest, HaveTheHashesOfTheirData) {
    const DiskModel base = MakeHashed("base");
    ASSERT_DISK_OK(Snapshot("base", "first"));
    DiskModel first = base;
    // The snapshot has a complete digest without a recompute, and the parent keeps its own.
    EXPECT_EQ(Count(Path("first"), first), Blocks(first));
    EXPECT_EQ(Count(Path("base"), base), Blocks(base));
    Write(Path("first"), &first, 3);
    // A write makes all its hashes invalid. The recompute then has to leave the base's digest
    // alone, as expectAll shows.
    EXPECT_EQ(Count(Path("first"), first), 0);
    ASSERT_DISK_OK(
        DiskLib_DigestRecompute(Path("first").c_str(), nullptr, nullptr, nullptr, false));
    ASSERT_DISK_OK(Snapshot("first", "second"));
    DiskModel second = first;
    const auto expectAll = [&] {
        EXPECT_EQ(Count(Path("base"), base), Blocks(base));
        EXPECT_EQ(Count(Path("first"), first), Blocks(first));
        EXPECT_EQ(Count(Path("second"), second), Blocks(second));
    };
    expectAll();

    // All digests of the chain go and come together.
    ASSERT_DISK_OK(DiskLib_DigestDisable(Path("second").c_str(), nullptr, true));
    // Three objects are the data of the three disks, and three more come back with their digests.
    EXPECT_EQ(store->Objects().size(), 3u);
    // The data changes while there are no digests, so old hashes that were found again would be
    // noticed.
    Write(Path("second"), &second, 2);
    Enable("second");
    EXPECT_EQ(store->Objects().size(), 6u);
    expectAll();

    // One without a digest doesn't name any, and neither does such a copy.
    ASSERT_DISK_OK(Snapshot("second", "third", CREATE_NO_DIGEST));
    ASSERT_DISK_OK(Snapshot("third", "fourth"));
    DiskLibHandle disk = Open(Path("second"));
    for (const DiskLibCreateFlags flags : {DiskLibCreateFlags{0}, CREATE_NO_DIGEST}) {
        const std::string copy = Path("copy");
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, copy, capacity);
        param.flags = flags;
        ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
        DiskLibHandle clone = Open(copy);
        bool hasDigest = false;
        EXPECT_DISK_OK(DiskLib_HasDigestAndOpened(clone, &hasDigest));
        EXPECT_EQ(hasDigest, flags == 0);
        ASSERT_DISK_OK(DiskLib_Close(clone));
        if (hasDigest) {
            EXPECT_EQ(Count(copy, second), Blocks(second));
        }
        ASSERT_DISK_OK(DiskLib_Unlink(copy.c_str(), nullptr));
    }
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Children go before their parents. The store is empty afterwards only if each digest went
    // with its disk.
    for (const char* name : {"fourth", "third", "second", "first", "base"}) {
        ASSERT_DISK_OK(DiskLib_Unlink(Path(name).c_str(), nullptr));
    }
    EXPECT_TRUE(store->Objects().empty());
}

// A machine's folder can be a file system of its own.
TEST_F(DigestSnapshotTest, EverythingGoesToAnotherFolder) {
    const std::string datastore = "brel:0123456789abcdef-0123456789abcdef";
    const std::string old = "00112233-4455-6677-8899-aabbccddeeff";
    const std::string other = "ff112233-4455-6677-8899-aabbccddeeff";
    home = kernel->AddVolume(datastore, "brel");
    kernel->AddVolume(datastore + "/" + old, "GARN");
    const std::string mount = kernel->AddVolume(datastore + "/" + other, "GARN");
    // A mount of its own makes this folder another file system, so a plain rename of the files
    // from one folder to the other fails and they have to be copied.
    ASSERT_EQ(::mount("none", mount.c_str(), "tmpfs", 0, nullptr), 0);
    const auto unmount = [](const std::string* path) { umount2(path->c_str(), MNT_DETACH); };
    // Owns the mount, not the string: the deleter unmounts, also when an assertion leaves the test
    // early. It is declared after mount and so runs while the path still exists.
    const std::unique_ptr<const std::string, decltype(unmount)> mounted(&mount, unmount);
    const DiskModel model = MakeHashed(old + "/disk");
    DiskLibHandle disk = Open(Path(old + "/disk"));
    ASSERT_DISK_OK(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL));
    ObjHandle sidecar = 0;
    ASSERT_DISK_OK(DiskLib_SidecarCreate(disk, "key", 5000, SIDECAR_CREATE, &sidecar));
    ASSERT_DISK_OK(DiskLib_SidecarClose(disk, "key", &sidecar));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    std::string from = Path(old + "/disk");
    // There and back, so each of the two file systems is once the source and once the target.
    for (const std::string& name : {other + "/moved", old + "/back"}) {
        ASSERT_DISK_OK(DiskLib_Rename(from.c_str(), Path(name).c_str(), nullptr));
        // Nothing may stay behind: not the digest, nor the change tracking, nor the sidecar.
        EXPECT_TRUE(fs::is_empty(fs::path(from).parent_path()));
        EXPECT_EQ(Count(Path(name), model), Blocks(model));
        disk = Open(Path(name));
        EXPECT_TRUE(DiskLib_BlockTrackIsActive(disk));
        ASSERT_DISK_OK(DiskLib_SidecarOpen(disk, "key", SIDECAR_OPEN, &sidecar));
        uint64_t size = 0;
        EXPECT_DISK_OK(DiskLib_SidecarGetSize(disk, "key", &size));
        EXPECT_EQ(size, 5000u);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        from = Path(name);
    }
}

TEST_F(DigestSnapshotTest, OtherHostsMayWriteToBothOrNeither) {
    MakeHashed("disk");
    DiskLibHandle disk = Open(Path("disk"));
    DiskLibHandle digest = DiskLib_GetDigestDiskHandle(disk);
    const auto change = [&] {
        return DiskLib_SetOpenFlags(disk, disk->openFlags ^ OPEN_MULTIWRITER, true);
    };
    // Just changes of flags are counted, as the name is compared first. The first finds 1 and
    // passes, the second finds 0 and fails, and later ones find less than 0 and pass, so what was
    // changed can be changed back.
    int left = 1;
    store->interfere = [&](const std::string& operation) {
        return operation == "SetOpenFlags" && left-- == 0 ? OBJLIB_NO_PERMISSION : OBJLIB_SUCCESS;
    };
    EXPECT_FALSE(DiskLibOk(change()));
    // The flags are joined with OR, so this fails if either of the two still has the flag; the
    // check after the next call joins them with AND and needs both.
    EXPECT_EQ((disk->openFlags | digest->openFlags) & OPEN_MULTIWRITER, 0u);
    EXPECT_DISK_OK(change());
    EXPECT_NE(disk->openFlags & digest->openFlags & OPEN_MULTIWRITER, 0u);
    store->interfere = nullptr;
    EXPECT_DISK_OK(change());
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

// Whatever fails, the running disk keeps its digest.
TEST_F(DigestSnapshotTest, FailedSnapshotsLeaveNoDigest) {
    // While a request was hit, requests is at least failing + 1 and the loop goes on. The first
    // round in which none was hit has requests equal to failing, and is the last.
    for (failing = 0; requests >= failing; failing++) {
        SCOPED_TRACE(failing);
        const std::string disk = "disk" + std::to_string(failing);
        const std::string child = disk + "-child";
        const DiskModel model = MakeHashed(disk);
        // Counted after the disk was made and hashed, so a failed snapshot must bring the store
        // back to exactly this.
        const size_t objects = store->Objects().size();
        const DiskLibError error = Snapshot(disk, child);
        EXPECT_EQ(Count(Path(disk), model), Blocks(model));
        // A snapshot may also succeed although a request failed. Then its digest has to be
        // complete.
        if (DiskLibOk(error)) {
            EXPECT_EQ(Count(Path(child), model), Blocks(model));
        } else {
            EXPECT_FALSE(fs::exists(Path(child + "-digest")));
            EXPECT_EQ(store->Objects().size(), objects);
        }
    }
    // Shows that failures were really injected: if the hook never saw a request, the loop would
    // end after one round.
    EXPECT_GT(failing, 5);

    // One that was interrupted has left its digest.
    const DiskModel model = MakeHashed("disk");
    DiskLibHandle disk = Open(Path("disk"));
    const std::string child = Path("child");
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
    param.flags = CREATE_NATIVE_SNAPSHOT;
    // Makes just the digest of the child and not the child, which is the state that a call broken
    // off in between leaves. The snapshot under the same name then has to get past it.
    ASSERT_DISK_OK(DiskLibDigestCreateChild(disk, &param));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    ASSERT_DISK_OK(Snapshot("disk", "child"));
    EXPECT_EQ(Count(Path("disk"), model), Blocks(model));
    EXPECT_EQ(Count(child, model), Blocks(model));
}

}  // namespace
