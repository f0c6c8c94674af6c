// Copies of disks: choosing what the copy is like, making it and filling it.
#include <algorithm>
#include <string>

#include "base/isZeroInt.h"
#include "base/owned.h"
#include "base/util.h"
#include "companion/diskLibBlockTrack.h"
#include "disk/databaseKeysInt.h"
#include "disk/descriptorInt.h"
#include "disk/digestsInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibFilters.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNative.h"
#include "disk/diskLinkNativeInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/sidecarsInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCloneInt.h"
#include "lifecycle/diskLibCreateInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "object/objLib.h"

namespace {

constexpr DiskLibOpenFlags destinationFlags = OPEN_LOCK | OPEN_KEEP_CID;

DiskLibError Failed(DiskLibError error, const char* what) {
    Log("DISKLIB-LIB_CLONE   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    return error;
}

bool IsEncrypted(const DiskLibCreateParam* param) {
    return param->crypto != nullptr && param->crypto->mode != 0;
}

// One copy on its way. Works on a record of its own, so that the caller's stays as it is.
class Clone {
public:
    Clone(DiskLibHandle from, const char* parentPath, const DiskLibCreateParam* record,
          DiskLibProgressFunc progress, void* progressData, bool whole)
        : source(from), parent(parentPath), wholeChain(whole), param(*record) {
        progressRecord.function = progress;
        progressRecord.clientData = progressData;
        if (!whole && (param.flags & CREATE_NATIVE_SNAPSHOT) != 0) {
            param.flags |= CREATE_FINALIZE_COPIED_CHILD;
        }
    }
    ~Clone() {
        if (madeCrypto) {
            DiskLib_CleanupCryptoCreateParams(&param);
        }
        DiskLib_FreeObjExtParams(&madeObjParams);
    }
    Clone(const Clone&) = delete;
    Clone& operator=(const Clone&) = delete;

    DiskLibError Run(bool grow) {
        DiskLibError error = Prepare(grow);
        bool detached = false;
        if (DiskLibOk(error) && keepsFilters) {
            error = DiskLibVDFMDetachFilters(source, &detached);
        }
        if (DiskLibOk(error)) {
            error = MakeAndFill(grow);
        }
        if (detached) {
            const DiskLibError attachError = DiskLibVDFMAttachFilters(source);
            if (!DiskLibOk(attachError)) {
                Failed(attachError, "attach all source VDFM filters");
            }
        }
        return error;
    }

private:
    DiskLibError MakeAndFill(bool grow) {
        DiskLibError error = DISKLIB_SUCCESS;
        // A dry run only asks whether the storage could do it.
        const bool isDryRun = (param.flags & CREATE_NATIVE_NO_POSTPROCESS) != 0;
        if ((param.flags & CREATE_NO_NATIVE_CLONE) == 0 && (isDryRun || IsObjectCopy(grow))) {
            const DiskLibCloneProgressRecord before = progressRecord;
            progressRecord.to = progressRecord.total;
            error = DiskLibCloneNative(source, &param, DiskLibCloneProgress, &progressRecord);
            if (DiskLibOk(error) || error == DISKLIB_CANCELLED || isDryRun) {
                return error;
            }
            Log("DISKLIB-LIB_CLONE   : Failed to clone disk using Object Cloning.\n");
            progressRecord = before;
        }
        error = Make();
        if (!DiskLibOk(error)) {
            return error;
        }
        DiskLibHandle destination = nullptr;
        error = Open(&destination);
        if (DiskLibOk(error)) {
            error = Fill(destination);
            const DiskLibError closeError = DiskLib_Close(destination);
            error = DiskLibOk(error) ? closeError : error;
        }
        if (!DiskLibOk(error) || (param.flags & CREATE_NATIVE_NO_POSTPROCESS) != 0) {
            const DiskLibError unlinkError = Remove();
            if (!DiskLibOk(unlinkError)) {
                Failed(unlinkError, "delete the destination");
            }
        }
        return error;
    }

    // Deletes the copy, but not the files that were there before it.
    DiskLibError Remove() const {
        const DiskLibExtentCreateParam* first = param.extents;
        const DiskLibExtentCreateParam* end = first + param.numExtents;
        if (param.createType != DISKLIB_CREATE_CUSTOM ||
            std::all_of(first, end, [](const auto& extent) { return extent.create; })) {
            return DiskLib_Unlink(param.fileName, Ring());
        }
        for (const DiskLibExtentCreateParam* extent = first; extent != end; extent++) {
            if (extent->create && extent->backingFile != nullptr) {
                File_UnlinkIfExists(extent->backingFile);
            }
        }
        return DiskLibUnlinkDescriptor(param.fileName);
    }

    // Whether the copy is a whole object of the storage, as the source may be.
    bool IsObjectCopy(bool grow) const {
        return wholeChain && !grow && param.createType == DISKLIB_CREATE_GARN &&
               (param.flags & CREATE_CHANGE_CONFIG) == 0 && param.objParams != nullptr &&
               param.objParams->objType != OBJ_TYPE_FILE;
    }

    KeySafeUserRing* Ring() const {
        return IsEncrypted(&param) ? param.crypto->userRing : nullptr;
    }

    DiskLibError Prepare(bool grow) {
        if (param.createType < DISKLIB_CREATE_CUSTOM ||
            param.createType >= DISKLIB_CREATE_INVALID) {
            return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Invalid type (%d)\n",
                                 param.createType);
        }
        DiskLibDumpCreateParam(&param, false);
        DiskLibInfo* record = nullptr;
        ChainInfo* chainRecord = nullptr;
        DiskLibError error = DiskLibGetInfo(source, &record, false, false, &chainRecord);
        info.reset(record);
        chain.reset(chainRecord);
        if (!DiskLibOk(error)) {
            return Failed(error, "get disk info");
        }
        error = CheckSource();
        if (DiskLibOk(error)) {
            error = SettleCrypto();
        }
        if (DiskLibOk(error)) {
            error = SettleShape(grow);
        }
        if (DiskLibOk(error) && param.objParams == nullptr) {
            error = DiskLib_CloneCreateObjExtParams(info.get(), param.fileName, param.createType, 0,
                                                    nullptr, nullptr, param.flags, &madeObjParams);
            param.objParams = madeObjParams;
            if (!DiskLibOk(error)) {
                Failed(error, "clone object params");
            }
        }
        return DiskLibOk(error) ? SettleProgress() : error;
    }

    DiskLibError CheckSource() const {
        const DiskLinkInfo* top = chain->links.front();
        if (!wholeChain && chain->links.size() == 1 && parent == nullptr &&
            top->nativeParentHint == nullptr && top->parentCID == DISKLIB_NO_PARENT) {
            return DiskLibRefuse(
                DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Cannot create a sibling for a base disk.\n");
        }
        if (chain->links.back()->parentCID != DISKLIB_NO_PARENT) {
            return DiskLibRefuse(DISKLIB_PARTIALCHAIN, "DISKLIB-LIB_CLONE   : Parent required.\n");
        }
        return wholeChain ? DISKLIB_SUCCESS : CheckParents();
    }

    // The copy is opened with its parents while the source is open. A lock that the source itself
    // has on one of them would never be given back.
    DiskLibError CheckParents() const {
        const DiskLink* first = source->chain->links;
        for (const DiskLink* link = first; link != nullptr; link = link->parent) {
            const Descriptor* descriptor = link->descriptor;
            const bool isNeeded =
                parent == nullptr ? link != first : File_IsSameFile(parent, descriptor->fileName);
            if (isNeeded && descriptor->lockFile.lock != nullptr && DiskLinkIsWritable(link)) {
                return DiskLibRefuse(
                    DISKLIB_LOCKED,
                    "DISKLIB-LIB_CLONE   : The source is open with '%s' for writing.\n",
                    descriptor->logName);
            }
        }
        return DISKLIB_SUCCESS;
    }

    // Only a caller that may change the encryption has a say in it; else the copy is like the
    // source.
    DiskLibError SettleCrypto() {
        if ((param.flags & CREATE_CHANGE_CONFIG) != 0) {
            return SettleFilters();
        }
        param.flags |= CREATE_NO_FILTERS;
        param.crypto = nullptr;
        const DiskLibError error = DiskLibCreateChildOrCloneCrypto(source, &param);
        madeCrypto = param.crypto != nullptr;
        return DiskLibOk(error) ? error : Failed(error, "create crypto param for disk clone");
    }

    // The copy may get other filters than the source, and the data as the source's show it.
    DiskLibError SettleFilters() {
        const char* policy = param.objParams != nullptr ? param.objParams->policy : nullptr;
        const bool named = (policy != nullptr || param.spifSpecList != nullptr) &&
                           (param.flags & CREATE_NO_FILTERS) == 0;
        if (!named) {
            if (IsEncrypted(&param) && (param.flags & CREATE_NO_FILTERS) == 0) {
                return DiskLibRefuse(DISKLIB_INVAL,
                                     "DISKLIB-LIB_CLONE   : Must specify encryption policy with "
                                     "encryption parameter.\n");
            }
            // Whoever wants no filters set up, and names none, moves the data as it is.
            keepsFilters = info->numIOFilters == 0 || (param.flags & CREATE_NO_FILTERS) != 0;
            param.flags |= CREATE_NO_FILTERS;
        } else {
            const DiskLibError error = DiskLib_MatchFilterConfigWithHandle(
                source, policy, param.spifSpecList, nullptr, nullptr, &keepsFilters);
            if (!DiskLibOk(error)) {
                return Failed(error, "match config or crypto param");
            }
            keepsFilters = keepsFilters && !IsEncrypted(&param);
            param.flags |= keepsFilters ? CREATE_NO_FILTERS : 0;
        }
        if (!keepsFilters && !wholeChain) {
            return DiskLibRefuse(
                DISKLIB_INVAL,
                "DISKLIB-LIB_CLONE   : IO filter config cannot be changed for cloned child.\n");
        }
        if (!keepsFilters && info->numIOFilters > 0 && !source->filtered) {
            return DiskLibRefuse(DISKLIB_NOTSUPPORTED,
                                 "DISKLIB-LIB_CLONE   : The source isn't open with its filters.\n");
        }
        return DISKLIB_SUCCESS;
    }

    DiskLibError SettleShape(bool grow) {
        if (param.adapterType < DISKLIB_ADAPTER_IDE || param.adapterType > DISKLIB_ADAPTER_NONE) {
            char* text = nullptr;
            const DiskLibError error = DiskLib_DBGet(source, "adapterType", &text);
            const Owned<char> adapter(text);
            if (!DiskLibOk(error)) {
                return DiskLibRefuse(DISKLIB_INVAL,
                                     "DISKLIB-LIB_CLONE   : Failed to get DDB adapter type.\n");
            }
            param.adapterType =
                adapter != nullptr ? DiskLibStr2AdapterType(adapter.get()) : DISKLIB_ADAPTER_NONE;
        }
        DiskLibCreateParamQuery query = {};
        query.mask = CREATE_PARAM_GET_CAPACITY | CREATE_PARAM_GET_FILE_NAME;
        DiskLib_CreateParamGetOrSet(&param, &query);
        if (query.fileName == nullptr) {
            return DISKLIB_INVAL;
        }
        param.fileName = query.fileName;
        const bool fixed =
            param.createType == DISKLIB_CREATE_CUSTOM || DiskLib_IsRaw(param.createType);
        if (!fixed && (!grow || query.capacity == 0)) {
            query.mask = CREATE_PARAM_SET_CAPACITY;
            query.capacity = info->capacity;
            DiskLib_CreateParamGetOrSet(&param, &query);
        } else if (param.createType == DISKLIB_CREATE_CUSTOM && query.capacity != info->capacity) {
            return DiskLibRefuse(
                DISKLIB_INVAL,
                "DISKLIB-LIB_CLONE   : Destination disk capacity differs from source.\n");
        }
        param.logicalSectorSize = info->logicalSectorSize;
        param.physicalSectorSize = info->physicalSectorSize;
        // Everything that a new file doesn't hold reads as zeros.
        fresh = !fixed;
        return DiskLib_CheckSectorSizeSupport(param.createType, info->capacity,
                                              info->logicalSectorSize, info->physicalSectorSize, 0,
                                              param.fileName);
    }

    // The caller hears of the allocated sectors, and of them twice when making the copy writes it.
    DiskLibError SettleProgress() {
        DiskLibSizeInfo size = {};
        const DiskLibError error = DiskLib_GetSize(
            source, 0, wholeChain ? static_cast<uint32_t>(info->numLinks) : 1, &size);
        if (!DiskLibOk(error)) {
            return Failed(error, "get disk size");
        }
        const bool twice = DiskLib_IsFlat(param.createType);
        const uint64_t total =
            size.sizes[DISKLIB_SIZE_ALLOCATED] / DISKLIB_SECTOR_SIZE * (twice ? 2 : 1);
        progressRecord.total = std::max<uint64_t>(total, 1);
        progressRecord.to = twice ? total / 2 : 0;
        return DISKLIB_SUCCESS;
    }

    DiskLibError Make() {
        if (wholeChain) {
            const DiskLibError error =
                DiskLibCreateInt(&param, true, info->encodingExplicit, info->encoding,
                                 DiskLibCloneProgress, &progressRecord);
            return DiskLibOk(error) ? error : Failed(error, "create clone");
        }
        // The copied link brings the data, and so the digest of its own.
        DiskLibCreateParam child = param;
        child.flags |= CREATE_NO_DIGEST;
        if (parent == nullptr) {
            const DiskLibError error =
                DiskLib_CreateSibling(source, &child, DiskLibCloneProgress, &progressRecord);
            return DiskLibOk(error) ? error : Failed(error, "create sibling");
        }
        DiskLibHandle handle = nullptr;
        DiskLibError error = DiskLib_Open(parent, OPEN_NOIO | OPEN_RDONLY, Ring(), &handle);
        if (!DiskLibOk(error)) {
            return Failed(error, "open parent");
        }
        error = SettleNative(handle, &child);
        if (DiskLibOk(error)) {
            error = DiskLib_CreateChild(handle, &child, DiskLibCloneProgress, &progressRecord);
        }
        DiskLib_Close(handle);
        return DiskLibOk(error) ? error : Failed(error, "create child");
    }

    // Parents whose objects take no snapshots by themselves keep them. Where they do, the storage
    // is told of a child that isn't one.
    DiskLibError SettleNative(DiskLibHandle handle, DiskLibCreateParam* child) {
        const bool isNative = (child->flags & CREATE_NATIVE_SNAPSHOT) != 0;
        if (child->objParams == nullptr || child->objParams->objType != OBJ_TYPE_BREL ||
            (!isNative && child->objParams->keys == nullptr)) {
            return DISKLIB_SUCCESS;
        }
        DiskLibInfo* record = nullptr;
        const DiskLibError error = DiskLib_GetInfo(handle, &record);
        const OwnedDiskLibInfo parentInfo(record);
        if (!DiskLibOk(error) || parentInfo->objParams == nullptr ||
            parentInfo->objParams->objType != OBJ_TYPE_BREL) {
            return error;
        }
        bool capable = false;
        const ObjLibError objError = ObjLib_IsCapabilitySupportedByObjID(
            nullptr, parentInfo->objParams, isNative ? "nativePossible" : "nativeRpUriConst",
            &capable);
        if (isNative) {
            child->flags |= capable ? 0 : CREATE_NATIVE_KEEP_OBJECT;
        } else if (capable) {
            return MarkChild(child);
        }
        return DiskLib_MakeErrorFromObj(objError);
    }

    DiskLibError MarkChild(DiskLibCreateParam* child) {
        if (madeObjParams == nullptr) {  // else they are the record's already
            const DiskLibError error = DiskLib_CopyObjExtParams(child->objParams, &madeObjParams);
            if (!DiskLibOk(error)) {
                return error;
            }
            child->objParams = param.objParams = madeObjParams;
        }
        DDBSet(madeObjParams->keys, "brel.IsZdom", "%s", "true");
        return DISKLIB_SUCCESS;
    }

    DiskLibError Open(DiskLibHandle* destination) const {
        const DiskLibError error = DiskLib_Open(
            param.fileName, destinationFlags | (wholeChain ? 0 : OPEN_PARENT), Ring(), destination);
        return DiskLibOk(error) ? error : Failed(error, "open the new disk");
    }

    DiskLibError CopyDatabase(DiskLibHandle destination) const {
        if (wholeChain) {
            const DiskLibError error = DiskLibDBCopy(source, destination, true, param.ddbCopyMask);
            return DiskLibOk(error) ? DiskLibDBSet(destination, "deletable", "true", true, true)
                                    : error;
        }
        DiskLibError error = DISKLIB_SUCCESS;
        for (const char* const* key = DatabaseKeysWith(DBKEY_LINK_COPY); *key != nullptr; key++) {
            char* text = nullptr;
            if ((DatabaseKeyOf(*key).rules & DBKEY_LINK_KEEPS_OWN) != 0) {
                DiskLibDBGet(destination, *key, false, &text);
            }
            const Owned<char> own(text);
            if (own == nullptr && DiskLibOk(error)) {
                error = DiskLibDBCopyEntry(source, destination, *key, false, true);
            }
        }
        return error;
    }

    DiskLibError Fill(DiskLibHandle destination) {
        if (destination->chain->capacity < info->capacity) {
            return DiskLibRefuse(
                DISKLIB_RAWTOOSMALL,
                "DISKLIB-LIB_CLONE   : The destination disk is not large enough: %lu < %lu\n",
                destination->chain->capacity, info->capacity);
        }
        DiskLibError error = DISKLIB_SUCCESS;
        if (Ring() != nullptr && info->encrypted) {
            error = DiskLib_ReencryptDescriptor(destination, Ring());
            if (!DiskLibOk(error)) {
                return Failed(error, "re-encrypt descriptor");
            }
        }
        error = CopyDatabase(destination);
        if (!DiskLibOk(error)) {
            return Failed(error, "copy DDB");
        }
        error = DiskLib_DigestPostClone(source, destination, &param, info.get(), chain.get());
        if (!DiskLibOk(error)) {
            return Failed(error, "create digest metadata on destination");
        }
        DiskLib_SetPerformanceHint(destination, DISKLIB_HINT_LONG_OPERATION);
        progressRecord.from = progressRecord.done;
        progressRecord.to = progressRecord.total;
        error = CopyByStorage(destination);
        if (!DiskLibOk(error) && error != DISKLIB_CANCELLED) {
            error = DiskLibCopyAllocated(source, destination, wholeChain,
                                         fresh && ReadsAsZeros(destination), DiskLibCloneProgress,
                                         &progressRecord);
        }
        if (DiskLibOk(error)) {
            error = DiskLibCloneDone(source, destination, info->CID, DiskLibCloneProgress,
                                     &progressRecord, !keepsFilters);
        }
        if (!DiskLibOk(error)) {
            return Failed(error, "copy the disk");
        }
        const bool onBrel = param.objParams != nullptr && param.objParams->objType == OBJ_TYPE_BREL;
        if ((param.flags & CREATE_FINALIZE_COPIED_CHILD) != 0 ||
            ((param.flags & CREATE_FINALIZE_OBJECT_CHILD) != 0 && onBrel)) {
            error = DiskLib_FinalizeCopiedChild(destination, param.flags,
                                                reinterpret_cast<void*>(DiskLibCloneProgress),
                                                &progressRecord);
        }
        return DiskLibOk(error) ? error : Failed(error, "finalize the copy");
    }

    // A filter that encrypts makes noise of what the new file doesn't hold.
    static bool ReadsAsZeros(DiskLibHandle destination) {
        uint8_t data[DISKLIB_SECTOR_SIZE];
        return !destination->filtered ||
               (DiskLibOk(DiskLib_Read(destination, 0, 1, data, nullptr, nullptr)) &&
                IsZero(data, sizeof data));
    }

    // Any failure but a cancellation leaves it to the library.
    DiskLibError CopyByStorage(DiskLibHandle destination) {
        const DiskLinkInfo* top = chain->links.front();
        if (!wholeChain) {
            return top->nativeParentHint != nullptr
                       ? DiskLinkCopyDiffs(source->chain->links, destination->chain->links,
                                           DiskLibCloneProgress, &progressRecord)
                       : DISKLIB_NOTSUPPORTED;
        }
        const bool isSameShape = chain->links.size() == 1 && top->createType == param.createType &&
                                 DiskLib_IsGarn(param.createType) &&
                                 !DiskLib_IsRaw(param.createType) &&
                                 destination->chain->capacity == info->capacity;
        const bool onFiles =
            param.objParams != nullptr && param.objParams->objType == OBJ_TYPE_FILE;
        constexpr DiskLibCreateFlags excluding = CREATE_NO_NATIVE_CLONE | CREATE_CHANGE_CONFIG;
        return isSameShape && onFiles && (param.flags & excluding) == 0
                   ? DiskLibNativeGarnClone(source, destination, nullptr, 0, nullptr,
                                            DiskLibCloneProgress, &progressRecord)
                   : DISKLIB_NOTSUPPORTED;
    }

    DiskLibHandle source;
    const char* parent;
    bool wholeChain;
    DiskLibCreateParam param;
    DiskLibCloneProgressRecord progressRecord = {};
    OwnedDiskLibInfo info;
    OwnedChainInfo chain;
    ObjExtParams* madeObjParams = nullptr;
    bool madeCrypto = false;
    bool fresh = false;
    bool keepsFilters = true;  // the source's, and so the data as they left it
};

}  // namespace

bool DiskLibCloneProgress(void* clientData, uint64_t position, uint64_t maximum) {
    auto* record = static_cast<DiskLibCloneProgressRecord*>(clientData);
    const double share = maximum == 0 ? 1.0
                                      : static_cast<double>(std::min(position, maximum)) /
                                            static_cast<double>(maximum);
    const uint64_t done =
        position >= maximum
            ? record->to
            : record->from +
                  static_cast<uint64_t>(static_cast<double>(record->to - record->from) * share);
    record->done = std::max(record->done, done);
    return record->function == nullptr ||
           record->function(record->clientData, record->done, record->total);
}

DiskLibError DiskLibCloneGrow(DiskLibHandle source, const char* parent, DiskLibCreateParam* param,
                              DiskLibProgressFunc progress, void* progressData, bool grow,
                              bool wholeChain, uint32_t worldID) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (param == nullptr) {
        return DISKLIB_INVAL;
    }
    if (worldID != 0) {  // the hypervisor copies for its worlds
        return DISKLIB_NOTSUPPORTED;
    }
    if (!DiskLibHandleIsValid(source)) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Invalid handle.\n");
    }
    std::string digest;
    DiskLibError error = DiskLibDigestClone(source, parent, param, wholeChain, &digest);
    if (DiskLibOk(error)) {
        error = Clone(source, parent, param, progress, progressData, wholeChain).Run(grow);
    }
    if (!DiskLibOk(error) && !digest.empty()) {
        DiskLibDigestUnlink(digest.c_str(), digest.c_str());
    }
    return error;
}

