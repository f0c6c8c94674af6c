/*
 * Reads the partition tables of a disk into a list that the caller owns, and answers smaller
 * questions about the disk through the same reader. A scan checks the sector size, probes for the
 * kind of table, and lets either the GPT reader or the MBR walk fill the list. Both the raw
 * sectors of the MBR chain and the entries decoded from them are kept. Entries are pushed to the
 * front as they are found and sorted once at the end. If any step fails, the whole list is freed
 * and the caller gets null.
 */
#include "partition/partition.h"

#include <stdlib.h>

#include <algorithm>
#include <bit>

#include "base/util.h"
#include "partition/partitionGptInt.h"
#include "platform/log.h"

namespace {

// ScanTable calls itself once per link, so this also bounds the stack. The depth must fit the
// eight bits of an entry's table index.
constexpr uint8_t maximumDepth = 129;

bool IsBsdId(uint32_t id) {
    return id == 0xA5 || id == 0xA6 || id == 0xA9 || id == 0xB7;
}

// Follows an MBR through its extended boot records and BSD labels. Each record lies behind the one
// that names it, so that the chain ends.
class MbrScan {
public:
    MbrScan(const PartitionDisk& disk, PartitionList* list) : mDisk(disk), mList(list) {}

    bool Run() {
        return ScanTable({0, 0, 0});
    }

private:
    // The record is read at base + offset. With an extended partition at 2048, the first record is
    // {2048, 0, 1}; a link to 20480 in it makes {2048, 20480, 2}, read at sector 22528.
    struct Table {
        uint64_t base;    // start of the extended partition that holds it
        uint64_t offset;  // from there
        uint8_t depth;    // 0 for the MBR
    };

    // A slot that merely makes no sense is skipped with a warning. False means that the table or
    // something below it can't be relied on, and it ends the whole scan, including what was
    // already found.
    bool ScanTable(const Table& table) {
        Mbr mbr;
        if (!ReadTable(table.base + table.offset, &mbr)) {
            return false;
        }
        bool hasLink = false;
        bool hasLogical = false;
        for (uint8_t i = 0; i < 4; i++) {
            const MbrSlot& slot = mbr.slots[i];
            if (slot.systemId == 0) {
                continue;
            }
            if (slot.firstSector == 0) {
                Warning("Partition: Ignoring partition with starting sector 0.\n");
                continue;
            }
            if (slot.size == 0) {
                Warning("Partition: Ignoring partition with size 0.\n");
                continue;
            }
            if (PartitionIsExtendedId(slot.systemId)) {
                if (hasLink) {
                    Warning(
                        "Partition:Partition table has a bad format.  Ignoring additional extended "
                        "partition.\n");
                    continue;
                }
                // Set before the link is checked, so a link that FollowLink ignores still uses up
                // the one that a table may have.
                hasLink = true;
                if (!FollowLink(table, slot, i)) {
                    return false;
                }
            } else if (IsBsdId(slot.systemId)) {
                if (table.depth != 0) {
                    Log("Partition: Invalid entry (BSD slice in non-MBR desc. sector)\n");
                    return false;
                }
                // In the MBR both base and offset are 0, so the slot's own number is already the
                // place on the disk. The slice is added before its contents.
                AddSlot(table, slot, i, slot.firstSector, true);
                if (!ScanBsdLabel(slot.firstSector)) {
                    return false;
                }
            } else {
                // The MBR may name several ordinary partitions, an extended boot record only one.
                if (table.depth != 0 && hasLogical) {
                    Log("Partition: Bad table format(multiple entries in non-MBR desc. sector)\n");
                    return false;
                }
                hasLogical = true;
                // Unlike a link, an ordinary partition counts from the record that names it: 63 in
                // a record at sector 22528 means sector 22591.
                AddSlot(table, slot, i, table.base + table.offset + slot.firstSector, false);
            }
        }
        return true;
    }

