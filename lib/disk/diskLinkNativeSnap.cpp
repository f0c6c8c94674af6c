// Snapshots that the storage takes of a disk.
//
// The new object and the old one hold the same at first. Storage goes on writing the old one, so
// that disk and snapshot exchange them: the disk that is open gets the new object, and the
// snapshot, which is to be used from now on, the one that was there. First the snapshot's
// descriptor is written, then the disk's; until that says so the disk has its old object, and the
// snapshot's lies aside.
#include <cstring>
#include <string>

#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLinkLockInt.h"
#include "disk/diskLinkNativeInt.h"
#include "io/file.h"

namespace {

// Takes snapshots through the operations that the source's extents offer, in one go or as a
// preparation that a later call recognises by its descriptor and finishes. Snapshot::Run picks the
// route: resuming, a nested snapshot, a clone, or prepare and snap. The routes through Take meet
// in Complete, which settles both descriptors under the source's lock, while mHasFile, mHasObject
// and mIsObjectFree tell Undo what to remove. DiskChainReturnObject goes the other way and gives
// the disk its former object back, so that the snapshot gets the newer one.
constexpr DiskLibCreateFlags aheadOfTime = CREATE_FINALIZE_COPIED_CHILD | CREATE_NATIVE_WRITABLE;
constexpr uint32_t unlinkOfSwapped = 0x40;  // of ObjLib_Unlink

constexpr char parentUriKey[] = "objectParentUri";
// Marks a descriptor as a preparation and names its object. Preparation::End writes it,
// ReadPrepared insists on it, and Settle removes it, so that a finished snapshot isn't taken for a
// preparation.
constexpr char prepareIDKey[] = "nativeSnapPrepareID";

// Failures are just logged, because the callers are already on their way out with an error of
// their own.
void UnlinkObject(const NativeRequest& request, uint32_t flags) {
    const char* name = request.extent->backingName;
    const ObjLibError error = ObjLib_Unlink(name, flags, request.directory.get());
    if (error != OBJLIB_SUCCESS) {
        LINK_LOG(logError, "Failed to unlink '%s': %s", name, ObjLib_Err2String(error));
    }
}

// Distributed storage has taken the object for the snapshot's.
void TellPath(DiskLink* disk) {
    const char* path = DiskLinkFileName(disk);
    DiskLinkUpdateBackendInfo(disk, path, nullptr, nullptr, path);
}

// The first step of a snapshot, which makes its object. The descriptor says so, for whoever
// finishes it.
struct Preparation {
    // The request goes on referring to the caller's record, which therefore has to stay valid
    // until the preparation has ended.
    Preparation(DiskLink* link, DiskLibCreateParam* record) : request(link, record) {}

    DiskLibError Start(DiskLibCompletionCB callback, void* clientData) {
        DiskLibExtentCreateParam* extent = request.extent;
        const ExtentInterface* interface = request.source->extents->interface;
        if (interface->PrepareSnap == nullptr) {
            LINK_LOG(logError, "No native snap extent for '%s' type %d.",
                     request.source->descriptor->logName, extent->extentType);
            return DISKLIB_INVAL;
        }
        // Without a callback the result is final when this returns. With one, DISKLIB_ASYNC means
        // that the callback brings the result.
        return interface->PrepareSnap(request.source->extents, extent, request.param->flags,
                                      request.progress.get(), callback, clientData);
    }

    // Both ways of preparing end here, with the result of storage as `error`. A descriptor that
    // can't be written takes the new object with it, since nothing else would name that.
    DiskLibError End(DiskLibError error) const {
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to prepare native snapshot of '%s': %s", request.Path(),
                     DiskLib_Err2String(error));
            return error;
        }
        if ((request.param->flags & CREATE_NATIVE_NO_POSTPROCESS) != 0) {
            return DISKLIB_SUCCESS;  // storage didn't keep the object
        }
        DescriptorPutAside(descriptor.get());
        Owned<char> line;
        error = request.ComposeLine(&line);
        if (DiskLibOk(error)) {
            DescriptorReplaceLine(descriptor.get(), std::move(line));
            DDBSet(descriptor->ddb, prepareIDKey, "%s", request.extent->backingName);
            error = DescriptorWriteFromDescriptor(descriptor.get());
        }
        if (DiskLibOk(error)) {
            // The requested name comes last, so that a descriptor found there is complete and has
            // its prepare ID.
            error = DescriptorRename(descriptor.get(), request.Path());
        }
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to write descriptor '%s': %s", request.Path(),
                     DiskLib_Err2String(error));
            File_UnlinkIfExists(descriptor->fileName);
            UnlinkObject(request, 0);
        }
        return error;
    }

    NativeRequest request;
    OwnedDescriptor descriptor{nullptr, DescriptorFree};
    DiskLibCompletionCB done = nullptr;
    void* doneData = nullptr;
};

