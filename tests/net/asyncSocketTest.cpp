// Sockets of every family through the functions that a host calls, over real connections.
#include "net/asyncSocket.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "base/owned.h"
#include "pollThread.h"
#include "support/logCapture.h"
#include "support/tempDir.h"
#include "support/tlsIdentity.h"

namespace {

// Computes the byte that belongs at a place of a stream, so that a receiver can check it without a
// copy of what was sent, even in another process. The seed shifts the values: at place 0 the
// result is 0 + 0 + 1 = 1 for seed 1 and 2 for seed 2, so a stream that came back to its sender
// would be noticed.
char ByteAt(uint64_t place, int seed) {
    return static_cast<char>((place * 2654435761U >> 13) + place / 257 +
                             static_cast<uint64_t>(seed));
}

// One end of a connection: sends its bytes in messages of random sizes, a few at a time, while it
// receives the other's and checks each of them.
class Talker {
public:
    // The seed has to be 1 at one end and 2 at the other, as Received takes the peer's seed to be
    // 3 - mSeed. Both ends need the same amount too, because isDone compares both directions with
    // mAmount.
    Talker(uint64_t amount, int seed)
        : mAmount(amount), mSeed(seed), mRandom(static_cast<unsigned>(seed)) {}

    // The error function has to be set first, since a receive on a socket without one is refused.
    // Three sends start the chain; each that completes queues the next, so up to three are under
    // way until the amount is reached.
    void Start(AsyncSocket* socket) {
        mSocket = socket;
        AsyncSocket_SetErrorFn(socket, Fail, this);
        Receive();
        for (int i = 0; i < 3; i++) {
            SendNext();
        }
    }
    void Close() {
        if (mSocket != nullptr) {
            // The pointer is cleared before the call, because closing runs the callbacks of queued
            // sends. Sent then sees null and doesn't queue more. A second Close does nothing.
            AsyncSocket_Close(std::exchange(mSocket, nullptr));
        }
    }
    bool isDone() const {
        return mReceived == mAmount && mSent == mAmount;
    }
    AsyncSocketError error() const {
        return mError;
    }

private:
    // Owns the bytes of one send. They have to stay in place until the callback, which gets this
    // object as its data and frees it.
    struct Message {
        Talker* talker;
        std::vector<char> data;
    };

    // Mostly small, sometimes large.
    int32_t RandomSize(uint64_t left) {
        // Draws a magnitude first: 0 bits give 1 byte, 17 bits give 1 to 131072. About half of the
        // draws have at most 8 bits and thus at most 256 bytes. With nothing left the result would
        // be 0, so callers stop before that.
        const int bits = static_cast<int>(mRandom() % 18);
        return static_cast<int32_t>(std::min<uint64_t>(left, 1 + mRandom() % (1U << bits)));
    }
    void SendNext() {
        if (mQueued == mAmount) {
            return;
        }
        auto* message = new Message{this, {}};
        message->data.resize(static_cast<size_t>(RandomSize(mAmount - mQueued)));
        for (char& byte : message->data) {
            byte = ByteAt(mQueued++, mSeed);
        }
        EXPECT_EQ(AsyncSocket_Send(mSocket, message->data.data(),
                                   static_cast<int32_t>(message->data.size()), Sent, message),
                  ASYNCSOCKET_SUCCESS);
    }
    static void Sent(const void* buffer, int32_t length, AsyncSocket*, void* data) {
        const std::unique_ptr<Message> message(static_cast<Message*>(data));
        Talker* talker = message->talker;
        EXPECT_EQ(buffer, message->data.data());
        talker->mSent += static_cast<uint64_t>(length);
        // A message that a close cut off counts with the part that went out, and the chain of
        // sends ends here.
        if (static_cast<size_t>(length) == message->data.size() && talker->mSocket != nullptr) {
            talker->SendNext();
        }
    }
    void Receive() {
        // Resizing may move the buffer, so this runs at the start or from the callback, when no
        // request is filling the old one. The size doesn't exceed what the peer has yet to send; a
        // full receive for more would never complete.
        mBuffer.resize(static_cast<size_t>(RandomSize(mAmount - mReceived)));
        const auto receive = mRandom() % 2 != 0 ? AsyncSocket_Recv : AsyncSocket_RecvPartial;
        EXPECT_EQ(
            receive(mSocket, mBuffer.data(), static_cast<int32_t>(mBuffer.size()), Received, this),
            ASYNCSOCKET_SUCCESS);
    }
    static void Received(void* buffer, int32_t length, AsyncSocket* socket, void* data) {
        auto* talker = static_cast<Talker*>(data);
        ASSERT_NE(talker->mSocket, nullptr) << "called back after the close";
        const char* bytes = static_cast<char*>(buffer);
        for (int32_t i = 0; i < length; i++) {
            // Both send with seeds that tell them apart.
            ASSERT_EQ(bytes[i], ByteAt(talker->mReceived, 3 - talker->mSeed)) << talker->mReceived;
            talker->mReceived++;
        }
        if (talker->mReceived == talker->mAmount) {
            // A request repeats by itself until it's cancelled, so it has to be withdrawn once
            // everything has come.
            AsyncSocket_CancelRecvEx(socket, nullptr, nullptr, nullptr, true);
        } else {
            talker->Receive();
        }
    }
    static void Fail(AsyncSocketError error, AsyncSocket*, void* data) {
        auto* talker = static_cast<Talker*>(data);
        EXPECT_NE(talker->mSocket, nullptr) << "called back after the close";
        talker->mError = error;
    }

    const uint64_t mAmount;
    const int mSeed;
    std::minstd_rand mRandom;
    // Null before Start and after Close. The callbacks use this to tell that they came too late.
    AsyncSocket* mSocket = nullptr;
    std::vector<char> mBuffer;
    uint64_t mQueued = 0;
    uint64_t mSent = 0;
    uint64_t mReceived = 0;
    AsyncSocketError mError = ASYNCSOCKET_SUCCESS;
};

void Ignore(AsyncSocketError, AsyncSocket*, void*) {}
void IgnoreConnect(AsyncSocket*, void*) {}

// What sockets tell, in the order in which they tell it.
struct Events {
    // For a listener these are the accepted sockets, which the test has to close itself.
    std::vector<AsyncSocket*> connected;
    std::vector<AsyncSocketError> errors;

