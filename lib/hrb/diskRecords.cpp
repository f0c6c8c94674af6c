/*
 * Looks up and adds the catalog's records of disks. A lookup gives the path of a finished disk;
 * adding copes with a record that is already there, by comparing its path with the links of the
 * disk to be added.
 */
#include "hrb/diskRecordsInt.h"

#include <algorithm>

#include "hrb/diskUtilInt.h"
#include "hrb/draftsInt.h"
#include "io/file.h"

namespace HrbLib {

ECode FindDisk(const std::shared_ptr<DatastorePath>& datastore,
               const std::shared_ptr<DiskUuid>& uuid, std::shared_ptr<DiskPath>& path,
               std::shared_ptr<StorageData>* record) {
    ECode result = Util::ValidateDiskParam(datastore, uuid);
    // Unfinished disks are refused before the catalog is asked.
    if (result == ECode::Success && IsDraft(*uuid)) {
        tse::SetError(ECode::NotFound, "The disk isn't finished");
        return ECode::NotFound;
    }
    std::shared_ptr<StorageData> found;
    if (result == ECode::Success) {
        result = gCatalog->Get(datastore, uuid, found);
    }
    if (result == ECode::Success) {
        result = found->DiskPath(path);
    }
    if (result == ECode::Success && record != nullptr) {
        *record = found;
    }
    return result;
}

ECode AddRecord(const std::shared_ptr<DatastorePath>& datastore,
                const std::shared_ptr<DiskUuid>& uuid, const std::shared_ptr<DiskPath>& disk,
                uint64_t& pts) {
    const ECode result = gCatalog->Add(datastore, uuid, disk, 0, pts);
    // Only Exists is looked into further; success and other failures go straight back.
    if (result != ECode::Exists) {
        return result;
    }
    std::shared_ptr<DiskPath> recorded;
    std::vector<std::string> links;
    const auto isRecorded = [&](const std::string& link) {
        return File_IsSameFile(link.c_str(), recorded->CValue());
    };
    {
        const KeepPendingError keep;
        // The Exists error stays pending meanwhile, as it is the answer if the recorded path isn't
        // one of the disk's links or can't be found out.
        if (FindDisk(datastore, uuid, recorded) != ECode::Success ||
            WalkDiskChain(disk, links, [](const DiskLink&) { return ECode::Success; }) !=
                ECode::Success ||
            std::ranges::none_of(links, isRecorded)) {
            return result;
        }
    }
    tse::IgnoreError();
    Log("HRBLIB-DiskImpl:Reconcile thread already added the HRB uuid that is being registered = "
        "%s\n",
        uuid->AsString().c_str());
    // A write to one of its parents would cut off the disk.
    return isRecorded(disk->Value()) ? ECode::Success
                                     : gCatalog->UpdatePath(datastore, uuid, disk, pts);
}

}  // namespace HrbLib
