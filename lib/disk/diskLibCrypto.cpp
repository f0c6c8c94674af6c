#include "disk/diskLibCrypto.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>

#include "base/util.h"
#include "base/verify.h"
#include "object/keySafe.h"
#include "object/keySafeUserRing.h"
#include "platform/crypto.h"
#include "platform/cryptoDict.h"
#include "platform/cryptoSector.h"
#include "platform/log.h"

struct DiskLibDataKeys {
    struct Key {
        uint32_t id;
        CryptoSectorCipherCtx* context;
    };
    std::deque<Key> keys;  // the newest first
};

namespace {

constexpr uint32_t exportForm = 1;

struct DictDeleter {
    void operator()(CryptoDict* dictionary) const {
        CryptoDict_Free(dictionary);
    }
};
using OwnedDict = std::unique_ptr<CryptoDict, DictDeleter>;

// Bytes of the crypto functions, wiped when they go.
struct SecretBytes {
    uint8_t* data = nullptr;
    size_t length = 0;
    SecretBytes() = default;
    ~SecretBytes() {
        Crypto_Free(data, length);
    }
    SecretBytes(const SecretBytes&) = delete;
    SecretBytes& operator=(const SecretBytes&) = delete;
};

struct SecretText {
    char* text = nullptr;
    size_t length = 0;
    SecretText() = default;
    ~SecretText() {
        Crypto_Free(text, length);
    }
    SecretText(const SecretText&) = delete;
    SecretText& operator=(const SecretText&) = delete;
};

struct EntryName {
    char text[64];
    EntryName(size_t number, const char* field) {
        snprintf(text, sizeof text, "dataKey%zu.%s", number, field);
    }
};

DiskLibError Fail(const char* operation, uint32_t code, uint32_t error) {
    Log("DISKLIB-DL-ENCRYPT: %s failed with %d.\n", operation, error);
    return DiskLib_MakeError(code, error);
}

CryptoError AddToDict(CryptoDict* dictionary, size_t number, const DiskLibDataKeys::Key& key) {
    char id[9];
    snprintf(id, sizeof id, "%08x", key.id);
    CryptoDict_Set(dictionary, EntryName(number, "keyID").text, id);
    SecretText text;
    const CryptoError error = CryptoKey_Export(CryptoSector_CipherCtxGetKey(key.context), nullptr,
                                               &text.text, &text.length);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    CryptoDict_Set(dictionary, EntryName(number, "key").text, text.text);
    CryptoDict_SetBase64(dictionary, EntryName(number, "iv").text,
                         CryptoSector_CipherCtxGetIV(key.context),
                         CryptoSector_CipherCtxGetIVSize(key.context));
    return CRYPTO_ERROR_SUCCESS;
}

// A damaged key is left out; FALSE when there is no further one.
bool ImportOne(const CryptoDict* dictionary, size_t number, DiskLibDataKeys* keys,
               uint32_t* count) {
    const char* idText = nullptr;
    uint32_t id = 0;
    if (CryptoDict_Get(dictionary, EntryName(number, "keyID").text, &idText) !=
            CRYPTO_ERROR_SUCCESS ||
        sscanf(idText, "%8x", &id) != 1) {
        return false;
    }
    const char* keyText = nullptr;
    CryptoKey* keyRecord = nullptr;
    if (CryptoDict_Get(dictionary, EntryName(number, "key").text, &keyText) !=
            CRYPTO_ERROR_SUCCESS ||
        CryptoKey_Import(keyText, strlen(keyText), nullptr, &keyRecord) != CRYPTO_ERROR_SUCCESS) {
        return true;
    }
    const OwnedCryptoKey key(keyRecord);
    SecretBytes iv;
    if (CryptoDict_GetBase64(dictionary, EntryName(number, "iv").text, &iv.data, &iv.length) !=
        CRYPTO_ERROR_SUCCESS) {
        return true;
    }
    CryptoSectorCipherCtx* context = CryptoSector_CipherCtxCreate(key.get(), iv.data, iv.length);
    if (context != nullptr) {
        DiskLibDataKeysAdd(keys, id, context);
        CryptoSector_CipherCtxRelease(context);
        ++*count;
    }
    return true;
}

}  // namespace

// --- How to encrypt a new disk

DiskLibCryptoCreateParam* DiskLibCryptoCreateParam_Create(uint32_t mode) {
    auto* param = static_cast<DiskLibCryptoCreateParam*>(
        UtilSafeCalloc0(1, sizeof(DiskLibCryptoCreateParam)));
    param->mode = mode;
    return param;
}

void DiskLibCryptoCreateParam_SetUserRing(DiskLibCryptoCreateParam* param, KeySafeUserRing* ring) {
    param->userRing = ring;
}

