// Reads, writes and ioctls of open virtual volumes.
//
// While the lock of a volume changes, its device refuses requests. They are sent again after a
// growing pause, for about 30 seconds: synchronous ones by the caller's thread, the others by the
// poll loop.
#include <algorithm>
#include <vector>

#include "io/aioMgrInt.h"
#include "plox/ploxObjInt.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

namespace {

// Each refusal doubles the pause: 29296, 58592 and so on up to 14999552, which is still below the
// limit of 15000000. That makes ten pauses, 29969808 microseconds in all, and eleven attempts. The
// first value has a second meaning: a wrapper that still holds it has never been sent again.
constexpr uint32_t firstPause = 29296;  // microseconds
constexpr uint32_t longestPause = 15000000;
// Both the kind and the detail must match. Other file errors go to the caller without another
// attempt.
constexpr AIOMgrError lockRefused = AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_LOCK_FAILED);

// What a request needs until it completes, and to be sent again. Comes from a pool, with whatever
// the last request left.
struct PloxObjCmplWrapper {
    PloxObj* object;
    ObjCompletionFn completion;
    void* clientData;
    uint32_t pause;
    bool isIoctl;  // never sent again, and without all that follows
    bool write;
    uint32_t token;
    uint64_t offset;
    uint64_t length;
    AIOMgrEntries entries;
};

std::atomic<MXUserExclLock*> waitingLock;
// Whoever removes a wrapper from here, under the lock, is the one that sends it.
std::vector<PloxObjCmplWrapper*> waiting;  // to be sent again, under the lock

MXUserExclLock* WaitingLock() {
    return MXUser_CreateSingletonExclLockInt(&waitingLock, "ploxObjRetryLock", RANK_LEAF);
}

// Logs the pause before another attempt; FALSE when there were enough.
bool PloxObjAIOMgrCmplNeedsRetry(AIOMgrError error, uint32_t pause) {
    if (error != lockRefused || pause >= longestPause) {
        return false;
    }
    PLOXOBJ_LOG("Possible lock transition in progress, delay for %dms and retry\n", pause / 1000);
    return true;
}

// Hands the error back unchanged, so that it can be put around a call. A request under way isn't a
// failure.
AIOMgrError LogFailure(const PloxObj& object, AIOMgrError error) {
    if (error != AIOMGR_ASYNC && AIOMgr_ErrorType(error) != AIOMGR_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: queue failed on %s : %s (0x%lx)\n", "PloxObjQueue", object.id.v(),
            AIOMgr_Err2String(error), error);
    }
    return error;
}

// Declared early because sending, completing and pausing call each other in a circle.
void PloxObjAIOMgrCmplFn(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error);

void Complete(PloxObjCmplWrapper* wrapper, uint32_t token, uint64_t bytes, AIOMgrError error) {
    // Copied first, as another request may take the wrapper as soon as it is back in the pool.
    const ObjCompletionFn completion = wrapper->completion;
    void* clientData = wrapper->clientData;
    if (!wrapper->isIoctl) {
        wrapper->entries.Forget();
        // The pause differs from the first one only after SendAgain, and SendAfterPause has then
        // counted the request once. This takes back exactly that count.
        if (wrapper->pause != firstPause) {
            wrapper->object->sentAgain--;
        }
    }
    PoolCtx_Release(wrapper);
    completion(clientData, token, bytes, PloxObjAIOMgrToObjLibError(error));
}

AIOMgrError Send(PloxObjCmplWrapper* wrapper) {
    return LogFailure(*wrapper->object,
                      AIOMgr_Queue(wrapper->object->io, wrapper->entries.entries(),
                                   static_cast<uint32_t>(wrapper->entries.count()), wrapper->write,
                                   wrapper->offset, wrapper->length, wrapper->token,
                                   PloxObjAIOMgrCmplFn, wrapper));
}

void SendAgain(PloxObjCmplWrapper* wrapper) {
    // Doubled before sending, since the callback reads the pause to decide about the next attempt.
    wrapper->pause *= 2;
    const uint32_t token = wrapper->token;
    const uint64_t length = wrapper->length;
    const AIOMgrError error = Send(wrapper);
    // After AIOMGR_ASYNC the wrapper belongs to the callback and isn't touched here. Any other
    // result takes the callback's path by hand: 4096 bytes that are done at once are reported as
    // 4096, a failure as 0, and a new refusal leads to the next pause.
    if (error != AIOMGR_ASYNC) {
        PloxObjAIOMgrCmplFn(wrapper, token, error == AIOMGR_SUCCESS ? length : 0, error);
    }
}

// FALSE when somebody else has sent it.
bool StopWaiting(PloxObjCmplWrapper* wrapper) {
    const MXUserExclGuard locked(WaitingLock());
    // Compares addresses without reading the wrapper. When the poll loop and PloxObjWait both want
    // it, just one of them gets TRUE.
    return std::erase(waiting, wrapper) != 0;
}

