// An echo through the library's sockets beside a bare loop of poll(), recv() and send().
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "benchmarks/support/sideBySide.h"
#include "net/asyncSocket.h"
#include "thread/poll.h"

namespace {

// A connection whose other end answers with all that it gets.
class Echo {
public:
    explicit Echo(size_t size) : mBuffer(size), mServerBuffer(size) {
        if (socketpair(AF_UNIX, SOCK_STREAM, 0, mEnds) != 0) {
            abort();
        }
    }
    // Closes the client's end only. mEnds[1] is left to the derived classes, whose destructors run
    // before this one.
    ~Echo() {
        close(mEnds[0]);
    }
    Echo(const Echo&) = delete;
    Echo& operator=(const Echo&) = delete;

    // Keeps one message under way at a time. The echo may come back in pieces, so MSG_WAITALL
    // holds the client until the full size is there; otherwise the rest would be taken for the
    // start of the next answer.
    void RoundTrips(int count) {
        for (int i = 0; i < count; i++) {
            send(mEnds[0], mBuffer.data(), mBuffer.size(), 0);
            recv(mEnds[0], mBuffer.data(), mBuffer.size(), MSG_WAITALL);
        }
    }

protected:
    int mEnds[2];
    std::vector<char> mBuffer;
    std::vector<char> mServerBuffer;
};

class PlainEcho : public Echo {
public:
    // The thread starts in the initialiser of the last member, when the sockets and buffers of the
    // base are ready for Serve().
    explicit PlainEcho(size_t size) : Echo(size), mThread([this] { Serve(); }) {}
    ~PlainEcho() {
        // The shutdown makes recv() in Serve() return 0, which ends the thread. Its end of the
        // pair may be closed only after the join, as the thread uses it until then.
        shutdown(mEnds[0], SHUT_RDWR);
        mThread.join();
        close(mEnds[1]);
    }

private:
    void Serve() {
        while (true) {
            pollfd polled = {mEnds[1], POLLIN, 0};
            poll(&polled, 1, -1);
            const ssize_t length =
                recv(mEnds[1], mServerBuffer.data(), mServerBuffer.size(), MSG_DONTWAIT);
            if (length <= 0) {
                return;
            }
            // With MSG_NOSIGNAL a client that has gone gives an error here instead of a SIGPIPE
            // that would end the process.
            send(mEnds[1], mServerBuffer.data(), static_cast<size_t>(length), MSG_NOSIGNAL);
        }
    }
    std::thread mThread;
};

class LibraryEcho : public Echo {
public:
    explicit LibraryEcho(size_t size) : Echo(size) {
        Poll_InitDefault();
        mSocket = AsyncSocket_AttachToFd(mEnds[1], nullptr, nullptr);
        AsyncSocket_SetErrorFn(
            mSocket, [](AsyncSocketError, AsyncSocket*, void*) {}, nullptr);
        AsyncSocket_SetSendLowLatencyMode(mSocket, true);
        AsyncSocket_RecvPartial(mSocket, mServerBuffer.data(), static_cast<int32_t>(size), Answer,
                                nullptr);
        // Started last, when the socket has its callbacks. It can't move to the initialiser list:
        // mStop is declared after mThread and would not have its value yet.
        mThread = std::thread([this] { Poll_Loop(true, &mStop, 0); });
    }
    ~LibraryEcho() {
        // The loop reads the flag on its own thread, hence the atomic store. The notification
        // wakes a loop that is waiting, and the socket is closed only when the join has shown that
        // the loop is over.
        __atomic_store_n(&mStop, true, __ATOMIC_RELEASE);
        Poll_NotifyChange(1);
        mThread.join();
        AsyncSocket_Close(mSocket);
        Poll_Exit();
    }

private:
    static void Answer(void* buffer, int32_t length, AsyncSocket* socket, void*) {
        AsyncSocket_Send(socket, buffer, length, nullptr, nullptr);
    }
    AsyncSocket* mSocket;
    std::thread mThread;
    bool mStop = false;
};

void AsyncSocketEcho(benchmark::State& state) {
    const auto size = static_cast<size_t>(state.range(0));
    LibraryEcho library(size);
    PlainEcho plain(size);
    SideBySide(
        state, [&] { library.RoundTrips(200); }, [&] { plain.RoundTrips(200); });
}

BENCHMARK(AsyncSocketEcho)->Arg(64)->Arg(4096)->Arg(65536)->UseManualTime();

}  // namespace
