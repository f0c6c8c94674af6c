// The objects that a disk is made of.
#include <strings.h>

#include <cstring>
#include <string>
#include <string_view>

#include "base/owned.h"
#include "base/util.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibObjectsInt.h"
#include "io/file.h"
#include "object/objLib.h"
#include "system/msgList.h"

namespace {

// Opens a disk only to be asked something.
DiskLibError OpenForQuery(const char* operation, const char* path, KeySafeUserRing* ring,
                          DiskLibHandle* handle, OwnedDiskLibInfo* info) {
    // After a success the caller has to close the handle, for which CloseAfterQuery is there.
    // After a failure the callers return without closing.
    DiskLibInfo* text = nullptr;
    const DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_INFO_ONLY | OPEN_RDONLY, ring, handle, &text);
    info->reset(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to open disk '%s': %s\n", operation, path,
            DiskLib_Err2String(error));
    }
    return error;
}

// Closes the disk and picks the error to return: a failed result wins over a failure to close,
// which is then only logged. The close error is returned just when the query itself went well.
DiskLibError CloseAfterQuery(const char* operation, const char* path, DiskLibHandle handle,
                             DiskLibError result) {
    const DiskLibError error = DiskLib_Close(handle);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to close disk '%s': %s\n", operation, path,
            DiskLib_Err2String(error));
    }
    return DiskLibOk(result) ? error : result;
}

DiskLibError GetChainInfo(const char* operation, DiskLibHandle handle, OwnedChainInfo* info) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
    info->reset(record);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to get chain info: %s\n", operation,
            DiskLib_Err2String(error));
    }
    return error;
}

// Information of a disk that was opened alone and lies in one object.
DiskLibError GetSingleExtent(const char* operation, DiskLibHandle handle, OwnedChainInfo* info) {
    const DiskLibError error = GetChainInfo(operation, handle, info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const size_t numLinks = (*info)->links.size();
    const size_t numExtents = (*info)->links[0]->extents.size();
    // Callers use links[0] and extents[0] without looking again, so anything but exactly one of
    // each is refused here. A disk opened together with its parent, or one split into several
    // extents, gives DISKLIB_INVAL. When both counts are off, the message is about the links.
    if (numLinks != 1 || numExtents != 1) {
        Log("DISKLIB-LIB_MISC   : %s: expecting 1 %s; got %zu\n", operation,
            numLinks != 1 ? "link" : "extent", numLinks != 1 ? numLinks : numExtents);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError EnumExtentsFromInfo(const char* operation, const ChainInfo* info, bool filesOnly,
                                 DiskLibExtentCB callback, void* clientData) {
    // The callback is told an extent's number but not its link, so the extents of several links
    // couldn't be told apart.
    if (info->links.size() != 1) {
        Log("DISKLIB-LIB_MISC   : %s: expecting 1 link; got %zu\n", operation, info->links.size());
        return DISKLIB_INVAL;
    }
    const DiskLinkInfo* link = info->links[0];
    // With filesOnly, a disk on another type of object succeeds without a single callback. A link
    // without object parameters is treated as made of files.
    if (filesOnly && link->objParams != nullptr && link->objParams->objType != OBJ_TYPE_FILE) {
        return DISKLIB_SUCCESS;
    }
    const auto count = static_cast<uint32_t>(link->extents.size());
    for (uint32_t i = 0; i < count; i++) {
        // The name belongs to the chain information, which the callers free when they return, so a
        // callback that wants to keep it must copy it. With three extents the count is 3 each time
        // and the index runs from 0 to 2.
        callback(clientData, link->extents[i]->fileName, count, i);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError EnumExtents(const char* operation, const char* path, const char* ioMgrName,
                         bool filesOnly, DiskLibExtentCB callback, void* clientData) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr || callback == nullptr) {
        Log("DISKLIB-LIB_MISC   : %s: Called with invalid parameters.\n", operation);
        return DISKLIB_INVAL;
    }
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_INFO_ONLY | OPEN_INFO | OPEN_RDONLY;
    request.aioMgrName = ioMgrName;
    DiskLibHandle handle = nullptr;
    ChainInfo* record = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, false, false, &handle, nullptr, &record);
    const OwnedChainInfo info(record);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to open '%s': %s\n", operation, path,
            DiskLib_Err2String(error));
        return error;
    }
    // The disk is closed before the first callback runs. That works because the names come from
    // the record, which `info` owns apart from the handle. If closing fails, no callback is made.
    error = DiskLib_Close(handle);
    return DiskLibOk(error)
               ? EnumExtentsFromInfo(operation, info.get(), filesOnly, callback, clientData)
               : error;
}

