// Writes the keys of a disk's database that make it a first-class disk.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "hrb/paths.h"

namespace HrbLib {

// Hosts that have the disk in use hand in their own.
class IDiskDDBHandle {
public:
    virtual ~IDiskDDBHandle() = default;
    // With `chain` the base gets them, or all links if the disk is a snapshot of the storage; else
    // the disk's own link.
    virtual ECode Set(const std::map<std::string, std::string>& entries, bool chain,
                      bool nativeChild) = 0;
};

// For disks that nobody has open.
class OfflineDiskDDBHandle : public IDiskDDBHandle {
public:
    explicit OfflineDiskDDBHandle(std::shared_ptr<DiskPath> disk) : mDisk(std::move(disk)) {}
    ECode Set(const std::map<std::string, std::string>& entries, bool chain,
              bool nativeChild) override;

private:
    const std::shared_ptr<DiskPath> mDisk;
};

}  // namespace HrbLib
