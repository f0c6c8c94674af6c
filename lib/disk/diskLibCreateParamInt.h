// Objects and files for new disks.
#pragma once

#include "disk/diskLib.h"

struct ObjCreateParams;

extern "C" {

void DiskLibDumpCreateParam(DiskLibCreateParam* param, bool asChild);
// What opens the new disk; NULL for one that isn't encrypted.
KeySafeUserRing* DiskLibRingOf(const DiskLibCreateParam* param);
DiskLibError DiskLibCreateObjExtParamsInt(const char* path, DiskLibCreateType createType,
                                          uint32_t objType, uint32_t objClass, const char* policy,
                                          DDB* initialKeys, ObjExtParams** params);
// A new object, with the permissions that the options ask for; of `replace`, an existing one loses
// its contents. The object's id may change.
DiskLibError DiskLibCreateObj(ObjCreateParams* request, const char* hintFile, bool replace);
// A plain file with the permissions that the options ask for.
DiskLibError DiskLibCreateFile(const char* path, const char* hintFile, bool replace);
}
