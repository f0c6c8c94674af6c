// Space-efficient sparse files: what the hypervisor's kernel finds in new ones, and what becomes of
// the journals that it leaves.
#include "extent/seSparseInt.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "extent/seSparseFormatInt.h"
#include "io/fileIO.h"
#include "support/diskFixture.h"
#include "support/hypervisorHost.h"
#include "support/storageLog.h"

namespace {

// Places and sizes in small files are counted in these units, not in bytes.
constexpr uint64_t unit = 512;

class SESparseTest : public DiskTest {
protected:
    // A file as the hypervisor's host makes it.
    DiskLibError Create(uint64_t capacity, uint64_t grainSize) {
        // Present only while the file is made; opening and checking it below do without it.
        const HypervisorHost host;
        // The parameter wants text it could change, so it gets a copy and not the member itself.
        std::string name = path;
        ObjExtParams params = {};
        params.objType = OBJ_TYPE_FILE;
        params.objClass = OBJ_CLASS_VDISK;
        DiskLibExtentCreateParam param = {};
        param.backingFile = name.data();
        param.length = capacity;
        param.create = true;
        param.extentType = EXTENT_SE_SPARSE;
        param.objParams = &params;
        param.sparse.grainSize = grainSize;
        const DiskLibError error = seSparseExtentCreate(&param, nullptr, 0, nullptr);
        // Allocated by the call if it got that far. The parameters start zeroed, and freeing null
        // does nothing.
        free(param.backingName);
        return error;
    }

    // What opening the file says of it.
    DiskLibError Check(const std::string& file, bool readOnly = false) {
        // Opening does more than look: with write access, a journal marked for replay is replayed
        // into the file before the call returns. The grain size it finds is left in the member for
        // the test to compare.
        ObjOpenParams open = {};
        open.objectID = file.c_str();
        open.openFlags = FILEIO_OPEN_ACCESS_READ;
        if (!readOnly) {
            open.openFlags |= FILEIO_OPEN_ACCESS_WRITE;
        }
        open.objClass = OBJ_CLASS_VDISK;
        ObjHandle handle = 0;
        EXPECT_EQ(ObjLib_Open(&open, &handle), OBJLIB_SUCCESS);
        const DiskLibError error =
            GarnExtentCheckSparseHeader(handle, file.c_str(), readOnly, &grainSize);
        ObjLib_Close(&handle);
        return error;
    }

    std::string path = folder / "disk-sesparse.qld";
    uint32_t grainSize = 0;
};

// Files are mostly holes. This is as much of one as the first few transactions need.
constexpr uint64_t journalStart = 2048 * unit;  // in a small file
constexpr uint64_t slotSize = SESPARSE_SLOT_UNITS * unit;
// Up to the end of the fifth slot; the tests fill slots 0 to 3. The tables lie further back, so
// writing a head leaves them as the last replay did.
constexpr uint64_t headSize = journalStart + 5 * slotSize;

// Fails the test if the file is shorter than the part asked for.
std::string ReadPart(const std::string& path, uint64_t position = 0, uint64_t length = headSize) {
    std::string part(length, '\0');
    std::ifstream stream(path, std::ios::binary);
    stream.seekg(static_cast<std::streamoff>(position));
    EXPECT_TRUE(stream.read(part.data(), static_cast<std::streamsize>(length)));
    return part;
}

void WriteHead(const std::string& path, const std::string& head) {
    // Both modes are needed: opened for output alone, the file would be cut to nothing and lose
    // all that lies behind the head.
    std::fstream stream(path, std::ios::in | std::ios::out | std::ios::binary);
    EXPECT_TRUE(stream.write(head.data(), static_cast<std::streamsize>(head.size())).flush());
}

// Views the bytes at a position as a record. Writing through the pointer changes the string, and
// the pointer is void once the string is resized or assigned.
template <typename Record>
Record* At(std::string* file, uint64_t position) {
    return reinterpret_cast<Record*>(&(*file)[position]);
}
// This header and the next sit at units 1 and 2 in files of 512-byte units. Files of blocks keep
// theirs at other places and don't use these helpers.
SESparseVolatileHeader* VolatileHeader(std::string* file) {
    return At<SESparseVolatileHeader>(file, unit);
}
SESparseJournalHeader* JournalHeader(std::string* file) {
    return At<SESparseJournalHeader>(file, 2 * unit);
}

TEST_F(SESparseTest, NewFilesHoldTheirTablesAndNothingElse) {
    constexpr uint64_t tenGiB = 20971520;
    ASSERT_DISK_OK(Create(tenGiB, 0));
    // 90112 units of 512 bytes: the file ends just where the region of grains begins, since none
    // is stored yet.
    EXPECT_EQ(std::filesystem::file_size(path), 46137344);
    SESparseConstHeader header;
    std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(&header), sizeof header);
    // Offset and size of each region. The large tables hold 8 bytes for each grain: 20971520 / 8 =
    // 2621440 grains take 20971520 bytes, or 40960 units. Each region from the third on begins
    // where the one before ends.
    constexpr uint64_t expected[][2] = {{1, 1},         {2, 2},         {2048, 2048},
                                        {4096, 2048},   {6144, 40960},  {47104, 2048},
                                        {49152, 40960}, {90112, tenGiB}};
    for (uint32_t i = 0; i < SESPARSE_NUM_REGIONS; i++) {
        EXPECT_EQ(header.regions[i].offset, expected[i][0]) << i;
        EXPECT_EQ(header.regions[i].size, expected[i][1]) << i;
    }
    EXPECT_EQ(header.capacity, tenGiB);
    ASSERT_DISK_OK(Check(path));
    // Zero was asked for, so this is the default.
    EXPECT_EQ(grainSize, 8);
    EXPECT_DISK_OK(Check(path, true));
}

