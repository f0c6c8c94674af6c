#include "plox/ploxLibTask.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "plox/ploxFixture.h"
#include "plox/ploxLibDaemon.h"
#include "plox/ploxLibMigration.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTimeInt.h"
#include "thread/poll.h"
#include "thread/worker.h"

namespace {

using TaskInfo = Ploxd__Proto__PloxTaskInfo;

// What the daemon says of a task. The estimate and the time of the next question are left out at 0.
struct Told {
    Ploxd__Proto__PloxTaskInfo__PloxTaskState state;
    int32_t progress = 0;
    int64_t nextPollMs = 1;
    int64_t estimatedSeconds = 0;
    bool isCancelled = false;
    const PloxFaultType* fault = nullptr;
};

constexpr auto success = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Success;
constexpr auto running = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Running;
constexpr auto failed = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Error;

class PloxTaskTest : public PloxTest {
protected:
    void Tell(uint32_t function, const Told& told, uint32_t times = 1) {
        auto info = PloxMessage(ploxd__proto__plox_task_info__init);
        auto fault = PloxMessage(ploxd__proto__storage_fault__init);
        info.op_type = PLOXD__PROTO__PLOX_TASK_OP_TYPE__TaskResize;
        info.task_id = PloxText("task");
        info.array_id = PloxText("array");
        info.task_state = told.state;
        info.progress = told.progress;
        info.has_next_poll_ms = told.nextPollMs != 0;
        info.next_poll_ms = told.nextPollMs;
        info.estimated_secs = told.estimatedSeconds;
        info.task_start_time_ms = PloxLibGetCurrentMS();
        info.cancelled = told.isCancelled;
        if (told.fault != nullptr) {
            fault.error_type = *told.fault;
            info.fault = &fault;
        }
        auto response = PloxMessage(ploxd__proto__task_response__init);
        response.task_info = &info;
        daemon.Reply(function, response, times);
    }
    void TellUpdate(const Told& told, uint32_t times = 1) {
        Tell(PLOX_FUNCTION(GetTaskUpdate), told, times);
    }
    PloxLibError Resize() {
        return PloxLib_ResizePlox(container, volumeA, 2, &params);
    }
    size_t CountRequests(uint32_t function) const {
        const std::vector<PloxdRequest> requests = daemon.TakeRequests();
        return static_cast<size_t>(
            std::count_if(requests.begin(), requests.end(),
                          [&](const PloxdRequest& r) { return r.function == function; }));
    }

