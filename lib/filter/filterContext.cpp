// The filters of a disk, from their loading to the last close.
//
// They are attached and opened from the highest class down, and closed and detached from the lowest
// up. What fails halfway is taken back.
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "base/owned.h"
#include "base/verify.h"
#include "disk/ioFiltersInt.h"
#include "filter/diskLibVDFM.h"
#include "filter/diskServicesInt.h"
#include "filter/notificationInt.h"
#include "system/msgList.h"
#include "thread/mxUser.h"

// A callback that waits for the poll loop, in its context's queue.
struct FiltLibDeferredCallback {
    // Link for the queue that holds the element. FiltLibSchedulePoll leaves it null, and no
    // function here follows it.
    void* next;
    FiltLibContext* context;
    // Kept because RunDeferredCallbacks has to name the same classes to Poll_CallbackRemove as the
    // registration did.
    PollClassSet classes;
    void (*function)(void* data);
    void* data;
};

namespace {

// Key in the disk's database. FiltLib_CreateContext reads the comma-separated list under it, and
// WriteFilterList sets or removes it.
constexpr char filtersKey[] = "iofilters";
constexpr char kernelFilter[] = "FiltMod";
constexpr uint32_t persistentMemorySectorSize = 1;  // which marks such disks

// Atomic, so that one thread can set it while another reads it without a lock.
std::atomic<FiltLibDiskAdapterFunc> diskAdapterCallback;

// Messages that nobody waits for.
class LoggedMessages {
public:
    // Runs on each way out of the owning function, so an early return still logs and frees what
    // was gathered.
    ~LoggedMessages() {
        MsgList_Log(mMessages);
        MsgList_Free(mMessages);
    }
    operator MsgList**() {
        return &mMessages;
    }

private:
    MsgList* mMessages = nullptr;
};

// --- Loading

DulseStatus LoadFilter(FiltLibContext* context, const FiltLibListedFilter& listed,
                       MsgList** messages) {
    FiltLibDiskFilter* filter = nullptr;
    const DulseStatus status =
        FiltLibDiskLoadFilter(listed.name.c_str(), listed.specList, context, &filter, messages);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    // The class is known only once the filter is loaded, so the test for a free place has to come
    // after loading.
    FiltLibDiskFilter*& place = context->filters[filter->filterClass];
    if (place != nullptr) {
        Log("FiltLib: %s: Duplicate filter for class %s (already have: %s).\n", filter->name,
            filter->info->filterClass, place->name);
        // Only the newcomer is unloaded here, and the filter that has the place stays. LoadFilters
        // then unloads the rest because of the failure.
        FiltLibDiskUnloadFilter(filter);
        return DULSE_FILTER_FAILURE;
    }
    place = filter;
    return DULSE_SUCCESS;
}

// Empties each place before its filter is unloaded, so the context never points to a filter that
// is gone. A second call finds empty places and does nothing.
void UnloadFilters(FiltLibContext* context) {
    for (FiltLibDiskFilter*& place : context->filters) {
        if (FiltLibDiskFilter* filter = std::exchange(place, nullptr)) {
            FiltLibDiskUnloadFilter(filter);
        }
    }
}

DulseStatus LoadFilters(FiltLibContext* context, const std::vector<FiltLibListedFilter>& list,
                        MsgList** messages) {
    for (const FiltLibListedFilter& listed : list) {
        const DulseStatus status = LoadFilter(context, listed, messages);
        if (status != DULSE_SUCCESS) {
            // Everything in the context goes, not just what came before in this list. If the third
            // of three filters fails, neither of the first two stays loaded.
            UnloadFilters(context);
            return status;
        }
    }
    return DULSE_SUCCESS;
}

// What an encryption filter keeps beside the disk must be encrypted with the disk's own key.
bool CanEncrypt(const FiltLibContext* context, const DiskLibInfo* info) {
    // Asked after loading, because the class of the loaded filter decides, whatever the list
    // called it.
    if (context->filters[FILTLIB_DISK_FILTER_CLASS_ENCRYPTION] == nullptr || info->hasKeySafe) {
        return true;
    }
    Log("FiltLib:  Not allowed to load encryption filter, encryption key for sidecar is "
        "missing.\n");
    return false;
}

// --- Opening and closing

DulseStatus OpenFilters(FiltLibContext* context, const DULSE_DiskOpenParams& params) {
    // Stops before class 0, which the request code uses as the mark for a request that no filter
    // owns. With four classes the order would be 3, 2, 1.
    for (uint32_t i = filtLibNumClasses - 1; i > 0; i--) {
        FiltLibDiskFilter* filter = context->filters[i];
        const DulseStatus status =
            filter != nullptr ? FiltLibDiskOpenFilter(filter, &params) : DULSE_SUCCESS;
        if (status != DULSE_SUCCESS) {
            Log("FiltLib: %s: diskOpen failed: \"%s\" (%d).\n", filter->name,
                FiltLib_ErrorToString(status), status);
            // Closes just the classes above the failed one, since only they were opened. If class
            // 2 of four fails, class 3 is closed and class 2 itself gets no close call.
            FiltLibDiskCloseFilters(context, i + 1);
            return status;
        }
    }
    return DULSE_SUCCESS;
}

// Goes from firstClass up, so that a caller can leave out lower classes that were never attached.
// A failure does not end the loop, so the remaining filters are still detached.
DulseStatus DetachFilters(FiltLibContext* context, uint32_t firstClass) {
    DulseStatus status = DULSE_SUCCESS;
    for (uint32_t i = firstClass; i < filtLibNumClasses; i++) {
        if (context->filters[i] != nullptr) {
            status = FiltLibDiskDetachFilter(context->filters[i], true);
        }
    }
    return status;
}

// The filters of a disk that exists.
DulseStatus OpenFiltersForUse(FiltLibContext* context, const DiskLibInfo* info,
                              MsgList** messages) {
    const DulseStatus status = OpenFilters(context, FiltLibDiskGetOpenParams(context, info, false));
    if (status != DULSE_SUCCESS || !FiltLibDiskHasCleartextConflict(context)) {
        return status;
    }
    FiltLibTell(messages,
                "@&!*@*@(msg.iofilter.open.unsupportedPolicy)Unsupported IO Filter policy. Cannot "
                "open up virtual disk %s that is configured with non-cleartext compatible "
                "encryption filter and at least one cleartext filter.",
                context->diskPath.c_str());
    // The policy is checked only after a successful open, so a conflict finds all filters open and
    // has to close them from the lowest class on.
    FiltLibDiskCloseFilters(context, 1);
    return DULSE_UNSUPPORTED_POLICY;
}

// Also for a disk without filters, when it is opened for one.
DulseStatus LoadAndOpenFilters(FiltLibContext* context, const DiskLibInfo* info,
                               const char* filters) {
    // Tested before anything is loaded, so there is nothing to take back on this way out.
    if (info->logicalSectorSize == persistentMemorySectorSize) {
        Log("FiltLib: IO filters are not supported on persistent-memory disks.\n");
        return DULSE_NOT_SUPPORTED;
    }
    LoggedMessages messages;
    DulseStatus status = LoadFilters(context, FiltLibSplitFilterList(filters), messages);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    if (!CanEncrypt(context, info)) {
        status = DULSE_INVALID_DISK;
    } else if (!context->openedWithoutIO) {
        // Set up before the filters are opened. A disk opened without I/O gets neither the kernel
        // filter nor a channel, which is why the undo below tests the same flag.
        status = FiltLibEnableDiskIO(context);
    }
    if (status == DULSE_SUCCESS) {
        status = OpenFiltersForUse(context, info, messages);
        // OpenFiltersForUse closes the filters itself when it fails. What is left to take back is
        // the kernel part and then the loaded filters.
        if (status != DULSE_SUCCESS && !context->openedWithoutIO) {
            FiltLibDisableDiskIO(context);
        }
    }
    if (status != DULSE_SUCCESS) {
        UnloadFilters(context);
    }
    return status;
}

std::unique_ptr<FiltLibContext> NewContext(DiskLibHandle disk, const DiskLibInfo* info) {
    auto context = std::make_unique<FiltLibContext>();
    context->disk = disk;
    // The first link names the disk. Without links the path is empty, and the array of names is
    // not touched.
    context->diskPath = info->numLinks > 0 ? info->linkFileNames[0] : "";
    context->openedWithoutIO = (info->openFlags & OPEN_NOIO) != 0;
    // Stands for an ID not known yet. FiltLibEnableDiskIO has it filled in, and it stays like this
    // on a disk for which that never runs.
    context->fileId = UINT64_MAX;
    // The info counts sectors of DISKLIB_SECTOR_SIZE bytes, the context counts bytes. The disk's
    // own logical sector size plays no part here.
    context->capacity = info->capacity * DISKLIB_SECTOR_SIZE;
    context->logicalSectorSize = info->logicalSectorSize;
    context->physicalSectorSize = info->physicalSectorSize;
    FiltLibQueueInit(&context->deferredCallbacks);
    return context;
}

// --- Callbacks put off
//
// An element is in its queue exactly as long as the poll loop knows it, except for the thread that
// holds the poll lock.

void RunDeferredCallback(void* data) {
    // Takes the element over from the queue, so it is freed once its function has returned.
    const std::unique_ptr<FiltLibDeferredCallback> callback(
        static_cast<FiltLibDeferredCallback*>(data));
    {
        FiltLibQueue* queue = &callback->context->deferredCallbacks;
        // Released at the end of the block, before the function runs: the lock belongs to the
        // context's queue, and the function may free the context or schedule another callback.
        const MXUserExclGuard guard(queue->lock);
        std::vector<void*> others;
        // The queue hands out the newest element first, so elements come off until this one turns
        // up. With A, B and C scheduled in that order and A due, C and B come off before it.
        for (void* next = nullptr; (next = FiltLibQueueDequeue(queue)) != callback.get();) {
            others.push_back(next);
        }
        // Puts the others back from the end, the oldest first, which restores their order. In the
        // same example B goes in before C, so C is again the first to come out.
        while (!others.empty()) {
            FiltLibQueueEnqueue(queue, others.back());
            others.pop_back();
        }
    }
    callback->function(callback->data);  // which may close the disk
}

void RunDeferredCallbacks(FiltLibContext* context) {
    // The timers are registered with this lock, so none can fire while its element is being taken
    // out of the queue and the poll loop. It is recursive, so a deferred function that closes the
    // disk can come back here.
    const MXUserRecGuard pollGuard(FiltLibPollGetLock());
    std::vector<std::unique_ptr<FiltLibDeferredCallback>> callbacks;
    {
        FiltLibQueue* queue = &context->deferredCallbacks;
        // Covers only the emptying of the queue. The functions run without it, because
        // FiltLibSchedulePoll takes the same lock. What they schedule stays queued for the next
        // call.
        const MXUserExclGuard guard(queue->lock);
        while (void* next = FiltLibQueueDequeue(queue)) {
            callbacks.emplace_back(static_cast<FiltLibDeferredCallback*>(next));
            // Without a poll loop there is no timer to remove. Otherwise the removal must succeed,
            // as a timer left behind would fire on an element already freed.
            VERIFY(!Poll_IsInitialized() ||
                   Poll_CallbackRemove(callbacks.back()->classes, 0, RunDeferredCallback, next,
                                       PollEventTimer));
        }
    }
    for (; !callbacks.empty(); callbacks.pop_back()) {  // the oldest first
        callbacks.back()->function(callbacks.back()->data);
    }
}

void LogKernelFilterLeft(DiskLibError error) {
    // A failure gets only a warning, because the callers are already taking things down and go on.
    if (!DiskLibOk(error)) {
        Warning("FiltLib: Failed to remove %s: %s.\n", kernelFilter, DiskLib_Err2String(error));
    }
}

}  // namespace

