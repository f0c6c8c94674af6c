#include "object/hostDisk.h"

#include <errno.h>
#include <linux/fs.h>
#include <linux/hdreg.h>
#include <scsi/scsi.h>
#include <sys/stat.h>

#include "io/fileIO.h"
#include "object/hostDiskInt.h"
#include "partition/geometryGuess.h"
#include "platform/log.h"
#include "system/posix.h"

namespace {

ObjLibError Ioctl(ObjHandle handle, uint32_t command, void* data) {
    const ObjIoctlRequest request = {.command = command, .data = data};
    return ObjLib_Ioctl(handle, &request);
}

// Whether it is an IDE disk; only those tell a physical geometry.
bool ReadIdeGeometry(ObjHandle handle, uint64_t sectors, Geometry* geometry) {
    uint32_t scsiAddress[2];
    uint16_t identity[256];
    if (Ioctl(handle, SCSI_IOCTL_GET_IDLUN, scsiAddress) == OBJLIB_SUCCESS ||
        Ioctl(handle, HDIO_GET_IDENTITY, identity) != OBJLIB_SUCCESS) {
        return false;
    }
    const Geometry told = {identity[1], identity[3], identity[6]};
    if (told.cylinders == 0 || told.heads == 0 || told.heads > 16 || told.sectors == 0 ||
        told.sectors > 63) {
        return Geometry_Capacity2CHS(GEOMETRY_ADAPTER_IDE, sectors, false, geometry);
    }
    *geometry = told;
    return true;
}

void FindBiosGeometry(ObjHandle handle, uint64_t sectors, bool ide, Geometry* geometry) {
    char sector[512];
    if (ObjLib_Pread(handle, sector, sizeof sector, 0) == OBJLIB_SUCCESS &&
        GeometryGuess_Partition(sector, sectors, geometry) == 0) {
        return;
    }
    hd_geometry told;
    if (Ioctl(handle, HDIO_GETGEO, &told) == OBJLIB_SUCCESS && told.cylinders != 0 &&
        told.heads != 0 && told.sectors != 0) {
        *geometry = {told.cylinders, told.heads, told.sectors};
        return;
    }
    Geometry_ComputeBIOSGeo(ide ? GEOMETRY_ADAPTER_IDE : GEOMETRY_ADAPTER_SCSI, sectors, geometry);
}

}  // namespace

bool HostDisk_IsDisk(const char* path) {
    struct stat status;
    return Posix_Stat(path, &status) == 0 && S_ISBLK(status.st_mode);
}

ObjLibError HostDisk_GetDeviceCapacity(ObjHandle handle, uint64_t* capacityInBytes,
                                       uint32_t* logicalSectorSize, uint32_t* physicalSectorSize) {
    uint64_t size = 0;
    if (Ioctl(handle, BLKGETSIZE64, &size) != OBJLIB_SUCCESS) {
        unsigned long sectors = 0;
        const ObjLibError error = Ioctl(handle, BLKGETSIZE, &sectors);
        if (error != OBJLIB_SUCCESS) {
            Log("HOSTDISK-LINUX: Unable to retrieve capacity.\n");
            return error;
        }
        size = uint64_t{sectors} * 512;
    }
    *capacityInBytes = size;
    *logicalSectorSize = 512;
    *physicalSectorSize = 512;
    return OBJLIB_SUCCESS;
}

ObjLibError HostDiskReadFacts(ObjHandle handle, const char* path, uint64_t* capacityInBytes,
                              uint32_t* logicalSectorSize, uint32_t* physicalSectorSize,
                              Geometry* physicalGeometry, Geometry* biosGeometry, bool* ide) {
    const ObjLibError error =
        HostDisk_GetDeviceCapacity(handle, capacityInBytes, logicalSectorSize, physicalSectorSize);
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    const uint64_t sectors = *capacityInBytes / *logicalSectorSize;
    *ide = ReadIdeGeometry(handle, sectors, physicalGeometry);
    FindBiosGeometry(handle, sectors, *ide, biosGeometry);
    if (!*ide) {
        *physicalGeometry = *biosGeometry;
    } else if (biosGeometry->cylinders > 1024) {
        biosGeometry->cylinders = 1024;
    }
    Log("HOSTDISK-LINUX: Facts for %s: Cap=%ld Phys C/H/S=%d/%d/%d BIOS C/H/S=%d/%d/%d Adap=%s\n",
        path, sectors, physicalGeometry->cylinders, physicalGeometry->heads,
        physicalGeometry->sectors, biosGeometry->cylinders, biosGeometry->heads,
        biosGeometry->sectors, *ide ? "IDE" : "SCSI");
    return OBJLIB_SUCCESS;
}

ObjLibError HostDisk_GetDeviceFacts(const char* path, uint64_t* capacityInBytes,
                                    uint32_t* logicalSectorSize, uint32_t* physicalSectorSize,
                                    Geometry* physicalGeometry, Geometry* biosGeometry, bool* ide) {
    if (!HostDisk_IsDisk(path)) {
        Log("HOSTDISK-LINUX: '%s' does not appear to be a valid device.\n", path);
        return OBJLIB_INVALID_DEVICE;
    }
    const ObjOpenParams open = {.objectID = path,
                                .openFlags = FILEIO_OPEN_ACCESS_READ,
                                .openAction = FILEIO_OPEN,
                                .objClass = OBJ_CLASS_VDISK};
    ObjHandle handle;
    ObjLibError error = ObjLib_Open(&open, &handle);
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    error = HostDiskReadFacts(handle, path, capacityInBytes, logicalSectorSize, physicalSectorSize,
                              physicalGeometry, biosGeometry, ide);
    ObjLib_Close(&handle);
    return error;
}

char* HostDisk_DevicePathToUniqueID(const char*) {
    return nullptr;
}

ObjLibError HostDisk_UniqueIDToDevicePath(const char*, char**) {
    return ObjLib_MakeError(OBJLIB_ERRNO, EAGAIN);
}
