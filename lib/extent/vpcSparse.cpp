// Dynamic and differencing VHD images: blocks that are appended when they are first written to,
// each behind a bitmap of the sectors that it holds.
//
// Whatever moment the process ends at, the file is a whole image: a block enters the table when it
// lies before a footer, empty, and a sector enters the bitmap when its data is there. So only one
// thread at a time changes tables, and it writes at once, while data that goes where data was is
// queued.
#include <algorithm>
#include <cstring>
#include <mutex>
#include <vector>

#include "base/byteReader.h"
#include "disk/diskLibInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/imageFileInt.h"
#include "extent/vpcUtil.h"
#include "io/file.h"
#include "io/filePath.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint32_t unallocated = 0xFFFFFFFF;
// One bit for each sector: 2 MiB are 4096 sectors and fill the 512 bytes, while 512 KiB are 1024
// sectors and need just 128 of them.
constexpr uint32_t bitmapSize = 512;  // of both block sizes that there are
constexpr uint32_t blockSizes[] = {512 << 10, 2 << 20};
constexpr uint32_t relativePath = 0x57327275;  // "W2ru", as a locator's platform
constexpr uint32_t absolutePath = 0x57326B75;  // "W2ku"
constexpr uint64_t largestFile = uint64_t{UINT32_MAX} * sectorSize;  // that the table can name

// The numbers in header are converted and serve lookups, while footer keeps the file's bytes for
// AppendBlock to write again. Once the image is open, table and footerSector change under the
// lock; table is also read without it, through BlockEntry.
struct VpcSparseExtent : ImageExtent {
    VpcSparseHeader header;
    VpcFooter footer;       // as it lies in the file
    uint64_t capacity;      // in sectors
    uint64_t blockSectors;  // without the bitmap
    std::mutex lock;        // around changes of the image's tables and of its end
    uint64_t footerSector;
    // The first sector of each block, before its bitmap. Any thread may read; empty without I/O.
    std::vector<uint32_t> table;
    ImagePieces bitmaps;
};

VpcSparseExtent* Vpc(Extent* extent) {
    return static_cast<VpcSparseExtent*>(extent);
}

bool IsDifferencing(const VpcSparseExtent* extent) {
    return extent->header.footer.diskType == VPC_TYPE_DIFFERENCING;
}

// --- Opening

bool IsSparseFooter(const VpcFooter& footer) {
    return (footer.diskType == VPC_TYPE_DYNAMIC || footer.diskType == VPC_TYPE_DIFFERENCING) &&
           memcmp(footer.cookie, VPC_COOKIE, sizeof footer.cookie) == 0;
}

// DISKLIB_INVALIDDISK for other files. `raw` may be NULL.
DiskLibError ReadHeader(ObjHandle handle, uint64_t fileSize, VpcSparseHeader* header,
                        VpcFooter* raw) {
    if (fileSize < sizeof *header) {
        return DISKLIB_INVAL;
    }
    const DiskLibError error = VpcUtilRWBlock(handle, sizeof *header, false, header, 0);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The copy is taken before the conversion, since AppendBlock writes it back to the file, where
    // numbers are big-endian.
    if (raw != nullptr) {
        *raw = header->footer;
    }
    ConvertFromBigEndianVpcSparseHeader(header);
    const VpcDynamicHeader& dynamic = header->dynamic;
    if (!IsSparseFooter(header->footer) ||
        memcmp(dynamic.cookie, VPC_SPARSE_COOKIE, sizeof dynamic.cookie) != 0) {
        return DISKLIB_INVALIDDISK;
    }
    const uint32_t blockSize = dynamic.blockSize;
    // With these two sizes one sector is enough for a block's bitmap, and blockSectors can't be 0
    // in the divisions that follow.
    if (std::find(std::begin(blockSizes), std::end(blockSizes), blockSize) ==
        std::end(blockSizes)) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK,
                             "DISKLIB-VPCSPARSE: %x (%u) is not a valid block size \n", blockSize,
                             blockSize);
    }
    return DISKLIB_SUCCESS;
}

