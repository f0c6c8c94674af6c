// WebSockets as sockets: their operations, most of which are their transport's, and their end.
#include "net/webSocket.h"

#include <string.h>
#include <time.h>

#include <algorithm>
#include <utility>

#include "net/webSocketInt.h"
#include "platform/log.h"

namespace {

// Calls the transport's operation of the same name. The lock is taken already, and a wait gives it
// up only once.
template <typename Result, typename... Parameters>
Result Forward(AsyncSocket* webSocket,
               Result (*AsyncSocketVTable::*operation)(AsyncSocket*, Parameters...),
               std::type_identity_t<Result> missing,
               std::type_identity_t<Parameters>... arguments) {
    AsyncSocket* transport = AsWebSocket(webSocket)->transport;
    if (transport == nullptr || transport->vt->*operation == nullptr) {
        return missing;
    }
    const AsyncSocketHold held(transport);
    return (transport->vt->*operation)(transport, arguments...);
}

AsyncSocketError SetOption(AsyncSocket* ws, uint32_t layer, uint32_t name, const void* value,
                           uint32_t length) {
    return Forward(ws, &AsyncSocketVTable::SetOption, ASYNCSOCKET_CLOSED, layer, name, value,
                   length);
}

AsyncSocketError GetOption(AsyncSocket* ws, uint32_t layer, uint32_t name, void* value,
                           uint32_t* length) {
    return Forward(ws, &AsyncSocketVTable::GetOption, ASYNCSOCKET_CLOSED, layer, name, value,
                   length);
}

int32_t GetGenericErrno(AsyncSocket* ws) {
    return Forward(ws, &AsyncSocketVTable::GetGenericErrno, -1);
}

int32_t GetFd(AsyncSocket* ws) {
    return Forward(ws, &AsyncSocketVTable::GetFd, -1);
}

AsyncSocketError GetRemoteIPStr(AsyncSocket* ws, char** address) {
    return Forward(ws, &AsyncSocketVTable::GetRemoteIPStr, ASYNCSOCKET_INVALID, address);
}

AsyncSocketError GetRemotePort(AsyncSocket* ws, uint32_t* port) {
    return Forward(ws, &AsyncSocketVTable::GetRemotePort, ASYNCSOCKET_INVALID, port);
}

AsyncSocketError GetINETIPStr(AsyncSocket* ws, int32_t family, char** address) {
    return Forward(ws, &AsyncSocketVTable::GetINETIPStr, ASYNCSOCKET_INVALID, family, address);
}

int32_t GetPort(AsyncSocket* ws) {
    return Forward(ws, &AsyncSocketVTable::GetPort, -1);
}

AsyncSocketError SetCloseOptions(AsyncSocket* ws, int32_t flushLimitMs, void*) {
    return Forward(ws, &AsyncSocketVTable::SetCloseOptions, ASYNCSOCKET_INVALID, flushLimitMs,
                   nullptr);
}

AsyncSocketError Flush(AsyncSocket* ws, int32_t timeoutMs) {
    return Forward(ws, &AsyncSocketVTable::Flush, ASYNCSOCKET_INVALID, timeoutMs);
}

int32_t IsSendBufferFull(AsyncSocket* ws) {
    return Forward(ws, &AsyncSocketVTable::IsSendBufferFull, int32_t{ASYNCSOCKET_INVALID});
}

AsyncSocketError GetNetworkStats(AsyncSocket* ws, void* statistics) {
    return Forward(ws, &AsyncSocketVTable::GetNetworkStats, ASYNCSOCKET_INVALID, statistics);
}

AsyncSocketError CancelCbForClose(AsyncSocket* ws) {
    return Forward(ws, &AsyncSocketVTable::CancelCbForClose, ASYNCSOCKET_INVALID);
}

AsyncSocketError DoOneMsg(AsyncSocket* socket, bool read, int32_t timeoutMs) {
    WebSocket* ws = AsWebSocket(socket);
    ws->inBlockingRecv++;
    const AsyncSocketError error =
        Forward(ws, &AsyncSocketVTable::DoOneMsg, ASYNCSOCKET_INVALID, read, timeoutMs);
    ws->inBlockingRecv--;
    return error;
}

bool IsBlocked(const WebSocket* ws) {
    return ws->inBlockingRecv != 0 && !ws->inRecvLoop;
}

AsyncSocketError Recv(AsyncSocket* socket, void* buffer, int32_t length, bool partial,
                      AsyncSocketRecvFn received, void* clientData) {
    WebSocket* ws = AsWebSocket(socket);
    if (ws->state != AsyncSocketConnected) {
        return ASYNCSOCKET_CLOSED;
    }
    if (IsBlocked(ws)) {
        Warning("SOCKET %d (%d) Recv called while a blocking recv is pending.\n", ws->id,
                GetFd(ws));
        return ASYNCSOCKET_INVALID;
    }
    const AsyncSocketError error =
        AsyncSocketSetRecvBuf(ws, buffer, length, partial, received, clientData);
    if (error == ASYNCSOCKET_SUCCESS && !ws->inRecvLoop) {
        WebSocketRecvFrames(ws, 0);
    }
    return error;
}

AsyncSocketError CancelRecv(AsyncSocket* socket, int32_t* received, void** buffer,
                            AsyncSocketRecvFn* callback, bool) {
    WebSocket* ws = AsWebSocket(socket);
    if (IsBlocked(ws)) {
        Warning("SOCKET %d (%d) Cannot cancel while blocking recv is pending\n", ws->id, GetFd(ws));
        return ASYNCSOCKET_INVALID;
    }
    AsyncSocketCancelRecv(ws, received, buffer, callback);
    return Forward(ws, &AsyncSocketVTable::CancelRecv, ASYNCSOCKET_INVALID, nullptr, nullptr,
                   nullptr, true);
}

int32_t GetWebSocketError(AsyncSocket* ws) {
    return static_cast<int32_t>(AsWebSocket(ws)->wsError);
}

const char* GetWebSocketURI(AsyncSocket* ws) {
    return AsWebSocket(ws)->uri.get();
}

const char* GetWebSocketCookie(AsyncSocket* ws) {
    return AsWebSocket(ws)->cookie.get();
}

uint16_t GetWebSocketCloseStatus(AsyncSocket* ws) {
    return AsWebSocket(ws)->closeStatus;
}

const char* GetWebSocketProtocol(AsyncSocket* ws) {
    return AsWebSocket(ws)->protocol;
}

void Destroy(AsyncSocket* ws) {
    delete AsWebSocket(ws);
}

}  // namespace

