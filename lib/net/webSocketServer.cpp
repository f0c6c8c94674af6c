// The server's end of WebSockets: listening, and answering the requests that begin them.
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <utility>

#include "base/util.h"
#include "net/webSocketInt.h"
#include "platform/log.h"

namespace {

constexpr uint32_t oldestVersion = 8;

// Goes back to the page from which the user came to accept the certificate.
constexpr char certificatePage[] =
    "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Strict//EN\" "
    "\"http://www.w3.org/TR/xhtml1/DTD/xhtml1-strict.dtd\">\r\n"
    "<html xmlns=\"http://www.w3.org/1999/xhtml\">\r\n"
    "<head>\r\n"
    "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" />\r\n"
    "<title>Certificate Helper</title>\r\n"
    "<script type=\"text/javascript\">\r\n"
    "var match = /[?&]numPages=([^&]*)/.exec(window.location.search);\r\n"
    "var numPages = match ? parseInt(match[1], 10) : NaN;\r\n"
    "if (!(numPages >= 1 && numPages <= 4)) { numPages = 2; }\r\n"
    "setTimeout(function () { window.history.go(-numPages); }, 1000);\r\n"
    "</script>\r\n"
    "</head>\r\n"
    "<body></body>\r\n"
    "</html>\r\n";

AsyncSocket* Report(int32_t* output, AsyncSocketError error) {
    if (output != nullptr) {
        *output = static_cast<int32_t>(error);
    }
    return nullptr;
}

// The answer was all that the client gets.
void LastAnswerSent(WebSocket* ws, bool) {
    WebSocketHandleError(ws, ASYNCSOCKET_GENERIC);
}

void SendErrorResponse(WebSocket* ws, const char* statusLine) {
    WebSocketHttpRequest* response = WebSocketHandshakeBuffer(ws);
    WebSocketHttpRequestPrintf(response, "%sConnection: close\r\n\r\n", statusLine);
    WebSocketSendText(ws, *response, LastAnswerSent);
}

void RequestReceived(WebSocket* ws, bool isComplete) {
    if (!isComplete) {
        SendErrorResponse(ws, "HTTP/1.1 413 Request Entity Too Large\r\n");
        return;
    }
    WebSocketHttpRequest* request = ws->httpBuf.get();
    const Owned<char> verb(WebSocketHttpRequestGetVerb(request));
    const Owned<char> path(WebSocketHttpRequestGetPath(request));
    if (verb != nullptr && strcmp(verb.get(), "GET") != 0) {
        SendErrorResponse(ws, "HTTP/1.1 403 Forbidden\r\n");
        return;
    }
    if (verb == nullptr || path == nullptr) {
        WebSocketHandleError(ws, ASYNCSOCKET_INVALID);
        return;
    }
    const char* slash = strrchr(path.get(), '/');
    if (strcmp(slash == nullptr ? path.get() : slash + 1, "certAccept.html") == 0) {
        WebSocketServerSendCertAcceptHtml(ws, request);
    } else if (WebSocketHttpRequestHasHeader(request, "Upgrade:")) {
        WebSocketServerProcessUpgradeRequest(ws, request);
    } else {
        SendErrorResponse(ws, "HTTP/1.1 404 Not Found\r\n");
    }
}

void TlsFinished(bool done, AsyncSocket* transport, void* data) {
    auto* ws = static_cast<WebSocket*>(data);
    if (ws->state != AsyncSocketConnecting) {
        return;
    }
    if (done) {
        WebSocketReceiveHead(ws, RequestReceived);
    } else {
        WebSocketOnTransportError(ASYNCSOCKET_CONNECT_SSL, transport, ws);
    }
}

// Waits for the request of a client that is connected.
void StartServing(WebSocket* ws, AsyncSocket* transport) {
    ws->isServer = true;
    ws->transport = transport;
    ws->state = AsyncSocketConnecting;
    AsyncSocket_SetErrorFn(transport, WebSocketOnTransportError, ws);
    if (!ws->isKnownToOwner) {
        WebSocketStartTimer(ws);
    }
    if (!ws->useTls) {
        WebSocketReceiveHead(ws, RequestReceived);
        return;
    }
    const AsyncSocketError error =
        AsyncSocket_StartSslAccept(transport, ws->tlsContext, TlsFinished, ws);
    if (error != ASYNCSOCKET_SUCCESS && ws->state == AsyncSocketConnecting) {
        WebSocketOnTransportError(error, transport, ws);
    }
}

void Accepted(AsyncSocket* transport, void* data) {
    auto* listener = static_cast<WebSocket*>(data);
    const bool mayBeForOthers = listener->useTls && !listener->alpnPrefix.empty() &&
                                listener->alpnHandoffFn != nullptr &&
                                AsyncSocketGetPollParams(transport)->iPoll == nullptr;
    if (mayBeForOthers) {
        WebSocketPeekClientHello(transport, listener);
    } else {
        WebSocketServerOnAccepted(transport, listener);
    }
}

// A listener goes on unless its owner ends it.
void ListenerFailed(AsyncSocketError error, AsyncSocket*, void* data) {
    auto* listener = static_cast<WebSocket*>(data);
    if (listener->errorFn != nullptr) {
        WebSocketHandleError(listener, error);
    }
}

// `listen` makes the transport.
template <typename Listen>
AsyncSocket* Register(WebSocket* ws, int32_t* output, const Listen& listen) {
    const AsyncSocketGuard locked(ws);
    AsyncSocketError error = ASYNCSOCKET_SUCCESS;
    ws->transport = listen(&error);
    Report(output, error);
    if (ws->transport == nullptr) {
        ws->state = AsyncSocketClosed;
        AsyncSocketTeardownSocket(ws);
        return nullptr;
    }
    AsyncSocket_SetErrorFn(ws->transport, ListenerFailed, ws);
    return ws;
}

bool IsAlpnPrefix(const char* prefix) {
    const size_t length = strlen(prefix);
    const auto nameLength = static_cast<unsigned char>(prefix[0]);
    return length < 16 && nameLength >= 1 && nameLength <= 127 && nameLength >= length - 1;
}

bool IsWebSocket(const AsyncSocket* socket) {
    return socket != nullptr && socket->vt == &webSocketVTable;
}

}  // namespace

