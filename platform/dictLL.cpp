/*
 * Translates between lines of text and pairs of name and value. Both readers hand a line to
 * ReturnLine, which copies it, lets Split find the definition and Unescape decode the value; the
 * writer goes the other way and escapes what Split couldn't take back. In between, the pieces are
 * views into the reader's text, and decoded values and new lines are gathered in SecretBytes. A
 * byte-order mark must be skipped before the first line is read, or it would become part of that
 * line's name.
 */
#include "platform/dictLL.h"

#include <errno.h>
#include <string.h>

#include <algorithm>
#include <optional>
#include <string_view>

#include "base/dynBuf.h"
#include "base/hexDigit.h"
#include "base/util.h"
#include "platform/secretInt.h"

namespace {

// Not '\', which is a part of some characters in East Asian encodings, and not '%', which URLs use.
constexpr char escapeCharacter = '|';
constexpr std::string_view blanks = " \t";

// Both views point into the line that was split and are valid only as long as it is.
struct Definition {
    std::string_view name;
    std::string_view value;  // still escaped
};

bool IsControl(char c) {
    // Without the cast, bytes from 0x80 on would be negative where char is signed, and UTF-8 text
    // would count as control bytes.
    return static_cast<unsigned char>(c) < 0x20 || c == 0x7F;
}

std::string_view SkipBlanks(std::string_view text) {
    // For text of nothing but blanks the search gives npos; the minimum makes that the size, so
    // that substr returns an empty view and doesn't throw.
    return text.substr(std::min(text.find_first_not_of(blanks), text.size()));
}

bool IsNameCharacter(char c) {
    return !IsControl(c) && c != ' ' && c != '=' && c != '"';
}

bool IsName(std::string_view text) {
    return !text.empty() && text[0] != '#' &&
           std::all_of(text.begin(), text.end(), IsNameCharacter);
}

std::string_view TrimEnd(std::string_view text) {
    // When all is blank, npos + 1 wraps to 0 and nothing is left.
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// Without quotes, a '#' begins a comment only where a word may begin.
std::string_view CutComment(std::string_view text) {
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '#' && (i == 0 || blanks.find(text[i - 1]) != std::string_view::npos)) {
            return text.substr(0, i);
        }
    }
    return text;
}

std::optional<Definition> Split(std::string_view line) {
    const std::string_view text = SkipBlanks(line);
    const auto nameEnd = std::find_if_not(text.begin(), text.end(), IsNameCharacter);
    const std::string_view name(text.begin(), nameEnd);
    std::string_view value = SkipBlanks({nameEnd, text.end()});
    // This also turns away blank lines, whose name is empty, and comments, whose name begins with
    // '#'.
    if (!IsName(name) || !value.starts_with('=')) {
        return std::nullopt;
    }
    value = SkipBlanks(value.substr(1));
    if (!value.starts_with('"')) {
        return Definition{name, TrimEnd(CutComment(value))};
    }
    // The next quote ends the value, since one inside it is written as |22. Only blanks or a
    // comment may follow: a = "b" # c is a definition, a = "b" c is none.
    const size_t end = value.find('"', 1);
    if (end == std::string_view::npos || !TrimEnd(CutComment(value.substr(end + 1))).empty()) {
        return std::nullopt;
    }
    return Definition{name, value.substr(1, end - 1)};
}

// The text with its escapes undone; what only looks like one stays. It is done here and not by the
// library's escape functions because those don't wipe what they leave behind.
SecretBytes Unescape(std::string_view text) {
    SecretBytes bytes;
    bytes.reserve(text.size() + 1);
    for (size_t i = 0; i < text.size(); ++i) {
        // Both digits must lie within the text, so "|4" at its end stays as it is, while "|41"
        // becomes 4 * 16 + 1 = 65, an 'A'.
        const int high = i + 2 < text.size() ? HexDigit(text[i + 1]) : -1;
        const int low = high >= 0 ? HexDigit(text[i + 2]) : -1;
        if (text[i] == escapeCharacter && low >= 0) {
            bytes.push_back(static_cast<uint8_t>(high * 16 + low));
            // Decoded bytes aren't looked at again: "|7C41" gives "|41" and not 'A'.
            i += 2;
        } else {
            bytes.push_back(static_cast<uint8_t>(text[i]));
        }
    }
    return bytes;
}

