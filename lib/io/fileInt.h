// What the modules of this room share about files.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/owned.h"

enum class FileType : int32_t {
    Regular = 0,
    Directory = 1,
    BlockDevice = 2,
    CharDevice = 3,
    SymLink = 4,
    Other = 7,
};

struct FileAttributeData {
    int64_t accessTime;  // times in seconds since 1970
    int64_t changeTime;
    int64_t modificationTime;
    uint64_t size;
    FileType type;
    uint32_t mode;  // with the bits of the type
    uint32_t owner;
    uint32_t group;
};

extern "C" {

// These return 0 or an errno value, and leave it in errno too.

// Links are followed. `attributes` may be NULL.
int FileAttributes(const char* path, FileAttributeData* attributes);
// With `handleLink` a symbolic link stays and the file that it names goes; see File_Unlink.
int FileDeletion(const char* path, bool handleLink);
int FileCreateDirectory(const char* path, int mode);
int FileRemoveDirectory(const char* path);

// Whether the effective user may create files in the folder.
bool FileIsWritableDir(const char* path);

// For names and waiting times, never for secrets.
uint32_t FileSimpleRandom();
// Sleeps for a random time between the two, and returns it.
uint32_t FileSleeper(uint32_t minimumMs, uint32_t maximumMs);
}

// The path itself, or the nearest folder above it that exists; "/" or "." in the end.
std::string FileNearestExisting(const char* path);

// All names in a folder as the system has them, text or not. FALSE with errno when it can't be
// read.
bool FileReadRawNames(const char* path, std::vector<std::string>* names);

// As File_ListDirectory. FALSE with errno when the folder can't be read to its end.
bool FileReadNames(const char* path, std::vector<Owned<char>>* names);
