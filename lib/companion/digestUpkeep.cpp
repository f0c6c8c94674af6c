// Digests that go along when their disk grows or gets a child, and what is asked of them.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/util.h"
#include "companion/digestInt.h"

namespace {

uint64_t EntrySectors(const DigestHeader& header) {
    const uint64_t size = uint64_t{header.numBlocks} * header.entrySize;
    return (size + DISKLIB_SECTOR_SIZE - 1) / DISKLIB_SECTOR_SIZE;
}

// Moves the hashes towards the end of the digest, the last ones first.
DigestLibError MoveHashes(DigestLibFile* digest, uint64_t newArea) {
    constexpr uint64_t pieceSectors = 1024;
    const uint64_t oldArea = digest->header.hashAreaSector;
    uint64_t left = EntrySectors(digest->header);
    // What an interruption leaves can't be used.
    digest->header.journalCoverage = 0;
    DigestLibError error = DigestWriteHeader(digest, 0);
    std::vector<uint8_t> piece(pieceSectors * DISKLIB_SECTOR_SIZE);
    while (left > 0 && error == DIGESTLIB_SUCCESS) {
        const uint64_t count = std::min(left, pieceSectors);
        left -= count;
        DiskLibError diskError =
            DiskLib_Read(digest->digestDisk, oldArea + left, count, piece.data(), nullptr, nullptr);
        if (DiskLibOk(diskError)) {
            diskError = DiskLib_Write(digest->digestDisk, newArea + left, count, piece.data(),
                                      nullptr, nullptr);
        }
        if (!DiskLibOk(diskError)) {
            DIGEST_LOG(logError, "could not move hashes : %s (%d).", DiskLib_Err2String(diskError),
                       diskError);
            error = DIGESTLIB_IO;
        }
    }
    return error;
}

DigestLibError Grow(DigestLibFile* digest, uint64_t capacity) {
    DigestLibError error = DigestReopen(digest);
    if (error == DIGESTLIB_SUCCESS) {
        error = DigestLibInitBitmaps(digest);
    }
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    DigestHeader next = digest->header;
    DigestLayOut(&next, capacity);
    if (!DigestIsSound(next, digest->digestCapacity)) {
        DIGEST_LOG(logError, "'%s' has no room for more hashes.", digest->digestPath.c_str());
        return DIGESTLIB_DISKLIB;
    }
    OwnedBitVector hashes = std::move(digest->hashBitmap);
    const OwnedBitVector journal(
        BitVector_Alloc(next.journalBitmapSectors * DIGEST_BITS_PER_SECTOR));
    BitVector* larger = hashes.release();
    const bool isLarger =
        BitVector_Resize(&larger, next.hashBitmapSectors * DIGEST_BITS_PER_SECTOR);
    hashes.reset(larger);
    if (!isLarger || journal == nullptr) {
        return DIGESTLIB_MEMORY;
    }
    if (next.hashAreaSector != digest->header.hashAreaSector ||
        next.hashBitmapSector != digest->header.hashBitmapSector) {
        error = MoveHashes(digest, next.hashAreaSector);
    }
    if (error == DIGESTLIB_SUCCESS) {
        error = DigestWriteBitmap(digest, hashes.get(), next.hashBitmapSector);
    }
    if (error == DIGESTLIB_SUCCESS) {
        error = DigestSync(digest);
    }
    if (error == DIGESTLIB_SUCCESS) {  // its hashes are dropped
        error = DigestWriteBitmap(digest, journal.get(), next.journalBitmapSector);
    }
    if (error == DIGESTLIB_SUCCESS) {
        digest->header = next;
        error = DigestWriteHeader(digest, next.valid);
    }
    return error;
}

// Reads entries, many at a time as they follow each other.
class EntryReader {
public:
    explicit EntryReader(const DigestLibFile* file) : digest(file) {}

    const uint8_t* Read(uint64_t block) {
        constexpr uint64_t most = 8;  // sectors
        const DigestHeader& header = digest->header;
        const uint64_t start = block * header.entrySize;
        const uint64_t first = start / DISKLIB_SECTOR_SIZE;
        if (start < bufferStart || start + header.entrySize > bufferEnd) {
            const uint64_t sector = header.hashAreaSector + first;
            const uint64_t count = std::min(most, digest->digestCapacity - sector);
            const DiskLibError error =
                DiskLib_Read(digest->digestDisk, sector, count, buffer, nullptr, nullptr);
            if (!DiskLibOk(error)) {
                DIGEST_LOG(logError, "fail to read sector %lu: %s (%d).", sector,
                           DiskLib_Err2String(error), error);
                return nullptr;
            }
            bufferStart = first * DISKLIB_SECTOR_SIZE;
            bufferEnd = bufferStart + count * DISKLIB_SECTOR_SIZE;
        }
        return buffer + (start - bufferStart);
    }

private:
    const DigestLibFile* digest;
    uint8_t buffer[8 * DISKLIB_SECTOR_SIZE];
    uint64_t bufferStart = 0;  // these two in bytes of the hash area
    uint64_t bufferEnd = 0;
};

char* CopyOrNull(const char* text) {
    return text != nullptr ? UtilSafeStrdup0(text) : nullptr;
}

}  // namespace

DigestLibError DigestLib_FileGrow(DigestLibFile* digest, const char*, uint64_t newDataCapacity,
                                  uint64_t, uint64_t) {
    if (newDataCapacity > DIGEST_MAX_CAPACITY) {
        return DIGESTLIB_TOOLARGE;
    }
    const DigestLibError error = digest->HasIO() && !digest->IsReadOnly() && !digest->isChild
                                     ? Grow(digest, newDataCapacity)
                                     : DIGESTLIB_INVALID;
    if (error != DIGESTLIB_SUCCESS) {
        DIGEST_LOG(logError, "Failed to grow digest disk: %s (%d).", DigestLibError_ToString(error),
                   error);
    }
    return error;
}

