// Where paths lead, and what their file systems say about them.
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/msg.h"
#include "system/posix.h"
#include "system/timeUtil.h"

namespace {

constexpr uint32_t nfsMagic = 0x6969;
constexpr uint32_t smbMagic = 0x517B;
constexpr uint32_t cifsMagic = 0xFF534D42;

constexpr uint64_t unknownSize = UINT64_MAX;

uint32_t Magic(const struct statfs& volume) {
    return static_cast<uint32_t>(volume.f_type);
}

// On NFS a file handle can be used again: a number alone doesn't make two paths one file.
bool LooksTheSame(const struct stat& a, const struct stat& b) {
    return a.st_mode == b.st_mode && a.st_nlink == b.st_nlink && a.st_uid == b.st_uid &&
           a.st_gid == b.st_gid && a.st_rdev == b.st_rdev && a.st_size == b.st_size &&
           a.st_blksize == b.st_blksize && a.st_blocks == b.st_blocks;
}

// The volume that holds the path or, with `ascend`, the nearest folder above it that exists.
bool FindVolume(const char* path, bool ascend, struct statfs* volume) {
    Owned<char> current(File_FullPath(path));
    while (current != nullptr) {
        if (Posix_Statfs(current.get(), volume) == 0) {
            return true;
        }
        if (errno != ENOENT || !ascend || strcmp(current.get(), "/") == 0) {
            return false;
        }
        char* parent = current.release();
        File_GetParent(&parent);
        current.reset(parent);
    }
    return false;
}

// The counts of blocks are in this unit; a preferred size for transfers may be larger.
uint64_t BlockSize(const struct statfs& volume) {
    return volume.f_frsize != 0 ? volume.f_frsize : volume.f_bsize;
}

bool IsGroupMember(gid_t group) {
    const int count = getgroups(0, nullptr);
    std::vector<gid_t> groups(std::max(count, 0));
    if (count == -1 || getgroups(count, groups.data()) == -1) {
        Warning("FILE: %s: Couldn't getgroups\n", "FileIsGroupsMember");
        return false;
    }
    return std::find(groups.begin(), groups.end(), group) != groups.end();
}

timespec FileTime(int64_t ntTime) {
    timespec time = {.tv_nsec = UTIME_OMIT};
    if (ntTime > 0) {
        TimeUtil_NtTimeToUnixTime(&time, ntTime);
    }
    return time;
}

}  // namespace

std::string FileNearestExisting(const char* path) {
    std::string current = path;
    while (!current.empty() && FileAttributes(current.c_str(), nullptr) != 0) {
        const size_t slash = current.rfind('/');
        current.resize(slash == std::string::npos ? 0 : slash);
    }
    if (current.empty()) {
        return File_IsFullPath(path) ? "/" : ".";
    }
    return current;
}

char* File_Cwd(const char* drive) {
    if (drive != nullptr && *drive != '\0') {
        Warning("FILE: %s: Drive letter %s on Linux?\n", "File_Cwd", drive);
    }
    constexpr size_t step = 1024;
    std::string buffer(step, '\0');
    while (getcwd(buffer.data(), buffer.size()) == nullptr) {
        const int error = errno;
        if (error != ERANGE) {
            const char* text = Err_Errno2String(error);
            Msg_Append(
                "@&!*@*@(msg.filePosix.getcwd)Unable to retrieve the current working directory: "
                "%s. Check if the directory has been deleted or unmounted.\n",
                text);
            Warning("FILE: %s: getcwd() failed: %s\n", "File_Cwd", text);
            errno = error;
            return nullptr;
        }
        buffer.resize(buffer.size() + step);
    }
    return Unicode_AllocWithLength(buffer.c_str(), -1, STRING_ENCODING_DEFAULT);
}

char* File_FullPath(const char* path) {
    if (path == nullptr || *path == '\0') {
        return File_Cwd(nullptr);
    }
    std::string absolute = path;
    if (!File_IsFullPath(path)) {
        const Owned<char> current(File_Cwd(nullptr));
        if (current == nullptr) {
            return nullptr;
        }
        absolute = std::string(current.get()) + "/" + path;
    }
    char* whole = Posix_RealPath(absolute.c_str());
    if (whole != nullptr) {
        return whole;
    }
    char* folder;
    File_GetPathName(absolute.c_str(), &folder, nullptr);
    const Owned<char> ownedFolder(folder);
    const std::string existing = FileNearestExisting(*folder == '\0' ? "/" : folder);
    const Owned<char> real(Posix_RealPath(existing.c_str()));
    return real == nullptr ? File_StripFwdSlashes(absolute.c_str())
                           : File_PathJoin(real.get(), absolute.c_str() + existing.size());
}

bool File_GetParent(char** path) {
    if (strcmp(*path, "/") == 0) {
        return true;
    }
    char* folder;
    char* name;
    File_GetPathName(*path, &folder, &name);
    if (*name == '\0') {
        const Owned<char> itself(folder);
        File_GetPathName(itself.get(), &folder, nullptr);
    }
    free(name);
    free(*path);
    *path = folder;
    if (*folder == '\0') {
        free(folder);
        *path = UtilSafeStrdup0("/");
    }
    return true;
}

