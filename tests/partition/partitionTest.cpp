/*
 * Runs the partition code against disks held in memory. Disk builds MBR and GPT structures byte by
 * byte and passes itself as the context of its Read and Write callbacks, which refuse ranges
 * outside the disk and can be made to fail after a number of writes. Scan results are compared as
 * short text, and changes by building the expected bytes in another Disk and comparing whole
 * images. In a GPT the fields must be written before Seal, because the checksums cover them. The
 * GPT fixture runs its tests with sectors of 512 and of 4096 bytes.
 */
#include "partition/partition.h"

#include <gtest/gtest.h>
#include <string.h>

#include <memory>
#include <string>
#include <vector>

#include "base/crc32.h"
#include "partition/geometry.h"
#include "support/logCapture.h"

namespace {

// Type GUIDs in the byte order they have on disk. Copies must take exactly 16 bytes, as the
// literals end in a further zero.
constexpr char basicData[] = "\xA2\xA0\xD0\xEB\xE5\xB9\x33\x44\x87\xC0\x68\xB6\xB7\x26\x99\xC7";
constexpr char linuxData[] = "\xAF\x3D\xC6\x0F\x83\x84\x72\x47\x8E\x79\x3D\x69\xD8\x47\x7D\xE4";
constexpr char hiddenData[] = "\x9C\x15\xB3\xE6\x40\x7A\x28\x4D\x81\xFE\x5D\x2C\x9B\x07\xA3\xE6";

using List = std::unique_ptr<PartitionList, decltype(&Partition_FreeList)>;

// A disk in memory, written byte by byte.
class Disk {
public:
    explicit Disk(uint64_t capacity, uint32_t sectorSize = 512)
        : capacity(capacity), sectorSize(sectorSize), bytes(capacity * sectorSize, '\0') {}

    template <typename Value>
    void Put(uint64_t sector, size_t offset, Value value) {
        // Copies in the host's byte order, which must be little-endian for the fields to come out
        // right. The offset may run past the sector, which PutGptEntry relies on, since the image
        // is one flat buffer.
        memcpy(&bytes[sector * sectorSize + offset], &value, sizeof value);
    }
    template <typename Value>
    Value Get(uint64_t sector, size_t offset) const {
        Value value;
        memcpy(&value, &bytes[sector * sectorSize + offset], sizeof value);
        return value;
    }

    // Also writes the boot mark, so a test that wants the mark gone must clear it after the last
    // PutSlot for that sector. The active flag and the cylinder addresses stay as they were.
    void PutSlot(uint64_t sector, int slot, uint8_t id, uint32_t first, uint32_t size) {
        Put<uint16_t>(sector, 510, 0xAA55);
        Put<uint8_t>(sector, 446 + slot * 16 + 4, id);
        Put<uint32_t>(sector, 446 + slot * 16 + 8, first);
        Put<uint32_t>(sector, 446 + slot * 16 + 12, size);
    }

    // Both copies of a GPT without partitions, their arrays in the usual places.
    void PutGpt(uint32_t count = 128, uint32_t size = 128) {
        // Rounded up to whole sectors: 128 entries of 128 bytes take 32 sectors of 512 bytes or 4
        // of 4096.
        const uint64_t arraySectors = (uint64_t{count} * size + sectorSize - 1) / sectorSize;
        PutSlot(0, 0, 0xEE, 1, static_cast<uint32_t>(capacity - 1));
        for (const uint64_t lba : {uint64_t{1}, capacity - 1}) {
            memcpy(&bytes[lba * sectorSize], "EFI PART", 8);
            Put<uint32_t>(lba, 12, 92);
            Put<uint64_t>(lba, 24, lba);
            // The place of the other copy: 1 gives capacity - 1, and capacity - 1 gives 1.
            Put<uint64_t>(lba, 32, capacity - lba);
            Put<uint64_t>(lba, 40, 2 + arraySectors);
            // On 4000 sectors of 512 bytes, 34 to 3966 are usable, the backup array takes 3967 to
            // 3998 and its header 3999.
            Put<uint64_t>(lba, 48, capacity - 2 - arraySectors);
            Put<uint64_t>(lba, 56, 0x1122334455667788);
            Put<uint64_t>(lba, 72, lba == 1 ? 2 : lba - arraySectors);
            Put<uint32_t>(lba, 80, count);
            Put<uint32_t>(lba, 84, size);
        }
        Seal();
    }
    void PutGptEntry(uint32_t index, const char* type, uint64_t first, uint64_t last) {
        for (const uint64_t lba : {uint64_t{1}, capacity - 1}) {
            // Entry size and array place are read from the header of each copy, so PutGpt must
            // have run first, and an array that a test has moved is found in its new place.
            const size_t offset = index * Get<uint32_t>(lba, 84);
            const auto array = Get<uint64_t>(lba, 72);
            memcpy(&bytes[array * sectorSize + offset], type, 16);
            Put<uint64_t>(array, offset + 32, first);
            Put<uint64_t>(array, offset + 40, last);
        }
        Seal();
    }
    void Seal() {
        SealCopy(1);
        SealCopy(capacity - 1);
    }
    // The array comes first: its checksum is a field of the header, and the header's own checksum
    // covers that field.
    void SealCopy(uint64_t lba) {
        Put<uint32_t>(lba, 88, ArrayCrc(lba));
        SealHeader(lba);
    }
    // Reseals a header without reading the array. Tests that put a false location or size into the
    // header need this, since following those fields could lead outside the image.
    void SealHeader(uint64_t lba) {
        Put<uint32_t>(lba, 16, HeaderCrc(lba));
    }
    bool IsCopyValid(uint64_t lba) const {
        return Get<uint32_t>(lba, 88) == ArrayCrc(lba) && Get<uint32_t>(lba, 16) == HeaderCrc(lba);
    }

    List Scan() {
        return {Partition_Scan(Read, this, capacity, sectorSize), Partition_FreeList};
    }

