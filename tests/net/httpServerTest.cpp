// The HTTP client and the "Http" I/O manager against real servers: nginx, and tinyproxy before it.
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "io/aioMgr.h"
#include "net/http.h"
#include "net/httpAIOMgr.h"
#include "pollThread.h"
#include "support/logCapture.h"
#include "support/webServer.h"

namespace {

std::string RandomBytes(size_t size) {
    std::minstd_rand random(3);
    std::string bytes(size, '\0');
    std::generate(bytes.begin(), bytes.end(), [&] { return static_cast<char>(random() >> 8); });
    return bytes;
}

// Reads at random places of a file, of which some are always under way.
class Reader {
public:
    Reader(AIOHandle* handle, const std::string& contents, int reads)
        : mHandle(handle), mContents(contents), mLeft(reads), mSlots(16) {}

    void Start() {
        for (Slot& slot : mSlots) {
            slot.reader = this;
            slot.Next();
        }
    }
    // Those that failed are counted, and no others are wrong.
    int failures() const {
        return mFailures;
    }
    bool isDone() const {
        return mIdle == static_cast<int>(mSlots.size());
    }

private:
    struct Slot {
        Reader* reader;
        std::string buffer;
        uint64_t offset;

        void Next() {
            if (reader->mLeft-- <= 0) {
                reader->mIdle++;
                return;
            }
            size_t size;
            {
                const std::lock_guard locked(reader->mLock);
                size = 1 + reader->mRandom() % 65536;
                offset = reader->mRandom() % (reader->mContents.size() - size);
            }
            buffer.assign(size, '\0');
            const size_t first = size / 3;
            const iovec entries[] = {{buffer.data(), first}, {buffer.data() + first, size - first}};
            const bool isOne = first == 0 || size % 2 == 0;
            const iovec whole = {buffer.data(), size};
            EXPECT_EQ(AIOMgr_Queue(reader->mHandle, isOne ? &whole : entries, isOne ? 1 : 2, false,
                                   offset, size, 9, Done, this),
                      AIOMGR_ASYNC);
        }
        static void Done(void* data, uint32_t token, uint64_t bytes, AIOMgrError error) {
            auto* slot = static_cast<Slot*>(data);
            EXPECT_EQ(token, 9U);
            if (error != AIOMGR_SUCCESS) {
                slot->reader->mFailures++;
            } else {
                EXPECT_EQ(bytes, slot->buffer.size());
                EXPECT_TRUE(slot->reader->mContents.compare(slot->offset, bytes, slot->buffer) ==
                            0);
            }
            slot->Next();
        }
    };

    AIOHandle* mHandle;
    const std::string& mContents;
    std::atomic<int> mLeft;
    std::atomic<int> mIdle = 0;
    std::atomic<int> mFailures = 0;
    std::mutex mLock;
    std::minstd_rand mRandom{9};
    std::vector<Slot> mSlots;
};

class HttpServerTest : public testing::Test {
protected:
    HttpServerTest() {
        for (const char* name : {"http_proxy", "https_proxy"}) {
            unsetenv(name);
        }
        AIOMgr_Init();
        EXPECT_TRUE(AIOMgr_AddMgr(&gHttpAIOMgr));
        WriteFile(server.path("/disk"), contents);
    }
    ~HttpServerTest() override {
        AIOMgr_Cleanup();
    }
    static AIOHandle* Open(const std::string& url) {
        AIOHandle* handle = nullptr;
        EXPECT_EQ(AIOMgr_Open(&handle, url.c_str(), 0, 0, "Http"), AIOMGR_SUCCESS);
        return handle;
    }

    const std::string contents = RandomBytes(1500000);
    WebServer server{20};  // so that connections end all the time
    PollThread poll;
};

TEST_F(HttpServerTest, ReadsADiskPlainAndWithTLS) {
    server.identity().Trust();
    for (const std::string& url : {server.url("/disk"), server.tlsUrl("/disk")}) {
        AIOHandle* handle = Open(url);
        uint64_t size = 0;
        uint64_t allocated = 0;
        EXPECT_EQ(AIOMgr_GetAllocSize(handle, &size, &allocated), AIOMGR_SUCCESS);
        EXPECT_TRUE(size == contents.size() && allocated == size);
        Reader reader(handle, contents, 500);
        reader.Start();
        EXPECT_TRUE(poll.WaitFor([&] { return reader.isDone(); }));
        Reader waitedFor(handle, contents, 200);
        waitedFor.Start();
        EXPECT_TRUE(AIOMgr_Wait(handle));
        EXPECT_FALSE(AIOMgr_Wait(handle));
        EXPECT_TRUE(waitedFor.isDone());
        EXPECT_EQ(reader.failures() + waitedFor.failures(), 0);

        std::string buffer(1000, '\0');
        const iovec entry = {buffer.data(), buffer.size()};
        EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, false, 77, 1000, 0, nullptr, nullptr), 0U);
        EXPECT_TRUE(contents.compare(77, 1000, buffer) == 0);
        // Over the end, which doesn't harm the connection.
        EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, false, size - 999, 1000, 0, nullptr, nullptr),
                  AIOMgr_MakeError(AIOMGR_HTTP, HTTP_ERROR_RESPONSE));
        EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, true, 0, 1000, 0, nullptr, nullptr),
                  AIOMgr_MakeError(AIOMGR_ERRNO, 1));
        EXPECT_EQ(AIOMgr_Sync(handle), AIOMGR_SUCCESS);
        EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
    }
}

