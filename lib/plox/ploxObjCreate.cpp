// Creating and cloning virtual volumes, and giving one the contents of others.
//
// A volume is finished when its namespace has its lock file and, if it has the policy of the
// namespace, its entry in the placement map. One that can't be finished is deleted again.
#include <algorithm>
#include <cerrno>

#include "object/objLibInt.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibAbandoned.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"
#include "system/utilPath.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;

const char* AllocName(ObjAllocType allocType) {
    return allocType == OBJ_ALLOC_THIN ? "Thin" : "Thick";
}
// Relies on the order of the enumerators, with thick as the lowest given type and thin as the
// highest. Other values mean that the caller left the choice open.
bool IsAllocGiven(ObjAllocType allocType) {
    return allocType >= OBJ_ALLOC_THICK && allocType <= OBJ_ALLOC_THIN;
}

// After these the array wasn't asked, or nobody knows what it did.
bool IsAboutProfile(PloxLibError error) {
    // Decides about a second try and about blaming the profile. After a timeout, for instance, the
    // volume may exist all the same, and another try could make a second one.
    return error != PLOXLIB_SESSION_INVALID && error != PLOXLIB_TRANSPORT &&
           error != PLOXLIB_TIMEOUT && error != PLOXLIB_CANCELED;
}

const char* DefaultName(ObjClass objClass) {
    return objClass == OBJ_CLASS_SWAP         ? "swap"
           : objClass == OBJ_CLASS_QEBPERSIST ? "qebpersist"
                                              : "kelp";
}

// These classes get 1 MiB when asked for with size 0; others are refused in
// PloxObjDetermineSizeInMB.
bool MayBeEmpty(ObjClass objClass) {
    return objClass == OBJ_CLASS_SWAP || objClass == OBJ_CLASS_MEMORY ||
           objClass == OBJ_CLASS_SIDECAR || objClass == OBJ_CLASS_QEBPERSIST;
}

ObjLibError PloxObjDetermineSizeInMB(ObjCreateParams* params, uint64_t* sizeMB) {
    const ObjClass objClass = params->extParams->objClass;
    const char* name = ObjLib_ObjClassToString(objClass);
    if (params->size == 0) {
        if (!MayBeEmpty(objClass)) {
            PLOXOBJ_LOG(
                "Zero size requested for objType %s. Plox backend does not support zero sized "
                "objects\n",
                name);
            return OBJLIB_INVALID;
        }
        PLOXOBJ_LOG("received zero size %s Plox request. so using default value (%lu MB).\n", name,
                    uint64_t{1});
        // Changes the caller's parameters, so the size that was really used can be read from them
        // afterwards.
        params->size = mebibyte;
    }
    const ObjLibError error = PloxObjCheckSize(objClass, &params->size);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Requested size (%lu) is %s.\n", params->size,
                    params->size < mebibyte ? "less than 1 MB" : "not a MB multiple");
        return error;
    }
    // Leaves room for one more mebibyte, because rounding up below adds nearly that much to the
    // sum.
    if (params->extraSize > UINT64_MAX - mebibyte - params->size) {
        return ObjLib_MakeError(OBJLIB_PLOX, PLOXLIB_INVALID_SIZE);
    }
    // The extra size needn't be a multiple of 1 MiB. With 10 MiB and 4096 bytes extra, the volume
    // gets 11 MiB, and 1044480 bytes are logged as padding. The parameters keep their values.
    const uint64_t whole = params->size + params->extraSize;
    if (const uint64_t rest = whole % mebibyte) {
        Log("OBJLIB-PLOXOBJ : %s: Adding %lu bytes of padding to %s Plox\n", "PloxObjPadSize",
            mebibyte - rest, "redo-log");
    }
    *sizeMB = (whole + mebibyte - 1) / mebibyte;
    return OBJLIB_SUCCESS;
}

