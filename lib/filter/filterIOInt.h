// A request on its way through the filters of a disk.
#pragma once

#include "filter/filtLibInt.h"

// Belongs to whoever has a hold on it. The kernel has a place for the state of each of its
// requests; that of a filter's own request lies in front of it.
struct FiltLibDiskIOState {
    typedef void (*Function)(FiltLibDiskIOState* io);
    struct Completion {
        DULSE_IOCompletionFn function;
        void* data;
    };

    DULSE_DiskIO* request;
    Heap* heap;  // NULL for the kernel's
    FiltLibContext* context;
    std::atomic<Function> passDown;             // behind the last filter; NULL: it was there
    Function release;                           // with the last hold
    Completion completions[filtLibNumClasses];  // by class, from 1
    std::atomic<uint32_t> status;               // DulseStatus
    std::atomic<uint32_t> currentClass;         // how far it got; 0: to no filter yet
    std::atomic<uint32_t> holds;
    uint32_t number;  // of the kernel's
    uint32_t timingSlot;
    // The class of the filter that has it now, and may pass it on or complete it once; 0: none.
    std::atomic<uint32_t> owner;
};
static_assert(sizeof(FiltLibDiskIOState) == 224);  // also told to the kernel

// Asks the filters to give a request up. DULSE_IO_ABORTED: one did.
DulseStatus FiltLibDiskIOAbortIO(FiltLibDiskIOState* io);
// Adds a hold, unless the last one is gone.
bool FiltLibDiskIOTryHoldIO(FiltLibDiskIOState* io);
// Sends a filter's own request to the kernel.
void FiltLibDiskIOSubmit(FiltLibDiskIOState* io);
// Runs a completion function of a filter that opened the disk, or of one of the disk's own, and
// tells who that is.
uint32_t FiltLibDiskIOClassOf(const FiltLibDiskIOState* io, const FiltLibDiskFilter* filter);
// Gives the request to a filter, and takes it back. FALSE: it isn't the filter's any more.
void FiltLibDiskIOGive(FiltLibDiskIOState* io, uint32_t filterClass);
bool FiltLibDiskIOTake(FiltLibDiskIOState* io, uint32_t filterClass);

// What goes to all filters of a disk (filterStun.cpp).
void FiltLibDiskIOResetIOs(FiltLibContext* context, uint64_t argument);
DulseStatus FiltLibDiskDeleteBlocksPrepare(FiltLibContext* context, uint64_t argument);
void FiltLibDiskDeletedBlocks(FiltLibContext* context, uint64_t argument, DulseStatus status);
DulseStatus FiltLibDiskGetLogicalSpanSupported(const FiltLibContext* context);

// The way to the kernel (filterUpcall.cpp).
bool FiltLibIsKernelRequest(const FiltLibContext* context, const DULSE_DiskIO* request);
FiltLibDiskIOState* FiltLibKernelStateOf(const FiltLibContext* context,
                                         const DULSE_DiskIO* request);
DulseStatus FiltLibKernelSubmit(FiltLibContext* context, DULSE_DiskIO* request);
DulseStatus FiltLibKernelAbort(FiltLibContext* context, DULSE_DiskIO* request);
// How long requests stay with each filter, as long as the kernel wants to know.
void FiltLibAddIoToDebugInfo(FiltLibDiskIOState* io);
void FiltLibUpdateIoDebugInfo(FiltLibDiskIOState* io, bool done);
void FiltLibRemoveIoFromDebugInfo(FiltLibDiskIOState* io);
