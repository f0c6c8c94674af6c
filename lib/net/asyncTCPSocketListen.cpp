// Listening sockets, and how a connection becomes a socket of its own.
//
// A parent stands for two listeners of different families. Their failures reach its owner.
#include <errno.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cstring>

#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

constexpr int backlog = 128;

struct Listening {
    AsyncSocketConnectFn accepted;
    void* clientData;
    const AsyncSocketPollParams* pollParams;
};

bool IsInternet(const SocketAddress& address) {
    return address.storage.ss_family == AF_INET || address.storage.ss_family == AF_INET6;
}

AsyncSocketError BindAndListen(AsyncTCPSocket* socket, const SocketAddress& address,
                               const Listening& listening) {
    const int32_t port = PortOf(address);
    Log("SOCKET %d (%d) creating new listening socket on port %d\n", socket->id, socket->fd, port);
    if (IsInternet(address)) {
        const int reuse = port != 0;
        if (setsockopt(socket->fd, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse) != 0) {
            Log("SOCKET could not set SO_REUSEADDR, error %d: %s\n", errno, Err_ErrString());
        }
    }
    const int on = 1;
    if (address.storage.ss_family == AF_INET6 &&
        setsockopt(socket->fd, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on) != 0) {
        Log("SOCKET Cannot set IPV6_V6ONLY socket option.\n");
    }
    if (bind(socket->fd, reinterpret_cast<const sockaddr*>(&address.storage), address.length) !=
        0) {
        const int error = errno;
        Log("SOCKET Could not bind socket, error %d: %s\n", error, Err_Errno2String(error));
        return error == EADDRINUSE ? ASYNCSOCKET_BIND_IN_USE : ASYNCSOCKET_BIND;
    }
    if (listening.accepted == nullptr) {
        Log("SOCKET invalid arguments to listen!\n");
        return ASYNCSOCKET_INVALID;
    }
    if (listen(socket->fd, backlog) != 0) {
        Log("SOCKET could not listen on socket, error %d: %s\n", errno, Err_ErrString());
        return ASYNCSOCKET_LISTEN;
    }
    socket->state = AsyncSocketListening;
    socket->connectFn = listening.accepted;
    socket->clientData = listening.clientData;
    if (!SocketPollAdd(socket, SocketEvent::accept)) {
        Log("SOCKET %d (%d) could not register accept callback!\n", socket->id, socket->fd);
        return ASYNCSOCKET_POLL;
    }
    return ASYNCSOCKET_SUCCESS;
}

AsyncTCPSocket* Listen(const SocketAddress& address, const Listening& listening,
                       AsyncSocketError* error) {
    const int fd = socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd == -1) {
        Log("SOCKET could not create new socket, error %d: %s\n", errno, Err_ErrString());
        return SocketFailure(error, ASYNCSOCKET_GENERIC);
    }
    AsyncTCPSocket* made = AsyncTCPSocketAttachToFd(fd, listening.pollParams, error);
    if (made == nullptr) {
        close(fd);
        return nullptr;
    }
    const AsyncSocketGuard locked(made);
    const AsyncSocketError reason = BindAndListen(made, address, listening);
    SocketFailure(error, reason);
    if (reason != ASYNCSOCKET_SUCCESS) {
        AsyncTCPSocketDiscard(made);
        return nullptr;
    }
    return made;
}

// The family is 0 for whichever the address has first.
AsyncTCPSocket* ResolveAndListen(const char* host, int32_t port, int32_t family,
                                 const Listening& listening, AsyncSocketError* error) {
    SocketAddress address;
    Owned<char> printable;
    if (!AsyncTCPSocketResolveAddr(host, static_cast<uint32_t>(port), family, true, &address,
                                   &printable)) {
        Log("SOCKET Could not resolve listener socket address.\n");
        return SocketFailure(error, ASYNCSOCKET_ADDRESS_UNRESOLVABLE);
    }
    const char* familyName = address.storage.ss_family == AF_INET ? "IPv4" : "IPv6";
    AsyncSocketError reason = ASYNCSOCKET_SUCCESS;
    AsyncTCPSocket* made = Listen(address, listening, &reason);
    if (made != nullptr) {
        Log("SOCKET %d (%d) Created new %s %s listener for (%s)\n", made->id, made->fd, familyName,
            "socket", printable.get());
    } else {
        Log("SOCKET Could not create %s listener socket, error %d: %s\n", familyName, reason,
            AsyncSocket_Err2String(reason));
    }
    SocketFailure(error, reason);
    return made;
}