void PreparationDone(void* data, DiskLibError error) {
    // Takes over what DiskChainPrepareNativeSnap has released, so the preparation is freed here.
    std::unique_ptr<Preparation> preparation(static_cast<Preparation*>(data));
    const DiskLibError result = preparation->End(error);
    // Copied out first, because both are needed after the preparation is gone. `done` is not null,
    // as the asynchronous way is taken only with a callback.
    const DiskLibCompletionCB done = preparation->done;
    void* doneData = preparation->doneData;
    preparation.reset();  // it refers to the record, which may be gone next
    done(doneData, result);
}

class Snapshot {
public:
    // The flags are copied here, so later changes to the record's flags don't alter the decisions
    // of this class.
    Snapshot(DiskLink* link, DiskLibCreateParam* record)
        : mRequest(link, record), mFlags(record->flags), mSource(link) {}

    DiskLibError Run(DiskLibProgressFunc progress, void* progressData) {
        DiskLibError error = mRequest.Read(progress, progressData);
        if (DiskLibOk(error)) {
            // Read before storage does anything, as Settle later records the unique size from it
            // in the disk's descriptor.
            error = DiskLinkGetSize(mSource, 0, &mSize);
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        // CREATE_NATIVE_KEEP_OBJECT alone gives false, together with CREATE_NEW_IDENTITY it gives
        // true, and OBJ_TYPE_PMEM makes it false in either case. It has to be settled before
        // storage is called, which is told through the extent.
        mExchanges = (mFlags & CREATE_NATIVE_KEEP_OBJECT) == 0 || IsLinkedClone();
        if (mRequest.Type() == OBJ_TYPE_PMEM) {
            mExchanges = false;
        }
        mRequest.extent->snapshot.swapped = mExchanges;
        mIsAhead = (mFlags & aheadOfTime) != 0;
        const Owned<char> parent = DiskLinkValue(mSource, parentUriKey);
        // A parent URI alone doesn't make the disk a snapshot here: the key isNativeLinkedClone,
        // or a request for a clone, sends it down the ordinary way.
        const bool isSnapshot = parent != nullptr && !IsLinkedClone() &&
                                DiskLinkValue(mSource, "isNativeLinkedClone") == nullptr;
        error = isSnapshot ? TakeOfSnapshot(parent.get()) : Take();
        if (DiskLibOk(error)) {
            LINK_LOG(logInfo, "Native snapshot '%s' created successfully.", mRequest.Path());
        }
        return error;
    }

private:
    bool IsLinkedClone() const {
        return (mFlags & CREATE_NEW_IDENTITY) != 0;
    }

    // The disk has its object from a running one, to which there can be one way back at a time.
    DiskLibError TakeOfSnapshot(const char* parent) {
        // A failed resume is logged and not final; the request then goes on as if it had not been
        // asked for.
        if ((mFlags & CREATE_NATIVE_RESUME) != 0) {
            const DiskLibError error = Resume(parent);
            if (DiskLibOk(error)) {
                return error;
            }
            LINK_LOG(logError, "Failed to resume native snapshot: %s", DiskLib_Err2String(error));
        }
        const bool isForced = (mFlags & CREATE_NATIVE_FORCE) != 0;
        // Ahead of time the nested way is the rule. The exception is a forced request for
        // OBJ_TYPE_BREL without brel.objPath, the key by which a nested snapshot that moves the
        // object finds the disk that has it.
        if (mIsAhead && !(isForced && mRequest.Type() == OBJ_TYPE_BREL && !HasObjectPath())) {
            return DiskLinkNestedNativeSnap(&mRequest, parent);
        }
        if (!isForced) {
            LINK_LOG(logError,
                     "Attempting to take a snapshot of '%s' which is already a snapshot of "
                     "'%s'.",
                     mSource->descriptor->logName, parent);
            return DISKLIB_INVAL;
        }
        // The forced snapshot counts as an ordinary one from here. Take then accepts an existing
        // file only where storage can prepare, and NamePaths adds no paths.
        mIsAhead = false;
        return Take();
    }

    bool HasObjectPath() const {
        const ObjExtParams* params = mRequest.info->objParams;
        // A missing key and an empty value both count as no path.
        const Owned<char> path(params != nullptr && params->keys != nullptr
                                   ? DDBGet(params->keys, "brel.objPath")
                                   : nullptr);
        return path != nullptr && *path != '\0';
    }

    DiskLibError Take() {
        const ExtentInterface* interface = mSource->extents->interface;
        const bool exists = File_Exists(mRequest.Path());
        const bool canPrepare = interface->IsPrepareSupported != nullptr &&
                                interface->IsPrepareSupported(mSource->extents);
        // An existing file can be the preparation of this very snapshot, which ReadPrepared checks
        // later. A clone has no such step. This returns without Undo, so the file found here stays
        // untouched.
        if (exists && (IsLinkedClone() || !(canPrepare || mIsAhead))) {
            return mRequest.FailExisting();  // it isn't the first step of this snapshot
        }
        DiskLibError error = DISKLIB_SUCCESS;
        if (IsLinkedClone()) {
            error = Clone();
        } else {
            NamePaths();
            // Tells storage whether the object comes from this call or from an earlier
            // preparation.
            bool isFresh = true;
            if (exists) {
                // If this or the snap after it fails, neither mHasFile nor mHasObject is set, so
                // Undo leaves the earlier preparation in place for another try.
                error = ReadPrepared();
                isFresh = false;
            } else {
                error = mRequest.MakeDescriptor(false, &mDescriptor);
                if (DiskLibOk(error) && canPrepare) {
                    error = Prepare();
                }
            }
            if (DiskLibOk(error)) {
                error = SnapObject(isFresh);
            }
        }
        if (DiskLibOk(error)) {
            error = Complete();
        }
        if (!DiskLibOk(error)) {
            Undo();
        }
        return error;
    }

    // Virtual volumes remember their descriptors, which are about to change.
    void NamePaths() const {
        ObjExtParams* params = mRequest.extent->objParams;
        if (mIsAhead && mExchanges && params->objType == OBJ_TYPE_PLOX && params->keys != nullptr) {
            // They have to be in the parameters before storage is called, as it gets them with the
            // extent.
            DDBSet(params->keys, "plox.ParentDescriptor", "%s", DiskLinkFileName(mSource));
            DDBSet(params->keys, "plox.Descriptor", "%s", mRequest.Path());
        }
    }

    DiskLibError Clone() {
        const auto clone = mSource->extents->interface->CloneObject;
        if (clone == nullptr) {
            return FailWithout("CloneObject");
        }
        DiskLibError error = mRequest.MakeDescriptor(true, &mDescriptor);
        if (DiskLibOk(error)) {
            error = clone(mSource->extents, mRequest.extent, mFlags, mRequest.progress.get());
        }
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to clone extent for '%s': %s", mRequest.Path(),
                     DiskLib_Err2String(error));
            return error;
        }
        // Set before the finalising call, so that Undo unlinks the clone if that fails.
        mHasObject = true;
        return DiskLinkCreateFinalize(mRequest.param);
    }

    DiskLibError FailWithout(const char* operation) const {
        LINK_LOG(logError, "No %s for '%s' type %d.", operation, mSource->descriptor->logName,
                 mRequest.extent->extentType);
        return DISKLIB_INVAL;
    }

    // What a preparation left here, if it was one of this disk.
    DiskLibError ReadPrepared() {
        DiskLibOpenParam open = {};
        open.fileName = mRequest.Path();
        open.flags = OPEN_NOIO | OPEN_RDONLY;
        open.cryptoParams = mRequest.Ring();
        Descriptor* record = nullptr;
        const DiskLibError error = DescriptorOpen(&open, nullptr, &record, nullptr);
        // Owned before the error is looked at, so that it is freed on the early returns as well.
        mDescriptor.reset(record);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Cannot open snapfile '%s': %s", mRequest.Path(),
                     DiskLib_Err2String(error));
            return error;
        }
        const Owned<char> objectID(DDBGet(record->ddb, prepareIDKey));
        const Owned<char> parent(DDBGet(record->ddb, parentUriKey));
        // Made just for comparison: its parent URI is what a snapshot of this disk would get now.
        // A preparation of another disk, or from before the disk changed its object, has a
        // different one and is refused.
        OwnedDescriptor expected{nullptr, DescriptorFree};
        const DiskLibError expectError = mRequest.MakeDescriptor(false, &expected);
        if (!DiskLibOk(expectError)) {
            return expectError;
        }
        const Owned<char> ownParent(DDBGet(expected->ddb, parentUriKey));
        if (objectID == nullptr || record->numExtents != 1 || parent == nullptr ||
            ownParent == nullptr || strcmp(parent.get(), ownParent.get()) != 0) {
            LINK_LOG(logError, "Cannot get prepare snap ID from '%s'.", mRequest.Path());
            return DISKLIB_FILEEXISTS;
        }
        // The later steps use the prepared object as if this call had made it.
        mRequest.NameObject(objectID.get());
        return DISKLIB_SUCCESS;
    }

    DiskLibError Prepare() {
        const auto prepare = mSource->extents->interface->PrepareSnap;
        // No callback is passed, so this waits for the object, unlike Preparation::Start.
        const DiskLibError error =
            prepare != nullptr ? prepare(mSource->extents, mRequest.extent, FlagsForStorage(),
                                         mRequest.progress.get(), nullptr, nullptr)
                               : FailWithout("PrepareSnap");
        // Set at once, so that Undo unlinks the object if the snap that follows fails.
        mHasObject = DiskLibOk(error);
        return error;
    }

    // Storage would drop the object that the disk is going to live in.
    uint32_t FlagsForStorage() const {
        return mFlags & ~CREATE_NATIVE_NO_POSTPROCESS;
    }

    DiskLibError SnapObject(bool isFresh) {
        const auto snap = mSource->extents->interface->SnapObject;
        if (snap == nullptr) {
            return FailWithout("Native SnapExtent");
        }
        const DiskLibError error = snap(mSource->extents, mRequest.extent, FlagsForStorage(),
                                        mRequest.progress.get(), isFresh);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to create snapshot '%s': %s", mRequest.Path(),
                     DiskLib_Err2String(error));
            return error;
        }
        // Also covers an object from an earlier preparation: after the snap that is as much this
        // call's to remove as a fresh one.
        mHasObject = true;
        mHasFile = !isFresh;  // the preparation is used up
        return error;
    }

    // --- The descriptors

    DiskLibError Complete() {
        Owned<char> line;
        DiskLibError error = mRequest.ComposeLine(&line);
        if (!DiskLibOk(error)) {
            return error;
        }
        DiskLinkWait(mSource);
        // Declared before the change, so that the source stays locked until the change is
        // destroyed.
        const DiskLinkLock lock(mSource);
        Descriptor* own = mSource->descriptor;
        ObjectChange change(mSource);
        // If the disk has A and the new object is B, the snapshot gets A's line and the disk B's.
        // A's line is copied first, while the disk's descriptor still has it. Without an exchange
        // the snapshot gets B, and the disk keeps A.
        if (mExchanges) {
            DescriptorReplaceLine(mDescriptor.get(),
                                  Owned<char>(UtilSafeStrdup0(own->extents[0].text)));
            error = change.Open(std::move(line));
        } else {
            DescriptorReplaceLine(mDescriptor.get(), std::move(line));
        }
        if (DiskLibOk(error)) {
            error = SettleParent(own->ddb, mDescriptor->ddb);
        }
        if (DiskLibOk(error)) {
            error = Publish(&change);
        }
        if (!DiskLibOk(error)) {
            // Undo may unlink the new object only if the disk has surely let go of it.
            mIsObjectFree = change.TakeBack();
        }
        return error;
    }

    DiskLibError Publish(ObjectChange* change) {
        if (mHasFile) {  // the preparation, which names the disk's new object
            File_UnlinkIfExists(mRequest.Path());
        }
        DescriptorPutAside(mDescriptor.get());
        // Set before the writing starts, so that Undo removes the file that lies aside after a
        // failure.
        mHasFile = true;
        DiskLibError error = Settle(mDescriptor.get(), change);
        if (DiskLibOk(error)) {
            error = DescriptorRename(mDescriptor.get(), mRequest.Path());
        }
        if (DiskLibOk(error)) {
            // The change becomes final after the rename. If that fails, Complete can still take it
            // back, though the disk's descriptor has been written.
            change->Keep();
        }
        return error;
    }

    // Which of the two names the object that goes on being written as its parent.
    DiskLibError SettleParent(DDB* own, DDB* snapshot) const {
        const Owned<char> uri(DDBGet(snapshot, parentUriKey));
        // True for a forced snapshot whose new object is the very one that the parent URI names.
        const bool isRunning = (mFlags & CREATE_NATIVE_FORCE) != 0 &&
                               mRequest.Type() == OBJ_TYPE_BREL && uri != nullptr &&
                               strcmp(uri.get(), mRequest.extent->backingName) == 0;
        if (isRunning) {
            // With R as that object, whoever gets R would name itself as its parent, so its key
            // goes: the disk's after an exchange, else the snapshot's.
            if (mIsAhead || (mFlags & CREATE_FINALIZE_OBJECT_CHILD) == 0) {
                DDBEntryRemove(mExchanges ? own : snapshot, parentUriKey);
            } else if (!mExchanges) {
                // Makes copyID and parent the same for Finalisation, which then gives the disk a
                // snapshot of its own and reverts nothing.
                DDBSet(snapshot, "nativeCopyPrepareID", "%s", uri.get());
            }
            return DISKLIB_SUCCESS;
        }
        if (!mExchanges) {
            return DISKLIB_SUCCESS;
        }
        if (uri == nullptr) {
            LINK_LOG(logError, "Temporary snapshot '%s' does not contain parent URI.",
                     mRequest.Path());
            return DISKLIB_INVAL;
        }
        // The URI moves along with the new object. If the disk had A and gets B, it now names A as
        // its parent, and the snapshot, which holds A itself, names none.
        DDBSet(own, parentUriKey, "%s", uri.get());
        DDBEntryRemove(snapshot, parentUriKey);
        return DISKLIB_SUCCESS;
    }

    // Writes both, the disk's last.
    DiskLibError Settle(Descriptor* snapshot, ObjectChange* change) {
        Descriptor* own = mSource->descriptor;
        DDBEntryRemove(snapshot->ddb, prepareIDKey);
        // Disk and snapshot hold the same contents, so the snapshot takes over the disk's content
        // ID. The key has it with eight hexadecimal digits: 0x1a2b becomes 00001a2b. A long ID is
        // copied if the disk has one.
        if (snapshot->CID != own->CID) {
            LINK_LOG(logInfo, "Destination CID %x is not same as source CID %x", snapshot->CID,
                     own->CID);
            snapshot->CID = own->CID;
            DDBSet(snapshot->ddb, "nativeParentCID", "%08x", own->CID);
            const Owned<char> longID(DDBGet(own->ddb, "longContentID"));
            if (longID != nullptr) {
                DDBSet(snapshot->ddb, "longContentID", "%s", longID.get());
            }
        }
        // Has to come before the snapshot's descriptor is written, so that the file gets the
        // changes, too.
        DiskLibError error = DiskLinkNativeUpdateCrypto(mRequest.param->crypto, own, snapshot);
        if (DiskLibOk(error)) {
            // Goes from the descriptor that gets the new object: the disk's after an exchange,
            // else the snapshot's.
            DDBEntryRemove((mExchanges ? own : snapshot)->ddb, "nativeUnmanagedLinkedClone");
            error = DescriptorWriteFromDescriptor(snapshot);
        }
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to update snap descriptor '%s': %s", snapshot->logName,
                     DiskLib_Err2String(error));
            return error;
        }
        // The file has just been written from this record, so it needs no further write when it is
        // closed.
        snapshot->changed = false;
        if ((mFlags & CREATE_NATIVE_CLONE_OPTION) != 0) {
            DDBSet(own->ddb, "deletable", "false");
        }
        DDBSet(own->ddb, "nativeDeltaBytes", "%lu", mSize.sizes[DISKLIB_SIZE_UNIQUE]);
        // Brings the disk's keys that were set above into its file, so they have to be set before
        // this.
        error = change->Write();
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to write native delta to '%s': %s", own->logName,
                     DiskLib_Err2String(error));
            return error;
        }
        mSource->contentIdUpdated = false;  // the snapshot has that ID, too
        return DISKLIB_SUCCESS;
    }

    // An earlier attempt got so far that the snapshot has the running object. That goes back to
    // what the disk holds now.
    DiskLibError Resume(const char* parent) {
        LINK_LOG(logInfo, "Checking for %s", mRequest.Path());
        DiskLibOpenParam open = {};
        open.fileName = mRequest.Path();
        // Without lock retries, a snapshot that is in use fails here soon, and the request can go
        // another way.
        open.flags = OPEN_LOCK | OPEN_NO_LOCK_RETRY;
        open.cryptoParams = mRequest.Ring();
        DiskLink* snapshot = nullptr;
        DiskLibError error = DiskLinkOpen(&open, nullptr, &snapshot);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to open dest disk: %s", DiskLib_Err2String(error));
            return error;
        }
        const Owned<char> objectID = DescriptorExtentName(snapshot->descriptor->extents[0]);
        const auto revert = snapshot->extents->interface->Revert;
        // Proves that the earlier attempt belongs to this disk: the snapshot has a single extent,
        // and that names the running object from which the disk's own was taken.
        if (snapshot->extents->next != nullptr || objectID == nullptr ||
            strcmp(objectID.get(), parent) != 0) {
            LINK_LOG(logError, "dest disk is not a child of source.");
            error = DISKLIB_INVAL;
        } else if (revert == nullptr || revert != mSource->extents->interface->Revert) {
            // The same function on both sides shows that both extents are of a kind that this
            // operation can handle together.
            error = FailWithout("Revert");
        } else {
            // The snapshot's object is the one that changes; the disk's extent supplies the
            // contents.
            error = revert(snapshot->extents, mSource->extents, mRequest.progress.get());
        }
        if (DiskLibOk(error)) {
            const DiskLinkLock lock(mSource);
            ObjectChange change(mSource);
            error = Settle(snapshot->descriptor, &change);
            if (DiskLibOk(error)) {
                change.Keep();
            }
        }
        // Closed after failures as well, and an error from before counts more than that of the
        // close.
        const DiskLibError closeError = DiskLinkClose(snapshot);
        return DiskLibOk(error) ? closeError : error;
    }

    void Undo() {
        // Storage may have taken the object for the snapshot's, so it is told the disk's path
        // again before anything is removed.
        if (mExchanges && mHasObject) {
            TellPath(mSource);
        }
        if (mHasFile) {
            File_UnlinkIfExists(mDescriptor->fileName);
        }
        // An object that the disk may still name stays, even though the snapshot has failed.
        if (mHasObject && mIsObjectFree) {
            UnlinkObject(mRequest, mExchanges ? unlinkOfSwapped : 0);
        }
    }

    NativeRequest mRequest;
    const DiskLibCreateFlags mFlags;
    DiskLink* mSource;
    DiskLibSizeInfo mSize = {};
    bool mExchanges = true;
    bool mIsAhead = false;
    OwnedDescriptor mDescriptor{nullptr, DescriptorFree};  // the snapshot's
    bool mHasFile = false;                                 // these two were made by this call
    bool mHasObject = false;
    bool mIsObjectFree = true;  // the disk surely doesn't name it
};

