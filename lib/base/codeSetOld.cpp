#include "base/codeSetOld.h"

#include <string.h>
#include <unicode/utf16.h>

#include "base/codeSetInt.h"
#include "base/unicode.h"
#include "base/verify.h"

namespace {

// Each reads one character and moves the position, which isn't at the end, behind it. FALSE for
// what isn't one; the position then stands behind what counts as one mistake.

bool ReadUtf8(const char*& at, const char* end, uint32_t& codePoint) {
    const int length = CodeSet_GetUtf8(at, end, &codePoint);
    const bool valid = length > 0 && codePoint <= lastCodePoint && !U_IS_SURROGATE(codePoint);
    at += valid ? length : 1;
    return valid;
}

// Surrogates are characters here.
bool ReadUtf8Loosely(const char*& at, const char* end, uint32_t& codePoint) {
    const int length = CodeSet_GetUtf8(at, end, &codePoint);
    at += length > 0 ? length : 1;
    return length > 0;
}

template <int low>
uint32_t Unit(const char* at) {
    return static_cast<uint8_t>(at[low]) | static_cast<uint8_t>(at[1 - low]) << 8;
}

// `low` tells which byte of a pair is the low one.
template <int low>
bool ReadUtf16(const char*& at, const char* end, uint32_t& codePoint) {
    if (end - at < 2) {
        at = end;
        return false;
    }
    codePoint = Unit<low>(at);
    at += 2;
    if (!U_IS_SURROGATE(codePoint)) {
        return true;
    }
    if (!U16_IS_LEAD(codePoint) || end - at < 2 || !U16_IS_TRAIL(Unit<low>(at))) {
        return false;
    }
    codePoint = U16_GET_SUPPLEMENTARY(codePoint, Unit<low>(at));
    at += 2;
    return true;
}

bool ReadAscii(const char*& at, const char*, uint32_t& codePoint) {
    codePoint = static_cast<uint8_t>(*at++);
    return codePoint < 0x80;
}

bool ReadLatin1(const char*& at, const char*, uint32_t& codePoint) {
    codePoint = static_cast<uint8_t>(*at++);
    return true;
}

// Each writes one character and returns the position behind it, or NULL when the encoding has none
// such.

char* WriteUtf8(char* to, uint32_t codePoint) {
    return PutUtf8(to, codePoint);
}

char* WriteUtf16le(char* to, uint32_t codePoint) {
    const auto put = [&to](uint32_t unit) {
        *to++ = static_cast<char>(unit);
        *to++ = static_cast<char>(unit >> 8);
    };
    if (codePoint < 0x10000) {
        put(codePoint);
    } else {
        put(U16_LEAD(codePoint));
        put(U16_TRAIL(codePoint));
    }
    return to;
}

char* WriteAscii(char* to, uint32_t codePoint) {
    if (codePoint >= 0x80) {
        return nullptr;
    }
    *to = static_cast<char>(codePoint);
    return to + 1;
}

// No byte of any encoding here becomes more than three.
constexpr size_t largestGrowth = 3;

template <auto Read, auto Write, uint32_t substitute = replacementCharacter>
bool Convert(const char* buffer, size_t size, uint32_t mode, DynBuf* out) {
    if (buffer == nullptr || size == 0) {
        return true;
    }
    if (!Reserve(out, size * largestGrowth)) {
        return false;
    }
    char* to = out->data + out->size;
    const char* const end = buffer + size;
    while (buffer != end) {
        uint32_t codePoint;
        char* const next = Read(buffer, end, codePoint) ? Write(to, codePoint) : nullptr;
        if (next != nullptr) {
            to = next;
        } else if (mode == CODESET_STOP) {
            return false;
        } else if ((mode & CODESET_SUBSTITUTE) != 0) {
            to = Write(to, substitute);
        }
    }
    out->size = static_cast<size_t>(to - out->data);
    return true;
}

constexpr auto Utf8ToUtf8 = Convert<ReadUtf8, WriteUtf8>;
constexpr auto Utf8ToUtf16le = Convert<ReadUtf8, WriteUtf16le>;
constexpr auto Utf16leToUtf8 = Convert<ReadUtf16<0>, WriteUtf8>;
constexpr auto Utf16beToUtf8 = Convert<ReadUtf16<1>, WriteUtf8>;
constexpr auto AsciiToUtf8 = Convert<ReadAscii, WriteUtf8>;
constexpr auto Latin1ToUtf8 = Convert<ReadLatin1, WriteUtf8>;
constexpr auto Utf8ToAscii = Convert<ReadUtf8Loosely, WriteAscii, 0x1A>;

using Conversion = bool (*)(const char* buffer, size_t size, uint32_t mode, DynBuf* out);

constexpr struct {
    StringEncoding from;
    StringEncoding to;
    Conversion convert;
} conversions[] = {
    {STRING_ENCODING_UTF8, STRING_ENCODING_UTF16_LE, Utf8ToUtf16le},
    {STRING_ENCODING_UTF16_LE, STRING_ENCODING_UTF8, Utf16leToUtf8},
    {STRING_ENCODING_UTF16_BE, STRING_ENCODING_UTF8, Utf16beToUtf8},
    {STRING_ENCODING_US_ASCII, STRING_ENCODING_UTF8, AsciiToUtf8},
    {STRING_ENCODING_ISO_8859_1, STRING_ENCODING_UTF8, Latin1ToUtf8},
};

bool ToNewBuffer(Conversion convert, const char* buffer, size_t size, uint32_t mode, char** out,
                 size_t* outSize) {
    return ConvertToNewBuffer(out, outSize,
                              [=](DynBuf* to) { return convert(buffer, size, mode, to); });
}

bool Copy(const char* buffer, size_t size, char** out, size_t* outSize) {
    *out = size == SIZE_MAX ? nullptr : static_cast<char*>(malloc(size + 1));
    *outSize = 0;
    if (*out == nullptr) {
        return false;
    }
    if (buffer != nullptr) {
        memcpy(*out, buffer, size);
        *outSize = size;
    }
    (*out)[*outSize] = '\0';
    return true;
}

}  // namespace

