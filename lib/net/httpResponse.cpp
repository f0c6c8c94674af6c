// Reads the answers of servers, from whatever pieces they arrive in.
#include <strings.h>

#include <algorithm>
#include <cstring>

#include "base/str.h"
#include "base/util.h"
#include "net/httpInt.h"
#include "platform/log.h"

namespace {

// Runs when the head holds just the status line with its line break. The code begins at index 9,
// behind "HTTP/1.1 ". The shortest line with a three-digit code, "HTTP/1.1 200 " and its line
// break, has 15 characters and passes the size test, which also keeps line[digits] in range.
HttpParseState StatusLine(HttpRequest* request) {
    HttpConnection* connection = request->connection;
    HttpResponse* response = &connection->response;
    const std::string& line = response->head;
    int32_t status = 0;
    size_t digits = 9;
    for (; digits < line.size() && line[digits] >= '0' && line[digits] <= '9' && digits < 13;
         digits++) {
        status = status * 10 + line[digits] - '0';
    }
    const bool is11 = line.starts_with("HTTP/1.1 ");
    if (line.size() <= 14 || !(is11 || line.starts_with("HTTP/1.0 ")) || digits == 9 ||
        line[digits] != ' ') {
        Log("HTTPIO: Invalid http status line '%.*s' for ioId = %lu.\n",
            static_cast<int>(line.size() - 2), line.c_str(), request->id);
        return HttpParseState::corrupt;
    }
    connection->http11 = is11;
    response->status = status;
    // HttpIsGranted reads the status from the response, so it has to be stored first. Interim 1xx
    // answers aren't logged as errors.
    if (status / 100 != 1 && !HttpIsGranted(request)) {
        Log("HTTPIO: Error HTTP status code : %d for ioId = %lu.\n", status, request->id);
    }
    return HttpParseState::headers;
}

bool ClosesConnection(const HttpConnection* connection) {
    const HttpResponse& response = connection->response;
    bool isTold = false;
    for (const char* name : {"Connection", "Proxy-Connection"}) {
        const char* value;
        // "Proxy-Connection" counts only when there is a proxy.
        if ((*name == 'C' || connection->proxyHost != nullptr) &&
            HttpGetStringFromHeader(response.head.data(), response.head.size(), name, &value)) {
            if (strncasecmp(value, "close", 5) == 0) {
                return true;
            }
            isTold = true;
        }
    }
    // When the server says nothing, the version decides: HTTP/1.0 closes and HTTP/1.1 stays open.
    // A header with another value than "close" keeps the connection under both.
    return !isTold && !connection->http11;
}

// Whether a range reaches to the end of the file: "bytes 500-999/1000".
bool EndsWithFile(const char* range, uint64_t last) {
    // Stopping at the carriage return keeps the search from finding a slash in a later header.
    const char* slash = range + strcspn(range, "/\r");
    return *slash == '/' && strtoull(slash + 1, nullptr, 10) == last + 1;
}

// Whether the answer is about the bytes that were asked for.
bool IsExpectedBody(const HttpRequest* request) {
    HttpResponse& response = request->connection->response;
    const char* head = response.head.data();
    const size_t length = response.head.size();
    const char* range;
    if (!HttpGetStringFromHeader(head, length, "Content-Range", &range)) {
        // The server has sent the whole, whatever was asked for.
        return !request->isExact ||
               (response.contentLength == request->count && request->offset == 0);
    }
    uint64_t first = 0;
    uint64_t last = 0;
    // The answer must begin at the offset and may not be longer than asked. It may be shorter only
    // where the file ends: for offset 500 and count 1000, "bytes 500-999/1000" is accepted. That
    // first isn't above last is tested before the subtractions, which would wrap around otherwise.
    if (!HttpGetRangeFromHeader(head, length, "Content-Range", &first, &last) || first > last ||
        first != request->offset || last - first >= request->count ||
        (last - first + 1 != request->count && !EndsWithFile(range, last))) {
        Log("HTTPIO:Invalid Content-Range field for GET range request for ioId = %lu, got "
            "startOffset = %lu, endOffset = %lu, op->offset = %lu, op->count = %lu.\n",
            request->id, first, last, request->offset, request->count);
        return false;
    }
    // The range and the body must agree on the length, since ConsumeBody goes by Content-Length
    // alone.
    if (last - first + 1 != response.contentLength) {
        Log("HTTPIO: Invalid Content-Length for ioId = %lu", request->id);
        return false;
    }
    if (request->isExact && response.contentLength != request->count) {
        // Changing the status makes HttpIsGranted false from here on. The short body is then
        // skipped and the request refused, but the connection stays in step.
        response.status = 416;  // as for a range that begins behind the end
    }
    return true;
}

HttpParseState BodyOf(HttpRequest* request) {
    HttpResponse* response = &request->connection->response;
    const char* head = response->head.data();
    const size_t length = response->head.size();
    // The Content-Length of an answer to HEAD tells the size of the resource. No body follows, so
    // the answer is done here.
    if (request->method == HTTP_HEAD) {
        const char* date;
        if (request->date != nullptr && HttpGetStringFromHeader(head, length, "Date", &date)) {
            // The old text is freed, so the caller's pointer must be NULL or an allocated text.
            free(*request->date);
            *request->date = UtilSafeStrndup0(date, strcspn(date, "\r"));
        }
        if (request->size != nullptr && HttpIsGranted(request) &&
            !HttpGetUInt64FromHeader(head, length, "Content-Length", request->size)) {
            Log("HTTPIO: Missing Content-Length field for HEAD request for ioId = %lu.\n",
                request->id);
            return HttpParseState::corrupt;
        }
        return HttpParseState::done;
    }
    if (response->status == 204 || response->status == 304) {
        return HttpParseState::done;  // these have no body
    }
    // Nothing else tells where the body ends and the next answer begins, so the connection can't
    // be used further without it.
    if (!HttpGetUInt64FromHeader(head, length, "Content-Length", &response->contentLength)) {
        Log("HTTPIO: Missing Content-Length field for GET request for ioId = %lu.\n", request->id);
        return HttpParseState::corrupt;
    }
    // The body of an error is about the error and not about the range, so it isn't compared with
    // the request.
    if (HttpIsGranted(request) && !IsExpectedBody(request)) {
        return HttpParseState::corrupt;
    }
    // Asked anew, because IsExpectedBody may have set the status to 416.
    const bool isGranted = HttpIsGranted(request);
    const bool isKept = isGranted && request->buffer != nullptr;
    // Checked before a byte is copied: ConsumeBody writes up to contentLength bytes and relies on
    // the buffer holding `count`.
    if (isKept && response->contentLength > request->count) {
        return HttpParseState::corrupt;
    }
    if (isGranted) {
        // Set from the header, before the body has arrived.
        request->bytesReceived = response->contentLength;
    }
    // An empty body has to be done at once, as no byte will come to make ConsumeBody finish it. A
    // body that was refused or has no buffer is still counted, to find the start of the next
    // answer.
    return response->contentLength == 0 ? HttpParseState::done
           : isKept                     ? HttpParseState::body
                                        : HttpParseState::skippedBody;
}

HttpParseState Head(HttpRequest* request) {
    HttpConnection* connection = request->connection;
    HttpResponse* response = &connection->response;
    // An interim answer is dropped, and the real one follows with a status line of its own.
    if (response->status / 100 == 1) {
        response->head.clear();
        return HttpParseState::statusLine;
    }
    response->closesConnection = ClosesConnection(connection);
    // Behind the head of this answer comes the tunnel's data, so no body is looked for.
    if (request->isConnect()) {
        return HttpParseState::done;
    }
    if (request->method != HTTP_HEAD &&
        HttpGetStringFromHeader(response->head.data(), response->head.size(), "Transfer-Encoding",
                                nullptr)) {
        Log("HTTPIO: Received unexpected chunk encoded response from server.\n");
        return HttpParseState::corrupt;
    }
    return BodyOf(request);
}

// Takes bytes up to the end of a line. Returns how many.
uint64_t ConsumeHead(HttpRequest* request, const char* data, uint64_t length) {
    // Stops at each line feed, so that bytes behind the head are left for the body or the next
    // answer.
    HttpResponse* response = &request->connection->response;
    const auto* end = static_cast<const char*>(memchr(data, '\n', length));
    const uint64_t taken = end == nullptr ? length : static_cast<uint64_t>(end - data) + 1;
    if (response->head.size() + taken > HttpResponse::headRoom) {
        Log("HTTPIO: ScratchBuf too small to hold %zu more bytes for ioId = %lu (scratchBufLen=%zu,"
            " scratchBufSz=%zu).\n",
            taken, request->id, response->head.size(), HttpResponse::headRoom + 1);
        // The state must change along with the 0 that is returned, or the loop in
        // HttpConsumeResponseData would go round without moving on.
        response->state = HttpParseState::corrupt;
        return 0;
    }
    response->head.append(data, taken);
    // The line isn't complete yet; the next piece is appended to it.
    if (end == nullptr || !response->head.ends_with("\r\n")) {
        return taken;
    }
    // The status line stays in the head. FindHeader needs its line break to find the first header,
    // and a head without headers ends with "\r\n\r\n" only because of it.
    if (response->state == HttpParseState::statusLine) {
        response->state = StatusLine(request);
    } else if (response->head.ends_with("\r\n\r\n")) {
        response->state = Head(request);
    }
    return taken;
}

uint64_t ConsumeBody(HttpRequest* request, const char* data, uint64_t length) {
    HttpResponse* response = &request->connection->response;
    // Bytes beyond the body belong to the next answer. With 900 of 1000 received and 300 at hand,
    // 100 are taken and 200 are left.
    const uint64_t taken = std::min(length, response->contentLength - response->bodyReceived);
    if (response->state == HttpParseState::body) {
        memcpy(static_cast<char*>(request->buffer) + response->bodyReceived, data, taken);
    }
    response->bodyReceived += taken;
    if (response->bodyReceived == response->contentLength) {
        response->state = HttpParseState::done;
    }
    return taken;
}

}  // namespace

