// Finding out about a disk.
#include <climits>

#include "base/owned.h"
#include "base/strUtil.h"
#include "companion/diskLibBlockTrack.h"
#include "hrb/diskUtilInt.h"
#include "object/keySafe.h"
#include "object/objLib.h"

namespace HrbLib {

namespace {

// What the base of a disk keeps for all of it.
constexpr DiskInfo::Flags ofBase = DiskInfo::kUuid | DiskInfo::kName | DiskInfo::kCreateTime |
                                   DiskInfo::kControlFlags | DiskInfo::kChangeTracking |
                                   DiskInfo::kRelocationDisabled;
constexpr DiskInfo::Flags ofOpenDisk =
    DiskInfo::kDevicePath | DiskInfo::kCapacity | DiskInfo::kAllocated | DiskInfo::kDiskType |
    DiskInfo::kFilters | DiskInfo::kKey | DiskInfo::kNativeSnapshots | DiskInfo::kTrackingActive |
    DiskInfo::kVersion | DiskInfo::kDiskFormat;

constexpr int32_t unknownControlFlags = 0x40000000;  // of a link that isn't the base

DiskType TypeOf(const DiskLibInfo& info) {
    switch (info.createType) {
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
            return DiskType::kPassThroughDeviceMap;
        case DISKLIB_CREATE_GARN_RDM:
            return DiskType::kRawDeviceMap;
        case DISKLIB_CREATE_GARN:
        case DISKLIB_CREATE_GARN_SPARSE:
        case DISKLIB_CREATE_SE_SPARSE:
        case DISKLIB_CREATE_BREL_SPARSE:
            break;
        default:
            HRB_LOG("Unknown disk create type %d", info.createType);
            return DiskType::kUnknown;
    }
    switch (info.fileAllocType) {
        case DISKLIB_FILE_ALLOCATION_ZEROED:
            return DiskType::kEagerZeroedThick;
        case DISKLIB_FILE_ALLOCATION_SCRUBBED:
            return DiskType::kLazyZeroedThick;
        case DISKLIB_FILE_ALLOCATION_THIN:
        case DISKLIB_FILE_ALLOCATION_NFS_THIN:
            return DiskType::kThin;
        default:
            HRB_LOG("Allocation type unknown, assuming preallocated");
            return DiskType::kLazyZeroedThick;
    }
}

DiskFormat FormatOf(const DiskLibInfo& info) {
    const uint32_t logical = info.logicalSectorSize;
    const uint32_t physical = info.physicalSectorSize;
    if (logical == 4096 && physical == 4096) {
        return DiskFormat::kNative4K;
    }
    if (logical == 512 && physical == 4096 &&
        info.createType == DISKLIB_CREATE_GARN_PASSTHROUGH_RDM) {
        return DiskFormat::kEmulated512;
    }
    if (logical != 512 || physical != 512) {
        HRB_LOG("Unknown disk logicalSectorSize/physicalSectorSize(%d/%d)", logical, physical);
    }
    return DiskFormat::k512;
}

// The key that the disk is locked with, if it is one of a key provider.
ECode ReadKeyId(DiskLibHandle disk, const std::string& path, DiskInfo* info) {
    KeySafe* record = nullptr;
    const DiskLibError error = DiskLib_GetKeySafe(disk, &record);
    const OwnedKeySafe safe(record);
    if (!DiskLibOk(error)) {
        DiskFailure(error, "DiskLib_GetKeySafe", path);
        return tse::Modified(ECode::Disk, ECode::Disk);
    }
    if (safe == nullptr) {
        return ECode::Success;
    }
    const KeyLocator* locks = KeySafe_GetLocators(safe.get());
    if (locks == nullptr) {
        tse::SetError(ECode::KeySafe, "key locator pairs is nullptr");
        return ECode::KeySafe;
    }
    constexpr uint32_t linkByProvider = 7;
    for (KeyLocator* lock = KeyLocator_ListFirst(locks); lock != nullptr;
         lock = KeyLocator_ListNext(locks, lock)) {
        const KeyLocatorPair* pair = KeyLocator_GetPair(lock);
        const KeyLocator* key = pair != nullptr ? pair->lockingLocator : nullptr;
        if (key != nullptr && KeyLocator_GetType(key) == linkByProvider) {
            const KeyLocatorIndirect* link = KeyLocator_GetIndirect(key);
            info->keyProviderId = link->fqid.providerId;
            info->keyId = link->fqid.keyId;
            break;
        }
    }
    return ECode::Success;
}

int32_t ReadControlFlags(DiskLibHandle disk, bool isBase) {
    std::string text;
    bool found = false;
    int32_t flags = 0;
    if (ReadDiskKey(disk, "hrb.controlFlags", text, found) != ECode::Success) {
        tse::IgnoreError();
    }
    if (found && StrUtil_StrToInt(&flags, text.c_str()) && flags >= 0) {
        return flags;
    }
    return isBase ? Util::kDefaultControlFlags : unknownControlFlags;
}

ECode Missing(const char* text) {
    tse::SetError(ECode::NotFound, text);
    return ECode::NotFound;
}

// `isBase`: a key that is missing is missing from the disk.
ECode FillFromKeys(DiskLibHandle disk, DiskInfo::Flags flags, bool isBase, DiskInfo* info) {
    bool isVoid = false;
    ECode result = ReadDiskUuid(disk, info->uuid, isVoid);
    if (result != ECode::Success) {
        return result;
    }
    if (info->uuid == nullptr && isBase && (flags & DiskInfo::kUuid) != 0) {
        return Missing("Hrb Uuid not found.");
    }
    std::string text;
    bool found = false;
    if ((flags & DiskInfo::kName) != 0) {
        result = ReadDiskKey(disk, "hrb.name", text, found);
        if (result == ECode::Success && found) {
            result = ObjectName::Create(text, info->name);
        }
        if (result != ECode::Success) {
            return result;
        }
        if (!found && isBase) {
            return Missing("HRB Name not found.");
        }
    }
    if ((flags & DiskInfo::kCreateTime) != 0) {
        result = ReadDiskKey(disk, "hrb.createTime", text, found);
        if (result != ECode::Success) {
            return tse::Modified(result, ECode::Disk);
        }
        if (!found && isBase) {
            return Missing("HRB CreateTime not found.");
        }
        int64_t time = 0;
        if (found && StrUtil_StrToInt64(&time, text.c_str())) {
            info->createTime = time;
        }
    }
    const int32_t control = ReadControlFlags(disk, isBase);
    if ((flags & DiskInfo::kControlFlags) != 0) {
        info->controlFlags = control;
    }
    if ((flags & DiskInfo::kChangeTracking) != 0) {
        info->changeTracking = (control & Util::kChangeTrackingBit) != 0;
    }
    if ((flags & DiskInfo::kRelocationDisabled) != 0) {
        info->relocationDisabled = (control & Util::kRelocationDisabledBit) != 0;
    }
    return ECode::Success;
}

ECode FillFromDisk(DiskLibHandle disk, DiskInfo::Flags flags, const std::string& path,
                   DiskInfo* info) {
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(disk, &record);
    const OwnedDiskLibInfo known(record);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_GetInfo", path);
    }
    const uint64_t capacity = known->capacity * DISKLIB_SECTOR_SIZE;
    if ((flags & DiskInfo::kVersion) != 0) {
        info->descriptorVersion = static_cast<uint32_t>(known->maxDescVersion);
    }
    if ((flags & DiskInfo::kCapacity) != 0) {
        info->capacityBytes = capacity;
    }
    if ((flags & DiskInfo::kAllocated) != 0) {
        const uint64_t allocated = Util::GetDiskAllocatedBytes(path, disk, 1);
        info->allocatedBytes = allocated != UINT64_MAX ? allocated : capacity;
    }
    if ((flags & DiskInfo::kDevicePath) != 0 && known->devicePath != nullptr) {
        info->devicePath = known->devicePath;
    }
    if ((flags & DiskInfo::kDiskType) != 0) {
        info->diskType = TypeOf(*known);
    }
    if ((flags & DiskInfo::kDiskFormat) != 0) {
        info->diskFormat = FormatOf(*known);
    }
    if ((flags & DiskInfo::kFilters) != 0) {
        info->filterNames.assign(known->ioFilters, known->ioFilters + known->numIOFilters);
    }
    if ((flags & DiskInfo::kKey) != 0) {
        const ECode result = ReadKeyId(disk, path, info);
        if (result != ECode::Success) {
            return result;
        }
    }
    if ((flags & DiskInfo::kNativeSnapshots) != 0) {
        const ObjLibError objError = ObjLib_IsCapabilitySupportedByObjID(
            nullptr, known->objParams, "nativePossible", &info->nativeSnapshotSupported);
        if (objError != OBJLIB_SUCCESS) {
            return ObjectFailure(objError, "ObjLib_IsCapabilitySupportedByObjID");
        }
    }
    if ((flags & DiskInfo::kTrackingActive) != 0) {
        info->changeTrackingActive = DiskLib_BlockTrackIsActive(disk);
    }
    return ECode::Success;
}

ECode Fill(const std::shared_ptr<DiskPath>& path, DiskInfo::Flags flags, DiskLibHandle disk,
           DiskLibOpenFlags openFlags, DiskInfo* info) {
    if ((flags & DiskInfo::kPath) != 0) {
        info->path = path;
    }
    const bool opened = (openFlags & OPEN_PARENT) != 0;
    std::shared_ptr<DiskPath> parent;
    if ((flags & DiskInfo::kParentPath) != 0 || ((flags & ofBase) != 0 && !opened)) {
        const ECode result = ReadParent(disk, path->Value(), parent);
        if (result != ECode::Success) {
            return result;
        }
    }
    if ((flags & DiskInfo::kParentPath) != 0) {
        info->parentPath = parent;
    }
    if ((flags & DiskInfo::kObjectId) != 0) {
        ObjType type = OBJ_TYPE_FILE;
        const ObjLibError error = ObjLib_PathToType(path->CValue(), &type);
        if (error != OBJLIB_SUCCESS) {
            return ObjectFailure(error, "ObjLib_PathToType");
        }
        if (type != OBJ_TYPE_FILE) {
            const ECode result = ReadObjectId(disk, info->objectId);
            if (result != ECode::Success) {
                return result;
            }
        }
    }
    ECode result = ECode::Success;
    if ((flags & (ofBase | ofOpenDisk)) != 0) {
        result = FillFromKeys(disk, flags, opened || parent == nullptr, info);
    }
    return result == ECode::Success && (flags & ofOpenDisk) != 0
               ? FillFromDisk(disk, flags, path->Value(), info)
               : result;
}

}  // namespace

