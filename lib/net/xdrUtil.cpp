#include "net/xdrUtil.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>

void* XdrUtil_ArrayAppend(void** array, uint32_t* count, size_t elementSize, uint32_t added) {
    uint32_t total;
    size_t size;
    if (__builtin_add_overflow(*count, added, &total) ||
        __builtin_mul_overflow(size_t{total}, elementSize, &size)) {
        return nullptr;
    }
    void* grown = realloc(*array, std::max<size_t>(size, 1));
    if (grown == nullptr) {
        return nullptr;
    }
    char* first = static_cast<char*>(grown) + *count * elementSize;
    memset(first, 0, added * elementSize);
    *array = grown;
    *count = total;
    return first;
}

bool XdrUtil_Deserialize(const void* buffer, uint32_t length, xdrproc_t routine, void* object) {
    XDR stream;
    xdrmem_create(&stream, static_cast<char*>(const_cast<void*>(buffer)), length, XDR_DECODE);
    if (!routine(&stream, object)) {
        xdr_free(routine, object);
        return false;
    }
    return true;
}
