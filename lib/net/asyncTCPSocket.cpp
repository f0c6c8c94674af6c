// The life of stream sockets: made over a descriptor, cancelled, closed.
#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

// Stores the limit for FlushBeforeClose: 0 closes without flushing, and a negative value waits
// without limit, since SocketDeadline takes it so.
AsyncSocketError SetCloseOptions(AsyncSocket* socket, int32_t flushLimitMs, void* unused) {
    if (unused != nullptr) {
        return ASYNCSOCKET_INVALID;
    }
    AsTCP(socket)->flushLimitMs = flushLimitMs;
    return ASYNCSOCKET_SUCCESS;
}

void Destroy(AsyncSocket* socket) {
    delete AsTCP(socket);
}

// Takes over `sslSock` on success alone. After a failure it is still the caller's, which is why
// AsyncTCPSocketAttachToFd shuts it down then.
AsyncTCPSocket* AttachToSSLSock(SSLSock* sslSock, const AsyncSocketPollParams* pollParams,
                                AsyncSocketError* error) {
    const int fd = SSL_GetFd(sslSock);
    // Reads run under the socket's lock and count on EAGAIN to learn that they have to wait; a
    // blocking descriptor would make them sleep with the lock held. F_SETFL replaces the flags, so
    // the present ones are kept.
    const int flags = fcntl(fd, F_GETFL);
    if (flags == -1 || ((flags & O_NONBLOCK) == 0 && fcntl(fd, F_SETFL, flags | O_NONBLOCK) != 0)) {
        Log("SOCKET failed to make fd %d non-blocking!: %d, %s\n", fd, errno, Err_ErrString());
        return SocketFailure(error, ASYNCSOCKET_GENERIC);
    }
    AsyncTCPSocket* socket = AsyncTCPSocketCreate(pollParams);
    socket->state = AsyncSocketConnected;
    socket->sslSock = sslSock;
    socket->fd = fd;
    SSL_SetCloseOnShutdownFlag(sslSock);
    return socket;
}

// A failed flush doesn't stop the closing: with a limit of 500 and a peer that reads nothing, the
// flush times out after about 500 ms and the result is still ASYNCSOCKET_SUCCESS.
// ASYNCSOCKET_CLOSED means that somebody else closed the socket meanwhile. The flush releases the
// lock while it waits, so the caller needs a reference.
AsyncSocketError FlushBeforeClose(AsyncTCPSocket* socket, const char* what) {
    if (socket->flushLimitMs != 0 && socket->state == AsyncSocketConnected && !socket->errorSeen) {
        const AsyncSocketError error = AsyncTCPSocket_Flush(socket, socket->flushLimitMs);
        if (error != ASYNCSOCKET_SUCCESS && socket->state != AsyncSocketClosed) {
            Log("SOCKET %d (%d) AsyncTCPSocket_Flush failed: %s. %s\n", socket->id, socket->fd,
                AsyncSocket_Err2String(error), what);
        }
    }
    // Its callbacks and other threads may have closed the socket.
    return socket->state == AsyncSocketClosed ? ASYNCSOCKET_CLOSED : ASYNCSOCKET_SUCCESS;
}

// The poll callback goes first, so that none stays registered for a request that is gone. The
// socket may have been closed when this returns, so callers hold a reference.
void CancelCallbacks(AsyncTCPSocket* socket) {
    AsyncTCPSocketCancelRecvCb(socket);
    AsyncSocketCancelRecv(socket, nullptr, nullptr, nullptr);
    AsyncTCPSocketCancelSends(socket);
}

// Ends the connection. Threads that wait for the descriptor keep it open, and wouldn't notice. Only
// for them is a connection shut down: its descriptor may have been handed on to somebody.
void EndStream(AsyncTCPSocket* socket, bool wasListening) {
    // The callers have already set the state to closed, hence the parameter. Threads woken by the
    // shutdown take the lock again and find that state.
    if (socket->waiters != 0 || wasListening) {
        shutdown(socket->fd, SHUT_RDWR);
    }
    // The number of a closed descriptor may be given to a new file, so the record forgets it.
    SSL_Shutdown(socket->sslSock);
    socket->sslSock = nullptr;
    socket->fd = -1;
}

}  // namespace

