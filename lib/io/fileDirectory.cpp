// Making, listing and removing folders.
#include <dirent.h>
#include <errno.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/codeSet.h"
#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "platform/log.h"
#include "system/posix.h"

struct FileWalk {
    std::string path;
    std::unique_ptr<DIR, int (*)(DIR*)> stream;
    // A folder that changes meanwhile may give a name twice.
    std::unordered_set<std::string> seen;
};

namespace {

// Stands for every name that isn't text.
constexpr char unreadableName[] = "\uFFFD\uFFFD\uFFFD";

// Ends the walk of a folder at every way out.
struct EndWalk {
    void operator()(FileWalk* walk) const {
        File_WalkDirectoryEnd(walk);
    }
};
using Walk = std::unique_ptr<FileWalk, EndWalk>;

// 0 also when the folder exists already.
int EnsureDirectory(const char* path, int mode, bool* created) {
    const int error = FileCreateDirectory(path, mode);
    *created = error == 0;
    // A folder that exists can also be refused for want of the right to create it.
    const bool exists = error == EEXIST || (error == EACCES && Posix_EuidAccess(path, F_OK) == 0);
    if (!exists) {
        return error;
    }
    FileAttributeData attributes;
    const int attributeError = FileAttributes(path, &attributes);
    if (attributeError != 0) {
        return attributeError;
    }
    return attributes.type == FileType::Directory ? 0 : ENOTDIR;
}

bool Report(int error) {
    if (error != 0) {
        errno = error;
    }
    return error == 0;
}

bool IsMissing(const char* path) {
    int error = Posix_EuidAccess(path, F_OK) == 0 ? 0 : errno;
    if (error == ENOSYS) {
        error = FileAttributes(path, nullptr);
    }
    return error == ENOENT || error == ENOTDIR;
}

int DeleteTree(const std::string& path);

int DeleteEntry(const std::string& path) {
    struct stat status;
    int error;
    if (Posix_Lstat(path.c_str(), &status) != 0) {
        error = errno;
        if (error != ENOENT) {
            Log("FILE: %s: Lstat of '%s' failed, errno = %d\n", "FileDeleteDirectoryTree",
                path.c_str(), error);
        }
    } else if (S_ISDIR(status.st_mode)) {
        return DeleteTree(path);
    } else {
        error = FileDeletion(path.c_str(), false);
    }
    return error == ENOENT ? 0 : error;
}

// What can't be removed doesn't keep the rest: the last failure is returned.
int DeleteContent(const std::string& path) {
    std::vector<std::string> names;
    if (!FileReadRawNames(path.c_str(), &names)) {
        return errno;
    }
    int failure = 0;
    for (const std::string& name : names) {
        const int error = DeleteEntry(path + "/" + name);
        if (error != 0) {
            failure = error;
        }
    }
    return failure;
}

int DeleteTree(const std::string& path) {
    const int failure = DeleteContent(path);
    return failure != 0 ? failure : FileRemoveDirectory(path.c_str());
}

}  // namespace

int FileCreateDirectory(const char* path, int mode) {
    if (path == nullptr) {
        errno = EFAULT;
        return EFAULT;
    }
    return Posix_Mkdir(path, mode) == 0 ? 0 : errno;
}

int FileRemoveDirectory(const char* path) {
    if (path == nullptr) {
        errno = EFAULT;
        return EFAULT;
    }
    return Posix_Rmdir(path) == 0 ? 0 : errno;
}

bool File_CreateDirectory(const char* path) {
    return File_CreateDirectoryEx(path, 0777);
}

bool File_CreateDirectoryEx(const char* path, int mode) {
    return FileCreateDirectory(path, mode) == 0;
}

bool File_EnsureDirectory(const char* path) {
    return File_EnsureDirectoryEx(path, 0777);
}

bool File_EnsureDirectoryEx(const char* path, int mode) {
    bool created;
    return Report(EnsureDirectory(path, mode, &created));
}

bool File_CreateDirectoryHierarchy(const char* path, char** topmost) {
    return File_CreateDirectoryHierarchyEx(path, 0777, topmost);
}

