// The record of a WebSocket, and what its files share.
//
// webSocket.cpp holds the operations, webSocketFrames.cpp the frames, and the other files the
// handshakes. Everything runs under the socket's lock, which is also its transport's. Whoever calls
// the owner holds a reference and looks at the state afterwards.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/random.h"
#include "net/asyncSocketInt.h"
#include "net/webSocket.h"

enum class WebSocketDecodeState { opcode, length, extendedLength, maskKey, payload, ended };

constexpr uint32_t webSocketBufferSize = 16384;
constexpr size_t webSocketControlLimit = 125;  // payload of a close frame

// Wiped when it goes.
struct WebSocketSecret : std::string {
    using std::string::string;
    WebSocketSecret() = default;
    ~WebSocketSecret();
};

struct WebSocketProtocols {
    explicit WebSocketProtocols(const char* const* list);
    std::vector<std::string> names;
    std::vector<const char*> list;  // the same, ended by NULL
};

struct WebSocket : AsyncSocket {
    AsyncSocket* transport;
    bool isServer;        // frames from clients are masked
    bool isKnownToOwner;  // before it is connected
    AsyncSocketConnectFn connectFn;
    void* clientData;
    std::shared_ptr<const WebSocketProtocols> protocols;
    const char* protocol;  // the chosen one
    bool useTls;
    SSL_CTX* tlsContext;

    // The handshake
    std::unique_ptr<WebSocketHttpRequest> httpBuf;
    std::unique_ptr<WebSocketHttpRequest> upgradeResponse;
    void (*headReceived)(WebSocket*, bool isComplete);
    Owned<char> uri;
    Owned<char> cookie;
    std::string hostHeader;
    std::string key;  // the client's
    uint32_t version;
    uint32_t wsError;  // HTTP status of a failed handshake
    bool delayUpgradeResponse;
    bool isTimerArmed;

    // Clients
    std::string tlsHostName;
    std::unique_ptr<TlsVerifyParams> tlsVerify;
    bool viaProxy;
    std::unique_ptr<WebSocketSecret> proxyLogin;  // "user:password", or NULL
    WebSocketRequestHook requestHook;
    WebSocketResponseHook responseHook;
    void* hookData;

    // Servers
    uint32_t numAccepted;
    WebSocketUpgradeRequestFn upgradeRequestFn;
    WebSocketAlpnHandoffFn alpnHandoffFn;
    std::string alpnPrefix;

    // Frames
    Owned<RandomQuickState> random;
    bool inRecvLoop;
    uint32_t inBlockingRecv;
    WebSocketDecodeState decodeState;
    uint32_t opcode;
    bool masked;
    uint8_t maskKey[4];
    uint32_t maskIndex;
    uint64_t remaining;                 // payload of the frame that wasn't decoded yet
    std::unique_ptr<uint8_t[]> rawBuf;  // as received; both buffers only while connected
    uint32_t rawFill;
    uint32_t rawPos;
    std::unique_ptr<uint8_t[]> payloadBuf;  // decoded
    uint32_t payloadFill;
    uint32_t payloadPos;
    uint8_t closePayload[webSocketControlLimit];
    size_t closeLength;
    uint16_t closeStatus;  // the peer's
    bool closeSent;
};

inline WebSocket* AsWebSocket(AsyncSocket* socket) {
    return static_cast<WebSocket*>(socket);
}

// --- webSocket.cpp

extern const AsyncSocketVTable webSocketVTable;

WebSocket* WebSocketCreate(const AsyncSocketPollParams* pollParams);
// Tells the owner, unless the socket is closed. Ends sockets that nobody else would.
void WebSocketHandleError(WebSocket* ws, AsyncSocketError error);
// The handshake is over. `received` came behind it, and waits until the owner receives.
void WebSocketBecomeConnected(WebSocket* ws, std::string_view received);

extern "C" {
AsyncSocketError WebSocketClose(AsyncSocket* webSocket);
AsyncSocketError WebSocketSetCookie(AsyncSocket* webSocket, void* unused, const char* path,
                                    const char* sessionId);
AsyncSocketError WebSocketSetDelayWebSocketUpgradeResponse(AsyncSocket* webSocket, bool delay);

// --- webSocketServer.cpp

void WebSocketServerProcessUpgradeRequest(WebSocket* ws, WebSocketHttpRequest* request);
void WebSocketServerSendCertAcceptHtml(WebSocket* ws, WebSocketHttpRequest* request);
}

// Makes the server's end of a connection, and waits for the request.
void WebSocketServerOnAccepted(AsyncSocket* transport, WebSocket* listener);

// --- webSocketAlpn.cpp

// Looks whether the client asks for the listener's other protocol before anything is taken from the
// connection. If not, or if that can't be told, WebSocketServerOnAccepted goes on.
void WebSocketPeekClientHello(AsyncSocket* transport, WebSocket* listener);
// The place behind the name in the ClientHello that begins with the prefix; 0 when there is none.
uint32_t WebSocketFindAlpn(const uint8_t* hello, uint32_t length, const std::string& prefix);

// --- webSocketHandshake.cpp

// The transport's error callback.
void WebSocketOnTransportError(AsyncSocketError error, AsyncSocket* transport, void* webSocket);
// Receives into httpBuf until the head is complete or too long.
void WebSocketReceiveHead(WebSocket* ws, void (*received)(WebSocket*, bool isComplete));
// Sends a copy of the text. `sent` isn't called for a socket that was closed meanwhile.
void WebSocketSendText(WebSocket* ws, const WebSocketHttpRequest& text,
                       void (*sent)(WebSocket*, bool isComplete));
WebSocketHttpRequest* WebSocketHandshakeBuffer(WebSocket* ws);  // emptied
std::string WebSocketAcceptValue(const std::string& key);
// Ends a client that doesn't finish its handshake.
void WebSocketStartTimer(WebSocket* ws);
void WebSocketStopTimer(WebSocket* ws);

// --- webSocketFrames.cpp

AsyncSocketError WebSocketSend(AsyncSocket* webSocket, const void* buffer, int32_t length,
                               AsyncSocketSendFn sent, void* clientData);
AsyncSocketError WebSocketSendBlocking(AsyncSocket* webSocket, const void* buffer, int32_t length,
                                       int32_t* sent, int32_t timeoutMs);
AsyncSocketError WebSocketSendCloseFrame(WebSocket* ws, uint16_t status);
// The engine, after that many bytes were added to rawBuf.
void WebSocketRecvFrames(WebSocket* ws, uint32_t received);
