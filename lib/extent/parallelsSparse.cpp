/*
 * Serves a Parallels image whose blocks lie in the file in any order, for reading only. Opening
 * checks the header, loads the whole block table into memory and tests its entries; after that a
 * sector becomes a place on the disk by adding startOffset, and the table tells where the block
 * with that place lies. FindRun separates held blocks from absent ones for the shared Image
 * helpers, and DoRWv queues the transfers themselves. SetLegacyInfo stores what a descriptor says
 * about a member, and GetLegacyInfo gives it out again. The functions at the end tell kinds of
 * image apart by header, name or neighbouring descriptor.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "base/bitVector.h"
#include "base/util.h"
#include "disk/diskLibInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/imageFileInt.h"
#include "extent/parallelsInt.h"
#include "io/file.h"
#include "io/filePath.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
// Exactly 16 characters, so comparing the header's 16 bytes leaves the terminating zero out.
constexpr char signature[] = "WithoutFreeSpace";

#pragma pack(push, 1)
// Filled straight from the first bytes of the file. The table begins right behind it, so its size
// and packing must not change.
struct ParallelsHeader {
    char signature[16];
    uint32_t version;
    uint32_t heads;
    uint32_t cylinders;
    uint32_t blockSectors;
    uint32_t blockCount;
    uint32_t diskSize;  // in sectors
    uint8_t reserved[24];
};
static_assert(sizeof(ParallelsHeader) == 64);
#pragma pack(pop)

struct ParallelsSparseExtent : ImageExtent {
    ParallelsHeader header;
    // In sectors. The table is indexed by this plus the extent's own sector, so an extent may
    // begin in the middle of a block.
    uint64_t startOffset;
    std::vector<uint32_t> table;  // the first sector of each block in the file; 0: none
    // Counted once, by LoadTable; the reported sizes are derived from it.
    uint64_t allocatedBlocks;
    // Told by the descriptor of a disk of version 3.
    bool isMember;
    uint32_t numMembers;
    uint32_t member;
    // 63 from opening on, until SetLegacyInfo replaces it for a member without a parent.
    uint32_t sectorsPerTrack;
    std::string parent;
};

ParallelsSparseExtent* Parallels(Extent* extent) {
    return static_cast<ParallelsSparseExtent*>(extent);
}

// The header is filled even when the signature is wrong, so its fields mean something only after
// success.
DiskLibError ReadHeader(ObjHandle handle, ParallelsHeader* header) {
    const DiskLibError error = ImageTransfer(handle, false, 0, header, sizeof *header);
    if (!DiskLibOk(error)) {
        return error;
    }
    return memcmp(header->signature, signature, sizeof header->signature) == 0
               ? DISKLIB_SUCCESS
               : DISKLIB_INVALIDDISK;
}

// Every later look at a block relies on this.
const char* LoadTable(ParallelsSparseExtent* extent) {
    // Returns the reason for a refusal, or NULL once the table is in memory; the caller turns a
    // reason into DISKLIB_INVALIDDISK.
    const ParallelsHeader& header = extent->header;
    uint64_t fileSize = 0;
    if (!DiskLibOk(ImageFileSize(extent, &fileSize))) {
        return "Failed to determine file size.";
    }
    const uint64_t blockSectors = header.blockSectors;
    // FindRun and DoRWv divide by this too, without a test of their own.
    if (blockSectors == 0) {
        return "Blocks without sectors.";
    }
    // The sectors in front of the extent count as well, because the index does. With an offset of
    // 100, a size of 1000 and blocks of 63, the end is 1100 and 18 entries are needed; as 1100
    // leaves a rest of 29, a header that counts 17 blocks still passes.
    const uint64_t end = extent->startOffset + extent->params.size;
    const uint64_t blocks = (end + blockSectors - 1) / blockSectors;
    // The last block may have an entry that the header doesn't count.
    if (blocks > uint64_t{header.blockCount} + (end % blockSectors != 0) ||
        sizeof header + blocks * sizeof(uint32_t) > fileSize) {
        return "The table doesn't cover the disk.";
    }
    // Comes after the comparison with the file's size, so a damaged header can't ask for more
    // memory than the file has bytes for.
    extent->table.resize(blocks);
    if (blocks != 0 && !DiskLibOk(ImageTransfer(extent->handle, false, sizeof header,
                                                extent->table.data(), blocks * sizeof(uint32_t)))) {
        return "ParallelsSparseCacheBlockTable Failed.";
    }
    for (const uint32_t entry : extent->table) {
        // Widened to 64 bits before the sum: an entry near the top of 32 bits would wrap around
        // and pass. Entries of 0 have no place to check.
        if (entry != 0 && (uint64_t{entry} + extent->sectorsPerTrack) * sectorSize > fileSize) {
            return "A block isn't in the file.";
        }
        extent->allocatedBlocks += entry != 0;
    }
    return nullptr;
}

// --- Reading

DiskLibError FindRun(Extent* base, uint64_t sector, uint64_t limit, ImageRun* run) {
    // A run ends with its block, even when the next block is of the same kind. With blocks of 63
    // and an offset of 0, sector 100 is 37 sectors into block 1, so the run has at most 26.
    const ParallelsSparseExtent* extent = Parallels(base);
    const uint64_t blockSectors = extent->header.blockSectors;
    const uint64_t place = extent->startOffset + sector;
    run->sectors = std::min(limit, blockSectors - place % blockSectors);
    run->kind = extent->table[place / blockSectors] != 0 ? EXTENT_RUN_HELD : EXTENT_RUN_ABSENT;
    return DISKLIB_SUCCESS;
}

DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return piece->read ? ImageRWv(extent, request, piece, FindRun) : DISKLIB_RDONLY;
}

DiskLibError DoRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    const ParallelsSparseExtent* extent = Parallels(base);
    if (!piece->read) {
        return DISKLIB_RDONLY;
    }
    const uint64_t blockSectors = extent->header.blockSectors;
    // Blocks that are neighbours on the disk may be far apart in the file, so each block gets a
    // transfer of its own.
    ImageForEachBlock(piece, blockSectors, extent->startOffset, [&](const IOVector* run) {
        const uint64_t place = extent->startOffset + run->startSector;
        // An entry of 0 isn't tested here: the piece must cover held blocks only, or the start of
        // the file would pass for data. With blocks of 63, place 100 and an entry of 126 for block
        // 1, this gives sector 163, byte 83456.
        const uint64_t sector = extent->table[place / blockSectors] + place % blockSectors;
        ImageQueue(extent, run, sector * sectorSize, request.record);
    });
    // The queued transfers are given the request's record, so their outcome isn't in this return
    // value.
    return DISKLIB_ASYNC;
}

DiskLibError GetAllocatedSectorChunks(Extent* extent, uint64_t chunkSize, uint64_t start,
                                      uint64_t count, uint32_t, void*, BitVector* chunks) {
    // Uses the same FindRun as the reads, so both agree on which blocks are held.
    return ImageMarkHeldChunks(extent, chunkSize, start, count, chunks, FindRun);
}

// --- Descriptions

DiskLibError GetInfo(Extent* extent, ExtentInfo** info) {
    return ImageMakeInfo(ImageOf(extent), EXTENT_PARALLELS_SPARSE,
                         Parallels(extent)->header.diskSize, 0, info);
}

DiskLibError GetLegacyInfo(Extent* base, DiskLibLegacyInfo** result) {
    constexpr uint32_t virtualHWVersion = 14;
    const ParallelsSparseExtent* extent = Parallels(base);
    DiskLibLegacyInfo* info = ImageMakeLegacyInfo(extent->header.diskSize, virtualHWVersion);
    info->geometry = {extent->header.cylinders, extent->header.heads, extent->sectorsPerTrack};
    // Unless SetLegacyInfo has run, the fields for members stay as ImageMakeLegacyInfo left them.
    if (extent->isMember) {
        info->numMembers = extent->numMembers;
        info->member = extent->member;
        info->hasParent = !extent->parent.empty();
        // A copy, so the result doesn't point into the extent.
        info->parentFileName = info->hasParent ? UtilSafeStrdup0(extent->parent.c_str()) : nullptr;
    }
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError SetLegacyInfo(Extent* base, const DiskLibLegacyInfo* info) {
    ParallelsSparseExtent* extent = Parallels(base);
    extent->isMember = true;
    extent->numMembers = info->numMembers;
    extent->member = info->member;
    // With a parent, its name must not be NULL, and the geometry is ignored; without one, only the
    // sectors of a track are taken from it.
    if (info->hasParent) {
        extent->parent = info->parentFileName;
    } else {
        extent->sectorsPerTrack = info->geometry.sectors;
    }
    return DISKLIB_SUCCESS;
}

uint64_t AllocatedBytes(Extent* extent) {
    // Whole blocks only, without header and table: 10 blocks of 63 sectors make 322560 bytes. The
    // first factor is widened so that the product doesn't wrap at 32 bits.
    return uint64_t{Parallels(extent)->header.blockSectors} * Parallels(extent)->allocatedBlocks *
           sectorSize;
}

DiskLibError GetSize(Extent* extent, uint32_t, DiskLibSizeInfo* size) {
    // All three sizes get the same number, whatever the flags ask for.
    std::fill_n(size->sizes, 3, AllocatedBytes(extent));
    return DISKLIB_SUCCESS;
}

DiskLibError GetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    *used = {UtilSafeStrdup0(ImageOf(extent)->path.c_str()), AllocatedBytes(extent)};
    return DISKLIB_SUCCESS;
}

bool HasExtension(const char* path, const char* extension) {
    // Case counts: a name that ends in "HDD" doesn't match "hdd".
    const char* dot = strrchr(path, '.');
    return dot != nullptr && strcmp(dot + 1, extension) == 0;
}

}  // namespace

DiskLibError ParallelsSparseExtentOpen(const ExtentOpenParams* params, const char* fileName,
                                       const char* directory, uint32_t startOffset,
                                       Extent** result) {
    constexpr uint32_t usualSectorsPerTrack = 63;
    auto extent = std::make_unique<ParallelsSparseExtent>();
    extent->component = "DISKLIB-PARALLELSSPARSE:";
    extent->startOffset = startOffset;
    extent->sectorsPerTrack = usualSectorsPerTrack;
    DiskLibError error = ImageOpenFile(extent.get(), &parallelsSparseExtentInterface, params,
                                       fileName, directory, FILEIO_OPEN_ACCESS_READ);
    if (!DiskLibOk(error)) {
        return error;
    }
    const char* reason = "Failed to load header.";
    error = ReadHeader(extent->handle, &extent->header);
    if (DiskLibOk(error)) {
        // A size of 0 asks for the whole disk. This must be settled before LoadTable, which works
        // out the needed entries from it.
        if (extent->params.size == 0) {
            extent->params.size = extent->header.diskSize;
        }
        reason = LoadTable(extent.get());
        error = reason != nullptr ? DISKLIB_INVALIDDISK : DISKLIB_SUCCESS;
    }
    if (!DiskLibOk(error)) {
        // The extent is still needed for the message, so it is closed afterwards; release() hands
        // it to ImageClose and keeps the unique_ptr from deleting it too.
        ImageRefuse(extent.get(), error, reason);
        ImageClose(extent.release());
        return error;
    }
    *result = extent.release();
    return DISKLIB_SUCCESS;
}

bool ParallelsExtentIsParallels2xSparseExtent(ObjHandle handle) {
    ParallelsHeader header;
    if (!DiskLibOk(ReadHeader(handle, &header))) {
        return false;
    }
    // A whole disk has one block for each head of each cylinder: 16 heads and 1000 cylinders make
    // 16000. Any other count is taken for a split disk.
    const uint32_t expected = header.heads * header.cylinders;
    if (header.blockCount != expected) {
        Log("DISKLIB-PARALLELSSPARSE: Parallels 2.x sparse disk seems to be split. Expected blocks "
            "=%u numBlocks=%u \n",
            expected, uint32_t{header.blockCount});
        return false;
    }
    return true;
}

bool ParallelsExtentIsParallels2xFlatExtent(const char* path) {
    // The content isn't looked at, so a sparse image with this extension passes as well.
    return HasExtension(path, "hdd") && File_IsFile(path);
}

bool ParallelsExtentIsParallels3xExtent(const char* path) {
    if (!HasExtension(path, "hds") || !File_IsFile(path)) {
        return false;
    }
    char* directory = nullptr;
    File_SplitName(path, nullptr, &directory, nullptr);
    // No separator is added, so this relies on File_SplitName leaving one at the end of the
    // directory.
    return File_Exists((std::string(Owned<char>(directory).get()) + "DiskDescriptor.xml").c_str());
}

// There is no .Open entry: ParallelsSparseExtentOpen needs a start offset and is called directly.
// Operations that aren't named here are NULL.
const ExtentInterface parallelsSparseExtentInterface = {
    .name = "parallelsSprase",
    .Close = ImageClose,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .GetInfo = GetInfo,
    .GetLegacyInfo = GetLegacyInfo,
    .SetLegacyInfo = SetLegacyInfo,
    .Wait = ImageWait,
    .GetAllocatedSectorChunks = GetAllocatedSectorChunks,
    .SyncData = ImageSyncData,
    .GetSize = GetSize,
    .GetSpaceUsedInfo = GetSpaceUsedInfo,
};
