/*
 * Keeps, for blocks of a disk, the first parent worth asking, so that reads can skip links that
 * have nothing there. Create sizes a table of single words, Remember fills it and Find looks it
 * up. Blocks that share a slot displace each other, which costs only a longer search.
 */
#include "disk/blockHoldersInt.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "base/util.h"
#include "disk/diskChainInt.h"

std::unique_ptr<BlockHolders> BlockHolders::Create(DiskLink* disk, const ChainInfo& info) {
    constexpr uint64_t largestBlock = 128;
    constexpr uint64_t mostSlots = 65536;
    auto holders = std::make_unique<BlockHolders>();
    uint64_t borders = largestBlock;  // the lowest bit in all of them
    for (DiskLink* link = disk->parent; link != nullptr; link = link->parent) {
        if (DiskLinkIsWritable(link)) {
            return nullptr;
        }
        holders->parents.push_back(link);
        for (const Extent* extent : link->extentsBySector) {
            borders |= extent->params.startSector;
        }
        for (const ExtentInfo* extent : info.links[holders->parents.size()]->extents) {
            borders |= extent->grainSize;
        }
    }
    // With one parent there is nothing to skip. NULL is numbered after the last parent, so 4095
    // parents are the most that 12 bits can hold.
    if (holders->parents.size() < 2 || holders->parents.size() >> holderBits != 0) {
        return nullptr;
    }
    holders->parents.push_back(nullptr);
    // A grain of 16 sectors makes borders 128 | 16 = 144, whose lowest bit gives a shift of 4.
    holders->blockShift = static_cast<uint32_t>(std::countr_zero(borders));
    holders->numSlots = std::min(std::bit_ceil(disk->capacity >> holders->blockShift), mostSlots);
    holders->slots.reset(
        static_cast<uint64_t*>(UtilSafeCalloc0(holders->numSlots, sizeof(uint64_t))));
    return holders;
}

DiskLink* BlockHolders::Find(uint64_t startSector, uint64_t numSectors) const {
    const uint64_t block = startSector >> blockShift;
    const uint64_t slot =
        std::atomic_ref(slots.get()[block & (numSlots - 1)]).load(std::memory_order_relaxed);
    // An empty slot reads as block 0 with parent 0, which is also the answer for an unknown block.
    const bool known = slot >> holderBits == block && IsInBlock(startSector, numSectors);
    return parents[known ? slot & ((1 << holderBits) - 1) : 0];
}

void BlockHolders::Remember(uint64_t startSector, uint64_t numSectors, const DiskLink* first) {
    if (IsInBlock(startSector, numSectors)) {
        const uint64_t block = startSector >> blockShift;
        // `first` must be in parents; NULL has the last number.
        const auto number = std::ranges::find(parents, first) - parents.begin();
        std::atomic_ref(slots.get()[block & (numSlots - 1)])
            .store(block << holderBits | static_cast<uint64_t>(number), std::memory_order_relaxed);
    }
}
