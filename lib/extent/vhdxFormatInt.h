// VHDX images on disk. All numbers are little-endian, all offsets count bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "extent/vhdx.h"

constexpr uint64_t VHDX_HEADER_OFFSETS[2] = {64 << 10, 128 << 10};
constexpr uint64_t VHDX_REGION_TABLE_OFFSET = 192 << 10;
constexpr uint64_t VHDX_MEGABYTE = 1 << 20;
constexpr uint32_t VHDX_LOG_SECTOR = 4096;

constexpr char VHDX_FILE_SIGNATURE[] = "vhdxfile";
constexpr uint32_t VHDX_HEADER_SIGNATURE = 0x64616568;            // "head"
constexpr uint32_t VHDX_REGION_SIGNATURE = 0x69676572;            // "regi"
constexpr uint64_t VHDX_METADATA_SIGNATURE = 0x617461646174656D;  // "metadata"
constexpr uint32_t VHDX_LOG_SIGNATURE = 0x65676F6C;               // "loge"
constexpr uint32_t VHDX_LOG_ZERO = 0x6F72657A;                    // "zero"
constexpr uint32_t VHDX_LOG_DESC = 0x63736564;                    // "desc"
constexpr uint32_t VHDX_LOG_DATA = 0x61746164;                    // "data"

enum VhdxBlockState : uint32_t {
    VHDX_BLOCK_ABSENT = 0,
    VHDX_BLOCK_UNDEFINED = 1,
    VHDX_BLOCK_ZERO = 2,
    VHDX_BLOCK_UNMAPPED = 3,
    VHDX_BLOCK_PRESENT = 6,
    VHDX_BLOCK_PARTIAL = 7,  // the sector bitmap says which sectors
};

#pragma pack(push, 1)

struct VhdxHeader {
    uint32_t signature;
    uint32_t checksum;  // CRC-32C of the header with 0 here
    uint64_t sequenceNumber;
    uint8_t fileWriteGuid[16];
    uint8_t dataWriteGuid[16];
    VhdxGuid logGuid;  // zeros: nothing to replay
    uint16_t logVersion;
    uint16_t version;
    uint32_t logLength;
    uint64_t logOffset;
    uint8_t reserved[4016];
};
static_assert(sizeof(VhdxHeader) == 4096);
static_assert(offsetof(VhdxHeader, logGuid) == 48);
static_assert(offsetof(VhdxHeader, logOffset) == 72);

struct VhdxRegionTable {
    uint32_t signature;
    uint32_t checksum;
    uint32_t entryCount;
    uint32_t reserved;
};
static_assert(sizeof(VhdxRegionTable) == 16);

struct VhdxRegion {
    VhdxGuid guid;
    uint64_t offset;
    uint32_t length;
    uint32_t flags;  // bit 0: a reader that doesn't know it must refuse the file
};
static_assert(sizeof(VhdxRegion) == 32);

struct VhdxMetadataTable {
    uint64_t signature;
    uint16_t reserved;
    uint16_t entryCount;
    uint8_t reserved2[20];
};
static_assert(sizeof(VhdxMetadataTable) == 32);

struct VhdxMetadataItem {
    VhdxGuid guid;
    uint32_t offset;  // in the region
    uint32_t length;
    uint32_t flags;  // bit 2: a reader that doesn't know it must refuse the file
    uint32_t reserved;
};
static_assert(sizeof(VhdxMetadataItem) == 32);

struct VhdxLocatorHeader {
    VhdxGuid type;
    uint16_t reserved;
    uint16_t entryCount;
};
static_assert(sizeof(VhdxLocatorHeader) == 20);

struct VhdxLocatorEntry {
    uint32_t keyOffset;  // in the item
    uint32_t valueOffset;
    uint16_t keyLength;
    uint16_t valueLength;
};
static_assert(sizeof(VhdxLocatorEntry) == 12);

struct VhdxLogEntry {
    uint32_t signature;
    uint32_t checksum;  // CRC-32C of the whole entry with 0 here
    uint32_t length;
    uint32_t tail;  // where in the log its sequence begins
    uint64_t sequenceNumber;
    uint32_t descriptorCount;
    uint32_t reserved;
    VhdxGuid logGuid;
    uint64_t flushedFileOffset;  // the file was at least so long
    uint64_t lastFileOffset;     // and is to become so long
};
static_assert(sizeof(VhdxLogEntry) == 64);

struct VhdxLogDescriptor {
    uint32_t signature;
    union {
        uint32_t trailingBytes;  // of data
        uint32_t reserved;
    };
    union {
        uint64_t leadingBytes;  // of data
        uint64_t length;        // of zeros
    };
    uint64_t fileOffset;
    uint64_t sequenceNumber;
};
static_assert(sizeof(VhdxLogDescriptor) == 32);

struct VhdxLogData {
    uint32_t signature;
    uint32_t sequenceHigh;
    uint8_t data[4084];
    uint32_t sequenceLow;
};
static_assert(sizeof(VhdxLogData) == VHDX_LOG_SECTOR);

#pragma pack(pop)

inline bool operator==(const VhdxGuid& a, const VhdxGuid& b) {
    return memcmp(&a, &b, sizeof a) == 0;
}
