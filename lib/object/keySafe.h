// A secret under several locks: whoever has the key to one of them gets the secret, and may then
// add others.
//
// A safe is locked when it comes from a text, and unlocked when it was made from its secret. It
// belongs to one caller at a time. Outputs are NULL and 0 after a failure. `state` is passed on to
// the key-locator service and may be NULL.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "object/keyLocator.h"
#include "object/keySafeError.h"

struct KeySafe;
struct KeySafeUserRing;

extern "C" {

// One lock for each entry of the ring, which may be NULL.
KeySafeError KeySafe_Create(const KeySafeUserRing* ring, const void* data, size_t length,
                            KeySafe** safe);
// All of them or, after a failure, none.
KeySafeError KeySafe_AddLocators(KeySafe* safe, const KeySafeUserRing* ring);
KeySafeError KeySafe_Clone(const KeySafe* safe, KeySafe** copy);
void KeySafe_Destroy(KeySafe* safe);

// The text is new, freed with free(), and holds no secret in the clear; its length counts the NUL,
// which an import doesn't need.
KeySafeError KeySafe_Export(const KeySafe* safe, char** text, size_t* length);
KeySafeError KeySafe_Import(const char* text, size_t length, KeySafe** safe);

// Tries the ring's keys and passphrases, then the keys that the locks' own locators lead to.
KeySafeError KeySafe_Unlock(KeyLocatorState* state, KeySafe* safe, const KeySafeUserRing* ring);
void KeySafe_Lock(KeySafe* safe);
// The safe's own bytes, until it is locked.
KeySafeError KeySafe_GetData(const KeySafe* safe, const uint8_t** data, size_t* length);
// The safe's own list of pairs.
const KeyLocator* KeySafe_GetLocators(const KeySafe* safe);
const char* KeySafe_GetKeyedHashName(const KeySafe* safe);
// A ring with the keys that the locks' locators lead to, as far as they can be followed.
KeySafeError KeySafe_RegenerateUserRing(const KeySafe* safe, KeyLocatorState* state,
                                        KeySafeUserRing** ring);

// Wrap a data key for a ring, and unwrap it. Without a key (*key is NULL) one of the ring's cipher
// is made. `safe`, `text` and, when unwrapping, `key` may be NULL.
KeySafeError KeySafe_Seal(KeySafeUserRing* ring, CryptoKey** key, KeySafe** safe, char** text,
                          size_t* length);
KeySafeError KeySafe_Unseal(KeyLocatorState* state, const char* text, size_t length,
                            const KeySafeUserRing* ring, KeySafe** safe, CryptoKey** key);
}

struct KeySafeDeleter {
    void operator()(KeySafe* safe) const {
        KeySafe_Destroy(safe);
    }
};
using OwnedKeySafe = std::unique_ptr<KeySafe, KeySafeDeleter>;
