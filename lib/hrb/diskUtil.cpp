// Making, copying and deleting disks, and what their storage does.
#include "base/bitVector.h"
#include "base/isZeroInt.h"
#include "base/owned.h"
#include "catalog/catalogInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibFilters.h"
#include "disk/diskLibNative.h"
#include "hrb/diskUtilInt.h"
#include "io/file.h"
#include "io/fileVolume.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"
#include "platform/kernelCalls.h"

namespace HrbLib {

namespace {

// Frees what the record's functions have put into it.
struct CreateRecord : DiskLibCreateParam {
    CreateRecord() : DiskLibCreateParam() {}
    ~CreateRecord() {
        DiskLib_FreeObjExtParams(&objParams);
        DiskLib_CleanupCryptoCreateParams(this);
    }
    CreateRecord(const CreateRecord&) = delete;
    CreateRecord& operator=(const CreateRecord&) = delete;

    ECode SetPolicy(const std::string& policy) {
        const DiskLibError error = DiskLib_CreateObjExtParams(
            fileName, createType, 0, policy.empty() ? nullptr : policy.c_str(), nullptr,
            &objParams);
        // The library makes its own where none are asked for.
        return DiskLibOk(error) || policy.empty()
                   ? ECode::Success
                   : DiskFailure(error, "DiskLib_CreateObjExtParams", fileName);
    }
};

// The record's new ring goes with it.
ECode SetCryptoParam(const DiskCrypto& crypto, CreateRecord& record) {
    KeySafeUserRing* made = nullptr;
    KeySafeError error = KeySafeUserRing_Create(&made);
    OwnedKeySafeUserRing ring(made);
    if (error == KEYSAFE_ERROR_SUCCESS) {
        error = KeySafeUserRing_AddFQID(made, crypto.keyProviderId.c_str(), crypto.keyId.c_str(),
                                        nullptr);
    }
    if (error != KEYSAFE_ERROR_SUCCESS) {
        tse::SetError(ECode::KeySafe, KeySafeError_ToString(error));
        tse::gErr->message << ": keyId = " << crypto.keyId
                           << ", keyProviderId = " << crypto.keyProviderId;
        return ECode::KeySafe;
    }
    record.crypto = DiskLibCryptoCreateParam_Create(1);
    DiskLibCryptoCreateParam_SetUserRing(record.crypto, ring.release());
    return ECode::Success;
}

DiskLibAllocateType AllocationFor(DiskType type) {
    switch (type) {
        case DiskType::kThin:
            return DISKLIB_ALLOCATE_ON_DEMAND;
        case DiskType::kEagerZeroedThick:
            return DISKLIB_ALLOCATE_EAGER_ZEROED;
        case DiskType::kLazyZeroedThick:
            return DISKLIB_ALLOCATE_SCRUBBED;
        default:
            return DISKLIB_ALLOCATE_NONE;
    }
}

// Lets the hypervisor's volume know that the file has all of its space.
void SetFileTypeEZT(DiskLibHandle disk, const std::string& path) {
    ChainInfo* record = nullptr;
    DiskLibError error = DiskChainGetInfo(disk->chain, &record);
    const OwnedChainInfo chain(record);
    if (DiskLibOk(error) && !chain->links.front()->extents.empty()) {
        const ObjHandle object = chain->links.front()->extents.front()->kernelObject;
        if (object == 0) {
            return;
        }
        uint32_t eagerZeroed = KERNEL_FILE_EAGER_ZEROED;
        const ObjIoctlRequest request = {.command = IOCTLCMD_GARN_SET_FILE_TYPE,
                                         .data = &eagerZeroed};
        error = DiskLib_MakeErrorFromObj(ObjLib_Ioctl(object, &request));
    }
    if (!DiskLibOk(error)) {
        Warning("HRBLIB-Util:Unable to set type of virtualdisk %s to EZT post inflate : %s \n",
                path.c_str(), DiskLib_Err2String(error));
    }
}

// Writes zeros where a disk has holes. The volume tells of most of them; others may lie among what
// it takes for data, which is therefore read.
class Inflation {
public:
    Inflation(DiskLibHandle disk, const std::string& path, uint64_t capacity)
        : mDisk(disk),
          mPath(path),
          mCapacity(capacity),
          mData(kChunk * DISKLIB_SECTOR_SIZE),
          mZeros(kChunk * DISKLIB_SECTOR_SIZE) {}

