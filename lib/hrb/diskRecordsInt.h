// The catalog's records of disks, as the interface to first-class disks uses them.
#pragma once

#include <memory>

#include "catalog/catalog.h"

namespace HrbLib {

// Where the catalog says that a disk lies. `record` may be NULL.
ECode FindDisk(const std::shared_ptr<DatastorePath>& datastore,
               const std::shared_ptr<DiskUuid>& uuid, std::shared_ptr<DiskPath>& path,
               std::shared_ptr<StorageData>* record = nullptr);

// Adds the record of a disk. The catalog may have found the disk by itself, or a part of it; Exists
// when the identity is another disk's.
ECode AddRecord(const std::shared_ptr<DatastorePath>& datastore,
                const std::shared_ptr<DiskUuid>& uuid, const std::shared_ptr<DiskPath>& disk,
                uint64_t& pts);

// Keeps a record tentative while its disk is copied, however long that takes.
class CopyMark {
public:
    CopyMark(std::shared_ptr<DatastorePath> datastore, std::shared_ptr<DiskUuid> uuid)
        : mDatastore(std::move(datastore)), mUuid(std::move(uuid)) {
        gCatalog->BeginCopy(mDatastore, mUuid);
    }
    ~CopyMark() {
        gCatalog->EndCopy(mDatastore, mUuid);
    }
    CopyMark(const CopyMark&) = delete;
    CopyMark& operator=(const CopyMark&) = delete;

private:
    const std::shared_ptr<DatastorePath> mDatastore;
    const std::shared_ptr<DiskUuid> mUuid;
};

}  // namespace HrbLib
