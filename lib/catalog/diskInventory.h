// The catalog as a host follows it that keeps an inventory of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "hrb/diskInfo.h"

namespace HrbLib {

// One change, or one entry of the tidy.
struct DiskCatalogInfo {
    enum EState : uint32_t {
        kModified = 0,
        kDeleted = 2,
    };

    EState state;
    std::shared_ptr<DiskUuid> uuid;
    uint64_t vclock;  // the change's stamp, or the entry's number from 0 on
};

// Any thread may ask. A datastore without a catalog has no disks; the clocks give NotFound.
class IDiskInventory {
public:
    enum EOperation {
        kResetInventory = 0,  // what follows is all there is
    };
    enum EInventoryAction {
        kInventoryMoveOut = 0,
        kInventoryRemove = 1,
    };
    enum EInventoryValueAction {
        kInventoryUpdate = 0,  // added or changed
    };
    // Their results are ignored. They are called on the asking thread, without any lock.
    using OperationFn = std::function<bool(EOperation)>;
    using ActionFn = std::function<bool(EInventoryAction, const std::shared_ptr<DiskUuid>&)>;
    // With the disk's name, and its capacity in bytes.
    using ValueFn = std::function<bool(EInventoryValueAction, const std::shared_ptr<DiskUuid>&,
                                       const std::shared_ptr<ObjectName>&, uint64_t)>;

    virtual ~IDiskInventory() = default;

    virtual ECode List(const std::shared_ptr<DatastorePath>& datastore,
                       std::vector<std::shared_ptr<DiskUuid>>& disks) const = 0;
    // Tells each disk that changed since the token was given, as it is now; an empty token asks for
    // all. Call GetLastVClock before, which looks for new changes. The next token is only set by a
    // success. Disks that can't be read and tentative ones are left out.
    virtual ECode Delta(const std::shared_ptr<DatastorePath>& datastore,
                        const std::string& fromToken, const OperationFn& onOperation,
                        const ActionFn& onAction, const ValueFn& onValue,
                        std::string& nextToken) const = 0;
    // The stamps up to which all changes are known, and up to which the tidy holds them.
    virtual ECode GetLastVClock(const std::shared_ptr<DatastorePath>& datastore,
                                uint64_t& value) const = 0;
    virtual ECode GetTidyVClock(const std::shared_ptr<DatastorePath>& datastore,
                                uint64_t& value) const = 0;
    // Whether there is no change after the tidy.
    virtual ECode IsShardEmpty(const std::shared_ptr<DatastorePath>& datastore,
                               bool& empty) const = 0;
    // The changes after the tidy with stamps from `start` to `last`, the oldest first.
    virtual ECode ListShard(const std::shared_ptr<DatastorePath>& datastore, uint64_t start,
                            uint64_t last, uint64_t numReturnEntries,
                            std::vector<std::shared_ptr<DiskCatalogInfo>>& entries) const = 0;
    // The entries of the tidy from the number `start` on.
    virtual ECode ListTidy(const std::shared_ptr<DatastorePath>& datastore, uint64_t start,
                           uint64_t numReturnEntries,
                           std::vector<std::shared_ptr<DiskCatalogInfo>>& entries) const = 0;
};

class DiskInventoryImpl : public IDiskInventory {
public:
    // The source stays with the caller.
    explicit DiskInventoryImpl(const IDiskInfoSource* disks) : mDisks(disks) {}

    ECode List(const std::shared_ptr<DatastorePath>& datastore,
               std::vector<std::shared_ptr<DiskUuid>>& disks) const override;
    ECode Delta(const std::shared_ptr<DatastorePath>& datastore, const std::string& fromToken,
                const OperationFn& onOperation, const ActionFn& onAction, const ValueFn& onValue,
                std::string& nextToken) const override;
    ECode GetLastVClock(const std::shared_ptr<DatastorePath>& datastore,
                        uint64_t& value) const override;
    ECode GetTidyVClock(const std::shared_ptr<DatastorePath>& datastore,
                        uint64_t& value) const override;
    ECode IsShardEmpty(const std::shared_ptr<DatastorePath>& datastore, bool& empty) const override;
    ECode ListShard(const std::shared_ptr<DatastorePath>& datastore, uint64_t start, uint64_t last,
                    uint64_t numReturnEntries,
                    std::vector<std::shared_ptr<DiskCatalogInfo>>& entries) const override;
    ECode ListTidy(const std::shared_ptr<DatastorePath>& datastore, uint64_t start,
                   uint64_t numReturnEntries,
                   std::vector<std::shared_ptr<DiskCatalogInfo>>& entries) const override;

private:
    const IDiskInfoSource* const mDisks;
};

}  // namespace HrbLib
