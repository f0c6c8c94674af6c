// Flat extents on the hypervisor's volumes, and what is done with any file there.
#include <algorithm>
#include <cerrno>
#include <cstddef>

#include "base/bitVector.h"
#include "companion/changeTrackerQlx.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibSizeInt.h"
#include "extent/flatInt.h"
#include "extent/garnInt.h"
#include "io/file.h"
#include "io/fileIO.h"

namespace {

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** extent) {
    return GarnExtentCommonOpen(&garnExtentInterface, EXTENT_GARN, params, text, directory, extent);
}

DiskLibError CreateSpaceRequired(const DiskLibExtentCreateParam* param, DiskLibSpaceReqList** list,
                                 bool* supported) {
    constexpr uint64_t sectorsPerGiB = (uint64_t{1} << 30) / DISKLIB_SECTOR_SIZE;
    const char* path = param->backingFile;
    const DiskLibAllocateType type = param->flat.allocateType;
    *supported = DiskLibSupportsSize(path, param->length * DISKLIB_SECTOR_SIZE, param->create);
    if (path == nullptr || type == DISKLIB_ALLOCATE_ON_DEMAND) {
        return DISKLIB_SUCCESS;
    }
    uint64_t present = 0;
    if (!param->create) {
        present = std::max<int64_t>(File_GetSizeByPath(path), 0) / DISKLIB_SECTOR_SIZE;
    }
    const uint64_t needed = param->length - std::min(param->length, present);
    const bool isZeroed = type == DISKLIB_ALLOCATE_EAGER_ZEROED || type == DISKLIB_ALLOCATE_ZEROED;
    const uint64_t largestUnchecked = isZeroed ? 10 : 200;  // in GiB
    if (needed < largestUnchecked * sectorsPerGiB) {
        GARN_LOG("skipping free space check for size less than %lu GB", largestUnchecked);
    } else {
        DiskLibInternal_AddToSpaceReqList(list, path, needed);
    }
    return DISKLIB_SUCCESS;
}

// --- What is there

// Lets the volume say which pieces have storage.
DiskLibError WalkLayout(ObjHandle file, uint64_t chunkSize, uint64_t start, uint64_t count,
                        DiskLibProgressRecord* progress, BitVector* chunks) {
    const uint64_t end = start + count;
    for (uint64_t position = start; position < end;) {
        KernelPhysicalLayout request = {};
        request.offset = position * DISKLIB_SECTOR_SIZE;
        request.mode = 1;
        const ObjLibError error = GarnIoctl(file, IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT, &request);
        const uint64_t length = error == OBJLIB_SUCCESS ? request.length / DISKLIB_SECTOR_SIZE : 0;
        if (error != OBJLIB_SUCCESS && !GarnIsUnknownRequest(error)) {
            GARN_LOG("Error: %s (%lu)", ObjLib_Err2String(error), error);
            return DiskLib_MakeErrorFromObj(error);
        }
        if (length == 0) {  // it can't tell; all of the rest may hold data
            GarnMarkChunks(chunkSize, start, count, position, end - position, chunks);
            return DISKLIB_SUCCESS;
        }
        const uint64_t piece = std::min(length, end - position);
        if (request.place != 0 && request.isHole == 0) {
            GarnMarkChunks(chunkSize, start, count, position, piece, chunks);
        }
        position += piece;
        DiskLibProgressRecordUpdate(progress, piece * DISKLIB_SECTOR_SIZE);
        if (progress != nullptr && progress->cancel) {
            return DISKLIB_CANCELLED;
        }
    }
    return DISKLIB_SUCCESS;
}

// What tells of an extent's own file. A node of the kernel only knows the whole chain, and has
// taken the file's handle.
class FileHandle {
public:
    explicit FileHandle(const GarnExtent* extent) : mHandle(extent->handle) {
        if (extent->isInNode) {
            const ObjOpenParams open = {.objectID = extent->fileName.c_str(),
                                        .openFlags = FILEIO_OPEN_ACCESS_READ,
                                        .basePath = extent->directory.c_str(),
                                        .objClass = OBJ_CLASS_VDISK};
            mIsOwn = ObjLib_Open(&open, &mHandle) == OBJLIB_SUCCESS;
        }
    }
    ~FileHandle() {
        if (mIsOwn) {
            ObjLib_Close(&mHandle);
        }
    }
    FileHandle(const FileHandle&) = delete;
    FileHandle& operator=(const FileHandle&) = delete;

