// Red-black trees, as rbt.h, rbtInt32.h and rbtVoidPtr.h offer them for three kinds of key.
//
// All memory comes from a pool, and links are offsets from its region, so that a tree in a region
// works wherever that is mapped. Equal keys may be inserted and keep their order. A node keeps its
// address until it is removed. Whoever owns the tree serialises all calls on it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "thread/memPool.h"

// What all nodes share; blocks of a region are aligned to 4 bytes only.
#define RBT_NODE(Name, Key)                                       \
    struct [[gnu::packed, gnu::aligned(4)]] Name {                \
        uint64_t parent, left, right; /* offsets */               \
        Key key;                                                  \
        uint8_t red;                                              \
        uint8_t allocated; /* by the tree, which then frees it */ \
        uint8_t unused[2];                                        \
        void* value;                                              \
    }

struct RbtTreeData;

// Begins with the pool, and is passed to its functions as one.
struct RbtTree {
    MemPool pool;
    // At most one of the two is set; it is called with each value that the tree drops.
    void (*freeValue)(void* value);
    void (*freePoolValue)(RbtTree* tree, void* value);
    uint64_t ownsHeader;
    RbtTreeData* data;
};

typedef void (*RbtFreeValueFn)(void* value);
typedef void (*RbtFreePoolValueFn)(RbtTree* tree, void* value);

// Where a node or tree is returned, NULL means that there is none or that memory ran out. A node
// given as `nil` is shared with other trees and stays the caller's.
#define RBT_DECLARE(Prefix, Node, Key)                                                      \
    RbtTree* Prefix##_AllocTree(void); /* on the process heap */                            \
    RbtTree* Prefix##_AllocTreeEx(MemPool* pool);                                           \
    RbtTree* Prefix##_AllocTreeWithNil(MemPool* pool, Node* nil);                           \
    bool Prefix##_CreateTreeData(RbtTree* tree, Node* nil);                                 \
    void Prefix##_FreeTree(RbtTree* tree);                                                  \
    uint32_t Prefix##_GetSize(const RbtTree* tree);                                         \
    /* Return the function that was set before. */                                          \
    RbtFreeValueFn Prefix##_SetFreeValFn(RbtTree* tree, RbtFreeValueFn function);           \
    RbtFreePoolValueFn Prefix##_SetMpFreeValFn(RbtTree* tree, RbtFreePoolValueFn function); \
    Node* Prefix##_Insert(RbtTree* tree, Key key, void* value);                             \
    /* Links the caller's node. */                                                          \
    Node* Prefix##_InsertNoAlloc(RbtTree* tree, Node* node, Key key, void* value);          \
    void Prefix##_Remove(RbtTree* tree, Node* node);                                        \
    /* Up to, not including, `end`; NULL is the end of the tree. */                         \
    void Prefix##_RemoveRange(RbtTree* tree, Node* first, Node* end);                       \
    void Prefix##_Clear(RbtTree* tree);                                                     \
    void Prefix##_Swap(RbtTree* a, RbtTree* b);                                             \
    Node* Prefix##_Find(const RbtTree* tree, Key key);                                      \
    /* The first node that is not before the key, and the first after it. */                \
    Node* Prefix##_LowerBound(const RbtTree* tree, Key key);                                \
    Node* Prefix##_UpperBound(const RbtTree* tree, Key key);                                \
    Node* Prefix##_First(const RbtTree* tree);                                              \
    Node* Prefix##_Next(const RbtTree* tree, const Node* node);                             \
    /* The last node for NULL. */                                                           \
    Node* Prefix##_Prev(const RbtTree* tree, const Node* node)
