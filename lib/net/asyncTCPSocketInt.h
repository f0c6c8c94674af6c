// The stream sockets: TCP, Unix-domain and vsock, listening ones included.
//
// Each is a descriptor that doesn't block, within an SSLSock of the host, which passes plain bytes
// until TLS is asked for. asyncTCPSocket.cpp makes and ends them, and the other files hold what
// their names say. Everything here runs under the socket's lock.
#pragma once

#include <sys/socket.h>

#include <deque>

#include "base/owned.h"
#include "net/asyncSocketInt.h"

struct SocketAddress {
    sockaddr_storage storage;
    socklen_t length;
};

// What a socket waits for with the poll loop. The numbers are rows of a table.
enum class SocketEvent : uint8_t {
    connected,
    connectedAtOnce,  // a timer, as all that happens without the descriptor
    accept,
    acceptAgain,
    receive,
    receiveHeld,  // TLS holds data, which makes no descriptor readable
    send,
    tlsRead,
    tlsWrite,
};

// A send that somebody waits for.
struct BlockingSend {
    int32_t sent = 0;
    bool isOver = false;
};

struct QueuedSend {
    const void* buffer;  // NULL for a descriptor, which follows the data it was sent with
    int32_t length;
    int32_t descriptor;
    AsyncSocketSendFn sent;
    void* clientData;
    BlockingSend* waiter;
    Owned<void> owned;  // the buffer, if it is the socket's own
};

struct AsyncTCPSocket : AsyncSocket {
    int32_t fd;  // -1 for the parent of two listeners, and after the close
    SSLSock* sslSock;
    int32_t genericErrno;
    SocketAddress localAddr;
    SocketAddress remoteAddr;
    AsyncSocketConnectFn connectFn;
    void* clientData;

    AsyncSocketSslConnectFn tlsFinished;  // while a handshake runs in steps
    void* tlsClientData;
    bool tlsAccepts;

    uint32_t registered;  // a bit for each SocketEvent
    uint32_t armed;       // those that the host's own poll loop has at present
    uint32_t waiters;     // threads in poll() with the descriptor

    int32_t flushLimitMs;  // of a close

    std::deque<QueuedSend> sends;
    int32_t sendPos;  // bytes of the first that were written
    bool sendBufFull;
    bool sendLowLatency;

    bool inRecvLoop;
    uint32_t inBlockingRecv;
    bool peekMode;
    bool passFdExpected;
    int32_t passFd;  // received and not yet taken, or -1

    AsyncTCPSocket* listener4;
    AsyncTCPSocket* listener6;

    bool isOpen() const {
        return state == AsyncSocketConnected || state == AsyncSocketConnectedRdonly;
    }
};

inline AsyncTCPSocket* AsTCP(AsyncSocket* socket) {
    return static_cast<AsyncTCPSocket*>(socket);
}

// The result of a creator that failed.
inline AsyncTCPSocket* SocketFailure(AsyncSocketError* out, AsyncSocketError error) {
    if (out != nullptr) {
        *out = error;
    }
    return nullptr;
}

extern const AsyncSocketVTable asyncTCPSocketVTable;

extern "C" {
AsyncSocketError AsyncTCPSocket_Init(void);
AsyncSocketError AsyncTCPSocket_Flush(AsyncSocket* socket, int32_t timeoutMs);
}

// --- asyncTCPSocketPoll.cpp

bool SocketPollAdd(AsyncTCPSocket* socket, SocketEvent event);
// FALSE when it wasn't registered.
bool SocketPollRemove(AsyncTCPSocket* socket, SocketEvent event);
inline bool IsRegistered(const AsyncTCPSocket* socket, SocketEvent event) {
    return (socket->registered >> static_cast<uint32_t>(event) & 1) != 0;
}

// --- asyncTCPSocket.cpp

