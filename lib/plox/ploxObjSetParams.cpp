// Changing the parameters of a virtual volume: its metadata, and its storage policy.
//
// The policy of a namespace is also that of the objects in its placement map. What fails half-way
// is turned back.
#include <cerrno>
#include <cstring>

#include "object/objLibInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"

namespace {

// What of the parameters is to be changed.
constexpr uint32_t setPolicy = 0x1;
constexpr uint32_t setName = 0x1000;
constexpr uint32_t setGosType = 0x2000;
constexpr uint32_t setCreateTime = 0x4000;
constexpr uint32_t setParent = 0x40000;
constexpr uint32_t setParentContainer = 0x80000;

constexpr char placeholderVm[] = "ffff0000";

// Whoever adds a virtual machine takes the place of one that isn't known yet.
void ReplacePlaceholder(const DDB* metadata, DDB* keys) {
    const char* added = PloxObjExtParamKeyName(PLOXOBJ_ADD_VM);
    const std::string present = PloxObjGet(metadata, PLOX_KV_KEY_VMID);
    if (PloxObjGet(keys, added).starts_with(placeholderVm)) {
        DDBEntryRemove(keys, added);
    } else if (PloxObjHas(keys, added) && present.starts_with(placeholderVm)) {
        DDBSet(keys, PloxObjExtParamKeyName(PLOXOBJ_REMOVE_VM), "%s", present.c_str());
    }
}

OwnedDDB ToUpdate(uint32_t mask, const DDB* keys, const DDB* metadata) {
    static const struct {
        uint32_t bit;
        PloxObjKey key;
        const char* const* metadataKey;
        const char* defaultValue;
    } rows[] = {
        {setName, PLOXOBJ_FRIENDLY_NAME, &PLOX_KV_KEY_NAME, nullptr},
        {setCreateTime, PLOXOBJ_CREATE_TIME, &PLOX_KV_KEY_CREATE_TIME, ""},
        {setParent, PLOXOBJ_PARENT, &PLOX_KV_KEY_PARENT, ""},
        {setParentContainer, PLOXOBJ_PARENT_CONTAINER, &PLOX_KV_KEY_PARENT_CONTAINER, ""},
    };
    OwnedDDB update(DDBCreate());
    PloxObjDescribe(keys, update.get());
    if ((mask & setGosType) == 0) {
        DDBEntryRemove(update.get(), PLOX_KV_KEY_GOS_TYPE);
    }
    for (const auto& row : rows) {
        if ((mask & row.bit) != 0) {
            PloxObjCopyKey(keys, PloxObjExtParamKeyName(row.key), update.get(), *row.metadataKey,
                           row.defaultValue);
        }
    }
    PloxObjMergeVmIds(keys, metadata, update.get());
    PloxObjCopySectorSizes(keys, update.get(), nullptr);
    return update;
}

// Only what the metadata doesn't say already.
OwnedDDB Changes(const DDB* update, const DDB* metadata) {
    OwnedDDB changes(DDBCreate());
    for (const DDBEntry* entry = update->entries; entry != nullptr; entry = entry->next) {
        if (PloxObjGet(metadata, entry->key) != entry->value) {
            DDBSet(changes.get(), entry->key, "%s", entry->value);
        }
    }
    return changes;
}

// The way back: keys that the update added are removed again.
OwnedDDB Reverse(const DDB* update, const DDB* metadata) {
    OwnedDDB reverse(DDBCreate());
    for (const DDBEntry* entry = update->entries; entry != nullptr; entry = entry->next) {
        DDBSet(reverse.get(), entry->key, "%s", PloxObjGet(metadata, entry->key).c_str());
    }
    return reverse;
}

// --- The policy of one volume

struct Change {
    PloxObjId id;
    std::string nameSpace;  // "" when it has none
    OwnedDDB reverse;       // of the metadata; NULL when that didn't change
    ObjPolicyCompletion completion;
    PloxLibTaskParams task;

