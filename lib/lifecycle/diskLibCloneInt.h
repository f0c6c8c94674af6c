// The steps of copying a disk.
#pragma once

#include "disk/diskLibInt.h"

// Lets the steps of one copy report as one operation.
struct DiskLibCloneProgressRecord {
    DiskLibProgressFunc function;  // the caller's, or NULL
    void* clientData;
    uint64_t total;  // sectors, as the caller hears of them; 0: what the first step says
    uint64_t from;   // the part of the total that the current step fills
    uint64_t to;
    uint64_t done;
};

extern "C" {

// A DiskLibProgressFunc whose client data is the record.
bool DiskLibCloneProgress(void* record, uint64_t position, uint64_t maximum);

// Copies the disk, or with `wholeChain` false its top link, into a new one of the record's type.
// With `grow` the record's capacity holds, else the source's. `parent` is the disk that a copied
// link goes on top of; NULL: the source's own parent.
DiskLibError DiskLibCloneGrow(DiskLibHandle source, const char* parent, DiskLibCreateParam* param,
                              DiskLibProgressFunc progress, void* progressData, bool grow,
                              bool wholeChain, uint32_t worldID);

// What a copy's object of this class is to be made with.
DiskLibError DiskLibCloneCreateObjExtParamsInt(const DiskLibInfo* source, const char* fileName,
                                               DiskLibCreateType createType, uint32_t objType,
                                               uint32_t objClass, const char* policy, DDB* keys,
                                               DiskLibCreateFlags flags, ObjExtParams** params);
// Copies what the source holds. `freshDestination`: what isn't written to it reads as zeros, so
// those needn't be written.
DiskLibError DiskLibCopyAllocated(DiskLibHandle source, DiskLibHandle destination, bool wholeChain,
                                  bool freshDestination, DiskLibProgressFunc progress,
                                  void* progressData);
// Makes a disk with all the data of its source a copy of it: on storage, with the source's content
// ID and what is attached to it. `ownFilters`: it has got filters of its own, or is to have none.
DiskLibError DiskLibCloneDone(DiskLibHandle source, DiskLibHandle destination, uint32_t contentID,
                              DiskLibProgressFunc progress, void* progressData,
                              bool ownFilters = false);
}
