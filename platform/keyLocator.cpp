/*
 * Builds key locators, turns them into text and back, and finds the keys that they lead to. A
 * locator holds a key itself, links to one that a callback or the host supplies, or groups other
 * locators as a list or a pair. Export and import walk such a tree recursively, and the write and
 * read functions have to agree on the order of the fields, since the record carries no field
 * names. To open a pair, a caller first gets a key from KeyLocator_FollowExtract and then passes
 * it to KeyLocator_UnlockPair. Shared are the host's source, which is one atomic pointer for the
 * process, and the keys that a KeyLocatorState keeps between calls.
 */
#include "platform/keyLocator.h"

#include <stdlib.h>
#include <string.h>

#include <atomic>
#include <map>
#include <string>
#include <utility>

#include "base/util.h"
#include "object/keyLocator.h"
#include "platform/crypto.h"
#include "platform/cryptoKeyInt.h"
#include "platform/cryptoRandom.h"
#include "platform/secretInt.h"

// Filled and searched by KeyLocator_FollowExtract alone. It has no lock, so threads that share a
// state must take turns.
struct KeyLocatorState {
    std::map<std::string, OwnedCryptoKey> keys;  // by the identifiers of their links
};

namespace {

// How a link turns a passphrase into a key.
struct __attribute__((packed)) PassphraseMaterial {
    // The number that CipherByNumber takes; it also decides how long the derived key is.
    uint8_t cipher;
    uint32_t rounds;
    uint8_t salt[saltSize];
};
// The struct is copied byte for byte into a link and from there into exported text, so its layout
// is a stored format: 1 byte of cipher, 4 of rounds and 16 of salt make 21.
static_assert(sizeof(PassphraseMaterial) == 21);

// Deeper than any tree that the library builds: a list of pairs that are locked by links.
constexpr int maximumDepth = 8;

// NULL until KeyLocator_SetSource is called; links without a callback then end in
// KEYLOC_ERROR_NEED_KEY.
std::atomic<KeyLocatorSource> keySource{nullptr};

// A wrong password and a bad format stay distinct, so that callers can tell a wrong key from
// damaged data. Whatever has no case of its own becomes KEYLOC_ERROR_CRYPTO, never success.
KeyLocError FromCryptoError(CryptoError error) {
    switch (error) {
        case CRYPTO_ERROR_SUCCESS:
            return KEYLOC_ERROR_SUCCESS;
        case CRYPTO_ERROR_NO_MEMORY:
            return KEYLOC_ERROR_NO_MEMORY;
        case CRYPTO_ERROR_BAD_PASSWORD:
            return KEYLOC_ERROR_BAD_KEY;
        case CRYPTO_ERROR_BAD_FORMAT:
            return KEYLOC_ERROR_BAD_FORMAT;
        default:
            return KEYLOC_ERROR_CRYPTO;
    }
}

// A new locator of this type, which `fill` completes.
template <typename Fill>
KeyLocError Create(uint32_t type, KeyLocator** locator, Fill fill) {
    *locator = nullptr;
    KeyLocator* skeleton;
    KeyLocError error = KeyLocatorAllocSkeleton(type, &skeleton);
    if (error != KEYLOC_ERROR_SUCCESS) {
        return error;
    }
    // From here on the skeleton has an owner, so `fill` may fail halfway and leave its fields
    // partly set. The caller gets the locator only after success and sees NULL otherwise.
    OwnedKeyLocator owner(skeleton);
    error = fill(skeleton);
    if (error == KEYLOC_ERROR_SUCCESS) {
        *locator = owner.release();
    }
    return error;
}

// A number, 1 or 0, goes ahead of the text, which keeps a NULL apart from an empty string.
void WriteOptional(RecordWriter& record, const char* text) {
    record.Number(text != nullptr);
    if (text != nullptr) {
        record.Text(text);
    }
}

char* ReadText(RecordReader& record) {
    const char* text = record.Text();
    return text == nullptr ? nullptr : UtilSafeStrdup0(text);
}

// Counterpart of WriteOptional: after a 0 no text follows, and none may be read, or all later
// fields would shift.
char* ReadOptional(RecordReader& record) {
    return record.Number() == 0 ? nullptr : ReadText(record);
}

// Bytes() stores the length first, and the copy then relies on it. The locator gets memory of its
// own, independent of the record.
uint8_t* ReadBytes(RecordReader& record, size_t* length) {
    const uint8_t* bytes = record.Bytes(length);
    return static_cast<uint8_t*>(Util_Memdup(bytes, *length));
}

// The type isn't written here, as WriteLocator has already done so. Each case must match the one
// in ReadIndirect field by field.
void WriteIndirect(RecordWriter& record, const KeyLocatorIndirect& link) {
    WriteOptional(record, link.identifier);
    switch (link.type) {
        case KEYLOCATOR_PASSPHRASE:
            record.Bytes(link.passphrase.material, link.passphrase.length);
            break;
        case KEYLOCATOR_THREE_STRINGS:
            WriteOptional(record, link.strings.first);
            WriteOptional(record, link.strings.second);
            // Unlike the first two strings this one has no number ahead of it, so it has to be
            // present.
            record.Text(link.strings.third);
            break;
        case KEYLOCATOR_STRING_AND_BYTES:
            record.Text(link.stringAndBytes.text);
            record.Bytes(link.stringAndBytes.bytes, link.stringAndBytes.length);
            break;
        case KEYLOCATOR_ROLE:
            record.Number(link.role);
            break;
        default:
            record.Text(link.fqid.providerId);
            record.Text(link.fqid.keyId);
            break;
    }
}

// The skeleton must already carry its type, which selects the case. Failures aren't reported from
// here: ReadLocator asks the record afterwards whether any read failed.
void ReadIndirect(RecordReader& record, KeyLocatorIndirect& link) {
    link.identifier = ReadOptional(record);
    switch (link.type) {
        case KEYLOCATOR_PASSPHRASE:
            link.passphrase.material = ReadBytes(record, &link.passphrase.length);
            break;
        case KEYLOCATOR_THREE_STRINGS:
            link.strings.first = ReadOptional(record);
            link.strings.second = ReadOptional(record);
            link.strings.third = ReadText(record);
            break;
        case KEYLOCATOR_STRING_AND_BYTES:
            link.stringAndBytes.text = ReadText(record);
            link.stringAndBytes.bytes = ReadBytes(record, &link.stringAndBytes.length);
            break;
        case KEYLOCATOR_ROLE:
            link.role = static_cast<uint32_t>(record.Number());
            break;
        default:
            link.fqid.providerId = ReadText(record);
            link.fqid.keyId = ReadText(record);
            break;
    }
}

void WriteLocator(RecordWriter& record, const KeyLocator* locator) {
    record.Number(locator->type);
    switch (locator->type) {
        case KEYLOCATOR_NULL:
            break;
        case KEYLOCATOR_LEAF:
            record.Number(locator->key->cipher->number);
            // The length comes from the cipher, not from the key. These are the bytes of the key
            // itself, so an exported leaf must be kept as secret as the key.
            record.Bytes(locator->key->data, locator->key->cipher->keySize);
            break;
        case KEYLOCATOR_LIST: {
            // The count stands before the elements, so the list is walked twice. A list of two
            // leaves becomes: list type, 2, then twice leaf type, cipher number and key bytes.
            uint64_t count = 0;
            for (const KeyLocator* element = KeyLocator_ListFirst(locator); element != nullptr;
                 element = KeyLocator_ListNext(locator, element)) {
                ++count;
            }
            record.Number(count);
            for (const KeyLocator* element = KeyLocator_ListFirst(locator); element != nullptr;
                 element = KeyLocator_ListNext(locator, element)) {
                WriteLocator(record, element);
            }
            break;
        }
        case KEYLOCATOR_PAIR:
            WriteLocator(record, locator->pair->lockingLocator);
            record.Text(CryptoKeyedHash_ToString(locator->pair->keyedHash));
            record.Bytes(locator->pair->wrapped, locator->pair->wrappedLength);
            break;
        default:
            WriteIndirect(record, *locator->indirect);
            break;
    }
}

// Declared ahead because ReadLocator and ReadPayload call each other for nested locators.
bool ReadPayload(RecordReader& record, KeyLocator* locator, int depth);

// NULL for what can't be read.
OwnedKeyLocator ReadLocator(RecordReader& record, int depth) {
    // Kept at 64 bits until the range is checked; cast earlier, a number such as 2^32 +
    // KEYLOCATOR_LEAF would pass for a leaf.
    const uint64_t type = record.Number();
    KeyLocator* skeleton;
    // The depth bounds the recursion on damaged input. Starting from 8, the outermost locator is
    // read with 8 and the eighth level with 1; a ninth would get 0 and is refused.
    if (depth == 0 || type < KEYLOCATOR_NULL || type > KEYLOCATOR_PAIR ||
        KeyLocatorAllocSkeleton(static_cast<uint32_t>(type), &skeleton) != KEYLOC_ERROR_SUCCESS) {
        return nullptr;
    }
    OwnedKeyLocator locator(skeleton);
    // The payload has to be read before Failed() is asked, since several reads only leave their
    // trace in the record. On failure the owner drops the partly filled locator.
    return ReadPayload(record, skeleton, depth - 1) && !record.Failed() ? std::move(locator)
                                                                        : nullptr;
}

bool ReadPayload(RecordReader& record, KeyLocator* locator, int depth) {
    switch (locator->type) {
        case KEYLOCATOR_NULL:
            return true;
        case KEYLOCATOR_LEAF: {
            const CryptoCipher* cipher = CipherByNumber(record.Number());
            size_t length;
            const uint8_t* data = record.Bytes(&length);
            locator->key = NewKey(cipher, data, length).release();
            return locator->key != nullptr;
        }
        case KEYLOCATOR_LIST:
            // Nothing is reserved for the count, so a damaged, huge one costs nothing in advance:
            // the loop ends at the first element that can't be read. Neighbours get the same
            // depth, which limits nesting but not the length of a list.
            for (uint64_t left = record.Number(); left > 0; --left) {
                OwnedKeyLocator element = ReadLocator(record, depth);
                if (!element) {
                    return false;
                }
                KeyLocator_ListAddLast(locator, element.release());
            }
            return true;
        case KEYLOCATOR_PAIR: {
            KeyLocatorPair& pair = *locator->pair;
            // Each part goes into the pair as soon as it is read, so it belongs to the locator
            // even when the check below fails. The order is that of WriteLocator: locking locator,
            // name of the hash, wrapped bytes.
            pair.lockingLocator = ReadLocator(record, depth).release();
            const char* hash = record.Text();
            pair.wrapped = ReadBytes(record, &pair.wrappedLength);
            return pair.lockingLocator != nullptr && hash != nullptr &&
                   CryptoKeyedHash_FromString(hash, &pair.keyedHash) == CRYPTO_ERROR_SUCCESS;
        }
        default:
            ReadIndirect(record, *locator->indirect);
            return true;
    }
}

// Derives the key from the passphrase with the salt and rounds stored in the link. *key must be
// NULL on entry, because after a failed derivation it is left alone and then decides the result.
KeyLocError KeyFromPassphrase(const KeyLocatorIndirect& link, const void* passphrase, size_t length,
                              CryptoKey** key) {
    PassphraseMaterial material;
    if (link.passphrase.length != sizeof material) {
        return KEYLOC_ERROR_BAD_FORMAT;
    }
    memcpy(&material, link.passphrase.material, sizeof material);
    const CryptoCipher* cipher = CipherByNumber(material.cipher);
    // The rounds may come from imported text. Zero is refused, and the upper limit keeps a damaged
    // number from causing an endless computation.
    if (cipher == nullptr || material.rounds == 0 || material.rounds > maximumPasswordRounds) {
        return KEYLOC_ERROR_BAD_FORMAT;
    }
    uint8_t derived[maximumKeySize];
    if (DeriveFromPassword(passphrase, length, material.salt, sizeof material.salt, material.rounds,
                           derived, cipher->keySize)) {
        *key = NewKey(cipher, derived, cipher->keySize).release();
    }
    // Wiped whether or not the derivation succeeded; OPENSSL_cleanse is used because a compiler
    // may drop a plain memset of a dying buffer.
    OPENSSL_cleanse(derived, sizeof derived);
    return *key == nullptr ? KEYLOC_ERROR_CRYPTO : KEYLOC_ERROR_SUCCESS;
}

// The text is an exported locator, read like any other. Text that isn't complete after the first
// locator is rejected even if that one could be read.
KeyLocError KeyFromLeafText(const char* text, size_t length, CryptoKey** key) {
    RecordReader record(text, length);
    const OwnedKeyLocator leaf = ReadLocator(record, maximumDepth);
    return leaf && record.Complete() ? KeyLocator_Extract(leaf.get(), key)
                                     : KEYLOC_ERROR_BAD_FORMAT;
}

// What the callback returns depends on the link: for a passphrase link the passphrase itself, for
// other links the exported text of a locator with the key. The text then belongs to this function,
// which releases it through Crypto_Free with the length that the callback stored.
KeyLocError AskCallback(const KeyLocator* link, KeyLocatorCallback callback, void* clientData,
                        CryptoKey** key) {
    char* text = nullptr;
    size_t length = 0;
    if (!callback(link, clientData, 0, &text, &length) || text == nullptr) {
        return KEYLOC_ERROR_NEED_KEY;
    }
    const KeyLocError error = link->type == KEYLOCATOR_PASSPHRASE
                                  ? KeyFromPassphrase(*link->indirect, text, length, key)
                                  : KeyFromLeafText(text, length, key);
    Crypto_Free(text, length);
    return error;
}

KeyLocError AskHost(const KeyLocator* link, CryptoKey** key) {
    // Loaded once, so that the test and the call use the same function even if another thread
    // replaces the source in between.
    const KeyLocatorSource source = keySource.load(std::memory_order_acquire);
    return source == nullptr ? KEYLOC_ERROR_NEED_KEY : source(link, key);
}

}  // namespace

