// What only the host's own filters may ask for, and which virtual machine the host serves.
#include <cerrno>
#include <cstring>
#include <memory>

#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "disk/diskLibFilters.h"
#include "filter/diskServicesInt.h"
#include "filter/dulseInternal.h"
#include "filter/lightWeightDisks.h"
#include "kso/ksoInt.h"
#include "object/objDescInt.h"
#include "system/uuid.h"
#include "thread/mxUser.h"

namespace {

// --- Locks and callbacks

uint32_t AddPollCallback(uint32_t flags, void (*function)(void*), void* data, uint32_t event,
                         int64_t info, MXUserRecLock* lock) {
    return Poll_Callback(FiltLib_GetPollClassSet(), flags, function, data,
                         static_cast<PollEventType>(event), info, lock);
}

bool RemovePollCallback(uint32_t flags, void (*function)(void*), void* data, uint32_t event) {
    return Poll_CallbackRemove(FiltLib_GetPollClassSet(), flags, function, data,
                               static_cast<PollEventType>(event));
}

void DestroyLock(MXUserRecLock* lock) {
    if (lock != nullptr) {
        MXUser_DestroyRecLock(lock);
    }
}

bool IsLockHeld(MXUserRecLock* lock) {
    return MXUser_IsCurThreadHoldingRecLock(lock);
}

// --- The filter's disk

bool HasMigrationStorageChange(FiltLibDiskFilter* filter) {
    return FiltLib_MigrationStorageChange(filter->context);
}

const char* GetDiskPath(FiltLibDiskFilter* filter) {
    return FiltLib_GetDiskPath(filter->context);
}

DulseStatus IsRunningPoint(FiltLibDiskFilter* filter, bool* isRunningPoint) {
    return FiltLib_IsObjBackedRunningPoint(filter->context, isRunningPoint);
}

DulseStatus EnumFilters(DiskLibHandleInt* disk, DULSE_EnumFilterFn callback, void* data) {
    return FiltLibDiskLibErrorToDULSEStatus(DiskLib_EnumIOFiltersWithHandle(disk, callback, data));
}

// --- Objects on the storage

// The text is in the heap afterwards, and its owner's copy gone.
DulseStatus MoveToHeap(Heap* heap, char* text, char** copy) {
    constexpr size_t maximumLength = 4096;
    const Owned<char> owned(text);
    const size_t length = strnlen(text, maximumLength);
    *copy = static_cast<char*>(FiltLibAllocate(heap, length + 1, 0));
    if (*copy == nullptr) {
        return DULSE_NO_MEMORY;
    }
    memcpy(*copy, text, length);
    (*copy)[length] = '\0';
    return DULSE_SUCCESS;
}

DulseStatus GetBackingType(const char* path, uint32_t* type) {
    const DulseStatus status = FiltLib_DiskBackingType(path, type);
    if (status != DULSE_SUCCESS) {
        *type = 0;
    }
    return status;
}

DulseStatus GetUniqueID(Heap* heap, const char* objectID, char** uniqueID) {
    char* text = nullptr;
    const DulseStatus status = FiltLib_DiskGetUniqueId(objectID, &text);
    return status == DULSE_SUCCESS ? MoveToHeap(heap, text, uniqueID) : status;
}

DulseStatus GetObjectID(Heap* heap, const char* path, const char* uniqueID, char** objectID) {
    char* text = nullptr;
    const DulseStatus status = FiltLib_DiskGenerateUri(path, uniqueID, &text);
    return status == DULSE_SUCCESS ? MoveToHeap(heap, text, objectID) : status;
}

bool AreSound(const DULSE_NativeSnapshotRequest* request) {
    if ((request->numPairs != 0) != (request->pairs != nullptr)) {
        return false;
    }
    for (uint32_t i = 0; i < request->numPairs; i++) {
        if (request->pairs[i].key == nullptr || request->pairs[i].value == nullptr) {
            return false;
        }
    }
    return true;
}

uint32_t ObjSnapshotFlags(uint32_t flags) {
    constexpr uint32_t objFlags[] = {OBJ_SNAPSHOT_WRITABLE, OBJ_SNAPSHOT_DISCARD, 0x20, 0x80};
    uint32_t result = 0;
    for (size_t i = 0; i < std::size(objFlags); i++) {
        result |= (flags >> i & 1) != 0 ? objFlags[i] : 0;
    }
    return result;
}

DulseStatus TakeNativeSnapshot(FiltLibDiskFilter* filter, Heap* heap,
                               const DULSE_NativeSnapshotRequest* request, const char* parentPath,
                               char** objectID) {
    if (!AreSound(request)) {
        Log("FiltLib:  Invalid kv pair specification for disk '%s'\n", GetDiskPath(filter));
        return DULSE_BAD_PARAM;
    }
    const OwnedDDB keys(request->numPairs != 0 ? DDBCreate() : nullptr);
    for (uint32_t i = 0; i < request->numPairs; i++) {
        DDBSet(keys.get(), request->pairs[i].key, "%s", request->pairs[i].value);
    }
    ObjExtParams destination = {.keys = keys.get()};
    ObjSnapshotParams params = {
        .destination = &destination,
        .flags = ObjSnapshotFlags(request->flags),
        .namespacePath = request->path,
        .parentPath = parentPath,
    };
    DulseStatus status = FiltLib_DiskTakeSnapshot(filter->context, &params);
    if (status != DULSE_SUCCESS) {
        free(params.objectID);
        return status;
    }
    const std::string name = params.objectID;
    status = MoveToHeap(heap, params.objectID, objectID);
    if (status != DULSE_SUCCESS) {  // nobody would know of the snapshot
        FiltLib_DiskUnlinkSnapshot(name.c_str(), 0, nullptr, nullptr);
    }
    return status;
}

DulseStatus UnlinkNativeSnapshot(const char* objectID, uint32_t flags, const char* basePath,
                                 void* extra) {
    constexpr uint32_t unlinkLater = 0x8;
    return FiltLib_DiskUnlinkSnapshot(
        objectID,
        (flags & DULSE_UNLINK_SNAPSHOT_FORCED) |
            ((flags & DULSE_UNLINK_SNAPSHOT_LATER) != 0 ? unlinkLater : 0),
        basePath, extra);
}

// --- Resource groups

// Where the groups of the host's own processes are, from the root on.
constexpr const char* managementPath[] = {"host", "management"};

DulseStatus FromKernel(MLB_ReturnStatus status) {
    switch (status) {
        case MLB_OK:
            return DULSE_SUCCESS;
        case MLB_NOT_FOUND:
            return DULSE_NOT_FOUND;
        case MLB_BAD_PARAM:
            return DULSE_BAD_PARAM;
        case MLB_NO_MEMORY:
            return DULSE_NO_MEMORY;
        default:
            return DULSE_FAILURE;
    }
}

bool IsKSOUsable() {
    if (FiltLibInitKSO() == DULSE_SUCCESS) {
        return true;
    }
    Log("FiltLib:  Unable to initialize KSO\n");
    return false;
}

MLB_ReturnStatus FindGroup(uint64_t parent, const char* name, uint64_t* group) {
    const OwnedParamList arguments(KSO_ParamListCreate(KSO_PARAM_LIST_PLAIN, 2));
    if (arguments == nullptr) {
        return MLB_NO_MEMORY;
    }
    MLB_ReturnStatus status = KSO_ParamListAddInt(arguments.get(), parent);
    if (status == MLB_OK) {
        status = KSO_ParamListAddString(arguments.get(), name);
    }
    return status == MLB_OK
               ? KSO_Get(KSO_NODE_resourceGroups, arguments.get(), group, sizeof *group)
               : status;
}

// Looked up once.
MLB_ReturnStatus GetManagementGroup(uint64_t* group) {
    static std::atomic<MXUserExclLock*> lockStorage;
    static uint64_t found;
    static bool isFound;
    const MXUserExclGuard guard(
        MXUser_CreateSingletonExclLockInt(&lockStorage, "filtLibGroupLock", RANK_LEAF));
    if (!isFound) {
        uint64_t current = 0;
        for (const char* name : managementPath) {
            const MLB_ReturnStatus status = FindGroup(current, name, &current);
            if (status != MLB_OK) {
                Warning("FiltLib:  Failed to fetch the groupID for '%s' group. Error: %s\n", name,
                        MLB_ReturnStatusToString(status));
                return status;
            }
        }
        found = current;
        isFound = true;
    }
    *group = found;
    return MLB_OK;
}

DulseStatus GetGroup(const char* name, uint64_t* group) {
    if (!IsKSOUsable()) {
        return DULSE_FAILURE;
    }
    if (name == nullptr) {
        Log("FiltLib:  Null userworld name\n");
        return DULSE_BAD_PARAM;
    }
    const Owned<char> trimmed(Unicode_Trim(name));
    if (*trimmed == '\0') {
        Log("FiltLib:  No userworld name specified\n");
        return DULSE_BAD_PARAM;
    }
    uint64_t parent;
    MLB_ReturnStatus status = GetManagementGroup(&parent);
    if (status != MLB_OK) {
        return FromKernel(status);
    }
    status = FindGroup(parent, trimmed.get(), group);
    if (status != MLB_OK) {
        Warning("FiltLib:  Failed to fetch the groupID for '%s' userworld group. Error: %s\n",
                trimmed.get(), MLB_ReturnStatusToString(status));
    }
    return FromKernel(status);
}

void FreeNames(char** names, uint32_t count) {
    const int savedErrno = errno;
    for (uint32_t i = 0; i < count; i++) {
        free(names[i]);
    }
    free(names);
    errno = savedErrno;
}

DulseStatus GetGroupMembers(uint64_t group, char*** names, uint32_t* count) {
    if (!IsKSOUsable()) {
        return DULSE_FAILURE;
    }
    const OwnedParamList arguments(KSO_ParamListCreate(KSO_PARAM_LIST_PLAIN, 1));
    if (arguments == nullptr) {
        return DULSE_NO_MEMORY;
    }
    KSO_ParamList* list = nullptr;
    MLB_ReturnStatus status = KSO_ParamListAddInt(arguments.get(), group);
    if (status == MLB_OK) {
        status = KSO_GetInstanceListAlloc(KSO_NODE_resourceGroups, arguments.get(), &list);
    }
    const OwnedParamList members(list);
    if (status != MLB_OK) {
        Warning("FiltLib:  Failed to fetch the group members for groupID %lu. Error: %s\n", group,
                MLB_ReturnStatusToString(status));
        return FromKernel(status);
    }
    const uint32_t found = KSO_ParamListUsedCount(members.get());
    if (found == 0) {
        Log("FiltLib:  No group members found for groupID %lu\n", group);
        return DULSE_NOT_FOUND;
    }
    auto** copies = static_cast<char**>(UtilSafeCalloc0(found, sizeof(char*)));
    for (uint32_t i = 0; i < found; i++) {
        const char* name;
        status = KSO_ParamListGetString(members.get(), i, &name);
        if (status != MLB_OK) {
            FreeNames(copies, i);
            return FromKernel(status);
        }
        copies[i] = UtilSafeStrdup0(name);
    }
    *names = copies;
    *count = found;
    return DULSE_SUCCESS;
}

// --- The virtual machine

MXUserExclLock* GetVmLock() {
    static std::atomic<MXUserExclLock*> storage;
    return MXUser_CreateSingletonExclLockInt(&storage, "filtLibVMLock", RANK_LEAF);
}
UUID vmUUID;  // both under the lock
bool isVmKnown;

DulseStatus GetVmUUID(uint8_t uuid[16]) {
    const MXUserExclGuard guard(GetVmLock());
    if (!isVmKnown) {
        return DULSE_NOT_FOUND;
    }
    memcpy(uuid, vmUUID.bytes, sizeof vmUUID.bytes);
    return DULSE_SUCCESS;
}

}  // namespace

