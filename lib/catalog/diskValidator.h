// The library's own judge of catalog records: looks whether the disks are there.
#pragma once

#include "catalog/validatorProvider.h"

namespace HrbLib {

class DiskValidator : public IValidatorProvider {
public:
    ECode ValidateExistance(EReconcileExistance kind, DatastoreReconcileParam param,
                            const std::shared_ptr<DiskUuid>& uuid,
                            const std::shared_ptr<DiskPath>& path) const override;
    ECode DeepReconcile(const std::shared_ptr<DiskUuid>& uuid,
                        const std::shared_ptr<DiskPath>& path, bool checkUuid) const override;
};

}  // namespace HrbLib