TEST_F(HttpServerTest, ReadsOnWhenTheServerIsStartedAgain) {
    AIOHandle* handle = Open(server.url("/disk"));
    Reader reader(handle, contents, 3000);
    reader.Start();
    for (int i = 0; i < 3 && !reader.isDone(); i++) {
        usleep(50000);
        server.Stop();
        usleep(100000);
        server.Start();
    }
    EXPECT_TRUE(poll.WaitFor([&] { return reader.isDone(); }));
    EXPECT_EQ(reader.failures(), 0);
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
}

TEST_F(HttpServerTest, FailsForGoodWhenTheServerIsGone) {
    AIOHandle* handle = Open(server.url("/disk"));
    server.Stop();
    Reader reader(handle, contents, 20);
    reader.Start();
    EXPECT_TRUE(AIOMgr_Wait(handle));
    EXPECT_TRUE(reader.isDone());
    EXPECT_EQ(reader.failures(), 20);
    uint64_t size;
    EXPECT_EQ(AIOMgr_GetSize(handle, &size), AIOMgr_MakeError(AIOMGR_HTTP, HTTP_DISCONNECTED));
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
    AIOHandle* none = nullptr;
    EXPECT_EQ(AIOMgr_Open(&none, server.url("/disk").c_str(), 0, 0, "Http"),
              AIOMgr_MakeError(AIOMGR_HTTP, HTTP_CONNECT));
}

TEST_F(HttpServerTest, FilesOfOneServerShareItsConnections) {
    const LogCapture log;
    const std::string url = server.url("/disk");
    AIOHandle* first = Open(url);
    std::string other = url;
    other.replace(0, 4, "HTTP");
    AIOHandle* second = Open(other);
    EXPECT_EQ(AIOMgr_Close(first), AIOMGR_SUCCESS);
    EXPECT_FALSE(log.has("Closing ServerHandle"));
    AIOMgr_ForceSyncMode(second, false);
    EXPECT_FALSE(AIOMgr_IsHandleAsync(second));
    EXPECT_EQ(AIOMgr_Close(second), AIOMGR_SUCCESS);
    EXPECT_TRUE(log.has("Closing ServerHandle"));
    // Its certificate is asked for by a thumbprint, so it isn't the same.
    AIOHandle* none = nullptr;
    EXPECT_EQ(AIOMgr_Open(&none, (server.tlsUrl("/disk") + "#thumbprint=00").c_str(), 0, 0, "Http"),
              AIOMgr_MakeError(AIOMGR_HTTP, HTTP_CONNECT));
}

TEST_F(HttpServerTest, TheClientDoesMoreThanToRead) {
    EXPECT_EQ(mkdir(server.path("/dav").c_str(), 0700), 0);
    const std::string url = server.url("/dav/file");
    HttpConnection* connection = nullptr;
    ASSERT_EQ(Http_Connect(url.c_str(), 2, 5000, poll.lock(), nullptr, 0, &connection), 0U);
    uint64_t length = 0;
    EXPECT_EQ(Http_Put(connection, url.c_str(), contents.data(), contents.size(), nullptr, &length),
              HTTP_SUCCESS);
    EXPECT_TRUE(ReadFile(server.path("/dav/file")) == contents);
    EXPECT_EQ(Http_GetFileSize(connection, url.c_str(), &length), HTTP_SUCCESS);
    EXPECT_EQ(length, contents.size());
    char* date = nullptr;
    EXPECT_EQ(Http_GetDate(connection, url.c_str(), &date), HTTP_SUCCESS);
    EXPECT_NE(strstr(Owned<char>(date).get(), "GMT"), nullptr);
    std::string buffer(contents.size() + 100, '\0');  // larger than the file
    length = buffer.size();
    EXPECT_EQ(Http_Get(connection, url.c_str(), buffer.data(), &length), HTTP_SUCCESS);
    EXPECT_EQ(length, contents.size());
    EXPECT_TRUE(buffer.compare(0, length, contents) == 0);
    EXPECT_EQ(Http_Delete(connection, url.c_str(), nullptr, nullptr), HTTP_SUCCESS);
    EXPECT_EQ(Http_GetFileSize(connection, url.c_str(), &length), HTTP_ERROR_RESPONSE);
    Http_Close(connection);
}

