// Renaming and moving disks.
#include <cstring>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/companionsInt.h"
#include "disk/digestsInt.h"
#include "disk/diskHandleInt.h"
#include "disk/ioFiltersInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "lifecycle/diskLibRenameInt.h"
#include "object/objLib.h"

namespace {

// Keeps others from a name that is about to be a disk's.
class NameLock {
public:
    // Leaves the descriptor without a path, by which the destructor sees that there is nothing to
    // release.
    NameLock() {
        FileIO_Invalidate(&file);
    }
    // Releases the name only if Take got as far as giving the descriptor a path. Where Take
    // returns early, there is nothing to do.
    ~NameLock() {
        if (file.path != nullptr) {
            FileIO_Unlock(&file);
            FileIO_Cleanup(&file);
        }
    }
    // A copy would release the same lock a second time.
    NameLock(const NameLock&) = delete;
    NameLock& operator=(const NameLock&) = delete;

    DiskLibError Take(const char* path) {
        if (HostType_OSIsMlb()) {  // where only files can be locked
            return DISKLIB_SUCCESS;
        }
        FileIO_Init(&file, path);
        return DiskLib_MakeErrorFromFileIO(FileIO_Lock(
            &file, FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_LOCK));
    }

private:
    FileIODescriptor file;
};

// On the distributed datastore a disk's folder can be a file system of its own, and then only the
// descriptor moves.
DiskLibError CheckPlaces(const char* source, const char* destination, bool mayCopy,
                         bool* onlyDescriptor) {
    constexpr char distributed[] = "/garn/volumes/brel:";
    *onlyDescriptor = false;
    // The check concerns only moves within the distributed datastore. If either path lies
    // elsewhere, this is an ordinary rename of all files.
    if (strncmp(source, distributed, strlen(distributed)) != 0 ||
        strncmp(destination, distributed, strlen(distributed)) != 0) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> from(File_GetUniqueFileSystemID(source));
    const Owned<char> to(File_GetUniqueFileSystemID(destination));
    // An ID that can't be got counts as another file system, since two missing IDs don't prove
    // that the places are the same.
    const bool sameFS = from != nullptr && to != nullptr && strcmp(from.get(), to.get()) == 0;
    *onlyDescriptor = !sameFS && ObjLib_AreInSameDatastore(source, destination);
    // With mayCopy even a move between datastores passes, and all files are to be renamed. If that
    // fails with DISKLIB_X_FS, DiskLib_Move copies the disk. DiskLib_Rename has no such way out
    // and gets DISKLIB_INVAL here.
    if (sameFS || *onlyDescriptor || mayCopy) {
        return DISKLIB_SUCCESS;
    }
    DISKLIB_LOG(logError, "LIB   ", "Direct rename a Brel disk from '%s' to '%s' is not allowed.",
                source, destination);
    return DISKLIB_INVAL;
}

// A descriptor only goes where its change tracking file is.
DiskLibError MoveDescriptor(DiskLibHandle handle, const char* source, const char* destination) {
    // The companions go first. If the descriptor can't follow, the same call with the names
    // swapped brings them back, and the caller gets the descriptor's error.
    DiskLibError error = DiskLibRenameCompanions(handle, source, destination);
    if (DiskLibOk(error)) {
        error = DiskLinkMoveDescriptor(handle->chain->links, source, destination);
        if (!DiskLibOk(error)) {
            DiskLibRenameCompanions(handle, destination, source);
        }
    }
    return error;
}

// Does the work of both DiskLib_Rename and DiskLib_Move. It refuses a destination that exists
// before it opens the source, then holds the source's lock until the files have their new names.
DiskLibError RenameInt(const char* source, const char* destination, KeySafeUserRing* cryptoParams,
                       bool mayCopy) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (source == nullptr || destination == nullptr) {
        return DISKLIB_INVAL;
    }
    if (File_Exists(destination)) {
        Log("DISKLIB-LIB   : %s(): The destination disk %s already exists.\n", __func__,
            destination);
        return DISKLIB_FILEEXISTS;
    }
    const Owned<char> target(File_FullPath(destination));
    if (target == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLibOpenParam request = {};
    request.fileName = source;
    request.flags = OPEN_LOCK;
    request.cryptoParams = cryptoParams;
    DiskLibHandle handle = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, true, false, &handle, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A copy of its own, since the rename changes the names that the handle holds while this one
    // is still needed.
    const Owned<char> path(UtilSafeStrdup0(DiskLinkFileName(handle->chain->links)));
    bool onlyDescriptor = false;
    bool detached = false;
    bool hasDigest = false;
    error = DiskLib_HasDigestAndOpened(handle, &hasDigest);
    // From here on each step runs only if those before it succeeded, and every way leads through
    // the close below.
    if (DiskLibOk(error)) {
        error = CheckPlaces(path.get(), target.get(), mayCopy, &onlyDescriptor);
    }
    if (DiskLibOk(error)) {
        error = DiskLibVDFMDetachFilters(handle, &detached);
    }
    // Declared outside the steps, so that the name stays locked until the function returns, after
    // the disk has been closed.
    NameLock lock;
    if (DiskLibOk(error)) {
        error = lock.Take(target.get());
    }
    if (DiskLibOk(error)) {
        error = onlyDescriptor ? MoveDescriptor(handle, path.get(), target.get())
                               : DiskLibRenameFiles(handle, target.get(), false);
    }
    // An error from closing is only logged. The result tells whether the disk was renamed, and
    // DiskLib_Move decides by it whether to copy.
    const DiskLibError closeError = DiskLib_Close(handle);
    if (!DiskLibOk(closeError)) {
        DISKLIB_LOG(logError, "LIB   ", "failed to close '%s': %s (%d).", source,
                    DiskLib_Err2String(closeError), closeError);
    }
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB   ", "failed to replace '%s': %s (%d).", source,
                    DiskLib_Err2String(error), error);
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_Rename(const char* source, const char* destination,
                            KeySafeUserRing* cryptoParams) {
    return RenameInt(source, destination, cryptoParams, false);
}

DiskLibError DiskLib_Move(const char* source, const char* destination,
                          KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                          void* progressData) {
    // A rename that fails takes back its steps and closes the disk, so the copy can open and lock
    // the source under its old name. Only DISKLIB_X_FS, which RenameFile makes of EXDEV, leads to
    // a copy, and progress is reported only for that.
    const DiskLibError error = RenameInt(source, destination, cryptoParams, true);
    return error == DISKLIB_X_FS
               ? DiskLibMoveByCopy(source, destination, cryptoParams, progress, progressData)
               : error;
}
