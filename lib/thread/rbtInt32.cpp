#include "thread/rbtInt32.h"

#include "thread/rbtInt.h"

namespace {

struct Int32Keys {
    using Node = RbtInt32Node;
    using Key = int32_t;

    struct Order {
        int operator()(const RbtTree*, int32_t key, const Node* node) const {
            // The difference wraps, which gives numbers that wrapped their place in the order.
            return static_cast<int32_t>(static_cast<uint32_t>(key) -
                                        static_cast<uint32_t>(node->key));
        }
        void WentLeft(int) const {}
    };

    static bool Store(RbtTree*, Node* node, int32_t key) {
        node->key = key;
        return true;
    }
    static void Free(RbtTree*, Node*) {}
};

}  // namespace

RBT_DEFINE(RbtInt32, Int32Keys)
