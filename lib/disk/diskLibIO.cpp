// Reading and writing disks.
#include <atomic>
#include <list>
#include <memory>
#include <new>
#include <string>
#include <thread>
#include <vector>

#include "base/iov.h"
#include "base/util.h"
#include "disk/changeTrackingInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/ioFiltersInt.h"
#include "io/aioMgrInt.h"

namespace {

// The copy of a vector gets this much room inside its request. An iovec takes 16 bytes on a 64-bit
// host, so 128 of them add 2048 bytes to each record of the pool.
constexpr uint32_t storedEntries = 128;
// After this many requests in one set of counters, the totals of the disk are logged.
constexpr uint32_t requestCountStep = 50000;

// Both count for the whole process, not for one disk. Their difference is what is queued and not
// yet finished. Requests that RunDirectly handles touch neither of them.
std::atomic<uint32_t> requestsQueued;
std::atomic<uint32_t> requestsCompleted;

// What is kept of a request while it is on its way. Those of synchronous callers lie on their
// stack, with the caller's own vector.
struct Request {
    DiskLinkCompletionRecord record;
    DiskLibHandle handle;
    const IOVector* vector;
    uint32_t id;
    std::atomic<DiskLibError> result;  // of a synchronous call; DISKLIB_ASYNC until it is known
};

// Lives in memory of the handle's request pool, built there by QueueAsync and taken down by
// AsyncRequestDone. Request has to remain the first and only base without virtual functions,
// because the record travels as a void pointer made from a Request and is cast back to an
// AsyncRequest.
struct AsyncRequest : Request {
    DiskLibCompletionCB callback;
    void* clientData;
    IOVector copy;
    struct iovec entries[storedEntries];
};

// --- Tracing

void TraceSector(uint64_t sector, const uint8_t* data) {
    Log("DISKLIB-LIB   : CHECKSUM:  sector: %lu     :     %#08x\n", sector,
        Util_Checksum(data, DISKLIB_SECTOR_SIZE));
}

void DumpSector(const uint8_t* data) {
    constexpr uint32_t bytesInLine = 16;
    constexpr char digits[] = "0123456789abcdef";
    for (uint32_t line = 0; line < DISKLIB_SECTOR_SIZE; line += bytesInLine) {
        // Three characters a byte and a terminator make 49. Both buffers start as zeros, so the
        // terminators are there already.
        char hex[3 * bytesInLine + 1] = {};
        char text[bytesInLine + 1] = {};
        for (uint32_t i = 0; i < bytesInLine; i++) {
            const uint8_t byte = data[line + i];
            // A byte of 0xAF becomes "af " here and a dot in the text, since only 0x20 to 0x7E are
            // printed as they are.
            hex[3 * i] = digits[byte >> 4];
            hex[3 * i + 1] = digits[byte & 0xF];
            hex[3 * i + 2] = ' ';
            text[i] = byte >= 0x20 && byte <= 0x7E ? static_cast<char>(byte) : '.';
        }
        Log("DISKLIB-LIB   : %s%s\n", hex, text);
    }
}

// For a host's developers: what went over the wire, in ever more detail.
void Trace(const IOVector* vector) {
    // Level 1 gives one line a request, 2 adds the entries, 3 a checksum of all data, 4 one for
    // each sector, and 5 the bytes themselves. Each level includes those below it.
    const int32_t level = diskLibMiscOptions.ioTraceLevel;
    const char* kind = vector->read ? "read " : "write";
    Log("DISKLIB-LIB   : TRACE: %s s: %lu    n: %lu : %d\n", kind, vector->startSector,
        vector->numSectors, vector->numEntries);
    for (uint32_t i = 0; level >= 2 && i < vector->numEntries; i++) {
        Log("DISKLIB-LIB   : TRACE: [%d]: %p:%zu\n", i, vector->entries[i].iov_base,
            vector->entries[i].iov_len);
    }
    if (level < 3) {
        return;
    }
    // Sectors may straddle the entries of the vector, so the data is first gathered in one piece.
    // That costs a copy of the whole request, which is why lower levels return before it.
    std::vector<uint8_t> data(vector->numSectors * DISKLIB_SECTOR_SIZE);
    IOV_WriteIovToBuf(vector->entries, static_cast<int32_t>(vector->numEntries), data.data(),
                      data.size());
    Log("DISKLIB-LIB   : CHECKSUM: %s s: %lu    n: %lu : %#08x\n", kind, vector->startSector,
        vector->numSectors, Util_Checksum(data.data(), static_cast<int64_t>(data.size())));
    for (uint64_t i = 0; level >= 4 && i < vector->numSectors; i++) {
        const uint8_t* sector = data.data() + i * DISKLIB_SECTOR_SIZE;
        TraceSector(vector->startSector + i, sector);
        if (level >= 5) {
            DumpSector(sector);
        }
    }
}

// --- Completion

void CountRequest(DiskLibHandle handle, bool split, bool merged) {
    // Requests are counted in one of several sets of counters, and DiskLibCountRequests adds the
    // sets up.
    DiskLibRequestCounts& counts = handle->requests.Own();
    // A request that was both split and merged counts as split only.
    if (split || merged) {
        (split ? counts.split : counts.merged).fetch_add(1, std::memory_order_relaxed);
    }
    // The addition returns the old value, so exactly one request of a set sees each multiple: the
    // one that finds 49999 gets 50000 and logs. The step applies to this set, while the line shows
    // the sums over all sets.
    if ((counts.all.fetch_add(1, std::memory_order_relaxed) + 1) % requestCountStep == 0) {
        uint32_t numAll = 0;
        uint32_t numMerged = 0;
        uint32_t numSplit = 0;
        DiskLibCountRequests(handle, &numAll, &numMerged, &numSplit);
        Log("DISKLIB-LIB   : numIOs = %d numMergedIOs = %d numSplitIOs = %d\n", numAll, numMerged,
            numSplit);
    }
}

// Shared end of queued requests. It reads the vector and the record, so the callers run it before
// they store the result or release the request.
void FinishRequest(const Request* request, DiskLibError error) {
    const IOVector* vector = request->vector;
    // Nobody knows how far a failed write came, so its range counts as changed.
    if (!vector->read && error != DISKLIB_RDONLY && error != DISKLIB_OUTOFRANGE) {
        // Reached by writes that succeeded too. The two errors left out are those of a write that
        // was refused, whose range stays unmarked.
        DiskLibMarkChanged(request->handle, vector->startSector, vector->numSectors);
    }
    // Done at completion because the buffers of a read hold nothing worth tracing before.
    if (diskLibMiscOptions.ioTraceLevel > 0) {
        Trace(vector);
    }
    // The value is kept so that the line below uses this request's own count. With 10 queued and
    // this one the 7th to finish, it reports 3.
    const uint32_t completed = ++requestsCompleted;
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : RWv failed ioId: #%d (%d) (%d) %s.\n", request->id, error,
            DiskLibErrorCode(error), "");
    } else if (Log_IsEnabled(logDetail + 11)) {
        Log_Level(logDetail + 11, "DISKLIB-LIB   : I/O #%d completed successfully (%d ops Qed).\n",
                  request->id, requestsQueued - completed);
    }
    CountRequest(request->handle, request->record.numSplit.load(std::memory_order_relaxed) != 0,
                 request->record.numMerged.load(std::memory_order_relaxed) != 0);
}

