// The way between a disk's filters and the kernel's module "FiltMod": the memory that they share,
// the kernel's calls, and the threads that old kernels want to be lent.
//
// While a context is attached the kernel may call the handlers on any thread. Every place in a ring
// is taken atomically, and an entry changes hands by its state.
#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <vector>

#include "base/lfPool.h"
#include "base/verify.h"
#include "filter/filterIOInt.h"
#include "filter/histogram.h"
#include "platform/kernel.h"
#include "platform/kernelFiltersInt.h"
#include "system/mlbStatus.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"
#include "thread/vThread.h"

// Carries disk requests between the kernel's rings and the chain of filters.
// FiltLibAttachToFiltMod obtains the shared areas, prepares the statistics, lends an older kernel
// a thread and joins; from then on the kernel enters FiltLibUpcallProcessRings and
// FiltLibUpcallDispatch. A posted request gets its state by number, passes the filters, leaves
// through the issued ring, returns through the completed one and is reported in the done ring. The
// filters' own requests leave by FiltLibKernelSubmit and return in the batch.
// FiltLibDetachFromFiltMod comes last and frees the channel once the kernel has let go.
struct FiltLibUpcallChannel {
    KernelFilterRegion region;
    KernelFilterAreas areas;
    KernelWakeEntry* wakeEntries;
    uint32_t wakeIndex;
    // Lets one handler at a time copy the batch and set its count to 0.
    std::mutex batchLock;
    std::atomic<uint32_t> numHandlers;  // that run, and may be in a filter's code
    // Places of the submission ring that some thread has claimed and not filled yet.
    std::array<std::atomic<bool>, KernelSubmissionRing::numEntries> filling;
    // Of the slots for times.
    LFPool slots;
    // LFPool_Init gets a pointer into this, so it must not be resized while slots is in use.
    std::vector<uint64_t> slotArea;
    std::mutex ticksLock;
};

namespace {

constexpr uint32_t numBuckets = 9;
// Eight limits, in ticks of the processor's counter, part nine buckets; the last one takes
// whatever lies above them.
constexpr int64_t bucketLimits[numBuckets - 1] = {
    1000, 10'000, 100'000, 1'000'000, 10'000'000, 100'000'000, 1'000'000'000, 10'000'000'000};

// The functions that the kernel enters directly end with this call.
void UpcallReturn() {
    Kernel_Syscall(KERNEL_FILTMOD_RETURN);
}

// --- Threads for the kernel

struct LentThread {
    void (*main)(void* data);
    void* data;
    VThreadID thread;
    // Set by the thread as its last access to the record, so that JoinThreads can pick it without
    // waiting for its work.
    std::atomic<bool> isOver;
};

std::atomic<MXUserExclLock*> threadsLockStorage;
// Never deleted, so no destructor frees the records at exit while threads still use them.
std::vector<std::unique_ptr<LentThread>>& threads = *new std::vector<std::unique_ptr<LentThread>>;

MXUserExclLock* ThreadsLock() {
    return MXUser_CreateSingletonExclLockInt(&threadsLockStorage, "filtLibUpcallLock", RANK_LEAF);
}

// Takes the threads out of the list, and waits for their ends without its lock.
void JoinThreads(bool onlyThoseOver) {
    std::vector<std::unique_ptr<LentThread>> ending;
    {
        const MXUserExclGuard guard(ThreadsLock());
        const auto firstEnding =
            std::partition(threads.begin(), threads.end(),
                           [=](const auto& thread) { return onlyThoseOver && !thread->isOver; });
        std::move(firstEnding, threads.end(), std::back_inserter(ending));
        threads.erase(firstEnding, threads.end());
    }
    // The records are freed with the vector, after this loop, since RunLentThread writes into them
    // until its end.
    for (const auto& thread : ending) {
        VThread_DestroyThread(thread->thread);
    }
}

void* RunLentThread(void* data) {
    auto* thread = static_cast<LentThread*>(data);
    thread->main(thread->data);
    thread->isOver = true;
    return nullptr;
}

// Threads that are over are collected here first, so the list doesn't grow with each one ever
// lent.
bool FiltLibUpcallCreateThread(const char* name, void (*main)(void*), void* data) {
    JoinThreads(true);
    auto thread = std::make_unique<LentThread>();
    thread->main = main;
    thread->data = data;
    // Held from the creation to the entry in the list, so that FiltLibUpcallDestroyThreads can't
    // miss a thread that already runs. Moving the pointer leaves the record where the thread
    // expects it.
    const MXUserExclGuard guard(ThreadsLock());
    if (!VThread_CreateThread(RunLentThread, thread.get(), name, &thread->thread)) {
        return false;
    }
    threads.push_back(std::move(thread));
    return true;
}

void FiltLibUpcallDestroyThreads() {
    JoinThreads(false);
}

uint32_t FiltLibUpcallVersion() {
    return KERNEL_FILTMOD_VERSION;
}

constexpr FiltLibPlatformFunctions defaultFunctions = {
    .CreateThread = FiltLibUpcallCreateThread,
    .DestroyThreads = FiltLibUpcallDestroyThreads,
    .GetUpcallVersion = FiltLibUpcallVersion,
};
std::atomic<const FiltLibPlatformFunctions*> platformFunctions = &defaultFunctions;

// What the thread that attaches waits for. The lent one may outlive it.
struct ThreadStart {
    explicit ThreadStart(FiltLibContext* served) : context(served) {}
    ~ThreadStart() {
        MXUser_DestroySemaphore(answered);
    }
    // hasJoined is set before the semaphore goes up, as the waiter reads it right afterwards.
    void Answer(bool joined) {
        hasJoined = joined;
        MXUser_UpSemaphore(answered);
    }

