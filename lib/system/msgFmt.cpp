#include "system/msgFmt.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <climits>
#include <string>
#include <vector>

#include "base/bsdVsnprintf.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/verify.h"
#include "system/err.h"
#include "system/msgId.h"

namespace {

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

// The decimal number at `text`, moved past its digits; -1 when it is above INT_MAX.
int ReadNumber(const char*& text, const char* end) {
    int64_t value = 0;
    for (; text < end && IsDigit(*text); text++) {
        value = std::min<int64_t>(value * 10 + (*text - '0'), int64_t{INT_MAX} + 1);
    }
    return value > INT_MAX ? -1 : static_cast<int>(value);
}

int FlagOf(char c) {
    switch (c) {
        case '#':
            return MSGFMT_FLAG_ALT;
        case '0':
            return MSGFMT_FLAG_ZERO;
        case '-':
            return MSGFMT_FLAG_MINUS;
        case ' ':
            return MSGFMT_FLAG_SPACE;
        case '+':
            return MSGFMT_FLAG_PLUS;
        case '\'':
            return MSGFMT_FLAG_QUOTE;
        default:
            return 0;
    }
}

// The length modifier at `text` as one letter, moved past it.
char ReadModifier(const char*& text, const char* end) {
    static constexpr struct {
        std::string_view text;
        char letter;
    } modifiers[] = {{"hh", 'H'}, {"h", 'h'}, {"ll", 'L'},  {"l", 'l'},    {"q", 'L'},
                     {"L", 'L'},  {"j", 'j'}, {"I64", 'L'}, {"I32", '\0'}, {"I", 'z'},
                     {"z", 'z'},  {"Z", 'z'}, {"t", 't'}};
    const std::string_view rest(text, static_cast<size_t>(end - text));
    for (const auto& modifier : modifiers) {
        if (rest.starts_with(modifier.text)) {
            text += modifier.text.size();
            return modifier.letter;
        }
    }
    return '\0';
}

constexpr std::string_view specCharacters = "acdefginopsuxACEFGSX";
constexpr std::string_view betweenCharacters = "0123456789.#-'+ LlhzZtIjq";

// What a format asks of one argument.
struct Wanted {
    int position;
    MsgFmt_ArgType type;
    int precision;  // of a string; -1 for all of it
};

struct Collector {
    std::vector<Wanted> wanted;
    size_t capacity;  // arguments that fit the caller's buffer
    std::string error;
};

MsgFmt_ArgType TypeOf(char modifier, char conversion) {
    switch (conversion) {
        case 'c':
        case 'C':
            return MSGFMT_ARG_INT32;
        case 'p':
            return MSGFMT_ARG_PTR64;
        case 'S':
            return MSGFMT_ARG_STRING32;
        case 's':
            return strchr("lLj", modifier) != nullptr && modifier != '\0' ? MSGFMT_ARG_STRING32
                                                                          : MSGFMT_ARG_STRING8;
        case 'd':
        case 'i':
        case 'o':
        case 'u':
        case 'x':
        case 'X':
            return modifier == '\0' || modifier == 'h' || modifier == 'H' ? MSGFMT_ARG_INT32
                                                                          : MSGFMT_ARG_INT64;
        case 'n':
            return MSGFMT_ARG_INVALID;
        default:
            return modifier == 'L' || modifier == 'j' ? MSGFMT_ARG_INVALID : MSGFMT_ARG_FLOAT64;
    }
}

template <typename... Arguments>
int Refuse(Collector* collector, int result, const char* format, Arguments... arguments) {
    Owned<char> text(Str_SafeAsprintf(nullptr, format, arguments...));
    collector->error = text.get();
    return result;
}

int MsgFmtGetArg1(void* clientData, const char* position, int positionLength, const char* spec,
                  int specLength) {
    auto* collector = static_cast<Collector*>(clientData);
    Wanted wanted;
    int flags;
    int width;
    char modifier;
    char conversion;
    const int status =
        MsgFmt_ParseSpec(position, positionLength, spec, specLength, &wanted.position, &flags,
                         &width, &wanted.precision, &modifier, &conversion);
    if (status < 0) {
        return Refuse(collector, status,
                      "MsgFmtGetArg1: bad specifier, status %d, pos \"%.*s\", type \"%.*s\"",
                      status, positionLength, position, specLength, spec);
    }
    wanted.type = TypeOf(modifier, conversion);
    if (wanted.type == MSGFMT_ARG_INVALID) {
        if (conversion == 'n') {
            return Refuse(collector, MSGFMT_ERROR_FORMAT,
                          "MsgFmtGetArg1: %%n not supported, pos \"%.*s\", type \"%.*s\"",
                          positionLength, position, specLength, spec);
        }
        return Refuse(collector, MSGFMT_ERROR_FORMAT,
                      "MsgFmtGetArg1: %%%c%c not supported, pos \"%.*s\", type \"%.*s\"", modifier,
                      conversion, positionLength, position, specLength, spec);
    }
    if (static_cast<size_t>(wanted.position) > collector->capacity) {
        return Refuse(collector, MSGFMT_ERROR_NOMEM, "MsgFmtGetArg1: out of memory at arg %d",
                      wanted.position);
    }
    for (Wanted& earlier : collector->wanted) {
        if (earlier.position != wanted.position) {
            continue;
        }
        if (earlier.type != wanted.type) {
            return Refuse(collector, MSGFMT_ERROR_FORMAT,
                          "MsgFmtGetArg1: incompatible specifiers for argument %d, old type %d, "
                          "new type %d, pos \"%.*s\", type \"%.*s\"",
                          wanted.position, earlier.type, wanted.type, positionLength, position,
                          specLength, spec);
        }
        // Both conversions print from one copy, which must do for the longer.
        earlier.precision = earlier.precision < 0 || wanted.precision < 0
                                ? -1
                                : std::max(earlier.precision, wanted.precision);
        return 0;
    }
    collector->wanted.push_back(wanted);
    return 0;
}

// Where the array, its strings and the error text are put: blocks of their own, or one buffer.
class Storage {
public:
    Storage(void* buffer, size_t size) : mNext(static_cast<char*>(buffer)), mLeft(size) {}

