// The catalog's storage with many disks in it, against the plain file operations that each question
// or change needs.
#include <benchmark/benchmark.h>
#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "benchmarks/support/sideBySide.h"
#include "catalog/raStorageInt.h"
#include "platform/kernel.h"

namespace {

using namespace HrbLib;

// Compares lookups, additions, loading and tidying in a large catalog with plain file calls,
// through SideBySide. The benchmarks share one Store, built at the first Store::Get, and what Add
// puts into it stays there for those that run later. The storage works over a small kernel
// interface that must be installed before it is opened. Its Open, below, takes a non-blocking
// exclusive flock if `lock` is not 0. If that fails, the file is closed and the error is EBUSY,
// set after close so that close cannot replace it.
int OpenWithLock(const char* path, int flags, uint32_t lock, mode_t mode) {
    const int file = open(path, flags | O_CLOEXEC, mode);
    if (file >= 0 && lock != 0 && flock(file, LOCK_EX | LOCK_NB) != 0) {
        close(file);
        errno = EBUSY;
        return -1;
    }
    return file;
}

// Only Open does real work. Syscall answers each call with one fixed status, and Ioctl fails with
// ENOTTY.
constexpr KernelInterface kernel = {
    .Syscall = [](uint32_t, const uint64_t*, int32_t*) -> uint32_t { return 0xBAD0020; },
    .Ioctl =
        [](int, uint32_t, void*) {
            errno = ENOTTY;
            return -1;
        },
    .Open = OpenWithLock,
};

// The same number gives the same key, which lets Get and Tidy name disks that the constructor of
// Store added. The second word is the number itself, so different numbers cannot collide. The
// first spreads them over the whole range, and because of the + 1 it is not 0 even for number 0.
CatalogKey KeyOf(uint64_t number) {
    const uint64_t words[2] = {(number + 1) * 0x9E3779B97F4A7C15, number};
    UUID uuid;
    memcpy(&uuid, words, sizeof uuid);
    return {CatalogKey::kDisk, uuid};
}

// Each disk gets this same record. Subscribe relies on that: it finds records in the files by the
// serialized size of this one.
HrbLib::Proto::StorageData Record() {
    HrbLib::Proto::StorageData record;
    record.set_version(1);
    record.set_type(HrbLib::Proto::StorageData::kDisk);
    record.set_path("/garn/volumes/datastore/hrb/_0a1b/00112233445566778899aabbccddeeff.kelp");
    return record;
}

constexpr uint64_t numDisks = 100000;

// A catalog of that many disks, half of them in its tidy.
class Store {
public:
    Store() {
        // The interface has to be in place before Open, whose storage reaches files through it.
        Kernel_Install(&kernel);
        Kernel_SetHost(KernelHost::Hypervisor);
        std::filesystem::remove_all(root);
        storage = Open();
        for (uint64_t i = 0; i < numDisks; i++) {
            uint32_t pts = 0;
            storage->Add(KeyOf(i), Record(), pts);
            // True once, after keys 0 to 50000 are in. The other 49999 are added after the
            // migration.
            if (i == numDisks / 2) {
                storage->Sync();
                storage->MigrateTidy(storage->SelectMigrationTidy());
            }
        }
    }
    ~Store() {
        // The storage goes first, while its files still exist. Left to the member's own
        // destruction, it would go only after the folder was removed.
        storage.reset();
        std::filesystem::remove_all(root);
    }
    std::unique_ptr<RAStorage> Open() const {
        auto opened = std::make_unique<RAStorage>(std::make_shared<FSObj>(root));
        RAStorage::EInitFeedback feedback;
        opened->Init(feedback);
        return opened;
    }
    static Store& Get() {
        static Store store;
        return store;
    }

    // The process id keeps two runs at the same time out of each other's folder.
    const std::string root =
        std::filesystem::temp_directory_path() / ("catalogBench" + std::to_string(getpid()));
    std::unique_ptr<RAStorage> storage;
};

void List(const std::string& folder) {
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        benchmark::DoNotOptimize(entry.path().native().size());
    }
}

// A look at the clock, and the record from where it is.
void Get(benchmark::State& state) {
    Store& store = Store::Get();
    uint64_t number = 0;
    HrbLib::Proto::StorageData record;
    // 7919 has no factor in common with 100000, so the keys 0, 7919, 15838 and so on cover each
    // disk once before any repeats.
    SideBySide(
        state, [&] { store.storage->Get(KeyOf(number++ * 7919 % numDisks), record); },
        [&] { List(store.root + "/vclock"); });
}
BENCHMARK(Get)->UseManualTime();