// Every later look at a block relies on this.
const char* LoadTable(VpcSparseExtent* extent, uint64_t fileSize) {
    const VpcDynamicHeader& dynamic = extent->header.dynamic;
    // Rounded up, so that a last block that the disk fills in part has an entry too: 5000 sectors
    // in blocks of 4096 give (5000 + 4095) / 4096 = 2.
    const uint64_t blocks = (extent->capacity + extent->blockSectors - 1) / extent->blockSectors;
    const uint64_t entries = dynamic.maxTableEntries;
    // The whole table must lie in the file, even entries past the disk's end, which aren't loaded.
    // WriteTableEntry counts on this when it works out its offset.
    if (blocks > entries ||
        !LiesWithin(dynamic.tableOffset, entries * sizeof(uint32_t), fileSize)) {
        return "The table doesn't cover the disk.";
    }
    extent->table.resize(blocks);
    if (blocks != 0 && !DiskLibOk(ImageTransfer(extent->handle, false, dynamic.tableOffset,
                                                extent->table.data(), blocks * sizeof(uint32_t)))) {
        return "Reading the block table failed.";
    }
    // The sectors that a block takes with its bitmap: 1 + 4096 = 4097 for 2 MiB. The sum with an
    // entry is made in 64 bits, so a large entry can't wrap past the check. A block may end right
    // where the footer begins.
    const uint64_t blockEnd = bitmapSize / sectorSize + extent->blockSectors;
    for (uint32_t& entry : extent->table) {
        entry = VpcUtilReverseBigEndianUint32(entry);
        if (entry != unallocated && entry + blockEnd > extent->footerSector) {
            return "A block isn't in the file.";
        }
    }
    extent->bitmaps.Resize(blocks, bitmapSize);
    return nullptr;
}

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** result) {
    auto extent = std::make_unique<VpcSparseExtent>();
    extent->component = "DISKLIB-VPCSPARSE:";
    DiskLibError error = ImageOpen(extent.get(), &vpcSparseExtentInterface, params, text, directory,
                                   FILEIO_OPEN_ACCESS_READ);
    if (!DiskLibOk(error)) {
        return error;
    }
    uint64_t fileSize = 0;
    const char* reason = "Failed to determine file size.";
    error = ImageFileSize(extent.get(), &fileSize);
    if (DiskLibOk(error)) {
        reason = "Failed to load header.";
        error = ReadHeader(extent->handle, fileSize, &extent->header, &extent->footer);
    }
    if (DiskLibOk(error)) {
        // The added 1 makes up for a footer without its last byte: files of 2048 and of 2047 bytes
        // both give 4 - 1 = 3.
        extent->footerSector = (fileSize + 1) / sectorSize - 1;
        extent->capacity = extent->header.footer.currentSize / sectorSize;
        extent->blockSectors = extent->header.dynamic.blockSize / sectorSize;
        // Without I/O the table stays empty, which GetAllocatedSectorChunks looks for. The header
        // is read in either case, as the capacity comes from it.
        reason = (params->openFlags & OPEN_NOIO) == 0 ? LoadTable(extent.get(), fileSize) : nullptr;
        error = reason != nullptr ? DISKLIB_INVALIDDISK : DISKLIB_SUCCESS;
    }
    if (!DiskLibOk(error)) {
        ImageRefuse(extent.get(), error, reason);
        ImageClose(extent.release());
        return error;
    }
    ImageSettleSize(extent.get(), extent->capacity);
    *result = extent.release();
    return DISKLIB_SUCCESS;
}

// --- Reading

uint32_t BlockEntry(VpcSparseExtent* extent, uint64_t block) {
    return __atomic_load_n(&extent->table[block], __ATOMIC_ACQUIRE);
}

// The bitmap is the first sector of its block, so the entry itself is the place to read from.
// Callers have to sort out unallocated entries before.
DiskLibError GetBitmap(VpcSparseExtent* extent, uint64_t block, uint32_t entry, uint8_t** bitmap) {
    return extent->bitmaps.Get(
        block,
        [&](uint8_t* buffer, uint64_t size) {
            return ImageTransfer(extent->handle, false, entry * sectorSize, buffer, size);
        },
        bitmap);
}

// Tells the state of the sectors from this one on and for how many it stays the same, up to the
// limit or the end of the block. With blocks of 4096, sector 4000 and a limit of 500 give first
// 4000 and end 4096, so at most 96 sectors.
DiskLibError FindRun(Extent* base, uint64_t sector, uint64_t limit, ImageRun* run) {
    VpcSparseExtent* extent = Vpc(base);
    const uint64_t block = sector / extent->blockSectors;
    const uint64_t first = sector % extent->blockSectors;
    const uint64_t end = std::min(first + limit, extent->blockSectors);
    const uint32_t entry = BlockEntry(extent, block);
    if (entry == unallocated) {
        *run = {end - first, EXTENT_RUN_ABSENT};
        return DISKLIB_SUCCESS;
    }
    uint8_t* bitmap = nullptr;
    const DiskLibError error = GetBitmap(extent, block, entry, &bitmap);
    if (!DiskLibOk(error)) {
        return error;
    }
    bool held = false;
    run->sectors = ImageCountBits(bitmap, first, end, true, &held);
    // A clear bit in a differencing image leaves the sector to the parent. In a dynamic image it
    // is reported as zeros, whereas a block without an entry was reported as absent above for both
    // kinds.
    run->kind = held                     ? EXTENT_RUN_HELD
                : IsDifferencing(extent) ? EXTENT_RUN_ABSENT
                                         : EXTENT_RUN_ZERO;
    return DISKLIB_SUCCESS;
}

DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return ImageRWv(extent, request, piece, FindRun);
}

// The sector may be counted from the start of the disk or of the block, as the remainder is the
// same. With blocks of 4096, entry 3 and sector 4100 give 1536 + 512 + 4 * 512 = 4096.
uint64_t FileOffset(const VpcSparseExtent* extent, uint32_t entry, uint64_t sector) {
    return entry * sectorSize + bitmapSize + sector % extent->blockSectors * sectorSize;
}

// --- Writing. The lock is held in this section.

DiskLibError WriteTableEntry(VpcSparseExtent* extent, uint64_t block, uint32_t entry) {
    uint32_t value = VpcUtilReverseBigEndianUint32(entry);
    return ImageTransfer(extent->handle, true,
                         extent->header.dynamic.tableOffset + block * sizeof value, &value,
                         sizeof value);
}

// Appends an empty block. Its footer is there before the old one goes, and a failure brings that
// back.
DiskLibError AppendBlock(VpcSparseExtent* extent, uint64_t block) {
    const uint64_t oldFooter = extent->footerSector;
    // The block begins where the old footer is. With that at sector 3 and blocks of 4096, the
    // bitmap goes to 3, the data to 4 up to 4099 and the new footer to 4100.
    const uint64_t newFooter = oldFooter + bitmapSize / sectorSize + extent->blockSectors;
    // This limit also keeps oldFooter below the value of unallocated, so the entry of a real block
    // can't be taken for that mark.
    if (newFooter * sectorSize >= largestFile) {
        return DISKLIB_TOOBIGFORFS;
    }
    VpcFooter footer = extent->footer;
    DiskLibError error =
        ImageTransfer(extent->handle, true, newFooter * sectorSize, &footer, sizeof footer);
    if (DiskLibOk(error)) {
        // This goes over the old footer, so the new one has to be written first. The table may
        // name the block just after this, or the footer's bytes would be read as bits of present
        // sectors.
        uint8_t bitmap[bitmapSize] = {};
        error = ImageTransfer(extent->handle, true, oldFooter * sectorSize, bitmap, sizeof bitmap);
    }
    if (DiskLibOk(error)) {
        error = WriteTableEntry(extent, block, static_cast<uint32_t>(oldFooter));
    }
    if (!DiskLibOk(error)) {
        Log("%s \"%s\" : failed to grow disk: %s.\n", extent->component, extent->path.c_str(),
            DiskLib_Err2String(error));
        // The table lets go of the block before the old footer comes back to that sector, and the
        // file is cut behind the footer last. In memory nothing has changed yet, so the block
        // still counts as unallocated.
        WriteTableEntry(extent, block, unallocated);
        ImageTransfer(extent->handle, true, oldFooter * sectorSize, &footer, sizeof footer);
        ObjLib_Truncate(extent->handle, (oldFooter + 1) * sectorSize, 0);
        return error;
    }
    extent->footerSector = newFooter;
    // Stored last, since from here on other threads use the block without taking the lock.
    __atomic_store_n(&extent->table[block], static_cast<uint32_t>(oldFooter), __ATOMIC_RELEASE);
    return DISKLIB_SUCCESS;
}

// Marks sectors of a block as present, in the file first.
DiskLibError MarkPresent(VpcSparseExtent* extent, uint32_t entry, uint8_t* bitmap, uint64_t first,
                         uint64_t count) {
    uint8_t changed[bitmapSize];
    memcpy(changed, bitmap, sizeof changed);  // only holders of the lock write there
    // The highest bit of a byte stands for its first sector: sector 10 of the block is 0x80 >> 2 =
    // 0x20 in byte 1.
    for (uint64_t bit = first; bit < first + count; bit++) {
        changed[bit / 8] |= static_cast<uint8_t>(0x80 >> bit % 8);
    }
    // The whole bitmap is written, so two threads doing this at once could each write the other's
    // new bits as clear. As a copy goes out, a failure leaves the bits in memory as they were.
    const DiskLibError error =
        ImageTransfer(extent->handle, true, entry * sectorSize, changed, sizeof changed);
    if (DiskLibOk(error)) {
        // Just the bytes with changed bits are stored: sectors 6 to 9 touch bytes 0 and 1. The
        // count must not be 0, as the last sector is first + count - 1.
        for (uint64_t i = first / 8; i <= (first + count - 1) / 8; i++) {
            __atomic_store_n(&bitmap[i], changed[i], __ATOMIC_RELEASE);
        }
    }
    return error;
}

