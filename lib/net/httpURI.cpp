/*
 * Escapes, builds and takes apart URLs for HTTP. Escaping looks bytes up in character tables made
 * at compile time and writes a new text. The parsers all end in Http_ParseUriEx, which splits one
 * private copy in place, decodes the pieces there and copies out the requested ones only after its
 * checks have passed. Http_ParseUrlEx adds the scheme check and the default ports on top.
 */
#include "net/httpURI.h"

#include <strings.h>

#include <array>
#include <cstring>
#include <string>
#include <string_view>

#include "base/hexDigit.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "net/httpInt.h"

namespace {

constexpr std::array<bool, 256> TableOf(std::string_view characters) {
    std::array<bool, 256> table = {};
    for (const char c : characters) {
        // The cast keeps the index within 0 to 255 where char is signed.
        table[static_cast<unsigned char>(c)] = true;
    }
    return table;
}

constexpr auto unreserved =
    TableOf("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~");
constexpr auto reserved = TableOf(":/?#[]@!$&'()*+,;=");
// '%' isn't in this table, so HttpEscapeUrl has to test for it separately.
constexpr auto unsafe = TableOf("\"\\`<>^{}|");

// The byte that an escape stands for, or -1 when the text doesn't begin with one.
int Escaped(const char* text) {
    return text[0] == '%' ? static_cast<int>(HexNumber(text + 1, 2)) : -1;
}

void AppendEscape(std::string* text, unsigned char byte) {
    static constexpr char digits[] = "0123456789ABCDEF";
    *text += '%';
    *text += digits[byte >> 4];
    *text += digits[byte & 15];
}

void Give(char** output, const char* text) {
    if (output != nullptr) {
        *output = UtilSafeStrdup0(text);
    }
}

void TakeBack(char** output) {
    if (output != nullptr) {
        // The pointer is cleared as well, so a caller who frees its outputs after a failure
        // doesn't free the text twice.
        free(*output);
        *output = nullptr;
    }
}

// Releases the parsed pieces at every return of the parser. Copying is deleted because two copies
// would release the same pointers.
struct ReleasedInfo : URIInfo {
    explicit ReleasedInfo(char* text) {
        URI_InfoInitNoCopy(this, text);
    }
    ~ReleasedInfo() {
        URI_InfoRelease(this);
    }
    ReleasedInfo(const ReleasedInfo&) = delete;
    ReleasedInfo& operator=(const ReleasedInfo&) = delete;
};

}  // namespace

std::string HttpUrlForLog(const char* url) {
    const char* scheme = strstr(url, "://");
    const char* host = scheme == nullptr ? url : scheme + 3;
    // The search for '@' ends where the authority does, so one in a path or query doesn't count.
    const std::string_view place(host, strcspn(host, "/?#"));
    const size_t credentials = place.rfind('@');
    return credentials == place.npos ? url : std::string(url, host) + (host + credentials + 1);
}

int32_t HttpURI_URLDecode(char* text) {
    return URI_URLDecode(text);
}

void HttpURI_InfoInit(URIInfo* info, const char* text) {
    URI_InfoInit(info, text);
}

void HttpURI_InfoInitNoCopy(URIInfo* info, char* text) {
    URI_InfoInitNoCopy(info, text);
}

void HttpURI_InfoRelease(URIInfo* info) {
    URI_InfoRelease(info);
}

bool HttpURI_ParseNetLoc(URIInfo* info) {
    return URI_ParseNetLoc(info);
}

bool HttpURI_ParseURL(URIInfo* info) {
    return URI_ParseURL(info);
}

bool HttpURI_ParseAndDecodeURL(URIInfo* info) {
    return URI_ParseAndDecodeURL(info);
}

bool HttpURI_ForEachFragmentOption(const char* text, URIFragmentOptionFn callback, void* data) {
    return URI_ForEachFragmentOption(text, callback, data);
}

const char* HttpURI_GetDefaultPort(const char* scheme) {
    return URI_GetDefaultPort(scheme);
}

int32_t HttpGetHexDigit(int32_t character) {
    // The range is checked before the narrowing, or 0x130 would turn into 0x30 and pass as the
    // digit '0'.
    return character < 0 || character > 0x7F ? -1 : HexDigit(static_cast<char>(character));
}

bool Http_CharNeedsEscaping(int32_t character) {
    const auto byte = static_cast<unsigned char>(character);
    return byte <= 0x20 || byte >= 0x7F || unsafe[byte];
}

char* Http_EscapeUriSegment(const char* segment, bool strict) {
    std::string text;
    for (; *segment != '\0'; segment++) {
        const auto byte = static_cast<unsigned char>(*segment);
        // Without `strict`, a '%' stays if it starts an escape, and its digits follow as
        // unreserved characters: "%20%zz" becomes "%20%25zz". With `strict`, existing escapes are
        // escaped again.
        const bool stays =
            unreserved[byte] || (!strict && (reserved[byte] || Escaped(segment) != -1));
        if (stays) {
            text += *segment;
        } else {
            AppendEscape(&text, byte);
        }
    }
    return UtilSafeStrdup0(text.c_str());
}

