#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/util.h"
#include "disk/diskLibInt.h"
#include "extent/cryptoSectorIOInt.h"
#include "extent/flatInt.h"
#include "io/fileIO.h"
#include "object/hostDisk.h"

namespace {

struct ZeroFill {
    ObjHandle handle;
    CryptoSectorCipherCtx* cipher;
    uint64_t firstSector;  // of the file's first byte, for the cipher
    DiskLibProgressRecord* progress;

    DiskLibError Run(uint64_t start, uint64_t end) const {
        const uint64_t chunk = std::min<uint64_t>(
            diskLibMiscOptions.zeroChunkSectors * DISKLIB_SECTOR_SIZE, diskLibZeroBufferSize);
        for (uint64_t position = start; position < end;) {
            const uint64_t length = std::min(end - position, chunk);
            const struct iovec entry = {const_cast<void*>(diskLibZeroBuffer), length};
            const ObjLibError error =
                CryptoSectorCipherCtxRWv(cipher, handle, &entry, 1, true, position, length, nullptr,
                                         nullptr, firstSector + position / DISKLIB_SECTOR_SIZE);
            if (error != OBJLIB_SUCCESS) {
                Log("DISKLIB-FLAT  : Failed to zero out extent file: %s\n",
                    ObjLib_Err2String(error));
                return DiskLib_MakeErrorFromObj(error);
            }
            position += length;
            DiskLibProgressRecordUpdate(progress, length);
            if (progress != nullptr && progress->cancel) {
                return DISKLIB_CANCELLED;
            }
        }
        return DISKLIB_SUCCESS;
    }
};

DiskLibError CreateObject(DiskLibExtentCreateParam* param) {
    ObjExtParams* copy = nullptr;
    DiskLibError error = DiskLib_CopyObjExtParams(param->objParams, &copy);
    if (!DiskLibOk(error)) {
        return error;
    }
    ObjCreateParams create = {};
    create.objectID = UtilSafeStrdup0(param->backingFile != nullptr ? param->backingFile : "");
    if (param->objParams->objType != OBJ_TYPE_FILE) {  // files grow below
        create.size = param->length * DISKLIB_SECTOR_SIZE;
    }
    create.extParams = copy;
    copy->allocType = DiskLib_DiskToObjAllocType(param->flat.allocateType);
    error = DiskLibCreateObj(&create, param->hintFile, false);
    DiskLib_FreeObjExtParams(&copy);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-FLAT  : Failed to create object: %s\n", DiskLib_Err2String(error));
        free(create.objectID);
        return error;
    }
    free(param->backingName);
    param->backingName = create.objectID;
    return DISKLIB_SUCCESS;
}

// Brings a plain file to its length. What it held before stays as it was.
DiskLibError Allocate(const DiskLibExtentCreateParam* param, const ZeroFill& fill, uint64_t end) {
    uint64_t old = 0;
    const ObjLibError error = ObjLib_GetSize(fill.handle, &old);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-FLAT  : Unable to get old extent size: %s\n", ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    if (old >= end) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibAllocateType type = param->flat.allocateType;
    const bool allocates = type == DISKLIB_ALLOCATE_SCRUBBED ||
                           type == DISKLIB_ALLOCATE_EAGER_ZEROED || type == DISKLIB_ALLOCATE_ZEROED;
    DiskLibError result = DISKLIB_SUCCESS;
    // Holes would not decrypt to zeros.
    if (allocates || fill.cipher != nullptr) {
        result = fill.Run(old, end);
    } else {
        result = DiskLib_MakeErrorFromObj(ObjLib_Truncate(fill.handle, end, 0));
        if (DiskLibOk(result)) {
            DiskLibProgressRecordUpdate(fill.progress, end - old);
            if (fill.progress != nullptr && fill.progress->cancel) {
                result = DISKLIB_CANCELLED;
            }
        }
    }
    if (!DiskLibOk(result)) {
        ObjLib_Truncate(fill.handle, old, 0);
    }
    return result;
}

}  // namespace

DiskLibError FlatCommonExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                                    uint64_t firstSector, DiskLibProgressRecord* progress) {
    if (param->backingFile != nullptr && HostDisk_IsDisk(param->backingFile)) {
        return DISKLIB_SUCCESS;
    }
    const uint64_t offset = param->flat.backingFileOffset;
    if (param->length > INT64_MAX / DISKLIB_SECTOR_SIZE ||
        offset > INT64_MAX / DISKLIB_SECTOR_SIZE - param->length) {
        return DISKLIB_INVAL;
    }
    DiskLibError error = param->create ? CreateObject(param) : DISKLIB_SUCCESS;
    if (!DiskLibOk(error)) {
        return error;
    }
    const char* name = param->backingName != nullptr ? param->backingName : param->backingFile;
    ObjOpenParams open = {};
    open.objectID = name;
    open.openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    open.lockRetries = diskLibMiscOptions.lockRetries;
    open.ioManager = param->ioMgrName != nullptr ? param->ioMgrName : diskLibMiscOptions.aioMgrName;
    open.basePath = param->basePath;
    open.objClass = OBJ_CLASS_VDISK;
    ObjHandle handle = 0;
    const ObjLibError openError = ObjLib_Open(&open, &handle);
    if (openError != OBJLIB_SUCCESS) {
        Log("DISKLIB-FLAT  : Failed to open '%s'\n", name);
        error = DiskLib_MakeErrorFromObj(openError);
    } else {
        const ZeroFill fill = {handle, cipher, firstSector - offset, progress};
        error = Allocate(param, fill, (offset + param->length) * DISKLIB_SECTOR_SIZE);
        const ObjLibError closeError = ObjLib_Close(&handle);
        if (DiskLibOk(error)) {
            error = DiskLib_MakeErrorFromObj(closeError);
        }
    }
    if (!DiskLibOk(error) && param->create) {
        ObjLib_Unlink(name, 0, param->basePath);
    }
    return error;
}
