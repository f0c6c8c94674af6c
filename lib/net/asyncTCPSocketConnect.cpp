// Addresses, and connecting to them.
#include <arpa/inet.h>
#include <errno.h>
#include <fcntl.h>
#include <linux/vm_sockets.h>
#include <netdb.h>
#include <sys/ioctl.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <memory>

#include "base/str.h"
#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

struct AddressListDeleter {
    void operator()(addrinfo* list) const {
        freeaddrinfo(list);
    }
};

const char* FamilyName(int32_t family) {
    return family == AF_INET ? "IPv4" : "IPv6";
}

AsyncSocketError ConnectError(int error) {
    return error == ENETUNREACH || error == EHOSTUNREACH ? ASYNCSOCKET_NET_UNREACHABLE
                                                         : ASYNCSOCKET_CONNECT;
}

char* NewPrintable(const sockaddr* address, uint32_t port) {
    char text[INET6_ADDRSTRLEN];
    const bool isIPv4 = address->sa_family == AF_INET;
    const void* number =
        isIPv4 ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr)
               : &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr;
    if (inet_ntop(address->sa_family, number, text, sizeof text) == nullptr) {
        return Str_SafeAsprintf(nullptr, "(Unknown)");
    }
    return Str_SafeAsprintf(nullptr, isIPv4 ? "%s:%u" : "[%s]:%u", text, port);
}

// The family of vsock addresses, or -1. Hosts without it as part of the system have a device that
// tells.
int VsockFamily() {
    for (const int type : {SOCK_DGRAM, SOCK_STREAM}) {
        const int probe = socket(AF_VSOCK, type | SOCK_CLOEXEC, 0);
        if (probe != -1) {
            close(probe);
            return AF_VSOCK;
        }
    }
    int device = open("/dev/vsock", O_RDONLY | O_CLOEXEC);
    if (device == -1) {
        device = open("/garn/devices/char/vsock/vsock", O_RDONLY | O_CLOEXEC);
    }
    if (device == -1) {
        return -1;
    }
    constexpr unsigned long getFamily = 1976;
    int32_t family = -1;
    const bool isKnown = ioctl(device, getFamily, &family) >= 0 && family >= 0;
    close(device);
    return isKnown ? family : -1;
}

AsyncTCPSocket* Connect(const SocketAddress& address, AsyncSocketConnectFn connected,
                        void* clientData, const AsyncSocketPollParams* pollParams,
                        AsyncSocketError* error) {
    if (connected == nullptr) {
        Log("SOCKET invalid arguments to connect!\n");
        return SocketFailure(error, ASYNCSOCKET_INVALID);
    }
    const int fd = socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd == -1) {
        Log("SOCKET failed to create socket, error %d: %s\n", errno, Err_ErrString());
        return SocketFailure(error, ASYNCSOCKET_CONNECT);
    }
    AsyncTCPSocket* made = AsyncTCPSocketAttachToFd(fd, pollParams, error);
    if (made == nullptr) {
        close(fd);
        return nullptr;
    }

    const AsyncSocketGuard locked(made);
    SocketEvent event = SocketEvent::connectedAtOnce;
    if (connect(fd, reinterpret_cast<const sockaddr*>(&address.storage), address.length) != 0) {
        if (errno != EINPROGRESS) {
            Log("SOCKET connect failed, error %d: %s\n", errno, Err_ErrString());
            SocketFailure(error, ConnectError(errno));
            AsyncTCPSocketDiscard(made);
            return nullptr;
        }
        event = SocketEvent::connected;
    }
    made->state = AsyncSocketConnecting;
    made->connectFn = connected;
    made->clientData = clientData;
    made->remoteAddr = address;
    if (!SocketPollAdd(made, event)) {
        Log("SOCKET %d (%d) failed to register callback in connect!\n", made->id, made->fd);
        AsyncTCPSocketDiscard(made);
        return SocketFailure(error, ASYNCSOCKET_POLL);
    }
    if (error != nullptr) {
        *error = ASYNCSOCKET_SUCCESS;
    }
    return made;
}

AsyncTCPSocket* ResolveAndConnect(int32_t family, const char* host, uint32_t port,
                                  AsyncSocketConnectFn connected, void* clientData,
                                  const AsyncSocketPollParams* pollParams,
                                  AsyncSocketError* error) {
    SocketAddress address;
    Owned<char> printable;
    if (!AsyncTCPSocketResolveAddr(host, port, family, false, &address, &printable)) {
        Log("SOCKET Failed to resolve %s address '%s' and port %u\n", FamilyName(family), host,
            port);
        return SocketFailure(error, ASYNCSOCKET_ADDRESS_UNRESOLVABLE);
    }
    Log("SOCKET creating new %s socket, connecting to %s (%s)\n", FamilyName(family),
        printable.get(), host);
    AsyncSocketError reason = ASYNCSOCKET_SUCCESS;
    AsyncTCPSocket* made = Connect(address, connected, clientData, pollParams, &reason);
    if (made == nullptr) {
        Log("SOCKET %s connection attempt failed: %s\n", FamilyName(family),
            AsyncSocket_MsgError(reason));
    }
    SocketFailure(error, reason);
    return made;
}

}  // namespace

