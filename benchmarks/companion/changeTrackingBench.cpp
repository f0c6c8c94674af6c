// Small writes all over a disk, with and without change tracking.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "companion/diskLibBlockTrack.h"

namespace {

// Creates a 256 MB flat disk and times 4 KB writes at pseudo-random places. The two benchmarks
// share RandomWrites and differ only in whether tracking is activated, which happens after the
// open and before the timed loop.
constexpr uint64_t capacity = (256 << 20) / DISKLIB_SECTOR_SIZE;

void RandomWrites(benchmark::State& state, bool tracked) {
    const DiskFolder folder;
    std::string path = folder / "disk.qld";
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = DISKLIB_CREATE_MONOLITHIC_FLAT;
    param.fileName = path.data();
    param.capacity = capacity;
    DiskLib_Create(&param, nullptr, nullptr);
    DiskLibHandle disk = nullptr;
    DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk);
    if (tracked) {
        DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL);
    }
    const std::vector<char> buffer(4096, 'x');
    uint64_t place = 1;
    for (auto _ : state) {
        place = place * 6364136223846793005 + 1442695040888963407;
        // The high bits are used because the low bits of such a generator repeat after short
        // periods. With 512-byte sectors there are 65536 blocks of 8 sectors; the last one starts
        // at sector 524280 and ends exactly at the capacity.
        benchmark::DoNotOptimize(DiskLib_Write(disk, (place >> 33) % (capacity / 8) * 8, 8,
                                               buffer.data(), nullptr, nullptr));
    }
    DiskLib_Close(disk);
}

void RandomWrites_Tracked(benchmark::State& state) {
    RandomWrites(state, true);
}
BENCHMARK(RandomWrites_Tracked);

void RandomWrites_Untracked(benchmark::State& state) {
    RandomWrites(state, false);
}
BENCHMARK(RandomWrites_Untracked);

}  // namespace