    static void Connected(AsyncSocket* socket, void* data) {
        static_cast<Events*>(data)->connected.push_back(socket);
    }
    static void Failed(AsyncSocketError error, AsyncSocket*, void* data) {
        static_cast<Events*>(data)->errors.push_back(error);
    }
};

// The order has to match the names in PrintTo, which are found by index.
enum class Family { ipv4, ipv6, unixDomain, vsock, tls };

class AnyFamily : public testing::TestWithParam<Family> {
protected:
    // Port 0 lets the system choose a free one, which the test asks for afterwards. TLS uses the
    // default branch like IPv4, as the handshake is added by the callbacks of Beginning.
    static AsyncSocket* Listen(const std::string& path, AsyncSocketConnectFn accepted, void* data,
                               const AsyncSocketPollParams& params) {
        switch (GetParam()) {
            case Family::unixDomain:
                return AsyncSocket_ListenSocketUDS(path.c_str(), accepted, data, &params, nullptr);
            case Family::vsock:
                return AsyncSocket_ListenYoxi(0xFFFFFFFF, 0xFFFFFFFF, accepted, data, &params,
                                              nullptr);
            case Family::ipv6:
                return AsyncSocket_Listen("::1", 0, accepted, data, &params, nullptr);
            default:
                return AsyncSocket_Listen("127.0.0.1", 0, accepted, data, &params, nullptr);
        }
    }
    // A Unix domain socket is found by its path, the others by the port. For the former the
    // listener tells port -1, which is carried along unused.
    static AsyncSocket* Connect(const std::string& path, int32_t port,
                                AsyncSocketConnectFn connected, void* data,
                                const AsyncSocketPollParams& params) {
        const auto number = static_cast<uint32_t>(port);
        switch (GetParam()) {
            case Family::unixDomain:
                return AsyncSocket_ConnectUnixDomain(path.c_str(), connected, data, 0, &params,
                                                     nullptr);
            case Family::vsock:
                // 1 is the vsock address of the machine itself. Whether that works depends on the
                // system, so the test waits for the connection and skips if it fails.
                return AsyncSocket_ConnectYoxi(1, number, connected, data, 0, &params, nullptr);
            case Family::ipv6:
                return AsyncSocket_Connect("::1", number, connected, data, 0, &params, nullptr);
            default:
                return AsyncSocket_Connect("127.0.0.1", number, connected, data, 0, &params,
                                           nullptr);
        }
    }
};

// googletest finds this by the argument's type, and PrintToStringParamName makes the test's name
// from it, so the texts may contain only letters, digits and underscores.
void PrintTo(Family family, std::ostream* stream) {
    static constexpr const char* names[] = {"IPv4", "IPv6", "UnixDomain", "Vsock", "TLS"};
    *stream << names[static_cast<int>(family)];
}

INSTANTIATE_TEST_SUITE_P(AsyncSocket, AnyFamily,
                         testing::Values(Family::ipv4, Family::ipv6, Family::unixDomain,
                                         Family::vsock, Family::tls),
                         testing::PrintToStringParamName());

// Begins to talk once the socket is ready, after a handshake if there is to be one.
struct Beginning {
    Talker* talker;
    TlsVerifyParams* verify;  // of a client with TLS

    // The handshake starts in the connect callback, and Secured goes on to Talker::Start when it's
    // over. Until then errors are ignored; Start puts the talker's own error function in place.
    static void Connected(AsyncSocket* socket, void* data) {
        auto* beginning = static_cast<Beginning*>(data);
        AsyncSocket_SetErrorFn(socket, Ignore, nullptr);
        AsyncSocket_StartSslConnect(socket, beginning->verify, "localhost", nullptr, Secured, data);
    }
    static void Accepted(AsyncSocket* socket, void* data) {
        AsyncSocket_SetErrorFn(socket, Ignore, nullptr);
        AsyncSocket_StartSslAccept(socket, nullptr, Secured, data);
    }
    static void Secured(bool done, AsyncSocket* socket, void* data) {
        EXPECT_TRUE(done);
        Begin(socket, data);
    }
    static void Begin(AsyncSocket* socket, void* data) {
        static_cast<Beginning*>(data)->talker->Start(socket);
    }
};

constexpr uint64_t talkSize = 4000000;

// The client's side in a process of its own; the exit status tells whether all went well.
int TalkAsClient(const std::function<AsyncSocket*(const AsyncSocketPollParams&,
                                                  AsyncSocketConnectFn, void*)>& connect,
                 TlsVerifyParams* verify) {
    // Created after the fork, since a child process has only the thread that forked, and a poll
    // thread of the parent wouldn't run here.
    const PollThread poll;
    Talker talker(talkSize, 1);
    Beginning beginning = {&talker, verify};
    const AsyncSocketPollParams params = poll.params();
    {
        // Held until the error function is set. Otherwise the connect callback could run first,
        // and Ignore would replace the error function that the talker has just installed.
        const MXUserRecGuard locked(poll.lock());
        AsyncSocket* socket = connect(
            params, verify != nullptr ? Beginning::Connected : Beginning::Begin, &beginning);
        if (socket == nullptr) {
            return 2;
        }
        AsyncSocket_SetErrorFn(socket, Ignore, nullptr);
    }
    const bool done = poll.WaitFor([&] { return talker.isDone(); });
    const MXUserRecGuard locked(poll.lock());
    talker.Close();
    // Failed expectations in this process don't reach the parent's test result, so they're turned
    // into the exit status: 0 for success, 1 for a failed talk, and 2 above for no socket at all.
    return done && !testing::Test::HasFailure() ? 0 : 1;
}

TEST_P(AnyFamily, CarriesEveryByteBothWays) {
    const TempDir folder;
    const std::string path = folder / "socket";
    const TlsIdentity identity;
    const std::string certificate = identity.certificateText();
    const char* const trusted[] = {certificate.c_str()};
    TlsVerifyParams verify = {.trustedCAs = trusted, .trustedCACount = 1};
    const bool hasTls = GetParam() == Family::tls;
    ASSERT_TRUE(SSL_Init(identity.certificate().c_str(), identity.key().c_str(), nullptr));

    for (const bool otherProcess : {false, true}) {
        // Carries the port from the listener to the connecting side, which may be a process that
        // was forked before the listener existed. Its read waits until the port is written.
        int ports[2];
        ASSERT_EQ(pipe(ports), 0);
        // Forks before this round's poll thread starts, as the child would otherwise get copies of
        // that thread's locks in whatever state they were.
        const pid_t child = otherProcess ? fork() : 0;
        const auto connect = [&](const AsyncSocketPollParams& params,
                                 AsyncSocketConnectFn connected, void* data) {
            int32_t port = 0;
            EXPECT_EQ(read(ports[0], &port, sizeof port), ssize_t{sizeof port});
            return Connect(path, port, connected, data, params);
        };
        if (otherProcess && child == 0) {
            // Leaves without unwinding, so that the copied TempDir isn't cleaned up here and the
            // child doesn't go on with the tests.
            _exit(TalkAsClient(connect, hasTls ? &verify : nullptr));
        }
        const PollThread poll;
        Talker server(talkSize, 2);
        Beginning serverBeginning = {&server, nullptr};
        Talker client(talkSize, 1);
        Beginning clientBeginning = {&client, &verify};
        AsyncSocket* listener = Listen(path, hasTls ? Beginning::Accepted : Beginning::Begin,
                                       &serverBeginning, poll.params());
        if (listener == nullptr && GetParam() != Family::ipv4) {
            GTEST_SKIP() << "no such sockets here";
        }
        const int32_t port = AsyncSocket_GetPort(listener);
        ASSERT_EQ(write(ports[1], &port, sizeof port), ssize_t{sizeof port});
        if (!otherProcess) {
            const MXUserRecGuard locked(poll.lock());
            AsyncSocket* socket = connect(
                poll.params(), hasTls ? Beginning::Connected : Beginning::Begin, &clientBeginning);
            if (GetParam() == Family::vsock &&
                AsyncSocket_WaitForConnection(socket, 1000) != ASYNCSOCKET_SUCCESS) {
                AsyncSocket_Close(socket);
                AsyncSocket_Close(listener);
                GTEST_SKIP() << "vsock has no loopback here";
            }
            ASSERT_NE(socket, nullptr);
            AsyncSocket_SetErrorFn(socket, Ignore, nullptr);
        }
        // For another process just the server's side can be seen from here; the exit status below
        // tells of the client.
        EXPECT_TRUE(
            poll.WaitFor([&] { return server.isDone() && (otherProcess || client.isDone()); }));
        if (otherProcess) {
            int status = -1;
            EXPECT_EQ(waitpid(child, &status, 0), child);
            EXPECT_EQ(status, 0);
        }
        const MXUserRecGuard locked(poll.lock());
        server.Close();
        client.Close();
        EXPECT_EQ(AsyncSocket_Close(listener), ASYNCSOCKET_SUCCESS);
        // The next round binds the same path again, which a leftover socket file would prevent.
        unlink(path.c_str());
        close(ports[0]);
        close(ports[1]);
    }
    SSL_Init(nullptr, nullptr, nullptr);
}

// Two connected sockets, the second of them plain.
class PairTest : public testing::Test {
protected:
    // The library's socket wraps one end of the pair, while the test uses the other end directly.
    // Tests close the first themselves; the destructor closes the second unless a test has set it
    // to -1.
    PairTest() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        const AsyncSocketPollParams params = poll.params();
        socket = AsyncSocket_AttachToFd(ends[0], &params, nullptr);
        AsyncSocket_SetErrorFn(socket, Events::Failed, &events);
        peer = ends[1];
    }
    ~PairTest() override {
        if (peer != -1) {
            close(peer);
        }
    }
    void WritePeer(const std::string& text) const {
        EXPECT_EQ(write(peer, text.data(), text.size()), static_cast<ssize_t>(text.size()));
    }
    // Reads until the size is reached, as a single read may return less. A shorter result means
    // that the stream ended or failed before that.
    std::string ReadPeer(size_t size) const {
        std::string text(size, '\0');
        size_t done = 0;
        while (done < size) {
            const ssize_t count = read(peer, &text[done], size - done);
            if (count <= 0) {
                break;
            }
            done += static_cast<size_t>(count);
        }
        return text.substr(0, done);
    }