    bool ReadTable(uint64_t sector, Mbr* mbr) {
        // Near the end of the disk fewer sectors are asked for, so that the read isn't refused as
        // a whole. With an unknown capacity the full count is tried.
        const uint64_t count = mDisk.capacity > sector
                                   ? std::min(tableSectors, mDisk.capacity - sector)
                                   : tableSectors;
        std::vector<char> data;
        if (!mDisk.Read(sector, count, &data)) {
            Log("Partition:Failed to read the partition table at sector %lu.\n", sector);
            return false;
        }
        *mbr = LoadRecord<Mbr>(data.data());
        if (mbr->magic != mbrMagic) {
            Log("Partition:Invalid sector magic number.\n");
            return false;
        }
        // Each table is added once, before its slots, and at most one link is followed from it. So
        // the table's index in the list equals its depth, which AddSlot relies on for tableIndex.
        PartitionAddTable(mList, sector, data);
        return true;
    }

    // Links count from the start of the outermost extended partition.
    bool FollowLink(const Table& table, const MbrSlot& slot, uint8_t index) {
        // Offsets must grow strictly from record to record. Without this a link back to an earlier
        // record would be followed again and again, up to the depth limit.
        if (slot.firstSector <= table.offset) {
            Warning("Partition: Ignoring extended partition with invalid starting sector.\n");
            return true;
        }
        if (table.depth == maximumDepth) {
            Warning("Partition: Too many partitions. Ignoring additional extended partition.\n");
            return true;
        }
        AddSlot(table, slot, index, table.base + slot.firstSector, true);
        const auto depth = static_cast<uint8_t>(table.depth + 1);
        // The extended partition named in the MBR becomes the base for the rest of the chain;
        // deeper links change only the offset.
        return ScanTable(table.depth == 0 ? Table{slot.firstSector, 0, depth}
                                          : Table{table.base, slot.firstSector, depth});
    }

    bool ScanBsdLabel(uint64_t slice) {
        std::vector<char> sector;
        // The label is in the second sector of the slice.
        if (!mDisk.Read(slice + 1, 1, &sector)) {
            Log("Partition:Failed to read the BSD label at sector %lu.\n", slice + 1);
            return false;
        }
        const auto label = LoadRecord<BsdLabel>(sector.data());
        if (label.magic != bsdMagic || label.secondMagic != bsdMagic) {
            Log("Partition:Invalid slice magic number.\n");
            return false;
        }
        // The entries must fit in what the label leaves of its sector. Dividing the space, rather
        // than multiplying the count, keeps a huge count from overflowing.
        if (label.partitionCount > (sector.size() - sizeof label) / sizeof(BsdPartition)) {
            Log("Partition: Too many BSD partitions (%u)\n", label.partitionCount);
            return false;
        }
        for (uint32_t i = 0; i < label.partitionCount; i++) {
            const auto partition =
                LoadRecord<BsdPartition>(sector.data() + sizeof label + i * sizeof(BsdPartition));
            if (partition.type == 0) {
                continue;
            }
            // Offsets in the label count from the start of the disk, so one below the slice can't
            // belong to it.
            if (partition.offset < slice) {
                Warning("Partition: Ignoring BSD partition with invalid offset.\n");
                continue;
            }
            if (partition.size == 0) {
                Warning("Partition: Ignoring BSD partition with size 0.\n");
                continue;
            }
            // The table index and slot stay 0 and point to nothing, since the label's sector isn't
            // kept among the tables. Skipped entries use up no number.
            const PartitionEntry entry = {.number = mNextNumber++,
                                          .kind = PARTITION_BSD,
                                          .systemId = partition.type,
                                          .firstSector = partition.offset,
                                          .size = partition.size};
            PartitionAddEntry(mList, entry, &partition.type);
        }
        return true;
    }

    void AddSlot(const Table& table, const MbrSlot& slot, uint8_t index, uint64_t firstSector,
                 bool isContainer) {
        // In the MBR the number follows the slot, so empty slots leave gaps: a lone partition in
        // the third slot is number 3.
        const PartitionEntry entry = {.number = table.depth == 0 ? index + 1U : mNextNumber++,
                                      .container = isContainer,
                                      .bootIndicator = slot.bootIndicator,
                                      .kind = PARTITION_MBR,
                                      .systemId = slot.systemId,
                                      .firstSector = firstSector,
                                      .size = slot.size,
                                      .tableIndex = table.depth,
                                      .slot = index};
        PartitionAddEntry(mList, entry, &slot.systemId);
    }