    static bool Read(void* context, uint64_t sector, uint64_t count, void* buffer) {
        const auto* disk = static_cast<Disk*>(context);
        // Written without sector + count, which could wrap for sectors near the top of 64 bits.
        // Checking count first keeps the subtraction from going below zero.
        if (count > disk->capacity || sector > disk->capacity - count) {
            return false;
        }
        memcpy(buffer, &disk->bytes[sector * disk->sectorSize], count * disk->sectorSize);
        return true;
    }
    static bool Write(void* context, uint64_t sector, uint64_t count, const void* buffer) {
        auto* disk = static_cast<Disk*>(context);
        // The budget counts calls, not sectors, and a refused call costs nothing. Tests lower it
        // to make a change fail partway.
        if (disk->writesLeft == 0 || count > disk->capacity || sector > disk->capacity - count) {
            return false;
        }
        disk->writesLeft--;
        memcpy(&disk->bytes[sector * disk->sectorSize], buffer, count * disk->sectorSize);
        return true;
    }
    static bool SizedWrite(void* context, uint64_t sector, uint64_t count, const void* buffer,
                           uint32_t sectorSize) {
        EXPECT_EQ(sectorSize, static_cast<Disk*>(context)->sectorSize);
        return Write(context, sector, count, buffer);
    }

