#include <algorithm>
#include <cstring>
#include <numeric>
#include <thread>
#include <utility>

#include "filter/diskLibVDFM.h"
#include "filter/notificationInt.h"
#include "system/msgList.h"

namespace {

constexpr PollClassSet completionClasses = 3;

// Guards the list of events under way and all that they keep of their filters. No function of a
// filter or a caller runs with it.
std::mutex lock;
std::vector<FiltLibNotification*>& running = *new std::vector<FiltLibNotification*>;

void LogFailure(const FiltLibDiskFilter* filter, DulseStatus status) {
    Log("FiltLib: %s: filter failed notification processing: \"%s\" (%d).\n", filter->name,
        FiltLib_ErrorToString(status), status);
}

bool IsFailure(DulseStatus status) {
    return status != DULSE_SUCCESS && status != DULSE_ASYNC;
}

// The filters of a disk, as far as there is a disk.
std::vector<FiltLibDiskFilter*> FiltersOf(const FiltLibContext* context) {
    std::vector<FiltLibDiskFilter*> filters;
    if (context != nullptr) {
        std::copy_if(context->filters.begin(), context->filters.end(), std::back_inserter(filters),
                     [](const FiltLibDiskFilter* filter) { return filter != nullptr; });
    }
    return filters;
}

// Says in the context what the filters are being called for.
class StateFlag {
public:
    StateFlag(FiltLibContext* context, FiltLibStateFlags flag) : mContext(context), mFlag(flag) {
        mContext->state |= mFlag;
    }
    ~StateFlag() {
        mContext->state &= ~mFlag;
    }

private:
    FiltLibContext* const mContext;
    const uint32_t mFlag;
};

struct ContextDeleter {
    void operator()(FiltLibContext* context) const {
        FiltLib_DestroyContext(context);
    }
};
using OwnedContext = std::unique_ptr<FiltLibContext, ContextDeleter>;

DulseStatus CreateContext(const char* caller, DiskLibHandle disk, const char* filters,
                          const DiskLibInfo* info, OwnedContext* result) {
    FiltLibContext* context = nullptr;
    const DulseStatus status = FiltLib_CreateContextFromFilters(disk, info, filters, &context);
    if (status != DULSE_SUCCESS) {
        Log("FiltLib: %s: Failed to create context: \"%s\" (%d).\n", caller,
            FiltLib_ErrorToString(status), status);
    }
    result->reset(context);
    return status;
}

// The new disk has the filter from now on.
DulseStatus AddToDisk(const FiltLibDiskFilter* filter) {
    const DiskLibError error = FiltLibDiskSetListed(filter, "iofilters", true);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to add %s to DDB: \"%s\" (%d).\n", filter->name,
            DiskLib_Err2String(error), error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

}  // namespace

DulseStatus FiltLibRefuse(FiltLibCompletionFunc completion, void* completionData,
                          DulseStatus status) {
    if (completion == nullptr) {
        return status;
    }
    completion(completionData, nullptr, DiskLib_MakeErrorFromFiltLib(status));
    return DULSE_ASYNC;
}

// --- Events

FiltLibNotification::FiltLibNotification(FiltLibContext* context, FiltLibNotificationParams params)
    : mContext(context), mParams(std::move(params)) {}

FiltLibNotification::~FiltLibNotification() {
    MsgList_Free(mMessages);
}

bool FiltLibNotification::IsStun() const {
    return mParams.kind == FILTLIB_STATE_STUN;
}

bool FiltLibNotification::IsDeferrable() const {
    return mParams.completion != nullptr || mParams.waitsForFilters;
}

std::unique_ptr<FiltLibNotification> FiltLibNotification::Begin(FiltLibContext* context,
                                                                FiltLibNotificationParams params) {
    if (params.numParticipants == 0) {
        params.numParticipants = FiltLibDiskGetFilterCount(context);
    }
    if (params.progressTotal == 0) {
        params.progressTotal = uint64_t{100} * params.numParticipants;
    }
    std::unique_ptr<FiltLibNotification> notification(
        new FiltLibNotification(context, std::move(params)));
    const std::lock_guard guard(lock);
    const bool isBusy = std::any_of(running.begin(), running.end(), [=](const auto* other) {
        return other->mContext == context && !other->IsStun();
    });
    if (isBusy && !notification->IsStun()) {
        return nullptr;
    }
    running.push_back(notification.get());
    context->state |= notification->mParams.kind;
    return notification;
}

void FiltLibNotification::Await(FiltLibDiskFilter* filter) {
    const std::lock_guard guard(lock);
    mAwaited[filter->filterClass] = filter;
    mHolds++;
}

DulseStatus FiltLibNotification::Answered(FiltLibDiskFilter* filter, DulseStatus status) {
    if (status == DULSE_ASYNC && IsDeferrable()) {
        return status;
    }
    if (status == DULSE_ASYNC) {  // and there is nobody to whom it could answer later
        status = DULSE_FILTER_FAILURE;
    }
    Settle(filter, status);
    return status;
}

// Takes a filter's answer, the first one that it gives.
void FiltLibNotification::Settle(FiltLibDiskFilter* filter, DulseStatus status) {
    {
        const std::lock_guard guard(lock);
        FiltLibDiskFilter*& awaited = mAwaited[filter->filterClass];
        if (awaited != filter) {
            return;
        }
        awaited = nullptr;
        if (status == DULSE_SUCCESS) {
            mPercent[filter->filterClass] = 100;
        }
    }
    if (status != DULSE_SUCCESS) {
        Log("FiltLib: %s: Notification completed with error: \"%s\" (%d).\n", filter->name,
            FiltLib_ErrorToString(status), status);
    }
    if (mParams.answered) {
        const std::lock_guard guard(mAnswering);
        mParams.answered(filter, status, &mMessages);
    }
    const bool goesOn = Report();
    Release(status == DULSE_SUCCESS && !goesOn ? DULSE_CANCELLED : status);
}

// Whoever gives up the last hold ends the event, which may be gone afterwards.
void FiltLibNotification::Release(DulseStatus status) {
    std::unique_lock guard(lock);
    if (mStatus == DULSE_SUCCESS) {
        mStatus = status;
    }
    mHolds--;
    mChanged.notify_all();
    if (mHolds != 0) {
        return;
    }
    mContext->state &= ~uint32_t{mParams.kind};
    std::erase(running, this);
    if (mParams.completion == nullptr) {
        return;
    }
    // The disk can't be closed before this is in its queue.
    const bool isScheduled = FiltLibSchedulePoll(mContext, completionClasses, Finish, this);
    guard.unlock();
    if (!isScheduled) {
        Finish(this);
    }
}

void FiltLibNotification::Finish(void* data) {
    const std::unique_ptr<FiltLibNotification> self(static_cast<FiltLibNotification*>(data));
    const DulseStatus status =
        self->mStatus == DULSE_SUCCESS ? self->mParams.success : self->mStatus;
    self->mParams.completion(self->mParams.completionData, self->mMessages,
                             DiskLib_MakeErrorFromFiltLib(status));
}

DulseStatus FiltLibNotification::End(std::unique_ptr<FiltLibNotification> notification,
                                     const std::function<void()>& awake) {
    if (notification->mParams.completion != nullptr) {
        notification.release()->Release(DULSE_SUCCESS);
        return DULSE_ASYNC;
    }
    notification->Release(DULSE_SUCCESS);
    std::unique_lock guard(lock);
    while (notification->mHolds != 0) {
        notification->mChanged.wait(
            guard, [&] { return notification->mHolds == 0 || notification->mIsWoken; });
        if (std::exchange(notification->mIsWoken, false)) {
            guard.unlock();
            awake();
            guard.lock();
        }
    }
    return notification->mStatus;
}

void FiltLibNotification::Wake() {
    const std::lock_guard guard(lock);
    mIsWoken = true;
    mChanged.notify_all();
}

void FiltLibNotification::CancelAll(FiltLibContext* context) {
    std::unique_lock guard(lock);
    std::vector<FiltLibNotification*> ending;
    for (FiltLibNotification* notification : running) {
        if (notification->mContext != context) {
            continue;
        }
        // One more hold, so that it stays until its filters are through.
        notification->mHolds++;
        ending.push_back(notification);
        if (notification->IsDeferrable()) {
            for (FiltLibDiskFilter*& filter : notification->mAwaited) {
                notification->mHolds -= std::exchange(filter, nullptr) != nullptr ? 1 : 0;
            }
        }
    }
    for (FiltLibNotification* notification : ending) {
        notification->mChanged.wait(guard, [&] { return notification->mHolds == 1; });
        guard.unlock();
        notification->Release(notification->IsDeferrable() ? DULSE_CANCELLED : DULSE_SUCCESS);
        guard.lock();
    }
}

// --- What callers and filters hear meanwhile

bool FiltLibNotification::Report() {
    if (mParams.progress == nullptr || mIsReporting.exchange(true)) {
        return true;  // never on two threads at once
    }
    uint64_t done = mParams.progressBefore;
    {
        const std::lock_guard guard(lock);
        done += std::accumulate(mPercent.begin(), mPercent.end(), uint64_t{0});
    }
    const bool goesOn = mParams.progress(mParams.progressData, done, mParams.progressTotal);
    mIsReporting = false;
    if (!goesOn) {
        Log("FiltLib: Progress callback failed, cancelling operation.\n");
    }
    return goesOn;
}

// The event that waits for the filter, which needn't exist.
FiltLibNotification* FiltLibNotification::Find(const FiltLibDiskFilter* filter, bool isStun) {
    const auto found =
        std::find_if(running.begin(), running.end(), [=](const FiltLibNotification* each) {
            return filter != nullptr && each->IsStun() == isStun &&
                   std::find(each->mAwaited.begin(), each->mAwaited.end(), filter) !=
                       each->mAwaited.end();
        });
    return found != running.end() ? *found : nullptr;
}

DulseStatus FiltLibNotification::Complete(FiltLibDiskFilter* filter, DulseStatus status) {
    FiltLibNotification* notification = nullptr;
    {
        const std::lock_guard guard(lock);
        notification = Find(filter, false);
        if (notification == nullptr) {
            return DULSE_SUCCESS;
        }
        notification->mHolds++;
    }
    status = FiltLibCheckedStatus(status);
    notification->Settle(filter, status == DULSE_ASYNC ? DULSE_FILTER_FAILURE : status);
    notification->Release(DULSE_SUCCESS);
    return DULSE_SUCCESS;
}

DulseStatus FiltLibNotification::ReportOf(FiltLibDiskFilter* filter, uint32_t percent,
                                          bool isStun) {
    std::unique_lock guard(lock);
    FiltLibNotification* notification = Find(filter, isStun);
    if (notification == nullptr) {
        return DULSE_BAD_PARAM;
    }
    if (percent > 100) {
        Log("FiltLib: %s: Invalid percentage for progress update: %u.\n", filter->name, percent);
        return DULSE_BAD_PARAM;
    }
    if (notification->mStatus != DULSE_SUCCESS) {
        Log("FiltLib: %s: Notification operation was cancelled with error, cancelling progress "
            "reporting: \"%s\" (%d).\n",
            filter->name, FiltLib_ErrorToString(notification->mStatus), notification->mStatus);
        return DULSE_CANCELLED;
    }
    uint32_t& last = notification->mPercent[filter->filterClass];
    if (percent < last) {
        Log("FiltLib: %s: New progress is less than previous in notification progress update: "
            "%u%%.\n",
            filter->name, percent);
        return DULSE_BAD_PARAM;
    }
    last = percent;
    notification->mHolds++;
    guard.unlock();
    const DulseStatus status = notification->Report() ? DULSE_SUCCESS : DULSE_CANCELLED;
    notification->Release(status);
    return status;
}

DulseStatus FiltLibNotification::Progress(FiltLibDiskFilter* filter, uint32_t percent) {
    return ReportOf(filter, percent, false);
}

DulseStatus FiltLibNotification::StunProgress(FiltLibDiskFilter* filter, uint32_t percent) {
    return ReportOf(filter, percent, true);
}

// --- Snapshots

DulseStatus FiltLib_NotifySnapshotPrepare(FiltLibContext* context, FiltLibCompletionFunc completion,
                                          void* completionData, DiskLibProgressFunc progress,
                                          void* progressData) {
    if (context == nullptr) {
        return FiltLibRefuse(completion, completionData, DULSE_SUCCESS);
    }
    auto notification = FiltLibNotification::Begin(context, {.kind = FILTLIB_STATE_SNAPSHOT,
                                                             .progress = progress,
                                                             .progressData = progressData,
                                                             .completion = completion,
                                                             .completionData = completionData});
    if (notification == nullptr) {
        return FiltLibRefuse(completion, completionData, DULSE_BUSY);
    }
    const auto* params = notification->Keep(DULSE_DiskSnapshotParams{
        .phase = DULSE_SNAPSHOT_PREPARE,
        .progress = FiltLibNotification::Progress,
        .completion = completion != nullptr ? FiltLibNotification::Complete : nullptr});
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        const DulseStatus status = notification->Invoke(filter, filter->ops.snapshot, params);
        if (IsFailure(status)) {
            LogFailure(filter, status);
            break;
        }
    }
    return FiltLibNotification::End(std::move(notification));
}

