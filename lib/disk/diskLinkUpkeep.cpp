// Operations of a link that go from extent to extent, and changes of its descriptor as a whole.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "base/bitVector.h"
#include "base/dynArray.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLinkLockInt.h"
#include "io/file.h"
#include "object/keySafe.h"
#include "object/objLib.h"

namespace {

// Calls the function on every extent; the first failure ends the walk and is logged.
template <typename Function>
DiskLibError ForEachExtent(const DiskLink* link, const char* what, Function function) {
    // The walk stops at the failing extent, so extents after it are never called; whatever the
    // function did to earlier ones stays done, and callers have to undo or free that themselves.
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        const DiskLibError error = function(extent);
        if (!DiskLibOk(error)) {
            // The text in what completes the sentence "Failed to ...", so callers pass a verb
            // phrase such as "repair disk".
            Log("DISKLIB-LINK  : Failed to %s: %s\n", what, DiskLib_Err2String(error));
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// Both flags have to be clear: a link opened without I/O counts as not writable even when it isn't
// read-only.
bool IsWritable(const DiskLink* link) {
    return (link->openFlags & (OPEN_NOIO | OPEN_RDONLY)) == 0;
}

// A long operation of the link: a record that all extents share, and what is to happen at its end.
struct Maintenance {
    DiskLinkCompletionRecord record;
    // Extents get this as a plain pointer and may still use it after the starting call has
    // returned DISKLIB_ASYNC, so it has to live as long as the whole operation.
    std::unique_ptr<DiskLibProgressRecord> progress;
    DiskLibCompletionCB done;
    void* doneData;
};

// Takes the state back from the record and frees it at the end of the scope, after the caller's
// callback has run. The record is a part of the state, so nobody may touch either once the last
// share has been reported.
void MaintenanceDone(void* data, DiskLibError error) {
    const std::unique_ptr<Maintenance> state(static_cast<Maintenance*>(data));
    if (state->done != nullptr) {
        state->done(state->doneData, error);
    }
}

// The state belongs to the record from here on and is freed by MaintenanceDone; the returned
// pointer is good only until the last share is in. The shares later given to
// DiskLinkCompletionRecordUpdate are counted against bytes, so they have to add up to it. The work
// figure is separate and serves the progress record.
Maintenance* StartMaintenance(uint64_t bytes, uint64_t work, DiskLibProgressFunc progress,
                              void* progressData, DiskLibCompletionCB done, void* doneData) {
    auto* state = new Maintenance();
    state->progress.reset(DiskLibProgressRecordCreate(work, progress, progressData));
    state->done = done;
    state->doneData = doneData;
    DiskLinkCompletionRecordInit(&state->record, bytes, MaintenanceDone, state);
    return state;
}

// Ends an operation that needs no extent at all. The callback runs before this returns, on the
// caller's own thread, so callers must be ready for it before they have seen the DISKLIB_ASYNC.
DiskLibError Finish(DiskLibCompletionCB done, void* doneData, DiskLibError error) {
    if (done != nullptr) {
        done(doneData, error);
    }
    return DISKLIB_ASYNC;
}

// The result of the lookup is dropped on purpose of the null start value: a get that stores
// nothing gives a null pointer, which callers have to test for.
Owned<char> GetValue(DiskLink* link, const char* key) {
    char* value = nullptr;
    DiskLinkDDBGet(link, key, &value);
    return Owned<char>(value);
}

// The size of an extent is in sectors, while completion records count in bytes.
uint64_t BytesOf(const Extent* extent) {
    return extent->params.size * DISKLIB_SECTOR_SIZE;
}

// Asks an extent for which chunks of a range hold data, in pieces of the asked size or, where the
// extent doesn't begin on a piece's edge, in smaller ones that do, so that no piece is missed.
DiskLibError AddExtentChunks(Extent* extent, Extent* parentExtent, bool parentFirst,
                             uint64_t chunkSize, uint64_t rangeStart, uint64_t start,
                             uint64_t count, uint32_t option, void* argument, BitVector* chunks) {
    // Chunks are numbered from the start of the whole range, not of the extent, so this distance
    // has to be added back when pieces are turned into chunks.
    const uint64_t lead = start - rangeStart;
    uint64_t piece = chunkSize;
    // Halves the piece until it divides both the lead and the chunk size, and drops to 1 once an
    // odd piece doesn't fit. With chunks of 128 and a lead of 100 it goes 64, 32, 16, 8, 4 and
    // stops at 4; with chunks of 6 and a lead of 4 it goes 3, then 1. A lead of 0 keeps the full
    // chunk size. The chunk size must not be 0.
    while (lead % piece != 0 || chunkSize % piece != 0) {
        piece = piece % 2 == 0 ? piece / 2 : 1;
    }
    // Rounded up so that a last, partial piece has its own bit: 10 sectors in pieces of 4 need 3
    // bits.
    const uint64_t bits = (count + piece - 1) / piece;
    BitVector* found = BitVector_SafeAlloc(bits);
    // The same amount is taken off again before the vector is freed; a return between the two
    // would leave the count too high.
    DiskLibAdjOvhdMem(static_cast<int64_t>(bits / 8));
    // Extents are asked in sectors counted from their own beginning.
    const uint64_t extentStart = start - extent->params.startSector;
    const ExtentInterface* interface = extent->interface;
    // This start value leads to the plain query below when there is no parent extent or the extent
    // can't compare.
    DiskLibError error = DISKLIB_NOTSUPPORTED;
    if (parentExtent != nullptr && interface->DiffAllocatedSectorChunks != nullptr) {
        error = interface->DiffAllocatedSectorChunks(parentFirst ? parentExtent : extent,
                                                     parentFirst ? extent : parentExtent, piece,
                                                     extentStart, count, found);
    }
    // Only "not supported" falls back to the plain query, which ignores the parent. Another
    // failure of the comparison is passed on as it is.
    if (error == DISKLIB_NOTSUPPORTED) {
        error = interface->GetAllocatedSectorChunks(extent, piece, extentStart, count, option,
                                                    argument, found);
    }
    if (DiskLibOk(error)) {
        uint64_t first = 0;
        uint64_t length = 0;
        // Goes from one run of set bits to the next; a search begins where the previous run ended.
        for (uint64_t next = 0; BitVector_NextExtent64(found, next, true, &first, &length);
             next = first + length) {
            // With chunks of 128, a lead of 100 and pieces of 4, a run of 3 pieces from piece 5
            // covers sectors 120 to 131 of the range, so chunks 0 and 1 are both marked. The -1
            // below keeps a run that ends right on a chunk's edge from marking the next chunk.
            const uint64_t firstChunk = (lead + first * piece) / chunkSize;
            const uint64_t lastChunk = (lead + (first + length) * piece - 1) / chunkSize;
            // The second condition keeps the marks inside the caller's vector when it has fewer
            // bits than the range has chunks.
            for (uint64_t i = firstChunk; i <= lastChunk && i < chunks->numBits; i++) {
                BitVector_SetBit(chunks, i, true);
            }
        }
    } else {
        Log("DISKLIB-LINK  : %s: Failed to get allocated sector chunks: %s\n",
            "DiskLinkGetAllocatedSectorChunks", DiskLib_Err2String(error));
    }
    DiskLibAdjOvhdMem(-static_cast<int64_t>(bits / 8));
    BitVector_Free(found);
    return error;
}

// The parent of a native child, whose objects can tell how the two differ.
DiskLibError OpenNativeParent(DiskLink* link, DiskLink** parent) {
    // A link without the hint isn't a failure: the result is success with *parent left as it was,
    // so the caller has to set it to null beforehand.
    const Owned<char> hint = GetValue(link, "nativeParentHint");
    if (hint == nullptr || *hint == '\0') {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    DiskLibError error = DiskLib_GetParentFullPath(DiskLinkFileName(link), hint.get(), &text);
    // Takes the text over before the error is looked at, so it is freed on either path.
    const Owned<char> path(text);
    if (DiskLibOk(error)) {
        DiskLibOpenParam request = {};
        request.fileName = path.get();
        // The parent is only read here, but it is opened with a lock, which the caller gives up by
        // closing the link.
        request.flags = OPEN_RDONLY | OPEN_LOCK;
        request.aioMgrName = "Simple";
        error = DiskLinkOpen(&request, nullptr, parent);
    }
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to open parent '%s': %s", hint.get(),
                    DiskLib_Err2String(error));
    }
    return error;
}

// Accepts a null link, so a missing parent and a parent without an extent at that sector look the
// same to the caller. Only the start sectors are compared, not the sizes.
Extent* ExtentAt(const DiskLink* link, uint64_t sector) {
    Extent* extent = link != nullptr ? link->extents : nullptr;
    while (extent != nullptr && extent->params.startSector != sector) {
        extent = extent->next;
    }
    return extent;
}

// Unlike IsWritable this lets a link opened without I/O pass, since a change of keys writes the
// descriptor and no disk data.
DiskLibError CheckKeyWritable(const DiskLink* link, const char* operation) {
    if ((link->openFlags & OPEN_RDONLY) == 0) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LINK  : %s: Cannot apply to read-only disk.\n", operation);
    return DISKLIB_RDONLY;
}

// Puts a new key safe of the data keys into the descriptor, or the old one back when that can't be
// written.
DiskLibError ReplaceKeySafe(DiskLink* link, OwnedKeySafe keySafe, uint32_t keyID) {
    // Callers hold the lock of the link, since the key safe and its ID have to change together.
    Descriptor* descriptor = link->descriptor;
    // Holds the old key safe until the write is decided: on success it is freed at the end of the
    // scope, on failure it is released back into the descriptor.
    OwnedKeySafe old(descriptor->keySafe);
    const uint32_t oldID = descriptor->keyID;
    descriptor->keySafe = keySafe.release();
    descriptor->keyID = keyID;
    descriptor->changed = true;
    const DiskLibError error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        // The new key safe goes back to its owner first, so that it is freed on return and not
        // lost when the old pointer is put in its place.
        keySafe.reset(descriptor->keySafe);
        descriptor->keySafe = old.release();
        descriptor->keyID = oldID;
    }
    return error;
}

}  // namespace