// One that belongs to the object, or NULL.
PloxObjCmplWrapper* TakeWaiting(const PloxObj* object) {
    // Finding and removing happen under one hold of the lock, so that nobody else can take the
    // same wrapper in between.
    const MXUserExclGuard locked(WaitingLock());
    const auto found = std::find_if(waiting.begin(), waiting.end(),
                                    [&](const auto* wrapper) { return wrapper->object == object; });
    if (found == waiting.end()) {
        return nullptr;
    }
    PloxObjCmplWrapper* wrapper = *found;
    waiting.erase(found);
    return wrapper;
}

void PauseIsOver(void* data) {
    auto* wrapper = static_cast<PloxObjCmplWrapper*>(data);
    // Does nothing when PloxObjWait has taken the wrapper in the meantime.
    if (StopWaiting(wrapper)) {
        SendAgain(wrapper);
    }
}

// Without a poll loop the thread that completes requests has to wait.
void SendAfterPause(PloxObjCmplWrapper* wrapper) {
    // Only the first refusal counts: sentAgain is a number of requests, not of attempts.
    if (wrapper->pause == firstPause) {
        wrapper->object->sentAgain++;
    }
    if (Poll_IsInitialized()) {
        {
            const MXUserExclGuard locked(WaitingLock());
            // Must come before the callback is registered. A callback that ran earlier would not
            // find the wrapper and would leave it unsent.
            waiting.push_back(wrapper);
        }
        // Once registered, the wrapper is left to the poll loop. If that failed, it is taken back
        // to be sent from here, unless PloxObjWait was faster and sends it.
        if (Poll_CB_RTime(PauseIsOver, wrapper, wrapper->pause, false, nullptr) ==
                POLL_REGISTERED ||
            !StopWaiting(wrapper)) {
            return;
        }
    }
    // An immediate refusal comes back to this function from within SendAgain; the limit on the
    // pause ends that nesting.
    Util_Usleep(wrapper->pause);
    SendAgain(wrapper);
}

void PloxObjAIOMgrCmplFn(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error) {
    auto* wrapper = static_cast<PloxObjCmplWrapper*>(clientData);
    // Ioctls are sorted out first, so no pause is logged for them. A refused request is sent again
    // whole, with its old offset and length.
    if (!wrapper->isIoctl && PloxObjAIOMgrCmplNeedsRetry(error, wrapper->pause)) {
        SendAfterPause(wrapper);
    } else {
        Complete(wrapper, token, bytes, error);
    }
}

PloxObjCmplWrapper* NewWrapper(PloxObj* object, ObjCompletionFn completion, void* clientData) {
    auto* wrapper = static_cast<PloxObjCmplWrapper*>(PoolCtx_Get(&object->wrappers));
    wrapper->object = object;
    wrapper->completion = completion;
    wrapper->clientData = clientData;
    wrapper->pause = firstPause;
    // Holds until PloxObjQueue clears it and fills in the rest. Until then the later fields are
    // leftovers that nobody may read.
    wrapper->isIoctl = true;
    return wrapper;
}

AIOMgrError QueueAndWait(const PloxObj& object, const ObjIORequest& request) {
    for (uint32_t pause = firstPause;; pause *= 2) {
        // Without a callback the request is over when the call returns, so the caller's entries
        // serve for each attempt and needn't be kept.
        const AIOMgrError error = LogFailure(
            object, AIOMgr_Queue(object.io, request.entries, request.count, request.write != 0,
                                 request.offset, request.length, request.token, nullptr, nullptr));
        if (!PloxObjAIOMgrCmplNeedsRetry(error, pause)) {
            return error;
        }
        Util_Usleep(pause);
    }
}

}  // namespace

// The record is private to this code; a pool for it can be set up with its size alone.
size_t PloxObjWrapperSize() {
    return sizeof(PloxObjCmplWrapper);
}

ObjLibError PloxObjQueue(ObjLibObject* queued, const ObjIORequest* request) {
    PloxObj* object = PloxObjOf(queued);
    if (object->io == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    // Fails at once, without the pauses, as the lock won't come back by waiting.
    if (object->isLockLost) {
        return ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_LOCK_FAILED);
    }
    const uint64_t size = object->size.load(std::memory_order_relaxed);
    // The length is compared first, so that the subtraction can't wrap, as a sum of offset and
    // length could. With a size of 1048576 and a length of 4096, offset 1044480 still fits and
    // 1044481 doesn't. Values of `write` above 1 skip this check.
    if (request->write <= 1 &&
        (request->length > size || request->offset > size - request->length)) {
        PLOXOBJ_LOG("Attempt to %s past end of object!\n", request->write != 0 ? "write" : "read");
        return request->write != 0 ? OBJLIB_WRITE_EOF : OBJLIB_READ_EOF;
    }
    if (request->completion == nullptr) {
        return PloxObjAIOMgrToObjLibError(QueueAndWait(*object, *request));
    }
    PloxObjCmplWrapper* wrapper = NewWrapper(object, request->completion, request->clientData);
    wrapper->isIoctl = false;
    wrapper->write = request->write != 0;
    wrapper->token = request->token;
    wrapper->offset = request->offset;
    wrapper->length = request->length;
    // Needs a Forget before the wrapper returns to the pool: below when the request ends at once,
    // otherwise in Complete.
    wrapper->entries.Keep(request->entries, request->count);
    const AIOMgrError error = Send(wrapper);
    if (error == AIOMGR_ASYNC) {
        return OBJLIB_QUEUED;
    }
    // The caller doesn't learn of the refusal; the result comes through the completion. Without a
    // poll loop that may be called before this function returns.
    if (PloxObjAIOMgrCmplNeedsRetry(error, wrapper->pause)) {
        SendAfterPause(wrapper);
        return OBJLIB_QUEUED;
    }
    // The request ended at once. The completion isn't called, and the return value is the only
    // answer.
    wrapper->entries.Forget();
    PoolCtx_Release(wrapper);
    return PloxObjAIOMgrToObjLibError(error);
}

