// Tells from a partition table which geometry the system that wrote it saw.
#pragma once

#include <cstdint>

#include "partition/geometry.h"

extern "C" {

constexpr uint32_t GEOMETRY_GUESS_FAILED = 0xFFFFFFFF;

// `sector` is the first of the disk, 512 bytes. 0, or GEOMETRY_GUESS_FAILED when no geometry agrees
// with the addresses that the table holds in both forms.
uint32_t GeometryGuess_Partition(const void* sector, uint64_t capacity, Geometry* geometry);
}
