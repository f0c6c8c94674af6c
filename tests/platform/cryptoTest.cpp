/*
 * Checks the crypto layer through its C interface: digests, keyed hashes, key storage,
 * authenticated, chained and per-sector encryption, and the dictionary format. Known results are
 * compared as hex text, while generated keys are checked by round trips. Buffers that the
 * interface hands out go back through Crypto_Free with their length; keys, contexts and
 * dictionaries have release calls of their own. Several tests pass a valid text to
 * ExpectEveryChangeRefused with a callback that returns true when an altered copy was rejected.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "platform/crypto.h"
#include "platform/cryptoCipher.h"
#include "platform/cryptoDict.h"
#include "platform/cryptoHash.h"
#include "platform/cryptoKey.h"
#include "platform/cryptoSector.h"
#include "support/damage.h"
#include "support/keys.h"

namespace {

// Makes unique_ptr give back one reference instead of calling delete. Results of Create, Generate
// and Grab are each wrapped once, so every reference is released once.
struct SectorContextDeleter {
    void operator()(CryptoSectorCipherCtx* context) const {
        CryptoSector_CipherCtxRelease(context);
    }
};
using SectorContext = std::unique_ptr<CryptoSectorCipherCtx, SectorContextDeleter>;
using Sector = std::array<uint8_t, cryptoSectorSize>;

// Copies the exported text so that the library's buffer can be freed before returning. The length
// doesn't count the closing NUL, hence the comparison with strlen. A null password gives the form
// that imports without one.
std::string Export(const CryptoKey* key, const char* password) {
    char* text;
    size_t length;
    EXPECT_EQ(CryptoKey_Export(key, password, &text, &length), CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(strlen(text), length);
    const std::string copy(text, length);
    Crypto_Free(text, length);
    return copy;
}

// Writes two lowercase digits per byte, high half first: 0xa9 gives digits[10] and digits[9],
// "a9".
std::string Hex(const void* data, size_t length) {
    static constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (size_t i = 0; i < length; ++i) {
        const uint8_t byte = static_cast<const uint8_t*>(data)[i];
        text += {digits[byte >> 4], digits[byte & 15]};
    }
    return text;
}

TEST(Crypto, DigestsAndCodesAreThePublishedOnes) {
    // Holds the longest result, 32 bytes; the shorter ones use only its start.
    uint8_t digest[32];
    EXPECT_EQ(CryptoHash_Compute(CryptoHash_SHA1, "abc", 3, digest, 20), CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(Hex(digest, 20), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(CryptoHash_Compute(CryptoHash_SHA256, "abc", 3, digest, 32), CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(Hex(digest, 32), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    // The output size must fit the algorithm: 20 bytes, right for SHA-1 above, are refused for
    // SHA-256 rather than filled with a shortened digest.
    EXPECT_EQ(CryptoHash_Compute(CryptoHash_SHA256, "abc", 3, digest, 20),
              CRYPTO_ERROR_BAD_BUFFER_SIZE);

    // Init, Update and Final must run in this order on one state. The two updates are hashed as
    // one run of bytes, "diskabc".
    CryptoHashSHA1State state;
    CryptoHash_InitSHA1(&state);
    CryptoHash_UpdateSHA1(&state, "disk", 4);
    CryptoHash_UpdateSHA1(&state, "abc", 3);
    CryptoHash_FinalSHA1(&state, digest);
    EXPECT_EQ(Hex(digest, 8), "b02a98efc30cd0bc");

    // RFC 2202 and RFC 4231, test case 2.
    const struct {
        const char* name;
        size_t size;
        // Hex, so twice as long as size. The 16-byte code is the start of the 20-byte one.
        const char* code;
    } codes[] = {
        {"HMAC-SHA-1", 20, "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
        {"HMAC-SHA-1-128", 16, "effcdf6ae5eb2fa2d27416d5f184df9c"},
        {"HMAC-SHA-256", 32, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
    };
    for (const auto& c : codes) {
        const CryptoKeyedHash* hash;
        ASSERT_EQ(CryptoKeyedHash_FromString(c.name, &hash), CRYPTO_ERROR_SUCCESS);
        ASSERT_EQ(CryptoKeyedHash_GetOutputSize(hash), c.size);
        // The 28-byte message is split 16 and 12 to show that the code depends on the bytes and
        // not on where the pieces divide. The casts are needed because iovec holds a non-const
        // pointer.
        const iovec pieces[] = {{const_cast<char*>("what do ya want "), 16},
                                {const_cast<char*>("for nothing?"), 12}};
        EXPECT_EQ(CryptoKeyedHash_ComputeIov(hash, "Jefe", 4, pieces, 2, digest, c.size),
                  CRYPTO_ERROR_SUCCESS);
        EXPECT_EQ(Hex(digest, c.size), c.code);
    }
}

// Stored keys must stay readable, and sectors those of any other XTS implementation.
TEST(Crypto, StoredKeyGivesThePublishedSector) {
    // Vector 10 of IEEE 1619: 512 bytes as sector 0xff.
    static constexpr char stored[] =
        "AQNAJxgoGChFkEUjU2AodHE1JmJJd1ckcJNpmVlXSWaWdicxQVkmU1iXkyOEYmQzgyeVAohBlxaTmTdRBYIJdJRF"
        "kgmeD7J+IV7CyASQAdpSHNI=";
    CryptoKey* key;
    ASSERT_EQ(CryptoKey_Import(stored, strlen(stored), nullptr, &key), CRYPTO_ERROR_SUCCESS);
    const OwnedCryptoKey owner(key);
    // The form without a password has to be deterministic, as the text must come back character
    // for character.
    EXPECT_EQ(Export(key, nullptr), stored);

    const uint8_t iv[16] = {};
    const SectorContext context(CryptoSector_CipherCtxCreate(key, iv, sizeof iv));
    Sector sector;
    // The cast wraps at 256, so the bytes count from 0 to 255 twice.
    for (size_t i = 0; i < sector.size(); ++i) {
        sector[i] = static_cast<uint8_t>(i);
    }
    // Source and destination are the same buffer, so encryption must work in place.
    EXPECT_EQ(CryptoSector_Crypt(true, context.get(), 0xff, sector.data(), sector.data()),
              CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(Hex(sector.data(), 16), "1c3b3a102f770386e4836c99e370cf9b");
}

TEST(Crypto, KeysAreReadBackOnlyUnchangedAndWithTheirPassword) {
    for (const char* cipher : {"AES-128", "AES-256", "XTS-AES-256"}) {
        const OwnedCryptoKey key = GenerateKey(cipher);
        for (const char* password : {static_cast<const char*>(nullptr), "secret"}) {
            const std::string text = Export(key.get(), password);
            // Without blanks, quotes or backslashes, the text can be placed in a quoted string
            // unescaped.
            EXPECT_EQ(text.find_first_of(" \t\r\n\"\\"), std::string::npos);
            CryptoKey* imported;
            // The NUL may be counted.
            ASSERT_EQ(CryptoKey_Import(text.c_str(), text.size() + 1, password, &imported),
                      CRYPTO_ERROR_SUCCESS);
            EXPECT_EQ(KeyData(imported), KeyData(key.get()));
            EXPECT_EQ(CryptoKey_GetCipher(imported), CryptoKey_GetCipher(key.get()));
            // Freed here because the callback below stores its own results in the same variable.
            CryptoKey_Free(imported);
            ExpectEveryChangeRefused(text, [&](const std::string& changed) {
                const CryptoError error =
                    CryptoKey_Import(changed.data(), changed.size(), password, &imported);
                // Runs after refused imports too, so a failed import must leave a pointer that may
                // be freed. The null check further down tests this for a missing password.
                CryptoKey_Free(imported);
                return error != CRYPTO_ERROR_SUCCESS;
            });
        }
    }
    // The temporary key lives until the end of this statement, long enough for Export to read it.
    const std::string text = Export(GenerateKey("AES-256").get(), "secret");
    CryptoKey* imported;
    // The password differs only in the case of one letter.
    EXPECT_EQ(CryptoKey_Import(text.data(), text.size(), "Secret", &imported),
              CRYPTO_ERROR_BAD_PASSWORD);
    // A missing password has its own error, so a caller can tell it from a wrong one and ask for
    // it.
    EXPECT_EQ(CryptoKey_Import(text.data(), text.size(), nullptr, &imported),
              CRYPTO_ERROR_NEED_PASSWORD);
    EXPECT_EQ(imported, nullptr);

    // Equal halves, here all zeros, make no XTS key.
    static constexpr char zeros[] =
        "AQNAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"
        "AC1Qt/WjxtZ6x9e4ZH9E0BY=";
    EXPECT_EQ(CryptoKey_Import(zeros, strlen(zeros), nullptr, &imported), CRYPTO_ERROR_BAD_FORMAT);
}

TEST(Crypto, AuthenticatedDataOpensOnlyUnchanged) {
    const OwnedCryptoKey key = GenerateKey("XTS-AES-256");
    // Uses the same cipher as key, so only the key material differs.
    const OwnedCryptoKey other = GenerateKey("XTS-AES-256");
    const CryptoKeyedHash* hash = CryptoKeyedHash_HMAC_SHA1;
    // The lengths are 0, 10 and 70 bytes: nothing, less than one 16-byte AES block, and four
    // blocks with 6 bytes over.
    for (const std::string& plain :
         {std::string(), std::string("descriptor"), std::string(70, 'x')}) {
        uint8_t* data;
        size_t length;
        ASSERT_EQ(
            CryptoKey_EncryptWithMAC(key.get(), hash, plain.data(), plain.size(), &data, &length),
            CRYPTO_ERROR_SUCCESS);
        const std::string sealed(reinterpret_cast<char*>(data), length);
        Crypto_Free(data, length);
        // An empty string is found at position 0 of any text, so the search means something only
        // for the other two.
        EXPECT_TRUE(plain.empty() || sealed.find(plain) == std::string::npos);

        // Returns the error with the opened bytes, copied before their buffer is freed. The copy
        // is made after a refusal too, so data and length must then still match each other.
        const auto open = [&](const CryptoKey* with, const std::string& text) {
            const CryptoError error =
                CryptoKey_DecryptWithMAC(with, hash, text.data(), text.size(), &data, &length);
            const std::string opened(reinterpret_cast<char*>(data), length);
            Crypto_Free(data, length);
            return std::pair(error, opened);
        };
        EXPECT_EQ(open(key.get(), sealed), std::pair(CRYPTO_ERROR_SUCCESS, plain));
        // A wrong key gives the same error as a wrong password does on import.
        EXPECT_EQ(open(other.get(), sealed).first, CRYPTO_ERROR_BAD_PASSWORD);
        ExpectEveryChangeRefused(sealed, [&](const std::string& changed) {
            return open(key.get(), changed).first != CRYPTO_ERROR_SUCCESS;
        });
    }
}

TEST(Crypto, ChainedBlocksReverse) {
    for (const char* cipher : {"AES-128", "AES-256", "XTS-AES-256"}) {
        const OwnedCryptoKey key = GenerateKey(cipher);
        uint8_t* iv;
        size_t ivSize;
        ASSERT_EQ(CryptoCipher_CreateIV(CryptoKey_GetCipher(key.get()), 0, 0, &iv, &ivSize),
                  CRYPTO_ERROR_SUCCESS);
        // 4048 is 253 blocks of 16 bytes but no multiple of 512, so whole blocks are enough and
        // whole sectors aren't required.
        const std::string plain(4048, 'p');
        std::string text = plain;
        EXPECT_EQ(
            CryptoKey_CBCEncrypt(key.get(), iv, ivSize, text.data(), text.data(), text.size()),
            CRYPTO_ERROR_SUCCESS);
        // Both plain blocks are equal. Chaining mixes each block with the encrypted one before it,
        // so equal results would mean the blocks were encrypted independently.
        EXPECT_NE(text.substr(0, 16), text.substr(16, 16));
        // Needs the same IV as the encryption, so that call must have left iv unchanged.
        EXPECT_EQ(
            CryptoKey_CBCDecrypt(key.get(), iv, ivSize, text.data(), text.data(), text.size()),
            CRYPTO_ERROR_SUCCESS);
        EXPECT_EQ(text, plain);
        // One byte short of a block is refused, not padded.
        EXPECT_EQ(CryptoKey_CBCEncrypt(key.get(), iv, ivSize, text.data(), text.data(), 15),
                  CRYPTO_ERROR_BAD_BUFFER_SIZE);
        Crypto_Free(iv, ivSize);
    }
}

TEST(Crypto, ThreadsShareOneSectorContext) {
    for (const char* cipher : {"AES-128", "XTS-AES-256"}) {
        CryptoSectorCipherCtx* generated;
        ASSERT_EQ(CryptoSector_CipherCtxGenerate(cipher, &generated), CRYPTO_ERROR_SUCCESS);
        const SectorContext context(generated);
        const Sector zeros = {};
        Sector first, second;
        // The same zeros under two sector numbers must differ, which shows that the number enters
        // the encryption.
        CryptoSector_Crypt(true, generated, 1, zeros.data(), first.data());
        CryptoSector_Crypt(true, generated, 2, zeros.data(), second.data());
        EXPECT_NE(first, second) << cipher;

        std::vector<std::thread> threads;
        std::atomic<int> wrong = 0;
        for (int t = 0; t < 20; ++t) {
            // Each thread owns a reference of its own, moved in with the lambda. t is copied
            // because the loop changes it; the rest is captured by reference and outlives the
            // threads, which are joined below.
            threads.emplace_back(
                [&, t, reference = SectorContext(CryptoSector_CipherCtxGrab(generated))] {
                    for (uint64_t number = 0; number < 200; ++number) {
                        Sector plain, sector;
                        // Threads use different bytes for the same sector number, so state leaking
                        // between them would show. The largest fill, 19 + 199 = 218, still fits a
                        // byte.
                        plain.fill(static_cast<uint8_t>(t + number));
                        CryptoSector_Crypt(true, generated, number, plain.data(), sector.data());
                        CryptoSector_Crypt(false, generated, number, sector.data(), sector.data());
                        // Adds 1 for a mismatch. The counter is atomic because all threads add to
                        // it.
                        wrong += sector != plain;
                    }
                });
        }
        // Joining must come before the check, which needs the final count, and before the vector
        // is destroyed, since destroying a joinable thread ends the program.
        for (auto& thread : threads) {
            thread.join();
        }
        EXPECT_EQ(wrong, 0) << cipher;
    }
}

TEST(Crypto, AuthenticatedSectorsKnowTheirPlace) {
    CryptoSectorCipherCtx* generated;
    ASSERT_EQ(CryptoSector_CipherCtxGenerate("XTS-AES-256", &generated), CRYPTO_ERROR_SUCCESS);
    const SectorContext context(generated);
    const std::string plain = "compressed grain";
    std::string sealed = plain;
    // Encryption works in place and is told only the plain length, so the room for what it adds
    // must be there beforehand.
    sealed.resize(plain.size() + CryptoSector_CipherCtxExpansion(generated, plain.size()));
    ASSERT_EQ(CryptoSector_HMACEncrypt(generated, 128, "size", 4, sealed.data(), plain.size()),
              CRYPTO_ERROR_SUCCESS);

    // Takes the text by value because decryption overwrites it; each trial thus starts from intact
    // bytes.
    const auto open = [&](uint64_t number, const char* associated, std::string text) {
        return CryptoSector_HMACDecrypt(generated, number, associated, 4, text.data(),
                                        plain.size()) == CRYPTO_ERROR_SUCCESS
                   ? text.substr(0, plain.size())
                   : "refused";
    };
    EXPECT_EQ(open(128, "size", sealed), plain);
    // The sector number and the associated bytes must both match those given when sealing.
    EXPECT_EQ(open(256, "size", sealed), "refused");
    EXPECT_EQ(open(128, "SIZE", sealed), "refused");
    ExpectEveryChangeRefused(sealed, [&](const std::string& changed) {
        // The length isn't part of what is sealed: callers know it.
        return changed.size() < sealed.size() || open(128, "size", changed) == "refused";
    });
}

TEST(Crypto, DictionaryIsReadBackUnchanged) {
    CryptoDict* created;
    ASSERT_EQ(CryptoDict_Create(&created), CRYPTO_ERROR_SUCCESS);
    CryptoDict_Set(created, "name", "a \"quoted\" = text\n");
    // The length is given because the first byte is NUL, where a C string would end.
    CryptoDict_SetBase64(created, "bytes", "\0\xff", 2);
    CryptoDict_SetBase64(created, "nothing", "", 0);
    // Lies above 2147483647, so a detour through a signed 32-bit integer would spoil it.
    CryptoDict_SetUint32(created, "number", 4026531841u);
    CryptoDict_Set(created, "gone", "1");
    CryptoDict_Unset(created, "gone");
    // Stands in for checking the calls above one by one.
    EXPECT_FALSE(CryptoDict_HadSetError(created));
    char* exported;
    size_t length;
    ASSERT_EQ(CryptoDict_Export(created, 1, &exported, &length), CRYPTO_ERROR_SUCCESS);
    CryptoDict_Free(created);
    const std::string text(exported, length);
    Crypto_Free(exported, length);

    CryptoDict* imported;
    ASSERT_EQ(CryptoDict_CreateAndImport(text.data(), text.size(), &imported),
              CRYPTO_ERROR_SUCCESS);
    const char* value;
    EXPECT_EQ(CryptoDict_Get(imported, "name", &value), CRYPTO_ERROR_SUCCESS);
    EXPECT_STREQ(value, "a \"quoted\" = text\n");
    uint8_t* bytes;
    EXPECT_EQ(CryptoDict_GetBase64(imported, "bytes", &bytes, &length), CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(Hex(bytes, length), "00ff");
    Crypto_Free(bytes, length);
    // An empty value is present with length 0, unlike a missing name, which gives
    // CryptoDict_NotFound.
    EXPECT_EQ(CryptoDict_GetBase64(imported, "nothing", &bytes, &length), CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(length, 0u);
    Crypto_Free(bytes, length);
    uint32_t number;
    EXPECT_EQ(CryptoDict_GetUint32(imported, "number", &number), CRYPTO_ERROR_SUCCESS);
    EXPECT_EQ(number, 4026531841u);
    // The name exists but its text is no number, so the error is about format.
    EXPECT_EQ(CryptoDict_GetUint32(imported, "name", &number), CRYPTO_ERROR_BAD_FORMAT);
    EXPECT_EQ(CryptoDict_Get(imported, "gone", &value), CryptoDict_NotFound);
    // The failed lookup must clear the pointer left by the earlier one.
    EXPECT_EQ(value, nullptr);
    CryptoDict_Free(imported);

    ExpectEveryChangeRefused(text, [&](const std::string& changed) {
        const CryptoError error =
            CryptoDict_CreateAndImport(changed.data(), changed.size(), &imported);
        CryptoDict_Free(imported);
        return error != CRYPTO_ERROR_SUCCESS;
    });
}

}  // namespace
