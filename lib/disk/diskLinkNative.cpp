// What native snapshots, copies and reverts have in common, and reverts themselves.
#include "disk/diskLinkNativeInt.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLinkLockInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/keySafe.h"
#include "object/keySafeUserRing.h"
#include "platform/cryptoSector.h"

namespace {

// Of the source alone, or of how its object came to be.
constexpr const char* ownKeys[] = {"nativeDeltaBytes",        "deletable",
                                   "objectParentUri",         "isNativeLinkedClone",
                                   "nativeSnapPrepareID",     "nativeCopyPrepareID",
                                   "forceCreatedLockFile",    "consolidateAbandonedFile",
                                   "abandonedNativeParentUri"};

// A deep copy, which lets ObjectChange put the whole database back after entries were changed or
// removed.
DDB* CopyDatabase(const DDB* ddb) {
    DDB* copy = DDBCreate();
    for (const DDBEntry* entry = ddb->entries; entry != nullptr; entry = entry->next) {
        // The value goes in as an argument, since a percent sign in it would otherwise be read as
        // a format.
        DDBSet(copy, entry->key, "%s", entry->value);
    }
    return copy;
}

// Two NULLs are the same, while NULL and a string, even an empty one, are not.
bool IsSame(const char* a, const char* b) {
    return a == nullptr || b == nullptr ? a == b : strcmp(a, b) == 0;
}

// Without a source this succeeds and leaves `*copy` alone, so callers must set that to NULL
// beforehand.
DiskLibError CopyKeySafe(const KeySafe* source, KeySafe** copy) {
    const KeySafeError error =
        source != nullptr ? KeySafe_Clone(source, copy) : KEYSAFE_ERROR_SUCCESS;
    return error == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                          : DiskLib_MakeError(DISKLIB_KEYSAFE, error);
}

struct DataKeysDeleter {
    void operator()(DiskLibDataKeys* keys) const {
        DiskLibDataKeysDestroy(keys);
    }
};

}  // namespace

// Runs the function while the kernel node of the chain is closed. The node is opened again
// whatever the outcome, even when closing it failed and the function was skipped. The first error
// is the one returned; that of the reopening shows only when all else went well.
DiskLibError DiskChainWithoutNode(DiskChain* chain, const std::function<DiskLibError()>& function) {
    const bool hasNode = chain->kernelNode != nullptr;
    DiskLibError error = hasNode ? ChainQlxCloseSubChain(chain, true) : DISKLIB_SUCCESS;
    if (DiskLibOk(error)) {
        error = function();
    }
    const DiskLibError openError =
        hasNode ? ChainQlxOpenSubChain(chain, chain->openFlags, nullptr) : DISKLIB_SUCCESS;
    return DiskLibOk(error) ? openError : error;
}

// Makes a name beside the given one by adding a tilde and a made-up number in decimal: "disk" with
// 305 becomes "disk~305".
std::string DescriptorPathAside(const char* path) {
    return path + ('~' + std::to_string(DiskLibGenerateContentID(0, 0)));
}

// Changes the name in memory only and moves no file. The old string has to live until the new name
// is built from it.
void DescriptorPutAside(Descriptor* descriptor) {
    const Owned<char> path(descriptor->fileName);
    descriptor->fileName = UtilSafeStrdup0(DescriptorPathAside(path.get()).c_str());
}

// A target that exists is reported as EEXIST and no rename is tried. The descriptor takes on the
// new name only after the rename worked, so after a failure it still names the file where it is.
DiskLibError DescriptorRename(Descriptor* descriptor, const std::string& path) {
    const int error =
        File_Exists(path.c_str()) ? EEXIST : File_Rename(descriptor->fileName, path.c_str());
    if (error != 0) {
        LINK_LOG(logError, "Failed to rename '%s' to '%s'.", descriptor->fileName, path.c_str());
        return DiskLib_MakeErrorFromSystem(error);
    }
    free(descriptor->fileName);
    descriptor->fileName = UtilSafeStrdup0(path.c_str());
    return DISKLIB_SUCCESS;
}

