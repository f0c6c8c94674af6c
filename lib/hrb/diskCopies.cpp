// First-class disks at other places: clones, which are disks of their own, and disks that move.
#include <algorithm>
#include <cstring>
#include <optional>

#include "base/owned.h"
#include "hrb/disk.h"
#include "hrb/diskRecordsInt.h"
#include "hrb/jptClientInt.h"
#include "io/file.h"
#include "system/featureState.h"

namespace HrbLib {

namespace {

using Snapshots = std::vector<std::shared_ptr<DiskSnapshot>>;

// The snapshots that a copy gets, one entry for each link below its uppermost one.
ECode ReadSnapshots(const IDisk::Path& source, const DiskRelocateParam& param, Snapshots& snapshots,
                    bool& any) {
    const ECode result =
        DiskSnapshotProviderFactory::GetProvider()->GetSnapshotInfo(source, snapshots);
    if (param.skipTopLink && !snapshots.empty()) {
        snapshots.erase(snapshots.begin());
    }
    any = std::ranges::any_of(snapshots, [](const auto& link) { return link->id != nullptr; });
    return result;
}

// Both have folders of the same name for somebody.
bool AreSame(const IDisk::Datastore& a, const IDisk::Datastore& b) {
    const Owned<char> first(File_FullPath(a->CValue()));
    const Owned<char> second(File_FullPath(b->CValue()));
    return a->Value() == b->Value() ||
           (first != nullptr && second != nullptr && strcmp(first.get(), second.get()) == 0);
}

// The snapshots of a clone are others than those of its source.
ECode StampSnapshots(const IDisk& disks, const IDisk::Path& clone, const Snapshots& snapshots) {
    std::vector<std::string> links;
    ECode result = WalkDiskChain(clone, links, [](const DiskLink&) { return ECode::Success; });
    for (size_t i = 0; i < snapshots.size() && result == ECode::Success; i++) {
        if (snapshots[i]->id == nullptr) {
            continue;
        }
        if (i + 1 >= links.size()) {
            return Refuse("The clone lacks snapshots", "path", clone->Value());
        }
        IDisk::Path link;
        IDisk::Snapshot snapshot;
        result = DiskPath::Create(links[i + 1], link);
        if (result == ECode::Success) {
            result = disks.StampNewSnapshotInfo(link, "ClonedHrbSnapshot", snapshot);
        }
    }
    return result;
}

// From here on the record stands for a disk that is there. It may have been given up meanwhile.
ECode Settle(const IDisk::Datastore& datastore, const IDisk::Uuid& uuid, const IDisk::Path& disk,
             uint64_t& pts) {
    const ECode result =
        gCatalog->SetTentative(datastore, uuid, 0, StorageData::kTentativeExistence, pts);
    if (result == ECode::Success) {
        return result;
    }
    tse::LogAndHandleError(result);  // else the validator settles it
    return result == ECode::NotFound ? AddRecord(datastore, uuid, disk, pts) : ECode::Success;
}

// Marks the record of a disk that is about to move, until it has.
class MovingRecord {
public:
    MovingRecord(const IDisk::Datastore& datastore, const IDisk::Uuid& uuid)
        : mDatastore(datastore), mUuid(uuid) {}
    ~MovingRecord() {
        mCopy.reset();
        if (mMarked) {
            const KeepPendingError keep;
            Mark(0);
        }
    }
    MovingRecord(const MovingRecord&) = delete;
    MovingRecord& operator=(const MovingRecord&) = delete;

    ECode Begin() {
        const ECode result = Mark(StorageData::kTentativeExistence);
        mMarked = result == ECode::Success;
        if (mMarked) {
            mCopy.emplace(mDatastore, mUuid);
        }
        return result;
    }
    // The disk has gone. A record that can't be removed stays tentative, and soon goes by itself.
    void MoveOut() {
        mCopy.reset();
        mMarked = false;
        const ECode result = gCatalog->MoveOut(mDatastore, mUuid);
        if (result != ECode::Success) {
            tse::LogAndHandleError(result);
        }
    }

private:
    ECode Mark(StorageData::ETentative state) {
        uint64_t pts = 0;
        return gCatalog->SetTentative(mDatastore, mUuid, state, StorageData::kTentativeExistence,
                                      pts);
    }

