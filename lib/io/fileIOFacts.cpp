// Sizes, allocation, times and access rights of files, and what else isn't reading or writing.
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/hostType.h"
#include "io/fileIO.h"
#include "io/fileIOInt.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"

namespace {

// Answers questions about files and changes their length, reserved space or position, mostly with
// a single system call whose outcome becomes a FileIOResult, a bool or -1. The size queries, by
// descriptor or by path, all pass one stat result through StoreSizes and so agree in their units.
// The check for a supported size asks the kernel on one kind of host and tries a seek on the
// other. Nothing is kept between calls.
constexpr uint64_t blockUnit = 512;  // of st_blocks, whatever the file system's blocks are

// Either pointer may be null when the caller wants just the other size. With st_blocks at 8 the
// allocated size is 4096, even if the file holds a single byte.
FileIOResult StoreSizes(const struct stat& status, uint64_t* logicalSize, uint64_t* allocatedSize) {
    if (logicalSize != nullptr) {
        *logicalSize = status.st_size;
    }
    if (allocatedSize != nullptr) {
        *allocatedSize = status.st_blocks * blockUnit;
    }
    return FILEIO_SUCCESS;
}

// The kernel knows the limit of its cluster file system.
bool KernelSupportsFileSize(int descriptor, uint64_t size) {
    uint64_t maximum = 0;
    if (Kernel_Ioctl(descriptor, IOCTLCMD_GARN_GET_MAX_FILE_SIZE, &maximum) == -1) {
        Log("FILE: %s: Could not get max file size for fd: %d, error: %s\n",
            "FileIO_SupportsFileSize", descriptor, Err_ErrString());
        // A limit that can't be learned counts as unsupported, not as unlimited.
        return false;
    }
    return size <= maximum;
}

// Linux refuses to seek beyond what the file system can address.
bool CanSeekTo(int descriptor, uint64_t size) {
    // The probe moves the real file position, so it is saved here and put back at the end. Nothing
    // else may read or write at the current position of this open file meanwhile.
    const off_t position = lseek(descriptor, 0, SEEK_CUR);
    if (position == -1 || lseek(descriptor, static_cast<off_t>(size), SEEK_SET) == -1) {
        return false;
    }
    return lseek(descriptor, position, SEEK_SET) != -1;
}

}  // namespace

int64_t FileIO_Seek(const FileIODescriptor* fd, int64_t offset, int whence) {
    return lseek(fd->descriptor, offset, whence);
}

bool FileIO_Truncate(const FileIODescriptor* fd, uint64_t length) {
    return ftruncate(fd->descriptor, static_cast<off_t>(length)) == 0;
}

FileIOResult FileIO_Sync(const FileIODescriptor* fd) {
    return fsync(fd->descriptor) == 0 ? FILEIO_SUCCESS : FILEIO_ERROR;
}

FileIOResult FileIO_GetAllocSize(const FileIODescriptor* fd, uint64_t* logicalSize,
                                 uint64_t* allocatedSize) {
    struct stat status;
    return fstat(fd->descriptor, &status) == 0 ? StoreSizes(status, logicalSize, allocatedSize)
                                               : FileIOErrno2Result(errno);
}

FileIOResult FileIO_GetAllocSizeByPath(const char* path, uint64_t* logicalSize,
                                       uint64_t* allocatedSize) {
    struct stat status;
    return Posix_Stat(path, &status) == 0 ? StoreSizes(status, logicalSize, allocatedSize)
                                          : FileIOErrno2Result(errno);
}

int64_t FileIO_GetSize(const FileIODescriptor* fd) {
    uint64_t size;
    // Both arms have the type uint64_t, so -1 becomes the largest unsigned value and turns back
    // into -1 on return.
    return FileIO_GetAllocSize(fd, &size, nullptr) == FILEIO_SUCCESS ? size : -1;
}

int64_t FileIO_GetSizeByPath(const char* path) {
    uint64_t size;
    return FileIO_GetAllocSizeByPath(path, &size, nullptr) == FILEIO_SUCCESS ? size : -1;
}

int64_t FileIO_GetModTime(const FileIODescriptor* fd) {
    struct stat status;
    return fstat(fd->descriptor, &status) == 0 ? status.st_mtime : -1;
}

bool FileIO_SetAllocSize(const FileIODescriptor* fd, uint64_t size) {
    uint64_t allocated;
    if (FileIO_GetAllocSize(fd, nullptr, &allocated) != FILEIO_SUCCESS) {
        return false;
    }
    // Space is only ever added: with 8192 bytes allocated, a request for 4096 fails with EINVAL. A
    // size of 0 gets past this only when nothing is allocated, and then skips fallocate, which
    // refuses a length of 0.
    if (allocated > size) {
        errno = EINVAL;
        return false;
    }
    // From the start: a file with holes has its space anywhere, not before `allocated`.
    return size == 0 ||
           fallocate(fd->descriptor, FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(size)) == 0;
}

bool FileIO_SupportsPrealloc(const char*, bool) {
    return false;
}

bool FileIO_SupportsFileSize(const FileIODescriptor* fd, uint64_t size) {
    return HostType_OSIsMlb() ? KernelSupportsFileSize(fd->descriptor, size)
                              : CanSeekTo(fd->descriptor, size);
}

FileIOResult FileIO_Access(const char* path, uint32_t mode) {
    if (path == nullptr) {
        errno = EFAULT;
        return FILEIO_ERROR;
    }
    // With none of the three flags the value is 0, which is F_OK, and only existence is tested.
    const int ways = (mode & FILEIO_ACCESS_READ ? R_OK : 0) |
                     (mode & FILEIO_ACCESS_WRITE ? W_OK : 0) |
                     (mode & FILEIO_ACCESS_EXECUTE ? X_OK : 0);
    return Posix_Access(path, ways) == 0 ? FILEIO_SUCCESS : FILEIO_ERROR;
}

FILE* FileIO_DescriptorToStream(const FileIODescriptor* fd, bool) {
    const bool read = fd->access & FILEIO_OPEN_ACCESS_READ;
    const bool write = fd->access & FILEIO_OPEN_ACCESS_WRITE;
    // The stream owns a duplicate, so fclose leaves the caller's descriptor open. Both still share
    // one file position.
    const int copy = fcntl(fd->descriptor, F_DUPFD_CLOEXEC, 0);
    if (copy == -1) {
        return nullptr;
    }
    // Unlike fopen, fdopen doesn't truncate the file for "w".
    FILE* stream = fdopen(copy, read && write ? "r+" : write ? "w" : "r");
    if (stream == nullptr) {
        // close may overwrite errno, and the caller should see why fdopen failed.
        const int error = errno;
        close(copy);
        errno = error;
    }
    return stream;
}
