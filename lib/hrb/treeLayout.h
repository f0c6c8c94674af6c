// Gives new disks a place in a tree of folders, so that none of them collects too many files.
#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "catalog/iObj.h"

namespace HrbLib {

// The layout of one datastore. Folders that it makes are called "_" and four hexadecimal digits;
// those that host programs make may take part. Any thread may use it.
class TreeLayout {
public:
    explicit TreeLayout(std::shared_ptr<IObj> root) : mObj(std::move(root)) {}

    ECode Init();
    std::string GetRootDirectory() const {
        return mObj->GetRootDirectory();
    }

    // A folder with room for a disk, or the path of this file in one. Unable when there is none.
    ECode Obtain(std::string& directory);
    ECode Obtain(const std::string& fileName, std::string& path);

    // Has a folder take part, once. Folders are given without "/" at the end.
    void AddLayoutDirectory(const std::string& directory);
    // Busy unless it is empty.
    ECode DeleteLayoutDirectory(const std::string& directory);

private:
    struct Contents {
        size_t files = 0;
        std::deque<std::string> folders;  // of the layout
    };

    static ECode List(const std::string& directory, Contents& contents);
    ECode ObtainDirectory(std::string& directory, int& attempts);
    void Offer(const std::string& directory, size_t files, std::string& obtained);
    ECode Expand(int& attempts);

    const std::shared_ptr<IObj> mObj;
    std::mutex mMutex;
    std::deque<std::string> mUnvisited;
    std::deque<std::string> mReady;       // with room for disks, the first one preferred
    std::deque<std::string> mExpandable;  // with room for folders
};

}  // namespace HrbLib
