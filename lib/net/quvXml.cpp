#include "net/quvXml.h"

#include <string.h>

#include <string>

#include "base/escape.h"
#include "base/owned.h"
#include "base/unicode.h"
#include "platform/log.h"

namespace {

// The first place of the tag, or NULL.
const char* FindTag(const std::string& tag, const char* start, const char* end) {
    while (static_cast<size_t>(end - start) >= tag.size()) {
        start = static_cast<const char*>(memchr(start, '<', end - start - tag.size() + 1));
        if (start == nullptr || strncasecmp(start, tag.c_str(), tag.size()) == 0) {
            return start;
        }
        start++;
    }
    return nullptr;
}

template <typename T>
void Store(T* result, T value) {
    if (result != nullptr) {
        *result = value;
    }
}

// Valid UTF-8 in any case.
Owned<char> Unescape(const char* name, const char* content, size_t size, size_t* length) {
    Owned<char> text(Escape_Undo('%', content, size, length));
    if (text != nullptr && !Unicode_IsBufferValid(text.get(), *length, STRING_ENCODING_UTF8)) {
        Log("Quv: [%s:%d]: %s: Invalid UTF-8 string after unescaping the value in \"%s\".\n",
            __FILE_NAME__, __LINE__, "Quv_XMLFindStringElementText", name);
        text.reset(Unicode_EscapeBuffer(text.get(), *length, STRING_ENCODING_UTF8));
        *length = text == nullptr ? 0 : strlen(text.get());
    }
    if (text == nullptr) {
        Panic("MEM_ALLOC %s:%d\n", __FILE_NAME__, __LINE__);
    }
    return text;
}

}  // namespace

bool Quv_XMLFindElementText(const char* name, const char* start, const char* end,
                            const char** contentStart, const char** contentEnd,
                            const char** after) {
    const std::string startTag = std::string("<") + name + '>';
    const std::string endTag = std::string("</") + name + '>';
    const char* content = FindTag(startTag, start, end);
    if (content == nullptr) {
        return false;
    }
    content += startTag.size();
    Store(contentStart, content);
    const char* last = FindTag(endTag, content, end);
    if (last == nullptr) {
        return false;
    }
    Store(contentEnd, last);
    Store(after, last + endTag.size());
    return true;
}

bool Quv_XMLFindStringElementText(const char* name, char* start, const char* end, bool unescape,
                                  char** contentStart, char** contentEnd, bool* allocated,
                                  char** after) {
    *allocated = false;
    const char* first;
    const char* last;
    const char* next;
    if (!Quv_XMLFindElementText(name, start, end, &first, &last, &next)) {
        return false;
    }
    Store(after, start + (next - start));
    const size_t size = last - first;
    char* content = start + (first - start);
    size_t length = size;
    if (unescape && memchr(content, '%', size) != nullptr) {
        content = Unescape(name, content, size, &length).release();
        *allocated = true;
    } else {
        content[size] = '\0';
    }
    *contentStart = content;
    Store(contentEnd, content + length);
    return true;
}

bool Quv_XMLResultIsEscaped(const char* text, const char* name) {
    const char* marker = strstr(text, "<escaped/>");
    const char* place = strstr(text, name);
    return marker != nullptr && place != nullptr && marker < place;
}
