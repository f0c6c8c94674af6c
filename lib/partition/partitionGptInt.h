// GPTs: their two copies, and the checks that each must pass before anything relies on it.
#pragma once

#include <functional>

#include "partition/partitionInt.h"

// Whether the disk has the header of a GPT, at either end, and an MBR that protects it.
bool GptIsPresent(const PartitionDisk& disk);
// Reads both copies, as far as they are valid, and the entries.
bool GptScan(const PartitionDisk& disk, PartitionList* list);

// Takes a header from its sector when it is sound and its entry array lies on the disk.
bool GptReadHeader(const PartitionDisk& disk, uint64_t lba, const char* sector, GptHeader* header);
// Puts it back with its checksum.
void GptWriteHeader(GptHeader header, char* sector);
uint64_t GptArraySectors(const GptHeader& header, uint32_t sectorSize);

// One copy of a GPT, in memory that belongs to somebody else.
struct GptCopy {
    GptHeader header;
    char* headerSector;
    char* entries;

    // Finds the copy in the sectors of a list's table. FALSE when no valid one is there.
    bool Open(const PartitionTable& table, uint32_t sectorSize);
    bool IsArrayValid() const;

    GptEntry Entry(uint32_t index) const;
    void SetEntry(uint32_t index, const GptEntry& entry);
    // Whether no partition, that of `ignored` apart, has one of these sectors.
    bool IsFree(uint64_t first, uint64_t last, uint32_t ignored = UINT32_MAX) const;

    // Brings the checksums up to date and the header into its sector.
    void Seal();
};

// Whether tables at the places that the two headers name leave one another and all partitions
// alone. Nothing is written to a disk before this was asked.
bool GptAreTablesApart(const GptCopy& copy, const GptHeader& primary, const GptHeader& backup,
                       uint32_t sectorSize);

using PartitionWriter = std::function<bool(uint64_t sector, uint64_t count, const void* buffer)>;

// Both copies of a list's GPT, to be changed in the primary one and written to the disk. The list
// itself stays as it is.
struct GptPair {
    std::vector<char> data[2];
    GptCopy primary;
    GptCopy backup;

    // FALSE when a copy is missing, or when the two have room for different entries.
    bool Open(const PartitionList& list, uint32_t sectorSize);
    // Logs when not. To write one over the other might then lose partitions.
    bool HaveSameEntries() const;
    // Writes the entries of the primary copy to both places.
    bool Write(uint32_t sectorSize, const PartitionWriter& write);
};
