// The manager "Simple": every request is done on the calling thread before the call returns. It
// counts what it does and logs that at its end.
#include "io/aioMgrInt.h"
#include "platform/log.h"

namespace {

struct Counters {
    std::atomic<uint32_t> opens;
    std::atomic<uint32_t> reads;
    std::atomic<uint32_t> writes;
    std::atomic<uint32_t> ioctls;
    std::atomic<uint64_t> bytesRead;
    std::atomic<uint64_t> bytesWritten;
};

struct OpenFile {
    FileIODescriptor file;
    Counters* counters;
};

OpenFile* Of(AIOHandle* handle) {
    return static_cast<OpenFile*>(handle->area);
}

void SimpleGetSizes(uint64_t* managerSize, uint64_t* handleSize) {
    *managerSize = sizeof(Counters);
    *handleSize = sizeof(OpenFile);
}

bool SimpleInit(AIOMgrEntry*) {
    return true;
}

void SimpleExit(AIOMgrEntry* manager) {
    const auto* counters = static_cast<const Counters*>(manager->area);
    if (counters->opens != 0) {
        Log("AIOMGR-S : stat o=%d r=%d w=%d i=%d br=%ld bw=%ld\n", counters->opens.load(),
            counters->reads.load(), counters->writes.load(), counters->ioctls.load(),
            counters->bytesRead.load(), counters->bytesWritten.load());
    }
}

AIOMgrError SimpleOpen(AIOMgrEntry* manager, AIOHandle* handle, const char* path, uint32_t access,
                       uint32_t action) {
    OpenFile* open = Of(handle);
    open->counters = static_cast<Counters*>(manager->area);
    open->counters->opens++;
    return AIOMgrFileOpen(handle, path, access, action);
}

AIOMgrError SimpleClose(AIOHandle* handle) {
    return AIOMgrFromFileIO(FileIO_Close(&Of(handle)->file));
}

AIOMgrError Answer(AIOMgrError error, uint32_t token, uint64_t bytes, AIOMgrCmplFn completion,
                   void* clientData) {
    if (completion == nullptr) {
        return error;
    }
    completion(clientData, token, bytes, error);
    return AIOMGR_ASYNC;
}

AIOMgrError SimpleQueue(AIOHandle* handle, const struct iovec* entries, uint32_t count, bool write,
                        uint64_t offset, uint64_t bytes, uint32_t token, AIOMgrCmplFn completion,
                        void* clientData) {
    const OpenFile* open = Of(handle);
    size_t done = 0;
    FileIOResult result;
    if (write) {
        open->counters->writes.fetch_add(1, std::memory_order_relaxed);
        open->counters->bytesWritten.fetch_add(bytes, std::memory_order_relaxed);
        result =
            FileIO_Pwritev(&open->file, entries, static_cast<int>(count), offset, bytes, &done);
    } else {
        open->counters->reads.fetch_add(1, std::memory_order_relaxed);
        open->counters->bytesRead.fetch_add(bytes, std::memory_order_relaxed);
        result = FileIO_Preadv(&open->file, entries, static_cast<int>(count), offset, bytes, &done);
    }
    return Answer(AIOMgrFromFileIO(result), token, done, completion, clientData);
}

AIOMgrError SimplePosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t token,
                             AIOMgrCmplFn completion, void* clientData) {
    const OpenFile* open = Of(handle);
    open->counters->ioctls++;
    return Answer(AIOMgrIoctl(&open->file, request, argument), token, 0, completion, clientData);
}

bool SimpleWait(AIOHandle*) {
    return false;
}

bool SimpleIsHandleAsync(AIOHandle*) {
    return false;
}

void SimpleForceSyncMode(AIOHandle*, bool) {}

}  // namespace

const AIOMgrInterface gSimpleAIOMgr = {
    .name = "Simple",
    .GetSizes = SimpleGetSizes,
    .Init = SimpleInit,
    .Exit = SimpleExit,
    .Open = SimpleOpen,
    .Close = SimpleClose,
    .Queue = SimpleQueue,
    .QueueReserved = AIOMgrFileQueueReserved,
    .PosixIoctl = SimplePosixIoctl,
    .Wait = SimpleWait,
    .GetSize = AIOMgrFileGetSize,
    .Truncate = AIOMgrFileTruncate,
    .Sync = AIOMgrFileSync,
    .IsHandleAsync = SimpleIsHandleAsync,
    .ForceSyncMode = SimpleForceSyncMode,
    .LogStats = nullptr,
    .SupportsFileSize = AIOMgrFileSupportsFileSize,
    .GetAllocSize = AIOMgrFileGetAllocSize,
    .SetAllocSize = nullptr,
    .GetFlags = AIOMgrFileGetFlags,
    .GetFD = AIOMgrFileGetFD,
};
