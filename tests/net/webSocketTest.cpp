// WebSockets against each other, against peers written elsewhere, and against bytes that no sound
// peer sends.
#include "net/webSocket.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "net/webSocketInt.h"
#include "pollThread.h"
#include "support/logCapture.h"
#include "support/scriptedServer.h"
#include "support/tlsIdentity.h"

using namespace std::string_literals;

namespace {

// One end of a WebSocket, as an owner uses it.
struct End {
    AsyncSocket* socket = nullptr;
    bool echoes = false;
    std::string received;
    int32_t error = -1;
    std::vector<char> buffer = std::vector<char>(5000);

    static void Connected(AsyncSocket* socket, void* data) {
        auto* end = static_cast<End*>(data);
        end->socket = socket;
        AsyncSocket_SetErrorFn(socket, Failed, end);
        end->Receive();
    }
    static void Failed(AsyncSocketError error, AsyncSocket*, void* data) {
        auto* end = static_cast<End*>(data);
        end->error = error;
    }
    void Receive() {
        EXPECT_EQ(AsyncSocket_RecvPartial(socket, buffer.data(),
                                          static_cast<int32_t>(buffer.size()), Received, this),
                  ASYNCSOCKET_SUCCESS);
    }
    static void Received(void* data, int32_t length, AsyncSocket*, void* clientData) {
        auto* end = static_cast<End*>(clientData);
        const std::string text(static_cast<char*>(data), static_cast<size_t>(length));
        end->received += text;
        if (end->echoes) {
            end->Send(text);
        }
    }
    void Send(const std::string& text) {
        auto* copy = new std::string(text);
        const auto sent = [](const void*, int32_t length, AsyncSocket*, void* data) {
            const std::unique_ptr<std::string> owned(static_cast<std::string*>(data));
            EXPECT_TRUE(length == 0 || static_cast<size_t>(length) == owned->size());
        };
        EXPECT_EQ(
            AsyncSocket_Send(socket, copy->data(), static_cast<int32_t>(copy->size()), sent, copy),
            ASYNCSOCKET_SUCCESS);
    }
    void Close() {
        if (socket != nullptr) {
            AsyncSocket_Close(std::exchange(socket, nullptr));
        }
    }
};

class WebSocketTest : public testing::Test {
protected:
    WebSocketTest() {
        unsetenv("ZANDOR_HTTPSPROXY");
        const MXUserRecGuard locked(mPoll.lock());
        mListener = Listen(false, nullptr);
    }
    ~WebSocketTest() override {
        {
            const MXUserRecGuard locked(mPoll.lock());
            mClient.Close();
            mServer.Close();
        }
        // Once this is answered, the poll loop has also seen that earlier clients are gone.
        const int last = ScriptedServer::Connect(port());
        ScriptedServer::Say(last, "GET / HTTP/1.1\r\n\r\n");
        ReadAll(last);
        const MXUserRecGuard locked(mPoll.lock());
        AsyncSocket_Close(mListener);
    }
    AsyncSocket* Listen(bool useTls, SSL_CTX* context) {
        int32_t error = -1;
        const AsyncSocketPollParams params = mPoll.params();
        AsyncSocket* listener = AsyncSocket_ListenWebSocket(
            "127.0.0.1", 0, useTls, nullptr, End::Connected, &mServer, &params, context, &error);
        EXPECT_EQ(error, 0);
        return listener;
    }
    int port() {
        return AsyncSocket_GetPort(mListener);
    }
    std::string url(int port) {
        return "ws://127.0.0.1:" + std::to_string(port) + "/path?a=b";
    }
    void Connect(const std::string& url, const char* proxy = nullptr,
                 const TlsVerifyParams* verify = nullptr) {
        const MXUserRecGuard locked(mPoll.lock());
        const AsyncSocketPollParams params = mPoll.params();
        int32_t error = -1;
        mClient.error = -1;
        mClient.socket = AsyncSocket_ConnectWebSocket(url.c_str(), verify, proxy, nullptr, nullptr,
                                                      End::Connected, &mClient, 0, &params, &error);
        ASSERT_NE(mClient.socket, nullptr) << error;
        AsyncSocket_SetErrorFn(mClient.socket, End::Failed, &mClient);
    }
    // A client made of bytes.
    int ConnectRaw() {
        const int socket = ScriptedServer::Connect(port());
        ScriptedServer::Say(socket, Request("GET /x?y HTTP/1.1"));
        EXPECT_TRUE(ScriptedServer::ReadHead(socket).starts_with("HTTP/1.1 101 "));
        return socket;
    }
    static std::string Request(const std::string& line, const std::string& version = "13") {
        return line +
               "\r\nX-Forwarded-Host: no\r\nHost: h\r\nUpgrade: WebSocket\r\nConnection: "
               "Upgrade\r\n"
               "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Protocol: a, "
               "binary\r\n"
               "Sec-WebSocket-Version: " +
               version + "\r\n\r\n";
    }
    static std::string ReadAll(int socket) {
        std::string all;
        char buffer[1000];
        pollfd polled = {socket, POLLIN, 0};
        for (ssize_t got;
             poll(&polled, 1, 10000) > 0 && (got = recv(socket, buffer, sizeof buffer, 0)) > 0;) {
            all.append(buffer, static_cast<size_t>(got));
        }
        close(socket);
        return all;
    }

