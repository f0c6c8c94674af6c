// Reading and writing the grains of a hosted sparse extent.
//
// RWv looks up where the data of a request is and hands each run of like grains back to the link;
// those that the extent holds come back through DoRWv, and so do writes to grains that it doesn't
// hold yet. Such a grain is written first and entered into its table afterwards, so that no table
// on disk ever names a grain whose data isn't there.
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <utility>

#include "base/iov.h"
#include "base/isZeroInt.h"
#include "base/owned.h"
#include "base/verify.h"
#include "extent/cryptoSectorIOInt.h"
#include "extent/sparseCompressionInt.h"
#include "extent/sparseInt.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// Consecutive sectors of one kind, from the start of a piece on.
struct Run {
    ExtentRun kind;
    uint32_t entry;  // of the first grain
    uint64_t numSectors;
    uint32_t numGrains;
    bool split;  // the next grain is held too, but elsewhere
};

typedef void (*ServeFn)(const std::shared_ptr<SparseExtent>& extent, const SparseRequest& request,
                        IOVector* piece);

// A piece that goes on when a table has been read.
struct TableWaiter {
    std::shared_ptr<SparseExtent> extent;
    SparseRequest request;
    IOVector* piece;
    ServeFn serve;
};

struct TableRead {
    std::shared_ptr<SparseExtent> extent;
    uint32_t gdIndex;
};

struct TokenDeleter {
    void operator()(DiskLibCmpToken* token) const {
        DiskLibFreeCmpToken(token);
    }
};

// Grains on their way to a place that no table names yet.
struct GrainWrite {
    std::shared_ptr<SparseExtent> extent;
    SparseRequest request;
    IOVector* piece;
    std::list<SparseBusySpan>::iterator busy;
    uint32_t gdIndex;  // its table is pinned
    uint32_t gtIndex;
    Owned<char> fill;  // the grains as they were, where the piece leaves them so; NULL for zeros
    DiskLinkCompletionRecord step;  // of the work that has to be over before the next step
    uint64_t place;                 // on disk, in sectors, like the next two
    uint64_t numSectors;
    uint64_t reserved;  // where the room that was taken for it begins
    uint64_t oldPlace;  // of a compressed grain that is written anew, else 0
    uint64_t oldSectors;
    bool wasSynced;                                       // what the old place holds
    std::unique_ptr<DiskLibCmpToken, TokenDeleter> copy;  // for its old place
};

void Perform(const std::shared_ptr<SparseExtent>& extent, const SparseRequest& request,
             IOVector* piece);

uint64_t GrainStart(const SparseExtent* extent, uint64_t sector) {
    return sector & ~(extent->layout.grainSize - 1);
}

uint64_t SectorsToTableEnd(const SparseExtent* extent, uint64_t sector) {
    const uint64_t coverage = extent->layout.grainSize * extent->layout.numGTEsPerGT;
    return coverage - (sector & (coverage - 1));
}

// The first sectors of a piece, which is NULL when nothing is left.
IOVector* Take(IOVector** piece, uint64_t numSectors) {
    return numSectors >= (*piece)->numSectors ? std::exchange(*piece, nullptr)
                                              : IOV_Split(*piece, numSectors, sectorSize);
}

void Finish(const SparseRequest& request, IOVector* piece, DiskLibError error) {
    const uint64_t bytes = piece->numBytes;
    IOV_Free(piece);
    DiskLinkCompletionRecordUpdate(request.record, bytes, error);
}

ExtentRun KindOf(uint32_t entry) {
    return entry == SPARSE_GTE_ABSENT ? EXTENT_RUN_ABSENT
           : entry == SPARSE_GTE_ZERO ? EXTENT_RUN_ZERO
                                      : EXTENT_RUN_HELD;
}

Run Measure(const SparseExtent* extent, const uint32_t* table, const IOVector* piece) {
    const SparseLayout& layout = extent->layout;
    const uint32_t first = SparseUtil_GetGTIndex(piece->startSector, &layout);
    const uint32_t entry = table[first];
    Run run = {
        .kind = KindOf(entry),
        .entry = entry,
        .numSectors = layout.grainSize - (piece->startSector & (layout.grainSize - 1)),
        .numGrains = 1,
        .split = false,
    };
    // How much room a compressed grain takes differs, so its neighbour is never where it seems.
    const uint32_t maxGrains =
        extent->compressor != nullptr
            ? 1
            : std::min(diskLibMiscOptions.maxMergedGrains, layout.numGTEsPerGT - first);
    const uint64_t step = run.kind == EXTENT_RUN_HELD ? layout.grainSize : 0;
    while (run.numSectors < piece->numSectors && run.numGrains < maxGrains) {
        const uint32_t next = table[first + run.numGrains];
        if (next != entry + run.numGrains * step) {
            run.split = run.kind == EXTENT_RUN_HELD && KindOf(next) == EXTENT_RUN_HELD;
            break;
        }
        run.numGrains++;
        run.numSectors += layout.grainSize;
    }
    run.numSectors = std::min(run.numSectors, piece->numSectors);
    return run;
}