// It hangs up on many requests that it will never read, behind answers that still travel.
TEST_F(HttpServerTest, LosesNoAnswerWhenTheServerHangsUp) {
    server.identity().Trust();
    for (const std::string& url : {server.url("/disk"), server.tlsUrl("/disk")}) {
        HttpConnection* connection = nullptr;
        ASSERT_EQ(Http_Connect(url.c_str(), 2, 5000, poll.lock(), nullptr, 0, &connection), 0U);
        std::atomic<int> done = 0;
        std::vector<std::string> buffers(100, std::string(90000, '\0'));
        for (size_t i = 0; i < buffers.size(); i++) {
            Http_Read(
                connection, url.c_str(), i * 100, buffers[i].data(), buffers[i].size(),
                [](void* data, uint64_t, HttpError error) {
                    EXPECT_EQ(error, HTTP_SUCCESS);
                    ++*static_cast<std::atomic<int>*>(data);
                },
                &done);
            std::string piece(100, '\0');
            if (i % 30 == 29) {
                EXPECT_EQ(
                    Http_Read(connection, url.c_str(), 3, piece.data(), 100, nullptr, nullptr),
                    HTTP_SUCCESS);
            }
        }
        EXPECT_TRUE(poll.WaitFor([&] { return done == 100; }));
        for (size_t i = 0; i < buffers.size(); i++) {
            EXPECT_TRUE(contents.compare(i * 100, buffers[i].size(), buffers[i]) == 0) << i;
        }
        Http_Close(connection);
    }
}

TEST_F(HttpServerTest, DownloadsIntoAStream) {
    server.identity().Trust();
    for (const std::string& url : {server.url("/disk"), server.tlsUrl("/disk")}) {
        FILE* stream = tmpfile();
        HttpError error = HTTP_GENERIC;
        const LogCapture log;
        EXPECT_TRUE(Http_GetData(url.c_str(), "test", stream, true, false, &error)) << log.text();
        std::string received(contents.size() + 1, '\0');
        received.resize(fread(received.data(), 1, received.size(), stream));
        EXPECT_TRUE(received == contents);
        EXPECT_FALSE(Http_GetData((url + "x").c_str(), nullptr, stream, true, true, &error));
        EXPECT_EQ(error, HTTP_FILE_NOT_FOUND);
        fclose(stream);
    }
}

TEST_F(HttpServerTest, ReadsThroughAProxy) {
    server.identity().Trust();
    const TempDir folder;
    const std::string port = std::to_string(FreePort());
    WriteFile(folder / "conf", "Port " + port + "\nListen 127.0.0.1\nTimeout 600\nLogFile \"" +
                                   (folder / "log") + "\"\n");
    const std::string conf = folder / "conf";
    const pid_t proxy = fork();
    if (proxy == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        execlp("tinyproxy", "tinyproxy", "-d", "-c", conf.c_str(), nullptr);
        _exit(127);
    }
    setenv("http_proxy", ("http://127.0.0.1:" + port).c_str(), 1);
    setenv("https_proxy", ("http://127.0.0.1:" + port).c_str(), 1);
    for (const std::string& url : {server.url("/disk"), server.tlsUrl("/disk")}) {
        HttpConnection* connection = nullptr;
        for (int i = 0; i < 500 && connection == nullptr; i++) {
            usleep(10000);  // until the proxy listens
            Http_Connect(url.c_str(), 2, 5000, poll.lock(), nullptr, 0, &connection);
        }
        ASSERT_NE(connection, nullptr);
        std::atomic<int> done = 0;
        std::string buffers[5];
        for (std::string& buffer : buffers) {
            buffer.resize(10000);
            Http_Read(
                connection, url.c_str(), 5, buffer.data(), 10000,
                [](void* data, uint64_t, HttpError error) {
                    EXPECT_EQ(error, HTTP_SUCCESS);
                    ++*static_cast<std::atomic<int>*>(data);
                },
                &done);
        }
        EXPECT_TRUE(poll.WaitFor([&] { return done == 5; }));
        for (const std::string& buffer : buffers) {
            EXPECT_TRUE(contents.compare(5, 10000, buffer) == 0);
        }
        uint64_t size = 0;
        EXPECT_EQ(Http_GetFileSize(connection, url.c_str(), &size), HTTP_SUCCESS);
        EXPECT_EQ(size, contents.size());
        Http_Close(connection);
    }
    EXPECT_NE(ReadFile(folder / "log").find("CONNECT"), std::string::npos);
    kill(proxy, SIGTERM);
    waitpid(proxy, nullptr, 0);
}

}  // namespace
