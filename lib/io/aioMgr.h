// I/O managers: named ways of reading and writing a file, behind one interface.
//
// A file is opened through a manager chosen by name; NULL means "Simple", which does everything on
// the calling thread. The host registers others when it wants them. Any thread may call everything
// here, but a handle is closed once, when no request on it is in flight.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

struct AIOHandle;
struct AIOMgrEntry;

// The type in the low byte, a code from bit 16 on.
typedef uint64_t AIOMgrError;

// The types; as they stand they are errors with the code 0.
constexpr AIOMgrError AIOMGR_SUCCESS = 0;  // the code is what an ioctl returned
constexpr AIOMgrError AIOMGR_ASYNC = 1;    // queued: the completion was or will be called, once
constexpr AIOMgrError AIOMGR_ERRNO = 2;
constexpr AIOMgrError AIOMGR_FILEIO = 3;  // the code is a FileIOResult
constexpr AIOMgrError AIOMGR_INVALID = 5;
constexpr AIOMgrError AIOMGR_SECTOR_CHECK = 6;
constexpr AIOMgrError AIOMGR_END_OF_FILE = 9;
constexpr AIOMgrError AIOMGR_CORRUPT = 10;
constexpr AIOMgrError AIOMGR_READ_ONLY = 11;
constexpr AIOMgrError AIOMGR_DODER = 12;
constexpr AIOMgrError AIOMGR_HTTP = 13;  // the code is an HttpError
constexpr AIOMgrError AIOMGR_UNSUPPORTED = 14;

constexpr AIOMgrError AIOMgr_MakeError(AIOMgrError type, uint32_t code) {
    return uint64_t{code} << 16 | type;
}
constexpr AIOMgrError AIOMgr_ErrorType(AIOMgrError error) {
    return error & 0xFF;
}
constexpr uint32_t AIOMgr_ErrorCode(AIOMgrError error) {
    return static_cast<uint32_t>(error >> 16);
}

extern "C" {

typedef void (*AIOMgrCmplFn)(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error);

// What a manager implements. A queue result of type AIOMGR_ASYNC means that the completion was or
// will be called exactly once; any other result is final and no completion follows. Without a
// completion the request is finished before the call returns.
struct AIOMgrInterface {
    const char* name;  // compared without regard to case
    void (*GetSizes)(uint64_t* managerSize, uint64_t* handleSize);
    bool (*Init)(AIOMgrEntry* manager);
    void (*Exit)(AIOMgrEntry* manager);
    AIOMgrError (*Open)(AIOMgrEntry* manager, AIOHandle* handle, const char* path, uint32_t access,
                        uint32_t action);
    AIOMgrError (*Close)(AIOHandle* handle);
    AIOMgrError (*Queue)(AIOHandle* handle, const struct iovec* entries, uint32_t count, bool write,
                         uint64_t offset, uint64_t bytes, uint32_t token, AIOMgrCmplFn completion,
                         void* clientData);
    void (*QueueReserved)(void);
    AIOMgrError (*PosixIoctl)(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t token,
                              AIOMgrCmplFn completion, void* clientData);
    bool (*Wait)(AIOHandle* handle);
    AIOMgrError (*GetSize)(AIOHandle* handle, uint64_t* size);
    AIOMgrError (*Truncate)(AIOHandle* handle, uint64_t size);
    AIOMgrError (*Sync)(AIOHandle* handle);
    bool (*IsHandleAsync)(AIOHandle* handle);
    void (*ForceSyncMode)(AIOHandle* handle, bool on);
    void (*LogStats)(AIOMgrEntry* manager);  // may be NULL
    bool (*SupportsFileSize)(AIOHandle* handle, uint64_t size);
    AIOMgrError (*GetAllocSize)(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize);
    // May be NULL.
    AIOMgrError (*SetAllocSize)(AIOHandle* handle, uint64_t size, AIOMgrCmplFn completion,
                                void* clientData);
    AIOMgrError (*GetFlags)(AIOHandle* handle, uint32_t* access);
    AIOMgrError (*GetFD)(AIOHandle* handle, int32_t* descriptor);
};

extern const AIOMgrInterface gSimpleAIOMgr;
// The managers that AIOMgr_Init registers, ended by NULL.
extern const AIOMgrInterface* const gAIOMgrs[];

// Calls pair up; the last clean-up ends all managers, whatever handles are open.
bool AIOMgr_Init(void);
void AIOMgr_Cleanup(void);

// FALSE when the manager refuses. The table must stay as long as the manager. A name is registered
// once.
bool AIOMgr_AddMgr(const AIOMgrInterface* interface);
// No more opens; the manager ends when its last handle is closed.
void AIOMgr_DelMgr(const AIOMgrInterface* interface);
void AIOMgr_EnableMgr(bool enable, const AIOMgrInterface* interface);
void AIOMgr_LogStats(void);

// `access` and `action` as for FileIO_Open. On a failure *handle stays as it was.
AIOMgrError AIOMgr_Open(AIOHandle** handle, const char* path, uint32_t access, uint32_t action,
                        const char* managerName);
// Tries again every 300 ms while others hold the file's lock.
AIOMgrError AIOMgr_OpenWithRetry(AIOHandle** handle, const char* path, uint32_t access,
                                 uint32_t action, const char* managerName, uint32_t retries);
// The handle is gone afterwards, also when closing failed.
AIOMgrError AIOMgr_Close(AIOHandle* handle);

// `bytes` is the sum of the entries. The token goes back to the completion.
AIOMgrError AIOMgr_Queue(AIOHandle* handle, const struct iovec* entries, uint32_t count, bool write,
                         uint64_t offset, uint64_t bytes, uint32_t token, AIOMgrCmplFn completion,
                         void* clientData);
AIOMgrError AIOMgr_PosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t token,
                              AIOMgrCmplFn completion, void* clientData);
AIOMgrError AIOMgr_SyncPosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument);
// Until no request is in flight; TRUE when there was one.
bool AIOMgr_Wait(AIOHandle* handle);
AIOMgrError AIOMgr_GetSize(AIOHandle* handle, uint64_t* size);
AIOMgrError AIOMgr_Truncate(AIOHandle* handle, uint64_t size);
AIOMgrError AIOMgr_Sync(AIOHandle* handle);
bool AIOMgr_IsHandleAsync(AIOHandle* handle);
void AIOMgr_ForceSyncMode(AIOHandle* handle, bool on);
bool AIOMgr_SupportsFileSize(AIOHandle* handle, uint64_t size);
AIOMgrError AIOMgr_GetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize);
AIOMgrError AIOMgr_SetAllocSize(AIOHandle* handle, uint64_t size, AIOMgrCmplFn completion,
                                void* clientData);
AIOMgrError AIOMgr_GetFlags(AIOHandle* handle, uint32_t* access);
AIOMgrError AIOMgr_GetFD(AIOHandle* handle, int32_t* descriptor);

// Constant texts: as a message-id text, and in English alone.
const char* AIOMgr_Err2MsgString(AIOMgrError error);
const char* AIOMgr_Err2String(AIOMgrError error);

[[noreturn]] void AIOMgrCommonGetSectorSize(void);
}
