/*
 * Carries bytes over a socket, plainly at first and through OpenSSL once a handshake has been
 * asked for. Setup makes an SSL object whose BIO points back at the record, Step moves the
 * handshake on and checks the server's certificate for clients that verify, and the waiting
 * variants repeat Step and poll until it settles or time runs out. The record's stage steers all
 * this: reads and writes look at it first, and nothing leads out of a failure. OpenSSL's results
 * come back as counts and errno, as from recv.
 */
#include "platform/ssl.h"

#include <arpa/inet.h>
#include <errno.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <string.h>
#include <strings.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <new>
#include <string>

#include "base/hostType.h"
#include "base/str.h"
#include "platform/log.h"

namespace {

constexpr int handshakeLimitMs = 15000;

struct Deleter {
    void operator()(SSL* ssl) const {
        SSL_free(ssl);
    }
    void operator()(SSL_CTX* context) const {
        SSL_CTX_free(context);
    }
    void operator()(X509* certificate) const {
        X509_free(certificate);
    }
    void operator()(X509_STORE* store) const {
        X509_STORE_free(store);
    }
    void operator()(BIO* bio) const {
        BIO_free(bio);
    }
};
template <typename T>
using Freed = std::unique_ptr<T, Deleter>;

// Goes from plain to shakingHands and then to encrypted or failed. StartHandshake accepts plain
// alone, so a record gets one handshake at most and can't fall back to plain bytes.
enum class Stage { plain, shakingHands, encrypted, failed };

}  // namespace

// The BIO inside ssl keeps a bare pointer to this record, so the record must stay at its address
// for as long as ssl lives.
struct SSLSock {
    int fd;
    bool closesFd;
    Stage stage = Stage::plain;
    Freed<SSL> ssl;
    int error = 0;            // the last errno of the descriptor
    bool verifies = false;    // a client that checks the certificate at the end of the handshake
    TlsVerifyParams* verify;  // the caller's, or NULL
    std::string hostName;
};

namespace {

bool IsTemporary(int error) {
    return error == EAGAIN || error == EWOULDBLOCK || error == EINTR;
}

// A handshake never blocks in here, whatever the descriptor does.
int Flags(const SSLSock* sock) {
    // Once encrypted, the descriptor's own mode decides whether a call waits. During the handshake
    // it must not, or a silent peer could hold FinishHandshake past its limit.
    return MSG_NOSIGNAL | (sock->stage == Stage::shakingHands ? MSG_DONTWAIT : 0);
}

int WriteToSocket(BIO* bio, const char* data, int length) {
    auto* sock = static_cast<SSLSock*>(BIO_get_data(bio));
    BIO_clear_retry_flags(bio);
    const auto sent =
        static_cast<int>(send(sock->fd, data, static_cast<size_t>(length), Flags(sock)));
    if (sent < 0) {
        sock->error = errno;
        // The retry flag makes SSL_get_error answer SSL_ERROR_WANT_WRITE; without it a full send
        // buffer would look like SSL_ERROR_SYSCALL and end the connection.
        if (IsTemporary(errno)) {
            BIO_set_retry_write(bio);
        }
    }
    return sent;
}

int ReadFromSocket(BIO* bio, char* buffer, int length) {
    auto* sock = static_cast<SSLSock*>(BIO_get_data(bio));
    BIO_clear_retry_flags(bio);
    const auto received =
        static_cast<int>(recv(sock->fd, buffer, static_cast<size_t>(length), Flags(sock)));
    if (received < 0) {
        sock->error = errno;
        if (IsTemporary(errno)) {
            BIO_set_retry_read(bio);
        }
    }
    return received;
}

// OpenSSL flushes the BIO during a handshake and gives up if that fails, so a flush succeeds
// although nothing is buffered here. The end-of-file query gets 0, which lets a cut connection
// surface as SSL_ERROR_SYSCALL and, through Translate, as ECONNRESET.
long Control(BIO*, int command, long, void*) {
    return command == BIO_CTRL_FLUSH ? 1 : 0;
}

// OpenSSL's own way to a socket raises SIGPIPE.
BIO* NewSocketBio(SSLSock* sock) {
    // One method table serves every BIO made here. It has no destroy callback, so freeing a BIO
    // leaves the descriptor open.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "socket");
        BIO_meth_set_write(made, WriteToSocket);
        BIO_meth_set_read(made, ReadFromSocket);
        BIO_meth_set_ctrl(made, Control);
        return made;
    }();
    BIO* bio = BIO_new(method);
    if (bio != nullptr) {
        BIO_set_data(bio, sock);
        BIO_set_init(bio, 1);
    }
    return bio;
}

