// Tracking files that go where their disk goes: grown, renamed, copied and combined.
#include <algorithm>
#include <cerrno>

#include "companion/changeTrackerInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "io/file.h"
#include "io/fileCopy.h"

namespace {

// Brings the maps to a larger block size and capacity. What isn't in the file yet goes to a map of
// the new committed epoch.
ChangeTrackerError Rescale(ChangeTracker* tracker, uint64_t factor) {
    // The new maps are built aside, so running out of memory leaves the tracker's maps as they
    // were. The caller must have set the new block size and capacity, since ChangeMapCreate goes
    // by the tracker.
    std::vector<OwnedChangeMap> scaled;
    const std::lock_guard lock(tracker->mapLock);
    for (const OwnedChangeMap& map : tracker->maps) {
        scaled.push_back(ChangeMapCreate(tracker));
        if (scaled.back() == nullptr) {
            return CHANGETRACKER_NOMEM;
        }
        ChangeMap* target = scaled.back().get();
        target->epoch = map->epoch;
        // A larger block counts as changed if any part of it was. With a factor of 4, the run 5 to
        // 9 becomes 1 to 2, which covers the old blocks 4 to 11: too much may be reported, but
        // nothing is missed.
        ChangeMapVisit(map.get(), 0, CBTBitmap_GetCapacity() - 1,
                       [&](uint64_t first, uint64_t last) {
                           CBTBitmap_SetInRange(target->bits, first / factor, last / factor);
                           return true;
                       });
    }
    OwnedChangeMap unwritten = ChangeMapCreate(tracker);
    if (unwritten == nullptr) {
        return CHANGETRACKER_NOMEM;
    }
    for (const OwnedChangeMap& map : scaled) {
        // Maps from the committed epoch on hold what the file lacks. Their changes are gathered in
        // one map, which will stand for the new epoch.
        if (map->epoch >= tracker->committedEpoch) {
            ChangeMapMerge(unwritten.get(), map.get());
        }
    }
    tracker->maps = std::move(scaled);
    // Looked up before the epoch moves, as the search goes by its number. The map can be taken out
    // below without loss, because its changes were merged into the new one.
    const size_t old = ChangeTrackerFindMap(tracker, tracker->committedEpoch);
    // Both epochs become the same new number: with a current epoch of 7, both are 8 afterwards.
    tracker->committedEpoch = ++tracker->currentEpoch;
    ChangeTrackerPushMap(tracker, std::move(unwritten));
    ChangeTrackerTakeMap(tracker, old);
    return CHANGETRACKER_OK;
}

// The file is a header followed by four bytes for each block, so 1000 blocks take 4000 bytes after
// the header. Entries are combined by the factor first: larger blocks can make the file shorter,
// and cutting it before that would lose entries at its end.
ChangeTrackerError ResizeFile(ChangeTracker* tracker, uint64_t factor, uint64_t numBlocks) {
    const ChangeTrackerError error = ChangeTrackerRewriteEpochs(tracker, factor, false);
    if (error != CHANGETRACKER_OK) {
        CTK_LOG(logWarning, "Reblocking change info failed: %s.", ChangeTracker_Err2String(error));
        return error;
    }
    if (!FileIO_Truncate(&tracker->file,
                         sizeof(ChangeTrackerHeader) + numBlocks * sizeof(uint32_t))) {
        CTK_LOG(logWarning, "%s: Could not extend tracking info to %lu; invalidating.", __func__,
                numBlocks);
        return CHANGETRACKER_IO;
    }
    return CHANGETRACKER_OK;
}

// Copies a file whose history holds for the new disk's data.
ChangeTrackerError ChangeTrackerCloneFD(uint64_t capacity, const char* newDiskPath,
                                        const FileIODescriptor* source, ChangeTracker** clone) {
    std::string path;
    ChangeTrackerError error = ChangeTrackerClaimName(newDiskPath, &path);
    // The file is created only under a name that could be claimed. If either step fails, nothing
    // is deleted, since no copy has been started.
    if (error == CHANGETRACKER_OK &&
        !DiskLibOk(DiskLibCreateFile(path.c_str(), newDiskPath, true))) {
        CTK_LOG(logInfo, "%s: Failed to create CTK file %s.", __func__, path.c_str());
        error = CHANGETRACKER_NOTOPEN;
    }
    if (error != CHANGETRACKER_OK) {
        return error;
    }
    error = ChangeTrackerCopyCtkFdToFile(path.c_str(), source);
    if (error == CHANGETRACKER_OK) {
        error = ChangeTrackerOpenInt(path.c_str(), newDiskPath, 0, capacity, false, clone);
    } else {
        CTK_LOG(logInfo, "%s: Failed to copy to CTK file %s.", __func__, path.c_str());
    }
    // An incomplete copy, or one that can't be opened, must not stay beside the new disk as if it
    // were its history.
    if (error != CHANGETRACKER_OK) {
        File_UnlinkIfExists(path.c_str());
    }
    return error;
}

// Used where the source's history can't be vouched for: a new file that knows of no changes is
// better than a copy that leaves some out.
ChangeTrackerError StartHistoryOfClone(uint64_t capacity, uint32_t type, const char* newDiskPath,
                                       ChangeTracker** clone) {
    CTK_LOG(logInfo, "The clone %s begins a history of its own.", newDiskPath);
    return ChangeTracker_Init(newDiskPath, capacity, 0, type, clone);
}

// The mirror of the file is what the clone needs already. FALSE: it has to be copied.
bool CloneMirrorToCtk(ChangeTracker* tracker, const char* newDiskPath, ChangeTracker** clone) {
    const std::string mirror = ChangeTrackerCompanionName(tracker->path, "mirror");
    ChangeTrackerProgress progress = {};
    // Relies on GetMirrorCopyProgress reporting less than the total until the kernel has finished.
    // If the progress can't be read, the mirror counts as incomplete.
    const bool isWhole =
        ChangeTracker_GetMirrorCopyProgress(tracker, &progress) == CHANGETRACKER_OK &&
        progress.done == progress.total;
    std::string path;
    // UnMirror comes first and so runs in any case: the tracker has no mirror afterwards, whatever
    // the result. Only a whole mirror keeps its file, which is then renamed to become the clone's.
    // If a later step fails, the leftover is removed and the caller copies instead.
    if (ChangeTracker_UnMirror(tracker, !isWhole) != CHANGETRACKER_OK || !isWhole ||
        ChangeTrackerClaimName(newDiskPath, &path) != CHANGETRACKER_OK ||
        File_Rename(mirror.c_str(), path.c_str()) != 0) {
        ChangeTrackerRemoveMirror(tracker->path.c_str());
        return false;
    }
    return ChangeTrackerOpenInt(path.c_str(), newDiskPath, 0, tracker->capacity, false, clone) ==
           CHANGETRACKER_OK;
}

// Replaces the file of a closed tracker by a clean copy of the source's.
ChangeTrackerError TakeHistoryOver(const std::string& path, const ChangeTracker* source) {
    // All work is done under the temporary name, so the file at path stays as it was until the
    // rename puts the finished copy in its place.
    const std::string temporary = path + "-tmp";
    if (!DiskLibOk(DiskLibCreateFile(temporary.c_str(), path.c_str(), true))) {
        CTK_LOG(logInfo, "%s: Failed to create CTK file %s.", __func__, temporary.c_str());
        return CHANGETRACKER_NOTOPEN;
    }
    ChangeTrackerError error = ChangeTrackerCopyCtkFdToFile(temporary.c_str(), &source->file);
    ChangeTracker* copy = nullptr;
    if (error == CHANGETRACKER_OK) {
        error = ChangeTrackerOpenInt(temporary.c_str(), path.c_str(), 0, source->capacity, false,
                                     &copy);
    }
    if (error == CHANGETRACKER_OK) {
        // Opened and suspended again before the rename, so a failure in either costs only the
        // temporary file.
        error = ChangeTracker_Suspend(copy);
    }
    if (error == CHANGETRACKER_OK && File_Rename(temporary.c_str(), path.c_str()) != 0) {
        CTK_LOG(logInfo, "%s: Failed to rename %s to %s.", __func__, temporary.c_str(),
                path.c_str());
        error = CHANGETRACKER_NOTOPEN;
    }
    if (error != CHANGETRACKER_OK) {
        File_UnlinkIfExists(temporary.c_str());
    }
    return error;
}

// The tracker goes on with the copy.
bool MoveByCopy(ChangeTracker* tracker, const std::string& path) {
    FileIODescriptor copy;
    FileIO_Invalidate(&copy);
    ChangeTrackerHeader header;
    if (!File_Copy(tracker->path.c_str(), path.c_str(), true)) {
        return false;
    }
    // The copy is synced before the original is deleted; otherwise a crash could leave neither of
    // them on the disk. Up to this point the tracker still works with its old file, and a failure
    // changes nothing for it.
    if (ChangeTrackerOpenOnDiskWork(path.c_str(), tracker->readOnly, false, &copy, &header) !=
            CHANGETRACKER_OK ||
        FileIO_Sync(&copy) != FILEIO_SUCCESS) {
        FileIO_Close(&copy);
        File_UnlinkIfExists(path.c_str());
        return false;
    }
    // The old descriptor is closed before it is overwritten. tracker->path still names the old
    // file here; Rename sets it afterwards.
    FileIO_Close(&tracker->file);
    tracker->file = copy;
    File_UnlinkIfExists(tracker->path.c_str());
    return true;
}

}  // namespace

