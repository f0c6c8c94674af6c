// Operations of a link that take their time: all extents share one completion record.
#include <algorithm>
#include <memory>

#include "disk/descriptorInt.h"
#include "disk/diskLinkInt.h"

namespace {

// A long operation of the link: a record that all extents share, and what is to happen at its end.
struct Maintenance {
    // Lies inside the object that its completion frees, so nobody may touch it after accounting
    // the last bytes.
    DiskLinkCompletionRecord record;
    std::unique_ptr<DiskLibProgressRecord> progress;
    DiskLibCompletionCB done;
    void* doneData;
};

// Runs when the shared record has nothing outstanding. It takes over the state, which lives until
// the caller's callback has returned and is then freed with its record and progress.
void MaintenanceDone(void* data, DiskLibError error) {
    const std::unique_ptr<Maintenance> state(static_cast<Maintenance*>(data));
    if (state->done != nullptr) {
        state->done(state->doneData, error);
    }
}

// The state belongs to its own completion from here on. Exactly `bytes` must be accounted to the
// record in the end, by the extents or by the function that started the work: with fewer, `done`
// would not be called and the state would stay.
Maintenance* StartMaintenance(uint64_t bytes, uint64_t work, DiskLibProgressFunc progress,
                              void* progressData, DiskLibCompletionCB done, void* doneData) {
    auto* state = new Maintenance();
    state->progress.reset(DiskLibProgressRecordCreate(work, progress, progressData));
    state->done = done;
    state->doneData = doneData;
    DiskLinkCompletionRecordInit(&state->record, bytes, MaintenanceDone, state);
    return state;
}

// For outcomes that are known before any extent was asked. The callback runs inside the call, so a
// caller must be ready for it before it sees DISKLIB_ASYNC.
DiskLibError Finish(DiskLibCompletionCB done, void* doneData, DiskLibError error) {
    if (done != nullptr) {
        done(doneData, error);
    }
    return DISKLIB_ASYNC;
}

uint64_t BytesOf(const Extent* extent) {
    return extent->params.size * DISKLIB_SECTOR_SIZE;
}

// An extent's answer to a cancelled shrink carries no bytes: its own record turns it into one share
// of the record for all.
struct CancelShare {
    DiskLinkCompletionRecord record;
    Maintenance* all;
};

// Serves both as the completion of a share's own record and as a plain call for an extent that
// answered at once. Either way it frees the share and accounts one unit to the common record.
void ShareDone(void* data, DiskLibError error) {
    const std::unique_ptr<CancelShare> share(static_cast<CancelShare*>(data));
    DiskLinkCompletionRecordUpdate(&share->all->record, 1, error);
}

}  // namespace

DiskLibError DiskLinkShrink(DiskLink* link, DiskLibProgressFunc progress, void* progressData,
                            DiskLibCompletionCB done, void* doneData, uint32_t mode,
                            const char* alternateDirectory) {
    const bool hasParent = DiskLinkHasParent(link);
    if (link->descriptor->type == DESCRIPTOR_LEGACY_COW && hasParent) {
        LINK_LOG(logError, "Cannot shrink legacy child.");
        return Finish(done, doneData, DISKLIB_CANTSHRINK);
    }
    if (!DiskLinkIsWritable(link)) {
        LINK_LOG(logError, "Cannot shrink read-only disk.");
        return Finish(done, doneData, DISKLIB_RDONLY);
    }
    uint64_t work = 0;
    DiskLinkGetWorkNeeded(EXTENT_WORK_SHRINK, link, hasParent, mode, &work);
    // The record starts with the bytes of the whole link, and each extent answers for its own
    // size.
    Maintenance* state = StartMaintenance(link->capacity * DISKLIB_SECTOR_SIZE, work, progress,
                                          progressData, done, doneData);
    DiskLibProgressRecord* record = state->progress.get();
    for (Extent *extent = link->extents, *next; extent != nullptr; extent = next) {
        next = extent->next;  // the record may be over, and the link closed, after the last one
        const uint64_t bytes = BytesOf(extent);
        const DiskLibError error =
            ExtentShrink(extent, &state->record, record, hasParent, mode, alternateDirectory);
        // An extent that returned DISKLIB_ASYNC accounts its bytes itself. For any other answer,
        // success included, that has to happen here, or the record would wait forever.
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(&state->record, bytes, error);
        }
    }
    return DISKLIB_ASYNC;
}

