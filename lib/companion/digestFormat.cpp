// How a digest is laid out, and what decides that.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <iterator>

#include "companion/digestInt.h"
#include "kso/kso.h"
#include "system/featureState.h"

namespace {

constexpr uint32_t mebibyte = 1 << 20;
constexpr uint32_t page = 4096;
constexpr uint64_t areaAlignment = 128;  // in sectors

// The id stands in parentheses before the text. DigestLibError_ToString cuts at the first ')', so
// an id must not contain one.
#define MESSAGE(id, text) "@&!*@*@(msg.digest." id ")" text
// Indexed by the value of a DigestLibError, so the order must follow that enum. The last entry
// serves values outside the table.
constexpr const char* messages[] = {
    MESSAGE("success", "The operation completed successfully"),
    MESSAGE("mem", "Memory exhausted"),
    MESSAGE("io", "I/O error"),
    MESSAGE("crypto", "Cryptography error"),
    MESSAGE("failed", "Operation failed"),
    MESSAGE("cancelled", "Operation cancelled"),
    MESSAGE("filenotfound", "File not found"),
    MESSAGE("diskliberror", "DiskLib failed"),
    MESSAGE("invalid", "Invalid parameter"),
    MESSAGE("toolarge", "The disk is too large"),
    MESSAGE("unknown", "Unknown error"),
    MESSAGE("digest.unknown", "Unknown digest error"),
};
// With DIGESTLIB_UNKNOWN at 10, entries 0 to 10 and the last one make 12. This catches a missing
// text, but not two that are swapped.
static_assert(std::size(messages) == DIGESTLIB_UNKNOWN + 2);

uint64_t DivideUp(uint64_t value, uint64_t by) {
    return (value + by - 1) / by;
}

// Up to version 2 an entry is a SHA-1 (20 bytes), a SHA-256 (32) or, with collision, both (52).
// Later versions have 32 bytes whatever the options say. HashBlock picks its algorithms by this
// size, so its constants must stay in step with these.
uint8_t EntrySize(uint8_t algorithm, bool collision, uint8_t formatVersion) {
    constexpr uint8_t sha1Size = 20;
    constexpr uint8_t sha256Size = 32;
    if (formatVersion > 2) {
        return sha256Size;
    }
    return collision ? sha1Size + sha256Size : algorithm == DIGEST_SHA1 ? sha1Size : sha256Size;
}

// A bitmap with a bit for so many bytes of data.
struct Bitmap {
    uint32_t bits;
    uint32_t bytes;
    uint64_t sectors;

    // The capacity is in sectors, the other two are in bytes. `sectors` counts units of
    // DISKLIB_SECTOR_SIZE but is rounded up to whole units of sectorSize: with 512-byte sectors
    // and a sectorSize of 4096, a bitmap of 1000 bytes takes 8 sectors.
    Bitmap(uint64_t capacity, uint32_t coverage, uint32_t sectorSize) {
        // The count is kept in 32 bits. DigestLib_FileGetCreateSize and DigestIsSound turn down
        // capacities above DIGEST_MAX_CAPACITY before they have a header laid out.
        bits = static_cast<uint32_t>(DivideUp(capacity * DISKLIB_SECTOR_SIZE, coverage));
        bytes = (bits + 7) / 8;
        sectors = DivideUp(bytes, sectorSize) * (sectorSize / DISKLIB_SECTOR_SIZE);
    }
};

// Success is remembered, a failure isn't, so the next call asks the kernel again. Threads that get
// here together may each ask, and would store the same value.
bool CheckKernel() {
    static std::atomic<bool> isChecked = false;
    char stamp[64] = "";
    const char* ownStamp = "";
    if (!isChecked && KSO_CheckSig(stamp, sizeof stamp, &ownStamp) != MLB_OK) {
        Log("DIGESTLIB-KSO : %s: MD5 signature mismatch with running molbane built on '%s' (my "
            "build date: '%s')\n",
            "DigestLibKSOCheckMolbaneSignature", stamp, ownStamp);
        return false;
    }
    isChecked = true;
    return true;
}

// Zero fails, as it has no bit set. With a unit of 4096, 16384 passes (4 units) and 12288 doesn't
// (3 units).
bool IsPowerOfTwoOf(uint32_t value, uint32_t unit) {
    return value % unit == 0 && std::has_single_bit(value / unit);
}

bool Invalid(const char* what, uint32_t value) {
    Log("DISKLIB-LIB_DIGEST   : %s: invalid %s (%d).\n", "DiskLibVerifyDigestOptions", what, value);
    return false;
}

// The sector after the last hash. Widening numBlocks first keeps the product from wrapping at 32
// bits. 1000 entries of 20 bytes are 20000 bytes, or 40 sectors of 512.
uint64_t EndOfHashes(const DigestHeader& header) {
    return header.hashAreaSector +
           DivideUp(uint64_t{header.numBlocks} * header.entrySize, DISKLIB_SECTOR_SIZE);
}

}  // namespace

