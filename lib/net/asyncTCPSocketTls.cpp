// TLS on stream sockets: handshakes that wait, and handshakes in steps on the poll loop.
#include <utility>

#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"

namespace {

// Clears the callback before calling it, so that the callback may start another handshake, which
// MayStart refuses as long as tlsFinished is set.
void Finish(AsyncTCPSocket* socket, bool done) {
    std::exchange(socket->tlsFinished, nullptr)(done, socket, socket->tlsClientData);
}

// Does the first step at once, so the callback may run before this returns. ASYNCSOCKET_SUCCESS
// says that the handshake began, not how it ended. When the setup failed, the caller gets both the
// callback with FALSE and an error.
AsyncSocketError Start(AsyncTCPSocket* socket, bool accepts, bool isSetUp,
                       AsyncSocketSslConnectFn finished, void* clientData) {
    if (!isSetUp) {
        finished(false, socket, clientData);
        return ASYNCSOCKET_GENERIC;
    }
    socket->tlsFinished = finished;
    socket->tlsClientData = clientData;
    socket->tlsAccepts = accepts;
    // The callback may close the socket within the first step.
    const AsyncSocketHold held(socket);
    AsyncTCPSocketTlsCallback(socket);
    return ASYNCSOCKET_SUCCESS;
}

// A callback that is set marks a handshake under way.
bool MayStart(const AsyncTCPSocket* socket) {
    if (socket->tlsFinished != nullptr) {
        Log("SOCKET %d (%d) An SSL operation was already initiated.\n", socket->id, socket->fd);
        return false;
    }
    return socket->state == AsyncSocketConnected;
}

}  // namespace

bool AsyncTCPSocketConnectSSL(AsyncSocket* base, TlsVerifyParams* verify, const char* hostName,
                              SSL_CTX* context) {
    const AsyncTCPSocket* socket = AsTCP(base);
    return socket->state == AsyncSocketConnected &&
           SSL_ConnectAndVerifyWithContext(
               socket->sslSock, verify, hostName,
               context == nullptr ? SSL_DefaultClientContext() : context);
}

bool AsyncTCPSocketAcceptSSL(AsyncSocket* base, SSL_CTX* context) {
    const AsyncTCPSocket* socket = AsTCP(base);
    return socket->state == AsyncSocketConnected &&
           (context == nullptr ? SSL_Accept(socket->sslSock)
                               : SSL_AcceptWithContext(socket->sslSock, context));
}

AsyncSocketError AsyncTCPSocketStartSslConnect(AsyncSocket* base, TlsVerifyParams* verify,
                                               const char* hostName, SSL_CTX* context,
                                               AsyncSocketSslConnectFn finished, void* clientData) {
    AsyncTCPSocket* socket = AsTCP(base);
    // The setup is evaluated after MayStart agreed, so a refused call doesn't touch the handshake
    // that is under way. Its callback isn't called either.
    return MayStart(socket) ? Start(socket, false,
                                    SSL_SetupConnectAndVerifyWithContext(socket->sslSock, verify,
                                                                         hostName, context),
                                    finished, clientData)
                            : ASYNCSOCKET_GENERIC;
}

AsyncSocketError AsyncTCPSocketStartSslAccept(AsyncSocket* base, SSL_CTX* context,
                                              AsyncSocketSslAcceptFn finished, void* clientData) {
    AsyncTCPSocket* socket = AsTCP(base);
    return MayStart(socket)
               ? Start(socket, true, SSL_SetupAcceptWithContext(socket->sslSock, context), finished,
                       clientData)
               : ASYNCSOCKET_GENERIC;
}

// Does one step of the handshake, from Start or from the poll loop. A positive result means done,
// a negative one failed, and 0 that TLS has to wait for the peer or for room to write.
void AsyncTCPSocketTlsCallback(AsyncTCPSocket* socket) {
    const int32_t result = socket->tlsAccepts ? SSL_TryCompleteAccept(socket->sslSock)
                                              : SSL_TryCompleteConnect(socket->sslSock);
    if (result != 0) {
        Finish(socket, result > 0);
        return;
    }
    // Waits for the one direction that TLS asks for, which can change from step to step.
    if (!SocketPollAdd(
            socket, SSL_WantRead(socket->sslSock) ? SocketEvent::tlsRead : SocketEvent::tlsWrite)) {
        Log("SOCKET %d (%d) failed to reinstall ssl %s callback!\n", socket->id, socket->fd,
            socket->tlsAccepts ? "accept" : "connect");
        // No event would continue the handshake now, so it ends here and the owner isn't left
        // waiting.
        Finish(socket, false);
    }
}
