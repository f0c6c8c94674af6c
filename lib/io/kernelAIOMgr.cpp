#include "io/kernelAIOMgr.h"

#include <errno.h>
#include <linux/aio_abi.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <list>
#include <memory>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <utility>

#include "base/iov.h"
#include "base/owned.h"
#include "base/poolCtx.h"
#include "base/verify.h"
#include "io/aioMgrInt.h"
#include "io/fileIOInt.h"
#include "system/config.h"
#include "thread/inboxInt.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

namespace {

// The requests of a file, or of all.
struct Load {
    std::atomic<uint32_t> outstanding = 0;  // see Finished
    uint64_t finished = 0;
};

// The handle's area.
struct OpenFile : AIOMgrQueueingFile {
    Load load;
};

// The manager's area.
struct Manager {
    MXUserExclLock* filesLock;
    std::list<OpenFile*> files;
    // Counts of outstanding requests go down under this lock, so that nobody misses the end of one.
    MXUserExclLock* readyLock;
    MXUserCondVar* ready;
    Load load;
    PoolCtx requests;
    aio_context_t context = 0;
    int eventFd = -1;
    size_t numPolled = 0;  // how many of `callbacks` are registered
    int32_t eventsPerReap;
    Inbox<WorkerItem> due;  // AIOMgrDue
};

// A record of the request pool.
struct Request {
    iocb control;
    OpenFile* open;
    char* buffer;  // aligned, through which several entries travel; or NULL
    AIOMgrEntries entries;
    uint32_t token;
    AIOMgrCmplFn completion;
    void* clientData;
};

// Held for writing while the manager begins and ends: a poll loop may still be on its way into the
// callback when that is removed.
std::shared_mutex reaping;

Manager* Running() {
    return static_cast<Manager*>(gManagerData);
}

OpenFile* Of(AIOHandle* handle) {
    return static_cast<OpenFile*>(handle->area);
}

long IoSubmit(aio_context_t context, iocb* control) {
    return syscall(SYS_io_submit, context, 1, &control);
}

long IoGetEvents(aio_context_t context, long count, io_event* events) {
    return syscall(SYS_io_getevents, context, 0, count, events, nullptr);
}

void Started(OpenFile* open) {
    open->load.outstanding++;
    Running()->load.outstanding++;
}

// Nothing of the request, the file or the manager may be touched after this: whoever waits for them
// goes on.
void Finished(OpenFile* open) {
    Manager* manager = Running();
    const MXUserExclGuard locked(manager->readyLock);
    for (Load* load : {&open->load, &manager->load}) {
        load->outstanding--;
        load->finished++;
    }
    MXUser_BroadcastCondVar(manager->ready);
}

// Until there is nothing left, or as much has ended as there was: others may go on for ever.
bool WaitFor(const Load& load, bool forAll) {
    Manager* manager = Running();
    const MXUserExclGuard locked(manager->readyLock);
    const bool any = load.outstanding > 0;
    const uint64_t end = forAll ? UINT64_MAX : load.finished + load.outstanding;
    while (load.outstanding > 0 && load.finished < end) {
        MXUser_WaitCondVarExclLock(manager->readyLock, manager->ready);
    }
    return any;
}

// Answers a queued request and forgets it. `moved` is a number of bytes, or a negative errno value.
void Complete(Request* request, int64_t moved) {
    const bool isRead = request->control.aio_lio_opcode == IOCB_CMD_PREAD;
    const uint64_t bytes = moved < 0 ? 0 : static_cast<uint64_t>(moved);
    AIOMgrError error = AIOMGR_SUCCESS;
    if (moved < 0) {
        errno = static_cast<int>(-moved);
        error = AIOMgrFromFileIO(FileIOErrno2Result(errno));
    } else if (bytes < request->control.aio_nbytes) {
        error = AIOMgrFromFileIO(isRead ? FILEIO_END_OF_FILE : FILEIO_NO_SPACE);
    }
    if (request->buffer != nullptr) {
        if (isRead) {
            IOV_WriteBufToIov(request->buffer, bytes, request->entries.entries(),
                              request->entries.count());
        }
        free(request->buffer);
        request->entries.Forget();
    }
    OpenFile* open = request->open;
    request->completion(request->clientData, request->token, bytes, error);
    PoolCtx_Release(request);
    Finished(open);
}

// Forgets a request that the kernel didn't take.
void Withdraw(Request* request) {
    if (request->buffer != nullptr) {
        free(request->buffer);
        request->entries.Forget();
    }
    OpenFile* open = request->open;
    PoolCtx_Release(request);
    Finished(open);
}

// The poll loop's callback for the event descriptor.
void Reap(void*) {
    const std::shared_lock running(reaping);
    Manager* manager = Running();
    if (manager == nullptr) {
        return;
    }
    constexpr int maxRounds = 512;  // the poll loop has others to serve
    constexpr int maxLooks = 4;
    const auto atOnce = static_cast<uint64_t>(manager->eventsPerReap);
    // Of this call alone: several threads may reap.
    const auto events = std::make_unique_for_overwrite<io_event[]>(atOnce);
    int looks = 0;
    // More may end while these are delivered, and soon after that: they need no other turn of the
    // poll loop.
    for (int round = 0; round < maxRounds && looks < maxLooks; round++) {
        eventfd_t left = 0;
        looks = eventfd_read(manager->eventFd, &left) == 0 ? 0 : looks + 1;
        while (left > 0) {
            const long count = IoGetEvents(manager->context,
                                           static_cast<long>(std::min(left, atOnce)), events.get());
            if (count < 0) {
                Warning("AIOKERN: (eventsRead = %ld) < 0 -- err = %d\n", count, errno);
            }
            if (count <= 0) {
                return;
            }
            // A request is written before it is counted. This is what makes it visible here, as far
            // as the language knows: it sees nothing of the way through the kernel.
            VERIFY(manager->load.outstanding >= count);
            for (long i = 0; i < count; i++) {
                Complete(reinterpret_cast<Request*>(events[i].data), events[i].res);
            }
            left -= static_cast<uint64_t>(count);
        }
    }
}

// As AIOMgrQueueingFile::Post.
void Post(AIOMgrQueueingFile* file, AIOMgrDue* due, WorkerFn done, void* data) {
    due->file = file;
    due->done = done;
    due->doneData = data;
    Started(static_cast<OpenFile*>(file));
    Running()->due.Post(due);
}

bool CallDue(Manager* manager) {
    WorkerItem* next = manager->due.Take();
    const bool any = next != nullptr;
    while (next != nullptr) {
        auto* due = static_cast<AIOMgrDue*>(std::exchange(next, next->next));
        auto* open = static_cast<OpenFile*>(due->file);
        due->done(due->doneData);
        Finished(open);
    }
    return any;
}

// The poll loop's callback for what is due.
void Deliver(void*) {
    const std::shared_lock running(reaping);
    if (Manager* manager = Running()) {
        manager->due.Serve([manager] { return CallDue(manager); });
    }
}

AIOMgrError CloseFile(OpenFile* open) {
    Manager* manager = Running();
    WaitFor(open->load, true);
    {
        const MXUserExclGuard locked(manager->filesLock);
        manager->files.remove(open);
    }
    const AIOMgrError error = AIOMgrFromFileIO(FileIO_Close(&open->file));
    open->~OpenFile();
    return error;
}

constexpr PollerFunction callbacks[] = {Reap, Deliver};
constexpr PollClassSet reaperClasses = 0x1;
constexpr uint32_t reaperFlags = PollFlagPeriodic | PollFlagRead | 0x20;  // the last for others

// Also ends a manager whose start failed half-way.
void Stop(AIOMgrEntry* entry) {
    auto* manager = static_cast<Manager*>(entry->area);
    while (!manager->files.empty()) {
        CloseFile(manager->files.front());
    }
    WaitFor(manager->load, true);
    while (manager->numPolled > 0) {
        if (!Poll_CallbackRemove(reaperClasses, reaperFlags, callbacks[--manager->numPolled], entry,
                                 PollEventDevice)) {
            Warning("AIOKERN: Failed to remove IO poll callback\n");
        }
    }
    Log("AIOKERN: Tearing down Kernel AIO manager\n");
    {
        const std::unique_lock noneRunning(reaping);
        gManagerData = nullptr;
    }
    PoolCtx_FreeAll(&manager->requests);
    if (manager->context != 0) {
        syscall(SYS_io_destroy, manager->context);
    }
    if (manager->eventFd != -1) {
        close(manager->eventFd);
    }
    MXUser_DestroyEvent(manager->due.event());
    MXUser_DestroyCondVar(manager->ready);
    MXUser_DestroyExclLock(manager->readyLock);
    MXUser_DestroyExclLock(manager->filesLock);
    manager->~Manager();
    __atomic_store_n(&gPowerOn, false, __ATOMIC_SEQ_CST);
}

int32_t SettingWithin(int32_t defaultValue, const char* key, const char* what) {
    const int32_t value = Config_GetLong(defaultValue, "%s", key);
    if (value >= 1 && value <= 32768) {
        return value;
    }
    Warning("AIOKERN: Unreasonable I/O event %s configured (%d); using default (%d)\n", what, value,
            defaultValue);
    return defaultValue;
}

bool Start(AIOMgrEntry* entry, Manager* manager) {
    // All processes of the machine share one limit of 65536, unless it was raised. What finds no
    // room in the queue is done at once.
    int32_t queueLength = SettingWithin(1024, "aioMgr.eventQueueSize", "queue length");
    long result = syscall(SYS_io_setup, queueLength, &manager->context);
    for (; result != 0 && errno == EAGAIN && queueLength > 1; queueLength /= 2) {
        result = syscall(SYS_io_setup, queueLength / 2, &manager->context);
    }
    if (result != 0) {
        Warning("AIOKERN: Failed to set up I/O context - errno: %d\n", errno);
        return false;
    }
    manager->eventFd = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    if (manager->eventFd == -1) {
        Warning("AIOKERN: Failed to create event fd: %d\n", errno);
        return false;
    }
    const int descriptors[] = {manager->eventFd, MXUser_GetHandleForEvent(manager->due.event())};
    for (size_t& i = manager->numPolled; i < std::size(callbacks); i++) {
        const uint32_t status = Poll_Callback(reaperClasses, reaperFlags, callbacks[i], entry,
                                              PollEventDevice, descriptors[i], nullptr);
        if (status != POLL_REGISTERED) {
            Warning("AIOKERN: Failed to register event poll callback: %d\n", status);
            return false;
        }
    }
    return true;
}

void KernelGetSizes(uint64_t* managerSize, uint64_t* handleSize) {
    *managerSize = sizeof(Manager);
    *handleSize = sizeof(OpenFile);
}

bool KernelInit(AIOMgrEntry* entry) {
    FileIO_OptionalSafeInitialize();
    auto* manager = new (entry->area) Manager{
        .filesLock = MXUser_CreateExclLock("aioKernelLock", 0xFEFFFF10),
        .readyLock = MXUser_CreateExclLock("aioKernelReadyOpLock", 0xFEFFFF11),
        .due = Inbox<WorkerItem>(MXUser_CreateEvent("aioKernelDue", RANK_LEAF)),
    };
    manager->ready = MXUser_CreateCondVarExclLock(manager->readyLock);
    manager->eventsPerReap = SettingWithin(16, "aioMgr.maxProcessedEvents", "length");
    PoolCtx_Init(&manager->requests, sizeof(Request));
    bool started;
    {
        const std::unique_lock notYet(reaping);
        gManagerData = manager;
        started = Start(entry, manager);
    }
    if (!started) {
        Stop(entry);
        return false;
    }
    Log("AIOKERN: Manager initialized successfully\n");
    return true;
}

AIOMgrError KernelOpen(AIOMgrEntry*, AIOHandle* handle, const char* path, uint32_t access,
                       uint32_t action) {
    if ((access & FILEIO_OPEN_ACCESS_ASYNC) != 0) {
        Warning("AIOKERN: Must not specify asynchronous file access semantics\n");
        return AIOMGR_UNSUPPORTED;
    }
    auto* open = new (handle->area) OpenFile;
    open->Post = Post;
    const AIOMgrError error = AIOMgrFileOpen(handle, path, access, action);
    if (error != AIOMGR_SUCCESS) {
        Warning("AIOKERN: Failed to open '%s': %s (%lx) (%#x)\n", path, AIOMgr_Err2String(error),
                error, access);
        open->~OpenFile();
        return error;
    }
    const MXUserExclGuard locked(Running()->filesLock);
    Running()->files.push_back(open);
    return AIOMGR_SUCCESS;
}

AIOMgrError KernelClose(AIOHandle* handle) {
    return CloseFile(Of(handle));
}

// What the calling thread does itself.
AIOMgrError DoNow(OpenFile* open, const iovec* entries, uint32_t count, bool write, uint64_t offset,
                  uint64_t bytes, uint32_t token, AIOMgrCmplFn completion, void* clientData) {
    const auto transfer = write ? FileIO_Pwritev : FileIO_Preadv;
    size_t done = 0;
    if (completion == nullptr) {  // nobody else can wait for it
        return AIOMgrFromFileIO(
            transfer(&open->file, entries, static_cast<int>(count), offset, bytes, &done));
    }
    Started(open);
    const AIOMgrError error = AIOMgrFromFileIO(
        transfer(&open->file, entries, static_cast<int>(count), offset, bytes, &done));
    completion(clientData, token, done, error);
    Finished(open);
    return AIOMGR_ASYNC;
}

// NULL when memory runs out.
Request* NewRequest(OpenFile* open, const iovec* entries, uint32_t count, bool write,
                    uint64_t offset, uint64_t bytes) {
    Owned<char> buffer;
    if (count > 1) {
        buffer = AIOMgrAlignedBuffer(bytes);
        if (buffer == nullptr) {
            return nullptr;
        }
        if (write) {
            IOV_WriteIovToBuf(entries, static_cast<int>(count), buffer.get(), bytes);
        }
    }
    Manager* manager = Running();
    auto* request = static_cast<Request*>(PoolCtx_Get(&manager->requests));
    request->open = open;
    request->buffer = buffer.release();
    if (request->buffer != nullptr) {
        request->entries.Keep(entries, write ? 0 : count);
    }
    void* data = request->buffer != nullptr ? request->buffer : entries->iov_base;
    request->control = {
        .aio_data = reinterpret_cast<uint64_t>(request),
        .aio_lio_opcode = static_cast<uint16_t>(write ? IOCB_CMD_PWRITE : IOCB_CMD_PREAD),
        .aio_fildes = static_cast<uint32_t>(open->file.descriptor),
        .aio_buf = reinterpret_cast<uint64_t>(data),
        .aio_nbytes = bytes,
        .aio_offset = static_cast<int64_t>(offset),
        .aio_flags = IOCB_FLAG_RESFD,
        .aio_resfd = static_cast<uint32_t>(manager->eventFd),
    };
    return request;
}

[[gnu::hot]] AIOMgrError KernelQueue(AIOHandle* handle, const iovec* entries, uint32_t count,
                                     bool write, uint64_t offset, uint64_t bytes, uint32_t token,
                                     AIOMgrCmplFn completion, void* clientData) {
    constexpr uint64_t maximumCall = 0x7FFFF000;  // Linux would cut off the rest
    OpenFile* open = Of(handle);
    if (completion == nullptr &&
        FileIOMoveAtOnce(&open->file, write, entries, count, offset, bytes)) {
        return AIOMGR_SUCCESS;
    }
    if (completion == nullptr || open->forcedSync > 0 || count == 0 || bytes > maximumCall) {
        return DoNow(open, entries, count, write, offset, bytes, token, completion, clientData);
    }
    Request* request = NewRequest(open, entries, count, write, offset, bytes);
    if (request == nullptr) {
        completion(clientData, token, 0, AIOMgrFromErrno(ENOMEM));
        return AIOMGR_ASYNC;
    }
    request->token = token;
    request->completion = completion;
    request->clientData = clientData;
    Started(open);
    if (IoSubmit(Running()->context, &request->control) <= 0) {
        const int error = errno == 0 ? EIO : errno;
        if (error == EAGAIN) {  // as many are on their way as the kernel takes
            Withdraw(request);
            return DoNow(open, entries, count, write, offset, bytes, token, completion, clientData);
        }
        Warning("AIOKERN: I/O could not be submitted: %d\n", error);
        Complete(request, -error);
    }
    return AIOMGR_ASYNC;
}

// There is no asynchronous form.
AIOMgrError KernelPosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t,
                             AIOMgrCmplFn completion, void*) {
    return completion != nullptr ? AIOMGR_UNSUPPORTED
                                 : AIOMgrIoctl(&Of(handle)->file, request, argument);
}

