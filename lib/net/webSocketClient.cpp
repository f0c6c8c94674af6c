// Clients of WebSocket servers: through a proxy if need be, with TLS for "wss", then the upgrade.
#include <ctype.h>
#include <string.h>
#include <strings.h>

#include <utility>

#include "base/base64.h"
#include "base/str.h"
#include "base/strUtil.h"
#include "base/uri.h"
#include "base/util.h"
#include "net/webSocketInt.h"
#include "platform/log.h"
#include "system/posix.h"

namespace {

// FALSE unless the whole text is a decimal number that can be a port.
bool ParsePort(const char* text, uint16_t* port) {
    uint32_t number;
    if (!StrUtil_DecimalStrToUint(&number, &text) || *text != '\0' || number > UINT16_MAX) {
        return false;
    }
    *port = static_cast<uint16_t>(number);
    return true;
}

struct Target {
    Owned<char> host;
    uint32_t port = 0;
    bool secure = false;
    Owned<char> path;
    Owned<char> hostForHeader;
};

bool ParseTarget(const char* url, Target* target) {
    char* host;
    char* path;
    char* hostForHeader;
    if (url == nullptr || !AsyncSocket_WebSocketParseURL(url, &host, &target->port, &target->secure,
                                                         &path, &hostForHeader)) {
        Log("SOCKET invalid URL to connect!\n");
        return false;
    }
    target->host.reset(host);
    target->path.reset(path);
    target->hostForHeader.reset(hostForHeader);
    return true;
}

struct Proxy {
    std::string host;
    uint16_t port = 0;
    std::unique_ptr<WebSocketSecret> login;  // NULL when it asks for none
};

bool ParseProxy(const char* text, Proxy* proxy) {
    constexpr char scheme[] = "http://";
    const bool hasScheme = strncmp(text, scheme, sizeof scheme - 1) == 0;
    URIInfo uri = {};
    char* url = nullptr;
    bool isGood = false;
    if (hasScheme || strstr(text, "://") == nullptr) {
        url = Str_SafeAsprintf(nullptr, "%s%s", hasScheme ? "" : scheme, text);
        const size_t size = strlen(url) + 1;
        URI_InfoInitNoCopy(&uri, url);
        isGood =
            URI_ParseAndDecodeURL(&uri) && uri.host != nullptr && uri.host[0] != '\0' &&
            ParsePort(uri.port == nullptr ? URI_GetDefaultPort("http") : uri.port, &proxy->port);
        if (isGood) {
            proxy->host = uri.host;
        }
        if (isGood && uri.user != nullptr && uri.user[0] != '\0') {
            proxy->login = std::make_unique<WebSocketSecret>();
            proxy->login->reserve(size);  // growing would leave copies behind
            proxy->login->append(uri.user).append(":");
            proxy->login->append(uri.password == nullptr ? "" : uri.password);
        }
        explicit_bzero(url, size);
        free(url);
    }
    if (!isGood) {
        Log("SOCKET invalid or not supported type proxy to connect!\n");
    }
    return isGood;
}

// A failed handshake, for which the server's answer may tell more.
void Refuse(WebSocket* ws, AsyncSocketError error) {
    WebSocketOnTransportError(error, ws->transport, ws);
}

bool EqualsHeader(const WebSocketHttpRequest* response, const char* name, const char* expected) {
    const Owned<char> value(WebSocketHttpRequestGetHeader(response, name));
    return value != nullptr && strcasecmp(value.get(), expected) == 0;
}

bool ProvesItself(const WebSocket* ws) {
    const Owned<char> value(
        WebSocketHttpRequestGetHeader(ws->httpBuf.get(), "Sec-WebSocket-Accept:"));
    uint8_t digest[20];
    size_t length;
    char text[32];
    return value != nullptr && Base64_Decode(value.get(), digest, sizeof digest, &length) &&
           length == sizeof digest &&
           Base64_Encode(digest, sizeof digest, text, sizeof text, nullptr) &&
           WebSocketAcceptValue(ws->key) == text;
}

AsyncSocketError CheckResponse(WebSocket* ws) {
    const WebSocketHttpRequest* response = ws->httpBuf.get();
    const auto begins = [response](const char* line) {
        return strncmp(response->text, line, strlen(line)) == 0;
    };
    if (begins("HTTP/1.1 404")) {
        return ASYNCSOCKET_WEBSOCKET_NOT_FOUND;
    }
    if (begins("HTTP/1.1 429")) {
        return ASYNCSOCKET_WEBSOCKET_TOO_MANY;
    }
    if (!begins("HTTP/1.1 101") || !EqualsHeader(response, "Upgrade:", "websocket") ||
        !EqualsHeader(response, "Connection:", "upgrade")) {
        return ASYNCSOCKET_CONNECT;
    }
    ws->cookie.reset(WebSocketHttpRequestGetHeader(response, "Cookie:"));
    const Owned<char> offered(WebSocketHttpRequestGetHeader(response, "Sec-WebSocket-Protocol:"));
    if (offered == nullptr) {
        return ASYNCSOCKET_CONNECT;
    }
    if (ws->responseHook != nullptr) {
        const int32_t refusal = ws->responseHook(ws, ws->httpBuf.get(), ws->hookData);
        if (ws->state == AsyncSocketClosed) {
            return ASYNCSOCKET_CLOSED;
        }
        if (refusal != 0) {
            return ASYNCSOCKET_CONNECT;
        }
    }
    ws->protocol = WebSocketChooseProtocol(offered.get(), ws->protocols->list.data());
    return ws->protocol != nullptr && ProvesItself(ws) ? ASYNCSOCKET_SUCCESS : ASYNCSOCKET_CONNECT;
}

void UpgradeAnswered(WebSocket* ws, bool isComplete) {
    const AsyncSocketError error = isComplete ? CheckResponse(ws) : ASYNCSOCKET_INVALID;
    if (error != ASYNCSOCKET_SUCCESS) {
        if (error != ASYNCSOCKET_CLOSED) {
            Refuse(ws, error);
        }
        return;
    }
    const std::unique_ptr<WebSocketHttpRequest> response = std::move(ws->httpBuf);
    // Frames may have come right behind.
    const char* rest = strstr(response->text, "\r\n\r\n") + 4;
    WebSocketBecomeConnected(ws, {rest, response->text + response->length});
}

void SendUpgradeRequest(WebSocket* ws) {
    if (ws->state != AsyncSocketConnecting) {
        return;
    }
    uint8_t nonce[16];
    if (!Random_Crypto(sizeof nonce, nonce)) {
        Warning("%s: Failed to generate random upgrade nonce\n",
                "WebSocketClientSendUpgradeRequest");
        WebSocketHandleError(ws, ASYNCSOCKET_INVALID);
        return;
    }
    char key[32];
    Base64_Encode(nonce, sizeof nonce, key, sizeof key, nullptr);
    ws->key = key;

    WebSocketHttpRequest* request = WebSocketHandshakeBuffer(ws);
    WebSocketHttpRequestPrintf(request,
                               "GET %s HTTP/1.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                               "Host: %s\r\nSec-WebSocket-Key: %s\r\nSec-WebSocket-Protocol: ",
                               ws->uri.get(), ws->hostHeader.c_str(), key);
    const char* separator = "";
    for (const std::string& protocol : ws->protocols->names) {
        WebSocketHttpRequestPrintf(request, "%s%s", separator, protocol.c_str());
        separator = ", ";
    }
    WebSocketHttpRequestPrintf(request, "\r\nSec-WebSocket-Version: %d\r\n", ws->version);
    if (ws->requestHook != nullptr) {
        const AsyncSocketHold held(ws);
        ws->requestHook(ws, request, ws->hookData);
        if (ws->state == AsyncSocketClosed) {
            return;
        }
    }
    WebSocketHttpRequestPrintf(request, "\r\n");
    ws->wsError = 0;
    WebSocketSendText(ws, *request, [](WebSocket* sender, bool isComplete) {
        if (isComplete) {
            WebSocketReceiveHead(sender, UpgradeAnswered);
        }
    });
}

void LogVerification(const WebSocket* ws, const TlsVerifyParams& verify) {
    const int32_t fd = AsyncSocket_GetFd(ws->transport);
    if (verify.isSelfSigned) {
        Log("SOCKET %d (%d) Host %s has a self-signed ssl certificate.\n", ws->id, fd,
            ws->tlsHostName.c_str());
    }
    if (verify.reason == TLS_VERIFY_DISABLED) {
        Log("SOCKET %d (%d) SSL checking is globally disabled.\n", ws->id, fd);
    } else if (verify.reason == TLS_VERIFY_IGNORED) {
        Log("SOCKET %d (%d) SSL checking is ignored due to config option.\n", ws->id, fd);
    }
    if ((verify.reason & TLS_VERIFY_THUMBPRINT) != 0) {
        Log("SOCKET %d (%d) Connection verified with thumbprint: %s\n", ws->id, fd,
            verify.actualThumbprint);
    }
    if ((verify.reason & TLS_VERIFY_CERTIFICATE) != 0) {
        Log("SOCKET %d (%d) Connection verified with certificate check.\n", ws->id, fd);
    }
    if (verify.errorText[0] != '\0') {
        Warning("SSL connection would have failed with the following errors:\n%s\n",
                verify.errorText);
    }
}

void TlsFinished(bool done, AsyncSocket* transport, void* data) {
    auto* ws = static_cast<WebSocket*>(data);
    const AsyncSocketHold held(ws);
    const TlsVerifyParams& verify = *ws->tlsVerify;
    if (done) {
        LogVerification(ws, verify);
        SendUpgradeRequest(ws);
        return;
    }
    const int32_t fd = AsyncSocket_GetFd(transport);
    Warning("SOCKET %d (%d) Could not negotiate SSL\n%s\n", ws->id, fd, verify.errorText);
    if (strncasecmp(verify.expectedThumbprint, verify.actualThumbprint,
                    sizeof verify.actualThumbprint) != 0) {
        Warning("SOCKET %d (%d) Expected thumbprint doesn't match actual thumbprint.\n", ws->id,
                fd);
        Warning("Expected thumbprint is: %s\n  Actual thumbprint is: %s\n",
                verify.expectedThumbprint, verify.actualThumbprint);
    }
    Warning("SOCKET %d (%d) Cannot verify target host.\n", ws->id, fd);
    WebSocketHandleError(ws, ASYNCSOCKET_CONNECT_SSL);
}

// Over a connection that reaches the server.
void StartUpgrade(WebSocket* ws) {
    if (!ws->useTls) {
        SendUpgradeRequest(ws);
        return;
    }
    if (ws->tlsVerify == nullptr) {
        ws->tlsVerify = std::make_unique<TlsVerifyParams>();
        Str_Snprintf(ws->tlsVerify->hostName, sizeof ws->tlsVerify->hostName, "%s",
                     ws->tlsHostName.c_str());
    }
    const AsyncSocketError error =
        AsyncSocket_StartSslConnect(ws->transport, ws->tlsVerify.get(), ws->tlsHostName.c_str(),
                                    SSL_DefaultClientContext(), TlsFinished, ws);
    if (error == ASYNCSOCKET_INVALID) {
        Warning("%s: Failed startSslConnect: error %d\n", "WebSocketClientConnectSSL", error);
        TlsFinished(false, ws->transport, ws);
    }
}

void ProxyAnswered(WebSocket* ws, bool isComplete) {
    if (!isComplete) {
        WebSocketHandleError(ws, ASYNCSOCKET_INVALID);
        return;
    }
    const std::string status(ws->httpBuf->text, strnlen(ws->httpBuf->text, 12));
    if (status == "HTTP/1.0 200" || status == "HTTP/1.1 200") {
        WebSocketHandshakeBuffer(ws);
        StartUpgrade(ws);
        return;
    }
    Log("SOCKET Proxy response received %.256s\n", ws->httpBuf->text);
    Refuse(ws, status == "HTTP/1.0 407" || status == "HTTP/1.1 407"
                   ? ASYNCSOCKET_PROXY_NEEDS_AUTHENTICATION
                   : ASYNCSOCKET_PROXY_CONNECT_FAILED);
}

void SendProxyConnect(WebSocket* ws) {
    WebSocketHttpRequest* request = WebSocketHandshakeBuffer(ws);
    WebSocketHttpRequestPrintf(request, "CONNECT %s HTTP/1.1\r\nHost: %s\r\n",
                               ws->hostHeader.c_str(), ws->hostHeader.c_str());
    if (ws->proxyLogin != nullptr) {
        char* encoded = nullptr;
        if (!Base64_EasyEncode(reinterpret_cast<const uint8_t*>(ws->proxyLogin->data()),
                               ws->proxyLogin->size(), &encoded)) {
            WebSocketHandleError(ws, ASYNCSOCKET_PROXY_CONNECT_FAILED);
            return;
        }
        WebSocketHttpRequestPrintf(request, "Proxy-Authorization: Basic %s\r\n", encoded);
        explicit_bzero(encoded, strlen(encoded));
        free(encoded);
    }
    WebSocketHttpRequestPrintf(request, "\r\n");
    WebSocketSendText(ws, *request, [](WebSocket* sender, bool isComplete) {
        if (isComplete) {
            WebSocketReceiveHead(sender, ProxyAnswered);
        }
    });
    if (ws->httpBuf != nullptr && ws->proxyLogin != nullptr) {
        explicit_bzero(ws->httpBuf->text, sizeof ws->httpBuf->text);
    }
}

void Connected(AsyncSocket*, void* data) {
    auto* ws = static_cast<WebSocket*>(data);
    const AsyncSocketHold held(ws);
    ws->viaProxy ? SendProxyConnect(ws) : StartUpgrade(ws);
}

AsyncSocket* Report(int32_t* output, AsyncSocketError error) {
    if (output != nullptr) {
        *output = static_cast<int32_t>(error);
    }
    return nullptr;
}

}  // namespace

