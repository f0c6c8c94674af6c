// Encrypted first-class disks. Other keys for the data, or none, take a copy of the disk, which
// then takes its place.
#include "filter/filtLib.h"
#include "hrb/disk.h"
#include "hrb/diskRecordsInt.h"
#include "hrb/diskUtilInt.h"
#include "system/msgList.h"

namespace HrbLib {

namespace {

using CryptoType = DiskCrypto::CryptoType;

// OPEN_NOIO is enough here, as the disk's description tells whether it has a key safe. When the
// open fails, the && stops before info is read and encrypted becomes false, so callers must look
// at the return value before they use the flag.
ECode CheckEncryption(const std::shared_ptr<DiskPath>& disk, bool& encrypted) {
    OwnedDisk open;
    OwnedDiskLibInfo info;
    const ECode result = OpenDisk(disk->Value(), OPEN_NOIO, open, &info);
    encrypted = result == ECode::Success && info->hasKeySafe;
    return result;
}

// The answer goes to encrypts, while the return value tells whether the policy could be turned
// into a filter configuration. On failure encrypts is left as it was.
ECode IsEncryptionPolicy(const std::string& policy, bool& encrypts) {
    FiltLibFilterConfig* config = nullptr;
    MsgList* messages = nullptr;
    const DulseStatus status =
        FiltLib_GetFilterConfig(policy.c_str(), nullptr, nullptr, &config, nullptr, &messages);
    // The messages are freed before the status is looked at, so the error return releases them
    // too. The configuration is freed further down, after its last use.
    MsgList_Free(messages);
    if (status != DULSE_SUCCESS) {
        tse::SetError(ECode::Filter, "FiltLib error");
        tse::gErr->message << ": api = FiltLib_GetFilterConfig, " << FiltLib_ErrorToString(status);
        return ECode::Filter;
    }
    encrypts = FiltLib_ConfigHasDiskEncryption(config);
    FiltLib_FreeFilterConfig(config);
    return ECode::Success;
}

ECode BadState(const char* text) {
    tse::SetError(ECode::BadState, text);
    return ECode::BadState;
}

// Success means that the operation fits the present state of the disk: unencrypted for kEncrypt,
// encrypted for decryption and both kinds of recryption. The parent is looked up first, so a disk
// with snapshots gets that error whatever its encryption. kNoChange has no case of its own and
// ends as Unexpected.
ECode PreCryptographyCheck(const std::shared_ptr<DiskPath>& disk, CryptoType type) {
    std::shared_ptr<DiskPath> parent;
    ECode result = Util::GetParentPath(disk, parent);
    if (result == ECode::Success && parent != nullptr) {
        return BadState("Cannot do crypto operation. Snapshots are present.");
    }
    bool encrypted = false;
    if (result == ECode::Success) {
        result = CheckEncryption(disk, encrypted);
    }
    if (result != ECode::Success) {
        return result;
    }
    // kEncrypt leaves the switch because more tests follow for it, while the other types are
    // settled here. The result is known to be Success at this point, so returning it means go
    // ahead.
    switch (type) {
        case DiskCrypto::kEncrypt:
            break;
        case DiskCrypto::kDecrypt:
            return encrypted ? result : BadState("Cannot decrypt disk. Disk was not encrypted.");
        case DiskCrypto::kDeepRecrypt:
        case DiskCrypto::kShallowRecrypt:
            return encrypted ? result : BadState("Cannot recrypt disk. Disk was not encrypted.");
        default:
            tse::SetError(ECode::Unexpected, "Unexpected crypto type.");
            return ECode::Unexpected;
    }
    if (encrypted) {
        return BadState("Cannot encrypt disk. Disk is already encrypted.");
    }
    std::shared_ptr<DiskInfo> info;
    // The disk type matters to encryption alone, so it is read last. If that read fails, info is
    // not touched and the error of the read is returned.
    result = Util::GetDiskInfo(disk, DiskInfo::kDiskType, info);
    if (result == ECode::Success && (info->diskType == DiskType::kRawDeviceMap ||
                                     info->diskType == DiskType::kPassThroughDeviceMap)) {
        tse::SetError(ECode::NotSupported, "Cannot encrypt RDM disk.");
        return ECode::NotSupported;
    }
    return result;
}

// Lets the copy be the disk, with the source open until the record names it. When the source can't
// be deleted it stays the disk.
ECode Replace(const IDisk::Datastore& datastore, const IDisk::Uuid& uuid, const IDisk::Path& disk,
              const IDisk::Path& copy, OwnedDisk& source, Util::DiskGuard& guard) {
    // The copy takes over the uuid, name, creation time and control flags of the disk, so that the
    // catalog can go on using the same uuid and merely change the path.
    std::shared_ptr<DiskInfo> info;
    ECode result = Util::GetDiskInfo(
        disk, DiskInfo::kName | DiskInfo::kCreateTime | DiskInfo::kControlFlags, info);
    if (result == ECode::Success) {
        result = Util::LabelWholeDisk(copy, uuid, info->name, info->createTime, info->controlFlags);
    }
    // Until the record names the copy, that is the one to delete.
    OldLink old(datastore, disk), unused(datastore, copy);
    // The old disk is begun before the copy, and a failure on the first skips the second. Both
    // must have begun before the record changes, since from then on the roles of the two paths are
    // swapped.
    for (OldLink* link : {&old, &unused}) {
        result = result == ECode::Success ? link->Begin() : result;
    }
    if (result == ECode::Success) {
        // The guard has to finish before the catalog changes. If this fails, the record still
        // names the old disk and the function leaves without accepting the copy.
        result = guard.Finish();
    }
    uint64_t pts = 0;
    if (result == ECode::Success) {
        Log("Updating diskpath to point to newly cloned path. oldPath = %s, newPath = %s\n",
            disk->CValue(), copy->CValue());
        result = gCatalog->UpdatePath(datastore, uuid, copy, pts);
    }
    if (result != ECode::Success) {
        return result;
    }
    // The record names the copy now, so its entry for deletion is withdrawn before the old disk is
    // touched. If that fails, the old disk is not deleted, and the failure goes through old.End to
    // the way back below.
    result = unused.TakeBack();
    // The source is held open with a lock up to here. It has to be closed before the deletion of
    // the same disk.
    source.reset();
    IDisk::Path left;
    result = old.End(result == ECode::Success ? Util::DeleteDisk(disk, uuid, &left) : result);
    if (result != ECode::Success) {
        // The catalog call below may raise an error of its own, and the caller should get the one
        // that made the way back necessary.
        const KeepPendingError keep;
        if (gCatalog->UpdatePath(datastore, uuid, disk, pts) == ECode::Success) {
            return result;
        }
    }
    // Two ways lead here: the old disk is gone, or it could not be deleted and the catalog also
    // refused to return to it. In both the record names the copy, so the copy must be kept, even
    // though the second way still returns the error.
    guard.Accept();
    return result;
}

// For encryption, decryption and other keys.
ECode Rewrite(const IDisk::Datastore& datastore, const IDisk::Uuid& uuid, const DiskCrypto& crypto,
              const std::string& policy, const std::string& provisioning,
              DiskLibProgressFunc progress, void* progressData) {
    IDisk::Path disk, copy;
    ECode result = FindDisk(datastore, uuid, disk);
    // The checks come before anything is created, so a refused operation leaves no copy or catalog
    // change behind.
    if (result == ECode::Success) {
        result = PreCryptographyCheck(disk, crypto.type);
    }
    if (result != ECode::Success) {
        return result;
    }
    // New keys for the key safe need no copy: the path stays, and policy, provisioning and
    // progress are not used.
    if (crypto.type == DiskCrypto::kShallowRecrypt) {
        return Util::ShallowRecryptDisk(disk, crypto);
    }
    if (crypto.type != DiskCrypto::kDecrypt && policy.empty()) {
        return Refuse("policy is nullptr");
    }
    OwnedDisk source;
    OwnedDiskLibInfo info;
    // The lock is held from before the copying until Replace lets go of the source, so the disk
    // stays claimed while its data is read.
    result = OpenDisk(disk->Value(), OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK, source, &info);
    if (result != ECode::Success) {
        return result;
    }
    CopyRequest request = {.crypto = crypto, .policy = policy, .takesPlace = true};
    // The copy keeps the allocation type of the source unless the caller names a provisioning,
    // which then overrides it.
    request.allocation = DiskLib_FileAllocTypeToAllocType(info->fileAllocType);
    if (!provisioning.empty()) {
        result = Util::UpdateAllocType(provisioning, request.allocation);
    }
    if (result == ECode::Success) {
        result = Util::GenerateDiskPath(datastore, copy);
    }
    if (result != ECode::Success) {
        return result;
    }
    // The guard begins before the copy is made, so it already covers a copy that stops halfway.
    // Replace alone accepts it.
    Util::DiskGuard guard(datastore, uuid, copy);
    result = guard.Begin();
    if (result == ECode::Success) {
        result = Util::CopyDisk(source.get(), copy, request, progress, progressData);
    }
    return result == ECode::Success ? Replace(datastore, uuid, disk, copy, source, guard) : result;
}

}  // namespace

ECode Util::ValidateCryptoParam(const std::shared_ptr<DiskPath>& disk, const std::string& policy,
                                CryptoType type) {
    // By whether the disk is encrypted, then whether the policy asks for it.
    static constexpr struct {
        uint32_t types;  // a set of bits
        const char* text;
    } rules[2][2] = {
        {{1 << DiskCrypto::kNoChange,
          "Must specify no op when source disk is unencrypted and policy does not contain "
          "encryption iofilter. crypto passed"},
         {1 << DiskCrypto::kEncrypt,
          "Must specify encrypt when source disk is unencrypted and policy contains encryption "
          "iofilter. cryptoType passed"}},
        {{1 << DiskCrypto::kDecrypt,
          "Must specify decrypt when source disk is encrypted and policy does not contain "
          "encryption iofilter. cryptoType passed"},
         {1 << DiskCrypto::kNoChange | 1 << DiskCrypto::kDeepRecrypt |
              1 << DiskCrypto::kShallowRecrypt,
          "Must specify shallow recrypt, deep recrypt or no op when source disk is encrypted and "
          "policy contains encryption iofilter. cryptoType passed"}}};
    bool encrypted = false;
    bool encrypts = false;
    ECode result = CheckEncryption(disk, encrypted);
    if (result == ECode::Success) {
        result = IsEncryptionPolicy(policy, encrypts);
    }
    if (result != ECode::Success) {
        return result;
    }
    // An encrypted disk with a policy that lacks encryption picks rules[1][0]. That rule has just
    // the kDecrypt bit, so kNoChange is refused with the text of that rule.
    const auto& rule = rules[encrypted ? 1 : 0][encrypts ? 1 : 0];
    // The range test must stand before the shift, because shifting by the width of the type or
    // more is undefined.
    return type <= DiskCrypto::kShallowRecrypt && (rule.types >> type & 1) != 0
               ? ECode::Success
               : Refuse(rule.text, "cryptoType", std::to_string(type));
}

// The keys are changed on the disk where it is, with no guard, copy or catalog update. The
// provider id goes before the key id in the library call, the reverse of the order in the log
// line.
ECode Util::ShallowRecryptDisk(const std::shared_ptr<DiskPath>& disk, const DiskCrypto& crypto) {
    HRB_LOG("Shallow recrypting Disk: diskPath = %s, keyId = %s, keyProviderId = %s",
            disk->CValue(), crypto.keyId.c_str(), crypto.keyProviderId.c_str());
    OwnedDisk open;
    const ECode result = OpenDisk(disk->Value(), OPEN_NOIO, open);
    if (result != ECode::Success) {
        return result;
    }
    const DiskLibError error =
        DiskLib_RekeyByFQID(open.get(), crypto.keyProviderId.c_str(), crypto.keyId.c_str());
    return DiskLibOk(error) ? ECode::Success
                            : DiskFailure(error, "DiskLib_RekeyByFQID", disk->Value());
}

ECode DiskImpl::Encrypt(const Datastore& datastore, const Uuid& uuid, const DiskCrypto& crypto,
                        const std::string& policy, const std::string& provisioning,
                        DiskLibProgressFunc progress, void* progressData) const {
    return Rewrite(datastore, uuid, crypto, policy, provisioning, progress, progressData);
}

ECode DiskImpl::Decrypt(const Datastore& datastore, const Uuid& uuid, const std::string& policy,
                        const std::string& provisioning, DiskLibProgressFunc progress,
                        void* progressData) const {
    // Decryption needs no keys from the caller, so just the type is set. It is also the one
    // rewriting operation that accepts an empty policy.
    return Rewrite(datastore, uuid, {.type = DiskCrypto::kDecrypt}, policy, provisioning, progress,
                   progressData);
}

ECode DiskImpl::Recrypt(const Datastore& datastore, const Uuid& uuid, const DiskCrypto& crypto,
                        const std::string& policy, const std::string& provisioning,
                        DiskLibProgressFunc progress, void* progressData) const {
    return Rewrite(datastore, uuid, crypto, policy, provisioning, progress, progressData);
}

}  // namespace HrbLib
