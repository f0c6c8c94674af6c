// Hiding a partition in memory, adding one to a disk's GPT, and moving a GPT's backup copy.
#include "partition/partitionGptInt.h"
#include "platform/log.h"

namespace {

void HideSlot(char* sector, int index) {
    auto mbr = LoadRecord<Mbr>(sector);
    mbr.slots[index].systemId = hiddenId;
    mbr.slots[index].bootIndicator = 0;
    StoreRecord(sector, mbr);
}

bool HideInMbr(const PartitionList& list, const PartitionEntry& entry) {
    if (entry.tableIndex >= list.tableCount || entry.slot >= 4) {
        return false;
    }
    HideSlot(list.tables[entry.tableIndex].data.data, entry.slot);
    return true;
}

bool HideInGpt(const PartitionList& list, const PartitionEntry& entry, uint32_t sectorSize) {
    const uint32_t index = entry.number - 1;
    std::vector<GptCopy> copies(list.tableCount);
    for (int32_t i = 0; i < list.tableCount; i++) {
        if (!copies[i].Open(list.tables[i], sectorSize) || index >= copies[i].header.entryCount) {
            return false;
        }
    }
    for (GptCopy& copy : copies) {
        GptEntry hidden = copy.Entry(index);
        hidden.type = hiddenGuid;
        copy.SetEntry(index, hidden);
        copy.Seal();
    }
    // The MBR may show some of the partitions too.
    if (list.tables[0].firstSector == 0) {
        char* sector = list.tables[0].data.data;
        const auto mbr = LoadRecord<Mbr>(sector);
        for (int i = 0; i < 4; i++) {
            if (mbr.slots[i].firstSector == entry.firstSector && mbr.slots[i].size == entry.size) {
                HideSlot(sector, i);
                break;
            }
        }
    }
    return true;
}

// The first unused entry, or the count when there is none.
uint32_t FindUnused(const GptCopy& copy) {
    uint32_t index = 0;
    while (index < copy.header.entryCount && copy.Entry(index).type != unusedGuid) {
        index++;
    }
    return index;
}

// Puts the partition into this copy. The last two usable sectors stay free.
bool AddToGpt(const PartitionEntry& entry, GptCopy* gpt) {
    const GptHeader& header = gpt->header;
    const uint64_t first = entry.firstSector;
    if (entry.size == 0 || first < header.firstUsableLba || first >= header.lastUsableLba ||
        entry.size >= header.lastUsableLba - first) {
        Log("Partition:proposed partition does not fit into the disk.\n");
        return false;
    }
    const uint64_t last = first + entry.size - 1;
    if (!gpt->IsFree(first, last)) {
        Log("Partition:proposed partition would overlay an existing partition.\n");
        return false;
    }
    const uint32_t index = FindUnused(*gpt);
    if (index == header.entryCount) {
        Log("Partition:did not find an unused partition entry for new partition.\n");
        return false;
    }
    const auto* data = static_cast<const PartitionGptData*>(entry.typeData);
    GptEntry added = {.firstLba = first, .lastLba = last, .attributes = data->attributes};
    memcpy(added.type.data(), data->typeGuid, sizeof added.type);
    memcpy(added.unique.data(), data->uniqueGuid, sizeof added.unique);
    memcpy(added.name, data->name, sizeof added.name);
    gpt->SetEntry(index, added);
    return true;
}

}  // namespace

bool Partition_Hide(PartitionList* list, const PartitionEntry* entry, uint32_t sectorSize) {
    switch (entry->kind) {
        case PARTITION_MBR:
            return HideInMbr(*list, *entry);
        case PARTITION_GPT:
            return PartitionIsSectorSizeValid(sectorSize) && HideInGpt(*list, *entry, sectorSize);
        default:
            return false;
    }
}

