#include "system/utilBacktrace.h"

#include <dlfcn.h>
#include <string.h>

#include "base/str.h"
#include "system/stackWalkInt.h"

namespace {

// A stack that was written over can lead anywhere. The frames of a sound one lie ever higher in
// memory, except for those of the backtrace itself, which come first.
class FrameFilter {
public:
    explicit FrameFilter(const void* start) : mLowest(reinterpret_cast<uintptr_t>(start)) {}

    // Calls `write` with the number of the frame if it is to be seen. FALSE ends the walk.
    template <typename Write>
    bool Pass(const StackFrame& frame, Write write) {
        constexpr uint32_t mostFrames = 500;
        constexpr uint32_t mostSkipped = 10;
        if (frame.address < mLowest || mNumber >= mostFrames) {
            return mNumber == 0 && mSkipped++ < mostSkipped;
        }
        write(mNumber++);
        mLowest = frame.address + 8;
        return true;
    }

private:
    uintptr_t mLowest;
    uint32_t mNumber = 0;
    uint32_t mSkipped = 0;
};

void WriteSymbol(uint32_t number, const StackFrame& frame, UtilOutputFunction output,
                 void* clientData) {
    auto* instruction = reinterpret_cast<void*>(frame.instruction);
    void* function = _Unwind_FindEnclosingFunction(instruction);
    Dl_info info;
    if (dladdr(function, &info) != 0 || dladdr(instruction, &info) != 0) {
        output(clientData,
               "SymBacktrace[%u] %016lx rip=%016lx in function %s in object %s loaded at %016lx\n",
               number, frame.address, frame.instruction, info.dli_sname, info.dli_fname,
               reinterpret_cast<uintptr_t>(info.dli_fbase));
    } else {
        output(clientData, "SymBacktrace[%u] %016lx rip=%016lx \n", number, frame.address,
               frame.instruction);
    }
}

void WriteToLog(void*, const char* format, ...) {
    char line[510];
    va_list arguments;
    va_start(arguments, format);
    Str_Vsnprintf(line, sizeof line - 1, format, arguments);
    va_end(arguments);
    const size_t length = strlen(line);
    if (length == 0 || line[length - 1] != '\n') {
        strcpy(line + length, "\n");
    }
    Log("%s", line);
}

}  // namespace

void BacktraceOutput::Header(int32_t bugNumber) const {
    if (bugNumber == 0) {
        output(clientData, "%sBacktrace:%s", prefix, suffix);
    } else {
        output(clientData, "%sBacktrace for bugNr=%d%s", prefix, bugNumber, suffix);
    }
}

void BacktraceOutput::Registers(uint32_t line, const StackFrame& frame) const {
    // By the numbers that the unwinder gives them.
    const auto value = [&frame](int number) { return _Unwind_GetGR(frame.context, number); };
    output(clientData,
           "%sBacktrace[%u] %016lx rip=%016lx rbx=%016lx rbp=%016lx r12=%016lx r13=%016lx "
           "r14=%016lx r15=%016lx%s",
           prefix, line, frame.address, frame.instruction, value(3), value(6), value(12), value(13),
           value(14), value(15), suffix);
}

void Util_Backtrace(int32_t bugNumber) {
    Util_BacktraceWithFunc(bugNumber, WriteToLog, nullptr);
}

void Util_BacktraceWithFunc(int32_t bugNumber, UtilOutputFunction output, void* clientData) {
    const BacktraceOutput lines = {output, clientData, "", "\n"};
    lines.Header(bugNumber);

    const void* start = __builtin_frame_address(0);
    WalkStack([&lines, filter = FrameFilter(start)](const StackFrame& frame) mutable {
        return filter.Pass(frame, [&](uint32_t number) { lines.Registers(number, frame); });
    });
    WalkStack([&, filter = FrameFilter(start)](const StackFrame& frame) mutable {
        return filter.Pass(
            frame, [&](uint32_t number) { WriteSymbol(number, frame, output, clientData); });
    });
}
