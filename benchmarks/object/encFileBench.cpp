// Encrypted data files beside plain system calls with the same cipher and the same code for each
// block, on one thread and with contexts that are ready.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>
#include <stdlib.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "benchmarks/support/sideBySide.h"
#include "object/encFile.h"

namespace {

constexpr size_t fileSize = 64 << 20;
constexpr size_t requestSize = 1 << 20;
// A request of 1 MiB is 258 such blocks and one of 64 bytes. Both sizes are multiples of the
// 16-byte AES block, which CBC without padding requires.
constexpr size_t blockSize = 4064;  // of data, as in the encrypted file

OwnedCryptoKey NewKey() {
    const CryptoCipher* cipher;
    CryptoKey* key;
    CryptoCipher_FromString("AES-256", &cipher);
    CryptoKey_Generate(cipher, &key);
    return OwnedCryptoKey(key);
}

// A plain file whose user encrypts on their own.
class Plain {
public:
    // Does the costly set-up once: both cipher contexts and the MAC context get the key here, and
    // Crypt() and Authenticate() only reset them for each block.
    explicit Plain(const CryptoKey* key) {
        const uint8_t* bytes;
        size_t length;
        CryptoKey_GetKeyData(key, &bytes, &length);
        const uint8_t iv[16] = {};
        // The flag is also the index, so mCiphers[0] decrypts and mCiphers[1] encrypts.
        for (const bool encrypt : {false, true}) {
            mCiphers[encrypt] = EVP_CIPHER_CTX_new();
            EVP_CipherInit_ex2(mCiphers[encrypt], EVP_aes_256_cbc(), bytes, iv, encrypt, nullptr);
            // Without this, OpenSSL would hold back the last 16 bytes when decrypting, and
            // Crypt(), which makes no final call, would leave them out.
            EVP_CIPHER_CTX_set_padding(mCiphers[encrypt], 0);
        }
        EVP_MAC* mac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
        mMAC = EVP_MAC_CTX_new(mac);
        // The context keeps its own reference to the algorithm, so this one can go.
        EVP_MAC_free(mac);
        char digest[] = "SHA1";
        // A size of 0 makes OpenSSL measure the string itself.
        const OSSL_PARAM parameters[] = {
            OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
            OSSL_PARAM_construct_end()};
        EVP_MAC_init(mMAC, bytes, length, parameters);
        char path[] = "/tmp/quellixer-bench-XXXXXX";
        mFile = mkstemp(path);
        unlink(path);
    }
    ~Plain() {
        EVP_CIPHER_CTX_free(mCiphers[0]);
        EVP_CIPHER_CTX_free(mCiphers[1]);
        EVP_MAC_CTX_free(mMAC);
        close(mFile);
    }
    Plain(const Plain&) = delete;
    Plain& operator=(const Plain&) = delete;

    // Reads the whole request into mBuffer, then handles each block on its own: the hash runs over
    // the encrypted bytes, and only then are they decrypted into the caller's memory.
    void Read(uint8_t* data, uint64_t offset) {
        benchmark::DoNotOptimize(
            pread(mFile, mBuffer.data(), requestSize, static_cast<off_t>(offset)));
        for (size_t at = 0; at < requestSize; at += blockSize) {
            const size_t length = std::min(blockSize, requestSize - at);
            Authenticate(&mBuffer[at], length);
            Crypt(false, &mBuffer[at], &data[at], length);
        }
    }
    // The mirror of Read(): encrypts into mBuffer first, so that the hash again covers the
    // encrypted bytes and the caller's data stays as it was.
    void Write(const uint8_t* data, uint64_t offset) {
        for (size_t at = 0; at < requestSize; at += blockSize) {
            const size_t length = std::min(blockSize, requestSize - at);
            Crypt(true, &data[at], &mBuffer[at], length);
            Authenticate(&mBuffer[at], length);
        }
        benchmark::DoNotOptimize(
            pwrite(mFile, mBuffer.data(), requestSize, static_cast<off_t>(offset)));
    }

private:
    void Crypt(bool encrypt, const uint8_t* input, uint8_t* output, size_t length) {
        const uint8_t iv[16] = {};
        int done;
        // The null cipher and key and the -1 for the direction keep what the constructor set; only
        // the IV starts anew. Otherwise CBC would chain on from the block handled before, and
        // blocks couldn't be decrypted in a random order.
        EVP_CipherInit_ex2(mCiphers[encrypt], nullptr, nullptr, iv, -1, nullptr);
        EVP_CipherUpdate(mCiphers[encrypt], output, &done, input, static_cast<int>(length));
    }
    void Authenticate(const uint8_t* data, size_t length) {
        uint8_t code[20];
        // A null key starts a new code with the key and digest that the context has already.
        EVP_MAC_init(mMAC, nullptr, 0, nullptr);
        EVP_MAC_update(mMAC, data, length);
        EVP_MAC_final(mMAC, code, nullptr, sizeof code);
        // Nothing else reads the code, so without this the compiler would be free to treat it as
        // unused.
        benchmark::DoNotOptimize(code);
    }

    EVP_CIPHER_CTX* mCiphers[2];
    EVP_MAC_CTX* mMAC;
    int mFile;
    std::vector<uint8_t> mBuffer = std::vector<uint8_t>(requestSize);
};

void Compare(benchmark::State& state, bool write) {
    const OwnedCryptoKey key = NewKey();
    Plain plain(key.get());
    // The process number keeps runs at the same time apart. The name is removed as soon as the
    // file is open.
    const std::string path = "/tmp/quellixer-bench-" + std::to_string(getpid());
    EncFile* file;
    EncFile_Create(&file, path.c_str(), FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                   FILEIO_OPEN_REPLACE, 0600, 0, key.get());
    unlink(path.c_str());
    std::vector<uint8_t> data(requestSize, 'x');
    // Fills both files to their full size, so that later requests fall on written data.
    // EncFile_Write() takes no offset and goes on from where the last one ended.
    for (uint64_t at = 0; at < fileSize; at += requestSize) {
        plain.Write(data.data(), at);
        EncFile_Write(file, data.data(), requestSize, nullptr);
    }
    EncFile_Commit(file);
    uint64_t place = 1;
    // Picks one of 64 aligned places; a remainder of 3 gives offset 3,145,728. Both sides draw
    // from this one sequence, and each draw moves it on.
    const auto next = [&] {
        place = place * 6364136223846793005 + 1442695040888963407;
        return (place >> 33) % (fileSize / requestSize) * requestSize;
    };
    SideBySide(
        state,
        [&] {
            // The encrypted file works from its current position, so each request needs a seek
            // first, whereas the plain side passes its offset along. The seek is part of what is
            // measured.
            EncFile_Seek(file, static_cast<int64_t>(next()), SEEK_SET);
            benchmark::DoNotOptimize(write ? EncFile_Write(file, data.data(), requestSize, nullptr)
                                           : EncFile_Read(file, data.data(), requestSize, nullptr));
        },
        [&] { write ? plain.Write(data.data(), next()) : plain.Read(data.data(), next()); });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * requestSize));
    EncFile_Close(file);
}

void EncFile_Read1MiB(benchmark::State& state) {
    Compare(state, false);
}
BENCHMARK(EncFile_Read1MiB)->UseManualTime();

void EncFile_Write1MiB(benchmark::State& state) {
    Compare(state, true);
}
BENCHMARK(EncFile_Write1MiB)->UseManualTime();

}  // namespace
