// The formatting engine behind all texts of the library.
//
// It follows POSIX fprintf, positional arguments included, except that
//   - a precision on "%s" never splits a UTF-8 character, and "%ls" writes UTF-8 in every locale;
//   - "%p" writes upper-case hexadecimal digits without "0x";
//   - the sizes "I", "I32" and "I64" are understood, the conversions "%a" and "%A" aren't.
// Most code calls it through str.h.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "platform/log.h"

extern "C" {

// Returns the length of the whole text, or -1 when it can't be formatted.
//
// When *output is a buffer, it receives what fits, with a NUL, also after a failure; a result of
// `size` or more says that the text was cut. When *output is NULL, it receives a new text that the
// caller frees (`size` isn't used), or stays NULL after a failure.
int bsd_vsnprintf(char** output, size_t size, const char* format, va_list arguments)
    QUELLIXER_PRINTF(3, 0);

// The same with '.' as the decimal point and no grouping, whatever the locale.
int bsd_vsnprintf_c_locale(char** output, size_t size, const char* format, va_list arguments)
    QUELLIXER_PRINTF(3, 0);

// The same with conventions of the caller's choice, as localeconv() describes them. `grouping` may
// be NULL.
int bsd_vsnprintf_core(char** output, const char* grouping, char thousandsSeparator,
                       const char* decimalPoint, size_t size, const char* format, va_list arguments)
    QUELLIXER_PRINTF(6, 0);
}

// Below is the engine for arguments that come from elsewhere than a va_list.

enum class BSDFmt_Size : uint8_t {
    Int,         // none, I32
    Char,        // hh
    Short,       // h
    Long,        // l
    LongLong,    // ll, q, L; a long double for floating point
    Max,         // j, I64
    Size,        // z, Z, I
    Difference,  // t
};

// One conversion of a format as it was written. %D, %O, %U, %C and %S arrive as %ld, %lo, %lu, %lc
// and %ls.
struct BSDFmt_Conversion {
    char letter = 0;
    BSDFmt_Size size = BSDFmt_Size::Int;
    bool left = false;       // -
    bool plus = false;       // +
    bool space = false;      // a blank
    bool alternate = false;  // #
    bool zero = false;       // 0
    bool group = false;      // '
    int width = 0;
    int precision = -1;  // none
};

class BSDFmt_Arguments {
public:
    // The argument at a position, counted from 1, in 64 bits: integers sign-extended, pointers, and
    // doubles bit by bit (long doubles narrowed). The letter is '*' for a width or precision. FALSE
    // makes the text fail.
    virtual bool Get(int position, const BSDFmt_Conversion& conversion, uint64_t* value) = 0;

protected:
    ~BSDFmt_Arguments() = default;
};

// How numbers are written, in the terms of localeconv().
struct BSDFmt_Numbers {
    const char* decimalPoint;
    char thousandsSeparator;
    const char* grouping;  // may be NULL
};

// As bsd_vsnprintf. Without `numbers` those of the current locale hold.
int BSDFmt_Format(char** output, size_t size, const char* format, BSDFmt_Arguments& arguments,
                  const BSDFmt_Numbers* numbers);
