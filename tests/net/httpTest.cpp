// The HTTP client against a server that answers as each test wants, well or badly.
#include "net/http.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "base/owned.h"
#include "net/httpProxy.h"
#include "pollThread.h"
#include "support/logCapture.h"
#include "support/scriptedServer.h"

namespace {

// Answers each request. An answer with "Connection: close" ends its connection, and so does an
// empty one; "silence" is none at all.
class AnsweringServer {
public:
    using Answer = std::function<std::string(const std::string& request)>;

    explicit AnsweringServer(Answer answer)
        : mAnswer(std::move(answer)), mServer([this](int socket, int) { Serve(socket); }) {}

    std::string url() const {
        return mServer.url("file");
    }
    int connections() const {
        return mServer.connections();
    }
    int requests() const {
        return mRequests;
    }

private:
    void Serve(int socket) {
        for (std::string head; !(head = ScriptedServer::ReadHead(socket)).empty();) {
            mRequests++;
            const std::string answer = mAnswer(head);
            if (answer == "silence") {
                continue;
            }
            ScriptedServer::Say(socket, answer);
            if (answer.empty() || answer.find("Connection: close") != answer.npos) {
                // What is unread at a close would take the answers with it.
                shutdown(socket, SHUT_WR);
                char unread[4096];
                while (read(socket, unread, sizeof unread) > 0) {
                }
                return;
            }
        }
    }

    const Answer mAnswer;
    std::atomic<int> mRequests = 0;
    ScriptedServer mServer;
};

std::string FileByte(uint64_t place) {
    return std::string(1, static_cast<char>('a' + place % 23));
}

// Serves any range of an endless file.
std::string ServeRange(const std::string& request) {
    unsigned long first = 0;
    unsigned long last = 0;
    const size_t range = request.find("Range: bytes=");
    if (range == request.npos ||
        sscanf(&request[range], "Range: bytes=%lu-%lu", &first, &last) != 2) {
        return "HTTP/1.1 404 Not Found\r\nContent-Length: 5\r\n\r\nnone\n";
    }
    std::string body;
    for (unsigned long i = first; i <= last; i++) {
        body += FileByte(i);
    }
    return "HTTP/1.1 206 Partial Content\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\nContent-Range: bytes " + std::to_string(first) + "-" + std::to_string(last) +
           "/99999999\r\n\r\n" + body;
}

struct Read {
    uint64_t offset;
    std::string buffer;
    HttpError result = HTTP_NOT_INITED;
    std::function<void()> then = [] {};
    static inline std::vector<const Read*> order;  // as they were completed

    Read(uint64_t place, size_t size) : offset(place), buffer(size, '?') {}
    HttpError Start(HttpConnection* connection, const std::string& url) {
        return Http_Read(connection, url.c_str(), offset, buffer.data(), buffer.size(), Done, this);
    }
    bool isRight() const {
        for (size_t i = 0; i < buffer.size(); i++) {
            if (buffer[i] != FileByte(offset + i)[0]) {
                return false;
            }
        }
        return result == HTTP_SUCCESS;
    }
    static void Done(void* data, uint64_t bytes, HttpError error) {
        auto* self = static_cast<Read*>(data);
        EXPECT_EQ(bytes, error == HTTP_SUCCESS ? self->buffer.size() : 0);
        self->result = error;
        order.push_back(self);
        self->then();
    }
};

class HttpTest : public testing::Test {
protected:
    HttpTest() {
        for (const char* name : {"http_proxy", "https_proxy"}) {
            unsetenv(name);
        }
        EXPECT_TRUE(Http_Init());
        Read::order.clear();
    }
    HttpConnection* Connect(const AnsweringServer& server, uint32_t retries = 2,
                            uint32_t timeoutMs = 5000) const {
        HttpConnection* connection = nullptr;
        EXPECT_EQ(Http_Connect(server.url().c_str(), retries, timeoutMs, poll.lock(), nullptr, 0,
                               &connection),
                  HTTP_SUCCESS);
        return connection;
    }