const AsyncSocketVTable webSocketVTable = {
    .GetState = AsyncSocketGetState,
    .SetOption = SetOption,
    .GetOption = GetOption,
    .GetGenericErrno = GetGenericErrno,
    .GetFd = GetFd,
    .GetRemoteIPStr = GetRemoteIPStr,
    .GetRemotePort = GetRemotePort,
    .GetINETIPStr = GetINETIPStr,
    .GetPort = GetPort,
    .SetCloseOptions = SetCloseOptions,
    .Flush = Flush,
    .Recv = Recv,
    .Send = WebSocketSend,
    .IsSendBufferFull = IsSendBufferFull,
    .GetNetworkStats = GetNetworkStats,
    .Close = WebSocketClose,
    .CancelRecv = CancelRecv,
    .CancelCbForClose = CancelCbForClose,
    .GetWebSocketError = GetWebSocketError,
    .GetWebSocketURI = GetWebSocketURI,
    .GetWebSocketCookie = GetWebSocketCookie,
    .GetWebSocketCloseStatus = GetWebSocketCloseStatus,
    .GetWebSocketProtocol = GetWebSocketProtocol,
    .SetWebSocketCookie = WebSocketSetCookie,
    .SetDelayWebSocketUpgradeResponse = WebSocketSetDelayWebSocketUpgradeResponse,
    .SendBlocking = WebSocketSendBlocking,
    .DoOneMsg = DoOneMsg,
    .Destroy = Destroy,
};