void FiltLib_VMUUIDSet(const char* uuid) {
    const MXUserExclGuard guard(GetVmLock());
    isVmKnown = UUID_ConvertToBin(&vmUUID, uuid);
    if (!isVmKnown) {
        Warning("FiltLib: Invalid UUID: %s\n", uuid != nullptr ? uuid : "(null)");
    }
}

const DULSE_VmApiV1 dulseVmApiV1 = {
    .GetVmUUID = GetVmUUID,
};

const DULSE_InternalApi dulseInternalApi = {
    .AddPollCallback = AddPollCallback,
    .RemovePollCallback = RemovePollCallback,
    .CreateLock = MXUser_CreateRecLock,
    .AcquireLock = MXUser_AcquireRecLock,
    .ReleaseLock = MXUser_ReleaseRecLock,
    .DestroyLock = DestroyLock,
    .IsLockHeld = IsLockHeld,
    .HasMigrationStorageChange = HasMigrationStorageChange,
    .GetDiskPath = GetDiskPath,
    .CreateLwdDisk = FiltLib_LwdDiskCreate,
    .OpenLwdDisk = FiltLib_LwdDiskOpen,
    .CloseLwdDisk = FiltLib_LwdDiskClose,
    .DeleteDisk = FiltLib_DiskDelete,
    .RenameDisk = FiltLib_DiskRename,
    .GetBackingType = GetBackingType,
    .BeginScan = FiltLibDulseDiskScanBeginEx,
    .TakeNativeSnapshot = TakeNativeSnapshot,
    .UnlinkNativeSnapshot = UnlinkNativeSnapshot,
    .GetUniqueID = GetUniqueID,
    .GetObjectID = GetObjectID,
    .EnumFilters = EnumFilters,
    .IsSidecarAsync = FiltLibSidecarAsyncIoSupported,
    .ReadSidecarAsync = FiltLibReadSidecarAsync,
    .WriteSidecarAsync = FiltLibWriteSidecarAsync,
    .GetSidecarRequestSize = FiltLibSidecarAsyncIoAllocSize,
    .CreateSidecar = FiltLibCreateSidecarEx,
    .SetSidecarSize = FiltLib_UncheckedSetSidecarSize,
    .GetGroup = GetGroup,
    .GetGroupMembers = GetGroupMembers,
    .FreeNames = FreeNames,
    .IsRunningPoint = IsRunningPoint,
};
