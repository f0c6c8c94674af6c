// Files on a real web server through the I/O manager "Http".
#include "net/httpAIOMgr.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "net/httpError.h"
#include "support/logCapture.h"
#include "support/webServer.h"
#include "thread/poll.h"

namespace {

constexpr AIOMgrError disconnected = AIOMgr_MakeError(AIOMGR_HTTP, HTTP_DISCONNECTED);

class HttpAIOMgrTest : public testing::Test {
protected:
    HttpAIOMgrTest() : mContents(2000000, '\0') {
        unsetenv("http_proxy");
        std::mt19937 random(5);
        for (char& byte : mContents) {
            byte = static_cast<char>(random());
        }
        WriteFile(mServer.path("/disk"), mContents);
        Poll_InitDefault();
        mPoll = std::thread([this] { Poll_Loop(true, &mStop, 0); });
        AIOMgr_Init();
        EXPECT_TRUE(AIOMgr_AddMgr(&gHttpAIOMgr));
    }
    ~HttpAIOMgrTest() override {
        AIOMgr_Cleanup();
        __atomic_store_n(&mStop, true, __ATOMIC_RELEASE);
        Poll_NotifyChange(1);
        mPoll.join();
        Poll_Exit();
    }
    AIOHandle* Open(const std::string& url) {
        AIOHandle* handle = nullptr;
        EXPECT_EQ(AIOMgr_Open(&handle, url.c_str(), 0, 0, "http"), AIOMGR_SUCCESS) << url;
        return handle;
    }

    WebServer mServer{50};
    std::string mContents;
    std::thread mPoll;
    bool mStop = false;
};

// Keeps reads in flight: each completion checks its data and queues the next, under a lock that is
// also held by whoever queues from outside.
struct Reader {
    AIOHandle* handle;
    const std::string* contents;
    std::recursive_mutex lock = {};
    int left = 0;
    int inFlight = 0;
    int failures = 0;
    AIOMgrError lastError = AIOMGR_SUCCESS;
    std::mt19937 random{9};