void FiltLibTell(MsgList** messages, const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    MsgList* message = MsgList_VCreate(idFormat, arguments);
    va_end(arguments);
    // The English text is a separate string, freed by Owned right after logging. The message
    // itself goes on to the caller's list.
    Log("FiltLib: %s", Owned<char>(MsgList_ToEnglishString(message)).get());
    MsgList_AppendMsgList(messages, message);
}

bool FiltLibSchedulePoll(FiltLibContext* context, PollClassSet classes, void (*function)(void*),
                         void* data) {
    // When the result is false, here or below, the function is never called, so the caller still
    // has to deal with the data itself.
    if (!Poll_IsInitialized()) {
        return false;
    }
    FiltLibQueue* queue = &context->deferredCallbacks;
    auto callback = std::make_unique<FiltLibDeferredCallback>(FiltLibDeferredCallback{
        .context = context, .classes = classes, .function = function, .data = data});
    // Held across both registering and queueing. A timer that fires at once then waits in
    // RunDeferredCallback until its element is in the queue, where it has to be found.
    const MXUserExclGuard guard(queue->lock);
    const uint32_t status = Poll_Callback(classes, 0, RunDeferredCallback, callback.get(),
                                          PollEventTimer, 0, FiltLibPollGetLock());
    if (status != POLL_REGISTERED) {
        Log("FiltLib: Scheduling internal poll callback failed.\n");
        return false;
    }
    // From here on the queue owns the element. Before that, the unique_ptr frees it if registering
    // fails.
    FiltLibQueueEnqueue(queue, callback.release());
    return true;
}

