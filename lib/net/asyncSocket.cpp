// The functions of all sockets: each takes the socket's lock and calls the operation of its kind.
#include "net/asyncSocket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <iterator>

#include "base/strUtil.h"
#include "net/asyncSocketInt.h"
#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/msgId.h"
#include "thread/mxUser.h"

namespace {

// `missing` is the answer when there is no socket, or its kind lacks the operation.
template <typename Result, typename... Parameters, typename... Arguments>
Result Dispatch(AsyncSocket* socket,
                Result (*AsyncSocketVTable::*operation)(AsyncSocket*, Parameters...),
                std::type_identity_t<Result> missing, Arguments... arguments) {
    // Both tests come before the lock, as there is nothing to lock without a socket. `missing` is
    // kept out of template deduction, so plain values such as nullptr, 0 or -1 convert to the
    // operation's own result type.
    if (socket == nullptr || socket->vt->*operation == nullptr) {
        return missing;
    }
    // Held until the operation has returned and its result is stored. Functions here that hold a
    // guard also call others that go through Dispatch, so the same thread must be able to take the
    // lock again.
    const AsyncSocketGuard locked(socket);
    return (socket->vt->*operation)(socket, arguments...);
}

}  // namespace

// --- What the kinds use

uint32_t AsyncSocketInitSocket(AsyncSocket* socket, const AsyncSocketPollParams* pollParams,
                               const AsyncSocketVTable* vt) {
    // The first socket gets 1. The counter is atomic because sockets can be set up on several
    // threads, with no lock common to them.
    static std::atomic<uint32_t> nextId = 1;
    socket->id = nextId++;
    // This first reference is the one that AsyncSocketTeardownSocket gives back.
    socket->refCount = 1;
    socket->inited = true;
    socket->vt = vt;
    // Copied, so the caller's structure may go away afterwards. Without parameters the socket has
    // the defaults of the structure.
    socket->pollParams = pollParams == nullptr ? AsyncSocketPollParams{} : *pollParams;
    return socket->id;
}

// Gives back the reference from AsyncSocketInitSocket. If that happens between AsyncSocketLock and
// AsyncSocketUnlock, the count goes from 2 to 1 and the socket is destroyed only at the unlock.
// Without other references it is destroyed right here, so it must not be used after this call.
void AsyncSocketTeardownSocket(AsyncSocket* socket) {
    socket->inited = false;
    AsyncSocketRelease(socket);
}

// Each lock also takes a reference, so the socket can't vanish while it is locked, even if it is
// closed meanwhile. The lock comes first, so that the count changes under its protection. A socket
// without a lock gets only the reference.
void AsyncSocketLock(AsyncSocket* socket) {
    if (socket->pollParams.lock != nullptr) {
        MXUser_AcquireRecLock(socket->pollParams.lock);
    }
    AsyncSocketAddRef(socket);
}

void AsyncSocketUnlock(AsyncSocket* socket) {
    // Another thread may free the socket as soon as the lock is released.
    MXUserRecLock* lock = socket->pollParams.lock;
    // The count is lowered while the lock is still held, and the outcome is kept in a local
    // variable for use after the release.
    const bool isLast = --socket->refCount == 0;
    if (lock != nullptr) {
        MXUser_ReleaseRecLock(lock);
    }
    if (isLast) {
        // Destroyed only after the release, so that the kind's Destroy doesn't run under the lock.
        socket->vt->Destroy(socket);
    }
}

// Meant for checks of the kind "the caller must hold the lock". It therefore answers true as well
// when there is no lock to hold or when Poll has locking turned off.
bool AsyncSocketIsLocked(const AsyncSocket* socket) {
    return socket->pollParams.lock == nullptr || !Poll_LockingEnabled() ||
           MXUser_IsCurThreadHoldingRecLock(socket->pollParams.lock);
}

void AsyncSocketAddRef(AsyncSocket* socket) {
    socket->refCount++;
}

// Unlike AsyncSocketUnlock, this leaves the lock as it is and destroys the socket on the spot when
// the last reference goes.
void AsyncSocketRelease(AsyncSocket* socket) {
    if (--socket->refCount == 0) {
        socket->vt->Destroy(socket);
    }
}

