// Changed-block tracking: which blocks of an open disk were written since when. This is what the
// disk needs of it.
#pragma once

#include "disk/diskChainInt.h"

struct DiskLibCombineTracking;  // between the start and the end of a combine

extern "C" {

// A range of the disk was written.
void DiskLibMarkChanged(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors);
DiskLibError DiskLibBlockTrackResume(DiskLibHandle handle, const char* path, DiskLibOpenFlags flags,
                                     const ChainInfo* info);
void DiskLibBlockTrackShutdown(DiskLibHandle handle, uint32_t mode);
// Whether change tracking allows a child now.
DiskLibError DiskLibBlockTrackPreChild(DiskLibHandle parent);
DiskLibError DiskLibBlockTrackClone(DiskLibHandle source, DiskLibHandle destination,
                                    const char* destinationName);
// Prepares the tracking of the link that gets the data of those above it, and ends that.
DiskLibError DiskLibBlockTrackStartCombine(DiskLibHandle handle, uint32_t destination,
                                           DiskLibCombineTracking** tracking);
void DiskLibBlockTrackEndCombine(DiskLibHandle handle, DiskLibCombineTracking* tracking,
                                 bool succeeded);
}