// --- From extent to extent

DiskLibError DiskLinkGetFragmentation(DiskLink* link, uint32_t* fragmented, uint32_t* allocated) {
    *fragmented = 0;
    *allocated = 0;
    // Counts are added even for an extent that fails, so after an error the two results hold the
    // sums up to where the walk ended.
    return ForEachExtent(link, "get extent fragmentation", [&](Extent* extent) {
        uint32_t a = 0;
        uint32_t b = 0;
        const DiskLibError error = extent->interface->GetFragmentation(extent, &a, &b);
        *fragmented += a;
        *allocated += b;
        return error;
    });
}

// False means that the question doesn't apply, and then *sectors isn't written. That happens only
// for defragmenting a link that isn't writable; other kinds of work are summed whatever the open
// flags are.
bool DiskLinkGetWorkNeeded(ExtentWork work, DiskLink* link, uint64_t argument1, uint64_t argument2,
                           uint64_t* sectors) {
    if (work == EXTENT_WORK_DEFRAGMENT && !IsWritable(link)) {
        return false;
    }
    *sectors = 0;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        uint64_t one = 0;
        // What the call returns isn't looked at: an extent that stores nothing counts as 0, so the
        // sum is an estimate for progress and not a check.
        extent->interface->GetWorkNeeded(work, extent, argument1, argument2, &one);
        *sectors += one;
    }
    return true;
}