const char* DigestLibError_ToMsgString(DigestLibError error) {
    return messages[std::min<size_t>(error, std::size(messages) - 1)];
}

// Points into the table's own text, behind the id, so the result mustn't be freed.
const char* DigestLibError_ToString(DigestLibError error) {
    return strchr(DigestLibError_ToMsgString(error), ')') + 1;
}

// --- Options

bool DigestLib_KSOGetConfigOptions(DigestConfigOptions* options) {
    if (!CheckKernel()) {
        return false;
    }
    uint32_t algorithm = 0;
    uint32_t collision = 0;
    // The kernel gives the block size in pages: 16 stands for blocks of 65536 bytes.
    uint32_t pages = 0;
    const struct {
        const char* name;
        uint32_t* value;
    } wanted[] = {
        {"AlgoType", &algorithm}, {"CollisionEnabled", &collision}, {"BlockSize", &pages}};
    for (const auto& option : wanted) {
        // The caller's options are untouched until all three values are there.
        if (KSO_GetIntOption("Digest", option.name, option.value) != MLB_OK) {
            Log("DIGESTLIB-KSO : %s: failed to retrieve option '%s'.\n", __func__, option.name);
            return false;
        }
    }
    *options = {.journalCoverage = 8 * mebibyte,
                .blockSize = pages * page,
                .hashAlgorithm = static_cast<uint8_t>(algorithm),
                .collisionEnabled = collision != 0,
                .reserved1 = 0,
                .reserved2 = 0};
    return true;
}

bool DigestLibGetConfigOptions(DigestConfigOptions* options, uint8_t formatVersion) {
    if (!DigestLib_KSOGetConfigOptions(options)) {
        return false;
    }
    // The test for a single bit comes first because it also turns down 0, by which the next one
    // would divide. With the coverage of 8 MiB, blocks of 8 MiB still pass and blocks of 16 MiB
    // don't.
    if (!std::has_single_bit(options->blockSize) ||
        options->journalCoverage % options->blockSize != 0) {
        DIGEST_LOG(logError, "invalid block size %d, or journal coverage %d.", options->blockSize,
                   options->journalCoverage);
        return false;
    }
    // An unknown algorithm fails for version 3 too, although its value would be replaced below.
    if (options->hashAlgorithm != DIGEST_SHA1 && options->hashAlgorithm != DIGEST_SHA256) {
        DIGEST_LOG(logError, "invalid crypto-hash algo %d.", options->hashAlgorithm);
        return false;
    }
    if (formatVersion > 2) {
        options->hashAlgorithm = DIGEST_SHA256;
    }
    if (!DigestFillsSectors(options, formatVersion)) {
        DIGEST_LOG(logError, "invalid block size (%d) with journal (%d).", options->blockSize,
                   options->journalCoverage);
        return false;
    }
    return true;
}

// Whatever went wrong, the caller gets DIGESTLIB_UNKNOWN; the reason is in the log alone.
DigestLibError DigestLib_GetDefaultConfigOptions(DigestConfigOptions* options) {
    DigestVersionParams version;
    DigestLibGetVersionParams(&version);
    if (DigestLibGetConfigOptions(options, version.formatVersion)) {
        return DIGESTLIB_SUCCESS;
    }
    DIGEST_LOG(logError, "could not get config options.");
    return DIGESTLIB_UNKNOWN;
}

