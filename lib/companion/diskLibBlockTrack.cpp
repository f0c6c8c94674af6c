/*
 * Connects the tracking of changed blocks with an open disk: it starts, resumes, suspends and
 * stops a tracker, and answers which areas changed since an epoch. The handle's changeTracker is
 * the shared state; while it is set, writes are recorded in it, and writesUntracked marks a disk
 * whose tracking file is bypassed by writes. The name in the descriptor has to agree with the
 * tracker's file, so the two are changed together. Queries first fetch what the kernel found, then
 * read the epoch, then build a map that the caller gets inside a change record. Clones, combined
 * links and snapshots bring a tracker's history up to date before they copy it.
 */
#include "companion/diskLibBlockTrack.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "base/bitVector.h"
#include "base/owned.h"
#include "base/util.h"
#include "companion/changeTrackerInt.h"
#include "disk/changeTrackingInt.h"
#include "disk/diskLibIOInt.h"
#include "io/file.h"
#include "object/objLib.h"
#include "thread/poll.h"

#define TRACK_LOG(level, format, ...) DISKLIB_LOG(level, "LIB_BLOCKTRACK   ", format, __VA_ARGS__)

namespace {

// Gives back the error that it logs, so that callers can do both in one return statement.
DiskLibError Failed(const char* what, DiskLibError error) {
    Log("DISKLIB-LIB_BLOCKTRACK   : Failed to %s: %s (%d).\n", what, DiskLib_Err2String(error),
        error);
    return error;
}

DiskLibError GetInfo(DiskLibHandle handle, OwnedChainInfo* info) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
    // The record gets its owner before the error is looked at, so no path leaks it.
    info->reset(record);
    return DiskLibOk(error) ? error : Failed("get disk info", error);
}

// The tracker's own error goes above the low eight bits: 5 adds 0x500 to DISKLIB_CHANGETRACK. The
// shift binds tighter than the bitwise or.
constexpr DiskLibError FromTracker(ChangeTrackerError error) {
    return error == CHANGETRACKER_OK ? DISKLIB_SUCCESS : DISKLIB_CHANGETRACK | error << 8;
}

// With all changes that the kernel found; the numbers are for sessions.
DiskLibError DiskLibBlockTrackGetTracker(DiskLibHandle handle, bool allowReadOnly,
                                         ChangeTracker** tracker, uint64_t* numbers = nullptr) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    // Asked before the tracker is fetched, so a refused caller still has the pointer that it came
    // with, which is null for the callers here.
    if ((handle->openFlags & OPEN_RDONLY) != 0 && !allowReadOnly) {
        return DISKLIB_RDONLY;
    }
    *tracker = handle->changeTracker;
    // An array of numbers needs room for two. No tracker is an error here, so callers may use the
    // pointer after success without a test.
    return *tracker != nullptr ? ChangeTrackerQlx_UpdateChangeInfo(
                                     handle, numbers, numbers != nullptr ? numbers + 1 : nullptr)
                               : FromTracker(CHANGETRACKER_NOTRACKING);
}

// A new record of what is in the map, which it takes over.
BlockTrackChangeInfo* NewChangeInfo(const char* uuid, uint32_t from, uint64_t to, ChangeMap* map) {
    auto* info = new BlockTrackChangeInfo();
    // Both ends carry the same UUID because epochs can be compared only within one history.
    memcpy(info->from.uuid, uuid, CHANGETRACKER_UUID_SIZE);
    memcpy(info->to.uuid, uuid, CHANGETRACKER_UUID_SIZE);
    info->from.epoch = from;
    info->to.epoch = to;
    // The map counts blocks, the record sectors: 10 blocks of 128 sectors give 1280. These are
    // values of this moment; whoever changes the map later has to compute changedSectors anew.
    info->aggregateSectors = map->aggregate * map->blockSize;
    info->changedSectors = map->NumChanged() * map->blockSize;
    info->map = map;
    return info;
}

// Lets the descriptor name the tracker's file, and makes the tracker that of the disk.
DiskLibError Attach(DiskLibHandle handle, ChangeTracker* tracker) {
    // A tracker without a file clears the name in the descriptor.
    const char* path = tracker->HasFile() ? tracker->path.c_str() : nullptr;
    const DiskLibError error = DiskChainSetTrackFileName(handle->chain, 0, path);
    if (!DiskLibOk(error)) {
        // After a failure the tracker is gone, so callers must neither use nor stop it again.
        ChangeTracker_Stop(tracker, nullptr);
        DiskChainSetTrackFileName(handle->chain, 0, nullptr);  // or a later write would store it
        return Failed("record the tracking file", error);
    }
    // Set only after the descriptor has the name: from here on DiskLibMarkChanged finds the
    // tracker and records writes in it.
    handle->changeTracker = tracker;
    handle->writesUntracked = false;
    return DISKLIB_SUCCESS;
}

// A history that counts as complete must not reach the storage before the data that it tells of:
// after a power failure that would be the old data, which nobody would take for a change.
void SyncBeforeHistory(DiskLibHandle handle, ChangeTracker* tracker) {
    const bool hasData = (handle->openFlags & (OPEN_NOIO | OPEN_RDONLY)) == 0;
    // A failed sync is no error for the caller. It marks the history as invalid instead, as the
    // data it tells of may not have arrived.
    if (hasData && tracker->HasFile() && !DiskLibOk(DiskLib_Sync(handle, nullptr, nullptr))) {
        tracker->invalid = true;
    }
}

// Other threads may still be recording writes in the tracker: it goes with the disk.
void Retire(DiskLibHandle handle, ChangeTracker* tracker) {
    // The caller has cleared the handle's pointer already, but a thread may have read it before.
    // So mirror and file end now, under the lock, while the object stays in endedTrackers.
    const std::lock_guard lock(tracker->operationLock);
    ChangeTracker_UnMirror(tracker, true);
    FileIO_Close(&tracker->file);
    handle->endedTrackers.emplace_back(tracker, ChangeTracker_Done);
}