KeyLocError KeyLocator_CreateNull(KeyLocator** locator) {
    return KeyLocatorAllocSkeleton(KEYLOCATOR_NULL, locator);
}

KeyLocError KeyLocator_CreateLeaf(const CryptoKey* key, KeyLocator** locator) {
    return Create(KEYLOCATOR_LEAF, locator, [&](KeyLocator* leaf) {
        leaf->key = CryptoKey_Clone(key);
        return leaf->key == nullptr ? KEYLOC_ERROR_NO_MEMORY : KEYLOC_ERROR_SUCCESS;
    });
}

// Takes no passphrase: the link only records how one will be turned into a key. As the salt is
// random, the same passphrase gives different keys for two links.
KeyLocError KeyLocator_CreateLinkToPassphrase(const char* cipherName, KeyLocator** locator) {
    return Create(KEYLOCATOR_PASSPHRASE, locator, [&](KeyLocator* created) {
        const CryptoCipher* cipher;
        PassphraseMaterial material = {.rounds = passwordRounds};
        if (CryptoCipher_FromString(cipherName, &cipher) != CRYPTO_ERROR_SUCCESS ||
            CryptoRandom_GetBytes(material.salt, sizeof material.salt) != CRYPTO_ERROR_SUCCESS) {
            return KEYLOC_ERROR_CRYPTO;
        }
        // Stored in one byte, so the numbers of ciphers must stay below 256.
        material.cipher = static_cast<uint8_t>(cipher->number);
        KeyLocatorIndirect& link = *created->indirect;
        link.passphrase.material = static_cast<uint8_t*>(Util_Memdup(&material, sizeof material));
        link.passphrase.length = sizeof material;
        return link.passphrase.material == nullptr ? KEYLOC_ERROR_NO_MEMORY
                                                   : KeyLocatorGenerateUniqueId(&link.identifier);
    });
}