    FiltLibContext* const context;
    MXUserSemaphore* const answered = MXUser_CreateSemaphore("upcallInitSem", RANK_LEAF);
    std::atomic<bool> hasJoined = false;
};
// FiltLibUpcallThreadReady ignores its argument and finds its record here, so it has to run on the
// thread that FiltLibUpcallThreadMain prepared.
thread_local ThreadStart* currentStart;

void FiltLibUpcallThreadReady(void*) {
    currentStart->Answer(true);
    UpcallReturn();
}

void FiltLibUpcallTrampoline(uint64_t first, uint64_t second, uint64_t third) {
    Kernel_Syscall(KERNEL_FILTMOD_RUN, first, second, third);
    UpcallReturn();
}

void FiltLibUpcallThreadMain(void* data) {
    // Takes over the reference that LendThread allocated, which keeps the semaphore alive even
    // when LendThread has returned.
    const std::unique_ptr<std::shared_ptr<ThreadStart>> start(
        static_cast<std::shared_ptr<ThreadStart>*>(data));
    currentStart = start->get();
    const MLB_ReturnStatus status = Kernel_Syscall(KERNEL_FILTMOD_SERVE, &FiltLibUpcallThreadReady,
                                                   (*start)->context, &FiltLibUpcallTrampoline);
    // After MLB_OK the answer is left to FiltLibUpcallThreadReady. Any other status must be
    // answered here, or LendThread would go on waiting.
    if (status != MLB_OK) {
        (*start)->Answer(status == MLB_LIMIT_EXCEEDED);  // others serve the disk then
    }
}

bool LendThread(FiltLibContext* context) {
    char name[32];
    snprintf(name, sizeof name, "Upcall-%lx", context->fileId);
    const auto start = std::make_shared<ThreadStart>(context);
    auto own = std::make_unique<std::shared_ptr<ThreadStart>>(start);
    if (!platformFunctions.load()->CreateThread(name, FiltLibUpcallThreadMain, own.get())) {
        Log("FiltLib: Context %p: Failed to create upcall thread.\n", static_cast<void*>(context));
        return false;
    }
    // From here on the new thread owns the reference; when the creation fails, the unique_ptr
    // frees it.
    own.release();
    MXUser_DownSemaphore(start->answered);
    if (!start->hasJoined) {
        Log("FiltLib: Context %p: Failed to initialize upcall thread.\n",
            static_cast<void*>(context));
    }
    return start->hasJoined;
}

// --- Rings

uint32_t Next(uint32_t place, uint32_t count) {
    return place + 1 < count ? place + 1 : 0;
}

// Moves the place on by one and returns the one before. A plain atomic addition couldn't wrap at
// the count: with 4 places, 3 must be followed by 0 in the same step.
uint32_t TakePlace(std::atomic<uint32_t>* place, uint32_t count) {
    uint32_t taken = place->load();
    while (!place->compare_exchange_weak(taken, Next(taken, count))) {
    }
    return taken;
}

template <typename Entry>
std::atomic_ref<uint8_t> StateOf(Entry* entry) {
    return std::atomic_ref<uint8_t>(entry->state);
}

// Wakes the kernel when it sleeps. What was posted must be there to see before the flag is read: in
// the one order of all sequentially consistent accesses.
void FiltLibUpcall_WakeUp(const FiltLibUpcallChannel* channel) {
    KernelWakeEntry* entry = &channel->wakeEntries[channel->wakeIndex];
    uint32_t asleep = 1;
    // The read spares the exchange while the kernel is awake; the exchange lets just one of
    // several posting threads make the call.
    if (entry->isAsleep != 0 && entry->isAsleep.compare_exchange_strong(asleep, 0)) {
        Kernel_Syscall(KERNEL_FILTMOD_WAKE, entry->id, channel->wakeIndex, &entry->isAsleep);
    }
}

// Claims a place, fills the entry and only then changes its state, as the kernel may read the
// entry once it says filled.
template <typename Entry, typename Fill>
void Post(const FiltLibUpcallChannel* channel, const KernelRing<Entry>& ring,
          std::atomic<uint32_t>* place, const Fill& fill) {
    Entry* entry = &ring.entries[TakePlace(place, ring.count)];
    // A place still in use means that the ring is full. Nothing waits for room: the process stops
    // instead.
    VERIFY(StateOf(entry).load(std::memory_order_acquire) == KERNEL_RING_FREE);
    fill(entry);
    // The assignment is sequentially consistent, as FiltLibUpcall_WakeUp needs. With a mere
    // release store, its read of isAsleep could come first, and the kernel would sleep on with an
    // entry waiting.
    StateOf(entry) = KERNEL_RING_FILLED;
    FiltLibUpcall_WakeUp(channel);
}

// The next entry that the kernel has posted; FALSE when there is none, or others have it.
template <typename Entry>
bool Take(const KernelRing<Entry>& ring, std::atomic<uint32_t>* place, Entry* taken) {
    Entry* entry = &ring.entries[*place];
    uint8_t state = KERNEL_RING_POSTED;
    if (StateOf(entry).load(std::memory_order_acquire) != KERNEL_RING_POSTED) {
        return false;
    }
    *taken = *entry;
    // The copy counts only if this succeeds. When two threads see the same entry posted, one takes
    // it, and the other drops its copy and returns.
    if (!StateOf(entry).compare_exchange_strong(state, KERNEL_RING_TAKEN)) {
        return false;
    }
    // Moves on only after the entry is taken. Until then others find it taken and leave, while the
    // winner's loop carries on with the next.
    TakePlace(place, ring.count);
    return true;
}

// The numbers come from shared memory, so one that is out of range stops the process before it
// becomes an address.
FiltLibDiskIOState* StateAt(const FiltLibUpcallChannel* channel, uint32_t number) {
    VERIFY(number < KERNEL_FILTMOD_REQUESTS);
    return static_cast<FiltLibDiskIOState*>(channel->areas.states) + number;
}

DULSE_DiskIO* FiltLibRetrieveDiskIO(const KernelFilterRegion* region, uint32_t number) {
    return reinterpret_cast<DULSE_DiskIO*>(region->requests +
                                           uint64_t{number} * KERNEL_FILTMOD_REQUEST_SIZE);
}

// Several values fall together, such as DULSE_NO_IO and DULSE_FAILURE in MLB_IO_ERROR, so there is
// no exact way back. A value without a case is logged and sent as MLB_IO_ERROR too.
MLB_ReturnStatus ToKernelStatus(DulseStatus status) {
    switch (status) {
        case DULSE_SUCCESS:
            return MLB_OK;
        case DULSE_FAILURE:
        case DULSE_NO_IO:
        case DULSE_IO_ERROR:
            return MLB_IO_ERROR;
        case DULSE_NO_MEMORY:
            return MLB_NO_MEMORY;
        case DULSE_BAD_PARAM:
            return MLB_BAD_PARAM;
        case DULSE_READ_ONLY:
            return MLB_READ_ONLY;
        case DULSE_NO_SPACE:
            return MLB_NO_SPACE;
        case DULSE_OUT_OF_RANGE:
        case DULSE_LIMIT_EXCEEDED:
            return MLB_LIMIT_EXCEEDED;
        case DULSE_NOT_SUPPORTED:
            return MLB_NOT_SUPPORTED;
        case DULSE_NO_RESOURCES:
            return MLB_NO_RESOURCES;
        case DULSE_IO_ABORTED:
            return MLB_ABORTED;
        case DULSE_BUSY:
            return MLB_BUSY;
        case DULSE_NO_CONNECTION:
            return MLB_NO_CONNECT;
        case DULSE_PERM_DEV_LOSS:
            return MLB_PERM_DEV_LOSS;
        case DULSE_RETRY:
            return MLB_STORAGE_RETRY_OPERATION;
        case DULSE_NO_ACCESS:
            return MLB_NO_ACCESS;
        case DULSE_SCSI_RESERVATION_CONFLICT:
            return MLB_RESERVATION_CONFLICT;
        case DULSE_TIMEOUT:
            return MLB_TIMEOUT;
        default:
            Warning("FiltLib: %#x is not a valid IO status.\n", status);
            return MLB_IO_ERROR;
    }
}

// Behind the last filter: the kernel goes on with the request.
void FiltLibUpcallIssueIO(FiltLibDiskIOState* io) {
    const FiltLibUpcallChannel* channel = io->context->channel;
    const auto number = static_cast<uint16_t>(io->number);
    Post(channel, channel->region.issued, &channel->region.places->issued,
         [=](KernelRingEntry* entry) { entry->request = number; });
}

// The kernel may use the state for another request as soon as it has the entry.
void FiltLibUpcallCompleteIO(FiltLibDiskIOState* io) {
    const auto status = static_cast<DulseStatus>(io->status.load());
    uint64_t bytes = 0;
    // A failed request reports 0 bytes, a good one the sum of its vectors: two of 4096 give 8192.
    for (uint32_t i = 0; status == DULSE_SUCCESS && i < io->request->numVectors; i++) {
        bytes += io->request->vectors[i].length;
    }
    // This and the count below come before Post. Afterwards StartRequest might already have set up
    // the state for another request, and the timing slot would be lost.
    FiltLibRemoveIoFromDebugInfo(io);
    const FiltLibUpcallChannel* channel = io->context->channel;
    const auto number = static_cast<uint16_t>(io->number);
    io->context->outstanding--;
    Post(channel, channel->region.done, &channel->region.places->done, [=](KernelDoneEntry* entry) {
        entry->request = number;
        entry->bytes = bytes;
        entry->status = ToKernelStatus(status);
    });
}

void StartRequest(FiltLibContext* context, uint32_t number) {
    const FiltLibUpcallChannel* channel = context->channel;
    FiltLibDiskIOState* io = StateAt(channel, number);
    io->request = FiltLibRetrieveDiskIO(&channel->region, number);
    io->heap = nullptr;
    io->context = context;
    io->passDown = FiltLibUpcallIssueIO;
    io->release = FiltLibUpcallCompleteIO;
    std::fill(std::begin(io->completions), std::end(io->completions),
              FiltLibDiskIOState::Completion{});
    io->status = DULSE_SUCCESS;
    io->currentClass = FILTLIB_DISK_FILTER_CLASS_INVALID;
    io->number = number;
    // Must come before FiltLibAddIoToDebugInfo, which leaves it alone when nothing is measured.
    io->timingSlot = LFPOOL_NONE;
    io->owner = 0;
    io->holds = 1;
    // Counted before the filters get the request, as it may complete within the call below.
    context->outstanding++;
    FiltLibAddIoToDebugInfo(io);
    FiltLibDiskIOHandleIO(io);
}

void CompleteRequest(FiltLibDiskIOState* io, MLB_ReturnStatus status) {
    io->status = FiltLibDiskMLBToDULSECompletionStatus(status);
    FiltLibDiskIOCompleteIO(io);
}

// Requests of the filters' own. Their states lie in front of them.
void CompleteBatch(FiltLibContext* context) {
    FiltLibUpcallChannel* channel = context->channel;
    KernelCompletionBatch* batch = channel->areas.batch;
    // A cheap look without the lock. Another handler may empty the batch right after it, so the
    // count is read again under the lock; 0 then copies nothing.
    if (batch->count.load(std::memory_order_acquire) == 0) {
        return;
    }
    std::vector<KernelCompletionBatch::Entry> completed;
    {
        const std::lock_guard guard(channel->batchLock);
        const uint32_t count = batch->count;
        VERIFY(count <= context->submitted);
        completed.assign(batch->entries, batch->entries + count);
        // Comes after the copy, since a count of 0 gives the entries back to the kernel.
        batch->count.store(0, std::memory_order_release);
    }
    // Runs without batchLock, as completing a request leads into the filters' code.
    for (const KernelCompletionBatch::Entry& entry : completed) {
        context->submitted--;
        CompleteRequest(reinterpret_cast<FiltLibDiskIOState*>(entry.request) - 1, entry.status);
    }
}

// --- What the kernel calls

void FiltLibUpcallProcessRings(void* data) {
    auto* context = static_cast<FiltLibContext*>(data);
    const KernelFilterRegion& region = context->channel->region;
    // Raised before the first entry is taken and lowered after the last completion, so that
    // FiltLibWaitForFilters also notices a handler between two requests.
    context->channel->numHandlers++;
    KernelRingEntry posted;
    while (Take(region.posted, &region.places->posted, &posted)) {
        StartRequest(context, posted.request);
    }
    KernelCompletionEntry completed;
    while (Take(region.completed, &region.places->completed, &completed)) {
        CompleteRequest(StateAt(context->channel, completed.request), completed.status);
    }
    CompleteBatch(context);
    context->channel->numHandlers--;
    UpcallReturn();
}

// The shared record brings the kind and an argument, and takes the outcome in result. Kinds with
// nothing to answer leave result as it was.
void FiltLibUpcallDispatch(void* data) {
    auto* context = static_cast<FiltLibContext*>(data);
    KernelUpcall* upcall = context->channel->areas.upcall;
    switch (upcall->kind) {
        case KERNEL_UPCALL_STUN:
            // No failure is allowed here, so a filter that can't be stunned stops the process in
            // FiltLib_DiskStun.
            FiltLib_DiskStun(context, false, nullptr, nullptr, nullptr);
            break;
        case KERNEL_UPCALL_UNSTUN:
            FiltLib_DiskUnstun(context);
            break;
        case KERNEL_UPCALL_ABORT: {
            FiltLibDiskIOState* io =
                StateAt(context->channel, static_cast<uint32_t>(upcall->argument));
            upcall->result = FiltLibDiskIOAbortIO(io) == DULSE_IO_ABORTED ? 1 : 0;
            break;
        }
        case KERNEL_UPCALL_RESET:
            FiltLibDiskIOResetIOs(context, upcall->argument);
            break;
        case KERNEL_UPCALL_DELETE_BLOCKS:
            upcall->result =
                ToKernelStatus(FiltLibDiskDeleteBlocksPrepare(context, upcall->argument));
            break;
        case KERNEL_UPCALL_DELETED_BLOCKS:
            // For this kind result is an input: it holds the kernel's status of the deletion.
            FiltLibDiskDeletedBlocks(context, upcall->argument,
                                     FiltLibDiskMLBToDULSECompletionStatus(upcall->result));
            break;
        case KERNEL_UPCALL_SPAN:
            upcall->result = ToKernelStatus(FiltLibDiskGetLogicalSpanSupported(context));
            break;
    }
    UpcallReturn();
}

// --- Attaching

Histogram* HistogramOf(const FiltLibUpcallChannel* channel, uint32_t filterClass, bool up) {
    return reinterpret_cast<Histogram*>(
        channel->areas.statistics->histograms[filterClass][up ? 1 : 0]);
}

void ResetCounters(const FiltLibUpcallChannel* channel, uint32_t filterClass) {
    channel->areas.statistics->errors[filterClass] = 0;
    channel->areas.statistics->ticks[filterClass].value = 0;
}

bool PrepareStatistics(FiltLibUpcallChannel* channel) {
    const uint32_t numSlots = channel->areas.statistics->numSlots;
    const size_t size = LFPool_GetInternalSize(numSlots, 0);
    // A size of 0 is an error only when there are slots to manage; without slots the pool just
    // stays empty.
    if (size == 0 && numSlots != 0) {
        Log("FiltLib: Failed to initialize debug info area.\n");
        return false;
    }
    channel->slotArea.resize(size / sizeof(uint64_t));
    channel->slots.head = LFPOOL_NONE;
    if (numSlots != 0) {
        LFPool_Init(&channel->slots, numSlots, 0, channel->slotArea.data(), size);
    }
    for (uint32_t i = 1; i < filtLibNumClasses; i++) {
        Histogram_Init(HistogramOf(channel, i, false), numBuckets, bucketLimits);
        Histogram_Init(HistogramOf(channel, i, true), numBuckets, bucketLimits);
        ResetCounters(channel, i);
    }
    return true;
}

// A kernel older than this side gets a thread before the join. When either step fails,
// FiltLibAttachToFiltMod releases what the kernel has set up.
bool Join(FiltLibContext* context, uint32_t kernelVersion, uint32_t version) {
    if (kernelVersion < version && !LendThread(context)) {
        return false;
    }
    FiltLibUpcallChannel* channel = context->channel;
    const MLB_ReturnStatus status =
        Kernel_Syscall(KERNEL_FILTMOD_JOIN, context->fileId, &FiltLibUpcallProcessRings,
                       &FiltLibUpcallDispatch, context, &channel->wakeEntries, &channel->wakeIndex);
    if (status != MLB_OK) {
        Log("FiltLib: MLBPrivate_FiltModJoinUpcall failed: \"%s\" (%d).\n",
            MLB_ReturnStatusToString(status), status);
    }
    return status == MLB_OK;
}

}  // namespace

