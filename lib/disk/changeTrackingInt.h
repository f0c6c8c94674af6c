// Changed-block tracking: which blocks of an open disk were written since when. This is what the
// disk needs of it.
#pragma once

#include <string>

#include "disk/diskChainInt.h"

// What becomes of the tracking of an open disk.
enum class TrackingEnd : uint32_t {
    Pause = 0,    // for a moment in which the disk isn't written
    Suspend = 1,  // until the disk is opened again
    Stop = 2,     // for good: its file is deleted
};

extern "C" {

// A range of the disk was written.
void DiskLibMarkChanged(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors);
// The disk is about to be written without its tracking: its history ends.
void DiskLibForgetChanges(DiskLibHandle handle);
// The child goes on with the parent's history. If the parent itself is written again, or gets
// another child, as when the disk goes back to a snapshot, that begins a history of its own: the
// child's epochs would stand for other changes there.
void DiskLibHandOnHistory(DiskLibHandle parent, DiskLibHandle child);
// Now and then brings the tracking file up to date.
void DiskLibFlushChanges(DiskLibHandle handle);
// Goes on with what the disk's file says. Does nothing for a disk that isn't tracked, or is
// already.
DiskLibError DiskLibBlockTrackResume(DiskLibHandle handle, const ChainInfo* info);
DiskLibError DiskLibBlockTrackShutdown(DiskLibHandle handle, TrackingEnd end);
void DiskLibBlockTrackContinue(DiskLibHandle handle);  // after a pause
// The disk has a new path, or a new size. A history that can't follow the size ends.
DiskLibError DiskLibBlockTrackRename(DiskLibHandle handle, const char* newPath);
void DiskLibBlockTrackResize(DiskLibHandle handle, uint64_t capacity);
// Whether change tracking allows such a child.
DiskLibError DiskLibBlockTrackPreChild(DiskLibHandle parent, DiskLibCreateType childType);
}

// The disk's tracking file; empty when it has none.
std::string DiskLibTrackingFile(const DiskLinkInfo* link);