// On success *results is set only if some extent gave a result; otherwise it is left alone, so the
// caller should start with null. A result handed out is freed with DiskLinkCheckResultsFree.
DiskLibError DiskLinkCheck(DiskLink* link, DiskLibCheckResults* summary,
                           DiskLinkCheckResults** results) {
    auto list = std::make_unique<DiskLinkCheckResults>();
    bool any = false;
    const DiskLibError error = ForEachExtent(link, "check disk", [&](Extent* extent) {
        void* result = nullptr;
        const DiskLibError checkError = extent->interface->Check(extent, summary, &result);
        // Stored before the error is returned, so that a result of a failing extent is freed with
        // the rest. Null results are stored as well: DiskLinkRepair matches results to extents by
        // position alone.
        list->extents.push_back({extent->interface, result});
        any |= result != nullptr;
        return checkError;
    });
    if (!DiskLibOk(error) || !any) {
        DiskLinkCheckResultsFree(list.release());
    } else {
        *results = list.release();
    }
    return error;
}

// The results have to come from a check of the same link with the same extents in the same order,
// since nothing but the position ties them together.
DiskLibError DiskLinkRepair(DiskLink* link, DiskLinkCheckResults* results) {
    if ((link->openFlags & OPEN_RDONLY) != 0) {
        DISKLIB_LOG(logError, "LINK  ", "Cannot repair a read-only disk.");
        return DISKLIB_RDONLY;
    }
    size_t next = 0;
    return ForEachExtent(link, "repair disk", [&](Extent* extent) {
        // Extents beyond the end of the list are left as they are.
        if (next == results->extents.size()) {
            return DISKLIB_SUCCESS;
        }
        // The position moves on for a null result too; otherwise the next extent would be given a
        // result that isn't its own.
        void* result = results->extents[next++].result;
        return result != nullptr ? extent->interface->Repair(extent, result) : DISKLIB_SUCCESS;
    });
}

void DiskLinkCheckResultsFree(DiskLinkCheckResults* results) {
    if (results == nullptr) {
        return;
    }
    // A result can be freed only by the kind of extent that made it, which is why the interface is
    // kept beside it; the extents themselves aren't needed any more.
    for (const DiskLinkCheckResults::One& one : results->extents) {
        if (one.result != nullptr) {
            one.interface->CheckResultsFree(one.result);
        }
    }
    delete results;
}

DiskLibError DiskLinkSetPerformanceHint(DiskLink* link, uint32_t hint) {
    return ForEachExtent(link, "set extent performance hint", [&](Extent* extent) {
        return extent->interface->SetPerformanceHint(extent, hint);
    });
}

void DiskLinkPeriodic(DiskLink* link) {
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        extent->interface->Periodic(extent);
    }
}

DiskLibError DiskLinkInvalidateSectorChunks(DiskLink* link, uint64_t chunkSize,
                                            DiskLibProgressRecord* progress,
                                            const BitVector* chunks) {
    if (!IsWritable(link)) {
        return DISKLIB_INVAL;
    }
    // Every extent is handed the same chunk size and vector; nothing is converted to the extent's
    // own start here.
    return ForEachExtent(link, "invalidate extent sector chunks", [&](Extent* extent) {
        return extent->interface->InvalidateSectorChunks(extent, chunkSize, progress, chunks);
    });
}

// Doesn't use ForEachExtent, because one extent that fails must not keep the others from being
// synced. When several fail, the last error is the one returned.
DiskLibError DiskLinkSyncData(DiskLink* link) {
    DiskLibError result = DISKLIB_SUCCESS;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        const DiskLibError error = extent->interface->SyncData(extent);
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logError, "LINK  ", "Failed to sync extent: %s", DiskLib_Err2String(error));
            result = error;
        }
    }
    return result;
}

DiskLibError DiskLinkGetSize(DiskLink* link, uint32_t flags, DiskLibSizeInfo* size) {
    *size = {};
    // Starts with all bits set, so that a flag survives only if every extent that reported a size
    // has it: 3 from one and 1 from another give 1. Extents without GetSize change nothing.
    size->flags = UINT32_MAX;
    const DiskLibError error = ForEachExtent(link, "get extent size", [&](Extent* extent) {
        if (extent->interface->GetSize == nullptr) {
            return DISKLIB_SUCCESS;
        }
        DiskLibSizeInfo one = {};
        const DiskLibError sizeError = extent->interface->GetSize(extent, flags, &one);
        if (DiskLibOk(sizeError)) {
            for (size_t i = 0; i < std::size(one.sizes); i++) {
                size->sizes[i] += one.sizes[i];
            }
            size->flags &= one.flags;
        }
        return sizeError;
    });
    if (!DiskLibOk(error)) {
        return error;
    }
    // Taken before the native delta is added below, so it covers the extents alone, cut to 32
    // bits.
    size->delta = static_cast<uint32_t>(size->sizes[2]);
    uint64_t nativeDelta = 0;
    // Needed for reading the descriptor's database; the extents were asked without it.
    const DiskLinkLock lock(link);
    DDBGetUint64(link->descriptor->ddb, "nativeDeltaBytes", &nativeDelta);
    // The sum is capped by the second size: with 30 from the extents, a native delta of 50 and a
    // second size of 60, the result is 60 and not 80.
    size->sizes[2] = std::min(size->sizes[2] + nativeDelta, size->sizes[1]);
    return DISKLIB_SUCCESS;
}