    const char* where() const {
        return nameSpace.empty() ? nullptr : nameSpace.c_str();
    }
};

void PloxObjSetExtParamsRollBack(const Change& change, ObjLibError reason) {
    PLOXOBJ_LOG("Could not update storage profile for '%s': %s\n", change.id.v(),
                ObjLib_Err2String(reason));
    if (change.reverse == nullptr) {
        return;
    }
    const ObjLibError error = PloxObjSetMetadata(change.id, change.where(), change.reverse.get());
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Unable to revert Plox metadata for '%s': %s\n", change.id.v(),
                    ObjLib_Err2String(error));
    }
}

void PloxObjSetExtParamsCB(PloxLibTaskParams* task) {
    const std::unique_ptr<Change> change(static_cast<Change*>(task->completionData));
    const ObjLibError error = PloxLibToObjLibError(task->result);
    if (PloxObjFailed(error)) {
        PLOXOBJ_WARN("Unsuccessful, return value=%lu, containerId=%s, ploxId=%s, namespace=%s\n",
                     error, change->id.c(), change->id.v(), change->nameSpace.c_str());
        PloxObjSetExtParamsRollBack(*change, error);
    } else {
        PLOXOBJ_LOG("Successful, return value=%lu\n", error);
    }
    change->completion.function(change->completion.clientData, 0, 0, nullptr, error);
}

ObjLibError UpdateProfile(const PloxObjId& id, const char* policy, ObjProgress* progress) {
    PloxLibTaskParams task = PloxObjTask(progress);
    return PloxLibToObjLibError(PloxLib_UpdatePloxStorageProfile(id.c(), id.v(), policy, &task));
}

// --- The policy of a namespace, and of the objects that follow it

class NamespaceChange {
public:
    NamespaceChange(const char* uri, const PloxObjId& id)
        : mUri(uri), mId(id), mFolder(PloxObjGetNSPathFromUri(uri)) {}

    ObjLibError Run(const char* policy, ObjProgress* progress) {
        if (mFolder.empty()) {
            PLOXOBJ_LOG("Failed to acquire path for namespace '%s'\n", mUri);
            return OBJLIB_INVALID;
        }
        ObjLibError error = PloxObjReadNPM(mUri, &mMap);
        const bool hasMap = !PloxObjFailed(error);
        if (!hasMap && error != ObjLibFromErrno(ENOENT)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to acquire policy from NPM for '%s': %s (%lu).\n",
                caller, mUri, ObjLib_Err2String(error), error);
            return error;
        }
        mMapPolicy = mMap.policy;
        if (hasMap) {
            error = FindFormer();
            if (PloxObjFailed(error)) {
                return error;
            }
        }
        error = UpdateProfile(mId, policy, progress);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to update policy for namespace '%s': %s (%lu).\n",
                caller, mUri, ObjLib_Err2String(error), error);
            return error;
        }
        error = hasMap ? ChangeObjects(policy) : OBJLIB_SUCCESS;
        if (PloxObjFailed(error)) {
            RollBack();
        }
        return error;
    }

