#include "base/bsdFmt.h"

#include <math.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <climits>

#include "base/convertUTF.h"

const char blanks[16] = {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ',
                         ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
const char zeroes[16] = {'0', '0', '0', '0', '0', '0', '0', '0',
                         '0', '0', '0', '0', '0', '0', '0', '0'};
const char xdigs_lower[17] = "0123456789abcdef";
const char xdigs_upper[17] = "0123456789ABCDEF";

namespace {

// A double holds no more digits than this; what an exact expansion gives beyond them is noise.
constexpr int maximumDigits = 17;

// "d.ddde+XX" becomes digits and a position.
void Significant(double magnitude, int digits, BSDFmt_Decimal* decimal) {
    char* const text = decimal->text;
    char* const end = text + sizeof decimal->text;
    const int wanted = std::min(digits, maximumDigits);
    if (wanted <= 0) {
        decimal->position = 1;
        decimal->length = 0;
        return;
    }
    char* last = std::to_chars(text, end, magnitude, std::chars_format::scientific, wanted - 1).ptr;
    const char* exponent = text + wanted + (wanted > 1);
    int power = 0;
    std::from_chars(exponent + (exponent[1] == '+' ? 2 : 1), last, power);
    memmove(text + 1, text + 2, wanted - 1);
    decimal->position = power + 1;
    decimal->length = wanted;
}

// "ddd.ddd" becomes digits and a position. A value below 1 has no digits before the point, and the
// zeros behind it count into the position; zero itself has the digit 0.
void Fixed(double magnitude, int digits, BSDFmt_Decimal* decimal) {
    char* const text = decimal->text;
    char* const end = text + sizeof decimal->text;
    const int fraction = std::clamp(digits, 0, maximumDigits);
    char* last = std::to_chars(text, end, magnitude, std::chars_format::fixed, fraction).ptr;
    const int whole = static_cast<int>(last - text) - fraction - (fraction > 0);
    if (text[0] != '0' || magnitude == 0 || fraction == 0) {
        memmove(text + whole, last - fraction, fraction);
        decimal->position = whole;
        decimal->length = whole + fraction;
        return;
    }
    const char* first = std::find_if(last - fraction, last, [](char c) { return c != '0'; });
    decimal->position = static_cast<int>((last - fraction) - first);
    decimal->length = static_cast<int>(last - first);
    memmove(text, first, decimal->length);
}

}  // namespace

void BSDFmt_ToDecimal(double value, int mode, int digits, BSDFmt_Decimal* decimal) {
    decimal->negative = signbit(value);
    decimal->finite = isfinite(value);
    if (!decimal->finite) {
        memcpy(decimal->text, isnan(value) ? "nan" : "inf", 3);
        decimal->length = 3;
        decimal->position = 0;
        return;
    }
    (mode == 2 ? Significant : Fixed)(fabs(value), digits, decimal);
}

char* dtoa(double value, int mode, int digits, int* position, int* negative, char** end) {
    BSDFmt_Decimal decimal;
    BSDFmt_ToDecimal(value, mode, digits, &decimal);
    const bool signedWord = !decimal.finite && decimal.negative;
    char* text = static_cast<char*>(malloc(decimal.length + 2));
    if (text == nullptr) {
        return nullptr;
    }
    text[0] = '-';
    memcpy(text + signedWord, decimal.text, decimal.length);
    char* last = text + signedWord + decimal.length;
    *last = '\0';
    while (last > text && last[-1] == '0') {
        last--;
    }
    *position = decimal.position;
    *negative = decimal.finite && decimal.negative;
    *end = last;
    return text;
}

char* ldtoa(const long double* value, int mode, int digits, int* position, int* negative,
            char** end) {
    return dtoa(static_cast<double>(*value), mode, digits, position, negative, end);
}

void freedtoa(char* digits) {
    free(digits);
}

char* BSDFmt_Group(const char* digits, size_t count, char* end, char thousandsSeparator,
                   const char* grouping) {
    const char* size = grouping;
    int run = 0;
    while (count > 0) {
        *--end = digits[--count];
        run++;
        if (run == *size && *size != CHAR_MAX && count > 0) {
            *--end = thousandsSeparator;
            run = 0;
            size += size[1] != '\0';
        }
    }
    return end;
}

char* BSDFmt_UJToA(uint64_t value, char* end, int base, bool octalPrefix, const char* hexDigits,
                   bool group, char thousandsSeparator, const char* grouping) {
    char* first = end;
    switch (base) {
        case 10: {
            if (group && grouping != nullptr) {
                char digits[20];
                const char* last = std::to_chars(digits, digits + sizeof digits, value).ptr;
                return BSDFmt_Group(digits, last - digits, end, thousandsSeparator, grouping);
            }
            do {
                *--first = static_cast<char>('0' + value % 10);
                value /= 10;
            } while (value != 0);
            return first;
        }
        case 8:
            do {
                *--first = static_cast<char>('0' + (value & 7));
                value >>= 3;
            } while (value != 0);
            if (octalPrefix && *first != '0') {
                *--first = '0';
            }
            return first;
        case 16:
            do {
                *--first = hexDigits[value & 15];
                value >>= 4;
            } while (value != 0);
            return first;
        default:
            abort();
    }
}

int BSDFmt_Exponent(char* buffer, int exponent, char letter) {
    char* at = buffer;
    *at++ = letter;
    *at++ = exponent < 0 ? '-' : '+';
    const unsigned magnitude = exponent < 0 ? 0U - exponent : exponent;
    if (magnitude < 10) {
        *at++ = '0';
    }
    return static_cast<int>(std::to_chars(at, buffer + 12, magnitude).ptr - buffer);
}

char* BSDFmt_WCharToUTF8(const wchar_t* text, int maximum) {
    // Every character takes a byte at least, so no more of them than `maximum` can matter.
    const size_t count = maximum < 0 ? wcslen(text) : wcsnlen(text, maximum);
    const size_t limit = maximum < 0 ? count * 4 : std::min<size_t>(count * 4, maximum);
    auto* result = static_cast<uint8_t*>(malloc(limit + 4));
    if (result == nullptr) {
        return nullptr;
    }
    uint8_t* end = result;
    ConvertUTFResult converted = CONVERT_UTF_OK;
    for (size_t i = 0; i < count && converted != CONVERT_UTF_TARGET_EXHAUSTED; i++) {
        const uint32_t character = text[i];
        const uint32_t* source = &character;
        converted =
            ConvertUTF32toUTF8(&source, source + 1, &end, result + limit, CONVERT_UTF_LENIENT);
    }
    memset(end, 0, 4);
    return reinterpret_cast<char*>(result);
}

int BSDFmt_SPrint(BSDFmt_StrBuf* output, BSDFmt_UIO* pieces) {
    const int result = pieces->pending == 0 ? 0 : BSDFmt_SFVWrite(output, pieces);
    pieces->count = 0;
    pieces->pending = 0;
    return result;
}

int BSDFmt_SFVWrite(BSDFmt_StrBuf* output, BSDFmt_UIO* pieces) {
    const size_t needed = output->index + pieces->pending + 1;
    if (output->alloc && needed > output->size) {
        const size_t step = std::max<size_t>(output->size, 1);
        const size_t size = (needed + step - 1) / step * step;
        void* grown = realloc(output->buf, size);
        if (grown == nullptr) {
            output->error = true;
            return 1;
        }
        output->buf = static_cast<char*>(grown);
        output->size = size;
    }
    for (int32_t i = 0; i < pieces->count && output->size > 0; i++) {
        const size_t room = output->size - 1 - output->index;
        const size_t length = std::min(pieces->iov[i].length, room);
        std::copy_n(static_cast<const char*>(pieces->iov[i].base), length,
                    output->buf + output->index);
        output->index += length;
    }
    return 0;
}

wint_t bsd_btowc(int byte) {
    return btowc(byte);
}

// An ASCII byte is whole, and so is a character whose first byte announces just the bytes that are
// there. When only continuation bytes are left, the first of them is judged as if it began one.
size_t BSDFmt_WholeCharacters(const char* text, size_t length) {
    if (length == 0) {
        return 0;
    }
    size_t lead = length - 1;
    while (lead > 0 && (text[lead] & 0xC0) == 0x80) {
        lead--;
    }
    const size_t announced = std::countl_one(static_cast<uint8_t>(text[lead]));
    const bool whole = announced == 0 || (announced == length - lead && announced < 8);
    return whole ? length : lead;
}
