// Arithmetic on pointers to elements whose size is known only at run time.
#pragma once

#include <cstddef>

extern "C" {

void* PtrUtil_PtrPlusOffset(void* pointer, size_t count, size_t size);
const void* PtrUtil_PtrPlusOffsetConst(const void* pointer, size_t count, size_t size);

// Move the pointer by one element and return its new value.
void* PtrUtil_PtrPlusPlus(void** pointer, size_t size);
const void* PtrUtil_PtrPlusPlusConst(const void** pointer, size_t size);
void* PtrUtil_PtrMinusMinus(void** pointer, size_t size);
const void* PtrUtil_PtrMinusMinusConst(const void** pointer, size_t size);

// How many elements `a` lies behind `b`.
size_t PtrUtil_PtrMinusPtr(const void* a, const void* b, size_t size);

// A new copy, freed by the caller.
void* PtrUtil_CreateCopy(const void* pointer, size_t size);
void PtrUtil_Swap(void* a, void* b, size_t size);
void* PtrUtil_CopyOnto(void* destination, const void* source, size_t size);
}