// Reads the field without locking. AsyncSocket_GetState is the counterpart that takes the lock and
// asks the socket's kind.
AsyncSocketState AsyncSocketGetState(AsyncSocket* socket) {
    return socket->state;
}

void AsyncSocketSetState(AsyncSocket* socket, AsyncSocketState state) {
    socket->state = state;
}

// Points into the socket itself, so it is valid only as long as the socket is, and changes made
// through it take effect on the socket.
AsyncSocketPollParams* AsyncSocketGetPollParams(AsyncSocket* socket) {
    return &socket->pollParams;
}

// The handler decides what becomes of the socket. Without one, nobody would ever close it, so that
// is done here. In both cases the socket may be gone afterwards, which is why nothing touches it
// after the last call.
void AsyncSocketHandleError(AsyncSocket* socket, AsyncSocketError error) {
    // Set before the handler runs, so the handler already finds it set.
    socket->errorSeen = true;
    if (socket->errorFn != nullptr) {
        socket->errorFn(error, socket, socket->errorClientData);
    } else {
        Log("SOCKET %d (%d) no error handler installed, closing\n", socket->id,
            AsyncSocket_GetFd(socket));
        AsyncSocket_Close(socket);
    }
}

// Stores where received data goes and whom to tell, but reads nothing itself. The arguments are
// checked first, so a refused call leaves an earlier receive as it was. With `partial`,
// AsyncSocketCheckAndDispatchRecv calls back as soon as it is asked, for example with 40 of 100
// bytes. Without it, the callback waits for all 100.
AsyncSocketError AsyncSocketSetRecvBuf(AsyncSocket* socket, void* buffer, int32_t length,
                                       bool partial, AsyncSocketRecvFn received, void* clientData) {
    // Asks the kind directly instead of going through AsyncSocket_GetFd, which would take the lock
    // again.
    const auto fd = [socket] { return socket->vt->GetFd(socket); };
    // Errors that come later can be reported only through the handler, so receiving isn't allowed
    // without one.
    if (socket->errorFn == nullptr) {
        Warning("SOCKET %d (%d) %s: no registered error handler!\n", socket->id, fd(),
                "AsyncSocketSetRecvBuf");
        return ASYNCSOCKET_INVALID;
    }
    if (buffer == nullptr || received == nullptr || length <= 0) {
        Warning("SOCKET %d (%d) Recv called with invalid arguments!\n", socket->id, fd());
        return ASYNCSOCKET_INVALID;
    }
    if (socket->state != AsyncSocketConnected && socket->state != AsyncSocketConnectedRdonly) {
        Warning("SOCKET %d (%d) recv called but state is not connected!\n", socket->id, fd());
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    // Only a warning: the new buffer replaces the old one, and the bytes already in the old one
    // are no longer counted.
    if (socket->recvBuf != nullptr && socket->recvPos != 0) {
        Warning("SOCKET %d (%d) Recv called -- partially read buffer discarded.\n", socket->id,
                fd());
    }
    socket->recvBuf = buffer;
    // AsyncSocketCheckAndDispatchRecv recognizes by this 0 that the callback asked for a new
    // receive.
    socket->recvPos = 0;
    socket->recvLen = length;
    socket->recvFireOnPartial = partial;
    socket->recvFn = received;
    socket->recvClientData = clientData;
    return ASYNCSOCKET_SUCCESS;
}

// Calls the receive callback if the buffer is full, or at any fill level if partial data is
// wanted. True tells the caller to stop receiving, because the socket was closed or the receive
// cancelled; false means to go on. The socket is read after the callback, so the caller must hold
// a reference.
bool AsyncSocketCheckAndDispatchRecv(AsyncSocket* socket, AsyncSocketError* error) {
    *error = ASYNCSOCKET_SUCCESS;
    if (socket->recvPos != socket->recvLen && !socket->recvFireOnPartial) {
        return false;
    }
    void* buffer = socket->recvBuf;
    // Cleared before the callback, which may ask for a new receive. As `recvPos` still has the old
    // count at that time, AsyncSocketSetRecvBuf would otherwise warn of a discarded buffer that
    // was in fact delivered.
    socket->recvBuf = nullptr;
    socket->recvFn(buffer, socket->recvPos, socket, socket->recvClientData);
    if (socket->state == AsyncSocketClosed) {
        Log("SOCKET %d (%d) owner closed connection in recv callback\n", socket->id,
            AsyncSocket_GetFd(socket));
        *error = ASYNCSOCKET_CLOSED;
        return true;
    }
    // This is the state that AsyncSocketCancelRecv leaves: the callback has cancelled, so there is
    // no buffer to go on with.
    if (socket->recvFn == nullptr && socket->recvLen == 0) {
        return true;
    }
    // A position other than 0 means that the callback asked for nothing new. The same buffer is
    // then used again from its start: after 4 of 4 bytes were delivered, the next 4 overwrite
    // them. With 0, the callback has set a buffer of its own, which must stay.
    if (socket->recvPos != 0) {
        socket->recvPos = 0;
        socket->recvBuf = buffer;
    }
    return false;
}

// Hands out the state of the receive and then clears it; each of the three pointers may be null.
// When called from within the receive callback, the buffer comes out as null, because the dispatch
// has already cleared it, while the count is still that of the delivered bytes.
void AsyncSocketCancelRecv(AsyncSocket* socket, int32_t* received, void** buffer,
                           AsyncSocketRecvFn* callback) {
    if (received != nullptr) {
        *received = socket->recvPos;
    }
    if (buffer != nullptr) {
        *buffer = socket->recvBuf;
    }
    if (callback != nullptr) {
        *callback = socket->recvFn;
    }
    socket->recvBuf = nullptr;
    // A null callback together with a length of 0 is what AsyncSocketCheckAndDispatchRecv takes as
    // the sign of a cancelled receive.
    socket->recvFn = nullptr;
    socket->recvPos = 0;
    socket->recvLen = 0;
}

const char* stristr(const char* text, const char* pattern) {
    return StrUtil_CaselessStrstr(text, pattern);
}

// Collects the locks of several sockets in an order that depends only on their addresses. Two
// threads that lock overlapping groups this way take the common locks in the same order and can't
// wait for each other in a circle. Sockets without a lock are left out.
AsyncSocketLocks::AsyncSocketLocks(AsyncSocket* const* sockets, int32_t count) {
    for (int32_t i = 0; i < count; i++) {
        if (sockets[i]->pollParams.lock != nullptr) {
            mLocks.push_back(sockets[i]->pollParams.lock);
        }
    }
    // std::less orders any pointers, while the plain operator promises that only within one array.
    // A lock shared by two sockets stays in the list twice, so it is acquired twice and released
    // twice.
    std::sort(mLocks.begin(), mLocks.end(), std::less<>());
}

void AsyncSocketLocks::Acquire() const {
    std::for_each(mLocks.begin(), mLocks.end(), MXUser_AcquireRecLock);
}

// Goes backwards through the list, so the lock taken last is released first.
void AsyncSocketLocks::Release() const {
    std::for_each(mLocks.rbegin(), mLocks.rend(), MXUser_ReleaseRecLock);
}

// --- Functions with more to do than to dispatch

AsyncSocketError AsyncSocket_Init(void) {
    return AsyncTCPSocket_Init();
}

// Needs no lock, since the id is set when the socket is set up and not changed here afterwards.
// Without a socket the result is an error code in the form of an id.
uint32_t AsyncSocket_GetID(const AsyncSocket* socket) {
    return socket == nullptr ? uint32_t{ASYNCSOCKET_INVALID} : socket->id;
}

// Has to come before the first receive, which AsyncSocketSetRecvBuf refuses without a handler.
// Null is accepted and takes the handler away; errors then close the socket.
AsyncSocketError AsyncSocket_SetErrorFn(AsyncSocket* socket, AsyncSocketErrorFn failed,
                                        void* clientData) {
    if (socket == nullptr) {
        return ASYNCSOCKET_INVALID;
    }
    // The handler and its data change together under the lock, so that another thread holding it
    // never sees one without the other.
    const AsyncSocketGuard locked(socket);
    socket->errorFn = failed;
    socket->errorClientData = clientData;
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncSocket_UseNodelay(AsyncSocket* socket, bool on) {
    // TCP_NODELAY is an option of type int, so the bool is widened first and the size passed is
    // that of the int.
    const int32_t value = on;
    return AsyncSocket_SetOption(socket, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value);
}

// Sets when a silent connection is given up. With 60, 10 and 5, probing starts after 60 idle
// seconds, and 5 unanswered probes 10 seconds apart end it after about 60 + 5 * 10 = 110 seconds.
// This matters only for sockets that have SO_KEEPALIVE turned on.
AsyncSocketError AsyncSocket_SetTCPTimeouts(AsyncSocket* socket, uint32_t idleSeconds,
                                            uint32_t intervalSeconds, uint32_t probes) {
    if (socket == nullptr) {
        return ASYNCSOCKET_INVALID;
    }
    // Held over all three options, so no other thread can set its own in between.
    // AsyncSocket_SetOption takes the lock again each time.
    const AsyncSocketGuard locked(socket);
    const struct {
        uint32_t name;
        uint32_t value;
    } options[] = {
        {TCP_KEEPIDLE, idleSeconds}, {TCP_KEEPINTVL, intervalSeconds}, {TCP_KEEPCNT, probes}};
    for (const auto& option : options) {
        const AsyncSocketError error = AsyncSocket_SetOption(socket, IPPROTO_TCP, option.name,
                                                             &option.value, sizeof option.value);
        // Stops at the first failure. Options that were already set keep their new values.
        if (error != ASYNCSOCKET_SUCCESS) {
            return error;
        }
    }
    return ASYNCSOCKET_SUCCESS;
}

// Only raises the sizes: a buffer that is already large enough is left alone. If 65536 is wanted
// and the system reports 212992, nothing is set.
bool AsyncSocket_EstablishMinBufferSizes(AsyncSocket* socket, int32_t sendSize,
                                         int32_t receiveSize) {
    if (socket == nullptr) {
        return false;
    }
    const AsyncSocketGuard locked(socket);
    // True if the size already suffices or the request to raise it was accepted. The new size
    // isn't read back, so a system that caps it silently goes unnoticed.
    const auto establish = [socket](uint32_t name, int32_t wanted) {
        int32_t size = 0;
        uint32_t length = sizeof size;
        return AsyncSocket_GetOption(socket, SOL_SOCKET, name, &size, &length) ==
                   ASYNCSOCKET_SUCCESS &&
               (size >= wanted || AsyncSocket_SetOption(socket, SOL_SOCKET, name, &wanted,
                                                        sizeof wanted) == ASYNCSOCKET_SUCCESS);
    };
    // The receive buffer isn't looked at if the send buffer couldn't be established.
    return establish(SO_SNDBUF, sendSize) && establish(SO_RCVBUF, receiveSize);
}

AsyncSocketError AsyncSocket_SetSendLowLatencyMode(AsyncSocket* socket, bool on) {
    // The option is passed as a single byte, unlike the 4 bytes of the TCP options above, so the
    // receiving side has to read exactly that size.
    const auto value = static_cast<uint8_t>(on);
    return AsyncSocket_SetOption(socket, asyncSocketLayer, ASYNCSOCKET_SEND_LOW_LATENCY, &value,
                                 sizeof value);
}

// One call of the kind's function serves all sockets, so they must all have the same one. A null
// entry, an empty array or a mixed group is refused before any lock is taken.
AsyncSocketError AsyncSocket_WaitForReadMultiple(AsyncSocket** sockets, int32_t count,
                                                 int32_t timeoutMs, int32_t* ready) {
    if (sockets == nullptr || count < 1 || sockets[0] == nullptr) {
        return ASYNCSOCKET_INVALID;
    }
    // Read from the first socket, which has just been checked; the others are compared with it.
    const auto wait = sockets[0]->vt->WaitForReadMultiple;
    const bool areAlike = std::all_of(sockets, sockets + count, [wait](const AsyncSocket* socket) {
        return socket != nullptr && socket->vt->WaitForReadMultiple == wait;
    });
    if (wait == nullptr || !areAlike) {
        return ASYNCSOCKET_INVALID;
    }
    // Keeps its own list of the locks, so they can be released below without reading the sockets
    // again.
    const AsyncSocketLocks locks(sockets, count);
    locks.Acquire();
    // Keeps the sockets alive during the wait, even if a callback closes one of them.
    std::for_each(sockets, sockets + count, AsyncSocketAddRef);
    const AsyncSocketError error = wait(sockets, count, timeoutMs, ready);
    std::vector<AsyncSocket*> closed;
    // Gives the references back while the locks are still held and notes whose count fell to 0. A
    // socket listed twice was counted twice, so it reaches 0 once at most.
    std::copy_if(sockets, sockets + count, std::back_inserter(closed),
                 [](AsyncSocket* socket) { return --socket->refCount == 0; });
    locks.Release();
    // Destroyed only after all locks are released, as in AsyncSocketUnlock.
    for (AsyncSocket* socket : closed) {
        socket->vt->Destroy(socket);
    }
    return error;
}

const char* AsyncSocket_MsgError(uint32_t code) {
    // The error code is the index, so the order must follow the codes. A code without a text needs
    // a null entry to hold its place, or all later codes would get the wrong message. Adjoining
    // literals without a comma form one entry.
    static constexpr const char* texts[] = {
        "@&!*@*@(msg.asyncsocket.success)Success",
        "@&!*@*@(msg.asyncsocket.generic)Asyncsocket error",
        "@&!*@*@(msg.asyncsocket.timeout)Time-out error",
        "@&!*@*@(msg.asyncsocket.notconnected)Local socket not connected",
        "@&!*@*@(msg.asyncsocket.remotedisconnect)Remote disconnected",
        "@&!*@*@(msg.asyncsocket.invalid)Invalid parameters",
        "@&!*@*@(msg.asyncsocket.connect)Connection error",
        nullptr,  // failed accepts have no text of their own
        "@&!*@*@(msg.asyncsocket.poll)Poll registration error",
        "@&!*@*@(msg.asyncsocket.closed)Closed socket",
        "@&!*@*@(msg.asyncsocket.bind)Socket bind error",
        "@&!*@*@(msg.asyncsocket.bindaddrinuse)Socket bind address already in use",
        "@&!*@*@(msg.asyncsocket.listen)Socket listen error",
        "@&!*@*@(msg.asyncsocket.connectssl)Connection error: could not negotiate SSL",
        "@&!*@*@(msg.asyncsocket.netunreach)Network unreachable",
        "@&!*@*@(msg.asyncsocket.addrunresv)Address unresolvable",
        "@&!*@*@(msg.asyncsocket.busy)Concurrent operations on socket",
        "@&!*@*@(msg.asyncsocket.proxyneedsauthentication)Proxy needs authentication",
        "@&!*@*@(msg.asyncsocket.proxyconnectfailed)Connection failed through proxy",
        "@&!*@*@(msg.asyncsocket.websocketupgradefailed)"
        "Upgrade to websocket error: NOT FOUND, status code 404",
        "@&!*@*@(msg.asyncsocket.websockettoomanyconnection)"
        "The server-side WebSocket connection limit has been exceeded, HTTP status code 429",
        "@&!*@*@(msg.asyncsocket.proxyinvalidornotsupported)Invalid or not supported type proxy",
    };
    // Code 9 gives the text for a closed socket. Code 7 has a null entry and ends below like a
    // code past the end. A negative number arrives as a very large unsigned one and fails the
    // first test.
    if (code < std::size(texts) && texts[code] != nullptr) {
        return texts[code];
    }
    Warning("%s was passed bad code %d\n", "AsyncSocket_MsgError", code);
    return "@&!*@*@(msg.asyncsocket.unknown)Unknown error";
}

// Goes through AsyncSocket_MsgError, so an unknown code is logged here too and still gives a text.
const char* AsyncSocket_Err2String(uint32_t code) {
    return SplitMsgId(AsyncSocket_MsgError(code)).english;
}

// --- Functions that only dispatch

AsyncSocketState AsyncSocket_GetState(AsyncSocket* socket) {
    // Without a socket the answer is an error code cast to a state, so it has to be compared with
    // ASYNCSOCKET_INVALID and not taken for a real state.
    return Dispatch(socket, &AsyncSocketVTable::GetState,
                    static_cast<AsyncSocketState>(ASYNCSOCKET_INVALID));
}

AsyncSocketError AsyncSocket_SetOption(AsyncSocket* socket, uint32_t layer, uint32_t name,
                                       const void* value, uint32_t length) {
    return Dispatch(socket, &AsyncSocketVTable::SetOption, ASYNCSOCKET_INVALID, layer, name, value,
                    length);
}

// `length` goes in as the size of the buffer, as AsyncSocket_EstablishMinBufferSizes shows. If
// Dispatch refuses the call, `value` and `length` stay untouched.
AsyncSocketError AsyncSocket_GetOption(AsyncSocket* socket, uint32_t layer, uint32_t name,
                                       void* value, uint32_t* length) {
    return Dispatch(socket, &AsyncSocketVTable::GetOption, ASYNCSOCKET_INVALID, layer, name, value,
                    length);
}

int32_t AsyncSocket_GetGenericErrno(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetGenericErrno, -1);
}

// Takes the socket's lock even when it is only wanted for a log message.
int32_t AsyncSocket_GetFd(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetFd, -1);
}

