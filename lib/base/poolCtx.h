// A lock-free pool of records of one size, so that an I/O request needs no allocation once the pool
// has warmed up. Every function may be called from any thread.
//
// Records are aligned to 8 bytes and come back with whatever they held.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

struct PoolCtx {
    uint64_t objectSize;
    std::atomic<uint32_t> cached;  // records on the free list, or on their way there
    std::atomic<void*> free;
};

extern "C" {

// Returns 0.
int32_t PoolCtx_Init(PoolCtx* pool, uint64_t objectSize);

// A record, which goes back with PoolCtx_Release and never with free(). Running out of memory is
// fatal.
void* PoolCtx_Get(PoolCtx* pool);

// Gives a record back to its pool; NULL is ignored. The pool must still exist.
void PoolCtx_Release(void* object);

// Frees the records that are not in use.
void PoolCtx_FreeAll(PoolCtx* pool);
}