// The reason of OpenSSL's last failure on this thread.
const char* Reason() {
    const char* reason = ERR_reason_error_string(ERR_peek_last_error());
    return reason == nullptr ? "the connection ended" : reason;
}

void Report(const SSLSock* sock, const char* text) {
    Log("SSL: %s: %s\n", sock->hostName.empty() ? "handshake" : sock->hostName.c_str(), text);
    if (sock->verify != nullptr) {
        Str_Snprintf(sock->verify->errorText, sizeof sock->verify->errorText, "%s", text);
    }
}

SSL_CTX* serverContext;  // NULL without a certificate

SSL_CTX* NewContext(const SSL_METHOD* method) {
    SSL_CTX* context = SSL_CTX_new(method);
    if (context != nullptr) {
        SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    }
    return context;
}

// A store that trusts these certificates and no others; NULL when one of them isn't any.
Freed<X509_STORE> MakeStore(const TlsVerifyParams* verify) {
    Freed<X509_STORE> store(X509_STORE_new());
    // The store takes its own reference to each certificate, so the local one may go. Each text
    // must be zero-terminated, as -1 makes OpenSSL measure it, and just its first certificate is
    // read.
    for (uint32_t i = 0; store != nullptr && i < verify->trustedCACount; i++) {
        const Freed<BIO> text(BIO_new_mem_buf(verify->trustedCAs[i], -1));
        const Freed<X509> certificate(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr));
        if (certificate == nullptr || X509_STORE_add_cert(store.get(), certificate.get()) != 1) {
            return nullptr;
        }
    }
    if (store != nullptr) {
        // Lets a chain end at any certificate in the store, so an intermediate one can be trusted
        // without its root.
        X509_STORE_set_flags(store.get(), X509_V_FLAG_PARTIAL_CHAIN);
    }
    return store;
}

bool IsAddress(const char* name) {
    in6_addr address;
    return inet_pton(AF_INET, name, &address) == 1 || inet_pton(AF_INET6, name, &address) == 1;
}

