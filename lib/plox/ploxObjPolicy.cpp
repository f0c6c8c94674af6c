// The storage policies of virtual volumes and namespaces.
//
// The provider of the array edits them: how much space a volume takes at once, and to which
// replication group it belongs.
#include <strings.h>

#include <cerrno>

#include "io/file.h"
#include "io/filePath.h"
#include "object/objLibInt.h"
#include "plox/ploxLibChecks.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibProfile.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxObjInt.h"

namespace {

// Finds the storage policy that applies to a volume and adjusts policies before they are used.
// Policies are read from a volume, from a container's default or from a namespace, where the
// namespace's own map goes before its object. Changes and group queries go through Edit, which has
// the storage profile library run commands on the policy text and returns its result. Inheritance
// builds on both: an object can take over the whole policy of its namespace, or only its
// replication group.
constexpr char automaticGroup[] = "ffffffff-ffff-ffff-ffff-ffffffffffff";
// Indexed by the type of a command, for the log, so the order has to follow the enumeration of
// PloxLibSPMCommand types.
constexpr const char* commandNames[] = {"InvalidCmd",
                                        "SpaceEfficiencyThin",
                                        "SpaceEfficiencyThick",
                                        "GetIdAndGenNumber",
                                        "GetReplicationDeviceId",
                                        "SetReplicationDeviceId",
                                        "SpaceEfficiencyOverride "};
// Indexed by PloxLibSPMStatus and bound to its order in the same way.
constexpr const char* statusNames[] = {"SUCCESS", "FAILURE", "EXIST_WITH_DIFF", "EXIST_WITH_MATCH",
                                       "DISABLED"};

using OwnedSPMResult =
    std::unique_ptr<PloxLibSPMResult, PloxRecordDeleter<PloxLib_CleanupSPMResult>>;

// NULL when the first command failed; what became of the others doesn't count.
OwnedSPMResult Edit(const char* caller, const char* policy, const PloxLibSPMCommand* commands,
                    uint32_t count) {
    // Takes at least one command, since the name for the log and the status come from the first.
    PloxLibSPMResult* told = nullptr;
    const bool isDone = PloxLib_StorageProfileManipulate(policy, commands, count, &told);
    // Wrapped before anything is checked, so that the result is freed on the failing paths too.
    OwnedSPMResult result(told);
    const char* name = commandNames[commands->type];
    // Even a call that reports success counts as failed without entries, because the callers read
    // the first one unchecked.
    if (result == nullptr || result->count == 0) {
        Log("OBJLIB-PLOXOBJ : %s: Policy Manipulation for cmd '%s' failed with empty result\n",
            caller, name);
        return nullptr;
    }
    const PloxLibSPMStatus status = result->entries->status;
    // Both signs of failure are needed to give up here. Any other status of the first command is
    // left to the caller, as PloxObjUpdatePolicyWithAllocType shows.
    if (!isDone && status == PLOXLIB_SPM_FAILURE) {
        Log("OBJLIB-PLOXOBJ : %s: Policy Manipulation for cmd '%s' failed with Status '%s'\n",
            caller, name, statusNames[status]);
        return nullptr;
    }
    return result;
}

// An empty text stands for a failed query as well as for a policy without a group. The value is
// copied into the string before the result that holds it is freed.
std::string PloxObjGetDeviceGroupId(const char* policy) {
    const PloxLibSPMCommand command = {.type = PLOXLIB_SPM_GET_REPLICATION_GROUP};
    const OwnedSPMResult result = Edit(__func__, policy, &command, 1);
    return result == nullptr || result->entries->value == nullptr ? "" : result->entries->value;
}

// Classes not named here, virtual disks among them, get the default policy for data.
const char* TypeOfDefault(ObjClass objClass) {
    switch (objClass) {
        case OBJ_CLASS_SWAP:
            return PLOX_KV_VALUE_TYPE_SWAP;
        case OBJ_CLASS_QEBPERSIST:
            return PLOX_KV_VALUE_TYPE_OTHER;
        case OBJ_CLASS_NAMESPACE:
            return PLOX_KV_VALUE_TYPE_META;
        default:
            return PLOX_KV_VALUE_TYPE_DATA;
    }
}

}  // namespace

