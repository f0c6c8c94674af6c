// What both sides of a WebSocket's handshake have in common: the texts, and how they travel.
#include <ctype.h>
#include <string.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <string_view>
#include <utility>

#include "base/base64.h"
#include "base/sha1.h"
#include "base/str.h"
#include "base/util.h"
#include "net/webSocketInt.h"
#include "platform/log.h"

namespace {

// Carries the HTTP texts of the handshake over the transport and picks them apart.
// WebSocketReceiveHead empties httpBuf, and ReceiveMore and HeadReceived fill it until the blank
// line arrives or the buffer is full; then headReceived takes over. Replies and requests are put
// together with WebSocketHttpRequestPrintf and sent by WebSocketSendText as a copy, so that
// httpBuf can be used again at once. Sends and the timer each own a reference to the socket, given
// up by their callback or by the code that failed to start or managed to stop them.
constexpr int64_t handshakeLimitUs = 30000000;

struct TextSend {
    WebSocket* ws;  // a reference
    std::string text;
    void (*sent)(WebSocket*, bool isComplete);
};

void TextSent(const void*, int32_t length, AsyncSocket*, void* data) {
    const std::unique_ptr<TextSend> send(static_cast<TextSend*>(data));
    // The owner may have closed the socket while the text was under way, and the handshake must
    // not go on then.
    if (send->ws->state != AsyncSocketClosed) {
        send->sent(send->ws, static_cast<size_t>(length) == send->text.size());
    }
    // An ordinary memset before the memory is freed could be optimized away.
    explicit_bzero(send->text.data(), send->text.size());  // may hold a login
    AsyncSocketRelease(send->ws);
}

void HeadReceived(void*, int32_t length, AsyncSocket* transport, void* data);

void ReceiveMore(WebSocket* ws) {
    WebSocketHttpRequest* request = ws->httpBuf.get();
    // Appends to what is there and asks for no more than the space that is left.
    const AsyncSocketError error = AsyncSocket_RecvPartial(
        ws->transport, request->text + request->length,
        static_cast<int32_t>(webSocketHandshakeLimit - request->length), HeadReceived, ws);
    if (error != ASYNCSOCKET_SUCCESS) {
        WebSocketOnTransportError(error, ws->transport, ws);
    }
}

void HeadReceived(void*, int32_t length, AsyncSocket* transport, void* data) {
    auto* ws = static_cast<WebSocket*>(data);
    // headReceived may close the socket, and the transport's error path may too.
    const AsyncSocketHold held(ws);
    WebSocketHttpRequest* request = ws->httpBuf.get();
    request->length += static_cast<uint32_t>(length);
    // The text is searched with string functions from here on, so it has to be ended after each
    // piece.
    request->text[request->length] = '\0';
    // Searches from the beginning each time, because the four characters may be split between two
    // receives.
    const bool isComplete = strstr(request->text, "\r\n\r\n") != nullptr;
    if (!isComplete && request->length < webSocketHandshakeLimit) {
        ReceiveMore(ws);
        return;
    }
    // Stops the transport before the next stage, which may want to receive into another buffer.
    // Bytes that came behind the blank line are in httpBuf already.
    AsyncSocket_CancelRecvEx(transport, nullptr, nullptr, nullptr, true);
    ws->headReceived(ws, isComplete);
}

// What stands behind the name of a header. One at the start of a line goes first: other headers'
// names may end alike.
const char* FindHeader(const char* text, const char* name) {
    const size_t length = strlen(name);
    // Begins behind the first line break, so the request or status line isn't taken for a header.
    // `name` needs its colon: "Host:" finds "Host: b" even if "X-Host: a" stands before it.
    for (const char* line = strchr(text, '\n'); line != nullptr; line = strchr(line, '\n')) {
        line++;
        if (strncasecmp(line, name, length) == 0) {
            return line + length;
        }
    }
    const char* found = stristr(text, name);
    return found == nullptr ? nullptr : found + length;
}

// The text without spaces in front, up to one of the characters.
char* CopyUntil(const char* text, const char* ends) {
    // Skips spaces only. Without any of the end characters the copy runs to the end of the text.
    text += strspn(text, " ");
    return UtilSafeStrndup0(text, strcspn(text, ends));
}

// For "GET /a?b HTTP/1.1" the path is "/a", since its ends include '?', and the URI is "/a?b".
// NULL when there is no GET.
char* TargetOf(const WebSocketHttpRequest* request, const char* ends) {
    const char* get = strstr(request->text, "GET");
    return get == nullptr ? nullptr : CopyUntil(get + 3, ends);
}

void HandshakeTimedOut(void* data) {
    auto* ws = static_cast<WebSocket*>(data);
    const AsyncSocketGuard locked(ws);
    // The flag says who gives up the timer's reference. If WebSocketStopTimer cleared it first,
    // nothing is left to do here.
    if (std::exchange(ws->isTimerArmed, false)) {
        AsyncSocketRelease(ws);  // the timer's
        // With delayUpgradeResponse set the client isn't the one being waited for, so it isn't cut
        // off.
        if (ws->state == AsyncSocketConnecting && !ws->delayUpgradeResponse) {
            Log("SOCKET %d (%d) The client didn't finish its handshake in time.\n", ws->id,
                AsyncSocket_GetFd(ws));
            WebSocketClose(ws);
        }
    }
}

}  // namespace