bool File_CreateDirectoryHierarchyEx(const char* path, int mode, char** topmost) {
    if (topmost != nullptr) {
        *topmost = nullptr;
    }
    if (path == nullptr || *path == '\0') {
        return true;
    }
    const std::string whole = path;
    size_t end = 0;
    while (end < whole.size()) {
        end = std::min(whole.find('/', end + 1), whole.size());
        const std::string folder = whole.substr(0, end);
        bool created;
        const int error = EnsureDirectory(folder.c_str(), mode, &created);
        if (error != 0) {
            Log("FILE: %s: Failure on '%s'. Error = %d\n", "File_CreateDirectoryHierarchyEx",
                folder.c_str(), error);
            return Report(error);
        }
        if (created && topmost != nullptr && *topmost == nullptr) {
            *topmost = UtilSafeStrdup0(folder.c_str());
        }
    }
    return true;
}

bool File_DeleteEmptyDirectory(const char* path) {
    return FileRemoveDirectory(path) == 0;
}

bool File_DeleteDirectoryTree(const char* path) {
    return IsMissing(path) || Report(DeleteTree(path));
}

bool File_DeleteDirectoryContent(const char* path) {
    return IsMissing(path) || Report(DeleteContent(path));
}

FileWalk* File_WalkDirectoryStart(const char* path) {
    if (path == nullptr) {
        errno = EFAULT;
        return nullptr;
    }
    DIR* stream = Posix_OpenDir(path);
    return stream == nullptr ? nullptr : new FileWalk{path, {stream, closedir}, {}};
}

bool File_WalkDirectoryNext(FileWalk* walk, char** name) {
    while (true) {
        errno = 0;
        const dirent* entry = readdir(walk->stream.get());
        if (entry == nullptr) {
            return false;
        }
        const char* found = entry->d_name;
        if (strcmp(found, ".") == 0 || strcmp(found, "..") == 0) {
            continue;
        }
        if (!CodeSet_IsStringValidUTF8(found)) {
            const Owned<char> escaped(Unicode_EscapeBuffer(found, -1, STRING_ENCODING_UTF8));
            Warning("%s: file '%s' in directory '%s' cannot be converted to UTF8\n",
                    "File_WalkDirectoryNext", escaped.get(), walk->path.c_str());
            found = unreadableName;
        }
        if (walk->seen.insert(found).second) {
            if (name != nullptr) {
                *name = UtilSafeStrdup0(found);
            }
            return true;
        }
    }
}

void File_WalkDirectoryEnd(FileWalk* walk) {
    const int error = errno;
    delete walk;
    errno = error;
}

bool FileReadRawNames(const char* path, std::vector<std::string>* names) {
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(Posix_OpenDir(path), closedir);
    errno = stream == nullptr ? errno : 0;
    while (const dirent* entry = stream != nullptr ? readdir(stream.get()) : nullptr) {
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0) {
            names->emplace_back(entry->d_name);
        }
        errno = 0;
    }
    return stream != nullptr && errno == 0;
}

bool FileReadNames(const char* path, std::vector<Owned<char>>* names) {
    const Walk walk(File_WalkDirectoryStart(path));
    if (walk == nullptr) {
        return false;
    }
    char* name;
    while (File_WalkDirectoryNext(walk.get(), &name)) {
        names->emplace_back(name);
    }
    return errno == 0;
}

int File_ListDirectory(const char* path, char*** names) {
    std::vector<Owned<char>> found;
    if (!FileReadNames(path, &found)) {
        return -1;
    }
    if (names != nullptr) {
        *names = nullptr;
        if (!found.empty()) {
            *names = static_cast<char**>(UtilSafeMalloc0(found.size() * sizeof(char*)));
            std::transform(found.begin(), found.end(), *names,
                           [](Owned<char>& name) { return name.release(); });
        }
    }
    return static_cast<int>(found.size());
}

bool File_IsEmptyDirectory(const char* path) {
    const Walk walk(File_WalkDirectoryStart(path));
    return walk != nullptr && !File_WalkDirectoryNext(walk.get(), nullptr) && errno == 0;
}

bool File_IsVelmVolumeEmpty(const char* path) {
    std::vector<Owned<char>> names;
    return FileReadNames(path, &names) &&
           std::all_of(names.begin(), names.end(), [](const auto& name) {
               return std::string_view(name.get()).ends_with(".sf");
           });
}
