#include "plox/ploxLibBatchBind.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "io/fileIO.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibOpen.h"
#include "plox/ploxLibTimeInt.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"

namespace {

using OperationExchange = PloxExchange<Ploxd__Proto__PloxdAsyncIPCOpResponse>;
using Operation = OwnedPloxMessage<Ploxd__Proto__PloxdAsyncIPCOpResponse>;
using BindResults = Ploxd__Proto__BindVirtualVolumeVectoredResponse;

constexpr uint32_t standardPeriodMs = 500;
constexpr int64_t pauseMs = 500;
constexpr int64_t limitMs = 300000;
constexpr uint32_t lockTimeout = 60;  // seconds
constexpr uint32_t deviceAccess =
    FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK;

void PloxLibAsyncOpTimerCB(void* data) {
    auto* params = static_cast<PloxLibBatchBindParams*>(data);
    params->callback(params);
}

// Tells the caller of the progress while it lives. The callback never runs once it has ended.
class ProgressTimer {
public:
    explicit ProgressTimer(PloxLibBatchBindParams* params) : mParams(params) {
        if (params->callback == nullptr) {
            return;
        }
        const uint32_t period =
            params->progressPeriodMs == 0 ? standardPeriodMs : params->progressPeriodMs;
        mLock = MXUser_CreateRecLock("ploxLibBatchBindLock", RANK_LEAF);
        mIsRegistered =
            Poll_Callback(Classes(), PollFlagPeriodic, PloxLibAsyncOpTimerCB, params,
                          PollEventTimer, int64_t{period} * 1000, mLock) == POLL_REGISTERED;
    }
    ~ProgressTimer() {
        if (mLock == nullptr) {
            return;
        }
        if (mIsRegistered) {
            const MXUserRecGuard locked(mLock);
            if (!Poll_CallbackRemove(Classes(), PollFlagPeriodic, PloxLibAsyncOpTimerCB, mParams,
                                     PollEventTimer)) {
                PLOX_WARN("Could not remove the PloxLibAsyncOpTimerCB");
            }
        }
        MXUser_DestroyRecLock(mLock);
    }
    ProgressTimer(const ProgressTimer&) = delete;
    ProgressTimer& operator=(const ProgressTimer&) = delete;

    bool isRefused() const {
        return mLock != nullptr && !mIsRegistered;
    }
    // The callback reads it with the lock held.
    void SetPercent(int32_t percent) const {
        const auto progress = static_cast<uint32_t>(uint64_t{mParams->progressScale} *
                                                    std::clamp(percent, 0, 100) / 100);
        if (mLock == nullptr) {
            mParams->progress = progress;
            return;
        }
        const MXUserRecGuard locked(mLock);
        mParams->progress = progress;
    }

private:
    PollClassSet Classes() const {
        return static_cast<PollClassSet>(mParams->pollClasses);
    }

    PloxLibBatchBindParams* mParams;
    MXUserRecLock* mLock = nullptr;
    bool mIsRegistered = false;
};

bool IsConfig(const PloxLibBatchBindEntry& entry) {
    return entry.type == PLOX_TYPE_CONFIG;
}

// A volume with its device, open as long as this lives.
struct Volume {
    explicit Volume(const PloxLibBatchBindEntry& source) : entry(source) {}
    ~Volume() {
        if (device != nullptr) {
            PloxLib_Close(device, entry.ploxId);
        }
    }
    Volume(Volume&& other) noexcept
        : entry(other.entry),
          device(std::exchange(other.device, nullptr)),
          isBound(other.isBound) {}

