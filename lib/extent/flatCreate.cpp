// Creating the object behind a flat extent. Whatever it held before stays as it was.
#include <fcntl.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "base/hostType.h"
#include "base/util.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibInt.h"
#include "extent/cryptoSectorIOInt.h"
#include "extent/flatInt.h"
#include "extent/garnInt.h"
#include "extent/nasPluginInt.h"
#include "io/fileIO.h"
#include "io/fileVolume.h"
#include "object/hostDisk.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;

DiskLibError LogFailure(const char* what, ObjLibError error) {
    Log("DISKLIB-FLAT  : %s: %s (%lu)\n", what, ObjLib_Err2String(error), error);
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError ReportDone(DiskLibProgressRecord* progress, uint64_t bytes) {
    DiskLibProgressRecordUpdate(progress, bytes);
    return progress != nullptr && progress->cancel ? DISKLIB_CANCELLED : DISKLIB_SUCCESS;
}

// One object that is being brought to its length.
struct NewExtent {
    DiskLibExtentCreateParam* param;
    const char* name;
    ObjHandle handle;
    CryptoSectorCipherCtx* cipher;
    uint64_t firstSector;  // of the object's first byte, for the cipher
    DiskLibProgressRecord* progress;

    uint64_t End() const {
        return (param->flat.backingFileOffset + param->length) * DISKLIB_SECTOR_SIZE;
    }

    DiskLibError WriteZeros(uint64_t start, uint64_t end, bool report) const {
        const uint64_t chunk =
            std::clamp<uint64_t>(diskLibMiscOptions.zeroChunkSectors * DISKLIB_SECTOR_SIZE,
                                 DISKLIB_SECTOR_SIZE, diskLibZeroBufferSize);
        for (uint64_t position = start; position < end;) {
            const uint64_t length = std::min(end - position, chunk);
            const struct iovec entry = {const_cast<void*>(diskLibZeroBuffer), length};
            const ObjLibError error =
                CryptoSectorCipherCtxRWv(cipher, handle, &entry, 1, true, position, length, nullptr,
                                         nullptr, firstSector + position / DISKLIB_SECTOR_SIZE);
            if (error != OBJLIB_SUCCESS) {
                return LogFailure("Failed to zero out extent file", error);
            }
            position += length;
            if (report && ReportDone(progress, length) == DISKLIB_CANCELLED) {
                return DISKLIB_CANCELLED;
            }
        }
        return DISKLIB_SUCCESS;
    }

    // Takes room that reads as zeros without being written, as far as the file system knows how.
    uint64_t Allocate(uint64_t start, uint64_t end) const {
        constexpr uint64_t step = 1 << 30;
        const int file = ObjLib_GetPosixFD(handle);
        while (start < end && file >= 0) {
            const uint64_t length = std::min(end - start, step);
            if (fallocate(file, 0, static_cast<off_t>(start), static_cast<off_t>(length)) != 0 ||
                ReportDone(progress, length) == DISKLIB_CANCELLED) {
                break;
            }
            start += length;
        }
        return start;
    }

    bool IsZeroed() const {
        const DiskLibAllocateType type = param->flat.allocateType;
        return type == DISKLIB_ALLOCATE_EAGER_ZEROED || type == DISKLIB_ALLOCATE_ZEROED;
    }

    DiskLibError SetFileType() const {
        const ObjLibError error = GarnFlatSetFileType(handle, param->flat.allocateType);
        return error == OBJLIB_SUCCESS ? DISKLIB_SUCCESS
                                       : LogFailure("Failed to set file allocType", error);
    }

    // File servers have to be asked to keep room for what isn't written yet.
    DiskLibError Reserve(uint64_t old, uint64_t end, uint64_t percent) const {
        const auto weight = static_cast<uint32_t>(percent * (end - old) / end);
        const DiskLibError error = DiskLibNasPluginReserveSpace(name, weight, progress);
        if (DiskLibOk(error) || error == DISKLIB_NOSPACE || error == DISKLIB_CANCELLED) {
            return error;
        }
        Log("DISKLIB-FLAT  : Unable to reserve the space: %s. But the disk will be created: "
            "\"%s\".\n",
            DiskLib_Err2String(error), name);
        return DISKLIB_SUCCESS;
    }

    // The hypervisor's volumes allocate and zero by themselves.
    DiskLibError LengthenOnVolume(uint64_t old, uint64_t end) const {
        const DiskLibAllocateType type = param->flat.allocateType;
        const bool isThick = IsZeroed() || type == DISKLIB_ALLOCATE_SCRUBBED;
        const bool isReserved = isThick && !File_SupportsZeroedThick(name);
        // In steps that can be cancelled. Zeroing is most of the work.
        const uint64_t step =
            isThick && progress != nullptr ? diskLibMiscOptions.flatExtendStep : end - old;
        const uint64_t percent = (IsZeroed() ? 10 : 100) / (isReserved ? 2 : 1);
        for (uint64_t position = old; position < end;) {
            const uint64_t added = std::min(std::max<uint64_t>(step, mebibyte), end - position);
            position += added;
            const ObjLibError error =
                GarnFlatSetFileLengthArgsWithAllocType(handle, type, position);
            if (error != OBJLIB_SUCCESS) {
                return LogFailure("Failed to set extent size", error);
            }
            if (ReportDone(progress, added * percent / 100) == DISKLIB_CANCELLED) {
                return DISKLIB_CANCELLED;
            }
        }
        DiskLibError error = isReserved ? Reserve(old, end, percent) : DISKLIB_SUCCESS;
        if (!DiskLibOk(error) || !IsZeroed()) {
            return error;
        }
        error = Garn_EagerZero(handle, end - old, old, progress);
        return DiskLibOk(error) && param->create ? SetFileType() : error;
    }

    DiskLibError Lengthen(uint64_t old, uint64_t end) const {
        const DiskLibAllocateType type = param->flat.allocateType;
        if (HostType_OSIsMlb() && type != DISKLIB_ALLOCATE_NONE) {
            return LengthenOnVolume(old, end);
        }
        if (cipher != nullptr) {
            // Holes would not decrypt to zeros, nor would a sector that was cut off.
            return WriteZeros(old - old % DISKLIB_SECTOR_SIZE, end, true);
        }
        if (type == DISKLIB_ALLOCATE_EAGER_ZEROED) {
            return WriteZeros(old, end, true);
        }
        if (type == DISKLIB_ALLOCATE_SCRUBBED || type == DISKLIB_ALLOCATE_ZEROED) {
            return WriteZeros(Allocate(old, end), end, true);
        }
        DiskLibError error = DISKLIB_SUCCESS;
        if (type == DISKLIB_ALLOCATE_ON_DEMAND && !param->flat.cloneTarget) {
            error = WriteZeros(std::max(old, end - DISKLIB_SECTOR_SIZE), end, false);
        } else {
            error = DiskLib_MakeErrorFromObj(ObjLib_Truncate(handle, end, 0));
        }
        return DiskLibOk(error) ? ReportDone(progress, end - old) : error;
    }

    // An old disk's file may end with a sector that isn't data.
    DiskLibError CutTail(uint64_t old, uint64_t end) const {
        if (old - end != DISKLIB_SECTOR_SIZE) {
            Warning("DISKLIB-FLAT  : Create: unexpected size diff: %lu\n", old - end);
            return DiskLib_MakeErrorFromObj(OBJLIB_INVALID);
        }
        return DiskLib_MakeErrorFromObj(ObjLib_Truncate(handle, end, 0));
    }

    DiskLibError SizeFile() const {
        uint64_t old = 0;
        const ObjLibError error = ObjLib_GetSize(handle, &old);
        if (error != OBJLIB_SUCCESS) {
            return LogFailure("Unable to get old extent size", error);
        }
        const uint64_t end = End();
        if (old > end && param->extentType == EXTENT_GARN && HostType_OSIsMlb()) {
            return CutTail(old, end);
        }
        const DiskLibAllocateType type = param->flat.allocateType;
        DiskLibError result = DISKLIB_SUCCESS;
        if (param->create && HostType_OSIsMlb() &&
            (type == DISKLIB_ALLOCATE_ON_DEMAND || type == DISKLIB_ALLOCATE_SCRUBBED)) {
            result = SetFileType();
        }
        if (DiskLibOk(result) && old < end) {
            result = Lengthen(old, end);
        }
        if (DiskLibOk(result)) {  // the descriptor is about to rely on it
            result = DiskLib_MakeErrorFromObj(ObjLib_Sync(handle));
        }
        if (!DiskLibOk(result)) {
            const ObjLibError truncateError = ObjLib_Truncate(handle, old, 0);
            if (truncateError != OBJLIB_SUCCESS) {
                LogFailure("Unable to truncate extent", truncateError);
            }
        }
        return result;
    }

    // An object that was there already and is no file.
    DiskLibError SizeObject() const {
        ObjType type = OBJ_TYPE_NONE;
        ObjLib_GetObjType(name, &type);
        const ObjClass objClass =
            param->objParams != nullptr ? param->objParams->objClass : OBJ_CLASS_VDISK;
        if (objClass == OBJ_CLASS_DIGEST && (type == OBJ_TYPE_PLOX || type == OBJ_TYPE_PMEM) &&
            End() % mebibyte != 0) {
            const uint64_t padding = mebibyte - End() % mebibyte;
            Log("DISKLIB-FLAT  : Adding %lu bytes of padding to resize of digest Plox\n", padding);
            param->length += padding / DISKLIB_SECTOR_SIZE;
        }
        const ObjLibError error = type == OBJ_TYPE_PLOX
                                      ? ObjLib_Truncate(handle, End(), 0)
                                      : ObjLib_TruncateByObjID(name, End(), objClass, 0);
        return error == OBJLIB_SUCCESS ? ReportDone(progress, param->length * DISKLIB_SECTOR_SIZE)
                                       : LogFailure("ObjLib_TruncateByObjID failed", error);
    }
};

// Back ends that create an object in its full size tell how far they are.
struct CreationProgress {
    DiskLibProgressRecord* record;
    uint64_t total;
    uint64_t reported;

    void ReportUpTo(uint64_t bytes) {
        if (bytes > reported) {
            DiskLibProgressRecordUpdate(record, bytes - reported);
            reported = bytes;
        }
    }
};

DiskLibError CreateObject(DiskLibExtentCreateParam* param, DiskLibProgressRecord* progress) {
    ObjExtParams* copy = nullptr;
    DiskLibError error = DiskLib_CopyObjExtParams(param->objParams, &copy);
    if (!DiskLibOk(error)) {
        return error;
    }
    const bool isFile = copy->objType == OBJ_TYPE_FILE;
    ObjCreateParams create = {};
    create.objectID = UtilSafeStrdup0(param->backingFile != nullptr ? param->backingFile : "");
    create.extParams = copy;
    CreationProgress done = {progress, param->length * DISKLIB_SECTOR_SIZE, 0};
    if (!isFile) {
        create.size = done.total;
        copy->allocType = DiskLib_DiskToObjAllocType(param->flat.allocateType);
        create.progress = {.clientData = &done, .isUsed = 1, .total = done.total};
        create.progress.function = [](ObjProgress* made) {
            auto* state = static_cast<CreationProgress*>(made->clientData);
            state->ReportUpTo(std::min(made->done, state->total));
            return state->record == nullptr || !state->record->cancel;
        };
    }
    error = DiskLibCreateObj(&create, param->hintFile, false);
    if (DiskLibOk(error) && !isFile) {
        done.ReportUpTo(done.total);
        if (copy->objType == OBJ_TYPE_PLOX) {  // which may have rounded it
            param->length = create.size / DISKLIB_SECTOR_SIZE;
        }
    }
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

DiskLibError OpenAndSize(NewExtent* extent) {
    const DiskLibExtentCreateParam* param = extent->param;
    ObjOpenParams open = {};
    open.objectID = extent->name;
    open.openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    open.lockRetries = diskLibMiscOptions.lockRetries;
    open.ioManager = param->ioMgrName != nullptr ? param->ioMgrName : diskLibMiscOptions.aioMgrName;
    open.basePath = param->basePath;
    open.objClass = OBJ_CLASS_VDISK;
    const ObjLibError openError = ObjLib_Open(&open, &extent->handle);
    if (openError != OBJLIB_SUCCESS) {
        Log("DISKLIB-FLAT  : Failed to open '%s'\n", extent->name);
        return DiskLib_MakeErrorFromObj(openError);
    }
    const DiskLibError error =
        ObjLib_IsFile(extent->name) ? extent->SizeFile() : extent->SizeObject();
    const ObjLibError closeError = ObjLib_Close(&extent->handle);
    if (closeError != OBJLIB_SUCCESS) {
        LogFailure("Failed to close the new extent", closeError);
    }
    return DiskLibOk(error) ? DiskLib_MakeErrorFromObj(closeError) : error;
}

}  // namespace

DiskLibError FlatCommonExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                                    uint64_t firstSector, DiskLibProgressRecord* progress) {
    if (param->backingFile != nullptr && HostDisk_IsDisk(param->backingFile)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-FLAT  : %s: Create extent with backingName: %s.\n", __func__,
        param->backingFile != nullptr ? param->backingFile : "NULL");
    const uint64_t offset = param->flat.backingFileOffset;
    if (param->length > INT64_MAX / DISKLIB_SECTOR_SIZE ||
        offset > INT64_MAX / DISKLIB_SECTOR_SIZE - param->length) {
        return DISKLIB_INVAL;
    }
    DiskLibError error = param->create ? CreateObject(param, progress) : DISKLIB_SUCCESS;
    if (!DiskLibOk(error)) {
        return error;
    }
    const char* name = param->backingName != nullptr ? param->backingName : param->backingFile;
    if (param->create && !ObjLib_IsFile(name)) {  // created in its full size
        error = progress != nullptr && progress->cancel ? DISKLIB_CANCELLED : DISKLIB_SUCCESS;
    } else {
        NewExtent extent = {param, name, 0, cipher, firstSector - offset, progress};
        error = OpenAndSize(&extent);
    }
    const bool isAdopted = param->objParams != nullptr && param->objParams->backEndText != nullptr;
    if (!DiskLibOk(error) && param->create && !isAdopted) {
        ObjLib_Unlink(name, 0, param->basePath);
    }
    return error;
}

DiskLibError FlatCommonExtentWriteDescriptorLine(const DiskLibExtentCreateParam* param,
                                                 const char* directory, char** line) {
    const std::string name = FlatNameForLine(
        param->backingFile != nullptr ? param->backingFile : param->backingName, directory);
    const std::string text =
        param->extentType == EXTENT_GARN
            ? "GARN " + name
            : "FLAT " + name + ' ' + std::to_string(param->flat.backingFileOffset);
    *line = UtilSafeStrdup0((text + '\n').c_str());
    return DISKLIB_SUCCESS;
}
