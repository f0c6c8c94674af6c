// Deleting virtual volumes, and moving what a namespace has of one volume to another.
//
// A volume that others were made from stays, marked, until the last of them goes. One that can't be
// deleted now is put on a list of its namespace, and deleted later.
#include <cerrno>

#include "io/file.h"
#include "object/objLibInt.h"
#include "plox/ploxLibAbandoned.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"
#include "system/err.h"

namespace {

// How an object is deleted.
constexpr uint32_t force = 0x1;      // only what the namespace has of it
constexpr uint32_t unmanaged = 0x4;  // it belongs to others, unless they have marked it
constexpr uint32_t abandon = 0x8;    // later, if not now
constexpr uint32_t noQueue = 0x10;   // now or never
constexpr uint32_t asynchronous = 0x400;

bool IsTransient(PloxLibError error) {
    return error == PLOXLIB_SESSION_INVALID || error == PLOXLIB_STORAGE_FAULT ||
           error == PLOXLIB_TRANSPORT || error == PLOXLIB_TIMEOUT;
}

bool IsAbsent(PloxLibError error) {
    return error == PLOXLIB_NOT_FOUND || error == PLOXLIB_INACTIVE_ARRAY;
}

ObjLibError RemoveFromMap(const PloxObjId& id, const char* nameSpace) {
    const std::string owner = PloxObjGetNSObjUriFromPath(nameSpace);
    if (owner.empty()) {
        Log("OBJLIB-PLOXOBJ : %s: Failed to obtain namespace object URI from path '%s'\n",
            "PloxObjRemoveMetadata", nameSpace);
        return OBJLIB_INVALID;
    }
    const Owned<char> uri(PloxObjBuildURI(id));
    const ObjLibError error = PloxObjRemoveObjectFromNPM(owner, uri.get());
    if (!PloxObjFailed(error) || error == ObjLibFromErrno(ENOENT)) {
        return OBJLIB_SUCCESS;
    }
    Log("OBJLIB-PLOXOBJ : %s: Failed to remove object '%s' from NPM for '%s': %s (%lu).\n",
        "PloxObjRemoveMetadata", uri.get(), owner.c_str(), ObjLib_Err2String(error), error);
    return error;
}

// What the namespace has of a volume: its entry in the placement map, its lock file unless the path
// is empty, and the cache. All of it goes as far as possible; the first error is returned.
ObjLibError PloxObjRemoveMetadata(const PloxObjId& id, const char* nameSpace,
                                  const std::string& lockPath) {
    if (nameSpace == nullptr) {
        return OBJLIB_SUCCESS;
    }
    ObjLibError error =
        PloxObjIsPathPloxNamespace(nameSpace) ? RemoveFromMap(id, nameSpace) : OBJLIB_SUCCESS;
    const int failure = lockPath.empty() ? 0 : File_UnlinkIfExists(lockPath.c_str());
    if (failure != 0) {
        PLOXOBJ_LOG("Failed to cleanup lock file '%s': %s\n", lockPath.c_str(),
                    Err_Errno2String(failure));
        error = PloxObjFailed(error) ? error : ObjLibFromErrno(failure);
    }
    const PloxLibError forgotten = PloxObjForgetMetadata(id.volume, nameSpace);
    if (forgotten != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to invalidate metadata cache: %s", PloxLib_Err2String(forgotten));
        error = PloxObjFailed(error) ? error : PloxLibToObjLibError(forgotten);
    }
    return error;
}

ObjLibError PloxObjVerifyUnlinkFlags(uint32_t* flags) {
    if ((*flags & force) == 0) {
        return OBJLIB_SUCCESS;
    }
    if ((*flags & unmanaged) != 0) {
        PLOXOBJ_LOG("Force requested with Unmanaged flag set!\n");
        return OBJLIB_INVALID;
    }
    if ((*flags & (abandon | noQueue)) != 0) {
        PLOXOBJ_LOG("force requested with abandon or noQueue set.\n");
        *flags &= ~(abandon | noQueue);
    }
    return OBJLIB_SUCCESS;
}

// One call of PloxObjUnlink.
class Unlinking {
public:
    Unlinking(const PloxObjId& id, uint32_t flags, const char* nameSpace)
        : mId(id), mFlags(flags), mNameSpace(nameSpace) {
        FileIO_Invalidate(&mLock);
        if (nameSpace != nullptr) {
            mLockPath = PloxObjLockPath(nameSpace, id.volume);
        }
    }
    ~Unlinking() {
        Unlock();
    }
    Unlinking(const Unlinking&) = delete;
    Unlinking& operator=(const Unlinking&) = delete;

