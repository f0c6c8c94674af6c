// A queue of waiters that sleep in poll(): each gets a descriptor, which becomes readable when the
// queue is woken.
//
// Any thread may add itself while others wake the queue: a waiter first adds itself, then checks
// what it waits for, then polls. Running out of descriptors is fatal.
#pragma once

struct SyncWaitQState;

struct SyncWaitQ {
    SyncWaitQState* state = nullptr;  // NULL before Init and after Destroy
};

extern "C" {

// With a path name the descriptors are those of FIFOs, whose names begin with it.
bool SyncWaitQ_Init(SyncWaitQ* queue, const char* pathName);
void SyncWaitQ_Destroy(SyncWaitQ* queue);

// A descriptor for one wake, given back with SyncWaitQ_Remove; -1 with errno when there is none.
int SyncWaitQ_Add(SyncWaitQ* queue);
bool SyncWaitQ_Remove(SyncWaitQ* queue, int descriptor);

// Wakes all who were added since the last time.
bool SyncWaitQ_WakeUp(SyncWaitQ* queue);
}