    PollThread poll;
    Events events;
    AsyncSocket* socket;
    int peer;
};

struct Sends {
    int callbacks = 0;
    int64_t bytes = 0;
    static void Count(const void*, int32_t length, AsyncSocket*, void* data) {
        auto* sends = static_cast<Sends*>(data);
        sends->callbacks++;
        // The length may be less than what was to be sent, down to 0, if a close cut the message
        // off.
        sends->bytes += length;
    }
};

TEST_F(PairTest, APeerThatStopsReadingHoldsSendsBack) {
    const std::string block(300000, 'x');
    Sends sends;
    for (int i = 0; i < 10; i++) {
        ASSERT_EQ(AsyncSocket_Send(socket, block.data(), 300000, Sends::Count, &sends),
                  ASYNCSOCKET_SUCCESS);
    }
    EXPECT_TRUE(poll.WaitFor([&] { return AsyncSocket_IsSendBufferFull(socket) == 1; }));
    EXPECT_EQ(AsyncSocket_CancelRecv(socket, nullptr, nullptr, nullptr), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_Flush(socket, 10), ASYNCSOCKET_TIMEOUT);

    // A waiting send comes behind them, and takes back what didn't go out in time.
    int32_t sent = -1;
    // It times out behind the queued blocks with nothing written, so it has to vanish: the check
    // below finds "behind" directly after the 3000000 x, without "late" in between.
    EXPECT_EQ(AsyncSocket_SendBlocking(socket, "late", 4, &sent, 10), ASYNCSOCKET_TIMEOUT);
    EXPECT_EQ(sent, 0);
    // Waits without limit in a thread of its own, because it can't end before ReadPeer makes room.
    std::thread waiting([&] {
        EXPECT_EQ(AsyncSocket_SendBlocking(socket, "behind", 6, &sent, -1), ASYNCSOCKET_SUCCESS);
    });
    const std::string all = ReadPeer(10 * block.size() + 6);
    waiting.join();
    EXPECT_EQ(sent, 6);
    EXPECT_EQ(all.find_first_not_of('x'), 10 * block.size());
    EXPECT_EQ(all.substr(10 * block.size()), "behind");
    EXPECT_TRUE(poll.WaitFor([&] { return sends.callbacks == 10 && sends.bytes == 3000000; }));

    // Closing ends what is still queued, with its callbacks.
    EXPECT_EQ(AsyncSocket_Send(socket, block.data(), 300000, Sends::Count, &sends), 0U);
    EXPECT_EQ(AsyncSocket_Send(socket, block.data(), 300000, Sends::Count, &sends), 0U);
    EXPECT_EQ(AsyncSocket_Close(socket), ASYNCSOCKET_SUCCESS);
    // The callbacks of the last two sends come before Close returns. The bytes stay under 3000000
    // + 600000, since the peer didn't read and a part never went out.
    EXPECT_EQ(sends.callbacks, 12);
    EXPECT_LT(sends.bytes, 3600000);
    EXPECT_TRUE(events.errors.empty());
}

TEST_F(PairTest, ClosingMayWaitForSends) {
    const std::string block(300000, 'x');
    Sends sends;
    AsyncSocket_SetCloseOptions(socket, 10000, nullptr);
    AsyncSocket_Send(socket, block.data(), 300000, Sends::Count, &sends);
    // Asks for one byte more than is sent, so the read ends with the stream and not with the
    // block.
    std::thread reading([&] { EXPECT_EQ(ReadPeer(block.size() + 1).size(), block.size()); });
    EXPECT_EQ(AsyncSocket_Close(socket), ASYNCSOCKET_SUCCESS);
    EXPECT_EQ(sends.bytes, 300000);
    reading.join();
}

