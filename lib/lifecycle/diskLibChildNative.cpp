// Children that are snapshots of the storage.
#include "disk/diskLibNative.h"

#include <memory>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "companion/diskLibDigestInt.h"
#include "disk/changeTrackingInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLibSectorSizeInt.h"
#include "disk/diskLinkNativeInt.h"
#include "io/file.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "object/objLib.h"

namespace {

// Makes a child by letting the storage snapshot or clone its parent, and also prepares such a
// snapshot ahead of time. PrepareOrCreate picks the way: a file-backed parent goes to the garn
// clone, an object-backed one is checked, described in a DiskLibNativeRecord and handed to the
// disk chain. Unless postprocessing is switched off, the finished child is then opened and its
// descriptor completed; if that fails, Remove takes the child back, guided by the parent's state
// noted before the snapshot. A preparation may run on after the call returns, so its record lives
// on the heap until the callback arrives.
constexpr char deletableKey[] = "deletable";
constexpr char noIdentity[] = "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00";

// Hands the error back unchanged, so that a caller can log and return in one statement.
DiskLibError Failed(DiskLibError error, const char* what) {
    Log("DISKLIB-LIB_CREATE   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    return error;
}

bool IsFile(const DiskLibInfo* info) {
    // A disk without object parameters counts as a file, so code past this test may use objParams
    // without checking it for null.
    return info->objParams == nullptr || info->objParams->objType == OBJ_TYPE_FILE;
}

bool IsRoot(const DiskLibInfo* info) {
    // Both signs have to agree: a disk with no parent content ID but a file name hint is still
    // treated as having a parent.
    return info->parentCID == DISKLIB_NO_PARENT &&
           (info->parentFileNameHint == nullptr || *info->parentFileNameHint == '\0');
}

bool IsCapable(const DiskLibInfo* info, const char* capability) {
    // A query that fails counts as a missing capability, not as an error of its own.
    bool capable = false;
    return ObjLib_IsCapabilitySupportedByObjID(nullptr, info->objParams, capability, &capable) ==
               OBJLIB_SUCCESS &&
           capable;
}

// Whether storage can take the snapshot. Distributed storage decides that for each object, and
// knows chains; elsewhere only a disk alone can be one's source.
DiskLibError CheckStorage(const DiskLibInfo* info, const DiskLibCreateParam* param,
                          bool prepareOnly, bool* mayChain) {
    *mayChain = false;
    // Worked out here but used only for objects that aren't OBJ_TYPE_BREL; those others may have a
    // parent.
    const DiskLibError notRoot = IsRoot(info) ? DISKLIB_SUCCESS : DISKLIB_INVAL;
    if (info->objParams->objType != OBJ_TYPE_BREL) {
        return DiskLibOk(notRoot)
                   ? notRoot
                   : DiskLibRefuse(notRoot,
                                   "DISKLIB-LIB_CREATE   : Cannot natively snap non-native "
                                   "snapshot.\n");
    }
    if (prepareOnly) {
        return DiskLibRefuse(DISKLIB_NOTSUPPORTED,
                             "DISKLIB-LIB_CREATE   : Cannot prepare disk on Brel.\n");
    }
    // The force and writable flags settle the matter first, so the storage isn't asked for its
    // capability when either is set.
    const bool isForced = (param->flags & CREATE_NATIVE_FORCE) != 0;
    *mayChain = isForced || (param->flags & CREATE_NATIVE_WRITABLE) != 0 ||
                IsCapable(info, "nativePossible");
    return *mayChain ? DISKLIB_SUCCESS
                     : DiskLibRefuse(DISKLIB_INVAL,
                                     "DISKLIB-LIB_CREATE   : Parent kelp %s does not have native "
                                     "capability.\n",
                                     info->linkFileNames[0]);
}

DiskLibError FillRecord(DiskLibHandle parent, const DiskLibInfo* info,
                        const DiskLibCreateParam* param, bool mayChain,
                        DiskLibNativeRecord* record) {
    const DiskLibCreateType type = info->topCreateType;
    // A garn disk passes in any case, a brelSparse one only where CheckStorage allowed chains. The
    // constructor of DiskLibNativeRecord relies on these being the two types that get through.
    if (type != DISKLIB_CREATE_GARN && (type != DISKLIB_CREATE_BREL_SPARSE || !mayChain)) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Unsupported disk type '%s'.\n",
                             DiskLib_CreateTypeStr(type));
    }
    // Comes before the snapshot is started, so an error here ends the attempt with no child made.
    DiskLibError error = DiskLibBlockTrackPreChild(parent, type);
    if (!DiskLibOk(error)) {
        return error;
    }
    record->param.nativePossible = mayChain || param->nativePossible;
    // Without a new identity the child's object parameters are a copy of the parent's. With one
    // they are made afresh for the child's file name, with the parent's object type and the
    // caller's policy.
    if ((param->flags & CREATE_NEW_IDENTITY) == 0) {
        error = record->CopyObjParams(info->objParams);
    } else {
        ObjExtParams* made = nullptr;
        const char* policy = param->objParams != nullptr ? param->objParams->policy : nullptr;
        error =
            DiskLib_CloneCreateObjExtParams(info, param->fileName, type, info->objParams->objType,
                                            policy, nullptr, param->flags, &made);
        if (DiskLibOk(error)) {
            // The record takes a copy of its own, so the set made above is freed whether or not
            // the copy worked.
            error = record->CopyObjParams(made);
            DiskLib_FreeObjExtParams(&made);
        }
    }
    if (!DiskLibOk(error)) {
        return Failed(error, "copy object params");
    }
    // Has to follow CopyObjParams, which sets this pointer. The record's param.objParams points to
    // the same object, so the caller's values set below are seen through both.
    ObjExtParams* objParams = record->extent.objParams;
    if (param->objParams != nullptr) {
        objParams->backEndByte = param->objParams->backEndByte;
    }
    if (param->objExtra != nullptr) {
        objParams->backEndLong = reinterpret_cast<uintptr_t>(param->objExtra);
    }
    return DISKLIB_SUCCESS;
}