// --- What the other pieces ask of the filters of a disk

FiltLibFilterProperties::FiltLibFilterProperties(FiltLibDiskFilter* filter) : mFilter(filter) {
    // Two lists are kept: the filter's own, to be handed back to it, and one with just the entries
    // that have both key and value. Three entries, the second without a value, leave two in
    // mSound.
    filter->ops.propertiesGet(filter, &mList);
    for (uint32_t i = 0; mList != nullptr && mList[i] != nullptr; i++) {
        if (mList[i]->key != nullptr && mList[i]->value != nullptr) {
            mSound.push_back(mList[i]);
        }
    }
    // Closes the list with null, so that it can be read to its end like the filter's own.
    mSound.push_back(nullptr);
}

FiltLibFilterProperties::~FiltLibFilterProperties() {
    // The filter gets back the very list it gave, not the sifted one, so it has to stay loaded as
    // long as this object lives.
    if (mList != nullptr && mFilter->ops.propertiesFree != nullptr) {
        mFilter->ops.propertiesFree(mFilter, mList);
    }
}

// Counts the occupied places, also one whose filter has no info, which FiltLib_EnumFilters passes
// over.
uint32_t FiltLibDiskGetFilterCount(const FiltLibContext* context) {
    return static_cast<uint32_t>(context->filters.size() -
                                 std::count(context->filters.begin(), context->filters.end(),
                                            static_cast<FiltLibDiskFilter*>(nullptr)));
}

