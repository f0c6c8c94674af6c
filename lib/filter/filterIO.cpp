// How requests go down through the filters, and come up again.
//
// A filter that has a request may pass it on or complete it, from any thread, and once: a second
// answer is logged and does nothing. Nobody takes a lock.
#include "filter/filterIOInt.h"

namespace {

// The filter whose functions know requests of a class: for the first one, who opened the disk.
FiltLibDiskFilter* FilterOf(const FiltLibContext* context, uint32_t filterClass) {
    FiltLibDiskFilter* filter = context->filters[filterClass];
    return filter != nullptr && filter->owner != nullptr ? filter->owner : filter;
}

// FALSE: the filter keeps the request, or has given it away already.
bool Offer(FiltLibDiskIOState* io, FiltLibDiskFilter* filter, uint32_t filterClass) {
    // Given before the call, because the filter may answer from another thread before ioStart
    // returns. An answer is accepted only from the class that owns the request.
    FiltLibDiskIOGive(io, filterClass);
    return filter->ops.ioStart(filter, io->request) != DULSE_ASYNC &&
           FiltLibDiskIOTake(io, filterClass);
}

bool RunCompletion(FiltLibDiskIOState* io, FiltLibDiskFilter* filter, uint32_t filterClass,
                   const FiltLibDiskIOState::Completion& completion) {
    FiltLibDiskIOGive(io, filterClass);
    const FiltLibCurrentFilter running(filter);
    return completion.function(filter, io->request, completion.data,
                               static_cast<DulseStatus>(io->status.load())) != DULSE_ASYNC &&
           FiltLibDiskIOTake(io, filterClass);
}

}  // namespace

FiltLibDiskIOState* FiltLibDiskIOStateOf(FiltLibContext* context, DULSE_DiskIO* request) {
    // The state of a request that is not the kernel's lies directly before it in memory, so the
    // two have to be allocated together in that order.
    return FiltLibIsKernelRequest(context, request)
               ? FiltLibKernelStateOf(context, request)
               : reinterpret_cast<FiltLibDiskIOState*>(request) - 1;
}

uint32_t FiltLibDiskIOClassOf(const FiltLibDiskIOState* io, const FiltLibDiskFilter* filter) {
    // A filter from another context acts here as the one that opened the disk, so it answers for
    // the class under which FilterOf finds it.
    return filter->context == io->context ? filter->filterClass
                                          : FILTLIB_DISK_FILTER_CLASS_REMOTE_READ;
}

void FiltLibDiskIOGive(FiltLibDiskIOState* io, uint32_t filterClass) {
    io->owner.store(filterClass, std::memory_order_release);
}

bool FiltLibDiskIOTake(FiltLibDiskIOState* io, uint32_t filterClass) {
    // Only one of several answers can win. If class 3 owns the request and two threads answer for
    // it, the first turns the owner into 0 and the second finds no 3 and fails.
    return io->owner.compare_exchange_strong(filterClass, 0, std::memory_order_acq_rel);
}

void FiltLibDiskIOHoldIO(FiltLibDiskIOState* io) {
    io->holds.fetch_add(1, std::memory_order_relaxed);
}

bool FiltLibDiskIOTryHoldIO(FiltLibDiskIOState* io) {
    uint32_t holds = io->holds.load(std::memory_order_relaxed);
    // A count that has reached 0 is never raised again, since the last release has already handed
    // the state to its release function.
    while (holds != 0 &&
           !io->holds.compare_exchange_weak(holds, holds + 1, std::memory_order_acquire)) {
    }
    return holds != 0;
}

void FiltLibDiskIOReleaseIO(FiltLibDiskIOState* io) {
    if (io->holds.fetch_sub(1, std::memory_order_acq_rel) == 1) {
        io->release(io);
    }
}

void FiltLibDiskIOHandleIO(FiltLibDiskIOState* io) {
    // Another thread may complete the request while ioStart still runs. The hold keeps the state
    // alive for the reads that follow.
    FiltLibDiskIOHoldIO(io);
    for (uint32_t next = io->currentClass + 1; next < filtLibNumClasses; next++) {
        FiltLibDiskFilter* filter = io->context->filters[next];
        if (filter == nullptr || filter->ops.ioStart == nullptr) {
            continue;
        }
        io->currentClass = next;
        FiltLibUpdateIoDebugInfo(io, false);
        if (!Offer(io, filter, next)) {
            FiltLibDiskIOReleaseIO(io);
            return;
        }
    }
    FiltLibUpdateIoDebugInfo(io, true);
    // Taken out in one step, so it runs at most once, and not at all if FiltLibDiskIOCompleteIO
    // cleared it first.
    const FiltLibDiskIOState::Function passDown = io->passDown.exchange(nullptr);
    if (passDown != nullptr) {
        passDown(io);
    }
    FiltLibDiskIOReleaseIO(io);
}

void FiltLibDiskIOCompleteIO(FiltLibDiskIOState* io) {
    io->passDown = nullptr;
    FiltLibDiskIOHoldIO(io);
    // Starts at the class the request had reached, so filters that it never got to are not asked.
    // After class 2 of four, the order is 2, 1.
    for (uint32_t next = io->currentClass; next > 0; next--) {
        const FiltLibDiskIOState::Completion completion = io->completions[next];
        FiltLibDiskFilter* filter = FilterOf(io->context, next);
        if (completion.function == nullptr || filter == nullptr) {
            continue;
        }
        // Cleared before the function runs, so a completion that is resumed later does not call it
        // again.
        io->completions[next] = {};
        io->currentClass = next;
        if (next > FILTLIB_DISK_FILTER_CLASS_REMOTE_READ) {
            FiltLibUpdateIoDebugInfo(io, false);
        }
        if (!RunCompletion(io, filter, next, completion)) {
            FiltLibDiskIOReleaseIO(io);
            return;
        }
    }
    FiltLibDiskIOReleaseIO(io);
    FiltLibUpdateIoDebugInfo(io, true);
    FiltLibDiskIOReleaseIO(io);  // its own hold
}

void FiltLibDiskIOSubmit(FiltLibDiskIOState* io) {
    const DulseStatus status = FiltLibKernelSubmit(io->context, io->request);
    if (status != DULSE_SUCCESS) {
        // Stored before completing, because RunCompletion passes it on to the filters' functions.
        io->status = status;
        FiltLibDiskIOCompleteIO(io);
    }
}

DulseStatus FiltLibDiskIOAbortIO(FiltLibDiskIOState* io) {
    // The request may be finishing on another thread. If its last hold is gone there is nothing
    // left to abort, and the state must not be touched.
    if (!FiltLibDiskIOTryHoldIO(io)) {
        return DULSE_NOT_FOUND;
    }
    DulseStatus status = DULSE_NOT_FOUND;
    for (FiltLibDiskFilter* filter : io->context->filters) {
        if (filter != nullptr && filter->ops.ioAbort != nullptr) {
            status = filter->ops.ioAbort(filter, io->request);
        }
        if (status == DULSE_IO_ABORTED) {
            break;
        }
    }
    FiltLibDiskIOReleaseIO(io);
    return status;
}
