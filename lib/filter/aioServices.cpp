// Asynchronous reads and writes of files for filters, by the kernel's native interface.
//
// What ended is delivered by whoever watches the context's event descriptor: the poll loop, or the
// filter itself. Requests that the kernel refuses end in the same way as others.
#include <errno.h>
#include <linux/aio_abi.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <list>
#include <new>

#include "filter/filtLibInt.h"
#include "thread/mxUser.h"

namespace {

// Runs reads and writes of filters through Linux's native asynchronous interface and calls each
// request's completion with a status. Submit builds the kernel's control block inside the request;
// what the kernel doesn't take is done or failed on the spot and put on the context's list. The
// event descriptor counts both kinds, and Deliver takes that count and fetches results, first from
// the list, then from the kernel. A mark in the request, changed under the context's lock, tells
// Cancel whether the request is still outstanding.
struct Ended {
    DULSE_AioRequest* request;
    DulseStatus status;
};

}  // namespace

// In memory of the filter's.
struct FiltLibAioContext {
    Heap* heap;
    bool isWatched;  // by the poll loop; else by the filter, whose descriptor it is
    int32_t eventFd;
    // Set only for a context that the poll loop watches.
    DULSE_PollHandle poll = 0;
    // Has to be zero before io_setup, which refuses anything else; while it is zero, there is
    // nothing for io_destroy.
    aio_context_t kernel = 0;
    // Guards the list below and the marks in the requests. It isn't held while a completion runs,
    // since that may call Submit or Cancel, which take it.
    MXUserExclLock* lock = MXUser_CreateExclLock("flAIO", RANK_LEAF);
    std::list<Ended> ended{};  // without the kernel
};

namespace {

// --- One request

bool IsVectored(const DULSE_AioRequest* request) {
    // Counts on the order of the operations: those with vectors come after both of those with a
    // single buffer.
    return request->operation >= DULSE_AIO_READV;
}

bool IsWrite(const DULSE_AioRequest* request) {
    return request->operation == DULSE_AIO_WRITE || request->operation == DULSE_AIO_WRITEV;
}

// The first word of a request is its own address until it is delivered, and none otherwise. The
// kernel doesn't look at it any more, and hands it back with the result.
void SetPending(DULSE_AioRequest* request, bool isPending) {
    const uint64_t mark = isPending ? reinterpret_cast<uint64_t>(request) : 0;
    memcpy(request->kernel, &mark, sizeof mark);
}

// Call it with the context's lock held, as the mark changes under it.
bool IsPending(const DULSE_AioRequest* request) {
    uint64_t mark;
    memcpy(&mark, request->kernel, sizeof mark);
    return mark == reinterpret_cast<uint64_t>(request);
}

// Vectors may be gone when the request ends, so their sum is kept.
uint32_t BytesOf(const DULSE_AioRequest* request) {
    uint64_t bytes = request->length;
    if (IsVectored(request)) {
        const auto* vectors = static_cast<const iovec*>(request->buffer);
        bytes = 0;
        // The kernel refuses requests with more vectors than this, so their sum doesn't matter,
        // and the loop stays short whatever the length says.
        for (uint64_t i = 0; i < std::min<uint64_t>(request->length, UIO_MAXIOV); i++) {
            bytes += vectors[i].iov_len;
        }
    }
    // A plain cast would make 512 out of vectors that add up to 4 GiB and 512 bytes, and a short
    // transfer would then pass for a whole one.
    return static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX));  // more than a call moves
}

