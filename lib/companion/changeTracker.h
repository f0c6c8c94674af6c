// Which blocks of a disk were written since when.
//
// A tracker keeps changes in memory and, with a tracking file, over closes of the disk. Its history
// has a UUID, and epochs that count up. A client remembers a UUID and an epoch and later asks what
// changed since; when the tracker has begun another history meanwhile, as after a crash, it says so
// and the client starts over with all of the disk.
//
// Hosts work on open disks with companion/diskLibBlockTrack.h. Writes may be recorded by any
// thread at any time; every other call on a tracker waits for the one before.
#pragma once

#include <cstdint>

#include "disk/diskLibError.h"
#include "disk/diskLibTypes.h"

struct ChangeMap;
struct ChangeTracker;

enum ChangeTrackerError : uint32_t {
    CHANGETRACKER_OK = 0,
    CHANGETRACKER_ALREADYTRACKING = 1,
    CHANGETRACKER_NOTRACKING = 2,
    CHANGETRACKER_NOMEM = 3,
    CHANGETRACKER_MAPTOOBIG = 4,
    CHANGETRACKER_INVALIDUUID = 5,
    CHANGETRACKER_INVALIDEPOCH = 6,
    CHANGETRACKER_PASTEND = 7,
    CHANGETRACKER_NOTOPEN = 8,
    CHANGETRACKER_IO = 9,
    CHANGETRACKER_CTKUNLINK = 10,
    CHANGETRACKER_INVALIDRANGE = 11,
    CHANGETRACKER_INVSIGNATURE = 12,
    CHANGETRACKER_UNKNOWNVERSION = 13,
    CHANGETRACKER_NEEDREINIT = 14,
    CHANGETRACKER_FILEEXISTS = 15,
    CHANGETRACKER_RENAME = 16,
    CHANGETRACKER_NOATTACH = 17,
    CHANGETRACKER_NEEDRESIZE = 18,
    CHANGETRACKER_NOFILTER = 19,
    CHANGETRACKER_ERRFILTER = 20,
    CHANGETRACKER_LEGACYDISK = 21,
    CHANGETRACKER_INVALIDSIZE = 22,
    CHANGETRACKER_CREATEMIRROR = 23,
    CHANGETRACKER_STARTMIRRORCOPY = 24,
    CHANGETRACKER_MIRRORCOPYSTATUS = 25,
    CHANGETRACKER_ENDMIRRORCOPY = 26,
    CHANGETRACKER_DESTROYMIRROR = 27,
    CHANGETRACKER_FAILED = 28,
};

// How many blocks a tracking file may have: some 2 million with type 0, four times that with 1.
constexpr uint32_t CHANGETRACKER_TYPE_NORMAL = 0;
constexpr uint32_t CHANGETRACKER_TYPE_FINE = 1;
constexpr uint32_t CHANGETRACKER_TYPE_UNKNOWN = 2;

constexpr uint32_t CHANGETRACKER_UUID_SIZE = 48;  // of the text with its end

// A point in a disk's history, for a client to remember.
struct BlockTrackEpoch {
    char uuid[CHANGETRACKER_UUID_SIZE];
    uint32_t epoch;
};

// Lets a client ask again and again for what changed since its last question.
struct BlockTrackSession {
    BlockTrackEpoch position;
    DiskLibError error;  // the first failure, which every later question answers
};

struct BlockTrackExtent {  // in sectors
    uint64_t offset;
    uint64_t length;
};

struct ChangeTrackerProgress {
    uint64_t done;
    uint64_t total;
};

// What changed between two points. Sizes are in sectors.
struct BlockTrackChangeInfo {
    struct {
        char uuid[CHANGETRACKER_UUID_SIZE];
        uint32_t epoch;
    } from;
    struct {
        char uuid[CHANGETRACKER_UUID_SIZE];
        uint64_t epoch;
    } to;
    uint64_t aggregateSectors;
    uint64_t changedSectors;
    ChangeMap* map;
    uint64_t kernelValues[2];  // for sessions on the hypervisor, as its kernel reports them
};

