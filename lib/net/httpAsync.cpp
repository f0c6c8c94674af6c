// HTTP connections on the poll loop.
//
// Every failure takes the same way: the connection stops receiving, and a timer ends it, gives up
// requests that have failed too often, and connects again for the others.
#include <algorithm>
#include <utility>

#include "base/hostType.h"
#include "base/util.h"
#include "base/verify.h"
#include "net/httpInt.h"
#include "platform/log.h"

namespace {

using State = HttpConnectionState;

// Declared ahead because the functions form a circle: Receive registers Received, which calls
// ParseReceived, which calls Receive again.
void ParseReceived(HttpConnection* connection);

// The hold comes first, since completions called further down may close the connection. Receive
// set both counters to 0, so a piece of 300 bytes leaves consumed at 0 and filled at 300.
void Received(void*, int32_t length, AsyncSocket*, void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    const HttpHold held(connection);
    connection->filled += static_cast<uint64_t>(length);
    ParseReceived(connection);
}

// Starts the buffer afresh, so whatever was not yet parsed is gone. ParseReceived therefore calls
// this only once consumed has reached filled.
AsyncSocketError Receive(HttpConnection* connection) {
    connection->consumed = 0;
    connection->filled = 0;
    const AsyncSocketError error = AsyncSocket_RecvPartial(
        connection->socket, connection->buffer, HttpConnection::bufferSize, Received, connection);
    if (error != ASYNCSOCKET_SUCCESS) {
        Log("HTTPIO: Failed to register recv callback.\n");
    } else if (connection->Expecting() != nullptr) {
        // Silence counts as a failure only while an answer is due. With nothing pending the
        // connection may stay quiet for as long as it likes.
        HttpAddIoTimeout(connection);
    }
    return error;
}

void StartOrFail(HttpConnection* connection) {
    if (HttpStartAsync(connection) != ASYNCSOCKET_SUCCESS && !connection->closed) {
        HttpScheduleFailure(connection, false);
    }
}

void Secured(bool done, AsyncSocket*, void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    const HttpHold held(connection);
    if (done) {
        StartOrFail(connection);
    } else {
        HttpReportSSL(connection);
        HttpScheduleFailure(connection, false);
    }
}

// The state makes HttpScheduleFailure treat a failed handshake like a failed connection attempt.
// An I/O timer that is still running is not restarted, so it then covers the handshake too.
void StartSSL(HttpConnection* connection) {
    connection->state = State::connecting;
    HttpAddIoTimeout(connection);
    TlsVerifyParams* verify = HttpPrepareSSL(connection);
    AsyncSocket_StartSslConnect(connection->socket, verify, connection->url.host.c_str(),
                                connection->sslContext, Secured, connection);
}

void Connected(AsyncSocket*, void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    const HttpHold held(connection);
    HttpResetStream(connection);
    // With a CONNECT outstanding the peer is still the proxy, so the request goes out in the
    // clear, and TakeAnswer starts TLS once it is granted.
    if (connection->url.secure && connection->pendingConnect == nullptr) {
        StartSSL(connection);
    } else {
        StartOrFail(connection);
    }
}

// Without waiting: other disks are served by the same poll loop.
void Reconnect(HttpConnection* connection) {
    // Timers of the old connection must go first, or they would fail the new one.
    HttpStopTimers(connection);
    HttpDisconnect(connection);
    // Has to be set before the socket is opened: a failure at once then passes through
    // HttpBlameAll like a later one.
    connection->state = State::connecting;
    HttpStartOutage(connection);
    if (HttpOpenSocket(connection, Connected) == nullptr) {
        HttpScheduleFailure(connection, false);
    } else {
        HttpAddIoTimeout(connection);
    }
}

void FailureTimer(void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    const HttpHold held(connection);
    // The timer has fired and does not repeat. With the flag left up, Set would ignore the next
    // failure.
    connection->failureTimerSet = false;
    const bool wasAnnounced = std::exchange(connection->reconnectWanted, false);
    // HttpTakeLastAnswers stands on the left so that it runs even if the end was announced before,
    // and it must run before the disconnect, while the socket can still be read.
    const bool isAnnounced = HttpTakeLastAnswers(connection) || wasAnnounced;
    HttpDisconnect(connection);
    connection->state = State::disconnected;
    HttpCompleteFailedRequests(connection);
    // A completion may close the connection, or issue a request that has already begun to
    // reconnect. Either way nothing is left to do here.
    if (!HttpDeliverCompletions(connection) || connection->state != State::disconnected) {
        return;
    }
    // A live connection that broke costs the oldest request one retry. During an outage
    // HttpBlameAll does the charging instead, and an announced end costs nothing. A request that
    // goes from 1 to 0 here still gets the next connection, and is completed with HTTP_IO if that
    // fails as well.
    if (!connection->pending.empty() && !isAnnounced && connection->outageStart == 0) {
        connection->pending.front()->retriesLeft--;
    }
    if (!connection->pending.empty() || isAnnounced) {
        Reconnect(connection);
    }
}

void DeliveryTimer(void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    const HttpHold held(connection);
    connection->deliveryTimerSet = false;
    HttpDeliverCompletions(connection);
}

void IoTimer(void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    const HttpHold held(connection);
    connection->ioTimerSet = false;
    HttpScheduleFailure(connection, false);
}

// Sets a timer that isn't set. One that can't be would leave requests without an end.
void Set(HttpConnection* connection, bool* isSet, PollerFunction timer, int64_t delayUs) {
    if (!*isSet) {
        *isSet = true;
        // The timer is registered to fire once, not periodically, which is why each timer function
        // clears its own flag.
        VERIFY(Poll_CB_RTime(timer, connection, delayUs, false, connection->lock) ==
               POLL_REGISTERED);
    }
}

// Does nothing for a timer that isn't set, so callers need not check.
void Stop(HttpConnection* connection, bool* isSet, PollerFunction timer) {
    if (std::exchange(*isSet, false)) {
        Poll_CB_RTimeRemove(timer, connection, false);
    }
}

// Takes the next answer out of what was received. FALSE when the connection is over or waits for
// something else.
bool TakeAnswer(HttpConnection* connection) {
    HttpRequest* request = connection->Expecting();
    if (request == nullptr) {
        // The server speaks without being asked, mostly to say that it hangs up.
        HttpDisconnect(connection);
        // No failure timer is needed, as nothing is pending: the next HttpKick with a request
        // finds this state and reconnects.
        connection->state = State::disconnected;
        return false;
    }
    bool isLast = false;
    const HttpAnswer answer = HttpTakeAnswer(connection, request, &isLast);
    // TRUE although no answer is finished: the loop in ParseReceived then sees that the buffer is
    // used up, and receives more.
    if (answer == HttpAnswer::incomplete) {
        return true;
    }
    const bool isGranted = answer == HttpAnswer::granted;
    if (answer == HttpAnswer::lost) {
        HttpDisconnect(connection);  // nothing behind it can be trusted
        // The request stays at the front of pending, where the next connection finds it.
        HttpScheduleFailure(connection, false);
        return false;
    }
    if (request->isConnect()) {
        // Bytes behind the proxy's answer, say 120 filled but 100 consumed, were already taken
        // from the socket and would be missing from the handshake.
        if (!isGranted || connection->consumed != connection->filled) {
            Log(isGranted ? "HTTPIO: Data received before SSL negotiation started.\n"
                          : "HTTPIO: CONNECT was rejected.\n");
            HttpScheduleFailure(connection, false);
            return false;
        }
        // From here on Expecting() yields the oldest ordinary request instead of the CONNECT.
        connection->pendingConnect = nullptr;
        // A receive left in place would compete with the handshake for the server's bytes.
        AsyncSocket_CancelRecvEx(connection->socket, nullptr, nullptr, nullptr, true);
        StartSSL(connection);
        return false;
    }
    // A refusal is an answer too, so it ends the request without a retry.
    HttpCompleteRequest(connection, isGranted ? HTTP_SUCCESS : HTTP_ERROR_RESPONSE);
    if (isLast) {
        HttpDisconnect(connection);
        HttpScheduleFailure(connection, true);
    }
    return !isLast;
}

void ParseReceived(HttpConnection* connection) {
    // Receive sets the timer anew, so the limit applies to the silence between two pieces, not to
    // a whole answer.
    Stop(connection, &connection->ioTimerSet, IoTimer);
    // One piece may hold several answers: 500 bytes with answers of 300 and 200 take two rounds.
    while (connection->consumed != connection->filled) {
        if (!TakeAnswer(connection)) {
            HttpDeliverCompletions(connection);
            return;
        }
    }
    if (Receive(connection) != ASYNCSOCKET_SUCCESS) {
        HttpScheduleFailure(connection, false);
    }
    // Comes last because completions may close the connection or issue new requests.
    HttpDeliverCompletions(connection);
}

}  // namespace

