// The catalog of first-class disks: which ones each datastore has, and where their descriptors lie.
//
// It is kept on the datastores themselves, for all hosts that share them. A host subscribes the
// datastores that it uses, and calls Prophylactica every few seconds from a thread of its own: the
// library has none for this. All functions may be called from any thread. Failures leave the
// thread's pending error set (system/tse.h).
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>

#include "catalog/storageData.h"
#include "catalog/validatorProvider.h"
#include "hrb/identities.h"
#include "hrb/paths.h"
#include "hrb/treeLayout.h"

namespace HrbLib {

// Lets a host forbid the use of all datastores.
class IOperationalProvider {
public:
    virtual ~IOperationalProvider() = default;
    virtual bool IsEnvironmentOperational() const {
        return true;
    }
};

struct CatalogState;

class Catalog {
public:
    // Gets the name of an event and the folder of the catalog that it is about.
    using EventLogger = void (*)(const std::string&, const std::string&);
    // Numbers by their names, by the paths of datastores.
    using Counters = std::unordered_map<std::string, std::unordered_map<std::string, uint64_t>>;

    // `name` is that of the catalog's folder on each datastore; at most `slots` maintenance runs
    // work at once.
    Catalog(const std::string& name, int slots);
    virtual ~Catalog();

    // Checks every record against its disk, then every disk on the datastore against the catalog.
    virtual ECode ReconcileInventory(const DatastoreReconcileParam& param);

    // --- Settings

    ECode RegisterTentativeProvider(const std::shared_ptr<IValidatorProvider>& provider);
    ECode UnregisterTentativeProvider(const std::shared_ptr<IValidatorProvider>& provider);
    // The provider stays with the caller. NULL brings the default back.
    void SetOperationalProvider(IOperationalProvider* provider);
    // For datastores that are subscribed later.
    void SetEventLogger(EventLogger logger);
    // Ends reconciles and maintenance, for good.
    void Cancel();
    const std::string& GetHrbSubdir() const;  // of the folder for disks

    // --- Datastores

    // A datastore that is subscribed already is fine. Suspended when it may not be used.
    ECode SubscribeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    // Returns when nobody uses it any more. Never call this while using it.
    ECode UnsubscribeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    ECode UnsubscribeAll();
    // For a datastore that can't be reached: returns when the work on it has stopped.
    void SuspendDatastore(const std::shared_ptr<DatastorePath>& datastore);
    ECode ResumeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    bool IsDatastoreSubscribed(const std::shared_ptr<DatastorePath>& datastore) const;
    bool IsDatastoreInSuspendState(const std::shared_ptr<DatastorePath>& datastore) const;
    // Has the providers asked about the datastore after a minute.
    ECode AddTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    ECode RemoveTentativeDatastore(const std::shared_ptr<DatastorePath>& datastore);
    // How the last tidy went: `status` is "healthy", "unhealthy" or "uninitialized", which leaves
    // the others as they were.
    ECode GetCatalogHealthInfo(const std::shared_ptr<DatastorePath>& datastore, std::string& time,
                               std::string& host, uint64_t& vclock, std::string& status,
                               std::string& reason);
    // Empties the catalog, for all hosts.
    ECode Reset(const std::shared_ptr<DatastorePath>& datastore);

    // --- Folders for disks

    ECode GetDiskLayout(const std::shared_ptr<DatastorePath>& datastore,
                        std::shared_ptr<TreeLayout>& layout);
    ECode GetDiskLayoutIfSubscribed(const std::shared_ptr<DatastorePath>& datastore,
                                    std::shared_ptr<TreeLayout>& layout);
    bool IsDiskLayoutPath(const std::shared_ptr<DiskPath>& path);

    // --- Records. `pts` is the stamp of the change. Besides the codes named here, failures give
    // Db, and what GetDiskStorage below says of the datastore.

    // NotFound, also without a catalog.
    ECode Get(const std::shared_ptr<DatastorePath>& datastore,
              const std::shared_ptr<DiskUuid>& disk, std::shared_ptr<StorageData>& record);
    // Exists.
    ECode Add(const std::shared_ptr<DatastorePath>& datastore,
              const std::shared_ptr<DiskUuid>& disk, const std::shared_ptr<DiskPath>& path,
              StorageData::ETentative tentative, uint64_t& pts);
    // These give NotFound. The first makes the record anew, the second keeps all but the path.
    ECode UpdatePath(const std::shared_ptr<DatastorePath>& datastore,
                     const std::shared_ptr<DiskUuid>& disk, const std::shared_ptr<DiskPath>& path,
                     uint64_t& pts);
    ECode PatchPath(const std::shared_ptr<DatastorePath>& datastore,
                    const std::shared_ptr<DiskUuid>& disk, const std::shared_ptr<DiskPath>& path,
                    uint64_t& pts);
    ECode SetTentative(const std::shared_ptr<DatastorePath>& datastore,
                       const std::shared_ptr<DiskUuid>& disk, StorageData::ETentative state,
                       StorageData::ETentative mask, uint64_t& pts);
    ECode Remove(const std::shared_ptr<DatastorePath>& datastore,
                 const std::shared_ptr<DiskUuid>& disk, uint64_t& pts);
    // For a disk that goes on at another datastore. A missing record gives Db.
    ECode MoveOut(const std::shared_ptr<DatastorePath>& datastore,
                  const std::shared_ptr<DiskUuid>& disk);

    // While a disk is being copied to this datastore, its record stays tentative, however long it
    // takes.
    void BeginCopy(const std::shared_ptr<DatastorePath>& datastore,
                   const std::shared_ptr<DiskUuid>& disk);
    void EndCopy(const std::shared_ptr<DatastorePath>& datastore,
                 const std::shared_ptr<DiskUuid>& disk);

    // --- Maintenance

    // One run; returns at once when enough of them are at work. Adds what it counts.
    void Prophylactica(Counters& counters);
    void Prophylactica();
    // Makes a tidy now.
    ECode TidyInventory(const std::shared_ptr<DatastorePath>& datastore);
    // Has a later maintenance run reconcile the datastore.
    void ScheduleReconcileInventory(const std::shared_ptr<DatastorePath>& datastore,
                                    bool deepCleansing);
    uint64_t GetScheduledForReconcileDatastoreInventorySize() const;

    // For the library's own modules.
    CatalogState& State() {
        return *mState;
    }

private:
    void RenewCopies();
    void RunScheduledReconciles();

    const std::unique_ptr<CatalogState> mState;
};

// The one catalog of the process, or empty.
extern std::unique_ptr<Catalog> gCatalog;

// TRUE; an existing catalog stays.
bool HrbCatalog_Init();
// Only when nobody uses it any more.
void HrbCatalog_Reset();

}  // namespace HrbLib