// A request that notes what it was given.
struct Receiver {
    std::vector<std::string> pieces;
    std::function<void(AsyncSocket*)> then = [](AsyncSocket*) {};
    char buffer[64];

    static void Take(void* data, int32_t length, AsyncSocket* socket, void* clientData) {
        auto* receiver = static_cast<Receiver*>(clientData);
        receiver->pieces.emplace_back(static_cast<char*>(data), static_cast<size_t>(length));
        const auto then = receiver->then;  // may put another in its place
        then(socket);
    }
};

TEST_F(PairTest, ARequestRepeatsUntilItIsCancelled) {
    using Pieces = std::vector<std::string>;
    Receiver receiver;
    ASSERT_EQ(AsyncSocket_Recv(socket, receiver.buffer, 3, Receiver::Take, &receiver), 0U);
    // Of the 7 bytes the repeating request delivers abc and def, and g stays as the start of a
    // third piece.
    WritePeer("abcdefg");
    EXPECT_TRUE(poll.WaitFor([&] { return receiver.pieces == Pieces{"abc", "def"}; }));
    int32_t received = 0;
    void* buffer = nullptr;
    EXPECT_TRUE(poll.WaitFor([&] {
        // The poll thread may not have read the g yet, so the request is cancelled and made again
        // until 1 byte is reported. That byte goes to whoever cancels: the next piece begins with
        // h.
        AsyncSocket_CancelRecv(socket, &received, &buffer, nullptr);
        AsyncSocket_Recv(socket, receiver.buffer, 3, Receiver::Take, &receiver);
        return received == 1 && buffer == receiver.buffer;
    }));
    receiver.then = [](AsyncSocket* self) {
        AsyncSocket_CancelRecv(self, nullptr, nullptr, nullptr);
    };
    // Cancelled in its next callback, the request takes hij and leaves klm for the one after it.
    WritePeer("hijklm");
    EXPECT_TRUE(poll.WaitFor([&] { return receiver.pieces.size() == 3; }));

    // What nobody asked for waits for the next request.
    receiver.then = [](AsyncSocket* self) { AsyncSocket_Close(self); };
    ASSERT_EQ(AsyncSocket_Recv(socket, receiver.buffer, 2, Receiver::Take, &receiver), 0U);
    EXPECT_TRUE(poll.WaitFor([&] { return receiver.pieces.size() == 4; }));
    EXPECT_EQ(receiver.pieces, (Pieces{"abc", "def", "hij", "kl"}));
    EXPECT_TRUE(events.errors.empty());
}

TEST_F(PairTest, PeekingTakesNothing) {
    Receiver receiver;
    ASSERT_EQ(AsyncSocket_Peek(socket, receiver.buffer, 2, Receiver::Take, &receiver), 0U);
    WritePeer("abcd");
    // A peek is served once and doesn't repeat; otherwise the list at the end would hold more than
    // the two ab.
    EXPECT_TRUE(poll.WaitFor([&] { return receiver.pieces.size() == 1; }));
    // Goes on to look further, and then to read, from within the callback.
    receiver.then = [&](AsyncSocket* self) {
        // Replaces the function that is running, which works because Take calls a copy. The last
        // read still starts at a, so the peeks before it took nothing.
        receiver.then = [&](AsyncSocket* again) {
            receiver.then = [](AsyncSocket*) {};
            AsyncSocket_Recv(again, receiver.buffer, 4, Receiver::Take, &receiver);
        };
        AsyncSocket_Peek(self, receiver.buffer, 3, Receiver::Take, &receiver);
    };
    ASSERT_EQ(AsyncSocket_Peek(socket, receiver.buffer, 2, Receiver::Take, &receiver), 0U);
    EXPECT_TRUE(poll.WaitFor([&] { return receiver.pieces.size() == 4; }));
    EXPECT_EQ(receiver.pieces, (std::vector<std::string>{"ab", "ab", "abc", "abcd"}));
    AsyncSocket_Close(socket);
}

TEST_F(PairTest, APeerThatLeavesIsReportedOnce) {
    Receiver receiver;
    AsyncSocket_Recv(socket, receiver.buffer, 4, Receiver::Take, &receiver);
    // These are 2 of the 4 bytes wanted, so the request never completes and no piece is delivered.
    WritePeer("ab");
    close(std::exchange(peer, -1));
    EXPECT_TRUE(poll.WaitFor([&] { return !events.errors.empty(); }));
    // Gives a repeated report time to show up; the count of 2 further down allows one for the
    // disconnect and one for the failed send.
    usleep(20000);
    int32_t count = 0;
    Sends sends;
    EXPECT_EQ(AsyncSocket_RecvBlocking(socket, receiver.buffer, 4, &count, 100),
              ASYNCSOCKET_REMOTE_DISCONNECT);
    EXPECT_EQ(AsyncSocket_SendBlocking(socket, "x", 1, &count, 100), ASYNCSOCKET_REMOTE_DISCONNECT);
    // Accepted at first, and the failure is then reported through the error function. The send's
    // own callback comes with 0 bytes, at the latest in Close.
    EXPECT_EQ(AsyncSocket_Send(socket, "x", 1, Sends::Count, &sends), ASYNCSOCKET_SUCCESS);
    EXPECT_TRUE(poll.WaitFor([&] { return events.errors.size() == 2; }));
    EXPECT_EQ(events.errors, std::vector(2, ASYNCSOCKET_REMOTE_DISCONNECT));
    EXPECT_TRUE(receiver.pieces.empty());
    AsyncSocket_Close(socket);
    EXPECT_EQ(sends.callbacks, 1);
    EXPECT_EQ(sends.bytes, 0);
}

TEST_F(PairTest, ClosingOneWayLeavesTheOtherOpen) {
    Receiver receiver;
    EXPECT_EQ(AsyncSocket_CloseWrite(socket), ASYNCSOCKET_SUCCESS);
    EXPECT_EQ(AsyncSocket_GetState(socket), AsyncSocketConnectedRdonly);
    EXPECT_EQ(ReadPeer(1), "");
    EXPECT_EQ(AsyncSocket_Send(socket, "x", 1, nullptr, nullptr), ASYNCSOCKET_NOT_CONNECTED);
    EXPECT_EQ(AsyncSocket_CloseWrite(socket), ASYNCSOCKET_INVALID);
    WritePeer("abc");
    int32_t count = 0;
    EXPECT_EQ(AsyncSocket_RecvBlocking(socket, receiver.buffer, 3, &count, 1000), 0U);
    EXPECT_EQ(count, 3);
    AsyncSocket_Close(socket);
}

