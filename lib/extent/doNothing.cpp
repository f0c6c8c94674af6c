#include "base/bitVector.h"
#include "base/util.h"
#include "base/verify.h"
#include "disk/diskLinkInt.h"
#include "disk/extentInt.h"

namespace {

// For types that have nothing to move: all of the extent counts as done.
DiskLibError ReportAll(Extent* extent, DiskLinkCompletionRecord* record) {
    DiskLinkCompletionRecordUpdate(record, extent->params.size * DISKLIB_SECTOR_SIZE,
                                   DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

}  // namespace

DiskLibError DoNothingExtentOpen(const ExtentOpenParams*, const char*, const char*,
                                 CryptoSectorCipherCtx*, Extent**) {
    NOT_REACHED();
}

DiskLibError DoNothingExtentIsCreateParamValid(const DiskLibExtentCreateParam*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentCreateSpaceRequired(const DiskLibExtentCreateParam*,
                                                DiskLibSpaceReqList**, bool* supported) {
    *supported = true;
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentCreate(DiskLibExtentCreateParam*, CryptoSectorCipherCtx*, uint64_t,
                                   DiskLibProgressRecord*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentWriteDescriptorLine(const DiskLibExtentCreateParam*, const char*,
                                                char**) {
    NOT_REACHED();
}

char* DoNothingExtentGetExtentLine(Extent*) {
    return UtilSafeStrdup0("");
}

uint64_t DoNothingExtentEmbeddedDescriptorOffset(const DiskLibExtentCreateParam*) {
    NOT_REACHED();
}

DiskLibError DoNothingExtentSetInfo(Extent*, const ExtentInfo*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentGetFragmentation(Extent*, uint32_t* fragmented, uint32_t* allocated) {
    *fragmented = 0;
    *allocated = 0;
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentDefragment(Extent* extent, DiskLinkCompletionRecord* record,
                                       DiskLibProgressRecord*, const char*) {
    return ReportAll(extent, record);
}

DiskLibError DoNothingExtentShrink(Extent* extent, DiskLinkCompletionRecord* record,
                                   DiskLibProgressRecord*, bool, uint32_t, const char*) {
    return ReportAll(extent, record);
}

bool DoNothingExtentGetWorkNeeded(ExtentWork, Extent*, uint64_t, uint64_t, uint64_t* sectors) {
    *sectors = 0;
    return true;
}

DiskLibError DoNothingExtentCheck(Extent*, DiskLibCheckResults*, void**) {
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentRepair(Extent*, void*) {
    return DISKLIB_SUCCESS;
}

void DoNothingExtentCheckResultsFree(void*) {}

DiskLibError DoNothingExtentGetLegacyInfo(Extent*, DiskLibLegacyInfo**) {
    NOT_REACHED();
}

DiskLibError DoNothingExtentSetLegacyInfo(Extent*, const DiskLibLegacyInfo*) {
    NOT_REACHED();
}

DiskLibError DoNothingExtentSetPerformanceHint(Extent*, uint32_t) {
    return DISKLIB_SUCCESS;
}

void DoNothingExtentPeriodic(Extent*) {}

DiskLibError DoNothingExtentInvalidateSectorChunks(Extent*, uint64_t, DiskLibProgressRecord*,
                                                   const BitVector*) {
    return DISKLIB_INVAL;
}

DiskLibError DoNothingExtentGetAllocatedSectorChunks(Extent*, uint64_t chunkSize, uint64_t,
                                                     uint64_t count, uint32_t, void*,
                                                     BitVector* chunks) {
    BitVector_SetExtent(chunks, 0, count / chunkSize + (count % chunkSize != 0), true);
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentDiffAllocatedSectorChunks(Extent* extent, Extent*, uint64_t chunkSize,
                                                      uint64_t start, uint64_t count,
                                                      BitVector* chunks) {
    return DoNothingExtentGetAllocatedSectorChunks(extent, chunkSize, start, count, 0, nullptr,
                                                   chunks);
}

DiskLibError DoNothingExtentSyncData(Extent*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingExtentGetSize(Extent*, uint32_t, DiskLibSizeInfo*) {
    return DISKLIB_INVAL;
}

DiskLibError DoNothingExtentGetSpaceUsedInfo(Extent*, ExtentSpaceUsed*) {
    return DISKLIB_INVAL;
}

DiskLibError DoNothingExtentCloneFileCopy(Extent*, Extent*, uint32_t, uint8_t, uint32_t, void*,
                                          void*) {
    NOT_IMPLEMENTED();
}

DiskLibError DoNothingExtentShrinkCancel(Extent*, DiskLinkCompletionRecord* record) {
    DiskLinkCompletionRecordUpdate(record, 0, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

DiskLibError DoNothingExtentUnmap(Extent*, uint64_t, uint64_t, DiskLibProgressRecord*,
                                  DiskLinkCompletionRecord*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DoNothingGetUnmapInfo(Extent*, DiskLibUnmapInfo* info) {
    *info = {};
    return DISKLIB_SUCCESS;
}

DiskLibError DoNothingSetCallback(Extent*, uint32_t, void*) {
    return DISKLIB_SUCCESS;
}
