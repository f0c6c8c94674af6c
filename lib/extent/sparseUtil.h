// The hosted sparse file and its older legacy form: what they look like on disk, how large their
// pieces are, and how these are read and written.
//
// A file holds a header, perhaps an embedded descriptor, two copies of a grain directory (GD) with
// its grain tables (GT), and grains: runs of sectors in the order in which they were first written.
// Everything is little-endian and counted in sectors of 512 bytes from the start of the file.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

#include "disk/diskLibError.h"
#include "object/objLib.h"

struct DiskLibExtentCreateParam;
struct SparseExtent;

constexpr uint32_t SPARSE_MAGIC = 0x4b454c50;
constexpr uint32_t SPARSE_LEGACY_MAGIC = 0x44574f43;
constexpr uint32_t SPARSE_MAX_VERSION = 3;

constexpr uint32_t SPARSE_FLAG_LINE_ENDS = 0x1;  // the header holds the line-end check
constexpr uint32_t SPARSE_FLAG_REDUNDANT = 0x2;  // the second copy of the tables is kept up
constexpr uint32_t SPARSE_FLAG_ZERO_GRAINS = 0x4;
constexpr uint32_t SPARSE_FLAG_COMPRESSED = 0x10000;
constexpr uint32_t SPARSE_FLAG_MARKERS = 0x20000;  // grains carry their own sector number
// From here on a reader that doesn't know a flag must refuse the file.
constexpr uint32_t SPARSE_INCOMPATIBLE_FLAGS = 0xFFFF0000;
constexpr uint32_t SPARSE_KNOWN_INCOMPATIBLE_FLAGS = 0x30000;

constexpr uint32_t SPARSE_GTE_ABSENT = 0;  // the parent decides
constexpr uint32_t SPARSE_GTE_ZERO = 1;    // MAGIC_GTE: zeros, where the header allows it

constexpr uint64_t SPARSE_IN_FOOTER = UINT64_MAX;  // as gdOffset: the footer has the real one
constexpr char SPARSE_LINE_ENDS[4] = {'\n', ' ', '\r', '\n'};

constexpr uint32_t SPARSE_MAX_GRAIN_SIZE = 65536;  // both in what this library accepts
constexpr uint32_t SPARSE_MAX_GTES_PER_GT = 65536;
constexpr uint64_t SPARSE_MAX_SECTOR = UINT32_MAX;  // the last that a table entry can name

constexpr uint32_t SPARSE_LEGACY_ROOT = 0x1;
constexpr uint32_t SPARSE_LEGACY_CHECKCAPABLE = 0x2;
constexpr uint32_t SPARSE_LEGACY_INCONSISTENT = 0x4;
constexpr uint32_t SPARSE_LEGACY_BIG = 0x8;
constexpr uint32_t SPARSE_LEGACY_VERSIONED = 0x10;
constexpr uint32_t SPARSE_LEGACY_MAX_GRAIN_SIZE = 128;
constexpr uint32_t SPARSE_LEGACY_MAX_COW_SIZE = 0x3FF800;  // sectors a file, unless it says more

#pragma pack(push, 1)

struct SparseHeader {
    uint32_t magicNumber;
    uint32_t version;
    uint32_t flags;
    uint64_t capacity;
    uint64_t grainSize;
    uint64_t descriptorOffset;  // 0, like the size, without an embedded descriptor
    uint64_t descriptorSize;
    uint32_t numGTEsPerGT;
    uint64_t rgdOffset;  // of the second copy; 0: there is none
    uint64_t gdOffset;
    uint64_t overHead;  // sectors before the first grain
    uint8_t uncleanShutdown;
    char lineEnds[4];
    uint16_t compressAlgorithm;
    uint8_t reserved[433];
};
static_assert(sizeof(SparseHeader) == 512);
static_assert(offsetof(SparseHeader, numGTEsPerGT) == 44);
static_assert(offsetof(SparseHeader, compressAlgorithm) == 77);

struct SparseLegacyHeader {
    uint32_t magicNumber;
    uint32_t version;
    uint32_t flags;
    uint32_t numSectors;
    uint32_t grainSize;
    uint32_t rootOffset;
    uint32_t numRootEntries;
    uint32_t freeSector;
    union {
        struct {
            uint32_t cylinders;
            uint32_t heads;
            uint32_t sectors;
        } root;
        struct {
            char parentFileName[1024];
            uint32_t parentGeneration;
        } child;
    };
    uint32_t generation;
    char name[60];
    char description[512];
    uint32_t savedGeneration;
    char driveType[8];
    uint32_t diskNum;
    uint32_t numDisks;
    uint32_t totalCylinders;  // these four with BIG only
    uint32_t totalHeads;
    uint32_t totalSectors;
    uint32_t totalCapacity;
    uint32_t sequenceNumber;
    uint32_t singleCOWDiskSize;
    uint32_t virtualHWVersion;
    uint32_t toolsVersion;
    uint8_t reserved[360];
};
static_assert(sizeof(SparseLegacyHeader) == 2048);
static_assert(offsetof(SparseLegacyHeader, generation) == 1060);
static_assert(offsetof(SparseLegacyHeader, driveType) == 1640);
static_assert(offsetof(SparseLegacyHeader, toolsVersion) == 1684);

#pragma pack(pop)

// Where the pieces of an open extent lie, taken from a header that was checked.
struct SparseLayout {
    uint64_t grainSize;  // in sectors, a power of two like the next
    uint32_t numGTEsPerGT;
    uint32_t grainShift;  // the logarithms of both
    uint32_t tableShift;
    uint32_t numGDEs;
    uint32_t gdSectors;
    uint32_t gtSectors;  // of one table, which fills whole sectors
    uint64_t gdOffset;
    uint64_t rgdOffset;  // 0: no second copy
    uint64_t overHead;
};

