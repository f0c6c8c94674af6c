// Options and addresses of stream sockets.
#include <arpa/inet.h>
#include <errno.h>
#include <linux/vm_sockets.h>
#include <netdb.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <cstring>

#include "base/util.h"
#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

bool IsKnownOption(uint32_t layer, uint32_t name) {
    return layer == IPPROTO_TCP ? name == TCP_NODELAY || name == TCP_KEEPIDLE ||
                                      name == TCP_KEEPINTVL || name == TCP_KEEPCNT
                                : name == SO_SNDBUF || name == SO_RCVBUF;
}

// Whether the system's call may be made for it; else the answer is ASYNCSOCKET_INVALID.
bool MayPassOption(const AsyncTCPSocket* socket, const char* function, const char* verb,
                   uint32_t layer, uint32_t name) {
    if (layer == asyncSocketLayer) {
        Log("SOCKET %d (%d) %s: could not %s non-native option [%d] for TCP socket -- option not "
            "supported.\n",
            socket->id, socket->fd, function, verb, name);
    } else if (layer != IPPROTO_TCP && layer != SOL_SOCKET) {
        Log("SOCKET %d (%d) %s: Option layer [%d] (option [%d]) is not supported for TCP socket.\n",
            socket->id, socket->fd, function, layer, name);
    } else if (!IsKnownOption(layer, name)) {
        Log("SOCKET %d (%d) %s: Option layer/level [%d], option/name [%d]: could not %s OS option "
            "for TCP socket; option not supported.\n",
            socket->id, socket->fd, function, layer, name, verb);
    } else {
        return true;
    }
    return false;
}

AsyncSocketError OptionResult(AsyncTCPSocket* socket, const char* function, const char* verb,
                              const char* done, uint32_t layer, uint32_t name, int result) {
    if (result != 0) {
        socket->genericErrno = errno;
        Log("SOCKET %d (%d) %s: Option layer/level [%d], option/name [%d]: could not %s OS option "
            "for TCP socket; error [%d: %s].\n",
            socket->id, socket->fd, function, layer, name, verb, errno, Err_ErrString());
        return ASYNCSOCKET_GENERIC;
    }
    Log("SOCKET %d (%d) %s: Option layer/level [%d], option/name [%d]: successfully %s OS option "
        "for TCP socket.\n",
        socket->id, socket->fd, function, layer, name, done);
    return ASYNCSOCKET_SUCCESS;
}

// The local address; of a parent that of a listener with the family, or of the IPv6 one first.
AsyncSocketError GetAddr(AsyncTCPSocket* socket, int32_t family, SocketAddress* address) {
    const AsyncTCPSocket* source = socket;
    if (socket->fd == -1) {
        const bool want6 = family == AF_UNSPEC || family == AF_INET6;
        const bool want4 = family == AF_UNSPEC || family == AF_INET;
        source = want6 && socket->listener6 != nullptr   ? socket->listener6
                 : want4 && socket->listener4 != nullptr ? socket->listener4
                                                         : nullptr;
        if (source == nullptr) {
            return ASYNCSOCKET_INVALID;
        }
    }
    address->length = sizeof address->storage;
    if (getsockname(source->fd, reinterpret_cast<sockaddr*>(&address->storage), &address->length) !=
        0) {
        socket->genericErrno = errno;
        Log("SOCKET %d (%d) %s: could not locate socket.\n", socket->id, socket->fd,
            "AsyncTCPSocketGetAddr");
        return ASYNCSOCKET_GENERIC;
    }
    return family == AF_UNSPEC || address->storage.ss_family == family ? ASYNCSOCKET_SUCCESS
                                                                       : ASYNCSOCKET_INVALID;
}

char* NewAddressText(const SocketAddress& address) {
    char text[NI_MAXHOST];
    const auto* generic = reinterpret_cast<const sockaddr*>(&address.storage);
    return getnameinfo(generic, address.length, text, sizeof text, nullptr, 0, NI_NUMERICHOST) == 0
               ? UtilSafeStrdup0(text)
               : nullptr;
}

bool HasInternetPeer(const AsyncTCPSocket* socket) {
    const int family = socket->remoteAddr.storage.ss_family;
    return socket->isOpen() && (family == AF_INET || family == AF_INET6);
}

AsyncSocketError StoreYoxiAddress(const SocketAddress& address, uint32_t* contextId,
                                  uint32_t* port) {
    const auto* vsock = reinterpret_cast<const sockaddr_vm*>(&address.storage);
    const int family = address.storage.ss_family;
    if (address.length != sizeof *vsock || family == AF_INET) {
        return ASYNCSOCKET_GENERIC;
    }
    if (contextId != nullptr) {
        *contextId = vsock->svm_cid;
    }
    if (port != nullptr) {
        *port = vsock->svm_port;
    }
    return ASYNCSOCKET_SUCCESS;
}

}  // namespace

int32_t PortOf(const SocketAddress& address) {
    switch (address.storage.ss_family) {
        case AF_INET:
            return ntohs(reinterpret_cast<const sockaddr_in*>(&address.storage)->sin_port);
        case AF_INET6:
            return ntohs(reinterpret_cast<const sockaddr_in6*>(&address.storage)->sin6_port);
        case AF_UNIX:
            return -1;
        default:
            return static_cast<int32_t>(
                reinterpret_cast<const sockaddr_vm*>(&address.storage)->svm_port);
    }
}