    uint64_t capacity;
    uint32_t sectorSize;
    std::string bytes;
    int writesLeft = 100;

private:
    uint32_t ArrayCrc(uint64_t lba) const {
        return Crc32_ComputeStd(0, &bytes[Get<uint64_t>(lba, 72) * sectorSize],
                                uint64_t{Get<uint32_t>(lba, 80)} * Get<uint32_t>(lba, 84));
    }
    uint32_t HeaderCrc(uint64_t lba) const {
        // Works on a copy, because the checksum is computed with its own four bytes at offset 16
        // set to zero. The length is the one the header claims.
        std::string header = bytes.substr(lba * sectorSize, Get<uint32_t>(lba, 12));
        memset(&header[16], 0, 4);
        return Crc32_ComputeStd(0, header.data(), header.size());
    }
};

// "number:first+size" of each entry, with "c" for containers.
std::string Describe(const List& list) {
    if (list == nullptr) {
        return "none";
    }
    std::string text;
    for (const PartitionEntry* entry = list->entries; entry != nullptr; entry = entry->next) {
        text += (text.empty() ? "" : " ") + std::to_string(entry->number) + ":" +
                std::to_string(entry->firstSector) + "+" + std::to_string(entry->size) +
                (entry->container != 0 ? "c" : "");
    }
    return text;
}

const PartitionEntry* Find(const List& list, uint32_t number) {
    const PartitionEntry* entry = list->entries;
    while (entry != nullptr && entry->number != number) {
        entry = entry->next;
    }
    return entry;
}

TEST(Partition, FollowsExtendedPartitionsAndBsdLabels) {
    Disk disk(6000);
    disk.Put<uint32_t>(0, 440, 0xCAFEF00D);
    disk.PutSlot(0, 0, 0x83, 63, 900);
    disk.PutSlot(0, 1, 0x05, 1000, 1000);
    disk.PutSlot(1000, 0, 0x83, 63, 400);
    // Links count from the first extended partition, logical partitions from the record that names
    // them. So 500 here leads to record 1000 + 500 = 1500, and the 63 in that record means sector
    // 1563.
    disk.PutSlot(1000, 1, 0x05, 500, 500);
    disk.PutSlot(1500, 0, 0x07, 63, 100);
    disk.PutSlot(0, 3, 0xA5, 3000, 2000);
    // The label lies in the second sector of the slice, 3000 + 1, with its mark at offsets 0 and
    // 132 and the number of entries at 138.
    disk.Put<uint32_t>(3001, 0, 0x82564557);
    disk.Put<uint32_t>(3001, 132, 0x82564557);
    disk.Put<uint16_t>(3001, 138, 4);
    // Two of these four are listed. Type 0 is unused, and 2999 lies before the slice. Offsets
    // count from the start of the disk, so 4000 stays 4000.
    const struct {
        uint32_t size, offset;
        uint8_t type;
    } labelled[] = {{1000, 3000, 7}, {2000, 3000, 0}, {500, 2999, 7}, {1000, 4000, 1}};
    for (size_t i = 0; i < 4; i++) {
        disk.Put<uint32_t>(3001, 148 + i * 16, labelled[i].size);
        disk.Put<uint32_t>(3001, 152 + i * 16, labelled[i].offset);
        disk.Put<uint8_t>(3001, 160 + i * 16, labelled[i].type);
    }

    const List list = disk.Scan();
    // The order is by first sector, while the numbers follow the tables: 1 to 4 for the MBR's
    // slots, then the logical partitions from 5, then those of the BSD label. Slot 2 is empty, so
    // there is no 3.
    EXPECT_EQ(Describe(list),
              "1:63+900 2:1000+1000c 5:1063+400 6:1500+500c 7:1563+100 4:3000+2000c 8:3000+1000 "
              "9:4000+1000");
    EXPECT_EQ(list->kind, PARTITION_TABLE_MBR);
    ASSERT_EQ(list->tableCount, 3);
    const uint64_t places[] = {0, 1000, 1500};
    for (int i = 0; i < 3; i++) {
        const PartitionTable& table = list->tables[i];
        EXPECT_EQ(table.firstSector, places[i]);
        EXPECT_EQ(std::string(table.data.data, table.data.size),
                  disk.bytes.substr(places[i] * 512, 63 * 512));
    }
    const PartitionEntry* logical = Find(list, 7);
    EXPECT_EQ(logical->tableIndex, 2);
    EXPECT_STREQ(Partition_GetSysName(logical), "HPFS/NTFS");
    EXPECT_STREQ(Partition_GetSysName(Find(list, 9)), "Swap");
    EXPECT_TRUE(Partition_IsExtended(Find(list, 6)));
    EXPECT_FALSE(Partition_IsExtended(Find(list, 4)));

    uint32_t signature;
    EXPECT_TRUE(Partition_ReadDiskSignature(Disk::Read, &disk, 512, &signature));
    EXPECT_EQ(signature, 0xCAFEF00D);
    EXPECT_EQ(Partition_Probe(Disk::Read, &disk, 6000, 512, false), PARTITION_TABLE_MBR);
}

TEST(Partition, ATableNearTheEndOfTheDiskIsReadAsFarAsItGoes) {
    Disk disk(2000);
    disk.PutSlot(0, 0, 0x05, 1990, 10);
    disk.PutSlot(1990, 0, 0x83, 1, 9);
    const List list = disk.Scan();
    EXPECT_EQ(Describe(list), "1:1990+10c 5:1991+9");
    // From sector 1990 to the end there are 10 sectors, fewer than the 63 a table otherwise takes.
    EXPECT_EQ(list->tables[1].data.size, 10U * 512);
}

TEST(Partition, MbrsThatLeadAstrayAreRefusedOrCutShort) {
    // Damage has two outcomes. A record without its mark or with contents that make no sense fails
    // the whole scan, while a link that doesn't lead forward, or a second link in one record, is
    // dropped and the entries found so far are kept. A link of 500 in the record at 1500 leads to
    // 1000 + 500, the record itself.
    const struct {
        const char* name;
        void (*damage)(Disk*);
        const char* entries;
    } cases[] = {
        {"no mark", [](Disk* disk) { disk->Put<uint16_t>(0, 510, 0); }, "none"},
        {"no mark in a record", [](Disk* disk) { disk->Put<uint16_t>(1000, 510, 0); }, "none"},
        {"record outside the disk", [](Disk* disk) { disk->PutSlot(0, 0, 5, 0xFFFFFFFF, 9); },
         "none"},
        {"link to itself", [](Disk* disk) { disk->PutSlot(1500, 1, 5, 500, 500); },
         "1:1000+1000c 5:1063+100 6:1500+500c"},
        {"link backwards", [](Disk* disk) { disk->PutSlot(1500, 1, 5, 499, 500); },
         "1:1000+1000c 5:1063+100 6:1500+500c"},
        {"two links", [](Disk* disk) { disk->PutSlot(1000, 2, 5, 600, 100); },
         "1:1000+1000c 5:1063+100 6:1500+500c"},
        {"two logical partitions", [](Disk* disk) { disk->PutSlot(1000, 2, 0x83, 200, 9); },
         "none"},
        {"BSD slice in a record", [](Disk* disk) { disk->PutSlot(1000, 0, 0xA5, 200, 9); }, "none"},
        {"BSD slice without a label", [](Disk* disk) { disk->PutSlot(0, 1, 0xA5, 200, 9); },
         "none"},
        {"label larger than its sector",
         [](Disk* disk) {
             disk->PutSlot(0, 1, 0xA5, 200, 9);
             disk->Put<uint32_t>(201, 0, 0x82564557);
             disk->Put<uint32_t>(201, 132, 0x82564557);
             // Entries start at 148 and take 16 bytes: 22 of them end at 500, but 23 would end at
             // 516, past the 512-byte sector.
             disk->Put<uint16_t>(201, 138, 23);
         },
         "none"},
        {"empty places",
         [](Disk* disk) {
             // A start of 0 or a size of 0 leaves a slot empty, whatever its id.
             disk->PutSlot(0, 1, 0x83, 0, 9);
             disk->PutSlot(0, 2, 0x83, 9, 0);
         },
         "1:1000+1000c 5:1063+100 6:1500+500c"},
    };
    for (const auto& c : cases) {
        const LogCapture log;
        Disk disk(3000);
        disk.PutSlot(0, 0, 0x05, 1000, 1000);
        disk.PutSlot(1000, 0, 0x83, 63, 100);
        disk.PutSlot(1000, 1, 0x05, 500, 500);
        disk.PutSlot(1500, 3, 0, 0, 0);
        c.damage(&disk);
        EXPECT_EQ(Describe(disk.Scan()), c.entries) << c.name;
    }

    Disk chain(300);
    for (uint32_t i = 0; i < 200; i++) {
        // Sector 0 links to sector 1, which becomes the base of later links, so record i leads to
        // 1 + i, the next sector. The 200 records fit on the disk, so the stop at 130 tables is
        // the scan's own limit.
        chain.PutSlot(i, 0, 0x05, i == 0 ? 1 : i, 9);
    }
    EXPECT_EQ(chain.Scan()->tableCount, 130);
}

TEST(Partition, ListsWhatADiskHas) {
    Disk disk(3000);
    disk.PutSlot(0, 0, 0x05, 1000, 1000);
    disk.PutSlot(1000, 0, 0x99, 63, 100);
    disk.PutSlot(0, 1, 0x2D, 63, 900);
    const List list = disk.Scan();
    char* text;
    size_t length;
    FILE* stream = open_memstream(&text, &length);
    Partition_Display(stream, true, list->entries);
    // The stream must be closed before text is read: open_memstream sets the pointer on a flush or
    // close, and the buffer is then the caller's to free.
    fclose(stream);
    // Number 1 has no row, because containers aren't displayed.
    EXPECT_STREQ(text,
                 "Nr      Start       Size Type Id Sytem                   \n"
                 "-- ---------- ---------- ---- -- ------------------------\n"
                 " 2         63        900 BIOS 2D Zandor Hidden\n"
                 " 5       1063        100 BIOS 99 Unknown\n");
    free(text);
}

TEST(Partition, SectorSizesThatNoDiskHasAreRefused) {
    // The first four are below 512, 513 and 768 aren't powers of two, and the last two are too
    // large.
    for (const uint32_t size : {0U, 1U, 8U, 256U, 513U, 768U, 131072U, 0x80000000U}) {
        const LogCapture log;
        Disk disk(100);
        disk.PutSlot(0, 0, 0x83, 63, 1);
        uint8_t guid[16];
        uint32_t signature;
        EXPECT_EQ(Partition_Scan(Disk::Read, &disk, 100, size), nullptr) << size;
        EXPECT_EQ(Partition_Probe(Disk::Read, &disk, 100, size, true), PARTITION_TABLE_NONE);
        EXPECT_FALSE(Partition_ReadDiskGUID(Disk::Read, &disk, size, guid));
        EXPECT_FALSE(Partition_ReadDiskSignature(Disk::Read, &disk, size, &signature));
        EXPECT_TRUE(log.has("Partition:Invalid sector size (" + std::to_string(size) + ")\n"));
    }
}

// Entries 0 and 3 are in use and show up as partitions 1 and 4, since numbers count from 1; the
// two entries between them are free for inserting. Ends are inclusive, so 100 to 199 makes 100
// sectors.
class GptTest : public testing::TestWithParam<uint32_t> {
protected:
    GptTest() : mDisk(4000, GetParam()) {
        mDisk.PutGpt();
        mDisk.PutGptEntry(0, linuxData, 100, 199);
        mDisk.PutGptEntry(3, basicData, 300, 1299);
    }