AsyncSocketError AsyncSocket_GetRemoteIPStr(AsyncSocket* socket, char** address) {
    return Dispatch(socket, &AsyncSocketVTable::GetRemoteIPStr, ASYNCSOCKET_INVALID, address);
}

// The port comes back through the pointer and is written only if the operation ran, so the result
// has to be checked first.
AsyncSocketError AsyncSocket_GetRemotePort(AsyncSocket* socket, uint32_t* port) {
    return Dispatch(socket, &AsyncSocketVTable::GetRemotePort, ASYNCSOCKET_INVALID, port);
}

AsyncSocketError AsyncSocket_GetINETIPStr(AsyncSocket* socket, int32_t family, char** address) {
    return Dispatch(socket, &AsyncSocketVTable::GetINETIPStr, ASYNCSOCKET_INVALID, family, address);
}

// Returns the port itself, so failure needs a value that can't be a port: -1 lies outside 0 to
// 65535.
int32_t AsyncSocket_GetPort(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetPort, -1);
}

// `unused` is still passed on, because the operation's signature has a place for it.
AsyncSocketError AsyncSocket_SetCloseOptions(AsyncSocket* socket, int32_t flushLimitMs,
                                             void* unused) {
    return Dispatch(socket, &AsyncSocketVTable::SetCloseOptions, ASYNCSOCKET_INVALID, flushLimitMs,
                    unused);
}

