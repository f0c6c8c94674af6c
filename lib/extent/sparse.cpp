// The hosted sparse extent: its table of operations, and the short ones among them.
#include <string.h>

#include <algorithm>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "disk/diskLibInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/sparseInt.h"
#include "io/filePath.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// Gives the line with its type word and a newline, while GetExtentLine below gives the quoted name
// alone. Both allocate the text that they hand out.
DiskLibError WriteDescriptorLine(const DiskLibExtentCreateParam* param, const char* directory,
                                 char** line) {
    *line = Str_SafeAsprintf(nullptr, "SPARSE \"%s\"\n",
                             ExtentNameInLine(param->backingFile, directory).c_str());
    return DISKLIB_SUCCESS;
}

char* GetExtentLine(Extent* base) {
    const SparseExtent* extent = SparseOf(base);
    return Str_SafeAsprintf(
        nullptr, "\"%s\"",
        ExtentNameInLine(extent->path.c_str(), extent->directory.c_str()).c_str());
}

// In sectors from the start of the file. A new sparse file has its descriptor directly behind the
// header; the legacy kinds have it one sector further on.
uint64_t EmbeddedDescriptorOffset(const DiskLibExtentCreateParam* param) {
    return param->sparse.sparseLegacyType == SPARSE_KIND_NEW ? SparseUtil_HdrNumSectors()
                                                             : SparseUtil_LegacyHdrNumSectors() + 1;
}

DiskLibError GetInfo(Extent* base, ExtentInfo** info) {
    const SparseVisit visit(base);
    const SparseExtent* extent = SparseOf(base);
    ObjExtParams* objParams = nullptr;
    // Done first because it is the one step that can fail: on an error nothing has been allocated
    // and `info` is untouched. Later the result takes the parameters over.
    const ObjLibError error = ObjLib_GetExtParams(extent->path.c_str(), 0, &objParams);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    auto* result = static_cast<ExtentInfo*>(UtilSafeCalloc0(1, sizeof(ExtentInfo)));
    result->fileName = UtilSafeStrdup0(extent->path.c_str());
    // An extent can be open without this header. Its size then comes from the parameters, and
    // below it counts as not compressed.
    result->capacity =
        extent->header != nullptr ? uint64_t{extent->header->capacity} : extent->params.size;
    result->type = EXTENT_SPARSE;
    result->objParams = objParams;
    result->grainSize = static_cast<uint32_t>(extent->layout.grainSize);
    result->compressAlgorithm =
        extent->header != nullptr ? extent->header->compressAlgorithm : COMPRESS_NONE;
    *info = result;
    return DISKLIB_SUCCESS;
}

// Changes the names in memory and writes nothing to the file. A null field means that the name
// stays as it is. GetInfo and GetExtentLine use the new names from then on.
DiskLibError SetInfo(Extent* base, const ExtentInfo* info) {
    SparseExtent* extent = SparseOf(base);
    if (info->fileName != nullptr && extent->path != info->fileName) {
        extent->path = info->fileName;
    }
    if (info->descriptorPath != nullptr) {
        extent->directory = ExtentDirectoryOf(info->descriptorPath);
    }
    return DISKLIB_SUCCESS;
}

