// The host's own disks, as block devices. Any thread may call these.
#pragma once

#include <cstdint>

#include "object/objLib.h"
#include "partition/geometry.h"

extern "C" {

// Links are followed.
bool HostDisk_IsDisk(const char* path);

// The sector sizes are those in which the library addresses devices, always 512.
ObjLibError HostDisk_GetDeviceCapacity(ObjHandle handle, uint64_t* capacityInBytes,
                                       uint32_t* logicalSectorSize, uint32_t* physicalSectorSize);

// OBJLIB_INVALID_DEVICE for a path that is no block device. A device that doesn't tell its geometry
// gets one that fits its capacity.
ObjLibError HostDisk_GetDeviceFacts(const char* path, uint64_t* capacityInBytes,
                                    uint32_t* logicalSectorSize, uint32_t* physicalSectorSize,
                                    Geometry* physicalGeometry, Geometry* biosGeometry, bool* ide);

// Linux devices have no lasting ids here: always NULL, and always a failure with EAGAIN.
char* HostDisk_DevicePathToUniqueID(const char* path);
ObjLibError HostDisk_UniqueIDToDevicePath(const char* uniqueID, char** path);
}
