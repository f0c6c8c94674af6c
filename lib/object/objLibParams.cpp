// Extended parameters of objects, policies and what depends on an object's class.
#include <stdlib.h>
#include <string.h>

#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileVolume.h"
#include "object/objLib.h"
#include "object/objLibInt.h"
#include "platform/log.h"
#include "system/msgList.h"

namespace {

// A record that isn't finished yet.
struct ParamsDeleter {
    void operator()(ObjExtParams* params) const {
        ObjLib_FreeExtParams(&params);
    }
};
using Params = std::unique_ptr<ObjExtParams, ParamsDeleter>;

Params NewParams() {
    Params params(static_cast<ObjExtParams*>(UtilSafeCalloc0(1, sizeof(ObjExtParams))));
    params->keys = DDBCreate();
    return params;
}

template <typename Slot>
Slot Operation(ObjType type, Slot ObjLibBEInterface::*slot) {
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    return interface == nullptr ? nullptr : interface->*slot;
}

bool ClassAllowed(const char* path, DDB* keys, ObjClass objClass, ObjType type) {
    bool valid;
    return ObjLib_ObjClassValidForBackendByPath(path, keys, objClass, type, &valid) ==
               OBJLIB_SUCCESS &&
           valid;
}

ObjLibError ObjLibGetExtParamsInt(const char* objectID, uint64_t flags, ObjExtParams* params) {
    if (objectID == nullptr) {
        return OBJLIB_INVALID_OBJID;
    }
    params->objType = ObjLibTypeOfID(objectID);
    params->keys = DDBCreate();
    const auto GetExtParams = Operation(params->objType, &ObjLibBEInterface::GetExtParams);
    const ObjLibError error =
        GetExtParams == nullptr ? OBJLIB_SUCCESS : GetExtParams(objectID, flags, params);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s : Failed to get ext params : %s (%lu)\n", "ObjLibGetExtParamsInt",
            ObjLib_Err2String(error), error);
        DDBDestroy(params->keys);
        params->keys = nullptr;
    }
    return error;
}

// Where a disk lives, for deciding whether it keeps its policy.
Owned<char> Location(const char* path, ObjType type, bool mayBeMissing) {
    if (path == nullptr) {
        return nullptr;
    }
    if (type != OBJ_TYPE_BREL) {
        return Owned<char>(File_GetUniqueFileSystemID(path));
    }
    char* root;
    ObjLib_PathToVCFSRoot(path, mayBeMissing, &root);
    return Owned<char>(root);
}

}  // namespace