    ECode Run(DiskLibProgressFunc progress, void* progressData) {
        uint64_t lastPercent = 0;
        for (uint64_t start = 0; start < mCapacity;) {
            bool holdsData = true;
            const uint64_t count = NextRun(start, holdsData);
            const ECode result = holdsData ? FillRun(start, count) : WriteZeros(start, count);
            if (result != ECode::Success) {
                return result;
            }
            start += count;
            const uint64_t percent = start * 100 / mCapacity;
            if (progress != nullptr && percent > lastPercent) {
                lastPercent = percent;
                if (!progress(progressData, start, mCapacity)) {
                    tse::SetError(ECode::Canceled, "The disk was inflated in part");
                    return ECode::Canceled;
                }
            }
        }
        return ECode::Success;
    }

private:
    static constexpr uint64_t kChunk = 2048;           // in sectors, like the next
    static constexpr uint64_t kPiece = 8;              // the least that a volume gives space to
    static constexpr uint64_t kWindow = kChunk * 256;  // about which the volume is asked at once

    // How many sectors from there on are alike, at most a chunk. Where the volume doesn't tell, all
    // may hold data.
    uint64_t NextRun(uint64_t start, bool& holdsData) {
        if (start % kWindow == 0) {
            uint64_t numPieces = kWindow / kPiece;
            BitVector* pieces = nullptr;
            DiskLib_GetAllocatedChunks(mDisk, 0, 1, kPiece, start, 0, nullptr, nullptr, &numPieces,
                                       &pieces);
            mPieces.reset(pieces);
        }
        const uint64_t chunk = std::min(kChunk - start % kChunk, mCapacity - start);
        if (mPieces == nullptr) {
            return chunk;
        }
        uint32_t length = 0;
        BitVector_GetExtent(mPieces.get(), static_cast<uint32_t>(start % kWindow / kPiece),
                            &holdsData, &length);
        return std::min(chunk, length * kPiece);
    }

    bool IsHole(uint64_t start, uint64_t count) const {
        return IsZero(mData.data() + start * DISKLIB_SECTOR_SIZE, count * DISKLIB_SECTOR_SIZE);
    }

    ECode FillRun(uint64_t start, uint64_t count) {
        const DiskLibError error =
            DiskLib_Read(mDisk, start, count, mData.data(), nullptr, nullptr);
        if (!DiskLibOk(error)) {
            return DiskFailure(error, "DiskLib_Read", mPath);
        }
        for (uint64_t from = 0; from < count;) {
            uint64_t to = from;
            while (to < count && IsHole(to, std::min(kPiece, count - to))) {
                to += std::min(kPiece, count - to);
            }
            const ECode result = to > from ? WriteZeros(start + from, to - from) : ECode::Success;
            if (result != ECode::Success) {
                return result;
            }
            from = to + kPiece;
        }
        return ECode::Success;
    }

    ECode WriteZeros(uint64_t start, uint64_t count) {
        const DiskLibError error =
            DiskLib_Write(mDisk, start, count, mZeros.data(), nullptr, nullptr);
        return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_Write", mPath);
    }

    const DiskLibHandle mDisk;
    const std::string& mPath;
    const uint64_t mCapacity;
    AlignedBuffer mData;
    AlignedBuffer mZeros;
    OwnedBitVector mPieces;  // of the window, those that hold data; NULL when that isn't known
};

}  // namespace

ECode Refuse(const char* text) {
    tse::SetError(ECode::InvalidArgument, text);
    return ECode::InvalidArgument;
}

ECode Refuse(const char* text, const char* label, const std::string& value) {
    Refuse(text);
    tse::gErr->message << ": " << label << " = " << value;
    return ECode::InvalidArgument;
}

ECode ObjectFailure(ObjLibError error, const char* function) {
    tse::SetError(ECode::Object, ObjLib_Err2String(error));
    tse::gErr->message << ": api = " << function;
    return ECode::Object;
}

ECode DeleteLink(const std::string& path) {
    const DiskLibError error = DiskLib_Unlink(path.c_str(), nullptr);
    const ECode result =
        DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_Unlink", path);
    if (result != ECode::Success && File_Exists(path.c_str())) {
        return result;
    }
    File_UnlinkIfExists((path + "~").c_str());  // of a host that ended while it changed a key
    DeleteRemains(path);
    if (result == ECode::Success || result == ECode::NotFound) {
        return result;
    }
    tse::LogAndHandleError(result);  // only data that nobody can open any more
    return ECode::Success;
}

ECode CreateChildDisk(const std::shared_ptr<DiskPath>& parent,
                      const std::shared_ptr<DiskPath>& child, DiskLibCreateFlags flags) {
    OwnedDisk disk;
    const ECode result = OpenDisk(parent->Value(), OPEN_PARENT | OPEN_LOCK, disk);
    if (result != ECode::Success) {
        return result;
    }
    CreateRecord record;
    DiskLibError error = DiskLib_CreateChildCreateParam(disk.get(), child->CValue(), &record);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_CreateChildCreateParam", parent->Value());
    }
    record.flags |= flags;
    if (record.nativePossible && (parent->IsDiskOnBrel() || parent->IsDiskOnPlox())) {
        record.flags |= CREATE_NATIVE_SNAPSHOT;
    }
    error = DiskLib_NotifySnapshotPrepare(disk.get(), nullptr, nullptr, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_NotifySnapshotPrepare", parent->Value());
    }
    error = DiskLib_CreateChild(disk.get(), &record, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        DiskLib_NotifySnapshotFailure(disk.get());
        return DiskFailure(error, "DiskLib_CreateChild", child->Value());
    }
    return ECode::Success;
}

