#include "platform/keyLocator.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "object/keyLocator.h"
#include "platform/crypto.h"
#include "support/damage.h"
#include "support/keys.h"

namespace {

std::string Export(const KeyLocator* locator) {
    char* text;
    EXPECT_EQ(KeyLocator_Export(locator, &text), KEYLOC_ERROR_SUCCESS);
    const std::string copy = text;
    Crypto_Free(text, copy.size());
    return copy;
}

// Calls one of the functions that create a locator.
template <typename Create, typename... Arguments>
OwnedKeyLocator New(Create create, Arguments... arguments) {
    KeyLocator* locator;
    EXPECT_EQ(create(arguments..., &locator), KEYLOC_ERROR_SUCCESS);
    return OwnedKeyLocator(locator);
}

OwnedKeyLocator NewPair(const KeyLocator* lock, const CryptoKey* key, const std::string& data) {
    return New(KeyLocator_CreatePair, lock, key, static_cast<const void*>(data.data()),
               data.size());
}

// The key that the link leads to, or NULL.
OwnedCryptoKey Follow(KeyLocatorState* state, const KeyLocator* link, KeyLocatorCallback callback,
                      const void* clientData) {
    CryptoKey* key;
    KeyLocator_FollowExtract(state, link, 1, callback, const_cast<void*>(clientData), &key);
    return OwnedCryptoKey(key);
}

bool GivePassphrase(const KeyLocator*, void* passphrase, uint32_t, char** text, size_t* length) {
    *text = strdup(static_cast<const char*>(passphrase));
    *length = strlen(*text);
    return true;
}

bool GiveServerKey(const KeyLocator*, void* key, uint32_t, char** text, size_t* length) {
    const auto leaf = New(KeyLocator_CreateLeaf, static_cast<const CryptoKey*>(key));
    EXPECT_EQ(KeyLocator_Export(leaf.get(), text), KEYLOC_ERROR_SUCCESS);
    *length = strlen(*text);
    return true;
}

std::string Unlock(const KeyLocator* pair, const CryptoKey* key) {
    uint8_t* data;
    size_t length;
    if (KeyLocator_UnlockPair(nullptr, pair, key, 1, &data, &length) != KEYLOC_ERROR_SUCCESS) {
        return "refused";
    }
    const std::string copy(reinterpret_cast<char*>(data), length);
    Crypto_Free(data, length);
    return copy;
}

TEST(KeyLocator, PassphraseOpensWhatItLockedAfterExport) {
    const auto link = New(KeyLocator_CreateLinkToPassphrase, "XTS-AES-256");
    const auto key = Follow(nullptr, link.get(), GivePassphrase, "open sesame");
    ASSERT_TRUE(key);
    const auto safe = New(KeyLocator_CreateList);
    KeyLocator_ListAddFirst(safe.get(), NewPair(link.get(), key.get(), "secret").release());

    const std::string text = Export(safe.get());
    EXPECT_EQ(text.find_first_of(" \t\r\n\"\\"), std::string::npos);
    const auto imported = New(KeyLocator_Import, text.c_str());
    const KeyLocator* pair = KeyLocator_ListFirst(imported.get());
    const KeyLocator* lock = KeyLocator_GetPair(pair)->lockingLocator;
    EXPECT_EQ(Unlock(pair, Follow(nullptr, lock, GivePassphrase, "open sesame").get()), "secret");
    EXPECT_EQ(Unlock(pair, Follow(nullptr, lock, GivePassphrase, "Open sesame").get()), "refused");
    EXPECT_EQ(Unlock(pair, nullptr), "refused");

    // The same passphrase gives another link another key.
    const auto second = New(KeyLocator_CreateLinkToPassphrase, "XTS-AES-256");
    EXPECT_NE(KeyData(Follow(nullptr, second.get(), GivePassphrase, "open sesame").get()),
              KeyData(key.get()));
}

TEST(KeyLocator, EveryTreeSurvivesExportAndNoChangeDoes) {
    const OwnedCryptoKey key = GenerateKey("AES-256");
    const auto tree = New(KeyLocator_CreateList);
    const auto add = [&](OwnedKeyLocator locator) {
        KeyLocator_ListAddLast(tree.get(), locator.release());
    };
    add(New(KeyLocator_CreateNull));
    add(New(KeyLocator_CreateLeaf, key.get()));
    add(New(KeyLocator_CreateLinkToPassphrase, "AES-128"));
    add(New(KeyLocator_CreateLinkToRole, 3u));
    add(NewPair(New(KeyLocator_CreateLinkToFQID, "provider", "key id").get(), key.get(), ""));
    add(New(KeyLocator_CreateList));
    // Nobody creates these two, but texts may hold them.
    auto strings = New(KeyLocatorAllocSkeleton, 4u);
    strings->indirect->strings.second = strdup("second");
    strings->indirect->strings.third = strdup("third");
    add(std::move(strings));
    auto bytes = New(KeyLocatorAllocSkeleton, 5u);
    bytes->indirect->stringAndBytes.text = strdup("text");
    add(std::move(bytes));

    const std::string text = Export(tree.get());
    EXPECT_EQ(Export(New(KeyLocator_Import, text.c_str()).get()), text);
    EXPECT_EQ(Export(New(KeyLocator_Clone, tree.get()).get()), text);
    ExpectEveryChangeRefused(text, [](const std::string& changed) {
        KeyLocator* imported;
        const KeyLocError error = KeyLocator_Import(changed.c_str(), &imported);
        KeyLocator_Destroy(imported);
        return error != KEYLOC_ERROR_SUCCESS;
    });
}

TEST(KeyLocator, SafeWithManyLocksFitsIntoADescriptorLine) {
    const OwnedCryptoKey key = GenerateKey("AES-256");
    const std::string dataKey(400, 'k');
    const auto safe = New(KeyLocator_CreateList);
    for (int i = 0; i < 8; ++i) {
        const auto link = New(KeyLocator_CreateLinkToFQID, "3f2504e0-4f89-41d3-9a0c-0305e82c3301",
                              "9b1deb4d-3b7d-4bad-9bdd-2b0d7b3dcb6d");
        KeyLocator_ListAddFirst(safe.get(), NewPair(link.get(), key.get(), dataKey).release());
    }
    EXPECT_LT(Export(safe.get()).size(), 8000u);
}

TEST(KeyLocator, StateKeepsWhatWasLearntAboutALinkAndItsCopies) {
    const OwnedCryptoKey serverKey = GenerateKey("AES-256");
    const auto link = New(KeyLocator_CreateLinkToRole, 3u);
    const auto copy = New(KeyLocator_Import, Export(link.get()).c_str());
    const std::unique_ptr<KeyLocatorState, void (*)(KeyLocatorState*)> state(
        KeyLocatorState_Create(), KeyLocatorState_Destroy);

    EXPECT_FALSE(Follow(state.get(), copy.get(), nullptr, nullptr));
    EXPECT_TRUE(Follow(state.get(), link.get(), GiveServerKey, serverKey.get()));
    const auto found = Follow(state.get(), copy.get(), nullptr, nullptr);
    ASSERT_TRUE(found);
    EXPECT_EQ(KeyData(found.get()), KeyData(serverKey.get()));
    EXPECT_FALSE(Follow(nullptr, copy.get(), nullptr, nullptr));
}

TEST(KeyLocator, HostSuppliesKeysByTheirIds) {
    static const OwnedCryptoKey known = GenerateKey("AES-256");
    KeyLocator_SetSource([](const KeyLocator* link, CryptoKey** key) {
        if (link->type != KEYLOCATOR_FQID || strcmp(link->indirect->fqid.keyId, "known") != 0) {
            return KEYLOC_ERROR_NEED_KEY;
        }
        *key = CryptoKey_Clone(known.get());
        return KEYLOC_ERROR_SUCCESS;
    });
    EXPECT_TRUE(Follow(nullptr, New(KeyLocator_CreateLinkToFQID, "provider", "known").get(),
                       nullptr, nullptr));
    EXPECT_FALSE(Follow(nullptr, New(KeyLocator_CreateLinkToFQID, "provider", "other").get(),
                        nullptr, nullptr));
    KeyLocator_SetSource(nullptr);
}

}  // namespace
