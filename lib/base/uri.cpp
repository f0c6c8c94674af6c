/*
 * Cuts a URL in place into NUL-terminated parts and decodes percent escapes. Parsing runs from
 * left to right: the scheme comes off first, then the location behind "//", and what remains is
 * split into fragment, query and path, each step writing a NUL over a delimiter. Since the
 * delimiters are lost, a record is parsed once after it is set up. Decoding follows the cutting,
 * so that an escaped delimiter such as "%2F" can't split a part.
 */
#include "base/uri.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "base/codeSet.h"
#include "base/owned.h"
#include "base/strUtil.h"
#include "base/util.h"

namespace {

// Cuts the text at the character and returns what follows it; NULL when there is none.
char* CutAt(char* text, char character) {
    char* const found = strchr(text, character);
    if (found == nullptr) {
        return nullptr;
    }
    *found = '\0';
    return found + 1;
}

bool IsSchemeCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '+' ||
           c == '-' || c == '.';
}

// Returns what follows the scheme. "host:80" has none.
char* ParseScheme(URIInfo* info) {
    char* const colon = strchr(info->url, ':');
    int32_t port;
    if (colon == nullptr || !std::all_of(info->url, colon, IsSchemeCharacter) ||
        StrUtil_StrToInt(&port, colon + 1)) {
        return info->url;
    }
    *colon = '\0';
    info->scheme = info->url;
    return colon + 1;
}

void ParseNetLoc(URIInfo* info, char* location) {
    // The last '@' counts, and the first ':' before it: "a@b:c@host" gives user "a@b", password
    // "c" and host "host".
    if (char* const at = strrchr(location, '@')) {
        *at = '\0';
        info->user = location;
        info->password = CutAt(location, ':');
        location = at + 1;
    }
    char* const bracket = location[0] == '[' ? strchr(location, ']') : nullptr;
    if (bracket != nullptr && (bracket[1] == '\0' || bracket[1] == ':')) {
        info->isIPv6 = true;
        info->host = location + 1;
        info->port = bracket[1] == ':' && bracket[2] != '\0' ? bracket + 2 : nullptr;
        *bracket = '\0';
        return;
    }
    info->host = location;
    info->port = CutAt(location, ':');
}

// The value of a hexadecimal digit; -1 for any other character.
int Digit(char c) {
    if (c >= '0' && c <= '9') {
        return c - '0';
    }
    const char lower = c | 0x20;
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

}  // namespace

void URI_InfoInit(URIInfo* info, const char* text) {
    URI_InfoInitNoCopy(info, UtilSafeStrdup0(text));
}

// Clears all other fields, which the parsers set only for parts that they find.
void URI_InfoInitNoCopy(URIInfo* info, char* text) {
    *info = {.url = text};
}

void URI_InfoRelease(URIInfo* info) {
    free(info->url);
    info->url = nullptr;
}

bool URI_ParseURL(URIInfo* info) {
    char* rest = ParseScheme(info);
    if (rest[0] == '/' && rest[1] == '/') {
        // Moved over the slashes, which makes room for its end before the path's own slash.
        const size_t length = strcspn(rest + 2, "/?#");
        // In "//host/path" the name moves to bytes 0 to 3 and its NUL goes to byte 4, which leaves
        // the slash at byte 6 alone.
        memmove(rest, rest + 2, length);
        rest[length] = '\0';
        ParseNetLoc(info, rest);
        rest += length + 2;
    }
    // The fragment goes first because it may hold a '?': in "/a#b?c" it is "b?c" and there is no
    // query.
    info->fragment = CutAt(rest, '#');
    info->query = CutAt(rest, '?');
    info->path = rest;
    return true;
}

bool URI_ParseNetLoc(URIInfo* info) {
    ParseNetLoc(info, info->url);
    return true;
}

bool URI_ParseAndDecodeURL(URIInfo* info) {
    if (!URI_ParseURL(info)) {
        return false;
    }
    // Query and fragment stay encoded, as options in them have to be split at '&' and '=' before
    // they are decoded.
    char* const parts[] = {info->user, info->password, info->host, info->port, info->path};
    return std::all_of(std::begin(parts), std::end(parts),
                       [](char* part) { return URI_URLDecode(part) == 0; });
}

int32_t URI_URLDecode(char* text) {
    char* const first = text == nullptr ? nullptr : strchr(text, '%');
    if (first == nullptr) {
        return 0;
    }
    // Writing never overtakes reading, since three characters become one.
    char* out = first;
    for (const char* in = first; *in != '\0'; in++) {
        char decoded = *in;
        if (decoded == '%') {
            const int high = Digit(in[1]);
            // The second digit is read only behind a valid first one, so the scan can't pass the
            // terminator. For "%2F", 2 << 4 | 15 is 47, a '/'.
            const int low = high == -1 ? -1 : Digit(in[2]);
            decoded = static_cast<char>(high << 4 | low);
            if (low == -1 || decoded == '\0') {
                *out = '\0';
                return low == -1 ? 1 : 2;
            }
            in += 2;
        }
        *out++ = decoded;
    }
    *out = '\0';
    return CodeSet_IsStringValidUTF8(first) ? 0 : 3;
}

bool URI_ForEachFragmentOption(const char* text, URIFragmentOptionFn callback, void* data) {
    const Owned<char> copy(UtilSafeStrdup0(text));
    char* rest = copy.get();
    while (char* const name = StrUtil_GetNextItem(&rest, '&')) {
        char* const value = CutAt(name, '=');
        // Name and value lie in the copy, so the callback must not keep the pointers.
        if (URI_URLDecode(value) != 0 || URI_URLDecode(name) != 0 || !callback(name, value, data)) {
            return false;
        }
    }
    return true;
}

const char* URI_GetDefaultPort(const char* scheme) {
    static constexpr struct {
        const char* scheme;
        const char* port;
    } ports[] = {
        {"ftp", "21"}, {"ssh", "22"}, {"telnet", "23"}, {"http", "80"}, {"https", "443"},
    };
    for (const auto& entry : ports) {
        if (strcasecmp(entry.scheme, scheme) == 0) {
            return entry.port;
        }
    }
    return nullptr;
}
