// What a check of a hosted sparse extent found and its repair needs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "base/bitmap.h"
#include "extent/sparseInt.h"

#define SPARSECHK_LOG(level, extent, format, ...)            \
    Log_Level(level, "DISKLIB-SPARSECHK: [%s] " format "\n", \
              (extent)->path.c_str() __VA_OPT__(, ) __VA_ARGS__)

struct BitmapDeleter {
    void operator()(Bitmap* bitmap) const {
        Bitmap_Free(&bitmap);
    }
};
using OwnedBitmap = std::unique_ptr<Bitmap, BitmapDeleter>;

struct SparseCheckerResults {
    // A table entry and the value that both of its copies are to have.
    struct Fix {
        uint32_t gdIndex;
        uint32_t gtIndex;
        uint32_t value;
    };

    uint64_t fileSize;      // in bytes
    uint64_t excessBytes;   // of these, behind the last whole grain
    bool compressedByName;  // the header has the flag, but no algorithm
    bool unclean;
    bool badHeader;  // beyond repair
    bool badDirectories;
    bool strayRedundant;  // entries in a second copy that isn't kept up
    bool inconsistent;    // beyond repair
    std::vector<Fix> fixes;
    uint32_t numUnresolved;      // entries of which neither copy can be right
    uint32_t numOrphans;         // grains that no table names
    OwnedBitmap present;         // grains that one names
    std::vector<uint64_t> lost;  // grains of a stream that aren't where the tables say

    bool IsAnythingWrong() const {
        return excessBytes != 0 || compressedByName || unclean || badHeader || badDirectories ||
               strayRedundant || inconsistent || !fixes.empty() || numUnresolved != 0 ||
               numOrphans != 0 || !lost.empty();
    }
};

// Calls back for every entry of the tables in their proper places, with both copies of it; an error
// ends the walk. Without a second copy the first one is given twice.
DiskLibError SparseCheckerWalk(
    SparseExtent* extent,
    const std::function<DiskLibError(uint32_t gdIndex, uint32_t gtIndex, uint32_t entry,
                                     uint32_t redundant)>& visit);

// For files with markers, whose tables may lie anywhere and have no second copy.
DiskLibError SparseStreamFindLost(SparseExtent* extent, uint64_t fileSectors,
                                  std::vector<uint64_t>* lost);
DiskLibError SparseStreamDropLost(SparseExtent* extent, uint64_t fileSectors,
                                  const std::vector<uint64_t>& lost);
