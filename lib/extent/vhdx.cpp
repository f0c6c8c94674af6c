// VHDX images: a table of blocks that lie anywhere in the file. Nothing of them is ever written.
#include "extent/vhdx.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

#include "base/byteReader.h"
#include "base/crc32.h"
#include "disk/diskLibInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/imageFileInt.h"
#include "extent/vhdxLogInt.h"
#include "io/file.h"
#include "io/filePath.h"

// The extern gives these constants external linkage although they are const, so that other files
// can refer to them.
extern const VhdxGuid VHDX_REGION_BAT = {
    0x2DC27766, 0xF623, 0x4200, {0x9D, 0x64, 0x11, 0x5E, 0x9B, 0xFD, 0x4A, 0x08}};
extern const VhdxGuid VHDX_REGION_METADATA = {
    0x8B7CA206, 0x4790, 0x4B9A, {0xB8, 0xFE, 0x57, 0x5F, 0x05, 0x0F, 0x88, 0x6E}};
extern const VhdxGuid VHDX_FILE_PARAMETERS_ID = {
    0xCAA16737, 0xFA36, 0x4D43, {0xB3, 0xB6, 0x33, 0xF0, 0xAA, 0x44, 0xE7, 0x6B}};
extern const VhdxGuid VHDX_VIRTUALDISK_SIZE_ID = {
    0x2FA54224, 0xCD1B, 0x4876, {0xB2, 0x11, 0x5D, 0xBE, 0xD8, 0x3B, 0xF4, 0xB8}};
extern const VhdxGuid VHDX_LOGICAL_SECTOR_SIZE_ID = {
    0x8141BF1D, 0xA96F, 0x4709, {0xBA, 0x47, 0xF2, 0x33, 0xA8, 0xFA, 0xAB, 0x5F}};
extern const VhdxGuid VHDX_PHYSICAL_SECTOR_SIZE_ID = {
    0xCDA348C7, 0x445D, 0x4471, {0x9C, 0xC9, 0xE9, 0x88, 0x52, 0x51, 0xC5, 0x56}};
extern const VhdxGuid VHDX_PARENT_LOCATOR_ID = {
    0xA8D35F2D, 0xB30B, 0x454D, {0xAB, 0xF7, 0xD3, 0xD8, 0x48, 0x34, 0xAB, 0x0C}};
extern const VhdxGuid VHDX_PAGE83_LOCATOR_ID = {
    0xBECA12AB, 0xB2E6, 0x4523, {0x93, 0xEF, 0xC3, 0x09, 0xE0, 0x00, 0xC7, 0x46}};
extern const VhdxGuid VHDX_PARENT_LOCATOR_TYPE = {
    0xB04AEFB7, 0xD19E, 0x4A81, {0xB7, 0x89, 0x25, 0xB8, 0xE9, 0x44, 0x59, 0x13}};

