#include "filter/lightWeightDisks.h"

#include <string>
#include <utility>

#include "base/owned.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibInt.h"
#include "disk/diskLinkInt.h"
#include "disk/extentInt.h"
#include "filter/diskLibVDFM.h"
#include "filter/diskServicesInt.h"

namespace {

constexpr char ioManager[] = "Simple";
constexpr char encryptionFilter[] = "zandorhalvex@encryption";

struct NewDisk : DiskLibCreateParam {
    NewDisk() : DiskLibCreateParam() {}
    ~NewDisk() {
        DiskLib_FreeObjExtParams(&objParams);
        DiskLib_CleanupCryptoCreateParams(this);
    }
    NewDisk(const NewDisk&) = delete;
    NewDisk& operator=(const NewDisk&) = delete;
};

// Lets the new disk be encrypted like the reference disk, and finds out its storage policy.
DiskLibError FollowReference(const char* path, DiskLibCreateParam* param, std::string* policy) {
    DiskLibHandle disk = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_NOFILTERS, nullptr, &disk, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  %s: failed to open '%s': %s (%d).\n", "FiltLib_LwdDiskCreate", path,
            DiskLib_Err2String(error), error);
        return error;
    }
    if (info->objParams != nullptr && info->objParams->policy != nullptr) {
        *policy = info->objParams->policy;
    }
    error = DiskLib_CreateChildOrCloneCrypto(disk, param);
    const DiskLibError closeError = DiskLib_Close(disk);
    if (!DiskLibOk(closeError)) {
        Log("FiltLib:  %s: failed to close '%s': %s (%d).\n", "FiltLib_LwdDiskCreate", path,
            DiskLib_Err2String(closeError), closeError);
    }
    return DiskLibOk(error) ? closeError : error;
}

// The policy as the storage wants it for a new disk; empty for none.
DulseStatus SettlePolicy(const char* path, ObjType objType, std::string* policy) {
    const char* wanted = objType == OBJ_TYPE_BREL && !policy->empty() ? policy->c_str() : nullptr;
    ObjExtParams* params = nullptr;
    const ObjLibError error = ObjLib_CreateExtParams(path, objType, OBJ_CLASS_VDISK, OBJ_ALLOC_THIN,
                                                     wanted, nullptr, &params);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib:  Failed to create Plox/BREL extParams for disk %s. Error: %s (%lux) policy "
            "%s "
            "\n",
            path, ObjLib_Err2String(error), error, wanted != nullptr ? wanted : "NULL");
        return FiltLibObjLibErrorToDULSEStatus(error);
    }
    *policy = params->policy != nullptr ? params->policy : "";
    ObjLib_FreeExtParams(&params);
    return DULSE_SUCCESS;
}

// The disk's information, which has object parameters.
DulseStatus GetObjectInfo(FiltLibContext* context, OwnedDiskLibInfo* info) {
    const char* path = context->diskPath.c_str();
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(context->disk, &record);
    info->reset(record);
    if (!DiskLibOk(error)) {
        Warning("FiltLib:  Failed to get DiskLibInfo for disk '%s'.  Error: %s\n", path,
                DiskLib_Err2String(error));
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    if (record->objParams == nullptr) {
        Warning("FiltLib:  Failed to determine objParams for disk '%s'\n", path);
        return DULSE_FAILURE;
    }
    return DULSE_SUCCESS;
}

}  // namespace