// --- Creation

ECode Util::ValidateDiskParam(const std::shared_ptr<DatastorePath>& datastore,
                              const std::shared_ptr<DiskUuid>& uuid) {
    return uuid == nullptr        ? Refuse("Disk uuid is nullptr")
           : datastore == nullptr ? Refuse("Datastore path is nullptr")
                                  : ECode::Success;
}

ECode Util::CreateDisk(const DiskCreateParam& request, const std::shared_ptr<DiskPath>& disk,
                       DiskLibProgressFunc progress, void* progressData) {
    constexpr uint64_t leastCapacity = 1 << 20;
    if (disk == nullptr) {
        return Refuse("diskPath is nullptr.");
    }
    CreateRecord record;
    record.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    record.createType = DISKLIB_CREATE_GARN;
    std::string fileName = disk->Value();
    record.fileName = fileName.data();
    if (!request.devicePath.empty()) {
        record.devicePath = request.devicePath.c_str();
        record.capacity = 125;  // the device has its own
        if (request.diskType == DiskType::kRawDeviceMap) {
            record.createType = DISKLIB_CREATE_GARN_RDM;
        } else if (request.diskType == DiskType::kPassThroughDeviceMap) {
            record.createType = DISKLIB_CREATE_GARN_PASSTHROUGH_RDM;
        }
    } else {
        if (request.capacityBytes < leastCapacity) {
            return Refuse("Size must be at least 1 MB", "capacity",
                          std::to_string(request.capacityBytes));
        }
        record.capacity = request.capacityBytes / DISKLIB_SECTOR_SIZE;
        record.allocType = AllocationFor(request.diskType);
    }
    if (request.sectorFormat == DiskFormat::kNative4K || request.sectorFormat == DiskFormat::k512) {
        record.logicalSectorSize = request.sectorFormat == DiskFormat::k512 ? 512 : 4096;
        record.physicalSectorSize = record.logicalSectorSize;
    }
    ECode result = record.SetPolicy(request.policy);
    if (result == ECode::Success && request.crypto.type == DiskCrypto::kEncrypt) {
        result = SetCryptoParam(request.crypto, record);
    }
    if (result != ECode::Success) {
        return result;
    }
    const DiskLibError error = DiskLib_Create(&record, progress, progressData);
    return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_Create", fileName);
}

ECode Util::GenerateDiskPath(const std::shared_ptr<DatastorePath>& datastore,
                             std::shared_ptr<DiskPath>& disk) {
    const Owned<char> full(File_FullPath(datastore->CValue()));
    const std::string folder =
        DatastorePath::Normalize(full != nullptr ? full.get() : datastore->Value());
    std::string root, component, rest;
    ECode result = DatastorePath::GetPathComponents(folder, root, component, rest);
    std::shared_ptr<DiskUuid> name;
    if (result == ECode::Success) {
        result = DiskUuid::GenerateRandom(name);
    }
    if (result != ECode::Success) {
        return result;
    }
    const std::string fileName = name->AsHexString() + DiskPath::kExtension;
    std::string path = folder + fileName;
    if (component.empty()) {
        std::shared_ptr<TreeLayout> layout;
        result = gCatalog->GetDiskLayout(datastore, layout);
        if (result == ECode::Success) {
            result = layout->Obtain(fileName, path);
        }
        if (result != ECode::Success) {
            return result;
        }
    }
    HRB_LOG("Generated disk path : %s datastorePath : %s", path.c_str(), datastore->CValue());
    return DiskPath::Create(path, disk);
}

