// Changed-block tracking: which blocks of an open disk were written since when.
#pragma once

#include "disk/diskLib.h"

extern "C" {

char* DiskLib_BlockTrackFileName(DiskLibHandle handle);
char* DiskLib_BlockTrackMakeFileName(const char* path);
DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle handle);
DiskLibError DiskLib_BlockTrackRdmClone(const char* sourceTrackFile, DiskLibHandle destination);
}
