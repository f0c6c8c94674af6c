/*
 * Reads and edits the protobuf record of one disk. The tentative state has no flag of its own: it
 * is the presence of a submessage, which also carries the time it began. The getters use the
 * record that the object holds, while the static functions change one that the caller passes.
 */
#include "catalog/storageData.h"

#include <algorithm>

#include "catalog/storage_data.pb.h"

namespace HrbLib {

using std::chrono::seconds;

ECode StorageData::DiskPath(std::shared_ptr<HrbLib::DiskPath>& path) const {
    return tse::Modified(HrbLib::DiskPath::Create(mRecord->path(), path), ECode::Db);
}

StorageData::ETentative StorageData::TentativeState() const {
    return mRecord->has_tentative_existance() ? kTentativeExistence : 0;
}

bool StorageData::TentativeSince(Time& since) const {
    if (!mRecord->has_tentative_existance()) {
        return false;
    }
    since = Timestamp(mRecord->tentative_existance().timestamp());
    return true;
}

void StorageData::SetVersion(Proto::StorageData& record) {
    record.set_version(1);
}

ECode StorageData::UpdatePathS(const std::string& path, Proto::StorageData& record) {
    record.set_path(path);
    return ECode::Success;
}

ECode StorageData::SetTentative(ETentative state, ETentative mask, Time now,
                                Proto::StorageData& record) {
    // Without the bit in the mask the record stays as it is, whatever `state` says.
    if (!(mask & kTentativeExistence)) {
        return ECode::Success;
    }
    if (state & kTentativeExistence) {
        // Only whole seconds are stored; the fraction is lost.
        const auto since = std::chrono::duration_cast<seconds>(now.time_since_epoch());
        record.mutable_tentative_existance()->mutable_timestamp()->set_seconds(
            static_cast<uint64_t>(since.count()));
    } else {
        record.clear_tentative_existance();
    }
    return ECode::Success;
}

StorageData::Time StorageData::Timestamp(const Proto::Timestamp& timestamp) {
    // One second is held back, since the fraction added below could otherwise pass Time::max().
    constexpr uint64_t last =
        std::chrono::duration_cast<seconds>(Time::max().time_since_epoch()).count() - 1;
    if (timestamp.seconds() > last) {
        return Time::max();
    }
    return Time(seconds(timestamp.seconds())) +
           std::chrono::microseconds(std::clamp(timestamp.nanos(), 0, 999999999) / 1000);
}

}  // namespace HrbLib
