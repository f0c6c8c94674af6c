// The catalog: its start, its settings and its datastores.
#include <google/protobuf/stubs/logging.h>

#include <algorithm>
#include <random>

#include "catalog/catalogInt.h"

namespace HrbLib {

std::unique_ptr<Catalog> gCatalog;

namespace {

constexpr char catalogName[] = "catalog";
const std::string diskFolder = "hrb";

IOperationalProvider alwaysOperational;

// Records that can't be read are reported as errors of the catalog.
const google::protobuf::LogSilencer gSilenceProtobufLogs;

ECode Suspended(const char* text, const std::shared_ptr<DatastorePath>& datastore = nullptr) {
    tse::SetError(ECode::Suspended, text);
    if (datastore != nullptr) {
        tse::gErr->message << ": datastorePath->Value() = " << datastore->Value();
    }
    return ECode::Suspended;
}

// Has those who ask for a datastore wait until its subscription has ended.
class Subscription {
public:
    Subscription(CatalogState& state, const std::shared_ptr<DatastorePath>& datastore)
        : mState(state), mDatastore(datastore) {
        std::unique_lock lock(mState.subscriptionMutex);
        mState.subscribed.wait(lock, [&] { return !mState.subscribing.contains(datastore); });
        mState.subscribing.insert(datastore);
    }
    ~Subscription() {
        const std::lock_guard lock(mState.subscriptionMutex);
        mState.subscribing.erase(mDatastore);
        mState.subscribed.notify_all();
    }

private:
    CatalogState& mState;
    const std::shared_ptr<DatastorePath> mDatastore;
};

}  // namespace

bool HrbCatalog_Init() {
    if (gCatalog == nullptr) {
        gCatalog = std::make_unique<Catalog>(catalogName, 2);
    }
    return true;
}

void HrbCatalog_Reset() {
    const std::unique_ptr<Catalog> catalog = std::move(gCatalog);
}

ECode CreateObjFactory(const std::shared_ptr<DatastorePath>& datastore, const std::string& name,
                       std::shared_ptr<IObj>& obj) {
    if (datastore->IsObjectDatastore()) {
        tse::SetError(ECode::Unexpected, "Object storage not implemented.");
        return ECode::Unexpected;
    }
    obj = std::make_shared<FSObj>(datastore->Value() + name);
    return ECode::Success;
}

Catalog::Catalog(const std::string& name, int slots)
    : mState(std::make_unique<CatalogState>(name, slots)) {}

Catalog::~Catalog() = default;

// --- Settings

ECode Catalog::RegisterTentativeProvider(const std::shared_ptr<IValidatorProvider>& provider) {
    return mState->validator.RegisterProvider(provider);
}

ECode Catalog::UnregisterTentativeProvider(const std::shared_ptr<IValidatorProvider>& provider) {
    return mState->validator.UnregisterProvider(provider);
}

void Catalog::SetOperationalProvider(IOperationalProvider* provider) {
    mState->operationalProvider = provider;
}

void Catalog::SetEventLogger(EventLogger logger) {
    mState->eventLogger = logger;
}

void Catalog::Cancel() {
    CATALOG_LOG("cancelled");
    mState->cancelled = true;
}

const std::string& Catalog::GetHrbSubdir() const {
    return diskFolder;
}

// --- Datastores

ECode Catalog::SubscribeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    const IOperationalProvider* const chosen = mState->operationalProvider;
    if (!(chosen != nullptr ? chosen : &alwaysOperational)->IsEnvironmentOperational()) {
        const ECode result = UnsubscribeAll();
        return result == ECode::Success ? Suspended("All datastores are suspended.") : result;
    }
    if (IsDatastoreInSuspendState(datastore)) {
        return Suspended("Datastore is in suspended state, can't be subscribed.", datastore);
    }
    const Subscription subscription(*mState, datastore);
    if (mState->storages.Has(datastore)) {
        CATALOG_LOG("Datastore %s is already subscribed. Ignore the error", datastore->CValue());
        return ECode::Success;
    }
    std::shared_ptr<IObj> obj;
    ECode result = CreateObjFactory(datastore, mState->name, obj);
    if (result != ECode::Success) {
        return result;
    }
    const auto storage = std::make_shared<CatalogStorage>(obj, mState->eventLogger);
    RAStorage::EInitFeedback feedback;
    result = storage->storage.Init(feedback);
    if (result == ECode::InvalidData) {  // can't be read: the disks themselves tell what was in it
        tse::LogAndHandleError(result);
        {
            const std::lock_guard lock(mState->subscriptionMutex);
            mState->toRefill.insert(datastore);
        }
        result = storage->storage.Reset();
    }
    if (result != ECode::Success) {
        tse::AddErrorContext("Failed to init hrb-catalog for datastore");
        tse::gErr->message << ": datastorePath->Value() = " << datastore->Value();
        return result;
    }
    RemoveTentativeDatastore(datastore);
    result = mState->storages.Subscribe(datastore, storage);
    const std::lock_guard lock(mState->subscriptionMutex);
    if (result == ECode::Success && mState->toRefill.erase(datastore) > 0) {
        ScheduleReconcileInventory(datastore, false);
    }
    return result;
}

