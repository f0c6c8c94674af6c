// Sending on stream sockets.
//
// Sends stand in a queue and are written in their order, by the poll loop or by whoever waits. A
// send that waits stands in the same queue, so that it never lands within another.
#include <errno.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/util.h"
#include "net/asyncTCPSocketInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

// The most plaintext that one TLS record holds. TakeBack uses it as the limit of what a single
// unfinished TLS write may have enciphered.
constexpr int32_t tlsRecordSize = 16384;

// Passes the descriptor as SCM_RIGHTS control data beside one zero byte, because a stream socket
// needs at least one byte of ordinary data to carry it. It writes to the file descriptor directly
// and not through SSL_Write. The result reads like that of a write: 1 when it went out, -1 with
// errno when it didn't. MSG_NOSIGNAL turns a vanished peer into EPIPE instead of a signal that
// would end the process.
int32_t SendDescriptor(const AsyncTCPSocket* socket, int32_t descriptor) {
    char byte = 0;
    iovec data = {&byte, 1};
    // CMSG_FIRSTHDR hands out a cmsghdr pointer into this array, so the array needs that type's
    // alignment.
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof descriptor)] = {};
    msghdr message = {.msg_iov = &data,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof control};
    cmsghdr* part = CMSG_FIRSTHDR(&message);
    part->cmsg_level = SOL_SOCKET;
    part->cmsg_type = SCM_RIGHTS;
    // CMSG_LEN leaves out the padding at the end, which CMSG_SPACE above counts in.
    part->cmsg_len = CMSG_LEN(sizeof descriptor);
    memcpy(CMSG_DATA(part), &descriptor, sizeof descriptor);
    return static_cast<int32_t>(sendmsg(socket->fd, &message, MSG_NOSIGNAL));
}

// Tells whoever sent it how far it came.
void Finish(AsyncTCPSocket* socket, const QueuedSend& send, int32_t sent) {
    // A blocking send has a waiter, a queued one may have a callback. The data that goes ahead of
    // a descriptor has neither, and so does the rest that TakeBack leaves behind; both end
    // silently.
    if (send.waiter != nullptr) {
        *send.waiter = {.sent = sent, .isOver = true};
    }
    if (send.sent != nullptr) {
        // The callback may queue more sends or close the socket, so callers have to look at the
        // queue and the state again afterwards.
        send.sent(send.buffer, sent, socket, send.clientData);
    }
}

// Moves the first send out of the queue before anybody is told about it, so that a callback that
// changes the queue can't pull it away. Bytes that the send owns live on in the returned value.
// sendPos counts within the first send alone and starts again at 0 for the next.
QueuedSend TakeFirst(AsyncTCPSocket* socket) {
    QueuedSend first = std::move(socket->sends.front());
    socket->sends.pop_front();
    socket->sendPos = 0;
    return first;
}

// What a failed write means; ASYNCSOCKET_SUCCESS when the system only takes no more at present.
AsyncSocketError WriteError(AsyncTCPSocket* socket, int32_t written) {
    if (written == 0) {
        Log("SOCKET %d (%d) socket write() should never return 0.\n", socket->id, socket->fd);
        return ASYNCSOCKET_GENERIC;
    }
    if (errno == EAGAIN) {
        // Stays set until a later write succeeds. TakeBack also reads it as the sign that TLS
        // holds a record it couldn't write.
        socket->sendBufFull = true;
        return ASYNCSOCKET_SUCCESS;
    }
    socket->genericErrno = errno;
    Log("SOCKET %d (%d) send error %d: %s\n", socket->id, socket->fd, errno, Err_ErrString());
    return errno == EPIPE || errno == ECONNRESET ? ASYNCSOCKET_REMOTE_DISCONNECT
                                                 : ASYNCSOCKET_GENERIC;
}