char* HttpEscapeUrl(const char* url) {
    std::string text;
    text.reserve(strlen(url) + 1);
    for (; *url != '\0'; url++) {
        const int decoded = Escaped(url);
        const auto byte = static_cast<unsigned char>(decoded != -1 ? decoded : *url);
        if (decoded != -1) {
            // Skips the two digits; the loop's own step skips the '%'.
            url += 2;
        }
        // An escape is undone only for unreserved characters, since a decoded "%2F" would become a
        // separator. So "%7e%2f" gives "~%2F", while a raw '/' stays.
        if (decoded != -1 ? unreserved[byte] : byte != '%' && !Http_CharNeedsEscaping(byte)) {
            text += static_cast<char>(byte);
        } else {
            AppendEscape(&text, byte);
        }
    }
    return UtilSafeStrdup0(text.c_str());
}

char* Http_CreateUri(const char* scheme, const char* host, uint16_t port, const char* path) {
    const Owned<char> escapedScheme(Http_EscapeUriSegment(scheme, true));
    const Owned<char> escapedHost(Http_EscapeUriSegment(host, true));
    // The path has to bring its own leading slash, as the formats add none. Reserved characters
    // stay, so it can carry a query.
    const Owned<char> escapedPath(Http_EscapeUriSegment(path == nullptr ? "/" : path, false));
    return port != 0 ? Str_SafeAsprintf(nullptr, "%s://%s:%u%s", escapedScheme.get(),
                                        escapedHost.get(), port, escapedPath.get())
                     : Str_SafeAsprintf(nullptr, "%s://%s%s", escapedScheme.get(),
                                        escapedHost.get(), escapedPath.get());
}

bool Http_ParseUriEx(const char* uri, char** scheme, char** host, uint16_t* port, char** path,
                     bool* isIPv6, char** zone) {
    // Cleared before anything can fail, so an early return leaves NULL in these outputs.
    for (char** output : {scheme, host, path, zone}) {
        if (output != nullptr) {
            *output = nullptr;
        }
    }
    ReleasedInfo info(strstr(uri, "://") != nullptr ? UtilSafeStrdup0(uri)
                                                    : Str_SafeAsprintf(nullptr, "http://%s", uri));
    URI_ParseURL(&info);
    // Decoding comes before the search for the zone, whose '%' may be escaped: "fe80::1%25eth0"
    // becomes "fe80::1%eth0" and then splits into "fe80::1" and "eth0".
    if (URI_URLDecode(info.host) != 0 || URI_URLDecode(info.port) != 0) {
        return false;
    }
    char* zoneText = info.isIPv6 ? strchr(info.host, '%') : nullptr;
    if (zoneText != nullptr) {
        *zoneText++ = '\0';
    }
    // Joins path and query into one text again. This has to precede the decoding of the path,
    // which then covers both.
    if (info.query != nullptr) {
        info.query[-1] = '?';
    }
    uint32_t number = 0;
    const char* position = info.port;
    const bool hasPort = position != nullptr && *position != '\0';
    // A bad escape in the path matters only if the path is asked for. The port must be a number to
    // its end and at most 65535: "80x" and "65536" fail, while an empty port counts as none.
    if ((path != nullptr && URI_URLDecode(info.path) != 0) ||
        (hasPort && (!StrUtil_DecimalStrToUint(&number, &position) || *position != '\0' ||
                     number > UINT16_MAX))) {
        return false;
    }
    Give(scheme, info.scheme == nullptr ? "http" : info.scheme);
    Give(host, info.host);
    Give(path, *info.path == '\0' ? "/" : info.path);
    Give(zone, zoneText);
    if (port != nullptr) {
        *port = static_cast<uint16_t>(number);
    }
    if (isIPv6 != nullptr) {
        *isIPv6 = info.isIPv6;
    }
    return true;
}

bool Http_ParseUri(const char* uri, char** scheme, char** host, uint16_t* port, char** path) {
    return Http_ParseUriEx(uri, scheme, host, port, path, nullptr, nullptr);
}

bool Http_ParseUrlEx(const char* url, char** scheme, char** host, uint16_t* port, char** path,
                     bool* secure, bool* isIPv6, char** zone) {
    char* found = nullptr;
    // The scheme is fetched even if the caller doesn't want it, because the check below needs it.
    if (!Http_ParseUriEx(url, &found, host, port, path, isIPv6, zone)) {
        return false;
    }
    Owned<char> foundScheme(found);
    const bool isSecure = strcasecmp(found, "https") == 0;
    if (!isSecure && strcasecmp(found, "http") != 0) {
        // The parser has already filled these outputs, so a refused scheme has to undo them.
        TakeBack(host);
        TakeBack(path);
        TakeBack(zone);
        return false;
    }
    if (scheme != nullptr) {
        *scheme = foundScheme.release();
    }
    // An explicit port 0 looks the same as none and is replaced too.
    if (port != nullptr && *port == 0) {
        *port = isSecure ? 443 : 80;
    }
    if (secure != nullptr) {
        *secure = isSecure;
    }
    return true;
}

bool Http_ParseUrl(const char* url, char** scheme, char** host, uint16_t* port, char** path,
                   bool* secure) {
    return Http_ParseUrlEx(url, scheme, host, port, path, secure, nullptr, nullptr);
}
