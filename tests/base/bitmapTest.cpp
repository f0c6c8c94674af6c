/*
 * Makes the same random changes to a bitmap and to a std::set, and compares them after each
 * change. Bitmap_Set returns the former value; Bitmap_Next finds the nearest later bit of the
 * wanted value, or returns its starting point if there is none. The second test counts nodes to
 * show that runs of equal bits fold together.
 */
#include "base/bitmap.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace {

TEST(Bitmap, AgreesWithASet) {
    std::mt19937 random(3);
    std::set<uint32_t> expected;
    Bitmap* bitmap = Bitmap_CreateEmpty();
    // Around the limits of the numbers and of a middle node's 2^23 bits.
    const uint32_t bases[] = {0, (1U << 23) - 50, UINT32_MAX - 99};
    for (int i = 0; i < 5000; i++) {
        const uint32_t bit = bases[random() % 3] + random() % 100;
        const bool value = random() % 2 == 0;
        EXPECT_EQ(Bitmap_Set(bitmap, bit, value), expected.contains(bit));
        if (value) {
            expected.insert(bit);
        } else {
            expected.erase(bit);
        }
        EXPECT_EQ(Bitmap_Get(bitmap, bit), value);

        const uint32_t from = bases[random() % 3] + random() % 100;
        // For UINT32_MAX the sum wraps to 0, so the search then starts again at the lowest bit.
        const auto next = expected.lower_bound(from + 1);
        EXPECT_EQ(Bitmap_Next(bitmap, from, true), next == expected.end() ? from : *next);
        uint32_t clear = from + 1;
        while (clear != 0 && expected.contains(clear)) {
            clear++;
        }
        // Zero means that the search began at or ran past UINT32_MAX, and such cases aren't
        // compared.
        if (clear != 0) {
            EXPECT_EQ(Bitmap_Next(bitmap, from, false), clear);
        }
    }
    Bitmap_Free(&bitmap);
    EXPECT_EQ(bitmap, nullptr);
}

TEST(Bitmap, StretchesOfEqualBitsTakeNoMemory) {
    Bitmap* bitmap = Bitmap_CreateEmpty();
    const size_t node = Bitmap_Size(bitmap);
    Bitmap_Set(bitmap, 12345678, true);
    // A lone set bit costs two more nodes, and clearing it gives both back.
    EXPECT_EQ(Bitmap_Size(bitmap), 3 * node);
    Bitmap_Set(bitmap, 12345678, false);
    EXPECT_EQ(Bitmap_Size(bitmap), node);
    EXPECT_EQ(Bitmap_Next(bitmap, 5, true), 5U);

    for (uint32_t bit = 0; bit < 1U << 23; bit++) {
        Bitmap_Set(bitmap, bit, true);
    }
    // The 2^23 set bits fold away, until clearing bit 77 brings two nodes back.
    EXPECT_EQ(Bitmap_Size(bitmap), node);
    EXPECT_EQ(Bitmap_Next(bitmap, 5, false), 1U << 23);
    EXPECT_EQ(Bitmap_Next(bitmap, UINT32_MAX, true), 0U);
    EXPECT_TRUE(Bitmap_Set(bitmap, 77, false));
    EXPECT_EQ(Bitmap_Size(bitmap), 3 * node);
    EXPECT_EQ(Bitmap_Next(bitmap, 5, false), 77U);
    EXPECT_EQ(Bitmap_Next(bitmap, 76, true), 78U);
    Bitmap_Free(&bitmap);
}

}  // namespace