TEST_F(SESparseTest, DisksOfBlocksHaveTheirOwnLayout) {
    uint64_t grain = 0;
    SESparseRegion regions[SESPARSE_NUM_REGIONS];
    // The capacity goes in as sectors, but the regions come out in blocks of 4096 bytes: 20971520
    // / 8 = 2621440 blocks of grains. A grain is one block, which is again 8 sectors.
    ASSERT_TRUE(SESparseLayOut(&seSparseBlockVersion, 20971520, &grain, regions));
    EXPECT_EQ(grain, 1);
    constexpr uint64_t expected[][2] = {{1, 1},       {2, 1},      {256, 2048},  {2304, 256},
                                        {2560, 5120}, {7680, 256}, {7936, 5120}, {13056, 2621440}};
    for (uint32_t i = 0; i < SESPARSE_NUM_REGIONS; i++) {
        EXPECT_EQ(regions[i].offset, expected[i][0]) << i;
        EXPECT_EQ(regions[i].size, expected[i][1]) << i;
    }
}

TEST_F(SESparseTest, RefusesWhatTheFormatCantHold) {
    constexpr uint64_t largest = SESPARSE_LARGEST_CAPACITY / unit;
    // A grain size of 0 asks for the default. Otherwise 8 and 2048 pass, while 4 and 4096 lie
    // outside and 12 is no power of two. The capacity needn't fill a grain: 1 sector is enough.
    constexpr struct {
        uint64_t capacity;
        uint64_t grainSize;
        bool valid;
    } cases[] = {
        {0, 0, false},        {largest + 1, 0, false}, {UINT64_MAX, 0, false}, {2048, 12, false},
        {2048, 4, false},     {2048, 4096, false},     {2048, 2048, true},     {1, 8, true},
        {largest, 2048, true}};
    for (const auto& [capacity, grain, valid] : cases) {
        EXPECT_EQ(Create(capacity, grain), valid ? DISKLIB_SUCCESS : DISKLIB_INVAL)
            << capacity << ", " << grain;
        // Removing tells whether there was a file, so a refused creation must leave none behind.
        // It also clears the place for the next case.
        EXPECT_EQ(std::filesystem::remove(path), valid);
    }
}

