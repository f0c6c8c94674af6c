// Sockets that work through callbacks, of several kinds behind one handle: TCP, Unix-domain and
// vsock streams, plain or with TLS, and WebSockets.
//
// Sockets have no thread of their own. Callbacks run on the thread of the poll loop (thread/poll.h)
// or within a call that waits. Any thread may use a socket that was made with a lock, and callbacks
// run under that lock; without one, all use has to come from the poll thread.
//
// Whoever receives a socket closes it, also after an error. Only the callbacks of sends that were
// still queued are called by the close, and nothing afterwards. Buffers stay the caller's: a sent
// one must live until its callback has run, a receiving one until the request was cancelled or the
// socket closed.
#pragma once

#include <cstdint>

#include "platform/ssl.h"
#include "thread/poll.h"

struct AsyncSocket;
struct MXUserRecLock;

enum AsyncSocketError : uint32_t {
    ASYNCSOCKET_SUCCESS = 0,
    ASYNCSOCKET_GENERIC = 1,
    ASYNCSOCKET_TIMEOUT = 2,
    ASYNCSOCKET_NOT_CONNECTED = 3,
    ASYNCSOCKET_REMOTE_DISCONNECT = 4,
    ASYNCSOCKET_INVALID = 5,
    ASYNCSOCKET_CONNECT = 6,
    ASYNCSOCKET_ACCEPT = 7,
    ASYNCSOCKET_POLL = 8,
    ASYNCSOCKET_CLOSED = 9,
    ASYNCSOCKET_BIND = 10,
    ASYNCSOCKET_BIND_IN_USE = 11,
    ASYNCSOCKET_LISTEN = 12,
    ASYNCSOCKET_CONNECT_SSL = 13,
    ASYNCSOCKET_NET_UNREACHABLE = 14,
    ASYNCSOCKET_ADDRESS_UNRESOLVABLE = 15,
    ASYNCSOCKET_BUSY = 16,
    ASYNCSOCKET_PROXY_NEEDS_AUTHENTICATION = 17,
    ASYNCSOCKET_PROXY_CONNECT_FAILED = 18,
    ASYNCSOCKET_WEBSOCKET_NOT_FOUND = 19,
    ASYNCSOCKET_WEBSOCKET_TOO_MANY = 20,
    ASYNCSOCKET_PROXY_UNSUPPORTED = 21,
};

enum AsyncSocketState : uint32_t {
    AsyncSocketListening = 0,
    AsyncSocketConnecting = 1,
    AsyncSocketConnected = 2,
    AsyncSocketCBCancelled = 3,
    AsyncSocketClosed = 4,
    AsyncSocketConnectedRdonly = 5,
};

// Layers of options beside those of the system.
constexpr uint32_t asyncSocketLayer = 1001;
constexpr uint32_t ASYNCSOCKET_SEND_LOW_LATENCY = 0;  // one byte

