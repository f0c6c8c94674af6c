// Reading and writing the grains of a hosted sparse extent.
//
// RWv looks up where the data of a request is and hands each run of like grains back to the link;
// those that the extent holds come back through DoRWv, and so do writes to grains that it doesn't
// hold yet, for which sparseNewGrains.cpp finds a place.
#include <algorithm>
#include <utility>

#include "base/iov.h"
#include "extent/cryptoSectorIOInt.h"
#include "extent/sparseGrainsInt.h"

namespace {

// Takes requests apart into runs of like grains and moves their data, by two ways. On the queued
// way, SparseExtentRWv passes the gate and Route sends plain held runs to the file and other runs
// through SparsePerform or the link, whose calls return through SparseExtentDoRWv. On the direct
// way, SparseExtentDirect serves a request on the spot or answers No. The queued way looks at
// tables under the extent's lock and gives it up before a transfer; a piece whose table isn't
// loaded is parked and starts again with its ServeFn. A piece belongs to the function it is handed
// to, unless noted otherwise, and its bytes are reported to the request's record.
typedef void (*ServeFn)(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                        IOVector* piece);

// A piece that goes on when a table has been read.
struct TableWaiter {
    // Allocated by WaitForTable and deleted by GoOn. The shared pointer keeps the extent alive
    // while the piece waits.
    std::shared_ptr<SparseExtent> extent;
    DiskRequest request;
    IOVector* piece;
    ServeFn serve;
};

// Travels with the read of one table and is deleted by TableReadDone; it holds the extent until
// then.
struct TableRead {
    std::shared_ptr<SparseExtent> extent;
    uint32_t gdIndex;
};

// The coverage has to be a power of two for the mask to work. With grains of 128 sectors and 512
// entries it is 65536, so sector 70000 has 61072 left. At the start of a table the result is the
// whole coverage, never 0, so a loop that takes this much always gets on.
uint64_t SectorsToTableEnd(const SparseExtent* extent, uint64_t sector) {
    const uint64_t coverage = extent->layout.grainSize * extent->layout.numGTEsPerGT;
    return coverage - (sector & (coverage - 1));
}

// The first sectors of a piece, which is NULL when nothing is left.
IOVector* Take(IOVector** piece, uint64_t numSectors) {
    // If the whole piece is taken, the caller's pointer becomes NULL, which ends the loops below.
    // Otherwise the split part is returned and the caller's pointer keeps the rest.
    return numSectors >= (*piece)->numSectors ? std::exchange(*piece, nullptr)
                                              : IOV_Split(*piece, numSectors, sparseSectorSize);
}

// Any entry but the two special values counts as the sector of a grain; whether that sector makes
// sense is left to IsInPlace.
ExtentRun KindOf(uint32_t entry) {
    return entry == SPARSE_GTE_ABSENT ? EXTENT_RUN_ABSENT
           : entry == SPARSE_GTE_ZERO ? EXTENT_RUN_ZERO
                                      : EXTENT_RUN_HELD;
}

// Collects neighbouring grains that can be served in one go. With grains of 128 sectors, a start
// at 130 and 500 sectors wanted, the first grain gives 126. If its entry is 1000 and the next are
// 1128, 1256 and 5000, two more grains join, for 382 sectors in 3 grains, and split is set because
// the fourth is held elsewhere. The run never leaves the table, and it has at least one grain even
// if mostGrains is 0.
[[gnu::hot]] SparseRun Measure(const SparseExtent* extent, uint32_t* table, uint64_t startSector,
                               uint64_t numSectors, uint32_t mostGrains) {
    const SparseLayout& layout = extent->layout;
    const uint32_t first = SparseUtil_GetGTIndex(startSector, &layout);
    const uint32_t entry = GTCacheEntry(table, first);
    SparseRun run = {
        .kind = KindOf(entry),
        .entry = entry,
        .numSectors = layout.grainSize - (startSector & (layout.grainSize - 1)),
        .numGrains = 1,
        .split = false,
    };
    // How much room a compressed grain takes differs, so its neighbour is never where it seems.
    const uint32_t maxGrains =
        extent->compressor != nullptr ? 1 : std::min(mostGrains, layout.numGTEsPerGT - first);
    // Held grains must follow each other in the file, so their entries grow by a grain; absent or
    // zero grains must simply have the same entry. Being 64 bits wide, the step keeps the sum
    // below from wrapping.
    const uint64_t step = run.kind == EXTENT_RUN_HELD ? layout.grainSize : 0;
    while (run.numSectors < numSectors && run.numGrains < maxGrains) {
        const uint32_t next = GTCacheEntry(table, first + run.numGrains);
        if (next != entry + run.numGrains * step) {
            run.split = run.kind == EXTENT_RUN_HELD && KindOf(next) == EXTENT_RUN_HELD;
            break;
        }
        run.numGrains++;
        run.numSectors += layout.grainSize;
    }
    // The last grain was counted whole, so the run may reach beyond what was asked for.
    run.numSectors = std::min(run.numSectors, numSectors);
    return run;
}

// --- Tables

void GoOn(void* clientData, uint32_t gdIndex, DiskLibError error) {
    // Called when the wait for a table is over, for better or worse. The piece starts again from
    // its lookup, as nothing found out before the wait may still hold.
    const std::unique_ptr<TableWaiter> waiter(static_cast<TableWaiter*>(clientData));
    if (DiskLibOk(error)) {
        waiter->serve(waiter->extent, waiter->request, waiter->piece);
    } else {
        Log("DISKLIB-SPARSE: \"%s\" : failed to load GT cache entry %d.\n",
            waiter->extent->path.c_str(), gdIndex);
        SparseFinishPiece(waiter->request, waiter->piece, error);
    }
    // Comes last, so that the piece counts as parked until it has been served or has found another
    // place to wait. Dropped earlier, the count could let the gate take the extent for quiet.
    SparseExtentUnpark(waiter->extent.get(), 1);
}

void TableReadDone(void* clientData, uint32_t, uint64_t bytes, ObjLibError objError) {
    const std::unique_ptr<TableRead> read(static_cast<TableRead*>(clientData));
    SparseExtent* extent = read->extent.get();
    // A read that ends early counts as an error; otherwise the rest of the slot would be taken for
    // table entries.
    if (objError == OBJLIB_SUCCESS && bytes < extent->layout.gtSectors * sparseSectorSize) {
        objError = OBJLIB_READ_EOF;
    }
    // Declared after the owner of the extent, so it is destroyed first: the mutex is released
    // before the last reference to the extent can go.
    std::unique_lock lock(extent->lock);
    GTCacheLoaded(extent->gt, read->gdIndex, DiskLib_MakeErrorFromObj(objError), lock);
}

// Lets a piece wait for a table that isn't usable, and has the table read unless it is already on
// its way. Releases the lock.
void WaitForTable(const std::shared_ptr<SparseExtent>& extent, uint32_t gdIndex,
                  const DiskRequest& request, IOVector* piece, ServeFn serve,
                  std::unique_lock<std::mutex>& lock) {
    // The waiter is entered and counted under the same lock under which TableReadDone reports, so
    // a table that arrives meanwhile can't miss it.
    GTCacheNotifyRequest(extent->gt, gdIndex, GoOn, new TableWaiter{extent, request, piece, serve});
    extent->parked++;
    // Cached here includes tables still being read. That read will wake this waiter too, so a
    // second one isn't started.
    if (GTCacheGTIsCached(extent->gt, gdIndex)) {
        lock.unlock();
        return;
    }
    const uint64_t sector = GDCacheGetGDE(extent->gd, gdIndex);
    const size_t bytes = extent->layout.gtSectors * sparseSectorSize;
    const struct iovec entry = {GTCacheAllocateSlot(extent->gt, gdIndex), bytes};
    // Released before the read is queued, because TableReadDone takes the same mutex and would
    // block if it ran within the call.
    lock.unlock();
    Log_Level(logEverything, "DISKLIB-SPARSE: \"%s\" : loading GT #%d located at offset %lu\n",
              extent->path.c_str(), gdIndex, sector);
    auto* read = new TableRead{extent, gdIndex};
    const ExtentIO io = {
        .entries = &entry,
        .count = 1,
        .offset = sector * sparseSectorSize,
        .bytes = bytes,
    };
    ExtentQueue(*extent, io, request.record->awaited, TableReadDone, read);
}

// --- Runs

// Whether the run lies where grains may be: a damaged table must not lead a write elsewhere.
bool IsInPlace(const SparseExtent* extent, const SparseRun& run, uint64_t sector) {
    // The tests are in this order so that the subtraction can't go below 0, and the length is
    // compared with what is left so that no sum can overflow. With the end of the file at 10000, a
    // run of 128 sectors at 9900 is refused, as 100 are left.
    return sector >= extent->layout.overHead && sector < extent->endOfFile &&
           run.numSectors <= extent->endOfFile - sector;
}

// Adds the offset within the grain: with grains of 128 sectors, entry 1000 and start sector 130
// give 1002. The result means something for held runs alone.
uint64_t PlaceOf(const SparseExtent* extent, uint64_t startSector, const SparseRun& run) {
    return run.entry + (startSector & (extent->layout.grainSize - 1));
}

// Reads or writes grains in their place. The piece stays the caller's.
void Transfer(const SparseExtent* extent, const IOVector* piece, uint64_t sector,
              DiskLinkCompletionRecord* record) {
    // The sector given along with the cipher is counted from the start of the link, not within the
    // file. TransferRun does the same, so both ways agree on the number for the same data.
    ExtentServe(*extent, extent->cipher, extent->params.startSector + piece->startSector, piece,
                sector * sparseSectorSize, record);
}

// Looks for a span that shares a sector with the piece, whose start is first moved back to that of
// its grain. With grains of 128 sectors, sectors 130 to 139 are looked up as 128 to 139: a span of
// 0 to 127 doesn't match, one of 128 to 255 does. The lock must be held for as long as the result
// is used.
SparseBusySpan* FindBusy(SparseExtent* extent, const IOVector* piece) {
    const uint64_t first = SparseGrainStart(extent, piece->startSector);
    const uint64_t end = piece->startSector + piece->numSectors;
    for (SparseBusySpan& span : extent->busy) {
        if (first < span.firstSector + span.numSectors && end > span.firstSector) {
            return &span;
        }
    }
    return nullptr;
}

// Hands a piece back to the link run by run.
void Route(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
           IOVector* piece) {
    const SparseLayout& layout = extent->layout;
    const uint64_t maxSectors = diskLibMiscOptions.sparseMaxIOSectors == 0
                                    ? UINT64_MAX
                                    : diskLibMiscOptions.sparseMaxIOSectors;
    // The lock is taken anew in each round, so every run is looked up in the state of that moment.
    while (piece != nullptr) {
        const uint32_t gdIndex = SparseUtil_GetGDIndex(piece->startSector, &layout);
        const uint64_t toTableEnd = SectorsToTableEnd(extent.get(), piece->startSector);
        std::unique_lock lock(extent->lock);
        // An extent without tables, or a sector beyond the directory, fails the whole rest of the
        // piece and not just one run.
        if (extent->gt == nullptr || gdIndex >= layout.numGDEs) {
            lock.unlock();
            SparseFinishPiece(request, piece, DISKLIB_INVAL);
            return;
        }
        // Without a table in the directory everything up to that table's end is absent, so there
        // is nothing to load.
        SparseRun run = {.kind = EXTENT_RUN_ABSENT, .numSectors = toTableEnd};
        if (GDCacheGTExists(extent->gd, gdIndex)) {
            uint32_t* table = GTCacheFindGT(extent->gt, gdIndex);
            if (table == nullptr) {
                // Just the part that this table covers waits; the loop goes on with the rest.
                // WaitForTable has released the lock.
                WaitForTable(extent, gdIndex, request, Take(&piece, toTableEnd), Route, lock);
                continue;
            }
            run = Measure(extent.get(), table, piece->startSector, piece->numSectors,
                          diskLibMiscOptions.maxMergedGrains);
        }
        // A copy wants to see what is held too; else there is no need to ask the link.
        const bool direct = run.kind == EXTENT_RUN_HELD && request.copy == nullptr;
        const uint64_t sector = PlaceOf(extent.get(), piece->startSector, run);
        // Checked while the lock still protects the end of the file. A run that lies out of place
        // isn't refused here: it goes on to SparsePerform, which reports the damage.
        const bool simple = direct && extent->compressor == nullptr && IOV_HasData(piece) &&
                            IsInPlace(extent.get(), run, sector);
        lock.unlock();
        // Statistics: a split is a run cut short because the next held grain lies elsewhere, a
        // merge is several grains that cover all that is left of the piece.
        if (run.split) {
            request.record->numSplit++;
        } else if (run.kind == EXTENT_RUN_HELD && run.numGrains > 1 &&
                   run.numSectors == piece->numSectors) {
            request.record->numMerged++;
        }
        // The run is cut to sparseMaxIOSectors here, where 0 means no limit; the remainder is
        // looked up again in the next round.
        IOVector* part = Take(&piece, std::min(run.numSectors, maxSectors));
        if (simple) {
            Transfer(extent.get(), part, sector, request.record);
            IOV_Free(part);
            continue;
        }
        if (direct) {
            // Looks the part up again under a lock of its own, since things may have changed after
            // the unlock above.
            SparsePerform(extent, request, part);
            continue;
        }
        // Noted beforehand, because the part is given away with the call. For DISKLIB_ASYNC the
        // record is updated by whoever completes the part; another result is settled here.
        const uint64_t bytes = part->numBytes;
        const DiskLibError error = DiskLinkExtentRWvToChain(extent.get(), request, part, run.kind);
        if (error != DISKLIB_ASYNC) {
            DiskLinkCompletionRecordUpdate(request.record, bytes, error);
        }
    }
}

}  // namespace

