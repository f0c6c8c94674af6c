/*
 * Runs a binary heap over a plain array through heapify, push, rekey and pop, and compares the
 * order with a sorted list of the same keys.
 */
#include "base/binHeap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

struct Item {
    int key;
    char rest[9];
};

// True when a belongs further from the top, which puts the smallest key first.
bool Later(const void* a, const void* b) {
    return static_cast<const Item*>(a)->key > static_cast<const Item*>(b)->key;
}

TEST(BinHeap, GivesElementsInOrder) {
    std::mt19937 random(4);
    std::vector<Item> items;
    std::vector<int> expected;
    const auto add = [&] {
        items.push_back({static_cast<int>(random() % 50), "payload"});
        expected.push_back(items.back().key);
    };
    for (int i = 0; i < 60; i++) {
        add();
    }
    BinHeap_Heapify(items.data(), items.size(), sizeof(Item), Later);
    for (int i = 0; i < 60; i++) {
        add();
        // The new element already stands last and is included in the count.
        BinHeap_Push(items.data(), items.size(), sizeof(Item), Later);
    }
    std::sort(expected.begin(), expected.end());

    static_cast<Item*>(BinHeap_Peek(items.data()))->key = 25;
    BinHeap_RekeyTop(items.data(), items.size(), sizeof(Item), Later);
    expected.erase(expected.begin());
    expected.insert(std::lower_bound(expected.begin(), expected.end(), 25), 25);

    for (const int key : expected) {
        // Pop moves the top to the last place, where it is read before the array shrinks.
        BinHeap_Pop(items.data(), items.size(), sizeof(Item), Later);
        EXPECT_EQ(items.back().key, key);
        EXPECT_STREQ(items.back().rest, "payload");
        items.pop_back();
    }
}

}  // namespace
