// The metadata of virtual volumes: at the array, and as the cache beside their lock files has it.
//
// A cache is marked before the array gets a change, and the mark goes when the array has it. Who
// finds a mark deletes the cache. So that nobody brings back what was deleted or changed meanwhile,
// the mark is only taken off a file that is still as its writer left it.
#include <array>

#include "io/file.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"
#include "system/utilPath.h"
#include "thread/mxUser.h"

namespace {

// A cache whose version is missing or 0 counts as unusable: PloxObjReadCache returns nothing for
// it, and MarkUpdate deletes it.
constexpr char versionKey[] = "version";
constexpr char inconsistentKey[] = "metadataInconsistent";

// Held around each change of a volume's cache that depends on what was read, and never while the
// daemon is asked. Some volumes share one.
class CacheLock {
public:
    // The hash picks one of 64 slots, and the lock is created there at its first use. Hashes 66
    // and 130 both give slot 2, as 66 % 64 = 130 % 64 = 2. A thread that holds one must therefore
    // not take a second, not even for another volume: it could wait for itself.
    explicit CacheLock(const std::string& volume)
        : mGuard(MXUser_CreateSingletonExclLockInt(
              &locks[std::hash<std::string>()(volume) % locks.size()], "ploxObjCacheLock",
              0xF0005091)) {}

private:
    static inline std::array<std::atomic<MXUserExclLock*>, 64> locks;
    MXUserExclGuard mGuard;
};

// The names are stored as type hints and compared again in PloxObjKVTypeToObjClass, so a changed
// spelling makes volumes that already carry the old one unrecognizable. NULL means that the class
// needs no hint.
const char* NameOfOther(ObjClass objClass) {
    switch (objClass) {
        case OBJ_CLASS_DIGEST:
            return "digest";
        case OBJ_CLASS_SIDECAR:
            return "sidecar";
        case OBJ_CLASS_QEBPERSIST:
            return "qebpersist";
        default:
            return nullptr;
    }
}

OwnedDDB Marked() {
    OwnedDDB metadata(DDBCreate());
    DDBSet(metadata.get(), inconsistentKey, "%s", "TRUE");
    return metadata;
}

// The result of the read isn't looked at, because the comparison decides. Needs the CacheLock, or
// the file could change between this answer and the write that relies on it.
bool IsStillCached(const std::string& volume, const char* nameSpace, const DDB* written) {
    const Owned<char> path(PloxLibMetaCache_GetFilePath(volume.c_str(), nameSpace));
    DDB* found = nullptr;
    PloxLibMetaCache_Read(path.get(), &found);
    const OwnedDDB present(found);
    return DDBCompare(present.get(), written);
}

// Replaces a marked set by its successor, or deletes the cache.
PloxLibError Settle(const std::string& volume, const char* nameSpace, const DDB* marked,
                    DDB* settled) {
    // Comparison and write are one step under the lock. It was free since the mark was written, so
    // another thread may have put its own mark there or deleted the file.
    const CacheLock locked(volume);
    if (!IsStillCached(volume, nameSpace, marked)) {
        PloxObjForgetMetadata(volume, nameSpace);
        return PLOXLIB_SUCCESS;
    }
    return PloxLibMetaCache_WriteData(volume.c_str(), nameSpace, settled, false);
}

ObjLibError UpdateArray(const PloxObjId& id, const DDB* update) {
    const PloxLibError error = PloxLib_UpdatePloxMetadata(id.c(), id.v(), update);
    if (error != PLOXLIB_SUCCESS) {
        Warning("OBJLIB-PLOXOBJ : %s: Could not update metadata on provider for plox '%s': %s\n",
                "PloxObjSetMetadata", id.v(), PloxLib_Err2String(error));
    }
    return PloxLibToObjLibError(error);
}

// Brings the update into the cache, marked. NULL when there is no cache to be brought up to date.
PloxLibError MarkUpdate(const PloxObjId& id, const char* nameSpace, const DDB* update,
                        OwnedDDB* marked) {
    // Covers reading, merging and writing, so that a size stored by PloxObjChangeSizes in between
    // isn't overwritten with the older one.
    const CacheLock locked(id.volume);
    DDB* found = nullptr;
    PloxLibError error = PloxLibMetaCache_ReadData(id.v(), nameSpace, &found);
    OwnedDDB cached(found);
    // No readable cache is no reason to refuse the change. The caller sees success with marked
    // still null, and deletes what others may have cached by then.
    if (error != PLOXLIB_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: Failed to acquire metadata from cache for Plox '%s': %s\n",
            "PloxObjSetMetadata", id.v(), PloxLib_Err2String(error));
        return PLOXLIB_SUCCESS;
    }
    uint32_t version = 0;
    // Values can't be merged into a set of unknown version. If the cache can be deleted, the
    // update goes on without one; if not, the error stops PloxObjSetMetadata before the array
    // changes, as the old values could stay readable beside the new ones.
    if (!DDBGetUint32(cached.get(), versionKey, &version) || version == 0) {
        Log("OBJLIB-PLOXOBJ : %s: Cache version is invalid (Current: %u, Cache: %u, min version: "
            "%u), destroying metadata cache\n",
            "PloxObjSetMetadata", 2, version, 1);
        return PloxObjForgetMetadata(id.volume, nameSpace);
    }
    PloxLibMetaCache_Copy(update, cached.get());
    DDBSet(cached.get(), inconsistentKey, "%s", "TRUE");
    error = PloxLibMetaCache_WriteData(id.v(), nameSpace, cached.get(), false);
    if (error != PLOXLIB_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: Failed to persist metadata for Plox '%s': %s\n",
            "PloxObjSetMetadata", id.v(), PloxLib_Err2String(error));
        // A cache that is gone is none to worry about, also when it can't hold the values.
        return PloxObjForgetMetadata(id.volume, nameSpace);
    }
    Log("OBJLIB-PLOXOBJ : %s: Successfully persisted metadata for Plox '%s'\n",
        "PloxObjSetMetadata", id.v());
    *marked = std::move(cached);
    return PLOXLIB_SUCCESS;
}