DiskLibError DiskLibCloneDone(DiskLibHandle source, DiskLibHandle destination, uint32_t contentID,
                              DiskLibProgressFunc progress, void* progressData, bool ownFilters) {
    DiskLibError error = DiskLib_SetPerformanceHint(destination, DISKLIB_HINT_NORMAL);
    if (DiskLibOk(error)) {
        error = DiskLib_Sync(destination, nullptr, nullptr);
    }
    if (!DiskLibOk(error)) {
        return Failed(error, "write out the copy");
    }
    DiskLibInfo* record = nullptr;
    error = DiskLib_GetInfo(destination, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return Failed(error, "get disk info");
    }
    info->CID = contentID;
    if (ownFilters) {
        error = DiskLib_BlockTrackClone(source, info->linkFileNames[0], destination);
        if (DiskLibOk(error)) {
            error = DiskLibSidecarClone(source, destination, progress, progressData,
                                        SidecarCopy::Metadata);
        }
        return DiskLibOk(error) ? DiskLib_SetInfo(destination, info.get())
                                : Failed(error, "clone sidecars");
    }
    return DiskLibCloneFiltersInt(info->linkFileNames[0], source, destination, info.get(), progress,
                                  progressData, DISKLIB_NOTIFY_CLONE);
}

DiskLibError DiskLib_CloneWithWorldID(DiskLibHandle source, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData,
                                      uint32_t worldID) {
    return DiskLibCloneGrow(source, nullptr, param, progress, progressData, false, true, worldID);
}

