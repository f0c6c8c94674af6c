// New disks from snapshots whose running object is in use.
//
// Storage can only let the running object itself go back to one of its snapshots. So a further
// snapshot first keeps what it holds. Either the disk that had the running object gets that for
// good, or the new disk only borrows the object: once it is filled it gets a snapshot of its own,
// and the object what it held before.
#include <cstring>
#include <string>

#include "base/util.h"
#include "disk/diskLinkLockInt.h"
#include "disk/diskLinkNativeInt.h"
#include "io/file.h"

namespace {

// Builds a disk on the running object itself after saving that object's contents in a snapshot,
// and later ends such a loan. NestedSnapshot::Run gathers what it needs, takes the keeping
// snapshot, writes descriptors and reverts the object; its flags tell Undo how far it came.
// Without CREATE_NATIVE_WRITABLE the new descriptor records the running object under
// objectParentUri and the kept one under nativeCopyPrepareID. Finalisation reads these keys back,
// gives the disk a snapshot of its own, reverts the running object and drops the loan's keys last,
// so that a failed run can be repeated.
constexpr uint32_t unlinkOfDisk = 0x100;  // flags of ObjLib_Unlink
constexpr uint32_t unlinkUnreferenced = 0x4;
constexpr uint32_t snapshotReplaces = 0x100;  // the snapshot's source goes when it is closed

constexpr char parentUriKey[] = "objectParentUri";
constexpr char copyIDKey[] = "nativeCopyPrepareID";
// Presence alone counts: Describe writes the key when a lock file was made, and GiveSnapshot
// merely asks whether it exists, to have that lock removed.
constexpr char lockFileKey[] = "forceCreatedLockFile";

struct ObjExtParamsDeleter {
    void operator()(ObjExtParams* params) const {
        ObjLib_FreeExtParams(&params);
    }
};
using OwnedObjExtParams = std::unique_ptr<ObjExtParams, ObjExtParamsDeleter>;

// Logs and converts a failure in one expression, so that callers can return the result. Undo and
// GiveBack use it for the log line and drop the result.
DiskLibError Failed(const char* what, const char* objectID, ObjLibError error) {
    Log("DISKLIB-LINK  : Failed to %s object '%s': %s\n", what, objectID, ObjLib_Err2String(error));
    return DiskLib_MakeErrorFromObj(error);
}

// `directory` has the object's descriptor.
DiskLibError ReadParams(const char* objectID, const char* directory, OwnedObjExtParams* params) {
    ObjExtParams* record = nullptr;
    const ObjLibError error =
        ObjLib_GetExtParams(objectID, reinterpret_cast<uint64_t>(directory), &record);
    // Owned before the error is looked at, so that a record that came with a failure would be
    // freed as well.
    params->reset(record);
    return error == OBJLIB_SUCCESS ? DISKLIB_SUCCESS
                                   : Failed("get ext params for", objectID, error);
}

// An object that is open only to be asked for things as a whole.
class WholeObject {
public:
    ~WholeObject() {
        // Zero means that there is nothing to close, as for an object on which Open was not
        // called.
        if (handle != 0) {
            ObjLib_Close(&handle);
        }
    }
    WholeObject() = default;
    WholeObject(const WholeObject&) = delete;
    WholeObject& operator=(const WholeObject&) = delete;

    DiskLibError Open(const char* objectID) {
        ObjOpenParams open = {};
        open.objectID = objectID;
        open.openFlags = OBJ_OPEN_NO_IO;
        open.objClass = OBJ_CLASS_VDISK;
        const ObjLibError error = ObjLib_Open(&open, &handle);
        return error == OBJLIB_SUCCESS ? DISKLIB_SUCCESS : Failed("open", objectID, error);
    }

