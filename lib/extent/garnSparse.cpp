// Delta disks of the hypervisor's kernel: files with the header, directory and tables of old
// copy-on-write disks. The library makes them empty; the kernel reads, writes and combines them.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/hostType.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/garnInt.h"
#include "extent/sparseUtil.h"
#include "io/file.h"
#include "io/fileIO.h"

#define GARNSPARSE_LOG(format, ...) \
    Log("DISKLIB-GARN_SPARSE : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint32_t smallGrain = 1;  // in sectors; the kernel knows these two
constexpr uint32_t largeGrain = 128;
constexpr uint32_t entriesPerTable = 4096;
constexpr uint32_t headerSectors = 4;

// --- Headers

DiskLibError ReadHeader(ObjHandle handle, SparseLegacyHeader* header) {
    const ObjLibError error = ObjLib_Pread(handle, header, sizeof *header, 0);
    if (error != OBJLIB_SUCCESS) {
        GARNSPARSE_LOG("failed to get disk header: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

uint64_t DivideUp(uint64_t value, uint64_t by) {
    return (value + by - 1) / by;
}

// Where things lie in a new file. Sizes in sectors.
struct Layout {
    uint64_t numTables;
    uint64_t directorySectors;
    uint64_t freeSector;

    Layout(uint64_t capacity, uint64_t grainSize) {
        numTables = DivideUp(capacity, grainSize * entriesPerTable);
        directorySectors = DivideUp(numTables * sizeof(uint32_t), sectorSize);
        freeSector = (directorySectors + headerSectors + 7) / 8 * 8;
    }
    // With all tables in use.
    uint64_t MetadataBytes() const {
        constexpr uint64_t tableSectors = entriesPerTable * sizeof(uint32_t) / sectorSize;
        return (numTables * tableSectors + freeSector) * sectorSize;
    }
};

ObjLibError WriteCowHeader(ObjHandle handle, uint64_t capacity, uint32_t grainSize) {
    const Layout layout(capacity, grainSize);
    SparseLegacyHeader header = {};
    header.magicNumber = SPARSE_LEGACY_MAGIC;
    header.version = grainSize == smallGrain ? 1 : 2;
    header.flags = SPARSE_LEGACY_ROOT | SPARSE_LEGACY_CHECKCAPABLE;
    header.numSectors = static_cast<uint32_t>(capacity);
    header.grainSize = grainSize;
    header.rootOffset = headerSectors;
    header.numRootEntries =
        static_cast<uint32_t>(layout.directorySectors * sectorSize / sizeof(uint32_t));
    header.freeSector = static_cast<uint32_t>(layout.freeSector);
    header.numDisks = 1;
    GARNSPARSE_LOG("numRootEntries = %d, numSectors = %d, leaf = %d, freeSector = %d",
                   header.numRootEntries, header.numSectors, entriesPerTable, header.freeSector);
    std::vector<uint8_t> block(layout.freeSector * sectorSize);
    memcpy(block.data(), &header, sizeof header);
    return ObjLib_Pwrite(handle, block.data(), block.size(), 0);
}

bool IsSupported(const char* path, DiskLibError* error) {
    ObjType type = OBJ_TYPE_FILE;
    const ObjLibError typeError = ObjLib_PathToType(path, &type);
    if (typeError != OBJLIB_SUCCESS) {
        GARNSPARSE_LOG("ObjLib_PathToType failed on '%s'. Error: %s", path,
                       ObjLib_Err2String(typeError));
        *error = DiskLib_MakeErrorFromObj(typeError);
        return false;
    }
    *error = type == OBJ_TYPE_FILE && !DiskLib_IsGarnSparseSupported(path) ? DISKLIB_NOTSUPPORTED
                                                                           : DISKLIB_SUCCESS;
    return DiskLibOk(*error);
}

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** extent) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (!IsSupported(*directory != '\0' ? directory : ".", &error)) {
        GARNSPARSE_LOG("Failed to open garnsparse disk %s/%s: %s (%d).", directory, text,
                       DiskLib_Err2String(error), error);
        return error;
    }
    return GarnExtentCommonOpen(&garnSparseExtentInterface, EXTENT_GARN_SPARSE, params, text,
                                directory, extent);
}

// --- New files

DiskLibError Fail(const DiskLibExtentCreateParam* param, const char* reason, DiskLibError error) {
    GARNSPARSE_LOG("Failed to create extent %s: %s (%d).",
                   param->backingFile != nullptr ? param->backingFile : "", reason, error);
    return error;
}

// Takes over a file that somebody else has made.
DiskLibError TakeExisting(const DiskLibExtentCreateParam* param) {
    GARNSPARSE_LOG("skipping create");
    ObjOpenParams open = {};
    open.objectID = param->backingFile;
    open.openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    open.lockRetries = diskLibMiscOptions.lockRetries;
    open.objClass = OBJ_CLASS_VDISK;
    ObjHandle handle = 0;
    const ObjLibError error = ObjLib_Open(&open, &handle);
    if (error != OBJLIB_SUCCESS) {
        return Fail(param, "ObjLib_Open failed", DiskLib_MakeErrorFromObj(error));
    }
    if (GarnExtentIsLegacyDisk(handle)) {
        GARNSPARSE_LOG("Found a legacy disk, nuking tailer");
        GarnLegacyExtentDestroyTailer(handle);
    }
    return DiskLib_MakeErrorFromObj(ObjLib_Close(&handle));
}

DiskLibError Create(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx*, uint64_t,
                    DiskLibProgressRecord* progress) {
    if (!HostType_OSIsMlb()) {
        GARNSPARSE_LOG(
            "Failed to create garnSparse extent. Can only create GARN disks on GARN "
            "volumes");
        return Fail(param, "Filesystem isn't garn", DISKLIB_NOTGARN);
    }
    if (!param->create) {
        return TakeExisting(param);
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if (param->backingFile != nullptr &&
        !IsSupported(ExtentDirectoryOf(param->backingFile).c_str(), &error)) {
        return Fail(param, "the volume has no such files", error);
    }
    if (param->length == 0 || param->length > UINT32_MAX) {
        return Fail(param, "the header can't hold the capacity", DISKLIB_INVAL);
    }
    const uint64_t requested = std::max<uint64_t>(param->sparse.grainSize, 1);
    ObjHandle handle = 0;
    error = GarnCreateSparseObject(param, DivideUp(param->length, requested) * requested,
                                   Layout(param->length, requested).MetadataBytes(), &handle);
    if (!DiskLibOk(error)) {
        return Fail(param, "DiskLibObjCreate failed", error);
    }
    ObjLibError result =
        WriteCowHeader(handle, param->length, requested == largeGrain ? largeGrain : smallGrain);
    const ObjLibError closeError = ObjLib_Close(&handle);
    result = result != OBJLIB_SUCCESS ? result : closeError;
    if (result != OBJLIB_SUCCESS) {
        ObjLib_Unlink(param->backingName, 0, param->basePath);
        return Fail(param, "Failed to write cow header", DiskLib_MakeErrorFromObj(result));
    }
    DiskLibProgressRecordUpdate(progress, param->length * sectorSize);
    GARNSPARSE_LOG("\"%s\" : success", param->backingName);
    return DISKLIB_SUCCESS;
}

DiskLibError CreateSpaceRequired(const DiskLibExtentCreateParam* param, DiskLibSpaceReqList**,
                                 bool* supported) {
    *supported = DiskLibSupportsSize(param->backingFile, param->length * sectorSize, param->create);
    return DISKLIB_SUCCESS;
}

// --- Combining

// Folds links into the lowest of some, one after the other. Links count from the disk itself.
struct KernelCombine {
    ObjHandle node;
    uint32_t lowest;
    uint64_t share;  // of the progress that each link has, in sectors
    DiskLibProgressRecord* progress;
    bool (*goesOn)(void* data);
    void* data;

    DiskLibError Fold(uint32_t link) const;
};

DiskLibError KernelCombine::Fold(uint32_t link) const {
    constexpr uint64_t finished = UINT64_MAX;
    GARNSPARSE_LOG("Combine link %u into %u, handle %u.", link, lowest, node);
    uint64_t reported = 0;
    for (uint64_t position = 0; position != finished;) {
        if (!goesOn(data)) {
            GARNSPARSE_LOG("Canceling garn combine.");
            return DISKLIB_CANCELLED;
        }
        KernelDeltaDiskRequest request = {KERNEL_DELTA_COMBINE, {}};
        request.combine = {link, lowest, position, 0};
        const ObjLibError error = GarnIoctl(node, IOCTLCMD_GARN_DELTADISKS, &request);
        if (error != OBJLIB_SUCCESS) {
            GARNSPARSE_LOG("failed: for %u level and start %lu %s.", link, position,
                           ObjLib_Err2String(error));
            return DiskLib_MakeErrorFromObj(error);
        }
        const auto& answer = request.combine;
        if (answer.position == position && answer.moved == 0) {
            return DiskLib_MakeErrorFromSystem(EIO);  // it would never end
        }
        position = answer.position;
        const uint64_t done =
            position == finished ? share : std::min(reported + answer.moved / sectorSize, share);
        DiskLibProgressRecordUpdate(progress, (done - reported) * sectorSize);
        reported = done;
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

bool GarnSparseIsLegacyDisk(ObjHandle handle) {
    SparseLegacyHeader header;
    return DiskLibOk(ReadHeader(handle, &header)) && header.magicNumber == SPARSE_LEGACY_MAGIC;
}

DiskLibError GarnSparseCheckHeader(GarnExtent* extent, bool* isUnclean) {
    const char* name = extent->fileName.c_str();
    SparseLegacyHeader header;
    const DiskLibError error = ReadHeader(extent->objHandle, &header);
    if (!DiskLibOk(error)) {
        return error;
    }
    *isUnclean = false;
    if (header.magicNumber == SPARSE_LEGACY_MAGIC && (header.version == 1 || header.version == 2)) {
        if (header.grainSize != smallGrain && header.grainSize != largeGrain) {
            GARNSPARSE_LOG("Invalid garnSparse header grain size for '%s'", name);
            return DISKLIB_INVAL;
        }
        extent->grainSize = header.grainSize;
        return DISKLIB_SUCCESS;
    }
    SparseHeader hosted;
    memcpy(&hosted, &header, sizeof hosted);
    if (hosted.magicNumber != SPARSE_MAGIC || (hosted.version != 1 && hosted.version != 3) ||
        hosted.grainSize < 8 || hosted.grainSize > SPARSE_MAX_GRAIN_SIZE ||
        (hosted.grainSize & (hosted.grainSize - 1)) != 0) {
        GARNSPARSE_LOG("Invalid garn sparse headers for '%s'", name);
        return DISKLIB_INVAL;
    }
    extent->grainSize = static_cast<uint32_t>(hosted.grainSize);
    *isUnclean = hosted.uncleanShutdown != 0;
    return DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCheckHostedSparse(const GarnExtent* extent) {
    const char* name = extent->fileName.c_str();
    if ((extent->params.openFlags & OPEN_RDONLY) != 0) {
        GARNSPARSE_LOG("Sparse extent was uncleanly shutdown and is opened read-only. (%s) (%d)",
                       name, DISKLIB_NEEDSREPAIR);
        return DISKLIB_NEEDSREPAIR;
    }
    ExtentOpenParams params = extent->params;
    params.openFlags &= ~OPEN_LOCK;
    const std::string text = '"' + extent->fileName + '"';
    Extent* hosted = nullptr;
    DiskLibError error = sparseExtentInterface.Open(&params, text.c_str(),
                                                    extent->directory.c_str(), nullptr, &hosted);
    if (!DiskLibOk(error)) {
        GARNSPARSE_LOG("Sparse extent open failed: %s (%d)", DiskLib_Err2String(error), error);
        return error == DISKLIB_NEEDSREPAIR ? error : DISKLIB_SUCCESS;  // the kernel may know more
    }
    DiskLibCheckResults summary = {};
    void* results = nullptr;
    error = ExtentCheck(hosted, &summary, &results);
    if (results != nullptr) {
        hosted->interface->CheckResultsFree(results);
        error = DISKLIB_NEEDSREPAIR;
    }
    ExtentClose(hosted);
    GARNSPARSE_LOG("This extent %s", error == DISKLIB_NEEDSREPAIR ? "needs repair." : "is clean.");
    return error == DISKLIB_NEEDSREPAIR ? error : DISKLIB_SUCCESS;
}

DiskLibError GarnCreateSparseObject(DiskLibExtentCreateParam* param, uint64_t size,
                                    uint64_t metadata, ObjHandle* handle) {
    ObjExtParams* text = nullptr;
    DiskLibError error = DiskLib_CopyObjExtParams(param->objParams, &text);
    const OwnedObjExtParams copy(text);
    if (!DiskLibOk(error)) {
        return error;
    }
    copy->allocType = OBJ_ALLOC_THIN;
    copy->sparse = 1;
    ObjCreateParams create = {};
    create.objectID = UtilSafeStrdup0(param->backingFile != nullptr ? param->backingFile : "");
    create.extParams = copy.get();
    create.size = size * sectorSize;
    create.extraSize = metadata;
    error = DiskLibCreateObj(&create, param->hintFile, false);
    if (!DiskLibOk(error)) {
        free(create.objectID);
        return error;
    }
    free(param->backingName);
    param->backingName = create.objectID;
    ObjOpenParams open = {};
    open.objectID = param->backingName;
    open.openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    open.lockRetries = diskLibMiscOptions.lockRetries;
    open.ioManager = "simple";
    open.basePath = param->basePath;
    open.objClass = OBJ_CLASS_VDISK;
    const ObjLibError openError = ObjLib_Open(&open, handle);
    if (openError != OBJLIB_SUCCESS) {
        ObjLib_Unlink(param->backingName, 0, param->basePath);
    }
    return DiskLib_MakeErrorFromObj(openError);
}

DiskLibError GarnSparseExtentGetAllocatedSectorChunks(Extent* base, uint64_t chunkSize,
                                                      uint64_t start, uint64_t count,
                                                      uint32_t option, void* argument,
                                                      BitVector* chunks) {
    constexpr uint64_t largestRequest = 32768;  // grains
    const GarnExtent* extent = GarnOf(base);
    GARNSPARSE_LOG("offset %lu, length %lu, link offset %d.", start, count, option);
    if (!extent->HasIO() || count == 0) {
        return DISKLIB_SUCCESS;
    }
    const uint64_t grainSize = std::max(extent->grainSize, 1U);
    const uint64_t end = DivideUp(start + count, grainSize);
    auto* progress = static_cast<DiskLibProgressRecord*>(argument);
    for (uint64_t grain = start / grainSize; grain < end;) {
        const uint64_t numGrains = std::min(end - grain, largestRequest);
        KernelDeltaDiskRequest request = {KERNEL_DELTA_ALLOCATED_GRAINS, {}};
        request.grains = {grain, numGrains, option};
        const ObjLibError error = GarnIoctl(extent->handle, IOCTLCMD_GARN_DELTADISKS, &request);
        if (error != OBJLIB_SUCCESS) {
            GARNSPARSE_LOG("ObjLib_Ioctl failed 0x%lx", error);
            return DiskLib_MakeErrorFromObj(error);
        }
        GarnMarkPieces(chunkSize, start, count, grain * grainSize, grainSize, request.data,
                       numGrains, chunks);
        grain += numGrains;
        DiskLibProgressRecordUpdate(progress, numGrains * grainSize * sectorSize);
        if (progress != nullptr && progress->cancel) {
            return DISKLIB_CANCELLED;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError GarnSparseExtentCombine(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                                     DiskLibProgressRecord* progress, bool (*goesOn)(void* data),
                                     void* data) {
    const DiskLink* link = DiskChainGetLink(chain, firstLink);
    const uint32_t lowest = firstLink + numLinks - 1;
    const bool atOnce = DiskLib_CanBulkCombine(link->descriptor->createType);
    const uint32_t numPasses = atOnce ? 1 : numLinks - 1;
    const KernelCombine combine = {
        GarnOf(link->extents)->handle, lowest, chain->capacity / numPasses, progress, goesOn, data};
    DiskLibError error = DISKLIB_SUCCESS;
    for (uint32_t pass = 0; pass < numPasses && DiskLibOk(error); pass++) {
        // From the oldest on, so that the disk reads the same at any moment.
        error = combine.Fold(atOnce ? firstLink : lowest - 1 - pass);
    }
    return error;
}

const ExtentInterface garnSparseExtentInterface = {
    .name = "garnSparse",
    .Open = Open,
    .Close = GarnExtentCommonClose,
    .RWv = GarnExtentCommonRWv,
    .DoRWv = GarnExtentCommonDoRWv,
    .Direct = GarnExtentCommonDirect,
    .CreateSpaceRequired = CreateSpaceRequired,
    .Create = Create,
    .WriteDescriptorLine = GarnExtentCommonWriteDescriptorLine,
    .GetExtentLine = GarnExtentCommonGetExtentLine,
    .GetInfo = GarnExtentCommonGetInfo,
    .SetInfo = GarnExtentCommonSetInfo,
    .Wait = GarnExtentCommonWait,
    .GetAllocatedSectorChunks = GarnSparseExtentGetAllocatedSectorChunks,
    .SyncData = GarnExtentCommonSyncData,
    .GetSize = GarnExtentCommonGetSize,
    .GetSpaceUsedInfo = GarnExtentCommonGetSpaceUsedInfo,
    .CloneFileCopy = GarnExtentCommonCloneFileCopy,
    .GetObjHandle = GarnExtentCommonGetObjHandle,
};
