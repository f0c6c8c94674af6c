// What a host can learn of a first-class disk.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "hrb/identities.h"
#include "hrb/paths.h"

namespace HrbLib {

enum class DiskType : uint32_t {
    kNone = 0,
    kThin = 1,
    kEagerZeroedThick = 2,
    kLazyZeroedThick = 3,
    kRawDeviceMap = 4,
    kPassThroughDeviceMap = 5,
    kUnknown = 6,
};

// The sizes of sectors, logical and physical.
enum class DiskFormat : uint32_t {
    kDefault = 0,  // as the library chooses
    kNative4K = 1,
    k512 = 2,
    kEmulated512 = 3,  // 512 on 4096
};

struct DiskInfo {
    // Which fields to fill: a set of bits.
    using Flags = uint32_t;
    static constexpr Flags kUuid = 0x1;  // a disk without one is a failure then
    static constexpr Flags kObjectId = 0x2;
    static constexpr Flags kPath = 0x4;
    static constexpr Flags kParentPath = 0x8;
    static constexpr Flags kName = 0x10;
    static constexpr Flags kDevicePath = 0x20;
    static constexpr Flags kCapacity = 0x40;
    static constexpr Flags kAllocated = 0x80;
    static constexpr Flags kDiskType = 0x100;
    static constexpr Flags kTentative = 0x400;  // the catalog's, for a disk asked by its identity
    static constexpr Flags kCreateTime = 0x800;
    static constexpr Flags kFilters = 0x1000;
    static constexpr Flags kControlFlags = 0x2000;
    static constexpr Flags kChangeTracking = 0x4000;
    static constexpr Flags kRelocationDisabled = 0x8000;
    static constexpr Flags kKey = 0x30000;
    static constexpr Flags kNativeSnapshots = 0x40000;
    static constexpr Flags kTrackingActive = 0x80000;
    static constexpr Flags kVersion = 0x100000;
    static constexpr Flags kDiskFormat = 0x200000;
    static constexpr Flags kAll = 0xFFFFFDFF;

    std::shared_ptr<DiskUuid> uuid;
    std::string objectId;
    std::shared_ptr<DiskPath> path;
    std::shared_ptr<DiskPath> parentPath;
    uint32_t descriptorVersion = 0;
    std::shared_ptr<ObjectName> name;
    int64_t createTime = -1;  // in microseconds since 1970; -1: not known
    std::string devicePath;
    uint64_t capacityBytes = UINT64_MAX;
    uint64_t allocatedBytes = UINT64_MAX;
    DiskType diskType = DiskType::kNone;
    bool tentative = true;
    int32_t controlFlags = 0;  // with the next two
    bool changeTracking = false;
    bool relocationDisabled = false;
    std::string keyId;
    std::string keyProviderId;
    bool nativeSnapshotSupported = false;
    bool changeTrackingActive = false;
    DiskFormat diskFormat = DiskFormat::kDefault;
    std::vector<std::string> filterNames;
};

// Finds out about disks by their identity: a part of the interface to first-class disks.
class IDiskInfoSource {
public:
    virtual ~IDiskInfoSource() = default;
    virtual ECode GetInfo(const std::shared_ptr<DatastorePath>& datastore,
                          const std::shared_ptr<DiskUuid>& uuid, DiskInfo::Flags flags,
                          std::shared_ptr<DiskInfo>& info) const = 0;
};

}  // namespace HrbLib
