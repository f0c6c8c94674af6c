// Buffers for sys-info values whose length varies.
#pragma once

#include <cstdint>

#include "system/mlbStatus.h"

// Handed to the hypervisor kernel as it stands.
struct KSOData {
    uint32_t capacity;
    uint32_t length;  // of the valid data
    uint8_t data[];
};

extern "C" {

// A new buffer, released with KSOData_Destroy; NULL when memory runs out or the data doesn't fit.
KSOData* KSOData_Create(uint32_t capacity, const void* data, uint32_t length);
MLB_ReturnStatus KSOData_Destroy(KSOData* data);

// Of the whole buffer, and of the valid data; 0 for NULL.
uint32_t KSOData_GetSize(const KSOData* data);
uint32_t KSOData_GetDataLength(const KSOData* data);
// NULL when there is no valid data.
void* KSOData_GetData(KSOData* data);

// The address of the data bytes; NULL, and nothing changed, when there is nothing to store or no
// room for it.
void* KSOData_SetData(KSOData* data, const void* source, uint32_t length);
void* KSOData_AppendData(KSOData* data, const void* source, uint32_t length);
}