void SyncRequestDone(void* data, DiskLibError error) {
    auto* request = static_cast<Request*>(data);
    FinishRequest(request, error);
    // Must be the last access to the request. Once the result is known, RunSync may return on the
    // waiting thread, and the request on its stack is gone. Release order makes the data that was
    // read visible to the thread that sees the result.
    request->result.store(error, std::memory_order_release);
}

// A callback that is to be called. Its request counts as in flight until then.
struct Delivery {
    // Holds copies of all that the call needs, as the request's record goes back to the pool
    // before the callback runs.
    DiskLibHandle handle;
    DiskLibCompletionCB callback;
    void* clientData;
    DiskLibError error;

    void Run() const {
        // Comes first because the callback may wait until nothing is in flight, as
        // DiskLibWaitForRequests does; still counted, it would wait for itself. After the callback
        // the handle may no longer exist, so nothing may touch it there.
        handle->requestsInFlight.fetch_sub(1, std::memory_order_release);
        callback(clientData, error);  // which may close the disk
    }
};

// A callback may make a request that is over before the call returns, and its callback the next
// one: were they called within each other, the stack would grow with every request. So those that
// come while the thread runs one wait here, in their order.
thread_local std::list<Delivery>* deliveries = nullptr;

// Whether there were any.
bool RunDeliveries() {
    bool any = false;
    while (deliveries != nullptr && !deliveries->empty()) {
        // Copied and removed before it runs, since the callback may append to this list or,
        // through DiskLib_Wait, come back into this function and drain it.
        const Delivery next = deliveries->front();
        deliveries->pop_front();
        next.Run();
        any = true;
    }
    return any;
}

