/*
 * Checks ordered trees keyed by 32-bit integers, texts and pointers. A long random run changes a
 * tree and a multimap in step, compares them after every change and finally walks both in full,
 * forwards and backwards. The text test judges neighbours by an ordering function of its own. Two
 * tests also rely on freeing the tree: one then asks the pool for its memory, the other counts
 * released values.
 */
#include "thread/rbt.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>
#include <vector>

#include "thread/rbtInt32.h"
#include "thread/rbtVoidPtr.h"

namespace {

TEST(RbtInt32, AgreesWithAnOrderedMapUnderRandomChanges) {
    std::vector<char> region(1 << 20);
    MemPool pool;
    ASSERT_TRUE(MemPool_InitOnSimpleHeap(&pool, region.data(), region.size()));
    RbtTree* tree = RbtInt32_AllocTreeEx(&pool);
    std::multimap<int32_t, void*> expected;
    std::mt19937 random(1);
    // Starting at 1 keeps values non-null and unique, so comparing values tells apart nodes with
    // equal keys. With 500 keys there are many duplicates, and since a multimap keeps equal keys
    // in insertion order, the tree must do so too.
    for (uintptr_t i = 1; i < 20000; i++) {
        const int32_t key = static_cast<int32_t>(random() % 500);
        if (random() % 2 == 0) {
            void* value = reinterpret_cast<void*>(i);
            ASSERT_NE(RbtInt32_Insert(tree, key, value), nullptr);
            expected.emplace(key, value);
        } else if (RbtInt32Node* node = RbtInt32_LowerBound(tree, key)) {
            const auto first = expected.lower_bound(key);
            ASSERT_EQ(node->value, first->second);
            RbtInt32_Remove(tree, node);
            expected.erase(first);
        } else {
            ASSERT_EQ(expected.lower_bound(key), expected.end());
        }
        RbtInt32Node* after = RbtInt32_UpperBound(tree, key);
        const auto next = expected.upper_bound(key);
        ASSERT_EQ(after == nullptr, next == expected.end());
        ASSERT_TRUE(after == nullptr || after->value == next->second);
    }
    ASSERT_EQ(RbtInt32_GetSize(tree), expected.size());
    RbtInt32Node* node = RbtInt32_First(tree);
    for (const auto& [key, value] : expected) {
        ASSERT_EQ(node->key, key);
        ASSERT_EQ(node->value, value);
        node = RbtInt32_Next(tree, node);
    }
    EXPECT_EQ(node, nullptr);
    node = RbtInt32_Prev(tree, nullptr);
    for (auto last = expected.rbegin(); last != expected.rend(); last++) {
        ASSERT_EQ(node->value, last->second);
        node = RbtInt32_Prev(tree, node);
    }
    RbtInt32_FreeTree(tree);
    // A block of nearly the whole region can be had only if the tree gave its memory back to the
    // pool.
    EXPECT_NE(pool.alloc(&pool, region.size() - 64), nullptr);
}

// The sign of the wrapped difference decides the order: INT32_MIN - 1 wraps to INT32_MAX, which is
// positive, so INT32_MIN comes after 1.
TEST(RbtInt32, WrappedKeysAreInCircularOrder) {
    RbtTree* tree = RbtInt32_AllocTree();
    RbtInt32_Insert(tree, INT32_MIN, nullptr);
    RbtInt32_Insert(tree, 1, nullptr);
    EXPECT_EQ(RbtInt32_First(tree)->key, 1);
    RbtInt32_FreeTree(tree);
}

TEST(RBT, TextsAreFoundByWhateverTheyShare) {
    RbtTree* tree = RBT_AllocTree();
    std::map<std::string, int> dropped;
    std::mt19937 random(1);
    std::vector<std::string> keys = {"a", "ab", "\xC3\xA9", "A", ""};
    for (int i = 0; i < 2000; i++) {
        keys.push_back("disk/" + std::string(random() % 5, 'x') + std::to_string(random() % 1000));
    }
    for (const std::string& key : keys) {
        // The random keys repeat, and the strict comparison in the walk below would fail on a
        // duplicate.
        if (RBT_Find(tree, key.c_str()) == nullptr) {
            RBT_Insert(tree, key.c_str(), nullptr);
        }
    }
    // Compares plain chars, so where char is signed the bytes of "\xC3\xA9" sort before ASCII,
    // unlike with std::string's own operator. A prefix goes first: "a" before "ab".
    auto before = [](const std::string& a, const std::string& b) {
        for (size_t i = 0; i < a.size() && i < b.size(); i++) {
            if (a[i] != b[i]) {
                return a[i] < b[i];
            }
        }
        return a.size() < b.size();
    };
    std::string last;
    for (RbtNode* node = RBT_First(tree); node != nullptr; node = RBT_Next(tree, node)) {
        const std::string key = RBT_GetKey(tree, node);
        ASSERT_TRUE(node == RBT_First(tree) || before(last, key)) << last << " " << key;
        ASSERT_EQ(RBT_LowerBound(tree, key.c_str()), node);
        ASSERT_EQ(RBT_UpperBound(tree, key.c_str()), RBT_Next(tree, node));
        last = key;
    }
    EXPECT_EQ(RBT_Insert(tree, nullptr, nullptr), nullptr);
    RBT_FreeTree(tree);
}

TEST(RbtVoidPtr, ValuesGoToTheFreeFunction) {
    static int freed;
    freed = 0;
    RbtTree* tree = RbtVoidPtr_AllocTree();
    RbtVoidPtr_SetFreeValFn(tree, [](void*) { freed++; });
    RbtVoidPtrNode own;
    // The highest address must sort last; compared as a signed number it would be -1 and come
    // before 1. The node is a local, so it has to stay in scope until the tree is freed.
    RbtVoidPtr_InsertNoAlloc(tree, &own, reinterpret_cast<void*>(UINTPTR_MAX), nullptr);
    RbtVoidPtrNode* first = RbtVoidPtr_Insert(tree, reinterpret_cast<void*>(1), nullptr);
    RbtVoidPtr_Insert(tree, reinterpret_cast<void*>(2), nullptr);
    EXPECT_EQ(RbtVoidPtr_Prev(tree, nullptr), &own);
    // The end of the range is excluded: values 1 and 2 are freed here, and the one in own only
    // with the tree, which makes 3.
    RbtVoidPtr_RemoveRange(tree, first, &own);
    EXPECT_EQ(freed, 2);
    RbtVoidPtr_FreeTree(tree);
    EXPECT_EQ(freed, 3);
}

}  // namespace
