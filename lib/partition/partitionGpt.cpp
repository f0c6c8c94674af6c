#include <algorithm>

#include "base/crc32.h"
#include "partition/partitionGptInt.h"
#include "platform/log.h"

namespace {

uint32_t HeaderCrc(const char* sector, uint32_t headerSize) {
    // The checksum's own place counts as zeros.
    constexpr char zeros[sizeof(uint32_t)] = {};
    constexpr size_t before = offsetof(GptHeader, headerCrc);
    constexpr size_t after = before + sizeof zeros;
    uint32_t crc = Crc32_ComputeStd(0, sector, before);
    crc = Crc32_ComputeStd(crc, zeros, sizeof zeros);
    return Crc32_ComputeStd(crc, sector + after, headerSize - after);
}

size_t ArraySize(const GptHeader& header) {
    return size_t{header.entryCount} * header.entrySize;
}

uint32_t ArrayCrc(const GptCopy& copy) {
    return Crc32_ComputeStd(0, copy.entries, ArraySize(copy.header));
}

bool HasSignature(const std::vector<char>& sector) {
    return memcmp(sector.data(), gptSignature, sizeof gptSignature) == 0;
}

bool Overlap(uint64_t first1, uint64_t last1, uint64_t first2, uint64_t last2) {
    return first1 <= last2 && first2 <= last1;
}

// Reads one copy into a new table of the list, the primary one together with the MBR before it.
bool ReadCopy(const PartitionDisk& disk, bool isPrimary, PartitionList* list) {
    const uint64_t lba = isPrimary ? 1 : disk.capacity - 1;
    const uint64_t ownSectors = isPrimary ? 2 : 1;
    std::vector<char> own;
    if (!disk.Read(lba + 1 - ownSectors, ownSectors, &own)) {
        return false;
    }
    GptHeader header;
    if (!GptReadHeader(disk, lba, own.data() + own.size() - disk.sectorSize, &header)) {
        return false;
    }
    const uint64_t arraySectors = GptArraySectors(header, disk.sectorSize);
    if (arraySectors > tableSectors - ownSectors) {
        Log("Partition:Insufficient memory to read the gpt partition table\n");
        return false;
    }
    std::vector<char> array;
    if (!disk.Read(header.arrayLba, arraySectors, &array)) {
        Log("Partition:Failed to read gpt partition table\n");
        return false;
    }
    if (!GptCopy{header, nullptr, array.data()}.IsArrayValid()) {
        return false;
    }
    if (isPrimary) {
        own.insert(own.end(), array.begin(), array.end());
        PartitionAddTable(list, 0, own);
    } else {
        array.insert(array.end(), own.begin(), own.end());
        PartitionAddTable(list, lba - arraySectors, array);
    }
    return true;
}

void AddEntries(const GptCopy& copy, PartitionList* list) {
    for (uint32_t i = 0; i < copy.header.entryCount; i++) {
        const GptEntry entry = copy.Entry(i);
        if (entry.type == unusedGuid) {
            continue;
        }
        const uint64_t size = entry.lastLba - entry.firstLba + 1;
        if (entry.lastLba < entry.firstLba || size == 0) {
            Warning("Partition: Ignoring GPT partition with invalid ending LBA.\n");
            continue;
        }
        PartitionGptData data;
        memcpy(data.typeGuid, entry.type.data(), sizeof data.typeGuid);
        memcpy(data.uniqueGuid, entry.unique.data(), sizeof data.uniqueGuid);
        data.attributes = entry.attributes;
        memcpy(data.name, entry.name, sizeof data.name);
        const PartitionEntry found = {.number = i + 1,
                                      .bootIndicator = entry.type == efiSystemGuid,
                                      .kind = PARTITION_GPT,
                                      .systemId = protectiveId,
                                      .firstSector = entry.firstLba,
                                      .size = size,
                                      .slot = static_cast<uint8_t>(i)};
        PartitionAddEntry(list, found, &data);
    }
}

}  // namespace

