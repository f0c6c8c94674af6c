// Links: opening, closing, and the way of a request to the extents.
#include "disk/diskLinkInt.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/iov.h"
#include "base/owned.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLinkLockInt.h"
#include "io/file.h"
#include "object/objLib.h"

namespace {

DiskLibError ReadResumeSector(DiskLink* link) {
    char* text = nullptr;
    const DiskLibError error = DiskLinkDDBGet(link, "resumeConsolidateSector", &text);
    const Owned<char> value(text);
    if (value != nullptr) {
        link->resumeConsolidateSector = strtoull(value.get(), nullptr, 10);
    }
    return error;
}

DiskLibError SumCapacity(DiskLink* link) {
    link->capacity = 0;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        if (extent->params.size == 0 || extent->params.size > UINT64_MAX - link->capacity) {
            return DISKLIB_INVALIDDISK;
        }
        link->capacity += extent->params.size;
        link->extentsBySector.push_back(extent);
    }
    return DISKLIB_SUCCESS;
}

void DumpFirstDatabase(const DiskLink* link) {
    static std::atomic<bool> dumped;
    if (Log_IsEnabled(logDetail + 1) && !dumped.exchange(true)) {
        LINK_LOG(logDetail + 1, "DDB for '%s':", link->descriptor->logName);
        DDBDumpToLog(link->descriptor->ddb);
    }
}

void FreeLink(DiskLink* link) {
    free(link->trackFileName);
    DescriptorFree(link->descriptor);
    MXUser_DestroyExclLock(link->lock);
    delete link;
}

// The hashes of a digest hold for a content ID. Data mustn't come to storage before its new one.
DiskLibError SyncForDigest(const Descriptor* descriptor) {
    const Owned<char> digest(DDBGet(descriptor->ddb, "digestFilename"));
    if (digest == nullptr) {
        return DISKLIB_SUCCESS;
    }
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    FileIOResult result =
        FileIO_Open(&file, descriptor->fileName, FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN);
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Sync(&file);
        FileIO_Close(&file);
    }
    return DiskLib_MakeErrorFromFileIO(result);
}

DiskLibError CheckRequest(DiskLink* link, const IOVector* vector, bool updateCID) {
    if ((link->openFlags & OPEN_NOIO) != 0) {
        LINK_LOG(logError, "Disk not open for I/O.");
        return DISKLIB_NOIO;
    }
    if (!vector->read && (link->openFlags & OPEN_RDONLY) != 0) {
        LINK_LOG(logError, "Disk not open for writing.");
        return DISKLIB_RDONLY;
    }
    if (vector->startSector >= link->capacity ||
        vector->numSectors > link->capacity - vector->startSector) {
        LINK_LOG(logError, "I/O out of range.");
        return DISKLIB_OUTOFRANGE;
    }
    if (vector->read) {
        return DISKLIB_SUCCESS;
    }
    if ((!updateCID || link->contentIdUpdated) && link->resumeConsolidateSector == 0) {
        return DISKLIB_SUCCESS;
    }
    return DiskLinkPrepareWrite(link, updateCID);
}

// The index of the extent that holds the sector.
size_t FindExtent(const DiskLink* link, uint64_t sector) {
    const auto& extents = link->extentsBySector;
    if (extents.size() == 1) {
        return 0;
    }
    const auto next = std::ranges::upper_bound(
        extents, sector, {}, [](const Extent* extent) { return extent->params.startSector; });
    return static_cast<size_t>(next - extents.begin()) - 1;
}

bool IsAccessible(const Extent* extent, bool read) {
    return diskLibMiscOptions.ignoreExtentAccess || extent->params.access == EXTENT_RW ||
           (extent->params.access == EXTENT_RDONLY && read);
}

ExtentDirect AskDirectly(const DiskLink* link, const IOVector* vector, const ExtentAnswer* answer) {
    if (vector->startSector >= link->capacity) {
        return ExtentDirect::No;
    }
    Extent* extent = link->extentsBySector[FindExtent(link, vector->startSector)];
    const uint64_t end = extent->params.startSector + extent->params.size;
    return vector->numSectors > end - vector->startSector || extent->interface->Direct == nullptr ||
                   !IsAccessible(extent, vector->read)
               ? ExtentDirect::No
               : extent->interface->Direct(extent, vector, answer);
}

}  // namespace

// --- Completion records

