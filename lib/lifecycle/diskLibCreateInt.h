// Making and unmaking the files of a disk.
#pragma once

#include "disk/diskLib.h"

extern "C" {

// The pipeline behind DiskLib_Create. `cloneTarget`: somebody else writes all the data.
DiskLibError DiskLibCreateInt(DiskLibCreateParam* param, bool cloneTarget, bool writeEncoding,
                              uint32_t encoding, DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLibUnlinkDescriptor(const char* path);  // a missing file is a success
// What a grow left behind that was killed; it may not be a whole disk. Only if there was a copy can
// its data have the final name.
DiskLibError DiskLibRemoveGrowLeftover(const char* disk);
}