// Tells whether the volume's own metadata names this namespace as its home. The canonical path is
// compared as a file and not as text, so two spellings of one folder match. No home, or a path
// that can't be resolved, counts as foreign.
bool BelongsTo(const DDB* metadata, const char* nameSpace) {
    const std::string home = PloxObjGet(metadata, PLOX_KV_KEY_NAMESPACE);
    const Owned<char> canonical(Util_GetCanonicalPath(nameSpace));
    return !home.empty() && canonical != nullptr && File_IsSameFile(home.c_str(), canonical.get());
}

ObjLibError PloxObjFetchAndSaveMetadata(const PloxObjId& id, const char* nameSpace,
                                        OwnedDDB* metadata) {
    PLOXOBJ_LOG("Metadata cache not found for object '%s'\n", id.v());
    if (nameSpace == nullptr) {
        return PloxObjFetchMetadata(id, metadata);
    }
    // Changes that the array gets from here on delete it.
    const OwnedDDB placeholder = Marked();
    PloxLibError saved;
    {
        const CacheLock locked(id.volume);
        saved = PloxLibMetaCache_WriteData(id.v(), nameSpace, placeholder.get(), true);
    }
    // Without the placeholder a change during the fetch would go unnoticed, so the answer is
    // handed out uncached.
    if (saved != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Metadata cache could not be pre-created for '%s': %s\n", id.v(),
                    PloxLib_Err2String(saved));
        return PloxObjFetchMetadata(id, metadata);
    }
    const ObjLibError error = PloxObjFetchMetadata(id, metadata);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("[POSSIBLE VP BUG] Could not acquire metadata for Plox '%s' from VP: %s\n",
                    id.v(), ObjLib_Err2String(error));
    }
    // In both cases the placeholder has to go. For a volume of another namespace the error is
    // still a success here, and the caller gets the metadata although it isn't cached.
    if (PloxObjFailed(error) || !BelongsTo(metadata->get(), nameSpace)) {
        saved = PloxObjForgetMetadata(id.volume, nameSpace);
        if (saved != PLOXLIB_SUCCESS) {
            PLOXOBJ_LOG(
                "Failed to invalidate pre-created metadata cache in namespace '%s' for Plox '%s': "
                "%s\n",
                nameSpace, id.v(), PloxLib_Err2String(saved));
        }
        return error;
    }
    // Say the array answers with an old value, and another thread then changes it and deletes the
    // placeholder. Settle doesn't find the placeholder any more and deletes the cache, instead of
    // storing the old value.
    saved = Settle(id.volume, nameSpace, placeholder.get(), metadata->get());
    if (saved != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Could not cache metadata for Plox '%s': %s\n", id.v(),
                    PloxLib_Err2String(saved));
    }
    return OBJLIB_SUCCESS;
}

}  // namespace

