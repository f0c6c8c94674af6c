// Binary heaps in an array of the caller's, with elements of any size that are moved as raw bytes.
// The count and the memory are the caller's business.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// TRUE when `a` belongs below `b`, so that `b` is nearer the top.
typedef bool (*BinHeapCompareFn)(const void* a, const void* b);

// Makes a heap of elements in any order.
void BinHeap_Heapify(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare);
// Takes in the last element, which the caller has just put there.
void BinHeap_Push(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare);
// Moves the top to the end, for the caller to take off.
void BinHeap_Pop(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare);
// To be called after the top's key has changed.
void BinHeap_RekeyTop(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare);
void* BinHeap_Peek(void* array);
const void* BinHeap_PeekConst(const void* array);
}
