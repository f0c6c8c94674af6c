// Connections of the HTTP client, and the functions that hosts call.
#include "net/http.h"

#include <strings.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <utility>

#include "base/str.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "net/httpInt.h"
#include "net/httpProxy.h"
#include "platform/log.h"
#include "system/utilSleep.h"

namespace {

// Set by Http_Init. The functions that hosts call to connect, read or wait refuse to work before
// that.
std::atomic<bool> isReady;

// Takes one option from the URL's fragment; names match in any case. "verify" is a flag without a
// value, while "thumbprint" and "peerName" need one. FALSE makes ParseUrlInfo refuse the whole
// URL, so a mistyped option isn't silently dropped.
bool TakeOption(const char* name, const char* value, void* data) {
    auto* info = static_cast<HttpUrlInfo*>(data);
    const bool isVerify = strcasecmp(name, "verify") == 0;
    // Null for "verify" as well as for unknown names. The first test below sorts the unknown ones
    // out before text is followed.
    std::string* text = strcasecmp(name, "thumbprint") == 0 ? &info->thumbprint
                        : strcasecmp(name, "peerName") == 0 ? &info->peerName
                                                            : nullptr;
    if (!isVerify && text == nullptr) {
        Log("HTTPIO: Unknown option \"%s\".\n", name);
    } else if (isVerify ? info->verify : !text->empty()) {
        Log("HTTPIO: \"%s\" is specified multiple times.\n", name);
    } else if (isVerify && value != nullptr) {
        Log("HTTPIO: \"%s\" does not allow the value to be set.\n", name);
    } else if (!isVerify && (value == nullptr || *value == '\0')) {
        Log("HTTPIO: \"%s\" requires a value.\n", name);
    } else {
        info->verify |= isVerify;
        if (!isVerify) {
            *text = value;
        }
        return true;
    }
    return false;
}

// FALSE, with a log line, for a URL that the client can't use.
bool ParseUrlInfo(const char* url, HttpUrlInfo* info) {
    URI_InfoInitNoCopy(&info->uri, HttpEscapeUrl(url));
    URIInfo& uri = info->uri;
    URI_ParseURL(&uri);
    if (uri.scheme == nullptr) {
        Log("HTTPIO: Scheme must be part of URI.\n");
        return false;
    }
    info->secure = strcasecmp(uri.scheme, "https") == 0;
    // Any other scheme is refused, so from here on a URL that isn't secure is plain http.
    if (!info->secure && strcasecmp(uri.scheme, "http") != 0) {
        Log("HTTPIO: Only http and https are supported.\n");
        return false;
    }
    if (uri.user != nullptr || uri.password != nullptr) {
        Log("HTTPIO: Username and password are not supported.\n");
        return false;
    }
    if (uri.host == nullptr || *uri.host == '\0') {
        Log("HTTPIO: Absolute URI must be specified.\n");
        return false;
    }
    // Host and port are decoded in copies, because NewRequest still formats the request from the
    // escaped parts in info->uri.
    const Owned<char> host(UtilSafeStrdup0(uri.host));
    const Owned<char> port(UtilSafeStrdup0(uri.port));
    if (URI_URLDecode(host.get()) != 0 || URI_URLDecode(port.get()) != 0 ||
        !URI_ForEachFragmentOption(uri.fragment, TakeOption, info)) {
        return false;
    }
    info->host = host.get();
    // A URL without a port leaves this empty, and portOrDefault() is asked where a port is needed.
    info->port = port == nullptr ? "" : port.get();
    // Refused instead of ignored, or the caller would rely on checks that plain http can't make.
    if (!info->secure && (info->verify || !info->thumbprint.empty() || !info->peerName.empty())) {
        Log("HTTPIO: SSL verification was requested without using SSL.\n");
        return false;
    }
    return true;
}

// Whether the URL is on the connection's server, and asks for no other checks of it.
bool IsServedBy(const HttpConnection* connection, const HttpUrlInfo& info) {
    const HttpUrlInfo& own = connection->url;
    if (info.secure == own.secure) {
        // A URL without options accepts whatever the connection checked. One with options needs
        // the same ones: if the connection was opened with "verify" and a thumbprint, a URL with
        // "verify" alone doesn't match.
        const bool hasOptions = info.verify || !info.thumbprint.empty() || !info.peerName.empty();
        const bool isCheckedAlike =
            !hasOptions || (info.verify == own.verify && info.peerName == own.peerName &&
                            strcasecmp(info.thumbprint.c_str(), own.thumbprint.c_str()) == 0);
        const bool isSameServer = strcasecmp(info.host.c_str(), own.host.c_str()) == 0 &&
                                  strcmp(info.portOrDefault(), own.portOrDefault()) == 0;
        // A proxy for plain http gets the server's name with each request, so one connection to it
        // serves any plain URL. A connection for https is bound to its one server, with or without
        // a proxy.
        if ((isSameServer && isCheckedAlike) || (!own.secure && connection->proxyHost != nullptr)) {
            return true;
        }
    }
    const auto shown = [](const std::string& port) { return port.empty() ? "?" : port.c_str(); };
    Log("HTTPIO: Attempt to use connection %s:%s for accessing %s:%s.\n", own.host.c_str(),
        shown(own.port), info.host.c_str(), shown(info.port));
    return false;
}

// NULL when no text can be made of it.
OwnedRequest NewRequest(HttpConnection* connection, const HttpUrlInfo& info, HttpRequest fields,
                        const void* body, uint64_t bodyLength) {
    // Shared by all connections, so an id is unique within the process. The first one is 1.
    static std::atomic<uint64_t> lastId;
    char* text = nullptr;
    // The second flag is for plain requests through a proxy. With https, the proxy sees the
    // CONNECT request, and this one goes through the tunnel as if there were no proxy.
    if (!HttpFormatRequest(&info.uri, connection->http11, fields.offset, fields.count,
                           fields.date != nullptr, connection->proxyHost != nullptr && !info.secure,
                           fields.method, body, bodyLength, &text, &fields.textLength)) {
        return nullptr;
    }
    fields.text.reset(text);
    fields.connection = connection;
    fields.id = ++lastId;
    // Each request gets the full number of retries, whatever connecting has used up.
    fields.retriesLeft = connection->retries;
    // Stands until the request gets a real result.
    fields.result = HTTP_INVAL;
    return std::make_unique<HttpRequest>(std::move(fields));
}

// NULL for a URL that this connection doesn't serve.
OwnedRequest NewRequestFor(HttpConnection* connection, const char* url, HttpRequest fields,
                           const void* body, uint64_t bodyLength) {
    // Needed just until the request's text is made, so it can live on the stack.
    HttpUrlInfo info;
    return ParseUrlInfo(url, &info) && IsServedBy(connection, info)
               ? NewRequest(connection, info, std::move(fields), body, bodyLength)
               : nullptr;
}

// HttpConnectInternal learns the outcome from AsyncSocket_WaitForConnection, so its connect
// callback has nothing to do.
void DoNothing(AsyncSocket*, void*) {}

}  // namespace

