// Copies and snapshots that the storage makes of a whole object, without the library moving data.
#include <algorithm>
#include <cstdlib>
#include <memory>

#include "base/ddb.h"
#include "base/util.h"
#include "disk/diskLib.h"
#include "extent/garnInt.h"

namespace {

// Bits of the callers' flags...
constexpr uint32_t dryRun = 0x4;
constexpr uint32_t writable = 0x10;
constexpr uint32_t linkedClone = 0x20;
constexpr uint32_t roaming = 0x800;
constexpr uint32_t ofSnapshot = 0x10000;

// ...and of the back ends' that have no other use.
constexpr uint32_t objectSwapped = 0x20;
constexpr uint32_t objectOfSnapshot = 0x80;

// How long the disk may stand still.
enum Urgency : uint32_t { URGENT = 0, LEISURELY = 1, ROAMING = 2 };

DiskLibError CopyParams(const ObjExtParams* source, OwnedObjExtParams* copy) {
    ObjExtParams* made = nullptr;
    const DiskLibError error = DiskLib_CopyObjExtParams(source, &made);
    copy->reset(made);
    return error;
}

// Objects of one kind can't become those of another.
bool IsSameType(const GarnExtent* extent, const DiskLibExtentCreateParam* param) {
    return extent->objParams != nullptr && param->objParams != nullptr &&
           extent->objParams->objType == param->objParams->objType;
}

DiskLibError Refuse(const char* reason) {
    GARN_LOG("%s", reason);
    return DISKLIB_INVAL;
}

void TakeName(DiskLibExtentCreateParam* param, char** objectID) {
    free(param->backingName);
    param->backingName = *objectID;
    *objectID = nullptr;
}

// A request to the back end with all that it refers to.
struct Snapshot : ObjSnapshotParams {
    Snapshot(const DiskLibExtentCreateParam* param, DiskLibProgressRecord* record)
        : ObjSnapshotParams(), reports(record) {
        progress = reports.block;
        namespacePath = param->basePath;
        parentPath = param->snapshot.descriptorPath;
    }
    ~Snapshot() {
        free(objectID);
        if (metadata != nullptr) {
            DDBDestroy(metadata);
        }
    }

    DiskLibError SetDestination(const GarnExtent* source, const DiskLibExtentCreateParam* param) {
        const DiskLibError error = CopyParams(param->objParams, &copy);
        if (DiskLibOk(error)) {
            copy->allocType = source->objParams->allocType;
            destination = copy.get();
        }
        return error;
    }

    GarnProgress reports;
    OwnedObjExtParams copy;
};

// The first step of a snapshot.
struct Preparation : Snapshot {
    using Snapshot::Snapshot;

    DiskLibError End(ObjLibError error) {
        if (error != OBJLIB_SUCCESS) {
            GARN_LOG("Failed to prepare snapshot object %s %lu.", ObjLib_Err2String(error), error);
            return DiskLib_MakeErrorFromObj(error);
        }
        GARN_LOG("Successful prepare snapshot %s.", objectID);
        TakeName(param, &objectID);
        return DISKLIB_SUCCESS;
    }

    DiskLibExtentCreateParam* param;
    DiskLibCompletionCB done;
    void* doneData;
};

void PrepareSnapDone(ObjSnapshotParams* params) {
    const std::unique_ptr<Preparation> request(static_cast<Preparation*>(params));
    request->done(request->doneData, request->End(request->result));
}

}  // namespace

GarnProgress::GarnProgress(DiskLibProgressRecord* record) : block(), mRecord(record) {
    if (record != nullptr) {
        block = {.clientData = this,
                 .isUsed = std::max<uint64_t>(record->step, 1) * DISKLIB_SECTOR_SIZE,
                 .total = record->max * DISKLIB_SECTOR_SIZE,
                 .function = Report};
    }
}

bool GarnProgress::Report(ObjProgress* progress) {
    auto* self = static_cast<GarnProgress*>(progress->clientData);
    const uint64_t sectors = progress->done / DISKLIB_SECTOR_SIZE;
    if (sectors > self->mReported) {
        DiskLibProgressRecordUpdate(self->mRecord,
                                    (sectors - self->mReported) * DISKLIB_SECTOR_SIZE);
        self->mReported = sectors;
    }
    return !self->mRecord->cancel;
}