// A snapshot that may be written loses that right.
DiskLibError Demote(const char* path, DiskLibHandle disk) {
    char* text = nullptr;
    // Needs a disk with one link and one extent; for others the storage isn't asked at all.
    DiskLibError error = DiskLib_GetObjectId(disk, &text);
    const Owned<char> objectID(text);
    if (DiskLibOk(error)) {
        error = DiskLib_MakeErrorFromObj(ObjLib_DemoteWritableSnapshot(objectID.get()));
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to demote disk %s, backing object '%s': %s\n",
            "DiskLib_DemoteWritableSnapshot", path, objectID != nullptr ? objectID.get() : "",
            DiskLib_Err2String(error));
    }
    return error;
}

}  // namespace

// Unlike DiskLib_GetObjectId, this takes a chain of several links, and only the chosen one must
// consist of a single extent. The caller owns the returned copy. After an error *objectID still
// has its earlier value, so it should be set to NULL before the call.
DiskLibError DiskLib_GetObjectIdByLinkOffset(DiskLibHandle handle, uint32_t link, char** objectID) {
    if (!DiskLibHandleIsValid(handle) || objectID == nullptr) {
        return DISKLIB_INVAL;
    }
    ChainInfo* text = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "error getting ChainInfo: %s", DiskLib_Err2String(error));
        return error;
    }
    if (link >= info->links.size()) {
        MISC_LOG(logError, "Link number %zu is less than required offset %u", info->links.size(),
                 link);
        return DISKLIB_INVAL;
    }
    const DiskLinkInfo* one = info->links[link];
    if (one->extents.size() != 1 || one->extents[0]->fileName == nullptr) {
        MISC_LOG(logError, "Link %s expecting 1 extent; got %zu", one->fileName,
                 one->extents.size());
        return DISKLIB_INVAL;
    }
    *objectID = UtilSafeStrdup0(one->extents[0]->fileName);
    return DISKLIB_SUCCESS;
}

bool DiskLib_IsDiskReadOnly(DiskLibHandle handle) {
    char* text = nullptr;
    // False also stands for a failure: an invalid handle, or a first link with several extents,
    // can't be told from a disk that isn't read-only.
    if (!DiskLibOk(DiskLib_GetObjectIdByLinkOffset(handle, 0, &text))) {
        return false;
    }
    const Owned<char> objectID(text);
    // The answer comes from the object's ID: it has to be one of Brel and contain "::". How the
    // handle was opened plays no part.
    return ObjLib_IsBrel(objectID.get()) && strstr(objectID.get(), "::") != nullptr;
}