// NULL brings back the defaults. Replacing the defaults waits for the threads that they lent, as
// their list is known to them alone.
void FiltLib_SetPlatformFunctions(const FiltLibPlatformFunctions* functions) {
    const FiltLibPlatformFunctions* before =
        platformFunctions.exchange(functions != nullptr ? functions : &defaultFunctions);
    if (before == &defaultFunctions) {
        FiltLibUpcallDestroyThreads();  // nobody could ask for that later
    }
}

DulseStatus FiltLibAttachToFiltMod(FiltLibContext* context) {
    auto channel = std::make_unique<FiltLibUpcallChannel>();
    const uint32_t version = platformFunctions.load()->GetUpcallVersion();
    uint32_t kernelVersion = 0;
    const MLB_ReturnStatus status =
        Kernel_Syscall(KERNEL_FILTMOD_ATTACH, context->fileId, version, sizeof(FiltLibDiskIOState),
                       &kernelVersion, &channel->region, &channel->areas);
    if (status != MLB_OK) {
        Log("FiltLib: MLBPrivate_FiltModInitDiskInfo failed: \"%s\" (%d).\n",
            MLB_ReturnStatusToString(status), status);
        return DULSE_FAILURE;
    }
    // Set before Join, since the handlers reach the channel through the context. The unique_ptr
    // still owns it until the join has succeeded.
    context->channel = channel.get();
    if (PrepareStatistics(channel.get()) && Join(context, kernelVersion, version)) {
        channel.release();
        return DULSE_SUCCESS;
    }
    Kernel_Syscall(KERNEL_FILTMOD_RELEASE, context->fileId);
    context->channel = nullptr;
    return DULSE_FAILURE;
}