// --- Tables

void GoOn(void* clientData, uint32_t gdIndex, DiskLibError error) {
    const std::unique_ptr<TableWaiter> waiter(static_cast<TableWaiter*>(clientData));
    if (DiskLibOk(error)) {
        waiter->serve(waiter->extent, waiter->request, waiter->piece);
    } else {
        Log("DISKLIB-SPARSE: \"%s\" : failed to load GT cache entry %d.\n",
            waiter->extent->path.c_str(), gdIndex);
        Finish(waiter->request, waiter->piece, error);
    }
    SparseExtentUnpark(waiter->extent.get(), 1);
}

void TableReadDone(void* clientData, uint32_t, uint64_t bytes, ObjLibError objError) {
    const std::unique_ptr<TableRead> read(static_cast<TableRead*>(clientData));
    SparseExtent* extent = read->extent.get();
    if (objError == OBJLIB_SUCCESS && bytes < extent->layout.gtSectors * sectorSize) {
        objError = OBJLIB_READ_EOF;
    }
    std::unique_lock lock(extent->lock);
    GTCacheLoaded(extent->gt, read->gdIndex, DiskLib_MakeErrorFromObj(objError), lock);
}

// Lets a piece wait for a table that isn't usable, and has the table read unless it is already on
// its way. Releases the lock.
void WaitForTable(const std::shared_ptr<SparseExtent>& extent, uint32_t gdIndex,
                  const SparseRequest& request, IOVector* piece, ServeFn serve,
                  std::unique_lock<std::mutex>& lock) {
    GTCacheNotifyRequest(extent->gt, gdIndex, GoOn, new TableWaiter{extent, request, piece, serve});
    extent->parked++;
    if (GTCacheGTIsCached(extent->gt, gdIndex)) {
        lock.unlock();
        return;
    }
    const uint64_t sector = GDCacheGetGDE(extent->gd, gdIndex);
    const size_t bytes = extent->layout.gtSectors * sectorSize;
    const struct iovec entry = {GTCacheAllocateSlot(extent->gt, gdIndex), bytes};
    lock.unlock();
    Log_Level(logEverything, "DISKLIB-SPARSE: \"%s\" : loading GT #%d located at offset %lu\n",
              extent->path.c_str(), gdIndex, sector);
    auto* read = new TableRead{extent, gdIndex};
    const ObjIORequest io = {
        .entries = &entry,
        .count = 1,
        .write = 0,
        .offset = sector * sectorSize,
        .length = bytes,
        .completion = TableReadDone,
        .clientData = read,
    };
    const ObjLibError error = ObjLib_Queue(extent->handle, &io);
    if (error != OBJLIB_QUEUED) {
        TableReadDone(read, 0, bytes, error);
    }
}

// The variant of the hypervisor's volumes has room ahead of need, and says in its header where that
// begins.
bool GrowGarn(SparseExtent* extent, uint64_t end) {
    constexpr uint64_t stepBytes = 32768 * sectorSize;
    const uint64_t endBytes = end * sectorSize;
    if (endBytes > extent->fileSize) {
        const uint64_t steps = (endBytes - extent->fileSize + stepBytes - 1) / stepBytes;
        const uint64_t size = extent->fileSize + steps * stepBytes;
        if (ObjLib_Truncate(extent->handle, size, 0) != OBJLIB_SUCCESS) {
            return false;
        }
        extent->fileSize = size;
    }
    extent->headerDirty = true;
    return true;
}

// Room at the end of the file, from `minimum` on; 0 when no table entry could name it. The lock is
// held.
uint64_t Reserve(SparseExtent* extent, uint64_t numSectors, bool grains, uint64_t minimum) {
    const uint64_t grainSize = extent->layout.grainSize;
    uint64_t start = std::max(extent->endOfFile, minimum);
    if (grains && extent->header != nullptr && extent->compressor == nullptr) {
        start = (start + grainSize - 1) & ~(grainSize - 1);
    }
    if (start + numSectors - 1 > SPARSE_MAX_SECTOR) {
        return 0;
    }
    if (extent->isGarn && !GrowGarn(extent, start + numSectors)) {
        return 0;
    }
    SparseUtil_SetUnclean(extent);
    extent->endOfFile = start + numSectors;
    extent->markerDue = extent->HasFlag(SPARSE_FLAG_MARKERS);
    return start;
}

// Gives back room in which nothing was written. Room that isn't the last stays unused.
void GiveBack(SparseExtent* extent, uint64_t start, uint64_t end) {
    extent->cutDue = !extent->isGarn;
    extent->unused.push_back({start, end});
    const auto IsLast = [=](const auto& room) { return room.second == extent->endOfFile; };
    for (auto last = std::ranges::find_if(extent->unused, IsLast); last != extent->unused.end();
         last = std::ranges::find_if(extent->unused, IsLast)) {
        extent->endOfFile = last->first;
        extent->unused.erase(last);
    }
}

