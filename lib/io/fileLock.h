// Advisory locks on files, between threads, processes and hosts that share a file system.
//
// A lock is known by the path of its file, which doesn't have to exist. Shared locks go together,
// an exclusive one goes with no other. What a process leaves behind when it dies is removed by the
// next one on the same host that meets it.
//
// A failure stores an errno value in `error` and adds a message to `messages`; both may be NULL.
// All functions may be called from any thread.
#pragma once

#include <cstdint>

struct FileLockToken;
struct MsgList;

// A maximum wait without an end.
constexpr uint32_t FILELOCK_INFINITE_WAIT = 0xFFFFFFFF;

extern "C" {

// Takes a shared lock with `readOnly`, else an exclusive one, and waits for it at most that long; 0
// tries once. NULL after a failure: EAGAIN when others still hold the file.
FileLockToken* FileLock_Lock(const char* path, bool readOnly, uint32_t msecMaxWaitTime, int* error,
                             MsgList** messages);
// Gives the lock back. The token is gone afterwards in any case.
bool FileLock_Unlock(FileLockToken* token, int* error, MsgList** messages);
// Whether anybody holds the file or waits for it.
bool FileLock_IsLocked(const char* path, int* error, MsgList** messages);
// The locked path, as a new text.
char* FileLock_TokenPathName(const FileLockToken* token);

// Before the files of a virtual machine are taken over: removes the locks of dead processes, and
// those that the hosts which lock `path` have on any file in its folder. EBUSY when a living
// process of this host holds it.
bool FileLock_CleanupVM(const char* path, int* error, MsgList** messages);
// Removes every lock on the file, whoever holds it.
bool FileLock_Remove(const char* path, int* error, MsgList** messages);
}