ECode Util::CopyDisk(DiskLibHandle source, const std::shared_ptr<DiskPath>& disk,
                     const CopyRequest& request, DiskLibProgressFunc progress, void* progressData) {
    CreateRecord record;
    DiskLibError error =
        DiskLib_CloneCreateParam(source, 2, disk->CValue(), DISKLIB_ADAPTER_LSILOGIC,
                                 DISKLIB_CREATE_GARN, request.allocation, nullptr, &record);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_CloneCreateParam", disk->Value());
    }
    const DiskCrypto::CryptoType type = request.crypto.type;
    ECode result = record.SetPolicy(request.policy);
    if (result == ECode::Success &&
        (type == DiskCrypto::kEncrypt || type == DiskCrypto::kDeepRecrypt)) {
        result = SetCryptoParam(request.crypto, record);
    }
    if (result != ECode::Success) {
        return result;
    }
    if (record.crypto != nullptr || type == DiskCrypto::kDecrypt) {
        record.flags |= CREATE_CHANGE_CONFIG;
    }
    error = DiskLib_Clone(source, &record, progress, progressData);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_Clone", disk->Value());
    }
    std::string machineUuid;
    bool found = false;
    if (request.takesPlace) {
        result = ReadDiskKey(source, "uuid", machineUuid, found);
    }
    if (found) {
        error = DiskLib_SetUUID(disk->CValue(), machineUuid.c_str(), true);
    }
    return DiskLibOk(error) ? result : DiskFailure(error, "DiskLib_SetUUID", disk->Value());
}

Util::DiskGuard::~DiskGuard() {
    if (mIsAccepted) {
        return;
    }
    const KeepPendingError keep;
    const ECode deleted = DeleteDraftFiles(mLink->Value());
    const ECode removed = RemoveRecordOf(mDatastore, mUuid, mLink);
    for (const ECode result : {deleted, removed}) {
        if (result != ECode::Success && result != ECode::NotFound) {
            tse::LogAndHandleError(result);
        }
    }
    if (deleted == ECode::Success) {  // else the validator tries again
        Finish();
    }
}

// --- Deletion

ECode Util::DeleteDisk(const std::shared_ptr<DiskPath>& disk, const std::shared_ptr<DiskUuid>& uuid,
                       std::shared_ptr<DiskPath>* left) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr");
    }
    *left = disk;
    std::vector<std::string> links;
    std::string identity;
    const ECode result = FindOwnLinks(disk, links, identity);
    if (result != ECode::Success && result != ECode::NotFound) {
        return result;
    }
    if (!identity.empty() && identity != uuid->AsString()) {
        tse::SetError(ECode::ForeignDisk, "The file belongs to another disk");
        tse::gErr->message << ": path = " << disk->Value() << ", uuid = " << identity;
        return ECode::ForeignDisk;
    }
    for (const std::string& link : links) {
        const ECode deleted = DeleteLink(link);
        if (deleted != ECode::Success) {
            DiskPath::Create(link, *left);
            return deleted;
        }
    }
    left->reset();
    return result;  // NotFound: nobody knows what lies below the link that is missing
}

ECode Util::ClobberHRBMetadataUtil(const std::shared_ptr<DiskPath>& disk, bool wholeChain) {
    static constexpr char prefix[] = "hrb.";
    if (!wholeChain) {
        DiskLink link;
        const ECode result = link.Open(disk);
        return result == ECode::Success ? link.RemoveKeys(prefix) : result;
    }
    std::vector<std::string> links;
    return WalkDiskChain(disk, links, [](const DiskLink& link) { return link.RemoveKeys(prefix); });
}

// --- Storage

ECode Util::UpdateAllocType(const std::string& provisioning, DiskLibAllocateType& type) {
    if (provisioning == "eagerZeroedThick") {
        type = DISKLIB_ALLOCATE_EAGER_ZEROED;
    } else if (provisioning == "lazyZeroedThick") {
        type = DISKLIB_ALLOCATE_SCRUBBED;
    } else if (provisioning == "thin") {
        type = DISKLIB_ALLOCATE_ON_DEMAND;
    } else {
        return Refuse("Unknown allocation type provided in policy");
    }
    return ECode::Success;
}

