// What filters hear of their disk, and how they answer.
#include <atomic>

#include "filter/notificationInt.h"
#include "filterFixture.h"
#include "support/action.h"
#include "thread/poll.h"

namespace {

// Progress as a caller sees it; stops when there is as much as it wants.
struct Progress {
    std::vector<uint64_t> percents;
    uint64_t enough = UINT64_MAX;

    static bool Report(void* data, uint64_t done, uint64_t total) {
        auto* progress = static_cast<Progress*>(data);
        progress->percents.push_back(done * 100 / total);
        return progress->percents.back() < progress->enough;
    }
};

class NotificationTest : public FilterTest {
protected:
    void SetUp() override {
        FilterTest::SetUp();
        Poll_InitDefault();
    }
    void TearDown() override {
        FilterTest::TearDown();
        Poll_Exit();
    }

    DulseStatus PrepareSnapshot(bool async) {
        return FiltLib_NotifySnapshotPrepare(context, async ? FilterOutcome::Store : nullptr,
                                             &outcome, Progress::Report, &progress);
    }
    static void RunPollLoop() {
        Poll_LoopTimeout(false, nullptr, 0, 1000);
    }

    FilterOutcome outcome;
    Progress progress;
};

TEST_F(NotificationTest, SnapshotsWaitForAllFilters) {
    ASSERT_EQ(Use("cache-29,replication-20,dataProvider-10"), DULSE_SUCCESS);
    filters->TakeCalls();
    EXPECT_EQ(PrepareSnapshot(false), DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(),
              "dataProvider-10 snapshot, replication-20 snapshot, cache-29 "
              "snapshot");
    EXPECT_EQ(progress.percents, (std::vector<uint64_t>{33, 66, 100}));
    filters->On("replication-20 snapshot", DULSE_BUSY);
    EXPECT_EQ(PrepareSnapshot(false), DULSE_BUSY);
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-10 snapshot, replication-20 snapshot");

    // The first failure in time counts.
    filters->On("dataProvider-10 snapshot", filters->Later(DULSE_NO_SPACE));
    filters->On("replication-20 snapshot", filters->Later(DULSE_SUCCESS));
    EXPECT_EQ(PrepareSnapshot(true), DULSE_ASYNC);
    filters->Wait();
    EXPECT_EQ(outcome.count, 0);
    EXPECT_EQ(context->state, 0);
    RunPollLoop();
    EXPECT_EQ(outcome.count, 1);
    EXPECT_EQ(outcome.error, DISKLIB_NOSPACE);

    ASSERT_EQ(Use(""), DULSE_SUCCESS);
    EXPECT_EQ(PrepareSnapshot(true), DULSE_ASYNC);
    RunPollLoop();
    EXPECT_EQ(outcome.count, 2);
    EXPECT_EQ(outcome.error, DISKLIB_SUCCESS);
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    EXPECT_EQ(PrepareSnapshot(true), DULSE_ASYNC);
    EXPECT_EQ(outcome.count, 3);
}

TEST_F(NotificationTest, ProgressOnlyGrows) {
    ASSERT_EQ(Use("cache-29,dataProvider-29"), DULSE_SUCCESS);
    filters->On("dataProvider-29 grow", [](const TestFilterCall& call) {
        const auto* params = call.Get<const DULSE_DiskGrowParams>();
        EXPECT_EQ(params->capacity, 5000 * 512);
        EXPECT_EQ(params->progress(call.handle, 50), DULSE_SUCCESS);
        EXPECT_EQ(params->progress(call.handle, 40), DULSE_BAD_PARAM);
        EXPECT_EQ(params->progress(call.handle, 101), DULSE_BAD_PARAM);
        return DULSE_SUCCESS;
    });
    EXPECT_EQ(FiltLib_NotifyDiskGrow(context, 5000, Progress::Report, &progress), DULSE_SUCCESS);
    EXPECT_EQ(progress.percents, (std::vector<uint64_t>{25, 50, 100}));

    filters->TakeCalls();
    progress = {.enough = 25};
    filters->On("dataProvider-29 grow", [](const TestFilterCall& call) {
        const auto* params = call.Get<const DULSE_DiskGrowParams>();
        EXPECT_EQ(params->progress(call.handle, 50), DULSE_CANCELLED);
        EXPECT_EQ(params->progress(call.handle, 60), DULSE_CANCELLED);
        return DULSE_CANCELLED;
    });
    EXPECT_EQ(FiltLib_NotifyDiskGrow(context, 5000, Progress::Report, &progress), DULSE_CANCELLED);
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-29 grow");
}

// Answers that come too early, twice or too late, or that nobody can take.
TEST_F(NotificationTest, FiltersMayAnswerAsTheyLike) {
    ASSERT_EQ(Use("cache-29,dataProvider-29"), DULSE_SUCCESS);
    DULSE_CompletionFn complete = nullptr;
    DULSE_ProgressFn report = nullptr;
    FiltLibDiskFilter* handle = nullptr;
    filters->On("dataProvider-29 snapshot", [&](const TestFilterCall& call) {
        const auto* params = call.Get<const DULSE_DiskSnapshotParams>();
        handle = call.handle;
        report = params->progress;
        if (params->completion == nullptr) {
            return DULSE_ASYNC;
        }
        complete = params->completion;
        complete(handle, DULSE_SUCCESS);
        complete(handle, DULSE_FAILURE);
        return DULSE_ASYNC;
    });
    EXPECT_EQ(PrepareSnapshot(true), DULSE_ASYNC);
    RunPollLoop();
    EXPECT_EQ(outcome.count, 1);
    EXPECT_EQ(outcome.error, DISKLIB_SUCCESS);
    EXPECT_EQ(PrepareSnapshot(false), DULSE_FILTER_FAILURE);
    EXPECT_EQ(context->state, 0);
    EXPECT_EQ(report(handle, 100), DULSE_BAD_PARAM);
    EXPECT_EQ(complete(handle, DULSE_FAILURE), DULSE_SUCCESS);

    // One thing at a time, and nothing holds up the end of the disk.
    filters->On("cache-29 snapshot", DULSE_ASYNC);
    EXPECT_EQ(PrepareSnapshot(true), DULSE_ASYNC);
    EXPECT_EQ(FiltLib_NotifyDiskGrow(context, 5000, nullptr, nullptr), DULSE_BUSY);
    EXPECT_EQ(outcome.count, 1);
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    EXPECT_EQ(outcome.count, 2);
    EXPECT_EQ(outcome.error, DISKLIB_CANCELLED);
    EXPECT_EQ(complete(handle, DULSE_FAILURE), DULSE_SUCCESS);
    EXPECT_EQ(report(handle, 50), DULSE_BAD_PARAM);
    RunPollLoop();
    EXPECT_EQ(outcome.count, 2);
}

// Answers race with the end of the disk.
TEST_F(NotificationTest, ADiskClosesWhileItsFiltersAnswer) {
    for (int i = 0; i < 30; i++) {
        ASSERT_EQ(Use("cache-29,dataProvider-29"), DULSE_SUCCESS);
        std::vector<std::thread> threads;
        std::atomic<int> delay = i * 20;
        filters->On("snapshot", [&](const TestFilterCall& call) {
            threads.emplace_back([&, complete = CompletionOf(call), handle = call.handle] {
                std::this_thread::sleep_for(std::chrono::microseconds(delay));
                complete(handle, DULSE_SUCCESS);
            });
            return DULSE_ASYNC;
        });
        outcome = {};
        EXPECT_EQ(PrepareSnapshot(true), DULSE_ASYNC);
        std::this_thread::sleep_for(std::chrono::microseconds(300));
        FiltLib_DestroyContext(std::exchange(context, nullptr));
        EXPECT_EQ(outcome.count, 1);
        for (std::thread& thread : threads) {
            thread.join();
        }
    }
}

// The kernel stuns filters when it likes, and must succeed.
TEST_F(NotificationTest, ADiskThatClosesLetsAStunEnd) {
    ASSERT_EQ(Use("cache-29,dataProvider-29"), DULSE_SUCCESS);
    FiltLib_DiskUnstun(context);
    std::atomic<bool> hasBegun = false;
    filters->On("dataProvider-29 stun", [&](const TestFilterCall&) {
        hasBegun = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return DULSE_SUCCESS;
    });
    std::thread kernel([stunned = context] {
        EXPECT_EQ(FiltLib_DiskStun(stunned, false, nullptr, nullptr, nullptr), DULSE_SUCCESS);
    });
    while (!hasBegun) {
        std::this_thread::yield();
    }
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    kernel.join();
}

// Their code may be gone, too.
TEST_F(NotificationTest, NoTimerOutlivesItsPlugin) {
    int runs = 0;
    FiltLibDiskFilter* runsFor = nullptr;
    Action count = [&] {
        runs++;
        runsFor = FiltLibTraceGetCurrentFilter();
    };
    filters->On("open", [&](const TestFilterCall&) {
        DULSE_PollHandle handle;
        return dulseTimerApiV1.Add(0, Act, &count, &handle);
    });
    ASSERT_EQ(Use("cache-29"), DULSE_SUCCESS);
    filters->On("open", DULSE_SUCCESS);
    FiltLibContext* other = nullptr;
    ASSERT_EQ(FiltLib_CreateContextFromFilters(disk, info, "cache-29", &other), DULSE_SUCCESS);
    RunPollLoop();
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(runsFor, context->filters[FILTLIB_DISK_FILTER_CLASS_CACHE]);
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    RunPollLoop();
    EXPECT_EQ(runs, 2);
    EXPECT_EQ(runsFor, nullptr);
    FiltLib_DestroyContext(other);
    RunPollLoop();
    EXPECT_EQ(runs, 2);
}

TEST_F(NotificationTest, ASnapshotTakesItsFiltersAlong) {
    filters->On("snapshot", [](const TestFilterCall& call) {
        const auto* params = call.Get<const DULSE_DiskSnapshotParams>();
        EXPECT_EQ(params->phase, DULSE_SNAPSHOT_TAKEN);
        EXPECT_EQ(params->type, 7);
        return DULSE_SUCCESS;
    });
    const char* list = "cache-29,spif:dataProvider-10";
    EXPECT_EQ(FiltLib_NotifySnapshot(disk, list, info, 8), DULSE_BAD_PARAM);
    EXPECT_EQ(FiltLib_NotifySnapshot(disk, "", info, 7), DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(), "");
    EXPECT_EQ(FiltLib_NotifySnapshot(disk, list, info, 7), DULSE_SUCCESS);
    EXPECT_EQ(Listed(), (std::set<std::string>{"cache-29", "spif:dataProvider-10"}));
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 open, dataProvider-10 open, dataProvider-10 snapshot, cache-29 snapshot, "
              "dataProvider-10 close, cache-29 close");
    EXPECT_EQ(FiltLib_NotifySnapshot(disk, "none", info, 7), DULSE_PLUGIN_ERROR);