// Frees the piece and settles its share of the request. The bytes are read first, as the piece is
// gone afterwards, and they are reported for failed pieces too.
void SparseFinishPiece(const DiskRequest& request, IOVector* piece, DiskLibError error) {
    const uint64_t bytes = piece->numBytes;
    IOV_Free(piece);
    DiskLinkCompletionRecordUpdate(request.record, bytes, error);
}

// Does the actual work on a piece and takes it over. It always starts from the tables, so a piece
// can be sent here again after any wait.
void SparsePerform(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                   IOVector* piece) {
    const SparseLayout& layout = extent->layout;
    if (!piece->read && !IOV_HasData(piece)) {
        piece = SparseAddZeros(piece);
    }
    while (piece != nullptr) {
        const uint32_t gdIndex = SparseUtil_GetGDIndex(piece->startSector, &layout);
        const uint64_t toTableEnd = SectorsToTableEnd(extent.get(), piece->startSector);
        std::unique_lock lock(extent->lock);
        if (extent->gt == nullptr || gdIndex >= layout.numGDEs) {
            lock.unlock();
            SparseFinishPiece(request, piece, DISKLIB_INVAL);
            return;
        }
        // A write needs a table for its new entries, so a missing one is created under the lock.
        // If that fails, the part it would have covered gets the error and the rest is still
        // tried.
        if (!GDCacheGTExists(extent->gd, gdIndex) && !piece->read) {
            const DiskLibError error = SparseCreateTable(extent.get(), gdIndex);
            if (!DiskLibOk(error)) {
                lock.unlock();
                SparseFinishPiece(request, Take(&piece, toTableEnd), error);
                continue;
            }
        }
        uint32_t* table = nullptr;
        // Asked again rather than reused, because the table may just have been created. A read
        // without a table keeps NULL and gets an absent run.
        if (GDCacheGTExists(extent->gd, gdIndex)) {
            table = GTCacheFindGT(extent->gt, gdIndex);
            if (table == nullptr) {
                WaitForTable(extent, gdIndex, request, Take(&piece, toTableEnd), SparsePerform,
                             lock);
                continue;
            }
        }
        SparseRun run = {.kind = EXTENT_RUN_ABSENT, .numSectors = toTableEnd};
        if (table != nullptr) {
            run = Measure(extent.get(), table, piece->startSector, piece->numSectors,
                          diskLibMiscOptions.maxMergedGrains);
        }
        IOVector* part = Take(&piece, run.numSectors);
        // Comes before any use of the run, since the entries of a busy span may be about to
        // change. The part is counted as parked, so the gate won't see the extent as quiet while
        // it waits.
        if (SparseBusySpan* busy = FindBusy(extent.get(), part)) {
            Log_Level(logEverything, "DISKLIB-SPARSE:### adding a waiter for grains at: %lu %lu\n",
                      busy->firstSector, busy->numSectors);
            busy->waiters.push_back({request, part});
            // Compressed grains aren't rewritten in place, so with a compressor even a write to a
            // held grain goes to SparseWriteNew. The lock is handed over with the call.
            extent->parked++;
        } else if (!part->read && (run.kind != EXTENT_RUN_HELD || extent->compressor != nullptr)) {
            SparseWriteNew(extent, request, part, run, gdIndex, lock);
        } else if (run.kind != EXTENT_RUN_HELD) {
            lock.unlock();
            // Absent and zero grains read alike at this point; telling them apart is the business
            // of Route, which passes the kind to the link.
            IOV_Zero(part);
            SparseFinishPiece(request, part, DISKLIB_SUCCESS);
        } else if (extent->compressor != nullptr) {
            // Copied while the lock is held, as the file may grow once it is released.
            const uint64_t endOfFile = extent->endOfFile;
            lock.unlock();
            SparseReadCompressed(extent.get(), run.entry, endOfFile, part->startSector,
                                 part->entries, part->numEntries, part->numBytes, nullptr,
                                 request.record->awaited, DiskLinkSafeQueueDone,
                                 DiskLinkAllocSafeQueueParam(request.record, part->numBytes));
            // Freed without waiting for the completion, which has its own parameter with the
            // record and the byte count and doesn't refer to the part.
            IOV_Free(part);
        } else {
            const uint64_t sector = PlaceOf(extent.get(), part->startSector, run);
            const bool valid = IsInPlace(extent.get(), run, sector);
            lock.unlock();
            if (valid) {
                Transfer(extent.get(), part, sector, request.record);
                IOV_Free(part);
            } else {
                Log("DISKLIB-SPARSE: \"%s\" : GT #%d points to sector %lu, where no grain can "
                    "be.\n",
                    extent->path.c_str(), gdIndex, sector);
                SparseFinishPiece(request, part, DISKLIB_NEEDSREPAIR);
            }
        }
    }
}