void WebSocketServerOnAccepted(AsyncSocket* transport, WebSocket* listener) {
    WebSocket* ws = WebSocketCreate(AsyncSocketGetPollParams(transport));
    Log("SOCKET %d (%d) AcceptCb fired, WS 0x%p created for parent 0x%p%s\n", ws->id,
        AsyncSocket_GetFd(transport), static_cast<void*>(ws), static_cast<void*>(listener),
        listener->alpnPrefix.empty() ? "" : ", parse TLS ClientHello");
    ws->useTls = listener->useTls;
    ws->tlsContext = listener->tlsContext;
    ws->protocols = listener->protocols;
    ws->connectFn = listener->connectFn;
    ws->clientData = listener->clientData;
    ws->upgradeRequestFn = listener->upgradeRequestFn;
    ws->alpnHandoffFn = listener->alpnHandoffFn;
    ws->errorFn = listener->errorFn;
    ws->errorClientData = listener->errorClientData;
    const AsyncSocketHold held(ws);
    StartServing(ws, transport);
    if (ws->state != AsyncSocketClosed) {
        listener->numAccepted++;
    }
}

void WebSocketServerSendCertAcceptHtml(WebSocket* ws, WebSocketHttpRequest* request) {
    WebSocketHttpRequestReset(request);
    WebSocketHttpRequestPrintf(request,
                               "HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nConnection: "
                               "close\r\nContent-Length: %d\r\n\r\n%s",
                               static_cast<int32_t>(sizeof certificatePage - 1), certificatePage);
    WebSocketSendText(ws, *request, LastAnswerSent);
}

