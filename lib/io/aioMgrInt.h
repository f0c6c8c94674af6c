// What the registry gives each manager, and what the managers share.
#pragma once

#include <atomic>

#include "base/owned.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "thread/workerInt.h"

struct AIOMgrEntry {
    const AIOMgrInterface* interface;
    void* area;  // the manager's own state, zero at first
    uint64_t handleSize;
    uint32_t references;  // one of the registry, one of each open handle
    bool enabled;
    bool deleted;
};

struct AIOHandle {
    AIOMgrEntry* manager;
    const AIOMgrInterface* interface;
    void* area;  // the manager's state of this file, zero at first
};

// Whether one of the library's own managers has the file open; false for NULL.
bool AIOMgrIsBuiltIn(const AIOHandle* handle);

// The errors of the file layer as those of a manager. A failure is never 0, whatever errno holds.
AIOMgrError AIOMgrFromErrno(int error);
AIOMgrError AIOMgrFromFileIO(FileIOResult result);

// An ioctl on the open file, with super-user rights when it was opened for that.
AIOMgrError AIOMgrIoctl(const FileIODescriptor* file, int32_t request, uint64_t argument);

// Slots for managers that work with an ordinary open file, which their handle areas begin with.
AIOMgrError AIOMgrFileOpen(AIOHandle* handle, const char* path, uint32_t access, uint32_t action);
[[noreturn]] void AIOMgrFileQueueReserved();
AIOMgrError AIOMgrFileGetSize(AIOHandle* handle, uint64_t* size);
AIOMgrError AIOMgrFileTruncate(AIOHandle* handle, uint64_t size);
AIOMgrError AIOMgrFileSync(AIOHandle* handle);
bool AIOMgrFileSupportsFileSize(AIOHandle* handle, uint64_t size);
AIOMgrError AIOMgrFileGetAllocSize(AIOHandle* handle, uint64_t* logicalSize,
                                   uint64_t* allocatedSize);
AIOMgrError AIOMgrFileGetFlags(AIOHandle* handle, uint32_t* access);
AIOMgrError AIOMgrFileGetFD(AIOHandle* handle, int32_t* descriptor);

struct AIOMgrQueueingFile;

// A function that is due where the completions of a file are called. It may free the record.
struct AIOMgrDue : WorkerItem {
    AIOMgrQueueingFile* file;
};

// The same where requests may be queued: the areas then begin with this.
struct AIOMgrQueueingFile {
    FileIODescriptor file;
    void (*Post)(AIOMgrQueueingFile* file, AIOMgrDue* due, WorkerFn done, void* data);
    std::atomic<uint32_t> forcedSync = 0;      // requests are done at once while this isn't 0
    std::atomic<bool> readsFromMemory = true;  // unless the file system can't
};
bool AIOMgrQueueingFileIsAsync(AIOHandle* handle);
void AIOMgrQueueingFileForceSyncMode(AIOHandle* handle, bool on);
// What the system has in its memory needs no other thread: reads a piece of that, if it is small,
// and leaves the completion to the caller. FALSE: the request must be queued.
bool AIOMgrReadFromMemory(AIOMgrQueueingFile* open, const iovec* entries, uint32_t count,
                          uint64_t offset, uint64_t bytes);

// A copy of a caller's entries for as long as a queued request needs them: short lists stay within
// the record. For records of a request pool, so that nothing is set up by itself.
class AIOMgrEntries {
public:
    void Keep(const iovec* entries, uint32_t count);
    void Forget();

    const iovec* entries() const {
        return mEntries;
    }
    int count() const {
        return static_cast<int>(mCount);
    }

private:
    static constexpr uint32_t room = 16;

    iovec* mEntries;
    uint32_t mCount;
    iovec mKept[room];
};

// Memory that a file opened unbuffered can be read into and written from, or NULL.
Owned<char> AIOMgrAlignedBuffer(size_t size);