// Asks again every 1000 microseconds, without a limit, while the kernel says that it is busy.
// Freeing the channel sooner would take it from under a running handler.
void FiltLibDetachFromFiltMod(FiltLibContext* context) {
    constexpr int64_t pause = 1000;
    while (Kernel_Syscall(KERNEL_FILTMOD_RELEASE, context->fileId) == MLB_BUSY) {
        Util_Usleep(pause);
    }
    // These point into the shared area. NULL also makes FiltLibStatisticsOpened set them up afresh
    // after another attach.
    for (FiltLibDiskFilter* filter : context->filters) {
        if (filter != nullptr) {
            filter->latencyDown = nullptr;
            filter->latencyUp = nullptr;
        }
    }
    delete context->channel;
    context->channel = nullptr;
}

// Looks up to 30000 times, 1000 microseconds apart, so for about 30 seconds, until both counts are
// 0. The requests alone don't tell enough: a handler may still be in a filter's code after the
// last one completed.
bool FiltLibWaitForFilters(const FiltLibContext* context) {
    constexpr int64_t pause = 1000;
    constexpr int attempts = 30000;
    for (int i = 0; i < attempts; i++) {
        if (context->outstanding == 0 && context->channel->numHandlers == 0) {
            return true;
        }
        Util_Usleep(pause);
    }
    return false;
}

