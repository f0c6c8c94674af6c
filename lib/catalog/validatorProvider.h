// Those who judge whether what the catalog says is true. A host may add its own.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "hrb/identities.h"
#include "hrb/paths.h"

namespace HrbLib {

// A request to bring the catalog of a datastore and the disks on it into agreement.
struct DatastoreReconcileParam {
    using ProgressFn = void (*)(void* context, uint32_t percent);

    std::shared_ptr<DatastorePath> datastore;
    // For the providers of the host; the library doesn't look at them.
    std::vector<std::shared_ptr<DiskPath>> disks;
    std::vector<std::shared_ptr<void>> others;
    bool deepCleansing = false;  // looks into each disk for its identity
    bool reportOnly = false;     // changes are only logged
    void* progressContext = nullptr;
    ProgressFn progress = nullptr;  // called if the context is set, too
};

// Called on the threads that use the catalog, several at once. Providers are asked one after the
// other; the first that fails ends this. They may use the catalog, but must not unregister
// themselves.
class IValidatorProvider {
public:
    enum EReconcileExistance {
        kExistanceTentative = 0,  // confirm the record if the disk is there, remove it if not
        kExistanceConfirmed = 1,
    };

    virtual ~IValidatorProvider() = default;

    // The catalog needs a datastore that isn't subscribed, or is suspended: the last chance to
    // change that.
    virtual ECode ValidateDatastore(const std::shared_ptr<DatastorePath>& /*datastore*/) const {
        return ECode::Success;
    }
    // The catalog says that this disk lies there.
    virtual ECode ValidateExistance(EReconcileExistance /*kind*/, DatastoreReconcileParam /*param*/,
                                    const std::shared_ptr<DiskUuid>& /*uuid*/,
                                    const std::shared_ptr<DiskPath>& /*path*/) const {
        return ECode::Success;
    }
    // Looks into a disk. ForeignDisk when it has another identity, if that is to be checked.
    virtual ECode DeepReconcile(const std::shared_ptr<DiskUuid>& /*uuid*/,
                                const std::shared_ptr<DiskPath>& /*path*/,
                                bool /*checkUuid*/) const {
        return ECode::Success;
    }
};

}  // namespace HrbLib
