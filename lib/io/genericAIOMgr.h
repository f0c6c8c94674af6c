// The I/O manager "Generic": queued requests run on threads of the worker pool, and complete on the
// poll loop or in a thread that waits for the file.
//
// The registry and the worker pool must be running.
#pragma once

#include <cstdint>

#include "io/aioMgr.h"

extern "C" {

extern const AIOMgrInterface gGenericAIOMgrInterface;

// Registers and enables the manager, with as many threads as the setting "aiomgr.numThreads" says
// or else as the virtual machine's devices keep busy. TRUE.
bool AIOGeneric_Init(void);
bool AIOGeneric_InitEx(uint32_t maxThreads);
// When all its files are closed. The manager may be started again.
void AIOGeneric_Exit(void);
}