bool GptIsPresent(const PartitionDisk& disk) {
    std::vector<char> sector;
    if (!(disk.Read(1, 1, &sector) && HasSignature(sector)) &&
        !(disk.capacity != 0 && disk.Read(disk.capacity - 1, 1, &sector) && HasSignature(sector))) {
        return false;
    }
    Mbr mbr;
    if (!disk.ReadMbr(&mbr) || !PartitionIsProtective(mbr)) {
        Warning(
            "Partition:Warning: Disk has a valid GPT signature but the Protective MBR is not "
            "valid\n");
        return false;
    }
    return true;
}

bool GptScan(const PartitionDisk& disk, PartitionList* list) {
    constexpr char corrupt[] = "Partition:%s GPT partition table corrupt or unreadable\n";
    if (!ReadCopy(disk, true, list)) {
        Warning(corrupt, "Primary");
    }
    if (disk.capacity != 0 && !ReadCopy(disk, false, list)) {
        Warning(corrupt, "Secondary");
    }
    if (list->tableCount == 0) {
        Warning("Partition:Both Primary and Secondary GPT tables are corrupt\n");
        return false;
    }
    GptCopy copy;
    if (!copy.Open(list->tables[list->tableCount - 1], disk.sectorSize)) {
        return false;
    }
    AddEntries(copy, list);
    return true;
}

bool GptReadHeader(const PartitionDisk& disk, uint64_t lba, const char* sector, GptHeader* header) {
    constexpr uint32_t minimumArraySize = 16384;
    *header = LoadRecord<GptHeader>(sector);
    if (memcmp(header->signature, gptSignature, sizeof gptSignature) != 0) {
        return false;
    }
    if (header->headerSize < sizeof(GptHeader) || header->headerSize > disk.sectorSize) {
        Log("Partition:invalid GPT header size (%u)\n", header->headerSize);
        return false;
    }
    const uint32_t crc = HeaderCrc(sector, header->headerSize);
    if (crc != header->headerCrc) {
        Log("Partition:gpt header crc invalid origCrc=0x%x calculatedCrc=0x%x\n", header->headerCrc,
            crc);
        return false;
    }
    if (header->myLba != lba) {
        Log("Partition:invalid myLba 0x%lx in gpt hdr\n", header->myLba);
        return false;
    }
    if (header->entryCount == 0 || header->entryCount > 0x10000) {
        Log("Partition: invalid number of GPT partition entries (%u)\n", header->entryCount);
        return false;
    }
    if (header->entrySize < sizeof(GptEntry) || header->entrySize > 4096) {
        Log("Partition:invalid GPT partition entry size (%u)\n", header->entrySize);
        return false;
    }
    if (header->entryCount * header->entrySize < minimumArraySize) {
        Log("Partition:GPT entry array size (%u*%u) is less than minimum EFI size (%u)\n",
            header->entryCount, header->entrySize, minimumArraySize);
    }
    if (!disk.Holds(header->arrayLba, GptArraySectors(*header, disk.sectorSize))) {
        Log("Partition:invalid GPT partition table location (%lu)\n", header->arrayLba);
        return false;
    }
    return true;
}

void GptWriteHeader(GptHeader header, char* sector) {
    StoreRecord(sector, header);
    header.headerCrc = HeaderCrc(sector, header.headerSize);
    StoreRecord(sector, header);
}

uint64_t GptArraySectors(const GptHeader& header, uint32_t sectorSize) {
    return (ArraySize(header) + sectorSize - 1) / sectorSize;
}

bool GptAreTablesApart(const GptCopy& copy, const GptHeader& primary, const GptHeader& backup,
                       uint32_t sectorSize) {
    const uint64_t sectors = GptArraySectors(copy.header, sectorSize);
    const struct {
        uint64_t first;
        uint64_t last;
    } tables[] = {
        {0, primary.myLba},
        {primary.arrayLba, primary.arrayLba + sectors - 1},
        {backup.arrayLba, backup.arrayLba + sectors - 1},
        {backup.myLba, UINT64_MAX},  // nothing lies behind it
    };
    for (size_t i = 0; i < std::size(tables); i++) {
        if (!copy.IsFree(tables[i].first, tables[i].last)) {
            Log("Partition:a partition overlaps the GPT or the end of the disk\n");
            return false;
        }
        for (size_t j = 0; j < i; j++) {
            if (Overlap(tables[i].first, tables[i].last, tables[j].first, tables[j].last)) {
                Log("Partition:the parts of the GPT overlap\n");
                return false;
            }
        }
    }
    return true;
}

