// Sets of changed blocks: 8,388,608 bits that only ever go from clear to set.
//
// Stretches of 4096 bits that are all clear or all set take no memory. One thread at a time works
// with a bitmap.
#pragma once

#include <cstddef>
#include <cstdint>

enum CBTBitmapError : uint32_t {
    CBTBITMAP_SUCCESS = 0,
    CBTBITMAP_INVALID = 1,
    CBTBITMAP_DUPLICATE = 2,     // a stream has the same bits twice
    CBTBITMAP_OUT_OF_RANGE = 3,  // beyond the bitmap, or beyond the end of a stream
    CBTBITMAP_NO_MEMORY = 4,
    CBTBITMAP_ALREADY_INITIALIZED = 5,
    CBTBITMAP_STOPPED = 6,  // by the callback of a traversal
};

struct CBTBitmapAllocator {
    void* (*allocate)(void* context, size_t size);
    void (*free)(void* context, void* block);
    void* context;
};

// For CBTBitmap_Create: where memory is short, 4096 bits at a time become set instead of failing.
constexpr uint16_t CBTBITMAP_SET_WITHOUT_MEMORY = 0x1;

struct CBTBitmap {
    uint64_t* directory;  // an entry for each chunk: 0, all ones, or the address of its words
    uint32_t capacity;
    uint32_t bitsPerChunk;
    uint32_t numSet;
    uint32_t memoryInUse;
    uint32_t numFullChunks;
    uint16_t flags;
};
static_assert(sizeof(CBTBitmap) == 32);

// These return false to end the traversal. Both ends of a stretch belong to it.
typedef bool (*CBTBitmapBitCB)(void* context, uint64_t bit);
typedef bool (*CBTBitmapExtentCB)(void* context, uint64_t first, uint64_t last);

extern "C" {

// The allocator of the whole process, installed before the first bitmap is made and forgotten after
// the last one is gone; NULL stands for malloc, which also serves while none is installed.
CBTBitmapError CBTBitmap_Init(const CBTBitmapAllocator* allocator);
void CBTBitmap_Exit(void);

CBTBitmapError CBTBitmap_Create(CBTBitmap** bitmap, uint16_t flags);
void CBTBitmap_Destroy(CBTBitmap* bitmap);

// `wasSet` may be NULL.
CBTBitmapError CBTBitmap_SetAt(CBTBitmap* bitmap, uint64_t bit, bool* wasSet);
// Both ends are set, too. A last bit beyond the bitmap stands for its own last one, here and below.
CBTBitmapError CBTBitmap_SetInRange(CBTBitmap* bitmap, uint64_t first, uint64_t last);
CBTBitmapError CBTBitmap_IsSet(const CBTBitmap* bitmap, uint64_t bit, bool* set);
CBTBitmapError CBTBitmap_TraverseByBit(const CBTBitmap* bitmap, uint64_t first, uint64_t last,
                                       CBTBitmapBitCB callback, void* context);
CBTBitmapError CBTBitmap_TraverseByExtent(const CBTBitmap* bitmap, uint64_t first, uint64_t last,
                                          CBTBitmapExtentCB callback, void* context);

void CBTBitmap_Swap(CBTBitmap* a, CBTBitmap* b);
CBTBitmapError CBTBitmap_Merge(CBTBitmap* destination, const CBTBitmap* source);

// A stream carries a bitmap to another process, which merges it into one of its own. The buffer
// must have the stream size, of which not all may be used.
CBTBitmapError CBTBitmap_Serialize(const CBTBitmap* bitmap, void* buffer, uint32_t size);
CBTBitmapError CBTBitmap_Deserialize(CBTBitmap* destination, const void* buffer, uint32_t length);
uint32_t CBTBitmap_GetStreamSize(const CBTBitmap* bitmap);
// The bytes of so many bits alone: for a buffer ask for the stream size.
CBTBitmapError CBTBitmap_GetStreamMaxSize(uint32_t numBits, uint32_t* size);

uint32_t CBTBitmap_GetBitCount(const CBTBitmap* bitmap);
uint32_t CBTBitmap_GetMemoryInUse(const CBTBitmap* bitmap);
uint64_t CBTBitmap_GetCapacity(void);
}
