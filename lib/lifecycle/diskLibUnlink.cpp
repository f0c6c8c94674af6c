// Deleting disks.
//
// All files of a disk first get names that nothing knows, which takes the same rights as deleting
// them. So a deletion that isn't allowed shows before anything is lost, and is taken back.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/companionsInt.h"
#include "disk/descriptorLockInt.h"
#include "disk/digestsInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLibObjectsInt.h"
#include "disk/diskLinkNativeInt.h"
#include "disk/diskPluginsInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileLock.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCreateInt.h"
#include "lifecycle/diskLibRenameInt.h"
#include "object/objLib.h"
#include "system/utilSleep.h"

namespace {

// UnlinkFiles sleeps this long between attempts, converted to microseconds: 300 * 1000 = 300000.
// DiskLibUnlinkDescriptor multiplies it by the number of retries to get a total time.
constexpr uint32_t busyPause = 300;  // milliseconds
constexpr uint32_t lockWait = 7000;  // the same

// Flags of ObjLib_Unlink.
constexpr uint32_t unlinkForced = 0x1;
constexpr uint32_t unlinkLinked = 0x4;  // an object that another one was made from
constexpr uint32_t unlinkOfDisk = 0x100;
constexpr uint32_t unlinkFirstClass = 0x400;
constexpr uint32_t unlinkKeepBacking = 0x800;

// Objects beside the extents that go with a disk, as its database names them.
struct ObjectsBeside {
    Owned<char> abandonedParent;  // goes instead of the extent, which is the parent's by now
    Owned<char> abandonedFile;    // a disk that a consolidation left
    Owned<char> base;             // from which the storage made this disk's object
    Owned<char> preparedCopy;
};

// Hands ownership of the text to `value`, also on failure. The callers take success with a null
// value to mean that the database has no such entry.
DiskLibError ReadKey(DiskLibHandle handle, const char* path, const char* key, Owned<char>* value) {
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, key, false, &text);
    value->reset(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : %s : Failed to get DDB entry %s for '%s' : %s\n", "DiskLibUnlinkInt",
            key, path, DiskLib_Err2String(error));
    }
    return error;
}

// What a consolidation has left to the disk for its own object. None as long as the parent still
// has it.
DiskLibError ReadAbandonedParent(DiskLibHandle handle, const DiskLinkInfo* link,
                                 KeySafeUserRing* cryptoParams, Owned<char>* abandoned) {
    DiskLibError error = ReadKey(handle, link->fileName, "abandonedNativeParentUri", abandoned);
    if (!DiskLibOk(error) || *abandoned == nullptr) {
        return error;
    }
    char* text = nullptr;
    // Without a hint the answer doesn't matter, as the test below drops the abandoned object
    // anyway.
    error = DiskLibGetParentObjectUri(link->fileName, link->nativeParentHint, cryptoParams, &text);
    const Owned<char> parent(text);
    // Equal names mean that the parent still uses the object, so it must not be deleted with this
    // disk. If the parent can't be found, `parent` is null and the entry stays, which lets
    // UnlinkObject delete the object.
    if (link->nativeParentHint == nullptr ||
        (parent != nullptr && strcmp(parent.get(), abandoned->get()) == 0)) {
        abandoned->reset();
    }
    return error == DISKLIB_FILENOTFOUND ? DISKLIB_SUCCESS : error;  // the parent went first
}

