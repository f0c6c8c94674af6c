// Recognises memory pages of 4096 bytes that a few bytes can stand for.
#pragma once

#include <cstdint>

// By the 32-bit and 64-bit values that the page consists of.
enum PageClass : uint32_t {
    PAGE_ZERO = 0,
    PAGE_ONLY_BYTE16 = 1,   // zero but for the 32-bit value at byte 16
    PAGE_ONLY_BYTE32 = 2,   // zero but for the 64-bit value at byte 32
    PAGE_ONLY_LAST = 3,     // zero but for the last 64-bit value
    PAGE_REPEATS_32 = 4,    // one 32-bit value over and over
    PAGE_REPEATS_64 = 5,    // one 64-bit value
    PAGE_ALTERNATES_0 = 6,  // one 64-bit value and zero in turn
    PAGE_OTHER = 7,
};

extern "C" {
bool PageUtil_IsZeroPage(const void* page);
bool PageUtil_ArePagesEqual(const void* a, const void* b);
uint32_t PageUtil_GetPageClass(const void* page);
// The value that gives the page back, together with its class; 0 for PAGE_OTHER.
uint64_t PageUtil_GetCanonicalData(const void* page, uint32_t pageClass);
}
