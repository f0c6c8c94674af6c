// How an event goes through the filters of a disk: one after the other is called, and each answers
// at once or, where it may, later and from any thread.
//
//     auto notification = FiltLibNotification::Begin(context, {.kind = FILTLIB_STATE_GROW, ...});
//     const auto* params = notification->Keep(DULSE_DiskGrowParams{...});
//     for (...) {
//         notification->Invoke(filter, filter->ops.grow, params);
//     }
//     return FiltLibNotification::End(std::move(notification));
//
// What filters call later names only the filter, which may be gone by then: it is looked up among
// the events that are under way, and does nothing when it isn't awaited.
#pragma once

#include <any>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>

#include "filter/filtLibInt.h"

struct FiltLibNotificationParams {
    FiltLibStateFlags kind;
    // All may be NULL. The progress counts 100 for each participant.
    DiskLibProgressFunc progress = nullptr;
    void* progressData = nullptr;
    // With a completion function the outcome goes there, on the poll loop, and End answers
    // DULSE_ASYNC.
    FiltLibCompletionFunc completion = nullptr;
    void* completionData = nullptr;
    bool waitsForFilters = false;  // End does, so that they may defer their answers to it
    uint32_t numParticipants = 0;  // 0: all filters
    // Where the event is one of several steps of a longer one: what was done before, and what there
    // is to do in all. 0: only this.
    uint64_t progressBefore = 0;
    uint64_t progressTotal = 0;
    DulseStatus success = DULSE_SUCCESS;  // what the completion function gets if all went well
    // Called for each filter that has answered, one at a time and on any thread. Messages go to the
    // completion function.
    std::function<void(FiltLibDiskFilter* filter, DulseStatus status, MsgList** messages)> answered;
};

class FiltLibNotification {
public:
    // NULL while another event goes through the disk's filters; stuns come between all others.
    static std::unique_ptr<FiltLibNotification> Begin(FiltLibContext* context,
                                                      FiltLibNotificationParams params);
    // The first failure, unless there is a completion function. `awake` is called on this thread
    // after each Wake.
    static DulseStatus End(std::unique_ptr<FiltLibNotification> notification,
                           const std::function<void()>& awake = {});
    ~FiltLibNotification();

    // A record for the filters, which they may read until they have answered.
    template <typename Record>
    const Record* Keep(const Record& record) {
        return &mRecord.emplace<Record>(record);
    }

    // Calls the filter's operation; a filter without it has nothing against the event. The result
    // is the filter's, DULSE_ASYNC when it answers later.
    template <typename Argument>
    DulseStatus Invoke(FiltLibDiskFilter* filter,
                       DulseStatus (*operation)(FiltLibDiskFilter*, Argument),
                       std::type_identity_t<Argument> argument) {
        Await(filter);
        return Answered(filter, operation != nullptr ? operation(filter, argument) : DULSE_SUCCESS);
    }

    bool Report();  // the progress; FALSE when the caller wants to stop
    void Wake();    // the thread that waits in End

    // For the filters. Those of a stun have a function of their own.
    static DulseStatus Complete(FiltLibDiskFilter* filter, DulseStatus status);
    static DulseStatus Progress(FiltLibDiskFilter* filter, uint32_t percent);
    static DulseStatus StunProgress(FiltLibDiskFilter* filter, uint32_t percent);

    // For a disk that is being closed: waits only for filters that answer at once, as in a stun.
    static void CancelAll(FiltLibContext* context);

private:
    FiltLibNotification(FiltLibContext* context, FiltLibNotificationParams params);
    static FiltLibNotification* Find(const FiltLibDiskFilter* filter, bool isStun);
    static DulseStatus ReportOf(FiltLibDiskFilter* filter, uint32_t percent, bool isStun);
    static void Finish(void* notification);
    bool IsStun() const;
    bool IsDeferrable() const;
    void Await(FiltLibDiskFilter* filter);
    DulseStatus Answered(FiltLibDiskFilter* filter, DulseStatus status);
    void Settle(FiltLibDiskFilter* filter, DulseStatus status);
    void Release(DulseStatus status);

    FiltLibContext* const mContext;
    const FiltLibNotificationParams mParams;
    std::any mRecord;
    MsgList* mMessages = nullptr;
    std::mutex mAnswering;
    std::atomic<bool> mIsReporting = false;
    // The rest is used under the lock of all notifications.
    std::array<FiltLibDiskFilter*, filtLibNumClasses> mAwaited = {};
    std::array<uint32_t, filtLibNumClasses> mPercent = {};
    uint32_t mHolds = 1;  // of the caller until End, of those awaited and of calls under way
    DulseStatus mStatus = DULSE_SUCCESS;
    bool mIsWoken = false;
    std::condition_variable mChanged;
};

// For what ends before it has begun: the status, which with a completion function goes there.
DulseStatus FiltLibRefuse(FiltLibCompletionFunc completion, void* completionData,
                          DulseStatus status);