// False stands for a missing socket and for a kind without the operation as well as for whatever
// the kind itself reports as failure. The caller can't tell these apart.
bool AsyncSocket_ConnectSSL(AsyncSocket* socket, TlsVerifyParams* verify, const char* hostName,
                            SSL_CTX* context) {
    return Dispatch(socket, &AsyncSocketVTable::ConnectSSL, false, verify, hostName, context);
}

// If Dispatch refuses the call, `finished` isn't called, so the caller has to handle
// ASYNCSOCKET_INVALID itself.
AsyncSocketError AsyncSocket_StartSslConnect(AsyncSocket* socket, TlsVerifyParams* verify,
                                             const char* hostName, SSL_CTX* context,
                                             AsyncSocketSslConnectFn finished, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::StartSslConnect, ASYNCSOCKET_INVALID, verify,
                    hostName, context, finished, clientData);
}

bool AsyncSocket_AcceptSSL(AsyncSocket* socket, SSL_CTX* context) {
    return Dispatch(socket, &AsyncSocketVTable::AcceptSSL, false, context);
}

AsyncSocketError AsyncSocket_StartSslAccept(AsyncSocket* socket, SSL_CTX* context,
                                            AsyncSocketSslAcceptFn finished, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::StartSslAccept, ASYNCSOCKET_INVALID, context,
                    finished, clientData);
}

