// CRC-32C beside the rate at which the processor can issue its CRC32 instruction, which no
// computation that uses it can beat.
#include "base/crc32.h"

#include <benchmark/benchmark.h>
#include <nmmintrin.h>

#include <cstdint>
#include <vector>

namespace {

void Crc32Compute(benchmark::State& state) {
    Crc32_Init();
    const std::vector<uint64_t> data(state.range(0) / 8, 0x0123456789ABCDEF);
    for (auto _ : state) {
        benchmark::DoNotOptimize(Crc32_Compute(0, data.data(), state.range(0)));
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

// Takes in as many words, in streams that are never joined.
__attribute__((target("sse4.2"))) void Crc32Instruction(benchmark::State& state) {
    const std::vector<uint64_t> data(state.range(0) / 8, 0x0123456789ABCDEF);
    for (auto _ : state) {
        uint64_t streams[4] = {};
        for (size_t i = 0; i + 4 <= data.size(); i += 4) {
            streams[0] = _mm_crc32_u64(streams[0], data[i]);
            streams[1] = _mm_crc32_u64(streams[1], data[i + 1]);
            streams[2] = _mm_crc32_u64(streams[2], data[i + 2]);
            streams[3] = _mm_crc32_u64(streams[3], data[i + 3]);
        }
        benchmark::DoNotOptimize(streams[0] ^ streams[1] ^ streams[2] ^ streams[3]);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

BENCHMARK(Crc32Compute)->Arg(512)->Arg(4096)->Arg(65536)->Arg(1 << 20);
BENCHMARK(Crc32Instruction)->Arg(512)->Arg(4096)->Arg(65536)->Arg(1 << 20);

}  // namespace