const char* webSocketDefaultProtocols[] = {"binary", nullptr};

WebSocketSecret::~WebSocketSecret() {
    explicit_bzero(data(), size());
}

WebSocketProtocols::WebSocketProtocols(const char* const* accepted) {
    for (; *accepted != nullptr; accepted++) {
        names.emplace_back(*accepted);
    }
    for (const std::string& name : names) {
        list.push_back(name.c_str());
    }
    list.push_back(nullptr);
}

WebSocket* WebSocketCreate(const AsyncSocketPollParams* pollParams) {
    auto* ws = new WebSocket{};
    AsyncSocketInitSocket(ws, pollParams, &webSocketVTable);
    ws->random.reset(Random_QuickSeed(static_cast<uint32_t>(time(nullptr))));
    return ws;
}

void WebSocketHandleError(WebSocket* ws, AsyncSocketError error) {
    if (ws->state == AsyncSocketClosed) {
        Log("SOCKET %d (%d) Not invoking asock errorCb because the socket is already closed.\n",
            ws->id, GetFd(ws));
        return;
    }
    const AsyncSocketHold held(ws);
    const bool isStranger = ws->state == AsyncSocketConnecting && !ws->isKnownToOwner;
    AsyncSocketHandleError(ws, error);
    if (isStranger && ws->state != AsyncSocketClosed) {
        WebSocketClose(ws);
    }
}

void WebSocketBecomeConnected(WebSocket* ws, std::string_view received) {
    ws->rawBuf = std::make_unique<uint8_t[]>(webSocketBufferSize);
    ws->payloadBuf = std::make_unique<uint8_t[]>(webSocketBufferSize);
    std::copy(received.begin(), received.end(), ws->rawBuf.get());
    ws->rawFill = static_cast<uint32_t>(received.size());
    ws->state = AsyncSocketConnected;
    WebSocketStopTimer(ws);
    const AsyncSocketHold held(ws);
    ws->connectFn(ws, ws->clientData);
}

AsyncSocketError WebSocketClose(AsyncSocket* socket) {
    WebSocket* ws = AsWebSocket(socket);
    if (ws->state == AsyncSocketClosed) {
        return ASYNCSOCKET_CLOSED;
    }
    const AsyncSocketHold held(ws);
    if (ws->state == AsyncSocketConnected && ws->closeStatus == 0) {
        const AsyncSocketError error = WebSocketSendCloseFrame(ws, 1000);
        if (error != ASYNCSOCKET_SUCCESS) {
            Warning("%s: failed to send close frame (%d)\n", "WebSocketClose", error);
        }
        // The transport's close drops what is still queued. Callbacks of earlier sends may close
        // the socket.
        AsyncSocket_Flush(ws->transport, 0);
        if (ws->state == AsyncSocketClosed) {
            return ASYNCSOCKET_CLOSED;
        }
    }
    ws->state = AsyncSocketClosed;
    WebSocketStopTimer(ws);
    const AsyncSocketError error = ws->transport == nullptr
                                       ? ASYNCSOCKET_SUCCESS
                                       : AsyncSocket_Close(std::exchange(ws->transport, nullptr));
    AsyncSocketTeardownSocket(ws);
    return error;
}

AsyncSocketError WebSocketSetCookie(AsyncSocket* socket, void*, const char* path,
                                    const char* sessionId) {
    WebSocketHttpRequest* response = AsWebSocket(socket)->upgradeResponse.get();
    if (response == nullptr || path == nullptr || sessionId == nullptr) {
        return ASYNCSOCKET_GENERIC;
    }
    WebSocketHttpRequestPrintf(response, "Set-Cookie: session=%s; Path=%s; HttpOnly; Secure\r\n",
                               sessionId, path);
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError WebSocketSetDelayWebSocketUpgradeResponse(AsyncSocket* socket, bool delay) {
    AsWebSocket(socket)->delayUpgradeResponse = delay;
    return ASYNCSOCKET_SUCCESS;
}
