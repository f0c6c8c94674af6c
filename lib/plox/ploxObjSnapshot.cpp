// Snapshots of virtual volumes.
//
// The array first prepares a snapshot, which is a volume of its own, and then takes it in an
// instant. The volume that goes on being written may move to another namespace meanwhile; the
// snapshot stays where the volume was, and takes over its descriptor.
#include <cerrno>

#include "io/file.h"
#include "object/objLibInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"
#include "system/utilPath.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;

uint32_t TimeoutFor(uint32_t priority) {
    constexpr uint32_t timeouts[] = {5000, 30000, 15000};
    if (priority < std::size(timeouts)) {
        return timeouts[priority];
    }
    Log("OBJLIB-PLOXOBJ : %s: Unknown snapshot priority level (%d), defaulting to %dms\n",
        "PloxObjSnapshot", priority, 30000);
    return 30000;
}

// What preparing a snapshot needs until it ends.
struct Preparation {
    PloxLibTaskParams task;
    PloxObjId source;
    ObjSnapshotParams* params;
};

ObjLibError TakePrepared(Preparation* preparation, const Owned<char>& newId,
                         const OwnedPloxInfo& parent, const PloxSpaceStatsInfo* stats) {
    const PloxObjId& source = preparation->source;
    ObjSnapshotParams* params = preparation->params;
    const PloxLibError result = preparation->task.result;
    if (result != PLOXLIB_SUCCESS || newId == nullptr) {
        Log("OBJLIB-PLOXOBJ : %s: Could not snapshot the object '%s'.\n",
            "PloxObjPrepareSnapshotCB", source.v());
        return PloxLibToObjLibError(result == PLOXLIB_SUCCESS ? PLOXLIB_BAD_RESPONSE : result);
    }
    const PloxObjId snapshot = {source.container, newId.get()};
    OwnedDDB metadata(PloxLib_ExtractPloxInfoMetadata(parent.get()));
    if ((params->flags & OBJ_SNAPSHOT_DISCARD) != 0) {
        PloxLib_DeletePlox(snapshot.c(), snapshot.v(), false);
    } else {
        PloxObjPrepareSnapAddItem(params->destination, params->flags, source, snapshot,
                                  metadata.get());
    }
    params->objectID = PloxObjBuildURI(snapshot);
    if (stats != nullptr) {
        params->logicalSize = static_cast<uint64_t>(stats->logicalMB) * mebibyte;
        params->allocatedSize = PloxObjAllocatedMB(*stats) * mebibyte;
    }
    params->metadata = metadata.release();
    return OBJLIB_SUCCESS;
}

void PloxObjPrepareSnapshotCB(PloxLibTaskParams* task) {
    const std::unique_ptr<Preparation> preparation(static_cast<Preparation*>(task->completionData));
    const Owned<char> newId(task->newId);
    const OwnedPloxInfo parent(task->parentInfo);
    const std::unique_ptr<PloxSpaceStatsInfo, PloxRecordDeleter<PloxLib_FreePloxSpaceStatsInfo>>
        stats(task->parentStats);
    ObjSnapshotParams* params = preparation->params;
    params->result = TakePrepared(preparation.get(), newId, parent, stats.get());
    if (params->completion != nullptr) {
        params->completion(params);
    }
}

// The second step.
class Taking {
public:
    Taking(PloxObj* object, ObjSnapshotParams* params, ObjExtParams* ext)
        : mObject(object),
          mSource(object->id),
          mParams(params),
          mExt(ext),
          mHome(PloxObjParam(ext->keys, PLOXOBJ_DESCRIPTOR_PATH)),
          mTarget(params->namespacePath == nullptr ? mHome : params->namespacePath) {}

