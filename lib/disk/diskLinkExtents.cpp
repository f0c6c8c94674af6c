// Operations of a link that go from extent to extent.
#include <algorithm>
#include <cstdlib>
#include <memory>

#include "base/dynArray.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkLockInt.h"
#include "io/file.h"

namespace {

// Calls the function on every extent; the first failure ends the walk and is logged.
template <typename Function>
DiskLibError ForEachExtent(const DiskLink* link, const char* what, Function function) {
    // A link without extents succeeds, as the function is never called.
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        const DiskLibError error = function(extent);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LINK  : Failed to %s: %s\n", what, DiskLib_Err2String(error));
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

// Adds up both counts over the extents. After a failure the outputs hold the sums up to the point
// where the walk ended, so they mean something only on success.
DiskLibError DiskLinkGetFragmentation(DiskLink* link, uint32_t* fragmented, uint32_t* allocated) {
    *fragmented = 0;
    *allocated = 0;
    return ForEachExtent(link, "get extent fragmentation", [&](Extent* extent) {
        // Both start at 0 for each extent, so one that reports nothing adds nothing.
        uint32_t a = 0;
        uint32_t b = 0;
        const DiskLibError error = ExtentGetFragmentation(extent, &a, &b);
        *fragmented += a;
        *allocated += b;
        return error;
    });
}

// False means that the work can't be done at all: defragmenting needs a writable link. In that
// case *sectors isn't set; otherwise it is the sum over the extents and may be 0.
bool DiskLinkGetWorkNeeded(ExtentWork work, DiskLink* link, uint64_t argument1, uint64_t argument2,
                           uint64_t* sectors) {
    if (work == EXTENT_WORK_DEFRAGMENT && !DiskLinkIsWritable(link)) {
        return false;
    }
    *sectors = 0;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        *sectors += ExtentGetWorkNeeded(work, extent, argument1, argument2);
    }
    return true;
}

// The caller gets a list, to be freed with DiskLinkCheckResultsFree, only if the whole walk
// succeeded and at least one extent left a result. In the other cases *results keeps its value, so
// set it to null beforehand.
DiskLibError DiskLinkCheck(DiskLink* link, DiskLibCheckResults* summary,
                           DiskLinkCheckResults** results) {
    auto list = std::make_unique<DiskLinkCheckResults>();
    bool any = false;
    const DiskLibError error = ForEachExtent(link, "check disk", [&](Extent* extent) {
        void* result = nullptr;
        const DiskLibError checkError = ExtentCheck(extent, summary, &result);
        // Null results are recorded too: DiskLinkRepair pairs results with extents by position,
        // and a gap would shift the later ones to the wrong extent.
        list->extents.push_back({extent->interface, result});
        any |= result != nullptr;
        return checkError;
    });
    if (!DiskLibOk(error) || !any) {
        DiskLinkCheckResultsFree(list.release());
    } else {
        *results = list.release();
    }
    return error;
}

// Expects results from a check of the same extents in the same order. Extents with a null result
// are passed over.
DiskLibError DiskLinkRepair(DiskLink* link, DiskLinkCheckResults* results) {
    if ((link->openFlags & OPEN_RDONLY) != 0) {
        LINK_LOG(logError, "Cannot repair a read-only disk.");
        return DISKLIB_RDONLY;
    }
    size_t next = 0;
    return ForEachExtent(link, "repair disk", [&](Extent* extent) {
        // Extents beyond the end of the list have nothing to repair and count as done.
        if (next == results->extents.size()) {
            return DISKLIB_SUCCESS;
        }
        void* result = results->extents[next++].result;
        return result != nullptr ? ExtentRepair(extent, result) : DISKLIB_SUCCESS;
    });
}

void DiskLinkCheckResultsFree(DiskLinkCheckResults* results) {
    if (results == nullptr) {
        return;
    }
    for (const DiskLinkCheckResults::One& one : results->extents) {
        if (one.result != nullptr) {
            // The interface was stored beside the result, so the list can be freed without going
            // back to the extents.
            one.interface->CheckResultsFree(one.result);
        }
    }
    delete results;
}

DiskLibError DiskLinkSetPerformanceHint(DiskLink* link, uint32_t hint) {
    return ForEachExtent(link, "set extent performance hint",
                         [&](Extent* extent) { return ExtentSetPerformanceHint(extent, hint); });
}

void DiskLinkPeriodic(DiskLink* link) {
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        ExtentPeriodic(extent);
    }
}