DigestLibError DigestLib_FileGetCreateSizeFromHandle(const DigestLibFile* digest,
                                                     uint64_t dataCapacity, uint64_t* sectors) {
    if (!DigestIsSound(digest->header, digest->digestCapacity)) {
        return DIGESTLIB_INVALID;
    }
    const DigestConfigOptions options = DigestOptionsOf(digest->header);
    const DigestVersionParams version = DigestVersionOf(digest->header);
    return DigestLib_FileGetCreateSize(dataCapacity, &options, &version, sectors);
}

DigestLibError DigestLib_FlushMetaDataToDisk(uint32_t cid, DiskLibHandle childDigestDisk,
                                             const DigestLibFile* parent, uint64_t) {
    DiskLibHandle opened = nullptr;
    if (!parent->HasIO()) {
        const DiskLibOpenFlags flags =
            (parent->digestOpenFlags & ~OPEN_NOIO) | OPEN_LOCK | OPEN_RDONLY;
        DigestOpenDisk(parent->digestPath.c_str(), flags, 0, &opened, nullptr);
    }
    const DiskLibHandle source = parent->HasIO() ? parent->digestDisk : opened;
    DigestHeader header = {};
    DiskLibError error = source != nullptr ? DiskLib_Read(source, 0, DIGEST_HEADER_SECTORS, &header,
                                                          nullptr, nullptr)
                                           : DISKLIB_NOIO;
    if (!DiskLibOk(error) || !DigestIsSound(header, parent->digestCapacity) || header.valid != 1 ||
        header.contentId != cid) {
        // The child looks for what still holds when it is opened.
        DIGEST_LOG(logInfo, "no hash of '%s' holds for a child now.", parent->digestPath.c_str());
        error = DISKLIB_SUCCESS;
    } else {
        std::vector<uint8_t> metadata(header.hashAreaSector * DISKLIB_SECTOR_SIZE);
        error = DiskLib_Read(source, 0, header.hashAreaSector, metadata.data(), nullptr, nullptr);
        if (DiskLibOk(error)) {
            error = DiskLib_Write(childDigestDisk, 0, header.hashAreaSector, metadata.data(),
                                  nullptr, nullptr);
        }
    }
    if (opened != nullptr) {
        DiskLib_Close(opened);
    }
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not copy the header: %s (%d).", DiskLib_Err2String(error),
                   error);
    }
    return DiskLibOk(error) ? DIGESTLIB_SUCCESS : DIGESTLIB_IO;
}

DigestLibError DigestLib_DigestGetInfo(DigestLibFile* digest, const DiskLibInfo* dataInfo,
                                       DiskLibDigestInfo** result) {
    if (digest == nullptr || dataInfo == nullptr || result == nullptr || !digest->HasIO()) {
        return DIGESTLIB_INVALID;
    }
    const DigestLibError error = DigestLoadHashes(digest);
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    const DigestHeader& header = digest->header;
    auto* info = static_cast<DiskLibDigestInfo*>(UtilSafeCalloc0(1, sizeof(DiskLibDigestInfo)));
    info->blockSize = header.blockSize;
    info->journalCoverage = header.journalCoverage;
    info->numBlocks = header.numBlocks;
    info->validHashes = static_cast<uint32_t>(BitVector_NumBitsSet(digest->hashBitmap.get()));
    info->entrySize = header.entrySize;
    info->contentId = header.contentId;
    info->digestFileName = CopyOrNull(dataInfo->digestFilename);
    info->dataFileName = CopyOrNull(dataInfo->linkFileNames[0]);
    info->formatVersion = header.formatVersion;
    info->collisionMode = header.collisionMode;
    info->incomplete = info->validHashes != info->numBlocks;
    info->journalBitmapSector = header.journalBitmapSector;
    info->hashBitmapSector = header.hashBitmapSector;
    info->hashAreaSector = header.hashAreaSector;
    *result = info;
    return DIGESTLIB_SUCCESS;
}

void DigestLib_DigestFreeInfo(DiskLibDigestInfo* info) {
    if (info != nullptr) {
        free(info->digestFileName);
        free(info->dataFileName);
        free(info);
    }
}

DigestLibError DigestLib_FileGetHashByOffset(DigestLibFile* digest, uint64_t count,
                                             uint64_t* sectors, BitVector* valid,
                                             uint8_t* entries) {
    if (valid->numBits < count) {
        DIGEST_LOG(logError, "incorrect number of bits, should be at least %lu, is %lu.", count,
                   valid->numBits);
        return DIGESTLIB_INVALID;
    }
    const DigestLibError error = DigestLoadHashes(digest);
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    const DigestHeader& header = digest->header;
    BitVector_SetExtent(valid, 0, valid->numBits, false);
    std::sort(sectors, sectors + count);
    EntryReader reader(digest);
    for (uint64_t i = 0; i < count; i++) {
        const uint64_t block = sectors[i] / header.BlockSectors();
        if (sectors[i] % header.BlockSectors() != 0 || sectors[i] >= header.coveredSectors) {
            DIGEST_LOG(logError, "block %lu is not on a block boundary, or beyond the disk's end.",
                       sectors[i]);
            return DIGESTLIB_INVALID;
        }
        if (BitVector_GetBit(digest->hashBitmap.get(), block)) {
            const uint8_t* entry = reader.Read(block);
            if (entry == nullptr) {
                return DIGESTLIB_IO;
            }
            memcpy(entries + i * header.entrySize, entry, header.entrySize);
            BitVector_SetBit(valid, i, true);
        }
    }
    return DIGESTLIB_SUCCESS;
}
