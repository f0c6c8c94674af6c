// Where a container takes its memory from: the process heap, or a fixed region with or without a
// lock around it.
#pragma once

#include <cstddef>

struct MXUserExclLock;

extern "C" {

// The functions are called with the pool as their first argument. A container may begin with a copy
// of these fields and pass itself.
struct MemPool {
    void* (*alloc)(MemPool* pool, size_t size);
    void* (*calloc)(MemPool* pool, size_t count, size_t size);
    void* (*realloc)(MemPool* pool, void* block, size_t size);
    void (*free)(MemPool* pool, void* block);
    char* heap;  // start of the region, NULL for the process heap; links count from here
    MXUserExclLock* lock;
};

// Running out of memory ends the process with the first two kinds, and gives NULL with the third.
// A region of size 0 is taken as it is, any other is made empty first; FALSE when it is too small.
bool MemPool_InitOnStdHeap(MemPool* pool);
bool MemPool_InitOnSharedHeap(MemPool* pool, void* region, size_t size, MXUserExclLock* lock);
bool MemPool_InitOnSimpleHeap(MemPool* pool, void* region, size_t size);
}