    const PollThread poll;
};

struct Case {
    const char* name;
    std::string answer;
    HttpError result;
};

TEST_F(HttpTest, TakesOnlyWhatItAskedFor) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    const std::string range = "HTTP/1.1 206 Partial Content\r\n";
    const std::string four = "Content-Length: 4\r\n\r\nabcd";
    const Case cases[] = {
        {"whole", ok + four, HTTP_SUCCESS},
        {"range", range + "content-range:bytes 0-3/9\r\n" + four, HTTP_SUCCESS},
        {"after information", "HTTP/1.1 100 Continue\r\n\r\n" + ok + four, HTTP_SUCCESS},
        {"by an old server", "HTTP/1.0 200 OK\r\nConnection: keep\r\n" + four, HTTP_SUCCESS},
        {"another range", range + "Content-Range: bytes 1-4/9\r\n" + four, HTTP_IO},
        {"a shorter range", range + "Content-Range: bytes 0-2/9\r\nContent-Length: 3\r\n\r\nabc",
         HTTP_IO},
        {"over the end", range + "Content-Range: bytes 0-2/3\r\nContent-Length: 3\r\n\r\nabc",
         HTTP_ERROR_RESPONSE},
        {"lengths that differ",
         range + "Content-Range: bytes 0-3/9\r\nContent-Length: 5\r\n\r\nabcde", HTTP_IO},
        {"shorter", ok + "Content-Length: 3\r\n\r\nabc", HTTP_IO},
        {"longer", ok + "Content-Length: 5\r\n\r\nabcde", HTTP_IO},
        {"no length", ok + "\r\nabcd", HTTP_IO},
        {"an odd length", ok + "Content-Length: 4 \r\n\r\nabcd", HTTP_IO},
        {"chunks", ok + "Transfer-Encoding: chunked\r\n" + four, HTTP_IO},
        {"no reason", "HTTP/1.1 200\r\n" + four, HTTP_IO},
        {"another protocol", "ICY 200 OK okay\r\n" + four, HTTP_IO},
        {"an endless line", ok + std::string(4200, 'x'), HTTP_IO},
        {"nothing", "", HTTP_IO},
        {"half", ok + "Content-Length: 4\r\nConnection: close\r\n\r\nab", HTTP_IO},
        {"an error page", "HTTP/1.1 500 No\r\nContent-Length: 9\r\n\r\nvery long",
         HTTP_ERROR_RESPONSE},
        {"a time-out", "HTTP/1.1 408 Request Timeout\r\nContent-Length: 0\r\n\r\n", HTTP_IO},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        const LogCapture log;
        const AnsweringServer server([&](const std::string&) { return each.answer; });
        HttpConnection* connection = Connect(server, 1);
        std::string buffer(4, '?');
        EXPECT_EQ(
            Http_Read(connection, server.url().c_str(), 0, buffer.data(), 4, nullptr, nullptr),
            each.result);
        EXPECT_TRUE(each.result != HTTP_SUCCESS || buffer == "abcd");
        Read read(0, 4);
        EXPECT_EQ(read.Start(connection, server.url()), HTTP_SUCCESS);
        EXPECT_TRUE(poll.WaitFor([&] { return read.result != HTTP_NOT_INITED; }));
        EXPECT_EQ(read.result, each.result);
        EXPECT_EQ(Http_Close(connection), HTTP_SUCCESS);
    }
}

