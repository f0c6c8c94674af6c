// The steps of making a child disk.
#pragma once

#include <functional>

#include "disk/ioFiltersInt.h"

// Opens a new child without I/O for a function that writes to its descriptor what belongs there.
using DiskLibDescribeChild = std::function<DiskLibError(DiskLibHandle child, DiskLibInfo* info)>;
DiskLibError DiskLibPostCreateChild(const DiskLibCreateParam* param, DiskLibOpenFlags flags,
                                    const DiskLibDescribeChild& describe);

extern "C" {

// --- diskLibChildCrypto.cpp

// The I/O filters that a policy or a list in the record asks for. The record's policy may be
// replaced by its normalised form.
DiskLibError DiskLibHandlePolicyForCreate(const char* policy, FiltLibContext* parentFilters,
                                          DiskLibCreateParam* param, OwnedFiltLibConfig* config);
DiskLibError DiskLibCreateChildOrCloneCrypto(DiskLibHandle source, DiskLibCreateParam* param);

// --- diskLibChildType.cpp

// Whether a volume takes a garnSparse file for a disk of this size.
bool DiskLibAllowGarnSparse(const char* path, uint64_t capacity);
// Change the type in the record, with its grain, where the parent or the volume demand another.
DiskLibError DiskLibAdjustDataDiskCreateType(DiskLibHandle parent, const DiskLibInfo* parentInfo,
                                             const ChainInfo* parentChain,
                                             DiskLibCreateParam* param);
DiskLibError DiskLibAdjustDigestCreateType(const DiskLibInfo* dataInfo, DiskLibCreateParam* param,
                                           const char* digestName);

// --- diskLibChildSparse.cpp

// A child that holds what is written from now on. The record stays as it is. `isDataDisk`: not the
// child of a digest.
DiskLibError DiskLibCreateChildSparse(DiskLibHandle parent, const DiskLibCreateParam* record,
                                      bool isDataDisk, DiskLibProgressFunc progress,
                                      void* progressData);
// What I/O filters are told about why there is a new disk.
constexpr uint32_t DISKLIB_NOTIFY_CLONE = 0;  // a copy
uint32_t DiskLibSnapshotNotifyKind(DiskLibCreateFlags flags, const ObjExtParams* objParams);
DiskLibError DiskLibCloneFiltersInt(const char* childName, DiskLibHandle source,
                                    DiskLibHandle destination, const DiskLibInfo* destinationInfo,
                                    DiskLibProgressFunc progress, void* progressData,
                                    uint32_t kind);
}
