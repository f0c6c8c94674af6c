#include "platform/cryptoKey.h"

#include <ctype.h>
#include <errno.h>
#include <limits.h>
#include <openssl/evp.h>
#include <string.h>

#include <new>

#include "base/util.h"
#include "platform/crypto.h"
#include "platform/cryptoKeyInt.h"
#include "platform/cryptoRandom.h"
#include "platform/secretInt.h"

namespace {

// The kinds of exported keys.
constexpr uint64_t plainKey = 1;
constexpr uint64_t passwordKey = 2;

// The keys that a password and its salt give.
bool DeriveSealKeys(const char* password, const uint8_t* salt, size_t saltLength, uint32_t rounds,
                    SealKeys& keys) {
    uint8_t derived[32];
    const bool done = DeriveFromPassword(password, strlen(password), salt, saltLength, rounds,
                                         derived, sizeof derived) &&
                      keys.Derive(derived, sizeof derived);
    OPENSSL_cleanse(derived, sizeof derived);
    return done;
}

// Whether a text has the form "{xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx}" of a random GUID.
bool IsRandomGuid(const char* text) {
    static constexpr char form[] = "{xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx}";
    for (size_t i = 0; i < sizeof form; ++i) {
        const bool fits = form[i] == 'x'   ? isxdigit(static_cast<unsigned char>(text[i])) != 0
                          : form[i] == 'y' ? text[i] != '\0' && strchr("89abAB", text[i]) != nullptr
                                           : text[i] == form[i];
        if (!fits) {
            return false;
        }
    }
    return true;
}

// Many rounds make each guess slow. With 122 random bits guessing is hopeless at any speed.
uint32_t RoundsFor(const char* password) {
    return IsRandomGuid(password) ? 1000 : passwordRounds;
}

CryptoError Chain(const CryptoKey* key, const uint8_t* iv, size_t ivSize, const void* input,
                  void* output, size_t length, bool encrypt) {
    if (ivSize != aesBlockSize || length % aesBlockSize != 0) {
        return CRYPTO_ERROR_BAD_BUFFER_SIZE;
    }
    auto& ready = key->chaining[encrypt];
    CipherContext context(ready.exchange(nullptr, std::memory_order_acquire));
    if (!context) {
        context = NewCipherContext(key->cipher->chaining, key->data, nullptr, encrypt);
    }
    if (!context || EVP_CipherInit_ex2(context.get(), nullptr, nullptr, iv, -1, nullptr) != 1 ||
        !RunCipher(context.get(), input, output, length)) {
        return CRYPTO_ERROR_FAILED;
    }
    EVP_CIPHER_CTX* none = nullptr;
    if (ready.compare_exchange_strong(none, context.get(), std::memory_order_release,
                                      std::memory_order_relaxed)) {
        context.release();
    }
    return CRYPTO_ERROR_SUCCESS;
}

}  // namespace

bool DeriveFromPassword(const void* password, size_t passwordLength, const uint8_t* salt,
                        size_t saltLength, uint32_t rounds, uint8_t* derived, size_t length) {
    return passwordLength <= INT_MAX &&
           PKCS5_PBKDF2_HMAC(static_cast<const char*>(password), static_cast<int>(passwordLength),
                             salt, static_cast<int>(saltLength), static_cast<int>(rounds),
                             EVP_sha512(), static_cast<int>(length), derived) == 1;
}

OwnedCryptoKey NewKey(const CryptoCipher* cipher, const uint8_t* data, size_t length) {
    if (cipher == nullptr || length != cipher->keySize) {
        return nullptr;
    }
    // With equal halves this mode isn't safe, and OpenSSL refuses them.
    if (cipher->sectors == CipherMode::Xts256 &&
        CRYPTO_memcmp(data, data + length / 2, length / 2) == 0) {
        return nullptr;
    }
    OwnedCryptoKey key(new (std::nothrow) CryptoKey{});
    if (key) {
        key->cipher = cipher;
        memcpy(key->data, data, length);
    }
    return key;
}

CryptoError CryptoKey_Generate(const CryptoCipher* cipher, CryptoKey** key) {
    *key = nullptr;
    uint8_t data[maximumKeySize];
    const CryptoError error = CryptoRandom_GetBytes(data, cipher->keySize);
    if (error == CRYPTO_ERROR_SUCCESS) {
        *key = NewKey(cipher, data, cipher->keySize).release();
    }
    OPENSSL_cleanse(data, sizeof data);
    return error != CRYPTO_ERROR_SUCCESS ? error
           : *key == nullptr             ? CRYPTO_ERROR_NO_MEMORY
                                         : CRYPTO_ERROR_SUCCESS;
}

CryptoKey* CryptoKey_Clone(const CryptoKey* key) {
    return key == nullptr ? nullptr
                          : NewKey(key->cipher, key->data, key->cipher->keySize).release();
}

void CryptoKey_Free(CryptoKey* key) {
    const int keptErrno = errno;
    delete key;
    errno = keptErrno;
}

const CryptoCipher* CryptoKey_GetCipher(const CryptoKey* key) {
    return key->cipher;
}

void CryptoKey_GetKeyData(const CryptoKey* key, const uint8_t** data, size_t* length) {
    *data = key->data;
    *length = key->cipher->keySize;
}