    bool Insert(List* list, uint64_t first, uint64_t size) {
        PartitionGptData data = {.attributes = 5, .name = {'n', 'e', 'w'}};
        memcpy(data.typeGuid, linuxData, 16);
        const PartitionEntry entry = {.firstSector = first, .size = size, .typeData = &data};
        // Partition_Insert can replace the list through this pointer, so the owner lets go of it
        // first and afterwards takes whatever comes back, on failure too.
        PartitionList* changed = list->release();
        const bool result = Partition_Insert(&changed, &entry, mDisk.sectorSize, Disk::Read, &mDisk,
                                             Disk::Write, &mDisk);
        list->reset(changed);
        return result;
    }

    bool Rewrite(uint64_t capacity, bool* rewritten) {
        return Partition_RewriteGptHeaders(Disk::Read, &mDisk, Disk::Write, &mDisk,
                                           mDisk.sectorSize, capacity, rewritten);
    }

    // A dry run works out the result without writing, and a restore puts back what an earlier call
    // left in saved. The index counts entries from 0, and the size is in bytes.
    PartitionExtendResult Extend(bool dryRun, bool restore, DynBuf* saved, uint32_t* index,
                                 uint64_t* size) {
        const Geometry geometry = {1, 1, 4000};
        return Partition_ExtendToFill(Disk::Read, &mDisk, Disk::SizedWrite, &mDisk,
                                      mDisk.sectorSize, mDisk.capacity, &geometry, dryRun, restore,
                                      saved, index, size);
    }

