/*
 * Tells which volume holds a path and how large a file may become there. A volume is known by its
 * folder in the cluster file system, else by its source in a mount table, where bind mounts are
 * followed to what lies behind them. Sizes are found by asking an open descriptor, either of the
 * file itself or of a test file that is made in the folder and removed again; on the hypervisor's
 * host type the volume is asked first. Inside, 0 and an empty text stand for "unknown", and the
 * exported functions turn them into false or null.
 */
#include "io/fileVolume.h"

#include <fcntl.h>
#include <mntent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileInt.h"
#include "io/fileVolumeInt.h"
#include "platform/log.h"
#include "system/posix.h"

namespace {

// --- Which volume

struct Mount {
    std::string folder;
    std::string source;  // a device or, of a bind mount, another folder
    bool isBind;
};

std::vector<Mount> ReadMounts(const char* mountTable) {
    std::vector<Mount> mounts;
    // The "e" closes the table in programs that are started meanwhile. A table that can't be
    // opened is null, is not passed to endmntent, and gives an empty list.
    const std::unique_ptr<FILE, int (*)(FILE*)> table(Posix_Setmntent(mountTable, "re"), endmntent);
    // An entry has three parts of up to a page each, which escapes can make four times as long.
    std::vector<char> buffer(65536);
    // A null entry alone doesn't end the loop; the end of the table or a read error does.
    while (table != nullptr && !feof(table.get()) && !ferror(table.get())) {
        mntent entry;
        if (Posix_Getmntent_r(table.get(), &entry, buffer.data(),
                              static_cast<int>(buffer.size())) != nullptr) {
            const bool isBind =
                hasmntopt(&entry, "bind") != nullptr || hasmntopt(&entry, "rbind") != nullptr;
            // The entry points into the buffer, which the next round overwrites, so the texts are
            // copied into strings.
            mounts.push_back({entry.mnt_dir, entry.mnt_fsname, isBind});
        }
    }
    return mounts;
}

// The mount on the nearest folder above the path. Of several on one folder the last hides the
// others.
const Mount* FindMount(const std::vector<Mount>& mounts, const std::string& path) {
    const Mount* nearest = nullptr;
    for (const Mount& mount : mounts) {
        // The closing slash keeps a mount on "/mnt/a" from matching "/mnt/ab". The path gets one
        // too, so that the mount folder itself matches.
        const std::string start = mount.folder == "/" ? "/" : mount.folder + "/";
        if ((path + "/").starts_with(start) &&
            (nearest == nullptr || mount.folder.size() >= nearest->folder.size())) {
            // Points into `mounts`, which must stay unchanged while the result is in use.
            nearest = &mount;
        }
    }
    return nearest;
}

// "/root/name" for a path in or below a folder `name` of `root`, else an empty text.
std::string FolderIn(const std::string& root, const std::string& path) {
    const size_t start = root.size() + 1;
    // With root "/garn/volumes" the path "/garn/volumes/x1/vm/a" gives "/garn/volumes/x1". The
    // root itself has no name after it and gives an empty text.
    if (!path.starts_with(root + "/") || path.size() == start || path[start] == '/') {
        return "";
    }
    return path.substr(0, path.find('/', start));
}

// --- How large a file may become; 0 when that can't be found out
//
// A size that is `enough` for the caller ends the search when it is possible.

uint64_t LargestSize(const FileIODescriptor* file, uint64_t enough) {
    if (FileIO_SupportsFileSize(file, enough)) {
        return enough;
    }
    uint64_t size = 0;
    // When not even one byte is supported, the question can't be answered this way and 0 is
    // returned.
    if (FileIO_SupportsFileSize(file, 1)) {
        // Builds the limit from the highest bit down and keeps a bit if the size with it is still
        // supported. With a limit of 5, 4 is kept, 6 is refused and 5 is kept. This needs a file
        // that supports each size below its limit.
        for (uint64_t bit = uint64_t{1} << 62; bit != 0; bit >>= 1) {
            size |= FileIO_SupportsFileSize(file, size | bit) ? bit : 0;
        }
    }
    return size;
}

uint64_t LargestSizeInFolder(const std::string& folder, uint64_t enough) {
    // The folder comes from a full path, so the tag is one too, and File_MakeSafeTemp puts the
    // file there and not in the user's temporary folder.
    const Owned<char> tag(File_PathJoin(folder.c_str(), ".vmBigFileTest"));
    char* path;
    const int descriptor = File_MakeSafeTemp(tag.get(), &path);
    const Owned<char> ownedPath(path);
    if (descriptor == -1) {
        Log("FILE: %s: Failed to create temporary file in dir: %s\n",
            "FilePosixCreateTestGetMaxOrSupportsFileSize", folder.c_str());
        return 0;
    }
    FileIODescriptor file = FileIO_CreateFDPosix(descriptor, O_RDWR);
    const uint64_t size = LargestSize(&file, enough);
    FileIO_Close(&file);
    // The test file goes whatever the outcome was; `ownedPath` frees just the text.
    File_Unlink(path);
    return size;
}

uint64_t LargestSizeAt(const char* path, uint64_t enough) {
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        Log("FILE: %s: Error acquiring full path for path: %s.\n", "FileGetMaxOrSupportsFileSize",
            path);
        return 0;
    }
    const std::string folder = FileFolderOf(full.get());
    if (HostType_OSIsMlb()) {
        uint64_t size;
        // `size` holds a value just when the volume could answer; otherwise a test file is needed.
        return FileGarnLargestSize(folder, &size) ? size : LargestSizeInFolder(folder, enough);
    }
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    // An existing file can be asked itself through a read-only descriptor. A folder, a missing
    // file or an unreadable one leads to a test file beside it.
    if (!File_IsFile(full.get()) ||
        FileIO_Open(&file, full.get(), FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN) != FILEIO_SUCCESS) {
        return LargestSizeInFolder(folder, enough);
    }
    const uint64_t size = LargestSize(&file, enough);
    FileIO_Close(&file);
    return size;
}

}  // namespace

