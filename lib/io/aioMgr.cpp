/*
 * Keeps the registered I/O managers and passes each request on a handle to the manager that opened
 * it. A manager is counted: one reference for its registration, one for each open handle and one
 * while its statistics are logged; whoever drops the last one takes it off the list and ends it.
 * AIOMgr_Init has to come first, because it creates the lock that guards the list. Managers'
 * functions run outside that lock, so a reference, not the lock, keeps a manager alive during a
 * call.
 */
#include "io/aioMgr.h"

#include <errno.h>
#include <stdlib.h>
#include <strings.h>

#include <list>

#include "base/util.h"
#include "base/verify.h"
#include "io/aioMgrInt.h"
#include "io/superUserInt.h"
#include "net/httpError.h"
#include "platform/kernel.h"
#include "system/err.h"
#include "system/msgId.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"

namespace {

// Created on first use, because AIOMgr_Init needs a lock before it can create the other one.
// AIOMgr_Cleanup leaves it in place for a later AIOMgr_Init.
std::atomic<MXUserExclLock*> initLockStorage;
uint32_t initCount;    // under the init lock
MXUserExclLock* lock;  // guards the list, references and flags; never held in a manager's function
std::list<AIOMgrEntry*> managers;  // in the order of registration

MXUserExclLock* InitLock() {
    return MXUser_CreateSingletonExclLockInt(&initLockStorage, "aioMgrInitLock", 0xF0005095);
}

// A record with room behind it, all zero, and the address of that room.
template <typename Record>
Record* AllocateWithArea(uint64_t size) {
    // Rounds up to a multiple of 16 to keep the area aligned: a record of 40 bytes puts it at
    // offset 48. Record and area are one block, so a single free releases both.
    constexpr size_t recordSize = (sizeof(Record) + 15) & ~size_t{15};
    auto* record = static_cast<Record*>(UtilSafeCalloc0(1, recordSize + size));
    record->area = reinterpret_cast<char*>(record) + recordSize;
    return record;
}

// Under the lock.
AIOMgrEntry* FindByName(const char* name) {
    for (AIOMgrEntry* manager : managers) {
        if (strcasecmp(manager->interface->name, name) == 0) {
            return manager;
        }
    }
    return nullptr;
}

// Under the lock.
AIOMgrEntry* FindByTable(const AIOMgrInterface* interface) {
    for (AIOMgrEntry* manager : managers) {
        if (manager->interface == interface && !manager->deleted) {
            return manager;
        }
    }
    return nullptr;
}

// Takes the lock itself, so the caller must not hold it.
void RefuseTwin(const AIOMgrInterface* interface) {
    const MXUserExclGuard locked(lock);
    if (FindByName(interface->name) != nullptr) {
        Panic("%s: Attempt to insert AIOMgr %s twice.\n", "AIOMgr_AddMgr", interface->name);
    }
}

// The manager must be off the list already. Exit comes before free, since the manager's own area
// lies in the same block.
void End(AIOMgrEntry* manager) {
    manager->interface->Exit(manager);
    free(manager);
}

void Release(AIOMgrEntry* manager) {
    bool last;
    {
        const MXUserExclGuard locked(lock);
        // Counting down and leaving the list happen under one hold of the lock, so no thread can
        // find a manager that has no references left. Exit then runs after the lock is released.
        last = --manager->references == 0;
        if (last) {
            managers.remove(manager);
        }
    }
    if (last) {
        End(manager);
    }
}

}  // namespace

// Zero becomes EIO, so that a failure doesn't end up without a reason. ENOENT, which is 2, gives 2
// << 16 | 2 = 0x20002.
AIOMgrError AIOMgrFromErrno(int error) {
    return AIOMgr_MakeError(AIOMGR_ERRNO, static_cast<uint32_t>(error == 0 ? EIO : error));
}

[[gnu::hot]] AIOMgrError AIOMgrFromFileIO(FileIOResult result) {
    switch (result) {
        case FILEIO_SUCCESS:
            return AIOMGR_SUCCESS;
        case FILEIO_ERROR:
            // Depends on errno still being that of the failed file call, so convert the result
            // before calling anything else.
            return AIOMgrFromErrno(errno);
        case FILEIO_END_OF_FILE:
            return AIOMGR_END_OF_FILE;
        default:
            return AIOMgr_MakeError(AIOMGR_FILEIO, result);
    }
}

