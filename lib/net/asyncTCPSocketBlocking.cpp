// Working with stream sockets without the poll loop.
//
// Each wait releases the socket's lock. Afterwards the socket may have been closed by others, whose
// close ends the wait.
#include <errno.h>
#include <poll.h>

#include <algorithm>
#include <bit>
#include <span>
#include <vector>

#include "base/hostType.h"
#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"

namespace {

uint64_t NowMs() {
    return Hostinfo_SystemTimerNS() / 1000000;
}

using Sockets = std::span<AsyncTCPSocket* const>;

// Waits for the sockets with the locks released. The result is that of poll().
int WaitUnlocked(Sockets sockets, std::vector<pollfd>& polled, const AsyncSocketLocks& locks,
                 int32_t timeoutMs) {
    // While the lock is released, the reference keeps the record alive, and the count makes
    // EndStream shut the connection down, without which poll() could sleep on after a close.
    // `polled` holds copies of the descriptors, so no field is read unlocked.
    for (AsyncTCPSocket* socket : sockets) {
        AsyncSocketAddRef(socket);
        socket->waiters++;
    }
    locks.Release();
    const int count = poll(polled.data(), polled.size(), timeoutMs);
    // Taking the locks and releasing references may change errno, which PollWork still tests for
    // EINTR.
    const int error = errno;
    locks.Acquire();
    for (AsyncTCPSocket* socket : sockets) {
        socket->waiters--;
        AsyncSocketRelease(socket);
    }
    errno = error;
    return count;
}

// Asks each socket, since PollWork doesn't say which one failed. Reading SO_ERROR clears it in the
// kernel, so `genericErrno` keeps the value.
void LogSocketErrors(Sockets sockets, const char* function) {
    for (AsyncTCPSocket* socket : sockets) {
        int error = 0;
        socklen_t length = sizeof error;
        if (getsockopt(socket->fd, SOL_SOCKET, SO_ERROR, &error, &length) != 0) {
            socket->genericErrno = errno;
            Log("SOCKET %d (%d) %s: Last socket error %d: %s\n", socket->id, socket->fd, function,
                errno, Err_ErrString());
        } else if (error != 0) {
            socket->genericErrno = error;
            Log("SOCKET %d (%d) %s: Socket error lookup returned %d: %s\n", socket->id, socket->fd,
                function, error, Err_Errno2String(error));
        }
    }
}

// The caller holds all the locks and a reference on `owner`, which may be the parent of the
// sockets.
AsyncSocketError PollWork(Sockets sockets, const AsyncTCPSocket* owner,
                          const AsyncSocketLocks& locks, bool read, int32_t timeoutMs,
                          AsyncTCPSocket** ready) {
    static constexpr char function[] = "AsyncTCPSocketPollWork";
    const auto isClosed = [](const AsyncTCPSocket* socket) {
        return socket->state == AsyncSocketClosed;
    };
    // One deadline for all rounds, so that signals don't prolong the wait: with 1000 ms and a
    // signal after 300, the next poll() gets 700.
    const SocketDeadline deadline(timeoutMs);
    std::vector<pollfd> polled(sockets.size());
    while (true) {
        // A closed socket has the descriptor -1, which poll() ignores, so the wait could last the
        // whole time.
        if (isClosed(owner) || std::any_of(sockets.begin(), sockets.end(), isClosed)) {
            return ASYNCSOCKET_CLOSED;
        }
        for (size_t i = 0; i < sockets.size(); i++) {
            // Bytes that the TLS layer has already read are no longer in the kernel, and poll()
            // wouldn't report them.
            if (read && SSL_Pending(sockets[i]->sslSock) > 0) {
                *ready = sockets[i];
                return ASYNCSOCKET_SUCCESS;
            }
            polled[i] = {sockets[i]->fd, static_cast<short>(read ? POLLIN : POLLOUT), 0};
        }
        const int count = WaitUnlocked(sockets, polled, locks, deadline.Left());
        // Checked before the result of poll(), because the shutdown in a close makes the
        // descriptor look ready.
        if (isClosed(owner) || std::any_of(sockets.begin(), sockets.end(), isClosed)) {
            return ASYNCSOCKET_CLOSED;
        }
        if (count > 0) {
            break;
        }
        if (count == 0) {
            Log("SOCKET %d (%d) %s: Timeout waiting for a ready socket.\n", owner->id, owner->fd,
                function);
            return ASYNCSOCKET_TIMEOUT;
        }
        if (errno != EINTR) {
            const int error = errno;
            for (AsyncTCPSocket* socket : sockets) {
                socket->genericErrno = error;
            }
            Log("SOCKET %d (%d) %s: Failed with error %d: %s\n", owner->id, owner->fd, function,
                error, Err_Errno2String(error));
            return ASYNCSOCKET_GENERIC;
        }
        Log("SOCKET %d (%d) %s: Socket interrupted by a signal.\n", owner->id, owner->fd, function);
    }
    // An error on one socket fails the whole call, even when another is ready.
    if (std::any_of(polled.begin(), polled.end(),
                    [](const pollfd& each) { return each.revents & (POLLERR | POLLNVAL); })) {
        LogSocketErrors(sockets, function);
        return ASYNCSOCKET_GENERIC;
    }
    for (size_t i = 0; i < polled.size(); i++) {
        // The first in the list wins: if 0 and 2 are ready, 0 is reported. POLLHUP comes unasked
        // and counts as ready, so that the caller's next read finds the end of the connection.
        if (polled[i].revents & (polled[i].events | POLLHUP)) {
            *ready = sockets[i];
            return ASYNCSOCKET_SUCCESS;
        }
    }
    Log("SOCKET %d (%d) %s: Failed to return a ready socket.\n", owner->id, owner->fd, function);
    return ASYNCSOCKET_GENERIC;
}

// Reads first and waits when nothing is there. `received` is kept up to date and holds for
// failures too: for 10 bytes, of which 4 come in time, the result is ASYNCSOCKET_TIMEOUT with 4.
// With `partial` the same 4 bytes are a success.
AsyncSocketError Receive(AsyncTCPSocket* socket, void* buffer, int32_t length, int32_t* received,
                         int32_t timeoutMs, bool partial) {
    int32_t none;
    int32_t* const count = received == nullptr ? &none : received;
    *count = 0;
    if (buffer == nullptr || length <= 0) {
        Warning("SOCKET Recv called with invalid arguments!\n");
        return ASYNCSOCKET_INVALID;
    }
    if (!socket->isOpen()) {
        Warning("SOCKET %d (%d) recv called but state is not connected!\n", socket->id, socket->fd);
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    const SocketDeadline deadline(timeoutMs);
    while (true) {
        // `sslSock` is NULL after a close, but a close during the wait makes AsyncTCPSocketPoll
        // return ASYNCSOCKET_CLOSED, so the loop doesn't come back here.
        const int32_t result =
            SSL_Read(socket->sslSock, static_cast<char*>(buffer) + *count, length - *count);
        if (result == 0) {
            Log("SOCKET %d (%d) blocking %s detected peer closed connection\n", socket->id,
                socket->fd, "recv");
            return ASYNCSOCKET_REMOTE_DISCONNECT;
        }
        if (result < 0 && errno != EAGAIN) {
            socket->genericErrno = errno;
            Log("SOCKET %d (%d) blocking %s error %d: %s\n", socket->id, socket->fd, "recv", errno,
                Err_ErrString());
            return ASYNCSOCKET_GENERIC;
        }
        *count += std::max(result, 0);
        if (*count == length || (partial && *count != 0)) {
            return ASYNCSOCKET_SUCCESS;
        }
        if (deadline.HasPassed()) {
            return ASYNCSOCKET_TIMEOUT;
        }
        AsyncTCPSocket* ready;
        const AsyncSocketError error = AsyncTCPSocketPoll(socket, true, deadline.Left(), &ready);
        if (error != ASYNCSOCKET_SUCCESS) {
            return error;
        }
    }
}

// After others have served the socket's request: the poll loop does so again, if there is one.
AsyncSocketError ReceiveOnPollLoop(AsyncTCPSocket* socket, const char* after) {
    // The callers removed the poll callback before serving the request themselves. Without a
    // request, or on a socket no longer open, there is nothing to register.
    if (!socket->isOpen() || socket->recvBuf == nullptr) {
        return ASYNCSOCKET_SUCCESS;
    }
    Log("SOCKET reregister recvCb after %s (ref %d)\n", after, socket->refCount);
    const AsyncSocketError error = AsyncTCPSocketRegisterRecvCb(socket);
    if (error != ASYNCSOCKET_SUCCESS) {
        AsyncSocketCancelRecv(socket, nullptr, nullptr, nullptr);
    }
    return error;
}

// Waits for data and serves the request.
AsyncSocketError ReceiveOnce(AsyncTCPSocket* socket, int32_t timeoutMs, const char* function) {
    AsyncTCPSocket* ready;
    // A count and not a flag: the wait releases the lock, and a second thread may come in here
    // meanwhile. Each path below has to reach the decrement.
    socket->inBlockingRecv++;
    AsyncSocketError error = AsyncTCPSocketPoll(socket, true, timeoutMs, &ready);
    if (error == ASYNCSOCKET_GENERIC) {
        Log("SOCKET %d (%d) %s: failed to poll on the socket during read.\n", socket->id,
            socket->fd, function);
    } else if (error == ASYNCSOCKET_SUCCESS && socket->isOpen()) {
        error = AsyncTCPSocketFillRecvBuffer(socket);
    }
    socket->inBlockingRecv--;
    return error;
}

AsyncSocketError WaitForConnect(AsyncTCPSocket* socket, int32_t timeoutMs) {
    // Otherwise the poll loop could finish the connection while this thread waits unlocked. The
    // second event is tried when the first wasn't registered.
    if (!SocketPollRemove(socket, SocketEvent::connected)) {
        SocketPollRemove(socket, SocketEvent::connectedAtOnce);
    }
    AsyncTCPSocket* ready;
    // A connection attempt that ends, well or badly, makes the descriptor writable, hence the wait
    // for writing.
    const AsyncSocketError error = AsyncTCPSocketPoll(socket, false, timeoutMs, &ready);
    if (error == ASYNCSOCKET_SUCCESS) {
        return socket->state == AsyncSocketConnecting ? AsyncTCPSocketConnectInternal(socket)
                                                      : ASYNCSOCKET_SUCCESS;
    }
    // After a timeout the attempt goes on, in the hands of the poll loop again. Other errors leave
    // it unregistered.
    if (error == ASYNCSOCKET_TIMEOUT && !SocketPollAdd(socket, SocketEvent::connected)) {
        return ASYNCSOCKET_POLL;
    }
    return error;
}

// A client that can't be accepted doesn't end the wait, which goes on for the time left. `socket`
// may be a parent of listeners, and then `ready` is the listener whose client came.
AsyncSocketError WaitForClient(AsyncTCPSocket* socket, int32_t timeoutMs) {
    const SocketDeadline deadline(timeoutMs);
    while (true) {
        AsyncTCPSocket* ready;
        const AsyncSocketError error = AsyncTCPSocketPoll(socket, true, deadline.Left(), &ready);
        if (error != ASYNCSOCKET_SUCCESS) {
            return error;
        }
        if (AsyncTCPSocketAccept(ready) == ASYNCSOCKET_SUCCESS) {
            return ASYNCSOCKET_SUCCESS;
        }
        Log("SOCKET %d (%d) wait for connection: accept failed\n", socket->id, socket->fd);
        if (socket->state == AsyncSocketClosed) {
            return ASYNCSOCKET_CLOSED;
        }
        if (deadline.HasPassed()) {
            return ASYNCSOCKET_TIMEOUT;
        }
        // poll() reports a client still in the queue at once, so without the pause of 1 ms this
        // would spin. After EAGAIN no client is left, and poll() waits by itself.
        if (ready->genericErrno != 0 && ready->genericErrno != EAGAIN) {
            Util_Usleep(1000);  // the client still waits, for means that the system lacks
        }
    }
}

}  // namespace

// A negative limit means none, and `mEnd` is then unused. At 5000 ms a limit of 250 gives the end
// 5250.
SocketDeadline::SocketDeadline(int32_t limitMs)
    : mIsLimited(limitMs >= 0), mEnd(mIsLimited ? NowMs() + static_cast<uint64_t>(limitMs) : 0) {}

// In the form that poll() takes, where -1 waits forever. With the end at 5250 it returns 150 at
// 5100 and 0 at 5300; the comparison comes first because the unsigned difference would wrap.
int32_t SocketDeadline::Left() const {
    if (!mIsLimited) {
        return -1;
    }
    const uint64_t now = NowMs();
    return now >= mEnd ? 0 : static_cast<int32_t>(mEnd - now);
}

AsyncSocketError AsyncTCPSocketPoll(AsyncTCPSocket* socket, bool read, int32_t timeoutMs,
                                    AsyncTCPSocket** ready) {
    AsyncTCPSocket* sockets[2];
    size_t count = 0;
    // A socket with a descriptor is waited for itself. A parent has -1 and stands for its
    // listeners, which can be waited for by reading alone. For a closed socket the list stays
    // empty, and PollWork returns ASYNCSOCKET_CLOSED because of the owner.
    if (socket->fd != -1) {
        sockets[count++] = socket;
    } else if (socket->state != AsyncSocketClosed) {
        for (AsyncTCPSocket* listener : {socket->listener6, socket->listener4}) {
            if (read && listener != nullptr && listener->fd != -1) {
                sockets[count++] = listener;
            }
        }
        if (count == 0) {
            Log("SOCKET %d (%d) %s: Failed to find listener socket.\n", socket->id, socket->fd,
                "AsyncTCPSocketPoll");
            return ASYNCSOCKET_GENERIC;
        }
    }
    // Just this one lock is released and taken again, so listeners have to share their parent's.
    AsyncSocket* const owner = socket;
    return PollWork({sockets, count}, socket, AsyncSocketLocks(&owner, 1), read, timeoutMs, ready);
}

AsyncSocketError AsyncTCPSocketRecvBlocking(AsyncSocket* socket, void* buffer, int32_t length,
                                            int32_t* received, int32_t timeoutMs) {
    return Receive(AsTCP(socket), buffer, length, received, timeoutMs, false);
}

AsyncSocketError AsyncTCPSocketRecvPartialBlocking(AsyncSocket* socket, void* buffer,
                                                   int32_t length, int32_t* received,
                                                   int32_t timeoutMs) {
    return Receive(AsTCP(socket), buffer, length, received, timeoutMs, true);
}

AsyncSocketError AsyncTCPSocket_Flush(AsyncSocket* base, int32_t timeoutMs) {
    if (base == nullptr) {
        Warning("SOCKET Flush called with invalid arguments!\n");
        return ASYNCSOCKET_INVALID;
    }
    AsyncTCPSocket* socket = AsTCP(base);
    const AsyncSocketHold held(socket);
    if (socket->state != AsyncSocketConnected) {
        Log("SOCKET %d (%d) flush called but state is rdonly or disconnected!\n", socket->id,
            socket->fd);
        return ASYNCSOCKET_INVALID;
    }
    const SocketDeadline deadline(timeoutMs);
    // Writes what the kernel takes, then waits until it takes more. After a timeout the unsent
    // rest stays queued.
    while (!socket->sends.empty()) {
        AsyncSocketError error = AsyncTCPSocketWriteBuffers(socket);
        if (error == ASYNCSOCKET_SUCCESS && !socket->sends.empty()) {
            if (deadline.HasPassed()) {
                Log("SOCKET %d (%d) flush timed out\n", socket->id, socket->fd);
                return ASYNCSOCKET_TIMEOUT;
            }
            AsyncTCPSocket* ready;
            error = AsyncTCPSocketPoll(socket, false, deadline.Left(), &ready);
        }
        if (error != ASYNCSOCKET_SUCCESS) {
            Log("SOCKET %d (%d) flush failed\n", socket->id, socket->fd);
            return error;
        }
    }
    return ASYNCSOCKET_SUCCESS;
}

AsyncSocketError AsyncTCPSocketDoOneMsg(AsyncSocket* base, bool read, int32_t timeoutMs) {
    static constexpr char function[] = "AsyncTCPSocketDoOneMsg";
    AsyncTCPSocket* socket = AsTCP(base);
    if (!read) {
        AsyncTCPSocket* ready;
        const AsyncSocketError error = AsyncTCPSocketPoll(socket, false, timeoutMs, &ready);
        if (error == ASYNCSOCKET_GENERIC) {
            Log("SOCKET %d (%d) %s: failed to poll on the socket during write.\n", socket->id,
                socket->fd, function);
        }
        // Another thread may have emptied the queue during the wait, which is a success without a
        // write.
        return error == ASYNCSOCKET_SUCCESS && !socket->sends.empty()
                   ? AsyncTCPSocketWriteBuffers(socket)
                   : error;
    }
    if (socket->inRecvLoop) {
        Log("SOCKET %d (%d) busy: another thread in recv loop\n", socket->id, socket->fd);
        return ASYNCSOCKET_BUSY;
    }
    // Keeps the poll loop from serving the same request while this thread waits unlocked.
    AsyncTCPSocketCancelRecvCb(socket);
    const AsyncSocketError error = ReceiveOnce(socket, timeoutMs, function);
    // A timeout leaves the connection usable, so the poll loop gets the request back; after other
    // errors it doesn't.
    if (error != ASYNCSOCKET_SUCCESS && error != ASYNCSOCKET_TIMEOUT) {
        return error;
    }
    const AsyncSocketError registration = ReceiveOnPollLoop(socket, "DoOneMsg");
    return registration != ASYNCSOCKET_SUCCESS ? registration : error;
}

AsyncSocketError AsyncTCPSocketWaitForConnection(AsyncSocket* base, int32_t timeoutMs) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (socket->isOpen()) {
        return ASYNCSOCKET_SUCCESS;
    }
    if (socket->state == AsyncSocketConnecting) {
        return WaitForConnect(socket, timeoutMs);
    }
    if (socket->state != AsyncSocketListening) {
        return ASYNCSOCKET_GENERIC;
    }
    AsyncTCPSocket* const listeners[] = {socket, socket->listener6, socket->listener4};
    const auto isListener = [](const AsyncTCPSocket* each) {
        return each != nullptr && each->fd != -1 && each->state == AsyncSocketListening;
    };
    for (AsyncTCPSocket* listener : listeners) {
        if (isListener(listener)) {
            // Either event would let the poll loop accept the client for which this thread waits.
            SocketPollRemove(listener, SocketEvent::accept);
            SocketPollRemove(listener, SocketEvent::acceptAgain);
        }
    }
    AsyncSocketError error = WaitForClient(socket, timeoutMs);
    if (socket->state == AsyncSocketClosed) {
        return error;
    }
    for (AsyncTCPSocket* listener : listeners) {
        // Put back after a success too, for the next clients. The check avoids a second
        // registration if one was made during the wait. A failure here replaces even a successful
        // result.
        if (isListener(listener) && !IsRegistered(listener, SocketEvent::accept) &&
            !SocketPollAdd(listener, SocketEvent::accept)) {
            error = ASYNCSOCKET_POLL;
        }
    }
    return error;
}

