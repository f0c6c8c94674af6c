// The state of HTTP connections, which the files http*.cpp share.
//
// httpResponse.cpp parses answers, httpAsync.cpp works on the poll loop, httpSync.cpp waits, and
// http.cpp connects and holds the functions that hosts call.
#pragma once

#include <deque>
#include <memory>
#include <string>

#include "base/owned.h"
#include "net/asyncSocket.h"
#include "net/http.h"
#include "net/httpMessage.h"
#include "thread/mxUser.h"

// A URL in its parts.
struct HttpUrlInfo {
    HttpUrlInfo() = default;
    ~HttpUrlInfo() {
        URI_InfoRelease(&uri);
    }
    HttpUrlInfo(const HttpUrlInfo&) = delete;
    HttpUrlInfo& operator=(const HttpUrlInfo&) = delete;

    const char* portOrDefault() const {
        return !port.empty() ? port.c_str() : secure ? "443" : "80";
    }

    bool secure = false;
    std::string host;
    std::string port;  // as written
    bool verify = false;
    std::string thumbprint;
    std::string peerName;
    URIInfo uri = {};
};

struct HttpRequest {
    HttpConnection* connection;
    uint64_t id;
    uint32_t method;
    uint64_t offset;
    void* buffer;
    uint64_t count;          // the size of the buffer
    bool isExact;            // anything but `count` bytes is wrong
    uint64_t bytesReceived;  // what the server said
    uint32_t retriesLeft;
    bool isSent;  // on the present connection
    HttpError result;
    Owned<char> text;
    size_t textLength;
    uint64_t* size;  // outputs, or NULL
    char** date;
    HttpCompletionFn completion;
    void* clientData;

    bool isConnect() const {
        return method == HTTP_CONNECT_METHOD;
    }
};
using OwnedRequest = std::unique_ptr<HttpRequest>;

enum class HttpConnectionState {
    disconnected,  // the next request connects
    active,        // requests are sent as they come, and answered on the poll loop
    failed,        // the failure timer will see to it
    idle,          // connected, and nobody receives
    syncLost,      // somebody waits, and has to connect again
    syncConnected,
    tunnelling,  // on the poll loop, for the proxy's answer
    connecting,  // on the poll loop, with the handshake of TLS
};

enum class HttpParseState { statusLine, headers, body, skippedBody, done, corrupt };

// The answer that is being read.
struct HttpResponse {
    static constexpr size_t headRoom = 4095;

    std::string head;  // as received; reused from answer to answer
    uint64_t contentLength;
    uint64_t bodyReceived;
    int32_t status;
    bool closesConnection;
    HttpParseState state;

    void Reset() {
        head.clear();
        contentLength = 0;
        bodyReceived = 0;
        status = 0;
        closesConnection = false;
        state = HttpParseState::statusLine;
    }
    bool isOver() const {
        return state == HttpParseState::done || state == HttpParseState::corrupt;
    }
};

struct HttpConnection {
    static constexpr int32_t bufferSize = 65536;

    uint32_t retries;
    uint32_t ioTimeoutMs;
    Owned<char> proxyHost;
    uint16_t proxyPort;
    HttpUrlInfo url;
    AsyncSocket* socket;
    uint32_t references;
    HttpConnectionState state = HttpConnectionState::disconnected;
    bool failureTimerSet;
    bool reconnectWanted;  // by the failure timer, although nothing may be pending
    bool deliveryTimerSet;
    bool ioTimerSet;
    uint64_t outageStart;  // in milliseconds; 0 while there is a connection
    bool http11;
    bool closed;
    HttpResponse response;
    OwnedRequest connectRequest;  // through a proxy to a server with TLS
    HttpRequest* pendingConnect;  // the same, until it is answered
    MXUserRecLock* lock;
    SSL_CTX* sslContext;
    const char* const* trustedCAs;
    uint32_t trustedCACount;
    std::unique_ptr<TlsVerifyParams> verify;  // of the latest handshake
    std::deque<OwnedRequest> pending;         // without an answer, oldest first
    std::deque<OwnedRequest> completed;       // whose completions are to be called
    uint64_t consumed;                        // bytes of the buffer that were parsed
    uint64_t filled;
    char buffer[bufferSize];