    PloxLibTaskParams params = {.maxPollMs = 5000};
};

TEST_F(PloxTaskTest, EndsWithWhatTheDaemonSays) {
    constexpr PloxFaultType none = PLOX_FAULT(SUCCESS);
    constexpr PloxFaultType exists = PLOX_FAULT(EXISTS);
    const struct {
        Told told;
        PloxLibError result;
    } cases[] = {
        {{.state = success}, PLOXLIB_SUCCESS},
        {{.state = failed, .fault = &exists}, PLOXLIB_EXISTS},
        // A task that failed for no reason has failed all the same.
        {{.state = failed}, PLOXLIB_STORAGE_FAULT},
        {{.state = failed, .fault = &none}, PLOXLIB_STORAGE_FAULT},
        {{.state = static_cast<Ploxd__Proto__PloxTaskInfo__PloxTaskState>(9)},
         PLOXLIB_STORAGE_FAULT},
    };
    for (const auto& c : cases) {
        Tell(PLOX_FUNCTION(ResizeVirtualVolume), c.told);
        EXPECT_EQ(Resize(), c.result);
        EXPECT_EQ(params.pollCount, 0u);
        Tell(PLOX_FUNCTION(ResizeVirtualVolume), {.state = running});
        TellUpdate(c.told);
        EXPECT_EQ(Resize(), c.result);
        EXPECT_EQ(params.pollCount, 1u);
        EXPECT_EQ(params.lastProgress, 100u);
    }
    daemon.Refuse(PLOX_FUNCTION(ResizeVirtualVolume), none);
    EXPECT_EQ(Resize(), PLOXLIB_STORAGE_FAULT);
    daemon.Behave({.function = PLOX_FUNCTION(ResizeVirtualVolume),
                   .times = 1,
                   .reaction = PloxdReaction::Reply});
    EXPECT_EQ(Resize(), PLOXLIB_BAD_RESPONSE);
}

TEST_F(PloxTaskTest, AsksWhenSomethingMayHaveChanged) {
    const struct {
        int64_t nextPollMs;
        int64_t estimatedSeconds;
        uint32_t maxPollMs;
        uint32_t expected;
    } cases[] = {
        {30000, 0, 5000, 5000},  // never later than that
        {0, 0, 5000, 125},       // nor without a pause
        {400, 0, 50, 50},
        {400, -1, 5000, 125},      // it should have ended
        {1000, 3600, 5000, 5000},  // it is far from its end
        {1000, INT64_MAX, 5000, 5000},
        {INT64_MAX, 0, UINT32_MAX, 5000},
    };
    for (const auto& c : cases) {
        params.maxPollMs = c.maxPollMs;
        Tell(
            PLOX_FUNCTION(ResizeVirtualVolume),
            {.state = success, .nextPollMs = c.nextPollMs, .estimatedSeconds = c.estimatedSeconds});
        EXPECT_EQ(Resize(), PLOXLIB_SUCCESS);
        EXPECT_EQ(params.nextPollMs, c.expected) << c.nextPollMs << " " << c.estimatedSeconds;
    }
    Tell(PLOX_FUNCTION(ResizeVirtualVolume),
         {.state = success, .nextPollMs = 4900, .estimatedSeconds = 4});
    EXPECT_EQ(Resize(), PLOXLIB_SUCCESS);
    EXPECT_NEAR(params.nextPollMs, 3800, 200);  // when it should end
}

std::vector<uint32_t> seen;

TEST_F(PloxTaskTest, ProgressNeverGoesBack) {
    seen.clear();
    params.progress = [](PloxLibTaskParams* task) {
        seen.push_back(task->lastProgress);
        return true;
    };
    Tell(PLOX_FUNCTION(ResizeVirtualVolume), {.state = running});
    for (const int32_t progress : {40, 30, 101, 60}) {
        TellUpdate({.state = running, .progress = progress});
    }
    TellUpdate({.state = success});
    EXPECT_EQ(Resize(), PLOXLIB_SUCCESS);
    EXPECT_EQ(seen, (std::vector<uint32_t>{40, 40, 60, 100}));
    EXPECT_TRUE(log.has("Task progress went backwards (40 -> 30), fixing!"));
}

TEST_F(PloxTaskTest, CallersCanCancel) {
    params.progress = [](PloxLibTaskParams*) { return false; };
    Tell(PLOX_FUNCTION(ResizeVirtualVolume), {.state = running});
    TellUpdate({.state = running}, 2);
    TellUpdate({.state = running, .isCancelled = true});
    EXPECT_EQ(Resize(), PLOXLIB_CANCELED);
    EXPECT_EQ(CountRequests(PLOX_FUNCTION(CancelTask)), 1u);

    // What can't be cancelled any more is followed to its end.
    daemon.Refuse(PLOX_FUNCTION(CancelTask), PLOX_FAULT(NOT_CANCELLABLE));
    Tell(PLOX_FUNCTION(ResizeVirtualVolume), {.state = running});
    TellUpdate({.state = running});
    TellUpdate({.state = success});
    EXPECT_EQ(Resize(), PLOXLIB_SUCCESS);
}

TEST_F(PloxTaskTest, AForgottenTaskIsNotFound) {
    Tell(PLOX_FUNCTION(ResizeVirtualVolume), {.state = running});
    daemon.Refuse(PLOX_FUNCTION(GetTaskUpdate), PLOX_FAULT(NOT_FOUND));
    EXPECT_EQ(Resize(), PLOXLIB_NOT_FOUND);
}

TEST_F(PloxTaskTest, ABusyDaemonDoesNotEndATask) {
    setenv("PLOXLIB_IPC_RECV_TIMEOUT_SECS", "1", 1);
    PloxLib_IpcInit();
    Tell(PLOX_FUNCTION(ResizeVirtualVolume), {.state = running});
    daemon.Behave({.function = PLOX_FUNCTION(GetTaskUpdate),
                   .times = 1,
                   .reaction = PloxdReaction::Normal,
                   .delayMs = 1500});
    TellUpdate({.state = success});
    EXPECT_EQ(Resize(), PLOXLIB_SUCCESS);
    EXPECT_TRUE(log.has("timed out, faking status quo!"));
    setenv("PLOXLIB_IPC_RECV_TIMEOUT_SECS", "200", 1);
    PloxLib_IpcInit();
}

TEST_F(PloxTaskTest, SnapshotsAndChangesOfBindingHaveResults) {
    const std::string id = Create("disk", 3);
    EXPECT_EQ(PloxLib_PrepareToSnapshotPlox(container, id.c_str(), "gold", &params, false),
              PLOXLIB_SUCCESS);
    const Owned<char> snapshot(params.newId);
    EXPECT_STREQ(params.parentInfo->uuid, id.c_str());
    EXPECT_EQ(params.parentStats->logicalMB, 3);
    PloxLib_FreePloxInfo(params.parentInfo);
    PloxLib_FreePloxSpaceStatsInfo(params.parentStats);

    const char* ids[] = {id.c_str(), volumeA};
    EXPECT_EQ(PloxLib_PrepareForBindingChange(container, ids, 2, "host", &params), PLOXLIB_SUCCESS);
    ASSERT_EQ(params.batch.count, 2);
    EXPECT_EQ(params.batch.codes[0], PLOXLIB_SUCCESS);
    EXPECT_EQ(params.batch.codes[1], PLOXLIB_NOT_FOUND);
    free(params.batch.codes);
    EXPECT_EQ(PloxLib_ActivateProvider("array", "provider", nullptr, &params), PLOXLIB_SUCCESS);
}

// Tasks on the worker pool, with a poll loop that runs on a thread of its own.
class PloxAsyncTaskTest : public PloxTaskTest {
protected:
    PloxAsyncTaskTest() {
        Poll_InitDefault();
        EXPECT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
        mLoop = std::thread([this] {
            while (!mIsEnding) {
                Poll_LoopTimeout(false, nullptr, 0, 10000);
            }
        });
        EXPECT_TRUE(PloxLib_InitAsync());
        EXPECT_TRUE(PloxLib_InitAsync());
        ended = 0;
    }
    ~PloxAsyncTaskTest() override {
        mIsEnding = true;
        mLoop.join();
        Worker_Exit();
        Poll_Exit();
    }