// Gives one entry per extent and, beside that, an array of nodes with the bytes used per place.
// The caller frees both with DiskLinkFreeSpaceUsedInfo; on failure *result isn't written.
DiskLibError DiskLinkGetSpaceUsedInfo(DiskLink* link, DiskLinkSpaceUsed** result) {
    auto* used = new DiskLinkSpaceUsed();
    used->nodes = static_cast<DynArray*>(UtilSafeCalloc0(1, sizeof(DynArray)));
    DynArray_Init(used->nodes, 0, sizeof(DiskLibSpaceUsedNode));
    const DiskLibCreateType createType = link->descriptor->createType;
    const DiskLibError error = ForEachExtent(link, "get extent space used", [&](Extent* extent) {
        ExtentSpaceUsed one = {};
        const DiskLibError useError = extent->interface->GetSpaceUsedInfo(extent, &one);
        if (!DiskLibOk(useError)) {
            return useError;
        }
        // Stored before anything else can fail, because the file name in it is freed through this
        // list.
        used->extents.push_back(one);
        // An extent that uses nothing stays in the list but adds no node.
        if (one.bytes == 0) {
            return DISKLIB_SUCCESS;
        }
        if (DiskLib_IsRaw(createType)) {  // the descriptor file of a partitioned device isn't one
            return createType == DISKLIB_CREATE_PARTITIONED_DEVICE && File_IsFile(one.fileName)
                       ? DISKLIB_SUCCESS
                       : DiskLibAddToSpaceUsedNodeArray(one.fileName, one.bytes, used->nodes);
        }
        // Other disks are counted under the ID of the file system that holds the file, or under
        // "remote" when there is none, whereas raw ones are counted under the file name itself.
        const Owned<char> id(File_GetUniqueFileSystemID(one.fileName));
        return DiskLibAddToSpaceUsedNodeArray(id != nullptr ? id.get() : "remote", one.bytes,
                                              used->nodes);
    });
    if (!DiskLibOk(error)) {
        // Also frees what the extents before the failing one have put in.
        DiskLinkFreeSpaceUsedInfo(used);
        return error;
    }
    *result = used;
    return DISKLIB_SUCCESS;
}

void DiskLinkFreeSpaceUsedInfo(DiskLinkSpaceUsed* used) {
    if (used == nullptr) {
        return;
    }
    for (const ExtentSpaceUsed& extent : used->extents) {
        free(extent.fileName);
    }
    DiskLib_FreeSpaceUsedNodeArray(used->nodes);
    delete used;
}

// The two lists are walked in step, first extent to first extent, without comparing sizes or start
// sectors, so the destination has to be laid out like the source beforehand.
DiskLibError DiskLinkCloneFileCopy(DiskLink* source, DiskLink* destination, uint8_t option,
                                   uint32_t optionWord, void* argument1, void* argument2) {
    if (((source->openFlags | destination->openFlags) & OPEN_NOIO) != 0) {
        DISKLIB_LOG(logError, "LINK  ", "Link is not opened for I/O.");
        return DISKLIB_NOIO;
    }
    if ((destination->openFlags & OPEN_RDONLY) != 0) {
        DISKLIB_LOG(logError, "LINK  ", "Destination link is opened read-only.");
        return DISKLIB_RDONLY;
    }
    Extent* target = destination->extents;
    return ForEachExtent(source, "clone extent by file copy", [&](Extent* extent) {
        // Source extents without a partner are passed over as success, and surplus destination
        // extents aren't touched.
        if (target == nullptr) {
            return DISKLIB_SUCCESS;
        }
        Extent* current = target;
        // Moved on before the copy is made, so that the pairs stay in step.
        target = target->next;
        const auto clone = extent->interface->CloneFileCopy;
        return clone != nullptr
                   ? clone(extent, current, 1, option, optionWord, argument1, argument2)
                   : DISKLIB_UNSUPPORTEDFEATURE;
    });
}

// Only the first extent is asked, and the link must have one. The same goes for the block sizes
// and the conversion of the allocation type.
DiskLibError DiskLinkGetUnmapInfo(DiskLink* link, DiskLibUnmapInfo* info) {
    const auto get = link->extents->interface->GetUnmapInfo;
    return get != nullptr ? get(link->extents, info) : DISKLIB_UNSUPPORTEDFEATURE;
}

DiskLibError DiskLinkGetBlockSizes(DiskLink* link, uint32_t sizes[3]) {
    const auto get = link->extents->interface->GetBlockSizes;
    if (get == nullptr) {
        DISKLIB_LOG(logInfo, "LINK  ", "Getting block sizes not supported.");
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    return get(link->extents, sizes);
}

// Kinds of extent that take no callbacks are passed over silently, so the caller can't tell
// whether anyone took it.
void DiskLinkSetCallback(DiskLink* link, uint32_t kind, void* callback) {
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        if (extent->interface->SetCallback != nullptr) {
            extent->interface->SetCallback(extent, kind, callback);
        }
    }
}

