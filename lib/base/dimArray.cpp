#include "base/dimArray.h"

#include "base/verify.h"

bool DimArray_Init(DimArray* array, uint32_t count, size_t width) {
    *array = {};
    if (!DynArray_Init(&array->array, count, width)) {
        return false;
    }
    array->valid = BitVector_Alloc(count);
    if (array->valid == nullptr) {
        DimArray_Destroy(array);
        return false;
    }
    return true;
}

void DimArray_Destroy(DimArray* array) {
    DynArray_Destroy(&array->array);
    BitVector_Free(array->valid);
    *array = {};
}

bool DimArray_SetCount(DimArray* array, uint32_t count) {
    return DynArray_SetCount(&array->array, count) &&
           BitVector_Resize(&array->valid, DynArray_AllocCount(&array->array));
}

bool DimArray_Trim(DimArray* array) {
    return DynBuf_Trim(&array->array.buf) &&
           BitVector_Resize(&array->valid, DynArray_Count(&array->array));
}

void DimArray_SetValid(DimArray* array, uint32_t index, bool valid) {
    VERIFY(index < array->valid->numBits);
    BitVector_SetBit(array->valid, index, valid);
}

bool DimArray_GetAvailableEntry(DimArray* array, uint32_t start, uint32_t* index) {
    const uint32_t count = DynArray_Count(&array->array);
    *index = start;
    if (start > count) {
        return true;
    }
    while (*index < count) {
        if (*index >= array->valid->numBits || !BitVector_GetBit(array->valid, *index)) {
            return true;
        }
        ++*index;
    }
    return DimArray_SetCount(array, count + 1);
}