// Translates socket errors for hosts. ASYNCSOCKET_GENERIC becomes HTTP_ASOCK, while HTTP_GENERIC
// stands for the codes that have no case of their own, such as ASYNCSOCKET_CLOSED.
HttpError HttpErrorOf(AsyncSocketError error) {
    switch (error) {
        case ASYNCSOCKET_SUCCESS:
            return HTTP_SUCCESS;
        case ASYNCSOCKET_GENERIC:
            return HTTP_ASOCK;
        case ASYNCSOCKET_TIMEOUT:
            return HTTP_IO_TIMEOUT;
        case ASYNCSOCKET_NOT_CONNECTED:
        case ASYNCSOCKET_REMOTE_DISCONNECT:
            return HTTP_DISCONNECTED;
        default:
            return HTTP_GENERIC;
    }
}

// Locks the connection and keeps it in memory for a scope. The lock is taken before the count is
// touched, as the count has no other protection. The hold has its own reference to the lock,
// because the connection, and the connection's reference with it, may be gone when the scope ends.
HttpHold::HttpHold(HttpConnection* connection) : mConnection(connection), mLock(connection->lock) {
    if (mLock != nullptr) {
        MXUser_IncRefRecLock(mLock);
        MXUser_AcquireRecLock(mLock);
    }
    mConnection->references++;
}