    Disk mDisk;
    LogCapture mLog;
};

INSTANTIATE_TEST_SUITE_P(SectorSize, GptTest, testing::Values(512, 4096));

TEST_P(GptTest, OneValidCopyIsEnough) {
    constexpr char entries[] = "1:100+100 4:300+1000";
    const List list = mDisk.Scan();
    EXPECT_EQ(Describe(list), entries);
    EXPECT_EQ(list->kind, PARTITION_TABLE_GPT);
    ASSERT_EQ(list->tableCount, 2);
    EXPECT_EQ(list->tables[0].firstSector, 0U);
    const uint64_t arraySectors = 16384 / mDisk.sectorSize;
    // The backup's table begins with its array and ends with its header: sector 3967 and 33
    // sectors at 512 bytes, sector 3995 and 5 sectors at 4096.
    EXPECT_EQ(list->tables[1].firstSector, 3999 - arraySectors);
    EXPECT_EQ(list->tables[1].data.size, (arraySectors + 1) * mDisk.sectorSize);
    EXPECT_STREQ(Partition_GetSysName(Find(list, 4)), "Basic Data");
    uint8_t guid[16];
    EXPECT_TRUE(Partition_GetSysGuid(Find(list, 1), guid));
    EXPECT_EQ(memcmp(guid, linuxData, 16), 0);
    EXPECT_TRUE(Partition_ReadDiskGUID(Disk::Read, &mDisk, mDisk.sectorSize, guid));
    EXPECT_EQ(guid[0], 0x88);

    Disk sound = mDisk;
    // Byte 60 lies inside the disk GUID, so the header's checksum no longer matches. Sector 3998,
    // damaged further down, is the last of the backup array; with both copies spoiled, the
    // protective MBR alone yields no list.
    mDisk.Put<uint8_t>(1, 60, 1);
    const List backupOnly = mDisk.Scan();
    EXPECT_EQ(Describe(backupOnly), entries);
    EXPECT_EQ(backupOnly->tableCount, 1);
    EXPECT_TRUE(mLog.has("Primary GPT partition table corrupt or unreadable\n"));
    mDisk.Put<uint8_t>(3998, 0, 1);
    EXPECT_EQ(mDisk.Scan(), nullptr);

    sound.Put<uint8_t>(3999, 0, 0);
    EXPECT_EQ(Describe(sound.Scan()), entries);
    // An ordinary partition in place of the protective one makes this an MBR disk, although its
    // primary GPT is still valid.
    sound.PutSlot(0, 0, 0x83, 1, 9);
    EXPECT_EQ(sound.Scan()->kind, PARTITION_TABLE_MBR);
}

// With right checksums, as somebody writes them who means harm.
TEST_P(GptTest, HeadersThatLieAreRefused) {
    // Several rows lie one step past a limit: a header of 91 bytes or one byte over a sector,
    // 0x10001 entries, entries of 127 bytes. A count of 0x10000 passes that check, but its array
    // of 8 MiB is then refused for its size.
    const struct {
        size_t offset;
        uint64_t value;
        int size;
        const char* log;
    } cases[] = {
        {12, 91, 4, "Partition:invalid GPT header size (91)\n"},
        {12, mDisk.sectorSize + 1, 4, "invalid GPT header size"},
        {24, 2, 8, "Partition:invalid myLba 0x2 in gpt hdr\n"},
        {72, UINT64_MAX, 8, "invalid GPT partition table location"},
        {72, 3999, 8, "Failed to read gpt partition table"},
        {80, 0, 4, "invalid number of GPT partition entries (0)\n"},
        {80, 0x10001, 4, "invalid number of GPT partition entries"},
        {80, 0x10000, 4, "Insufficient memory to read the gpt partition table\n"},
        {84, 127, 4, "invalid GPT partition entry size (127)\n"},
        {84, 0xFFFFFFFF, 4, "invalid GPT partition entry size"},
        {88, 1, 4, "partition entry crc invalid"},
    };
    for (const auto& c : cases) {
        Disk disk = mDisk;
        memcpy(&disk.bytes[disk.sectorSize + c.offset], &c.value, c.size);
        disk.SealHeader(1);
        mLog.clear();
        // With a capacity of 0 the scan has to fail on the primary copy, even though the backup on
        // this disk is still valid.
        EXPECT_EQ(Partition_Scan(Disk::Read, &disk, 0, disk.sectorSize), nullptr);
        EXPECT_TRUE(mLog.has(c.log)) << c.log << "\n" << mLog.text();
    }
}

TEST_P(GptTest, HidingChangesOneEntryInAllTables) {
    // The MBR shows the partition too.
    mDisk.PutSlot(0, 2, 0x07, 300, 1000);
    mDisk.Put<uint8_t>(0, 446 + 32, 0x80);
    const List list = mDisk.Scan();
    // Changes the table copies held by the list and not the disk, which is why they are laid over
    // a copied image below. In the MBR, hiding clears the active flag and sets the id to 0x2D; in
    // the GPT it changes the type GUID and the checksums.
    EXPECT_TRUE(Partition_Hide(list.get(), Find(list, 4), mDisk.sectorSize));

    Disk hidden = mDisk;
    for (int i = 0; i < 2; i++) {
        const PartitionTable& table = list->tables[i];
        memcpy(&hidden.bytes[table.firstSector * mDisk.sectorSize], table.data.data,
               table.data.size);
    }
    mDisk.PutGptEntry(3, hiddenData, 300, 1299);
    mDisk.Put<uint8_t>(0, 446 + 32, 0);
    mDisk.Put<uint8_t>(0, 446 + 36, 0x2D);
    EXPECT_TRUE(hidden.bytes == mDisk.bytes);

    // An entry that only one copy has room for.
    PartitionEntry beyond = *Find(list, 4);
    // Numbers count from 1, so 128 is the last one that an array of 128 entries can hold.
    beyond.number = 129;
    EXPECT_FALSE(Partition_Hide(list.get(), &beyond, mDisk.sectorSize));
}

TEST_P(GptTest, InsertingAddsOneEntryToBothCopies) {
    const uint64_t lastUsable = 3998 - 16384 / mDisk.sectorSize;
    List list = mDisk.Scan();
    const std::string before = mDisk.bytes;
    // Sizes near UINT64_MAX would wrap if simply added to the start. A size of lastUsable - 2000
    // ends at lastUsable - 1 and is refused; the longest one accepted below ends at lastUsable -
    // 2. Sectors 199 and 1299 are the last of their partitions, and 200+101 just touches sector
    // 300.
    const struct {
        uint64_t first;
        uint64_t size;
        const char* log;
    } refused[] = {
        {2000, 0, "does not fit"},
        {1, 10, "does not fit"},
        {2000, UINT64_MAX, "does not fit"},
        {UINT64_MAX, 2, "does not fit"},
        {2000, lastUsable - 2000 + 1, "does not fit"},
        {2000, lastUsable - 2000, "does not fit"},
        {199, 1, "would overlay"},
        {200, 101, "would overlay"},
        {50, 2000, "would overlay"},
        {1299, 1, "would overlay"},
    };
    for (const auto& c : refused) {
        mLog.clear();
        EXPECT_FALSE(Insert(&list, c.first, c.size));
        EXPECT_TRUE(mLog.has(c.log)) << c.first << "+" << c.size << "\n" << mLog.text();
    }
    EXPECT_TRUE(mDisk.bytes == before);

    // A failed write leaves the list fit for another attempt.
    mDisk.writesLeft = 0;
    EXPECT_FALSE(Insert(&list, 200, 100));
    mDisk.writesLeft = 100;
    Disk expected = mDisk;
    EXPECT_TRUE(Insert(&list, 200, 100));
    EXPECT_TRUE(Insert(&list, 2000, lastUsable - 2000 - 1));
    // Free entries are taken from the lowest up, so the new partitions get numbers 2 and 3, while
    // the list stays in order of first sector.
    EXPECT_EQ(Describe(list),
              "1:100+100 2:200+100 4:300+1000 3:2000+" + std::to_string(lastUsable - 2001));

    for (const uint64_t array : {uint64_t{2}, lastUsable + 1}) {
        expected.Put<uint64_t>(array, 128 + 48, 5);
        expected.Put<uint64_t>(array, 256 + 48, 5);
        for (const size_t name : {128 + 56, 256 + 56}) {
            // The name is UTF-16 on disk. Five bytes are enough, because the sixth is zero
            // already.
            memcpy(&expected.bytes[array * mDisk.sectorSize + name], "n\0e\0w", 5);
        }
    }
    // These calls come last because they reseal both copies over the attributes and names written
    // above.
    expected.PutGptEntry(1, linuxData, 200, 299);
    expected.PutGptEntry(2, linuxData, 2000, lastUsable - 2);
    EXPECT_TRUE(mDisk.bytes == expected.bytes);
}

// The usual places aren't the only ones: firmware may lie behind the header.
TEST_P(GptTest, ArraysAreWrittenWhereTheirHeadersSay) {
    const uint64_t arraySectors = 16384 / mDisk.sectorSize;
    Disk disk(4000, mDisk.sectorSize);
    disk.PutGpt();
    // Puts the primary array at 50 and the backup array at 3900, with the usable range of 90 to
    // 3899 between them. The primary header itself stays in sector 1 and the backup header in
    // 3999.
    disk.Put<uint64_t>(1, 72, 50);
    disk.Put<uint64_t>(1, 40, 90);
    disk.Put<uint64_t>(3999, 72, 3900);
    disk.Put<uint64_t>(3999, 48, 3899);
    disk.Put<uint64_t>(1, 48, 3899);
    disk.Seal();
    for (const uint64_t foreign : {uint64_t{2}, 3999 - arraySectors}) {
        // Fills the first sector of each place where PutGpt had put an array. The final comparison
        // covers them, so an insertion that assumed those places would be noticed.
        memset(&disk.bytes[foreign * disk.sectorSize], 'x', disk.sectorSize);
    }
    Disk expected = disk;
    mDisk = disk;
    List list = mDisk.Scan();
    ASSERT_TRUE(Insert(&list, 1000, 10));
    for (const uint64_t array : {50, 3900}) {
        expected.Put<uint64_t>(array, 48, 5);
        memcpy(&expected.bytes[array * disk.sectorSize + 56], "n\0e\0w", 5);
    }
    expected.PutGptEntry(0, linuxData, 1000, 1009);
    EXPECT_TRUE(mDisk.bytes == expected.bytes);
}

// Each table is valid, but writing it back would destroy something.
TEST_P(GptTest, TablesThatContradictThemselvesAreNotWritten) {
    // 64 entries of 256 bytes fill the same 16384 bytes as 128 of 128, so in the first row the
    // shape alone differs. In the second, the first entry starts at 101 in the primary array and
    // still at 100 in the backup.
    const struct {
        const char* name;
        void (*damage)(Disk*);
    } cases[] = {
        {"copies of different shape",
         [](Disk* disk) {
             disk->Put<uint32_t>(3999, 80, 64);
             disk->Put<uint32_t>(3999, 84, 256);
         }},
        {"copies with different entries", [](Disk* disk) { disk->Put<uint64_t>(2, 32, 101); }},
        {"both arrays in one place", [](Disk* disk) { disk->Put<uint64_t>(3999, 72, 2); }},
        {"array over the MBR", [](Disk* disk) { disk->Put<uint64_t>(1, 72, 0); }},
        {"array inside a partition",
         [](Disk* disk) {
             disk->Put<uint64_t>(1, 72, 400);
             // The entries move along, so the table still reads correctly from sector 400, which
             // lies inside the partition at 300 to 1299.
             memcpy(&disk->bytes[400 * disk->sectorSize], &disk->bytes[2 * disk->sectorSize],
                    16384);
         }},
        {"array over its header", [](Disk* disk) { disk->Put<uint64_t>(3999, 72, 3996); }},
        {"partition over the backup copy",
         [](Disk* disk) { disk->PutGptEntry(7, linuxData, 3990, 3999); }},
        {"partition over the header", [](Disk* disk) { disk->PutGptEntry(7, linuxData, 1, 1); }},
    };
    for (const auto& c : cases) {
        Disk disk = mDisk;
        c.damage(&disk);
        // With the checksums made right, it is the contradiction that has to stop the write.
        // Insert and Extend work on mDisk, so the damaged disk is swapped in, and the second swap
        // brings the sound one back for the next case.
        disk.Seal();
        std::swap(disk, mDisk);
        const std::string before = mDisk.bytes;
        List list = mDisk.Scan();
        // The scan may refuse the table itself; then the unchanged bytes are what is left to
        // check.
        if (list != nullptr) {
            EXPECT_FALSE(Insert(&list, 2000, 10)) << c.name;
            DynBuf saved;
            DynBuf_Init(&saved);
            EXPECT_NE(Extend(false, false, &saved, nullptr, nullptr), PARTITION_EXTEND_DONE);
            DynBuf_Destroy(&saved);
        }
        EXPECT_TRUE(mDisk.bytes == before) << c.name;
        std::swap(disk, mDisk);
    }
}

TEST_P(GptTest, TheBackupCopyMovesWithTheEndOfTheDisk) {
    const uint64_t arraySectors = 16384 / mDisk.sectorSize;
    bool rewritten;
    // First larger, then as small as the last partition allows. With 512-byte sectors that is
    // 1333: the partition ends at 1299, the array takes 1300 to 1331 and the header 1332.
    // Shrinking cuts off the old backup, so the new one has to come from the primary copy.
    for (const uint64_t capacity : {uint64_t{5000}, 1300 + arraySectors + 1}) {
        mDisk.bytes.resize(capacity * mDisk.sectorSize);
        mDisk.capacity = capacity;
        EXPECT_TRUE(Rewrite(capacity, &rewritten));
        EXPECT_TRUE(rewritten);
        EXPECT_EQ(Describe(mDisk.Scan()), "1:100+100 4:300+1000");
        for (const uint64_t lba : {uint64_t{1}, capacity - 1}) {
            EXPECT_TRUE(mDisk.IsCopyValid(lba));
            EXPECT_EQ(mDisk.Get<uint64_t>(lba, 24), lba);
            EXPECT_EQ(mDisk.Get<uint64_t>(lba, 32), capacity - lba);
            EXPECT_EQ(mDisk.Get<uint64_t>(lba, 48), capacity - 2 - arraySectors);
            EXPECT_EQ(mDisk.Get<uint64_t>(lba, 72), lba == 1 ? 2 : lba - arraySectors);
        }
    }

    // One sector less, and it would lie in a partition.
    const std::string before = mDisk.bytes;
    for (const uint64_t capacity : {1300 + arraySectors, uint64_t{100}, uint64_t{3}}) {
        EXPECT_FALSE(Rewrite(capacity, &rewritten)) << capacity;
        EXPECT_FALSE(rewritten);
    }
    // A header of 4097 bytes exceeds both sector sizes. 0x2000000 entries of 128 bytes make 2^32
    // bytes, and 128 entries of 0x80000000 make 2^38; both products would be 0 in 32 bits.
    for (const auto& [offset, value] :
         {std::pair{12, 4097U}, {80, 0x2000000U}, {84, 0x80000000U}, {80, 0x10000U}, {88, 0U}}) {
        mDisk.bytes = before;
        mDisk.Put<uint32_t>(1, offset, value);
        if (offset != 12) {
            mDisk.SealHeader(1);
        }
        const std::string damaged = mDisk.bytes;
        EXPECT_FALSE(Rewrite(mDisk.capacity, &rewritten)) << offset;
        EXPECT_TRUE(mDisk.bytes == damaged);
    }
    mDisk.bytes = before;
    // Two writes aren't enough for both copies, so this must fail. It also shows that the last
    // argument may be null.
    mDisk.writesLeft = 2;
    EXPECT_FALSE(Rewrite(mDisk.capacity, nullptr));

    Disk plain(100, mDisk.sectorSize);
    // A disk without a GPT counts as success with nothing rewritten. With a capacity of 0 the
    // reads fail, and that is an error.
    EXPECT_TRUE(Partition_RewriteGptHeaders(Disk::Read, &plain, Disk::Write, &plain,
                                            plain.sectorSize, 100, &rewritten));
    EXPECT_FALSE(rewritten);
    plain.capacity = 0;
    EXPECT_FALSE(Partition_RewriteGptHeaders(Disk::Read, &plain, Disk::Write, &plain,
                                             plain.sectorSize, 100, &rewritten));
}

TEST_P(GptTest, TheLastNtfsPartitionGrowsAndShrinksBack) {
    const uint64_t lastUsable = 3998 - 16384 / mDisk.sectorSize;
    DynBuf saved;
    DynBuf_Init(&saved);
    uint32_t index = 9;
    uint64_t size = 9;
    EXPECT_EQ(Extend(false, false, &saved, &index, &size), PARTITION_EXTEND_UNSUPPORTED_PARTITION);
    // The type GUID alone isn't enough: the partition's first sector must also carry this name at
    // byte 3.
    memcpy(&mDisk.bytes[300 * mDisk.sectorSize + 3], "NTFS", 4);
    EXPECT_EQ(Extend(false, true, &saved, &index, &size), PARTITION_EXTEND_NOT_SAVED);
    EXPECT_EQ(index, 9U);

    const std::string before = mDisk.bytes;
    EXPECT_EQ(Extend(true, false, &saved, &index, &size), PARTITION_EXTEND_DONE);
    EXPECT_EQ(index, 3U);
    // From 300 up to and including lastUsable: 3667 sectors at 512 bytes each. Index 3 is the
    // entry that a scan numbers 4.
    EXPECT_EQ(size, (lastUsable - 299) * mDisk.sectorSize);
    EXPECT_TRUE(mDisk.bytes == before);

    // The primary copy arrives, the backup one doesn't.
    mDisk.writesLeft = 2;
    EXPECT_EQ(Extend(false, false, &saved, &index, &size), PARTITION_EXTEND_WRITE_FAILED);
    mDisk.writesLeft = 100;
    // At this point the copies disagree, the primary having the new end and the backup the old
    // one, and the restore has to bring both back.
    EXPECT_EQ(Extend(false, true, &saved, &index, &size), PARTITION_EXTEND_DONE);
    EXPECT_TRUE(mDisk.bytes == before);

    EXPECT_EQ(Extend(false, false, &saved, &index, &size), PARTITION_EXTEND_DONE);
    Disk expected = mDisk;
    expected.bytes = before;
    // Growing goes up to lastUsable itself, further than Partition_Insert allows a new partition
    // to reach.
    expected.PutGptEntry(3, basicData, 300, lastUsable);
    EXPECT_TRUE(mDisk.bytes == expected.bytes);

    EXPECT_EQ(Extend(false, true, &saved, &index, &size), PARTITION_EXTEND_DONE);
    EXPECT_EQ(size, uint64_t{1000} * mDisk.sectorSize);
    EXPECT_TRUE(mDisk.bytes == before);
    DynBuf_Destroy(&saved);
}

// The partition that grows is the one furthest along the disk, not the one in the highest used
// slot by rule; here slot 1 holds it, at 2048 to 12047, and slot 0 an earlier one. The index and
// size start at 9 so that a test can tell when they were left alone.
class ExtendMbr : public testing::Test {
protected:
    ExtendMbr() : mDisk(40000) {
        DynBuf_Init(&mSaved);
        mDisk.PutSlot(0, 1, 0x07, 2048, 10000);
        mDisk.PutSlot(0, 0, 0x83, 63, 1000);
        memcpy(&mDisk.bytes[2048 * 512 + 3], "NTFS", 4);
        // Sectors per track and heads in the boot sector. The partition counts as unsupported if
        // either is 0.
        mDisk.Put<uint16_t>(2048, 24, 63);
        mDisk.Put<uint16_t>(2048, 26, 16);
    }
    ~ExtendMbr() override {
        DynBuf_Destroy(&mSaved);
    }