DiskLibError DiskLib_Clone(DiskLibHandle source, DiskLibCreateParam* param,
                           DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_CloneWithWorldID(source, param, progress, progressData, 0);
}

DiskLibError DiskLib_CloneChildWithDestParent(DiskLibHandle source, const char* parent,
                                              DiskLibCreateParam* param,
                                              DiskLibProgressFunc progress, void* progressData,
                                              uint32_t worldID) {
    return DiskLibCloneGrow(source, parent, param, progress, progressData, false, false, worldID);
}

DiskLibError DiskLib_CloneChildWithWorldID(DiskLibHandle source, DiskLibCreateParam* param,
                                           DiskLibProgressFunc progress, void* progressData,
                                           uint32_t worldID) {
    return DiskLib_CloneChildWithDestParent(source, nullptr, param, progress, progressData,
                                            worldID);
}

DiskLibError DiskLib_CloneChild(DiskLibHandle source, DiskLibCreateParam* param,
                                DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_CloneChildWithWorldID(source, param, progress, progressData, 0);
}

DiskLibError DiskLib_NotifyClone(DiskLibHandle handle, const char* filters,
                                 DiskLibProgressFunc progress, void* progressData) {
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_GetInfo(handle, &record);
    const OwnedDiskLibInfo info(record);
    if (DiskLibOk(error)) {
        error = DiskLibNotifyClone(handle, filters, info.get(), progress, progressData);
    }
    return DiskLibOk(error) ? error : Failed(error, "send clone notification");
}

DiskLibError DiskLib_PostCloneRDM(const char* source, const char* destination,
                                  DiskLibProgressFunc progress, void* progressData) {
    DiskLibHandle from = nullptr;
    DiskLibError error = DiskLib_Open(source, OPEN_NOIO, nullptr, &from);
    if (!DiskLibOk(error)) {
        return Failed(error, "open source");
    }
    DiskLibHandle to = nullptr;
    DiskLibInfo* record = nullptr;
    error = DiskLib_OpenWithInfo(destination, OPEN_NOIO, nullptr, &to, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        Failed(error, "open destination");
        DiskLib_Close(from);
        return error;
    }
    for (const char* const* next = DatabaseKeysWith(DBKEY_DEVICE_MAP); *next != nullptr; next++) {
        const char* key = *next;
        if (DiskLibOk(error)) {
            error = DiskLibDBCopyEntry(from, to, key, true, false);
        }
    }
    if (DiskLibOk(error)) {
        error = DiskLibCloneFiltersInt(destination, from, to, info.get(), progress, progressData,
                                       DISKLIB_NOTIFY_CLONE);
    }
    DiskLib_Close(from);
    const DiskLibError closeError = DiskLib_Close(to);
    return DiskLibOk(error) ? closeError : error;
}