ECode ReadObjectId(DiskLibHandle disk, std::string& id) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_GetObjectIdByLinkOffset(disk, 0, &text);
    const Owned<char> object(text);
    if (!DiskLibOk(error)) {
        DiskFailure(error, "DiskLib_GetObjectId", "");
        return tse::Modified(ECode::Disk, ECode::Disk);
    }
    char* unique = nullptr;
    const ObjLibError objError = ObjLib_GetUniqueID(object.get(), &unique);
    const Owned<char> owned(unique);
    if (objError != OBJLIB_SUCCESS) {
        return ObjectFailure(objError, "ObjLib_GetUniqueID");
    }
    if (unique == nullptr || *unique == '\0') {
        return Missing("HRB backing ojbect id not found in datastore.");
    }
    id = unique;
    return ECode::Success;
}

ECode Util::GetDiskInfo(const std::shared_ptr<DiskPath>& disk, DiskInfo::Flags flags,
                        std::shared_ptr<DiskInfo>& info, DiskLibHandle handle,
                        DiskLibOpenFlags openFlags) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr.");
    }
    info = std::make_shared<DiskInfo>();
    if (flags == 0) {
        return ECode::Success;
    }
    if (openFlags == 0) {
        openFlags = OPEN_NOIO | ((flags & ofBase) != 0 && handle == nullptr ? OPEN_PARENT : 0);
    }
    if (handle != nullptr) {
        return Fill(disk, flags, handle, openFlags, info.get());
    }
    OwnedDisk own;
    if (OpenDisk(disk->Value(), openFlags, own) != ECode::Success) {
        // Its data may be out of reach, but not what its descriptor says.
        tse::IgnoreError();
        openFlags = (openFlags & ~OPEN_NOIO) | OPEN_INFO_ONLY;
        const ECode result = OpenDisk(disk->Value(), openFlags, own);
        if (result != ECode::Success) {
            return result;
        }
    }
    return Fill(disk, flags, own.get(), openFlags, info.get());
}

uint64_t Util::GetDiskAllocatedBytes(const std::string& path, DiskLibHandle handle,
                                     uint32_t numLinks) {
    DiskLibSizeInfo size = {};
    const DiskLibError error = DiskLib_GetSize(handle, 0, numLinks, &size);
    if (!DiskLibOk(error)) {
        Warning("HRBLIB-Util:DiskLib_GetSize failed on disk '%s': %s (%d).\n", path.c_str(),
                DiskLib_Err2String(error), error);
        return UINT64_MAX;
    }
    return size.sizes[DISKLIB_SIZE_ALLOCATED];
}

ECode Util::GetParentPath(const std::shared_ptr<DiskPath>& disk,
                          std::shared_ptr<DiskPath>& parent) {
    parent.reset();
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr.");
    }
    DiskLink link;
    const ECode result = link.Open(disk);
    parent = link.parent;
    return result;
}

ECode Util::IsNativeChild(const std::shared_ptr<DiskPath>& disk, bool& isNative) {
    DiskLink link;
    const ECode result = link.Open(disk);
    isNative = result == ECode::Success && link.IsNativeChild();
    return result;
}

}  // namespace HrbLib