    ObjLibError Run() {
        const uint32_t timeoutMs = TimeoutFor(mParams->priority);
        ObjLibError error = PloxObjParseURI(mParams->objectID, &mSnapshot);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Could not parse the object uri '%s'.\n", caller,
                mParams->objectID);
            return error;
        }
        if (!IsUnreferenced() && mHome.empty()) {
            Log("OBJLIB-PLOXOBJ : %s: No desc path found for '%s' %s.\n", caller, mSource.v(),
                mSource.c());
            return OBJLIB_INVALID;
        }
        OwnedDDB metadata;
        error =
            PloxObjSnapshotGetKVPairs(mExt, mParams->flags, mSource, mParams->metadata, &metadata);
        if (PloxObjFailed(error)) {
            Log_Level(logError,
                      "OBJLIB-PLOXOBJ :%s: Unable to populate KV-Pairs for snapshot '%s' \n",
                      caller, mSnapshot.v());
            return error;
        }
        if ((mParams->flags & OBJ_SNAPSHOT_REMOVE_LOCK) != 0) {
            RemoveLock();
        }
        error = MoveSource();
        if (!PloxObjFailed(error)) {
            error = Take(metadata.get(), timeoutMs);
        }
        if (PloxObjFailed(error)) {
            RollBack();
        }
        return error;
    }

