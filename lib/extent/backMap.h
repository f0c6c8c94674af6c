// What lies where in a legacy sparse file: its tables and grains, sorted by their place.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

constexpr uint16_t BACKMAP_TABLE = 0xFFFF;  // as table index: the block is a table itself

struct BackMapEntry {
    uint32_t offset;  // in sectors
    uint16_t gdIndexLow;
    uint16_t gtIndex;
    uint8_t overlap;  // these three are the owner's marks
    uint8_t repaired;
    uint8_t invalid;
    uint8_t gdIndexHigh;  // some files have more tables than 16 bits can count
};
static_assert(sizeof(BackMapEntry) == 12);

struct BackMap {
    BackMapEntry* entries;
    uint32_t capacity;
    uint32_t count;
};

void BackMap_Init(BackMap* map);
void BackMap_Append(BackMap* map, const BackMapEntry* entry);  // copies it
void BackMap_Sort(BackMap* map);
uint32_t BackMap_Size(const BackMap* map);
BackMapEntry* BackMap_Get(BackMap* map, uint32_t index);  // NULL behind the last
void BackMap_Terminate(BackMap* map);
}

inline uint32_t BackMapGDIndex(const BackMapEntry* entry) {
    return uint32_t{entry->gdIndexHigh} << 16 | entry->gdIndexLow;
}
