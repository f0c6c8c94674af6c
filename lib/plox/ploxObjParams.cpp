// The extended parameters of virtual volumes, which come from and go into their metadata.
#include <sys/stat.h>
#include <time.h>

#include <cerrno>
#include <cstring>

#include "base/str.h"
#include "io/file.h"
#include "io/filePath.h"
#include "object/objLibInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxObjInt.h"
#include "system/err.h"
#include "system/featureState.h"
#include "system/posix.h"

namespace {

// Carries the extended parameters of a volume between dictionaries that use the parameter names
// and volume metadata that uses its own keys. PloxObjGetExtParamsInt goes from metadata to
// parameters, while PloxObjDescribe, PloxObjCopySectorSizes and PloxObjMergeVmIds go the other
// way. Creating, copying and cloning meet in PloxObjCopyExtParamsInt, which fills a target from a
// source dictionary, a path and the metadata of the config volume. Copies go through
// PloxObjCopyKey, where a missing value leaves the target as it was, so a later pass over the same
// target overrides just what it has values for.
constexpr uint32_t firstKey = PLOXOBJ_FRIENDLY_NAME;
// The position is the key: entry i names firstKey + i, so the order has to follow the enumeration.
// The assertion below compares the number of entries and not their order.
constexpr const char* keyNames[] = {"plox.FriendlyName",
                                    "plox.VmGosType",
                                    "plox.CreateTime",
                                    "plox.ParentDescriptor",
                                    "plox.Descriptor",
                                    "plox.Namespace",
                                    "plox.ParentUUID",
                                    "plox.ParentContainer",
                                    "snapNumTags",
                                    "snapTag",
                                    "dataObjSize",
                                    "metaObjSize",
                                    "logObjSize",
                                    "stressOption",
                                    "clearOption",
                                    "enableTiming",
                                    "allowManaged",
                                    "rero.namespace",
                                    "rero.descFileName",
                                    "brelDp.FriendlyNameCg",
                                    "obj.hrbUuid",
                                    "obj.hrbDescription",
                                    "obj.hrbCreateTime",
                                    "obj.LogicalSectorSize",
                                    "obj.PhysicalSectorSize",
                                    "plox.AddVmGuid",
                                    "plox.RemoveVmGuid",
                                    "plox.ZDR_VmID",
                                    "brel.fsType",
                                    "brel.Descriptor",
                                    "brel.ownerClusterUuid",
                                    "brel.AliasID",
                                    "brel.RealCID",
                                    "brel.IsZdom",
                                    "brel.IsNativeSnapshot",
                                    "brel.ObjUuid",
                                    "plox.descriptorPath",
                                    "plox.containerID",
                                    "plox.snapId",
                                    "plox.snapDeltaBytes",
                                    "plox.snapPolicy"};
// Has no range check, so it is for the enumerators from PLOXOBJ_FRIENDLY_NAME to
// PLOXOBJ_SNAP_POLICY. A number that comes from elsewhere goes through PloxObjExtParamKeyName.
constexpr const char* Name(PloxObjKey key) {
    return keyNames[key - firstKey];
}
static_assert(std::size(keyNames) == PLOXOBJ_SNAP_POLICY - firstKey + 1);

// What metadata is called as a parameter.
const struct {
    // The address of the key's variable, followed when a row is used and not when the table is
    // built.
    const char* const* metadataKey;
    PloxObjKey key;
} told[] = {{&PLOX_KV_KEY_NAME, PLOXOBJ_FRIENDLY_NAME},
            {&PLOX_KV_KEY_GOS_TYPE, PLOXOBJ_GOS_TYPE},
            {&PLOX_KV_KEY_VMID, PLOXOBJ_VM},
            {&PLOX_KV_KEY_DESCRIPTOR, PLOXOBJ_DESCRIPTOR},
            {&PLOX_KV_KEY_NAMESPACE, PLOXOBJ_NAMESPACE},
            {&PLOX_KV_KEY_PARENT, PLOXOBJ_PARENT},
            {&PLOX_KV_KEY_PARENT_CONTAINER, PLOXOBJ_PARENT_CONTAINER},
            {&PLOX_KV_KEY_HRB_UUID, PLOXOBJ_HRB_UUID},
            {&PLOX_KV_KEY_HRB_DESCRIPTION, PLOXOBJ_HRB_DESCRIPTION},
            {&PLOX_KV_KEY_HRB_CREATE_TIME, PLOXOBJ_HRB_CREATE_TIME}};

// Kept apart from the other keys because these are copied only while FEATURE_4K_NATIVE_DISKS is
// on.
constexpr PloxObjKey sectorSizes[] = {PLOXOBJ_LOGICAL_SECTOR_SIZE, PLOXOBJ_PHYSICAL_SECTOR_SIZE};

// For two dictionaries that both use parameter names; the default counts only when the source has
// no value.
void CopyParam(const DDB* source, DDB* target, PloxObjKey key, const char* defaultValue = nullptr) {
    PloxObjCopyKey(source, Name(key), target, Name(key), defaultValue);
}

// The folder and the name of a path. FALSE when it has none.
bool Split(const char* path, std::string* folder, std::string* name) {
    // The path is made full first, so that a bare file name also yields a folder. The two outputs
    // are written only on success and keep their old content otherwise.
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        Log("OBJLIB-PLOXOBJ : Failed to get full path for `%s'.\n", path);
        return false;
    }
    char* directory;
    char* base;
    File_GetPathName(full.get(), &directory, &base);
    // Both strings belong to this function from here on, so they are wrapped before the first
    // return that could leak them.
    const Owned<char> ownedDirectory(directory);
    const Owned<char> ownedBase(base);
    if (directory == nullptr || *directory == '\0') {
        Log("OBJLIB-PLOXOBJ : Failed to get base path for `%s'.\n", path);
        return false;
    }
    *folder = directory;
    *name = base == nullptr ? "" : base;
    return true;
}

