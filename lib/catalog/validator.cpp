#include <algorithm>
#include <tuple>

#include "catalog/catalogInt.h"
#include "catalog/diskValidator.h"
#include "catalog/storage_data.pb.h"
#include "hrb/diskInspectionInt.h"
#include "hrb/draftsInt.h"
#include "io/file.h"

#define VALIDATOR_LOG(level, format, ...) \
    Log_Level(level, "HRBLIB: hrb-validator: " format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

namespace {

constexpr std::chrono::seconds grace(60);

Validator::Time Now() {
    return std::chrono::system_clock::now();
}

// The newest record of a disk, or NotFound without a pending error.
ECode ReadRecord(const std::shared_ptr<DatastorePath>& datastore, const CatalogKey& key,
                 std::unique_ptr<StorageData>& record) {
    const StorageGuard guard = gCatalog->State().GetDiskStorage(datastore);
    ECode result = guard.Check();
    if (result != ECode::Success) {
        return result;
    }
    const auto message = std::make_shared<Proto::StorageData>();
    result = guard->storage.Get(key, *message);
    if (result == ECode::NotFound) {
        tse::IgnoreError();
    }
    record = std::make_unique<StorageData>(message);
    return result;
}

// Whether a record that names `recorded` may be pointed at the chain `links`. It may not while its
// own disk is still there: copies carry the identity of what they were copied from. Children of
// that disk take its place, but not when it was written since they were made: hosts that end leave
// such children.
bool MayMove(const std::shared_ptr<DiskPath>& recorded, const std::vector<std::string>& links,
             const std::string& id) {
    for (const std::string& link : links) {
        if (link == recorded->Value() || File_IsSameFile(link.c_str(), recorded->CValue())) {
            OwnedDisk disk;
            const bool fits =
                OpenDisk(links.front(), OPEN_NOIO | OPEN_PARENT, disk) == ECode::Success;
            tse::IgnoreError();
            return fits;
        }
    }
    std::vector<std::string> ownLinks;
    std::shared_ptr<DiskUuid> own;
    const ECode result = ReadDiskChain(recorded, ownLinks, own);
    tse::IgnoreError();
    return result == ECode::NotFound ||
           (result == ECode::Success && (own == nullptr || own->AsString() != id));
}

}  // namespace

bool Validator::Object::operator<(const Object& other) const {
    return std::tuple(IsDatastore(), key, datastore->Value()) <
           std::tuple(other.IsDatastore(), other.key, other.datastore->Value());
}

Validator::Validator() {
    mProviders.Subscribe(std::make_shared<DiskValidator>());
}

ECode Validator::RegisterProvider(const std::shared_ptr<IValidatorProvider>& provider) {
    VALIDATOR_LOG(logInfo, "Registering provider");
    return mProviders.Subscribe(provider);
}

ECode Validator::UnregisterProvider(const std::shared_ptr<IValidatorProvider>& provider) {
    VALIDATOR_LOG(logInfo, "Unegistering provider");
    return mProviders.Unsubscribe(provider);
}

Validator::Time Validator::ScheduleDelay(Time start, Time now) {
    std::chrono::seconds delay = grace;
    while (now - start >= delay && delay < std::chrono::hours(24)) {
        delay *= 2;
    }
    return now - start >= delay ? now + delay : start + delay;
}

void Validator::Update(const Object& object, Time due) {
    const std::lock_guard lock(mMutex);
    const auto [place, isNew] = mDue.try_emplace(object, due);
    if (!isNew) {
        mSchedule.erase({place->second, object});
        place->second = due;
    }
    mSchedule.emplace(due, object);
}

void Validator::Remove(const Object& object) {
    const std::lock_guard lock(mMutex);
    const auto place = mDue.find(object);
    if (place != mDue.end()) {
        mSchedule.erase({place->second, object});
        mDue.erase(place);
    }
}

ECode Validator::Validate() {
    const Time now = Now();
    ECode first = ECode::Success;
    for (;;) {
        std::unique_lock lock(mMutex);
        if (mSchedule.empty() || mSchedule.begin()->first > now) {
            return first;
        }
        const Object object = mSchedule.begin()->second;
        mSchedule.erase(mSchedule.begin());
        mDue.erase(object);
        lock.unlock();
        const ECode result = ValidateTentativeObject(object);
        if (result != ECode::Success && first == ECode::Success) {
            first = result;
        } else if (result != ECode::Success) {
            tse::LogAndHandleError(result);
        }
    }
}

ECode Validator::ValidateTentativeObject(const Object& object) {
    if (object.IsDatastore()) {
        return ReconcileDatastore(object.datastore);
    }
    const ECode result = ValidateTentativeDisk(object);
    if (result != ECode::Success) {
        Update(object, Now() + grace);
    }
    return result;
}

ECode Validator::ValidateTentativeDisk(const Object& object) {
    std::unique_ptr<StorageData> record;
    ECode result = ReadRecord(object.datastore, object.key, record);
    if (result == ECode::NotFound) {  // neither is there a record in a datastore that has gone
        tse::IgnoreError();
        return ECode::Success;
    }
    if (result != ECode::Success) {
        return result;
    }
    Time since;
    if (record->TentativeSince(since) && Now() - since >= grace) {
        std::shared_ptr<DiskPath> path;
        result = record->DiskPath(path);
        if (result != ECode::Success) {
            return result;
        }
        DatastoreReconcileParam param;
        param.datastore = object.datastore;
        const std::shared_ptr<DiskUuid> uuid = DiskUuid::Create(object.key.Uuid());
        result = mProviders.Dispatch([&](const auto& provider) {
            return provider->ValidateExistance(IValidatorProvider::kExistanceTentative, param, uuid,
                                               path);
        });
        if (result != ECode::Success) {
            return result;
        }
    }
    return ObserveCatalogUpdates(object.datastore, object.key, *record);
}

ECode Validator::ReconcileDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    return mProviders.Dispatch(
        [&](const auto& provider) { return provider->ValidateDatastore(datastore); });
}