// For files whose tables are made when they are needed. That is rare and short, so it is done under
// the lock.
DiskLibError CreateTable(SparseExtent* extent, uint32_t gdIndex) {
    Log_Level(logDetail, "DISKLIB-SPARSE: Creating GT #%d.\n", gdIndex);
    const uint32_t gtSectors = extent->layout.gtSectors;
    const uint64_t sector = Reserve(extent, gtSectors, false, 0);
    if (sector == 0) {
        return DISKLIB_NOSPACE;
    }
    uint32_t* table = GTCacheAllocateSlot(extent->gt, gdIndex);
    DiskLibError error = SparseUtil_RWGT(extent, true, sector, 1, table);
    if (DiskLibOk(error)) {  // a directory that names a table which isn't there can't be mended
        error = DiskLib_MakeErrorFromObj(ObjLib_Sync(extent->handle));
    }
    if (DiskLibOk(error)) {
        GDCacheSetGDE(extent->gd, gdIndex, static_cast<uint32_t>(sector));
        error = SparseUtil_RWGD(extent, true, false, extent->gd->entries);
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : failed to create GT #%d.\n", extent->path.c_str(), gdIndex);
        GDCacheSetGDE(extent->gd, gdIndex, 0);
        GTCacheRemoveSlot(extent->gt, gdIndex);
        GiveBack(extent, sector, sector + gtSectors);
        return error;
    }
    GTCacheSetValid(extent->gt, gdIndex);
    GTCacheGTUnpin(extent->gt, gdIndex);
    Log_Level(logDetail, "DISKLIB-SPARSE: \"%s\" : GT #%d created\n", extent->path.c_str(),
              gdIndex);
    return DISKLIB_SUCCESS;
}

// --- New grains

std::vector<SparseBusySpan::Waiter> EndBusy(GrainWrite* write) {
    SparseExtent* extent = write->extent.get();
    Log_Level(logEverything, "DISKLIB-SPARSE:### setting grains cool at: %lu %lu\n",
              write->busy->firstSector, write->busy->numSectors);
    std::vector<SparseBusySpan::Waiter> waiters = std::move(write->busy->waiters);
    extent->busy.erase(write->busy);
    GTCacheGTUnpin(extent->gt, write->gdIndex);
    return waiters;
}

void Resume(const std::shared_ptr<SparseExtent>& extent,
            const std::vector<SparseBusySpan::Waiter>& waiters) {
    for (const SparseBusySpan::Waiter& waiter : waiters) {
        SparseExtentRunSoon([=] {
            Perform(extent, waiter.request, waiter.piece);
            SparseExtentUnpark(extent.get(), 1);
        });
    }
}

void Complete(GrainWrite* done, DiskLibError error) {
    const std::unique_ptr<GrainWrite> write(done);
    std::unique_lock lock(write->extent->lock);
    const std::vector<SparseBusySpan::Waiter> waiters = EndBusy(done);
    lock.unlock();
    Finish(write->request, write->piece, error);
    Resume(write->extent, waiters);
}

// Enters the grains into their table. The request completes when that is on disk as well.
void Enter(GrainWrite* done, uint32_t entry, uint64_t step) {
    const std::unique_ptr<GrainWrite> write(done);
    SparseExtent* extent = write->extent.get();
    std::unique_lock lock(extent->lock);
    uint32_t* table = GTCacheGetPtrToGT(extent->gt, write->gdIndex);
    const uint64_t numGrains = write->busy->numSectors >> extent->layout.grainShift;
    for (uint64_t i = 0; i < numGrains; i++) {
        table[write->gtIndex + i] = static_cast<uint32_t>(entry + i * step);
    }
    const std::vector<SparseBusySpan::Waiter> waiters = EndBusy(done);
    const uint64_t bytes = write->piece->numBytes;
    IOV_Free(write->piece);
    SparseExtentWriteGT(extent, write->gdIndex, false, write->request.record, bytes, lock);
    Resume(write->extent, waiters);
}

// Points the entry of a compressed grain that was written anew to one of its two places. `next` is
// called when that is on disk.
void EnterRewritten(GrainWrite* write, uint64_t place, DiskLibCompletionCB next) {
    SparseExtent* extent = write->extent.get();
    DiskLinkCompletionRecordInit(&write->step, 1, next, write);
    std::unique_lock lock(extent->lock);
    GTCacheSetGTE(extent->gt, write->gdIndex, write->gtIndex, static_cast<uint32_t>(place));
    SparseExtentWriteGT(extent, write->gdIndex, true, &write->step, 1, lock);
}

// Each step of writing a grain anew relies on the one before it. That matters to a crash only when
// some of the grain was synced: then it must be on storage in one of its places at any time.
DiskLibError SyncStep(const GrainWrite* write) {
    return write->wasSynced ? DiskLib_MakeErrorFromObj(ObjLib_Sync(write->extent->handle))
                            : DISKLIB_SUCCESS;
}

bool IsLast(const GrainWrite* write) {
    return write->extent->endOfFile == write->place + write->numSectors;
}

