// Streams into and out of a WebSocket beside the same bytes through a bare loop of poll() and
// recv() or send().
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/support/sideBySide.h"
#include "net/webSocket.h"
#include "thread/poll.h"

namespace {

constexpr size_t messageSize = 65536;
constexpr int messages = 300;
constexpr size_t streamSize = messageSize * messages;

// send() may take only part of the text, so the loop goes on from what was accepted. An empty text
// sends nothing.
void SendAll(int socket, const std::string& text) {
    for (size_t done = 0; done < text.size();) {
        const ssize_t sent = send(socket, text.data() + done, text.size() - done, MSG_NOSIGNAL);
        if (sent <= 0) {
            abort();
        }
        done += static_cast<size_t>(sent);
    }
}

// Takes exactly the given number of bytes. The smaller of the rest and the buffer bounds each
// recv(), so bytes that belong to a later run stay in the socket.
void Skip(int socket, size_t size) {
    static thread_local std::vector<char> buffer(messageSize);
    while (size != 0) {
        pollfd polled = {socket, POLLIN, 0};
        poll(&polled, 1, -1);
        const ssize_t got = recv(socket, buffer.data(), std::min(size, buffer.size()), 0);
        if (got <= 0) {
            abort();
        }
        size -= static_cast<size_t>(got);
    }
}

// The server's end of a connection, whose client is made of bytes.
class Server {
public:
    Server() : mBuffer(messageSize), mMessage(messageSize, 'x') {
        if (socketpair(AF_UNIX, SOCK_STREAM, 0, mEnds) != 0) {
            abort();
        }
        Poll_InitDefault();
        mSocket = AsyncSocket_UpgradeToWebSocket(AsyncSocket_AttachToFd(mEnds[1], nullptr, nullptr),
                                                 nullptr, Connected, this, false, nullptr, nullptr,
                                                 nullptr);
        // The loop must run before the request below is of use, since it is this thread that
        // answers it. mSocket has its value by now, so callbacks on the thread can rely on it.
        mThread = std::thread([this] { Poll_Loop(true, &mStop, 0); });
        SendAll(mEnds[0],
                "GET / HTTP/1.1\r\nUpgrade: websocket\r\nSec-WebSocket-Key: key\r\n"
                "Sec-WebSocket-Protocol: binary\r\nSec-WebSocket-Version: 13\r\n\r\n");
        std::string head;
        // Read one byte at a time in order to stop right after the blank line, with nothing taken
        // from the stream that follows. A closed or failed connection ends the loop too.
        for (char byte; !head.ends_with("\r\n\r\n") && recv(mEnds[0], &byte, 1, 0) == 1;) {
            head += byte;
        }
    }
    ~Server() {
        __atomic_store_n(&mStop, true, __ATOMIC_RELEASE);
        Poll_NotifyChange(1);
        mThread.join();
        AsyncSocket_Close(mSocket);
        Poll_Exit();
        close(mEnds[0]);
    }
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    // Sends all frames from the caller's thread while the poll thread counts what arrives in
    // Received(), then sleeps until the count is full.
    void Receive() {
        // The length is given because the literal has zero bytes in it; without it the string
        // would end at the first of them.
        const std::string frame = std::string("\x82\xFF\0\0\0\0\0\1\0\0\1\2\3\4", 14) + mMessage;
        // The last run left the count at streamSize. It has to be 0 before the first frame goes
        // out, or the wait below could end early.
        mReceived = 0;
        for (int i = 0; i < messages; i++) {
            SendAll(mEnds[0], frame);
        }
        // Received() notifies only when the count is full. Should it fill up between the load and
        // the wait, wait() sees another value and returns at once, so that notification can't be
        // missed.
        for (size_t received = mReceived; received != streamSize; received = mReceived) {
            mReceived.wait(received);
        }
    }
    // Two are always queued.
    void Send() {
        mLeft = messages;
        const auto start = [](void* server) {
            static_cast<Server*>(server)->SendNext();
            static_cast<Server*>(server)->SendNext();
        };
        // SendNext() is started from the poll loop instead of from here, so the first sends are
        // made on the thread that runs the loop. mLeft is a plain int and is set before the start
        // is handed over.
        Poll_CB_RTime(start, this, 0, false, nullptr);
        // A frame from a server has no mask, and 65536 is one more than a 16-bit length can hold,
        // so its header is 2 bytes and an 8-byte length. With 300 frames that makes 19,660,800 +
        // 3,000 bytes; a byte too few would be left for the next run.
        Skip(mEnds[0], streamSize + messages * 10);
    }

private:
    static void Connected(AsyncSocket* socket, void* data) {
        auto* server = static_cast<Server*>(data);
        AsyncSocket_SetErrorFn(
            socket, [](AsyncSocketError, AsyncSocket*, void*) {}, nullptr);
        AsyncSocket_RecvPartial(socket, server->mBuffer.data(), messageSize, Received, server);
    }
    static void Received(void*, int32_t length, AsyncSocket*, void* data) {
        auto* server = static_cast<Server*>(data);
        server->mReceived += static_cast<size_t>(length);
        if (server->mReceived == streamSize) {
            server->mReceived.notify_one();
        }
    }
    // Claims one message, and its completion calls this again, so each call from Send() begins a
    // chain. Of 300 messages the two chains start with one each and share the other 298; a chain
    // ends when it finds none left.
    void SendNext() {
        if (mLeft > 0) {
            mLeft--;
            AsyncSocket_Send(
                mSocket, mMessage.data(), messageSize,
                [](const void*, int32_t, AsyncSocket*, void* server) {
                    static_cast<Server*>(server)->SendNext();
                },
                this);
        }
    }

    int mEnds[2];
    AsyncSocket* mSocket;
    std::vector<char> mBuffer;
    // Sends that are queued at the same time point to these same bytes, which therefore must not
    // change.
    const std::string mMessage;
    std::atomic<size_t> mReceived = 0;
    int mLeft = 0;
    std::thread mThread;
    bool mStop = false;
};

void PlainStream() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) {
        abort();
    }
    // Reading needs a thread of its own: the stream is far larger than the socket's buffers, so
    // the sends below would block for good if nobody emptied them.
    std::thread receiver([&ends] { Skip(ends[1], streamSize); });
    const std::string message(messageSize, 'x');
    for (int i = 0; i < messages; i++) {
        SendAll(ends[0], message);
    }
    receiver.join();
    close(ends[0]);
    close(ends[1]);
}

void WebSocketReceive(benchmark::State& state) {
    Server server;
    SideBySide(
        state, [&] { server.Receive(); }, PlainStream);
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(streamSize));
}

void WebSocketSend(benchmark::State& state) {
    Server server;
    SideBySide(
        state, [&] { server.Send(); }, PlainStream);
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(streamSize));
}

BENCHMARK(WebSocketReceive)->UseManualTime();
BENCHMARK(WebSocketSend)->UseManualTime();

}  // namespace
