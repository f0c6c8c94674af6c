// Giving space back to the hypervisor's storage.
#include <algorithm>
#include <cerrno>

#include "disk/diskLinkInt.h"
#include "extent/garnInt.h"

namespace {

constexpr uint32_t largestUnmap = 65536;  // sectors a request

struct __attribute__((packed)) UnmapRequest {
    uint64_t firstSector;
    uint32_t numSectors;
    uint32_t sectorSize;
    uint32_t numUnmapped;  // the kernel's answer
    uint32_t reserved;
};
static_assert(sizeof(UnmapRequest) == 24);

// Sizes are in blocks of the device but for the first.
struct __attribute__((packed)) UnmapGranularity {
    uint32_t diskBlockSize;
    uint32_t maxUnmapLbaCount;
    uint32_t maxUnmapDescriptorCount;
    uint32_t optimalUnmapGranularity;
    uint32_t optimalUnmapGranAlignment;
    uint8_t isAlignmentValid;
    uint8_t thinProvisioned;
    uint8_t reserved[2];
    uint32_t readBack;
};
static_assert(offsetof(UnmapGranularity, isAlignmentValid) == 20);
static_assert(sizeof(UnmapGranularity) == 28);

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
        UnmapRequest request = {
            .firstSector = start,
            .numSectors = static_cast<uint32_t>(std::min<uint64_t>(end - start, largestUnmap)),
            .sectorSize = DISKLIB_SECTOR_SIZE};
        const ObjLibError error = GarnIoctl(handle, IOCTLCMD_GARN_BLOCK_UNMAP, &request);
        if (error != OBJLIB_SUCCESS) {
            return Refused(error);
        }
        if (request.numUnmapped == 0) {  // and so it would go on
            return DiskLib_MakeErrorFromSystem(EIO);
        }
        start += std::min(request.numUnmapped, request.numSectors);
    }
    DiskLinkCompletionRecordUpdate(record, count * DISKLIB_SECTOR_SIZE, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

DiskLibError GarnExtentCommonGetUnmapInfo(Extent* extent, DiskLibUnmapInfo* info) {
    *info = {};
    UnmapGranularity answer = {};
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