    struct Piece {
        Reader* reader;
        uint64_t offset;
        std::string first;
        std::string second;
    };
    // Under the lock.
    void ReadNext() {
        if (left == 0) {
            return;
        }
        left--;
        inFlight++;
        auto* piece = new Piece{this, random() % 1900000, std::string(1 + random() % 60000, '\0'),
                                std::string(random() % 2 * (random() % 9000), '\0')};
        const iovec entries[] = {{piece->first.data(), piece->first.size()},
                                 {piece->second.data(), piece->second.size()}};
        EXPECT_EQ(AIOMgr_Queue(handle, entries, piece->second.empty() ? 1 : 2, false, piece->offset,
                               piece->first.size() + piece->second.size(), 3, Finish, piece),
                  AIOMGR_ASYNC);
    }
    static void Finish(void* data, uint32_t token, uint64_t bytes, AIOMgrError error) {
        const std::unique_ptr<Piece> piece(static_cast<Piece*>(data));
        Reader* reader = piece->reader;
        const std::string all = piece->first + piece->second;
        EXPECT_EQ(token, 3U);
        if (error == AIOMGR_SUCCESS) {
            EXPECT_EQ(bytes, all.size());
            EXPECT_TRUE(all == reader->contents->substr(piece->offset, all.size()));
        }
        const std::lock_guard locked(reader->lock);
        reader->failures += error != AIOMGR_SUCCESS;
        reader->lastError = error;
        reader->inFlight--;
        reader->ReadNext();
    }
    void Start(int count, int depth) {
        const std::lock_guard locked(lock);
        left = count;
        for (int i = 0; i < depth; i++) {
            ReadNext();
        }
    }
};

TEST_F(HttpAIOMgrTest, ReadsFromManyThreadsAlsoWhileTheServerIsStartedAgain) {
    AIOHandle* handle = Open(mServer.url("/disk"));
    AIOHandle* other = Open(mServer.url("/disk"));
    uint64_t size = 0;
    EXPECT_EQ(AIOMgr_GetSize(handle, &size), AIOMGR_SUCCESS);
    EXPECT_EQ(size, mContents.size());
    Reader readers[] = {{handle, &mContents}, {other, &mContents}};
    std::vector<std::thread> threads;
    for (Reader& reader : readers) {
        threads.emplace_back([&reader] {
            for (int i = 0; i < 5; i++) {
                reader.Start(60, 8);
                std::string data(5000, '\0');
                const iovec entry = {data.data(), data.size()};
                {
                    const std::lock_guard locked(reader.lock);
                    EXPECT_EQ(AIOMgr_Queue(reader.handle, &entry, 1, false, 77, data.size(), 0,
                                           nullptr, nullptr),
                              AIOMGR_SUCCESS);
                }
                EXPECT_TRUE(data == reader.contents->substr(77, data.size()));
                AIOMgr_Wait(reader.handle);
            }
        });
    }
    usleep(50000);
    mServer.Stop();
    usleep(100000);
    mServer.Start();
    for (std::thread& thread : threads) {
        thread.join();
    }
    for (Reader& reader : readers) {
        AIOMgr_Wait(reader.handle);
        EXPECT_EQ(reader.inFlight, 0);
        EXPECT_EQ(reader.failures, 0) << AIOMgr_Err2String(reader.lastError);
        EXPECT_FALSE(AIOMgr_Wait(reader.handle));
        AIOMgr_Close(reader.handle);
    }
}

TEST_F(HttpAIOMgrTest, FailsEveryRequestOnceTheServerIsGone) {
    AIOHandle* handle = Open(mServer.url("/disk"));
    mServer.Stop();
    Reader reader = {handle, &mContents};
    reader.Start(20, 20);
    EXPECT_TRUE(AIOMgr_Wait(handle));
    EXPECT_EQ(reader.failures, 20);
    char byte;
    const iovec entry = {&byte, 1};
    EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, false, 0, 1, 0, nullptr, nullptr), disconnected);
    uint64_t size;
    EXPECT_EQ(AIOMgr_GetSize(handle, &size), disconnected);
    reader.Start(1, 1);
    EXPECT_EQ(reader.lastError, disconnected);

    // Whoever opens the file again isn't held up by those who still have it open.
    mServer.Start();
    AIOHandle* again = Open(mServer.url("/disk"));
    EXPECT_EQ(AIOMgr_Queue(again, &entry, 1, false, 0, 1, 0, nullptr, nullptr), AIOMGR_SUCCESS);
    AIOMgr_Close(again);
    AIOMgr_Close(handle);
}

TEST_F(HttpAIOMgrTest, SaysWhatItDoesAndDoesNot) {
    LogCapture log;
    AIOHandle* handle = nullptr;
    EXPECT_EQ(AIOMgr_Open(&handle, "ftp://h/", 0, 0, "Http"),
              AIOMgr_MakeError(AIOMGR_HTTP, HTTP_INVAL));
    handle = Open(mServer.url("/disk"));
    char data[4] = "";
    const iovec entry = {data, 4};
    const auto fail = [](void*, uint32_t, uint64_t, AIOMgrError) { ADD_FAILURE(); };
    EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, true, 0, 4, 0, fail, nullptr),
              AIOMgr_MakeError(AIOMGR_ERRNO, EPERM));
    uint64_t logical = 0;
    uint64_t allocated = 0;
    EXPECT_EQ(AIOMgr_GetAllocSize(handle, &logical, &allocated), AIOMGR_SUCCESS);
    EXPECT_EQ(logical, mContents.size());
    EXPECT_EQ(allocated, mContents.size());
    // Behind the end there is nothing to read.
    EXPECT_NE(AIOMgr_Queue(handle, &entry, 1, false, mContents.size() - 2, 4, 0, nullptr, nullptr),
              AIOMGR_SUCCESS);

    EXPECT_TRUE(AIOMgr_IsHandleAsync(handle));
    AIOMgr_ForceSyncMode(handle, false);
    EXPECT_FALSE(AIOMgr_IsHandleAsync(handle));
    Reader reader = {handle, &mContents};
    reader.left = 1;
    reader.ReadNext();  // completes before it returns
    EXPECT_EQ(reader.inFlight, 0);
    AIOMgr_Close(handle);
}

}  // namespace