    ~HttpConnection();

    // Whom the next answer is for; NULL for nobody.
    HttpRequest* Expecting() const {
        return pendingConnect != nullptr ? pendingConnect
               : pending.empty()         ? nullptr
                                         : pending.front().get();
    }
};

// Holds the connection's lock and a reference on both for as long as a call or a timer works with
// it: a completion may close the connection meanwhile, which shows in `closed`.
class HttpHold {
public:
    explicit HttpHold(HttpConnection* connection);
    ~HttpHold();
    HttpHold(const HttpHold&) = delete;
    HttpHold& operator=(const HttpHold&) = delete;

private:
    HttpConnection* mConnection;
    MXUserRecLock* mLock;
};

HttpError HttpErrorOf(AsyncSocketError error);

// A URL without the name and password that it may hold.
std::string HttpUrlForLog(const char* url);

// --- http.cpp

HttpError HttpDisconnect(HttpConnection* connection);
// Begins to connect to the server or its proxy; NULL when that fails at once. The caller holds the
// lock.
AsyncSocket* HttpOpenSocket(HttpConnection* connection, AsyncSocketConnectFn connected);
// Waits until the server, or the proxy, is reached, and TLS is negotiated with the server.
HttpError HttpConnectInternal(HttpConnection* connection);
// Negotiates TLS, and waits for it.
HttpError HttpStartSSL(HttpConnection* connection);
// What the handshake needs to know. The result may be NULL, and belongs to the connection.
TlsVerifyParams* HttpPrepareSSL(HttpConnection* connection);
void HttpReportSSL(const HttpConnection* connection);
// Makes ready for the first answer on a new connection.
void HttpResetStream(HttpConnection* connection);

// --- httpResponse.cpp

// Returns how many bytes were left over, for the next answer.
uint64_t HttpConsumeResponseData(HttpRequest* request, const char* data, uint64_t length);
// Whether the answer that is being read grants the request.
bool HttpIsGranted(const HttpRequest* request);

// What has come of a request. A lost one is to be sent again, on another connection.
enum class HttpAnswer { incomplete, granted, refused, lost };
// Takes what the buffer holds of the answer. `isLast` tells whether the server hangs up behind it.
HttpAnswer HttpTakeAnswer(HttpConnection* connection, HttpRequest* request, bool* isLast);
// Before a failed connection ends: a server that has closed it refuses further requests, while its
// last answers may still wait here. TRUE when it had announced that.
bool HttpTakeLastAnswers(HttpConnection* connection);

// --- httpAsync.cpp

// Gets the connection going on the poll loop if there is something to do. TRUE when it already is.
bool HttpKick(HttpConnection* connection);
AsyncSocketError HttpStartAsync(HttpConnection* connection);
AsyncSocketError HttpSendAsync(HttpConnection* connection, HttpRequest* request);
// Leaves the rest to the failure timer. A server may announce that it hangs up, which is nobody's
// fault.
void HttpScheduleFailure(HttpConnection* connection, bool isAnnounced);
void HttpStopTimers(HttpConnection* connection);
void HttpAddIoTimeout(HttpConnection* connection);
void HttpSocketErrorCb(AsyncSocketError error, AsyncSocket* socket, void* connection);

// The oldest request without an answer has one, or none will come.
void HttpCompleteRequest(HttpConnection* connection, HttpError error);
// Begins to count how long the server can't be reached.
void HttpStartOutage(HttpConnection* connection);
// No connection could be made. TRUE when that costs every request a retry: a server that is started
// again takes a moment.
bool HttpBlameAll(HttpConnection* connection);
// Those that have no retries left.
void HttpCompleteFailedRequests(HttpConnection* connection);
// FALSE when a completion closed the connection.
bool HttpDeliverCompletions(HttpConnection* connection);
// How long to wait before the next attempt to connect.
int64_t HttpPauseUs(const HttpConnection* connection);

// --- httpSync.cpp

HttpError HttpExecuteSync(HttpConnection* connection, OwnedRequest request, uint64_t* received);
// Answers all that is pending, completions included.
void HttpWaitForAll(HttpConnection* connection);
