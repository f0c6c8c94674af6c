// Keys: making, copying and exporting them, and what they encrypt.
//
// A key never changes, so several threads may use one. Everything that is returned as new is freed
// with Crypto_Free, keys with CryptoKey_Free; both wipe it. Outputs are NULL and 0 after a failure.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/cryptoCipher.h"
#include "platform/cryptoError.h"
#include "platform/cryptoKeyedHash.h"

struct CryptoKey;

extern "C" {

CryptoError CryptoKey_Generate(const CryptoCipher* cipher, CryptoKey** key);
// NULL when there is no key or no memory.
CryptoKey* CryptoKey_Clone(const CryptoKey* key);
void CryptoKey_Free(CryptoKey* key);

const CryptoCipher* CryptoKey_GetCipher(const CryptoKey* key);
// The key's own bytes, valid as long as the key.
void CryptoKey_GetKeyData(const CryptoKey* key, const uint8_t** data, size_t* length);

// The key as one line of text that holds neither blanks nor quotes, with a NUL that the length
// leaves out. Without a password (NULL) the text is as secret as the key.
CryptoError CryptoKey_Export(const CryptoKey* key, const char* password, char** text,
                             size_t* length);
// A text that was changed is refused, and so is one with another password. The length may count the
// NUL.
CryptoError CryptoKey_Import(const void* text, size_t length, const char* password,
                             CryptoKey** key);

// Whole blocks of 16 bytes in cipher block chaining mode; input and output may be the same.
CryptoError CryptoKey_CBCEncrypt(const CryptoKey* key, const uint8_t* iv, size_t ivSize,
                                 const void* input, void* output, size_t length);
CryptoError CryptoKey_CBCDecrypt(const CryptoKey* key, const uint8_t* iv, size_t ivSize,
                                 const void* input, void* output, size_t length);

// Encrypts and authenticates; decryption fails when key, keyed hash or a byte differ.
CryptoError CryptoKey_EncryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* hash,
                                     const void* data, size_t length, uint8_t** output,
                                     size_t* outputLength);
CryptoError CryptoKey_DecryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* hash,
                                     const void* data, size_t length, uint8_t** output,
                                     size_t* outputLength);
}

struct CryptoKeyDeleter {
    void operator()(CryptoKey* key) const {
        CryptoKey_Free(key);
    }
};
using OwnedCryptoKey = std::unique_ptr<CryptoKey, CryptoKeyDeleter>;