    ObjHandle handle = 0;
};

DiskLibError Revert(const WholeObject& object, const char* objectID, ObjHandle snapshot,
                    const char* snapshotID) {
    // Both objects have to be open here. A success goes through the same conversion as a failure,
    // so callers test the result with DiskLibOk.
    const ObjLibError error = ObjLib_RevertSnapshot(object.handle, snapshot, 0);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-LINK  : Failed to revert object '%s' to '%s': %s\n", objectID, snapshotID,
            ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// A snapshot in both steps, where storage has two.
struct ObjectSnapshot : ObjSnapshotParams {
    ObjectSnapshot() : ObjSnapshotParams() {}
    ~ObjectSnapshot() {
        // The name and the metadata belong to this struct once storage has filled them in. The
        // paths and `destination` are borrowed and have to outlive it.
        free(objectID);
        if (metadata != nullptr) {
            DDBDestroy(metadata);
        }
    }
    ObjectSnapshot(const ObjectSnapshot&) = delete;
    ObjectSnapshot& operator=(const ObjectSnapshot&) = delete;

    DiskLibError Take(ObjHandle object, const char* name) {
        ObjLibError error = OBJLIB_SUCCESS;
        // `destination` must be set by now, as its type decides about the first step.
        // OBJ_TYPE_BREL is snapped in one call; other types prepare first, which can already leave
        // an object under objectID.
        if (destination->objType != OBJ_TYPE_BREL) {
            error = ObjLib_PrepareSnapshot(object, this);
            if (error != OBJLIB_SUCCESS) {
                return Failed("do an inline prepare for", name, error);
            }
        }
        error = ObjLib_Snapshot(object, this);
        if (error == OBJLIB_SUCCESS) {
            return DISKLIB_SUCCESS;
        }
        // Nobody is going to use the prepared object after the second step has failed, so it is
        // unlinked by the name that the first step left.
        if (objectID != nullptr && destination->objType != OBJ_TYPE_BREL) {
            ObjLib_Unlink(objectID, 0, namespacePath);
        }
        return Failed("do temp snapshot for", name, error);
    }
};

class NestedSnapshot {
public:
    // Both pointers are borrowed and have to stay valid until Run is over. CREATE_NATIVE_WRITABLE
    // picks the case in which the running object moves to the new disk for good; without it the
    // object is on loan.
    NestedSnapshot(NativeRequest* request, const char* parentID)
        : mRequest(request),
          mParentID(parentID),
          mIsRoaming((request->param->flags & CREATE_NATIVE_WRITABLE) != 0) {}

    DiskLibError Run() {
        if (File_Exists(mRequest->Path())) {
            LINK_LOG(logError, "Nested snapshots not supported on hot-snapshots.");
            return DISKLIB_INVAL;
        }
        DiskLibError error = mRequest->MakeDescriptor(false, &mDescriptor);
        if (DiskLibOk(error)) {
            // From here on the request's extent names the running object, which ComposeLine later
            // puts into the new descriptor.
            mRequest->NameObject(mParentID);
            error = mParent.Open(mParentID);
        }
        if (DiskLibOk(error)) {
            error = ReadParams(mParentID, nullptr, &mParams);
        }
        if (DiskLibOk(error) && mIsRoaming) {
            error = FindRoamingDescriptor();
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        // The kept snapshot is made with the running object's own parameters.
        // FindRoamingDescriptor may add a key to them, so it has to run before this.
        mKept.destination = mParams.get();
        mKept.namespacePath = mRequest->directory.get();
        // On loan no disk's extent line names the kept snapshot, just nativeCopyPrepareID does, so
        // it is made unreferenced and with a lock file. Otherwise the former disk is going to name
        // it.
        mKept.flags = mIsRoaming ? 0 : OBJ_SNAPSHOT_UNREFERENCED | OBJ_SNAPSHOT_CREATE_LOCK;
        error = mKept.Take(mParent.handle, mParentID);
        // No descriptor has been written and the running object is as it was, so there is nothing
        // for Undo yet.
        if (!DiskLibOk(error)) {
            return error;
        }
        error = Describe();
        if (DiskLibOk(error)) {
            error = GoBack();
        }
        // Where a second disk changes, the new descriptor gets its requested name after the
        // revert. Whoever finds it there finds the object with the source's contents.
        if (DiskLibOk(error) && mIsRoaming) {
            error = DescriptorRename(mDescriptor.get(), mRequest->Path());
        }
        if (!DiskLibOk(error)) {
            Undo();
        }
        return error;
    }

private:
    DiskLibError FindRoamingDescriptor() {
        // The object has to lead back to the disk that has it, and the key for that depends on the
        // type. For types other than these two it stays null, and the request ends in
        // DISKLIB_INVAL before a snapshot is taken.
        const char* key = mRequest->Type() == OBJ_TYPE_PLOX   ? "plox.Descriptor"
                          : mRequest->Type() == OBJ_TYPE_BREL ? "brel.objPath"
                                                              : nullptr;
        if (key != nullptr && mParams->keys != nullptr) {
            mRoaming.reset(DDBGet(mParams->keys, key));
        }
        if (mRoaming == nullptr || *mRoaming == '\0') {
            LINK_LOG(logError, "Failed to reverse-lookup descriptor for object '%s'.", mParentID);
            return DISKLIB_INVAL;
        }
        if (mRequest->Type() == OBJ_TYPE_PLOX) {
            char* text = nullptr;
            File_GetPathName(mRoaming.get(), &text, nullptr);
            const Owned<char> directory(text);
            DDBSet(mParams->keys, "plox.descriptorPath", "%s", directory.get());
        }
        return DISKLIB_SUCCESS;
    }

    // The new disk gets the running object, and who had it the snapshot.
    DiskLibError Describe() {
        DDB* ddb = mDescriptor->ddb;
        // A parent that came with the fresh descriptor doesn't fit a disk that gets the running
        // object itself. On loan, with running object R and kept snapshot K, the keys become R and
        // K, which Finalisation compares later.
        DDBEntryRemove(ddb, parentUriKey);
        if (!mIsRoaming) {
            DDBSet(ddb, parentUriKey, "%s", mParentID);
            DDBSet(ddb, copyIDKey, "%s", mKept.objectID);
        }
        if (mKept.lockFileCreated) {
            DDBSet(ddb, lockFileKey, "TRUE");
        }
        Owned<char> line;
        DiskLibError error = mRequest->ComposeLine(&line);
        if (DiskLibOk(error)) {
            DescriptorReplaceLine(mDescriptor.get(), std::move(line));
            // Set before the write, so that Undo also removes a file that was written in part.
            mHasFile = true;
            DescriptorPutAside(mDescriptor.get());
            error = DescriptorWriteFromDescriptor(mDescriptor.get());
        }
        if (DiskLibOk(error) && !mIsRoaming) {  // the only one that knows what is lent
            error = DescriptorRename(mDescriptor.get(), mRequest->Path());
        }
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to write child descriptor '%s': %s", mRequest->Path(),
                     DiskLib_Err2String(error));
            return error;
        }
        if (!mIsRoaming) {
            return error;
        }
        // Set before the call, as Point can fail after it has changed the former disk's
        // descriptor.
        mIsRoamingChanged = true;
        // With R running and K kept, the former disk now names K as its object and R as its
        // parent. TellPath then lets R lead to the new disk.
        error = Point(mRoaming.get(), mKept.objectID, mParentID);
        return DiskLibOk(error) ? TellPath(mRequest->Path()) : error;
    }

    // Lets the disk at a path name an object, and the one that that was made from.
    DiskLibError Point(const char* path, const char* objectID, const char* parentID) const {
        DiskLibOpenParam open = {};
        open.fileName = path;
        open.flags = OPEN_NOIO | OPEN_INFO_ONLY;
        open.cryptoParams = mRequest->Ring();
        DiskLink* link = nullptr;
        DiskLibError error = DiskLinkOpen(&open, nullptr, &link);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to open roaming descriptor '%s': %s (%d)", path,
                     DiskLib_Err2String(error), error);
            return error;
        }
        // Without a parent the key goes away, which is what Undo asks for when the former disk
        // gets the running object back.
        error = parentID != nullptr ? DiskLinkDDBSet(link, parentUriKey, parentID, true)
                                    : DiskLinkDDBRemove(link, parentUriKey, true);
        if (DiskLibOk(error)) {
            error = DiskLinkUpdateBackendInfo(link, path, nullptr, objectID, nullptr);
        }
        // The link is closed after a failed update, too, and the update's error counts before that
        // of the close.
        const DiskLibError closeError = DiskLinkClose(link);
        return DiskLibOk(error) ? closeError : error;
    }

    // Where the descriptor of the running object lies.
    DiskLibError TellPath(const char* path) const {
        return mRequest->Type() == OBJ_TYPE_BREL
                   ? DiskLinkUpdateBackendInfo(nullptr, mDescriptor->fileName, mRequest->Ring(),
                                               nullptr, path)
                   : DISKLIB_SUCCESS;
    }

    // Last, as nothing that comes after it could fail then.
    DiskLibError GoBack() {
        // The handle belongs to the source disk's open extent, so the source has to stay open
        // until the revert is over.
        const ObjHandle snapshot = ExtentGetObjHandle(mRequest->source->extents);
        mIsReverted = true;
        const DiskLibError error =
            Revert(mParent, mParentID, snapshot, mRequest->source->descriptor->logName);
        DiskLibProgressRecordUpdate(mRequest->progress.get(),
                                    mRequest->extent->length * DISKLIB_SECTOR_SIZE);
        return error;
    }

    // Goes back from the contents to the names: first the running object, then the former disk,
    // then the new descriptor. The kept snapshot goes last, because the first step needs it.
    void Undo() {
        LINK_LOG(logError, "Nested snapshot failed.");
        if (mIsReverted) {  // perhaps in part
            WholeObject kept;
            if (!DiskLibOk(kept.Open(mKept.objectID)) ||
                !DiskLibOk(Revert(mParent, mParentID, kept.handle, mKept.objectID))) {
                return;  // the kept object is the only good one, and has a name
            }
        }
        if (mIsRoamingChanged) {
            TellPath(mRoaming.get());
            // A former disk that can't be pointed back may still name the kept snapshot, so this
            // must stay.
            if (!DiskLibOk(Point(mRoaming.get(), mParentID, nullptr))) {
                return;
            }
        }
        if (mHasFile) {
            File_UnlinkIfExists(mDescriptor->fileName);
        }
        // The flag matches the way in which Run had the snapshot made. A failure here is just
        // logged, since Run returns the error that led to Undo.
        const ObjLibError error = ObjLib_Unlink(mKept.objectID, mIsRoaming ? 0 : unlinkUnreferenced,
                                                mRequest->directory.get());
        if (error != OBJLIB_SUCCESS) {
            Failed("unlink", mKept.objectID, error);
        }
    }

    NativeRequest* mRequest;
    const char* mParentID;  // the running object
    const bool mIsRoaming;  // its disk changes, too
    OwnedDescriptor mDescriptor{nullptr, DescriptorFree};
    WholeObject mParent;
    // Declared before mKept, which points to it, and so destroyed after it.
    OwnedObjExtParams mParams;
    ObjectSnapshot mKept;  // what the running object held
    Owned<char> mRoaming;  // the path of the disk that had it
    bool mHasFile = false;
    bool mIsRoamingChanged = false;
    bool mIsReverted = false;
};

