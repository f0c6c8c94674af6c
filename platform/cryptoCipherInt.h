// How the named ciphers map to those of OpenSSL, and the encryption with authentication that keys,
// sectors and key locators share.
#pragma once

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/cryptoCipher.h"
#include "platform/cryptoError.h"
#include "platform/cryptoKeyedHash.h"

constexpr size_t aesBlockSize = 16;
constexpr size_t maximumKeySize = 64;

enum class CipherMode { Cbc128, Cbc256, Xts256, Ctr256, Ecb256 };

struct CryptoCipher {
    const char* name;
    uint32_t number;  // by which an exported key names it
    size_t keySize;
    CipherMode sectors;
    CipherMode chaining;  // with as much of the key as it takes
};

// NULL for a number that no cipher has.
const CryptoCipher* CipherByNumber(uint64_t number);

struct CipherContextDeleter {
    void operator()(EVP_CIPHER_CTX* context) const {
        EVP_CIPHER_CTX_free(context);  // wipes the key schedule
    }
};
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, CipherContextDeleter>;

// A context without padding, or NULL. Without a vector each use sets its own.
CipherContext NewCipherContext(CipherMode mode, const uint8_t* key, const uint8_t* iv,
                               bool encrypt);
// Input and output may be the same. Further calls go on where this one ended.
bool RunCipher(EVP_CIPHER_CTX* context, const void* input, void* output, size_t length);

// What a key gives to encrypt and to authenticate with: never the key itself, which also serves
// other ciphers.
class SealKeys {
public:
    SealKeys() = default;
    ~SealKeys() {
        OPENSSL_cleanse(this, sizeof *this);
    }
    SealKeys(const SealKeys&) = delete;
    SealKeys& operator=(const SealKeys&) = delete;

    bool Derive(const uint8_t* key, size_t length);

    // In place, with SealExpansion bytes of room behind the data. Both take the same number and
    // associated data, which are authenticated but not stored.
    CryptoError Seal(const CryptoKeyedHash* hash, uint64_t number, iovec associated, void* data,
                     size_t length) const;
    CryptoError Open(const CryptoKeyedHash* hash, uint64_t number, iovec associated, void* data,
                     size_t length) const;

private:
    CryptoError Authenticate(const CryptoKeyedHash* hash, uint64_t number, iovec associated,
                             uint8_t* data, size_t length, uint8_t* code) const;

    uint8_t mEncryption[32];
    uint8_t mAuthentication[32];
};

// HMAC-SHA-256, for what no caller chooses a keyed hash for.
inline const CryptoKeyedHash* DefaultKeyedHash() {
    const CryptoKeyedHash* hash;
    CryptoKeyedHash_FromString("HMAC-SHA-256", &hash);
    return hash;
}

// What sealing adds to the data.
inline size_t SealExpansion(const CryptoKeyedHash* hash) {
    return aesBlockSize + CryptoKeyedHash_GetOutputSize(hash);
}