bool AsyncSocket_WebSocketParseURL(const char* url, char** host, uint32_t* port, bool* secure,
                                   char** path, char** hostForHeader) {
    const bool isSecure = strncmp(url, "wss://", 6) == 0;
    if (!isSecure && strncmp(url, "ws://", 5) != 0) {
        return false;
    }
    const char* authority = url + (isSecure ? 6 : 5);
    const bool isBracketed = *authority == '[';
    const char* begin = authority + isBracketed;
    const char* end = begin + strcspn(begin, isBracketed ? "/]?" : "/:?]");
    const char* colon = end + isBracketed;
    if (*end == (isBracketed ? ']' : ':') && *colon == ':' &&
        isdigit(static_cast<unsigned char>(colon[1])) &&
        (isBracketed || memchr(colon, ']', strcspn(colon, "/?")) == nullptr)) {
        const std::string digits(colon + 1, strspn(colon + 1, "0123456789"));
        uint16_t number;
        if (ParsePort(digits.c_str(), &number)) {
            const std::string name(begin, end);
            const char* slash = strchr(colon, '/');
            *host = UtilSafeStrdup0(name.c_str());
            *port = number;
            *secure = isSecure;
            *path = UtilSafeStrdup0(slash == nullptr ? "/" : slash);
            if (hostForHeader != nullptr) {
                const bool isIPv6 = isBracketed && name.find(':') != name.npos;
                *hostForHeader = UtilSafeStrdup0((isIPv6 ? '[' + name + ']' : name).c_str());
            }
            return true;
        }
    }
    Log("SOCKET port number missing from WebSocket URL <%.80s>\n", url);
    return false;
}