std::string FileBlockDevice(std::string path, const char* mountTable) {
    constexpr uint32_t mostBinds = 10;
    const std::vector<Mount> mounts = ReadMounts(mountTable);
    // Up to ten bind mounts are followed, and an eleventh ends the search. The limit also ends
    // mounts that lead to one another in a circle.
    for (uint32_t i = 0; i <= mostBinds; i++) {
        const Mount* mount = FindMount(mounts, path);
        if (mount == nullptr || !mount->isBind) {
            return mount == nullptr ? "" : mount->source;
        }
        // For "/home/vm/a" with "/data/home" bound on "/home", the rest is "/vm/a" and the next
        // path "/data/home/vm/a". A mount on "/" takes nothing off, since the path would lose its
        // leading slash.
        const std::string rest = mount->folder == "/" ? path : path.substr(mount->folder.size());
        // Joining a source of "/" to the rest would give two slashes, so the rest is taken alone.
        path = mount->source == "/" && !rest.empty() ? rest : mount->source + rest;
    }
    Warning("FILE: %s: The --[r]bind mount count exceeds %u. Giving up.\n",
            "FilePosixGetBlockDevice", mostBinds);
    return "";
}

char* File_GetUniqueFileSystemID(const char* path) {
    // A path that is yet to be created gets the volume of the nearest thing above it that exists.
    const std::string existing = FileNearestExisting(path);
    std::string id = FolderIn("/garn/devices", existing);
    if (id.empty()) {
        // Names of volumes are compared after links are resolved, so that two ways to one volume
        // give one ID.
        const Owned<char> real(Posix_RealPath(existing.c_str()));
        if (real == nullptr) {
            return nullptr;
        }
        id = FolderIn("/garn/volumes", real.get());
        if (id.empty()) {
            id = FileBlockDevice(real.get(), MOUNTED);
            if (id.empty()) {  // as in a bare root or a container
                id = FileBlockDevice(real.get(), "/proc/self/mounts");
            }
            struct stat status;
            // The last resort is the device number, as in "device 2049".
            if (id.empty() && Posix_Stat(real.get(), &status) == 0) {
                id = "device " + std::to_string(status.st_dev);
            }
        } else if (id.starts_with("/garn/volumes/brel:")) {
            // Sub-volumes of one volume share its folder, so their name is added to tell them
            // apart.
            id += FileGarnSubVolume(existing.c_str());
        }
    }
    return id.empty() ? nullptr : UtilSafeStrdup0(id.c_str());
}

bool File_GetMaxFileSize(const char* path, uint64_t* maxFileSize) {
    if (maxFileSize == nullptr) {
        Log("FILE: %s: maxFileSize passed as NULL.\n", "File_GetMaxFileSize");
        return false;
    }
    const uint64_t size = LargestSizeAt(path, fileLargestSize);
    *maxFileSize = std::min(size, fileLargestSize);
    return size != 0;
}

bool File_SupportsFileSize(const char* path, uint64_t size) {
    constexpr uint64_t supportedEverywhere = 0x80000000;
    // Sizes below 2 GiB and above 64 TiB are answered without touching the disk. For those
    // between, the size itself is what is `enough`, so the search can stop at the first question.
    return size < supportedEverywhere ||
           (size <= fileLargestSize && size <= LargestSizeAt(path, size));
}

bool File_SupportsLargeFiles(const char* path) {
    return File_SupportsFileSize(path, 0x100000000);
}
