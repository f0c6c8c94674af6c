// A combine beside a plain copy of the same bytes.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "disk/diskLib.h"

namespace {

// Builds a chain of two sparse links, times DiskLib_SyncCombine on it and then times a plain copy
// of as many bytes. CompareWithCopy does this once per iteration in a new folder, because a
// combine changes the chain it works on. Combine supplies the work and reports only the time of
// the call itself. Failures to open, combine or copy abort the program, so none of them can pass
// for a fast run.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t diskSize = uint64_t{1} << 30;
constexpr uint64_t pieceSize = 1 << 20;

std::string Link(const DiskFolder& folder, int64_t number) {
    return folder / (std::to_string(number) + ".qld");
}

// The parent and lock flags are added to whatever the caller passes. Callers need no check, since
// the handle is returned only after a successful open.
DiskLibHandle Open(const std::string& path, DiskLibOpenFlags flags) {
    DiskLibHandle disk = nullptr;
    if (DiskLib_Open(path.c_str(), flags | OPEN_PARENT | OPEN_LOCK, nullptr, &disk) !=
        DISKLIB_SUCCESS) {
        abort();
    }
    return disk;
}

void Fill(DiskLibHandle disk, uint64_t first, uint64_t step) {
    const std::vector<char> data(pieceSize, 'x');
    // For a chain of two, link 0 gets megabytes 0, 2, 4 and so on, and link 1 gets 1, 3, 5 and so
    // on: 512 pieces each, with no overlap.
    for (uint64_t at = first * pieceSize; at < diskSize; at += step * pieceSize) {
        DiskLib_Write(disk, at / sectorSize, pieceSize / sectorSize, data.data(), nullptr, nullptr);
    }
}

// Each link holds its share of the disk, spread over all of it.
void Build(const DiskFolder& folder, int64_t length) {
    std::string path = Link(folder, 0);
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    param.fileName = path.data();
    param.capacity = diskSize / sectorSize;
    DiskLib_Create(&param, nullptr, nullptr);
    for (int64_t i = 0; i < length; i++) {
        DiskLibHandle disk = Open(Link(folder, i), 0);
        Fill(disk, static_cast<uint64_t>(i), static_cast<uint64_t>(length));
        // A child is made from its open parent, after the parent has its data. Round 0 creates
        // 1.qld, round 1 opens and fills it, and the last link gets no child.
        if (i + 1 < length) {
            path = Link(folder, i + 1);
            // Fills `param` anew for the child, replacing what described the base disk, so it has
            // to come before DiskLib_CreateChild.
            DiskLib_CreateChildCreateParam(disk, path.c_str(), &param);
            DiskLib_CreateChild(disk, &param, nullptr, nullptr);
        }
        DiskLib_Close(disk);
    }
}

template <typename Work>
double Time(const Work& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// From file to file, and safely there at the end.
double CopyPlainly(const DiskFolder& folder, uint64_t size) {
    std::vector<char> buffer(pieceSize, 'x');
    const int source = open((folder / "source").c_str(), O_RDWR | O_CREAT, 0600);
    const int destination = open((folder / "destination").c_str(), O_RDWR | O_CREAT, 0600);
    // The source is written before the clock starts, so its cost is not part of the copy. `size`
    // should be a multiple of pieceSize, because whole pieces are written.
    for (uint64_t at = 0; at < size; at += pieceSize) {
        if (write(source, buffer.data(), pieceSize) < 0) {
            abort();
        }
    }
    const double time = Time([&] {
        for (uint64_t at = 0; at < size; at += pieceSize) {
            if (pread(source, buffer.data(), pieceSize, static_cast<off_t>(at)) < 0 ||
                pwrite(destination, buffer.data(), pieceSize, static_cast<off_t>(at)) < 0) {
                abort();
            }
        }
        // Inside the timed part: without it the copy could end with its data only in the page
        // cache.
        fsync(destination);
    });
    close(source);
    close(destination);
    return time;
}

// `work` moves half of the disk and returns its time. "ratio" compares that with a plain copy of
// the same bytes: below 1 the work is slower.
template <typename Work>
void CompareWithCopy(benchmark::State& state, const Work& work) {
    double workTime = 0;
    double copyTime = 0;
    for (auto _ : state) {
        const DiskFolder folder;
        Build(folder, 2);
        const double time = work(folder);
        // With UseManualTime only this value counts, so building the chain and the plain copy stay
        // out of the reported time.
        state.SetIterationTime(time);
        workTime += time;
        copyTime += CopyPlainly(folder, diskSize / 2);
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * diskSize / 2));
    // A ratio of sums, not a mean of ratios: 2 seconds of copying against 4 seconds of work gives
    // 0.5.
    state.counters["ratio"] = copyTime / workTime;
}

// The upper link goes into the lower one.
void Combine(benchmark::State& state) {
    CompareWithCopy(state, [](const DiskFolder& folder) {
        // Opening and closing the chain lie outside the timed call.
        DiskLibHandle disk = Open(Link(folder, 1), OPEN_MULTIWRITER);
        const double time = Time([&] {
            if (DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr) != DISKLIB_SUCCESS) {
                abort();
            }
        });
        DiskLib_Close(disk);
        return time;
    });
}
// The count is fixed at four, as each iteration first writes 1 GB of data into new links.
BENCHMARK(Combine)->Unit(benchmark::kMillisecond)->Iterations(4)->UseManualTime();

}  // namespace
