// Disks beside the files that hold their data: the same pieces through the library and through
// plain system calls.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <barrier>
#include <functional>
#include <memory>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/support/diskFolder.h"
#include "benchmarks/support/sideBySide.h"
#include "disk/diskLibCrypto.h"
#include "object/keySafeUserRing.h"
#include "platform/cryptoSector.h"

namespace {

// Times reads and writes of virtual disks against pread and pwrite on the file that holds their
// data. Benchmarks are registered at start-up, but a disk is made only when one of them runs and
// asks SubjectOf for it. That disk is kept while the next benchmarks name the same kind and
// manager, so the order of registration decides how often 256 MiB are written anew. Synchronous,
// EightThreads and InFlight each give SideBySide two callables, one for the library and one for
// the system calls, which do equal numbers of accesses.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
// A multiple of both piece sizes, so the fill ends exactly at the end of the disk and each place
// from Places has room for a whole piece: 65536 small ones or 256 large ones.
constexpr size_t diskSize = 256 << 20;
constexpr size_t small = 4096;
constexpr size_t large = 1 << 20;

struct Kind {
    const char* name;
    DiskLibCreateType type;
    const char* dataFile;  // with all of the disk's data, or most of it
    // Disks in the chain, the base included: 1 is a disk alone, 8 is a base with seven children.
    int links;
    bool encrypted;
};

// For the chains, dataFile still names a file of the base: the children are made after the fill
// and get no data of their own.
constexpr Kind kinds[] = {
    {"flat", DISKLIB_CREATE_MONOLITHIC_FLAT, "disk-flat.qld", 1, false},
    {"sparse", DISKLIB_CREATE_MONOLITHIC_SPARSE, "disk-s001.qld", 1, false},
    {"encrypted", DISKLIB_CREATE_MONOLITHIC_FLAT, "disk-flat.qld", 1, true},
    {"chainOf8", DISKLIB_CREATE_MONOLITHIC_SPARSE, "disk-s001.qld", 8, false},
    {"chainOf30", DISKLIB_CREATE_MONOLITHIC_SPARSE, "disk-s001.qld", 30, false},
};
constexpr const char* managers[] = {"Simple", "Generic", "Kernel"};

// A disk full of data, and its file. How the system caches a file depends on how it was written, so
// it takes no other.
class Subject {
public:
    // Creates a disk, fills it and puts links - 1 children on top; the uppermost stays open as
    // disk. A DiskLib call that fails here ends the process through Check, so no benchmark runs on
    // a half-filled disk.
    Subject(const Kind& kind, const char* manager) {
        std::string path = mFolder / "disk.qld";
        DiskLibCreateParam param = {};
        param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
        param.createType = kind.type;
        param.fileName = path.data();
        param.capacity = diskSize / sectorSize;
        KeySafeUserRing* ring = nullptr;
        if (kind.encrypted) {
            CryptoKey* key = nullptr;
            const CryptoCipher* cipher = nullptr;
            KeySafeUserRing_Create(&ring);
            CryptoCipher_FromString("AES-256", &cipher);
            CryptoKey_Generate(cipher, &key);
            KeySafeUserRing_AddKey(ring, key);
            CryptoKey_Free(key);
            param.crypto = DiskLibCryptoCreateParam_Create(1);
            DiskLibCryptoCreateParam_SetUserRing(param.crypto, ring);
            param.flags |= CREATE_NO_FILTERS;
            // Nothing ties this context to the key in the ring. What ReadFile decrypts with it is
            // therefore not the disk's plain text; it only costs the cipher work that goes with
            // such a read.
            CryptoSector_CipherCtxGenerate("XTS-AES-256", &cipherContext);
        }
        Check(DiskLib_Create(&param, nullptr, nullptr));
        Open(path, manager, ring);
        const std::vector<char> data(large, 'x');
        // Each sector is written once, in order, before anything is timed, so reads find data and
        // not holes.
        for (size_t at = 0; at < diskSize; at += large) {
            Check(DiskLib_Write(disk, at / sectorSize, large / sectorSize, data.data(), nullptr,
                                nullptr));
        }
        // With links at 8 this makes 1.qld to 7.qld, each a child of the one before; with links at
        // 1 it does nothing. Since the children stay empty, a read at the top has to find its data
        // in the base, through all links.
        for (int i = 1; i < kind.links; i++) {
            path = mFolder / (std::to_string(i) + ".qld");
            DiskLibCreateParam child = {};
            Check(DiskLib_CreateChildCreateParam(disk, path.c_str(), &child));
            Check(DiskLib_CreateChild(disk, &child, nullptr, nullptr));
            // Open overwrites the handle, so the parent's has to be closed first or it would be
            // lost.
            Check(DiskLib_Close(disk));
            Open(path, manager, ring);
        }
        // A second way to the file that the library has open as well: both sides work on the same
        // file, written in the same manner.
        file = open((mFolder / kind.dataFile).c_str(), O_RDWR | O_CLOEXEC);
        mRing = ring;
    }
    // The ring goes only after the disk that was opened with it. mFolder, being a member, is
    // destroyed after this body, when the disk and the descriptor are closed.
    ~Subject() {
        DiskLib_Close(disk);
        close(file);
        CryptoSector_CipherCtxRelease(cipherContext);
        if (mRing != nullptr) {
            KeySafeUserRing_Destroy(mRing);
        }
    }
    // A copy would close the same handle and descriptor a second time.
    Subject(const Subject&) = delete;
    Subject& operator=(const Subject&) = delete;