    bool ownBlocks() const {
        return mNext == nullptr;
    }

    void* Take(size_t size) {
        if (ownBlocks()) {
            return malloc(size);
        }
        const size_t rounded = (size + 7) & ~size_t{7};
        if (size > mLeft) {
            return nullptr;
        }
        char* block = mNext;
        mNext += std::min(rounded, mLeft);
        mLeft -= std::min(rounded, mLeft);
        return block;
    }

    size_t left() const {
        return mLeft;
    }

private:
    char* mNext;
    size_t mLeft;
};

template <typename Unit>
Unit* CopyString(Storage& storage, const Unit* text, int precision) {
    size_t length = 0;
    while ((precision < 0 || length < static_cast<size_t>(precision)) && text[length] != 0) {
        length++;
    }
    auto* copy = static_cast<Unit*>(storage.Take((length + 1) * sizeof(Unit)));
    if (copy != nullptr) {
        memcpy(copy, text, length * sizeof(Unit));
        copy[length] = 0;
    }
    return copy;
}

// Takes one argument from the list; FALSE when its string can't be copied.
bool Fetch(Storage& storage, const Wanted& wanted, va_list* arguments, MsgFmt_Arg* arg) {
    *arg = {};
    arg->type = wanted.type;
    switch (wanted.type) {
        case MSGFMT_ARG_INT32:
            arg->value.signed32 = va_arg(*arguments, int);
            return true;
        case MSGFMT_ARG_INT64:
            arg->value.signed64 = va_arg(*arguments, int64_t);
            return true;
        case MSGFMT_ARG_PTR64:
            arg->value.pointer = va_arg(*arguments, void*);
            return true;
        case MSGFMT_ARG_FLOAT64:
            arg->value.float64 = va_arg(*arguments, double);
            return true;
        case MSGFMT_ARG_STRING32: {
            const auto* text = va_arg(*arguments, const wchar_t*);
            arg->value.string32 =
                text == nullptr ? nullptr : CopyString(storage, text, wanted.precision);
            return text == nullptr || arg->value.string32 != nullptr;
        }
        default: {
            const char* text = va_arg(*arguments, const char*);
            if (text == nullptr) {
                return true;
            }
            arg->value.string8 = CopyString(storage, text, wanted.precision);
            // The cache of error texts knows its own by their address.
            const int number = Err_String2Errno(text);
            if (number != -1) {
                arg->type = MSGFMT_ARG_ERRNO;
                arg->errorKind = 1;
                arg->errorCode = number;
            }
            return arg->value.string8 != nullptr;
        }
    }
}

bool IsString(MsgFmt_ArgType type) {
    return type == MSGFMT_ARG_STRING8 || type == MSGFMT_ARG_STRING16 ||
           type == MSGFMT_ARG_STRING32 || type == MSGFMT_ARG_ERRNO;
}

size_t UnitSize(MsgFmt_ArgType type) {
    return type == MSGFMT_ARG_STRING16 ? 2 : type == MSGFMT_ARG_STRING32 ? 4 : 1;
}

// Hands the arguments of an array to the formatting engine; one of another type than a conversion
// needs makes the text fail.
class ArrayArguments final : public BSDFmt_Arguments {
public:
    ArrayArguments(const MsgFmt_Arg* args, int count) : mArgs(args), mCount(count) {}