ObjLibError ObjLib_CreateExtParams(const char* path, ObjType type, ObjClass objClass,
                                   ObjAllocType allocType, const char* policy, DDB* extraKeys,
                                   ObjExtParams** result) {
    constexpr const char* caller = "ObjLib_CreateExtParams";
    if (result != nullptr) {
        *result = nullptr;
    }
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (result == nullptr) {
        Log("OBJLIB-LIB: %s: Invalid parameters.\n", caller);
        return OBJLIB_INVALID;
    }
    if (!ObjLib_IsTypeValid(type)) {
        Log("OBJLIB-LIB: %s: Invalid object type.\n", caller);
        return OBJLIB_INVALID;
    }
    if (!ClassAllowed(path, extraKeys, objClass, type)) {
        Log("OBJLIB-LIB: %s: Invalid object class.\n", caller);
        return OBJLIB_INVALID;
    }
    Params params = NewParams();
    params->objType = type;
    params->objClass = objClass;
    params->allocType = allocType;
    params->backEndNumbers[0] = params->backEndNumbers[1] = -1;
    params->path = UtilSafeStrdup0(path);
    params->policy = UtilSafeStrdup0(policy);
    if (const auto Complete = Operation(type, &ObjLibBEInterface::CreateExtParams)) {
        const ObjLibError error = Complete(path, extraKeys, params.get());
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-LIB: %s : Failed to set params in the backend : %s %lu\n", caller,
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    *result = params.release();
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_GetExtParams(const char* objectID, uint64_t flags, ObjExtParams** params) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    Params found(static_cast<ObjExtParams*>(UtilSafeCalloc0(1, sizeof(ObjExtParams))));
    found->objClass = OBJ_CLASS_GENERIC;
    const ObjLibError error = ObjLibGetExtParamsInt(objectID, flags, found.get());
    *params = error == OBJLIB_SUCCESS ? found.release() : nullptr;
    return error;
}

ObjLibError ObjLib_GetExtParamsEx(const char* objectID, uint64_t flags, ObjExtParams** params) {
    if (params == nullptr || *params == nullptr) {
        return OBJLIB_INVALID;
    }
    return ObjLibGetState() == nullptr ? OBJLIB_NOT_INITED
                                       : ObjLibGetExtParamsInt(objectID, flags, *params);
}

ObjLibError ObjLib_CopyExtParams(const ObjExtParams* source, ObjExtParams** destination) {
    if (destination != nullptr) {
        *destination = nullptr;
    }
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (source == nullptr || destination == nullptr) {
        return OBJLIB_INVALID;
    }
    Params copy = NewParams();
    copy->policy = UtilSafeStrdup0(source->policy);
    copy->objType = source->objType;
    copy->objClass = source->objClass;
    copy->allocType = source->allocType;
    copy->sparse = source->sparse;
    copy->backEndNumbers[0] = source->backEndNumbers[0];
    copy->backEndNumbers[1] = source->backEndNumbers[1];
    copy->backEndText = UtilSafeStrdup0(source->backEndText);
    copy->backEndFlags = source->backEndFlags;
    copy->backEndByte = source->backEndByte;
    copy->backEndLong = source->backEndLong;
    if (const auto Copy = Operation(source->objType, &ObjLibBEInterface::CopyExtParams)) {
        const ObjLibError error = Copy(source, copy.get());
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-LIB: %s : Failed to copy obj params : %s (%lu)\n", "ObjLib_CopyExtParams",
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    *destination = copy.release();
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_CloneExtParams(const ObjExtParams* source, const char* sourcePath,
                                  const char* destinationPath, ObjType destinationType,
                                  ObjClass destinationClass, const char* policy, DDB* keys,
                                  uint32_t flags, ObjExtParams** result) {
    constexpr const char* caller = "ObjLib_CloneExtParams";
    constexpr uint32_t objectOnly = 2;
    if (result != nullptr) {
        *result = nullptr;
    }
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (result == nullptr || source == nullptr ||
        !ClassAllowed(destinationPath, keys, destinationClass, destinationType)) {
        return OBJLIB_INVALID;
    }
    if ((flags & objectOnly) != 0 && (sourcePath != nullptr || destinationPath != nullptr)) {
        Log("OBJLIB-LIB: %s: File names and object only clone cannot be combined.\n", caller);
        return OBJLIB_INVALID;
    }
    Params params = NewParams();
    params->objType = destinationType;
    params->objClass = destinationClass;
    params->policy = UtilSafeStrdup0(policy);

    // A disk that stays where it is keeps its policy.
    if (policy == nullptr && source->objType == destinationType) {
        bool stays = (flags & objectOnly) != 0;
        if (!stays) {
            const Owned<char> from = Location(sourcePath, destinationType, false);
            const Owned<char> to = Location(destinationPath, destinationType, true);
            if (from == nullptr || to == nullptr) {
                Log("OBJLIB-LIB: %s: Failed to get the file system unique id.\n", caller);
                return OBJLIB_INVALID;
            }
            stays = strcmp(from.get(), to.get()) == 0;
        }
        if (stays) {
            params->policy = UtilSafeStrdup0(source->policy);
        }
    }
    if (const auto Clone = Operation(destinationType, &ObjLibBEInterface::CloneExtParams)) {
        Owned<char> full;
        if (destinationPath != nullptr && *destinationPath == '.') {
            full.reset(File_FullPath(destinationPath));
            destinationPath = full.get();
        }
        const ObjLibError error = Clone(source, destinationPath, keys, flags, params.get());
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-LIB: %s : Failed to clone params in the backend : %s %lu\n", caller,
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    *result = params.release();
    return OBJLIB_SUCCESS;
}

void ObjLib_FreeExtParams(ObjExtParams** freed) {
    if (ObjLibGetState() == nullptr || freed == nullptr || *freed == nullptr) {
        return;
    }
    ObjExtParams* params = *freed;
    *freed = nullptr;
    free(params->policy);
    free(params->backEndText);
    free(params->path);
    if (const auto Free = Operation(params->objType, &ObjLibBEInterface::FreeExtParams)) {
        Free(params);
    }
    DDBDestroy(params->keys);
    free(params);
}

ObjLibError ObjLib_SetExtParams(const char* objectID, uint32_t mask, ObjExtParams* values,
                                void* argument, ObjPolicyCompletion* completion,
                                MsgList** messages) {
    MsgList* own = nullptr;
    ObjLibError error = OBJLIB_UNSUPPORTED;
    if (ObjLibGetState() == nullptr) {
        error = OBJLIB_NOT_INITED;
    } else if (objectID == nullptr) {
        error = OBJLIB_INVALID_OBJID;
    } else if (values == nullptr || mask == 0) {
        error = OBJLIB_INVALID;
    } else if (const auto Set =
                   Operation(ObjLibTypeOfID(objectID), &ObjLibBEInterface::SetExtParams)) {
        Log_Level(11,
                  "OBJLIB-LIB:  %s Set params to object '%s', flags: %d, policy: %s, objType: %d, "
                  "objClass: %d, allocType: %d, isSparse: %d.\n",
                  "ObjLib_SetExtParams", objectID, mask, values->policy, values->objType,
                  values->objClass, values->allocType, values->sparse);
        error = Set(objectID, mask, values, argument, completion, &own);
    }
    // Once the completion may have been called, its record may be gone.
    if (error != OBJLIB_PENDING && error != OBJLIB_QUEUED && completion != nullptr &&
        completion->function != nullptr) {
        completion->function(completion->clientData, 0, 0, own, error);
        MsgList_Free(own);
        return OBJLIB_PENDING;
    }
    MsgList_AppendMsgList(messages, own);
    return error;
}

ObjLibError ObjLib_SetPolicyWithObjClass(const char* objectID, const char* policy,
                                         ObjClass objClass, void* argument,
                                         ObjPolicyCompletion* completion, MsgList** messages) {
    const Owned<char> copy(UtilSafeStrdup0(policy));
    ObjExtParams values = {};
    values.policy = copy.get();
    values.objClass = objClass;
    return ObjLib_SetExtParams(objectID, 1, &values, argument, completion, messages);
}

ObjLibError ObjLib_SetPolicy(const char* objectID, const char* policy, void* argument,
                             ObjPolicyCompletion* completion, MsgList** messages) {
    return ObjLib_SetPolicyWithObjClass(objectID, policy, OBJ_CLASS_INVALID, argument, completion,
                                        messages);
}

ObjLibError ObjLib_GetPolicy(const char* objectID, char** policy) {
    if (ObjLibGetState() != nullptr && (objectID == nullptr || policy == nullptr)) {
        Log("OBJLIB-LIB: %s: Invalid %s\n", "ObjLib_GetPolicy",
            objectID == nullptr ? "objectID" : "policy");
        return OBJLIB_INVALID;
    }
    return ObjLibCallByID(objectID, &ObjLibBEInterface::GetPolicy, objectID, policy);
}

ObjLibError ObjLib_GetDefaultPolicy(const char* path, ObjType type, ObjClass objClass,
                                    char** policy) {
    constexpr const char* caller = "ObjLibGetDefaultPolicy";
    if (policy != nullptr) {
        *policy = nullptr;
    }
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    const char* invalid = policy == nullptr || path == nullptr              ? "parameters"
                          : !ObjLib_IsTypeValid(type)                       ? "object type"
                          : !ObjLib_ObjClassValidForBackend(objClass, type) ? "object class"
                                                                            : nullptr;
    if (invalid != nullptr) {
        Log("OBJLIB-LIB: %s: Invalid %s.\n", caller, invalid);
        return OBJLIB_INVALID;
    }
    const auto Get = Operation(type, &ObjLibBEInterface::GetDefaultPolicy);
    const ObjLibError error = Get == nullptr ? OBJLIB_SUCCESS : Get(path, objClass, policy);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s: Failed to get default policy for path - %s, type - %s  and class - "
            "%s : %s %lu\n",
            caller, path, ObjLib_Type2Str(type), ObjLib_ObjClassToString(objClass),
            ObjLib_Err2String(error), error);
        *policy = nullptr;
    }
    return error;
}

ObjLibError ObjLib_UpdateVmId(const char* sourceID, const char* destinationID) {
    constexpr const char* caller = "ObjLib_UpdateVmId";
    auto failed = [&](const char* what, ObjLibError error) {
        Log("OBJLIB-LIB:  %s: Failed to get %s, source '%s', destination '%s' err: %s\n", caller,
            what, sourceID, destinationID, ObjLib_Err2String(error));
        return error;
    };
    ObjExtParams* found;
    ObjLibError error = ObjLib_GetExtParams(sourceID, 0, &found);
    if (error != OBJLIB_SUCCESS) {
        return failed("extent param of source object", error);
    }
    const Params source(found);
    error = ObjLib_GetExtParams(destinationID, 0, &found);
    if (error != OBJLIB_SUCCESS) {
        return failed("extent param of dstObjId", error);
    }
    const Params destination(found);
    const Owned<char> vm(DDBGet(source->keys, "plox.ZDR_VmID"));
    if (vm == nullptr) {
        return failed("VmId from src extparams", OBJLIB_INVALID);
    }
    Log("OBJLIB-LIB:  %s: VM_ID: %s srcObjId: %s dstObjId: %s\n", caller, vm.get(), sourceID,
        destinationID);
    DDBSet(destination->keys, "plox.AddVmGuid", "%s", vm.get());
    error =
        ObjLib_SetExtParams(destinationID, 0x2000, destination.get(), nullptr, nullptr, nullptr);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB:  %s: Failed to set extent param of sidecar: %s err: %s\n", caller,
            destinationID, ObjLib_Err2String(error));
    }
    return error;
}

