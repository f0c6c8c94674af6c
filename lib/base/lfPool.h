// A fixed number of equal elements in the caller's memory, handed out without a lock.
//
// Elements are named by index, and the area by its distance from the record, so that both may be
// mapped at different addresses as long as they move together. Any number of threads may call.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr uint32_t LFPOOL_NONE = UINT32_MAX;

extern "C" {

struct LFPool {
    uint64_t head;  // index of the first free element below, a count of those taken above
    uint32_t count;
    uint32_t elementSize;
    uint64_t areaOffset;
};

// The bytes that an area needs when it begins on a multiple of 8; 0 when that many elements can't
// be.
size_t LFPool_GetInternalSize(uint32_t count, uint32_t elementSize);
// Return that size, or 0 without writing anything when the area is too small. With the second form
// the elements from `free` on belong to the caller from the start.
size_t LFPool_Init(LFPool* pool, uint32_t count, uint32_t elementSize, void* area, size_t areaSize);
size_t LFPool_InitWithFreeElems(LFPool* pool, uint32_t count, uint32_t elementSize, void* area,
                                size_t areaSize, uint32_t free);

// LFPOOL_NONE and NULL when all are taken.
uint32_t LFPool_AllocIndex(LFPool* pool);
void* LFPool_Alloc(LFPool* pool);
void LFPool_FreeIndex(LFPool* pool, uint32_t index);
void LFPool_Free(LFPool* pool, void* element);

void* LFPool_GetElement(const LFPool* pool, uint32_t index);
uint32_t LFPool_GetIndex(const LFPool* pool, const void* element);
}