    PollThread mPoll;
    End mServer;
    End mClient;
    AsyncSocket* mListener;
};

void ExchangeAndClose(const PollThread& poll, End& client, End& server) {
    std::mt19937 random(4);
    std::string all;
    ASSERT_TRUE(poll.WaitFor([&] {
        return server.socket != nullptr &&
               AsyncSocket_GetState(client.socket) == AsyncSocketConnected;
    }));
    {
        const MXUserRecGuard locked(poll.lock());
        server.echoes = true;
        for (const size_t size : {1, 125, 126, 65535, 65536, 300000, 3, 16384}) {
            std::string text(size, '\0');
            for (char& byte : text) {
                byte = static_cast<char>(random());
            }
            client.Send(text);
            all += text;
        }
    }
    EXPECT_TRUE(poll.WaitFor([&] { return client.received.size() == all.size(); }));
    EXPECT_TRUE(client.received == all);
    {
        const MXUserRecGuard locked(poll.lock());
        EXPECT_STREQ(AsyncSocket_GetWebSocketProtocol(client.socket), "binary");
        client.Close();
    }
    EXPECT_TRUE(poll.WaitFor([&] { return server.error != -1; }));
    const MXUserRecGuard locked(poll.lock());
    EXPECT_EQ(server.error, ASYNCSOCKET_REMOTE_DISCONNECT);
    EXPECT_EQ(AsyncSocket_GetWebSocketCloseStatus(server.socket), 1000);
}

TEST_F(WebSocketTest, CarriesBytesBothWaysAndSaysGoodbye) {
    Connect(url(port()));
    ExchangeAndClose(mPoll, mClient, mServer);
    const MXUserRecGuard locked(mPoll.lock());
    EXPECT_STREQ(AsyncSocket_GetWebSocketURI(mServer.socket), "/path?a=b");
    EXPECT_EQ(AsyncSocket_WebSocketGetNumAccepted(mListener), 1U);
}

TEST_F(WebSocketTest, UsesTlsAndLetsNoSilentClientHoldUpOthers) {
    const TlsIdentity identity;
    ASSERT_TRUE(SSL_Init(identity.certificate().c_str(), identity.key().c_str(), nullptr));
    AsyncSocket* listener;
    {
        const MXUserRecGuard locked(mPoll.lock());
        listener = Listen(true, nullptr);
    }
    const int silent = ScriptedServer::Connect(AsyncSocket_GetPort(listener));
    const std::string text = identity.certificateText();
    const char* trusted = text.c_str();
    TlsVerifyParams verify = {.hostName = "localhost"};
    verify.trustedCAs = &trusted;
    verify.trustedCACount = 1;
    const std::string secure = "wss://localhost:" + std::to_string(AsyncSocket_GetPort(listener));
    Connect(secure, nullptr, &verify);
    ExchangeAndClose(mPoll, mClient, mServer);

    Connect(secure);  // trusts nobody it doesn't know
    EXPECT_TRUE(mPoll.WaitFor([&] { return mClient.error != -1; }));
    EXPECT_EQ(mClient.error, ASYNCSOCKET_CONNECT_SSL);
    const MXUserRecGuard locked(mPoll.lock());
    AsyncSocket_Close(listener);
    close(silent);
}

TEST_F(WebSocketTest, TalksToClientsWrittenElsewhere) {
    mServer.echoes = true;
    const std::string command = R"(/usr/bin/python3 -c '
import asyncio, os, websockets
async def main():
    async with websockets.connect("ws://127.0.0.1:)" +
                                std::to_string(port()) +
                                R"(/", subprotocols=["binary"], ping_interval=None,
                                  close_timeout=0.1) as ws:
        for size in (1, 126, 70000, 200000):
            data = os.urandom(size)
            await ws.send(data)
            back = b""
            while len(back) < size:
                back += await ws.recv()
            assert back == data
        await ws.close(1001)
asyncio.run(main())
')";
    EXPECT_EQ(system(command.c_str()), 0);
    EXPECT_TRUE(mPoll.WaitFor([&] { return mServer.error != -1; }));
    const MXUserRecGuard locked(mPoll.lock());
    EXPECT_EQ(AsyncSocket_GetWebSocketCloseStatus(mServer.socket), 1001);
}

TEST_F(WebSocketTest, TalksToServersWrittenElsewhere) {
    FILE* server = popen(R"(exec /usr/bin/python3 -u -c '
import asyncio, websockets
done = None
async def echo(ws):
    await ws.send(b"hello")
    async for message in ws:
        await ws.send(message)
    print(ws.close_code)
    done.set_result(0)
async def main():
    global done
    done = asyncio.get_running_loop().create_future()
    async with websockets.serve(echo, "127.0.0.1", 0, subprotocols=["binary"],
                                ping_interval=None) as server:
        print(server.sockets[0].getsockname()[1])
        await done
asyncio.run(main())
')",
                         "r");
    int port = 0;
    ASSERT_EQ(fscanf(server, "%d", &port), 1);
    Connect(url(port));
    ASSERT_TRUE(mPoll.WaitFor([&] { return mClient.received == "hello"; }));
    const std::string text(100000, 'x');
    {
        const MXUserRecGuard locked(mPoll.lock());
        mClient.Send(text);
    }
    EXPECT_TRUE(mPoll.WaitFor([&] { return mClient.received == "hello" + text; }));
    {
        const MXUserRecGuard locked(mPoll.lock());
        mClient.Close();
    }
    int status = 0;
    EXPECT_EQ(fscanf(server, "%d", &status), 1);
    EXPECT_EQ(status, 1000);
    EXPECT_EQ(pclose(server), 0);
}

// Its client reads late, while others send, too.
TEST_F(WebSocketTest, AFrameThatTakesTooLongStaysInOnePiece) {
    const int socket = ConnectRaw();
    ASSERT_TRUE(mPoll.WaitFor([&] { return mServer.socket != nullptr; }));
    const std::string block(5000000, 'x');
    std::thread other([this] {
        usleep(20000);
        const MXUserRecGuard locked(mPoll.lock());
        mServer.Send("behind");
    });
    int32_t sent = 0;
    EXPECT_EQ(AsyncSocket_SendBlocking(mServer.socket, block.data(), 5000000, &sent, 100),
              ASYNCSOCKET_SUCCESS);
    EXPECT_EQ(sent, 5000010);
    other.join();
    std::string received(5000018, '\0');
    EXPECT_EQ(recv(socket, received.data(), received.size(), MSG_WAITALL), 5000018);
    EXPECT_TRUE(received == "\x82\x7F\0\0\0\0\0\x4C\x4B\x40"s + block + "\x82\6behind"s);
    close(socket);
}

TEST_F(WebSocketTest, JudgesFrames) {
    const struct {
        std::string frames;
        std::string data;
        int32_t error;
        int status;
        std::string reply;
    } cases[] = {
        {"\x82\x83\1\2\3\4`af\x8a\x81\0\0\0\0d\0\x80\0\0\0\0\x88\x82\0\0\0\0\3\xE9"s, "aced", 4,
         1001, "\x88\2\3\xE9"s},
        {"\x88\x80\0\0\0\0"s, "", 4, 1005, "\x88\2\3\xE8"s},
        {"\x88\x02\3\xEE"s, "", 4, 1006, "\x88\2\3\xEA"s},  // not masked, as some do
        {"\x88\x85\0\0\0\0\3\xE8"s + "why", "", 4, 1000, "\x88\2\3\xE8"s},
        {"\x82\3abc"s, "", 5, 0, ""},
        {"\x89\x80\0\0\0\0"s, "", 5, 0, ""},
        {"\x81\x81\0\0\0\0a"s, "", 5, 0, ""},
        {"\x88\xFE\0\x7E\0\0\0\0"s, "", 5, 0, ""},
    };
    for (const auto& each : cases) {
        for (const bool inPieces : {false, true}) {
            {
                const MXUserRecGuard locked(mPoll.lock());
                mServer.Close();
                mServer.received.clear();
                mServer.error = -1;
            }
            const int socket = ConnectRaw();
            for (size_t i = 0; i < each.frames.size(); i += inPieces ? 1 : each.frames.size()) {
                ScriptedServer::Say(socket,
                                    each.frames.substr(i, inPieces ? 1 : each.frames.size()));
                usleep(inPieces ? 300 : 0);
            }
            ASSERT_TRUE(mPoll.WaitFor([&] { return mServer.error != -1; }));
            {
                const MXUserRecGuard locked(mPoll.lock());
                EXPECT_EQ(mServer.received, each.data);
                EXPECT_EQ(mServer.error, each.error);
                EXPECT_EQ(AsyncSocket_GetWebSocketCloseStatus(mServer.socket), each.status);
                mServer.Close();
            }
            const std::string reply = ReadAll(socket);
            EXPECT_EQ(reply, each.reply.empty() ? "\x88\2\3\xE8"s : each.reply);
        }
    }
}

// Damaged frames in pieces: at worst the owner hears of an error.
TEST_F(WebSocketTest, SurvivesAnyFrames) {
    const LogCapture log;
    std::mt19937 random(8);
    const std::string frames = "\x82\x83\1\2\3\4abc\x82\xFE\0\x80\5\6\7\x08"s +
                               std::string(128, 'x') + "\x80\x81\0\0\0\0y\x88\x82\0\0\0\0\3\xE8"s;
    for (int i = 0; i < 300; i++) {
        std::string damaged = frames;
        for (unsigned changes = random() % 4; changes != 0; changes--) {
            damaged[random() % damaged.size()] = static_cast<char>(random());
        }
        const int socket = ConnectRaw();
        for (size_t at = 0; at < damaged.size();) {
            const size_t size = 1 + random() % 100;
            ScriptedServer::Say(socket, damaged.substr(at, size));
            at += size;
        }
        shutdown(socket, SHUT_WR);
        ASSERT_TRUE(mPoll.WaitFor([&] { return mServer.error != -1; }));
        {
            const MXUserRecGuard locked(mPoll.lock());
            mServer.Close();
            mServer.error = -1;
        }
        close(socket);
    }
}

TEST_F(WebSocketTest, LetsOwnersDecideAboutClients) {
    struct Decision {
        int32_t refusal = 0;
        bool closes = false;
        AsyncSocket* delayed = nullptr;
    };
    static Decision decision;
    const auto decide = [](AsyncSocket* socket, void*, const char* request, char** headers) {
        EXPECT_NE(strstr(request, "GET /x?y"), nullptr);
        EXPECT_EQ(AsyncSocket_SetWebSocketCookie(socket, nullptr, "/", "id"), ASYNCSOCKET_SUCCESS);
        *headers = strdup("X-Extra: 1\r\n");
        if (decision.closes) {
            AsyncSocket_Close(socket);
        } else if (decision.refusal == 0) {
            AsyncSocket_SetDelayWebSocketUpgradeResponse(socket, true);
            decision.delayed = socket;
        }
        return decision.refusal;
    };
    const AsyncSocketPollParams params = mPoll.params();
    AsyncSocket* listener;
    {
        const MXUserRecGuard locked(mPoll.lock());
        listener = AsyncSocket_RegisterListenWebSocket(
            AsyncSocket_PrepareListenWebSocket(false, nullptr, End::Connected, &mServer, &params,
                                               nullptr, decide, nullptr, nullptr),
            "127.0.0.1", 0, &params, nullptr);
    }
    for (const Decision& each : {Decision{5, false}, Decision{0, true}, Decision{0, false}}) {
        {
            const MXUserRecGuard locked(mPoll.lock());
            decision = each;
        }
        const int socket = ScriptedServer::Connect(AsyncSocket_GetPort(listener));
        ScriptedServer::Say(socket, Request("GET /x?y HTTP/1.1"));
        if (each.refusal != 0 || each.closes) {
            EXPECT_EQ(ReadAll(socket), "");
            continue;
        }
        ASSERT_TRUE(mPoll.WaitFor([] { return decision.delayed != nullptr; }));
        EXPECT_EQ(mServer.socket, nullptr);
        AsyncSocket_WebSocketServerSendUpgradeResponse(decision.delayed, "X-Late: 1\r\n");
        EXPECT_EQ(ScriptedServer::ReadHead(socket),
                  "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                  "Connection: Upgrade\r\nSet-Cookie: session=id; Path=/; HttpOnly; Secure\r\n"
                  "X-Late: 1\r\nSec-WebSocket-Protocol: binary\r\n"
                  "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n");
        EXPECT_TRUE(mPoll.WaitFor([&] { return mServer.socket != nullptr; }));
        close(socket);
    }
    const MXUserRecGuard locked(mPoll.lock());
    AsyncSocket_Close(listener);
}

TEST_F(WebSocketTest, HoldsPeersBackWhileItsOwnerIsBusy) {
    const int socket = ConnectRaw();
    ASSERT_TRUE(mPoll.WaitFor([&] { return mServer.socket != nullptr; }));
    {
        const MXUserRecGuard locked(mPoll.lock());
        AsyncSocket_CancelRecvEx(mServer.socket, nullptr, nullptr, nullptr, true);
    }
    const std::string frame = "\x82\xFE\x10\0\0\0\0\0"s + std::string(4096, 'x');
    std::thread sender([&] {
        for (int i = 0; i < 2000; i++) {
            ScriptedServer::Say(socket, frame);
        }
        ScriptedServer::Say(socket, "\x88\x80\0\0\0\0"s);
    });
    usleep(20000);
    EXPECT_EQ(mServer.received, "");
    {
        const MXUserRecGuard locked(mPoll.lock());
        mServer.Receive();
    }
    EXPECT_TRUE(mPoll.WaitFor([&] { return mServer.error == 4; }));
    EXPECT_EQ(mServer.received.size(), 2000U * 4096);
    sender.join();
    close(socket);
}

TEST_F(WebSocketTest, AnswersRequests) {
    const struct {
        std::string request;
        std::string answer;  // the beginning; empty when the connection just ends
    } cases[] = {
        {"POST / HTTP/1.1\r\n\r\n", "HTTP/1.1 403 Forbidden\r\n"},
        {"GET / HTTP/1.1\r\n\r\n", "HTTP/1.1 404 Not Found\r\n"},
        {"GET /a/certAccept.html?numPages=1 HTTP/1.1\r\n\r\n", "HTTP/1.1 200 OK\r\n"},
        {"GET /" + std::string(9000, 'x'), "HTTP/1.1 413 "},
        {"?\r\n\r\n", ""},
        {Request("GET / HTTP/1.1", "7"), ""},
        {"GET / HTTP/1.1\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
         "Sec-WebSocket-Protocol: binary\r\n\r\n",
         ""},
    };
    for (const auto& each : cases) {
        const int socket = ScriptedServer::Connect(port());
        ScriptedServer::Say(socket, each.request);
        const std::string answer = ReadAll(socket);
        EXPECT_TRUE(each.answer.empty() ? answer.empty() : answer.starts_with(each.answer))
            << each.request.substr(0, 99) << "\n"
            << answer;
    }
    EXPECT_EQ(mServer.socket, nullptr);
}

TEST_F(WebSocketTest, RefusesAnswersThatDontProveTheServer) {
    const std::string upgrade =
        "HTTP/1.1 101 Go\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
        "Sec-WebSocket-Protocol: ";
    const struct {
        std::string answer;
        int32_t error;
        int status;
    } cases[] = {
        {"HTTP/1.1 404 No\r\n\r\n", ASYNCSOCKET_WEBSOCKET_NOT_FOUND, 404},
        {"HTTP/1.1 429 No\r\n\r\n", ASYNCSOCKET_WEBSOCKET_TOO_MANY, 429},
        {"HTTP/1.1 503 No\r\n\r\n", ASYNCSOCKET_CONNECT, 503},
        {upgrade + "binary\r\nSec-WebSocket-Accept: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n",
         ASYNCSOCKET_CONNECT, 101},
        {upgrade + "other\r\nSec-WebSocket-Accept: KEY\r\n\r\n", ASYNCSOCKET_CONNECT, 101},
        {std::string(9000, 'x'), ASYNCSOCKET_INVALID, 0},
        {"", ASYNCSOCKET_REMOTE_DISCONNECT, 0},
        // A good one, with a frame right behind.
        {upgrade + "binary\r\nSec-WebSocket-Accept: KEY\r\n\r\n\x82\2hi", -1, 0},
    };
    for (const auto& each : cases) {
        ScriptedServer server([&each](int socket, int) {
            const std::string head = ScriptedServer::ReadHead(socket);
            std::string answer = each.answer;
            const Owned<char> key(
                AsyncSocket_WebSocketGetHttpHeader(head.c_str(), "Sec-WebSocket-Key:"));
            if (const size_t place = answer.find("KEY"); place != answer.npos) {
                answer.replace(place, 3, WebSocketAcceptValue(key.get()));
            }
            ScriptedServer::Say(socket, answer);
            if (!answer.empty()) {
                ScriptedServer::ReadHead(socket);  // until the client goes
            }
        });
        Connect(url(server.port()));
        EXPECT_TRUE(mPoll.WaitFor(
            [&] { return each.error == -1 ? mClient.received == "hi" : mClient.error != -1; }));
        const MXUserRecGuard locked(mPoll.lock());
        EXPECT_EQ(mClient.error, each.error) << each.answer.substr(0, 99);
        EXPECT_EQ(AsyncSocket_GetWebSocketError(mClient.socket), each.status);
        mClient.Close();
    }
}

TEST_F(WebSocketTest, GoesThroughProxiesWithALogin) {
    std::vector<std::string> heads;
    ScriptedServer proxy([&](int socket, int number) {
        const auto keep = [&](const std::string& head) {
            const MXUserRecGuard locked(mPoll.lock());
            heads.push_back(head);
        };
        keep(ScriptedServer::ReadHead(socket));
        ScriptedServer::Say(
            socket, number == 0 ? "HTTP/1.1 407 Who?\r\n\r\n" : "HTTP/1.1 200 Connected\r\n\r\n");
        if (number != 0) {
            keep(ScriptedServer::ReadHead(socket));
        }
    });
    LogCapture log;
    Connect("ws://nowhere.invalid:81/x", proxy.url("").c_str());
    EXPECT_TRUE(mPoll.WaitFor([&] { return mClient.error != -1; }));
    EXPECT_EQ(mClient.error, ASYNCSOCKET_PROXY_NEEDS_AUTHENTICATION);
    {
        const MXUserRecGuard locked(mPoll.lock());
        mClient.Close();
    }
    const std::string login = "http://user:pa%3Ass@127.0.0.1:" + std::to_string(proxy.port());
    Connect("ws://nowhere.invalid:81/x", login.c_str());
    EXPECT_TRUE(mPoll.WaitFor([&] { return mClient.error != -1; }));
    const MXUserRecGuard locked(mPoll.lock());
    ASSERT_EQ(heads.size(), 3U);
    EXPECT_EQ(heads[1],
              "CONNECT nowhere.invalid:81 HTTP/1.1\r\nHost: nowhere.invalid:81\r\n"
              "Proxy-Authorization: Basic dXNlcjpwYTpzcw==\r\n\r\n");
    EXPECT_TRUE(heads[2].starts_with("GET /x HTTP/1.1\r\n"));
    EXPECT_FALSE(log.has("pa:ss") || log.has("pa%3Ass") || log.has("dXNlc"));
}

// Clients that ask for another protocol go to somebody else, before TLS has begun.
TEST_F(WebSocketTest, HandsConnectionsOnByTheirProtocol) {
    const TlsIdentity identity;
    ASSERT_TRUE(SSL_Init(identity.certificate().c_str(), identity.key().c_str(), nullptr));
    struct Handed {
        int count = 0;
        std::string name;
    };
    static Handed handed;
    handed = {};
    const auto take = [](AsyncSocket*, void*, const uint8_t* hello, uint32_t length,
                         uint32_t offset) {
        EXPECT_LE(offset, length);
        handed.count++;
        handed.name.assign(reinterpret_cast<const char*>(hello) + offset - 5, 5);
        return 0;
    };
    AsyncSocket* listener;
    const AsyncSocketPollParams params = mPoll.params();
    {
        const MXUserRecGuard locked(mPoll.lock());
        EXPECT_EQ(AsyncSocket_PrepareListenWebSocket(true, nullptr, End::Connected, &mServer,
                                                     &params, nullptr, nullptr, take, "\2abc"),
                  nullptr);
        listener = AsyncSocket_PrepareListenWebSocket(true, nullptr, End::Connected, &mServer,
                                                      &params, nullptr, nullptr, take, "\5oth");
        listener = AsyncSocket_RegisterListenWebSocket(listener, "127.0.0.1", 0, &params, nullptr);
        ASSERT_NE(listener, nullptr);
    }
    const std::string client = "timeout 5 openssl s_client -connect 127.0.0.1:" +
                               std::to_string(AsyncSocket_GetPort(listener)) + " -alpn ";
    const std::string end = " </dev/null >/dev/null 2>&1";
    EXPECT_NE(system((client + "http/1.1,other" + end).c_str()), 0);
    EXPECT_TRUE(mPoll.WaitFor([] { return handed.count == 1; }));
    EXPECT_EQ(handed.name, "other");
    EXPECT_EQ(system((client + "http/1.1" + end).c_str()), 0);  // served here
    EXPECT_EQ(handed.count, 1);

    // A record that comes in two pieces, and then no sound one.
    const int socket = ScriptedServer::Connect(AsyncSocket_GetPort(listener));
    ScriptedServer::Say(socket, "\x16\3\1\0\x08\1"s);
    usleep(50000);
    ScriptedServer::Say(socket, "\0\0\4xxxx"s);
    ReadAll(socket);
    const MXUserRecGuard locked(mPoll.lock());
    AsyncSocket_Close(listener);
}

TEST(WebSocketHelloTest, ReadsNoFurtherThanTheRecord) {
    const LogCapture log;
    // Type and length, version, random, then an empty session id, a cipher, a compression and ALPN.
    std::string hello = "\x16\3\1\0?\1\0\0?\3\3"s + std::string(32, 'r') +
                        "\0\0\2\x13\1\1\0\0\x0C\0\x10\0\x08\0\6\5other"s;
    const auto find = [](const std::string& bytes) {
        const std::vector<uint8_t> exact(bytes.begin(), bytes.end());
        return WebSocketFindAlpn(exact.data(), static_cast<uint32_t>(exact.size()), "\5oth");
    };
    hello[4] = static_cast<char>(hello.size() - 5);
    hello[8] = static_cast<char>(hello.size() - 9);
    ASSERT_EQ(find(hello), hello.size());
    std::mt19937 random(2);
    for (int i = 0; i < 30000; i++) {
        std::string damaged = hello;
        for (unsigned changes = 1 + random() % 3; changes != 0; changes--) {
            damaged[random() % damaged.size()] =
                static_cast<char>(random() % 4 ? random() % 60 : 255);
        }
        damaged.resize(random() % 3 ? damaged.size() : random() % damaged.size());
        if (damaged.size() >= 9) {
            damaged[8] = static_cast<char>(damaged.size() - 9);
        }
        EXPECT_LE(find(damaged), damaged.size());
    }
}

TEST(WebSocketTextTest, ParsesUrlsAndChoosesProtocols) {
    const struct {
        const char* url;
        const char* host;  // NULL when it is refused
        uint32_t port;
        const char* path;
        const char* header;
    } cases[] = {
        {"ws://h:8080", "h", 8080, "/", "h"},
        {"wss://[::1]:443/a?b=1", "::1", 443, "/a?b=1", "[::1]"},
        {"ws://h/", nullptr, 0, nullptr, nullptr},
        {"ws://[::1]/", nullptr, 0, nullptr, nullptr},
        {"ws://h:99999/", nullptr, 0, nullptr, nullptr},
        {"http://h:80/", nullptr, 0, nullptr, nullptr},
    };
    for (const auto& each : cases) {
        char* host = nullptr;
        char* path = nullptr;
        char* header = nullptr;
        uint32_t port = 0;
        bool secure;
        EXPECT_EQ(AsyncSocket_WebSocketParseURL(each.url, &host, &port, &secure, &path, &header),
                  each.host != nullptr)
            << each.url;
        EXPECT_STREQ(host, each.host);
        EXPECT_STREQ(path, each.path);
        EXPECT_STREQ(header, each.header);
        EXPECT_EQ(port, each.port);
        free(host);
        free(path);
        free(header);
    }
    const char* accepted[] = {"binary", "a", nullptr};
    EXPECT_STREQ(WebSocketChooseProtocol("a, binary", accepted), "binary");
    EXPECT_STREQ(WebSocketChooseProtocol("binaryx,a", accepted), "a");
    EXPECT_EQ(WebSocketChooseProtocol("binaryx", accepted), nullptr);
}

}  // namespace
