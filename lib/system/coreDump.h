// Stack backtraces in several forms, what is loaded where, and the core file.
//
// Fast backtraces are return addresses, cheap to capture and written when there is time. Full ones
// walk the stack with its registers. Any thread may call, unless said otherwise.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "system/utilBacktrace.h"

struct HashTable;

// Where an address lies; parts that aren't known are 0 or NULL.
struct CoreDumpAddressInfo {
    uintptr_t address;
    const char* modulePath;
    uintptr_t moduleBase;
    uint32_t segmentIndex;  // these two are always 0 on this platform
    uintptr_t segmentBase;
    const char* symbolName;  // the nearest one before the address
    uintptr_t symbolAddress;
};

// A way to describe addresses, with the descriptions that it has given.
struct CoreDumpSymbolStyle {
    std::atomic<HashTable*> cache;
    char* (*format)(const CoreDumpAddressInfo* info);  // a new text
};

// Texts before and after each line, and how addresses are described. NULL takes the default: "",
// "\n" and, for full backtraces, the legacy style, else the verbose one.
struct CoreDumpFastBacktraceParams {
    uint64_t reserved;
    const char* prefix;
    const char* suffix;
    CoreDumpSymbolStyle* style;
};

struct CoreDumpFullBacktraceParams {
    uint32_t maxFrames;  // 0 for all
    // The backtrace's own frames count too, though they are never shown.
    uint32_t skipFrames;
    uintptr_t startAddress;  // frames below it on the stack are left out; 0 begins at the caller
    int64_t bugNumber;       // 0 for none
    const char* prefix;
    const char* suffix;
    CoreDumpSymbolStyle* style;
};

extern "C" {

// "function f in object /lib/x.so loaded at 00007f0000000000"
extern CoreDumpSymbolStyle* const CoreDumpSymbolStyleLegacyUtil;
// "[/lib/x.so base 0x00007f0000000000] f"
extern CoreDumpSymbolStyle* const CoreDumpSymbolStyleVerbose;
// "f", or "</lib/x.so>+0x10"
extern CoreDumpSymbolStyle* const CoreDumpSymbolStyleSimple;

// The verbose style for NULL. The first text is new; the second stays valid for the life of the
// process.
char* CoreDump_AddressString(uintptr_t address, CoreDumpSymbolStyle* style);
const char* CoreDump_CachedAddressString(uintptr_t address, CoreDumpSymbolStyle* style);

// FALSE when nothing is loaded there. Names are valid for as long as the object stays loaded. The
// last two may be NULL.
bool CoreDumpGetModuleOfAddr(uintptr_t address, uintptr_t* base, const char** path,
                             uintptr_t* symbolAddress, const char** symbolName);

// Stores up to `maxFrames` return addresses of the calling thread, and a NULL behind them if there
// is room. Both give the number stored, the first one through a pointer that may be NULL.
void CoreDump_CaptureFastBacktrace(uint32_t skip, uint32_t maxFrames, void** frames,
                                   uint32_t* count);
uint32_t CoreDump_CaptureFullBacktrace(uint32_t skip, uint32_t maxFrames, void** frames,
                                       uint32_t* count);

// Write captured addresses, up to the first NULL. `params` may be NULL.
void CoreDump_LogFastBacktrace(uint32_t count, void* const* frames,
                               const CoreDumpFastBacktraceParams* params);
void CoreDump_LogFastBacktraceToFunc(uint32_t count, void* const* frames,
                                     const CoreDumpFastBacktraceParams* params,
                                     UtilOutputFunction output, void* clientData);

// Write the calling thread's stack. `params` may be NULL.
void CoreDump_LogFullBacktrace(const CoreDumpFullBacktraceParams* params);
void CoreDump_LogFullBacktraceToFunc(const CoreDumpFullBacktraceParams* params,
                                     UtilOutputFunction output, void* clientData);

// Captured addresses as one line for support tools: "[context]...[/context]". FALSE, and nothing
// written, with less than 1024 bytes of room.
bool CoreDump_Base64BacktraceFormat(uint32_t count, void* const* frames, char* text, size_t size,
                                    const char* label);

// Logs where the program lies in memory, and with `all` also its libraries.
void CoreDump_LogModules(bool all);

// Keeps address space free, as the setting "panic.addrSpaceReservedKB" says, so that there is some
// left for writing a core file. To be called once, at the start.
void CoreDump_PreloadDebugSupport();
void CoreDump_CoreDump();
}