    bool Get(int position, const BSDFmt_Conversion& conversion, uint64_t* value) override {
        if (position < 1 || position > mCount) {
            return false;
        }
        const MsgFmt_Arg& arg = mArgs[position - 1];
        const bool wide = conversion.size != BSDFmt_Size::Int;
        *value = static_cast<uint64_t>(arg.value.signed64);
        switch (conversion.letter) {
            case '*':
            case 'c':
                *value = static_cast<uint64_t>(int64_t{arg.value.signed32});
                return arg.type == MSGFMT_ARG_INT32;
            case 'd':
            case 'i':
            case 'o':
            case 'u':
            case 'x':
            case 'X':
                return Integer(arg, conversion, value);
            case 's':
                if (wide) {
                    return arg.type == MSGFMT_ARG_STRING32;
                }
                if (arg.type != MSGFMT_ARG_STRING8 && arg.type != MSGFMT_ARG_ERRNO) {
                    return false;
                }
                *value = reinterpret_cast<uint64_t>(Text(arg));
                return true;
            case 'p':
                return arg.type == MSGFMT_ARG_PTR64 || arg.type == MSGFMT_ARG_PTR32;
            case 'e':
            case 'E':
            case 'f':
            case 'F':
            case 'g':
            case 'G':
                return arg.type == MSGFMT_ARG_FLOAT64 && conversion.size != BSDFmt_Size::LongLong;
            default:
                return false;
        }
    }

private:
    static bool Integer(const MsgFmt_Arg& arg, const BSDFmt_Conversion& conversion,
                        uint64_t* value) {
        const bool exactly64 =
            conversion.size == BSDFmt_Size::LongLong || conversion.size == BSDFmt_Size::Max;
        if (arg.type == MSGFMT_ARG_INT64) {
            return conversion.size >= BSDFmt_Size::Long;
        }
        const bool isSigned = conversion.letter == 'd' || conversion.letter == 'i';
        *value = isSigned ? static_cast<uint64_t>(int64_t{arg.value.signed32})
                          : static_cast<uint32_t>(arg.value.signed32);
        return arg.type == MSGFMT_ARG_INT32 && !exactly64;
    }

    static const char* Text(const MsgFmt_Arg& arg) {
        if (arg.localText != nullptr || arg.value.string8 == nullptr) {
            return arg.localText;
        }
        return SplitMsgId(arg.value.string8).english;
    }

    const MsgFmt_Arg* mArgs;
    int mCount;
};

}  // namespace