AsyncSocketError AsyncTCPSocketSetOption(AsyncSocket* base, uint32_t layer, uint32_t name,
                                         const void* value, uint32_t length) {
    static constexpr char function[] = "AsyncTCPSocketSetOption";
    AsyncTCPSocket* socket = AsTCP(base);
    if (layer == asyncSocketLayer && name == ASYNCSOCKET_SEND_LOW_LATENCY) {
        if (value == nullptr || length == 0) {
            return ASYNCSOCKET_INVALID;
        }
        socket->sendLowLatency = *static_cast<const uint8_t*>(value) != 0;
        Log("SOCKET %d (%d) %s: sendLowLatencyMode set to [%d].\n", socket->id, socket->fd,
            function, socket->sendLowLatency);
        return ASYNCSOCKET_SUCCESS;
    }
    if (!MayPassOption(socket, function, "set", layer, name)) {
        return ASYNCSOCKET_INVALID;
    }
    const int result =
        setsockopt(socket->fd, static_cast<int>(layer), static_cast<int>(name), value, length);
    return OptionResult(socket, function, "set", "set", layer, name, result);
}

AsyncSocketError AsyncTCPSocketGetOption(AsyncSocket* base, uint32_t layer, uint32_t name,
                                         void* value, uint32_t* length) {
    static constexpr char function[] = "AsyncTCPSocketGetOption";
    AsyncTCPSocket* socket = AsTCP(base);
    if (layer == asyncSocketLayer && name == ASYNCSOCKET_SEND_LOW_LATENCY) {
        if (value == nullptr || length == nullptr || *length == 0) {
            return ASYNCSOCKET_INVALID;
        }
        *static_cast<uint8_t*>(value) = socket->sendLowLatency;
        *length = 1;
        Log("SOCKET %d (%d) %s: sendLowLatencyMode is [%d].\n", socket->id, socket->fd, function,
            socket->sendLowLatency);
        return ASYNCSOCKET_SUCCESS;
    }
    if (!MayPassOption(socket, function, "get", layer, name)) {
        return ASYNCSOCKET_INVALID;
    }
    const int result =
        getsockopt(socket->fd, static_cast<int>(layer), static_cast<int>(name), value, length);
    return OptionResult(socket, function, "get", "got", layer, name, result);
}

int32_t AsyncTCPSocketGetGenericErrno(AsyncSocket* socket) {
    return AsTCP(socket)->genericErrno;
}

int32_t AsyncTCPSocketGetFd(AsyncSocket* base) {
    const AsyncTCPSocket* socket = AsTCP(base);
    return socket->fd != -1               ? socket->fd
           : socket->listener4 != nullptr ? socket->listener4->fd
           : socket->listener6 != nullptr ? socket->listener6->fd
                                          : -1;
}

int32_t AsyncTCPSocketGetPort(AsyncSocket* socket) {
    SocketAddress address;
    return GetAddr(AsTCP(socket), AF_UNSPEC, &address) == ASYNCSOCKET_SUCCESS ? PortOf(address)
                                                                              : -1;
}

AsyncSocketError AsyncTCPSocketGetINETIPStr(AsyncSocket* base, int32_t family, char** address) {
    static constexpr char function[] = "AsyncTCPSocketGetINETIPStr";
    AsyncTCPSocket* socket = AsTCP(base);
    if (address == nullptr) {
        Log("SOCKET %d (%d) %s: Output string is not usable.\n", socket->id, socket->fd, function);
        return ASYNCSOCKET_INVALID;
    }
    SocketAddress local;
    const AsyncSocketError error = GetAddr(socket, family, &local);
    if (error != ASYNCSOCKET_SUCCESS) {
        return error;
    }
    *address = NewAddressText(local);
    if (*address == nullptr) {
        Log("SOCKET %d (%d) %s: could not find IP address.\n", socket->id, socket->fd, function);
        return ASYNCSOCKET_GENERIC;
    }
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketGetRemoteIPStr(AsyncSocket* base, char** address) {
    const AsyncTCPSocket* socket = AsTCP(base);
    if (address == nullptr || !HasInternetPeer(socket)) {
        return ASYNCSOCKET_GENERIC;
    }
    *address = NewAddressText(socket->remoteAddr);
    return *address == nullptr ? ASYNCSOCKET_GENERIC : ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketGetRemotePort(AsyncSocket* base, uint32_t* port) {
    const AsyncTCPSocket* socket = AsTCP(base);
    if (port == nullptr || !HasInternetPeer(socket)) {
        return ASYNCSOCKET_GENERIC;
    }
    *port = static_cast<uint32_t>(PortOf(socket->remoteAddr));
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketGetLocalYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                   uint32_t* port) {
    return StoreYoxiAddress(AsTCP(socket)->localAddr, contextId, port);
}

AsyncSocketError AsyncTCPSocketGetRemoteYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                    uint32_t* port) {
    return StoreYoxiAddress(AsTCP(socket)->remoteAddr, contextId, port);
}

bool AsyncSocket_SetKeepAlive(AsyncSocket* socket, int32_t idleSeconds) {
    const int32_t fd = AsyncSocket_GetFd(socket);
    if (fd < 0) {
        Log("SOCKET (%p) is not valid.\n", static_cast<void*>(socket));
        return false;
    }
    const int32_t interval = std::max(idleSeconds / 100, 1);
    const int32_t on = 1;
    const bool done =
        (idleSeconds == 0 ||
         (setsockopt(fd, IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds) == 0 &&
          setsockopt(fd, IPPROTO_TCP, TCP_KEEPINTVL, &interval, sizeof interval) == 0)) &&
        setsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) == 0;
    if (!done) {
        Log("SOCKET %d (%d) Could not set TCP_KEEPIDLE, error %d: %s\n", AsyncSocket_GetID(socket),
            fd, errno, Err_ErrString());
    }
    return done;
}
