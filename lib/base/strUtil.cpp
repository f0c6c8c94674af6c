#include "base/strUtil.h"

#include <errno.h>
#include <locale.h>
#include <math.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "base/dynBuf.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

using Compare = int (*)(const char* a, const char* b, size_t length);

// Whether a conversion that stopped at `end` took the whole text.
bool IsWhole(const char* text, const char* end) {
    return end != text && *end == '\0';
}

// A number that 32 bits hold, as a signed or as an unsigned one.
bool Parse32(int64_t* value, const char* text) {
    return StrUtil_StrToInt64(value, text) && *value >= INT32_MIN && *value <= UINT32_MAX;
}

constexpr struct {
    const char* name;
    uint64_t bytes;
} capacityUnits[] = {
    {"B", 1},        {"S", 512},     {"K", 1 << 10},  {"KB", 1 << 10},   {"M", 1 << 20},
    {"MB", 1 << 20}, {"G", 1 << 30}, {"GB", 1 << 30}, {"T", 1ULL << 40}, {"TB", 1ULL << 40},
};

using ReadNumber = double (*)(const char* text, char** end);

// As strtod(), but with '.' as decimal point under every locale.
double ReadPlain(const char* text, char** end) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(text, end, plain);
}

// FALSE when there is no number or it is too large.
bool ReadDouble(ReadNumber read, double* value, const char* text, char** end) {
    errno = 0;
    *value = read(text, end);
    return *end != text && !(errno == ERANGE && fabs(*value) == HUGE_VAL);
}

bool ReadCapacity(ReadNumber read, uint64_t* bytes, const char* text, uint64_t unit) {
    double number;
    char* end;
    if (!ReadDouble(read, &number, text, &end)) {
        return false;
    }
    const char* const name = end + strspn(end, " \t");
    if (*name != '\0') {
        const auto* const found =
            std::find_if(std::begin(capacityUnits), std::end(capacityUnits),
                         [&](const auto& known) { return strcasecmp(known.name, name) == 0; });
        if (found == std::end(capacityUnits)) {
            return false;
        }
        unit = found->bytes;
    }
    const double product = number * static_cast<double>(unit);
    if (!(product >= 0 && product < 0x1p64)) {  // "nan" is neither
        return false;
    }
    *bytes = static_cast<uint64_t>(product);
    return true;
}

template <typename Value>
bool GetNextNumber(bool (*parse)(Value* value, const char* text), Value* value, uint32_t* index,
                   const char* text, const char* delimiters) {
    const Owned<char> token(StrUtil_GetNextToken(index, text, delimiters));
    return token != nullptr && parse(value, token.get());
}

// The first item of the list that equals `item`, or NULL.
const char* FindItem(const char* list, char delimiter, const char* item, Compare compare) {
    const size_t length = strlen(item);
    while (list != nullptr) {
        const char* const end = strchrnul(list, delimiter);
        if (static_cast<size_t>(end - list) == length && compare(list, item, length) == 0) {
            return list;
        }
        list = *end == '\0' ? nullptr : end + 1;
    }
    return nullptr;
}

void RemoveItem(char* list, char delimiter, const char* item, Compare compare) {
    const char* const found = FindItem(list, delimiter, item, compare);
    if (found == nullptr) {
        return;
    }
    char* const place = list + (found - list);
    const char* const end = place + strlen(item);
    if (*end != '\0') {
        memmove(place, end + 1, strlen(end + 1) + 1);
    } else {
        *(place == list ? place : place - 1) = '\0';
    }
}

}  // namespace

char* StrUtil_GetNextToken(uint32_t* index, const char* text, const char* delimiters) {
    const char* const start = text + *index + strspn(text + *index, delimiters);
    const size_t length = strcspn(start, delimiters);
    *index = static_cast<uint32_t>(start + length - text);
    return length == 0 ? nullptr : UtilSafeStrndup0(start, length);
}

bool StrUtil_GetNextIntToken(int32_t* value, uint32_t* index, const char* text,
                             const char* delimiters) {
    return GetNextNumber(StrUtil_StrToInt, value, index, text, delimiters);
}

bool StrUtil_GetNextUintToken(uint32_t* value, uint32_t* index, const char* text,
                              const char* delimiters) {
    return GetNextNumber(StrUtil_StrToUint, value, index, text, delimiters);
}

