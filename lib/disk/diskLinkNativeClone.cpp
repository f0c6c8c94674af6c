// Copies that the storage or a file server makes of a disk, and the way back to a snapshot.
#include <cstring>
#include <string>
#include <vector>

#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLinkLockInt.h"
#include "disk/diskLinkNativeInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "io/file.h"
#include "platform/cryptoSector.h"

namespace {

// Copies disks by letting the storage clone a whole object or a file server clone the data files,
// and puts a disk back to a snapshot's contents. An object clone is made first and gets its
// descriptor afterwards from the create record. A file server clone collects pairs of file names,
// copies them, and then either writes a new descriptor and marks the source, or reopens the
// destination's extents over the changed files. A revert is checked completely before it starts,
// and the descriptor takes over the target's content IDs only once the data has gone back. Both
// clones into a new disk refuse names that are taken, and delete what they made if a later step
// fails.
struct CipherCtxDeleter {
    void operator()(CryptoSectorCipherCtx* context) const {
        CryptoSector_CipherCtxRelease(context);
    }
};
using OwnedCipherCtx = std::unique_ptr<CryptoSectorCipherCtx, CipherCtxDeleter>;

// --- By the object

// Lets the record name the source's own key for a while.
class SourceKey {
public:
    // Swaps the record's crypto pointer for a private copy, so that the caller's structure keeps
    // its own key ID. A key ID of 0 in the record means that none was chosen, and the source's is
    // taken. Without crypto in the record or a cipher in the source nothing is swapped, and the
    // destructor has nothing to restore.
    SourceKey(DiskLibCreateParam* record, const Descriptor* source) : mParam(record) {
        if (record->crypto == nullptr || source->cipher == nullptr) {
            return;
        }
        mCaller = record->crypto;
        mOwn = *mCaller;
        if (mOwn.keyID == 0) {
            mOwn.keyID = source->keyID;
        }
        // Remembers who owns the key collection: one that is created here is destroyed here, while
        // the caller's gets the source's key added and stays.
        mHasKeys = mOwn.dataKeys == nullptr;
        if (mHasKeys) {
            mOwn.dataKeys = DiskLibDataKeysCreate();
        }
        DiskLibDataKeysAdd(mOwn.dataKeys, source->keyID, source->cipher);
        record->crypto = &mOwn;
    }
    // Puts the caller's pointer back, since the record would otherwise point into this object
    // after its end.
    ~SourceKey() {
        if (mCaller != nullptr) {
            mParam->crypto = mCaller;
        }
        if (mHasKeys) {
            DiskLibDataKeysDestroy(mOwn.dataKeys);
        }
    }
    // A copy would restore the pointer and destroy the keys a second time.
    SourceKey(const SourceKey&) = delete;
    SourceKey& operator=(const SourceKey&) = delete;

private:
    DiskLibCreateParam* mParam;
    DiskLibCryptoCreateParam* mCaller = nullptr;
    DiskLibCryptoCreateParam mOwn = {};
    bool mHasKeys = false;
};

// Writes the descriptor for an object that already exists. It sets hasFile for the caller, which
// needs to know after a failure whether there is a descriptor file to delete.
DiskLibError Describe(const NativeRequest& request, bool* hasFile) {
    // Has to live until the function returns, as both the cipher context and the final step work
    // with the record while it names the source's key.
    const SourceKey key(request.param, request.source->descriptor);
    CryptoSectorCipherCtx* context = nullptr;
    DiskLibError error = DiskLinkCreateCipherCtx(request.param->crypto, &context);
    // Takes the context before the error is looked at, so that each way out releases it. It is
    // declared after the key and so is released before it.
    const OwnedCipherCtx cipher(context);
    if (DiskLibOk(error)) {
        const bool isObject = !ObjLib_IsFile(request.extent->backingName);
        error = DescriptorWriteFromCreateParam(request.param, cipher.get(), nullptr, nullptr,
                                               isObject, hasFile);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to write clone descriptor: %s", DiskLib_Err2String(error));
        return error;
    }
    return DiskLinkCreateFinalize(request.param);
}

// Expects a link without a parent, which DiskChainNativeClone ensures. The extent's interface does
// the copying; the rest is checks before it and the descriptor after it.
DiskLibError CloneObject(DiskLink* source, DiskLibCreateParam* record, DiskLibProgressFunc progress,
                         void* progressData) {
    NativeRequest request(source, record);
    DiskLibError error = request.Read(progress, progressData);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Asked before the clone, so that a taken path costs no copying and leaves no object to
    // remove.
    if (File_Exists(request.Path())) {
        return request.FailExisting();
    }
    const auto clone = source->extents->interface->CloneObject;
    if (clone == nullptr) {
        LINK_LOG(logError, "Object Cloning not supported for '%s'.", source->descriptor->logName);
        return DISKLIB_INVAL;
    }
    // The storage names the new object in the request's extent, and both the descriptor and the
    // cleanup below rely on that name.
    error = clone(source->extents, request.extent, record->flags, request.progress.get());
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to clone extent: %s", DiskLib_Err2String(error));
        return error;
    }
    bool hasFile = false;
    error = Describe(request, &hasFile);
    // An object without a descriptor can't be opened as a disk, so it goes again. The file at the
    // path is deleted only if Describe reported one.
    if (!DiskLibOk(error)) {
        ObjLib_Unlink(request.extent->backingName, 0, request.directory.get());
        if (hasFile) {
            File_UnlinkIfExists(request.Path());
        }
    }
    return error;
}