bool KernelWait(AIOHandle* handle) {
    return WaitFor(handle == nullptr ? Running()->load : Of(handle)->load, false);
}

AIOMgrError KernelTruncate(AIOHandle* handle, uint64_t size) {
    const AIOMgrError error = AIOMgrFileTruncate(handle, size);
    if (error != AIOMGR_SUCCESS) {
        Warning("AIOKERN: File truncation failed for '%s' to %ld bytes\n",
                FileIO_Filename(&Of(handle)->file), size);
    }
    return error;
}

AIOMgrError KernelSetAllocSize(AIOHandle*, uint64_t, AIOMgrCmplFn, void*) {
    return AIOMGR_UNSUPPORTED;
}

}  // namespace

void* gManagerData;
bool gPowerOn;

const AIOMgrInterface gKernelAioMgrInterface = {
    .name = "Kernel",
    .GetSizes = KernelGetSizes,
    .Init = KernelInit,
    .Exit = Stop,
    .Open = KernelOpen,
    .Close = KernelClose,
    .Queue = KernelQueue,
    .QueueReserved = AIOMgrFileQueueReserved,
    .PosixIoctl = KernelPosixIoctl,
    .Wait = KernelWait,
    .GetSize = AIOMgrFileGetSize,
    .Truncate = KernelTruncate,
    .Sync = AIOMgrFileSync,
    .IsHandleAsync = AIOMgrQueueingFileIsAsync,
    .ForceSyncMode = AIOMgrQueueingFileForceSyncMode,
    .LogStats = nullptr,
    .SupportsFileSize = AIOMgrFileSupportsFileSize,
    .GetAllocSize = AIOMgrFileGetAllocSize,
    .SetAllocSize = KernelSetAllocSize,
    .GetFlags = AIOMgrFileGetFlags,
    .GetFD = AIOMgrFileGetFD,
};

