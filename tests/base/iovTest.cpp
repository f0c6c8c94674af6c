/*
 * Tests IOVector, a sector range whose data lies in several memory pieces, along with the
 * functions that split, copy and zero it. MakeVector builds vectors over buffers that the tests
 * own, and Describe prints one with offsets instead of addresses, so that whole vectors can be
 * compared as text. OwnedIOV frees the vector but not the data its entries point to.
 */
#include "base/iov.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "support/logCapture.h"

namespace {

struct FreeIOV {
    void operator()(IOVector* vector) const {
        IOV_Free(vector);
    }
};
using OwnedIOV = std::unique_ptr<IOVector, FreeIOV>;

// A vector from sector 100 on, over these buffers.
OwnedIOV MakeVector(const std::vector<struct iovec>& entries, uint64_t startSector = 100) {
    OwnedIOV vector(IOV_Allocate(entries.size()));
    vector->startSector = startSector;
    vector->read = false;
    vector->numBytes = 0;
    for (size_t i = 0; i < entries.size(); i++) {
        vector->entries[i] = entries[i];
        vector->numBytes += entries[i].iov_len;
    }
    vector->numSectors = vector->numBytes / 512;
    return vector;
}

// The vector as "start+sectors/bytes", then "offset+length" for each entry, from `base` on.
std::string Describe(const IOVector* vector, const char* base) {
    std::string text = std::to_string(vector->startSector) + "+" +
                       std::to_string(vector->numSectors) + "/" + std::to_string(vector->numBytes);
    for (uint32_t i = 0; i < vector->numEntries; i++) {
        const auto& entry = vector->entries[i];
        text += " " + std::to_string(static_cast<char*>(entry.iov_base) - base) + "+" +
                std::to_string(entry.iov_len);
    }
    return text;
}

TEST(IOV, SplitsAtAndInsideEntries) {
    // The front part is returned as a new vector and the original keeps the rest. Three sectors
    // are 1536 bytes, which is the first entry of 1024 and 512 of the second, so the rest starts
    // at sector 103 with offset 4608. A cut at either end leaves one side without entries.
    const struct {
        uint64_t sectors;
        const char* taken;
        const char* rest;
    } cases[] = {
        {0, "100+0/0", "100+5/2560 0+1024 4096+1024 8192+512"},
        {1, "100+1/512 0+512", "101+4/2048 512+512 4096+1024 8192+512"},
        {2, "100+2/1024 0+1024", "102+3/1536 4096+1024 8192+512"},
        {3, "100+3/1536 0+1024 4096+512", "103+2/1024 4608+512 8192+512"},
        {5, "100+5/2560 0+1024 4096+1024 8192+512", "105+0/0"},
    };
    std::vector<char> buffer(12288);
    char* const base = buffer.data();
    for (const auto& c : cases) {
        const OwnedIOV vector = MakeVector({{base, 1024}, {base + 4096, 1024}, {base + 8192, 512}});
        const OwnedIOV taken(IOV_Split(vector.get(), c.sectors, 512));
        EXPECT_EQ(Describe(taken.get(), base), c.taken) << c.sectors;
        EXPECT_EQ(Describe(vector.get(), base), c.rest) << c.sectors;
    }
}

TEST(IOV, SplitsEntriesAbove4GiBAndVectorsWithoutData) {
    const uint64_t sectors = uint64_t{10} << 21;  // 10 GiB
    // One byte is enough to stand for 10 GiB, as splitting only computes with the address and
    // never reads the data.
    char address;
    const OwnedIOV large = MakeVector({{&address, sectors * 512}});
    const OwnedIOV front(IOV_Split(large.get(), 1, 512));
    EXPECT_EQ(front->entries[0].iov_len, 512);
    EXPECT_EQ(large->entries[0].iov_len, (sectors - 1) * 512);
    EXPECT_EQ(large->entries[0].iov_base, &address + 512);

    // Here the entry is a marker of length 0, so the sizes have to be set by hand. Splitting must
    // divide these numbers alone and pass the marker on to both parts.
    const OwnedIOV empty = MakeVector({{reinterpret_cast<void*>(iovNoData), 0}});
    empty->numSectors = 8;
    empty->numBytes = 4096;
    const OwnedIOV taken(IOV_Split(empty.get(), 3, 512));
    const auto* const marker = reinterpret_cast<const char*>(iovNoData);
    EXPECT_EQ(Describe(taken.get(), marker), "100+3/1536 0+0");
    EXPECT_EQ(Describe(empty.get(), marker), "103+5/2560 0+0");
    EXPECT_TRUE(IOV_IsZero(empty.get()));
}

TEST(IOV, StaticCopyAllocatesOnlyWhatStorageCanNotHold) {
    char buffer[3];
    const OwnedIOV vector = MakeVector({{buffer, 1}, {buffer + 1, 1}, {buffer + 2, 1}});
    struct iovec storage[3];
    IOVector copy;
    IOV_DuplicateStatic(vector.get(), 3, storage, &copy);
    // With enough storage nothing is allocated and ownedEntries is null. Otherwise the entries
    // live in ownedEntries, which the caller has to free.
    EXPECT_EQ(copy.entries, storage);
    EXPECT_EQ(copy.ownedEntries, nullptr);
    IOV_DuplicateStatic(vector.get(), 2, storage, &copy);
    EXPECT_EQ(copy.entries, copy.ownedEntries);
    EXPECT_EQ(Describe(&copy, buffer), Describe(vector.get(), buffer));
    free(copy.ownedEntries);
}

TEST(IOV, CopiesStopAtTheShorterSide) {
    char first[] = "abcd";
    char second[] = "efgh";
    // The empty entry in the middle has a null address and must be passed over without ending the
    // copy.
    const struct iovec entries[] = {{first, 4}, {nullptr, 0}, {second, 4}};
    char buffer[] = "..........";
    IOV_WriteIovToBuf(entries, 3, buffer, 6);
    EXPECT_STREQ(buffer, "abcdef....");
    IOV_WriteIovToBuf(entries, 3, buffer, 10);
    // The entries hold only 8 bytes, so the last two of the buffer stay as they were.
    EXPECT_STREQ(buffer, "abcdefgh..");
    IOV_WriteIovToBuf(entries, 0, buffer, 10);

    // Skipping 3 bytes leaves "d" and "efgh", 5 in all, and the rest of the buffer keeps its older
    // content.
    EXPECT_EQ(IOV_WriteIovToBufPlus(entries, 3, buffer, 10, 3), 5);
    EXPECT_STREQ(buffer, "defghfgh..");
    // From offset 2 on, "12" ends the first piece and "3" starts the second, beyond the empty
    // entry.
    EXPECT_EQ(IOV_WriteBufToIovPlus("123", 3, entries, 3, 2), 3);
    IOV_WriteBufToIov("XY", 2, entries, 3);
    EXPECT_EQ(std::string(first) + second, "XY123fgh");

    const LogCapture log;
    // Offset 8 is just past the last byte, so nothing is copied and the offset is logged as
    // invalid.
    EXPECT_EQ(IOV_WriteIovToBufPlus(entries, 3, buffer, 10, 8), 0);
    EXPECT_TRUE(log.has("i 3 (of 3), offsets: entry 8, iov 8 invalid iov offset\n"));
}

TEST(IOV, CopiesTheSectorsThatTwoVectorsShare) {
    // The target covers sectors 100 to 103 of two bytes each. A source from 102 on shares two
    // sectors with it, so its first 4 bytes land at target offset 4; one from 98 on gives its last
    // 4 bytes to offset 0. At 96 and 104 the ranges only touch.
    const struct {
        uint64_t sourceStart;
        const char* copied;
    } cases[] = {
        {100, "aabbccdd"}, {102, "....aabb"}, {98, "ccdd...."}, {104, "........"}, {96, "........"},
    };
    for (const auto& c : cases) {
        char source[] = "aabbccdd";
        char target[] = "........";
        // The two vectors are cut at different places, 3 and 5, so a copy has to cross entry
        // borders on both sides.
        const OwnedIOV from = MakeVector({{source, 3}, {source + 3, 5}}, c.sourceStart);
        const OwnedIOV to = MakeVector({{target, 5}, {target + 5, 3}});
        const LogCapture log;
        const std::string copied = c.copied;
        EXPECT_EQ(IOV_WriteIovToIov(from.get(), to.get(), 1),
                  8 - std::count(copied.begin(), copied.end(), '.'));
        EXPECT_EQ(target, copied);
        EXPECT_EQ(log.has("no overlap!"), copied == "........");
    }
}

TEST(IOV, ZeroesAndFindsASingleByte) {
    std::vector<char> buffer(200, 'x');
    // Byte 100 belongs to neither entry, so zeroing has to leave it alone.
    const OwnedIOV vector = MakeVector({{buffer.data(), 100}, {buffer.data() + 101, 99}});
    IOV_Zero(vector.get());
    EXPECT_EQ(buffer[100], 'x');
    EXPECT_TRUE(IOV_IsZero(vector.get()));
    // The first and last bytes of both entries are among these, where a scan in larger steps could
    // miss one.
    for (const int place : {0, 1, 99, 101, 199}) {
        buffer[place] = 1;
        EXPECT_FALSE(IOV_IsZero(vector.get())) << place;
        buffer[place] = 0;
    }
    // The entries now add up to one byte less than numBytes, and IOV_Zero has to stop the program
    // over that mismatch.
    vector->numBytes++;
    EXPECT_DEATH(IOV_Zero(vector.get()), "VERIFY iov.cpp");
}

}  // namespace
