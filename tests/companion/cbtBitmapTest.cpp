/*
 * Checks the change bitmap against a simpler account of the same bits. A random test takes two
 * bitmaps and two std::set models through the same steps and compares counts, bits and runs, while
 * the other tests pin down memory use, refused input and what happens when allocations fail.
 * Create hands out bitmaps that destroy themselves, and Bits, Runs and Stream turn a bitmap into a
 * standard container that can be compared. The expected numbers rest on pieces of 4096 bits, where
 * a piece takes 512 bytes of its own while it's partly set.
 */
#include "companion/cbtBitmap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <set>
#include <vector>

namespace {

struct Deleter {
    void operator()(CBTBitmap* bitmap) const {
        CBTBitmap_Destroy(bitmap);
    }
};
using Bitmap = std::unique_ptr<CBTBitmap, Deleter>;

constexpr uint32_t emptySize = 16416;
// The highest bit a bitmap has: 2048 pieces of 4096 bits make 8388608 bits, counted from 0.
constexpr uint64_t lastBit = 0x7FFFFF;

Bitmap Create(uint16_t flags = 0) {
    CBTBitmap* bitmap = nullptr;
    EXPECT_EQ(CBTBitmap_Create(&bitmap, flags), CBTBITMAP_SUCCESS);
    return Bitmap(bitmap);
}

std::vector<std::pair<uint64_t, uint64_t>> Runs(const CBTBitmap* bitmap, uint64_t first,
                                                uint64_t last) {
    std::vector<std::pair<uint64_t, uint64_t>> runs;
    const auto add = [](void* context, uint64_t start, uint64_t end) {
        static_cast<decltype(runs)*>(context)->emplace_back(start, end);
        return true;
    };
    EXPECT_EQ(CBTBitmap_TraverseByExtent(bitmap, first, last, add, &runs), CBTBITMAP_SUCCESS);
    return runs;
}

std::set<uint64_t> Bits(const CBTBitmap* bitmap, uint64_t first, uint64_t last) {
    std::set<uint64_t> bits;
    const auto add = [](void* context, uint64_t bit) {
        return static_cast<decltype(bits)*>(context)->insert(bit).second;
    };
    EXPECT_EQ(CBTBitmap_TraverseByBit(bitmap, first, last, add, &bits), CBTBITMAP_SUCCESS);
    return bits;
}

std::vector<char> Stream(const CBTBitmap* bitmap) {
    std::vector<char> stream(CBTBitmap_GetStreamSize(bitmap));
    EXPECT_EQ(CBTBitmap_Serialize(bitmap, stream.data(), stream.size()), CBTBITMAP_SUCCESS);
    return stream;
}

// Bitmaps and plain sets go through the same random changes.
TEST(CBTBitmapTest, HoldsWhatASetHolds) {
    constexpr uint64_t used = 40000;
    std::mt19937 random(7);
    for (int round = 0; round < 20; round++) {
        Bitmap bitmaps[] = {Create(), Create()};
        std::set<uint64_t> sets[2];
        for (int step = 0; step < 60; step++) {
            const int i = random() % 2;
            const uint64_t first = random() % used;
            // One range in eight may have up to 9000 bits, enough to fill whole pieces. The others
            // have at most 200 and tend to leave pieces partly set.
            const uint64_t last = first + random() % (random() % 8 == 0 ? 9000 : 200);
            switch (random() % 5) {
                case 0: {
                    bool wasSet = false;
                    EXPECT_EQ(CBTBitmap_SetAt(bitmaps[i].get(), first, &wasSet), CBTBITMAP_SUCCESS);
                    EXPECT_EQ(wasSet, !sets[i].insert(first).second);
                    break;
                }
                case 1:
                    EXPECT_EQ(CBTBitmap_Merge(bitmaps[i].get(), bitmaps[1 - i].get()),
                              CBTBITMAP_SUCCESS);
                    sets[i].insert(sets[1 - i].begin(), sets[1 - i].end());
                    break;
                case 2: {
                    // Deserialize adds to what the bitmap already holds and doesn't replace it, so
                    // the model takes the same union as for Merge.
                    const std::vector<char> stream = Stream(bitmaps[1 - i].get());
                    EXPECT_EQ(CBTBitmap_Deserialize(bitmaps[i].get(), stream.data(), stream.size()),
                              CBTBITMAP_SUCCESS);
                    sets[i].insert(sets[1 - i].begin(), sets[1 - i].end());
                    break;
                }
                default:
                    EXPECT_EQ(CBTBitmap_SetInRange(bitmaps[i].get(), first, last),
                              CBTBITMAP_SUCCESS);
                    for (uint64_t bit = first; bit <= last; bit++) {
                        sets[i].insert(bit);
                    }
            }
            ASSERT_EQ(CBTBitmap_GetBitCount(bitmaps[i].get()), sets[i].size());
        }
        for (int i = 0; i < 2; i++) {
            const uint64_t first = random() % used;
            const auto begin = sets[i].lower_bound(first);
            ASSERT_EQ(Bits(bitmaps[i].get(), first, lastBit + 5),
                      std::set<uint64_t>(begin, sets[i].end()));
            uint64_t covered = 0;
            uint64_t before = 0;
            for (const auto& [start, end] : Runs(bitmaps[i].get(), 0, lastBit)) {
                // Runs that touch have to be one, even where two pieces meet: after 0 to 4095 a
                // run from 4096 fails, as 4096 > 4095 + 1 is false. The first run has nothing
                // before it, which covered == 0 lets through.
                EXPECT_TRUE(covered == 0 || start > before + 1);  // as long as can be
                covered += end - start + 1;
                before = end;
            }
            ASSERT_EQ(covered, sets[i].size());
        }
    }
}

TEST(CBTBitmapTest, TakesMemoryOnlyForWhatIsPartlySet) {
    const Bitmap bitmap = Create();
    EXPECT_EQ(CBTBitmap_GetMemoryInUse(bitmap.get()), emptySize);
    EXPECT_EQ(Stream(bitmap.get()), std::vector<char>({'\xFF', '\xFF', 0, 0}));
    CBTBitmap_SetInRange(bitmap.get(), 0, 4095);
    EXPECT_EQ(CBTBitmap_GetMemoryInUse(bitmap.get()), emptySize);
    // These are 4095 of the 4096 bits of a piece, so it needs its 512 bytes. Setting bit 8191
    // below completes the piece and gives them back.
    CBTBitmap_SetInRange(bitmap.get(), 4096, 8190);
    EXPECT_EQ(CBTBitmap_GetMemoryInUse(bitmap.get()), emptySize + 512);
    CBTBitmap_SetAt(bitmap.get(), 8191, nullptr);
    EXPECT_EQ(CBTBitmap_GetMemoryInUse(bitmap.get()), emptySize);
    EXPECT_EQ(Runs(bitmap.get(), 5, 9000), (std::vector<std::pair<uint64_t, uint64_t>>{{5, 8191}}));
    // The end is cut off at lastBit, so this adds one bit to the 8192 already set.
    EXPECT_EQ(CBTBitmap_SetInRange(bitmap.get(), lastBit, UINT64_MAX), CBTBITMAP_SUCCESS);
    EXPECT_EQ(CBTBitmap_GetBitCount(bitmap.get()), 8193u);
}

TEST(CBTBitmapTest, RefusesWhatIsOutOfPlace) {
    const Bitmap bitmap = Create();
    EXPECT_EQ(CBTBitmap_SetAt(bitmap.get(), lastBit + 1, nullptr), CBTBITMAP_OUT_OF_RANGE);
    EXPECT_EQ(CBTBitmap_SetInRange(bitmap.get(), lastBit + 1, lastBit + 2), CBTBITMAP_OUT_OF_RANGE);
    EXPECT_EQ(CBTBitmap_SetInRange(bitmap.get(), 5, 4), CBTBITMAP_INVALID);

    // The low half of a word is the index of a piece, the high half the number of bytes that
    // follow, with 0 for a full piece. The streams name piece 7 twice, name a piece past 2047, and
    // announce 512 bytes where 12 follow.
    const std::vector<std::pair<std::vector<uint32_t>, CBTBitmapError>> streams = {
        {{7, 7, 0xFFFF}, CBTBITMAP_DUPLICATE},
        {{2048, 0xFFFF}, CBTBITMAP_OUT_OF_RANGE},
        {{7 | 512 << 16, 1, 2, 3}, CBTBITMAP_OUT_OF_RANGE},
    };
    for (const auto& [words, expected] : streams) {
        EXPECT_EQ(CBTBitmap_Deserialize(bitmap.get(), words.data(), words.size() * 4), expected);
    }
    // Six bytes end in the middle of the second word. The count of 0 shows that a refused stream
    // leaves nothing behind, not even the complete piece 7 in front. All eight bytes are accepted
    // without an end mark and set pieces 7 and 8, which is 2 * 4096 = 8192 bits.
    const uint32_t noEnd[] = {7, 8};
    EXPECT_EQ(CBTBitmap_Deserialize(bitmap.get(), noEnd, 6), CBTBITMAP_OUT_OF_RANGE);
    EXPECT_EQ(CBTBitmap_GetBitCount(bitmap.get()), 0u);
    EXPECT_EQ(CBTBitmap_Deserialize(bitmap.get(), noEnd, 8), CBTBITMAP_SUCCESS);
    EXPECT_EQ(CBTBitmap_GetBitCount(bitmap.get()), 8192u);
}

TEST(CBTBitmapTest, ReportsTooMuchRatherThanTooLittleWithoutMemory) {
    // The number of allocations still granted. It's static because the lambda captures nothing,
    // and it goes on falling below 0, so memory stays short once it's used up.
    static int left = 0;
    const CBTBitmapAllocator allocator = {
        .allocate = [](void*, size_t size) { return left-- > 0 ? malloc(size) : nullptr; },
        .free = [](void*, void* block) { free(block); },
    };
    ASSERT_EQ(CBTBitmap_Init(&allocator), CBTBITMAP_SUCCESS);
    EXPECT_EQ(CBTBitmap_Init(nullptr), CBTBITMAP_ALREADY_INITIALIZED);
    CBTBitmap* none = nullptr;
    left = 1;
    EXPECT_EQ(CBTBitmap_Create(&none, 0), CBTBITMAP_NO_MEMORY);
    // One allocation wasn't enough for Create, so two bitmaps take at least four. The fifth goes
    // to the piece with bit 1 of strict, and bit 5000 finds none left.
    left = 5;
    {
        const Bitmap strict = Create();
        const Bitmap lenient = Create(CBTBITMAP_SET_WITHOUT_MEMORY);
        CBTBitmap_SetAt(strict.get(), 1, nullptr);
        EXPECT_EQ(CBTBitmap_SetAt(strict.get(), 5000, nullptr), CBTBITMAP_NO_MEMORY);
        EXPECT_EQ(CBTBitmap_GetBitCount(strict.get()), 1u);
        // Without memory lenient sets the whole piece from 4096 to 8191 in place of bit 5000.
        // Merging bit 1 fills 0 to 4095 in the same way, which makes 8192 bits.
        EXPECT_EQ(CBTBitmap_SetAt(lenient.get(), 5000, nullptr), CBTBITMAP_SUCCESS);
        EXPECT_EQ(CBTBitmap_Merge(lenient.get(), strict.get()), CBTBITMAP_SUCCESS);
        EXPECT_EQ(CBTBitmap_GetBitCount(lenient.get()), 8192u);
    }
    CBTBitmap_Exit();
}

}  // namespace
