// Digests: disks that hold a hash of each block of another disk.
//
// A digest is an ordinary disk with a header, a bit for each hash that tells whether it is valid, a
// journal with a bit for each chunk of data that was written behind the library's back, and the
// hashes. That of a child disk is a child itself. Hosts use digests by way of their disks
// (companion/diskLibDigest.h). One thread at a time.
#pragma once

#include <cstdint>

#include "disk/diskLib.h"

struct BitVector;
struct DigestHeader;
struct DigestLibFile;  // an open digest

typedef uint32_t DigestLibError;
constexpr DigestLibError DIGESTLIB_SUCCESS = 0;
constexpr DigestLibError DIGESTLIB_MEMORY = 1;
constexpr DigestLibError DIGESTLIB_IO = 2;
constexpr DigestLibError DIGESTLIB_CRYPTO = 3;
constexpr DigestLibError DIGESTLIB_FAILED = 4;
constexpr DigestLibError DIGESTLIB_CANCELLED = 5;
constexpr DigestLibError DIGESTLIB_FILENOTFOUND = 6;
constexpr DigestLibError DIGESTLIB_DISKLIB = 7;
constexpr DigestLibError DIGESTLIB_INVALID = 8;
constexpr DigestLibError DIGESTLIB_TOOLARGE = 9;
constexpr DigestLibError DIGESTLIB_UNKNOWN = 10;

constexpr uint8_t DIGEST_SHA1 = 1;
constexpr uint8_t DIGEST_SHA256 = 2;

constexpr uint64_t DIGEST_MAX_CAPACITY = 0x40000000;  // sectors of data