// Two independent flags decide where the values are: with SPARSE_LEGACY_BIG the header describes
// one of several members and has totals for the whole disk, and without SPARSE_LEGACY_ROOT it
// names a parent and has no geometry. SetLegacyInfo writes to the same places.
DiskLibError GetLegacyInfo(Extent* base, DiskLibLegacyInfo** info) {
    const SparseVisit visit(base);
    const SparseLegacyHeader* header = SparseOf(base)->legacy.get();
    if (header == nullptr) {
        return DISKLIB_INVAL;
    }
    const bool big = (header->flags & SPARSE_LEGACY_BIG) != 0;
    const bool root = (header->flags & SPARSE_LEGACY_ROOT) != 0;
    const std::string driveType = SparseTextOf(header->driveType);
    // An empty drive type is accepted and counts as IDE below.
    if (driveType != "scsi" && driveType != "ide" && !driveType.empty()) {
        Log("DISKLIB-SPARSE: Unknown drive type \"%s\" in a legacy header.\n", driveType.c_str());
        return DISKLIB_INVALIDDISK;
    }
    // Built here and copied byte for byte at the end, so the string with the parent's name passes
    // to the caller along with the copy. That string is allocated after the last return with an
    // error, and fields that a branch doesn't set stay zero.
    DiskLibLegacyInfo result = {};
    result.numMembers = big ? header->numDisks : 1;
    result.member = big ? header->diskNum : 0;
    if (root) {
        result.geometry =
            big ? DiskLibGeometry{header->totalCylinders, header->totalHeads, header->totalSectors}
                : DiskLibGeometry{header->root.cylinders, header->root.heads, header->root.sectors};
        const DiskLibGeometry& geometry = result.geometry;
        // In sectors, and widened before the multiplication: 1024 cylinders, 16 heads and 63
        // sectors give 1,032,192.
        result.capacity = uint64_t{geometry.cylinders} * geometry.heads * geometry.sectors;
        if (big) {
            // The recorded total may be larger than the geometry's product, and then it is the one
            // that counts. With the product 1,032,192 a total of 1,032,200 is taken, while
            // 1,032,000 is refused.
            if (header->totalCapacity < result.capacity) {
                Log("DISKLIB-SPARSE: Capacity %u in a legacy header is below its geometry's.\n",
                    header->totalCapacity);
                return DISKLIB_INVALIDDISK;
            }
            result.capacity = header->totalCapacity;
        }
    } else {
        result.hasParent = true;
        result.parentCID = header->child.parentGeneration;
        result.parentFileName = UtilSafeStrdup0(SparseTextOf(header->child.parentFileName).c_str());
        // A child has no geometry to compute from. For a member of several, the larger of the two
        // recorded sizes is taken.
        result.capacity = big ? std::max<uint32_t>(header->totalCapacity, header->numSectors)
                              : header->numSectors;
    }
    // Zero means that no limit was recorded, and the default for legacy files is used. A disk that
    // is a single file has its whole capacity as the limit.
    const uint32_t maximum = header->singleCOWDiskSize;
    result.maxMemberLength = !big           ? result.capacity
                             : maximum == 0 ? SPARSE_LEGACY_MAX_COW_SIZE
                                            : maximum;
    result.CID = header->generation;
    result.toolsVersion = header->toolsVersion;
    result.virtualHWVersion = header->virtualHWVersion;
    // The header knows just "scsi" and "ide", so an LSI Logic adapter given to SetLegacyInfo comes
    // back as BusLogic.
    result.adapterType = driveType == "scsi" ? DISKLIB_ADAPTER_BUSLOGIC : DISKLIB_ADAPTER_IDE;
    *info = static_cast<DiskLibLegacyInfo*>(Util_Memdup(&result, sizeof result));
    return DISKLIB_SUCCESS;
}

DiskLibError SetLegacyInfo(Extent* base, const DiskLibLegacyInfo* info) {
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    SparseLegacyHeader* header = extent->legacy.get();
    const DiskLibAdapterType adapter = info->adapterType;
    // The range test relies on the adapter types being numbered without foreign values between IDE
    // and LSI Logic.
    if (header == nullptr || adapter < DISKLIB_ADAPTER_IDE || adapter > DISKLIB_ADAPTER_LSILOGIC) {
        return DISKLIB_INVAL;
    }
    // Must come before the generation changes. If both were equal they stay equal: 5 and 5 become
    // 9 and 9 for a CID of 9. If they differed, the saved one is kept: 5 and 4 become 9 and 4.
    if (header->generation == header->savedGeneration) {
        header->savedGeneration = info->CID;
    }
    header->generation = info->CID;
    // The flags themselves are not changed, so a child stays a child and takes no geometry, and a
    // root ignores the parent in `info`.
    if ((header->flags & SPARSE_LEGACY_ROOT) == 0) {
        header->child.parentGeneration = info->parentCID;
        SparseSetText(header->child.parentFileName, info->parentFileName);
    } else if ((header->flags & SPARSE_LEGACY_BIG) != 0) {
        header->totalCylinders = info->geometry.cylinders;
        header->totalHeads = info->geometry.heads;
        header->totalSectors = info->geometry.sectors;
    } else {
        header->root = {info->geometry.cylinders, info->geometry.heads, info->geometry.sectors};
    }
    if (adapter == DISKLIB_ADAPTER_LSILOGIC) {
        Warning("DISKLIB-SPARSE: Using an lsilogic adapter with a legacy disk.\n");
    }
    SparseSetText(header->driveType, adapter == DISKLIB_ADAPTER_IDE ? "ide" : "scsi");
    header->toolsVersion = info->toolsVersion;
    header->virtualHWVersion = info->virtualHWVersion;
    // The header in memory has its new values by now, and keeps them even if this write fails.
    return SparseUtil_WriteHeader(extent);
}

