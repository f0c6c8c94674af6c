// Looks into disks for the identity that they carry.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "disk/diskLib.h"
#include "hrb/identities.h"
#include "hrb/paths.h"

namespace HrbLib {

struct DiskCloser {
    void operator()(DiskLibHandleInt* disk) const {
        DiskLib_Close(disk);
    }
};
using OwnedDisk = std::unique_ptr<DiskLibHandleInt, DiskCloser>;

// Sets the pending error for a call that failed: NotFound for a missing file, ParentUnavailable,
// else Disk.
ECode DiskFailure(DiskLibError error, const char* function, const std::string& path);

// The identity of an open disk. Empty when it has none; `isVoid` tells whether it says so itself.
ECode ReadDiskUuid(DiskLibHandle disk, std::shared_ptr<DiskUuid>& uuid, bool& isVoid);

// The links of a disk from its running point to its base, by their descriptors, and its identity:
// that of the first link that has one. It is mostly the base; a linked clone has its own further
// up, or says there that it has none. After a failure the link that failed is the last.
ECode ReadDiskChain(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                    std::shared_ptr<DiskUuid>& uuid);

}  // namespace HrbLib