// `isNew`: for an object that is to be made, which doesn't get all that another one was given.
ObjLibError PloxObjCopyExtParamsInt(const char* path, const DDB* source, const DDB* config,
                                    bool isNew, ObjExtParams* target) {
    DDB* keys = target->keys;
    // The source's folder is only a starting value: when a path is given, Split overwrites it with
    // the folder of that path.
    std::string folder = PloxObjGet(source, Name(PLOXOBJ_DESCRIPTOR_PATH));
    std::string name;
    if (path != nullptr && !Split(path, &folder, &name)) {
        return OBJLIB_INVALID;
    }
    if (!folder.empty()) {
        DDBSet(keys, Name(PLOXOBJ_DESCRIPTOR_PATH), "%s", folder.c_str());
    }
    if (FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS)) {
        for (const PloxObjKey key : sectorSizes) {
            CopyParam(source, keys, key);
        }
    }
    // The container of the folder is just a fallback. If the source names container c1 and the
    // folder lies in c2, the target gets c1; if the source names none, it gets c2. The friendly
    // name follows the same rule with the last part of the path.
    const Owned<char> container(folder.empty() ? nullptr
                                               : PloxLib_GetContainerIDByPath(folder.c_str()));
    CopyParam(source, keys, PLOXOBJ_CONTAINER, container.get());
    CopyParam(source, keys, PLOXOBJ_FRIENDLY_NAME, name.empty() ? nullptr : name.c_str());
    CopyParam(source, keys, PLOXOBJ_GOS_TYPE);
    // The virtual machine of the config volume goes before the one in the source, so a new disk
    // belongs to the machine whose folder it is made in.
    std::string vm = PloxObjGet(config, PLOX_KV_KEY_VMID);
    if (vm.empty()) {
        vm = PloxObjGet(source, Name(PLOXOBJ_VM));
    }
    // Set under both names: the first tells who uses the volume, the second is the request that
    // PloxObjMergeVmIds reads to record the association.
    if (!vm.empty()) {
        DDBSet(keys, Name(PLOXOBJ_VM), "%s", vm.c_str());
        DDBSet(keys, Name(PLOXOBJ_ADD_VM), "%s", vm.c_str());
    }
    // An explicit request to add a machine replaces the one set just above, so this has to come
    // after it. Without such a request the value from above stays.
    if (!isNew) {
        for (const PloxObjKey key : {PLOXOBJ_ADD_VM, PLOXOBJ_REMOVE_VM, PLOXOBJ_HRB_UUID,
                                     PLOXOBJ_HRB_DESCRIPTION, PLOXOBJ_HRB_CREATE_TIME}) {
            CopyParam(source, keys, key);
        }
    }
    for (const PloxObjKey key :
         {PLOXOBJ_SNAP_ID, PLOXOBJ_SNAP_DELTA_BYTES, PLOXOBJ_SNAP_POLICY, PLOXOBJ_PARENT_DESCRIPTOR,
          PLOXOBJ_DESCRIPTOR, PLOXOBJ_NAMESPACE}) {
        CopyParam(source, keys, key);
    }
    const std::string containerId = PloxObjGet(keys, Name(PLOXOBJ_CONTAINER));
    // A missing container or folder is only logged. The call still succeeds, so callers that need
    // either one have to look for it in the target.
    if (containerId.empty() || folder.empty()) {
        Log("OBJLIB-PLOXOBJ :%s Container ID  :%s, Descriptor Path :%s \n", __func__,
            containerId.empty() ? "-none-" : containerId.c_str(),
            folder.empty() ? "-none-" : folder.c_str());
    }
    return OBJLIB_SUCCESS;
}

