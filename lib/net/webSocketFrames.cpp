// The frames of WebSockets. Each send is one frame; received ones become a stream of bytes.
//
// The transport is read only while the owner wants data and both buffers have room, so that a slow
// owner holds its peer back.
#include <string.h>

#include <algorithm>
#include <utility>

#include "base/byteReader.h"
#include "net/asyncTCPSocketInt.h"
#include "net/webSocketInt.h"
#include "platform/log.h"

namespace {

// Turns the owner's buffers into frames for the transport, and the transport's bytes back into
// payload. An asynchronous send builds a frame in memory of its own, and FrameSent gives that
// memory and a reference back. Received bytes land in rawBuf; WebSocketRecvFrames then runs
// Deliver and Decode in turn until decoding stops, and ReceiveRaw asks for more or cancels.
// Payload goes straight to a waiting owner if nothing older is stored, otherwise through
// payloadBuf. The owner's callback runs in the middle of this, so positions and decodeState are
// updated before it and the socket's state is read again after it.
constexpr uint8_t binaryFrame = 0x82;  // the last of its message
constexpr uint8_t closeFrame = 0x88;
constexpr uint32_t closeOpcode = 8;
constexpr uint8_t maskBit = 0x80;
// The longest header: 2 bytes, 8 of extended length and 4 of key.
constexpr size_t headerLimit = 14;

constexpr uint16_t normalClosure = 1000;
constexpr uint16_t protocolError = 1002;
constexpr uint16_t noStatus = 1005;
constexpr uint16_t abnormalClosure = 1006;
constexpr uint16_t failedTls = 1015;

struct Frame {
    std::unique_ptr<uint8_t[]> bytes;
    size_t length;
};

struct FrameSend {
    WebSocket* ws;  // a reference
    Frame frame;
    // Kept only to be handed back to `sent`; the transport reads the copy in `frame`.
    const void* buffer;  // the owner's
    int32_t length;
    AsyncSocketSendFn sent;  // may be NULL
    void* clientData;
};

// Copies with the key, whose byte `index` is the first to be used.
void CopyMasked(uint8_t* destination, const uint8_t* source, size_t length, const uint8_t key[4],
                uint32_t index) {
    // The key is laid out twice from `index` on, so that eight bytes can be XORed at once. With
    // index 3 it reads key[3], key[0], key[1], key[2] and the same again.
    uint8_t turned[8];
    for (uint32_t i = 0; i < sizeof turned; i++) {
        turned[i] = key[(index + i) % 4];
    }
    uint64_t wide;
    memcpy(&wide, turned, sizeof wide);
    size_t i = 0;
    for (; length - i >= sizeof wide; i += sizeof wide) {
        uint64_t word;
        memcpy(&word, source + i, sizeof word);
        word ^= wide;
        memcpy(destination + i, &word, sizeof word);
    }
    // The up to seven bytes left over. `i` is a multiple of 8 here, so `turned` goes on at its
    // beginning and the key stays in step.
    for (; i < length; i++) {
        destination[i] = source[i] ^ turned[i % sizeof turned];
    }
}

// A client's 200 bytes give 126 in the length field, 2 bytes of length and 4 of key, so the
// payload begins at offset 8 and frame.length is 208. The allocation allows for the longest
// header, and frame.length counts what was really used.
Frame BuildFrame(WebSocket* ws, uint8_t kind, const void* payload, size_t length) {
    const uint8_t mask = ws->isServer ? 0 : maskBit;
    Frame frame = {std::make_unique_for_overwrite<uint8_t[]>(headerLimit + length), 0};
    uint8_t* place = frame.bytes.get();
    *place++ = kind;
    if (length <= 125) {
        *place++ = static_cast<uint8_t>(mask | length);
    } else if (length <= UINT16_MAX) {
        *place++ = mask | 126;
        place = PutNumber<std::endian::big>(place, length, 2);
    } else {
        *place++ = mask | 127;
        place = PutNumber<std::endian::big>(place, length, 8);
    }
    if (ws->isServer) {
        memcpy(place, payload, length);
    } else {
        const uint32_t key = Random_Quick(ws->random.get());
        // The bytes are sent as they lie in memory, and CopyMasked reads them back from the frame,
        // so the byte order of the machine doesn't matter.
        memcpy(place, &key, sizeof key);
        place += sizeof key;
        CopyMasked(place, static_cast<const uint8_t*>(payload), length, place - sizeof key, 0);
    }
    frame.length = static_cast<size_t>(place + length - frame.bytes.get());
    return frame;
}

void FrameSent(const void*, int32_t length, AsyncSocket*, void* data) {
    const std::unique_ptr<FrameSend> send(static_cast<FrameSend*>(data));
    if (send->sent != nullptr) {
        // The transport counts the header too, the owner doesn't. For a frame of 208 bytes with
        // 200 of payload, 208 is reported as 200, and anything less as 0.
        const bool isWhole = static_cast<size_t>(length) == send->frame.length;
        send->sent(send->buffer, isWhole ? send->length : 0, send->ws, send->clientData);
    }
    // Comes after the callback, which is still given the socket.
    AsyncSocketRelease(send->ws);
}

AsyncSocketError SendFrame(std::unique_ptr<FrameSend> send) {
    WebSocket* ws = send->ws;
    // Taken before the send, because FrameSent gives it up and may run before AsyncSocket_Send
    // returns. After a failure FrameSent isn't counted on: the reference is dropped below, and
    // `send` frees the frame.
    AsyncSocketAddRef(ws);
    const AsyncSocketError error =
        AsyncSocket_Send(ws->transport, send->frame.bytes.get(),
                         static_cast<int32_t>(send->frame.length), FrameSent, send.get());
    if (error == ASYNCSOCKET_SUCCESS) {
        send.release();  // NOLINT: FrameSent has it, and may have freed it
    } else {
        AsyncSocketRelease(ws);
    }
    return error;
}

bool FitsFrame(int32_t length) {
    // Leaves room for the header, so that the frame's whole length still fits the int32_t that the
    // transport takes. Empty and negative lengths are refused.
    return length > 0 && length <= INT32_MAX - static_cast<int32_t>(headerLimit);
}

// --- Receiving

bool WantsData(const WebSocket* ws) {
    return ws->recvBuf != nullptr && ws->recvFn != nullptr;
}

uint32_t OwnersRoom(const WebSocket* ws) {
    return static_cast<uint32_t>(ws->recvLen - ws->recvPos);
}

uint8_t* OwnersPlace(const WebSocket* ws) {
    return static_cast<uint8_t*>(ws->recvBuf) + ws->recvPos;
}

// After bytes were put into the owner's buffer.
void TellOwner(WebSocket* ws, uint32_t size) {
    // The position has to be right before the dispatch, which may run the owner's callback.
    // Afterwards recvBuf and recvFn may be others or NULL, so callers ask WantsData again.
    ws->recvPos += static_cast<int32_t>(size);
    AsyncSocketError error;
    AsyncSocketCheckAndDispatchRecv(ws, &error);
}

// Hands decoded bytes to the owner for as long as it asks. FALSE when the socket is closed.
bool Deliver(WebSocket* ws) {
    while (ws->payloadPos != ws->payloadFill && WantsData(ws)) {
        const uint32_t size = std::min(ws->payloadFill - ws->payloadPos, OwnersRoom(ws));
        memcpy(OwnersPlace(ws), ws->payloadBuf.get() + ws->payloadPos, size);
        ws->payloadPos += size;
        // Both go back to 0 together: DecodeData takes a payloadFill of 0 to mean that nothing
        // waits, and it adds new bytes only behind payloadFill.
        if (ws->payloadPos == ws->payloadFill) {
            ws->payloadPos = 0;
            ws->payloadFill = 0;
        }
        TellOwner(ws, size);
        if (ws->state == AsyncSocketClosed) {
            return false;
        }
    }
    return true;
}

uint32_t Undecoded(const WebSocket* ws) {
    return ws->rawFill - ws->rawPos;
}

// Doesn't check the count, so callers compare it with Undecoded first. The bytes stay in place
// until WebSocketRecvFrames moves the rest to the front.
const uint8_t* TakeRaw(WebSocket* ws, uint32_t count) {
    const uint8_t* bytes = ws->rawBuf.get() + ws->rawPos;
    ws->rawPos += count;
    return bytes;
}

void Fail(WebSocket* ws, AsyncSocketError error) {
    // Set before the owner hears of the error. From here on Decode returns FALSE and ReceiveRaw
    // cancels, even if the socket stays open for a while.
    ws->decodeState = WebSocketDecodeState::ended;
    WebSocketHandleError(ws, error);
}

// Also used for a length of 0: a masked frame still has its key to come, and DecodeData or
// DecodeClose then finishes the frame without taking a byte.
void StartPayload(WebSocket* ws, uint64_t length) {
    ws->remaining = length;
    ws->maskIndex = 0;
    ws->decodeState = ws->masked ? WebSocketDecodeState::maskKey : WebSocketDecodeState::payload;
}

void DecodeOpcode(WebSocket* ws) {
    ws->opcode = *TakeRaw(ws, 1) & 0xF;
    if ((ws->opcode & 5) != 0) {
        Warning("Received non-binary frame, opcode 0x%x\n", ws->opcode);
        Fail(ws, ASYNCSOCKET_INVALID);
        return;
    }
    ws->decodeState = WebSocketDecodeState::length;
}

void DecodeLength(WebSocket* ws) {
    const uint8_t byte = *TakeRaw(ws, 1);
    const uint32_t length = byte & 0x7F;
    ws->masked = (byte & maskBit) != 0;
    ws->closeLength = 0;
    const bool isClose = ws->opcode == closeOpcode;
    // Servers insist on masked frames, except for a close frame that has no more than a status
    // code.
    const bool mayBePlain = !ws->isServer || (isClose && length <= 2);
    // The limit on close frames is also the size of closePayload, so DecodeClose can't run over
    // its end.
    if ((!ws->masked && !mayBePlain) || (isClose && length > webSocketControlLimit)) {
        Fail(ws, ASYNCSOCKET_INVALID);
    } else if (length >= 126) {
        // Not a length yet: 126 or 127 is kept here to tell Decode whether 2 or 8 bytes of length
        // follow.
        ws->remaining = length;
        ws->decodeState = WebSocketDecodeState::extendedLength;
    } else {
        StartPayload(ws, length);
    }
}

void AnswerClose(WebSocket* ws) {
    uint16_t reply = normalClosure;
    const int32_t fd = AsyncSocket_GetFd(ws);
    if (ws->closeLength < 2) {
        Log("SOCKET %d (%d) Received websocket close frame with empty status code\n", ws->id, fd);
        ws->closeStatus = noStatus;
    } else {
        // The status is in network byte order: the bytes 0x03 0xE8 are 1000.
        ws->closeStatus = static_cast<uint16_t>(GetNumber<std::endian::big>(ws->closePayload, 2));
        Log("SOCKET %d (%d) Received websocket close frame, status code = %hd\n", ws->id, fd,
            ws->closeStatus);
        // 1005, 1006 and 1015 only describe a connection locally and must not stand in a frame.
        // 1005 is answered with 1000, the other two with 1002, and any other status is sent back
        // as it came.
        reply = ws->closeStatus == abnormalClosure || ws->closeStatus == failedTls ? protocolError
                : ws->closeStatus == noStatus                                      ? normalClosure
                                              : ws->closeStatus;
    }
    // If this side sent its close frame first, the peer's is the answer to it. The call then
    // succeeds without sending another.
    const AsyncSocketError error = WebSocketSendCloseFrame(ws, reply);
    if (error != ASYNCSOCKET_SUCCESS) {
        Log("SOCKET %d (%d) Could not send websocket close frame reply: %s\n", ws->id, fd,
            AsyncSocket_Err2String(error));
    }
    if (ws->transport != nullptr) {
        AsyncSocket_Flush(ws->transport, 0);  // the owner closes the socket next
    }
    Fail(ws, ASYNCSOCKET_REMOTE_DISCONNECT);
}

// Moves payload to where there is room for it, and returns how much that was.
uint32_t TakePayload(WebSocket* ws, uint8_t* place, uint32_t room) {
    // Compared in 64 bits, since a frame may be longer than 4 GB. The result is never more than
    // `room`, so the cast loses nothing.
    const auto size =
        static_cast<uint32_t>(std::min<uint64_t>(std::min(Undecoded(ws), room), ws->remaining));
    const uint8_t* raw = TakeRaw(ws, size);
    if (ws->masked) {
        CopyMasked(place, raw, size, ws->maskKey, ws->maskIndex);
        // A payload may come in pieces. After 6 bytes the next piece begins with byte 2 of the
        // key.
        ws->maskIndex = (ws->maskIndex + size) % 4;
    } else {
        memcpy(place, raw, size);
    }
    ws->remaining -= size;
    return size;
}

// These are FALSE when the payload has to wait: for more of it, for room, or for the owner.
bool DecodeClose(WebSocket* ws) {
    const uint32_t size =
        TakePayload(ws, ws->closePayload + ws->closeLength,
                    static_cast<uint32_t>(webSocketControlLimit - ws->closeLength));
    ws->closeLength += size;
    // With more to come, a step that took something counts as progress. One that took nothing ends
    // the loop until bytes arrive.
    if (ws->remaining != 0) {
        return size != 0;
    }
    // The frame is used up by now, but decodeState stays `payload`. The next step comes back with
    // `remaining` at 0, takes nothing and looks again whether the owner has had the earlier data.
    if (ws->payloadPos != ws->payloadFill) {
        return false;  // what came before goes first
    }
    AnswerClose(ws);
    return true;
}

bool DecodeData(WebSocket* ws) {
    // Straight to an owner that waits.
    const bool isDirect = ws->payloadFill == 0 && WantsData(ws);
    const uint32_t size = isDirect ? TakePayload(ws, OwnersPlace(ws), OwnersRoom(ws))
                                   : TakePayload(ws, ws->payloadBuf.get() + ws->payloadFill,
                                                 webSocketBufferSize - ws->payloadFill);
    const bool isOver = ws->remaining == 0;
    // The state moves on before TellOwner, and nothing writes it after the owner's callback, which
    // may have closed the socket.
    if (isOver) {
        ws->decodeState = WebSocketDecodeState::opcode;
    }
    if (!isDirect) {
        ws->payloadFill += size;
    } else if (size != 0) {
        TellOwner(ws, size);
    }
    // An empty frame moves no bytes but is still a step, because the next header may be waiting in
    // rawBuf. FALSE means that no raw bytes are left or payloadBuf is full.
    return isOver || size != 0;
}

// One step. FALSE when there is nothing that can be decoded at present.
bool Decode(WebSocket* ws) {
    switch (ws->decodeState) {
        case WebSocketDecodeState::opcode:
        case WebSocketDecodeState::length:
            if (Undecoded(ws) < 1) {
                return false;
            }
            ws->decodeState == WebSocketDecodeState::opcode ? DecodeOpcode(ws) : DecodeLength(ws);
            return true;
        case WebSocketDecodeState::extendedLength: {
            const uint32_t size = ws->remaining == 126 ? 2 : 8;
            // Nothing is taken until the whole field is there, so a field split over two receives
            // is simply looked at again.
            if (Undecoded(ws) < size) {
                return false;
            }
            StartPayload(ws, GetNumber<std::endian::big>(TakeRaw(ws, size), size));
            return true;
        }
        case WebSocketDecodeState::maskKey:
            if (Undecoded(ws) < sizeof ws->maskKey) {
                return false;
            }
            memcpy(ws->maskKey, TakeRaw(ws, sizeof ws->maskKey), sizeof ws->maskKey);
            ws->decodeState = WebSocketDecodeState::payload;
            return true;
        case WebSocketDecodeState::payload:
            return ws->opcode == closeOpcode ? DecodeClose(ws) : DecodeData(ws);
        case WebSocketDecodeState::ended:
            return false;
    }
    return false;
}

void RawReceived(void*, int32_t length, AsyncSocket*, void* data) {
    WebSocketRecvFrames(static_cast<WebSocket*>(data), static_cast<uint32_t>(length));
}

// Asks the transport for more, or holds it back.
AsyncSocketError ReceiveRaw(WebSocket* ws) {
    // Counted after WebSocketRecvFrames has moved the undecoded bytes to the front, so it is all
    // the free space. It is 0 when decoding stopped with rawBuf full, for instance because
    // payloadBuf is full too.
    const uint32_t room = webSocketBufferSize - ws->rawFill;
    if (room == 0 || !WantsData(ws) || ws->decodeState == WebSocketDecodeState::ended) {
        AsyncSocket_CancelRecvEx(ws->transport, nullptr, nullptr, nullptr, true);
        return ASYNCSOCKET_SUCCESS;
    }
    return AsyncSocket_RecvPartial(ws->transport, ws->rawBuf.get() + ws->rawFill,
                                   static_cast<int32_t>(room), RawReceived, ws);
}

}  // namespace