private:
    static constexpr const char* caller = "PloxObjSnapshot";

    bool IsUnreferenced() const {
        return (mParams->flags & OBJ_SNAPSHOT_UNREFERENCED) != 0;
    }
    std::string LockIn(const std::string& nameSpace, const PloxObjId& id) const {
        return PloxObjLockPath(nameSpace.c_str(), id.volume);
    }

    void RemoveLock() {
        if (FileIO_IsValid(&mObject->lock)) {
            FileIO_Close(&mObject->lock);
        }
        File_UnlinkIfExists(LockIn(mTarget, mSource).c_str());
    }

    // Gives the volume that goes on its new descriptor and its new namespace.
    ObjLibError MoveSource() {
        const std::string descriptor = PloxObjParam(mExt->keys, PLOXOBJ_DESCRIPTOR);
        if (!descriptor.empty()) {
            const OwnedDDB update(DDBCreate());
            DDBSet(update.get(), PLOX_KV_KEY_DESCRIPTOR, "%s", descriptor.c_str());
            mIsChanged = true;
            const ObjLibError error = PloxObjSetMetadata(mSource, TargetOrNull(), update.get());
            if (PloxObjFailed(error)) {
                Warning(
                    "OBJLIB-PLOXOBJ : %s: Could not update metadata for native parent plox '%s': "
                    "%s\n",
                    caller, mSource.v(), ObjLib_Err2String(error));
                return error;
            }
        }
        return IsUnreferenced() || File_IsSameFile(mHome.c_str(), mTarget.c_str())
                   ? OBJLIB_SUCCESS
                   : PloxObjUpdateNamespace();
    }

    const char* TargetOrNull() const {
        return mTarget.empty() ? nullptr : mTarget.c_str();
    }

    ObjLibError PloxObjUpdateNamespace() {
        const Owned<char> canonical(Util_GetCanonicalPath(mTarget.c_str()));
        if (canonical == nullptr) {
            PLOXOBJ_LOG("Failed get canonical path for '%s'\n", mTarget.c_str());
            return OBJLIB_INVALID;
        }
        mIsMoved = true;
        const PloxLibError forgotten = PloxObjForgetMetadata(mSource.volume, mHome.c_str());
        if (forgotten != PLOXLIB_SUCCESS) {
            PLOXOBJ_LOG("Failed to invalidate metadata cache in namespace '%s' for Plox '%s': %s\n",
                        mHome.c_str(), mSource.v(), PloxLib_Err2String(forgotten));
            return PloxLibToObjLibError(forgotten);
        }
        const OwnedDDB update(DDBCreate());
        DDBSet(update.get(), PLOX_KV_KEY_NAMESPACE, "%s", canonical.get());
        const ObjLibError error = PloxObjSetMetadata(mSource, mTarget.c_str(), update.get());
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Failed to update namespace for plox '%s' from '%s' to '%s' : %s\n",
                        mSource.v(), mHome.c_str(), mTarget.c_str(), ObjLib_Err2String(error));
        }
        return error;
    }

    ObjLibError Take(const DDB* metadata, uint32_t timeoutMs) {
        if (!PloxObjCheckIfSnapped(mExt, mSnapshot)) {
            const PloxLibError error = PloxLib_SnapshotPlox(mSnapshot.c(), mSnapshot.v(),
                                                            mExt->policy, metadata, timeoutMs);
            if (error != PLOXLIB_SUCCESS) {
                Log("OBJLIB-PLOXOBJ : %s: Could not snapshot the object '%s'.\n", caller,
                    mSource.v());
                return PloxLibToObjLibError(error);
            }
        }
        const ObjLibError error = IsUnreferenced() ? CreateMissingLock() : MoveLocks();
        if (PloxObjFailed(error)) {
            const PloxLibError deleted = PloxLib_DeletePlox(mSnapshot.c(), mSnapshot.v(), false);
            if (deleted != PLOXLIB_SUCCESS) {
                Log("OBJLIB-PLOXOBJ : %s: Unable to cleanup snapshot on error:%s\n", caller,
                    PloxLib_Err2String(deleted));
            }
        }
        return error;
    }

    ObjLibError CreateMissingLock() {
        if ((mParams->flags & OBJ_SNAPSHOT_CREATE_LOCK) == 0 || mTarget.empty() ||
            File_Exists(LockIn(mTarget, mSource).c_str())) {
            return OBJLIB_SUCCESS;
        }
        const ObjLibError error = PloxObjBECreateLockFile(mSource.volume, mTarget.c_str());
        mParams->lockFileCreated = !PloxObjFailed(error);
        return error;
    }

    // The snapshot gets a lock file where the volume was, and the volume takes its own along.
    ObjLibError MoveLocks() {
        const std::string from = LockIn(mHome, mSource);
        const std::string to = LockIn(mTarget, mSource);
        uint32_t version = 0;
        uint32_t targetVersion = 0;
        if (PloxObjFailed(PloxObjGetObjTypeVersion(from.c_str(), &version)) ||
            PloxObjFailed(PloxObjGetObjTypeVersion(to.c_str(), &targetVersion))) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to get plox object namespace version. \n", caller);
            return OBJLIB_INVALID;
        }
        if (version != targetVersion) {
            Log("OBJLIB-PLOXOBJ : %s: Failing snapshot, source & destination namespace version "
                "mismatch. srcPath: %s, srcObjTypeVersion: %d, destPath: %s, destObjTypeVersion: "
                "%d",
                caller, from.c_str(), version, to.c_str(), targetVersion);
            return OBJLIB_INVALID;
        }
        const ObjLibError error = PloxObjBECreateLockFile(mSnapshot.volume, mHome.c_str());
        if (PloxObjFailed(error) || !mIsMoved) {
            return error;
        }
        if (File_Rename(from.c_str(), to.c_str()) != 0) {
            Log("OBJLIB-PLOXOBJ : %s: Fail to swizzle the lock file for ploxID %s from source %s "
                "to destination %s\n",
                caller, mSource.v(), from.c_str(), to.c_str());
            File_UnlinkIfExists(LockIn(mHome, mSnapshot).c_str());
            return OBJLIB_INVALID;
        }
        if (mObject->lockPath == from) {
            mObject->lockPath = to;
            mObject->nameSpace = mTarget;
        }
        return OBJLIB_SUCCESS;
    }

    void RollBack() {
        if (!mIsChanged && !mIsMoved) {
            return;
        }
        const OwnedDDB update(DDBCreate());
        const std::string descriptor = PloxObjParam(mExt->keys, PLOXOBJ_PARENT_DESCRIPTOR);
        if (descriptor.empty()) {
            Warning(
                "OBJLIB-PLOXOBJ : %s: Could not acquire old parent descriptor from snapParams\n",
                caller);
        } else if (mIsChanged) {
            DDBSet(update.get(), PLOX_KV_KEY_DESCRIPTOR, "%s", descriptor.c_str());
        }
        if (mIsMoved) {
            PloxObjForgetMetadata(mSource.volume, mTarget.c_str());
            const Owned<char> canonical(Util_GetCanonicalPath(mHome.c_str()));
            DDBSet(update.get(), PLOX_KV_KEY_NAMESPACE, "%s",
                   canonical == nullptr ? mHome.c_str() : canonical.get());
        }
        if (update->count == 0) {
            return;
        }
        const ObjLibError error =
            PloxObjSetMetadata(mSource, mHome.empty() ? nullptr : mHome.c_str(), update.get());
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Could not update metadata for native parent Plox '%s': %s\n",
                caller, mSource.v(), ObjLib_Err2String(error));
        }
    }

    PloxObj* mObject;
    const PloxObjId mSource;
    ObjSnapshotParams* mParams;
    ObjExtParams* mExt;
    const std::string mHome;    // where the snapshot is going to be; "" when nobody names it
    const std::string mTarget;  // where the volume goes on
    PloxObjId mSnapshot;
    bool mIsChanged = false;
    bool mIsMoved = false;
};

}  // namespace

