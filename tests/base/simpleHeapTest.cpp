/*
 * Checks a heap that lives entirely inside a region given by the caller. A small case finds the
 * least usable size, and a long random run then allocates, resizes and frees while each block's
 * content is watched for damage.
 */
#include "base/simpleHeap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace {

TEST(SimpleHeap, ARegionIsRefusedWhenItHoldsNothing) {
    char region[128];
    EXPECT_EQ(SH_Reset(region, 64), -1);
    // With 64 bytes taken by bookkeeping, 65 is the first size that leaves something to hand out.
    EXPECT_EQ(SH_Reset(region, 65), 0);
    EXPECT_NE(SH_Alloc(region, 0), nullptr);
    EXPECT_EQ(SH_Alloc(region, SIZE_MAX), nullptr);
}

TEST(SimpleHeap, BlocksNeverOverlapAndAllComesBack) {
    // At an odd address, as a mapped region may be.
    std::vector<char> memory(20001);
    char* region = memory.data() + 1;
    ASSERT_EQ(SH_Reset(region, 20000), 0);
    struct Piece {
        char* data;
        size_t size;
        char fill;
    };
    std::vector<Piece> pieces;
    // A fixed seed makes each run repeat the same steps.
    std::mt19937 random(1);
    // If the first byte is right and every byte equals its neighbour, the whole piece is right.
    // Size 0 has to be caught first, as `size - 1` would wrap.
    auto holds = [](const Piece& piece) {
        return piece.size == 0 || (piece.data[0] == piece.fill &&
                                   memcmp(piece.data, piece.data + 1, piece.size - 1) == 0);
    };
    for (int i = 0; i < 20000; i++) {
        const size_t size = random() % 300;
        if (random() % 2 == 0) {
            if (auto* data = static_cast<char*>(SH_Alloc(region, size))) {
                memset(data, i, size);
                pieces.push_back({data, size, static_cast<char>(i)});
            }
        } else if (!pieces.empty()) {
            // Moves a random piece to the end, where it can be removed cheaply.
            std::swap(pieces[random() % pieces.size()], pieces.back());
            Piece& piece = pieces.back();
            ASSERT_TRUE(holds(piece));
            void* moved = size == 0 ? nullptr : SH_Realloc(region, piece.data, size);
            if (moved != nullptr) {
                piece.data = static_cast<char*>(moved);
                // After growth only the old bytes hold the fill, after shrinking only the new size
                // exists.
                piece.size = std::min(piece.size, size);
                ASSERT_TRUE(holds(piece));
            } else {
                // A failed resize leaves the old block valid, so it still has to be freed.
                SH_Free(region, piece.data);
                pieces.pop_back();
            }
        }
    }
    for (const Piece& piece : pieces) {
        SH_Free(region, piece.data);
    }
    // Succeeds only if the freed neighbours have merged into one block again.
    EXPECT_NE(SH_Alloc(region, 20000 - 64), nullptr);
}

}  // namespace
