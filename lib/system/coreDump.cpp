/*
 * Captures the calling thread's stack, turns code addresses into text and lists loaded objects.
 * Fast backtraces collect bare addresses, which can later be written out or packed into a base64
 * blob; full ones walk the stack frame by frame, with FrameRange choosing the frames. Lines of
 * both kinds get their descriptions from CoreDump_CachedAddressString, which looks an address up
 * with dladdr, formats it in the chosen style and keeps the text in that style's cache. Two
 * atomics carry a reserved address range from CoreDump_PreloadDebugSupport, which maps it, to
 * CoreDump_CoreDump, which unmaps it before calling Sig_CoreDump.
 */
#include "system/coreDump.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <link.h>
#include <string.h>
#include <sys/mman.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "base/base64.h"
#include "base/hashTable.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/verify.h"
#include "system/config.h"
#include "system/productState.h"
#include "system/stackWalkInt.h"

namespace {

// Bounds the frames visited by a full walk, skipped ones included, and the stack buffer that a
// fast capture with a skip uses.
constexpr uint32_t mostFrames = 100;
constexpr uint32_t logLevel = 5;

char* FormatLegacy(const CoreDumpAddressInfo* info) {
    return Str_SafeAsprintf(nullptr, "function %s in object %s loaded at %0*lx", info->symbolName,
                            info->modulePath, 16, info->moduleBase);
}

char* FormatSimple(const CoreDumpAddressInfo* info) {
    // A symbol wins over the module: with a name, neither path nor offset is shown. Without one,
    // address 0x7f0000000010 in an object loaded at 0x7f0000000000 is described by its path and
    // +0x10.
    if (info->symbolName != nullptr) {
        return Str_SafeAsprintf(nullptr, "%s", info->symbolName);
    }
    if (info->modulePath == nullptr) {
        return Str_SafeAsprintf(nullptr, "???");
    }
    return Str_SafeAsprintf(nullptr, "<%s>+%#lx", info->modulePath,
                            info->address - info->moduleBase);
}

char* FormatVerbose(const CoreDumpAddressInfo* info) {
    // Both returns copy this text into a new one, so Owned can free it at the end.
    const Owned<char> symbol(FormatSimple(info));
    if (info->modulePath == nullptr) {
        return Str_SafeAsprintf(nullptr, "%s %s", "[no module data]", symbol.get());
    }
    // Width 18 is the 0x prefix plus 16 digits; the legacy style has no prefix and uses 16.
    return Str_SafeAsprintf(nullptr, "[%s base %#0*lx] %s", info->modulePath, 18, info->moduleBase,
                            symbol.get());
}

CoreDumpSymbolStyle legacyStyle = {nullptr, FormatLegacy};
CoreDumpSymbolStyle verboseStyle = {nullptr, FormatVerbose};
CoreDumpSymbolStyle simpleStyle = {nullptr, FormatSimple};

void WriteToLog(void*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LogV(logLevel, format, arguments);
    va_end(arguments);
}

// The frames of a full backtrace that were asked for.
class FrameRange {
public:
    FrameRange(uint32_t skip, uint32_t maximum, uintptr_t start)
        : mSkip(skip), mMaximum(maximum), mStart(start) {}