bool AsyncTCPSocketResolveAddr(const char* host, uint32_t port, int32_t family, bool passive,
                               SocketAddress* address, Owned<char>* printable) {
    if (port > UINT16_MAX) {
        Log("SOCKET port number requested (%d) is out of range.\n", port);
        return false;
    }
    char portText[6];
    Str_Sprintf(portText, sizeof portText, "%d", port);
    const addrinfo hints = {
        .ai_flags = passive ? AI_PASSIVE : 0, .ai_family = family, .ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (const int error = getaddrinfo(host, portText, &hints, &found); error != 0) {
        Log("SOCKET getaddrinfo failed for host %s: %s\n", host == nullptr ? "" : host,
            gai_strerror(error));
        return false;
    }
    const std::unique_ptr<addrinfo, AddressListDeleter> list(found);
    while (found != nullptr && found->ai_family != AF_INET && found->ai_family != AF_INET6) {
        found = found->ai_next;
    }
    if (found == nullptr) {
        return false;
    }
    *address = {};
    memcpy(&address->storage, found->ai_addr, found->ai_addrlen);
    address->length = found->ai_addrlen;
    if (printable != nullptr) {
        printable->reset(NewPrintable(found->ai_addr, port));
    }
    return true;
}

bool UnixDomainAddress(const char* path, SocketAddress* address) {
    *address = {.length = sizeof(sockaddr_un)};
    auto* unixAddress = reinterpret_cast<sockaddr_un*>(&address->storage);
    const size_t length = strlen(path);
    if (length >= sizeof unixAddress->sun_path) {
        Log("SOCKET Path '%s' is too long for a unix domain socket!\n", path);
        return false;
    }
    unixAddress->sun_family = AF_UNIX;
    memcpy(unixAddress->sun_path, path, length);
    return true;
}

SocketAddress VsockAddress(uint32_t contextId, uint32_t port) {
    SocketAddress address = {.length = sizeof(sockaddr_vm)};
    auto* vsock = reinterpret_cast<sockaddr_vm*>(&address.storage);
    vsock->svm_family = static_cast<sa_family_t>(VsockFamily());
    vsock->svm_port = port;
    vsock->svm_cid = contextId;
    return address;
}

AsyncSocketError AsyncTCPSocketConnectInternal(AsyncTCPSocket* socket) {
    if (socket->remoteAddr.storage.ss_family != AF_UNIX) {
        int error = 0;
        socklen_t length = sizeof error;
        if (getsockopt(socket->fd, SOL_SOCKET, SO_ERROR, &error, &length) != 0) {
            socket->genericErrno = errno;
            Log("SOCKET getsockopt for connect on fd %d failed with error %d : %s\n", socket->fd,
                errno, Err_ErrString());
            return ASYNCSOCKET_GENERIC;
        }
        if (error != 0) {
            socket->genericErrno = error;
            return ConnectError(error);
        }
        socket->localAddr.length = sizeof socket->localAddr.storage;
        if (getsockname(socket->fd, reinterpret_cast<sockaddr*>(&socket->localAddr.storage),
                        &socket->localAddr.length) != 0) {
            socket->genericErrno = errno;
            Log("SOCKET getsockname for connect on fd %d failed with error %d: %s\n", socket->fd,
                errno, Err_ErrString());
            return ASYNCSOCKET_GENERIC;
        }
    }
    socket->state = AsyncSocketConnected;
    socket->connectFn(socket, socket->clientData);
    return ASYNCSOCKET_SUCCESS;
}

void AsyncTCPSocketConnectCallback(AsyncTCPSocket* socket) {
    const AsyncSocketError error = AsyncTCPSocketConnectInternal(socket);
    if (error != ASYNCSOCKET_SUCCESS) {
        AsyncSocketHandleError(socket, error);
    }
}

AsyncSocket* AsyncSocket_Connect(const char* host, uint32_t port, AsyncSocketConnectFn connected,
                                 void* clientData, uint32_t unused,
                                 const AsyncSocketPollParams* pollParams, AsyncSocketError* error) {
    return AsyncSocket_ConnectWithFd(host, port, -1, connected, clientData, unused, pollParams,
                                     error);
}

AsyncSocket* AsyncSocket_ConnectWithFd(const char* host, uint32_t port, int32_t descriptor,
                                       AsyncSocketConnectFn connected, void* clientData, uint32_t,
                                       const AsyncSocketPollParams* pollParams,
                                       AsyncSocketError* error) {
    if (host == nullptr || connected == nullptr) {
        Log("SOCKET invalid arguments to connect!\n");
        return SocketFailure(error, ASYNCSOCKET_INVALID);
    }
    if (descriptor != -1) {
        Log("SOCKET discovery of socket protocol and type is not implemented on this platform\n");
        return SocketFailure(error, ASYNCSOCKET_INVALID);
    }
    for (const int32_t family : {AF_INET, AF_INET6}) {
        AsyncTCPSocket* made =
            ResolveAndConnect(family, host, port, connected, clientData, pollParams, error);
        if (made != nullptr) {
            return made;
        }
    }
    return nullptr;
}

AsyncSocket* AsyncSocket_ConnectUnixDomain(const char* path, AsyncSocketConnectFn connected,
                                           void* clientData, uint32_t,
                                           const AsyncSocketPollParams* pollParams,
                                           AsyncSocketError* error) {
    SocketAddress address;
    if (path == nullptr || !UnixDomainAddress(path, &address)) {
        return SocketFailure(error, ASYNCSOCKET_INVALID);
    }
    Log("SOCKET creating new socket, connecting to %s\n", path);
    return Connect(address, connected, clientData, pollParams, error);
}

AsyncSocket* AsyncSocket_ConnectYoxi(uint32_t contextId, uint32_t port,
                                     AsyncSocketConnectFn connected, void* clientData, uint32_t,
                                     const AsyncSocketPollParams* pollParams,
                                     AsyncSocketError* error) {
    Log("SOCKET creating new socket, connecting to %u:%u\n", contextId, port);
    return Connect(VsockAddress(contextId, port), connected, clientData, pollParams, error);
}
