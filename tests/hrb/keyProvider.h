// A key provider with keys for all ids, until it has lost one.
#pragma once

#include <map>
#include <set>
#include <string>

#include "object/keyLocator.h"
#include "support/keys.h"

// Answers the library's requests for keys while it exists, making a key when its id is first asked
// for and refusing ids that were lost. The library calls a function without an object, which finds
// the maps through the static pointer, so only the newest provider is in use at a time.
class KeyProvider {
public:
    KeyProvider() {
        current = this;
        KeyLocator_SetSource([](const KeyLocator* link, CryptoKey** key) {
            const std::string id = KeyLocator_GetIndirect(link)->fqid.keyId;
            // Comes before the search in mKeys, where a lost key still lies.
            if (current->mLost.contains(id)) {
                return KEYLOC_ERROR_NEED_KEY;
            }
            if (!current->mKeys.contains(id)) {
                current->mKeys[id] = GenerateKey("AES-256");
            }
            *key = CryptoKey_Clone(current->mKeys[id].get());
            return KEYLOC_ERROR_SUCCESS;
        });
    }
    ~KeyProvider() {
        // Without this, the library could still call the function and reach an object that is
        // gone.
        KeyLocator_SetSource(nullptr);
    }
    KeyProvider(const KeyProvider&) = delete;
    KeyProvider& operator=(const KeyProvider&) = delete;

    void Lose(const std::string& id) {
        mLost.insert(id);
    }

private:
    static inline KeyProvider* current;

    std::map<std::string, OwnedCryptoKey> mKeys;
    std::set<std::string> mLost;
};