ObjLibError PloxObjGetPolicy(const char* uri, char** policy) {
    PloxObjId id;
    const ObjLibError parsed = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(parsed)) {
        PLOXOBJ_LOG("Failed to parse URI for object '%s': %s (%lu).\n", uri,
                    ObjLib_Err2String(parsed), parsed);
        return parsed;
    }
    // A query for a single volume that can fail twice: as a call, and for the volume itself in
    // `info.error`. The second is looked at only when the call went well.
    PloxLibQueryPolicyInfo info = {.ploxId = id.v()};
    PloxLibError error = PloxLib_QueryPolicy(id.c(), 1, &info);
    if (error == PLOXLIB_SUCCESS) {
        error = info.error;
    }
    // Owned at once, so that a policy that came along with an error is freed. The caller's pointer
    // is written only on success, so it should be set to NULL beforehand.
    Owned<char> found(info.policy);
    if (error == PLOXLIB_SUCCESS) {
        *policy = found.release();
    }
    return PloxLibToObjLibError(error);
}

ObjLibError PloxObjGetDefaultPolicy(const char* path, ObjClass objClass, char** policy) {
    *policy = nullptr;
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        Log("OBJLIB-PLOXOBJ : Failed to get full path for '%s'\n", path);
        return OBJLIB_INVALID;
    }
    char* directory;
    // Only the folder matters, as the default policy belongs to the container that the folder is
    // in.
    File_GetPathName(full.get(), &directory, nullptr);
    const Owned<char> folder(directory);
    if (directory == nullptr || *directory == '\0') {
        Log("OBJLIB-PLOXOBJ : Failed to get the base path for '%s'\n", path);
        return OBJLIB_INVALID;
    }
    const Owned<char> container(PloxLib_GetContainerIDByPath(directory));
    // No container means no default policy, which isn't an error: the caller gets success with a
    // NULL policy and has to expect that pair.
    if (container == nullptr) {
        Log("OBJLIB-PLOXOBJ : Failed to get Plox container ID for '%s'\n", path);
        return OBJLIB_SUCCESS;
    }
    const PloxLibError error =
        PloxLib_GetDefaultProfile(container.get(), TypeOfDefault(objClass), policy);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("could not get policy: %s (0x%x)\n", PloxLib_Err2String(error), error);
    }
    return PloxLibToObjLibError(error);
}

ObjLibError PloxObjGetPolicyForNS(const std::string& nameSpaceUri, Owned<char>* policy) {
    {
        // The policy recorded in the namespace's map is preferred. A missing map, an empty policy
        // in it or a failed read all lead on to the policy of the namespace object; only the
        // failed read is logged.
        PloxObjNPM map;
        const ObjLibError error = PloxObjReadNPM(nameSpaceUri, &map);
        if (PloxObjFailed(error) && error != ObjLibFromErrno(ENOENT)) {
            PLOXOBJ_LOG("Failed to acquire policy from NPM for '%s': %s (%lu).\n",
                        nameSpaceUri.c_str(), ObjLib_Err2String(error), error);
        } else if (!map.policy.empty()) {
            // Copied, because the map is gone at the end of this block.
            policy->reset(UtilSafeStrdup0(map.policy.c_str()));
            return OBJLIB_SUCCESS;
        }
    }
    // Stays NULL if the query fails, so the reset below then clears the caller's policy.
    char* found = nullptr;
    const ObjLibError error = PloxObjGetPolicy(nameSpaceUri.c_str(), &found);
    policy->reset(found);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to acquire policy for namespace object '%s': %s *%lu)\n",
                    nameSpaceUri.c_str(), ObjLib_Err2String(error), error);
    }
    return error;
}

// True only if no policy was given, the path lies in a namespace and the class isn't among those
// listed below. A class added later inherits unless it is listed.
bool PloxObjClassInheritsPolicy(const char* policy, ObjClass objClass, const char* path) {
    if (policy != nullptr || path == nullptr) {
        return false;
    }
    if (!PloxObjIsPathPloxNamespace(path)) {
        PLOXOBJ_LOG("Path '%s' is not a Plox namespace, cannot inherit policy.\n", path);
        return false;
    }
    switch (objClass) {
        case OBJ_CLASS_VDISK:
        case OBJ_CLASS_NAMESPACE:
        case OBJ_CLASS_SWAP:
        case OBJ_CLASS_DIGEST:
        case OBJ_CLASS_QEBPERSIST:
            return false;
        default:
            return true;
    }
}

ObjLibError PloxObjInheritPolicy(const char* path, ObjExtParams* params) {
    const std::string owner = PloxObjGetNSObjUriFromPath(path);
    if (owner.empty()) {
        return OBJLIB_INVALID;
    }
    Owned<char> policy;
    const ObjLibError error = PloxObjGetPolicyForNS(owner, &policy);
    // Where policies aren't supported there is nothing to inherit, so the object goes on with the
    // policy it has, if any.
    if (error == OBJLIB_UNSUPPORTED) {
        return OBJLIB_SUCCESS;
    }
    // The old policy is freed only once the new one is there; on an error the parameters keep what
    // they had. Ownership passes to `params`, whose policy is released with free.
    if (!PloxObjFailed(error)) {
        free(params->policy);
        params->policy = policy.release();
    }
    return error;
}