    ObjHandle get() const {
        return mHandle;
    }

private:
    ObjHandle mHandle;
    bool mIsOwn = false;
};

DiskLibError GetAllocatedSectorChunks(Extent* base, uint64_t chunkSize, uint64_t start,
                                      uint64_t count, uint32_t option, void* argument,
                                      BitVector* chunks) {
    const GarnExtent* extent = GarnOf(base);
    GARN_LOG("offset %lu, length %lu, link offset %d.", start, count, option);
    if (!extent->HasIO()) {
        return DISKLIB_SUCCESS;
    }
    auto* record = static_cast<DiskLibProgressRecord*>(argument);
    GarnProgress progress(record);
    const FileHandle file(extent);
    const ObjLibError error = ObjLib_GetAllocatedBitmap(
        file.get(), start * DISKLIB_SECTOR_SIZE, count * DISKLIB_SECTOR_SIZE,
        chunkSize * DISKLIB_SECTOR_SIZE, chunks, progress.BlockAsArgument());
    if (error == OBJLIB_SUCCESS) {
        return DISKLIB_SUCCESS;
    }
    if (ObjLib_GetErrorType(error) != OBJLIB_UNSUPPORTED) {
        GARN_LOG("Received unexpected error when attempting GetAllocatedBitmap interface (%ld)",
                 error);
        return DiskLib_MakeErrorFromObj(error);
    }
    if (ObjLib_IsBrel(extent->fileName.c_str())) {
        GarnMarkChunks(chunkSize, start, count, start, count, chunks);
        return DISKLIB_SUCCESS;
    }
    return WalkLayout(file.get(), chunkSize, start, count, record, chunks);
}

