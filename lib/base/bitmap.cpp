#include "base/bitmap.h"

#include <stdlib.h>

#include <algorithm>
#include <bit>

#include "base/util.h"
#include "base/verify.h"

namespace {

constexpr size_t slotsPerNode = 512;
constexpr uint64_t allOnes = ~uint64_t{0};

// The bitmap is a tree of three levels: the root, the middle and the leaves. The first bit that a
// slot stands for is the number above its level's shift.
constexpr int leaf = 2;
constexpr int shifts[] = {23, 14, 5};

// Above the leaves a slot is a child's address, or 0 or all ones for a stretch of equal bits. Each
// slot of a leaf holds 32 bits.
struct Node {
    uint16_t uniform[2];  // slots that are all clear, and all set
    uint64_t slots[slotsPerNode];
};

constexpr uint64_t Uniform(int level, bool value) {
    return value ? (level == leaf ? UINT32_MAX : allOnes) : 0;
}

size_t IndexOf(int level, uint64_t bit) {
    return bit >> shifts[level] & (slotsPerNode - 1);
}

Node* Child(uint64_t slot) {
    return reinterpret_cast<Node*>(slot);
}

bool IsChild(uint64_t slot) {
    return slot != 0 && slot != allOnes;
}

Node* NewNode(int level, bool value) {
    auto* node = static_cast<Node*>(UtilSafeMalloc0(sizeof(Node)));
    node->uniform[value] = slotsPerNode;
    node->uniform[!value] = 0;
    std::fill_n(node->slots, slotsPerNode, Uniform(level, value));
    return node;
}

// Calls `use` with each node of the tree, children first.
template <typename Use>
void ForEachNode(Node* node, int level, const Use& use) {
    for (size_t i = 0; level != leaf && i < slotsPerNode; i++) {
        if (IsChild(node->slots[i])) {
            ForEachNode(Child(node->slots[i]), level + 1, use);
        }
    }
    use(node);
}

}  // namespace

struct Bitmap {
    Node* root;
};

Bitmap* Bitmap_CreateEmpty() {
    return new Bitmap{NewNode(0, false)};
}

void Bitmap_Free(Bitmap** bitmap) {
    if (*bitmap != nullptr) {
        ForEachNode((*bitmap)->root, 0, free);
        delete *bitmap;
        *bitmap = nullptr;
    }
}

bool Bitmap_Get(const Bitmap* bitmap, uint32_t bit) {
    const Node* node = bitmap->root;
    for (int level = 0; level != leaf; level++) {
        const uint64_t slot = node->slots[IndexOf(level, bit)];
        if (!IsChild(slot)) {
            return slot != 0;
        }
        node = Child(slot);
    }
    return (node->slots[IndexOf(leaf, bit)] >> (bit % 32) & 1) != 0;
}

bool Bitmap_Set(Bitmap* bitmap, uint32_t bit, bool value) {
    Node* path[] = {bitmap->root, nullptr, nullptr};
    for (int level = 0; level != leaf; level++) {
        uint64_t& slot = path[level]->slots[IndexOf(level, bit)];
        if (slot == Uniform(level, value)) {
            return value;
        }
        if (slot == Uniform(level, !value)) {
            slot = reinterpret_cast<uint64_t>(NewNode(level + 1, !value));
            path[level]->uniform[!value]--;
        }
        path[level + 1] = Child(slot);
    }

    uint64_t& word = path[leaf]->slots[IndexOf(leaf, bit)];
    if ((word >> (bit % 32) & 1) == value) {
        return value;
    }
    if (word == Uniform(leaf, !value)) {
        path[leaf]->uniform[!value]--;
    }
    word ^= uint64_t{1} << (bit % 32);

    // Nodes whose bits have all become equal shrink to a slot of their parents.
    int level = leaf;
    bool uniform = word == Uniform(leaf, value);
    while (uniform) {
        VERIFY(path[level]->uniform[value] < slotsPerNode);
        path[level]->uniform[value]++;
        uniform = level != 0 && path[level]->uniform[value] == slotsPerNode;
        if (uniform) {
            free(path[level]);
            level--;
            path[level]->slots[IndexOf(level, bit)] = Uniform(level, value);
        }
    }
    return !value;
}

uint32_t Bitmap_Next(const Bitmap* bitmap, uint32_t bit, bool value) {
    uint64_t next = bit + 1;
    while (next <= UINT32_MAX) {
        const Node* node = bitmap->root;
        int level = 0;
        uint64_t slot = node->slots[IndexOf(level, next)];
        while (level != leaf && IsChild(slot)) {
            node = Child(slot);
            level++;
            slot = node->slots[IndexOf(level, next)];
        }
        if (level != leaf) {
            if (slot == Uniform(level, value)) {
                return static_cast<uint32_t>(next);
            }
        } else {
            const uint64_t wanted = (slot ^ Uniform(leaf, !value)) & Uniform(leaf, true)
                                                                         << (next % 32);
            if (wanted != 0) {
                return static_cast<uint32_t>(next / 32 * 32 + std::countr_zero(wanted));
            }
        }
        next = ((next >> shifts[level]) + 1) << shifts[level];
    }
    return bit;
}

size_t Bitmap_Size(const Bitmap* bitmap) {
    size_t size = 0;
    ForEachNode(bitmap->root, 0, [&](const Node*) { size += sizeof(Node); });
    return size;
}