void Prepare(const FiltLibAioContext* context, DULSE_AioRequest* request) {
    constexpr uint32_t rwFlagsValid = 0x80000000;  // to the hypervisor's kernel
    // In the order of the request's operations, which index it. Submit refuses values past the
    // last one before it comes here.
    static constexpr uint16_t operations[] = {IOCB_CMD_PREAD, IOCB_CMD_PWRITE, IOCB_CMD_PREADV,
                                              IOCB_CMD_PWRITEV};
    // All bits set means that the caller gave no flags; zero would be a valid value.
    const bool hasFlags = request->flags != UINT32_MAX;
    // For operations with vectors, the length is the number of vectors, as the kernel expects.
    // IOCB_FLAG_RESFD makes the kernel add one to the event descriptor for each request that ends,
    // and Deliver relies on this count.
    const iocb control = {
        .aio_data = reinterpret_cast<uint64_t>(request),
        .aio_rw_flags = hasFlags ? static_cast<__kernel_rwf_t>(request->flags) : 0,
        .aio_lio_opcode = operations[request->operation],
        .aio_fildes = static_cast<uint32_t>(request->descriptor),
        .aio_buf = reinterpret_cast<uint64_t>(request->buffer),
        .aio_nbytes = request->length,
        .aio_offset = static_cast<int64_t>(request->offset),
        .aio_flags = IOCB_FLAG_RESFD | (hasFlags ? rwFlagsValid : 0),
        .aio_resfd = static_cast<uint32_t>(context->eventFd),
    };
    static_assert(sizeof control == sizeof request->kernel);
    // The block begins with aio_data, the request's address, so this copy also marks the request
    // as pending. That is why Submit holds the lock here.
    memcpy(request->kernel, &control, sizeof control);
    request->bytes = BytesOf(request);
}

// `moved` is a number of bytes, or a negative errno value.
DulseStatus StatusOf(const DULSE_AioRequest* request, int64_t moved) {
    if (moved < 0) {
        return FiltLibErrnoToDULSEStatus(static_cast<int>(-moved));
    }
    // A read of 4096 bytes that gets 1024 has met the end of the file and is out of range; a write
    // that stops there is an I/O error.
    if (moved >= request->bytes) {
        return DULSE_SUCCESS;
    }
    return IsWrite(request) ? DULSE_IO_ERROR : DULSE_OUT_OF_RANGE;
}

// Does the request in the calling thread, which waits for it. The status follows the same rules as
// for results of the kernel's interface.
DulseStatus DoNow(const DULSE_AioRequest* request) {
    // A single buffer becomes one vector, so that the same two calls serve all four operations.
    const iovec single = {request->buffer, request->length};
    const iovec* vectors =
        IsVectored(request) ? static_cast<const iovec*>(request->buffer) : &single;
    const int count = IsVectored(request) ? static_cast<int>(request->length) : 1;
    const int flags = request->flags != UINT32_MAX ? static_cast<int>(request->flags) : 0;
    const auto offset = static_cast<off_t>(request->offset);
    const ssize_t moved = IsWrite(request)
                              ? pwritev2(request->descriptor, vectors, count, offset, flags)
                              : preadv2(request->descriptor, vectors, count, offset, flags);
    return StatusOf(request, moved < 0 ? -errno : moved);
}

// --- Delivery

// What ended without the kernel goes first.
bool TakeEnded(FiltLibAioContext* context, Ended* ended) {
    const MXUserExclGuard guard(context->lock);
    if (context->ended.empty()) {
        return false;
    }
    *ended = context->ended.front();
    context->ended.pop_front();
    // Under the same lock as the removal: Cancel finds either the mark and the entry, or neither.
    SetPending(ended->request, false);
    return true;
}

// The last of `count` completions may destroy the context.
void Deliver(FiltLibAioContext* context, uint64_t count) {
    io_event events[256];
    // Only the local count decides whether to go on, because the context may be gone after the
    // last completion.
    while (count > 0) {
        Ended ended;
        if (TakeEnded(context, &ended)) {
            count--;
            ended.request->completion(ended.request->data, ended.status);
            continue;
        }
        // With a minimum of zero this takes what is there and doesn't wait. A count of 300 with an
        // empty list needs at least two calls, for up to 256 and then the rest.
        const long found = syscall(SYS_io_getevents, context->kernel, 0,
                                   std::min<uint64_t>(count, std::size(events)), events, nullptr);
        if (found < 0) {
            Log("FiltLib: io_getevents failed with errno %d.\n", errno);
        }
        // Fewer results than counted are possible: Cancel takes entries from the list without
        // lowering the descriptor's count. Going on would spin.
        if (found <= 0) {
            return;
        }
        count -= static_cast<uint64_t>(found);
        for (long i = 0; i < found; i++) {
            auto* request = reinterpret_cast<DULSE_AioRequest*>(events[i].data);
            {
                const MXUserExclGuard guard(context->lock);
                SetPending(request, false);
            }
            request->completion(request->data, StatusOf(request, events[i].res));
        }
    }
}

