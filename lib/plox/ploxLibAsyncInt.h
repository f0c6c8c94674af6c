// Work of tasks that run on the worker pool, between PloxLib_InitAsync and PloxLib_ExitAsync.
#pragma once

#include <cstdint>

#include "thread/worker.h"

enum class PloxAsync {
    Queued,  // the work will run, or has run: its data may be gone
    Off,     // it won't: nobody waits for it between those two calls
    Failed,  // the poll loop takes no more timers
};

PloxAsync PloxLibQueue(WorkerFn work, void* data);
// The data names the work, so it can wait only once at a time.
PloxAsync PloxLibQueueAfter(uint32_t milliseconds, WorkerFn work, void* data);
bool PloxLibIsAsync();
