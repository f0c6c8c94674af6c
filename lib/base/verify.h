// Consistency checks that end the process through the host's Panic.
#pragma once

#include "platform/log.h"

// For what can only fail through a fault of this library or its caller, never for data from
// outside, which gets an error.
#define VERIFY(condition)                                     \
    do {                                                      \
        if (!(condition)) [[unlikely]] {                      \
            Panic("VERIFY %s:%d\n", __FILE_NAME__, __LINE__); \
        }                                                     \
    } while (0)

#define NOT_REACHED() Panic("NOT_REACHED %s:%d\n", __FILE_NAME__, __LINE__)
#define NOT_IMPLEMENTED() Panic("NOT_IMPLEMENTED %s:%d\n", __FILE_NAME__, __LINE__)
