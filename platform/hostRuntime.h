// What the library needs of a host besides log and locks: threads.
//
//     HostRuntime_Start();
//     ... open disks, read, write, close them ...
//     HostRuntime_Stop();
//
// Between the two a thread runs the poll loop, and the worker pool has threads to work with, so
// that the I/O managers "Generic" and "Kernel" can be added (AIOGeneric_Init, AioKernel_PowerOn)
// once the library is initialised. A host with a main loop of its own does without this.
#pragma once

extern "C" {

// Calls are not counted. FALSE when no thread could be started; nothing is left then.
bool HostRuntime_Start(void);
// When all files are closed. Removes those I/O managers, too.
void HostRuntime_Stop(void);
}
