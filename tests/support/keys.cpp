/*
 * Makes new keys and key rings for tests and turns each failure of the library into an exception,
 * so callers get an owned object and have no status to check.
 */
#include "support/keys.h"

#include <stdexcept>

OwnedCryptoKey GenerateKey(const std::string& cipherName) {
    const CryptoCipher* cipher;
    CryptoKey* key;
    // The || stops at the first failure, so `cipher` is set by the time a key is generated from
    // it.
    if (CryptoCipher_FromString(cipherName.c_str(), &cipher) != CRYPTO_ERROR_SUCCESS ||
        CryptoKey_Generate(cipher, &key) != CRYPTO_ERROR_SUCCESS) {
        throw std::runtime_error("no key for " + cipherName);
    }
    return OwnedCryptoKey(key);
}

std::string KeyData(const CryptoKey* key) {
    const uint8_t* data;
    size_t length;
    CryptoKey_GetKeyData(key, &data, &length);
    // The length is passed along because a key may hold zero bytes, at which a plain C string
    // would end.
    return std::string(reinterpret_cast<const char*>(data), length);
}

OwnedKeySafeUserRing GenerateKeyRing() {
    KeySafeUserRing* ring;
    if (KeySafeUserRing_Create(&ring) != KEYSAFE_ERROR_SUCCESS ||
        KeySafeUserRing_AddKey(ring, GenerateKey("AES-256").get()) != KEYSAFE_ERROR_SUCCESS) {
        throw std::runtime_error("no ring of keys");
    }
    return OwnedKeySafeUserRing(ring);
}