// Takes over the new text and frees the old one. Whoever may want to go back must copy the old
// text first, as ObjectChange and DiskLinkUpdateBackendInfo do.
void DescriptorReplaceLine(Descriptor* descriptor, Owned<char> line) {
    free(descriptor->extents[0].text);
    descriptor->extents[0].text = line.release();
}

// Does nothing for a disk without a digest entry. The new name is derived from the descriptor's
// file name, so that has to be set before, and it is stored without its directory.
void DiskLinkNativeUpdateDigest(Descriptor* descriptor) {
    const Owned<char> old(DDBGet(descriptor->ddb, "digestFilename"));
    if (old == nullptr) {
        return;
    }
    const Owned<char> path(DiskLibGenerateName(descriptor->fileName, DISKLIB_NO_INDEX, "digest"));
    char* text = nullptr;
    File_GetPathName(path.get(), nullptr, &text);
    const Owned<char> name(text);
    LINK_LOG(logInfo, "Changing the digest ddb entry from %s to %s for file %s", old.get(),
             name.get(), descriptor->fileName);
    DDBSet(descriptor->ddb, "digestFilename", "%s", name.get());
}

// Gives the copy its key safes, cipher and key ID. All of them are made first and put in at the
// end, so an error leaves the copy as it was.
DiskLibError DiskLinkNativeUpdateCrypto(const DiskLibCryptoCreateParam* crypto,
                                        const Descriptor* source, Descriptor* copy) {
    const bool isWanted = crypto != nullptr && crypto->mode != 0;
    // A source without a key safe has plain data, which a native copy can't turn into encrypted
    // data. Asking for encryption is therefore an error, and not asking needs no work.
    if (source->keySafe == nullptr) {
        if (isWanted) {
            LINK_LOG(logError, "Storage can't encrypt the data of '%s'.", source->logName);
        }
        return isWanted ? DISKLIB_NOTSUPPORTED : DISKLIB_SUCCESS;
    }
    KeySafe* record = nullptr;
    uint32_t keyID = source->keyID;
    CryptoSectorCipherCtx* cipher = nullptr;
    DiskLibError error = DISKLIB_SUCCESS;
    if (isWanted && crypto->userRing != nullptr) {
        // Holds a key set made just for this call and frees it at the end of the block. A set from
        // the caller is used directly, and gains the source's key.
        std::unique_ptr<DiskLibDataKeys, DataKeysDeleter> own;
        DiskLibDataKeys* keys = crypto->dataKeys;
        if (keys == nullptr) {
            own.reset(DiskLibDataKeysCreate());
            keys = own.get();
        }
        if (source->cipher != nullptr) {
            DiskLibDataKeysAdd(keys, source->keyID, source->cipher);
        }
        // Zero means to stay with the source's key: if that is 7, a request with 0 gives 7 and one
        // with 9 gives 9. The key chosen must be in the set, or the result is DISKLIB_NEEDKEY.
        keyID = crypto->keyID != 0 ? crypto->keyID : keyID;
        cipher = DiskLibDataKeysGetCipherCtx(keys, keyID);
        error = cipher != nullptr ? DiskLibExportEncryptionKeys(crypto->userRing, keys, &record)
                                  : DISKLIB_NEEDKEY;
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to export encryption keys: %s", DiskLib_Err2String(error));
        }
    } else {
        error = CopyKeySafe(source->keySafe, &record);
        // The copy needs a reference of its own, as it releases its cipher independently of the
        // source.
        cipher = source->cipher != nullptr ? CryptoSector_CipherCtxGrab(source->cipher) : nullptr;
    }
    KeySafe* lock = nullptr;  // of the text itself
    if (DiskLibOk(error)) {
        // The safe for the descriptor's text comes from the source even when the one for the data
        // was made anew.
        error = CopyKeySafe(source->descriptorKeySafe, &lock);
    }
    if (!DiskLibOk(error)) {
        KeySafe_Destroy(record);
        CryptoSector_CipherCtxRelease(cipher);
        return error;
    }
    // The copy may have brought safes and a cipher of its own, which have to go before the
    // pointers are overwritten.
    KeySafe_Destroy(copy->keySafe);
    KeySafe_Destroy(copy->descriptorKeySafe);
    CryptoSector_CipherCtxRelease(copy->cipher);
    copy->keySafe = record;
    copy->descriptorKeySafe = lock;
    copy->cipher = cipher;
    copy->keyID = keyID;
    return DISKLIB_SUCCESS;
}