void HttpAddIoTimeout(HttpConnection* connection) {
    // Widened before multiplying, as more than 4294967 ms would overflow 32 bits in microseconds.
    Set(connection, &connection->ioTimerSet, IoTimer, int64_t{connection->ioTimeoutMs} * 1000);
}

void HttpStopTimers(HttpConnection* connection) {
    Stop(connection, &connection->ioTimerSet, IoTimer);
    Stop(connection, &connection->failureTimerSet, FailureTimer);
    // On an open connection the delivery timer survives a reconnect, because finished requests
    // still wait to be reported.
    if (connection->closed) {
        Stop(connection, &connection->deliveryTimerSet, DeliveryTimer);
    }
}

bool HttpKick(HttpConnection* connection) {
    if (connection->state == State::active) {
        return true;
    }
    if (!connection->completed.empty()) {
        // A timer without delay lets the poll loop call the completions, rather than the caller of
        // this function in the middle of its work.
        Set(connection, &connection->deliveryTimerSet, DeliveryTimer, 0);
    }
    if (!connection->pending.empty()) {
        // In states such as connecting or tunnelling the request just waits in pending, and
        // HttpStartAsync sends it when the connection is ready.
        if (connection->state == State::disconnected) {
            Reconnect(connection);
        } else if (connection->state == State::idle) {
            StartOrFail(connection);
        }
    }
    return false;
}