// --- A preparation that takes its time

struct Preparation {
    // Holds the parameters the storage works from, so it must live until PreparationDone runs.
    std::unique_ptr<DiskLibNativeRecord> record;
    DiskLibMessageCB done;
    void* doneData;
};

void PreparationDone(void* data, DiskLibError error) {
    // Takes back the ownership that Prepare gave away as a plain pointer.
    std::unique_ptr<Preparation> preparation(static_cast<Preparation*>(data));
    // The callback and its data are copied out so that the record can be freed before the host is
    // told.
    const Preparation last = {nullptr, preparation->done, preparation->doneData};
    preparation.reset();
    last.done(last.doneData, nullptr, error);
}

DiskLibError Prepare(DiskLibHandle parent, std::unique_ptr<DiskLibNativeRecord> record,
                     DiskLibMessageCB done, void* doneData, DiskLibProgressFunc progress,
                     void* progressData) {
    // Taken before the move below, which empties `record`. The object itself stays where it is on
    // the heap, so the pointer remains valid.
    DiskLibCreateParam* param = &record->param;
    auto* preparation = new Preparation{std::move(record), done, doneData};
    // With DISKLIB_ASYNC the callback owns the preparation and frees it. Other results are taken
    // to mean that the callback won't run: the preparation is freed here, and DiskLib_PrepareChild
    // reports the result to the host.
    const DiskLibError error = DiskChainPrepareNativeSnap(parent->chain, param, PreparationDone,
                                                          preparation, progress, progressData);
    if (error != DISKLIB_ASYNC) {  // else it may be gone
        delete preparation;
    }
    return DiskLibOk(error) || error == DISKLIB_ASYNC ? error : Failed(error, "prepare snapshot");
}

// --- The new child

DiskLibError Describe(DiskLibHandle parent, const DiskLibInfo* parentInfo, DiskLibHandle child,
                      const DiskLibInfo* info, const DiskLibCreateParam* param,
                      DiskLibProgressFunc progress, void* progressData) {
    // Tests the child's type and capacity against the parent's sector sizes before these are
    // copied, so an unsuitable pair stops before the child's database is changed.
    DiskLibError error = DiskLib_CheckSectorSizeSupport(
        info->topCreateType, info->capacity, parentInfo->logicalSectorSize,
        parentInfo->physicalSectorSize, 0, param->fileName);
    if (DiskLibOk(error)) {
        error = DiskLibCopySectorSize(parent, child);
    }
    if (DiskLibOk(error) && (param->flags & CREATE_NEW_IDENTITY) != 0) {
        error = DiskLibDBSet(child, "hrb.uuid", noIdentity, false, true);
    }
    if (DiskLibOk(error) && (param->flags & CREATE_NO_DIGEST) != 0) {
        error = DigestUnregister(child);  // it names one as its parent does
    }
    // Comes last, so that the filters are told of the child after its sector size, identity and
    // digest entries are settled.
    if (DiskLibOk(error) && (param->flags & CREATE_NO_FILTERS) == 0) {
        error = DiskLibCloneFiltersInt(param->fileName, parent, child, info, progress, progressData,
                                       DiskLibSnapshotNotifyKind(param->flags, param->objParams));
    }
    return error;
}