ObjLibError SetDescriptorPath(const char* path, DDB* keys) {
    struct stat status;
    if (Posix_Stat(path, &status) != 0) {
        // Saved at once, since the logging that follows may change errno.
        const int error = errno;
        Log("OBJLIB-PLOXOBJ : %s: cannot stat descriptor file %s: %s\n", "PloxObjGetExtParamsInt",
            path, Err_Errno2String(error));
        return ObjLibFromErrno(error);
    }
    if (!S_ISDIR(status.st_mode)) {
        Log("OBJLIB-PLOXOBJ : Invalid base path, not a directory: `%s'.\n", path);
        return OBJLIB_INVALID;
    }
    // The full form is stored, so that the parameter doesn't depend on the working directory of
    // whoever reads it later.
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        Log("OBJLIB-PLOXOBJ : Failed to get full path for `%s'.\n", path);
        return OBJLIB_INVALID;
    }
    DDBSet(keys, Name(PLOXOBJ_DESCRIPTOR_PATH), "%s", full.get());
    return OBJLIB_SUCCESS;
}

// When a virtual machine began to use a volume.
std::string AssociationTime() {
    // The time is in UTC and each field has a fixed width, so comparing two of these texts as
    // strings also orders them by time. NextPrimary relies on this, so a change of format would
    // break its choice.
    timespec now = {};
    clock_gettime(CLOCK_REALTIME, &now);
    tm utc = {};
    gmtime_r(&now.tv_sec, &utc);
    char text[64];
    const size_t length = strftime(text, sizeof text, "%FT%T", &utc);
    // Nanoseconds are cut to microseconds and padded to six digits: 1500000 ns become 1500 and are
    // written as ".001500Z". Without the padding the text order would no longer be the time order.
    Str_Snprintf(text + length, sizeof text - length, ".%06ldZ", now.tv_nsec / 1000);
    return text;
}

// Each machine has a metadata key of its own, whose value is its association time. An empty value
// means that it no longer uses the volume.
std::string VmKey(const std::string& vm) {
    return PLOX_KV_KEY_VMID_BASE + vm;
}

// The one that has used the volume longest, apart from the one that leaves.
std::string NextPrimary(const DDB* current, const std::string& leaving) {
    // Walks all entries and keeps the one with the smallest time. With A since 10:00, B since
    // 09:00 and C since 11:00 on one day, and B leaving, the result is A. On equal times the entry
    // found first stays. If nobody else is left the result is empty, which PloxObjMergeVmIds then
    // writes as the primary.
    const size_t baseLength = strlen(PLOX_KV_KEY_VMID_BASE);
    const DDBEntry* first = nullptr;
    for (const DDBEntry* entry = current->entries; entry != nullptr; entry = entry->next) {
        if (strncmp(entry->key, PLOX_KV_KEY_VMID_BASE, baseLength) == 0 && *entry->value != '\0' &&
            entry->key + baseLength != leaving &&
            (first == nullptr || strcmp(entry->value, first->value) < 0)) {
            first = entry;
        }
    }
    // What follows the prefix in the key is the machine's ID, the reverse of VmKey.
    return first == nullptr ? "" : first->key + baseLength;
}

}  // namespace

