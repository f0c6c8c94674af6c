// Encryption and storage policy of new disks that come from another one.
#include "base/util.h"
#include "disk/diskLibKeysInt.h"
#include "disk/ioFiltersInt.h"
#include "lifecycle/diskLibChildInt.h"
#include "object/keySafe.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"

namespace {

// Prepares what a new disk takes over from an open source disk: the encryption fields of its
// create record, and the I/O filter configuration that a policy or filter list asks for. On the
// encryption path a crypto record is first made from the source's key safe if the caller brought
// none; then the chain info is read, and cipher, key ID and data keys are filled in as the
// record's mode and flags demand. These steps write straight into the caller's DiskLibCreateParam.
// A crypto record made here is removed again if a later step fails, while one from the caller
// keeps what was already filled in.
constexpr uint32_t persistentMemorySectorSize = 1;  // marks a disk in persistent memory

DiskLibError GetChainInfo(DiskLibHandle handle, OwnedChainInfo* info) {
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
    // The record goes to its owner before the error is looked at, so whatever the call handed out
    // is released on failure too.
    info->reset(record);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to get disk info: %s",
                    DiskLib_Err2String(error));
    }
    return error;
}

// A ring with the keys that open the source, as far as they can be had without the host.
DiskLibError MakeRecord(DiskLibHandle source, DiskLibCreateParam* param) {
    KeySafe* record = nullptr;
    const DiskLibError error = DiskLib_GetKeySafe(source, &record);
    const OwnedKeySafe keySafe(record);
    // Two cases leave here: a real error, and a source without a key safe. In the second the
    // result is still success and param->crypto stays null, which the caller reads as nothing to
    // encrypt.
    if (!DiskLibOk(error) || keySafe == nullptr) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Parent disk is not encrypted.");
        return error;
    }
    KeySafeUserRing* ring = nullptr;
    const KeySafeError keyError = KeySafe_RegenerateUserRing(keySafe.get(), nullptr, &ring);
    if (keyError != KEYSAFE_ERROR_SUCCESS) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to generate user ring from keysafe: %s",
                    KeySafeError_ToString(keyError));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
    }
    // Made only once the ring exists, so a failure above leaves param->crypto null and nothing to
    // clean up.
    param->crypto = DiskLibCryptoCreateParam_Create(1);
    DiskLibCryptoCreateParam_SetUserRing(param->crypto, ring);
    return DISKLIB_SUCCESS;
}

DiskLibError ChooseCipher(DiskLibHandle source, DiskLibCryptoCreateParam* crypto) {
    DiskLibError error = DiskLib_GetCipher(source, &crypto->cipher);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to get cipher: %s",
                    DiskLib_Err2String(error));
    } else if (crypto->cipher == nullptr) {
        // The source's own cipher comes first; one that suits the user ring is picked only when
        // the source reports none.
        error = DiskLibGetAppropriateCipher(crypto->userRing, &crypto->cipher);
    }
    return error;
}

