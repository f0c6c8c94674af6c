// Space-efficient sparse files on the hypervisor's volumes. The kernel reads and writes their
// grains; this library makes the files, checks their headers and replays their journal.
//
// Offsets and sizes in a file count its units: sectors in version 2, blocks of 4 KiB in version 3.
// All numbers are little-endian.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

constexpr uint64_t SESPARSE_CONST_MAGIC = 0xCAFEBABE;
constexpr uint64_t SESPARSE_VOLATILE_MAGIC = 0xCAFECAFE;
constexpr uint64_t SESPARSE_JOURNAL_MAGIC = 0xDEAFC0DE;
constexpr uint64_t SESPARSE_TXN_MAGIC = 0xC0FFEE;
constexpr uint64_t SESPARSE_LARGEST_CAPACITY = uint64_t{1} << 46;  // bytes

enum SESparseRegionIndex : uint32_t {
    SESPARSE_VOLATILE_HEADER,
    SESPARSE_JOURNAL_HEADER,
    SESPARSE_JOURNAL,
    SESPARSE_GRAIN_DIRECTORY,
    SESPARSE_GRAIN_TABLES,
    SESPARSE_FREE_BITMAP,
    SESPARSE_BACK_MAP,
    SESPARSE_GRAINS,
    SESPARSE_NUM_REGIONS,
};

#pragma pack(push, 1)

// Also a run of units that a transaction writes.
struct SESparseRegion {
    uint64_t offset;
    uint64_t size;
};

struct SESparseConstHeader {
    uint64_t magic;
    uint32_t minorVersion;
    uint32_t majorVersion;
    uint64_t capacity;
    uint64_t grainSize;
    uint64_t grainTableSize;
    uint64_t flags;
    uint32_t metadataAlignment;  // the unit in bytes
    uint8_t reserved[28];
    SESparseRegion regions[SESPARSE_NUM_REGIONS];
    uint8_t reserved2[32];
};
static_assert(offsetof(SESparseConstHeader, majorVersion) == 12);
static_assert(offsetof(SESparseConstHeader, regions) == 80);
static_assert(sizeof(SESparseConstHeader) == 240);

struct SESparseVolatileHeader {
    uint64_t magic;
    uint64_t freeGTNumber;
    uint64_t nextTxnSeqNumber;
    uint64_t replayJournal;  // not 0: the journal may hold what isn't in its place yet
};
static_assert(sizeof(SESparseVolatileHeader) == 32);

struct SESparseJournalHeader {
    uint64_t magic;
    uint64_t txnSeqNumber;  // of the first transaction that still counts
    uint64_t version;
};
static_assert(sizeof(SESparseJournalHeader) == 24);

constexpr uint32_t SESPARSE_TXN_RUNS = 24;
constexpr uint32_t SESPARSE_SLOT_UNITS = 1 + SESPARSE_TXN_RUNS;  // the header, and its data

// Each slot of the journal holds a transaction: this, and the units that it writes.
struct SESparseTxnHeader {
    uint64_t magic;
    uint64_t version;
    uint64_t slotNumber;
    uint64_t size;  // in units, with this one
    uint64_t hash;
    uint64_t txnSeqNumber;
    uint64_t reserved;
    uint64_t timestamp;
    uint64_t reserved2[8];
    SESparseRegion runs[SESPARSE_TXN_RUNS];
};
static_assert(offsetof(SESparseTxnHeader, runs) == 128);
static_assert(sizeof(SESparseTxnHeader) == 512);

#pragma pack(pop)

// What the versions differ in; the rest follows from the unit.
struct SESparseVersion {
    uint32_t major;
    uint32_t minor;
    uint32_t unit;      // in bytes
    uint32_t minGrain;  // in units, like the next; also the default
    uint32_t maxGrain;

    uint64_t TableSize() const {
        return 32768 / unit;
    }
    // The first units of a file: the constant header and the volatile one.
    uint64_t HeaderBytes() const {
        return uint64_t{2} * unit;
    }
    bool IsGrainValid(uint64_t grain) const {
        return grain >= minGrain && grain <= maxGrain && std::has_single_bit(grain);
    }
};
constexpr SESparseVersion seSparseSectorVersion = {2, 1, 512, 8, 2048};
constexpr SESparseVersion seSparseBlockVersion = {3, 0, 4096, 1, 256};

const SESparseVersion* SESparseFindVersion(uint32_t major);  // NULL for unknown ones
// The one for a new file on a disk with such sectors.
const SESparseVersion* SESparseChooseVersion(uint32_t logicalSectorSize,
                                             uint32_t physicalSectorSize);

// Where everything lies in the file of a disk with that many sectors. `grainSize` is in sectors (0:
// the default), and becomes the one in units. FALSE when the format has no such file.
bool SESparseLayOut(const SESparseVersion* version, uint64_t capacity, uint64_t* grainSize,
                    SESparseRegion regions[SESPARSE_NUM_REGIONS]);
// Whether the headers fit each other and a file of that many bytes.
bool SESparseAreHeadersValid(const SESparseVersion* version, const SESparseConstHeader* header,
                             const SESparseVolatileHeader* volatileHeader, uint64_t fileSize);
