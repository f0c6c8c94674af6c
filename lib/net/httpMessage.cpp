/*
 * Builds the text of HTTP requests and finds values in the heads of responses. A request is put
 * together in a string and handed out as a new C text, and the host and port are checked for
 * control characters before they go into it. The getters share one search, FindHeader, whose
 * result is a view into the caller's head, and TakeNumber cuts numbers off the front of such a
 * view. No state is kept between calls.
 */
#include "net/httpMessage.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/dynBuf.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "net/httpProxy.h"

namespace {

// Indexed by the values of HttpMethod, so both must keep the same order.
constexpr const char* methodNames[] = {"GET", "HEAD", "POST", "PUT", "DELETE", "CONNECT"};

// The host and port as they stand in a request. FALSE for what could add lines to it.
bool HostPart(const URIInfo* url, bool needsPort, std::string* text) {
    const Owned<char> host(UtilSafeStrdup0(url->host == nullptr ? "" : url->host));
    // Decoding comes before the check, because an escaped line break such as %0D%0A shows only
    // afterwards.
    if (URI_URLDecode(host.get()) != 0 || !Http_IsTextSafeForHeader(host.get())) {
        return false;
    }
    // A port in the URL wins. Without one, the scheme's default is added only for CONNECT, whose
    // target is host:port.
    const char* port = url->port != nullptr                  ? url->port
                       : needsPort && url->scheme != nullptr ? URI_GetDefaultPort(url->scheme)
                                                             : nullptr;
    *text = url->isIPv6 ? std::string("[").append(host.get()).append("]") : host.get();
    if (port != nullptr) {
        *text += std::string(":") + port;
    }
    // The port was added after the first check, so the whole text is checked again.
    return Http_IsTextSafeForHeader(text->c_str());
}

// What follows "name:" and blanks, up to the end of the line; no data when there is none.
std::string_view FindHeader(std::string_view head, std::string_view name) {
    // The search begins behind the first line break, so the status line is never taken for a
    // header. The first match wins.
    for (size_t line = head.find("\r\n"); line != head.npos; line = head.find("\r\n", line + 2)) {
        const std::string_view rest = head.substr(line + 2);
        if (rest.size() <= name.size() || rest[name.size()] != ':' ||
            strncasecmp(rest.data(), name.data(), name.size()) != 0) {
            continue;
        }
        const size_t value = rest.find_first_not_of(" \t", name.size() + 1);
        // An empty value still points into the head. That is how callers tell it from a missing
        // header, whose data is null.
        return value == rest.npos ? rest.substr(rest.size())
                                  : rest.substr(value, rest.find("\r\n", value) - value);
    }
    return {};
}

// Reads a number at the beginning of the text, and takes it away.
bool TakeNumber(std::string_view* text, uint64_t* value) {
    *value = 0;
    size_t digits = 0;
    for (; digits < text->size() && (*text)[digits] >= '0' && (*text)[digits] <= '9'; digits++) {
        const auto digit = static_cast<uint64_t>((*text)[digits] - '0');
        // Tests for overflow before multiplying: after 1844674407370955161 a digit 5 still fits
        // and gives UINT64_MAX, while a 6 is refused.
        if (*value > (UINT64_MAX - digit) / 10) {
            return false;
        }
        *value = *value * 10 + digit;
    }
    text->remove_prefix(digits);
    return digits != 0;
}

}  // namespace

