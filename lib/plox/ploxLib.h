// The client of the virtual-volume daemon: its start and end, its log lines and its clocks.
//
// Each request is a connection of its own to the daemon's socket in the current folder. Records and
// texts that a call hands out are new and belong to the caller; the header that declares a record
// names its free function. Every function may be called from any thread unless its header says
// otherwise.
#pragma once

#include <atomic>
#include <cstdint>

#include "plox/ploxLibError.h"

typedef void (*PloxLibLogFn)(const char* format, ...);

extern "C" {

// Take the client's log lines and warnings; NULL: the host's Log and Warning.
extern std::atomic<PloxLibLogFn> ploxLibLog;
extern std::atomic<PloxLibLogFn> ploxLibWarn;
// Lines of a higher level aren't written; twice what PloxLib_SetLogLevel was given.
extern std::atomic<int32_t> ploxLibLogLevel;

// Calls pair up. A NULL function leaves the one that is set. FALSE when the I/O managers don't
// start.
bool PloxLib_Init(PloxLibLogFn log, PloxLibLogFn warn);
void PloxLib_Exit(void);
void PloxLib_SetLogLevel(int32_t level);

// Tasks with a completion run on the worker pool and the poll loop between these two calls. The
// second waits for all of them: those that still run at the array are cancelled.
bool PloxLib_InitAsync(void);
bool PloxLib_ExitAsync(void);

// The monotonic clock that no time service corrects.
int64_t PloxLib_GetCurrentRawUS(void);
int64_t PloxLib_GetCurrentRawMS(void);

// The present time as "2024-03-01T12:00:00", in UTC; NULL after a failure.
void PloxLib_GetUtcTimeString(char** text);
// a - b in seconds. 1 when one of them isn't such a text.
int32_t PloxLib_DiffUtcTimeString(const char* a, const char* b, double* seconds);
}