ECode Validator::Reconcile(const DatastoreReconcileParam& param, const CatalogKey& key) {
    const std::shared_ptr<DiskUuid> uuid = DiskUuid::Create(key.Uuid());
    VALIDATOR_LOG(logInfo, "Reconciling uuid - %s", uuid->AsString().c_str());
    std::unique_ptr<StorageData> record;
    ECode result = ReadRecord(param.datastore, key, record);
    if (result == ECode::NotFound) {
        tse::IgnoreError();
        return ECode::Success;
    }
    std::shared_ptr<DiskPath> path;
    if (result == ECode::Success) {
        result = record->DiskPath(path);
    }
    if (result != ECode::Success) {
        return result;
    }
    Time since;
    const bool tentative = record->TentativeSince(since);
    if (tentative && Now() - since < grace) {
        return ECode::Success;  // somebody may be making it right now
    }
    return mProviders.Dispatch([&](const auto& provider) {
        return provider->ValidateExistance(tentative ? IValidatorProvider::kExistanceTentative
                                                     : IValidatorProvider::kExistanceConfirmed,
                                           param, uuid, path);
    });
}

ECode Validator::Reconcile(const DatastoreReconcileParam& param, const std::string& path,
                           std::set<std::string>& reconciled) {
    if (reconciled.contains(path)) {
        VALIDATOR_LOG(logInfo, "Already reconciled path - %s", path.c_str());
        return ECode::Success;
    }
    std::shared_ptr<DiskPath> disk;
    ECode result = DiskPath::Create(path, disk);
    if (result != ECode::Success) {
        return result;
    }
    VALIDATOR_LOG(logInfo, "Reconciling path - %s", path.c_str());
    std::vector<std::string> links;
    std::shared_ptr<DiskUuid> uuid;
    result = ReadDiskChain(disk, links, uuid);
    reconciled.insert(links.begin(), links.end());
    if (result != ECode::Success || uuid == nullptr) {
        return result;
    }
    const std::string id = uuid->AsString();
    VALIDATOR_LOG(logInfo, "Found uuid %s for path %s", id.c_str(), path.c_str());

    uint64_t pts = 0;
    std::shared_ptr<StorageData> record;
    result = gCatalog->Get(param.datastore, uuid, record);
    if (result == ECode::NotFound) {
        tse::IgnoreError();
        if (IsDraft(param.datastore, path)) {
            return ECode::Success;
        }
        if (param.reportOnly) {
            VALIDATOR_LOG(logInfo,
                          "Uuid %s and Path %s needs to be added to HRB catalog of datastore %s",
                          id.c_str(), path.c_str(), param.datastore->CValue());
        } else {
            result = gCatalog->Add(param.datastore, uuid, disk, 0, pts);
            if (result != ECode::Success) {
                return result;
            }
        }
    } else if (result == ECode::Success) {
        std::shared_ptr<DiskPath> recorded;
        if (param.reportOnly || (result = record->DiskPath(recorded)) != ECode::Success) {
            return result;
        }
        if (File_IsSameFile(recorded->CValue(), path.c_str()) || !MayMove(recorded, links, id) ||
            IsDraft(param.datastore, path)) {
            return ECode::Success;
        }
        result = gCatalog->UpdatePath(param.datastore, uuid, disk, pts);
        if (result != ECode::Success) {
            return result;
        }
    } else {
        return result;
    }
    return param.deepCleansing ? mProviders.Dispatch([&](const auto& provider) {
        return provider->DeepReconcile(uuid, disk, false);
    })
                               : ECode::Success;
}

ECode Validator::ObserveCatalogUpdates(const std::shared_ptr<DatastorePath>& datastore,
                                       const CatalogKey& key, const StorageData& record) {
    VALIDATOR_LOG(logDetail, "Observing catalog updates for the datastore %s", datastore->CValue());
    Time since;
    if (record.TentativeSince(since)) {
        Update({datastore, key}, ScheduleDelay(since, Now()));
    } else {
        Remove({datastore, key});
    }
    return ECode::Success;
}

void Validator::AddTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    Update({datastore, CatalogKey()}, Now() + grace);
}

void Validator::RemoveTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    Remove({datastore, CatalogKey()});
}

size_t Validator::TentativeDatastoresCount() {
    const std::lock_guard lock(mMutex);
    return static_cast<size_t>(
        std::ranges::count_if(mDue, [](const auto& entry) { return entry.first.IsDatastore(); }));
}

}  // namespace HrbLib
