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
