/*
 * Keeps the free elements as a stack, linked through the 8-byte word in front of each element,
 * with its top in the record. Taking and freeing read the head, prepare a new one and swap it in
 * by compare-and-exchange, starting over when another thread was faster. Initialization builds the
 * stack with plain frees, so it must be over before other threads use the pool.
 */
#include "base/lfPool.h"

#include "base/lfPoolInt.h"

namespace {

constexpr size_t linkSize = sizeof(uint64_t);

// Link and element together, rounded up to a multiple of 8 so that the next link is aligned too:
// 12 bytes give 27 & ~7 = 24.
size_t Stride(uint32_t elementSize) {
    return (size_t{elementSize} + 15) & ~size_t{7};
}

}  // namespace

uint64_t& LFPoolLink(const LFPool* pool, uint32_t index) {
    const auto record = reinterpret_cast<uintptr_t>(pool);
    return *reinterpret_cast<uint64_t*>(record + pool->areaOffset +
                                        index * Stride(pool->elementSize));
}

size_t LFPool_GetInternalSize(uint32_t count, uint32_t elementSize) {
    return count >= LFPOOL_NONE - 1 ? 0 : count * Stride(elementSize) + elementSize % 8;
}

size_t LFPool_Init(LFPool* pool, uint32_t count, uint32_t elementSize, void* area,
                   size_t areaSize) {
    return LFPool_InitWithFreeElems(pool, count, elementSize, area, areaSize, count);
}

size_t LFPool_InitWithFreeElems(LFPool* pool, uint32_t count, uint32_t elementSize, void* area,
                                size_t areaSize, uint32_t free) {
    const size_t size = LFPool_GetInternalSize(count, elementSize);
    const auto start = reinterpret_cast<uintptr_t>(area);
    const uintptr_t aligned = (start + 7) & ~uintptr_t{7};
    const size_t used = aligned - start + count * Stride(elementSize);
    if (size == 0 || size > areaSize || used > areaSize || free > count) {
        return 0;
    }
    *pool = {LFPOOL_NONE, count, elementSize, aligned - reinterpret_cast<uintptr_t>(pool)};
    // Counting down leaves index 0 on top, so a fresh pool hands out 0, 1, 2 and so on.
    while (free > 0) {
        LFPool_FreeIndex(pool, --free);
    }
    return size;
}

uint32_t LFPool_AllocIndex(LFPool* pool) {
    for (;;) {
        // Another thread may take this element before its link is read, and the index found there
        // is then stale. Taking raises the count in the head, so the exchange fails and the loop
        // starts over.
        const LFWord head = LFWord::Load(pool->head);
        if (head.index == LFPOOL_NONE ||
            head.Replace(pool->head, head.Next(LFWord::Load(LFPoolLink(pool, head.index)).index))) {
            return head.index;
        }
    }
}

void* LFPool_Alloc(LFPool* pool) {
    return LFPool_GetElement(pool, LFPool_AllocIndex(pool));
}

void LFPool_FreeIndex(LFPool* pool, uint32_t index) {
    uint64_t& link = LFPoolLink(pool, index);
    for (;;) {
        const LFWord head = LFWord::Load(pool->head);
        // The count of the link goes on: a queue relies on it.
        std::atomic_ref(link).store(LFWord{head.index, LFWord::Load(link).changes}.value());
        // The count can stay: an index gets back to the head only after it was taken off, which
        // raised the count.
        if (head.Replace(pool->head, {index, head.changes})) {
            return;
        }
    }
}

void LFPool_Free(LFPool* pool, void* element) {
    LFPool_FreeIndex(pool, LFPool_GetIndex(pool, element));
}

void* LFPool_GetElement(const LFPool* pool, uint32_t index) {
    return index == LFPOOL_NONE ? nullptr : &LFPoolLink(pool, index) + 1;
}

uint32_t LFPool_GetIndex(const LFPool* pool, const void* element) {
    const uintptr_t area = reinterpret_cast<uintptr_t>(pool) + pool->areaOffset;
    return static_cast<uint32_t>((reinterpret_cast<uintptr_t>(element) - area - linkSize) /
                                 Stride(pool->elementSize));
}
