// The worker pool: runs blocking work on threads that the host supplies, and hands back what is
// finished on the host's poll loop.
//
// Work is queued in groups, each with its own maximum of threads. An item may have a done function,
// which runs on the poll loop or in a thread that waits for the item, always with the completion
// lock held. Any thread may queue and wait.
#pragma once

#include <cstddef>
#include <cstdint>

#include "thread/vThread.h"

struct MXUserRecLock;
struct WorkerGroup;
struct WorkerItem;

constexpr uint64_t WORKER_NO_CLASS = static_cast<uint64_t>(-2);  // for work never waited for by it

// A group whose waiters leave its completions to the poll loop.
constexpr uint32_t WORKER_GROUP_COMPLETE_ON_POLL = 0x1;

extern "C" {

typedef void (*WorkerFn)(void* data);

// Starts a thread that runs main(thread). It may store the new thread's id before it returns. Must
// not call the pool. VThread_CreateThreadDefault will do, and VThread_DestroyThread for the other.
typedef bool (*WorkerCreateThreadFn)(VThreadStartFn main, void* thread, VThreadID* id);
// Waits for the end of a thread of the pool.
typedef void (*WorkerDestroyThreadFn)(VThreadID id);

// The poll loop must be installed. `destroyThread` and `completionLock` may be NULL; the pool then
// waits for its threads itself, and has a lock of its own.
bool Worker_Init(WorkerCreateThreadFn createThread, WorkerDestroyThreadFn destroyThread,
                 MXUserRecLock* completionLock);
// All groups must be freed, and the poll loop stopped. Returns when no thread uses the pool.
void Worker_Exit(void);

// How many threads the pool may have, 4 unless set; before the first group.
void Worker_SetThreadLimit(int32_t limit);

// At most 31 characters of the creator's name count.
WorkerGroup* Worker_AllocateGroupExImpl(uint32_t maxThreads, uint32_t flags, const char* creator);
// Wait for the group's work first. NULL is ignored.
void Worker_FreeGroup(WorkerGroup* group);

// A new class, for Worker_WaitForClass.
uint64_t Worker_GetClass(void);

// The result names the item for Worker_WaitForTag until its done function, or without one the work
// function, has run. `done` may be NULL.
WorkerItem* Worker_Queue(WorkerGroup* group, uint64_t itemClass, WorkerFn work, void* workData,
                         WorkerFn done, void* doneData);

// Return when none of these items is left, and TRUE when there were any. The calling thread runs
// what nobody has begun, and the done functions.
bool Worker_WaitForClass(uint64_t itemClass);
// The same for those of a class that are there at the call, whatever others queue meanwhile.
bool Worker_WaitForQueued(uint64_t itemClass);
bool Worker_WaitForGroup(WorkerGroup* group);
bool Worker_WaitForTag(WorkerItem* tag);

bool Worker_IsWorker(VThreadID id);

// Lets log lines name the operation on whose behalf work runs: `getOpId` gives the text of the
// calling thread's operation, at most 128 characters or NULL, when work is queued; the others
// surround each function that runs for it. Each may be NULL.
void Worker_RegisterOpIDFunctions(const char* (*getOpId)(void), void (*beginOpId)(const char* id),
                                  void (*endOpId)(void));
}
