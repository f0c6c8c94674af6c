// What a key is inside, for the files that use its bytes.
#pragma once

#include <atomic>

#include "platform/cryptoCipherInt.h"
#include "platform/cryptoKey.h"

struct CryptoKey {
    const CryptoCipher* cipher;
    uint8_t data[maximumKeySize];  // the first cipher->keySize bytes
    // Ready to decrypt and to encrypt, while nobody does: preparing one takes as long as some
    // hundred bytes.
    mutable std::atomic<EVP_CIPHER_CTX*> chaining[2];

    ~CryptoKey() {
        OPENSSL_cleanse(data, sizeof data);
        EVP_CIPHER_CTX_free(chaining[0]);
        EVP_CIPHER_CTX_free(chaining[1]);
    }
};

// How much work it is to try one password. Stored with what a password protects, so that it can
// grow.
constexpr uint32_t passwordRounds = 210000;
constexpr uint32_t maximumPasswordRounds = 10000000;
constexpr size_t saltSize = 16;

// PBKDF2 with HMAC-SHA-512.
bool DeriveFromPassword(const void* password, size_t passwordLength, const uint8_t* salt,
                        size_t saltLength, uint32_t rounds, uint8_t* derived, size_t length);
// NULL with the bytes of no usable key or without memory.
OwnedCryptoKey NewKey(const CryptoCipher* cipher, const uint8_t* data, size_t length);
