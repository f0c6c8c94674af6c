// Cylinders, heads and sectors of virtual disks.
//
// Capacities are in sectors of 512 bytes unless a name says otherwise. Any thread may call these.
#pragma once

#include <cstdint>

// Adapter types that have a geometry of their own. Every other one counts as SCSI.
constexpr uint32_t GEOMETRY_ADAPTER_IDE = 1;
constexpr uint32_t GEOMETRY_ADAPTER_SCSI = 2;

extern "C" {

struct Geometry {
    uint32_t cylinders;
    uint32_t heads;
    uint32_t sectors;  // per track
};

// The geometry of a new disk. FALSE only for capacity 0.
bool Geometry_Capacity2CHS(uint32_t adapterType, uint64_t capacity, bool use56Sectors,
                           Geometry* geometry);

// For formats whose capacity is a whole number of cylinders: rounds it down to that. FALSE when not
// one cylinder is left. Adapter types other than the two above end the process.
bool Geometry_LegacyCapacity2CapCHS(uint32_t adapterType, uint64_t capacity,
                                    uint32_t* cappedCapacity, Geometry* geometry);

// What a BIOS would make of the disk.
void Geometry_ComputeBIOSGeo(uint32_t adapterType, uint64_t capacity, Geometry* geometry);

bool Geometry_AreEqual(const Geometry* a, const Geometry* b);

bool Geometry_ValidateSectorSizes(uint64_t capacityInBytes, uint32_t logicalSectorSize,
                                  uint32_t physicalSectorSize);
}
