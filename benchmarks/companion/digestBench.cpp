// Hashing a disk anew, on some cores, beside OpenSSL's hash of the file that holds its data on one.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <openssl/evp.h>
#include <sched.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "benchmarks/support/sideBySide.h"
#include "companion/diskLibDigest.h"
#include "support/digestOptions.h"

namespace {

// Times a recomputation of a disk's digest against one EVP hash over the disk's flat file.
// HashDisk writes the whole disk and enables its digest once, before any timing, and then lowers
// the number of cores for both sides. Each library round invalidates the hashes first, since
// otherwise the rounds after the first would find them already computed.
constexpr size_t diskSize = 1 << 30;

// The process has only so many cores for as long as this lives.
class CoreLimit {
public:
    explicit CoreLimit(int64_t count) {
        sched_getaffinity(0, sizeof mBefore, &mBefore);
        cpu_set_t some;
        CPU_ZERO(&some);
        // Takes the first cores out of those already allowed, not simply cores 0 and up. If 2, 3,
        // 6, 7 and 8 are allowed and four are wanted, it picks 2, 3, 6 and 7. With fewer allowed
        // than wanted it takes them all.
        for (size_t core = 0; core < CPU_SETSIZE && CPU_COUNT(&some) < count; core++) {
            if (CPU_ISSET(core, &mBefore)) {
                CPU_SET(core, &some);
            }
        }
        // Threads started from this one afterwards inherit the mask, so the limit must be set
        // before the work begins.
        sched_setaffinity(0, sizeof some, &some);
    }
    ~CoreLimit() {
        sched_setaffinity(0, sizeof mBefore, &mBefore);
    }
    // A copy would put the old mask back at its own end, while the original still lives.
    CoreLimit(const CoreLimit&) = delete;
    CoreLimit& operator=(const CoreLimit&) = delete;

private:
    cpu_set_t mBefore;
};

bool HashFile(const std::string& path, const EVP_MD* algorithm) {
    std::vector<char> piece(16 << 10);
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(),
                                                                     EVP_MD_CTX_free);
    EVP_DigestInit_ex(context.get(), algorithm, nullptr);
    const int file = open(path.c_str(), O_RDONLY);
    ssize_t count = 0;
    while ((count = read(file, piece.data(), piece.size())) > 0) {
        EVP_DigestUpdate(context.get(), piece.data(), static_cast<size_t>(count));
    }
    close(file);
    unsigned char hash[EVP_MAX_MD_SIZE];
    // The hash itself is dropped. `count` is 0 at the end of the file and negative after a failed
    // read, which is also how a failed open shows up here.
    return count == 0 && EVP_DigestFinal_ex(context.get(), hash, nullptr) == 1;
}

void HashDisk(benchmark::State& state) {
    const auto algorithm = static_cast<uint8_t>(state.range(0));
    const DiskFolder folder;
    const DigestOptions options(algorithm);
    std::string path = folder / "disk.qld";
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = DISKLIB_CREATE_MONOLITHIC_FLAT;
    param.fileName = path.data();
    param.capacity = diskSize / DISKLIB_SECTOR_SIZE;
    DiskLib_Create(&param, nullptr, nullptr);
    const std::vector<char> data(1 << 20, 'x');
    DiskLibHandle disk = nullptr;
    DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk);
    // Writes 1024 pieces of 1 MB, so that no part of the disk is left unwritten.
    for (uint64_t at = 0; at < diskSize; at += data.size()) {
        DiskLib_Write(disk, at / DISKLIB_SECTOR_SIZE, data.size() / DISKLIB_SECTOR_SIZE,
                      data.data(), nullptr, nullptr);
    }
    DiskLib_Close(disk);
    DiskLib_DigestEnable(path.c_str(), nullptr, nullptr, nullptr);
    const CoreLimit limit(state.range(1));
    SideBySide(
        state,
        [&] {
            DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk);
            DiskLib_InvalidateDigestHashes(disk);
            DiskLib_Close(disk);
            // The clock starts only now, which leaves opening and invalidating out of the result.
            // A failed recomputation yields 0 instead of a time.
            const auto start = std::chrono::steady_clock::now();
            return DiskLibOk(
                       DiskLib_DigestRecompute(path.c_str(), nullptr, nullptr, nullptr, false))
                       ? SecondsSince(start)
                       : 0;
        },
        [&] {
            return HashFile(folder / "disk-flat.qld",
                            algorithm == DIGEST_SHA1 ? EVP_sha1() : EVP_sha256());
        },
        state.range(1) == 1 ? 0.9 : 2);
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(diskSize));
}
// The product gives four runs, one for each algorithm with 1 and with 4 cores. HashDisk reads the
// algorithm from range(0) and the cores from range(1).
BENCHMARK(HashDisk)
    ->ArgNames({"sha", "cores"})
    ->ArgsProduct({{DIGEST_SHA1, DIGEST_SHA256}, {1, 4}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
