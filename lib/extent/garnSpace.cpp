// Giving space back to the hypervisor's storage.
#include <algorithm>
#include <cerrno>

#include "disk/diskLinkInt.h"
#include "extent/garnInt.h"

namespace {

constexpr uint32_t largestUnmap = 65536;  // sectors a request

DiskLibError Refused(ObjLibError error) {
    GARN_LOG("ObjLib_Ioctl failed 0x%lx", error);
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

DiskLibError GarnExtentCommonUnmap(Extent* extent, uint64_t start, uint64_t count,
                                   DiskLibProgressRecord*, DiskLinkCompletionRecord* record) {
    const ObjHandle handle = GarnOf(extent)->handle;
    if (handle == 0 || (extent->params.openFlags & OPEN_NOIO) != 0) {
        return DISKLIB_INVAL;
    }
    const uint64_t end = start + count;
    while (start < end) {
        KernelUnmapRequest request = {
            .firstUnit = start,
            .numUnits = static_cast<uint32_t>(std::min<uint64_t>(end - start, largestUnmap)),
            .unitSize = DISKLIB_SECTOR_SIZE};
        const ObjLibError error = GarnIoctl(handle, IOCTLCMD_GARN_BLOCK_UNMAP, &request);
        if (error != OBJLIB_SUCCESS) {
            return Refused(error);
        }
        if (request.numUnmapped == 0) {  // and so it would go on
            return DiskLib_MakeErrorFromSystem(EIO);
        }
        start += std::min(request.numUnmapped, request.numUnits);
    }
    DiskLinkCompletionRecordUpdate(record, count * DISKLIB_SECTOR_SIZE, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

DiskLibError GarnExtentCommonGetUnmapInfo(Extent* extent, DiskLibUnmapInfo* info) {
    *info = {};
    KernelUnmapGranularity answer = {};
    const ObjLibError error =
        GarnIoctl(GarnOf(extent)->handle, IOCTLCMD_GARN_GET_UNMAP_GRANULARITY, &answer);
    if (GarnIsUnknownRequest(error)) {
        GARN_LOG("Disk doesn't support unmap info ioctl.");
        return DISKLIB_SUCCESS;
    }
    if (error != OBJLIB_SUCCESS) {
        return Refused(error);
    }
    GARN_LOG(
        "diskBlockSize = %u maxUnmapLbaCount = %u maxUnmapDescriptorCount = %u "
        "optimalUnmapGranularity = %u optimalUnmapGranAlignment = %u isAlignmentValid = %d "
        "thinProvisioned = %d readBack = %d",
        answer.diskBlockSize, answer.maxUnmapLbaCount, answer.maxUnmapDescriptorCount,
        answer.optimalUnmapGranularity, answer.optimalUnmapGranAlignment, answer.isAlignmentValid,
        answer.thinProvisioned, answer.readBack);
    const uint64_t block = answer.diskBlockSize;
    info->supported = 1;
    info->granularity = block * std::max(answer.optimalUnmapGranularity, 1U);
    info->alignment = answer.isAlignmentValid != 0 && answer.optimalUnmapGranAlignment != 0
                          ? block * answer.optimalUnmapGranAlignment
                          : info->granularity;
    info->readsZeros = answer.readBack == 1;
    return DISKLIB_SUCCESS;
}
