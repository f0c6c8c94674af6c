// Escapes of JSON strings (RFC 8259).
#include <string.h>
#include <unicode/utf16.h>

#include <string>
#include <string_view>

#include "base/codeSetInt.h"
#include "base/hexDigit.h"
#include "base/str.h"
#include "base/util.h"

namespace {

// Letters after a backslash, and the characters that they stand for. The last one may also go
// without.
constexpr std::string_view letters = "\"\\bfnrt/";
constexpr std::string_view meanings = "\"\\\b\f\n\r\t/";
constexpr std::string_view alwaysEscaped = meanings.substr(0, 7);

// Reads "\uXXXX" and moves the position behind it; -1 for anything else.
int64_t ReadUnit(const char*& at) {
    const int64_t unit = at[0] == '\\' && at[1] == 'u' ? HexNumber(at + 2, 4) : -1;
    at += unit < 0 ? 0 : 6;
    return unit;
}

// The same for a character, of which those beyond 0xFFFF take two. 0 for anything else.
uint32_t ReadCharacter(const char*& at) {
    const int64_t unit = ReadUnit(at);
    if (unit <= 0 || !U_IS_SURROGATE(unit)) {
        return unit < 0 ? 0 : static_cast<uint32_t>(unit);
    }
    const int64_t trail = U16_IS_LEAD(unit) ? ReadUnit(at) : -1;
    return trail >= 0 && U16_IS_TRAIL(trail) ? U16_GET_SUPPLEMENTARY(unit, trail) : 0;
}

}  // namespace

char* CodeSet_JsonEscape(const char* text) {
    if (text == nullptr) {
        return nullptr;
    }
    std::string escaped;
    const char* const end = text + strlen(text);
    while (text != end) {
        const int length = CodeSet_GetUtf8(text, end, nullptr);
        if (length == 0) {
            return nullptr;
        }
        const size_t known = alwaysEscaped.find(*text);
        if (known != std::string_view::npos) {
            escaped += {'\\', letters[known]};
        } else if (static_cast<uint8_t>(*text) < 0x20) {
            char code[7];
            Str_Sprintf(code, sizeof code, "\\u%04x", *text);
            escaped += code;
        } else {
            escaped.append(text, length);
        }
        text += length;
    }
    return UtilSafeStrdup0(escaped.c_str());
}

char* CodeSet_JsonUnescape(const char* text) {
    if (text == nullptr) {
        return nullptr;
    }
    std::string plain;
    const char* const end = text + strlen(text);
    while (text != end) {
        if (*text != '\\') {
            const int length = CodeSet_GetUtf8(text, end, nullptr);
            if (length == 0) {
                return nullptr;
            }
            plain.append(text, length);
            text += length;
        } else if (text[1] == 'u') {
            const uint32_t codePoint = ReadCharacter(text);
            if (codePoint == 0) {
                return nullptr;
            }
            char encoded[4];
            plain.append(encoded, PutUtf8(encoded, codePoint));
        } else {
            const size_t known = letters.find(text[1]);
            if (known == std::string_view::npos) {
                return nullptr;
            }
            plain += meanings[known];
            text += 2;
        }
    }
    return UtilSafeStrdup0(plain.c_str());
}