char* File_GetMountPath(const char* path, bool checkEntirePath) {
    if (checkEntirePath) {
        return Posix_RealPath(path);
    }
    char* target = Posix_ReadLink(path);
    return target == nullptr && File_Exists(path) ? UtilSafeStrdup0(path) : target;
}

bool File_IsSameFile(const char* a, const char* b) {
    if (strcmp(a, b) == 0) {
        return true;
    }
    struct stat statusA;
    struct stat statusB;
    if (Posix_Stat(a, &statusA) != 0 || Posix_Stat(b, &statusB) != 0 ||
        statusA.st_ino != statusB.st_ino || statusA.st_dev != statusB.st_dev) {
        return false;
    }
    if (HostType_OSIsMlb()) {
        return true;
    }
    struct statfs volumeA;
    struct statfs volumeB;
    if (Posix_Statfs(a, &volumeA) != 0 || Posix_Statfs(b, &volumeB) != 0) {
        return false;
    }
    const bool nfs = Magic(volumeA) == nfsMagic || Magic(volumeB) == nfsMagic;
    return !nfs || LooksTheSame(statusA, statusB);
}

bool File_IsRemote(const char* path) {
    if (HostType_OSIsMlb()) {
        return false;
    }
    struct statfs volume;
    if (Posix_Statfs(path, &volume) != 0) {
        Log("FILE: %s: statfs(%s) failed: %s\n", "File_IsRemote", path, Err_ErrString());
        return true;
    }
    const uint32_t magic = Magic(volume);
    return magic == nfsMagic || magic == smbMagic || magic == cifsMagic;
}

bool File_GetTimes(const char* path, int64_t* createTime, int64_t* accessTime, int64_t* writeTime,
                   int64_t* attrChangeTime) {
    *createTime = *accessTime = *writeTime = *attrChangeTime = -1;
    struct stat status;
    if (Posix_Lstat(path, &status) != 0) {
        Log("FILE: %s: error stating file \"%s\": %s\n", "File_GetTimes", path, Err_ErrString());
        return false;
    }
    *accessTime = TimeUtil_UnixTimeToNtTime(status.st_atim.tv_sec, status.st_atim.tv_nsec);
    *writeTime = TimeUtil_UnixTimeToNtTime(status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
    *attrChangeTime = TimeUtil_UnixTimeToNtTime(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
    return true;
}

bool File_SetTimes(const char* path, int64_t, int64_t accessTime, int64_t writeTime, int64_t) {
    if (path == nullptr) {
        errno = EINVAL;
        return false;
    }
    if (accessTime == 0 && writeTime == 0) {
        return true;
    }
    const Owned<char> absolute(File_FullPath(path));
    if (absolute == nullptr) {
        return false;
    }
    const Owned<char> native(Unicode_GetAllocBytes(absolute.get(), STRING_ENCODING_DEFAULT));
    if (native == nullptr) {
        Log("FILE: %s: failed to convert \"%s\" to current encoding\n", "File_SetTimes", path);
        errno = ERANGE;
        return false;
    }
    const timespec times[] = {FileTime(accessTime), FileTime(writeTime)};
    return utimensat(AT_FDCWD, native.get(), times, 0) == 0;
}

bool File_SetFilePermissions(const char* path, int mode) {
    if (Posix_Chmod(path, mode) == 0) {
        return true;
    }
    Log("FILE: %s: failed to change permissions on file \"%s\": %s\n", "File_SetFilePermissions",
        path, Err_ErrString());
    return false;
}

bool File_DoesVolumeSupportAcls(const char*) {
    return false;
}

uint64_t File_GetFreeSpace(const char* path, bool doNotAscend) {
    struct statfs volume;
    if (!FindVolume(path, !doNotAscend, &volume)) {
        Warning("%s: Couldn't statfs %s\n", "File_GetFreeSpace", path);
        return unknownSize;
    }
    return volume.f_bavail * BlockSize(volume);
}

uint64_t File_GetCapacity(const char* path) {
    struct statfs volume;
    if (!FindVolume(path, true, &volume)) {
        Warning("FILE: %s: Couldn't statfs\n", "File_GetCapacity");
        return unknownSize;
    }
    return volume.f_blocks * BlockSize(volume);
}

bool FileIsWritableDir(const char* path) {
    FileAttributeData attributes;
    if (FileAttributes(path, &attributes) != 0 || attributes.type != FileType::Directory) {
        return false;
    }
    const uid_t user = geteuid();
    if (user == 0) {
        return true;
    }
    const uint32_t rights = user == attributes.owner          ? attributes.mode >> 6
                            : IsGroupMember(attributes.group) ? attributes.mode >> 3
                                                              : attributes.mode;
    constexpr uint32_t writeAndSearch = 3;
    return (rights & writeAndSearch) == writeAndSearch;
}
