// Settles records that are tentative: the operation that made them may never have finished.
//
// A record comes up for judgement a minute after it was marked, then at growing intervals. The
// judges are the registered providers.
#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "catalog/catalogKey.h"
#include "catalog/storageData.h"
#include "catalog/tributaryInt.h"
#include "catalog/validatorProvider.h"

namespace HrbLib {

class Validator {
public:
    using Time = StorageData::Time;

    // The first provider is the library's own.
    Validator();

    ECode RegisterProvider(const std::shared_ptr<IValidatorProvider>& provider);    // Exists
    ECode UnregisterProvider(const std::shared_ptr<IValidatorProvider>& provider);  // NotFound

    // Works through all that is due; returns the first failure.
    ECode Validate();
    // Asks the providers about a datastore.
    ECode ReconcileDatastore(const std::shared_ptr<DatastorePath>& datastore);

    // The two steps of a reconcile: for a record, and for a descriptor that was found. `reconciled`
    // collects the paths of the chains that were met.
    ECode Reconcile(const DatastoreReconcileParam& param, const CatalogKey& key);
    ECode Reconcile(const DatastoreReconcileParam& param, const std::string& path,
                    std::set<std::string>& reconciled);

    // A record was added or changed.
    ECode ObserveCatalogUpdates(const std::shared_ptr<DatastorePath>& datastore,
                                const CatalogKey& key, const StorageData& record);

    void AddTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    void RemoveTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    size_t TentativeDatastoresCount();

    // The first of the times `start` + 1, 2, 4, 8... minutes that is still to come.
    static Time ScheduleDelay(Time start, Time now);

private:
    struct Object {
        std::shared_ptr<DatastorePath> datastore;
        CatalogKey key;  // the default one stands for the datastore itself

        bool IsDatastore() const {
            return key.Type() != CatalogKey::kDisk;
        }
        bool operator<(const Object& other) const;
    };

    void Update(const Object& object, Time due);
    void Remove(const Object& object);
    ECode ValidateTentativeObject(const Object& object);
    ECode ValidateTentativeDisk(const Object& object);

    TributaryArray<IValidatorProvider> mProviders;
    std::mutex mMutex;
    std::map<Object, Time> mDue;
    std::set<std::pair<Time, Object>> mSchedule;  // the same by time
};

}  // namespace HrbLib
