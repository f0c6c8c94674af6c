// Typed arrays over a DynBuf. One thread at a time; FALSE when memory runs out.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/dynBuf.h"

extern "C" {

struct DynArray {
    DynBuf buf;    // the elements, back to back
    size_t width;  // bytes of one element
};

// The elements start as zeros.
bool DynArray_Init(DynArray* array, uint32_t count, size_t width);
// Elements that are added are not cleared. The allocation never shrinks.
bool DynArray_SetCount(DynArray* array, uint32_t count);
uint32_t DynArray_AllocCount(const DynArray* array);
void DynArray_QSort(DynArray* array, int (*compare)(const void*, const void*));
void DynArray_Destroy(DynArray* array);

inline uint32_t DynArray_Count(const DynArray* array) {
    return static_cast<uint32_t>(array->buf.size / array->width);
}

inline void* DynArray_AddressOf(const DynArray* array, uint32_t index) {
    return array->buf.data + index * array->width;
}
}