HttpHold::~HttpHold() {
    // Whoever drops the last reference deletes the connection, still under the lock. mConnection
    // must not be used after this, which is why the lock is kept in mLock.
    if (--mConnection->references == 0) {
        delete mConnection;
    }
    if (mLock != nullptr) {
        // Released before the reference is dropped, since dropping it may free the lock.
        MXUser_ReleaseRecLock(mLock);
        MXUser_DecRefRecLock(mLock);
    }
}

// Gives back the reference to the lock that Http_Connect took. A hold that is just ending has
// another one and can still release the lock.
HttpConnection::~HttpConnection() {
    SSL_FreeContext(sslContext);
    if (lock != nullptr) {
        MXUser_DecRefRecLock(lock);
    }
}

// Takes the socket out of the connection before closing it, so that nothing that runs meanwhile
// finds a socket that is going away. Without a socket it succeeds, and a second call does no harm.
HttpError HttpDisconnect(HttpConnection* connection) {
    AsyncSocket* socket = std::exchange(connection->socket, nullptr);
    const AsyncSocketError error =
        socket == nullptr ? ASYNCSOCKET_SUCCESS : AsyncSocket_Close(socket);
    if (error != ASYNCSOCKET_SUCCESS) {
        Log("HTTPIO: Failed to close socket.\n");
    }
    return HttpErrorOf(error);
}

// Prepares the connection for a new socket. What was read from the old one is dropped, half a
// response included, and pending requests count as unsent, so that they go out again on the new
// stream.
void HttpResetStream(HttpConnection* connection) {
    connection->consumed = 0;
    connection->filled = 0;
    connection->response.Reset();
    // A new socket to the proxy needs a new tunnel. Null when there is no CONNECT request.
    connection->pendingConnect = connection->connectRequest.get();
    connection->outageStart = 0;
    for (const OwnedRequest& request : connection->pending) {
        request->isSent = false;
    }
    // Requests are small, and without this the system could hold them back to join them with later
    // data.
    AsyncSocket_UseNodelay(connection->socket, true);
}

// Begins to connect to the proxy if there is one, otherwise to the URL's server. Returns NULL when
// the port is no number or no socket could be made; connection->socket then stays null or becomes
// null.
AsyncSocket* HttpOpenSocket(HttpConnection* connection, AsyncSocketConnectFn connected) {
    const char* host = connection->url.host.c_str();
    uint32_t port = connection->proxyPort;
    if (connection->proxyHost != nullptr) {
        host = connection->proxyHost.get();
    } else {
        const char* text = connection->url.portOrDefault();
        const char* position = text;
        // The number has to reach to the end of the text: "80x" stops at the x and is refused.
        if (!StrUtil_DecimalStrToUint(&port, &position) || *position != '\0') {
            Log("HTTPIO: Cannot parse port number %s.\n", text);
            return nullptr;
        }
    }
    const AsyncSocketPollParams pollParams = {.lock = connection->lock};
    connection->socket =
        AsyncSocket_Connect(host, port, connected, connection, 0, &pollParams, nullptr);
    if (connection->socket == nullptr) {
        Log("HTTPIO: Failed to connect to '%s'.\n", host);
        return nullptr;
    }
    AsyncSocket_SetErrorFn(connection->socket, HttpSocketErrorCb, connection);
    return connection->socket;
}