DiskLibError DiskLib_GetNativeParent(const char* path, KeySafeUserRing* cryptoParams,
                                     char** parentHint) {
    *parentHint = nullptr;
    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;
    const DiskLibError error = OpenForQuery(__func__, path, cryptoParams, &handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A missing or empty hint isn't an error: the method succeeds and *parentHint stays NULL, so
    // callers have to check it. The hint is copied because `info` frees its own on return.
    if (info->nativeParentHint != nullptr && *info->nativeParentHint != '\0') {
        *parentHint = UtilSafeStrdup0(info->nativeParentHint);
    }
    return CloseAfterQuery(__func__, path, handle, DISKLIB_SUCCESS);
}

DiskLibError DiskLib_GetUniqueID(const char* path, char** uniqueID, uint32_t* objType) {
    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;
    DiskLibError error = OpenForQuery(__func__, path, nullptr, &handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Filled in before the ID is looked up, so it may be set even when the method fails. Without
    // object parameters it isn't touched.
    if (objType != nullptr && info->objParams != nullptr) {
        *objType = info->objParams->objType;
    }
    char* text = nullptr;
    error = DiskLib_GetObjectIdByLinkOffset(handle, 0, &text);
    const Owned<char> objectID(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get disk ID of '%s': %s", path, DiskLib_Err2String(error));
    } else {
        error = DiskLib_MakeErrorFromObj(ObjLib_GetUniqueID(objectID.get(), uniqueID));
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to get disk uuid of '%s': %s", path,
                     DiskLib_Err2String(error));
        }
    }
    // The disk was opened here, so it is closed whether or not the ID was found.
    return CloseAfterQuery(__func__, path, handle, error);
}

DiskLibError DiskLib_EnumExtents(const char* path, const char* ioMgrName, DiskLibExtentCB callback,
                                 void* clientData) {
    return EnumExtents(__func__, path, ioMgrName, false, callback, clientData);
}

DiskLibError DiskLib_EnumExtentsFilesOnly(const char* path, const char* ioMgrName,
                                          DiskLibExtentCB callback, void* clientData) {
    return EnumExtents(__func__, path, ioMgrName, true, callback, clientData);
}

DiskLibError DiskLib_EnumExtentsFromHandle(DiskLibHandle handle, bool filesOnly,
                                           DiskLibExtentCB callback, void* clientData) {
    // Works on a disk that the caller holds open, and leaves it open. A handle with more than one
    // link gives DISKLIB_INVAL.
    OwnedChainInfo info;
    const DiskLibError error =
        callback != nullptr ? GetChainInfo(__func__, handle, &info) : DISKLIB_INVAL;
    return DiskLibOk(error)
               ? EnumExtentsFromInfo(__func__, info.get(), filesOnly, callback, clientData)
               : error;
}

DiskLibError DiskLib_GetObjectId(DiskLibHandle handle, char** objectID) {
    OwnedChainInfo info;
    const DiskLibError error =
        objectID != nullptr ? GetSingleExtent(__func__, handle, &info) : DISKLIB_INVAL;
    if (DiskLibOk(error)) {
        *objectID = UtilSafeStrdup0(info->links[0]->extents[0]->fileName);
    }
    return error;
}

DiskLibError DiskLib_GetObjectIdByFilename(const char* path, KeySafeUserRing* cryptoParams,
                                           char** objectID) {
    *objectID = nullptr;
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_RDONLY, cryptoParams, &handle, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to open '%s': %s", path != nullptr ? path : "",
                 DiskLib_Err2String(error));
        return error;
    }
    // Without object parameters the type counts as OBJ_TYPE_NONE, which is refused below like
    // other types that aren't Plox or Brel.
    const ObjType type = info->objParams != nullptr ? info->objParams->objType : OBJ_TYPE_NONE;
    if (type == OBJ_TYPE_PLOX || type == OBJ_TYPE_BREL) {
        error = DiskLib_GetObjectId(handle, objectID);
    } else {
        MISC_LOG(logError, "disk '%s' is not Plox or Brel.", path);
        error = DISKLIB_INVALIDDISK;
    }
    error = CloseAfterQuery(__func__, path, handle, error);
    // Closing may fail after the ID was found. The ID is then dropped, so that callers get one
    // only together with DISKLIB_SUCCESS. If it was never found, the pointer is still NULL, which
    // free accepts.
    if (!DiskLibOk(error)) {
        free(*objectID);
        *objectID = nullptr;
    }
    return error;
}

