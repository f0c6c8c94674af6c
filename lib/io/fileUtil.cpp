// What a path names, its size, and removing and renaming it.
#include <errno.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/random.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileInt.h"
#include "platform/log.h"
#include "system/posix.h"
#include "system/timeUtil.h"
#include "system/utilSleep.h"

namespace {

constexpr uint32_t busyPauseMs = 300;

// Hands an error to callers in both ways, as the result and in errno, so that the two agree. With
// 0 it clears errno.
int Returned(int error) {
    errno = error;
    return error;
}

// Nothing may run between the system call and this one, or errno could already be another's.
int ErrorOf(int result) {
    return result == 0 ? 0 : errno;
}

FileType TypeOf(mode_t mode) {
    switch (mode & S_IFMT) {
        case S_IFREG:
            return FileType::Regular;
        case S_IFDIR:
            return FileType::Directory;
        case S_IFBLK:
            return FileType::BlockDevice;
        case S_IFCHR:
            return FileType::CharDevice;
        // Needs a mode from lstat, since stat reports what the link leads to.
        case S_IFLNK:
            return FileType::SymLink;
        default:
            return FileType::Other;
    }
}

// A path that doesn't exist or can't be examined has no type, so the answer is false.
bool IsType(const char* path, FileType type) {
    FileAttributeData attributes;
    return FileAttributes(path, &attributes) == 0 && attributes.type == type;
}

void SleepMs(uint32_t ms) {
    // Widened before multiplying: in 32 bits the product would overflow above 4294967 ms.
    Util_Usleep(int64_t{ms} * 1000);
}

// The text of a link counts from the folder that holds the link.
std::string LinkTarget(const char* link, const char* text) {
    if (File_IsFullPath(text)) {
        return text;
    }
    char* folder;
    File_SplitName(link, nullptr, &folder, nullptr);
    // No slash is added here, so the folder part must come with its own: link "/a/b" with text "c"
    // means "/a/c".
    return std::string(Owned<char>(folder).get()) + text;
}

// A folder is known by its device and inode, whatever path leads there.
using Folders = std::vector<std::pair<dev_t, ino_t>>;

// `above` are the folders being summed. A link back to one of them would never come to an end.
int64_t SizeBelow(const std::string& path, Folders* above) {
    // Links are followed, so a link to a folder is summed like the folder, and a link to nothing
    // gives -1.
    struct stat status;
    if (Posix_Stat(path.c_str(), &status) != 0) {
        return -1;
    }
    if (S_ISREG(status.st_mode)) {
        // The size comes from opening the file, so one that may not be read gives -1 and not its
        // size.
        return File_GetSize(path.c_str());
    }
    if (!S_ISDIR(status.st_mode)) {
        return status.st_size;  // opening a pipe would wait for its other end
    }
    const std::pair folder(status.st_dev, status.st_ino);
    // Just the folders on the way down to here are compared, not those finished earlier. A folder
    // that two sibling links lead to is therefore counted twice.
    if (std::find(above->begin(), above->end(), folder) != above->end()) {
        return 0;
    }
    std::vector<std::string> names;
    if (!FileReadRawNames(path.c_str(), &names)) {
        return -1;
    }
    int64_t total = 0;
    // Pushed before going down and popped afterwards, so that the list is the way from the top to
    // the current folder.
    above->push_back(folder);
    for (const std::string& name : names) {
        // An entry that fails gives -1 and counts as 0, so it can't make the total smaller.
        total += std::max<int64_t>(0, SizeBelow(path + "/" + name, above));
    }
    above->pop_back();
    return total;
}

}  // namespace

// Returns 0 or the error number, which is in errno too. `attributes` may be null to ask just
// whether the path can be examined, and it is left as it was on failure.
int FileAttributes(const char* path, FileAttributeData* attributes) {
    if (path == nullptr) {
        return Returned(EFAULT);
    }
    struct stat status;
    if (Posix_Stat(path, &status) != 0) {
        return errno;
    }
    if (attributes != nullptr) {
        *attributes = {
            .accessTime = status.st_atime,
            .changeTime = status.st_ctime,
            .modificationTime = status.st_mtime,
            .size = static_cast<uint64_t>(status.st_size),
            .type = TypeOf(status.st_mode),
            .mode = status.st_mode,
            .owner = status.st_uid,
            .group = status.st_gid,
        };
    }
    return 0;
}

bool File_Exists(const char* path) {
    return FileIO_Access(path, FILEIO_ACCESS_EXISTS) == FILEIO_SUCCESS;
}

bool File_IsDirectory(const char* path) {
    return IsType(path, FileType::Directory);
}

bool File_IsFile(const char* path) {
    return IsType(path, FileType::Regular);
}

bool File_IsCharDevice(const char* path) {
    return IsType(path, FileType::CharDevice);
}

bool File_IsSymLink(const char* path) {
    struct stat status;
    // FileAttributes would follow the link and describe its target, so this asks lstat itself.
    return Posix_Lstat(path, &status) == 0 && S_ISLNK(status.st_mode);
}

bool File_SupportsMandatoryLock(const char*) {
    // The host type alone decides; the path plays no part.
    return HostType_OSIsMlb();
}

bool File_GetFilePermissions(const char* path, int* mode) {
    FileAttributeData attributes;
    // On success the mode holds the type bits as well: a regular file with 0644 gives 0100644. On
    // failure `mode` isn't written.
    if (FileAttributes(path, &attributes) != 0) {
        return false;
    }
    *mode = static_cast<int>(attributes.mode);
    return true;
}