// Never gives NULL: a key outside the range gets the name of the last one, PLOXOBJ_SNAP_POLICY, so
// the result alone doesn't show that the key was unknown.
const char* PloxObjExtParamKeyName(uint32_t key) {
    return key >= firstKey && key <= PLOXOBJ_SNAP_POLICY ? keyNames[key - firstKey]
                                                         : Name(PLOXOBJ_SNAP_POLICY);
}

// With neither a value nor a default the target isn't touched, so an older value there survives.
// An empty value in the source does count as a value and keeps the default out.
void PloxObjCopyKey(const DDB* source, const char* sourceKey, DDB* target, const char* targetKey,
                    const char* defaultValue) {
    const Owned<char> value(DDBGet(source, sourceKey));
    const char* text = value == nullptr ? defaultValue : value.get();
    if (text != nullptr) {
        // The value goes in as an argument and not as the format, since it may contain percent
        // signs.
        DDBSet(target, targetKey, "%s", text);
    }
}

// Only the changes go into `update`; `current` is just read. The removal is handled before the
// addition, so that an added machine can overwrite the primary chosen for the one that left. With
// primary A and B also present, removing A and adding C first names B as primary and then C.
void PloxObjMergeVmIds(const DDB* keys, const DDB* current, DDB* update) {
    const std::string added = PloxObjGet(keys, Name(PLOXOBJ_ADD_VM));
    const std::string removed = PloxObjGet(keys, Name(PLOXOBJ_REMOVE_VM));
    const std::string primary = PloxObjGet(current, PLOX_KV_KEY_VMID);
    if (!removed.empty() && current != nullptr) {
        // A machine that isn't recorded gets no empty entry.
        if (!PloxObjGet(current, VmKey(removed).c_str()).empty()) {
            DDBSet(update, VmKey(removed).c_str(), "%s", "");
        }
        if (primary == removed) {
            DDBSet(update, PLOX_KV_KEY_VMID, "%s", NextPrimary(current, removed).c_str());
        }
    }
    if (!added.empty()) {
        // A machine that is already recorded keeps its first time, and with it its rank in
        // NextPrimary.
        if (PloxObjGet(current, VmKey(added).c_str()).empty()) {
            DDBSet(update, VmKey(added).c_str(), "%s", AssociationTime().c_str());
        }
        // The newcomer becomes primary when there is none, when it already is, or when the same
        // request removes a machine, which is then a handover. Otherwise the present primary
        // stays.
        if (primary.empty() || primary == added || !removed.empty()) {
            DDBSet(update, PLOX_KV_KEY_VMID, "%s", added.c_str());
        }
    }
}

// The default is written for a size that `keys` lacks; with a NULL default such a size stays as
// the metadata has it. With the feature off nothing is written, not even the default.
void PloxObjCopySectorSizes(const DDB* keys, DDB* metadata, const char* defaultValue) {
    if (FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS)) {
        PloxObjCopyKey(keys, Name(PLOXOBJ_LOGICAL_SECTOR_SIZE), metadata,
                       PLOX_KV_KEY_LOG_SECTOR_SIZE, defaultValue);
        PloxObjCopyKey(keys, Name(PLOXOBJ_PHYSICAL_SECTOR_SIZE), metadata,
                       PLOX_KV_KEY_PHY_SECTOR_SIZE, defaultValue);
    }
}

// Writes back four of the parameters that the table `told` reads. What `keys` doesn't have leaves
// the metadata unchanged, so this can also serve a partial update.
void PloxObjDescribe(const DDB* keys, DDB* metadata) {
    PloxObjCopyKey(keys, Name(PLOXOBJ_GOS_TYPE), metadata, PLOX_KV_KEY_GOS_TYPE, nullptr);
    PloxObjCopyKey(keys, Name(PLOXOBJ_HRB_UUID), metadata, PLOX_KV_KEY_HRB_UUID, nullptr);
    PloxObjCopyKey(keys, Name(PLOXOBJ_HRB_DESCRIPTION), metadata, PLOX_KV_KEY_HRB_DESCRIPTION,
                   nullptr);
    PloxObjCopyKey(keys, Name(PLOXOBJ_HRB_CREATE_TIME), metadata, PLOX_KV_KEY_HRB_CREATE_TIME,
                   nullptr);
}