void DiskLinkCompletionRecordInit(DiskLinkCompletionRecord* record, uint64_t bytes,
                                  DiskLibCompletionCB doneFn, void* doneData, bool awaited) {
    record->outstanding.store(bytes, std::memory_order_relaxed);
    record->error.store(DISKLIB_SUCCESS, std::memory_order_relaxed);
    record->doneFn = doneFn;
    record->doneData = doneData;
    record->freeWhenDone = false;
    record->awaited = awaited;
    record->slot.record.store(nullptr, std::memory_order_relaxed);
    record->numSplit.store(0, std::memory_order_relaxed);
    record->numMerged.store(0, std::memory_order_relaxed);
}

void DiskLinkCompletionRecordUpdate(DiskLinkCompletionRecord* record, uint64_t bytes,
                                    DiskLibError error) {
    if (!DiskLibOk(error)) {
        record->error.store(error, std::memory_order_relaxed);
    }
    // Once others may finish the record, it can be gone: nothing of it is touched after this line
    // unless this was the last share.
    if (record->outstanding.fetch_sub(bytes, std::memory_order_acq_rel) != bytes) {
        return;
    }
    const bool freeWhenDone = record->freeWhenDone;
    if (record->doneFn != nullptr) {
        record->doneFn(record->doneData, record->error.load(std::memory_order_relaxed));
    }
    if (freeWhenDone) {
        delete record;
    }
}

DiskLinkCompletionRecord::QueueParam* DiskLinkAllocSafeQueueParam(DiskLinkCompletionRecord* record,
                                                                  uint64_t bytes) {
    DiskLinkCompletionRecord* free = nullptr;
    if (record->slot.record.compare_exchange_strong(free, record, std::memory_order_acq_rel)) {
        record->slot.bytes = bytes;
        return &record->slot;
    }
    auto* param = new DiskLinkCompletionRecord::QueueParam;
    param->bytes = bytes;
    param->record.store(record, std::memory_order_relaxed);
    return param;
}

void DiskLinkSafeQueueDone(void* data, uint32_t, uint64_t transferred, uint64_t objError) {
    auto* param = static_cast<DiskLinkCompletionRecord::QueueParam*>(data);
    DiskLinkCompletionRecord* record = param->record.load(std::memory_order_relaxed);
    const uint64_t bytes = param->bytes;
    if (param == &record->slot) {
        param->record.store(nullptr, std::memory_order_release);
    } else {
        delete param;
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if (objError != OBJLIB_SUCCESS) {
        error = DiskLib_MakeErrorFromObj(objError);
    } else if (transferred < bytes) {  // some I/O managers call half a transfer a success
        error = DiskLib_MakeErrorFromObj(OBJLIB_READ_EOF);
    }
    DiskLinkCompletionRecordUpdate(record, bytes, error);
}

// --- Open and close

const char* DiskLinkFileName(const DiskLink* link) {
    return link->descriptor->fileName;
}

bool DiskLinkHasParent(const DiskLink* link) {
    return link->descriptor->parentCID != DISKLIB_NO_PARENT;
}

void DiskLinkLogInfo(const DiskLink* link) {
    Log_Level(logDetail + 1, "DISKLIB-LINK  :  | %s\n", link->descriptor->logName);
}

DiskLibError DiskLinkCloseExtents(Extent* extent) {
    DiskLibError result = DISKLIB_SUCCESS;
    while (extent != nullptr) {
        Extent* next = extent->next;
        const DiskLibError error = ExtentClose(extent);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to close: %s", DiskLib_Err2String(error));
            result = error;
        }
        extent = next;
    }
    return result;
}

