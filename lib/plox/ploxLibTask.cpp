/*
 * Starts a long operation at the daemon, polls until it has ended and copies the outcome into the
 * caller's PloxLibTaskParams. PloxLibExecuteGortTask packs the request and runs
 * PloxLibExecuteGortTaskCB, on the caller's thread without a completion and through the queue with
 * one. The task that this starts is then followed by Follow, or by PloxLibGetTaskUpdateHandler,
 * which queues itself anew while the asynchronous mode is on. The params are shared by all these
 * steps but not owned by them: they must live until the result is in, and nothing may touch them
 * once the completion is scheduled.
 */
#include "plox/ploxLibTask.h"

#include <algorithm>
#include <memory>
#include <string>

#include "platform/log.h"
#include "plox/ploxLibAsyncInt.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTaskInt.h"
#include "plox/ploxLibTimeInt.h"
#include "system/utilSleep.h"
#include "thread/poll.h"

namespace {

using TaskInfo = Ploxd__Proto__PloxTaskInfo;
using TaskResponse = Ploxd__Proto__TaskResponse;

constexpr uint32_t tagBase = 0x5CA1AB1D;  // a tag is this plus the kind of operation
constexpr uint32_t shortestPollMs = 125;
constexpr uint32_t longestPollMs = 5000;
constexpr int64_t shortestStall = 900;  // seconds

constexpr auto taskSuccess = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Success;
constexpr auto taskRunning = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Running;
constexpr auto taskQueued = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Queued;
constexpr auto taskError = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Error;

// Finished, AlreadyCancelled and NotFound end the polling in PloxLibGetTaskUpdateHandler. After
// CancelledByUser and TimedOut it goes on, as the daemon has yet to confirm the end. StateName
// uses the values as indexes, so its names must keep this order.
enum class PollState {
    InProgress,
    CancelledByUser,
    AlreadyCancelled,
    Finished,
    TimedOut,
    NotFound,
};

// A task that is on its way to the daemon.
struct TaskRequest {
    uint32_t function;
    // Packed beforehand, so that a queued request doesn't depend on the caller's message.
    std::vector<uint8_t> payload;
    PloxLibTaskParams* params;
};

// A task that the daemon has begun.
struct PollRecord {
    PloxLibTaskParams* params;
    // Copies of the texts, because the reply from which they come is freed before the polling is
    // over.
    std::string taskId;
    std::string arrayId;
    std::string containerId;  // may be empty
    PollState state = PollState::InProgress;
};

const char* StateName(PollState state) {
    static constexpr const char* names[] = {"In progress", "Cancelled by user", "Already cancelled",
                                            "Finished",    "Timed out",         "Not found"};
    return names[static_cast<int>(state)];
}

// For the state that the daemon reports. Its type is a plain C enum, which converts to int, while
// PollState doesn't and so picks the other overload.
const char* StateName(int taskState) {
    static constexpr const char* names[] = {"Success", "Running", "Queued", "Error"};
    // The range check keeps a state that this code doesn't know from reading past the names. The
    // state is the index, so the names follow the numbers of the daemon's enum.
    return taskState >= taskSuccess && taskState <= taskError ? names[taskState] : "Unknown";
}

const char* OperationName(int type) {
    static constexpr const char* names[] = {"Unknown",
                                            "createVirtualVolume",
                                            "prepareToSnapshotVirtualVolume",
                                            "revertVirtualVolume",
                                            "cloneVirtualVolume",
                                            "fastCloneVirtualVolume",
                                            "resizeVirtualVolume",
                                            "copyDiffsToVirtualVolume",
                                            "updateStorageProfileForVirtualVolume",
                                            "activateProviderEx",
                                            "prepareForBindingChange"};
    // The kinds run from 1 to 10 in the order of the names; 0, 11 or a negative number gives
    // "Unknown".
    return names[type >= 1 && type <= 10 ? type : 0];
}

Ploxd__Proto__PloxTaskOpType OperationOf(const PloxLibTaskParams& params) {
    // Undoes the sum made in PloxLibExecuteGortTask: a tag of 0x5CA1AB1E gives kind 1, which is
    // createVirtualVolume.
    return static_cast<Ploxd__Proto__PloxTaskOpType>(params.tag - tagBase);
}

void PloxLibPrintTaskInfo(const TaskInfo& info) {
    PLOX_LOG_AT(12, "----<tInfo>----------");
    PLOX_LOG_AT(12, "TaskId : %s, ArrayId : %s, state : %s, taskName : %s", info.task_id,
                info.array_id, StateName(info.task_state), OperationName(info.op_type));
    if (info.cancelable) {
        PLOX_LOG_AT(12, "cancelable : %d", info.cancelable);
    }
    if (info.cancelled) {
        PLOX_LOG_AT(12, "cancelled : %d", info.cancelled);
    }
    if (info.fault != nullptr) {
        PLOX_LOG_AT(12, "error : '%s [%s]'", PloxLib_IpcErrorTypeToString(info.fault->error_type),
                    info.fault->error);
    }
    PLOX_LOG_AT(12, "start time : %ld progressUpdateAvailable : %d", info.start_time,
                info.progress_update_available);
    if (info.progress_update_available) {
        PLOX_LOG_AT(12, "progress : %d %%", info.progress);
    }
    if (info.n_batch_result > 0) {
        PLOX_LOG_AT(12, "batchResult (uniqueId) = %s", info.batch_result[0]->unique_id);
    }
    if (info.estimated_secs != 0) {
        PLOX_LOG_AT(12, "estimatedSecs = %ld", info.estimated_secs);
    }
    if (info.task_start_time_ms != 0) {
        PLOX_LOG_AT(12, "taskStartTimeMs = %ld", info.task_start_time_ms);
    }
    if (info.next_poll_ms != 0) {
        PLOX_LOG_AT(12, "nextPollMs = %ld", info.next_poll_ms);
    }
    PLOX_LOG_AT(12, "----</taskInfo>----------");
}

// The daemon's estimates are taken for times of at most some thousand years.
int64_t Sane(int64_t time) {
    // The bound keeps the multiplication by 1000 in SetNextPoll within 64 bits: 10^11 times 1000
    // is 10^14, and int64_t reaches beyond 9 * 10^18.
    constexpr int64_t limit = 100'000'000'000;
    return std::clamp(time, -limit, limit);
}

// When to ask next: as the daemon suggests, but soon once the task should have ended, and at
// leisure while that is far away.
void SetNextPoll(const TaskInfo& info, PloxLibTaskParams* params) {
    const int64_t suggested = params->nextPollMs;
    int64_t pause = suggested;
    if (info.estimated_secs != 0) {
        const int64_t rest = Sane(info.estimated_secs) * 1000 + Sane(info.task_start_time_ms) -
                             PloxLibGetCurrentMS();
        // With a suggestion of 6000, a rest of 4000 gives 4000, a rest of 8000 gives 6000 and a
        // rest of 20000 gives longestPollMs. A rest of 0 or less gives shortestPollMs.
        pause = rest <= 0          ? shortestPollMs
                : rest < suggested ? rest
                : rest <= 10000    ? suggested
                                   : longestPollMs;
    }
    // The caller's maxPollMs and longestPollMs both cap the pause: 5000 with a maxPollMs of 2000
    // becomes 2000. After this the value fits into 32 bits.
    params->nextPollMs =
        static_cast<uint32_t>(std::min<int64_t>({pause, params->maxPollMs, longestPollMs}));
    // A suggestion or a maxPollMs of 0 would otherwise make the polling spin without a pause.
    if (params->nextPollMs == 0) {
        params->nextPollMs = shortestPollMs;
    }
    PLOX_LOG_AT(10, "Gort task (type:%#x, array:%s, ID:%s) nextPollMS set to %u msecs (poll #%d)",
                params->tag, info.array_id, info.task_id, params->nextPollMs, params->pollCount);
}

uint32_t SuggestedPoll(const TaskInfo& info) {
    // A negative suggestion becomes 0 and one that is too large UINT32_MAX, where a bare cast
    // would wrap round to an arbitrary pause. SetNextPoll then brings both within its limits.
    return static_cast<uint32_t>(std::clamp<int64_t>(info.next_poll_ms, 0, UINT32_MAX));
}

void Complete(void* data) {
    auto* params = static_cast<PloxLibTaskParams*>(data);
    // One last call, with lastProgress at 100 and the result in place. What it returns doesn't
    // matter any more, as there is nothing left to cancel.
    if (params->progress != nullptr) {
        params->progress(params);
    }
    // Has to be the last step, because the completion may free the record.
    params->completion(params);
}

// With a completion the record may be gone afterwards.
void PloxLibScheduleTaskCompletion(PloxLibTaskParams* params, PloxLibError result) {
    // Both fields are set before the callback is registered, since the main loop may run it at
    // once on another thread. The progress is 100 after a failure too: it says that the task is
    // over, not that it went well.
    params->result = result;
    params->lastProgress = 100;
    // Without a completion the caller is still waiting inside PloxLibExecuteGortTask, which reads
    // params->result after this returns.
    if (params->completion == nullptr) {
        if (params->progress != nullptr) {
            params->progress(params);
        }
        return;
    }
    // If this fails, no one would ever tell the owner of the record that the task is over, so the
    // process stops here.
    if (Poll_Callback(1, 0, Complete, params, PollEventMainLoop, 0, nullptr) != POLL_REGISTERED) {
        PLOX_REPORT("Could not schedule completion. ERROR!");
        Panic("PLOXLIB: the completion of a task can't be delivered\n");
    }
}

PloxLibError PloxLibCopyGortTaskResult(PloxLibTaskParams* params, TaskResponse* response) {
    TaskInfo& info = *response->task_info;
    const auto operation = OperationOf(*params);
    PLOX_LOG_AT(
        10, "Processing %s's (0x%x) result: %s [%s]", OperationName(operation), params->tag,
        info.fault == nullptr ? "Success" : PloxLib_IpcErrorTypeToString(info.fault->error_type),
        info.fault == nullptr || info.fault->error == nullptr ? "" : info.fault->error);
    switch (operation) {
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskCreate:
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskClone:
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskFastClone:
            // The daemon calls the task a success but doesn't name the new volume. Without its id
            // the caller can't use it, so this ends as an error.
            if (response->create_result == nullptr) {
                return PLOXLIB_RUNTIME;
            }
            // The id moves out of the reply into the params, so it survives the reply.
            params->newId = PloxTake(response->create_result->plox_uuid);
            PLOX_LOG_AT(10, "Result for Task Id %s, Operation (0x%x) new PLOX_UUID is %s",
                        info.task_id, params->tag, params->newId);
            return PLOXLIB_SUCCESS;
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskPrepareSnapshot: {
            Ploxd__Proto__PrepareSnapshotResult* result = response->prepare_result;
            if (result == nullptr) {
                return PLOXLIB_RUNTIME;
            }
            params->newId = PloxTake(result->snapshot_uuid);
            // The parent's description and space move over as full records, each to be released
            // with its own free function.
            params->parentInfo = PloxLibIpcToPloxInfo("client.PrepareToSnap", result->parent_info);
            params->parentStats = PloxLibIpcToSpaceStats(result->parent_stats);
            PLOX_LOG_AT(10, "Result for Task Id %s, New snapshot UUID is %s", info.task_id,
                        params->newId);
            return PLOXLIB_SUCCESS;
        }
        // These change a volume or a provider in place, so there is nothing to hand over beyond
        // the success itself.
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskRevertSnapshot:
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskResize:
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskCopyDiff:
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskUpdateProfile:
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskActivateProvider:
            return PLOXLIB_SUCCESS;
        case PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskPrepareForBindingChange:
            // The outcome of this operation is one code for each volume. A reply without them says
            // nothing about any volume and can't count as a success.
            if (info.n_batch_result == 0) {
                return PLOXLIB_RUNTIME;
            }
            PloxLibCopyBatchResultIpc(info.batch_result, info.n_batch_result, &params->batch);
            return PLOXLIB_SUCCESS;
        default:
            PLOX_REPORT("Unhandled task type for task (0x%x)", params->tag);
            return PLOXLIB_NOT_SUPPORTED;
    }
}

// What a failed task ends with; never a success, whatever fault it names.
PloxLibError FailureOf(const TaskInfo& info) {
    // A state outside the known range is only logged and then handled like taskError.
    if (info.task_state > taskError || info.task_state < taskSuccess) {
        PLOX_WARN("Invalid Value of taskState for task:'%s'", info.task_id);
    }
    const PloxLibError error =
        info.fault == nullptr ? PLOXLIB_SUCCESS : PloxLib_IpcStorageFaultToPloxLibError(info.fault);
    // Reached without a fault and also with a fault that maps to success. Both become a storage
    // fault, so that a failed task can't look like a good one to the caller.
    if (error == PLOXLIB_SUCCESS) {
        PLOX_REPORT(
            "Gort task (arrayID:'%s', task:'%s') has completed with ERROR, error details not "
            "provided by VP",
            info.array_id, info.task_id);
        return PLOXLIB_STORAGE_FAULT;
    }
    PLOX_REPORT("Gort task (arrayID:'%s', task:'%s') has completed with FAILURE: (%s, %s) %s ",
                info.array_id, info.task_id, PloxLib_IpcErrorTypeToString(info.fault->error_type),
                info.fault->error, PloxLib_Err2String(error));
    return error;
}

bool IsOnItsWay(const TaskInfo& info) {
    // Any other state, known or not, counts as the end of the task.
    return info.task_state == taskRunning || info.task_state == taskQueued;
}

// The task's result when the daemon says that it has ended.
PloxLibError ResultOf(TaskResponse* response, PloxLibTaskParams* params) {
    const TaskInfo& info = *response->task_info;
    if (info.task_state != taskSuccess) {
        return FailureOf(info);
    }
    PLOX_LOG_AT(10, "Gort task (array:'%s', ID:'%s') has completed with SUCCESS", info.array_id,
                info.task_id);
    // This can still fail, for example if the reply lacks the part that the operation needs.
    return PloxLibCopyGortTaskResult(params, response);
}

void PloxLibCancelGortTask(const PollRecord& record) {
    PLOX_LOG_AT(10, "Cancelling task (arrayID:'%s', task:'%s')", record.arrayId.c_str(),
                record.taskId.c_str());
    auto request = PloxMessage(ploxd__proto__cancel_task_request__init);
    request.array_id = PloxText(record.arrayId.c_str());
    request.task_id = PloxText(record.taskId.c_str());
    // The container is left out of the request when the daemon named none, rather than sent as an
    // empty text.
    request.container_id =
        record.containerId.empty() ? nullptr : PloxText(record.containerId.c_str());
    const PloxExchange answer(request, ploxd__proto__cancel_task_response__init);
    // Nothing is returned, because a refused cancellation changes nothing for the callers: they go
    // on polling or give up as they would have done anyway. A task that isn't found needs no
    // cancelling and isn't reported.
    if (answer.error == PLOXLIB_NOT_CANCELLABLE) {
        PLOX_WARN("VP could not cancel task, continuing to track (arrayID:'%s', task:'%s')",
                  record.arrayId.c_str(), record.taskId.c_str());
    } else if (answer.error != PLOXLIB_SUCCESS && answer.error != PLOXLIB_NOT_FOUND) {
        PLOX_REPORT("Could not cancel the task (arrayID:'%s', task:'%s')", record.arrayId.c_str(),
                    record.taskId.c_str());
    }
}

// Whether the task has stood still for longer than its own pace explains.
bool HasStalled(const TaskInfo& info, int32_t progress, int64_t seconds) {
    // At least 1, so that a progress of 100 doesn't lead to a division by zero.
    const int64_t percentLeft = std::max(100 - progress, 1);
    // The limit is five times the estimate's share for one of the percents that are left, but
    // never under 900 seconds. An estimate of 36000 seconds at 50 percent gives 36000 / 50 * 5 =
    // 3600; one of 3600 gives 360, so 900 holds.
    return seconds >= std::max(Sane(info.estimated_secs) / percentLeft * 5, shortestStall);
}

PloxLibError TimeOut(PollRecord* record) {
    // The daemon is asked to stop the task before it is given up. Follow ends with this result,
    // while the handler keeps polling because TimedOut isn't a final state.
    PloxLibCancelGortTask(*record);
    record->state = PollState::TimedOut;
    return PLOXLIB_TIMEOUT;
}

// What a task that isn't done yet has to tell.
PloxLibError FollowProgress(const TaskInfo& info, int32_t progress, PollRecord* record) {
    PloxLibTaskParams* params = record->params;
    const char* arrayId = record->arrayId.c_str();
    const char* taskId = record->taskId.c_str();
    const char* name = OperationName(info.op_type);
    // Without a new suggestion the pause of the last round stays in force.
    if (info.next_poll_ms > 0) {
        params->nextPollMs = SuggestedPoll(info);
        SetNextPoll(info, params);
    }
    if (progress > 100) {
        return PLOXLIB_SUCCESS;
    }
    // The asynchronous mode has ended while a task with a completion was still running. The task
    // is cancelled, but its state isn't final, so the handler keeps asking until the daemon
    // confirms the end.
    if (params->completion != nullptr && !PloxLibIsAsync()) {
        PloxLibCancelGortTask(*record);
        PLOX_WARN("Gort task (%s) cancelled since async is not supported", taskId);
        record->state = PollState::CancelledByUser;
        return PLOXLIB_CANCELED;
    }
    const int64_t now = PloxLibGetCurrentSeconds();
    const int64_t last = params->lastProgressTime;
    // -1 means that the clock couldn't be read, now or when the last progress was noted. A stall
    // could then never be detected, so the task is given up at once.
    if (now == -1 || last == -1) {
        PLOX_REPORT(
            "%s: Task (arrayID:'%s', task Id:'%s', name: %s, progress:'%d') Can't determine time "
            "diff (%ld, %ld). Treating as timeout",
            "DoCancelGortTask", arrayId, taskId, name, progress, now, last);
        return TimeOut(record);
    }
    // Only real progress renews the time. The cast is harmless, because ProcessAnswer has raised
    // the value to lastProgress at least. A clock that went backwards doesn't count as a stall.
    if (static_cast<uint32_t>(progress) > params->lastProgress) {
        params->lastProgressTime = now;
    } else if (now >= last && HasStalled(info, progress, now - last)) {
        PLOX_REPORT(
            "%s: Task (arrayID:'%s', task Id:'%s', name: %s, progress:'%d') timed out after:%ld "
            "secs",
            "DoCancelGortTask", arrayId, taskId, name, progress, now - last);
        return TimeOut(record);
    }
    // Stored before the callback runs, so that it finds the current percentage in the params.
    params->lastProgress = static_cast<uint32_t>(progress);
    // A callback that returns FALSE asks for the task to be cancelled. The result stays a success,
    // which keeps Follow polling until the daemon reports the task as cancelled or ended.
    if (params->progress != nullptr && !params->progress(params)) {
        PLOX_LOG_AT(10, "Task (arrayID:'%s', task:'%s', name %s) is cancelled by caller", arrayId,
                    taskId, name);
        // The callback may return FALSE on every later round as well; the state keeps this place
        // from sending the cancellation again.
        if (record->state != PollState::CancelledByUser) {
            PloxLibCancelGortTask(*record);
            record->state = PollState::CancelledByUser;
        }
    }
    return PLOXLIB_SUCCESS;
}

PloxLibError ProcessAnswer(TaskResponse* response, PollRecord* record) {
    const TaskInfo& info = *response->task_info;
    PloxLibPrintTaskInfo(info);
    const auto last = static_cast<int32_t>(record->params->lastProgress);
    int32_t progress = info.progress;
    // Progress never falls: after 40, a report of 30 is taken as 40. As that isn't more than
    // before, FollowProgress counts it as standing still.
    if (progress < last) {
        PLOX_WARN("Task progress went backwards (%d -> %d), fixing!", last, progress);
        progress = last;
    }
    // Comes before the look at task_state, so a cancelled task ends as cancelled whatever its
    // state says.
    if (info.cancelled) {
        record->state = PollState::AlreadyCancelled;
        return PLOXLIB_CANCELED;
    }
    if (IsOnItsWay(info)) {
        return FollowProgress(info, progress, record);
    }
    // Set for a failure as well, since the state says only that there is nothing more to ask. The
    // outcome is in the returned error.
    record->state = PollState::Finished;
    return ResultOf(response, record->params);
}

// The daemon is busy: the task stands where it stood.
PloxLibError ProcessStatusQuo(PollRecord* record) {
    // Makes up a reply that says "still running" and sends it down the usual path, so that the
    // stall check and the progress callback work during the silence too.
    auto info = PloxMessage(ploxd__proto__plox_task_info__init);
    info.op_type = OperationOf(*record->params);
    info.cancelable = true;
    // The same percentage as before doesn't renew lastProgressTime, so a daemon that stays busy
    // for too long still leads to a timeout.
    info.progress = static_cast<int32_t>(record->params->lastProgress);
    info.progress_update_available = true;
    // These point into the record, and both messages live on the stack. Nothing may free them or
    // take texts out of them; as the state is taskRunning, ResultOf isn't reached.
    info.task_id = record->taskId.data();
    info.array_id = record->arrayId.data();
    info.task_state = taskRunning;
    auto response = PloxMessage(ploxd__proto__task_response__init);
    response.task_info = &info;
    return ProcessAnswer(&response, record);
}

// Asks the daemon once. The result is the task's own when the state says that it has ended. What
// was cancelled here or timed out is followed further by a task with a completion, until the daemon
// confirms the end.
PloxLibError PloxLibProcessTaskUpdate(PollRecord* record) {
    PloxLibTaskParams* params = record->params;
    const char* arrayId = record->arrayId.c_str();
    const char* taskId = record->taskId.c_str();
    PLOX_LOG_AT(10, "Process callback for (arrayID:'%s', task:'%s')", arrayId, taskId);
    PLOX_LOG_AT(10, "called for '%s':'%s'", arrayId, taskId);
    auto request = PloxMessage(ploxd__proto__get_task_update_request__init);
    request.array_id = record->arrayId.data();
    request.task_id = record->taskId.data();
    request.op_type = OperationOf(*params);
    request.task_start_ms = params->taskStartMs;
    // Counts from 1: pollCount is raised only after the exchange, and failed exchanges are counted
    // too.
    request.retry_num = int64_t{params->pollCount} + 1;
    request.last_retry_ms = params->nextPollMs;
    request.container_id = record->containerId.empty() ? nullptr : record->containerId.data();
    const PloxExchange answer(request, ploxd__proto__task_response__init);
    params->pollCount++;
    if (answer.reply != nullptr) {
        PLOX_LOG_AT(10, "Successful");
        return ProcessAnswer(answer.reply.get(), record);
    }
    if (answer.fault != nullptr) {
        PLOX_REPORT("PloxLibGetTaskUpdateInt failed with error (%d) %s [%s]", answer.error,
                    PloxLib_Err2String(answer.error), answer.fault->error);
    }
    // The daemon no longer knows the task, so further questions are useless and the state is final
    // for both ways of polling.
    if (answer.error == PLOXLIB_NOT_FOUND) {
        PLOX_REPORT(
            "[POSSIBLE VP BUG] Gort task (arrayID:'%s', task:'%s') with status '%s' is reported as "
            "'not found' by VP",
            arrayId, taskId, StateName(record->state));
        record->state = PollState::NotFound;
        return answer.error;
    }
    // Whoever ends the asynchronous mode waits for this task: without an answer it ends here.
    if (params->completion != nullptr && !PloxLibIsAsync()) {
        PLOX_REPORT("Could not Get update for (arrayID:'%s', task:'%s')", arrayId, taskId);
        // Marked as finished although the daemon didn't say so, because the handler would go on
        // asking otherwise.
        record->state = PollState::Finished;
        return answer.error == PLOXLIB_SUCCESS ? PLOXLIB_BAD_RESPONSE : answer.error;
    }
    // A slow daemon says nothing about the task itself, so this isn't passed on as an error, which
    // would make Follow give up.
    if (answer.error == PLOXLIB_TIMEOUT) {
        PLOX_WARN("PloxLibGetTaskUpdateInt timed out, faking status quo! (arrayID:'%s', task:'%s')",
                  arrayId, taskId);
        return ProcessStatusQuo(record);
    }
    PLOX_REPORT("Could not Get update for (arrayID:'%s', task:'%s')", arrayId, taskId);
    // The state is unchanged here. Follow stops at the error, whereas the handler drops it and
    // asks again after the next pause.
    return answer.error;
}

void PloxLibGetTaskUpdateHandler(void* data);

// TRUE when another call of the handler follows the task, which may have ended by now; FALSE when
// this thread goes on. Then `failed` tells whether there was a way to wait at all.
bool HandOver(PollRecord* record, bool* failed) {
    // Copied before queueing: as soon as the handler is queued it may run on another thread and
    // delete the record, yet the log below still needs these texts.
    const std::string arrayId = record->arrayId;
    const std::string taskId = record->taskId;
    const uint32_t pause = record->params->nextPollMs;
    const PloxAsync handed = PloxLibQueueAfter(pause, PloxLibGetTaskUpdateHandler, record);
    *failed = handed == PloxAsync::Failed;
    switch (handed) {
        case PloxAsync::Queued:
            PLOX_LOG_AT(10, "Successfully queued update callback (arrayID:'%s', task:'%s')",
                        arrayId.c_str(), taskId.c_str());
            return true;
        case PloxAsync::Failed:
            PLOX_REPORT("Failed to queue update callback (arrayID:'%s', task:'%s')",
                        arrayId.c_str(), taskId.c_str());
            return false;
        case PloxAsync::Off:
            break;
    }
    // There is no queue, so this thread waits out the pause itself and the caller can ask right
    // away. The factor turns milliseconds into microseconds, and the wider type leaves room for
    // it.
    Util_Usleep(int64_t{pause} * 1000);
    return false;
}

// A step, or as many as it takes when there is nobody to hand the task on to.
void PloxLibGetTaskUpdateHandler(void* data) {
    // Takes over the record that the previous step released. Each way out of this function either
    // frees it or passes it on.
    std::unique_ptr<PollRecord> record(static_cast<PollRecord*>(data));
    PloxLibError result;
    bool failed;
    do {
        PLOX_LOG_AT(10, "Callback called for (arrayID:'%s', task:'%s')", record->arrayId.c_str(),
                    record->taskId.c_str());
        result = PloxLibProcessTaskUpdate(record.get());
        // In the other states the result of this round is dropped, even a timeout or a
        // cancellation, and the one from the final round is delivered.
        if (record->state == PollState::AlreadyCancelled || record->state == PollState::Finished ||
            record->state == PollState::NotFound) {
            break;
        }
        if (HandOver(record.get(), &failed)) {
            // The queued call owns the record now, and may have deleted it already, so the pointer
            // is given up without looking at it.
            record.release();
            return;
        }
        if (failed) {
            // The task can't be followed any further, so its real outcome stays unknown to the
            // completion.
            result = PLOXLIB_UNKNOWN;
        }
    } while (!failed);
    PloxLibScheduleTaskCompletion(record->params, result);
}

// On the caller's thread, until the end.
PloxLibError Follow(PollRecord* record) {
    PloxLibError result;
    do {
        // Waits first, because the reply that started the task has only just been looked at.
        Util_Usleep(int64_t{record->params->nextPollMs} * 1000);
        // Any error ends the loop, a timeout included, so unlike the handler this doesn't wait for
        // the daemon to confirm. A cancellation by the callback returns success and is followed
        // until the end.
        result = PloxLibProcessTaskUpdate(record);
    } while (result == PLOXLIB_SUCCESS && (record->state == PollState::InProgress ||
                                           record->state == PollState::CancelledByUser));
    return result;
}

// Sends the request and follows the task that it starts.
void PloxLibExecuteGortTaskCB(void* data) {
    const std::unique_ptr<TaskRequest> request(static_cast<TaskRequest*>(data));
    PloxLibTaskParams* params = request->params;
    ProtobufCMessage* message;
    PloxFault* refusal;
    const PloxLibError sent =
        PloxLibIpcSendPacked(request->function, request->payload,
                             &ploxd__proto__task_response__descriptor, &message, &refusal);
    // From here on both messages are freed on every return, so what outlives this function has to
    // be copied or moved out of them.
    const OwnedPloxMessage<TaskResponse> response(reinterpret_cast<TaskResponse*>(message));
    const OwnedPloxMessage<PloxFault> fault(refusal);
    if (fault != nullptr) {
        PloxLibError error = PloxLib_IpcStorageFaultToPloxLibError(fault.get());
        if (error == PLOXLIB_SUCCESS) {  // although nothing was begun
            error = PLOXLIB_STORAGE_FAULT;
        }
        PLOX_REPORT("Request of type 0x%x failed: failed with error (%d) %s", params->tag, error,
                    PloxLib_Err2String(error));
        PloxLibScheduleTaskCompletion(params, error);
        return;
    }
    const TaskInfo* info = response == nullptr ? nullptr : response->task_info;
    // Without a task id there would be nothing to ask about later, so such a reply is as useless
    // as none.
    if (sent != PLOXLIB_SUCCESS || info == nullptr || info->task_id == nullptr) {
        PLOX_REPORT("Invalid response for task type (%d)", params->tag);
        PloxLibScheduleTaskCompletion(params, PLOXLIB_BAD_RESPONSE);
        return;
    }
    PLOX_LOG_AT(10, "Task of type 0x%x %s (%d) (array:'%s', ID:'%s')", params->tag, "successful", 0,
                info->array_id, info->task_id);
    PloxLibPrintTaskInfo(*info);
    params->taskStartMs = info->task_start_time_ms;
    params->nextPollMs = SuggestedPoll(*info);
    SetNextPoll(*info, params);
    // The daemon may have done the work at once. The first reply then already holds the result,
    // and no polling is needed.
    if (!IsOnItsWay(*info)) {
        PloxLibScheduleTaskCompletion(params, ResultOf(response.get(), params));
        return;
    }
    PLOX_LOG_AT(10, "Queue request : TASK (array:'%s', ID:'%s')", info->array_id, info->task_id);
    const auto text = [](const char* value) { return std::string(value == nullptr ? "" : value); };
    auto record =
        std::make_unique<PollRecord>(PollRecord{.params = params,
                                                .taskId = info->task_id,
                                                .arrayId = text(info->array_id),
                                                .containerId = text(response->container_id)});
    // The caller waits on this very thread, so the task is followed here to its end and the record
    // is freed on return.
    if (params->completion == nullptr) {
        PloxLibScheduleTaskCompletion(params, Follow(record.get()));
        return;
    }
    bool failed;
    if (HandOver(record.get(), &failed)) {
        record.release();
    } else if (failed) {
        PloxLibScheduleTaskCompletion(params, PLOXLIB_UNKNOWN);
    } else {
        // HandOver has already slept through the first pause, so the handler can ask at once. It
        // becomes the owner of the record.
        PloxLibGetTaskUpdateHandler(record.release());
    }
}

}  // namespace

