// What a host says about a first-class disk that it wants.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "hrb/diskInfo.h"

namespace HrbLib {

struct DiskCreateParam {
    std::shared_ptr<DatastorePath> datastore;  // or a folder below it, which the disk then lies in
    std::shared_ptr<ObjectName> name;
    std::string devicePath;      // of a raw device map
    uint64_t capacityBytes = 0;  // of anything else: at least 1 MiB
    std::string policy;          // for the storage; may be empty
    DiskType diskType = DiskType::kNone;
    bool changeTracking = false;
    DiskFormat sectorFormat = DiskFormat::kDefault;
};

}  // namespace HrbLib
