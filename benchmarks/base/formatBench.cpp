// The library's formatter beside the platform's, on the kinds of text that the library writes.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "base/str.h"

namespace {

// Runs one format string with one set of arguments through Str_Snprintf and through snprintf, so
// that the two timings differ by the formatter alone. Each FORMAT_PAIR line expands into both
// functions and registers them under one name with two endings. The NewText pair at the end is
// written out by hand because there the formatter allocates the text, and its time includes the
// release of that memory.
constexpr const char* path = "/volumes/datastore1/machine/machine-000001.disk";

// One text, written by either formatter into a buffer.
#define FORMAT_PAIR(name, ...)                                                      \
    void name##_Library(benchmark::State& state) {                                  \
        char buffer[256];                                                           \
        for (auto _ : state) {                                                      \
            benchmark::DoNotOptimize(buffer);                                       \
            Str_Snprintf(buffer, sizeof buffer, __VA_ARGS__);                       \
        }                                                                           \
    }                                                                               \
    BENCHMARK(name##_Library);                                                      \
    void name##_Platform(benchmark::State& state) {                                 \
        char buffer[256];                                                           \
        for (auto _ : state) {                                                      \
            benchmark::DoNotOptimize(buffer);                                       \
            benchmark::DoNotOptimize(snprintf(buffer, sizeof buffer, __VA_ARGS__)); \
        }                                                                           \
    }                                                                               \
    BENCHMARK(name##_Platform)

FORMAT_PAIR(Message, "DISKLIB-LINK  : Opened '%s' (0x%x): %s, %lu sectors / %.1f GB.\n", path, 0xe,
            "sparse", 104857600UL, 50.0);
FORMAT_PAIR(Path, "%s/%s-%06d.disk", "/volumes/datastore1/machine", "machine", 42);
FORMAT_PAIR(Decimal, "%d", 1234567);
// The number lies between 2^63 and 2^64, so it prints its 20 digits only if it is taken as
// unsigned.
FORMAT_PAIR(LongDecimal, "%lu", 12345678901234567890UL);
FORMAT_PAIR(Hexadecimal, "%016lx", 0x123456789abcdefUL);
FORMAT_PAIR(Padded, "%-20s|%8u|", "name", 99U);
FORMAT_PAIR(Fixed, "%.2f", 1234.5678);
FORMAT_PAIR(General, "%g", 0.1);
// The same value as in General, but with 17 significant digits the text is 0.10000000000000001
// instead of 0.1.
FORMAT_PAIR(Exact, "%.17g", 0.1);
FORMAT_PAIR(Exponent, "%e", 6.02214076e23);
// Arguments are picked by number, not by order: the text is "second first".
FORMAT_PAIR(Positions, "%2$s %1$s", "first", "second");

void NewText_Library(benchmark::State& state) {
    for (auto _ : state) {
        char* text = Str_Asprintf(nullptr, "%s: %s (%d)", path, "Permission denied", 13);
        benchmark::DoNotOptimize(text);
        // Each round owns its text and frees it, or memory would grow with the number of
        // iterations.
        free(text);
    }
}
BENCHMARK(NewText_Library);

void NewText_Platform(benchmark::State& state) {
    for (auto _ : state) {
        char* text = nullptr;
        benchmark::DoNotOptimize(asprintf(&text, "%s: %s (%d)", path, "Permission denied", 13));
        // asprintf returns a length and hands the text back through the pointer, so both are kept
        // from the optimizer.
        benchmark::DoNotOptimize(text);
        free(text);
    }
}
BENCHMARK(NewText_Platform);

}  // namespace
