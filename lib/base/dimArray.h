// Arrays that know which of their elements are in use, so that free ones can be found and used
// again. One thread at a time; FALSE when memory runs out.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bitVector.h"
#include "base/dynArray.h"

extern "C" {

struct DimArray {
    DynArray array;
    BitVector* valid;  // a set bit marks an element in use
};

// No element is in use at first.
bool DimArray_Init(DimArray* array, uint32_t count, size_t width);
void DimArray_Destroy(DimArray* array);
bool DimArray_SetCount(DimArray* array, uint32_t count);
// Gives back the spare room.
bool DimArray_Trim(DimArray* array);
void DimArray_SetValid(DimArray* array, uint32_t index, bool valid);
// Finds a free element at or after `start`; when there is none, adds one at the end. The caller
// marks it as used. A `start` beyond the end is returned as it is.
bool DimArray_GetAvailableEntry(DimArray* array, uint32_t start, uint32_t* index);
}
