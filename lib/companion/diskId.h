// Names of the devices that hold the blocks of a disk. Any thread may call these functions.
#pragma once

#include <cstddef>
#include <cstdint>

enum DiskIdType : uint32_t {
    DISKID_NONE = 0,
    DISKID_SERIAL_NUM = 1,
    DISKID_NAA = 2,
    DISKID_SYMM = 3,
    DISKID_TEXT = 254,  // the bytes are a text already
};

constexpr size_t diskIdSize = 44;       // of the bytes that identify a SCSI disk
constexpr size_t diskIdTextSize = 113;  // these hold the longest texts, with their NUL
constexpr size_t garnIdTextSize = 41;
constexpr size_t lvmIdTextSize = 86;

extern "C" {

// Texts go to the buffer or, without one, to a new allocation. NULL: there is nothing to name.
// Names of type NAA end with the logical unit only in the legacy form.
char* DiskId_MakeSCSIId(uint32_t type, uint32_t length, const uint8_t* id, int32_t logicalUnit,
                        char* buffer);
char* DiskId_MakeLegacySCSIId(uint32_t type, uint32_t length, const uint8_t* id,
                              int32_t logicalUnit, char* buffer);
char* DiskId_MakeZeroDeviceId(char* buffer);  // of blocks that no device holds
bool DiskId_IsZeroDeviceId(const char* text);
char* DiskId_MakeGarnId(const uint8_t* volumeUuid, char* buffer);
// A logical volume is 16 bytes of UUID and a 32-bit number.
char* DiskId_MakeLVMId(const uint8_t* groupUuid, const uint8_t* logicalVolume, char* buffer);

// The type and bytes that identify a SCSI disk, from its INQUIRY data and its pages of vital
// product data: the supported ones, the device identification and the serial number. Both names do
// the same.
uint32_t scsi_zandor_get_disk_id(const char* device, const uint8_t* inquiry, const uint8_t* page00,
                                 const uint8_t* page83, const uint8_t* page80,
                                 uint8_t id[diskIdSize], uint32_t* length);
uint32_t DiskId_CreateDiskId(const char* device, const uint8_t* inquiry, const uint8_t* page00,
                             const uint8_t* page83, const uint8_t* page80, uint8_t id[diskIdSize],
                             uint32_t* length);
// A disk without an id equals none.
bool scsi_zandor_disk_id_equal(const uint8_t* a, uint32_t lengthA, const uint8_t* b,
                               uint32_t lengthB);
void scsi_zandor_log_disk_id(const uint8_t* id, uint32_t length);
int scsi_zandor_filter_lun(const uint8_t* inquiry);  // not 0: no disk to be used
}