int MsgFmt_Parse(MsgFmt_LiteralFunc literal, MsgFmt_SpecFunc spec, void* clientData,
                 const char* format) {
    const char* end = format + strlen(format);
    const char* start = format;  // of the literal text not delivered yet
    int counted = 0;
    bool positional = false;
    auto deliver = [&](const char* upTo) {
        return literal == nullptr || upTo == start
                   ? 0
                   : literal(clientData, start, static_cast<int>(upTo - start));
    };

    for (;;) {
        const char* percent = static_cast<const char*>(memchr(start, '%', end - start));
        if (percent == nullptr) {
            return std::min(deliver(end), 0);
        }
        const int delivered = deliver(percent);
        if (delivered < 0) {
            return delivered;
        }
        const char* cursor = percent + 1;
        if (*cursor == '%') {
            // The second one begins the next literal piece; look for conversions behind it.
            const char* next = static_cast<const char*>(memchr(cursor + 1, '%', end - cursor - 1));
            start = cursor;
            const char* upTo = next == nullptr ? end : next;
            const int result = deliver(upTo);
            if (result < 0) {
                return result;
            }
            start = upTo;
            continue;
        }

        const char* digits = cursor;
        while (IsDigit(*digits)) {
            digits++;
        }
        std::string position;
        const bool named = *cursor >= '1' && *cursor <= '9' && *digits == '$';
        if (named) {
            position.assign(cursor, digits);
            cursor = digits + 1;
        } else {
            position = std::to_string(counted + 1);
        }
        if (counted > 0 && named != positional) {
            return MSGFMT_ERROR_FORMAT;
        }
        positional = named;
        counted++;

        const char* last = cursor;
        while (last < end && specCharacters.find(*last) == std::string_view::npos) {
            if (betweenCharacters.find(*last) == std::string_view::npos) {
                return MSGFMT_ERROR_FORMAT;
            }
            last++;
        }
        if (last == end) {
            return MSGFMT_ERROR_FORMAT;
        }
        start = last + 1;
        const int result = spec(clientData, position.c_str(), static_cast<int>(position.size()),
                                cursor, static_cast<int>(start - cursor));
        if (result < 0) {
            return result;
        }
    }
}

int MsgFmt_ParseWin32(MsgFmt_LiteralFunc literal, MsgFmt_SpecFunc spec, void* clientData,
                      const char* format) {
    const char* start = format;
    for (const char* cursor = format; *cursor != '\0';) {
        if (*cursor != '%') {
            cursor++;
            continue;
        }
        if (cursor > start) {
            const int result = literal(clientData, start, static_cast<int>(cursor - start));
            if (result < 0) {
                return result;
            }
        }
        cursor++;
        VERIFY(*cursor != '0' && *cursor != 'n');
        if (*cursor == '\0') {
            return MSGFMT_ERROR_FORMAT;
        }
        start = cursor;
        if (!IsDigit(*cursor)) {
            cursor++;
            continue;
        }
        const char* position = cursor;
        while (IsDigit(*cursor)) {
            cursor++;
        }
        const int positionLength = static_cast<int>(cursor - position);
        std::string_view conversion = "s";
        if (*cursor == '!') {
            const char* close = strchr(cursor + 1, '!');
            if (close == nullptr) {
                return MSGFMT_ERROR_FORMAT;
            }
            conversion = {cursor + 1, static_cast<size_t>(close - cursor - 1)};
            cursor = close + 1;
        }
        start = cursor;
        const int result = spec(clientData, position, positionLength, conversion.data(),
                                static_cast<int>(conversion.size()));
        if (result < 0) {
            return result;
        }
    }
    return std::min(literal(clientData, start, static_cast<int>(strlen(start))), 0);
}