    const PartitionDisk& mDisk;
    PartitionList* mList;
    // Numbers 1 to 4 belong to the slots of the MBR, even when those are empty. Everything found
    // deeper takes the next number in the order of discovery.
    uint32_t mNextNumber = 5;
};

// What kind of table there is. A protective MBR counts as one only when GPTs are to be ignored.
PartitionTableKind Probe(const PartitionDisk& disk, bool ignoreGPT) {
    if (!ignoreGPT && GptIsPresent(disk)) {
        return PARTITION_TABLE_GPT;
    }
    Mbr mbr;
    // A protective MBR without a GPT counts as no table, so that its placeholder entry isn't
    // reported as a partition.
    return disk.ReadMbr(&mbr) && (ignoreGPT || !PartitionIsProtective(mbr)) ? PARTITION_TABLE_MBR
                                                                            : PARTITION_TABLE_NONE;
}

// New entries were put in front, so that here the last one comes first.
void SortEntries(PartitionList* list) {
    std::vector<PartitionEntry*> entries;
    for (PartitionEntry* entry = list->entries; entry != nullptr; entry = entry->next) {
        entries.push_back(entry);
    }
    // Sorted backwards, because relinking at the front below reverses the order again. Entries
    // 2048 (size 100), 2048 (size 50) and 4096 are sorted as 4096, 2048/50, 2048/100 and end up as
    // 2048/100, 2048/50, 4096. Equal entries return to the order in which they were found.
    std::ranges::stable_sort(entries, [](const PartitionEntry* a, const PartitionEntry* b) {
        return a->firstSector != b->firstSector ? a->firstSector > b->firstSector
                                                : a->size < b->size;
    });
    list->entries = nullptr;
    for (PartitionEntry* entry : entries) {
        entry->next = list->entries;
        list->entries = entry;
    }
}

PartitionList* Scan(const PartitionDisk& disk, bool ignoreGPT) {
    // Must come before any read, since Holds divides by the sector size when the capacity is
    // unknown.
    if (!PartitionIsSectorSizeValid(disk.sectorSize)) {
        return nullptr;
    }
    // The list has to start zeroed: the add functions build on its null pointers and zero count.
    // Until release, the owner frees a partly filled list on each early return.
    OwnedPartitionList list(static_cast<PartitionList*>(UtilSafeCalloc0(1, sizeof(PartitionList))));
    list->kind = Probe(disk, ignoreGPT);
    const bool isValid = list->kind == PARTITION_TABLE_GPT   ? GptScan(disk, list.get())
                         : list->kind == PARTITION_TABLE_MBR ? MbrScan(disk, list.get()).Run()
                                                             : false;
    if (!isValid) {
        return nullptr;
    }
    SortEntries(list.get());
    return list.release();
}

}  // namespace

bool PartitionDisk::Holds(uint64_t first, uint64_t count) const {
    // Without a known capacity, what can be addressed in bytes.
    const uint64_t end = capacity != 0 ? capacity : INT64_MAX / sectorSize;
    // Compared without adding first and count, whose sum could wrap around. With 100 sectors, 3
    // from sector 98 are refused because 98 > 97.
    return count <= end && first <= end - count;
}

// A refused range leaves the buffer as it was; otherwise it is resized to exactly the sectors
// asked for, even if the read then fails.
bool PartitionDisk::Read(uint64_t first, uint64_t count, std::vector<char>* data) const {
    if (!Holds(first, count)) {
        return false;
    }
    data->resize(count * sectorSize);
    return read(context, first, count, data->data());
}

// False covers both a failed read and a wrong magic number; callers can't tell them apart.
bool PartitionDisk::ReadMbr(Mbr* mbr) const {
    std::vector<char> sector;
    if (!Read(0, 1, &sector)) {
        return false;
    }
    *mbr = LoadRecord<Mbr>(sector.data());
    return mbr->magic == mbrMagic;
}

bool PartitionIsProtective(const Mbr& mbr) {
    return std::ranges::any_of(mbr.slots,
                               [](const MbrSlot& slot) { return slot.systemId == protectiveId; });
}

bool PartitionIsExtendedId(uint32_t systemId) {
    return systemId == 0x05 || systemId == 0x0F || systemId == 0x85;
}

