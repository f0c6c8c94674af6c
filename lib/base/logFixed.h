// Logarithms as fractions of two whole numbers, for statistics that must not touch floating point.
#pragma once

#include <cstdint>

extern "C" {
// The logarithm of 0 is given as a very large numerator, 0xFFFF0000.
void LogFixed_Base2(uint64_t value, uint32_t* numerator, uint32_t* denominator);
void LogFixed_Base10(uint64_t value, uint32_t* numerator, uint32_t* denominator);
}
