// First-class disks: disks that a datastore's catalog knows by an identity of their own.
//
//     Kernel_SetHost(KernelHost::LockingLinux);  // on plain Linux (platform/kernel.h)
//     HrbLib::HrbLib_Init();
//     HrbLib::gCatalog->SubscribeDatastore(datastore);
//     const HrbLib::DiskImpl disks;
//     disks.Create(request, info, pts, nullptr, nullptr);
//     disks.GetInfo(datastore, info->uuid, HrbLib::DiskInfo::kAll, info);
//     HrbLib::HrbLib_Exit();
//
// Any thread may call these functions; two changes of one disk at a time are for the caller to
// avoid. After a failure the thread's pending error says more (system/tse.h). Besides the codes
// named here there are NotFound for a disk that isn't known, InvalidArgument, and those of the
// catalog. `pts` is the stamp of the change in the catalog. Progress functions are those of
// disk/diskLib.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "disk/diskLibTypes.h"
#include "hrb/diskInfo.h"
#include "hrb/diskKeys.h"
#include "hrb/diskMetadata.h"
#include "hrb/diskParams.h"
#include "hrb/diskSnapshots.h"

struct DiskLibHandleInt;

extern "C" {

// Set it to 0 before HrbLib_Init to leave the feature switches as they are (system/featureState.h).
extern uint8_t gUseFeatureSwitch;
// What else a host may start before: its preferences, and the copy service (platform/jpt.h).
bool CppPreference_Init(void);
bool CppJptLib_Init(void);
}

namespace HrbLib {

// Once before and after the use of first-class disks, from one thread. They start and end the disk
// library and the catalog, too. A process that ends without the second one still closes its disks.
void HrbLib_Init();
void HrbLib_Exit();

class IDisk : public IDiskInfoSource {
public:
    using Datastore = std::shared_ptr<DatastorePath>;
    using Path = std::shared_ptr<DiskPath>;
    using Uuid = std::shared_ptr<DiskUuid>;
    using Name = std::shared_ptr<ObjectName>;
    using Info = std::shared_ptr<DiskInfo>;
    using Snapshot = std::shared_ptr<SnapshotUuid>;

    // --- Making disks, and letting the catalog know them

    // Nothing is left after a failure.
    virtual ECode Create(const DiskCreateParam& request, Info& info, uint64_t& pts,
                         DiskLibProgressFunc progress, void* progressData) const = 0;
    // A folder for disks: the one named, which is made, or one with room for them if only the
    // datastore is named.
    virtual ECode CreateLoadBalancedDatastorePath(const Datastore& folder,
                                                  std::string& path) const = 0;
    virtual ECode DeleteDatastorePath(const Datastore& folder) const = 0;  // Busy unless empty
    // Makes a disk a first-class one. It keeps an identity that it has. Exists when that is
    // another disk's, BadState for a linked clone.
    virtual ECode Register(const Datastore& datastore, const Path& disk, const Name& name,
                           Info& info, uint64_t& pts, bool useDefaultControlFlags) const = 0;
    // For a disk in use.
    virtual ECode RegisterPoweredOnVmDisk(IDiskDDBHandle& keys, const Datastore& datastore,
                                          const Path& disk, const Name& name, Info& info,
                                          uint64_t& pts, bool useDefaultControlFlags) const = 0;
    // For a disk that has an identity, and no record.
    virtual ECode Reregister(const Datastore& datastore, const Path& disk, Info& info,
                             uint64_t& pts) const = 0;
    virtual ECode Reregister(const Datastore& datastore, const Path& disk, uint64_t& pts) const = 0;
    // The disk stays as it is.
    virtual ECode Unregister(const Datastore& datastore, const Uuid& uuid) const = 0;
    virtual ECode DeleteCatalogObject(const Datastore& datastore, const Uuid& uuid,
                                      uint64_t& pts) const = 0;
    // When a part of it is in use, the rest of the disk stays known, for another try.
    virtual ECode Delete(const Datastore& datastore, const Uuid& uuid, uint64_t& pts) const = 0;
    // For a disk that was moved.
    virtual ECode UpdatePath(const Datastore& datastore, const Uuid& uuid, const Path& disk,
                             uint64_t& pts) const = 0;
    // Removes what makes a link of a disk a first-class one.
    virtual ECode ClobberHRBMetadata(const std::string& path) const = 0;
    // Nothing is recorded about who uses a disk.
    virtual ECode AddConsumer(const Datastore& datastore, const Uuid& uuid,
                              const std::shared_ptr<ConsumerId>& consumer) const = 0;
    virtual ECode RemoveConsumer(const Datastore& datastore, const Uuid& uuid,
                                 const std::shared_ptr<ConsumerId>& consumer) const = 0;

    // --- Information

