// Names of the files that belong to a disk. All results are new.
#pragma once

#include <cstdint>

#include "disk/diskLibTypes.h"

constexpr uint32_t DISKLIB_NO_INDEX = UINT32_MAX;

extern "C" {

// "disk.qld" with the tag "s" and the index 0 gives "disk-s001.qld".
char* DiskLibGenerateName(const char* path, uint32_t index, const char* tag);
char* DiskLibSplitSparseExtentName(const char* path, uint32_t index);
char* DiskLibSplitFlatExtentName(const char* path, uint32_t index);
char* DiskLibMonoFlatExtentName(const char* path);
char* DiskLibGarnExtentName(DiskLibCreateType createType, const char* path);
// Of member `number` of an old disk; the first has the path itself.
char* DiskLibLegacyExtentName(const char* path, uint32_t number);

// DISKLIB_FILEEXISTS when one of them does.
DiskLibError DiskLibFilesExist(uint32_t count, const char* const* paths);
}