PloxLibError PloxLibExecuteGortTask(const ProtobufCMessage* message, PloxLibTaskParams* params) {
    if (params == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    const uint32_t function = PloxLibIpcFunctionOf(message);
    // The operations are numbered in the order of the functions that start them.
    const uint32_t tag = tagBase + function - PLOXD__PROTO__PLOXD_FUNCTION_ENUM__GetTaskUpdate;
    // OperationOf gets the kind back from here. The function right after GetTaskUpdate has a
    // difference of 1 and so the tag 0x5CA1AB1E.
    params->tag = tag;
    params->pollCount = 0;
    // Both this and the pause are placeholders until the first reply brings the daemon's own
    // values.
    params->taskStartMs = -1;
    params->nextPollMs = UINT32_MAX;
    params->lastProgress = 0;
    // The stall check counts from here until the first progress is seen.
    params->lastProgressTime = PloxLibGetCurrentSeconds();
    auto request = std::make_unique<TaskRequest>(
        TaskRequest{.function = function, .payload = PloxLibIpcPack(message), .params = params});
    PloxLibError result;
    if (params->completion == nullptr) {
        PloxLibExecuteGortTaskCB(request.release());
        // Can be read safely after the call, because without a completion the result is stored
        // before PloxLibExecuteGortTaskCB returns.
        result = params->result;
    } else if (PloxLibQueue(PloxLibExecuteGortTaskCB, request.get()) == PloxAsync::Queued) {
        // Given up only after the queue has accepted it; in the other branch the unique_ptr still
        // frees the request.
        request.release();
        // Only a promise: the real result arrives with the completion. If the request can't be
        // queued, the completion isn't called and the return value is all that the caller gets.
        result = PLOXLIB_TASK;
    } else {
        PLOX_REPORT("Async mode not initialized");
        result = PLOXLIB_RUNTIME;
    }
    // Uses the local tag, since a queued task may be over by now and its params gone.
    PLOX_REPORT(" Task of type 0x%x %s (retval: %s)", tag,
                result == PLOXLIB_TASK      ? "queued"
                : result == PLOXLIB_SUCCESS ? "successful"
                                            : "failed",
                PloxLib_Err2String(result));
    return result;
}