// Operations not named here, such as those of web sockets, are NULL. The table's address also
// identifies the kind: AsyncSocket_TCPDrainRecv compares it.
const AsyncSocketVTable asyncTCPSocketVTable = {
    .GetState = AsyncSocketGetState,
    .SetOption = AsyncTCPSocketSetOption,
    .GetOption = AsyncTCPSocketGetOption,
    .GetGenericErrno = AsyncTCPSocketGetGenericErrno,
    .GetFd = AsyncTCPSocketGetFd,
    .GetRemoteIPStr = AsyncTCPSocketGetRemoteIPStr,
    .GetRemotePort = AsyncTCPSocketGetRemotePort,
    .GetINETIPStr = AsyncTCPSocketGetINETIPStr,
    .GetPort = AsyncTCPSocketGetPort,
    .SetCloseOptions = SetCloseOptions,
    .ConnectSSL = AsyncTCPSocketConnectSSL,
    .StartSslConnect = AsyncTCPSocketStartSslConnect,
    .AcceptSSL = AsyncTCPSocketAcceptSSL,
    .StartSslAccept = AsyncTCPSocketStartSslAccept,
    .Flush = AsyncTCPSocket_Flush,
    .Recv = AsyncTCPSocketRecv,
    .RecvPassedFd = AsyncTCPSocketRecvPassedFd,
    .GetReceivedFd = AsyncTCPSocketGetReceivedFd,
    .Send = AsyncTCPSocketSend,
    .IsSendBufferFull = AsyncTCPSocketIsSendBufferFull,
    .Close = AsyncTCPSocketClose,
    .CloseWrite = AsyncTCPSocketCloseWrite,
    .CancelRecv = AsyncTCPSocketCancelRecv,
    .CancelCbForClose = AsyncTCPSocketCancelCbForClose,
    .GetLocalYoxiAddress = AsyncTCPSocketGetLocalYoxiAddress,
    .GetRemoteYoxiAddress = AsyncTCPSocketGetRemoteYoxiAddress,
    .RecvBlocking = AsyncTCPSocketRecvBlocking,
    .RecvPartialBlocking = AsyncTCPSocketRecvPartialBlocking,
    .SendBlocking = AsyncTCPSocketSendBlocking,
    .DoOneMsg = AsyncTCPSocketDoOneMsg,
    .WaitForConnection = AsyncTCPSocketWaitForConnection,
    .WaitForReadMultiple = AsyncTCPSocketWaitForReadMultiple,
    .Peek = AsyncTCPSocketPeek,
    .Destroy = Destroy,
};

AsyncSocketError AsyncTCPSocket_Init(void) {
    return ASYNCSOCKET_SUCCESS;
}

// The braces zero the record, as AsyncSocketInitSocket requires. The descriptors need an explicit
// -1, because 0 is a valid one.
AsyncTCPSocket* AsyncTCPSocketCreate(const AsyncSocketPollParams* pollParams) {
    auto* socket = new AsyncTCPSocket{};
    AsyncSocketInitSocket(socket, pollParams, &asyncTCPSocketVTable);
    socket->fd = -1;
    socket->passFd = -1;
    return socket;
}

AsyncTCPSocket* AsyncTCPSocketAttachToFd(int32_t descriptor,
                                         const AsyncSocketPollParams* pollParams,
                                         AsyncSocketError* error) {
    SSLSock* sslSock = SSL_New(descriptor, false);
    if (sslSock == nullptr) {
        return SocketFailure(error, ASYNCSOCKET_LISTEN);
    }
    AsyncTCPSocket* socket = AttachToSSLSock(sslSock, pollParams, error);
    if (socket == nullptr) {
        SSL_Shutdown(sslSock);
    }
    return socket;
}

// Unlike AsyncTCPSocketClose this neither flushes nor removes poll callbacks nor cancels requests,
// so it suits a socket that has none of them.
void AsyncTCPSocketDiscard(AsyncTCPSocket* socket) {
    const bool wasListening = socket->state == AsyncSocketListening;
    socket->state = AsyncSocketClosed;
    EndStream(socket, wasListening);
    AsyncSocketTeardownSocket(socket);
}

