// What the managers of ordinary files have in common.
#include <errno.h>

#include <algorithm>

#include "base/util.h"
#include "base/verify.h"
#include "io/aioMgrInt.h"
#include "io/genericAIOMgr.h"
#include "io/kernelAIOMgr.h"

namespace {

FileIODescriptor* FileOf(AIOHandle* handle) {
    return static_cast<FileIODescriptor*>(handle->area);
}

}  // namespace

bool AIOMgrIsBuiltIn(const AIOHandle* handle) {
    return handle != nullptr &&
           (handle->interface == &gSimpleAIOMgr || handle->interface == &gGenericAIOMgrInterface ||
            handle->interface == &gKernelAioMgrInterface);
}

AIOMgrError AIOMgrFileOpen(AIOHandle* handle, const char* path, uint32_t access, uint32_t action) {
    FileIO_Invalidate(FileOf(handle));
    return AIOMgrFromFileIO(
        FileIO_Open(FileOf(handle), path, access, static_cast<FileIOOpenAction>(action)));
}

void AIOMgrFileQueueReserved() {
    NOT_IMPLEMENTED();
}

AIOMgrError AIOMgrFileGetSize(AIOHandle* handle, uint64_t* size) {
    const int64_t length = FileIO_GetSize(FileOf(handle));
    *size = static_cast<uint64_t>(length);
    return length < 0 ? AIOMgrFromErrno(errno) : AIOMGR_SUCCESS;
}

AIOMgrError AIOMgrFileTruncate(AIOHandle* handle, uint64_t size) {
    return FileIO_Truncate(FileOf(handle), size) ? AIOMGR_SUCCESS : AIOMgrFromErrno(errno);
}

AIOMgrError AIOMgrFileSync(AIOHandle* handle) {
    return AIOMgrFromFileIO(FileIO_Sync(FileOf(handle)));
}

bool AIOMgrFileSupportsFileSize(AIOHandle* handle, uint64_t size) {
    return FileIO_SupportsFileSize(FileOf(handle), size);
}

AIOMgrError AIOMgrFileGetAllocSize(AIOHandle* handle, uint64_t* logicalSize,
                                   uint64_t* allocatedSize) {
    return AIOMgrFromFileIO(FileIO_GetAllocSize(FileOf(handle), logicalSize, allocatedSize));
}

AIOMgrError AIOMgrFileGetFlags(AIOHandle* handle, uint32_t* access) {
    *access = FileIO_GetFlags(FileOf(handle));
    return AIOMGR_SUCCESS;
}

AIOMgrError AIOMgrFileGetFD(AIOHandle* handle, int32_t* descriptor) {
    *descriptor = FileOf(handle)->descriptor;
    return AIOMGR_SUCCESS;
}

bool AIOMgrQueueingFileIsAsync(AIOHandle*) {
    return true;
}

void AIOMgrQueueingFileForceSyncMode(AIOHandle* handle, bool on) {
    auto* file = static_cast<AIOMgrQueueingFile*>(handle->area);
    if (on) {
        file->forcedSync++;
        handle->interface->Wait(handle);
    } else {
        file->forcedSync--;
    }
}

bool AIOMgrReadFromMemory(AIOMgrQueueingFile* open, const iovec* entries, uint32_t count,
                          uint64_t offset, uint64_t bytes) {
    constexpr uint64_t worthWhile = 65536;  // beyond, another thread does the copying better
    if (bytes > worthWhile || (open->file.access & FILEIO_OPEN_ACCESS_UNBUFFERED) != 0 ||
        open->forcedSync > 0 || !open->readsFromMemory.load(std::memory_order_relaxed)) {
        return false;
    }
    const ssize_t moved = preadv2(open->file.descriptor, entries, static_cast<int>(count),
                                  static_cast<off_t>(offset), RWF_NOWAIT);
    if (moved == -1 && errno == EOPNOTSUPP) {
        open->readsFromMemory.store(false, std::memory_order_relaxed);
    }
    return moved == static_cast<ssize_t>(bytes);
}

void AIOMgrEntries::Keep(const iovec* entries, uint32_t count) {
    mCount = count;
    mEntries =
        count <= room ? mKept : static_cast<iovec*>(UtilSafeMalloc0(count * sizeof *entries));
    std::copy_n(entries, count, mEntries);
}

void AIOMgrEntries::Forget() {
    if (mEntries != mKept) {
        free(mEntries);
    }
}

Owned<char> AIOMgrAlignedBuffer(size_t size) {
    constexpr size_t alignment = 4096;
    return Owned<char>(static_cast<char*>(
        aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment)));
}