// The history goes on in the copy, which may be larger.
DiskLibError AttachClone(DiskLibHandle destination, ChangeTracker* clone) {
    // The source had no tracking, so the destination goes without, too.
    if (clone == nullptr) {
        return DISKLIB_SUCCESS;
    }
    ChangeTrackerError error = CHANGETRACKER_OK;
    // DiskLibHandOnHistory set this flag when a child took the history over, so the copy must not
    // continue it and begins a new one.
    if ((clone->header.flags & CTK_HANDED_ON) != 0) {
        error = ChangeTrackerStartOver(clone);
    }
    if (error == CHANGETRACKER_OK) {
        error = ChangeTracker_Resize(clone, destination->chain->links->capacity);
    }
    if (error != CHANGETRACKER_OK) {
        // Needed on this path only: when Attach fails, it stops the tracker itself.
        ChangeTracker_Stop(clone, nullptr);
        return Failed("adapt the tracking of the copy", FromTracker(error));
    }
    return Attach(destination, clone);
}

// Adds all that the disk holds. FALSE when that can't be told.
bool MapUsedAreas(DiskLibHandle handle, ChangeMap* map) {
    constexpr uint64_t windowChunks = 0x100000;
    if (!handle->chain->complete) {
        TRACK_LOG(logWarning, "%s", "Cannot get all used areas. The disk chain is incomplete.");
        return false;
    }
    const uint64_t block = map->blockSize;
    // Keeps the lowest bit that is set: a block of 384 sectors is asked about in chunks of 128,
    // one of 128 as it is. The chunk thus divides the block evenly.
    const uint64_t chunk = block & -block;  // questions are about powers of two
    // One question covers 1048576 chunks, which are 134217728 sectors with chunks of 128, so a
    // large disk takes several rounds.
    for (uint64_t start = 0; start < map->capacity; start += windowChunks * chunk) {
        uint64_t count = windowChunks;
        BitVector* record = nullptr;
        const DiskLibError error = DiskLib_GetAllocatedChunks(handle, 0, 0, chunk, start, 0,
                                                              nullptr, nullptr, &count, &record);
        const OwnedBitVector used(record);
        if (!DiskLibOk(error)) {
            TRACK_LOG(logWarning, "Failed to get allocated sectors: %s.",
                      DiskLib_Err2String(error));
            return false;
        }
        uint64_t first = 0;
        uint64_t length = 0;
        for (uint64_t next = 0; BitVector_NextExtent64(used.get(), next, true, &first, &length);
             next = first + length) {
            // Both ends belong to the range, hence the -1. With blocks of 384 and chunks of 128,
            // chunks 2 and 3 are sectors 256 to 511 and mark blocks 0 and 1: a block used in part
            // counts as a whole.
            CBTBitmap_SetInRange(map->bits, (start + first * chunk) / block,
                                 (start + (first + length) * chunk - 1) / block);
        }
    }
    return true;
}

// Without this nobody could ask what changed since epoch 0.
void MarkAllUsedAreas(DiskLibHandle handle, ChangeTracker* tracker) {
    // The tracker is told that the marking is complete only when it was. Otherwise
    // DiskLibBlockTrackResume sees that it is missing and tries again.
    if (ChangeTrackerQlx_MarkAllUsedAreas(handle, tracker)) {
        ChangeTracker_SetAllUsedBlocksAsMarked(tracker);
    }
}

struct TrackerDeleter {
    void operator()(ChangeTracker* tracker) const {
        ChangeTracker_Done(tracker);
    }
};
using OwnedTracker = std::unique_ptr<ChangeTracker, TrackerDeleter>;

// For questions to a file that may be another handle's, too.
ChangeTrackerError OpenHistory(const std::string& path, uint64_t capacity, bool checkClean,
                               OwnedTracker* history) {
    // Leaves the history null, which the functions for combining links rely on: they ignore the
    // error and look at the pointer.
    if (path.empty()) {
        return CHANGETRACKER_NOTRACKING;
    }
    ChangeTracker* tracker = nullptr;
    const ChangeTrackerError error =
        ChangeTrackerOpenInt(path.c_str(), nullptr, OPEN_RDONLY, capacity, checkClean, &tracker);
    history->reset(tracker);
    return error;
}

// A snapshot that waits for the mirror of the disk's tracking file.
struct Preparation {
    // Has to stay open until done is called, as each tick of the timer reads its tracker.
    DiskLibHandle handle;
    BlockTrackPreparedCB done;
    void* doneData;
    DiskLibProgressFunc progress;
    void* progressData;
};

// Registering and removing the timer have to name the same classes, or the removal would not find
// it.
constexpr PollClassSet pollClasses = 3;
// Ten looks at the progress in a second.
constexpr int64_t pollInterval = 100000;  // microseconds

// Runs at each tick until the copy is complete, fails or is cancelled; then it removes its timer,
// frees the preparation and reports the result once.
void DiskLibBlockTrackMirrorProgress(void* clientData) {
    auto* waiting = static_cast<Preparation*>(clientData);
    ChangeTrackerProgress progress = {};
    DiskLibError error =
        FromTracker(ChangeTracker_GetMirrorCopyProgress(waiting->handle->changeTracker, &progress));
    if (DiskLibOk(error) && progress.done != progress.total) {
        // Returning leaves the timer in place for the next tick. Without a progress function
        // nobody can cancel; with one, false ends the waiting.
        if (waiting->progress == nullptr ||
            waiting->progress(waiting->progressData, progress.done, progress.total)) {
            return;
        }
        error = DISKLIB_CANCELLED;
    }
    if (!DiskLibOk(error)) {
        Failed("mirror the tracking file", error);
        // Writes must not go on to a mirror that nobody will use, so it ends on failure and on
        // cancelling alike.
        DiskLib_BlockTrackSnapshotFailed(waiting->handle);
    }
    // The host may close the disk when it hears of the end.
    Poll_CallbackRemove(pollClasses, PollFlagPeriodic, DiskLibBlockTrackMirrorProgress, waiting,
                        PollEventTimer);
    // Takes the memory back only when the timer can no longer pass it on, and frees it after done
    // has returned. The handle is not touched after that call.
    const std::unique_ptr<Preparation> ended(waiting);
    ended->done(ended->doneData, 0, error);
}