DiskLibError DiskLinkConvertAllocationType(DiskLink* link, DiskLibAllocateType type,
                                           DiskLibProgressFunc progress, void* progressData) {
    const auto convert = link->extents->interface->ConvertAllocationType;
    if (convert == nullptr) {
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    // Freed when this function returns, so the conversion must not keep the pointer, unlike the
    // operations that end with DISKLIB_ASYNC.
    const std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(link->capacity, progress, progressData));
    return convert(link->extents, type, record.get());
}

// --- Long operations

DiskLibError DiskLinkShrink(DiskLink* link, DiskLibProgressFunc progress, void* progressData,
                            DiskLibCompletionCB done, void* doneData, uint32_t mode,
                            const char* alternateDirectory) {
    // Needed twice: a legacy child can't be shrunk at all, and other extents are told whether
    // there is a parent below them.
    const bool hasParent = DiskLinkHasParent(link);
    if (link->descriptor->type == DESCRIPTOR_LEGACY_COW && hasParent) {
        DISKLIB_LOG(logError, "LINK  ", "Cannot shrink legacy child.");
        // Refusals go through the callback as well, so the caller has a single place where it
        // learns the outcome.
        return Finish(done, doneData, DISKLIB_CANTSHRINK);
    }
    if (!IsWritable(link)) {
        DISKLIB_LOG(logError, "LINK  ", "Cannot shrink read-only disk.");
        return Finish(done, doneData, DISKLIB_RDONLY);
    }
    uint64_t work = 0;
    DiskLinkGetWorkNeeded(EXTENT_WORK_SHRINK, link, hasParent, mode, &work);
    // The total is the whole capacity, and each extent answers for its own bytes: for extents of
    // 1000 and 3000 sectors, the operation is over when the shares of both are in.
    Maintenance* state = StartMaintenance(link->capacity * DISKLIB_SECTOR_SIZE, work, progress,
                                          progressData, done, doneData);
    DiskLibProgressRecord* record = state->progress.get();
    for (Extent *extent = link->extents, *next; extent != nullptr; extent = next) {
        next = extent->next;  // the record may be over, and the link closed, after the last one
        const uint64_t bytes = BytesOf(extent);
        const DiskLibError error = extent->interface->Shrink(extent, &state->record, record,
                                                             hasParent, mode, alternateDirectory);
        // With DISKLIB_ASYNC the extent reports its share itself. For any other answer, success
        // included, it has to be done here, or the total would never be reached and the callback
        // never run.
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(&state->record, bytes, error);
        }
    }
    return DISKLIB_ASYNC;
}

DiskLibError DiskLinkDefragment(DiskLink* link, DiskLibProgressRecord* progress,
                                DiskLibCompletionCB done, void* doneData,
                                const char* alternateDirectory) {
    if (!IsWritable(link)) {
        DISKLIB_LOG(logInfo, "LINK  ", "Link is read-only.");
        // A disk that can't be written has nothing to defragment, so this counts as success, where
        // a shrink is refused.
        return Finish(done, doneData, DISKLIB_SUCCESS);
    }
    // The progress record is the caller's and goes straight to the extents, so the state gets an
    // empty one. The caller has to keep its record until the callback has run.
    Maintenance* state =
        StartMaintenance(link->capacity * DISKLIB_SECTOR_SIZE, 0, nullptr, nullptr, done, doneData);
    for (Extent *extent = link->extents, *next; extent != nullptr; extent = next) {
        // Read in advance for the same reason as in DiskLinkShrink: the last share may end the
        // operation and with it the link.
        next = extent->next;
        const uint64_t bytes = BytesOf(extent);
        const DiskLibError error =
            extent->interface->Defragment(extent, &state->record, progress, alternateDirectory);
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(&state->record, bytes, error);
        }
    }
    return DISKLIB_ASYNC;
}

namespace {

// An extent's answer to a cancelled shrink carries no bytes: its own record turns it into one share
// of the record for all.
struct CancelShare {
    DiskLinkCompletionRecord record;
    // Not owned: the state for all frees itself once the last share is in.
    Maintenance* all;
};

// Runs once per extent, through the extent's own record or by a direct call. The update may free
// the state behind all, so it has to be the last use of it; the share itself goes at the end of
// the scope.
void ShareDone(void* data, DiskLibError error) {
    const std::unique_ptr<CancelShare> share(static_cast<CancelShare*>(data));
    DiskLinkCompletionRecordUpdate(&share->all->record, 1, error);
}

}  // namespace

