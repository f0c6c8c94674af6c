// What is told to all filters of a disk, on the kernel's behalf or the host's.
#include "base/verify.h"
#include "filter/filterIOInt.h"
#include "filter/notificationInt.h"
#include "system/msgList.h"

namespace {

// Tells the filters one after another in the order of their classes and stops at the first that
// fails; those behind it aren't told. The result comes from ending the notification, which happens
// in either case.
DulseStatus Stun(FiltLibContext* context, bool failureAllowed, DiskLibProgressFunc progress,
                 void* progressData, MsgList** messages) {
    auto notification = FiltLibNotification::Begin(
        context, {.kind = FILTLIB_STATE_STUN, .progress = progress, .progressData = progressData});
    // The filters get StunProgress and not the caller's function, or NULL when the caller has
    // none.
    const auto* params = notification->Keep(DULSE_DiskStunParams{
        .failureAllowed = failureAllowed,
        .progress = progress != nullptr ? FiltLibNotification::StunProgress : nullptr});
    for (FiltLibDiskFilter* filter : context->filters) {
        const DulseStatus status = filter != nullptr
                                       ? notification->Invoke(filter, filter->ops.stun, params)
                                       : DULSE_SUCCESS;
        if (status != DULSE_SUCCESS) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.iofilter.stun.error)Failed to stun IO Filter %s: %s.",
                           filter->name, FiltLib_ErrorToString(status));
            break;
        }
    }
    return FiltLibNotification::End(std::move(notification));
}

}  // namespace

// Stuns nest: only the call that raises the count from 0 tells the filters. The count stays raised
// even after a failure, so each call wants its FiltLib_DiskUnstun.
DulseStatus FiltLib_DiskStun(FiltLibContext* context, bool failureAllowed,
                             DiskLibProgressFunc progress, void* progressData, MsgList** messages) {
    if (context == nullptr || context->stunCount.fetch_add(1) > 0) {
        return DULSE_SUCCESS;
    }
    const DulseStatus status = Stun(context, failureAllowed, progress, progressData, messages);
    VERIFY(status == DULSE_SUCCESS || failureAllowed);  // who asked goes on in any case
    return status;
}

// Takes one from the count but not below 0, so an unstun without a stun does nothing.
void FiltLib_DiskUnstun(FiltLibContext* context) {
    int32_t count = context != nullptr ? context->stunCount.load() : 0;
    // A failed exchange loads count anew; after success it still holds the value from before. With
    // two stuns, the first call sees 2 and returns, the second sees 1 and tells the filters.
    while (count > 0 && !context->stunCount.compare_exchange_weak(count, count - 1)) {
    }
    if (count != 1) {
        return;
    }
    for (uint32_t i = filtLibNumClasses - 1; i > 0; i--) {
        FiltLibDiskFilter* filter = context->filters[i];
        if (filter != nullptr && filter->ops.unstun != nullptr) {
            filter->ops.unstun(filter);
        }
    }
}

// A glance only: the relaxed load orders no other memory, and its answer may be out of date at
// once.
bool FiltLib_FiltersStunned(const FiltLibContext* context) {
    return context != nullptr && context->stunCount.load(std::memory_order_relaxed) > 0;
}

void FiltLibDiskIOResetIOs(FiltLibContext* context, uint64_t argument) {
    for (FiltLibDiskFilter* filter : context->filters) {
        if (filter != nullptr && filter->ops.iosReset != nullptr) {
            filter->ops.iosReset(filter, argument);
        }
    }
}

// Who agreed before another one refused hears of that.
DulseStatus FiltLibDiskDeleteBlocksPrepare(FiltLibContext* context, uint64_t argument) {
    for (uint32_t i = 1; i < filtLibNumClasses; i++) {
        FiltLibDiskFilter* filter = context->filters[i];
        const DulseStatus status = filter != nullptr && filter->ops.deleteBlocksPrepare != nullptr
                                       ? filter->ops.deleteBlocksPrepare(filter, argument)
                                       : DULSE_SUCCESS;
        if (status == DULSE_SUCCESS) {
            continue;
        }
        // The decrement comes first, so the filter that refused isn't told itself. If class 3
        // refuses, 2 and then 1 get its status.
        while (--i > 0) {
            filter = context->filters[i];
            if (filter != nullptr && filter->ops.deletedBlocks != nullptr) {
                filter->ops.deletedBlocks(filter, argument, status);
            }
        }
        return status;
    }
    return DULSE_SUCCESS;
}

// Goes from the highest class down, against the order of FiltLibDiskDeleteBlocksPrepare.
void FiltLibDiskDeletedBlocks(FiltLibContext* context, uint64_t argument, DulseStatus status) {
    for (uint32_t i = filtLibNumClasses - 1; i > 0; i--) {
        FiltLibDiskFilter* filter = context->filters[i];
        if (filter != nullptr && filter->ops.deletedBlocks != nullptr) {
            filter->ops.deletedBlocks(filter, argument, status);
        }
    }
}

// The presence of such a filter is enough; neither is asked.
DulseStatus FiltLibDiskGetLogicalSpanSupported(const FiltLibContext* context) {
    const bool refuses = context->filters[FILTLIB_DISK_FILTER_CLASS_REPLICATION] != nullptr ||
                         context->filters[FILTLIB_DISK_FILTER_CLASS_CACHE] != nullptr;
    return refuses ? DULSE_NOT_SUPPORTED : DULSE_SUCCESS;
}