void AsyncSocketInitWebSocketConnectArgs(AsyncSocketWebSocketConnectArgs* args) {
    *args = {.descriptor = -1};
}

AsyncSocket* AsyncSocket_ConnectWebSocket(const char* url, const TlsVerifyParams* verify,
                                          const char* proxy, const char* cookies,
                                          const char** protocols, AsyncSocketConnectFn connected,
                                          void* clientData, uint32_t flags,
                                          const AsyncSocketPollParams* pollParams, int32_t* error) {
    const AsyncSocketWebSocketConnectArgs args = {.url = url,
                                                  .descriptor = -1,
                                                  .useUrlHost = true,
                                                  .verify = verify,
                                                  .proxy = proxy,
                                                  .cookies = cookies,
                                                  .protocols = protocols,
                                                  .connected = connected,
                                                  .clientData = clientData,
                                                  .flags = flags,
                                                  .pollParams = pollParams,
                                                  .error = error};
    return AsyncSocketConnectWebSocketHelper(&args);
}

AsyncSocket* AsyncSocketConnectWebSocketHelper(const AsyncSocketWebSocketConnectArgs* args) {
    if (args->connected == nullptr) {
        return Report(args->error, ASYNCSOCKET_INVALID);
    }
    const char* proxyText = args->proxy;
    if (proxyText == nullptr || *proxyText == '\0') {
        proxyText = Posix_Getenv("ZANDOR_HTTPSPROXY");
    }
    const bool viaProxy = proxyText != nullptr && *proxyText != '\0';
    Proxy proxy;
    if (viaProxy && !ParseProxy(proxyText, &proxy)) {
        return Report(args->error, ASYNCSOCKET_PROXY_UNSUPPORTED);
    }
    Target target;
    if (!ParseTarget(args->url, &target)) {
        return Report(args->error, ASYNCSOCKET_INVALID);
    }
    const char* scheme = target.secure ? "wss" : "ws";
    if (viaProxy) {
        Log("SOCKET connect to %s://%s:%d via proxy http://%s:%d\n", scheme, target.host.get(),
            target.port, proxy.host.c_str(), proxy.port);
    } else {
        Log("SOCKET connect to %s://%s:%d\n", scheme, target.host.get(), target.port);
    }

    WebSocket* ws = WebSocketCreate(args->pollParams);
    const AsyncSocketGuard locked(ws);
    ws->isKnownToOwner = true;
    ws->version = 13;
    ws->uri = std::move(target.path);
    ws->cookie.reset(UtilSafeStrdup0(args->cookies));
    ws->useTls = target.secure;
    ws->protocols = std::make_shared<const WebSocketProtocols>(
        args->protocols == nullptr ? webSocketDefaultProtocols : args->protocols);
    // A certificate is never checked against no name at all.
    ws->tlsHostName =
        args->useUrlHost || args->hostName == nullptr ? target.host.get() : args->hostName;
    Log("SOCKET webSocket's hostname: %s\n", ws->tlsHostName.c_str());
    ws->hostHeader =
        std::string(args->hostName == nullptr ? target.hostForHeader.get() : args->hostName) + ':' +
        std::to_string(target.port);
    ws->requestHook = args->requestHook;
    ws->responseHook = args->responseHook;
    ws->hookData = args->hookData;
    ws->connectFn = args->connected;
    ws->clientData = args->clientData;
    ws->viaProxy = viaProxy;
    ws->proxyLogin = std::move(proxy.login);
    if (args->verify != nullptr) {
        ws->tlsVerify = std::make_unique<TlsVerifyParams>(*args->verify);
    }
    ws->state = AsyncSocketConnecting;

    const char* host = viaProxy ? proxy.host.c_str() : target.host.get();
    const uint32_t port = viaProxy ? proxy.port : target.port;
    AsyncSocketError error = ASYNCSOCKET_SUCCESS;
    ws->transport = AsyncSocket_ConnectWithFd(host, port, args->descriptor, Connected, ws, 0,
                                              args->pollParams, &error);
    Report(args->error, error);
    if (ws->transport == nullptr) {
        Log("SOCKET Failed to connect host '%s' and port %u\n", host, port);
        ws->state = AsyncSocketClosed;
        AsyncSocketTeardownSocket(ws);
        return nullptr;
    }
    AsyncSocket_SetErrorFn(ws->transport, WebSocketOnTransportError, ws);
    return ws;
}