namespace {

constexpr uint64_t largestDisk = uint64_t{64} << 40;
// An entry of an unknown kind is skipped unless this bit is set; then the image is refused,
// because it can't be understood without the entry. The metadata has a bit of its own for the same
// rule.
constexpr uint32_t regionRequired = 0x1;
constexpr uint32_t metadataRequired = 0x4;
constexpr uint32_t hasParent = 0x2;           // in the file parameters
constexpr uint32_t largestLocator = 1 << 20;  // as large as a metadata region usually is
// One bit for each of the 8388608 sectors makes a bitmap of 1 MiB. A chunk thus covers 4 GiB with
// sectors of 512 bytes and 32 GiB with sectors of 4096.
constexpr uint64_t chunkSectors = 1 << 23;    // that the bitmap of a chunk has bits for
constexpr uint64_t bitmapSize = chunkSectors / 8;
constexpr uint64_t tablePieceSize = 4096;

// Filled step by step while opening: LoadRegions sets the two regions, LoadMetadata the sizes and
// the parent locator, and PrepareTables what is calculated from them. The reading functions take
// all of it as checked.
struct VhdxExtent : ImageExtent {
    VhdxOverlay image;
    VhdxRegion table;
    VhdxRegion metadata;
    uint32_t blockSize;
    bool differencing;
    std::vector<uint8_t> parentLocator;
    uint64_t virtualSize;
    uint32_t sectorSize;  // that the bitmaps count in
    uint64_t chunkRatio;  // blocks a chunk, whose table entries the bitmap's follows
    uint64_t tableEntries;
    ImagePieces tablePieces;
    ImagePieces bitmaps;  // one a chunk
};

VhdxExtent* Vhdx(Extent* extent) {
    return static_cast<VhdxExtent*>(extent);
}

// Hands the error back unchanged, so that a caller can log and return in one statement.
DiskLibError Refuse(DiskLibError error, const char* reason) {
    Log("DISKLIB-Vhdx: %s\n", reason);
    return error;
}

// --- Opening

bool IsHeaderValid(const VhdxHeader& header) {
    // The checksum was made with its own field at zero, so it is computed over a copy with that
    // field cleared. The header itself must keep its value for the comparison.
    VhdxHeader copy = header;
    copy.checksum = 0;
    return header.signature == VHDX_HEADER_SIGNATURE &&
           header.checksum == Crc32_Compute(0, &copy, sizeof copy);
}

// Chooses between the two copies of the header: the valid one with the higher sequence number
// wins. With 7 and 8 the second is taken, but with a wrong checksum in the second it is the first.
DiskLibError LoadHeader(ObjHandle handle, VhdxHeader* result) {
    VhdxHeader headers[2];
    for (int i = 0; i < 2; i++) {
        const DiskLibError error =
            VhdxReadBlock(handle, VHDX_HEADER_OFFSETS[i], sizeof(VhdxHeader), &headers[i]);
        // A copy that can't be read ends the open, whereas a copy that is merely invalid is
        // tolerated as long as the other one is good.
        if (!DiskLibOk(error)) {
            return Refuse(error, i == 0 ? "Cannot read the first VHDX header."
                                        : "Cannot read the second VHDX header.");
        }
    }
    const bool valid[2] = {IsHeaderValid(headers[0]), IsHeaderValid(headers[1])};
    if (!valid[0] && !valid[1]) {
        return Refuse(DISKLIB_INVALIDDISK, "Both headers are invalid.");
    }
    // Two valid copies with one number leave no way to tell which is newer.
    if (valid[0] && valid[1] && headers[0].sequenceNumber == headers[1].sequenceNumber) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK,
                             "DISKLIB-Vhdx: Both headers have the same sequence number: %lu.\n",
                             uint64_t{headers[0].sequenceNumber});
    }
    const bool second =
        valid[1] && (!valid[0] || headers[1].sequenceNumber > headers[0].sequenceNumber);
    *result = headers[second];
    // Only the chosen header has to have a supported version; the other one is never looked at
    // again.
    if (result->version != 1) {
        return DiskLibRefuse(
            DISKLIB_UNSUPPORTEDDISKVERSION,
            "DISKLIB-Vhdx: VHDX version %u not supported. Only version 1 supported.\n",
            unsigned{result->version});
    }
    return DISKLIB_SUCCESS;
}

// The file as its last writer wanted it holds the bytes.
bool IsInImage(const VhdxOverlay& image, uint64_t offset, uint64_t length) {
    return LiesWithin(offset, length, std::max(image.fileSize, image.wantedSize));
}

// Finds the block table and the metadata. It reads through extent->image, so Open must have
// replayed the log before.
DiskLibError LoadRegions(VhdxExtent* extent) {
    VhdxRegionTable header;
    DiskLibError error = extent->image.Read(VHDX_REGION_TABLE_OFFSET, sizeof header, &header);
    if (!DiskLibOk(error)) {
        return Refuse(error, "Cannot read region header.");
    }
    // The table has 64 KiB, its head included.
    constexpr uint32_t mostEntries = ((64 << 10) - sizeof header) / sizeof(VhdxRegion);
    // The limit on the count keeps the loop below inside the 64 KiB of the table.
    if (header.signature != VHDX_REGION_SIGNATURE || header.entryCount > mostEntries) {
        return Refuse(DISKLIB_INVALIDDISK, "Region table signature doesn`t match.");
    }
    int found[2] = {};
    for (uint32_t i = 0; i < header.entryCount; i++) {
        VhdxRegion region;
        error = extent->image.Read(VHDX_REGION_TABLE_OFFSET + sizeof header + i * sizeof region,
                                   sizeof region, &region);
        if (!DiskLibOk(error)) {
            return Refuse(error, "Cannot read region entry.");
        }
        const bool table = region.guid == VHDX_REGION_BAT;
        if (table || region.guid == VHDX_REGION_METADATA) {
            (table ? extent->table : extent->metadata) = region;
            // The flag is the index: 1 counts block tables and 0 counts metadata regions.
            found[table]++;
            if (!IsInImage(extent->image, region.offset, region.length)) {
                return Refuse(DISKLIB_INVALIDDISK, "A region isn't in the file.");
            }
        } else if ((region.flags & regionRequired) != 0) {
            return Refuse(DISKLIB_NOTSUPPORTED, "Required region not recognized.");
        }
    }
    // Each count is tested by itself. Their sum would also be 2 for two block tables without any
    // metadata.
    if (found[0] != 1 || found[1] != 1) {
        return DiskLibRefuse(
            DISKLIB_INVALIDDISK,
            "DISKLIB-Vhdx: Could not read all of the required regions (%d read, %d required).\n",
            found[0] + found[1], 2);
    }
    return DISKLIB_SUCCESS;
}

