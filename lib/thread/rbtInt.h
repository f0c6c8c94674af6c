// The one implementation behind the three kinds of red-black tree.
//
// `Keys` tells them apart: its Node, its Key, an Order that compares a key with the nodes met on
// one way down, and how a key is stored and freed.
#pragma once

#include <cstdint>
#include <utility>

#include "thread/rbtCommon.h"

// Implements a balanced search tree once for all kinds of key, as static functions that work on a
// tree header from the caller. The header leads to this block, which holds the root, the nil node
// and the count, and the root is nil while the tree is empty. An insertion or removal first links
// or unlinks a node and then restores the balance by recolouring and rotating. Links are offsets
// from the pool's heap, which At and Offset convert to and from pointers. Inside, a missing child
// or parent is the nil node; searches and steps turn it into NULL for the caller.
struct RbtTreeData {
    uint64_t root;
    uint64_t nil;
    uint32_t ownsNil;
    uint32_t count;
};

// Has no state of its own. A fresh Order is needed for each way down, since it may remember what
// earlier comparisons on that way found.
template <typename Keys>
class RbtImplementation {
public:
    using Node = typename Keys::Node;
    using Key = typename Keys::Key;
    using Order = typename Keys::Order;

    // Without a pool the tree uses the process heap. The pool is copied into the header, so the
    // caller's structure, or the local one here, need not outlive the call.
    static RbtTree* AllocTree(MemPool* pool, Node* nil) {
        MemPool standard;
        if (pool == nullptr) {
            MemPool_InitOnStdHeap(&standard);
            pool = &standard;
        }
        auto* tree = static_cast<RbtTree*>(pool->calloc(pool, 1, sizeof(RbtTree)));
        if (tree == nullptr) {
            return nullptr;
        }
        tree->pool = *pool;
        // Tells FreeTree to free the header as well. A header that the caller provides to
        // CreateTreeData needs 0 here to stay the caller's.
        tree->ownsHeader = 1;
        // The data is allocated through the header's copy of the pool, which therefore has to be
        // filled in before.
        if (!CreateTreeData(tree, nil)) {
            pool->free(pool, tree);
            return nullptr;
        }
        return tree;
    }

    // Needs a header whose pool is set. On failure it leaves nothing allocated and doesn't touch
    // the header's data pointer.
    static bool CreateTreeData(RbtTree* tree, Node* nil) {
        MemPool* pool = &tree->pool;
        auto* data = static_cast<RbtTreeData*>(pool->calloc(pool, 1, sizeof(RbtTreeData)));
        if (data == nullptr) {
            return false;
        }
        const bool ownsNil = nil == nullptr;
        if (ownsNil) {
            nil = static_cast<Node*>(pool->calloc(pool, 1, sizeof(Node)));
            if (nil == nullptr) {
                pool->free(pool, data);
                return false;
            }
        }
        const uint64_t offset = Offset(tree, nil);
        // The nil node points to itself and is black, so balancing can read the colour of a
        // missing child or of the root's parent without a special case. A shared nil is written
        // again for each tree that gets it, with offsets from that tree's heap.
        nil->parent = nil->left = nil->right = offset;
        nil->red = 0;
        nil->allocated = 1;
        nil->value = nullptr;
        *data = {offset, offset, ownsNil, 0};
        tree->data = data;
        return true;
    }

    // Accepts NULL, and a header without data. The nodes go first, because removing them needs the
    // nil node and the data block.
    static void FreeTree(RbtTree* tree) {
        if (tree == nullptr) {
            return;
        }
        MemPool* pool = &tree->pool;
        if (tree->data != nullptr) {
            Clear(tree);
            if (tree->data->ownsNil != 0) {
                pool->free(pool, Nil(tree));
            }
            pool->free(pool, tree->data);
        }
        if (tree->ownsHeader != 0) {
            // The pool is part of the header that is about to be freed, so its function must work
            // on a copy.
            MemPool copy = *pool;
            copy.free(&copy, tree);
        }
    }

