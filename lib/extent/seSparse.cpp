// Space-efficient sparse extents. Their grains are the kernel's, so requests go the way of all
// extents on its volumes; what is left is what the kernel does for such a file as a whole.
#include <cerrno>
#include <cstring>
#include <memory>

#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkInt.h"
#include "extent/garnInt.h"
#include "extent/seSparseInt.h"

namespace {

constexpr uint32_t shrinkInPlace = 1;  // the last of the modes that the kernel has

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** extent) {
    // Passing this file's own table is what makes later calls on the extent reach Close, GetSize
    // and Shrink below.
    return GarnExtentCommonOpen(&seSparseExtentInterface, EXTENT_SE_SPARSE, params, text, directory,
                                extent);
}

// --- Shrinking. The kernel works until it is done, told to stop, or the file is closed.

// A queued request to the kernel, and who hears of its end.
struct Queued {
    // Lives on the heap because the kernel may still use the request after Queue has returned.
    // Done deletes it.
    const ObjHandle handle;
    DiskLinkCompletionRecord* const record;
    // Reported to the record at the end: the disk's size for a shrink, 0 for a cancellation.
    const uint64_t bytes;
    KernelDeltaDiskRequest request;  // for the kernel, while it runs

    static void Done(void* clientData, uint32_t, uint64_t, ObjLibError result) {
        // Takes back the ownership that Queue gave up, so the object is freed on return and Done
        // must run exactly once for it.
        const std::unique_ptr<Queued> queued(static_cast<Queued*>(clientData));
        DiskLibError error = DiskLib_MakeErrorFromObj(result);
        // Both codes are reported as a cancellation, so that whoever waits can tell a stopped
        // shrink from a broken one. It is logged like other errors all the same.
        if (result == ObjLib_MakeError(OBJLIB_ERRNO, ECANCELED) ||
            result == ObjLib_MakeError(OBJLIB_ERRNO, ENXIO)) {
            error = DISKLIB_CANCELLED;
        }
        if (!DiskLibOk(error)) {
            SESPARSE_LOG("Shrink operation on disk failed %s (%d)", DiskLib_Err2String(error),
                         error);
        }
        DiskLinkCompletionRecordUpdate(queued->record, queued->bytes, error);
    }
};

DiskLibError Queue(std::unique_ptr<Queued> queued, KernelIoctlCommand command) {
    const ObjIoctlRequest request = {.completion = Queued::Done,
                                     .clientData = queued.get(),
                                     .command = command,
                                     .data = &queued->request};
    // From here on Done may run at any time, even before this call returns.
    const ObjLibError error = ObjLib_Ioctl(queued->handle, &request);
    Queued* released = queued.release();  // it may be gone already
    // Only OBJLIB_QUEUED promises a callback. With any other result, success included, nobody else
    // would complete the record or free the object.
    if (error != OBJLIB_QUEUED) {
        Queued::Done(released, 0, 0, error);
    }
    // Returned even when the request failed at once; the error then has already gone to the
    // record.
    return DISKLIB_ASYNC;
}

DiskLibError Shrink(Extent* base, DiskLinkCompletionRecord* record, DiskLibProgressRecord*, bool,
                    uint32_t mode, const char*) {
    const GarnExtent* extent = GarnOf(base);
    // Modes 0 and 1 both lead to the same kernel command; higher ones are refused.
    if (mode > shrinkInPlace) {
        SESPARSE_LOG("seSparse shrink: copy not implemented.");
        return DISKLIB_INVAL;
    }
    // Refused before anything is queued, so the record isn't updated and the caller has only the
    // return value.
    if (!extent->HasIO()) {
        return DISKLIB_INVAL;
    }
    const uint64_t bytes = extent->params.size * DISKLIB_SECTOR_SIZE;
    return Queue(std::unique_ptr<Queued>(new Queued{extent->handle, record, bytes, {}}),
                 IOCTLCMD_GARN_SHRINK_DISK);
}

DiskLibError ShrinkCancel(Extent* base, DiskLinkCompletionRecord* record) {
    const GarnExtent* extent = GarnOf(base);
    if (!extent->HasIO()) {
        return DISKLIB_INVAL;
    }
    // The record given here hears of the cancellation alone. The shrink that it stops still
    // completes its own record, through its own Queued.
    return Queue(std::unique_ptr<Queued>(
                     new Queued{extent->handle, record, 0, {KERNEL_DELTA_SHRINK_CANCEL, {}}}),
                 IOCTLCMD_GARN_DELTADISKS);
}