// --- For requests

bool FiltLibIsKernelRequest(const FiltLibContext* context, const DULSE_DiskIO* request) {
    if (context->channel == nullptr) {
        return false;
    }
    // An address below the area wraps to a huge unsigned number, so the one comparison rules out
    // both sides.
    const auto offset = reinterpret_cast<uintptr_t>(request) -
                        reinterpret_cast<uintptr_t>(context->channel->region.requests);
    return offset < uint64_t{KERNEL_FILTMOD_REQUESTS} * KERNEL_FILTMOD_REQUEST_SIZE;
}

// Only for a request that FiltLibIsKernelRequest accepts. The division turns the address into its
// number: an offset of three times KERNEL_FILTMOD_REQUEST_SIZE gives state 3.
FiltLibDiskIOState* FiltLibKernelStateOf(const FiltLibContext* context,
                                         const DULSE_DiskIO* request) {
    const auto offset = reinterpret_cast<uintptr_t>(request) -
                        reinterpret_cast<uintptr_t>(context->channel->region.requests);
    return StateAt(context->channel, static_cast<uint32_t>(offset / KERNEL_FILTMOD_REQUEST_SIZE));
}

namespace {

// The kernel passes over what isn't filled yet, so entries become free in any order: the next place
// may be taken although there is a free one. FALSE then.
bool Fill(FiltLibUpcallChannel* channel, uint32_t place, const DULSE_DiskIO* request,
          uint32_t size) {
    KernelSubmissionRing::Entry* entry = &channel->areas.submissions->entries[place];
    // Others may come round the ring to this place while its first claimant is still filling it;
    // the flag lets one thread at a time look at the entry.
    if (channel->filling[place].exchange(true)) {
        return false;
    }
    const bool isFree = entry->request == 0;
    if (isFree) {
        // The size goes in first, since a request other than 0 marks the entry as filled.
        entry->size = size;
        entry->request = reinterpret_cast<uint64_t>(request);
    }
    channel->filling[place] = false;
    return isFree;
}

}  // namespace

