/*
 * Starts a thread for the poll loop and then the worker pool, takes the thread down again if the
 * pool fails, and stops all of it in HostRuntime_Stop.
 */
#include "platform/hostRuntime.h"

#include "io/genericAIOMgr.h"
#include "io/kernelAIOMgr.h"
#include "thread/poll.h"
#include "thread/vThread.h"
#include "thread/worker.h"

namespace {

constexpr uint32_t pollClass = 0;  // all that the library itself registers is in it

bool stopping;
VThreadID pollThread;

void* RunPollLoop(void*) {
    Poll_Loop(true, &stopping, pollClass);
    return nullptr;
}

void StopPollThread() {
    // Set before the notification, so that the loop, once woken, finds it true.
    __atomic_store_n(&stopping, true, __ATOMIC_RELEASE);
    Poll_NotifyChange(1 << pollClass);
    VThread_DestroyThread(pollThread);
}

}  // namespace

bool HostRuntime_Start(void) {
    VThread_Init("host");
    Poll_InitDefault();
    // An earlier stop left it true, which would end the new loop at once.
    stopping = false;
    if (!VThread_CreateThread(RunPollLoop, nullptr, "poll", &pollThread)) {
        Poll_Exit();
        return false;
    }
    if (!Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr)) {
        StopPollThread();
        Poll_Exit();
        return false;
    }
    return true;
}

void HostRuntime_Stop(void) {
    StopPollThread();
    // What is still to be completed runs here.
    AIOGeneric_Exit();
    AioKernel_PowerOff();
    Worker_Exit();
    Poll_Exit();
}