    // With a given node nothing is allocated but what the key needs, and a later removal leaves
    // that node's memory alone. When NULL is returned the tree is unchanged and the value hasn't
    // been handed to the function that frees values.
    static Node* Insert(RbtTree* tree, Node* given, Key key, void* value) {
        MemPool* pool = &tree->pool;
        Node* node =
            given != nullptr ? given : static_cast<Node*>(pool->calloc(pool, 1, sizeof(Node)));
        if (node == nullptr) {
            return nullptr;
        }
        node->allocated = given == nullptr;
        // The key is stored before the node is linked, so a failure, such as a NULL text, needs no
        // unlinking.
        if (!Keys::Store(tree, node, key)) {
            if (given == nullptr) {
                pool->free(pool, node);
            }
            return nullptr;
        }
        const uint64_t nil = tree->data->nil;
        node->value = value;
        // A new red node leaves the number of black nodes on each path as it was. The one rule it
        // can break is that a red node has no red parent, which BalanceInsert mends.
        node->red = 1;
        node->left = node->right = nil;

        Node* parent = Nil(tree);
        Order order;
        bool left = false;
        for (Node* next = Root(tree); next != Nil(tree);) {
            parent = next;
            // An equal key goes right, behind those already there, and so equal keys keep the
            // order of their insertion.
            left = order(tree, key, next) < 0;
            next = At(tree, left ? next->left : next->right);
        }
        node->parent = Offset(tree, parent);
        if (parent == Nil(tree)) {
            tree->data->root = Offset(tree, node);
        } else {
            (left ? parent->left : parent->right) = Offset(tree, node);
        }
        BalanceInsert(tree, node);
        tree->data->count++;
        return node;
    }

    // The node goes, all others stay where they are.
    static void Remove(RbtTree* tree, Node* node) {
        // The value's function runs while the node is still linked and counted, so it must not
        // change this tree.
        if (tree->freeValue != nullptr) {
            tree->freeValue(node->value);
        } else if (tree->freePoolValue != nullptr) {
            tree->freePoolValue(tree, node->value);
        }
        Node* nil = Nil(tree);
        Node* left = At(tree, node->left);
        Node* right = At(tree, node->right);
        // What leaves its place in the tree: the node, or the one that takes the node's place.
        Node* leaving = left == nil || right == nil ? node : Leftmost(tree, right);
        // The leaving node has at most one child: either it lacks one itself, or it is the
        // leftmost on the right side and has no left child. With 20 above 10 and 30, removing 20
        // makes 30 leave its place, and its child is nil.
        Node* child = At(tree, leaving->left != tree->data->nil ? leaving->left : leaving->right);
        // Written even if the child is nil, because BalanceRemove finds its way up from there.
        // Trees that share a nil node therefore share this field too, and removals from them must
        // not overlap.
        child->parent = leaving->parent;
        ReplaceInParent(tree, leaving, child);
        // Taking out a red node changes no count of black nodes. After a black one, the paths
        // through the child are one short.
        if (leaving->red == 0) {
            BalanceRemove(tree, child);
        }
        // The successor is relinked in place of the node instead of having its contents copied, so
        // pointers to it stay valid. This comes after balancing, because rotations may have
        // changed the node's links and colour, and the successor must take over the latest ones.
        if (leaving != node) {
            leaving->parent = node->parent;
            leaving->left = node->left;
            leaving->right = node->right;
            leaving->red = node->red;
            ReplaceInParent(tree, node, leaving);
            for (const uint64_t below : {leaving->left, leaving->right}) {
                // The nil node is no real child and gets no new parent.
                if (below != tree->data->nil) {
                    At(tree, below)->parent = Offset(tree, leaving);
                }
            }
        }
        // The key is found through the node, so it has to be freed first.
        Keys::Free(tree, node);
        if (node->allocated != 0) {
            tree->pool.free(&tree->pool, node);
        }
        tree->data->count--;
    }

    // If `end` doesn't come after `first`, everything from `first` to the end of the tree goes.
    static void RemoveRange(RbtTree* tree, Node* first, Node* end) {
        while (first != nullptr && first != end) {
            // Must be fetched before the removal, which may free the node. It stays valid because
            // removals don't move other nodes.
            Node* next = Next(tree, first);
            Remove(tree, first);
            first = next;
        }
    }

    static void Clear(RbtTree* tree) {
        RemoveRange(tree, First(tree), nullptr);
    }

    // The pools and the functions that free values stay with their headers, so both trees must use
    // the same heap: the offsets would mean other addresses elsewhere. The nil offset goes along
    // because the swapped nodes link to it.
    static void Swap(RbtTree* a, RbtTree* b) {
        std::swap(a->data->root, b->data->root);
        std::swap(a->data->nil, b->data->nil);
        std::swap(a->data->count, b->data->count);
    }