// --- Finishing a disk with a borrowed object

class Finalisation {
public:
    Finalisation(DiskLink* filled, DiskLibCreateFlags createFlags)
        : link(filled), flags(createFlags) {}

    DiskLibError Run() {
        copyID = DiskLinkValue(link, copyIDKey);
        // Without a loan there is work only if the caller asks for the other use, in which a
        // snapshot replaces the disk's own object.
        if (copyID == nullptr && (flags & CREATE_FINALIZE_OBJECT_CHILD) == 0) {
            return DISKLIB_SUCCESS;
        }
        DiskLinkInfo* record = nullptr;
        DiskLibError error = DiskLinkGetInfo(link, &record);
        info.reset(record);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (info->extents.size() != 1 || info->extents[0]->fileName == nullptr) {
            return DISKLIB_INVAL;
        }
        const char* own = info->extents[0]->fileName;
        const bool mayReplace = IsPotentialNativeParent();
        if (copyID == nullptr) {
            if (!mayReplace) {
                return DISKLIB_SUCCESS;
            }
            // Without a loan the disk's own object plays both parts. If it is A, copyID and
            // running are A as well, so isSame holds: GiveSnapshot replaces A, and GiveBack is
            // skipped.
            copyID.reset(UtilSafeStrdup0(own));
            error = DiskLinkDDBSet(link, parentUriKey, own, true);
        }
        running = DiskLinkValue(link, parentUriKey);
        if (!DiskLibOk(error) || running == nullptr) {
            LINK_LOG(logError, "Failed to get DDB object parent URI in '%s'.", info->fileName);
            return DiskLibOk(error) ? DISKLIB_INVAL : error;
        }
        // On loan the names may be own R, running R and copyID K. The disk gets snapshot S, then R
        // goes back to K. If that failed, the next try finds own S and running R, skips
        // GiveSnapshot and goes on with GiveBack.
        const bool isSame = strcmp(running.get(), copyID.get()) == 0;
        // Another try goes on where the one before has failed.
        if (strcmp(own, running.get()) == 0) {
            error = GiveSnapshot(isSame && mayReplace);
        }
        if (DiskLibOk(error) && !isSame) {
            error = GiveBack();
        }
        // The keys go last, since another try needs them to find out what is left to do.
        return DiskLibOk(error) ? Forget() : error;
    }

private:
    bool IsPotentialNativeParent() const {
        // The query fills this in before the last operand reads it. A query that fails counts as a
        // no.
        bool capable = false;
        return (flags & CREATE_FINALIZE_OBJECT_CHILD) != 0 && info->objParams != nullptr &&
               info->objParams->objType == OBJ_TYPE_BREL &&
               ObjLib_IsCapabilitySupportedByObjID(nullptr, info->objParams, "nativePossible",
                                                   &capable) == OBJLIB_SUCCESS &&
               capable;
    }