DulseStatus FiltLib_NotifySnapshot(DiskLibHandle disk, const char* filters, const DiskLibInfo* info,
                                   uint32_t type) {
    constexpr uint32_t numTypes = 8;
    if (type >= numTypes) {
        Log("FiltLib: %s: Invalid snapshot type: %d\n", __func__, type);
        return DULSE_BAD_PARAM;
    }
    if (filters == nullptr || *filters == '\0') {
        return DULSE_SUCCESS;
    }
    OwnedContext context;
    DulseStatus status = CreateContext(__func__, disk, filters, info, &context);
    const DULSE_DiskSnapshotParams params = {.phase = DULSE_SNAPSHOT_TAKEN, .type = type};
    for (FiltLibDiskFilter* filter : FiltersOf(context.get())) {
        if (filter->ops.snapshot != nullptr) {
            const StateFlag flag(context.get(), FILTLIB_STATE_SNAPSHOT);
            status = FiltLibNotDeferred(filter->ops.snapshot(filter, &params));
        }
        if (status != DULSE_SUCCESS) {
            Log("FiltLib: %s: diskSnapshot failed: \"%s\" (%d).\n", filter->name,
                FiltLib_ErrorToString(status), status);
            break;
        }
        status = AddToDisk(filter);
        if (status != DULSE_SUCCESS) {
            break;
        }
    }
    return status;
}

