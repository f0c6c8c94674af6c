/*
 * Divides a region into blocks that lie back to back, each with a header giving its own size and
 * that of the block before it, so that both neighbours can be reached. Free blocks also form a
 * doubly linked list that starts in the region's header. Allocation takes a block off the list and
 * puts back what it can split off; freeing merges a block with free neighbours at once, so no two
 * free blocks touch. SH_Reset has to come first.
 */
#include "base/simpleHeap.h"

#include <string.h>

#include <algorithm>
#include <cstdint>

namespace {

// Ends the free list. It can't be 0, as two links of 0 mark an allocated block.
constexpr uint64_t none = UINT64_MAX;

// The region may begin anywhere, and blocks on any multiple of 4 from there.
struct [[gnu::packed]] Header {
    uint64_t size;
    uint64_t firstFree;
    uint64_t unused[2];
};

struct [[gnu::packed]] Block {
    uint64_t size;          // with this header
    uint64_t previousSize;  // of the block before it in memory, 0 for the first
    uint64_t nextFree;      // both links are 0 in an allocated block
    uint64_t previousFree;

    // A block on the list has `none` or an offset of at least 32 in each link, so neither is 0.
    bool isFree() const {
        return nextFree != 0 || previousFree != 0;
    }
    uint64_t capacity() const {
        return size - sizeof(Block);
    }
};
static_assert(sizeof(Header) == 32 && sizeof(Block) == 32);

class Heap {
public:
    explicit Heap(void* region) : mBase(static_cast<char*>(region)) {}

    Header* header() const {
        return reinterpret_cast<Header*>(mBase);
    }
    Block* At(uint64_t offset) const {
        return reinterpret_cast<Block*>(mBase + offset);
    }
    uint64_t OffsetOf(const Block* block) const {
        return static_cast<uint64_t>(reinterpret_cast<const char*>(block) - mBase);
    }
    // The block behind this one in memory, or NULL at the end of the region.
    Block* After(const Block* block) const {
        const uint64_t offset = OffsetOf(block) + block->size;
        return offset < header()->size ? At(offset) : nullptr;
    }

    void Resize(Block* block, uint64_t size) const {
        // The size is set first because After uses it to find the neighbour.
        block->size = size;
        if (Block* next = After(block)) {
            next->previousSize = size;
        }
    }

    void Unlink(Block* block) const {
        if (block->previousFree == none) {
            header()->firstFree = block->nextFree;
        } else {
            At(block->previousFree)->nextFree = block->nextFree;
        }
        if (block->nextFree != none) {
            At(block->nextFree)->previousFree = block->previousFree;
        }
        // Clearing the links is what marks the block as allocated.
        block->nextFree = 0;
        block->previousFree = 0;
    }

    void Link(Block* block, uint64_t previous, uint64_t next) const {
        block->previousFree = previous;
        block->nextFree = next;
        (previous == none ? header()->firstFree : At(previous)->nextFree) = OffsetOf(block);
        if (next != none) {
            At(next)->previousFree = OffsetOf(block);
        }
    }

private:
    char* mBase;
};

}  // namespace

int SH_Reset(void* region, size_t size) {
    if (size <= sizeof(Header) + sizeof(Block)) {
        return -1;
    }
    const Heap heap(region);
    *heap.header() = {size, sizeof(Header), {}};
    *heap.At(sizeof(Header)) = {size - sizeof(Header), 0, none, none};
    return 0;
}

void* SH_Alloc(void* region, size_t size) {
    const uint64_t need = (size + 3) & ~uint64_t{3};
    // Rounding up wrapped around to 0.
    if (need < size) {
        return nullptr;
    }
    const Heap heap(region);
    // The lower one of the first two that fit.
    Block* found = nullptr;
    for (uint64_t offset = heap.header()->firstFree; offset != none;) {
        Block* block = heap.At(offset);
        offset = block->nextFree;
        if (block->capacity() >= need) {
            if (found != nullptr) {
                found = std::min(found, block);
                break;
            }
            found = block;
        }
    }
    if (found == nullptr) {
        return nullptr;
    }
    // Splits only if the rest has room for a header and at least one byte more. With a capacity of
    // 100, a need of 40 leaves a block of 60 bytes, 28 of them usable; a need of 68 gets the whole
    // block.
    if (found->capacity() > need + sizeof(Block)) {
        const uint64_t total = need + sizeof(Block);
        const uint64_t whole = found->size;
        found->size = total;
        Block* rest = heap.After(found);
        rest->previousSize = total;
        heap.Resize(rest, whole - total);
        // The rest goes in right behind the found block, and so takes over its place in the list
        // when that one is unlinked.
        heap.Link(rest, heap.OffsetOf(found), found->nextFree);
    }
    heap.Unlink(found);
    return found + 1;
}

void SH_Free(void* region, void* payload) {
    if (payload == nullptr) {
        return;
    }
    const Heap heap(region);
    Block* block = static_cast<Block*>(payload) - 1;
    // Linked before merging, so that the block is a list member whichever neighbours are free.
    heap.Link(block, none, heap.header()->firstFree);
    Block* next = heap.After(block);
    if (next != nullptr && next->isFree()) {
        heap.Unlink(next);
        // Unlink cleared only the links of `next`, so its size can still be read.
        heap.Resize(block, block->size + next->size);
    }
    if (block->previousSize != 0) {
        Block* previous = heap.At(heap.OffsetOf(block) - block->previousSize);
        if (previous->isFree()) {
            // The previous block is on the list already and grows over this one, which therefore
            // leaves it.
            heap.Unlink(block);
            heap.Resize(previous, previous->size + block->size);
        }
    }
}

void* SH_Realloc(void* region, void* payload, size_t size) {
    if (payload == nullptr) {
        return SH_Alloc(region, size);
    }
    if (size == 0) {
        SH_Free(region, payload);
        return nullptr;
    }
    const uint64_t capacity = (static_cast<Block*>(payload) - 1)->capacity();
    // Any other size moves the block, even a smaller one.
    if (size == capacity) {
        return payload;
    }
    // Both blocks exist during the copy, so there must be room for the new one beside the old. If
    // there isn't, the old block stays valid.
    void* moved = SH_Alloc(region, size);
    if (moved != nullptr) {
        memcpy(moved, payload, std::min<uint64_t>(capacity, size));
        SH_Free(region, payload);
    }
    return moved;
}