extern "C" {

// --- Life. Without a path a tracker lives in memory only. A block size of 0 lets the capacity
// decide. All trackers but one that was never resumed end with Suspend or Stop.

ChangeTrackerError ChangeTracker_Init(const char* diskPath, uint64_t capacity, uint64_t blockSize,
                                      uint32_t type, ChangeTracker** tracker);
// What can't be trusted any more is replaced by a new history; through a read-only disk it is kept,
// and questions are refused.
ChangeTrackerError ChangeTracker_Resume(const char* trackingPath, const char* diskPath,
                                        DiskLibOpenFlags diskFlags, uint64_t capacity,
                                        ChangeTracker** tracker);
// Writes everything out. The tracker is gone afterwards whatever this returns, here and below.
ChangeTrackerError ChangeTracker_Suspend(ChangeTracker* tracker);
// Deletes the tracking file. Either argument may be NULL.
ChangeTrackerError ChangeTracker_Stop(ChangeTracker* tracker, const char* trackingPath);
void ChangeTracker_Done(ChangeTracker* tracker);  // leaves the file as it is

char* ChangeTracker_MakeFileName(const char* diskPath);
// Of the tracker, or without one of the file.
ChangeTrackerError ChangeTracker_GetCtkFileType(const ChangeTracker* tracker, const char* path,
                                                uint32_t* type);

// --- Recording, in sectors

// How many blocks changed since the last flush.
uint32_t ChangeTracker_UpdateData(ChangeTracker* tracker, uint64_t start, uint64_t numSectors);
typedef bool (*ChangeTrackerPredicate)(void* context, uint64_t index);
// Marks every block `first` + i for which the predicate holds.
ChangeTrackerError ChangeTracker_UpdateChanges(ChangeMap* map, uint64_t first, uint64_t numBlocks,
                                               ChangeTrackerPredicate changed, void* context);
// Brings the file up to date: now, or without `force` on every 100000th call.
ChangeTrackerError ChangeTracker_Flush(ChangeTracker* tracker, bool force);
// Whether everything that the disk held when tracking began counts as changed since epoch 0.
bool ChangeTracker_AllUsedBlocksAreMarked(const ChangeTracker* tracker);
void ChangeTracker_SetAllUsedBlocksAsMarked(ChangeTracker* tracker);

// --- Questions. `uuid` has CHANGETRACKER_UUID_SIZE bytes.

ChangeTrackerError ChangeTracker_GetCommittedEpoch(ChangeTracker* tracker, char* uuid,
                                                   uint32_t* epoch);
ChangeTrackerError ChangeTracker_IncrementEpoch(ChangeTracker* tracker, uint32_t count);
// The map is new and freed with ChangeTracker_FreeChangeMap.
ChangeTrackerError ChangeTracker_ComputeChanges(ChangeTracker* tracker, const char* uuid,
                                                uint32_t epoch, ChangeMap** map);
void ChangeTracker_FreeChangeMap(ChangeMap* map);

// Sessions: a map of its own collects what changes from now on. Swapping hands out what it has and
// starts another one; `uuid` and `epoch` name the map. A map given to Add is taken over.
ChangeTrackerError ChangeTracker_AddChangeMap(ChangeTracker* tracker, ChangeMap* map, char* uuid,
                                              uint32_t* epoch);
ChangeTrackerError ChangeTracker_SwapChangeMap(ChangeTracker* tracker, const char* uuid,
                                               uint32_t epoch, ChangeMap** map);
ChangeTrackerError ChangeTracker_RemoveChangeMap(ChangeTracker* tracker, const char* uuid,
                                                 uint32_t epoch);

// Counts what changed in one disk since the epoch as changes of the other.
ChangeTrackerError ChangeTracker_Merge(ChangeTracker* source, uint32_t epoch,
                                       ChangeTracker* destination);

// --- The blocks of an answer. Extents that aren't whole blocks count with `exact` as all the
// blocks that they touch, else only when they hold a whole one.

ChangeTrackerError ChangeTracker_SetExtents(BlockTrackChangeInfo* info,
                                            const BlockTrackExtent* extents, uint32_t count,
                                            bool exact);
// The extents from a sector on, at most `max`. `covered` says how many sectors they answer for: the
// next question starts behind those.
ChangeTrackerError ChangeTracker_GetExtents(const BlockTrackChangeInfo* info, uint64_t start,
                                            uint32_t max, BlockTrackExtent* extents,
                                            uint32_t* count, uint64_t* covered);
ChangeTrackerError ChangeTracker_MergeExtents(const BlockTrackChangeInfo* source,
                                              BlockTrackChangeInfo* destination);

// --- Where the disk goes

ChangeTrackerError ChangeTracker_Resize(ChangeTracker* tracker, uint64_t capacity);
// The file goes to the name that the disk's new path gives it.
ChangeTrackerError ChangeTracker_Rename(ChangeTracker* tracker, const char* newDiskPath);
// Gives another disk with the same data the same history, or a new one where this can't be trusted.
// A tracker without a file has none to give: the result is then success without a tracker.
ChangeTrackerError ChangeTracker_Clone(ChangeTracker* tracker, const char* newDiskPath,
                                       ChangeTracker** clone);
ChangeTrackerError ChangeTracker_CloneFile(const char* trackingPath, uint64_t capacity,
                                           uint64_t unused, const char* newDiskPath,
                                           ChangeTracker** clone);
// Around a combine of links: the one that gets the data of those above it then has the history of
// the disk itself. `target` may end up NULL: nothing is to be tracked there.
ChangeTrackerError ChangeTracker_StartCombine(ChangeTracker* tracker, const char* targetDiskPath,
                                              bool trackable, bool targetHasFile,
                                              ChangeTracker** target);
ChangeTrackerError ChangeTracker_EndCombine(ChangeTracker* target, ChangeTracker* source,
                                            bool copy);

// Lets the kernel copy the tracking file, and write to both files, until the copy is wanted: the
// next clone takes it, and whatever else becomes of the tracker deletes it.
ChangeTrackerError ChangeTracker_Mirror(ChangeTracker* tracker);
ChangeTrackerError ChangeTracker_UnMirror(ChangeTracker* tracker, bool deleteMirrorFile);
ChangeTrackerError ChangeTracker_GetMirrorCopyProgress(const ChangeTracker* tracker,
                                                       ChangeTrackerProgress* progress);

// Constant texts for any code: as a message-id text (system/msgId.h), and in English alone.
const char* ChangeTracker_Err2MsgString(uint32_t error);
const char* ChangeTracker_Err2String(uint32_t error);
}
