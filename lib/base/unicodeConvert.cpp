// Strings from and to other encodings.
#include <string.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <atomic>
#include <vector>

#include "base/codeSetInt.h"
#include "base/hashTable.h"
#include "base/hexDigit.h"
#include "base/str.h"
#include "base/strUtil.h"
#include "base/unicodeInt.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

constexpr uint32_t cacheBuckets = 4096;

// Strings made from literals, by the literal: as they are, and unescaped.
std::atomic<HashTable*> literals[2];

// The string in another encoding, with a terminator behind it that `size` doesn't count; NULL when
// the encoding can't represent it.
Owned<char> Encode(const char* string, size_t length, StringEncoding encoding, size_t* size) {
    // Only STRING_ENCODING_DEFAULT changes here. Left unresolved, it would match none of the cases
    // below and take the generic path even when the current encoding is UTF-8.
    encoding = Unicode_ResolveEncoding(encoding);
    char* bytes = nullptr;
    if (encoding == STRING_ENCODING_UTF16_LE) {
        if (!CodeSet_Utf8ToUtf16le(string, length, &bytes, size)) {
            NOT_IMPLEMENTED();
        }
    } else if (encoding == STRING_ENCODING_UTF8 ||
               (encoding == STRING_ENCODING_US_ASCII && IsAscii(string, length))) {
        // Pure ASCII is the same in UTF-8, so both cases share this call. For US-ASCII, a text
        // with a byte from 0x80 up enters no branch at all, and `bytes` stays NULL.
        CodeSet_Utf8ToCurrent(string, length, &bytes, size);
    } else if (encoding != STRING_ENCODING_US_ASCII) {
        CodeSet_GenericToGeneric("UTF-8", string, length, Unicode_EncodingEnumToName(encoding),
                                 CODESET_STOP, &bytes, size);
    }
    return Owned<char>(bytes);
}

// A new list of what `convert` makes of each text. A negative count means that NULL ends both.
template <typename Convert>
char** ConvertList(const char* const* array, ssize_t count, Convert convert) {
    size_t length = static_cast<size_t>(count);
    if (count < 0) {
        for (length = 0; array[length] != nullptr;) {
            ++length;
        }
    }
    // The extra slot for a negative count stays zero and ends the new list: {"a", "b", NULL} with
    // count -1 gives length 2 and three slots. A list with a given count gets no end mark.
    auto** const list = static_cast<char**>(UtilSafeCalloc0(length + (count < 0), sizeof(char*)));
    for (size_t i = 0; i < length; ++i) {
        list[i] = convert(array[i]);
        // NULL for a NULL entry is no failure and keeps its place in the list. NULL for a real
        // text gives up the whole list, after freeing the i results made so far.
        if (list[i] == nullptr && array[i] != nullptr) {
            std::for_each(list, list + i, free);
            free(list);
            return nullptr;
        }
    }
    return list;
}

// Reads a character of an ASCII literal and moves the position behind it. Malformed escapes are
// mistakes in the source.
uint32_t ReadLiteral(const char*& at) {
    if (*at != '\\') {
        return static_cast<uint32_t>(*at++);
    }
    ++at;
    const int digits = *at == 'u' ? 4 : *at == 'U' ? 8 : 0;
    if (digits == 0) {
        // A backslash at the very end reads as zero and leaves the position on the terminator, so
        // that the loop in Unescape stops there.
        return *at == '\0' ? 0 : static_cast<uint32_t>(*at++);
    }
    const int64_t codePoint = HexNumber(at + 1, digits);
    if (codePoint < 0) {
        NOT_IMPLEMENTED();
    }
    VERIFY(codePoint <= lastCodePoint);
    at += 1 + digits;
    return static_cast<uint32_t>(codePoint);
}

// Goes through UTF-16, so that two escapes may stand for one character.
char* Unescape(const char* literal) {
    VERIFY(StrUtil_IsASCII(literal));
    std::vector<uint16_t> units;
    while (*literal != '\0') {
        uint32_t codePoint = ReadLiteral(literal);
        if (codePoint > 0xFFFF) {
            units.push_back(U16_LEAD(codePoint));
            codePoint = U16_TRAIL(codePoint);
        }
        units.push_back(static_cast<uint16_t>(codePoint));
    }
    units.push_back(0);
    return Unicode_AllocWithLength(units.data(), -1, STRING_ENCODING_UTF16_LE);
}

}  // namespace

