#include "disk/databaseKeysInt.h"

#include <strings.h>

#include <cstring>
#include <map>
#include <mutex>
#include <vector>

namespace {

constexpr uint32_t own = DBKEY_PER_LINK | DBKEY_SET_PARTIAL;
constexpr uint32_t optional = DBKEY_MAY_MISS | DBKEY_SET_PARTIAL;
constexpr uint32_t layout =
    DBKEY_SET_PARTIAL | DBKEY_CHILD | DBKEY_LINK_COPY | DBKEY_LINK_KEEPS_OWN;
constexpr uint32_t identity = optional | DBKEY_DEVICE_MAP;
constexpr uint32_t snapshot = own | DBKEY_MAY_MISS | DBKEY_COMPANION;

// The first row that fits counts.
constexpr DatabaseKey keys[] = {
    // The shape of the data
    {"adapterType", DBKEY_KEEPS_OWN},
    {"grain", layout | DBKEY_NOT_COMBINED | DBKEY_KEEPS_OWN},
    {"logicalSectorSize", layout, 0, 6},
    {"physicalSectorSize", layout, 0, 6},
    {"thinProvisioned", 0, 0x1},
    {"toolsVersion", DBKEY_LINK_COPY},

    // Identity
    {"uuid", DBKEY_DEVICE_MAP, 0x2},
    {"longContentID", optional | DBKEY_CHILD | DBKEY_LINK_COPY},
    {"hrb.uuid", identity, 0x2},
    {"hrb.name", identity, 0x2},
    {"hrb.createTime", identity, 0x2},
    {"hrb.snap.Id", snapshot | DBKEY_LINK_COPY | DBKEY_DEVICE_MAP},
    {"hrb.snap.CreateTime", snapshot | DBKEY_LINK_COPY | DBKEY_DEVICE_MAP},
    {"hrb.snap.Desc", snapshot | DBKEY_LINK_COPY | DBKEY_DEVICE_MAP},
    {"hrb.snap.*", snapshot},
    {"hrb.running.point*", optional | DBKEY_COMPANION},
    {"hrb.*", optional},

    // Deletion
    {"deletable", optional},
    {"backingDeletable", own | DBKEY_NOT_COMBINED},

    // Combines that were interrupted
    {"resumeConsolidateSector", DBKEY_PER_LINK | DBKEY_NOT_COMBINED},
    {"consolidateDestFileName", DBKEY_PER_LINK | DBKEY_NOT_COMBINED},
    {"consolidateDestCID", DBKEY_PER_LINK | DBKEY_NOT_COMBINED},
    {"alternateParentCID", DBKEY_NOT_COMBINED},
    {"consolidateAbandonedFile", own | DBKEY_NOT_COMBINED, DBKEY_NEVER_COPIED},

    // Snapshots of the storage
    {"nativeParentHint", DBKEY_SET_PARTIAL, 0x8},
    {"nativeParentCID", 0, 0x8},
    {"nativeDeltaBytes", 0, 0x10},
    {"nativeUnmanagedLinkedClone", 0, DBKEY_NEVER_COPIED},
    {"isNativeLinkedClone", DBKEY_PER_LINK, 0x40},
    {"objectParentUri", own, 0x20},
    {"abandonedNativeParentUri", DBKEY_SET_PARTIAL, DBKEY_NEVER_COPIED},
    {"Rero_*", own | DBKEY_NOT_COMBINED, DBKEY_NEVER_COPIED},

    // Companions
    {"digestFilename", own | DBKEY_NOT_COMBINED, 0x4},
    {"digestType", own | DBKEY_NOT_COMBINED, 0x4},
    {"isDigest", optional | DBKEY_CHILD},
    {"sidecars", own | DBKEY_NOT_COMBINED | DBKEY_COMPANION, 0x80, 5},
    {"KMFilters", own | DBKEY_COMPANION | DBKEY_LINK_COPY | DBKEY_DEVICE_MAP},
    {"iofilters", own | DBKEY_COMPANION, 0x100, 5},
    {"iofilters.dirty", own | DBKEY_DEVICE_MAP, 0x200},
    {"iofilters.copy", own, DBKEY_NEVER_COPIED, 5},
};

bool Fits(const DatabaseKey& key, const char* name) {
    const size_t length = strlen(key.name);
    return key.name[length - 1] == '*' ? strncasecmp(key.name, name, length - 1) == 0
                                       : strcasecmp(key.name, name) == 0;
}

}  // namespace

const DatabaseKey& DatabaseKeyOf(const char* name) {
    static constexpr DatabaseKey hosts = {"*", 0};
    for (const DatabaseKey& key : keys) {
        if (Fits(key, name)) {
            return key;
        }
    }
    return hosts;
}

const char* const* DatabaseKeysWith(uint32_t rule) {
    static std::mutex lock;
    static std::map<uint32_t, std::vector<const char*>> lists;
    const std::lock_guard hold(lock);
    std::vector<const char*>& list = lists[rule];
    if (list.empty()) {
        for (const DatabaseKey& key : keys) {
            if ((key.rules & rule) == rule) {
                list.push_back(key.name);
            }
        }
        list.push_back(nullptr);
    }
    return list.data();
}
