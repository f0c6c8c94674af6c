// Children: new top links over open disks.
#include <chrono>
#include <string>

#include "base/ddb.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/digestsInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/ioFiltersInt.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "object/objLib.h"
#include "system/featureState.h"

namespace {

DiskLibError Fail(DiskLibError error, const char* what) {
    Log("DISKLIB-LIB_CREATE   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    return error;
}

// Puts the caller's crypto record back as it was, or frees the one that was made for the child.
class CryptoRecord {
public:
    explicit CryptoRecord(DiskLibCreateParam* record) : param(record), own(record->crypto) {
        if (own != nullptr) {
            before = *own;
        }
    }
    ~CryptoRecord() {
        if (own == nullptr) {
            DiskLib_CleanupCryptoCreateParams(param);
            return;
        }
        if (before.dataKeys == nullptr && own->dataKeys != nullptr) {
            DiskLibDataKeysDestroy(own->dataKeys);
        }
        *own = before;
    }
    CryptoRecord(const CryptoRecord&) = delete;
    CryptoRecord& operator=(const CryptoRecord&) = delete;

private:
    DiskLibCreateParam* param;
    DiskLibCryptoCreateParam* own;
    DiskLibCryptoCreateParam before = {};
};

DiskLibError TakeSectorSizes(DiskLibHandle parent, DiskLibCreateParam* param) {
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(parent, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return Fail(error, "get parent disk info");
    }
    if (param->logicalSectorSize == 0) {
        param->logicalSectorSize = info->logicalSectorSize;
        param->physicalSectorSize = info->physicalSectorSize;
    } else if (param->logicalSectorSize != info->logicalSectorSize ||
               param->physicalSectorSize != info->physicalSectorSize) {
        Log("DISKLIB-LIB_CREATE   : logical and/or physical sector sizes don't match those in the "
            "parent\n");
        return DISKLIB_INVAL;
    }
    if (param->objParams != nullptr && FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS)) {
        if (param->objParams->keys == nullptr) {
            param->objParams->keys = DDBCreate();
        }
        DDBSet(param->objParams->keys, "obj.LogicalSectorSize", "%u", param->logicalSectorSize);
        DDBSet(param->objParams->keys, "obj.PhysicalSectorSize", "%u", param->physicalSectorSize);
    }
    return DISKLIB_SUCCESS;
}

// Everything that can refuse the child before anything is made.
DiskLibError Prepare(DiskLibHandle parent, DiskLibCreateParam* param,
                     OwnedFiltLibConfig* filterConfig) {
    bool dirty = false;
    DiskLibError error = DiskLibIsDirty(parent, &dirty);
    if (!DiskLibOk(error)) {
        return Fail(error, "retrieve dirty state");
    }
    if (dirty) {
        Log("DISKLIB-LIB_CREATE   : Disk is dirty.\n");
        return DISKLIB_DIRTY;
    }
    const char* policy = param->objParams != nullptr ? param->objParams->policy : nullptr;
    error = DiskLibHandlePolicyForCreate(policy, parent->filtLib, param, filterConfig);
    if (!DiskLibOk(error)) {
        return Fail(error, "handle storage policy");
    }
    error = DiskLibCreateChildOrCloneCrypto(parent, param);
    if (!DiskLibOk(error)) {
        return Fail(error, "create crypto param for child disk");
    }
    error = TakeSectorSizes(parent, param);
    bool hasDigest = false;
    if (DiskLibOk(error) && (param->flags & CREATE_NO_DIGEST) == 0) {
        error = DiskLib_HasDigestAndOpened(parent, &hasDigest);
    }
    if (DiskLibOk(error) && DiskLibDigestDisk(parent) != nullptr && param->crypto != nullptr &&
        param->crypto->mode != 0) {
        Log("DISKLIB-LIB_CREATE   : Cannot enable digest for an encrypted disk.\n");
        error = DISKLIB_NOTSUPPORTED;
    }
    return error;
}

// Digests have rules of their own for what a child is like.
DiskLibError CreateDigestChild(DiskLibHandle parent, const DiskLibCreateParam* param,
                               DiskLibProgressFunc progress, void* progressData) {
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_GetInfo(parent, &record);
    const OwnedDiskLibInfo info(record);
    DiskLibCreateParam child = *param;
    if (DiskLibOk(error)) {
        error = DiskLibAdjustDigestCreateType(info.get(), &child, child.fileName);
    }
    return DiskLibOk(error)
               ? DiskLibCreateChildSparse(parent, &child, false, progress, progressData)
               : Fail(error, "adjust parent digest create type");
}

DiskLibError CreateDataChild(DiskLibHandle parent, DiskLibCreateParam* param,
                             DiskLibProgressFunc progress, void* progressData) {
    if ((param->flags & CREATE_NATIVE_SNAPSHOT) == 0) {
        bool isDigest = false;
        const DiskLibError error = DiskLib_IsDigest(parent, &isDigest);
        if (!DiskLibOk(error)) {
            return Fail(error, "discover whether the parent is a digest");
        }
        return isDigest ? CreateDigestChild(parent, param, progress, progressData)
                        : DiskLibCreateChildSparse(parent, param, true, progress, progressData);
    }
    return DiskLibCreateChildNative(parent, param, progress, progressData);
}

DiskLibError CreateWithDigest(DiskLibHandle parent, DiskLibCreateParam param,
                              DiskLibProgressFunc progress, void* progressData) {
    if ((param.flags & CREATE_NATIVE_FALLBACK) != 0 && param.objParams != nullptr &&
        param.objParams->objType == OBJ_TYPE_BREL) {
        param.flags &= ~CREATE_NATIVE_SNAPSHOT;
    }
    const bool digest =
        DiskLibDigestDisk(parent) != nullptr && (param.flags & CREATE_NO_DIGEST) == 0;
    DiskLibError error = DISKLIB_SUCCESS;
    if (digest) {
        error = DiskLibDigestCreateChild(parent, &param);
        if (!DiskLibOk(error)) {
            return Fail(error, "create digest child disk");
        }
    }
    error = CreateDataChild(parent, &param, progress, progressData);
    if (!DiskLibOk(error)) {
        Fail(error, "create child disk");
        if (digest) {
            DiskLibDigestRollback(parent, &param);
        }
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_CreateChild(DiskLibHandle parent, DiskLibCreateParam* param,
                                 DiskLibProgressFunc progress, void* progressData) {
    const auto start = std::chrono::steady_clock::now();
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(parent) || param == nullptr || param->fileName == nullptr) {
        Log("DISKLIB-LIB_CREATE   : Invalid disk handle or create param.\n");
        return DISKLIB_INVAL;
    }
    Log("DISKLIB-LIB_CREATE   : Creating child disk \"%s\".\n", param->fileName);
    bool detached = false;
    DiskLibError error = DiskLibVDFMDetachFilters(parent, &detached);
    if (!DiskLibOk(error)) {
        return Fail(error, "detach filters");
    }
    {
        const CryptoRecord crypto(param);
        OwnedFiltLibConfig config;
        error = Prepare(parent, param, &config);
        if (DiskLibOk(error)) {
            error = CreateWithDigest(parent, *param, progress, progressData);
        }
    }
    if (detached) {
        const DiskLibError attachError = DiskLibVDFMAttachFilters(parent);
        if (!DiskLibOk(attachError)) {
            Fail(attachError, "attach filter on the parent");
        }
    }
    if (DiskLibOk(error)) {
        const auto latency = std::chrono::duration_cast<std::chrono::microseconds>(
            std::chrono::steady_clock::now() - start);
        Log("DISKLIB-LIB_CREATE   : Successfully created child \"%s\" (latencyUS %lu).\n",
            param->fileName, static_cast<uint64_t>(latency.count()));
    }
    return error;
}

DiskLibError DiskLib_CreateSibling(DiskLibHandle child, DiskLibCreateParam* param,
                                   DiskLibProgressFunc progress, void* progressData) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(child) || param == nullptr) {
        return DISKLIB_INVAL;
    }
    const DiskLink* link = child->chain->links;
    if (link->parent == nullptr) {
        Log("DISKLIB-LIB_CREATE   : The disk has no open parent for another child.\n");
        return child->chain->complete ? DISKLIB_INVAL : DISKLIB_PARTIALCHAIN;
    }
    const std::string path = DiskLinkFileName(link->parent);
    DiskLibHandle parent = nullptr;
    DiskLibError error =
        DiskLib_Open(path.c_str(), OPEN_NOIO | OPEN_RDONLY,
                     param->crypto != nullptr ? param->crypto->userRing : nullptr, &parent);
    if (!DiskLibOk(error)) {
        return Fail(error, "open parent");
    }
    error = DiskLib_CreateChild(parent, param, progress, progressData);
    if (!DiskLibOk(error)) {
        Fail(error, "create sibling");
    }
    const DiskLibError closeError = DiskLib_Close(parent);
    return DiskLibOk(error) && !DiskLibOk(closeError) ? closeError : error;
}
