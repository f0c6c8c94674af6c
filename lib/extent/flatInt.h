// What flat extents share with the types of the hypervisor's volumes.
#pragma once

#include <string>

#include "disk/extentInt.h"

// The file's name as an extent's line has it: quoted, and without the folder when that is the
// descriptor's; escaped and without quotes when it holds a line end.
std::string FlatNameForLine(const char* path, const char* directory);

extern "C" {

// Creates the object that holds a flat extent's data, or takes the one that is there, and gives it
// its full length with the allocation that was asked for. Only what this call created is deleted
// when it fails. With a cipher, zeros are written encrypted.
DiskLibError FlatCommonExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                                    uint64_t firstSector, DiskLibProgressRecord* progress);
// For flat extents of both kinds.
DiskLibError FlatCommonExtentWriteDescriptorLine(const DiskLibExtentCreateParam* param,
                                                 const char* directory, char** line);
}