ChangeTrackerError ChangeTracker_Resize(ChangeTracker* tracker, uint64_t capacity) {
    const std::lock_guard operation(tracker->operationLock);
    if (capacity == tracker->capacity) {
        return CHANGETRACKER_OK;
    }
    if (tracker->readOnly) {
        return CHANGETRACKER_NEEDRESIZE;
    }
    // Pending changes are written in the old block size, before the entries are combined. If that
    // fails, nothing has been resized and the tracker stays usable as it was.
    ChangeTrackerError error = tracker->HasFile()
                                   ? ChangeTrackerFlushChangeInfo(tracker, CTK_MODE_IN_USE)
                                   : CHANGETRACKER_OK;
    if (error != CHANGETRACKER_OK) {
        return error;
    }
    // The new block size has to be a whole multiple of the old one, since maps and file are
    // divided by the factor. Going from 128 to 256 sectors gives a factor of 2, and a capacity of
    // 1000 sectors then needs (1000 + 255) / 256 = 4 blocks.
    const uint64_t blockSize = ChangeTrackerBlockSize(capacity, tracker->blockSize, tracker->type);
    const uint64_t factor = blockSize / tracker->blockSize;
    const uint64_t numBlocks = (capacity + blockSize - 1) / blockSize;
    if (tracker->HasFile()) {
        error = ResizeFile(tracker, factor, numBlocks);
    }
    // Set even if the file couldn't be resized, since the disk has its new size anyway; the
    // tracker is marked invalid then. They must be in place before Rescale creates maps.
    tracker->capacity = capacity;
    tracker->blockSize = blockSize;
    if (error == CHANGETRACKER_OK) {
        error = Rescale(tracker, factor);
    }
    if (error == CHANGETRACKER_OK && tracker->HasFile()) {
        // Rescale has moved on to a new epoch, and the header has to follow or the file would
        // still name the former one.
        tracker->header.currentEpoch = tracker->committedEpoch;
        tracker->header.lastChangeEpoch = tracker->committedEpoch;
        error = ChangeTrackerUpdateHeader(tracker, CTK_MODE_IN_USE);
    }
    // File and maps may be at different block sizes after a failure halfway.
    if (error != CHANGETRACKER_OK) {
        tracker->invalid = true;
    }
    return error;
}

