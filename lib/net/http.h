// The HTTP client: reads ranges of files on a web server.
//
// A connection belongs to one server. Reads with a completion are sent at once, one behind the
// other, and answered in their order on the poll loop. Calls without one wait for their answer, and
// finish earlier reads on the way. When the server fails or hangs up, the connection is made again
// and what has no answer yet is sent again, as often as the connection's number of retries says.
//
// With a lock, which several connections may share, any thread may use a connection, and
// completions run under the lock. Without one, all use has to come from the poll thread.
//
// URLs may end with options for TLS: "#verify", "#thumbprint=..." and "#peerName=...", joined by
// "&". The server's certificate is checked with and without them.
#pragma once

#include <cstdint>
#include <cstdio>

#include "net/httpError.h"
#include "net/httpURI.h"

struct HttpConnection;
struct MXUserRecLock;
struct SSLSock;

extern "C" {

// `bytes` is 0 after a failure. May close the connection.
typedef void (*HttpCompletionFn)(void* clientData, uint64_t bytes, HttpError error);

// Before anything else here; may be called again.
bool Http_Init(void);

// 1 to 4 retries. The certificates are PEM texts, and have to stay as long as the connection; with
// none, those that the system trusts count.
HttpError Http_Connect(const char* url, uint32_t retries, uint32_t ioTimeoutMs, MXUserRecLock* lock,
                       const char* const* trustedCAs, int32_t trustedCACount,
                       HttpConnection** connection);
// Requests without an answer are forgotten, their completions aren't called.
HttpError Http_Close(HttpConnection* connection);

// With a completion HTTP_SUCCESS means that it will be called. The buffer must stay until then.
HttpError Http_Read(HttpConnection* connection, const char* url, uint64_t offset, void* buffer,
                    uint64_t count, HttpCompletionFn completion, void* clientData);
// Until all reads are completed; FALSE when there was none.
bool Http_Wait(HttpConnection* connection);

HttpError Http_GetFileSize(HttpConnection* connection, const char* url, uint64_t* size);
// A new text, or NULL when the server doesn't tell.
HttpError Http_GetDate(HttpConnection* connection, const char* url, char** date);
// `length` is the size of the buffer, and then that of what the server sent. A buffer of NULL takes
// nothing.
HttpError Http_Get(HttpConnection* connection, const char* url, void* buffer, uint64_t* length);
HttpError Http_Put(HttpConnection* connection, const char* url, const void* body,
                   uint64_t bodyLength, void* buffer, uint64_t* length);
HttpError Http_Delete(HttpConnection* connection, const char* url, void* buffer, uint64_t* length);
// What these calls have in common; `method` is an HttpMethod.
HttpError HttpReadInternal(HttpConnection* connection, const char* url, uint32_t method,
                           const void* body, uint64_t bodyLength, uint64_t* size, char** date,
                           void* buffer, uint64_t* length);

// Writes what a URL holds to the stream, and rewinds it. Follows redirections. Needs no connection.
bool Http_GetData(const char* url, const char* userAgent, FILE* stream, bool binary, bool quiet,
                  HttpError* error);
// Reads until the marker has arrived, into a new text.
bool HttpSecureReadTo(SSLSock* sock, const char* marker, char** text);
}