AsyncSocketError WebSocketSend(AsyncSocket* socket, const void* buffer, int32_t length,
                               AsyncSocketSendFn sent, void* clientData) {
    WebSocket* ws = AsWebSocket(socket);
    if (ws->state != AsyncSocketConnected) {
        return ASYNCSOCKET_CLOSED;
    }
    if (buffer == nullptr || !FitsFrame(length)) {
        return ASYNCSOCKET_INVALID;
    }
    // BuildFrame copies the payload, so the transport never reads the owner's buffer.
    return SendFrame(std::unique_ptr<FrameSend>(
        new FrameSend{ws, BuildFrame(ws, binaryFrame, buffer, static_cast<size_t>(length)), buffer,
                      length, sent, clientData}));
}

AsyncSocketError WebSocketSendBlocking(AsyncSocket* socket, const void* buffer, int32_t length,
                                       int32_t* sent, int32_t timeoutMs) {
    WebSocket* ws = AsWebSocket(socket);
    if (ws->state != AsyncSocketConnected) {
        return ASYNCSOCKET_CLOSED;
    }
    if (buffer == nullptr || !FitsFrame(length)) {
        return ASYNCSOCKET_INVALID;
    }
    const Frame frame = BuildFrame(ws, binaryFrame, buffer, static_cast<size_t>(length));
    AsyncSocket* transport = ws->transport;
    // The transport is kept in a local variable and held, because the wait gives up the lock and
    // the socket may change meanwhile.
    const AsyncSocketHold held(transport);
    // Half a frame would ruin the stream. Not through the function of all sockets: the wait gives
    // the lock up only once.
    return AsyncTCPSocketSendAndWait(transport, frame.bytes.get(),
                                     static_cast<int32_t>(frame.length), sent, timeoutMs, true);
}

