// What the kinds of asynchronous sockets share: the head of every socket, the table of operations,
// and the bookkeeping of a receive request.
//
// A kind derives its record from AsyncSocket. References and all other fields are touched under the
// socket's lock only.
#pragma once

#include <vector>

#include "net/asyncSocket.h"

// A kind's operations, in the order of AsyncSocket's functions of the same names; NULL for what the
// kind doesn't have.
struct AsyncSocketVTable {
    AsyncSocketState (*GetState)(AsyncSocket*);
    AsyncSocketError (*SetOption)(AsyncSocket*, uint32_t layer, uint32_t name, const void* value,
                                  uint32_t length);
    AsyncSocketError (*GetOption)(AsyncSocket*, uint32_t layer, uint32_t name, void* value,
                                  uint32_t* length);
    int32_t (*GetGenericErrno)(AsyncSocket*);
    int32_t (*GetFd)(AsyncSocket*);
    AsyncSocketError (*GetRemoteIPStr)(AsyncSocket*, char** address);
    AsyncSocketError (*GetRemotePort)(AsyncSocket*, uint32_t* port);
    AsyncSocketError (*GetINETIPStr)(AsyncSocket*, int32_t family, char** address);
    int32_t (*GetPort)(AsyncSocket*);
    AsyncSocketError (*SetCloseOptions)(AsyncSocket*, int32_t flushLimitMs, void* unused);
    bool (*ConnectSSL)(AsyncSocket*, TlsVerifyParams* verify, const char* hostName,
                       SSL_CTX* context);
    AsyncSocketError (*StartSslConnect)(AsyncSocket*, TlsVerifyParams* verify, const char* hostName,
                                        SSL_CTX* context, AsyncSocketSslConnectFn finished,
                                        void* clientData);
    bool (*AcceptSSL)(AsyncSocket*, SSL_CTX* context);
    AsyncSocketError (*StartSslAccept)(AsyncSocket*, SSL_CTX* context,
                                       AsyncSocketSslAcceptFn finished, void* clientData);
    AsyncSocketError (*Flush)(AsyncSocket*, int32_t timeoutMs);
    AsyncSocketError (*Recv)(AsyncSocket*, void* buffer, int32_t length, bool partial,
                             AsyncSocketRecvFn received, void* clientData);
    AsyncSocketError (*RecvPassedFd)(AsyncSocket*, void* buffer, int32_t length,
                                     AsyncSocketRecvFn received, void* clientData);
    int32_t (*GetReceivedFd)(AsyncSocket*);
    AsyncSocketError (*Send)(AsyncSocket*, const void* buffer, int32_t length,
                             AsyncSocketSendFn sent, void* clientData);
    int32_t (*IsSendBufferFull)(AsyncSocket*);
    AsyncSocketError (*GetNetworkStats)(AsyncSocket*, void* statistics);
    AsyncSocketError (*GetSNIHostname)(AsyncSocket*, const char** hostName);
    AsyncSocketError (*Close)(AsyncSocket*);
    AsyncSocketError (*CloseWrite)(AsyncSocket*);
    AsyncSocketError (*CancelRecv)(AsyncSocket*, int32_t* received, void** buffer,
                                   AsyncSocketRecvFn* callback, bool cancelOnSend);
    AsyncSocketError (*CancelCbForClose)(AsyncSocket*);
    AsyncSocketError (*GetLocalYoxiAddress)(AsyncSocket*, uint32_t* contextId, uint32_t* port);
    AsyncSocketError (*GetRemoteYoxiAddress)(AsyncSocket*, uint32_t* contextId, uint32_t* port);
    int32_t (*GetWebSocketError)(AsyncSocket*);
    const char* (*GetWebSocketURI)(AsyncSocket*);
    const char* (*GetWebSocketCookie)(AsyncSocket*);
    uint16_t (*GetWebSocketCloseStatus)(AsyncSocket*);
    const char* (*GetWebSocketProtocol)(AsyncSocket*);
    AsyncSocketError (*SetWebSocketCookie)(AsyncSocket*, void* unused, const char* path,
                                           const char* sessionId);
    AsyncSocketError (*SetDelayWebSocketUpgradeResponse)(AsyncSocket*, bool delay);
    AsyncSocketError (*RecvBlocking)(AsyncSocket*, void* buffer, int32_t length, int32_t* received,
                                     int32_t timeoutMs);
    AsyncSocketError (*RecvPartialBlocking)(AsyncSocket*, void* buffer, int32_t length,
                                            int32_t* received, int32_t timeoutMs);
    AsyncSocketError (*SendBlocking)(AsyncSocket*, const void* buffer, int32_t length,
                                     int32_t* sent, int32_t timeoutMs);
    AsyncSocketError (*DoOneMsg)(AsyncSocket*, bool read, int32_t timeoutMs);
    AsyncSocketError (*WaitForConnection)(AsyncSocket*, int32_t timeoutMs);
    AsyncSocketError (*WaitForReadMultiple)(AsyncSocket** sockets, int32_t count, int32_t timeoutMs,
                                            int32_t* ready);
    AsyncSocketError (*Peek)(AsyncSocket*, void* buffer, int32_t length, AsyncSocketRecvFn received,
                             void* clientData);
    void (*Destroy)(AsyncSocket*);  // frees the record; the socket was closed before
};

