// HTTP requests that wait for their answer.
//
// The connection leaves the poll loop for as long as somebody waits. What was pending there is
// answered first, because answers come in the order of the requests.
#include <algorithm>

#include "net/httpInt.h"
#include "platform/log.h"
#include "system/utilSleep.h"

namespace {

using State = HttpConnectionState;

constexpr int32_t sendLimitMs = 4000;
// Each piece gets the time limit anew, so a large body isn't cut off for its size: 2.5 MiB go out
// as three pieces.
constexpr size_t sendPiece = 1 << 20;  // what has to go out within that time

// Takes the connection off the poll loop. FALSE when that had been done before.
bool Enter(HttpConnection* connection) {
    // Already in sync mode, so an outer call on the connection will give it back. The FALSE keeps
    // the inner one from doing so.
    if (connection->state == State::syncLost || connection->state == State::syncConnected) {
        return false;
    }
    bool isUsable = connection->state == State::idle;
    if (connection->state == State::active) {
        // The poll loop must stop reading, or it would compete with the blocking reads for the
        // same bytes.
        AsyncSocket_CancelRecvEx(connection->socket, nullptr, nullptr, nullptr, true);
        // Requests already queued on the socket have to go out before anything that is sent
        // directly.
        const AsyncSocketError error = AsyncSocket_Flush(connection->socket, sendLimitMs);
        isUsable = error == ASYNCSOCKET_SUCCESS;
        if (!isUsable) {
            Log("HTTPIO: Failed to flush pending requests : %s (%d).\n",
                AsyncSocket_Err2String(error), error);
        }
    }
    HttpStopTimers(connection);
    connection->reconnectWanted = false;
    // A connection in another state, or one that couldn't be flushed, counts as lost, and its
    // first use reconnects.
    connection->state = isUsable ? State::syncConnected : State::syncLost;
    return true;
}

// Gives it back.
void Leave(HttpConnection* connection) {
    // What is left over answers nothing that was asked.
    if (connection->state == State::syncConnected && connection->consumed == connection->filled) {
        connection->state = State::idle;
    } else {
        // Bytes left over would be taken for the answer to the next request, so the connection
        // can't be kept.
        HttpDisconnect(connection);
        connection->state = State::disconnected;
    }
    HttpKick(connection);
}

HttpError Send(HttpConnection* connection, HttpRequest* request) {
    // Begins with the first byte on each call, so a request that broke off halfway is sent again
    // as a whole.
    for (size_t done = 0; done < request->textLength;) {
        const size_t piece = std::min(request->textLength - done, sendPiece);
        int32_t sent = 0;
        const AsyncSocketError error =
            AsyncSocket_SendBlocking(connection->socket, request->text.get() + done,
                                     static_cast<int32_t>(piece), &sent, sendLimitMs);
        if (error != ASYNCSOCKET_SUCCESS) {
            Log("HTTPIO: Failed to send ioId = %lu in http sync mode.\n", request->id);
            connection->state = State::syncLost;
            return HttpErrorOf(error);
        }
        done += piece;
    }
    // Set only once the whole text is out. SendAll skips requests by this mark, and
    // HttpTakeLastAnswers expects answers only for those that have it.
    request->isSent = true;
    return HTTP_SUCCESS;
}

// HTTP_SUCCESS and HTTP_ERROR_RESPONSE are answers; after anything else the connection is lost.
HttpError Receive(HttpConnection* connection, HttpRequest* request) {
    bool isLast = false;
    HttpAnswer answer = HttpAnswer::incomplete;
    while (answer == HttpAnswer::incomplete) {
        // One read may bring several answers, so the rest of the buffer is used up before the
        // socket is read again.
        if (connection->consumed == connection->filled) {
            int32_t received = 0;
            const AsyncSocketError error = AsyncSocket_RecvPartialBlocking(
                connection->socket, connection->buffer, HttpConnection::bufferSize, &received,
                static_cast<int32_t>(connection->ioTimeoutMs));
            // Set before the error is looked at, so that the counters fit the buffer even when a
            // read fails halfway. The time limit holds for one read and not for the whole answer.
            connection->consumed = 0;
            connection->filled = static_cast<uint64_t>(received);
            if (error != ASYNCSOCKET_SUCCESS) {
                Log("HTTPIO: Failed to sync read : %s, only %d bytes ioId = %lu\n",
                    AsyncSocket_Err2String(error), received, request->id);
                connection->state = State::syncLost;
                return HttpErrorOf(error);
            }
        }
        answer = HttpTakeAnswer(connection, request, &isLast);
    }
    // The answer may be good although the server closes behind it. It is still returned below, and
    // the next use of the connection reconnects.
    if (answer == HttpAnswer::lost || isLast) {
        connection->state = State::syncLost;
        HttpDisconnect(connection);
    }
    if (answer == HttpAnswer::lost) {
        Log("HTTPIO: Corrupt server response for ioId = %lu.\n", request->id);
        return HTTP_CORRUPT_DATA;
    }
    if (answer == HttpAnswer::refused) {
        Log("HTTPIO: Server sent error response for ioId = %lu.\n", request->id);
        return HTTP_ERROR_RESPONSE;
    }
    return HTTP_SUCCESS;
}

// A refusal is an answer too: asking again wouldn't be a retry of a broken transfer, so callers
// stop at either.
bool IsAnswer(HttpError error) {
    return error == HTTP_SUCCESS || error == HTTP_ERROR_RESPONSE;
}

bool OpenTunnel(HttpConnection* connection) {
    HttpRequest* request = connection->pendingConnect;
    if (request == nullptr) {
        return true;
    }
    // The order is fixed: the proxy must have granted the CONNECT before TLS can start through the
    // tunnel.
    if (Send(connection, request) != HTTP_SUCCESS || Receive(connection, request) != HTTP_SUCCESS ||
        HttpStartSSL(connection) != HTTP_SUCCESS) {
        return false;
    }
    // Cleared only after TLS has started. Until then HttpTakeLastAnswers leaves the socket alone.
    connection->pendingConnect = nullptr;
    return true;
}

// `costsRetry` tells whether a failure counts.
bool Reconnect(HttpConnection* connection, bool* costsRetry) {
    // Comes before the disconnect, which would lose the answers that have arrived. Requests
    // answered here needn't be sent again.
    HttpTakeLastAnswers(connection);
    HttpDisconnect(connection);
    Util_Usleep(HttpPauseUs(connection));
    HttpStartOutage(connection);
    // Set before connecting, so that a failure in OpenTunnel can turn it into syncLost.
    connection->state = State::syncConnected;
    if (HttpConnectInternal(connection) == HTTP_SUCCESS && OpenTunnel(connection)) {
        return true;
    }
    Log("HTTPIO: Failed to reconnect!\n");
    // Only this path writes `costsRetry`, so callers may read it only after FALSE.
    connection->state = State::syncLost;
    *costsRetry = HttpBlameAll(connection);
    return false;
}

// The front request pays, even if sending a later one failed. With 2 retries left, two failures
// use them up and the third completes it with HTTP_IO, so FinishPending comes to an end.
void BlameFirst(HttpConnection* connection) {
    HttpRequest* request = connection->pending.front().get();
    if (request->retriesLeft == 0) {
        HttpCompleteRequest(connection, HTTP_IO);
    } else {
        request->retriesLeft--;
    }
}

bool SendAll(HttpConnection* connection) {
    // Goes through the queue in order and stops at the first failure. Requests already sent on
    // this connection aren't sent twice.
    return std::all_of(connection->pending.begin(), connection->pending.end(),
                       [connection](const auto& each) {
                           return each->isSent || Send(connection, each.get()) == HTTP_SUCCESS;
                       });
}

// Gets an answer for all that is pending, or gives it up.
void FinishPending(HttpConnection* connection) {
    while (!connection->pending.empty()) {
        bool costsRetry;
        if (connection->state != State::syncConnected && !Reconnect(connection, &costsRetry)) {
            // Reconnect has already laid the blame on the requests, so its `costsRetry` isn't
            // needed here.
            HttpCompleteFailedRequests(connection);
            continue;
        }
        if (!SendAll(connection)) {
            BlameFirst(connection);
            continue;
        }
        // Ends early when the server closes after an answer. The outer loop then reconnects and
        // sends what is still pending.
        while (!connection->pending.empty() && connection->state == State::syncConnected) {
            HttpRequest* request = connection->pending.front().get();
            const HttpError error = Receive(connection, request);
            if (IsAnswer(error)) {
                HttpCompleteRequest(connection, error);
                continue;
            }
            Log("HTTPIO: While flushing sync pipeline, failed to receive SPECIAL ioID = %lu : %s "
                "(%d).\n",
                request->id, Http_Err2String(error), error);
            BlameFirst(connection);
        }
    }
}

}  // namespace