extern "C" {

struct DigestConfigOptions {
    uint32_t journalCoverage;  // bytes of data that a bit of the journal stands for: a chunk
    uint32_t blockSize;        // bytes of data that a hash stands for
    uint8_t hashAlgorithm;
    uint8_t collisionEnabled;  // keep the hashes of both algorithms
    uint8_t reserved1;
    uint8_t reserved2;
};

struct DigestVersionParams {
    uint8_t formatVersion;  // 1, or 3 for regions that let the disk grow without moving anything
    uint32_t sectorSize;
};

// Freed with DigestLib_DigestFreeInfo.
struct DiskLibDigestInfo {
    uint32_t blockSize;
    uint32_t journalCoverage;
    uint32_t numBlocks;
    uint32_t validHashes;
    uint32_t entrySize;  // of a hash, in bytes
    uint32_t contentId;  // of the data that the hashes belong to
    char* digestFileName;
    char* dataFileName;
    uint8_t formatVersion;
    uint8_t collisionMode;
    uint8_t incomplete;
    uint8_t firstCoveredLow;
    uint64_t journalBitmapSector;
    uint64_t hashBitmapSector;
    uint64_t hashAreaSector;
};

// A block whose data isn't what its hash says.
struct DigestDiskError {
    uint64_t sector;
    char* stored;  // both in hexadecimal digits
    char* computed;
};

const char* DigestLibError_ToMsgString(DigestLibError error);  // localisable
const char* DigestLibError_ToString(DigestLibError error);

// --- Configuration. Without the hypervisor kernel's options there are no digests.

bool DigestLib_KSOGetConfigOptions(DigestConfigOptions* options);
DigestLibError DigestLib_GetDefaultConfigOptions(DigestConfigOptions* options);
DigestLibError DigestLib_GetHostDigestVersion(uint32_t* version);
DigestLibError DigestLib_DigestGetFormatVersion(const DigestHeader* header, uint32_t* version);
// What capacity a new digest needs. Without options the kernel's count.
DigestLibError DigestLib_FileGetCreateSize(uint64_t dataCapacity,
                                           const DigestConfigOptions* options,
                                           const DigestVersionParams* version, uint64_t* sectors);

// --- Opening and closing. The data disk stays the caller's and must be open all the time.

// No digest, but a success, for a disk that is opened without its filters.
DigestLibError DigestLib_FileOpen(const DiskLibOpenParam* request, DiskLibHandle dataDisk,
                                  DiskLibCreateType dataCreateType, uint32_t dataGrain,
                                  DigestLibFile** digest);
// For a new digest disk: gives it a header, with `create` FALSE by way of its parent's. Then all
// hashes of the parent hold but those of chunks that the data disk has written.
DigestLibError DigestLib_FileInit(const char* path, const DigestConfigOptions* options,
                                  const DigestVersionParams* version, uint64_t dataCapacity,
                                  bool create, uint32_t dataCid, DiskLibHandle dataDisk,
                                  DigestLibFile** digest);
// For a digest whose header wasn't read, as several hosts write to the disk.
DigestLibError DigestLib_InitAsMultiWriter(DiskLibHandle dataDisk, DigestLibFile* digest,
                                           DiskLibOpenFlags dataFlags);
// For new flags of the data disk, as DiskLib_SetOpenFlags takes them.
DiskLibError DigestLib_SetOpenFlags(DigestLibFile* digest, DiskLibOpenFlags flags, bool set);
DigestLibError DigestLib_FileClose(DigestLibFile* digest);
void DigestLib_FileReleaseResources(DigestLibFile* digest);  // leaves its disk open
// Deletes nothing but digests.
DigestLibError DigestLib_FileUnlink(const char* path);

DiskLibHandle DigestLib_FileGetDisklibHandle(const DigestLibFile* digest);
void DigestLib_FileSetDisklibHandle(DigestLibFile* digest, DiskLibHandle disk);
uint64_t DigestLib_FileGetChunkSize(const DigestLibFile* digest);  // in sectors
uint32_t DigestLib_DigestGetObjCreateType(const DigestLibFile* digest);

// Keep the header in memory as it is now, and write it out again: around a change of the disk.
DigestLibError DigestLib_ForceSync(DigestLibFile* digest);
void DigestLib_ResumeSync(DigestLibFile* digest);

// --- Hashing

// For a new digest: hashes the marked chunks, which the link holds. The others are zeros in a base
// disk, and the parent's in a child. Progress is that of a chain: links count from its top.
DigestLibError DigestLib_FileProcessLink(DigestLibFile* digest, DiskLibProgressFunc progress,
                                         void* progressData, bool isBase, uint32_t linkIndex,
                                         uint32_t linkCount, const BitVector* chunks);
bool DigestLib_FileNeedRecompute(DigestLibFile* digest);
// Hashes whatever has no valid hash.
DigestLibError DigestLib_FileHashRecompute(DigestLibFile* digest, DiskLibProgressFunc progress,
                                           void* progressData);
DigestLibError DigestLib_InvalidateHashes(DigestLibFile* digest);
// Hashes everything again, and lists the blocks whose valid hash is another one.
DigestLibError DigestLib_DiskCheck(DigestLibFile* digest, bool flag, DiskLibProgressFunc progress,
                                   void* progressData, uint32_t* count, DigestDiskError** errors);

// --- Growth, copies and queries

// The data disk has grown, and so has the digest's disk.
DigestLibError DigestLib_FileGrow(DigestLibFile* digest, const char* digestPath,
                                  uint64_t newDataCapacity, uint64_t newDigestCapacity,
                                  uint64_t oldDigestCapacity);
DigestLibError DigestLib_FileGetCreateSizeFromHandle(const DigestLibFile* digest,
                                                     uint64_t dataCapacity, uint64_t* sectors);
// Gives the new child of a digest what describes its hashes, if those belong to `cid`.
DigestLibError DigestLib_FlushMetaDataToDisk(uint32_t cid, DiskLibHandle childDigestDisk,
                                             const DigestLibFile* parent, uint64_t childCapacity);
DigestLibError DigestLib_UpdateContentID(const DigestLibFile* digest, uint32_t cid);
DigestLibError DigestLib_DigestGetInfo(DigestLibFile* digest, const DiskLibInfo* dataInfo,
                                       DiskLibDigestInfo** info);
void DigestLib_DigestFreeInfo(DiskLibDigestInfo* info);
// The hashes of the blocks that begin at these sectors, which are sorted on the way. `valid` has a
// bit for each; the others' hashes stay as they were.
DigestLibError DigestLib_FileGetHashByOffset(DigestLibFile* digest, uint64_t count,
                                             uint64_t* sectors, BitVector* valid, uint8_t* entries);
}
