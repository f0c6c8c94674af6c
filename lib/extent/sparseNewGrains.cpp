// Places for new grains and tables of a hosted sparse extent.
//
// A grain is written first and entered into its table afterwards, so that no table on disk ever
// names a grain whose data isn't there.
#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "base/iov.h"
#include "base/isZeroInt.h"
#include "base/owned.h"
#include "base/verify.h"
#include "extent/cryptoSectorIOInt.h"
#include "extent/sparseCompressionInt.h"
#include "extent/sparseGrainsInt.h"

namespace {

struct TokenDeleter {
    void operator()(DiskLibCmpToken* token) const {
        DiskLibFreeCmpToken(token);
    }
};

// Grains on their way to a place that no table names yet.
struct GrainWrite {
    std::shared_ptr<SparseExtent> extent;
    DiskRequest request;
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
    uint64_t expected;  // bytes to come of the write that is under way
    bool awaited;       // as ExtentQueue takes it
};

// The variant of the hypervisor's volumes has room ahead of need, and says in its header where that
// begins.
bool GrowGarn(SparseExtent* extent, uint64_t end) {
    constexpr uint64_t stepBytes = 32768 * sparseSectorSize;
    const uint64_t endBytes = end * sparseSectorSize;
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
    uint64_t start = std::max(extent->endOfFile.load(), minimum);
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
    extent->touchedEnd = std::max(extent->touchedEnd, start + numSectors);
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
            SparsePerform(extent, waiter.request, waiter.piece);
            SparseExtentUnpark(extent.get(), 1);
        });
    }
}

void Complete(GrainWrite* done, DiskLibError error) {
    const std::unique_ptr<GrainWrite> write(done);
    std::unique_lock lock(write->extent->lock);
    const std::vector<SparseBusySpan::Waiter> waiters = EndBusy(done);
    lock.unlock();
    SparseFinishPiece(write->request, write->piece, error);
    Resume(write->extent, waiters);
}

// Enters the grains into their table. The request completes when that is on disk as well.
void Enter(GrainWrite* done, uint32_t entry, uint64_t step) {
    const std::unique_ptr<GrainWrite> write(done);
    SparseExtent* extent = write->extent.get();
    std::unique_lock lock(extent->lock);
    const uint64_t numGrains = write->busy->numSectors >> extent->layout.grainShift;
    for (uint32_t i = 0; i < numGrains; i++) {
        GTCacheSetGTE(extent->gt, write->gdIndex, write->gtIndex + i,
                      static_cast<uint32_t>(entry + i * step));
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
    DiskLinkCompletionRecordInit(&write->step, 1, next, write, write->awaited);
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
        extent->syncedEnd = std::min(extent->syncedEnd, extent->endOfFile.load());
        // At once: file systems take more care of data that a file grows by.
        extent->cutDue = ObjLib_Truncate(extent->handle, extent->endOfFile * sparseSectorSize, 0) !=
                         OBJLIB_SUCCESS;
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
        DiskLibCommitCompressedWrite(write->copy.release(), *extent, write->awaited,
                                     write->oldPlace, OldPlaceWritten, write);
    } else {
        Complete(write, error);
    }
}

