// Finding files along a search path, and folders that the user names.
#include <string.h>
#include <strings.h>

#include <string>

#include "base/owned.h"
#include "base/strUtil.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "system/utilPath.h"

namespace {

bool Exists(const std::string& path) {
    return FileAttributes(path.c_str(), nullptr) == 0;
}

// The first existing candidate, or an empty text.
std::string Find(const std::string& file, const char* searchPath, const std::string& cwd) {
    // A relative file counts from cwd and not from the process's working folder: "a.cfg" with cwd
    // "/vm" gives "/vm/a.cfg".
    const std::string direct = File_IsFullPath(file.c_str()) ? file : cwd + "/" + file;
    if (Exists(direct)) {
        return direct;
    }
    // A name with a slash already says where the file is, so the search path is for bare names
    // alone.
    if (file.find('/') != std::string::npos) {
        return "";
    }
    uint32_t index = 0;
    while (true) {
        // The index carries the position from one token to the next. Each token is freed at the
        // end of its round, and a null one ends the search.
        const Owned<char> folder(StrUtil_GetNextToken(&index, searchPath, ";"));
        if (folder == nullptr) {
            return "";
        }
        const std::string name = std::string(folder.get()) + "/" + file;
        // A relative folder counts from cwd too: "lib" with cwd "/vm" and file "a.cfg" gives
        // "/vm/lib/a.cfg".
        const std::string candidate = File_IsFullPath(folder.get()) ? name : cwd + "/" + name;
        if (Exists(candidate)) {
            return candidate;
        }
    }
}

}  // namespace

bool File_FindFileInSearchPath(const char* file, const char* searchPath, const char* cwd,
                               char** result) {
    // Neither file nor cwd may be null, since both are turned into std::string here.
    const std::string found = Find(file, searchPath, cwd);
    if (result == nullptr) {
        return !found.empty();
    }
    *result = found.empty() ? nullptr : File_FullPath(found.c_str());
    return *result != nullptr;
}

// The caller owns the returned text, which is the expanded one without its closing slash.
char* File_ExpandAndCheckDir(const char* dir) {
    Owned<char> folder(Util_ExpandString(dir));
    if (folder == nullptr || !FileIsWritableDir(folder.get())) {
        return nullptr;
    }
    const size_t length = strlen(folder.get());
    // "/tmp/" becomes "/tmp", while the length test keeps "/" from becoming an empty text.
    if (length > 1 && folder.get()[length - 1] == '/') {
        folder.get()[length - 1] = '\0';
    }
    return folder.release();
}

// Asks about the path itself, then cuts off the last part and asks about the folder in the same
// way, until a link turns up or one of the two parts is empty.
bool File_ContainSymLink(const char* path) {
    if (File_IsSymLink(path)) {
        return true;
    }
    char* folder;
    char* name;
    File_GetPathName(path, &folder, &name);
    const Owned<char> ownedFolder(folder);
    const Owned<char> ownedName(name);
    return *folder != '\0' && *name != '\0' && File_ContainSymLink(folder);
}

bool File_IsSubPathOf(const char* base, const char* path) {
    const Owned<char> fullBase(File_FullPath(base));
    const Owned<char> fullPath(File_FullPath(path));
    return fullBase != nullptr && fullPath != nullptr &&
           StrUtil_StartsWith(fullPath.get(), fullBase.get());
}
