// Receiving on stream sockets, and looking at data without taking it.
//
// While a request is wanted the descriptor is registered for reading. Each time it becomes readable
// it is read once, and then only what TLS holds already.
#include <errno.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

bool IsBlocked(const AsyncTCPSocket* socket) {
    return socket->inBlockingRecv != 0 && !socket->inRecvLoop;
}

int32_t Read(AsyncTCPSocket* socket, int32_t length) {
    char* buffer = static_cast<char*>(socket->recvBuf) + socket->recvPos;
    if (!socket->passFdExpected) {
        return SSL_Read(socket->sslSock, buffer, length);
    }
    int32_t descriptor = -1;
    const int32_t received = SSL_RecvDataAndFd(socket->sslSock, buffer, length, &descriptor);
    if (descriptor != -1) {
        socket->passFd = descriptor;
        socket->passFdExpected = false;
    }
    return received;
}

// What a read that brought nothing means; ASYNCSOCKET_SUCCESS when there is nothing at present.
AsyncSocketError ReadError(AsyncTCPSocket* socket, const char* what, int64_t result) {
    if (result == 0) {
        Log("SOCKET %d (%d) %s detected remote shutdown\n", socket->id, socket->fd, what);
        return ASYNCSOCKET_REMOTE_DISCONNECT;
    }
    if (errno == EAGAIN) {
        return ASYNCSOCKET_SUCCESS;
    }
    socket->genericErrno = errno;
    Log("SOCKET %d (%d) %s error %d: %s\n", socket->id, socket->fd, what, errno, Err_ErrString());
    return ASYNCSOCKET_GENERIC;
}

AsyncSocketError FillOnPeek(AsyncTCPSocket* socket) {
    constexpr int rounds = 8;
    for (int i = 0; i < rounds; i++) {
        if (socket->recvBuf == nullptr) {
            socket->peekMode = false;
            return ASYNCSOCKET_SUCCESS;
        }
        char* const buffer = static_cast<char*>(socket->recvBuf);
        const int32_t wanted = socket->recvLen;
        const ssize_t peeked = recv(socket->fd, buffer, static_cast<size_t>(wanted), MSG_PEEK);
        Log("SOCKET %d (%d) peek fetched %d of %d bytes requested\n", socket->id, socket->fd,
            static_cast<int32_t>(peeked), wanted);
        if (peeked < 1) {
            return ReadError(socket, "peek", peeked);
        }
        socket->recvPos = static_cast<int32_t>(peeked);
        AsyncSocketError error;
        if (AsyncSocketCheckAndDispatchRecv(socket, &error)) {
            return error;
        }
        if (!socket->peekMode) {
            Log("SOCKET %d (%d) recv during peek, retry recv callback\n", socket->id, socket->fd);
            return AsyncTCPSocketFillRecvBuffer(socket);
        }
        if (socket->recvBuf == buffer && socket->recvLen <= wanted) {
            Log("SOCKET %d (%d) cancelling one-shot peek op\n", socket->id, socket->fd);
            socket->peekMode = false;
            AsyncTCPSocketCancelRecvCb(socket);
            AsyncSocketCancelRecv(socket, nullptr, nullptr, nullptr);
            return ASYNCSOCKET_SUCCESS;
        }
    }
    return ASYNCSOCKET_SUCCESS;
}

}  // namespace

void ClosePassedFd(AsyncTCPSocket* socket) {
    if (socket->passFd != -1) {
        close(std::exchange(socket->passFd, -1));
    }
}

