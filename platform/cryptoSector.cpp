#include "platform/cryptoSector.h"

#include <string.h>

#include <array>
#include <atomic>

#include "base/threadSlots.h"
#include "platform/crypto.h"
#include "platform/cryptoHash.h"
#include "platform/cryptoKeyInt.h"

namespace {

// What one thread needs to run one sector through the cipher. OpenSSL's contexts can't be shared,
// and preparing them takes longer than a sector.
struct SectorCipher {
    CipherContext data;
    CipherContext vector;  // only where the mode needs a vector that nobody can foretell
};

// Prepared ciphers that no thread is using at the moment.
class SectorCipherPool {
public:
    ~SectorCipherPool() {
        for (auto& slot : mSlots) {
            delete slot.cipher.load(std::memory_order_relaxed);
        }
    }

    std::unique_ptr<SectorCipher> Take() {
        for (size_t i = 0; i < slotCount; ++i) {
            auto& slot = SlotOfThread(i);
            if (slot.load(std::memory_order_relaxed) != nullptr) {
                if (SectorCipher* cipher = slot.exchange(nullptr, std::memory_order_acquire)) {
                    return std::unique_ptr<SectorCipher>(cipher);
                }
            }
        }
        return nullptr;
    }

    // Frees the cipher when all slots are taken.
    void Return(std::unique_ptr<SectorCipher> cipher) {
        for (size_t i = 0; i < slotCount; ++i) {
            SectorCipher* empty = nullptr;
            if (SlotOfThread(i).compare_exchange_strong(
                    empty, cipher.get(), std::memory_order_release, std::memory_order_relaxed)) {
                cipher.release();
                return;
            }
        }
    }

private:
    static constexpr size_t slotCount = threadSlotCount;

    struct alignas(64) Slot {
        std::atomic<SectorCipher*> cipher{nullptr};
    };

    // Each thread begins at a slot of its own, so that threads seldom meet.
    std::atomic<SectorCipher*>& SlotOfThread(size_t i) {
        return mSlots[(ThreadSlotNumber() + i) % slotCount].cipher;
    }

    std::array<Slot, slotCount> mSlots;
};

}  // namespace

struct CryptoSectorCipherCtx {
    std::atomic<uint32_t> references{1};
    OwnedCryptoKey key;
    uint8_t iv[aesBlockSize];
    uint8_t vectorKey[32];  // see SectorCipher::vector
    SealKeys sealKeys;
    mutable SectorCipherPool encrypting;
    mutable SectorCipherPool decrypting;

    ~CryptoSectorCipherCtx() {
        OPENSSL_cleanse(vectorKey, sizeof vectorKey);
    }

    std::unique_ptr<SectorCipher> NewSectorCipher(bool encrypt) const {
        auto cipher = std::make_unique<SectorCipher>();
        const CipherMode mode = key->cipher->sectors;
        cipher->data = NewCipherContext(mode, key->data, nullptr, encrypt);
        if (mode != CipherMode::Xts256) {
            cipher->vector = NewCipherContext(CipherMode::Ecb256, vectorKey, nullptr, true);
        }
        return cipher->data && (cipher->vector || mode == CipherMode::Xts256) ? std::move(cipher)
                                                                              : nullptr;
    }
};

CryptoError CryptoSector_CipherCtxGenerate(const char* cipherName,
                                           CryptoSectorCipherCtx** context) {
    *context = nullptr;
    const CryptoCipher* cipher;
    CryptoError error = CryptoCipher_FromString(cipherName, &cipher);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    CryptoKey* key;
    error = CryptoKey_Generate(cipher, &key);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    const OwnedCryptoKey owner(key);
    uint8_t* iv;
    size_t ivSize;
    error = CryptoCipher_CreateIV(cipher, 0, 0, &iv, &ivSize);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    *context = CryptoSector_CipherCtxCreate(key, iv, ivSize);
    Crypto_Free(iv, ivSize);
    return *context == nullptr ? CRYPTO_ERROR_FAILED : CRYPTO_ERROR_SUCCESS;
}

