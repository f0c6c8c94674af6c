/*
 * Stands between the code that works on a disk's links and the tables of operations that the
 * extent types supply. An operation of an open extent goes through the table in its head, while
 * the calls for new extents look theirs up by the type in the create parameters, as there is no
 * record yet. Where a slot is NULL the answer depends on what the caller can do with it: success
 * when leaving the work out does no harm, an error when the caller needs a result or another way.
 * Two helpers turn paths into the directory and the names that descriptor lines use. No state is
 * kept here.
 */
#include "disk/extentInt.h"

#include <cstdlib>
#include <cstring>

#include "base/bitVector.h"
#include "base/util.h"
#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkInt.h"
#include "disk/imageFormatsInt.h"
#include "io/file.h"
#include "io/filePath.h"
#include "object/objLib.h"

// Frees the record with the texts and object parameters that it owns. volumeFile and
// descriptorPath are only borrowed, so they are left alone; a new field that owns memory has to be
// released here too.
void ExtentInfoFree(ExtentInfo* info) {
    if (info == nullptr) {
        return;
    }
    free(info->fileName);
    free(info->deviceInfo);
    free(info->deviceID);
    if (info->objParams != nullptr) {
        ObjLib_FreeExtParams(&info->objParams);
    }
    free(info);
}

// The result can be joined with a slash and a name. "/vm/a.vmdk" gives "/vm". With an empty folder
// part, "/a.vmdk" gives "/." and "a.vmdk" gives ".", so that the root and the current directory
// stay apart.
std::string ExtentDirectoryOf(const char* descriptorPath) {
    char* text = nullptr;
    File_GetPathName(descriptorPath, &text, nullptr);
    const Owned<char> folder(text);
    if (*folder != '\0') {
        return folder.get();
    }
    return File_IsFullPath(descriptorPath) ? "/." : ".";
}

// With the directory "/vm", "/vm/a-flat.vmdk" becomes "a-flat.vmdk", which keeps the line valid
// when the folder is moved as a whole. The folders are compared as text: another spelling of the
// same folder counts as a different one.
std::string ExtentNameInLine(const char* path, const char* directory) {
    char* folderText = nullptr;
    char* baseText = nullptr;
    File_GetPathName(path, &folderText, &baseText);
    const Owned<char> folder(folderText);
    const Owned<char> base(baseText);
    if (strcmp(folder.get(), directory) == 0) {
        return base.get();
    }
    // Elsewhere, and a line's relative names start from the descriptor.
    const Owned<char> full(!File_IsFullPath(path) && ObjLib_IsFile(path) ? File_FullPath(path)
                                                                         : nullptr);
    // The path stays as given when it is full already, when ObjLib doesn't take it for a file, or
    // when no full path could be made.
    return full != nullptr ? full.get() : path;
}

// --- Operations of an open extent

namespace {

// For types that have nothing to move: all of the extent counts as done.
DiskLibError ReportAll(const Extent* extent, DiskLinkCompletionRecord* record) {
    // The record counts bytes, the extent sectors: 2048 sectors are reported as 1048576 bytes.
    DiskLinkCompletionRecordUpdate(record, extent->params.size * DISKLIB_SECTOR_SIZE,
                                   DISKLIB_SUCCESS);
    // DISKLIB_ASYNC although all is done: any other result would tell the caller that nothing was
    // accounted to the record.
    return DISKLIB_ASYNC;
}

}  // namespace

// The record is gone afterwards even if an error comes back, so the extent must not be used or
// closed again. The slot is called untested: each type has to fill it.
DiskLibError ExtentClose(Extent* extent) {
    return extent->interface->Close(extent);
}

Owned<char> ExtentGetLine(Extent* extent) {
    const auto get = extent->interface->GetExtentLine;
    // Takes over the text that the type allocated. Without the slot it is an allocated empty text,
    // so both cases are freed alike.
    return Owned<char>(get != nullptr ? get(extent) : UtilSafeStrdup0(""));
}

DiskLibError ExtentGetInfo(Extent* extent, ExtentInfo** info) {
    return extent->interface->GetInfo(extent, info);
}

DiskLibError ExtentSetInfo(Extent* extent, const ExtentInfo* info) {
    const auto set = extent->interface->SetInfo;
    return set != nullptr ? set(extent, info) : DISKLIB_SUCCESS;
}

// Both counts are cleared first, so a type without the slot reports zero of each along with
// success.
DiskLibError ExtentGetFragmentation(Extent* extent, uint32_t* fragmented, uint32_t* allocated) {
    *fragmented = 0;
    *allocated = 0;
    const auto get = extent->interface->GetFragmentation;
    return get != nullptr ? get(extent, fragmented, allocated) : DISKLIB_SUCCESS;
}