AsyncSocketError AsyncSocket_Flush(AsyncSocket* socket, int32_t timeoutMs) {
    return Dispatch(socket, &AsyncSocketVTable::Flush, ASYNCSOCKET_INVALID, timeoutMs);
}

// Shares the kind's Recv operation with AsyncSocket_RecvPartial. The false given here is what
// makes the callback wait for the full length.
AsyncSocketError AsyncSocket_Recv(AsyncSocket* socket, void* buffer, int32_t length,
                                  AsyncSocketRecvFn received, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::Recv, ASYNCSOCKET_INVALID, buffer, length, false,
                    received, clientData);
}

// The true makes the callback come with whatever has arrived, so it must go by the count it is
// given and not by `length`.
AsyncSocketError AsyncSocket_RecvPartial(AsyncSocket* socket, void* buffer, int32_t length,
                                         AsyncSocketRecvFn received, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::Recv, ASYNCSOCKET_INVALID, buffer, length, true,
                    received, clientData);
}

AsyncSocketError AsyncSocket_RecvPassedFd(AsyncSocket* socket, void* buffer, int32_t length,
                                          AsyncSocketRecvFn received, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::RecvPassedFd, ASYNCSOCKET_INVALID, buffer, length,
                    received, clientData);
}

int32_t AsyncSocket_GetReceivedFd(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetReceivedFd, -1);
}

