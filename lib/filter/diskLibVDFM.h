// Filters inside the hypervisor's kernel, through which it passes a disk's requests.
//
// Only the kernel's own filters can be attached, and only on the hypervisor: elsewhere attaching
// answers "not supported", and nothing is ever filtered. The disk's database names those that are
// to be there at each open, under "KMFilters".
#pragma once

#include "disk/diskLib.h"

typedef void (*DiskLibVDFMEnumFunc)(void* data, const char* filter, uint32_t count,
                                    uint32_t position);

extern "C" {

// `filters` separates names by ','. Permanent changes stay for later opens.
DiskLibError DiskLib_VDFMFilterAttach(DiskLibHandle disk, const char* filters, bool permanent);
DiskLibError DiskLib_VDFMFilterAttachAll(DiskLibHandle disk, const DiskLibInfo* info);
DiskLibError DiskLib_VDFMFilterDetach(DiskLibHandle disk, const char* filters, bool permanent);
DiskLibError DiskLib_VDFMFilterDetachAll(DiskLibHandle disk, bool permanent);
DiskLibError DiskLib_VDFMFilterControl(DiskLibHandle disk, const char* filter, void* data,
                                       uint32_t size);
DiskLibError DiskLib_VDFMNotifyStun(DiskLibHandle disk);
DiskLibError DiskLib_VDFMNotifyUnstun(DiskLibHandle disk);
DiskLibError DiskLib_VDFMEnumFilters(DiskLibHandle disk, DiskLibVDFMEnumFunc callback, void* data);
bool DiskLib_VDFMIsFiltering(DiskLibHandle disk);
bool DiskLib_VDFMIsFilterAttached(DiskLibHandle disk, const char* filter);
bool DiskLib_VDFMIsAnyFilterAttached(DiskLibHandle disk);
}