    // size and at have to be multiples of the sector size, since the divisions drop any rest. With
    // sectors of 512 bytes, 4096 bytes at 8192 become 8 sectors from sector 16.
    bool Read(void* buffer, size_t size, size_t at) const {
        return DiskLib_Read(disk, at / sectorSize, size / sectorSize, buffer, nullptr, nullptr) ==
               DISKLIB_SUCCESS;
    }
    bool Write(const void* buffer, size_t size, size_t at) const {
        return DiskLib_Write(disk, at / sectorSize, size / sectorSize, buffer, nullptr, nullptr) ==
               DISKLIB_SUCCESS;
    }
    // Decrypts in place after the read, so that the plain side of the encrypted kind bears the
    // cost of a cipher too. A short read counts as a failure.
    bool ReadFile(void* buffer, size_t size, size_t at) const {
        const bool done =
            pread(file, buffer, size, static_cast<off_t>(at)) == static_cast<ssize_t>(size);
        if (cipherContext != nullptr) {
            CryptoSector_CryptMany(false, cipherContext, at / sectorSize, size / sectorSize, buffer,
                                   buffer);
        }
        return done;
    }
    // The caller's buffer is const and is written again and again, so the encrypted bytes go to a
    // buffer of their own, piece by piece: 1 MiB takes eight pieces of 128 KiB, 4 KiB a single
    // short one.
    bool WriteFile(const char* buffer, size_t size, size_t at) const {
        constexpr size_t pieceSize = 128 << 10;
        // One for each thread, so that writers side by side would not mix their data. It is
        // allocated at a thread's first call and then kept, which keeps the allocation out of
        // later calls.
        static thread_local std::vector<char> encrypted(pieceSize);
        if (cipherContext == nullptr) {
            return pwrite(file, buffer, size, static_cast<off_t>(at)) == static_cast<ssize_t>(size);
        }
        bool done = true;
        for (size_t i = 0; i < size; i += pieceSize) {
            const size_t length = std::min(size - i, pieceSize);
            // The sector number moves on with i, because XTS mixes it into the result: each sector
            // comes out as if the whole buffer had been encrypted in one call.
            CryptoSector_CryptMany(true, cipherContext, (at + i) / sectorSize, length / sectorSize,
                                   buffer + i, encrypted.data());
            // A failed piece makes the result false, but the rest is still written.
            done &= pwrite(file, encrypted.data(), length, static_cast<off_t>(at + i)) ==
                    static_cast<ssize_t>(length);
        }
        return done;
    }

    DiskLibHandle disk = nullptr;
    int file = -1;
    // Null unless the kind is encrypted; ReadFile and WriteFile tell by it whether to use a
    // cipher.
    CryptoSectorCipherCtx* cipherContext = nullptr;

private:
    static void Check(DiskLibError error) {
        if (error != DISKLIB_SUCCESS) {
            fprintf(stderr, "%s\n", DiskLib_Err2String(error));
            abort();
        }
    }
    // Stores the new handle in disk without closing an old one; that is up to the caller. The ring
    // is null for kinds without encryption.
    void Open(const std::string& path, const char* manager, KeySafeUserRing* ring) {
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = OPEN_LOCK | OPEN_PARENT;
        request.cryptoParams = ring;
        request.aioMgrName = manager;
        Check(DiskLib_OpenEx(&request, &disk));
    }