char* Unicode_AllocWithLength(const void* buffer, ssize_t length, StringEncoding encoding) {
    if (buffer == nullptr) {
        return nullptr;
    }
    const size_t size =
        length < 0 ? Unicode_LengthInBytes(buffer, encoding) : static_cast<size_t>(length);
    const auto* const bytes = static_cast<const char*>(buffer);
    const char* const name = Unicode_EncodingEnumToName(encoding);
    char* string;
    size_t stringSize;
    // Nearly all texts, among them every path, need no more than a copy.
    if (Unicode_ResolveEncoding(encoding) == STRING_ENCODING_UTF8 &&
        CodeSet_IsValidUTF8(bytes, size) &&
        CodeSet_CurrentToUtf8(bytes, size, &string, &stringSize)) {
        return string;
    }
    // Invalid UTF-8 gets here as well: it is converted from UTF-8 to UTF-8, just for the
    // substitution of its bad bytes.
    if (!CodeSet_GenericToGeneric(name, bytes, size, "UTF-8", CODESET_SUBSTITUTE, &string,
                                  &stringSize)) {
        const Owned<char> escaped(
            Unicode_EscapeBuffer(buffer, static_cast<ssize_t>(size), encoding));
        Panic("%s: Couldn't convert invalid buffer [%s] from %s to Unicode.\n", __func__,
              escaped ? escaped.get() : "(couldn't escape bytes)", name);
    }
    return string;
}

char** Unicode_AllocList(const char* const* array, ssize_t count, StringEncoding encoding) {
    return ConvertList(array, count, [=](const char* text) {
        return Unicode_AllocWithLength(text, -1, encoding);
    });
}

char* Unicode_Duplicate(const char* string) {
    return UtilSafeStrdup0(string);
}

const char* Unicode_GetStatic(const char* literal, bool unescape) {
    // Each form has its own table, since one literal can give different strings with and without
    // unescaping. The keys aren't copied, as HASH_FLAG_COPYKEY is absent; that is why the literal
    // has to live on.
    HashTable* const known = HashTable_AllocOnce(&literals[unescape], cacheBuckets,
                                                 HASH_STRING_KEY | HASH_FLAG_ATOMIC, free);
    void* string;
    if (!HashTable_Lookup(known, literal, &string)) {
        Owned<char> made(unescape ? Unescape(literal) : Unicode_Duplicate(literal));
        // Two threads may both miss and make the string. The table keeps one and returns it to
        // both; the thread whose string was not taken still owns it, and `made` frees it.
        string = HashTable_LookupOrInsert(known, literal, made.get());
        if (string == made.get()) {
            made.release();
        }
    }
    return static_cast<const char*>(string);
}

char* Unicode_GetAllocBytes(const char* string, StringEncoding encoding) {
    return Unicode_GetAllocBytesWithLength(string, encoding, -1);
}

char* Unicode_GetAllocBytesWithLength(const char* string, StringEncoding encoding, ssize_t length) {
    if (string == nullptr) {
        return nullptr;
    }
    size_t size;
    return Encode(string, length < 0 ? strlen(string) : static_cast<size_t>(length), encoding,
                  &size)
        .release();
}

char** Unicode_GetAllocList(const char* const* array, ssize_t count, StringEncoding encoding) {
    return ConvertList(array, count,
                       [=](const char* string) { return Unicode_GetAllocBytes(string, encoding); });
}

bool Unicode_CanGetBytesWithEncoding(const char* string, StringEncoding encoding) {
    // NULL has to be tested first, because Unicode_GetAllocBytes answers NULL both for it and for
    // a failure. The trial conversion is freed at once.
    return string == nullptr || Owned<char>(Unicode_GetAllocBytes(string, encoding)) != nullptr;
}

bool Unicode_CopyBytes(void* destination, const char* string, size_t size, size_t* length,
                       StringEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    const size_t terminator = encoding == STRING_ENCODING_UTF16_LE ? sizeof(char16_t) : 1;
    // A smaller size would make `size - terminator` wrap around to a huge number.
    VERIFY(size >= terminator);
    auto* const bytes = static_cast<char*>(destination);
    bool isWhole;
    size_t copied = 0;
    if (encoding == STRING_ENCODING_UTF8) {
        isWhole = Str_Snprintf(bytes, size, "%s", string) >= 0;
        copied = strlen(bytes);
    } else {
        size_t encodedSize;
        const Owned<char> encoded = Encode(string, strlen(string), encoding, &encodedSize);
        isWhole = encoded && encodedSize <= size - terminator;
        if (encoded) {
            // With 7 bytes of room and 8 of UTF-16, min(8, 5) is 5, and rounding down gives 4: two
            // whole units, then the terminator.
            copied = std::min(encodedSize, size - terminator) / terminator * terminator;
            memcpy(bytes, encoded.get(), copied);
        }
        // A cut never leaves half of a surrogate pair.
        if (encoding == STRING_ENCODING_UTF16_LE && copied > 0 &&
            U16_IS_LEAD(static_cast<uint8_t>(bytes[copied - 1]) << 8)) {
            // The last byte is the high half of the last little-endian unit, which is enough to
            // tell a lead surrogate. U+1F600 in 4 bytes of room keeps 0xD83D at first and ends up
            // empty.
            copied -= terminator;
        }
        // Also written when the conversion failed, so the buffer then holds an empty string.
        memset(bytes + copied, 0, terminator);
    }
    if (length != nullptr) {
        *length = copied;
    }
    return isWhole;
}