void AppendDone(void* clientData, uint32_t, uint64_t bytes, ObjLibError objError) {
    auto* write = static_cast<GrainWrite*>(clientData);
    SparseExtent* extent = write->extent.get();
    if (objError == OBJLIB_SUCCESS && bytes < write->expected) {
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

// The piece with what it leaves as it is: whole grains.
std::vector<struct iovec> WholeGrains(const GrainWrite* write, uint64_t head, uint64_t total) {
    const IOVector* piece = write->piece;
    const uint64_t dataEnd = head + piece->numBytes;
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
    return entries;
}

// Whether the grains only take up zeros. Their table says that as well.
bool AreZeros(const GrainWrite* write, uint64_t head, uint64_t total) {
    const IOVector* piece = write->piece;
    const uint64_t dataEnd = head + piece->numBytes;
    return write->extent->HasFlag(SPARSE_FLAG_ZERO_GRAINS) && write->oldPlace == 0 &&
           std::all_of(piece->entries, piece->entries + piece->numEntries, IsInZeroBuffer) &&
           (write->fill == nullptr || (IsZero(write->fill.get(), head) &&
                                       IsZero(write->fill.get() + dataEnd, total - dataEnd)));
}

// Finds a place. `asHole`: the file reads as zeros there already. The lock is held.
bool FindPlace(GrainWrite* write, bool* asHole) {
    SparseExtent* extent = write->extent.get();
    // A grain that is written anew must not touch its old form, nor where it will end up.
    const uint64_t minimum = write->oldPlace == 0 ? 0 : write->oldPlace + write->numSectors;
    const uint64_t touchedEnd = extent->touchedEnd;
    write->reserved = extent->endOfFile;
    write->place = Reserve(extent, write->numSectors, true, minimum);
    *asHole = *asHole && write->place >= touchedEnd;
    // The file gets its new end before anything is written behind the old one: who lengthens it
    // never cuts off what others write. Some room for the next grains saves them that; the legacy
    // header says where the file ends.
    const uint64_t grainsAhead = extent->header != nullptr ? 64 : 0;
    const uint64_t endBytes = (write->place + write->numSectors) * sparseSectorSize;
    if (*asHole && endBytes > extent->fileSize) {
        const uint64_t size =
            std::min(endBytes + grainsAhead * extent->layout.grainSize * sparseSectorSize,
                     (SPARSE_MAX_SECTOR + 1) * sparseSectorSize);
        *asHole = ObjLib_Truncate(extent->handle, size, 0) == OBJLIB_SUCCESS;
        extent->fileSize = *asHole ? size : extent->fileSize;
        extent->cutDue |= *asHole;
    }
    return write->place != 0;
}

void Append(GrainWrite* write) {
    SparseExtent* extent = write->extent.get();
    const IOVector* piece = write->piece;
    const uint64_t firstSector = write->busy->firstSector;
    const uint64_t head = (piece->startSector - firstSector) * sparseSectorSize;
    const uint64_t total = write->busy->numSectors * sparseSectorSize;
    if (AreZeros(write, head, total)) {
        Enter(write, SPARSE_GTE_ZERO, 0);
        return;
    }
    const uint64_t linkSector = extent->params.startSector + firstSector;
    DiskLibCmpToken* token = nullptr;
    write->numSectors = write->busy->numSectors;
    write->expected = total;
    if (extent->compressor != nullptr) {
        const std::vector<struct iovec> entries = WholeGrains(write, head, total);
        DiskLibPrepareCompressedWrite(
            extent->compressor, extent->cipher, linkSector, entries.data(),
            static_cast<uint32_t>(entries.size()), extent->layout.grainSize,
            extent->HasFlag(SPARSE_FLAG_MARKERS), &write->numSectors, &token);
    }
    // A power failure may leave zeros where the file was lengthened before its data. Over a parent
    // they would hide what it has.
    const bool hasParent = extent->link != nullptr && extent->link->parent != nullptr;
    bool asHole = !hasParent && extent->compressor == nullptr && extent->cipher == nullptr &&
                  write->fill == nullptr && piece->numBytes < total;
    bool found;
    {
        const std::lock_guard lock(extent->lock);
        found = FindPlace(write, &asHole);
    }
    if (!found) {
        DiskLibFreeCmpToken(token);
        Complete(write, DISKLIB_NOSPACE);
        return;
    }
    if (token != nullptr) {
        if (write->oldPlace != 0) {
            write->copy.reset(DiskLibCopyCmpToken(token));
        }
        DiskLibCommitCompressedWrite(token, *extent, write->awaited, write->place, AppendDone,
                                     write);
        return;
    }
    ExtentIO io = {
        .cipher = extent->cipher,
        .cipherSector = linkSector,
        .entries = piece->entries,
        .count = piece->numEntries,
        .write = true,
        .offset = write->place * sparseSectorSize + head,
        .bytes = piece->numBytes,
    };
    std::vector<struct iovec> entries;
    if (asHole) {
        write->expected = piece->numBytes;
    } else {
        entries = WholeGrains(write, head, total);
        io.entries = entries.data();
        io.count = static_cast<uint32_t>(entries.size());
        io.offset -= head;
        io.bytes = total;
    }
    ExtentQueue(*extent, io, write->awaited, AppendDone, write);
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
    const DiskLink* link = write->extent->link;
    DiskLink* parent = link == nullptr ? nullptr : link->parent;
    const uint64_t linkSector = write->extent->params.startSector + span.firstSector;
    const uint64_t held = parent == nullptr || parent->capacity <= linkSector
                              ? 0
                              : std::min(parent->capacity - linkSector, span.numSectors);
    const uint64_t head = std::min(piece->startSector - span.firstSector, held);
    const uint64_t tail =
        std::min(piece->startSector - span.firstSector + piece->numBytes / sparseSectorSize, held);
    if (head == 0 && tail == held) {
        Append(write);
        return;
    }
    write->fill = SparseNewBlock(span.numSectors * sparseSectorSize);
    memset(write->fill.get() + held * sparseSectorSize, 0,
           (span.numSectors - held) * sparseSectorSize);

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
    DiskLinkCompletionRecordInit(&write->step, total * sparseSectorSize, FillDone, write,
                                 write->awaited);
    char* const fill = write->fill.get();
    DiskChain* const chain = write->request.chain;
    for (const auto& part : parts) {
        if (part.start == part.end) {
            continue;
        }
        IOVector vector;
        struct iovec entry;
        IOV_MakeSingleIOV(&vector, &entry, linkSector + part.start, part.end - part.start,
                          sparseSectorSize, fill + part.start * sparseSectorSize, true);
        DiskLinkRWv(parent, {chain, &write->step}, &vector);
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

// Writes a part of a compressed grain, which works for the last one in the file alone. The grain is
// written behind its old form first, and then in its place: at any time the table names a whole
// one.
void Rewrite(GrainWrite* write, uint64_t endOfFile) {
    const SparseExtent* extent = write->extent.get();
    const size_t bytes = extent->layout.grainSize * sparseSectorSize;
    write->fill = SparseNewBlock(bytes);
    const struct iovec entry = {write->fill.get(), bytes};
    SparseReadCompressed(extent, write->oldPlace, endOfFile, write->busy->firstSector, &entry, 1,
                         bytes, &write->oldSectors, write->awaited, OldGrainRead, write);
}

}  // namespace

// For files whose tables are made when they are needed. That is rare and short, so it is done under
// the lock.
DiskLibError SparseCreateTable(SparseExtent* extent, uint32_t gdIndex) {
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

void SparseWriteNew(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                    IOVector* piece, const SparseRun& run, uint32_t gdIndex,
                    std::unique_lock<std::mutex>& lock) {
    const SparseLayout& layout = extent->layout;
    auto* write = new GrainWrite{
        .extent = extent,
        .request = request,
        .piece = piece,
        .busy = extent->busy.insert(
            extent->busy.end(), {.firstSector = SparseGrainStart(extent.get(), piece->startSector),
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
        .expected = 0,
        .awaited = request.record->awaited,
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

IOVector* SparseAddZeros(IOVector* piece) {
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

void SparseReadCompressed(const SparseExtent* extent, uint64_t place, uint64_t endOfFile,
                          uint64_t sector, const struct iovec* entries, uint32_t count,
                          size_t bytes, uint64_t* storedSectors, bool awaited,
                          ObjCompletionFn completion, void* clientData) {
    const uint64_t grain = SparseGrainStart(extent, sector);
    const SparseCompressedRead read = {
        .compressor = extent->compressor,
        .cipher = extent->cipher,
        .file = extent,
        .awaited = awaited,
        .entries = entries,
        .count = count,
        .sector = place,
        .grainSectors = extent->layout.grainSize,
        .endOfFile = endOfFile,
        .storedSectors = storedSectors,
        .skip = (sector - grain) * sparseSectorSize,
        .wanted = bytes,
        .completion = completion,
        .clientData = clientData,
        .sectorNumber = extent->params.startSector + grain,
        .markers = extent->HasFlag(SPARSE_FLAG_MARKERS),
    };
    DiskLibCompressedRead(&read);
}
