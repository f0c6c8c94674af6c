// Encrypted objects beside plain system calls with the same sector cipher, on one thread.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "base/util.h"
#include "benchmarks/support/diskFolder.h"
#include "benchmarks/support/sideBySide.h"
#include "io/fileIO.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"
#include "platform/cryptoSector.h"

namespace {

constexpr size_t objectSize = 64 << 20;
constexpr size_t requestSize = 1 << 20;
constexpr size_t sectorSize = 512;
constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

// A plain file whose user encrypts on their own.
struct Plain {
    explicit Plain(const std::string& path)
        : file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
        // Makes a new key as well, which Compare() later takes out of the context for the key
        // ring.
        CryptoSector_CipherCtxGenerate("XTS-AES-256", &cipher);
    }
    ~Plain() {
        CryptoSector_CipherCtxRelease(cipher);
        close(file);
    }
    Plain(const Plain&) = delete;
    Plain& operator=(const Plain&) = delete;

    // The number of a sector in the file goes into its encryption, so data can be decrypted only
    // with the offset it was written at. At offset 1,048,576 and 1024 bytes in, the number is
    // 2050. Offsets must be multiples of 512, and from and to may be the same memory.
    void Crypt(bool encrypt, uint64_t offset, const uint8_t* from, uint8_t* to) const {
        for (size_t at = 0; at < requestSize; at += sectorSize) {
            CryptoSector_Crypt(encrypt, cipher, (offset + at) / sectorSize, from + at, to + at);
        }
    }
    void Read(uint8_t* data, uint64_t offset) {
        benchmark::DoNotOptimize(pread(file, data, requestSize, static_cast<off_t>(offset)));
        Crypt(false, offset, data, data);
    }
    // Encrypts into a buffer of its own, as the caller's data is const and is written again by
    // later requests. Read() needs none and decrypts in place.
    void Write(const uint8_t* data, uint64_t offset) {
        Crypt(true, offset, data, buffer.data());
        benchmark::DoNotOptimize(
            pwrite(file, buffer.data(), requestSize, static_cast<off_t>(offset)));
    }

    int file;
    CryptoSectorCipherCtx* cipher;
    std::vector<uint8_t> buffer = std::vector<uint8_t>(requestSize);
};

// Builds a plain file and an object with the same contents, then times requests at random places
// on each. folder is declared before plain, so it outlives the file that plain holds open in it.
void Compare(benchmark::State& state, bool write) {
    const DiskFolder folder;
    ObjLib_Init();
    KeySafeUserRing* ring;
    KeySafeUserRing_Create(&ring);
    Plain plain(folder / "plain");
    // The ring gets the key of the plain file's cipher, and must have it before it is passed to
    // the creation of the object.
    KeySafeUserRing_AddKey(ring, CryptoSector_CipherCtxGetKey(plain.cipher));
    ObjHandle object = 0;
    ObjLib_CreateAndOpen((folder / "object").c_str(), FILEIO_OPEN_CREATE_NEW, readWrite, 0600,
                         OBJ_CLASS_GENERIC, OBJ_ALLOC_NONE, ring, &object);
    std::vector<uint8_t> data(requestSize, 'x');
    // Written in full before the timing, in 64 requests, so that reads find encrypted data
    // everywhere and writes replace what is there.
    for (uint64_t at = 0; at < objectSize; at += requestSize) {
        plain.Write(data.data(), at);
        ObjLib_Pwrite(object, data.data(), requestSize, at);
    }
    uint64_t place = 1;
    // Both sides take their offsets from this sequence. They are multiples of 1 MiB and hence of
    // the sector size, as Crypt() needs.
    const auto next = [&] {
        place = place * 6364136223846793005 + 1442695040888963407;
        return (place >> 33) % (objectSize / requestSize) * requestSize;
    };
    SideBySide(
        state,
        [&] {
            benchmark::DoNotOptimize(write
                                         ? ObjLib_Pwrite(object, data.data(), requestSize, next())
                                         : ObjLib_Pread(object, data.data(), requestSize, next()));
        },
        [&] { write ? plain.Write(data.data(), next()) : plain.Read(data.data(), next()); });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * requestSize));
    // The object is closed before the ring it was created with is destroyed, and the library ends
    // after both. plain releases its own cipher and file later, when the function returns.
    ObjLib_Close(&object);
    KeySafeUserRing_Destroy(ring);
    ObjLib_Exit();
}

void EncObj_Read1MiB(benchmark::State& state) {
    Compare(state, false);
}
BENCHMARK(EncObj_Read1MiB)->UseManualTime();

void EncObj_Write1MiB(benchmark::State& state) {
    Compare(state, true);
}
BENCHMARK(EncObj_Write1MiB)->UseManualTime();

}  // namespace
