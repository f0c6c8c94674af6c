// The catalog: the records of disks.
#include "catalog/catalogInt.h"

namespace HrbLib {

namespace {

StorageData::Time Now() {
    return std::chrono::system_clock::now();
}

Proto::StorageData NewRecord(const std::shared_ptr<DiskPath>& path) {
    Proto::StorageData record;
    StorageData::SetVersion(record);
    record.set_type(Proto::StorageData::kDisk);
    record.set_path(path->Value());
    return record;
}

// Does the work on the storage of a datastore. Failures become Db, but for the one to keep.
template <typename Work>
ECode With(CatalogState& state, const std::shared_ptr<DatastorePath>& datastore, ECode keep,
           uint64_t& pts, const Work& work) {
    const StorageGuard guard = state.GetDiskStorage(datastore);
    ECode result = guard.Check();
    if (result != ECode::Success) {
        return result;
    }
    uint32_t stamp = 0;
    result = work(guard->storage, stamp);
    pts = stamp;
    return tse::Modified(result, keep, ECode::Db);
}

}  // namespace

ECode SetTentativeIn(RAStorage& storage, const CatalogKey& key, StorageData::ETentative state,
                     StorageData::ETentative mask, uint32_t& pts) {
    return storage.Patch(
        key,
        [&](const Proto::StorageData& before, Proto::StorageData& after) {
            after.CopyFrom(before);
            return StorageData::SetTentative(state, mask, Now(), after);
        },
        pts);
}

ECode RemoveRecordOf(const std::shared_ptr<DatastorePath>& datastore,
                     const std::shared_ptr<DiskUuid>& disk, const std::shared_ptr<DiskPath>& path) {
    uint64_t pts = 0;
    return With(
        gCatalog->State(), datastore, ECode::NotFound, pts,
        [&](RAStorage& storage, uint32_t& stamp) {
            return storage.RemoveIf(
                disk->AsCatalogKey(),
                [&](const Proto::StorageData& record) { return record.path() == path->Value(); },
                stamp);
        });
}

ECode Catalog::Get(const std::shared_ptr<DatastorePath>& datastore,
                   const std::shared_ptr<DiskUuid>& disk, std::shared_ptr<StorageData>& record) {
    CATALOG_LOG("Catalog::Get start");
    const StorageGuard guard = mState->GetDiskStorageIfExists(datastore);
    const auto message = std::make_shared<Proto::StorageData>();
    ECode result = guard.Check();
    if (result == ECode::Success) {
        result = guard->storage.Get(disk->AsCatalogKey(), *message);
    }
    if (result != ECode::Success) {
        return tse::Modified(result, ECode::NotFound, ECode::Db);
    }
    record = std::make_shared<StorageData>(message);
    CATALOG_LOG("Catalog::Get done");
    return result;
}

ECode Catalog::Add(const std::shared_ptr<DatastorePath>& datastore,
                   const std::shared_ptr<DiskUuid>& disk, const std::shared_ptr<DiskPath>& path,
                   StorageData::ETentative tentative, uint64_t& pts) {
    CATALOG_LOG("Catalog::Add start");
    const ECode result =
        With(*mState, datastore, ECode::Exists, pts, [&](auto& storage, auto& stamp) {
            Proto::StorageData record = NewRecord(path);
            StorageData::SetTentative(tentative, StorageData::kTentativeMask, Now(), record);
            return storage.Add(disk->AsCatalogKey(), record, stamp);
        });
    if (result == ECode::Success) {
        CATALOG_LOG("Catalog::Add done");
    }
    return result;
}

ECode Catalog::UpdatePath(const std::shared_ptr<DatastorePath>& datastore,
                          const std::shared_ptr<DiskUuid>& disk,
                          const std::shared_ptr<DiskPath>& path, uint64_t& pts) {
    CATALOG_LOG("Catalog::UpdatePath start");
    const ECode result =
        With(*mState, datastore, ECode::NotFound, pts, [&](auto& storage, auto& stamp) {
            return storage.Update(disk->AsCatalogKey(), NewRecord(path), stamp);
        });
    if (result == ECode::Success) {
        CATALOG_LOG("Catalog::UpdatePath done");
    }
    return result;
}

ECode Catalog::PatchPath(const std::shared_ptr<DatastorePath>& datastore,
                         const std::shared_ptr<DiskUuid>& disk,
                         const std::shared_ptr<DiskPath>& path, uint64_t& pts) {
    CATALOG_LOG("Catalog::PatchPath start ");
    return With(*mState, datastore, ECode::NotFound, pts, [&](auto& storage, auto& stamp) {
        return storage.Patch(
            disk->AsCatalogKey(),
            [&](const Proto::StorageData& before, Proto::StorageData& after) {
                after.CopyFrom(before);
                return StorageData::UpdatePathS(path->Value(), after);
            },
            stamp);
    });
}

ECode Catalog::SetTentative(const std::shared_ptr<DatastorePath>& datastore,
                            const std::shared_ptr<DiskUuid>& disk, StorageData::ETentative state,
                            StorageData::ETentative mask, uint64_t& pts) {
    return With(*mState, datastore, ECode::NotFound, pts, [&](auto& storage, auto& stamp) {
        return SetTentativeIn(storage, disk->AsCatalogKey(), state, mask, stamp);
    });
}

ECode Catalog::Remove(const std::shared_ptr<DatastorePath>& datastore,
                      const std::shared_ptr<DiskUuid>& disk, uint64_t& pts) {
    CATALOG_LOG("Catalog::Remove start");
    const ECode result =
        With(*mState, datastore, ECode::NotFound, pts, [&](auto& storage, auto& stamp) {
            return storage.Remove(disk->AsCatalogKey(), ::Proto::kShardActionRemove, stamp);
        });
    if (result == ECode::Success) {
        CATALOG_LOG("Catalog::Remove done");
    }
    return result;
}

ECode Catalog::MoveOut(const std::shared_ptr<DatastorePath>& datastore,
                       const std::shared_ptr<DiskUuid>& disk) {
    uint64_t pts = 0;
    return With(*mState, datastore, ECode::Db, pts, [&](auto& storage, auto& stamp) {
        return storage.Remove(disk->AsCatalogKey(), ::Proto::kShardActionMoveOut, stamp);
    });
}

void Catalog::BeginCopy(const std::shared_ptr<DatastorePath>& datastore,
                        const std::shared_ptr<DiskUuid>& disk) {
    const std::lock_guard lock(mState->copyMutex);
    mState->copies.push_back({datastore, disk});
}

void Catalog::EndCopy(const std::shared_ptr<DatastorePath>& datastore,
                      const std::shared_ptr<DiskUuid>& disk) {
    const std::lock_guard lock(mState->copyMutex);
    const auto copy = std::ranges::find_if(mState->copies, [&](const CopyAtWork& work) {
        return work.datastore->Value() == datastore->Value() &&
               work.disk->AsCatalogKey() == disk->AsCatalogKey();
    });
    if (copy != mState->copies.end()) {
        mState->copies.erase(copy);
    }
}

}  // namespace HrbLib