// The grain is back where it was, so the file can end behind it. If the table couldn't be written,
// it stays in the other place, where it is as good.
void MovedBack(void* clientData, DiskLibError error) {
    auto* write = static_cast<GrainWrite*>(clientData);
    SparseExtent* extent = write->extent.get();
    const bool stored = DiskLibOk(error) && DiskLibOk(SyncStep(write));
    std::unique_lock lock(extent->lock);
    if (!DiskLibOk(error)) {
        GTCacheSetGTE(extent->gt, write->gdIndex, write->gtIndex,
                      static_cast<uint32_t>(write->place));
    } else if (stored && IsLast(write)) {
        extent->endOfFile = write->oldPlace + write->numSectors;
        extent->syncedEnd = std::min(extent->syncedEnd, extent->endOfFile);
        // At once: file systems take more care of data that a file grows by.
        extent->cutDue =
            ObjLib_Truncate(extent->handle, extent->endOfFile * sectorSize, 0) != OBJLIB_SUCCESS;
    }
    lock.unlock();
    Complete(write, DISKLIB_SUCCESS);
}

void OldPlaceWritten(void* clientData, uint32_t, uint64_t bytes, ObjLibError) {
    auto* write = static_cast<GrainWrite*>(clientData);
    if (bytes != 0 && DiskLibOk(SyncStep(write))) {
        EnterRewritten(write, write->oldPlace, MovedBack);
    } else {
        Complete(write, DISKLIB_SUCCESS);  // it is safe where it is, and only takes more room
    }
}

// The entry names the new place now, so the old one may be written to.
void Rewritten(void* clientData, DiskLibError error) {
    auto* write = static_cast<GrainWrite*>(clientData);
    SparseExtent* extent = write->extent.get();
    if (DiskLibOk(error)) {
        error = SyncStep(write);
    }
    std::unique_lock lock(extent->lock);
    if (write->wasSynced) {  // also if it stays here
        extent->syncedEnd = extent->endOfFile;
    }
    const bool last = IsLast(write);
    lock.unlock();
    if (DiskLibOk(error) && last) {
        DiskLibCommitCompressedWrite(write->copy.release(), extent->handle, write->oldPlace,
                                     OldPlaceWritten, write);
    } else {
        Complete(write, error);
    }
}

void AppendDone(void* clientData, uint32_t, uint64_t bytes, ObjLibError objError) {
    auto* write = static_cast<GrainWrite*>(clientData);
    SparseExtent* extent = write->extent.get();
    if (objError == OBJLIB_SUCCESS && bytes < write->busy->numSectors * sectorSize) {
        objError = OBJLIB_WRITE_EOF;
    }
    if (objError == OBJLIB_SUCCESS && write->wasSynced) {
        objError = ObjLib_Sync(extent->handle);
    }
    if (objError != OBJLIB_SUCCESS) {
        Log("DISKLIB-SPARSE: \"%s\" : failed to grow disk: %s (%lx).\n", extent->path.c_str(),
            ObjLib_Err2String(objError), objError);
        {
            const std::lock_guard lock(extent->lock);
            GiveBack(extent, write->reserved, write->place + write->numSectors);
        }
        Complete(write, DiskLib_MakeErrorFromObj(objError));
    } else if (write->oldPlace != 0) {
        EnterRewritten(write, write->place, Rewritten);
    } else {
        Enter(write, static_cast<uint32_t>(write->place), extent->layout.grainSize);
    }
}

void AddZeros(std::vector<struct iovec>* entries, uint64_t bytes) {
    while (bytes > 0) {
        const uint64_t length = std::min<uint64_t>(bytes, diskLibZeroBufferSize);
        entries->push_back({const_cast<void*>(diskLibZeroBuffer), length});
        bytes -= length;
    }
}

bool IsInZeroBuffer(const struct iovec& entry) {
    const auto* start = static_cast<const char*>(diskLibZeroBuffer);
    const auto* address = static_cast<const char*>(entry.iov_base);
    return address >= start && address < start + diskLibZeroBufferSize;
}