// Sees to it that what is queued will be written.
bool WaitForRoom(AsyncTCPSocket* socket) {
    // FALSE means that sends are queued, but the poll loop could not be asked to write them. An
    // empty queue needs no callback, and one that is registered isn't added again.
    return socket->sends.empty() || IsRegistered(socket, SocketEvent::send) ||
           SocketPollAdd(socket, SocketEvent::send);
}

// Checks the arguments, appends the send and arranges for it to be written. The bytes have to stay
// in place until the callback, as the queue holds the caller's pointer. A descriptor of -1 stands
// for none.
AsyncSocketError Queue(AsyncTCPSocket* socket, const void* buffer, int32_t length,
                       int32_t descriptor, AsyncSocketSendFn sent, void* clientData) {
    if (buffer == nullptr || length <= 0) {
        Warning("SOCKET Send called with invalid arguments!buffer: %p length: %d\n", buffer,
                length);
        return ASYNCSOCKET_INVALID;
    }
    if (socket->state != AsyncSocketConnected) {
        Warning("SOCKET %d (%d) send called but state is not connected!\n", socket->id, socket->fd);
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    // Has to be read before the push, as the queue isn't empty after it.
    const bool isFirst = socket->sends.empty();
    const bool hasDescriptor = descriptor != -1;
    socket->sends.push_back({.buffer = buffer,
                             .length = length,
                             .descriptor = -1,
                             .sent = hasDescriptor ? nullptr : sent,
                             .clientData = clientData});
    // A descriptor becomes a second send behind its data. The callback hangs on that one, which
    // bears the data's length: for 100 bytes and a descriptor it is called once, with 100, after
    // both went out.
    if (hasDescriptor) {
        socket->sends.push_back(
            {.length = length, .descriptor = descriptor, .sent = sent, .clientData = clientData});
    }
    // Whoever queued the earlier sends, or the registered callback, sees to this one as well.
    if (!isFirst || IsRegistered(socket, SocketEvent::send)) {
        return ASYNCSOCKET_SUCCESS;
    }
    if (socket->sendLowLatency) {
        // Writing at once may run the callback before this function returns, and the callback may
        // close the socket; the hold keeps it in memory until then. Errors go to the socket's
        // error handler and not to the caller.
        const AsyncSocketHold held(socket);
        AsyncTCPSocketSendCallback(socket);
        return ASYNCSOCKET_SUCCESS;
    }
    if (!SocketPollAdd(socket, SocketEvent::send)) {
        // The queue was empty before this call, so this removes nobody else's sends. The callback
        // isn't called; the error tells the caller.
        socket->sends.clear();
        return ASYNCSOCKET_POLL;
    }
    return ASYNCSOCKET_SUCCESS;
}

// Takes back a send that took too long, and returns what went out of it. Some has to go out later,
// and counts as sent, too: all of it when a beginning alone is of no use to the peer, and what TLS
// tried to write last, which it has enciphered and can't forget.
int32_t TakeBack(AsyncTCPSocket* socket, const BlockingSend* waiter, bool isWhole) {
    // The waiter's address identifies the send. It must still be queued, which holds as long as
    // Finish hasn't set isOver.
    const auto send = std::find_if(socket->sends.begin(), socket->sends.end(),
                                   [waiter](const auto& each) { return each.waiter == waiter; });
    // Nothing of a send further back has been written, so it can vanish without a trace. sendPos
    // belongs to the first send and stays as it is.
    if (send != socket->sends.begin()) {
        socket->sends.erase(send);
        return 0;
    }
    const int32_t sent = std::exchange(socket->sendPos, 0);
    const int32_t left = send->length - sent;
    const bool isEnciphered = SSL_IsEncrypted(socket->sslSock) && socket->sendBufFull;
    // Take 50000 bytes over TLS, 16384 of them written, and a full buffer. 33616 are left; one
    // record of 16384 has to follow, and 32768 count as sent. If the send is whole, all 33616
    // follow and 50000 count. Without TLS, a whole send of which nothing went out leaves no rest.
    const int32_t rest = isWhole && (sent != 0 || isEnciphered) ? left
                         : isEnciphered                         ? std::min(left, tlsRecordSize)
                                                                : 0;
    if (rest == 0) {
        socket->sends.pop_front();
        return sent;
    }
    // The caller may reuse its buffer once it has been told of the timeout, so the rest needs
    // bytes of its own.
    Owned<void> copy(
        Util_Memdup(static_cast<const char*>(send->buffer) + sent, static_cast<size_t>(rest)));
    // The rest replaces the send in its place at the front, so that nothing lands between it and
    // what already went out. It has no waiter, as that one is about to go out of scope.
    const void* buffer = copy.get();
    *send = {.buffer = buffer, .length = rest, .descriptor = -1, .owned = std::move(copy)};
    return sent + rest;
}

}  // namespace

