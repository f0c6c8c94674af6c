// An allocator over a fixed region of memory.
//
// Every link in the region is an offset from its start, so its contents don't depend on where it is
// mapped. Blocks are aligned to 4 bytes only. Whoever owns the region serialises all calls.
#pragma once

#include <cstddef>

extern "C" {

// Makes the region one empty heap. -1 for a region of 64 bytes or less, which holds nothing.
int SH_Reset(void* region, size_t size);

// NULL when no free block is large enough.
void* SH_Alloc(void* region, size_t size);
void* SH_Realloc(void* region, void* block, size_t size);
void SH_Free(void* region, void* block);
}
