// Where first-class disks lie: datastores below "/garn/volumes/", and the descriptors on them.
//
// Like identities, these values are checked when they are made and never change.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "system/tse.h"

namespace HrbLib {

// The folder of a datastore; ends in "/".
class DatastorePath {
public:
    static std::string Normalize(const std::string& text);  // adds the "/"
    static bool Validate(const std::string& text);
    static ECode Create(const std::string& text, std::shared_ptr<DatastorePath>& path);

    // "/garn/volumes/ds/a/b/c" is the datastore "/garn/volumes/ds/", the component "a" and the rest
    // "b/c".
    static ECode GetPathFromComponents(const std::string& datastore, const std::string& component,
                                       const std::string& rest, std::string& path);
    static ECode GetPathComponents(const std::string& path, std::string& datastore,
                                   std::string& component, std::string& rest);

    const std::string& Value() const {
        return mValue;
    }
    const char* CValue() const {
        return mValue.c_str();
    }
    // Whether disks are objects of a storage there, and not plain files.
    bool IsObjectDatastore() const;
    // How new children of disks are stored: 0 by default, 1 on virtual volumes, 2 on newer cluster
    // file systems.
    uint32_t GetDeltaDiskFormat() const;

private:
    explicit DatastorePath(const std::string& value) : mValue(value) {}

    const std::string mValue;
};

// The descriptor of a disk, or of one link of its chain.
class DiskPath {
public:
    static constexpr char kPloxStart[] = "/garn/volumes/plox:";
    static constexpr char kBrelStart[] = "/garn/volumes/brel:";
    static constexpr char kPloxUuidProtocolRfc4122[] = "rfc4122.";
    static constexpr char kPloxUuidProtocolNaa[] = "naa.";
    static constexpr char kExtension[] = ".kelp";

    static bool Validate(const std::string& text);
    static ECode Create(const std::string& text, std::shared_ptr<DiskPath>& path);

    const std::string& Value() const {
        return mValue;
    }
    const char* CValue() const {
        return mValue.c_str();
    }
    ECode ExtractDatastorePath(std::shared_ptr<DatastorePath>& datastore) const;
    ECode GetDirectoryName(std::string& directory) const;
    bool IsDiskOnBrel() const;
    bool IsDiskOnPlox() const;
    bool IsDescriptorFile() const;  // reads it

private:
    explicit DiskPath(const std::string& value) : mValue(value) {}

    const std::string mValue;
};

class SnapshotPath {
public:
    static bool Validate(const std::string& text);
    static ECode Create(const std::string& text, std::shared_ptr<SnapshotPath>& path);

    const std::string& Value() const {
        return mValue;
    }
    const char* CValue() const {
        return mValue.c_str();
    }
    ECode ExtractDatastorePath(std::shared_ptr<DatastorePath>& datastore) const;

private:
    explicit SnapshotPath(const std::string& value) : mValue(value) {}

    const std::string mValue;
};

// Datastores as keys: one is known by its path.
struct DatastoreHash {
    size_t operator()(const std::shared_ptr<DatastorePath>& datastore) const {
        return std::hash<std::string>()(datastore->Value());
    }
};
struct DatastoreEqual {
    bool operator()(const std::shared_ptr<DatastorePath>& a,
                    const std::shared_ptr<DatastorePath>& b) const {
        return a->Value() == b->Value();
    }
};
using DatastoreSet =
    std::unordered_set<std::shared_ptr<DatastorePath>, DatastoreHash, DatastoreEqual>;
template <typename T>
using DatastoreMap =
    std::unordered_map<std::shared_ptr<DatastorePath>, T, DatastoreHash, DatastoreEqual>;

}  // namespace HrbLib
