/*
 * Moves VHD structures between file and memory, turns their numbers into those of the machine and
 * works out disk geometries. A caller reads a structure with VpcUtilRWBlock and then converts it
 * in place, once, as a second conversion would turn the numbers back. The swaps are unconditional,
 * so they suit a little-endian machine and serve for writing as well as reading.
 */
#include "extent/vpcUtil.h"

#include <algorithm>

#include "extent/imageFileInt.h"

namespace {

void Reverse(uint32_t* value) {
    *value = __builtin_bswap32(*value);
}
void Reverse(uint64_t* value) {
    *value = __builtin_bswap64(*value);
}

// Fields of packed records can't be named by reference.
#define REVERSE(field)        \
    do {                      \
        auto value = (field); \
        Reverse(&value);      \
        (field) = value;      \
    } while (false)

}  // namespace

DiskLibError VpcUtilRWBlock(ObjHandle handle, uint32_t length, bool write, void* buffer,
                            uint64_t offset) {
    return ImageTransfer(handle, write, offset, buffer, length);
}

uint32_t VpcUtilReverseBigEndianUint32(uint32_t value) {
    return __builtin_bswap32(value);
}

uint64_t VpcUtilReverseBigEndianUint64(uint64_t value) {
    return __builtin_bswap64(value);
}

// The checksum keeps the file's byte order, and the geometry is swapped as one number of 32 bits.
void ConvertFromBigEndianVpcFlatHeader(VpcFooter* footer) {
    REVERSE(footer->features);
    REVERSE(footer->version);
    REVERSE(footer->dataOffset);
    REVERSE(footer->timeStamp);
    REVERSE(footer->creatorVersion);
    REVERSE(footer->creatorHostOS);
    REVERSE(footer->originalSize);
    REVERSE(footer->currentSize);
    REVERSE(footer->geometry);
    REVERSE(footer->diskType);
}

void ConvertFromBigEndianVpcDynamicDiskHeader(VpcDynamicHeader* header) {
    REVERSE(header->dataOffset);
    REVERSE(header->tableOffset);
    REVERSE(header->headerVersion);
    REVERSE(header->maxTableEntries);
    REVERSE(header->blockSize);
    for (VpcLocator& locator : header->locators) {
        REVERSE(locator.platformCode);
        REVERSE(locator.dataSpace);
        REVERSE(locator.dataLength);
        REVERSE(locator.dataOffset);
    }
}

void ConvertFromBigEndianVpcSparseHeader(VpcSparseHeader* header) {
    ConvertFromBigEndianVpcFlatHeader(&header->footer);
    ConvertFromBigEndianVpcDynamicDiskHeader(&header->dynamic);
}

void VpcUtilCalcGeometry(uint64_t sectors, uint32_t* cylinders, uint32_t* heads,
                         uint32_t* sectorsPerTrack) {
    constexpr uint64_t mostCylinders = 65535;
    const uint64_t total = std::min(sectors, mostCylinders * 16 * 255);
    uint64_t headCount = 16;
    uint64_t trackSectors = 255;
    if (total < mostCylinders * 16 * 63) {
        trackSectors = 17;
        const uint64_t tracks = total / trackSectors;
        // For 204800 sectors there are 12047 tracks of 17, which give 13070 / 1024 = 12 heads and
        // 12047 / 12 = 1003 cylinders.
        headCount = std::max<uint64_t>((tracks + 1023) / 1024, 4);
        if (headCount > 16 || tracks >= headCount * 1024) {
            headCount = 16;
            // 507904 is 31 * 16 * 1024, so tracks of 31 sectors are taken as long as they keep the
            // cylinders below 1024.
            trackSectors = total < 507904 ? 31 : 63;
        }
    }
    *cylinders = static_cast<uint32_t>(total / trackSectors / headCount);
    *heads = static_cast<uint32_t>(headCount);
    *sectorsPerTrack = static_cast<uint32_t>(trackSectors);
}
