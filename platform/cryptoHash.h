// Digests: SHA-1 and SHA-256.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/cryptoError.h"

struct CryptoHash;

// A digest that is worked out piece by piece.
struct CryptoHashSHA1State {
    void* state;
};

extern "C" {

extern const CryptoHash* const CryptoHash_SHA1;
extern const CryptoHash* const CryptoHash_SHA256;

// By the names "SHA-1" and "SHA-256".
CryptoError CryptoHash_FromString(const char* name, const CryptoHash** hash);
size_t CryptoHash_GetOutputSize(const CryptoHash* hash);

// `outputLength` must be the size of the digest.
CryptoError CryptoHash_Compute(const CryptoHash* hash, const void* data, size_t length,
                               void* output, size_t outputLength);

// Every Init is followed by one Final, which releases the state.
void CryptoHash_InitSHA1(CryptoHashSHA1State* state);
void CryptoHash_UpdateSHA1(CryptoHashSHA1State* state, const void* data, size_t length);
void CryptoHash_FinalSHA1(CryptoHashSHA1State* state, uint8_t digest[20]);
}