// --- Writing

DiskLibError WriteNow(const VpcSparseExtent* extent, const IOVector* run, uint64_t offset) {
    ObjIORequest request = {};
    request.entries = run->entries;
    request.count = run->numEntries;
    request.write = true;
    request.offset = offset;
    request.length = run->numBytes;
    return DiskLib_MakeErrorFromObj(ObjLib_Queue(extent->handle, &request));
}

// The run must lie within one block, which DoRWv gets from ImageForEachBlock. If a sector isn't
// present yet, the data is written first and the bitmap after it; the other way round, a process
// that ends in between would leave sectors marked whose data never came.
void WriteRun(VpcSparseExtent* extent, const IOVector* run, DiskLinkCompletionRecord* record) {
    const uint64_t block = run->startSector / extent->blockSectors;
    const uint64_t first = run->startSector % extent->blockSectors;
    DiskLibError error = DISKLIB_SUCCESS;
    if (BlockEntry(extent, block) == unallocated) {
        const std::lock_guard hold(extent->lock);
        // Another thread may have appended the block since the first look. Without this second one
        // it would be appended again, and the new entry would hide the data written to the first.
        if (BlockEntry(extent, block) == unallocated) {
            error = AppendBlock(extent, block);
        }
    }
    const uint32_t entry = BlockEntry(extent, block);
    uint8_t* bitmap = nullptr;
    // After a failed AppendBlock the entry is still unallocated, so nothing may be worked out from
    // it.
    if (DiskLibOk(error)) {
        error = GetBitmap(extent, block, entry, &bitmap);
    }
    if (DiskLibOk(error)) {
        bool held = false;
        const uint64_t same = ImageCountBits(bitmap, first, first + run->numSectors, true, &held);
        // The count covers the first stretch of equal bits, so all sectors are present if that
        // stretch is held and as long as the run. The queue is then given the record, and the
        // update at the end is for the other ways out.
        if (held && same == run->numSectors) {
            ImageQueue(extent, run, FileOffset(extent, entry, first), record);
            return;
        }
        error = WriteNow(extent, run, FileOffset(extent, entry, first));
    }
    if (DiskLibOk(error)) {
        // The data went out without the lock, so that writers of a block hold each other up just
        // for its bitmap.
        const std::lock_guard hold(extent->lock);
        error = MarkPresent(extent, entry, bitmap, first, run->numSectors);
    }
    DiskLinkCompletionRecordUpdate(record, run->numBytes, error);
}

DiskLibError DoRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    VpcSparseExtent* extent = Vpc(base);
    ImageGiveData(piece);
    ImageForEachBlock(piece, extent->blockSectors, 0, [&](const IOVector* run) {
        if (piece->read) {
            // Reads don't look at the bitmap or check the entry here, so they must be for sectors
            // that FindRun reports as held.
            const uint32_t entry = BlockEntry(extent, run->startSector / extent->blockSectors);
            ImageQueue(extent, run, FileOffset(extent, entry, run->startSector), request.record);
        } else {
            WriteRun(extent, run, request.record);
        }
    });
    return DISKLIB_ASYNC;
}

DiskLibError SetPerformanceHint(Extent* extent, uint32_t hint) {
    if (hint == DISKLIB_HINT_ASYNCHRONOUS || hint == DISKLIB_HINT_SYNCHRONOUS) {
        ObjLib_ForceSyncMode(ImageOf(extent)->handle, hint == DISKLIB_HINT_SYNCHRONOUS);
    }
    return DISKLIB_SUCCESS;
}

// --- Descriptions

DiskLibError GetInfo(Extent* extent, ExtentInfo** info) {
    // Blocks have 1024 or 4096 sectors, so the grain comes out as 128 for both.
    constexpr uint64_t largestGrain = 128;
    return ImageMakeInfo(ImageOf(extent), EXTENT_VPC_SPARSE, Vpc(extent)->capacity,
                         static_cast<uint32_t>(std::min(Vpc(extent)->blockSectors, largestGrain)),
                         info);
}