AIOMgrError AIOMgrIoctl(const FileIODescriptor* file, int32_t request, uint64_t argument) {
    // Lasts until the function returns. The return value, errno included, is worked out before its
    // destructor runs.
    const SuperUser rights((file->access & FILEIO_OPEN_ACCESS_PRIVILEGED_IOCTL) != 0);
    const int result = Kernel_Ioctl(file->descriptor, static_cast<uint32_t>(request),
                                    reinterpret_cast<void*>(argument));
    return result < 0 ? AIOMgrFromErrno(errno)
                      : AIOMgr_MakeError(AIOMGR_SUCCESS, static_cast<uint32_t>(result));
}

bool AIOMgr_Init(void) {
    const MXUserExclGuard locked(InitLock());
    // Only the first of nested calls registers anything. Others wait on the init lock meanwhile,
    // so they return with the managers in place.
    if (initCount++ == 0) {
        lock = MXUser_CreateExclLock("aioMgrLock", RANK_LEAF);
        for (const auto* interface = gAIOMgrs; *interface != nullptr; interface++) {
            // The result isn't looked at: a manager that refuses is simply absent, and opening by
            // its name gives AIOMGR_INVALID.
            AIOMgr_AddMgr(*interface);
        }
    }
    return true;
}

void AIOMgr_Cleanup(void) {
    const MXUserExclGuard locked(InitLock());
    if (initCount == 0) {
        Log("AIOMGR:%s: Called without first initializing AIOMgr.\n", "AIOMgr_Cleanup");
        return;
    }
    if (--initCount > 0) {
        return;
    }
    // References are not considered here. Handles have to be closed before the last clean-up, as
    // AIOMgr_Close still needs both the manager and the lock.
    while (!managers.empty()) {
        AIOMgrEntry* manager = managers.front();
        managers.pop_front();
        End(manager);
    }
    MXUser_DestroyExclLock(lock);
    lock = nullptr;
}

bool AIOMgr_AddMgr(const AIOMgrInterface* interface) {
    RefuseTwin(interface);
    uint64_t managerSize = 0;
    uint64_t handleSize = 0;
    // Asked before Init, because the manager's area has to exist when Init runs.
    interface->GetSizes(&managerSize, &handleSize);
    auto* manager = AllocateWithArea<AIOMgrEntry>(managerSize);
    manager->interface = interface;
    manager->handleSize = handleSize;
    // The registration's own reference, which AIOMgr_DelMgr gives up.
    manager->references = 1;
    manager->enabled = true;
    // The record is complete but not on the list yet, so nobody can open files through a manager
    // that is still starting. After a refusal it is freed without a call to Exit.
    if (!interface->Init(manager)) {
        free(manager);
        return false;
    }
    RefuseTwin(interface);
    const MXUserExclGuard locked(lock);
    managers.push_back(manager);
    return true;
}

void AIOMgr_DelMgr(const AIOMgrInterface* interface) {
    AIOMgrEntry* manager;
    {
        const MXUserExclGuard locked(lock);
        manager = FindByTable(interface);
        if (manager == nullptr) {
            Panic("%s: Attempt to delete non-existent AIOMgr %s.\n", "AIOMgr_DelMgr",
                  interface->name);
        }
        // From here on opens are turned away, while open handles go on working. With two of them
        // the count falls from 3 to 2 below, and the second close ends the manager.
        manager->deleted = true;
    }
    // Outside the block above, since Release takes the lock itself.
    Release(manager);
}

void AIOMgr_EnableMgr(bool enable, const AIOMgrInterface* interface) {
    const MXUserExclGuard locked(lock);
    AIOMgrEntry* manager = FindByTable(interface);
    if (manager == nullptr) {
        Panic("%s: Attempt to %s non-existent AIOMgr %s.\n", "AIOMgr_EnableMgr",
              enable ? "enable" : "disable", interface->name);
    }
    // Matters to AIOMgr_Open alone; handles that are already open are not affected.
    manager->enabled = enable;
}

void AIOMgr_LogStats(void) {
    std::list<AIOMgrEntry*> present;
    {
        const MXUserExclGuard locked(lock);
        // Works on a copy, as the list may change once the lock is released. The extra references
        // keep the managers in the copy valid until their turn, and the Release below may be the
        // one that ends a manager deleted in the meantime.
        present = managers;
        for (AIOMgrEntry* manager : present) {
            manager->references++;
        }
    }
    for (AIOMgrEntry* manager : present) {
        if (manager->interface->LogStats != nullptr) {
            manager->interface->LogStats(manager);
        }
        Release(manager);
    }
}

