// The poll loop: callbacks for later, for descriptors that become ready and for every turn.
//
// The library has no thread for this. The host installs an implementation, normally with
// Poll_InitDefault, before anything here is used, and runs Poll_Loop on threads of its own, for one
// class each. Callbacks run on those threads. Any thread may register and remove callbacks, also
// from inside one.
//
// Removing a callback doesn't wait for one that is already running.
#pragma once

#include <cstdint>

struct MXUserRecLock;

typedef uint32_t PollClassSet;  // bit c stands for class c, from 0 to 5

enum PollEventType : uint32_t {
    PollEventTimer = 1,     // info: the delay in microseconds
    PollEventDevice = 2,    // info: a descriptor, which stays open until the callback is removed
    PollEventMainLoop = 3,  // on every turn; info: 0, or what it is to come behind earlier ones
};

// Other bits have no effect, but a removal must repeat them.
constexpr uint32_t PollFlagPeriodic = 0x1;  // stays after it ran; else it runs once
constexpr uint32_t PollFlagRead = 0x4;
constexpr uint32_t PollFlagWrite = 0x8;
constexpr uint32_t PollFlagQuietInvalidFd = 0x100;  // no log line when the descriptor is invalid

// What a registration answers.
constexpr uint32_t POLL_REGISTERED = 0;
constexpr uint32_t POLL_LIMIT_REACHED = 3;  // nothing was registered

extern "C" {

typedef void (*PollerFunction)(void* clientData);
// Calls the callback on its behalf.
typedef void (*PollerWrapper)(PollerFunction callback, void* clientData, void* wrapperData);

struct PollOptions {
    void* unused1[2];
    PollerWrapper wrapper;  // NULL: callbacks are called directly
    void* wrapperData;
    void* unused2[2];
};

struct PollImpl {
    void (*Init)(void);
    void (*Exit)(void);
    void (*LoopTimeout)(bool loop, bool* exitFlag, uint32_t pollClass, int32_t timeoutUs);
    uint32_t (*Callback)(PollClassSet classes, uint32_t flags, PollerFunction callback,
                         void* clientData, PollEventType type, int64_t info, MXUserRecLock* lock);
    bool (*CallbackRemove)(PollClassSet classes, uint32_t flags, PollerFunction callback,
                           void* clientData, PollEventType type);
    bool (*CallbackRemoveOneByCB)(PollClassSet classes, uint32_t flags, PollerFunction callback,
                                  PollEventType type, void** clientData);
    bool (*LockingEnabled)(void);
    void (*NotifyChange)(PollClassSet classes);
};

// The table must stay until Poll_Exit, the options need not.
void Poll_InitWithImpl(const PollImpl* implementation);
void Poll_InitDefault(void);
void Poll_InitDefaultEx(const PollOptions* options);
bool Poll_IsInitialized(void);
// When no loop runs any more. Does nothing without an implementation.
void Poll_Exit(void);

// Runs the callbacks of a class: one turn, or turns until *exitFlag is TRUE. A turn waits until
// something is due or ready, at most for the time given; Poll_Loop waits at most a second. The flag
// may be NULL, and may be set by any thread; Poll_NotifyChange then ends the wait early.
void Poll_Loop(bool loop, bool* exitFlag, uint32_t pollClass);
void Poll_LoopTimeout(bool loop, bool* exitFlag, uint32_t pollClass, int32_t timeoutUs);

// `lock`, which may be NULL, is held while the callback runs; as long as others hold it the
// callback waits for a later turn. A descriptor has one reader and one writer in a class: a later
// registration takes the place over.
uint32_t Poll_Callback(PollClassSet classes, uint32_t flags, PollerFunction callback,
                       void* clientData, PollEventType type, int64_t info, MXUserRecLock* lock);
// The first registration made with exactly these arguments; FALSE when there is none, as after a
// callback that ran once.
bool Poll_CallbackRemove(PollClassSet classes, uint32_t flags, PollerFunction callback,
                         void* clientData, PollEventType type);
// The same whatever its client data, which goes to *clientData.
bool Poll_CallbackRemoveOneByCB(PollClassSet classes, uint32_t flags, PollerFunction callback,
                                PollEventType type, void** clientData);
// Whether the implementation takes the locks of the callbacks.
bool Poll_LockingEnabled(void);
// Wakes the loop of the set's lowest class, which must be 0 or 5.
void Poll_NotifyChange(PollClassSet classes);

// The common cases, all in class 0: a descriptor that becomes readable, and a timer.
uint32_t Poll_CB_Device(PollerFunction callback, void* clientData, int descriptor, bool periodic);
bool Poll_CB_DeviceRemove(PollerFunction callback, void* clientData, bool periodic);
uint32_t Poll_CB_RTime(PollerFunction callback, void* clientData, int64_t delayUs, bool periodic,
                       MXUserRecLock* lock);
bool Poll_CB_RTimeRemove(PollerFunction callback, void* clientData, bool periodic);
}