// Reads an item of a known size.
template <typename T>
DiskLibError ReadItem(const VhdxExtent* extent, const VhdxMetadataItem& item, T* value,
                      const char* reason) {
    // An item that isn't inside the metadata region keeps this error and is never read. Its offset
    // counts from the start of the region, and the number of bytes comes from the type of value,
    // not from the item's length.
    DiskLibError error = DISKLIB_INVALIDDISK;
    if (LiesWithin(item.offset, sizeof *value, extent->metadata.length)) {
        error = extent->image.Read(extent->metadata.offset + item.offset, sizeof *value, value);
    }
    return DiskLibOk(error) ? DISKLIB_SUCCESS : Refuse(error, reason);
}

DiskLibError LoadFileParameters(VhdxExtent* extent, const VhdxMetadataItem& item) {
    uint32_t words[2];
    const DiskLibError error =
        ReadItem(extent, item, &words, "Cannot read FileParamters metadata.");
    if (!DiskLibOk(error)) {
        return error;
    }
    extent->blockSize = words[0];
    extent->differencing = (words[1] & hasParent) != 0;
    // From 1 to 256 MiB in whole MiB. Later code relies on it: the size is a divisor, so it can't
    // be zero, and even the largest block fits 16 times into the smallest chunk of 4 GiB, so
    // chunkRatio can't be zero either.
    if (words[0] < VHDX_MEGABYTE || words[0] > 256 * VHDX_MEGABYTE ||
        words[0] % VHDX_MEGABYTE != 0) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK, "DISKLIB-Vhdx: %u - Invalid block size.\n",
                             words[0]);
    }
    return DISKLIB_SUCCESS;
}

// At most 64 TiB, which also keeps the sums and products of PrepareTables far from overflowing. A
// size of zero is accepted.
DiskLibError LoadVirtualSize(VhdxExtent* extent, const VhdxMetadataItem& item) {
    const DiskLibError error =
        ReadItem(extent, item, &extent->virtualSize, "Cannot read virtual disk size.");
    if (DiskLibOk(error) && extent->virtualSize > largestDisk) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK,
                             "DISKLIB-Vhdx: %lu - virtual disk size too big.\n",
                             extent->virtualSize);
    }
    return error;
}

DiskLibError LoadSectorSize(VhdxExtent* extent, const VhdxMetadataItem& item) {
    const DiskLibError error =
        ReadItem(extent, item, &extent->sectorSize, "Cannot read logical sector size.");
    if (DiskLibOk(error) && extent->sectorSize != 512 && extent->sectorSize != 4096) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK,
                             "DISKLIB-Vhdx: %u - Invalid logical sector size. Only 512 and 4096 "
                             "are valid.\n",
                             extent->sectorSize);
    }
    return error;
}

// The item must be there and readable, but its value isn't used.
DiskLibError LoadPhysicalSectorSize(VhdxExtent* extent, const VhdxMetadataItem& item) {
    uint32_t size;
    return ReadItem(extent, item, &size, "Cannot read physical sector size.");
}

DiskLibError LoadParentLocator(VhdxExtent* extent, const VhdxMetadataItem& item) {
    DiskLibError error = DISKLIB_INVALIDDISK;
    // Both tests come before the resize, so a damaged length can't cause a huge allocation.
    if (LiesWithin(item.offset, item.length, extent->metadata.length) &&
        item.length <= largestLocator) {
        extent->parentLocator.resize(item.length);
        error = extent->image.Read(extent->metadata.offset + item.offset, item.length,
                                   extent->parentLocator.data());
    }
    return DiskLibOk(error) ? DISKLIB_SUCCESS : Refuse(error, "Cannot read parent locator.");
}