ECode Catalog::UnsubscribeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    RemoveTentativeDatastore(datastore);
    {
        const std::unique_lock lock(mState->suspendMutex);
        mState->suspended.erase(datastore);
    }
    mState->storages.Unsubscribe(datastore);
    return ECode::Success;
}

ECode Catalog::UnsubscribeAll() {
    std::vector<std::shared_ptr<DatastorePath>> datastores = mState->storages.Keys();
    std::ranges::shuffle(datastores, std::mt19937(std::random_device()()));
    for (const auto& datastore : datastores) {
        {
            const StorageGuard guard = mState->storages.GetInterface(datastore);
            if (guard) {
                guard->storage.Cancel();
            }
        }
        UnsubscribeDatastore(datastore);
    }
    return ECode::Success;
}

void Catalog::SuspendDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    {
        const std::unique_lock lock(mState->suspendMutex);
        mState->suspended.insert(datastore);
    }
    const StorageGuard guard = mState->storages.GetInterface(datastore);
    if (guard) {
        guard->storage.WaitForWork();
    }
}

ECode Catalog::ResumeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    RemoveTentativeDatastore(datastore);
    const std::unique_lock lock(mState->suspendMutex);
    mState->suspended.erase(datastore);
    return ECode::Success;
}

bool Catalog::IsDatastoreSubscribed(const std::shared_ptr<DatastorePath>& datastore) const {
    return mState->storages.Has(datastore);
}

bool Catalog::IsDatastoreInSuspendState(const std::shared_ptr<DatastorePath>& datastore) const {
    return mState->IsSuspended(datastore);
}

ECode Catalog::AddTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    if (IsDatastoreSubscribed(datastore)) {
        mState->validator.AddTentativeDatastore(datastore);
    }
    return ECode::Success;
}

ECode Catalog::RemoveTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore) {
    mState->validator.RemoveTentativeDatastore(datastore);
    return ECode::Success;
}

ECode Catalog::GetCatalogHealthInfo(const std::shared_ptr<DatastorePath>& datastore,
                                    std::string& time, std::string& host, uint64_t& vclock,
                                    std::string& status, std::string& reason) {
    const StorageGuard guard = mState->GetDiskStorageIfExists(datastore);
    ECode result = guard.Check();
    if (result == ECode::NotFound) {
        tse::IgnoreError();
        status = "uninitialized";
        return ECode::Success;
    }
    if (result != ECode::Success) {
        return result;
    }
    std::string name;
    if (!guard->storage.GetHealthStatus(time, host, name, status, reason)) {
        tse::SetError(ECode::Unexpected,
                      "Unable to read catalog health info from catalog-health.txt");
        return ECode::Unexpected;
    }
    uint32_t pts = 0;
    result = guard->storage.CurrentPts(pts);
    vclock = pts;
    return result;
}

ECode Catalog::Reset(const std::shared_ptr<DatastorePath>& datastore) {
    const StorageGuard guard = mState->GetDiskStorageIfSubscribed(datastore);
    const ECode result = guard.Check();
    return result == ECode::Success ? guard->storage.Reset() : result;
}

bool CatalogState::IsSuspended(const std::shared_ptr<DatastorePath>& datastore) const {
    const std::shared_lock lock(suspendMutex);
    return suspended.contains(datastore);
}