// --- By the file server

struct FilePair {
    std::string from;
    std::string to;
};

// The data files of a new disk at the path; empty for types whose files can't be copied like this.
std::vector<FilePair> NewFiles(const DiskLinkInfo* source, const char* path) {
    std::vector<FilePair> pairs;
    // Makes one pair per extent, in the extents' order; WriteCopy later matches them by index.
    // Only the legacy and split types put the index into the name.
    for (uint32_t i = 0; i < source->extents.size(); i++) {
        char* name = nullptr;
        switch (source->createType) {
            case DISKLIB_CREATE_MONOLITHIC_SPARSE:
            case DISKLIB_CREATE_STREAM_OPTIMIZED:
                name = UtilSafeStrdup0(path);
                break;
            case DISKLIB_CREATE_MONOLITHIC_FLAT:
                name = DiskLibMonoFlatExtentName(path);
                break;
            case DISKLIB_CREATE_LEGACY_SPARSE:
                name = DiskLibLegacyExtentName(path, i);
                break;
            case DISKLIB_CREATE_TWOGB_SPARSE:
                name = DiskLibSplitSparseExtentName(path, i);
                break;
            case DISKLIB_CREATE_TWOGB_FLAT:
                name = DiskLibSplitFlatExtentName(path, i);
                break;
            case DISKLIB_CREATE_GARN:
            case DISKLIB_CREATE_GARN_SPARSE:
            case DISKLIB_CREATE_SE_SPARSE:
                name = DiskLibGarnExtentName(source->createType, path);
                break;
            default:
                // Drops pairs collected so far. CloneToPath takes the empty list as "not
                // supported", before it has touched a file.
                return {};
        }
        // The pair holds a std::string copy of the name, so the C string can be freed at the end
        // of each round.
        const Owned<char> owned(name);
        pairs.push_back({source->extents[i]->fileName, name});
    }
    return pairs;
}

// Stops at the first failure and leaves the files copied until then; cleaning up is the caller's
// task. In a dry run the plugin gets the same calls with the dry run bit still set.
DiskLibError CloneFiles(const std::vector<FilePair>& pairs, uint32_t flags,
                        DiskLibProgressRecord* progress) {
    for (const FilePair& pair : pairs) {
        // The keep-source bit concerns only MarkSource and is hidden from the plugin: flags of
        // 0x14 arrive there as 0x4.
        const DiskLibError error = DiskLibNasPluginClone(
            pair.from.c_str(), pair.to.c_str(), flags & ~NATIVE_CLONE_KEEP_SOURCE, progress);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to clone '%s' -> '%s': %s", pair.from.c_str(),
                     pair.to.c_str(), DiskLib_Err2String(error));
            return error;
        }
        LINK_LOG(logInfo, "Natively cloned extent from '%s' to '%s'.", pair.from.c_str(),
                 pair.to.c_str());
    }
    return DISKLIB_SUCCESS;
}