// Gives NULL when there is no path, no volume ID, no container or no metadata. Callers go on
// without it, and the virtual machine then comes from the source parameters.
OwnedDDB PloxObjGetConfigPloxMetadata(const char* path) {
    const Owned<char> canonical = path == nullptr ? nullptr : PloxObjCanonicalPath(path);
    char* text = nullptr;
    if (canonical == nullptr ||
        PloxObjFailed(ObjLib_GetNameSpaceObjectUniqueIdFromPath(canonical.get(), &text))) {
        return nullptr;
    }
    const Owned<char> volume(text);
    DDB* found = nullptr;
    // Asked before the container is looked up, so a hit saves both that lookup and the fetch. The
    // dictionary it hands out is owned by the caller.
    if (PloxLibMetaCache_MemGetDDB(volume.get(), &found)) {
        return OwnedDDB(found);
    }
    const Owned<char> container(PloxLib_GetContainerIDByPath(canonical.get()));
    OwnedDDB metadata;
    if (container == nullptr ||
        PloxObjFailed(PloxObjFetchMetadata({container.get(), volume.get()}, &metadata))) {
        Log("OBJLIB-PLOXOBJ : Failed to get meta-data for config PLOX %s.\n", volume.get());
        return nullptr;
    }
    PloxLibMetaCache_MemInsertDDB(volume.get(), metadata.get());
    return metadata;
}

// --- The table's operations

ObjLibError PloxObjCreateExtParams(const char* path, DDB* keys, ObjExtParams* params) {
    // Changes the caller's own dictionary. With the friendly name gone, the copy below falls back
    // to the last part of `path`, so the new object is named after its file.
    if (keys != nullptr) {
        DDBEntryRemove(keys, Name(PLOXOBJ_FRIENDLY_NAME));
    }
    const OwnedDDB config = PloxObjGetConfigPloxMetadata(path);
    return PloxObjCopyExtParamsInt(path, keys, config.get(), true, params);
}

// The table passes the path as a number; zero becomes NULL and means that no descriptor folder is
// to be checked or stored.
ObjLibError PloxObjGetExtParams(const char* uri, uint64_t basePath, ObjExtParams* params) {
    return PloxObjGetExtParamsInt(uri, reinterpret_cast<const char*>(basePath), nullptr, params);
}

