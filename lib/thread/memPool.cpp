/*
 * Fills in a pool's table of functions for one of three kinds of memory. The shared functions take
 * the pool's lock around each heap call, the simple ones leave exclusion to the caller, and the
 * standard ones ignore the pool they are given.
 */
#include "thread/memPool.h"

#include <stdlib.h>
#include <string.h>

#include "base/simpleHeap.h"
#include "platform/log.h"
#include "thread/mxUser.h"

namespace {

void* Checked(void* block, size_t size) {
    if (block == nullptr) {
        Panic("Out of memory trying to allocate %zu bytes.", size);
    }
    return block;
}

size_t Product(size_t count, size_t size, const char* caller) {
    size_t total;
    if (__builtin_mul_overflow(count, size, &total)) {
        Panic("%s: integer overflow (%zu, %zu", caller, count, size);
    }
    return total;
}

void* StdAlloc(MemPool*, size_t size) {
    return Checked(malloc(size), size);
}

void* StdCalloc(MemPool*, size_t count, size_t size) {
    // A product that overflows makes Product() panic with its own message before Checked() can
    // report the failed calloc() as a lack of memory.
    return Checked(calloc(count, size), Product(count, size, "MemPoolStdHeapCalloc"));
}

void* StdRealloc(MemPool*, void* block, size_t size) {
    void* moved = realloc(block, size);
    // Size 0 may free the block and give NULL, which isn't a lack of memory.
    return size == 0 ? moved : Checked(moved, size);
}

void StdFree(MemPool*, void* block) {
    free(block);
}

void* SharedAlloc(MemPool* pool, size_t size) {
    const MXUserExclGuard locked(pool->lock);
    return Checked(SH_Alloc(pool->heap, size), size);
}

void* SharedCalloc(MemPool* pool, size_t count, size_t size) {
    const size_t total = Product(count, size, "MemPoolSharedHeapCalloc");
    // The lock is held only inside SharedAlloc; clearing needs none, as the block belongs to this
    // caller by then.
    return memset(SharedAlloc(pool, total), 0, total);
}

void* SharedRealloc(MemPool* pool, void* block, size_t size) {
    const MXUserExclGuard locked(pool->lock);
    void* moved = SH_Realloc(pool->heap, block, size);
    return size == 0 ? moved : Checked(moved, size);
}

void SharedFree(MemPool* pool, void* block) {
    const MXUserExclGuard locked(pool->lock);
    SH_Free(pool->heap, block);
}

void* SimpleAlloc(MemPool* pool, size_t size) {
    return SH_Alloc(pool->heap, size);
}

void* SimpleCalloc(MemPool* pool, size_t count, size_t size) {
    size_t total;
    // Overflow counts as lack of memory here and gives NULL, where the other two kinds panic.
    void* block =
        __builtin_mul_overflow(count, size, &total) ? nullptr : SH_Alloc(pool->heap, total);
    return block == nullptr ? nullptr : memset(block, 0, total);
}

void* SimpleRealloc(MemPool* pool, void* block, size_t size) {
    return SH_Realloc(pool->heap, block, size);
}

void SimpleFree(MemPool* pool, void* block) {
    SH_Free(pool->heap, block);
}

}  // namespace

bool MemPool_InitOnStdHeap(MemPool* pool) {
    *pool = {StdAlloc, StdCalloc, StdRealloc, StdFree, nullptr, nullptr};
    return true;
}

bool MemPool_InitOnSharedHeap(MemPool* pool, void* region, size_t size, MXUserExclLock* lock) {
    *pool = {SharedAlloc, SharedCalloc, SharedRealloc, SharedFree, static_cast<char*>(region),
             lock};
    // Size 0 skips the reset and so keeps the blocks that are already in the region.
    return size == 0 || SH_Reset(region, size) == 0;
}

bool MemPool_InitOnSimpleHeap(MemPool* pool, void* region, size_t size) {
    *pool = {SimpleAlloc, SimpleCalloc, SimpleRealloc, SimpleFree, static_cast<char*>(region),
             nullptr};
    return size == 0 || SH_Reset(region, size) == 0;
}