// Makes one attempt: connects, waits, resets the stream and negotiates TLS. On failure, the socket
// is closed again, so that the caller can simply try once more.
HttpError HttpConnectInternal(HttpConnection* connection) {
    if (HttpOpenSocket(connection, DoNothing) == nullptr) {
        return HTTP_CONNECT;
    }
    const AsyncSocketError error = AsyncSocket_WaitForConnection(
        connection->socket, static_cast<int32_t>(connection->ioTimeoutMs));
    if (error != ASYNCSOCKET_SUCCESS) {
        Log("HTTPIO: Failed to wait for connection success : %s (%d).\n",
            AsyncSocket_Err2String(error), error);
        HttpDisconnect(connection);
        return HTTP_CONNECT;
    }
    HttpResetStream(connection);
    // Through a proxy, TLS has to wait until the proxy has answered the CONNECT request, so
    // success means no more than that the proxy was reached.
    if (!connection->url.secure || connection->pendingConnect != nullptr) {
        return HTTP_SUCCESS;
    }
    const HttpError result = HttpStartSSL(connection);
    if (result != HTTP_SUCCESS) {
        HttpDisconnect(connection);
    }
    return result;
}

// Sets up what TLS is to check. NULL means that neither the URL nor the host asked for any checks.
// The result belongs to the connection and is replaced by the next call.
TlsVerifyParams* HttpPrepareSSL(HttpConnection* connection) {
    const HttpUrlInfo& url = connection->url;
    const bool hasCAs = connection->trustedCACount != 0;
    // Made once and kept for later attempts; the connection's destructor frees it.
    if (hasCAs && connection->sslContext == nullptr) {
        connection->sslContext = SSL_NewClientContext();
    }
    if (!hasCAs && !url.verify && url.thumbprint.empty() && url.peerName.empty()) {
        return nullptr;
    }
    // A new one for each attempt, so that HttpReportSSL doesn't show the error of an earlier one.
    connection->verify = std::make_unique<TlsVerifyParams>();
    TlsVerifyParams* verify = connection->verify.get();
    // peerName takes the place of the host's name, for servers whose certificate bears another
    // name than the one in the URL.
    const std::string& name = url.peerName.empty() ? url.host : url.peerName;
    Str_Snprintf(verify->hostName, sizeof verify->hostName, "%s", name.c_str());
    Str_Snprintf(verify->expectedThumbprint, sizeof verify->expectedThumbprint, "%s",
                 url.thumbprint.c_str());
    verify->trustedCAs = connection->trustedCAs;
    verify->trustedCACount = connection->trustedCACount;
    return verify;
}

void HttpReportSSL(const HttpConnection* connection) {
    Log("HTTPIO: Cannot negotiate SSL.\n");
    if (connection->verify != nullptr) {
        Log("HTTPIO:%s\n", connection->verify->errorText);
    }
}

HttpError HttpStartSSL(HttpConnection* connection) {
    TlsVerifyParams* verify = HttpPrepareSSL(connection);
    if (AsyncSocket_ConnectSSL(connection->socket, verify, connection->url.host.c_str(),
                               connection->sslContext)) {
        return HTTP_SUCCESS;
    }
    HttpReportSSL(connection);
    return HTTP_CONNECT;
}

bool Http_Init(void) {
    // Lets one thread at a time run AsyncSocket_Init. A later call runs it again, and its result
    // replaces the earlier one.
    static std::mutex starting;
    const std::lock_guard locked(starting);
    isReady = AsyncSocket_Init() == ASYNCSOCKET_SUCCESS;
    return isReady;
}

