// Space: what an operation needs, and what volumes hold.
#pragma once

#include "disk/diskLib.h"

struct DynArray;

// Sectors needed on one file system by an operation.
struct DiskLibSpaceReqList {
    char* fileSystemID;
    char* path;
    uint64_t sectors;
    DiskLibSpaceReqList* next;
};

struct DiskLibSpaceUsedNode {
    char* key;  // the file system
    uint64_t bytes;
};

extern "C" {

void DiskLibInternal_AddToSpaceReqList(DiskLibSpaceReqList** list, const char* path,
                                       uint64_t sectors);
void DiskLibInternal_DeleteSpaceReqList(DiskLibSpaceReqList* list);
DiskLibError DiskLibCheckFreeSpace(const DiskLibCreateParam* param);
bool DiskLibSupportsSize(const char* path, uint64_t bytes, bool useDirectory);
DiskLibError DiskLibGetMaxSizeInfo(const char* path, bool useDirectory, uint64_t* maxFileSize,
                                   uint64_t* maxCapacity);
DiskLibError DiskLibIsCapacitySupported(uint64_t capacity, DiskLibCreateType createType,
                                        bool useDirectory, const char* path);
DiskLibError DiskLibAddToSpaceUsedNodeArray(const char* key, uint64_t bytes, DynArray* nodes);
}