    // Calls `use` with the number of the frame if it is one of them. FALSE ends the walk.
    template <typename Use>
    bool Pass(const StackFrame& frame, Use use) {
        // Counting comes before the test, so with a skip of 3 the third visited frame is the first
        // that can be used. Frames that are left out count as visited but take no number, so the
        // numbers given to `use` run from 0 without gaps.
        mVisited++;
        // The stack grows down, so functions called by the one whose frame is mStart have lower
        // addresses and drop out here.
        if (mVisited >= mSkip && frame.address >= mStart) {
            use(mUsed++);
        }
        // Ends the walk after 100 visited frames, however few were used. With a maximum of 2 it
        // ends once number 1 has been handed out.
        return mVisited < mostFrames && (mMaximum == 0 || mUsed < mMaximum);
    }

private:
    uint32_t mSkip;
    uint32_t mMaximum;
    uintptr_t mStart;
    uint32_t mVisited = 0;
    uint32_t mUsed = 0;
};

// What support tools read. All numbers are little-endian.
class ContextBlob {
public:
    explicit ContextBlob(uint8_t frames, const char* label) {
        // Fetched by the first blob in the process and reused by later ones.
        static const uint32_t product = ProductState_GetProduct();
        static const uint32_t build = ProductState_GetBuildNumber();
        constexpr uint32_t magic = 0x01BBAACC;
        constexpr uint16_t format = 594;
        Append(&magic, sizeof magic);
        Append(&format, sizeof format);
        Append(&product, sizeof product);
        Append(&build, sizeof build);
        Append(&frames, sizeof frames);
        // The fields before the label take 4 + 2 + 4 + 4 + 1 = 15 bytes, so 624 bytes of label and
        // one closing byte fill the 640 exactly. Without this limit, Append would refuse a longer
        // label whole instead of cutting it.
        constexpr size_t longestLabel = 624;
        Append(label, strnlen(label, longestLabel));
        Append("", 1);
    }

    // FALSE when there is no room for the whole frame; the blob may then end within it.
    bool AddFrame(uintptr_t address) {
        constexpr uintptr_t shortOffsets = 0xFFFFFF;
        // These values stay when nothing is loaded at the address, so all such addresses share one
        // entry with base 0.
        uintptr_t base = 0;
        const char* path = "";
        CoreDumpGetModuleOfAddr(address, &base, &path, nullptr, nullptr);
        const auto known = std::find(mModules.begin(), mModules.end(), base);
        const bool isNew = known == mModules.end();
        // Modules are numbered in order of first use, so a new one gets the index it will have
        // after push_back. That call may invalidate `known`, so the index is taken first.
        // CoreDump_Base64BacktraceFormat adds at most 64 frames, which keeps the index below 0x80
        // and the high bit free.
        const auto index = static_cast<uint8_t>(known - mModules.begin());
        if (isNew) {
            mModules.push_back(base);
        }

        const uintptr_t offset = address - base;
        const bool isFar = offset > shortOffsets;
        // The high bit says that the offset takes 4 bytes instead of 3. Module 2 with offset
        // 0x1234 gives 02 34 12 00; with offset 0x1000000 it gives 82 00 00 00 01. Little-endian
        // order lets Append take just the low bytes.
        const auto head = static_cast<uint8_t>(index | (isFar ? 0x80 : 0));
        if (!Append(&head, sizeof head) || !Append(&offset, isFar ? 4 : 3)) {
            return false;
        }
        const char* slash = strrchr(path, '/');
        const char* name = slash == nullptr ? path : slash + 1;
        // The file name follows only the first frame of a module; later frames refer to it by
        // index.
        return !isNew || Append(name, strlen(name) + 1);
    }

    std::string Encode() const {
        // 640 bytes encode to 214 groups of 4 characters, 856 in all. The array has 857, which
        // leaves one for the NUL.
        char text[mostBytes * 4 / 3 + 4];
        Base64_Encode(reinterpret_cast<const uint8_t*>(mBytes.data()), mBytes.size(), text,
                      sizeof text, nullptr);
        return text;
    }

private:
    static constexpr size_t mostBytes = 640;

    bool Append(const void* data, size_t size) {
        // mBytes never grows past mostBytes, so the subtraction can't wrap around. Data that
        // doesn't fit is refused whole.
        if (size > mostBytes - mBytes.size()) {
            return false;
        }
        mBytes.append(static_cast<const char*>(data), size);
        return true;
    }

