// What the extents on the hypervisor's volumes have in common once they are open.
#include <algorithm>
#include <cerrno>

#include "base/bitVector.h"
#include "base/ddb.h"
#include "base/hostType.h"
#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLinkInt.h"
#include "disk/imageFormatsInt.h"
#include "extent/garnInt.h"
#include "extent/nasPluginInt.h"
#include "io/file.h"

namespace {

// Where a sector of the extent lies in what requests go to. A node of the kernel is the whole disk.
uint64_t OffsetOf(const GarnExtent* extent, uint64_t sector) {
    return (sector + (extent->isInNode ? extent->params.startSector : 0)) * DISKLIB_SECTOR_SIZE;
}

const char* NameOf(const Extent* extent) {
    return static_cast<const GarnExtent*>(extent)->fileName.c_str();
}

ObjType TypeOf(const GarnExtent* extent) {
    return extent->objParams != nullptr ? extent->objParams->objType : OBJ_TYPE_FILE;
}

// Which descriptor an object of the distributed storage belongs to.
DiskLibError UpdateDescriptor(const GarnExtent* extent, const char* path) {
    constexpr uint32_t pathAlone = 0x20;
    constexpr uint32_t pathAndGroup = 0x30;
    const std::unique_ptr<DDB, decltype(&DDBDestroy)> keys(DDBCreate(), DDBDestroy);
    std::string full;
    if (*path != '\0') {
        const Owned<char> resolved(File_FullPath(path));
        if (resolved == nullptr) {
            GARN_LOG("Failed to get absolute path for %s.", path);
            return DISKLIB_FILEIO;
        }
        full = resolved.get();
        const std::string place =
            File_Exists(full.c_str()) ? full : full.substr(0, full.find_last_of('/'));
        char* text = nullptr;
        const ObjLibError error = ObjLib_GetNameSpaceObjectUniqueIdFromPath(place.c_str(), &text);
        const Owned<char> group(text);
        if (error != OBJLIB_SUCCESS) {
            GARN_LOG("Failed to get namespace Id from file '%s': %s.", place.c_str(),
                     ObjLib_Err2String(error));
            return DiskLib_MakeErrorFromObj(error);
        }
        DDBSet(keys.get(), "brel.groupUuid", "%s", group.get());
    }
    GARN_LOG("Update descriptor of Brel object %s to %s", extent->fileName.c_str(), full.c_str());
    DDBSet(keys.get(), "brel.objPath", "%s", full.c_str());
    DDBSet(keys.get(), "brel.Descriptor", "%s", full.c_str());
    ObjExtParams values = {};
    values.objType = OBJ_TYPE_BREL;
    values.keys = keys.get();
    const ObjLibError error =
        ObjLib_SetExtParams(extent->fileName.c_str(), full.empty() ? pathAlone : pathAndGroup,
                            &values, nullptr, nullptr, nullptr);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to SetExtParams for descriptor '%s': %s.", full.c_str(),
                 ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

bool GarnIsUnknownRequest(ObjLibError error) {
    return error == OBJLIB_UNSUPPORTED || error == ObjLib_MakeError(OBJLIB_ERRNO, ENOTTY) ||
           error == ObjLib_MakeError(OBJLIB_ERRNO, ENOSYS);
}

void GarnMarkChunks(uint64_t chunkSize, uint64_t start, uint64_t count, uint64_t from,
                    uint64_t length, BitVector* chunks) {
    const uint64_t first = std::max(from, start);
    const uint64_t end = std::min(from + length, start + count);
    if (first < end) {
        const uint64_t firstBit = (first - start) / chunkSize;
        const uint64_t lastBit = std::min((end - 1 - start) / chunkSize, chunks->numBits - 1);
        if (firstBit <= lastBit) {
            BitVector_SetExtent(chunks, firstBit, lastBit - firstBit + 1, true);
        }
    }
}

void GarnMarkPieces(uint64_t chunkSize, uint64_t start, uint64_t count, uint64_t from,
                    uint64_t pieceSize, const uint8_t* bits, uint64_t numBits, BitVector* chunks) {
    for (uint64_t i = 0; i < numBits; i++) {
        const uint64_t first = i;
        while (i < numBits && (bits[i / 8] >> (i % 8) & 1) != 0) {
            i++;
        }
        if (i > first) {
            GarnMarkChunks(chunkSize, start, count, from + first * pieceSize,
                           (i - first) * pieceSize, chunks);
        }
    }
}

DiskLibError GarnExtentCommonClose(Extent* base) {
    const std::unique_ptr<GarnExtent> extent(GarnOf(base));
    if (extent->objHandle == 0) {
        return DISKLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_Close(&extent->objHandle);
    // The kernel takes the file away from a handle whose sectors it reads itself.
    if (error == OBJLIB_SUCCESS || error == ObjLib_MakeError(OBJLIB_ERRNO, EBADF)) {
        return DISKLIB_SUCCESS;
    }
    GARN_LOG("Failed to close \"%s\": %s (%lx)", extent->fileName.c_str(), ObjLib_Err2String(error),
             error);
    return DiskLib_MakeErrorFromObj(error);
}

// --- Reading and writing

DiskLibError GarnExtentCommonRWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    if (request.copy != nullptr) {
        return DiskLinkExtentRWvToChain(extent, request, piece, EXTENT_RUN_HELD);
    }
    const DiskLibError error = GarnExtentCommonDoRWv(extent, request, piece);
    if (error == DISKLIB_ASYNC) {
        IOV_Free(piece);
    }
    return error;
}

DiskLibError GarnExtentCommonDoRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    const GarnExtent* extent = GarnOf(base);
    if (extent->NeedsNode()) {
        GARN_LOG("Only the kernel can read \"%s\".", extent->fileName.c_str());
        return DISKLIB_NOTSUPPORTED;
    }
    if (!IOV_HasData(piece)) {
        DiskLibPointAtZeros(piece);
    }
    ExtentServe(*extent, nullptr, 0, piece, OffsetOf(extent, piece->startSector), request.record);
    return DISKLIB_ASYNC;
}

ExtentDirect GarnExtentCommonDirect(Extent* base, const IOVector* vector,
                                    const ExtentAnswer* answer) {
    const GarnExtent* extent = GarnOf(base);
    const ExtentIO io = {
        .entries = vector->entries,
        .count = vector->numEntries,
        .write = !vector->read,
        .offset = OffsetOf(extent, vector->startSector - extent->params.startSector),
        .bytes = vector->numBytes,
    };
    return IOV_HasData(vector) && !extent->NeedsNode() && extent->TransferDirectly(io, answer)
               ? extent->FinishDirectly(answer, false)
               : ExtentDirect::No;
}

bool GarnExtentCommonWait(Extent* base) {
    const GarnExtent* extent = GarnOf(base);
    bool waited = extent->handle != 0 && ObjLib_Wait(extent->handle, 0, 0) != 0;
    if (extent->objHandle != 0 && extent->objHandle != extent->handle && !extent->isInNode) {
        waited |= ObjLib_Wait(extent->objHandle, 0, 0) != 0;
    }
    return waited;
}

DiskLibError GarnExtentCommonSyncData(Extent* base) {
    const GarnExtent* extent = GarnOf(base);
    if (!extent->HasIO()) {
        return DISKLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_Sync(extent->handle);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to sync backing file %s:%s.", NameOf(base), ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// --- Descriptions

DiskLibError GarnExtentCommonWriteDescriptorLine(const DiskLibExtentCreateParam* param,
                                                 const char* directory, char** line) {
    const char* path = param->backingFile != nullptr ? param->backingFile : param->backingName;
    const std::string name = ExtentNameInLine(path, directory);
    if (name.find_first_of("\r\n") != std::string::npos) {
        GARN_LOG("A descriptor can't name '%s'.", path);
        return DISKLIB_INVAL;
    }
    *line = UtilSafeStrdup0(
        (ExtentFormatOfType(param->extentType)->keyword + (" \"" + name + "\"\n")).c_str());
    return DISKLIB_SUCCESS;
}

char* GarnExtentCommonGetExtentLine(Extent* base) {
    const GarnExtent* extent = GarnOf(base);
    const std::string name =
        ObjLib_IsFile(extent->fileName.c_str())
            ? ExtentNameInLine(extent->fileName.c_str(), extent->directory.c_str())
            : extent->fileName;
    const char* offset = extent->params.type == EXTENT_FLAT ? " 0" : "";
    return UtilSafeStrdup0(('"' + name + '"' + offset).c_str());
}

DiskLibError GarnExtentCommonGetInfo(Extent* base, ExtentInfo** result) {
    const GarnExtent* extent = GarnOf(base);
    ObjExtParams* objParams = nullptr;
    const ObjLibError error = ObjLib_CopyExtParams(extent->objParams.get(), &objParams);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    auto* info = static_cast<ExtentInfo*>(UtilSafeCalloc0(1, sizeof(ExtentInfo)));
    info->fileName = UtilSafeStrdup0(extent->fileName.c_str());
    info->capacity = extent->params.size;
    info->type = extent->type;
    info->objParams = objParams;
    info->grainSize = extent->grainSize;
    info->volumeFile = &extent->volume;
    info->kernelObject = HostType_OSIsMlb() ? extent->handle : 0;
    info->hasAllocation = extent->allocType != DISKLIB_FILE_ALLOCATION_UNKNOWN;
    info->allocType = extent->allocType;
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCommonSetInfo(Extent* base, const ExtentInfo* info) {
    GarnExtent* extent = GarnOf(base);
    if (info->fileName != nullptr) {
        extent->fileName = info->fileName;
    }
    if (info->descriptorPath == nullptr) {
        return DISKLIB_SUCCESS;
    }
    if (*info->descriptorPath != '\0') {
        extent->directory = ExtentDirectoryOf(info->descriptorPath);
    }
    return ObjLib_IsBrel(extent->fileName.c_str()) ? UpdateDescriptor(extent, info->descriptorPath)
                                                   : DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCommonGetPosixSize(Extent* base, DiskLibSizeInfo* size) {
    const GarnExtent* extent = GarnOf(base);
    const ObjType type = TypeOf(extent);
    // A node of the kernel would tell of the whole chain.
    const bool byHandle = extent->objHandle != 0 && !extent->isInNode &&
                          (extent->HasIO() || type == OBJ_TYPE_PLOX || type == OBJ_TYPE_BREL);
    ObjAllocSizeInfo answer = {};
    const ObjLibError error = byHandle
                                  ? ObjLib_GetAllocSize(extent->objHandle, 0, &answer)
                                  : ObjLib_GetAllocSizeByPath(extent->fileName.c_str(), 0, &answer);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to stat backing file %s:%s (ok if doing migrate).", NameOf(base),
                 ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    size->sizes[DISKLIB_SIZE_LOGICAL] = answer.logicalSize;
    size->sizes[DISKLIB_SIZE_ALLOCATED] = answer.allocatedSize;
    size->sizes[DISKLIB_SIZE_UNIQUE] = answer.allocatedSize;
    if (type == OBJ_TYPE_BREL) {
        size->sizes[DISKLIB_SIZE_UNIQUE] = answer.others[0];
        size->sizes[DISKLIB_SIZE_IN_USE] = answer.others[1];
    }
    return DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCommonGetSize(Extent* base, uint32_t, DiskLibSizeInfo* size) {
    const GarnExtent* extent = GarnOf(base);
    if (TypeOf(extent) != OBJ_TYPE_FILE) {
        return GarnExtentCommonGetPosixSize(base, size);
    }
    // File servers know what files share.
    NasExtStats stats = {.allocationType = UINT64_MAX};
    const DiskLibError error = DiskLibNasPluginGetExtStats(extent->fileName.c_str(), &stats);
    if (error == DISKLIB_NOTSUPPORTED) {
        return GarnExtentCommonGetPosixSize(base, size);
    }
    if (!DiskLibOk(error)) {
        GARN_LOG("unable to get extended stats for \"%s\" : '%s' (0x%x).", NameOf(base),
                 DiskLib_Err2String(error), error);
        return error;
    }
    *size = {.sizes = {stats.logicalBytes, stats.allocatedBytes, stats.uniqueBytes},
             .flags = stats.isValid};
    return DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCommonGetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    DiskLibSizeInfo size = {};
    const DiskLibError error = GarnExtentCommonGetPosixSize(extent, &size);
    if (DiskLibOk(error)) {
        *used = {UtilSafeStrdup0(NameOf(extent)), size.sizes[DISKLIB_SIZE_ALLOCATED]};
    }
    return error;
}

uint32_t GarnExtentCommonGetObjHandle(const Extent* extent) {
    return static_cast<const GarnExtent*>(extent)->objHandle;
}