TEST_F(HttpTest, ReadsArePipelinedAndKeepTheirOrder) {
    std::atomic<bool> mayAnswer = false;
    const AnsweringServer server([&](const std::string& request) {
        while (!mayAnswer) {
            usleep(1000);
        }
        return request.find("/missing") != request.npos
                   ? "HTTP/1.1 404 Not Found\r\nContent-Length: 5\r\n\r\nnone\n"
                   : ServeRange(request);
    });
    HttpConnection* connection = Connect(server);
    EXPECT_FALSE(Http_Wait(connection));
    std::vector<Read> reads;
    for (uint64_t i = 0; i < 20; i++) {
        reads.emplace_back(i * 70001, 1 + i * 5000);
    }
    for (Read& read : reads) {
        const std::string url = server.url();
        EXPECT_EQ(read.Start(connection, &read == &reads[7] ? url + "/missing" : url),
                  HTTP_SUCCESS);
    }
    mayAnswer = true;
    // A request that waits comes behind them, and their completions come all the same.
    Read last(5, 100);
    EXPECT_EQ(
        Http_Read(connection, server.url().c_str(), 5, last.buffer.data(), 100, nullptr, nullptr),
        HTTP_SUCCESS);
    EXPECT_TRUE(poll.WaitFor([&] { return Read::order.size() == reads.size(); }));
    for (size_t i = 0; i < reads.size(); i++) {
        EXPECT_EQ(Read::order[i], &reads[i]);
        EXPECT_TRUE(i == 7 ? reads[i].result == HTTP_ERROR_RESPONSE : reads[i].isRight()) << i;
    }
    EXPECT_EQ(server.connections(), 1);
    Http_Close(connection);
}

TEST_F(HttpTest, ConnectsAgainAsOftenAsItTakes) {
    std::atomic<int> count = 0;
    const AnsweringServer server([&](const std::string& request) {
        std::string answer = ServeRange(request);
        switch (++count % 4) {
            case 0:  // hangs up behind each fourth answer, and in the middle of others
                return answer.insert(answer.find("\r\n") + 2, "Connection: close\r\n");
            case 2:
                return count % 16 == 2 ? "" : answer;
            default:
                return answer;
        }
    });
    HttpConnection* connection = Connect(server, 3);
    std::vector<Read> reads;
    for (uint64_t i = 0; i < 60; i++) {
        reads.emplace_back(i * 1000, 3000);
    }
    for (Read& read : reads) {
        read.Start(connection, server.url());
    }
    EXPECT_TRUE(poll.WaitFor([&] { return Read::order.size() == reads.size(); }));
    for (const Read& read : reads) {
        EXPECT_TRUE(read.isRight()) << read.offset;
    }
    reads.assign(20, Read(7, 2000));
    Read::order.clear();
    for (Read& read : reads) {
        read.Start(connection, server.url());
    }
    EXPECT_TRUE(Http_Wait(connection));
    EXPECT_EQ(Read::order.size(), reads.size());
    for (const Read& read : reads) {
        EXPECT_TRUE(read.isRight());
    }
    Http_Close(connection);
}

TEST_F(HttpTest, GivesASilentServerUp) {
    const AnsweringServer server([](const std::string&) { return "silence"; });
    HttpConnection* connection = Connect(server, 1, 100);
    Read read(0, 10);
    read.Start(connection, server.url());
    EXPECT_TRUE(poll.WaitFor([&] { return !Read::order.empty(); }));
    EXPECT_EQ(read.result, HTTP_IO);
    EXPECT_EQ(server.requests(), 2);
    read.Start(connection, server.url());
    EXPECT_TRUE(Http_Wait(connection));
    EXPECT_EQ(read.result, HTTP_IO);
    Http_Close(connection);
}

TEST_F(HttpTest, ACompletionMayCloseTheConnection) {
    for (const bool isWaitedFor : {false, true}) {
        const AnsweringServer server(ServeRange);
        HttpConnection* connection = Connect(server);
        std::vector<Read> reads(10, Read(0, 5000));
        Read::order.clear();
        {
            const MXUserRecGuard locked(poll.lock());
            for (Read& read : reads) {
                read.Start(connection, server.url());
            }
            reads[2].then = [&] { EXPECT_EQ(Http_Close(connection), HTTP_SUCCESS); };
            if (isWaitedFor) {
                EXPECT_TRUE(Http_Wait(connection));
            }
        }
        EXPECT_TRUE(poll.WaitFor([] { return Read::order.size() == 3; }));
        usleep(10000);
        EXPECT_EQ(Read::order.size(), 3U);
    }
}

