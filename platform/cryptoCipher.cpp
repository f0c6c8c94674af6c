/*
 * Finds ciphers by name or number in one constant table, and runs AES through OpenSSL.
 * NewCipherContext sets up a context for a mode, and RunCipher pushes data through it. SealKeys
 * builds on both: Derive has to succeed first, then Seal encrypts in counter mode and
 * authenticates the result, while Open checks the code before it decrypts. Both rely on the same
 * layout: data, random vector, code.
 */
#include "platform/cryptoCipher.h"

#include <string.h>

#include <algorithm>

#include "platform/cryptoCipherInt.h"
#include "platform/cryptoRandom.h"

namespace {

// An exported key holds the number, so the numbers have to stay as they are. The 64 bytes for XTS
// are two keys of 32, and its chaining mode takes only the first 32 of them.
constexpr CryptoCipher ciphers[] = {
    {"AES-128", 1, 16, CipherMode::Cbc128, CipherMode::Cbc128},
    {"AES-256", 2, 32, CipherMode::Cbc256, CipherMode::Cbc256},
    {"XTS-AES-256", 3, 64, CipherMode::Xts256, CipherMode::Cbc256},
};

// In the order of CipherMode. Looked up once and kept, because threads may still encrypt while the
// process ends.
const EVP_CIPHER* Algorithm(CipherMode mode) {
    static EVP_CIPHER* const* const algorithms = new EVP_CIPHER* const [] {
        // A fetch that fails leaves nullptr here for good, and NewCipherContext then returns
        // nullptr for that mode.
        EVP_CIPHER_fetch(nullptr, "AES-128-CBC", nullptr),
            EVP_CIPHER_fetch(nullptr, "AES-256-CBC", nullptr),
            EVP_CIPHER_fetch(nullptr, "AES-256-XTS", nullptr),
            EVP_CIPHER_fetch(nullptr, "AES-256-CTR", nullptr),
            EVP_CIPHER_fetch(nullptr, "AES-256-ECB", nullptr),
    };
    return algorithms[static_cast<size_t>(mode)];
}

}  // namespace

CryptoError CryptoCipher_FromString(const char* name, const CryptoCipher** cipher) {
    for (const CryptoCipher& known : ciphers) {
        if (strcmp(name, known.name) == 0) {
            *cipher = &known;
            return CRYPTO_ERROR_SUCCESS;
        }
    }
    *cipher = nullptr;
    return CRYPTO_ERROR_UNKNOWN_ALGORITHM;
}

const char* CryptoCipher_ToString(const CryptoCipher* cipher) {
    return cipher->name;
}

size_t CryptoCipher_GetIVSize(const CryptoCipher*) {
    return aesBlockSize;
}

CryptoError CryptoCipher_CreateIV(const CryptoCipher*, uint64_t, uint64_t, uint8_t** iv,
                                  size_t* length) {
    *length = 0;
    *iv = static_cast<uint8_t*>(malloc(aesBlockSize));
    if (*iv == nullptr) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    const CryptoError error = CryptoRandom_GetBytes(*iv, aesBlockSize);
    if (error != CRYPTO_ERROR_SUCCESS) {
        free(*iv);
        *iv = nullptr;
        return error;
    }
    *length = aesBlockSize;
    return CRYPTO_ERROR_SUCCESS;
}

// Compares all 64 bits, so 4294967297 is not cut down to 1 and taken for AES-128.
const CryptoCipher* CipherByNumber(uint64_t number) {
    for (const CryptoCipher& known : ciphers) {
        if (known.number == number) {
            return &known;
        }
    }
    return nullptr;
}

// Padding has to be off because RunCipher never asks for a final block: with it, decrypting 32
// bytes of CBC would hold back the last 16, and RunCipher would report failure.
CipherContext NewCipherContext(CipherMode mode, const uint8_t* key, const uint8_t* iv,
                               bool encrypt) {
    CipherContext context(EVP_CIPHER_CTX_new());
    // XTS never pads. Told not to, OpenSSL would think about it again with every sector's vector.
    if (!context ||
        EVP_CipherInit_ex2(context.get(), Algorithm(mode), key, iv, encrypt, nullptr) != 1 ||
        (mode != CipherMode::Xts256 && EVP_CIPHER_CTX_set_padding(context.get(), 0) != 1)) {
        return nullptr;
    }
    return context;
}