AsyncSocketError AsyncTCPSocketWaitForReadMultiple(AsyncSocket** sockets, int32_t count,
                                                   int32_t timeoutMs, int32_t* index) {
    std::vector<AsyncTCPSocket*> streams(static_cast<size_t>(count));
    std::transform(sockets, sockets + count, streams.begin(), AsTCP);
    if (std::any_of(streams.begin(), streams.end(), [](auto* each) { return each->fd == -1; })) {
        return ASYNCSOCKET_INVALID;
    }
    AsyncTCPSocket* ready;
    // The caller holds the locks of all the sockets, and `count` is at least 1: the first socket
    // serves as the owner named in the log.
    const AsyncSocketError error =
        PollWork(streams, streams[0], AsyncSocketLocks(sockets, count), true, timeoutMs, &ready);
    if (error == ASYNCSOCKET_SUCCESS && index != nullptr) {
        *index = static_cast<int32_t>(std::find(streams.begin(), streams.end(), ready) -
                                      streams.begin());
    }
    return error;
}

AsyncSocketError AsyncSocket_TCPDrainRecv(AsyncSocket* base, int32_t timeoutMs) {
    if (base == nullptr || base->vt != &asyncTCPSocketVTable) {
        return ASYNCSOCKET_INVALID;
    }
    const AsyncSocketGuard locked(base);
    AsyncTCPSocket* socket = AsTCP(base);
    const SocketDeadline deadline(timeoutMs);
    AsyncSocketError error = ASYNCSOCKET_SUCCESS;
    bool hasPolled = false;
    for (uint32_t attempt = 1;; attempt++) {
        if (!socket->isOpen()) {
            return ASYNCSOCKET_CLOSED;
        }
        if (socket->inRecvLoop) {
            Log("SOCKET %d (%d) busy: another thread in recv loop\n", socket->id, socket->fd);
            // The thread in the receive loop needs the lock to finish.
            const AsyncSocketLocks locks(&base, 1);
            locks.Release();
            // Microseconds, growing slowly with the attempts: 100 at the first, 200 from the 2nd
            // to the 7th, 400 from the 8th to the 31st. `left` is in milliseconds and negative
            // without a limit; its 64 bits keep the product with 1000 from overflowing.
            const int64_t pause = 100LL << std::bit_width(attempt) / 2;
            const int64_t left = deadline.Left();
            Util_Usleep(left < 0 ? pause : std::min(pause, left * 1000));
            locks.Acquire();
            error = ASYNCSOCKET_BUSY;
        } else {
            if (socket->recvBuf == nullptr) {
                return ASYNCSOCKET_SUCCESS;  // the owner wants no more
            }
            AsyncTCPSocketCancelRecvCb(socket);
            hasPolled = true;
            error = ReceiveOnce(socket, deadline.Left(), "AsyncSocket_TCPDrainRecv");
            // No more data will come, so the request is forgotten. The peer's end of the
            // connection also ends the draining and counts as success.
            if (error == ASYNCSOCKET_REMOTE_DISCONNECT || error == ASYNCSOCKET_GENERIC) {
                AsyncSocketCancelRecv(socket, nullptr, nullptr, nullptr);
                return error == ASYNCSOCKET_GENERIC ? error : ASYNCSOCKET_SUCCESS;
            }
            if (error == ASYNCSOCKET_CLOSED) {
                return error;
            }
        }
        // Having polled, this call took the poll callback away and has to put it back; running out
        // of time is then no failure. If the socket was busy all along, nothing was removed, and
        // the result is ASYNCSOCKET_TIMEOUT.
        if (deadline.HasPassed()) {
            return hasPolled ? ReceiveOnPollLoop(socket, "DrainRecv") : ASYNCSOCKET_TIMEOUT;
        }
    }
}
