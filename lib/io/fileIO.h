// Open files: the one way in which the library opens, reads and writes a file by its path.
//
// A FileIODescriptor lies in storage of the caller, who invalidates it before its first use and
// lets one thread at a time work with it. Opening fills it, closing empties it again. Positioned
// reads and writes (FileIO_Pread and its kin) may run on one descriptor from several threads.
//
// Whatever fails leaves errno as the failing system call set it.
#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>

struct FileLockToken;

// What became of an operation. The values are kept in other modules' error words.
enum FileIOResult : uint32_t {
    FILEIO_SUCCESS = 0,
    FILEIO_CANCELLED = 1,
    FILEIO_ERROR = 2,  // errno tells which
    FILEIO_EXISTS = 3,
    FILEIO_LOCK_FAILED = 4,
    FILEIO_END_OF_FILE = 5,
    FILEIO_NOT_FOUND = 6,
    FILEIO_NO_PERMISSION = 7,
    FILEIO_NAME_TOO_LONG = 8,
    FILEIO_FILE_TOO_LARGE = 9,
    FILEIO_NO_SPACE = 10,
    FILEIO_QUOTA_EXCEEDED = 11,
    FILEIO_NOT_IMPLEMENTED = 12,  // never returned
};

// How a file is opened: a set of bits.
enum FileIOOpenAccess : uint32_t {
    FILEIO_OPEN_ACCESS_READ = 0x1,
    FILEIO_OPEN_ACCESS_WRITE = 0x2,
    FILEIO_OPEN_ACCESS_SYNC = 0x4,         // a write returns when its data is on stable storage
    FILEIO_OPEN_ACCESS_UNLINK = 0x8,       // the name goes at once, the file with the descriptor
    FILEIO_OPEN_ACCESS_UNBUFFERED = 0x10,  // buffers, offsets and lengths must then be aligned
    // Others that ask for the lock are kept out: writers have it alone, readers share it. Taking it
    // may wait for 7 seconds.
    FILEIO_OPEN_ACCESS_LOCK = 0x20,
    FILEIO_OPEN_ACCESS_ASYNC = 0x40,  // for the I/O managers
    FILEIO_OPEN_ACCESS_NONBLOCK = 0x80,
    FILEIO_OPEN_ACCESS_PRIVILEGED = 0x100,  // opened with super-user rights
    // Only both together ask for an exclusive open, as of a device.
    FILEIO_OPEN_ACCESS_EXCLUSIVE_READ = 0x200,
    FILEIO_OPEN_ACCESS_EXCLUSIVE_WRITE = 0x400,
    FILEIO_OPEN_ACCESS_PRIVILEGED_IOCTL = 0x1000,  // for the I/O managers
    // Locks that the hypervisor kernel grants with the file. On Linux they do nothing.
    FILEIO_OPEN_ACCESS_MANDATORY_LOCK = 0x2000,
    FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK = 0x4000,
    FILEIO_OPEN_ACCESS_SHARED_LOCK = 0x8000,
    FILEIO_OPEN_ACCESS_OPTIMISTIC_LOCK = 0x400000,
    FILEIO_OPEN_ACCESS_APPEND = 0x20000,
    FILEIO_OPEN_ACCESS_NOFOLLOW = 0x40000,  // refuses a symbolic link
    // What LOCK and MANDATORY_LOCK have become in the bits of an open descriptor.
    FILEIO_OPEN_ACCESS_LOCK_FILE = 0x100000,
    FILEIO_OPEN_ACCESS_KERNEL_LOCK = 0x200000,
    FILEIO_OPEN_ACCESS_CLOSE_ON_EXEC = 0x800000,
};

enum FileIOOpenAction : uint32_t {
    FILEIO_OPEN = 0,             // the file must exist
    FILEIO_OPEN_TRUNCATE = 1,    // the same, and loses its contents
    FILEIO_OPEN_CREATE = 2,      // created when missing
    FILEIO_OPEN_CREATE_NEW = 3,  // the file must not exist
    FILEIO_OPEN_REPLACE = 4,     // created when missing, else loses its contents
};

