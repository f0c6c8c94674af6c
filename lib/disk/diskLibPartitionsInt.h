// The devices behind partitioned disks.
#pragma once

#include "disk/diskLib.h"

struct ChainInfo;
struct DiskLinkInfo;

extern "C" {

// The partitions of the device behind a partitioned device's link, and whether that device still
// has the partitions that the disk was made from.
DiskLibError DiskLibGetPartitionList(const DiskLinkInfo* link, DiskLibPartitionList** list);
DiskLibError DiskLibPartitionedDeviceSanity(DiskLibHandle handle, const ChainInfo* info);
}