private:
    static constexpr const char* caller = "PloxObjUpdatePolicyForNamespace";

    // What to go back to.
    ObjLibError FindFormer() {
        mFormer = mMap.policy;
        if (!mFormer.empty()) {
            return OBJLIB_SUCCESS;
        }
        const ObjLibError error = Ask(&mFormer);
        return error == OBJLIB_UNSUPPORTED ? OBJLIB_SUCCESS : error;
    }

    ObjLibError Ask(std::string* policy) const {
        char* found = nullptr;
        const ObjLibError error = PloxObjGetPolicy(mUri, &found);
        const Owned<char> owned(found);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to acquire policy for namespace object '%s': %s "
                "*%lu)\n",
                caller, mUri, ObjLib_Err2String(error), error);
        }
        *policy = found == nullptr ? "" : found;
        return error;
    }

    ObjLibError Write() {
        const ObjLibError error = PloxObjWriteNPM(&mMap);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to write NPM for '%s': %s (%lu).\n", caller, mUri,
                ObjLib_Err2String(error), error);
        }
        return error;
    }

    ObjLibError ChangeObjects(const char* policy) {
        mMap.policy = policy;
        ObjLibError error = OBJLIB_SUCCESS;
        if (PloxObjAsksForNamespaceGroup(policy)) {  // which the array has chosen by now
            error = Ask(&mMap.policy);
        }
        if (!PloxObjFailed(error)) {
            error = Write();
        }
        std::vector<PloxObjNPMEntry> missing;
        for (const PloxObjNPMEntry& entry : mMap.entries) {
            if (PloxObjFailed(error)) {
                return error;
            }
            error = ChangeObject(entry, mMap.policy);
            if (error == ObjLibFromErrno(ENOENT)) {
                missing.push_back(entry);
                error = OBJLIB_SUCCESS;
            }
        }
        if (!PloxObjFailed(error) && !missing.empty()) {
            mMap.Close();
            for (const PloxObjNPMEntry& entry : missing) {
                PloxObjRemoveObjectFromNPM(mUri, entry.uri);
            }
        }
        return error;
    }

    ObjLibError ChangeObject(const PloxObjNPMEntry& entry, const std::string& policy) {
        PloxObjId id;
        ObjLibError error = PloxObjParseURI(entry.uri.c_str(), &id);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to get ploxId from Uri '%s': %s (%lu).\n", caller,
                entry.uri.c_str(), ObjLib_Err2String(error), error);
            return error;
        }
        PloxObjForgetMetadata(id.volume, mFolder.c_str());
        error = UpdateProfile(id, policy.c_str(), nullptr);
        if (!PloxObjFailed(error)) {
            mChanged.push_back(id);
        } else {
            Log("OBJLIB-PLOXOBJ : %s: Failed to update policy for object '%s': %s (%lu).\n", caller,
                entry.uri.c_str(), ObjLib_Err2String(error), error);
        }
        return error;
    }

    void RollBack() {
        mMap.policy = mMapPolicy;
        Write();
        if (mFormer.empty()) {
            return;  // there is nothing to go back to
        }
        ObjLibError error = UpdateProfile(mId, mFormer.c_str(), nullptr);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to rollback policy for namespace '%s': %s (%lu).\n",
                caller, mUri, ObjLib_Err2String(error), error);
        }
        for (const PloxObjId& id : mChanged) {
            error = UpdateProfile(id, mFormer.c_str(), nullptr);
            if (PloxObjFailed(error)) {
                Log("OBJLIB-PLOXOBJ : %s: Failed to rollback policy for '%s': %s (%lu).\n", caller,
                    id.v(), ObjLib_Err2String(error), error);
            }
        }
    }

    const char* mUri;
    const PloxObjId& mId;
    const std::string mFolder;
    PloxObjNPM mMap;
    std::string mMapPolicy;
    std::string mFormer;
    std::vector<PloxObjId> mChanged;
};

