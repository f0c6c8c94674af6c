// Lets a listener with TLS share its port with another component: a client that asks for that one's
// protocol (ALPN, RFC 7301) is recognised by its first record, before anything is taken from the
// connection.
#include <string.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/byteReader.h"
#include "net/webSocketInt.h"
#include "platform/log.h"

namespace {

constexpr char parserName[] = "WebSocketParseTLSClientHello";
constexpr uint32_t recordHeaderSize = 5;
constexpr int64_t pauseUs = 20000;
constexpr int attemptLimit = 50;  // a second, for a record that comes in pieces
constexpr int64_t silenceLimitUs = 30000000;

struct Peek {
    WebSocket* listener;  // a reference
    AsyncSocket* transport;
    std::vector<uint8_t> hello;
    int attempts = 0;
    bool waits = false;  // before it looks again
};

void PeekAgain(void* data);
void GiveUp(void* data);

bool StartTimer(Peek* peek, PollerFunction callback, int64_t delayUs) {
    const AsyncSocketPollParams& params = *AsyncSocketGetPollParams(peek->transport);
    return Poll_Callback(params.pollClassSet, params.flags, callback, peek, PollEventTimer, delayUs,
                         params.lock) == POLL_REGISTERED;
}

void StopTimer(Peek* peek, PollerFunction callback) {
    const AsyncSocketPollParams& params = *AsyncSocketGetPollParams(peek->transport);
    Poll_CallbackRemove(params.pollClassSet, params.flags, callback, peek, PollEventTimer);
}

void Free(Peek* peek) {
    StopTimer(peek, GiveUp);
    if (peek->waits) {
        StopTimer(peek, PeekAgain);
    }
    AsyncSocketRelease(peek->listener);
    delete peek;
}

void TransportFailed(AsyncSocketError, AsyncSocket* transport, void* data) {
    const int32_t fd = AsyncSocket_GetFd(transport);
    Warning("SOCKET %d (%d) Accept socket (state: %d) in error", transport->id, fd,
            transport->state);
    char* address = nullptr;
    uint32_t port = 0;
    AsyncSocket_GetRemoteIPStr(transport, &address);
    AsyncSocket_GetRemotePort(transport, &port);
    const Owned<char> owned(address);
    Warning("SOCKET %d (%d) %s: Terminating connection from client %s:%d", transport->id, fd,
            "TcpSocketOnSocketError", address == nullptr ? "" : address, port);
    Free(static_cast<Peek*>(data));
    AsyncSocket_Close(transport);
}

void GiveUp(void* data) {
    auto* peek = static_cast<Peek*>(data);
    TransportFailed(ASYNCSOCKET_TIMEOUT, peek->transport, peek);
}

// The connection isn't for the other component, as far as can be told.
void GoOn(Peek* peek) {
    WebSocket* listener = peek->listener;
    AsyncSocket* transport = peek->transport;
    const AsyncSocketHold held(listener);
    Free(peek);
    if (listener->state == AsyncSocketClosed) {
        AsyncSocket_Close(transport);
    } else {
        WebSocketServerOnAccepted(transport, listener);
    }
}

void HandOff(Peek* peek, uint32_t offset) {
    WebSocket* listener = peek->listener;
    AsyncSocket* transport = peek->transport;
    const int32_t fd = AsyncSocket_GetFd(transport);
    Log("SOCKET %d (%d) %s: TLS ALPN prefix '%s' matched", transport->id, fd, parserName,
        listener->alpnPrefix.c_str() + 1);
    const bool isTaken =
        listener->state != AsyncSocketClosed &&
        listener->alpnHandoffFn(transport, listener->clientData, peek->hello.data(),
                                static_cast<uint32_t>(peek->hello.size()), offset) == 0;
    if (!isTaken) {
        Log("SOCKET %d (%d) %s: Socket ALPN handoff aborted due to error", transport->id, fd,
            parserName);
        TransportFailed(ASYNCSOCKET_INVALID, transport, peek);
        return;
    }
    Log("SOCKET %d (%d) %s: Connected socket ALPN handoff complete\n", transport->id, fd,
        parserName);
    Free(peek);
    AsyncSocket_Close(transport);
}

void Peeked(void* buffer, int32_t length, AsyncSocket* transport, void* data);

void Look(Peek* peek) {
    const auto size = static_cast<int32_t>(peek->hello.size());
    const AsyncSocketError error =
        AsyncSocket_Peek(peek->transport, peek->hello.data(), size, Peeked, peek);
    if (error != ASYNCSOCKET_SUCCESS) {
        Warning("SOCKET %d (%d) %s: Peek for %d bytes failed", peek->transport->id,
                AsyncSocket_GetFd(peek->transport), "WebSocketPeekClientHello", size);
        TransportFailed(error, peek->transport, peek);
    }
}

void PeekAgain(void* data) {
    auto* peek = static_cast<Peek*>(data);
    peek->waits = false;
    Look(peek);
}

void Peeked(void*, int32_t length, AsyncSocket* transport, void* data) {
    auto* peek = static_cast<Peek*>(data);
    AsyncSocket_CancelRecvEx(transport, nullptr, nullptr, nullptr, true);
    if (static_cast<size_t>(length) < peek->hello.size()) {
        peek->waits = ++peek->attempts < attemptLimit && StartTimer(peek, PeekAgain, pauseUs);
        if (!peek->waits) {
            Warning("%s: Peek returned incomplete TLS packet, abort parsing", parserName);
            GoOn(peek);
        }
        return;
    }
    if (length > static_cast<int32_t>(recordHeaderSize)) {
        const uint32_t offset = WebSocketFindAlpn(peek->hello.data(), static_cast<uint32_t>(length),
                                                  peek->listener->alpnPrefix);
        offset == 0 ? GoOn(peek) : HandOff(peek, offset);
        return;
    }
    constexpr int handshake = 22;
    const uint32_t size = peek->hello[3] * 256U + peek->hello[4];
    if (peek->hello[0] != handshake || size == 0) {
        Warning("%s: TLS record type (%d) is not Handshake, abort parsing",
                "WebSocketParseTLSHandShake", peek->hello[0]);
        GoOn(peek);
        return;
    }
    peek->hello.resize(recordHeaderSize + size);
    Look(peek);
}

using Reader = ByteReader<std::endian::big>;

uint32_t FindInList(const uint8_t* hello, Reader extension, const std::string& prefix) {
    Reader list = extension.Field(2);
    if (extension.Failed()) {
        Warning("%s: Malformed ALPN extension, abort parsing", parserName);
        return 0;
    }
    while (list.Left() != 0) {
        const uint8_t* entry = list.Next();
        list.Field(1);
        if (list.Failed()) {
            return 0;
        }
        const auto size = static_cast<size_t>(list.Next() - entry);
        if (size >= prefix.size() && memcmp(entry, prefix.data(), prefix.size()) == 0) {
            return static_cast<uint32_t>(list.Next() - hello);
        }
    }
    return 0;
}

uint32_t FindInHello(const uint8_t* hello, uint32_t length, const std::string& prefix) {
    constexpr uint32_t clientHello = 1;
    constexpr uint32_t sessionIdOffset = 43;
    constexpr uint32_t alpnExtension = 16;
    Reader message(hello, length);
    message.Bytes(recordHeaderSize);
    const auto type = static_cast<uint32_t>(message.Number(1));
    if (type != clientHello) {
        Warning("%s: HandshakeType (%d) is not ClientHello (1), abort parsing", parserName, type);
        return 0;
    }
    const uint64_t size = message.Number(3);
    if (message.Failed() || size != message.Left() || length < sessionIdOffset) {
        Warning("%s: Malformed TLS packet, abort parsing", parserName);
        return 0;
    }
    Reader fields(hello + sessionIdOffset, length - sessionIdOffset);
    fields.Field(1);
    fields.Field(2);
    fields.Field(1);
    fields.Number(2);  // how long all extensions are
    while (fields.Left() >= 5) {
        const uint64_t kind = fields.Number(2);
        const Reader extension = fields.Field(2);
        if (fields.Failed()) {
            Warning("%s: Malformed TLS extensions, abort parsing", parserName);
            return 0;
        }
        if (kind == alpnExtension) {
            return FindInList(hello, extension, prefix);
        }
    }
    return 0;
}

}  // namespace

uint32_t WebSocketFindAlpn(const uint8_t* hello, uint32_t length, const std::string& prefix) {
    const uint32_t place = FindInHello(hello, length, prefix);
    if (place == 0) {
        Warning("%s: No match found for ALPN prefix '%s'", parserName, prefix.c_str() + 1);
    }
    return place;
}

void WebSocketPeekClientHello(AsyncSocket* transport, WebSocket* listener) {
    auto* peek = new Peek{listener, transport, std::vector<uint8_t>(recordHeaderSize)};
    AsyncSocketAddRef(listener);
    AsyncSocket_SetErrorFn(transport, TransportFailed, peek);
    StartTimer(peek, GiveUp, silenceLimitUs);
    Look(peek);
}
