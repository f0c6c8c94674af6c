// The objects of disks, for the library's own use.
#pragma once

#include "disk/diskLib.h"

// Says in the log, and in the list if there is one, who has a file of the hypervisor's volumes.
extern "C" DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages);
