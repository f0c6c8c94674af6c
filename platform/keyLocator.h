// Key locators: small trees that say where a key comes from, and the service that follows them.
//
// The records are shared between this service and the library, which copies, walks and destroys
// them (object/keyLocator.h). Every locator returned here belongs to the caller. Locators that are
// handed in stay the caller's. Outputs are NULL and 0 after a failure.
//
// The service finds keys as follows. A leaf holds its key. A link to a passphrase asks the callback
// for the passphrase, every other link for the text of a leaf. Without a callback a link is looked
// up in the state, where earlier answers are kept, and then the host's key source is asked.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/cryptoKey.h"
#include "platform/cryptoKeyedHash.h"

enum KeyLocatorType : uint32_t {
    KEYLOCATOR_NULL = 1,
    KEYLOCATOR_LEAF = 2,
    KEYLOCATOR_PASSPHRASE = 3,
    KEYLOCATOR_THREE_STRINGS = 4,
    KEYLOCATOR_STRING_AND_BYTES = 5,
    KEYLOCATOR_ROLE = 6,
    KEYLOCATOR_FQID = 7,
    KEYLOCATOR_LIST = 8,
    KEYLOCATOR_PAIR = 9,
};

struct KeyLocator;

// A link; everything it points to is owned. Bytes and texts are from malloc.
struct KeyLocatorIndirect {
    uint32_t type;     // that of the locator
    char* identifier;  // may be NULL; the same in all copies of a link, by which answers are kept
    union {
        struct {
            uint8_t* material;  // how the key is derived; says nothing about the passphrase itself
            size_t length;
        } passphrase;
        struct {
            char* first;   // may be NULL
            char* second;  // may be NULL
            char* third;
        } strings;
        struct {
            char* text;
            uint8_t* bytes;  // may be NULL
            size_t length;
        } stringAndBytes;
        uint32_t role;
        struct {
            char* providerId;
            char* keyId;
        } fqid;
    };
};

// A secret that is encrypted and authenticated under the key which a locator names.
struct KeyLocatorPair {
    KeyLocator* lockingLocator;
    const CryptoKeyedHash* keyedHash;
    uint8_t* wrapped;
    size_t wrappedLength;
};

// Membership in a list, whose head closes the ring. What is in no list points to itself.
struct KeyLocatorLinks {
    KeyLocatorLinks* previous;
    KeyLocatorLinks* next;
};

struct KeyLocator {
    KeyLocatorLinks links;
    uint32_t type;
    union {
        CryptoKey* key;
        KeyLocatorIndirect* indirect;
        KeyLocatorLinks list;
        KeyLocatorPair* pair;
    };
};

enum KeyLocError : uint32_t {
    KEYLOC_ERROR_SUCCESS = 0,
    KEYLOC_ERROR_NO_MEMORY = 1,
    KEYLOC_ERROR_BAD_ARGUMENT = 2,
    KEYLOC_ERROR_NEED_KEY = 3,  // nobody could supply the key
    KEYLOC_ERROR_BAD_FORMAT = 4,
    KEYLOC_ERROR_BAD_KEY = 5,  // the key doesn't open the pair
    KEYLOC_ERROR_NOT_A_LEAF = 6,
    KEYLOC_ERROR_CRYPTO = 10,
};

// Answers that were given for links, by their identifiers. Belongs to one thread at a time.
struct KeyLocatorState;

// Supplies the passphrase or the text of a leaf that `locator` needs: a new text, which the service
// wipes and frees, and its length. FALSE when there is none.
using KeyLocatorCallback = bool (*)(const KeyLocator* locator, void* clientData, uint32_t reserved,
                                    char** text, size_t* length);

// The host's own way from a link to its key, such as a key server. The new key goes to the caller.
using KeyLocatorSource = KeyLocError (*)(const KeyLocator* link, CryptoKey** key);

extern "C" {

KeyLocError KeyLocator_CreateNull(KeyLocator** locator);
KeyLocError KeyLocator_CreateLeaf(const CryptoKey* key, KeyLocator** locator);
// The key that follows from a passphrase is one of the named cipher. Each link has its own salt.
KeyLocError KeyLocator_CreateLinkToPassphrase(const char* cipherName, KeyLocator** locator);
KeyLocError KeyLocator_CreateLinkToRole(uint32_t role, KeyLocator** locator);
KeyLocError KeyLocator_CreateLinkToFQID(const char* providerId, const char* keyId,
                                        KeyLocator** locator);
KeyLocError KeyLocator_CreateList(KeyLocator** locator);
KeyLocError KeyLocator_CreatePair(const KeyLocator* lockingLocator, const CryptoKey* lockingKey,
                                  const void* data, size_t length, KeyLocator** pair);

// One line without blanks and quotes. It is secret when the tree holds a leaf: wipe it.
KeyLocError KeyLocator_Export(const KeyLocator* locator, char** text);
// A text that was changed is refused.
KeyLocError KeyLocator_Import(const char* text, KeyLocator** locator);

// State and callback may be NULL; `reserved` is 1.
KeyLocError KeyLocator_FollowExtract(KeyLocatorState* state, const KeyLocator* locator,
                                     uint32_t reserved, KeyLocatorCallback callback,
                                     void* clientData, CryptoKey** key);
// The data that the pair wraps, freed with Crypto_Free. A missing key is an error like a wrong one.
KeyLocError KeyLocator_UnlockPair(KeyLocatorState* state, const KeyLocator* pair,
                                  const CryptoKey* key, uint32_t reserved, uint8_t** data,
                                  size_t* length);

const char* KeyLocError_ToString(KeyLocError error);

// For the host.
KeyLocatorState* KeyLocatorState_Create();
void KeyLocatorState_Destroy(KeyLocatorState* state);
void KeyLocator_SetSource(KeyLocatorSource source);
}