CryptoSectorCipherCtx* CryptoSector_CipherCtxCreate(const CryptoKey* key, const uint8_t* iv,
                                                    size_t ivSize) {
    if (key == nullptr || ivSize != aesBlockSize) {
        return nullptr;
    }
    auto context = std::make_unique<CryptoSectorCipherCtx>();
    context->key.reset(CryptoKey_Clone(key));
    memcpy(context->iv, iv, ivSize);
    const size_t keySize = key->cipher->keySize;
    if (!context->key || !context->sealKeys.Derive(key->data, keySize) ||
        CryptoHash_Compute(CryptoHash_SHA256, key->data, keySize, context->vectorKey,
                           sizeof context->vectorKey) != CRYPTO_ERROR_SUCCESS) {
        return nullptr;
    }
    return context.release();
}

CryptoSectorCipherCtx* CryptoSector_CipherCtxGrab(CryptoSectorCipherCtx* context) {
    if (context != nullptr) {
        context->references.fetch_add(1, std::memory_order_relaxed);
    }
    return context;
}

void CryptoSector_CipherCtxRelease(CryptoSectorCipherCtx* context) {
    if (context != nullptr && context->references.fetch_sub(1, std::memory_order_acq_rel) == 1) {
        delete context;
    }
}

const CryptoKey* CryptoSector_CipherCtxGetKey(const CryptoSectorCipherCtx* context) {
    return context->key.get();
}

const CryptoCipher* CryptoSector_CipherCtxGetCipher(const CryptoSectorCipherCtx* context) {
    return context->key->cipher;
}

const uint8_t* CryptoSector_CipherCtxGetIV(const CryptoSectorCipherCtx* context) {
    return context->iv;
}

size_t CryptoSector_CipherCtxGetIVSize(const CryptoSectorCipherCtx* context) {
    return sizeof context->iv;
}

CryptoError CryptoSector_Crypt(bool encrypt, const CryptoSectorCipherCtx* context,
                               uint64_t sectorNumber, const void* input, void* output) {
    return CryptoSector_CryptMany(encrypt, context, sectorNumber, 1, input, output);
}

CryptoError CryptoSector_CryptMany(bool encrypt, const CryptoSectorCipherCtx* context,
                                   uint64_t firstSector, uint64_t count, const void* input,
                                   void* output) {
    SectorCipherPool& pool = encrypt ? context->encrypting : context->decrypting;
    std::unique_ptr<SectorCipher> cipher = pool.Take();
    if (!cipher && !(cipher = context->NewSectorCipher(encrypt))) {
        return CRYPTO_ERROR_FAILED;
    }

    const auto* from = static_cast<const uint8_t*>(input);
    auto* to = static_cast<uint8_t*>(output);
    for (uint64_t sector = firstSector; sector < firstSector + count; ++sector) {
        // With a vector of zeros, the sector number in little-endian order.
        uint8_t iv[aesBlockSize];
        memcpy(iv, context->iv, sizeof iv);
        for (size_t i = 0; i < sizeof sector; ++i) {
            iv[i] ^= static_cast<uint8_t>(sector >> (8 * i));
        }
        if ((cipher->vector && !RunCipher(cipher->vector.get(), iv, iv, sizeof iv)) ||
            EVP_CipherInit_ex2(cipher->data.get(), nullptr, nullptr, iv, -1, nullptr) != 1 ||
            !RunCipher(cipher->data.get(), from, to, cryptoSectorSize)) {
            return CRYPTO_ERROR_FAILED;
        }
        from += cryptoSectorSize;
        to += cryptoSectorSize;
    }
    pool.Return(std::move(cipher));
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoSector_HMACEncrypt(const CryptoSectorCipherCtx* context, uint64_t sectorNumber,
                                     const void* associated, size_t associatedLength, void* data,
                                     size_t length) {
    return context->sealKeys.Seal(DefaultKeyedHash(), sectorNumber,
                                  {const_cast<void*>(associated), associatedLength}, data, length);
}

CryptoError CryptoSector_HMACDecrypt(const CryptoSectorCipherCtx* context, uint64_t sectorNumber,
                                     const void* associated, size_t associatedLength, void* data,
                                     size_t length) {
    return context->sealKeys.Open(DefaultKeyedHash(), sectorNumber,
                                  {const_cast<void*>(associated), associatedLength}, data, length);
}

size_t CryptoSector_CipherCtxExpansion(const CryptoSectorCipherCtx*, size_t) {
    return SealExpansion(DefaultKeyedHash());
}

size_t CryptoSector_CipherCtxMaxExpansion(const CryptoSectorCipherCtx*) {
    return SealExpansion(DefaultKeyedHash());
}