KeyLocError KeyLocator_CreateLinkToRole(uint32_t role, KeyLocator** locator) {
    return Create(KEYLOCATOR_ROLE, locator, [&](KeyLocator* link) {
        link->indirect->role = role;
        return KeyLocatorGenerateUniqueId(&link->indirect->identifier);
    });
}

KeyLocError KeyLocator_CreateLinkToFQID(const char* providerId, const char* keyId,
                                        KeyLocator** locator) {
    // Checked up front, because the function that fills the locator reports success without
    // looking at the strings.
    if (providerId == nullptr || keyId == nullptr) {
        *locator = nullptr;
        return KEYLOC_ERROR_BAD_ARGUMENT;
    }
    return Create(KEYLOCATOR_FQID, locator, [&](KeyLocator* link) {
        // No identifier is generated, unlike for passphrase and role links;
        // KeyLocator_FollowExtract keeps keys only for links that have one.
        link->indirect->fqid = {UtilSafeStrdup0(providerId), UtilSafeStrdup0(keyId)};
        return KEYLOC_ERROR_SUCCESS;
    });
}

KeyLocError KeyLocator_CreateList(KeyLocator** locator) {
    return KeyLocatorAllocSkeleton(KEYLOCATOR_LIST, locator);
}

// Encrypts the data with the locking key and stores a copy of the locator that leads to this key.
// Whether the two belong together isn't checked: with a mismatch the pair is created, but the key
// found through its locator won't open it.
KeyLocError KeyLocator_CreatePair(const KeyLocator* lockingLocator, const CryptoKey* lockingKey,
                                  const void* data, size_t length, KeyLocator** pair) {
    if (lockingKey == nullptr) {
        *pair = nullptr;
        return KEYLOC_ERROR_NEED_KEY;
    }
    return Create(KEYLOCATOR_PAIR, pair, [&](KeyLocator* created) {
        KeyLocatorPair& record = *created->pair;
        // Set before the encryption, which uses it; it stays in the pair because unlocking needs
        // the same one.
        record.keyedHash = DefaultKeyedHash();
        const KeyLocError error = KeyLocator_Clone(lockingLocator, &record.lockingLocator);
        return error != KEYLOC_ERROR_SUCCESS ? error
                                             : FromCryptoError(CryptoKey_EncryptWithMAC(
                                                   lockingKey, record.keyedHash, data, length,
                                                   &record.wrapped, &record.wrappedLength));
    });
}