// What new volumes and clones have in common.
ObjLibError Describe(const ObjExtParams* ext, ObjAllocType allocType, const char* defaultName,
                     DDB* metadata) {
    // Everything here goes into the metadata only. Both callers run it before the array is asked
    // for a volume, so a failure leaves nothing to clean up.
    PloxObjMergeVmIds(ext->keys, nullptr, metadata);
    PloxObjDescribe(ext->keys, metadata);
    PloxObjCopySectorSizes(ext->keys, metadata, nullptr);
    PloxObjCopyKey(ext->keys, PloxObjExtParamKeyName(PLOXOBJ_FRIENDLY_NAME), metadata,
                   PLOX_KV_KEY_NAME, defaultName);
    DDBSet(metadata, PLOX_KV_KEY_ACCLOC_TYPE, "%u", allocType);
    const std::string folder = PloxObjParam(ext->keys, PLOXOBJ_DESCRIPTOR_PATH);
    // Stored in canonical form, so that the same folder isn't recorded under different spellings.
    // A path without one is refused.
    const Owned<char> canonical(Util_GetCanonicalPath(folder.c_str()));
    if (canonical == nullptr) {
        PLOXOBJ_LOG("Failed to get canonical path for %s\n", folder.c_str());
        return OBJLIB_INVALID;
    }
    DDBSet(metadata, PLOX_KV_KEY_NAMESPACE, "%s", canonical.get());
    return PloxObjClassToPloxKVMetadata(ext->objClass, metadata);
}

// The policy for a new volume. What it takes from its namespace it only has for this call.
class Policy {
public:
    // Borrows the parameters and changes their policy in place, so they must outlive this object.
    // The steps build on each other: TakeGroup, then Inherit, then AddRule.
    explicit Policy(ObjExtParams* ext) : mExt(ext) {}
    // Gives the parameters back without the inherited policy, so a later call with them doesn't
    // take it for one that the caller chose. A policy changed by TakeGroup stays.
    ~Policy() {
        if (mInherits) {
            free(mExt->policy);
            mExt->policy = nullptr;
        }
    }
    // A copy would free the inherited policy a second time.
    Policy(const Policy&) = delete;
    Policy& operator=(const Policy&) = delete;

    ObjLibError TakeGroup(const char* nameSpace) {
        Owned<char> changed;
        // Leaves changed null when the policy can stay as it is.
        const ObjLibError error =
            PloxObjHandleRGInheritance(mExt->policy, mExt->objClass, nameSpace, &changed);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to handle RG inheritance: %s (%lu).\n",
                "PloxObjSetPolicyAndCreate", ObjLib_Err2String(error), error);
        } else if (changed != nullptr) {
            // The old text is released with free, so the policy in the parameters must come from
            // malloc or be null. Unlike an inherited one, the new text remains there for the
            // caller.
            free(mExt->policy);
            mExt->policy = changed.release();
        }
        return error;
    }

    ObjLibError Inherit(const char* nameSpace) {
        if (!PloxObjClassInheritsPolicy(mExt->policy, mExt->objClass, nameSpace)) {
            return OBJLIB_SUCCESS;
        }
        const ObjLibError error = PloxObjInheritPolicy(nameSpace, mExt);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Failed to inherit the policy: %s (%lu)\n",
                "PloxObjSetPolicyAndCreate", ObjLib_Err2String(error), error);
            return error;
        }
        // Set only after success: the destructor frees the policy on the strength of it, and after
        // a failure the policy may still be the caller's.
        mInherits = true;
        return OBJLIB_SUCCESS;
    }

    // Has the policy say how the volume takes its space.
    ObjLibError AddRule(ObjAllocType allocType) {
        // Without a policy there is nothing to add a rule to; CreateVolume then picks a built-in
        // profile for the given type.
        if (mExt->policy == nullptr || !IsAllocGiven(allocType)) {
            return OBJLIB_SUCCESS;
        }
        // The text with the rule is kept beside the original instead of replacing it, so that a
        // second try can fall back on plain().
        mWithRule = PloxObjUpdatePolicyWithAllocType(mExt->policy, allocType, true);
        if (mWithRule == nullptr) {
            Log("OBJLIB-PLOXOBJ : %s: PloxObjUpdatePolicyWithAllocType failed \n",
                "PloxObjSetPolicyAndCreate");
            return OBJLIB_INVALID;
        }
        return OBJLIB_SUCCESS;
    }

    bool inherits() const {
        return mInherits;
    }
    bool hasRule() const {
        return mWithRule != nullptr;
    }
    const char* plain() const {
        return mExt->policy;
    }
    // Points into this object or into the parameters, so it mustn't be used after either is gone
    // or after another step has changed the policy.
    const char* text() const {
        return mWithRule == nullptr ? mExt->policy : mWithRule.get();
    }

private:
    ObjExtParams* mExt;
    bool mInherits = false;
    Owned<char> mWithRule;
};

