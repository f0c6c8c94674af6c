/*
 * Does the work that image formats share: it opens the one file of an extent, splits requests into
 * runs, transfers bytes and answers questions about size and geometry. A format opens its extent
 * through ImageOpen or ImageOpenFile, which set the handle that the other operations use. For
 * requests and for marking chunks it supplies a function that finds the next run, and the loops
 * here go from run to run until the range is used up. ImageClose ends the extent's life together
 * with its file.
 */
#include <strings.h>

#include <algorithm>
#include <cstring>

#include "base/bitVector.h"
#include "base/iov.h"
#include "base/stringEncoding.h"
#include "base/unicode.h"
#include "base/util.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibInt.h"
#include "extent/imageFileInt.h"
#include "extent/vpcUtil.h"
#include "io/fileIO.h"
#include "io/filePath.h"

namespace {

constexpr size_t longestName = 4096;

}  // namespace

// Hands the error back unchanged, so that a caller can log and return in one statement.
DiskLibError ImageRefuse(const ImageExtent* extent, DiskLibError error, const char* reason) {
    Log("%s \"%s\" : failed to open (%d): %s\n", extent->component, extent->path.c_str(), error,
        reason);
    return error;
}

DiskLibError ImageOpen(ImageExtent* extent, const ExtentInterface* interface,
                       const ExtentOpenParams* params, const char* line, const char* directory,
                       uint32_t accessBits) {
    const char* first = strchr(line, '"');
    const char* last = strrchr(line, '"');
    // Equal pointers cover both bad cases: no quote at all, where both are NULL, and a single one.
    // Because the outermost quotes count, a name may contain quotes itself: "a"b" gives a"b.
    if (first == last) {
        Log("%s \"%s\" : failed to parse (%d): %s\n", extent->component, line, DISKLIB_INVALIDDISK,
            first == nullptr ? "Failed to parse first quote in extent line."
                             : "Failed to parse last quote in extent line.");
        return DISKLIB_INVALIDDISK;
    }
    const std::string name(first + 1, last);
    return ImageOpenFile(extent, interface, params, name.c_str(), directory, accessBits);
}

DiskLibError ImageOpenFile(ImageExtent* extent, const ExtentInterface* interface,
                           const ExtentOpenParams* params, const char* name, const char* directory,
                           uint32_t accessBits) {
    extent->interface = interface;
    extent->params = *params;
    extent->directory = directory;
    // A full path, or any name when the directory is empty, is used as it stands. Otherwise
    // "a.img" in "/d" becomes "/d/a.img".
    extent->path = File_IsFullPath(name) || *directory == '\0'
                       ? std::string(name)
                       : std::string(directory) + '/' + name;

    const DiskLibMiscOptions& options = diskLibMiscOptions;
    const bool direct =
        (params->openFlags & OPEN_DIRECT) != 0 && options.aioMgrDirectName != nullptr;
    ObjOpenParams open = {};
    open.objectID = extent->path.c_str();
    // The mask applies to the disk's flags alone; a bit in accessBits gets through whatever it is.
    open.openFlags = (DiskLibFlagsToObjFlags(params->openFlags) & ~OBJ_OPEN_NO_IO) | accessBits;
    open.lockRetries = (params->openFlags & OPEN_NO_LOCK_RETRY) != 0 ? 0 : options.lockRetries;
    // A manager named by the caller wins over the direct one, which is used only if it was asked
    // for and has a name in the options.
    open.ioManager = params->ioMgrName != nullptr ? params->ioMgrName
                     : direct                     ? options.aioMgrDirectName
                                                  : options.aioMgrName;
    open.basePath = extent->directory.c_str();
    open.objClass = OBJ_CLASS_VDISK;
    ObjLibError error = ObjLib_Open(&open, &extent->handle);
    // Any failure leads to a second attempt, unless the default manager was the one that failed.
    // The second result then replaces the first.
    if (error != OBJLIB_SUCCESS && strcasecmp(open.ioManager, options.aioMgrName) != 0) {
        Warning("%s Opening unbuffered failed; trying Simple\n", extent->component);
        open.ioManager = options.aioMgrName;
        error = ObjLib_Open(&open, &extent->handle);
    }
    if (error != OBJLIB_SUCCESS) {
        return ImageRefuse(extent, DiskLib_MakeErrorFromObj(error), "ObjLib_Open failed");
    }
    extent->Opened();
    return DISKLIB_SUCCESS;
}

