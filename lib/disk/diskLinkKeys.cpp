// The keys that a link's data and its descriptor are encrypted with.
#include <cstring>

#include "disk/descriptorInt.h"
#include "disk/diskLinkLockInt.h"
#include "object/keySafe.h"

namespace {

// Guards the two functions that replace the key safe of the data. Both call it before they take
// the lock. Only OPEN_RDONLY counts here, whereas DiskLinkIsWritable also turns down OPEN_NOIO.
DiskLibError CheckKeyWritable(const DiskLink* link, const char* operation) {
    if ((link->openFlags & OPEN_RDONLY) == 0) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LINK  : %s: Cannot apply to read-only disk.\n", operation);
    return DISKLIB_RDONLY;
}

// Puts a new key safe of the data keys into the descriptor, or the old one back when that can't be
// written.
DiskLibError ReplaceKeySafe(DiskLink* link, OwnedKeySafe keySafe, uint32_t keyID) {
    // The caller holds the link's lock, because the safe, its key ID and the changed mark have to
    // move together.
    Descriptor* descriptor = link->descriptor;
    OwnedKeySafe old(descriptor->keySafe);
    const uint32_t oldID = descriptor->keyID;
    descriptor->keySafe = keySafe.release();
    descriptor->keyID = keyID;
    descriptor->changed = true;
    const DiskLibError error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        // The safe that failed goes back into the parameter, which frees it on return. The old one
        // has to leave `old`, or it would be freed while the descriptor still points to it.
        keySafe.reset(descriptor->keySafe);
        descriptor->keySafe = old.release();
        descriptor->keyID = oldID;
    }
    return error;
}

}  // namespace

// Success with NULL in the result means that the disk is not encrypted. Otherwise the caller gets
// a clone, so a later change of the descriptor's own safe doesn't affect it.
DiskLibError DiskLinkGetKeySafe(DiskLink* link, KeySafe** keySafe) {
    const DiskLinkLock lock(link);
    *keySafe = nullptr;
    if (link->descriptor->keySafe == nullptr) {
        LINK_LOG(logInfo, "Disk is not encrypted.");
        return DISKLIB_SUCCESS;
    }
    const KeySafeError error = KeySafe_Clone(link->descriptor->keySafe, keySafe);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        LINK_LOG(logError, "Failed to clone keysafe: %s", KeySafeError_ToString(error));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    return DISKLIB_SUCCESS;
}

// The text must be a string that ends with NUL. It is imported before the lock is taken, so bad
// text is turned down without holding up others or touching the descriptor.
DiskLibError DiskLinkSetEncryptionKey(DiskLink* link, const char* keySafeText, uint32_t keyID) {
    const DiskLibError error = CheckKeyWritable(link, __func__);
    if (!DiskLibOk(error)) {
        return error;
    }
    KeySafe* keySafe = nullptr;
    const KeySafeError importError = KeySafe_Import(keySafeText, strlen(keySafeText), &keySafe);
    if (importError != KEYSAFE_ERROR_SUCCESS) {
        LINK_LOG(logError, "Failed to import key safe: %s", KeySafeError_ToString(importError));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, importError);
    }
    const DiskLinkLock lock(link);
    return ReplaceKeySafe(link, OwnedKeySafe(keySafe), keyID);
}

// Leaves the data and their key as they are: the same key ID goes back into the descriptor, and
// only the safe around the keys is made anew for the ring. `keys` gains the disk's own key and
// keeps it even when a later step fails.
DiskLibError DiskLinkRekey(DiskLink* link, DiskLibDataKeys* keys, KeySafeUserRing* ring) {
    DiskLibError error = CheckKeyWritable(link, __func__);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkLock lock(link);
    const Descriptor* descriptor = link->descriptor;
    if (descriptor->keySafe == nullptr) {
        Log("DISKLIB-LINK  :%s: Cannot rekey unencrypted disk '%s'.\n", __func__,
            descriptor->logName);
        return DISKLIB_NOTENCRYPTED;
    }
    // A disk can have its safe without a cipher, and then there is no key to put into a new safe.
    if (descriptor->cipher == nullptr) {
        Log("DISKLIB-LINK  :%s: Have no key for disk '%s'.\n", __func__, descriptor->logName);
        return DISKLIB_NEEDKEY;
    }
    // Has to come before the export, or the new safe could lack the very key that the disk's data
    // need.
    DiskLibDataKeysAdd(keys, descriptor->keyID, descriptor->cipher);
    KeySafe* keySafe = nullptr;
    error = DiskLibExportEncryptionKeys(ring, keys, &keySafe);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LINK  :%s: Failed to export encryption keys for disk '%s': %s\n", __func__,
            descriptor->logName, DiskLib_Err2String(error));
        return error;
    }
    return ReplaceKeySafe(link, OwnedKeySafe(keySafe), descriptor->keyID);
}

// Concerns the text of the descriptor; the key safe and key ID of the data stay untouched. With a
// ring the descriptor becomes an encrypted one under a new safe, and with NULL a normal one.
DiskLibError DiskLinkReencryptDescriptor(DiskLink* link, KeySafeUserRing* ring) {
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (descriptor->type != DESCRIPTOR_NORMAL && descriptor->type != DESCRIPTOR_ENCRYPTED) {
        Log("DISKLIB-LINK  :%s: can only reencrypt normal and encrypted descriptors.\n", __func__);
        return DISKLIB_NOTNORMAL;
    }
    KeySafe* keySafe = nullptr;
    if (ring != nullptr) {
        const DiskLibError error = DiskLibNewKeySafeFromUserRing(ring, &keySafe);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    // From here on the old safe is freed on return, unless a failed write takes it back.
    OwnedKeySafe old(descriptor->descriptorKeySafe);
    const DescriptorType oldType = descriptor->type;
    descriptor->descriptorKeySafe = keySafe;
    descriptor->type = keySafe != nullptr ? DESCRIPTOR_ENCRYPTED : DESCRIPTOR_NORMAL;
    descriptor->changed = true;
    const DiskLibError error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        OwnedKeySafe failed(descriptor->descriptorKeySafe);
        descriptor->descriptorKeySafe = old.release();
        descriptor->type = oldType;
    }
    return error;
}