// As with the other calls that take a callback, a refusal by Dispatch means that `sent` is not
// called.
AsyncSocketError AsyncSocket_Send(AsyncSocket* socket, const void* buffer, int32_t length,
                                  AsyncSocketSendFn sent, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::Send, ASYNCSOCKET_INVALID, buffer, length, sent,
                    clientData);
}

// Not a bool, as the result can also be an error code. Compare it with ASYNCSOCKET_INVALID before
// reading it as yes or no.
int32_t AsyncSocket_IsSendBufferFull(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::IsSendBufferFull, int32_t{ASYNCSOCKET_INVALID});
}

AsyncSocketError AsyncSocket_GetNetworkStats(AsyncSocket* socket, void* statistics) {
    return Dispatch(socket, &AsyncSocketVTable::GetNetworkStats, ASYNCSOCKET_INVALID, statistics);
}

AsyncSocketError AsyncSocket_GetSNIHostname(AsyncSocket* socket, const char** hostName) {
    return Dispatch(socket, &AsyncSocketVTable::GetSNIHostname, ASYNCSOCKET_INVALID, hostName);
}

// AsyncSocketHandleError ends here as well if no handler is set.
AsyncSocketError AsyncSocket_Close(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::Close, ASYNCSOCKET_INVALID);
}

