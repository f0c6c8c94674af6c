// The work on the disks themselves behind the interface to first-class disks. Nothing here looks a
// disk up in the catalog; what moves a disk's running point records it there.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "hrb/diskInspectionInt.h"
#include "hrb/diskMetadata.h"
#include "hrb/diskParams.h"
#include "hrb/diskSnapshots.h"
#include "hrb/draftsInt.h"

#define HRB_LOG(format, ...) Log("HRBLIB-Util:" format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

class IDiskDDBHandle;

// These set the pending error. The first gives InvalidArgument.
ECode Refuse(const char* text);
ECode Refuse(const char* text, const char* label, const std::string& value);
ECode ObjectFailure(ObjLibError error, const char* function);

// The thread's pending error stays while this lives: those of what is done meanwhile are dropped.
class KeepPendingError {
public:
    KeepPendingError() : mError(std::move(tse::gErr)) {}
    ~KeepPendingError() {
        tse::IgnoreError();
        tse::gErr = std::move(mError);
    }
    KeepPendingError(const KeepPendingError&) = delete;
    KeepPendingError& operator=(const KeepPendingError&) = delete;

private:
    std::unique_ptr<tse::TSError> mError;
};

// The id of the object that keeps an open disk's data.
ECode ReadObjectId(DiskLibHandle disk, std::string& id);

// Deletes one link. After a failure it is still there.
ECode DeleteLink(const std::string& path);

// A name for another link of the disk.
ECode NameLink(const DiskPath& disk, const SnapshotUuid& uuid, std::shared_ptr<DiskPath>& link);

// A new running point on top of the parent.
ECode CreateChildDisk(const std::shared_ptr<DiskPath>& parent,
                      const std::shared_ptr<DiskPath>& child, DiskLibCreateFlags flags);
// Takes a snapshot back that was just made: deletes its child and forgets what it is. The pending
// error stays.
void RemoveSnapshot(const std::shared_ptr<DiskPath>& disk, const std::shared_ptr<DiskPath>& child);

// What the copy of a disk is like.
struct CopyRequest {
    DiskCrypto crypto;
    const std::string& policy;
    bool takesPlace = false;  // of the disk, for the machines that use it
    DiskLibAllocateType allocation = DISKLIB_ALLOCATE_NONE;
};

class Util {
public:
    static constexpr int32_t kChangeTrackingBit = 0x1;
    static constexpr int32_t kRelocationDisabledBit = 0x2;
    static constexpr int32_t kDefaultControlFlags = kChangeTrackingBit;
    static constexpr int32_t kNoControlFlags = -1;  // writes none
    static constexpr int64_t kNow = -1;             // as the time of creation

    // --- Creation

    static ECode ValidateDiskParam(const std::shared_ptr<DatastorePath>& datastore,
                                   const std::shared_ptr<DiskUuid>& uuid);
    static ECode CreateDisk(const DiskCreateParam& request, const std::shared_ptr<DiskPath>& disk,
                            DiskLibProgressFunc progress, void* progressData);
    // A new name in the folder, or where the datastore's layout has room.
    static ECode GenerateDiskPath(const std::shared_ptr<DatastorePath>& datastore,
                                  std::shared_ptr<DiskPath>& disk);
    // All that an open disk holds, as a disk of its own.
    static ECode CopyDisk(DiskLibHandle source, const std::shared_ptr<DiskPath>& disk,
                          const CopyRequest& request, DiskLibProgressFunc progress,
                          void* progressData);

    // Deletes a draft that isn't accepted, and the disk's record if that names it. The pending
    // error stays.
    class DiskGuard : public Draft {
    public:
        DiskGuard(std::shared_ptr<DatastorePath> datastore, std::shared_ptr<DiskUuid> uuid,
                  std::shared_ptr<DiskPath> disk)
            : Draft(std::move(datastore), std::move(disk)), mUuid(std::move(uuid)) {}
        ~DiskGuard();
        DiskGuard(const DiskGuard&) = delete;
        DiskGuard& operator=(const DiskGuard&) = delete;
        void Accept() {
            mIsAccepted = true;
        }

    private:
        const std::shared_ptr<DiskUuid> mUuid;
        bool mIsAccepted = false;
    };

    // --- Deletion

    // Never deletes links of another disk; ForeignDisk when the disk's identity isn't this one.
    // After a failure `left` is the first link that is still there, if it is known.
    static ECode DeleteDisk(const std::shared_ptr<DiskPath>& disk,
                            const std::shared_ptr<DiskUuid>& uuid, std::shared_ptr<DiskPath>* left);
    // Removes what makes a disk a first-class one, from the link or from all of them.
    static ECode ClobberHRBMetadataUtil(const std::shared_ptr<DiskPath>& disk, bool wholeChain);

