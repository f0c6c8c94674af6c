#include "io/fileCopy.h"

#include <errno.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdarg>
#include <string>
#include <utility>
#include <vector>

#include "base/owned.h"
#include "base/unicode.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileInt.h"
#include "system/err.h"
#include "system/msg.h"
#include "system/posix.h"

namespace {

bool Fail(const char* idFormat, ...) QUELLIXER_PRINTF(1, 2);

// Tells the user, and leaves errno to the caller.
bool Fail(const char* idFormat, ...) {
    const int error = errno;
    va_list arguments;
    va_start(arguments, idFormat);
    Msg_VAppend(idFormat, arguments);
    va_end(arguments);
    errno = error;
    return false;
}

// What makes two paths one file.
std::pair<dev_t, ino_t> Identity(const struct stat& status) {
    return {status.st_dev, status.st_ino};
}

// Opening the destination would empty it, so that this has to be known before.
bool CanCopy(const FileIODescriptor* src, const char* dstName) {
    struct stat source;
    if (fstat(src->descriptor, &source) != 0) {
        return false;
    }
    struct stat destination;
    const bool same =
        Posix_Stat(dstName, &destination) == 0 && Identity(source) == Identity(destination);
    errno = same ? EEXIST : EISDIR;
    return !same && !S_ISDIR(source.st_mode);
}

// --- Trees

// A tree copied into itself would never end, and one moved into itself would be lost.
bool LiesApart(const char* srcDir, const char* dstDir) {
    const Owned<char> src(File_FullPath(srcDir));
    const Owned<char> dst(File_FullPath(dstDir));
    if (src == nullptr || dst == nullptr) {
        return false;
    }
    const std::string outer = std::string(Owned<char>(File_StripSlashes(src.get())).get()) + "/";
    if (!(std::string(dst.get()) + "/").starts_with(outer)) {
        return true;
    }
    errno = EINVAL;
    return Fail(
        "@&!*@*@(msg.File.CopyTree.dest.insideSource)Destination path '%s' lies inside the source "
        "path '%s'.\n\n",
        dstDir, srcDir);
}

class TreeCopy {
public:
    TreeCopy(bool overwriteExisting, bool followSymlinks)
        : mOverwrite(overwriteExisting), mFollow(followSymlinks) {}

    // FALSE with errno when the path isn't a folder.
    bool Enter(const char* folder);
    bool CopyContent(const char* src, const char* dst);

private:
    bool CopyEntry(const char* src, const char* dst);

    bool mOverwrite;
    bool mFollow;
    // The folders above the present one, and the destination: a link back to one of them would
    // never come to an end.
    std::vector<std::pair<dev_t, ino_t>> mEntered;
};

bool TreeCopy::Enter(const char* folder) {
    struct stat status;
    if (Posix_Stat(folder, &status) != 0) {
        return false;
    }
    const auto identity = Identity(status);
    const bool entered = std::find(mEntered.begin(), mEntered.end(), identity) != mEntered.end();
    errno = entered ? ELOOP : ENOTDIR;
    if (entered || !S_ISDIR(status.st_mode)) {
        return false;
    }
    mEntered.push_back(identity);
    return true;
}

bool TreeCopy::CopyContent(const char* src, const char* dst) {
    std::vector<std::string> names;
    if (!FileReadRawNames(src, &names)) {
        return Fail(
            "@&!*@*@(msg.File.CopyTree.walk.failure)Unable to access '%s' when copying files.\n\n",
            src);
    }
    File_EnsureDirectory(dst);
    return std::all_of(names.begin(), names.end(), [&](const std::string& name) {
        return CopyEntry(Owned<char>(File_PathJoin(src, name.c_str())).get(),
                         Owned<char>(File_PathJoin(dst, name.c_str())).get());
    });
}

bool TreeCopy::CopyEntry(const char* src, const char* dst) {
    struct stat status;
    if ((mFollow ? Posix_Stat(src, &status) : Posix_Lstat(src, &status)) != 0) {
        return Fail(
            "@&!*@*@(msg.File.CopyTree.stat.failure)Unable to get information on '%s' when copying "
            "files.\n\n",
            src);
    }
    if (S_ISLNK(status.st_mode)) {
        const Owned<char> text(Posix_ReadLink(src));
        return (text != nullptr && Posix_Symlink(text.get(), dst) == 0) ||
               Fail(
                   "@&!*@*@(msg.File.CopyTree.symlink.failure)Unable to symlink '%s' to '%s': "
                   "%s\n\n",
                   text == nullptr ? src : text.get(), dst, Err_ErrString());
    }
    bool copied = false;
    if (S_ISDIR(status.st_mode)) {
        if (Enter(src)) {
            copied = CopyContent(src, dst);
            mEntered.pop_back();
            return copied;
        }
    } else if (S_ISREG(status.st_mode)) {
        copied = File_Copy(src, dst, mOverwrite);
    } else {
        errno = EOPNOTSUPP;  // a pipe would wait for its other end
    }
    return copied ||
           Fail("@&!*@*@(msg.File.CopyTree.copy.failure)Unable to copy '%s' to '%s': %s\n\n", src,
                dst, Err_ErrString());
}

// Creates the missing destination of a tree that couldn't be renamed, when there is room for it.
bool PrepareDestination(const char* srcDir, const char* dstDir) {
    if (!File_CreateDirectoryHierarchy(dstDir, nullptr)) {
        return Fail("@&!*@*@(msg.File.MoveTree.dst.couldntCreate)Could not create '%s'.\n\n",
                    dstDir);
    }
    const int64_t size = File_GetSizeEx(srcDir);
    if (size <= 0 || static_cast<uint64_t>(size) <= File_GetFreeSpace(dstDir, true)) {
        return true;
    }
    File_DeleteEmptyDirectory(dstDir);
    errno = ENOSPC;
    const Owned<char> text(Msg_FormatSizeInBytes(size));
    return Fail(
        "@&!*@*@(msg.File.MoveTree.dest.insufficientSpace)There is not enough space in the file "
        "system to move the directory tree. Free %s and try again.",
        text.get());
}

}  // namespace

