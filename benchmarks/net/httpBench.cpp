// Ranges of 64 KiB from an nginx, 16 at a time, beside what curl makes of the same server over the
// same two connections.
#include <benchmark/benchmark.h>
#include <stdlib.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/support/sideBySide.h"
#include "io/aioMgr.h"
#include "net/httpAIOMgr.h"
#include "support/webServer.h"
#include "thread/poll.h"

namespace {

constexpr size_t rangeSize = 65536;
constexpr int rangeCount = 4000;

class Reader {
public:
    explicit Reader(const std::string& url) : mSlots(16) {
        Poll_InitDefault();
        AIOMgr_Init();
        AIOMgr_AddMgr(&gHttpAIOMgr);
        if (AIOMgr_Open(&mHandle, url.c_str(), 0, 0, "Http") != AIOMGR_SUCCESS) {
            abort();
        }
        // The loop starts when the manager and the handle are ready, and from then on completions
        // arrive on this thread while Read() waits on the caller's.
        mThread = std::thread([this] { Poll_Loop(true, &mStop, 0); });
    }
    ~Reader() {
        __atomic_store_n(&mStop, true, __ATOMIC_RELEASE);
        Poll_NotifyChange(1);
        mThread.join();
        AIOMgr_Close(mHandle);
        AIOMgr_Cleanup();
        Poll_Exit();
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    // Starts one chain of requests for each slot and sleeps until all chains have ended. With 4000
    // ranges the first 16 are queued here and the other 3984 from Done(), so up to 16 are under
    // way at once.
    void Read(int ranges) {
        // Both counters must be set before the first slot starts, since completions on the poll
        // thread change them at once.
        mLeft = ranges;
        mUnfinished = static_cast<int>(mSlots.size());
        for (Slot& slot : mSlots) {
            slot.reader = this;
            slot.buffer.resize(rangeSize);
            slot.Next();
        }
        // wait() returns when the value is no longer the one passed in, so the loop loads it again
        // until it is 0.
        while (const int unfinished = mUnfinished) {
            mUnfinished.wait(unfinished);
        }
    }

private:
    struct Slot {
        Reader* reader;
        std::vector<char> buffer;

        void Next() {
            // The test sees the value from before the decrement, and the step is atomic, so two
            // threads can't claim the same range. Each slot's last call finds nothing left, which
            // takes mLeft down to -16 at the end of a run.
            if (reader->mLeft-- <= 0) {
                reader->mUnfinished--;
                reader->mUnfinished.notify_one();
                return;
            }
            const iovec entry = {buffer.data(), rangeSize};
            AIOMgr_Queue(reader->mHandle, &entry, 1, false, 0, rangeSize, 0, Done, this);
        }
        static void Done(void* slot, uint32_t, uint64_t, AIOMgrError error) {
            if (error != AIOMGR_SUCCESS) {
                abort();
            }
            static_cast<Slot*>(slot)->Next();
        }
    };

    AIOHandle* mHandle = nullptr;
    // Never resized after construction, because queued requests hold pointers to the slots.
    std::vector<Slot> mSlots;
    std::atomic<int> mLeft;
    std::atomic<int> mUnfinished;
    std::thread mThread;
    bool mStop = false;
};

void HttpRanges(benchmark::State& state) {
    WebServer server(1000000);
    // Twice the length of a range, so that each request is for a part of the file and not for the
    // whole.
    WriteFile(server.path("/disk"), std::string(rangeSize * 2, 'x'));
    Reader reader(server.url("/disk"));
    // curl expands the brackets into 4000 addresses that differ only in their query, and asks each
    // for bytes 0 to 65535, the same range that the slots read.
    const std::string curl =
        "curl -s --no-progress-meter -o /dev/null --noproxy '*' --parallel --parallel-max 2 -r "
        "0-65535 '" +
        server.url("/disk?[1-") + std::to_string(rangeCount) + "]'";
    SideBySide(
        state, [&] { reader.Read(rangeCount); },
        [&] {
            if (system(curl.c_str()) != 0) {
                abort();
            }
        });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * rangeCount * rangeSize);
}

BENCHMARK(HttpRanges)->UseManualTime();

}  // namespace