TEST_F(SESparseTest, RefusesDamagedHeaders) {
    ASSERT_DISK_OK(Create(2048, 0));
    const std::string sound = ReadPart(path, 0, 4096);
    // A region takes 16 bytes, its offset and then its size, so regions + 2 * 16 + 8 is the size
    // of the third one.
    constexpr uint64_t regions = offsetof(SESparseConstHeader, regions);
    // Eight bytes are replaced at each position. The offset UINT64_MAX - 2047 is chosen because
    // adding 2048 wraps to 0, which a careless comparison with the file's end would let through.
    // An offset of 2048 lays the fourth region over the third.
    constexpr struct {
        uint64_t position;
        uint64_t value;
        DiskLibError error;
    } cases[] = {
        {0, 0xCAFEBABF, DISKLIB_INVALIDDISK},
        {8, uint64_t{4} << 32, DISKLIB_NOTSUPPORTED},  // the major version
        {16, 0, DISKLIB_INVALIDDISK},                  // the capacity
        {16, UINT64_MAX, DISKLIB_INVALIDDISK},
        {16, 1 << 30, DISKLIB_INVALIDDISK},  // too much for its tables
        {24, 24, DISKLIB_INVALIDDISK},       // the grain
        {32, 0, DISKLIB_INVALIDDISK},        // the grain table
        {regions + 2 * 16, UINT64_MAX - 2047, DISKLIB_INVALIDDISK},
        {regions + 2 * 16 + 8, uint64_t{1} << 40, DISKLIB_INVALIDDISK},
        {regions + 3 * 16, 2048, DISKLIB_INVALIDDISK},  // the journal's place
        {unit, 0, DISKLIB_INVALIDDISK},
        {2 * unit, 0, DISKLIB_INVALIDDISK},
        {2 * unit + 16, 3, DISKLIB_INVALIDDISK},  // the journal's version
    };
    for (const auto& [position, value, error] : cases) {
        std::string damaged = sound;
        *At<uint64_t>(&damaged, position) = value;
        // Asks for a replay, so a header accepted by mistake would lead to writes. The comparison
        // below then shows that a refused file was left as it was.
        VolatileHeader(&damaged)->replayJournal = 1;
        WriteHead(path, damaged);
        EXPECT_EQ(Check(path), error) << position << ", " << value;
        EXPECT_EQ(ReadPart(path, 0, 4096), damaged) << position << ", " << value;
    }
}

// --- The kernel's side: transactions in the journal of a file

// Jenkins' hash, word by word. What is left behind the last three is added alone.
uint64_t Hash(const char* data, size_t length, uint64_t level) {
    // The hash of the part before goes in as the level, so parts can be chained and a change in
    // one alters all results after it.
    uint64_t state[3] = {level, level, 0x9E3779B97F4A7C13};
    const auto mix = [&state] {
        // A positive number shifts right, a negative one left by its amount.
        constexpr int shifts[] = {43, -9, 8, 38, -23, 5, 35, -49, 11, 12, -18, 22};
        for (int i = 0; i < 12; i++) {
            // The three words take turns. In step 0 the first loses the second and the third, and
            // is then combined with the third shifted right by 43. The subtractions may wrap.
            uint64_t& changed = state[i % 3];
            const uint64_t last = state[(i + 2) % 3];
            changed -= state[(i + 1) % 3];
            changed -= last;
            changed ^= shifts[i] > 0 ? last >> shifts[i] : last << -shifts[i];
        }
    };
    // For 512 bytes there are 64 words: 63 go in as 21 groups of three, each followed by mixing,
    // and the last is added to the first state word. Lengths must be multiples of 8, since bytes
    // beyond the last whole word are not added.
    for (size_t i = 0; i < length / 8; i++) {
        uint64_t word;
        memcpy(&word, data + i * 8, 8);
        state[i % 3] += word;
        if (i % 3 == 2) {
            mix();
        }
    }
    // Counted in bytes, and mixed in together with any words left over.
    state[2] += length;
    mix();
    return state[2];
}

struct Transaction {
    uint64_t slot;
    // Decides the order of replay; the slot doesn't.
    uint64_t number;
    std::vector<std::pair<uint64_t, uint64_t>> runs;  // places in the file, and units
    char fill;                                        // of the first unit; one more for each other
};

SESparseTxnHeader* TxnHeader(std::string* file, uint64_t slot) {
    return At<SESparseTxnHeader>(file, journalStart + slot * slotSize);
}

