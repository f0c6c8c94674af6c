/*
 * Keeps one block of secret bytes wrapped in a list of pairs, where a pair joins a locking locator
 * with the same bytes encrypted under its key. Creating a safe starts from the plain bytes and
 * wraps them once per ring entry; importing starts from the pairs alone, and unlocking tries keys
 * on them until one gives the bytes back. The flag and the plain bytes change together, so adding
 * locks needs an unlocked safe, while exporting works in either state. Sealing and unsealing run
 * these steps in sequence for an exported key.
 */
#include "object/keySafe.h"

#include <stdlib.h>
#include <string.h>

#include <iterator>
#include <string>

#include "base/util.h"
#include "object/keySafeInt.h"
#include "object/keySafeUserRing.h"
#include "system/msgId.h"

struct KeySafe {
    OwnedKeyLocator locators;  // a list of pairs that all wrap the same data
    CryptoBlock data;
    // While this is false, data is empty: an import starts that way, and locking or a failed
    // unlock clears the block.
    bool unlocked = false;
};

namespace {

// The pairs of a safe, in the order of its list.
template <typename Use>
bool AnyPair(const KeySafe& safe, const Use& use) {
    // Calls use on one pair after another until a call returns true, which ends the walk; an empty
    // list gives false. The result of KeyLocator_GetPair is followed unchecked, so the list must
    // hold nothing but pairs.
    const KeyLocator* list = safe.locators.get();
    for (const KeyLocator* pair = KeyLocator_ListFirst(list); pair != nullptr;
         pair = KeyLocator_ListNext(list, pair)) {
        if (use(pair, KeyLocator_GetPair(pair)->lockingLocator)) {
            return true;
        }
    }
    return false;
}

// A NULL key counts as a failed try, so ring entries whose locator was not followed yet are passed
// over.
bool UnlockPair(KeyLocatorState* state, const KeyLocator* pair, const CryptoKey* key,
                CryptoBlock* data) {
    return key != nullptr && KeyLocator_UnlockPair(state, pair, key, 1, &data->data,
                                                   &data->length) == KEYLOC_ERROR_SUCCESS;
}

bool UnlockWithRing(KeyLocatorState* state, KeySafe* safe, const KeySafeUserRing& ring) {
    // Each entry is tried on the pairs in turn, so two entries and three pairs make up to six
    // tries.
    for (const KeySafeUserRingEntry& entry : ring.entries) {
        const bool isPassphrase = KeyLocator_GetType(entry.locator.get()) == KEYLOCATOR_PASSPHRASE;
        const bool unlocked =
            AnyPair(*safe, [&](const KeyLocator* pair, const KeyLocator* lockingLocator) {
                // A passphrase gives different keys for links with different material, so the
                // entry's ready key may not fit; one is looked up or derived for the pair's own
                // link. In other combinations the entry's key is tried as it is.
                if (isPassphrase && KeyLocator_GetType(lockingLocator) == KEYLOCATOR_PASSPHRASE) {
                    return KeySafeUserRingUnlockPassphrasePair(state, pair, entry, &safe->data) ==
                           KEYSAFE_ERROR_SUCCESS;
                }
                return UnlockPair(state, pair, entry.key.get(), &safe->data);
            });
        if (unlocked) {
            return true;
        }
    }
    return false;
}

bool UnlockByFollowing(KeyLocatorState* state, KeySafe* safe) {
    // The type is the outer loop, so this order decides and not that of the list: with a
    // passphrase lock ahead of an FQID lock, the FQID one is still tried first. Locks of other
    // types, such as the null locators that KeySafeUserRing_AddKey leads to, are not followed and
    // need a key from the ring.
    for (const uint32_t type : {KEYLOCATOR_FQID, KEYLOCATOR_ROLE, KEYLOCATOR_STRING_AND_BYTES,
                                KEYLOCATOR_THREE_STRINGS, KEYLOCATOR_PASSPHRASE}) {
        const bool unlocked =
            AnyPair(*safe, [&](const KeyLocator* pair, const KeyLocator* lockingLocator) {
                CryptoKey* found = nullptr;
                if (KeyLocator_GetType(lockingLocator) != type ||
                    KeyLocator_FollowExtract(state, lockingLocator, 1, nullptr, nullptr, &found) !=
                        KEYLOC_ERROR_SUCCESS) {
                    return false;
                }
                const OwnedCryptoKey key(found);
                return UnlockPair(state, pair, key.get(), &safe->data);
            });
        if (unlocked) {
            return true;
        }
    }
    return false;
}

// Everything that walks a safe relies on this.
bool IsListOfPairs(const KeyLocator* list) {
    if (KeyLocator_GetType(list) != KEYLOCATOR_LIST) {
        return false;
    }
    for (const KeyLocator* element = KeyLocator_ListFirst(list); element != nullptr;
         element = KeyLocator_ListNext(list, element)) {
        const KeyLocatorPair* pair = KeyLocator_GetPair(element);
        if (pair == nullptr || pair->lockingLocator == nullptr) {
            return false;
        }
    }
    return true;
}

}  // namespace

