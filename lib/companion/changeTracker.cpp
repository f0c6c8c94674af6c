// Recording changes and answering what changed.
#include "companion/changeTracker.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/owned.h"
#include "companion/changeTrackerInt.h"
#include "io/file.h"
#include "system/uuid.h"

namespace {

constexpr uint32_t flushInterval = 100000;  // of calls without `force`
constexpr uint32_t lastEpoch = 0xFFFFFFFE;
constexpr uint32_t epochForNewHistory = 0xFFFFFF00;

bool IsHistory(const ChangeTracker* tracker, const char* uuid) {
    return uuid != nullptr && memcmp(uuid, tracker->uuid, CHANGETRACKER_UUID_SIZE) == 0;
}

// What a question about the file's epochs needs.
ChangeTrackerError CheckQuestion(const ChangeTracker* tracker, const char* uuid, uint32_t epoch) {
    if (tracker->invalid) {
        return CHANGETRACKER_NEEDREINIT;
    }
    if (!IsHistory(tracker, uuid)) {
        return CHANGETRACKER_INVALIDUUID;
    }
    if (epoch > tracker->committedEpoch) {
        return CHANGETRACKER_INVALIDRANGE;
    }
    return epoch == 0 && !ChangeTracker_AllUsedBlocksAreMarked(tracker) ? CHANGETRACKER_INVALIDEPOCH
                                                                        : CHANGETRACKER_OK;
}

// The changes that may not be in the file yet: those of the map and of the older ones down to the
// last flush.
uint32_t CountUnwritten(const ChangeTracker* tracker, size_t index) {
    const auto& maps = tracker->maps;
    const uint32_t next = index + 1 < maps.size() ? maps[index + 1]->epoch : tracker->currentEpoch;
    if (tracker->committedEpoch >= next) {
        return 0;
    }
    uint32_t count = maps[index]->NumChanged();
    for (; index > 0 && tracker->committedEpoch < maps[index]->epoch; index--) {
        count += maps[index - 1]->NumChanged();
    }
    return count;
}

// A session's map; the tracker's own isn't for others.
ChangeTrackerError FindSession(const ChangeTracker* tracker, const char* uuid, uint32_t epoch,
                               size_t* index) {
    if (!IsHistory(tracker, uuid)) {
        return CHANGETRACKER_INVALIDUUID;
    }
    *index = ChangeTrackerFindMap(tracker, epoch);
    return *index == tracker->maps.size() || epoch == tracker->committedEpoch
               ? CHANGETRACKER_INVALIDEPOCH
               : CHANGETRACKER_OK;
}

// Gives the changes the epoch of the newest map, which was started for this. After a failure they
// are still to be written.
ChangeTrackerError WriteChanges(ChangeTracker* tracker, const ChangeMap* changes, uint32_t mode) {
    ChangeTrackerHeader& header = tracker->header;
    const uint32_t epoch = header.currentEpoch;
    const uint32_t lastChange = header.lastChangeEpoch;
    ChangeTrackerError error = ChangeTrackerUpdateOnDisk(tracker, changes, epoch);
    if (error == CHANGETRACKER_OK) {
        header.lastChangeEpoch = epoch;
        error = ChangeTrackerUpdateHeader(tracker, mode);
    }
    const std::lock_guard lock(tracker->mapLock);
    if (error == CHANGETRACKER_OK) {
        const uint32_t committed = std::exchange(tracker->committedEpoch, epoch);
        ChangeTrackerTakeMap(tracker, ChangeTrackerFindMap(tracker, committed));
    } else {
        header.lastChangeEpoch = lastChange;
        ChangeTrackerTakeMap(tracker, ChangeTrackerFindMap(tracker, epoch));
    }
    return error;
}

}  // namespace

// --- Maps

OwnedChangeMap ChangeMapCreate(const ChangeTracker* tracker) {
    CBTBitmap* bits = nullptr;
    if (CBTBitmap_Create(&bits, CBTBITMAP_SET_WITHOUT_MEMORY) != CBTBITMAP_SUCCESS) {
        return nullptr;
    }
    auto* map = new ChangeMap();
    map->capacity = tracker->capacity;
    map->blockSize = tracker->blockSize;
    map->bits = bits;
    return OwnedChangeMap(map);
}

void ChangeMapMerge(ChangeMap* destination, const ChangeMap* source) {
    CBTBitmap_Merge(destination->bits, source->bits);  // never fails for want of memory
}

