// The front of the poll loop: passes every call on to the installed implementation.
#include "thread/poll.h"

#include <atomic>

#include "thread/pollInt.h"

namespace {

// Keeps one atomic pointer to a table of functions, through which the forwarding functions jump.
// Initialization sets the pointer and runs the table's Init; Poll_Exit runs its Exit and clears
// the pointer. Outside that span only Poll_IsInitialized and Poll_Exit may be called, as the
// others need a table. The Poll_CB_ helpers fill in class and flags and go through the general
// functions.
std::atomic<const PollImpl*> installed;

const PollImpl* Installed() {
    // Pairs with the store in Poll_InitWithImpl: a thread that sees the pointer also sees what was
    // written to the table before.
    return installed.load(std::memory_order_acquire);
}

constexpr PollClassSet classZero = 0x1;
constexpr uint32_t keptFlag = 0x2;  // for other implementations

// Registration and removal both build their flags here, because a removal must repeat them
// exactly. A periodic timer gets 0x3, one that runs once 0x2; with PollFlagRead added, devices get
// 0x7 and 0x6.
uint32_t CommonFlags(bool periodic) {
    return keptFlag | (periodic ? PollFlagPeriodic : 0);
}

}  // namespace

void Poll_InitWithImpl(const PollImpl* implementation) {
    // Set before Init runs, so other threads must not call in until this function returns.
    installed = implementation;
    implementation->Init();
}

void Poll_InitDefault(void) {
    // Options come first, since the default Init copies them. The empty ones replace what an
    // earlier Poll_InitDefaultEx left.
    PollDefaultSetOptions({});
    Poll_InitWithImpl(&gPollDefaultImpl);
}

void Poll_InitDefaultEx(const PollOptions* options) {
    PollDefaultSetOptions(*options);
    Poll_InitWithImpl(&gPollDefaultImpl);
}

bool Poll_IsInitialized(void) {
    return Installed() != nullptr;
}

void Poll_Exit(void) {
    if (const PollImpl* implementation = Installed()) {
        implementation->Exit();
        // Makes Poll_IsInitialized answer FALSE again and a second Poll_Exit do nothing.
        installed = nullptr;
    }
}

void Poll_Loop(bool loop, bool* exitFlag, uint32_t pollClass) {
    Poll_LoopTimeout(loop, exitFlag, pollClass, 1000000);
}

void Poll_LoopTimeout(bool loop, bool* exitFlag, uint32_t pollClass, int32_t timeoutUs) {
    Installed()->LoopTimeout(loop, exitFlag, pollClass, timeoutUs);
}

uint32_t Poll_Callback(PollClassSet classes, uint32_t flags, PollerFunction callback,
                       void* clientData, PollEventType type, int64_t info, MXUserRecLock* lock) {
    return Installed()->Callback(classes, flags, callback, clientData, type, info, lock);
}

bool Poll_CallbackRemove(PollClassSet classes, uint32_t flags, PollerFunction callback,
                         void* clientData, PollEventType type) {
    return Installed()->CallbackRemove(classes, flags, callback, clientData, type);
}

bool Poll_CallbackRemoveOneByCB(PollClassSet classes, uint32_t flags, PollerFunction callback,
                                PollEventType type, void** clientData) {
    return Installed()->CallbackRemoveOneByCB(classes, flags, callback, type, clientData);
}

bool Poll_LockingEnabled(void) {
    return Installed()->LockingEnabled();
}

void Poll_NotifyChange(PollClassSet classes) {
    Installed()->NotifyChange(classes);
}

uint32_t Poll_CB_Device(PollerFunction callback, void* clientData, int descriptor, bool periodic) {
    return Poll_Callback(classZero, CommonFlags(periodic) | PollFlagRead, callback, clientData,
                         PollEventDevice, descriptor, nullptr);
}

// `periodic` must be the same as at registration, or the flags differ and nothing is found. The
// descriptor is not part of the match.
bool Poll_CB_DeviceRemove(PollerFunction callback, void* clientData, bool periodic) {
    return Poll_CallbackRemove(classZero, CommonFlags(periodic) | PollFlagRead, callback,
                               clientData, PollEventDevice);
}

uint32_t Poll_CB_RTime(PollerFunction callback, void* clientData, int64_t delayUs, bool periodic,
                       MXUserRecLock* lock) {
    return Poll_Callback(classZero, CommonFlags(periodic), callback, clientData, PollEventTimer,
                         delayUs, lock);
}

bool Poll_CB_RTimeRemove(PollerFunction callback, void* clientData, bool periodic) {
    return Poll_CallbackRemove(classZero, CommonFlags(periodic), callback, clientData,
                               PollEventTimer);
}
