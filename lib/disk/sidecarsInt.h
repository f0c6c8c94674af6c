// Sidecars: files that belong to a disk and go where it goes. This is what the disk needs of it.
#pragma once

#include <string>
#include <vector>

#include "disk/diskChainInt.h"

// Which sidecars a copy of a disk gets.
enum class SidecarCopy {
    All,       // in the place of its own
    Metadata,  // beside its own, only those that describe the disk
};

// Encrypted copies that are to take the place of a disk's sidecars.
struct DiskLibSidecarRecryptOutInfo {
    std::vector<std::string> oldPaths;
    std::vector<std::string> newPaths;
    std::string value;  // for the disk's database
};

DiskLibError DiskLibSidecarInit(DiskLibHandle handle, bool force);
void DiskLibSidecarExit(DiskLibHandle handle);
DiskLibError DiskLibSidecarReInit(DiskLibHandle handle, bool force = false);
DiskLibError DiskLibSidecarClone(DiskLibHandle source, DiskLibHandle destination,
                                 DiskLibProgressFunc progress, void* progressData,
                                 SidecarCopy mode = SidecarCopy::All);
// A link of the open disk got the data of those above it: its sidecars become those of the
// uppermost.
DiskLibError DiskLibSidecarCollapse(DiskLibHandle handle, uint32_t top, uint32_t destination,
                                    DiskLibProgressFunc progress, void* progressData);
// The disk has a new path. What fails is taken back.
DiskLibError DiskLibSidecarRename(DiskLibHandle handle, const char* newPath);
DiskLibError DiskLibSidecarRecrypt(DiskLibHandle handle, const char* newDiskPath,
                                   KeySafeUserRing* ring, DiskLibProgressFunc progress,
                                   void* progressData, DiskLibSidecarRecryptOutInfo* info);
// The sidecars' files, and the ids of those that are objects elsewhere.
DiskLibError DiskLibSidecarFiles(DiskLibHandle handle, std::vector<std::string>* files);