void ChangeTracker_FreeChangeMap(ChangeMap* map) {
    if (map != nullptr) {
        CBTBitmap_Destroy(map->bits);
        delete map;
    }
}

void ChangeTrackerPushMap(ChangeTracker* tracker, OwnedChangeMap map) {
    map->epoch = tracker->currentEpoch++;
    tracker->maps.push_back(std::move(map));
}

size_t ChangeTrackerFindMap(const ChangeTracker* tracker, uint32_t epoch) {
    const auto& maps = tracker->maps;
    return std::find_if(maps.begin(), maps.end(),
                        [&](const OwnedChangeMap& map) { return map->epoch == epoch; }) -
           maps.begin();
}

OwnedChangeMap ChangeTrackerTakeMap(ChangeTracker* tracker, size_t index) {
    OwnedChangeMap map = std::move(tracker->maps[index]);
    if (index > 0) {  // whose session began earlier and has to hear of them, too
        ChangeMapMerge(tracker->maps[index - 1].get(), map.get());
    }
    tracker->maps.erase(tracker->maps.begin() + static_cast<ptrdiff_t>(index));
    map->endEpoch = tracker->currentEpoch;
    return map;
}

ChangeTrackerError ChangeTrackerAddChanges(ChangeTracker* tracker, const ChangeMap* changes) {
    const std::lock_guard lock(tracker->mapLock);
    if (tracker->maps.empty()) {
        return CHANGETRACKER_NEEDREINIT;
    }
    if (changes->blockSize != tracker->blockSize) {
        return CHANGETRACKER_INVALIDSIZE;
    }
    ChangeMapMerge(tracker->maps.back().get(), changes);
    return CHANGETRACKER_OK;
}

// --- Life

ChangeTrackerError ChangeTracker_Init(const char* diskPath, uint64_t capacity, uint64_t blockSize,
                                      uint32_t type, ChangeTracker** tracker) {
    std::string path;
    if (diskPath != nullptr) {
        const ChangeTrackerError error = ChangeTrackerClaimName(diskPath, &path);
        if (error != CHANGETRACKER_OK) {
            *tracker = nullptr;
            return error;
        }
        ChangeTrackerRemoveMirror(path.c_str());
    }
    return ChangeTrackerInitInternal(diskPath != nullptr ? path.c_str() : nullptr, diskPath,
                                     capacity, blockSize, type, tracker);
}

ChangeTrackerError ChangeTracker_Resume(const char* trackingPath, const char* diskPath,
                                        DiskLibOpenFlags diskFlags, uint64_t capacity,
                                        ChangeTracker** tracker) {
    if ((diskFlags & (OPEN_NOIO | OPEN_RDONLY)) == 0) {
        ChangeTrackerRemoveMirror(trackingPath);
    }
    return ChangeTrackerOpenInt(trackingPath, diskPath, diskFlags, capacity, true, tracker);
}

void ChangeTracker_Done(ChangeTracker* tracker) {
    if (tracker != nullptr) {
        ChangeTracker_UnMirror(tracker, true);
        FileIO_Close(&tracker->file);
        delete tracker;
    }
}

ChangeTrackerError ChangeTracker_Suspend(ChangeTracker* tracker) {
    if (tracker == nullptr) {
        return CHANGETRACKER_OK;
    }
    ChangeTrackerError error = CHANGETRACKER_OK;
    if (!tracker->readOnly && tracker->HasFile()) {
        error = ChangeTrackerFlushChangeInfo(tracker, CTK_MODE_CLEAN);
        if (error != CHANGETRACKER_OK) {
            CTK_LOG(logInfo, "Could not flush change tracking info into file \"%s\".",
                    tracker->path.c_str());
        }
    }
    ChangeTracker_Done(tracker);
    return error;
}

ChangeTrackerError ChangeTracker_Stop(ChangeTracker* tracker, const char* trackingPath) {
    std::string path = trackingPath != nullptr ? trackingPath : "";
    if (tracker != nullptr && path.empty()) {
        path = tracker->path;
    }
    ChangeTracker_Done(tracker);
    if (path.empty()) {
        return CHANGETRACKER_OK;
    }
    CTK_LOG(logInfo, "Unlinking change tracking info %s.", path.c_str());
    if (File_UnlinkIfExists(path.c_str()) != 0) {
        CTK_LOG(logInfo, "Could not unlink tracking file \"%s\".", path.c_str());
        return CHANGETRACKER_CTKUNLINK;
    }
    return CHANGETRACKER_OK;
}

// --- Recording

