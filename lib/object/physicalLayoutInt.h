// IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT: where a piece of a file lies on the storage.
#pragma once

#include <cstddef>
#include <cstdint>

struct [[gnu::packed]] PhysicalLayoutRequest {
    uint64_t offset;
    uint8_t mode;  // 1: pieces without storage are told apart
    // The answer, for the piece that begins at the offset.
    uint32_t place;
    uint8_t device[48];  // how it is named depends on the place
    uint32_t logicalUnit;
    uint8_t reserved[112];
    uint64_t physicalOffset;
    uint64_t length;
    uint8_t isHole;
};
static_assert(offsetof(PhysicalLayoutRequest, logicalUnit) == 61);
static_assert(offsetof(PhysicalLayoutRequest, physicalOffset) == 177);
static_assert(sizeof(PhysicalLayoutRequest) == 194);