bool StrUtil_GetNextInt64Token(int64_t* value, uint32_t* index, const char* text,
                               const char* delimiters) {
    return GetNextNumber(StrUtil_StrToInt64, value, index, text, delimiters);
}

bool StrUtil_DecimalStrToUint(uint32_t* value, const char** position) {
    char* end;
    errno = 0;
    const unsigned long number = strtoul(*position, &end, 10);
    if (end == *position || errno == ERANGE || number > UINT32_MAX) {
        return false;
    }
    *value = static_cast<uint32_t>(number);
    *position = end;
    return true;
}

bool StrUtil_StrToInt(int32_t* value, const char* text) {
    int64_t number;
    const bool fits = Parse32(&number, text);
    *value = static_cast<int32_t>(number);
    return fits;
}

bool StrUtil_StrToUint(uint32_t* value, const char* text) {
    int64_t number;
    const bool fits = Parse32(&number, text);
    *value = static_cast<uint32_t>(number);
    return fits;
}

bool StrUtil_StrToInt64(int64_t* value, const char* text) {
    char* end;
    errno = 0;
    *value = strtoll(text, &end, 0);
    return IsWhole(text, end) && errno != ERANGE;
}

bool StrUtil_StrToUint64(uint64_t* value, const char* text) {
    char* end;
    errno = 0;
    *value = strtoull(text, &end, 0);
    return IsWhole(text, end) && errno != ERANGE;
}

bool StrUtil_StrToSizet(size_t* value, const char* text) {
    return StrUtil_StrToUint64(value, text);
}

bool StrUtil_StrToDouble(double* value, const char* text) {
    char* end;
    return (ReadDouble(ReadPlain, value, text, &end) && *end == '\0') ||
           (ReadDouble(strtod, value, text, &end) && *end == '\0');
}

bool StrUtil_CapacityToBytes(uint64_t* bytes, const char* text, uint64_t defaultUnit) {
    return ReadCapacity(ReadPlain, bytes, text, defaultUnit) ||
           ReadCapacity(strtod, bytes, text, defaultUnit);
}

bool StrUtil_CapacityToSectorType(uint64_t* sectors, const char* text, uint64_t defaultUnit) {
    uint64_t bytes;
    if (!StrUtil_CapacityToBytes(&bytes, text, defaultUnit)) {
        return false;
    }
    *sectors = bytes / 512 + (bytes % 512 >= 256 ? 1 : 0);
    return true;
}

char* StrUtil_FormatSizeInBytesUnlocalized(uint64_t bytes) {
    static constexpr const char* units[] = {"KB", "MB", "GB", "TB"};
    if (bytes < 1024) {
        return Str_SafeAsprintf(nullptr, "%lu %s", bytes, bytes == 1 ? "byte" : "bytes");
    }
    int unit = 0;
    while (unit < 3 && bytes >> (10 * (unit + 2)) != 0) {
        unit++;
    }
    const double value = ldexp(static_cast<double>(bytes), -10 * (unit + 1));
    const int decimals = fabs(value - round(value)) <= 0.01 ? 0 : 1;
    char text[32];
    Str_Sprintf_C_Locale(text, sizeof text, "%.*f %s", decimals, value, units[unit]);
    return UtilSafeStrdup0(text);
}

bool StrUtil_StartsWith(const char* text, const char* prefix) {
    return strncmp(text, prefix, strlen(prefix)) == 0;
}

bool StrUtil_CaselessStartsWith(const char* text, const char* prefix) {
    return strncasecmp(text, prefix, strlen(prefix)) == 0;
}

bool StrUtil_EndsWith(const char* text, const char* suffix) {
    return std::string_view(text).ends_with(suffix);
}

bool StrUtil_CaselessEndsWith(const char* text, const char* suffix) {
    const size_t length = strlen(text);
    const size_t wanted = strlen(suffix);
    return length >= wanted && strcasecmp(text + length - wanted, suffix) == 0;
}

char* StrUtil_CaselessStrstr(const char* text, const char* needle) {
    return const_cast<char*>(text == nullptr || needle == nullptr ? text
                                                                  : strcasestr(text, needle));
}

bool StrUtil_IsASCII(const char* text) {
    for (; *text != '\0'; text++) {
        if (static_cast<unsigned char>(*text) >= 0x80) {
            return false;
        }
    }
    return true;
}

