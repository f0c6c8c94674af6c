// Downloads a URL into a stream, on a connection of its own that blocks.
#include <errno.h>
#include <strings.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "net/asyncTCPSocketInt.h"
#include "net/httpInt.h"
#include "platform/log.h"
#include "platform/ssl.h"

namespace {

// Compared with a depth that is 1 for the first request: depth 10 still runs, 11 fails.
constexpr uint32_t maximumRedirections = 10;
// Checked before each read, so the text can end up to 1023 bytes above it.
constexpr size_t maximumHead = 65536;
// Applies to a single wait on the socket, not to the whole download.
constexpr timeval silenceLimit = {60, 0};
constexpr std::string_view headEnd = "\r\n\r\n";

struct Shutdown {
    void operator()(SSLSock* sock) const {
        SSL_Shutdown(sock);
    }
};
using OwnedSock = std::unique_ptr<SSLSock, Shutdown>;

struct Failure {
    HttpError error;
    std::string text;
};

// Replaces an earlier failure, and returns false so that callers can fail in one statement. The
// arguments go to a printf-like function, so pass strings as char pointers.
template <typename... Arguments>
bool Fail(Failure* failure, HttpError error, const char* format, Arguments... arguments) {
    const Owned<char> text(Str_SafeAsprintf(nullptr, format, arguments...));
    *failure = {error, text.get()};
    return false;
}

OwnedSock Connect(const char* host, uint16_t port, bool secure, Failure* failure) {
    // Set in advance for the case that neither family resolves; later steps overwrite it. After a
    // success it is left over, and Http_GetData doesn't report it.
    Fail(failure, HTTP_CONNECT, "error in gethostbyname(%s)", host);
    for (const int32_t family : {AF_INET, AF_INET6}) {
        SocketAddress address;
        if (!AsyncTCPSocketResolveAddr(host, port, family, false, &address, nullptr)) {
            continue;
        }
        const int fd = socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (fd == -1) {
            Fail(failure, HTTP_CONNECT, "error in socket()");
            continue;
        }
        OwnedSock sock(SSL_New(fd, true));
        // Set before connect(), which on Linux is bounded by the send limit as well.
        setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &silenceLimit, sizeof silenceLimit);
        setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &silenceLimit, sizeof silenceLimit);
        const auto* generic = reinterpret_cast<const sockaddr*>(&address.storage);
        if (connect(fd, generic, address.length) != 0) {
            Fail(failure, HTTP_CONNECT, "error in connect()");
            continue;
        }
        // Only resolving, opening and connecting move on to the next family. Once the server is
        // reached, a TLS failure is final.
        if (secure && !SSL_Connect(sock.get(), host)) {
            Fail(failure, HTTP_CONNECT, "error in SSL_Connect()");
            return nullptr;
        }
        // Checked before the socket is handed out, so no request goes to a server whose
        // certificate fails.
        if (secure && !SSL_CheckCert(sock.get(), host, true)) {
            Fail(failure, HTTP_CONNECT, "error in SSL_CheckCert()");
            return nullptr;
        }
        return sock;
    }
    return nullptr;
}