    DiskFolder mFolder;
    KeySafeUserRing* mRing = nullptr;
};

// Large pieces come one after the other, small ones from all over the disk.
class Places {
public:
    // Large pieces start one place after the seed: with 1, the first is at 2 MiB.
    explicit Places(size_t size, uint64_t seed = 1) : mSize(size), mPlace(seed) {}

    // Small pieces step a linear congruential generator and use its upper 31 bits, because the low
    // bits of such a generator repeat after short periods. Large ones count up and go from slot
    // 255 back to 0. The remainder picks a slot and the product turns it into bytes, so the place
    // is a multiple of the size.
    size_t Next() {
        mPlace = mSize >= large ? mPlace + 1 : mPlace * 6364136223846793005 + 1442695040888963407;
        return (mPlace >> (mSize >= large ? 0 : 33)) % (diskSize / mSize) * mSize;
    }

private:
    size_t mSize;
    uint64_t mPlace;
};

template <typename Access>
bool Repeat(size_t size, Places* places, Access access) {
    bool done = true;
    // 64 small pieces make a turn. For a large one the quotient, 262144 / 1048576, is 0, and max
    // makes that one piece.
    for (size_t i = 0; i < std::max<size_t>(1, 64 * small / size); i++) {
        done &= access(places->Next());
    }
    return done;
}

void Synchronous(benchmark::State& state, const Subject& subject, bool write, size_t size) {
    std::vector<char> buffer(size, 'x');
    // Both sides draw from this one sequence, so whichever runs next goes on where the other
    // stopped and does not simply repeat the pieces that it has just brought into the cache.
    Places places(size);
    const double goal = size == large ? largeGoal : 0.9;
    if (write) {
        SideBySide(
            state,
            [&] {
                return Repeat(size, &places,
                              [&](size_t at) { return subject.Write(buffer.data(), size, at); });
            },
            [&] {
                return Repeat(size, &places, [&](size_t at) {
                    return subject.WriteFile(buffer.data(), size, at);
                });
            },
            goal);
    } else {
        SideBySide(
            state,
            [&] {
                return Repeat(size, &places,
                              [&](size_t at) { return subject.Read(buffer.data(), size, at); });
            },
            [&] {
                return Repeat(size, &places,
                              [&](size_t at) { return subject.ReadFile(buffer.data(), size, at); });
            },
            goal);
    }
}

// Eight threads that do a number of reads each whenever they are asked to.
class Readers {
public:
    // The threads go straight to the barrier and wait there; none reads before Run.
    explicit Readers(const Subject& subject) : mSubject(subject) {
        for (uint64_t i = 0; i < numThreads; i++) {
            mThreads.emplace_back([this, i] { Work(i); });
        }
    }
    // The flag is set before the arrival that lets the threads go, so they all see it and return.
    // They skip the second arrival of a round, and so does this.
    ~Readers() {
        mEnding = true;
        mBarrier.arrive_and_wait();
        for (std::thread& thread : mThreads) {
            thread.join();
        }
    }
    // The first arrival starts the threads and the second waits until they are done. mPlain needs
    // no atomic, since it changes only while they are held at the barrier. mFailed is never reset:
    // after one failed read all later runs report failure too.
    bool Run(bool plain) {
        mPlain = plain;
        mBarrier.arrive_and_wait();
        mBarrier.arrive_and_wait();
        return !mFailed;
    }

private:
    static constexpr uint64_t numThreads = 8;
    // For each thread, so a run makes 32000 reads of 4 KiB, which is 125 MiB.
    static constexpr int readsInTurn = 4000;

    void Work(uint64_t number) {
        std::vector<char> buffer(small);
        // Seeds 1 to 8 send the threads to different places. The sequence stands outside the loop,
        // so a new run goes on to new places.
        Places places(small, number + 1);
        for (;;) {
            mBarrier.arrive_and_wait();
            if (mEnding) {
                return;
            }
            for (int i = 0; i < readsInTurn; i++) {
                const size_t at = places.Next();
                if (!(mPlain ? mSubject.ReadFile(buffer.data(), small, at)
                             : mSubject.Read(buffer.data(), small, at))) {
                    mFailed = true;
                }
            }
            mBarrier.arrive_and_wait();
        }
    }

