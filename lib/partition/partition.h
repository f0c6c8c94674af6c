// Partition tables: reading them, and changing them on the disk or in memory.
//
// Disks are reached through functions of the caller, in sectors of the size that the caller names;
// a size other than a power of two from 512 to 65536 is refused. Nothing is shared between calls: a
// list, and the disk during a call, belong to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "base/dynBuf.h"

struct Geometry;

extern "C" {

// Transfer whole sectors, and tell whether all of them were.
typedef bool (*PartitionReadFn)(void* context, uint64_t sector, uint64_t count, void* buffer);
typedef bool (*PartitionWriteFn)(void* context, uint64_t sector, uint64_t count,
                                 const void* buffer);
typedef bool (*PartitionSizedWriteFn)(void* context, uint64_t sector, uint64_t count,
                                      const void* buffer, uint32_t sectorSize);

enum PartitionTableKind : uint32_t {
    PARTITION_TABLE_MBR = 0,  // with its extended boot records and BSD labels
    PARTITION_TABLE_GPT = 1,
    PARTITION_TABLE_NONE = 2,  // only as the result of a probe
};

enum PartitionKind : uint32_t {
    PARTITION_MBR = 0,
    PARTITION_BSD = 1,
    PARTITION_GPT = 2,
};

// The type data of a GPT entry. GUIDs are in the byte order of the disk.
struct PartitionGptData {
    uint8_t typeGuid[16];
    uint8_t uniqueGuid[16];
    uint64_t attributes;
    uint16_t name[36];  // UTF-16, ended by 0 unless full
};
static_assert(sizeof(PartitionGptData) == 112);

struct PartitionEntry {
    uint32_t number;     // MBR slots 1 to 4, what they contain from 5 on; GPT index + 1
    uint32_t container;  // 1 for an area with a table of its own: extended partition, BSD slice
    uint32_t
        bootIndicator;  // 0x80 for the active one of an MBR, 1 for a GPT's EFI system partition
    PartitionKind kind;
    uint32_t systemId;     // of an MBR entry; the file system type of a BSD one; 0xEE for GPT
    uint64_t firstSector;  // counted from the start of the disk
    uint64_t size;         // in sectors
    uint8_t tableIndex;    // the table buffer with the entry's slot
    uint8_t slot;          // in that table; of a GPT only the low byte, `number` tells the whole
    PartitionEntry* next;
    void* typeData;  // PartitionGptData for GPT, else one byte with the system id
};

// The sectors of one table, as they were read.
struct PartitionTable {
    uint64_t firstSector;
    DynBuf data;
};

// Of an MBR, one table for it and one for each extended boot record. Of a GPT, the primary copy
// (sectors 0 and 1 and the entry array) and the backup copy (entry array and header), as far as
// they are valid.
struct PartitionList {
    int32_t tableCount;
    PartitionTable* tables;
    PartitionTableKind kind;
    PartitionEntry* entries;  // by first sector, the larger of two that share it first
};

// --- Reading. A capacity of 0 means unknown; the backup copy of a GPT isn't looked for then.

// NULL without a valid table. The entries are as the disk has them: they may overlap or lie outside
// the disk. The list is freed with Partition_FreeList.
PartitionList* Partition_Scan(PartitionReadFn read, void* context, uint64_t capacity,
                              uint32_t sectorSize);
PartitionList* Partition_ScanIgnoreGPT(PartitionReadFn read, void* context, uint64_t capacity,
                                       uint32_t sectorSize);
void Partition_FreeList(PartitionList* list);

PartitionTableKind Partition_Probe(PartitionReadFn read, void* context, uint64_t capacity,
                                   uint32_t sectorSize, bool ignoreGPT);
// FALSE without a primary GPT header, or without an MBR.
bool Partition_ReadDiskGUID(PartitionReadFn read, void* context, uint32_t sectorSize,
                            uint8_t guid[16]);
bool Partition_ReadDiskSignature(PartitionReadFn read, void* context, uint32_t sectorSize,
                                 uint32_t* signature);

// --- What an entry is

const char* Partition_GetSysName(const PartitionEntry* entry);
const char* Partition_Type2String(uint32_t kind);
// FALSE for entries other than GPT ones.
bool Partition_GetSysGuid(const PartitionEntry* entry, uint8_t guid[16]);
bool Partition_IsExtended(const PartitionEntry* entry);
void Partition_Display(FILE* stream, bool skipContainers, const PartitionEntry* first);

// --- Changing. A table that isn't sound is left alone.

// Marks the partition as hidden in the list's tables, not on the disk. FALSE, with nothing changed,
// for BSD entries and for an entry that the tables don't have.
bool Partition_Hide(PartitionList* list, const PartitionEntry* entry, uint32_t sectorSize);

// Adds a partition to a GPT on the disk; of the entry, the place, size and type data count. Then
// *list is freed and replaced by what the disk has now. After a failure it is as it was.
bool Partition_Insert(PartitionList** list, const PartitionEntry* entry, uint32_t sectorSize,
                      PartitionReadFn read, void* readContext, PartitionWriteFn write,
                      void* writeContext);

// Moves a GPT's backup copy to the end of a disk whose capacity changed. TRUE also for a disk
// without a GPT; `rewritten`, unless NULL, tells whether there was one.
bool Partition_RewriteGptHeaders(PartitionReadFn read, void* readContext, PartitionWriteFn write,
                                 void* writeContext, uint32_t sectorSize, uint64_t newCapacity,
                                 bool* rewritten);

enum PartitionExtendResult : uint32_t {
    PARTITION_EXTEND_DONE = 0,
    PARTITION_EXTEND_WRITE_FAILED = 1,
    PARTITION_EXTEND_BAD_TABLE = 2,  // or none, or a disk that can't be read
    PARTITION_EXTEND_NO_PARTITION = 3,
    PARTITION_EXTEND_UNSUPPORTED_TABLE = 4,
    PARTITION_EXTEND_UNSUPPORTED_PARTITION = 5,
    PARTITION_EXTEND_TOO_LARGE = 6,  // an MBR reaches 2 TB
    PARTITION_EXTEND_NOT_SAVED = 7,  // the table could not be saved or restored
};

// Grows the table entry of the last partition, which must hold NTFS, to the end of the disk; it
// never shrinks one. The table as it was goes to `savedTable`, an initialised buffer. With
// `restore`, what an earlier call saved there is put back instead. A dry run writes nothing to the
// disk. The slot or entry index and the partition's new size are stored on success, unless NULL.
PartitionExtendResult Partition_ExtendToFill(PartitionReadFn read, void* readContext,
                                             PartitionSizedWriteFn write, void* writeContext,
                                             uint32_t sectorSize, uint64_t capacity,
                                             const Geometry* geometry, bool dryRun, bool restore,
                                             DynBuf* savedTable, uint32_t* index,
                                             uint64_t* newSizeInBytes);
}