    std::string mBytes;
    std::vector<uintptr_t> mModules;  // by their base addresses
};

struct LoadedCode {
    uintptr_t start;
    uintptr_t end;
    std::string name;  // empty for the program itself
};

// Called with the loader's lock held, which is no time to log.
int CollectCode(dl_phdr_info* info, size_t, void* data) {
    for (int i = 0; i < info->dlpi_phnum; i++) {
        const auto& segment = info->dlpi_phdr[i];
        // Takes the first loadable segment that isn't writable and stops, so an object gives at
        // most one entry, whose end is that of the segment and not of the whole object.
        if (segment.p_type == PT_LOAD && (segment.p_flags & PF_W) == 0) {
            const uintptr_t start = info->dlpi_addr + segment.p_vaddr;
            static_cast<std::vector<LoadedCode>*>(data)->push_back(
                {start, start + segment.p_memsz, info->dlpi_name});
            break;
        }
    }
    // Any other value would make dl_iterate_phdr stop before the remaining objects.
    return 0;
}

// The loader's entry has no name for the program, so dladdr is asked about an address in the
// middle of its segment. The placeholder stays if that finds nothing.
std::string NameOfProgram(const LoadedCode& code) {
    const char* path = "<no name>";
    uintptr_t base;
    CoreDumpGetModuleOfAddr(code.start + (code.end - code.start) / 2, &base, &path, nullptr,
                            nullptr);
    return path;
}

// Start and size of the reserved range. The start is NULL until there is one, and again once it
// has been given up.
std::atomic<void*> reserve;
std::atomic<size_t> reserveSize;

}  // namespace

CoreDumpSymbolStyle* const CoreDumpSymbolStyleLegacyUtil = &legacyStyle;
CoreDumpSymbolStyle* const CoreDumpSymbolStyleVerbose = &verboseStyle;
CoreDumpSymbolStyle* const CoreDumpSymbolStyleSimple = &simpleStyle;

char* CoreDump_AddressString(uintptr_t address, CoreDumpSymbolStyle* style) {
    CoreDumpAddressInfo info = {};
    info.address = address;
    CoreDumpGetModuleOfAddr(address, &info.moduleBase, &info.modulePath, &info.symbolAddress,
                            &info.symbolName);
    return (style == nullptr ? &verboseStyle : style)->format(&info);
}

const char* CoreDump_CachedAddressString(uintptr_t address, CoreDumpSymbolStyle* style) {
    CoreDumpSymbolStyle* chosen = style == nullptr ? &verboseStyle : style;
    // Each style has its own cache, since the same address reads differently in each. The address
    // itself is the key.
    HashTable* cache =
        HashTable_AllocOnce(&chosen->cache, 2048, HASH_INT_KEY | HASH_FLAG_ATOMIC, nullptr);
    const auto* key = reinterpret_cast<const void*>(address);
    void* known;
    if (HashTable_Lookup(cache, key, &known)) {
        return static_cast<const char*>(known);
    }
    Owned<char> text(CoreDump_AddressString(address, chosen));
    // Another thread may have inserted this address since the lookup. Its text is then returned
    // and Owned frees the one made here. If the new text went in, the table holds it, and
    // release() keeps it from being freed.
    auto* kept = static_cast<const char*>(HashTable_LookupOrInsert(cache, key, text.get()));
    if (kept == text.get()) {
        text.release();
    }
    return kept;
}

bool CoreDumpGetModuleOfAddr(uintptr_t address, uintptr_t* base, const char** path,
                             uintptr_t* symbolAddress, const char** symbolName) {
    Dl_info info;
    // On failure no output is touched, and callers rely on that for the values they set
    // beforehand. An object without a matching symbol is still a success, with the symbol outputs
    // 0 and NULL.
    if (dladdr(reinterpret_cast<void*>(address), &info) == 0) {
        return false;
    }
    *base = reinterpret_cast<uintptr_t>(info.dli_fbase);
    *path = info.dli_fname;
    if (symbolAddress != nullptr) {
        *symbolAddress = reinterpret_cast<uintptr_t>(info.dli_saddr);
    }
    if (symbolName != nullptr) {
        *symbolName = info.dli_sname;
    }
    return true;
}

