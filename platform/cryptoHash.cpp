#include "platform/cryptoHash.h"

#include <openssl/evp.h>
#include <string.h>

#include <initializer_list>

#include "base/verify.h"

struct CryptoHash {
    const char* name;
    const char* algorithm;
    size_t size;
};

namespace {

constexpr CryptoHash sha1 = {"SHA-1", "SHA1", 20};
constexpr CryptoHash sha256 = {"SHA-256", "SHA2-256", 32};

// Looked up once: that takes longer than the digest of a short text.
const EVP_MD* Algorithm(const CryptoHash* hash) {
    static const EVP_MD* const first = EVP_MD_fetch(nullptr, sha1.algorithm, nullptr);
    static const EVP_MD* const second = EVP_MD_fetch(nullptr, sha256.algorithm, nullptr);
    return hash == &sha1 ? first : second;
}

}  // namespace

const CryptoHash* const CryptoHash_SHA1 = &sha1;
const CryptoHash* const CryptoHash_SHA256 = &sha256;

CryptoError CryptoHash_FromString(const char* name, const CryptoHash** hash) {
    for (const CryptoHash* known : {&sha1, &sha256}) {
        if (strcmp(name, known->name) == 0) {
            *hash = known;
            return CRYPTO_ERROR_SUCCESS;
        }
    }
    *hash = nullptr;
    return CRYPTO_ERROR_UNKNOWN_ALGORITHM;
}

size_t CryptoHash_GetOutputSize(const CryptoHash* hash) {
    return hash->size;
}

CryptoError CryptoHash_Compute(const CryptoHash* hash, const void* data, size_t length,
                               void* output, size_t outputLength) {
    if (outputLength != hash->size) {
        return CRYPTO_ERROR_BAD_BUFFER_SIZE;
    }
    return EVP_Digest(data, length, static_cast<unsigned char*>(output), nullptr, Algorithm(hash),
                      nullptr) == 1
               ? CRYPTO_ERROR_SUCCESS
               : CRYPTO_ERROR_FAILED;
}

void CryptoHash_InitSHA1(CryptoHashSHA1State* state) {
    EVP_MD_CTX* digest = EVP_MD_CTX_new();
    VERIFY(digest != nullptr && EVP_DigestInit_ex2(digest, Algorithm(&sha1), nullptr) == 1);
    state->state = digest;
}

void CryptoHash_UpdateSHA1(CryptoHashSHA1State* state, const void* data, size_t length) {
    VERIFY(EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(state->state), data, length) == 1);
}

void CryptoHash_FinalSHA1(CryptoHashSHA1State* state, uint8_t digest[20]) {
    auto* context = static_cast<EVP_MD_CTX*>(state->state);
    VERIFY(EVP_DigestFinal_ex(context, digest, nullptr) == 1);
    EVP_MD_CTX_free(context);
    state->state = nullptr;
}