void Append(GrainWrite* write) {
    SparseExtent* extent = write->extent.get();
    const IOVector* piece = write->piece;
    const uint64_t firstSector = write->busy->firstSector;
    const uint64_t head = (piece->startSector - firstSector) * sectorSize;
    const uint64_t dataEnd = head + piece->numBytes;
    const uint64_t total = write->busy->numSectors * sectorSize;
    std::vector<struct iovec> entries;
    entries.reserve(piece->numEntries + 2);
    if (write->fill == nullptr) {
        AddZeros(&entries, head);
    } else if (head > 0) {
        entries.push_back({write->fill.get(), head});
    }
    entries.insert(entries.end(), piece->entries, piece->entries + piece->numEntries);
    if (write->fill == nullptr) {
        AddZeros(&entries, total - dataEnd);
    } else if (dataEnd < total) {
        entries.push_back({write->fill.get() + dataEnd, total - dataEnd});
    }

    if (extent->HasFlag(SPARSE_FLAG_ZERO_GRAINS) && write->oldPlace == 0 &&
        std::all_of(piece->entries, piece->entries + piece->numEntries, IsInZeroBuffer) &&
        (write->fill == nullptr || (IsZero(write->fill.get(), head) &&
                                    IsZero(write->fill.get() + dataEnd, total - dataEnd)))) {
        Enter(write, SPARSE_GTE_ZERO, 0);
        return;
    }

    const uint64_t linkSector = extent->params.startSector + firstSector;
    const auto count = static_cast<uint32_t>(entries.size());
    DiskLibCmpToken* token = nullptr;
    write->numSectors = write->busy->numSectors;
    if (extent->compressor != nullptr) {
        DiskLibPrepareCompressedWrite(extent->compressor, extent->cipher, linkSector,
                                      entries.data(), count, extent->layout.grainSize,
                                      extent->HasFlag(SPARSE_FLAG_MARKERS), &write->numSectors,
                                      &token);
    }
    {
        const std::lock_guard lock(extent->lock);
        // A grain that is written anew must not touch its old form, nor where it will end up.
        const uint64_t minimum = write->oldPlace == 0 ? 0 : write->oldPlace + write->numSectors;
        write->reserved = extent->endOfFile;
        write->place = Reserve(extent, write->numSectors, true, minimum);
    }
    if (write->place == 0) {
        DiskLibFreeCmpToken(token);
        Complete(write, DISKLIB_NOSPACE);
        return;
    }
    if (token != nullptr) {
        if (write->oldPlace != 0) {
            write->copy.reset(DiskLibCopyCmpToken(token));
        }
        DiskLibCommitCompressedWrite(token, extent->handle, write->place, AppendDone, write);
        return;
    }
    const ObjLibError error =
        CryptoSectorCipherCtxRWv(extent->cipher, extent->handle, entries.data(), count, true,
                                 write->place * sectorSize, total, AppendDone, write, linkSector);
    if (error != OBJLIB_QUEUED) {
        AppendDone(write, 0, total, error);
    }
}

void FillDone(void* clientData, DiskLibError error) {
    auto* write = static_cast<GrainWrite*>(clientData);
    if (DiskLibOk(error)) {
        Append(write);
        return;
    }
    Warning("DISKLIB-SPARSE: Failed to read grain from parent: %s (%d)\n",
            DiskLib_Err2String(error), error);
    Complete(write, error);
}

// Reads what the parent has for the part of the grains that the piece leaves as it is, then goes on
// with Append. Where there is no parent, or it ends, they are zeros.
void FillFromParent(GrainWrite* write) {
    const SparseBusySpan& span = *write->busy;
    const IOVector* piece = write->piece;
    const DiskLink* link = write->request.link;
    DiskLink* parent = link == nullptr ? nullptr : link->parent;
    const uint64_t linkSector = write->extent->params.startSector + span.firstSector;
    const uint64_t held = parent == nullptr || parent->capacity <= linkSector
                              ? 0
                              : std::min(parent->capacity - linkSector, span.numSectors);
    const uint64_t head = std::min(piece->startSector - span.firstSector, held);
    const uint64_t tail =
        std::min(piece->startSector - span.firstSector + piece->numBytes / sectorSize, held);
    if (head == 0 && tail == held) {
        Append(write);
        return;
    }
    write->fill = SparseNewBlock(span.numSectors * sectorSize);
    memset(write->fill.get() + held * sectorSize, 0, (span.numSectors - held) * sectorSize);

    // A short piece in the middle costs less to read than a second request.
    struct {
        uint64_t start;
        uint64_t end;
    } parts[2] = {{0, head}, {tail, held}};
    if (head != 0 && tail != held && tail - head < diskLibMiscOptions.sparseAllocThreshold) {
        parts[0].end = held;
        parts[1].start = held;
    }
    const uint64_t total = parts[0].end + parts[1].end - parts[1].start;
    DiskLinkCompletionRecordInit(&write->step, total * sectorSize, FillDone, write);
    char* const fill = write->fill.get();
    DiskChain* const chain = write->request.chain;
    for (const auto& part : parts) {
        if (part.start == part.end) {
            continue;
        }
        IOVector vector;
        struct iovec entry;
        IOV_MakeSingleIOV(&vector, &entry, linkSector + part.start, part.end - part.start,
                          sectorSize, fill + part.start * sectorSize, true);
        DiskLinkRWv(parent, chain, &vector, &write->step, nullptr, 0);
    }
}

// Whether nothing that is in use follows the grain in the file. A crash can leave other things
// there, which goes unnoticed until a grain is to grow into their room: then the tables tell, once.
bool EndsFile(const GrainWrite* write) {
    SparseExtent* extent = write->extent.get();
    const uint64_t end = write->oldPlace + write->oldSectors;
    std::unique_lock lock(extent->lock);
    const uint64_t endOfFile = extent->endOfFile;
    if (end == endOfFile) {
        return true;
    }
    if (extent->tailChecked || extent->busy.size() > 1) {
        return false;
    }
    lock.unlock();
    uint32_t last = 0;
    const DiskLibError error = SparseUtil_IterateAllGTEs(
        extent, false,
        [](SparseExtent*, uint32_t, uint32_t gtIndex, const uint32_t* table, void* clientData) {
            auto* highest = static_cast<uint32_t*>(clientData);
            *highest = std::max(*highest, table[gtIndex]);
        },
        &last);
    lock.lock();
    if (!DiskLibOk(error) || extent->endOfFile != endOfFile || extent->busy.size() > 1) {
        return false;
    }
    extent->tailChecked = true;
    const uint32_t* tables = extent->gd->entries;
    if (last != write->oldPlace || extent->layout.gdOffset > last ||
        std::any_of(tables, tables + extent->gd->numEntries,
                    [=](uint32_t table) { return table > last; })) {
        return false;
    }
    extent->endOfFile = end;
    extent->cutDue = true;
    return true;
}