// Queues the request in a free place of the ring, or hands it to the kernel directly when that
// fails. DULSE_SUCCESS only means accepted; the outcome comes through CompleteBatch.
DulseStatus FiltLibKernelSubmit(FiltLibContext* context, DULSE_DiskIO* request) {
    FiltLibUpcallChannel* channel = context->channel;
    KernelSubmissionRing* ring = channel->areas.submissions;
    const auto size =
        static_cast<uint32_t>(sizeof(DULSE_DiskIO) + request->numVectors * sizeof(DULSE_IOVector));
    // Counted before the kernel can see the request, as CompleteBatch verifies that no more come
    // back than were submitted.
    context->submitted++;
    constexpr uint32_t countMask = 0xFFFF;
    // The low 16 bits count the free places, the high 16 hold the next one. 0x00050003 is place 5
    // with 3 free; taking it gives 0x00060002, unless the ring ends there and the place wraps to
    // 0.
    uint32_t control = ring->control;
    while ((control & countMask) != 0) {
        const uint32_t place = control >> 16;
        const uint32_t changed =
            Next(place, KernelSubmissionRing::numEntries) << 16 | ((control & countMask) - 1);
        if (!ring->control.compare_exchange_weak(control, changed)) {
            continue;
        }
        if (Fill(channel, place, request, size)) {
            FiltLibUpcall_WakeUp(channel);
            return DULSE_SUCCESS;
        }
        // The claimed place wasn't used, so its count is given back, while the next place stays
        // one further. The value from before the addition also yields the place that the kernel is
        // told below.
        control = ring->control.fetch_add(1);
        break;
    }
    const MLB_ReturnStatus status =
        Kernel_Syscall(KERNEL_FILTMOD_SUBMIT, context->fileId, request, size, ring, control >> 16);
    // A refused request won't be completed, so its count is taken back.
    if (status != MLB_OK) {
        context->submitted--;
    }
    return FiltLibDiskMLBToDULSECompletionStatus(status);
}

