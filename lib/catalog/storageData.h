// What the catalog knows of one disk.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "hrb/paths.h"

namespace HrbLib {

namespace Proto {
class StorageData;
class Timestamp;
}  // namespace Proto

class StorageData {
public:
    // A set of bits. Functions that change them take the new ones and a mask of those to change.
    using ETentative = uint32_t;
    static constexpr ETentative kTentativeExistence = 1;  // nobody knows whether the disk will stay
    static constexpr ETentative kTentativeMask = 3;

    using Time = std::chrono::system_clock::time_point;

    explicit StorageData(std::shared_ptr<Proto::StorageData> record) : mRecord(std::move(record)) {}

    // Db when the record names no valid path.
    ECode DiskPath(std::shared_ptr<HrbLib::DiskPath>& path) const;
    ETentative TentativeState() const;
    // Since when it is tentative. FALSE when it isn't.
    bool TentativeSince(Time& since) const;

    // For those who write records.
    static void SetVersion(Proto::StorageData& record);
    static ECode UpdatePathS(const std::string& path, Proto::StorageData& record);
    static ECode SetTentative(ETentative state, ETentative mask, Time now,
                              Proto::StorageData& record);
    // Times that can't be told become the last one.
    static Time Timestamp(const Proto::Timestamp& timestamp);

private:
    const std::shared_ptr<Proto::StorageData> mRecord;
};

}  // namespace HrbLib