KeyLocError KeyLocator_Export(const KeyLocator* locator, char** text) {
    RecordWriter record;
    WriteLocator(record, locator);
    size_t length;
    return FromCryptoError(record.ToNewText(text, &length));
}

// The text must end with a zero byte. If the record isn't complete, whatever was read is destroyed
// and the caller gets NULL.
KeyLocError KeyLocator_Import(const char* text, KeyLocator** locator) {
    RecordReader record(text, strlen(text));
    OwnedKeyLocator imported = ReadLocator(record, maximumDepth);
    *locator = record.Complete() ? imported.release() : nullptr;
    return *locator == nullptr ? KEYLOC_ERROR_BAD_FORMAT : KEYLOC_ERROR_SUCCESS;
}

// Tries in turn: the key in the locator itself, a key kept in the state, then the callback or,
// without one, the host. The caller owns the key that it gets.
KeyLocError KeyLocator_FollowExtract(KeyLocatorState* state, const KeyLocator* locator, uint32_t,
                                     KeyLocatorCallback callback, void* clientData,
                                     CryptoKey** key) {
    *key = nullptr;
    const KeyLocatorIndirect* link = KeyLocator_GetIndirect(locator);
    if (link == nullptr) {
        return locator->type == KEYLOCATOR_NULL ? KEYLOC_ERROR_NEED_KEY
                                                : KeyLocator_Extract(locator, key);
    }
    const bool mayKeep = state != nullptr && link->identifier != nullptr &&
                         KeyLocatorCanCacheType(static_cast<int32_t>(link->type));
    // A callback is always asked, even if a key is kept. Its answer then replaces the kept key,
    // which a later call without a callback will find.
    if (mayKeep && callback == nullptr) {
        const auto kept = state->keys.find(link->identifier);
        if (kept != state->keys.end()) {
            *key = CryptoKey_Clone(kept->second.get());
            return *key == nullptr ? KEYLOC_ERROR_NO_MEMORY : KEYLOC_ERROR_SUCCESS;
        }
    }
    const KeyLocError error = callback != nullptr ? AskCallback(locator, callback, clientData, key)
                                                  : AskHost(locator, key);
    if (error == KEYLOC_ERROR_SUCCESS && mayKeep) {
        // The state keeps a clone, so the caller may free its key without harming the kept one.
        state->keys.insert_or_assign(link->identifier, OwnedCryptoKey(CryptoKey_Clone(*key)));
    }
    return error;
}

