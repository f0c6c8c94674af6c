/*
 * Checks that data locked in a safe can be had again only with a fitting key, and that rings of
 * such keys survive export and import. The usual path is to fill a ring, create a safe from it,
 * export that to text, import the text as a locked safe, and unlock it with some ring. Helpers do
 * these steps and hand over owners, so the tests mainly vary the ring or the text. Damaged texts
 * and ring entries with altered fields must fail on import.
 */
#include "object/keySafe.h"

#include <gtest/gtest.h>

#include <string>

#include "base/owned.h"
#include "object/keySafeUserRing.h"
#include "platform/crypto.h"
#include "platform/cryptoDict.h"
#include "support/damage.h"
#include "support/keys.h"

namespace {

const std::string secret = "the disk's keys";

OwnedKeySafeUserRing NewRing() {
    KeySafeUserRing* ring;
    KeySafeUserRing_Create(&ring);
    return OwnedKeySafeUserRing(ring);
}

// The cipher given here matters to the test of ciphers at the end, where this AES-256 entry meets
// an AES-128 key.
OwnedKeySafeUserRing RingWithPassphrase(const char* passphrase) {
    OwnedKeySafeUserRing ring = NewRing();
    EXPECT_EQ(KeySafeUserRing_AddPassphrase(ring.get(), passphrase, "AES-256"),
              KEYSAFE_ERROR_SUCCESS);
    return ring;
}

// Makes a new safe around the secret, locked by each entry of the ring, and returns it as text.
// The reported length counts one closing byte that isn't part of the text, hence the minus one; a
// ring's export below is used at its full length.
std::string ExportSafe(const KeySafeUserRing* ring) {
    KeySafe* made;
    EXPECT_EQ(KeySafe_Create(ring, secret.data(), secret.size(), &made), KEYSAFE_ERROR_SUCCESS);
    const OwnedKeySafe safe(made);
    char* text;
    size_t length;
    EXPECT_EQ(KeySafe_Export(safe.get(), &text, &length), KEYSAFE_ERROR_SUCCESS);
    const Owned<char> owned(text);
    return {text, length - 1};
}

OwnedKeySafe ImportSafe(const std::string& text) {
    KeySafe* safe;
    EXPECT_EQ(KeySafe_Import(text.data(), text.size(), &safe), KEYSAFE_ERROR_SUCCESS);
    return OwnedKeySafe(safe);
}

// Turns a failure into a marker text, so that one comparison tells both whether the safe is open
// and what it holds.
std::string DataOf(const KeySafe* safe) {
    const uint8_t* data;
    size_t length;
    return KeySafe_GetData(safe, &data, &length) == KEYSAFE_ERROR_SUCCESS
               ? std::string(reinterpret_cast<const char*>(data), length)
               : "<locked>";
}

TEST(KeySafe, OpensWithItsPassphraseAndNoOther) {
    const std::string text = ExportSafe(RingWithPassphrase("open sesame").get());
    // The data must not appear readable in the exported text.
    EXPECT_EQ(text.find(secret), std::string::npos);
    const OwnedKeySafe safe = ImportSafe(text);
    EXPECT_EQ(KeySafe_Unlock(nullptr, safe.get(), nullptr), KEYSAFE_ERROR_NEED_KEY);
    // The passphrase is one letter short. The temporary ring lives until the whole statement ends,
    // so the pointer stays valid during the call.
    EXPECT_EQ(KeySafe_Unlock(nullptr, safe.get(), RingWithPassphrase("open sesam").get()),
              KEYSAFE_ERROR_NEED_KEY);
    EXPECT_EQ(DataOf(safe.get()), "<locked>");
    EXPECT_EQ(KeySafe_Unlock(nullptr, safe.get(), RingWithPassphrase("open sesame").get()),
              KEYSAFE_ERROR_SUCCESS);
    EXPECT_EQ(DataOf(safe.get()), secret);
    // Locking takes the data away again from a safe that was open a moment ago.
    KeySafe_Lock(safe.get());
    EXPECT_EQ(DataOf(safe.get()), "<locked>");
}

// A safe locked with one key gets a second one. Adding it is tried while the safe is locked, then
// with a ring that is partly unusable, and finally with a good ring; only the last attempt may
// make the second key work.
TEST(KeySafe, EveryLockOpensIt) {
    const OwnedCryptoKey key = GenerateKey("AES-256");
    const OwnedKeySafeUserRing first = NewRing();
    KeySafeUserRing_AddKey(first.get(), key.get());
    const OwnedKeySafe safe = ImportSafe(ExportSafe(first.get()));
    const OwnedKeySafeUserRing second = NewRing();
    const OwnedCryptoKey other = GenerateKey("AES-256");
    KeySafeUserRing_AddKey(second.get(), other.get());

    EXPECT_EQ(KeySafe_AddLocators(safe.get(), second.get()), KEYSAFE_ERROR_LOCKED);
    ASSERT_EQ(KeySafe_Unlock(nullptr, safe.get(), first.get()), KEYSAFE_ERROR_SUCCESS);
    // A ring with an entry whose key can't be had adds nothing, and the safe stays.
    const OwnedKeySafeUserRing broken = NewRing();
    // The good ring comes first and the unusable entry after it, so an implementation that added
    // entries one by one would leave the second key behind. The NEED_KEY below shows that it
    // didn't.
    KeySafeUserRing_AddRing(broken.get(), second.get());
    KeySafeUserRing_AddFQID(broken.get(), "provider", "key", nullptr);
    EXPECT_EQ(KeySafe_AddLocators(safe.get(), broken.get()), KEYSAFE_ERROR_LOCATOR);
    // Without locking first, the next unlock would say nothing about which keys fit.
    KeySafe_Lock(safe.get());
    EXPECT_EQ(KeySafe_Unlock(nullptr, safe.get(), second.get()), KEYSAFE_ERROR_NEED_KEY);
    ASSERT_EQ(KeySafe_Unlock(nullptr, safe.get(), first.get()), KEYSAFE_ERROR_SUCCESS);
    EXPECT_EQ(KeySafe_AddLocators(safe.get(), second.get()), KEYSAFE_ERROR_SUCCESS);

    KeySafe* made;
    ASSERT_EQ(KeySafe_Clone(safe.get(), &made), KEYSAFE_ERROR_SUCCESS);
    const OwnedKeySafe copy(made);
    // The clone is taken from an open safe and then locked, so opening it with the second ring
    // proves that the added locator was copied too.
    KeySafe_Lock(copy.get());
    EXPECT_EQ(KeySafe_Unlock(nullptr, copy.get(), second.get()), KEYSAFE_ERROR_SUCCESS);
    EXPECT_EQ(DataOf(copy.get()), secret);
}

TEST(KeySafe, ChangedTextsAreRefused) {
    const OwnedKeySafeUserRing ring = NewRing();
    const OwnedCryptoKey key = GenerateKey("AES-128");
    KeySafeUserRing_AddKey(ring.get(), key.get());
    // The callback answers whether a changed text was refused, which here means an import with any
    // result but success.
    ExpectEveryChangeRefused(ExportSafe(ring.get()), [](const std::string& text) {
        KeySafe* safe;
        return KeySafe_Import(text.data(), text.size(), &safe) != KEYSAFE_ERROR_SUCCESS;
    });
    // A locator that is well formed but no list of pairs.
    KeyLocator* made;
    KeyLocator_CreateNull(&made);
    // The owner takes the pointer, while made stays usable for the export as long as the owner
    // lives.
    const OwnedKeyLocator null(made);
    char* text;
    KeyLocator_Export(made, &text);
    const Owned<char> owned(text);
    KeySafe* safe;
    EXPECT_EQ(KeySafe_Import(text, strlen(text), &safe), KEYSAFE_ERROR_LOCATOR);
}

TEST(KeySafe, ASealedKeyComesBack) {
    const OwnedKeySafeUserRing ring = RingWithPassphrase("x");
    CryptoKey* key = nullptr;
    char* text;
    size_t length;
    // The key is null on entry, so sealing makes one and returns it through the same pointer. The
    // test owns it from then on.
    ASSERT_EQ(KeySafe_Seal(ring.get(), &key, nullptr, &text, &length), KEYSAFE_ERROR_SUCCESS);
    const OwnedCryptoKey sealed(key);
    const Owned<char> owned(text);
    CryptoKey* back;
    ASSERT_EQ(KeySafe_Unseal(nullptr, text, length, ring.get(), nullptr, &back),
              KEYSAFE_ERROR_SUCCESS);
    const OwnedCryptoKey unsealed(back);
    EXPECT_EQ(KeyData(unsealed.get()), KeyData(sealed.get()));
    EXPECT_STREQ(CryptoCipher_ToString(CryptoKey_GetCipher(back)), "AES-256");

    const OwnedKeySafeUserRing empty = NewRing();
    // The earlier key belongs to its owner already, so back can be overwritten. A failed call must
    // leave null there and not the old pointer.
    EXPECT_EQ(KeySafe_Unseal(nullptr, text, length, empty.get(), nullptr, &back),
              KEYSAFE_ERROR_NEED_KEY);
    EXPECT_EQ(back, nullptr);
}

// The ring holds three entries in order: a passphrase at index 0, a key at 1 and a provider's key
// at 2. It is exported without and with passphrases, and both forms must import with all three.
TEST(KeySafeUserRing, TravelsAsText) {
    const OwnedKeySafeUserRing ring = RingWithPassphrase("open sesame");
    const OwnedCryptoKey key = GenerateKey("AES-256");
    KeySafeUserRing_AddKey(ring.get(), key.get());
    KeySafeUserRing_AddFQID(ring.get(), "provider", "key", nullptr);
    // This safe comes from another ring that shares only the passphrase. Opening it therefore
    // needs the passphrase itself, which the copy has only when it was exported too.
    const std::string foreign = ExportSafe(RingWithPassphrase("open sesame").get());
    for (const bool withPassphrases : {false, true}) {
        char* text;
        size_t length;
        ASSERT_EQ(KeySafeUserRing_Export(ring.get(), withPassphrases, &text, &length),
                  KEYSAFE_ERROR_SUCCESS);
        const std::string exported(text, length);
        // This text is freed together with its length, unlike the text of a safe, so it is copied
        // into a string first.
        Crypto_Free(text, length);
        KeySafeUserRing* made;
        ASSERT_EQ(KeySafeUserRing_Import(exported.data(), exported.size(), &made),
                  KEYSAFE_ERROR_SUCCESS);
        const OwnedKeySafeUserRing copy(made);
        EXPECT_EQ(KeySafeUserRing_GetNumKeys(made), 3U);
        CryptoKey* second;
        ASSERT_EQ(KeySafeUserRing_GetKey(made, 1, &second), KEYSAFE_ERROR_SUCCESS);
        // The temporary owner lives until the end of the statement, so the key's data is read
        // before the key is freed.
        EXPECT_EQ(KeyData(OwnedCryptoKey(second).get()), KeyData(key.get()));
        EXPECT_EQ(KeySafeUserRing_GetKey(made, -1, &second), KEYSAFE_ERROR_BAD_PARAMETER);

        // The second time with the key that the ring kept.
        for (int i = 0; i < 2; i++) {
            EXPECT_EQ(KeySafe_Unlock(nullptr, ImportSafe(foreign).get(), made),
                      withPassphrases ? KEYSAFE_ERROR_SUCCESS : KEYSAFE_ERROR_NEED_KEY);
        }
    }
}

TEST(KeySafeUserRing, ChangedTextsAreRefused) {
    const OwnedKeySafeUserRing ring = NewRing();
    const OwnedCryptoKey key = GenerateKey("AES-128");
    KeySafeUserRing_AddKey(ring.get(), key.get());
    char* text;
    size_t length;
    ASSERT_EQ(KeySafeUserRing_Export(ring.get(), true, &text, &length), KEYSAFE_ERROR_SUCCESS);
    const std::string exported(text, length);
    Crypto_Free(text, length);
    ExpectEveryChangeRefused(exported, [](const std::string& changed) {
        KeySafeUserRing* made;
        return KeySafeUserRing_Import(changed.data(), changed.size(), &made) !=
               KEYSAFE_ERROR_SUCCESS;
    });
}

// The first entry of an exported ring with one of its values replaced, or removed by NULL.
std::string ChangeFirstEntry(const std::string& exported, const char* name, const char* value,
                             size_t valueLength) {
    CryptoDict *ring, *entry;
    uint8_t* data;
    char* text;
    size_t length;
    EXPECT_EQ(CryptoDict_CreateAndImport(exported.data(), exported.size(), &ring),
              CRYPTO_ERROR_SUCCESS);
    // An entry is a dictionary of its own, exported and kept in base64 under its name in the
    // ring's dictionary. Changing a value means unwrapping both layers, editing the inner one, and
    // wrapping them again from the inside out.
    CryptoDict_GetBase64(ring, "userkey0", &data, &length);
    EXPECT_EQ(CryptoDict_CreateAndImport(data, length, &entry), CRYPTO_ERROR_SUCCESS);
    Crypto_Free(data, length);
    value == nullptr ? CryptoDict_Unset(entry, name)
                     : CryptoDict_SetBase64(entry, name, value, valueLength);
    CryptoDict_Export(entry, 0, &text, &length);
    CryptoDict_SetBase64(ring, "userkey0", text, length);
    Crypto_Free(text, length);
    CryptoDict_Export(ring, 0, &text, &length);
    const std::string changed(text, length);
    Crypto_Free(text, length);
    CryptoDict_Free(entry);
    CryptoDict_Free(ring);
    return changed;
}

// Each case changes one field of a valid entry and leaves the others, so the error expected
// belongs to that field alone.
TEST(KeySafeUserRing, EntriesAreChecked) {
    const OwnedKeySafeUserRing ring = RingWithPassphrase("open sesame");
    char* text;
    size_t length;
    ASSERT_EQ(KeySafeUserRing_Export(ring.get(), true, &text, &length), KEYSAFE_ERROR_SUCCESS);
    const std::string exported(text, length);
    Crypto_Free(text, length);
    KeyLocator* leaf;
    KeyLocator_CreateLeaf(GenerateKey("AES-128").get(), &leaf);
    KeyLocator_Export(leaf, &text);
    KeyLocator_Destroy(leaf);
    // From here on text is the exported leaf, which the table below points into, so its owner must
    // outlive the loop.
    const Owned<char> leafText(text);

    // The lengths choose the check that is reached. A locator must end in a NUL: six bytes of "no
    // NUL" lack it, while nine bytes of "nonsense" include it and fail later, as a locator. The
    // leaf is a valid locator but of a kind that an entry doesn't take. Of the fields removed
    // here, only passhmac may be missing.
    const struct {
        const char* name;
        const char* value;
        size_t length;
        KeySafeError error;
    } cases[] = {
        {"locator", "", 0, KEYSAFE_ERROR_BAD_FORMAT},
        {"locator", "no NUL", 6, KEYSAFE_ERROR_BAD_FORMAT},
        {"locator", "nonsense", 9, KEYSAFE_ERROR_LOCATOR},
        {"locator", text, strlen(text) + 1, KEYSAFE_ERROR_BAD_FORMAT},
        {"locator", nullptr, 0, KEYSAFE_ERROR_CRYPTO},
        {"key", "nonsense", 8, KEYSAFE_ERROR_CRYPTO},
        {"passkey", nullptr, 0, KEYSAFE_ERROR_CRYPTO},
        {"passhmac", nullptr, 0, KEYSAFE_ERROR_SUCCESS},
    };
    for (const auto& c : cases) {
        const std::string changed = ChangeFirstEntry(exported, c.name, c.value, c.length);
        KeySafeUserRing* made;
        EXPECT_EQ(KeySafeUserRing_Import(changed.data(), changed.size(), &made), c.error)
            << c.name << " " << (c.value == nullptr ? "missing" : c.value);
        // The owner is made before the result is judged, so an import that succeeds against
        // expectation is still freed. On failure the pointer must be null.
        const OwnedKeySafeUserRing copy(made);
        EXPECT_EQ(made != nullptr, c.error == KEYSAFE_ERROR_SUCCESS);
    }
}

TEST(KeySafeUserRing, TheStateLearnsServerKeys) {
    struct StateDeleter {
        void operator()(KeyLocatorState* state) const {
            KeyLocatorState_Destroy(state);
        }
    };
    const std::unique_ptr<KeyLocatorState, StateDeleter> state(KeyLocatorState_Create());
    const OwnedKeySafeUserRing ring = NewRing();
    const OwnedCryptoKey key = GenerateKey("AES-256");
    // The key goes into the ring and is also remembered by the state.
    ASSERT_EQ(KeySafeUserRing_AddServerKeyWithCaching(ring.get(), key.get(), state.get()),
              KEYSAFE_ERROR_SUCCESS);
    const OwnedKeySafe safe = ImportSafe(ExportSafe(ring.get()));
    EXPECT_EQ(KeySafe_Unlock(nullptr, safe.get(), nullptr), KEYSAFE_ERROR_NEED_KEY);
    // No ring is given, so the key can only come from the state; the line before shows that
    // without it the safe stays shut.
    EXPECT_EQ(KeySafe_Unlock(state.get(), safe.get(), nullptr), KEYSAFE_ERROR_SUCCESS);
    EXPECT_EQ(DataOf(safe.get()), secret);
}

TEST(KeySafeUserRing, KeepsPassphrasesAndCiphersApart) {
    const OwnedKeySafeUserRing ring = RingWithPassphrase("open sesame");
    char* passphrase;
    EXPECT_EQ(KeySafeUserRing_GetOnePassphrase(ring.get(), &passphrase), KEYSAFE_ERROR_SUCCESS);
    EXPECT_STREQ(Owned<char>(passphrase).get(), "open sesame");
    const CryptoCipher* cipher;
    // Without a ring there is no key to go by, and the answer is the default.
    EXPECT_EQ(KeySafeUserRing_GetAppropriateCipher(nullptr, &cipher), KEYSAFE_ERROR_SUCCESS);
    EXPECT_STREQ(CryptoCipher_ToString(cipher), "AES-128");
    const OwnedCryptoKey small = GenerateKey("AES-128");
    KeySafeUserRing_AddKey(ring.get(), small.get());
    // The ring now has a second entry, and one passphrase can no longer stand for the whole ring.
    EXPECT_EQ(KeySafeUserRing_GetOnePassphrase(ring.get(), &passphrase),
              KEYSAFE_ERROR_BAD_PARAMETER);
    // One entry is for AES-256 and the other for AES-128, so no single cipher fits both.
    EXPECT_EQ(KeySafeUserRing_GetAppropriateCipher(ring.get(), &cipher), KEYSAFE_ERROR_CRYPTO);
}

}  // namespace