    ASSERT_EQ(Use(list), DULSE_SUCCESS);
    filters->On("snapshot", DULSE_FAILURE);
    EXPECT_EQ(FiltLib_NotifySnapshotFailure(context), DULSE_SUCCESS);
    filters->On("collapse", DULSE_NO_IO);
    EXPECT_EQ(FiltLib_NotifyDiskCollapse(context), DULSE_NO_IO);
}

// Newer filters before the others, all of them once.
TEST_F(NotificationTest, ACloneTakesItsFiltersAlong) {
    filters->On("clone", [](const TestFilterCall& call) {
        EXPECT_EQ(call.Get<const DULSE_DiskCloneParams>()->phase, 1);
        return DULSE_SUCCESS;
    });
    EXPECT_EQ(FiltLib_NotifyDiskClone(disk, "cache-29,dataProvider-10", info, Progress::Report,
                                      &progress),
              DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 open, dataProvider-10 open, cache-29 clone, dataProvider-10 close, "
              "cache-29 close, cache-29 open, dataProvider-10 open, dataProvider-10 clone, "
              "dataProvider-10 close, cache-29 close");
    EXPECT_EQ(Listed(), (std::set<std::string>{"cache-29", "dataProvider-10"}));
    EXPECT_EQ(progress.percents, (std::vector<uint64_t>{25, 50}));
    filters->On("dataProvider-10 clone", DULSE_NO_SPACE);
    EXPECT_EQ(FiltLib_NotifyDiskClone(disk, "dataProvider-10", info, nullptr, nullptr),
              DULSE_NO_SPACE);
}