extern "C" {

// Also called with each new socket of a listener.
typedef void (*AsyncSocketConnectFn)(AsyncSocket* socket, void* clientData);
typedef void (*AsyncSocketErrorFn)(AsyncSocketError error, AsyncSocket* socket, void* clientData);
// Afterwards the same buffer is filled again from its start, until the owner installs another
// request or cancels.
typedef void (*AsyncSocketRecvFn)(void* buffer, int32_t length, AsyncSocket* socket,
                                  void* clientData);
// `length` is what was sent.
typedef void (*AsyncSocketSendFn)(const void* buffer, int32_t length, AsyncSocket* socket,
                                  void* clientData);
typedef void (*AsyncSocketSslConnectFn)(bool done, AsyncSocket* socket, void* clientData);
typedef void (*AsyncSocketSslAcceptFn)(bool done, AsyncSocket* socket, void* clientData);

// A host's own poll loop in place of the installed one. Every registration runs once, without the
// socket's lock. Adding gives 0 when it succeeds, removing TRUE when it was found.
struct IVmStorePoll {
    void (*unused[2])(void);
    int32_t (*AddSocket)(IVmStorePoll* poll, uint32_t event, PollerFunction callback, void* data,
                         int32_t descriptor);
    bool (*RemoveSocket)(IVmStorePoll* poll, uint32_t event, PollerFunction callback, void* data);
    int32_t (*AddTimer)(IVmStorePoll* poll, PollerFunction callback, void* data, int64_t delayUs);
    bool (*RemoveTimer)(IVmStorePoll* poll, PollerFunction callback, void* data);
};
constexpr uint32_t VMSTOREPOLL_READ = 9;
constexpr uint32_t VMSTOREPOLL_WRITE = 10;

struct AsyncSocketPollParams {
    uint32_t flags = 0;             // beside those that the socket needs
    MXUserRecLock* lock = nullptr;  // may be shared by several sockets
    PollClassSet pollClassSet = 1;
    IVmStorePoll* iPoll = nullptr;
};

AsyncSocketError AsyncSocket_Init(void);

// --- Making sockets. NULL with a reason in `error`, which may be NULL. Hold the lock of the poll
// parameters from here until AsyncSocket_SetErrorFn: a socket that fails without an error callback
// closes itself.

AsyncSocket* AsyncSocket_Connect(const char* host, uint32_t port, AsyncSocketConnectFn connected,
                                 void* clientData, uint32_t unused,
                                 const AsyncSocketPollParams* pollParams, AsyncSocketError* error);
// `descriptor` is -1: connecting over one of the caller's isn't supported.
AsyncSocket* AsyncSocket_ConnectWithFd(const char* host, uint32_t port, int32_t descriptor,
                                       AsyncSocketConnectFn connected, void* clientData,
                                       uint32_t unused, const AsyncSocketPollParams* pollParams,
                                       AsyncSocketError* error);
AsyncSocket* AsyncSocket_ConnectUnixDomain(const char* path, AsyncSocketConnectFn connected,
                                           void* clientData, uint32_t unused,
                                           const AsyncSocketPollParams* pollParams,
                                           AsyncSocketError* error);
AsyncSocket* AsyncSocket_ConnectYoxi(uint32_t contextId, uint32_t port,
                                     AsyncSocketConnectFn connected, void* clientData,
                                     uint32_t unused, const AsyncSocketPollParams* pollParams,
                                     AsyncSocketError* error);
// Take over what is connected already, unless they fail.
AsyncSocket* AsyncSocket_AttachToFd(int32_t descriptor, const AsyncSocketPollParams* pollParams,
                                    AsyncSocketError* error);
AsyncSocket* AsyncSocket_AttachToSSLSock(SSLSock* sslSock, const AsyncSocketPollParams* pollParams,
                                         AsyncSocketError* error);

// Without an address, or with "localhost", the socket listens with IPv4 and IPv6 on one port where
// it can. Port 0 is any that is free.
AsyncSocket* AsyncSocket_Listen(const char* address, uint32_t port, AsyncSocketConnectFn accepted,
                                void* clientData, const AsyncSocketPollParams* pollParams,
                                AsyncSocketError* error);
AsyncSocket* AsyncSocket_ListenLoopback(uint32_t port, AsyncSocketConnectFn accepted,
                                        void* clientData, const AsyncSocketPollParams* pollParams,
                                        AsyncSocketError* error);
AsyncSocket* AsyncSocket_ListenYoxi(uint32_t contextId, uint32_t port,
                                    AsyncSocketConnectFn accepted, void* clientData,
                                    const AsyncSocketPollParams* pollParams,
                                    AsyncSocketError* error);
AsyncSocket* AsyncSocket_ListenSocketUDS(const char* path, AsyncSocketConnectFn accepted,
                                         void* clientData, const AsyncSocketPollParams* pollParams,
                                         AsyncSocketError* error);

// --- Facts and options. A NULL socket, or a kind that lacks the operation, gives
// ASYNCSOCKET_INVALID, or -1, FALSE or NULL where there is no room for an error.

uint32_t AsyncSocket_GetID(const AsyncSocket* socket);
AsyncSocketState AsyncSocket_GetState(AsyncSocket* socket);
int32_t AsyncSocket_GetGenericErrno(AsyncSocket* socket);  // the last that the socket met
int32_t AsyncSocket_GetFd(AsyncSocket* socket);
// New texts, freed by the caller.
AsyncSocketError AsyncSocket_GetRemoteIPStr(AsyncSocket* socket, char** address);
AsyncSocketError AsyncSocket_GetINETIPStr(AsyncSocket* socket, int32_t family, char** address);
AsyncSocketError AsyncSocket_GetRemotePort(AsyncSocket* socket, uint32_t* port);
int32_t AsyncSocket_GetPort(AsyncSocket* socket);
AsyncSocketError AsyncSocket_GetLocalYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                 uint32_t* port);
AsyncSocketError AsyncSocket_GetRemoteYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                  uint32_t* port);
AsyncSocketError AsyncSocket_GetNetworkStats(AsyncSocket* socket, void* statistics);
AsyncSocketError AsyncSocket_GetSNIHostname(AsyncSocket* socket, const char** hostName);