// --- Types and classes

PloxType PloxObjClassToPloxType(ObjClass objClass) {
    switch (objClass) {
        case OBJ_CLASS_VDISK:
            return PLOX_TYPE_DATA;
        case OBJ_CLASS_NAMESPACE:
            return PLOX_TYPE_CONFIG;
        case OBJ_CLASS_SWAP:
            return PLOX_TYPE_SWAP;
        case OBJ_CLASS_GENERIC:
            return PLOX_TYPE_NONE;
        case OBJ_CLASS_MEMORY:
            return PLOX_TYPE_MEMORY;
        case OBJ_CLASS_DIGEST:
        case OBJ_CLASS_SIDECAR:
        case OBJ_CLASS_QEBPERSIST:
            return PLOX_TYPE_OTHER;
        default:
            PLOXOBJ_LOG("Unknown or unhandled object class: %d\n", objClass);
            return PLOX_TYPE_NONE;
    }
}

ObjLibError PloxObjClassToPloxKVMetadata(ObjClass objClass, DDB* metadata) {
    // Indexed by PloxType, so the order has to follow the values of that enumeration. A new type
    // needs its entry here, or the index runs past the end.
    const char* const names[] = {nullptr,
                                 PLOX_KV_VALUE_TYPE_DATA,
                                 PLOX_KV_VALUE_TYPE_MEMORY,
                                 PLOX_KV_VALUE_TYPE_META,
                                 PLOX_KV_VALUE_TYPE_SWAP,
                                 PLOX_KV_VALUE_TYPE_OTHER};
    const char* name = names[PloxObjClassToPloxType(objClass)];
    if (name == nullptr) {
        PLOXOBJ_LOG("Unknown or unhandled object class: %d\n", objClass);
        return OBJLIB_INVALID;
    }
    DDBSet(metadata, PLOX_KV_KEY_TYPE, "%s", name);
    if (const char* other = NameOfOther(objClass)) {
        DDBSet(metadata, PLOX_KV_KEY_TYPE_HINT, "%s", other);
    }
    return OBJLIB_SUCCESS;
}

// The way back from PloxObjClassToPloxKVMetadata. Four types name their class directly, and the
// type for others needs the hint as well. A missing or unknown value gives OBJ_CLASS_INVALID.
ObjClass PloxObjKVTypeToObjClass(const DDB* metadata) {
    const std::string type = PloxObjGet(metadata, PLOX_KV_KEY_TYPE);
    const struct {
        const char* type;
        ObjClass objClass;
    } rows[] = {{PLOX_KV_VALUE_TYPE_META, OBJ_CLASS_NAMESPACE},
                {PLOX_KV_VALUE_TYPE_DATA, OBJ_CLASS_VDISK},
                {PLOX_KV_VALUE_TYPE_SWAP, OBJ_CLASS_SWAP},
                {PLOX_KV_VALUE_TYPE_MEMORY, OBJ_CLASS_MEMORY}};
    for (const auto& row : rows) {
        if (type == row.type) {
            return row.objClass;
        }
    }
    if (type != PLOX_KV_VALUE_TYPE_OTHER) {
        PLOXOBJ_LOG("Unknown or unhandled Plox Type: '%s'\n", type.c_str());
        return OBJ_CLASS_INVALID;
    }
    const std::string hint = PloxObjGet(metadata, PLOX_KV_KEY_TYPE_HINT);
    for (const ObjClass objClass : {OBJ_CLASS_DIGEST, OBJ_CLASS_SIDECAR, OBJ_CLASS_QEBPERSIST}) {
        // A class in this list must have a name in NameOfOther(), since a string can't be compared
        // with NULL.
        if (hint == NameOfOther(objClass)) {
            return objClass;
        }
    }
    PLOXOBJ_LOG("Undefined 'Other' Plox Type: %s\n", hint.empty() ? "<Undefined>" : hint.c_str());
    return OBJ_CLASS_INVALID;
}

bool PloxObjHasParent(const DDB* metadata) {
    return PloxObjHas(metadata, PLOX_KV_KEY_PARENT) &&
           PloxObjHas(metadata, PLOX_KV_KEY_PARENT_CONTAINER);
}

// --- The cache