void OldGrainRead(void* clientData, uint32_t, uint64_t, ObjLibError objError) {
    auto* write = static_cast<GrainWrite*>(clientData);
    if (objError != OBJLIB_SUCCESS) {
        Complete(write, DiskLib_MakeErrorFromObj(objError));
    } else if (EndsFile(write)) {
        Append(write);
    } else {
        Log("DISKLIB-SPARSE: \"%s\" : can't RMW interior of compressed sparse disk.\n",
            write->extent->path.c_str());
        Complete(write, DISKLIB_RDONLY);
    }
}

// Reads some of a compressed grain: `bytes` from `sector` on.
void ReadCompressed(const SparseExtent* extent, uint64_t place, uint64_t endOfFile, uint64_t sector,
                    const struct iovec* entries, uint32_t count, size_t bytes,
                    uint64_t* storedSectors, ObjCompletionFn completion, void* clientData) {
    const uint64_t grain = GrainStart(extent, sector);
    const SparseCompressedRead read = {
        .compressor = extent->compressor,
        .cipher = extent->cipher,
        .handle = extent->handle,
        .entries = entries,
        .count = count,
        .sector = place,
        .grainSectors = extent->layout.grainSize,
        .endOfFile = endOfFile,
        .storedSectors = storedSectors,
        .skip = (sector - grain) * sectorSize,
        .wanted = bytes,
        .completion = completion,
        .clientData = clientData,
        .sectorNumber = extent->params.startSector + grain,
        .markers = extent->HasFlag(SPARSE_FLAG_MARKERS),
    };
    DiskLibCompressedRead(&read);
}

// Writes a part of a compressed grain, which works for the last one in the file alone. The grain is
// written behind its old form first, and then in its place: at any time the table names a whole
// one.
void Rewrite(GrainWrite* write, uint64_t endOfFile) {
    const SparseExtent* extent = write->extent.get();
    const size_t bytes = extent->layout.grainSize * sectorSize;
    write->fill = SparseNewBlock(bytes);
    const struct iovec entry = {write->fill.get(), bytes};
    ReadCompressed(extent, write->oldPlace, endOfFile, write->busy->firstSector, &entry, 1, bytes,
                   &write->oldSectors, OldGrainRead, write);
}

// Starts writing a run to new grains. Releases the lock.
void WriteNew(const std::shared_ptr<SparseExtent>& extent, const SparseRequest& request,
              IOVector* piece, const Run& run, uint32_t gdIndex,
              std::unique_lock<std::mutex>& lock) {
    const SparseLayout& layout = extent->layout;
    auto* write = new GrainWrite{
        .extent = extent,
        .request = request,
        .piece = piece,
        .busy = extent->busy.insert(extent->busy.end(),
                                    {.firstSector = GrainStart(extent.get(), piece->startSector),
                                     .numSectors = uint64_t{run.numGrains} * layout.grainSize,
                                     .waiters = {}}),
        .gdIndex = gdIndex,
        .gtIndex = SparseUtil_GetGTIndex(piece->startSector, &layout),
        .fill = nullptr,
        .step = {},
        .place = 0,
        .numSectors = 0,
        .reserved = 0,
        .oldPlace = run.kind == EXTENT_RUN_HELD ? run.entry : 0,
        .oldSectors = 0,
        .wasSynced = run.kind == EXTENT_RUN_HELD && run.entry < extent->syncedEnd,
        .copy = nullptr,
    };
    Log_Level(logEverything, "DISKLIB-SPARSE:### setting grains busy at: %lu %lu\n",
              write->busy->firstSector, write->busy->numSectors);
    GTCacheGTPin(extent->gt, gdIndex);
    const uint64_t endOfFile = extent->endOfFile;
    lock.unlock();
    if (run.kind == EXTENT_RUN_HELD) {
        Rewrite(write, endOfFile);
    } else if (run.kind == EXTENT_RUN_ABSENT) {
        FillFromParent(write);
    } else {
        Append(write);
    }
}

// --- Runs

// Whether the run lies where grains may be: a damaged table must not lead a write elsewhere.
bool IsInPlace(const SparseExtent* extent, const Run& run, uint64_t sector) {
    return sector >= extent->layout.overHead && sector < extent->endOfFile &&
           run.numSectors <= extent->endOfFile - sector;
}

uint64_t PlaceOf(const SparseExtent* extent, const IOVector* piece, const Run& run) {
    return run.entry + (piece->startSector & (extent->layout.grainSize - 1));
}