StorageGuard CatalogState::GetDiskStorageIfSubscribed(
    const std::shared_ptr<DatastorePath>& datastore) {
    if (IsSuspended(datastore)) {
        return StorageGuard(ECode::Suspended);
    }
    std::unique_lock lock(subscriptionMutex);
    subscribed.wait(lock, [&] { return !subscribing.contains(datastore); });
    return storages.GetInterface(datastore);
}

StorageGuard CatalogState::GetDiskStorage(const std::shared_ptr<DatastorePath>& datastore) {
    StorageGuard guard = GetDiskStorageIfSubscribed(datastore);
    if (guard) {
        return guard;
    }
    CATALOG_LOG(
        "Trying to reconcile datastore %s to get disk storage as it is not subscribed or is in "
        "suspened state",
        datastore->CValue());
    const ECode result = validator.ReconcileDatastore(datastore);
    if (result != ECode::Success) {
        tse::LogAndHandleError(result);
        return StorageGuard(result);
    }
    return GetDiskStorageIfSubscribed(datastore);
}

StorageGuard CatalogState::GetDiskStorageIfExists(const std::shared_ptr<DatastorePath>& datastore) {
    if (!storages.Has(datastore)) {
        if (IsSuspended(datastore)) {
            return StorageGuard(ECode::Suspended);
        }
        std::shared_ptr<IObj> obj;
        const ECode result = CreateObjFactory(datastore, name, obj);
        if (result != ECode::Success) {
            tse::LogAndHandleError(result);
            return StorageGuard(result);
        }
        if (!obj->Exists()) {
            return StorageGuard(ECode::NotFound);
        }
    }
    return GetDiskStorage(datastore);
}

// --- Folders for disks

ECode Catalog::GetDiskLayout(const std::shared_ptr<DatastorePath>& datastore,
                             std::shared_ptr<TreeLayout>& layout) {
    CATALOG_LOG("Catalog::GetDiskLayout start");
    if (!mState->IsUsable(datastore)) {
        CATALOG_LOG(
            "Trying to reconcile datastore %s to get disk layout as it is not subscribed or is in "
            "suspened state",
            datastore->CValue());
        const ECode result = mState->validator.ReconcileDatastore(datastore);
        if (result != ECode::Success) {
            return result;
        }
    }
    const ECode result = GetDiskLayoutIfSubscribed(datastore, layout);
    if (result == ECode::Success) {
        CATALOG_LOG("Catalog::GetDiskLayout done");
    }
    return result;
}

ECode Catalog::GetDiskLayoutIfSubscribed(const std::shared_ptr<DatastorePath>& datastore,
                                         std::shared_ptr<TreeLayout>& layout) {
    if (!mState->IsUsable(datastore)) {
        tse::SetError(ECode::NotFound, "The datastore does not exists or it is suspended");
        tse::gErr->message << ": datastorePath->Value() = " << datastore->Value();
        return ECode::NotFound;
    }
    {
        const std::lock_guard lock(mState->layoutMutex);
        const auto known = mState->layouts.find(datastore);
        if (known != mState->layouts.end()) {
            layout = known->second;
            return ECode::Success;
        }
    }
    std::shared_ptr<IObj> obj;
    ECode result = CreateObjFactory(datastore, GetHrbSubdir(), obj);
    if (result != ECode::Success) {
        return result;
    }
    const auto made = std::make_shared<TreeLayout>(obj);
    result = made->Init();
    if (result == ECode::Success) {
        const std::lock_guard lock(mState->layoutMutex);
        layout = mState->layouts.emplace(datastore, made).first->second;  // the first one counts
    }
    return result;
}

bool Catalog::IsDiskLayoutPath(const std::shared_ptr<DiskPath>& path) {
    std::shared_ptr<DatastorePath> datastore;
    if (path->ExtractDatastorePath(datastore) != ECode::Success) {
        CATALOG_LOG("Unable to determine the datastore %s. Disk layout path not found",
                    path->CValue());
        tse::IgnoreError();
        return false;
    }
    std::shared_ptr<TreeLayout> layout;
    if (GetDiskLayoutIfSubscribed(datastore, layout) != ECode::Success) {
        CATALOG_LOG("Disk layout path not found for the datastore %s", datastore->CValue());
        tse::IgnoreError();
        return false;
    }
    return path->Value().starts_with(layout->GetRootDirectory() + "/");
}

}  // namespace HrbLib