OwnedDDB PloxObjReadCache(const std::string& volume, const char* nameSpace) {
    DDB* found = nullptr;
    if (nameSpace == nullptr ||
        PloxLibMetaCache_ReadData(volume.c_str(), nameSpace, &found) != PLOXLIB_SUCCESS) {
        return nullptr;
    }
    OwnedDDB cached(found);
    uint32_t version = 0;
    return DDBGetUint32(found, versionKey, &version) && version != 0 ? std::move(cached) : nullptr;
}

// Version 1 passes PloxObjReadCache but has no sizes to rely on; from 2 on it has.
bool PloxObjHoldsSizes(const DDB* cached) {
    uint32_t version = 0;
    return DDBGetUint32(cached, versionKey, &version) && version > 1;
}

// The callback runs under the CacheLock and edits the cached set in place; false from it means
// that nothing is to be written. It must not call what takes a CacheLock itself, such as
// PloxObjSetMetadata.
PloxLibError PloxObjChangeSizes(const std::string& volume, const char* nameSpace,
                                const std::function<bool(DDB*)>& change) {
    const CacheLock locked(volume);
    const OwnedDDB cached = PloxObjReadCache(volume, nameSpace);
    if (!PloxObjHoldsSizes(cached.get()) || !change(cached.get())) {
        return PLOXLIB_SUCCESS;
    }
    const PloxLibError error =
        PloxLibMetaCache_WriteData(volume.c_str(), nameSpace, cached.get(), false);
    return error == PLOXLIB_NOT_FOUND ? PLOXLIB_SUCCESS : error;  // somebody deleted it
}

// Takes no CacheLock, so that Settle and MarkUpdate can call it while they hold theirs. The purge
// follows whatever the invalidation gave, but the result tells of the invalidation alone.
PloxLibError PloxObjForgetMetadata(const std::string& volume, const char* nameSpace) {
    const PloxLibError error = PloxLibMetaCache_InvalidateCache(volume.c_str(), nameSpace);
    PloxLibMetaCache_PurgeCache(volume.c_str());
    return error;
}

// --- Reading and changing

ObjLibError PloxObjFetchMetadata(const PloxObjId& id, OwnedDDB* metadata) {
    DDB* found = nullptr;
    const PloxLibError error = PloxLib_GetPloxMetadata(id.c(), id.v(), &found);
    metadata->reset(found);
    // A success without metadata becomes PLOXLIB_NOT_FOUND, so whoever sees a success here can use
    // the set without a null check.
    return PloxLibToObjLibError(error == PLOXLIB_SUCCESS && found == nullptr ? PLOXLIB_NOT_FOUND
                                                                             : error);
}

ObjLibError PloxObjGetMetadata(const PloxObjId& id, const char* nameSpace, OwnedDDB* metadata) {
    *metadata = PloxObjReadCache(id.volume, nameSpace);
    if (*metadata == nullptr) {
        return PloxObjFetchAndSaveMetadata(id, nameSpace, metadata);
    }
    PloxLibMetaCache_Log(id.v(), metadata->get());
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjSetMetadata(const PloxObjId& id, const char* nameSpace, const DDB* update) {
    if (nameSpace == nullptr) {
        return UpdateArray(id, update);
    }
    OwnedDDB marked;
    // The mark has to be in the cache before the array is asked: if this process ends in between,
    // it remains to show that the values can't be relied on.
    const PloxLibError prepared = MarkUpdate(id, nameSpace, update, &marked);
    if (prepared != PLOXLIB_SUCCESS) {
        return PloxLibToObjLibError(prepared);
    }
    const ObjLibError error = UpdateArray(id, update);
    if (marked == nullptr) {
        // Others may have cached what the array had before.
        PloxObjForgetMetadata(id.volume, nameSpace);
        return error;
    }
    // The mark stays on the cache, which already has values that the array may have refused.
    if (PloxObjFailed(error)) {
        return error;
    }
    // A copy, because Settle needs the marked set exactly as it was written to recognize the file.
    const OwnedDDB settled(PloxLibMetaCache_DuplicatedDDB(marked.get()));
    DDBEntryRemove(settled.get(), inconsistentKey);
    const PloxLibError saved = Settle(id.volume, nameSpace, marked.get(), settled.get());
    if (saved != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Could not cache metadata for Plox '%s': %s\n", id.v(),
                    PloxLib_Err2String(saved));
    }
    return OBJLIB_SUCCESS;
}
