// When and how changed grain tables of a hosted sparse extent get to disk.
//
// A write takes a copy of the tables under the lock. A table that changes meanwhile is written
// again afterwards; two writes of one table never overlap, since they could arrive in either order.
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <chrono>
#include <deque>

#include "base/owned.h"
#include "base/verify.h"
#include "extent/sparseInt.h"

namespace {

// One write of consecutive tables.
struct TableWrite {
    std::shared_ptr<SparseExtent> extent;
    SparseTableCopy* copy;
    uint32_t first;
    uint32_t count;
    uint64_t offset;  // in bytes, like the next
    uint64_t length;
    // A copy made under the lock, so the cached tables may change while the write is under way.
    Owned<char> contents;
    // Taken over from the copy's list; they complete with the outcome of this write.
    std::vector<SparseTableCopy::Waiter> waiters;
    bool awaited;  // by a thread that may as well write it
};

uint64_t PlaceOf(const SparseExtent* extent, const SparseTableCopy* copy, uint32_t gdIndex) {
    return copy->redundant ? GDCacheGetRGDE(extent, gdIndex) : GDCacheGetGDE(extent->gd, gdIndex);
}

bool IsAwaited(const SparseTableCopy* copy, uint32_t gdIndex) {
    return std::ranges::any_of(copy->waiters, [=](const SparseTableCopy::Waiter& waiter) {
        return waiter.gdIndex == gdIndex;
    });
}

// A table whose write is under way is refused even if it has changed again, which keeps two writes
// of it from overlapping.
bool IsWritable(const SparseTableCopy* copy, uint32_t gdIndex) {
    return BitVector_GetBit(copy->dirty, gdIndex) && !BitVector_GetBit(copy->writing, gdIndex);
}

void MarkDirty(SparseExtent* extent, SparseTableCopy* copy, uint32_t gdIndex) {
    if (BitVector_GetBit(copy->dirty, gdIndex)) {
        return;
    }
    BitVector_SetBit(copy->dirty, gdIndex, true);
    copy->numDirty++;
    copy->lowestDirty = std::min(copy->lowestDirty, gdIndex);
    // Each copy holds one pin on a table for as long as it is dirty or being written. A running
    // write already has that pin, so taking another would leave one behind when WriteDone unpins
    // once.
    if (!BitVector_GetBit(copy->writing, gdIndex)) {
        GTCacheGTPin(extent->gt, gdIndex);
    }
}

void Await(SparseExtent* extent, SparseTableCopy* copy, uint32_t gdIndex,
           DiskLinkCompletionRecord* record, uint64_t bytes) {
    copy->waiters.push_back({gdIndex, record, bytes});
    // Also counts waiters that have moved on to a TableWrite; only SparseExtentUnpark lowers it.
    extent->parked++;
}

// Takes a table that can be written, and those behind it as far as they can and lie next to it.
TableWrite* BeginWrite(SparseExtent* extent, SparseTableCopy* copy, uint32_t first,
                       uint32_t maximum) {
    const SparseLayout& layout = extent->layout;
    const uint64_t tableBytes = uint64_t{layout.gtSectors} * DISKLIB_SECTOR_SIZE;
    const uint64_t place = PlaceOf(extent, copy, first);
    uint32_t count = 1;
    // The run ends at the first table that isn't writable or not adjacent on disk: with gtSectors
    // 4 and the first table at sector 1000, the next ones must be at 1004, 1008 and so on.
    while (count < maximum && first + count < layout.numGDEs && IsWritable(copy, first + count) &&
           PlaceOf(extent, copy, first + count) == place + count * layout.gtSectors) {
        count++;
    }
    auto* write = new TableWrite{
        .extent = extent->self,
        .copy = copy,
        .first = first,
        .count = count,
        .offset = place * DISKLIB_SECTOR_SIZE,
        .length = count * tableBytes,
        .contents = SparseNewBlock(count * tableBytes),
        .waiters = {},
        .awaited = false,
    };
    for (uint32_t i = 0; i < count; i++) {
        // The bits change under the same lock as the copy is made. A later change sets dirty again
        // and so gets a write of its own.
        BitVector_SetBit(copy->dirty, first + i, false);
        BitVector_SetBit(copy->writing, first + i, true);
        memcpy(write->contents.get() + i * tableBytes, GTCacheGetPtrToGT(extent->gt, first + i),
               tableBytes);
    }
    copy->numDirty -= count;
    // lowestDirty is just a lower bound for the scan: with 5 and 9 dirty, writing 5 leaves it at
    // 5. Only with nothing dirty does it go back to the top, from where MarkDirty can lower it.
    if (copy->numDirty == 0) {
        copy->lowestDirty = layout.numGDEs - 1;
    }
    // The contents just copied include the changes these requests wait for. Requests that come
    // later stay in the list and need the next write.
    std::erase_if(copy->waiters, [=](const SparseTableCopy::Waiter& waiter) {
        if (waiter.gdIndex < first || waiter.gdIndex >= first + count) {
            return false;
        }
        write->waiters.push_back(waiter);
        write->awaited |= waiter.record->awaited;
        return true;
    });
    return write;
}

void WriteDone(void* clientData, uint32_t, uint64_t bytes, ObjLibError objError);

void Submit(TableWrite* write) {
    const struct iovec entry = {write->contents.get(), write->length};
    const ExtentIO io = {
        .entries = &entry,
        .count = 1,
        .write = true,
        .offset = write->offset,
        .bytes = write->length,
    };
    // WriteDone frees the write, possibly before ExtentQueue returns, so the extent needs a
    // reference of its own here.
    const std::shared_ptr<SparseExtent> extent = write->extent;
    ExtentQueue(*extent, io, write->awaited, WriteDone, write);
}

// The requests that wait may have been served meanwhile, and the extent closed.
void WriteIfAwaited(const std::shared_ptr<SparseExtent>& extent, SparseTableCopy* copy,
                    uint32_t gdIndex) {
    std::unique_lock lock(extent->lock);
    // If a write of this table is under way, nothing is lost by returning: its WriteDone finds the
    // table dirty and awaited and starts the next one.
    if (IsAwaited(copy, gdIndex) && IsWritable(copy, gdIndex)) {
        TableWrite* write = BeginWrite(extent.get(), copy, gdIndex, 1);
        lock.unlock();
        Submit(write);
    }
}

void WriteDone(void* clientData, uint32_t, uint64_t bytes, ObjLibError objError) {
    const std::unique_ptr<TableWrite> write(static_cast<TableWrite*>(clientData));
    // Also ours: the last request that is accounted may be the last before the extent is closed.
    const std::shared_ptr<SparseExtent> extent = write->extent;
    SparseTableCopy* copy = write->copy;
    // A short write counts as a failure, so that all its tables become dirty again.
    if (objError == OBJLIB_SUCCESS && bytes < write->length) {
        objError = OBJLIB_WRITE_EOF;
    }
    const DiskLibError error = DiskLib_MakeErrorFromObj(objError);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : Failed to write %sGT %d. Requested %lu bytes, returned %lu "
            "byte(s). %s (%lx).\n",
            extent->path.c_str(), copy->redundant ? "R" : "", write->first, write->length, bytes,
            ObjLib_Err2String(objError), objError);
    }
    std::vector<uint32_t> again;
    {
        const std::lock_guard lock(extent->lock);
        for (uint32_t i = write->first; i < write->first + write->count; i++) {
            if (!DiskLibOk(error)) {
                MarkDirty(extent.get(), copy, i);  // or the change would be lost with the cache
            }
            // Comes after MarkDirty, which must still see the running write and leave the pin
            // alone. The pin goes only if the table is clean by now.
            BitVector_SetBit(copy->writing, i, false);
            if (!BitVector_GetBit(copy->dirty, i)) {
                GTCacheGTUnpin(extent->gt, i);
            } else if (IsAwaited(copy, i)) {
                again.push_back(i);
            }
        }
    }
    // The lock is free by now, since a completion may lead to new requests on this extent. Waiters
    // learn of a failure even though the tables stay dirty for another try.
    for (const SparseTableCopy::Waiter& waiter : write->waiters) {
        DiskLinkCompletionRecordUpdate(waiter.record, waiter.bytes, error);
    }
    // Follows the completions, so whoever sees parked at zero knows that these calls have
    // returned.
    SparseExtentUnpark(extent.get(), write->waiters.size());
    for (const uint32_t gdIndex : again) {
        // Run through the queue, or writes that complete at once would nest one WriteDone in
        // another.
        SparseExtentRunSoon([=] { WriteIfAwaited(extent, copy, gdIndex); });
    }
}