DiskLibError DiskLinkShrinkCancel(DiskLink* link, DiskLibCompletionCB done, void* doneData) {
    // Three extents make 4 shares. The extra one keeps the total from being reached while the walk
    // is still going, so the state and the links between extents remain usable even if all extents
    // answer at once.
    uint64_t shares = 1;  // for the walk itself
    for (const Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        shares++;
    }
    Maintenance* state = StartMaintenance(shares, 0, nullptr, nullptr, done, doneData);
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        auto* share = new CancelShare();
        share->all = state;
        DiskLinkCompletionRecordInit(&share->record, 0, ShareDone, share);
        const DiskLibError error = extent->interface->ShrinkCancel(extent, &share->record);
        if (error != DISKLIB_ASYNC) {
            if (!DiskLibOk(error)) {
                DISKLIB_LOG(logError, "LINK  ", "Failed to cancel shrink: %s",
                            DiskLib_Err2String(error));
            }
            // An extent that answers at once won't use its record, so the share is reported and
            // freed directly.
            ShareDone(share, error);
        }
    }
    // Hands in the walk's own share. If the extents are done already, this runs the callback and
    // frees the state, so nothing may use either afterwards.
    DiskLinkCompletionRecordUpdate(&state->record, 1, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

DiskLibError DiskLinkUnmap(DiskLink* link, uint64_t start, uint64_t count,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB done, void* doneData) {
    // Unlike in DiskLinkShrink, a read-only link or a bad range is returned directly and the
    // callback isn't called; an empty range does go through the callback.
    if (!IsWritable(link)) {
        DISKLIB_LOG(logError, "LINK  ", "Cannot unmap read-only disk.");
        return DISKLIB_RDONLY;
    }
    if (count == 0) {
        return Finish(done, doneData, DISKLIB_SUCCESS);
    }
    // Compares with what is left after start, so that a huge count can't overflow: with a capacity
    // of 100, start 90 and count 20, 20 is more than the 10 left. It also makes the sum for end
    // below fit.
    if (start >= link->capacity || count > link->capacity - start) {
        DISKLIB_LOG(logError, "LINK  ", "Cannot unmap beyond disk size.");
        return DISKLIB_INVAL;
    }
    uint64_t work = 0;
    DiskLinkGetWorkNeeded(EXTENT_WORK_UNMAP, link, start, count, &work);
    Maintenance* state =
        StartMaintenance(count * DISKLIB_SECTOR_SIZE, work, progress, progressData, done, doneData);
    DiskLibProgressRecord* record = state->progress.get();
    const uint64_t end = start + count;
    for (Extent *extent = link->extents, *next; extent != nullptr; extent = next) {
        next = extent->next;
        const uint64_t extentStart = extent->params.startSector;
        // Cuts the range to the extent. For extents at sectors 0 to 99 and 100 to 299, a start of
        // 80 and a count of 50 give 20 sectors at offset 80 in the first and 30 at offset 0 in the
        // second, which add up to the 50 the record waits for. Extents outside the range have no
        // share in it.
        const uint64_t from = std::max(start, extentStart);
        const uint64_t to = std::min(end, extentStart + extent->params.size);
        if (from >= to) {
            continue;
        }
        const DiskLibError error =
            extent->interface->Unmap(extent, from - extentStart, to - from, record, &state->record);
        if (error != DISKLIB_ASYNC) {
            DISKLIB_LOG(logError, "LINK  ", "Failed to unmap extent: %s",
                        DiskLib_Err2String(error));
            DiskLinkCompletionRecordUpdate(&state->record, (to - from) * DISKLIB_SECTOR_SIZE,
                                           error);
        }
    }
    return DISKLIB_ASYNC;
}

// Bits are only ever set in chunks, never cleared, so the caller passes a cleared vector. Bit 0
// stands for the chunk that begins at start, not at the beginning of the disk.
DiskLibError DiskLinkGetAllocatedSectorChunks(DiskLink* link, uint64_t chunkSize, uint64_t start,
                                              uint64_t count, uint32_t option, uint32_t flags,
                                              void* argument, BitVector* chunks) {
    // The chunk size is a divisor further on.
    if (chunkSize == 0) {
        return DISKLIB_INVAL;
    }
    DiskLinkInfo* info = nullptr;
    DiskLibError error = DiskLinkGetInfo(link, &info);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to get disk info: %s", DiskLib_Err2String(error));
        return error;
    }
    const bool isPersistentMemory =
        info->objParams != nullptr && info->objParams->objType == OBJ_TYPE_PMEM;
    DiskLinkFreeInfo(info);

    DiskLink* parent = nullptr;
    // Bit 0 of the flags turns the comparison with a native parent off. If the parent can't be
    // opened, the error keeps the loop below from running.
    if ((flags & 1) == 0) {
        error = OpenNativeParent(link, &parent);
    }
    bool parentFirst = isPersistentMemory;
    if (parent != nullptr && !parentFirst) {
        char* clone = nullptr;
        DiskLinkDDBGet(link, "isNativeLinkedClone", &clone);
        // The mere presence of the key decides, whatever its value is; it is looked up only when
        // there is a parent to compare with.
        parentFirst = clone != nullptr;
        free(clone);
    }
    // A count that reaches past the largest number means up to the end: start 10 with a count of
    // UINT64_MAX gives UINT64_MAX, and the minimum below cuts that to each extent.
    const uint64_t end = count > UINT64_MAX - start ? UINT64_MAX : start + count;
    for (Extent* extent = link->extents; extent != nullptr && DiskLibOk(error);
         extent = extent->next) {
        const uint64_t extentStart = extent->params.startSector;
        const uint64_t from = std::max(start, extentStart);
        const uint64_t to = std::min(end, extentStart + extent->params.size);
        if (from < to) {
            // The parent's extent is found by its start sector; where there is none, null is
            // passed and the extent is asked for its allocated chunks instead.
            error = AddExtentChunks(extent, ExtentAt(parent, extentStart), parentFirst, chunkSize,
                                    start, from, to - from, option, argument, chunks);
        }
    }
    // Reached after a failure of an extent too, since the loop only stops and doesn't return;
    // otherwise the parent would stay open and locked.
    if (parent != nullptr) {
        DiskLinkClose(parent);
    }
    return error;
}