DiskLibError GarnExtentCommonCloneObject(Extent* source, DiskLibExtentCreateParam* destination,
                                         uint32_t flags, DiskLibProgressRecord* progress) {
    const GarnExtent* extent = GarnOf(source);
    if (!IsSameType(extent, destination)) {
        return Refuse("Native cloning not allowed on different types");
    }
    OwnedObjExtParams copy;
    const DiskLibError copied = CopyParams(destination->objParams, &copy);
    if (!DiskLibOk(copied)) {
        return copied;
    }
    const bool linked = (flags & linkedClone) != 0;
    GarnProgress reports(progress);
    ObjCloneParams clone = {
        .objectID = destination->backingFile != nullptr ? UtilSafeStrdup0(destination->backingFile)
                                                        : nullptr,
        .allocType = linked ? extent->objParams->allocType
                            : DiskLib_DiskToObjAllocType(destination->flat.allocateType),
        .flags = linked ? OBJ_CLONE_FAST : 0,
        .destination = copy.get(),
        .progress = reports.block};
    const ObjLibError error = ObjLib_Clone(extent->objHandle, &clone);
    const Owned<char> objectID(clone.objectID);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to clone object %s %lu objType=%u.", ObjLib_Err2String(error), error,
                 copy->objType);
        return DiskLib_MakeErrorFromObj(error);
    }
    free(destination->backingName);
    destination->backingName = UtilSafeStrdup0(objectID.get());
    return DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCommonSnapObject(Extent* source, DiskLibExtentCreateParam* param,
                                        uint32_t flags, DiskLibProgressRecord* progress,
                                        bool fresh) {
    const GarnExtent* extent = GarnOf(source);
    if (!IsSameType(extent, param)) {
        return Refuse("Native snap not allowed on different types");
    }
    if (param->backingFile != nullptr) {
        return Refuse("Backing file already specified");
    }
    Snapshot request(param, progress);
    const DiskLibError copied = request.SetDestination(extent, param);
    if (!DiskLibOk(copied)) {
        return copied;
    }
    request.priority = !fresh ? URGENT : (flags & roaming) != 0 ? ROAMING : LEISURELY;
    request.flags = ((flags & writable) != 0 ? OBJ_SNAPSHOT_WRITABLE : 0) |
                    ((flags & dryRun) != 0 ? OBJ_SNAPSHOT_DISCARD : 0) |
                    ((flags & ofSnapshot) != 0 ? objectOfSnapshot : 0) |
                    (param->snapshot.swapped ? objectSwapped : 0);
    const char* prepared = param->backingName;
    request.objectID = prepared != nullptr ? UtilSafeStrdup0(prepared) : nullptr;
    GARN_LOG("Attempting snapshot object %s.",
             prepared != nullptr ? prepared : "without prepare phase");
    const ObjLibError error = ObjLib_Snapshot(extent->objHandle, &request);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to snapshot object %s %lu.", ObjLib_Err2String(error), error);
        return DiskLib_MakeErrorFromObj(error);
    }
    if (prepared == nullptr) {
        TakeName(param, &request.objectID);
    }
    GARN_LOG("Successful snapshot object %s.", param->backingName);
    return DISKLIB_SUCCESS;
}

DiskLibError GarnExtentCommonPrepareSnap(Extent* source, DiskLibExtentCreateParam* param,
                                         uint32_t flags, DiskLibProgressRecord* progress,
                                         DiskLibCompletionCB completion, void* clientData) {
    const GarnExtent* extent = GarnOf(source);
    if (!IsSameType(extent, param)) {
        return Refuse("Native snap not allowed on different types");
    }
    if (param->backingFile != nullptr) {
        return Refuse("Backing file already specified for prepare phase");
    }
    auto request = std::make_unique<Preparation>(param, progress);
    const DiskLibError copied = request->SetDestination(extent, param);
    if (!DiskLibOk(copied)) {
        return copied;
    }
    request->flags = ((flags & writable) != 0 ? OBJ_SNAPSHOT_WRITABLE : 0) |
                     ((flags & dryRun) != 0 ? OBJ_SNAPSHOT_DISCARD : 0);
    request->param = param;
    request->done = completion;
    request->doneData = clientData;
    request->completion = completion != nullptr ? PrepareSnapDone : nullptr;
    Preparation* queued = request.release();  // the completion may free it at once
    const ObjLibError error = ObjLib_PrepareSnapshot(extent->objHandle, queued);
    if (completion != nullptr && (error == OBJLIB_PENDING || error == OBJLIB_QUEUED)) {
        GARN_LOG("Successfully queued prepare phase.");
        return DISKLIB_ASYNC;
    }
    request.reset(queued);
    return request->End(error);
}

bool GarnExtentCommonIsPrepareSupported(Extent* extent) {
    const char* name = GarnOf(extent)->fileName.c_str();
    bool capable = false;
    const ObjLibError error =
        ObjLib_IsCapabilitySupportedByObjID(name, nullptr, "snapshotPrepare", &capable);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to obtain snapshot prepare capability for '%s': %s", name,
                 ObjLib_Err2String(error));
    }
    return error == OBJLIB_SUCCESS && capable;
}

DiskLibError GarnExtentCommonRevert(Extent* extent, Extent* target,
                                    DiskLibProgressRecord* progress) {
    GarnProgress reports(progress);
    const ObjLibError error = ObjLib_RevertSnapshot(
        GarnOf(extent)->objHandle, GarnOf(target)->objHandle, reports.BlockAsArgument());
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to revert snapshot object: %s (%lu).", ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError GarnExtentCommonCopyDiffs(Extent* source, Extent* parent, Extent* destination,
                                       DiskLibProgressRecord* progress) {
    GarnProgress reports(progress);
    const ObjLibError error =
        ObjLib_CopyDiffs(GarnOf(destination)->objHandle, GarnOf(source)->objHandle,
                         GarnOf(parent)->objHandle, reports.BlockAsArgument());
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("Failed to copy diffs: %s (%lu).", ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError GarnExtentCommonGetBlockSizes(Extent* extent, uint32_t sizes[3]) {
    const ObjHandle handle = GarnOf(extent)->objHandle;
    const ObjLibError error = ObjLib_GetBlockSizes(handle, sizes);
    if (error != OBJLIB_SUCCESS) {
        GARN_LOG("ObjLib_GetBlockSizes failed: objHandle %d: %s (%lx)", handle,
                 ObjLib_Err2String(error), error);
    }
    return DiskLib_MakeErrorFromObj(error);
}
