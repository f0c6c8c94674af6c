// Names and values of types, and what fits together.
#pragma once

#include "disk/diskLib.h"

struct DiskLinkInfo;

extern "C" {

DiskLibCreateType DiskLibStr2CreateType(const char* name);    // DISKLIB_CREATE_INVALID when unknown
const char* DiskLibCreateTypeStr(DiskLibCreateType type);     // NULL for a type without a name
DiskLibAdapterType DiskLibStr2AdapterType(const char* name);  // 0 when unknown
char* DiskLibAdapterType2Str(DiskLibAdapterType type);
const char* DiskLibAllocateType2Str(DiskLibAllocateType type);
bool DiskLibIsLinkThinlyAllocated(const DiskLinkInfo* info);
bool DiskLibIsObjTypeSupported(DiskLibCreateType createType, uint32_t objType);
DiskLibError DiskLibGetDefaultObjType(const char* path, DiskLibCreateType createType,
                                      uint32_t* objType);
uint32_t DiskLibFlagsToObjFlags(DiskLibOpenFlags flags);
}
