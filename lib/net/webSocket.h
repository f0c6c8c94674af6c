// WebSockets (RFC 6455): byte streams in frames, over connections that begin with HTTP.
//
// They are sockets like any other: an owner uses them through net/asyncSocket.h. The borders of
// messages aren't kept. All that is said there about threads, locks and closing holds here. What is
// made here is connected when its callback runs, and not before.
#pragma once

#include <cstdint>

#include "net/asyncSocket.h"
#include "platform/log.h"

constexpr uint32_t webSocketHandshakeLimit = 8192;

// The text of a handshake, as it is received or built.
struct WebSocketHttpRequest {
    char text[webSocketHandshakeLimit + 1];
    uint32_t length;
    bool overflow;  // more was to be added than fits
};

extern "C" {

// May store new header lines, each with its line end, to go into the response. Anything but 0
// refuses the client with that error. May close the socket, set its cookie or delay the response.
typedef int32_t (*WebSocketUpgradeRequestFn)(AsyncSocket* webSocket, void* clientData,
                                             const char* request, char** extraHeaders);
// Takes over a connection whose client asked for the protocol, and returns 0; the descriptor is
// closed afterwards, so it keeps a duplicate. `offset` is the place behind the protocol's name.
typedef int32_t (*WebSocketAlpnHandoffFn)(AsyncSocket* transport, void* clientData,
                                          const uint8_t* clientHello, uint32_t length,
                                          uint32_t offset);
// Adds headers to a client's request with WebSocketHttpRequestPrintf.
typedef void (*WebSocketRequestHook)(AsyncSocket* webSocket, WebSocketHttpRequest* request,
                                     void* hookData);
// Anything but 0 refuses the server's response.
typedef int32_t (*WebSocketResponseHook)(AsyncSocket* webSocket, WebSocketHttpRequest* response,
                                         void* hookData);

// Lists of protocols are ended by NULL, most wanted first, and copied.
extern const char* webSocketDefaultProtocols[];  // "binary"

struct AsyncSocketWebSocketConnectArgs {
    const char* url;
    int32_t descriptor;    // -1: a new one
    const char* hostName;  // in place of the URL's, in the request and for the certificate
    bool useUrlHost;       // for the certificate
    const TlsVerifyParams* verify;
    const char* proxy;
    const char* cookies;
    const char** protocols;
    AsyncSocketConnectFn connected;
    void* clientData;
    uint32_t flags;
    const AsyncSocketPollParams* pollParams;
    WebSocketRequestHook requestHook;
    WebSocketResponseHook responseHook;
    void* hookData;
    int32_t* error;
};

// --- Clients. NULL with a reason in `error`, which may be NULL.

// The URL needs a port. `proxy` is "host:port" or an "http" URL, with a login if need be; without
// it the environment's "ZANDOR_HTTPSPROXY" counts.
AsyncSocket* AsyncSocket_ConnectWebSocket(const char* url, const TlsVerifyParams* verify,
                                          const char* proxy, const char* cookies,
                                          const char** protocols, AsyncSocketConnectFn connected,
                                          void* clientData, uint32_t flags,
                                          const AsyncSocketPollParams* pollParams, int32_t* error);
void AsyncSocketInitWebSocketConnectArgs(AsyncSocketWebSocketConnectArgs* args);
AsyncSocket* AsyncSocketConnectWebSocketHelper(const AsyncSocketWebSocketConnectArgs* args);
// The outputs are new texts. The last, which may be NULL, has the brackets of an IPv6 address.
bool AsyncSocket_WebSocketParseURL(const char* url, char** host, uint32_t* port, bool* secure,
                                   char** path, char** hostForHeader);

// --- Servers. The callback gets each client whose handshake is done.

AsyncSocket* AsyncSocket_ListenWebSocket(const char* address, uint32_t port, bool useTls,
                                         const char** protocols, AsyncSocketConnectFn connected,
                                         void* clientData, const AsyncSocketPollParams* pollParams,
                                         SSL_CTX* tlsContext, int32_t* error);
AsyncSocket* AsyncSocket_ListenWebSocketUDS(const char* path, bool useTls, const char** protocols,
                                            AsyncSocketConnectFn connected, void* clientData,
                                            const AsyncSocketPollParams* pollParams,
                                            int32_t* error);
// The same in two steps. The prefix is the beginning of a protocol's name behind the byte that
// tells the length of the whole name; at most 15 bytes.
AsyncSocket* AsyncSocket_PrepareListenWebSocket(bool useTls, const char** protocols,
                                                AsyncSocketConnectFn connected, void* clientData,
                                                const AsyncSocketPollParams* pollParams,
                                                SSL_CTX* tlsContext,
                                                WebSocketUpgradeRequestFn upgradeRequested,
                                                WebSocketAlpnHandoffFn alpnHandoff,
                                                const char* alpnPrefix);
AsyncSocket* AsyncSocket_RegisterListenWebSocket(AsyncSocket* listener, const char* address,
                                                 uint32_t port,
                                                 const AsyncSocketPollParams* pollParams,
                                                 int32_t* error);
// Serves one client that is connected already. The socket belongs to the new one.
AsyncSocket* AsyncSocket_UpgradeToWebSocket(AsyncSocket* connected, const char** protocols,
                                            AsyncSocketConnectFn upgraded, void* clientData,
                                            bool useTls, SSL_CTX* tlsContext,
                                            WebSocketUpgradeRequestFn upgradeRequested,
                                            int32_t* error);
// Ends a handshake that was delayed.
void AsyncSocket_WebSocketServerSendUpgradeResponse(AsyncSocket* webSocket,
                                                    const char* extraHeaders);
// Ends a handshake with a status line such as "HTTP/1.1 403 Forbidden\r\n".
void AsyncSocket_WebSocketServerSendError(AsyncSocket* webSocket, const char* statusLine);
uint32_t AsyncSocket_WebSocketGetNumAccepted(AsyncSocket* listener);

// --- Texts of handshakes. Results are new texts, or NULL. Names of headers include their colon.

char* AsyncSocket_WebSocketGetHttpHeader(const char* text, const char* name);
void WebSocketHttpRequestReset(WebSocketHttpRequest* request);
void WebSocketHttpRequestPrintf(WebSocketHttpRequest* request, const char* format, ...)
    QUELLIXER_PRINTF(2, 3);
char* WebSocketHttpRequestGetHeader(const WebSocketHttpRequest* request, const char* name);
bool WebSocketHttpRequestHasHeader(const WebSocketHttpRequest* request, const char* name);
char* WebSocketHttpRequestGetVerb(const WebSocketHttpRequest* request);
char* WebSocketHttpRequestGetPath(const WebSocketHttpRequest* request);
char* WebSocketHttpRequestGetURI(const WebSocketHttpRequest* request);  // with its query
// The first of the accepted protocols that stands in the offered list.
const char* WebSocketChooseProtocol(const char* offered, const char* const* accepted);
}