DulseStatus FiltLib_NotifySnapshotFailure(FiltLibContext* context) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    const StateFlag flag(context, FILTLIB_STATE_SNAPSHOT);
    const DULSE_DiskSnapshotParams params = {.phase = DULSE_SNAPSHOT_FAILED};
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        if (filter->ops.snapshot != nullptr) {
            filter->ops.snapshot(filter, &params);
        }
    }
    return DULSE_SUCCESS;
}

// --- Other changes of the disk

DulseStatus FiltLib_NotifyDiskGrow(FiltLibContext* context, uint64_t capacity,
                                   DiskLibProgressFunc progress, void* progressData) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    auto notification = FiltLibNotification::Begin(
        context, {.kind = FILTLIB_STATE_GROW, .progress = progress, .progressData = progressData});
    if (notification == nullptr) {
        return DULSE_BUSY;
    }
    const auto* params = notification->Keep(DULSE_DiskGrowParams{
        .capacity = capacity * DISKLIB_SECTOR_SIZE, .progress = FiltLibNotification::Progress});
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        if (notification->Invoke(filter, filter->ops.grow, params) != DULSE_SUCCESS) {
            break;
        }
    }
    return FiltLibNotification::End(std::move(notification));
}

DulseStatus FiltLib_NotifyDiskCollapse(FiltLibContext* context) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    const StateFlag flag(context, FILTLIB_STATE_COLLAPSE);
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        const DulseStatus status =
            filter->ops.collapse != nullptr ? filter->ops.collapse(filter, nullptr) : DULSE_SUCCESS;
        if (status != DULSE_SUCCESS) {
            Log("FiltLib: %s: Collapse operation is cancelled with error: %s\n", filter->name,
                FiltLib_ErrorToString(status));
            return status;
        }
    }
    return DULSE_SUCCESS;
}

