// The keys that a user has: plain keys, passphrases, and locators of keys kept elsewhere.
//
// What is added is copied. Passphrases stay encrypted in memory. A ring belongs to one caller at a
// time. Outputs are NULL and 0 after a failure, and a failed addition leaves the ring as it was.
// `state` is passed on to the key-locator service and may be NULL.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "object/keyLocator.h"
#include "object/keySafeError.h"

struct KeySafeUserRing;

extern "C" {

KeySafeError KeySafeUserRing_Create(KeySafeUserRing** ring);
void KeySafeUserRing_Destroy(KeySafeUserRing* ring);
KeySafeError KeySafeUserRing_Clone(const KeySafeUserRing* ring, KeySafeUserRing** copy);

KeySafeError KeySafeUserRing_AddKey(KeySafeUserRing* ring, const CryptoKey* key);
KeySafeError KeySafeUserRing_AddLocator(KeySafeUserRing* ring, const KeyLocator* locator,
                                        const CryptoKey* key);
KeySafeError KeySafeUserRing_AddPassphrase(KeySafeUserRing* ring, const char* passphrase,
                                           const char* cipherName);
KeySafeError KeySafeUserRing_AddPassphraseWithCaching(KeySafeUserRing* ring, const char* passphrase,
                                                      const char* cipherName,
                                                      KeyLocatorState* state);
KeySafeError KeySafeUserRing_AddServerKeyWithCaching(KeySafeUserRing* ring, const CryptoKey* key,
                                                     KeyLocatorState* state);
KeySafeError KeySafeUserRing_AddFQID(KeySafeUserRing* ring, const char* providerId,
                                     const char* keyId, const CryptoKey* key);
KeySafeError KeySafeUserRing_AddRing(KeySafeUserRing* ring, const KeySafeUserRing* other);

bool KeySafeUserRing_IsEmpty(const KeySafeUserRing* ring);
uint32_t KeySafeUserRing_GetNumKeys(const KeySafeUserRing* ring);
// A new key.
KeySafeError KeySafeUserRing_GetKey(const KeySafeUserRing* ring, int32_t index, CryptoKey** key);
// The ring's own locator.
KeySafeError KeySafeUserRing_GetLocator(const KeySafeUserRing* ring, uint32_t index,
                                        const KeyLocator** locator);
// The passphrase of the only entry, which the caller wipes and frees; NULL when that has none.
KeySafeError KeySafeUserRing_GetOnePassphrase(const KeySafeUserRing* ring, char** passphrase);
// Fetches the keys of all entries that lack theirs.
KeySafeError KeySafeUserRing_FollowAllLocators(KeyLocatorState* state, KeySafeUserRing* ring);
// The cipher that all keys share, "AES-128" without any.
KeySafeError KeySafeUserRing_GetAppropriateCipher(const KeySafeUserRing* ring,
                                                  const CryptoCipher** cipher);

// The ring as text. It is new, freed with Crypto_Free, and its length leaves out the NUL. Keys in
// it are protected by a password of this library only, the setting "keySafe.ringExport.key": it is
// as secret as they are.
KeySafeError KeySafeUserRing_Export(const KeySafeUserRing* ring, bool includePassphrases,
                                    char** text, size_t* length);
KeySafeError KeySafeUserRing_Import(const char* text, size_t length, KeySafeUserRing** ring);
}

struct KeySafeUserRingDeleter {
    void operator()(KeySafeUserRing* ring) const {
        KeySafeUserRing_Destroy(ring);
    }
};
using OwnedKeySafeUserRing = std::unique_ptr<KeySafeUserRing, KeySafeUserRingDeleter>;