ObjLibError ObjLib_IsCapabilitySupportedByObjID(const char* objectID, const ObjExtParams* params,
                                                const char* capability, bool* capable) {
    constexpr const char* caller = "ObjLib_IsCapabilitySupportedByObjID";
    if (ObjLibGetState() == nullptr) {
        Log("OBJLIB-LIB: %s: Querying object capability '%s' without initializing objLib.\n",
            caller, capability);
        return OBJLIB_NOT_INITED;
    }
    if ((objectID == nullptr) == (params == nullptr)) {
        Log("OBJLIB-LIB: %s: objectID and objParams cannot both be NULL or not NULL.\n", caller);
        return OBJLIB_INVALID;
    }
    if (capability == nullptr || capable == nullptr) {
        Log("OBJLIB-LIB: %s: Both capability and capable shouldnot be NULL.\n", caller);
        return OBJLIB_INVALID;
    }
    const ObjType type = params != nullptr ? params->objType : ObjLibTypeOfID(objectID);
    *capable = ObjLib_IsCapabilitySupported(type, capability);
    const auto Ask = Operation(type, &ObjLibBEInterface::IsCapabilitySupportedByObjID);
    return *capable || Ask == nullptr ? OBJLIB_SUCCESS : Ask(objectID, params, capability, capable);
}

ObjLibError ObjLib_ObjClassValidForBackendByPath(const char* path, DDB* keys, ObjClass objClass,
                                                 ObjType type, bool* valid) {
    *valid = ObjLib_ObjClassValidForBackend(objClass, type);
    const auto Ask = Operation(type, &ObjLibBEInterface::IsCapabilitySupportedByObjID);
    if (*valid || objClass != OBJ_CLASS_DIGEST || Ask == nullptr) {
        return OBJLIB_SUCCESS;
    }
    ObjExtParams params = {};
    params.keys = keys;
    return Ask(path, &params, "objectClassDigestCapable", valid);
}
