#include "thread/rbt.h"

#include <string.h>

#include <algorithm>

#include "thread/rbtInt.h"

namespace {

struct TextKeys {
    using Node = RbtNode;
    using Key = const char*;

    // On the way down a key shares a beginning with the last node passed on either side. Whatever
    // lies between the two begins with the shorter one.
    class Order {
    public:
        int operator()(const RbtTree* tree, const char* key, const Node* node) {
            const auto* a = reinterpret_cast<const signed char*>(key);
            const auto* b = reinterpret_cast<const signed char*>(RBT_GetKey(tree, node));
            size_t same = std::min(mLeft, mRight);
            while (a[same] == b[same] && a[same] != 0) {
                same++;
            }
            mLast = same;
            // The end of a text comes before everything, negative bytes included.
            const int result = a[same] == b[same] ? 0
                               : a[same] == 0     ? -1
                               : b[same] == 0     ? 1
                                                  : a[same] - b[same];
            (result < 0 ? mLeft : mRight) = same;
            return result;
        }
        // For searches that go left at an equal key, too.
        void WentLeft(int result) {
            if (result == 0) {
                mLeft = mLast;
                mRight = 0;
            }
        }

    private:
        size_t mLeft = 0;
        size_t mRight = 0;
        size_t mLast = 0;
    };

    static bool Store(RbtTree* tree, Node* node, const char* key) {
        if (key == nullptr) {
            return false;
        }
        const size_t size = strlen(key) + 1;
        void* copy = tree->pool.alloc(&tree->pool, size);
        if (copy == nullptr) {
            return false;
        }
        memcpy(copy, key, size);
        node->key = reinterpret_cast<uint64_t>(copy) - reinterpret_cast<uint64_t>(tree->pool.heap);
        return true;
    }
    static void Free(RbtTree* tree, Node* node) {
        tree->pool.free(&tree->pool, const_cast<char*>(RBT_GetKey(tree, node)));
    }
};

}  // namespace

const char* RBT_GetKey(const RbtTree* tree, const RbtNode* node) {
    return reinterpret_cast<const char*>(reinterpret_cast<uint64_t>(tree->pool.heap) + node->key);
}

RBT_DEFINE(RBT, TextKeys)
