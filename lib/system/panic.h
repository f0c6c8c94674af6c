// What happens when the process must stop. A host that wants it this way lets its own Panic call
// Panic_Panic.
//
// The settings may be changed at any time and from any thread.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "platform/log.h"

extern "C" {

// Reads the settings "coreDumpOnPanic", "panic.loopOnPanic", "panic.breakOnPanic" and
// "coreDumpFlags".
void Panic_Init();

// Writes the message, a backtrace and a core file, tells the user and ends the process. A panic on
// the way there ends it at once.
[[noreturn]] void Panic_Panic(const char* format, va_list arguments) QUELLIXER_PRINTF(1, 0);

// Tells the user, through the messages of the calling thread, unless that is switched off.
void Panic_PostPanicMsg(const char* format, ...) QUELLIXER_PRINTF(1, 2);
void Panic_SetPanicMsgPost(bool post);
bool Panic_GetPanicMsgPost();

void Panic_SetCoreDumpOnPanic(bool dump);
bool Panic_GetCoreDumpOnPanic();
// Kept for the host.
void Panic_SetCoreDumpFlags(uint32_t flags);
uint32_t Panic_GetCoreDumpFlags();

// Waits for a debugger when the settings say so; the debugger clears `loopOnPanic` to go on.
void Panic_LoopOnPanic();

// 0 doesn't break; 1 breaks if a debugger is attached; any other value always does.
void Panic_SetBreakAction(uint32_t action);
uint32_t Panic_GetBreakAction();
void Panic_BreakOnPanic();
bool Panic_GetBreakOnPanic();  // whether it always does

void Panic_DumpGuiResources();  // does nothing
}
