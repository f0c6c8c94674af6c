// Keys and ciphers of encrypted disks.
#include "base/owned.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibKeysInt.h"
#include "object/keySafe.h"
#include "object/keySafeUserRing.h"
#include "platform/cryptoSector.h"

namespace {

// The caller passes its own __func__, so the log names the public function that was refused rather
// than this helper.
bool IsValid(const char* operation, DiskLibHandle handle) {
    if (DiskLibHandleIsValid(handle)) {
        return true;
    }
    Log("DISKLIB-LIB_MISC   : %s: Invalid handle.\n", operation);
    return false;
}

}  // namespace

DiskLibError DiskLib_GetKeySafe(DiskLibHandle handle, KeySafe** keySafe) {
    if (!IsValid(__func__, handle)) {
        return DISKLIB_INVAL;
    }
    // The handle check has to come first, because this line already reads through handle->chain.
    const DiskLibError error = DiskLinkGetKeySafe(handle->chain->links, keySafe);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get keysafe: %s", DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError DiskLib_SetEncryptionKey(DiskLibHandle handle, const char* keySafeText,
                                      uint32_t keyID) {
    if (!IsValid(__func__, handle)) {
        return DISKLIB_INVAL;
    }
    // The pointer is tested before its first character is read, and an empty text is refused just
    // like a null one.
    if (keySafeText == nullptr || *keySafeText == '\0') {
        MISC_LOG(logError, "Invalid keySafe.");
        return DISKLIB_INVAL;
    }
    // Key ID 0 can't be set through here; it is refused before the disk is touched.
    if (keyID == 0) {
        MISC_LOG(logError, "Invalid keyId %u.", keyID);
        return DISKLIB_INVAL;
    }
    const DiskLibError error = DiskLinkSetEncryptionKey(handle->chain->links, keySafeText, keyID);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to set keySafe and keyId: %s", DiskLib_Err2String(error));
    }
    return error;
}

// The configured cipher name alone decides the result, so two different rings get the same cipher.
DiskLibError DiskLibGetAppropriateCipher(const KeySafeUserRing*, const CryptoCipher** cipher) {
    const CryptoError error = CryptoCipher_FromString(diskLibMiscOptions.cipherName, cipher);
    if (error != CRYPTO_ERROR_SUCCESS) {
        MISC_LOG(logError, "Failed to get default crypto cipher: %s", CryptoError_ToString(error));
        return DiskLib_MakeError(DISKLIB_CRYPTO, error);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibCreateUserRingFromCipherCtx(const CryptoSectorCipherCtx* context,
                                                KeySafeUserRing** result) {
    KeySafeUserRing* record = nullptr;
    KeySafeError error = KeySafeUserRing_Create(&record);
    // The ring takes the record before any error is looked at, so a failure to add the key frees
    // the half-made ring on return. Only release() at the end passes it to the caller, who then
    // has to destroy it.
    OwnedKeySafeUserRing ring(record);
    // The key is added only to a ring that was really created; a failed creation keeps its error
    // and falls through to the one check below.
    if (error == KEYSAFE_ERROR_SUCCESS) {
        error = KeySafeUserRing_AddKey(record, CryptoSector_CipherCtxGetKey(context));
    }
    if (error != KEYSAFE_ERROR_SUCCESS) {
        MISC_LOG(logError, "Failed to add key to new user ring: %s", KeySafeError_ToString(error));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    *result = ring.release();
    return DISKLIB_SUCCESS;
}

// The ring is fetched through the crypto parameters, so it has to be destroyed before they are.
// Clearing param->crypto makes a second call do nothing, and a null param is accepted too.
DiskLibError DiskLib_CleanupCryptoCreateParams(DiskLibCreateParam* param) {
    if (param != nullptr && param->crypto != nullptr) {
        KeySafeUserRing_Destroy(DiskLibCryptoCreateParam_GetUserRing(param->crypto));
        DiskLibCryptoCreateParam_Destroy(param->crypto);
        param->crypto = nullptr;
    }
    return DISKLIB_SUCCESS;
}

// A disk without a key safe is no error: the call succeeds with a null text and leaves *keyID as
// it was. If the key safe can't be fetched at all, neither output is written.
DiskLibError DiskLib_GetEncryptionKey(DiskLibHandle handle, char** keySafeText, uint32_t* keyID) {
    KeySafe* record = nullptr;
    const DiskLibError error = DiskLib_GetKeySafe(handle, &record);
    const OwnedKeySafe keySafe(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    *keySafeText = nullptr;
    if (keySafe == nullptr) {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    size_t length = 0;
    const KeySafeError keyError = KeySafe_Export(keySafe.get(), &text, &length);
    // The exported text stays owned here until the key ID is known as well. If that query fails
    // the text is freed and *keySafeText stays null, so the caller never gets a key safe together
    // with an error.
    Owned<char> exported(text);
    if (keyError != KEYSAFE_ERROR_SUCCESS) {
        return DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
    }
    // This is also where a null keyID is refused, with DISKLIB_INVAL.
    const DiskLibError infoError = DiskLib_GetKeyID(handle, keyID);
    if (!DiskLibOk(infoError)) {
        return infoError;
    }
    *keySafeText = exported.release();
    return DISKLIB_SUCCESS;
}
