// First-in first-out queues without a lock, in the caller's memory. Any number of threads may call.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/lfPool.h"

constexpr uint32_t SLFQUEUE_NONE = 0x1FFFFF;

extern "C" {

// Items of a fixed size, copied in and out.
struct LFQueue {
    LFPool pool;
    uint64_t head;  // an element whose item is gone already
    uint64_t tail;
};

// As LFPool_Init, for one element more than the capacity.
size_t LFQueue_Init(LFQueue* queue, uint32_t capacity, uint32_t itemSize, void* area,
                    size_t areaSize);
// FALSE when the queue is full.
bool LFQueue_Enqueue(LFQueue* queue, const void* item);
// FALSE when it is empty.
bool LFQueue_Dequeue(LFQueue* queue, void* item);
void LFQueue_Cleanup(LFQueue* queue);

// Elements of the caller's, named by index, each with a 32-bit link field.
struct SLFQueue {
    uint64_t state;  // head, tail and a count of changes
    void* base;
    uint32_t stride;
    uint32_t linkOffset;
};

void SLFQueue_Init(SLFQueue* queue, void* base, uint32_t stride, uint32_t linkOffset,
                   uint32_t count);
void SLFQueue_Enqueue(SLFQueue* queue, uint32_t index);
void SLFQueue_EnqueueAtFront(SLFQueue* queue, uint32_t index);
// SLFQUEUE_NONE when the queue is empty.
uint32_t SLFQueue_Dequeue(SLFQueue* queue);
}