uint32_t ChangeTracker_UpdateData(ChangeTracker* tracker, uint64_t start, uint64_t numSectors) {
    const std::lock_guard lock(tracker->mapLock);
    if (tracker->maps.empty() || numSectors == 0) {
        return 0;
    }
    const ChangeMap* map = tracker->maps.back().get();
    CBTBitmap_SetInRange(map->bits, start / map->blockSize,
                         (start + numSectors - 1) / map->blockSize);
    return map->NumChanged();
}

ChangeTrackerError ChangeTracker_UpdateChanges(ChangeMap* map, uint64_t first, uint64_t numBlocks,
                                               ChangeTrackerPredicate changed, void* context) {
    for (uint64_t i = 0; i < numBlocks;) {
        if (!changed(context, i)) {
            i++;
            continue;
        }
        const uint64_t start = i;
        while (i < numBlocks && changed(context, i)) {
            i++;
        }
        if (CBTBitmap_SetInRange(map->bits, first + start, first + i - 1) != CBTBITMAP_SUCCESS) {
            CTK_LOG(logWarning, "Failed to set bits in the bitmap.");
            return CHANGETRACKER_FAILED;
        }
    }
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_Flush(ChangeTracker* tracker, bool force) {
    if (tracker->readOnly || !tracker->HasFile()) {
        return CHANGETRACKER_OK;
    }
    if (!force && tracker->flushCountdown.fetch_sub(1, std::memory_order_relaxed) != 1) {
        return CHANGETRACKER_OK;
    }
    CTK_LOG(logInfo, "%s flush of change info for \"%s\".", force ? "Forcing" : "Periodic",
            tracker->path.c_str());
    const std::lock_guard lock(tracker->operationLock);
    const ChangeTrackerError error = ChangeTrackerFlushChangeInfo(tracker, CTK_MODE_IN_USE);
    tracker->flushCountdown = flushInterval;
    return error;
}

ChangeTrackerError ChangeTrackerStartOver(ChangeTracker* tracker) {
    const Owned<char> uuid(UUID_CreateRandom());
    OwnedChangeMap changes = ChangeMapCreate(tracker);
    if (uuid == nullptr || changes == nullptr) {
        return CHANGETRACKER_FAILED;
    }
    const ChangeTrackerError error = ChangeTrackerRewriteEpochs(tracker, 1, true);
    if (error != CHANGETRACKER_OK) {
        tracker->invalid = true;
        return error;
    }
    const std::lock_guard lock(tracker->mapLock);
    for (const OwnedChangeMap& map : tracker->maps) {
        ChangeMapMerge(changes.get(), map.get());
    }
    tracker->maps.clear();
    memcpy(tracker->uuid, uuid.get(), strlen(uuid.get()) + 1);
    tracker->committedEpoch = tracker->currentEpoch = 1;
    tracker->header.currentEpoch = tracker->header.lastChangeEpoch = 1;
    tracker->header.flags &= ~CTK_HANDED_ON;
    ChangeTrackerPushMap(tracker, std::move(changes));
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTrackerFlushChangeInfo(ChangeTracker* tracker, uint32_t mode) {
    if (tracker->invalid) {
        return CHANGETRACKER_NEEDREINIT;
    }
    const OwnedChangeMap changes = ChangeMapCreate(tracker);
    OwnedChangeMap next = ChangeMapCreate(tracker);
    if (changes == nullptr || next == nullptr) {
        return CHANGETRACKER_NOMEM;
    }
    ChangeTrackerHeader& header = tracker->header;
    const uint32_t committed = tracker->committedEpoch;
    bool startOver = tracker->currentEpoch > epochForNewHistory;
    {
        const std::lock_guard lock(tracker->mapLock);
        for (const OwnedChangeMap& map : tracker->maps) {
            if (map->epoch >= committed) {
                ChangeMapMerge(changes.get(), map.get());
            }
        }
        const bool changed = changes->NumChanged() > 0;
        const bool goesOn = changed || tracker->currentEpoch - 1 > header.currentEpoch;
        startOver |= goesOn && (header.flags & CTK_HANDED_ON) != 0;
        if (changed && !startOver) {  // what is written from here on is for the next flush
            header.currentEpoch = tracker->currentEpoch;
            ChangeTrackerPushMap(tracker, std::move(next));
        }
    }
    if (startOver) {
        const ChangeTrackerError error = ChangeTrackerStartOver(tracker);
        return error == CHANGETRACKER_OK ? ChangeTrackerFlushChangeInfo(tracker, mode) : error;
    }
    if (changes->NumChanged() == 0) {
        // The last epoch that anybody knows. A snapshot that is opened and closed again mustn't get
        // ahead of the disk, which goes on from the same one.
        header.currentEpoch = std::max(header.currentEpoch, tracker->currentEpoch - 1);
        return ChangeTrackerUpdateHeader(tracker, mode);
    }
    return WriteChanges(tracker, changes.get(), mode);
}

bool ChangeTracker_AllUsedBlocksAreMarked(const ChangeTracker* tracker) {
    const std::lock_guard lock(tracker->operationLock);
    return (tracker->header.flags & CTK_ALL_USED_MARKED) != 0;
}

void ChangeTracker_SetAllUsedBlocksAsMarked(ChangeTracker* tracker) {
    const std::lock_guard lock(tracker->operationLock);
    tracker->header.flags |= CTK_ALL_USED_MARKED;
}

// --- Questions

ChangeTrackerError ChangeTracker_GetCommittedEpoch(ChangeTracker* tracker, char* uuid,
                                                   uint32_t* epoch) {
    const std::lock_guard lock(tracker->operationLock);
    if (tracker->invalid) {
        return CHANGETRACKER_NEEDREINIT;
    }
    memcpy(uuid, tracker->uuid, CHANGETRACKER_UUID_SIZE);
    *epoch = tracker->committedEpoch;
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_IncrementEpoch(ChangeTracker* tracker, uint32_t count) {
    const std::lock_guard operation(tracker->operationLock);
    const std::lock_guard lock(tracker->mapLock);
    if (count > lastEpoch || tracker->currentEpoch > lastEpoch - count) {
        return CHANGETRACKER_INVALIDRANGE;
    }
    tracker->currentEpoch += count;
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_ComputeChanges(ChangeTracker* tracker, const char* uuid,
                                                uint32_t epoch, ChangeMap** result) {
    *result = nullptr;
    const std::lock_guard operation(tracker->operationLock);
    ChangeTrackerError error = CheckQuestion(tracker, uuid, epoch);
    if (error != CHANGETRACKER_OK) {
        return error;
    }
    OwnedChangeMap changes = ChangeMapCreate(tracker);
    if (changes == nullptr) {
        return CHANGETRACKER_NOMEM;
    }
    if (epoch < tracker->committedEpoch && tracker->HasFile()) {
        error = ChangeTrackerReadChanges(tracker, epoch, changes.get());
        if (error != CHANGETRACKER_OK) {
            CTK_LOG(logInfo, "%s: Completed to compute changes for %s with error code(%d): %s.",
                    __func__, tracker->path.c_str(), error, ChangeTracker_Err2String(error));
            return error;
        }
    }
    const std::lock_guard lock(tracker->mapLock);
    for (const OwnedChangeMap& map : tracker->maps) {
        if (map->epoch >= epoch) {
            ChangeMapMerge(changes.get(), map.get());
        }
    }
    changes->epoch = epoch;
    changes->endEpoch = tracker->currentEpoch;
    changes->aggregate = changes->NumChanged();
    *result = changes.release();
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_AddChangeMap(ChangeTracker* tracker, ChangeMap* given, char* uuid,
                                              uint32_t* epoch) {
    const std::lock_guard operation(tracker->operationLock);
    OwnedChangeMap map = given != nullptr ? OwnedChangeMap(given) : ChangeMapCreate(tracker);
    if (map == nullptr) {
        return CHANGETRACKER_NOMEM;
    }
    if (map->capacity != tracker->capacity || map->blockSize != tracker->blockSize) {
        return CHANGETRACKER_INVALIDSIZE;
    }
    const std::lock_guard lock(tracker->mapLock);
    if (tracker->currentEpoch > lastEpoch) {  // until a flush starts over
        return CHANGETRACKER_INVALIDRANGE;
    }
    ChangeTrackerPushMap(tracker, std::move(map));
    if (uuid != nullptr) {
        memcpy(uuid, tracker->uuid, CHANGETRACKER_UUID_SIZE);
    }
    if (epoch != nullptr) {
        *epoch = tracker->maps.back()->epoch;
    }
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_SwapChangeMap(ChangeTracker* tracker, const char* uuid,
                                               uint32_t epoch, ChangeMap** result) {
    *result = nullptr;
    const std::lock_guard operation(tracker->operationLock);
    OwnedChangeMap next = ChangeMapCreate(tracker);
    if (next == nullptr) {
        return CHANGETRACKER_NOMEM;
    }
    const std::lock_guard lock(tracker->mapLock);
    size_t index = 0;
    const ChangeTrackerError error = FindSession(tracker, uuid, epoch, &index);
    if (error != CHANGETRACKER_OK || tracker->currentEpoch > lastEpoch) {
        return error != CHANGETRACKER_OK ? error : CHANGETRACKER_INVALIDRANGE;
    }
    const uint32_t unwritten = CountUnwritten(tracker, index);
    OwnedChangeMap map = ChangeTrackerTakeMap(tracker, index);
    map->aggregate = unwritten;
    for (; index < tracker->maps.size(); index++) {
        ChangeMapMerge(map.get(), tracker->maps[index].get());
    }
    ChangeTrackerPushMap(tracker, std::move(next));
    *result = map.release();
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_RemoveChangeMap(ChangeTracker* tracker, const char* uuid,
                                                 uint32_t epoch) {
    const std::lock_guard operation(tracker->operationLock);
    const std::lock_guard lock(tracker->mapLock);
    size_t index = 0;
    const ChangeTrackerError error = FindSession(tracker, uuid, epoch, &index);
    if (error == CHANGETRACKER_OK) {
        ChangeTrackerTakeMap(tracker, index);
    }
    return error;
}

ChangeTrackerError ChangeTracker_Merge(ChangeTracker* source, uint32_t epoch,
                                       ChangeTracker* destination) {
    ChangeMap* record = nullptr;
    const ChangeTrackerError error =
        ChangeTracker_ComputeChanges(source, source->uuid, epoch, &record);
    const OwnedChangeMap changes(record);
    if (error != CHANGETRACKER_OK) {
        CTK_LOG(logInfo, "%s: Could not compute changes from %d to %d: %s.", __func__, epoch,
                source->committedEpoch, ChangeTracker_Err2String(error));
        return error;
    }
    CTK_LOG(logInfo, "%s: Merging %u changes.", __func__, changes->NumChanged());
    return ChangeTrackerAddChanges(destination, changes.get());
}

// --- The blocks of an answer

ChangeTrackerError ChangeTracker_SetExtents(BlockTrackChangeInfo* info,
                                            const BlockTrackExtent* extents, uint32_t count,
                                            bool exact) {
    const ChangeMap* map = info->map;
    const uint64_t block = map->blockSize;
    const uint64_t capacity = map->capacity;
    for (const BlockTrackExtent* extent = extents; extent != extents + count; extent++) {
        if (extent->length == 0 || extent->offset >= capacity) {
            continue;
        }
        const uint64_t end = extent->offset + std::min(extent->length, capacity - extent->offset);
        const uint64_t first =
            exact ? extent->offset / block : (extent->offset + block - 1) / block;
        // The disk's last block may be a part of one, which is whole when the disk ends with it.
        const bool holdsBlock = end / block > first || (end == capacity && end > first * block);
        if (!exact && !holdsBlock) {
            continue;
        }
        if (CBTBitmap_SetInRange(map->bits, first, (end - 1) / block) != CBTBITMAP_SUCCESS) {
            CTK_LOG(logWarning, "Failed to set bits in the bitmap.");
            return CHANGETRACKER_FAILED;
        }
    }
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_GetExtents(const BlockTrackChangeInfo* info, uint64_t start,
                                            uint32_t max, BlockTrackExtent* extents,
                                            uint32_t* count, uint64_t* covered) {
    const ChangeMap* map = info->map;
    const uint64_t block = map->blockSize;
    const uint64_t capacity = map->capacity;
    *count = 0;
    if (start >= capacity) {
        return CHANGETRACKER_PASTEND;
    }
    ChangeMapVisit(map, start / block, (capacity - 1) / block, [&](uint64_t first, uint64_t last) {
        const uint64_t offset = first * block;
        extents[*count] = {offset, std::min((last + 1) * block, capacity) - offset};
        return ++*count < max;
    });
    const bool more = *count == max;
    *covered = (more ? extents[max - 1].offset + extents[max - 1].length : capacity) - start;
    return CHANGETRACKER_OK;
}

ChangeTrackerError ChangeTracker_MergeExtents(const BlockTrackChangeInfo* source,
                                              BlockTrackChangeInfo* destination) {
    if (source->map->blockSize != destination->map->blockSize) {
        return CHANGETRACKER_INVALIDSIZE;
    }
    ChangeMapMerge(destination->map, source->map);
    return CHANGETRACKER_OK;
}
