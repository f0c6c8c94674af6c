// Chains of disks: random reads by their length, and a combine beside a plain copy of the same
// bytes.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <filesystem>
#include <string>
#include <vector>

#include "disk/diskLib.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t diskSize = uint64_t{1} << 30;
constexpr uint64_t pieceSize = 1 << 20;

class Folder {
public:
    Folder() {
        char path[] = "/tmp/quellixer-bench-XXXXXX";
        mPath = mkdtemp(path);
        DiskLib_Init();
    }
    ~Folder() {
        DiskLib_Exit();
        std::filesystem::remove_all(mPath);
    }
    std::string Link(int64_t number) const {
        return mPath + "/" + std::to_string(number) + ".qld";
    }

private:
    std::string mPath;
};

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
    for (uint64_t at = first * pieceSize; at < diskSize; at += step * pieceSize) {
        DiskLib_Write(disk, at / sectorSize, pieceSize / sectorSize, data.data(), nullptr, nullptr);
    }
}

// Each link holds its share of the disk, spread over all of it.
void Build(const Folder& folder, int64_t length) {
    std::string path = folder.Link(0);
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    param.fileName = path.data();
    param.capacity = diskSize / sectorSize;
    DiskLib_Create(&param, nullptr, nullptr);
    for (int64_t i = 0; i < length; i++) {
        DiskLibHandle disk = Open(folder.Link(i), 0);
        Fill(disk, static_cast<uint64_t>(i), static_cast<uint64_t>(length));
        if (i + 1 < length) {
            path = folder.Link(i + 1);
            DiskLib_CreateChildCreateParam(disk, path.c_str(), &param);
            DiskLib_CreateChild(disk, &param, nullptr, nullptr);
        }
        DiskLib_Close(disk);
    }
}

void Read_Chain(benchmark::State& state) {
    const Folder folder;
    Build(folder, state.range(0));
    DiskLibHandle disk = Open(folder.Link(state.range(0) - 1), OPEN_RDONLY);
    char buffer[4096];
    uint64_t place = 1;
    for (auto _ : state) {
        place = place * 6364136223846793005 + 1442695040888963407;
        benchmark::DoNotOptimize(
            DiskLib_Read(disk, (place >> 33) % (diskSize / 4096) * 8, 8, buffer, nullptr, nullptr));
    }
    DiskLib_Close(disk);
}
BENCHMARK(Read_Chain)->Arg(1)->Arg(8)->Arg(30);

// Half of the disk lies in the upper link and goes into the lower one.
void Combine_Disk(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        {
            const Folder folder;
            Build(folder, 2);
            DiskLibHandle disk = Open(folder.Link(1), OPEN_MULTIWRITER);
            state.ResumeTiming();
            if (DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr) != DISKLIB_SUCCESS) {
                abort();
            }
            state.PauseTiming();
            DiskLib_Close(disk);
        }
        state.ResumeTiming();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * diskSize / 2));
}
BENCHMARK(Combine_Disk)->Unit(benchmark::kMillisecond)->Iterations(4)->UseRealTime();

// The same bytes from file to file, and safely there at the end.
void Combine_File(benchmark::State& state) {
    const Folder folder;
    std::vector<char> buffer(pieceSize, 'x');
    for (auto _ : state) {
        state.PauseTiming();
        const int source = open(folder.Link(0).c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
        const int destination = open(folder.Link(1).c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
        for (uint64_t at = 0; at < diskSize / 2; at += pieceSize) {
            if (write(source, buffer.data(), pieceSize) < 0) {
                abort();
            }
        }
        state.ResumeTiming();
        for (uint64_t at = 0; at < diskSize / 2; at += pieceSize) {
            if (pread(source, buffer.data(), pieceSize, static_cast<off_t>(at)) < 0 ||
                pwrite(destination, buffer.data(), pieceSize, static_cast<off_t>(at)) < 0) {
                abort();
            }
        }
        fsync(destination);
        state.PauseTiming();
        close(source);
        close(destination);
        state.ResumeTiming();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * diskSize / 2));
}
BENCHMARK(Combine_File)->Unit(benchmark::kMillisecond)->Iterations(4)->UseRealTime();

}  // namespace
