#include "platform/cryptoKeyedHash.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <string.h>

#include <atomic>
#include <memory>
#include <utility>

struct CryptoKeyedHash {
    const char* name;
    const char* digest;
    size_t size;  // of the code, which may be the beginning of a longer one
};

namespace {

constexpr CryptoKeyedHash hashes[] = {
    {"HMAC-SHA-1", "SHA1", 20},
    {"HMAC-SHA-1-128", "SHA1", 16},
    {"HMAC-SHA-256", "SHA2-256", 32},
};
constexpr size_t hashCount = std::size(hashes);

constexpr size_t padSize = 64;  // a block of each of these digests

struct DigestDeleter {
    void operator()(EVP_MD_CTX* digest) const {
        EVP_MD_CTX_free(digest);
    }
};
using Digest = std::unique_ptr<EVP_MD_CTX, DigestDeleter>;

// One digest for each hash that no thread is using at the moment. They keep nothing of a key.
std::atomic<EVP_MD_CTX*> idleDigests[hashCount];

Digest TakeDigest(const CryptoKeyedHash* hash) {
    Digest digest(idleDigests[hash - hashes].exchange(nullptr, std::memory_order_acquire));
    if (!digest) {
        EVP_MD* algorithm = EVP_MD_fetch(nullptr, hash->digest, nullptr);
        digest.reset(EVP_MD_CTX_new());
        if (EVP_DigestInit_ex2(digest.get(), algorithm, nullptr) != 1) {
            digest.reset();
        }
        EVP_MD_free(algorithm);
    }
    return digest;
}

void ReturnDigest(const CryptoKeyedHash* hash, Digest digest) {
    EVP_MD_CTX* none = nullptr;
    if (idleDigests[hash - hashes].compare_exchange_strong(
            none, digest.get(), std::memory_order_release, std::memory_order_relaxed)) {
        digest.release();
    }
}

bool Compute(EVP_MD_CTX* digest, iovec first, const iovec* others, size_t count, uint8_t* output) {
    bool done = EVP_DigestInit_ex2(digest, nullptr, nullptr) == 1 &&
                EVP_DigestUpdate(digest, first.iov_base, first.iov_len) == 1;
    for (size_t i = 0; i < count && done; ++i) {
        done = EVP_DigestUpdate(digest, others[i].iov_base, others[i].iov_len) == 1;
    }
    return done && EVP_DigestFinal_ex(digest, output, nullptr) == 1;
}

// What RFC 2104 says. OpenSSL has it ready, but takes so long to begin that the code of 4 KiB would
// cost a fifth more.
bool ComputeHMAC(EVP_MD_CTX* digest, iovec key, const iovec* pieces, size_t count, uint8_t* code) {
    uint8_t pad[padSize] = {};
    bool done = true;
    if (key.iov_len > padSize) {
        done = Compute(digest, key, nullptr, 0, pad);
    } else if (key.iov_len > 0) {
        memcpy(pad, key.iov_base, key.iov_len);
    }
    const auto change = [&pad](uint8_t value) {
        for (uint8_t& byte : pad) {
            byte ^= value;
        }
    };
    constexpr uint8_t inner = 0x36;
    constexpr uint8_t outer = 0x5C;
    const iovec text = {code, static_cast<size_t>(EVP_MD_CTX_get_size(digest))};
    change(inner);
    done = done && Compute(digest, {pad, sizeof pad}, pieces, count, code);
    change(inner ^ outer);
    done = done && Compute(digest, {pad, sizeof pad}, &text, 1, code);
    OPENSSL_cleanse(pad, sizeof pad);
    return done;
}

}  // namespace

const CryptoKeyedHash* const CryptoKeyedHash_HMAC_SHA1 = &hashes[0];

CryptoError CryptoKeyedHash_FromString(const char* name, const CryptoKeyedHash** hash) {
    for (const CryptoKeyedHash& known : hashes) {
        if (strcmp(name, known.name) == 0) {
            *hash = &known;
            return CRYPTO_ERROR_SUCCESS;
        }
    }
    *hash = nullptr;
    return CRYPTO_ERROR_UNKNOWN_ALGORITHM;
}

const char* CryptoKeyedHash_ToString(const CryptoKeyedHash* hash) {
    return hash->name;
}

size_t CryptoKeyedHash_GetOutputSize(const CryptoKeyedHash* hash) {
    return hash->size;
}

CryptoError CryptoKeyedHash_ComputeIov(const CryptoKeyedHash* hash, const void* key,
                                       size_t keyLength, const iovec* pieces, size_t count,
                                       void* output, size_t outputSize) {
    if (outputSize != hash->size) {
        return CRYPTO_ERROR_BAD_BUFFER_SIZE;
    }
    Digest digest = TakeDigest(hash);
    if (!digest) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    uint8_t code[EVP_MAX_MD_SIZE];
    if (!ComputeHMAC(digest.get(), {const_cast<void*>(key), keyLength}, pieces, count, code)) {
        return CRYPTO_ERROR_FAILED;
    }
    ReturnDigest(hash, std::move(digest));
    memcpy(output, code, outputSize);
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoKeyedHash_Compute(const CryptoKeyedHash* hash, const void* key, size_t keyLength,
                                    const void* data, size_t length, void* output,
                                    size_t outputSize) {
    const iovec piece = {const_cast<void*>(data), length};
    return CryptoKeyedHash_ComputeIov(hash, key, keyLength, &piece, 1, output, outputSize);
}
