/*
 * Takes, gives back and queries advisory locks, each known by a normalized path with the lock
 * suffix appended. Whether the file supports mandatory locks decides the way: either the kernel
 * locks a lock file that stays open, or FileLockJoin puts a member file into a lock folder. The
 * token of a granted lock records which way was taken, and unlocking goes by the token instead of
 * asking again. Errors travel as errno values until FileLockReport hands them to the caller.
 */
#include "io/fileLock.h"

#include <errno.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileInt.h"
#include "io/fileLockInt.h"
#include "io/filePath.h"
#include "system/err.h"
#include "system/msgList.h"

namespace {

constexpr uint32_t tokenSignature = 0x4B434C46;  // "FLCK"

}  // namespace

struct FileLockToken {
    uint32_t signature = tokenSignature;
    std::string path;
    // Of a lock folder: the own member; empty for a shared lock that needs none.
    std::string memberPath;
    // Open while the kernel locks it; invalid for a lock folder.
    FileIODescriptor lockFile;
};

namespace {

// The same for every way to name the file, so that all ways lead to one lock; empty when the folder
// can't be told.
std::string NormalizedPath(const char* path) {
    char* folder;
    char* name;
    File_GetPathName(path, &folder, &name);
    const Owned<char> ownedFolder(folder);
    const Owned<char> ownedName(name);
    // A file in the root, such as "/a", can come back with an empty folder, just as the bare name
    // "a" does. Only the first belongs under "/".
    const bool inRoot = *folder == '\0' && File_IsFullPath(path);
    const Owned<char> fullFolder(File_FullPath(inRoot ? "/" : folder));
    // Only the folder was resolved, since the file needn't exist; the name is added as it is. The
    // temporary owner lives until the returned string has copied the text.
    return fullFolder == nullptr ? "" : Owned<char>(File_PathJoin(fullFolder.get(), name)).get();
}

// --- Lock files, which the hypervisor kernel locks

int LockFile(const std::string& lockPath, bool exclusive, uint32_t maximumWaitMs,
             FileIODescriptor* file) {
    const FileLockPatience patience(maximumWaitMs);
    const uint32_t access = FILEIO_OPEN_ACCESS_MANDATORY_LOCK |
                            (exclusive ? FILEIO_OPEN_ACCESS_WRITE : FILEIO_OPEN_ACCESS_READ);
    while (true) {
        // The open itself takes the lock, so there is no gap between creating the file and locking
        // it. With a maximum wait of 0 the first refusal already ends in EAGAIN, because Pause
        // gives up before it sleeps.
        switch (FileIO_Create(file, lockPath.c_str(), access, FILEIO_OPEN_CREATE, 0600)) {
            case FILEIO_SUCCESS:
                return 0;
            case FILEIO_LOCK_FAILED:
                if (!patience.Pause()) {
                    return EAGAIN;
                }
                break;
            default:
                return errno;
        }
    }
}

int UnlockFile(FileIODescriptor* file) {
    // Whoever waited may have the file already: then it stays.
    const bool removed = FileIO_CloseAndUnlink(file) == FILEIO_SUCCESS;
    return removed || errno == EBUSY || errno == ENOENT ? 0 : errno;
}

int IsFileLocked(const std::string& lockPath, bool* isLocked) {
    FileIODescriptor file;
    constexpr uint32_t access =
        FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MANDATORY_LOCK;
    // Asks for write access so that a shared lock refuses it as well, and doesn't create the file.
    // A success means that the probe holds the lock itself, so it has to be closed at once.
    const FileIOResult result = FileIO_Create(&file, lockPath.c_str(), access, FILEIO_OPEN, 0644);
    *isLocked = result == FILEIO_LOCK_FAILED;
    if (result == FILEIO_SUCCESS) {
        FileIO_Close(&file);
    }
    return result == FILEIO_SUCCESS || result == FILEIO_LOCK_FAILED || result == FILEIO_NOT_FOUND
               ? 0
               : errno;
}

// --- Lock folders

int IsFolderLocked(const std::string& lockPath, bool* isLocked) {
    std::vector<Owned<char>> names;
    // A missing folder is no error and leaves the list empty, hence unlocked. Only names with 'M'
    // count below: a locker that is still choosing its number doesn't, one that waits with its
    // member in place does.
    const int error = FileReadNames(lockPath.c_str(), &names) || errno == ENOENT ? 0 : errno;
    *isLocked = error == 0 && std::any_of(names.begin(), names.end(),
                                          [](const auto& name) { return name.get()[0] == 'M'; });
    return error;
}

}  // namespace

bool FileLockReport(int error, int* errorOut, MsgList** messages) {
    if (errorOut != nullptr) {
        *errorOut = error;
    }
    if (error != 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.fileLock.posix)A file locking error (%d) has occurred: %s.",
                       error, Err_Errno2String(error));
    }
    return error == 0;
}

FileLockToken* FileLock_Lock(const char* path, bool readOnly, uint32_t msecMaxWaitTime, int* error,
                             MsgList** messages) {
    auto token = std::make_unique<FileLockToken>();
    token->path = NormalizedPath(path);
    // FileLock_Unlock tells the two kinds of lock apart by this descriptor, so it must be invalid
    // unless LockFile opens it.
    FileIO_Invalidate(&token->lockFile);
    const std::string lockPath = token->path + fileLockSuffix;
    int lockError = EINVAL;
    if (!token->path.empty()) {
        lockError = File_SupportsMandatoryLock(token->path.c_str())
                        ? LockFile(lockPath, !readOnly, msecMaxWaitTime, &token->lockFile)
                        : FileLockJoin(lockPath, !readOnly, msecMaxWaitTime, &token->memberPath);
    }
    // The token leaves its owner only after a success; otherwise it is freed here.
    return FileLockReport(lockError, error, messages) ? token.release() : nullptr;
}

bool FileLock_Unlock(FileLockToken* token, int* error, MsgList** messages) {
    VERIFY(token->signature == tokenSignature);
    // Owns the token from here on, so it is freed after a failed unlock too.
    const std::unique_ptr<FileLockToken> owned(token);
    int unlockError = 0;
    if (FileIO_IsValid(&token->lockFile)) {
        unlockError = UnlockFile(&token->lockFile);
    } else if (!token->memberPath.empty()) {
        // The member goes first, as the folder can only be removed when it is empty. A shared lock
        // without a member has neither branch to take and succeeds.
        unlockError = FileDeletion(token->memberPath.c_str(), false);
        FileRemoveDirectory((token->path + fileLockSuffix).c_str());  // unless others are in there
    }
    return FileLockReport(unlockError, error, messages);
}

bool FileLock_IsLocked(const char* path, int* error, MsgList** messages) {
    const std::string normalized = NormalizedPath(path);
    const std::string lockPath = normalized + fileLockSuffix;
    bool isLocked = false;
    int queryError = EINVAL;
    if (!normalized.empty()) {
        queryError = File_SupportsMandatoryLock(normalized.c_str())
                         ? IsFileLocked(lockPath, &isLocked)
                         : IsFolderLocked(lockPath, &isLocked);
    }
    FileLockReport(queryError, error, messages);
    // FALSE after a failure as well; only the error tells that from an unlocked file.
    return isLocked;
}

char* FileLock_TokenPathName(const FileLockToken* token) {
    return UtilSafeStrdup0(token->path.c_str());
}
