#include "disk/snapshotErrorInt.h"

const char* DiskLibSnapshotErrorToMsgString(uint32_t error) {
    switch (error) {
        case SNAPSHOT_ERROR_TOO_MANY_LEVELS:
            return "@&!*@*@(msg.disklibSnapshot.TOOMANY_LEVELS)The number of snapshot levels has "
                   "exceeded supported limits";
        case SNAPSHOT_ERROR_TOO_MANY_SNAPSHOTS:
            return "@&!*@*@(msg.disklibSnapshot.TOOMANY_SNAPSHOTS)The number of snapshots for this "
                   "file has exceeded supported limits";
        default:
            return "@&!*@*@(msg.disklibSnapshot.LAST)Invalid snapshot error";
    }
}
