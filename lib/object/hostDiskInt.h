// Between the host's disks and their tests, which have no devices.
#pragma once

#include "object/hostDisk.h"

// HostDisk_GetDeviceFacts of a device that is open. The path is for the log.
ObjLibError HostDiskReadFacts(ObjHandle handle, const char* path, uint64_t* capacityInBytes,
                              uint32_t* logicalSectorSize, uint32_t* physicalSectorSize,
                              Geometry* physicalGeometry, Geometry* biosGeometry, bool* ide);