    const PloxLibBatchBindEntry& entry;
    AIOHandle* device = nullptr;
    bool isBound = false;  // already, so there is nothing to do
};

AIOMgrError PloxLibPreBatchBindOp(std::vector<Volume>* volumes, size_t* toBind) {
    *toBind = 0;
    for (Volume& volume : *volumes) {
        const char* ploxId = volume.entry.ploxId;
        AIOMgrError error = PloxLib_Open(
            ploxId, volume.entry.containerId, PLOX_TYPE_NONE, PLOX_OPEN_BIND_OPTION, deviceAccess,
            FILEIO_OPEN, nullptr, PLOX_NO_LOCK_FILE, 0, &volume.device, nullptr, nullptr, nullptr);
        if (!PloxLibIsOk(error)) {
            PLOX_REPORT("Device %s open failed with error %s", ploxId, AIOMgr_Err2String(error));
            return error;
        }
        PloxLibBindArgs args = {};
        error = PloxLibBindIoctl(volume.device, ploxId, &args, PLOX_BIND_QUERY);
        if (!PloxLibIsOk(error)) {
            return error;
        }
        volume.isBound = args.status == 1;
        if (volume.isBound) {
            PLOX_LOG_AT(10, "%s: Plox %s is already bound, skipping from batch bind", __func__,
                        ploxId);
        } else {
            ++*toBind;
        }
    }
    return AIOMGR_SUCCESS;
}

// With the user lock held.
AIOMgrError CommitBinding(const Volume& volume, PloxLibBindArgs* args) {
    const char* ploxId = volume.entry.ploxId;
    PloxLibBindArgs present = {};
    AIOMgrError error = PloxLibBindIoctl(volume.device, ploxId, &present, PLOX_BIND_START);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Could not start the bind for PLOX %s error %s", ploxId,
                    AIOMgr_Err2String(error));
        return error;
    }
    if (present.status == 1) {
        PLOX_LOG_AT(10, "Plox %s was bound while making Gort call, skipping", ploxId);
        return AIOMGR_SUCCESS;
    }
    args->status = 1;
    args->option = 1;
    error = PloxLibBindIoctl(volume.device, ploxId, args, PLOX_BIND_FINISH);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Could not finish bind for %s error: %s", ploxId, AIOMgr_Err2String(error));
    }
    return error;
}

AIOMgrError PloxLibFinishBatchBind(const Volume& volume, const PloxBindHandle* handle) {
    const char* ploxId = volume.entry.ploxId;
    PloxLibBindArgs args = {};
    AIOMgrError error = PloxLibBindHandleToBindArgs(ploxId, volume.entry.type, handle, &args);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Invalid binding for PLOX %s error %s", ploxId, AIOMgr_Err2String(error));
        return error;
    }
    error = PloxLib_UserLockPlox(ploxId, volume.device, lockTimeout);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Could not acquire lock for PLOX %s error %s", ploxId,
                    AIOMgr_Err2String(error));
        return error;
    }
    error = CommitBinding(volume, &args);
    PloxLib_UserUnlockPlox(ploxId, volume.device);
    return error;
}

// What the daemon bound is bound here, too, or nowhere.
PloxLibError FinishOne(const Volume& volume, Ploxd__Proto__BindVirtualVolumeResult* result) {
    const char* ploxId = volume.entry.ploxId;
    PloxLibError error = result == nullptr ? PLOXLIB_BAD_RESPONSE
                                           : PloxLib_IpcErrorTypeToPloxLibError(result->result);
    if (error == PLOXLIB_SUCCESS && result->bind_info == nullptr) {
        error = PLOXLIB_BAD_RESPONSE;
    }
    if (error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Gort bind failed for PLOX %s with error : %s", ploxId,
                    PloxLib_Err2String(error));
        return error;
    }
    const OwnedBindHandle handle(PloxLibBindInfoToBindHandle(result->bind_info));
    const AIOMgrError finished = PloxLibFinishBatchBind(volume, handle.get());
    if (PloxLibIsOk(finished)) {
        return PLOXLIB_SUCCESS;
    }
    PLOX_REPORT("Could not finish bind for  %s due to error %s", ploxId,
                AIOMgr_Err2String(finished));
    error = PloxLib_UnbindPlox(volume.entry.containerId, handle.get(), IsConfig(volume.entry));
    if (error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Could not unbind %s on failure: %s, Leaked Binding", ploxId,
                    PloxLib_Err2String(error));
    }
    return PLOXLIB_RUNTIME;
}

