/*
 * Builds 4096-byte pages from a two-word pattern with one word replaced, and checks how they are
 * classified. The class found for a page is also what selects the value that represents it.
 */
#include "base/pageUtil.h"

#include <gtest/gtest.h>

#include <cstdint>

namespace {

TEST(PageUtil, ClassifiesPages) {
    // A page is zero, or repeats `pattern` words, before the word at `index` changes.
    const struct {
        uint64_t pattern[2];
        // Counts 8-byte words, so index 2 is byte 16 and index 4 is byte 32. Cases that need an
        // unbroken pattern write the value that is already there.
        int index;
        uint64_t word;
        uint32_t pageClass;
        // The smallest repeating unit: eight bytes of 0x41 come down to the 32-bit 0x41414141.
        uint64_t canonical;
    } cases[] = {
        {{0, 0}, 0, 0, PAGE_ZERO, 0},
        {{0, 0}, 2, 7, PAGE_ONLY_BYTE16, 7},
        {{0, 0}, 2, 1ULL << 32, PAGE_OTHER, 0},
        {{0, 0}, 4, 1ULL << 60, PAGE_ONLY_BYTE32, 1ULL << 60},
        {{0, 0}, 511, 1ULL << 56, PAGE_ONLY_LAST, 1ULL << 56},
        {{0, 0}, 0, 7, PAGE_OTHER, 0},
        {{0x4141414141414141, 0x4141414141414141},
         0,
         0x4141414141414141,
         PAGE_REPEATS_32,
         0x41414141},
        {{3, 3}, 0, 3, PAGE_REPEATS_64, 3},
        {{3, 0}, 0, 3, PAGE_ALTERNATES_0, 3},
        {{3, 0}, 511, 1, PAGE_OTHER, 0},
        {{0, 3}, 0, 0, PAGE_OTHER, 0},
    };
    for (const auto& c : cases) {
        uint64_t page[512];
        for (int i = 0; i < 512; i++) {
            page[i] = c.pattern[i % 2];
        }
        page[c.index] = c.word;
        EXPECT_EQ(PageUtil_GetPageClass(page), c.pageClass) << &c - cases;
        EXPECT_EQ(PageUtil_GetCanonicalData(page, c.pageClass), c.canonical) << &c - cases;
        EXPECT_EQ(PageUtil_IsZeroPage(page), c.pageClass == PAGE_ZERO) << &c - cases;
    }
}

}  // namespace