// --- Encryption

DiskLibError DiskLinkGetKeySafe(DiskLink* link, KeySafe** keySafe) {
    const DiskLinkLock lock(link);
    *keySafe = nullptr;
    if (link->descriptor->keySafe == nullptr) {
        DISKLIB_LOG(logInfo, "LINK  ", "Disk is not encrypted.");
        return DISKLIB_SUCCESS;
    }
    // The caller gets a copy of its own, which stays usable when the descriptor's key safe is
    // replaced after the lock is gone. An unencrypted disk is success with a null key safe, so
    // callers have to look at both.
    const KeySafeError error = KeySafe_Clone(link->descriptor->keySafe, keySafe);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to clone keysafe: %s",
                    KeySafeError_ToString(error));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkSetEncryptionKey(DiskLink* link, const char* keySafeText, uint32_t keyID) {
    const DiskLibError error = CheckKeyWritable(link, __func__);
    if (!DiskLibOk(error)) {
        return error;
    }
    KeySafe* keySafe = nullptr;
    // Done before the lock is taken and before the descriptor is touched, so a text that can't be
    // read changes nothing.
    const KeySafeError importError = KeySafe_Import(keySafeText, strlen(keySafeText), &keySafe);
    if (importError != KEYSAFE_ERROR_SUCCESS) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to import key safe: %s",
                    KeySafeError_ToString(importError));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, importError);
    }
    const DiskLinkLock lock(link);
    return ReplaceKeySafe(link, OwnedKeySafe(keySafe), keyID);
}

// Changes only who can open the key safe: the link's data key is exported again for the new ring
// under the same key ID, and the data on disk stays as it is.
DiskLibError DiskLinkRekey(DiskLink* link, DiskLibDataKeys* keys, KeySafeUserRing* ring) {
    DiskLibError error = CheckKeyWritable(link, __func__);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkLock lock(link);
    const Descriptor* descriptor = link->descriptor;
    if (descriptor->keySafe == nullptr) {
        Log("DISKLIB-LINK  :%s: Cannot rekey unencrypted disk '%s'.\n", __func__,
            descriptor->logName);
        return DISKLIB_NOTENCRYPTED;
    }
    // A key safe without a cipher means that the disk is encrypted but was opened without its key,
    // so there is no data key to export.
    if (descriptor->cipher == nullptr) {
        Log("DISKLIB-LINK  :%s: Have no key for disk '%s'.\n", __func__, descriptor->logName);
        return DISKLIB_NEEDKEY;
    }
    // The link's own key goes into the caller's collection, which therefore is changed by this
    // call, and the new key safe is made from the whole of it.
    DiskLibDataKeysAdd(keys, descriptor->keyID, descriptor->cipher);
    KeySafe* keySafe = nullptr;
    error = DiskLibExportEncryptionKeys(ring, keys, &keySafe);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LINK  :%s: Failed to export encryption keys for disk '%s': %s\n", __func__,
            descriptor->logName, DiskLib_Err2String(error));
        return error;
    }
    return ReplaceKeySafe(link, OwnedKeySafe(keySafe), descriptor->keyID);
}

// Concerns the encryption of the descriptor itself, not of the data: the key safe with the data
// keys isn't touched. A null ring turns the descriptor back into a normal one.
DiskLibError DiskLinkReencryptDescriptor(DiskLink* link, KeySafeUserRing* ring) {
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (descriptor->type != DESCRIPTOR_NORMAL && descriptor->type != DESCRIPTOR_ENCRYPTED) {
        Log("DISKLIB-LINK  :%s: can only reencrypt normal and encrypted descriptors.\n", __func__);
        return DISKLIB_NOTNORMAL;
    }
    KeySafe* keySafe = nullptr;
    if (ring != nullptr) {
        const DiskLibError error = DiskLibNewKeySafeFromUserRing(ring, &keySafe);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    // Follows the pattern of ReplaceKeySafe: the old key safe is kept until the write has
    // succeeded and is put back, with the old type, when it hasn't.
    OwnedKeySafe old(descriptor->descriptorKeySafe);
    const DescriptorType oldType = descriptor->type;
    descriptor->descriptorKeySafe = keySafe;
    // Type and key safe have to agree, so they are set together and restored together.
    descriptor->type = keySafe != nullptr ? DESCRIPTOR_ENCRYPTED : DESCRIPTOR_NORMAL;
    descriptor->changed = true;
    const DiskLibError error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        OwnedKeySafe failed(descriptor->descriptorKeySafe);
        descriptor->descriptorKeySafe = old.release();
        descriptor->type = oldType;
    }
    return error;
}

// --- The descriptor as a whole

