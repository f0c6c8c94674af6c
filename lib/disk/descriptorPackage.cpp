// Encrypted descriptors: a package of three pieces, each with its length in front. First what may
// be read without a key, then the key safe, then the encrypted text.
#include <cstring>

#include "base/owned.h"
#include "base/unicode.h"
#include "disk/descriptorTextInt.h"
#include "object/keySafe.h"
#include "platform/crypto.h"
#include "platform/cryptoKey.h"
#include "platform/cryptoKeyedHash.h"

namespace {

// Packs a descriptor's text into an encrypted package and takes such a package apart again.
// AppendPiece and TakePiece mirror each other, and DescriptorFileEncrypt writes the pieces in the
// very order in which DescriptorReadPackage takes them, so a change to one side needs the same
// change to the other. The key for the text is the data inside the key safe, which
// DescriptorGetKeyFromKeySafe turns into a usable key. Reading a package stops at the still
// encrypted text and leaves decryption to the caller.
void AppendPiece(std::string* package, const void* data, size_t length) {
    // Four bytes in the machine's own byte order: 5 bytes of data make a piece of 9.
    const uint32_t size = static_cast<uint32_t>(length);
    package->append(reinterpret_cast<const char*>(&size), sizeof size);
    package->append(static_cast<const char*>(data), length);
}

// Takes the next piece off the package; FALSE when it isn't there whole.
bool TakePiece(std::string_view* package, std::string_view* piece) {
    uint32_t size = 0;
    if (package->size() < sizeof size) {
        return false;
    }
    // Copied, since a length that follows a piece of odd size isn't aligned.
    memcpy(&size, package->data(), sizeof size);
    package->remove_prefix(sizeof size);
    // Compared with what is left behind the length itself. After this failure the length is
    // already taken off, so the package can't be used further.
    if (size > package->size()) {
        return false;
    }
    *piece = package->substr(0, size);
    package->remove_prefix(size);
    return true;
}

}  // namespace

DiskLibError DescriptorReadPackage(ObjHandle handle, uint64_t offset, uint64_t size,
                                   KeySafe** keySafe, std::string* data) {
    // Checked before the buffer is made, since any file may be tried as a package and its size
    // would be allocated whole.
    if (size > descriptorPackageLimit) {
        DESCRIPTOR_LOG(logDetail, "Descriptor size above max: %lu.", size);
        return DISKLIB_NOTENCDESC;
    }
    std::string buffer(size, '\0');
    const ObjLibError readError = ObjLib_Pread(handle, buffer.data(), size, offset);
    if (readError != OBJLIB_SUCCESS) {
        DESCRIPTOR_LOG(logError, "Failed to read: %s", ObjLib_Err2String(readError));
        return DiskLib_MakeErrorFromObj(readError);
    }
    std::string_view package = buffer;
    std::string_view info;
    std::string_view keys;
    std::string_view text;
    // The text is looked for only when it is wanted, so a test without `data` passes even if the
    // third piece is cut short.
    if (!TakePiece(&package, &info) || info.size() != sizeof(DescriptorNoIOInfo) ||
        !TakePiece(&package, &keys) || (data != nullptr && !TakePiece(&package, &text))) {
        return DISKLIB_NEEDSREPAIR;
    }
    if (keySafe != nullptr) {
        const KeySafeError error = KeySafe_Import(keys.data(), keys.size(), keySafe);
        if (error != KEYSAFE_ERROR_SUCCESS) {
            DESCRIPTOR_LOG(logError, "Failed to import key safe.");
            return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
        }
    }
    // A copy, because the pieces are views into the buffer that ends with this call.
    if (data != nullptr) {
        *data = text;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorGetKeyFromKeySafe(const KeySafe* keySafe, CryptoKey** key) {
    const uint8_t* data = nullptr;
    size_t length = 0;
    const KeySafeError error = KeySafe_GetData(keySafe, &data, &length);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        DESCRIPTOR_LOG(logError, "Failed to get key safe data.");
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    // On success the caller owns the key and has to free it.
    const CryptoError importError = CryptoKey_Import(data, length, nullptr, key);
    if (importError != CRYPTO_ERROR_SUCCESS) {
        DESCRIPTOR_LOG(logError, "Failed to import crypto key.");
        return DiskLib_MakeError(DISKLIB_CRYPTO, importError);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorFileEncrypt(std::string_view text, const DescriptorNoIOInfo& info,
                                   const KeySafe* keySafe, std::string* package) {
    CryptoKey* keyText = nullptr;
    const DiskLibError error = DescriptorGetKeyFromKeySafe(keySafe, &keyText);
    const OwnedCryptoKey key(keyText);
    if (!DiskLibOk(error)) {
        return error;
    }
    uint8_t* encrypted = nullptr;
    size_t length = 0;
    const CryptoError cryptoError = CryptoKey_EncryptWithMAC(
        key.get(), CryptoKeyedHash_HMAC_SHA1, text.data(), text.size(), &encrypted, &length);
    if (cryptoError != CRYPTO_ERROR_SUCCESS) {
        DESCRIPTOR_LOG(logError, "CryptoKey_EncryptWithMAC failed.");
        return DiskLib_MakeError(DISKLIB_CRYPTO, cryptoError);
    }
    char* exported = nullptr;
    size_t exportedLength = 0;
    const KeySafeError keyError = KeySafe_Export(keySafe, &exported, &exportedLength);
    const Owned<char> keys(exported);
    // The package is replaced only once all three pieces are at hand, so a failure leaves its old
    // content.
    if (keyError == KEYSAFE_ERROR_SUCCESS) {
        package->clear();
        AppendPiece(package, &info, sizeof info);
        AppendPiece(package, exported, exportedLength);
        AppendPiece(package, encrypted, length);
    } else {
        DESCRIPTOR_LOG(logError, "Failed to export key safe.");
    }
    // Reached whether or not the export worked, so the encrypted text is freed in both cases.
    Crypto_Free(encrypted, length);
    return DiskLib_MakeError(keyError == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS : DISKLIB_KEYSAFE,
                             keyError);
}
