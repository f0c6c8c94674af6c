// What changes a disk's files, beside plain calls that do as much: new data, new disks, copies.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <functional>
#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "benchmarks/support/sideBySide.h"

namespace {

// Sets five jobs of the disk library against plain system calls or tools: small and whole-grain
// writes to a new sparse disk, creating a flat disk, writing a compressed stream, and cloning.
// Each benchmark gives SideBySide one function for the library and one for the plain way. Such a
// function returns either whether it succeeded or, where its setup must not count, the seconds it
// measured itself, with 0 for failure. Files are removed after each round, so the next one starts
// from nothing.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr size_t grainSize = 65536;
constexpr size_t diskSize = 64 << 20;

// Text-like bytes, which compress to about a third.
std::vector<char> Contents(size_t size) {
    std::vector<char> data(size);
    uint64_t random = 1;
    for (char& byte : data) {
        random = random * 6364136223846793005 + 1442695040888963407;
        // The top 4 bits give 0 to 15, and % 6 turns them into the letters a to f. That is about
        // 2.6 bits of information in each 8-bit byte, hence the third. The seed is fixed, so each
        // run compresses the same data.
        byte = static_cast<char>('a' + (random >> 60) % 6);
    }
    return data;
}

// Takes the path by value because fileName needs writable text. A file left at that path is
// removed first. With a null `disk` the new disk is created but not opened; otherwise success
// means that both steps worked.
bool Create(std::string path, DiskLibCreateType type, size_t size, DiskLibHandle* disk) {
    std::filesystem::remove(path);
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = type;
    param.fileName = path.data();
    param.capacity = size / sectorSize;
    return DiskLib_Create(&param, nullptr, nullptr) == DISKLIB_SUCCESS &&
           (disk == nullptr ||
            DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, disk) == DISKLIB_SUCCESS);
}

// A file that is new at construction, so its space is not yet allocated, and that is closed and
// deleted with the object.
class PlainFile {
public:
    explicit PlainFile(const std::string& path) : mPath(path) {
        unlink(path.c_str());
        file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    }
    ~PlainFile() {
        close(file);
        unlink(mPath.c_str());
    }
    bool Write(const char* data, size_t size, size_t at) const {
        // A short write counts as a failure too.
        return pwrite(file, data, size, static_cast<off_t>(at)) == static_cast<ssize_t>(size);
    }

    int file;

private:
    std::string mPath;
};

// Writes a piece into each grain, one after the other or all over the disk.
void NewGrains(benchmark::State& state, size_t size, bool inOrder) {
    const DiskFolder folder;
    const std::vector<char> data(size, 'x');
    const auto each = [&](const auto& write) {
        const auto start = std::chrono::steady_clock::now();
        bool done = true;
        for (size_t i = 0; i < diskSize / grainSize; i++) {
            // There are 1024 grains, and 521 is odd, so i * 521 % 1024 visits each grain once: 0,
            // 521, 18, 539 and so on. `&=` still makes the remaining writes after one has failed.
            done &= write((inOrder ? i : i * 521 % (diskSize / grainSize)) * grainSize);
        }
        return done ? SecondsSince(start) : 0;
    };
    SideBySide(
        state,
        [&] {
            DiskLibHandle disk = nullptr;
            // One sector goes into grain 0 before the clock starts, which keeps the cost of the
            // disk's first write out of the result. Grain 0 is therefore no longer new when the
            // timed writes reach it.
            if (!Create(folder / "disk.qld", DISKLIB_CREATE_MONOLITHIC_SPARSE, diskSize, &disk) ||
                DiskLib_Write(disk, 1, 1, data.data(), nullptr, nullptr) != DISKLIB_SUCCESS) {
                return 0.0;
            }
            const double seconds = each([&](size_t at) {
                return DiskLib_Write(disk, at / sectorSize, size / sectorSize, data.data(), nullptr,
                                     nullptr) == DISKLIB_SUCCESS;
            });
            DiskLib_Close(disk);
            DiskLib_Unlink((folder / "disk.qld").c_str(), nullptr);
            return seconds;
        },
        [&] {
            const PlainFile file(folder / "plain");
            // The time is taken inside `each`, so creating and deleting the file do not count.
            return each([&](size_t at) { return file.Write(data.data(), size, at); });
        });
}

void CreateFlat(benchmark::State& state) {
    constexpr size_t size = 1 << 30;
    const DiskFolder folder;
    SideBySide(
        state,
        [&] {
            return Create(folder / "disk.qld", DISKLIB_CREATE_MONOLITHIC_FLAT, size, nullptr) &&
                   DiskLib_Unlink((folder / "disk.qld").c_str(), nullptr) == DISKLIB_SUCCESS;
        },
        [&] {
            const PlainFile file(folder / "plain");
            // Mode 0 reserves the space and also extends the file to its full size, without
            // writing data.
            return fallocate(file.file, 0, 0, size) == 0 && fsync(file.file) == 0;
        });
}

