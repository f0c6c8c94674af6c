// How stream sockets register with the poll loop, or with one that the host brought along.
#include <array>
#include <utility>

#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "thread/mxUser.h"

namespace {

constexpr uint32_t onDescriptor = 0x10;
constexpr uint32_t accepting = PollFlagPeriodic | PollFlagRead;

struct Row {
    void (*callback)(AsyncTCPSocket*);
    uint32_t flags;  // of a descriptor; 0 for a timer
    int64_t delayUs = 0;
};

// In the order of SocketEvent.
constexpr std::array rows = {
    Row{AsyncTCPSocketConnectCallback, PollFlagWrite},
    Row{AsyncTCPSocketConnectCallback, 0},
    Row{AsyncTCPSocketAcceptCallback, accepting},
    Row{AsyncTCPSocketAcceptAgain, 0, 100000},
    Row{AsyncTCPSocketRecvCallback, PollFlagPeriodic | PollFlagRead},
    Row{AsyncTCPSocketRecvCallback, 0},
    Row{AsyncTCPSocketSendCallback, PollFlagWrite},
    Row{AsyncTCPSocketTlsCallback, PollFlagRead},
    Row{AsyncTCPSocketTlsCallback, PollFlagWrite},
};

template <size_t event>
void OnEvent(void* data) {
    auto* socket = static_cast<AsyncTCPSocket*>(data);
    const AsyncSocketHold held(socket);
    if ((rows[event].flags & PollFlagPeriodic) == 0) {
        socket->registered &= ~(1U << event);
    }
    rows[event].callback(socket);
}

bool ArmExternal(AsyncTCPSocket* socket, size_t event);

// A host's own poll loop knows neither the lock nor periodic callbacks, and may call one that was
// removed a moment ago. A registration there has a reference on the socket and one on the lock.
template <size_t event>
void OnExternalEvent(void* data) {
    constexpr uint32_t bit = 1U << event;
    auto* socket = static_cast<AsyncTCPSocket*>(data);
    MXUserRecLock* lock = socket->pollParams.lock;
    AsyncSocketLock(socket);
    socket->armed &= ~bit;
    if ((socket->registered & bit) == 0) {
        Log("SOCKET %d (%d) cancelled callback fired\n", socket->id, socket->fd);
    } else {
        OnEvent<event>(data);
        if ((socket->registered & bit) != 0 && (socket->armed & bit) == 0 &&
            !ArmExternal(socket, event)) {
            socket->registered &= ~bit;
            AsyncSocketHandleError(socket, ASYNCSOCKET_POLL);
        }
    }
    AsyncSocketRelease(socket);
    AsyncSocketUnlock(socket);
    if (lock != nullptr) {
        MXUser_DecRefRecLock(lock);
    }
}

template <size_t... events>
constexpr std::array<PollerFunction, rows.size()> Callbacks(bool external,
                                                            std::index_sequence<events...>) {
    return {(external ? OnExternalEvent<events> : OnEvent<events>)...};
}
constexpr auto ownCallbacks = Callbacks(false, std::make_index_sequence<rows.size()>());
constexpr auto externalCallbacks = Callbacks(true, std::make_index_sequence<rows.size()>());

uint32_t ExternalKind(const Row& row) {
    return (row.flags & PollFlagRead) != 0 ? VMSTOREPOLL_READ : VMSTOREPOLL_WRITE;
}

void DropExternalReferences(AsyncTCPSocket* socket) {
    MXUserRecLock* lock = socket->pollParams.lock;
    AsyncSocketRelease(socket);
    if (lock != nullptr) {
        MXUser_DecRefRecLock(lock);
    }
}

bool ArmExternal(AsyncTCPSocket* socket, size_t event) {
    const Row& row = rows[event];
    IVmStorePoll* poll = socket->pollParams.iPoll;
    AsyncSocketAddRef(socket);
    if (socket->pollParams.lock != nullptr) {
        MXUser_IncRefRecLock(socket->pollParams.lock);
    }
    socket->armed |= 1U << event;
    const int32_t error = row.flags == 0
                              ? poll->AddTimer(poll, externalCallbacks[event], socket, row.delayUs)
                              : poll->AddSocket(poll, ExternalKind(row), externalCallbacks[event],
                                                socket, socket->fd);
    if (error == 0) {
        return true;
    }
    Log("SOCKET failed to register callback (%s %d): error %d\n",
        row.flags == 0 ? "delay" : "socket",
        row.flags == 0 ? static_cast<int32_t>(row.delayUs) : socket->fd, error);
    socket->armed &= ~(1U << event);
    DropExternalReferences(socket);
    return false;
}

}  // namespace

bool SocketPollAdd(AsyncTCPSocket* socket, SocketEvent which) {
    const auto event = static_cast<size_t>(which);
    const Row& row = rows[event];
    const AsyncSocketPollParams& params = socket->pollParams;
    socket->registered |= 1U << event;
    const bool isTimer = row.flags == 0;
    const bool done =
        params.iPoll != nullptr
            ? ArmExternal(socket, event)
            : Poll_Callback(params.pollClassSet,
                            params.flags | row.flags | (isTimer ? 0 : onDescriptor),
                            ownCallbacks[event], socket, isTimer ? PollEventTimer : PollEventDevice,
                            isTimer ? row.delayUs : socket->fd, params.lock) == POLL_REGISTERED;
    if (!done) {
        socket->registered &= ~(1U << event);
    }
    return done;
}

bool SocketPollRemove(AsyncTCPSocket* socket, SocketEvent which) {
    const auto event = static_cast<size_t>(which);
    const uint32_t bit = 1U << event;
    if ((socket->registered & bit) == 0) {
        return false;
    }
    socket->registered &= ~bit;
    const Row& row = rows[event];
    const AsyncSocketPollParams& params = socket->pollParams;
    const bool isTimer = row.flags == 0;
    if (params.iPoll == nullptr) {
        return Poll_CallbackRemove(
            params.pollClassSet, params.flags | row.flags | (isTimer ? 0 : onDescriptor),
            ownCallbacks[event], socket, isTimer ? PollEventTimer : PollEventDevice);
    }
    if ((socket->armed & bit) == 0) {
        return true;  // its callback is running, and arms it no more
    }
    const bool removed =
        isTimer ? params.iPoll->RemoveTimer(params.iPoll, externalCallbacks[event], socket)
                : params.iPoll->RemoveSocket(params.iPoll, ExternalKind(row),
                                             externalCallbacks[event], socket);
    if (removed) {
        socket->armed &= ~bit;
        DropExternalReferences(socket);
    }
    return removed;
}
