// Reads of a cached file beside the plain system calls that they stand on.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <vector>

#include "io/fileIO.h"

namespace {

constexpr size_t fileSize = 64 << 20;

// A nameless file of zeros that is wholly in the cache.
const FileIODescriptor& CachedFile() {
    // Filled once, on the first call, and shared by later runs; ReadAllOver() asks for it ahead of
    // its loop, so the writing isn't timed.
    static const FileIODescriptor file = [] {
        char path[] = "/tmp/quellixer-bench-XXXXXX";
        const int descriptor = mkstemp(path);
        // The name goes at once while the descriptor keeps the data reachable, so nothing stays in
        // /tmp after the process ends.
        unlink(path);
        const FileIODescriptor open = FileIO_CreateFDPosix(descriptor, O_RDWR);
        const std::vector<char> zeros(1 << 20);
        for (size_t at = 0; at < fileSize; at += zeros.size()) {
            FileIO_Pwrite(&open, zeros.data(), zeros.size(), at);
        }
        return open;
    }();
    return file;
}

template <typename Read>
void ReadAllOver(benchmark::State& state, Read read) {
    const auto size = static_cast<size_t>(state.range(0));
    const FileIODescriptor& file = CachedFile();
    std::vector<char> buffer(size);
    uint64_t place = 1;
    for (auto _ : state) {
        // The product wraps at 64 bits, which unsigned arithmetic allows. The low bits of such a
        // generator repeat soonest, so the shift drops them. The rest picks one of fileSize / size
        // places: with 4096 there are 16384, and place 5 gives offset 20480, so a read never
        // crosses the end.
        place = place * 6364136223846793005 + 1442695040888963407;
        read(file, buffer.data(), size, (place >> 33) % (fileSize / size) * size);
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

void Pread_Library(benchmark::State& state) {
    ReadAllOver(state, [](const FileIODescriptor& file, char* buffer, size_t size, uint64_t at) {
        benchmark::DoNotOptimize(FileIO_Pread(&file, buffer, size, at));
    });
}
BENCHMARK(Pread_Library)->Arg(4096)->Arg(1 << 20);

void Pread_System(benchmark::State& state) {
    ReadAllOver(state, [](const FileIODescriptor& file, char* buffer, size_t size, uint64_t at) {
        benchmark::DoNotOptimize(pread(file.descriptor, buffer, size, static_cast<off_t>(at)));
    });
}
BENCHMARK(Pread_System)->Arg(4096)->Arg(1 << 20);

}  // namespace