void WebSocketHttpRequestReset(WebSocketHttpRequest* request) {
    request->length = 0;
    request->text[0] = '\0';
    request->overflow = false;
}

void WebSocketHttpRequestPrintf(WebSocketHttpRequest* request, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = Str_Vsnprintf(request->text + request->length,
                                     webSocketHandshakeLimit - request->length, format, arguments);
    va_end(arguments);
    // Stays set until the next reset, so callers may print many pieces and leave the check to
    // WebSocketSendText.
    request->overflow = request->overflow || length < 0;
    // After a failure the text counts as full, which leaves later calls no room.
    request->length =
        length < 0 ? webSocketHandshakeLimit : request->length + static_cast<uint32_t>(length);
}

char* AsyncSocket_WebSocketGetHttpHeader(const char* text, const char* name) {
    const char* value = FindHeader(text, name);
    return value == nullptr ? nullptr : CopyUntil(value, "\r\n");
}

char* WebSocketHttpRequestGetHeader(const WebSocketHttpRequest* request, const char* name) {
    return AsyncSocket_WebSocketGetHttpHeader(request->text, name);
}

bool WebSocketHttpRequestHasHeader(const WebSocketHttpRequest* request, const char* name) {
    return FindHeader(request->text, name) != nullptr;
}

char* WebSocketHttpRequestGetVerb(const WebSocketHttpRequest* request) {
    const char* end = request->text;
    // The cast is needed because isalpha is undefined for negative values of char.
    while (isalpha(static_cast<unsigned char>(*end))) {
        end++;
    }
    // The word must be followed by a space: "GET /" gives "GET", while a reply's "HTTP/1.1" gives
    // NULL.
    return end == request->text || *end != ' '
               ? nullptr
               : UtilSafeStrndup0(request->text, static_cast<size_t>(end - request->text));
}

char* WebSocketHttpRequestGetPath(const WebSocketHttpRequest* request) {
    return TargetOf(request, "\r\n ?");
}

char* WebSocketHttpRequestGetURI(const WebSocketHttpRequest* request) {
    return TargetOf(request, "\r\n ");
}

const char* WebSocketChooseProtocol(const char* offered, const char* const* accepted) {
    if (offered == nullptr) {
        return nullptr;
    }
    // The order of `accepted` decides, not the client's: with "a, b" offered and b before a in the
    // list, the result is b. The pointer returned belongs to that list.
    for (; *accepted != nullptr; accepted++) {
        const size_t length = strlen(*accepted);
        for (const char* element = offered; element != nullptr;) {
            // The character behind the match has to end the element, or "bin" would be found in
            // "binary".
            if (strncmp(element, *accepted, length) == 0 &&
                (element[length] == '\0' || element[length] == ',')) {
                return *accepted;
            }
            element = strchr(element, ',');
            element = element == nullptr ? nullptr : element + 1 + strspn(element + 1, " ");
        }
    }
    return nullptr;
}

std::string WebSocketAcceptValue(const std::string& key) {
    // The fixed text is the one the WebSocket standard prescribes; both sides must use the same to
    // get equal values.
    const std::string text = key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    SHA1Context context;
    uint8_t digest[20];
    ZDR_SHA1Init(&context);
    ZDR_SHA1Update(&context, text.data(), text.size());
    ZDR_SHA1Final(digest, &context);
    // 20 bytes become 28 characters of Base64 and a terminator, so 32 are enough.
    char value[32];
    return Base64_Encode(digest, sizeof digest, value, sizeof value, nullptr) ? value : "";
}

