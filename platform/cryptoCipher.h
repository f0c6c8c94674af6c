// The ciphers by name: "AES-128", "AES-256" and "XTS-AES-256".
//
// There is one object for each, which lives as long as the process: compare them by address.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/cryptoError.h"

struct CryptoCipher;

extern "C" {

CryptoError CryptoCipher_FromString(const char* name, const CryptoCipher** cipher);
const char* CryptoCipher_ToString(const CryptoCipher* cipher);

size_t CryptoCipher_GetIVSize(const CryptoCipher* cipher);

// A new random initialisation vector of the cipher's size; free it with Crypto_Free. Both numbers
// are reserved and 0.
CryptoError CryptoCipher_CreateIV(const CryptoCipher* cipher, uint64_t reserved1,
                                  uint64_t reserved2, uint8_t** iv, size_t* length);
}
