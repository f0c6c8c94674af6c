// Replacing a file as a whole through a companion file.
#include <errno.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/str.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileInt.h"
#include "platform/kernel.h"
#include "platform/log.h"

namespace {

Owned<char> FullPath(const char* caller, const char* path) {
    Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        Log("%s: File_FullPath of '%s' failed.\n", caller, path);
    }
    return full;
}

// Gives the companion the permissions and the owner of the file that it is to replace.
bool CopyOwnership(int descriptor, const struct stat& status) {
    if (fchmod(descriptor, status.st_mode & 07777) != 0) {
        Log("%s: Failed to chmod temporary file, errno: %d\n", "FileIO_AtomicTempFile", errno);
        return false;
    }
    if (fchown(descriptor, status.st_uid, status.st_gid) != 0) {
        Log("%s: Failed to chown temporary file, errno: %d\n", "FileIO_AtomicTempFile", errno);
        return false;
    }
    return true;
}

// The current file gets the new one's descriptor, and the old contents go with the other.
int ReplaceByRename(FileIODescriptor* newFD, const char* newPath, FileIODescriptor* currFD,
                    const char* currPath) {
    const int error = File_Rename(newPath, currPath);
    if (error != 0) {
        Log("%s: rename of '%s' to '%s' failed %d.\n", "FileIO_AtomicUpdateEx", newPath, currPath,
            error);
        return 0;
    }
    std::swap(newFD->descriptor, currFD->descriptor);
    FileIO_Close(newFD);
    return 1;
}

// Whether the folders of both files can be asked for; where they can't, neither can be replaced.
bool FoldersAreReachable(const char* newPath, const char* currPath) {
    char* newFolder;
    char* currFolder;
    File_GetPathName(newPath, &newFolder, nullptr);
    File_GetPathName(currPath, &currFolder, nullptr);
    const Owned<char> ownedNew(newFolder);
    const Owned<char> ownedCurr(currFolder);
    errno = 0;
    File_IsSameFile(newFolder, currFolder);
    if (errno != 0) {
        Log("%s: File_IsSameFile of ('%s', '%s') failed: %d\n", "FileIO_AtomicUpdateEx", newFolder,
            currFolder, errno);
    }
    return errno == 0;
}

// The cluster file system swaps the contents of two open files.
int ReplaceBySwap(FileIODescriptor* newFD, FileIODescriptor* currFD, const char* currPath,
                  bool renameAllowed) {
    const Owned<char> newPath = FullPath("FileIO_AtomicUpdateEx", newFD->path);
    if (newPath == nullptr || !FoldersAreReachable(newPath.get(), currPath)) {
        return 0;
    }
    int32_t other = currFD->descriptor;
    if (Kernel_Ioctl(newFD->descriptor, IOCTLCMD_GARN_SWAP_FILES, &other) == 0) {
        return 1;
    }
    if (errno != ENOSYS && errno != ENOTTY) {
        Log("%s: ioctl failed %d.\n", "FileIO_AtomicUpdateEx", errno);
        return 0;
    }
    return renameAllowed ? ReplaceByRename(newFD, newPath.get(), currFD, currPath) : -1;
}

}  // namespace

char* FileIO_AtomicTempPath(const char* path) {
    const Owned<char> full = FullPath("FileIO_AtomicTempPath", path);
    return full == nullptr ? nullptr : Str_SafeAsprintf(nullptr, "%s~", full.get());
}

FileIOResult FileIO_AtomicTempFile(FileIODescriptor* fileFD, FileIODescriptor* tempFD) {
    const Owned<char> path(FileIO_AtomicTempPath(fileFD->path));
    if (path == nullptr) {
        return FILEIO_ERROR;
    }
    struct stat status;
    if (fstat(fileFD->descriptor, &status) != 0) {
        Log("%s: Failed to fstat '%s', errno: %d.\n", "FileIO_AtomicTempFile", fileFD->path, errno);
        return FILEIO_ERROR;
    }
    // Left over from a process that died. Never what a link under this name leads to.
    const int unlinkError = File_UnlinkNoFollow(path.get());
    if (unlinkError != 0 && unlinkError != ENOENT) {
        Log("%s: Failed to unlink temporary file, errno: %d\n", "FileIO_AtomicTempFile",
            unlinkError);
    }
    const FileIOResult result =
        FileIO_Create(tempFD, path.get(), FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                      FILEIO_OPEN_CREATE_NEW, status.st_mode & 07777);
    if (result != FILEIO_SUCCESS) {
        Log("%s: Failed to create temporary file, %s (%d). errno: %d\n", "FileIO_AtomicTempFile",
            FileIO_ErrorEnglish(result), result, errno);
        return result;
    }
    if (HostType_OSIsMlb() || CopyOwnership(tempFD->descriptor, status)) {
        return FILEIO_SUCCESS;
    }
    const int error = errno;
    if (FileIO_CloseAndUnlink(tempFD) != FILEIO_SUCCESS) {
        Log("%s: Failed to clean up temporary file, errno: %d\n", "FileIO_AtomicTempFile", errno);
    }
    errno = error;
    return FILEIO_ERROR;
}

int FileIO_AtomicUpdateEx(FileIODescriptor* newFD, FileIODescriptor* currFD,
                          bool renameIfSwapUnsupported) {
    // Resolved: a link to the file stays, and the file itself is replaced.
    const Owned<char> currPath = FullPath("FileIO_AtomicUpdateEx", currFD->path);
    if (currPath == nullptr) {
        return 0;
    }
    return HostType_OSIsMlb()
               ? ReplaceBySwap(newFD, currFD, currPath.get(), renameIfSwapUnsupported)
               : ReplaceByRename(newFD, newFD->path, currFD, currPath.get());
}

bool FileIO_AtomicUpdate(FileIODescriptor* newFD, FileIODescriptor* currFD) {
    return FileIO_AtomicUpdateEx(newFD, currFD, true) == 1;
}