void Deliver(const Delivery& delivery) {
    // A callback is already running further up this thread's stack. The outermost Deliver, or a
    // wait within the callback, picks this one up.
    if (deliveries != nullptr) {
        deliveries->push_back(delivery);
        return;
    }
    // The list lies on the stack of the outermost call, so the pointer has to be cleared before
    // this returns. A callback that starts the next request, which ends at once, a thousand times
    // over thus needs one level of stack, not a thousand.
    std::list<Delivery> waiting;
    deliveries = &waiting;
    delivery.Run();
    RunDeliveries();
    deliveries = nullptr;
}

void AsyncRequestDone(void* data, DiskLibError error) {
    auto* request = static_cast<AsyncRequest*>(data);
    FinishRequest(request, error);
    // Taken before the record is destroyed, as every field comes from it.
    const Delivery delivery = {request->handle, request->callback, request->clientData, error};
    free(request->copy.ownedEntries);
    // The record was built in place, so its destructor is called by hand and the memory goes back
    // to the pool. That has to happen before Deliver: the pool belongs to the handle, and the
    // callback may close the disk.
    request->~AsyncRequest();
    PoolCtx_Release(request);
    Deliver(delivery);
}

// --- Queuing

void PrepareRequest(Request* request, DiskLibHandle handle, const IOVector* vector, uint32_t id,
                    DiskLibCompletionCB done, bool awaited) {
    DiskLinkCompletionRecordInit(&request->record, vector->numBytes, done, request, awaited);
    request->handle = handle;
    request->vector = vector;
    request->id = id;
    // Set before the request is handed to the chain, so that it can't overwrite a result that is
    // already there.
    request->result.store(DISKLIB_ASYNC, std::memory_order_relaxed);
}

void QueueAsync(DiskLibHandle handle, const IOVector* vector, uint32_t id,
                DiskLibCompletionCB callback, void* clientData) {
    auto* request = new (PoolCtx_Get(&handle->requestPool)) AsyncRequest;
    request->callback = callback;
    request->clientData = clientData;
    // The caller's vector may be gone once DiskLib_RWv has returned, so the request works on a
    // copy. Only the entries are copied; the buffers they point to have to stay until the
    // callback.
    IOV_DuplicateStatic(vector, storedEntries, request->entries, &request->copy);
    PrepareRequest(request, handle, &request->copy, id, AsyncRequestDone, false);
    // Counted before the chain gets it: the request may be over, and counted down again, before
    // DiskChainRWv returns. For the same reason nothing may use the request after that call.
    handle->requestsInFlight.fetch_add(1, std::memory_order_relaxed);
    DiskChainRWv(handle->chain, &request->copy, &request->record);
}

DiskLibError RunSync(DiskLibHandle handle, const IOVector* vector, uint32_t id) {
    // Needs neither pool nor copy, because this frame stays until DiskChainAwait has seen the
    // result that SyncRequestDone stores.
    Request request;
    PrepareRequest(&request, handle, vector, id, SyncRequestDone, true);
    DiskChainRWv(handle->chain, vector, &request.record);
    return DiskChainAwait(handle->chain, &request.result, vector);
}

// The callback of a direct request. Where that is to be called elsewhere, it travels in a record of
// the request pool.
struct DirectAnswer : ExtentAnswer {
    Delivery delivery;
};

// Taken from the request pool, whose records are sized for AsyncRequest; the assertion in
// SendAnswer guards that it fits.
struct AnswerOnItsWay {
    Delivery delivery;
    AIOMgrDue due;
};

