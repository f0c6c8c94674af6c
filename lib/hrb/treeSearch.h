// Finds the disks of a datastore, one after another.
#pragma once

#include <deque>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "system/tse.h"

namespace HrbLib {

// Any thread may ask for the next disk.
class TreeSearch {
public:
    // Descriptors end in the extension.
    TreeSearch(const std::string& root, const std::string& extension);

    // The full path of a descriptor, empty at the end. Files that belong to one are left out, as
    // are snapshots of the file system. What can't be read is passed over.
    ECode Next(std::string& path);

private:
    void Visit(const std::string& folder);

    const std::string mExtension;
    std::mutex mMutex;
    std::vector<std::string> mFolders;  // still to visit, the deepest last
    std::set<std::pair<uint64_t, uint64_t>>
        mVisited;  // devices and inodes: links can lead in rings
    std::deque<std::string> mFound;
};

}  // namespace HrbLib