// Receives before it sends, so that an answer finds somebody listening. With a CONNECT outstanding
// only that is sent; after the handshake Secured comes here again for the pending requests.
AsyncSocketError HttpStartAsync(HttpConnection* connection) {
    Stop(connection, &connection->ioTimerSet, IoTimer);
    HttpRequest* connect = connection->pendingConnect;
    connection->state = connect != nullptr ? State::tunnelling : State::active;
    AsyncSocketError error = Receive(connection);
    if (error == ASYNCSOCKET_SUCCESS && connect != nullptr) {
        return HttpSendAsync(connection, connect);
    }
    for (size_t i = 0; error == ASYNCSOCKET_SUCCESS && i < connection->pending.size(); i++) {
        HttpRequest* request = connection->pending[i].get();
        // Requests that are already out on this connection are skipped, and the first failed send
        // ends the loop.
        error = request->isSent ? error : HttpSendAsync(connection, request);
    }
    return error;
}

AsyncSocketError HttpSendAsync(HttpConnection* connection, HttpRequest* request) {
    // An answer may come before the request is out, and take its text away.
    void* copy = Util_Memdup(request->text.get(), request->textLength);
    const AsyncSocketError error = AsyncSocket_Send(
        connection->socket, copy, static_cast<int32_t>(request->textLength),
        [](const void*, int32_t, AsyncSocket*, void* text) { free(text); }, copy);
    request->isSent = error == ASYNCSOCKET_SUCCESS;
    if (!request->isSent) {
        // The callback frees the copy only for a send that was accepted.
        free(copy);
    }
    return error;
}

