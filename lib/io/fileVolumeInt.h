// What the files of this module share.
#pragma once

#include <cstdint>
#include <string>

// No file is made larger than 64 TiB, whatever its volume allows.
constexpr uint64_t fileLargestSize = 0x400000000000;

// The device that holds the absolute `path`, by a table of mounts like /etc/mtab; empty when
// unknown.
std::string FileBlockDevice(std::string path, const char* mountTable);

// The path itself, if it is a folder, or the folder that it is in.
std::string FileFolderOf(const char* fullPath);

// On the hypervisor's host type:

// The largest file that the volume of the folder takes, 0 for none. FALSE when only a file in there
// can tell.
bool FileGarnLargestSize(const std::string& folder, uint64_t* size);
// "/" and the name of the sub-volume; empty when the cluster file system has none there.
std::string FileGarnSubVolume(const char* path);