// --- Requests

NativeRequest::NativeRequest(DiskLink* link, DiskLibCreateParam* record)
    : source(link), param(record), extent(record->extents) {}

// Both strings belong to others: the path to `directory`, the name to the creation record. The
// extent's record outlives this object, so it must not keep pointing to them.
NativeRequest::~NativeRequest() {
    extent->basePath = nullptr;  // lent, like the next
    extent->snapshot.descriptorPath = nullptr;
}

// Checks the request and fills in what follows from the source; the other methods build on it.
// Both sides must have exactly one extent, which is why the rest of the code can use the first one
// without looking further.
DiskLibError NativeRequest::Read(DiskLibProgressFunc function, void* functionData) {
    if (param->numExtents != 1 || param->fileName == nullptr || extent->objParams == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLinkInfo* record = nullptr;
    DiskLibError error = DiskLinkGetInfo(source, &record);
    info.reset(record);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get source info: %s", DiskLib_Err2String(error));
        return error;
    }
    if (info->extents.size() != 1) {
        LINK_LOG(logError, "Multiple extents (%zu) are not supported.", info->extents.size());
        return DISKLIB_INVAL;
    }
    char* text = nullptr;
    error = DiskLinkGetBasePath(param, &text);
    directory.reset(text);
    if (!DiskLibOk(error)) {
        return error;
    }
    progress.reset(DiskLibProgressRecordCreate(info->extents[0]->capacity, function, functionData));
    extent->basePath = directory.get();
    // The new extent gets the length of the source's, whatever the caller had put there.
    extent->length = info->extents[0]->capacity;
    extent->snapshot.descriptorPath = param->fileName;
    return DISKLIB_SUCCESS;
}

ObjType NativeRequest::Type() const {
    return extent->objParams->objType;
}

KeySafeUserRing* NativeRequest::Ring() const {
    return param->crypto != nullptr ? param->crypto->userRing : nullptr;
}

DiskLibError NativeRequest::FailExisting() const {
    LINK_LOG(logError, "File '%s' already exists.", Path());
    return DiskLib_MakeErrorFromFileIO(FILEIO_EXISTS);
}

