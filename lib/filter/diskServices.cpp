// What filters may do with disks: with the requests of their own, and with others that they make
// and open.
#include <cstring>
#include <new>

#include "base/lfPool.h"
#include "base/owned.h"
#include "disk/diskLibFilters.h"
#include "disk/diskLibInt.h"
#include "filter/diskLibVDFM.h"
#include "filter/diskServicesInt.h"
#include "filter/filterIOInt.h"
#include "object/objLib.h"
#include "system/uuid.h"

namespace {

// Gives filters their functions for disks, gathered at the end in tables of function pointers. A
// request is taken from the filter when it answers: PassOn, HoldAndPassOn and Complete go through
// TakeFrom and then send the request on down or up again. Requests that filters make themselves
// come from AllocIO with one hold, and holds decide how long they live. For other disks,
// FiltLibOpenDisk can leave a record of the opening filter in the disk's context, which GetOpener
// reads and FiltLibCloseDisk removes. Errors of the disk library are logged and turned into a
// DulseStatus.
constexpr uint8_t reservedIOFlag = 0x04;

uint32_t GetMaxOutstandingIOs() {
    return filtLibMaxOutstandingIOs;
}

// --- Requests

// Takes the request from the filter, which may answer for it once. NULL: it has done so.
FiltLibDiskIOState* TakeFrom(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    if (filter->context == nullptr) {
        Warning("FiltLib: A filter answered for a request of a disk that is closed.\n");
        return nullptr;
    }
    FiltLibDiskIOState* io = FiltLibDiskIOStateOf(filter->context, request);
    // The request has to be given to the filter again before it can be taken again. A second
    // answer fails here and leaves the request alone, so it isn't sent on twice.
    if (FiltLibDiskIOTake(io, FiltLibDiskIOClassOf(io, filter))) {
        return io;
    }
    Warning("FiltLib: %s: The filter answered for a request that it doesn't have.\n", filter->name);
    return nullptr;
}

// A request that was down already only comes up again.
void Continue(FiltLibDiskIOState* io) {
    // `passDown` tells the direction: AllocIO and Rearm set it to FiltLibDiskIOSubmit for a
    // request that has yet to go down.
    if (io->passDown != nullptr) {
        FiltLibDiskIOHandleIO(io);
    } else {
        FiltLibDiskIOCompleteIO(io);
    }
}

void PassOn(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    FiltLibDiskIOState* io = TakeFrom(filter, request);
    if (io != nullptr) {
        Continue(io);
    }
}

// For a filter that still needs the request when it is done. The hold goes back through Release,
// or Rearm uses it up.
void HoldAndPassOn(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    FiltLibDiskIOState* io = TakeFrom(filter, request);
    if (io != nullptr) {
        // Has to come before Continue: the request may be completed and released during that call,
        // and a later hold could touch freed memory.
        FiltLibDiskIOHoldIO(io);
        Continue(io);
    }
}

// What went wrong below stays what the request comes up with.
void Complete(FiltLibDiskFilter* filter, DULSE_DiskIO* request, DulseStatus status) {
    FiltLibDiskIOState* io = TakeFrom(filter, request);
    if (io == nullptr) {
        return;
    }
    // On the way down the filter's status counts in any case. On the way up it only replaces a
    // success: a request that failed below and is answered here with DULSE_SUCCESS keeps its
    // error.
    if (io->passDown != nullptr || io->status == DULSE_SUCCESS) {
        io->status = FiltLibNotDeferred(FiltLibCheckedStatus(status));
        if (status != DULSE_SUCCESS) {
            FiltLibStatisticsCountError(filter);
        }
    }
    FiltLibDiskIOCompleteIO(io);
}

void SetCompletion(FiltLibDiskFilter* filter, DULSE_DiskIO* request, DULSE_IOCompletionFn function,
                   void* data) {
    // Each class has one slot in the request, so a second call by the same filter replaces its
    // function and data.
    FiltLibDiskIOState* io = FiltLibDiskIOStateOf(filter->context, request);
    io->completions[FiltLibDiskIOClassOf(io, filter)] = {function, data};
}

void Release(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    FiltLibDiskIOReleaseIO(FiltLibDiskIOStateOf(filter->context, request));
}

// The hold that the filter took when it sent the request is that of the request itself again.
void Rearm(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    FiltLibDiskIOState* io = FiltLibDiskIOStateOf(filter->context, request);
    io->passDown = FiltLibDiskIOSubmit;
    // An error left from the last round would otherwise count as one of the new round.
    io->status = DULSE_SUCCESS;
    FiltLibUpdateIoDebugInfo(io, true);
    FiltLibDiskIOGive(io, FiltLibDiskIOClassOf(io, filter));
    // Of two holds, the one from HoldAndPassOn and the request's own, one is dropped. A single
    // hold is kept, since dropping it would end the request that was just made ready.
    if (io->holds > 1) {
        FiltLibDiskIOReleaseIO(io);
    }
}

// Asks the filters of higher classes in turn, and after them the kernel, until one answers
// DULSE_IO_ABORTED. For a filter of class 1 the search begins at class 2. The result is that of
// the last one asked.
DulseStatus AbortBelow(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    FiltLibDiskIOState* io = FiltLibDiskIOStateOf(filter->context, request);
    // Keeps the request from being freed while others look at it. When no hold can be had, there
    // is nothing left to abort.
    if (!FiltLibDiskIOTryHoldIO(io)) {
        return DULSE_NOT_FOUND;
    }
    DulseStatus status = DULSE_NOT_FOUND;
    for (uint32_t i = FiltLibDiskIOClassOf(io, filter) + 1;
         i < filtLibNumClasses && status != DULSE_IO_ABORTED; i++) {
        FiltLibDiskFilter* next = io->context->filters[i];
        if (next != nullptr && next->ops.ioAbort != nullptr) {
            status = next->ops.ioAbort(next, request);
        }
    }
    if (status != DULSE_IO_ABORTED) {
        status = FiltLibKernelAbort(io->context, request);
    }
    FiltLibDiskIOReleaseIO(io);
    return status;
}

// --- Requests of the filter's own

void FreeRequest(FiltLibDiskIOState* io) {
    // The count goes down first, because the context is found through the memory that is freed
    // next.
    io->context->allocated--;
    FiltLibFree(io->heap, io);
}

// Goes by the vectors as they are now, so a filter must not change their number or data pointers
// in such a request. After a failed allocation, vectors that weren't reached hold the NULL from
// the memset in AllocIO.
void FreeRequestWithBuffers(FiltLibDiskIOState* io) {
    for (uint32_t i = 0; i < io->request->numVectors; i++) {
        FiltLibFree(io->heap, io->request->vectors[i].data);
    }
    FreeRequest(io);
}

// Filters of interface 1.0 don't release their requests.
DulseStatus ReleaseWhenDone(FiltLibDiskFilter* filter, DULSE_DiskIO* request, void*, DulseStatus) {
    Release(filter, request);
    return DULSE_ASYNC;
}

// Makes a request in one block: the state, then the DULSE_DiskIO, then its vectors, so that a
// single free ends them all. The filter has it as if it had just arrived, and sends it with
// PassOn. A context without a channel gives DULSE_NO_IO.
DulseStatus AllocIO(FiltLibDiskFilter* filter, Heap* heap, uint32_t numVectors,
                    DULSE_DiskIO** request) {
    FiltLibContext* context = filter->context;
    if (context->channel == nullptr) {
        return DULSE_NO_IO;
    }
    // Widened to 64 bits before the multiplication, so that a large number of vectors can't wrap
    // around to a small block.
    const uint64_t size = sizeof(FiltLibDiskIOState) + sizeof(DULSE_DiskIO) +
                          uint64_t{numVectors} * sizeof(DULSE_IOVector);
    void* block = FiltLibAllocateAligned(heap, size, alignof(FiltLibDiskIOState), 0);
    if (block == nullptr) {
        return DULSE_NO_MEMORY;
    }
    // Also clears the request and its vectors, which the constructor of the state doesn't reach.
    memset(block, 0, size);
    auto* io = new (block) FiltLibDiskIOState();
    io->request = reinterpret_cast<DULSE_DiskIO*>(io + 1);
    io->request->numVectors = numVectors;
    io->heap = heap;
    io->context = context;
    io->passDown = FiltLibDiskIOSubmit;
    io->release = FreeRequest;
    io->currentClass = filter->filterClass;
    io->holds = 1;
    io->timingSlot = LFPOOL_NONE;
    if (filter->version == FILTLIB_INTERFACE_1_0) {
        // Otherwise the hold from above would stay, and with it the memory and the count in the
        // context.
        io->completions[filter->filterClass].function = ReleaseWhenDone;
    }
    FiltLibDiskIOGive(io, filter->filterClass);
    context->allocated++;
    *request = io->request;
    return DULSE_SUCCESS;
}

DulseStatus AllocIOWithBuffers(FiltLibDiskFilter* filter, Heap* heap, const DULSE_DiskIO* like,
                               DULSE_DiskIO** request) {
    DULSE_DiskIO* made = nullptr;
    const DulseStatus status = AllocIO(filter, heap, like->numVectors, &made);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    FiltLibDiskIOState* io = FiltLibDiskIOStateOf(filter->context, made);
    // Set before the first buffer is allocated: if a later one fails, giving back the only hold
    // frees the earlier buffers along with the request.
    io->release = FreeRequestWithBuffers;
    // Takes out one bit and keeps the others: 0x05 becomes 0x01.
    made->flags = like->flags & ~reservedIOFlag;
    made->offset = like->offset;
    for (uint32_t i = 0; i < like->numVectors; i++) {
        const DULSE_IOVector& source = like->vectors[i];
        void* data = FiltLibAllocate(heap, source.length, 0);
        if (data == nullptr) {
            FiltLibDiskIOReleaseIO(io);
            return DULSE_NO_MEMORY;
        }
        // A write needs its data now. The buffer of a read is cleared, so it shows no old contents
        // of the heap before the data arrive.
        if ((like->flags & DULSE_IO_WRITE) != 0) {
            memcpy(data, source.data, source.length);
        } else {
            memset(data, 0, source.length);
        }
        made->vectors[i] = {data, source.length};
    }
    *request = made;
    return DULSE_SUCCESS;
}

// --- The filter itself

void* GetPrivateData(FiltLibDiskFilter* filter) {
    return filter->privateData;
}

void SetPrivateData(FiltLibDiskFilter* filter, void* data) {
    filter->privateData = data;
}

// Puts the filter on the list "iofilters.dirty" or takes it off. This works only while the
// context's state has the bit for opening or closing; at other times nothing is changed and the
// answer is DULSE_NOT_SUPPORTED.
DulseStatus FiltLibSetDirty(FiltLibDiskFilter* filter, bool dirty) {
    const uint32_t state = filter->context->state;
    if ((state & (FILTLIB_STATE_OPEN | FILTLIB_STATE_CLOSE)) == 0) {
        Log("FiltLib: %s: This operation is not allowed from current filtercallback. Callback "
            "mask: 0x%x.\n",
            __func__, state);
        return DULSE_NOT_SUPPORTED;
    }
    const DiskLibError error = FiltLibDiskSetListed(filter, "iofilters.dirty", dirty);
    if (!DiskLibOk(error)) {
        Log("%s: Failed to write dirty status: \"%s\" (%d)\n", __func__, DiskLib_Err2String(error),
            error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

DulseStatus FiltLibGetDiskUUID(FiltLibDiskFilter* filter, uint8_t uuid[16]) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(filter->context->disk, "uuid", &text);
    // Owns the text before the error is looked at, so it is freed on every way out.
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        Log("%s: Failed to read disk UUID: \"%s\" (%d)\n", __func__, DiskLib_Err2String(error),
            error);
        // An incomplete chain gets its own answer; other failures give DULSE_NOT_FOUND.
        return DiskLibErrorCode(error) == DISKLIB_PARTIALCHAIN ? DULSE_NOT_SUPPORTED
                                                               : DULSE_NOT_FOUND;
    }
    UUID binary;
    if (!UUID_ConvertToBin(&binary, value.get())) {
        Log("%s: Invalid disk UUID: '%s'\n", __func__, value != nullptr ? value.get() : "None.");
        return DULSE_NOT_FOUND;
    }
    memcpy(uuid, binary.bytes, sizeof binary.bytes);
    return DULSE_SUCCESS;
}

// Asks the registered callback by the disk's path. A filter of interface 1.0 gets kind 4 as 0,
// while 3 stays 3; newer filters get what was found. On failure the output isn't written.
DulseStatus FiltLibGetDiskAdapter(FiltLibDiskFilter* filter, uint32_t* kind) {
    constexpr uint32_t newestKind = 4;  // which the first filters don't know
    const FiltLibDiskAdapterFunc function = FiltLibDiskAdapterCallback();
    uint32_t found = 0;
    if (function == nullptr || !function(filter->context->diskPath.c_str(), &found)) {
        return DULSE_NOT_FOUND;
    }
    *kind = filter->version == FILTLIB_INTERFACE_1_0 && found == newestKind ? 0 : found;
    return DULSE_SUCCESS;
}

// --- Other disks

struct ExtParamsDeleter {
    void operator()(ObjExtParams* params) const {
        DiskLib_FreeObjExtParams(&params);
    }
};

DulseStatus FiltLibCreateDisk(const char* path, uint32_t type, uint64_t capacity,
                              const char* filterName, DULSE_DiskProperty* const* properties) {
    DiskLibCreateParam param;
    if (!FiltLibInitializeDiskParam(type, capacity, path, &param)) {
        return DULSE_BAD_PARAM;
    }
    const Owned<char> policy(FiltLibCreatePolicyForFilter(filterName, properties));
    if (policy == nullptr) {
        Log("FiltLib: Failed to create filter string from properties.\n");
        return DULSE_NO_MEMORY;
    }
    DiskLibError error = DiskLib_CreateObjExtParams(path, param.createType, 0, policy.get(),
                                                    nullptr, &param.objParams);
    // Takes over the object parameters before the error is checked, and keeps them until
    // DiskLib_Create, which gets them through `param`, has returned.
    const std::unique_ptr<ObjExtParams, ExtParamsDeleter> objParams(param.objParams);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to create object external parameters: \"%s\" (%d).\n",
            DiskLib_Err2String(error), error);
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    error = DiskLib_Create(&param, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Failed to create virtual disk %s: \"%s\" (%d).\n", path,
            DiskLib_Err2String(error), error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

// Stands for the filter that opened the disk, below the disk's own filters.
void AddOpener(DiskLibHandle disk, FiltLibDiskFilter* owner) {
    FiltLibContext* context = disk->filtLib;
    FiltLibDiskFilter*& slot = context->filters[FILTLIB_DISK_FILTER_CLASS_REMOTE_READ];
    // A record that is already there stays. A new one belongs to the slot until FiltLibCloseDisk
    // takes it out.
    if (slot == nullptr) {
        slot = new FiltLibDiskFilter();
        slot->context = context;
        slot->filterClass = FILTLIB_DISK_FILTER_CLASS_REMOTE_READ;
        slot->version = owner->version;
        slot->owner = owner;
        slot->name = owner->name;
    }
}

// DULSE_OPEN_READ_ONLY with an opener gives OPEN_PARENT, OPEN_LOCK, OPEN_RDONLY and
// OPEN_FORCE_FILTERS. DULSE_OPEN_NO_IO leaves the filters out, and FiltLibOpenDisk loads them in a
// step of its own.
DiskLibOpenFlags OpenFlagsFor(uint32_t flags, const FiltLibDiskFilter* opener) {
    DiskLibOpenFlags result =
        (flags & DULSE_OPEN_NO_IO) != 0 ? OPEN_NOIO | OPEN_NOFILTERS : OPEN_PARENT | OPEN_LOCK;
    if ((flags & DULSE_OPEN_READ_ONLY) != 0) {
        result |= OPEN_RDONLY;
    }
    if ((flags & DULSE_OPEN_SHARED) != 0) {
        result |= OPEN_MULTIWRITER;
    }
    return opener != nullptr ? result | OPEN_FORCE_FILTERS : result;
}

// For a disk that is open but can't be handed out. The answer is the error that led here; one from
// closing is only logged.
DulseStatus CloseAfter(DiskLibHandle disk, DiskLibError error) {
    const DiskLibError closeError = DiskLib_Close(disk);
    if (!DiskLibOk(closeError)) {
        Log("FiltLib: Closing virtual disk failed: \"%s\" (%d).\n", DiskLib_Err2String(closeError),
            closeError);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

// Hands the disk out only when every step has succeeded. On failure `result` isn't written, and a
// disk that was already open is closed again.
DulseStatus FiltLibOpenDisk(const char* path, uint32_t flags, DiskLibHandleInt** result) {
    constexpr uint32_t known = DULSE_OPEN_NO_IO | DULSE_OPEN_READ_ONLY | DULSE_OPEN_SHARED;
    constexpr uint32_t sharedReadOnly = DULSE_OPEN_READ_ONLY | DULSE_OPEN_SHARED;
    if ((flags & ~known) != 0) {
        Log("FiltLib: Unsupported set of flags for opening disk (\"%s\"): %d.\n", path, flags);
        return DULSE_BAD_PARAM;
    }
    if ((flags & sharedReadOnly) == sharedReadOnly) {
        Log("FiltLib: A disk cannot be opened in shared and read-only mode at the same time. Tried "
            "to open with flags: %d.\n",
            flags);
        return DULSE_BAD_PARAM;
    }
    // The flags must be exactly read-only: with DULSE_OPEN_NO_IO added, no opener is looked for
    // and no record is made.
    FiltLibDiskFilter* opener =
        flags == DULSE_OPEN_READ_ONLY ? FiltLibTraceGetCurrentFilter() : nullptr;
    DiskLibHandle disk = nullptr;
    DiskLibError error = DiskLib_Open(path, OpenFlagsFor(flags, opener), nullptr, &disk);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Opening virtual disk (\"%s\") failed: \"%s\" (%d).\n", path,
            DiskLib_Err2String(error), error);
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    if ((flags & DULSE_OPEN_NO_IO) != 0) {
        // OpenFlagsFor kept the filters out of this open, so they are loaded now, before
        // DiskLib_VDFMNotifyUnstun.
        error = DiskLib_ForceLoadFilters(disk, false);
        if (!DiskLibOk(error)) {
            Log("FiltLib: Loading filters of virtual disk (\"%s\") failed: \"%s\" (%d).\n", path,
                DiskLib_Err2String(error), error);
            return CloseAfter(disk, error);
        }
    }
    error = DiskLib_VDFMNotifyUnstun(disk);
    if (!DiskLibOk(error)) {
        return CloseAfter(disk, error);
    }
    if (opener != nullptr && disk->filtLib != nullptr) {
        AddOpener(disk, opener);
    }
    *result = disk;
    return DULSE_SUCCESS;
}

DulseStatus FiltLibCloseDisk(DiskLibHandleInt* disk) {
    FiltLibContext* context = disk != nullptr ? disk->filtLib : nullptr;
    FiltLibDiskFilter* opener = nullptr;
    if (context != nullptr) {
        // Empties the slot before the close, since the context can't be relied on once the disk is
        // gone.
        std::swap(opener, context->filters[FILTLIB_DISK_FILTER_CLASS_REMOTE_READ]);
    }
    const DiskLibError error = DiskLib_Close(disk);
    if (!DiskLibOk(error)) {
        Log("FiltLib: Closing virtual disk failed: \"%s\" (%d).\n", DiskLib_Err2String(error),
            error);
    }
    // After these two errors the context is still there and gets its record back. After any other
    // result, success included, the record is deleted.
    if (opener != nullptr && (error == DISKLIB_NOINIT || error == DISKLIB_INVAL)) {
        context->filters[FILTLIB_DISK_FILTER_CLASS_REMOTE_READ] = opener;  // the disk is still open
    } else {
        delete opener;
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

DulseStatus GetOpener(DiskLibHandleInt* disk, FiltLibDiskFilter** opener) {
    const FiltLibContext* context = disk->filtLib;
    *opener =
        context != nullptr ? context->filters[FILTLIB_DISK_FILTER_CLASS_REMOTE_READ] : nullptr;
    return *opener != nullptr ? DULSE_SUCCESS : DULSE_NO_ACCESS;
}

// The caller sees from the returned context whether `info` was filled: with NULL it wasn't
// touched.
FiltLibContext* FiltLibDiskGetInfo(DiskLibHandleInt* disk, DULSE_DiskInfo* info) {
    FiltLibContext* context = disk->filtLib;
    if (context != nullptr) {
        *info = {context->capacity, context->logicalSectorSize, context->physicalSectorSize};
    }
    return context;
}

// --- Scans

DulseStatus BeginScan(FiltLibDiskFilter* filter, Heap* heap, FiltLibDiskScan** scan) {
    return FiltLibDulseDiskScanBeginEx(filter, heap, 0, 0, scan);
}

// Differs from NextUsedExtent only in the number of links, 1 here and 0 there.
DulseStatus NextChangedExtent(FiltLibDiskScan* scan, uint64_t* offset, uint64_t* length) {
    return FiltLibDiskScanGetExtent(scan, 0, 1, 0, offset, length);
}

DulseStatus NextUsedExtent(FiltLibDiskScan* scan, uint64_t* offset, uint64_t* length) {
    return FiltLibDiskScanGetExtent(scan, 0, 0, 0, offset, length);
}

}  // namespace

// `type` is an index into the table: 0 is thick, 1 thin, 2 zeroed thick. From 3 on it is refused
// and `param` stays untouched.
bool FiltLibInitializeDiskParam(uint32_t type, uint64_t capacity, const char* path,
                                DiskLibCreateParam* param) {
    constexpr ObjAllocType allocTypes[] = {OBJ_ALLOC_THICK, OBJ_ALLOC_THIN, OBJ_ALLOC_ZEROED_THICK};
    if (type >= std::size(allocTypes)) {
        Log("FiltLib: Invalid virtual disk type: %d\n", type);
        return false;
    }
    *param = {};
    param->adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param->createType = DISKLIB_CREATE_GARN;
    // Only the pointer is stored, so the path has to outlive the record.
    param->fileName = const_cast<char*>(path);
    // From bytes to sectors; a rest that doesn't fill a sector is dropped.
    param->capacity = capacity / DISKLIB_SECTOR_SIZE;
    param->allocType = DiskLib_ObjToDiskAllocType(allocTypes[type]);
    return true;
}

// Of the flags only DISKLIB_UNLINK_FORCED is passed on; the log shows them all as given.
DulseStatus FiltLib_DiskDelete(const char* path, uint32_t flags) {
    const DiskLibError error =
        DiskLib_UnlinkWithFlags(path, nullptr, flags & DISKLIB_UNLINK_FORCED);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  Failed to unlink disk %s with flags 0x%x. Error: %s\n", path, flags,
            DiskLib_Err2String(error));
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_DiskRename(const char* oldPath, const char* newPath) {
    const DiskLibError error = DiskLib_Rename(oldPath, newPath, nullptr);
    if (!DiskLibOk(error)) {
        Log("FiltLib:  %s: Failed to rename '%s' to '%s': %s (%d).\n", __func__, oldPath, newPath,
            DiskLib_Err2String(error), error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

// Filters call the functions above, and those for sidecars and scans, through this table. C++
// requires the named members to follow the order of their declaration, and a member left out would
// be a NULL pointer.
const DULSE_DiskApiV1 dulseDiskApiV1 = {
    .GetMaxOutstandingIOs = GetMaxOutstandingIOs,
    .CreateDisk = FiltLibCreateDisk,
    .OpenDisk = FiltLibOpenDisk,
    .CloseDisk = FiltLibCloseDisk,
    .PassOn = PassOn,
    .Complete = Complete,
    .SetDirty = FiltLibSetDirty,
    .GetPrivateData = GetPrivateData,
    .SetPrivateData = SetPrivateData,
    .SetCompletion = SetCompletion,
    .CreateSidecar = FiltLibCreateSidecar,
    .DeleteSidecar = FiltLibDeleteSidecar,
    .OpenSidecar = FiltLibOpenSidecar,
    .CloseSidecar = FiltLibCloseSidecar,
    .ReadSidecar = FiltLibReadSidecar,
    .WriteSidecar = FiltLibWriteSidecar,
    .GetSidecarSize = FiltLibGetSidecarSize,
    .SetSidecarSize = FiltLibSetSidecarSize,
    .AllocIO = AllocIO,
    .AllocIOWithBuffers = AllocIOWithBuffers,
    .HoldAndPassOn = HoldAndPassOn,
    .AbortBelow = AbortBelow,
    .Release = Release,
    .BeginScan = BeginScan,
    .NextChangedExtent = NextChangedExtent,
    .NextUsedExtent = NextUsedExtent,
    .EndScan = FiltLibDiskScanEnd,
    .GetDiskUUID = FiltLibGetDiskUUID,
    .GetDiskAdapter = FiltLibGetDiskAdapter,
};
const DULSE_DiskApiV2 dulseDiskApiV2 = {
    .GetOpener = GetOpener,
    .GetDiskInfo = FiltLibDiskGetInfo,
    .GetScanSize = FiltLibDiskScanSize,
};
const DULSE_DiskApiV25 dulseDiskApiV25 = {
    .Rearm = Rearm,
};
const DULSE_DiskApiReserved dulseDiskApiV26 = {};
const DULSE_DiskApiReserved dulseDiskApiV27 = {};
const DULSE_DiskApiReserved dulseDiskApiV28 = {};
const DULSE_DiskApiReserved dulseDiskApiV29 = {};
