// The catalog: reconciles and periodic work.
#include <algorithm>
#include <random>

#include "catalog/catalogInt.h"
#include "hrb/draftsInt.h"
#include "hrb/treeSearch.h"

namespace HrbLib {

namespace {

using std::chrono::hours;
using std::chrono::seconds;

constexpr seconds renewCopies(20);  // well before the validator has a look

void LogFailure(ECode result) {
    if (result != ECode::Success) {
        tse::LogAndHandleError(result);
    }
}

ECode Canceled() {
    tse::SetError(ECode::Canceled);
    return ECode::Canceled;
}

class Slot {
public:
    explicit Slot(std::counting_semaphore<>& slots) : mSlots(slots), mTaken(slots.try_acquire()) {}
    ~Slot() {
        if (mTaken) {
            mSlots.release();
        }
    }
    Slot(const Slot&) = delete;
    Slot& operator=(const Slot&) = delete;

    bool IsTaken() const {
        return mTaken;
    }

private:
    std::counting_semaphore<>& mSlots;
    const bool mTaken;
};

// Tells how far a reconcile is. Each of its two passes makes up a half.
class Progress {
public:
    explicit Progress(const DatastoreReconcileParam& param) : mParam(param) {}

    void Step(size_t steps) {
        mDone += 50.0F / static_cast<float>(steps);
        Report(static_cast<uint32_t>(mDone));
    }
    void Report(uint32_t percent) const {
        if (mParam.progressContext != nullptr && mParam.progress != nullptr) {
            mParam.progress(mParam.progressContext, percent);
        }
    }

private:
    const DatastoreReconcileParam& mParam;
    float mDone = 0;
};

ECode FindDisks(const DatastorePath& datastore, const std::atomic<bool>& cancelled,
                std::vector<std::string>& paths) {
    TreeSearch search(datastore.Value(), DiskPath::kExtension);
    for (;;) {
        std::string path;
        const ECode result = cancelled ? Canceled() : search.Next(path);
        if (result != ECode::Success || path.empty()) {
            return result;
        }
        paths.push_back(std::move(path));
    }
}

// What the storage itself needs from time to time.
ECode Maintain(CatalogStorage& work) {
    RAStorage& storage = work.storage;
    if (work.nextSync.Take(seconds(15))) {
        const ECode result = storage.Sync();
        if (result != ECode::Success) {
            return result;
        }
    }
    if (work.nextTidyCheck.Take(seconds(60))) {
        const ECode result = storage.SwitchToLatestTidy();
        if (result != ECode::Success) {
            return result;
        }
    }
    if (work.nextMigrationChoice.Take(hours(3))) {
        work.nextMigration.Set(hours(2));
        work.migration = CatalogStorage::Plan{storage.SelectMigrationTidy(), storage.TidyIndex()};
    }
    const CatalogStorage::Plan plan = work.migration;
    if (plan.pts != 0 && work.nextMigration.Take(hours(24 * 365))) {
        work.migration = CatalogStorage::Plan();
        if (plan.tidyIndex == storage.TidyIndex()) {  // else another host has made one
            return storage.SetHealthStatus(plan.pts, storage.MigrateTidy(plan.pts));
        }
    }
    return ECode::Success;
}

ECode TellValidator(Validator& validator, const std::shared_ptr<DatastorePath>& datastore,
                    RAStorage& storage) {
    return storage.Notify(
        nullptr,
        [&](const CatalogKey& key, const Proto::StorageData& record) {
            return validator.ObserveCatalogUpdates(
                datastore, key, StorageData(std::make_shared<Proto::StorageData>(record)));
        },
        [&](const CatalogKey& key) {  // from a later version: somebody has to look at the disk
            uint32_t pts = 0;
            return SetTentativeIn(storage, key, StorageData::kTentativeMask,
                                  StorageData::kTentativeMask, pts);
        });
}

}  // namespace

// --- Reconciles

void Catalog::ScheduleReconcileInventory(const std::shared_ptr<DatastorePath>& datastore,
                                         bool deepCleansing) {
    CATALOG_LOG("ScheduleReconcileInventory %s, %s deepCleansing", datastore->CValue(),
                deepCleansing ? "with" : "without");
    const std::lock_guard lock(mState->reconcileMutex);
    mState->reconciles.try_emplace(datastore, deepCleansing);
}

uint64_t Catalog::GetScheduledForReconcileDatastoreInventorySize() const {
    const std::lock_guard lock(mState->reconcileMutex);
    return mState->reconciles.size();
}

ECode Catalog::ReconcileInventory(const DatastoreReconcileParam& param) {
    {
        const std::lock_guard lock(mState->reconcileMutex);
        mState->reconciles.erase(param.datastore);
    }
    CATALOG_LOG("Reconciling datastore inventory - %s", param.datastore->CValue());
    std::vector<CatalogKey> keys;
    {
        const StorageGuard guard = mState->GetDiskStorage(param.datastore);
        ECode result = guard.Check();
        if (result != ECode::Success) {
            return result;
        }
        result = guard->storage.List(keys);
        if (result != ECode::Success) {
            return tse::Modified(result, ECode::Db);
        }
    }
    // Those that never were finished first: other records may name them.
    std::ranges::partition(
        keys, [](const CatalogKey& key) { return IsDraft(*DiskUuid::Create(key.Uuid())); });
    Progress progress(param);
    for (const CatalogKey& key : keys) {
        if (mState->cancelled) {
            return Canceled();
        }
        LogFailure(mState->validator.Reconcile(param, key));
        progress.Step(keys.size());
    }
    progress.Report(50);

    std::vector<std::string> paths;
    const ECode result = FindDisks(*param.datastore, mState->cancelled, paths);
    if (result != ECode::Success) {
        return result;
    }
    std::set<std::string> reconciled;
    for (const std::string& path : paths) {
        if (mState->cancelled) {
            return Canceled();
        }
        LogFailure(mState->validator.Reconcile(param, path, reconciled));
        progress.Step(paths.size());
    }
    progress.Report(100);
    return ECode::Success;
}

// --- Periodic work

void Catalog::Prophylactica() {
    Counters counters;
    Prophylactica(counters);
}

void Catalog::Prophylactica(Counters& counters) {
    const Slot slot(mState->slots);
    if (!slot.IsTaken()) {
        CATALOG_LOG("Prophylactica exiting - too many threads");
        return;
    }
    RenewCopies();
    if (mState->layoutReset.Take(hours(24))) {
        Log_Level(logInfo, "HRBLIB: hrb-catalog: Resetting layouts\n");
        const std::lock_guard lock(mState->layoutMutex);
        mState->layouts.clear();
    }
    RunScheduledReconciles();

    std::vector<std::shared_ptr<DatastorePath>> datastores = mState->storages.Keys();
    std::ranges::shuffle(datastores, std::mt19937(std::random_device()()));
    for (const auto& datastore : datastores) {
        if (mState->cancelled) {
            CATALOG_LOG("Prophylactica Canceled");
            return;
        }
        const StorageGuard guard = mState->GetDiskStorageIfSubscribed(datastore);
        if (!guard) {
            continue;
        }
        LogFailure(TellValidator(mState->validator, datastore, guard->storage));
        LogFailure(Maintain(*guard));
        uint32_t pts = 0;
        std::shared_ptr<const Tidy> tidy;
        ECode result = guard->storage.CurrentPts(pts);
        if (result == ECode::Success) {
            result = guard->storage.GetTidy(tidy);
        }
        if (result == ECode::Success) {
            counters.try_emplace(datastore->Value(),
                                 Counters::mapped_type{{"CatalogShardItems", pts - tidy->Index()},
                                                       {"CatalogTidyItems", tidy->Count()}});
        }
        LogFailure(result);
    }
    LogFailure(mState->validator.Validate());
}

void Catalog::RenewCopies() {
    std::vector<CopyAtWork> due;
    {
        const std::lock_guard lock(mState->copyMutex);
        const auto now = Deadline::Clock::now();
        for (CopyAtWork& copy : mState->copies) {
            if (now >= copy.renewal) {
                copy.renewal = now + renewCopies;
                due.push_back(copy);
            }
        }
    }
    for (const CopyAtWork& copy : due) {
        uint64_t pts = 0;
        LogFailure(SetTentative(copy.datastore, copy.disk, StorageData::kTentativeExistence,
                                StorageData::kTentativeExistence, pts));
    }
}

void Catalog::RunScheduledReconciles() {
    DatastoreMap<bool> reconciles;
    {
        const std::lock_guard lock(mState->reconcileMutex);
        reconciles.swap(mState->reconciles);
    }
    for (const auto& [datastore, deepCleansing] : reconciles) {
        if (mState->IsSuspended(datastore)) {
            CATALOG_LOG("Datastore is in suspended state %s", datastore->CValue());
            ScheduleReconcileInventory(datastore, deepCleansing);
            continue;
        }
        DatastoreReconcileParam param;
        param.datastore = datastore;
        param.deepCleansing = deepCleansing;
        const ECode result = ReconcileInventory(param);
        LogFailure(result);
        if (result != ECode::Success && result != ECode::Canceled && result != ECode::NotFound) {
            ScheduleReconcileInventory(datastore, deepCleansing);
        }
    }
}

ECode Catalog::TidyInventory(const std::shared_ptr<DatastorePath>& datastore) {
    const StorageGuard guard = mState->GetDiskStorage(datastore);
    ECode result = guard.Check();
    if (result == ECode::Success) {
        result = guard->storage.Sync();
    }
    if (result != ECode::Success) {
        return result;
    }
    const uint32_t pts = guard->storage.SelectMigrationTidy();
    return pts == 0 ? ECode::Success
                    : guard->storage.SetHealthStatus(pts, guard->storage.MigrateTidy(pts));
}

}  // namespace HrbLib
