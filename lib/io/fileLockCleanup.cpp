// Removing the locks of owners that are gone, or of everybody.
#include <errno.h>

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "io/fileLock.h"
#include "io/fileLockInt.h"

namespace {

using Hosts = std::set<std::string>;

// Visits entries until a visit gives an errno value. A folder that can't be read counts as empty.
template <typename Visit>
int ForEachEntry(const std::string& folder, Visit visit) {
    std::vector<Owned<char>> names;
    FileReadNames(folder.c_str(), &names);
    for (const auto& name : names) {
        const int error = visit(name.get());
        if (error != 0) {
            return error;
        }
    }
    return 0;
}

template <typename Visit>
int ForEachMember(const std::string& lockFolder, Visit visit) {
    return ForEachEntry(lockFolder, [&](const char* name) {
        if (name[0] != 'M' || !FileLockValidName(name)) {
            return 0;
        }
        FileLockValues values;
        const int error = FileLockMemberValues(lockFolder, name, &values);
        return error == 0 ? visit(values) : error == ENOENT ? 0 : error;
    });
}

int RemoveAll(const std::string& lockFolder) {
    const int error = ForEachEntry(
        lockFolder, [&](const char* name) { return FileLockRemoveEntry(lockFolder + "/" + name); });
    FileRemoveDirectory(lockFolder.c_str());
    return error;
}

int RemoveHosts(const std::string& lockFolder, const Hosts& hosts) {
    const int error = ForEachMember(lockFolder, [&](const FileLockValues& member) {
        return hosts.contains(member.machineID)
                   ? FileLockRemoveEntry(lockFolder + "/" + member.memberName)
                   : 0;
    });
    FileRemoveDirectory(lockFolder.c_str());  // unless others are in there
    return error;
}

// Removes the members of dead processes of this host, and collects the other hosts.
int RemoveDead(const std::string& lockFolder, Hosts* others) {
    return ForEachMember(lockFolder, [&](const FileLockValues& member) {
        if (!FileLockMachineIDMatch(FileLockGetMachineID(), member.machineID.c_str())) {
            others->insert(member.machineID);
            return 0;
        }
        return FileLockValidExecutionID(member.executionID.c_str())
                   ? EBUSY
                   : FileLockRemoveEntry(lockFolder + "/" + member.memberName);
    });
}

// Calls `visit` with the path of everything in the folder of `lockPath` that is a lock too.
template <typename Visit>
int ForEachLockBeside(const std::string& lockPath, Visit visit) {
    const size_t slash = lockPath.rfind('/');
    const std::string folder = slash == std::string::npos ? "./" : lockPath.substr(0, slash + 1);
    return ForEachEntry(folder, [&](const char* name) {
        return std::string_view(name).ends_with(fileLockSuffix) ? visit(folder + name) : 0;
    });
}

int CleanupFolders(const std::string& lockFolder) {
    Hosts others;
    const int error = RemoveDead(lockFolder, &others);
    if (error != 0) {
        return error;
    }
    FileRemoveDirectory(lockFolder.c_str());  // unless others are in there
    if (others.empty()) {
        return 0;
    }
    return ForEachLockBeside(lockFolder, [&](const std::string& path) {
        return File_IsDirectory(path.c_str()) ? RemoveHosts(path, others) : 0;
    });
}

int CleanupFiles(const std::string& lockFile) {
    return ForEachLockBeside(lockFile, [](const std::string& path) {
        return File_IsFile(path.c_str()) ? FileLockRemoveEntry(path) : 0;
    });
}

// A lock is a folder or, on the hypervisor's host type, a file.
template <typename ForFolder, typename ForFile>
bool Clean(const char* path, ForFolder forFolder, ForFile forFile, int* errorOut,
           MsgList** messages) {
    const std::string lockPath = std::string(path) + fileLockSuffix;
    FileAttributeData attributes;
    int error = FileAttributes(lockPath.c_str(), &attributes);
    if (error == 0) {
        error = attributes.type == FileType::Directory ? forFolder(lockPath)
                : attributes.type == FileType::Regular ? forFile(lockPath)
                                                       : EINVAL;
    }
    return FileLockReport(error == ENOENT ? 0 : error, errorOut, messages);
}

}  // namespace

bool FileLock_CleanupVM(const char* path, int* error, MsgList** messages) {
    return Clean(path, CleanupFolders, CleanupFiles, error, messages);
}

bool FileLock_Remove(const char* path, int* error, MsgList** messages) {
    return Clean(path, RemoveAll, FileLockRemoveEntry, error, messages);
}
