// The calling thread's stack, written line by line.
#pragma once

#include <cstdint>

#include "platform/log.h"

// Receives one line at a time, as a format with its arguments.
typedef void (*UtilOutputFunction)(void* clientData, const char* format, ...)
    QUELLIXER_PRINTF(2, 3);

extern "C" {

// Each frame twice: first with its registers, then with its function. A bug number of 0 is left
// out.
void Util_Backtrace(int32_t bugNumber);  // to the log
void Util_BacktraceWithFunc(int32_t bugNumber, UtilOutputFunction output, void* clientData);
}
