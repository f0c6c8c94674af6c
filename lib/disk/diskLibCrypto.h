// Keys of encrypted disks: the set of data keys that a chain's links use, how it is sealed in a key
// safe, and what a host hands in to create an encrypted disk.
#pragma once

#include <cstddef>
#include <cstdint>

#include "disk/diskLibError.h"

struct CryptoCipher;
struct CryptoSectorCipherCtx;
struct DiskLibDataKeys;
struct KeySafe;
struct KeySafeUserRing;

extern "C" {

// How to encrypt a new disk. It owns its data keys, not its ring: DiskLib_CleanupCryptoCreateParams
// frees all of it.
struct DiskLibCryptoCreateParam {
    uint32_t mode;               // 1
    const CryptoCipher* cipher;  // NULL for the one in the options
    KeySafeUserRing* userRing;
    DiskLibDataKeys* dataKeys;
    uint32_t keyID;  // 0: a new key
};

DiskLibCryptoCreateParam* DiskLibCryptoCreateParam_Create(uint32_t mode);
void DiskLibCryptoCreateParam_SetUserRing(DiskLibCryptoCreateParam* param, KeySafeUserRing* ring);
KeySafeUserRing* DiskLibCryptoCreateParam_GetUserRing(const DiskLibCryptoCreateParam* param);
DiskLibError DiskLibCryptoCreateParam_SetCipher(DiskLibCryptoCreateParam* param,
                                                const char* cipherName);
DiskLibError DiskLibCryptoCreateParam_SetCipherFromCipher(DiskLibCryptoCreateParam* param,
                                                          const CryptoCipher* cipher);
void DiskLibCryptoCreateParam_Destroy(DiskLibCryptoCreateParam* param);

// A set of numbered keys, newest first. Each holds a reference to its cipher context.
DiskLibDataKeys* DiskLibDataKeysCreate(void);
void DiskLibDataKeysDestroy(DiskLibDataKeys* keys);
// Nothing changes when the id is there already.
void DiskLibDataKeysAdd(DiskLibDataKeys* keys, uint32_t keyID, CryptoSectorCipherCtx* context);
void DiskLibDataKeysRemove(DiskLibDataKeys* keys, uint32_t keyID);
// A new reference, or NULL.
CryptoSectorCipherCtx* DiskLibDataKeysGetCipherCtx(const DiskLibDataKeys* keys, uint32_t keyID);
uint32_t DiskLibDataKeysImport(DiskLibDataKeys* keys, const char* text, size_t length);

// Seals the keys for the ring's users in a new key safe.
DiskLibError DiskLibExportEncryptionKeys(const KeySafeUserRing* ring, const DiskLibDataKeys* keys,
                                         KeySafe** keySafe);
DiskLibError DiskLibNewKeySafeFromUserRing(const KeySafeUserRing* ring, KeySafe** keySafe);
// Opens a key safe and adds its data keys.
DiskLibError DiskLibUnlockKeySafe(KeySafe* keySafe, const KeySafeUserRing* ring,
                                  DiskLibDataKeys* keys);
DiskLibError DiskLibKeySafeCreateFromKeySafe(const KeySafe* source, const char* entry,
                                             const char* value, KeySafe** keySafe);
bool DiskLibEntryImport(const char* text, size_t length, const char* entry, char** value);
}
