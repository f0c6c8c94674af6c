// Deleting disks.
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/companionHooks.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibNamesInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileLock.h"
#include "object/objLib.h"
#include "system/err.h"

namespace {

constexpr uint32_t busyPause = 300;  // milliseconds
constexpr uint32_t lockWait = 7000;  // the same

// The lock of a disk's descriptor for the time of a deletion.
class DescriptorLock {
public:
    DiskLibError Take(const char* path) {
        if (HostType_OSIsMlb()) {
            return DISKLIB_SUCCESS;
        }
        int lockError = 0;
        token = FileLock_Lock(path, false, lockWait, &lockError, nullptr);
        // Without room for a lock file a disk must still be deletable.
        if (token == nullptr && lockError != ENOSPC) {
            return DiskLib_MakeErrorFromFileIO(FILEIO_LOCK_FAILED);
        }
        return DISKLIB_SUCCESS;
    }
    ~DescriptorLock() {
        if (token != nullptr) {
            FileLock_Unlock(token, nullptr, nullptr);
        }
    }
    DescriptorLock() = default;
    DescriptorLock(const DescriptorLock&) = delete;
    DescriptorLock& operator=(const DescriptorLock&) = delete;

private:
    FileLockToken* token = nullptr;
};

DiskLibError UnlinkExtents(const DiskLinkInfo* link) {
    char* text = nullptr;
    File_GetPathName(link->fileName, &text, nullptr);
    const Owned<char> directory(text);
    for (const ExtentInfo* extent : link->extents) {
        const char* name = extent->fileName;
        if (name == nullptr || *name == '\0') {
            continue;
        }
        const DiskLibError error =
            DiskLib_MakeErrorFromObj(ObjLib_Unlink(name, 0, directory.get()));
        if (!DiskLibOk(error) && error != DISKLIB_FILENOTFOUND) {
            Log("DISKLIB-LIB   : Cannot remove extent '%s': %s\n", name, DiskLib_Err2String(error));
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError UnlinkFiles(const char* path, const DiskLinkInfo* link) {
    if (DiskLib_DeleteExtentsOnUnlink(link->createType)) {
        const DiskLibError error = UnlinkExtents(link);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    if (link->createType == DISKLIB_CREATE_PARTITIONED_DEVICE) {
        const Owned<char> shadow(DiskLibGenerateName(path, DISKLIB_NO_INDEX, "pt"));
        const int error = File_UnlinkIfExists(shadow.get());
        if (error != 0) {
            Log("DISKLIB-LIB   : Cannot remove partition descriptor `%s'\n", shadow.get());
            return DiskLib_MakeErrorFromSystem(errno);
        }
    }
    const uint32_t busyTime = diskLibMiscOptions.lockRetries * busyPause;
    if (File_UnlinkRetry(path, busyTime) != 0 && errno != ENOENT) {
        const DiskLibError error = DiskLib_MakeErrorFromSystem(errno);
        Log("DISKLIB-LIB   :%s: Cannot remove disk descriptor `%s': %s\n", __func__, path,
            DiskLib_Err2String(error));
        return error;
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_Unlink(const char* fileName, KeySafeUserRing* cryptoParams) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (fileName == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLibOpenParam request = {};
    request.fileName = fileName;
    request.flags = OPEN_INFO_ONLY | OPEN_INFO | OPEN_NOIO | OPEN_FILLER_EXTENTS;
    request.cryptoParams = cryptoParams;
    DiskLibHandle handle = nullptr;
    ChainInfo* chainText = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, false, true, &handle, nullptr, &chainText);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Unlink() : Failed to open '%s' : %s\n", fileName,
            DiskLib_Err2String(error));
        return error;
    }
    const OwnedChainInfo info(chainText);
    bool deletable = true;
    error = DiskLibIsDeletable(handle, "deletable", true, &deletable);
    if (DiskLibOk(error) && !deletable) {
        error = DISKLIB_MARKEDASNODELETE;
    }
    // Nothing of the disk may change while somebody else has it open.
    DescriptorLock lock;
    const char* path = info->links[0]->fileName;
    DiskLib_Close(handle);
    if (DiskLibOk(error)) {
        error = lock.Take(path);
    }
    if (DiskLibOk(error)) {
        error = UnlinkFiles(path, info->links[0]);
    }
    Log("DISKLIB-LIB   : %s: Disk delete %s { result:%d, Msg: '%s', fileName:'%s'}\n", __func__,
        DiskLibOk(error) ? "successfully completed" : "failed to complete", error,
        DiskLib_Err2String(error), fileName);
    return error;
}
