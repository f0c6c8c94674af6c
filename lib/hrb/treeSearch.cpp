/*
 * Walks a folder tree depth first and hands out one disk descriptor per call. Next visits folders
 * only while no find is waiting, so the tree is read no further than callers ask. Visit feeds both
 * queues, subfolders and finds, and relies on the mutex that Next holds.
 */
#include "hrb/treeSearch.h"

#include <dirent.h>
#include <errno.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "base/owned.h"
#include "io/file.h"
#include "system/posix.h"
#include "system/utilSleep.h"

namespace HrbLib {

namespace {

constexpr int listAttempts = 16;
constexpr const char* companions[] = {"-flat", "-ctk", "-rdmp"};

struct Entry {
    std::string name;
    bool isFolder;
};

// The folder must end in "/", as names are appended directly. A busy folder is tried up to 16
// times with 15 pauses; one that can't be opened gives an empty list.
std::vector<Entry> EntriesOf(const std::string& folder) {
    std::unique_ptr<DIR, int (*)(DIR*)> stream(Posix_OpenDir(folder.c_str()), closedir);
    for (int attempt = 1; stream == nullptr && errno == EBUSY && attempt < listAttempts;
         attempt++) {
        Util_Sleep(1);
        stream.reset(Posix_OpenDir(folder.c_str()));
    }
    std::vector<Entry> entries;
    while (const dirent* entry = stream != nullptr ? readdir(stream.get()) : nullptr) {
        const std::string name = entry->d_name;
        bool isFolder = entry->d_type == DT_DIR;
        // For a link the type tells nothing about its target, and some file systems report no
        // type, so the path itself is checked.
        if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
            isFolder = File_IsDirectory((folder + name).c_str());
        }
        if (name != "." && name != "..") {
            entries.push_back({name, isFolder});
        }
    }
    return entries;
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
    // stat follows links, so a folder reached by two paths has the same device and inode and is
    // visited once.
    if (stat(folder.c_str(), &status) != 0 ||
        !mVisited.emplace(status.st_dev, status.st_ino).second) {
        return;
    }
    const Owned<char> full(File_FullPath(folder.c_str()));
    std::set<std::string> disks;
    for (const auto& [name, isFolder] : EntriesOf(folder)) {
        if (isFolder) {
            const std::string path = folder + name + "/";
            // The slashes on both sides make it match a whole folder name: ".snapshot2" is still
            // visited.
            if (path.find("/.snapshot/") == std::string::npos) {
                mFolders.push_back(path);
            }
        } else if (name.ends_with(mExtension)) {
            disks.insert(name);
        }
    }
    // Waits until all names are known, since a companion may be read before its descriptor. With
    // the extension ".vmdk", "a-flat.vmdk" is left out if "a.vmdk" is there, but returned if it
    // stands alone.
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