// The lock of the key, the clock read and advanced, the record appended.
void Add(benchmark::State& state) {
    Store& store = Store::Get();
    // Static, because the library may call this function several times with growing iteration
    // counts. Each addition needs a key that is not yet in the catalog, and the first free number
    // is numDisks.
    static uint64_t number = numDisks;
    const std::string plain = store.root + "-plain/";
    std::filesystem::create_directories(plain + "clock");
    std::filesystem::create_directories(plain + "mutex");
    uint64_t clock = 0;
    // Builds the name from the current value of `clock` at each call, so it changes once `clock`
    // is advanced.
    const auto clockPath = [&] { return plain + "clock/vclock-" + std::to_string(clock); };
    std::ofstream(clockPath()).flush();
    const std::string bytes(150, 'x');
    SideBySide(
        state,
        [&] {
            uint32_t pts = 0;
            store.storage->Add(KeyOf(number++), Record(), pts);
        },
        [&] {
            const std::string lock = plain + "mutex/lock";
            close(open(lock.c_str(), O_CREAT | O_RDWR, 0644));
            List(plain + "mutex");
            List(plain + "clock");
            const int shard = open((plain + "shard").c_str(), O_CREAT | O_RDWR | O_APPEND, 0644);
            List(plain + "clock");
            // The old name must be taken before the increment. The first round renames vclock-0 to
            // vclock-1.
            const std::string old = clockPath();
            clock++;
            rename(old.c_str(), clockPath().c_str());
            benchmark::DoNotOptimize(write(shard, bytes.data(), bytes.size()));
            close(shard);
            unlink(lock.c_str());
        });
    std::filesystem::remove_all(store.root + "-plain");
}
BENCHMARK(Add)->UseManualTime();

// Against reading the files and parsing their records.
void Subscribe(benchmark::State& state) {
    Store& store = Store::Get();
    HrbLib::Proto::StorageData record = Record();
    const size_t size = record.ByteSizeLong();  // it is the last field
    SideBySide(
        state, [&] { store.Open(); },
        [&] {
            for (const auto& entry :
                 std::filesystem::recursive_directory_iterator(store.root + "/shard")) {
                std::ifstream file(entry.path(), std::ios::binary);
                const std::string bytes(std::istreambuf_iterator<char>(file), {});
                // An entry is 4 bytes that are skipped here, a 4-byte length and then that many
                // bytes, with the record at their end. With a length of 200 at i = 0, i becomes
                // 208, and the record is the `size` bytes before it. The loop stops when less than
                // a header is left.
                for (size_t i = 0; i + 8 <= bytes.size();) {
                    uint32_t length;
                    memcpy(&length, &bytes[i + 4], sizeof length);
                    i += 8 + length;
                    record.ParseFromArray(&bytes[i - size], static_cast<int>(size));
                }
            }
        });
}
BENCHMARK(Subscribe)->UseManualTime();

// Against writing as many bytes.
void Tidy(benchmark::State& state) {
    Store& store = Store::Get();
    // At 120 bytes for each disk this makes 12 million bytes.
    const std::string bytes(numDisks * 120, 'x');
    const std::string plain = store.root + "-plain";
    SideBySide(
        state,
        [&] {
            uint32_t pts = 0;
            // Disk 0 is removed and added again, so each round brings fresh changes but leaves the
            // number of disks as it was.
            store.storage->Remove(KeyOf(0), ::Proto::kShardActionRemove, pts);
            store.storage->Add(KeyOf(0), Record(), pts);
            store.storage->Sync();
            store.storage->GenerateTidy(store.storage->SelectMigrationTidy());
            store.storage->SwitchToLatestTidy();
        },
        [&] {
            // O_TRUNC empties the file of the round before, so each round writes it from the
            // start.
            const int file = open(plain.c_str(), O_CREAT | O_TRUNC | O_RDWR, 0644);
            benchmark::DoNotOptimize(write(file, bytes.data(), bytes.size()));
            fsync(file);
            close(file);
        });
    unlink(plain.c_str());
}
BENCHMARK(Tidy)->UseManualTime();

}  // namespace
