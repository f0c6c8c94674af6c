#include "platform/cryptoKeyedHash.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>
#include <string.h>

#include <memory>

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

struct MacContextDeleter {
    void operator()(EVP_MAC_CTX* context) const {
        EVP_MAC_CTX_free(context);
    }
};
using MacContext = std::unique_ptr<EVP_MAC_CTX, MacContextDeleter>;

// One prepared context for each hash, of which every computation takes a copy. Preparing one takes
// longer than the code of a short text.
struct Prototypes {
    MacContext contexts[hashCount];

    Prototypes() {
        EVP_MAC* mac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
        for (size_t i = 0; i < hashCount; ++i) {
            const OSSL_PARAM parameters[] = {
                OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST,
                                                 const_cast<char*>(hashes[i].digest), 0),
                OSSL_PARAM_construct_end(),
            };
            const unsigned char anyKey[1] = {0};
            contexts[i].reset(EVP_MAC_CTX_new(mac));
            if (EVP_MAC_init(contexts[i].get(), anyKey, sizeof anyKey, parameters) != 1) {
                contexts[i].reset();
            }
        }
        EVP_MAC_free(mac);
    }
};

MacContext NewContext(const CryptoKeyedHash* hash) {
    // Never destroyed, because threads may still compute while the process ends.
    static const Prototypes& prototypes = *new Prototypes;
    const EVP_MAC_CTX* prototype = prototypes.contexts[hash - hashes].get();
    return MacContext(prototype == nullptr ? nullptr : EVP_MAC_CTX_dup(prototype));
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
    const MacContext context = NewContext(hash);
    if (!context) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    // Without a key the context would keep that of the prototype.
    const void* givenKey = key == nullptr ? "" : key;
    bool done = EVP_MAC_init(context.get(), static_cast<const unsigned char*>(givenKey), keyLength,
                             nullptr);
    for (size_t i = 0; i < count && done; ++i) {
        done = EVP_MAC_update(context.get(), static_cast<const unsigned char*>(pieces[i].iov_base),
                              pieces[i].iov_len);
    }
    unsigned char code[EVP_MAX_MD_SIZE];
    if (!done || EVP_MAC_final(context.get(), code, nullptr, sizeof code) != 1) {
        return CRYPTO_ERROR_FAILED;
    }
    memcpy(output, code, outputSize);
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoKeyedHash_Compute(const CryptoKeyedHash* hash, const void* key, size_t keyLength,
                                    const void* data, size_t length, void* output,
                                    size_t outputSize) {
    const iovec piece = {const_cast<void*>(data), length};
    return CryptoKeyedHash_ComputeIov(hash, key, keyLength, &piece, 1, output, outputSize);
}