void HttpSocketErrorCb(AsyncSocketError, AsyncSocket*, void* data) {
    auto* connection = static_cast<HttpConnection*>(data);
    // In the failed state the timer is already on its way, and the remaining states don't rely on
    // the poll loop for an answer.
    if (connection->state == State::active || connection->state == State::tunnelling ||
        connection->state == State::connecting) {
        const HttpHold held(connection);
        HttpScheduleFailure(connection, false);
    }
}

int64_t HttpPauseUs(const HttpConnection* connection) {
    // The first reconnect follows at once; during an outage the attempts are 0.2 seconds apart.
    return connection->outageStart == 0 ? 0 : 200000;
}

void HttpScheduleFailure(HttpConnection* connection, bool isAnnounced) {
    if (connection->state == State::connecting) {
        Log("HTTPIO: Failed to reconnect!\n");
        HttpBlameAll(connection);
    } else if (connection->socket != nullptr) {
        // Stops receiving but keeps the socket, from which the failure timer may still take last
        // answers.
        AsyncSocket_CancelRecvEx(connection->socket, nullptr, nullptr, nullptr, true);
    }
    connection->state = State::failed;
    // Combined, not assigned, so a later unannounced failure can't erase an announcement.
    connection->reconnectWanted |= isAnnounced;
    Stop(connection, &connection->ioTimerSet, IoTimer);
    Set(connection, &connection->failureTimerSet, FailureTimer, HttpPauseUs(connection));
}

void HttpStartOutage(HttpConnection* connection) {
    if (connection->outageStart == 0) {
        connection->outageStart = Hostinfo_SystemTimerNS() / 1000000;
    }
}

bool HttpBlameAll(HttpConnection* connection) {
    constexpr uint64_t patienceMs = 1000;
    const uint64_t now = Hostinfo_SystemTimerNS() / 1000000;
    // Several failed attempts within a second cost one retry together. With outageStart at 5000,
    // failures at 5200 and 5400 are free; one at 6000 charges every pending request and starts the
    // next second there.
    if (now - connection->outageStart < patienceMs) {
        return false;
    }
    connection->outageStart = now;
    for (const OwnedRequest& request : connection->pending) {
        // Subtracts 1, or 0 when none are left, so the unsigned count can't wrap.
        request->retriesLeft -= request->retriesLeft != 0;
    }
    return true;
}

// Needs a pending request and takes the oldest. It only queues the result; HttpDeliverCompletions
// makes the call.
void HttpCompleteRequest(HttpConnection* connection, HttpError error) {
    OwnedRequest request = std::move(connection->pending.front());
    connection->pending.pop_front();
    request->result = error;
    if (error == HTTP_ERROR_RESPONSE) {
        Log("HTTPIO: Failed to complete request ioId = %lu, offset = %lu, count = %lu : Error "
            "response from server.\n",
            request->id, request->offset, request->count);
    } else if (error != HTTP_SUCCESS) {
        Log("HTTPIO: Failed to complete request ioID = %lu, err = %u, count = %lu.\n", request->id,
            error, request->count);
    }
    connection->completed.push_back(std::move(request));
}

void HttpCompleteFailedRequests(HttpConnection* connection) {
    auto& pending = connection->pending;
    // Moves the exhausted requests to the front, where HttpCompleteRequest takes them, and keeps
    // the order in both groups, because answers are matched by age. Retries of 2, 0, 1, 0 become
    // 0, 0, 2, 1, and two are completed.
    const auto failed = std::stable_partition(
        pending.begin(), pending.end(), [](const auto& each) { return each->retriesLeft == 0; });
    for (auto count = failed - pending.begin(); count > 0; count--) {
        HttpCompleteRequest(connection, HTTP_IO);
    }
}

bool HttpDeliverCompletions(HttpConnection* connection) {
    while (!connection->closed && !connection->completed.empty()) {
        const OwnedRequest request = std::move(connection->completed.front());
        // Out of the queue before the call, so a completion that gets back here can't deliver it
        // twice. Callers need an HttpHold, since the connection is read again afterwards.
        connection->completed.pop_front();
        request->completion(request->clientData,
                            request->result == HTTP_SUCCESS ? request->count : 0, request->result);
    }
    return !connection->closed;
}