int MsgFmt_ParseSpec(const char* position, int positionLength, const char* spec, int specLength,
                     int* positionOut, int* flags, int* width, int* precision, char* lengthModifier,
                     char* conversion) {
    const char* cursor = position;
    *positionOut = ReadNumber(cursor, position + positionLength);
    if (cursor != position + positionLength || *positionOut < 1) {
        return MSGFMT_ERROR_FORMAT;
    }

    const char* end = spec + specLength;
    *flags = 0;
    for (; spec < end && FlagOf(*spec) != 0; spec++) {
        *flags |= FlagOf(*spec);
    }
    *width = -1;
    if (spec < end && IsDigit(*spec) && (*width = ReadNumber(spec, end)) < 0) {
        return MSGFMT_ERROR_FORMAT;
    }
    *precision = -1;
    if (spec < end && *spec == '.' && (*precision = ReadNumber(++spec, end)) < 0) {
        return MSGFMT_ERROR_FORMAT;
    }
    *lengthModifier = ReadModifier(spec, end);
    if (end - spec != 1 || specCharacters.find(*spec) == std::string_view::npos) {
        return MSGFMT_ERROR_FORMAT;
    }
    *conversion = *spec;
    return 0;
}

bool MsgFmt_GetArgs(const char* format, va_list arguments, MsgFmt_Arg** args, int* count,
                    char** error) {
    return MsgFmt_GetArgsWithBuf(format, arguments, args, count, error, nullptr, nullptr);
}

bool MsgFmt_GetArgsWithBuf(const char* format, va_list arguments, MsgFmt_Arg** args, int* count,
                           char** error, void* buffer, size_t* bufferSize) {
    const size_t size = buffer == nullptr ? 0 : *bufferSize;
    Collector collector = {
        .wanted = {},
        .capacity = buffer == nullptr ? INT_MAX : size / sizeof(MsgFmt_Arg),
        .error = {},
    };
    Storage storage(buffer, size);
    MsgFmt_Arg* array = nullptr;
    auto fail = [&](const std::string& text) {
        if (storage.ownBlocks()) {
            MsgFmt_FreeArgs(array, static_cast<int>(collector.wanted.size()));
        }
        if (error != nullptr) {
            Storage place(buffer, size);
            *error = CopyString(place, text.c_str(),
                                buffer == nullptr ? -1 : static_cast<int>(size) - 1);
        }
        return false;
    };

    const int status = MsgFmt_Parse(nullptr, MsgFmtGetArg1, &collector, format);
    if (status < 0) {
        if (!collector.error.empty()) {
            return fail(collector.error);
        }
        return fail(status == MSGFMT_ERROR_FORMAT ? "MsgFmt_GetArgs: error in format string"
                    : status == MSGFMT_ERROR_NOMEM
                        ? "MsgFmt_GetArgs: out of memory"
                        : "MsgFmt_GetArgs: error " + std::to_string(status));
    }

    auto& wanted = collector.wanted;
    std::sort(wanted.begin(), wanted.end(),
              [](const Wanted& a, const Wanted& b) { return a.position < b.position; });
    for (size_t i = 0; i < wanted.size(); i++) {
        if (wanted[i].position != static_cast<int>(i) + 1) {
            return fail("MsgFmt_GetArgs: gap in arguments at position " + std::to_string(i + 1));
        }
    }
    if (!wanted.empty()) {
        array = static_cast<MsgFmt_Arg*>(storage.Take(wanted.size() * sizeof(MsgFmt_Arg)));
        if (array == nullptr) {
            return fail("MsgFmt_GetArgs: out of memory");
        }
        memset(static_cast<void*>(array), 0, wanted.size() * sizeof(MsgFmt_Arg));
    }
    va_list list;
    va_copy(list, arguments);
    bool fetched = true;
    for (size_t i = 0; fetched && i < wanted.size(); i++) {
        fetched = Fetch(storage, wanted[i], &list, &array[i]);
    }
    va_end(list);
    if (!fetched) {
        return fail("MsgFmt_GetArgs: out of memory");
    }

    if (count != nullptr) {
        *count = static_cast<int>(wanted.size());
    }
    if (error != nullptr) {
        *error = nullptr;
    }
    if (bufferSize != nullptr) {
        *bufferSize = size - storage.left();
    }
    if (args != nullptr) {
        *args = array;
    } else if (storage.ownBlocks()) {
        MsgFmt_FreeArgs(array, static_cast<int>(wanted.size()));
    }
    return true;
}

