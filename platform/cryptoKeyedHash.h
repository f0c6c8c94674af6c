// Message authentication codes: "HMAC-SHA-1", "HMAC-SHA-1-128" (its first 16 bytes) and
// "HMAC-SHA-256".
//
// There is one object for each, which lives as long as the process.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

#include "platform/cryptoError.h"

struct CryptoKeyedHash;

extern "C" {

extern const CryptoKeyedHash* const CryptoKeyedHash_HMAC_SHA1;

CryptoError CryptoKeyedHash_FromString(const char* name, const CryptoKeyedHash** hash);
const char* CryptoKeyedHash_ToString(const CryptoKeyedHash* hash);
size_t CryptoKeyedHash_GetOutputSize(const CryptoKeyedHash* hash);

// `outputSize` must be the size of the code. The key may have any length.
CryptoError CryptoKeyedHash_Compute(const CryptoKeyedHash* hash, const void* key, size_t keyLength,
                                    const void* data, size_t length, void* output,
                                    size_t outputSize);
// The same over the concatenated pieces.
CryptoError CryptoKeyedHash_ComputeIov(const CryptoKeyedHash* hash, const void* key,
                                       size_t keyLength, const iovec* pieces, size_t count,
                                       void* output, size_t outputSize);
}
