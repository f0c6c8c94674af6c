// The table of threads (vThread.cpp) and what it needs of POSIX threads (vThreadHost.cpp).
#pragma once

#include <pthread.h>
#include <signal.h>

#include <string>

#include "thread/vThread.h"

struct MXUserSemaphore;

struct VThreadRecord {
    pthread_t handle;
    VThreadID id;
    std::string name;
};

// Filled by the creating thread, and valid for the new one until it raises `started`.
struct VThreadStartParams {
    VThreadStartFn start;
    void* data;
    const char* name;
    size_t stackSize;
    VThreadID* id;
    MXUserSemaphore* started;
    sigset_t signalMask;
    void (*childHook)(void);
};

extern "C" {

// NULL before VThread_Init.
const char* VThreadGetMainThreadName(void);
// Adds a record to the table, which owns it from now on, under the calling thread's id.
void VThreadEnroll(VThreadRecord* record);

// Makes the calling thread known.
void VThreadHostInitThread(void);
// Returns when the new thread is known. FALSE with a pending message.
bool VThreadHostCreateThread(VThreadStartParams* params);
// Waits for the thread's end, or lets it end by itself.
void VThreadHostWaitThread(const VThreadRecord* record);
void VThreadHostDestroyThread(const VThreadRecord* record);
// Ends the calling thread, and the process with it if it is the last.
[[noreturn]] void VThreadHostExitThread(bool clean, bool last);
bool VThreadHostSetThreadPriority(int32_t priority);  // has no effect and returns FALSE
}
