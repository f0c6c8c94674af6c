// Disks on the hypervisor's volumes beside the same disk in a hosted file. A simulated kernel
// stands behind them, whose nodes are files.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "benchmarks/support/sideBySide.h"
#include "support/garnVolumes.h"

namespace {

// Times transfers on three types of disk on a simulated volume against a flat disk in an ordinary
// folder, both through DiskLib. Each benchmark makes and fills its two disks anew in Transfer,
// then gives SideBySide the same loop for either handle. The simulated kernel and its volumes have
// to be there before the disk that lies on them, and that disk is closed before they go.
constexpr uint64_t diskSectors = (64 << 20) / DISKLIB_SECTOR_SIZE;

// Takes the path by value, since param needs a pointer to characters that may change. Returns null
// if the disk can't be created or opened; the open is tried only after a create that worked.
DiskLibHandle MakeDisk(std::string path, DiskLibCreateType type) {
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = type;
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    param.fileName = path.data();
    param.capacity = diskSectors;
    DiskLibHandle disk = nullptr;
    if (DiskLib_Create(&param, nullptr, nullptr) != DISKLIB_SUCCESS ||
        DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk) != DISKLIB_SUCCESS) {
        return nullptr;
    }
    const std::vector<char> data(1 << 20, 'x');
    // 64 writes of 1 MiB reach each sector once. Space is allocated on demand, so without them the
    // first timed access to a place would differ from later ones.
    for (uint64_t at = 0; at < diskSectors; at += data.size() / DISKLIB_SECTOR_SIZE) {
        DiskLib_Write(disk, at, data.size() / DISKLIB_SECTOR_SIZE, data.data(), nullptr, nullptr);
    }
    return disk;
}

void Transfer(benchmark::State& state, DiskLibCreateType type, bool write, uint64_t sectors) {
    // Asked before anything is made, so there is nothing to undo on the way out.
    if (!SimulatedKernel::Available()) {
        state.SkipWithError("a folder at /garn needs the right to mount");
        return;
    }
    const DiskFolder folder;
    DiskLibHandle hosted = MakeDisk(folder / "disk.qld", DISKLIB_CREATE_MONOLITHIC_FLAT);
    SimulatedKernel kernel;
    // Keeps a pointer to the kernel, which therefore is declared first and destroyed last.
    GarnVolumes volumes(&kernel);
    DiskLibHandle disk = MakeDisk(kernel.AddVolume("datastore", "GARN") + "/disk.qld", type);
    if (hosted == nullptr || disk == nullptr) {
        state.SkipWithError("no disk");
        return;
    }
    std::vector<char> buffer(sectors * DISKLIB_SECTOR_SIZE, 'y');
    uint64_t place = 1;
    const auto repeat = [&](DiskLibHandle handle) {
        bool done = true;
        // A turn covers 512 sectors: 64 transfers of 8. For 2048 the quotient is 0, and max makes
        // it one transfer.
        for (uint64_t i = 0; i < std::max<uint64_t>(1, 512 / sectors); i++) {
            place = place * 6364136223846793005 + 1442695040888963407;
            // Rounds down to a multiple of the transfer's length, so none reaches past the end.
            // With sectors of 512 bytes the disk has 131072, which gives 64 places for 2048.
            const uint64_t at = (place >> 33) % (diskSectors / sectors) * sectors;
            done &= (write ? DiskLib_Write(handle, at, sectors, buffer.data(), nullptr, nullptr)
                           : DiskLib_Read(handle, at, sectors, buffer.data(), nullptr, nullptr)) ==
                    DISKLIB_SUCCESS;
        }
        return done;
    };
    SideBySide(
        state, [&] { return repeat(disk); }, [&] { return repeat(hosted); });
    // Done by hand, because the volumes and the kernel are destroyed as soon as the function ends.
    DiskLib_Close(disk);
    DiskLib_Close(hosted);
}

const bool registered = [] {
    const struct {
        const char* name;
        DiskLibCreateType type;
    } types[] = {{"flat", DISKLIB_CREATE_GARN},
                 {"sparse", DISKLIB_CREATE_GARN_SPARSE},
                 {"spaceEfficient", DISKLIB_CREATE_SE_SPARSE}};
    for (const auto& [name, type] : types) {
        for (const bool write : {false, true}) {
            for (const uint64_t sectors : {8, 2048}) {
                // Three types, two directions and two sizes make twelve benchmarks. The lambda
                // takes type as a copy of its own, since a structured binding can't be captured
                // directly before C++20.
                benchmark::RegisterBenchmark(
                    (std::string("garn/") + name + (write ? "/write" : "/read") +
                     (sectors == 8 ? "4K" : "1M"))
                        .c_str(),
                    [=, type = type](benchmark::State& state) {
                        Transfer(state, type, write, sectors);
                    })
                    ->UseManualTime()
                    ->MinTime(0.1);
            }
        }
    }
    return true;
}();

}  // namespace
