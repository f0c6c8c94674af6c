// Images of other programs, and disks of plug-ins, beside what holds their data.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "benchmarks/support/sideBySide.h"
#include "support/images.h"

namespace {

// Times reads at scattered places of disk images in several formats against pread on the image
// file itself. Each run builds its image in memory, writes it to a folder and opens it twice,
// through DiskLib and as a plain file. Both sides draw from one sequence of places, but the
// library takes them as places on the disk and pread as places in the file, headers included. They
// compare equal amounts of data, not equal bytes.
constexpr size_t diskSize = 64 << 20;

// Marks each block as present, so no read can be answered from a hole. The block size has to
// divide diskSize: blocks of 2 MiB make 32 entries.
ImageShape FullShape(size_t blockSize) {
    ImageShape shape;
    shape.data.assign(diskSize, 'x');
    shape.blocks.assign(diskSize / blockSize, Block::Whole);
    return shape;
}

void Read(benchmark::State& state, const std::string& image, size_t size, double goal) {
    const DiskFolder folder;
    const std::string path = folder / "image";
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // the library opens the file.
    std::ofstream(path, std::ios::binary) << image;
    DiskLibHandle disk = nullptr;
    if (DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_RDONLY, nullptr, &disk) != DISKLIB_SUCCESS) {
        state.SkipWithError("no disk");
        return;
    }
    // Opened only after the disk, so the return above leaves no descriptor behind.
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    std::vector<char> buffer(size);
    uint64_t place = 1;
    const auto repeat = [&](const auto& read) {
        bool done = true;
        // 256 KiB a turn: 64 reads of 4 KiB, or a single one of 1 MiB, for which the quotient is
        // 0.
        for (size_t i = 0; i < std::max<size_t>(1, 262144 / size); i++) {
            place = place * 6364136223846793005 + 1442695040888963407;
            done &= read((place >> 33) % (diskSize / size) * size);
        }
        return done;
    };
    SideBySide(
        state,
        [&] {
            return repeat([&](size_t at) {
                return DiskLib_Read(disk, at / DISKLIB_SECTOR_SIZE, size / DISKLIB_SECTOR_SIZE,
                                    buffer.data(), nullptr, nullptr) == DISKLIB_SUCCESS;
            });
        },
        [&] {
            return repeat([&](size_t at) {
                return pread(file, buffer.data(), size, static_cast<off_t>(at)) ==
                       static_cast<ssize_t>(size);
            });
        },
        goal);
    close(file);
    DiskLib_Close(disk);
}

const bool registered = [] {
    const struct {
        const char* name;
        // A function and not the image itself, so the 64 MiB are built only when a benchmark runs
        // and not for all formats at start-up.
        std::function<std::string()> make;
    } images[] = {
        {"vhd", [] { return MakeVhd(FullShape(2 << 20), 2 << 20); }},
        {"vhdx", [] { return MakeVhdx(FullShape(mebibyte)); }},
        {"fixedVhd", [] { return MakeFixedVhd(std::vector<uint8_t>(diskSize, 'x')); }},
        {"parallels", [] { return MakeParallels(FullShape(mebibyte), 2048); }},
    };
    for (const auto& image : images) {
        for (const bool large : {false, true}) {
            // The lambda copies the entry, function included, because the array is gone once
            // registration ends.
            benchmark::RegisterBenchmark(
                (std::string("image/") + image.name + (large ? "/read1M" : "/read4K")).c_str(),
                [=](benchmark::State& state) {
                    Read(state, image.make(), large ? 1 << 20 : 4096, large ? 0.9 : 0.7);
                })
                ->UseManualTime()
                ->MinTime(0.1);
        }
    }
    return true;
}();

}  // namespace