int64_t File_GetModTime(const char* path) {
    FileAttributeData attributes;
    // -1 stands for an unknown time.
    return FileAttributes(path, &attributes) == 0 ? attributes.modificationTime : -1;
}

char* File_GetModTimeString(const char* path) {
    FileAttributeData attributes;
    return FileAttributes(path, &attributes) == 0
               ? TimeUtil_GetTimeFormat(attributes.modificationTime, true, true)
               : nullptr;
}

// Opens the file, so it needs the right to read it.
int64_t File_GetSize(const char* path) {
    FileIODescriptor fd;
    FileIO_Invalidate(&fd);
    if (FileIO_Open(&fd, path, FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN) != FILEIO_SUCCESS) {
        return -1;
    }
    const int64_t size = FileIO_GetSize(&fd);
    FileIO_Close(&fd);
    return size;
}

int64_t File_GetSizeAlternate(const char* path) {
    return File_GetSize(path);
}

int64_t File_GetSizeByPath(const char* path) {
    return path == nullptr ? -1 : FileIO_GetSizeByPath(path);
}

int64_t File_GetSizeEx(const char* path) {
    Folders above;
    // Returns -1 when the path itself can't be examined or read; failures further down just leave
    // their part out of the sum.
    return path == nullptr ? -1 : SizeBelow(path, &above);
}

int FileDeletion(const char* path, bool handleLink) {
    if (path == nullptr) {
        return Returned(EFAULT);
    }
    if (handleLink) {
        // Reading a link that is none gives EINVAL, and the plain removal below takes over.
        // Another error, such as a missing path, is returned at once.
        const Owned<char> text(Posix_ReadLink(path));
        if (text != nullptr) {
            const int error = ErrorOf(Posix_Unlink(LinkTarget(path, text.get()).c_str()));
            // ENOENT means that the link leads nowhere. There is no target to remove then, and the
            // link itself is removed below.
            if (error != ENOENT) {
                return Returned(error);
            }
        } else if (errno != EINVAL) {
            return errno;
        }
    }
    return Returned(ErrorOf(Posix_Unlink(path)));
}

int File_Unlink(const char* path) {
    return FileDeletion(path, true);
}

int File_UnlinkIfExists(const char* path) {
    const int error = FileDeletion(path, true);
    // A file that isn't there counts as removed, and errno is cleared to match.
    return error == ENOENT ? Returned(0) : error;
}

int File_UnlinkNoFollow(const char* path) {
    return FileDeletion(path, false);
}

int File_UnlinkDelayed(const char* path) {
    // Removes the file before it returns, and gives -1 in place of the error number, which stays
    // in errno.
    return FileDeletion(path, true) == 0 ? 0 : -1;
}

int File_UnlinkRetry(const char* path, uint32_t maxWaitMs) {
    uint32_t waitedMs = 0;
    int error;
    // The wait is tested before each pause, so the last pause may pass the limit. With maxWaitMs
    // 500 there are tries after 0, 300 and 600 ms; with 0 there is a single one. Errors other than
    // EBUSY end the loop at once.
    while ((error = FileDeletion(path, true)) == EBUSY && waitedMs < maxWaitMs) {
        Log("FILE: %s: %s after %u ms\n", "File_UnlinkRetry", path, busyPauseMs);
        SleepMs(busyPauseMs);
        waitedMs += busyPauseMs;
    }
    return Returned(error);
}

int File_Rename(const char* from, const char* to) {
    // errno becomes 0 after a success, as with the removals above.
    return Returned(ErrorOf(Posix_Rename(from, to)));
}

int File_RenameRetry(const char* from, const char* to) {
    return File_Rename(from, to);
}

bool File_MakeCfgFileExecutable(const char* path) {
    FileAttributeData attributes;
    if (FileAttributes(path, &attributes) != 0) {
        return false;
    }
    // Drops the type bits, which are no permissions and would disturb the comparison below.
    const uint32_t present = attributes.mode & 07777;
    // The owner gets full rights; group and others may execute where they may read. 0640 becomes
    // 0750, and 0604 becomes 0705.
    const uint32_t wanted =
        present | S_IRWXU | (present & S_IRGRP ? S_IXGRP : 0) | (present & S_IROTH ? S_IXOTH : 0);
    // Nothing is changed when the bits are there already, so this succeeds even for a file whose
    // mode the caller may not change.
    return wanted == present || Posix_Chmod(path, wanted) == 0;
}

// Every thread has a generator of its own: no lock that a fork could leave held in the child. The
// factor spreads the seeds, since neighbouring ones give the same number now and then.
uint32_t FileSimpleRandom() {
    // Made on a thread's first call and freed when the thread ends.
    thread_local const Owned<RandomQuickState> state(
        Random_QuickSeed(static_cast<uint32_t>(gettid()) * 0x9E3779B1));
    return Random_Quick(state.get());
}

uint32_t FileSleeper(uint32_t minimumMs, uint32_t maximumMs) {
    // Scales the 32-bit number to a share of the range: 0x80000000 gives 0.5, which between 100
    // and 300 ms means 200. The maximum must not be below the minimum, or the unsigned difference
    // wraps to a huge wait.
    const float part = static_cast<float>(FileSimpleRandom()) / 4294967296.0F;
    const auto ms =
        minimumMs + static_cast<uint32_t>(part * static_cast<float>(maximumMs - minimumMs));
    SleepMs(ms);
    return ms;
}