// The daemon's results are in the order of the volumes that it was asked to bind.
void PloxLibPostBatchBindOp(const std::vector<Volume>& volumes, BindResults* results,
                            PloxLibBatchBindParams* params) {
    auto* codes = static_cast<PloxLibBatchBindResult*>(
        UtilSafeCalloc0(1, sizeof(PloxLibBatchBindResult) + volumes.size() * sizeof(PloxLibError)));
    codes->count = static_cast<uint32_t>(volumes.size());
    const size_t count = results == nullptr ? 0 : results->n_bind_result;
    size_t next = 0;
    for (size_t i = 0; i < volumes.size(); i++) {
        if (!volumes[i].isBound) {
            codes->codes[i] =
                FinishOne(volumes[i], next < count ? results->bind_result[next] : nullptr);
            next++;
        }
    }
    params->result = codes;
}

PloxLibError StartOperation(const std::vector<Volume>& volumes, Operation* operation) {
    std::vector<Ploxd__Proto__BatchBindEntry> entries;
    std::vector<Ploxd__Proto__BatchBindEntry*> pointers;
    for (const Volume& volume : volumes) {
        if (!volume.isBound) {
            auto entry = PloxMessage(ploxd__proto__batch_bind_entry__init);
            entry.container_uuid = PloxText(volume.entry.containerId);
            entry.plox_uuid = PloxText(volume.entry.ploxId);
            entry.is_config_plox = IsConfig(volume.entry);
            entries.push_back(entry);
        }
    }
    for (Ploxd__Proto__BatchBindEntry& entry : entries) {
        pointers.push_back(&entry);
    }
    auto request = PloxMessage(ploxd__proto__bind_virtual_volume_vectored_request__init);
    request.n_plox_to_bind = pointers.size();
    request.plox_to_bind = pointers.data();
    OperationExchange answer(request, ploxd__proto__ploxd_async_ipcop_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Batch Bind IPC failed (%d) %s", answer.error,
                    PloxLib_Err2String(answer.error));
        return answer.error;
    }
    *operation = std::move(answer.reply);
    return *operation == nullptr ? PLOXLIB_BAD_RESPONSE : PLOXLIB_SUCCESS;
}

PloxLibError PloxLibGetAsyncOpUpdate(uint64_t id, Operation* operation) {
    auto request = PloxMessage(ploxd__proto__ploxd_async_ipcop_query_request__init);
    request.async_op_id = id;
    OperationExchange answer(request, ploxd__proto__ploxd_async_ipcop_response__init);
    if (answer.fault != nullptr) {
        PLOX_REPORT("Failed with update async op %lu status (%d) %s", id, answer.error,
                    PloxLib_Err2String(answer.error));
    }
    if (answer.error == PLOXLIB_SUCCESS && answer.reply == nullptr) {
        answer.error = PLOXLIB_BAD_RESPONSE;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed to get update for async op %lu, error %s", id,
                    PloxLib_Err2String(answer.error));
        return answer.error;
    }
    *operation = std::move(answer.reply);
    return PLOXLIB_SUCCESS;
}

void PloxLibAsyncIPCOpCancel(uint64_t id) {
    auto request = PloxMessage(ploxd__proto__ploxd_async_ipcop_cancel_request__init);
    request.async_op_id = id;
    const PloxExchange answer(request, ploxd__proto__ploxd_async_ipcop_cancel_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Cancel Failed AsyncOpId: %lu status (%d): %s", id, answer.error,
                    PloxLib_Err2String(answer.error));
    }
    if (answer.reply == nullptr) {
        return;
    }
    PLOX_LOG_AT(10, "AsyncOpId: %lu cancelled, Op-Status: %d", id, answer.reply->status);
    if (answer.reply->status != PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Cancelled) {
        PLOX_REPORT("AsyncOpId: %lu cancel failed Opstatus: %d", id, answer.reply->status);
    }
}

