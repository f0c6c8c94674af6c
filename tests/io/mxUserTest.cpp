#include "io/mxUser.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

TEST(MXUser, ExclusiveAndRecursiveLocksAreReentrant) {
    MXUserExclLock* lock = MXUser_CreateExclLock("test", RANK_LEAF);
    auto othersGetIt = [&] {
        bool got = false;
        std::thread([&] {
            got = MXUser_TryAcquireExclLock(lock);
            if (got) {
                MXUser_ReleaseExclLock(lock);
            }
        }).join();
        return got;
    };
    MXUser_AcquireExclLock(lock);
    MXUser_AcquireExclLock(lock);
    MXUser_ReleaseExclLock(lock);
    EXPECT_TRUE(MXUser_IsCurThreadHoldingExclLock(lock));
    EXPECT_FALSE(othersGetIt());
    MXUser_ReleaseExclLock(lock);
    EXPECT_TRUE(othersGetIt());
    MXUser_DestroyExclLock(lock);
}

TEST(MXUser, ReferencesKeepARecursiveLock) {
    MXUserRecLock* lock = MXUser_CreateRecLock(nullptr, 0);
    MXUser_IncRefRecLock(lock);
    MXUser_DestroyRecLock(lock);
    MXUser_AcquireRecLock(lock);
    MXUser_ReleaseRecLock(lock);
    MXUser_DecRefRecLock(lock);
    EXPECT_EQ(MXUser_BindMXMutexRec(&lock, 0), nullptr);
}

TEST(MXUserDeathTest, MisuseIsReported) {
    MXUserExclLock* exclusive = MXUser_CreateExclLock("taken", 7);
    MXUser_AcquireExclLock(exclusive);
    EXPECT_DEATH(MXUser_DestroyExclLock(exclusive),
                 "name taken(.|\n)*MXUser_DestroyExclLock: Destroy of an acquired exclusive lock");
    MXUser_ReleaseExclLock(exclusive);
    MXUser_DestroyExclLock(exclusive);

    MXUserRWLock* lock = MXUser_CreateRWLock(nullptr, 7);
    MXUser_AcquireForRead(lock);
    EXPECT_DEATH(MXUser_AcquireForRead(lock), "AcquireForRead after AcquireForRead");
    EXPECT_DEATH(MXUser_DestroyRWLock(lock), "Destroy on an acquired read-write lock");
    MXUser_ReleaseRWLock(lock);
    EXPECT_DEATH(MXUser_ReleaseRWLock(lock), "Release of an unacquired read-write lock");
    MXUser_DestroyRWLock(lock);
}

TEST(MXUser, WritersAreAloneInAReadWriteLock) {
    MXUserRWLock* lock = MXUser_CreateRWLock("rw", 0);
    int value = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            for (int n = 0; n < 2000; n++) {
                MXUser_AcquireForWrite(lock);
                value++;
                MXUser_ReleaseRWLock(lock);
                MXUser_AcquireForRead(lock);
                ASSERT_TRUE(MXUser_IsCurThreadHoldingRWLock(lock, RW_LOCKED_FOR_READ));
                ASSERT_GT(value, 0);
                MXUser_ReleaseRWLock(lock);
            }
        });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(value, 8000);
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRWLock(lock, RW_LOCKED));
    MXUser_DestroyRWLock(lock);
}

TEST(MXUser, ASemaphoreCounts) {
    MXUserSemaphore* semaphore = MXUser_CreateSemaphore("sema", 0);
    EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore));
    EXPECT_FALSE(MXUser_TimedDownSemaphore(semaphore, 10));
    std::thread([&] { MXUser_UpSemaphore(semaphore); }).join();
    EXPECT_TRUE(MXUser_TimedDownSemaphore(semaphore, 0));
    MXUser_UpSemaphore(semaphore);
    MXUser_DownSemaphore(semaphore);
    MXUser_DestroySemaphore(semaphore);
}

TEST(MXUser, AllThreadsGetOneSingleton) {
    static std::atomic<MXUserExclLock*> storage;
    std::vector<MXUserExclLock*> seen(8);
    std::vector<std::thread> threads;
    for (auto& lock : seen) {
        threads.emplace_back(
            [&lock] { lock = MXUser_CreateSingletonExclLockInt(&storage, "one", 0); });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    for (const auto* lock : seen) {
        EXPECT_EQ(lock, seen[0]);
    }
    MXUser_DestroyExclLock(storage);
}

}  // namespace
