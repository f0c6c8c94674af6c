// The I/O manager "Kernel": queued requests are Linux native asynchronous I/O.
//
// Completions run on the thread that runs the poll loop for class 0. That thread must therefore
// never wait for a file of this manager, close it or force it to synchronous mode.
#pragma once

#include "io/aioMgr.h"

extern "C" {

extern const AIOMgrInterface gKernelAioMgrInterface;
// The manager's state, or NULL while there is none.
extern void* gManagerData;
extern bool gPowerOn;

// Registers and enables the manager; the registry and the poll loop must be running. FALSE when the
// kernel refuses.
bool AioKernel_PowerOn(void);
// The same, but always TRUE.
bool AioKernel_PowerOnNoError(void);
// The manager ends when its last file is closed.
void AioKernel_PowerOff(void);
}
