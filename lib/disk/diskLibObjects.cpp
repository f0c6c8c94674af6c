// The objects that a disk is made of.
#include <strings.h>

#include <cstring>
#include <string>
#include <string_view>

#include "base/owned.h"
#include "base/util.h"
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

DiskLibError CloseAfterQuery(const char* operation, const char* path, DiskLibHandle handle,
                             DiskLibError result) {
    const DiskLibError error = DiskLib_Close(handle);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to close disk '%s': %s\n", operation, path,
            DiskLib_Err2String(error));
    }
    return DiskLibOk(result) ? error : result;
}

}  // namespace

DiskLibError DiskLib_GetObjectIdByLinkOffset(DiskLibHandle handle, uint32_t link, char** objectID) {
    if (!DiskLibHandleIsValid(handle) || objectID == nullptr) {
        return DISKLIB_INVAL;
    }
    ChainInfo* text = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "error getting ChainInfo: %s",
                    DiskLib_Err2String(error));
        return error;
    }
    if (link >= info->links.size()) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Link number %zu is less than required offset %u",
                    info->links.size(), link);
        return DISKLIB_INVAL;
    }
    const DiskLinkInfo* one = info->links[link];
    if (one->extents.size() != 1 || one->extents[0]->fileName == nullptr) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Link %s expecting 1 extent; got %zu", one->fileName,
                    one->extents.size());
        return DISKLIB_INVAL;
    }
    *objectID = UtilSafeStrdup0(one->extents[0]->fileName);
    return DISKLIB_SUCCESS;
}

bool DiskLib_IsDiskReadOnly(DiskLibHandle handle) {
    char* text = nullptr;
    if (!DiskLibOk(DiskLib_GetObjectIdByLinkOffset(handle, 0, &text))) {
        return false;
    }
    const Owned<char> objectID(text);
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
    if (objType != nullptr && info->objParams != nullptr) {
        *objType = info->objParams->objType;
    }
    char* text = nullptr;
    error = DiskLib_GetObjectIdByLinkOffset(handle, 0, &text);
    const Owned<char> objectID(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get disk ID of '%s': %s", path,
                    DiskLib_Err2String(error));
    } else {
        error = DiskLib_MakeErrorFromObj(ObjLib_GetUniqueID(objectID.get(), uniqueID));
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get disk uuid of '%s': %s", path,
                        DiskLib_Err2String(error));
        }
    }
    return CloseAfterQuery(__func__, path, handle, error);
}

DiskLibError DiskLib_EnumExtents(const char* path, const char* ioMgrName, DiskLibExtentCB callback,
                                 void* clientData) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr || callback == nullptr) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Called with invalid parameters.");
        return DISKLIB_INVAL;
    }
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_INFO_ONLY | OPEN_INFO | OPEN_RDONLY;
    request.aioMgrName = ioMgrName;
    DiskLibHandle handle = nullptr;
    ChainInfo* text = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, false, false, &handle, nullptr, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to open '%s': %s", path,
                    DiskLib_Err2String(error));
        return error;
    }
    error = DiskLib_Close(handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    const std::vector<ExtentInfo*>& extents = info->links[0]->extents;
    for (uint32_t i = 0; i < extents.size(); i++) {
        callback(clientData, extents[i]->fileName, static_cast<uint32_t>(extents.size()), i);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages) {
    uint32_t openFlags = 0;
    uint32_t worldID = 0;
    uint32_t lockMode = 0;
    char* worldText = nullptr;
    char* holderText = nullptr;
    if (File_GetGarnLockInfo(path, &openFlags, &worldID, &worldText, &holderText, &lockMode) != 0) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> world(worldText);
    const Owned<char> holder(holderText);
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
    DISKLIB_LOG(logInfo, "LIB_MISC   ",
                "Lock conflict on \"%s\", FSS openFlags 0x%x, possible local worldID: %u and "
                "worldName %s, possible GARN on-disk MAC address %s and lock mode 0x%x",
                path, openFlags, worldID, orNone(world), orNone(holder), lockMode);
    return DISKLIB_SUCCESS;
}

bool DiskLibIsExtentPathSecure(const char* directory, const char* path, uint32_t extentType) {
    constexpr std::string_view extension = ".pyx";
    if (!ObjLib_IsFile(path)) {
        return true;
    }
    const std::string_view name = path;
    if (extentType == EXTENT_GARN_RAW) {
        const bool isDisk =
            name.starts_with("/dev/disks/") || name.starts_with("/garn/devices/disks/");
        if (!isDisk || (std::string(name) + '/').find("/../") != std::string::npos) {
            DISKLIB_LOG(logError, "LIB_MISC   ", "Invalid raw disk path '%s' (no /dev/disks/)",
                        path);
            return false;
        }
        return true;
    }
    char* text = nullptr;
    File_GetPathName(path, &text, nullptr);
    const Owned<char> folder(text);
    if (*directory != '\0' && strcmp(folder.get(), directory) != 0) {
        const Owned<char> full(File_FullPath(directory));  // it may have been named in another way
        if (full == nullptr || strcmp(folder.get(), full.get()) != 0) {
            DISKLIB_LOG(logError, "LIB_MISC   ",
                        "Path '%s' is not in the descriptor directory '%s'. Rejecting as insecure.",
                        path, directory);
            return false;
        }
    }
    if (name.size() >= extension.size() &&
        strcasecmp(path + name.size() - extension.size(), extension.data()) == 0) {
        DISKLIB_LOG(logError, "LIB_MISC   ",
                    "Path '%s' ends in '.pyx', which is an illegal file extension. Rejecting as "
                    "insecure.",
                    path);
        return false;
    }
    return true;
}