    // Among equal keys this returns the one met first on the way down, not necessarily the oldest.
    // After inserting the same key three times the second node is the root and is found; Bound
    // without `after` gives the first.
    static Node* Find(const RbtTree* tree, Key key) {
        Order order;
        for (Node* node = Root(tree); node != Nil(tree);) {
            const int result = order(tree, key, node);
            if (result == 0) {
                return node;
            }
            node = At(tree, result < 0 ? node->left : node->right);
        }
        return nullptr;
    }

    // The first node whose key isn't before the given one, or with `after` is behind it.
    static Node* Bound(const RbtTree* tree, Key key, bool after) {
        Order order;
        // Holds the best candidate so far; a step to the left looks for an earlier one. In 10, 20,
        // 20, 30 the bound for 20 is the first 20, or 30 with `after`; for 40 it stays NULL.
        Node* found = nullptr;
        for (Node* node = Root(tree); node != Nil(tree);) {
            const int result = order(tree, key, node);
            if (result < 0 || (result == 0 && !after)) {
                found = node;
                node = At(tree, node->left);
                // The comparison has noted an equal key as one passed on the right way, so the
                // order must be told that the search turned left.
                order.WentLeft(result);
            } else {
                node = At(tree, node->right);
            }
        }
        return found;
    }

    static Node* First(const RbtTree* tree) {
        // The count is checked because in an empty tree the walk would end at the nil node and
        // return that instead of NULL.
        return tree->data->count == 0 ? nullptr : Leftmost(tree, Root(tree));
    }

    // Unlike Prev, this needs a node; NULL isn't accepted.
    static Node* Next(const RbtTree* tree, const Node* node) {
        return Neighbour(tree, node, &Node::left, &Node::right);
    }

    static Node* Prev(const RbtTree* tree, const Node* node) {
        if (node != nullptr) {
            return Neighbour(tree, node, &Node::right, &Node::left);
        }
        return tree->data->count == 0 ? nullptr : Outermost(tree, Root(tree), &Node::right);
    }

    // Offset 0 is kept for NULL. The nil node has an offset of its own, so loops in here compare
    // with Nil and not with NULL.
    static Node* At(const RbtTree* tree, uint64_t offset) {
        return offset == 0
                   ? nullptr
                   : reinterpret_cast<Node*>(reinterpret_cast<uint64_t>(tree->pool.heap) + offset);
    }

private:
    using Link = uint64_t Node::*;

    // Unsigned arithmetic wraps, so a block below the heap's address also gets an offset that At
    // turns back correctly.
    static uint64_t Offset(const RbtTree* tree, const void* node) {
        return reinterpret_cast<uint64_t>(node) - reinterpret_cast<uint64_t>(tree->pool.heap);
    }
    static Node* Nil(const RbtTree* tree) {
        return At(tree, tree->data->nil);
    }
    static Node* Root(const RbtTree* tree) {
        return At(tree, tree->data->root);
    }
    static Node* Parent(const RbtTree* tree, const Node* node) {
        return At(tree, node->parent);
    }

    static Node* Outermost(const RbtTree* tree, Node* node, Link side) {
        while (node->*side != tree->data->nil) {
            node = At(tree, node->*side);
        }
        return node;
    }
    static Node* Leftmost(const RbtTree* tree, Node* node) {
        return Outermost(tree, node, &Node::left);
    }

    // The next node in the direction of `ahead`.
    static Node* Neighbour(const RbtTree* tree, const Node* node, Link back, Link ahead) {
        // If there is a subtree ahead, the neighbour is its nearest end. Otherwise it is the first
        // ancestor reached from its `back` side. With 20 above 10 and 30, the next after 10 is 20;
        // from 30 the climb passes 20 and reaches nil, so there is none.
        if (node->*ahead != tree->data->nil) {
            return Outermost(tree, At(tree, node->*ahead), back);
        }
        Node* parent = Parent(tree, node);
        while (parent != Nil(tree) && At(tree, parent->*ahead) == node) {
            node = parent;
            parent = Parent(tree, parent);
        }
        return parent == Nil(tree) ? nullptr : parent;
    }