DiskLibError Close(Extent* extent) {
    // Must come before the common close, while the handle can still carry the request to stop.
    SESparseStopShrink(extent);
    return GarnExtentCommonClose(extent);
}

// --- The file as a whole

DiskLibError CreateSpaceRequired(const DiskLibExtentCreateParam* param, DiskLibSpaceReqList**,
                                 bool* supported) {
    *supported =
        DiskLibSupportsSize(param->backingFile, param->length * DISKLIB_SECTOR_SIZE, param->create);
    // A size that the volume can't hold is told through `supported`, not as an error. The list of
    // space requirements is left untouched.
    return DISKLIB_SUCCESS;
}

DiskLibError GetSize(Extent* base, uint32_t flags, DiskLibSizeInfo* size) {
    const GarnExtent* extent = GarnOf(base);
    // Fills in the other sizes first; the one in use is then replaced by the kernel's number.
    const DiskLibError error = GarnExtentCommonGetSize(base, flags, size);
    if (!DiskLibOk(error) || (flags & DISKLIB_GET_SIZE_IN_USE) == 0) {
        return error;
    }
    // Stays 0 when the extent has no I/O, which counts as success, and when the kernel's answer
    // fails, which doesn't.
    size->sizes[DISKLIB_SIZE_IN_USE] = 0;
    if (!extent->HasIO()) {
        return DISKLIB_SUCCESS;
    }
    KernelDeltaDiskRequest request = {KERNEL_DELTA_SIZE, {}};
    const ObjLibError result = GarnIoctl(extent->handle, IOCTLCMD_GARN_DELTADISKS, &request);
    if (result != OBJLIB_SUCCESS) {
        SESPARSE_LOG("ObjLib_Ioctl failed 0x%lx", result);
        return DiskLib_MakeErrorFromObj(result);
    }
    size->sizes[DISKLIB_SIZE_IN_USE] = request.size;
    return DISKLIB_SUCCESS;
}

}  // namespace

// Blocks until the extent's outstanding requests are done. Without I/O it does nothing.
void SESparseStopShrink(Extent* base) {
    const GarnExtent* extent = GarnOf(base);
    if (extent->HasIO()) {
        KernelDeltaDiskRequest request = {KERNEL_DELTA_SHRINK_CANCEL, {}};
        // The result is ignored, since there may be no shrink to stop.
        GarnIoctl(extent->handle, IOCTLCMD_GARN_DELTADISKS, &request);
        GarnExtentCommonWait(base);  // until the shrink has heard of it
    }
}

// Reads, writes and most of the rest are the common GARN functions. Close has to remain this
// file's own, or a running shrink would not be told to stop.
const ExtentInterface seSparseExtentInterface = {
    .name = "seSparse",
    .Open = Open,
    .Close = Close,
    .RWv = GarnExtentCommonRWv,
    .DoRWv = GarnExtentCommonDoRWv,
    .Direct = GarnExtentCommonDirect,
    .CreateSpaceRequired = CreateSpaceRequired,
    .Create = seSparseExtentCreate,
    .WriteDescriptorLine = GarnExtentCommonWriteDescriptorLine,
    .GetExtentLine = GarnExtentCommonGetExtentLine,
    .GetInfo = GarnExtentCommonGetInfo,
    .SetInfo = GarnExtentCommonSetInfo,
    .Shrink = Shrink,
    .Wait = GarnExtentCommonWait,
    .GetAllocatedSectorChunks = GarnSparseExtentGetAllocatedSectorChunks,
    .SyncData = GarnExtentCommonSyncData,
    .GetSize = GetSize,
    .GetSpaceUsedInfo = GarnExtentCommonGetSpaceUsedInfo,
    .CloneFileCopy = GarnExtentCommonCloneFileCopy,
    .ShrinkCancel = ShrinkCancel,
    .Unmap = GarnExtentCommonUnmap,
    .CloneObject = GarnExtentCommonCloneObject,
    .GetUnmapInfo = GarnExtentCommonGetUnmapInfo,
    .GetObjHandle = GarnExtentCommonGetObjHandle,
};
