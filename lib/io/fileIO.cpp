#include "io/fileIO.h"

#include <ctype.h>
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <unistd.h>

#include <iterator>
#include <utility>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "io/file.h"
#include "io/fileIOInt.h"
#include "io/fileInt.h"
#include "io/fileLock.h"
#include "io/superUserInt.h"
#include "platform/kernel.h"
#include "system/config.h"
#include "system/err.h"
#include "system/msgId.h"
#include "system/posix.h"

namespace {

constexpr uint32_t lockWaitMs = 7000;

// How long a stale network handle is put up with, and how long each pause lasts.
constexpr uint32_t staleHandleMs = 3000;
constexpr uint32_t stalePauseMs[] = {100, 300};

// By result.
const char* const resultTexts[] = {
    "@&!*@*@(msg.fileio.success)Success",
    "@&!*@*@(msg.fileio.cancel)The operation was cancelled by the user",
    "@&!*@*@(msg.fileio.generic)Error",
    "@&!*@*@(msg.fileio.exists)The file already exists",
    "@&!*@*@(msg.fileio.lock)Failed to lock the file",
    "@&!*@*@(msg.fileio.eof)Tried to read beyond the end of the file",
    "@&!*@*@(msg.fileio.notfound)Could not find the file",
    "@&!*@*@(msg.fileio.noPerm)Insufficient permission to access the file",
    "@&!*@*@(msg.fileio.namelong)The file name is too long",
    "@&!*@*@(msg.fileio.fBig)The file is too large",
    "@&!*@*@(msg.fileio.noSpc)There is no space left on the device",
    "@&!*@*@(msg.fileio.dQuot)There is no space left on the device",
};

constexpr int actionFlags[] = {
    0, O_TRUNC, O_CREAT, O_CREAT | O_EXCL, O_CREAT | O_TRUNC,
};

// Flags that each stand for one access bit.
constexpr std::pair<uint32_t, int> accessFlags[] = {
    {FILEIO_OPEN_ACCESS_SYNC, O_SYNC},         {FILEIO_OPEN_ACCESS_UNBUFFERED, O_DIRECT},
    {FILEIO_OPEN_ACCESS_NONBLOCK, O_NONBLOCK}, {FILEIO_OPEN_ACCESS_APPEND, O_APPEND},
    {FILEIO_OPEN_ACCESS_NOFOLLOW, O_NOFOLLOW}, {FILEIO_OPEN_ACCESS_CLOSE_ON_EXEC, O_CLOEXEC},
};

// The locks of the hypervisor kernel and its flags for them. The first that is asked for counts.
constexpr std::pair<uint32_t, uint32_t> kernelLocks[] = {
    {FILEIO_OPEN_ACCESS_SHARED_LOCK, 0x200000},
    {FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK, 0x8000000},
    {FILEIO_OPEN_ACCESS_KERNEL_LOCK, 0x10000000},
    {FILEIO_OPEN_ACCESS_OPTIMISTIC_LOCK, 0x400000},
};

// Decides who grants the locks asked for: the kernel with the file, or a lock file beside it.
uint32_t ResolveLocks(uint32_t access) {
    if (access & FILEIO_OPEN_ACCESS_MANDATORY_LOCK) {
        access &= ~FILEIO_OPEN_ACCESS_MANDATORY_LOCK;
        access |= FILEIO_OPEN_ACCESS_KERNEL_LOCK;
    }
    if (access & FILEIO_OPEN_ACCESS_LOCK) {
        access &= ~FILEIO_OPEN_ACCESS_LOCK;
        access |=
            HostType_OSIsMlb() ? FILEIO_OPEN_ACCESS_KERNEL_LOCK : FILEIO_OPEN_ACCESS_LOCK_FILE;
    }
    return access;
}

uint32_t KernelLock(uint32_t access) {
    if (!HostType_OSIsMlb()) {
        constexpr uint32_t ofLinux = FILEIO_OPEN_ACCESS_KERNEL_LOCK;
        access &= Kernel_GetHost() == KernelHost::LockingLinux ? ofLinux : 0;
    }
    for (const auto& [bit, flag] : kernelLocks) {
        if (access & bit) {
            return flag;
        }
    }
    return 0;
}

int OpenFlags(uint32_t access, FileIOOpenAction action) {
    constexpr uint32_t exclusive =
        FILEIO_OPEN_ACCESS_EXCLUSIVE_READ | FILEIO_OPEN_ACCESS_EXCLUSIVE_WRITE;
    int flags = actionFlags[action] | O_CLOEXEC;  // no child process needs the host's disks
    if (access & FILEIO_OPEN_ACCESS_WRITE) {
        flags |= access & FILEIO_OPEN_ACCESS_READ ? O_RDWR : O_WRONLY;
    }
    if ((access & exclusive) == exclusive) {
        flags |= O_EXCL;
    }
    for (const auto& [bit, flag] : accessFlags) {
        if (access & bit) {
            flags |= flag;
        }
    }
    return flags;
}

int OpenDescriptor(const char* path, uint32_t access, FileIOOpenAction action, int mode) {
    const int flags = OpenFlags(access, action);
    const uint32_t lock = KernelLock(access);
    const SuperUser rights(access & FILEIO_OPEN_ACCESS_PRIVILEGED);
    return lock == 0 ? Posix_Open(path, flags, mode) : Kernel_Open(path, flags, lock, mode);
}

// Leaves nothing behind of a file that couldn't be opened or has been closed, but errno.
void Release(FileIODescriptor* fd) {
    const int error = errno;
    FileIO_Unlock(fd);
    FileIO_Cleanup(fd);
    FileIO_Invalidate(fd);
    errno = error;
}

// The result for errno; what it doesn't tell is logged.
FileIOResult Failure(const char* step, const char* path) {
    const FileIOResult result = FileIOErrno2Result(errno);
    if (result == FILEIO_ERROR) {
        Log("FILE:%s error on %s: %s\n", step, path, Err_ErrString());
    }
    return result;
}

FileIOResult LockFailure(const char* path, int error) {
    const bool timedOut = error == EAGAIN;
    Warning("FILE: %s on '%s' failed: %s\n", "FileIO_Lock", path,
            timedOut ? "Lock timed out" : Err_Errno2String(error));
    errno = error;
    switch (error) {
        case EAGAIN:
        case EROFS:
            return FILEIO_LOCK_FAILED;
        case ENOENT:
        case EACCES:
        case ENAMETOOLONG:
            return FileIOErrno2Result(error);
        default:
            return FILEIO_ERROR;
    }
}

// What to do with the output file of a device that exists already; FALSE to leave it alone.
bool ChooseAction(const char* deviceName, const char* path, FileIOOpenAction* action) {
    *action = FILEIO_OPEN_CREATE;
    const Owned<char> answer(Config_GetString(nullptr, "answer.msg.%s.file.open", deviceName));
    if (answer == nullptr) {
        Log("Appending %s output to %s. Use answer.msg.%s.file.open=\"replace\" to replace file "
            "instead.",
            deviceName, path, deviceName);
        return true;
    }
    const char* first = answer.get() + strspn(answer.get(), "_");
    switch (tolower(static_cast<unsigned char>(*first))) {
        case 'o':
        case 'r':
            *action = FILEIO_OPEN_REPLACE;
            return true;
        case 'c':
            return false;
        default:
            return true;
    }
}

}  // namespace