    const Subject& mSubject;
    // The eight threads and the one that calls Run or the destructor.
    std::barrier<> mBarrier{numThreads + 1};
    bool mPlain = false;
    bool mEnding = false;
    std::atomic<bool> mFailed = false;
    std::vector<std::thread> mThreads;
};

void EightThreads(benchmark::State& state, const Subject& subject) {
    Readers readers(subject);
    SideBySide(
        state, [&] { return readers.Run(false); }, [&] { return readers.Run(true); });
}

// Beside one thread that reads piece after piece.
void InFlight(benchmark::State& state, const Subject& subject) {
    constexpr int inFlight = 32;
    constexpr int readsInTurn = 4096;
    std::vector<char> buffers(inFlight * small);
    // Counts the reads that may still be queued: each takes one before it starts and its callback
    // gives it back, so at most 32 are under way.
    std::counting_semaphore<> free(inFlight);
    std::atomic<bool> failed = false;
    // One for all reads, as the callbacks only need what is shared. It lives in this frame, which
    // is why every callback has to have run before the function returns.
    struct Request {
        std::counting_semaphore<>* free;
        std::atomic<bool>* failed;
    } request = {&free, &failed};
    Places places(small);
    SideBySide(
        state,
        [&] {
            for (int i = 0; i < readsInTurn; i++) {
                free.acquire();
                DiskLib_Read(
                    subject.disk, places.Next() / sectorSize, small / sectorSize,
                    &buffers[i % inFlight * small],
                    [](void* data, DiskLibError error) {
                        auto* one = static_cast<Request*>(data);
                        if (error != DISKLIB_SUCCESS) {
                            *one->failed = true;
                        }
                        one->free->release();
                    },
                    &request);
            }
            // Taking all 32 is possible only when the last read has called back. They are then
            // given back, or the next turn would wait forever at its first read.
            for (int i = 0; i < inFlight; i++) {
                free.acquire();
            }
            free.release(inFlight);
            return !failed;
        },
        [&] {
            bool done = true;
            for (int i = 0; i < readsInTurn; i++) {
                done &= subject.ReadFile(&buffers[i % inFlight * small], small, places.Next());
            }
            return done;
        });
}

// One subject at a time: the next benchmark's replaces it.
const Subject& SubjectOf(const Kind& kind, const char* manager) {
    static std::unique_ptr<Subject> current;
    static std::string name;
    const std::string wanted = std::string(kind.name) + manager;
    if (name != wanted) {
        // Without this, make_unique would build the new disk while the old one still stood, and
        // both would take up room at once.
        current.reset();
        current = std::make_unique<Subject>(kind, manager);
        name = wanted;
    }
    return *current;
}

// Gives names such as "disk/sparse/Kernel/read4K". The lambda keeps copies of kind and run, since
// it is called long after this function has returned.
void Register(const std::string& name, const Kind& kind, const char* manager,
              const std::function<void(benchmark::State&, const Subject&)>& run) {
    benchmark::RegisterBenchmark(
        (std::string("disk/") + kind.name + '/' + manager + '/' + name).c_str(),
        [=](benchmark::State& state) { run(state, SubjectOf(kind, manager)); })
        ->UseManualTime()
        ->MinTime(0.1);
}

// The value only serves to run the lambda while static variables are set up, before main. Three
// single kinds with three managers give six benchmarks each and the two chains one each, 56 in
// all.
const bool registered = [] {
    for (const Kind& kind : kinds) {
        for (const char* manager : managers) {
            // Compares pointers, not text, which works because manager itself comes from this
            // array.
            if (kind.links > 1 && manager != managers[0]) {
                continue;
            }
            for (const bool write : {false, true}) {
                for (const size_t size : {small, large}) {
                    if (kind.links > 1 && (write || size == large)) {
                        continue;  // that would give the uppermost link the data
                    }
                    Register(std::string(write ? "write" : "read") + (size == small ? "4K" : "1M"),
                             kind, manager, [=](benchmark::State& state, const Subject& subject) {
                                 Synchronous(state, subject, write, size);
                             });
                }
            }
            if (kind.links == 1) {
                Register("8threads", kind, manager, EightThreads);
                Register("32inFlight", kind, manager, InFlight);
            }
        }
    }
    return true;
}();

}  // namespace
