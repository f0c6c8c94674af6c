#include "hrb/treeSearch.h"

#include <errno.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/owned.h"
#include "io/file.h"
#include "system/utilSleep.h"

namespace HrbLib {

namespace {

constexpr int listAttempts = 16;
constexpr const char* companions[] = {"-flat", "-ctk", "-rdmp"};

std::vector<std::string> NamesIn(const std::string& folder) {
    char** list = nullptr;
    int count = File_ListDirectory(folder.c_str(), &list);
    for (int attempt = 1; count < 0 && errno == EBUSY && attempt < listAttempts; attempt++) {
        Util_Sleep(1);
        count = File_ListDirectory(folder.c_str(), &list);
    }
    const Owned<char*> array(list);
    std::vector<std::string> names;
    for (int i = 0; i < count; i++) {
        names.push_back(Owned<char>(list[i]).get());
    }
    return names;
}

}  // namespace

TreeSearch::TreeSearch(const std::string& root, const std::string& extension)
    : mExtension(extension), mFolders{root.ends_with('/') ? root : root + "/"} {}

ECode TreeSearch::Next(std::string& path) {
    const std::lock_guard lock(mMutex);
    while (mFound.empty() && !mFolders.empty()) {
        const std::string folder = std::move(mFolders.back());
        mFolders.pop_back();
        Visit(folder);
    }
    path.clear();
    if (!mFound.empty()) {
        path = std::move(mFound.front());
        mFound.pop_front();
    }
    return ECode::Success;
}

void TreeSearch::Visit(const std::string& folder) {
    struct stat status;
    if (stat(folder.c_str(), &status) != 0 ||
        !mVisited.emplace(status.st_dev, status.st_ino).second) {
        return;
    }
    const Owned<char> full(File_FullPath(folder.c_str()));
    std::set<std::string> disks;
    for (const std::string& name : NamesIn(folder)) {
        const std::string path = folder + name;
        if (stat(path.c_str(), &status) != 0) {
            continue;
        }
        if (S_ISDIR(status.st_mode)) {
            if ((path + "/").find("/.snapshot/") == std::string::npos) {
                mFolders.push_back(path + "/");
            }
        } else if (name.ends_with(mExtension)) {
            disks.insert(name);
        }
    }
    for (const std::string& name : disks) {
        const std::string stem = name.substr(0, name.size() - mExtension.size());
        const bool belongs = std::ranges::any_of(companions, [&](const std::string& end) {
            return stem.ends_with(end) &&
                   disks.contains(stem.substr(0, stem.size() - end.size()) + mExtension);
        });
        if (!belongs && full != nullptr) {
            mFound.push_back(std::string(full.get()) + "/" + name);
        }
    }
}

}  // namespace HrbLib