// The two consolidation entries are read only if the first extent is an object whose storage
// reports the capability asked for below. The other two entries are read for any disk. Reading
// stops at the first error, and the caller then deletes nothing.
DiskLibError ReadObjectsBeside(DiskLibHandle handle, const DiskLinkInfo* link,
                               KeySafeUserRing* cryptoParams, ObjectsBeside* objects) {
    const char* path = link->fileName;
    const ExtentInfo* first = !link->extents.empty() ? link->extents.front() : nullptr;
    bool constantID = false;
    // These tests also guard UnlinkObject: `abandonedParent` can be set only if there is a first
    // extent with a file name, and UnlinkObject compares with that name without checking again.
    if (first != nullptr && first->type != EXTENT_ZERO && first->fileName != nullptr &&
        !ObjLib_IsFile(first->fileName)) {
        const ObjLibError objError = ObjLib_IsCapabilitySupportedByObjID(
            first->fileName, nullptr, "nativeRpUriConst", &constantID);
        if (objError != OBJLIB_SUCCESS) {
            Warning(
                "DISKLIB-LIB   : %s: Failed to obtain native running point constant URI "
                "capability for disk '%s': %s\n",
                "DiskLibUnlinkInt", path, ObjLib_Err2String(objError));
            return DiskLib_MakeErrorFromObj(objError);
        }
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if (constantID) {
        error = ReadAbandonedParent(handle, link, cryptoParams, &objects->abandonedParent);
        if (DiskLibOk(error)) {
            error = ReadKey(handle, path, "consolidateAbandonedFile", &objects->abandonedFile);
        }
    }
    if (DiskLibOk(error)) {
        error = ReadKey(handle, path, "objectParentUri", &objects->base);
    }
    if (DiskLibOk(error)) {
        error = ReadKey(handle, path, "nativeCopyPrepareID", &objects->preparedCopy);
    }
    return error;
}

// Builds the flags for the objects among the disk's extents and companions. A forced deletion of a
// disk whose backing has to stay gives 0x100 | 0x1 | 0x800 = 0x901, and an identity of its own
// adds 0x400.
DiskLibError ReadObjectFlags(DiskLibHandle handle, const char* path, uint32_t unlinkFlags,
                             uint32_t* flags) {
    constexpr char noIdentity[] = "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00";
    *flags = unlinkOfDisk | (unlinkFlags & DISKLIB_UNLINK_FORCED ? unlinkForced : 0);
    Owned<char> identity;
    DiskLibError error = ReadKey(handle, path, "hrb.uuid", &identity);
    if (identity != nullptr && strcmp(identity.get(), noIdentity) != 0) {
        *flags |= unlinkFirstClass;
    }
    // Stays true if the identity couldn't be read. The flags are then incomplete, but the error
    // keeps them from being used.
    bool deletable = true;
    if (DiskLibOk(error)) {
        error = DiskLibIsDeletable(handle, "backingDeletable", false, &deletable);
    }
    if (!deletable) {
        *flags |= unlinkKeepBacking;
    }
    return error;
}

// What to delete, as it was read from the open disk.
struct Deletion {
    // Owns the record that Link() points into. Replacing it, as ReturnLentObject does, makes
    // earlier results of Link() invalid.
    OwnedChainInfo info;
    ObjectsBeside objects;
    // Written last in Prepare, so it means something only if Prepare succeeded.
    uint32_t objectFlags;
    std::vector<std::string> companions;  // files that go with the disk

    const DiskLinkInfo* Link() const {
        return info->links.front();
    }
};

// Declared ahead because the calls form a circle: DiskLibUnlinkInt calls Delete, which calls
// UnlinkAbandoned, which calls DiskLibUnlinkInt again. `isAbandoned` ends it after one round,
// since Prepare then drops the name of a further abandoned disk.
DiskLibError DiskLibUnlinkInt(const char* fileName, KeySafeUserRing* cryptoParams,
                              uint32_t unlinkFlags, bool isAbandoned);

// A disk that a consolidation abandoned. It may name another one in its turn, or this one again:
// nobody follows that.
void UnlinkAbandoned(const char* path, KeySafeUserRing* cryptoParams) {
    if (!File_Exists(path)) {
        Warning("DISKLIB-LIB   : %s: The abandoned file '%s' has already been deleted.\n",
                "DiskLibUnlinkInt", path);
        return;
    }
    // The flags of the outer deletion are not passed on. A failure is only logged, so it doesn't
    // stop the deletion of the disk that named this one.
    const DiskLibError error = DiskLibUnlinkInt(path, cryptoParams, 0, true);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : %s: Failed to unlink abandoned disk %s: %s (%d).\n",
            "DiskLibUnlinkInt", path, DiskLib_Err2String(error), error);
    }
}

