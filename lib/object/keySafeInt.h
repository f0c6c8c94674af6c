// What key safes know of rings, and blocks of secrets.
#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "object/keyLocator.h"
#include "object/keySafeError.h"
#include "platform/crypto.h"

// Bytes from the crypto library, wiped when they go.
struct CryptoBlock {
    uint8_t* data = nullptr;
    size_t length = 0;

    CryptoBlock() = default;
    CryptoBlock(CryptoBlock&& other) noexcept
        : data(std::exchange(other.data, nullptr)), length(std::exchange(other.length, 0)) {}
    CryptoBlock& operator=(CryptoBlock&& other) noexcept {
        std::swap(data, other.data);
        std::swap(length, other.length);
        return *this;
    }
    ~CryptoBlock() {
        Clear();
    }
    void Clear() {
        Crypto_Free(data, length);
        data = nullptr;
        length = 0;
    }
    // A copy with a NUL behind it that the length leaves out.
    static CryptoBlock Copy(const void* source, size_t size);
    char* text() const {
        return reinterpret_cast<char*>(data);
    }
    char** textPointer() {
        return reinterpret_cast<char**>(&data);
    }
};

// The keys that a passphrase gave for links to it. Deriving one takes long on purpose, and the key
// safes of a disk and its chain keep asking for the same ones.
struct DerivedKeys {
    std::mutex lock;
    std::vector<std::pair<OwnedKeyLocator, OwnedCryptoKey>> keys;
};

struct KeySafeUserRingEntry {
    OwnedKeyLocator locator;  // never a leaf: such a key stands in `key`
    OwnedCryptoKey key;       // NULL until the locator was followed
    CryptoBlock passphrase;   // with its NUL, encrypted under the key below; empty for others
    const CryptoKeyedHash* passphraseHash = nullptr;
    OwnedCryptoKey passphraseKey;
    std::shared_ptr<DerivedKeys> derived = std::make_shared<DerivedKeys>();  // also of its copies
};

struct KeySafeUserRing {
    std::vector<KeySafeUserRingEntry> entries;
};

// Opens a pair whose lock asks for a passphrase with that of the entry.
KeySafeError KeySafeUserRingUnlockPassphrasePair(KeyLocatorState* state, const KeyLocator* pair,
                                                 const KeySafeUserRingEntry& entry,
                                                 CryptoBlock* data);