size_t StrUtil_GetLongestLineLength(const char* buffer, size_t length) {
    size_t longest = 0;
    while (length != 0) {
        const void* const lineFeed = memchr(buffer, '\n', length);
        const size_t line =
            lineFeed == nullptr ? length : static_cast<const char*>(lineFeed) - buffer + 1;
        longest = std::max(longest, line);
        buffer += line;
        length -= line;
    }
    return longest;
}

bool StrUtil_VDynBufPrintf(DynBuf* buffer, const char* format, va_list arguments) {
    char text[256];
    va_list again;
    va_copy(again, arguments);
    const int length = Str_Vsnprintf(text, sizeof text, format, arguments);
    bool appended = length >= 0 && DynBuf_Append(buffer, text, length);
    if (length < 0) {
        size_t longLength = 0;
        const Owned<char> longText(Str_Vasprintf(&longLength, format, again));
        appended = longText != nullptr && DynBuf_Append(buffer, longText.get(), longLength);
    }
    va_end(again);
    return appended;
}

bool StrUtil_DynBufPrintf(DynBuf* buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const bool appended = StrUtil_VDynBufPrintf(buffer, format, arguments);
    va_end(arguments);
    return appended;
}

void StrUtil_SafeDynBufPrintf(DynBuf* buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const bool appended = StrUtil_VDynBufPrintf(buffer, format, arguments);
    va_end(arguments);
    VERIFY(appended);
}

void StrUtil_SafeStrcat(char** text, const char* more) {
    const size_t length = *text == nullptr ? 0 : strlen(*text);
    const size_t added = strlen(more) + 1;
    *text = static_cast<char*>(UtilSafeRealloc0(*text, length + added));
    memcpy(*text + length, more, added);
}

void StrUtil_SafeStrcatF(char** text, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    StrUtil_SafeStrcatFV(text, format, arguments);
    va_end(arguments);
}

void StrUtil_SafeStrcatFV(char** text, const char* format, va_list arguments) {
    StrUtil_SafeStrcat(text, Owned<char>(Str_SafeVasprintf(nullptr, format, arguments)).get());
}

char* StrUtil_TrimWhitespace(const char* text) {
    const char* const spaces = " \t\n\v\f\r";
    text += strspn(text, spaces);
    size_t length = strlen(text);
    while (length != 0 && strchr(spaces, text[length - 1]) != nullptr) {
        length--;
    }
    return UtilSafeStrndup0(text, length);
}

char* StrUtil_ReplaceAll(const char* text, const char* from, const char* to) {
    const size_t length = strlen(from);
    VERIFY(length != 0);
    std::string result;
    while (const char* found = strstr(text, from)) {
        result.append(text, found).append(to);
        text = found + length;
    }
    return UtilSafeStrdup0(result.append(text).c_str());
}

char* StrUtil_GetNextItem(char** list, char delimiter) {
    char* const item = *list;
    if (item != nullptr) {
        char* const end = strchr(item, delimiter);
        *list = end == nullptr ? nullptr : end + 1;
        if (end != nullptr) {
            *end = '\0';
        }
    }
    return item;
}

char* StrUtil_GetLastItem(char** list, char delimiter) {
    char* const whole = *list;
    char* const end = whole == nullptr ? nullptr : strrchr(whole, delimiter);
    if (end == nullptr) {
        *list = nullptr;
        return whole;
    }
    *end = '\0';
    return end + 1;
}

bool StrUtil_HasListItem(const char* list, char delimiter, const char* item) {
    return FindItem(list, delimiter, item, strncmp) != nullptr;
}

bool StrUtil_HasListItemCase(const char* list, char delimiter, const char* item) {
    return FindItem(list, delimiter, item, strncasecmp) != nullptr;
}

char* StrUtil_AppendListItem(const char* list, char delimiter, const char* item) {
    return list == nullptr ? UtilSafeStrdup0(item)
                           : Str_SafeAsprintf(nullptr, "%s%c%s", list, delimiter, item);
}

void StrUtil_RemoveListItem(char* list, char delimiter, const char* item) {
    RemoveItem(list, delimiter, item, strncmp);
}

void StrUtil_RemoveListItemCase(char* list, char delimiter, const char* item) {
    RemoveItem(list, delimiter, item, strncasecmp);
}