// Refuses two types of object; a link without object parameters counts as having no type and
// passes.
DiskLibError CheckObjectType(const DiskLinkInfo* link) {
    const ObjType type = link->objParams != nullptr ? link->objParams->objType : OBJ_TYPE_NONE;
    if (type != OBJ_TYPE_RERO && type != OBJ_TYPE_PMEM) {
        return DISKLIB_SUCCESS;
    }
    TRACK_LOG(logInfo, "cannot activate block tracking for disks with object type %s.",
              ObjLib_Type2Str(type));
    return DISKLIB_NOTSUPPORTED;
}

}  // namespace

bool ChangeTrackerQlx_MarkAllUsedAreas(DiskLibHandle handle, ChangeTracker* tracker) {
    // The areas are gathered in a map of their own, so a question that fails halfway adds nothing
    // to the tracker.
    const OwnedChangeMap map = ChangeMapCreate(tracker);
    return map != nullptr && MapUsedAreas(handle, map.get()) &&
           ChangeTrackerAddChanges(tracker, map.get()) == CHANGETRACKER_OK;
}

// --- What the disk needs

std::string DiskLibTrackingFile(const DiskLinkInfo* link) {
    // An empty result means no tracking to the callers, whether the name is missing or was refused
    // below.
    if (link->trackFileName == nullptr) {
        return "";
    }
    // Only beside the disk, whatever the descriptor says.
    char* text = nullptr;
    // Only the last part of the stored name is used: "/x/t.file" for the disk "/d/a.disk" becomes
    // "/d/t.file".
    File_GetPathName(link->trackFileName, nullptr, &text);
    const Owned<char> name(text);
    text = nullptr;
    File_GetPathName(link->fileName, &text, nullptr);
    const Owned<char> directory(text);
    const std::string path = std::string(directory.get()) + "/" + name.get();
    const Owned<char> usual(ChangeTracker_MakeFileName(link->fileName));
    // The name must be the usual one for this disk, or the file must be known as one of the
    // tracker's.
    bool own = *name != '\0' && (path == usual.get() || ChangeTrackerOwnsFile(path.c_str()));
    // Tracking files get written to and deleted, which would destroy the disk if the name led to
    // its descriptor or to one of its extents, even by way of a link.
    own = own && !File_IsSameFile(path.c_str(), link->fileName);
    for (const ExtentInfo* extent : link->extents) {
        own = own &&
              (extent->fileName == nullptr || !File_IsSameFile(path.c_str(), extent->fileName));
    }
    if (!own) {
        TRACK_LOG(logInfo, "'%s' is no change tracking file of '%s'.", path.c_str(),
                  link->fileName);
    }
    return own ? path : "";
}

void DiskLibMarkChanged(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors) {
    // Acquire makes the tracker's contents visible to a thread that sees the pointer. Without a
    // tracker the write goes unrecorded.
    ChangeTracker* tracker = handle->changeTracker.load(std::memory_order_acquire);
    if (tracker != nullptr) {
        ChangeTracker_UpdateData(tracker, startSector, numSectors);
    }
}

void DiskLibForgetChanges(DiskLibHandle handle) {
    OwnedChainInfo info;
    // The flag is tested first, so a write costs next to nothing once the history is dealt with or
    // when there is none.
    if (!handle->writesUntracked || !DiskLibOk(GetInfo(handle, &info))) {
        return;
    }
    const std::string path = DiskLibTrackingFile(info->links.front());
    if (!path.empty()) {
        TRACK_LOG(logInfo, "'%s' changes without its tracking.", info->links.front()->fileName);
    }
    // One of three is enough: no file, its mode flags cleared, or the file deleted because
    // clearing failed. If none works, the flag stays set and the next write tries again.
    if (path.empty() || ChangeTrackerSetFlags(path.c_str(), CTK_MODE_MASK, 0) ||
        File_UnlinkIfExists(path.c_str()) == 0) {
        handle->writesUntracked = false;  // only now: other threads' writes wait for it, too
    }
}

void DiskLibHandOnHistory(DiskLibHandle parent, DiskLibHandle child) {
    if (ChangeTracker* tracker = child->changeTracker; tracker != nullptr) {
        ChangeTracker_IncrementEpoch(tracker, 1);  // no epoch of the child's is the parent's, too
    }
    OwnedChainInfo info;
    ChangeTracker* tracker = parent->changeTracker;
    if (tracker != nullptr && !tracker->readOnly) {
        // A tracker in use takes the flag in its header in memory, under its lock. In the other
        // case, without a tracker or with a read-only one, the file itself is changed.
        const std::lock_guard lock(tracker->operationLock);
        tracker->header.flags |= CTK_HANDED_ON;
    } else if (DiskLibOk(GetInfo(parent, &info))) {
        const std::string path = DiskLibTrackingFile(info->links.front());
        if (!path.empty() && !ChangeTrackerSetFlags(path.c_str(), 0, CTK_HANDED_ON)) {
            TRACK_LOG(logInfo, "Failed to write %s.", path.c_str());
        }
    }
}

void DiskLibFlushChanges(DiskLibHandle handle) {
    ChangeTracker* tracker = handle->changeTracker;
    if (tracker != nullptr) {
        // Unlike DiskLib_BlockTrackFlush this does not fetch the kernel's changes first, and the
        // result is dropped.
        ChangeTracker_Flush(tracker, false);
    }
}

