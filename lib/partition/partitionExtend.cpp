// Growing the last partition of a disk to the disk's end, for a file system that will grow into it.
#include <algorithm>

#include "partition/geometry.h"
#include "partition/partitionGptInt.h"
#include "platform/log.h"

namespace {

constexpr uint8_t ntfsId = 0x07;

// The start of a volume's boot record.
struct __attribute__((packed)) BootRecord {
    uint8_t jump[3];
    char fileSystem[8];
    uint8_t parameters[13];
    uint16_t sectorsPerTrack;
    uint16_t heads;
};
static_assert(sizeof(BootRecord) == 28 && offsetof(BootRecord, sectorsPerTrack) == 24);

struct Extension {
    PartitionDisk disk;
    PartitionWriter write;
    bool dryRun;
    bool restore;
    DynBuf* savedTable;
    // The partition, once it has its new size.
    uint32_t index;
    uint64_t size;
};

PartitionExtendResult ReadBootRecord(const PartitionDisk& disk, uint64_t sector,
                                     BootRecord* record) {
    std::vector<char> data;
    if (!disk.Read(sector, 1, &data)) {
        Log("Partition:Resize skipped; can't read volume boot record at sector %lu.\n", sector);
        return PARTITION_EXTEND_BAD_TABLE;
    }
    *record = LoadRecord<BootRecord>(data.data());
    if (memcmp(record->fileSystem, "NTFS", 4) != 0) {
        Log("Partition:Resize skipped because filesystem signature is not NTFS.\n");
        return PARTITION_EXTEND_UNSUPPORTED_PARTITION;
    }
    return PARTITION_EXTEND_DONE;
}

// Takes the table's contents from the caller's buffer, or puts them there.
bool SaveOrRestore(const Extension& extension, DynBuf* table) {
    DynBuf* saved = extension.savedTable;
    if (!extension.restore) {
        saved->size = 0;
        return DynBuf_Append(saved, table->data, table->size);
    }
    if (saved->size != table->size) {
        return false;
    }
    memcpy(table->data, saved->data, table->size);
    return true;
}

// The used entry that starts last, or the count when there is none.
uint32_t FindLast(const GptCopy& copy) {
    uint32_t last = copy.header.entryCount;
    uint64_t start = 0;
    for (uint32_t i = 0; i < copy.header.entryCount; i++) {
        const GptEntry entry = copy.Entry(i);
        if (entry.type != unusedGuid && entry.firstLba >= start) {
            last = i;
            start = entry.firstLba;
        }
    }
    return last;
}

PartitionExtendResult ExtendGpt(PartitionList* list, Extension* extension) {
    const uint32_t sectorSize = extension->disk.sectorSize;
    GptPair gpt;
    if (!gpt.Open(*list, sectorSize)) {
        Log("Partition:Partition List does not contain both GPT headers.\n");
        return PARTITION_EXTEND_BAD_TABLE;
    }
    // After a failed write they may differ: restoring mends that.
    if (!extension->restore && !gpt.HaveSameEntries()) {
        return PARTITION_EXTEND_BAD_TABLE;
    }
    const uint32_t index = FindLast(gpt.primary);
    if (index == gpt.primary.header.entryCount) {
        Log("Partition:Unable to find any partition entry.\n");
        return PARTITION_EXTEND_BAD_TABLE;
    }
    GptEntry entry = gpt.primary.Entry(index);
    if (entry.type != basicDataGuid) {
        Log("Partition:Skipped; unsupported for partition type.\n");
        return PARTITION_EXTEND_UNSUPPORTED_PARTITION;
    }
    BootRecord bootRecord;
    const PartitionExtendResult result =
        ReadBootRecord(extension->disk, entry.firstLba, &bootRecord);
    if (result != PARTITION_EXTEND_DONE) {
        return result;
    }

    if (!SaveOrRestore(*extension, &list->tables[0].data)) {
        return PARTITION_EXTEND_NOT_SAVED;
    }
    bool isChanged = extension->restore;
    if (extension->restore) {
        const uint64_t firstLba = entry.firstLba;
        if (!gpt.Open(*list, sectorSize) || index >= gpt.primary.header.entryCount ||
            gpt.primary.Entry(index).firstLba != firstLba) {
            return PARTITION_EXTEND_NOT_SAVED;
        }
        entry = gpt.primary.Entry(index);
    } else if (gpt.primary.header.lastUsableLba > entry.lastLba) {
        entry.lastLba = gpt.primary.header.lastUsableLba;
        gpt.primary.SetEntry(index, entry);
        isChanged = true;
    }
    if (!gpt.primary.IsFree(entry.firstLba, entry.lastLba, index) ||
        !GptAreTablesApart(gpt.primary, gpt.primary.header, gpt.backup.header, sectorSize)) {
        Log("Partition:Resize skipped; partitions overlap.\n");
        return PARTITION_EXTEND_BAD_TABLE;
    }
    if (isChanged && !extension->dryRun && !gpt.Write(sectorSize, extension->write)) {
        Log("Partition:Failed writing updated GPT headers during epilogue.\n");
        return PARTITION_EXTEND_WRITE_FAILED;
    }
    extension->index = index;
    extension->size = entry.lastLba - entry.firstLba + 1;
    return PARTITION_EXTEND_DONE;
}

// The slot that starts last, or 4 when all are empty.
uint32_t FindLast(const Mbr& mbr) {
    constexpr MbrSlot empty = {};
    uint32_t last = 4;
    for (uint32_t i = 0; i < 4; i++) {
        if (memcmp(&mbr.slots[i], &empty, sizeof empty) != 0 &&
            (last == 4 || mbr.slots[i].firstSector > mbr.slots[last].firstSector)) {
            last = i;
        }
    }
    return last;
}

// Whether another partition reaches into the last one, and so perhaps behind it.
bool IsOverlapped(const Mbr& mbr, uint32_t last) {
    for (uint32_t i = 0; i < 4; i++) {
        const MbrSlot& slot = mbr.slots[i];
        if (i != last && slot.systemId != 0 &&
            uint64_t{slot.firstSector} + slot.size > mbr.slots[last].firstSector) {
            return true;
        }
    }
    return false;
}

// Lets the partition end with the last whole cylinder of the disk. FALSE, with nothing changed,
// when it reaches that far already.
bool Grow(uint64_t capacity, uint32_t heads, uint32_t sectors, MbrSlot* slot) {
    const uint64_t cylinders = capacity / (uint64_t{heads} * sectors);
    const uint64_t end = cylinders * heads * sectors;
    if (end <= uint64_t{slot->firstSector} + slot->size) {
        return false;
    }
    slot->size = static_cast<uint32_t>(end - slot->firstSector);
    const uint64_t lastCylinder = std::min(cylinders - 1, uint64_t{1023});
    slot->end = {.head = static_cast<uint8_t>(heads - 1),
                 .sector = static_cast<uint8_t>(sectors | (lastCylinder >> 8) << 6),
                 .cylinder = static_cast<uint8_t>(lastCylinder)};
    return true;
}

PartitionExtendResult ExtendMbr(PartitionList* list, const Geometry& geometry,
                                Extension* extension) {
    constexpr uint64_t maximumSectors = 0xFFFFFFFF;
    const uint64_t tracks = uint64_t{geometry.cylinders} * geometry.heads;
    if (geometry.sectors != 0 && tracks > maximumSectors / geometry.sectors) {
        Log("Partition:Resize skipped because capacity > 2TB\n");
        return PARTITION_EXTEND_TOO_LARGE;
    }
    uint64_t capacity = tracks * geometry.sectors;
    if (extension->disk.capacity != 0) {
        capacity = std::min(capacity, extension->disk.capacity);
    }
    DynBuf* table = &list->tables[0].data;
    auto mbr = LoadRecord<Mbr>(table->data);
    const uint32_t index = FindLast(mbr);
    if (index == 4) {
        Log("Partition:Resize skipped because no partitions were found.\n");
        return PARTITION_EXTEND_NO_PARTITION;
    }
    MbrSlot* slot = &mbr.slots[index];
    if (slot->systemId != ntfsId) {
        Log("Partition:Resize skipped; unsupported for partition type %u.\n", slot->systemId);
        return PARTITION_EXTEND_UNSUPPORTED_PARTITION;
    }
    if (IsOverlapped(mbr, index)) {
        Log("Partition:Resize skipped; partitions overlap.\n");
        return PARTITION_EXTEND_BAD_TABLE;
    }
    BootRecord bootRecord;
    const PartitionExtendResult result =
        ReadBootRecord(extension->disk, slot->firstSector, &bootRecord);
    if (result != PARTITION_EXTEND_DONE) {
        return result;
    }
    const uint32_t heads = bootRecord.heads;
    const uint32_t sectors = bootRecord.sectorsPerTrack;
    if (heads == 0 || heads > 256 || sectors == 0 || sectors > 63) {
        Log("Partition:Resize skipped; the volume has %u heads and %u sectors per track.\n", heads,
            sectors);
        return PARTITION_EXTEND_UNSUPPORTED_PARTITION;
    }

    const uint32_t firstSector = slot->firstSector;
    if (!SaveOrRestore(*extension, table)) {
        return PARTITION_EXTEND_NOT_SAVED;
    }
    bool isChanged = true;
    if (extension->restore) {
        mbr = LoadRecord<Mbr>(table->data);
        if (mbr.magic != mbrMagic || slot->firstSector != firstSector) {
            return PARTITION_EXTEND_NOT_SAVED;
        }
    } else {
        isChanged = Grow(capacity, heads, sectors, slot);
        StoreRecord(table->data, mbr);
    }
    // The sectors behind the first one are not the table's: a partition may begin there.
    if (isChanged && !extension->dryRun && !extension->write(0, 1, table->data)) {
        Log("Partition:Failed writing updated MBR during epilogue.\n");
        return PARTITION_EXTEND_WRITE_FAILED;
    }
    extension->index = index;
    extension->size = slot->size;
    return PARTITION_EXTEND_DONE;
}

}  // namespace

