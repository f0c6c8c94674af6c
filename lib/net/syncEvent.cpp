#include "net/syncEvent.h"

#include <poll.h>

#include <atomic>
#include <cerrno>

#include "platform/log.h"
#include "system/utilSleep.h"
#include "thread/wakeFdInt.h"

namespace {

constexpr int microsecondsInMillisecond = 1000;

WakeFd DescriptorsOf(const SyncEvent* event) {
    return {event->readDescriptor, event->writeDescriptor};
}

// Whether there was a signal, in whose place is now the new state.
bool Exchange(SyncEvent* event, bool signaled) {
    return std::atomic_ref(event->signaled).exchange(signaled) != 0;
}

// Returns when it may be worth trying again.
void WaitForDescriptor(const SyncEvent* event) {
    struct pollfd descriptor = {event->readDescriptor, POLLIN, 0};
    int attempts = 0;
    int status;
    while ((status = poll(&descriptor, 1, -1)) < 0) {
        if (errno == EINTR) {
            continue;
        }
        if (errno != EAGAIN) {
            Log("%s. Hit an error. status = %d, errno = %d\n", "SyncEvent_Wait", status, errno);
            Util_Usleep(10 * microsecondsInMillisecond);
        } else if (++attempts > 5) {
            return;
        } else {
            Util_Usleep(microsecondsInMillisecond);
        }
    }
}

}  // namespace

bool SyncEvent_Init(SyncEvent* event) {
    *event = {};
    WakeFd fd;
    if (!fd.Open()) {
        return false;
    }
    *event = {1, 0, fd.wait, fd.signal};
    return true;
}

void SyncEvent_Destroy(SyncEvent* event) {
    if (event == nullptr || event->initialized == 0) {
        return;
    }
    DescriptorsOf(event).Close();
    *event = {0, 0, -1, -1};
}

void SyncEvent_Signal(SyncEvent* event) {
    if (!Exchange(event, true)) {
        DescriptorsOf(event).Signal();
    }
}

bool SyncEvent_TryWait(SyncEvent* event) {
    DescriptorsOf(event).Take();
    return Exchange(event, false);
}

bool SyncEvent_Wait(SyncEvent* event) {
    while (!SyncEvent_TryWait(event)) {
        WaitForDescriptor(event);
    }
    return true;
}

int SyncEvent_GetHandle(const SyncEvent* event) {
    return event->readDescriptor;
}