// --- Clones

namespace {

struct ClonePhase {
    uint32_t number;
    FiltLibInterfaceVersion oldest;  // of the filters that hear of it
    FiltLibInterfaceVersion newest;
};

DulseStatus NotifyClone(FiltLibContext* context, const ClonePhase& phase,
                        DiskLibProgressFunc progress, void* progressData) {
    const std::vector<FiltLibDiskFilter*> filters = FiltersOf(context);
    const uint64_t half = 100 * filters.size();
    // The first phase goes to newer filters before the others.
    const auto numPrepared = std::count_if(filters.begin(), filters.end(), [&](const auto* filter) {
        return filter->version > phase.newest;
    });
    auto notification = FiltLibNotification::Begin(
        context,
        {.kind = FILTLIB_STATE_CLONE,
         .progress = progress,
         .progressData = progressData,
         .progressBefore = phase.number == 2 ? half : 100 * static_cast<uint64_t>(numPrepared),
         .progressTotal = 2 * half});
    if (notification == nullptr) {
        return DULSE_BUSY;
    }
    const auto* params = notification->Keep(
        DULSE_DiskCloneParams{.progress = FiltLibNotification::Progress, .phase = phase.number});
    DulseStatus status = DULSE_SUCCESS;
    for (FiltLibDiskFilter* filter : filters) {
        if (filter->version < phase.oldest || filter->version > phase.newest) {
            continue;
        }
        status = notification->Invoke(filter, filter->ops.clone, params);
        if (status != DULSE_SUCCESS) {
            Log("FiltLib: %s: diskClone phase (%d) failed: \"%s\" (%d).\n", filter->name,
                phase.number, FiltLib_ErrorToString(status), status);
            break;
        }
        status = phase.number == 1 ? AddToDisk(filter) : DULSE_SUCCESS;
        if (status != DULSE_SUCCESS) {
            break;
        }
    }
    const DulseStatus end = FiltLibNotification::End(std::move(notification));
    return status != DULSE_SUCCESS ? status : end;
}

}  // namespace