// What a snapshot changes, as it was.
struct Former {
    // Must be built before the snapshot starts: afterwards the child's file exists and the
    // parent's entries may have changed, and Remove would decide on the wrong state.
    Former(DiskLink* parent, const char* child)
        : isSnapshot(DiskLinkValue(parent, "objectParentUri") != nullptr),
          hasChild(File_Exists(child)),
          deletable(DiskLinkValue(parent, deletableKey)) {}

    bool isSnapshot;  // the parent
    // The child's file was there before this call, which is how a resumed snapshot is recognised.
    bool hasChild;
    // Null if the parent had no such entry; Remove then deletes the entry instead of restoring a
    // value.
    Owned<char> deletable;
};

// The child may have an object that the parent needs: that goes back before the child is deleted.
// One that took over a running object can't give it back any more, and stays. So does one that was
// resumed, which can be done again.
void Remove(DiskLibHandle parent, const Former& former, const DiskLibCreateParam* param) {
    // A root parent doesn't stop here, even if the child's file existed before. A parent that was
    // a snapshot itself goes on only when the child is new and not writable.
    if (former.isSnapshot && (former.hasChild || (param->flags & CREATE_NATIVE_WRITABLE) != 0)) {
        Log("DISKLIB-LIB_CREATE   : '%s' stays, as it has the running object.\n", param->fileName);
        return;
    }
    KeySafeUserRing* ring = DiskLibRingOf(param);
    DiskLink* link = parent->chain->links;
    // A parent that was already a snapshot has no object to get back, so this step counts as done.
    DiskLibError error = former.isSnapshot
                             ? DISKLIB_SUCCESS
                             : DiskChainReturnObject(parent->chain, param->fileName, ring);
    // Deleting waits for the object's return: if that fails, the child stays, because the parent's
    // object could go with it.
    if (DiskLibOk(error)) {
        error = DiskLib_Unlink(param->fileName, ring);
    }
    // The parent's mark is put back only after the child is gone; as long as the child exists, the
    // mark stays as the snapshot left it.
    if (DiskLibOk(error) && (param->flags & CREATE_NATIVE_CLONE_OPTION) != 0) {
        error = former.deletable != nullptr
                    ? DiskLinkDDBSet(link, deletableKey, former.deletable.get(), false)
                    : DiskLinkDDBRemove(link, deletableKey, false);
    }
    // Logged and not returned, since the caller reports the error that made the cleanup necessary.
    if (!DiskLibOk(error)) {
        Failed(error, "clean up native child");
    }
}