// The array may not know what the rule asks for.
PloxLibError ExplainFailure(const char* operation, const Policy& policy, ObjAllocType allocType,
                            PloxLibError error) {
    // Without a rule, or when the array may not have judged the request at all, the error goes out
    // unchanged.
    if (!policy.hasRule() || !IsAboutProfile(error)) {
        return error;
    }
    Warning(
        "OBJLIB-PLOXOBJ : %s: %s Plox with AllocType %s failed with error: %s. Please check if "
        "Plox storage supports Zandor space efficiency capability.\n",
        "PloxObjSetPolicyAndCreate", operation, AllocName(allocType), PloxLib_Err2String(error));
    Warning("OBJLIB-PLOXOBJ : %s: Profile used : %s \n", "PloxObjSetPolicyAndCreate",
            policy.text());
    // Replaces the array's own error, which is only logged above. This also holds when the second
    // try without the rule failed.
    return PLOXLIB_OUT_OF_RESOURCE_EX;
}

// Nobody would know of the volume any more: what can't be deleted now is deleted later.
void DeleteUnfinished(const PloxObjId& id, ObjClass objClass, const char* nameSpace) {
    // Returns nothing, because callers report the error that made the volume useless and not that
    // of the cleanup.
    const PloxLibError error = PloxLib_DeletePlox(id.c(), id.v(), objClass == OBJ_CLASS_NAMESPACE);
    if (error != PLOXLIB_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: Unable to cleanup object on error:%s\n", "PloxObjCreate",
            PloxLib_Err2String(error));
        PloxLib_TrackAbandonedObject(nameSpace, id.v());
    }
}

// Gives a new volume its place in the namespace.
ObjLibError Settle(const PloxObjId& id, const char* nameSpace, bool inherits,
                   ObjAllocType allocType) {
    // Only a volume that took over the policy of its namespace belongs in the placement map. Fast
    // clones don't inherit here, so they are never listed.
    const bool isListed = inherits && PloxObjIsNamespaceDirPath(nameSpace);
    ObjLibError error =
        isListed ? PloxObjAddNewObjectToNPM(id, nameSpace, allocType) : OBJLIB_SUCCESS;
    if (PloxObjFailed(error)) {
        return error;
    }
    // Comes after the map entry, and so has to undo that entry when it fails. The caller then only
    // has the volume itself to delete.
    error = PloxObjBECreateLockFile(id.volume, nameSpace);
    if (PloxObjFailed(error) && isListed) {
        // The entry is found by the volume's URI. Whether its removal works isn't looked at; the
        // error of the lock file is what counts.
        const Owned<char> uri(PloxObjBuildURI(id));
        PloxObjRemoveObjectFromNPM(PloxObjGetNSObjUriFromPath(nameSpace), uri.get());
    }
    return error;
}

PloxLibError CreateVolume(const ObjExtParams* ext, const std::string& container, uint64_t sizeMB,
                          DDB* metadata, const Policy& policy, ObjProgress* progress,
                          std::string* volume) {
    // Read from the metadata, which must therefore be described before this is called.
    const std::string type = PloxObjGet(metadata, PLOX_KV_KEY_TYPE);
    // Excludes a rule, since that needs a policy and this needs none. At most one of the two
    // brings in the allocation type.
    const bool isBuiltIn = policy.plain() == nullptr && IsAllocGiven(ext->allocType);
    const bool isThin = ext->allocType == OBJ_ALLOC_THIN;
    // Held in a variable of its own because the call below only gets a pointer to its characters.
    const std::string builtIn = isBuiltIn ? PloxObjBuiltInProfile(isThin) : "";
    if (isBuiltIn) {
        PLOXOBJ_LOG("Adding %s profile for PloxType %s\n", isThin ? "THIN" : "THICK", type.c_str());
    }
    // Each try gets a fresh task, so no ID of a failed one is left in it. The volume's ID is
    // overwritten each time and is empty if the library gave none.
    const auto create = [&](const char* profile) {
        PloxLibTaskParams task = PloxObjTask(progress);
        const PloxLibError error =
            PloxLib_CreatePlox(container.c_str(), sizeMB, type.c_str(), profile, metadata, &task);
        // Takes over the ID whatever the result, so that a failed try doesn't leak it.
        const Owned<char> id(task.newId);
        *volume = id == nullptr ? "" : id.get();
        return error;
    };
    PloxLibError error = create(isBuiltIn ? builtIn.c_str() : policy.text());
    // Tries again without the allocation type if this code brought it in on its own: a built-in
    // profile gives way to none, an inherited policy to its plain text. A policy from the caller
    // isn't weakened; its failure is reported.
    if (error != PLOXLIB_SUCCESS && IsAboutProfile(error) &&
        (isBuiltIn || (policy.hasRule() && policy.inherits()))) {
        PLOXOBJ_WARN(
            "failed for PloxType %s with '%s'(%d) so retrying with no space efficiency injection "
            "\n",
            type.c_str(), PloxLib_Err2String(error), error);
        error = create(policy.plain());
    }
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Could not create PLOX :%s.\n", PloxLib_Err2String(error));
        return ExplainFailure("Create", policy, ext->allocType, error);
    }
    return PLOXLIB_SUCCESS;
}