// Needs the key that locked the pair, usually found by following its locking locator. Both outputs
// are cleared first, so the early returns leave NULL and 0.
KeyLocError KeyLocator_UnlockPair(KeyLocatorState*, const KeyLocator* pair, const CryptoKey* key,
                                  uint32_t, uint8_t** data, size_t* length) {
    *data = nullptr;
    *length = 0;
    const KeyLocatorPair* record = KeyLocator_GetPair(pair);
    if (record == nullptr) {
        return KEYLOC_ERROR_BAD_ARGUMENT;
    }
    if (key == nullptr) {
        return KEYLOC_ERROR_NEED_KEY;
    }
    return FromCryptoError(CryptoKey_DecryptWithMAC(key, record->keyedHash, record->wrapped,
                                                    record->wrappedLength, data, length));
}

const char* KeyLocError_ToString(KeyLocError error) {
    // Without a default case, compilers can warn when a new error has no text; values outside the
    // enumeration reach the last line.
    switch (error) {
        case KEYLOC_ERROR_SUCCESS:
            return "Success";
        case KEYLOC_ERROR_NO_MEMORY:
            return "Out of memory";
        case KEYLOC_ERROR_BAD_ARGUMENT:
            return "Wrong kind of key locator";
        case KEYLOC_ERROR_NEED_KEY:
            return "The key is not available";
        case KEYLOC_ERROR_BAD_FORMAT:
            return "Damaged or unknown data";
        case KEYLOC_ERROR_BAD_KEY:
            return "Wrong key";
        case KEYLOC_ERROR_NOT_A_LEAF:
            return "The key locator holds no key";
        case KEYLOC_ERROR_CRYPTO:
            return "The cryptographic library failed";
    }
    return "Unknown key locator error";
}

KeyLocatorState* KeyLocatorState_Create() {
    return new KeyLocatorState;
}

// Destroys the kept keys as well; keys handed out earlier are clones and stay valid. NULL is
// allowed.
void KeyLocatorState_Destroy(KeyLocatorState* state) {
    delete state;
}

// NULL removes the source. The release order pairs with the acquire in AskHost, so what the caller
// prepared before this call is visible to the thread that calls the source.
void KeyLocator_SetSource(KeyLocatorSource source) {
    keySource.store(source, std::memory_order_release);
}