// Checks the arguments, builds the connection, looks up the proxy and then tries to connect. The
// result is written on success alone; after a failure, the hold deletes the connection.
HttpError Http_Connect(const char* url, uint32_t retries, uint32_t ioTimeoutMs, MXUserRecLock* lock,
                       const char* const* trustedCAs, int32_t trustedCACount,
                       HttpConnection** result) {
    if (!isReady) {
        return HTTP_NOT_INITED;
    }
    if (url == nullptr || result == nullptr) {
        return HTTP_INVAL;
    }
    // The number of attempts in all, not of those after the first: 1 means that a single failure
    // is final. Each request later gets the same number.
    if (retries < 1 || retries > 4) {
        Log("HTTPIO: Invalid value of numRetries '%d'.\n", retries);
        return HTTP_INVAL;
    }
    if (trustedCACount < 0 || (trustedCACount > 0 && trustedCAs == nullptr)) {
        Log("HTTPIO: Invalid value of numTrustedCAs '%d'.\n", trustedCACount);
        return HTTP_INVAL;
    }
    auto* connection = new HttpConnection{};
    connection->lock = lock;
    if (lock != nullptr) {
        MXUser_IncRefRecLock(lock);
    }
    const HttpHold held(connection);  // the only reference until all is well
    if (!ParseUrlInfo(url, &connection->url)) {
        Log("HTTPIO: Invalid url '%s'.\n", HttpUrlForLog(url).c_str());
        return HTTP_INVAL;
    }
    connection->http11 = true;
    connection->retries = retries;
    connection->ioTimeoutMs = ioTimeoutMs;
    connection->trustedCAs = trustedCAs;
    connection->trustedCACount = static_cast<uint32_t>(trustedCACount);
    const Owned<char> escaped(HttpEscapeUrl(url));
    char* proxyHost;
    HttpGetProxyLocation(escaped.get(), connection->url.secure, &proxyHost, &connection->proxyPort);
    connection->proxyHost.reset(proxyHost);
    // Https through a proxy needs a tunnel. The CONNECT request is made once and kept, as
    // HttpResetStream sends it ahead again on each new socket.
    if (connection->url.secure && proxyHost != nullptr) {
        connection->connectRequest =
            NewRequest(connection, connection->url, {.method = HTTP_CONNECT_METHOD}, nullptr, 0);
        if (connection->connectRequest == nullptr) {
            return HTTP_INVAL;
        }
    }
    // Begins as a failure, so that the loop is entered.
    HttpError error = HTTP_CONNECT;
    for (uint32_t i = 0; i < retries && error != HTTP_SUCCESS; i++) {
        error = HttpConnectInternal(connection);
        if (error == HTTP_SUCCESS && HttpStartAsync(connection) != ASYNCSOCKET_SUCCESS) {
            error = HTTP_CONNECT;
            // Undoes what HttpStartAsync may have begun, so that the next attempt doesn't meet
            // timers or a socket of this one.
            HttpStopTimers(connection);
            HttpDisconnect(connection);
        }
    }
    if (error == HTTP_SUCCESS) {
        // The hold counts 1 and this makes 2. When the hold ends, 1 is left, which is the caller's
        // until Http_Close.
        connection->references++;
        *result = connection;
    }
    return error;
}

// Drops the requests, the timers and the socket, and with them the caller's reference. The pointer
// must not be used afterwards.
HttpError Http_Close(HttpConnection* connection) {
    if (connection == nullptr) {
        Log("HTTPIO: Can't close a non-existent connection.\n");
        return HTTP_INVAL;
    }
    const HttpHold held(connection);
    // Set first, so that code that runs during the steps below can see that the connection is on
    // its way out.
    connection->closed = true;
    connection->pending.clear();
    connection->completed.clear();
    HttpStopTimers(connection);
    const HttpError error = HttpDisconnect(connection);
    // Can't reach 0 here, as the hold still counts. The connection goes when the last hold ends,
    // which may be one further up when Http_Close is called within a callback.
    connection->references--;
    return error;
}

// Reads count bytes from offset. Without a completion function, it waits and returns the result.
// With one, it queues the request, and HTTP_SUCCESS says just that; the buffer has to stay in
// place until the completion.
HttpError Http_Read(HttpConnection* connection, const char* url, uint64_t offset, void* buffer,
                    uint64_t count, HttpCompletionFn completion, void* clientData) {
    if (!isReady) {
        return HTTP_NOT_INITED;
    }
    if (connection == nullptr || url == nullptr || buffer == nullptr) {
        return HTTP_INVAL;
    }
    const HttpHold held(connection);
    OwnedRequest request = NewRequestFor(connection, url,
                                         {.method = HTTP_GET,
                                          .offset = offset,
                                          .buffer = buffer,
                                          .count = count,
                                          .isExact = true,
                                          .completion = completion,
                                          .clientData = clientData},
                                         nullptr, 0);
    if (request == nullptr) {
        return HTTP_INVAL;
    }
    if (completion == nullptr) {
        const HttpError error = HttpExecuteSync(connection, std::move(request), nullptr);
        if (error != HTTP_SUCCESS) {
            Log("HTTPIO: Read failed '%s' off = %lu n = %lu\n", url, offset, count);
        }
        return error;
    }
    connection->pending.push_back(std::move(request));
    if (HttpKick(connection)) {
        if (HttpSendAsync(connection, connection->pending.back().get()) != ASYNCSOCKET_SUCCESS) {
            // The request is already accepted, so the failure is dealt with later and not returned
            // from here.
            HttpScheduleFailure(connection, false);
        } else if (connection->pending.size() == 1) {
            // The first of the pending requests starts the timeout; one that joins others doesn't
            // start another.
            HttpAddIoTimeout(connection);
        }
    }
    return HTTP_SUCCESS;
}