void WebSocketServerProcessUpgradeRequest(WebSocket* ws, WebSocketHttpRequest* request) {
    const Owned<char> upgrade(WebSocketHttpRequestGetHeader(request, "Upgrade:"));
    const Owned<char> host(WebSocketHttpRequestGetHeader(request, "Host:"));
    const Owned<char> key(WebSocketHttpRequestGetHeader(request, "Sec-WebSocket-Key:"));
    const Owned<char> version(WebSocketHttpRequestGetHeader(request, "Sec-WebSocket-Version:"));
    const Owned<char> offered(WebSocketHttpRequestGetHeader(request, "Sec-WebSocket-Protocol:"));
    ws->uri.reset(WebSocketHttpRequestGetURI(request));
    ws->cookie.reset(WebSocketHttpRequestGetHeader(request, "Cookie:"));
    ws->hostHeader = host == nullptr ? "" : host.get();
    ws->version =
        version == nullptr ? 0 : static_cast<uint32_t>(strtoul(version.get(), nullptr, 10));
    ws->protocol = WebSocketChooseProtocol(offered.get(), ws->protocols->list.data());
    if (upgrade == nullptr || strcasecmp(upgrade.get(), "websocket") != 0 || key == nullptr ||
        key.get()[0] == '\0' || ws->version < oldestVersion || ws->protocol == nullptr) {
        WebSocketHandleError(ws, ASYNCSOCKET_INVALID);
        return;
    }
    ws->key = key.get();

    const AsyncSocketHold held(ws);
    ws->upgradeResponse = std::make_unique<WebSocketHttpRequest>();
    WebSocketHttpRequestPrintf(ws->upgradeResponse.get(),
                               "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                               "Connection: Upgrade\r\n");
    Owned<char> extraHeaders;
    if (ws->upgradeRequestFn != nullptr) {
        char* headers = nullptr;
        const int32_t refusal = ws->upgradeRequestFn(ws, ws->clientData, request->text, &headers);
        extraHeaders.reset(headers);
        if (ws->state != AsyncSocketConnecting) {
            return;
        }
        if (refusal != 0) {
            WebSocketHandleError(ws, static_cast<AsyncSocketError>(refusal));
            return;
        }
    }
    if (!ws->delayUpgradeResponse) {
        AsyncSocket_WebSocketServerSendUpgradeResponse(ws, extraHeaders.get());
    }
}

void AsyncSocket_WebSocketServerSendUpgradeResponse(AsyncSocket* socket, const char* extraHeaders) {
    if (!IsWebSocket(socket)) {
        return;
    }
    WebSocket* ws = AsWebSocket(socket);
    const AsyncSocketGuard locked(ws);
    WebSocketHttpRequest* response = ws->upgradeResponse.get();
    if (response == nullptr || ws->state != AsyncSocketConnecting) {
        return;
    }
    WebSocketHttpRequestPrintf(response,
                               "%sSec-WebSocket-Protocol: %s\r\nSec-WebSocket-Accept: %s\r\n\r\n",
                               extraHeaders == nullptr ? "" : extraHeaders, ws->protocol,
                               WebSocketAcceptValue(ws->key).c_str());
    WebSocketSendText(ws, *response, [](WebSocket* sender, bool isComplete) {
        sender->httpBuf.reset();
        sender->upgradeResponse.reset();
        if (isComplete) {
            WebSocketBecomeConnected(sender, {});
        } else {
            Log("SOCKET %d (%d) Server failed to send upgrade response, webSocket state: %d",
                sender->id, AsyncSocket_GetFd(sender), sender->state);
        }
    });
}

void AsyncSocket_WebSocketServerSendError(AsyncSocket* socket, const char* statusLine) {
    if (IsWebSocket(socket)) {
        const AsyncSocketGuard locked(socket);
        if (socket->state == AsyncSocketConnecting) {
            SendErrorResponse(AsWebSocket(socket), statusLine);
        }
    }
}

uint32_t AsyncSocket_WebSocketGetNumAccepted(AsyncSocket* socket) {
    if (!IsWebSocket(socket)) {
        return 0;
    }
    const AsyncSocketGuard locked(socket);
    return AsWebSocket(socket)->numAccepted;
}

AsyncSocket* AsyncSocket_PrepareListenWebSocket(bool useTls, const char** protocols,
                                                AsyncSocketConnectFn connected, void* clientData,
                                                const AsyncSocketPollParams* pollParams,
                                                SSL_CTX* tlsContext,
                                                WebSocketUpgradeRequestFn upgradeRequested,
                                                WebSocketAlpnHandoffFn alpnHandoff,
                                                const char* alpnPrefix) {
    if (alpnPrefix != nullptr && !IsAlpnPrefix(alpnPrefix)) {
        Warning("%s: Invalid TLS ALPN %s", "AsyncSocket_PrepareListenWebSocket", alpnPrefix);
        return nullptr;
    }
    WebSocket* ws = WebSocketCreate(pollParams);
    ws->isServer = true;
    ws->isKnownToOwner = true;
    ws->state = AsyncSocketListening;
    ws->useTls = useTls;
    ws->tlsContext = tlsContext;
    ws->protocols = std::make_shared<const WebSocketProtocols>(
        protocols == nullptr ? webSocketDefaultProtocols : protocols);
    ws->connectFn = connected;
    ws->clientData = clientData;
    ws->upgradeRequestFn = upgradeRequested;
    ws->alpnHandoffFn = alpnHandoff;
    ws->alpnPrefix = alpnPrefix == nullptr ? "" : alpnPrefix;
    return ws;
}

AsyncSocket* AsyncSocket_RegisterListenWebSocket(AsyncSocket* listener, const char* address,
                                                 uint32_t port,
                                                 const AsyncSocketPollParams* pollParams,
                                                 int32_t* error) {
    if (!IsWebSocket(listener)) {
        return Report(error, ASYNCSOCKET_INVALID);
    }
    return Register(AsWebSocket(listener), error, [&](AsyncSocketError* reason) {
        return AsyncSocket_Listen(address, port, Accepted, listener, pollParams, reason);
    });
}

AsyncSocket* AsyncSocket_ListenWebSocket(const char* address, uint32_t port, bool useTls,
                                         const char** protocols, AsyncSocketConnectFn connected,
                                         void* clientData, const AsyncSocketPollParams* pollParams,
                                         SSL_CTX* tlsContext, int32_t* error) {
    return AsyncSocket_RegisterListenWebSocket(
        AsyncSocket_PrepareListenWebSocket(useTls, protocols, connected, clientData, pollParams,
                                           tlsContext, nullptr, nullptr, nullptr),
        address, port, pollParams, error);
}

AsyncSocket* AsyncSocket_ListenWebSocketUDS(const char* path, bool useTls, const char** protocols,
                                            AsyncSocketConnectFn connected, void* clientData,
                                            const AsyncSocketPollParams* pollParams,
                                            int32_t* error) {
    AsyncSocket* listener = AsyncSocket_PrepareListenWebSocket(
        useTls, protocols, connected, clientData, pollParams, nullptr, nullptr, nullptr, nullptr);
    return Register(AsWebSocket(listener), error, [&](AsyncSocketError* reason) {
        return AsyncSocket_ListenSocketUDS(path, Accepted, listener, pollParams, reason);
    });
}

AsyncSocket* AsyncSocket_UpgradeToWebSocket(AsyncSocket* connected, const char** protocols,
                                            AsyncSocketConnectFn upgraded, void* clientData,
                                            bool useTls, SSL_CTX* tlsContext,
                                            WebSocketUpgradeRequestFn upgradeRequested,
                                            int32_t* error) {
    if (connected == nullptr || upgraded == nullptr) {
        return Report(error, ASYNCSOCKET_INVALID);
    }
    const AsyncSocketGuard locked(connected);
    if (AsyncSocket_GetState(connected) != AsyncSocketConnected) {
        Warning("SOCKET %d (%d) state is not connected", connected->id,
                AsyncSocket_GetFd(connected));
        return Report(error, ASYNCSOCKET_NOT_CONNECTED);
    }
    WebSocket* ws = WebSocketCreate(AsyncSocketGetPollParams(connected));
    Log("SOCKET %d (%d) Websocket 0x%p upgrade initiated wth previously connected transport socket "
        "%d\n",
        ws->id, AsyncSocket_GetFd(connected), static_cast<void*>(ws), connected->id);
    ws->isKnownToOwner = true;
    ws->useTls = useTls;
    ws->tlsContext = tlsContext;
    ws->protocols = std::make_shared<const WebSocketProtocols>(
        protocols == nullptr ? webSocketDefaultProtocols : protocols);
    ws->connectFn = upgraded;
    ws->clientData = clientData;
    ws->upgradeRequestFn = upgradeRequested;
    const AsyncSocketHold held(ws);
    StartServing(ws, connected);
    const bool isClosed = ws->state == AsyncSocketClosed;
    Report(error, isClosed ? ASYNCSOCKET_GENERIC : ASYNCSOCKET_SUCCESS);
    return isClosed ? nullptr : ws;
}
