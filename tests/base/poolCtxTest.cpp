/*
 * Checks a pool that keeps released records on a list and hands them out again. Release gets only
 * the record, not the pool, yet the pool's count follows it. The tests read `free` and `cached`
 * directly to see what the list holds.
 */
#include "base/poolCtx.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <thread>
#include <vector>

namespace {

TEST(PoolCtx, ReusesWhatComesBack) {
    PoolCtx pool;
    PoolCtx_Init(&pool, 24);
    void* const first = PoolCtx_Get(&pool);
    void* const second = PoolCtx_Get(&pool);
    memset(first, 1, 24);
    // The list works as a stack: `second` goes in last and so comes out first. The null release
    // must not change the count.
    PoolCtx_Release(first);
    PoolCtx_Release(second);
    PoolCtx_Release(nullptr);
    EXPECT_EQ(pool.cached, 2);
    EXPECT_EQ(PoolCtx_Get(&pool), second);
    EXPECT_EQ(PoolCtx_Get(&pool), first);
    EXPECT_EQ(pool.cached, 0);
    PoolCtx_Release(first);
    PoolCtx_Release(second);
    PoolCtx_FreeAll(&pool);
    EXPECT_EQ(pool.cached, 0);
}

TEST(PoolCtx, DoesNotGrowWhileAnotherThreadHoldsTheList) {
    PoolCtx pool;
    PoolCtx_Init(&pool, 8);
    // A count of 1 with an empty list is what a thread sees while another has the list detached.
    // The record released then must not go onto the list.
    pool.cached = 1;
    void* const extra = PoolCtx_Get(&pool);
    PoolCtx_Release(extra);
    EXPECT_EQ(pool.free, nullptr);
    EXPECT_EQ(pool.cached, 1);
}

// Each record must belong to one thread at a time, and none may get lost.
TEST(PoolCtx, ManyThreadsShareIt) {
    PoolCtx pool;
    PoolCtx_Init(&pool, sizeof(uint64_t));
    std::atomic<int> mixedUp = 0;
    std::vector<std::thread> threads;
    for (uint64_t id = 1; id <= 4; id++) {
        // `id` is captured by value because the loop changes it while threads run.
        threads.emplace_back([&, id] {
            for (int round = 0; round < 5000; round++) {
                auto* const a = static_cast<uint64_t*>(PoolCtx_Get(&pool));
                auto* const b = static_cast<uint64_t*>(PoolCtx_Get(&pool));
                *a = id;
                *b = id + 100;
                // Gives other threads a chance to overwrite a record that was wrongly handed out
                // twice; the ids 1 to 4 and 101 to 104 never coincide.
                std::this_thread::yield();
                mixedUp += *a != id || *b != id + 100;
                PoolCtx_Release(a);
                PoolCtx_Release(b);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(mixedUp, 0);
    PoolCtx_FreeAll(&pool);
    EXPECT_EQ(pool.cached, 0);
}

}  // namespace
