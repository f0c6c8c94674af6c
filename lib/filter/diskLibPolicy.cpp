// Giving a disk another storage policy: first its objects, then its filters. Either both have it in
// the end or, after a failure, neither.
#include <algorithm>
#include <utility>

#include "base/ddb.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/digestsInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibInfoInt.h"
#include "extent/garnInt.h"
#include "filter/diskLibFilterConfigInt.h"

namespace {

#define POLICY_LOG(format, ...) \
    DISKLIB_LOG(logError, "LIB_MISC   ", format __VA_OPT__(, ) __VA_ARGS__)

DiskLibError Failed(const char* what, DiskLibError error) {
    if (!DiskLibOk(error) && error != DISKLIB_ASYNC) {
        POLICY_LOG("Failed to %s: %s", what, DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError Failed(const char* what, ObjLibError error) {
    return Failed(what, DiskLib_MakeErrorFromObj(error));
}

// A disk whose policy is to change, as it is now.
struct Disk {
    DiskLibHandle handle;
    OwnedDiskLibInfo info;
    OwnedChainInfo chain;

    const DiskLinkInfo* Top() const {
        return chain->links.front();
    }
    const char* ObjectID() const {
        return Top()->extents.front()->fileName;
    }
    ObjType Type() const {
        return info->objParams != nullptr ? info->objParams->objType : ObjType{OBJ_TYPE_FILE};
    }
};

DiskLibError Read(DiskLibHandle handle, Disk* disk) {
    DiskLibInfo* record = nullptr;
    ChainInfo* chainRecord = nullptr;
    const DiskLibError error = DiskLibGetInfo(handle, &record, false, false, &chainRecord);
    disk->handle = handle;
    disk->info.reset(record);
    disk->chain.reset(chainRecord);
    if (DiskLibOk(error) && disk->Top()->extents.size() != 1) {
        POLICY_LOG("Multi-extent disks not supported.");
        return DISKLIB_INVAL;
    }
    return Failed("get disk info", error);
}

// Distributed storage takes no snapshots of an object below a child or beside a digest.
DiskLibError ValidateBrelPolicy(const Disk& disk, const char* policy, MsgList** messages) {
    bool sparse = false;
    DiskLibCreateType type = 0;
    uint32_t grain = 0;
    const DiskLibError error = Failed(
        "check for sparse links", DiskLib_GetSparseDiskInfo(disk.handle, &sparse, &type, &grain));
    if (!DiskLibOk(error) || (!sparse && DiskLibDigestDisk(disk.handle) == nullptr)) {
        return error;
    }
    ObjExtParams* record = nullptr;
    const ObjLibError objError = ObjLib_CreateExtParams(
        disk.ObjectID(), OBJ_TYPE_BREL, OBJ_CLASS_VDISK, OBJ_ALLOC_THIN, policy, nullptr, &record);
    const OwnedObjExtParams params(record);
    if (objError != OBJLIB_SUCCESS) {
        return Failed("get object create params", objError);
    }
    const Owned<char> nameSpace(params->keys != nullptr ? DDBGet(params->keys, "rero.namespace")
                                                        : nullptr);
    if (nameSpace == nullptr) {
        return DISKLIB_SUCCESS;
    }
    MsgList_AppendStr(messages,
                      "@&!*@*@(msg.disklib.policy.nativeBRELDisallowed)The Brel native snapshot "
                      "policy cannot be used when snapshots disks or digest disks are present.");
    POLICY_LOG("Cannot support native snapshot policy on a disk with sparse or digest disks.");
    return DISKLIB_UNSUPPORTEDFEATURE;
}

// Remembers the policy of an object that is going to get another one. `has`: it has one at all.
DiskLibError Remember(const char* objectID, FilterChange* change, bool* has) {
    char* text = nullptr;
    const ObjLibError error = ObjLib_GetPolicy(objectID, &text);
    const Owned<char> policy(text);
    *has = error == OBJLIB_SUCCESS;
    if (*has) {
        change->policies.push_back({objectID, policy != nullptr ? policy.get() : ""});
    }
    return ObjLib_GetErrorType(error) == OBJLIB_UNSUPPORTED
               ? DISKLIB_SUCCESS
               : Failed("acquire current policy", error);
}

DiskLibError ChangeDigest(const Disk& disk, const char* policy, FilterChange* change) {
    DiskLibHandle digest = DiskLibDigestDisk(disk.handle);
    bool inherits = false;
    if (digest == nullptr || disk.info->objParams == nullptr ||
        ObjLib_IsCapabilitySupportedByObjID(nullptr, disk.info->objParams, "digestInheritsPolicy",
                                            &inherits) != OBJLIB_SUCCESS ||
        !inherits) {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    DiskLibError error =
        Failed("get digest object ID", DiskLib_GetObjectIdByLinkOffset(digest, 0, &text));
    const Owned<char> objectID(text);
    bool has = false;
    if (DiskLibOk(error)) {
        error = Remember(objectID.get(), change, &has);
    }
    return has ? Failed("update digest policy",
                        ObjLib_SetPolicy(objectID.get(), policy, nullptr, nullptr, nullptr))
               : error;
}

// --- The data object, which may take its time

bool ReportProgress(ObjProgress* progress) {
    const auto* change = static_cast<FilterChange*>(progress->clientData);
    change->progress(change->progressData, progress->done / DISKLIB_SECTOR_SIZE,
                     progress->total / DISKLIB_SECTOR_SIZE);
    return true;  // half a change would be no good
}

// Ends a change that its caller waits for.
void Finish(std::unique_ptr<FilterChange> change, MsgList* messages, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Failed("set policy", error);
        DiskLibRevertPolicies(*change);
    }
    change->completion(change->completionData, messages, error);
}

void ObjectDone(void* data, uint32_t, uint64_t, MsgList* messages, ObjLibError error) {
    std::unique_ptr<FilterChange> change(static_cast<FilterChange*>(data));
    if (error != OBJLIB_SUCCESS) {
        Finish(std::move(change), messages, DiskLib_MakeErrorFromObj(error));
        return;
    }
    FilterMessages own;
    const DiskLibError result = DiskLibApplyFilterConfig(&change, &own.list);
    if (result != DISKLIB_ASYNC) {
        Finish(std::move(change), own.list, result);
    }
}

// DISKLIB_ASYNC: the change is its completion's, and may be over.
DiskLibError ChangeObject(const Disk& disk, const char* policy, FilterChange* change,
                          MsgList** messages) {
    const uint64_t total = std::max<uint64_t>(disk.Top()->capacity, 1) * DISKLIB_SECTOR_SIZE;
    if (change->progress != nullptr) {
        change->objProgress = {.clientData = change,
                               .isUsed = std::max<uint64_t>(total / 1000, 1),
                               .total = total,
                               .function = ReportProgress};
    }
    change->objCompletion = {change, ObjectDone};
    ObjProgress* progress = change->progress != nullptr ? &change->objProgress : nullptr;
    ObjPolicyCompletion* completion =
        change->completion != nullptr ? &change->objCompletion : nullptr;
    if (!DiskLib_IsSparse(disk.Top()->createType)) {
        return DiskLib_MakeErrorFromObj(
            ObjLib_SetPolicy(disk.ObjectID(), policy, progress, completion, messages));
    }
    const Owned<char> text(UtilSafeStrdup0(policy));
    ObjExtParams values = {};
    values.policy = text.get();
    values.sparse = 1;
    return DiskLib_MakeErrorFromObj(
        ObjLib_SetExtParams(disk.ObjectID(), 1, &values, progress, completion, messages));
}

DiskLibError ChangePolicy(const Disk& disk, const char* policy,
                          std::unique_ptr<FilterChange> change, MsgList** messages) {
    Owned<char> scrubbed;
    DiskLibError error =
        DiskLibValidateFilterConfig(disk.handle, disk.info.get(), disk.chain->links.size(), policy,
                                    nullptr, &change->config, &scrubbed, messages);
    if (!DiskLibOk(error)) {
        POLICY_LOG("Invalid policy '%s': %s", policy, DiskLib_Err2String(error));
        return error;
    }
    const char* objPolicy = scrubbed != nullptr ? scrubbed.get() : "";
    if (disk.Type() == OBJ_TYPE_BREL) {
        error = ValidateBrelPolicy(disk, objPolicy, messages);
    }
    if (DiskLibOk(error)) {
        error = ChangeDigest(disk, objPolicy, change.get());
    }
    bool has = false;
    if (DiskLibOk(error)) {
        error = Remember(disk.ObjectID(), change.get(), &has);
    }
    if (DiskLibOk(error)) {
        FilterChange* begun = change.release();
        error = ChangeObject(disk, objPolicy, begun, messages);
        if (error == DISKLIB_ASYNC) {
            return error;
        }
        change.reset(begun);
    }
    if (DiskLibOk(error)) {
        error = DiskLibApplyFilterConfig(&change, messages);
        if (error == DISKLIB_ASYNC) {
            return error;
        }
    }
    if (!DiskLibOk(error)) {
        DiskLibRevertPolicies(*change);
    }
    return error;
}

DiskLibError ChangePolicyWithOpen(const char* path, DiskLibOpenFlags flags, const char* policy,
                                  DiskLibProgressFunc progress, void* progressData,
                                  MsgList** messages) {
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = flags;
    DiskLibHandle handle = nullptr;
    DiskLibError error =
        Failed("open disk", DiskLibOpenInt(&request, true, false, &handle, nullptr, nullptr));
    if (!DiskLibOk(error)) {
        return error;
    }
    if ((flags & OPEN_NOIO) != 0) {
        DiskLibFilterAndSidecarInit(handle, nullptr, true);  // the change says what comes of it
    }
    error = DiskLib_ChangePolicyWithHandle(handle, policy, progress, progressData, nullptr, nullptr,
                                           messages);
    const DiskLibError closeError = Failed("close disk", DiskLib_Close(handle));
    return DiskLibOk(error) ? closeError : error;
}

}  // namespace

DiskLibError DiskLib_ChangePolicyWithHandle(DiskLibHandle handle, const char* policy,
                                            DiskLibProgressFunc progress, void* progressData,
                                            DiskLibMessageCB completion, void* completionData,
                                            MsgList** messages) {
    FilterMessages own;
    DiskLibError error = DISKLIB_INVAL;
    if (!DiskLibHandleIsValid(handle)) {
        POLICY_LOG("Invalid handle.");
    } else {
        Disk disk = {};
        std::unique_ptr<FilterChange> change(new FilterChange{.disk = handle,
                                                              .progress = progress,
                                                              .progressData = progressData,
                                                              .completion = completion,
                                                              .completionData = completionData});
        error = Read(handle, &disk);
        if (DiskLibOk(error)) {
            error = Failed("change policy", ChangePolicy(disk, policy != nullptr ? policy : "",
                                                         std::move(change), &own.list));
        }
    }
    return DiskLibFinishWithMessages(error, &own, completion, completionData, messages);
}

DiskLibError DiskLib_ChangePolicy(const char* path, const char* policy,
                                  DiskLibProgressFunc progress, void* progressData,
                                  MsgList** messages) {
    if (!DiskLibIsInitialized()) {
        POLICY_LOG("DiskLib not initialized.");
        return DISKLIB_NOINIT;
    }
    {
        FilterMessages first;
        const DiskLibError error =
            ChangePolicyWithOpen(path, OPEN_NOIO, policy, progress, progressData, &first.list);
        if (DiskLibOk(error)) {
            MsgList_AppendMsgList(messages, std::exchange(first.list, nullptr));
            return error;
        }
    }
    return ChangePolicyWithOpen(path, OPEN_PARENT | OPEN_LOCK, policy, progress, progressData,
                                messages);
}