// Called for a direct request whose answer goes through a file's queue. RunDirectly then returns
// without another step, so the counting is done here.
void SendAnswer(const ExtentAnswer* answer, AIOMgrQueueingFile* file, bool merged) {
    static_assert(sizeof(AnswerOnItsWay) <= sizeof(AsyncRequest));
    const Delivery& delivery = static_cast<const DirectAnswer*>(answer)->delivery;
    CountRequest(delivery.handle, false, merged);
    delivery.handle->requestsInFlight.fetch_add(1, std::memory_order_relaxed);
    // The answer lies on the stack of RunDirectly, so the delivery is copied into a record that
    // lasts until it arrives.
    auto* sent = static_cast<AnswerOnItsWay*>(PoolCtx_Get(&delivery.handle->requestPool));
    sent->delivery = delivery;
    const auto arrived = [](void* data) {
        // Copied out before the release for the same reason as in AsyncRequestDone: the callback
        // may close the disk that owns the pool.
        const Delivery own = static_cast<AnswerOnItsWay*>(data)->delivery;
        PoolCtx_Release(data);
        Deliver(own);
    };
    file->Post(file, &sent->due, arrived, sent);
}

// Most requests need no more than one transfer. The record, the copies and the locks that others
// need would take as long as that.
bool RunDirectly(DiskLibHandle handle, const IOVector* vector, DiskLibCompletionCB callback,
                 void* clientData) {
    // Traces are written by FinishRequest, which direct requests don't pass through, so tracing
    // sends all of them the long way.
    if (diskLibMiscOptions.ioTraceLevel > 0) {
        return false;
    }
    // Success is filled in beforehand, since a delivery made from this answer is for a finished
    // request.
    const DirectAnswer answer = {{SendAnswer}, {handle, callback, clientData, DISKLIB_SUCCESS}};
    // Without an answer to send, a synchronous request has to be finished when this returns.
    const ExtentDirect result =
        DiskLinkDirect(handle->chain->links, vector, callback == nullptr ? nullptr : &answer);
    if (result == ExtentDirect::Answered) {  // the disk may be closed by now
        return true;
    }
    // Nothing is stored in the range. A read can be met with zeros at once, but a write needs
    // space first and takes the queued way.
    const bool isEmpty = result == ExtentDirect::Absent || result == ExtentDirect::Zeros;
    if (result == ExtentDirect::No || (isEmpty && !vector->read)) {
        return false;
    }
    if (isEmpty) {
        // The copy only sidesteps the const. Its entries point to the caller's buffers, and these
        // are what gets zeroed.
        IOVector zeros = *vector;
        IOV_Zero(&zeros);
    }
    // FinishRequest would do this for a queued write.
    if (!vector->read) {
        DiskLibMarkChanged(handle, vector->startSector, vector->numSectors);
    }
    CountRequest(handle, false, result == ExtentDirect::DoneMerged);
    if (callback != nullptr) {
        // Balances the decrement in Delivery::Run. Without it the count would drop below zero and
        // wrap, and DiskLibWaitForRequests would wait for requests that don't exist.
        handle->requestsInFlight.fetch_add(1, std::memory_order_relaxed);
        Deliver(answer.delivery);
    }
    return true;
}

// An outcome that is known before anything is queued.
DiskLibError Answer(DiskLibError error, DiskLibCompletionCB callback, void* clientData) {
    // A synchronous caller gets the outcome as the return value. Others get it through the
    // callback, which has run when this returns, and DISKLIB_ASYNC means they mustn't expect a
    // second call.
    if (callback == nullptr) {
        return error;
    }
    callback(clientData, error);
    return DISKLIB_ASYNC;
}

DiskLibError ReadOrWrite(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                         void* buffer, bool read, DiskLibCompletionCB callback, void* clientData) {
    // The limit keeps the length in bytes from overflowing; for sectors of 512 bytes and a 64-bit
    // size_t it is 2^55 - 1. A missing buffer is refused even when no sectors are asked for.
    if (buffer == nullptr || numSectors > SIZE_MAX / DISKLIB_SECTOR_SIZE) {
        return Answer(DISKLIB_INVAL, callback, clientData);
    }
    IOVector vector;
    // May lie on the stack for asynchronous requests as well, as QueueAsync copies the entries.
    struct iovec entry;
    IOV_MakeSingleIOV(&vector, &entry, startSector, numSectors, DISKLIB_SECTOR_SIZE, buffer, read);
    return DiskLib_RWv(handle, &vector, callback, clientData);
}

}  // namespace

void DiskLibCountRequests(DiskLibHandle handle, uint32_t* all, uint32_t* merged, uint32_t* split) {
    *all = *merged = *split = 0;
    // Read without a lock while others count, so the three sums needn't belong to the same moment.
    for (const DiskLibRequestCounts& counts : handle->requests) {
        *all += counts.all;
        *merged += counts.merged;
        *split += counts.split;
    }
}