bool StartHandshake(SSLSock* sock, SSL_CTX* context) {
    if (sock->stage != Stage::plain) {
        return false;
    }
    // Failure is set before anything can go wrong, so that an early return leaves a record that
    // refuses to read and write instead of one that goes on in plain text.
    sock->stage = Stage::failed;
    ERR_clear_error();
    sock->ssl.reset(context == nullptr ? nullptr : SSL_new(context));
    BIO* bio = sock->ssl == nullptr ? nullptr : NewSocketBio(sock);
    if (bio == nullptr) {
        Report(sock, context == nullptr ? "there is no certificate to show" : Reason());
        return false;
    }
    SSL* ssl = sock->ssl.get();
    SSL_set_bio(ssl, bio, bio);
    // Partial writes let SSL_write take fewer bytes than it was given, as send does. The other
    // mode lets a repeated write pass the same bytes from a new address.
    SSL_set_mode(ssl, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_set_options(ssl, SSL_OP_NO_RENEGOTIATION);
    sock->stage = Stage::shakingHands;
    return true;
}

bool StartConnect(SSLSock* sock, const char* hostName, SSL_CTX* context) {
    sock->hostName = hostName == nullptr ? "" : hostName;
    if (!StartHandshake(sock, context == nullptr ? SSL_DefaultClientContext() : context)) {
        return false;
    }
    SSL* ssl = sock->ssl.get();
    SSL_set_connect_state(ssl);
    // A bad chain therefore doesn't abort the handshake; its result is kept for
    // SSL_get_verify_result.
    SSL_set_verify(ssl, SSL_VERIFY_NONE, nullptr);  // CheckCertificate decides
    // Server name indication is meant for DNS names, not for address literals.
    if (!sock->hostName.empty() && !IsAddress(hostName)) {
        SSL_set_tlsext_host_name(ssl, hostName);
    }
    if (sock->verify != nullptr && sock->verify->trustedCACount != 0) {
        // For this connection the store replaces the context's, so the system's certificates no
        // longer count.
        const Freed<X509_STORE> store = MakeStore(sock->verify);
        if (store == nullptr || SSL_set1_verify_cert_store(ssl, store.get()) != 1) {
            Report(sock, "the trusted certificates can't be read");
            sock->stage = Stage::failed;
            return false;
        }
    }
    return true;
}

// Brings thumbprints to one form: "AB:CD 01" becomes "ABCD01". The size bounds the search for a
// terminator, which a full field may lack.
std::string Digits(const char* thumbprint, size_t size) {
    std::string digits(thumbprint, strnlen(thumbprint, size));
    std::erase_if(digits, [](char c) { return c == ':' || c == ' '; });
    return digits;
}

std::string ThumbprintOf(const X509* certificate, const EVP_MD* algorithm) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    std::string text;
    if (X509_digest(certificate, algorithm, digest, &length) == 1) {
        for (unsigned i = 0; i < length; i++) {
            char byte[4];
            Str_Sprintf(byte, sizeof byte, i == 0 ? "%02X" : ":%02X", digest[i]);
            text += byte;
        }
    }
    return text;
}

// An empty name matches nothing, so where no name is known only an expected thumbprint can let the
// server pass.
bool IsMadeOutTo(X509* certificate, const char* name) {
    return *name != '\0' &&
           (IsAddress(name) ? X509_check_ip_asc(certificate, name, 0)
                            : X509_check_host(certificate, name, 0, 0, nullptr)) == 1;
}

// Whether the server is who it has to be.
bool CheckCertificate(SSLSock* sock, const char* hostName) {
    const Freed<X509> certificate(SSL_get1_peer_certificate(sock->ssl.get()));
    if (certificate == nullptr) {
        Report(sock, "the server shows no certificate");
        return false;
    }
    TlsVerifyParams* verify = sock->verify;
    const long chain = SSL_get_verify_result(sock->ssl.get());
    const char* name =
        verify != nullptr && verify->hostName[0] != '\0' ? verify->hostName : hostName;
    const bool isGood = chain == X509_V_OK && IsMadeOutTo(certificate.get(), name);
    const char* fault = chain != X509_V_OK ? X509_verify_cert_error_string(chain)
                                           : "the certificate is made out to another host";
    if (verify == nullptr) {
        if (!isGood) {
            Report(sock, fault);
        }
        return isGood;
    }

    const std::string expected =
        Digits(verify->expectedThumbprint, sizeof verify->expectedThumbprint);
    // The number of digits picks the algorithm: SHA-1 has 20 bytes, so 40 digits once the
    // separators are gone. Any other length, even none, gets SHA-256.
    const std::string actual =
        ThumbprintOf(certificate.get(), expected.size() == 40 ? EVP_sha1() : EVP_sha256());
    Str_Strcpy(verify->actualThumbprint, actual.c_str(), sizeof verify->actualThumbprint);
    verify->isSelfSigned = X509_self_signed(certificate.get(), 0) == 1;
    const bool isExpected =
        !expected.empty() &&
        strcasecmp(expected.c_str(), Digits(actual.c_str(), actual.size()).c_str()) == 0;
    // Both findings are recorded, whichever decides: a certificate that passes on both counts
    // gives 8 + 16 = 24, one that passes on neither 0.
    verify->reason = (isExpected ? uint32_t{TLS_VERIFY_THUMBPRINT} : 0) |
                     (isGood ? uint32_t{TLS_VERIFY_CERTIFICATE} : 0);
    // The fault is reported even where a matching thumbprint goes on to accept the certificate, so
    // a filled errorText alone doesn't mean refusal.
    if (!isGood) {
        Report(sock, fault);
    } else if (!expected.empty() && !isExpected) {
        Report(sock, "the certificate has another thumbprint");
    }
    // An expected thumbprint settles the matter alone: a match passes despite a bad chain or name,
    // and a mismatch fails despite good ones.
    return expected.empty() ? isGood : isExpected;
}

