/*
 * Turns a capacity into cylinders, heads and sectors by several conventions, and checks sector
 * sizes. The adapter type and the size decide heads and sectors; a division then gives the
 * cylinders, and a partial cylinder at the end is dropped. Nothing is kept between calls.
 */
#include "partition/geometry.h"

#include <algorithm>
#include <bit>

#include "base/verify.h"

namespace {

// As many whole cylinders as the capacity has.
Geometry Divide(uint64_t capacity, uint32_t heads, uint32_t sectors) {
    return {static_cast<uint32_t>(capacity / (uint64_t{heads} * sectors)), heads, sectors};
}

// For a capacity that isn't a cylinder.
Geometry OneCylinder(uint64_t capacity, uint32_t sectors) {
    // Both callers come here only below one cylinder, 1008 or 2048 sectors, so the cast loses
    // nothing. 40 sectors at 63 per track give 1/1/40; 200 give 1/3/63, which covers 189.
    const auto small = static_cast<uint32_t>(capacity);
    return small < sectors ? Geometry{1, 1, small} : Geometry{1, small / sectors, sectors};
}

Geometry IdeGeometry(uint64_t capacity) {
    constexpr uint32_t maximumCylinders = 16383;
    if (capacity < 16 * 63) {
        return OneCylinder(capacity, 63);
    }
    return Divide(std::min(capacity, uint64_t{maximumCylinders} * 16 * 63), 16, 63);
}

Geometry ScsiGeometry(uint64_t capacity, bool use56Sectors) {
    constexpr uint64_t maximumCylinders = 0x7FFFFFFF;
    if (capacity < 64 * 32) {
        return OneCylinder(capacity, 32);
    }
    // Each step keeps the cylinders at 1023 or fewer: 0x200000 / (64 * 32) and 0x400000 / (128 *
    // 32) are both 1024.
    if (capacity < 0x200000) {
        return Divide(capacity, 64, 32);
    }
    if (capacity < 0x400000) {
        return Divide(capacity, 128, 32);
    }
    // Smaller disks never get this far, so the flag changes nothing for them. It is also passed
    // over once 56 sectors would need more than 0x7FFFFFFF cylinders.
    if (use56Sectors && capacity < (maximumCylinders + 1) * 255 * 56) {
        return Divide(capacity, 255, 56);
    }
    return Divide(std::min(capacity, maximumCylinders * 255 * 63), 255, 63);
}

}  // namespace

bool Geometry_Capacity2CHS(uint32_t adapterType, uint64_t capacity, bool use56Sectors,
                           Geometry* geometry) {
    if (capacity == 0) {
        *geometry = {0, 1, 1};
        return false;
    }
    *geometry = adapterType == GEOMETRY_ADAPTER_IDE ? IdeGeometry(capacity)
                                                    : ScsiGeometry(capacity, use56Sectors);
    return true;
}

bool Geometry_LegacyCapacity2CapCHS(uint32_t adapterType, uint64_t capacity,
                                    uint32_t* cappedCapacity, Geometry* geometry) {
    constexpr uint64_t largestIde = 16383 * 16 * 63 - 1;
    constexpr uint32_t maximumCylinders = 1023;
    switch (adapterType) {
        case GEOMETRY_ADAPTER_IDE:
            if (capacity > largestIde) {
                *geometry = {16383, 16, 63};
                *cappedCapacity = static_cast<uint32_t>(capacity);
                return true;
            }
            *geometry = Divide(capacity, 16, 63);
            break;
        case GEOMETRY_ADAPTER_SCSI:
            *geometry = Divide(capacity, 64, 32);
            // Heads grow only while the cylinders exceed 1023. 3000000 sectors make 1464 cylinders
            // at 64/32, but 732 at 128/32, which caps the capacity at 2998272.
            if (geometry->cylinders > maximumCylinders) {
                *geometry = Divide(capacity, 128, 32);
            }
            if (geometry->cylinders > maximumCylinders) {
                *geometry = Divide(capacity, 255, 63);
            }
            break;
        default:
            NOT_REACHED();
    }
    *cappedCapacity = geometry->cylinders * geometry->heads * geometry->sectors;
    return geometry->cylinders != 0;
}

void Geometry_ComputeBIOSGeo(uint32_t adapterType, uint64_t capacity, Geometry* geometry) {
    constexpr uint64_t maximumCylinders = 1024;
    if (adapterType != GEOMETRY_ADAPTER_IDE || capacity <= maximumCylinders * 16 * 63) {
        Geometry_Capacity2CHS(adapterType, capacity, false, geometry);
        return;
    }
    // The fewest heads that reach the end of the disk.
    uint32_t heads = 32;
    // Heads go 32, 64, 128, 255. For 5000000 sectors, 64 heads reach only 4128768, so 128 are
    // taken, with 620 cylinders.
    while (heads < 255 && capacity > maximumCylinders * heads * 63) {
        heads = std::min(heads * 2, 255U);
    }
    *geometry = Divide(std::min(capacity, maximumCylinders * heads * 63), heads, 63);
}

bool Geometry_AreEqual(const Geometry* a, const Geometry* b) {
    return a->cylinders == b->cylinders && a->heads == b->heads && a->sectors == b->sectors;
}

bool Geometry_ValidateSectorSizes(uint64_t capacityInBytes, uint32_t logicalSectorSize,
                                  uint32_t physicalSectorSize) {
    // The lower bound comes first, so that the remainder never divides by zero. A physical size of
    // 0 passes here but gives ratio 0, which isn't a power of two and is refused below.
    if (logicalSectorSize < 512 || !std::has_single_bit(logicalSectorSize) ||
        physicalSectorSize % logicalSectorSize != 0) {
        return false;
    }
    const uint32_t ratio = physicalSectorSize / logicalSectorSize;
    return std::has_single_bit(ratio) && ratio < 65536 && capacityInBytes != 0 &&
           capacityInBytes % logicalSectorSize == 0;
}
