// The hypervisor's data mover: it copies and zeroes ranges of files inside the storage.
#include <algorithm>
#include <vector>

#include "disk/changeTrackingInt.h"
#include "disk/descriptorInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "extent/garnInt.h"
#include "object/moveDataInt.h"

namespace {

// Reports sectors. Within a larger operation, whose record tells how far that is, the move goes on
// from the same percentage.
struct MoveProgress : ObjMoveProgress {
    DiskLibProgressFunc report;
    void* reportData;
    DiskLibProgressRecord* record;
    uint64_t base;
    uint64_t total;
    uint64_t counted;  // in the record, in sectors

    MoveProgress(uint64_t sectors, DiskLibProgressFunc reportFunction, void* data,
                 DiskLibProgressRecord* progress)
        : ObjMoveProgress(),
          report(reportFunction),
          reportData(data),
          record(progress),
          base(0),
          total(sectors),
          counted(0) {
        function = [](ObjMoveProgress* self) { return static_cast<MoveProgress*>(self)->Moved(); };
        if (record != nullptr && record->max != 0) {
            const uint64_t percent = record->cur * 100 / record->max;
            total = ((100 + percent) * sectors + 99) / 100;
            base = percent * total / 100;
        }
    }

    bool Moved() {
        const uint64_t sectors = bytesMoved / DISKLIB_SECTOR_SIZE;
        if (record != nullptr) {
            const std::lock_guard guard(record->lock);
            record->cur = std::min(record->cur + sectors - counted, record->max);
            counted = sectors;
        }
        const bool goesOn =
            report == nullptr || report(reportData, std::min(base + sectors, total), total);
        if (!goesOn && record != nullptr) {
            record->cancel = true;
        }
        return goesOn;
    }
};

DiskLibError MoveData(ObjHandle source, ObjHandle destination, const DiskLibCopyRange* ranges,
                      uint32_t count, uint32_t mode, DiskLibProgressFunc report, void* reportData,
                      DiskLibProgressRecord* record, uint32_t flags) {
    std::vector<ObjMoveDataExtent> extents;
    uint64_t sectors = 0;
    for (const DiskLibCopyRange* range = ranges; range != ranges + count; range++) {
        extents.push_back({.sourceOffset = range->sourceStart * DISKLIB_SECTOR_SIZE,
                           .length = range->numSectors * DISKLIB_SECTOR_SIZE,
                           .destinationOffset = range->destinationStart * DISKLIB_SECTOR_SIZE});
        sectors += range->numSectors;
    }
    MoveProgress progress(sectors, report, reportData, record);
    const ObjLibError error =
        ObjLibMoveData(source, destination, extents.data(), count, mode, &progress, flags,
                       diskLibMiscOptions.moveDataChunk * DISKLIB_SECTOR_SIZE);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("failed to move data (%s:0x%lx).", ObjLib_Err2String(error), error);
    }
    return error == OBJLIB_CANCELLED ? DISKLIB_CANCELLED : DiskLib_MakeErrorFromObj(error);
}

uint32_t FlagOfAllocation(DiskLibFileAllocationType type) {
    switch (type) {
        case DISKLIB_FILE_ALLOCATION_UNKNOWN:
            return 0;
        case DISKLIB_FILE_ALLOCATION_ZEROED:
            return OBJ_MOVE_TO_EAGER_ZEROED_THICK;
        case DISKLIB_FILE_ALLOCATION_SCRUBBED:
            return OBJ_MOVE_TO_ZEROED_THICK;
        default:
            return OBJ_MOVE_TO_THIN;
    }
}