DiskLibError UnlinkObject(const Deletion& deletion, const char* name) {
    const ObjectsBeside& objects = deletion.objects;
    // The first extent's object belongs to the parent by now, so the abandoned one is deleted in
    // its place. Other names are used as they are.
    if (objects.abandonedParent != nullptr &&
        strcmp(name, deletion.Link()->extents.front()->fileName) == 0) {
        name = objects.abandonedParent.get();
    }
    char* text = nullptr;
    File_GetPathName(deletion.Link()->fileName, &text, nullptr);
    const Owned<char> directory(text);
    const DiskLibError error =
        DiskLib_MakeErrorFromObj(ObjLib_Unlink(name, deletion.objectFlags, directory.get()));
    // An object that is already gone counts as deleted, which lets a deletion that was broken off
    // be repeated.
    if (!DiskLibOk(error) && error != DISKLIB_FILENOTFOUND) {
        Log("DISKLIB-LIB   : Cannot remove extent '%s': %s\n", name, DiskLib_Err2String(error));
        return error;
    }
    return DISKLIB_SUCCESS;
}

// The files that are the disk's own, its descriptor last. Other objects go to `objects`.
std::vector<std::string> FilesOf(const Deletion& deletion, std::vector<std::string>* objects) {
    // Collects candidate names first and sorts them afterwards. Names that are neither objects nor
    // existing regular files are dropped, so the list may hold names that are only possible, such
    // as those with the temporary suffix.
    const DiskLinkInfo* link = deletion.Link();
    std::vector<std::string> names = deletion.companions;
    // For other types the extents stay, and only companions, a possible partition table file and
    // the descriptor are deleted.
    if (DiskLib_DeleteExtentsOnUnlink(link->createType)) {
        for (const ExtentInfo* extent : link->extents) {
            // An extent without a file name adds an empty string, which the sorting below skips.
            names.push_back(extent->fileName != nullptr ? extent->fileName : "");
            if (!names.back().empty() && ObjLib_IsFile(names.back().c_str())) {
                // What a shrink or defragment left that was killed.
                names.push_back(names.back() + diskLibMiscOptions.tmpSuffix);
            }
        }
    }
    if (link->createType == DISKLIB_CREATE_PARTITIONED_DEVICE) {
        names.push_back(
            Owned<char>(DiskLibGenerateName(link->fileName, DISKLIB_NO_INDEX, "pt")).get());
    }
    std::vector<std::string> files;
    for (const std::string& name : names) {
        if (!name.empty() && !ObjLib_IsFile(name.c_str())) {
            objects->push_back(name);
        } else if (!name.empty() && File_IsFile(name.c_str())) {  // never a device
            const Owned<char> path(File_FullPath(name.c_str()));  // of a link the file
            files.push_back(path != nullptr ? path.get() : name);
        }
    }
    // Added without the checks above, so the result has at least this one entry.
    files.push_back(link->fileName);
    return files;
}

// `index` tells apart what a short name would not.
std::string UnusedName(const std::string& file, size_t index) {
    // The limit is for the last part of the path, not for the whole. Half of 255 is 127, so a name
    // of up to 126 characters is kept and gets the mark: "/v/a.bin" becomes "/v/a.bin~deleted". A
    // longer one with index 2 becomes "/v/2~deleted", in the same directory.
    constexpr size_t longestName = 255;
    constexpr char mark[] = "~deleted";
    const size_t base = file.rfind('/') + 1;  // 0 without any "/"
    std::string name = file.size() - base < longestName / 2
                           ? file + mark
                           : file.substr(0, base) + std::to_string(index) + mark;
    // Something of that name may be left from an earlier deletion. Each round adds one more "~"
    // until the name is free.
    while (File_Exists(name.c_str())) {
        name += '~';
    }
    return name;
}

