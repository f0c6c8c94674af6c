// Disks from before there were descriptors.
#pragma once

#include "disk/descriptorInt.h"

// A text that lists files (`fileForm`) or ranges of a device.
bool DescriptorIsLegacyText(ObjHandle handle, uint64_t size, bool* fileForm);
DiskLibError DescriptorParseLegacy(Descriptor* descriptor);

// Sparse files that describe themselves. `extents` may be NULL.
DiskLibError DescriptorOpenLegacyCOW(Descriptor* descriptor, const DiskLibOpenParam* request,
                                     Extent** extents);