// Metadata that the caller already holds saves the fetch; with NULL it is fetched here. The
// parameters are filled step by step, so a failure can leave some of them set.
ObjLibError PloxObjGetExtParamsInt(const char* uri, const char* basePath, const DDB* metadata,
                                   ObjExtParams* params) {
    if (uri == nullptr || params == nullptr || params->keys == nullptr) {
        PLOXOBJ_LOG("Could not set object params : '%s'.\n", uri);
        return OBJLIB_INVALID;
    }
    PloxObjId id;
    ObjLibError error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    // Stands for each way out that finds no usable allocation type in the metadata.
    params->allocType = OBJ_ALLOC_ZEROED_THICK;
    // Such a disk has no metadata to read, so the allocation type is all that it gets.
    if (id.isNull()) {
        Log("OBJLIB-PLOXOBJ : Succeeding call - non-replicated disk with null Plox ID.\n");
        return OBJLIB_SUCCESS;
    }
    DDB* keys = params->keys;
    DDBSet(keys, Name(PLOXOBJ_CONTAINER), "%s", id.c());
    if (basePath != nullptr) {
        error = SetDescriptorPath(basePath, keys);
        if (PloxObjFailed(error)) {
            return error;
        }
    }
    // Keeps fetched metadata alive until the end, as `metadata` merely points into it. When the
    // caller gave the metadata, `error` is still the success of the steps before.
    OwnedDDB own;
    if (metadata == nullptr) {
        error = PloxObjGetMetadata(id, basePath, &own);
        metadata = own.get();
    }
    uint32_t allocType = 0;
    // The order matters: after a failed fetch the metadata isn't read at all, and a number outside
    // the range from OBJ_ALLOC_THICK to OBJ_ALLOC_THIN is dropped in favour of the default.
    const bool isKnown = !PloxObjFailed(error) &&
                         DDBGetUint32(metadata, PLOX_KV_KEY_ACCLOC_TYPE, &allocType) &&
                         allocType >= OBJ_ALLOC_THICK && allocType <= OBJ_ALLOC_THIN;
    if (isKnown) {
        params->allocType = allocType;
    } else if (!PloxObjFailed(error) || error == ObjLibFromErrno(ENOENT)) {
        PLOXOBJ_LOG("Could not get alloc type of object '%s', assume THICK\n", uri);
    }
    // An object without metadata still counts as success, with the container, the folder and the
    // default allocation type set above. Other errors go back to the caller.
    if (error == ObjLibFromErrno(ENOENT)) {
        Log("OBJLIB-PLOXOBJ : Failed to get Plox info, succeeding call : '%s'.\n", uri);
        return OBJLIB_SUCCESS;
    }
    if (PloxObjFailed(error)) {
        return error;
    }
    params->objClass = PloxObjHas(metadata, PLOX_KV_KEY_TYPE)
                           ? PloxObjKVTypeToObjClass(metadata)
                           : static_cast<ObjClass>(OBJ_CLASS_INVALID);
    // Keys that the metadata lacks are skipped, so values already in `keys` stay.
    for (const auto& row : told) {
        PloxObjCopyKey(metadata, *row.metadataKey, keys, Name(row.key), nullptr);
    }
    if (FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS)) {
        PloxObjCopyKey(metadata, PLOX_KV_KEY_LOG_SECTOR_SIZE, keys,
                       Name(PLOXOBJ_LOGICAL_SECTOR_SIZE), nullptr);
        PloxObjCopyKey(metadata, PLOX_KV_KEY_PHY_SECTOR_SIZE, keys,
                       Name(PLOXOBJ_PHYSICAL_SECTOR_SIZE), nullptr);
    }
    return OBJLIB_SUCCESS;
}

// Without a path, the folder and name come from the source alone, and without config metadata so
// does the virtual machine. As the object isn't new, requests to add or remove machines are copied
// too.
ObjLibError PloxObjCopyExtParams(const ObjExtParams* source, ObjExtParams* target) {
    return PloxObjCopyExtParamsInt(nullptr, source->keys, nullptr, false, target);
}

ObjLibError PloxObjCloneExtParams(const ObjExtParams* source, const char* path, DDB* keys,
                                  uint32_t flags, ObjExtParams* target) {
    const OwnedDDB config = PloxObjGetConfigPloxMetadata(path);
    // The first of two passes over the same target takes the source as for a new object, so its
    // HRB values and its pending removal of a machine stay behind.
    ObjLibError error = PloxObjCopyExtParamsInt(path, source->keys, config.get(), true, target);
    if (PloxObjFailed(error)) {
        Log("OBJLIB-PLOXOBJ : Failed to copy the src odb : %s %lu \n", ObjLib_Err2String(error),
            error);
        return error;
    }
    // The destination's own container and name take the place of the source's.
    if (path != nullptr || keys != nullptr) {
        error = PloxObjCopyExtParamsInt(path, keys, config.get(), false, target);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : Failed to copy odb : %s %lu \n", ObjLib_Err2String(error), error);
            return error;
        }
    }
    const std::string from = PloxObjGet(source->keys, Name(PLOXOBJ_CONTAINER));
    const std::string to = PloxObjGet(target->keys, Name(PLOXOBJ_CONTAINER));
    // A fast clone has to stay in its container: from c1 to c2 it is refused, while a clone
    // without the flag may cross. The check needs the container that the second pass settled, so
    // the target is already filled when it fails.
    if ((flags & OBJ_CLONE_FAST) != 0 && from != to) {
        PLOXOBJ_LOG("Fast Clone specifies different container for '%s' %s to %s.\n",
                    path == nullptr ? "" : path, from.c_str(), to.c_str());
        return OBJLIB_UNSUPPORTED;
    }
    return OBJLIB_SUCCESS;
}