char* NewString(const void* bytes, size_t length) {
    auto* copy = static_cast<char*>(UtilSafeMalloc0(length + 1));
    // An empty view or vector may have a null pointer, which memcpy must not get even for no
    // bytes.
    if (length != 0) {
        memcpy(copy, bytes, length);
    }
    copy[length] = '\0';
    return copy;
}

// The line is returned in any case, name and value only together. The callers have set all three
// to NULL before.
void ReturnLine(std::string_view text, char** line, char** name, char** value) {
    if (text.ends_with('\r')) {
        text.remove_suffix(1);
    }
    *line = NewString(text.data(), text.size());
    if (const auto definition = Split(text)) {
        const SecretBytes bytes = Unescape(definition->value);
        // A value that would be cut at a NUL is none.
        if (std::find(bytes.begin(), bytes.end(), 0) == bytes.end()) {
            *name = NewString(definition->name.data(), definition->name.size());
            *value = NewString(bytes.data(), bytes.size());
        }
    }
}

}  // namespace

bool DictLL_ReadUTF8BOM(FILE* stream) {
    static constexpr int mark[] = {0xEF, 0xBB, 0xBF};
    for (int i = 0; i < 3; ++i) {
        const int c = getc(stream);
        if (c != mark[i]) {
            // The platform takes back as many bytes as were read.
            if (c != EOF) {
                ungetc(c, stream);
            }
            // Pushed back last to first, so that the next read gets them in their old order.
            while (i > 0) {
                ungetc(mark[--i], stream);
            }
            return false;
        }
    }
    return true;
}

int DictLL_ReadLine(FILE* stream, char** line, char** name, char** value) {
    *line = *name = *value = nullptr;
    SecretBytes text;
    // One lock for the whole line permits the unlocked reads and keeps other threads from taking
    // bytes out of its middle.
    flockfile(stream);
    int c;
    while ((c = getc_unlocked(stream)) != EOF && c != '\n') {
        text.push_back(static_cast<uint8_t>(c));
    }
    const bool failed = c == EOF && ferror_unlocked(stream);
    funlockfile(stream);
    if (failed) {
        return 0;
    }
    // A last line without "\n" still counts; only an end with nothing before it is the end of the
    // stream.
    if (c == EOF && text.empty()) {
        return 1;
    }
    if (std::find(text.begin(), text.end(), 0) != text.end()) {
        errno = EILSEQ;  // no text, or a damaged one
        return 0;
    }
    ReturnLine({reinterpret_cast<const char*>(text.data()), text.size()}, line, name, value);
    return 2;
}

const char* DictLL_UnmarshalLine(const char* buffer, size_t length, char** line, char** name,
                                 char** value) {
    *line = *name = *value = nullptr;
    const std::string_view text(buffer, strnlen(buffer, length));
    if (text.empty()) {
        return nullptr;
    }
    const size_t end = std::min(text.find('\n'), text.size());
    ReturnLine(text.substr(0, end), line, name, value);
    // Steps over the "\n" if there is one: "a\nb" advances by 2, "ab" by min(3, 2) = 2, never past
    // the text.
    return buffer + std::min(end + 1, text.size());
}

bool DictLL_MarshalLine(DynBuf* output, const char* name, const char* value) {
    SecretBytes line;
    const auto append = [&](std::string_view text) {
        line.insert(line.end(), text.begin(), text.end());
    };
    if (name == nullptr) {
        if (strchr(value, '\n') != nullptr) {
            return false;
        }
        append(value);
    } else {
        if (!IsName(name)) {
            return false;
        }
        append(name);
        append(" = \"");
        for (const char* c = value; *c != '\0'; ++c) {
            // The value C:\a|b is written as C:\a|7Cb.
            if (IsControl(*c) || *c == '"' || *c == escapeCharacter) {
                static constexpr char digits[] = "0123456789ABCDEF";
                line.push_back(escapeCharacter);
                line.push_back(digits[static_cast<unsigned char>(*c) >> 4]);
                line.push_back(digits[*c & 15]);
            } else {
                line.push_back(static_cast<uint8_t>(*c));
            }
        }
        append("\"");
    }
    line.push_back('\n');
    // Appended in one piece, so a line refused above leaves the output as it was.
    return DynBuf_Append(output, line.data(), line.size());
}
