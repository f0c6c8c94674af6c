// Changed-block tracking of open disks: what backup programs copy by.
//
//     DiskLib_BlockTrackActivate(disk, 0, true, 0);              // once in a disk's life
//     DiskLib_BlockTrackFlush(disk);
//     DiskLib_BlockTrackGetEpoch(disk, &epoch);                  // kept with each backup
//     DiskLib_BlockTrackComputeChanges(disk, &epoch, &changes);  // for the next one
//     DiskLib_BlockTrackGetChanges(changes, 0, 64, extents, &count, &covered);
//
// Read the disk after taking the epoch, or from a snapshot, so that nothing falls between two
// backups. DISKLIB_CHANGETRACK with any ChangeTrackerError as its sub-error means that only a full
// backup will do. examples/changedBlocks.cpp is a whole host.
#pragma once

#include "companion/changeTracker.h"
#include "disk/diskLib.h"

extern "C" {

// With a file the history lasts when the disk is closed; without one it ends then and serves
// sessions only. A block size of 0 lets the capacity decide; `type` is a CHANGETRACKER_TYPE_...
DiskLibError DiskLib_BlockTrackActivate(DiskLibHandle handle, uint64_t blockSize, bool withFile,
                                        uint32_t type);
DiskLibError DiskLib_BlockTrackDeactivate(DiskLibHandle handle);
DiskLibError DiskLib_BlockTrackReset(DiskLibHandle handle);  // begins another history
bool DiskLib_BlockTrackIsActive(DiskLibHandle handle);
DiskLibError DiskLib_BlockTrackGetBlockSize(DiskLibHandle handle, uint64_t* sectors);

// The last point that is in the tracking file; also for disks that are open without I/O.
DiskLibError DiskLib_BlockTrackGetEpoch(DiskLibHandle handle, BlockTrackEpoch* epoch);
DiskLibError DiskLib_BlockTrackIncrementEpoch(DiskLibHandle handle, uint64_t count);
DiskLibError DiskLib_BlockTrackFlush(DiskLibHandle handle);

// What changed since then. Epoch 0 of the disk's history stands for all that it ever held.
DiskLibError DiskLib_BlockTrackComputeChanges(DiskLibHandle handle, const BlockTrackEpoch* epoch,
                                              BlockTrackChangeInfo** changes);
// Everything that the disk holds.
DiskLibError DiskLib_BlockTrackMapAllChanges(DiskLibHandle handle, BlockTrackChangeInfo** changes);
void DiskLib_BlockTrackFreeChangeInfo(BlockTrackChangeInfo* changes);
// See ChangeTracker_GetExtents and its kin.
DiskLibError DiskLib_BlockTrackGetChanges(const BlockTrackChangeInfo* changes, uint64_t start,
                                          uint32_t max, BlockTrackExtent* extents, uint32_t* count,
                                          uint64_t* covered);
DiskLibError DiskLib_BlockTrackSetChanges(BlockTrackChangeInfo* changes,
                                          const BlockTrackExtent* extents, uint32_t count,
                                          bool exact);
DiskLibError DiskLib_BlockTrackMergeChanges(const BlockTrackChangeInfo* source,
                                            BlockTrackChangeInfo* destination);

// A session answers what changed since its last question, or since it began. It ends with the disk
// at the latest.
DiskLibError DiskLib_BlockTrackStartSession(DiskLibHandle handle, BlockTrackSession** session);
DiskLibError DiskLib_BlockTrackQuerySession(DiskLibHandle handle, BlockTrackSession* session,
                                            BlockTrackChangeInfo** changes);
DiskLibError DiskLib_BlockTrackEndSession(DiskLibHandle handle, BlockTrackSession* session);

// Counts what changed in one disk since the epoch as changes of another with the same history.
DiskLibError DiskLib_BlockTrackMerge(DiskLibHandle source, const BlockTrackEpoch* epoch,
                                     DiskLibHandle destination);
// Gives a copy of a disk the disk's history. The second copies a file that no disk has open.
DiskLibError DiskLib_BlockTrackClone(DiskLibHandle source, const char* newDiskPath,
                                     DiskLibHandle destination);
DiskLibError DiskLib_BlockTrackRdmClone(const char* sourceTrackFile, DiskLibHandle destination);
// Around a combine: the lowest of the links goes on with the disk's history. `target` may end up
// NULL.
DiskLibError DiskLib_BlockTrackStartCombine(DiskLibHandle handle, uint32_t firstLink,
                                            uint32_t numLinks, ChangeTracker** target);
DiskLibError DiskLib_BlockTrackEndCombine(DiskLibHandle handle, bool copy, ChangeTracker* target);

// Before the storage takes a snapshot of the disk: lets the kernel begin a copy of the tracking
// file, which the snapshot gets as its own. The result is always DISKLIB_ASYNC; `done` may be
// called before that, else on the poll loop, and until then nothing else is asked of the tracking.
typedef void (*BlockTrackPreparedCB)(void* clientData, uint32_t reserved, DiskLibError error);
DiskLibError DiskLib_BlockTrackSnapshotPrepare(DiskLibHandle handle, BlockTrackPreparedCB done,
                                               void* doneData, DiskLibProgressFunc progress,
                                               void* progressData);
DiskLibError DiskLib_BlockTrackSnapshotFailed(DiskLibHandle handle);  // there will be none

// The tracking file of the disk, or NULL, and the name that it gets for a path.
char* DiskLib_BlockTrackFileName(DiskLibHandle handle);
char* DiskLib_BlockTrackMakeFileName(const char* path);
// Records that name for the disk, whose host has put a file there.
DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle handle);
// The number of the open file's descriptor, for hosts that hand it on to another process. All ones,
// and FALSE, without one.
uint32_t DiskLib_BlockTrackGetFD(DiskLibHandle handle);
bool DiskLib_BlockTrackSetFD(DiskLibHandle handle, uint32_t descriptor);
}