struct AsyncSocket {
    uint32_t id;
    uint32_t refCount;
    AsyncSocketPollParams pollParams;
    AsyncSocketState state;
    bool inited;
    bool errorSeen;  // closing then waits for no sends
    AsyncSocketErrorFn errorFn;
    void* errorClientData;
    void* recvBuf;  // of the pending request, or NULL
    int32_t recvPos;
    int32_t recvLen;
    AsyncSocketRecvFn recvFn;
    void* recvClientData;
    bool recvFireOnPartial;
    const AsyncSocketVTable* vt;
};

extern "C" {

// The caller's record is all zero. Returns the new id. NULL parameters mean defaults.
uint32_t AsyncSocketInitSocket(AsyncSocket* socket, const AsyncSocketPollParams* pollParams,
                               const AsyncSocketVTable* vt);
// The end of every close: gives up the reference of the socket's creation.
void AsyncSocketTeardownSocket(AsyncSocket* socket);

// Between the two the caller holds the lock, if there is one, and a reference. The socket may be
// gone after the second.
void AsyncSocketLock(AsyncSocket* socket);
void AsyncSocketUnlock(AsyncSocket* socket);
bool AsyncSocketIsLocked(const AsyncSocket* socket);
void AsyncSocketAddRef(AsyncSocket* socket);
void AsyncSocketRelease(AsyncSocket* socket);

AsyncSocketState AsyncSocketGetState(AsyncSocket* socket);
void AsyncSocketSetState(AsyncSocket* socket, AsyncSocketState state);
AsyncSocketPollParams* AsyncSocketGetPollParams(AsyncSocket* socket);

// Tells the owner, or closes the socket when nobody listens. The caller holds a reference.
void AsyncSocketHandleError(AsyncSocket* socket, AsyncSocketError error);

// Installs a receive request.
AsyncSocketError AsyncSocketSetRecvBuf(AsyncSocket* socket, void* buffer, int32_t length,
                                       bool partial, AsyncSocketRecvFn received, void* clientData);
// After bytes were added to the request: calls the owner when it has what it asked for. TRUE when
// the kind must read no further, because the owner closed the socket or left no request.
bool AsyncSocketCheckAndDispatchRecv(AsyncSocket* socket, AsyncSocketError* error);
// Hands the request back and forgets it.
void AsyncSocketCancelRecv(AsyncSocket* socket, int32_t* received, void** buffer,
                           AsyncSocketRecvFn* callback);

// The first place in the text where the pattern stands, ignoring case, or NULL.
const char* stristr(const char* text, const char* pattern);
}

// Holds the lock and a reference as long as it lives.
class AsyncSocketGuard {
public:
    explicit AsyncSocketGuard(AsyncSocket* socket) : mSocket(socket) {
        AsyncSocketLock(mSocket);
    }
    ~AsyncSocketGuard() {
        AsyncSocketUnlock(mSocket);
    }
    AsyncSocketGuard(const AsyncSocketGuard&) = delete;
    AsyncSocketGuard& operator=(const AsyncSocketGuard&) = delete;

private:
    AsyncSocket* mSocket;
};

// Holds a reference as long as it lives, under the lock.
class AsyncSocketHold {
public:
    explicit AsyncSocketHold(AsyncSocket* socket) : mSocket(socket) {
        AsyncSocketAddRef(mSocket);
    }
    ~AsyncSocketHold() {
        AsyncSocketRelease(mSocket);
    }
    AsyncSocketHold(const AsyncSocketHold&) = delete;
    AsyncSocketHold& operator=(const AsyncSocketHold&) = delete;

private:
    AsyncSocket* mSocket;
};

// The locks of several sockets, taken in the order of their addresses by everybody.
class AsyncSocketLocks {
public:
    AsyncSocketLocks(AsyncSocket* const* sockets, int32_t count);
    void Acquire() const;
    void Release() const;

private:
    std::vector<MXUserRecLock*> mLocks;
};