TEST_F(PairTest, ACloseEndsEveryWait) {
    const std::string block(1000000, 'x');
    char buffer[4];
    int32_t count;
    Receiver receiver;
    // The functions look at the member socket when they run, so they act on the new one of each
    // round. None would end by itself in time: -1 sets no limit, and 60000 is far longer than the
    // test waits.
    const std::function<AsyncSocketError()> waits[] = {
        [&] { return AsyncSocket_RecvBlocking(socket, buffer, 4, &count, -1); },
        [&] { return AsyncSocket_SendBlocking(socket, block.data(), 1000000, &count, -1); },
        [&] { return AsyncSocket_Flush(socket, -1); },
        [&] { return AsyncSocket_DoOneMsg(socket, true, -1); },
        [&] { return AsyncSocket_TCPDrainRecv(socket, 60000); },
        [&] { return AsyncSocket_WaitForReadMultiple(&socket, 1, -1, &count); },
    };
    for (const auto& wait : waits) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        const AsyncSocketPollParams params = poll.params();
        // Each round has a fresh socket, as a close ends the one before. The socket that it
        // replaces is closed right here.
        AsyncSocket* const first =
            std::exchange(socket, AsyncSocket_AttachToFd(ends[0], &params, nullptr));
        AsyncSocket_Close(first);
        AsyncSocket_SetErrorFn(socket, Events::Failed, &events);
        AsyncSocket_Recv(socket, receiver.buffer, 4, Receiver::Take, &receiver);
        // The peer doesn't read, so the send stays queued and a flush has something to wait for.
        AsyncSocket_Send(socket, block.data(), 1000000, nullptr, nullptr);
        std::atomic<bool> isWaiting = false;
        std::atomic<bool> isOver = false;
        std::thread waiting([&] {
            isWaiting = true;
            const AsyncSocketError error = wait();
            isOver = true;
            EXPECT_EQ(error, ASYNCSOCKET_CLOSED) << &wait - waits;
        });
        while (!isWaiting) {
            std::this_thread::yield();
        }
        usleep(50000);  // until it is in the call
        EXPECT_FALSE(isOver) << &wait - waits;
        AsyncSocket* const closing = socket;
        EXPECT_EQ(AsyncSocket_Close(closing), ASYNCSOCKET_SUCCESS);
        // Has to end before the member is assigned again, as the waiting function reads it.
        waiting.join();
        close(ends[1]);
        const AsyncSocketPollParams again = poll.params();
        // Keeps a live socket in the member for the next round to replace. It gets a duplicate,
        // because the destructor closes peer itself.
        socket = AsyncSocket_AttachToFd(dup(peer), &again, nullptr);
    }
    AsyncSocket_Close(socket);
    EXPECT_TRUE(events.errors.empty());
}

TEST_F(PairTest, WaitsServeRequestsAndEndInTime) {
    char buffer[4];
    int32_t count = -1;
    EXPECT_EQ(AsyncSocket_RecvBlocking(socket, buffer, 4, &count, 0), ASYNCSOCKET_TIMEOUT);
    WritePeer("ab");
    // The timeout doesn't put back what has arrived: ab is counted and gone, so the next call gets
    // cd alone.
    EXPECT_EQ(AsyncSocket_RecvBlocking(socket, buffer, 4, &count, 10), ASYNCSOCKET_TIMEOUT);
    EXPECT_EQ(count, 2);
    WritePeer("cd");
    EXPECT_EQ(AsyncSocket_RecvPartialBlocking(socket, buffer, 4, &count, -1), 0U);
    EXPECT_EQ(count, 2);

    // Nobody wants the bytes, and the poll loop isn't told of them either.
    WritePeer("efgh");
    EXPECT_EQ(AsyncSocket_DoOneMsg(socket, true, 1000), ASYNCSOCKET_SUCCESS);
    Receiver receiver;
    {
        // With the lock held the poll thread can't serve the request, so it's DoOneMsg that
        // delivers ef, one piece for the call.
        const MXUserRecGuard locked(poll.lock());
        AsyncSocket_Recv(socket, receiver.buffer, 2, Receiver::Take, &receiver);
        EXPECT_EQ(AsyncSocket_DoOneMsg(socket, true, 1000), ASYNCSOCKET_SUCCESS);
        EXPECT_EQ(receiver.pieces.size(), 1U);
        receiver.then = [](AsyncSocket* self) {
            int32_t none;
            // From within a receive callback a further message is refused with BUSY. The cancel
            // then stops the request after gh.
            EXPECT_EQ(AsyncSocket_DoOneMsg(self, true, 0), ASYNCSOCKET_BUSY);
            EXPECT_EQ(AsyncSocket_CancelRecv(self, &none, nullptr, nullptr), 0U);
        };
        EXPECT_EQ(AsyncSocket_TCPDrainRecv(socket, 1000), ASYNCSOCKET_SUCCESS);
    }
    EXPECT_EQ(receiver.pieces, (std::vector<std::string>{"ef", "gh"}));
    AsyncSocket_Close(socket);
}

TEST_F(PairTest, WaitsForTheFirstOfSeveral) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    // A lock of its own makes the wait deal with two different locks at a time.
    MXUserRecLock* otherLock = MXUser_CreateRecLock("other", 0);
    const AsyncSocketPollParams params = {.lock = otherLock};
    AsyncSocket* other = AsyncSocket_AttachToFd(ends[0], &params, nullptr);
    AsyncSocket* sockets[] = {socket, other, nullptr};
    int32_t ready = -1;
    EXPECT_EQ(AsyncSocket_WaitForReadMultiple(sockets, 0, 0, &ready), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_WaitForReadMultiple(sockets, 3, 0, &ready), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_WaitForReadMultiple(sockets, 2, 5, &ready), ASYNCSOCKET_TIMEOUT);
    std::vector<std::thread> threads;
    // Two threads name the sockets in opposite orders. If the locks were taken in the order given,
    // each thread could hold the lock that the other wants, and both would stand still.
    for (const bool reversed : {false, true}) {
        threads.emplace_back([&, reversed] {
            AsyncSocket* both[] = {sockets[reversed], sockets[!reversed]};
            for (int i = 0; i < 300; i++) {
                int32_t first = -1;
                EXPECT_EQ(AsyncSocket_WaitForReadMultiple(both, 2, -1, &first), 0U);
                EXPECT_EQ(both[first], other);
            }
        });
    }
    usleep(5000);
    // Nobody reads this byte, so the socket stays readable for all 600 waits.
    EXPECT_EQ(write(ends[1], "x", 1), 1);
    for (std::thread& thread : threads) {
        thread.join();
    }
    AsyncSocket_Close(other);
    AsyncSocket_Close(socket);
    MXUser_DestroyRecLock(otherLock);
    close(ends[1]);
}

