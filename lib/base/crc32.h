// CRC-32C, the standard CRC-32 and a 6-bit CRC.
//
// Each function takes the checksum of what came before, 0 at the start, and returns that of the
// whole, so that data may come in pieces of any length.
#pragma once

#include <cstdint>

extern "C" {

// For callers that prepare a computation first: there is nothing to prepare, and these do nothing.
void Crc32_Init();
void Crc32_InitStd();

// CRC-32C (Castagnoli), with the processor's instruction where it has one.
uint32_t Crc32_Compute(uint32_t previous, const void* data, uint64_t length);

// The CRC-32 of zip files and networks. NULL data changes nothing.
uint32_t Crc32_ComputeStd(uint32_t previous, const void* data, uint64_t length);

// CRC-6/G-704, in the low six bits.
uint32_t crc6_update(uint32_t previous, const void* data, uint64_t length);
}