DiskLibError DiskLibBlockTrackResume(DiskLibHandle handle, const ChainInfo* info) {
    const DiskLibOpenFlags flags = handle->openFlags;
    const DiskLinkInfo* link = info->links.front();
    // A second call changes nothing, and a disk opened without I/O has no writes to record.
    if (handle->changeTracker != nullptr || (flags & OPEN_NOIO) != 0) {
        return DISKLIB_SUCCESS;
    }
    const std::string path = DiskLibTrackingFile(link);
    if (path.empty()) {
        return DISKLIB_SUCCESS;
    }
    if ((flags & OPEN_NOFILTERS) != 0) {
        // This handle won't record its writes. A writable one therefore has DiskLibForgetChanges
        // spoil the history, which would otherwise pass for complete.
        handle->writesUntracked = (flags & OPEN_RDONLY) == 0;
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_BLOCKTRACK   : Resuming from change tracking info file %s.\n", path.c_str());
    ChangeTracker* tracker = nullptr;
    const ChangeTrackerError error =
        ChangeTracker_Resume(path.c_str(), link->fileName, flags, link->capacity, &tracker);
    if (error != CHANGETRACKER_OK) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Could not open change tracker %s: %s.\n", path.c_str(),
            ChangeTracker_Err2String(error));
        return FromTracker(error);
    }
    handle->changeTracker = tracker;
    handle->writesUntracked = false;
    DiskLibBlockTrackContinue(handle);
    // Makes up for a marking that failed when tracking was started. A read-only tracker can't take
    // it.
    if (!tracker->readOnly && !ChangeTracker_AllUsedBlocksAreMarked(tracker)) {
        MarkAllUsedAreas(handle, tracker);
    }
    return DISKLIB_SUCCESS;
}

void DiskLibBlockTrackContinue(DiskLibHandle handle) {
    // A failure is logged and not returned, so neither opening the disk nor starting its tracking
    // fails because of the kernel's part.
    const DiskLibError error = ChangeTrackerQlx_Attach(handle);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Could not attach molbane change tracker: %s (0x%x). Disk will be "
            "opened, but change tracking info vill be invalidated.\n",
            DiskLib_Err2String(error), error);
    }
}

// Pause detaches the kernel and keeps the tracker on the handle. Suspend also takes the tracker
// off and leaves its file for a later resume. Stop ends the tracking and clears the name in the
// descriptor.
DiskLibError DiskLibBlockTrackShutdown(DiskLibHandle handle, TrackingEnd end) {
    ChangeTracker* tracker = handle->changeTracker;
    if (tracker != nullptr) {
        // The order matters: requests end first, then their changes are fetched from the kernel,
        // and only then is it detached, after which there would be nothing to ask.
        DiskLibWaitForRequests(handle);  // whose ranges count as written when they end
        ChangeTrackerQlx_UpdateChangeInfo(handle, nullptr, nullptr);
        ChangeTrackerQlx_Detach(handle);
    }
    // The tracker stays set, so DiskLibBlockTrackContinue can attach it again.
    if (end == TrackingEnd::Pause) {
        return DISKLIB_SUCCESS;
    }
    const bool stop = end == TrackingEnd::Stop;
    if (tracker != nullptr && !tracker->readOnly && !stop) {
        SyncBeforeHistory(handle, tracker);
    }
    // Read before the pointer is cleared, because a tracker knows its own path. Without one the
    // name comes from the descriptor, so a file that was never loaded can be stopped, too.
    const Owned<char> path(stop ? DiskLib_BlockTrackFileName(handle) : nullptr);
    handle->changeTracker = nullptr;
    if (stop && tracker != nullptr) {
        Retire(handle, tracker);
    }
    // For a stop the tracker is null here: Retire has closed its file and keeps the object, so
    // only the path is left to deal with.
    const ChangeTrackerError error =
        stop ? ChangeTracker_Stop(nullptr, path.get()) : ChangeTracker_Suspend(tracker);
    if (error != CHANGETRACKER_OK) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Warning: could not %s change tracking info: %s (%d).\n",
            stop ? "stop" : "suspend", ChangeTracker_Err2String(error), error);
        return FromTracker(error);
    }
    if (!stop) {
        return DISKLIB_SUCCESS;
    }
    // Comes last: if ending the tracking failed above, the descriptor still names the file.
    const DiskLibError nameError = DiskChainSetTrackFileName(handle->chain, 0, nullptr);
    if (!DiskLibOk(nameError)) {
        Log("DISKLIB-LIB_BLOCKTRACK   : Warning: Could not update disk descriptor.");
    }
    return nameError;
}

DiskLibError DiskLibBlockTrackRename(DiskLibHandle handle, const char* newPath) {
    ChangeTracker* tracker = handle->changeTracker;
    if (tracker == nullptr || !tracker->HasFile()) {
        return DISKLIB_SUCCESS;
    }
    // Kept to move the file back if the descriptor can't be written; otherwise the descriptor
    // would name a file that is no longer there.
    const std::string old = tracker->path;
    const ChangeTrackerError trackerError = ChangeTracker_Rename(tracker, newPath);
    if (trackerError != CHANGETRACKER_OK) {
        return Failed("rename the tracking file", FromTracker(trackerError));
    }
    const DiskLibError error = DiskChainSetTrackFileName(handle->chain, 0, tracker->path.c_str());
    // The path in memory follows only a rename that worked, so it names the real file either way.
    // The caller gets the descriptor's error in both cases.
    if (!DiskLibOk(error) && File_Rename(tracker->path.c_str(), old.c_str()) == 0) {
        tracker->path = old;
    }
    return DiskLibOk(error) ? error : Failed("record the tracking file", error);
}

void DiskLibBlockTrackResize(DiskLibHandle handle, uint64_t capacity) {
    ChangeTracker* tracker = handle->changeTracker;
    // A failure is only logged, as the function has no way to report it to whoever resizes the
    // disk.
    const ChangeTrackerError error =
        tracker != nullptr ? ChangeTracker_Resize(tracker, capacity) : CHANGETRACKER_OK;
    if (error != CHANGETRACKER_OK) {
        Failed("resize the change tracking", FromTracker(error));
    }
}

