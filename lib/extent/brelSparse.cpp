// Sparse extents in objects of the distributed storage, which keeps the sparseness itself.
#include "extent/flatInt.h"
#include "extent/garnInt.h"

#define BREL_LOG(format, ...) \
    Log("DISKLIB-BRELSPARSE : %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

namespace {

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** extent) {
    const DiskLibError error = GarnExtentCommonOpen(&brelSparseExtentInterface, EXTENT_BREL_SPARSE,
                                                    params, text, directory, extent);
    if (DiskLibOk(error)) {
        GarnOf(*extent)->grainSize = 1;
    }
    return error;
}

DiskLibError Create(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                    uint64_t firstSector, DiskLibProgressRecord* progress) {
    if (param->objParams == nullptr || param->objParams->objType != OBJ_TYPE_BREL) {
        BREL_LOG("Cannot create BRELSPARSE extent on non-BREL datastore : %s.",
                 param->backingFile != nullptr ? param->backingFile : "");
        return DiskLib_MakeErrorFromObj(OBJLIB_INVALID_BACKEND);
    }
    param->objParams->sparse = 1;
    param->objParams->backEndByte = 1;
    return FlatCommonExtentCreate(param, cipher, firstSector, progress);
}

DiskLibError GetAllocatedSectorChunks(Extent* base, uint64_t chunkSize, uint64_t start,
                                      uint64_t count, uint32_t, void* argument, BitVector* chunks) {
    const GarnExtent* extent = GarnOf(base);
    BREL_LOG("%s - offset %lu, length %lu, chunk %ld.", extent->fileName.c_str(), start, count,
             chunkSize);
    GarnProgress progress(static_cast<DiskLibProgressRecord*>(argument));
    return DiskLib_MakeErrorFromObj(ObjLib_GetAllocatedBitmap(
        extent->objHandle, start * DISKLIB_SECTOR_SIZE, count * DISKLIB_SECTOR_SIZE,
        chunkSize * DISKLIB_SECTOR_SIZE, chunks, progress.BlockAsArgument()));
}

DiskLibError DiffAllocatedSectorChunks(Extent* extent, Extent* base, uint64_t chunkSize,
                                       uint64_t start, uint64_t count, BitVector* chunks) {
    if (((extent->params.openFlags | base->params.openFlags) & OPEN_NOIO) != 0) {
        BREL_LOG("DiffAllocatedSectorChunks with OPEN_NOIO is not supported");
        return DISKLIB_INVAL;
    }
    bool isNative = false;
    ObjLibError error = ObjLib_IsCapabilitySupportedByObjID(nullptr, GarnOf(base)->objParams.get(),
                                                            "nativeRpUriConst", &isNative);
    if (error != OBJLIB_SUCCESS) {
        BREL_LOG("Failed to get native capability: %s", ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    if (!isNative) {
        return DISKLIB_NOTSUPPORTED;
    }
    error = ObjLib_DiffAllocatedChunksBV(GarnOf(extent)->objHandle, GarnOf(base)->objHandle,
                                         start * DISKLIB_SECTOR_SIZE, count * DISKLIB_SECTOR_SIZE,
                                         chunkSize * DISKLIB_SECTOR_SIZE, chunks);
    if (error != OBJLIB_SUCCESS) {
        BREL_LOG("ObjLib_DiffAllocatedChunksBV failed with error: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

const ExtentInterface brelSparseExtentInterface = {
    .name = "brelSparse",
    .Open = Open,
    .Close = GarnExtentCommonClose,
    .RWv = GarnExtentCommonRWv,
    .DoRWv = GarnExtentCommonDoRWv,
    .Create = Create,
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
    .GetObjHandle = GarnExtentCommonGetObjHandle,
};