int32_t Step(SSLSock* sock) {
    if (sock->stage != Stage::shakingHands) {
        return -1;
    }
    ERR_clear_error();
    const int result = SSL_do_handshake(sock->ssl.get());
    if (result == 1) {
        // The check comes before the stage changes, so a verifying client can't exchange data with
        // a server whose certificate was refused.
        const bool isGood = !sock->verifies || CheckCertificate(sock, sock->hostName.c_str());
        sock->stage = isGood ? Stage::encrypted : Stage::failed;
        return isGood ? 1 : -1;
    }
    // SSL_get_error also looks at the thread's error queue, which is why it was emptied above; a
    // leftover entry would turn a mere wait into a failure.
    const int error = SSL_get_error(sock->ssl.get(), result);
    if (error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE) {
        return 0;
    }
    Report(sock, Reason());
    sock->stage = Stage::failed;
    return -1;
}

bool FinishHandshake(SSLSock* sock) {
    const uint64_t start = Hostinfo_SystemTimerNS();
    while (true) {
        if (const int32_t result = Step(sock); result != 0) {
            return result > 0;
        }
        const auto passed = static_cast<int>((Hostinfo_SystemTimerNS() - start) / 1000000);
        pollfd polled = {sock->fd, static_cast<short>(SSL_WantRead(sock) ? POLLIN : POLLOUT), 0};
        // With 4000 ms gone, poll may wait 11000 more. Testing the limit first keeps the remainder
        // above 0, as a negative timeout would make poll wait for ever.
        if (passed >= handshakeLimitMs || poll(&polled, 1, handshakeLimitMs - passed) == 0) {
            Report(sock, "the peer doesn't answer");
            sock->stage = Stage::failed;
            return false;
        }
    }
}

// What OpenSSL returned for a read or write, as the system's calls put it.
int32_t Translate(SSLSock* sock, int result) {
    if (result > 0) {
        return result;
    }
    switch (SSL_get_error(sock->ssl.get(), result)) {
        case SSL_ERROR_ZERO_RETURN:
            return 0;
        case SSL_ERROR_WANT_READ:
        case SSL_ERROR_WANT_WRITE:
            errno = EAGAIN;
            return -1;
        case SSL_ERROR_SYSCALL:
            // The stored errno may be left over from an earlier wait; then, or with none, the peer
            // has simply gone away.
            errno = sock->error == 0 || IsTemporary(sock->error) ? ECONNRESET : sock->error;
            break;
        default:
            errno = EPROTO;
    }
    const int error = errno;
    // OpenSSL forbids SSL_shutdown after such an error, and this stage keeps SSL_Shutdown from
    // calling it.
    sock->stage = Stage::failed;
    errno = error;
    return -1;
}

// FALSE with errno while nothing may pass.
bool MayPass(const SSLSock* sock) {
    errno = ENOTCONN;
    return sock->stage == Stage::plain || sock->stage == Stage::encrypted;
}

}  // namespace

