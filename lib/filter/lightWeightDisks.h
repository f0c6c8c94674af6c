// Disks that filters make for their own data, beside the one that they work on, and the objects of
// disks. Filters get to them through filter/dulseInternal.h.
#pragma once

#include "filter/filtLib.h"

extern "C" {

// A light-weight disk lies where the reference disk lies and is encrypted like it. `filters`, a
// list as in FiltLib_GetFilterConfig, may be NULL.
DulseStatus FiltLib_LwdDiskCreate(const char* path, uint32_t type, uint64_t capacity,
                                  const char* filters, const char* referencePath);
// With the descriptor of its file, or -1. A disk whose key is lost is deleted: DULSE_NOT_FOUND.
DulseStatus FiltLib_LwdDiskOpen(const char* path, DiskLibHandle* disk, int32_t* descriptor);
DulseStatus FiltLib_LwdDiskClose(const char* path, DiskLibHandle* disk);

// Takes a snapshot of the disk's object on distributed storage; params->objectID is new. The
// destination may have keys for it, which get those of the disk, too.
DulseStatus FiltLib_DiskTakeSnapshot(FiltLibContext* context, ObjSnapshotParams* params);
// With something extra for the storage, which may be NULL, flags and base path don't matter.
DulseStatus FiltLib_DiskUnlinkSnapshot(const char* objectID, uint32_t flags, const char* basePath,
                                       void* extra);
DulseStatus FiltLib_IsObjBackedRunningPoint(FiltLibContext* context, bool* isRunningPoint);

DulseStatus FiltLib_DiskBackingType(const char* path, ObjType* type);
DulseStatus FiltLib_DiskGetUniqueId(const char* objectID, char** uniqueID);
DulseStatus FiltLib_DiskGenerateUri(const char* path, const char* uniqueID, char** objectID);
}
