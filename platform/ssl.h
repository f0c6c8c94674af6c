// TLS for the library's sockets, over OpenSSL.
//
// An SSLSock is made over a connected socket and carries plain bytes until a handshake is asked
// for. From then on nothing plain passes: before the handshake is done, and after one that failed,
// reading and writing fail. A certificate is always checked: against the thumbprint that the caller
// expects, or else against the host's name and the certificates that are trusted.
//
// Contexts are those of OpenSSL, so a host may make and set up its own. An SSLSock is used by one
// thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

typedef struct ssl_ctx_st SSL_CTX;
struct SSLSock;

// How a certificate was found good. A host with TLS of its own may also skip checks.
enum TlsVerifyReason : uint32_t {
    TLS_VERIFY_DISABLED = 2,
    TLS_VERIFY_IGNORED = 4,
    TLS_VERIFY_THUMBPRINT = 8,
    TLS_VERIFY_CERTIFICATE = 16,
};

// What a client expects of the server, and what it found. All zero at first.
struct TlsVerifyParams {
    char hostName[512];  // the name in the certificate
    char unused1[1912];
    char actualThumbprint[192];     // found
    char expectedThumbprint[192];   // of SHA-1 or SHA-256 in hexadecimal, with or without colons
    const char* const* trustedCAs;  // in PEM form; none: those that the system trusts
    uint32_t trustedCACount;
    uint32_t unused2[3];
    uint32_t flags;   // 0
    uint32_t reason;  // found: a sum of TlsVerifyReason
    char unused3[268];
    bool isSelfSigned;    // found
    char errorText[531];  // found: why the certificate is no good
};
static_assert(offsetof(TlsVerifyParams, expectedThumbprint) == 2616);
static_assert(offsetof(TlsVerifyParams, trustedCAs) == 2808);
static_assert(offsetof(TlsVerifyParams, flags) == 2832);
static_assert(offsetof(TlsVerifyParams, errorText) == 3109 && sizeof(TlsVerifyParams) == 3640);

extern "C" {

// The certificate chain and key that servers without a context of their own show, as PEM files.
// NULL for both: none. FALSE when they can't be used.
bool SSL_Init(const char* certificateFile, const char* keyFile, void* reserved);

SSL_CTX* SSL_DefaultClientContext(void);  // lives as long as the process
SSL_CTX* SSL_NewClientContext(void);
void SSL_FreeContext(SSL_CTX* context);

// NULL when memory runs out or the descriptor is invalid. The descriptor is closed with the SSLSock
// if that is asked for here or later.
SSLSock* SSL_New(int descriptor, bool closeOnShutdown);
void SSL_SetCloseOnShutdownFlag(SSLSock* sock);
// Says goodbye to the peer if it can, without waiting, and frees the record.
void SSL_Shutdown(SSLSock* sock);
int SSL_GetFd(const SSLSock* sock);
bool SSL_IsEncrypted(const SSLSock* sock);

// As recv() and send(), but never with a signal. When TLS waits for the peer they fail with EAGAIN;
// a write has then to be repeated with the same bytes, which may have moved. A connection that ends
// without the goodbye of TLS fails with ECONNRESET.
int32_t SSL_Read(SSLSock* sock, void* buffer, int32_t length);
int32_t SSL_Write(SSLSock* sock, const void* data, int32_t length);
// Bytes that can be read although the descriptor may not be readable.
int32_t SSL_Pending(const SSLSock* sock);
// Stores a descriptor that came along, which is then the caller's, or -1.
int32_t SSL_RecvDataAndFd(SSLSock* sock, void* buffer, int32_t length, int* descriptor);

// Handshakes that wait, for 15 seconds at most. Where a context is NULL the default one is used.
// The first checks no certificate: SSL_CheckCert has to follow before anything is sent.
bool SSL_Connect(SSLSock* sock, const char* hostName);
bool SSL_CheckCert(SSLSock* sock, const char* hostName, bool reserved);
bool SSL_ConnectAndVerifyWithContext(SSLSock* sock, TlsVerifyParams* verify, const char* hostName,
                                     SSL_CTX* context);
bool SSL_Accept(SSLSock* sock);
bool SSL_AcceptWithContext(SSLSock* sock, SSL_CTX* context);

// Handshakes in steps. Each step gives more than 0 when all is done, less after a failure, and 0
// when the descriptor must become readable or writable first. `verify`, which may be NULL, has to
// stay until then.
bool SSL_SetupConnectAndVerifyWithContext(SSLSock* sock, TlsVerifyParams* verify,
                                          const char* hostName, SSL_CTX* context);
int32_t SSL_TryCompleteConnect(SSLSock* sock);
bool SSL_SetupAcceptWithContext(SSLSock* sock, SSL_CTX* context);
int32_t SSL_TryCompleteAccept(SSLSock* sock);
bool SSL_WantRead(const SSLSock* sock);
}