// One row for each kind of item that is known. A NULL Load marks a kind that is recognized but not
// read, so its required flag doesn't make the open fail.
struct MetadataKind {
    const VhdxGuid* guid;
    DiskLibError (*Load)(VhdxExtent* extent, const VhdxMetadataItem& item);
    bool required;  // in every image, once
};
constexpr MetadataKind metadataKinds[] = {
    {&VHDX_FILE_PARAMETERS_ID, LoadFileParameters, true},
    {&VHDX_VIRTUALDISK_SIZE_ID, LoadVirtualSize, true},
    {&VHDX_LOGICAL_SECTOR_SIZE_ID, LoadSectorSize, true},
    {&VHDX_PHYSICAL_SECTOR_SIZE_ID, LoadPhysicalSectorSize, true},
    {&VHDX_PARENT_LOCATOR_ID, LoadParentLocator, false},
    {&VHDX_PAGE83_LOCATOR_ID, nullptr, false},
};

// Walks the items in the order of the file, which can be any. Checks that need more than one item
// therefore wait until the loop is over.
DiskLibError LoadMetadata(VhdxExtent* extent) {
    VhdxMetadataTable header;
    DiskLibError error = extent->image.Read(extent->metadata.offset, sizeof header, &header);
    if (!DiskLibOk(error)) {
        return Refuse(error, "Cannot read metadata table header.");
    }
    if (header.signature != VHDX_METADATA_SIGNATURE) {
        return Refuse(DISKLIB_INVALIDDISK, "Metadata header signature doesn`t match.");
    }
    int found[std::size(metadataKinds)] = {};
    for (uint32_t i = 0; i < header.entryCount; i++) {
        VhdxMetadataItem item;
        error = extent->image.Read(extent->metadata.offset + sizeof header + i * sizeof item,
                                   sizeof item, &item);
        if (!DiskLibOk(error)) {
            return Refuse(error, "Cannot read metadata table entry.");
        }
        const auto* kind =
            std::find_if(std::begin(metadataKinds), std::end(metadataKinds),
                         [&](const MetadataKind& each) { return *each.guid == item.guid; });
        if (kind == std::end(metadataKinds)) {
            if ((item.flags & metadataRequired) != 0) {
                return Refuse(DISKLIB_NOTSUPPORTED, "Required metadata entry not recognized.");
            }
            continue;
        }
        found[kind - metadataKinds]++;
        error = kind->Load != nullptr ? kind->Load(extent, item) : DISKLIB_SUCCESS;
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    int required = 0;
    int present = 0;
    // A required item counts only when it was found exactly once. With the file parameters given
    // twice, 3 of 4 are present and the image is refused.
    for (size_t i = 0; i < std::size(metadataKinds); i++) {
        required += metadataKinds[i].required;
        present += metadataKinds[i].required && found[i] == 1;
    }
    if (present != required) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK,
                             "DISKLIB-Vhdx: Could not read all of the required metadata entries "
                             "(%d read, %d required).\n",
                             present, required);
    }
    // The flag and the locator are separate items, so they can only be compared here. A locator
    // without the flag does no harm and is ignored.
    if (extent->differencing && extent->parentLocator.empty()) {
        return Refuse(DISKLIB_INVALIDDISK, "Could not read the parent locator entry.");
    }
    return DISKLIB_SUCCESS;
}

