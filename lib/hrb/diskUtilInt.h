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

#define HRB_LOG(format, ...) Log("HRBLIB-Util:" format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

class IDiskDDBHandle;

// These set the pending error. The first gives InvalidArgument.
ECode Refuse(const char* text);
ECode Refuse(const char* text, const char* label, const std::string& value);
ECode ObjectFailure(ObjLibError error, const char* function);

// The id of the object that keeps an open disk's data.
ECode ReadObjectId(DiskLibHandle disk, std::string& id);

// A new running point on top of the parent.
ECode CreateChildDisk(const std::shared_ptr<DiskPath>& parent,
                      const std::shared_ptr<DiskPath>& child, DiskLibCreateFlags flags);
// Takes a snapshot back that was just made: deletes its child and forgets what it is. The pending
// error stays.
void RemoveSnapshot(const std::shared_ptr<DiskPath>& disk, const std::shared_ptr<DiskPath>& child);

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
                          DiskLibAllocateType allocation, const std::string& policy,
                          DiskLibProgressFunc progress, void* progressData);

    // Deletes a disk that was made in vain, unless it is accepted. The pending error stays.
    class DiskGuard {
    public:
        explicit DiskGuard(std::shared_ptr<DiskPath> disk) : mDisk(std::move(disk)) {}
        ~DiskGuard();
        DiskGuard(const DiskGuard&) = delete;
        DiskGuard& operator=(const DiskGuard&) = delete;
        void Accept() {
            mDisk.reset();
        }

    private:
        std::shared_ptr<DiskPath> mDisk;
    };

    // --- Deletion. Links that are gone stay gone after a failure; `left` is then the first that
    // isn't.

    static ECode DeleteDisk(const std::shared_ptr<DiskPath>& disk,
                            std::shared_ptr<DiskPath>* left = nullptr);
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
    static ECode RenameDisk(const std::shared_ptr<DiskPath>& disk,
                            const std::shared_ptr<ObjectName>& name);
    static ECode StampRunningPointOnDiskPath(const std::shared_ptr<DiskPath>& disk);
    // With `changeTracking` the disk's change tracking starts or ends with the bit.
    static ECode UpdateDiskControlBits(IDiskDDBHandle& keys, const std::shared_ptr<DiskPath>& disk,
                                       int32_t mask, bool changeTracking, bool set);

    // --- Storage

    // "eagerZeroedThick", "lazyZeroedThick" or "thin"
    static ECode UpdateAllocType(const std::string& provisioning, DiskLibAllocateType& type);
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