AsyncSocketError AsyncTCPSocketRegisterRecvCb(AsyncTCPSocket* socket) {
    if (!IsRegistered(socket, SocketEvent::receive) &&
        !SocketPollAdd(socket, SocketEvent::receive)) {
        Log("SOCKET %d (%d) failed to install %s callback!\n", socket->id, socket->fd,
            socket->peekMode ? "peek" : "recv");
        return ASYNCSOCKET_POLL;
    }
    if (!socket->peekMode && !socket->inRecvLoop && SSL_Pending(socket->sslSock) > 0 &&
        !IsRegistered(socket, SocketEvent::receiveHeld)) {
        Log("SOCKET %d (%d) installing recv RTime poll callback\n", socket->id, socket->fd);
        if (!SocketPollAdd(socket, SocketEvent::receiveHeld)) {
            return ASYNCSOCKET_POLL;
        }
    }
    return ASYNCSOCKET_SUCCESS;
}

void AsyncTCPSocketCancelRecvCb(AsyncTCPSocket* socket) {
    SocketPollRemove(socket, SocketEvent::receiveHeld);
    SocketPollRemove(socket, SocketEvent::receive);
}

AsyncSocketError AsyncTCPSocketRecv(AsyncSocket* base, void* buffer, int32_t length, bool partial,
                                    AsyncSocketRecvFn received, void* clientData) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (socket->errorFn == nullptr) {
        Warning("SOCKET %d (%d) %s: no registered error handler!\n", socket->id, socket->fd,
                "AsyncTCPSocketRecv");
        return ASYNCSOCKET_INVALID;
    }
    if (buffer == nullptr || received == nullptr || length <= 0) {
        Warning("SOCKET Recv called with invalid arguments!\n");
        return ASYNCSOCKET_INVALID;
    }
    if (!socket->isOpen()) {
        Warning("SOCKET %d (%d) recv called but state is not connected!\n", socket->id, socket->fd);
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    if (IsBlocked(socket)) {
        Warning("SOCKET %d (%d) Recv called while a blocking recv is pending.\n", socket->id,
                socket->fd);
        return ASYNCSOCKET_INVALID;
    }
    socket->peekMode = false;
    const AsyncSocketError error = AsyncTCPSocketRegisterRecvCb(socket);
    return error != ASYNCSOCKET_SUCCESS
               ? error
               : AsyncSocketSetRecvBuf(socket, buffer, length, partial, received, clientData);
}

AsyncSocketError AsyncTCPSocketRecvPassedFd(AsyncSocket* base, void* buffer, int32_t length,
                                            AsyncSocketRecvFn received, void* clientData) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (socket->errorFn == nullptr) {
        Warning("SOCKET %d (%d) %s: no registered error handler!\n", socket->id, socket->fd,
                "AsyncTCPSocketRecvPassedFd");
        return ASYNCSOCKET_INVALID;
    }
    ClosePassedFd(socket);
    socket->passFdExpected = true;
    const AsyncSocketError error =
        AsyncTCPSocketRecv(socket, buffer, length, false, received, clientData);
    if (error != ASYNCSOCKET_SUCCESS) {
        socket->passFdExpected = false;
    }
    return error;
}

int32_t AsyncTCPSocketGetReceivedFd(AsyncSocket* base) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (!socket->isOpen()) {
        Log("SOCKET Failed to receive fd on disconnected socket!\n");
        return -1;
    }
    socket->passFdExpected = false;
    return std::exchange(socket->passFd, -1);
}

