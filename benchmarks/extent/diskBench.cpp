// Disks beside the plain file that holds the same bytes, and streams beside zlib alone.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "disk/diskLib.h"

namespace {

// Times reads and writes of a disk against the same calls on a plain file, and the writing of a
// stream-optimized disk against zlib on the same bytes. Each side is a benchmark of its own here,
// to be compared by bytes per second. PairOf keeps one filled disk and its file for each type
// until the process ends, and Transfer starts from the same seed each time, so both sides go
// through the same places. The stream benchmarks use no Pair; theirs makes a new disk for each
// round.
constexpr size_t diskSize = 256 << 20;
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// The caller has to close the handle that this returns.
DiskLibHandle Make(const DiskFolder& folder, DiskLibCreateType type) {
    std::string path = folder / "disk.qld";
    // Stream_Disk calls this again and again with one folder, so the disk of the last round may
    // still be there. If there is none, remove does nothing.
    std::filesystem::remove(path);
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = type;
    param.fileName = path.data();
    param.capacity = diskSize / sectorSize;
    DiskLib_Create(&param, nullptr, nullptr);
    DiskLibHandle disk = nullptr;
    DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk);
    return disk;
}

// Text-like bytes, which compress to about a third.
std::vector<char> Contents(size_t size) {
    std::vector<char> data(size);
    uint64_t random = 1;
    for (size_t i = 0; i < size; i++) {
        random = random * 6364136223846793005 + 1442695040888963407;
        data[i] = static_cast<char>('a' + (random >> 60) % 6);
    }
    return data;
}

// A disk that holds data everywhere, and a file with the same. For a flat disk that is its own: how
// the system caches a file depends on how it was written.
struct Pair {
    // Has to stand before disk: members are set up in the order of their declaration, and Make
    // needs the folder. It is also destroyed after the destructor has closed both files.
    DiskFolder folder;
    DiskLibHandle disk;
    int file;

    explicit Pair(DiskLibCreateType type) : disk(Make(folder, type)) {
        const bool flat = type == DISKLIB_CREATE_MONOLITHIC_FLAT;
        // O_CREAT matters for "plain" only; the flat disk's file is there since Make.
        file = open((folder / (flat ? "disk-flat.qld" : "plain")).c_str(), O_RDWR | O_CREAT, 0600);
        const std::vector<char> data = Contents(1 << 20);
        for (size_t at = 0; at < diskSize; at += data.size()) {
            DiskLib_Write(disk, at / sectorSize, data.size() / sectorSize, data.data(), nullptr,
                          nullptr);
            if (pwrite(file, data.data(), data.size(), static_cast<off_t>(at)) < 0) {
                abort();
            }
        }
    }
    ~Pair() {
        DiskLib_Close(disk);
        close(file);
    }
};