    // Changes just the link that leads down, or the root. Callers set the replacement's own parent
    // themselves.
    static void ReplaceInParent(RbtTree* tree, const Node* node, const Node* replacement) {
        const uint64_t offset = Offset(tree, replacement);
        Node* parent = Parent(tree, node);
        if (parent == Nil(tree)) {
            tree->data->root = offset;
        } else if (parent->left == Offset(tree, node)) {
            parent->left = offset;
        } else {
            parent->right = offset;
        }
    }

    // Moves the node down on the side of `down`; its other child takes its place.
    static void Rotate(RbtTree* tree, Node* node, Link down, Link up) {
        // This child must not be nil. With 10, 20, 30 in a chain to the right, rotating 10 down to
        // the left puts 20 on top, and 10 takes over what was on the left of 20.
        Node* child = At(tree, node->*up);
        node->*up = child->*down;
        if (child->*down != tree->data->nil) {
            At(tree, child->*down)->parent = Offset(tree, node);
        }
        child->parent = node->parent;
        // Finds the parent through the node, so it must run before the node's parent is
        // overwritten below.
        ReplaceInParent(tree, node, child);
        child->*down = Offset(tree, node);
        node->parent = Offset(tree, child);
    }

    static void BalanceInsert(RbtTree* tree, Node* node) {
        for (Node* parent = Parent(tree, node); parent->red != 0; parent = Parent(tree, node)) {
            // A red parent is never the root, which is black between calls, so the grandparent is
            // a real node.
            Node* grandparent = Parent(tree, parent);
            const bool isLeft = At(tree, grandparent->left) == parent;
            const Link near = isLeft ? &Node::left : &Node::right;
            const Link far = isLeft ? &Node::right : &Node::left;
            Node* uncle = At(tree, grandparent->*far);
            // With a red uncle, recolouring is enough here, but the grandparent is now red and may
            // clash with its own parent, so the check goes on from there.
            if (uncle->red != 0) {
                parent->red = 0;
                uncle->red = 0;
                grandparent->red = 1;
                node = grandparent;
                continue;
            }
            // A node on the inner side is first rotated to the outer one, and the swap keeps
            // `parent` the upper of the two. After inserting 10, 30, 20, the node 20 rises above
            // 30, and the rotation below then puts it above 10 as well.
            if (At(tree, parent->*far) == node) {
                Rotate(tree, parent, near, far);
                std::swap(node, parent);
            }
            parent->red = 0;
            grandparent->red = 1;
            Rotate(tree, grandparent, far, near);
        }
        // Recolouring may have reached the root, and the first node of a tree arrives here red.
        Root(tree)->red = 0;
    }

    // Paths through the node are one black node short. The loop either mends that with rotations
    // or moves the shortage up, until it meets a red node, which can turn black, or the root,
    // where it concerns all paths alike.
    static void BalanceRemove(RbtTree* tree, Node* node) {
        while (node != Root(tree) && node->red == 0) {
            Node* parent = Parent(tree, node);
            // Works for a nil node too: the other side has at least one black node more, so the
            // sibling can't be nil and the two links differ.
            const bool isLeft = At(tree, parent->left) == node;
            const Link near = isLeft ? &Node::left : &Node::right;
            const Link far = isLeft ? &Node::right : &Node::left;
            Node* sibling = At(tree, parent->*far);
            // Rotating a red sibling up gives the node a black sibling, which the cases below rely
            // on. The parent is red afterwards.
            if (sibling->red != 0) {
                sibling->red = 0;
                parent->red = 1;
                Rotate(tree, parent, near, far);
                sibling = At(tree, parent->*far);
            }
            // The sibling turns red, so both sides are equally short and the parent takes over the
            // shortage. Removing 10 from a black 20 with black children 10 and 30 turns 30 red and
            // ends at the root.
            if (At(tree, sibling->left)->red == 0 && At(tree, sibling->right)->red == 0) {
                sibling->red = 1;
                node = parent;
                continue;
            }
            // Here the red child of the sibling is on the near side. This rotation moves a red
            // node to the far side, where the last step needs it.
            if (At(tree, sibling->*far)->red == 0) {
                At(tree, sibling->*near)->red = 0;
                sibling->red = 1;
                Rotate(tree, sibling, far, near);
                sibling = At(tree, parent->*far);
            }
            // The sibling takes the parent's place and colour, and the parent adds the missing
            // black node on the short side. The far child turns black to make up for the sibling
            // on its own side.
            sibling->red = parent->red;
            parent->red = 0;
            At(tree, sibling->*far)->red = 0;
            Rotate(tree, parent, near, far);
            // Nothing is short any more; this ends the loop.
            node = Root(tree);
        }
        node->red = 0;
    }
};

