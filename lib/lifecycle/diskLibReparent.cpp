// Changing how disks name their parents.
#include <set>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "disk/digestsInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibInt.h"
#include "io/file.h"

namespace {

// Only what describes the disk is opened, and its descriptor is written when it changes.
constexpr DiskLibOpenFlags describing = OPEN_NOIO | OPEN_INFO_ONLY;

DiskLibError Failed(DiskLibError error, const char* what, const char* path) {
    Log("DISKLIB-LIB_CHAINMODIFY   : Failed to %s '%s' : %s (%d).\n", what, path,
        DiskLib_Err2String(error), error);
    return error;
}

// A disk that is open for its description.
class Described {
public:
    ~Described() {
        Close();
    }
    Described() = default;
    Described(const Described&) = delete;
    Described& operator=(const Described&) = delete;

    DiskLibError Open(const char* path, KeySafeUserRing* ring) {
        DiskLibInfo* record = nullptr;
        const DiskLibError error = DiskLib_OpenWithInfo(path, describing, ring, &handle, &record);
        info.reset(record);
        return DiskLibOk(error) ? error : Failed(error, "open", path);
    }
    DiskLibError Close() {
        const DiskLibError error = handle != nullptr ? DiskLib_Close(handle) : DISKLIB_SUCCESS;
        handle = nullptr;
        return error;
    }

    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;
};

bool IsGiven(const char* text) {
    return text != nullptr && *text != '\0';
}

DiskLibError PointAt(Described* child, const DiskLibReparentParam* param) {
    DiskLibInfo* info = child->info.get();
    const bool native = param->preferNative && IsGiven(info->nativeParentHint) &&
                        info->nativeParentCID != DISKLIB_NO_PARENT;
    if (!native && (!IsGiven(info->parentFileNameHint) || info->parentCID == DISKLIB_NO_PARENT)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Cannot reparent '%s' - no parent detected: %s (%d).\n",
            param->child, DiskLib_Err2String(DISKLIB_INVAL), DISKLIB_INVAL);
        return DISKLIB_INVAL;
    }
    char* hint = nullptr;
    DiskLibError error = DiskLibGetRelativeFilePath(param->child, param->parent, &hint);
    if (!DiskLibOk(error)) {
        return error;
    }
    char** place = native ? &info->nativeParentHint : &info->parentFileNameHint;
    free(*place);
    *place = hint;
    if (native || param->updateContentID) {
        Described parent;
        error = parent.Open(param->parent, param->ring);
        if (!DiskLibOk(error)) {
            return error;
        }
        (native ? info->nativeParentCID : info->parentCID) = parent.info->CID;
    }
    if (native && param->markNativeLinkedClone) {
        const DiskLibDBEntry entries[] = {{"isNativeLinkedClone", "true"}};
        error = DiskLib_DBEntriesSet(child->handle, entries, 1);
    }
    if (DiskLibOk(error)) {
        error = DiskLib_SetInfo(child->handle, info);
    }
    return DiskLibOk(error) ? DiskLibDigestReparent(child->handle, param->parent, native,
                                                    native || param->updateContentID)
                            : error;
}

// A hint with another prefix, if one fits.
bool Map(char** hint, const char** oldPrefixes, const char** newPrefixes, size_t count) {
    char* mapped =
        IsGiven(*hint) ? File_MapPathPrefix(*hint, oldPrefixes, newPrefixes, count) : nullptr;
    if (mapped == nullptr) {
        return false;
    }
    Log("DISKLIB-LIB_CHAINMODIFY   : %s: %s --> %s\n", "DiskLibApplyMapPathPrefix", *hint, mapped);
    free(*hint);
    *hint = mapped;
    return true;
}