// A group ID of all f's is the request to use the namespace's group. Case is ignored, and a policy
// without a group, or one that can't be read, compares as empty and gives false.
bool PloxObjAsksForNamespaceGroup(const char* policy) {
    return strcasecmp(PloxObjGetDeviceGroupId(policy).c_str(), automaticGroup) == 0;
}

ObjLibError PloxObjHandleRGInheritance(const char* policy, ObjClass objClass, const char* nameSpace,
                                       Owned<char>* changed) {
    // The question to the policy comes last, since it needs a run of the profile library. When any
    // condition fails the call succeeds without touching `changed`, so the caller has to keep
    // using its own policy.
    if ((objClass != OBJ_CLASS_VDISK && objClass != OBJ_CLASS_DIGEST) || policy == nullptr ||
        nameSpace == nullptr || !PloxObjIsPathPloxNamespace(nameSpace) ||
        !PloxObjAsksForNamespaceGroup(policy)) {
        return OBJLIB_SUCCESS;
    }
    const std::string owner = PloxObjGetNSObjUriFromPath(nameSpace);
    if (owner.empty()) {
        return OBJLIB_INVALID;
    }
    Owned<char> ownersPolicy;
    const ObjLibError error = PloxObjGetPolicyForNS(owner, &ownersPolicy);
    if (PloxObjFailed(error)) {
        return error;
    }
    const std::string group =
        ownersPolicy == nullptr ? "" : PloxObjGetDeviceGroupId(ownersPolicy.get());
    // The request can't be met if the namespace has no policy or its policy names no group, and
    // leaving the marker in place would pass on an ID that is no real group.
    if (group.empty()) {
        PLOXOBJ_LOG(
            "Auto-RG specified for an object associated with a namespace object ('%s') that does "
            "not have replication enabled!\n",
            owner.c_str());
        return OBJLIB_UNSUPPORTED;
    }
    // The command only points to the text of `group`, which therefore has to live until Edit
    // returns.
    const PloxLibSPMCommand command = {.type = PLOXLIB_SPM_SET_REPLICATION_GROUP,
                                       .parameter = group.c_str()};
    const OwnedSPMResult result = Edit("PloxObjSetDeviceGroupId", policy, &command, 1);
    if (result == nullptr || result->profile == nullptr) {
        PLOXOBJ_LOG("Failed to inject device group ID '%s' into policy\n", group.c_str());
        return OBJLIB_UNKNOWN;
    }
    PLOXOBJ_LOG("Auto-RG specified, inheriting device group Id '%s' from namespace '%s'.\n",
                group.c_str(), owner.c_str());
    // The profile is taken out of the result and replaced by NULL, so that the result's cleanup
    // doesn't free what the caller now owns.
    changed->reset(std::exchange(result->profile, nullptr));
    return OBJLIB_SUCCESS;
}

// Every type other than OBJ_ALLOC_THIN asks for thick. The override command is second in the
// array, so a count of 1 leaves it out and a count of 2 sends both.
Owned<char> PloxObjUpdatePolicyWithAllocType(const char* policy, ObjAllocType allocType,
                                             bool mayOverride) {
    const PloxLibSPMCommand commands[] = {
        {.type = allocType == OBJ_ALLOC_THIN ? PLOXLIB_SPM_THIN : PLOXLIB_SPM_THICK},
        {.type = PLOXLIB_SPM_ALLOW_OVERRIDE}};
    const OwnedSPMResult result = Edit(__func__, policy, commands, mayOverride ? 2 : 1);
    if (result == nullptr) {
        return nullptr;
    }
    const PloxLibSPMStatus status = result->entries->status;
    const char* name = commandNames[commands->type];
    // The policy already states a different space efficiency, so the caller gets NULL in place of
    // a changed policy. Other statuses that Edit lets through, such as a match with what is there,
    // are logged and the profile is still returned.
    if (status == PLOXLIB_SPM_EXISTS_DIFFERENT) {
        PLOXOBJ_LOG("Policy Manipulation for cmd '%s' failed with Status '%s'\n", name,
                    statusNames[status]);
        return nullptr;
    }
    if (status != PLOXLIB_SPM_SUCCESS) {
        PLOXOBJ_LOG("IGNORING status '%s' returned for Policy Manipulation cmd '%s'\n",
                    statusNames[status], name);
    }
    // Also NULL when the result carries no profile, so the caller has to check it even after a
    // successful edit.
    return Owned<char>(std::exchange(result->profile, nullptr));
}