// Reads or writes grains in their place. The piece stays the caller's.
void Transfer(const SparseExtent* extent, const IOVector* piece, uint64_t sector,
              DiskLinkCompletionRecord* record) {
    DiskLinkCompletionRecord::QueueParam* share =
        DiskLinkAllocSafeQueueParam(record, piece->numBytes);
    const uint64_t bytes = piece->numBytes;
    const ObjLibError error =
        CryptoSectorCipherCtxRWv(extent->cipher, extent->handle, piece->entries, piece->numEntries,
                                 !piece->read, sector * sectorSize, bytes, DiskLinkSafeQueueDone,
                                 share, extent->params.startSector + piece->startSector);
    if (error != OBJLIB_QUEUED) {
        DiskLinkSafeQueueDone(share, 0, bytes, error);
    }
}

SparseBusySpan* FindBusy(SparseExtent* extent, const IOVector* piece) {
    const uint64_t first = GrainStart(extent, piece->startSector);
    const uint64_t end = piece->startSector + piece->numSectors;
    for (SparseBusySpan& span : extent->busy) {
        if (first < span.firstSector + span.numSectors && end > span.firstSector) {
            return &span;
        }
    }
    return nullptr;
}

// A request to write zeros may come without any.
bool HasData(const IOVector* piece) {
    return piece->entries[0].iov_len != 0 ||
           reinterpret_cast<uintptr_t>(piece->entries[0].iov_base) != iovNoData;
}

// The same piece with entries that hold its zeros.
IOVector* AddData(IOVector* piece) {
    std::vector<struct iovec> entries;
    AddZeros(&entries, piece->numBytes);
    IOVector* zeros = IOV_Allocate(static_cast<uint32_t>(entries.size()));
    std::ranges::copy(entries, zeros->entries);
    zeros->startSector = piece->startSector;
    zeros->numSectors = piece->numSectors;
    zeros->numBytes = piece->numBytes;
    zeros->read = false;
    IOV_Free(piece);
    return zeros;
}

// Serves a piece run by run and frees it.
void Perform(const std::shared_ptr<SparseExtent>& extent, const SparseRequest& request,
             IOVector* piece) {
    const SparseLayout& layout = extent->layout;
    if (!piece->read && !HasData(piece)) {
        piece = AddData(piece);
    }
    while (piece != nullptr) {
        const uint32_t gdIndex = SparseUtil_GetGDIndex(piece->startSector, &layout);
        const uint64_t toTableEnd = SectorsToTableEnd(extent.get(), piece->startSector);
        std::unique_lock lock(extent->lock);
        if (extent->gt == nullptr || gdIndex >= layout.numGDEs) {
            lock.unlock();
            Finish(request, piece, DISKLIB_INVAL);
            return;
        }
        if (!GDCacheGTExists(extent->gd, gdIndex) && !piece->read) {
            const DiskLibError error = CreateTable(extent.get(), gdIndex);
            if (!DiskLibOk(error)) {
                lock.unlock();
                Finish(request, Take(&piece, toTableEnd), error);
                continue;
            }
        }
        const uint32_t* table = nullptr;
        if (GDCacheGTExists(extent->gd, gdIndex)) {
            table = GTCacheFindGT(extent->gt, gdIndex);
            if (table == nullptr) {
                WaitForTable(extent, gdIndex, request, Take(&piece, toTableEnd), Perform, lock);
                continue;
            }
        }
        const Run run = table == nullptr ? Run{.kind = EXTENT_RUN_ABSENT, .numSectors = toTableEnd}
                                         : Measure(extent.get(), table, piece);
        IOVector* part = Take(&piece, run.numSectors);
        if (SparseBusySpan* busy = FindBusy(extent.get(), part)) {
            Log_Level(logEverything, "DISKLIB-SPARSE:### adding a waiter for grains at: %lu %lu\n",
                      busy->firstSector, busy->numSectors);
            busy->waiters.push_back({request, part});
            extent->parked++;
        } else if (!part->read && (run.kind != EXTENT_RUN_HELD || extent->compressor != nullptr)) {
            WriteNew(extent, request, part, run, gdIndex, lock);
        } else if (run.kind != EXTENT_RUN_HELD) {
            lock.unlock();
            IOV_Zero(part);
            Finish(request, part, DISKLIB_SUCCESS);
        } else if (extent->compressor != nullptr) {
            const uint64_t endOfFile = extent->endOfFile;
            lock.unlock();
            ReadCompressed(extent.get(), run.entry, endOfFile, part->startSector, part->entries,
                           part->numEntries, part->numBytes, nullptr, DiskLinkSafeQueueDone,
                           DiskLinkAllocSafeQueueParam(request.record, part->numBytes));
            IOV_Free(part);
        } else {
            const uint64_t sector = PlaceOf(extent.get(), part, run);
            const bool valid = IsInPlace(extent.get(), run, sector);
            lock.unlock();
            if (valid) {
                Transfer(extent.get(), part, sector, request.record);
                IOV_Free(part);
            } else {
                Log("DISKLIB-SPARSE: \"%s\" : GT #%d points to sector %lu, where no grain can "
                    "be.\n",
                    extent->path.c_str(), gdIndex, sector);
                Finish(request, part, DISKLIB_NEEDSREPAIR);
            }
        }
    }
}

