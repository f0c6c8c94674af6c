// Why the storage refuses a snapshot: what a DISKLIB_SNAPSHOT goes on with.
#pragma once

#include <cstdint>

enum DiskLibSnapshotError : uint32_t {
    SNAPSHOT_ERROR_TOO_MANY_LEVELS = 0,
    SNAPSHOT_ERROR_TOO_MANY_SNAPSHOTS = 1,
};

// A constant text for any code, with its message id.
const char* DiskLibSnapshotErrorToMsgString(uint32_t error);