// Storage serves uppermost links alone, or whole chains that it knows itself.
bool MaySnap(const DiskChain* chain, const DiskLibCreateParam* request) {
    // Uppermost links pass whatever the request says. A link with a parent needs both
    // OBJ_TYPE_BREL and nativePossible.
    return chain->links->parent == nullptr ||
           (request->objParams != nullptr && request->objParams->objType == OBJ_TYPE_BREL &&
            request->nativePossible);
}

}  // namespace

// The whole snapshot runs inside DiskChainWithoutNode, and the request has to stay valid until
// this returns.
DiskLibError DiskChainNativeSnap(DiskChain* chain, DiskLibCreateParam* request,
                                 DiskLibProgressFunc progress, void* progressData) {
    if (!MaySnap(chain, request)) {
        return DISKLIB_INVAL;
    }
    return DiskChainWithoutNode(
        chain, [&] { return Snapshot(chain->links, request).Run(progress, progressData); });
}

DiskLibError DiskChainPrepareNativeSnap(DiskChain* chain, DiskLibCreateParam* request,
                                        DiskLibCompletionCB done, void* doneData,
                                        DiskLibProgressFunc progress, void* progressData) {
    if (!MaySnap(chain, request)) {
        return DISKLIB_INVAL;
    }
    auto preparation = std::make_unique<Preparation>(chain->links, request);
    // Reading, the check for an existing file and the descriptor come before storage is asked, so
    // a failure in them leaves no object behind.
    DiskLibError error = preparation->request.Read(progress, progressData);
    if (DiskLibOk(error) && File_Exists(preparation->request.Path())) {
        error = preparation->request.FailExisting();
    }
    if (DiskLibOk(error)) {
        error = preparation->request.MakeDescriptor(false, &preparation->descriptor);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    if (done == nullptr) {
        return preparation->End(preparation->Start(nullptr, nullptr));
    }
    preparation->done = done;
    preparation->doneData = doneData;
    Preparation* started = preparation.release();  // its end may come before this returns
    error = started->Start(PreparationDone, started);
    // The callback owns the preparation now and may have freed it, so `started` must not be
    // touched.
    if (error == DISKLIB_ASYNC) {
        return error;
    }
    // No callback comes for other results, so the ownership returns here. The caller gets the
    // outcome as the return value, and `done` isn't called.
    preparation.reset(started);
    return preparation->End(error);
}

DiskLibError DiskChainReturnObject(DiskChain* chain, const char* snapshot, KeySafeUserRing* ring) {
    DiskLink* source = chain->links;
    const Owned<char> former = DiskLinkValue(source, parentUriKey);
    // A disk without a parent URI has no former object to return to, which counts as success.
    if (former == nullptr) {
        return DISKLIB_SUCCESS;
    }
    DiskLibOpenParam open = {};
    open.fileName = snapshot;
    open.flags = OPEN_NOIO | OPEN_RDONLY;
    open.cryptoParams = ring;
    Descriptor* record = nullptr;
    DiskLibError error = DescriptorOpen(&open, nullptr, &record, nullptr);
    const OwnedDescriptor descriptor(record, DescriptorFree);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The exchange can be turned round only if the snapshot holds the former object. With the disk
    // on B and its parent A, the snapshot must name A; otherwise nothing is changed and the call
    // succeeds.
    const Owned<char> theirs =
        record->numExtents == 1 ? DescriptorExtentName(record->extents[0]) : nullptr;
    if (theirs == nullptr || strcmp(theirs.get(), former.get()) != 0) {
        return DISKLIB_SUCCESS;
    }
    // For a while both descriptors may name A, so the snapshot's first leaves its usual place.
    error = DescriptorRename(record, DescriptorPathAside(snapshot));
    if (!DiskLibOk(error)) {
        return error;
    }
    Owned<char> given;
    bool isReturned = false;
    bool isApart = false;  // the snapshot names no object of the disk
    error = DiskChainWithoutNode(chain, [&] {
        const DiskLinkLock lock(source);
        // Read before the change, as the snapshot is to get this object afterwards.
        given = DescriptorExtentName(source->descriptor->extents[0]);
        ObjectChange change(source);
        const std::string line = '"' + std::string(former.get()) + '"';
        DiskLibError result = change.Open(Owned<char>(UtilSafeStrdup0(line.c_str())));
        if (DiskLibOk(result)) {
            // Removed between opening and committing, so that the disk's object and its missing
            // parent are written together.
            DDBEntryRemove(source->descriptor->ddb, parentUriKey);
            result = change.Commit();
        }
        isReturned = DiskLibOk(result);
        // TakeBack is asked after a failure alone. If the disk is surely back on B, the snapshot
        // can go on with A.
        isApart = !isReturned && change.TakeBack();
        return result;
    });
    DiskLibError snapshotError = DISKLIB_SUCCESS;
    if (isReturned) {
        TellPath(source);
        // The second half of the exchange: the snapshot's descriptor changes from A to B. If this
        // fails it still names A, which is the disk's object now.
        snapshotError =
            DiskLinkUpdateBackendInfo(nullptr, record->fileName, ring, given.get(), nullptr);
        isApart = DiskLibOk(snapshotError);
    }
    // The snapshot gets its name back if it shares no object with the disk. Otherwise its
    // descriptor is removed, since two disks on one object would spoil each other's contents.
    if (isApart) {
        snapshotError = DescriptorRename(record, snapshot);
    } else {
        File_UnlinkIfExists(record->fileName);
    }
    // An error of the disk's own change counts before one of the snapshot's descriptor.
    return DiskLibOk(error) ? snapshotError : error;
}
