// Snapshots of the storage that were merged into their parents.
//
// Disk and parent each lie in an object, and the storage keeps the id of the one that is written
// to. After it has merged the two, the parent's descriptor takes over the child's object, and
// everything by which others know its contents. The same goes for their digests. No data is copied.
#include <strings.h>

#include <cstring>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNative.h"
#include "disk/diskLibObjectsInt.h"
#include "object/objLib.h"

namespace {

constexpr char abandonedKey[] = "abandonedNativeParentUri";
constexpr char objectParentKey[] = "objectParentUri";
constexpr char longIDKey[] = "longContentID";

// What is known of a disk, or of a digest, while it is open.
struct Member {
    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;
    Owned<char> objectID;
    Owned<char> abandoned;  // an object that an earlier consolidation left behind

    std::string Path() const {
        return info->linkFileNames[0];
    }
};

struct Disk : Member {
    ~Disk() {
        Close();
    }
    DiskLibError Close() {
        DiskLibHandle open = handle;
        handle = nullptr;
        return open != nullptr ? DiskLib_Close(open) : DISKLIB_SUCCESS;
    }
    bool HasDigest() const {
        return digest.handle != nullptr;
    }

    Member digest;
};

// What the parent gets from its child.
struct Heritage {
    Owned<char> objectID;
    Owned<char> objectParent;
    Owned<char> longID;
    uint32_t contentID = 0;
};

DiskLibError Failed(const char* what, const std::string& path, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to %s '%s': %s\n", "DiskLib_ConsolidatePloxDisks",
            what, path.c_str(), DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError ReadKey(DiskLibHandle handle, const char* key, Owned<char>* value) {
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, key, false, &text);
    value->reset(text);
    return error;
}

DiskLibError ReadMember(Member* member) {
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_GetInfo(member->handle, &record);
    member->info.reset(record);
    char* text = nullptr;
    if (DiskLibOk(error)) {
        error = DiskLib_GetObjectId(member->handle, &text);
    }
    member->objectID.reset(text);
    return DiskLibOk(error) ? ReadKey(member->handle, abandonedKey, &member->abandoned) : error;
}

DiskLibError CheckCapability(const DiskLibInfo* info, const char* path) {
    bool capable = false;
    if (info->objParams != nullptr) {
        const ObjLibError error = ObjLib_IsCapabilitySupportedByObjID(nullptr, info->objParams,
                                                                      "nativeRpUriConst", &capable);
        if (error != OBJLIB_SUCCESS) {
            return Failed("obtain native running point constant URI capability for disk", path,
                          DiskLib_MakeErrorFromObj(error));
        }
    }
    if (!capable) {
        Log("DISKLIB-LIB_MISC   : %s: disk '%s' is not Plox/BREL native snapshot capable.\n",
            "DiskLib_ConsolidatePloxDisks", path);
        return DISKLIB_INVALIDDISK;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Open(const char* path, KeySafeUserRing* ring, Disk* disk) {
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_OpenWithInfo(path, OPEN_NOIO, ring, &disk->handle, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        disk->handle = nullptr;
        return Failed("open disk", path != nullptr ? path : "", error);
    }
    error = CheckCapability(info.get(), path);
    if (DiskLibOk(error)) {
        error = Failed("get disk object URI of", path, ReadMember(disk));
    }
    disk->digest.handle = DiskLibDigestDisk(disk->handle);
    if (DiskLibOk(error) && disk->HasDigest()) {
        error = Failed("get digest object URI of", path, ReadMember(&disk->digest));
    }
    return error;
}

// From which object the storage made the one that the parent takes over.
DiskLibError FindObjectParent(const Member& child, const Member& parent, KeySafeUserRing* ring,
                              Owned<char>* objectID) {
    DiskLibError error = ReadKey(child.handle, objectParentKey, objectID);
    const char* hint = parent.info->nativeParentHint;
    if (!DiskLibOk(error) || *objectID != nullptr || hint == nullptr) {
        return error;
    }
    if (parent.info->isNativeLinkedClone) {
        char* text = nullptr;
        error = DiskLibGetParentObjectUri(parent.Path().c_str(), hint, ring, &text);
        objectID->reset(text);
        if (!DiskLibOk(error)) {  // the parent does without
            MISC_LOG(logInfo, "Failed to get parent object URI: %s", DiskLib_Err2String(error));
        }
    }
    return DISKLIB_SUCCESS;
}

// The parent's own object is nobody's any more. The child says so, with which it is deleted.
DiskLibError SetAbandonedObject(const Member& child, const Member& parent, KeySafeUserRing* ring) {
    const char* abandoned = parent.objectID.get();
    Owned<char> grandparent;
    if (parent.abandoned != nullptr) {
        char* text = nullptr;
        const DiskLibError error = DiskLibGetParentObjectUri(
            parent.Path().c_str(), parent.info->nativeParentHint, ring, &text);
        grandparent.reset(text);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (grandparent != nullptr && strcmp(grandparent.get(), abandoned) == 0) {
            abandoned = parent.abandoned.get();
        }
    }
    return DiskLib_DBSet(child.handle, abandonedKey, abandoned);
}

// The child's side: from now on it has no data of its own over its parent's.
DiskLibError UpdateChild(const Member& child, const Member& parent, KeySafeUserRing* ring,
                         Heritage* heritage) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (strcmp(child.objectID.get(), parent.objectID.get()) != 0) {
        error = Failed("update abandoned URI on", child.Path(),
                       SetAbandonedObject(child, parent, ring));
    }
    if (DiskLibOk(error)) {
        child.info->nativeParentCID = child.info->CID;
        error = Failed("update parent CID on", child.Path(),
                       DiskLib_SetInfo(child.handle, child.info.get()));
    }
    heritage->contentID = child.info->CID;
    heritage->objectID.reset(UtilSafeStrdup0(child.objectID.get()));
    return DiskLibOk(error) ? ReadKey(child.handle, longIDKey, &heritage->longID) : error;
}

DiskLibError UpdateParent(const Member& parent, const Heritage& heritage) {
    const std::string path = parent.Path();
    DiskLibError error = Failed("update Plox/BREL URI on", path,
                                DiskLib_SetObjectId(parent.handle, heritage.objectID.get(), false));
    if (!DiskLibOk(error)) {
        return error;
    }
    const char* objectParent = heritage.objectParent.get();
    error = objectParent != nullptr
                ? DiskLibDBSet(parent.handle, objectParentKey, objectParent, true, true)
                : DiskLibDBRemove(parent.handle, objectParentKey, true);
    if (!DiskLibOk(Failed("update object parent URI on", path, error))) {
        return error;
    }
    parent.info->CID = heritage.contentID;
    error = Failed("update CIDs on", path, DiskLib_SetInfo(parent.handle, parent.info.get()));
    if (heritage.longID == nullptr) {
        return error;
    }
    const DiskLibError longError =
        Failed("update long CID on", path,
               DiskLibDBSet(parent.handle, longIDKey, heritage.longID.get(), true, false));
    return DiskLibOk(longError) ? error : longError;
}

}  // namespace

DiskLibError DiskLib_ConsolidatePloxDisks(const char* childPath, const char* parentPath,
                                          KeySafeUserRing* cryptoParams) {
    Disk parent;
    Disk child;
    DiskLibError error = Open(parentPath, cryptoParams, &parent);
    if (DiskLibOk(error)) {
        error = Open(childPath, cryptoParams, &child);
    }
    if (DiskLibOk(error) && parent.HasDigest() != child.HasDigest()) {
        MISC_LOG(logError, "Mismatched digest properties prevent consolidating '%s' and '%s'",
                 childPath, parentPath);
        error = DISKLIB_INVALIDDISK;
    }
    Heritage data;
    Heritage digest;
    if (DiskLibOk(error)) {
        error = FindObjectParent(child, parent, cryptoParams, &data.objectParent);
    }
    if (DiskLibOk(error) && child.HasDigest()) {
        error = FindObjectParent(child.digest, parent.digest, cryptoParams, &digest.objectParent);
    }
    // The child first: what is interrupted then can be done again.
    if (DiskLibOk(error)) {
        error = UpdateChild(child, parent, cryptoParams, &data);
    }
    if (DiskLibOk(error) && child.HasDigest()) {
        error = UpdateChild(child.digest, parent.digest, cryptoParams, &digest);
    }
    const DiskLibError childError = child.Close();
    error = DiskLibOk(error) ? Failed("close", childPath, childError) : error;
    if (DiskLibOk(error)) {
        error = UpdateParent(parent, data);
    }
    if (DiskLibOk(error) && parent.HasDigest()) {
        error = UpdateParent(parent.digest, digest);
    }
    const DiskLibError parentError = parent.Close();
    return DiskLibOk(error) ? Failed("close", parentPath, parentError) : error;
}