    // --- Information

    // With an open disk, `openFlags` says how it was opened; else how to open it, 0 as needed.
    static ECode GetDiskInfo(const std::shared_ptr<DiskPath>& disk, DiskInfo::Flags flags,
                             std::shared_ptr<DiskInfo>& info, DiskLibHandle handle = nullptr,
                             DiskLibOpenFlags openFlags = 0);
    static uint64_t GetDiskAllocatedBytes(const std::string& path, DiskLibHandle handle,
                                          uint32_t numLinks);  // UINT64_MAX after a failure
    static ECode GetParentPath(const std::shared_ptr<DiskPath>& disk,
                               std::shared_ptr<DiskPath>& parent);
    static ECode IsNativeChild(const std::shared_ptr<DiskPath>& disk, bool& isNative);

    // --- Labels

    static ECode LabelDisk(IDiskDDBHandle& keys, const std::shared_ptr<DiskUuid>& uuid,
                           const std::shared_ptr<DiskPath>& runningPoint,
                           const std::shared_ptr<ObjectName>& name, int64_t createTime,
                           int32_t controlFlags, bool chain, bool nativeChild);
    // For a disk that nobody has open.
    static ECode LabelWholeDisk(const std::shared_ptr<DiskPath>& disk,
                                const std::shared_ptr<DiskUuid>& uuid,
                                const std::shared_ptr<ObjectName>& name, int64_t createTime,
                                int32_t controlFlags);
    static ECode RenameDisk(const std::shared_ptr<DiskPath>& disk,
                            const std::shared_ptr<ObjectName>& name);
    static ECode StampRunningPointOnDiskPath(const std::shared_ptr<DiskPath>& disk);
    // With `changeTracking` the disk's change tracking starts or ends with the bit.
    static ECode UpdateDiskControlBits(IDiskDDBHandle& keys, const std::shared_ptr<DiskPath>& disk,
                                       int32_t mask, bool changeTracking, bool set);

    // --- Encryption

    // Whether this can be done together with such a policy.
    static ECode ValidateCryptoParam(const std::shared_ptr<DiskPath>& disk,
                                     const std::string& policy, DiskCrypto::CryptoType type);
    static ECode ShallowRecryptDisk(const std::shared_ptr<DiskPath>& disk,
                                    const DiskCrypto& crypto);

    // --- Storage

    // "eagerZeroedThick", "lazyZeroedThick" or "thin"
    static ECode UpdateAllocType(const std::string& provisioning, DiskLibAllocateType& type);
    // With a provisioning as above, which only thin and lazily zeroed disks can change, to eagerly
    // zeroed ones.
    static ECode UpdateDiskPolicy(const std::shared_ptr<DiskPath>& disk, const std::string& policy,
                                  const std::string& provisioning, DiskLibProgressFunc progress,
                                  void* progressData);
    static ECode ExtendDisk(const std::shared_ptr<DiskPath>& disk, uint64_t newCapacityBytes,
                            DiskLibProgressFunc progress, void* progressData);
    // Gives a thin disk all of its space.
    static ECode InflateDisk(const std::shared_ptr<DiskPath>& disk, DiskLibProgressFunc progress,
                             void* progressData);

    // --- Snapshots. `pts` is the stamp of the record's change, if it changed.

    static ECode GetDiskSnapshotPath(const std::shared_ptr<DiskPath>& disk,
                                     const std::shared_ptr<SnapshotUuid>& snapshot,
                                     std::shared_ptr<DiskPath>& path);
    static ECode CreateDiskSnapshot(const std::shared_ptr<DiskUuid>& uuid,
                                    const std::shared_ptr<DatastorePath>& datastore,
                                    const std::shared_ptr<DiskPath>& disk,
                                    const std::string& description,
                                    std::shared_ptr<SnapshotUuid>& snapshot, uint64_t& pts);
    static ECode StampDiskSnapshotInfo(const std::shared_ptr<DiskPath>& disk,
                                       const std::string& description,
                                       std::shared_ptr<SnapshotUuid>& snapshot);
    static ECode DeleteDiskSnapshot(const std::shared_ptr<DiskUuid>& uuid,
                                    const std::shared_ptr<DatastorePath>& datastore,
                                    const std::shared_ptr<DiskPath>& disk,
                                    const std::shared_ptr<SnapshotUuid>& snapshot, uint64_t& pts);

    // --- Metadata

    static ECode ValidateDiskMetadata(const DiskMetadata& toSet,
                                      const std::vector<std::string>& toDelete);
    static ECode GetMetadata(IObjLibHandle& sidecar, DiskMetadata& entries);
    static ECode SetMetadata(IObjLibHandle& sidecar, const DiskMetadata& entries);
};

}  // namespace HrbLib