AsyncSocketError AsyncTCPSocketSend(AsyncSocket* socket, const void* buffer, int32_t length,
                                    AsyncSocketSendFn sent, void* clientData) {
    return Queue(AsTCP(socket), buffer, length, -1, sent, clientData);
}

AsyncSocketError AsyncSocket_SendWithFd(AsyncSocket* socket, const void* buffer, int32_t length,
                                        int32_t descriptor, AsyncSocketSendFn sent,
                                        void* clientData) {
    // Other kinds of sockets have to be turned away before AsTCP treats them as stream sockets.
    if (socket == nullptr || socket->vt != &asyncTCPSocketVTable) {
        return ASYNCSOCKET_INVALID;
    }
    const AsyncSocketGuard locked(socket);
    AsyncTCPSocket* stream = AsTCP(socket);
    // The descriptor's byte would tear the enciphered stream.
    if (descriptor != -1 && stream->sslSock != nullptr && SSL_IsEncrypted(stream->sslSock)) {
        return ASYNCSOCKET_INVALID;
    }
    return Queue(stream, buffer, length, descriptor, sent, clientData);
}

// Tells how the last write ended, not how full the system's buffer is at this moment.
int32_t AsyncTCPSocketIsSendBufferFull(AsyncSocket* socket) {
    return AsTCP(socket)->sendBufFull;
}

// Writes until the queue is empty, the system takes no more or an error comes up.
// ASYNCSOCKET_SUCCESS can therefore leave sends in the queue, and callers have to see to those.
AsyncSocketError AsyncTCPSocketWriteBuffers(AsyncTCPSocket* socket) {
    if (socket->state != AsyncSocketConnected) {
        Log("SOCKET %d (%d) write buffers on a disconnected or rdonly socket!\n", socket->id,
            socket->fd);
        return ASYNCSOCKET_GENERIC;
    }
    const AsyncSocketHold held(socket);
    while (!socket->sends.empty() && socket->state == AsyncSocketConnected) {
        const QueuedSend& first = socket->sends.front();
        const bool isData = first.descriptor == -1;
        const int32_t written =
            isData ? SSL_Write(socket->sslSock,
                               static_cast<const char*>(first.buffer) + socket->sendPos,
                               first.length - socket->sendPos)
                   : SendDescriptor(socket, first.descriptor);
        if (written <= 0) {
            return WriteError(socket, written);
        }
        socket->sendBufFull = false;
        socket->sendPos += written;
        // A descriptor is done after its one byte. Its length is that of the data before it, so
        // comparing 1 with, say, 100 would send it again.
        if (isData && socket->sendPos < first.length) {
            continue;
        }
        const QueuedSend done = TakeFirst(socket);
        Finish(socket, done, done.length);
        // The owner closed the socket on purpose, so a code of its own keeps
        // AsyncTCPSocketSendCallback from calling the error handler.
        if (socket->state == AsyncSocketClosed) {
            Log("SOCKET %d (%d) owner closed connection in send callback\n", socket->id,
                socket->fd);
            return ASYNCSOCKET_CLOSED;
        }
    }
    return ASYNCSOCKET_SUCCESS;
}