FiltLibDiskFilter* FiltLibDiskFindFilter(const FiltLibContext* context, const char* name) {
    if (context == nullptr) {
        return nullptr;
    }
    // Case does not matter in the name. An entry without info is passed over, so it can't be
    // reached by name.
    const auto found = std::find_if(context->filters.begin(), context->filters.end(),
                                    [=](const FiltLibDiskFilter* filter) {
                                        return filter != nullptr && filter->info != nullptr &&
                                               strcasecmp(filter->name, name) == 0;
                                    });
    return found != context->filters.end() ? *found : nullptr;
}

DULSE_DiskOpenParams FiltLibDiskGetOpenParams(const FiltLibContext* context,
                                              const DiskLibInfo* info, bool creating) {
    const bool readOnly = (info->openFlags & OPEN_RDONLY) != 0;
    // A read-only disk is never reported as shared: OPEN_RDONLY together with OPEN_MULTIWRITER
    // gives DULSE_OPEN_READ_ONLY alone.
    const std::pair<bool, uint8_t> known[] = {
        {context->openedWithoutIO, DULSE_OPEN_NO_IO},
        {readOnly, DULSE_OPEN_READ_ONLY},
        {!readOnly && (info->openFlags & OPEN_MULTIWRITER) != 0, DULSE_OPEN_SHARED},
        {(info->openFlags & OPEN_SYNC) != 0, DULSE_OPEN_SYNC},
    };
    uint8_t flags = 0;
    for (const auto& [isSet, flag] : known) {
        flags |= isSet ? flag : 0;
    }
    // The link names still belong to the info, so the parameters are good only as long as it is.
    // For a creation the flags gathered above are dropped and DULSE_OPEN_CREATING stands alone.
    DULSE_DiskOpenParams params = {
        .capacity = info->capacity * DISKLIB_SECTOR_SIZE,
        .logicalSectorSize = info->logicalSectorSize,
        .physicalSectorSize = info->physicalSectorSize,
        .numLinks = static_cast<uint32_t>(info->numLinks),
        .linkNames = info->linkFileNames,
        .flags = creating ? uint8_t{DULSE_OPEN_CREATING} : flags,
        .diskKind = static_cast<uint8_t>(info->fileAllocType + 1),
    };
    // Filters of interface 1.0 are given this part instead of the whole. It is filled last, from
    // the fields above, so that both kinds of filter are told the same.
    params.v1 = {params.capacity, params.numLinks, params.linkNames, params.flags, params.diskKind};
    return params;
}