    ObjLibError Run() {
        if (mId.isNull()) {
            return CleanUp();
        }
        const ObjLibError found = PloxObjGetMetadata(mId, mNameSpace, &mMetadata);
        if (PloxObjFailed(found)) {
            PLOXOBJ_LOG("Disabling async delete, failed to acquire metadata: %s",
                        ObjLib_Err2String(found));
            mFlags &= ~asynchronous;
        } else if ((mFlags & asynchronous) != 0 && PloxObjHasParent(mMetadata.get())) {
            PLOXOBJ_LOG("Disabling async delete, deleting snap: %s", mId.v());
            mFlags &= ~asynchronous;
        }
        return (mFlags & unmanaged) != 0 ? RunUnmanaged(found) : RunManaged();
    }

private:
    ObjLibError RunUnmanaged(ObjLibError found) {
        if (found == ObjLibFromErrno(ENOENT)) {
            return CleanUp();
        }
        if (PloxObjFailed(found)) {
            PLOXOBJ_LOG(
                "[LEAK ALERT] Could not acquire Plox info for unmanaged unlink request, "
                "skipping...\n");
            return found;
        }
        uint32_t isUnreferenced = 0;
        DDBGetUint32(mMetadata.get(), PLOX_KV_KEY_UNREFED_OBJ, &isUnreferenced);
        if (isUnreferenced == 0) {
            return CleanUp();
        }
        const std::string parent = PloxObjGet(mMetadata.get(), PLOX_KV_KEY_PARENT);
        const std::string container = PloxObjGet(mMetadata.get(), PLOX_KV_KEY_PARENT_CONTAINER);
        if (parent.empty() != container.empty()) {
            PLOXOBJ_LOG(
                "[LEAK ALERT] Invalid parent metadata found for plox '%s' (parentID = %s, "
                "parentContainerID = %s)\n",
                mId.v(), parent.c_str(), container.c_str());
            return OBJLIB_INVALID;
        }
        mParent = {container, parent};
        return DeleteUnlessReferenced();
    }

    ObjLibError RunManaged() {
        if (mNameSpace != nullptr) {
            constexpr uint32_t access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_MANDATORY_LOCK;
            const ObjLibError error =
                PloxObjLock(mLockPath, access, FILEIO_OPEN, 0, &mLock, nullptr);
            if (PloxObjFailed(error) &&
                error != ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_NOT_FOUND)) {
                PLOXOBJ_LOG("Failed to lock %s, lockFile %s (%s)\n", mId.v(), mLockPath.c_str(),
                            ObjLib_Err2String(error));
                if ((mFlags & abandon) == 0 || (mFlags & noQueue) != 0) {
                    return error;
                }
                // Whoever has the lock keeps the file.
                PloxLib_TrackAbandonedObject(mNameSpace, mId.v());
                mLockPath.clear();
                return CleanUp();
            }
        }
        if ((mFlags & force) != 0) {
            return PloxObjRemoveMetadata(mId, mNameSpace, mLockPath);
        }
        return DeleteUnlessReferenced();
    }

    ObjLibError DeleteUnlessReferenced() {
        uint32_t references = 0;
        const PloxLibError error = PloxLib_QueryReferencePlox(mId.c(), mId.v(), false, &references);
        if (error != PLOXLIB_SUCCESS) {
            PLOXOBJ_LOG("Failed to get ref count for %s [%s].\n", mId.v(),
                        PloxLib_Err2String(error));
            return IsAbsent(error) ? CleanUp() : GiveUp(PloxLibToObjLibError(error), error);
        }
        return references != 0 ? Mark() : Delete();
    }

    // The volume stays for those that were made from it.
    ObjLibError Mark() {
        const OwnedDDB update(DDBCreate());
        uint32_t isUnreferenced = 1;
        if (DDBGetUint32(mMetadata.get(), PLOX_KV_KEY_UNREFED_OBJ, &isUnreferenced) &&
            isUnreferenced == 0) {
            DDBSet(update.get(), PLOX_KV_KEY_UNREFED_OBJ, "%s", "");
            return PloxObjSetMetadata(mId, mNameSpace, update.get());
        }
        if ((mFlags & unmanaged) == 0) {
            DDBSet(update.get(), PLOX_KV_KEY_UNREFED_OBJ, "%s", "1");
        }
        const ObjLibError error = PloxObjSetMetadata(mId, nullptr, update.get());
        if (PloxObjFailed(error)) {
            PLOXOBJ_WARN("Could not update metadata for plox '%s': %s\n", mId.v(),
                         ObjLib_Err2String(error));
            return GiveUp(error, PLOXLIB_UNKNOWN);
        }
        return CleanUp();
    }

    ObjLibError Delete() {
        if ((mFlags & asynchronous) != 0 && mNameSpace != nullptr) {
            PLOXOBJ_LOG("Deleting ASYNC : %s", mId.v());
            if (PloxLib_DeletePloxAsync(mNameSpace, mId.v()) == PLOXLIB_SUCCESS) {
                return Deleted();
            }
        }
        const bool isConfig =
            PloxObjGet(mMetadata.get(), PLOX_KV_KEY_TYPE) == PLOX_KV_VALUE_TYPE_META;
        const PloxLibError error = PloxLib_DeletePlox(mId.c(), mId.v(), isConfig);
        if (error == PLOXLIB_SUCCESS || IsAbsent(error)) {
            return Deleted();
        }
        if (IsTransient(error)) {
            PLOXOBJ_WARN("Got timeout deleting Plox %s.\n", mId.v());
        } else {
            PLOXOBJ_WARN("Error deleting plox: %s [%s].\n", mId.v(), PloxLib_Err2String(error));
        }
        return GiveUp(PloxLibToObjLibError(error), error);
    }

