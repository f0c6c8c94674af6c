// Snapshots of first-class disks: links of the disk's chain that carry an identity.
//
// The record of a disk names its running point, which takes all writes. Taking a snapshot puts a
// new running point on top of it. Whoever calls these functions keeps others from working on the
// same disk.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "disk/diskLibTypes.h"
#include "hrb/diskParams.h"
#include "hrb/identities.h"
#include "hrb/paths.h"

namespace HrbLib {

struct DiskSnapshot {
    // What a host tells of a new one, by these keys.
    static constexpr char HRB_SNAPID[] = "hrb_snapId";
    static constexpr char HRB_SNAPCREATETIME[] = "hrb_snapCreateTime";
    static constexpr char HRB_SNAPDESCRIPTION[] = "hrb_snapDescription";

    std::shared_ptr<SnapshotUuid> id;  // empty for a link that is no snapshot
    std::shared_ptr<SnapshotUuid> parentId;
    int64_t createTime = 0;  // in microseconds since 1970
    std::string createTimeText;
    std::string description;
    std::string uniqueId;  // of the object, on datastores that keep objects
    std::string path;
    std::string changeEpoch;  // "history/number" while its changes are tracked
};

// Gets details of a snapshot that is about to be deleted, each by its key.
class HrbPrepareSnapRevertHandlerCommon {
public:
    using Callback = std::function<void(std::string_view, std::string_view)>;
    explicit HrbPrepareSnapRevertHandlerCommon(Callback callback)
        : mCallback(std::move(callback)) {}

    void SetSnapshotDetails(std::string_view key, std::string_view value) const {
        if (!key.empty()) {
            mCallback(key, value);
        }
    }

private:
    const Callback mCallback;
};

class IDiskSnapshotProvider {
public:
    // Records a new running point. The old one is deleted only when this succeeds.
    using MovedFn = std::function<ECode(const std::shared_ptr<DiskPath>&)>;

    virtual ~IDiskSnapshotProvider() = default;

    // The disk as it is now becomes a snapshot with this information, and `child` its new running
    // point. After a failure nothing new is left.
    virtual ECode CreateSnapshot(const std::shared_ptr<DiskPath>& disk,
                                 const std::shared_ptr<SnapshotUuid>& uuid,
                                 const std::map<std::string, std::string>& information,
                                 std::shared_ptr<DiskPath>& child) const = 0;
    virtual ECode StampDiskSnapshotInfo(
        const std::shared_ptr<DiskPath>& disk,
        const std::map<std::string, std::string>& information) const = 0;
    // The data of the snapshot stays with what lies above it. NotFound without such a snapshot.
    virtual ECode DeleteSnapshot(const std::shared_ptr<DiskPath>& disk, const std::string& id,
                                 const MovedFn& moved) const = 0;
    // Adds one entry for each link below the running point, the base last.
    virtual ECode GetSnapshotInfo(const std::shared_ptr<DiskPath>& disk,
                                  std::vector<std::shared_ptr<DiskSnapshot>>& snapshots) const = 0;
    // Makes a new disk from a snapshot: one that has the snapshot as its parent, or a full copy.
    virtual ECode ResurfaceSnapshot(const std::shared_ptr<DiskPath>& disk, const std::string& id,
                                    const std::shared_ptr<DiskPath>& newDisk, bool linkedClone,
                                    const std::string& policy, const std::string& provisioning,
                                    const DiskCrypto& crypto, DiskLibProgressFunc progress,
                                    void* progressData) const = 0;
    // Drops what was written since; the running point keeps its path.
    virtual ECode RevertToSnapshot(const std::shared_ptr<DiskPath>& disk,
                                   const std::string& id) const = 0;
    // Tells about a snapshot and lets the link be an ordinary one.
    virtual ECode PrepareSnapshotDelete(const std::shared_ptr<DiskPath>& disk,
                                        const std::string& id,
                                        const HrbPrepareSnapRevertHandlerCommon& handler) const = 0;
    // Gives the links of a copied disk the identities of the original's.
    virtual ECode RestampSnapshotInfo(
        const std::shared_ptr<DiskPath>& disk,
        const std::vector<std::shared_ptr<DiskSnapshot>>& snapshots) const = 0;
};

struct DiskSnapshotProviderFactory {
    // The datastore's catalog notes which links are being deleted, if there is one.
    static std::shared_ptr<IDiskSnapshotProvider> GetProvider(
        const std::shared_ptr<DatastorePath>& datastore = nullptr);
};

}  // namespace HrbLib