// The line of an extent with another file in the descriptor's folder.
Owned<char> Renamed(const char* line, const std::string& path) {
    // Keeps what follows the last quote: '"old-flat.vmdk" 0' with the path "/v/new-flat.vmdk"
    // becomes '"new-flat.vmdk" 0'. A path without a slash is used whole, because npos + 1 is 0.
    // Text without a quote gets just the closing one.
    const char* end = strrchr(line, '"');
    const std::string text = '"' + path.substr(path.rfind('/') + 1) + (end != nullptr ? end : "\"");
    return Owned<char>(UtilSafeStrdup0(text.c_str()));
}

// Derives the copy's descriptor from the source's, under the source's lock so that it doesn't
// change meanwhile. It runs after the files were copied, since a descriptor embedded in one of
// them is overwritten here.
DiskLibError WriteCopy(DiskLink* source, const DiskLinkInfo* info, const DiskLibSizeInfo& size,
                       const char* path, const DiskLibCryptoCreateParam* crypto,
                       const std::vector<FilePair>& files) {
    const DiskLinkLock lock(source);
    const Descriptor* original = source->descriptor;
    if (original->type != DESCRIPTOR_NORMAL && original->type != DESCRIPTOR_ENCRYPTED) {
        return DISKLIB_SUCCESS;  // the files describe themselves
    }
    OwnedDescriptor copy = DescriptorCopy(original, false);
    // The duplicate still carries the source's names. They must be replaced before anything is
    // written, or the write would go to the source's file.
    free(copy->fileName);
    free(copy->logName);
    copy->fileName = UtilSafeStrdup0(path);
    copy->logName = DiskLibSanitizeFileName(path);
    char* text = nullptr;
    DiskLibError error = DescriptorUpdateParent(copy.get(), original->fileName, path);
    if (DiskLibOk(error)) {
        error = DiskLinkNativeUpdateCrypto(crypto, original, copy.get());
    }
    if (DiskLibOk(error)) {
        error = DiskLibGetRelativeFilePath(path, original->fileName, &text);
    }
    const Owned<char> hint(text);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Relies on one file pair per extent line, in the same order, as NewFiles makes them.
    for (int32_t i = 0; i < copy->numExtents; i++) {
        Owned<char> line = Renamed(copy->extents[i].text, files[i].to);
        free(copy->extents[i].text);
        copy->extents[i].text = line.release();
    }
    DDB* ddb = copy->ddb;
    DDBSet(ddb, "nativeParentHint", "%s", hint.get());
    // Written as eight hexadecimal digits, so a CID of 0x1a2b is stored as "00001a2b".
    DDBSet(ddb, "nativeParentCID", "%08x", original->CID);
    if (info->createType == DISKLIB_CREATE_SE_SPARSE) {
        DDBSet(ddb, "immutableLength", "%lu", size.sizes[DISKLIB_SIZE_LOGICAL]);
    }
    // The database came along from the source. Its delta size and a "deletable" mark from an
    // earlier clone describe the source, not the new disk, and must not stay.
    DDBSet(ddb, "nativeDeltaBytesIsEstimate", "no");
    DDBEntryRemove(ddb, "nativeDeltaBytes");
    DDBEntryRemove(ddb, "deletable");
    DiskLinkNativeUpdateDigest(copy.get());
    copy->changed = true;
    // An embedded descriptor goes into the data file that was just copied; a separate one needs a
    // new file at the path.
    return copy->embeddedOffset != 0 ? DescriptorWrite(copy.get(), nullptr, false)
                                     : DescriptorWriteFromDescriptor(copy.get());
}

// What the source shares with the copy from now on.
DiskLibError MarkSource(DiskLink* source, const DiskLibSizeInfo& size, uint32_t flags) {
    // Keeps the source's earlier statement if there is one, and says "no" otherwise. Both strings
    // have to outlive the entries, which only point to them.
    const Owned<char> isEstimate = DiskLinkValue(source, "nativeDeltaBytesIsEstimate");
    const std::string delta = std::to_string(size.sizes[DISKLIB_SIZE_UNIQUE]);
    const DiskLibDBEntry entries[] = {
        {"nativeDeltaBytesIsEstimate", isEstimate != nullptr ? isEstimate.get() : "no"},
        {"nativeDeltaBytes", delta.c_str()},
        {"deletable", "false"}};
    // The "deletable" entry stands last so that a count of 2 leaves it out when the source may
    // still be deleted.
    const uint32_t count = (flags & NATIVE_CLONE_KEEP_SOURCE) != 0 ? 3 : 2;
    const DiskLibError error = DiskLinkDDBEntriesSet(source, entries, count);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to write DDB entries to '%s': %s", source->descriptor->logName,
                 DiskLib_Err2String(error));
        return error;
    }
    source->contentIdUpdated = false;  // the copy has that ID, too
    return DISKLIB_SUCCESS;
}