KeySafeUserRing* DiskLibCryptoCreateParam_GetUserRing(const DiskLibCryptoCreateParam* param) {
    return param->userRing;
}

DiskLibError DiskLibCryptoCreateParam_SetCipher(DiskLibCryptoCreateParam* param,
                                                const char* cipherName) {
    if (param == nullptr || cipherName == nullptr) {
        return DISKLIB_INVAL;
    }
    const CryptoError error = CryptoCipher_FromString(cipherName, &param->cipher);
    return error == CRYPTO_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                         : DiskLib_MakeError(DISKLIB_CRYPTO, error);
}

DiskLibError DiskLibCryptoCreateParam_SetCipherFromCipher(DiskLibCryptoCreateParam* param,
                                                          const CryptoCipher* cipher) {
    if (param == nullptr || cipher == nullptr) {
        return DISKLIB_INVAL;
    }
    param->cipher = cipher;
    return DISKLIB_SUCCESS;
}

void DiskLibCryptoCreateParam_Destroy(DiskLibCryptoCreateParam* param) {
    if (param != nullptr) {
        DiskLibDataKeysDestroy(param->dataKeys);
        free(param);
    }
}

// --- Data keys

DiskLibDataKeys* DiskLibDataKeysCreate() {
    return new DiskLibDataKeys();
}

void DiskLibDataKeysDestroy(DiskLibDataKeys* keys) {
    if (keys == nullptr) {
        return;
    }
    const int savedError = errno;
    for (const DiskLibDataKeys::Key& key : keys->keys) {
        CryptoSector_CipherCtxRelease(key.context);
    }
    delete keys;
    errno = savedError;
}

static std::deque<DiskLibDataKeys::Key>::iterator Find(DiskLibDataKeys* keys, uint32_t keyID) {
    return std::find_if(keys->keys.begin(), keys->keys.end(),
                        [&](const DiskLibDataKeys::Key& key) { return key.id == keyID; });
}

void DiskLibDataKeysAdd(DiskLibDataKeys* keys, uint32_t keyID, CryptoSectorCipherCtx* context) {
    if (Find(keys, keyID) == keys->keys.end()) {
        keys->keys.push_front({keyID, CryptoSector_CipherCtxGrab(context)});
    }
}

void DiskLibDataKeysRemove(DiskLibDataKeys* keys, uint32_t keyID) {
    const auto place = Find(keys, keyID);
    if (place != keys->keys.end()) {
        CryptoSector_CipherCtxRelease(place->context);
        keys->keys.erase(place);
    }
}

CryptoSectorCipherCtx* DiskLibDataKeysGetCipherCtx(const DiskLibDataKeys* keys, uint32_t keyID) {
    const auto place = Find(const_cast<DiskLibDataKeys*>(keys), keyID);
    return place != keys->keys.end() ? CryptoSector_CipherCtxGrab(place->context) : nullptr;
}

uint32_t DiskLibDataKeysImport(DiskLibDataKeys* keys, const char* text, size_t length) {
    CryptoDict* dictionary = nullptr;
    if (CryptoDict_CreateAndImport(text, length, &dictionary) != CRYPTO_ERROR_SUCCESS) {
        return 0;
    }
    const OwnedDict owned(dictionary);
    uint32_t count = 0;
    for (size_t number = 1; ImportOne(dictionary, number, keys, &count);) {
        number++;
    }
    return count;
}

// --- Key safes

DiskLibError DiskLibExportEncryptionKeys(const KeySafeUserRing* ring, const DiskLibDataKeys* keys,
                                         KeySafe** keySafe) {
    *keySafe = nullptr;
    if (ring == nullptr || KeySafeUserRing_IsEmpty(ring)) {
        return DISKLIB_NOKEY;
    }
    CryptoDict* dictionary = nullptr;
    CryptoError error = CryptoDict_Create(&dictionary);
    const OwnedDict owned(dictionary);
    for (size_t i = 0; i < keys->keys.size() && error == CRYPTO_ERROR_SUCCESS; i++) {
        error = AddToDict(dictionary, i + 1, keys->keys[i]);
    }
    SecretText text;
    if (error == CRYPTO_ERROR_SUCCESS && CryptoDict_HadSetError(dictionary)) {
        error = CRYPTO_ERROR_NO_MEMORY;
    }
    if (error == CRYPTO_ERROR_SUCCESS) {
        error = CryptoDict_Export(dictionary, exportForm, &text.text, &text.length);
    }
    if (error != CRYPTO_ERROR_SUCCESS) {
        return DiskLib_MakeError(DISKLIB_CRYPTO, error);
    }
    const KeySafeError keyError = KeySafe_Create(ring, text.text, text.length, keySafe);
    return keyError == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                             : DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
}