ObjLibError PloxObjSetPolicyAndCreate(ObjCreateParams* params, uint64_t sizeMB,
                                      const char* nameSpace, DDB* metadata, PloxObjId* id) {
    ObjExtParams* ext = params->extParams;
    if (id->container.empty()) {
        PLOXOBJ_LOG("Not all the required parameters were provided\n");
        return OBJLIB_INVALID;
    }
    // Lives until the function returns, since Settle still needs to know whether the policy was
    // inherited.
    Policy policy(ext);
    ObjLibError error = policy.TakeGroup(nameSpace);
    // The group comes first, because Inherit looks at the policy that it may have changed. The
    // rule comes last, because it has to be added to whichever policy came out of that.
    if (!PloxObjFailed(error)) {
        error = policy.Inherit(nameSpace);
    }
    if (!PloxObjFailed(error)) {
        error = policy.AddRule(ext->allocType);
    }
    if (PloxObjFailed(error)) {
        return error;
    }
    // A null pointer tells PloxObjTask that nobody follows the progress.
    ObjProgress* progress = params->progress.isUsed != 0 ? &params->progress : nullptr;
    const PloxLibError created =
        CreateVolume(ext, id->container, sizeMB, metadata, policy, progress, &id->volume);
    if (created != PLOXLIB_SUCCESS) {
        return PloxLibToObjLibError(created);
    }
    // Checks the form only; the binary result isn't wanted. An ID that can't be converted is
    // treated like a failed settling, and the volume is deleted.
    if (!PloxLib_ConvertUUIDStrToBin(id->v(), nullptr)) {
        PLOXOBJ_WARN("Invalid object ID for plox:%s.\n", id->v());
        error = OBJLIB_INVALID;
    } else {
        error = Settle(*id, nameSpace, policy.inherits(), ext->allocType);
    }
    if (PloxObjFailed(error)) {
        // From the successful creation on, every failure passes through here. The ID stays in the
        // structure, but PloxObjCreate hands it on only after success.
        DeleteUnfinished(*id, ext->objClass, nameSpace);
    }
    return error;
}

// A volume that is there already, and was nobody's.
ObjLibError PloxObjImportUnmanagedObject(const char* uri, const char* nameSpace, DDB* metadata,
                                         PloxObjId* id) {
    if (id->container.empty()) {
        PLOXOBJ_LOG("Not all the required parameters were provided\n");
        return OBJLIB_INVALID;
    }
    PloxObjId existing;
    ObjLibError error = PloxObjParseURI(uri, &existing);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not acquire existing uuid!\n");
        return error;
    }
    // Only the ID of the volume comes from the URI. The container remains the one from the
    // parameters.
    id->volume = existing.volume;
    DDBSet(metadata, PLOX_KV_KEY_UNREFED_OBJ, "%s", "0");
    // Done before the lock file, so a volume whose metadata can't be written gets none.
    error = PloxObjSetMetadata(*id, nameSpace, metadata);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not update profile metadata for plox '%s': %s\n", id->v(),
                    ObjLib_Err2String(error));
        // Not deleted on failure, unlike a new volume: it existed before this call, and its
        // contents must survive.
        return error;
    }
    return PloxObjBECreateLockFile(id->volume, nameSpace);
}

void Replace(char** uri, const PloxObjId& id) {
    // The old string must come from malloc or be null. The new one belongs to the owner of the
    // parameters.
    free(*uri);
    *uri = PloxObjBuildURI(id);
}

// The contents of the volume are others now, which its device hasn't seen.
ObjLibError Finish(PloxObj* target, PloxLibError error) {
    // Done after a failure too, since the operation may have got part of the way. Cached bits and
    // the hint would otherwise still describe the earlier contents.
    PloxObjForgetAllocation(target);
    return PloxLibToObjLibError(error);
}

}  // namespace

