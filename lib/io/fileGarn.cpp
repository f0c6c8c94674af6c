// What the hypervisor's cluster file system tells of its volumes, and of the locks on its files.
#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <string_view>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "base/volumeUuid.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "io/fileVolumeInt.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"

namespace {

// A path opened for questions to the kernel.
class Opened {
public:
    explicit Opened(const char* path) : descriptor(Posix_Open(path, O_RDONLY | O_CLOEXEC)) {}
    ~Opened() {
        const int error = errno;
        if (descriptor != -1) {
            close(descriptor);
        }
        errno = error;
    }
    Opened(const Opened&) = delete;
    Opened& operator=(const Opened&) = delete;

    const int descriptor;
};

template <size_t size>
void Terminate(char (&text)[size]) {
    text[size - 1] = '\0';
}

Owned<GarnAttributes> GetAttributes(const char* caller, const char* path) {
    GarnAttributes* attributes;
    if (File_GetGarnAttributes(path, &attributes) != 0) {
        Log("FILE: %s: File_GetGarnAttributes failed\n", caller);
    }
    return Owned<GarnAttributes>(attributes);
}

bool IsGarn(const char* path) {
    const Owned<GarnAttributes> attributes = GetAttributes("FileIsGarn", path);
    if (attributes == nullptr) {
        return false;
    }
    const std::string_view type = attributes->fsType;
    return type.starts_with("GARN") || type.starts_with("brelD");
}

int Invalid() {
    errno = EINVAL;
    return -1;
}

int QueryType(const char* name, int descriptor, uint16_t* type) {
    const int result = Kernel_Ioctl(descriptor, IOCTLCMD_GARN_GET_FSTYPE, type);
    if (result != 0) {
        Log("FILE: %s : Could not get filesystem type for %s (fd %d) : %s\n", "File_GetGarnFSType",
            name, descriptor, Err_ErrString());
        return -1;
    }
    return 0;
}

// --- Locks

constexpr size_t fileNameSize = 128;

struct [[gnu::packed]] LockInfoRequest {
    char name[fileNameSize];
    uint32_t words[2];
    char text[888];
};

using LockHolder = uint8_t[volumeUuidSize];

struct [[gnu::packed]] DumpRequest {
    char name[fileNameSize];
    uint8_t unused1[5];
    uint32_t size;
    uint8_t unused2[36];
    uint32_t lockMode;
    LockHolder owner;
    uint8_t unused3[8];
    uint32_t holderCount;
    uint8_t unused4[16];
    LockHolder firstHolder;
    uint8_t unused5[7955];
};
static_assert(offsetof(DumpRequest, size) == 133 && offsetof(DumpRequest, lockMode) == 173 &&
              offsetof(DumpRequest, owner) == 177 && offsetof(DumpRequest, holderCount) == 201 &&
              offsetof(DumpRequest, firstHolder) == 221 && sizeof(DumpRequest) == 8192);

char* HolderText(const LockHolder& holder) {
    char text[volumeUuidTextSize];
    VolumeUuidToText(holder, text);
    return UtilSafeStrdup0(text);
}

// The holder of the lock on disk; FALSE when the kernel's answer makes no sense.
bool ReadHolder(const DumpRequest& dump, const char* name, char** holderUuid, uint32_t* lockMode) {
    constexpr size_t leastSize = 2048;
    constexpr uint32_t mostHolders = 8;
    if (dump.size < leastSize) {
        Log("FILE: %s: GARN file descriptor size %u too small (need %zu) for file \"%s\"\n",
            "File_GetGarnLockInfo", dump.size, leastSize, name);
        return false;
    }
    const bool isShared = dump.lockMode > 1;
    if (isShared && dump.holderCount > mostHolders) {
        Log("FILE: %s: Corrupt GARN disk lock found for file \"%s\", invalid number of holders "
            "%u.\n",
            "File_GetGarnLockInfo", name, dump.holderCount);
        return false;
    }
    *lockMode = dump.lockMode;
    *holderUuid = HolderText(isShared && dump.holderCount > 0 ? dump.firstHolder : dump.owner);
    return true;
}

}  // namespace

std::string FileFolderOf(const char* fullPath) {
    if (File_IsDirectory(fullPath)) {
        return fullPath;
    }
    char* parent = UtilSafeStrdup0(fullPath);
    File_GetParent(&parent);
    return Owned<char>(parent).get();
}