bool SSL_Init(const char* certificateFile, const char* keyFile, void*) {
    Freed<SSL_CTX> context;
    if (certificateFile != nullptr && keyFile != nullptr) {
        context.reset(NewContext(TLS_server_method()));
        // The chain goes in before the key, because OpenSSL then checks that the key belongs to
        // the certificate.
        if (context == nullptr ||
            SSL_CTX_use_certificate_chain_file(context.get(), certificateFile) != 1 ||
            SSL_CTX_use_PrivateKey_file(context.get(), keyFile, SSL_FILETYPE_PEM) != 1) {
            Warning("SSL: can't use the certificate '%s': %s\n", certificateFile, Reason());
            return false;
        }
    }
    // Swapped only after the new context has loaded, so a failure keeps the old one. Connections
    // under way hold their own reference to theirs.
    SSL_CTX_free(serverContext);
    serverContext = context.release();
    return true;
}

SSL_CTX* SSL_DefaultClientContext(void) {
    static SSL_CTX* const context = SSL_NewClientContext();
    return context;
}

SSL_CTX* SSL_NewClientContext(void) {
    SSL_CTX* context = NewContext(TLS_client_method());
    if (context != nullptr) {
        SSL_CTX_set_default_verify_paths(context);
    }
    return context;
}

void SSL_FreeContext(SSL_CTX* context) {
    SSL_CTX_free(context);
}

SSLSock* SSL_New(int descriptor, bool closeOnShutdown) {
    return descriptor < 0 ? nullptr
                          : new (std::nothrow)
                                SSLSock{.fd = descriptor, .closesFd = closeOnShutdown};
}

void SSL_SetCloseOnShutdownFlag(SSLSock* sock) {
    sock->closesFd = true;
}

// The goodbye has to go out before the descriptor is closed. Deleting the record then frees the
// SSL object and its BIO, neither of which touches the descriptor.
void SSL_Shutdown(SSLSock* sock) {
    if (sock->stage == Stage::encrypted) {
        ERR_clear_error();
        SSL_shutdown(sock->ssl.get());
    }
    if (sock->closesFd) {
        close(sock->fd);
    }
    delete sock;
}

int SSL_GetFd(const SSLSock* sock) {
    return sock->fd;
}

bool SSL_IsEncrypted(const SSLSock* sock) {
    return sock->stage == Stage::encrypted;
}

// An interrupted plain read is repeated here, while an interrupted encrypted one comes back as
// EAGAIN and is left to the caller.
int32_t SSL_Read(SSLSock* sock, void* buffer, int32_t length) {
    if (sock->stage == Stage::plain) {
        ssize_t received;
        do {
            received = recv(sock->fd, buffer, static_cast<size_t>(length), 0);
        } while (received == -1 && errno == EINTR);
        return static_cast<int32_t>(received);
    }
    if (!MayPass(sock)) {
        return -1;
    }
    ERR_clear_error();
    return Translate(sock, SSL_read(sock->ssl.get(), buffer, length));
}

int32_t SSL_Write(SSLSock* sock, const void* data, int32_t length) {
    if (sock->stage == Stage::plain) {
        ssize_t sent;
        do {
            sent = send(sock->fd, data, static_cast<size_t>(length), MSG_NOSIGNAL);
        } while (sent == -1 && errno == EINTR);
        return static_cast<int32_t>(sent);
    }
    if (!MayPass(sock)) {
        return -1;
    }
    ERR_clear_error();
    return Translate(sock, SSL_write(sock->ssl.get(), data, length));
}

// Pending bytes have already left the kernel and been decrypted, so poll doesn't see them. Plain
// bytes wait in the kernel, hence 0.
int32_t SSL_Pending(const SSLSock* sock) {
    return sock->stage == Stage::encrypted ? SSL_pending(sock->ssl.get()) : 0;
}