// A write may take only part: of 300 bytes with 200 written, the last 100 go into the next round.
bool WriteAll(SSLSock* sock, std::string_view text) {
    while (!text.empty()) {
        const int32_t written = SSL_Write(sock, text.data(), static_cast<int32_t>(text.size()));
        if (written <= 0) {
            return false;
        }
        text.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

// Appends to the text until it holds the marker.
bool ReadTo(SSLSock* sock, std::string_view marker, std::string* text) {
    size_t searched = 0;
    while (text->find(marker, searched) == text->npos) {
        // Steps back by the marker's length, as the marker may be split between two pieces: if
        // 1024 bytes end in the middle of it, the next search starts at 1020. The minimum keeps a
        // short text from going below 0.
        searched = text->size() - std::min(text->size(), marker.size());
        char piece[1024];
        const int32_t received =
            text->size() < maximumHead ? SSL_Read(sock, piece, sizeof piece) : 0;
        // The end of the stream, an error and the size limit all end here. What has arrived stays
        // in the text, and callers use it.
        if (received <= 0) {
            return false;
        }
        text->append(piece, static_cast<size_t>(received));
    }
    return true;
}

// Writes the body to the stream, of which the beginning has arrived.
bool CopyBody(SSLSock* sock, std::string_view head, std::string_view beginning, FILE* stream,
              Failure* failure) {
    uint64_t length;
    const bool isCounted =
        HttpGetUInt64FromHeader(head.data(), head.size(), "Content-Length", &length);
    if (!isCounted) {
        // Without a length the body lasts until the server closes the connection.
        length = UINT64_MAX;
    }
    char piece[16384];
    uint64_t done = 0;
    while (true) {
        // Bytes beyond the announced length are dropped: of 120 that arrived for a length of 100,
        // 100 are written.
        const size_t size = std::min(beginning.size(), length - done);
        if (fwrite(beginning.data(), 1, size, stream) != size) {
            return Fail(failure, HTTP_FILE_NOT_FOUND, "fputs(stream) failed");
        }
        done += size;
        // Once the body is complete nothing more is read, since a server that keeps the connection
        // open would make that wait.
        const int32_t received = done == length ? 0 : SSL_Read(sock, piece, sizeof piece);
        if (received < 0 || (received == 0 && isCounted && done != length)) {
            return Fail(failure, HTTP_FILE_NOT_FOUND, "the transfer ended after %lu bytes", done);
        }
        if (received == 0) {
            return true;
        }
        beginning = {piece, static_cast<size_t>(received)};
    }
}

// The code of "HTTP/1.1 200 OK", or why there is none.
int32_t StatusOf(const std::string& response, bool quiet, std::string* reason) {
    const std::string line = response.substr(0, response.find("\r\n"));
    const size_t first = line.find(' ');
    // In "HTTP/1.1 200 OK" the spaces are at 8 and 12, so the code is read from 9 and the reason
    // from 13. A line without a second space leaves the code at 0.
    const size_t second = first == line.npos ? first : line.find(' ', first + 1);
    int32_t code = 0;
    if (second == line.npos) {
        *reason = "can't find ' ' in '" + line + "'";
    } else {
        code = atoi(line.c_str() + first + 1);
        *reason = line.substr(second + 1);
    }
    if (code >= 100 && code < 400) {
        return code;
    }
    if (!quiet) {
        const Owned<char> kind(
            Str_SafeAsprintf(nullptr, "%s error: %d", code < 500 ? "client" : "server", code));
        Log("%s: failed to check response %s: %s\n", "HttpParseResponse", line.c_str(),
            code == 0 ? reason->c_str() : kind.get());
    }
    // Negative to mark the failure while keeping the number: 404 becomes -404, and a line that
    // can't be parsed gives 0.
    return -code;
}

// Follows redirections by calling itself with the next depth. Only the last answer's body gets to
// the stream, as CopyBody is the final step.
bool GetData(const char* url, const char* userAgent, FILE* stream, bool quiet, uint32_t depth,
             Failure* failure) {
    if (depth > maximumRedirections) {
        return Fail(failure, HTTP_CONNECT, "recursion depth (%u) exceeds limit", depth);
    }
    char* newHost = nullptr;
    char* newRequest = nullptr;
    uint16_t port;
    bool secure;
    const Owned<char> escaped(HttpEscapeUrl(url));
    const bool isRequest =
        HttpCreateGetRequest(escaped.get(), userAgent, &newHost, &port, &secure, &newRequest);
    const Owned<char> host(newHost);
    const Owned<char> request(newRequest);
    if (!isRequest) {
        return Fail(failure, HTTP_CONNECT, "can't create request");
    }
    OwnedSock sock = Connect(host.get(), port, secure, failure);
    if (sock == nullptr) {
        return false;
    }
    if (!WriteAll(sock.get(), request.get())) {
        return Fail(failure, HTTP_CONNECT, "SSL_Write(%s) failed", request.get());
    }
    std::string response;
    if (!ReadTo(sock.get(), headEnd, &response)) {
        // Only a warning, because a redirection can be followed without the end of the headers.
        // Other answers are turned down further below.
        Warning("%s: reached eof before headers end\\r\\n\\r\\n\n", "HttpGetData");
    }
    std::string reason;
    const int32_t code = StatusOf(response, quiet, &reason);
    if (code <= 0) {
        return Fail(failure, HTTP_FILE_NOT_FOUND, "bad HTTP response %d %s to request\n%s", -code,
                    reason.c_str(), request.get());
    }
    const size_t end = response.find(headEnd);
    const std::string_view all = response;
    // The head includes the empty line, so what follows it is the beginning of the body. An end
    // found at 200 makes a head of 204 bytes.
    const std::string_view head = all.substr(0, end == all.npos ? end : end + headEnd.size());
    const char* location;
    if (code >= 300 && HttpGetStringFromHeader(head.data(), head.size(), "Location", &location)) {
        // The header's value points into the response and runs on past its line, so it is copied
        // up to the line break.
        const std::string target(location, strcspn(location, "\r\n"));
        // Closes this connection before the next is opened, instead of holding one for each level
        // of the recursion.
        sock.reset();
        return GetData(target.c_str(), userAgent, stream, quiet, depth + 1, failure);
    }
    if (end == all.npos) {
        return Fail(failure, HTTP_FILE_NOT_FOUND, "couldn't find end to headers");
    }
    return CopyBody(sock.get(), head, all.substr(head.size()), stream, failure);
}

}  // namespace

// Sets the text even when the marker wasn't found, and the caller has to free it. It may extend
// past the marker, by what came in the same piece.
bool HttpSecureReadTo(SSLSock* sock, const char* marker, char** text) {
    std::string received;
    const bool isFound = ReadTo(sock, marker, &received);
    *text = static_cast<char*>(Util_Memdup(received.c_str(), received.size() + 1));
    return isFound;
}

bool Http_GetData(const char* url, const char* userAgent, FILE* stream, bool, bool quiet,
                  HttpError* error) {
    Failure failure = {HTTP_SUCCESS, ""};
    const bool isDone = GetData(url, userAgent, stream, quiet, 1, &failure);
    if (isDone) {
        // Lets the caller read from the beginning. After a failure the stream stays where it is,
        // and may hold part of a body.
        rewind(stream);
    } else if (!quiet) {
        Log("%s: failed to get data for url %s: %s\n", "HttpGetData", HttpUrlForLog(url).c_str(),
            failure.text.c_str());
    }
    if (error != nullptr) {
        *error = isDone ? HTTP_SUCCESS : failure.error;
    }
    return isDone;
}