// Builds the new disk's descriptor in memory from the source's and writes nothing. The source
// stays locked meanwhile, so that its text, keys and content ID belong together. The result is set
// only on success.
DiskLibError NativeRequest::MakeDescriptor(bool isLinkedClone, OwnedDescriptor* result) const {
    const DiskLinkLock lock(source);
    const Descriptor* parent = source->descriptor;
    if (File_IsSameFile(Path(), parent->fileName)) {
        LINK_LOG(logError, "Parent is set to self '%s'.", parent->logName);
        return DISKLIB_INVAL;
    }
    char* text = nullptr;
    DiskLibError error = DiskLibGetRelativeFilePath(Path(), parent->fileName, &text);
    const Owned<char> hint(text);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get relative path between '%s' and '%s': %s", Path(),
                 parent->fileName, DiskLib_Err2String(error));
        return error;
    }
    // The copy still carries the source's names, and these must be replaced before the steps below
    // that work with its file name.
    OwnedDescriptor copy = DescriptorCopy(parent, false);
    free(copy->fileName);
    free(copy->logName);
    copy->fileName = UtilSafeStrdup0(Path());
    copy->logName = DiskLibSanitizeFileName(Path());
    // The copy is a descriptor in a file of its own, so a place inside another file no longer
    // applies.
    copy->embeddedOffset = copy->embeddedSize = 0;
    copy->changed = true;
    error = DescriptorUpdateParent(copy.get(), parent->fileName, Path());
    if (DiskLibOk(error)) {
        error = DiskLinkNativeUpdateCrypto(param->crypto, parent, copy.get());
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    DDB* ddb = copy->ddb;
    // Must come before the entries are set below: "isNativeLinkedClone" and "objectParentUri" are
    // on the list too, and would be lost the other way round.
    for (const char* key : ownKeys) {
        DDBEntryRemove(ddb, key);
    }
    DDBSet(ddb, "nativeParentHint", "%s", hint.get());
    // Eight hex digits with leading zeros: a content ID of 0x1a2b is stored as "00001a2b". It
    // records which state of the parent this disk was made from.
    DDBSet(ddb, "nativeParentCID", "%08x", parent->CID);
    if (isLinkedClone) {
        DDBSet(ddb, "isNativeLinkedClone", "true");
    }
    if (Type() != OBJ_TYPE_PMEM) {
        // A snapshot's object was made from another one, which the new disk may go on with.
        Owned<char> uri(Type() == OBJ_TYPE_BREL && (param->flags & CREATE_NATIVE_FORCE) != 0
                            ? DDBGet(parent->ddb, "objectParentUri")
                            : nullptr);
        // Either the source has no such entry or the case above doesn't apply, so the source's own
        // object becomes the parent. Without a name for that the descriptor would be incomplete,
        // hence the error.
        if (uri == nullptr) {
            uri = DescriptorExtentName(parent->extents[0]);
        }
        if (uri == nullptr) {
            return DISKLIB_INVALIDDISK;
        }
        DDBSet(ddb, "objectParentUri", "%s", uri.get());
    }
    DiskLinkNativeUpdateDigest(copy.get());
    *result = std::move(copy);
    return DISKLIB_SUCCESS;
}

// Read has made sure that there is one extent, so the first line is all there is. It passes to the
// caller, and only the array around it is freed.
DiskLibError NativeRequest::ComposeLine(Owned<char>* line) const {
    char** lines = nullptr;
    const DiskLibError error = DescriptorComposeExtentLines(param, Path(), true, &lines);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to acquire extent line array.");
        return error;
    }
    line->reset(lines[0]);
    free(lines);
    return DISKLIB_SUCCESS;
}

// Stores a copy of the ID, as the creation record frees its backing name by itself.
void NativeRequest::NameObject(const char* objectID) const {
    free(extent->backingName);
    extent->backingName = UtilSafeStrdup0(objectID);
}

// --- Another object for an open link

ObjectChange::ObjectChange(DiskLink* link)
    : mLink(link),
      mOldLine(UtilSafeStrdup0(link->descriptor->extents[0].text)),
      mOldDatabase(CopyDatabase(link->descriptor->ddb)),
      mWasChanged(link->descriptor->changed) {}

// Whatever was not kept is undone here. The database destroyed afterwards is the saved copy if the
// change was kept, and the changed one if it was taken back, because TakeBack swaps them.
ObjectChange::~ObjectChange() {
    TakeBack();
    DDBDestroy(mOldDatabase);
}

// Opens the object that the new line names while the link goes on with its old extents. Nothing is
// stored yet, and until Keep the old extents stay in the link.
DiskLibError ObjectChange::Open(Owned<char> line) {
    Descriptor* descriptor = mLink->descriptor;
    DescriptorReplaceLine(descriptor, std::move(line));
    const char* manager = mLink->extents->params.ioMgrName;
    DiskLibError error =
        DescriptorOpenExtents(descriptor, mLink->openFlags, manager, nullptr, &mOpened);
    if (!DiskLibOk(error) &&
        DiskLinkIsWritable(mLink)) {  // some storage keeps snapshots as they are
        error = DescriptorOpenExtents(descriptor, mLink->openFlags | OPEN_RDONLY, manager, nullptr,
                                      &mOpened);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to open extents of '%s': %s", descriptor->logName,
                 DiskLib_Err2String(error));
    }
    return error;
}

