/*
 * Formats, copies and searches strings within the sizes that the caller gives. Bounded formatting
 * goes through FormatBounded, which reports text that doesn't fit as -1; Str_Sprintf and its C
 * locale variant turn that into a panic, as the copying and appending functions do for their own
 * checks. The allocating functions let the engine provide the buffer, and the Safe ones verify
 * that there is one.
 */
#include "base/str.h"

#include <stdlib.h>
#include <string.h>

#include "base/bsdFmt.h"
#include "base/bsdVsnprintf.h"
#include "base/verify.h"

// A macro, so that the file and line are those of the check that failed.
#define BUFFER_TOO_SMALL() Panic("%s:%d Buffer too small\n", __FILE_NAME__, __LINE__)

namespace {

using Engine = int (*)(char** output, size_t size, const char* format, va_list arguments);

// As Str_Vsnprintf, with either engine.
int FormatBounded(Engine engine, char* buffer, size_t size, const char* format, va_list arguments) {
    // Must not reach the engine, which takes size 0 as the request to allocate that Str_Vasprintf
    // makes.
    if (size == 0) {
        return -1;
    }
    const int length = engine(&buffer, size, format, arguments);
    // The length leaves out the terminator, so one equal to the size is already too long.
    if (length >= 0 && static_cast<size_t>(length) < size) {
        return length;
    }
    // After an error the text ends where the engine left it; otherwise it was cut. With size 4 and
    // "abcdef" the length is 6, `written` is 3, and "abc" stays with -1 as the result.
    const size_t written = length < 0 ? strlen(buffer) : size - 1;
    buffer[BSDFmt_WholeCharacters(buffer, written)] = '\0';
    return -1;
}

}  // namespace

int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list arguments) {
    return FormatBounded(bsd_vsnprintf, buffer, size, format, arguments);
}

int Str_Snprintf(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = Str_Vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int Str_Sprintf(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = Str_Vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    // An engine error ends up here as well as text that is too long.
    if (length < 0) {
        BUFFER_TOO_SMALL();
    }
    return length;
}

int Str_Sprintf_C_Locale(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = FormatBounded(bsd_vsnprintf_c_locale, buffer, size, format, arguments);
    va_end(arguments);
    if (length < 0) {
        BUFFER_TOO_SMALL();
    }
    return length;
}

char* Str_Vasprintf(size_t* length, const char* format, va_list arguments) {
    char* text = nullptr;
    // The null pointer and size 0 make the engine allocate the text and store its address. On
    // failure `length` is left unset.
    const int formatted = bsd_vsnprintf(&text, 0, format, arguments);
    if (formatted < 0) {
        return nullptr;
    }
    if (length != nullptr) {
        *length = formatted;
    }
    return text;
}

char* Str_Asprintf(size_t* length, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = Str_Vasprintf(length, format, arguments);
    va_end(arguments);
    return text;
}

char* Str_SafeVasprintf(size_t* length, const char* format, va_list arguments) {
    char* text = Str_Vasprintf(length, format, arguments);
    VERIFY(text != nullptr);
    return text;
}

char* Str_SafeAsprintf(size_t* length, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = Str_SafeVasprintf(length, format, arguments);
    va_end(arguments);
    return text;
}

char* Str_Strcpy(char* destination, const char* source, size_t size) {
    const size_t length = strlen(source);
    // The size counts the terminator: 4 bytes hold 3 characters.
    if (length >= size) {
        BUFFER_TOO_SMALL();
    }
    return static_cast<char*>(memcpy(destination, source, length + 1));
}

char* Str_Strncpy(char* destination, size_t size, const char* source, size_t n) {
    // Looks at no more than `n` bytes, so the source needs no terminator if it is that long.
    const size_t length = strnlen(source, n);
    if (length >= size) {
        BUFFER_TOO_SMALL();
    }
    memcpy(destination, source, length);
    destination[length] = '\0';
    return destination;
}

char* Str_Strcat(char* destination, const char* source, size_t size) {
    const size_t length = strnlen(destination, size);
    const size_t added = strlen(source);
    // Subtracting can't wrap, as `length` is at most `size`. Without a terminator in the
    // destination the two are equal, and even an empty source fails.
    if (added >= size - length) {
        BUFFER_TOO_SMALL();
    }
    memcpy(destination + length, source, added + 1);
    return destination;
}

// Compares with the room that is left, so that an `n` of SIZE_MAX is just "all of it".
char* Str_Strncat(char* destination, size_t size, const char* source, size_t n) {
    const size_t length = strnlen(destination, size);
    const size_t room = size - length;
    // Counting up to the room is enough to see that the text doesn't fit. With "abcde" in 8 bytes
    // the room is 3: two more characters fit, three don't.
    const size_t added = strnlen(source, n < room ? n : room);
    if (added >= room) {
        BUFFER_TOO_SMALL();
    }
    memcpy(destination + length, source, added);
    destination[length + added] = '\0';
    return destination;
}

size_t Str_Strlen(const char* text, size_t maximum) {
    return strnlen(text, maximum);
}

char* Str_Strnstr(const char* haystack, const char* needle, size_t n) {
    // The match must lie wholly within the first `n` bytes, and an empty needle matches at the
    // start.
    return static_cast<char*>(memmem(haystack, strnlen(haystack, n), needle, strlen(needle)));
}

char* Str_ToLower(char* text) {
    for (char* at = text; *at != '\0'; at++) {
        // Only ASCII letters change, whatever the locale; the bytes of multi-byte UTF-8 characters
        // stay as they are.
        if (*at >= 'A' && *at <= 'Z') {
            *at += 'a' - 'A';
        }
    }
    return text;
}

char* Str_ToUpper(char* text) {
    for (char* at = text; *at != '\0'; at++) {
        // The same ASCII range check as in Str_ToLower, also in place.
        if (*at >= 'a' && *at <= 'z') {
            *at -= 'a' - 'A';
        }
    }
    return text;
}