DiskLibError DiskLinkOpen(const DiskLibOpenParam* request, DiskLibDataKeys* keys,
                          DiskLink** result) {
    const Owned<char> logName(DiskLibSanitizeFileName(request->fileName));
    Log_Level(logDetail + 1, "DISKLIB-LINK  : %s Opening '%s': flags '0x%08x'\n", __func__,
              logName.get(), request->flags);
    const auto fail = [&](DiskLibError error, const char* detail) {
        Log_Level(logError, "DISKLIB-LINK  : %s: Failed to open '%s': %s: %s\n", "DiskLinkOpen",
                  logName.get(), detail, DiskLib_Err2String(error));
        return error;
    };
    if (File_IsCharDevice(request->fileName)) {
        return fail(DISKLIB_INVAL, " Target fileName is a character device.");
    }
    const bool descriptorOnly = (request->flags & OPEN_DESCRIPTOR_ONLY) != 0;
    Descriptor* descriptor = nullptr;
    Extent* extents = nullptr;
    DiskLibError error =
        DescriptorOpen(request, keys, &descriptor, descriptorOnly ? nullptr : &extents);
    if (!DiskLibOk(error)) {
        return fail(error, "");
    }
    if (descriptorOnly) {
        const DescriptorType type = descriptor->type;
        DescriptorFree(descriptor);
        return type >= DESCRIPTOR_LEGACY_COW && type <= DESCRIPTOR_SPARSE_WITHOUT
                   ? fail(DISKLIB_INVALIDDISK, " Invalid descriptor file")
                   : DISKLIB_SUCCESS;
    }
    if ((request->flags & OPEN_SPECIAL_FASTUPDATE) != 0) {
        descriptor->directWrite = true;
    }
    auto* link = new DiskLink();
    link->extents = extents;
    for (Extent* extent = extents; extent != nullptr; extent = extent->next) {
        extent->link = link;
    }
    link->descriptor = descriptor;
    link->openFlags = request->flags;
    link->openOptions = request->linkFlags;
    link->lock = MXUser_CreateExclLock("diskLinkLock", RANK_LEAF);
    if (descriptor->changeTrackPath != nullptr) {
        link->trackFileName = UtilSafeStrdup0(descriptor->changeTrackPath);
    }
    error = ReadResumeSector(link);
    if (DiskLibOk(error)) {
        error = SumCapacity(link);
    }
    if (!DiskLibOk(error)) {
        DiskLinkCloseExtents(extents);
        FreeLink(link);
        return fail(error, "");
    }
    DumpFirstDatabase(link);
    const Owned<char> size(
        StrUtil_FormatSizeInBytesUnlocalized(link->capacity * DISKLIB_SECTOR_SIZE));
    LINK_LOG(logDetail, "Opened '%s' (%#x): %s, %lu sectors / %s.", logName.get(), request->flags,
             DiskLib_CreateTypeStr(descriptor->createType), link->capacity, size.get());
    *result = link;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkClose(DiskLink* link) {
    DiskLibError result = DISKLIB_SUCCESS;
    if ((link->openFlags & OPEN_RDONLY) == 0) {
        if (DescriptorNeedsUriUpdate(link->descriptor)) {
            LINK_LOG(logInfo, "Update %s due to legacy brel uri.", link->descriptor->logName);
            link->descriptor->changed = true;
        }
        result = DescriptorWrite(link->descriptor, link->extents, false);
    }
    const DiskLibError error = DiskLinkCloseExtents(link->extents);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to close '%s': %s", link->descriptor->logName,
                 DiskLib_Err2String(error));
        result = error;
    }
    LINK_LOG(logDetail, "Closed %s.", link->descriptor->logName);
    FreeLink(link);
    return result;
}

// --- Reading and writing

DiskLibError DiskLinkPrepareWrite(DiskLink* link, bool updateCID) {
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (descriptor->type >= DESCRIPTOR_VHDX) {
        link->contentIdUpdated = true;  // such images have no place to keep one
    }
    updateCID = updateCID && !link->contentIdUpdated;
    const uint64_t resumeSector = link->resumeConsolidateSector;
    if (!updateCID && resumeSector == 0) {
        return DISKLIB_SUCCESS;
    }
    const uint32_t oldCID = descriptor->CID;
    const Owned<char> oldLongID(DDBGet(descriptor->ddb, "longContentID"));
    if (updateCID) {
        descriptor->CID = DiskLibGenerateContentID(oldCID, descriptor->parentCID);
        char longID[33];
        DiskLibGenerateLongContentID(descriptor->CID, longID);
        DDBSet(descriptor->ddb, "longContentID", "%s", longID);
    }
    if (resumeSector != 0) {
        DDBSet(descriptor->ddb, "resumeConsolidateSector", "0");
    }
    descriptor->changed = true;
    DiskLibError error = DescriptorWrite(descriptor, link->extents, false);
    if (DiskLibOk(error) && updateCID) {
        error = SyncForDigest(descriptor);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to write: %s", DiskLib_Err2String(error));
        descriptor->CID = oldCID;
        if (oldLongID != nullptr) {
            DDBSet(descriptor->ddb, "longContentID", "%s", oldLongID.get());
        } else if (updateCID) {
            DDBEntryRemove(descriptor->ddb, "longContentID");
        }
        if (resumeSector != 0) {
            DDBSet(descriptor->ddb, "resumeConsolidateSector", "%lu", resumeSector);
        }
        return error;
    }
    if (updateCID) {
        link->contentIdUpdated = true;
    }
    link->resumeConsolidateSector = 0;
    return DISKLIB_SUCCESS;
}

