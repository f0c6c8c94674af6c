// VHDX images, which are only read.
#pragma once

#include <cstdint>

#include "disk/diskLibError.h"
#include "object/objLib.h"

extern "C" {

// As it lies in the file.
struct VhdxGuid {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    uint8_t data4[8];
};
static_assert(sizeof(VhdxGuid) == 16);

// What an image's tables call their regions and items.
extern const VhdxGuid VHDX_REGION_BAT;
extern const VhdxGuid VHDX_REGION_METADATA;
extern const VhdxGuid VHDX_FILE_PARAMETERS_ID;
extern const VhdxGuid VHDX_VIRTUALDISK_SIZE_ID;
extern const VhdxGuid VHDX_LOGICAL_SECTOR_SIZE_ID;
extern const VhdxGuid VHDX_PHYSICAL_SECTOR_SIZE_ID;
extern const VhdxGuid VHDX_PARENT_LOCATOR_ID;
extern const VhdxGuid VHDX_PAGE83_LOCATOR_ID;
extern const VhdxGuid VHDX_PARENT_LOCATOR_TYPE;

bool VhdxExtentIsVhdxExtent(ObjHandle handle);
DiskLibError VhdxReadBlock(ObjHandle handle, uint64_t offset, uint32_t length, void* buffer);
}