AsyncTCPSocket* AsyncTCPSocketCreate(const AsyncSocketPollParams* pollParams);
// On a failure the descriptor or SSLSock stays with the caller.
AsyncTCPSocket* AsyncTCPSocketAttachToFd(int32_t descriptor,
                                         const AsyncSocketPollParams* pollParams,
                                         AsyncSocketError* error);
// Ends a socket that nobody has seen yet.
void AsyncTCPSocketDiscard(AsyncTCPSocket* socket);
AsyncSocketError AsyncTCPSocketClose(AsyncSocket* socket);
AsyncSocketError AsyncTCPSocketCloseWrite(AsyncSocket* socket);
AsyncSocketError AsyncTCPSocketCancelCbForClose(AsyncSocket* socket);

// --- asyncTCPSocketConnect.cpp

// The address in text goes to `printable`, which may be NULL. Any family for 0.
bool AsyncTCPSocketResolveAddr(const char* host, uint32_t port, int32_t family, bool passive,
                               SocketAddress* address, Owned<char>* printable);
bool UnixDomainAddress(const char* path, SocketAddress* address);
SocketAddress VsockAddress(uint32_t contextId, uint32_t port);
// Finds out how the connect went, and tells the owner when it went well.
AsyncSocketError AsyncTCPSocketConnectInternal(AsyncTCPSocket* socket);
void AsyncTCPSocketConnectCallback(AsyncTCPSocket* socket);

// --- asyncTCPSocketListen.cpp

AsyncSocketError AsyncTCPSocketAccept(AsyncTCPSocket* listener);
void AsyncTCPSocketAcceptCallback(AsyncTCPSocket* listener);
void AsyncTCPSocketAcceptAgain(AsyncTCPSocket* listener);

// --- asyncTCPSocketReceive.cpp

AsyncSocketError AsyncTCPSocketRecv(AsyncSocket* socket, void* buffer, int32_t length, bool partial,
                                    AsyncSocketRecvFn received, void* clientData);
AsyncSocketError AsyncTCPSocketRecvPassedFd(AsyncSocket* socket, void* buffer, int32_t length,
                                            AsyncSocketRecvFn received, void* clientData);
int32_t AsyncTCPSocketGetReceivedFd(AsyncSocket* socket);
AsyncSocketError AsyncTCPSocketPeek(AsyncSocket* socket, void* buffer, int32_t length,
                                    AsyncSocketRecvFn received, void* clientData);
AsyncSocketError AsyncTCPSocketCancelRecv(AsyncSocket* socket, int32_t* received, void** buffer,
                                          AsyncSocketRecvFn* callback, bool cancelOnSend);
AsyncSocketError AsyncTCPSocketRegisterRecvCb(AsyncTCPSocket* socket);
void AsyncTCPSocketCancelRecvCb(AsyncTCPSocket* socket);
AsyncSocketError AsyncTCPSocketFillRecvBuffer(AsyncTCPSocket* socket);
void AsyncTCPSocketRecvCallback(AsyncTCPSocket* socket);
void ClosePassedFd(AsyncTCPSocket* socket);

// --- asyncTCPSocketSend.cpp

AsyncSocketError AsyncTCPSocketSend(AsyncSocket* socket, const void* buffer, int32_t length,
                                    AsyncSocketSendFn sent, void* clientData);
int32_t AsyncTCPSocketIsSendBufferFull(AsyncSocket* socket);
// Writes queued sends until all are gone or the system takes no more.
AsyncSocketError AsyncTCPSocketWriteBuffers(AsyncTCPSocket* socket);
void AsyncTCPSocketSendCallback(AsyncTCPSocket* socket);
// Ends all queued sends with their callbacks.
void AsyncTCPSocketCancelSends(AsyncTCPSocket* socket);
AsyncSocketError AsyncTCPSocketSendBlocking(AsyncSocket* socket, const void* buffer, int32_t length,
                                            int32_t* sent, int32_t timeoutMs);