    // The disk goes on with a snapshot of what it was filled with.
    DiskLibError GiveSnapshot(bool replaces) {
        char* text = nullptr;
        File_GetPathName(info->fileName, &text, nullptr);
        const Owned<char> directory(text);
        OwnedObjExtParams params;
        DiskLibError error = ReadParams(running.get(), directory.get(), &params);
        if (DiskLibOk(error)) {
            // What the link still holds back has to reach the object before the snapshot, or the
            // snapshot would lack it.
            error = DiskLinkSyncData(link);
        }
        WholeObject object;
        if (DiskLibOk(error)) {
            error = object.Open(running.get());
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        const Owned<char> hasLock = DiskLinkValue(link, lockFileKey);
        if (params->objType == OBJ_TYPE_PLOX && params->keys != nullptr) {
            DDBSet(params->keys, "plox.Descriptor", "%s", info->fileName);
        }
        ObjectSnapshot snapshot;
        snapshot.destination = params.get();
        snapshot.namespacePath = directory.get();
        snapshot.parentPath = info->fileName;
        snapshot.flags =
            (replaces ? snapshotReplaces : 0) | (hasLock != nullptr ? OBJ_SNAPSHOT_REMOVE_LOCK : 0);
        error = snapshot.Take(object.handle, running.get());
        if (!DiskLibOk(error)) {
            return error;
        }
        if (replaces) {  // nobody is going to name it
            error = TellPath("");
        }
        bool isFree = true;
        if (DiskLibOk(error)) {
            // Declared before the change, so that the lock is still held when the change is
            // destroyed.
            const DiskLinkLock lock(link);
            ObjectChange change(link);
            const std::string line = '"' + std::string(snapshot.objectID) + '"';
            error = change.Open(Owned<char>(UtilSafeStrdup0(line.c_str())));
            const bool isOpen = DiskLibOk(error);
            if (isOpen) {
                error = change.Commit();
            }
            // The source of a replacing snapshot goes when its handle is closed, so the disk can't
            // return to it. The open link keeps the new object, which therefore isn't unlinked,
            // and the caller gets the error.
            if (isOpen && !DiskLibOk(error) && replaces) {
                change.Keep();
                return error;
            }
            // Says whether the new object may be unlinked below, which would be wrong while the
            // disk still names it.
            isFree = change.TakeBack();
        }
        if (DiskLibOk(error)) {
            LINK_LOG(logInfo, "Disk %s is finalized successfully. (old extent: %s,new extent: %s).",
                     info->fileName, running.get(), snapshot.objectID);
            return error;
        }
        LINK_LOG(logError, "Failed to create new snapshot: %s", DiskLib_Err2String(error));
        if (replaces) {
            TellPath(info->fileName);
        }
        if (isFree) {
            ObjLib_Unlink(snapshot.objectID, 0, directory.get());
        }
        return error;
    }

    DiskLibError TellPath(const char* path) const {
        return DiskLinkUpdateBackendInfo(link, info->fileName, nullptr, nullptr, path);
    }

    // The running object holds again what it did before the disk borrowed it.
    DiskLibError GiveBack() const {
        if (!ObjLib_Exists(copyID.get())) {
            return DISKLIB_SUCCESS;  // it was done before
        }
        WholeObject object;
        DiskLibError error = object.Open(running.get());
        {
            // Has a block of its own, so that its handle is closed before the kept snapshot is
            // unlinked.
            WholeObject kept;
            if (DiskLibOk(error)) {
                error = kept.Open(copyID.get());
            }
            if (DiskLibOk(error)) {
                error = Revert(object, running.get(), kept.handle, copyID.get());
            }
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        const ObjLibError unlinkError =
            ObjLib_Unlink(copyID.get(), unlinkOfDisk | unlinkUnreferenced, nullptr);
        // The disk and the running object are both settled by now, so a snapshot that stays behind
        // is logged and doesn't fail the call.
        if (unlinkError != OBJLIB_SUCCESS) {
            Failed("unlink", copyID.get(), unlinkError);
        }
        return DISKLIB_SUCCESS;
    }

    DiskLibError Forget() const {
        // The parent's key is not among them: the disk goes on naming the object that its own was
        // taken from.
        constexpr const char* keys[] = {lockFileKey, copyIDKey};
        return DiskLinkDDBEntriesRemove(link, keys, 2);
    }

    DiskLink* link;
    const DiskLibCreateFlags flags;
    OwnedDiskLinkInfo info;
    Owned<char> copyID;   // keeps what the running object held
    Owned<char> running;  // the disk's own for now
};

}  // namespace

// `parentID` is the running object's name, which TakeOfSnapshot reads from the source disk's
// objectParentUri.
DiskLibError DiskLinkNestedNativeSnap(NativeRequest* request, const char* parentID) {
    return NestedSnapshot(request, parentID).Run();
}

// Progress is reported once, as capacity of capacity, and also for a disk that had nothing to
// finish.
DiskLibError DiskLinkFinalizeCreateNativeChild(DiskLink* link, DiskLibCreateFlags flags,
                                               DiskLibProgressFunc progress, void* progressData) {
    const DiskLibError error = Finalisation(link, flags).Run();
    if (DiskLibOk(error) && progress != nullptr) {
        progress(progressData, link->capacity, link->capacity);
    }
    return error;
}