int32_t SSL_RecvDataAndFd(SSLSock* sock, void* buffer, int32_t length, int* descriptor) {
    *descriptor = -1;
    if (sock->stage != Stage::plain) {
        return SSL_Read(sock, buffer, length);
    }
    iovec data = {buffer, static_cast<size_t>(length)};
    alignas(cmsghdr) char control[CMSG_SPACE(16 * sizeof(int))];
    msghdr message = {.msg_iov = &data,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof control};
    ssize_t received;
    do {
        received = recvmsg(sock->fd, &message, MSG_CMSG_CLOEXEC);
    } while (received == -1 && errno == EINTR);
    if (received <= 0) {
        return static_cast<int32_t>(received);
    }
    for (cmsghdr* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
        if (part->cmsg_level != SOL_SOCKET || part->cmsg_type != SCM_RIGHTS) {
            continue;
        }
        // cmsg_len includes the header: on 64-bit Linux two descriptors give 24, less 16 for the
        // header is 8, and 8 / 4 = 2.
        const size_t count = (part->cmsg_len - CMSG_LEN(0)) / sizeof(int);
        for (size_t i = 0; i < count; i++) {
            int passed;
            memcpy(&passed, CMSG_DATA(part) + i * sizeof passed, sizeof passed);
            if (*descriptor == -1) {
                *descriptor = passed;
            } else {
                close(passed);  // one was asked for
            }
        }
    }
    return static_cast<int32_t>(received);
}

bool SSL_Connect(SSLSock* sock, const char* hostName) {
    sock->verify = nullptr;
    sock->verifies = false;
    return StartConnect(sock, hostName, nullptr) && FinishHandshake(sock);
}

// A refusal fails the record, so later reads and writes fail too. Without a name in the
// parameters, hostName must not be NULL.
bool SSL_CheckCert(SSLSock* sock, const char* hostName, bool) {
    if (sock->stage == Stage::encrypted && !CheckCertificate(sock, hostName)) {
        sock->stage = Stage::failed;
    }
    return sock->stage == Stage::encrypted;
}

bool SSL_SetupConnectAndVerifyWithContext(SSLSock* sock, TlsVerifyParams* verify,
                                          const char* hostName, SSL_CTX* context) {
    // Both are set first, because StartConnect takes the trusted certificates from verify and
    // reports its failures there.
    sock->verify = verify;
    sock->verifies = true;
    return StartConnect(sock, hostName, context);
}

bool SSL_ConnectAndVerifyWithContext(SSLSock* sock, TlsVerifyParams* verify, const char* hostName,
                                     SSL_CTX* context) {
    return SSL_SetupConnectAndVerifyWithContext(sock, verify, hostName, context) &&
           FinishHandshake(sock);
}

int32_t SSL_TryCompleteConnect(SSLSock* sock) {
    return Step(sock);
}

// With neither a context nor a server certificate, StartHandshake fails and the record is used up.
// A server's verifies stays false, so Step checks nothing.
bool SSL_SetupAcceptWithContext(SSLSock* sock, SSL_CTX* context) {
    if (!StartHandshake(sock, context == nullptr ? serverContext : context)) {
        return false;
    }
    SSL_set_accept_state(sock->ssl.get());
    return true;
}

bool SSL_AcceptWithContext(SSLSock* sock, SSL_CTX* context) {
    return SSL_SetupAcceptWithContext(sock, context) && FinishHandshake(sock);
}

bool SSL_Accept(SSLSock* sock) {
    return SSL_AcceptWithContext(sock, nullptr);
}

int32_t SSL_TryCompleteAccept(SSLSock* sock) {
    return Step(sock);
}

// Needs the SSL object that setting up a handshake makes, and tells something useful only after a
// step that gave 0.
bool SSL_WantRead(const SSLSock* sock) {
    return SSL_want_write(sock->ssl.get()) == 0;
}