FileIOResult FileIOErrno2Result(int errorNumber) {
    switch (errorNumber) {
        case ENOENT:
            return FILEIO_NOT_FOUND;
        case EACCES:
            return FILEIO_NO_PERMISSION;
        case EBUSY:
            return FILEIO_LOCK_FAILED;
        case EEXIST:
            return FILEIO_EXISTS;
        case EFBIG:
            return FILEIO_FILE_TOO_LARGE;
        case ENOSPC:
            return FILEIO_NO_SPACE;
        case ENAMETOOLONG:
            return FILEIO_NAME_TOO_LONG;
        case EDQUOT:
            return FILEIO_QUOTA_EXCEEDED;
        default:
            return FILEIO_ERROR;
    }
}

void FileIO_Invalidate(FileIODescriptor* fd) {
    *fd = {.descriptor = -1};
}

bool FileIO_IsValid(const FileIODescriptor* fd) {
    return fd->descriptor != -1;
}

const char* FileIO_Filename(const FileIODescriptor* fd) {
    return fd->path;
}

uint32_t FileIO_GetFlags(const FileIODescriptor* fd) {
    return fd->access;
}

void FileIO_Init(FileIODescriptor* fd, const char* path) {
    fd->path = UtilSafeStrdup0(path);
}

void FileIO_Cleanup(FileIODescriptor* fd) {
    free(fd->path);
    fd->path = nullptr;
}

