#include "base/escape.h"

#include <stdio.h>
#include <string.h>

#include <algorithm>
#include <string_view>

#include "base/dynBuf.h"
#include "base/hexDigit.h"
#include "base/owned.h"

namespace {

// Collects a new text. Once memory has run out, nothing but NULL comes of it.
class Writer {
public:
    Writer() {
        DynBuf_Init(&buffer_);
    }
    ~Writer() {
        DynBuf_Destroy(&buffer_);
    }
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    void Add(std::string_view text) {
        isWhole_ = isWhole_ && DynBuf_Append(&buffer_, text.data(), text.size());
    }

    char* Finish(size_t* length) {
        Add(std::string_view("", 1));
        if (!isWhole_ || !DynBuf_Trim(&buffer_)) {
            return nullptr;
        }
        if (length != nullptr) {
            *length = buffer_.size - 1;
        }
        return static_cast<char*>(DynBuf_Detach(&buffer_));
    }

private:
    DynBuf buffer_;
    bool isWhole_ = true;
};

std::string_view View(const void* buffer, size_t size) {
    return {static_cast<const char*>(buffer), size};
}

// Adds the text, with what `add` adds in place of each byte that is marked.
template <typename IsMarked, typename Add>
void AddReplaced(Writer* out, std::string_view text, IsMarked isMarked, Add add) {
    size_t added = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (isMarked(text[i])) {
            out->Add(text.substr(added, i - added));
            add(text[i]);
            added = i + 1;
        }
    }
    out->Add(text.substr(added));
}

char* PutBackslashes(std::string_view text, std::string_view before, size_t* length) {
    Writer out;
    AddReplaced(
        &out, text, [&](char byte) { return before.find(byte) != std::string_view::npos; },
        [&](char byte) {
            out.Add("\\");
            out.Add({&byte, 1});
        });
    return out.Finish(length);
}

}  // namespace

char* Escape_DoString(const char* escape, const int32_t* table, const void* buffer, size_t size,
                      size_t* length) {
    Writer out;
    AddReplaced(
        &out, View(buffer, size), [&](uint8_t byte) { return table[byte] != 0; },
        [&](uint8_t byte) {
            constexpr char digits[] = "0123456789ABCDEF";
            const char number[] = {digits[byte >> 4], digits[byte & 15]};
            out.Add(escape);
            out.Add({number, 2});
        });
    return out.Finish(length);
}

char* Escape_Do(char escape, const int32_t* table, const void* buffer, size_t size,
                size_t* length) {
    const char text[] = {escape, '\0'};
    return Escape_DoString(text, table, buffer, size, length);
}

char* Escape_Undo(char escape, const void* buffer, size_t size, size_t* length) {
    Writer out;
    const std::string_view text = View(buffer, size);
    size_t added = 0;
    for (size_t at = text.find(escape); at < size && size - at > 2;) {
        const int64_t value = HexNumber(&text[at + 1], 2);
        // A byte that was looked at in vain doesn't start another escape.
        const size_t next = at + (HexDigit(text[at + 1]) < 0 ? 2 : 3);
        if (value >= 0) {
            const char byte = static_cast<char>(value);
            out.Add(text.substr(added, at - added));
            out.Add({&byte, 1});
            added = next;
        }
        at = text.find(escape, next);
    }
    out.Add(text.substr(added));
    return out.Finish(length);
}

bool Escape_UndoFixed(char escape, const void* buffer, size_t size, char* destination,
                      size_t destinationSize) {
    size_t length;
    const Owned<char> text(Escape_Undo(escape, buffer, size, &length));
    if (!text || length >= destinationSize) {
        return false;
    }
    memcpy(destination, text.get(), length + 1);
    return true;
}

char* Escape_Sh(const void* buffer, size_t size, size_t* length) {
    Writer out;
    out.Add("'");
    AddReplaced(
        &out, View(buffer, size), [](char byte) { return byte == '\''; },
        [&](char) { out.Add("'\"'\"'"); });
    out.Add("'");
    return out.Finish(length);
}

char* Escape_BRE(const void* buffer, size_t size, size_t* length) {
    return PutBackslashes(View(buffer, size), "$*.[\\]^", length);
}

char* Escape_Comma(const char* string) {
    return string == nullptr ? nullptr : PutBackslashes(string, ",\\", nullptr);
}

char* Escape_AnsiToUnix(const void* buffer, size_t size, size_t* length) {
    Writer out;
    const std::string_view text = View(buffer, size);
    size_t added = 0;
    for (size_t at; (at = text.find("\r\n", added)) != std::string_view::npos; added = at + 1) {
        out.Add(text.substr(added, at - added));
    }
    out.Add(text.substr(added));
    return out.Finish(length);
}

char* Escape_Strchr(char escape, const char* string, char character) {
    if (*string == character) {
        return const_cast<char*>(string);  // the only place where the escape byte itself is found
    }
    for (; *string != '\0'; ++string) {
        if (*string == escape) {
            if (*++string == '\0') {
                break;
            }
        } else if (*string == character) {
            return const_cast<char*>(string);
        }
    }
    return nullptr;
}

char* Escape_Unescape(char escape, const char* string) {
    Writer out;
    const std::string_view text = string;
    size_t added = 0;
    for (size_t at; (at = text.find(escape, added)) != std::string_view::npos;) {
        out.Add(text.substr(added, at - added));
        // The next byte is added whatever it is.
        out.Add(text.substr(at + 1, 1));
        added = std::min(at + 2, text.size());
    }
    out.Add(text.substr(added));
    return out.Finish(nullptr);
}

size_t Escape_UnescapeCString(char* string) {
    const char* from = string;
    char* to = string;
    while (*from != '\0') {
        uint32_t value;
        int consumed;
        if (*from != '\\') {
            *to++ = *from++;
        } else if (from[1] == 'n' || from[1] == '\\') {
            *to++ = from[1] == 'n' ? '\n' : '\\';
            from += 2;
        } else if (sscanf(from, "\\%3o%n", &value, &consumed) == 1) {
            *to++ = static_cast<char>(value);
            from += consumed;
        } else {
            *to++ = *from++;
            if (*from != '\0') {
                *to++ = *from++;
            }
        }
    }
    *to = '\0';
    return static_cast<size_t>(to - string);
}