void SparseExtentRoute(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                       IOVector* piece) {
    // If the gate refuses, the whole call is repeated later and asks the gate again. The captured
    // shared pointer keeps the extent alive until then.
    const bool write = !piece->read;
    if (SparseExtentEnter(extent.get(), write)) {
        Route(extent, request, piece);
        // Pieces that still wait are no longer covered by this visit; they have their own count in
        // parked.
        SparseExtentLeave(extent.get());
    } else {
        SparseExtentWaitOutside(extent.get(), write,
                                [=] { SparseExtentRoute(extent, request, piece); });
    }
}

namespace {

// Finds the run that a request begins with, for a call that has come in to look. However long it
// is: cut into several transfers, a large request would take longer than with the plain file.
[[gnu::hot]] SparseRun LookUp(SparseExtent* extent, uint64_t startSector, uint64_t numSectors) {
    // Takes no lock: the caller must have come in with SparseExtentEnterToLook and still count
    // among the looks. If the table can't be had at once, an empty run is returned instead of
    // waiting for it.
    const uint32_t gdIndex = SparseUtil_GetGDIndex(startSector, &extent->layout);
    if (extent->gt == nullptr || gdIndex >= extent->layout.numGDEs) {
        return {};
    }
    uint32_t* table = GTCacheLook(extent->gt, gdIndex);
    return table != nullptr ? Measure(extent, table, startSector, numSectors, UINT32_MAX)
                            : SparseRun{};
}

// Reads or writes the part of a buffer that a run holds.
[[gnu::hot]] bool TransferRun(const SparseExtent* extent, const IOVector* vector,
                              const ExtentAnswer* answer, uint64_t done, const SparseRun& run) {
    const uint64_t linkSector = vector->startSector + done;
    const uint64_t sector = PlaceOf(extent, linkSector - extent->params.startSector, run);
    struct iovec part = vector->entries[0];
    const struct iovec* entries = vector->entries;
    uint64_t bytes = vector->numBytes;
    // A shorter run uses the first buffer alone, so the caller must not pass one for a vector with
    // several. For 128 sectors of 512 bytes with 32 done and a run of 64, the part starts at byte
    // 16384 and is 32768 long. If the lengths are equal, nothing has been done yet and all buffers
    // are used as they are.
    if (run.numSectors != vector->numSectors) {
        part.iov_base = static_cast<char*>(part.iov_base) + done * sparseSectorSize;
        part.iov_len = std::min(run.numSectors * sparseSectorSize, bytes - done * sparseSectorSize);
        bytes = part.iov_len;
        entries = &part;
    }
    const ExtentIO io = {extent->cipher, linkSector,
                         entries,        vector->numEntries,
                         !vector->read,  sector * sparseSectorSize,
                         bytes};
    // The place is checked first, so a damaged entry never reaches the file; the caller sees it as
    // not served.
    return IsInPlace(extent, run, sector) && extent->TransferDirectly(io, answer);
}

}  // namespace

