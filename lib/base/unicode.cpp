// Lengths and checks of strings and buffers, and operations on whole strings.
#include "base/unicode.h"

#include <string.h>

#include <algorithm>
#include <array>
#include <string>

#include "base/codeSetInt.h"
#include "base/escape.h"
#include "base/str.h"
#include "base/unicodeFoldingInt.h"
#include "base/unicodeInt.h"
#include "base/util.h"

namespace {

// The size of a code unit, and so of the terminator.
size_t UnitSize(StringEncoding encoding) {
    switch (encoding) {
        case STRING_ENCODING_UTF16_LE:
        case STRING_ENCODING_UTF16_BE:
        case STRING_ENCODING_UTF16:
            return 2;
        case STRING_ENCODING_UTF32_LE:
        case STRING_ENCODING_UTF32_BE:
        case STRING_ENCODING_UTF32:
            return 4;
        default:
            return 1;
    }
}

bool IsWhiteSpace(uint32_t codePoint) {
    static constexpr struct {
        uint32_t first;
        uint32_t last;
    } ranges[] = {{0x09, 0x0D},     {0x20, 0x20},     {0x85, 0x85},     {0xA0, 0xA0},
                  {0x1680, 0x1680}, {0x180E, 0x180E}, {0x2000, 0x200A}, {0x2028, 0x2029},
                  {0x202F, 0x202F}, {0x205F, 0x205F}, {0x3000, 0x3000}};
    return std::any_of(std::begin(ranges), std::end(ranges), [=](const auto& range) {
        return codePoint >= range.first && codePoint <= range.last;
    });
}

char* Trim(const char* function, const char* string, bool atStart, bool atEnd) {
    RequireUtf8(function, string);
    const char* const end = string + strlen(string);
    const char* first = end;  // what isn't white space
    const char* last = string;
    for (const char* at = string; at != end;) {
        uint32_t codePoint;
        const char* const next = at + CodeSet_GetUtf8(at, end, &codePoint);
        if (!IsWhiteSpace(codePoint)) {
            first = std::min(first, at);
            last = next;
        }
        at = next;
    }
    if (!atStart) {
        first = string;
    }
    if (!atEnd) {
        last = end;
    }
    return UtilSafeStrndup0(first, static_cast<size_t>(std::max(first, last) - first));
}

// Those that aren't printable ASCII, and the backslash.
constexpr std::array<int32_t, 256> escapedBytes = [] {
    std::array<int32_t, 256> table{};
    for (int byte = 0; byte < 256; ++byte) {
        table[byte] = byte < 0x20 || byte > 0x7E || byte == '\\';
    }
    return table;
}();

}  // namespace

bool Unicode_IsBufferValid(const void* buffer, ssize_t length, StringEncoding encoding) {
    if (buffer == nullptr) {
        return true;
    }
    encoding = Unicode_ResolveEncoding(encoding);
    const auto* const bytes = static_cast<const char*>(buffer);
    const size_t size =
        length < 0 ? Unicode_LengthInBytes(buffer, encoding) : static_cast<size_t>(length);
    switch (encoding) {
        case STRING_ENCODING_UTF8:
            return CodeSet_IsValidUTF8(bytes, size);
        case STRING_ENCODING_US_ASCII:
            return IsAscii(bytes, size);
        default:
            return CodeSet_Validate(bytes, size, Unicode_EncodingEnumToName(encoding));
    }
}

bool Unicode_IsStringValidUTF8(const char* string) {
    return CodeSet_IsStringValidUTF8(string);
}

size_t Unicode_LengthInBytes(const void* buffer, StringEncoding encoding) {
    const auto* const bytes = static_cast<const char*>(buffer);
    const size_t unitSize = UnitSize(encoding);
    if (unitSize == 1) {
        return strlen(bytes);
    }
    constexpr char zeros[4] = {};
    size_t length = 0;
    while (memcmp(bytes + length, zeros, unitSize) != 0) {
        length += unitSize;
    }
    return length;
}

size_t Unicode_LengthInCodeUnits(const char* string) {
    return strlen(string);
}

ssize_t Unicode_LengthInCodePoints(const char* string) {
    return CodeSet_LengthInCodePoints(string);
}

size_t Unicode_BytesRequired(const char* string, StringEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    if (encoding == STRING_ENCODING_UTF8) {
        return strlen(string) + 1;
    }
    size_t characters = 0;
    for (; *string != '\0'; ++characters) {
        // Every character beyond ASCII takes two bytes or more.
        string += static_cast<uint8_t>(*string) >= 0x80 && string[1] != '\0' ? 2 : 1;
    }
    size_t size = UnitSize(encoding);
    if (size == 1 && encoding != STRING_ENCODING_US_ASCII &&
        encoding != STRING_ENCODING_ISO_8859_1 && encoding != STRING_ENCODING_WINDOWS_1252) {
        size = 7;  // with the escapes that some encodings shift by
    }
    return size * (characters + 10);
}

size_t Unicode_UTF16Strlen(const uint16_t* units) {
    size_t count = 0;
    while (units[count] != 0) {
        ++count;
    }
    return count;
}

uint16_t* Unicode_UTF16Strdup(const uint16_t* units) {
    if (units == nullptr) {
        return nullptr;
    }
    const size_t count = Unicode_UTF16Strlen(units) + 1;
    auto* const copy = static_cast<uint16_t*>(UtilSafeMalloc0(count * sizeof *units));
    std::copy_n(units, count, copy);
    return copy;
}

char* Unicode_Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* const string = Str_Vasprintf(nullptr, format, arguments);
    va_end(arguments);
    return string;
}

char* Unicode_Join(const char* first, ...) {
    if (first == nullptr) {
        return nullptr;
    }
    std::string joined = first;
    va_list more;
    va_start(more, first);
    while (const char* const next = va_arg(more, const char*)) {
        joined += next;
    }
    va_end(more);
    return UtilSafeStrdup0(joined.c_str());
}

uint16_t UnicodeSimpleCaseFold(uint16_t unit) {
    if (unit < 0x80) {
        return unit >= 'A' && unit <= 'Z' ? unit + ('a' - 'A') : unit;
    }
    const auto* const run = std::lower_bound(
        std::begin(foldingRuns), std::end(foldingRuns), unit,
        [](const FoldingRun& known, uint16_t wanted) { return known.last < wanted; });
    const bool folds =
        run != std::end(foldingRuns) && unit >= run->first && (unit - run->first) % run->step == 0;
    return folds ? static_cast<uint16_t>(unit + run->distance) : unit;
}

char* Unicode_FoldCase(const char* string) {
    RequireUtf8(__func__, string);
    std::string folded;
    const char* const end = string + strlen(string);
    while (string != end) {
        uint32_t codePoint;
        string += CodeSet_GetUtf8(string, end, &codePoint);
        char encoded[4];
        folded.append(encoded, PutUtf8(encoded, FoldCodePoint(codePoint)));
    }
    return UtilSafeStrdup0(folded.c_str());
}

char* Unicode_Trim(const char* string) {
    return Trim(__func__, string, true, true);
}

char* Unicode_TrimLeft(const char* string) {
    return Trim(__func__, string, true, false);
}

char* Unicode_TrimRight(const char* string) {
    return Trim(__func__, string, false, true);
}

char* Unicode_EscapeBuffer(const void* buffer, ssize_t length, StringEncoding encoding) {
    const size_t size =
        length < 0 ? Unicode_LengthInBytes(buffer, encoding) : static_cast<size_t>(length);
    return Escape_DoString("\\x", escapedBytes.data(), buffer, size, nullptr);
}