DulseStatus FiltLibDiskAttachFilter(FiltLibDiskFilter* filter,
                                    DULSE_DiskProperty* const* properties,
                                    const DULSE_DiskOpenParams* params) {
    // The bit is set only while the filter's function runs. It is added and masked out alone, so
    // the bits of an operation already under way survive.
    filter->context->state |= FILTLIB_STATE_ATTACH;
    const DulseStatus status = filter->version == FILTLIB_INTERFACE_1_0
                                   ? filter->ops.attachV1(filter, properties, &params->v1)
                                   : filter->ops.attach(filter, properties, params);
    filter->context->state &= ~uint32_t{FILTLIB_STATE_ATTACH};
    return status;
}

DulseStatus FiltLibDiskOpenFilter(FiltLibDiskFilter* filter, const DULSE_DiskOpenParams* params) {
    if (filter->info == nullptr) {
        return DULSE_SUCCESS;  // who opened the disk for itself
    }
    if (!filter->context->openedWithoutIO) {
        FiltLibStatisticsOpened(filter);
    }
    filter->context->state |= FILTLIB_STATE_OPEN;
    const DulseStatus status = filter->version == FILTLIB_INTERFACE_1_0
                                   ? filter->ops.openV1(filter, &params->v1)
                                   : filter->ops.open(filter, params);
    filter->context->state &= ~uint32_t{FILTLIB_STATE_OPEN};
    return status;
}

DulseStatus FiltLibDiskDetachFilter(FiltLibDiskFilter* filter, bool deleting) {
    if (filter->info == nullptr) {
        return DULSE_SUCCESS;
    }
    const DULSE_DiskDetachParams params = {.deleting = deleting ? 1u : 0u};
    filter->context->state |= FILTLIB_STATE_DETACH;
    const DulseStatus status = FiltLibNotDeferred(filter->ops.detach(filter, &params));
    filter->context->state &= ~uint32_t{FILTLIB_STATE_DETACH};
    // Logged here, because AttachFilters and FiltLib_NotifyDiskCreate drop this status when they
    // take something back.
    if (status != DULSE_SUCCESS) {
        Warning("FiltLib: %s: diskDetach failed: \"%s\" (%d).\n", filter->name,
                FiltLib_ErrorToString(status), status);
    }
    return status;
}

DiskLibError FiltLibDiskSetListed(const FiltLibDiskFilter* filter, const char* key, bool listed) {
    // Has to be spelled as WriteFilterList spells it, or an item could not be found again for
    // removal. A filter "abc" with specList set becomes "spif:abc".
    const std::string item = std::string(filter->specList ? "spif:" : "") + filter->name;
    return DiskLib_DBSetDelimited(filter->context->disk, listed, key, ',', item.c_str());
}

void FiltLibDiskCloseFilters(FiltLibContext* context, uint32_t firstClass) {
    // What was put off earlier runs now, while the filters are still open.
    RunDeferredCallbacks(context);
    for (uint32_t i = firstClass; i < filtLibNumClasses; i++) {
        FiltLibDiskFilter* filter = context->filters[i];
        if (filter == nullptr || filter->ops.close == nullptr) {
            continue;
        }
        context->state |= FILTLIB_STATE_CLOSE;
        const DulseStatus status = filter->ops.close(filter);
        context->state &= ~uint32_t{FILTLIB_STATE_CLOSE};
        // A filter that fails to close does not end the loop, since those above it still have to
        // be closed.
        if (status != DULSE_SUCCESS) {
            Warning("FiltLib: %s: diskClose failed: \"%s\" (%d).\n", filter->name,
                    FiltLib_ErrorToString(status), status);
        } else if (!context->openedWithoutIO) {
            FiltLibStatisticsClosed(filter);
        }
    }
    // The close functions may have put off more. It has to run before the caller unloads the
    // filters or deletes the context.
    RunDeferredCallbacks(context);
}

FiltLibDiskAdapterFunc FiltLibDiskAdapterCallback() {
    return diskAdapterCallback;
}

void FiltLib_DiskAdapterCallbackSet(FiltLibDiskAdapterFunc function) {
    diskAdapterCallback = function;
}

// --- The kernel's part

