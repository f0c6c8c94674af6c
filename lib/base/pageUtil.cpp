/*
 * Sorts 4096-byte pages into a few simple patterns and extracts the value that fills the pattern.
 * Except for PAGE_OTHER, class and value together are enough to rebuild the page.
 */
#include "base/pageUtil.h"

#include <string.h>

#include "base/isZeroInt.h"
#include "base/verify.h"

namespace {

constexpr size_t pageSize = 4096;

uint64_t WordAt(const void* page, size_t offset) {
    uint64_t word;
    memcpy(&word, static_cast<const char*>(page) + offset, sizeof word);
    return word;
}

// Whether the page consists of its first `length` bytes over and over.
bool Repeats(const void* page, size_t length) {
    // Comparing the page with itself, shifted by `length`, checks each byte against the one that
    // many places earlier.
    return memcmp(page, static_cast<const char*>(page) + length, pageSize - length) == 0;
}

// Whether all is zero outside the eight bytes at the offset.
bool IsZeroBut(const void* page, size_t offset) {
    return IsZero(page, offset) &&
           IsZero(static_cast<const char*>(page) + offset + 8, pageSize - offset - 8);
}

}  // namespace

bool PageUtil_IsZeroPage(const void* page) {
    return IsZero(page, pageSize);
}

bool PageUtil_ArePagesEqual(const void* a, const void* b) {
    return memcmp(a, b, pageSize) == 0;
}

// The order matters, since patterns overlap: a zero page fits every test below, and a page that
// repeats 4 bytes also repeats 8. The first match wins.
uint32_t PageUtil_GetPageClass(const void* page) {
    if (Repeats(page, 4)) {
        return WordAt(page, 0) == 0 ? PAGE_ZERO : PAGE_REPEATS_32;
    }
    if (Repeats(page, 8)) {
        return PAGE_REPEATS_64;
    }
    if (WordAt(page, 8) == 0 && Repeats(page, 16)) {
        return PAGE_ALTERNATES_0;
    }
    // Only values below 2^32 count here; a page with a larger one at this offset ends up as
    // PAGE_OTHER.
    if (WordAt(page, 16) <= UINT32_MAX && IsZeroBut(page, 16)) {
        return PAGE_ONLY_BYTE16;
    }
    if (IsZeroBut(page, 32)) {
        return PAGE_ONLY_BYTE32;
    }
    // Nothing follows the last eight bytes, and IsZero holds for length 0.
    return IsZeroBut(page, pageSize - 8) ? PAGE_ONLY_LAST : PAGE_OTHER;
}

// The class must be the one found for this same page, as the pattern isn't checked again.
uint64_t PageUtil_GetCanonicalData(const void* page, uint32_t pageClass) {
    switch (pageClass) {
        case PAGE_ZERO:
        case PAGE_OTHER:
            return 0;
        case PAGE_ONLY_BYTE16:
            return WordAt(page, 16);
        case PAGE_ONLY_BYTE32:
            return WordAt(page, 32);
        case PAGE_ONLY_LAST:
            return WordAt(page, pageSize - 8);
        case PAGE_REPEATS_32:
            return static_cast<uint32_t>(WordAt(page, 0));
        case PAGE_REPEATS_64:
        case PAGE_ALTERNATES_0:
            return WordAt(page, 0);
        default:
            NOT_IMPLEMENTED();
    }
}