// --- Migration

std::vector<uint32_t> migrationPercents;
std::thread::id migrationThread;
uint32_t enoughMigration;

bool ReportMigration(uint32_t percent) {
    EXPECT_EQ(std::this_thread::get_id(), migrationThread);
    migrationPercents.push_back(percent);
    return percent < enoughMigration;
}

TEST_F(NotificationTest, MigrationWaitsForTheFilters) {
    migrationThread = std::this_thread::get_id();
    enoughMigration = UINT32_MAX;
    const FiltLibMigrationRequest request = {.type = 1,
                                             .destination = {1, 2, 3, 4, 5},
                                             .subtype = 4,
                                             .progress = ReportMigration,
                                             .storageChange = 1};
    EXPECT_EQ(FiltLib_MigrationPrepare(nullptr, &request), DULSE_SUCCESS);
    ASSERT_EQ(Use("cache-29,dataProvider-10"), DULSE_SUCCESS);
    filters->On("cache-29 migration", filters->Later(DULSE_SUCCESS));
    filters->On("dataProvider-10 migration", [&](const TestFilterCall& call) {
        const auto* params = call.Get<const DULSE_DiskMigrationParams>();
        EXPECT_EQ(params->event, 1);
        EXPECT_EQ(params->type, 2);
        EXPECT_EQ(params->destinationKind, 2);
        EXPECT_EQ(params->destination[3], 4);
        EXPECT_EQ(params->destination[4], 0);
        EXPECT_TRUE(FiltLib_MigrationStorageChange(context));
        return DULSE_SUCCESS;
    });
    EXPECT_EQ(FiltLib_MigrationPrepare(context, &request), DULSE_SUCCESS);
    EXPECT_EQ(migrationPercents.back(), 100);
    EXPECT_FALSE(FiltLib_MigrationStorageChange(context));

    filters->On("cache-29 migration", filters->Later(DULSE_NO_CONNECTION));
    EXPECT_EQ(FiltLib_MigrationPrepare(context, &request), DULSE_NO_CONNECTION);

    // The caller gives up after the first filter.
    filters->TakeCalls();
    enoughMigration = 50;
    EXPECT_EQ(FiltLib_MigrationPrepare(context, &request), DULSE_FILTER_FAILURE);
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-10 migration");

    filters->On("cache-29 migration", DULSE_FAILURE);
    filters->On("dataProvider-10 migration", [](const TestFilterCall& call) {
        EXPECT_EQ(call.Get<const DULSE_DiskMigrationParams>()->event, 2);
        return DULSE_FAILURE;
    });
    FiltLib_MigrationFailure(context);
}

}  // namespace