DiskLibError DiskLinkSetTrackFileName(DiskLink* link, const char* path) {
    // Checked before anything is changed, since the name ends up as a value in the descriptor. A
    // null path is allowed and removes the tracking file's name.
    if (path != nullptr && !DescriptorIsValueStorable(path)) {
        return DISKLIB_INVAL;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    Owned<char> base;
    if (path != nullptr) {
        char* name = nullptr;
        // The descriptor records the name without its directory, while the link keeps the path as
        // given.
        File_GetPathName(path, nullptr, &name);
        base.reset(name);
    }
    const char* current = descriptor->changeTrackPath;
    // If either side is null the pointers are compared, which are equal only when both are null;
    // strcmp runs only on two real strings. A stored "b.trk" and a path of "/d/b.trk" count as the
    // same, and the descriptor isn't marked as changed.
    if (base == nullptr || current == nullptr ? base.get() != current
                                              : strcmp(base.get(), current) != 0) {
        free(descriptor->changeTrackPath);
        descriptor->changeTrackPath = base.release();
        descriptor->changed = true;
    }
    // The old path is freed before the new one is copied, so the argument must not be the link's
    // own trackFileName.
    free(link->trackFileName);
    link->trackFileName = path != nullptr ? UtilSafeStrdup0(path) : nullptr;
    return DescriptorWrite(descriptor, link->extents, false);
}

// Only a link with several writers can find its descriptor changed by another one, so the rest
// return at once. On failure the old descriptor stays in use.
DiskLibError DiskLinkRefreshDescriptor(DiskLink* link, KeySafeUserRing* ring) {
    if ((link->openFlags & OPEN_MULTIWRITER) == 0) {
        return DISKLIB_SUCCESS;
    }
    const DiskLinkLock lock(link);
    DiskLibOpenParam request = {};
    request.fileName = DiskLinkFileName(link);
    request.flags = link->openFlags & ~(OPEN_LOCK | OPEN_SESSION_LOCK);  // the link has the lock
    request.cryptoParams = ring;
    Descriptor* fresh = nullptr;
    const DiskLibError error = DescriptorOpen(&request, nullptr, &fresh, nullptr);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to refresh descriptor CID: %s",
                    DiskLib_Err2String(error));
        return error;
    }
    // Requests on their way look at the record, and names were lent out: both stay. So does what
    // holds the file, whichever text describes it.
    Descriptor* descriptor = link->descriptor;
    // Exchanges the contents and not the pointers, so link->descriptor keeps its address. The
    // swaps after it bring the old names, lock file and plugin back into that record.
    std::swap(*descriptor, *fresh);
    std::swap(descriptor->fileName, fresh->fileName);
    std::swap(descriptor->logName, fresh->logName);
    std::swap(descriptor->lockFile, fresh->lockFile);
    std::swap(descriptor->plugin, fresh->plugin);
    // After the exchange fresh holds the former contents, so this copies the link's earlier
    // setting back.
    descriptor->directWrite = fresh->directWrite;
    // Frees the former contents together with the names, lock file and plugin of the second
    // opening. Pointers into other parts of the old descriptor, such as its key safe, are no
    // longer valid after this.
    DescriptorFree(fresh);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkMoveDescriptor(DiskLink* link, const char* oldPath, const char* newPath) {
    const DiskLinkLock lock(link);
    // Tells the extents up to but not including end, where null means all. Returns the extent that
    // failed along with the error, so that a way back knows where to stop.
    const auto tellExtents = [&](const char* path, const Extent* end) {
        for (Extent* extent = link->extents; extent != end; extent = extent->next) {
            ExtentInfo info = {};
            info.descriptorPath = path;
            const DiskLibError error = extent->interface->SetInfo(extent, &info);
            if (!DiskLibOk(error)) {
                return std::pair(error, extent);
            }
        }
        return std::pair(DISKLIB_SUCCESS, static_cast<Extent*>(nullptr));
    };
    // The extents are told first and the descriptor is moved only when all have agreed, so a
    // refusal is found before the file has changed its place.
    auto [error, failed] = tellExtents(newPath, nullptr);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to update extent info with new descriptor '%s': %s",
                    newPath, DiskLib_Err2String(error));
    } else {
        error = DescriptorMove(link->descriptor, oldPath, newPath);
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logError, "LINK  ", "Failed to move descriptor %s: %s", oldPath,
                        DiskLib_Err2String(error));
        }
    }
    if (!DiskLibOk(error)) {
        // If the second of three extents refused, only the first is told the old path again. If
        // the move itself failed, failed is null and all of them are.
        tellExtents(oldPath, failed);
    }
    return error;
}

// A sector to resume from is worth something only for the destination it was recorded with. A
// missing, unreadable or zero value all come out as 0, which means starting from the beginning.
void DiskLinkUpdateConsolidateInfo(DiskLink* link, const char* destination) {
    const Owned<char> sector = GetValue(link, "resumeConsolidateSector");
    link->resumeConsolidateSector = sector != nullptr ? strtoull(sector.get(), nullptr, 10) : 0;
    if (link->resumeConsolidateSector == 0) {
        return;
    }
    const Owned<char> recorded = GetValue(link, "consolidateDestFileName");
    if (recorded != nullptr && strcmp(recorded.get(), destination) == 0) {
        return;
    }
    // Reset in memory before the database is written, so this run starts from the beginning even
    // if the stored value can't be cleared; that failure is only logged.
    link->resumeConsolidateSector = 0;
    const DiskLibError error = DiskLinkDDBSet(link, "resumeConsolidateSector", "0", false);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LINK  ", "Failed to clear DDB resume consolidate sector: %s",
                    DiskLib_Err2String(error));
    }
}

uint64_t DiskLinkGetResumeConsolidateSector(const DiskLink* link) {
    return link->resumeConsolidateSector;
}

// Sets the value in memory only; the one in the descriptor's database stays as it is.
void DiskLinkSetResumeConsolidateSector(DiskLink* link, uint64_t sector) {
    link->resumeConsolidateSector = sector;
}