AsyncSocketError AsyncSocket_CloseWrite(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::CloseWrite, ASYNCSOCKET_INVALID);
}

AsyncSocketError AsyncSocket_CancelRecv(AsyncSocket* socket, int32_t* received, void** buffer,
                                        AsyncSocketRecvFn* callback) {
    return AsyncSocket_CancelRecvEx(socket, received, buffer, callback, false);
}

// The three outputs are written only if the kind has the operation. After ASYNCSOCKET_INVALID from
// Dispatch they still hold what the caller put there.
AsyncSocketError AsyncSocket_CancelRecvEx(AsyncSocket* socket, int32_t* received, void** buffer,
                                          AsyncSocketRecvFn* callback, bool cancelOnSend) {
    return Dispatch(socket, &AsyncSocketVTable::CancelRecv, ASYNCSOCKET_INVALID, received, buffer,
                    callback, cancelOnSend);
}

AsyncSocketError AsyncSocket_CancelCbForClose(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::CancelCbForClose, ASYNCSOCKET_INVALID);
}

AsyncSocketError AsyncSocket_GetLocalYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                 uint32_t* port) {
    return Dispatch(socket, &AsyncSocketVTable::GetLocalYoxiAddress, ASYNCSOCKET_INVALID, contextId,
                    port);
}