// True as soon as one of the two sets of tables is not written at once. The policies are read
// under the lock, which is free again on return.
bool HasDeferredWrites(SparseExtent* extent) {
    const std::lock_guard lock(extent->lock);
    return extent->tables.policy != SPARSE_WRITE_AT_ONCE ||
           extent->redundantTables.policy != SPARSE_WRITE_AT_ONCE;
}

// Tells whether there was something to wait for. When the extent can't be entered, the answer
// comes from SparseExtentAwaitParked, and there must be no SparseExtentLeave as nothing was
// entered.
bool Wait(Extent* base) {
    SparseExtent* extent = SparseOf(base);
    if (!SparseExtentEnter(extent, false)) {
        return SparseExtentAwaitParked(extent);
    }
    // Stays false if the handle can't be asked, and the flush is left out then. The result of the
    // flush is not part of the answer.
    bool async = false;
    if (ObjLib_IsHandleAsync(extent->handle, &async) == OBJLIB_SUCCESS && async &&
        HasDeferredWrites(extent)) {
        SparseExtentFlushTableChanges(extent, false);
    }
    // Requests may wait for those of other threads even when the file itself is synchronous.
    const bool waited = extent->handle != 0 && SparseExtentAwaitChange(extent);
    SparseExtentLeave(extent);
    return waited;
}

DiskLibError SetPerformanceHint(Extent* base, uint32_t hint) {
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    if (extent->handle == 0) {
        return DISKLIB_INVAL;
    }
    // Changes that were held back under the old policy are written before a new one applies. An
    // error does not keep the hint from being set; it is returned at the end.
    const DiskLibError error = SparseExtentFlushTableChanges(extent, true);
    switch (hint) {
        case DISKLIB_HINT_NORMAL:
            SparseExtentSetWritePolicy(extent, diskLibMiscOptions.sparseHintNormal);
            break;
        case DISKLIB_HINT_LONG_OPERATION:
            SparseExtentSetWritePolicy(extent, diskLibMiscOptions.sparseHintSequential);
            break;
        // These two hints change how the handle works and leave the write policy alone. A hint
        // that is not known has no effect beyond the flush.
        case DISKLIB_HINT_ASYNCHRONOUS:
        case DISKLIB_HINT_SYNCHRONOUS:
            ObjLib_ForceSyncMode(extent->handle, hint == DISKLIB_HINT_SYNCHRONOUS);
            break;
        default:
            break;
    }
    return error;
}

// Skips its turn when the extent can't be entered. The flush has no one to report to here, so its
// result is dropped.
void Periodic(Extent* base) {
    SparseExtent* extent = SparseOf(base);
    if (!SparseExtentEnter(extent, false)) {
        return;
    }
    std::unique_lock lock(extent->lock);
    // Narrower than HasDeferredWrites: tables with any other deferring policy are not written from
    // here.
    const bool due =
        extent->handle != 0 && (extent->tables.policy == SPARSE_WRITE_PERIODICALLY ||
                                extent->redundantTables.policy == SPARSE_WRITE_PERIODICALLY);
    // The lock covers the look at the fields and is released before the flush.
    lock.unlock();
    if (due) {
        SparseExtentFlushTableChanges(extent, false);
    }
    SparseExtentLeave(extent);
}

