/*
 * Steps through memory in units of a size given at run time by casting to char pointers, so that
 * offsets count in bytes. The stepping functions store the moved pointer and return it, and the
 * copying ones come down to memcpy.
 */
#include "base/ptrUtil.h"

#include <string.h>

#include <algorithm>

#include "base/util.h"

void* PtrUtil_PtrPlusOffset(void* pointer, size_t count, size_t size) {
    return static_cast<char*>(pointer) + count * size;
}

const void* PtrUtil_PtrPlusOffsetConst(const void* pointer, size_t count, size_t size) {
    return static_cast<const char*>(pointer) + count * size;
}

void* PtrUtil_PtrPlusPlus(void** pointer, size_t size) {
    return *pointer = static_cast<char*>(*pointer) + size;
}

const void* PtrUtil_PtrPlusPlusConst(const void** pointer, size_t size) {
    return *pointer = static_cast<const char*>(*pointer) + size;
}

void* PtrUtil_PtrMinusMinus(void** pointer, size_t size) {
    return *pointer = static_cast<char*>(*pointer) - size;
}

const void* PtrUtil_PtrMinusMinusConst(const void** pointer, size_t size) {
    return *pointer = static_cast<const char*>(*pointer) - size;
}

// The distance is made unsigned before the division, so `a` must not lie before `b`, nor may the
// size be 0. A remainder is dropped: 20 bytes at size 8 give 2.
size_t PtrUtil_PtrMinusPtr(const void* a, const void* b, size_t size) {
    return static_cast<size_t>(static_cast<const char*>(a) - static_cast<const char*>(b)) / size;
}

void* PtrUtil_CreateCopy(const void* pointer, size_t size) {
    return PtrUtil_CopyOnto(UtilSafeMalloc0(size), pointer, size);
}

void PtrUtil_Swap(void* a, void* b, size_t size) {
    // swap_ranges needs ranges that don't overlap, so one element swapped with itself is left out.
    if (a != b) {
        std::swap_ranges(static_cast<char*>(a), static_cast<char*>(a) + size,
                         static_cast<char*>(b));
    }
}

void* PtrUtil_CopyOnto(void* destination, const void* source, size_t size) {
    return memcpy(destination, source, size);
}
