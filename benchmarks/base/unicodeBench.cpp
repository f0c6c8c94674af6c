// The check of UTF-8 beside a plain scan of the same bytes, which does the least that any check
// could: read them.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>

#include "base/codeSet.h"

namespace {

// About `size` bytes of the sample, whole.
std::string Repeat(const std::string& sample, size_t size) {
    std::string text;
    while (text.size() < size) {
        text += sample;
    }
    return text;
}

const std::string ascii = "/volumes/datastore1/machine/machine-flat.disk";
const std::string cyrillic = "Съешь ещё этих мягких французских булок, да выпей чаю. ";

void Validate(benchmark::State& state, const std::string& sample) {
    const std::string text = Repeat(sample, state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(CodeSet_IsValidUTF8(text.data(), text.size()));
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}

void PlainScan(benchmark::State& state, const std::string& sample) {
    const std::string text = Repeat(sample, state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            std::none_of(text.begin(), text.end(), [](char byte) { return byte == '\0'; }));
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}

BENCHMARK_CAPTURE(Validate, ascii, ascii)->Arg(40)->Arg(4096)->Arg(1 << 20);
BENCHMARK_CAPTURE(Validate, cyrillic, cyrillic)->Arg(40)->Arg(4096)->Arg(1 << 20);
BENCHMARK_CAPTURE(PlainScan, ascii, ascii)->Arg(40)->Arg(4096)->Arg(1 << 20);

}  // namespace
