#include "platform/log.h"

#include <stdio.h>
#include <stdlib.h>

namespace {

void Write(const char* format, va_list arguments) {
    vfprintf(stderr, format, arguments);
}

}  // namespace

void Log(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(format, arguments);
    va_end(arguments);
}

void Warning(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(format, arguments);
    va_end(arguments);
}

void Log_Level(uint32_t, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(format, arguments);
    va_end(arguments);
}

void LogV(uint32_t, const char* format, va_list arguments) {
    Write(format, arguments);
}

bool Log_IsEnabled(uint32_t) {
    return true;
}

void Panic(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(format, arguments);
    va_end(arguments);
    abort();
}