uint32_t DiskLibRequestSize() {
    // The largest record that the pool has to hold, not the only kind: AnswerOnItsWay shares it.
    return sizeof(AsyncRequest);
}

[[gnu::hot]] DiskLibError DiskLib_RWv(DiskLibHandle handle, const IOVector* vector,
                                      DiskLibCompletionCB callback, void* clientData) {
    if (!DiskLibIsInitialized()) {
        return Answer(DISKLIB_NOINIT, callback, clientData);
    }
    // Comes before the checks of handle and vector, so an empty request succeeds whatever else is
    // passed. A null vector falls through and is refused below.
    if (vector != nullptr && vector->numSectors == 0) {
        return Answer(DISKLIB_SUCCESS, callback, clientData);
    }
    if (!DiskLibHandleIsValid(handle) || !DiskLibIOVIsValid(vector)) {
        return Answer(DISKLIB_INVAL, callback, clientData);
    }
    // Has to precede the write, or the recorded changes could be taken for complete while missing
    // it.
    if (!vector->read && handle->writesUntracked.load(std::memory_order_relaxed)) {
        DiskLibForgetChanges(handle);
    }
    if (handle->filtered.load(std::memory_order_acquire)) {
        const DiskLibError error = DiskLibVDFMWake(handle);
        if (!DiskLibOk(error)) {
            return Answer(error, callback, clientData);
        }
    }
    const bool isLogged = Log_IsEnabled(logDetail + 6);
    // A logged request takes the queued way, because only there does it get the number that ties
    // its start to its completion in the log.
    if (!isLogged && RunDirectly(handle, vector, callback, clientData)) {
        return callback == nullptr ? DISKLIB_SUCCESS : DISKLIB_ASYNC;
    }
    const uint32_t id = ++requestsQueued;
    if (isLogged) {
        Log_Level(logDetail + 6,
                  "DISKLIB-LIB   : (#%d) RWv - %s, numEntries: %d, numBytes %lu, startSector: %lu, "
                  "numSectors: %lu\n",
                  id, vector->read ? "read" : "write", vector->numEntries, vector->numBytes,
                  vector->startSector, vector->numSectors);
    }
    // From here on a synchronous caller gets the final error, while an asynchronous one hears of
    // it only through the callback.
    if (callback == nullptr) {
        return RunSync(handle, vector, id);
    }
    QueueAsync(handle, vector, id, callback, clientData);
    return DISKLIB_ASYNC;
}

[[gnu::hot]] DiskLibError DiskLib_Read(DiskLibHandle handle, uint64_t startSector,
                                       uint64_t numSectors, void* buffer,
                                       DiskLibCompletionCB callback, void* clientData) {
    return ReadOrWrite(handle, startSector, numSectors, buffer, true, callback, clientData);
}

[[gnu::hot]] DiskLibError DiskLib_Write(DiskLibHandle handle, uint64_t startSector,
                                        uint64_t numSectors, const void* buffer,
                                        DiskLibCompletionCB callback, void* clientData) {
    // The const can be dropped because a vector with read unset is only a source of data.
    return ReadOrWrite(handle, startSector, numSectors, const_cast<void*>(buffer), false, callback,
                       clientData);
}

bool DiskLibReadSectors(void* handle, uint64_t sector, uint64_t count, void* buffer) {
    return DiskLibOk(
        DiskLib_Read(static_cast<DiskLibHandle>(handle), sector, count, buffer, nullptr, nullptr));
}

bool DiskLibWriteSectors(void* handle, uint64_t sector, uint64_t count, const void* buffer) {
    return DiskLibOk(
        DiskLib_Write(static_cast<DiskLibHandle>(handle), sector, count, buffer, nullptr, nullptr));
}

DiskLibError DiskLib_Wait(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    // The chain goes first, and this thread's waiting callbacks run only when it has nothing left
    // to wait for. A callback may start new requests, so both are asked again until neither has
    // anything.
    while (DiskChainWait(handle->chain) || RunDeliveries()) {
    }
    // Comes after the loop so that the ranges marked by the finished writes are included.
    DiskLibFlushChanges(handle);
    return DISKLIB_SUCCESS;
}