// Writes with the extents that go with the new line, or with the link's own ones when Open wasn't
// used.
DiskLibError ObjectChange::Write() {
    Descriptor* descriptor = mLink->descriptor;
    descriptor->changed = true;
    // Set before the outcome is known, since a write that reports an error may still have changed
    // the file; TakeBack relies on this.
    mIsWritten = true;
    return DescriptorWrite(descriptor, mOpened != nullptr ? mOpened : mLink->extents, false);
}

// After a failed write the change is still pending, so TakeBack or the destructor can undo it.
DiskLibError ObjectChange::Commit() {
    const DiskLibError error = Write();
    if (DiskLibOk(error)) {
        Keep();
    }
    return error;
}

// Makes the change final: from here TakeBack does nothing, and the opened extents belong to the
// link. The link pointer and the list by sector must follow, as requests find their extent through
// them.
void ObjectChange::Keep() {
    mIsOver = true;
    if (mOpened != nullptr) {
        DiskLinkCloseExtents(mLink->extents);
        mOpened->link = mLink;
        mLink->extents = mOpened;
        mLink->extentsBySector = {mOpened};
    }
}

// Reads the descriptor back from storage and compares its extent line with the one in memory. A
// descriptor that can't be read counts as not stored.
bool ObjectChange::IsStored() const {
    DiskLibOpenParam request = {};
    request.fileName = mLink->descriptor->fileName;
    request.flags = OPEN_NOIO | OPEN_RDONLY | OPEN_NO_LOCK_RETRY;
    Descriptor* record = nullptr;
    if (!DiskLibOk(DescriptorOpen(&request, nullptr, &record, nullptr))) {
        return false;
    }
    const OwnedDescriptor stored(record, DescriptorFree);
    return stored->numExtents == 1 &&
           IsSame(stored->extents[0].text, mLink->descriptor->extents[0].text);
}

// Restores the old state in memory and, where needed, on storage. It returns false only when the
// old descriptor had to be written again and that failed. A second call, or one after Keep, does
// nothing and returns true.
bool ObjectChange::TakeBack() {
    if (mIsOver) {
        return true;
    }
    mIsOver = true;
    Descriptor* descriptor = mLink->descriptor;
    // These are the new extents only; the link still has its old ones, so it can go on at once.
    DiskLinkCloseExtents(mOpened);
    DescriptorReplaceLine(descriptor, std::move(mOldLine));
    std::swap(descriptor->ddb, mOldDatabase);
    descriptor->changed = mWasChanged;
    // IsStored compares with the old line, which is back in place by now. If the file still has
    // that line, no write is needed.
    if (!mIsWritten || IsStored()) {
        return true;
    }
    // It may have got there in spite of the error.
    descriptor->changed = true;
    return DiskLibOk(DescriptorWrite(descriptor, mLink->extents, false));
}