void DiskLinkExpectNewContentID(DiskLink* link) {
    const DiskLinkLock lock(link);
    link->contentIdUpdated = false;
}

[[gnu::hot]] ExtentDirect DiskLinkDirect(DiskLink* link, const IOVector* vector,
                                         const ExtentAnswer* answer) {
    if ((link->openFlags & (OPEN_NOIO | (vector->read ? 0 : OPEN_RDONLY))) != 0) {
        return ExtentDirect::No;
    }
    if (!vector->read && (link->resumeConsolidateSector != 0 ||
                          (!link->contentIdUpdated && (link->openFlags & OPEN_KEEP_CID) == 0))) {
        return ExtentDirect::No;  // there is something to write before
    }
    if (link->parent == nullptr) {
        return AskDirectly(link, vector, answer);
    }
    ExtentDirect result = AskDirectly(link, vector, answer);
    if (result != ExtentDirect::Absent) {
        return result;
    }
    BlockHolders* const holders = link->holders.get();
    link =
        holders != nullptr ? holders->Find(vector->startSector, vector->numSectors) : link->parent;
    while (link != nullptr) {
        result = AskDirectly(link, vector, answer);
        if (result != ExtentDirect::Absent) {
            return result;
        }
        link = link->parent;
        if (holders != nullptr) {
            holders->Remember(vector->startSector, vector->numSectors, link);
        }
    }
    return ExtentDirect::Zeros;
}

DiskLibError DiskLinkRWv(DiskLink* link, const DiskRequest& request, const IOVector* vector) {
    const DiskLibError error = CheckRequest(link, vector, request.updateCID);
    if (!DiskLibOk(error)) {
        if (Log_IsEnabled(logDetail + 1)) {
            IOV_Log(vector);
        }
        DiskLinkCompletionRecordUpdate(request.record, vector->numBytes, error);
        return DISKLIB_ASYNC;
    }
    IOVector* rest = IOV_Duplicate(vector);
    // With its last piece the request may complete and the disk be closed.
    for (size_t i = FindExtent(link, rest->startSector); rest != nullptr; i++) {
        Extent* extent = link->extentsBySector[i];
        const uint64_t start = extent->params.startSector;
        const uint64_t count =
            std::min(start + extent->params.size - rest->startSector, rest->numSectors);
        IOVector* piece = rest;
        if (count == rest->numSectors) {
            rest = nullptr;
        } else {
            piece = IOV_Split(rest, count, DISKLIB_SECTOR_SIZE);
        }
        piece->startSector -= start;
        DiskLibError result = DISKLIB_PERMISSIONS;
        if (IsAccessible(extent, piece->read)) {
            result = ExtentRWv(extent, request, piece);
        }
        if (result != DISKLIB_ASYNC) {  // the rest isn't tried
            const uint64_t bytes = piece->numBytes + (rest != nullptr ? rest->numBytes : 0);
            IOV_Free(piece);
            if (rest != nullptr) {
                IOV_Free(rest);
            }
            DiskLinkCompletionRecordUpdate(request.record, bytes, result);
            break;
        }
    }
    return DISKLIB_ASYNC;
}

DiskLibError DiskLinkExtentRWvToChain(Extent* extent, const DiskRequest& request, IOVector* piece,
                                      ExtentRun run) {
    piece->startSector += extent->params.startSector;
    return DiskChainCopyRWv(extent, request, piece, run);
}

DiskLibError DiskLinkExtentDoRWvRebased(Extent* extent, const DiskRequest& request,
                                        IOVector* piece) {
    piece->startSector -= extent->params.startSector;
    return ExtentDoRWv(extent, request, piece);
}

void DiskLinkWriteBehind(const DiskLink* link, uint64_t startSector, uint64_t numSectors) {
    for (size_t i = FindExtent(link, startSector); i < link->extentsBySector.size(); i++) {
        const Extent* extent = link->extentsBySector[i];
        if (extent->params.startSector >= startSector + numSectors) {
            break;
        }
        if (extent->interface->WriteBehind != nullptr) {
            extent->interface->WriteBehind(extent);
        }
    }
}

bool DiskLinkWait(DiskLink* link) {
    bool waited = false;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        waited |= ExtentWait(extent);
    }
    return waited;
}