bool GptCopy::Open(const PartitionTable& table, uint32_t sectorSize) {
    const bool isPrimary = table.firstSector == 0;
    const size_t sectors = table.data.size / sectorSize;
    const size_t ownSectors = isPrimary ? 2 : 1;
    if (sectors <= ownSectors) {
        return false;
    }
    headerSector = table.data.data + (isPrimary ? 1 : sectors - 1) * sectorSize;
    entries = table.data.data + (isPrimary ? 2 * sectorSize : 0);
    const PartitionDisk disk = {.sectorSize = sectorSize};
    return GptReadHeader(disk, isPrimary ? 1 : table.firstSector + sectors - 1, headerSector,
                         &header) &&
           GptArraySectors(header, sectorSize) == sectors - ownSectors && IsArrayValid();
}

bool GptCopy::IsArrayValid() const {
    const uint32_t crc = ArrayCrc(*this);
    if (crc != header.arrayCrc) {
        Log("Partition:partition entry crc invalid. origCrc=0x%x calculated=0x%x\n",
            header.arrayCrc, crc);
        return false;
    }
    return true;
}

GptEntry GptCopy::Entry(uint32_t index) const {
    return LoadRecord<GptEntry>(entries + size_t{index} * header.entrySize);
}

void GptCopy::SetEntry(uint32_t index, const GptEntry& entry) {
    StoreRecord(entries + size_t{index} * header.entrySize, entry);
}

bool GptCopy::IsFree(uint64_t first, uint64_t last, uint32_t ignored) const {
    for (uint32_t i = 0; i < header.entryCount; i++) {
        const GptEntry entry = Entry(i);
        if (i != ignored && entry.type != unusedGuid && entry.firstLba <= entry.lastLba &&
            Overlap(first, last, entry.firstLba, entry.lastLba)) {
            return false;
        }
    }
    return true;
}

void GptCopy::Seal() {
    header.arrayCrc = ArrayCrc(*this);
    GptWriteHeader(header, headerSector);
}

bool GptPair::Open(const PartitionList& list, uint32_t sectorSize) {
    if (list.kind != PARTITION_TABLE_GPT || list.tableCount != 2) {
        return false;
    }
    GptCopy* copies[] = {&primary, &backup};
    for (int i = 0; i < 2; i++) {
        const PartitionTable& table = list.tables[i];
        data[i].assign(table.data.data, table.data.data + table.data.size);
        const PartitionTable own = {table.firstSector, {data[i].data(), data[i].size(), 0}};
        if (!copies[i]->Open(own, sectorSize)) {
            return false;
        }
    }
    return primary.header.entryCount == backup.header.entryCount &&
           primary.header.entrySize == backup.header.entrySize;
}

bool GptPair::HaveSameEntries() const {
    if (memcmp(primary.entries, backup.entries, ArraySize(primary.header)) != 0) {
        Log("Partition:the two copies of the GPT differ\n");
        return false;
    }
    return true;
}

bool GptPair::Write(uint32_t sectorSize, const PartitionWriter& write) {
    const auto writeCopy = [&](GptCopy* copy) {
        copy->Seal();
        return write(copy->header.arrayLba, GptArraySectors(copy->header, sectorSize),
                     copy->entries) &&
               write(copy->header.myLba, 1, copy->headerSector);
    };
    // One after the other, so that there is a valid copy at any time.
    if (!writeCopy(&primary)) {
        Log("Partition:Error writing updated primary GPT headers to disk.\n");
        return false;
    }
    memcpy(backup.entries, primary.entries, ArraySize(primary.header));
    if (!writeCopy(&backup)) {
        Log("Partition:Error writing updated secondary GPT headers to disk.\n");
        return false;
    }
    return true;
}