// Gives the transaction a hash that matches its present contents. Needed again after any change to
// the header, the runs or the data.
void Seal(std::string* file, uint64_t slot) {
    SESparseTxnHeader* header = TxnHeader(file, slot);
    const char* data = reinterpret_cast<const char*>(header);
    // The hash field lies inside the unit that is hashed, so it holds a fixed 42 meanwhile. The
    // same number is the first level.
    header->hash = 42;
    uint64_t hash = Hash(data, unit, 42);
    uint64_t done = 1;
    // Counting starts at 1 for the header's own unit, and each run's data follows the one before.
    // The limit on i ends the loop when the size claims more units than the runs hold.
    for (uint32_t i = 0; done < header->size && i < SESPARSE_TXN_RUNS; i++) {
        hash = Hash(data + done * unit, header->runs[i].size * unit, hash);
        done += header->runs[i].size;
    }
    header->hash = hash;
}

// Changes only the string; the file sees the transaction once the head is written.
void Log(std::string* file, const Transaction& transaction) {
    SESparseTxnHeader* header = TxnHeader(file, transaction.slot);
    *header = {.magic = SESPARSE_TXN_MAGIC,
               .version = 1,
               .slotNumber = transaction.slot,
               .size = 1,
               .txnSeqNumber = transaction.number};
    char fill = transaction.fill;
    for (size_t i = 0; i < transaction.runs.size(); i++) {
        const auto [offset, count] = transaction.runs[i];
        header->runs[i] = {offset, count};
        for (uint64_t j = 0; j < count; j++) {
            // The size doubles as the place of the next unit. For runs of 2 and 1 with 'a', units
            // 1, 2 and 3 get a, b and c, and the size ends at 4.
            memset(reinterpret_cast<char*>(header) + header->size++ * unit, fill++, unit);
        }
    }
    // Last, because the hash covers the size, the runs and the data.
    Seal(file, transaction.slot);
    VolatileHeader(file)->replayJournal = 1;
}

constexpr uint64_t tables = 6144;  // of a small file, in units

// What the first units of the tables are filled with.
std::string Fills(const std::string& path, uint64_t count) {
    // One character for each unit: its fill if all bytes agree, a dot for zeros, and a question
    // mark for mixed bytes, as a unit written in part would have.
    const std::string data = ReadPart(path, tables * unit, count * unit);
    std::string fills;
    for (uint64_t i = 0; i < count; i++) {
        const char* first = &data[i * unit];
        const bool same = std::all_of(first, first + unit, [=](char c) { return c == *first; });
        fills += !same ? '?' : *first == 0 ? '.' : *first;
    }
    return fills;
}

TEST_F(SESparseTest, TransactionsAreReplayedInTheirOrder) {
    ASSERT_DISK_OK(Create(2048, 0));
    std::string file = ReadPart(path);
    // The first number still to be done, so 5 and 7 are due and 4 is not. The gap at 6 doesn't
    // stop the replay.
    JournalHeader(&file)->txnSeqNumber = 5;
    Log(&file, {0, 7, {{tables, 2}, {tables + 4, 1}}, 'a'});  // the last word on the first unit
    Log(&file, {1, 5, {{tables, 1}, {tables + 5, 1}}, 'p'});
    Log(&file, {2, 4, {{tables + 6, 1}}, 'x'});  // done long ago
    WriteHead(path, file);

    // Without write access the journal can't be replayed, so opening is refused and the file must
    // stay as it is.
    EXPECT_EQ(Check(path, true), DISKLIB_RDONLY);
    EXPECT_TRUE(ReadPart(path) == file);
    ASSERT_DISK_OK(Check(path));
    file = ReadPart(path);
    // Number 5 puts p on the first unit and q on the sixth, then 7 covers the p with its a. The x
    // of number 4 never appears.
    EXPECT_EQ(Fills(path, 8), "ab..cq..");
    // One more than the last number replayed, 7.
    EXPECT_EQ(JournalHeader(&file)->txnSeqNumber, 8);
    EXPECT_EQ(VolatileHeader(&file)->nextTxnSeqNumber, 8);
    EXPECT_EQ(VolatileHeader(&file)->replayJournal, 0);
    EXPECT_DISK_OK(Check(path, true));
}

