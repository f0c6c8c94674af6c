// Looks into disks, link by link: descriptors alone, without I/O and without locks.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "disk/diskLib.h"
#include "disk/diskLibInfoInt.h"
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
ECode OpenDisk(const std::string& path, DiskLibOpenFlags flags, OwnedDisk& disk,
               OwnedDiskLibInfo* info = nullptr);

// The identity of an open disk. Empty when it has none; `isVoid` tells whether it says so itself.
ECode ReadDiskUuid(DiskLibHandle disk, std::shared_ptr<DiskUuid>& uuid, bool& isVoid);
// A key of an open disk, `found` FALSE without one.
ECode ReadDiskKey(DiskLibHandle disk, const char* key, std::string& value, bool& found);

// Of an open disk's uppermost link; empty for a base.
ECode ReadParent(DiskLibHandle disk, const std::string& path, std::shared_ptr<DiskPath>& parent);

using DiskKeys = std::map<std::string, std::string>;
// All in one update of the link's descriptor.
ECode WriteDiskKeys(const std::string& link, const DiskKeys& keys);

struct DiskLink {
    std::shared_ptr<DiskPath> path;
    std::shared_ptr<DiskPath> parent;  // empty for a base
    OwnedDisk disk;
    OwnedDiskLibInfo info;

    ECode Open(const std::shared_ptr<DiskPath>& descriptor);
    // Whether the storage made it as a snapshot.
    bool IsNativeChild() const {
        return info->nativeParentHint != nullptr && *info->nativeParentHint != '\0';
    }
    // Removes the keys that begin so.
    ECode RemoveKeys(const std::string& prefix) const;
};

// Visits the links of a disk from its running point to its base. `links` gets their descriptors;
// after a failure the link that failed is the last.
ECode WalkDiskChain(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                    const std::function<ECode(const DiskLink&)>& visit);
// With the disk's identity: that of the first link that has one. It is mostly the base; a linked
// clone has its own further up, or says there that it has none.
ECode ReadDiskChain(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                    std::shared_ptr<DiskUuid>& uuid);
// Only the links that are the disk's own: a linked clone stands on those of another disk. With the
// text of the disk's identity, empty without one. After a failure there are the links above the one
// that failed.
ECode FindOwnLinks(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                   std::string& identity);

}  // namespace HrbLib
