#include "base/dynArray.h"

#include <stdlib.h>
#include <string.h>

bool DynArray_Init(DynArray* array, uint32_t count, size_t width) {
    DynBuf_Init(&array->buf);
    array->width = width;
    if (!DynArray_SetCount(array, count)) {
        return false;
    }
    if (array->buf.size != 0) {
        memset(array->buf.data, 0, array->buf.size);
    }
    return true;
}

bool DynArray_SetCount(DynArray* array, uint32_t count) {
    size_t size;
    if (__builtin_mul_overflow(size_t{count}, array->width, &size) ||
        (size > array->buf.allocated && !DynBuf_Enlarge(&array->buf, size))) {
        return false;
    }
    array->buf.size = size;
    return true;
}

uint32_t DynArray_AllocCount(const DynArray* array) {
    return static_cast<uint32_t>(array->buf.allocated / array->width);
}

void DynArray_QSort(DynArray* array, int (*compare)(const void*, const void*)) {
    if (array->buf.data != nullptr) {
        qsort(array->buf.data, DynArray_Count(array), array->width, compare);
    }
}

void DynArray_Destroy(DynArray* array) {
    DynBuf_Destroy(&array->buf);
}