bool CodeSetOld_Init() {
    return true;
}

const char* CodeSetOld_GetCurrentCodeSet() {
    return "UTF-8";
}

bool CodeSetOld_GenericToGenericDb(const char* codeIn, const char* buffer, size_t size,
                                   const char* codeOut, uint32_t mode, DynBuf* out) {
    if (buffer == nullptr || size == 0) {
        return true;
    }
    const StringEncoding from = Unicode_EncodingNameToEnum(codeIn);
    const StringEncoding to = Unicode_EncodingNameToEnum(codeOut);
    if (from == STRING_ENCODING_UNKNOWN) {
        return false;
    }
    if (from == to) {
        if (from == STRING_ENCODING_UTF8 && !CodeSet_IsValidUTF8(buffer, size)) {
            return Utf8ToUtf8(buffer, size, mode, out);
        }
        const bool isChecked = from == STRING_ENCODING_UTF16_LE ||
                               from == STRING_ENCODING_UTF16_BE || from == STRING_ENCODING_US_ASCII;
        return (!isChecked || CodeSetOld_Validate(buffer, size, codeIn)) &&
               DynBuf_Append(out, buffer, size);
    }
    for (const auto& known : conversions) {
        if (known.from == from && known.to == to) {
            return known.convert(buffer, size, mode, out);
        }
    }
    return false;
}

bool CodeSetOld_GenericToGeneric(const char* codeIn, const char* buffer, size_t size,
                                 const char* codeOut, uint32_t mode, char** out, size_t* outSize) {
    return ConvertToNewBuffer(out, outSize, [=](DynBuf* to) {
        return CodeSetOld_GenericToGenericDb(codeIn, buffer, size, codeOut, mode, to);
    });
}

bool CodeSetOld_Utf8ToCurrent(const char* buffer, size_t size, char** out, size_t* outSize) {
    return Copy(buffer, size, out, outSize);
}

bool CodeSetOld_CurrentToUtf8(const char* buffer, size_t size, char** out, size_t* outSize) {
    return Copy(buffer, size, out, outSize);
}

bool CodeSetOld_Utf16leToUtf8Db(const char* buffer, size_t size, DynBuf* out) {
    return Utf16leToUtf8(buffer, size, CODESET_STOP, out);
}

bool CodeSetOld_Utf16leToUtf8(const char* buffer, size_t size, char** out, size_t* outSize) {
    return ToNewBuffer(Utf16leToUtf8, buffer, size, CODESET_STOP, out, outSize);
}

bool CodeSetOld_Utf16beToUtf8Db(const char* buffer, size_t size, DynBuf* out) {
    return Utf16beToUtf8(buffer, size, CODESET_STOP, out);
}

bool CodeSetOld_Utf16beToUtf8(const char* buffer, size_t size, char** out, size_t* outSize) {
    return ToNewBuffer(Utf16beToUtf8, buffer, size, CODESET_STOP, out, outSize);
}

bool CodeSetOld_Utf8ToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize) {
    return ToNewBuffer(Utf8ToUtf16le, buffer, size, CODESET_STOP, out, outSize);
}

bool CodeSetOld_CurrentToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf8ToUtf16le(buffer, size, out, outSize);
}

bool CodeSetOld_Utf16leToCurrent(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf16leToUtf8(buffer, size, out, outSize);
}

bool CodeSetOld_Utf16beToCurrent(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf16beToUtf8(buffer, size, out, outSize);
}

bool CodeSetOld_AsciiToUtf8Db(const char* buffer, size_t size, uint32_t mode, DynBuf* out) {
    return AsciiToUtf8(buffer, size, mode, out);
}

bool CodeSetOld_AsciiToUtf8(const char* buffer, size_t size, uint32_t mode, char** out,
                            size_t* outSize) {
    return ToNewBuffer(AsciiToUtf8, buffer, size, mode, out, outSize);
}

bool CodeSetOld_Utf8ToAsciiDb(const char* buffer, size_t size, uint32_t mode, DynBuf* out) {
    return Utf8ToAscii(buffer, size, mode, out);
}

bool CodeSetOld_Utf8ToAscii(const char* buffer, size_t size, uint32_t mode, char** out,
                            size_t* outSize) {
    return ToNewBuffer(Utf8ToAscii, buffer, size, mode, out, outSize);
}

bool CodeSetOld_Utf8FormDToUtf8FormC(const char*, size_t, char**, size_t*) {
    NOT_IMPLEMENTED();
}

bool CodeSetOld_Utf8FormCToUtf8FormD(const char*, size_t, char**, size_t*) {
    NOT_IMPLEMENTED();
}

bool CodeSetOld_IsEncodingSupported(const char* name) {
    return Unicode_EncodingNameToEnum(name) != STRING_ENCODING_UNKNOWN;
}

bool CodeSetOld_Validate(const char* buffer, size_t size, const char* code) {
    char* converted;
    size_t convertedSize;
    const bool isValid = CodeSetOld_GenericToGeneric(code, buffer, size, "UTF-8", CODESET_STOP,
                                                     &converted, &convertedSize);
    free(converted);
    return isValid;
}