bool AioKernel_PowerOn(void) {
    if (__atomic_exchange_n(&gPowerOn, true, __ATOMIC_SEQ_CST)) {
        Log("AIOKERN: PowerOn has already successfully ocurred; returning TRUE\n");
        return true;
    }
    if (!AIOMgr_AddMgr(&gKernelAioMgrInterface)) {
        Warning("AIOKERN: PowerOn failed to add the 'Kernel' AIO manager interface\n");
        __atomic_store_n(&gPowerOn, false, __ATOMIC_SEQ_CST);
        return false;
    }
    AIOMgr_EnableMgr(true, &gKernelAioMgrInterface);
    Log("AIOKERN: PowerOn successfully added the 'Kernel' AIO manager interface\n");
    return true;
}

bool AioKernel_PowerOnNoError(void) {
    AioKernel_PowerOn();
    return true;
}

void AioKernel_PowerOff(void) {
    if (!__atomic_load_n(&gPowerOn, __ATOMIC_SEQ_CST)) {
        Log("AIOKERN: PowerOff has nothing to do as 'Kernel' AIO interface does not exist\n");
        return;
    }
    AIOMgr_EnableMgr(false, &gKernelAioMgrInterface);
    AIOMgr_DelMgr(&gKernelAioMgrInterface);
    __atomic_store_n(&gPowerOn, false, __ATOMIC_SEQ_CST);
    Log("AIOKERN: PowerOff successfully removed the 'Kernel' AIO manager interface\n");
}