// The order is names, checks, data files, descriptor, source. The source is marked last, so a
// failed copy leaves its database alone.
DiskLibError CloneToPath(DiskLink* source, const DiskLinkInfo* info, const DiskLibSizeInfo& size,
                         const char* path, uint32_t flags, const DiskLibCryptoCreateParam* crypto,
                         DiskLibProgressRecord* progress) {
    const std::vector<FilePair> files = NewFiles(info, path);
    if (files.empty()) {
        LINK_LOG(logError, "Disks of type %s can't be cloned natively.",
                 DiskLib_CreateTypeStr(info->createType));
        return DISKLIB_NOTSUPPORTED;
    }
    // The descriptor's path is checked besides the data files, since flat and split disks keep the
    // two apart. For a monolithic sparse disk both are the same name.
    bool exists = File_Exists(path);
    for (const FilePair& pair : files) {
        exists |= File_Exists(pair.to.c_str());
    }
    if (exists) {
        LINK_LOG(logError, "Failed to clone '%s' -> '%s'. The destination file already exists.",
                 source->descriptor->logName, path);
        return DISKLIB_FILEEXISTS;
    }
    DiskLibError error = CloneFiles(files, flags, progress);
    // Returns before the cleanup as well: a dry run has made nothing that could be deleted.
    if ((flags & NATIVE_CLONE_DRY_RUN) != 0) {
        return error;
    }
    if (DiskLibOk(error)) {
        error = WriteCopy(source, info, size, path, crypto, files);
    }
    if (DiskLibOk(error)) {
        error = MarkSource(source, size, flags);
    }
    // The names were all free before, so what lies there now came from this call. After a failure
    // halfway some files don't exist, which the deletion tolerates. A copy is also dropped when
    // only marking the source failed.
    if (!DiskLibOk(error)) {
        for (const FilePair& pair : files) {
            File_UnlinkIfExists(pair.to.c_str());
        }
        File_UnlinkIfExists(path);
        return error;
    }
    LINK_LOG(logInfo, "Native clone %s created successfully.", path);
    return error;
}

// The files change under the open link. Whatever it still has of them is written before, and they
// are opened again; a link for which that fails can only be closed.
DiskLibError CloneIntoLink(const DiskLinkInfo* source, DiskLink* destination, uint32_t flags,
                           DiskLibProgressRecord* progress) {
    DiskLinkInfo* record = nullptr;
    DiskLibError error = DiskLinkGetInfo(destination, &record);
    const OwnedDiskLinkInfo info(record);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get destination disk info: %s", DiskLib_Err2String(error));
        return error;
    }
    // A descriptor inside the file would be the source's afterwards.
    if (source->createType != info->createType || source->keyID != info->keyID ||
        destination->descriptor->embeddedOffset != 0) {
        LINK_LOG(logError, "Incompatible disk types.");
        return DISKLIB_INVAL;
    }
    if (source->extents.size() != info->extents.size()) {
        LINK_LOG(logError, "Unequal numbers of extents.");
        return DISKLIB_INVAL;
    }
    std::vector<FilePair> files;
    // Pairs extents by position, which the equal counts above make possible. Their sizes aren't
    // compared here.
    for (size_t i = 0; i < source->extents.size(); i++) {
        files.push_back({source->extents[i]->fileName, info->extents[i]->fileName});
    }
    // Leaves before the link is waited for or closed, so the destination stays open as it was.
    if ((flags & NATIVE_CLONE_DRY_RUN) != 0) {
        return CloneFiles(files, flags, progress);
    }
    DiskLinkWait(destination);
    const DiskLinkLock lock(destination);
    Descriptor* descriptor = destination->descriptor;
    const char* manager = destination->extents->params.ioMgrName;
    error = DiskLinkCloseExtents(destination->extents);
    if (DiskLibOk(error)) {
        error = CloneFiles(files, flags, progress);
    }
    Extent* extents = nullptr;
    // Tried even if closing or copying failed, because the link needs extents again in either
    // case.
    const DiskLibError openError =
        DescriptorOpenExtents(descriptor, destination->openFlags, manager, nullptr, &extents);
    if (!DiskLibOk(openError)) {
        // Puts an extent without access over the full capacity in place of the files, so that the
        // link still has an extent list when it is closed.
        ExtentOpenParams params = {};
        params.openFlags = destination->openFlags;
        params.access = EXTENT_NOACCESS;
        params.size = destination->capacity;
        params.type = EXTENT_ZERO;
        ExtentGetInterface(EXTENT_ZERO)->Open(&params, "", "", nullptr, &extents);
        extents->params.access = EXTENT_NOACCESS;
    }
    destination->extents = extents;
    // The old entries point to extents that were closed, so the list is built anew, and each new
    // extent learns its link.
    destination->extentsBySector.clear();
    for (Extent* extent = extents; extent != nullptr; extent = extent->next) {
        extent->link = destination;
        destination->extentsBySector.push_back(extent);
    }
    // A failure to close or copy came first and is the one reported; the result of reopening
    // counts only when the copy succeeded.
    return DiskLibOk(error) ? openError : error;
}

}  // namespace