CryptoError CryptoKey_Export(const CryptoKey* key, const char* password, char** text,
                             size_t* length) {
    *text = nullptr;
    *length = 0;
    const size_t keySize = key->cipher->keySize;
    RecordWriter record;
    record.Number(password == nullptr ? plainKey : passwordKey);
    record.Number(key->cipher->number);
    if (password == nullptr) {
        record.Bytes(key->data, keySize);
    } else {
        const CryptoKeyedHash* hash = DefaultKeyedHash();
        const uint32_t rounds = RoundsFor(password);
        uint8_t salt[saltSize];
        SealKeys keys;
        SecretBytes sealed(key->data, key->data + keySize);
        sealed.resize(keySize + SealExpansion(hash));
        if (CryptoRandom_GetBytes(salt, sizeof salt) != CRYPTO_ERROR_SUCCESS ||
            !DeriveSealKeys(password, salt, sizeof salt, rounds, keys) ||
            keys.Seal(hash, key->cipher->number, {}, sealed.data(), keySize) !=
                CRYPTO_ERROR_SUCCESS) {
            return CRYPTO_ERROR_FAILED;
        }
        record.Number(rounds);
        record.Bytes(salt, sizeof salt);
        record.Bytes(sealed.data(), sealed.size());
    }
    return record.ToNewText(text, length);
}

CryptoError CryptoKey_Import(const void* text, size_t length, const char* password,
                             CryptoKey** key) {
    *key = nullptr;
    RecordReader record(text, length);
    const uint64_t kind = record.Number();
    const CryptoCipher* cipher = CipherByNumber(record.Number());
    if (record.Failed() || cipher == nullptr || (kind != plainKey && kind != passwordKey)) {
        return CRYPTO_ERROR_BAD_FORMAT;
    }
    size_t size;
    if (kind == plainKey) {
        const uint8_t* data = record.Bytes(&size);
        if (!record.Complete()) {
            return CRYPTO_ERROR_BAD_FORMAT;
        }
        *key = NewKey(cipher, data, size).release();
        return *key == nullptr ? CRYPTO_ERROR_BAD_FORMAT : CRYPTO_ERROR_SUCCESS;
    }

    if (password == nullptr) {
        return CRYPTO_ERROR_NEED_PASSWORD;
    }
    const CryptoKeyedHash* hash = DefaultKeyedHash();
    const uint64_t rounds = record.Number();
    size_t saltLength;
    const uint8_t* salt = record.Bytes(&saltLength);
    const uint8_t* sealed = record.Bytes(&size);
    if (!record.Complete() || rounds == 0 || rounds > maximumPasswordRounds ||
        size != cipher->keySize + SealExpansion(hash)) {
        return CRYPTO_ERROR_BAD_FORMAT;
    }
    SealKeys keys;
    SecretBytes data(sealed, sealed + size);
    if (!DeriveSealKeys(password, salt, saltLength, static_cast<uint32_t>(rounds), keys)) {
        return CRYPTO_ERROR_FAILED;
    }
    const CryptoError error = keys.Open(hash, cipher->number, {}, data.data(), cipher->keySize);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    *key = NewKey(cipher, data.data(), cipher->keySize).release();
    return *key == nullptr ? CRYPTO_ERROR_BAD_FORMAT : CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoKey_CBCEncrypt(const CryptoKey* key, const uint8_t* iv, size_t ivSize,
                                 const void* input, void* output, size_t length) {
    return Chain(key, iv, ivSize, input, output, length, true);
}

CryptoError CryptoKey_CBCDecrypt(const CryptoKey* key, const uint8_t* iv, size_t ivSize,
                                 const void* input, void* output, size_t length) {
    return Chain(key, iv, ivSize, input, output, length, false);
}

CryptoError CryptoKey_EncryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* hash,
                                     const void* data, size_t length, uint8_t** output,
                                     size_t* outputLength) {
    *output = nullptr;
    *outputLength = 0;
    const size_t expansion = SealExpansion(hash);
    if (length > SIZE_MAX - expansion) {
        return CRYPTO_ERROR_BAD_BUFFER_SIZE;
    }
    SealKeys keys;
    if (!keys.Derive(key->data, key->cipher->keySize)) {
        return CRYPTO_ERROR_FAILED;
    }
    auto* sealed = static_cast<uint8_t*>(malloc(length + expansion));
    if (sealed == nullptr) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    if (length != 0) {
        memcpy(sealed, data, length);
    }
    const CryptoError error = keys.Seal(hash, 0, {}, sealed, length);
    if (error != CRYPTO_ERROR_SUCCESS) {
        Crypto_Free(sealed, length);
        return error;
    }
    *output = sealed;
    *outputLength = length + expansion;
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoKey_DecryptWithMAC(const CryptoKey* key, const CryptoKeyedHash* hash,
                                     const void* data, size_t length, uint8_t** output,
                                     size_t* outputLength) {
    *output = nullptr;
    *outputLength = 0;
    const size_t expansion = SealExpansion(hash);
    if (length < expansion) {
        return CRYPTO_ERROR_BAD_FORMAT;
    }
    SealKeys keys;
    if (!keys.Derive(key->data, key->cipher->keySize)) {
        return CRYPTO_ERROR_FAILED;
    }
    auto* opened = static_cast<uint8_t*>(Util_Memdup(data, length));
    if (opened == nullptr) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    const CryptoError error = keys.Open(hash, 0, {}, opened, length - expansion);
    if (error != CRYPTO_ERROR_SUCCESS) {
        Crypto_Free(opened, length);
        return error;
    }
    *output = opened;
    *outputLength = length - expansion;
    return CRYPTO_ERROR_SUCCESS;
}