AsyncSocketError WebSocketSendCloseFrame(WebSocket* ws, uint16_t status) {
    const int32_t fd = AsyncSocket_GetFd(ws);
    if (ws->state != AsyncSocketConnected) {
        Log("SOCKET %d (%d) Websocket not connected, ignoring close-frame\n", ws->id, fd);
        return ASYNCSOCKET_NOT_CONNECTED;
    }
    if (ws->closeSent) {
        Log("SOCKET %d (%d) Websocket close frame was sent earlier, ignoring resend\n", ws->id, fd);
        return ASYNCSOCKET_SUCCESS;
    }
    Log("SOCKET %d (%d) Sending websocket close frame, status code = %hd\n", ws->id, fd, status);
    // Set before the send and left set if it fails, so at most one close frame is tried per
    // socket.
    ws->closeSent = true;
    uint8_t payload[2];
    PutNumber<std::endian::big>(payload, status, sizeof payload);
    // `sent` is left NULL, so FrameSent only cleans up.
    return SendFrame(std::unique_ptr<FrameSend>(
        new FrameSend{.ws = ws, .frame = BuildFrame(ws, closeFrame, payload, sizeof payload)}));
}

void WebSocketRecvFrames(WebSocket* ws, uint32_t received) {
    // The owner may drop its last reference in a callback; this one keeps the record valid until
    // the end.
    const AsyncSocketHold held(ws);
    ws->inRecvLoop = true;
    ws->rawFill += received;
    do {
        // Goes before each step, so that stored payload leaves first and makes room, and what a
        // step stored is offered at once.
        if (!Deliver(ws)) {
            return;
        }
    } while (Decode(ws) && ws->state == AsyncSocketConnected);
    // The buffers exist only while the socket is connected, so they must not be touched after
    // this.
    if (ws->state != AsyncSocketConnected) {
        return;
    }
    // The regions may overlap. With rawFill 100 and rawPos 97, three bytes move to the front and
    // rawFill becomes 3; rawPos is cleared last because Undecoded needs it.
    memmove(ws->rawBuf.get(), ws->rawBuf.get() + ws->rawPos, Undecoded(ws));
    ws->rawFill = Undecoded(ws);
    ws->rawPos = 0;
    const AsyncSocketError error = ReceiveRaw(ws);
    ws->inRecvLoop = false;
    if (error != ASYNCSOCKET_SUCCESS) {
        WebSocketHandleError(ws, error);
    }
}
