// Giving the files of a disk other names.
#pragma once

#include <string>
#include <vector>

#include "disk/diskChainInt.h"

struct DiskLibFilePair {
    std::string from;
    std::string to;
};
typedef std::vector<DiskLibFilePair> DiskLibFilePairs;

// Renames all of them or, after a failure, none. No file is replaced. DISKLIB_X_FS: a name lies on
// another file system.
DiskLibError DiskLibRenameFileSet(const DiskLibFilePairs& files);

// Renames the disk's files after the new name of its descriptor, which nothing may have yet. The
// disk must be open alone, for I/O and locked, and only be closed afterwards. After a failure it
// has its old names.
DiskLibError DiskLibRenameFiles(DiskLibHandle handle, const char* destination);
