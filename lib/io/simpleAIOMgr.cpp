// The manager "Simple": every request is done on the calling thread before the call returns. It
// counts what it does and logs that at its end.
#include "base/threadSlots.h"
#include "io/aioMgrInt.h"
#include "io/fileIOInt.h"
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

using Statistics = ThreadSlots<Counters>;

// Lies in the manager's area, which has room to align it.
Statistics* StatisticsOf(const AIOMgrEntry* entry) {
    // Rounds up to a multiple of the alignment: if that is 64, an area at 0x1010 gives 0x1040, and
    // one at 0x1040 stays. The extra alignof in SimpleGetSizes makes room for the shift.
    constexpr uintptr_t alignment = alignof(Statistics);
    const auto area = reinterpret_cast<uintptr_t>(entry->area);
    return reinterpret_cast<Statistics*>((area + alignment - 1) / alignment * alignment);
}

// The descriptor has to stay first: the shared AIOMgrFile functions get only the handle and cannot
// know this type. The statistics are kept here because requests come with a handle but without the
// manager's entry.
struct OpenFile {
    FileIODescriptor file;
    Statistics* statistics;
};

OpenFile* Of(AIOHandle* handle) {
    return static_cast<OpenFile*>(handle->area);
}

template <typename Number>
void Add(std::atomic<Number>& counter, Number amount) {
    counter.fetch_add(amount, std::memory_order_relaxed);
}

void SimpleGetSizes(uint64_t* managerSize, uint64_t* handleSize) {
    *managerSize = sizeof(Statistics) + alignof(Statistics);
    *handleSize = sizeof(OpenFile);
}

// Sets nothing up. The counters are used as they lie in the area, which must therefore come zeroed
// for the totals to be right.
bool SimpleInit(AIOMgrEntry*) {
    return true;
}

void SimpleExit(AIOMgrEntry* entry) {
    Counters sum = {};
    for (const Counters& slot : *StatisticsOf(entry)) {
        sum.opens += slot.opens;
        sum.reads += slot.reads;
        sum.writes += slot.writes;
        sum.ioctls += slot.ioctls;
        sum.bytesRead += slot.bytesRead;
        sum.bytesWritten += slot.bytesWritten;
    }
    // A handle gets its statistics when it is opened, so without opens there is nothing else to
    // report. Failed attempts count as opens too.
    if (sum.opens != 0) {
        Log("AIOMGR-S : stat o=%d r=%d w=%d i=%d br=%ld bw=%ld\n", sum.opens.load(),
            sum.reads.load(), sum.writes.load(), sum.ioctls.load(), sum.bytesRead.load(),
            sum.bytesWritten.load());
    }
}

AIOMgrError SimpleOpen(AIOMgrEntry* entry, AIOHandle* handle, const char* path, uint32_t access,
                       uint32_t action) {
    OpenFile* open = Of(handle);
    open->statistics = StatisticsOf(entry);
    Add(open->statistics->Own().opens, 1U);
    return AIOMgrFileOpen(handle, path, access, action);
}

AIOMgrError SimpleClose(AIOHandle* handle) {
    return AIOMgrFromFileIO(FileIO_Close(&Of(handle)->file));
}

// Without a completion, the error is the return value and the byte count is dropped. With one, the
// completion gets both on this thread before the return, and the caller sees AIOMGR_ASYNC even
// after a failure. A caller must not hold a lock that its completion would wait for.
AIOMgrError Answer(AIOMgrError error, uint32_t token, uint64_t bytes, AIOMgrCmplFn completion,
                   void* clientData) {
    if (completion == nullptr) {
        return error;
    }
    completion(clientData, token, bytes, error);
    return AIOMGR_ASYNC;
}

[[gnu::hot]] AIOMgrError SimpleQueue(AIOHandle* handle, const struct iovec* entries, uint32_t count,
                                     bool write, uint64_t offset, uint64_t bytes, uint32_t token,
                                     AIOMgrCmplFn completion, void* clientData) {
    const OpenFile* open = Of(handle);
    Counters& counters = open->statistics->Own();
    Add(write ? counters.writes : counters.reads, 1U);
    // Counts what was asked for, not what was moved: a read of 4096 bytes that ends after 1000
    // adds 4096 here, while its completion is told 1000.
    Add(write ? counters.bytesWritten : counters.bytesRead, bytes);
    // This short way reports nothing but full success, so it is kept for callers without a
    // completion. When it declines, the whole request is done below from its first byte.
    if (completion == nullptr &&
        FileIOMoveAtOnce(&open->file, write, entries, count, offset, bytes)) {
        return AIOMGR_SUCCESS;
    }
    size_t done = 0;
    const FileIOResult result = (write ? FileIO_Pwritev : FileIO_Preadv)(
        &open->file, entries, static_cast<int>(count), offset, bytes, &done);
    return Answer(AIOMgrFromFileIO(result), token, done, completion, clientData);
}

AIOMgrError SimplePosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t token,
                             AIOMgrCmplFn completion, void* clientData) {
    const OpenFile* open = Of(handle);
    Add(open->statistics->Own().ioctls, 1U);
    return Answer(AIOMgrIoctl(&open->file, request, argument), token, 0, completion, clientData);
}

// A request is over when its call returns, so there is never one to wait for.
bool SimpleWait(AIOHandle*) {
    return false;
}

bool SimpleIsHandleAsync(AIOHandle*) {
    return false;
}

void SimpleForceSyncMode(AIOHandle*, bool) {}

}  // namespace

// LogStats and SetAllocSize are null, so a caller must test them before a call.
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
