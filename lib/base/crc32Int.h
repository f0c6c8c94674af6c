// The two ways to compute a CRC-32C, for comparing them. Both take and return plain states, without
// the complements.
#pragma once

#include <cstdint>

// Whether Crc32cByInstruction can run here.
bool Crc32HasInstruction();

uint32_t Crc32cByTable(uint32_t state, const uint8_t* data, uint64_t length);
uint32_t Crc32cByInstruction(uint32_t state, const uint8_t* data, uint64_t length);
