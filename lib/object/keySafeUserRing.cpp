/*
 * Keeps entries that join a locator with the key it leads to, for locking and opening key safes. A
 * passphrase entry also keeps the passphrase, encrypted under a key generated for that entry,
 * because links with other material need other keys derived from the same text. Such derived keys
 * go into a store that copies of an entry share behind a mutex. Functions that add to a ring
 * finish the new entries first and append them last, so a failure leaves the ring unchanged.
 * Export writes each entry as a dictionary nested in an outer one, and import reads them back.
 */
#include "object/keySafeUserRing.h"

#include <string.h>

#include <memory>
#include <string>

#include "base/util.h"
#include "object/keySafeInt.h"
#include "platform/cryptoDict.h"
#include "platform/log.h"
#include "system/config.h"

namespace {

// Also stands in on import for passphrases stored without a hash name, so another value here would
// change how those are read.
constexpr const char* passphraseHashName = "HMAC-SHA-256";
constexpr uint32_t serverRole = 3;

struct DictDeleter {
    void operator()(CryptoDict* dictionary) const {
        CryptoDict_Free(dictionary);
    }
};
using Dict = std::unique_ptr<CryptoDict, DictDeleter>;

// Protects the keys in exported rings; export and import must agree on it.
CryptoBlock ExportPassword() {
    // The block takes over the configured string and frees it when it goes. Its length leaves out
    // the NUL, but the functions below pass the text on as a C string.
    char* text =
        Config_GetString("{7A19C6E2-58D0-4F1B-9C27-D3E86B0A4C51}", "keySafe.ringExport.key");
    CryptoBlock password;
    password.data = reinterpret_cast<uint8_t*>(text);
    password.length = strlen(text);
    return password;
}

// Answers the locator service with the text given as clientData. The answer is a new copy, and its
// length leaves out the NUL: 3 for a passphrase of 3 characters, although the entry stores it with
// the NUL as 4 bytes before encryption.
bool AnswerPassphrase(const KeyLocator*, void* clientData, uint32_t, char** text, size_t* length) {
    const char* passphrase = static_cast<const char*>(clientData);
    *text = UtilSafeStrdup0(passphrase);
    *length = strlen(passphrase);
    return true;
}

// A role is answered with the text of a leaf that holds the key.
bool AnswerServerKey(const KeyLocator*, void* clientData, uint32_t, char** text, size_t* length) {
    *text = nullptr;
    *length = 0;
    // The key to answer with comes in as clientData. The leaf is needed just for its text and is
    // destroyed on return.
    KeyLocator* made;
    if (KeyLocator_CreateLeaf(static_cast<const CryptoKey*>(clientData), &made) !=
        KEYLOC_ERROR_SUCCESS) {
        return false;
    }
    const OwnedKeyLocator leaf(made);
    if (KeyLocator_Export(leaf.get(), text) != KEYLOC_ERROR_SUCCESS) {
        return false;
    }
    *length = strlen(*text);
    return true;
}

KeySafeError CloneKey(const OwnedCryptoKey& key, OwnedCryptoKey* copy) {
    copy->reset(CryptoKey_Clone(key.get()));
    // A NULL key is a legal state, that of an entry not followed yet, and copies without an error.
    // No copy of a real key is a failure.
    return key == nullptr || *copy != nullptr ? KEYSAFE_ERROR_SUCCESS : KEYSAFE_ERROR_NO_MEMORY;
}

KeySafeError CloneEntry(const KeySafeUserRingEntry& entry, KeySafeUserRingEntry* copy) {
    KeyLocator* locator;
    if (KeyLocator_Clone(entry.locator.get(), &locator) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    copy->locator.reset(locator);
    // CryptoBlock::Copy allocates even for 0 bytes, so without this test an entry that has no
    // passphrase would seem to have one in its copy.
    if (entry.passphrase.data != nullptr) {
        copy->passphrase = CryptoBlock::Copy(entry.passphrase.data, entry.passphrase.length);
    }
    copy->passphraseHash = entry.passphraseHash;
    // Shares the store instead of copying it, so a key derived through one copy of the entry is
    // found through the others.
    copy->derived = entry.derived;
    const KeySafeError error = CloneKey(entry.key, &copy->key);
    return error != KEYSAFE_ERROR_SUCCESS ? error
                                          : CloneKey(entry.passphraseKey, &copy->passphraseKey);
}

// The passphrase in the clear, with a NUL whatever was stored; empty for an entry without one.
KeySafeError DecryptPassphrase(const KeySafeUserRingEntry& entry, CryptoBlock* passphrase) {
    // Having no passphrase is no error here. KeySafeUserRingUnlockPassphrasePair turns such
    // entries away before it derives, while KeySafeUserRing_GetOnePassphrase hands on NULL with
    // success.
    if (entry.passphrase.data == nullptr) {
        return KEYSAFE_ERROR_SUCCESS;
    }
    CryptoBlock plain;
    if (CryptoKey_DecryptWithMAC(entry.passphraseKey.get(), entry.passphraseHash,
                                 entry.passphrase.data, entry.passphrase.length, &plain.data,
                                 &plain.length) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    *passphrase = CryptoBlock::Copy(plain.data, plain.length);
    return KEYSAFE_ERROR_SUCCESS;
}

// Whether a passphrase gives the same key for both.
bool IsSameLink(const KeyLocator* a, const KeyLocator* b) {
    // Compares the material alone. Equal lengths are required before memcmp, which so stays within
    // both; a length of 0 matches nothing, not even another 0. Both locators must be links, as the
    // result of KeyLocator_GetIndirect is not checked.
    const auto& first = KeyLocator_GetIndirect(a)->passphrase;
    const auto& second = KeyLocator_GetIndirect(b)->passphrase;
    return first.length != 0 && first.length == second.length &&
           memcmp(first.material, second.material, first.length) == 0;
}

OwnedCryptoKey FindDerivedKey(const KeySafeUserRingEntry& entry, const KeyLocator* link) {
    // The entry's own key belongs to the entry's own link, so this case needs neither the store
    // nor its lock.
    if (IsSameLink(entry.locator.get(), link)) {
        return OwnedCryptoKey(CryptoKey_Clone(entry.key.get()));
    }
    // An addition through a copy of the entry may move the vector's elements, so the walk holds
    // the lock. The caller gets a clone that doesn't depend on the store.
    const std::lock_guard<std::mutex> locked(entry.derived->lock);
    for (const auto& [known, key] : entry.derived->keys) {
        if (IsSameLink(known.get(), link)) {
            return OwnedCryptoKey(CryptoKey_Clone(key.get()));
        }
    }
    return nullptr;
}

// The key that the entry's passphrase gives for a link to a passphrase; NULL after a failure.
OwnedCryptoKey DeriveKey(const KeySafeUserRingEntry& entry, const KeyLocator* link) {
    OwnedCryptoKey key = FindDerivedKey(entry, link);
    if (key != nullptr) {
        return key;
    }
    // The slow derivation runs without the store's lock, so others can go on using the store. Two
    // threads that miss the same link at once both derive and both add the key; a later lookup
    // stops at the first.
    CryptoBlock passphrase;
    CryptoKey* found;
    if (DecryptPassphrase(entry, &passphrase) != KEYSAFE_ERROR_SUCCESS ||
        KeyLocator_FollowExtract(nullptr, link, 1, AnswerPassphrase, passphrase.data, &found) !=
            KEYLOC_ERROR_SUCCESS) {
        return nullptr;
    }
    key.reset(found);
    KeyLocator* copy;
    // If the link can't be copied, the key is just not remembered; it is returned all the same.
    if (KeyLocator_Clone(link, &copy) == KEYLOC_ERROR_SUCCESS) {
        const std::lock_guard<std::mutex> locked(entry.derived->lock);
        entry.derived->keys.emplace_back(copy, CryptoKey_Clone(found));
    }
    return key;
}

bool SetKey(CryptoDict* dictionary, const char* name, const CryptoKey* key,
            const CryptoBlock& password) {
    CryptoBlock exported;
    return CryptoKey_Export(key, password.text(), exported.textPointer(), &exported.length) ==
               CRYPTO_ERROR_SUCCESS &&
           CryptoDict_SetBase64(dictionary, name, exported.data, exported.length) ==
               CRYPTO_ERROR_SUCCESS;
}

// Writes one entry as a dictionary of its own: the locator, the key if it is known, and on request
// the encrypted passphrase with its hash name and its key. ImportEntry looks up the same names, so
// both must change together.
KeySafeError ExportEntry(const KeySafeUserRingEntry& entry, bool includePassphrases,
                         const CryptoBlock& password, CryptoBlock* text) {
    CryptoDict* made;
    if (CryptoDict_Create(&made) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    const Dict dictionary(made);
    CryptoBlock locator;
    if (KeyLocator_Export(entry.locator.get(), locator.textPointer()) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    // Counts the NUL, which ImportEntry expects as the last byte: a text of 40 characters is
    // stored as 41 bytes.
    locator.length = strlen(locator.text()) + 1;
    CryptoDict_SetBase64(made, "locator", locator.data, locator.length);
    if (entry.key != nullptr && !SetKey(made, "key", entry.key.get(), password)) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    if (includePassphrases && entry.passphrase.data != nullptr) {
        // Stored as it stands in the entry, still encrypted. The key that opens it has to go
        // along, and is exported under the password like the entry's own key.
        CryptoDict_SetBase64(made, "passdata", entry.passphrase.data, entry.passphrase.length);
        CryptoDict_Set(made, "passhmac", CryptoKeyedHash_ToString(entry.passphraseHash));
        if (!SetKey(made, "passkey", entry.passphraseKey.get(), password)) {
            return KEYSAFE_ERROR_CRYPTO;
        }
    }
    // The results of the plain setters above are not looked at one by one; the dictionary
    // remembers a failed one, and it is asked before the export.
    return !CryptoDict_HadSetError(made) && CryptoDict_Export(made, 0, text->textPointer(),
                                                              &text->length) == CRYPTO_ERROR_SUCCESS
               ? KEYSAFE_ERROR_SUCCESS
               : KEYSAFE_ERROR_CRYPTO;
}

KeySafeError ImportEntry(const CryptoDict* dictionary, const CryptoBlock& password,
                         KeySafeUserRingEntry* entry) {
    CryptoBlock locator;
    if (CryptoDict_GetBase64(dictionary, "locator", &locator.data, &locator.length) !=
        CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    // The text is used as a C string below, so it must end in a NUL. The length is tested first
    // because an empty value has no last byte.
    if (locator.length == 0 || locator.data[locator.length - 1] != 0) {
        return KEYSAFE_ERROR_BAD_FORMAT;
    }
    KeyLocator* found;
    if (KeyLocator_Import(locator.text(), &found) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    entry->locator.reset(found);
    // No ring holds a leaf, and a safe made with one would tell everybody its key.
    if (KeyLocator_GetType(found) == KEYLOCATOR_LEAF) {
        return KEYSAFE_ERROR_BAD_FORMAT;
    }

    // Passes on the dictionary's own error, so the calls below can tell a missing name from a bad
    // value. A key that is present but can't be imported gives CRYPTO_ERROR_FAILED.
    auto readKey = [&](const char* name, OwnedCryptoKey* key) {
        CryptoBlock exported;
        CryptoKey* imported;
        const CryptoError error =
            CryptoDict_GetBase64(dictionary, name, &exported.data, &exported.length);
        if (error != CRYPTO_ERROR_SUCCESS) {
            return error;
        }
        if (CryptoKey_Import(exported.data, exported.length, password.text(), &imported) !=
            CRYPTO_ERROR_SUCCESS) {
            return CRYPTO_ERROR_FAILED;
        }
        key->reset(imported);
        return CRYPTO_ERROR_SUCCESS;
    };
    // A missing key is accepted, since entries not followed yet are exported without one;
    // KeySafeUserRing_FollowAllLocators may supply it later.
    const CryptoError keyError = readKey("key", &entry->key);
    if (keyError != CRYPTO_ERROR_SUCCESS && keyError != CryptoDict_NotFound) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    // Without passdata the entry is complete. Other failures run on to the last check, which
    // refuses the entry if no data was read.
    if (CryptoDict_GetBase64(dictionary, "passdata", &entry->passphrase.data,
                             &entry->passphrase.length) == CryptoDict_NotFound) {
        return KEYSAFE_ERROR_SUCCESS;
    }
    const char* hash = nullptr;
    CryptoDict_Get(dictionary, "passhmac", &hash);
    if (hash == nullptr || *hash == '\0') {
        hash = passphraseHashName;
    }
    // Once there is a passphrase, its key is required too, so a missing passkey is an error here,
    // unlike a missing key above.
    return entry->passphrase.data != nullptr &&
                   CryptoKeyedHash_FromString(hash, &entry->passphraseHash) ==
                       CRYPTO_ERROR_SUCCESS &&
                   readKey("passkey", &entry->passphraseKey) == CRYPTO_ERROR_SUCCESS
               ? KEYSAFE_ERROR_SUCCESS
               : KEYSAFE_ERROR_CRYPTO;
}

}  // namespace

KeySafeError KeySafeUserRingUnlockPassphrasePair(KeyLocatorState* state, const KeyLocator* pair,
                                                 const KeySafeUserRingEntry& entry,
                                                 CryptoBlock* data) {
    if (entry.passphrase.data == nullptr) {
        return KEYSAFE_ERROR_NEED_KEY;
    }
    // Derived for the link on this pair and not taken from the entry's own locator, so one
    // passphrase opens safes whose links differ in material.
    const OwnedCryptoKey key = DeriveKey(entry, KeyLocator_GetPair(pair)->lockingLocator);
    return key != nullptr && KeyLocator_UnlockPair(state, pair, key.get(), 1, &data->data,
                                                   &data->length) == KEYLOC_ERROR_SUCCESS
               ? KEYSAFE_ERROR_SUCCESS
               : KEYSAFE_ERROR_LOCATOR;
}

KeySafeError KeySafeUserRing_Create(KeySafeUserRing** ring) {
    *ring = new KeySafeUserRing;
    return KEYSAFE_ERROR_SUCCESS;
}

void KeySafeUserRing_Destroy(KeySafeUserRing* ring) {
    delete ring;
}

KeySafeError KeySafeUserRing_Clone(const KeySafeUserRing* ring, KeySafeUserRing** result) {
    OwnedKeySafeUserRing copy(new KeySafeUserRing);
    const KeySafeError error = KeySafeUserRing_AddRing(copy.get(), ring);
    *result = error == KEYSAFE_ERROR_SUCCESS ? copy.release() : nullptr;
    return error;
}

KeySafeError KeySafeUserRing_AddKey(KeySafeUserRing* ring, const CryptoKey* key) {
    KeyLocator* made;
    if (KeyLocator_CreateLeaf(key, &made) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    const OwnedKeyLocator leaf(made);
    return KeySafeUserRing_AddLocator(ring, leaf.get(), key);
}

KeySafeError KeySafeUserRing_AddLocator(KeySafeUserRing* ring, const KeyLocator* locator,
                                        const CryptoKey* key) {
    // A leaf holds the key itself, and the ring's locators are copied into the pairs of safes, so
    // a null locator takes its place. Locator and key are cloned; the caller keeps its own.
    KeyLocator* copy;
    if ((KeyLocator_GetType(locator) == KEYLOCATOR_LEAF
             ? KeyLocator_CreateNull(&copy)
             : KeyLocator_Clone(locator, &copy)) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    KeySafeUserRingEntry entry;
    entry.locator.reset(copy);
    entry.key.reset(CryptoKey_Clone(key));
    if (key != nullptr && entry.key == nullptr) {
        return KEYSAFE_ERROR_NO_MEMORY;
    }
    ring->entries.push_back(std::move(entry));
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_AddPassphrase(KeySafeUserRing* ring, const char* passphrase,
                                           const char* cipherName) {
    return KeySafeUserRing_AddPassphraseWithCaching(ring, passphrase, cipherName, nullptr);
}

KeySafeError KeySafeUserRing_AddPassphraseWithCaching(KeySafeUserRing* ring, const char* passphrase,
                                                      const char* cipherName,
                                                      KeyLocatorState* state) {
    KeySafeUserRingEntry entry;
    KeyLocator* locator;
    CryptoKey* key;
    if (KeyLocator_CreateLinkToPassphrase(cipherName, &locator) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    entry.locator.reset(locator);
    // The key for the entry's own link is derived now, so safes made with this ring need no
    // derivation for it. It goes to the entry straight away because the variable is reused for the
    // second key below.
    if (KeyLocator_FollowExtract(state, locator, 1, AnswerPassphrase, const_cast<char*>(passphrase),
                                 &key) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    entry.key.reset(key);

    // This second key is random, of the same cipher, and does nothing but encrypt the passphrase
    // kept for links with other material.
    const CryptoCipher* cipher;
    if (CryptoCipher_FromString(cipherName, &cipher) != CRYPTO_ERROR_SUCCESS ||
        CryptoKeyedHash_FromString(passphraseHashName, &entry.passphraseHash) !=
            CRYPTO_ERROR_SUCCESS ||
        CryptoKey_Generate(cipher, &key) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    entry.passphraseKey.reset(key);
    if (CryptoKey_EncryptWithMAC(key, entry.passphraseHash, passphrase, strlen(passphrase) + 1,
                                 &entry.passphrase.data,
                                 &entry.passphrase.length) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    ring->entries.push_back(std::move(entry));
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_AddServerKeyWithCaching(KeySafeUserRing* ring, const CryptoKey* key,
                                                     KeyLocatorState* state) {
    KeyLocator* made;
    if (KeyLocator_CreateLinkToRole(serverRole, &made) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    const OwnedKeyLocator role(made);
    // Following the link leaves its key in the state.
    CryptoKey* learnt = nullptr;
    // Without a state there is nowhere to leave the key, so the link isn't followed and learnt
    // stays NULL. Casting const away works because AnswerServerKey just reads the key.
    if (state != nullptr &&
        KeyLocator_FollowExtract(state, role.get(), 1, AnswerServerKey, const_cast<CryptoKey*>(key),
                                 &learnt) != KEYLOC_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_LOCATOR;
    }
    CryptoKey_Free(learnt);
    return KeySafeUserRing_AddLocator(ring, role.get(), key);
}

KeySafeError KeySafeUserRing_AddFQID(KeySafeUserRing* ring, const char* providerId,
                                     const char* keyId, const CryptoKey* key) {
    constexpr const char* caller = "KeySafeUserRing_AddFQID";
    KeyLocator* made;
    const KeyLocError linkError = KeyLocator_CreateLinkToFQID(providerId, keyId, &made);
    if (linkError != KEYLOC_ERROR_SUCCESS) {
        Warning("%s: KeyLocator_CreateLinkToFQID failed: %s\n", caller,
                KeyLocError_ToString(linkError));
        return KEYSAFE_ERROR_LOCATOR;
    }
    const OwnedKeyLocator link(made);
    const KeySafeError error = KeySafeUserRing_AddLocator(ring, link.get(), key);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        Warning("%s: KeySafeUserRing_AddLocator failed: %s\n", caller,
                KeySafeError_ToString(error));
    }
    return error;
}

KeySafeError KeySafeUserRing_AddRing(KeySafeUserRing* ring, const KeySafeUserRing* other) {
    // Every entry is copied before the first is appended. This also allows a ring to be added to
    // itself: two entries give two copies, and the ring ends with four.
    std::vector<KeySafeUserRingEntry> copies(other->entries.size());
    for (size_t i = 0; i < copies.size(); i++) {
        const KeySafeError error = CloneEntry(other->entries[i], &copies[i]);
        if (error != KEYSAFE_ERROR_SUCCESS) {
            return error;
        }
    }
    for (KeySafeUserRingEntry& copy : copies) {
        ring->entries.push_back(std::move(copy));
    }
    return KEYSAFE_ERROR_SUCCESS;
}

bool KeySafeUserRing_IsEmpty(const KeySafeUserRing* ring) {
    return ring->entries.empty();
}

uint32_t KeySafeUserRing_GetNumKeys(const KeySafeUserRing* ring) {
    return static_cast<uint32_t>(ring->entries.size());
}

KeySafeError KeySafeUserRing_GetKey(const KeySafeUserRing* ring, int32_t index, CryptoKey** key) {
    *key = nullptr;
    // With three entries 0 to 2 are valid, and both -1 and 3 are refused.
    if (index < 0 || static_cast<size_t>(index) >= ring->entries.size()) {
        return KEYSAFE_ERROR_BAD_PARAMETER;
    }
    *key = CryptoKey_Clone(ring->entries[static_cast<size_t>(index)].key.get());
    return *key == nullptr ? KEYSAFE_ERROR_CRYPTO : KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_GetLocator(const KeySafeUserRing* ring, uint32_t index,
                                        const KeyLocator** locator) {
    // The locator still belongs to the ring and goes when its entry does, whereas
    // KeySafeUserRing_GetKey hands out a clone.
    const bool exists = index < ring->entries.size();
    *locator = exists ? ring->entries[index].locator.get() : nullptr;
    return exists ? KEYSAFE_ERROR_SUCCESS : KEYSAFE_ERROR_BAD_PARAMETER;
}

KeySafeError KeySafeUserRing_GetOnePassphrase(const KeySafeUserRing* ring, char** passphrase) {
    *passphrase = nullptr;
    // With several entries it would be unclear whose passphrase is meant, and an empty ring has
    // none.
    if (ring->entries.size() != 1) {
        return KEYSAFE_ERROR_BAD_PARAMETER;
    }
    // The exchange below takes the text out of this block, so it isn't wiped on return and belongs
    // to the caller.
    CryptoBlock plain;
    const KeySafeError error = DecryptPassphrase(ring->entries[0], &plain);
    *passphrase = reinterpret_cast<char*>(std::exchange(plain.data, nullptr));
    return error;
}

KeySafeError KeySafeUserRing_FollowAllLocators(KeyLocatorState* state, KeySafeUserRing* ring) {
    for (KeySafeUserRingEntry& entry : ring->entries) {
        // Keys found before a failure stay in the ring, so a second call goes on at the entry
        // where the first one stopped.
        if (entry.key != nullptr) {
            continue;
        }
        CryptoKey* key;
        const KeyLocError error =
            KeyLocator_FollowExtract(state, entry.locator.get(), 1, nullptr, nullptr, &key);
        if (error != KEYLOC_ERROR_SUCCESS) {
            Log("%s: KeyLocator_FollowExtract failed: %s.\n", "KeySafeUserRing_FollowAllLocators",
                KeyLocError_ToString(error));
            return KEYSAFE_ERROR_LOCATOR;
        }
        entry.key.reset(key);
    }
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_GetAppropriateCipher(const KeySafeUserRing* ring,
                                                  const CryptoCipher** cipher) {
    constexpr const char* caller = "KeySafeUserRing_GetAppropriateCipher";
    if (cipher == nullptr) {
        Log("%s: invalid parameter.\n", caller);
        return KEYSAFE_ERROR_BAD_PARAMETER;
    }
    *cipher = nullptr;
    const CryptoCipher* shared = nullptr;
    // Entries without a key have no say, and a NULL ring skips the loop. Ciphers are compared by
    // pointer: an AES-128 key, an entry without a key and another AES-128 key give AES-128, while
    // AES-128 next to AES-256 is refused.
    for (size_t i = 0; ring != nullptr && i < ring->entries.size(); i++) {
        const CryptoKey* key = ring->entries[i].key.get();
        const CryptoCipher* own = key == nullptr ? nullptr : CryptoKey_GetCipher(key);
        if (shared != nullptr && own != nullptr && own != shared) {
            Log("%s: mixed symmetric ciphers in input ring.\n", caller);
            return KEYSAFE_ERROR_CRYPTO;
        }
        shared = shared == nullptr ? own : shared;
    }
    // Reached with no cipher when the ring is NULL, empty or has no keys yet; the default then
    // applies.
    if (shared == nullptr && CryptoCipher_FromString("AES-128", &shared) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    *cipher = shared;
    return KEYSAFE_ERROR_SUCCESS;
}

KeySafeError KeySafeUserRing_Export(const KeySafeUserRing* ring, bool includePassphrases,
                                    char** text, size_t* length) {
    *text = nullptr;
    *length = 0;
    CryptoDict* made;
    if (CryptoDict_Create(&made) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    const Dict dictionary(made);
    const CryptoBlock password = ExportPassword();
    uint32_t count = 0;
    for (const KeySafeUserRingEntry& entry : ring->entries) {
        CryptoBlock exported;
        const KeySafeError error = ExportEntry(entry, includePassphrases, password, &exported);
        if (error != KEYSAFE_ERROR_SUCCESS) {
            return error;
        }
        // Numbered from 0 without gaps: two entries give userkey0 and userkey1 with a numkeys of
        // 2, from which the import knows where to stop.
        const std::string name = "userkey" + std::to_string(count++);
        CryptoDict_SetBase64(made, name.c_str(), exported.data, exported.length);
    }
    CryptoDict_SetUint32(made, "numkeys", count);
    return !CryptoDict_HadSetError(made) &&
                   CryptoDict_Export(made, 0, text, length) == CRYPTO_ERROR_SUCCESS
               ? KEYSAFE_ERROR_SUCCESS
               : KEYSAFE_ERROR_CRYPTO;
}

KeySafeError KeySafeUserRing_Import(const char* text, size_t length, KeySafeUserRing** result) {
    *result = nullptr;
    CryptoDict* made;
    uint32_t count;
    if (CryptoDict_CreateAndImport(text, length, &made) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    const Dict dictionary(made);
    if (CryptoDict_GetUint32(made, "numkeys", &count) != CRYPTO_ERROR_SUCCESS) {
        return KEYSAFE_ERROR_CRYPTO;
    }
    OwnedKeySafeUserRing ring(new KeySafeUserRing);
    const CryptoBlock password = ExportPassword();
    // One missing or bad entry fails the whole import, while names beyond the count are not looked
    // at.
    for (uint32_t i = 0; i < count; i++) {
        CryptoBlock exported;
        CryptoDict* inner;
        if (CryptoDict_GetBase64(made, ("userkey" + std::to_string(i)).c_str(), &exported.data,
                                 &exported.length) != CRYPTO_ERROR_SUCCESS ||
            CryptoDict_CreateAndImport(exported.data, exported.length, &inner) !=
                CRYPTO_ERROR_SUCCESS) {
            return KEYSAFE_ERROR_CRYPTO;
        }
        const Dict owned(inner);
        // The entry is appended empty and filled in place. After a failure it goes with the ring,
        // which the caller gets just once all entries are read.
        const KeySafeError error = ImportEntry(inner, password, &ring->entries.emplace_back());
        if (error != KEYSAFE_ERROR_SUCCESS) {
            return error;
        }
    }
    *result = ring.release();
    return KEYSAFE_ERROR_SUCCESS;
}
