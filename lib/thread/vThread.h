// Threads that the library knows: starting, ending and listing them.
//
// The host calls VThread_Init for its main thread before anything else. A thread is known from its
// start until VThread_DestroyThread, which must be called once for each, like pthread_join.
#pragma once

#include <cstddef>
#include <cstdint>

#include "system/vThreadBase.h"

extern "C" {

typedef void* (*VThreadStartFn)(void* data);  // the result isn't used

// Names the calling thread and makes it known. Only the first call has an effect.
void VThread_Init(const char* mainName);

// Return when the new thread is known. FALSE, with a pending message and an id of 0, when it
// couldn't be started. `id` may be NULL, and so may the name, of which 31 bytes count. A stack size
// of 0 is the default.
bool VThread_CreateThread(VThreadStartFn start, void* data, const char* name, VThreadID* id);
bool VThread_CreateThreadWithStack(VThreadStartFn start, void* data, const char* name,
                                   size_t stackSize, VThreadID* id);
bool VThread_CreateThreadDefault(VThreadStartFn start, void* data, VThreadID* id);

// Forgets a known thread and waits for its end, unless it is the calling one.
void VThread_DestroyThread(VThreadID id);

// Ends the calling thread. When the host has called VThread_Init and no other thread is known, this
// ends the process, with status 0 if `clean` and at once with status 1 otherwise; so does a call
// from within a signal handler.
[[noreturn]] void VThread_ExitThread(bool clean);

void VThread_SetDefaultStackSize(size_t size);  // 0 is the system's
size_t VThread_GetTotalStackSize(void);         // of all known threads that still run
bool VThread_IsStackAddr(const void* address);  // in the calling thread's stack

// `hook` runs in every new thread before its start function; NULL for none.
void VThread_SetChildHook(void (*hook)(void));

// Threads have no priorities: these do nothing, and the second returns FALSE.
void VThread_SetPriorityLimits(int32_t minimum, int32_t maximum);
bool VThread_SetThreadPriority(int32_t priority);

void VThread_LogActiveThreads(void);
}