    using IDiskInfoSource::GetInfo;
    // `openFlags` 0: as needed.
    virtual ECode GetInfo(const Datastore& datastore, const Uuid& uuid, DiskInfo::Flags flags,
                          Info& info, DiskLibOpenFlags openFlags) const = 0;
    virtual ECode GetInfo(const Path& disk, DiskInfo::Flags flags, Info& info,
                          DiskLibOpenFlags openFlags = 0) const = 0;
    // For hosts that can't do without a name and a time.
    virtual ECode AddDummyValuesToMandatoryFields(DiskInfo::Flags flags, Info& info) const = 0;
    virtual ECode GetUuid(const Path& disk, Uuid& uuid) const = 0;
    // A disk without one is no failure. `handle` may be NULL.
    virtual ECode GetUuidIfExists(const Path& disk, Uuid& uuid, DiskLibHandleInt* handle) const = 0;
    virtual ECode GetParentPath(const Path& disk, Path& parent) const = 0;
    // The first link whose descriptor can't be read, with NotFound.
    virtual ECode GetInaccessibleAncestorPath(const Path& disk, Path& ancestor) const = 0;
    virtual uint64_t GetUsedSpaceForDiskChain(const Path& disk) const = 0;  // in MiB
    virtual ECode GetDiskUuid(const std::string& path, std::string& uuid) const = 0;
    // The identity that machines see. An empty one: a new one.
    virtual ECode QueryDiskDDBUuid(const std::string& path, std::string& uuid) const = 0;
    virtual ECode SetDiskDDBUuid(const std::string& path, const std::string& uuid) const = 0;

    // --- Changes

    virtual ECode Rename(const Datastore& datastore, const Uuid& uuid, const Name& name) const = 0;
    virtual ECode Extend(const Datastore& datastore, const Uuid& uuid, uint64_t newCapacityBytes,
                         DiskLibProgressFunc progress, void* progressData) const = 0;
    // Gives a thin disk all of its space. NotSupported for others, and for those with snapshots.
    virtual ECode Inflate(const Datastore& datastore, const Uuid& uuid,
                          DiskLibProgressFunc progress, void* progressData) const = 0;
    // Gives the disk another storage policy; `provisioning` is "eagerZeroedThick", what the disk
    // has already, or empty.
    virtual ECode UpdatePolicy(const Path& disk, const std::string& policy,
                               const std::string& provisioning, DiskLibProgressFunc progress,
                               void* progressData) const = 0;
    // Sets or clears bits of the control flags; 1 is change tracking, 2 forbids to relocate the
    // disk. With `changeTracking` the disk itself is tracked from now on, or no more.
    virtual ECode UpdateDiskControlFlags(IDiskDDBHandle& keys, const Path& disk, int32_t bits,
                                         bool changeTracking, bool set) = 0;
    virtual ECode StampRunningPointOnDiskPath(const Path& disk) const = 0;

    // --- Encryption, with keys of a key provider. BadState for disks with snapshots, and when the
    // disk isn't as it should be. Policies must fit, and `provisioning` is as below.

    virtual ECode Encrypt(const Datastore& datastore, const Uuid& uuid, const DiskCrypto& crypto,
                          const std::string& policy, const std::string& provisioning,
                          DiskLibProgressFunc progress, void* progressData) const = 0;
    virtual ECode Decrypt(const Datastore& datastore, const Uuid& uuid, const std::string& policy,
                          const std::string& provisioning, DiskLibProgressFunc progress,
                          void* progressData) const = 0;
    virtual ECode Recrypt(const Datastore& datastore, const Uuid& uuid, const DiskCrypto& crypto,
                          const std::string& policy, const std::string& provisioning,
                          DiskLibProgressFunc progress, void* progressData) const = 0;

    // --- Copies, by the host's copy service (platform/jpt.h). Meanwhile nobody can write to the
    // disk. Nothing is left of a copy that fails.

    // A new disk with an identity of its own, and so have its snapshots.
    virtual ECode Clone(const Datastore& datastore, const Uuid& uuid, const DiskCloneParam& param,
                        Info& info, uint64_t& pts) const = 0;
    // Moves the disk to another datastore. BadState for one whose control flags forbid it.
    virtual ECode Relocate(const Datastore& datastore, const Uuid& uuid,
                           const DiskRelocateParam& param, Info& info) const = 0;

    // --- Snapshots

