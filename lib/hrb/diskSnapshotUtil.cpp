// Snapshots of disks that the catalog knows.
#include "base/hostType.h"
#include "hrb/diskRecordsInt.h"
#include "hrb/diskUtilInt.h"
#include "system/featureState.h"

namespace HrbLib {

namespace {

// The time is that of this call, so the information is built right before it is handed to the
// provider.
std::map<std::string, std::string> InformationOf(const SnapshotUuid& snapshot,
                                                 const std::string& description) {
    int64_t now = 0;
    Hostinfo_GetTimeOfDay(&now);
    return {{DiskSnapshot::HRB_SNAPID, snapshot.AsString()},
            {DiskSnapshot::HRB_SNAPCREATETIME, std::to_string(now)},
            {DiskSnapshot::HRB_SNAPDESCRIPTION, description}};
}

// A running point that isn't noted doesn't keep the disk from being used.
void StampRunningPoint(const std::shared_ptr<DiskPath>& disk) {
    // With the feature off no chain is walked. A failure ends here as a warning, and its pending
    // error is dropped so that it doesn't reach the caller's result.
    if (FeatureState_IsOn(FEATURE_CATALOG_RECONCILE) &&
        Util::StampRunningPointOnDiskPath(disk) != ECode::Success) {
        Warning("HRBLIB-Util:Unable to stamp the running-pt on the BaseDisk of the Disk Chain\n");
        tse::IgnoreError();
    }
}

// Asked after a catalog call that failed, to learn whether the record has the new path all the
// same. The error of that call is kept; a lookup that fails counts as no.
bool IsRecorded(const std::shared_ptr<DatastorePath>& datastore,
                const std::shared_ptr<DiskUuid>& uuid, const std::shared_ptr<DiskPath>& disk) {
    const KeepPendingError keep;
    std::shared_ptr<DiskPath> recorded;
    return FindDisk(datastore, uuid, recorded) == ECode::Success &&
           recorded->Value() == disk->Value();
}

}  // namespace

ECode Util::GetDiskSnapshotPath(const std::shared_ptr<DiskPath>& disk,
                                const std::shared_ptr<SnapshotUuid>& snapshot,
                                std::shared_ptr<DiskPath>& path) {
    // Without a snapshot `path` stays as the caller set it.
    if (snapshot == nullptr) {
        return ECode::Success;
    }
    std::vector<std::shared_ptr<DiskSnapshot>> snapshots;
    const ECode result =
        DiskSnapshotProviderFactory::GetProvider()->GetSnapshotInfo(disk, snapshots);
    if (result != ECode::Success) {
        return result;
    }
    for (const auto& known : snapshots) {
        // The list has all links below the running point, and those that are no snapshots have no
        // id.
        if (known->id != nullptr && known->id->AsString() == snapshot->AsString()) {
            return DiskPath::Create(known->path, path);
        }
    }
    return Refuse("snapshot not found");
}

ECode Util::CreateDiskSnapshot(const std::shared_ptr<DiskUuid>& uuid,
                               const std::shared_ptr<DatastorePath>& datastore,
                               const std::shared_ptr<DiskPath>& disk,
                               const std::string& description,
                               std::shared_ptr<SnapshotUuid>& snapshot, uint64_t& pts) {
    std::shared_ptr<SnapshotUuid> made;
    std::shared_ptr<DiskPath> child;
    ECode result = SnapshotUuid::GenerateRandom(made);
    if (result == ECode::Success) {
        // The name is derived from the new id, so the draft can note the path before the link
        // exists. The provider derives the same one from the same id.
        result = NameLink(*disk, *made, child);
    }
    Draft draft(datastore, child);
    if (result == ECode::Success) {
        result = draft.Begin();
    }
    if (result == ECode::Success) {
        result = DiskSnapshotProviderFactory::GetProvider()->CreateSnapshot(
            disk, made, InformationOf(*made, description), child);
    }
    // Nothing was made or it has been undone; the draft ends, but the caller gets the first error,
    // not one from ending it.
    if (result != ECode::Success) {
        const KeepPendingError keep;
        draft.Finish();
        return result;
    }
    result = draft.Finish();
    if (result == ECode::Success) {
        StampRunningPoint(child);
        Log("Updating diskpath to point to newly created child path. uuid = %s, oldPath = %s, "
            "newPath = %s\n",
            uuid->AsString().c_str(), disk->CValue(), child->CValue());
        result = gCatalog->UpdatePath(datastore, uuid, child, pts);
    }
    // A failed update may have reached the catalog. The child may be removed only if the record
    // doesn't name it; otherwise the record would point to a link that is gone.
    if (result != ECode::Success && !IsRecorded(datastore, uuid, child)) {
        RemoveSnapshot(disk, child);  // else the disk's next write would cut it off
        return result;
    }
    // The record names the child in spite of the error, so the snapshot counts as made.
    if (result != ECode::Success) {
        tse::IgnoreError();
    }
    snapshot = made;
    return ECode::Success;
}

ECode Util::StampDiskSnapshotInfo(const std::shared_ptr<DiskPath>& disk,
                                  const std::string& description,
                                  std::shared_ptr<SnapshotUuid>& snapshot) {
    // Works on a copy, so the caller's pointer changes only after success. An id that is given is
    // used again, otherwise a new one is made.
    std::shared_ptr<SnapshotUuid> stamped = snapshot;
    ECode result = stamped == nullptr ? SnapshotUuid::GenerateRandom(stamped) : ECode::Success;
    if (result == ECode::Success) {
        result = DiskSnapshotProviderFactory::GetProvider()->StampDiskSnapshotInfo(
            disk, InformationOf(*stamped, description));
    }
    if (result == ECode::Success) {
        snapshot = stamped;
    }
    return result;
}

ECode Util::DeleteDiskSnapshot(const std::shared_ptr<DiskUuid>& uuid,
                               const std::shared_ptr<DatastorePath>& datastore,
                               const std::shared_ptr<DiskPath>& disk,
                               const std::shared_ptr<SnapshotUuid>& snapshot, uint64_t& pts) {
    // The provider calls this when the running point itself changes, that is, for the snapshot
    // right below it. If the old link can't be deleted afterwards, it is called again with the old
    // path to take the change back, so it must work in both directions.
    const auto record = [&](const std::shared_ptr<DiskPath>& runningPoint) {
        StampRunningPoint(runningPoint);
        Log("Updating diskpath to point to correct running point. uuid = %s, oldPath = %s, "
            "newPath = %s\n",
            uuid->AsString().c_str(), disk->CValue(), runningPoint->CValue());
        const ECode result = gCatalog->PatchPath(datastore, uuid, runningPoint, pts);
        // A record that already has the path counts as success; a failure here would make the
        // provider keep the old running point, which the record no longer names.
        if (result != ECode::Success && IsRecorded(datastore, uuid, runningPoint)) {
            tse::IgnoreError();
            return ECode::Success;
        }
        return result;
    };
    // The provider gets the datastore here because deleting notes the old link there until it is
    // gone.
    return DiskSnapshotProviderFactory::GetProvider(datastore)->DeleteSnapshot(
        disk, snapshot->AsString(), record);
}

}  // namespace HrbLib