TEST_F(SESparseTest, FilesOfBlocksAreReplayedInBlocks) {
    constexpr uint64_t block = 4096;
    constexpr uint64_t journal = 256 * block;
    // Room for the headers and, in the journal's first slot, one block of header and one of data.
    std::string file(journal + 2 * block, '\0');
    auto* constant = At<SESparseConstHeader>(&file, 0);
    *constant = {.magic = SESPARSE_CONST_MAGIC,
                 .majorVersion = 3,
                 .capacity = 1 << 17,
                 .grainTableSize = 8,
                 .metadataAlignment = block};
    // The layout is asked for 1 << 20 sectors, which is the 1 << 17 blocks that the header gives
    // as its capacity.
    ASSERT_TRUE(
        SESparseLayOut(&seSparseBlockVersion, 1 << 20, &constant->grainSize, constant->regions));
    *At<SESparseVolatileHeader>(&file, block) = {.magic = SESPARSE_VOLATILE_MAGIC,
                                                 .replayJournal = 1};
    *At<SESparseJournalHeader>(&file, 2 * block) = {.magic = SESPARSE_JOURNAL_MAGIC, .version = 1};
    const uint64_t tables = constant->regions[SESPARSE_GRAIN_TABLES].offset;
    auto* header = At<SESparseTxnHeader>(&file, journal);
    *header = {.magic = SESPARSE_TXN_MAGIC, .version = 1, .size = 2, .hash = 42, .txnSeqNumber = 3};
    header->runs[0] = {tables + 1, 1};
    memset(&file[journal + block], 'b', block);
    // The header is hashed first, with 42 in its hash field, and the result is the level for the
    // data. Seal can't do this, as it works in units of 512 bytes.
    header->hash = Hash(&file[journal + block], block, Hash(&file[journal], block, 42));
    WriteFile(path, file);
    // Grows the file with zeros up to its grains. Otherwise it would end inside the journal, and
    // the run's target would lie behind the end.
    std::filesystem::resize_file(path, constant->regions[SESPARSE_GRAINS].offset * block);

    ASSERT_DISK_OK(Check(path));
    // One block of 4096 bytes, told in sectors.
    EXPECT_EQ(grainSize, 8);
    EXPECT_EQ(ReadPart(path, tables * block, 3 * block),
              std::string(block, '\0') + std::string(block, 'b') + std::string(block, '\0'));
    file = ReadPart(path, 0, 3 * block);
    EXPECT_EQ(At<SESparseVolatileHeader>(&file, block)->nextTxnSeqNumber, 4);
    EXPECT_EQ(At<SESparseJournalHeader>(&file, 2 * block)->txnSeqNumber, 4);
    // The earlier pointers went with the old string, so the header is looked up anew. This file
    // counts in blocks, and with 512 here it must be refused.
    At<SESparseConstHeader>(&file, 0)->metadataAlignment = 512;  // what places count in
    WriteHead(path, file);
    EXPECT_EQ(Check(path), DISKLIB_INVALIDDISK);
}

TEST_F(SESparseTest, SkipsTransactionsThatArentWhole) {
    ASSERT_DISK_OK(Create(2048, 0));
    const std::string sound = ReadPart(path);
    const uint64_t fileUnits = std::filesystem::file_size(path) / unit;
    using Change = void (*)(SESparseTxnHeader * header, uint64_t fileUnits);
    // Each change breaks the transaction in slot 0 in one way. It is whole before, with a size of
    // 3: the header and two runs of one unit.
    constexpr struct {
        const char* what;
        Change change;
    } cases[] = {
        {"magic", [](SESparseTxnHeader* header, uint64_t) { header->magic++; }},
        {"version", [](SESparseTxnHeader* header, uint64_t) { header->version = 3; }},
        {"another slot", [](SESparseTxnHeader* header, uint64_t) { header->slotNumber = 3; }},
        {"no such slot", [](SESparseTxnHeader* header, uint64_t) { header->slotNumber = 81; }},
        {"no size", [](SESparseTxnHeader* header, uint64_t) { header->size = 0; }},
        {"size", [](SESparseTxnHeader* header, uint64_t) { header->size++; }},
        {"larger than a slot", [](SESparseTxnHeader* header, uint64_t) { header->size = 26; }},
        {"behind the end",
         [](SESparseTxnHeader* header, uint64_t end) {
             // The first unit that is no longer in the file.
             header->runs[0] = {end, 1};
         }},
        {"offset that wraps",
         [](SESparseTxnHeader* header, uint64_t) {
             // Offset and count add up to 0, so a check of the sum alone would take this for the
             // start of the file.
             header->runs[0] = {UINT64_MAX, 1};
         }},
        {"counts that wrap",
         [](SESparseTxnHeader* header, uint64_t) {
             // 1000 plus the wrapped count gives 2, and with the header's unit 3, just the size
             // that is claimed. Only a look at each count by itself finds this.
             header->runs[0].size = 1000;
             header->runs[1].size = 0 - uint64_t{998};
         }},
    };
    char fill = 'c';
    for (const auto& [what, change] : cases) {
        std::string file = sound;
        Log(&file, {0, 1, {{tables, 1}, {tables + 1, 1}}, 'a'});
        // This one is sound and must be replayed in spite of its broken neighbour. The tables keep
        // what the case before wrote, so a new letter each time shows that this replay did the
        // work.
        Log(&file, {1, 2, {{tables + 2, 1}}, ++fill});
        change(TxnHeader(&file, 0), fileUnits);
        // With a wild size or count the hash would run past the end of the string, so those cases
        // stay unsealed.
        if (TxnHeader(&file, 0)->size <= SESPARSE_SLOT_UNITS &&
            TxnHeader(&file, 0)->runs[0].size <= SESPARSE_TXN_RUNS) {
            Seal(&file, 0);  // only the check for this damage can see it
        }
        WriteHead(path, file);
        ASSERT_DISK_OK(Check(path)) << what;
        EXPECT_EQ(Fills(path, 4), std::string("..") + fill + '.') << what;
    }
}