bool DiskLibVerifyDigestOptions(const DigestConfigOptions* options) {
    if (options->hashAlgorithm != DIGEST_SHA1 && options->hashAlgorithm != DIGEST_SHA256) {
        return Invalid("algorithm", options->hashAlgorithm);
    }
    if (!IsPowerOfTwoOf(options->journalCoverage, mebibyte)) {
        return Invalid("journal coverage", options->journalCoverage);
    }
    // As both are powers of two by now, the remainder is zero exactly when a block is no larger
    // than the journal coverage.
    if (!IsPowerOfTwoOf(options->blockSize, page) ||
        options->journalCoverage % options->blockSize != 0) {
        return Invalid("block size", options->blockSize);
    }
    return true;
}

// Tells whether the hashes of one journal chunk end at a sector boundary, on which writing by
// whole chunks relies. 8 MiB in blocks of 4096 bytes have 2048 entries; at 20 bytes these are
// 40960 bytes, or 80 sectors of 512. The block size must not be 0.
bool DigestFillsSectors(const DigestConfigOptions* options, uint8_t formatVersion) {
    const uint64_t entries = options->journalCoverage / options->blockSize;
    return entries *
               EntrySize(options->hashAlgorithm, options->collisionEnabled != 0, formatVersion) %
               DISKLIB_SECTOR_SIZE ==
           0;
}

// --- Versions

void DigestLibGetVersionParams(DigestVersionParams* version) {
    *version = FeatureState_IsOn(FEATURE_DIGEST_VERSION_3)
                   ? DigestVersionParams{3, page}
                   : DigestVersionParams{1, DISKLIB_SECTOR_SIZE};
}

DigestLibError DigestLib_GetHostDigestVersion(uint32_t* version) {
    DigestVersionParams params;
    DigestLibGetVersionParams(&params);
    *version = params.formatVersion;
    return DIGESTLIB_SUCCESS;
}

// Passes on the version as the header has it, known or not; DigestIsSound is what checks it.
DigestLibError DigestLib_DigestGetFormatVersion(const DigestHeader* header, uint32_t* version) {
    if (header == nullptr || version == nullptr || header->magic != DIGEST_MAGIC) {
        return DIGESTLIB_INVALID;
    }
    *version = header->formatVersion;
    return DIGESTLIB_SUCCESS;
}

// --- Headers

void DigestLayOut(DigestHeader* header, uint64_t capacity) {
    // The order on storage is header, journal bitmap, hash bitmap, hashes. Coverage, block size,
    // sector size and version must already be in the header.
    const Bitmap journal(capacity, header->journalCoverage, header->sectorSize);
    const Bitmap hashes(capacity, header->blockSize, header->sectorSize);
    uint64_t journalRoom = journal.sectors;
    uint64_t hashRoom = hashes.sectors;
    // Here the bitmaps get the room that the largest disk needs, so the hash bitmap and the hashes
    // keep their places when the capacity changes. The sizes stored below are still those in use,
    // not the room.
    if (header->formatVersion > 2) {
        journalRoom =
            Bitmap(DIGEST_MAX_CAPACITY, header->journalCoverage, header->sectorSize).sectors;
        hashRoom = Bitmap(DIGEST_MAX_CAPACITY, header->blockSize, header->sectorSize).sectors;
    }
    header->coveredSectors = static_cast<uint32_t>(capacity);
    header->numBlocks = hashes.bits;
    header->hashBitmapBytes = hashes.bytes;
    header->hashBitmapSectors = hashes.sectors;
    header->numJournalBits = journal.bits;
    header->journalBitmapBytes = journal.bytes;
    header->journalBitmapSectors = journal.sectors;
    header->journalBitmapSector = DIGEST_HEADER_SECTORS;
    header->hashBitmapSector = DIGEST_HEADER_SECTORS + journalRoom;
    // Rounds up to the next multiple of 128: an end at sector 130 gives 256, one at 128 stays
    // there.
    header->hashAreaSector =
        (header->hashBitmapSector + hashRoom + areaAlignment - 1) / areaAlignment * areaAlignment;
}