void DeliverSignalled(void* data) {
    auto* context = static_cast<FiltLibAioContext*>(data);
    eventfd_t count;
    // Reading gives the sum since the last read and sets it back to zero. The descriptor doesn't
    // block, so a wakeup with nothing to read delivers nothing.
    if (eventfd_read(context->eventFd, &count) == 0) {
        Deliver(context, count);
    }
}

// --- Contexts

// All processes of the machine share one limit, which a few contexts of full size reach.
DulseStatus SetUp(aio_context_t* kernel) {
    constexpr uint32_t mostEvents = 16384;
    long result = -1;
    // EAGAIN says that the limit is reached, so half as many are tried: 16384, 8192 and so on down
    // to 1. A smaller context only fills up sooner, which Submit copes with. Other errors end the
    // loop at once.
    for (uint32_t events = mostEvents; events > 0; events /= 2) {
        result = syscall(SYS_io_setup, events, kernel);
        if (result == 0 || errno != EAGAIN) {
            break;
        }
    }
    return result == 0 ? DULSE_SUCCESS : FiltLibErrnoToDULSEStatus(errno);
}

void FiltLibDulseAioDestroy(FiltLibAioContext* context) {
    // The callback goes before the descriptor and the context that it uses. A descriptor of the
    // filter's own stays open.
    if (context->isWatched && context->eventFd != -1) {
        FiltLibRemovePollCallback(context->poll);
        close(context->eventFd);
    }
    if (context->kernel != 0) {
        // This waits for requests that still run. Their completions aren't called any more.
        syscall(SYS_io_destroy, context->kernel);
    }
    MXUser_DestroyExclLock(context->lock);
    // Read before the destructor ends the context, as the memory goes back to this heap.
    Heap* heap = context->heap;
    context->~FiltLibAioContext();
    FiltLibFree(heap, context);
}

// Has to name the same size as the allocation in Create. Entries of the list come from the
// ordinary heap and aren't part of it.
uint64_t FiltLibDulseAioContextSize(void) {
    return FiltLibAllocationSize(sizeof(FiltLibAioContext), 0);
}

DulseStatus FiltLibDulseAioCreate(const DULSE_AioParams* params, FiltLibAioContext** result) {
    const bool isWatched = (params->flags & DULSE_AIO_OWN_EVENTFD) == 0;
    if (params->heap == nullptr || (!isWatched && params->eventfd == -1)) {
        return DULSE_BAD_PARAM;
    }
    void* memory = FiltLibAllocate(params->heap, sizeof(FiltLibAioContext), 0);
    if (memory == nullptr) {
        return DULSE_NO_MEMORY;
    }
    auto* context = new (memory) FiltLibAioContext{
        .heap = params->heap,
        .isWatched = isWatched,
        .eventFd = isWatched ? eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC) : params->eventfd,
    };
    DulseStatus status = SetUp(&context->kernel);
    // A failed eventfd shows as -1 and is noticed only here, after the kernel's context was set
    // up.
    if (status == DULSE_SUCCESS && isWatched &&
        (context->eventFd == -1 ||
         FiltLibAddPollCallback(context->eventFd, DULSE_POLL_READ, DeliverSignalled, context,
                                &context->poll) != DULSE_SUCCESS)) {
        status = DULSE_NO_RESOURCES;
    }
    if (status != DULSE_SUCCESS) {
        FiltLibDulseAioDestroy(context);
        return status;
    }
    *result = context;
    return DULSE_SUCCESS;
}