ObjLibError PloxObjCreate(ObjCreateParams* params) {
    ObjExtParams* ext = params->extParams;
    uint64_t sizeMB = 0;
    // Runs for an import as well, although the result is used only for a new volume. An import
    // with a size that isn't accepted is therefore refused.
    ObjLibError error = PloxObjDetermineSizeInMB(params, &sizeMB);
    if (PloxObjFailed(error)) {
        return error;
    }
    const OwnedDDB metadata(DDBCreate());
    error = Describe(ext, ext->allocType, DefaultName(ext->objClass), metadata.get());
    if (PloxObjFailed(error)) {
        return error;
    }
    const std::string nameSpace = PloxObjParam(ext->keys, PLOXOBJ_DESCRIPTOR_PATH);
    PloxObjId id = {PloxObjParam(ext->keys, PLOXOBJ_CONTAINER), ""};
    // A given back-end text names an existing volume to take over. Without one, a volume is
    // created under the policy.
    error =
        ext->backEndText != nullptr
            ? PloxObjImportUnmanagedObject(ext->backEndText, nameSpace.c_str(), metadata.get(), &id)
            : PloxObjSetPolicyAndCreate(params, sizeMB, nameSpace.c_str(), metadata.get(), &id);
    // After a failure the caller's object ID stays as it was, so it never names a volume that was
    // deleted again.
    if (!PloxObjFailed(error)) {
        Replace(&params->objectID, id);
    }
    return error;
}

ObjLibError PloxObjCreateFinalize(const char* uri, void* params) {
    PloxObjId id;
    ObjLibError error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    const auto* ext = static_cast<const ObjExtParams*>(params);
    // Missing parameters count as a missing namespace and are refused just below, before any
    // metadata is touched.
    const std::string nameSpace =
        ext == nullptr ? "" : PloxObjParam(ext->keys, PLOXOBJ_DESCRIPTOR_PATH);
    if (nameSpace.empty()) {
        PLOXOBJ_LOG("Failed to acquire namespace for Plox '%s'\n", id.v());
        return OBJLIB_INVALID;
    }
    char* text = nullptr;
    PloxLib_GetUtcTimeString(&text);
    // Only takes over the string; text stays usable below for as long as this lives. If the time
    // couldn't be had, an empty value is written instead of failing.
    const Owned<char> now(text);
    const OwnedDDB update(DDBCreate());
    DDBSet(update.get(), PLOX_KV_KEY_CREATE_TIME, "%s", "");
    DDBSet(update.get(), PLOX_KV_KEY_CREATE_FINALIZE_TIME, "%s", now == nullptr ? "" : text);
    error = PloxObjSetMetadata(id, nameSpace.c_str(), update.get());
    if (PloxObjFailed(error)) {
        PLOXOBJ_WARN("Could not update metadata for plox '%s': %s\n", id.v(),
                     ObjLib_Err2String(error));
    }
    return error;
}