TEST_F(SESparseTest, ATornTransactionLeavesACleanFile) {
    ASSERT_DISK_OK(Create(2048, 0));
    std::string file = ReadPart(path);
    Log(&file, {0, 1, {{tables, 2}}, 'a'});
    // Wipes the second data unit after the hash was made. The first is intact, but a transaction
    // counts as a whole or not at all, so neither may reach the tables.
    memset(&file[journalStart + 2 * unit], 0, unit);
    WriteHead(path, file);
    ASSERT_DISK_OK(Check(path));
    file = ReadPart(path);
    EXPECT_EQ(Fills(path, 4), "....");
    // Nothing was replayed, so the number stays; the request for a replay is still cleared.
    EXPECT_EQ(JournalHeader(&file)->txnSeqNumber, 0);
    EXPECT_EQ(VolatileHeader(&file)->replayJournal, 0);
}

// Whatever a power failure leaves of a replay, the next one ends it: all data is in its place, and
// the kernel goes on behind the last number.
TEST_F(SESparseTest, AReplayCanBeTakenUpAgain) {
    ASSERT_DISK_OK(Create(2048, 0));
    std::string file = ReadPart(path);
    for (uint64_t i = 0; i < 4; i++) {
        // Transaction i writes one unit at i and two at 8 + 2 * i, with rising letters. The first
        // puts a at 0 and bc at 8, the last d at 3 and ef at 14, which gives the text expected
        // below.
        Log(&file,
            {i, 10 + i, {{tables + i, 1}, {tables + 8 + i * 2, 2}}, static_cast<char>('a' + i)});
    }
    WriteHead(path, file);
    const TempDir work;
    const std::string copy = work / "disk";
    std::filesystem::copy_file(path, copy);
    // Started after the copy is made, so it holds only what the replay does to it.
    StorageLog log(work.path());
    ASSERT_DISK_OK(Check(copy));
    // A fixed seed, so a failure comes back in the next run.
    std::mt19937_64 random(1);
    // From nothing of the replay done to all of it; both ends count.
    for (size_t events = 0; events <= log.Count(); events++) {
        const TempDir after;
        log.Restore(events, random, after.path());
        // The second replay. It starts from whatever state the cut left and has to reach the same
        // contents as an unbroken one.
        ASSERT_DISK_OK(Check(after / "disk"));
        std::string restored = ReadPart(after / "disk");
        EXPECT_EQ(Fills(after / "disk", 16), "abcd....bccddeef") << events;
        EXPECT_EQ(VolatileHeader(&restored)->replayJournal, 0) << events;
        // The last number used is 13. The journal's header must say exactly 14, while this one
        // only mustn't fall behind it.
        EXPECT_GE(VolatileHeader(&restored)->nextTxnSeqNumber, 14) << events;
        EXPECT_EQ(JournalHeader(&restored)->txnSeqNumber, 14) << events;
    }
}

}  // namespace