// All requests are checked before the first is begun, so a bad one leaves none running. Errors of
// single requests don't show in the result: they reach the completion. When the kernel is full, a
// caller that passes `submitted` gets the rest back to try again; for others the rest is done
// here, and the call blocks.
DulseStatus FiltLibDulseAioSubmit(FiltLibAioContext* context, DULSE_AioRequest** requests,
                                  uint32_t count, uint32_t* submitted) {
    for (uint32_t i = 0; i < count; i++) {
        if (requests[i]->completion == nullptr || requests[i]->operation > DULSE_AIO_WRITEV) {
            return DULSE_BAD_PARAM;
        }
    }
    {
        const MXUserExclGuard guard(context->lock);
        for (uint32_t i = 0; i < count; i++) {
            Prepare(context, requests[i]);
        }
    }
    uint32_t done = 0;
    // Filled without the lock, since DoNow may take long.
    std::list<Ended> ended;
    while (done < count) {
        // The kernel may take fewer than offered, and the loop goes on behind them. An error
        // concerns the first one offered. Of five requests with a bad fourth, three are taken, the
        // next call fails, the fourth goes to the list with its error, and the fifth is offered
        // again.
        const long taken =
            syscall(SYS_io_submit, context->kernel, long{count} - done, requests + done);
        if (taken > 0) {
            done += static_cast<uint32_t>(taken);
            continue;
        }
        const int error = errno;
        const bool isFull = error == EAGAIN || error == ENOMEM;
        if (isFull && submitted != nullptr) {
            break;
        }
        DULSE_AioRequest* request = requests[done++];
        ended.push_back({request, isFull ? DoNow(request) : FiltLibErrnoToDULSEStatus(error)});
    }
    // Counted before the splice, which empties the local list.
    const uint64_t numEnded = ended.size();
    {
        const MXUserExclGuard guard(context->lock);
        context->ended.splice(context->ended.end(), ended);
        // Requests that go back to the caller are no longer pending, so Cancel doesn't find them.
        for (uint32_t i = done; i < count; i++) {
            SetPending(requests[i], false);
        }
    }
    if (submitted != nullptr) {
        *submitted = done;
    }
    if (numEnded > 0) {
        // Only after the list is filled: a watcher that woke earlier would use up the count and
        // find nothing. It adds one for each entry, as the kernel does for its own.
        eventfd_write(context->eventFd, numEnded);
    }
    return DULSE_SUCCESS;
}

// Linux can't take back reads and writes of files: they end by themselves.
DulseStatus FiltLibDulseAioCancel(FiltLibAioContext* context, DULSE_AioRequest* request,
                                  DulseStatus* status) {
    const MXUserExclGuard guard(context->lock);
    // Delivered already, or never taken by Submit.
    if (!IsPending(request)) {
        return DULSE_NOT_FOUND;
    }
    // An entry that still waits in the list can be taken out, and its completion is then not
    // called; the caller gets the status here instead. Otherwise the kernel is asked. If it
    // declines, the answer is DULSE_ASYNC, and the completion comes as usual, also when Deliver
    // has just fetched the result but not yet cleared the mark.
    const auto ended = std::ranges::find(context->ended, request, &Ended::request);
    io_event event;
    if (ended != context->ended.end()) {
        *status = ended->status;
        context->ended.erase(ended);
    } else if (syscall(SYS_io_cancel, context->kernel, request->kernel, &event) == 0) {
        *status = StatusOf(request, event.res);
    } else {
        return DULSE_ASYNC;
    }
    SetPending(request, false);
    return DULSE_SUCCESS;
}

}  // namespace

// The functions above are local, and this table is the way to them. Deliver is in it for filters
// with a descriptor of their own: they read the count from it and pass it on.
const DULSE_AioApiV1 dulseAioApiV1 = {
    .GetContextSize = FiltLibDulseAioContextSize,
    .Create = FiltLibDulseAioCreate,
    .Destroy = FiltLibDulseAioDestroy,
    .Submit = FiltLibDulseAioSubmit,
    .Cancel = FiltLibDulseAioCancel,
    .Deliver = Deliver,
};