bool HttpFormatRequest(const URIInfo* url, bool http11, uint64_t offset, uint64_t count,
                       bool noCache, bool throughProxy, uint32_t method, const void* body,
                       uint64_t bodyLength, char** text, size_t* length) {
    const bool isConnect = method == HTTP_CONNECT_METHOD;
    std::string host;
    if (method >= std::size(methodNames) || !HostPart(url, isConnect, &host)) {
        return false;
    }
    std::string request = methodNames[method];
    request += ' ';
    if (isConnect) {
        request += host;
    } else {
        // A proxy needs the absolute URL to know where to go, so the scheme must be set here.
        if (throughProxy) {
            request += std::string(url->scheme) + "://" + host;
        }
        request += url->path == nullptr || *url->path == '\0' ? "/" : url->path;
        if (url->query != nullptr) {
            request += std::string("?") + url->query;
        }
    }
    request += http11 ? " HTTP/1.1\r\nHost: " : " HTTP/1.0\r\nHost: ";
    request += host + "\r\n";
    if (!isConnect) {
        // HTTP/1.0 closes after an answer unless asked to stay; HTTP/1.1 stays open by default.
        if (!http11) {
            request += "Connection: Keep-Alive\r\n";
            request += throughProxy ? "Proxy-Connection: Keep-Alive\r\n" : "";
        }
        request += noCache ? "Cache-Control: no-cache\r\n" : "";
        // Both ends of a range are inclusive: offset 500 and count 500 give "bytes=500-999".
        if (method == HTTP_GET && count != 0) {
            request += "Range: bytes=" + std::to_string(offset) + "-" +
                       std::to_string(offset + count - 1) + "\r\n";
        }
    }
    // A body that isn't NULL gets a Content-Length even when it is empty. It is added by length,
    // so it may hold NULs.
    if (body != nullptr) {
        request += "Content-Length: " + std::to_string(bodyLength) + "\r\n\r\n";
        request.append(static_cast<const char*>(body), bodyLength);
    } else {
        request += "\r\n";
    }
    *length = request.size();
    *text = static_cast<char*>(Util_Memdup(request.c_str(), request.size() + 1));
    return *text != nullptr;
}

bool HttpCreateGetRequest(const char* url, const char* userAgent, char** host, uint16_t* port,
                          bool* secure, char** text) {
    char* urlHost;
    bool throughProxy;
    // The agent is checked first, so nothing has been allocated yet when it is refused.
    if ((userAgent != nullptr && !Http_IsTextSafeForHeader(userAgent)) ||
        !HttpCheckUrl(url, host, &urlHost, port, secure, &throughProxy)) {
        return false;
    }
    free(urlHost);
    *text = userAgent == nullptr
                ? Str_SafeAsprintf(nullptr, "GET %s HTTP/1.0\r\n\r\n", url)
                : Str_SafeAsprintf(nullptr, "GET %s HTTP/1.0\r\nUser-Agent: %s\r\n\r\n", url,
                                   userAgent);
    return true;
}

bool HttpIsStatusSuccess(int32_t status) {
    return status == 200 || status == 206;
}

bool HttpGetStringFromHeader(const char* head, uint64_t length, const char* name,
                             const char** value) {
    const std::string_view found = FindHeader({head, length}, name);
    // The value points into the head and lives only as long as that does.
    if (found.data() != nullptr && value != nullptr) {
        *value = found.data();
    }
    return found.data() != nullptr;
}

bool HttpGetUInt64FromHeader(const char* head, uint64_t length, const char* name, uint64_t* value) {
    std::string_view found = FindHeader({head, length}, name);
    // The number must fill the whole value, so "12 bytes" fails. A missing header fails too, as it
    // has no digits.
    return TakeNumber(&found, value) && found.empty();
}

bool HttpGetRangeFromHeader(const char* head, uint64_t length, const char* name, uint64_t* first,
                            uint64_t* last) {
    std::string_view found = FindHeader({head, length}, name);
    constexpr std::string_view unit = "bytes ";
    if (!found.starts_with(unit)) {
        return false;
    }
    found.remove_prefix(unit.size());
    if (!TakeNumber(&found, first) || !found.starts_with('-')) {
        return false;
    }
    found.remove_prefix(1);
    return TakeNumber(&found, last);
}

bool Http_IsTextSafeForHeader(const char* text) {
    return std::all_of(text, text + strlen(text), [](char c) {
        // Without the cast, bytes from 0x80 up would be negative where char is signed, and would
        // be refused.
        const auto byte = static_cast<unsigned char>(c);
        return byte >= 0x20 && byte != 0x7F;
    });
}