TEST_F(HttpTest, CompletionsMayReadOn) {
    const AnsweringServer server(ServeRange);
    HttpConnection* connection = Connect(server);
    Read second(100, 200);
    Read first(0, 100);
    std::string size;
    first.then = [&] {
        char buffer[50];
        EXPECT_EQ(Http_Read(connection, server.url().c_str(), 0, buffer, 50, nullptr, nullptr),
                  HTTP_SUCCESS);
        second.Start(connection, server.url());
    };
    first.Start(connection, server.url());
    EXPECT_TRUE(poll.WaitFor([] { return Read::order.size() == 2; }));
    EXPECT_TRUE(first.isRight() && second.isRight());
    Http_Close(connection);
}

// Whatever a server sends, each read ends, and nothing else happens.
TEST_F(HttpTest, SurvivesAnyAnswer) {
    std::minstd_rand random(11);
    const AnsweringServer server([&](const std::string& request) {
        std::string answer = ServeRange(request);
        const size_t head = answer.find("\r\n\r\n") + 4;
        for (uint32_t damage = random() % 4; damage > 0; damage--) {
            const size_t place = random() % head;
            switch (random() % 3) {
                case 0:
                    answer[place] = static_cast<char>(random());
                    break;
                case 1:
                    answer.erase(place, random() % 20);
                    break;
                default:
                    answer.insert(place, answer, random() % head, random() % 30);
            }
        }
        // A client that waits for more is served better by an end than by silence.
        return answer + (random() % 2 == 0 ? "Connection: close" : "");
    });
    const LogCapture log(0);
    HttpConnection* connection = Connect(server, 2, 50);
    std::vector<Read> reads;
    reads.reserve(300);
    for (uint64_t i = 0; i < 300; i++) {
        reads.emplace_back(i, 20);
        reads.back().Start(connection, server.url());
        if (i % 20 == 0) {
            Http_Wait(connection);
        }
    }
    EXPECT_TRUE(poll.WaitFor([&] { return Read::order.size() == reads.size(); }));
    Http_Close(connection);
}

TEST_F(HttpTest, DownloadsAreWholeOrFail) {
    const struct {
        std::string answer;
        const char* data;  // NULL for a failure
    } cases[] = {
        {"HTTP/1.0 200 OK\r\n\r\nuntil the end", "until the end"},
        {"HTTP/1.0 200 OK\r\nContent-Length: 5\r\n\r\ncounted", "count"},
        {"HTTP/1.0 200 OK\r\nContent-Length: 99\r\n\r\ncut", nullptr},
        {"HTTP/1.0 200 OK\r\n" + std::string(100000, 'x'), nullptr},
        {"HTTP/1.0 302 Found\r\nLocation: SELF\r\n\r\n", nullptr},
        {"nothing", nullptr},
    };
    const LogCapture log;
    for (const auto& each : cases) {
        const AnsweringServer server([&each](const std::string& request) {
            std::string answer = each.answer;
            if (const size_t self = answer.find("SELF"); self != answer.npos) {
                answer.replace(self, 4, request.substr(4, request.find(' ', 4) - 4));
            }
            return answer + "Connection: close";  // ends the connection, and is data at most
        });
        FILE* stream = tmpfile();
        HttpError error = HTTP_GENERIC;
        const bool isDone = Http_GetData(server.url().c_str(), "test", stream, true, false, &error);
        std::string data(200, '\0');
        data.resize(fread(data.data(), 1, data.size(), stream));
        fclose(stream);
        EXPECT_EQ(isDone, each.data != nullptr) << each.answer.substr(0, 60);
        EXPECT_EQ(error == HTTP_SUCCESS, isDone);
        EXPECT_TRUE(!isDone || data.starts_with(each.data)) << data;
    }
}