bool HttpIsGranted(const HttpRequest* request) {
    const int32_t status = request->connection->response.status;
    // For GET and HEAD only 200 and 206 bring what was asked for. Other methods accept the whole
    // 2xx range, such as 201 for a POST.
    return request->method == HTTP_GET || request->method == HTTP_HEAD ? HttpIsStatusSuccess(status)
                                                                       : status / 100 == 2;
}

// Returns how many bytes were left over because the answer ended before them. Each round takes one
// line or a piece of the body, and the state picks which.
uint64_t HttpConsumeResponseData(HttpRequest* request, const char* data, uint64_t length) {
    const HttpResponse& response = request->connection->response;
    while (length > 0 && !response.isOver()) {
        const bool isBody =
            response.state == HttpParseState::body || response.state == HttpParseState::skippedBody;
        const uint64_t taken =
            isBody ? ConsumeBody(request, data, length) : ConsumeHead(request, data, length);
        data += taken;
        length -= taken;
    }
    return length;
}

HttpAnswer HttpTakeAnswer(HttpConnection* connection, HttpRequest* request, bool* isLast) {
    HttpResponse& response = connection->response;
    // What is left over stays in the buffer for the next answer: with 1500 bytes filled and 300
    // left, `consumed` becomes 1200.
    connection->consumed =
        connection->filled - HttpConsumeResponseData(request,
                                                     connection->buffer + connection->consumed,
                                                     connection->filled - connection->consumed);
    if (!response.isOver()) {
        return HttpAnswer::incomplete;
    }
    // A time-out of the server's crossed the request, which it hasn't seen.
    const bool isLost = response.state == HttpParseState::corrupt || response.status == 408;
    // All that is needed from the response is read before Reset prepares it for the next answer.
    const bool isGranted = HttpIsGranted(request);
    *isLast = response.closesConnection;
    response.Reset();
    // Lost is tested first, since a corrupt answer may carry a status of 200.
    return isLost ? HttpAnswer::lost : isGranted ? HttpAnswer::granted : HttpAnswer::refused;
}

