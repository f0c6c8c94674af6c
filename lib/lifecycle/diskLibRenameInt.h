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

// Renames the disk's files after the new name of its descriptor, which nothing may have yet; its
// parents stay. The disk must be open for I/O and locked, and only be closed afterwards. After a
// failure it has its old names.
// With `replace` a file that has the new name is a disk whose place this one takes; until then that
// one is whole.
DiskLibError DiskLibRenameFiles(DiskLibHandle handle, const char* destination, bool replace);

// Copies the disk, or its top link when it has parents, into a new one that those can open who
// could open the source. `cryptoParams` opened it. The record brings no encryption of its own.
DiskLibError DiskLibCopyKeepingKeys(DiskLibHandle source, DiskLibCreateParam* param,
                                    KeySafeUserRing* cryptoParams, bool grow,
                                    DiskLibProgressFunc progress, void* progressData);
// Makes a new disk that can take the place of an open one: like it in everything, but for a larger
// capacity if one is given. The source is open with its parents; `cryptoParams` opened it.
DiskLibError DiskLibMakeReplacement(DiskLibHandle source, const char* destination,
                                    uint64_t capacity, KeySafeUserRing* cryptoParams,
                                    DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLibMoveByCopy(const char* source, const char* destination,
                               KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                               void* progressData);