    PartitionExtendResult Extend(bool restore = false) {
        return Partition_ExtendToFill(Disk::Read, &mDisk, Disk::SizedWrite, &mDisk, 512, 40000,
                                      &mGeometry, false, restore, &mSaved, &mIndex, &mSize);
    }

    Disk mDisk;
    DynBuf mSaved;
    Geometry mGeometry = {39, 16, 63};
    uint32_t mIndex = 9;
    uint64_t mSize = 9;
    LogCapture mLog;
};

TEST_F(ExtendMbr, EndsOnACylinder) {
    const std::string before = mDisk.bytes;
    EXPECT_EQ(Extend(), PARTITION_EXTEND_DONE);
    EXPECT_EQ(mIndex, 1U);
    // 39 cylinders of 16 * 63 = 1008 sectors end at 39312, within the 40000 of the disk, so the
    // partition grows to 37264 sectors.
    EXPECT_EQ(mSize, (39U * 1008 - 2048) * 512);
    Disk expected = mDisk;
    expected.bytes = before;
    expected.PutSlot(0, 1, 0x07, 2048, 39 * 1008 - 2048);
    // The end address follows the new size: the last sector, 39311, is at head 15, sector 63,
    // cylinder 38.
    expected.Put<uint8_t>(0, 446 + 16 + 5, 15);
    expected.Put<uint8_t>(0, 446 + 16 + 6, 63);
    expected.Put<uint8_t>(0, 446 + 16 + 7, 38);
    EXPECT_TRUE(mDisk.bytes == expected.bytes);

    EXPECT_EQ(Extend(true), PARTITION_EXTEND_DONE);
    EXPECT_EQ(mSize, 10000U * 512);
    EXPECT_TRUE(mDisk.bytes == before);
    // Saved data that is one byte short must be refused.
    mSaved.size--;
    EXPECT_EQ(Extend(true), PARTITION_EXTEND_NOT_SAVED);
}

TEST_F(ExtendMbr, NeverShrinksOrLeavesTheDisk) {
    mDisk.PutSlot(0, 1, 0x07, 2048, 40000 - 2048);
    const std::string before = mDisk.bytes;
    // 2 cylinders end at 2016, before the partition starts; 39 end at 39312, short of where it
    // ends now; 400 would end past the disk. The partition already fills the disk, so it counts as
    // done with its size unchanged.
    for (const uint32_t cylinders : {0U, 2U, 39U, 400U}) {
        mGeometry.cylinders = cylinders;
        EXPECT_EQ(Extend(), PARTITION_EXTEND_DONE);
        EXPECT_EQ(mSize, (40000U - 2048) * 512);
        EXPECT_TRUE(mDisk.bytes == before);
    }
}

TEST_F(ExtendMbr, TellsWhyItWasSkipped) {
    // The bad tables lack the mark, have a partition at 50000 on a disk of 40000 sectors, or let
    // slot 0 run from 63 over the start of slot 1. The last row's geometry has products far beyond
    // 32 bits.
    const struct {
        void (*damage)(Disk*, Geometry*);
        PartitionExtendResult result;
    } cases[] = {
        {[](Disk* disk, Geometry*) { disk->Put<uint16_t>(0, 510, 0); }, PARTITION_EXTEND_BAD_TABLE},
        {[](Disk* disk, Geometry*) { disk->PutSlot(0, 2, 0x07, 50000, 9); },
         PARTITION_EXTEND_BAD_TABLE},
        {[](Disk* disk, Geometry*) { disk->PutSlot(0, 0, 0x83, 63, 39000); },
         PARTITION_EXTEND_BAD_TABLE},
        {[](Disk* disk, Geometry*) {
             disk->PutSlot(0, 0, 0, 0, 0);
             disk->PutSlot(0, 1, 0, 0, 0);
         },
         PARTITION_EXTEND_NO_PARTITION},
        {[](Disk* disk, Geometry*) { disk->PutSlot(0, 1, 0x83, 2048, 10000); },
         PARTITION_EXTEND_UNSUPPORTED_PARTITION},
        {[](Disk* disk, Geometry*) { disk->Put<uint8_t>(2048, 3, 'X'); },
         PARTITION_EXTEND_UNSUPPORTED_PARTITION},
        {[](Disk* disk, Geometry*) { disk->Put<uint16_t>(2048, 24, 0); },
         PARTITION_EXTEND_UNSUPPORTED_PARTITION},
        {[](Disk* disk, Geometry*) { disk->Put<uint16_t>(2048, 26, 0); },
         PARTITION_EXTEND_UNSUPPORTED_PARTITION},
        {[](Disk*, Geometry* geometry) {
             *geometry = {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF};
         },
         PARTITION_EXTEND_TOO_LARGE},
    };
    const Disk sound = mDisk;
    const Geometry geometry = mGeometry;
    for (const auto& c : cases) {
        mDisk = sound;
        mGeometry = geometry;
        c.damage(&mDisk, &mGeometry);
        const std::string before = mDisk.bytes;
        EXPECT_EQ(Extend(), c.result);
        // Still the initial value: a skipped partition reports no size.
        EXPECT_EQ(mSize, 9U);
        EXPECT_TRUE(mDisk.bytes == before);
    }
}

TEST(Partition, HidingInAnExtendedBootRecordChangesTwoBytes) {
    Disk disk(3000);
    disk.PutSlot(0, 0, 0x05, 1000, 1000);
    disk.PutSlot(1000, 1, 0x83, 63, 100);
    disk.Put<uint8_t>(1000, 446 + 16, 0x80);
    const List list = disk.Scan();
    // The partition sits in slot 1 of its record, yet it is number 5 as the first logical one. Its
    // flag and id change in the list's copy of that record.
    EXPECT_TRUE(Partition_Hide(list.get(), Find(list, 5), 512));
    disk.Put<uint8_t>(1000, 446 + 16, 0);
    disk.Put<uint8_t>(1000, 446 + 20, 0x2D);
    EXPECT_EQ(std::string(list->tables[1].data.data, list->tables[1].data.size),
              disk.bytes.substr(1000 * 512, 63 * 512));

    PartitionEntry bsd = *Find(list, 5);
    // The same entry is refused once it claims to come from a BSD label.
    bsd.kind = PARTITION_BSD;
    EXPECT_FALSE(Partition_Hide(list.get(), &bsd, 512));
}

}  // namespace