FileIOResult FileIO_Create(FileIODescriptor* fd, const char* path, uint32_t access,
                           FileIOOpenAction action, int mode) {
    if (path == nullptr) {
        errno = EFAULT;
        return FILEIO_ERROR;
    }
    VERIFY(action < std::size(actionFlags));
    access = ResolveLocks(access);
    FileIO_Invalidate(fd);
    FileIO_Init(fd, path);
    if (access & FILEIO_OPEN_ACCESS_LOCK_FILE) {
        const FileIOResult locked = FileIO_Lock(fd, access);
        if (locked != FILEIO_SUCCESS) {
            Release(fd);
            return locked;
        }
    }
    const int descriptor = OpenDescriptor(path, access, action, mode);
    if (descriptor == -1) {
        const FileIOResult result = Failure("open", path);
        Release(fd);
        return result;
    }
    if (access & FILEIO_OPEN_ACCESS_UNLINK && Posix_Unlink(path) == -1) {
        const FileIOResult result = Failure("unlink", path);
        const int error = errno;
        close(descriptor);
        errno = error;
        Release(fd);
        return result;
    }
    fd->access = access;
    fd->descriptor = descriptor;
    return FILEIO_SUCCESS;
}

FileIOResult FileIO_CreateRetry(FileIODescriptor* fd, const char* path, uint32_t access,
                                FileIOOpenAction action, int mode, uint32_t) {
    return FileIO_Create(fd, path, access, action, mode);
}

FileIOResult FileIO_Open(FileIODescriptor* fd, const char* path, uint32_t access,
                         FileIOOpenAction action) {
    return FileIO_OpenRetry(fd, path, access, action, 0);
}

FileIOResult FileIO_OpenRetry(FileIODescriptor* fd, const char* path, uint32_t access,
                              FileIOOpenAction action, uint32_t) {
    uint32_t sleptMs = 0;
    while (true) {
        const FileIOResult result = FileIO_Create(fd, path, access, action, 0600);
        if (result != FILEIO_ERROR || errno != ESTALE || sleptMs >= staleHandleMs) {
            return result;
        }
        Log("FILE:FileIOCreateRetry (%s) failed with ESTALE, retrying.\n", path);
        sleptMs += FileSleeper(stalePauseMs[0], stalePauseMs[1]);
    }
}

FileIOResult FileIO_Close(FileIODescriptor* fd) {
    const FileIOResult result = close(fd->descriptor) == 0 ? FILEIO_SUCCESS : FILEIO_ERROR;
    Release(fd);
    return result;
}

FileIOResult FileIO_CloseAndUnlink(FileIODescriptor* fd) {
    const int closeError = close(fd->descriptor) == 0 ? 0 : errno;
    // While the lock is still held: the next holder may put a file of its own under this name.
    const int unlinkError = File_UnlinkIfExists(fd->path);
    Release(fd);
    if (closeError == 0 && unlinkError == 0) {
        return FILEIO_SUCCESS;
    }
    errno = closeError != 0 ? closeError : unlinkError;
    return FILEIO_ERROR;
}