DulseStatus FiltLibEnableDiskIO(FiltLibContext* context) {
    // Remembers whether this call brings the kernel filter in. A failure below may take back only
    // that, not one that was attached before.
    const bool attaches = !DiskLib_VDFMIsFilterAttached(context->disk, kernelFilter);
    if (attaches) {
        const DiskLibError error = DiskLib_VDFMFilterAttach(context->disk, kernelFilter, false);
        if (!DiskLibOk(error)) {
            Log("FiltLib: Failed to attach FiltMod: \"%s\" (%d).\n", DiskLib_Err2String(error),
                error);
            return FiltLibDiskLibErrorToDULSEStatus(error);
        }
    }
    // An existing channel is used again, so enabling twice does not make a second one.
    if (context->channel != nullptr) {
        return DULSE_SUCCESS;
    }
    ObjHandle file = 0;
    DiskLibVDFMGetMetaHandles(context->disk, &file, &context->fileId);
    const DulseStatus status = FiltLibAttachToFiltMod(context);
    if (status != DULSE_SUCCESS) {
        Log("FiltLib: FiltLibAttachToFiltMod failed with error: \"%s\" (%d).\n",
            FiltLib_ErrorToString(status), status);
        if (attaches) {
            LogKernelFilterLeft(DiskLib_VDFMFilterDetach(context->disk, kernelFilter, false));
        }
    }
    return status;
}

void FiltLibDisableDiskIO(FiltLibContext* context) {
    // The channel is given up before the kernel filter it leads to. Each step first tests whether
    // there is something to undo, so a disk that has only one of the two is handled as well.
    if (context->channel != nullptr) {
        FiltLibDetachFromFiltMod(context);
    }
    if (DiskLib_VDFMIsFilterAttached(context->disk, kernelFilter)) {
        LogKernelFilterLeft(DiskLib_VDFMFilterDetach(context->disk, kernelFilter, false));
    }
}

DulseStatus FiltLib_DiskSync(FiltLibContext* context) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    // Comes before the test below, so deferred work is done even on a disk without the kernel
    // filter.
    RunDeferredCallbacks(context);
    if (!DiskLib_VDFMIsFilterAttached(context->disk, kernelFilter)) {
        return DULSE_SUCCESS;
    }
    const DiskLibError interrupted = DiskLib_MakeErrorFromSystem(EINTR);
    DiskLibError error = interrupted;
    // Repeats a call that a signal interrupted; any other result, good or bad, ends the loop. The
    // first round is entered because the error starts out as the interrupted one.
    while (error == interrupted) {
        uint32_t sync = 1;
        error = DiskLib_VDFMFilterControl(context->disk, kernelFilter, &sync, sizeof sync);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

// --- Contexts

DulseStatus FiltLib_CreateContextFromFilters(DiskLibHandle disk, const DiskLibInfo* info,
                                             const char* filters, FiltLibContext** result) {
    // Owned here until the end, so a failure frees the context and leaves the caller's result
    // untouched.
    std::unique_ptr<FiltLibContext> context = NewContext(disk, info);
    const bool hasFilters = filters != nullptr && *filters != '\0';
    // With OPEN_FORCE_FILTERS the whole preparation also runs for an empty list. This brings in
    // the kernel part, unless the disk is opened without I/O, though no filter is loaded.
    if (hasFilters || (info->openFlags & OPEN_FORCE_FILTERS) != 0) {
        const DulseStatus status = LoadAndOpenFilters(context.get(), info, filters);
        if (status != DULSE_SUCCESS) {
            return status;
        }
    }
    context->stunCount = 1;
    *result = context.release();
    return DULSE_SUCCESS;
}

DulseStatus FiltLib_CreateContext(DiskLibHandle disk, const DiskLibInfo* info,
                                  FiltLibContext** context) {
    char* value = nullptr;
    const DiskLibError error = DiskLib_DBGet(disk, filtersKey, &value);
    // Takes the value over before the error is looked at, so it is freed on both ways out.
    const Owned<char> filters(value);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to get iofilters ddb entry: \"%s\" (%d).\n", DiskLib_Err2String(error),
            error);
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    return FiltLib_CreateContextFromFilters(disk, info, filters.get(), context);
}

DulseStatus FiltLib_DestroyContext(FiltLibContext* context) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    // Closing comes first, while the kernel part and the plug-ins are still there. The filters are
    // unloaded only after the steps that may still call into them.
    FiltLibDiskCloseFilters(context, 1);
    FiltLibNotification::CancelAll(context);
    // Cancelling may have put off more callbacks, and they point to the context that is deleted
    // below.
    RunDeferredCallbacks(context);
    FiltLibForgetSidecars(context);
    if (!context->openedWithoutIO) {
        FiltLibDisableDiskIO(context);
    }
    UnloadFilters(context);
    delete context;
    return DULSE_SUCCESS;
}