// Waits for the requests that Http_Read queued. FALSE means that there was nothing to wait for;
// requests in the completed list count as well.
bool Http_Wait(HttpConnection* connection) {
    if (!isReady || connection == nullptr) {
        return false;
    }
    const HttpHold held(connection);
    if (connection->pending.empty() && connection->completed.empty()) {
        return false;
    }
    HttpWaitForAll(connection);
    return true;
}

// Makes and waits for one request on behalf of the functions below. Each passes null for what it
// doesn't want. On entry, *length is the room in the buffer, and without a length there is none.
HttpError HttpReadInternal(HttpConnection* connection, const char* url, uint32_t method,
                           const void* body, uint64_t bodyLength, uint64_t* size, char** date,
                           void* buffer, uint64_t* length) {
    if (!isReady) {
        return HTTP_NOT_INITED;
    }
    if (connection == nullptr || url == nullptr) {
        return HTTP_INVAL;
    }
    const HttpHold held(connection);
    OwnedRequest request = NewRequestFor(connection, url,
                                         {.method = method,
                                          .buffer = buffer,
                                          .count = length == nullptr ? 0 : *length,
                                          .size = size,
                                          .date = date},
                                         body, bodyLength);
    if (request == nullptr) {
        return HTTP_INVAL;
    }
    const HttpError error = HttpExecuteSync(connection, std::move(request), length);
    if (error != HTTP_SUCCESS) {
        Log("HTTPIO: Failed to get file size of url '%s'\n", url);
    }
    return error;
}

// Asks with HEAD, so that the server sends the headers without the file.
HttpError Http_GetFileSize(HttpConnection* connection, const char* url, uint64_t* size) {
    return HttpReadInternal(connection, url, HTTP_HEAD, nullptr, 0, size, nullptr, nullptr,
                            nullptr);
}

// Clears *date first, so that it is null whenever no date came. A date that is wanted also changes
// the request, as NewRequest tells HttpFormatRequest about it.
HttpError Http_GetDate(HttpConnection* connection, const char* url, char** date) {
    *date = nullptr;
    return HttpReadInternal(connection, url, HTTP_HEAD, nullptr, 0, nullptr, date, nullptr,
                            nullptr);
}

// *length has to hold the buffer's size before the call, and HttpExecuteSync gets the pointer to
// it.
HttpError Http_Get(HttpConnection* connection, const char* url, void* buffer, uint64_t* length) {
    return HttpReadInternal(connection, url, HTTP_GET, nullptr, 0, nullptr, nullptr, buffer,
                            length);
}

// The body goes out with the request, while buffer and length are for the server's answer, as in
// Http_Get.
HttpError Http_Put(HttpConnection* connection, const char* url, const void* body,
                   uint64_t bodyLength, void* buffer, uint64_t* length) {
    return HttpReadInternal(connection, url, HTTP_PUT, body, bodyLength, nullptr, nullptr, buffer,
                            length);
}

// Sends no body; the server's answer goes to the buffer, with *length as its room.
HttpError Http_Delete(HttpConnection* connection, const char* url, void* buffer, uint64_t* length) {
    return HttpReadInternal(connection, url, HTTP_DELETE, nullptr, 0, nullptr, nullptr, buffer,
                            length);
}
