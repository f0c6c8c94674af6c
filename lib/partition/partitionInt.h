// What the files of the partition tables share.
#pragma once

#include <memory>
#include <vector>

#include "partition/partition.h"
#include "partition/partitionLayoutInt.h"

// What is read with an MBR, whose boot loader commonly fills the rest of its track. A GPT must fit.
constexpr uint64_t tableSectors = 63;

// A disk that is read through a function of the caller.
struct PartitionDisk {
    PartitionReadFn read;
    void* context;
    uint64_t capacity;  // in sectors, 0 when unknown
    uint32_t sectorSize;

    // Whether the disk can have these sectors.
    bool Holds(uint64_t first, uint64_t count) const;
    // Asks for no others: tables may name any.
    bool Read(uint64_t first, uint64_t count, std::vector<char>* data) const;
    // Sector 0, when it has the mark of an MBR.
    bool ReadMbr(Mbr* mbr) const;
};

// An MBR that only keeps systems that don't know GPT from taking the disk to be empty.
bool PartitionIsProtective(const Mbr& mbr);

// An extended partition, whose first sector holds a table of its own.
bool PartitionIsExtendedId(uint32_t systemId);

// Logs when not.
bool PartitionIsSectorSizeValid(uint32_t sectorSize);

struct PartitionListDeleter {
    void operator()(PartitionList* list) const {
        Partition_FreeList(list);
    }
};
using OwnedPartitionList = std::unique_ptr<PartitionList, PartitionListDeleter>;

// Both copy what they are given. Entries are put in order when all are there; the size of the type
// data follows from the kind.
void PartitionAddTable(PartitionList* list, uint64_t firstSector, const std::vector<char>& data);
void PartitionAddEntry(PartitionList* list, const PartitionEntry& entry, const void* typeData);