// The same, but what is `isWhole` goes out to its end, sooner or later, once it has begun.
AsyncSocketError AsyncTCPSocketSendAndWait(AsyncSocket* socket, const void* buffer, int32_t length,
                                           int32_t* sent, int32_t timeoutMs, bool isWhole);

// --- asyncTCPSocketTls.cpp

bool AsyncTCPSocketConnectSSL(AsyncSocket* socket, TlsVerifyParams* verify, const char* hostName,
                              SSL_CTX* context);
AsyncSocketError AsyncTCPSocketStartSslConnect(AsyncSocket* socket, TlsVerifyParams* verify,
                                               const char* hostName, SSL_CTX* context,
                                               AsyncSocketSslConnectFn finished, void* clientData);
bool AsyncTCPSocketAcceptSSL(AsyncSocket* socket, SSL_CTX* context);
AsyncSocketError AsyncTCPSocketStartSslAccept(AsyncSocket* socket, SSL_CTX* context,
                                              AsyncSocketSslAcceptFn finished, void* clientData);
void AsyncTCPSocketTlsCallback(AsyncTCPSocket* socket);

// --- asyncTCPSocketBlocking.cpp

// Milliseconds until a time limit; a negative limit stays one.
class SocketDeadline {
public:
    explicit SocketDeadline(int32_t limitMs);
    int32_t Left() const;  // never below 0 unless there is no limit
    bool HasPassed() const {
        return Left() == 0;
    }

private:
    const bool mIsLimited;
    const uint64_t mEnd;
};

// Waits without the socket's lock until the socket is ready, or one of its two listeners.
AsyncSocketError AsyncTCPSocketPoll(AsyncTCPSocket* socket, bool read, int32_t timeoutMs,
                                    AsyncTCPSocket** ready);
AsyncSocketError AsyncTCPSocketRecvBlocking(AsyncSocket* socket, void* buffer, int32_t length,
                                            int32_t* received, int32_t timeoutMs);
AsyncSocketError AsyncTCPSocketRecvPartialBlocking(AsyncSocket* socket, void* buffer,
                                                   int32_t length, int32_t* received,
                                                   int32_t timeoutMs);
AsyncSocketError AsyncTCPSocketDoOneMsg(AsyncSocket* socket, bool read, int32_t timeoutMs);
AsyncSocketError AsyncTCPSocketWaitForConnection(AsyncSocket* socket, int32_t timeoutMs);
AsyncSocketError AsyncTCPSocketWaitForReadMultiple(AsyncSocket** sockets, int32_t count,
                                                   int32_t timeoutMs, int32_t* ready);

// --- asyncTCPSocketOptions.cpp

AsyncSocketError AsyncTCPSocketSetOption(AsyncSocket* socket, uint32_t layer, uint32_t name,
                                         const void* value, uint32_t length);
AsyncSocketError AsyncTCPSocketGetOption(AsyncSocket* socket, uint32_t layer, uint32_t name,
                                         void* value, uint32_t* length);
int32_t AsyncTCPSocketGetGenericErrno(AsyncSocket* socket);
int32_t AsyncTCPSocketGetFd(AsyncSocket* socket);
AsyncSocketError AsyncTCPSocketGetRemoteIPStr(AsyncSocket* socket, char** address);
AsyncSocketError AsyncTCPSocketGetRemotePort(AsyncSocket* socket, uint32_t* port);
AsyncSocketError AsyncTCPSocketGetINETIPStr(AsyncSocket* socket, int32_t family, char** address);
int32_t AsyncTCPSocketGetPort(AsyncSocket* socket);
AsyncSocketError AsyncTCPSocketGetLocalYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                   uint32_t* port);
AsyncSocketError AsyncTCPSocketGetRemoteYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                    uint32_t* port);
// The port in an address, -1 for a Unix-domain one.
int32_t PortOf(const SocketAddress& address);