void MsgFmt_FreeArgs(MsgFmt_Arg* args, int count) {
    for (int i = 0; args != nullptr && i < count; i++) {
        if (IsString(args[i].type)) {
            free(args[i].value.pointer);
        }
    }
    free(args);
}

MsgFmt_Arg* MsgFmt_CopyArgs(const MsgFmt_Arg* args, int count) {
    if (count <= 0) {
        return nullptr;
    }
    auto* copies = static_cast<MsgFmt_Arg*>(calloc(count, sizeof *args));
    Storage storage(nullptr, 0);
    for (int i = 0; copies != nullptr && i < count; i++) {
        copies[i] = args[i];
        if (!IsString(args[i].type) || args[i].value.pointer == nullptr) {
            continue;
        }
        void* copy;
        switch (UnitSize(args[i].type)) {
            case 2:
                copy = CopyString(storage, args[i].value.string16, -1);
                break;
            case 4:
                copy = CopyString(storage, args[i].value.string32, -1);
                break;
            default:
                copy = CopyString(storage, args[i].value.string8, -1);
                break;
        }
        copies[i].value.pointer = copy;
        if (copy == nullptr) {
            MsgFmt_FreeArgs(copies, i);
            return nullptr;
        }
    }
    return copies;
}

void MsgFmt_SwizzleArgs(MsgFmt_Arg* args, int count) {
    for (int i = 0; i < count; i++) {
        if (!IsString(args[i].type)) {
            continue;
        }
        const char* text = args[i].value.string8;
        const ptrdiff_t offset = text == nullptr ? 0 : text - reinterpret_cast<char*>(args);
        args[i].value.signed64 = 0;
        args[i].value.offset = static_cast<uint32_t>(offset);
    }
}

int MsgFmt_GetSwizzledString(const MsgFmt_Arg* args, int count, int index, const void* bufferEnd,
                             const char** string) {
    *string = nullptr;
    if (index < 0 || index >= count || !IsString(args[index].type)) {
        return -1;
    }
    const size_t offset = args[index].value.offset;
    if (offset == 0) {
        return 0;
    }
    const char* start = reinterpret_cast<const char*>(args);
    const size_t size = static_cast<const char*>(bufferEnd) - start;
    if (offset < count * sizeof *args || offset >= size) {
        return -1;
    }
    const size_t unit = UnitSize(args[index].type);
    static constexpr char zero[4] = {};
    for (size_t at = offset; unit <= size - at; at += unit) {
        if (memcmp(start + at, zero, unit) == 0) {
            *string = start + offset;
            return 0;
        }
    }
    return -1;
}

int MsgFmt_UnswizzleArgs(MsgFmt_Arg* args, int count, const void* bufferEnd) {
    int result = 0;
    for (int i = 0; i < count; i++) {
        if (!IsString(args[i].type)) {
            continue;
        }
        const char* text;
        if (MsgFmt_GetSwizzledString(args, count, i, bufferEnd, &text) != 0) {
            result = -1;
        }
        args[i].value.string8 = const_cast<char*>(text);
    }
    return result;
}

int MsgFmt_Snprintf(char* buffer, size_t size, const char* format, const MsgFmt_Arg* args,
                    int count) {
    char nothing;
    char* output = size == 0 ? &nothing : buffer;
    ArrayArguments arguments(args, count);
    return BSDFmt_Format(&output, size, format, arguments, nullptr);
}

char* MsgFmt_Asprintf(size_t* length, const char* format, const MsgFmt_Arg* args, int count) {
    char* text = nullptr;
    ArrayArguments arguments(args, count);
    const int written = BSDFmt_Format(&text, 0, format, arguments, nullptr);
    if (written >= 0 && length != nullptr) {
        *length = static_cast<size_t>(written);
    }
    return text;
}