DiskLibError ExtentDefragment(Extent* extent, DiskLinkCompletionRecord* record,
                              DiskLibProgressRecord* progress, const char* alternateDirectory) {
    const auto defragment = extent->interface->Defragment;
    // The missing operation still completes the record with the full size, or a caller that waits
    // for all bytes would never see the end.
    return defragment != nullptr ? defragment(extent, record, progress, alternateDirectory)
                                 : ReportAll(extent, record);
}

DiskLibError ExtentShrink(Extent* extent, DiskLinkCompletionRecord* record,
                          DiskLibProgressRecord* progress, bool hasParent, uint32_t mode,
                          const char* alternateDirectory) {
    const auto shrink = extent->interface->Shrink;
    return shrink != nullptr ? shrink(extent, record, progress, hasParent, mode, alternateDirectory)
                             : ReportAll(extent, record);
}

DiskLibError ExtentShrinkCancel(Extent* extent, DiskLinkCompletionRecord* record) {
    if (const auto cancel = extent->interface->ShrinkCancel) {
        return cancel(extent, record);
    }
    // Nothing was cancelled, so no bytes count, but the record still gets its one update, as
    // DISKLIB_ASYNC promises.
    DiskLinkCompletionRecordUpdate(record, 0, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

DiskLibError ExtentUnmap(Extent* extent, uint64_t start, uint64_t count,
                         DiskLibProgressRecord* progress, DiskLinkCompletionRecord* record) {
    const auto unmap = extent->interface->Unmap;
    // Unlike defragmenting and shrinking, a missing slot is an error here and leaves the record
    // untouched: the caller must not wait for it.
    return unmap != nullptr ? unmap(extent, start, count, progress, record) : DISKLIB_NOTSUPPORTED;
}

uint64_t ExtentGetWorkNeeded(ExtentWork work, Extent* extent, uint64_t argument1,
                             uint64_t argument2) {
    uint64_t sectors = 0;
    // The slot's bool is not passed on. Whatever it wrote to sectors counts, and zero stands if it
    // wrote nothing.
    if (const auto get = extent->interface->GetWorkNeeded) {
        get(work, extent, argument1, argument2, &sectors);
    }
    return sectors;
}

DiskLibError ExtentCheck(Extent* extent, DiskLibCheckResults* summary, void** results) {
    const auto check = extent->interface->Check;
    // Without the slot neither the summary nor results is written, so the caller has to set
    // results to NULL beforehand.
    return check != nullptr ? check(extent, summary, results) : DISKLIB_SUCCESS;
}

DiskLibError ExtentRepair(Extent* extent, void* results) {
    const auto repair = extent->interface->Repair;
    return repair != nullptr ? repair(extent, results) : DISKLIB_SUCCESS;
}

DiskLibError ExtentGetLegacyInfo(Extent* extent, DiskLibLegacyInfo** info) {
    const auto get = extent->interface->GetLegacyInfo;
    // There is no harmless default for a legacy header, hence an error; info isn't written then.
    return get != nullptr ? get(extent, info) : DISKLIB_INVAL;
}

DiskLibError ExtentSetLegacyInfo(Extent* extent, const DiskLibLegacyInfo* info) {
    const auto set = extent->interface->SetLegacyInfo;
    return set != nullptr ? set(extent, info) : DISKLIB_INVAL;
}

bool ExtentWait(Extent* extent) {
    const auto wait = extent->interface->Wait;
    return wait != nullptr && wait(extent);
}

DiskLibError ExtentSetPerformanceHint(Extent* extent, uint32_t hint) {
    const auto set = extent->interface->SetPerformanceHint;
    return set != nullptr ? set(extent, hint) : DISKLIB_SUCCESS;
}

void ExtentPeriodic(Extent* extent) {
    if (const auto periodic = extent->interface->Periodic) {
        periodic(extent);
    }
}

DiskLibError ExtentInvalidateSectorChunks(Extent* extent, uint64_t chunkSize,
                                          DiskLibProgressRecord* progress,
                                          const BitVector* chunks) {
    const auto invalidate = extent->interface->InvalidateSectorChunks;
    return invalidate != nullptr ? invalidate(extent, chunkSize, progress, chunks) : DISKLIB_INVAL;
}

// Of a type that can't tell, all chunks count.
DiskLibError ExtentGetAllocatedSectorChunks(Extent* extent, uint64_t chunkSize, uint64_t start,
                                            uint64_t count, uint32_t option, void* argument,
                                            BitVector* chunks) {
    if (const auto get = extent->interface->GetAllocatedSectorChunks) {
        return get(extent, chunkSize, start, count, option, argument, chunks);
    }
    // Rounds up, so that a partial chunk at the end counts: 1000 with chunks of 128 gives 7 + 1 =
    // 8 bits. Bits are set from 0 wherever start lies, and the vector must have room for them.
    // chunkSize must not be 0.
    BitVector_SetExtent(chunks, 0, count / chunkSize + (count % chunkSize != 0), true);
    return DISKLIB_SUCCESS;
}

DiskLibError ExtentDiffAllocatedSectorChunks(Extent* extent, Extent* other, uint64_t chunkSize,
                                             uint64_t start, uint64_t count, BitVector* chunks) {
    const auto diff = extent->interface->DiffAllocatedSectorChunks;
    // The first extent's type alone decides; its function has to cope with whatever type the other
    // one has.
    return diff != nullptr ? diff(extent, other, chunkSize, start, count, chunks)
                           : DISKLIB_NOTSUPPORTED;
}

DiskLibError ExtentSyncData(Extent* extent) {
    const auto sync = extent->interface->SyncData;
    return sync != nullptr ? sync(extent) : DISKLIB_SUCCESS;
}

uint32_t ExtentGetObjHandle(const Extent* extent) {
    const auto get = extent->interface->GetObjHandle;
    return get != nullptr ? get(extent) : 0;
}

DiskLibError ExtentGetSize(Extent* extent, uint32_t flags, DiskLibSizeInfo* size) {
    *size = {};
    // Set before the call, so a type without the slot, or one that leaves the flags alone, hands
    // back all bits set.
    size->flags = UINT32_MAX;
    const auto get = extent->interface->GetSize;
    return get != nullptr ? get(extent, flags, size) : DISKLIB_SUCCESS;
}

DiskLibError ExtentGetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    return extent->interface->GetSpaceUsedInfo(extent, used);
}

DiskLibError ExtentGetUnmapInfo(Extent* extent, DiskLibUnmapInfo* info) {
    *info = {};
    const auto get = extent->interface->GetUnmapInfo;
    return get != nullptr ? get(extent, info) : DISKLIB_SUCCESS;
}

// --- New extents

DiskLibError ExtentIsCreateParamValid(const DiskLibExtentCreateParam* param) {
    const ExtentInterface* interface = ExtentGetInterface(param->extentType);
    // A type may be known and still only be readable; the Create slot tells whether new extents of
    // it can be made.
    if (interface == nullptr || interface->Create == nullptr) {
        return DISKLIB_NOTSUPPORTED;
    }
    return interface->IsCreateParamValid != nullptr ? interface->IsCreateParamValid(param)
                                                    : DISKLIB_SUCCESS;
}

// supported is true even when DISKLIB_NOTSUPPORTED comes back, so look at the result first. A type
// without its own function adds nothing to the list.
DiskLibError ExtentCreateSpaceRequired(const DiskLibExtentCreateParam* param,
                                       DiskLibSpaceReqList** list, bool* supported) {
    *supported = true;
    const ExtentInterface* interface = ExtentGetInterface(param->extentType);
    if (interface == nullptr || interface->Create == nullptr) {
        return DISKLIB_NOTSUPPORTED;
    }
    return interface->CreateSpaceRequired != nullptr
               ? interface->CreateSpaceRequired(param, list, supported)
               : DISKLIB_SUCCESS;
}

// The parameters go to the type as they are; ExtentIsCreateParamValid is a separate call that this
// one doesn't make.
DiskLibError ExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                          uint64_t firstSector, DiskLibProgressRecord* progress) {
    const ExtentInterface* interface = ExtentGetInterface(param->extentType);
    return interface != nullptr && interface->Create != nullptr
               ? interface->Create(param, cipher, firstSector, progress)
               : DISKLIB_NOTSUPPORTED;
}

// Depends on its own slot, not on Create. On success the caller frees the line; for an unsupported
// type it isn't written.
DiskLibError ExtentWriteDescriptorLine(const DiskLibExtentCreateParam* param, const char* directory,
                                       char** line) {
    const ExtentInterface* interface = ExtentGetInterface(param->extentType);
    return interface != nullptr && interface->WriteDescriptorLine != nullptr
               ? interface->WriteDescriptorLine(param, directory, line)
               : DISKLIB_NOTSUPPORTED;
}