// Newer filters prepare the copy before it is opened for them; older ones know it only open.
DulseStatus FiltLib_NotifyDiskClone(DiskLibHandle disk, const char* filters,
                                    const DiskLibInfo* info, DiskLibProgressFunc progress,
                                    void* progressData) {
    if (filters == nullptr || *filters == '\0') {
        return DULSE_SUCCESS;
    }
    DiskLibInfo infoWithoutIO = *info;
    infoWithoutIO.openFlags |= OPEN_NOIO;
    OwnedContext context;
    DulseStatus status = CreateContext(__func__, disk, filters, &infoWithoutIO, &context);
    if (status == DULSE_SUCCESS) {
        status = NotifyClone(context.get(), {1, FILTLIB_INTERFACE_2_7, FILTLIB_INTERFACE_2_9},
                             progress, progressData);
    }
    context.reset();
    if (status == DULSE_SUCCESS) {
        status = CreateContext(__func__, disk, filters, info, &context);
    }
    if (status == DULSE_SUCCESS) {
        status = NotifyClone(context.get(), {1, FILTLIB_INTERFACE_1_0, FILTLIB_INTERFACE_2_5},
                             progress, progressData);
    }
    if (status != DULSE_SUCCESS) {
        return status;
    }
    if ((info->openFlags & OPEN_NOIO) != 0) {
        Log("FiltLib: %s: Skipping clone post-notification for disk opened NOIO.\n", __func__);
        return DULSE_SUCCESS;
    }
    const DiskLibError error = DiskLib_VDFMNotifyUnstun(disk);
    if (!DiskLibOk(error)) {
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    return NotifyClone(context.get(), {2, FILTLIB_INTERFACE_2_0, FILTLIB_INTERFACE_2_9}, progress,
                       progressData);
}

// --- Migration of the virtual machine

namespace {

// Tells the caller how far the filters are, always on its own thread.
struct Migration {
    bool (*progress)(uint32_t percent);
    std::thread::id thread = std::this_thread::get_id();
    FiltLibNotification* notification = nullptr;
    std::atomic<uint32_t> percent = 0;
    std::atomic<bool> isStopped = false;

    void Report() {
        if (!isStopped && progress != nullptr && !progress(percent)) {
            isStopped = true;
        }
    }
};

// The caller's wish to stop is passed on with the next report.
bool MigrationProgress(void* data, uint64_t done, uint64_t total) {
    auto* migration = static_cast<Migration*>(data);
    if (migration->isStopped) {
        return false;
    }
    migration->percent = static_cast<uint32_t>(done * 100 / total);
    if (std::this_thread::get_id() == migration->thread) {
        migration->Report();
    } else {
        migration->notification->Wake();
    }
    return true;
}

DULSE_DiskMigrationParams MigrationParams(const FiltLibMigrationRequest* request) {
    DULSE_DiskMigrationParams params = {.event = 1,
                                        .type = request->type == 1                         ? 2u
                                                : request->type == 2 || request->type == 4 ? 3u
                                                                                           : 0u,
                                        .progress = FiltLibNotification::Progress,
                                        .completion = FiltLibNotification::Complete};
    if (request->type != 1) {
        return params;
    }
    constexpr size_t addressSize = 4;
    params.destinationKind = request->subtype == 4 ? 2 : request->subtype == 6 ? 3 : 1;
    const size_t size = params.destinationKind == 2   ? addressSize
                        : params.destinationKind == 3 ? sizeof params.destination
                                                      : 0;
    memcpy(params.destination, request->destination, size);
    return params;
}

}  // namespace

DulseStatus FiltLib_MigrationPrepare(FiltLibContext* context,
                                     const FiltLibMigrationRequest* request) {
    if (!FiltLib_HasFilters(context)) {
        return DULSE_SUCCESS;
    }
    Migration migration = {.progress = request->progress};
    auto notification = FiltLibNotification::Begin(context, {.kind = FILTLIB_STATE_MIGRATION,
                                                             .progress = MigrationProgress,
                                                             .progressData = &migration,
                                                             .waitsForFilters = true});
    if (notification == nullptr) {
        return DULSE_BUSY;
    }
    migration.notification = notification.get();
    context->storageChange = request->storageChange != 0;
    const auto* params = notification->Keep(MigrationParams(request));
    bool goesOn = notification->Report();
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        if (!goesOn) {
            break;
        }
        const DulseStatus status = notification->Invoke(filter, filter->ops.vmMigration, params);
        if (IsFailure(status)) {
            LogFailure(filter, status);
        }
        goesOn = !IsFailure(status) && notification->Report();
    }
    const DulseStatus status =
        FiltLibNotification::End(std::move(notification), [&] { migration.Report(); });
    context->storageChange = false;
    if (status == DULSE_SUCCESS && migration.isStopped) {
        Log("FiltLib: Migration progress function indiciated failure, but filter did not return "
            "appropriate error code, set error code to %s (%d)\n",
            FiltLib_ErrorToString(DULSE_FILTER_FAILURE), DULSE_FILTER_FAILURE);
        return DULSE_FILTER_FAILURE;
    }
    return status;
}

void FiltLib_MigrationFailure(FiltLibContext* context) {
    if (context == nullptr) {
        return;
    }
    const DULSE_DiskMigrationParams params = {.event = 2, .type = 1, .destinationKind = 1};
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        if (filter->ops.vmMigration != nullptr) {
            filter->ops.vmMigration(filter, &params);
        }
    }
}

bool FiltLib_MigrationStorageChange(const FiltLibContext* context) {
    return context != nullptr && context->storageChange;
}