// Works in three steps: rename all files, unlink the objects, then remove the renamed files. An
// error in the first two steps returns before any file is removed. Only the last step can't be
// taken back.
DiskLibError UnlinkFiles(const Deletion& deletion) {
    std::vector<std::string> objects;
    DiskLibFilePairs pairs;
    for (const std::string& file : FilesOf(deletion, &objects)) {
        const auto same = [&](const DiskLibFilePair& pair) { return pair.from == file; };
        if (std::none_of(pairs.begin(), pairs.end(), same)) {  // extents can share a file
            // `pairs.size()` differs for each pair, so two long names in one directory don't get
            // the same substitute. UnusedName couldn't notice that itself, because nothing has
            // been renamed yet.
            pairs.push_back({file, UnusedName(file, pairs.size())});
        }
    }
    DiskLibError error = DiskLibRenameFileSet(pairs);
    const DiskLibError busy = DiskLib_MakeErrorFromSystem(EBUSY);
    const uint32_t retries = diskLibMiscOptions.lockRetries;
    // Only EBUSY is worth waiting for; other errors end the loop at once. With 3 retries there are
    // up to 4 attempts in all, with 300 ms before each of the last 3.
    for (uint32_t attempt = 1; attempt <= retries && error == busy; attempt++) {
        Log("DISKLIB-LIB   :%s: Retrying unlink of disk '%s' due to EBUSY: attempt %u of %u.\n",
            __func__, deletion.Link()->fileName, attempt, retries);
        Util_Usleep(busyPause * 1000);
        error = DiskLibRenameFileSet(pairs);
    }
    // Objects can't be renamed out of the way like files, so they go while the files can still get
    // their names back.
    for (size_t i = 0; i < objects.size() && DiskLibOk(error); i++) {
        error = UnlinkObject(deletion, objects[i].c_str());
        if (!DiskLibOk(error)) {
            DiskLibFilePairs back;
            for (const DiskLibFilePair& pair : pairs) {
                back.push_back({pair.to, pair.from});
            }
            // The result is not used: the caller gets the error that stopped the deletion.
            DiskLibRenameFileSet(back);
        }
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    // From here on there is no way back, so a failure doesn't end the loop. The remaining files
    // are still removed, and the first error is the one returned.
    for (const DiskLibFilePair& pair : pairs) {
        const DiskLibError one = DiskLibUnlinkDescriptor(pair.to.c_str());
        error = DiskLibOk(error) ? one : error;
    }
    return error;
}

// Objects that the storage kept for this disk. Files are never among them, whatever the database
// says.
DiskLibError UnlinkObjectsBeside(const ObjectsBeside& objects, const char* fileName) {
    // Both objects are tried even if the first one fails. If both fail, the error of the second is
    // returned.
    DiskLibError result = DISKLIB_SUCCESS;
    const auto unlink = [&](const char* name, const char* what) {
        const ObjLibError error = ObjLib_Unlink(name, unlinkOfDisk | unlinkLinked, nullptr);
        // Errors of the type OBJLIB_MANAGED are neither logged nor returned.
        if (error != OBJLIB_SUCCESS && ObjLib_GetErrorType(error) != OBJLIB_MANAGED) {
            Log("DISKLIB-LIB   : %s: Failed to delete %s '%s' : %s\n", "DiskLibUnlinkInt", what,
                fileName, ObjLib_Err2String(error));
            result = DiskLib_MakeErrorFromObj(error);
        }
    };
    const char* base = objects.base.get();
    if (base != nullptr && !ObjLib_IsFile(base)) {
        // The base is deleted only if its storage says that this is needed. If the question fails,
        // the base stays and the error is returned.
        bool needed = false;
        const ObjLibError error =
            ObjLib_IsCapabilitySupportedByObjID(base, nullptr, "needParentObjectUnlink", &needed);
        if (error != OBJLIB_SUCCESS) {
            Log("DISKLIB-LIB   : %s: Failed to determine OBJ_CAP_NEED_PARENT_OBJECT_UNLINK "
                "capability for objectParentUri '%s' : %s\n",
                "DiskLibUnlinkInt", fileName, ObjLib_Err2String(error));
            result = DiskLib_MakeErrorFromObj(error);
        } else if (needed) {
            unlink(base, "objectParentUri");
        }
    }
    const char* copy = objects.preparedCopy.get();
    if (copy != nullptr && !ObjLib_IsFile(copy)) {
        unlink(copy, "temporary snapshot");
    }
    return result;
}

// A disk that was to be filled in another one's object has that only on loan, and the other one's
// contents with it. Both go back.
DiskLibError ReturnLentObject(DiskLibHandle handle, OwnedChainInfo* info) {
    // Looks at the first link only, which is the disk being deleted.
    DiskLink* link = handle->chain->links;
    const Owned<char> contents = DiskLinkValue(link, "nativeCopyPrepareID");
    const Owned<char> lent = DiskLinkValue(link, "objectParentUri");
    // Nothing is on loan unless both entries exist and name different objects.
    if (contents == nullptr || lent == nullptr || strcmp(contents.get(), lent.get()) == 0) {
        return DISKLIB_SUCCESS;
    }
    DiskLibError error = DiskLinkFinalizeCreateNativeChild(link, 0, nullptr, nullptr);
    if (DiskLibOk(error)) {
        // Finalizing changes the link, so the caller's record is replaced with a fresh one. On
        // failure the old record stays in place.
        ChainInfo* record = nullptr;
        error = DiskChainGetInfo(handle->chain, &record);
        if (DiskLibOk(error)) {
            info->reset(record);
        }
    }
    return error;
}

// Reads what belongs to the open disk, and lets everything that is attached to it know. From the
// lock on nobody else has the disk open.
DiskLibError Prepare(DiskLibHandle handle, KeySafeUserRing* cryptoParams, uint32_t unlinkFlags,
                     bool isAbandoned, DescriptorLock* lock, Deletion* deletion) {
    // The steps build on each other: the mark against deletion is checked before anything is
    // locked or changed, lent objects go back before the database is read for objects to delete,
    // and the attached parts are told only when all that has worked. After the first error the
    // later steps are skipped.
    bool deletable = true;
    DiskLibError error = DiskLibIsDeletable(handle, "deletable", true, &deletable);
    if (DiskLibOk(error) && !deletable) {
        error = DISKLIB_MARKEDASNODELETE;
    }
    if (DiskLibOk(error)) {
        error = lock->Take(deletion->Link()->fileName, false, lockWait);
    }
    if (DiskLibOk(error)) {
        error = ReturnLentObject(handle, &deletion->info);
    }
    // Taken only now, since ReturnLentObject may have replaced the record that an earlier pointer
    // would point into.
    const DiskLinkInfo* link = deletion->Link();
    if (DiskLibOk(error)) {
        error = ReadObjectsBeside(handle, link, cryptoParams, &deletion->objects);
    }
    // This is what keeps one abandoned disk from leading to the next.
    if (isAbandoned) {
        deletion->objects.abandonedFile.reset();
    }
    if (DiskLibOk(error)) {
        // Also fills in the companion files, which FilesOf later puts in front of the extents.
        error = DiskLibNotifyDelete(handle, (unlinkFlags & DISKLIB_UNLINK_MARKED) != 0,
                                    &deletion->companions);
    }
    return DiskLibOk(error)
               ? ReadObjectFlags(handle, link->fileName, unlinkFlags, &deletion->objectFlags)
               : error;
}

// Runs after the disk was closed and works only from what Prepare collected. The abandoned disk
// goes first, whatever becomes of it. If UnlinkFiles fails, the digest and the objects beside the
// disk are left alone, because the disk is still to be usable then.
DiskLibError Delete(const Deletion& deletion, KeySafeUserRing* cryptoParams) {
    const DiskLinkInfo* link = deletion.Link();
    if (deletion.objects.abandonedFile != nullptr) {
        UnlinkAbandoned(deletion.objects.abandonedFile.get(), cryptoParams);
    }
    const DiskLibError error = UnlinkFiles(deletion);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Leftovers of this kind are looked for only beside a disk whose descriptor is a file.
    if (ObjLib_IsFile(link->fileName)) {
        DiskLibRemoveGrowLeftover(link->fileName);
    }
    if (link->digestFilename != nullptr) {
        DiskLibDigestUnlink(link->fileName, link->digestFilename);
    }
    return UnlinkObjectsBeside(deletion.objects, link->fileName);
}

// Opens the disk for information only, lets Prepare gather what belongs to it, closes it and then
// deletes. An error before the close means that Delete isn't called.
DiskLibError DiskLibUnlinkInt(const char* fileName, KeySafeUserRing* cryptoParams,
                              uint32_t unlinkFlags, bool isAbandoned) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (fileName == nullptr) {
        return DISKLIB_INVAL;
    }
    // Attaching serves only as a test of whether a plugin claims the name. It is undone at once,
    // before the refusal.
    if (DiskLibTransportPluginAttachment* plugin = diskPlugins.Attach(fileName)) {
        diskPlugins.Detach(plugin);
        return DiskLibRefuse(DISKLIB_NOTSUPPORTED,
                             "DISKLIB-LIB   : Only its plugin can delete '%s'.\n", fileName);
    }
    ObjType type = OBJ_TYPE_NONE;
    DiskLibError error = DiskLib_MakeErrorFromObj(ObjLib_PathToType(fileName, &type));
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibOpenParam request = {};
    request.fileName = fileName;
    request.flags = OPEN_INFO_ONLY | OPEN_INFO | OPEN_NOIO;
    if (type != OBJ_TYPE_PLOX && type != OBJ_TYPE_BREL) {
        request.flags |= OPEN_FILLER_EXTENTS;
    }
    request.cryptoParams = cryptoParams;
    DiskLibHandle handle = nullptr;
    ChainInfo* chainInfo = nullptr;
    error = DiskLibOpenInt(&request, false, true, &handle, nullptr, &chainInfo);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Unlink() : Failed to open '%s' : %s\n", fileName,
            DiskLib_Err2String(error));
        return error;
    }
    // The braces set the flags to 0 and leave the companions empty. The record from the open goes
    // in before Prepare, which needs Link() from its start.
    Deletion deletion = {};
    deletion.info.reset(chainInfo);
    // Declared here and not in Prepare, so that it lives on while Delete runs, after the handle is
    // closed.
    DescriptorLock lock;
    error = Prepare(handle, cryptoParams, unlinkFlags, isAbandoned, &lock, &deletion);
    // Closed after success and failure alike, and before Delete renames the first file.
    DiskLib_Close(handle);
    if (DiskLibOk(error)) {
        error = Delete(deletion, cryptoParams);
    }
    DISKLIB_LOG(logInfo, "LIB   ", "Disk delete %s { result:%d, Msg: '%s', fileName:'%s'}",
                DiskLibOk(error) ? "successfully completed" : "failed to complete", error,
                DiskLib_Err2String(error), fileName);
    return error;
}

}  // namespace