DulseStatus FiltLibKernelAbort(FiltLibContext* context, DULSE_DiskIO* request) {
    return FiltLibDiskMLBToDULSECompletionStatus(
        Kernel_Syscall(KERNEL_FILTMOD_ABORT, context->fileId, request));
}

// Without a channel there is nothing to map, which counts as success. Every failure of the kernel
// becomes DULSE_FAILURE, whatever its status.
DulseStatus FiltLib_MapDiskToAdapter(FiltLibContext* context, uint32_t adapter, uint32_t target,
                                     void*, void*, void*) {
    if (context == nullptr || context->channel == nullptr) {
        return DULSE_SUCCESS;
    }
    const MLB_ReturnStatus status = Kernel_Syscall(KERNEL_FILTMOD_MAP, context->fileId, adapter,
                                                   target, context->channel->wakeIndex);
    return status == MLB_OK ? DULSE_SUCCESS : DULSE_FAILURE;
}

// --- Statistics

void FiltLibStatisticsOpened(FiltLibDiskFilter* filter) {
    const FiltLibUpcallChannel* channel = filter->context->channel;
    if (channel == nullptr) {
        return;
    }
    std::atomic_ref(channel->areas.statistics->openClasses).fetch_or(1u << filter->filterClass);
    // Only for the first opening since the attach: FiltLibStatisticsClosed leaves the pointers, so
    // a filter that is opened again goes on with its old figures.
    if (filter->latencyDown == nullptr) {
        filter->latencyDown = HistogramOf(channel, filter->filterClass, false);
        filter->latencyUp = HistogramOf(channel, filter->filterClass, true);
        Histogram_Reset(filter->latencyDown);
        Histogram_Reset(filter->latencyUp);
        ResetCounters(channel, filter->filterClass);
    }
}