bool FileGarnLargestSize(const std::string& folder, uint64_t* size) {
    *size = 0;
    const Opened opened(folder.c_str());
    if (opened.descriptor == -1) {
        Log("FILE: %s: could not open %s: %s\n", "FileMlbGetMaxFileSize", folder.c_str(),
            Err_ErrString());
    } else if (Kernel_Ioctl(opened.descriptor, IOCTLCMD_GARN_GET_MAX_FILE_SIZE, size) == 0) {
        return true;
    } else {
        Log("FILE: %s: Could not get max file size for path: %s, error: %s\n",
            "FileMlbGetMaxFileSize", folder.c_str(), Err_ErrString());
    }
    // Older volumes don't answer that.
    constexpr char caller[] = "FileMlbGetMaxOrSupportsFileSize";
    const Owned<GarnAttributes> attributes = GetAttributes(caller, folder.c_str());
    if (attributes == nullptr) {
        return true;
    }
    if (strcmp(attributes->fsType, "GARN") != 0) {
        Log("FILE: %s: Trying create file and seek approach.\n", caller);
        return false;
    }
    if (attributes->version >= 5) {
        *size = fileLargestSize;
    } else if (attributes->version == 3) {
        *size = uint64_t{attributes->fileBlockSize} << 18;
    } else {
        Log("FILE: %s: Unsupported filesystem version, %u\n", caller, attributes->version);
    }
    return true;
}

std::string FileGarnSubVolume(const char* path) {
    const Owned<GarnAttributes> attributes = GetAttributes("File_GetUniqueFileSystemID", path);
    return attributes != nullptr && strcmp(attributes->fsType, "GARN") == 0
               ? std::string("/") + attributes->subVolume
               : "";
}

int File_GetGarnAttributes(const char* path, GarnAttributes** attributes) {
    constexpr char caller[] = "File_GetGarnAttributes";
    *attributes = nullptr;
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        return -1;
    }
    if (!HostType_OSIsMlb()) {
        Log("FILE: %s: File %s not on GARN volume\n", caller, full.get());
        errno = ENOTSUP;
        return -1;
    }
    const std::string folder = FileFolderOf(full.get());
    const Opened opened(folder.c_str());
    if (opened.descriptor == -1) {
        Log("FILE: %s: could not open %s: %s\n", caller, folder.c_str(), Err_ErrString());
        return -1;
    }
    Owned<GarnAttributes> found(
        static_cast<GarnAttributes*>(UtilSafeCalloc0(1, sizeof(GarnAttributes))));
    found->query[0] = 32;
    const int result = Kernel_Ioctl(opened.descriptor, IOCTLCMD_GARN_FS_GET_ATTR, found.get());
    if (result != 0) {
        Log("FILE: %s: Could not get volume attributes (ret = %d): %s\n", caller, result,
            Err_ErrString());
        return -1;
    }
    Terminate(found->fsType);
    Terminate(found->subVolume);
    Terminate(found->remote);
    Terminate(found->subtype);
    *attributes = found.release();
    return 0;
}

int File_GetGarnMountInfo(const char* path, char** fsType, uint32_t* version, char** remoteServer,
                          char** remoteShare, char** uniqueFileSystemID) {
    *fsType = *remoteServer = *remoteShare = *uniqueFileSystemID = nullptr;
    *version = 0;
    Owned<char> id(File_GetUniqueFileSystemID(path));
    if (id == nullptr) {
        return -1;
    }
    const Owned<GarnAttributes> attributes = GetAttributes("File_GetGarnMountInfo", path);
    if (attributes == nullptr) {
        return -1;
    }
    *fsType = UtilSafeStrdup0(attributes->fsType);
    *version = attributes->version;
    *uniqueFileSystemID = id.release();
    char* blank = strchr(attributes->remote, ' ');
    if (blank != nullptr && std::string_view(attributes->fsType).starts_with("NFS")) {
        *blank = '\0';
        *remoteServer = UtilSafeStrdup0(attributes->remote);
        *remoteShare = UtilSafeStrdup0(blank + 1);
    }
    return 0;
}

