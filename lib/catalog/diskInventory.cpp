#include "catalog/diskInventory.h"

#include <algorithm>

#include "catalog/catalogInt.h"
#include "catalog/sync_token.pb.h"
#include "hrb/draftsInt.h"

#define INVENTORY_LOG(level, format, ...) \
    Log_Level(level, "HRBLIB-DiskImpl:DiskInventory:" format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

namespace {

// Does the work on the storage of a datastore. Without a catalog there is nothing to do.
template <typename Work>
ECode WithCatalog(const std::shared_ptr<DatastorePath>& datastore, const Work& work) {
    const StorageGuard guard = gCatalog->State().GetDiskStorageIfExists(datastore);
    const ECode result = guard.Check();
    if (result == ECode::NotFound) {
        INVENTORY_LOG(logInfo, "Catalog not found for datastore: %s", datastore->CValue());
        tse::IgnoreError();
        return ECode::Success;
    }
    return result == ECode::Success ? work(guard->storage) : result;
}

std::shared_ptr<DiskCatalogInfo> Entry(DiskCatalogInfo::EState state, const CatalogKey& key,
                                       uint64_t vclock) {
    return std::make_shared<DiskCatalogInfo>(
        DiskCatalogInfo{state, DiskUuid::Create(key.Uuid()), vclock});
}

}  // namespace

ECode DiskInventoryImpl::List(const std::shared_ptr<DatastorePath>& datastore,
                              std::vector<std::shared_ptr<DiskUuid>>& disks) const {
    std::vector<CatalogKey> keys;
    const ECode result = WithCatalog(datastore, [&](RAStorage& storage) {
        return tse::Modified(storage.List(keys), ECode::Db);
    });
    if (result == ECode::Success) {
        disks.clear();
        disks.reserve(keys.size());
        for (const CatalogKey& key : keys) {
            const std::shared_ptr<DiskUuid> uuid = DiskUuid::Create(key.Uuid());
            if (!IsDraft(*uuid)) {
                disks.push_back(uuid);
            }
        }
    }
    return result;
}

ECode DiskInventoryImpl::Delta(const std::shared_ptr<DatastorePath>& datastore,
                               const std::string& fromToken, const OperationFn& onOperation,
                               const ActionFn& onAction, const ValueFn& onValue,
                               std::string& nextToken) const {
    ::Proto::SyncToken token;
    if (!token.ParseFromString(fromToken)) {
        tse::SetError(ECode::InvalidArgument, "from token array is not a valid sync token");
        return ECode::InvalidArgument;
    }
    RAStorage::DeltaResult delta;
    {
        const StorageGuard guard = gCatalog->State().GetDiskStorageIfSubscribed(datastore);
        ECode result = guard.Check();
        if (result != ECode::Success) {
            return result;
        }
        result = guard->storage.Delta(static_cast<uint32_t>(token.pts().value()), delta);
        if (result != ECode::Success) {
            return tse::Modified(result, ECode::Db);
        }
    }
    if (delta.isFull) {
        onOperation(kResetInventory);
    }
    for (const KeyChange& change : delta.changes) {
        const std::shared_ptr<DiskUuid> uuid = DiskUuid::Create(change.key.Uuid());
        if (change.action == ::Proto::kShardActionMoveOut) {
            onAction(kInventoryMoveOut, uuid);
            continue;
        }
        if (change.action == ::Proto::kShardActionRemove) {
            onAction(kInventoryRemove, uuid);
            continue;
        }
        std::shared_ptr<DiskInfo> info;
        const ECode result = mDisks->GetInfo(
            datastore, uuid,
            DiskInfo::kUuid | DiskInfo::kName | DiskInfo::kCapacity | DiskInfo::kTentative, info);
        if (result != ECode::Success) {
            INVENTORY_LOG(logInfo, "Failed to obtain the disk info for: %s. Skipping this record",
                          datastore->CValue());
            tse::IgnoreError();
        } else if (info->tentative) {
            INVENTORY_LOG(logInfo,
                          "The disk info for %s is in tentative state. Skipping this record",
                          datastore->CValue());
        } else {
            onValue(kInventoryUpdate, info->uuid, info->name, info->capacityBytes);
        }
    }
    token.mutable_pts()->set_value(delta.next);
    token.SerializeToString(&nextToken);
    return ECode::Success;
}

ECode DiskInventoryImpl::GetLastVClock(const std::shared_ptr<DatastorePath>& datastore,
                                       uint64_t& value) const {
    const StorageGuard guard = gCatalog->State().GetDiskStorageIfExists(datastore);
    ECode result = guard.Check();
    if (result == ECode::Success) {
        result = guard->storage.Sync();
    }
    if (result == ECode::Success) {
        value = guard->storage.LastSafePts();
        INVENTORY_LOG(logInfo, "Last VClock value = %lu", value);
    }
    return result;
}

ECode DiskInventoryImpl::GetTidyVClock(const std::shared_ptr<DatastorePath>& datastore,
                                       uint64_t& value) const {
    const StorageGuard guard = gCatalog->State().GetDiskStorageIfExists(datastore);
    ECode result = guard.Check();
    if (result == ECode::Success) {
        result = guard->storage.SwitchToLatestTidy();
    }
    if (result == ECode::Success) {
        value = guard->storage.TidyIndex();
        INVENTORY_LOG(logInfo, "Tidy VClock value = %lu", value);
    }
    return result;
}

ECode DiskInventoryImpl::IsShardEmpty(const std::shared_ptr<DatastorePath>& datastore,
                                      bool& empty) const {
    empty = true;
    return WithCatalog(datastore, [&](RAStorage& storage) {
        const ECode result = storage.Sync();
        if (result == ECode::Success) {
            empty = storage.Changes(0, UINT32_MAX).empty();
            INVENTORY_LOG(logInfo, "isShardEmpty = %d", empty);
        }
        return result;
    });
}

ECode DiskInventoryImpl::ListShard(const std::shared_ptr<DatastorePath>& datastore, uint64_t start,
                                   uint64_t last, uint64_t numReturnEntries,
                                   std::vector<std::shared_ptr<DiskCatalogInfo>>& entries) const {
    INVENTORY_LOG(logInfo,
                  "Listing shard for the datastore %s, start = %lu, last = %lu, "
                  "numReturnEntries = %lu",
                  datastore->CValue(), start, last, numReturnEntries);
    entries.clear();
    return WithCatalog(datastore, [&](RAStorage& storage) {
        const ECode result = storage.Sync();
        if (result != ECode::Success || start > UINT32_MAX) {
            return tse::Modified(result, ECode::Db);
        }
        const auto end = static_cast<uint32_t>(std::min<uint64_t>(last, UINT32_MAX));
        for (const KeyChange& change : storage.Changes(static_cast<uint32_t>(start), end)) {
            if (entries.size() == numReturnEntries) {
                break;
            }
            const bool deleted = change.action == ::Proto::kShardActionMoveOut ||
                                 change.action == ::Proto::kShardActionRemove;
            entries.push_back(
                Entry(deleted ? DiskCatalogInfo::kDeleted : DiskCatalogInfo::kModified, change.key,
                      change.pts));
        }
        return ECode::Success;
    });
}

ECode DiskInventoryImpl::ListTidy(const std::shared_ptr<DatastorePath>& datastore, uint64_t start,
                                  uint64_t numReturnEntries,
                                  std::vector<std::shared_ptr<DiskCatalogInfo>>& entries) const {
    INVENTORY_LOG(logInfo, "Listing tidy for the datastore %s, start = %lu, numReturnEntries = %lu",
                  datastore->CValue(), start, numReturnEntries);
    entries.clear();
    return WithCatalog(datastore, [&](RAStorage& storage) {
        std::shared_ptr<const Tidy> tidy;
        ECode result = storage.GetTidy(tidy);
        if (result == ECode::Success) {
            uint64_t number = start;
            result = tidy->ForEach(start, numReturnEntries, [&](const TidyItem& item) {
                entries.push_back(Entry(DiskCatalogInfo::kModified, item.key, number++));
                return storage.CheckCancelled();
            });
        }
        return tse::Modified(result, ECode::Db);
    });
}

}  // namespace HrbLib