    const IDisk::Datastore mDatastore;
    const IDisk::Uuid mUuid;
    std::optional<CopyMark> mCopy;
    bool mMarked = false;
};

}  // namespace

ECode DiskImpl::Clone(const Datastore& datastore, const Uuid& uuid, const DiskCloneParam& param,
                      Info& info, uint64_t& pts) const {
    ECode result = Util::ValidateDiskParam(datastore, uuid);
    if (result != ECode::Success) {
        return result;
    }
    if (param.diskType == DiskType::kRawDeviceMap ||
        param.diskType == DiskType::kPassThroughDeviceMap) {
        return Refuse("Clone to VRDM or PRDM not supported");
    }
    if (param.datastore == nullptr) {
        return Refuse("DatastorePath in clone parameter is null");
    }
    if (param.name == nullptr) {
        return Refuse("Name in clone parameter is null");
    }
    Path source, clone;
    Uuid made;
    Snapshots snapshots;
    bool hasSnapshots = false;
    result = FindDisk(datastore, uuid, source);
    if (result == ECode::Success) {
        result = Util::ValidateCryptoParam(source, param.policy, param.crypto.type);
    }
    if (result == ECode::Success) {
        result = ReadSnapshots(source, param, snapshots, hasSnapshots);
    }
    if (result == ECode::Success && param.consolidate && hasSnapshots) {
        tse::SetError(ECode::NotSupported, "A disk with HRB snapshots can't be consolidated.");
        return ECode::NotSupported;
    }
    if (result == ECode::Success) {
        result = DiskUuid::GenerateRandom(made);
    }
    if (result == ECode::Success) {
        result = Util::GenerateDiskPath(
            param.placementPath != nullptr ? param.placementPath : param.datastore, clone);
    }
    if (result != ECode::Success) {
        return result;
    }
    Util::DiskGuard guard(param.datastore, made, clone);
    result = guard.Begin();
    if (result == ECode::Success) {
        result = gCatalog->Add(param.datastore, made, clone, StorageData::kTentativeExistence, pts);
    }
    if (result == ECode::Success) {
        const CopyMark copying(param.datastore, made);
        result = JptClient(true).CopyFile(source, param, clone);
    }
    Info before;
    if (result == ECode::Success) {
        result = Util::GetDiskInfo(source, DiskInfo::kControlFlags, before);
    }
    if (result == ECode::Success) {
        result = Util::ClobberHRBMetadataUtil(clone, true);  // what it has brought along
    }
    if (result == ECode::Success) {
        const int32_t others = before->controlFlags & ~Util::kChangeTrackingBit;
        result =
            Util::LabelWholeDisk(clone, made, param.name, Util::kNow,
                                 others | (param.changeTracking ? Util::kChangeTrackingBit : 0));
    }
    if (result == ECode::Success) {
        result = StampSnapshots(*this, clone, snapshots);
    }
    Info after;
    if (result == ECode::Success) {
        result = Util::GetDiskInfo(clone, DiskInfo::kAll, after);
    }
    if (result == ECode::Success) {
        result = guard.Finish();
    }
    if (result == ECode::Success) {
        result = Settle(param.datastore, made, clone, pts);
    }
    if (result == ECode::Success) {
        guard.Accept();
        after->tentative = false;
        info = after;
    }
    return result;
}

ECode DiskImpl::Relocate(const Datastore& datastore, const Uuid& uuid,
                         const DiskRelocateParam& param, Info& info) const {
    ECode result = Util::ValidateDiskParam(datastore, uuid);
    if (result != ECode::Success) {
        return result;
    }
    if (param.datastore == nullptr) {
        return Refuse("DatastorePath in relocate parameter is null");
    }
    if (AreSame(datastore, param.datastore)) {
        return Refuse("No datastore change for relocate.");
    }
    Path source, copy;
    std::shared_ptr<StorageData> record;
    result = FindDisk(datastore, uuid, source, &record);
    if (result == ECode::Success && record->TentativeState() != 0) {
        tse::SetError(ECode::BadState, "Disk is in tentative state and cannot be operated.");
        return ECode::BadState;
    }
    Snapshots snapshots;
    bool hasSnapshots = false;
    if (result == ECode::Success) {
        result = ReadSnapshots(source, param, snapshots, hasSnapshots);
    }
    if (result == ECode::Success && param.consolidate && hasSnapshots) {
        return Refuse("A disk with HRB snapshots can't be consolidated.");
    }
    Info before;
    if (result == ECode::Success) {
        result = Util::GetDiskInfo(source,
                                   DiskInfo::kName | DiskInfo::kCreateTime |
                                       DiskInfo::kControlFlags | DiskInfo::kRelocationDisabled,
                                   before);
    }
    if (result == ECode::Success && before->relocationDisabled) {
        tse::SetError(ECode::BadState, "Relocation disabled.");
        return ECode::BadState;
    }
    if (result == ECode::Success) {
        result = Util::ValidateCryptoParam(source, param.policy, param.crypto.type);
    }
    if (result == ECode::Success) {
        result = Util::GenerateDiskPath(
            param.placementPath != nullptr ? param.placementPath : param.datastore, copy);
    }
    MovingRecord moving(datastore, uuid);
    if (result == ECode::Success) {
        result = moving.Begin();
    }
    if (result != ECode::Success) {
        return result;
    }
    Util::DiskGuard guard(param.datastore, uuid, copy);
    auto client = std::make_unique<JptClient>(false);
    result = guard.Begin();
    if (result == ECode::Success) {
        result = client->CopyFile(source, param, copy);
    }
    if (result == ECode::Success) {
        result = Util::LabelWholeDisk(copy, uuid, before->name, before->createTime,
                                      before->controlFlags);
    }
    if (result == ECode::Success && hasSnapshots) {
        result = DiskSnapshotProviderFactory::GetProvider()->RestampSnapshotInfo(copy, snapshots);
    }
    Info after;
    if (result == ECode::Success) {
        result = Util::GetDiskInfo(copy, DiskInfo::kAll, after);
    }
    uint64_t pts = 0;
    if (result == ECode::Success) {
        result = guard.Finish();
    }
    if (result == ECode::Success) {
        result = AddRecord(param.datastore, uuid, copy, pts);
    }
    if (result != ECode::Success) {
        return result;
    }
    client.reset();
    Path left;
    result = Util::DeleteDisk(source, uuid, &left);
    if (result != ECode::Success) {
        // Somebody uses the disk where it was: it stays there, unless the host looks after that.
        if (left != nullptr && left->Value() == source->Value() && !param.skipTopLink) {
            return result;
        }
        tse::LogAndHandleError(result);
    }
    guard.Accept();
    if (left == nullptr) {
        moving.MoveOut();
    } else if (gCatalog->PatchPath(datastore, uuid, left, pts) != ECode::Success) {
        tse::IgnoreError();  // a reconcile finds what is left
    }
    after->tentative = false;
    info = after;
    return ECode::Success;
}

}  // namespace HrbLib
