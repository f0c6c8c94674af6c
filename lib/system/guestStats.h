// Checks of the statistics that a guest reports, a blob that it may have filled with anything.
//
// A datum is a 16-bit size, little-endian, and that many bytes; the functions that take a datum
// alone rely on all of it being there. `offset` is where it lies in the blob, for messages. Every
// check that fails says why through the function given to GuestStats_InitTransport and returns
// FALSE.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// Has the arguments of LogV, with a level of 8, or 9 for details.
typedef void (*GuestStatsLogFunction)(uint32_t level, const char* format, va_list arguments);

extern "C" {

// Without a function, as at the start, messages are dropped.
void GuestStats_InitTransport(GuestStatsLogFunction log);

bool GuestStats_ValidateData(const void* blob, size_t size);

// Whether the value, NULL for none, is of the type.
bool GuestStats_ValidateTypeDatum(const void* typeDatum, const void* valueDatum, size_t offset);
// `name` is what messages call it.
bool GuestStats_ValidateStringDatum(const char* name, bool emptyAllowed, const void* datum,
                                    size_t offset);

// Numbers of 0 (which stands for 0), 1, 2, 4 or 8 bytes; floating point of 0, 4 or 8.
bool GuestStats_ReadUintDatum(const void* data, size_t size, size_t offset, uint64_t* value);
bool GuestStats_ReadIntDatum(const void* data, size_t size, size_t offset, int64_t* value);
bool GuestStats_ReadFloatDatum(const void* data, size_t size, size_t offset, double* value);

bool GuestStats_ReadIdDatum(const void* datum, size_t offset, uint64_t* id);        // from 2 on
bool GuestStats_ReadUnitsDatum(const void* datum, size_t offset, uint32_t* units);  // from 1 on
bool GuestStats_ReadTypeDatum(const void* datum, size_t offset, uint32_t* type);    // from 1 on
}