    virtual ECode CreateSnapshot(const Datastore& datastore, const Uuid& uuid,
                                 const std::string& description, Snapshot& snapshot,
                                 uint64_t& pts) const = 0;
    // Makes a link of a disk a snapshot.
    virtual ECode StampNewSnapshotInfo(const Path& disk, const std::string& description,
                                       Snapshot& snapshot) const = 0;
    virtual ECode DeleteSnapshot(const Datastore& datastore, const Uuid& uuid,
                                 const Snapshot& snapshot, uint64_t& pts) const = 0;
    // The newest first; all links below the running point unless only snapshots are asked for.
    virtual ECode GetSnapshotInfo(const Datastore& datastore, const Uuid& uuid, bool onlySnapshots,
                                  std::vector<std::shared_ptr<DiskSnapshot>>& snapshots) const = 0;
    // Copies a snapshot into a new first-class disk, in a folder if one is named. Linked clones
    // are refused. `provisioning` is "thin", "lazyZeroedThick", "eagerZeroedThick" or empty.
    virtual ECode CreateDiskFromSnapshot(const Datastore& datastore, const Uuid& uuid,
                                         const Snapshot& snapshot, const Name& name, bool linked,
                                         const std::string& policy, const std::string& provisioning,
                                         const DiskCrypto& crypto, const Datastore& folder,
                                         Uuid& newUuid, uint64_t& pts, DiskLibProgressFunc progress,
                                         void* progressData) const = 0;
    virtual ECode RevertToSnapshot(const Datastore& datastore, const Uuid& uuid,
                                   const Snapshot& snapshot) const = 0;
    virtual ECode PrepareSnapshotDelete(const Path& disk, const Snapshot& snapshot,
                                        const HrbPrepareSnapRevertHandlerCommon& handler) const = 0;

    // --- Metadata. "Attached": of a disk in use, through a sidecar that the host has open.

    virtual ECode SetDiskMetadata(const Path& disk, const std::vector<std::string>& toDelete,
                                  const DiskMetadata& toSet) const = 0;
    // Adds what there is to `entries`, from the snapshot if one is named.
    virtual ECode GetDiskMetadata(const Datastore& datastore, const Uuid& uuid,
                                  const Snapshot& snapshot, DiskMetadata& entries) const = 0;
    virtual ECode SetAttachedDiskMetadata(IObjLibHandle& sidecar,
                                          const std::vector<std::string>& toDelete,
                                          const DiskMetadata& toSet) const = 0;
    virtual ECode GetAttachedDiskMetadata(IObjLibHandle& sidecar, DiskMetadata& entries) const = 0;
};

class DiskImpl : public IDisk {
public:
    using IDisk::GetInfo;

    ECode Create(const DiskCreateParam& request, Info& info, uint64_t& pts,
                 DiskLibProgressFunc progress, void* progressData) const override;
    ECode CreateLoadBalancedDatastorePath(const Datastore& folder,
                                          std::string& path) const override;
    ECode DeleteDatastorePath(const Datastore& folder) const override;
    ECode Register(const Datastore& datastore, const Path& disk, const Name& name, Info& info,
                   uint64_t& pts, bool useDefaultControlFlags) const override;
    ECode RegisterPoweredOnVmDisk(IDiskDDBHandle& keys, const Datastore& datastore,
                                  const Path& disk, const Name& name, Info& info, uint64_t& pts,
                                  bool useDefaultControlFlags) const override;
    ECode Reregister(const Datastore& datastore, const Path& disk, Info& info,
                     uint64_t& pts) const override;
    ECode Reregister(const Datastore& datastore, const Path& disk, uint64_t& pts) const override;
    ECode Unregister(const Datastore& datastore, const Uuid& uuid) const override;
    ECode DeleteCatalogObject(const Datastore& datastore, const Uuid& uuid,
                              uint64_t& pts) const override;
    ECode Delete(const Datastore& datastore, const Uuid& uuid, uint64_t& pts) const override;
    ECode UpdatePath(const Datastore& datastore, const Uuid& uuid, const Path& disk,
                     uint64_t& pts) const override;
    ECode ClobberHRBMetadata(const std::string& path) const override;
    ECode AddConsumer(const Datastore& datastore, const Uuid& uuid,
                      const std::shared_ptr<ConsumerId>& consumer) const override;
    ECode RemoveConsumer(const Datastore& datastore, const Uuid& uuid,
                         const std::shared_ptr<ConsumerId>& consumer) const override;

    ECode GetInfo(const Datastore& datastore, const Uuid& uuid, DiskInfo::Flags flags,
                  Info& info) const override;
    ECode GetInfo(const Datastore& datastore, const Uuid& uuid, DiskInfo::Flags flags, Info& info,
                  DiskLibOpenFlags openFlags) const override;
    ECode GetInfo(const Path& disk, DiskInfo::Flags flags, Info& info,
                  DiskLibOpenFlags openFlags = 0) const override;
    ECode AddDummyValuesToMandatoryFields(DiskInfo::Flags flags, Info& info) const override;
    ECode GetUuid(const Path& disk, Uuid& uuid) const override;
    ECode GetUuidIfExists(const Path& disk, Uuid& uuid, DiskLibHandleInt* handle) const override;
    ECode GetParentPath(const Path& disk, Path& parent) const override;
    ECode GetInaccessibleAncestorPath(const Path& disk, Path& ancestor) const override;
    uint64_t GetUsedSpaceForDiskChain(const Path& disk) const override;
    ECode GetDiskUuid(const std::string& path, std::string& uuid) const override;
    ECode QueryDiskDDBUuid(const std::string& path, std::string& uuid) const override;
    ECode SetDiskDDBUuid(const std::string& path, const std::string& uuid) const override;