// A read-only link counts as done with success here, while a shrink fails on it. The extents
// report to the caller's progress record, so the state's own one gets neither work nor a function.
DiskLibError DiskLinkDefragment(DiskLink* link, DiskLibProgressRecord* progress,
                                DiskLibCompletionCB done, void* doneData,
                                const char* alternateDirectory) {
    if (!DiskLinkIsWritable(link)) {
        LINK_LOG(logInfo, "Link is read-only.");
        return Finish(done, doneData, DISKLIB_SUCCESS);
    }
    Maintenance* state =
        StartMaintenance(link->capacity * DISKLIB_SECTOR_SIZE, 0, nullptr, nullptr, done, doneData);
    for (Extent *extent = link->extents, *next; extent != nullptr; extent = next) {
        next = extent->next;
        const uint64_t bytes = BytesOf(extent);
        const DiskLibError error =
            ExtentDefragment(extent, &state->record, progress, alternateDirectory);
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(&state->record, bytes, error);
        }
    }
    return DISKLIB_ASYNC;
}

// Counts in shares instead of bytes: with three extents the record starts at 4, one for each
// extent and one for the walk.
DiskLibError DiskLinkShrinkCancel(DiskLink* link, DiskLibCompletionCB done, void* doneData) {
    uint64_t shares = 1;  // for the walk itself
    for (const Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        shares++;
    }
    Maintenance* state = StartMaintenance(shares, 0, nullptr, nullptr, done, doneData);
    // `next` can be read after the call here, because the walk's own share keeps the record from
    // finishing before the loop ends.
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        auto* share = new CancelShare();
        share->all = state;
        DiskLinkCompletionRecordInit(&share->record, 0, ShareDone, share);
        const DiskLibError error = ExtentShrinkCancel(extent, &share->record);
        if (error != DISKLIB_ASYNC) {
            if (!DiskLibOk(error)) {
                LINK_LOG(logError, "Failed to cancel shrink: %s", DiskLib_Err2String(error));
            }
            // No completion will come for this share, so it is settled and freed by hand.
            ShareDone(share, error);
        }
    }
    // Gives up the walk's share. If all extents have answered by now, the callback runs inside
    // this call; with no extents it does so too.
    DiskLinkCompletionRecordUpdate(&state->record, 1, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

// A read-only link or a bad range is returned as an error without a call of `done`. Once the work
// has started, errors of extents reach the caller only through the callback.
DiskLibError DiskLinkUnmap(DiskLink* link, uint64_t start, uint64_t count,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB done, void* doneData) {
    if (!DiskLinkIsWritable(link)) {
        LINK_LOG(logError, "Cannot unmap read-only disk.");
        return DISKLIB_RDONLY;
    }
    if (count == 0) {
        // Comes before the range check, so an empty request succeeds whatever its start is.
        return Finish(done, doneData, DISKLIB_SUCCESS);
    }
    // Subtracting instead of adding keeps a huge count from wrapping around. With a capacity of
    // 1000 and a start of 900, a count of 100 passes and 101 does not.
    if (start >= link->capacity || count > link->capacity - start) {
        LINK_LOG(logError, "Cannot unmap beyond disk size.");
        return DISKLIB_INVAL;
    }
    uint64_t work = 0;
    DiskLinkGetWorkNeeded(EXTENT_WORK_UNMAP, link, start, count, &work);
    Maintenance* state =
        StartMaintenance(count * DISKLIB_SECTOR_SIZE, work, progress, progressData, done, doneData);
    DiskLibProgressRecord* record = state->progress.get();
    const uint64_t end = start + count;
    for (Extent *extent = link->extents, *next; extent != nullptr; extent = next) {
        next = extent->next;
        const uint64_t extentStart = extent->params.startSector;
        // Cuts the request to this extent. With two extents of 1000 sectors each, start 900 and
        // count 300 give 900 to 1000 in the first and 1000 to 1200 in the second, which is offset
        // 0 and 200 sectors there. The pieces add up to the 300 sectors that the record started
        // with.
        const uint64_t from = std::max(start, extentStart);
        const uint64_t to = std::min(end, extentStart + extent->params.size);
        if (from >= to) {
            continue;
        }
        const DiskLibError error =
            ExtentUnmap(extent, from - extentStart, to - from, record, &state->record);
        if (error != DISKLIB_ASYNC) {
            LINK_LOG(logError, "Failed to unmap extent: %s", DiskLib_Err2String(error));
            DiskLinkCompletionRecordUpdate(&state->record, (to - from) * DISKLIB_SECTOR_SIZE,
                                           error);
        }
    }
    return DISKLIB_ASYNC;
}