AIOMgrError AIOMgr_Open(AIOHandle** handle, const char* path, uint32_t access, uint32_t action,
                        const char* managerName) {
    VERIFY(path != nullptr);
    const char* name = managerName == nullptr ? "Simple" : managerName;
    AIOMgrEntry* manager;
    {
        const MXUserExclGuard locked(lock);
        manager = FindByName(name);
        if (manager != nullptr && manager->enabled && !manager->deleted) {
            // Counted under the same hold of the lock as the search, or the manager could end
            // before Open is called. On success the reference belongs to the handle until
            // AIOMgr_Close.
            manager->references++;
        } else {
            // A disabled or deleted manager looks to the caller just like an unknown name.
            manager = nullptr;
        }
    }
    if (manager == nullptr) {
        Log("AIOMGR: Failed to open \"%s\": aiomgr \"%s\" not found.\n", path, name);
        return AIOMGR_INVALID;
    }
    auto* opened = AllocateWithArea<AIOHandle>(manager->handleSize);
    // Both are set before the manager's Open runs, so it gets a handle that already leads back to
    // its manager.
    opened->manager = manager;
    opened->interface = manager->interface;
    const AIOMgrError error = manager->interface->Open(manager, opened, path, access, action);
    if (AIOMgr_ErrorType(error) != AIOMGR_SUCCESS) {
        // Close isn't called for a handle whose Open failed, so Open has to undo its own work
        // before it returns an error.
        free(opened);
        Release(manager);
        return error;
    }
    *handle = opened;
    return error;
}

AIOMgrError AIOMgr_OpenWithRetry(AIOHandle** handle, const char* path, uint32_t access,
                                 uint32_t action, const char* managerName, uint32_t retries) {
    // Type and code together: only a lock conflict is worth waiting for, and any other error
    // returns at once.
    constexpr AIOMgrError locked = AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_LOCK_FAILED);
    AIOMgrError error = AIOMgr_Open(handle, path, access, action, managerName);
    // With 3 retries there are up to 4 opens and 900 ms of waiting; with 0 there is a single open.
    // The last error is what the caller gets.
    for (uint32_t i = 0; error == locked && i < retries; i++) {
        Log("AIOMGR: %s: Descriptor file '%s' locked (try %u)\n", "AIOMgr_OpenWithRetry", path, i);
        Util_Usleep(300000);
        error = AIOMgr_Open(handle, path, access, action, managerName);
    }
    return error;
}

AIOMgrError AIOMgr_Close(AIOHandle* handle) {
    if (handle == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    // The order matters: Close needs the manager and the handle's area, Release may end the
    // manager, and the handle is freed last because Release reads the manager from it.
    const AIOMgrError error = handle->interface->Close(handle);
    Release(handle->manager);
    free(handle);
    return error;
}

[[gnu::hot]] AIOMgrError AIOMgr_Queue(AIOHandle* handle, const struct iovec* entries,
                                      uint32_t count, bool write, uint64_t offset, uint64_t bytes,
                                      uint32_t token, AIOMgrCmplFn completion, void* clientData) {
    // For a NULL handle the result is not of type AIOMGR_ASYNC, so the completion is not called
    // and the caller still owns its clientData.
    return handle == nullptr ? AIOMGR_UNSUPPORTED
                             : handle->interface->Queue(handle, entries, count, write, offset,
                                                        bytes, token, completion, clientData);
}

AIOMgrError AIOMgr_PosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t token,
                              AIOMgrCmplFn completion, void* clientData) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED
                             : handle->interface->PosixIoctl(handle, request, argument, token,
                                                             completion, clientData);
}

// Without a completion the request is finished on return, so the token of 0 goes nowhere.
AIOMgrError AIOMgr_SyncPosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument) {
    return AIOMgr_PosixIoctl(handle, request, argument, 0, nullptr, nullptr);
}

// FALSE for a NULL handle reads the same as nothing having been in flight.
bool AIOMgr_Wait(AIOHandle* handle) {
    return handle != nullptr && handle->interface->Wait(handle);
}

AIOMgrError AIOMgr_GetSize(AIOHandle* handle, uint64_t* size) {
    // On a NULL handle `size` is left unwritten, so look at the result first.
    return handle == nullptr ? AIOMGR_UNSUPPORTED : handle->interface->GetSize(handle, size);
}

AIOMgrError AIOMgr_Truncate(AIOHandle* handle, uint64_t size) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED : handle->interface->Truncate(handle, size);
}

AIOMgrError AIOMgr_Sync(AIOHandle* handle) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED : handle->interface->Sync(handle);
}