AsyncSocketError AsyncSocket_SetErrorFn(AsyncSocket* socket, AsyncSocketErrorFn failed,
                                        void* clientData);
// Layer and name are those of setsockopt(), or asyncSocketLayer.
AsyncSocketError AsyncSocket_SetOption(AsyncSocket* socket, uint32_t layer, uint32_t name,
                                       const void* value, uint32_t length);
AsyncSocketError AsyncSocket_GetOption(AsyncSocket* socket, uint32_t layer, uint32_t name,
                                       void* value, uint32_t* length);
AsyncSocketError AsyncSocket_UseNodelay(AsyncSocket* socket, bool on);
AsyncSocketError AsyncSocket_SetTCPTimeouts(AsyncSocket* socket, uint32_t idleSeconds,
                                            uint32_t intervalSeconds, uint32_t probes);
bool AsyncSocket_SetKeepAlive(AsyncSocket* socket, int32_t idleSeconds);
bool AsyncSocket_EstablishMinBufferSizes(AsyncSocket* socket, int32_t sendSize,
                                         int32_t receiveSize);
// Sends on an idle socket are then written within the call, their callbacks included.
AsyncSocketError AsyncSocket_SetSendLowLatencyMode(AsyncSocket* socket, bool on);
// How long closing may wait until all is sent; 0 at first. `unused` is NULL.
AsyncSocketError AsyncSocket_SetCloseOptions(AsyncSocket* socket, int32_t flushLimitMs,
                                             void* unused);

// --- TLS on a connected socket, before anything else uses it

bool AsyncSocket_ConnectSSL(AsyncSocket* socket, TlsVerifyParams* verify, const char* hostName,
                            SSL_CTX* context);
AsyncSocketError AsyncSocket_StartSslConnect(AsyncSocket* socket, TlsVerifyParams* verify,
                                             const char* hostName, SSL_CTX* context,
                                             AsyncSocketSslConnectFn finished, void* clientData);
bool AsyncSocket_AcceptSSL(AsyncSocket* socket, SSL_CTX* context);
AsyncSocketError AsyncSocket_StartSslAccept(AsyncSocket* socket, SSL_CTX* context,
                                            AsyncSocketSslAcceptFn finished, void* clientData);

// --- Receiving and sending. An error callback has to be installed before the first request.

AsyncSocketError AsyncSocket_Recv(AsyncSocket* socket, void* buffer, int32_t length,
                                  AsyncSocketRecvFn received, void* clientData);
// Calls back as soon as there is anything.
AsyncSocketError AsyncSocket_RecvPartial(AsyncSocket* socket, void* buffer, int32_t length,
                                         AsyncSocketRecvFn received, void* clientData);
// The same without taking the bytes away; ends after one call unless the owner asks for more.
AsyncSocketError AsyncSocket_Peek(AsyncSocket* socket, void* buffer, int32_t length,
                                  AsyncSocketRecvFn received, void* clientData);