bool RunCipher(EVP_CIPHER_CTX* context, const void* input, void* output, size_t length) {
    // OpenSSL counts in int.
    constexpr size_t longest = 1 << 30;
    const auto* from = static_cast<const unsigned char*>(input);
    auto* to = static_cast<unsigned char*>(output);
    // Pieces of 1 GiB are whole blocks, so CBC chains on across them: 2.5 GiB goes as 1, 1 and
    // 0.5. A CBC length of 20 fails, since only 16 bytes come out. A length of 0 succeeds without
    // a call.
    while (length > 0) {
        const size_t piece = std::min(length, longest);
        int written = 0;
        if (EVP_CipherUpdate(context, to, &written, from, static_cast<int>(piece)) != 1 ||
            static_cast<size_t>(written) != piece) {
            return false;
        }
        from += piece;
        to += piece;
        length -= piece;
    }
    return true;
}

// Hashes a different label under the key for each of the two derived keys. After a false result at
// least one of them is not set, so neither may be used.
bool SealKeys::Derive(const uint8_t* key, size_t length) {
    const auto derive = [&](const char* purpose, uint8_t* derived) {
        return CryptoKeyedHash_Compute(DefaultKeyedHash(), key, length, purpose, strlen(purpose),
                                       derived, 32) == CRYPTO_ERROR_SUCCESS;
    };
    return derive("quellixer encryption", mEncryption) &&
           derive("quellixer authentication", mAuthentication);
}

// Covers all that follows the key in the parameter list, and the random vector behind the data.
CryptoError SealKeys::Authenticate(const CryptoKeyedHash* hash, uint64_t number, iovec associated,
                                   uint8_t* data, size_t length, uint8_t* code) const {
    // The length of the associated data fixes where it ends: without it, "ab" followed by "c" and
    // "a" followed by "bc" would give the same code.
    uint64_t numbers[] = {number, associated.iov_len};
    const iovec pieces[] = {{numbers, sizeof numbers}, associated, {data, length + aesBlockSize}};
    return CryptoKeyedHash_ComputeIov(hash, mAuthentication, sizeof mAuthentication, pieces, 3,
                                      code, CryptoKeyedHash_GetOutputSize(hash));
}

// With 100 bytes and HMAC-SHA-256, the vector lies at 100 to 115 and the code at 116 to 147. If
// authentication fails, the data is already encrypted.
CryptoError SealKeys::Seal(const CryptoKeyedHash* hash, uint64_t number, iovec associated,
                           void* data, size_t length) const {
    auto* bytes = static_cast<uint8_t*>(data);
    uint8_t* iv = bytes + length;
    const CryptoError error = CryptoRandom_GetBytes(iv, aesBlockSize);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    const CipherContext context = NewCipherContext(CipherMode::Ctr256, mEncryption, iv, true);
    if (!context || !RunCipher(context.get(), bytes, bytes, length)) {
        return CRYPTO_ERROR_FAILED;
    }
    return Authenticate(hash, number, associated, bytes, length, iv + aesBlockSize);
}

CryptoError SealKeys::Open(const CryptoKeyedHash* hash, uint64_t number, iovec associated,
                           void* data, size_t length) const {
    auto* bytes = static_cast<uint8_t*>(data);
    const uint8_t* iv = bytes + length;
    uint8_t code[EVP_MAX_MD_SIZE];
    const CryptoError error = Authenticate(hash, number, associated, bytes, length, code);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    // The time this takes does not depend on where the codes differ. A wrong key, number or
    // associated data ends here just as changed data does, with the buffer still as it came.
    if (CRYPTO_memcmp(code, iv + aesBlockSize, CryptoKeyedHash_GetOutputSize(hash)) != 0) {
        return CRYPTO_ERROR_BAD_PASSWORD;
    }
    const CipherContext context = NewCipherContext(CipherMode::Ctr256, mEncryption, iv, false);
    return context && RunCipher(context.get(), bytes, bytes, length) ? CRYPTO_ERROR_SUCCESS
                                                                     : CRYPTO_ERROR_FAILED;
}