// Every later look at the table and the bitmaps relies on this.
DiskLibError PrepareTables(VhdxExtent* extent) {
    // Needs the sizes that LoadMetadata has checked. Rounding up gives a partly used last block
    // its entry: 10 GiB in blocks of 32 MiB are 320 blocks. With sectors of 512 bytes a chunk has
    // 4 GiB / 32 MiB = 128 blocks, which makes 3 chunks.
    const uint64_t blocks = (extent->virtualSize + extent->blockSize - 1) / extent->blockSize;
    extent->chunkRatio = chunkSectors * extent->sectorSize / extent->blockSize;
    const uint64_t chunks = (blocks + extent->chunkRatio - 1) / extent->chunkRatio;
    // A differencing image has a bitmap entry behind every chunk, even one that isn't full: 3 *
    // 129 = 387 entries for 320 blocks. In other images the table ends with the last block, so
    // only the places between chunks count: 320 + 319 / 128 = 322.
    extent->tableEntries = extent->differencing ? chunks * (extent->chunkRatio + 1)
                           : blocks != 0        ? blocks + (blocks - 1) / extent->chunkRatio
                                                : 0;
    const uint64_t bytes = extent->tableEntries * sizeof(uint64_t);
    // After this test the entry of any block on the disk, and that of its bitmap in a differencing
    // image, lies inside the table's region.
    if (bytes > extent->table.length) {
        return Refuse(DISKLIB_INVALIDDISK, "The block allocation table is too small.");
    }
    // The last piece may reach beyond the entries, but a region is made of whole MiB.
    if (extent->table.length % tablePieceSize != 0) {
        return Refuse(DISKLIB_INVALIDDISK, "The block allocation table has an odd length.");
    }
    extent->tablePieces.Resize((bytes + tablePieceSize - 1) / tablePieceSize, tablePieceSize);
    // Without a parent there are no bitmaps to keep, and FindPartialRun refuses such an image
    // before it asks for one.
    extent->bitmaps.Resize(extent->differencing ? chunks : 0, bitmapSize);
    return DISKLIB_SUCCESS;
}

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** result) {
    auto extent = std::make_unique<VhdxExtent>();
    extent->component = "DISKLIB-Vhdx:";
    // Refused unless the caller wants to read only, or wants no transfers at all.
    if ((params->openFlags & (OPEN_NOIO | OPEN_RDONLY)) == 0) {
        extent->path = text;
        return ImageRefuse(extent.get(), DISKLIB_OPENRDONLY, "VHDX cannot be opened for writing.");
    }
    DiskLibError error = ImageOpen(extent.get(), &vhdxExtentInterface, params, text, directory,
                                   FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_EXCLUSIVE_WRITE);
    if (!DiskLibOk(error)) {
        return error;
    }
    VhdxHeader header;
    // The reason is set before each step, so that the message names the one that failed;
    // PrepareTables shares that of the metadata. The order matters: the log needs the header, the
    // regions are read through the replayed log, the metadata needs its region, and the tables
    // need the sizes.
    const char* reason = "Failed to load the VHDX header.";
    error = LoadHeader(extent->handle, &header);
    if (DiskLibOk(error)) {
        reason = "Failed to load the redo log.";
        error = extent->image.Replay(extent->handle, &header);
    }
    if (DiskLibOk(error)) {
        reason = "Failed to read the VHDX regions.";
        error = LoadRegions(extent.get());
    }
    if (DiskLibOk(error)) {
        reason = "Failed to read the VHDX metadata.";
        error = LoadMetadata(extent.get());
    }
    if (DiskLibOk(error)) {
        error = PrepareTables(extent.get());
    }
    if (!DiskLibOk(error)) {
        ImageRefuse(extent.get(), error, reason);
        // ImageClose takes over the extent, which is open by now. Hence the release: the
        // unique_ptr must not delete it a second time.
        ImageClose(extent.release());
        return error;
    }
    extent->params.access = EXTENT_RDONLY;
    ImageSettleSize(extent.get(), extent->virtualSize / DISKLIB_SECTOR_SIZE);
    *result = extent.release();
    return DISKLIB_SUCCESS;
}

// --- Reading

DiskLibError ReadTableEntry(VhdxExtent* extent, uint64_t index, uint64_t* entry) {
    // Entry 600 lies at byte 4800, which is byte 704 of piece 1. Entries have 8 bytes and pieces
    // 4096, so no entry crosses from one piece into the next.
    const uint64_t offset = index * sizeof *entry;
    const uint64_t piece = offset / tablePieceSize;
    uint8_t* bytes = nullptr;
    const DiskLibError error = extent->tablePieces.Get(
        piece,
        [&](uint8_t* buffer, uint64_t size) {
            return extent->image.Read(extent->table.offset + piece * size, size, buffer);
        },
        &bytes);
    if (!DiskLibOk(error)) {
        return Refuse(error, "Failed to read bat entry.");
    }
    // Copied, because the piece is an array of bytes and not of 64-bit numbers.
    memcpy(entry, bytes + offset % tablePieceSize, sizeof *entry);
    return DISKLIB_SUCCESS;
}