TEST_F(PairTest, DescriptorsTravelBehindTheData) {
    int passed[2];
    ASSERT_EQ(pipe(passed), 0);
    const AsyncSocketPollParams params = poll.params();
    // The library owns this end now, so the member is set to -1 to keep the destructor from
    // closing it twice.
    AsyncSocket* other = AsyncSocket_AttachToFd(std::exchange(peer, -1), &params, nullptr);
    AsyncSocket_SetErrorFn(other, Events::Failed, &events);
    Receiver receiver;
    Sends sends;
    // 11 bytes for a text of 10: a zero byte follows the data, as the comparison shows, while the
    // sender's callback counts just its own 10.
    ASSERT_EQ(AsyncSocket_RecvPassedFd(other, receiver.buffer, 11, Receiver::Take, &receiver), 0U);
    ASSERT_EQ(AsyncSocket_SendWithFd(socket, "0123456789", 10, passed[1], Sends::Count, &sends),
              0U);
    EXPECT_TRUE(poll.WaitFor([&] { return !receiver.pieces.empty() && sends.callbacks == 1; }));
    EXPECT_EQ(receiver.pieces[0], std::string("0123456789\0", 11));
    EXPECT_EQ(sends.bytes, 10);
    const int32_t received = AsyncSocket_GetReceivedFd(other);
    // A received descriptor is handed out once and belongs to the caller, which closes it along
    // with both ends of the pipe.
    EXPECT_EQ(AsyncSocket_GetReceivedFd(other), -1);
    EXPECT_EQ(write(received, "!", 1), 1);
    char byte = 0;
    EXPECT_EQ(read(passed[0], &byte, 1), 1);
    EXPECT_EQ(byte, '!');
    for (const int descriptor : {received, passed[0], passed[1]}) {
        close(descriptor);
    }
    AsyncSocket_Close(other);
    AsyncSocket_Close(socket);
}

// Sockets are closed at random moments, by their callbacks and by another thread, while they talk.
TEST(AsyncSocket, MayBeClosedAtAnyMoment) {
    const PollThread poll;
    const AsyncSocketPollParams params = poll.params();
    std::minstd_rand random(7);
    for (int round = 0; round < 150; round++) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        Talker talkers[] = {Talker(3000000, 1), Talker(3000000, 2)};
        {
            // Keeps the lock until both ends have begun; without it, one could get callbacks while
            // the other isn't attached.
            const MXUserRecGuard locked(poll.lock());
            for (int i = 0; i < 2; i++) {
                AsyncSocket* socket = AsyncSocket_AttachToFd(ends[i], &params, nullptr);
                AsyncSocket_SetSendLowLatencyMode(socket, round % 2 == 0);
                talkers[i].Start(socket);
            }
        }
        usleep(static_cast<useconds_t>(random() % 2000));
        // The lock is released between the two, so the second one may still talk to a closed peer.
        // Both have to be closed before the round ends, because their callbacks point to these
        // objects.
        for (Talker& talker : talkers) {
            const MXUserRecGuard locked(poll.lock());
            talker.Close();
        }
    }
}

TEST(AsyncSocket, ListensWithBothFamiliesOnOnePort) {
    // "localhost" needs an IPv6 address, for this thread's own view of the file systems.
    const TempDir folder;
    WriteFile(folder / "hosts", "127.0.0.1 localhost\n::1 localhost\n");
    // Mounts become private before the bind, so that the changed hosts file isn't passed on to the
    // rest of the system. This takes rights that a normal user lacks, hence the skip.
    if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
        mount((folder / "hosts").c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) != 0) {
        GTEST_SKIP() << "may not mount";
    }
    const PollThread poll;
    const AsyncSocketPollParams params = poll.params();
    // Null stands for any address. The last text is a label and isn't used as an address: its
    // leading colon selects the loopback function.
    for (const char* address :
         {static_cast<const char*>(nullptr), "localhost", "::1 and 127.0.0.1"}) {
        SCOPED_TRACE(address == nullptr ? "any" : address);
        Events accepted;
        Events connected;
        AsyncSocketError error = ASYNCSOCKET_GENERIC;
        const bool isLoopback = address != nullptr && *address == ':';
        AsyncSocket* listener =
            isLoopback
                ? AsyncSocket_ListenLoopback(0, Events::Connected, &accepted, &params, &error)
                : AsyncSocket_Listen(address, 0, Events::Connected, &accepted, &params, &error);
        ASSERT_NE(listener, nullptr);
        EXPECT_EQ(error, ASYNCSOCKET_SUCCESS);
        const auto port = static_cast<uint32_t>(AsyncSocket_GetPort(listener));
        AsyncSocket* clients[2];
        for (int i = 0; i < 2; i++) {
            const MXUserRecGuard locked(poll.lock());
            clients[i] = AsyncSocket_Connect(i == 0 ? "::1" : "127.0.0.1", port, Events::Connected,
                                             &connected, 0, &params, nullptr);
            ASSERT_NE(clients[i], nullptr);
            AsyncSocket_SetErrorFn(clients[i], Events::Failed, &connected);
        }
        EXPECT_TRUE(poll.WaitFor(
            [&] { return accepted.connected.size() == 2 && connected.connected.size() == 2; }));
        const MXUserRecGuard locked(poll.lock());
        std::string peers;
        for (AsyncSocket* socket : accepted.connected) {
            char* text = nullptr;
            uint32_t peerPort = 0;
            EXPECT_EQ(AsyncSocket_GetRemoteIPStr(socket, &text), ASYNCSOCKET_SUCCESS);
            EXPECT_EQ(AsyncSocket_GetRemotePort(socket, &peerPort), ASYNCSOCKET_SUCCESS);
            EXPECT_NE(peerPort, 0U);
            peers += text;
            free(text);
            AsyncSocket_Close(socket);
        }
        EXPECT_TRUE(peers == "::1127.0.0.1" || peers == "127.0.0.1::1") << peers;
        // The port stays taken until both listeners are gone.
        EXPECT_EQ(AsyncSocket_Listen("127.0.0.1", port, IgnoreConnect, nullptr, &params, &error),
                  nullptr);
        EXPECT_EQ(error, ASYNCSOCKET_BIND_IN_USE);
        for (AsyncSocket* socket : clients) {
            AsyncSocket_Close(socket);
        }
        EXPECT_EQ(AsyncSocket_Close(listener), ASYNCSOCKET_SUCCESS);
        // One close has to end the listening in both families, so both are tried. Connect may fail
        // at once with null or later in the wait.
        for (const char* host : {"::1", "127.0.0.1"}) {
            const MXUserRecGuard locked(poll.lock());
            AsyncSocket* client =
                AsyncSocket_Connect(host, port, IgnoreConnect, nullptr, 0, &params, nullptr);
            if (client != nullptr) {
                EXPECT_NE(AsyncSocket_WaitForConnection(client, 1000), ASYNCSOCKET_SUCCESS);
                AsyncSocket_Close(client);
            }
        }
    }
}