CryptoBlock CryptoBlock::Copy(const void* source, size_t size) {
    CryptoBlock copy;
    // Five bytes of source take six here, and length stays 5. Even a size of 0 allocates, so the
    // result has data that is not NULL, unlike a default block.
    copy.data = static_cast<uint8_t*>(UtilSafeMalloc0(size + 1));
    if (size != 0) {
        memcpy(copy.data, source, size);
    }
    copy.data[size] = 0;
    copy.length = size;
    return copy;
}

KeySafeError KeySafe_Create(const KeySafeUserRing* ring, const void* data, size_t length,
                            KeySafe** result) {
    *result = nullptr;
    OwnedKeySafe safe(new KeySafe);
    safe->data = CryptoBlock::Copy(data, length);
    safe->unlocked = true;
    KeyLocator* list;
    if (KeyLocator_CreateList(&list) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    safe->locators.reset(list);
    if (ring != nullptr) {
        const KeySafeError error = KeySafe_AddLocators(safe.get(), ring);
        if (error != KEYSAFE_ERROR_SUCCESS) {
            return error;
        }
    }
    *result = safe.release();
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_AddLocators(KeySafe* safe, const KeySafeUserRing* ring) {
    if (!safe->unlocked) {
        return KEYSAFE_ERROR_LOCKED;
    }
    // All pairs are built before the list is touched, so a failure halfway frees the finished ones
    // and leaves the safe as it was.
    std::vector<OwnedKeyLocator> pairs;
    for (const KeySafeUserRingEntry& entry : ring->entries) {
        KeyLocator* pair;
        if (KeyLocator_CreatePair(entry.locator.get(), entry.key.get(), safe->data.data,
                                  safe->data.length, &pair) != KEYLOC_ERROR_SUCCESS) {
            return KEYSAFE_ERROR_LOCATOR;
        }
        pairs.emplace_back(pair);
    }
    // Adding at the front reverses the ring: entries A and B, added to a list that holds X, give
    // B, A, X. The list then owns the pairs.
    for (OwnedKeyLocator& pair : pairs) {
        KeyLocator_ListAddFirst(safe->locators.get(), pair.release());
    }
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Clone(const KeySafe* safe, KeySafe** result) {
    *result = nullptr;
    OwnedKeySafe copy(new KeySafe);
    KeyLocator* locators;
    if (KeyLocator_Clone(safe->locators.get(), &locators) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    copy->locators.reset(locators);
    copy->unlocked = safe->unlocked;
    // A locked safe has no bytes to copy, so its copy is locked too and has to be unlocked
    // separately.
    if (safe->unlocked) {
        copy->data = CryptoBlock::Copy(safe->data.data, safe->data.length);
    }
    *result = copy.release();
    return KEYSAFE_ERROR_SUCCESS;
}

void KeySafe_Destroy(KeySafe* safe) {
    delete safe;
}

KeySafeError KeySafe_Export(const KeySafe* safe, char** text, size_t* length) {
    *length = 0;
    // Written from the pairs and not from data, so a locked safe exports just as well.
    if (KeyLocator_Export(safe->locators.get(), text) != KEYLOC_ERROR_SUCCESS) {
        *text = nullptr;
        return KEYSAFE_ERROR_LOCATOR;
    }
    *length = strlen(*text) + 1;
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Import(const char* text, size_t length, KeySafe** result) {
    *result = nullptr;
    // The copy supplies the NUL, so for a text of 3 characters both a length of 3 and one of 4
    // with the NUL read the same.
    const std::string terminated(text, length);
    KeyLocator* found;
    if (KeyLocator_Import(terminated.c_str(), &found) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    OwnedKeyLocator locators(found);
    if (!IsListOfPairs(found)) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    *result = new KeySafe{std::move(locators), {}, false};
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Unlock(KeyLocatorState* state, KeySafe* safe, const KeySafeUserRing* ring) {
    if (safe->unlocked) {
        return KEYSAFE_ERROR_SUCCESS;
    }
    if (KeyLocator_ListIsEmpty(safe->locators.get())) {
        return KEYSAFE_ERROR_EMPTY;
    }
    safe->unlocked =
        (ring != nullptr && UnlockWithRing(state, safe, *ring)) || UnlockByFollowing(state, safe);
    if (!safe->unlocked) {
        // Drops whatever the failed tries may have left in the block, so that a locked safe stays
        // empty.
        safe->data.Clear();
        return KEYSAFE_ERROR_NEED_KEY;
    }
    return KEYSAFE_ERROR_SUCCESS;
}

void KeySafe_Lock(KeySafe* safe) {
    safe->data.Clear();
    safe->unlocked = false;
}

// The outputs are set before the state is checked: a locked safe gives NULL and 0, its cleared
// block, along with KEYSAFE_ERROR_LOCKED.
KeySafeError KeySafe_GetData(const KeySafe* safe, const uint8_t** data, size_t* length) {
    *data = safe->data.data;
    *length = safe->data.length;
    return safe->unlocked ? KEYSAFE_ERROR_SUCCESS : KEYSAFE_ERROR_LOCKED;
}

const KeyLocator* KeySafe_GetLocators(const KeySafe* safe) {
    return safe->locators.get();
}

// Asks the first pair alone, and after KeySafe_AddLocators that is the one added last; pairs
// behind it may use another hash.
const char* KeySafe_GetKeyedHashName(const KeySafe* safe) {
    const KeyLocator* first = KeyLocator_ListFirst(safe->locators.get());
    return first == nullptr ? "HMAC-SHA-256"
                            : CryptoKeyedHash_ToString(KeyLocator_GetPair(first)->keyedHash);
}

KeySafeError KeySafe_RegenerateUserRing(const KeySafe* safe, KeyLocatorState* state,
                                        KeySafeUserRing** result) {
    *result = nullptr;
    OwnedKeySafeUserRing ring(new KeySafeUserRing);
    KeySafeError error = KEYSAFE_ERROR_SUCCESS;
    // The callback returns true just to stop at a failed add. A locator that can't be followed
    // leaves error untouched and is skipped, so the ring may end up with fewer entries than the
    // safe has pairs, or with none.
    AnyPair(*safe, [&](const KeyLocator*, const KeyLocator* lockingLocator) {
        CryptoKey* found = nullptr;
        if (KeyLocator_FollowExtract(state, lockingLocator, 1, nullptr, nullptr, &found) ==
            KEYLOC_ERROR_SUCCESS) {
            const OwnedCryptoKey key(found);
            error = KeySafeUserRing_AddLocator(ring.get(), lockingLocator, key.get());
        }
        return error != KEYSAFE_ERROR_SUCCESS;
    });
    if (error == KEYSAFE_ERROR_SUCCESS) {
        *result = ring.release();
    }
    return error;
}

KeySafeError KeySafe_Seal(KeySafeUserRing* ring, CryptoKey** key, KeySafe** safeOut, char** text,
                          size_t* length) {
    if (safeOut != nullptr) {
        *safeOut = nullptr;
    }
    if (text != nullptr) {
        *text = nullptr;
        *length = 0;
    }
    // Has to come first: wrapping needs the entries' keys, and the cipher below is chosen from
    // them. The keys found stay in the caller's ring, which must not be NULL here.
    KeySafeError error = KeySafeUserRing_FollowAllLocators(nullptr, ring);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return error;
    }
    // Holds a key made here until everything has worked, so *key is still NULL after a failure. A
    // key from the caller is used but not owned.
    OwnedCryptoKey generated;
    if (*key == nullptr) {
        const CryptoCipher* cipher;
        error = KeySafeUserRing_GetAppropriateCipher(ring, &cipher);
        if (error != KEYSAFE_ERROR_SUCCESS) {
            return error;
        }
        CryptoKey* made;
        if (CryptoKey_Generate(cipher, &made) != CRYPTO_ERROR_SUCCESS) {
            return KEYSAFE_ERROR_CRYPTO;
        }
        generated.reset(made);
    }
    CryptoBlock exported;
    // Exported without a password, to match the import in KeySafe_Unseal.
    if (CryptoKey_Export(generated != nullptr ? generated.get() : *key, nullptr,
                         exported.textPointer(), &exported.length) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    KeySafe* made;
    error = KeySafe_Create(ring, exported.data, exported.length, &made);
    // KeySafe_Create sets its output to NULL before it can fail, so it can be owned before the
    // error is looked at.
    OwnedKeySafe safe(made);
    if (error == KEYSAFE_ERROR_SUCCESS && text != nullptr) {
        error = KeySafe_Export(safe.get(), text, length);
    }
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return error;
    }
    if (generated != nullptr) {
        *key = generated.release();
    }
    if (safeOut != nullptr) {
        *safeOut = safe.release();
    }
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafe_Unseal(KeyLocatorState* state, const char* text, size_t length,
                            const KeySafeUserRing* ring, KeySafe** safeOut, CryptoKey** key) {
    if (safeOut != nullptr) {
        *safeOut = nullptr;
    }
    if (key != nullptr) {
        *key = nullptr;
    }
    KeySafe* found;
    KeySafeError error = KeySafe_Import(text, length, &found);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return error;
    }
    OwnedKeySafe safe(found);
    error = KeySafe_Unlock(state, safe.get(), ring);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return error;
    }
    // Done before the safe is handed over, so a failed import frees the safe and leaves *safeOut
    // NULL.
    if (key != nullptr && CryptoKey_Import(safe->data.data, safe->data.length, nullptr, key) !=
                              CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    if (safeOut != nullptr) {
        *safeOut = safe.release();
    }
    return KEYSAFE_ERROR_SUCCESS;
}

const char* KeySafeError_ToMsgString(uint32_t error) {
    // Indexed by the value of KeySafeError, so the texts must keep the enum's order:
    // KEYSAFE_ERROR_LOCKED is 6 and picks the seventh.
    static constexpr const char* texts[] = {
        "@&!*@*@(msg.keysafe.success)The operation completed successfully",
        "@&!*@*@(msg.keysafe.mem)Memory exhausted",
        "@&!*@*@(msg.keysafe.failed)Encryption failed",
        "@&!*@*@(msg.keysafe.needKey)Required key was not supplied",
        "@&!*@*@(msg.keysafe.badFormat)The import data format is not recognized",
        "@&!*@*@(msg.keysafe.unknown)Unknown error",
        "@&!*@*@(msg.keysafe.locked)This operation is not valid on locked key safe",
        "@&!*@*@(msg.keysafe.empty)Key safe contains no locators",
        "@&!*@*@(msg.keysafe.io)I/O error",
        "@&!*@*@(msg.keysafe.locator)Key locator error",
        "@&!*@*@(msg.keysafe.param)Incorrect parameter",
    };
    // The table covers 0 to 10; 11 and above get the fallback text.
    return error < std::size(texts) ? texts[error]
                                    : "@&!*@*@(msg.keysafe.inval)Unknown Key safe error";
}

const char* KeySafeError_ToString(uint32_t error) {
    return SplitMsgId(KeySafeError_ToMsgString(error)).english;
}