extern "C" {

// --- What kind of file this is. Both read through the handle.

// Without a handle the header is at the start of the buffer, which holds a sector at least. The
// offset and size of the embedded descriptor are in bytes and not checked; any result may be NULL.
bool SparseExtentIsSparseExtent(ObjHandle handle, uint64_t sector, const void* buffer,
                                size_t bufferSize, uint64_t* descriptorOffset,
                                uint64_t* descriptorSize, uint64_t* capacity);
// Which of how many files of its disk this is.
bool SparseExtentIsLegacyExtent(ObjHandle handle, uint32_t* diskNum, uint32_t* numDisks);
// Whether the room that a sparse extent's header names for the descriptor lies inside the file and
// touches nothing else in it, so that writing a descriptor there is safe.
bool SparseExtentIsDescriptorAreaValid(ObjHandle handle);

// --- Sizes

uint32_t SparseUtil_HdrNumSectors(void);
uint32_t SparseUtil_LegacyHdrNumSectors(void);
uint32_t SparseUtil_CalculateVersionGivenFlags(uint32_t flags);
uint64_t SparseUtil_NumGTEs(uint64_t sectors, uint64_t grainSize);
uint32_t SparseUtil_GTSizeInSectors(uint32_t entries);

// Of an extent that is to be created. Metadata is one copy of directory and tables.
uint64_t SparseUtil_NumGDEsFromEcp(const DiskLibExtentCreateParam* param);
uint64_t SparseUtil_GDSizeInSectorsFromEcp(const DiskLibExtentCreateParam* param);
uint64_t SparseUtil_GrainMetadataSizeInSectorsFromEcp(const DiskLibExtentCreateParam* param);
uint64_t SparseUtil_OverHeadSizeInSectorsFromEcp(const DiskLibExtentCreateParam* param);

uint32_t SparseUtil_NumGDEsFromExtent(const SparseExtent* extent);
uint32_t SparseUtil_GDSizeInSectorsFromExtent(const SparseExtent* extent);
uint64_t SparseUtil_GrainMetadataSizeInSectorsFromExtent(const SparseExtent* extent);
uint64_t SparseUtil_OverHeadSizeInSectorsFromExtent(const SparseExtent* extent);

// The entry for a table in the directory of a new area.
uint32_t SparseUtil_ComputeGDE(uint64_t areaStart, uint64_t gdSectors, uint64_t gtSectors,
                               uint64_t index);
uint32_t SparseUtil_GetGDIndex(uint64_t sector, const SparseLayout* layout);
uint32_t SparseUtil_GetGTIndex(uint64_t sector, const SparseLayout* layout);
// In the link.
uint64_t SparseUtil_GetLogicalSectorOffset(const SparseExtent* extent, uint32_t gdIndex,
                                           uint32_t gtIndex);

// --- Synchronous input and output. Offsets are in bytes.

// Any buffer will do, whatever the file's I/O needs.
DiskLibError SparseUtil_RWBlock(ObjHandle handle, size_t bytes, bool write, void* buffer,
                                uint64_t offset);
DiskLibError SparseUtil_RWIov(ObjHandle handle, size_t bytes, bool write,
                              const struct iovec* entries, uint32_t count, uint64_t offset);
// A whole directory of `gdSectors` sectors; a legacy file has only the first copy.
DiskLibError SparseUtil_RWGD(SparseExtent* extent, bool write, bool redundant, uint32_t* entries);
// Consecutive tables, each of `gtSectors` sectors.
DiskLibError SparseUtil_RWGT(SparseExtent* extent, bool write, uint64_t sector, uint32_t count,
                             uint32_t* entries);
DiskLibError SparseUtil_WriteHeader(SparseExtent* extent);
// Before the first change of a table or the first new grain. Failures are logged.
void SparseUtil_SetUnclean(SparseExtent* extent);
// One entry, on disk alone, in all copies that are kept up.
DiskLibError SparseUtil_WriteGTE(SparseExtent* extent, uint32_t gdIndex, uint32_t gtIndex,
                                 uint32_t value);
// In one of the two.
DiskLibError SparseUtil_WriteGTECopy(SparseExtent* extent, bool redundant, uint32_t gdIndex,
                                     uint32_t gtIndex, uint32_t value);

// Calls back for every entry of every table that covers the sectors, in order; a count of 0 means
// to the end. Tables are seen as the extent's I/O sees them; with `useCache` those read from disk
// stay in memory.
typedef void (*SparseUtilGTECallback)(SparseExtent* extent, uint32_t gdIndex, uint32_t gtIndex,
                                      const uint32_t* table, void* clientData);
DiskLibError SparseUtil_IterateOverGTEs(SparseExtent* extent, bool useCache, uint64_t startSector,
                                        uint64_t numSectors, SparseUtilGTECallback callback,
                                        void* clientData);
DiskLibError SparseUtil_IterateAllGTEs(SparseExtent* extent, bool useCache,
                                       SparseUtilGTECallback callback, void* clientData);

// --- For the log

void SparseUtil_DumpSparseHeader(const char* name, const SparseHeader* header);
void SparseUtil_DumpLegacyHeader(const char* name, const SparseLegacyHeader* header);
void SparseUtil_DumpGD(const uint32_t* entries, uint32_t count);
void SparseUtil_DumpGT(uint32_t gdIndex, uint32_t sector, const uint32_t* entries, uint32_t count);
void SparseUtil_DumpExtent(const SparseExtent* extent);  // nothing
// Prints the counters of sparse extents, of which there are none. Returns 0.
int sparse_StatsLog(uint32_t id, void (*print)(const char* format, ...), ...);
}