struct FileIODescriptor {
    int32_t descriptor;   // -1 while no file is open
    uint32_t access;      // the bits it was opened with
    char* path;           // as given when it was opened; NULL when unknown
    FileLockToken* lock;  // held until the file is closed, or NULL
};

// For FileIO_Access, and 0 for mere existence.
enum FileIOAccessMode : uint32_t {
    FILEIO_ACCESS_READ = 0x1,
    FILEIO_ACCESS_WRITE = 0x2,
    FILEIO_ACCESS_EXECUTE = 0x4,
    FILEIO_ACCESS_EXISTS = 0x8,
};

extern "C" {

// --- Opening and closing

void FileIO_Invalidate(FileIODescriptor* fd);
bool FileIO_IsValid(const FileIODescriptor* fd);
// The path as it was given; it belongs to the descriptor.
const char* FileIO_Filename(const FileIODescriptor* fd);
uint32_t FileIO_GetFlags(const FileIODescriptor* fd);

// Opens the file, creating it with the permissions `mode` where the action allows. After a failure
// the descriptor is invalid and no lock is left. The last argument of the second has no effect.
FileIOResult FileIO_Create(FileIODescriptor* fd, const char* path, uint32_t access,
                           FileIOOpenAction action, int mode);
FileIOResult FileIO_CreateRetry(FileIODescriptor* fd, const char* path, uint32_t access,
                                FileIOOpenAction action, int mode, uint32_t ignored);

// The same for files that only their owner may use, trying again for about 3 seconds while a
// network file system reports a stale handle. The last argument of the second has no effect.
FileIOResult FileIO_Open(FileIODescriptor* fd, const char* path, uint32_t access,
                         FileIOOpenAction action);
FileIOResult FileIO_OpenRetry(FileIODescriptor* fd, const char* path, uint32_t access,
                              FileIOOpenAction action, uint32_t ignored);

// The descriptor is invalid afterwards, also when closing failed: data may then be lost.
FileIOResult FileIO_Close(FileIODescriptor* fd);
// The same, and the file goes.
FileIOResult FileIO_CloseAndUnlink(FileIODescriptor* fd);

// For callers that fill in a descriptor themselves. Init keeps a copy of the path, Cleanup frees
// it; Lock takes the lock that `access` asks for on that path, Unlock gives it back.
void FileIO_Init(FileIODescriptor* fd, const char* path);
void FileIO_Cleanup(FileIODescriptor* fd);
FileIOResult FileIO_Lock(FileIODescriptor* fd, uint32_t access);
FileIOResult FileIO_Unlock(FileIODescriptor* fd);
// An open file of the caller's, without path or lock; `openFlags` as it was given to open().
FileIODescriptor FileIO_CreateFDPosix(int descriptor, int openFlags);

// The output file of a virtual device. Whether an existing one is replaced, continued or left alone
// is answered by the setting "answer.msg.<device>.file.open": "replace", "append" or "cancel".
FileIOResult FileIO_CreateDeviceFileNoPrompt(FileIODescriptor* fd, const char* path,
                                             uint32_t access, FileIOOpenAction action, int mode,
                                             const char* deviceName);

// As open(), with super-user rights when the process may take them. Never creates a file.
int FileIO_PrivilegedPosixOpen(const char* path, int flags);

// The constant text of a result: as a message-id text (system/msgId.h), and in English alone.
const char* FileIO_MsgError(FileIOResult result);
const char* FileIO_ErrorEnglish(FileIOResult result);

// --- Reading and writing
//
// The number of bytes transferred goes to `actual`, which may be NULL, also after a failure. Less
// than asked for is always one: FILEIO_END_OF_FILE for reads. A request, the sum of all its
// entries, has less than 2^31 bytes; `total` is that sum.

// At the current position.
FileIOResult FileIO_Read(const FileIODescriptor* fd, void* buffer, size_t length, size_t* actual);
FileIOResult FileIO_Write(const FileIODescriptor* fd, const void* buffer, size_t length,
                          size_t* actual);
FileIOResult FileIO_Readv(const FileIODescriptor* fd, const struct iovec* entries, int count,
                          size_t total, size_t* actual);
FileIOResult FileIO_Writev(const FileIODescriptor* fd, const struct iovec* entries, int count,
                           size_t total, size_t* actual);

// At `offset`; the current position stays.
FileIOResult FileIO_Pread(const FileIODescriptor* fd, void* buffer, size_t length, uint64_t offset);
FileIOResult FileIO_Pwrite(const FileIODescriptor* fd, const void* buffer, size_t length,
                           uint64_t offset);
FileIOResult FileIO_Preadv(const FileIODescriptor* fd, const struct iovec* entries, int count,
                           uint64_t offset, size_t total, size_t* actual);
FileIOResult FileIO_Pwritev(const FileIODescriptor* fd, const struct iovec* entries, int count,
                            uint64_t offset, size_t total, size_t* actual);

// Reads the "filePosix.coalesce" settings now instead of at the first vectored request. They hold
// for the life of the process.
void FileIO_OptionalSafeInitialize();

// As lseek(): the new position, or -1.
int64_t FileIO_Seek(const FileIODescriptor* fd, int64_t offset, int whence);
bool FileIO_Truncate(const FileIODescriptor* fd, uint64_t length);
// Returns when everything written is on stable storage.
FileIOResult FileIO_Sync(const FileIODescriptor* fd);

// --- Facts about a file

// The length, and the space that the file takes, in bytes. Either pointer may be NULL.
FileIOResult FileIO_GetAllocSize(const FileIODescriptor* fd, uint64_t* logicalSize,
                                 uint64_t* allocatedSize);
FileIOResult FileIO_GetAllocSizeByPath(const char* path, uint64_t* logicalSize,
                                       uint64_t* allocatedSize);
// -1 after a failure.
int64_t FileIO_GetSize(const FileIODescriptor* fd);
int64_t FileIO_GetSizeByPath(const char* path);
int64_t FileIO_GetModTime(const FileIODescriptor* fd);  // in seconds since 1970

// Reserves space for the first `size` bytes; the length stays. Fails with EINVAL when the file
// takes more already.
bool FileIO_SetAllocSize(const FileIODescriptor* fd, uint64_t size);
// Always FALSE.
bool FileIO_SupportsPrealloc(const char* path, bool flag);
// Whether the file system lets this file grow to `size` bytes.
bool FileIO_SupportsFileSize(const FileIODescriptor* fd, uint64_t size);

// Whether the process may use the file in all the ways given, by its real user.
FileIOResult FileIO_Access(const char* path, uint32_t mode);

// A stream over a copy of the POSIX descriptor, which shares its position, or NULL. The caller
// closes both the stream and the file. `textMode` has no effect.
FILE* FileIO_DescriptorToStream(const FileIODescriptor* fd, bool textMode);

// --- Replacing a file as a whole
//
// The new contents are written into a companion file, which then takes the place of the old one, so
// that readers see either the old contents or the new:
//     FileIO_AtomicTempFile(&file, &temporary); ...; FileIO_AtomicUpdate(&temporary, &file);

// The name of the companion, new and freed by the caller, or NULL.
char* FileIO_AtomicTempPath(const char* path);
// Creates and opens the companion with the owner and permissions of the open file.
FileIOResult FileIO_AtomicTempFile(FileIODescriptor* fileFD, FileIODescriptor* tempFD);
// 1: `currFD` now has the new contents. 0: failed, nothing changed. -1: this file system can't swap
// files and `renameIfSwapUnsupported` was FALSE. `newFD` may still be open afterwards, also after a
// success (it then holds the old contents): callers close and unlink it when it is valid.
int FileIO_AtomicUpdateEx(FileIODescriptor* newFD, FileIODescriptor* currFD,
                          bool renameIfSwapUnsupported);
// The same with the rename allowed: TRUE when replaced.
bool FileIO_AtomicUpdate(FileIODescriptor* newFD, FileIODescriptor* currFD);
}
