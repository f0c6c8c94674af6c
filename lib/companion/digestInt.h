// What the files of the digests share.
#pragma once

#include <string>

#include "base/bitVector.h"
#include "companion/digestLib.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibInt.h"

#define DIGEST_LOG(level, format, ...) \
    Log_Level(level, "DIGESTLIB-FILE : %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

constexpr uint32_t DIGEST_MAGIC = 0xDCC0DEDC;
constexpr uint64_t DIGEST_HEADER_SECTORS = 8;
constexpr uint64_t DIGEST_BITS_PER_SECTOR = DISKLIB_SECTOR_SIZE * 8;

// Positions are sectors of the digest disk.
struct __attribute__((packed)) DigestHeader {
    uint32_t magic;
    uint32_t blockSize;  // of data, like all that isn't said to be of the digest
    uint32_t numBlocks;
    uint32_t coveredSectors;
    uint32_t contentId;  // of the disk whose data the hashes belong to
    uint8_t hashAlgorithm;
    uint8_t formatVersion;
    uint8_t entrySize;
    uint8_t valid;  // 0 while hashes are written
    uint8_t sector0Saved;
    uint8_t collisionMode;
    uint8_t reserved1[2];
    uint32_t numJournalBits;
    uint32_t journalCoverage;
    uint64_t firstCoveredSector;  // always 0
    uint64_t journalBitmapSector;
    uint64_t hashBitmapSector;
    uint64_t hashAreaSector;
    uint64_t hashBitmapSectors;
    uint64_t journalBitmapSectors;
    uint32_t hashBitmapBytes;
    uint32_t journalBitmapBytes;
    uint64_t hashBufferSectors;
    uint64_t hashSectorsPerJournalBit;
    uint8_t sector0Copy[DISKLIB_SECTOR_SIZE];
    uint8_t reserved2[17];
    uint8_t configReserved;
    uint32_t sectorSize;
    uint8_t reserved3[3454];

    uint32_t BlockSectors() const {
        return blockSize / DISKLIB_SECTOR_SIZE;
    }
    uint32_t BlocksPerChunk() const {
        return journalCoverage / blockSize;
    }
};
static_assert(offsetof(DigestHeader, sector0Copy) == 108);
static_assert(offsetof(DigestHeader, sectorSize) == 638);
static_assert(sizeof(DigestHeader) == DIGEST_HEADER_SECTORS * DISKLIB_SECTOR_SIZE);

struct DigestLibFile {
    DigestHeader header = {};  // as it was last read or written
    DiskLibHandle dataDisk = nullptr;
    DiskLibHandle digestDisk = nullptr;  // NULL after a rebuild that failed
    // As far as they were read. Hashes that the journal names aren't valid in the first.
    OwnedBitVector hashBitmap;
    OwnedBitVector journalBitmap;
    uint64_t digestCapacity = 0;
    std::string digestPath;
    std::string parentPath;  // of a child whose parents are open
    bool isChild = false;
    DiskLibOpenFlags digestOpenFlags = 0;
    uint32_t linkFlags = 0;
    uint32_t dataGrain = 1;
    DiskLibCreateType dataCreateType = 0;
    bool onBrel = false;
    bool syncHeld = false;
    bool lastSyncValid = false;

    bool HasIO() const {
        return (digestOpenFlags & OPEN_NOIO) == 0 && digestDisk != nullptr;
    }
    bool IsReadOnly() const {
        return (digestOpenFlags & OPEN_RDONLY) != 0;
    }
};

// --- digestFormat.cpp

void DigestLibGetVersionParams(DigestVersionParams* version);
// The kernel's options. FALSE when there are none that make sense for this version.
bool DigestLibGetConfigOptions(DigestConfigOptions* options, uint8_t formatVersion);
// Whether a caller's options do.
bool DiskLibVerifyDigestOptions(const DigestConfigOptions* options);
// Whether the hashes of a chunk fill whole sectors, without which a digest can't be made.
bool DigestFillsSectors(const DigestConfigOptions* options, uint8_t formatVersion);
DigestHeader DigestMakeHeader(const DigestConfigOptions& options,
                              const DigestVersionParams& version, uint64_t capacity);
// Places everything for this capacity. The header has its options.
void DigestLayOut(DigestHeader* header, uint64_t capacity);
DigestConfigOptions DigestOptionsOf(const DigestHeader& header);
DigestVersionParams DigestVersionOf(const DigestHeader& header);
// Everything that uses a header relies on this.
bool DigestIsSound(const DigestHeader& header, uint64_t digestCapacity);

// --- digestFile.cpp

// Opens the disk of a digest, for which no digest of its own is looked for.
DiskLibError DigestOpenDisk(const char* path, DiskLibOpenFlags flags, uint32_t linkFlags,
                            DiskLibHandle* disk, OwnedDiskLibInfo* info);
// Whether it is a disk that says that it is a digest. Only those are ever deleted.
bool DigestIsDigest(const char* path);
DiskLibError DigestMarkDisk(const char* path);
// Makes the digest of a child disk on top of its parent's.
DiskLibError DigestCreateChild(const char* path, const char* parentPath, DiskLibCreateType dataType,
                               uint32_t dataGrain);
// The disk may have another size now.
DigestLibError DigestReopen(DigestLibFile* digest);
DigestLibError DigestReadHeader(const DigestLibFile* digest, DigestHeader* header);
// Writes the header with this valid byte. One that is valid comes after everything else.
DigestLibError DigestWriteHeader(DigestLibFile* digest, uint8_t valid);
// Whether the hashes belong to the data that the disk has now.
bool DigestIsCurrent(const DigestLibFile* digest);
DigestLibError DigestReadJournal(DigestLibFile* digest);
// Reads the journal, and the other bitmap if it isn't there.
DigestLibError DigestLibInitBitmaps(DigestLibFile* digest);
// The hashes of these chunks aren't valid any more.
void DigestDropChunks(DigestLibFile* digest, const BitVector* chunks);
DigestLibError DigestWriteBitmap(const DigestLibFile* digest, const BitVector* bits,
                                 uint64_t sector);
DigestLibError DigestLibZeroBitmaps(DigestLibFile* digest);
DigestLibError DigestSync(const DigestLibFile* digest);

// --- digestHashing.cpp

// Writes down that the hashes of chunks aren't valid that the journal names, and clears that. With
// `merge` the same for all chunks that the data disk holds itself. The header is left to the
// caller; `any`: it has to be written.
DigestLibError DigestLibFileProcessJournal(DigestLibFile* digest, bool merge, bool* any);
// As DigestLibInitBitmaps, but no hash of other data counts as valid.
DigestLibError DigestLoadHashes(DigestLibFile* digest);
