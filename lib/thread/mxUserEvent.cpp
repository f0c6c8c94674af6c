// Events: a flag that can be polled.
#include <errno.h>
#include <poll.h>

#include "base/verify.h"
#include "thread/mxUserInt.h"
#include "thread/wakeFdInt.h"

struct MXUserEvent : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;

    // A wait consumes what it read from the descriptor. The flag only spares further signals the
    // way through the kernel: trusted alone, it would let a waiter destroy the event, and somebody
    // open a file by the same number, before the signalling thread writes to it.
    std::atomic<uint32_t> signalled = 0;
    WakeFd fd;
};

namespace {

void DumpEvent(const MXUserLockHeader* header) {
    const auto* event = static_cast<const MXUserEvent*>(header);
    event->DumpCommon("MXUserDumpEvent", "Event");
    Warning("\tstate %u\n", event->signalled.load());
    Warning("\twaitHandle %u\n", event->fd.wait);
    Warning("\tsignalHandle %u\n", event->fd.signal);
}

void CheckResult(const MXUserEvent* event, const char* function, bool succeeded) {
    if (!succeeded && errno != EAGAIN) {
        MXUserDumpAndPanic(event, "%s: Internal error (%d)\n", function, errno);
    }
}

}  // namespace

MXUserEvent* MXUser_CreateEvent(const char* name, MX_Rank rank) {
    auto* event = new MXUserEvent(name, "Event", __builtin_return_address(0), MXUserKind::event,
                                  rank, DumpEvent);
    VERIFY(event->fd.Open());
    MXUserAddToList(event);
    return event;
}

void MXUser_DestroyEvent(MXUserEvent* event) {
    if (event != nullptr) {
        MXUserRemoveFromList(event);
        event->fd.Close();
        delete event;
    }
}

void MXUser_SignalEvent(MXUserEvent* event) {
    if (event->signalled.exchange(1) == 0) {
        CheckResult(event, "MXUser_SignalEvent", event->fd.Signal());
    }
}

bool MXUser_TryWaitEvent(MXUserEvent* event) {
    const bool taken = event->fd.Take();
    CheckResult(event, "MXUser_TryWaitEvent", taken);
    if (taken) {
        event->signalled.exchange(0);  // also for what threads wrote whose signals were spared
    }
    return taken;
}

void MXUser_WaitEvent(MXUserEvent* event) {
    while (!MXUser_TryWaitEvent(event)) {
        pollfd handle = {event->fd.wait, POLLIN, 0};
        CheckResult(event, "MXUser_WaitEvent", poll(&handle, 1, -1) != -1 || errno == EINTR);
    }
}

int MXUser_GetHandleForEvent(const MXUserEvent* event) {
    return event->fd.wait;
}

MXUserEvent* MXUser_CreateSingletonEvent(std::atomic<MXUserEvent*>* storage, const char* name,
                                         MX_Rank rank) {
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateEvent(name, rank); }, MXUser_DestroyEvent);
}