void AsyncTCPSocketSendCallback(AsyncTCPSocket* socket) {
    if (socket->sends.empty()) {
        return;
    }
    AsyncSocketError error = AsyncTCPSocketWriteBuffers(socket);
    if (error == ASYNCSOCKET_SUCCESS && socket->state == AsyncSocketConnected &&
        !WaitForRoom(socket)) {
        error = ASYNCSOCKET_POLL;
    }
    if (error != ASYNCSOCKET_SUCCESS && error != ASYNCSOCKET_CLOSED) {
        AsyncSocketHandleError(socket, error);
    }
}

// Ends all sends and reports how far each came. If 40 bytes of the first went out, it is told 40
// and those behind it 0, as TakeFirst resets sendPos; that is why sendPos is read before.
void AsyncTCPSocketCancelSends(AsyncTCPSocket* socket) {
    SocketPollRemove(socket, SocketEvent::send);
    while (!socket->sends.empty()) {
        const int32_t sent = socket->sendPos;
        const QueuedSend first = TakeFirst(socket);
        Finish(socket, first, sent);
    }
}

AsyncSocketError AsyncTCPSocketSendBlocking(AsyncSocket* socket, const void* buffer, int32_t length,
                                            int32_t* sent, int32_t timeoutMs) {
    return AsyncTCPSocketSendAndWait(socket, buffer, length, sent, timeoutMs, false);
}

// Queues the send behind the others and writes the queue from here until this send is over, the
// time is up or an error occurs. With isWhole, a send that was begun is finished later by the poll
// loop and counts as sent.
AsyncSocketError AsyncTCPSocketSendAndWait(AsyncSocket* base, const void* buffer, int32_t length,
                                           int32_t* sent, int32_t timeoutMs, bool isWhole) {
    AsyncTCPSocket* socket = AsTCP(base);
    if (sent != nullptr) {
        *sent = 0;
    }
    if (buffer == nullptr || length <= 0) {
        Warning("SOCKET Send called with invalid arguments!buffer: %p length: %d\n", buffer,
                length);
        return ASYNCSOCKET_INVALID;
    }
    if (socket->state != AsyncSocketConnected) {
        Warning("SOCKET %d (%d) send called but state is not connected!\n", socket->id, socket->fd);
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    // The queue points to this variable on the stack, so the send must be out of the queue before
    // the function returns: either Finish ended it, or TakeBack removes it below.
    BlockingSend waiter;
    socket->sends.push_back(
        {.buffer = buffer, .length = length, .descriptor = -1, .waiter = &waiter});
    const SocketDeadline deadline(timeoutMs);
    // The first attempt comes before the deadline is looked at, so even a timeout of 0 writes what
    // the system takes at once.
    AsyncSocketError error = AsyncTCPSocketWriteBuffers(socket);
    while (error == ASYNCSOCKET_SUCCESS && !waiter.isOver) {
        AsyncTCPSocket* ready;
        error = deadline.HasPassed() ? ASYNCSOCKET_TIMEOUT
                                     : AsyncTCPSocketPoll(socket, false, deadline.Left(), &ready);
        if (error == ASYNCSOCKET_SUCCESS && !waiter.isOver) {
            error = AsyncTCPSocketWriteBuffers(socket);
        }
    }
    if (!waiter.isOver) {
        waiter.sent = TakeBack(socket, &waiter, isWhole);
    }
    // A timeout can end here as well: when 40 of 100 bytes went out of a whole send, TakeBack
    // queues the other 60 and returns 100.
    if (waiter.sent == length) {
        error = ASYNCSOCKET_SUCCESS;  // whatever came afterwards
    }
    if (sent != nullptr) {
        *sent = waiter.sent;
    }
    // Sends of others, or the rest from TakeBack, may still be queued, and nobody waits for them
    // here any more.
    if (socket->state == AsyncSocketConnected) {
        WaitForRoom(socket);
    }
    return error;
}