DigestHeader DigestMakeHeader(const DigestConfigOptions& options,
                              const DigestVersionParams& version, uint64_t capacity) {
    DigestHeader header = {};
    header.magic = DIGEST_MAGIC;
    header.blockSize = options.blockSize;
    header.journalCoverage = options.journalCoverage;
    header.formatVersion = version.formatVersion;
    header.sectorSize = version.sectorSize;
    header.hashAlgorithm = version.formatVersion > 2 ? DIGEST_SHA256 : options.hashAlgorithm;
    header.collisionMode = options.collisionEnabled;
    header.configReserved = options.reserved1;
    header.entrySize =
        EntrySize(options.hashAlgorithm, options.collisionEnabled != 0, version.formatVersion);
    // The larger value goes with the same case in which EntrySize gives 52 bytes.
    header.hashBufferSectors =
        options.collisionEnabled != 0 && version.formatVersion < 3 ? 8320 : 1280;
    // Needs the entry size, block size and coverage set above. The division leaves no remainder
    // when DigestFillsSectors holds.
    header.hashSectorsPerJournalBit =
        uint64_t{header.entrySize} * header.BlocksPerChunk() / DISKLIB_SECTOR_SIZE;
    DigestLayOut(&header, capacity);
    return header;
}

// Together with DigestVersionOf this turns a header back into what DigestMakeHeader takes, so that
// DigestIsSound can make it again. The header has no place for reserved2.
DigestConfigOptions DigestOptionsOf(const DigestHeader& header) {
    return {.journalCoverage = header.journalCoverage,
            .blockSize = header.blockSize,
            .hashAlgorithm = header.hashAlgorithm,
            .collisionEnabled = header.collisionMode,
            .reserved1 = header.configReserved,
            .reserved2 = 0};
}

DigestVersionParams DigestVersionOf(const DigestHeader& header) {
    return {header.formatVersion, header.sectorSize};
}

bool DigestIsSound(const DigestHeader& header, uint64_t digestCapacity) {
    const bool isKnown =
        header.magic == DIGEST_MAGIC &&
        ((header.formatVersion == 1 && header.sectorSize == DISKLIB_SECTOR_SIZE) ||
         (header.formatVersion == 3 && header.sectorSize == page)) &&
        (header.hashAlgorithm == DIGEST_SHA1 || header.hashAlgorithm == DIGEST_SHA256);
    // These must be checked before the header is made again below, which divides by the block size
    // and the journal coverage.
    if (!isKnown || !std::has_single_bit(header.blockSize) ||
        header.blockSize < DISKLIB_SECTOR_SIZE || header.journalCoverage == 0 ||
        header.journalCoverage % header.blockSize != 0 || header.coveredSectors == 0 ||
        header.coveredSectors > DIGEST_MAX_CAPACITY || header.firstCoveredSector != 0) {
        return false;
    }
    const DigestConfigOptions options = DigestOptionsOf(header);
    // Sizes and places follow from the options, version and capacity, so they are worked out
    // afresh and compared, not checked one by one.
    const DigestHeader expected =
        DigestMakeHeader(options, DigestVersionOf(header), header.coveredSectors);
    return DigestFillsSectors(&options, header.formatVersion) &&
           header.entrySize == expected.entrySize && header.numBlocks == expected.numBlocks &&
           header.numJournalBits == expected.numJournalBits &&
           header.journalBitmapSectors == expected.journalBitmapSectors &&
           header.hashBitmapSectors == expected.hashBitmapSectors &&
           header.journalBitmapSector == expected.journalBitmapSector &&
           header.hashBitmapSector == expected.hashBitmapSector &&
           header.hashAreaSector == expected.hashAreaSector &&
           EndOfHashes(header) <= digestCapacity;
}

DigestLibError DigestLib_FileGetCreateSize(uint64_t dataCapacity,
                                           const DigestConfigOptions* options,
                                           const DigestVersionParams* version, uint64_t* sectors) {
    constexpr uint64_t rounding = mebibyte / DISKLIB_SECTOR_SIZE;
    // Outlives the block below because `options` may point to it until the end.
    DigestConfigOptions kernels;
    if (options == nullptr) {
        if (!DigestLibGetConfigOptions(&kernels, version->formatVersion)) {
            DIGEST_LOG(logError, "could not get config options.");
            return DIGESTLIB_UNKNOWN;
        }
        options = &kernels;
    }
    if (dataCapacity > DIGEST_MAX_CAPACITY) {
        return DIGESTLIB_TOOLARGE;
    }
    // Adds one percent, then rounds up to a whole mebibyte. With 512-byte sectors, 10000 become
    // 10100 and then 5 * 2048 = 10240.
    const uint64_t needed = EndOfHashes(DigestMakeHeader(*options, *version, dataCapacity));
    *sectors = DivideUp(needed * 101 / 100, rounding) * rounding;
    return DIGESTLIB_SUCCESS;
}