void ListenerFailed(AsyncSocketError error, AsyncSocket*, void* parent) {
    auto* owner = static_cast<AsyncTCPSocket*>(parent);
    if (owner->errorFn != nullptr) {
        AsyncSocketHandleError(owner, error);
    }
}

// One socket for both listeners, or the only one that there is.
AsyncTCPSocket* Join(AsyncTCPSocket* listener6, AsyncTCPSocket* listener4,
                     const AsyncSocketPollParams* pollParams) {
    if (listener6 == nullptr || listener4 == nullptr) {
        return listener6 != nullptr ? listener6 : listener4;
    }
    AsyncTCPSocket* parent = AsyncTCPSocketCreate(pollParams);
    const AsyncSocketGuard locked(parent);
    parent->state = AsyncSocketListening;
    parent->listener6 = listener6;
    parent->listener4 = listener4;
    for (AsyncTCPSocket* listener : {listener6, listener4}) {
        AsyncSocket_SetErrorFn(listener, ListenerFailed, parent);
    }
    return parent;
}

// A free port for both families: the first takes any, and the second the same, in this order or
// the other.
AsyncTCPSocket* ListenOnAnyPort(const char* host6, const char* host4, const Listening& listening,
                                AsyncSocketError* error) {
    AsyncSocketError reason6 = ASYNCSOCKET_SUCCESS;
    AsyncSocketError reason = ASYNCSOCKET_SUCCESS;
    for (const bool startsWith6 : {true, false}) {
        const char* name = startsWith6 ? "IPv6" : "IPv4";
        AsyncTCPSocket* first = startsWith6
                                    ? ResolveAndListen(host6, 0, AF_INET6, listening, &reason6)
                                    : ResolveAndListen(host4, 0, AF_INET, listening, &reason);
        int32_t port = first == nullptr ? 0 : AsyncSocket_GetPort(first);
        if (port == -1) {
            Log("SOCKET Could not resolve %s listener socket port number.\n", name);
            port = 0;
        }
        AsyncTCPSocket* second = startsWith6
                                     ? ResolveAndListen(host4, port, AF_INET, listening, &reason)
                                     : ResolveAndListen(host6, port, AF_INET6, listening, &reason);
        if (first == nullptr || second != nullptr || reason != ASYNCSOCKET_BIND_IN_USE) {
            AsyncTCPSocket* made = Join(startsWith6 ? first : second, startsWith6 ? second : first,
                                        listening.pollParams);
            SocketFailure(error, made != nullptr ? ASYNCSOCKET_SUCCESS : reason6);
            return made;
        }
        Log("SOCKET Failed to reuse %s localhost port number for %s listener socket.\n", name,
            startsWith6 ? "IPv4" : "IPv6");
        AsyncSocket_Close(first);
    }
    return SocketFailure(error, ASYNCSOCKET_BIND_IN_USE);
}

AsyncTCPSocket* ListenOnBoth(const char* host6, const char* host4, uint32_t port,
                             const Listening& listening, AsyncSocketError* error) {
    if (port == 0) {
        return ListenOnAnyPort(host6, host4, listening, error);
    }
    const auto number = static_cast<int32_t>(port);
    AsyncTCPSocket* listener6 = ResolveAndListen(host6, number, AF_INET6, listening, error);
    AsyncTCPSocket* listener4 = ResolveAndListen(host4, number, AF_INET, listening, nullptr);
    AsyncTCPSocket* made = Join(listener6, listener4, listening.pollParams);
    if (made != nullptr) {
        SocketFailure(error, ASYNCSOCKET_SUCCESS);
    }
    return made;
}

bool IsIPv4Mapped(const SocketAddress& address) {
    return address.storage.ss_family == AF_INET6 &&
           IN6_IS_ADDR_V4MAPPED(
               &reinterpret_cast<const sockaddr_in6*>(&address.storage)->sin6_addr);
}

}  // namespace

