// What the library says and how it gives up: logging, panic, signals and audit records.
//
// The library imports these functions from its host process. quellixerHost supplies the working
// defaults below; a host that defines one of them itself gets its own. All of them may be called
// from any thread, also while the library holds locks and while the process is ending.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#define QUELLIXER_PRINTF(text, first) __attribute__((format(printf, text, first)))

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

// Ends the process with a message. Nothing may be placed after it.
[[noreturn]] void Panic(const char* format, ...) QUELLIXER_PRINTF(1, 2);
}