// UnlinkFiles uses this for all renamed files, not only for descriptors. A file that doesn't exist
// counts as removed.
DiskLibError DiskLibUnlinkDescriptor(const char* path) {
    // In milliseconds: 5 retries give 5 * 300 = 1500, the same time that the renaming loop in
    // UnlinkFiles would sleep.
    const uint32_t busyTime = diskLibMiscOptions.lockRetries * busyPause;
    if (File_UnlinkRetry(path, busyTime) == 0 || errno == ENOENT) {
        return DISKLIB_SUCCESS;
    }
    // Converted before logging, because the log call could change errno.
    const DiskLibError error = DiskLib_MakeErrorFromSystem(errno);
    Log("DISKLIB-LIB   :%s: Cannot remove disk descriptor `%s': %s\n", __func__, path,
        DiskLib_Err2String(error));
    return error;
}

// DISKLIB_UNLINK_FORCED ends up in the flags for the disk's objects, and DISKLIB_UNLINK_MARKED
// goes to DiskLibNotifyDelete. Other bits have no effect in this file.
DiskLibError DiskLib_UnlinkWithFlags(const char* fileName, KeySafeUserRing* cryptoParams,
                                     uint32_t flags) {
    return DiskLibUnlinkInt(fileName, cryptoParams, flags, false);
}