bool FiltLib_HasFilters(const FiltLibContext* context) {
    return context != nullptr && FiltLibDiskGetFilterCount(context) > 0;
}

const char* FiltLib_GetDiskPath(const FiltLibContext* context) {
    // The text belongs to the context and is gone once that is destroyed.
    return context != nullptr ? context->diskPath.c_str() : nullptr;
}

DulseStatus FiltLib_EnumFilters(FiltLibContext* context, FiltLibEnumFunc callback, void* data) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    for (FiltLibDiskFilter* filter : context->filters) {
        if (filter == nullptr || filter->info == nullptr) {
            continue;
        }
        // Freed at the end of each round, so the callback has to copy any key or value that it
        // wants to keep.
        const FiltLibFilterProperties properties(filter);
        const auto call = [&](const char* key, const char* value) {
            callback(data, filter->name, filter->info->filterClass, filter->specList ? 1 : 0, key,
                     value);
        };
        // A filter without a property list is still reported, once, with null for key and value.
        if (properties.get() == nullptr) {
            call(nullptr, nullptr);
        }
        for (const DULSE_DiskProperty* property : properties) {
            call(property->key, property->value);
        }
    }
    return DULSE_SUCCESS;
}

// --- Creation and deletion of the disk

namespace {

// With the properties that the configuration has for each.
DulseStatus AttachFilters(FiltLibContext* context, const FiltLibFilterConfig* config,
                          const DULSE_DiskOpenParams& params) {
    // Same order and undo as in OpenFilters: if one class fails, only those above it are detached.
    for (uint32_t i = filtLibNumClasses - 1; i > 0; i--) {
        FiltLibDiskFilter* filter = context->filters[i];
        if (filter == nullptr) {
            continue;
        }
        const FiltLibFilterEntry* entry = FiltLibConfigFind(config, filter->name, nullptr);
        const DulseStatus status = entry != nullptr
                                       ? FiltLibDiskAttachFilter(filter, entry->properties, &params)
                                       : DULSE_INVALID_FILTER_NAME;  // the plug-in has another
        if (status != DULSE_SUCCESS) {
            Log("FiltLib: %s: diskAttach failed: \"%s\" (%d).\n", filter->name,
                FiltLib_ErrorToString(status), status);
            DetachFilters(context, i + 1);
            return status;
        }
    }
    return DULSE_SUCCESS;
}

// A plain filter "a" and a filter "b" with specList set give "a,spif:b". An empty list removes the
// key instead of storing an empty value.
DulseStatus WriteFilterList(DiskLibHandle disk, const std::vector<FiltLibListedFilter>& list) {
    std::string value;
    for (const FiltLibListedFilter& filter : list) {
        value += value.empty() ? "" : ",";
        value += filter.specList ? "spif:" : "";
        value += filter.name;
    }
    const DiskLibError error = value.empty() ? DiskLib_DBRemove(disk, filtersKey)
                                             : DiskLib_DBSet(disk, filtersKey, value.c_str());
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to update descriptor, ddb.%s = \"%s\": \"%s\" (%d).\n", filtersKey,
            value.c_str(), DiskLib_Err2String(error), error);
        return DULSE_SYSTEM_ERROR;
    }
    return DULSE_SUCCESS;
}

}  // namespace

DulseStatus FiltLib_NotifyDiskCreate(FiltLibContext* context, const FiltLibFilterConfig* config,
                                     const DiskLibInfo* info, DiskLibProgressFunc, void*) {
    std::vector<FiltLibListedFilter> list;
    for (uint32_t i = 0; i < FiltLibConfigCount(config); i++) {
        const FiltLibFilterEntry* entry = config->entries[i];
        list.push_back({entry->name, entry->flags == FILTLIB_ENTRY_SPEC_LIST});
    }
    // Without a context there is nothing to load filters into, so this succeeds only when none are
    // asked for.
    if (context == nullptr) {
        return list.empty() ? DULSE_SUCCESS : DULSE_NO_IO;
    }
    LoggedMessages messages;
    DulseStatus status = LoadFilters(context, list, messages);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    // Used for attaching as well as opening, so the filters see DULSE_OPEN_CREATING both times.
    const DULSE_DiskOpenParams params = FiltLibDiskGetOpenParams(context, info, true);
    status =
        CanEncrypt(context, info) ? AttachFilters(context, config, params) : DULSE_INVALID_DISK;
    if (status == DULSE_SUCCESS) {
        status = OpenFilters(context, params);
        // Tells two failures apart. OpenFilters has already closed what it opened, but when
        // writing the list fails, all filters are still open.
        const bool areOpen = status == DULSE_SUCCESS;
        if (areOpen) {
            // Written only once all filters have attached and opened, so the database never lists
            // one that refused the new disk.
            status = WriteFilterList(context->disk, list);
        }
        if (status != DULSE_SUCCESS) {
            DetachFilters(context, 1);
            if (areOpen) {
                FiltLibDiskCloseFilters(context, 1);
            }
        }
    }
    if (status != DULSE_SUCCESS) {
        UnloadFilters(context);
    }
    return status;
}