// Asks by trying: a call with chunk size 1 and neither progress nor chunks has to succeed on all
// extents. One refusal settles the answer.
bool DiskLinkCanInvalidateSectorChunks(const DiskLink* link) {
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        if (!DiskLibOk(ExtentInvalidateSectorChunks(extent, 1, nullptr, nullptr))) {
            return false;
        }
    }
    return true;
}

DiskLibError DiskLinkInvalidateSectorChunks(DiskLink* link, uint64_t chunkSize,
                                            DiskLibProgressRecord* progress,
                                            const BitVector* chunks) {
    if (!DiskLinkIsWritable(link)) {
        return DISKLIB_INVAL;
    }
    // Has to come before the first extent is touched, so that a failure here leaves the chunks as
    // they were. OPEN_KEEP_CID turns the second argument to false.
    const DiskLibError error = DiskLinkPrepareWrite(link, (link->openFlags & OPEN_KEEP_CID) == 0);
    if (!DiskLibOk(error)) {
        return error;
    }
    return ForEachExtent(link, "invalidate extent sector chunks", [&](Extent* extent) {
        return ExtentInvalidateSectorChunks(extent, chunkSize, progress, chunks);
    });
}

// Goes on after a failure, unlike ForEachExtent, so that the other extents still get synced. The
// last error is returned: if the first and third extent fail, it is the third's.
DiskLibError DiskLinkSyncData(DiskLink* link) {
    DiskLibError result = DISKLIB_SUCCESS;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        const DiskLibError error = ExtentSyncData(extent);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to sync extent: %s", DiskLib_Err2String(error));
            result = error;
        }
    }
    return result;
}

DiskLibError DiskLinkGetSize(DiskLink* link, uint32_t flags, DiskLibSizeInfo* size) {
    *size = {};
    // All bits start set because the extents' flags are ANDed: a flag survives only if all extents
    // report it, as 0x3 and 0x1 leave 0x1.
    size->flags = UINT32_MAX;
    const DiskLibError error = ForEachExtent(link, "get extent size", [&](Extent* extent) {
        DiskLibSizeInfo one = {};
        const DiskLibError sizeError = ExtentGetSize(extent, flags, &one);
        if (DiskLibOk(sizeError)) {
            for (size_t i = 0; i < std::size(one.sizes); i++) {
                size->sizes[i] += one.sizes[i];
            }
            size->flags &= one.flags;
        }
        return sizeError;
    });
    if (!DiskLibOk(error)) {
        return error;
    }
    // Taken before the native delta is added below, so it covers the unique bytes of the extents
    // alone.
    size->delta = static_cast<uint32_t>(size->sizes[DISKLIB_SIZE_UNIQUE]);
    uint64_t nativeDelta = 0;
    const DiskLinkLock lock(link);
    DDBGetUint64(link->descriptor->ddb, "nativeDeltaBytes", &nativeDelta);
    // Unique space is capped at the allocated space: 900 unique plus 200 native bytes with 1000
    // allocated gives 1000, not 1100.
    size->sizes[DISKLIB_SIZE_UNIQUE] = std::min(size->sizes[DISKLIB_SIZE_UNIQUE] + nativeDelta,
                                                size->sizes[DISKLIB_SIZE_ALLOCATED]);
    return DISKLIB_SUCCESS;
}