// Many clients use up the descriptors: the listener stays, and serves those that waited.
TEST(AsyncSocket, AListenerOutlivesAShortageOfDescriptors) {
    const PollThread poll;
    const AsyncSocketPollParams params = poll.params();
    Events accepted;
    AsyncSocket* listener =
        AsyncSocket_Listen("127.0.0.1", 0, Events::Connected, &accepted, &params, nullptr);
    ASSERT_NE(listener, nullptr);
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {.sin_family = AF_INET,
                           .sin_port = htons(static_cast<uint16_t>(AsyncSocket_GetPort(listener))),
                           .sin_addr = {htonl(INADDR_LOOPBACK)}};
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // dup returns the lowest free number. A limit of that number allows just the ones below it,
    // and these are taken: with 12 returned, 0 to 11 are in use and a 13th descriptor is refused.
    const int highest = dup(client);
    close(highest);
    const rlimit full = {static_cast<rlim_t>(highest), limit.rlim_max};
    {
        const LogCapture log;
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &full), 0);
        // The kernel completes the connection by itself and keeps it in the listener's queue, so
        // this works although accept fails.
        ASSERT_EQ(connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        usleep(50000);
        EXPECT_TRUE(log.has("accept failed"));
        // The waiting connection keeps the listener readable. Retrying without a pause would fill
        // the log within the 50 ms.
        EXPECT_LT(log.entries().size(), 10U);
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    }
    EXPECT_TRUE(poll.WaitFor([&] { return accepted.connected.size() == 1; }));
    AsyncSocket_Close(accepted.connected[0]);
    AsyncSocket_Close(listener);
    close(client);
}

TEST(AsyncSocket, CanConnectAndAcceptWithoutAPollLoop) {
    Poll_InitDefault();
    Events events;
    AsyncSocket* listener =
        AsyncSocket_Listen("127.0.0.1", 0, Events::Connected, &events, nullptr, nullptr);
    const auto port = static_cast<uint32_t>(AsyncSocket_GetPort(listener));
    // No loop runs here, so the waits themselves have to accept and connect; with a time of 0 and
    // no client there's nothing to do but time out.
    EXPECT_EQ(AsyncSocket_WaitForConnection(listener, 0), ASYNCSOCKET_TIMEOUT);
    AsyncSocket* client =
        AsyncSocket_Connect("127.0.0.1", port, Events::Connected, &events, 0, nullptr, nullptr);
    // Counts as connecting until a wait or the loop has looked at it, so a send is still refused.
    EXPECT_EQ(AsyncSocket_GetState(client), AsyncSocketConnecting);
    EXPECT_EQ(AsyncSocket_Send(client, "x", 1, nullptr, nullptr), ASYNCSOCKET_NOT_CONNECTED);
    EXPECT_EQ(AsyncSocket_WaitForConnection(client, 1000), ASYNCSOCKET_SUCCESS);
    EXPECT_EQ(AsyncSocket_WaitForConnection(listener, 1000), ASYNCSOCKET_SUCCESS);
    EXPECT_EQ(AsyncSocket_WaitForConnection(client, 0), ASYNCSOCKET_SUCCESS);
    ASSERT_EQ(events.connected.size(), 2U);
    // The client's callback came in the first wait, the listener's in the second, so entry 1 is
    // the accepted socket.
    EXPECT_EQ(events.connected[0], client);
    EXPECT_EQ(AsyncSocket_SendBlocking(client, "abc", 3, nullptr, 1000), ASYNCSOCKET_SUCCESS);
    char buffer[3];
    EXPECT_EQ(AsyncSocket_RecvBlocking(events.connected[1], buffer, 3, nullptr, 1000), 0U);
    AsyncSocket_Close(events.connected[1]);
    AsyncSocket_Close(client);
    AsyncSocket_Close(listener);

    // A refusal, told by the wait, and by the poll loop.
    client =
        AsyncSocket_Connect("127.0.0.1", port, Events::Connected, &events, 0, nullptr, nullptr);
    // The refusal may come within Connect already. Otherwise the wait returns the general error,
    // while the poll loop gives the more exact one to the error function.
    if (client != nullptr) {
        EXPECT_EQ(AsyncSocket_WaitForConnection(client, 1000), ASYNCSOCKET_GENERIC);
        AsyncSocket_Close(client);
        client =
            AsyncSocket_Connect("127.0.0.1", port, Events::Connected, &events, 0, nullptr, nullptr);
        AsyncSocket_SetErrorFn(client, Events::Failed, &events);
        while (events.errors.empty()) {
            Poll_LoopTimeout(false, nullptr, 0, 100000);
        }
        EXPECT_EQ(events.errors[0], ASYNCSOCKET_CONNECT);
        AsyncSocket_Close(client);
    }
    Poll_Exit();
}