bool Partition_Insert(PartitionList** list, const PartitionEntry* entry, uint32_t sectorSize,
                      PartitionReadFn read, void* readContext, PartitionWriteFn write,
                      void* writeContext) {
    if ((*list)->kind != PARTITION_TABLE_GPT) {
        Log("Partition:partition table type not yet implemented for Insert\n");
        return false;
    }
    GptPair gpt;
    if (!PartitionIsSectorSizeValid(sectorSize) || !gpt.Open(**list, sectorSize)) {
        Log("Partition:PartitionList does not contain both GPT headers\n");
        return false;
    }
    if (!gpt.HaveSameEntries() || !AddToGpt(*entry, &gpt.primary) ||
        !GptAreTablesApart(gpt.primary, gpt.primary.header, gpt.backup.header, sectorSize)) {
        return false;
    }
    const auto writeSectors = [&](uint64_t sector, uint64_t count, const void* buffer) {
        return write(writeContext, sector, count, buffer);
    };
    if (!gpt.Write(sectorSize, writeSectors)) {
        Log("Partition:Could not persist the header changes.\n");
        return false;
    }
    PartitionList* changed =
        Partition_Scan(read, readContext, gpt.backup.header.myLba + 1, sectorSize);
    if (changed == nullptr) {
        Log("Partition:Error: partition list fail after Partition_Insert, disk corrupted?\n");
        return false;
    }
    Partition_FreeList(*list);
    *list = changed;
    return true;
}

bool Partition_RewriteGptHeaders(PartitionReadFn read, void* readContext, PartitionWriteFn write,
                                 void* writeContext, uint32_t sectorSize, uint64_t newCapacity,
                                 bool* rewritten) {
    if (rewritten != nullptr) {
        *rewritten = false;
    }
    if (!PartitionIsSectorSizeValid(sectorSize)) {
        return false;
    }
    const PartitionDisk disk = {read, readContext, newCapacity, sectorSize};
    std::vector<char> sector;
    if (!GptIsPresent({read, readContext, 0, sectorSize})) {
        // A disk that can't be read may well have one.
        return newCapacity < 2 || disk.Read(0, 2, &sector);
    }

    GptCopy gpt;
    if (!disk.Read(1, 1, &sector) || !GptReadHeader(disk, 1, sector.data(), &gpt.header)) {
        Log("Partition:Failed reading primary GPT header.\n");
        return false;
    }
    const uint64_t arraySectors = GptArraySectors(gpt.header, sectorSize);
    std::vector<char> array;
    if (!disk.Read(gpt.header.arrayLba, arraySectors, &array)) {
        Log("Partition:Failed reading primary partition table.\n");
        return false;
    }
    gpt.entries = array.data();
    if (!gpt.IsArrayValid()) {
        return false;
    }

    GptHeader primary = gpt.header;
    primary.alternateLba = newCapacity - 1;
    primary.lastUsableLba = newCapacity - 2 - arraySectors;
    GptHeader backup = primary;
    backup.myLba = primary.alternateLba;
    backup.alternateLba = primary.myLba;
    backup.arrayLba = primary.lastUsableLba + 1;
    if (primary.firstUsableLba > primary.lastUsableLba ||
        !GptAreTablesApart(gpt, primary, backup, sectorSize)) {
        Log("Partition:The GPT doesn't fit a disk of %lu sectors.\n", newCapacity);
        return false;
    }

    // The backup copy first, so that the primary one never names a copy that isn't there.
    GptWriteHeader(backup, sector.data());
    if (!write(writeContext, backup.myLba, 1, sector.data())) {
        Log("Partition:Failed writing backup GPT header.\n");
        return false;
    }
    if (!write(writeContext, backup.arrayLba, arraySectors, array.data())) {
        Log("Partition:Failed writing backup partition table.\n");
        return false;
    }
    GptWriteHeader(primary, sector.data());
    if (!write(writeContext, primary.myLba, 1, sector.data())) {
        Log("Partition:Failed writing primary GPT header.\n");
        return false;
    }
    if (rewritten != nullptr) {
        *rewritten = true;
    }
    return true;
}