// Only a chain of a single link qualifies, as the storage would copy just the uppermost object and
// miss what the parents hold.
DiskLibError DiskChainNativeClone(DiskChain* chain, DiskLibCreateParam* request,
                                  DiskLibProgressFunc progress, void* progressData) {
    return chain->links->parent == nullptr
               ? CloneObject(chain->links, request, progress, progressData)
               : DISKLIB_INVAL;
}

// Uses only the chain's uppermost link as source. With a destination the files are copied into
// that open disk, and path and crypto aren't used; without one they describe the new disk.
DiskLibError DiskChainNativeGarnClone(DiskChain* chain, DiskChain* destination, const char* path,
                                      uint32_t flags, const DiskLibCryptoCreateParam* crypto,
                                      DiskLibProgressFunc progress, void* progressData) {
    DiskLink* source = chain->links;
    DiskLinkInfo* record = nullptr;
    DiskLibError error = DiskLinkGetInfo(source, &record);
    const OwnedDiskLinkInfo info(record);
    DiskLibSizeInfo size = {};
    if (DiskLibOk(error)) {
        // Measured before the clone, because MarkSource records the unique bytes that the source
        // had until then.
        error = DiskLinkGetSize(source, 0, &size);
    }
    if (DiskLibOk(error) && DiskLinkIsWritable(source)) {
        error = DiskLinkSyncData(source);  // the server copies what it has
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get source disk info: %s", DiskLib_Err2String(error));
        return error;
    }
    // Progress counts sectors, while the size is in bytes: 1 GiB with sectors of 512 bytes makes
    // 2097152.
    const std::unique_ptr<DiskLibProgressRecord> reports(DiskLibProgressRecordCreate(
        size.sizes[DISKLIB_SIZE_LOGICAL] / DISKLIB_SECTOR_SIZE, progress, progressData));
    error = destination != nullptr
                ? DiskChainWithoutNode(destination,
                                       [&] {
                                           return CloneIntoLink(info.get(), destination->links,
                                                                flags, reports.get());
                                       })
                : CloneToPath(source, info.get(), size, path, flags, crypto, reports.get());
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to accomplish native clone: %s", DiskLib_Err2String(error));
    }
    return error;
}

// --- Back to a snapshot

namespace {

// The two bits exclude each other, since taking over a parent means changing the descriptor;
// DiskChainCheckRevert refuses 0x3.
constexpr uint32_t takeParent = 0x1;
constexpr uint32_t keepDescriptor = 0x2;

constexpr char hintKey[] = "nativeParentHint";

// The disk's parent is the other one now, or that one's.
void SettleHint(Descriptor* descriptor, const Descriptor* target, uint32_t flags) {
    char* text = nullptr;
    // Without takeParent the hint names the target itself.
    Owned<char> parent(UtilSafeStrdup0(target->fileName));
    if ((flags & takeParent) != 0) {
        const Owned<char> theirs(DDBGet(target->ddb, hintKey));
        // The target has no parent of its own, so the disk has none to name either and loses its
        // hint.
        if (theirs == nullptr || *theirs == '\0') {
            DDBEntryRemove(descriptor->ddb, hintKey);
            return;
        }
        // The hint is relative to the target's folder, not the disk's. For a target "/a/snap.vmdk"
        // the hint "base.vmdk" first becomes "/a/base.vmdk" and is then expressed from the disk's
        // folder. If it can't be resolved, it is used as it stands.
        DiskLib_GetParentFullPath(target->fileName, theirs.get(), &text);
        parent.reset(text != nullptr ? text : UtilSafeStrdup0(theirs.get()));
        // The string belongs to `parent` now. Without the reset, a failing call below could leave
        // it to be freed twice.
        text = nullptr;
    }
    const DiskLibError error =
        DiskLibGetRelativeFilePath(descriptor->fileName, parent.get(), &text);
    const Owned<char> hint(text);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get relative path: %s", DiskLib_Err2String(error));
    }
    // A path that can't be made relative is only logged and leaves an empty hint; the revert goes
    // on, as the data has already changed.
    DDBSet(descriptor->ddb, hintKey, "%s", hint != nullptr ? hint.get() : "");
}

}  // namespace

