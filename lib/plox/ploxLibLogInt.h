// The log lines of the virtual-volume client. Each begins with the thread and the place that writes
// it, and ends with a line break, whether the format does or not.
// errno stays as it is.
#pragma once

#include "platform/log.h"
#include "plox/ploxLib.h"

enum class PloxLine {
    Log,     // to the function given to PloxLib_Init
    Warn,    // likewise
    Report,  // always to the host's log, as an error
};

void PloxLibWriteLine(PloxLine kind, const char* function, int line, const char* format, ...)
    QUELLIXER_PRINTF(4, 5);

#define PLOX_LOG(...) PloxLibWriteLine(PloxLine::Log, __func__, __LINE__, __VA_ARGS__)
#define PLOX_WARN(...) PloxLibWriteLine(PloxLine::Warn, __func__, __LINE__, __VA_ARGS__)
#define PLOX_REPORT(...) PloxLibWriteLine(PloxLine::Report, __func__, __LINE__, __VA_ARGS__)

// Written when the log level is at least this one.
#define PLOX_LOG_AT(level, ...)                                           \
    do {                                                                  \
        if (ploxLibLogLevel.load(std::memory_order_relaxed) >= (level)) { \
            PLOX_LOG(__VA_ARGS__);                                        \
        }                                                                 \
    } while (0)