DiskLibError DiskLib_Unlink(const char* fileName, KeySafeUserRing* cryptoParams) {
    return DiskLib_UnlinkWithFlags(fileName, cryptoParams, 0);
}

// --- Objects that are managed elsewhere

namespace {

// Deletes the object first and the descriptor second. If the object can't be unlinked, the
// descriptor stays, so the object can still be found through it and the call can be repeated.
DiskLibError UnlinkManagedObject(DiskLibHandle handle, const char* fileName) {
    const auto fail = [&](const char* what, const char* name, DiskLibError error) {
        Log("DISKLIB-LIB   : %s: Failed to get %s '%s':%s\n", "DiskLib_ReleaseManagedObject", what,
            name, DiskLib_Err2String(error));
        return error;
    };
    char* text = nullptr;
    DiskLibError error = DiskLib_GetObjectIdByLinkOffset(handle, 0, &text);
    const Owned<char> objectID(text);
    if (!DiskLibOk(error)) {
        return fail("the objectID associated with the descriptor file", fileName, error);
    }
    ObjType type = OBJ_TYPE_NONE;
    error = DiskLib_MakeErrorFromObj(ObjLib_GetObjType(objectID.get(), &type));
    if (!DiskLibOk(error)) {
        return fail("the object type from objectID", objectID.get(), error);
    }
    // Checked before anything is deleted, so a disk of another type is left as it was.
    if (type != OBJ_TYPE_RERO) {
        Log("DISKLIB-LIB   : %s: Release managed object is only supported for RERO. The descriptor "
            "file '%s' provided is not associated with a RERO object.\n",
            "DiskLib_ReleaseManagedObject", fileName);
        return DISKLIB_INVAL;
    }
    constexpr uint32_t releaseFlag = 0x20;
    error = DiskLib_MakeErrorFromObj(ObjLib_Unlink(objectID.get(), releaseFlag, nullptr));
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : %s: Unlinking object `%s' failed: %s\n",
            "DiskLib_ReleaseManagedObject", objectID.get(), DiskLib_Err2String(error));
        return error;
    }
    return DiskLibUnlinkDescriptor(fileName);
}

}  // namespace

// Unlike DiskLibUnlinkInt, this opens the disk with OPEN_LOCK and keeps it open until the object
// and the descriptor are gone.
DiskLibError DiskLib_ReleaseManagedObject(const char* fileName) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    DiskLibHandle handle = nullptr;
    DiskLibError error =
        DiskLib_Open(fileName, OPEN_INFO_ONLY | OPEN_INFO | OPEN_LOCK, nullptr, &handle);
    if (!DiskLibOk(error)) {
        // The name isn't checked before the open, so the message has to cope with null.
        DISKLIB_LOG(logError, "LIB   ", "Failed to open '%s':%s",
                    fileName != nullptr ? fileName : "(null)", DiskLib_Err2String(error));
        return error;
    }
    error = UnlinkManagedObject(handle, fileName);
    DiskLib_Close(handle);
    return error;
}