    ObjLibError Deleted() {
        if (!mParent.volume.empty()) {
            const Owned<char> uri(PloxObjBuildURI(mParent));
            const ObjLibError error = PloxObjUnlink(uri.get(), unmanaged, mNameSpace);
            if (PloxObjFailed(error)) {
                PLOXOBJ_LOG("Failed to unlink unmanaged parent '%s': %s\n", uri.get(),
                            ObjLib_Err2String(error));
            }
        }
        return CleanUp();
    }

    // Queues the volume when that is allowed. What may go by itself is queued without being told.
    ObjLibError GiveUp(ObjLibError error, PloxLibError reason) {
        const bool mayQueue = mNameSpace != nullptr && (mFlags & noQueue) == 0 &&
                              (IsTransient(reason) || (mFlags & abandon) != 0);
        if (!mayQueue) {
            return error;
        }
        PloxLib_TrackAbandonedObject(mNameSpace, mId.v());
        return CleanUp();
    }

    // The file goes while it is locked: it is still this volume's.
    ObjLibError CleanUp() {
        PloxObjRemoveMetadata(mId, mNameSpace, mLockPath);
        Unlock();
        return OBJLIB_SUCCESS;
    }

    void Unlock() {
        if (FileIO_IsValid(&mLock)) {
            FileIO_Close(&mLock);
        }
    }

    const PloxObjId mId;
    uint32_t mFlags;
    const char* mNameSpace;
    std::string mLockPath;
    FileIODescriptor mLock;
    OwnedDDB mMetadata;
    PloxObjId mParent;  // to be unlinked, too; empty when there is none
};

}  // namespace

ObjLibError PloxObjUnlink(const char* uri, uint32_t flags, const char* nameSpace) {
    ObjLibError error = PloxObjVerifyUnlinkFlags(&flags);
    if (PloxObjFailed(error)) {
        return error;
    }
    PloxObjId id;
    error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_WARN("Failed to parse object uri '%s'.\n", uri);
        return error;
    }
    PLOXOBJ_LOG("Deleting plox: %s, asyncDelete: %d, flags: %u", id.v(),
                (flags & asynchronous) != 0, flags);
    return Unlinking(id, flags, nameSpace).Run();
}

// The lock file moves first: it can be moved back.
ObjLibError PloxObjSetObjectId(ObjSetIdentityParams* params) {
    const char* nameSpace = params->namespacePath;
    PloxObjId current;
    PloxObjId next;
    for (const auto& [uri, id] : {std::pair{params->currentID, &current}, {params->newID, &next}}) {
        const ObjLibError error = uri == nullptr ? OBJLIB_SUCCESS : PloxObjParseURI(uri, id);
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Failed to parse URI for object '%s': %s (%lu).\n", uri,
                        ObjLib_Err2String(error), error);
            return error;
        }
    }
    const std::string lockPath = PloxObjLockPath(nameSpace, current.volume);
    if (params->newID == nullptr) {
        const ObjLibError error = PloxObjIsPathPloxNamespace(nameSpace)
                                      ? RemoveFromMap(current, nameSpace)
                                      : static_cast<ObjLibError>(OBJLIB_SUCCESS);
        if (PloxObjFailed(error)) {
            return error;
        }
        PloxObjRemoveMetadata(current, nameSpace, lockPath);
        return OBJLIB_SUCCESS;
    }
    if (next.isNull()) {
        PLOXOBJ_LOG("Got target ID '%s' deleting stale lock and metadata  files, returning ok.\n",
                    next.v());
        PloxObjRemoveMetadata(current, nameSpace, lockPath);
        return OBJLIB_SUCCESS;
    }
    const std::string newPath = PloxObjLockPath(nameSpace, next.volume);
    const int failure = File_Rename(lockPath.c_str(), newPath.c_str());
    if (failure != 0) {
        PLOXOBJ_LOG("Failed to rename lock file '%s'->'%s': %s (%d).\n", lockPath.c_str(),
                    newPath.c_str(), Err_Errno2String(failure), failure);
        return ObjLibFromErrno(failure);
    }
    if (PloxObjIsPathPloxNamespace(nameSpace)) {
        const std::string owner = PloxObjGetNSObjUriFromPath(nameSpace);
        const ObjLibError error =
            owner.empty() ? static_cast<ObjLibError>(OBJLIB_INVALID)
                          : PloxObjUpdateNPMEntry(owner, params->currentID, params->newID);
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Failed to update NPM entry for mapping '%s' -> '%s': %s (%lu).\n",
                        params->currentID, params->newID, ObjLib_Err2String(error), error);
            File_Rename(newPath.c_str(), lockPath.c_str());
            return error;
        }
    }
    const PloxLibError forgotten = PloxObjForgetMetadata(current.volume, nameSpace);
    if (forgotten != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to invalidate source metadata cache for object '%s': %s (%lu).\n",
                    params->currentID, PloxLib_Err2String(forgotten),
                    PloxLibToObjLibError(forgotten));
    }
    return OBJLIB_SUCCESS;
}