bool IsOnItsWay(const Operation& operation) {
    return operation->status == PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Running ||
           operation->status == PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Queued;
}

PloxLibError Follow(uint64_t id, const ProgressTimer& timer, Operation* operation) {
    const int64_t start = PloxLibGetCurrentMS();
    int32_t seen = 0;
    while (IsOnItsWay(*operation) && PloxLibGetCurrentMS() - start <= limitMs) {
        timer.SetPercent((*operation)->percent_done);
        Util_Usleep(pauseMs * 1000);
        const PloxLibError error = PloxLibGetAsyncOpUpdate(id, operation);
        if (error != PLOXLIB_SUCCESS) {
            return error;
        }
        const int32_t percent = (*operation)->percent_done;
        if ((*operation)->has_percent_done && percent != seen) {
            PLOX_LOG_AT(10, "Async op %lu progress update, completed %d percent", id, percent);
            seen = percent;
        }
    }
    return PLOXLIB_SUCCESS;
}

PloxLibError BindThroughDaemon(const std::vector<Volume>& volumes, const ProgressTimer& timer,
                               PloxLibBatchBindParams* params) {
    Operation operation;
    PloxLibError error = StartOperation(volumes, &operation);
    if (error != PLOXLIB_SUCCESS) {
        return error;
    }
    const uint64_t id = operation->async_op_id;
    const bool isBind =
        operation->async_op_type == PLOXD__PROTO__PLOXD_FUNCTION_ENUM__BindVirtualVolumeVectored;
    error = Follow(id, timer, &operation);
    if (error != PLOXLIB_SUCCESS) {
        return error;
    }
    switch (operation->status) {
        case PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Running:
        case PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Queued:
            PLOX_REPORT("Async Op %lu failed to complete after (%lu) ms , timed out", id, limitMs);
            PloxLibAsyncIPCOpCancel(id);
            return PLOXLIB_TIMEOUT;
        case PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Error:
            PLOX_REPORT("Async Op  %lu has failed", id);
            return PLOXLIB_STORAGE_FAULT;
        case PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__NotFound:
            PLOX_REPORT("Could not find %lu , ploxd lost the opId", id);
            return PLOXLIB_RUNTIME;
        case PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Cancelled:
            PLOX_WARN("Async Op  %lu is cancelled", id);
            return PLOXLIB_CANCELED;
        case PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Success:
            if (!isBind) {
                return PLOXLIB_BAD_RESPONSE;
            }
            break;
        default:
            break;
    }
    PloxLibPostBatchBindOp(volumes, operation->bind, params);
    return PLOXLIB_SUCCESS;
}

}  // namespace

PloxLibError PloxLib_BatchBind(const PloxLibBatchBindEntries* entries,
                               PloxLibBatchBindParams* params) {
    if (entries == nullptr || entries->count == 0) {
        return PLOXLIB_BAD_PARAM;
    }
    std::vector<Volume> volumes;
    for (uint32_t i = 0; i < entries->count; i++) {
        volumes.emplace_back(entries->entries[i]);
    }
    const ProgressTimer timer(params);
    if (timer.isRefused()) {
        PLOX_REPORT("Failed to queue polling loop for AsyncOp");
        return PLOXLIB_RUNTIME;
    }
    size_t toBind;
    const AIOMgrError opened = PloxLibPreBatchBindOp(&volumes, &toBind);
    if (!PloxLibIsOk(opened)) {
        PLOX_REPORT("Could not open devices for batch binding, error %s",
                    AIOMgr_Err2String(opened));
        return PLOXLIB_RUNTIME;
    }
    if (toBind == 0) {
        PloxLibPostBatchBindOp(volumes, nullptr, params);
        return PLOXLIB_SUCCESS;
    }
    const PloxLibError error = BindThroughDaemon(volumes, timer, params);
    if (error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Batch bind Async op failed with error %s", PloxLib_Err2String(error));
    }
    return error;
}
