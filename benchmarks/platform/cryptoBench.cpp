// Sector encryption beside bare OpenSSL with a context that is ready and used by one thread only,
// and keyed hashes and digests of one block.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <array>

#include "platform/cryptoHash.h"
#include "platform/cryptoKeyedHash.h"
#include "platform/cryptoSector.h"

namespace {

// Static storage makes it all zeros. Its size is also the largest argument of the benchmarks that
// read it, so a larger one needs a larger block.
std::array<uint8_t, 4096> block;

void Sector(benchmark::State& state, const char* cipher) {
    // Shared by all threads of a run, so that four of them use one context at once. Thread 0 makes
    // and releases it outside the loop; the library lets no thread into the loop before all have
    // reached it, nor out before all are done.
    static CryptoSectorCipherCtx* context;
    if (state.thread_index() == 0) {
        CryptoSector_CipherCtxGenerate(cipher, &context);
    }
    // Each thread has its own sector and numbers. The sector is encrypted in place, so one result
    // is the input of the next step.
    std::array<uint8_t, cryptoSectorSize> sector = {};
    uint64_t number = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            CryptoSector_Crypt(true, context, number++, sector.data(), sector.data()));
    }
    state.SetBytesProcessed(state.iterations() * cryptoSectorSize);
    if (state.thread_index() == 0) {
        CryptoSector_CipherCtxRelease(context);
    }
}
BENCHMARK_CAPTURE(Sector, XtsAes256, "XTS-AES-256")->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK_CAPTURE(Sector, Aes128, "AES-128")->UseRealTime();

void Sector_OpenSSL(benchmark::State& state) {
    uint8_t key[64], iv[16] = {};
    // The bytes differ so that the two halves of the key do: OpenSSL refuses to encrypt with XTS
    // when they are equal.
    for (size_t i = 0; i < sizeof key; ++i) {
        key[i] = static_cast<uint8_t>(i);
    }
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex2(context, EVP_aes_256_xts(), key, iv, nullptr);
    std::array<uint8_t, cryptoSectorSize> sector = {};
    for (auto _ : state) {
        int written;
        // Gives each sector another tweak, as the rising number does in Sector(). The byte wraps
        // from 255 to 0, so the tweaks repeat after 256 steps.
        ++iv[0];
        // The null cipher and key keep the ones set above, so only the tweak is renewed.
        EVP_EncryptInit_ex2(context, nullptr, nullptr, iv, nullptr);
        EVP_EncryptUpdate(context, sector.data(), &written, sector.data(), cryptoSectorSize);
    }
    state.SetBytesProcessed(state.iterations() * cryptoSectorSize);
    EVP_CIPHER_CTX_free(context);
}
BENCHMARK(Sector_OpenSSL);

void KeyedHash(benchmark::State& state) {
    const CryptoKeyedHash* hash;
    CryptoKeyedHash_FromString("HMAC-SHA-1-128", &hash);
    uint8_t code[16];
    for (auto _ : state) {
        CryptoKeyedHash_Compute(hash, "0123456789abcdef", 16, block.data(), state.range(0), code,
                                sizeof code);
    }
}
BENCHMARK(KeyedHash)->Arg(16)->Arg(4096);

void Digest(benchmark::State& state) {
    uint8_t digest[32];
    for (auto _ : state) {
        CryptoHash_Compute(CryptoHash_SHA256, block.data(), state.range(0), digest, sizeof digest);
    }
}
BENCHMARK(Digest)->Arg(16)->Arg(4096);

}  // namespace