[[gnu::hot]] ExtentDirect SparseExtentDirect(Extent* base, const IOVector* vector,
                                             const ExtentAnswer* answer) {
    SparseExtent* extent = SparseOf(base);
    // No means that nothing is settled and the request has to take the queued way. Nothing was
    // counted if the gate refused, so there is nothing to take back.
    if (!IOV_HasData(vector) || !SparseExtentEnterToLook(extent, !vector->read)) {
        return ExtentDirect::No;
    }
    std::atomic<uint64_t>& counts = extent->visitors.Own().counts;
    const uint64_t startSector = vector->startSector - extent->params.startSector;
    // Not before: the extent gets another file while the gate is shut.
    const bool possible = extent->compressor == nullptr && extent->plain != nullptr;
    SparseRun run = possible ? LookUp(extent, startSector, vector->numSectors) : SparseRun{};
    // A read that lies wholly in absent or zero grains is answered by its kind, and the buffers
    // are left as they are. If just a part of it is so, the loop below doesn't finish and the
    // answer is No.
    if (run.kind != EXTENT_RUN_HELD && run.numSectors == vector->numSectors && vector->read) {
        counts -= GTCacheVisitors::looks + GTCacheVisitors::calls;
        return run.kind == EXTENT_RUN_ABSENT ? ExtentDirect::Absent : ExtentDirect::Zeros;
    }
    bool merged = false;
    uint64_t done = 0;
    // A single buffer is easily cut where the grains of a request don't follow each other.
    while (run.kind == EXTENT_RUN_HELD && run.numSectors != 0 &&
           (vector->numEntries == 1 || run.numSectors == vector->numSectors)) {
        // The look is given up for the time of the transfer, while the call stays counted and
        // keeps the gate from finding the extent quiet. The run is a copy, so the table isn't
        // touched until the look is taken again.
        counts -= GTCacheVisitors::looks;
        const bool served = TransferRun(extent, vector, answer, done, run);
        merged |= run.numGrains > 1;
        done += served ? run.numSectors : 0;
        counts += GTCacheVisitors::looks;
        if (!served || done == vector->numSectors) {
            break;
        }
        run = LookUp(extent, startSector + done, vector->numSectors - done);
    }
    // Whoever gets the answer may close the disk.
    const std::shared_ptr<SparseExtent> keep = extent->ReadsAhead(answer) ? extent->self : nullptr;
    // No stands for the whole request, even if some runs have been transferred: a partial success
    // isn't reported.
    const ExtentDirect result =
        done == vector->numSectors ? extent->FinishDirectly(answer, merged) : ExtentDirect::No;
    // The counter lies within the extent, so this comes before the reference in keep is dropped at
    // the return.
    counts -= GTCacheVisitors::looks + GTCacheVisitors::calls;
    return result;
}

