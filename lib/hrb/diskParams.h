// What a host says about first-class disks that it wants: new ones, copies, and disks at another
// place.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "disk/diskLibTypes.h"
#include "hrb/diskInfo.h"

namespace HrbLib {

// What is to become of a disk's encryption. Keys are those of a key provider that the host knows
// (platform/keyLocator.h).
struct DiskCrypto {
    enum CryptoType : uint32_t {
        kNoChange = 0,
        kEncrypt = 1,
        kDecrypt = 2,
        kDeepRecrypt = 3,     // the data is encrypted anew
        kShallowRecrypt = 4,  // its key is locked for another one
    };

    CryptoType type = kNoChange;
    std::string keyId;
    std::string keyProviderId;
};

struct DiskCreateParam {
    std::shared_ptr<DatastorePath> datastore;  // or a folder below it, which the disk then lies in
    std::shared_ptr<ObjectName> name;
    std::string devicePath;      // of a raw device map
    uint64_t capacityBytes = 0;  // of anything else: at least 1 MiB
    std::string policy;          // for the storage; may be empty
    DiskType diskType = DiskType::kNone;
    bool changeTracking = false;
    DiskFormat sectorFormat = DiskFormat::kDefault;
    DiskCrypto crypto;  // kEncrypt, with a policy that asks for it; else the disk is plain
};

struct DiskRelocateParam {
    std::shared_ptr<DatastorePath> datastore;
    std::string deviceName;  // of a raw device map
    std::string policy;
    DiskType diskType = DiskType::kNone;  // must be given
    bool consolidate = false;             // into one link; not for disks with snapshots
    DiskCrypto crypto;
    std::shared_ptr<DatastorePath> placementPath;  // a folder for the disk, if not any
    DiskLibProgressFunc progress = nullptr;        // told of each link's copy by itself
    void* progressData = nullptr;
    bool skipTopLink = false;  // leaves out what was written since the last snapshot
};

struct DiskCloneParam : DiskRelocateParam {
    std::shared_ptr<ObjectName> name;
    bool changeTracking = false;
};

}  // namespace HrbLib