// On success the caller owns the result and frees it with DiskLinkFreeSpaceUsedInfo. On failure
// everything gathered so far is freed here and *result isn't set.
DiskLibError DiskLinkGetSpaceUsedInfo(DiskLink* link, DiskLinkSpaceUsed** result) {
    auto* used = new DiskLinkSpaceUsed();
    used->nodes = static_cast<DynArray*>(UtilSafeCalloc0(1, sizeof(DynArray)));
    DynArray_Init(used->nodes, 0, sizeof(DiskLibSpaceUsedNode));
    const DiskLibCreateType createType = link->descriptor->createType;
    const DiskLibError error = ForEachExtent(link, "get extent space used", [&](Extent* extent) {
        ExtentSpaceUsed one = {};
        const DiskLibError useError = ExtentGetSpaceUsedInfo(extent, &one);
        if (!DiskLibOk(useError)) {
            return useError;
        }
        // Recorded before the next step can fail, as DiskLinkFreeSpaceUsedInfo frees the file
        // names through this list. An extent of 0 bytes stays in it but adds no node.
        used->extents.push_back(one);
        if (one.bytes == 0) {
            return DISKLIB_SUCCESS;
        }
        if (DiskLib_IsRaw(createType)) {  // the descriptor file of a partitioned device isn't one
            return createType == DISKLIB_CREATE_PARTITIONED_DEVICE && File_IsFile(one.fileName)
                       ? DISKLIB_SUCCESS
                       : DiskLibAddToSpaceUsedNodeArray(one.fileName, one.bytes, used->nodes);
        }
        // Other disks are accounted by file system rather than by file name; files without an ID
        // share the name "remote".
        const Owned<char> id(File_GetUniqueFileSystemID(one.fileName));
        return DiskLibAddToSpaceUsedNodeArray(id != nullptr ? id.get() : "remote", one.bytes,
                                              used->nodes);
    });
    if (!DiskLibOk(error)) {
        DiskLinkFreeSpaceUsedInfo(used);
        return error;
    }
    *result = used;
    return DISKLIB_SUCCESS;
}

void DiskLinkFreeSpaceUsedInfo(DiskLinkSpaceUsed* used) {
    if (used == nullptr) {
        return;
    }
    for (const ExtentSpaceUsed& extent : used->extents) {
        free(extent.fileName);
    }
    DiskLib_FreeSpaceUsedNodeArray(used->nodes);
    delete used;
}

// Pairs the extents of both links by position. Neither link may be opened without I/O, and the
// destination has to be writable.
DiskLibError DiskLinkCloneFileCopy(DiskLink* source, DiskLink* destination, uint8_t option,
                                   uint32_t optionWord, void* argument1, void* argument2) {
    if (((source->openFlags | destination->openFlags) & OPEN_NOIO) != 0) {
        LINK_LOG(logError, "Link is not opened for I/O.");
        return DISKLIB_NOIO;
    }
    if ((destination->openFlags & OPEN_RDONLY) != 0) {
        LINK_LOG(logError, "Destination link is opened read-only.");
        return DISKLIB_RDONLY;
    }
    Extent* target = destination->extents;
    return ForEachExtent(source, "clone extent by file copy", [&](Extent* extent) {
        // Source extents beyond the destination's last one are passed over as successes.
        if (target == nullptr) {
            return DISKLIB_SUCCESS;
        }
        Extent* current = target;
        target = target->next;
        // The function is optional in an interface; the first extent without it ends the walk,
        // with the earlier ones already cloned.
        const auto clone = extent->interface->CloneFileCopy;
        return clone != nullptr
                   ? clone(extent, current, 1, option, optionWord, argument1, argument2)
                   : DISKLIB_UNSUPPORTEDFEATURE;
    });
}

// The first extent answers for the link, so there has to be one. The same holds for the block
// sizes and the conversion below.
DiskLibError DiskLinkGetUnmapInfo(DiskLink* link, DiskLibUnmapInfo* info) {
    return ExtentGetUnmapInfo(link->extents, info);
}

DiskLibError DiskLinkGetBlockSizes(DiskLink* link, uint32_t sizes[3]) {
    const auto get = link->extents->interface->GetBlockSizes;
    if (get == nullptr) {
        LINK_LOG(logInfo, "Getting block sizes not supported.");
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    return get(link->extents, sizes);
}

// Extents whose interface has no SetCallback are skipped silently.
void DiskLinkSetCallback(DiskLink* link, uint32_t kind, void* callback) {
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        if (extent->interface->SetCallback != nullptr) {
            extent->interface->SetCallback(extent, kind, callback);
        }
    }
}

DiskLibError DiskLinkConvertAllocationType(DiskLink* link, DiskLibAllocateType type,
                                           DiskLibProgressFunc progress, void* progressData) {
    const auto convert = link->extents->interface->ConvertAllocationType;
    if (convert == nullptr) {
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    // The record spans the capacity of the whole link and is deleted on return, so the conversion
    // must not keep it.
    const std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(link->capacity, progress, progressData));
    return convert(link->extents, type, record.get());
}