TEST(AsyncSocket, RefusesWhatItCantDo) {
    Poll_InitDefault();
    const LogCapture log;
    AsyncSocketError error = ASYNCSOCKET_SUCCESS;
    EXPECT_EQ(AsyncSocket_Connect(nullptr, 1, IgnoreConnect, nullptr, 0, nullptr, &error), nullptr);
    EXPECT_EQ(error, ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_Connect("127.0.0.1", 65536, IgnoreConnect, nullptr, 0, nullptr, &error),
              nullptr);
    EXPECT_EQ(error, ASYNCSOCKET_ADDRESS_UNRESOLVABLE);
    EXPECT_EQ(
        AsyncSocket_ConnectWithFd("127.0.0.1", 1, 0, IgnoreConnect, nullptr, 0, nullptr, &error),
        nullptr);
    EXPECT_EQ(error, ASYNCSOCKET_INVALID);
    const TempDir folder;
    const std::string base = folder.path() + "/";
    // A Unix domain address has room for 108 bytes on Linux, with the zero at the end, so a path
    // of 107 characters is the longest that works. The name is padded to reach exactly these
    // lengths.
    for (const size_t length : {108, 107}) {
        const std::string path = base + std::string(length - base.size(), 's');
        AsyncSocket* listener =
            AsyncSocket_ListenSocketUDS(path.c_str(), IgnoreConnect, nullptr, nullptr, &error);
        EXPECT_EQ(listener != nullptr, length == 107);
        if (listener != nullptr) {
            EXPECT_EQ(AsyncSocket_GetPort(listener), -1);
            AsyncSocket_Close(listener);
        }
    }

    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    AsyncSocket* socket = AsyncSocket_AttachToFd(ends[0], nullptr, nullptr);
    char buffer[4];
    const AsyncSocketRecvFn received = [](void*, int32_t, AsyncSocket*, void*) {};
    // Refused because no error function is set yet. The next three calls have one and fail on a
    // length of 0 or a null callback.
    EXPECT_EQ(AsyncSocket_Recv(socket, buffer, 4, received, nullptr), ASYNCSOCKET_INVALID);
    AsyncSocket_SetErrorFn(socket, Ignore, nullptr);
    EXPECT_EQ(AsyncSocket_Recv(socket, buffer, 0, received, nullptr), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_Recv(socket, buffer, 4, nullptr, nullptr), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_Send(socket, buffer, 0, nullptr, nullptr), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_GetNetworkStats(socket, nullptr), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_GetSNIHostname(socket, nullptr), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_GetWebSocketError(socket), -1);
    EXPECT_EQ(AsyncSocket_SetOption(socket, 1002, 0, buffer, 1), ASYNCSOCKET_INVALID);
    EXPECT_EQ(AsyncSocket_SetOption(socket, SOL_SOCKET, SO_LINGER, buffer, 4), ASYNCSOCKET_INVALID);
    EXPECT_TRUE(AsyncSocket_EstablishMinBufferSizes(socket, 4096, 4096));
    AsyncSocket_Close(socket);
    close(ends[1]);

    EXPECT_EQ(AsyncSocket_GetID(nullptr), 5U);
    EXPECT_EQ(AsyncSocket_GetFd(nullptr), -1);
    EXPECT_EQ(AsyncSocket_GetPort(nullptr), -1);
    EXPECT_FALSE(AsyncSocket_ConnectSSL(nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(AsyncSocket_Close(nullptr), ASYNCSOCKET_INVALID);
    EXPECT_STREQ(AsyncSocket_Err2String(0), "Success");
    EXPECT_STREQ(AsyncSocket_Err2String(21), "Invalid or not supported type proxy");
    // 7 is a gap below the known 21, and 22 is past it; both give the same text and a line in the
    // log.
    for (const uint32_t code : {7, 22}) {
        EXPECT_STREQ(AsyncSocket_Err2String(code), "Unknown error");
        EXPECT_TRUE(log.has("AsyncSocket_MsgError was passed bad code " + std::to_string(code)));
    }
    Poll_Exit();
}

TEST(AsyncSocket, KeepsConnectionsAlive) {
    Poll_InitDefault();
    const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
    AsyncSocket* socket = AsyncSocket_AttachToFd(descriptor, nullptr, nullptr);
    // The interval is derived from the idle time: 150 gives 1 and 300 gives 3, and 0 leads to the
    // same interval as 300. It's read back as a socket option.
    const struct {
        int32_t idle;
        int interval;
    } cases[] = {{150, 1}, {300, 3}, {0, 3}};
    for (const auto& each : cases) {
        EXPECT_TRUE(AsyncSocket_SetKeepAlive(socket, each.idle));
        int value = 0;
        uint32_t length = sizeof value;
        EXPECT_EQ(AsyncSocket_GetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, &value, &length), 0U);
        EXPECT_EQ(value, each.interval);
    }
    EXPECT_EQ(AsyncSocket_SetTCPTimeouts(socket, 10, 2, 3), ASYNCSOCKET_SUCCESS);
    EXPECT_EQ(AsyncSocket_UseNodelay(socket, true), ASYNCSOCKET_SUCCESS);
    AsyncSocket_Close(socket);
    EXPECT_FALSE(AsyncSocket_SetKeepAlive(nullptr, 1));
    Poll_Exit();
}

// A host's own poll loop: calls back once for each registration, and never under the lock.
class HostPoll : public IVmStorePoll {
public:
    HostPoll() : IVmStorePoll{{}, AddSocketTo, RemoveSocketFrom, AddTimerTo, RemoveTimerFrom} {}

    bool Turn() {
        // Takes the list away first, because a callback may register itself again while the loop
        // runs. Entries that weren't ready are put back; the others are used up.
        const std::vector<Entry> entries = std::exchange(mEntries, {});
        bool ran = false;
        for (const Entry& entry : entries) {
            const short wanted = entry.event == VMSTOREPOLL_READ ? POLLIN : POLLOUT;
            pollfd polled = {entry.descriptor, wanted, 0};
            // Event 0 marks a timer, which runs in each turn whatever its delay. The time of 0
            // makes poll look without waiting.
            if (entry.event == 0 || ::poll(&polled, 1, 0) == 1) {
                entry.callback(entry.data);
                ran = true;
            } else {
                mEntries.push_back(entry);
            }
        }
        return ran;
    }
    size_t size() const {
        return mEntries.size();
    }

private:
    struct Entry {
        uint32_t event;
        PollerFunction callback;
        void* data;
        int32_t descriptor;
    };
    static int32_t AddSocketTo(IVmStorePoll* self, uint32_t event, PollerFunction callback,
                               void* data, int32_t descriptor) {
        static_cast<HostPoll*>(self)->mEntries.push_back({event, callback, data, descriptor});
        return 0;
    }
    static bool RemoveSocketFrom(IVmStorePoll* self, uint32_t event, PollerFunction callback,
                                 void* data) {
        return std::erase_if(static_cast<HostPoll*>(self)->mEntries, [&](const Entry& entry) {
                   return entry.event == event && entry.callback == callback && entry.data == data;
               }) != 0;
    }
    static int32_t AddTimerTo(IVmStorePoll* self, PollerFunction callback, void* data, int64_t) {
        return AddSocketTo(self, 0, callback, data, -1);
    }
    static bool RemoveTimerFrom(IVmStorePoll* self, PollerFunction callback, void* data) {
        return RemoveSocketFrom(self, 0, callback, data);
    }

    std::vector<Entry> mEntries;
};

TEST(AsyncSocket, WorksWithAPollLoopOfTheHost) {
    MXUserRecLock* lock = MXUser_CreateRecLock("test", 0);
    HostPoll poll;
    const AsyncSocketPollParams params = {.lock = lock, .iPoll = &poll};
    Talker server(300000, 2);
    Talker client(300000, 1);
    Beginning beginnings[] = {{&server, nullptr}, {&client, nullptr}};
    AsyncSocket* listener =
        AsyncSocket_Listen("127.0.0.1", 0, Beginning::Begin, &beginnings[0], &params, nullptr);
    AsyncSocket_Connect("127.0.0.1", static_cast<uint32_t>(AsyncSocket_GetPort(listener)),
                        Beginning::Begin, &beginnings[1], 0, &params, nullptr);
    // One thread turns the loop for both ends. The count starts again with each turn that ran
    // something, so the test gives up only after 10000 idle turns in a row.
    for (int idle = 0; idle < 10000 && !(server.isDone() && client.isDone());) {
        idle = poll.Turn() ? 0 : idle + 1;
    }
    EXPECT_TRUE(server.isDone() && client.isDone());
    server.Close();
    client.Close();
    AsyncSocket_Close(listener);
    // The closes have to take back their registrations, or the loop would call into sockets that
    // are gone.
    EXPECT_EQ(poll.size(), 0U);
    MXUser_DestroyRecLock(lock);  // a reference left behind would be a leak
}

}  // namespace