    ECode Rename(const Datastore& datastore, const Uuid& uuid, const Name& name) const override;
    ECode Extend(const Datastore& datastore, const Uuid& uuid, uint64_t newCapacityBytes,
                 DiskLibProgressFunc progress, void* progressData) const override;
    ECode Inflate(const Datastore& datastore, const Uuid& uuid, DiskLibProgressFunc progress,
                  void* progressData) const override;
    ECode UpdatePolicy(const Path& disk, const std::string& policy, const std::string& provisioning,
                       DiskLibProgressFunc progress, void* progressData) const override;
    ECode UpdateDiskControlFlags(IDiskDDBHandle& keys, const Path& disk, int32_t bits,
                                 bool changeTracking, bool set) override;
    ECode StampRunningPointOnDiskPath(const Path& disk) const override;

    ECode Encrypt(const Datastore& datastore, const Uuid& uuid, const DiskCrypto& crypto,
                  const std::string& policy, const std::string& provisioning,
                  DiskLibProgressFunc progress, void* progressData) const override;
    ECode Decrypt(const Datastore& datastore, const Uuid& uuid, const std::string& policy,
                  const std::string& provisioning, DiskLibProgressFunc progress,
                  void* progressData) const override;
    ECode Recrypt(const Datastore& datastore, const Uuid& uuid, const DiskCrypto& crypto,
                  const std::string& policy, const std::string& provisioning,
                  DiskLibProgressFunc progress, void* progressData) const override;

    ECode Clone(const Datastore& datastore, const Uuid& uuid, const DiskCloneParam& param,
                Info& info, uint64_t& pts) const override;
    ECode Relocate(const Datastore& datastore, const Uuid& uuid, const DiskRelocateParam& param,
                   Info& info) const override;

    ECode CreateSnapshot(const Datastore& datastore, const Uuid& uuid,
                         const std::string& description, Snapshot& snapshot,
                         uint64_t& pts) const override;
    ECode StampNewSnapshotInfo(const Path& disk, const std::string& description,
                               Snapshot& snapshot) const override;
    ECode DeleteSnapshot(const Datastore& datastore, const Uuid& uuid, const Snapshot& snapshot,
                         uint64_t& pts) const override;
    ECode GetSnapshotInfo(const Datastore& datastore, const Uuid& uuid, bool onlySnapshots,
                          std::vector<std::shared_ptr<DiskSnapshot>>& snapshots) const override;
    ECode CreateDiskFromSnapshot(const Datastore& datastore, const Uuid& uuid,
                                 const Snapshot& snapshot, const Name& name, bool linked,
                                 const std::string& policy, const std::string& provisioning,
                                 const DiskCrypto& crypto, const Datastore& folder, Uuid& newUuid,
                                 uint64_t& pts, DiskLibProgressFunc progress,
                                 void* progressData) const override;
    ECode RevertToSnapshot(const Datastore& datastore, const Uuid& uuid,
                           const Snapshot& snapshot) const override;
    ECode PrepareSnapshotDelete(const Path& disk, const Snapshot& snapshot,
                                const HrbPrepareSnapRevertHandlerCommon& handler) const override;

    ECode SetDiskMetadata(const Path& disk, const std::vector<std::string>& toDelete,
                          const DiskMetadata& toSet) const override;
    ECode GetDiskMetadata(const Datastore& datastore, const Uuid& uuid, const Snapshot& snapshot,
                          DiskMetadata& entries) const override;
    ECode SetAttachedDiskMetadata(IObjLibHandle& sidecar, const std::vector<std::string>& toDelete,
                                  const DiskMetadata& toSet) const override;
    ECode GetAttachedDiskMetadata(IObjLibHandle& sidecar, DiskMetadata& entries) const override;
};

struct DiskInfrastructure {
    // How a host sees a datastore.
    enum ConnectivityState : int32_t {
        kConnected = 0,
        kReconnected = 1,
        kUnreachable = 2,
        kDisconnected = 3,
        kRemoved = 4,
    };
    static ECode UpdateDatastoreConnectivityStatus(const std::shared_ptr<DatastorePath>& datastore,
                                                   ConnectivityState state);
};

}  // namespace HrbLib
