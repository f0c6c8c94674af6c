// Encryption of disk sectors.
//
// A context holds a key and an initialisation vector and is shared by reference: every reference
// taken is released once, and the last release wipes the key. Any number of threads may encrypt and
// decrypt with one context at the same time.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/cryptoCipher.h"
#include "platform/cryptoError.h"
#include "platform/cryptoKey.h"

struct CryptoSectorCipherCtx;

constexpr size_t cryptoSectorSize = 512;

extern "C" {

// A context with a new key and vector for the named cipher.
CryptoError CryptoSector_CipherCtxGenerate(const char* cipherName, CryptoSectorCipherCtx** context);
// Copies key and vector. NULL when the vector doesn't have the cipher's size or memory runs out.
CryptoSectorCipherCtx* CryptoSector_CipherCtxCreate(const CryptoKey* key, const uint8_t* iv,
                                                    size_t ivSize);

// Returns its argument, with one more reference. Both ignore NULL.
CryptoSectorCipherCtx* CryptoSector_CipherCtxGrab(CryptoSectorCipherCtx* context);
void CryptoSector_CipherCtxRelease(CryptoSectorCipherCtx* context);

// These belong to the context.
const CryptoKey* CryptoSector_CipherCtxGetKey(const CryptoSectorCipherCtx* context);
const CryptoCipher* CryptoSector_CipherCtxGetCipher(const CryptoSectorCipherCtx* context);
const uint8_t* CryptoSector_CipherCtxGetIV(const CryptoSectorCipherCtx* context);
size_t CryptoSector_CipherCtxGetIVSize(const CryptoSectorCipherCtx* context);

// One sector of 512 bytes. The result depends on the sector's number, so equal sectors look
// different; input and output may be the same.
CryptoError CryptoSector_Crypt(bool encrypt, const CryptoSectorCipherCtx* context,
                               uint64_t sectorNumber, const void* input, void* output);
// The same for sectors that follow each other.
CryptoError CryptoSector_CryptMany(bool encrypt, const CryptoSectorCipherCtx* context,
                                   uint64_t firstSector, uint64_t count, const void* input,
                                   void* output);

// The authenticated form, for data of any length, in place. The encrypted data is longer than the
// plain data by the expansion, for which there must be room behind it. Decryption, given the length
// of the plain data, fails when the data, the sector number or the associated data, which isn't
// stored, differ; what the buffer holds then must not be used.
CryptoError CryptoSector_HMACEncrypt(const CryptoSectorCipherCtx* context, uint64_t sectorNumber,
                                     const void* associated, size_t associatedLength, void* data,
                                     size_t length);
CryptoError CryptoSector_HMACDecrypt(const CryptoSectorCipherCtx* context, uint64_t sectorNumber,
                                     const void* associated, size_t associatedLength, void* data,
                                     size_t length);
// How many bytes that adds to plain data of this length, and to data of any length at most.
size_t CryptoSector_CipherCtxExpansion(const CryptoSectorCipherCtx* context, size_t length);
size_t CryptoSector_CipherCtxMaxExpansion(const CryptoSectorCipherCtx* context);
}