DiskLibError PrepareOrCreate(DiskLibHandle parent, DiskLibCreateParam* param, DiskLibMessageCB done,
                             void* doneData, DiskLibProgressFunc progress, void* progressData,
                             bool prepareOnly) {
    // Expects a valid handle and a record with a file name; DiskLib_PrepareChild checks both
    // before it calls. The callback is used only with prepareOnly.
    DiskLibInfo* text = nullptr;
    DiskLibError error = DiskLib_GetInfo(parent, &text);
    const OwnedDiskLibInfo info(text);
    // The log keeps the real cause, while the caller gets DISKLIB_INVAL whatever it was.
    if (!DiskLibOk(error)) {
        Failed(error, "get lib info");
        return DISKLIB_INVAL;
    }
    const Former former(parent->chain->links, param->fileName);
    if (IsFile(info.get())) {
        if (prepareOnly) {
            return DiskLibRefuse(DISKLIB_NOTSUPPORTED,
                                 "DISKLIB-LIB_CREATE   : Cannot prepare a file-based disk.\n");
        }
        // Translates the create flags for the clone call. CREATE_NATIVE_NO_POSTPROCESS turns the
        // clone of a file into a dry run, and CREATE_NATIVE_CLONE_OPTION keeps the source.
        const uint32_t flags =
            NATIVE_CLONE_LAZY |
            ((param->flags & CREATE_NATIVE_NO_POSTPROCESS) != 0 ? NATIVE_CLONE_DRY_RUN : 0) |
            ((param->flags & CREATE_NATIVE_CLONE_OPTION) != 0 ? NATIVE_CLONE_KEEP_SOURCE : 0);
        error = DiskLibNativeGarnClone(parent, nullptr, param->fileName, flags, param->crypto,
                                       progress, progressData);
    } else {
        bool mayChain = false;
        error = CheckStorage(info.get(), param, prepareOnly, &mayChain);
        // The child takes type and encoding from the parent; the createType in the caller's record
        // plays no part on this path.
        auto record = std::make_unique<DiskLibNativeRecord>(param, info->topCreateType,
                                                            info->encodingExplicit, info->encoding);
        if (DiskLibOk(error)) {
            error = FillRecord(parent, info.get(), param, mayChain, record.get());
        }
        // The snapshot hasn't started yet, so there is no child to remove.
        if (!DiskLibOk(error)) {
            return error;
        }
        // A preparation takes the record with it. In the other case the record is freed at the end
        // of this block, after the snapshot call has returned.
        if (prepareOnly) {
            return Prepare(parent, std::move(record), done, doneData, progress, progressData);
        }
        error = DiskChainNativeSnap(parent->chain, &record->param, progress, progressData);
    }
    if (!DiskLibOk(error)) {
        return Failed(error, "do native snapshot");
    }
    // The child is left as the storage made it, without being opened, and without the sector size,
    // identity, digest and filter steps in Describe.
    if ((param->flags & CREATE_NATIVE_NO_POSTPROCESS) != 0) {
        return error;
    }
    // The lambda may hold references to local variables because DiskLibPostCreateChild calls it
    // before it returns.
    error =
        DiskLibPostCreateChild(param, 0, [&](DiskLibHandle child, const DiskLibInfo* childInfo) {
            return Describe(parent, info.get(), child, childInfo, param, progress, progressData);
        });
    if (!DiskLibOk(error)) {
        Failed(error, "complete native child create");
        Remove(parent, former, param);
    }
    return error;
}

}  // namespace

// --- Records

DiskLibNativeRecord::DiskLibNativeRecord(const DiskLibCreateParam* source, DiskLibCreateType type,
                                         bool writeEncoding, uint32_t encoding)
    : param(), extent(), mName(source->fileName) {
    // The disk is created as a custom one with a single extent, while its descriptor names the
    // real type.
    param.createType = DISKLIB_CREATE_CUSTOM;
    param.descriptorCreateType = type;
    param.adapterType = source->adapterType;
    param.flags = source->flags;
    // Just the pointer is taken over, so the caller's crypto record has to outlive this one, also
    // during a preparation that runs on.
    param.crypto = source->crypto;
    // Points into the record's own copy of the name, and `extents` below to its own member. The
    // record must therefore stay at one address; handing on the unique_ptr doesn't move it.
    param.fileName = mName.data();
    param.writeEncoding = writeEncoding;
    param.encoding = encoding;
    param.numExtents = 1;
    param.extents = &extent;
    // Both pointers share one copy of the hint. Without a hint they stay null from the
    // initialisation above.
    if (source->hintFile != nullptr) {
        mHint = source->hintFile;
        param.hintFile = extent.hintFile = mHint.c_str();
    }
    extent.perm = EXTENT_RW;
    extent.create = true;
    extent.extentType = type == DISKLIB_CREATE_BREL_SPARSE ? EXTENT_BREL_SPARSE : EXTENT_GARN;
    extent.flat.allocateType = source->allocType;
}

DiskLibNativeRecord::~DiskLibNativeRecord() {
    // Frees the object parameters once, although param.objParams points to them too. backingFile
    // isn't freed, as it points into the string mFile.
    DiskLib_FreeObjExtParams(&extent.objParams);
    free(extent.backingName);
}