// With the keys of all links, so that the new disk opens everything its chain holds.
DiskLibError CollectKeys(const ChainInfo* source, DiskLibCryptoCreateParam* crypto) {
    if (crypto->userRing == nullptr) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "No user ring.");
        return DISKLIB_NOKEY;
    }
    const KeySafeError error = KeySafeUserRing_FollowAllLocators(nullptr, crypto->userRing);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to follow key locators: %s",
                    KeySafeError_ToString(error));
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    // Following the locators can succeed and still yield no key, so the ring is checked again
    // afterwards.
    if (KeySafeUserRing_IsEmpty(crypto->userRing)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "No keys on user ring.");
        return DISKLIB_NOKEY;
    }
    if (crypto->dataKeys == nullptr) {
        crypto->dataKeys = DiskLibDataKeysCreate();
    }
    // A link with key ID 0 or without a cipher context adds nothing: three links with the IDs 5, 0
    // and 7, all with a context, give two data keys.
    for (const DiskLinkInfo* link : source->links) {
        if (link->keyID != 0 && link->cipherCtx != nullptr) {
            DiskLibDataKeysAdd(crypto->dataKeys, link->keyID, link->cipherCtx);
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLibCreateChildOrCloneCrypto(DiskLibHandle source, DiskLibCreateParam* param) {
    // Remembered because param->crypto is no longer null after MakeRecord, and the later steps and
    // the cleanup depend on who made it.
    const bool made = param->crypto == nullptr;
    if (made) {
        const DiskLibError error = MakeRecord(source, param);
        if (!DiskLibOk(error) || param->crypto == nullptr) {
            return error;
        }
    }
    DiskLibCryptoCreateParam* crypto = param->crypto;
    OwnedChainInfo info;
    DiskLibError error = GetChainInfo(source, &info);
    if (DiskLibOk(error) && !made && crypto->mode != 0 && crypto->cipher == nullptr) {
        error = ChooseCipher(source, crypto);
    }
    if (DiskLibOk(error)) {
        // A key ID that is already set is kept. Otherwise a record made here takes the top link's
        // ID in any case, a caller's record only without CREATE_NEW_IDENTITY.
        if (crypto->keyID == 0 && (made || (param->flags & CREATE_NEW_IDENTITY) == 0)) {
            crypto->keyID = info->links.front()->keyID;
        }
        // With mode 0 no keys are collected, so a missing or empty ring is no error then.
        if (crypto->mode != 0) {
            error = CollectKeys(info.get(), crypto);
        }
    }
    if (!DiskLibOk(error) && made) {
        DiskLib_CleanupCryptoCreateParams(param);
    }
    return error;
}

DiskLibError DiskLib_CreateChildOrCloneCrypto(DiskLibHandle source, DiskLibCreateParam* param) {
    if (!DiskLibHandleIsValid(source) || param == nullptr) {
        return DISKLIB_INVAL;
    }
    return DiskLibCreateChildOrCloneCrypto(source, param);
}

DiskLibError DiskLibHandlePolicyForCreate(const char* policy, FiltLibContext* parentFilters,
                                          DiskLibCreateParam* param, OwnedFiltLibConfig* result) {
    // Emptied first, so that each return but the one with accepted filters leaves the caller
    // without a configuration.
    result->reset();
    if (policy == nullptr && param->spifSpecList == nullptr) {
        return DISKLIB_SUCCESS;
    }
    char* normalised = nullptr;
    FiltLibFilterConfig* record = nullptr;
    const DiskLibError error =
        DiskLibGetFilterConfig(policy, param->spifSpecList, parentFilters, &normalised, &record);
    OwnedFiltLibConfig config(record);
    // The normalised text has one owner afterwards: either the record, whose former policy is
    // freed, or nobody. This happens before the error is looked at, so the record's policy can
    // change even when the call fails.
    if (policy != nullptr && normalised != nullptr && param->objParams != nullptr) {
        free(param->objParams->policy);
        param->objParams->policy = normalised;
    } else {
        free(normalised);
    }
    if (!DiskLibOk(error) || config == nullptr) {
        return error;
    }
    const bool allowed = DiskLib_CanFilter(param->createType);
    if (!allowed) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "IO filters not compatible with create type %s.",
                    DiskLib_CreateTypeStr(param->createType));
    }
    // An allowed type with CREATE_NO_FILTERS ends in success with an empty result, and the
    // configuration is dropped with its owner. A type that can't filter, or a sector size of 1,
    // ends in DISKLIB_NOTSUPPORTED.
    if (allowed && (param->flags & CREATE_NO_FILTERS) == 0) {
        if (param->logicalSectorSize != persistentMemorySectorSize) {
            *result = std::move(config);
            return DISKLIB_SUCCESS;
        }
        DISKLIB_LOG(logError, "LIB_CREATE   ",
                    "IO filters are not supported with disks in persistent memory.");
    }
    return allowed && (param->flags & CREATE_NO_FILTERS) != 0 ? DISKLIB_SUCCESS
                                                              : DISKLIB_NOTSUPPORTED;
}