// Works on an open link, or with NULL opens the one at `path` for the time of the call. With a
// NULL object ID only the extent is told of the descriptor path, and the descriptor isn't written.
DiskLibError DiskLinkUpdateBackendInfo(DiskLink* link, const char* path, KeySafeUserRing* ring,
                                       const char* objectID, const char* descriptorPath) {
    DiskLink* own = nullptr;
    if (link == nullptr) {
        DiskLibOpenParam request = {};
        request.fileName = path;
        request.flags = OPEN_NOIO | OPEN_INFO_ONLY;
        request.cryptoParams = ring;
        const DiskLibError error = DiskLinkOpen(&request, nullptr, &own);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Cannot open link '%s': %s (%d)", path, DiskLib_Err2String(error),
                     error);
            return error;
        }
        link = own;
    }
    ExtentInfo info = {};
    info.fileName = const_cast<char*>(objectID);
    info.descriptorPath = descriptorPath;
    DiskLibError error = ExtentSetInfo(link->extents, &info);
    if (DiskLibOk(error) && objectID != nullptr) {
        const DiskLinkLock lock(link);
        Descriptor* descriptor = link->descriptor;
        const std::string line = '"' + std::string(objectID) + '"';
        // Replacing the line frees the text, so this copy is needed to go back when the write
        // fails.
        Owned<char> old(UtilSafeStrdup0(descriptor->extents[0].text));
        DescriptorReplaceLine(descriptor, Owned<char>(UtilSafeStrdup0(line.c_str())));
        descriptor->changed = true;
        error = DescriptorWrite(descriptor, link->extents, false);
        if (!DiskLibOk(error)) {
            DescriptorReplaceLine(descriptor, std::move(old));
        }
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to update the extent info of %s: %s (%d)", path,
                 DiskLib_Err2String(error), error);
    }
    // Only a link that was opened here is closed; one from the caller stays open. An error of
    // closing is returned only if the update itself went well.
    const DiskLibError closeError = own != nullptr ? DiskLinkClose(own) : DISKLIB_SUCCESS;
    return DiskLibOk(error) ? closeError : error;
}

// --- Differences

DiskLibError DiskLinkCopyDiffs(DiskLink* source, DiskLink* destination,
                               DiskLibProgressFunc progress, void* progressData) {
    const Owned<char> hint = DiskLinkValue(source, "nativeParentHint");
    if (hint == nullptr || *hint == '\0') {
        LINK_LOG(logError, "Source object '%s' is not a native snapshot!",
                 source->descriptor->logName);
        return DISKLIB_INVAL;
    }
    char* text = nullptr;
    // The hint is taken together with the source's file name to get the full path of the parent.
    DiskLibError error = DiskLib_GetParentFullPath(DiskLinkFileName(source), hint.get(), &text);
    const Owned<char> path(text);
    DiskLink* parent = nullptr;
    if (DiskLibOk(error)) {
        DiskLibOpenParam request = {};
        request.fileName = path.get();
        request.flags = OPEN_NOIO | OPEN_RDONLY;
        error = DiskLinkOpen(&request, nullptr, &parent);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to open parent '%s': %s", hint.get(), DiskLib_Err2String(error));
        return error;
    }
    // Comparing the functions shows whether all three extents have the same implementation, which
    // is the one that gets to work on all of them. From here on errors are kept instead of
    // returned, because the parent has to be closed first.
    const auto copy = destination->extents->interface->CopyDiffs;
    if (source->extents->next != nullptr || parent->extents->next != nullptr ||
        destination->extents->next != nullptr) {
        LINK_LOG(logError, "Multiple extents are not supported.");
        error = DISKLIB_INVAL;
    } else if (copy == nullptr || source->extents->interface->CopyDiffs != copy ||
               parent->extents->interface->CopyDiffs != copy) {
        LINK_LOG(logError, "Copy diffs not supported on type %d.",
                 destination->extents->params.type);
        error = DISKLIB_NOTSUPPORTED;
    } else {
        const std::unique_ptr<DiskLibProgressRecord> record(
            DiskLibProgressRecordCreate(source->capacity, progress, progressData));
        error = copy(source->extents, parent->extents, destination->extents, record.get());
        if (error ==
            DISKLIB_ASYNC) {  // nobody tells how it ends, but the objects are used until then
            // The parent and the progress record both end with this call, so the work must be over
            // before they go.
            ExtentWait(destination->extents);
        }
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to copy diffs: %s", DiskLib_Err2String(error));
        }
    }
    DiskLinkClose(parent);
    return error;
}
