/*
 * Gives RBT_DEFINE what a tree keyed by addresses needs: a three-way comparison and a Store that
 * keeps the bare pointer.
 */
#include "thread/rbtVoidPtr.h"

#include "thread/rbtInt.h"

namespace {

struct PointerKeys {
    using Node = RbtVoidPtrNode;
    using Key = const void*;

    struct Order {
        int operator()(const RbtTree*, const void* key, const Node* node) const {
            const auto a = reinterpret_cast<uintptr_t>(key);
            const auto b = reinterpret_cast<uintptr_t>(node->key);
            // Yields -1, 0 or 1, since a 64-bit difference wouldn't fit the int.
            return a < b ? -1 : a > b;
        }
        void WentLeft(int) const {}
    };

    static bool Store(RbtTree*, Node* node, const void* key) {
        node->key = key;
        return true;
    }
    static void Free(RbtTree*, Node*) {}
};

}  // namespace

RBT_DEFINE(RbtVoidPtr, PointerKeys)
