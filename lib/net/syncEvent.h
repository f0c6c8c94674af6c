// A flag that threads wait for, also in a poll loop of their own.
//
// Any thread may signal, try and wait at any time between SyncEvent_Init and SyncEvent_Destroy. A
// signal is taken by one waiter; signals before it is taken count as one.
#pragma once

#include <cstdint>

struct SyncEvent {
    uint32_t initialized;
    uint32_t signaled;
    int readDescriptor;
    int writeDescriptor;
};

extern "C" {

// FALSE when the system has no more descriptors.
bool SyncEvent_Init(SyncEvent* event);
void SyncEvent_Destroy(SyncEvent* event);  // NULL is ignored

void SyncEvent_Signal(SyncEvent* event);
// Whether there was a signal, which is then taken.
bool SyncEvent_TryWait(SyncEvent* event);
bool SyncEvent_Wait(SyncEvent* event);  // always TRUE

// Polls readable after a signal, and sometimes without one: ask SyncEvent_TryWait.
int SyncEvent_GetHandle(const SyncEvent* event);
}