// Collects answers that have already arrived, before the socket is given up. Answers come in the
// order of the requests, so each one belongs to the front of the queue, and the loop stops at a
// request that wasn't sent. While a CONNECT is pending, nothing is read.
bool HttpTakeLastAnswers(HttpConnection* connection) {
    while (connection->socket != nullptr && connection->pendingConnect == nullptr &&
           !connection->pending.empty() && connection->pending.front()->isSent) {
        if (connection->consumed == connection->filled) {
            int32_t received = 0;
            AsyncSocket_RecvPartialBlocking(connection->socket, connection->buffer,
                                            HttpConnection::bufferSize, &received, 0);
            connection->consumed = 0;
            connection->filled = static_cast<uint64_t>(received);
            // Nothing more has arrived. The error code isn't needed, because the byte count tells
            // enough.
            if (received == 0) {
                return false;
            }
        }
        bool isLast = false;
        const HttpAnswer answer =
            HttpTakeAnswer(connection, connection->pending.front().get(), &isLast);
        if (answer == HttpAnswer::lost) {
            // The request stays in the queue, to be sent again on another connection.
            return false;
        }
        if (answer != HttpAnswer::incomplete) {
            HttpCompleteRequest(connection,
                                answer == HttpAnswer::granted ? HTTP_SUCCESS : HTTP_ERROR_RESPONSE);
        }
        if (isLast) {
            return true;
        }
    }
    return false;
}