// Large pieces come one after the other, small ones from all over the disk.
template <typename Access>
void Transfer(benchmark::State& state, Access access) {
    const auto size = static_cast<size_t>(state.range(0));
    // 1 MiB goes in order, while 65536, the larger size of the sparse benchmarks, still jumps
    // about.
    const bool sequential = size >= 1 << 20;
    std::vector<char> buffer = Contents(size);
    uint64_t place = 1;
    for (auto _ : state) {
        place = sequential ? place + 1 : place * 6364136223846793005 + 1442695040888963407;
        // The size has to divide diskSize, so that a whole piece fits at each place: 4096 gives
        // 65536 places, 65536 gives 4096 and 1 MiB gives 256.
        access(buffer.data(), size, (place >> (sequential ? 0 : 33)) % (diskSize / size) * size);
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

template <DiskLibCreateType type>
const Pair& PairOf() {
    // Each type gets its own static, made at the first call. The benchmarks call this for the
    // argument of Transfer, before its loop starts, so the fill of 256 MiB is not timed.
    static const Pair pair(type);
    return pair;
}

template <DiskLibCreateType type>
void ReadDisk(benchmark::State& state) {
    Transfer(state, [disk = PairOf<type>().disk](char* buffer, size_t size, uint64_t at) {
        benchmark::DoNotOptimize(
            DiskLib_Read(disk, at / sectorSize, size / sectorSize, buffer, nullptr, nullptr));
    });
}
template <DiskLibCreateType type>
void ReadFile(benchmark::State& state) {
    Transfer(state, [file = PairOf<type>().file](char* buffer, size_t size, uint64_t at) {
        benchmark::DoNotOptimize(pread(file, buffer, size, static_cast<off_t>(at)));
    });
}
template <DiskLibCreateType type>
void WriteDisk(benchmark::State& state) {
    Transfer(state, [disk = PairOf<type>().disk](const char* buffer, size_t size, uint64_t at) {
        benchmark::DoNotOptimize(
            DiskLib_Write(disk, at / sectorSize, size / sectorSize, buffer, nullptr, nullptr));
    });
}
template <DiskLibCreateType type>
void WriteFile(benchmark::State& state) {
    Transfer(state, [file = PairOf<type>().file](const char* buffer, size_t size, uint64_t at) {
        benchmark::DoNotOptimize(pwrite(file, buffer, size, static_cast<off_t>(at)));
    });
}

// Template arguments have to be constants, hence constexpr.
constexpr DiskLibCreateType flat = DISKLIB_CREATE_MONOLITHIC_FLAT;
constexpr DiskLibCreateType sparse = DISKLIB_CREATE_MONOLITHIC_SPARSE;
BENCHMARK(ReadDisk<flat>)->Arg(4096)->Arg(1 << 20);
BENCHMARK(ReadFile<flat>)->Arg(4096)->Arg(1 << 20);
BENCHMARK(WriteDisk<flat>)->Arg(4096)->Arg(1 << 20);
BENCHMARK(WriteFile<flat>)->Arg(4096)->Arg(1 << 20);
BENCHMARK(ReadDisk<sparse>)->Arg(4096)->Arg(65536);
BENCHMARK(ReadFile<sparse>)->Arg(4096)->Arg(65536);
BENCHMARK(WriteDisk<sparse>)->Arg(4096)->Arg(65536);
BENCHMARK(WriteFile<sparse>)->Arg(4096)->Arg(65536);

// Makes 32 writes of 16 grains for the disk and 512 calls of compress2 for zlib.
constexpr size_t streamSize = 32 << 20;
constexpr size_t grainSize = 65536;

void Stream_Disk(benchmark::State& state) {
    const DiskFolder folder;
    const std::vector<char> data = Contents(streamSize);
    for (auto _ : state) {
        // Making and closing the disk stay out of the time, and with them whatever work the
        // library leaves until the close. Only the writes count, which go from the start to the
        // end without a gap.
        state.PauseTiming();
        DiskLibHandle disk = Make(folder, DISKLIB_CREATE_STREAM_OPTIMIZED);
        state.ResumeTiming();
        for (size_t at = 0; at < streamSize; at += 16 * grainSize) {
            DiskLib_Write(disk, at / sectorSize, 16 * grainSize / sectorSize, data.data() + at,
                          nullptr, nullptr);
        }
        state.PauseTiming();
        DiskLib_Close(disk);
        state.ResumeTiming();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * streamSize));
}
BENCHMARK(Stream_Disk)->Unit(benchmark::kMillisecond);

// One grain at a time at level 1, the fastest that still compresses, with no file behind it.
void Stream_Zlib(benchmark::State& state) {
    const std::vector<char> data = Contents(streamSize);
    // compressBound is the most that a grain can grow to, so compress2 cannot run out of room.
    std::vector<Bytef> output(compressBound(grainSize));
    for (auto _ : state) {
        for (size_t at = 0; at < streamSize; at += grainSize) {
            // Carries the room in output to compress2 and the compressed length back. It is set
            // anew for each grain, or the second would have only as much room as the first had
            // filled.
            uLongf size = output.size();
            compress2(output.data(), &size, reinterpret_cast<const Bytef*>(data.data() + at),
                      grainSize, 1);
            benchmark::DoNotOptimize(size);
        }
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * streamSize));
}
BENCHMARK(Stream_Zlib)->Unit(benchmark::kMillisecond);

}  // namespace
