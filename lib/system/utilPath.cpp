#include "system/utilPath.h"

#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "io/filePath.h"
#include "platform/log.h"

namespace {

// What a name needs in front of it to stand in the folder of `source`.
std::string FolderOf(const char* source, const char* folder) {
    if (*folder == '\0') {
        return *source == '/' ? "/" : "";
    }
    return std::string(folder) == "." ? "" : std::string(folder) + '/';
}

}  // namespace

char* Util_DeriveFileName(const char* source, const char* name, const char* extension) {
    if (source == nullptr || (name == nullptr && extension == nullptr)) {
        Warning("invalid use of function\n");
        return nullptr;
    }
    char* folder;
    char* base;
    File_GetPathName(source, &folder, &base);
    const Owned<char> ownedFolder(folder);
    const Owned<char> ownedBase(base);

    std::string path = name != nullptr ? name : base;
    if (name == nullptr) {
        path.erase(std::min(path.rfind('.'), path.size()));
    }
    if (!File_IsFullPath(path.c_str())) {
        path.insert(0, FolderOf(source, folder));
    }
    if (extension != nullptr) {
        path += std::string(".") + extension;
    }
    return UtilSafeStrdup0(path.c_str());
}
