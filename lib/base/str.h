// Bounded strings: formatting, copying and appending by the size of the destination.
//
// Sizes count the terminating NUL. All formatting goes through the library's own engine
// (bsdVsnprintf.h), so that texts look alike everywhere. Two ways of dealing with a destination
// that is too small live side by side: Str_Snprintf and Str_Vsnprintf cut the text and say so; for
// every other function it is a mistake of the caller and ends the process.
#pragma once

#include <cstdarg>
#include <cstddef>

#include "platform/log.h"

extern "C" {

// The length of the text; -1 when it doesn't fit or can't be formatted. What remains in the buffer
// is then the beginning of the text, never part of a UTF-8 character. Size 0 writes nothing.
int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list arguments)
    QUELLIXER_PRINTF(3, 0);
int Str_Snprintf(char* buffer, size_t size, const char* format, ...) QUELLIXER_PRINTF(3, 4);

// The length of the text; a text that doesn't fit ends the process. The second form always writes
// '.' as the decimal point and never groups digits: for numbers that are read back.
int Str_Sprintf(char* buffer, size_t size, const char* format, ...) QUELLIXER_PRINTF(3, 4);
int Str_Sprintf_C_Locale(char* buffer, size_t size, const char* format, ...) QUELLIXER_PRINTF(3, 4);

// A new text, freed by the caller, or NULL when memory runs out or the text can't be formatted. Its
// length goes to `length` unless that is NULL; a failure leaves it alone.
char* Str_Vasprintf(size_t* length, const char* format, va_list arguments) QUELLIXER_PRINTF(2, 0);
char* Str_Asprintf(size_t* length, const char* format, ...) QUELLIXER_PRINTF(2, 3);

// The same, but a failure ends the process.
char* Str_SafeVasprintf(size_t* length, const char* format, va_list arguments)
    QUELLIXER_PRINTF(2, 0);
char* Str_SafeAsprintf(size_t* length, const char* format, ...) QUELLIXER_PRINTF(2, 3);

// These return the destination. Those with `n` take at most that many bytes of the source, which
// then needs no NUL. Mind that the place of `size` differs.
char* Str_Strcpy(char* destination, const char* source, size_t size);
char* Str_Strncpy(char* destination, size_t size, const char* source, size_t n);
char* Str_Strcat(char* destination, const char* source, size_t size);
char* Str_Strncat(char* destination, size_t size, const char* source, size_t n);

// Never reads beyond `maximum` bytes, and returns `maximum` when they hold no NUL.
size_t Str_Strlen(const char* text, size_t maximum);

// The first `needle` that lies within the first `n` bytes of the haystack and before its NUL, or
// NULL. An empty needle is found at once.
char* Str_Strnstr(const char* haystack, const char* needle, size_t n);

// In place, ASCII letters only. Return the text.
char* Str_ToLower(char* text);
char* Str_ToUpper(char* text);
}
