/*
 * Checks the index pool and the two queues declared in the included headers, first in one thread
 * and then under contention. The pool and LFQueue work in memory that the caller supplies, so the
 * tests keep 8-byte aligned areas on hand and look at the size that initialisation returns, where
 * 0 means refusal. Indexes and element addresses stand for the same elements, and the tests cross
 * from one to the other.
 */
#include "base/lfPool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/lfQueue.h"

namespace {

TEST(LFPool, HandsOutEachElementOnce) {
    alignas(8) char area[64];
    LFPool pool;
    ASSERT_EQ(LFPool_Init(&pool, 3, 0, area, sizeof area), 24U);
    EXPECT_EQ(LFPool_AllocIndex(&pool), 0U);
    EXPECT_EQ(LFPool_AllocIndex(&pool), 1U);
    EXPECT_EQ(LFPool_AllocIndex(&pool), 2U);
    EXPECT_EQ(LFPool_AllocIndex(&pool), LFPOOL_NONE);
    EXPECT_EQ(LFPool_Alloc(&pool), nullptr);
    // All three elements are out, so the only one that the next call can return is 1.
    LFPool_FreeIndex(&pool, 1);
    EXPECT_EQ(LFPool_GetIndex(&pool, LFPool_Alloc(&pool)), 1U);
}

TEST(LFPool, AnAreaThatIsTooSmallIsRefused) {
    alignas(8) char area[64] = {};
    LFPool pool;
    // Sizes that can't be represented also give 0.
    EXPECT_EQ(LFPool_GetInternalSize(4, 12), 100U);
    EXPECT_EQ(LFPool_GetInternalSize(0xFFFFFFFE, 0), 0U);
    EXPECT_EQ(LFPool_Init(&pool, 4, 0, area, 31), 0U);
    // Aligning the start costs room that a tight area doesn't have.
    EXPECT_EQ(LFPool_Init(&pool, 4, 0, area + 1, 32), 0U);
    // The next multiple of 8 after `area + 1` is 7 bytes on, and 39 - 7 leaves exactly the 32
    // needed.
    EXPECT_EQ(LFPool_Init(&pool, 4, 0, area + 1, 39), 32U);
    // The area is large enough here; the refusal comes from 5 free elements out of 4.
    EXPECT_EQ(LFPool_InitWithFreeElems(&pool, 4, 0, area, 32, 5), 0U);
}

TEST(LFQueue, KeepsOrderAndCapacity) {
    alignas(8) char area[128];
    LFQueue queue;
    ASSERT_NE(LFQueue_Init(&queue, 2, sizeof(int), area, sizeof area), 0U);
    int item = 1;
    EXPECT_TRUE(LFQueue_Enqueue(&queue, &item));
    item = 2;
    EXPECT_TRUE(LFQueue_Enqueue(&queue, &item));
    EXPECT_FALSE(LFQueue_Enqueue(&queue, &item));
    EXPECT_TRUE(LFQueue_Dequeue(&queue, &item));
    EXPECT_EQ(item, 1);
    EXPECT_TRUE(LFQueue_Dequeue(&queue, &item));
    EXPECT_EQ(item, 2);
    EXPECT_FALSE(LFQueue_Dequeue(&queue, &item));
}

// Each item carries its number three times in 12 bytes, so a half-copied element shows as a
// difference between the first and last int. With 50 places for 60000 items, senders run into a
// full queue and must retry. The sum has to be 3 * 20000 * 20001 / 2 = 600030000.
TEST(LFQueue, NothingIsLostOrDoubledBetweenThreads) {
    constexpr int itemsEach = 20000;
    constexpr int senders = 3;
    alignas(8) static char area[4096];
    LFQueue queue;
    ASSERT_NE(LFQueue_Init(&queue, 50, 12, area, sizeof area), 0U);
    std::atomic<int64_t> sum = 0;
    std::atomic<int> received = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < senders; i++) {
        threads.emplace_back([&] {
            for (int n = 1; n <= itemsEach; n++) {
                const int item[3] = {n, n, n};
                while (!LFQueue_Enqueue(&queue, item)) {
                    std::this_thread::yield();
                }
            }
        });
        threads.emplace_back([&] {
            int item[3];
            while (received < senders * itemsEach) {
                if (LFQueue_Dequeue(&queue, item)) {
                    ASSERT_EQ(item[0], item[2]);
                    sum += item[1];
                    received++;
                } else {
                    std::this_thread::yield();
                }
            }
        });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(sum, int64_t{senders} * itemsEach * (itemsEach + 1) / 2);
}

TEST(SLFQueue, TakesElementsAtBothEnds) {
    struct {
        uint32_t data;
        uint32_t link;
    } elements[8];
    SLFQueue queue = {};
    // The 4 is the byte offset of `link` within an element.
    SLFQueue_Init(&queue, elements, sizeof elements[0], 4, 8);
    SLFQueue_Enqueue(&queue, 5);
    SLFQueue_Enqueue(&queue, 7);
    SLFQueue_EnqueueAtFront(&queue, 3);
    for (const uint32_t expected : {3U, 5U, 7U, SLFQUEUE_NONE}) {
        EXPECT_EQ(SLFQueue_Dequeue(&queue), expected);
    }
    // A queue that was drained must link new elements correctly again.
    SLFQueue_Enqueue(&queue, 1);
    EXPECT_EQ(SLFQueue_Dequeue(&queue), 1U);
}

}  // namespace