AsyncSocketError AsyncTCPSocketPeek(AsyncSocket* base, void* buffer, int32_t length,
                                    AsyncSocketRecvFn received, void* clientData) {
    static constexpr char function[] = "AsyncTCPSocketPeek";
    AsyncTCPSocket* socket = AsTCP(base);
    if (IsBlocked(socket)) {
        Warning("SOCKET %d (%d) %s: Cannot peek due to blocking recv\n", socket->id, socket->fd,
                function);
        return ASYNCSOCKET_BUSY;
    }
    if (socket->inRecvLoop && !socket->peekMode) {
        Warning("SOCKET %d (%d) %s: Cannot peek from recv callback\n", socket->id, socket->fd,
                function);
        return ASYNCSOCKET_BUSY;
    }
    if (socket->pollParams.iPoll != nullptr) {
        Warning("SOCKET Peek not supported for IVmStorePoll!\n");
        return ASYNCSOCKET_INVALID;
    }
    if (buffer == nullptr || received == nullptr || length <= 0) {
        Warning("SOCKET Peek called with invalid arguments!\n");
        return ASYNCSOCKET_INVALID;
    }
    if (!socket->isOpen()) {
        Warning("SOCKET %d (%d) peek called but state is not connected!\n", socket->id, socket->fd);
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    socket->peekMode = true;
    const AsyncSocketError error = AsyncTCPSocketRegisterRecvCb(socket);
    if (error != ASYNCSOCKET_SUCCESS) {
        Log("SOCKET %d (%d) %s: Peek failed with error %d: %s \n", socket->id, socket->fd, function,
            error, AsyncSocket_Err2String(error));
        socket->peekMode = false;
        return error;
    }
    return AsyncSocketSetRecvBuf(socket, buffer, length, true, received, clientData);
}

AsyncSocketError AsyncTCPSocketCancelRecv(AsyncSocket* base, int32_t* received, void** buffer,
                                          AsyncSocketRecvFn* callback, bool cancelOnSend) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (!socket->isOpen()) {
        Log("SOCKET Failed to cancel request on disconnected socket!\n");
        return ASYNCSOCKET_INVALID;
    }
    if (IsBlocked(socket)) {
        Log("SOCKET Cannot cancel request while a blocking recv is pending.\n");
        return ASYNCSOCKET_INVALID;
    }
    if (!cancelOnSend && (!socket->sends.empty() || IsRegistered(socket, SocketEvent::send))) {
        Log("SOCKET Can't cancel request as socket has send operation pending.\n");
        return ASYNCSOCKET_INVALID;
    }
    AsyncTCPSocketCancelRecvCb(socket);
    AsyncSocketCancelRecv(socket, received, buffer, callback);
    ClosePassedFd(socket);
    socket->passFdExpected = false;
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketFillRecvBuffer(AsyncTCPSocket* socket) {
    if (socket->recvBuf == nullptr) {
        return ASYNCSOCKET_SUCCESS;
    }
    const AsyncSocketHold held(socket);
    const bool wasInLoop = std::exchange(socket->inRecvLoop, true);
    AsyncSocketError error = ASYNCSOCKET_SUCCESS;
    int32_t length = socket->recvLen - socket->recvPos;
    while (length > 0) {
        const int32_t received = Read(socket, length);
        if (received < 1) {
            error = ReadError(socket, "recv", received);
            break;
        }
        socket->recvPos += received;
        if (AsyncSocketCheckAndDispatchRecv(socket, &error)) {
            break;
        }
        length = std::min(SSL_Pending(socket->sslSock), socket->recvLen - socket->recvPos);
    }
    socket->inRecvLoop = wasInLoop;
    return error;
}

void AsyncTCPSocketRecvCallback(AsyncTCPSocket* socket) {
    SocketPollRemove(socket, SocketEvent::receiveHeld);
    if (socket->recvBuf == nullptr || socket->inRecvLoop || socket->inBlockingRecv != 0) {
        // Nobody wants the data now, and it would be announced again and again. Whoever reads at
        // present registers again.
        SocketPollRemove(socket, SocketEvent::receive);
        return;
    }
    const AsyncSocketError error =
        socket->peekMode ? FillOnPeek(socket) : AsyncTCPSocketFillRecvBuffer(socket);
    if (error == ASYNCSOCKET_GENERIC || error == ASYNCSOCKET_REMOTE_DISCONNECT) {
        SocketPollRemove(socket, SocketEvent::receive);  // once is enough
        AsyncSocketHandleError(socket, error);
    } else if (socket->isOpen() && socket->recvBuf != nullptr &&
               AsyncTCPSocketRegisterRecvCb(socket) != ASYNCSOCKET_SUCCESS) {
        AsyncSocketHandleError(socket, ASYNCSOCKET_POLL);
    }
}
