// VHD images: what both kinds, and other formats, share. All numbers in them are big-endian.
#pragma once

#include <cstddef>
#include <cstdint>

#include "disk/diskLibError.h"
#include "object/objLib.h"

constexpr char VPC_COOKIE[] = "conectix";
constexpr char VPC_SPARSE_COOKIE[] = "cxsparse";
constexpr uint32_t VPC_TYPE_FIXED = 2;
constexpr uint32_t VPC_TYPE_DYNAMIC = 3;
constexpr uint32_t VPC_TYPE_DIFFERENCING = 4;

#pragma pack(push, 1)

// Ends every image, and begins those that aren't fixed.
struct VpcFooter {
    char cookie[8];
    uint32_t features;
    uint32_t version;
    uint64_t dataOffset;
    uint32_t timeStamp;
    char creatorApplication[4];
    uint32_t creatorVersion;
    uint32_t creatorHostOS;
    uint64_t originalSize;
    uint64_t currentSize;  // in bytes
    uint32_t geometry;
    uint32_t diskType;
    uint32_t checksum;  // not looked at, nor is what follows
    uint8_t uniqueID[16];
    uint8_t savedState;
    uint8_t reserved[427];
};
static_assert(sizeof(VpcFooter) == 512);
static_assert(offsetof(VpcFooter, currentSize) == 48);
static_assert(offsetof(VpcFooter, diskType) == 60);

struct VpcLocator {
    uint32_t platformCode;
    uint32_t dataSpace;
    uint32_t dataLength;
    uint32_t reserved;
    uint64_t dataOffset;  // in the file
};
static_assert(sizeof(VpcLocator) == 24);

struct VpcDynamicHeader {
    char cookie[8];
    uint64_t dataOffset;
    uint64_t tableOffset;  // of the block allocation table in the file
    uint32_t headerVersion;
    uint32_t maxTableEntries;
    uint32_t blockSize;
    uint32_t checksum;
    uint8_t parentUniqueID[16];
    uint32_t parentTimeStamp;
    uint32_t reserved;
    uint8_t parentName[512];  // UTF-16BE
    VpcLocator locators[8];
    uint8_t reserved2[256];
};
static_assert(sizeof(VpcDynamicHeader) == 1024);
static_assert(offsetof(VpcDynamicHeader, parentName) == 64);
static_assert(offsetof(VpcDynamicHeader, locators) == 576);

struct VpcSparseHeader {
    VpcFooter footer;
    VpcDynamicHeader dynamic;
};

#pragma pack(pop)

extern "C" {

// Whether the open file is such an image: a fixed one, or a dynamic or differencing one.
bool VpcFlatExtentIsFlatExtent(ObjHandle handle);
bool VpcSparseExtentIsSparseExtent(ObjHandle handle);

// Reads or writes at once.
DiskLibError VpcUtilRWBlock(ObjHandle handle, uint32_t length, bool write, void* buffer,
                            uint64_t offset);

uint32_t VpcUtilReverseBigEndianUint32(uint32_t value);
uint64_t VpcUtilReverseBigEndianUint64(uint64_t value);
// In place, the numbers that are looked at.
void ConvertFromBigEndianVpcFlatHeader(VpcFooter* footer);
void ConvertFromBigEndianVpcDynamicDiskHeader(VpcDynamicHeader* header);
void ConvertFromBigEndianVpcSparseHeader(VpcSparseHeader* header);

// The geometry that the makers of VHD give to a disk of so many sectors.
void VpcUtilCalcGeometry(uint64_t sectors, uint32_t* cylinders, uint32_t* heads,
                         uint32_t* sectorsPerTrack);
}