PartitionExtendResult Partition_ExtendToFill(PartitionReadFn read, void* readContext,
                                             PartitionSizedWriteFn write, void* writeContext,
                                             uint32_t sectorSize, uint64_t capacity,
                                             const Geometry* geometry, bool dryRun, bool restore,
                                             DynBuf* savedTable, uint32_t* index,
                                             uint64_t* newSizeInBytes) {
    const OwnedPartitionList list(Partition_Scan(read, readContext, capacity, sectorSize));
    if (list == nullptr) {
        Log("Partition:Resize skipped; partition list not available.\n");
        return PARTITION_EXTEND_BAD_TABLE;
    }
    const auto writeSectors = [=](uint64_t sector, uint64_t count, const void* buffer) {
        return write(writeContext, sector, count, buffer, sectorSize);
    };
    Extension extension = {.disk = {read, readContext, capacity, sectorSize},
                           .write = writeSectors,
                           .dryRun = dryRun,
                           .restore = restore,
                           .savedTable = savedTable};
    PartitionExtendResult result;
    switch (list->kind) {
        case PARTITION_TABLE_MBR:
            result = ExtendMbr(list.get(), *geometry, &extension);
            break;
        case PARTITION_TABLE_GPT:
            result = ExtendGpt(list.get(), &extension);
            break;
        default:
            Log("Partition:Resize skipped; partition table not supported %u\n", list->kind);
            return PARTITION_EXTEND_UNSUPPORTED_TABLE;
    }
    switch (result) {
        case PARTITION_EXTEND_DONE:
            break;
        case PARTITION_EXTEND_WRITE_FAILED:
        case PARTITION_EXTEND_NOT_SAVED:
            Log("Partition:Resize skipped; failed to do epilogue.\n");
            return result;
        default:
            Log("Partition:Resize skipped; failed to do prologue.\n");
            return result;
    }
    if (index != nullptr) {
        *index = extension.index;
    }
    if (newSizeInBytes != nullptr) {
        *newSizeInBytes = extension.size * sectorSize;
    }
    return PARTITION_EXTEND_DONE;
}