DiskLibError SyncData(Extent* base) {
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    {
        const std::lock_guard lock(extent->lock);
        // Taken before the flush, so that what the file grows by from here on does not count as
        // synced.
        extent->syncedEnd = extent->endOfFile;
    }
    // The tables' changes have to be in the file before the sync, or it would not cover them. If
    // the flush fails there is no sync, and its error is returned.
    const DiskLibError error = SparseExtentFlushTableChanges(extent, true);
    return DiskLibOk(error) ? DiskLib_MakeErrorFromObj(ObjLib_Sync(extent->handle)) : error;
}

// Answers from the end that is kept in memory, without asking the file, and gives the same number
// for all three sizes: 2048 sectors of 512 bytes are 1,048,576.
DiskLibError GetSize(Extent* base, uint32_t, DiskLibSizeInfo* size) {
    SparseExtent* extent = SparseOf(base);
    const std::lock_guard lock(extent->lock);
    const uint64_t bytes = extent->endOfFile * sectorSize;
    size->sizes[DISKLIB_SIZE_LOGICAL] = size->sizes[DISKLIB_SIZE_ALLOCATED] =
        size->sizes[DISKLIB_SIZE_UNIQUE] = bytes;
    return DISKLIB_SUCCESS;
}

DiskLibError GetSpaceUsedInfo(Extent* base, ExtentSpaceUsed* used) {
    const SparseVisit visit(base);
    SparseExtent* extent = SparseOf(base);
    // The size kept in memory is the answer unless the extent is writable and open with its
    // tables; the file may have grown then and is asked.
    uint64_t bytes = extent->fileSize;
    if (extent->Writable() && extent->handle != 0 && extent->gt != nullptr) {
        const ObjLibError error = ObjLib_GetSize(extent->handle, &bytes);
        if (error != OBJLIB_SUCCESS) {
            return DiskLib_MakeErrorFromObj(error);
        }
        const std::lock_guard lock(extent->lock);
        // While a cut is still due, the file is longer than what is in use, so the end that the
        // extent keeps replaces the size just read.
        if (extent->cutDue) {
            bytes = extent->endOfFile * sectorSize;
        }
    }
    used->fileName = UtilSafeStrdup0(extent->path.c_str());
    used->bytes = bytes;
    return DISKLIB_SUCCESS;
}

}  // namespace

// The functions above are local to this file and are reached through this table. Designated
// initializers have to follow the order in which ExtentInterface declares its members, and a
// member that is left out gets its default. Each function gets the base type and casts it down, so
// the table may be used with sparse extents only.
const ExtentInterface sparseExtentInterface = {
    .name = "sparse",
    .Open = SparseExtentOpen,
    .Close = SparseExtentClose,
    .RWv = SparseExtentRWv,
    .DoRWv = SparseExtentDoRWv,
    .Direct = SparseExtentDirect,
    .IsCreateParamValid = SparseExtentIsCreateParamValid,
    .CreateSpaceRequired = SparseExtentCreateSpaceRequired,
    .Create = SparseExtentCreate,
    .WriteDescriptorLine = WriteDescriptorLine,
    .GetExtentLine = GetExtentLine,
    .EmbeddedDescriptorOffset = EmbeddedDescriptorOffset,
    .GetInfo = GetInfo,
    .SetInfo = SetInfo,
    .GetFragmentation = SparseExtentGetFragmentation,
    .Defragment = SparseExtentDefragment,
    .Shrink = SparseExtentShrink,
    .GetWorkNeeded = SparseExtentGetWorkNeeded,
    .Check = SparseExtentCheck,
    .Repair = SparseExtentRepair,
    .CheckResultsFree = SparseExtentCheckResultsFree,
    .GetLegacyInfo = GetLegacyInfo,
    .SetLegacyInfo = SetLegacyInfo,
    .Wait = Wait,
    .SetPerformanceHint = SetPerformanceHint,
    .Periodic = Periodic,
    .InvalidateSectorChunks = SparseExtentInvalidateSectorChunks,
    .GetAllocatedSectorChunks = SparseExtentGetAllocatedSectorChunks,
    .SyncData = SyncData,
    .WriteBehind =
        [](const Extent* extent) { ExtentWriteBehind(*static_cast<const SparseExtent*>(extent)); },
    .GetSize = GetSize,
    .GetSpaceUsedInfo = GetSpaceUsedInfo,
    .ShrinkCancel = SparseExtentShrinkCancel,
};