void WebSocketOnTransportError(AsyncSocketError error, AsyncSocket*, void* data) {
    auto* ws = static_cast<WebSocket*>(data);
    const AsyncSocketHold held(ws);
    unsigned status;
    // A peer that refuses the handshake may send its reply and hang up. "HTTP/1.1 403 Forbidden"
    // leaves 403 in wsError, for the owner to look at.
    if (ws->httpBuf != nullptr && sscanf(ws->httpBuf->text, "HTTP/1.1 %u", &status) == 1) {
        ws->wsError = status;
        Log("Received http message - %.12s\n", ws->httpBuf->text);
    }
    // An owner that knows the socket would use it again.
    const bool isSilent = ws->isServer && ws->state == AsyncSocketConnecting &&
                          !(ws->isKnownToOwner && ws->errorFn != nullptr);
    if (isSilent) {
        WebSocketClose(ws);
    } else {
        WebSocketHandleError(ws, error);
    }
}

WebSocketHttpRequest* WebSocketHandshakeBuffer(WebSocket* ws) {
    if (ws->httpBuf == nullptr) {
        ws->httpBuf = std::make_unique<WebSocketHttpRequest>();
    }
    WebSocketHttpRequestReset(ws->httpBuf.get());
    return ws->httpBuf.get();
}

void WebSocketReceiveHead(WebSocket* ws, void (*received)(WebSocket*, bool isComplete)) {
    WebSocketHandshakeBuffer(ws);
    // Set before the receive starts, because HeadReceived calls it.
    ws->headReceived = received;
    ReceiveMore(ws);
}

void WebSocketSendText(WebSocket* ws, const WebSocketHttpRequest& text,
                       void (*sent)(WebSocket*, bool isComplete)) {
    // A text that was cut off is never sent; the owner gets the error instead.
    if (text.overflow) {
        WebSocketHandleError(ws, ASYNCSOCKET_INVALID);
        return;
    }
    auto send = std::make_unique<TextSend>(TextSend{ws, {text.text, text.length}, sent});
    AsyncSocketAddRef(ws);
    const AsyncSocketError error =
        AsyncSocket_Send(ws->transport, send->text.data(), static_cast<int32_t>(send->text.size()),
                         TextSent, send.get());
    if (error == ASYNCSOCKET_SUCCESS) {
        send.release();  // TextSent has it, and may have freed it
        return;
    }
    // Goes before the release, so that the socket is still there while the error is handled.
    WebSocketOnTransportError(error, ws->transport, ws);
    AsyncSocketRelease(ws);
}

void WebSocketStartTimer(WebSocket* ws) {
    const AsyncSocketPollParams& params = ws->pollParams;
    // The timer has only a bare pointer to the socket, so it needs a reference of its own. If it
    // can't be set, the reference goes back and the handshake runs without the limit of 30
    // seconds.
    AsyncSocketAddRef(ws);
    ws->isTimerArmed =
        params.iPoll != nullptr
            ? params.iPoll->AddTimer(params.iPoll, HandshakeTimedOut, ws, handshakeLimitUs) == 0
            : Poll_Callback(params.pollClassSet, params.flags, HandshakeTimedOut, ws,
                            PollEventTimer, handshakeLimitUs, params.lock) == POLL_REGISTERED;
    if (!ws->isTimerArmed) {
        AsyncSocketRelease(ws);
    }
}

void WebSocketStopTimer(WebSocket* ws) {
    if (!ws->isTimerArmed) {
        return;
    }
    const AsyncSocketPollParams& params = ws->pollParams;
    // Has to name the same callback, data and flags as WebSocketStartTimer did, or the timer
    // wouldn't be found.
    const bool isRemoved = params.iPoll != nullptr
                               ? params.iPoll->RemoveTimer(params.iPoll, HandshakeTimedOut, ws)
                               : Poll_CallbackRemove(params.pollClassSet, params.flags,
                                                     HandshakeTimedOut, ws, PollEventTimer);
    // One that runs already, and waits for the lock, gives its reference up itself.
    if (isRemoved) {
        ws->isTimerArmed = false;
        AsyncSocketRelease(ws);
    }
}