// Lets the volume compare two files that may share blocks.
DiskLibError WalkUniqueBlocks(const GarnExtent* extent, uint64_t otherFile, uint64_t chunkSize,
                              uint64_t start, uint64_t count, BitVector* chunks) {
    const uint64_t end = (start + count) * DISKLIB_SECTOR_SIZE;
    for (uint64_t position = start * DISKLIB_SECTOR_SIZE; position < end;) {
        KernelUniqueBlocks request = {
            .otherFile = otherFile, .offset = position, .left = end - position};
        const ObjLibError error =
            GarnIoctl(extent->handle, IOCTLCMD_GARN_GET_UNIQUE_BLOCKS, &request);
        if (error != OBJLIB_SUCCESS) {
            GARN_LOG("IOCTL failed with error: %s (%lu)", ObjLib_Err2String(error), error);
            return GarnIsUnknownRequest(error) ? DISKLIB_NOTSUPPORTED
                                               : DiskLib_MakeErrorFromObj(error);
        }
        const uint64_t sectors = request.bytesPerBit / DISKLIB_SECTOR_SIZE;
        const uint32_t numBits = std::min<uint32_t>(request.numBits, sizeof request.bits * 8);
        if (sectors == 0 || numBits == 0) {
            return DiskLib_MakeErrorFromSystem(EIO);  // it would never end
        }
        GarnMarkPieces(chunkSize, start, count, position / DISKLIB_SECTOR_SIZE, sectors,
                       request.bits, numBits, chunks);
        position += numBits * sectors * DISKLIB_SECTOR_SIZE;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiffAllocatedSectorChunks(Extent* base, Extent* other, uint64_t chunkSize,
                                       uint64_t start, uint64_t count, BitVector* chunks) {
    const GarnExtent* extent = GarnOf(base);
    const ObjLibError error = ObjLib_DiffAllocatedChunksBV(
        extent->objHandle, GarnOf(other)->objHandle, start * DISKLIB_SECTOR_SIZE,
        count * DISKLIB_SECTOR_SIZE, chunkSize * DISKLIB_SECTOR_SIZE, chunks);
    if (error == OBJLIB_SUCCESS) {
        return DISKLIB_SUCCESS;
    }
    if (ObjLib_GetErrorType(error) != OBJLIB_UNSUPPORTED) {
        GARN_LOG(
            "ObjLib_DiffAllocatedChunksBV failed with Error : %s-%lu ... skipping "
            "FS_NSCompare",
            ObjLib_Err2String(error), error);
        return DiskLib_MakeErrorFromObj(error);
    }
    uint64_t otherFile = 0;
    const DiskLibError handleError = GarnFlatGetFileHandle(GarnOf(other)->handle, &otherFile);
    return DiskLibOk(handleError)
               ? WalkUniqueBlocks(extent, otherFile, chunkSize, start, count, chunks)
               : handleError;
}

// --- Another allocation

struct Conversion {
    uint32_t mode;
    uint32_t step;  // in sectors
    DiskLibFileAllocationType allocType;
};

Conversion ConversionTo(DiskLibAllocateType type) {
    constexpr uint32_t large = 1048576;
    constexpr uint32_t small = 16384;  // for zeros, which take their time
    switch (type) {
        case DISKLIB_ALLOCATE_ON_DEMAND:
            return {1, large, DISKLIB_FILE_ALLOCATION_THIN};
        case DISKLIB_ALLOCATE_SCRUBBED:
            return {2, large, DISKLIB_FILE_ALLOCATION_SCRUBBED};
        default:
            return {0, small, DISKLIB_FILE_ALLOCATION_ZEROED};
    }
}

DiskLibError ConvertBlocks(const GarnExtent* extent, const Conversion& conversion,
                           DiskLibProgressRecord* progress) {
    const uint64_t capacity = extent->fileSize / DISKLIB_SECTOR_SIZE;
    for (uint64_t position = 0; position < capacity;) {
        KernelConversion request = {.mode = conversion.mode,
                                    .sectorSize = DISKLIB_SECTOR_SIZE,
                                    .firstSector = position,
                                    .numSectors = static_cast<uint32_t>(
                                        std::min<uint64_t>(conversion.step, capacity - position))};
        const ObjLibError error =
            GarnIoctl(extent->handle, IOCTLCMD_GARN_CONVERT_ALLOCATION, &request);
        if (error != OBJLIB_SUCCESS) {
            GARN_LOG("ObjLib_Ioctl failed (IOCTLCMD_GARN_CONVERT_ALLOCATION): %s (%lu)",
                     ObjLib_Err2String(error), error);
            return DiskLib_MakeErrorFromObj(error);
        }
        if (request.numConverted == 0) {
            return DiskLib_MakeErrorFromSystem(EIO);  // it would never end
        }
        const uint64_t done = std::min(request.numConverted, request.numSectors);
        position += done;
        DiskLibProgressRecordUpdate(progress, done * DISKLIB_SECTOR_SIZE);
        if (progress != nullptr && progress->cancel) {
            GARN_LOG("Cancel requested for extent file \"%s\" via the progress callback.",
                     extent->fileName.c_str());
            return DISKLIB_CANCELLED;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError ConvertAllocationType(Extent* base, DiskLibAllocateType type,
                                   DiskLibProgressRecord* progress) {
    GarnExtent* extent = GarnOf(base);
    if (!extent->HasIO()) {
        return DISKLIB_NOIO;
    }
    const char* name = extent->fileName.c_str();
    const Conversion conversion = ConversionTo(type);
    GARN_LOG("For extent file %s, allocType %u: conversion is starting.", name, type);
    const DiskLibError converted = ConvertBlocks(extent, conversion, progress);
    if (!DiskLibOk(converted)) {
        return converted;
    }
    extent->allocType = conversion.allocType;
    ObjLib_Wait(extent->handle, 0, 0);
    const ObjLibError error = GarnFlatSetFileType(extent->handle, type);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("ObjLib_Ioctl (IOCTLCMD_GARN_SET_FILE_TYPE) failed: %s (%lu)",
                 ObjLib_Err2String(error), error);
        return DiskLib_MakeErrorFromObj(error);
    }
    GARN_LOG("For extent file %s, allocType %u: conversion is complete.", name, type);
    return DISKLIB_SUCCESS;
}

}  // namespace

// --- Files

uint32_t GarnFlatGetObjOpenFlags(DiskLibOpenFlags flags) {
    constexpr DiskLibOpenFlags openShared = 0x800000;
    constexpr uint32_t fileLock = FILEIO_OPEN_ACCESS_LOCK;
    if ((flags & OPEN_NOIO) != 0) {
        return OBJ_OPEN_NO_IO;
    }
    // The first that is asked for counts.
    constexpr struct {
        DiskLibOpenFlags flag;
        uint32_t lock;
    } locks[] = {{OPEN_MULTIWRITER, FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK},
                 {OPEN_SESSION_LOCK, OBJ_OPEN_SESSION_LOCK},
                 {OPEN_LOCK, FILEIO_OPEN_ACCESS_MANDATORY_LOCK},
                 {openShared, FILEIO_OPEN_ACCESS_SHARED_LOCK}};
    const uint32_t access = DiskLibFlagsToObjFlags(flags) | FILEIO_OPEN_ACCESS_READ;
    for (const auto& [flag, lock] : locks) {
        if ((flags & flag) != 0) {
            return (access & ~fileLock) | lock;
        }
    }
    return access;
}

DiskLibError GarnFlatGetFileHandle(ObjHandle handle, uint64_t* fileID) {
    const ObjLibError error = GarnIoctl(handle, IOCTLCMD_GARN_GET_FILE_HANDLE, fileID);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("failed to get handle: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

ObjLibError GarnFlatSetFileLengthArgsWithAllocType(ObjHandle handle, DiskLibAllocateType type,
                                                   uint64_t length) {
    KernelFileLength request = {.length = length, .flags = KERNEL_LENGTH_ALLOCATES};
    if (type == DISKLIB_ALLOCATE_ON_DEMAND) {
        request.flags = 0;
    } else if (type >= DISKLIB_ALLOCATE_SCRUBBED && type <= DISKLIB_ALLOCATE_ZEROED) {
        request.flags = KERNEL_LENGTH_ALLOCATES | KERNEL_LENGTH_ZEROES;
    }
    const ObjLibError error = GarnIoctl(handle, IOCTLCMD_GARN_SET_FILE_LENGTH, &request);
    return error == ObjLib_MakeError(OBJLIB_ERRNO, ENOSYS)  // a node of change tracking
               ? ChangeTrackerQlx_ChangeDiskCapacity(handle, length, request.flags)
               : error;
}

ObjLibError GarnFlatSetFileType(ObjHandle handle, DiskLibAllocateType type) {
    uint32_t fileType = 0;
    switch (type) {
        case DISKLIB_ALLOCATE_ON_DEMAND:
            fileType = KERNEL_FILE_THIN;
            break;
        case DISKLIB_ALLOCATE_SCRUBBED:
            fileType = KERNEL_FILE_ZEROED_THICK;
            break;
        case DISKLIB_ALLOCATE_EAGER_ZEROED:
        case DISKLIB_ALLOCATE_ZEROED:
            fileType = KERNEL_FILE_EAGER_ZEROED;
            break;
        default:
            return OBJLIB_INVALID;
    }
    return GarnIoctl(handle, IOCTLCMD_GARN_SET_FILE_TYPE, &fileType);
}

const ExtentInterface garnExtentInterface = {
    .name = "garn",
    .Open = Open,
    .Close = GarnExtentCommonClose,
    .RWv = GarnExtentCommonRWv,
    .DoRWv = GarnExtentCommonDoRWv,
    .Direct = GarnExtentCommonDirect,
    .CreateSpaceRequired = CreateSpaceRequired,
    .Create = FlatCommonExtentCreate,
    .WriteDescriptorLine = GarnExtentCommonWriteDescriptorLine,
    .GetExtentLine = GarnExtentCommonGetExtentLine,
    .GetInfo = GarnExtentCommonGetInfo,
    .SetInfo = GarnExtentCommonSetInfo,
    .Wait = GarnExtentCommonWait,
    .GetAllocatedSectorChunks = GetAllocatedSectorChunks,
    .DiffAllocatedSectorChunks = DiffAllocatedSectorChunks,
    .SyncData = GarnExtentCommonSyncData,
    .GetSize = GarnExtentCommonGetSize,
    .GetSpaceUsedInfo = GarnExtentCommonGetSpaceUsedInfo,
    .CloneFileCopy = GarnExtentCommonCloneFileCopy,
    .Unmap = GarnExtentCommonUnmap,
    .CloneObject = GarnExtentCommonCloneObject,
    .SnapObject = GarnExtentCommonSnapObject,
    .PrepareSnap = GarnExtentCommonPrepareSnap,
    .Revert = GarnExtentCommonRevert,
    .CopyDiffs = GarnExtentCommonCopyDiffs,
    .GetUnmapInfo = GarnExtentCommonGetUnmapInfo,
    .IsPrepareSupported = GarnExtentCommonIsPrepareSupported,
    .GetBlockSizes = GarnExtentCommonGetBlockSizes,
    .ConvertAllocationType = ConvertAllocationType,
    .GetObjHandle = GarnExtentCommonGetObjHandle,
};