DiskLibError DiskLibBlockTrackPreChild(DiskLibHandle parent, DiskLibCreateType childType) {
    // A child of a type that can't be tracked is refused only while the parent is tracked.
    if (DiskLib_IsTrackable(childType) || !DiskLib_BlockTrackIsActive(parent)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_BLOCKTRACK   : Change tracking not supported for disk type %d\n", childType);
    return DISKLIB_INVAL;
}

// --- Starting and ending

DiskLibError DiskLib_BlockTrackActivate(DiskLibHandle handle, uint64_t blockSize, bool withFile,
                                        uint32_t type) {
    OwnedChainInfo info;
    DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    if ((handle->openFlags & OPEN_RDONLY) != 0) {
        return DISKLIB_RDONLY;
    }
    // Also true when the descriptor names a tracking file that this handle has not loaded, so that
    // its history is not replaced by accident.
    if (DiskLib_BlockTrackIsActive(handle)) {
        return FromTracker(CHANGETRACKER_ALREADYTRACKING);
    }
    const DiskLinkInfo* link = info->links.front();
    // A passthrough disk is refused in any case. Other types that can't be tracked are refused
    // only with a file, so they may be tracked in memory.
    if (link->createType == DISKLIB_CREATE_GARN_PASSTHROUGH_RDM ||
        (withFile && !DiskLib_IsTrackable(link->createType))) {
        return FromTracker(CHANGETRACKER_LEGACYDISK);
    }
    error = CheckObjectType(link);
    if (!DiskLibOk(error)) {
        return error;
    }
    ChangeTracker* tracker = nullptr;
    const ChangeTrackerError trackerError = ChangeTracker_Init(
        withFile ? link->fileName : nullptr, link->capacity, blockSize, type, &tracker);
    if (trackerError != CHANGETRACKER_OK) {
        return FromTracker(trackerError);
    }
    // Nothing to free on failure, as Attach has stopped the tracker.
    error = Attach(handle, tracker);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibBlockTrackContinue(handle);
    // A tracker in memory skips this and knows only of writes from now on.
    if (withFile) {
        MarkAllUsedAreas(handle, tracker);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_BlockTrackDeactivate(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    return (handle->openFlags & OPEN_RDONLY) == 0
               ? DiskLibBlockTrackShutdown(handle, TrackingEnd::Stop)
               : DISKLIB_RDONLY;
}

// Stops the tracking and starts it again with the same type, and with a file if there was one. The
// old history is lost, so epochs from before can't be asked about.
DiskLibError DiskLib_BlockTrackReset(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    if (!DiskLib_BlockTrackIsActive(handle)) {
        return FromTracker(CHANGETRACKER_NOTRACKING);
    }
    // Path and type have to be read now, since deactivating takes away the tracker and the name
    // that they come from.
    const Owned<char> path(DiskLib_BlockTrackFileName(handle));
    uint32_t type = CHANGETRACKER_TYPE_NORMAL;
    const ChangeTrackerError typeError =
        ChangeTracker_GetCtkFileType(handle->changeTracker, path.get(), &type);
    DiskLibError error = DiskLib_BlockTrackDeactivate(handle);
    if (!DiskLibOk(error)) {
        return Failed("deactivate change tracking", error);
    }
    // Looked at only after the old tracking has ended. Without a type it is not started again.
    if (typeError != CHANGETRACKER_OK) {
        TRACK_LOG(logInfo, "Failed to get change tracking info file type: %s",
                  ChangeTracker_Err2String(typeError));
        return DISKLIB_SUCCESS;
    }
    // A path stands for tracking with a file, NULL for tracking in memory.
    error = DiskLib_BlockTrackActivate(handle, 0, path != nullptr, type);
    return DiskLibOk(error) ? error : Failed("reactivate change tracking", error);
}

bool DiskLib_BlockTrackIsActive(DiskLibHandle handle) {
    OwnedChainInfo info;
    // A tracker on the handle or a valid name in the descriptor is enough. A handle that is not
    // valid gives false.
    return DiskLibOk(GetInfo(handle, &info)) &&
           (handle->changeTracker != nullptr || !DiskLibTrackingFile(info->links.front()).empty());
}

DiskLibError DiskLib_BlockTrackGetBlockSize(DiskLibHandle handle, uint64_t* sectors) {
    ChangeTracker* tracker = nullptr;
    const DiskLibError error = DiskLibBlockTrackGetTracker(handle, true, &tracker);
    if (DiskLibOk(error)) {
        *sectors = tracker->blockSize;
    }
    return error;
}

// --- Epochs and changes

DiskLibError DiskLib_BlockTrackGetEpoch(DiskLibHandle handle, BlockTrackEpoch* epoch) {
    if (epoch == nullptr || !DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    // The tracker in use answers directly. Without one, the file is opened read-only for this
    // question and closed when the function returns.
    if (ChangeTracker* tracker = handle->changeTracker; tracker != nullptr) {
        return FromTracker(ChangeTracker_GetCommittedEpoch(tracker, epoch->uuid, &epoch->epoch));
    }
    OwnedChainInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkInfo* link = info->links.front();
    OwnedTracker tracker;
    const ChangeTrackerError trackerError =
        OpenHistory(DiskLibTrackingFile(link), link->capacity, false, &tracker);
    return FromTracker(
        trackerError == CHANGETRACKER_OK
            ? ChangeTracker_GetCommittedEpoch(tracker.get(), epoch->uuid, &epoch->epoch)
            : trackerError);
}

DiskLibError DiskLib_BlockTrackIncrementEpoch(DiskLibHandle handle, uint64_t count) {
    ChangeTracker* tracker = nullptr;
    const DiskLibError error = DiskLibBlockTrackGetTracker(handle, false, &tracker);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The largest 32-bit value is refused itself: 0xFFFFFFFE is the highest count that passes, and
    // no larger one gets cut by the cast.
    return FromTracker(count < UINT32_MAX
                           ? ChangeTracker_IncrementEpoch(tracker, static_cast<uint32_t>(count))
                           : CHANGETRACKER_INVALIDRANGE);
}

DiskLibError DiskLib_BlockTrackFlush(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    ChangeTracker* tracker = handle->changeTracker;
    if (tracker == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // Must come before the flush, or the file would lack the writes that only the kernel has seen.
    DiskLibError error = ChangeTrackerQlx_UpdateChangeInfo(handle, nullptr, nullptr);
    if (DiskLibOk(error)) {
        error = FromTracker(ChangeTracker_Flush(tracker, true));
    }
    return DiskLibOk(error) ? error : Failed("flush tracker change info", error);
}

DiskLibError DiskLib_BlockTrackComputeChanges(DiskLibHandle handle, const BlockTrackEpoch* epoch,
                                              BlockTrackChangeInfo** changes) {
    if (epoch == nullptr || changes == nullptr) {
        return DISKLIB_INVAL;
    }
    *changes = nullptr;
    ChangeTracker* tracker = nullptr;
    DiskLibError error = DiskLibBlockTrackGetTracker(handle, true, &tracker);
    BlockTrackEpoch now = {};
    if (DiskLibOk(error)) {
        // The end is read before the map is built, so the record can't name an epoch for which the
        // map was made too early.
        error = DiskLib_BlockTrackGetEpoch(handle, &now);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    ChangeMap* map = nullptr;
    const ChangeTrackerError trackerError =
        ChangeTracker_ComputeChanges(tracker, epoch->uuid, epoch->epoch, &map);
    if (trackerError == CHANGETRACKER_OK) {
        *changes = NewChangeInfo(now.uuid, epoch->epoch, now.epoch, map);
    }
    return FromTracker(trackerError);
}

// Reports the used areas of the disk as what changed since epoch 0, whatever the tracker recorded.
// It fails when those areas can't be told, as with an incomplete chain.
DiskLibError DiskLib_BlockTrackMapAllChanges(DiskLibHandle handle, BlockTrackChangeInfo** changes) {
    if (changes == nullptr) {
        return DISKLIB_INVAL;
    }
    *changes = nullptr;
    ChangeTracker* tracker = nullptr;
    DiskLibError error = DiskLibBlockTrackGetTracker(handle, true, &tracker);
    BlockTrackEpoch now = {};
    if (DiskLibOk(error)) {
        error = DiskLib_BlockTrackGetEpoch(handle, &now);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    OwnedChangeMap map = ChangeMapCreate(tracker);
    if (map == nullptr || !MapUsedAreas(handle, map.get())) {
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    // This map was not computed from a history, so its total is set by hand. Both sector counts of
    // the record are then the same.
    map->aggregate = map->NumChanged();
    *changes = NewChangeInfo(now.uuid, 0, now.epoch, map.release());
    return DISKLIB_SUCCESS;
}

// Frees the record and the map that NewChangeInfo put into it. NULL is allowed.
void DiskLib_BlockTrackFreeChangeInfo(BlockTrackChangeInfo* changes) {
    if (changes != nullptr) {
        ChangeTracker_FreeChangeMap(changes->map);
        delete changes;
    }
}

DiskLibError DiskLib_BlockTrackGetChanges(const BlockTrackChangeInfo* changes, uint64_t start,
                                          uint32_t max, BlockTrackExtent* extents, uint32_t* count,
                                          uint64_t* covered) {
    if (changes == nullptr || extents == nullptr || count == nullptr || covered == nullptr ||
        max == 0) {
        return DISKLIB_INVAL;
    }
    return FromTracker(ChangeTracker_GetExtents(changes, start, max, extents, count, covered));
}

DiskLibError DiskLib_BlockTrackSetChanges(BlockTrackChangeInfo* changes,
                                          const BlockTrackExtent* extents, uint32_t count,
                                          bool exact) {
    if (changes == nullptr || extents == nullptr || count == 0) {
        return DISKLIB_INVAL;
    }
    const ChangeTrackerError error = ChangeTracker_SetExtents(changes, extents, count, exact);
    // Computed even after an error, as some extents may be in the map by then. aggregateSectors
    // keeps its value.
    changes->changedSectors = changes->map->NumChanged() * changes->map->blockSize;
    return FromTracker(error);
}

DiskLibError DiskLib_BlockTrackMergeChanges(const BlockTrackChangeInfo* source,
                                            BlockTrackChangeInfo* destination) {
    if (source == nullptr || destination == nullptr) {
        return DISKLIB_INVAL;
    }
    const ChangeTrackerError error = ChangeTracker_MergeExtents(source, destination);
    // Again whatever the result, so that the count fits the map. The source is not changed.
    destination->changedSectors = destination->map->NumChanged() * destination->map->blockSize;
    return FromTracker(error);
}

// --- Sessions

DiskLibError DiskLib_BlockTrackStartSession(DiskLibHandle handle, BlockTrackSession** session) {
    if (session == nullptr) {
        return DISKLIB_INVAL;
    }
    *session = nullptr;
    ChangeTracker* tracker = nullptr;
    DiskLibError error = DiskLibBlockTrackGetTracker(handle, false, &tracker);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The session holds just a UUID and an epoch. Together they tell the tracker which of its maps
    // belongs to it; if none can be added, the session is freed here.
    auto started = std::make_unique<BlockTrackSession>();
    error = FromTracker(ChangeTracker_AddChangeMap(tracker, nullptr, started->position.uuid,
                                                   &started->position.epoch));
    if (DiskLibOk(error)) {
        *session = started.release();
    }
    return error;
}

DiskLibError DiskLib_BlockTrackQuerySession(DiskLibHandle handle, BlockTrackSession* session,
                                            BlockTrackChangeInfo** changes) {
    if (session == nullptr || changes == nullptr) {
        return DISKLIB_INVAL;
    }
    *changes = nullptr;
    ChangeTracker* tracker = nullptr;
    uint64_t numbers[2] = {};
    const DiskLibError error = DiskLibBlockTrackGetTracker(handle, false, &tracker, numbers);
    // An error of an earlier query stays with the session and is returned again, because changes
    // may be missing since then. A tracker that can't be reached is reported but not remembered.
    if (!DiskLibOk(error) || !DiskLibOk(session->error)) {
        return DiskLibOk(error) ? session->error : error;
    }
    BlockTrackEpoch* position = &session->position;
    ChangeMap* map = nullptr;
    // The tracker gives up the map collected since the position. With a position of 5 and an end
    // of 8 the record covers 5 to 8, and the next query starts at 8.
    session->error =
        FromTracker(ChangeTracker_SwapChangeMap(tracker, position->uuid, position->epoch, &map));
    if (DiskLibOk(session->error)) {
        *changes = NewChangeInfo(position->uuid, position->epoch, map->endEpoch, map);
        std::copy(numbers, numbers + 2, (*changes)->kernelValues);
        // Moved only after the record was made, which needs the old epoch as its start.
        position->epoch = map->endEpoch;
    }
    return session->error;
}

DiskLibError DiskLib_BlockTrackEndSession(DiskLibHandle handle, BlockTrackSession* session) {
    if (session == nullptr) {
        return DISKLIB_INVAL;
    }
    ChangeTracker* tracker = nullptr;
    const DiskLibError error = DiskLibBlockTrackGetTracker(handle, false, &tracker);
    // On this path the session is not freed and still belongs to the caller.
    if (!DiskLibOk(error)) {
        return error;
    }
    // From here on the session is freed whatever the result, so the caller must not use it again.
    const std::unique_ptr<BlockTrackSession> ended(session);
    return !DiskLibOk(ended->error) ? ended->error
                                    : FromTracker(ChangeTracker_RemoveChangeMap(
                                          tracker, ended->position.uuid, ended->position.epoch));
}

// --- Other disks

DiskLibError DiskLib_BlockTrackMerge(DiskLibHandle source, const BlockTrackEpoch* epoch,
                                     DiskLibHandle destination) {
    if (epoch == nullptr) {
        return DISKLIB_INVAL;
    }
    ChangeTracker* from = nullptr;
    ChangeTracker* to = nullptr;
    // The source is only read and may be read-only; the destination takes the changes and must be
    // writable.
    DiskLibError error = DiskLibBlockTrackGetTracker(source, true, &from);
    if (DiskLibOk(error)) {
        error = DiskLibBlockTrackGetTracker(destination, false, &to);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    // Source, destination and epoch must belong to one history, or the epoch's number would mean
    // something else in each.
    if (memcmp(from->uuid, to->uuid, CHANGETRACKER_UUID_SIZE) != 0 ||
        memcmp(from->uuid, epoch->uuid, CHANGETRACKER_UUID_SIZE) != 0) {
        return FromTracker(CHANGETRACKER_INVALIDUUID);
    }
    if (from->capacity != to->capacity) {
        return FromTracker(CHANGETRACKER_INVALIDSIZE);
    }
    return FromTracker(ChangeTracker_Merge(from, epoch->epoch, to));
}

DiskLibError DiskLib_BlockTrackClone(DiskLibHandle source, const char* newDiskPath,
                                     DiskLibHandle destination) {
    if (!DiskLibHandleIsValid(source) || !DiskLibHandleIsValid(destination) ||
        newDiskPath == nullptr) {
        return DISKLIB_INVAL;
    }
    // The destination gives up its own tracker first, so that the copy can take its place on the
    // handle. If a later step fails, it has none.
    DiskLibError error = DiskLibBlockTrackShutdown(destination, TrackingEnd::Suspend);
    OwnedChainInfo info;
    if (DiskLibOk(error)) {
        error = GetInfo(source, &info);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    ChangeTracker* clone = nullptr;
    ChangeTrackerError trackerError = CHANGETRACKER_OK;
    if (ChangeTracker* tracker = source->changeTracker; tracker != nullptr) {
        // Fetches the writes that the kernel still holds, so that the copy has them.
        ChangeTrackerQlx_UpdateChangeInfo(source, nullptr, nullptr);
        SyncBeforeHistory(source, tracker);  // whose data a snapshot has
        trackerError = ChangeTracker_Clone(tracker, newDiskPath, &clone);
    } else if (const std::string path = DiskLibTrackingFile(info->links.front()); !path.empty()) {
        trackerError = ChangeTracker_CloneFile(path.c_str(), info->links.front()->capacity, 0,
                                               newDiskPath, &clone);
    }
    return trackerError == CHANGETRACKER_OK
               ? AttachClone(destination, clone)
               : Failed("copy the change tracking file", FromTracker(trackerError));
}

DiskLibError DiskLib_BlockTrackRdmClone(const char* sourceTrackFile, DiskLibHandle destination) {
    OwnedChainInfo info;
    DiskLibError error = sourceTrackFile != nullptr ? GetInfo(destination, &info) : DISKLIB_INVAL;
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkInfo* link = info->links.front();
    std::string path;
    // Comes before the destination's tracking is suspended, so a name that can't be had leaves the
    // destination as it was.
    ChangeTrackerError trackerError = ChangeTrackerClaimName(link->fileName, &path);
    if (trackerError != CHANGETRACKER_OK) {
        return FromTracker(trackerError);
    }
    error = DiskLibBlockTrackShutdown(destination, TrackingEnd::Suspend);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (!File_Copy(sourceTrackFile, path.c_str(), true)) {
        TRACK_LOG(logInfo, "Failed to copy change tracking info from %s to %s.", sourceTrackFile,
                  path.c_str());
        return DISKLIB_INVAL;
    }
    ChangeTracker* tracker = nullptr;
    // The copied file is opened as the destination's own tracker, and Attach then enters its name
    // in the descriptor.
    trackerError = ChangeTracker_Resume(path.c_str(), link->fileName, destination->openFlags,
                                        link->capacity, &tracker);
    if (trackerError != CHANGETRACKER_OK) {
        TRACK_LOG(logInfo, "Failed to resume change tracker from %s.", path.c_str());
        return FromTracker(trackerError);
    }
    return Attach(destination, tracker);
}

DiskLibError DiskLib_BlockTrackStartCombine(DiskLibHandle handle, uint32_t firstLink,
                                            uint32_t numLinks, ChangeTracker** target) {
    *target = nullptr;
    OwnedChainInfo info;
    DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The last link of the range: 3 and 2 give 4. A sum that wraps is caught by the comparison
    // with firstLink: 2 and 0xFFFFFFFF give 0.
    const uint32_t index = firstLink + numLinks - 1;
    if (numLinks == 0 || index < firstLink || index >= info->links.size()) {
        return DISKLIB_INVAL;
    }
    const DiskLinkInfo* link = info->links[index];
    const bool hasFile = !DiskLibTrackingFile(link).empty();
    // Of the disk itself, or of the snapshot that the first link stands for.
    const std::string file = firstLink > 0 ? DiskLibTrackingFile(info->links[firstLink]) : "";
    OwnedTracker snapshot;
    // The result is not needed: without a file or after an error the snapshot stays null, and the
    // combining starts without a source.
    OpenHistory(file, link->capacity, true, &snapshot);
    const ChangeTrackerError trackerError = ChangeTracker_StartCombine(
        firstLink > 0 ? snapshot.get() : handle->changeTracker.load(), link->fileName,
        DiskLib_IsTrackable(link->createType), hasFile, target);
    if (*target != nullptr) {
        (*target)->sourceOfCombine = file;
    }
    if (trackerError != CHANGETRACKER_OK) {
        return FromTracker(trackerError);
    }
    // The descriptor changes only if it disagrees with the outcome: a new target without a name
    // gets one, and a name without a target is cleared.
    if ((*target != nullptr) == hasFile) {
        return DISKLIB_SUCCESS;
    }
    error = DiskChainSetTrackFileName(handle->chain, index,
                                      *target != nullptr ? (*target)->path.c_str() : nullptr);
    return DiskLibOk(error) ? error : Failed("set change block tracking file name", error);
}

DiskLibError DiskLib_BlockTrackEndCombine(DiskLibHandle handle, bool copy, ChangeTracker* target) {
    if (target == nullptr) {
        return DISKLIB_SUCCESS;
    }
    const std::string file = target->sourceOfCombine;
    OwnedTracker snapshot;
    OpenHistory(file, target->capacity, true, &snapshot);
    // Without a file the source is the disk's own tracker, which must have its latest changes
    // before it is copied. The history of a snapshot comes from its file and needs no flush.
    const DiskLibError error =
        copy && file.empty() ? DiskLib_BlockTrackFlush(handle) : DISKLIB_SUCCESS;
    ChangeTracker* source = file.empty() ? handle->changeTracker.load() : snapshot.get();
    // The target is ended in any case. A failed flush or a missing source only turns the copying
    // off, and the flush's error is the one returned.
    const ChangeTrackerError trackerError =
        ChangeTracker_EndCombine(target, source, copy && DiskLibOk(error) && source != nullptr);
    return DiskLibOk(error) ? FromTracker(trackerError) : error;
}

// --- Snapshots that the storage takes

DiskLibError DiskLib_BlockTrackSnapshotPrepare(DiskLibHandle handle, BlockTrackPreparedCB done,
                                               void* doneData, DiskLibProgressFunc progress,
                                               void* progressData) {
    ChangeTracker* tracker = DiskLibHandleIsValid(handle) ? handle->changeTracker.load() : nullptr;
    if (tracker == nullptr || !tracker->HasFile()) {  // there is nothing to wait for
        // The result goes to done on each path and the return value is DISKLIB_ASYNC throughout,
        // so done may run before this function returns.
        done(doneData, 0, DiskLibHandleIsValid(handle) ? DISKLIB_SUCCESS : DISKLIB_INVAL);
        return DISKLIB_ASYNC;
    }
    DiskLibError error = DiskLib_BlockTrackFlush(handle);
    if (DiskLibOk(error)) {
        error = FromTracker(ChangeTracker_Mirror(tracker));
    }
    auto waiting = std::make_unique<Preparation>(handle, done, doneData, progress, progressData);
    if (DiskLibOk(error) &&
        Poll_Callback(pollClasses, PollFlagPeriodic, DiskLibBlockTrackMirrorProgress, waiting.get(),
                      PollEventTimer, pollInterval, nullptr) == POLL_REGISTERED) {
        // The timer owns the preparation once it is registered. Before that, a failure frees it
        // here.
        waiting.release();
        return DISKLIB_ASYNC;
    }
    if (DiskLibOk(error)) {
        // The mirror is running but nothing would watch it, so it is ended again.
        DiskLib_BlockTrackSnapshotFailed(handle);
        error = DISKLIB_INVAL;
    }
    done(doneData, 0, Failed("mirror the tracking file", error));
    return DISKLIB_ASYNC;
}

DiskLibError DiskLib_BlockTrackSnapshotFailed(DiskLibHandle handle) {
    ChangeTracker* tracker = DiskLibHandleIsValid(handle) ? handle->changeTracker.load() : nullptr;
    // Without a tracker there is no mirror to end, which counts as success.
    const DiskLibError error =
        tracker != nullptr ? FromTracker(ChangeTracker_UnMirror(tracker, true)) : DISKLIB_SUCCESS;
    return DiskLibOk(error) ? error : Failed("unmirror block tracking", error);
}

// --- Names

char* DiskLib_BlockTrackFileName(DiskLibHandle handle) {
    OwnedChainInfo info;
    if (!DiskLibOk(GetInfo(handle, &info))) {
        return nullptr;
    }
    const ChangeTracker* tracker = handle->changeTracker;
    // The tracker's own path goes before the name in the descriptor. An empty one gives NULL; any
    // other is a copy that the caller frees.
    const std::string path =
        tracker != nullptr ? tracker->path : DiskLibTrackingFile(info->links.front());
    return !path.empty() ? UtilSafeStrdup0(path.c_str()) : nullptr;
}

char* DiskLib_BlockTrackMakeFileName(const char* path) {
    return path != nullptr ? ChangeTracker_MakeFileName(path) : nullptr;
}

DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle handle) {
    OwnedChainInfo info;
    DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const Owned<char> name(ChangeTracker_MakeFileName(info->links.front()->fileName));
    // Changes the descriptor alone: no file is made and no tracker started.
    error = DiskChainSetTrackFileName(handle->chain, 0, name.get());
    return DiskLibOk(error) ? error : Failed("set change block tracking file name", error);
}

uint32_t DiskLib_BlockTrackGetFD(DiskLibHandle handle) {
    // UINT32_MAX stands for no descriptor, as 0 could be a real one.
    return DiskLibHandleIsValid(handle) ? ChangeTrackerQlx_GetFD(handle) : UINT32_MAX;
}

bool DiskLib_BlockTrackSetFD(DiskLibHandle handle, uint32_t descriptor) {
    return DiskLibHandleIsValid(handle) && ChangeTrackerQlx_SetFD(handle, descriptor);
}