AsyncSocketError AsyncSocket_GetRemoteYoxiAddress(AsyncSocket* socket, uint32_t* contextId,
                                                  uint32_t* port) {
    return Dispatch(socket, &AsyncSocketVTable::GetRemoteYoxiAddress, ASYNCSOCKET_INVALID,
                    contextId, port);
}

int32_t AsyncSocket_GetWebSocketError(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetWebSocketError, -1);
}

// Null can mean that there is no socket or that its kind knows no WebSocket operations.
const char* AsyncSocket_GetWebSocketURI(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetWebSocketURI, nullptr);
}

const char* AsyncSocket_GetWebSocketCookie(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetWebSocketCookie, nullptr);
}

// WebSocket close codes start at 1000, so 0 can't be mistaken for one.
uint16_t AsyncSocket_GetWebSocketCloseStatus(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetWebSocketCloseStatus, 0);
}

const char* AsyncSocket_GetWebSocketProtocol(AsyncSocket* socket) {
    return Dispatch(socket, &AsyncSocketVTable::GetWebSocketProtocol, nullptr);
}

AsyncSocketError AsyncSocket_SetWebSocketCookie(AsyncSocket* socket, void* unused, const char* path,
                                                const char* sessionId) {
    return Dispatch(socket, &AsyncSocketVTable::SetWebSocketCookie, ASYNCSOCKET_INVALID, unused,
                    path, sessionId);
}

AsyncSocketError AsyncSocket_SetDelayWebSocketUpgradeResponse(AsyncSocket* socket, bool delay) {
    return Dispatch(socket, &AsyncSocketVTable::SetDelayWebSocketUpgradeResponse,
                    ASYNCSOCKET_INVALID, delay);
}

// `received` is a count here, not a callback as in AsyncSocket_Recv, and it stays unwritten if
// Dispatch refuses the call.
AsyncSocketError AsyncSocket_RecvBlocking(AsyncSocket* socket, void* buffer, int32_t length,
                                          int32_t* received, int32_t timeoutMs) {
    return Dispatch(socket, &AsyncSocketVTable::RecvBlocking, ASYNCSOCKET_INVALID, buffer, length,
                    received, timeoutMs);
}

// Has an operation of its own in the table, whereas the two callback versions share one and differ
// by a flag. A kind can therefore offer one blocking form without the other.
AsyncSocketError AsyncSocket_RecvPartialBlocking(AsyncSocket* socket, void* buffer, int32_t length,
                                                 int32_t* received, int32_t timeoutMs) {
    return Dispatch(socket, &AsyncSocketVTable::RecvPartialBlocking, ASYNCSOCKET_INVALID, buffer,
                    length, received, timeoutMs);
}

AsyncSocketError AsyncSocket_SendBlocking(AsyncSocket* socket, const void* buffer, int32_t length,
                                          int32_t* sent, int32_t timeoutMs) {
    return Dispatch(socket, &AsyncSocketVTable::SendBlocking, ASYNCSOCKET_INVALID, buffer, length,
                    sent, timeoutMs);
}

AsyncSocketError AsyncSocket_DoOneMsg(AsyncSocket* socket, bool read, int32_t timeoutMs) {
    return Dispatch(socket, &AsyncSocketVTable::DoOneMsg, ASYNCSOCKET_INVALID, read, timeoutMs);
}

AsyncSocketError AsyncSocket_WaitForConnection(AsyncSocket* socket, int32_t timeoutMs) {
    return Dispatch(socket, &AsyncSocketVTable::WaitForConnection, ASYNCSOCKET_INVALID, timeoutMs);
}

// Takes the same arguments as AsyncSocket_Recv but goes to a separate operation, which a kind may
// lack even if it can receive.
AsyncSocketError AsyncSocket_Peek(AsyncSocket* socket, void* buffer, int32_t length,
                                  AsyncSocketRecvFn received, void* clientData) {
    return Dispatch(socket, &AsyncSocketVTable::Peek, ASYNCSOCKET_INVALID, buffer, length, received,
                    clientData);
}
