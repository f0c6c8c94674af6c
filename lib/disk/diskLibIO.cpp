// Reading and writing disks.
#include <atomic>
#include <chrono>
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

namespace {

constexpr uint32_t storedEntries = 128;
constexpr uint32_t ioCountStep = 50000;
// How often a request may be found missing, with nothing in flight, before it counts as lost: at
// first without a pause, then about a minute. Turns, as a clock runs on while a process is stopped.
constexpr int turnsWithoutPause = 1000;
constexpr int turnsUntilLost = turnsWithoutPause + 60000;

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
        char hex[3 * bytesInLine + 1] = {};
        char text[bytesInLine + 1] = {};
        for (uint32_t i = 0; i < bytesInLine; i++) {
            const uint8_t byte = data[line + i];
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

void CountRequest(DiskLibHandle handle, const DiskLinkCompletionRecord& record) {
    const auto add = [](uint32_t* counter) {
        return std::atomic_ref(*counter).fetch_add(1, std::memory_order_relaxed) + 1;
    };
    if (record.numSplit.load(std::memory_order_relaxed) != 0) {
        add(&handle->numSplitIOs);
    } else if (record.numMerged.load(std::memory_order_relaxed) != 0) {
        add(&handle->numMergedIOs);
    }
    if (const uint32_t count = add(&handle->numIOs); count % ioCountStep == 0) {
        Log("DISKLIB-LIB   : numIOs = %d numMergedIOs = %d numSplitIOs = %d\n", count,
            handle->numMergedIOs, handle->numSplitIOs);
    }
}

void FinishRequest(const Request* request, DiskLibError error) {
    const IOVector* vector = request->vector;
    // Nobody knows how far a failed write came, so its range counts as changed.
    if (!vector->read && error != DISKLIB_RDONLY && error != DISKLIB_OUTOFRANGE) {
        DiskLibMarkChanged(request->handle, vector->startSector, vector->numSectors);
    }
    if (diskLibMiscOptions.ioTraceLevel > 0) {
        Trace(vector);
    }
    const uint32_t completed = ++requestsCompleted;
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : RWv failed ioId: #%d (%d) (%d) %s.\n", request->id, error,
            DiskLibErrorCode(error), "");
    } else if (Log_IsEnabled(logDetail + 11)) {
        Log_Level(logDetail + 11, "DISKLIB-LIB   : I/O #%d completed successfully (%d ops Qed).\n",
                  request->id, requestsQueued - completed);
    }
    CountRequest(request->handle, request->record);
}

void SyncRequestDone(void* data, DiskLibError error) {
    auto* request = static_cast<Request*>(data);
    FinishRequest(request, error);
    request->result.store(error, std::memory_order_release);
}

void AsyncRequestDone(void* data, DiskLibError error) {
    auto* request = static_cast<AsyncRequest*>(data);
    FinishRequest(request, error);
    const DiskLibCompletionCB callback = request->callback;
    void* clientData = request->clientData;
    DiskLibHandle handle = request->handle;
    free(request->copy.ownedEntries);
    request->~AsyncRequest();
    // Back before the callback, which may close the disk.
    PoolCtx_Release(request);
    handle->requestsInFlight.fetch_sub(1, std::memory_order_release);
    callback(clientData, error);
}

// --- Queuing

void PrepareRequest(Request* request, DiskLibHandle handle, const IOVector* vector, uint32_t id,
                    DiskLibCompletionCB done) {
    DiskLinkCompletionRecordInit(&request->record, vector->numBytes, done, request);
    request->handle = handle;
    request->vector = vector;
    request->id = id;
    request->result.store(DISKLIB_ASYNC, std::memory_order_relaxed);
}

void QueueAsync(DiskLibHandle handle, const IOVector* vector, uint32_t id,
                DiskLibCompletionCB callback, void* clientData) {
    auto* request = new (PoolCtx_Get(&handle->requestPool)) AsyncRequest;
    request->callback = callback;
    request->clientData = clientData;
    IOV_DuplicateStatic(vector, storedEntries, request->entries, &request->copy);
    PrepareRequest(request, handle, &request->copy, id, AsyncRequestDone);
    handle->requestsInFlight.fetch_add(1, std::memory_order_relaxed);
    DiskChainRWv(handle->chain, &request->copy, &request->record, 0);
}

DiskLibError RunSync(DiskLibHandle handle, const IOVector* vector, uint32_t id) {
    Request request;
    PrepareRequest(&request, handle, vector, id, SyncRequestDone);
    DiskChainRWv(handle->chain, vector, &request.record, 0);
    // A request can go on with further I/O of its own between two looks at the chain.
    for (int turns = 0;; turns++) {
        const DiskLibError result = request.result.load(std::memory_order_acquire);
        if (result != DISKLIB_ASYNC) {
            return result;
        }
        if (DiskChainWait(handle->chain)) {
            turns = 0;
        } else if (turns > turnsUntilLost) {
            Log("DISKLIB-LIB   : no answer. numBytes didn't reach 0. Dumping iov.\n");
            IOV_Log(vector);
            Panic("DISKLIB-LIB   : a request was lost.\n");
        } else if (turns > turnsWithoutPause) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        } else {
            std::this_thread::yield();
        }
    }
}