AsyncSocketError AsyncTCPSocketAccept(AsyncTCPSocket* listener) {
    SocketAddress peer = {.length = sizeof peer.storage};
    const int fd = accept4(listener->fd, reinterpret_cast<sockaddr*>(&peer.storage), &peer.length,
                           SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (fd == -1) {
        listener->genericErrno = errno;
        if (errno == EAGAIN) {
            Log("SOCKET %d (%d) spurious accept notification\n", listener->id, listener->fd);
            return ASYNCSOCKET_GENERIC;
        }
        if (errno == ECONNABORTED) {
            Log("SOCKET %d (%d) accept: new connection was canceled.\n", listener->id,
                listener->fd);
            return ASYNCSOCKET_GENERIC;
        }
        Log("SOCKET %d (%d) accept failed on fd %d, error %d: %s\n", listener->id, listener->fd,
            listener->fd, errno, Err_ErrString());
        return ASYNCSOCKET_ACCEPT;
    }
    listener->genericErrno = 0;
    if (IsIPv4Mapped(peer)) {
        Log("SOCKET %d (%d) accept rejected on fd %d due to a IPv4-mapped IPv6 remote connection "
            "address.\n",
            listener->id, listener->fd, listener->fd);
        close(fd);
        return ASYNCSOCKET_ACCEPT;
    }
    AsyncTCPSocket* made = AsyncTCPSocketAttachToFd(fd, &listener->pollParams, nullptr);
    if (made == nullptr) {
        close(fd);
        return ASYNCSOCKET_ACCEPT;
    }
    made->remoteAddr = peer;
    made->localAddr.length = sizeof made->localAddr.storage;
    if (getsockname(fd, reinterpret_cast<sockaddr*>(&made->localAddr.storage),
                    &made->localAddr.length) != 0) {
        made->localAddr.length = 0;
    }
    listener->connectFn(made, listener->clientData);
    return ASYNCSOCKET_SUCCESS;
}

void AsyncTCPSocketAcceptCallback(AsyncTCPSocket* listener) {
    if (AsyncTCPSocketAccept(listener) != ASYNCSOCKET_ACCEPT) {
        return;
    }
    // An owner that doesn't listen keeps its listener.
    const bool isOutOfMeans = listener->genericErrno != 0;
    if (listener->errorFn != nullptr) {
        AsyncSocketHandleError(listener, ASYNCSOCKET_ACCEPT);
    }
    // The client still waits, and would be announced again at once.
    if (isOutOfMeans && listener->state == AsyncSocketListening &&
        SocketPollRemove(listener, SocketEvent::accept) &&
        !SocketPollAdd(listener, SocketEvent::acceptAgain)) {
        SocketPollAdd(listener, SocketEvent::accept);
    }
}

void AsyncTCPSocketAcceptAgain(AsyncTCPSocket* listener) {
    if (!SocketPollAdd(listener, SocketEvent::accept)) {
        SocketPollAdd(listener, SocketEvent::acceptAgain);
    }
}

AsyncSocket* AsyncSocket_Listen(const char* address, uint32_t port, AsyncSocketConnectFn accepted,
                                void* clientData, const AsyncSocketPollParams* pollParams,
                                AsyncSocketError* error) {
    const Listening listening = {accepted, clientData, pollParams};
    if (address == nullptr || *address == '\0') {
        return ListenOnBoth(nullptr, nullptr, port, listening, error);
    }
    return strcmp(address, "localhost") == 0
               ? ListenOnBoth(address, address, port, listening, error)
               : ResolveAndListen(address, static_cast<int32_t>(port), AF_UNSPEC, listening, error);
}

AsyncSocket* AsyncSocket_ListenLoopback(uint32_t port, AsyncSocketConnectFn accepted,
                                        void* clientData, const AsyncSocketPollParams* pollParams,
                                        AsyncSocketError* error) {
    return ListenOnBoth("::1", "127.0.0.1", port, {accepted, clientData, pollParams}, error);
}

AsyncSocket* AsyncSocket_ListenYoxi(uint32_t contextId, uint32_t port,
                                    AsyncSocketConnectFn accepted, void* clientData,
                                    const AsyncSocketPollParams* pollParams,
                                    AsyncSocketError* error) {
    return Listen(VsockAddress(contextId, port), {accepted, clientData, pollParams}, error);
}

AsyncSocket* AsyncSocket_ListenSocketUDS(const char* path, AsyncSocketConnectFn accepted,
                                         void* clientData, const AsyncSocketPollParams* pollParams,
                                         AsyncSocketError* error) {
    SocketAddress address;
    if (path == nullptr || !UnixDomainAddress(path, &address)) {
        return SocketFailure(error, ASYNCSOCKET_INVALID);
    }
    return Listen(address, {accepted, clientData, pollParams}, error);
}