DulseStatus FiltLib_NotifyDiskDelete(FiltLibContext* context) {
    // Only detaches. The filters stay loaded, and the context stays until FiltLib_DestroyContext.
    return context != nullptr ? DetachFilters(context, 1) : DULSE_SUCCESS;
}

DulseStatus FiltLib_NotifyDiskLocked(DiskLibHandle disk, const char* filters,
                                     const DiskLibInfo* info) {
    // Made for this call alone. Its filters are loaded but never opened, and no kernel part is set
    // up.
    const std::unique_ptr<FiltLibContext> context = NewContext(disk, info);
    LoggedMessages messages;
    DulseStatus status = LoadFilters(context.get(), FiltLibSplitFilterList(filters), messages);
    if (status != DULSE_SUCCESS) {
        Log("FiltLib: Failed to load filters: \"%s\" (%d).\n", FiltLib_ErrorToString(status),
            status);
        return status;
    }
    context->state = FILTLIB_STATE_RELEASE;
    // Stands unless some filter releases the disk. The first success ends the loop, and the
    // filters after it are not asked.
    status = DULSE_FAILURE;
    for (FiltLibDiskFilter* filter : context->filters) {
        if (filter != nullptr && filter->ops.release != nullptr &&
            filter->ops.release(filter) == DULSE_SUCCESS) {
            Log("FiltLib: %s: diskRelease succeeded.\n", filter->name);
            status = DULSE_SUCCESS;
            break;
        }
    }
    UnloadFilters(context.get());
    return status;
}

// --- Requests of the caller's own

DulseStatus FiltLib_PrivateOp(FiltLibContext* context, const char* name, void* buffer,
                              uint64_t size, DiskLibProgressFunc progress, void* progressData,
                              FiltLibCompletionFunc completion, void* completionData) {
    FiltLibDiskFilter* filter = FiltLibDiskFindFilter(context, name);
    if (filter == nullptr) {
        Log("FiltLib: Filter not found, name \"%s\".\n", name);
        return FiltLibRefuse(completion, completionData, DULSE_INVALID_FILTER_NAME);
    }
    if (filter->ops.privateOp == nullptr) {
        Log("FiltLib: Filter callback not implemented for \"%s\".\n", name);
        return FiltLibRefuse(completion, completionData, DULSE_NOT_SUPPORTED);
    }
    const auto answered = [](FiltLibDiskFilter* from, DulseStatus status, MsgList** messages) {
        if (status != DULSE_SUCCESS) {
            MsgList_Append(messages, "@&!*@*@(msg.iofilter.failure)Operation failed");
            Log("FiltLib: Failed to perform private operation %s: \"%s\" (%d).\n", from->name,
                FiltLib_ErrorToString(status), status);
        }
    };
    auto notification = FiltLibNotification::Begin(context, {.kind = FILTLIB_STATE_PRIVATE_OP,
                                                             .progress = progress,
                                                             .progressData = progressData,
                                                             .completion = completion,
                                                             .completionData = completionData,
                                                             .numParticipants = 1,
                                                             .answered = answered});
    if (notification == nullptr) {
        return FiltLibRefuse(completion, completionData, DULSE_BUSY);
    }
    // Kept in the notification, since a filter may answer after this function has returned.
    // Without a completion the filter gets no function for a late answer.
    const auto* params = notification->Keep(
        DULSE_DiskPrivateOpParams{buffer, size, FiltLibNotification::Progress,
                                  completion != nullptr ? FiltLibNotification::Complete : nullptr});
    notification->Invoke(filter, filter->ops.privateOp, params);
    return FiltLibNotification::End(std::move(notification));
}