AsyncSocket* AsyncSocket_AttachToFd(int32_t descriptor, const AsyncSocketPollParams* pollParams,
                                    AsyncSocketError* error) {
    return AsyncTCPSocketAttachToFd(descriptor, pollParams, error);
}

AsyncSocket* AsyncSocket_AttachToSSLSock(SSLSock* sslSock, const AsyncSocketPollParams* pollParams,
                                         AsyncSocketError* error) {
    return AttachToSSLSock(sslSock, pollParams, error);
}

AsyncSocketError AsyncTCPSocketCancelCbForClose(AsyncSocket* base) {
    AsyncTCPSocket* socket = AsTCP(base);
    // AsyncTCPSocketClose flushes and cancels for the connected states alone, so after this change
    // it does neither again.
    if (socket->isOpen()) {
        socket->state = AsyncSocketCBCancelled;
    }
    const AsyncSocketHold held(socket);
    CancelCallbacks(socket);
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketCloseWrite(AsyncSocket* base) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (socket->state != AsyncSocketConnected || SSL_IsEncrypted(socket->sslSock)) {
        return ASYNCSOCKET_INVALID;
    }
    const AsyncSocketHold held(socket);
    if (FlushBeforeClose(socket, "(ignored).") != ASYNCSOCKET_SUCCESS) {
        return ASYNCSOCKET_CLOSED;
    }
    // Set before the sends are cancelled, so that code run by the cancelling already sees a stream
    // for reading only. If that code closes the socket, `fd` is -1 and there is nothing to shut
    // down.
    socket->state = AsyncSocketConnectedRdonly;
    AsyncTCPSocketCancelSends(socket);
    if (socket->state == AsyncSocketClosed) {
        return ASYNCSOCKET_CLOSED;
    }
    if (shutdown(socket->fd, SHUT_WR) != 0) {
        socket->genericErrno = errno;
        Log("SOCKET %d (%d) shutdown error %d: %s\n", socket->id, socket->fd, errno,
            Err_ErrString());
        return ASYNCSOCKET_GENERIC;
    }
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketClose(AsyncSocket* base) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (socket->state == AsyncSocketClosed) {
        Warning("%s() called on already closed asock!\n", "AsyncTCPSocketClose");
        return ASYNCSOCKET_CLOSED;
    }
    const AsyncSocketHold held(socket);
    // A parent of listeners has no stream of its own to flush or end; each listener still open
    // goes through its own close. The parent is marked first, so a thread in PollWork finds its
    // owner closed whichever listener wakes it.
    if (socket->listener4 != nullptr || socket->listener6 != nullptr) {
        socket->state = AsyncSocketClosed;
        for (AsyncTCPSocket* listener : {socket->listener4, socket->listener6}) {
            if (listener != nullptr && listener->state != AsyncSocketClosed) {
                AsyncSocket_Close(listener);
            }
        }
        AsyncSocketTeardownSocket(socket);
        return ASYNCSOCKET_SUCCESS;
    }
    // If another thread closed the socket during the flush, it has also given up the creation's
    // reference, and going on would give it up twice.
    if (FlushBeforeClose(socket, "Closing now.") != ASYNCSOCKET_SUCCESS) {
        return ASYNCSOCKET_CLOSED;
    }

    // Read after the flush, during which others may have changed it. Once the state is closed, a
    // callback that closes the socket again gets ASYNCSOCKET_CLOSED instead of running the code
    // below a second time.
    const AsyncSocketState before = socket->state;
    socket->state = AsyncSocketClosed;
    // Each is tried, as the state doesn't tell which are registered. Receiving and sending are
    // left to CancelCallbacks.
    for (const SocketEvent event :
         {SocketEvent::connected, SocketEvent::connectedAtOnce, SocketEvent::accept,
          SocketEvent::acceptAgain, SocketEvent::tlsRead, SocketEvent::tlsWrite}) {
        SocketPollRemove(socket, event);
    }
    socket->tlsFinished = nullptr;
    if (before == AsyncSocketConnected || before == AsyncSocketConnectedRdonly) {
        CancelCallbacks(socket);
    }
    EndStream(socket, before == AsyncSocketListening);
    ClosePassedFd(socket);
    AsyncSocketTeardownSocket(socket);
    return ASYNCSOCKET_SUCCESS;
}