// The byte that carries the descriptor counts: ask for one more than the data.
AsyncSocketError AsyncSocket_RecvPassedFd(AsyncSocket* socket, void* buffer, int32_t length,
                                          AsyncSocketRecvFn received, void* clientData);
int32_t AsyncSocket_GetReceivedFd(AsyncSocket* socket);  // now the caller's
AsyncSocketError AsyncSocket_Send(AsyncSocket* socket, const void* buffer, int32_t length,
                                  AsyncSocketSendFn sent, void* clientData);
// The callback gets a NULL buffer.
AsyncSocketError AsyncSocket_SendWithFd(AsyncSocket* socket, const void* buffer, int32_t length,
                                        int32_t descriptor, AsyncSocketSendFn sent,
                                        void* clientData);
int32_t AsyncSocket_IsSendBufferFull(AsyncSocket* socket);

// Outputs may be NULL. The first refuses while sends are queued.
AsyncSocketError AsyncSocket_CancelRecv(AsyncSocket* socket, int32_t* received, void** buffer,
                                        AsyncSocketRecvFn* callback);
AsyncSocketError AsyncSocket_CancelRecvEx(AsyncSocket* socket, int32_t* received, void** buffer,
                                          AsyncSocketRecvFn* callback, bool cancelOnSend);
AsyncSocketError AsyncSocket_CancelCbForClose(AsyncSocket* socket);
AsyncSocketError AsyncSocket_CloseWrite(AsyncSocket* socket);
AsyncSocketError AsyncSocket_Close(AsyncSocket* socket);

// --- Without the poll loop. Time-outs are in milliseconds; less than 0 is none. Other threads may
// use the socket meanwhile, and a close ends the wait with ASYNCSOCKET_CLOSED.

AsyncSocketError AsyncSocket_WaitForConnection(AsyncSocket* socket, int32_t timeoutMs);
AsyncSocketError AsyncSocket_RecvBlocking(AsyncSocket* socket, void* buffer, int32_t length,
                                          int32_t* received, int32_t timeoutMs);
AsyncSocketError AsyncSocket_RecvPartialBlocking(AsyncSocket* socket, void* buffer, int32_t length,
                                                 int32_t* received, int32_t timeoutMs);
AsyncSocketError AsyncSocket_SendBlocking(AsyncSocket* socket, const void* buffer, int32_t length,
                                          int32_t* sent, int32_t timeoutMs);
AsyncSocketError AsyncSocket_Flush(AsyncSocket* socket, int32_t timeoutMs);
// Serves the socket's requests once, reading or writing.
AsyncSocketError AsyncSocket_DoOneMsg(AsyncSocket* socket, bool read, int32_t timeoutMs);
// Serves the receive request for as long as the time-out says.
AsyncSocketError AsyncSocket_TCPDrainRecv(AsyncSocket* socket, int32_t timeoutMs);
AsyncSocketError AsyncSocket_WaitForReadMultiple(AsyncSocket** sockets, int32_t count,
                                                 int32_t timeoutMs, int32_t* ready);

// --- What only WebSockets have; see net/webSocket.h. The texts belong to the socket.

int32_t AsyncSocket_GetWebSocketError(AsyncSocket* socket);
const char* AsyncSocket_GetWebSocketURI(AsyncSocket* socket);
const char* AsyncSocket_GetWebSocketCookie(AsyncSocket* socket);
uint16_t AsyncSocket_GetWebSocketCloseStatus(AsyncSocket* socket);
const char* AsyncSocket_GetWebSocketProtocol(AsyncSocket* socket);
AsyncSocketError AsyncSocket_SetWebSocketCookie(AsyncSocket* socket, void* unused, const char* path,
                                                const char* sessionId);
AsyncSocketError AsyncSocket_SetDelayWebSocketUpgradeResponse(AsyncSocket* socket, bool delay);

// --- Constant texts for any code: as a message-id text (system/msgId.h), and in English alone.

const char* AsyncSocket_MsgError(uint32_t code);
const char* AsyncSocket_Err2String(uint32_t code);
}
