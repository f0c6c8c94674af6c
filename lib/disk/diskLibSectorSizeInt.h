// Sector sizes of disks, for the library's own use.
#pragma once

#include "disk/diskLib.h"

extern "C" DiskLibError DiskLibCopySectorSize(DiskLibHandle source, DiskLibHandle destination);