    static void Wait(int count) {
        for (int i = 0; i < 20000 && ended < count; i++) {
            usleep(1000);
        }
        ASSERT_EQ(ended, count);
    }
    // Tasks that wait for their next question.
    int CountTimers() const {
        int count = 0;
        for (const std::string& entry : log.entries()) {
            count += entry.find("Successfully queued update callback") != std::string::npos;
        }
        return count;
    }
    static void CountEnd(PloxLibTaskParams*) {
        ended++;
    }

    static inline std::atomic<int> ended;

private:
    std::atomic<bool> mIsEnding = false;
    std::thread mLoop;
};

TEST_F(PloxAsyncTaskTest, ManyTasksCompleteOnThePollLoop) {
    daemon.PlanTasks({.questions = 3, .nextPollMs = 5});
    constexpr int count = 20;
    std::vector<PloxLibTaskParams> tasks(count);
    const OwnedDDB metadata(DDBCreate());
    for (int i = 0; i < count; i++) {
        tasks[i] = {.maxPollMs = 20, .completion = CountEnd};
        DDBSet(metadata.get(), "ZDR_PloxName", "disk %d", i);
        EXPECT_EQ(PloxLib_CreatePlox(container, 1, "Data", nullptr, metadata.get(), &tasks[i]),
                  PLOXLIB_TASK);
    }
    Wait(count);
    for (const PloxLibTaskParams& task : tasks) {
        EXPECT_EQ(task.result, PLOXLIB_SUCCESS);
        EXPECT_EQ(task.pollCount, 3u);
        const Owned<char> id(task.newId);
        EXPECT_TRUE(PloxLib_ConvertUUIDStrToBin(id.get(), nullptr));
    }
    EXPECT_TRUE(PloxLib_ExitAsync());
    EXPECT_TRUE(PloxLib_ExitAsync());  // which is one too many, and says so
    params.completion = CountEnd;
    EXPECT_EQ(Resize(), PLOXLIB_RUNTIME);
}

// Whoever ends the asynchronous mode gets it ended, whatever its tasks and the daemon are doing.
TEST_F(PloxAsyncTaskTest, TheEndWaitsForNoTimerAndNoDaemon) {
    const std::string id = Create("disk");
    for (const bool isDaemonAlive : {true, false}) {
        PloxLib_InitAsync();
        ended = 0;
        daemon.PlanTasks({.questions = 1000, .nextPollMs = 5000});
        log.clear();
        std::vector<PloxLibTaskParams> tasks(3);
        for (PloxLibTaskParams& task : tasks) {
            task = {.maxPollMs = 5000, .completion = CountEnd};
            EXPECT_EQ(PloxLib_ResizePlox(container, id.c_str(), 2, &task), PLOXLIB_TASK);
        }
        while (CountTimers() < 3) {
            usleep(1000);
        }
        if (isDaemonAlive) {
            daemon.PlanTasks({.questions = 1000, .nextPollMs = 10});
        } else {
            daemon.Kill();
        }
        EXPECT_TRUE(PloxLib_ExitAsync());
        Wait(3);
        for (const PloxLibTaskParams& task : tasks) {
            EXPECT_EQ(task.result, isDaemonAlive ? PLOXLIB_CANCELED : PLOXLIB_TRANSPORT);
        }
    }
}

}  // namespace