// The name that a locator keeps elsewhere in the file.
Owned<char> ReadLocator(const VpcSparseExtent* extent, const VpcLocator& locator) {
    constexpr uint32_t longestName = 4096;
    char text[longestName];
    // The length comes from the file and is checked before anything is read into the buffer. An
    // empty, too long or unreadable name gives NULL, and ParentPath goes on to the next locator.
    return locator.dataLength <= longestName && locator.dataLength != 0 &&
                   DiskLibOk(ImageTransfer(extent->handle, false, locator.dataOffset, text,
                                           locator.dataLength))
               ? ImageDecodeName(text, locator.dataLength, false)
               : nullptr;
}

// The parent by the best name that the image has for it: next to the image, where it was, or just
// its name. NULL without any.
Owned<char> ParentPath(const VpcSparseExtent* extent) {
    const VpcDynamicHeader& dynamic = extent->header.dynamic;
    Owned<char> absolute;
    for (const VpcLocator& locator : dynamic.locators) {
        const uint32_t platform = locator.platformCode;
        if (platform != relativePath && platform != absolutePath) {
            continue;
        }
        Owned<char> name = ReadLocator(extent, locator);
        if (name == nullptr || *name == '\0') {
            continue;
        }
        // The first usable relative name ends the search, even if an absolute one was found before
        // it. Of several absolute names the last one is kept.
        if (platform == relativePath) {
            char* directory = nullptr;
            File_GetPathName(extent->path.c_str(), &directory, nullptr);
            return Owned<char>(File_PathJoin(Owned<char>(directory).get(), name.get()));
        }
        absolute = std::move(name);
    }
    if (absolute != nullptr) {
        return absolute;
    }
    // This name is big-endian, unlike those of the locators, hence the other value of the flag.
    Owned<char> name = ImageDecodeName(dynamic.parentName, sizeof dynamic.parentName, true);
    return name != nullptr && *name != '\0' ? std::move(name) : nullptr;
}

DiskLibError GetLegacyInfo(Extent* base, DiskLibLegacyInfo** result) {
    constexpr uint32_t virtualHWVersion = 14;
    const VpcSparseExtent* extent = Vpc(base);
    Owned<char> parent;
    if (IsDifferencing(extent)) {
        parent = ParentPath(extent);
        if (parent == nullptr) {
            return DiskLibRefuse(DISKLIB_INVALIDDISK, "%s \"%s\" : names no parent.\n",
                                 extent->component, extent->path.c_str());
        }
    }
    DiskLibLegacyInfo* info = ImageMakeLegacyInfo(extent->capacity, virtualHWVersion);
    info->hasParent = parent != nullptr;
    info->parentFileName = parent.release();
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError GetAllocatedSectorChunks(Extent* base, uint64_t chunkSize, uint64_t start,
                                      uint64_t count, uint32_t, void*, BitVector* chunks) {
    VpcSparseExtent* extent = Vpc(base);
    // FindRun would index the empty table. A disk without sectors has an empty table as well, but
    // nothing to look up.
    if (extent->table.empty() && extent->capacity != 0) {
        return DISKLIB_INVAL;  // opened without I/O
    }
    return ImageMarkHeldChunks(base, chunkSize, start, count, chunks, FindRun);
}

}  // namespace

bool VpcSparseExtentIsSparseExtent(ObjHandle handle) {
    uint64_t size = 0;
    VpcSparseHeader header;
    if (ObjLib_GetSize(handle, &size) != OBJLIB_SUCCESS ||
        !DiskLibOk(ReadHeader(handle, size, &header, nullptr))) {
        return false;
    }
    // ReadHeader has refused files below 1536 bytes, so taking the length off the size can't wrap.
    const auto length = static_cast<uint32_t>(size % sectorSize == 0 ? sectorSize : sectorSize - 1);
    VpcFooter footer = {};
    if (DiskLibOk(VpcUtilRWBlock(handle, length, false, &footer, size - length))) {
        ConvertFromBigEndianVpcFlatHeader(&footer);
        if (IsSparseFooter(footer)) {
            return true;
        }
    }
    Log("DISKLIB-VPCSPARSE: ERROR The VHD specified is a split file. Not supported\n");
    return false;
}

const ExtentInterface vpcSparseExtentInterface = {
    .name = "vpcSparse",
    .Open = Open,
    .Close = ImageClose,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .GetInfo = GetInfo,
    .SetInfo = ImageSetInfo,
    .GetLegacyInfo = GetLegacyInfo,
    .Wait = ImageWait,
    .SetPerformanceHint = SetPerformanceHint,
    .GetAllocatedSectorChunks = GetAllocatedSectorChunks,
    .SyncData = ImageSyncData,
    .GetSize = ImageGetSize,
    .GetSpaceUsedInfo = ImageGetSpaceUsedInfo,
};
