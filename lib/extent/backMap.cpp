#include "extent/backMap.h"

#include <stdlib.h>

#include <algorithm>

#include "base/util.h"

void BackMap_Init(BackMap* map) {
    *map = {};
}

void BackMap_Append(BackMap* map, const BackMapEntry* entry) {
    constexpr uint32_t step = 32768;
    if (map->count == map->capacity) {
        map->capacity += step;
        map->entries = static_cast<BackMapEntry*>(
            UtilSafeRealloc0(map->entries, map->capacity * sizeof(BackMapEntry)));
    }
    map->entries[map->count++] = *entry;
}

void BackMap_Sort(BackMap* map) {
    std::sort(map->entries, map->entries + map->count,
              [](const BackMapEntry& a, const BackMapEntry& b) { return a.offset < b.offset; });
}

uint32_t BackMap_Size(const BackMap* map) {
    return map->count;
}

BackMapEntry* BackMap_Get(BackMap* map, uint32_t index) {
    return index < map->count ? &map->entries[index] : nullptr;
}

void BackMap_Terminate(BackMap* map) {
    free(map->entries);
    *map = {};
}