// Sends one request and waits for its answer. What was pending is finished first, and the request
// itself never joins that queue.
HttpError HttpExecuteSync(HttpConnection* connection, OwnedRequest request, uint64_t* received) {
    const bool hasEntered = Enter(connection);
    FinishPending(connection);
    // The server may have hung up while nobody used the connection.
    bool mayBeStale = connection->state == State::syncConnected;
    HttpError error = HTTP_IO;
    while (!IsAnswer(error) && request->retriesLeft > 0) {
        bool costsRetry;
        if (connection->state != State::syncConnected && !Reconnect(connection, &costsRetry)) {
            Log("HTTPIO: Failed to reconnect sync for ioId = %lu\n", request->id);
            // Takes off 1 or 0. A failure that doesn't count leads to another try with the same
            // number left.
            request->retriesLeft -= costsRetry;
            continue;
        }
        // The first try on a connection that was already open is free. With 3 retries, up to four
        // sends are possible then, and three after a fresh connect.
        request->retriesLeft -= !mayBeStale;
        error = Send(connection, request.get());
        if (error == HTTP_SUCCESS) {
            error = Receive(connection, request.get());
        }
        mayBeStale = false;
    }
    if (!IsAnswer(error)) {
        // Callers see only success, a refusal or HTTP_IO, whatever the last failure was. A request
        // that came without retries ends here too.
        error = HTTP_IO;
    }
    if (error != HTTP_SUCCESS) {
        Log("HTTPIO: Failed to complete SYNC request after exhausting all attempts, ioID = %lu, "
            "count = %lu\n",
            request->id, request->count);
    }
    if (received != nullptr) {
        *received = request->bytesReceived;
    }
    // Only the call that took the connection off the poll loop gives it back.
    if (hasEntered) {
        Leave(connection);
    }
    return error;
}

void HttpWaitForAll(HttpConnection* connection) {
    const bool hasEntered = Enter(connection);
    // Completions are delivered at least once, even with nothing pending. Requests that are
    // pending after that are waited for in another round.
    do {
        FinishPending(connection);
    } while (HttpDeliverCompletions(connection) && !connection->pending.empty());
    // A connection that has been closed by now isn't given back to the poll loop.
    if (hasEntered && !connection->closed) {
        Leave(connection);
    }
}