ChangeTrackerError ChangeTracker_Rename(ChangeTracker* tracker, const char* newDiskPath) {
    const std::lock_guard operation(tracker->operationLock);
    if (!tracker->HasFile()) {
        return CHANGETRACKER_OK;
    }
    // While mirrored, tracker->file is the node and the mirror's name depends on the old path. So
    // the mirror ends before the file moves, and it isn't set up again here.
    ChangeTracker_UnMirror(tracker, true);
    std::string path;
    const ChangeTrackerError error = ChangeTrackerClaimName(newDiskPath, &path);
    if (error != CHANGETRACKER_OK) {
        return error;
    }
    // The open file goes along, but to another file system.
    const int systemError = File_Rename(tracker->path.c_str(), path.c_str());
    // A rename within one file system needs nothing more, as the descriptor stays valid. EXDEV
    // means that the target is on another one, where only a copy helps. The path is changed only
    // after success.
    if (systemError != 0 && (systemError != EXDEV || !MoveByCopy(tracker, path))) {
        return CHANGETRACKER_RENAME;
    }
    tracker->path = path;
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_Clone(ChangeTracker* tracker, const char* newDiskPath,
                                       ChangeTracker** clone) {
    *clone = nullptr;
    // Success with *clone NULL: the new disk isn't tracked either, so callers have to check the
    // pointer too.
    if (!tracker->HasFile()) {
        return CHANGETRACKER_OK;
    }
    const std::lock_guard operation(tracker->operationLock);
    // The clone is made from the file, so changes known only in memory have to be flushed first. A
    // read-only tracker skips that.
    const bool trusted = !tracker->invalid &&
                         (tracker->readOnly || ChangeTrackerFlushChangeInfo(
                                                   tracker, CTK_MODE_IN_USE) == CHANGETRACKER_OK);
    if (trusted && tracker->mirror != nullptr && CloneMirrorToCtk(tracker, newDiskPath, clone)) {
        return CHANGETRACKER_OK;
    }
    return trusted ? ChangeTrackerCloneFD(tracker->capacity, newDiskPath, &tracker->file, clone)
                   : StartHistoryOfClone(tracker->capacity, tracker->type, newDiskPath, clone);
}

ChangeTrackerError ChangeTracker_CloneFile(const char* trackingPath, uint64_t capacity, uint64_t,
                                           const char* newDiskPath, ChangeTracker** clone) {
    *clone = nullptr;
    if (trackingPath == nullptr) {
        CTK_LOG(logWarning, "%s: No CTK file name specified.", __func__);
        return CHANGETRACKER_FAILED;
    }
    // Zeroed, so that the type below is defined even if the file couldn't be read.
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    ChangeTrackerHeader header = {};
    const ChangeTrackerError trust =
        ChangeTrackerOpenOnDiskWork(trackingPath, true, true, &file, &header);
    // A history for another capacity doesn't fit the new disk and is treated like one that can't
    // be relied on. The type comes from the file and is capped to the highest one accepted here.
    if (trust != CHANGETRACKER_OK || header.capacity != capacity) {
        FileIO_Close(&file);
        return StartHistoryOfClone(capacity, std::min(header.type, CHANGETRACKER_TYPE_FINE),
                                   newDiskPath, clone);
    }
    const ChangeTrackerError error = ChangeTrackerCloneFD(capacity, newDiskPath, &file, clone);
    FileIO_Close(&file);
    return error;
}

// *target may be NULL after success, when there is nothing to track in the target.
ChangeTrackerError ChangeTracker_StartCombine(ChangeTracker* tracker, const char* targetDiskPath,
                                              bool trackable, bool targetHasFile,
                                              ChangeTracker** target) {
    *target = nullptr;
    const std::string path = ChangeTrackerCompanionName(targetDiskPath, "ctk");
    // Without a history on the source's side none is kept for the target: a file of its own is
    // handed to ChangeTracker_Stop.
    if (tracker == nullptr || !tracker->HasFile()) {
        return targetHasFile && ChangeTrackerOwnsFile(path.c_str())
                   ? ChangeTracker_Stop(nullptr, path.c_str())
                   : CHANGETRACKER_OK;
    }
    // A file that the target has already is opened with the source's capacity; otherwise a new one
    // is begun if the target can be tracked.
    if (targetHasFile && File_Exists(path.c_str()) && ChangeTrackerOwnsFile(path.c_str())) {
        return ChangeTrackerOpenInt(path.c_str(), targetDiskPath, 0, tracker->capacity, false,
                                    target);
    }
    return trackable
               ? ChangeTracker_Init(targetDiskPath, tracker->capacity, 0, tracker->type, target)
               : CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_EndCombine(ChangeTracker* target, ChangeTracker* source,
                                            bool copy) {
    // Copied because target isn't to be used after ChangeTracker_Done. source is only touched if
    // copy is set, and only what its file holds is taken over, so its changes must have been
    // written before.
    const std::string path = target->path;
    ChangeTracker_Done(target);  // its file stays marked as in use
    if (!copy) {
        return CHANGETRACKER_OK;
    }
    const std::lock_guard operation(source->operationLock);
    return source->invalid ? CHANGETRACKER_NEEDREINIT : TakeHistoryOver(path, source);
}

// --- Mirrors

void ChangeTrackerRemoveMirror(const char* trackingPath) {
    // Works by name alone, without an open tracker. A file of that name that isn't recognized as
    // the tracker's own is left alone.
    const std::string path = ChangeTrackerCompanionName(trackingPath, "mirror");
    if (File_Exists(path.c_str()) && ChangeTrackerOwnsFile(path.c_str())) {
        File_UnlinkIfExists(path.c_str());
    }
}

ChangeTrackerError ChangeTracker_Mirror(ChangeTracker* tracker) {
    const std::lock_guard operation(tracker->operationLock);
    if (!tracker->HasFile() || tracker->mirror != nullptr) {
        return CHANGETRACKER_OK;
    }
    const std::string path = ChangeTrackerCompanionName(tracker->path, "mirror");
    FileIODescriptor copy;
    FileIO_Invalidate(&copy);
    if (!ChangeTrackerOwnsFile(path.c_str()) ||
        !DiskLibOk(DiskLibCreateFile(path.c_str(), tracker->path.c_str(), true))) {
        CTK_LOG(logWarning, "%s: Failed to create CTK file %s.", __func__, path.c_str());
        return CHANGETRACKER_NOTOPEN;
    }
    constexpr uint32_t access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    if (FileIO_Open(&copy, path.c_str(), access, FILEIO_OPEN) != FILEIO_SUCCESS) {
        Warning("DISKLIB-CTK   :%s: Failed to open the mirror file %s. Destroying it.\n", __func__,
                path.c_str());
        File_UnlinkIfExists(path.c_str());
        return CHANGETRACKER_NOTOPEN;
    }
    FileIODescriptor node;
    // After success the copy belongs to the mirror. After a failure it is still ours to close and
    // delete, and tracker->file hasn't been touched.
    if (!ChangeTrackerQlx_CreateMirror(&tracker->mirror, &node, &tracker->file, &copy)) {
        Warning("DISKLIB-CTK   :%s: Failed to create mirror node.\n", __func__);
        FileIO_CloseAndUnlink(&copy);
        return CHANGETRACKER_CREATEMIRROR;
    }
    // From here on the tracker writes through the node to both files. This has to come before the
    // copying starts, because UnMirror closes tracker->file and expects the node there, not the
    // original that the mirror holds.
    tracker->file = node;
    if (!ChangeTrackerQlx_MirrorCopyStart(tracker->mirror)) {
        Warning("DISKLIB-CTK   :%s: Failed to start mirror copy.\n", __func__);
        ChangeTracker_UnMirror(tracker, true);
        return CHANGETRACKER_STARTMIRRORCOPY;
    }
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_UnMirror(ChangeTracker* tracker, bool deleteMirrorFile) {
    // Clone, Rename and Mirror call this while they hold the same lock, so operationLock has to
    // allow being taken again by its thread.
    const std::lock_guard operation(tracker->operationLock);
    if (tracker->mirror == nullptr) {
        return CHANGETRACKER_OK;
    }
    const bool isEnded = ChangeTrackerQlx_MirrorCopyEnd(tracker->mirror);
    // The node's file is closed before the node is taken down. DestroyMirror then puts the
    // original descriptor back into tracker->file, even when it fails.
    FileIO_Close(&tracker->file);
    FileIODescriptor copy;
    const bool isDestroyed =
        ChangeTrackerQlx_DestroyMirror(&tracker->mirror, &tracker->file, &copy);
    const FileIOResult result =
        deleteMirrorFile ? FileIO_CloseAndUnlink(&copy) : FileIO_Close(&copy);
    if (!isEnded || !isDestroyed || result != FILEIO_SUCCESS) {
        Warning("DISKLIB-CTK   :%s: Failed to end the mirror of %s.\n", __func__,
                tracker->path.c_str());
    }
    // All steps are done in spite of errors, and the earliest failure is the one returned.
    if (!isEnded) {
        return CHANGETRACKER_ENDMIRRORCOPY;
    }
    if (!isDestroyed) {
        return CHANGETRACKER_DESTROYMIRROR;
    }
    return result == FILEIO_SUCCESS ? CHANGETRACKER_OK : CHANGETRACKER_IO;
}

ChangeTrackerError ChangeTracker_GetMirrorCopyProgress(const ChangeTracker* tracker,
                                                       ChangeTrackerProgress* progress) {
    const std::lock_guard operation(tracker->operationLock);
    // Unlike UnMirror, having no mirror is an error here, since there is no progress to tell.
    if (tracker->mirror == nullptr) {
        return CHANGETRACKER_FAILED;
    }
    return ChangeTrackerQlx_GetMirrorCopyProgress(tracker->mirror, progress)
               ? CHANGETRACKER_OK
               : CHANGETRACKER_MIRRORCOPYSTATUS;
}