ObjLibError PloxObjIoctl(ObjLibObject* asked, const ObjIoctlRequest* request) {
    PloxObj* object = PloxObjOf(asked);
    if (object->io == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    PloxObjCmplWrapper* wrapper =
        request->completion == nullptr
            ? nullptr
            : NewWrapper(object, request->completion, request->clientData);
    const AIOMgrError error =
        AIOMgr_PosixIoctl(object->io, static_cast<int32_t>(request->command),
                          reinterpret_cast<uint64_t>(request->data), request->token,
                          wrapper == nullptr ? nullptr : PloxObjAIOMgrCmplFn, wrapper);
    // The result is already here, so the callback won't release the wrapper. There are no entries
    // to forget for an ioctl.
    if (error != AIOMGR_ASYNC) {
        PoolCtx_Release(wrapper);
    }
    return PloxObjAIOMgrToObjLibError(error);
}

ObjLibError PloxObjAskDevice(PloxObj* object, uint32_t command, void* data) {
    // Names no completion, which makes PloxObjIoctl pass no callback.
    const ObjIoctlRequest request = {.command = command, .data = data};
    return PloxObjIoctl(object, &request);
}

// A request that is to be sent again is still under way: its pause is waited for here, as the poll
// loop may be what waits.
uint64_t PloxObjWait(ObjLibObject* waited, uint32_t, uint64_t) {
    PloxObj* object = PloxObjOf(waited);
    if (object->io == nullptr) {
        return 0;
    }
    bool wasBusy = AIOMgr_Wait(object->io);
    // The count covers requests in their pause as well as those sent again and not yet complete,
    // so it may take several rounds to reach 0.
    while (object->sentAgain != 0) {
        // NULL means that the counted requests are with the device or in other hands; then only
        // the wait below applies.
        PloxObjCmplWrapper* wrapper = TakeWaiting(object);
        if (wrapper != nullptr) {
            // Removed before sending, because another refusal registers the same function with the
            // same wrapper anew.
            Poll_CB_RTimeRemove(PauseIsOver, wrapper, false);
            Util_Usleep(wrapper->pause);
            SendAgain(wrapper);
        }
        AIOMgr_Wait(object->io);
        wasBusy = true;
    }
    return wasBusy ? 1 : 0;
}

ObjLibError PloxObjIsHandleAsync(ObjLibObject* object, bool* async) {
    // Without a device the answer is FALSE, with success.
    AIOHandle* io = PloxObjOf(object)->io;
    *async = io != nullptr && AIOMgr_IsHandleAsync(io);
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjSync(ObjLibObject* synced) {
    const PloxObj* object = PloxObjOf(synced);
    const ObjLibError error = object->io == nullptr
                                  ? static_cast<ObjLibError>(OBJLIB_UNSUPPORTED)
                                  : PloxObjAIOMgrToObjLibError(AIOMgr_Sync(object->io));
    if (PloxObjFailed(error)) {
        Log("OBJLIB-PLOXOBJ : Failed to sync '%s': %s (%lu).\n", object->id.v(),
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError PloxObjForceSyncMode(ObjLibObject* object, bool on) {
    // An object without a device has nothing to switch, which counts as success.
    if (PloxObjOf(object)->io != nullptr) {
        AIOMgr_ForceSyncMode(PloxObjOf(object)->io, on);
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjGetPosixFD(ObjLibObject* asked, int32_t* descriptor) {
    PloxObj* object = PloxObjOf(asked);
    PLOXOBJ_LOG("before AIOMgr_GetFD: ploxObj=%p aioHandle=%p\n", static_cast<void*>(object),
                static_cast<void*>(object->io));
    // Without a device `descriptor` keeps its old value.
    return object->io == nullptr ? OBJLIB_UNSUPPORTED
                                 : PloxObjAIOMgrToObjLibError(AIOMgr_GetFD(object->io, descriptor));
}