// Changes nothing, so it can also be asked ahead. Of the target only the uppermost link is looked
// at, and its parents aren't refused.
DiskLibError DiskChainCheckRevert(const DiskChain* chain, const DiskChain* target, uint32_t flags) {
    const DiskLink* link = chain->links;
    if ((flags & takeParent) != 0 && (flags & keepDescriptor) != 0) {
        LINK_LOG(logError, "Invalid flags: 0x%x", flags);
        return DISKLIB_INVAL;
    }
    if (link->parent != nullptr) {
        DISKCHAIN_LOG(logError, "source chain length != 1");
        return DISKLIB_INVAL;
    }
    if (link->descriptor->type != DESCRIPTOR_NORMAL ||
        target->links->descriptor->type != DESCRIPTOR_NORMAL) {
        LINK_LOG(logError, "Invalid descriptor type given.");
        return DISKLIB_INVAL;
    }
    if (link->extents->next != nullptr || target->links->extents->next != nullptr) {
        LINK_LOG(logError, "Multiple extents are not supported.");
        return DISKLIB_INVAL;
    }
    // Comparing the function pointers makes sure that both extents have the same implementation,
    // as it is handed the two of them.
    const auto revert = link->extents->interface->Revert;
    if (revert == nullptr || revert != target->links->extents->interface->Revert) {
        LINK_LOG(logError, "Revert not supported for type %d.", link->extents->params.type);
        return DISKLIB_UNSUPPORTEDDEVICE;
    }
    return DISKLIB_SUCCESS;
}

// Prepares the disk for writing, lets the extent go back, and only then adapts the descriptor.
// With keepDescriptor both the preparation and the adapting are left out.
DiskLibError DiskChainRevert(DiskChain* chain, DiskChain* target, DiskLibProgressFunc progress,
                             void* progressData, uint32_t flags) {
    DiskLibError error = DiskChainCheckRevert(chain, target, flags);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLink* link = chain->links;
    // Requests still running on the disk must end before its contents are exchanged.
    DiskLinkWait(link);
    if ((flags & keepDescriptor) == 0) {  // nobody may take the contents for the former ones
        error = DiskLinkPrepareWrite(link, true);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    const std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(link->capacity, progress, progressData));
    error = link->extents->interface->Revert(link->extents, target->links->extents, record.get());
    if (error == DISKLIB_ASYNC) {  // nobody tells how it ends, but both are used until then
        ExtentWait(link->extents);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to revert: %s", DiskLib_Err2String(error));
        return error;
    }
    if ((flags & keepDescriptor) != 0) {
        return error;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    const Descriptor* other = target->links->descriptor;
    SettleHint(descriptor, other, flags);
    // Equal contents carry equal IDs, so the disk takes the target's in place of its own.
    descriptor->CID = other->CID;
    DDBSet(descriptor->ddb, "nativeParentCID", "%08x", other->CID);
    const Owned<char> longID(DDBGet(other->ddb, "longContentID"));
    if (longID != nullptr) {
        DDBSet(descriptor->ddb, "longContentID", "%s", longID.get());
    }
    // The ID is shared with the target from here on, so it no longer counts as renewed for this
    // link.
    link->contentIdUpdated = false;
    descriptor->changed = true;
    // An error here is returned but doesn't undo the revert: the data is already the target's.
    error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to write descriptor: %s", DiskLib_Err2String(error));
    }
    return error;
}