bool PartitionIsSectorSizeValid(uint32_t sectorSize) {
    if (sectorSize < 512 || sectorSize > 65536 || !std::has_single_bit(sectorSize)) {
        Log("Partition:Invalid sector size (%u)\n", sectorSize);
        return false;
    }
    return true;
}

// The array grows by one and may move, so pointers to its elements don't outlast a call.
void PartitionAddTable(PartitionList* list, uint64_t firstSector, const std::vector<char>& data) {
    list->tables = static_cast<PartitionTable*>(
        UtilSafeRealloc0(list->tables, (list->tableCount + 1) * sizeof(PartitionTable)));
    PartitionTable* table = &list->tables[list->tableCount++];
    table->firstSector = firstSector;
    DynBuf_Init(&table->data);
    DynBuf_SafeAppend(&table->data, data.data(), data.size());
}

void PartitionAddEntry(PartitionList* list, const PartitionEntry& entry, const void* typeData) {
    // Only GPT entries carry a structure; for the others the type data is the single byte of the
    // system id.
    const size_t size = entry.kind == PARTITION_GPT ? sizeof(PartitionGptData) : 1;
    auto* added = static_cast<PartitionEntry*>(UtilSafeMalloc0(sizeof(PartitionEntry)));
    *added = entry;
    // The entry gets its own copy, so callers may pass the address of a local. Whatever the given
    // entry had in typeData and next is replaced.
    added->typeData = memcpy(UtilSafeMalloc0(size), typeData, size);
    added->next = list->entries;
    list->entries = added;
}

PartitionList* Partition_Scan(PartitionReadFn read, void* context, uint64_t capacity,
                              uint32_t sectorSize) {
    return Scan({read, context, capacity, sectorSize}, false);
}

PartitionList* Partition_ScanIgnoreGPT(PartitionReadFn read, void* context, uint64_t capacity,
                                       uint32_t sectorSize) {
    return Scan({read, context, capacity, sectorSize}, true);
}

void Partition_FreeList(PartitionList* list) {
    if (list == nullptr) {
        return;
    }
    for (int32_t i = 0; i < list->tableCount; i++) {
        DynBuf_Destroy(&list->tables[i].data);
    }
    free(list->tables);
    for (PartitionEntry* entry = list->entries; entry != nullptr;) {
        // The link must be read before the entry that holds it is freed.
        PartitionEntry* next = entry->next;
        free(entry->typeData);
        free(entry);
        entry = next;
    }
    free(list);
}

PartitionTableKind Partition_Probe(PartitionReadFn read, void* context, uint64_t capacity,
                                   uint32_t sectorSize, bool ignoreGPT) {
    return PartitionIsSectorSizeValid(sectorSize)
               ? Probe({read, context, capacity, sectorSize}, ignoreGPT)
               : PARTITION_TABLE_NONE;
}

bool Partition_ReadDiskGUID(PartitionReadFn read, void* context, uint32_t sectorSize,
                            uint8_t guid[16]) {
    // Capacity 0 stands for unknown, as the caller gives none.
    const PartitionDisk disk = {read, context, 0, sectorSize};
    std::vector<char> sector;
    // The order matters: the sector size is checked before anything is read with it, and the
    // header is fetched only once a GPT has been found.
    if (!PartitionIsSectorSizeValid(sectorSize) || !GptIsPresent(disk) ||
        !disk.Read(1, 1, &sector)) {
        return false;
    }
    memcpy(guid, LoadRecord<GptHeader>(sector.data()).diskGuid.data(), sizeof(Guid));
    return true;
}

bool Partition_ReadDiskSignature(PartitionReadFn read, void* context, uint32_t sectorSize,
                                 uint32_t* signature) {
    if (!PartitionIsSectorSizeValid(sectorSize)) {
        return false;
    }
    Mbr mbr;
    // Only the magic number is checked, so a protective MBR yields its signature too.
    if (!PartitionDisk{read, context, 0, sectorSize}.ReadMbr(&mbr)) {
        Log("Partition:Invalid sector magic number.\n");
        return false;
    }
    *signature = mbr.diskSignature;
    return true;
}