ObjLibError PloxObjClone(ObjLibObject* cloned, ObjCloneParams* params, ObjExtParams* ext) {
    // A reference into the open object, not a copy, so that object must stay open until the clone
    // is done.
    const PloxObjId& source = PloxObjOf(cloned)->id;
    const bool isFast = (params->flags & OBJ_CLONE_FAST) != 0;
    const std::string nameSpace = PloxObjParam(ext->keys, PLOXOBJ_DESCRIPTOR_PATH);
    PloxObjId id = {PloxObjParam(ext->keys, PLOXOBJ_CONTAINER), ""};
    if (id.container.empty() || nameSpace.empty()) {
        PLOXOBJ_LOG("One of dest container or desc path not specified for '%s' %s.\n", source.v(),
                    source.c());
        return OBJLIB_INVALID;
    }
    if ((params->flags & OBJ_CLONE_UNMANAGED) != 0) {
        PLOXOBJ_LOG("Unmanaged clones are not supported.\n");
        return OBJLIB_UNSUPPORTED;
    }
    // The fast clone call below takes only the container of the source, so another target could
    // not be honoured.
    if (isFast && id.container != source.container) {
        PLOXOBJ_LOG("Fast clone specifies different container for '%s' %s to  %s. \n", source.v(),
                    source.c(), id.c());
        return OBJLIB_INVALID;
    }
    Policy policy(ext);
    ObjLibError error = policy.TakeGroup(nameSpace.c_str());
    // A fast clone uses the policy from the parameters, at most changed by TakeGroup. With neither
    // inheritance nor rule, its errors also pass through ExplainFailure unchanged.
    if (!PloxObjFailed(error) && !isFast) {
        error = policy.Inherit(nameSpace.c_str());
    }
    if (!PloxObjFailed(error) && !isFast) {
        error = policy.AddRule(params->allocType);
    }
    const OwnedDDB metadata(DDBCreate());
    if (!PloxObjFailed(error)) {
        error = Describe(ext, params->allocType, "kelp-clone", metadata.get());
    }
    if (PloxObjFailed(error)) {
        return error;
    }
    if (ext->backEndByte != 0) {
        DDBSet(metadata.get(), PLOX_KV_KEY_FLAGS, "%s", "1");
    }
    // Only a fast clone records where it came from. A full one may be in another container and
    // gets no parent keys.
    if (isFast) {
        DDBSet(metadata.get(), PLOX_KV_KEY_PARENT, "%s", source.v());
        DDBSet(metadata.get(), PLOX_KV_KEY_PARENT_CONTAINER, "%s", source.c());
    }
    PloxLibTaskParams task = PloxObjTask(&params->progress);
    const PloxLibError answer =
        isFast ? PloxLib_FastClonePlox(source.c(), source.v(), policy.text(), metadata.get(), &task)
               : PloxLib_ClonePlox(source.c(), source.v(), id.c(), policy.text(), metadata.get(),
                                   &task);
    // Owned before the answer is examined, so the early return on an error releases it too.
    const Owned<char> newId(task.newId);
    if (answer != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Could not clone the object '%s' error %s.\n", source.v(),
                    PloxLib_Err2String(answer));
        // The policy must still be alive here, because the explanation prints the profile that was
        // used.
        return PloxLibToObjLibError(ExplainFailure("Clone", policy, params->allocType, answer));
    }
    // Success without an ID can't be cleaned up, since nothing names the volume to delete. It is
    // reported as an I/O error.
    if (newId == nullptr) {
        PLOXOBJ_LOG("Object clone for '%s' returned null UUID.\n", source.v());
        return ObjLibFromErrno(EIO);
    }
    id.volume = newId.get();
    // The array has the clone now, so from here on a failure has to delete it, as in
    // PloxObjSetPolicyAndCreate.
    error = Settle(id, nameSpace.c_str(), policy.inherits(), params->allocType);
    if (PloxObjFailed(error)) {
        DeleteUnfinished(id, ext->objClass, nameSpace.c_str());
        return error;
    }
    Replace(&params->objectID, id);
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjRevertSnapshot(ObjLibObject* reverted, ObjLibObject* snapshot,
                                  uint64_t progress) {
    PloxObj* object = PloxObjOf(reverted);
    const PloxObjId& source = PloxObjOf(snapshot)->id;
    // The library call takes a single container for both volumes, so they have to share it.
    if (object->id.container != source.container) {
        PLOXOBJ_LOG("Parent and child not in the same container.\n");
        return OBJLIB_INVALID;
    }
    // The progress arrives as an integer that holds the address of an ObjProgress.
    PloxLibTaskParams task = PloxObjTask(reinterpret_cast<ObjProgress*>(progress));
    const PloxLibError error =
        PloxLib_RevertPlox(object->id.c(), object->id.v(), source.v(), &task);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Could not revert the object '%s' from '%s'.\n", object->id.v(), source.v());
    }
    // Reached after success and failure alike, so that the reverted volume is never judged by its
    // old bitmap.
    return Finish(object, error);
}

ObjLibError PloxObjCopyDiffs(ObjLibObject* target, ObjLibObject* first, ObjLibObject* second,
                             uint64_t progress) {
    PloxObj* object = PloxObjOf(target);
    const PloxObjId& source = PloxObjOf(first)->id;
    const PloxObjId& base = PloxObjOf(second)->id;
    PloxLibTaskParams task = PloxObjTask(reinterpret_cast<ObjProgress*>(progress));
    // Brings what differs between the base and the source into the target. The one container that
    // is passed is the target's.
    const PloxLibError error =
        PloxLib_CopyDiffsToPlox(object->id.c(), source.v(), base.v(), object->id.v(), &task);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Could not copy diffs between '%s' and '%s' to '%s': %s(%lu)\n", source.v(),
                    base.v(), object->id.v(), PloxLib_Err2String(error),
                    PloxLibToObjLibError(error));
    }
    // Only the target's knowledge is dropped; the other two volumes are merely named as sources.
    return Finish(object, error);
}