void DiskLibWaitForRequests(DiskLibHandle handle) {
    // Stricter than DiskLib_Wait: a request that another thread still has to deliver counts as
    // well. When this thread can do nothing for it, it gives way and looks again. Acquire pairs
    // with the release in Delivery::Run.
    while (handle->requestsInFlight.load(std::memory_order_acquire) != 0) {
        if (!DiskChainWait(handle->chain) && !RunDeliveries()) {
            std::this_thread::yield();
        }
    }
}

DiskLibError DiskLib_Sync(DiskLibHandle handle, DiskLibCompletionCB callback, void*) {
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB   : Invalid disk handle.\n");
        return DISKLIB_INVAL;
    }
    // Asynchronous callers are refused outright, and their callback isn't called.
    if (callback != nullptr) {
        Log("DISKLIB-LIB   : Asynchronous mode not implemented yet.\n");
        return DISKLIB_INVAL;
    }
    const DiskLibError error = DiskChainSyncData(handle->chain);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Failed to flush disk: %s(%d).\n", DiskLib_Err2String(error), error);
    }
    return error;
}

[[gnu::hot]] bool DiskLibIOVIsValid(const IOVector* vector) {
    if (vector == nullptr || vector->numEntries == 0) {
        return false;
    }
    uint64_t bytes = 0;
    bool valid = true;
    // Stops at the first entry without a buffer. The sum may then be incomplete, which doesn't
    // matter unless the vector carries no data at all.
    for (uint32_t i = 0; i < vector->numEntries && valid; i++) {
        valid = vector->entries[i].iov_base != nullptr;
        bytes += vector->entries[i].iov_len;
    }
    // Replaces the verdict of the loop, where missing buffers have made it invalid, and takes the
    // length from the sectors instead of the entries.
    if (!IOV_HasData(vector)) {
        valid = !vector->read;  // only zeros can travel without a buffer
        bytes = vector->numSectors * DISKLIB_SECTOR_SIZE;
    }
    // The entries have to add up to numBytes, and that, rounded up, to numSectors. With sectors of
    // 512 bytes, 1000 bytes need (1000 + 511) / 512 = 2.
    valid = valid && bytes == vector->numBytes &&
            (bytes + DISKLIB_SECTOR_SIZE - 1) / DISKLIB_SECTOR_SIZE == vector->numSectors;
    if (!valid) {
        Log("DISKLIB-LIB   : iov not valid:\n");
        IOV_Log(vector);
    }
    return valid;
}

void DiskLibAsyncDone(void* result, DiskLibError error) {
    static_cast<std::atomic<DiskLibError>*>(result)->store(error, std::memory_order_release);
}

// --- Progress

DiskLibProgressRecord* DiskLibProgressRecordCreate(uint64_t total, DiskLibProgressFunc function,
                                                   void* clientData) {
    // No function, no record. DiskLibProgressRecordUpdate accepts the null, so callers needn't
    // distinguish.
    if (function == nullptr) {
        return nullptr;
    }
    auto* record = new DiskLibProgressRecord();
    // Counted in sectors, as the updates are. At least 1, so that the function never gets a
    // maximum of zero.
    record->max = total != 0 ? total : 1;
    // A thousandth of the total, which limits the number of reports: 2000000 sectors give a step
    // of 2000. It mustn't be zero, as the update divides by it.
    record->step = total > 999 ? total / 1000 : 1;
    record->function = function;
    record->clientData = clientData;
    return record;
}

void DiskLibProgressRecordUpdate(DiskLibProgressRecord* record, uint64_t bytesDone) {
    if (record == nullptr) {
        return;
    }
    const std::lock_guard guard(record->lock);  // reports come in order
    // Once cancelled or reported complete, the record ignores further updates, so the end is
    // reported once.
    if (record->cancel || record->maxReported) {
        return;
    }
    // What is left over of a sector is dropped on each call, not carried to the next.
    const uint64_t added = bytesDone / DISKLIB_SECTOR_SIZE;
    const uint64_t old = record->cur;
    record->cur = std::min(old + added, record->max);
    const bool atEnd = record->cur == record->max;
    // Reports only when a multiple of the step is crossed or the end is reached. With a step of
    // 2000, going from 3900 to 3950 stays silent (1 and 1), while going to 4100 reports (1 and 2).
    if (!atEnd && added < record->step && record->cur / record->step == old / record->step) {
        return;
    }
    // Called with the lock held, so a slow function holds up other threads that report progress on
    // the same record.
    if (!record->function(record->clientData, record->cur, record->max)) {
        record->cancel = true;
    }
    record->maxReported = atEnd;
}