bool AIOMgr_IsHandleAsync(AIOHandle* handle) {
    if (handle == nullptr) {
        // The return type has no place for an error, so a NULL handle is logged and answered with
        // FALSE.
        Warning("%s: Unsupported since handle is NULL.\n", "AIOMgr_IsHandleAsync");
        return false;
    }
    return handle->interface->IsHandleAsync(handle);
}

void AIOMgr_ForceSyncMode(AIOHandle* handle, bool on) {
    if (handle == nullptr) {
        Warning("AIOMGR: %s: AIOHandle should not be NULL\n", "AIOMgr_ForceSyncMode");
        return;
    }
    handle->interface->ForceSyncMode(handle, on);
}

bool AIOMgr_SupportsFileSize(AIOHandle* handle, uint64_t size) {
    if (handle == nullptr) {
        Warning("%s: Unsupported since handle is NULL.\n", "AIOMgr_SupportsFileSize");
        return false;
    }
    return handle->interface->SupportsFileSize(handle, size);
}

AIOMgrError AIOMgr_GetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED
                             : handle->interface->GetAllocSize(handle, logicalSize, allocatedSize);
}

AIOMgrError AIOMgr_SetAllocSize(AIOHandle* handle, uint64_t size, AIOMgrCmplFn completion,
                                void* clientData) {
    if (handle == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    // This entry may be missing from a manager's table, hence the check before the call.
    if (handle->interface->SetAllocSize != nullptr) {
        return handle->interface->SetAllocSize(handle, size, completion, clientData);
    }
    if (completion == nullptr) {
        return AIOMGR_UNSUPPORTED;
    }
    // The caller asked for a completion, so the refusal arrives through it, with token 0, and
    // AIOMGR_ASYNC says that it was called. It runs on this thread before the function returns, so
    // the caller must not hold a lock that the completion takes.
    completion(clientData, 0, 0, AIOMGR_UNSUPPORTED);
    return AIOMGR_ASYNC;
}

AIOMgrError AIOMgr_GetFlags(AIOHandle* handle, uint32_t* access) {
    return handle == nullptr ? AIOMGR_UNSUPPORTED : handle->interface->GetFlags(handle, access);
}

AIOMgrError AIOMgr_GetFD(AIOHandle* handle, int32_t* descriptor) {
    return handle->interface->GetFD(handle, descriptor);
}

// The type alone selects the text, except that errno, file and HTTP errors pass their code on:
// 0x20002 yields the text for errno 2. A type without a constant, such as 4, ends in the default.
const char* AIOMgr_Err2MsgString(AIOMgrError error) {
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
            return "@&!*@*@(msg.aiomgr.success)The command completed successfully";
        case AIOMGR_ASYNC:
            return "@&!*@*@(msg.aiomgr.async)Command completes asynchronously";
        case AIOMGR_ERRNO:
            return Err_Errno2String(static_cast<int32_t>(AIOMgr_ErrorCode(error)));
        case AIOMGR_FILEIO:
            return FileIO_MsgError(static_cast<FileIOResult>(AIOMgr_ErrorCode(error)));
        case AIOMGR_INVALID:
            return "@&!*@*@(msg.aiomgr.invalid)Invalid IO manager type";
        case AIOMGR_SECTOR_CHECK:
            return "@&!*@*@(msg.aiomgr.sectorcheck)Disk sector size check failed";
        case AIOMGR_END_OF_FILE:
            return "@&!*@*@(msg.aiomgr.endoffile)Read beyond the end of file";
        case AIOMGR_CORRUPT:
            return "@&!*@*@(msg.aiomgr.corrupt)Data corruption detected";
        case AIOMGR_READ_ONLY:
            return "@&!*@*@(msg.aiomgr.rdonly)Cannot write read-only file";
        case AIOMGR_DODER:
            return "@&!*@*@(msg.aiomgr.doder)Failed to open file using doder";
        case AIOMGR_HTTP:
            return Http_Err2MsgString(AIOMgr_ErrorCode(error));
        case AIOMGR_UNSUPPORTED:
            return "@&!*@*@(msg.aiomgr.unsupported)Operation not supported";
        default:
            return "@&!*@*@(msg.aiomgr.unknown)Invalid IO Manager error";
    }
}

const char* AIOMgr_Err2String(AIOMgrError error) {
    // Drops the message id in front, so that "Operation not supported" remains of the text for
    // AIOMGR_UNSUPPORTED.
    return SplitMsgId(AIOMgr_Err2MsgString(error)).english;
}

void AIOMgrCommonGetSectorSize(void) {
    NOT_IMPLEMENTED();
}