ObjLibError PloxObjSnapshotGetKVPairs(const ObjExtParams* ext, uint32_t flags,
                                      const PloxObjId& source, const DDB* prepared,
                                      OwnedDDB* result) {
    OwnedDDB metadata(prepared == nullptr ? DDBCreate() : PloxLibMetaCache_DuplicatedDDB(prepared));
    DDB* set = metadata.get();
    const DDB* keys = ext->keys;
    PloxObjMergeVmIds(keys, nullptr, set);
    PloxObjDescribe(keys, set);
    PloxObjCopySectorSizes(keys, set, "NULL");
    PloxObjCopyKey(keys, PloxObjExtParamKeyName(PLOXOBJ_FRIENDLY_NAME), set, PLOX_KV_KEY_NAME,
                   "kelp-snap");
    PloxObjCopyKey(keys, PloxObjExtParamKeyName(PLOXOBJ_NAMESPACE), set, PLOX_KV_KEY_NAMESPACE,
                   nullptr);
    PloxObjCopyKey(keys, PloxObjExtParamKeyName(PLOXOBJ_PARENT_DESCRIPTOR), set,
                   PLOX_KV_KEY_DESCRIPTOR, nullptr);
    DDBSet(set, PLOX_KV_KEY_ACCLOC_TYPE, "%u", ext->allocType);
    DDBSet(set, PLOX_KV_KEY_PARENT, "%s", source.v());
    DDBSet(set, PLOX_KV_KEY_PARENT_CONTAINER, "%s", source.c());
    if ((flags & OBJ_SNAPSHOT_UNREFERENCED) != 0) {
        DDBSet(set, PLOX_KV_KEY_UNREFED_OBJ, "%s", "1");
    }
    const ObjLibError error = PloxObjClassToPloxKVMetadata(ext->objClass, set);
    if (PloxObjFailed(error)) {
        Log_Level(logError, "OBJLIB-PLOXOBJ :%s: Unable to set Plox type for snapshot '%s'\n",
                  __func__, source.v());
        return error;
    }
    *result = std::move(metadata);
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjPrepareSnapshot(ObjLibObject* prepared, ObjSnapshotParams* params,
                                   ObjExtParams* ext) {
    const PloxObjId id = PloxObjOf(prepared)->id;
    auto* preparation =
        new Preparation{.task = PloxObjTask(&params->progress), .source = id, .params = params};
    PloxLibTaskParams& task = preparation->task;
    task.maxPollMs = 1000;
    task.completionData = preparation;
    const bool hasCompletion = params->completion != nullptr;
    if (hasCompletion) {
        task.completion = PloxObjPrepareSnapshotCB;
    }
    const PloxLibError answer = PloxLib_PrepareToSnapshotPlox(
        id.c(), id.v(), ext->policy, &task, (params->flags & OBJ_SNAPSHOT_WRITABLE) != 0);
    if (answer == PLOXLIB_TASK) {
        return OBJLIB_PENDING;
    }
    task.result = answer;
    PloxObjPrepareSnapshotCB(&task);
    return hasCompletion ? static_cast<ObjLibError>(OBJLIB_PENDING) : params->result;
}

ObjLibError PloxObjSnapshot(ObjLibObject* object, ObjSnapshotParams* params, ObjExtParams* ext) {
    return Taking(PloxObjOf(object), params, ext).Run();
}

// --- Lists

ObjLibError PloxObjGetSnapshotList(const char* uri, void** result) {
    PloxObjId id;
    const ObjLibError parsed = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(parsed)) {
        PLOXOBJ_LOG("Failed to get unique ID for '%s': %s (%lu).\n", uri, ObjLib_Err2String(parsed),
                    parsed);
        return parsed;
    }
    PloxQueryResult* found = nullptr;
    const PloxLibError error = PloxLib_QueryReferencePloxInfo(id.c(), id.v(), false, &found);
    const std::unique_ptr<PloxQueryResult, PloxRecordDeleter<PloxLib_FreeQueryResult>> volumes(
        found);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to get referenced Ploxs for '%s', %s\n", uri,
                    PloxLib_Err2String(error));
        return PloxLibToObjLibError(error);
    }
    const uint32_t count = found == nullptr ? 0 : static_cast<uint32_t>(found->count);
    auto* list = static_cast<ObjLibSnapshotList*>(UtilSafeCalloc0(
        1, sizeof(ObjLibSnapshotList) + count * sizeof(ObjLibSnapshotList::entries[0])));
    list->type = OBJ_TYPE_PLOX;
    list->count = count;
    for (uint32_t i = 0; i < count; i++) {
        const PloxInfo& info = *found->infos[i];
        auto& entry = list->entries[i];
        entry.objectID = PloxObjBuildURI({id.container, info.uuid == nullptr ? "" : info.uuid});
        const ObjClass objClass = PloxObjKVTypeToObjClass(info.metadata);
        if (objClass == OBJ_CLASS_INVALID) {
            PLOXOBJ_LOG("Could not get class for object '%s'\n", entry.objectID);
        }
        const std::string nameSpace = PloxObjGet(info.metadata, PLOX_KV_KEY_NAMESPACE);
        ObjLibError made = ObjLib_CreateExtParams(nameSpace.empty() ? nullptr : nameSpace.c_str(),
                                                  OBJ_TYPE_PLOX, objClass, OBJ_ALLOC_ZEROED_THICK,
                                                  info.profile, nullptr, &entry.params);
        if (!PloxObjFailed(made) && info.metadata != nullptr) {
            made = PloxObjGetExtParamsInt(entry.objectID, nullptr, info.metadata, entry.params);
        }
        if (PloxObjFailed(made)) {
            PLOXOBJ_LOG("Could not create ExtParams for object '%s': %s (%lu)\n", entry.objectID,
                        ObjLib_Err2String(made), made);
            ObjLib_FreeExtParams(&entry.params);
        }
    }
    *result = list;
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjFreeSnapshotList(void** freed, uint64_t) {
    auto* list = static_cast<ObjLibSnapshotList*>(*freed);
    for (uint32_t i = 0; i < list->count; i++) {
        free(list->entries[i].objectID);
        ObjLib_FreeExtParams(&list->entries[i].params);
    }
    free(list);
    *freed = nullptr;
    return OBJLIB_SUCCESS;
}