// An entry holds the state in its low three bits and the place in the file as a multiple of 1 MiB:
// 0x500006 means state 6 at 0x500000.
constexpr VhdxBlockState StateOf(uint64_t entry) {
    return static_cast<VhdxBlockState>(entry & 7);
}
constexpr uint64_t OffsetOf(uint64_t entry) {
    return entry & ~(VHDX_MEGABYTE - 1);
}
DiskLibError ReadBlockEntry(VhdxExtent* extent, uint64_t sector, uint64_t* entry) {
    const uint64_t block = sector * DISKLIB_SECTOR_SIZE / extent->blockSize;
    // Skips the bitmap entries of all earlier chunks. With 128 blocks a chunk, block 127 has entry
    // 127, but block 128 has entry 129, as 128 belongs to the first bitmap.
    return ReadTableEntry(extent, block + block / extent->chunkRatio, entry);
}

// In a block of which only some sectors are here.
DiskLibError FindPartialRun(VhdxExtent* extent, uint64_t sector, uint64_t limit, ImageRun* run) {
    // The chunk is measured in bytes, since sector counts our sectors while the bitmap counts
    // those of the image, which may be larger.
    const uint64_t chunkBytes = chunkSectors * extent->sectorSize;
    const uint64_t chunk = sector * DISKLIB_SECTOR_SIZE / chunkBytes;
    const uint64_t start = sector * DISKLIB_SECTOR_SIZE % chunkBytes;
    // Only a differencing image has entries for all its bitmaps, so the index calculated below
    // might lie outside the table of another one.
    if (!extent->differencing) {
        return Refuse(DISKLIB_INVALIDDISK, "A partial block has no bitmap.");
    }
    uint64_t entry = 0;
    // The bitmap's entry is the last of its chunk: with 128 blocks a chunk, chunk 2 has it at 2 *
    // 129 + 128 = 386.
    DiskLibError error =
        ReadTableEntry(extent, chunk * (extent->chunkRatio + 1) + extent->chunkRatio, &entry);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (StateOf(entry) != VHDX_BLOCK_PRESENT) {
        return Refuse(DISKLIB_INVALIDDISK, "A partial block has no bitmap.");
    }
    uint8_t* bitmap = nullptr;
    error = extent->bitmaps.Get(
        chunk,
        [&](uint8_t* buffer, uint64_t size) {
            return extent->image.Read(OffsetOf(entry), size, buffer);
        },
        &bitmap);
    if (!DiskLibOk(error)) {
        return Refuse(error, "Failed to read the bitmap.");
    }
    // A bit may stand for several of our sectors, of which the request can begin with a later one.
    const uint64_t first = start / extent->sectorSize;
    // Rounded up to include the bit of the last byte. With image sectors of 4096 bytes, our sector
    // 9 with a limit of 4 starts at byte 4608 and ends before 6656, so first is 1 and end is 2.
    const uint64_t end = (start + limit * DISKLIB_SECTOR_SIZE - 1) / extent->sectorSize + 1;
    bool held = false;
    const uint64_t bits = ImageCountBits(bitmap, first, end, false, &held);
    // The bits count from the start of an image sector, the request perhaps from its middle, so
    // the part before it is taken off. In the example one bit gives 2 * 4096 - 4608 = 3584 bytes,
    // or 7 sectors, which the limit cuts to 4.
    const uint64_t bytes = (first + bits) * extent->sectorSize - start;
    *run = {std::min(limit, bytes / DISKLIB_SECTOR_SIZE),
            held ? EXTENT_RUN_HELD : EXTENT_RUN_ABSENT};
    return DISKLIB_SUCCESS;
}

