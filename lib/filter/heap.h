// Heaps of bounded size, from which filters take their memory.
//
// A heap is one range of addresses, reserved for the most that it may hold; pages come at its end
// as it grows and go as it shrinks. Any thread may use it.
#pragma once

#include <cstdint>

struct FiltLibDiskFilter;
struct FiltLibPluginEntry;
struct Heap;
struct HeapMgr;

constexpr uint32_t HEAP_MAX_SIZE = 0x7FBFFFFF;

// So many allocations of one size; an alignment of 0 stands for 8.
struct HeapRequest {
    uint64_t size;
    uint32_t alignment;
    uint64_t count;
};

extern "C" {

// Results are the hypervisor kernel's statuses, also where there is none.
Heap* Heap_Create(const char* name, uint32_t initialSize, uint32_t maxSize,
                  FiltLibDiskFilter* filter, FiltLibPluginEntry* plugin);
uint32_t Heap_Destroy(Heap* heap);
void* Heap_AlignWithRA(Heap* heap, uint64_t size, uint64_t alignment, uint64_t caller);
void Heap_Free(Heap* heap, void* block);
uint64_t Heap_Avail(Heap* heap);
bool Heap_IsEmpty(Heap* heap);
uint64_t Heap_Request2Size(uint64_t size, uint64_t alignment);
uint32_t Heap_DetermineMaxSize(const HeapRequest* requests, uint32_t count, uint32_t* maxSize);
uint32_t Heap_GetRequestedMaxSize(const Heap* heap, FiltLibDiskFilter** filter,
                                  FiltLibPluginEntry** plugin);

// The pages of one heap.
uint32_t HeapMgr_InitialRequest(uint64_t initialSize, uint64_t maxSize, HeapMgr** manager,
                                void** base, uint64_t* size);
uint32_t HeapMgr_Request(HeapMgr* manager, uint64_t minSize, uint64_t wantedSize, void** address,
                         uint64_t* size);
uint32_t HeapMgr_Free(HeapMgr* manager, void* address, uint64_t size, bool unused,
                      uint64_t* released);
void HeapMgr_Cleanup(HeapMgr* manager);
}
