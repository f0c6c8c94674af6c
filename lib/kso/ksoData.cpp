/*
 * Keeps a value of varying length in one heap block, a header followed by the bytes.
 * KSOData_SetData replaces the contents and KSOData_AppendData adds behind them, but neither
 * enlarges the block, so the capacity given at creation is final.
 */
#include "kso/ksoData.h"

#include "kso/ksoInt.h"

KSOData* KSOData_Create(uint32_t capacity, const void* data, uint32_t length) {
    // The header must fit in too, as KSOData_GetSize returns the total as a uint32_t.
    if (length > capacity || (length != 0 && data == nullptr) ||
        capacity > UINT32_MAX - sizeof(KSOData)) {
        return nullptr;
    }
    KSOData* created = KsoAllocZeroed<KSOData>(sizeof(KSOData) + capacity).release();
    if (created != nullptr) {
        created->capacity = capacity;
        // Refused for length 0, which leaves the buffer zeroed and empty.
        KSOData_SetData(created, data, length);
    }
    return created;
}

MLB_ReturnStatus KSOData_Destroy(KSOData* data) {
    if (data == nullptr) {
        return MLB_BAD_PARAM;
    }
    ksoFreeFunc(data);
    return MLB_OK;
}

uint32_t KSOData_GetSize(const KSOData* data) {
    return data == nullptr ? 0 : data->capacity + static_cast<uint32_t>(sizeof *data);
}

uint32_t KSOData_GetDataLength(const KSOData* data) {
    return data == nullptr ? 0 : data->length;
}

void* KSOData_GetData(KSOData* data) {
    return KSOData_GetDataLength(data) == 0 ? nullptr : data->data;
}

void* KSOData_SetData(KSOData* data, const void* source, uint32_t length) {
    if (data == nullptr || source == nullptr || length == 0 || length > data->capacity) {
        return nullptr;
    }
    memmove(data->data, source, length);
    // Clears what a longer earlier value left behind.
    memset(data->data + length, 0, data->capacity - length);
    data->length = length;
    return data->data;
}

void* KSOData_AppendData(KSOData* data, const void* source, uint32_t length) {
    // Comparing with the free room avoids a sum that could wrap around.
    if (data == nullptr || source == nullptr || length == 0 ||
        length > data->capacity - data->length) {
        return nullptr;
    }
    memmove(data->data + data->length, source, length);
    data->length += length;
    return data->data;
}