// If the copy fails, param.objParams stays as it was. The backing file's name is built from the
// record's own name and descriptor type, and kept in mFile so that the extent's pointer stays
// valid.
DiskLibError DiskLibNativeRecord::CopyObjParams(const ObjExtParams* objParams) {
    const DiskLibError error = DiskLib_CopyObjExtParams(objParams, &extent.objParams);
    if (!DiskLibOk(error)) {
        return error;
    }
    param.objParams = extent.objParams;
    if (ObjLib_IsCapabilitySupported(objParams->objType, "namespaceFileNeeded")) {
        const Owned<char> file(DiskLibGarnExtentName(param.descriptorCreateType, mName.c_str()));
        mFile = file.get();
        extent.backingFile = mFile.data();
    }
    return error;
}

// --- What hosts call

DiskLibError DiskLibCreateChildNative(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData) {
    return PrepareOrCreate(parent, param, nullptr, nullptr, progress, progressData, false);
}

// With a callback given, the result goes through it and the return value is DISKLIB_ASYNC, even
// for an invalid handle. The callback may therefore run before this function returns, and a caller
// must have its data ready by then. Only a null callback is reported directly.
DiskLibError DiskLib_PrepareChild(DiskLibHandle parent, DiskLibCreateParam* param,
                                  DiskLibMessageCB done, void* doneData,
                                  DiskLibProgressFunc progress, void* progressData) {
    if (done == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLibError error = DISKLIB_INVAL;
    if (DiskLibHandleIsValid(parent) && param != nullptr && param->fileName != nullptr) {
        if ((param->flags & CREATE_NATIVE_SNAPSHOT) != 0) {
            error = PrepareOrCreate(parent, param, done, doneData, progress, progressData, true);
        } else {
            DISKLIB_LOG(logInfo, "LIB_CREATE   ", "only supported for native snapshots.");
            if (progress != nullptr) {
                progress(progressData, 0, 100);
            }
            error = DISKLIB_NOTSUPPORTED;
        }
    }
    // Keeps the callback to one call: for DISKLIB_ASYNC it's left to PreparationDone.
    if (error != DISKLIB_ASYNC) {
        done(doneData, nullptr, error);
    }
    return DISKLIB_ASYNC;
}

DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle handle, DiskLibCreateFlags flags,
                                         void* function, void* data) {
    if (!DiskLibHandleIsValid(handle)) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid handle.\n");
    }
    // Works on the first link of the handle's chain. The function arrives as a plain pointer and
    // is cast, so it must have the signature of DiskLibProgressFunc.
    return DiskLinkFinalizeCreateNativeChild(handle->chain->links, flags,
                                             reinterpret_cast<DiskLibProgressFunc>(function), data);
}

DiskLibError DiskLibSetNativeCapability(const char* name, const char* objectID,
                                        ObjExtParams* objParams, bool activate) {
    constexpr char key[] = "brel.EACapabilities";
    constexpr uint32_t nativeSnapshots = 1 << 4;
    constexpr uint32_t capabilities = 128;  // of ObjLib_SetExtParams
    // Other storage has no such setting, so there is nothing to change and that counts as success.
    if (objParams == nullptr || objParams->objType != OBJ_TYPE_BREL) {
        return DISKLIB_SUCCESS;
    }
    uint32_t value = 0;
    // A missing entry is refused instead of being read as 0, because the other bits in it would be
    // lost when it is written back.
    if (objParams->keys == nullptr || !DDBGetUint32(objParams->keys, key, &value)) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CREATE   : Failed to get capability of extent %s.\n",
                             objectID);
    }
    Log(activate ? "DISKLIB-LIB_CREATE   : Activate the native snapshot capability of %s.\n"
                 : "DISKLIB-LIB_CREATE   : Take away the ability to create native snapshots for "
                   "%s.\n",
        name);
    // Changes bit 4, worth 16, and leaves the rest: taking it away turns 19 into 3, activating it
    // turns 3 into 19 again.
    value = activate ? value | nativeSnapshots : value & ~nativeSnapshots;
    // The caller's objParams are changed in memory first, since they are what ObjLib_SetExtParams
    // writes; they keep the new value even if that call fails.
    DDBSet(objParams->keys, key, "%u", value);
    const DiskLibError error = DiskLib_MakeErrorFromObj(
        ObjLib_SetExtParams(objectID, capabilities, objParams, nullptr, nullptr, nullptr));
    return DiskLibOk(error) ? error : Failed(error, "set native capability");
}