DiskLibError DiskLib_SetObjectId(DiskLibHandle handle, const char* objectID, bool changeObject) {
    OwnedChainInfo info;
    DiskLibError error = GetSingleExtent(__func__, handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkInfo* link = info->links[0];
    char** name = &link->extents[0]->fileName;
    // Takes the old ID over from the record, whose slot gets a new string next. It is needed twice
    // below: to tell the object library which object is meant, and to put it back after a failure.
    const Owned<char> before(*name);
    *name = UtilSafeStrdup0(objectID != nullptr ? objectID : "");
    // The chain gets the new ID first, and the object follows. Without changeObject the work ends
    // here and the object keeps its identity.
    error = DiskChainSetInfo(handle->chain, info.get());
    if (!DiskLibOk(error) || !changeObject) {
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to update chain info: %s", DiskLib_Err2String(error));
        }
        return error;
    }
    char* text = nullptr;
    File_GetPathName(link->fileName, &text, nullptr);
    const Owned<char> directory(text);
    // By now the chain has the new ID, so this case doesn't return at once but goes through the
    // undo below.
    if (*directory == '\0') {
        MISC_LOG(logError, "Failed to get base path for '%s'.", link->fileName);
        error = DISKLIB_INVAL;
    } else {
        ObjSetIdentityParams params = {
            .currentID = before.get(), .newID = *name, .namespacePath = directory.get()};
        const ObjLibError objError = ObjLib_SetObjectId(&params);
        error = ObjLib_GetErrorType(objError) == OBJLIB_UNSUPPORTED
                    ? DISKLIB_SUCCESS  // the descriptor's word is enough
                    : DiskLib_MakeErrorFromObj(objError);
    }
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to set ID for backing object '%s': %s", before.get(),
                 DiskLib_Err2String(error));
        // The record gets a copy, since `before` frees its own string at the end. If writing the
        // old ID back fails too, that is only logged: the caller gets the error that led here, and
        // the chain may still have the new ID.
        free(*name);
        *name = UtilSafeStrdup0(before.get());
        const DiskLibError revertError = DiskChainSetInfo(handle->chain, info.get());
        if (!DiskLibOk(revertError)) {
            MISC_LOG(logError, "Failed to revert object ID after failure: %s",
                     DiskLib_Err2String(revertError));
        }
    }
    return error;
}

DiskLibError DiskLibGetParentObjectUri(const char* path, const char* nativeParentHint,
                                       KeySafeUserRing* cryptoParams, char** objectID) {
    *objectID = nullptr;
    // No hint means no parent to ask for. The result is a success with *objectID NULL, so success
    // alone doesn't promise an ID.
    if (nativeParentHint == nullptr) {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    DiskLibError error = DiskLib_GetParentFullPath(path, nativeParentHint, &text);
    const Owned<char> parent(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get parent full path for '%s': %s", path,
                 DiskLib_Err2String(error));
        return error;
    }
    error = DiskLib_GetObjectIdByFilename(parent.get(), cryptoParams, objectID);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get parent object URI for '%s': %s", parent.get(),
                 DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError DiskLib_DemoteWritableSnapshot(const char* path) {
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_OpenWithInfo(path, OPEN_NOIO, nullptr, &handle, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "failed to open '%s': %s (%d)", path != nullptr ? path : "",
                 DiskLib_Err2String(error), error);
        return error;
    }
    // For other disks there is nothing to do, and that counts as success, so callers needn't find
    // out the type first.
    if (info->objParams == nullptr || info->objParams->objType != OBJ_TYPE_BREL) {
        MISC_LOG(logInfo, "disk '%s' is not a disk on Brel, skip demote", path);
    } else {
        error = Demote(path, handle);
        // A digest is a disk with an object of its own, so it is demoted separately. This is tried
        // even when the disk itself failed, and the disk's error wins if both do.
        if (DiskLibHandle digest = DiskLibDigestDisk(handle)) {
            const DiskLibError digestError = Demote(path, digest);
            error = DiskLibOk(error) ? digestError : error;
        }
    }
    return CloseAfterQuery(__func__, path, handle, error);
}

DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages) {
    uint32_t openFlags = 0;
    uint32_t worldID = 0;
    uint32_t lockMode = 0;
    char* worldText = nullptr;
    char* holderText = nullptr;
    // Learning nothing about the lock isn't an error: no message is added, nothing is logged, and
    // the result is the same as otherwise.
    if (File_GetGarnLockInfo(path, &openFlags, &worldID, &worldText, &holderText, &lockMode) != 0) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> world(worldText);
    const Owned<char> holder(holderText);
    // The two messages don't depend on each other: one is about a process on this host, the other
    // about the host that holds the lock on disk. Either, both or neither may be known. Without a
    // list, only the log gets the details.
    if (messages != nullptr && world != nullptr) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.disklib.lockinfo.local)Locking conflict for file \"%s\". Kernel "
            "open flags are 0x%x. Owner process on this host is world ID %u with world "
            "name %s.\n",
            path, openFlags, worldID, world.get());
    }
    if (messages != nullptr && holder != nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.disklib.lockinfo.garn)Locking conflict for file \"%s\". GARN "
                       "on-disk lock owner is host with MAC address %s and GARN lock mode 0x%x.\n",
                       path, holder.get(), lockMode);
    }
    const auto orNone = [](const Owned<char>& text) {
        return text != nullptr ? text.get() : "<none>";
    };
    MISC_LOG(logInfo,
             "Lock conflict on \"%s\", FSS openFlags 0x%x, possible local worldID: %u and "
             "worldName %s, possible GARN on-disk MAC address %s and lock mode 0x%x",
             path, openFlags, worldID, orNone(world), orNone(holder), lockMode);
    return DISKLIB_SUCCESS;
}

bool DiskLibIsExtentPathSecure(const char* directory, const char* path, uint32_t extentType) {
    constexpr std::string_view extension = ".pyx";
    // The checks below are for paths of files; IDs of other objects pass without them.
    if (!ObjLib_IsFile(path)) {
        return true;
    }
    const std::string_view name = path;
    // A raw disk is a device and doesn't lie beside the descriptor, so it is held to the device
    // directories instead.
    if (extentType == EXTENT_GARN_RAW) {
        const bool isDisk =
            name.starts_with("/dev/disks/") || name.starts_with("/garn/devices/disks/");
        // The added "/" makes a ".." at the very end count as well: "/dev/disks/.." becomes
        // "/dev/disks/../", which contains "/../".
        if (!isDisk || (std::string(name) + '/').find("/../") != std::string::npos) {
            MISC_LOG(logError, "Invalid raw disk path '%s' (no /dev/disks/)", path);
            return false;
        }
        return true;
    }
    char* text = nullptr;
    File_GetPathName(path, &text, nullptr);
    const Owned<char> folder(text);
    // The extent must lie in the directory itself; one below it doesn't match. Names are compared
    // as text, so after a mismatch the directory is tried once more as a full path, and the extent
    // is rejected if there is none.
    if (*directory != '\0' && strcmp(folder.get(), directory) != 0) {
        const Owned<char> full(File_FullPath(directory));  // it may have been named in another way
        if (full == nullptr || strcmp(folder.get(), full.get()) != 0) {
            MISC_LOG(logError,
                     "Path '%s' is not in the descriptor directory '%s'. Rejecting as insecure.",
                     path, directory);
            return false;
        }
    }
    // The length comes first because a path shorter than ".pyx" would put the compared pointer
    // before its start. Case is ignored, so "disk.PYX" is refused too.
    if (name.size() >= extension.size() &&
        strcasecmp(path + name.size() - extension.size(), extension.data()) == 0) {
        MISC_LOG(logError,
                 "Path '%s' ends in '.pyx', which is an illegal file extension. Rejecting as "
                 "insecure.",
                 path);
        return false;
    }
    return true;
}