bool File_CopyFromFdToFd(FileIODescriptor* src, FileIODescriptor* dst) {
    std::vector<char> buffer(65536);
    while (true) {
        size_t length;
        const FileIOResult read = FileIO_Read(src, buffer.data(), buffer.size(), &length);
        if (read != FILEIO_SUCCESS && read != FILEIO_END_OF_FILE) {
            return Fail("@&!*@*@(msg.File.CopyFromFdToFd.read.failure)Read error: %s.\n\n",
                        FileIO_MsgError(read));
        }
        const FileIOResult written = FileIO_Write(dst, buffer.data(), length, nullptr);
        if (written != FILEIO_SUCCESS) {
            return Fail("@&!*@*@(msg.File.CopyFromFdToFd.write.failure)Write error: %s.\n\n",
                        FileIO_MsgError(written));
        }
        if (read == FILEIO_END_OF_FILE) {
            return true;
        }
    }
}

bool File_CopyFromFd(const char* dstName, bool overwriteExisting, FileIODescriptor* src) {
    constexpr char createFailure[] =
        "@&!*@*@(msg.File.CopyFromFdToName.create.failure)Unable to create a new '%s' file: "
        "%s.\n\n";
    if (!CanCopy(src, dstName)) {
        return Fail(createFailure, dstName, Err_ErrString());
    }
    FileIODescriptor dst;
    FileIO_Invalidate(&dst);
    const FileIOResult created =
        FileIO_Open(&dst, dstName, FILEIO_OPEN_ACCESS_WRITE,
                    overwriteExisting ? FILEIO_OPEN_REPLACE : FILEIO_OPEN_CREATE_NEW);
    if (created != FILEIO_SUCCESS) {
        return Fail(createFailure, dstName, FileIO_MsgError(created));
    }
    bool copied = File_CopyFromFdToFd(src, &dst);
    int error = errno;
    if (FileIO_Close(&dst) != FILEIO_SUCCESS) {
        Fail(
            "@&!*@*@(msg.File.CopyFromFdToName.close.failure)Unable to close the '%s' file: "
            "%s.\n\n",
            dstName, Err_ErrString());
        error = copied ? errno : error;
        copied = false;
    }
    if (!copied) {
        File_Unlink(dstName);
        errno = error;
    }
    return copied;
}

bool File_Copy(const char* src, const char* dst, bool overwriteExisting) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    const FileIOResult opened = FileIO_Open(&file, src, FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN);
    if (opened != FILEIO_SUCCESS) {
        return Fail(
            "@&!*@*@(msg.File.Copy.open.failure)Unable to open the '%s' file for read access: "
            "%s.\n\n",
            src, FileIO_MsgError(opened));
    }
    const bool copied = File_CopyFromFd(dst, overwriteExisting, &file);
    const int error = errno;
    if (FileIO_Close(&file) != FILEIO_SUCCESS) {
        Fail("@&!*@*@(msg.File.Copy.close.failure)Unable to close the '%s' file: %s.\n\n", src,
             Err_ErrString());
        errno = copied ? errno : error;
        return false;
    }
    errno = error;
    return copied;
}

