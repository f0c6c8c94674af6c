// Making and unmaking the files of a disk.
#pragma once

#include "disk/diskLib.h"

extern "C" {

// The pipeline behind DiskLib_Create. `cloneTarget`: somebody else writes all the data.
DiskLibError DiskLibCreateInt(DiskLibCreateParam* param, bool cloneTarget, bool writeEncoding,
                              uint32_t encoding, DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLibUnlinkDescriptor(const char* path);  // a missing file is a success
}