// Tells how the sectors from here on are stored, and how far that answer holds. RWv and
// GetAllocatedSectorChunks both use it, so they agree on what the image holds.
DiskLibError FindRun(Extent* base, uint64_t sector, uint64_t limit, ImageRun* run) {
    VhdxExtent* extent = Vhdx(base);
    const uint64_t blockSectors = extent->blockSize / DISKLIB_SECTOR_SIZE;
    // One entry speaks for one block, so a run never goes beyond it. With 65536 sectors a block, a
    // run from sector 65530 has at most 6, whatever the limit.
    run->sectors = std::min(limit, blockSectors - sector % blockSectors);
    uint64_t entry = 0;
    const DiskLibError error = ReadBlockEntry(extent, sector, &entry);
    if (!DiskLibOk(error)) {
        return error;
    }
    switch (StateOf(entry)) {
        // These three have no data in this file. They are kept apart from zeros, because in a
        // differencing image the parent may have the data.
        case VHDX_BLOCK_ABSENT:
        case VHDX_BLOCK_UNDEFINED:
        case VHDX_BLOCK_UNMAPPED:
            run->kind = EXTENT_RUN_ABSENT;
            return DISKLIB_SUCCESS;
        case VHDX_BLOCK_ZERO:
            run->kind = EXTENT_RUN_ZERO;
            return DISKLIB_SUCCESS;
        case VHDX_BLOCK_PRESENT:
            run->kind = EXTENT_RUN_HELD;
            return DISKLIB_SUCCESS;
        case VHDX_BLOCK_PARTIAL:
            // The limit is the run already cut to this block, so the bitmap isn't consulted for
            // sectors of the next one, whose state may differ.
            return FindPartialRun(extent, sector, run->sectors, run);
        default:
            return Refuse(DISKLIB_INVALIDDISK, "Invalid block state.");
    }
}

DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return piece->read ? ImageRWv(extent, request, piece, FindRun) : DISKLIB_NOTSUPPORTED;
}

// Reads what lies in one block.
void ReadRun(VhdxExtent* extent, const IOVector* run, DiskLinkCompletionRecord* record) {
    // The run must lie within one block, which DoRWv sees to. The entry starts at zero so that the
    // offset below is defined even after an error; it isn't used then.
    uint64_t entry = 0;
    DiskLibError error = ReadBlockEntry(extent, run->startSector, &entry);
    uint64_t offset = OffsetOf(entry) + run->startSector * DISKLIB_SECTOR_SIZE % extent->blockSize;
    // The usual case: all the bytes are in the file, and the transfer is queued with the record.
    // The fallback below reads at once instead, through extent->image.
    if (DiskLibOk(error) && offset + run->numBytes <= extent->image.fileSize) {
        ImageQueue(extent, run, offset, record);
        return;
    }
    // The file may end before the block does; the rest was never written.
    for (uint32_t i = 0; DiskLibOk(error) && i < run->numEntries; i++) {
        error = extent->image.Read(offset, run->entries[i].iov_len, run->entries[i].iov_base);
        offset += run->entries[i].iov_len;
    }
    DiskLinkCompletionRecordUpdate(record, run->numBytes, error);
}

DiskLibError DoRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    VhdxExtent* extent = Vhdx(base);
    if (!piece->read) {
        return DISKLIB_NOTSUPPORTED;
    }
    // Neighbouring blocks can lie anywhere in the file, so the piece is cut at block borders and
    // each part looks up its own place.
    ImageForEachBlock(piece, extent->blockSize / DISKLIB_SECTOR_SIZE, 0,
                      [&](const IOVector* run) { ReadRun(extent, run, request.record); });
    return DISKLIB_ASYNC;
}

DiskLibError GetAllocatedSectorChunks(Extent* extent, uint64_t chunkSize, uint64_t start,
                                      uint64_t count, uint32_t, void*, BitVector* chunks) {
    return ImageMarkHeldChunks(extent, chunkSize, start, count, chunks, FindRun);
}

// --- Descriptions

DiskLibError GetInfo(Extent* extent, ExtentInfo** info) {
    constexpr uint32_t largestGrain = 128;
    return ImageMakeInfo(
        ImageOf(extent), EXTENT_VHDX, Vhdx(extent)->virtualSize / DISKLIB_SECTOR_SIZE,
        std::min(largestGrain, Vhdx(extent)->blockSize / DISKLIB_SECTOR_SIZE), info);
}