TEST_F(HttpTest, RefusesOtherServersAndBadArguments) {
    const AnsweringServer server(ServeRange);
    HttpConnection* connection = nullptr;
    for (const uint32_t retries : {0, 5}) {
        EXPECT_EQ(Http_Connect(server.url().c_str(), retries, 1, nullptr, nullptr, 0, &connection),
                  HTTP_INVAL);
    }
    for (const char* url :
         {"ftp://host/", "//host/", "http://", "http://user:secret@host/", "http://host/#verify",
          "https://host/#verify&verify", "https://host/#thumbprint", "https://host/#other=1"}) {
        const LogCapture log;
        EXPECT_EQ(Http_Connect(url, 1, 1, nullptr, nullptr, 0, &connection), HTTP_INVAL) << url;
        EXPECT_TRUE(log.has("Invalid url")) << url;
        EXPECT_FALSE(log.has("secret")) << url;
    }
    connection = Connect(server);
    char buffer[4];
    for (const char* url : {"http://127.0.0.1/", "http://localhost/", "https://127.0.0.1/"}) {
        EXPECT_EQ(Http_Read(connection, url, 0, buffer, 4, nullptr, nullptr), HTTP_INVAL) << url;
    }
    EXPECT_EQ(Http_Read(connection, nullptr, 0, buffer, 4, nullptr, nullptr), HTTP_INVAL);
    EXPECT_EQ(Http_Close(connection), HTTP_SUCCESS);
    EXPECT_EQ(Http_Close(nullptr), HTTP_INVAL);
    EXPECT_FALSE(Http_Wait(nullptr));
}

TEST(HttpURI, EscapesAndSplits) {
    const struct {
        const char* url;
        const char* escaped;
    } escapes[] = {{"http://h/%41%2f b%zz", "http://h/A%2F%20b%25zz"},
                   {"http://h/\xC3\xA4\"?a=b&c#d", "http://h/%C3%A4%22?a=b&c#d"}};
    for (const auto& each : escapes) {
        EXPECT_STREQ(Owned<char>(HttpEscapeUrl(each.url)).get(), each.escaped);
    }
    EXPECT_STREQ(Owned<char>(Http_EscapeUriSegment("a/b c\xFF", true)).get(), "a%2Fb%20c%FF");
    EXPECT_STREQ(Owned<char>(Http_EscapeUriSegment("a/b c%41%", false)).get(), "a/b%20c%41%25");
    EXPECT_STREQ(Owned<char>(Http_CreateUri("http", "h", 8080, "/a b")).get(),
                 "http://h:8080/a%20b");

    const struct {
        const char* url;
        const char* host;  // NULL for a refusal
        uint16_t port;
        const char* path;
        bool secure;
    } urls[] = {
        {"https://host", "host", 443, "/", true},
        {"host:81/a%20b?c", "host", 81, "/a b?c", false},
        {"HTTP://[::1]:82/", "::1", 82, "/", false},
        {"ftp://host/", nullptr, 0, nullptr, false},
        {"http://host:65536/", nullptr, 0, nullptr, false},
        {"http://host:8x/", nullptr, 0, nullptr, false},
    };
    for (const auto& each : urls) {
        char* host;
        char* path;
        uint16_t port;
        bool secure;
        const bool isUrl = Http_ParseUrl(each.url, nullptr, &host, &port, &path, &secure);
        EXPECT_EQ(isUrl, each.host != nullptr) << each.url;
        EXPECT_STREQ(Owned<char>(host).get(), each.host);
        EXPECT_STREQ(Owned<char>(path).get(), each.path);
        EXPECT_TRUE(!isUrl || (port == each.port && secure == each.secure)) << each.url;
    }
}

TEST(HttpProxy, ComesFromTheEnvironment) {
    char* host;
    uint16_t port;
    setenv("http_proxy", "http://user:secret@proxy:3128", 1);
    setenv("https_proxy", "http://user:secret@proxy/path", 1);
    const LogCapture log;
    EXPECT_TRUE(HttpGetProxyLocation("http://host/", false, &host, &port));
    EXPECT_STREQ(Owned<char>(host).get(), "proxy");
    EXPECT_EQ(port, 3128);
    EXPECT_FALSE(HttpGetProxyLocation("https://host/", true, &host, &port));
    EXPECT_EQ(host, nullptr);
    EXPECT_TRUE(log.has("Invalid HTTP proxy URL") && !log.has("secret"));
    unsetenv("http_proxy");
    unsetenv("https_proxy");
    EXPECT_TRUE(HttpGetProxyLocation("http://host/", false, &host, &port));
    EXPECT_EQ(host, nullptr);
}

}  // namespace