int File_GetFSMountInfo(const char* path, char** fsType, uint32_t* version, char** remoteServer,
                        char** remoteShare, char** uniqueFileSystemID) {
    return File_GetGarnMountInfo(path, fsType, version, remoteServer, remoteShare,
                                 uniqueFileSystemID);
}

int File_GetGarnFSType(const char* path, int descriptor, uint16_t* type) {
    if (type == nullptr || (path == nullptr && descriptor < 0)) {
        return Invalid();
    }
    if (!HostType_OSIsMlb()) {
        errno = ENOTSUP;
        return -1;
    }
    if (descriptor >= 0) {
        return QueryType("__na__", descriptor, type);
    }
    const Opened opened(path);
    if (opened.descriptor == -1) {
        Log("FILE: %s : Could not open %s : %s\n", "File_GetGarnFSType", path, Err_ErrString());
        return -1;
    }
    return QueryType(path, opened.descriptor, type);
}

int File_GetGarnVersion(const char* path, uint32_t* version) {
    if (version == nullptr) {
        return Invalid();
    }
    const Owned<GarnAttributes> attributes = GetAttributes("File_GetGarnVersion", path);
    if (attributes == nullptr) {
        return -1;
    }
    *version = attributes->version;
    return 0;
}

int File_GetGarnBlockSize(const char* path, uint32_t* blockSize) {
    if (blockSize == nullptr) {
        return Invalid();
    }
    const Owned<GarnAttributes> attributes = GetAttributes("File_GetGarnBlockSize", path);
    if (attributes == nullptr) {
        return -1;
    }
    *blockSize = attributes->fileBlockSize;
    return 0;
}

int File_GetGarnLockInfo(const char* path, uint32_t* word1, uint32_t* word2, char** text,
                         char** holderUuid, uint32_t* lockMode) {
    *word1 = *word2 = *lockMode = 0;
    *text = *holderUuid = nullptr;
    if (!HostType_OSIsMlb()) {
        errno = ENOTSUP;
        return -1;
    }
    char* folder;
    char* name;
    File_SplitName(path, nullptr, &folder, &name);
    const Owned<char> ownedFolder(folder);
    const Owned<char> ownedName(name);
    if (strlen(name) >= fileNameSize) {
        errno = ENAMETOOLONG;
        return -1;
    }
    const Opened opened(*folder == '\0' ? "." : folder);
    if (opened.descriptor == -1) {
        Log("FILE: %s: could not open directory \"%s\": %s\n", "File_GetGarnLockInfo", folder,
            Err_ErrString());
        return -1;
    }
    DumpRequest dump = {};
    Str_Strcpy(dump.name, name, sizeof dump.name);
    if (Kernel_Ioctl(opened.descriptor, IOCTLCMD_GARN_DUMP_METADATA, &dump) == 0 &&
        !ReadHolder(dump, name, holderUuid, lockMode)) {
        return -1;
    }
    LockInfoRequest info = {};
    Str_Strcpy(info.name, name, sizeof info.name);
    if (Kernel_Ioctl(opened.descriptor, IOCTLCMD_GETFILELOCKINFO, &info) == 0) {
        Terminate(info.text);
        *word1 = info.words[0];
        *word2 = info.words[1];
        *text = UtilSafeStrdup0(info.text);
    }
    return 0;
}

bool File_SupportsZeroedThick(const char* path) {
    return IsGarn(path);
}

bool File_SupportsMultiWriter(const char* path) {
    return IsGarn(path);
}

bool File_SupportsOptimisticLock(const char* path) {
    if (!HostType_OSIsMlb()) {
        return false;
    }
    const Owned<char> full(File_FullPath(path));
    uint16_t type;
    return full != nullptr &&
           File_GetGarnFSType(FileFolderOf(full.get()).c_str(), -1, &type) == 0 && type >= 0xF530 &&
           type <= 0xF533;
}

bool File_DoesVolumeSupportConvertBlocks(const char* path) {
    const Owned<GarnAttributes> attributes =
        GetAttributes("File_DoesVolumeSupportConvertBlocks", path);
    return attributes != nullptr && strcmp(attributes->fsType, "GARN") == 0 &&
           attributes->version >= 6 && strcmp(attributes->subtype, "brel") != 0 &&
           strcmp(attributes->subtype, "plox") != 0;
}