template <typename Function>
void ForEachSet(const BitVector* bits, const Function& function) {
    uint64_t position = 0;
    while (position < bits->numBits && BitVector_NextBit64(bits, position, true, &position)) {
        // The position moves past the bit just found, or the search would find it again.
        function(static_cast<uint32_t>(position++));
    }
}

void SetFlag(void* flag, DiskLibError error) {
    static_cast<std::atomic<int64_t>*>(flag)->store(error, std::memory_order_release);
}

}  // namespace

void SparseExtentRunSoon(std::function<void()> work) {
    // Points to the queue of the outermost call on this thread. If work A asks for B, B is only
    // appended and starts after A has returned, so the stack doesn't grow with the chain.
    thread_local std::deque<std::function<void()>>* running = nullptr;
    if (running != nullptr) {
        running->push_back(std::move(work));
        return;
    }
    std::deque<std::function<void()>> queue;
    queue.push_back(std::move(work));
    running = &queue;
    while (!queue.empty()) {
        // Taken out before it runs, because it may append to the same queue.
        const std::function<void()> next = std::move(queue.front());
        queue.pop_front();
        next();
    }
    running = nullptr;
}

void SparseExtentUnpark(SparseExtent* extent, size_t count) {
    if (count != 0) {
        const std::lock_guard lock(extent->lock);
        extent->parked -= count;
        extent->changed.notify_all();
    }
}