// Sees to what must be so before a volume gets a policy, which may be changed.
ObjLibError PreparePolicy(const Change& change, ObjClass objClass, const char* policy,
                          Owned<char>* changed) {
    if (policy == nullptr) {
        Log("OBJLIB-PLOXOBJ : %s: NULL policy passed.\n", "PloxObjSetExtParams");
        return OBJLIB_INVALID;
    }
    if (objClass == OBJ_CLASS_NAMESPACE) {
        return OBJLIB_SUCCESS;
    }
    if (change.nameSpace.empty()) {
        Log("OBJLIB-PLOXOBJ : %s: No namespace provided for Plox of class '%s'\n",
            "PloxObjSetExtParams", ObjLib_ObjClassToString(objClass));
        return OBJLIB_INVALID;
    }
    const PloxLibError forgotten = PloxObjForgetMetadata(change.id.volume, change.where());
    if (forgotten != PLOXLIB_SUCCESS) {
        return PloxLibToObjLibError(forgotten);
    }
    const ObjLibError error = PloxObjHandleRGInheritance(policy, objClass, change.where(), changed);
    if (PloxObjFailed(error)) {
        Log("OBJLIB-PLOXOBJ : %s: Failed to handle RG inheritance: %s (%lu).\n",
            "PloxObjSetExtParams", ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ApplyPolicy(std::unique_ptr<Change> change, const char* uri, ObjClass objClass,
                        const char* policy, ObjProgress* progress,
                        const ObjPolicyCompletion* completion) {
    ObjLibError error;
    if (objClass == OBJ_CLASS_NAMESPACE) {
        error = NamespaceChange(uri, change->id).Run(policy, progress);
    } else {
        change->task = PloxObjTask(progress);
        if (completion != nullptr && completion->function != nullptr) {
            change->completion = *completion;
            change->task.completion = PloxObjSetExtParamsCB;
            change->task.completionData = change.get();
        }
        Change* started = change.release();  // which the completion may free at once
        const PloxLibError answer = PloxLib_UpdatePloxStorageProfile(
            started->id.c(), started->id.v(), policy, &started->task);
        if (answer == PLOXLIB_TASK) {
            return OBJLIB_PENDING;
        }
        change.reset(started);
        error = PloxLibToObjLibError(answer);
    }
    if (PloxObjFailed(error)) {
        PloxObjSetExtParamsRollBack(*change, error);
    }
    return error;
}

}  // namespace

ObjLibError PloxObjSetExtParams(const char* uri, uint32_t mask, ObjExtParams* values,
                                void* progress, ObjPolicyCompletion* completion, MsgList**) {
    if (mask == 0) {
        PLOXOBJ_LOG("Invalid set param flags\n");
        return OBJLIB_INVALID;
    }
    auto change = std::make_unique<Change>();
    ObjLibError error = PloxObjParseURI(uri, &change->id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    const PloxObjId id = change->id;
    OwnedDDB metadata;
    error = PloxObjFetchMetadata(id, &metadata);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not acquire Plox metadata for plox %s \n", id.v());
        return error;
    }
    if (!PloxObjHas(metadata.get(), PLOX_KV_KEY_TYPE)) {
        PLOXOBJ_LOG("No type defined for Plox '%s'\n", id.v());
        return OBJLIB_INVALID;
    }
    const ObjClass objClass = PloxObjKVTypeToObjClass(metadata.get());
    change->nameSpace = PloxObjGet(metadata.get(), PLOX_KV_KEY_NAMESPACE);

    const OwnedDDB keys(values->keys == nullptr ? DDBCreate()
                                                : PloxLibMetaCache_DuplicatedDDB(values->keys));
    ReplacePlaceholder(metadata.get(), keys.get());
    const OwnedDDB update = ToUpdate(mask, keys.get(), metadata.get());
    const char* policy = values->policy;
    Owned<char> changed;
    if ((mask & setPolicy) != 0) {
        error = PreparePolicy(*change, objClass, policy, &changed);
        if (PloxObjFailed(error)) {
            return error;
        }
        policy = changed == nullptr ? policy : changed.get();
        DDBSet(update.get(), PLOX_KV_TYPE_PROFILE, "%s", policy);
    }
    const OwnedDDB changes = Changes(update.get(), metadata.get());
    if (changes->count != 0) {
        error = PloxObjSetMetadata(id, change->where(), changes.get());
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Could not update metadata for plox '%s': %s\n", id.v(),
                        ObjLib_Err2String(error));
            return error;
        }
        change->reverse = Reverse(changes.get(), metadata.get());
    }
    return (mask & setPolicy) == 0 ? OBJLIB_SUCCESS
                                   : ApplyPolicy(std::move(change), uri, objClass, policy,
                                                 static_cast<ObjProgress*>(progress), completion);
}