// What the kernel takes for a disk: one file of its volumes, or its own node for a whole chain.
// NULL: it has neither.
const GarnExtent* MovableExtent(DiskLibHandle handle) {
    const DiskLink* link = handle->chain->links;
    Extent* extent = link->extents;
    switch (link->descriptor->createType) {
        case DISKLIB_CREATE_GARN:
        case DISKLIB_CREATE_GARN_SPARSE:
        case DISKLIB_CREATE_GARN_RDM:
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
        case DISKLIB_CREATE_SE_SPARSE:
            break;
        default:
            return nullptr;
    }
    const bool isGarn = extent->interface->DoRWv == GarnExtentCommonDoRWv;
    return isGarn && extent->next == nullptr &&
                   (GarnOf(extent)->isInNode || !DiskLinkHasParent(link))
               ? GarnOf(extent)
               : nullptr;
}

}  // namespace

DiskLibError Garn_EagerZero(ObjHandle destination, uint64_t length, uint64_t offset,
                            DiskLibProgressRecord* progress) {
    if (length == 0) {
        return DISKLIB_SUCCESS;
    }
    GARN_LOG("src %lu length %lu", offset, length);
    const DiskLibCopyRange range = {0, length / DISKLIB_SECTOR_SIZE, offset / DISKLIB_SECTOR_SIZE};
    return MoveData(0, destination, &range, 1, 0,
                    progress != nullptr ? progress->function : nullptr,
                    progress != nullptr ? progress->clientData : nullptr, progress, 0);
}

// `argument1` is the progress function, `argument2` its data.
DiskLibError GarnExtentCommonCloneFileCopy(Extent* source, Extent* destination, uint32_t mode,
                                           uint8_t option, uint32_t optionWord, void* argument1,
                                           void* argument2) {
    const GarnExtent* from = GarnOf(source);
    const GarnExtent* to = GarnOf(destination);
    if (destination->interface->CloneFileCopy != GarnExtentCommonCloneFileCopy) {
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    const ObjLibError error =
        GarnFlatSetFileLengthArgsWithAllocType(to->handle, mode, from->fileSize);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to set extent file size : %s (0x%lx)", ObjLib_Err2String(error), error);
        return DiskLib_MakeErrorFromObj(error);
    }
    const DiskLibCopyRange whole = {0, from->fileSize / DISKLIB_SECTOR_SIZE, 0};
    return MoveData(from->handle, to->handle, &whole, 1, optionWord,
                    reinterpret_cast<DiskLibProgressFunc>(argument1), argument2, nullptr,
                    option != 0 ? OBJ_MOVE_FLAG : 0);
}

DiskLibError DiskLibOffloadCopy(DiskLibHandle source, DiskLibHandle destination,
                                const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                                uint32_t worldID, DiskLibProgressFunc progress,
                                void* progressData) {
    const GarnExtent* from = MovableExtent(source);
    const GarnExtent* to = MovableExtent(destination);
    if (from == nullptr || to == nullptr) {
        return DISKLIB_NOTSUPPORTED;
    }
    if (!from->HasIO() || !to->HasIO()) {
        GARN_LOG("Virtual disk is not opened for IO");
        return DISKLIB_NOIO;
    }
    if ((destination->openFlags & OPEN_RDONLY) != 0) {
        GARN_LOG("Destination virtual disk is opened in read-only mode");
        return DISKLIB_RDONLY;
    }
    DiskLibForgetChanges(destination);
    DiskLink* link = destination->chain->links;
    DiskLibError error = DiskLinkPrepareWrite(link, (destination->openFlags & OPEN_KEEP_CID) == 0);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLibCreateType type = link->descriptor->createType;
    const bool isRDM =
        type == DISKLIB_CREATE_GARN_RDM || type == DISKLIB_CREATE_GARN_PASSTHROUGH_RDM;
    const uint32_t flag =
        skipZeros && !isRDM && type != DISKLIB_CREATE_SE_SPARSE ? OBJ_MOVE_FLAG : 0;
    error = MoveData(from->handle, to->handle, ranges, count, worldID, progress, progressData,
                     nullptr, flag | FlagOfAllocation(to->allocType));
    for (const DiskLibCopyRange* range = ranges; range != ranges + count; range++) {
        DiskLibMarkChanged(destination, range->destinationStart, range->numSectors);
    }
    return error;
}
