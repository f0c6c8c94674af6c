// What the files of the catalog share.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <semaphore>
#include <shared_mutex>
#include <string>

#include "catalog/catalog.h"
#include "catalog/raStorageInt.h"
#include "catalog/tributaryInt.h"
#include "catalog/validatorInt.h"
#include "platform/log.h"

#define CATALOG_LOG(format, ...) Log("HRBLIB: hrb-catalog: " format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

// When a periodic piece of work is due. Of several threads that ask, one gets it.
class Deadline {
public:
    using Clock = std::chrono::steady_clock;

    explicit Deadline(Clock::duration first) : mDue((Clock::now() + first).time_since_epoch()) {}

    bool Take(Clock::duration next) {
        const Clock::duration now = Clock::now().time_since_epoch();
        Clock::duration due = mDue;
        return now >= due && mDue.compare_exchange_strong(due, now + next);
    }
    void Set(Clock::duration next) {
        mDue = Clock::now().time_since_epoch() + next;
    }

private:
    std::atomic<Clock::duration> mDue;
};

// The storage of a datastore and the times of its maintenance.
struct CatalogStorage {
    CatalogStorage(std::shared_ptr<IObj> obj, Catalog::EventLogger logger)
        : storage(std::move(obj), logger) {}

    // Of a tidy that was planned: nothing comes of it when there is another one meanwhile.
    struct Plan {
        uint32_t pts;
        uint32_t tidyIndex;
    };

    RAStorage storage;
    Deadline nextSync{std::chrono::seconds(15)};
    Deadline nextTidyCheck{std::chrono::seconds(60)};
    Deadline nextMigrationChoice{std::chrono::hours(3)};
    Deadline nextMigration{std::chrono::hours(2)};
    std::atomic<Plan> migration{};
};

using CatalogStorages =
    TributaryMap<std::shared_ptr<DatastorePath>, CatalogStorage, DatastoreHash, DatastoreEqual>;
using StorageGuard = CatalogStorages::InterfaceGuard;

// A copy of a disk that is being made, and when its mark is to be renewed.
struct CopyAtWork {
    std::shared_ptr<DatastorePath> datastore;
    std::shared_ptr<DiskUuid> disk;
    Deadline::Clock::time_point renewal = Deadline::Clock::now();
};

struct CatalogState {
    explicit CatalogState(const std::string& folder, int slots) : name(folder), slots(slots) {}

    // These borrow the storage of a datastore. The first gives Suspended or NotFound; the second
    // asks the providers before it does; the third does so only where there is a catalog.
    StorageGuard GetDiskStorageIfSubscribed(const std::shared_ptr<DatastorePath>& datastore);
    StorageGuard GetDiskStorage(const std::shared_ptr<DatastorePath>& datastore);
    StorageGuard GetDiskStorageIfExists(const std::shared_ptr<DatastorePath>& datastore);

    bool IsSuspended(const std::shared_ptr<DatastorePath>& datastore) const;
    bool IsUsable(const std::shared_ptr<DatastorePath>& datastore) const {
        return storages.Has(datastore) && !IsSuspended(datastore);
    }

    const std::string name;
    std::counting_semaphore<> slots;
    std::atomic<bool> cancelled = false;
    std::atomic<IOperationalProvider*> operationalProvider = nullptr;
    std::atomic<Catalog::EventLogger> eventLogger = nullptr;

    CatalogStorages storages;
    // Datastores whose subscription is under way: who asks for one of them waits.
    std::mutex subscriptionMutex;
    std::condition_variable subscribed;
    DatastoreSet subscribing;
    DatastoreSet toRefill;  // that lost their records and haven't been subscribed since

    std::mutex layoutMutex;
    DatastoreMap<std::shared_ptr<TreeLayout>> layouts;
    Deadline layoutReset{std::chrono::seconds(0)};

    mutable std::shared_mutex suspendMutex;
    DatastoreSet suspended;

    mutable std::mutex reconcileMutex;
    DatastoreMap<bool> reconciles;  // whether with deep cleansing

    std::mutex copyMutex;
    std::vector<CopyAtWork> copies;

    Validator validator;
};

// The place of a catalog or of disks on a datastore.
ECode CreateObjFactory(const std::shared_ptr<DatastorePath>& datastore, const std::string& name,
                       std::shared_ptr<IObj>& obj);

// Marks or unmarks a record. NotFound when it has gone.
ECode SetTentativeIn(RAStorage& storage, const CatalogKey& key, StorageData::ETentative state,
                     StorageData::ETentative mask, uint32_t& pts);

// Removes the record if it still names the path. NotFound when it has gone or names another.
ECode RemoveRecordOf(const std::shared_ptr<DatastorePath>& datastore,
                     const std::shared_ptr<DiskUuid>& disk, const std::shared_ptr<DiskPath>& path);

}  // namespace HrbLib