void FiltLibStatisticsClosed(FiltLibDiskFilter* filter) {
    const FiltLibUpcallChannel* channel = filter->context->channel;
    if (channel != nullptr) {
        std::atomic_ref(channel->areas.statistics->openClasses)
            .fetch_and(~(1u << filter->filterClass));
    }
}

void FiltLibStatisticsCountError(FiltLibDiskFilter* filter) {
    const FiltLibUpcallChannel* channel = filter->context->channel;
    if (channel != nullptr) {
        std::atomic_ref(channel->areas.statistics->errors[filter->filterClass]).fetch_add(1);
    }
}

// Decided once, when a request starts: one already under way isn't timed later. If the pool has no
// index left, the request goes on without a slot.
void FiltLibAddIoToDebugInfo(FiltLibDiskIOState* io) {
    FiltLibUpcallChannel* channel = io->context->channel;
    if (std::atomic_ref(channel->areas.statistics->measures).load(std::memory_order_relaxed) != 0) {
        io->timingSlot = LFPool_AllocIndex(&channel->slots);
    }
}

// Charges the ticks since the last call to the filter noted in the slot, then notes the current
// class, or clears the slot when done. From start 1000 to now 6000, that filter's total and
// histogram get 5000.
void FiltLibUpdateIoDebugInfo(FiltLibDiskIOState* io, bool done) {
    if (io->timingSlot == LFPOOL_NONE) {
        return;
    }
    FiltLibUpcallChannel* channel = io->context->channel;
    KernelFilterStatistics::Slot* slot = &channel->areas.statistics->slots[io->timingSlot];
    const uint64_t now = __builtin_ia32_rdtsc();
    const FiltLibDiskFilter* filter = io->context->filters[slot->filterClass];
    // A start of 0 means that no time was running, as at a request's first call.
    if (slot->start != 0 && filter != nullptr) {
        const uint64_t ticks = now - slot->start;
        const std::lock_guard guard(channel->ticksLock);
        channel->areas.statistics->ticks[slot->filterClass].value += ticks;
        // Time counts as spent on the way down while the state still has its passDown.
        Histogram* latency = io->passDown != nullptr ? filter->latencyDown : filter->latencyUp;
        if (latency != nullptr) {
            Histogram_Insert(latency, static_cast<int64_t>(ticks));
        }
    }
    *slot =
        done ? KernelFilterStatistics::Slot{} : KernelFilterStatistics::Slot{now, io->currentClass};
}

void FiltLibRemoveIoFromDebugInfo(FiltLibDiskIOState* io) {
    if (io->timingSlot != LFPOOL_NONE) {
        FiltLibUpcallChannel* channel = io->context->channel;
        // Cleared before the index is freed, or the slot's next request would be charged from this
        // one's start.
        channel->areas.statistics->slots[io->timingSlot].start = 0;
        LFPool_FreeIndex(&channel->slots, io->timingSlot);
        io->timingSlot = LFPOOL_NONE;
    }
}