void WriteStream(benchmark::State& state) {
    const DiskFolder folder;
    const std::vector<char> data = Contents(diskSize);
    // compressBound gives the largest size that a grain can take, so compress2 cannot run out of
    // room even on data that does not shrink.
    std::vector<Bytef> output(compressBound(grainSize));
    SideBySide(
        state,
        [&] {
            DiskLibHandle disk = nullptr;
            bool done =
                Create(folder / "disk.qld", DISKLIB_CREATE_STREAM_OPTIMIZED, diskSize, &disk);
            // Writes 1 MB at a time in ascending order, 64 writes in all, and stops at the first
            // failure.
            for (size_t at = 0; done && at < diskSize; at += 16 * grainSize) {
                done = DiskLib_Write(disk, at / sectorSize, 16 * grainSize / sectorSize,
                                     data.data() + at, nullptr, nullptr) == DISKLIB_SUCCESS;
            }
            // Closing is part of the job: its result counts, and the file is deleted only after it
            // succeeded.
            return done && DiskLib_Close(disk) == DISKLIB_SUCCESS &&
                   DiskLib_Unlink((folder / "disk.qld").c_str(), nullptr) == DISKLIB_SUCCESS;
        },
        [&] {
            const PlainFile file(folder / "plain");
            size_t end = 0;
            bool done = true;
            for (size_t at = 0; at < diskSize; at += grainSize) {
                // compress2 reads the room from `size` and leaves the compressed length there, so
                // it must be set again for each grain.
                uLongf size = output.size();
                done &= compress2(output.data(), &size,
                                  reinterpret_cast<const Bytef*>(data.data() + at), grainSize,
                                  1) == Z_OK &&
                        file.Write(reinterpret_cast<const char*>(output.data()), size, end);
                // The compressed grains lie one behind the other with no gaps.
                end += size;
            }
            return done;
        });
}

// Half of the disk holds data. Both copies are safe on storage at the end.
void Clone(benchmark::State& state) {
    constexpr size_t size = 512 << 20;
    const DiskFolder folder;
    const std::vector<char> data(1 << 20, 'x');
    DiskLibHandle disk = nullptr;
    bool done = Create(folder / "disk.qld", DISKLIB_CREATE_MONOLITHIC_SPARSE, size, &disk);
    // Writes 1 MB and skips 1 MB, which makes 256 pieces at 0, 2 MB, 4 MB and so on.
    for (size_t at = 0; done && at < size; at += 2 * data.size()) {
        done = DiskLib_Write(disk, at / sectorSize, data.size() / sectorSize, data.data(), nullptr,
                             nullptr) == DISKLIB_SUCCESS;
    }
    // cp reads the data file directly and not through the open disk, so the writes must have
    // reached the file by now.
    if (!done || DiskLib_Sync(disk, nullptr, nullptr) != DISKLIB_SUCCESS) {
        state.SkipWithError("no disk");
        return;
    }
    // Joined by &&, so a failure of any step makes the exit status nonzero. The rm at the end lets
    // each round create its copy anew.
    const std::string copy = "cp --sparse=always " + (folder / "disk-s001.qld") + ' ' +
                             (folder / "copy") + " && sync " + (folder / "copy") + " && rm " +
                             (folder / "copy");
    SideBySide(
        state,
        [&] {
            std::string path = folder / "clone.qld";
            DiskLibCreateParam param = {};
            param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
            param.fileName = path.data();
            return DiskLib_Clone(disk, &param, nullptr, nullptr) == DISKLIB_SUCCESS &&
                   DiskLib_Unlink(path.c_str(), nullptr) == DISKLIB_SUCCESS;
        },
        [&] { return system(copy.c_str()) == 0; });
    DiskLib_Close(disk);
}

// The initializer registers the benchmarks while static objects are set up, before main runs them.
// The value itself carries no information.
const bool registered = [] {
    const auto add = [](const char* name, const std::function<void(benchmark::State&)>& run) {
        benchmark::RegisterBenchmark(name, run)->UseManualTime()->MinTime(0.2);
    };
    add("change/newGrains64K", [](benchmark::State& state) { NewGrains(state, grainSize, true); });
    // Touches only the first 4 KB of each grain, in scattered order, while the run above fills
    // whole grains in sequence.
    add("change/newGrains4K", [](benchmark::State& state) { NewGrains(state, 4096, false); });
    add("change/createFlat", CreateFlat);
    add("change/stream", WriteStream);
    add("change/clone", Clone);
    return true;
}();

}  // namespace