void CoreDump_CaptureFastBacktrace(uint32_t skip, uint32_t maxFrames, void** frames,
                                   uint32_t* count) {
    uint32_t captured;
    if (skip == 0) {
        captured = static_cast<uint32_t>(
            backtrace(frames, static_cast<int>(std::min<uint32_t>(maxFrames, INT32_MAX))));
    } else {
        void* all[mostFrames];
        // Added in 64 bits so that a large skip can't wrap the sum. With skip 2 and maxFrames 10,
        // 12 frames are asked for, and the last 10 of them are copied.
        const uint64_t wanted = std::min<uint64_t>(uint64_t{skip} + maxFrames, mostFrames);
        const auto found = static_cast<uint32_t>(backtrace(all, static_cast<int>(wanted)));
        // If only 1 frame is found for a skip of 2, nothing is captured, and the min below keeps
        // the source pointer within the filled part.
        captured = found > skip ? found - skip : 0;
        std::copy_n(all + std::min(skip, found), captured, frames);
    }
    // A full array gets no NULL, so readers must also go by the count.
    if (captured < maxFrames) {
        frames[captured] = nullptr;
    }
    if (count != nullptr) {
        *count = captured;
    }
}

uint32_t CoreDump_CaptureFullBacktrace(uint32_t skip, uint32_t maxFrames, void** frames,
                                       uint32_t* count) {
    // FrameRange takes a maximum of 0 as no limit, which would let the walk write past the
    // caller's array.
    VERIFY(maxFrames >= 1);
    uint32_t captured = 0;
    FrameRange range(skip, maxFrames, reinterpret_cast<uintptr_t>(__builtin_frame_address(0)));
    WalkStack([&](const StackFrame& frame) {
        return range.Pass(frame, [&](uint32_t number) {
            frames[number] = reinterpret_cast<void*>(frame.instruction);
            captured = number + 1;
        });
    });
    if (captured < maxFrames) {
        frames[captured] = nullptr;
    }
    if (count != nullptr) {
        *count = captured;
    }
    return captured;
}

void CoreDump_LogFastBacktrace(uint32_t count, void* const* frames,
                               const CoreDumpFastBacktraceParams* params) {
    CoreDump_LogFastBacktraceToFunc(count, frames, params, WriteToLog, nullptr);
}

void CoreDump_LogFastBacktraceToFunc(uint32_t count, void* const* frames,
                                     const CoreDumpFastBacktraceParams* params,
                                     UtilOutputFunction output, void* clientData) {
    const CoreDumpFastBacktraceParams given =
        params == nullptr ? CoreDumpFastBacktraceParams{} : *params;
    for (uint32_t i = 0; i < count && frames[i] != nullptr; i++) {
        const auto address = reinterpret_cast<uintptr_t>(frames[i]);
        output(clientData, "%sbacktrace[%02d] IP %#0*lx %s%s",
               given.prefix == nullptr ? "" : given.prefix, static_cast<int>(i), 18, address,
               CoreDump_CachedAddressString(address, given.style),
               given.suffix == nullptr ? "\n" : given.suffix);
    }
}

void CoreDump_LogFullBacktrace(const CoreDumpFullBacktraceParams* params) {
    CoreDumpFullBacktraceParams given = params == nullptr ? CoreDumpFullBacktraceParams{} : *params;
    // Set here because CoreDump_LogFullBacktraceToFunc would otherwise start from its own frame,
    // which lies below this one.
    if (given.startAddress == 0) {
        given.startAddress = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    }
    // Stays at UINT32_MAX instead of wrapping to 0, which would turn skipping everything into
    // skipping nothing.
    given.skipFrames += given.skipFrames == UINT32_MAX ? 0 : 1;  // this function
    CoreDump_LogFullBacktraceToFunc(&given, WriteToLog, nullptr);
}