bool SparseExtentAwaitChange(SparseExtent* extent) {
    return ObjLib_Wait(extent->handle, 0, 0) != 0 || SparseExtentAwaitParked(extent);
}

bool SparseExtentAwaitParked(SparseExtent* extent) {
    std::unique_lock lock(extent->lock);
    if (extent->parked == 0 && extent->stream.empty()) {
        return false;
    }
    // Another thread is at work on it. Its own requests may need this one to wait for them.
    extent->changed.wait_for(lock, std::chrono::milliseconds(1));
    // True only says that there was something to wait for, not that it is done; callers have to
    // check their own condition again.
    return true;
}

void SparseExtentInitTables(SparseExtent* extent) {
    for (SparseTableCopy* copy : {&extent->redundantTables, &extent->tables}) {
        copy->redundant = copy == &extent->redundantTables;
        copy->dirty = BitVector_SafeAlloc(extent->layout.numGDEs);
        copy->writing = BitVector_SafeAlloc(extent->layout.numGDEs);
        copy->lowestDirty = extent->layout.numGDEs - 1;
    }
}

void SparseExtentFreeTables(SparseExtent* extent) {
    for (SparseTableCopy* copy : {&extent->redundantTables, &extent->tables}) {
        BitVector_Free(copy->dirty);
        BitVector_Free(copy->writing);
        copy->dirty = copy->writing = nullptr;
        copy->numDirty = 0;
    }
}

void SparseExtentSetWritePolicy(SparseExtent* extent, const uint32_t policies[2]) {
    const std::lock_guard lock(extent->lock);
    // The primary tables' policy comes first here, unlike in the loops, which start with the
    // redundant copy.
    extent->tables.policy = policies[0];
    extent->redundantTables.policy = policies[1];
}