// Takes the piece over and always returns DISKLIB_ASYNC; the outcome reaches the request through
// its record.
DiskLibError SparseExtentRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    const std::shared_ptr<SparseExtent> extent = SparseOf(base)->self;
    const bool write = !piece->read;
    if (!SparseExtentEnter(extent.get(), write)) {
        SparseExtentWaitOutside(extent.get(), write,
                                [=] { SparseExtentRWv(base, request, piece); });
        return DISKLIB_ASYNC;
    }
    if (write && extent->compressor != nullptr) {
        SparseExtentWriteStream(extent, request, piece);
    } else {
        // Asks the gate a second time, within this visit. If it was shut in between, the piece is
        // left to wait outside and this call still gets to its leave, so the two don't block each
        // other.
        SparseExtentRoute(extent, request, piece);
    }
    SparseExtentLeave(extent.get());
    return DISKLIB_ASYNC;
}

// Unlike in SparseExtentRWv the piece stays the caller's, so the work is done on a duplicate. If
// the gate is shut, the duplicate is made now, since the caller's piece may be gone when the
// request is repeated. The repeated call makes another one for itself, whether it gets in or has
// to wait again, so the first can be freed right after it.
DiskLibError SparseExtentDoRWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    const std::shared_ptr<SparseExtent> sparse = SparseOf(extent)->self;
    const bool write = !piece->read;
    if (!SparseExtentEnter(sparse.get(), write)) {
        SparseExtentWaitOutside(sparse.get(), write, [=, own = IOV_Duplicate(piece)] {
            SparseExtentDoRWv(extent, request, own);
            IOV_Free(own);
        });
        return DISKLIB_ASYNC;
    }
    SparsePerform(sparse, request, IOV_Duplicate(piece));
    SparseExtentLeave(sparse.get());
    return DISKLIB_ASYNC;
}