// Changes one disk's hints and finds its parent.
DiskLibError ChangePrefix(const char* path, KeySafeUserRing* ring, const char** oldPrefixes,
                          const char** newPrefixes, size_t count, Owned<char>* parent) {
    Described disk;
    DiskLibError error = disk.Open(path, ring);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibInfo* info = disk.info.get();
    bool changed = Map(&info->parentFileNameHint, oldPrefixes, newPrefixes, count);
    changed |= Map(&info->nativeParentHint, oldPrefixes, newPrefixes, count);
    if (changed) {
        error = DiskLib_SetInfo(disk.handle, info);
    }
    if (DiskLibOk(error) && IsGiven(info->parentFileNameHint)) {
        char* text = nullptr;
        error = DiskLib_GetParentFullPath(info->linkFileNames[0], info->parentFileNameHint, &text);
        parent->reset(text);
    }
    const DiskLibError closeError = disk.Close();
    return DiskLibOk(error) ? closeError : error;
}

}  // namespace

DiskLibError DiskLib_ReparentEx(const DiskLibReparentParam* param) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (param == nullptr || param->child == nullptr || param->parent == nullptr) {
        return DISKLIB_INVAL;
    }
    Described child;
    DiskLibError error = child.Open(param->child, param->ring);
    if (DiskLibOk(error)) {
        error = PointAt(&child, param);
        const DiskLibError closeError = child.Close();
        error = DiskLibOk(error) ? closeError : error;
    }
    return DiskLibOk(error) ? error : Failed(error, "reparent", param->child);
}

DiskLibError DiskLib_Reparent(const char* child, const char* parent, KeySafeUserRing* ring,
                              bool markNative) {
    DiskLibReparentParam param = {};
    param.child = child;
    param.parent = parent;
    param.ring = ring;
    param.markNativeLinkedClone = markNative;
    param.preferNative = true;
    return DiskLib_ReparentEx(&param);
}

DiskLibError DiskLib_ReparentSkipSpaceEstimates(const char* child, const char* parent,
                                                KeySafeUserRing* ring) {
    return DiskLib_Reparent(child, parent, ring, false);
}

DiskLibError DiskLib_RemoveNativeParent(const char* path, KeySafeUserRing* ring) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    Described disk;
    DiskLibError error = disk.Open(path, ring);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (!IsGiven(disk.info->nativeParentHint) || disk.info->nativeParentCID == 0) {
        DISKLIB_LOG(logInfo, "LIB_CHAINMODIFY   ", "'%s' is not a native snapshot child disk",
                    path);
        return DISKLIB_INVAL;
    }
    constexpr const char* keys[] = {"nativeParentCID", "nativeParentHint"};
    error = DiskLib_DBEntriesRemove(disk.handle, keys, 2);
    if (DiskLibOk(error)) {
        error = DiskLibDigestRemoveNativeParent(disk.handle);
    }
    const DiskLibError closeError = disk.Close();
    return DiskLibOk(error) ? closeError : Failed(error, "remove the native parent of", path);
}

DiskLibError DiskLib_PathPrefixChange(const char* path, KeySafeUserRing* ring,
                                      const char** oldPrefixes, const char** newPrefixes,
                                      size_t count, bool followChain, char** failedPath) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    DiskLibError error = path == nullptr || oldPrefixes == nullptr || newPrefixes == nullptr
                             ? DISKLIB_INVAL
                             : DISKLIB_SUCCESS;
    Owned<char> current(path != nullptr ? UtilSafeStrdup0(path) : nullptr);
    std::set<std::string> visited;
    while (DiskLibOk(error)) {
        const Owned<char> canonical(File_FullPath(current.get()));
        if (canonical != nullptr && !visited.insert(canonical.get()).second) {
            error = DISKLIB_INVALIDDISK;  // a disk that is its own ancestor
            break;
        }
        Owned<char> parent;
        error = ChangePrefix(current.get(), ring, oldPrefixes, newPrefixes, count, &parent);
        if (!DiskLibOk(error)) {
            break;
        }
        if (!followChain || parent == nullptr) {
            return DISKLIB_SUCCESS;
        }
        current = std::move(parent);
    }
    if (failedPath != nullptr) {
        *failedPath = current.release();
    }
    return error;
}