// Expects the lock to be held and returns with it released. The record is credited with the bytes
// either by the waiters set up here or, if there are none, before the return.
void SparseExtentWriteGT(SparseExtent* extent, uint32_t gdIndex, bool atOnce,
                         DiskLinkCompletionRecord* record, uint64_t bytes,
                         std::unique_lock<std::mutex>& lock) {
    constexpr uint32_t maxDirty = 100;
    const std::shared_ptr<SparseExtent> keep = extent->self;  // the request may be its last
    SparseUtil_SetUnclean(extent);
    bool awaited = false;
    bool flush = false;
    for (SparseTableCopy* copy : {&extent->redundantTables, &extent->tables}) {
        if (copy->redundant && !extent->KeepsRedundantTables()) {
            continue;
        }
        MarkDirty(extent, copy, gdIndex);
        flush |= copy->numDirty > maxDirty;
        if (copy->policy != SPARSE_WRITE_AT_ONCE && !atOnce) {
            continue;
        }
        if (awaited) {  // the bytes have one table to wait for; this one brings its own
            // With 65536 bytes and both copies awaited, the redundant table accounts for the 65536
            // and the primary one for 1 extra. The lock is still held, so the record can't
            // complete before that 1 is added.
            record->outstanding.fetch_add(1);
        }
        Await(extent, copy, gdIndex, record, awaited ? 1 : bytes);
        awaited = true;
    }
    lock.unlock();
    // Too many dirty tables start a flush without waiting. It may already take the awaited tables
    // along, and then the calls below find nothing to do.
    if (flush) {
        SparseExtentFlushTableChanges(extent, false);
    }
    // One after the other: requests that the first one completes may need the second.
    WriteIfAwaited(keep, &extent->redundantTables, gdIndex);
    WriteIfAwaited(keep, &extent->tables, gdIndex);
    // Nobody waits for the table: the request is done, and the change stays in the cache until a
    // later write.
    if (!awaited) {
        DiskLinkCompletionRecordUpdate(record, bytes, DISKLIB_SUCCESS);
    }
}

DiskLibError SparseExtentFlushTableChanges(SparseExtent* extent, bool wait) {
    constexpr uint32_t maxSectors = 128;
    if (extent->gt == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // With gtSectors 4 a write covers up to 32 tables; tables larger than maxSectors go one at a
    // time.
    const uint32_t maxTables = std::max(1U, maxSectors / extent->layout.gtSectors);
    const std::shared_ptr<SparseExtent> keep = extent->self;
    std::atomic<int64_t> outcome = -1;
    DiskLinkCompletionRecord record;
    // The initial 1 belongs to this function and is given back after the loop, so the record can't
    // complete while waiters are still being added. Without wait it is the only one, and the
    // result doesn't reflect the writes.
    DiskLinkCompletionRecordInit(&record, 1, SetFlag, &outcome, true);
    for (SparseTableCopy* copy : {&extent->redundantTables, &extent->tables}) {
        std::unique_lock lock(extent->lock);
        if (wait) {
            // Those whose write is under way are written once more: that one can be waited for.
            ForEachSet(copy->writing, [&](uint32_t i) { MarkDirty(extent, copy, i); });
            ForEachSet(copy->dirty, [&](uint32_t i) {
                record.outstanding.fetch_add(1);
                Await(extent, copy, i, &record, 1);
            });
        }
        for (uint32_t i = copy->lowestDirty; copy->numDirty > 0 && i < extent->layout.numGDEs;) {
            // Clean tables and those being written are passed over. With wait, the latter have a
            // waiter, so their WriteDone starts the second write.
            if (!IsWritable(copy, i)) {
                i++;
                continue;
            }
            TableWrite* write = BeginWrite(extent, copy, i, maxTables);
            i += write->count;
            lock.unlock();
            Submit(write);
            lock.lock();
        }
    }
    DiskLinkCompletionRecordUpdate(&record, 1, DISKLIB_SUCCESS);
    // The record and outcome live on this stack, so leaving before SetFlag has run would let a
    // completion write to a dead frame. The -1 stands for not finished.
    while (outcome.load(std::memory_order_acquire) < 0) {
        SparseExtentAwaitChange(extent);
    }
    return static_cast<DiskLibError>(outcome);
}
