// What a host can learn of a first-class disk.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "hrb/identities.h"
#include "hrb/paths.h"

namespace HrbLib {

struct DiskInfo {
    // Which fields to fill: a set of bits.
    using Flags = uint32_t;
    static constexpr Flags kUuid = 0x1;  // a disk without one is a failure then
    static constexpr Flags kName = 0x10;
    static constexpr Flags kCapacity = 0x40;
    static constexpr Flags kTentative = 0x400;

    std::shared_ptr<DiskUuid> uuid;
    std::string objectId;
    std::shared_ptr<DiskPath> path;
    std::shared_ptr<DiskPath> parentPath;
    uint32_t descriptorVersion = 0;
    std::shared_ptr<ObjectName> name;
    int64_t createTime = -1;
    std::string devicePath;
    uint64_t capacityBytes = UINT64_MAX;
    uint64_t allocatedBytes = UINT64_MAX;
    uint32_t diskType = 0;
    bool tentative = true;
    int32_t controlFlags = 0;
    bool changeTracking = false;
    bool relocationDisabled = false;
    std::string keyId;
    std::string keyProviderId;
    bool nativeSnapshotSupported = false;
    bool changeTrackingActive = false;
    uint32_t diskFormat = 0;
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
