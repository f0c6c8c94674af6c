// Which parent holds the data of a block of the disk, as reads have found out. Most links of a long
// chain have nothing of a block, and needn't be asked again.
//
// Parents that are only read don't gain data. The disk itself does, so it is always asked first.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/owned.h"

struct ChainInfo;
struct DiskLink;

class BlockHolders {
public:
    // NULL for a disk where that would be of no use, or parents may change.
    static std::unique_ptr<BlockHolders> Create(DiskLink* disk, const ChainInfo& info);

    // The first parent to ask for some sectors; NULL when none has them.
    DiskLink* Find(uint64_t startSector, uint64_t numSectors) const;
    // The parents above this one have nothing of the sectors.
    void Remember(uint64_t startSector, uint64_t numSectors, const DiskLink* first);

private:
    // The number of a block, and of its holder in the lowest bits. 0: unknown.
    static constexpr uint32_t holderBits = 12;

    bool IsInBlock(uint64_t startSector, uint64_t numSectors) const {
        return (startSector ^ (startSector + numSectors - 1)) >> blockShift == 0;
    }

    std::vector<DiskLink*> parents;  // and NULL
    uint32_t blockShift;             // all grains of the parents consist of whole blocks
    uint64_t numSlots;               // a power of two
    Owned<uint64_t> slots;           // a block's is found by its number
};
