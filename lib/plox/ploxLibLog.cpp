#include <errno.h>

#include "base/owned.h"
#include "base/str.h"
#include "plox/ploxLibLogInt.h"
#include "system/vThreadBase.h"

std::atomic<PloxLibLogFn> ploxLibLog;
std::atomic<PloxLibLogFn> ploxLibWarn;
std::atomic<int32_t> ploxLibLogLevel;

namespace {

void LogError(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LogV(logError, format, arguments);
    va_end(arguments);
}

// NULL when nobody would read the line. The client's functions may be taken away at any moment, so
// each is read once a line.
PloxLibLogFn WriterOf(PloxLine kind) {
    if (kind == PloxLine::Report) {
        return LogError;
    }
    const bool isLog = kind == PloxLine::Log;
    const PloxLibLogFn chosen = isLog ? ploxLibLog.load() : ploxLibWarn.load();
    if (chosen != nullptr) {
        return chosen;
    }
    if (!isLog) {
        return Warning;
    }
    return Log_IsEnabled(logInfo) ? Log : nullptr;
}

}  // namespace

void PloxLibWriteLine(PloxLine kind, const char* function, int line, const char* format, ...) {
    const int error = errno;
    const PloxLibLogFn write = WriterOf(kind);
    if (write == nullptr) {
        return;
    }
    va_list arguments;
    va_start(arguments, format);
    size_t length;
    const Owned<char> text(Str_SafeVasprintf(&length, format, arguments));
    va_end(arguments);
    const bool ended = length > 0 && text.get()[length - 1] == '\n';
    write("%lu:PLOXLIB : %s:%d: %s%s", VThreadBase_GetKernelID(), function, line, text.get(),
          ended ? "" : "\n");
    errno = error;
}

void PloxLib_SetLogLevel(int32_t level) {
    ploxLibLogLevel = 2 * level;
    if (2 * level > 9) {
        PLOX_LOG("Log level for ploxLib set to %d", 2 * level);
    }
}
