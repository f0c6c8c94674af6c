// What disks and hosts do with the digest of an open disk.
#include "companion/diskLibDigest.h"

#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/isZeroInt.h"
#include "base/owned.h"
#include "base/util.h"
#include "companion/diskLibDigestInt.h"
#include "disk/databaseKeysInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLinkNativeInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCloneInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "object/objLib.h"

namespace {

// Carries the digest of a disk along through what happens to the disk: opening, closing, children,
// reparenting, renaming, growth and copies. Two things tie them: the disk's database names the
// digest under this key, and handle->digest holds it while it is open. DiskLibDigestOpen and
// DiskLibDigestClose set and clear the second. A new digest is made first and registered later, so
// DiskLibDigestCreateChild needs DiskLibDigestAttachToChild after it, and DiskLibDigestClone needs
// DiskLib_DigestPostClone. Growth also takes two calls, one for room in the digest disk and one
// for the sectors that the digest covers.
constexpr char nameKey[] = "digestFilename";

// Without a digest DISKLIB_INVAL.
DiskLibError Check(const char* operation, DiskLibHandle handle) {
    // Kept in a variable because both the test and the log text need it; the handle is looked into
    // only once it is known to be valid.
    const bool isValid = DiskLibHandleIsValid(handle);
    if (!isValid || handle->digest == nullptr) {
        Log("DISKLIB-LIB_DIGEST   : %s: %s\n", operation,
            isValid ? "no digest disk associated." : "Invalid disk handle.");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

// The digest that a disk names, whether it is there or not; empty when it names none.
std::string NamedDigest(DiskLibHandle handle, const char* diskPath) {
    // The database holds a bare name, as DigestRegister writes it, so the directory comes from
    // diskPath. Whoever moves a disk has to pass the path beside which the digest still lies.
    const Owned<char> name(DiskLinkValue(handle->chain->links, nameKey));
    return name != nullptr
               ? Owned<char>(DiskLib_DigestGetDigestPathname(diskPath, name.get())).get()
               : "";
}

// Whether a copy of this type gets a copy of the digest, too.
bool IsCloned(DiskLibHandle source, const DiskLibCreateParam* param) {
    // DiskLibDigestClone and DiskLib_DigestPostClone both ask this and have to get the same answer
    // for one copy, or the second would look for a digest that the first never made. The digest
    // must be open with I/O, since its contents are to be read.
    return source->digest != nullptr && source->digest->HasIO() && param->fileName != nullptr &&
           (param->flags & (CREATE_NO_DIGEST | CREATE_NATIVE_NO_POSTPROCESS)) == 0 &&
           DigestSupportsType(param->createType);
}

// Whether a file holds the data of a digest, or that of a new disk.
bool HoldsDigest(const char* path) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    // A file that can't be opened counts as no digest, so DigestMakeRoom leaves it where it is.
    if (FileIO_Open(&file, path, FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN) != FILEIO_SUCCESS) {
        return false;
    }
    // The vector starts out as zeros, so a file shorter than the magic number is compared with
    // zeros after its end and not with stray memory.
    std::vector<char> piece(1 << 20);
    size_t length = 0;
    FileIOResult result = FileIO_Read(&file, piece.data(), piece.size(), &length);
    bool holds = memcmp(piece.data(), &DIGEST_MAGIC, sizeof DIGEST_MAGIC) == 0;
    if (!holds) {
        // Without the magic number the file passes only if it is zeros to its very end. With 2.5
        // MiB of zeros, two full pieces keep the loop going and the last half piece ends it with
        // FILEIO_END_OF_FILE, which gives true. One other byte, or a read error, gives false.
        while (result == FILEIO_SUCCESS && IsZero(piece.data(), length)) {
            result = FileIO_Read(&file, piece.data(), piece.size(), &length);
        }
        holds = result == FILEIO_END_OF_FILE && IsZero(piece.data(), length);
    }
    FileIO_Close(&file);
    return holds;
}

// For the digest of a new disk: deletes what an attempt to make it has left, which may have the
// object of its parent's digest. That of a disk which has the name already stays.
DiskLibError MakeRoomForNew(const DiskLibCreateParam* param, const char* path,
                            DiskLibHandle parentDigest) {
    const bool exists = File_Exists(path);
    // The disk itself tells a leftover from a digest in use: if the disk exists too, the digest
    // may be its own and the creation is refused; if it doesn't, the digest belongs to nobody.
    if (exists && File_Exists(param->fileName)) {
        return DISKLIB_FILEEXISTS;
    }
    if (exists && parentDigest != nullptr) {
        // Has to come before DigestMakeRoom, which deletes the file and would take the parent's
        // object with it.
        DiskChainReturnObject(parentDigest->chain, path, nullptr);
    }
    return DigestMakeRoom(path);
}

}  // namespace

// Hands the error back unchanged, so that a caller can log and return in one statement. The text
// follows "Failed to" and stands before the quoted path.
DiskLibError DigestFailed(const char* what, const char* path, DiskLibError error) {
    Log("DISKLIB-LIB_DIGEST   : Failed to %s '%s': %s\n", what, path, DiskLib_Err2String(error));
    return error;
}

// Like DigestFailed, but for errors of the digest library, which become the sub-error of
// DISKLIB_DIGEST.
DiskLibError DigestLibFailed(const char* what, const char* path, DigestLibError error) {
    Log("DISKLIB-LIB_DIGEST   : Failed to %s '%s': %s\n", what, path,
        DigestLibError_ToString(error));
    return DiskLib_MakeError(DISKLIB_DIGEST, error);
}

// Both conditions count: a type for which DiskLib_HostedSparseOnly holds gets no digest, even if
// DiskLib_SupportDigest accepts it.
bool DigestSupportsType(DiskLibCreateType type) {
    return DiskLib_SupportDigest(type) && !DiskLib_HostedSparseOnly(type);
}

// Stores the last part of the path without its directory. NamedDigest adds the directory of the
// disk again, so the entry stays right when disk and digest move together to another directory.
DiskLibError DigestRegister(DiskLibHandle disk, const char* digestPath, bool onBrel) {
    char* text = nullptr;
    File_GetPathName(digestPath, nullptr, &text);
    const Owned<char> name(text);
    const DiskLibDBEntry entries[] = {{nameKey, name.get()},
                                      {"digestType", onBrel ? "brel" : "file"}};
    return DiskLib_DBEntriesSet(disk, entries, 2);
}

// Removes the same two keys that DigestRegister sets; a key added there belongs here as well. The
// digest's files are not touched.
DiskLibError DigestUnregister(DiskLibHandle disk) {
    constexpr const char* keys[] = {nameKey, "digestType"};
    return DiskLib_DBEntriesRemove(disk, keys, 2);
}

// Clears a path for a new digest. What is there is deleted if it is empty or a digest; anything
// else stays and gives DISKLIB_FILEEXISTS, so a user's file that happens to have the name isn't
// lost.
DiskLibError DigestMakeRoom(const char* path) {
    if (File_GetSize(path) <= 0) {
        // If the process ended while it made or moved a digest, there may be its data alone.
        const Owned<char> data(DiskLibGarnExtentName(DISKLIB_CREATE_GARN, path));
        // The data goes first and the descriptor only if that worked. Data that doesn't look like
        // a digest's is kept without an error.
        const int error = HoldsDigest(data.get()) ? File_UnlinkIfExists(data.get()) : 0;
        return DiskLib_MakeErrorFromSystem(error == 0 ? File_UnlinkIfExists(path) : error);
    }
    if (!DigestIsDigest(path)) {
        Log("DISKLIB-LIB_DIGEST   : '%s' isn't a digest, and stays.\n", path);
        return DISKLIB_FILEEXISTS;
    }
    return DiskLib_Unlink(path, nullptr);
}

// --- For the disk

DiskLibError DiskLibDigestOpen(DiskLibHandle handle, const DiskLibOpenParam* param,
                               const DiskLibInfo* info) {
    // A digest is itself opened as a disk, with this flag. Stopping here keeps the library from
    // looking for the digest of a digest.
    if ((param->linkFlags & DISKLIB_LINK_IS_DIGEST) != 0) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> path(
        DiskLib_DigestGetDigestPathname(info->linkFileNames[0], info->digestFilename));
    // The digest is opened with the flags of its disk, so a disk that is open read-only or without
    // I/O has its digest open in the same way.
    DiskLibOpenParam request = {};
    request.fileName = path.get();
    request.flags = param->flags;
    request.linkFlags = param->linkFlags;
    const DigestLibError error = DigestLib_FileOpen(&request, handle, info->topCreateType,
                                                    DigestDataGrain(handle, info), &handle->digest);
    if (error != DIGESTLIB_SUCCESS) {
        return DiskLib_MakeError(DISKLIB_DIGEST, error);
    }
    constexpr DiskLibOpenFlags unwritable = OPEN_NOIO | OPEN_RDONLY;
    if (handle->digest != nullptr && (param->flags & OPEN_KEEP_CID) != 0 &&
        (param->flags & unwritable) == 0) {
        // With OPEN_KEEP_CID the content ID stays the same through writes, so a later open
        // couldn't tell from it that the hashes are out of date. They are therefore given up now,
        // while the digest can still be written.
        DigestLib_InvalidateHashes(handle->digest);  // writes wouldn't show
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibDigestClose(DiskLibHandle handle) {
    DigestLibFile* digest = handle->digest;
    // Cleared before the close, so that the disk has no digest afterwards even if closing fails,
    // and nobody finds a pointer to a closed one.
    handle->digest = nullptr;
    const DigestLibError error = DigestLib_FileClose(digest);
    return error == DIGESTLIB_SUCCESS ? DISKLIB_SUCCESS : DiskLib_MakeError(DISKLIB_DIGEST, error);
}

// For disks that are being deleted and needn't be open: the digest is found from names alone. A
// digest that isn't there is passed over, and a failed deletion isn't reported.
void DiskLibDigestUnlink(const char* diskPath, const char* digestName) {
    const Owned<char> path(DiskLib_DigestGetDigestPathname(diskPath, digestName));
    if (File_Exists(path.get())) {
        DigestLib_FileUnlink(path.get());
    }
}

DiskLibHandle DiskLibDigestDisk(DiskLibHandle handle) {
    return handle->digest != nullptr ? handle->digest->digestDisk : nullptr;
}

// Passes a change of the disk's open flags on to the digest. A disk without one succeeds, so
// callers needn't ask first.
DiskLibError DiskLibDigestSetOpenFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set) {
    return handle->digest != nullptr ? DigestLib_SetOpenFlags(handle->digest, flags, set)
                                     : DISKLIB_SUCCESS;
}

// Tells three cases apart: no digest named gives success and FALSE, one named and open gives
// success and TRUE, and one named but not open gives DISKLIB_INVAL. The last keeps
// DiskLibDigestPrepareGrow from growing a disk whose digest would be left behind.
DiskLibError DiskLib_HasDigestAndOpened(DiskLibHandle handle, bool* has) {
    *has = false;
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    const std::string digest = NamedDigest(handle, DiskLinkFileName(handle->chain->links));
    if (!digest.empty() && handle->digest == nullptr) {
        DISKLIB_LOG(logError, "LIB_DIGEST   ", "Failed to find digest '%s' for open disk.",
                    digest.c_str());
        return DISKLIB_INVAL;
    }
    *has = !digest.empty();
    return DISKLIB_SUCCESS;
}

// Joins two passes over the same total into one progress. With a total of 100, the first pass at
// 50 reports 50 of 200 and the second at 50 reports 150 of 200, so the host never sees it go back.
// Without a host's function the answer is true, which lets the work go on.
bool DiskLibDigestProgress(void* clientData, uint64_t done, uint64_t total) {
    const auto* record = static_cast<DiskLibDigestProgressRecord*>(clientData);
    return record->function == nullptr ||
           record->function(record->clientData, done + (record->isSecond ? total : 0), 2 * total);
}

// --- Children

DiskLibError DiskLibDigestCreateChild(DiskLibHandle parent, const DiskLibCreateParam* param) {
    // The parent must have an open digest. Its child digest starts from a copy of the disk's own
    // parameters, in which everything that belongs to the disk and not to the digest is replaced
    // below.
    const DiskLibHandle digest = DiskLibDigestDisk(parent);
    const Owned<char> path(DiskLib_GenerateDigestFileName(param->fileName));
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_GetInfo(digest, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return DigestFailed("get info of the parent of", path.get(), error);
    }
    DiskLibCreateParam child = *param;
    child.fileName = path.get();
    // These three pointers still belong to the caller's parameters. Clearing them matters for
    // objParams above all, since it is filled and freed here and would otherwise free the
    // caller's.
    child.crypto = nullptr;
    child.objParams = nullptr;
    child.objExtra = nullptr;
    child.flags = (child.flags & ~CREATE_NATIVE_CLONE_OPTION) | CREATE_NO_FILTERS;
    bool isSparse = false;
    DiskLibCreateType type = 0;
    child.cowGran = 0;  // all links of a chain have the same
    DiskLib_GetSparseDiskInfo(digest, &isSparse, &type, &child.cowGran);
    const bool isNative = (param->flags & CREATE_NATIVE_SNAPSHOT) != 0;
    // A snapshot by the storage keeps the type of the digest that it is taken of. For other
    // children the disk's type is only a start, which DiskLibAdjustDigestCreateType fits to the
    // digest below.
    child.createType = isNative ? info->topCreateType : child.createType;
    // The policy of the new disk goes to its digest only where the object type of the parent
    // digest has that capability; otherwise DiskLib_CreateChildDigestObjExtParams gets none and
    // chooses by the parent.
    const char* policy =
        param->objParams != nullptr && info->objParams != nullptr &&
                ObjLib_IsCapabilitySupported(info->objParams->objType, "digestInheritsPolicy")
            ? param->objParams->policy
            : nullptr;
    error = DiskLib_CreateChildDigestObjExtParams(path.get(), child.createType, 0, policy, nullptr,
                                                  info->objParams, &child.objParams);
    if (DiskLibOk(error) && !isNative) {
        error = DiskLibAdjustDigestCreateType(info.get(), &child, path.get());
    }
    if (DiskLibOk(error)) {
        error = MakeRoomForNew(param, path.get(), digest);
    }
    if (DiskLibOk(error)) {
        error = isNative ? DiskLibCreateChildNative(digest, &child, nullptr, nullptr)
                         : DiskLibCreateChildSparse(digest, &child, false, nullptr, nullptr);
    }
    // Runs on every way out from here on, also after a failure; child.objParams was set to NULL
    // above, so there is nothing foreign in it.
    DiskLib_FreeObjExtParams(&child.objParams);
    return DiskLibOk(error) ? error : DigestFailed("create digest child disk", path.get(), error);
}

// Undoes DiskLibDigestCreateChild when a later step of making the child fails. The object goes
// back to the parent's chain before the files are deleted, in the same order as in MakeRoomForNew.
// The parent's digest must still be open.
void DiskLibDigestRollback(DiskLibHandle parent, const DiskLibCreateParam* param) {
    const Owned<char> path(DiskLib_GenerateDigestFileName(param->fileName));
    DiskChainReturnObject(DiskLibDigestDisk(parent)->chain, path.get(), nullptr);
    DigestLib_FileUnlink(path.get());
}

DiskLibError DiskLibDigestAttachToChild(DiskLibHandle parent, DiskLibHandle child,
                                        const DiskLibCreateParam* param) {
    if (parent->digest == nullptr) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> path(DiskLib_GenerateDigestFileName(param->fileName));
    // The child digest is tied to the content ID that the parent has now, so the parent must not
    // be written between this call and the copy of the metadata.
    uint32_t contentID = 0;
    DiskLibHandle digest = nullptr;
    DiskLibError error = DiskLib_GetContentID(parent, &contentID);
    if (DiskLibOk(error)) {
        error = DigestOpenDisk(path.get(), OPEN_LOCK, 0, &digest, nullptr);
    }
    if (!DiskLibOk(error)) {
        return DigestFailed("open digest disk", path.get(), error);
    }
    const DigestLibError copyError =
        DigestLib_FlushMetaDataToDisk(contentID, digest, parent->digest, param->capacity);
    // Closed before either error is looked at, so the handle and its lock are released in both
    // cases. An error of the copy is reported ahead of one of the close.
    error = DiskLib_Close(digest);
    if (copyError != DIGESTLIB_SUCCESS) {
        return DigestLibFailed("initialise child digest disk", path.get(), copyError);
    }
    // Registered last: the child's database names the digest only once its metadata is written and
    // the digest disk is closed.
    return DiskLibOk(error) ? DigestRegister(child, path.get(), parent->digest->onBrel) : error;
}

// Makes the digest of a child point to the digest of the child's new parent. The name of that
// digest is derived from newParent, not read from its database. The change is made in a copy of
// the digest's info and written back by one DiskLib_SetInfo, so a failure before that leaves the
// digest as it was.
DiskLibError DiskLibDigestReparent(DiskLibHandle child, const char* newParent, bool isNative,
                                   bool updateContentID) {
    const DiskLibHandle digest = DiskLibDigestDisk(child);
    if (digest == nullptr) {
        return DISKLIB_SUCCESS;
    }
    const char* path = child->digest->digestPath.c_str();
    const Owned<char> parent(DiskLib_GenerateDigestFileName(newParent));
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_GetInfo(digest, &record);
    const OwnedDiskLibInfo info(record);
    char* hint = nullptr;
    char** place = nullptr;
    if (DiskLibOk(error)) {
        // Points at the field in the info record, so that the check, the free and the new value
        // below serve both kinds of parent.
        place = isNative ? &info->nativeParentHint : &info->parentFileNameHint;
        if (*place == nullptr) {  // the digest of a snapshot may stand alone
            return isNative ? DISKLIB_SUCCESS
                            : DigestFailed("reparent digest", path, DISKLIB_INVAL);
        }
        error = DiskLibGetRelativeFilePath(path, parent.get(), &hint);
    }
    if (DiskLibOk(error)) {
        // The record owns its strings: the old hint is freed here and the new one is freed with
        // the record.
        free(*place);
        *place = hint;
        DiskLibHandle parentDigest = nullptr;
        // The parent digest is opened without I/O just to read its content ID. If that fails, the
        // hint is still changed and the old content ID stays.
        if (updateContentID &&
            DiskLibOk(DigestOpenDisk(parent.get(), OPEN_NOIO, 0, &parentDigest, nullptr))) {
            DiskLib_GetContentID(parentDigest,
                                 isNative ? &info->nativeParentCID : &info->parentCID);
            DiskLib_Close(parentDigest);
        }
        error = DiskLib_SetInfo(digest, info.get());
    }
    return DiskLibOk(error) ? error : DigestFailed("reparent digest", path, error);
}

// Removes the link to a native parent from the digest disk's own database, not from the child's. A
// child without a digest succeeds.
DiskLibError DiskLibDigestRemoveNativeParent(DiskLibHandle child) {
    constexpr const char* keys[] = {"nativeParentCID", "nativeParentHint"};
    const DiskLibHandle digest = DiskLibDigestDisk(child);
    return digest != nullptr ? DiskLib_DBEntriesRemove(digest, keys, 2) : DISKLIB_SUCCESS;
}

// --- Names and sizes

DiskLibError DiskLibDigestRename(DiskLibHandle handle, const char* source,
                                 const char* destination) {
    // The digest is looked for beside the old path of the disk. None named, or none there, is no
    // error: the disk can be renamed without it.
    const std::string old = NamedDigest(handle, source);
    if (old.empty() || !File_Exists(old.c_str())) {
        return DISKLIB_SUCCESS;
    }
    // Read before the close, which clears handle->digest.
    const bool onBrel = handle->digest != nullptr && handle->digest->onBrel;
    const Owned<char> path(DiskLib_GenerateDigestFileName(destination));
    // The digest is closed before its files move and isn't opened again here, so from this point
    // the handle has no digest, whether the rename succeeds or not.
    DiskLibError error = DiskLibDigestClose(handle);
    if (DiskLibOk(error)) {
        error = DiskLib_Move(old.c_str(), path.get(), nullptr, nullptr, nullptr);
    }
    if (DiskLibOk(error)) {
        error = DigestRegister(handle, path.get(), onBrel);
        if (!DiskLibOk(error)) {
            // The database still has the old name, so the files go back to it. The result reported
            // is that of the registration, not of this move.
            DiskLib_Move(path.get(), old.c_str(), nullptr, nullptr, nullptr);
        }
    }
    return DiskLibOk(error) ? error : DigestFailed("rename digest", old.c_str(), error);
}

// First half of growing: gives the digest disk room for the hashes of the larger capacity, in
// sectors, while the digest goes on covering the old one. DiskLibDigestFinishGrow does the second
// half and relies on this room.
DiskLibError DiskLibDigestPrepareGrow(DiskLibHandle handle, uint64_t capacity) {
    bool hasDigest = false;
    DiskLibError error = DiskLib_HasDigestAndOpened(handle, &hasDigest);
    if (!DiskLibOk(error) || !hasDigest) {
        return error;
    }
    DigestLibFile* digest = handle->digest;
    const char* path = digest->digestPath.c_str();
    uint64_t needed = 0;
    const DigestLibError sizeError =
        DigestLib_FileGetCreateSizeFromHandle(digest, capacity, &needed);
    if (sizeError != DIGESTLIB_SUCCESS) {
        return DigestLibFailed("find room in digest", path, sizeError);
    }
    // A digest disk that has room to spare isn't touched.
    if (needed <= digest->digestCapacity) {
        return DISKLIB_SUCCESS;
    }
    DiskLibHandle newHandle = nullptr;
    bool isClosed = false;
    error = DiskLib_GrowWithHandle(digest->digestDisk, nullptr, needed, false, nullptr, nullptr,
                                   &newHandle, &isClosed);
    // Decided by isClosed and not by the error: growing can close the old handle and then fail,
    // and the digest must not keep a handle that is gone.
    if (isClosed) {
        DigestLib_FileSetDisklibHandle(digest, newHandle);
    }
    return DiskLibOk(error) ? error : DigestFailed("grow digest disk", path, error);
}

// Second half of growing: extends what the digest covers to the new capacity. If it covers that
// already, nothing is done, so a repeated call does no harm.
DiskLibError DiskLibDigestFinishGrow(DiskLibHandle handle, uint64_t capacity) {
    DigestLibFile* digest = handle->digest;
    if (digest == nullptr || digest->header.coveredSectors == capacity) {
        return DISKLIB_SUCCESS;
    }
    const DigestLibError error =
        DigestLib_FileGrow(digest, digest->digestPath.c_str(), capacity, 0, 0);
    return error == DIGESTLIB_SUCCESS
               ? DISKLIB_SUCCESS
               : DigestLibFailed("grow digest", digest->digestPath.c_str(), error);
}

// --- Copies

DiskLibError DiskLibDigestClone(DiskLibHandle source, const char* parent,
                                const DiskLibCreateParam* param, bool wholeChain,
                                std::string* path) {
    // Success without a copy leaves *path as it was, which is how the caller can tell that no
    // digest was made.
    if (!IsCloned(source, param)) {
        return DISKLIB_SUCCESS;
    }
    if (param->crypto != nullptr && param->crypto->mode != 0) {
        return DigestFailed("encrypt the digest of", param->fileName, DISKLIB_NOTSUPPORTED);
    }
    const DiskLink* top = source->digest->digestDisk->chain->links;
    // Digests of the storage's snapshots hold all of their hashes themselves.
    const bool isWhole = wholeChain || (top->parent == nullptr && !source->digest->isChild);
    std::string parentDigest;
    // A copy that isn't whole holds just the difference to a parent and needs the digest of the
    // new parent below it. The parent is opened only to read the name of its digest; without one
    // the copy is refused, as its missing hashes would have nowhere to come from.
    if (parent != nullptr && !isWhole) {
        DiskLibHandle handle = nullptr;
        const DiskLibError error = DiskLib_Open(parent, OPEN_NOIO | OPEN_RDONLY, nullptr, &handle);
        if (DiskLibOk(error)) {
            parentDigest = NamedDigest(handle, parent);
            DiskLib_Close(handle);
        }
        if (parentDigest.empty()) {
            return DigestFailed("copy a digest on top of", parent,
                                DiskLibOk(error) ? DISKLIB_INVAL : error);
        }
    }
    const Owned<char> name(DiskLib_GenerateDigestFileName(param->fileName));
    DiskLibError error = MakeRoomForNew(param, name.get(), nullptr);
    DiskLibCreateParam copy = {};
    if (DiskLibOk(error)) {
        error = DiskLib_CloneCreateParam(source->digest->digestDisk, isWhole ? 1 : 3, name.get(), 0,
                                         0, 0, nullptr, &copy);
    }
    // Replaces the flags taken over from the source digest, so none of them reach the copy.
    copy.flags = CREATE_NO_FILTERS;
    // A whole copy gets object parameters of its own for the new place, with the policy of the new
    // disk. A copy of the difference keeps those that DiskLib_CloneCreateParam gave.
    if (DiskLibOk(error) && isWhole) {
        error = DiskLib_CreateDigestObjExtParams(
            name.get(), copy.createType, 0,
            param->objParams != nullptr ? param->objParams->policy : nullptr, nullptr,
            &copy.objParams);
    }
    if (DiskLibOk(error)) {
        error = DiskLibCloneGrow(source->digest->digestDisk,
                                 !parentDigest.empty() ? parentDigest.c_str() : nullptr, &copy,
                                 nullptr, nullptr, false, isWhole, 0);
    }
    DiskLib_FreeObjExtParams(&copy.objParams);
    // The path is handed out as soon as the files exist and before they are marked, so the caller
    // knows what to delete even if marking fails.
    if (DiskLibOk(error)) {
        *path = name.get();
        error = DigestMarkDisk(name.get());
    }
    return DiskLibOk(error) ? error : DigestFailed("clone digest", name.get(), error);
}

DiskLibError DiskLib_DigestPostClone(DiskLibHandle source, DiskLibHandle clone,
                                     const DiskLibCreateParam* param, const DiskLibInfo*,
                                     const ChainInfo*) {
    if (!IsCloned(source, param)) {
        // Copies that the storage makes name a digest as their source does.
        return NamedDigest(clone, param->fileName).empty() ? DISKLIB_SUCCESS
                                                           : DigestUnregister(clone);
    }
    const Owned<char> path(DiskLib_GenerateDigestFileName(param->fileName));
    DiskLibHandle digest = nullptr;
    OwnedDiskLibInfo info;
    // Opened without I/O to learn the object type for the registration; info is a record of its
    // own and is still used after the close.
    const DiskLibError error = DigestOpenDisk(path.get(), OPEN_NOIO, 0, &digest, &info);
    if (!DiskLibOk(error)) {
        return DigestFailed("open digest disk", path.get(), error);
    }
    DiskLib_Close(digest);
    return DigestRegister(clone, path.get(),
                          info->objParams != nullptr && info->objParams->objType == OBJ_TYPE_BREL);
}

// --- For hosts

bool DiskLib_HasDigestDisk(DiskLibHandle handle) {
    return DiskLib_GetDigestDiskHandle(handle) != nullptr;
}

DiskLibHandle DiskLib_GetDigestDiskHandle(DiskLibHandle handle) {
    return DiskLibHandleIsValid(handle) ? DiskLibDigestDisk(handle) : nullptr;
}

// Closes the whole digest and not just its disk; DiskLib_GetDigestDiskHandle gives NULL from then
// on.
DiskLibError DiskLib_ClearDigestDiskHandle(DiskLibHandle handle) {
    return DiskLibHandleIsValid(handle) ? DiskLibDigestClose(handle) : DISKLIB_INVAL;
}

// Whatever goes wrong, a missing digest or an error of the digest library, comes back as plain
// DISKLIB_INVAL.
DiskLibError DiskLib_DigestGetFormatVersion(DiskLibHandle handle, uint32_t* version) {
    const DiskLibError error = Check(__func__, handle);
    return DiskLibOk(error) && DigestLib_DigestGetFormatVersion(&handle->digest->header, version) ==
                                   DIGESTLIB_SUCCESS
               ? DISKLIB_SUCCESS
               : DISKLIB_INVAL;
}

// Either result can be wanted alone: info may be NULL, digest may not. A disk without a digest
// succeeds with *digest NULL. The caller frees the digest's part with DiskLib_DigestFreeInfo.
DiskLibError DiskLib_DigestGetInfo(DiskLibHandle handle, DiskLibInfo** info,
                                   DiskLibDigestInfo** digest) {
    if (digest == nullptr) {
        DISKLIB_LOG(logError, "LIB_DIGEST   ", "Output param required.");
        return DISKLIB_INVAL;
    }
    *digest = nullptr;
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    if (info == nullptr && handle->digest == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // Needed even if the host wants the digest's part alone, since the digest library works from
    // the disk's info.
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(handle, &record);
    OwnedDiskLibInfo own(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DigestLibError digestError =
        handle->digest != nullptr ? DigestLib_DigestGetInfo(handle->digest, own.get(), digest)
                                  : DIGESTLIB_SUCCESS;
    if (digestError != DIGESTLIB_SUCCESS) {
        DISKLIB_LOG(logError, "LIB_DIGEST   ", "Failed to get digest info: %s",
                    DigestLibError_ToString(digestError));
        return DISKLIB_INVAL;
    }
    if (info != nullptr) {
        *info = own.release();
    }
    return DISKLIB_SUCCESS;
}

void DiskLib_DigestFreeInfo(DiskLibDigestInfo* digest) {
    DigestLib_DigestFreeInfo(digest);
}

// Expects one entry in sectors for each of the count hashes asked for. Failures of the digest
// library come back as DISKLIB_DIGEST without a sub-error; the cause is in the log.
DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle handle, uint64_t count, uint64_t* sectors,
                                           BitVector* valid, uint8_t* hashes) {
    const DiskLibError error = Check(__func__, handle);
    if (!DiskLibOk(error) || sectors == nullptr || valid == nullptr || hashes == nullptr) {
        return DISKLIB_INVAL;
    }
    const DigestLibError digestError =
        DigestLib_FileGetHashByOffset(handle->digest, count, sectors, valid, hashes);
    if (digestError != DIGESTLIB_SUCCESS) {
        DISKLIB_LOG(logError, "LIB_DIGEST   ", "could not retrieve crypto-hash codes: %s",
                    DigestLibError_ToString(digestError));
        return DISKLIB_DIGEST;
    }
    return DISKLIB_SUCCESS;
}

// A disk without a digest has no hashes to give up and succeeds.
DiskLibError DiskLib_InvalidateDigestHashes(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    const DigestLibError error =
        handle->digest != nullptr ? DigestLib_InvalidateHashes(handle->digest) : DIGESTLIB_SUCCESS;
    return error == DIGESTLIB_SUCCESS ? DISKLIB_SUCCESS : DiskLib_MakeError(DISKLIB_DIGEST, error);
}

DiskLibError DiskLibDigestInitAsMultiWriter(DiskLibHandle handle) {
    const DigestLibError error =
        DigestLib_InitAsMultiWriter(handle, handle->digest, handle->openFlags);
    return error == DIGESTLIB_SUCCESS
               ? DISKLIB_SUCCESS
               : DigestLibFailed("read digest", handle->digest->digestPath.c_str(), error);
}

DiskLibError DiskLib_GetDigestAttachOptions(const DiskLibInfo* info, const void*,
                                            uint64_t digestFid, char* text) {
    // The buffer behind text must have at least this many bytes, since snprintf is told so.
    constexpr size_t size = 128;
    constexpr uint64_t blockDeviceBase = 0xFC0D657000000000;
    const bool isSBD = DiskLib_IsDiskSBD(info);
    // A disk that isn't SBD, with digestFid 0x1a, gives "digestFid=1a persistent=1 isSBD=0
    // base=0". For an SBD disk persistent and isSBD swap their values and base is blockDeviceBase.
    // All numbers are hexadecimal without a prefix.
    snprintf(text, size, "digestFid=%lx persistent=%x isSBD=%x base=%lx", digestFid, !isSBD, isSBD,
             isSBD ? blockDeviceBase : 0);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_DigestGetDefaultConfigOptions(DigestConfigOptions* options) {
    return DigestLib_GetDefaultConfigOptions(options) == DIGESTLIB_SUCCESS ? DISKLIB_SUCCESS
                                                                           : DISKLIB_INVAL;
}

// --- Names and objects of new digests

char* DiskLib_GenerateDigestFileName(const char* path) {
    // The one rule for naming new digests. Creating, attaching, undoing, renaming and cloning each
    // derive the name again from the disk's path instead of passing it on, so they depend on
    // getting the same name every time.
    return DiskLibGenerateName(path, DISKLIB_NO_INDEX, "digest");
}

// Finds the digest beside the disk. For "/vols/a/disk.vmdk", both "d.vmdk" and "sub/d.vmdk" give
// "/vols/a/d.vmdk", as just the last part of a relative name counts. A full path, or a disk path
// without a directory, leaves digestName as it is. The caller frees the result.
char* DiskLib_DigestGetDigestPathname(const char* dataPath, const char* digestName) {
    char* text = nullptr;
    File_GetPathName(dataPath, &text, nullptr);
    const Owned<char> directory(text);
    if (*directory == '\0' || File_IsFullPath(digestName)) {
        return UtilSafeStrdup0(digestName);
    }
    text = nullptr;
    File_GetPathName(digestName, nullptr, &text);
    const Owned<char> name(text);
    return UtilSafeStrdup0((std::string(directory.get()) + "/" + name.get()).c_str());
}

// Settles the object type of a digest and makes the parameters for it, which the caller frees. An
// objType of 0 or one that isn't valid is replaced by the default for the path.
DiskLibError DiskLib_CreateDigestObjExtParams(const char* path, DiskLibCreateType type,
                                              uint32_t objType, const char* policy, DDB* keys,
                                              ObjExtParams** params) {
    if (objType == 0 || !ObjLib_IsTypeValid(objType)) {
        const DiskLibError error = DiskLibGetDefaultObjType(path, type, &objType);
        if (!DiskLibOk(error)) {
            return DigestFailed("determine the object type of digest", path, error);
        }
    }
    bool isValid = false;
    const ObjLibError error =
        ObjLib_ObjClassValidForBackendByPath(path, keys, OBJ_CLASS_DIGEST, objType, &isValid);
    if (error != OBJLIB_SUCCESS) {
        return DigestFailed("check if digest class is valid for", path,
                            DiskLib_MakeErrorFromObj(error));
    }
    // PLOX is kept as it is and BREL only where the backend takes objects of the digest class.
    // Everything else, including BREL without that support, becomes a plain file.
    if (objType != OBJ_TYPE_PLOX && (objType != OBJ_TYPE_BREL || !isValid)) {
        objType = OBJ_TYPE_FILE;
    }
    return DiskLibCreateObjExtParamsInt(path, type, objType, OBJ_CLASS_DIGEST, policy, keys,
                                        params);
}

// Fits the object type of a child digest to its parent. Under a parent on BREL the child asks for
// BREL too and inherits the policy and keys that the caller left NULL. Under any other parent the
// child must not end up on BREL.
DiskLibError DiskLib_CreateChildDigestObjExtParams(const char* path, DiskLibCreateType type,
                                                   uint32_t objType, const char* policy, DDB* keys,
                                                   const ObjExtParams* parent,
                                                   ObjExtParams** params) {
    const bool isParentOnBrel = parent != nullptr && parent->objType == OBJ_TYPE_BREL;
    const char* ownPolicy = policy;
    DDB* ownKeys = keys;
    if (isParentOnBrel) {
        objType = OBJ_TYPE_BREL;
        policy = policy != nullptr ? policy : parent->policy;
        keys = keys != nullptr ? keys : parent->keys;
    }
    DiskLibError error =
        DiskLib_CreateDigestObjExtParams(path, type, objType, policy, keys, params);
    if (!DiskLibOk(error) || parent == nullptr || isParentOnBrel ||
        (*params)->objType != OBJ_TYPE_BREL) {
        return error;
    }
    // The first choice was BREL although the parent isn't on it. It is dropped, and the parent's
    // type is tried instead.
    DiskLib_FreeObjExtParams(params);
    error =
        DiskLib_CreateDigestObjExtParams(path, type, parent->objType, ownPolicy, ownKeys, params);
    // Can still be BREL if the parent's type is 0 or not valid, because the default is then looked
    // up again. Such a child can't be made, so the parameters are freed and the error is
    // DISKLIB_NOTSUPPORTED.
    if (DiskLibOk(error) && (*params)->objType == OBJ_TYPE_BREL) {
        DiskLib_FreeObjExtParams(params);
        error =
            DigestFailed("create the delta of a digest in a file at", path, DISKLIB_NOTSUPPORTED);
    }
    return error;
}

DiskLibError DiskLib_CloneDigestCreateObjExtParams(const DiskLibInfo* source, const char* path,
                                                   DiskLibCreateType type, uint32_t objType,
                                                   const char* policy, DDB* keys,
                                                   DiskLibCreateFlags flags,
                                                   ObjExtParams** params) {
    // What the caller passes wins; the source fills in only what is NULL, and only for a copy that
    // is to be on BREL.
    if (objType == OBJ_TYPE_BREL && source != nullptr && source->objParams != nullptr) {
        policy = policy != nullptr ? policy : source->objParams->policy;
        keys = keys != nullptr ? keys : source->objParams->keys;
    }
    return DiskLibCloneCreateObjExtParamsInt(source, path, type, objType, OBJ_CLASS_DIGEST, policy,
                                             keys, flags, params);
}
