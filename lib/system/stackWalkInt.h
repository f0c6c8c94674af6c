// Walking the calling thread's stack, frame by frame, from the function that asks for it outwards.
#pragma once

#include <unwind.h>

#include <cstdint>

#include "system/utilBacktrace.h"

struct StackFrame {
    explicit StackFrame(_Unwind_Context* frameContext)
        : address(_Unwind_GetCFA(frameContext)),
          instruction(_Unwind_GetIP(frameContext)),
          context(frameContext) {}

    uintptr_t address;
    uintptr_t instruction;
    _Unwind_Context* context;
};

// Calls `visit` with each frame until it returns FALSE. Inline, so that the first frame is that of
// the caller itself.
template <typename Visit>
[[gnu::always_inline]] inline void WalkStack(Visit visit) {
    _Unwind_Backtrace(
        [](_Unwind_Context* context, void* data) {
            return (*static_cast<Visit*>(data))(StackFrame(context)) ? _URC_NO_REASON
                                                                     : _URC_END_OF_STACK;
        },
        &visit);
}

// A backtrace being written: where its lines go and what stands round each of them.
struct BacktraceOutput {
    UtilOutputFunction output;
    void* clientData;
    const char* prefix;
    const char* suffix;

    void Header(int32_t bugNumber) const;
    void Registers(uint32_t line, const StackFrame& frame) const;
};