DiskLibError ImageFileSize(const ImageExtent* extent, uint64_t* bytes) {
    const ObjLibError error = ObjLib_GetSize(extent->handle, bytes);
    if (error != OBJLIB_SUCCESS) {
        Log("%s Failed to calculate extent size : %s (%lx)\n", extent->component,
            ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}

// For an image of 1000 sectors, a size of 0 or 2000 becomes 1000, while 600 stays. Zero means that
// no size was given.
void ImageSettleSize(ImageExtent* extent, uint64_t capacity) {
    uint64_t& size = extent->params.size;
    if (size == 0 || size > capacity) {
        size = capacity;
    }
}

// Asks for the run at the head of the piece, splits off that part, passes it on and repeats with
// the rest. For 100 sectors with runs of 30 and then 80, the first part has 30 sectors and the
// remaining 70 go as the last part. Each run must have at least one sector, or the loop makes no
// progress. Errors reach the caller through the record, as the return value is DISKLIB_ASYNC in
// every case.
DiskLibError ImageRWv(Extent* extent, const DiskRequest& request, IOVector* piece,
                      ImageFindRunFn find) {
    while (piece != nullptr) {
        ImageRun run = {};
        DiskLibError error = find(extent, piece->startSector, piece->numSectors, &run);
        if (!DiskLibOk(error)) {
            // Accounts for all that is left of the piece at once. Parts passed on earlier report
            // for themselves.
            DiskLinkCompletionRecordUpdate(request.record, piece->numBytes, error);
            IOV_Free(piece);
            break;
        }
        const bool last = run.sectors >= piece->numSectors;
        IOVector* part = last ? piece : IOV_Split(piece, run.sectors, DISKLIB_SECTOR_SIZE);
        // Noted beforehand, because the part is given away by the next call and must not be
        // touched after it.
        const uint64_t bytes = part->numBytes;
        error = DiskLinkExtentRWvToChain(extent, request, part, run.kind);
        // An asynchronous part updates the record when it completes; updating it here too would
        // count its bytes twice.
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(request.record, bytes, error);
        }
        if (last) {
            break;
        }
    }
    return DISKLIB_ASYNC;
}

DiskLibError ImageMarkHeldChunks(Extent* extent, uint64_t chunkSize, uint64_t start, uint64_t count,
                                 BitVector* chunks, ImageFindRunFn find) {
    // Zeros hide what the parent has.
    const bool countsZeros = extent->link != nullptr && DiskLinkHasParent(extent->link);
    for (uint64_t sector = start; sector < start + count;) {
        ImageRun run = {};
        const DiskLibError error = find(extent, sector, start + count - sector, &run);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (run.kind == EXTENT_RUN_HELD || (run.kind == EXTENT_RUN_ZERO && countsZeros)) {
            // Chunks are counted from `start`, not from the beginning of the extent, and one that
            // is only touched is marked as well. With chunks of 128 sectors and a start of 1000, a
            // run of 100 sectors at 1100 covers offsets 100 to 199 and marks chunks 0 and 1.
            const uint64_t first = (sector - start) / chunkSize;
            const uint64_t last = (sector + run.sectors - 1 - start) / chunkSize;
            BitVector_SetExtent(chunks, first, last - first + 1, true);
        }
        sector += run.sectors;
    }
    return DISKLIB_SUCCESS;
}

// Reads the first bit unconditionally, so `first` must be below `end` and the result is at least
// 1. With the highest bit first, bytes 1F FF 80, first 3 and end 24, bits 3 to 7 are counted
// singly, the second byte as a whole and then bit 16. Bit 17 differs, which gives 14.
uint64_t ImageCountBits(const uint8_t* bitmap, uint64_t first, uint64_t end, bool highestFirst,
                        bool* set) {
    const auto byteAt = [&](uint64_t index) {
        // The bitmap may change while it is read. With acquire, whoever sees a bit also sees what
        // its writer stored before releasing it.
        return __atomic_load_n(&bitmap[index], __ATOMIC_ACQUIRE);
    };
    const auto isSet = [&](uint64_t bit) {
        return (byteAt(bit / 8) >> (highestFirst ? 7 - bit % 8 : bit % 8) & 1) != 0;
    };
    *set = isSet(first);
    const uint8_t same = *set ? 0xFF : 0;
    uint64_t bit = first + 1;
    while (bit < end) {
        // Skips a byte only from its boundary and only if all 8 bits lie before `end`, so the
        // count can't run past it.
        if (bit % 8 == 0 && end - bit >= 8 && byteAt(bit / 8) == same) {
            bit += 8;
        } else if (isSet(bit) == *set) {
            bit++;
        } else {
            break;
        }
    }
    return bit - first;
}

void ImageGiveData(IOVector* piece) {
    if (!IOV_HasData(piece)) {
        DiskLibPointAtZeros(piece);
    }
}

void ImageQueue(const ImageExtent* extent, const IOVector* piece, uint64_t offset,
                DiskLinkCompletionRecord* record) {
    ExtentServe(*extent, nullptr, 0, piece, offset, record);
}

DiskLibError ImageTransfer(ObjHandle handle, bool write, uint64_t offset, void* data,
                           uint64_t length) {
    // The entry and the request live on the stack, so the transfer has to be over when the call
    // returns.
    const struct iovec entry = {data, length};
    ObjIORequest request = {};
    request.entries = &entry;
    request.count = 1;
    request.write = write;
    request.offset = offset;
    request.length = length;
    return DiskLib_MakeErrorFromObj(ObjLib_Queue(handle, &request));
}

Owned<char> ImageDecodeName(const void* text, size_t length, bool bigEndian) {
    const StringEncoding encoding = bigEndian ? STRING_ENCODING_UTF16_BE : STRING_ENCODING_UTF16_LE;
    // The length is in bytes, and an odd one can't be UTF-16. The contents are checked before the
    // conversion is tried.
    if (length > longestName || length % 2 != 0 ||
        !Unicode_IsBufferValid(text, static_cast<ssize_t>(length), encoding)) {
        return nullptr;
    }
    Owned<char> name(Unicode_AllocWithLength(text, static_cast<ssize_t>(length), encoding));
    if (name != nullptr) {
        // Replacing byte by byte is correct in UTF-8, where no part of a longer character equals a
        // backslash. It stops at the first NUL.
        std::replace(name.get(), name.get() + strlen(name.get()), '\\', '/');
    }
    return name;
}

// --- Operations that are the same for all

DiskLibError ImageClose(Extent* base) {
    // Takes ownership, so the extent is deleted on every path, even when closing the file fails.
    // The caller must not use it afterwards.
    const std::unique_ptr<ImageExtent> extent(ImageOf(base));
    // A handle of 0 belongs to an extent whose file was not opened; there is only memory to
    // release.
    if (extent->handle == 0) {
        return DISKLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_Close(&extent->handle);
    if (error != OBJLIB_SUCCESS) {
        Log("%s Failed to close \"%s\": %s (%lx)\n", extent->component, extent->path.c_str(),
            ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}

// Changes only the path that the extent remembers; the open handle stays as it is, and other
// fields of `info` are ignored.
DiskLibError ImageSetInfo(Extent* extent, const ExtentInfo* info) {
    if (info->fileName != nullptr) {
        ImageOf(extent)->path = info->fileName;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError ImageSyncData(Extent* extent) {
    return DiskLib_MakeErrorFromObj(ObjLib_Sync(ImageOf(extent)->handle));
}

// The file's length serves for all three sizes, whatever the flags say.
DiskLibError ImageGetSize(Extent* extent, uint32_t, DiskLibSizeInfo* size) {
    uint64_t bytes = 0;
    const DiskLibError error = ImageFileSize(ImageOf(extent), &bytes);
    std::fill_n(size->sizes, 3, bytes);
    return error;
}

DiskLibError ImageGetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    uint64_t bytes = 0;
    const DiskLibError error = ImageFileSize(ImageOf(extent), &bytes);
    // After an error `used` is left untouched. The name in it is a copy, independent of the
    // extent's life.
    if (DiskLibOk(error)) {
        *used = {UtilSafeStrdup0(ImageOf(extent)->path.c_str()), bytes};
    }
    return error;
}

bool ImageWait(Extent* extent) {
    return ObjLib_Wait(ImageOf(extent)->handle, 0, 0) != 0;
}

DiskLibError ImageMakeInfo(const ImageExtent* extent, ExtentType type, uint64_t capacity,
                           uint32_t grainSize, ExtentInfo** result) {
    ObjExtParams* objParams = nullptr;
    // Comes before anything is allocated here, so that a failure leaves nothing to free. On
    // success the result carries the parameters along.
    const ObjLibError error = ObjLib_GetExtParams(extent->path.c_str(), 0, &objParams);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    auto* info = static_cast<ExtentInfo*>(UtilSafeCalloc0(1, sizeof(ExtentInfo)));
    info->fileName = UtilSafeStrdup0(extent->path.c_str());
    info->capacity = capacity;
    info->type = type;
    info->objParams = objParams;
    info->grainSize = grainSize;
    *result = info;
    return DISKLIB_SUCCESS;
}

// With one member, its length is the whole capacity. The geometry is computed from the capacity,
// not read from the image, and fields that aren't set here stay zero.
DiskLibLegacyInfo* ImageMakeLegacyInfo(uint64_t capacity, uint32_t virtualHWVersion) {
    auto* info = static_cast<DiskLibLegacyInfo*>(UtilSafeCalloc0(1, sizeof(DiskLibLegacyInfo)));
    info->numMembers = 1;
    info->capacity = capacity;
    info->maxMemberLength = capacity;
    info->toolsVersion = 1;
    info->virtualHWVersion = virtualHWVersion;
    info->adapterType = DISKLIB_ADAPTER_BUSLOGIC;
    VpcUtilCalcGeometry(capacity, &info->geometry.cylinders, &info->geometry.heads,
                        &info->geometry.sectors);
    return info;
}