// An outcome that is known before anything is queued.
DiskLibError Deliver(DiskLibError error, DiskLibCompletionCB callback, void* clientData) {
    if (callback == nullptr) {
        return error;
    }
    callback(clientData, error);
    return DISKLIB_ASYNC;
}

DiskLibError ReadOrWrite(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                         void* buffer, bool read, DiskLibCompletionCB callback, void* clientData) {
    if (buffer == nullptr || numSectors > SIZE_MAX / DISKLIB_SECTOR_SIZE) {
        return Deliver(DISKLIB_INVAL, callback, clientData);
    }
    IOVector vector;
    struct iovec entry;
    IOV_MakeSingleIOV(&vector, &entry, startSector, numSectors, DISKLIB_SECTOR_SIZE, buffer, read);
    return DiskLib_RWv(handle, &vector, callback, clientData);
}

}  // namespace

uint32_t DiskLibRequestSize() {
    return sizeof(AsyncRequest);
}

DiskLibError DiskLib_RWv(DiskLibHandle handle, const IOVector* vector, DiskLibCompletionCB callback,
                         void* clientData) {
    const uint32_t id = ++requestsQueued;
    if (!DiskLibIsInitialized()) {
        return Deliver(DISKLIB_NOINIT, callback, clientData);
    }
    if (vector != nullptr && vector->numSectors == 0) {
        return Deliver(DISKLIB_SUCCESS, callback, clientData);
    }
    if (!DiskLibHandleIsValid(handle) || !DiskLibIOVIsValid(vector)) {
        return Deliver(DISKLIB_INVAL, callback, clientData);
    }
    if (Log_IsEnabled(logDetail + 6)) {
        Log_Level(logDetail + 6,
                  "DISKLIB-LIB   : (#%d) RWv - %s, numEntries: %d, numBytes %lu, startSector: %lu, "
                  "numSectors: %lu\n",
                  id, vector->read ? "read" : "write", vector->numEntries, vector->numBytes,
                  vector->startSector, vector->numSectors);
    }
    if (!vector->read && handle->writesUntracked.load(std::memory_order_relaxed)) {
        DiskLibForgetChanges(handle);
    }
    if (callback == nullptr) {
        return RunSync(handle, vector, id);
    }
    QueueAsync(handle, vector, id, callback, clientData);
    return DISKLIB_ASYNC;
}

DiskLibError DiskLib_Read(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, DiskLibCompletionCB callback, void* clientData) {
    return ReadOrWrite(handle, startSector, numSectors, buffer, true, callback, clientData);
}

DiskLibError DiskLib_Write(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           const void* buffer, DiskLibCompletionCB callback, void* clientData) {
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
    DiskChainWait(handle->chain);
    DiskLibFlushChanges(handle);
    return DISKLIB_SUCCESS;
}

void DiskLibWaitForRequests(DiskLibHandle handle) {
    while (handle->requestsInFlight.load(std::memory_order_acquire) != 0) {
        if (!DiskChainWait(handle->chain)) {
            std::this_thread::yield();
        }
    }
}

DiskLibError DiskLib_Sync(DiskLibHandle handle, DiskLibCompletionCB callback, void*) {
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB   : Invalid disk handle.\n");
        return DISKLIB_INVAL;
    }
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

bool DiskLibIOVIsValid(const IOVector* vector) {
    if (vector == nullptr || vector->numEntries == 0) {
        return false;
    }
    uint64_t bytes = 0;
    bool valid = true;
    for (uint32_t i = 0; i < vector->numEntries && valid; i++) {
        valid = vector->entries[i].iov_base != nullptr;
        bytes += vector->entries[i].iov_len;
    }
    const struct iovec& first = vector->entries[0];
    if (first.iov_len == 0 && first.iov_base == reinterpret_cast<void*>(iovNoData)) {
        valid = !vector->read;  // only zeros can travel without a buffer
        bytes = vector->numSectors * DISKLIB_SECTOR_SIZE;
    }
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
    if (function == nullptr) {
        return nullptr;
    }
    auto* record = new DiskLibProgressRecord();
    record->max = total != 0 ? total : 1;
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
    if (record->cancel || record->maxReported) {
        return;
    }
    const uint64_t added = bytesDone / DISKLIB_SECTOR_SIZE;
    const uint64_t old = record->cur;
    record->cur = std::min(old + added, record->max);
    const bool atEnd = record->cur == record->max;
    if (!atEnd && added < record->step && record->cur / record->step == old / record->step) {
        return;
    }
    if (!record->function(record->clientData, record->cur, record->max)) {
        record->cancel = true;
    }
    record->maxReported = atEnd;
}
