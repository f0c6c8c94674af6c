// The allocator inside a heap: carves chunks out of memory that the caller provides, and asks a
// function of the caller's for more.
//
// It takes no locks: one thread at a time works on a space. Damage that is noticed ends the
// process. Blocks are aligned to 16 bytes.
#pragma once

#include <cstdint>

struct DLMSpace;

// Where the space's memory ends, after `increment` bytes more or, below 0, fewer. An increment
// above 0 gives the address of the new memory and tells how many bytes came, which may be more;
// `obtained` may be NULL. The tags are those of the allocation that needs the memory.
typedef uintptr_t (*DLMMoreCoreFunc)(void* context, int64_t increment, uint64_t tag1, void* tag2,
                                     uint64_t* obtained);
constexpr uintptr_t DLM_REFUSED = UINTPTR_MAX;

typedef void (*DLMChunkFunc)(void* context, uint32_t inUse, void* block, uint64_t size, void* data);

// In bytes, but for `freeChunks`. The top is the free chunk at the end, from which the space grows.
struct DLMInfo {
    uint64_t arena;
    uint64_t freeChunks;
    uint64_t zero1[2];
    uint64_t outsideChunks;
    uint64_t maxFootprint;
    uint64_t zero2;
    uint64_t used;
    uint64_t free;
    uint64_t top;
    uint64_t largestFree;
};

extern "C" {

// The space begins in its memory, which stays the caller's. NULL when that is too small. Without a
// function the space never grows. Memory that goes on where the last one ended is joined with it if
// `contiguous` is set.
DLMSpace* DLM_InitHeap(void* memory, uint64_t capacity, void* context, DLMMoreCoreFunc moreCore,
                       bool contiguous);
DLMSpace* create_mspace_with_base(void* memory, uint64_t capacity);
DLMSpace* create_mspace(uint64_t capacity, int locked);  // NULL: spaces need memory
uint64_t destroy_mspace(DLMSpace* space);                // does nothing
void DLM_AddSegment(DLMSpace* space, void* memory, uint64_t size);

// NULL when there is no room.
void* DLM_malloc(DLMSpace* space, uint64_t size, uint64_t tag1, void* tag2);
void* DLM_memalign(DLMSpace* space, uint64_t alignment, uint64_t size, uint64_t tag1, void* tag2);
void DLM_free(DLMSpace* space, void* block, bool mayTrim);
// Gives back what is free at the end beyond `pad` bytes; 1 if that was anything.
int mspace_trim(DLMSpace* space, uint64_t pad);

// The function must leave the space alone. `context` is that of the space.
void DLM_ForEachChunk(DLMSpace* space, bool inUseOnly, DLMChunkFunc function, void* data);
DLMInfo mspace_mallinfo(DLMSpace* space);
void DLM_Mallinfo(DLMSpace* space, uint64_t* used, uint64_t* free, uint64_t* releasable,
                  uint64_t* largestFree);
uint64_t DLM_Avail(DLMSpace* space);
uint64_t DLM_FastAvail(DLMSpace* space);  // of the top alone
uint64_t DLM_GetReleasable(DLMSpace* space);
uint64_t DLM_GetOverhead(DLMSpace* space);  // what the space needs for itself

uint64_t DLM_GetStateSize(void);
uint64_t DLM_GetSegmentSize(void);
// What a block takes.
uint64_t DLM_Request2Size(uint64_t size);
uint64_t DLM_Request2SizeAligned(uint64_t size, uint64_t alignment);
// Of a block; 0 when it is free.
uint64_t DLM_malloc_size(const void* block);
uint64_t DLM_malloc_usable_size(const void* block);
}