// The parent's path by the best name that the locator has for it. NULL without any.
Owned<char> ParentPath(const VhdxExtent* extent) {
    // The locator is a header, a row of entries, and the keys and values that these point to by
    // offsets from its start. Every offset and length comes from the file and is tested before
    // use.
    const std::vector<uint8_t>& item = extent->parentLocator;
    VhdxLocatorHeader header;
    if (item.size() < sizeof header) {
        return nullptr;
    }
    memcpy(&header, item.data(), sizeof header);
    // Dividing the space by the size of an entry, instead of multiplying the count, can't
    // overflow. It ensures that all entries read by find are inside the item.
    if (!(header.type == VHDX_PARENT_LOCATOR_TYPE) ||
        header.entryCount > (item.size() - sizeof header) / sizeof(VhdxLocatorEntry)) {
        return nullptr;
    }
    const auto find = [&](std::u16string_view key) -> Owned<char> {
        for (uint32_t i = 0; i < header.entryCount; i++) {
            VhdxLocatorEntry entry;
            memcpy(&entry, &item[sizeof header + i * sizeof entry], sizeof entry);
            // Compares by subtraction, as a sum of 32 bits could wrap: in 100 bytes, offset 90 and
            // length 0xFFFFFFF0 would add up to 74 and seem to fit.
            const auto fits = [&](uint32_t offset, uint32_t length) {
                return offset <= item.size() && length <= item.size() - offset;
            };
            // The ranges are tested before the comparison reads the key. Keys are compared byte
            // for byte as UTF-16, without a terminator, so case matters.
            if (fits(entry.keyOffset, entry.keyLength) &&
                fits(entry.valueOffset, entry.valueLength) &&
                entry.keyLength == key.size() * sizeof(char16_t) &&
                memcmp(item.data() + entry.keyOffset, key.data(), entry.keyLength) == 0) {
                return ImageDecodeName(item.data() + entry.valueOffset, entry.valueLength, false);
            }
        }
        return nullptr;
    };
    // The relative path comes first, since it still fits when both images have moved together. It
    // is joined to the directory of this image; if the full path of that can't be found, the other
    // two names are tried.
    if (const Owned<char> relative = find(u"relative_path")) {
        const Owned<char> full(File_FullPath(extent->path.c_str()));
        if (full != nullptr) {
            char* directory = nullptr;
            File_GetPathName(full.get(), &directory, nullptr);
            // The temporary owner frees the directory, but only after the join has used it.
            return Owned<char>(File_PathJoin(Owned<char>(directory).get(), relative.get()));
        }
    }
    Owned<char> absolute = find(u"volume_path");
    return absolute != nullptr ? std::move(absolute) : find(u"absolute_win32_path");
}

DiskLibError GetLegacyInfo(Extent* base, DiskLibLegacyInfo** result) {
    constexpr uint32_t virtualHWVersion = 10;
    const VhdxExtent* extent = Vhdx(base);
    Owned<char> parent;
    if (extent->differencing) {
        // Looked up before the info is made, so that a failure has nothing to free. An image
        // without a parent goes on with a NULL name.
        parent = ParentPath(extent);
        if (parent == nullptr) {
            return Refuse(DISKLIB_INVALIDDISK, "The parent locator names no parent.");
        }
    }
    DiskLibLegacyInfo* info =
        ImageMakeLegacyInfo(extent->virtualSize / DISKLIB_SECTOR_SIZE, virtualHWVersion);
    info->hasParent = extent->differencing;
    info->parentFileName = parent.release();
    *result = info;
    return DISKLIB_SUCCESS;
}

}  // namespace

// Reads straight from the file and knows nothing of the log. That is why LoadHeader can use it
// before the replay, while later steps go through extent->image.
DiskLibError VhdxReadBlock(ObjHandle handle, uint64_t offset, uint32_t length, void* buffer) {
    return ImageTransfer(handle, false, offset, buffer, length);
}

// A quick test by size and signature. A file that is too short or can't be read is simply no VHDX
// image; the error isn't passed on.
bool VhdxExtentIsVhdxExtent(ObjHandle handle) {
    uint64_t size = 0;
    const ObjLibError error = ObjLib_GetSize(handle, &size);
    char signature[8];
    if (error != OBJLIB_SUCCESS || size < VHDX_REGION_TABLE_OFFSET ||
        !DiskLibOk(VhdxReadBlock(handle, 0, sizeof signature, signature))) {
        return false;
    }
    // All eight bytes are compared with memcmp, as the signature read from the file has no
    // terminator.
    return memcmp(signature, VHDX_FILE_SIGNATURE, sizeof signature) == 0;
}

const ExtentInterface vhdxExtentInterface = {
    .name = "vhdx",
    .Open = Open,
    .Close = ImageClose,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .GetInfo = GetInfo,
    .SetInfo = ImageSetInfo,
    .GetLegacyInfo = GetLegacyInfo,
    .Wait = ImageWait,
    .GetAllocatedSectorChunks = GetAllocatedSectorChunks,
    .GetSize = ImageGetSize,
    .GetSpaceUsedInfo = ImageGetSpaceUsedInfo,
};