DiskLibError DiskLibNewKeySafeFromUserRing(const KeySafeUserRing* ring, KeySafe** keySafe) {
    *keySafe = nullptr;
    const CryptoCipher* cipher = nullptr;
    KeySafeError error = KeySafeUserRing_GetAppropriateCipher(ring, &cipher);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return Fail("KeySafeUserRing_GetAppropriateCipher", DISKLIB_KEYSAFE, error);
    }
    CryptoKey* generated = nullptr;
    const CryptoError cryptoError = CryptoKey_Generate(cipher, &generated);
    if (cryptoError != CRYPTO_ERROR_SUCCESS) {
        return Fail("CryptoCipher_Generate", DISKLIB_CRYPTO, cryptoError);
    }
    const OwnedCryptoKey key(generated);
    error = KeySafe_Seal(const_cast<KeySafeUserRing*>(ring), &generated, keySafe, nullptr, nullptr);
    return error == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                          : Fail("KeySafe_Seal", DISKLIB_KEYSAFE, error);
}

DiskLibError DiskLibUnlockKeySafe(KeySafe* keySafe, const KeySafeUserRing* ring,
                                  DiskLibDataKeys* keys) {
    const KeySafeError error = KeySafe_Unlock(nullptr, keySafe, ring);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    const uint8_t* data = nullptr;
    size_t length = 0;
    if (KeySafe_GetData(keySafe, &data, &length) != KEYSAFE_ERROR_SUCCESS ||
        DiskLibDataKeysImport(keys, reinterpret_cast<const char*>(data), length) == 0) {
        Log("DISKLIB-DL-ENCRYPT: %s: No keys successfully imported.\n", __func__);
    }
    KeySafe_Lock(keySafe);
    return DISKLIB_SUCCESS;
}

namespace {

// The dictionary in an unlocked safe with one entry changed, as text.
DiskLibError ChangeEntry(const KeySafe* source, const char* entry, const char* value,
                         SecretText* text) {
    const uint8_t* data = nullptr;
    size_t length = 0;
    const KeySafeError keyError = KeySafe_GetData(source, &data, &length);
    if (keyError != KEYSAFE_ERROR_SUCCESS) {
        return Fail("KeySafe_GetData", DISKLIB_KEYSAFE, keyError);
    }
    CryptoDict* dictionary = nullptr;
    CryptoError error = CryptoDict_CreateAndImport(data, length, &dictionary);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return Fail("CryptoDict_CreateAndImport", DISKLIB_CRYPTO, error);
    }
    const OwnedDict owned(dictionary);
    error = value != nullptr ? CryptoDict_Set(dictionary, entry, value)
                             : CryptoDict_Unset(dictionary, entry);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return Fail("CryptoDict_Set/Unset", DISKLIB_CRYPTO, error);
    }
    error = CryptoDict_Export(dictionary, exportForm, &text->text, &text->length);
    return error == CRYPTO_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                         : Fail("CryptoDict_Export", DISKLIB_CRYPTO, error);
}

}  // namespace

DiskLibError DiskLibKeySafeCreateFromKeySafe(const KeySafe* source, const char* entry,
                                             const char* value, KeySafe** keySafe) {
    *keySafe = nullptr;
    KeySafe* copy = nullptr;
    KeySafeError error = KeySafe_Clone(source, &copy);
    const OwnedKeySafe owned(copy);
    if (error == KEYSAFE_ERROR_SUCCESS) {
        error = KeySafe_Unlock(nullptr, copy, nullptr);
    }
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return Fail("KeySafe_Unlock", DISKLIB_KEYSAFE, error);
    }
    SecretText text;
    const DiskLibError changeError = ChangeEntry(copy, entry, value, &text);
    if (!DiskLibOk(changeError)) {
        return changeError;
    }
    KeySafeUserRing* ringRecord = nullptr;
    error = KeySafe_RegenerateUserRing(copy, nullptr, &ringRecord);
    const OwnedKeySafeUserRing ring(ringRecord);
    if (error == KEYSAFE_ERROR_SUCCESS) {
        error = KeySafe_Create(ringRecord, text.text, text.length, keySafe);
    }
    return error == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                          : Fail("KeySafe_Create", DISKLIB_KEYSAFE, error);
}

bool DiskLibEntryImport(const char* text, size_t length, const char* entry, char** value) {
    CryptoDict* dictionary = nullptr;
    if (CryptoDict_CreateAndImport(text, length, &dictionary) != CRYPTO_ERROR_SUCCESS) {
        return false;
    }
    const OwnedDict owned(dictionary);
    const char* found = nullptr;
    if (CryptoDict_Get(dictionary, entry, &found) != CRYPTO_ERROR_SUCCESS) {
        return false;
    }
    *value = UtilSafeStrdup0(found);
    return true;
}