// Hands a piece back to the link run by run.
void Route(const std::shared_ptr<SparseExtent>& extent, const SparseRequest& request,
           IOVector* piece) {
    const SparseLayout& layout = extent->layout;
    const uint64_t maxSectors = diskLibMiscOptions.sparseMaxIOSectors == 0
                                    ? UINT64_MAX
                                    : diskLibMiscOptions.sparseMaxIOSectors;
    while (piece != nullptr) {
        const uint32_t gdIndex = SparseUtil_GetGDIndex(piece->startSector, &layout);
        const uint64_t toTableEnd = SectorsToTableEnd(extent.get(), piece->startSector);
        std::unique_lock lock(extent->lock);
        if (extent->gt == nullptr || gdIndex >= layout.numGDEs) {
            lock.unlock();
            Finish(request, piece, DISKLIB_INVAL);
            return;
        }
        Run run = {.kind = EXTENT_RUN_ABSENT, .numSectors = toTableEnd};
        if (GDCacheGTExists(extent->gd, gdIndex)) {
            const uint32_t* table = GTCacheFindGT(extent->gt, gdIndex);
            if (table == nullptr) {
                WaitForTable(extent, gdIndex, request, Take(&piece, toTableEnd), Route, lock);
                continue;
            }
            run = Measure(extent.get(), table, piece);
        }
        // A copy wants to see what is held too; else there is no need to ask the link.
        const bool direct = run.kind == EXTENT_RUN_HELD && request.copy == nullptr;
        const uint64_t sector = PlaceOf(extent.get(), piece, run);
        const bool simple = direct && extent->compressor == nullptr && HasData(piece) &&
                            IsInPlace(extent.get(), run, sector);
        lock.unlock();
        if (run.split) {
            request.record->numSplit++;
        } else if (run.kind == EXTENT_RUN_HELD && run.numGrains > 1 &&
                   run.numSectors == piece->numSectors) {
            request.record->numMerged++;
        }
        IOVector* part = Take(&piece, std::min(run.numSectors, maxSectors));
        if (simple) {
            Transfer(extent.get(), part, sector, request.record);
            IOV_Free(part);
            continue;
        }
        if (direct) {
            Perform(extent, request, part);
            continue;
        }
        const uint64_t bytes = part->numBytes;
        const DiskLibError error =
            DiskLinkExtentRWvToChain(request.link, request.chain, extent.get(), part,
                                     request.record, run.kind, request.copy, request.flags);
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(request.record, bytes, error);
        }
    }
}

}  // namespace

void SparseExtentRoute(const std::shared_ptr<SparseExtent>& extent, const SparseRequest& request,
                       IOVector* piece) {
    const bool write = !piece->read;
    if (SparseExtentEnter(extent.get(), write)) {
        Route(extent, request, piece);
        SparseExtentLeave(extent.get());
    } else {
        SparseExtentWaitOutside(extent.get(), write,
                                [=] { SparseExtentRoute(extent, request, piece); });
    }
}

DiskLibError SparseExtentRWv(Extent* base, DiskLink* link, DiskChain* chain, IOVector* piece,
                             DiskLinkCompletionRecord* record, DiskCopyContext* copy,
                             uint32_t flags) {
    const std::shared_ptr<SparseExtent> extent = SparseOf(base)->self;
    const SparseRequest request = {link, chain, record, copy, flags};
    const bool write = !piece->read;
    if (!SparseExtentEnter(extent.get(), write)) {
        SparseExtentWaitOutside(extent.get(), write, [=] {
            SparseExtentRWv(base, link, chain, piece, record, copy, flags);
        });
        return DISKLIB_ASYNC;
    }
    if (write && extent->compressor != nullptr) {
        SparseExtentWriteStream(extent, request, piece);
    } else {
        SparseExtentRoute(extent, request, piece);
    }
    SparseExtentLeave(extent.get());
    return DISKLIB_ASYNC;
}

DiskLibError SparseExtentDoRWv(Extent* extent, DiskLink* link, DiskChain* chain, IOVector* piece,
                               DiskLinkCompletionRecord* record, uint32_t flags) {
    const std::shared_ptr<SparseExtent> sparse = SparseOf(extent)->self;
    const bool write = !piece->read;
    if (!SparseExtentEnter(sparse.get(), write)) {
        SparseExtentWaitOutside(sparse.get(), write, [=, own = IOV_Duplicate(piece)] {
            SparseExtentDoRWv(extent, link, chain, own, record, flags);
            IOV_Free(own);
        });
        return DISKLIB_ASYNC;
    }
    Perform(sparse, {link, chain, record, nullptr, flags}, IOV_Duplicate(piece));
    SparseExtentLeave(sparse.get());
    return DISKLIB_ASYNC;
}