ECode Util::UpdateDiskPolicy(const std::shared_ptr<DiskPath>& disk, const std::string& policy,
                             const std::string& provisioning, DiskLibProgressFunc progress,
                             void* progressData) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr");
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if (!provisioning.empty()) {
        DiskLibAllocateType wanted = DISKLIB_ALLOCATE_NONE;
        OwnedDisk open;
        OwnedDiskLibInfo info;
        ECode result = UpdateAllocType(provisioning, wanted);
        if (result == ECode::Success) {
            result = OpenDisk(disk->Value(), OPEN_PARENT | OPEN_LOCK, open, &info);
        }
        if (result != ECode::Success) {
            return result;
        }
        const DiskLibAllocateType now = DiskLib_FileAllocTypeToAllocType(info->fileAllocType);
        const bool canChange =
            wanted == DISKLIB_ALLOCATE_EAGER_ZEROED &&
            (now == DISKLIB_ALLOCATE_ON_DEMAND || now == DISKLIB_ALLOCATE_SCRUBBED);
        if (now != wanted && !canChange) {
            tse::SetError(ECode::NotSupported,
                          "Allocation type provided is not supported currently.");
            return ECode::NotSupported;
        }
        if (now != wanted) {
            error = DiskLib_ConvertAllocationType(open.get(), DISKLIB_ALLOCATE_ZEROED, progress,
                                                  progressData);
        }
        if (!DiskLibOk(error)) {
            return DiskFailure(error, "DiskLib_ConvertAllocationType", disk->Value());
        }
    }
    error = DiskLib_ChangePolicy(disk->CValue(), policy.c_str(), progress, progressData, nullptr);
    return DiskLibOk(error) ? ECode::Success
                            : DiskFailure(error, "DiskLib_ChangePolicy", disk->Value());
}

ECode Util::ExtendDisk(const std::shared_ptr<DiskPath>& disk, uint64_t newCapacityBytes,
                       DiskLibProgressFunc progress, void* progressData) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr");
    }
    if (newCapacityBytes == 0) {
        return Refuse("Invalid capacityBytes", "newCapacityBytes", "0");
    }
    const DiskLibError error =
        DiskLib_Grow(disk->CValue(), nullptr, newCapacityBytes / DISKLIB_SECTOR_SIZE, false,
                     progress, progressData);
    return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_Grow", disk->Value());
}

ECode Util::InflateDisk(const std::shared_ptr<DiskPath>& disk, DiskLibProgressFunc progress,
                        void* progressData) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr");
    }
    OwnedDisk open;
    OwnedDiskLibInfo info;
    ECode result = OpenDisk(disk->Value(), OPEN_NOFILTERS | OPEN_LOCK | OPEN_PARENT | OPEN_KEEP_CID,
                            open, &info);
    if (result != ECode::Success) {
        return result;
    }
    const auto unsupported = [](const char* text) {
        tse::SetError(ECode::NotSupported, text);
        return ECode::NotSupported;
    };
    if (info->numLinks != 1) {
        unsupported("Cannot support disks with numlinks");
        tse::gErr->message << ": info->numLinks = " << info->numLinks;
        return ECode::NotSupported;
    }
    const uint64_t used = GetDiskAllocatedBytes(disk->Value(), open.get(), 1);
    if (info->createType != DISKLIB_CREATE_GARN || info->capacity * DISKLIB_SECTOR_SIZE <= used) {
        return unsupported("Cannot inflate on a non garn thin disk");
    }
    DiskLibError error = DISKLIB_SUCCESS;
    if (File_DoesVolumeSupportConvertBlocks(disk->CValue())) {
        error = DiskLib_ConvertAllocationType(open.get(), DISKLIB_ALLOCATE_EAGER_ZEROED, progress,
                                              progressData);
        return DiskLibOk(error)
                   ? ECode::Success
                   : DiskFailure(error, "DiskLib_ConvertAllocationType", disk->Value());
    }
    result = Inflation(open.get(), disk->Value(), info->capacity).Run(progress, progressData);
    if (result != ECode::Success) {
        return result;
    }
    error = DiskLib_Sync(open.get(), nullptr, nullptr);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_Sync", disk->Value());
    }
    error = DiskLib_DBSet(open.get(), "thinProvisioned", "0");
    if (!DiskLibOk(error)) {
        Warning("HRBLIB-Util:Error setting thinProvisioned in DDB of virtual disk (%s): %s (%d)\n",
                disk->CValue(), DiskLib_Err2String(error), error);
    }
    SetFileTypeEZT(open.get(), disk->Value());
    return ECode::Success;
}

}  // namespace HrbLib
