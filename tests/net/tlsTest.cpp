// TLS between two sockets: whom a client trusts, and what a server takes from strangers.
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "net/asyncSocket.h"
#include "platform/ssl.h"
#include "pollThread.h"
#include "support/logCapture.h"
#include "support/tlsIdentity.h"

namespace {

void Ignore(AsyncSocketError, AsyncSocket*, void*) {}

class TlsTest : public testing::Test {
protected:
    TlsTest() {
        EXPECT_TRUE(SSL_Init(identity.certificate().c_str(), identity.key().c_str(), nullptr));
    }
    ~TlsTest() override {
        SSL_Init(nullptr, nullptr, nullptr);
    }

    const TlsIdentity identity;
    const LogCapture log;
};

struct Case {
    const char* name;
    const char* hostName;
    bool isTrusted;
    const char* thumbprint;  // "" for the right one
    uint32_t reason;         // 0 for a refusal
};

TEST_F(TlsTest, AClientKnowsTheServer) {
    const std::string certificate = identity.certificateText();
    const char* const trusted[] = {certificate.c_str()};
    const char* const broken[] = {"no certificate"};
    std::string thumbprint;
    const Case cases[] = {
        {"trusted", "localhost", true, nullptr, TLS_VERIFY_CERTIFICATE},
        {"trusted address", "127.0.0.1", true, nullptr, TLS_VERIFY_CERTIFICATE},
        {"another host", "example.org", true, nullptr, 0},
        {"no name", "", true, nullptr, 0},
        {"untrusted", "localhost", false, nullptr, 0},
        {"known by its thumbprint", "example.org", false, "", TLS_VERIFY_THUMBPRINT},
        {"known twice", "localhost", true, "", TLS_VERIFY_THUMBPRINT | TLS_VERIFY_CERTIFICATE},
        {"another thumbprint", "localhost", true, "00:11", 0},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        SSLSock* server = SSL_New(ends[0], true);
        SSLSock* client = SSL_New(ends[1], true);
        std::thread serving([server] { EXPECT_TRUE(SSL_Accept(server)); });
        TlsVerifyParams verify = {.trustedCAs = trusted, .trustedCACount = each.isTrusted};
        strcpy(verify.hostName, each.hostName);
        if (each.thumbprint != nullptr) {
            strcpy(verify.expectedThumbprint,
                   *each.thumbprint == '\0' ? thumbprint.c_str() : each.thumbprint);
        }
        const bool isKnown =
            SSL_ConnectAndVerifyWithContext(client, &verify, each.hostName, nullptr);
        serving.join();
        EXPECT_EQ(isKnown, each.reason != 0);
        EXPECT_EQ(verify.errorText[0] == '\0',
                  (verify.reason & TLS_VERIFY_CERTIFICATE) != 0 && each.reason != 0);
        EXPECT_TRUE(verify.isSelfSigned);
        thumbprint = verify.actualThumbprint;
        char byte = 'a';
        // After a refusal nothing passes, plain or not.
        EXPECT_EQ(SSL_Write(client, &byte, 1), isKnown ? 1 : -1);
        if (isKnown) {
            EXPECT_EQ(verify.reason, each.reason);
            EXPECT_EQ(SSL_Read(server, &byte, 1), 1);
        }
        SSL_Shutdown(client);
        SSL_Shutdown(server);
    }
    SSLSock* client = SSL_New(dup(0), true);
    TlsVerifyParams verify = {.trustedCAs = broken, .trustedCACount = 1};
    EXPECT_FALSE(SSL_SetupConnectAndVerifyWithContext(client, &verify, "localhost", nullptr));
    SSL_Shutdown(client);
}

TEST_F(TlsTest, AStreamThatIsCutIsNoEnd) {
    for (const bool isCut : {false, true}) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        SSLSock* server = SSL_New(ends[0], false);
        SSLSock* client = SSL_New(ends[1], true);
        std::thread serving([server] { EXPECT_TRUE(SSL_Accept(server)); });
        EXPECT_TRUE(SSL_Connect(client, "localhost"));
        serving.join();
        EXPECT_EQ(SSL_Write(server, "abc", 3), 3);
        if (isCut) {
            shutdown(ends[0], SHUT_RDWR);
        }
        SSL_Shutdown(server);
        close(ends[0]);
        char buffer[8];
        EXPECT_EQ(SSL_Read(client, buffer, 8), 3);
        EXPECT_EQ(SSL_Read(client, buffer, 8), isCut ? -1 : 0);
        EXPECT_FALSE(SSL_CheckCert(client, "localhost", true));  // nobody vouches for it
        SSL_Shutdown(client);
    }
}

// A client's first message, as it is and damaged in many ways.
TEST_F(TlsTest, AServerSurvivesDamagedHellos) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    SSLSock* client = SSL_New(ends[1], true);
    EXPECT_TRUE(SSL_SetupConnectAndVerifyWithContext(client, nullptr, "localhost", nullptr));
    EXPECT_EQ(SSL_TryCompleteConnect(client), 0);
    EXPECT_TRUE(SSL_WantRead(client));
    std::string hello(2000, '\0');
    hello.resize(static_cast<size_t>(read(ends[0], hello.data(), hello.size())));
    SSL_Shutdown(client);
    close(ends[0]);

    const PollThread poll;
    const AsyncSocketPollParams params = poll.params();
    std::minstd_rand random(5);
    int refused = 0;
    for (int i = 0; i < 300; i++) {
        std::string text = hello;
        for (uint32_t damage = random() % 4; damage > 0; damage--) {
            text[random() % text.size()] = static_cast<char>(random());
        }
        text.resize(i % 3 == 0 ? random() % (text.size() + 1) : text.size());
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        EXPECT_EQ(write(ends[1], text.data(), text.size()), static_cast<ssize_t>(text.size()));
        AsyncSocket* server = AsyncSocket_AttachToFd(ends[0], &params, nullptr);
        AsyncSocket_SetErrorFn(server, Ignore, nullptr);
        AsyncSocket_StartSslAccept(
            server, nullptr,
            [](bool done, AsyncSocket*, void* count) {
                EXPECT_FALSE(done);
                ++*static_cast<int*>(count);
            },
            &refused);
        AsyncSocket_Close(server);
        close(ends[1]);
    }
    EXPECT_GT(refused, 50);
}

}  // namespace