bool File_CopyTree(const char* srcDir, const char* dstDir, bool overwriteExisting,
                   bool followSymlinks) {
    TreeCopy copy(overwriteExisting, followSymlinks);
    if (!copy.Enter(srcDir)) {
        return Fail(
            "@&!*@*@(msg.File.CopyTree.source.notDirectory)Source path '%s' is not a directory.",
            srcDir);
    }
    if (!File_IsDirectory(dstDir)) {
        return Fail(
            "@&!*@*@(msg.File.CopyTree.dest.notDirectory)Destination path '%s' is not a directory.",
            dstDir);
    }
    return LiesApart(srcDir, dstDir) && copy.Enter(dstDir) && copy.CopyContent(srcDir, dstDir);
}

bool File_Move(const char* from, const char* to, bool* asRename) {
    const bool renamed = File_Rename(from, to) == 0;
    if (asRename != nullptr) {
        *asRename = renamed;
    }
    if (!renamed) {
        if (!File_Copy(from, to, true)) {
            return false;
        }
        File_Unlink(from);
    }
    errno = 0;
    return true;
}

bool File_MoveTree(const char* srcDir, const char* dstDir, bool overwriteExisting, bool* asMove) {
    if (asMove != nullptr) {
        *asMove = false;
    }
    if (!File_IsDirectory(srcDir)) {
        return Fail(
            "@&!*@*@(msg.File.MoveTree.source.notDirectory)Source path '%s' is not a directory.",
            srcDir);
    }
    if (File_Rename(srcDir, dstDir) == 0) {
        if (asMove != nullptr) {
            *asMove = true;
        }
        return true;
    }
    if (!LiesApart(srcDir, dstDir)) {
        return false;
    }
    FileAttributeData attributes;
    const int error = FileAttributes(dstDir, &attributes);
    if (error != 0 && error != ENOENT) {
        return Fail("@&!*@*@(msg.File.MoveTree.statFailed)%d:Failed to stat destination '%s'.\n\n",
                    error, dstDir);
    }
    if (error == 0 && attributes.type != FileType::Directory) {
        errno = ENOTDIR;
        return Fail(
            "@&!*@*@(msg.File.MoveTree.dest.notDirectory)The destination path '%s' is not a "
            "directory.\n\n",
            dstDir);
    }
    const bool isNew = error == ENOENT;
    if (isNew && !PrepareDestination(srcDir, dstDir)) {
        return false;
    }
    if (!File_CopyTree(srcDir, dstDir, overwriteExisting, false)) {
        Fail(
            "@&!*@*@(msg.File.MoveTree.copyFailed)Could not rename and failed to copy source "
            "directory '%s'.\n\n",
            srcDir);
        const int copyError = errno;
        if (isNew) {
            File_DeleteDirectoryTree(dstDir);
        }
        errno = copyError;
        return false;
    }
    if (!File_DeleteDirectoryTree(srcDir)) {
        Fail(
            "@&!*@*@(msg.File.MoveTree.cleanupFailed)Forced to copy '%s' into '%s' but unable to "
            "remove source directory.\n\n",
            srcDir, dstDir);
    }
    return true;
}

bool File_Replace(const char* oldFile, const char* newFile) {
    if (oldFile == nullptr || newFile == nullptr) {
        errno = EFAULT;
        return false;
    }
    for (const char* name : {newFile, oldFile}) {
        if (!Unicode_CanGetBytesWithEncoding(name, STRING_ENCODING_DEFAULT)) {
            errno = ERANGE;
            return Fail(
                "@&!*@*@(msg.filePosix.replaceConversionFailed)Failed to convert file path \"%s\" "
                "to current encoding\n",
                name);
        }
    }
    struct stat status;
    if (Posix_Stat(oldFile, &status) == 0 && Posix_Chmod(newFile, status.st_mode & 07777) != 0) {
        return Fail(
            "@&!*@*@(msg.filePosix.replaceChmodFailed)Failed to duplicate file permissions from "
            "\"%s\" to \"%s\": %s\n",
            oldFile, newFile, Err_ErrString());
    }
    if (Posix_Rename(newFile, oldFile) != 0) {
        return Fail(
            "@&!*@*@(msg.filePosix.replaceRenameFailed)Failed to rename \"%s\" to \"%s\": %s\n",
            newFile, oldFile, Err_ErrString());
    }
    errno = 0;
    return true;
}