FileIOResult FileIO_Lock(FileIODescriptor* fd, uint32_t access) {
    access = ResolveLocks(access);
    if (access & FILEIO_OPEN_ACCESS_KERNEL_LOCK) {
        return FILEIO_LOCK_FAILED;  // the kernel grants it when the file is opened, or never
    }
    if (!(access & FILEIO_OPEN_ACCESS_LOCK_FILE)) {
        return FILEIO_SUCCESS;
    }
    const bool readOnly = !(access & FILEIO_OPEN_ACCESS_WRITE);
    int error = 0;
    fd->lock = FileLock_Lock(fd->path, readOnly, lockWaitMs, &error, nullptr);
    return fd->lock != nullptr ? FILEIO_SUCCESS : LockFailure(fd->path, error);
}

FileIOResult FileIO_Unlock(FileIODescriptor* fd) {
    FileLockToken* lock = std::exchange(fd->lock, nullptr);
    int error = 0;
    if (lock == nullptr || FileLock_Unlock(lock, &error, nullptr)) {
        return FILEIO_SUCCESS;
    }
    Warning("FILE: %s on '%s' failed: %s\n", "FileIO_Unlock", fd->path, Err_Errno2String(error));
    errno = error;
    return FILEIO_ERROR;
}

FileIODescriptor FileIO_CreateFDPosix(int descriptor, int openFlags) {
    FileIODescriptor fd;
    FileIO_Invalidate(&fd);
    fd.descriptor = descriptor;
    switch (openFlags & O_ACCMODE) {
        case O_WRONLY:
            fd.access = FILEIO_OPEN_ACCESS_WRITE;
            break;
        case O_RDWR:
            fd.access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
            break;
        default:
            fd.access = FILEIO_OPEN_ACCESS_READ;
    }
    if (openFlags & O_SYNC) {
        fd.access |= FILEIO_OPEN_ACCESS_SYNC;
    }
    if (openFlags & O_APPEND) {
        fd.access |= FILEIO_OPEN_ACCESS_APPEND;
    }
    if (openFlags & O_CLOEXEC) {
        fd.access |= FILEIO_OPEN_ACCESS_CLOSE_ON_EXEC;
    }
    return fd;
}

FileIOResult FileIO_CreateDeviceFileNoPrompt(FileIODescriptor* fd, const char* path,
                                             uint32_t access, FileIOOpenAction action, int mode,
                                             const char* deviceName) {
    constexpr int attempts = 4;
    FileIOResult result = FILEIO_EXISTS;
    for (int i = 0; i < attempts && result == FILEIO_EXISTS; i++) {
        result = FileIO_Create(fd, path, access, action, mode);
        if (i == 0 && result == FILEIO_EXISTS && !ChooseAction(deviceName, path, &action)) {
            return FILEIO_CANCELLED;
        }
    }
    return result;
}

int FileIO_PrivilegedPosixOpen(const char* path, int flags) {
    if (path == nullptr) {
        errno = EFAULT;
        return -1;
    }
    const SuperUser rights(true);
    return Posix_Open(path, flags | O_CLOEXEC, 0);
}

const char* FileIO_MsgError(FileIOResult result) {
    if (result == FILEIO_NOT_IMPLEMENTED) {
        NOT_IMPLEMENTED();
    }
    if (result >= std::size(resultTexts)) {
        Warning("%s: bad code %d\n", "FileIO_MsgError", result);
        return "@&!*@*@(msg.fileio.unknown)Unknown error";
    }
    return resultTexts[result];
}

const char* FileIO_ErrorEnglish(FileIOResult result) {
    return SplitMsgId(FileIO_MsgError(result)).english;
}