// Defines what RBT_DECLARE declares.
#define RBT_DEFINE(Prefix, Keys)                                                             \
    using Prefix##Tree = RbtImplementation<Keys>;                                            \
    RbtTree* Prefix##_AllocTree(void) {                                                      \
        return Prefix##Tree::AllocTree(nullptr, nullptr);                                    \
    }                                                                                        \
    RbtTree* Prefix##_AllocTreeEx(MemPool* pool) {                                           \
        return Prefix##Tree::AllocTree(pool, nullptr);                                       \
    }                                                                                        \
    RbtTree* Prefix##_AllocTreeWithNil(MemPool* pool, Keys::Node* nil) {                     \
        return Prefix##Tree::AllocTree(pool, nil);                                           \
    }                                                                                        \
    bool Prefix##_CreateTreeData(RbtTree* tree, Keys::Node* nil) {                           \
        return Prefix##Tree::CreateTreeData(tree, nil);                                      \
    }                                                                                        \
    void Prefix##_FreeTree(RbtTree* tree) {                                                  \
        Prefix##Tree::FreeTree(tree);                                                        \
    }                                                                                        \
    uint32_t Prefix##_GetSize(const RbtTree* tree) {                                         \
        return tree->data->count;                                                            \
    }                                                                                        \
    RbtFreeValueFn Prefix##_SetFreeValFn(RbtTree* tree, RbtFreeValueFn function) {           \
        tree->freePoolValue = nullptr;                                                       \
        return std::exchange(tree->freeValue, function);                                     \
    }                                                                                        \
    RbtFreePoolValueFn Prefix##_SetMpFreeValFn(RbtTree* tree, RbtFreePoolValueFn function) { \
        tree->freeValue = nullptr;                                                           \
        return std::exchange(tree->freePoolValue, function);                                 \
    }                                                                                        \
    Keys::Node* Prefix##_Insert(RbtTree* tree, Keys::Key key, void* value) {                 \
        return Prefix##Tree::Insert(tree, nullptr, key, value);                              \
    }                                                                                        \
    Keys::Node* Prefix##_InsertNoAlloc(RbtTree* tree, Keys::Node* node, Keys::Key key,       \
                                       void* value) {                                        \
        return Prefix##Tree::Insert(tree, node, key, value);                                 \
    }                                                                                        \
    void Prefix##_Remove(RbtTree* tree, Keys::Node* node) {                                  \
        Prefix##Tree::Remove(tree, node);                                                    \
    }                                                                                        \
    void Prefix##_RemoveRange(RbtTree* tree, Keys::Node* first, Keys::Node* end) {           \
        Prefix##Tree::RemoveRange(tree, first, end);                                         \
    }                                                                                        \
    void Prefix##_Clear(RbtTree* tree) {                                                     \
        Prefix##Tree::Clear(tree);                                                           \
    }                                                                                        \
    void Prefix##_Swap(RbtTree* a, RbtTree* b) {                                             \
        Prefix##Tree::Swap(a, b);                                                            \
    }                                                                                        \
    Keys::Node* Prefix##_Find(const RbtTree* tree, Keys::Key key) {                          \
        return Prefix##Tree::Find(tree, key);                                                \
    }                                                                                        \
    Keys::Node* Prefix##_LowerBound(const RbtTree* tree, Keys::Key key) {                    \
        return Prefix##Tree::Bound(tree, key, false);                                        \
    }                                                                                        \
    Keys::Node* Prefix##_UpperBound(const RbtTree* tree, Keys::Key key) {                    \
        return Prefix##Tree::Bound(tree, key, true);                                         \
    }                                                                                        \
    Keys::Node* Prefix##_First(const RbtTree* tree) {                                        \
        return Prefix##Tree::First(tree);                                                    \
    }                                                                                        \
    Keys::Node* Prefix##_Next(const RbtTree* tree, const Keys::Node* node) {                 \
        return Prefix##Tree::Next(tree, node);                                               \
    }                                                                                        \
    Keys::Node* Prefix##_Prev(const RbtTree* tree, const Keys::Node* node) {                 \
        return Prefix##Tree::Prev(tree, node);                                               \
    }