void CoreDump_LogFullBacktraceToFunc(const CoreDumpFullBacktraceParams* params,
                                     UtilOutputFunction output, void* clientData) {
    const CoreDumpFullBacktraceParams given =
        params == nullptr ? CoreDumpFullBacktraceParams{} : *params;
    const BacktraceOutput lines = {output, clientData, given.prefix == nullptr ? "" : given.prefix,
                                   given.suffix == nullptr ? "\n" : given.suffix};
    // Chosen here, since CoreDump_CachedAddressString would take NULL as the verbose style.
    CoreDumpSymbolStyle* style = given.style == nullptr ? &legacyStyle : given.style;
    const uintptr_t start = given.startAddress != 0
                                ? given.startAddress
                                : reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    // Each walk below changes its own copy, so both count from the start and a number means the
    // same frame in both.
    const FrameRange all(given.skipFrames, given.maxFrames, start);

    lines.Header(static_cast<int32_t>(given.bugNumber));
    WalkStack([&lines, range = all](const StackFrame& frame) mutable {
        return range.Pass(frame, [&](uint32_t number) { lines.Registers(number, frame); });
    });
    // A second walk, so that the registers of all chosen frames are handled before the first
    // symbol is looked up.
    WalkStack([&, range = all](const StackFrame& frame) mutable {
        return range.Pass(frame, [&](uint32_t number) {
            output(clientData, "%sSymBacktrace[%u] %016lx rip=%016lx in %s%s", lines.prefix, number,
                   frame.address, frame.instruction,
                   CoreDump_CachedAddressString(frame.instruction, style), lines.suffix);
        });
    });
}

bool CoreDump_Base64BacktraceFormat(uint32_t count, void* const* frames, char* text, size_t size,
                                    const char* label) {
    // The longest result is 9 + 856 + 10 characters and a NUL, 876 bytes, so it fits in any buffer
    // that passes this test.
    if (size < 1024) {
        return false;
    }
    const uint32_t wanted = std::min<uint32_t>(count, 64);
    // The header's count is fixed before any frame is added, so fewer frames can follow it when
    // the room runs out.
    ContextBlob blob(static_cast<uint8_t>(wanted), label);
    for (uint32_t i = 0; i < wanted && blob.AddFrame(reinterpret_cast<uintptr_t>(frames[i])); i++) {
    }
    Str_Sprintf(text, size, "[context]%s[/context]", blob.Encode().c_str());
    return true;
}

void CoreDump_LogModules(bool all) {
    std::vector<LoadedCode> loaded;
    // Entries are copied first and logged after this returns, when the loader's lock is no longer
    // held.
    dl_iterate_phdr(CollectCode, &loaded);
    if (all) {
        Log("Printing loaded objects\n");
    }
    for (const LoadedCode& code : loaded) {
        const bool isProgram = code.name.empty();
        if (all || isProgram) {
            const std::string name = isProgram ? NameOfProgram(code) : code.name;
            Log("[0x%p-0x%p): %s\n", reinterpret_cast<void*>(code.start),
                reinterpret_cast<void*>(code.end), name.c_str());
        }
    }
    if (all) {
        Log("End printing loaded objects\n");
    }
}

void CoreDump_PreloadDebugSupport() {
    static std::once_flag once;
    std::call_once(once, [] {
        constexpr uint32_t mostKilobytes = 20480;
        const auto wanted = static_cast<uint32_t>(Config_GetLong(0, "panic.addrSpaceReservedKB"));
        // The cap of 20480 KB is 20971520 bytes. Without the setting, the default of 0 reserves
        // nothing.
        const size_t kilobytes = std::min(wanted, mostKilobytes);
        if (kilobytes == 0) {
            return;
        }
        // PROT_NONE with MAP_NORESERVE occupies addresses without committing memory. If it fails,
        // call_once still counts as done, so there is no second try.
        void* start = mmap(nullptr, kilobytes * 1024, PROT_NONE,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (start == MAP_FAILED) {
            return;
        }
        // The size is stored before the start, so a thread that sees the start in
        // CoreDump_CoreDump also finds its size.
        reserveSize = kilobytes * 1024;
        reserve = start;
        Log("Reserved virtual address space for CoreDump(addr:%p, size:%zuKB)\n", start, kilobytes);
    });
}

void CoreDump_CoreDump() {
    // The exchange hands the range to one caller only, so threads that get here together can't
    // unmap it twice. It has to be freed before Sig_CoreDump for the address space to be of use
    // there.
    if (void* start = reserve.exchange(nullptr)) {
        munmap(start, reserveSize.exchange(0));
    }
    Sig_CoreDump();
}