DulseStatus FiltLib_LwdDiskCreate(const char* path, uint32_t type, uint64_t capacity,
                                  const char* filters, const char* referencePath) {
    constexpr uint32_t otherThick = 3;
    NewDisk disk;
    if (!FiltLibInitializeDiskParam(type == otherThick ? DULSE_DISK_THICK : type, capacity, path,
                                    &disk)) {
        return DULSE_BAD_PARAM;
    }
    ObjType objType = OBJ_TYPE_NONE;
    const ObjLibError objError = ObjLib_PathToType(referencePath, &objType);
    if (objError != OBJLIB_SUCCESS) {
        Log("FiltLib:  Failed to get objType for disk %s. Error: %s (%lux).\n", referencePath,
            ObjLib_Err2String(objError), objError);
        return FiltLibObjLibErrorToDULSEStatus(objError);
    }
    if (objType != OBJ_TYPE_FILE && objType != OBJ_TYPE_PLOX && objType != OBJ_TYPE_BREL) {
        Log("FiltLib:  Unsupported object type %s (%u) for disk %s.\n", ObjLib_Type2Str(objType),
            objType, referencePath);
        return DULSE_NOT_SUPPORTED;
    }
    std::string policy;
    DiskLibError error = FollowReference(referencePath, &disk, &policy);
    if (!DiskLibOk(error)) {
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    if (objType == OBJ_TYPE_FILE) {
        policy.clear();
    } else {
        const DulseStatus status = SettlePolicy(path, objType, &policy);
        if (status != DULSE_SUCCESS) {
            return status;
        }
    }
    error = DiskLib_CreateObjExtParams(path, disk.createType, 0,
                                       policy.empty() ? nullptr : policy.c_str(), nullptr,
                                       &disk.objParams);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to create object external parameters: \"%s\" (%d).\n",
            DiskLib_Err2String(error), error);
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    disk.objParams->backEndByte = 1;  // tells the storage what kind of disk this is

    std::string list = filters != nullptr ? filters : "";
    if (disk.crypto != nullptr) {
        list += (list.empty() ? "" : ",") + std::string(encryptionFilter);
    }
    disk.spifSpecList = list.empty() ? nullptr : list.c_str();
    disk.ioMgrName = ioManager;
    Log("FiltLib:  Creating disk of capacity %lu sectors, for disk: %s of capacity %lu bytes, "
        "policyPtr: %s, spifSpecList: %s at %s\n",
        disk.capacity, referencePath, capacity, policy.empty() ? "None" : policy.c_str(),
        list.empty() ? "None" : list.c_str(), path);
    error = DiskLib_Create(&disk, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to create virtual disk %s: \"%s\" (%d).\n", path,
            DiskLib_Err2String(error), error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_LwdDiskOpen(const char* path, DiskLibHandle* disk, int32_t* descriptor) {
    *disk = nullptr;
    const DiskLibOpenParam request = {
        .fileName = path, .flags = OPEN_DIRECT | OPEN_LOCK, .aioMgrName = ioManager};
    DiskLibError error = DiskLib_OpenEx(&request, disk);
    if (DiskLibOk(error)) {
        *descriptor = ObjLib_GetPosixFD(ExtentGetObjHandle((*disk)->chain->links->extents));
        error = DiskLib_VDFMNotifyUnstun(*disk);
        if (!DiskLibOk(error)) {
            FiltLib_LwdDiskClose(path, disk);
        }
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    Log("FiltLib:  Failed to open %s. Error: %s (%u)\n", path, DiskLib_Err2String(error), error);
    if (DiskLibErrorCode(error) != DISKLIB_NEEDKEY) {
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    // What it holds can't be read any more, and the filter can make it again.
    Log("FiltLib:  Key not present for disk, destroy current disk.\n");
    error = DiskLib_Unlink(path, nullptr);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  Failed to unlink disk %s.  Error: %s\n", path, DiskLib_Err2String(error));
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    return DULSE_NOT_FOUND;
}

DulseStatus FiltLib_LwdDiskClose(const char* path, DiskLibHandle* disk) {
    const DiskLibError error = DiskLib_Close(std::exchange(*disk, nullptr));
    if (!DiskLibOk(error)) {
        Log("FiltLib:  Unable to close object %s. Error: %s (%ux)\n", path,
            DiskLib_Err2String(error), error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_DiskTakeSnapshot(FiltLibContext* context, ObjSnapshotParams* params) {
    const char* path = context->diskPath.c_str();
    OwnedDiskLibInfo info;
    const DulseStatus status = GetObjectInfo(context, &info);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    ObjExtParams* own = info->objParams;
    if (own->objType != OBJ_TYPE_BREL) {
        Warning("FiltLib:  Failed to take native snapshot on non-BREL disk '%s'\n", path);
        return DULSE_NOT_SUPPORTED;
    }
    // The caller's keys go to the storage together with the disk's, which count more.
    ObjExtParams* destination = std::exchange(params->destination, own);
    DDB* ownKeys = own->keys;
    if (destination != nullptr && destination->keys != nullptr) {
        for (const DDBEntry* entry = ownKeys != nullptr ? ownKeys->entries : nullptr;
             entry != nullptr; entry = entry->next) {
            DDBSet(destination->keys, entry->key, "%s", entry->value);
        }
        own->keys = destination->keys;
    }
    const ObjLibError error =
        ObjLib_Snapshot(ExtentGetObjHandle(context->disk->chain->links->extents), params);
    own->keys = ownKeys;
    params->destination = destination;
    if (params->metadata != nullptr) {
        DDBDestroy(std::exchange(params->metadata, nullptr));
    }
    if (error != OBJLIB_SUCCESS) {
        Warning("FiltLib:  Failed to take snapshot for disk '%s'.  Error: %s\n", path,
                ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_DiskUnlinkSnapshot(const char* objectID, uint32_t flags, const char* basePath,
                                       void* extra) {
    struct {
        const char* objectID;
        void* extra;
    } request = {objectID, extra};
    const ObjLibError error =
        extra != nullptr ? ObjLib_UnlinkExt(&request) : ObjLib_Unlink(objectID, flags, basePath);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib:  Failed to unlink native snapshot '%s' with base path '%s'. Error: %s\n",
            objectID, basePath != nullptr ? basePath : "", ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_IsObjBackedRunningPoint(FiltLibContext* context, bool* isRunningPoint) {
    *isRunningPoint = false;
    OwnedDiskLibInfo info;
    const DulseStatus status = GetObjectInfo(context, &info);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    const ObjType objType = info->objParams->objType;
    if (objType != OBJ_TYPE_PLOX && objType != OBJ_TYPE_BREL) {
        return DULSE_SUCCESS;
    }
    if (info->isNativeLinkedClone) {
        *isRunningPoint = true;
        return DULSE_SUCCESS;
    }
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(context->disk, "objectParentUri", &text);
    const Owned<char> parent(text);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  Failed to get objectParentUri for disk '%s'.  Error: %s\n",
            context->diskPath.c_str(), DiskLib_Err2String(error));
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    *isRunningPoint = parent == nullptr;
    return DULSE_SUCCESS;
}

DulseStatus FiltLib_DiskBackingType(const char* path, ObjType* type) {
    const ObjLibError error = ObjLib_PathToType(path, type);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib:  Failed to get disk %s objType. Error: %s\n", path, ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_DiskGetUniqueId(const char* objectID, char** uniqueID) {
    const ObjLibError error = ObjLib_GetUniqueID(objectID, uniqueID);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib:  Failed to get unique ID for object ID %s. Error: %s\n", objectID,
            ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_DiskGenerateUri(const char* path, const char* uniqueID, char** objectID) {
    const ObjLibError error = ObjLib_GenerateURI(path, 0, uniqueID, objectID);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib:  Failed to get the objectID for uniqueID: %s and path: %s. Error: %s\n",
            uniqueID, path, ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}
