// What the library says and how it gives up: logging, panic, signals and audit records.
//
// The library imports these functions from its host process. quellixerHost supplies the working
// defaults described here; a host that defines one of them itself gets its own. All of them may be
// called from any thread, also while the library holds locks and while the process is ending.
//
// Entries go to the sink when one is installed, else to the log file when one is open, else to
// standard error. Their texts may hold paths and names, never keys or passwords: no caller passes
// those.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#define QUELLIXER_PRINTF(text, first) __attribute__((format(printf, text, first)))

// Levels of an entry, the low five bits of its routing word: the lower, the more it matters. From
// logDetail up, entries help to follow the library's steps and are normally not written.
enum LogLevel : uint32_t {
    logPanic = 1,
    logError = 2,
    logWarning = 3,
    logInfo = 6,
    logDetail = 7,
    logEverything = 31,
};

// Receives each entry that is written. `text` ends with a NUL that `length` doesn't count. A sink
// is called by several threads at once, and must neither call the library nor block.
using LogSink = void (*)(uint32_t routing, const char* text, size_t length);

// One pair of an audit record; a list of them ends with a pair whose key is NULL.
struct AuditPair {
    const char* key;
    const char* value;
};

extern "C" {

// One informational entry. Callers end the text with "\n" and begin it with their prefix.
void Log(const char* format, ...) QUELLIXER_PRINTF(1, 2);

// One entry that deserves an administrator's attention.
void Warning(const char* format, ...) QUELLIXER_PRINTF(1, 2);

// A routing word is (module << 5) | level; module 0 means the level alone.
void Log_Level(uint32_t routing, const char* format, ...) QUELLIXER_PRINTF(2, 3);
void LogV(uint32_t routing, const char* format, va_list arguments) QUELLIXER_PRINTF(2, 0);

// Whether an entry with this routing word would be written; ask before building a costly text.
bool Log_IsEnabled(uint32_t routing);

// Writes the bytes as lines of 16, in hexadecimal and as characters, each after the prefix.
void Log_HexDumpLevel(uint32_t routing, const char* prefix, const void* data, size_t length);

// The path of the open log file, or NULL. It stays valid until the process ends.
const char* Log_GetFileName();

// For a process that is about to end: from here on informational entries are written, whatever the
// highest level was.
void Log_DisableThrottling();

// For the host, normally before it starts the library. A NULL sink brings the default back.
void Log_SetSink(LogSink sink);
// The highest level that is written; logWarning unless set. The reason of an error is an entry of
// logInfo: a host that shows reasons raises the level and keeps the entries in a sink.
void Log_SetMaximumLevel(uint32_t level);
// Appends all further entries to the file, which is created when missing and readable by its owner
// alone. FALSE with errno when it can't be opened: entries then go where they went before. NULL
// goes back to standard error.
bool Log_SetFile(const char* path);

// Ends the process with a message. Nothing may be placed after it.
[[noreturn]] void Panic(const char* format, ...) QUELLIXER_PRINTF(1, 2);

// Called once by every thread that the library starts, before it does any work.
void Sig_InitThread();

// Writes a core file of the running process, as far as the system allows core files, and returns.
void Sig_CoreDump();

// Takes one audit record. 0 when it was taken, -1 when it never will be; any other result says that
// it was too long and may be sent again with less in it.
int zdrAuditWithPriorityInt(int priority, const char* eventId, const AuditPair* pairs);

// One record for the system log, under `tag`. `facility` and `priority` are those of syslog(). The
// other numbers are reserved.
void zdrSyslogEx2(const char* tag, int reserved1, int reserved2, int facility, int priority,
                  int reserved3, int reserved4, const char* format, ...) QUELLIXER_PRINTF(8, 9);
}
